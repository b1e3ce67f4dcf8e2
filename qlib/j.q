/ .j: JSON as tables. .j.j writes JSON and .j.k reads it, without this library.

.vl.load_natives`j

/ What stands behind # in an address is the path to the records: https://host/file.json#`data`rows
.j.i.frag:{[source;opts]
  if[not -11h=type source;:(source;opts)];
  if[not any(text:string source)like/:(":http://*";":https://*");:(source;opts)];
  if[not"#"in text;:(source;opts)];
  opts:$[99h=type opts;opts;()!()];
  if[`path in key opts;'`domain];
  path:(1+at:text?"#")_text;
  if[count path;if[not"`"=first path;'`type];opts[`path]:`$1_"`"vs path];
  (`$at#text;opts)}

/ Reads a file, an address or text: an array of objects, one object, or an
/ object on each line. target: :: answers the table, a symbol names the table
/ that the rows go into, here or in a database, a function is called with each
/ batch, its refused records and `chunk`rows!.. types: a letter for each
/ column, or by name. opts: a dictionary of the options below
/ @eg .j.read["[{\"a\":1,\"b\":\"x\"},{\"a\":2,\"b\":\"y\"}]";::;::;::]
.j.read:{[source;target;types;opts]s:.j.i.frag[source;opts];.j.i.read[s 0;target;types;s 1]}
.help.options[`.j.read;.j.i.options[]]

/ The types that a read would give the columns. opts are those of .j.read
/ @eg .j.info["{\"a\":1,\"b\":\"2024-01-02\"}";::]
.j.info:{[source;opts]s:.j.i.frag[source;opts];.j.i.info[s 0;s 1]}
