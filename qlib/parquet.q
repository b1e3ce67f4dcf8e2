/ .parquet: tables in parquet files, read and written by DuckDB. A file that was written here keeps q's types; of others
/ texts stay texts. `:t.parquet set t and get`:t.parquet do the same. select reads only what it needs, and upsert adds rows
/ to a file of others without changing anything else in it.

/ DuckDB takes what it reads for a pattern: a file that has such a name itself is meant
.parquet.i.file:{
  if[11h=type x;:"[",(", "sv .z.s each x),"]"];
  if[not -11h=type x;'`type];
  if[any(s:string x)in"[*?";if[h~key h:hsym x;x:`$raze{$[x in"[*?";"[",x,"]";x]}each s]];
  .duckdb.i.file x}
.parquet.i.relation:{[file;opts]"read_parquet(",(", "sv enlist[.parquet.i.file file],.duckdb.i.opts[opts;" = "]),")"}
.parquet.i.exec:{.duckdb.exec[.duckdb.main[];x]}

/ Writes a table, or (table;types) as .duckdb.set takes them. Options are DuckDB's: compression, row_group_size,
/ partition_by ...
/ @eg .parquet.write[`:t.parquet;([]s:`a`b;x:1 2);(enlist`compression)!enlist`zstd]
.parquet.write:{[file;table;opts]
  if[.parquet.i.typed table;:.parquet.i.by_way[file;table;opts]];
  if[not -11h=type file;'`type];
  given:$[99h=type opts;lower key opts;()];far:0<count string[file]ss"://";
  if[any`per_thread_output`file_size_bytes`row_groups_per_file in given;
    :.parquet.i.write[file;table;opts,enlist[`return_files]!enlist 1b;not far]]; / they are named, to be removed
  if[far|`partition_by in given;:.parquet.i.write[file;table;opts;0b]];
  .Q.c.beside[file;.parquet.i.into[;table;opts]]}
/ Into a file of our own
.parquet.i.into:{[file;table;opts]
  .parquet.i.write[file;table;$[count opts;opts;()!()],enlist[`use_tmp_file]!enlist 0b;1b]}
/ `own` ones are removed unless they are whole, so that Ctrl-C may end the rows
.parquet.i.write:{[file;table;opts;own]
  far:.parquet.i.far table;
  if[not .Q.qt[table]|count far;'`type];
  h:$[count far;far 0;.duckdb.main[]];
  types:$[count far;.duckdb.i.columns . far;.parquet.i.marked[table].duckdb.i.kinds[h;table]];
  types:.parquet.i.timed[types;$[count far;.parquet.i.far_ends far;.parquet.i.ends .Q.V 0!table]];
  settings:("FORMAT PARQUET";"KV_METADATA {q_schema: ",.duckdb.i.lit[.j.j types],"}"),.duckdb.i.opts[opts;" "];
  to:") TO ",.duckdb.i.file[file]," (",(", "sv settings),")";
  select1:"COPY (SELECT ",", "sv .parquet.i.whole'[types`col;types`dtype;types`logical];
  $[count far;.duckdb.exec[h;select1,.duckdb.i.from[far 1],to];.duckdb.i.pass[h;table;(select1," FROM (";")",to;();own)]];
  file}
.parquet.i.typed:{$[(0h=type x)&2=count x;all .Q.qt each x;0b]}
/ Types are given to a table in DuckDB, and it writes the file
.parquet.i.by_way:{[file;pair;opts]
  place:`$string[.duckdb.main[]],":",string[first 1?0Ng],"/";
  place set pair;
  r:.[{.parquet.write[x;get y;z];(1b;x)};(file;place;opts);{(0b;x)}];
  hdel place;
  $[r 0;r 1;'r 1]}
/ A table that is in DuckDB already stays there: its connection and name, else ()
.parquet.i.far:{
  if[not 98h=type x;:()];
  if[not -11h=type at:value flip x;:()];
  at:":"vs string at;
  $["duckdb"~at 2;(`$":"sv 4#at;`$-1_":"sv 4_at);()]}
/ The format has no whole numbers of 128 bits, and would round them; and beside its days an interval has room for some
/ weeks of milliseconds
.parquet.i.whole:{[name;dtype;logical]
  c:.duckdb.i.ident name;
  if[any dtype~/:("HUGEINT";"UHUGEINT");:"CAST(",c," AS DECIMAL(38,0)) AS ",c];
  change:$[dtype like"COUNT*";.parquet.i.in_units`$first")"vs last"("vs string logical;dtype like"INTERVAL*";.parquet.i.in_days;
    dtype like"CLOCK*";{"TIME '00:00' + ",x};:c];
  .parquet.i.each_item[change;c;sum"["=dtype]," AS ",c}
.parquet.i.each_item:{[change;x;lists]
  if[not lists;:change x];
  v:"x",string lists;
  "list_transform(",x,", lambda ",v,": ",.z.s[change;v;lists-1],")"}
.parquet.i.in_days:{
  days:"date_part('hour', ",x,") // 24";
  x," + to_days(CAST(",days," AS INTEGER)) - to_microseconds((",days,") * 86400000000)"}
.parquet.i.in_units:{[unit;x]"CAST(epoch_us(",x,") // ",string[(`minute`second`time!60000000 1000000 1000)unit]," AS INTEGER)"}
.parquet.i.marked:{[table;types]types,'flip(enlist`attr)!enlist(attr each .Q.V 0!table)types`col}
/ Few readers know intervals, and the format none below zero. So minutes, seconds and times are times of a day where all of
/ a column are, and whole numbers where some are below zero; get makes of them what they were
.parquet.i.timed:{[types;ends]
  c:exec col from types where dtype like"INTERVAL*",any logical like/:("*minute*";"*second*";"time";"*(time)*");
  if[not count c;:types];
  kind:{[ends]$[0>0^ends 0;"COUNT";86400000000>0^ends 1;"CLOCK";"INTERVAL"]}each ends c;
  update dtype:{ssr[x;"INTERVAL";y]}'[dtype;(c!kind)col]from types where col in c}
/ The least and greatest of each column, in microseconds
.parquet.i.ends:{[table;names]
  {v:$[0h=type x;(raze/)x;x];$[count v;("j"$`timespan$(min v;max v))div 1000;0 0]}each table names}
.parquet.i.far_ends:{[far;names]
  ends:{[far;c]
    r:@[.duckdb.exec far 0;"SELECT epoch_us(min(",c,")) AS a, epoch_us(max(",c,")) AS b",.duckdb.i.from far 1;{()}];
    $[count r;first each r`a`b;0 0W]}[far];
  ends each .duckdb.i.ident each names}

/ What q knew of the columns when the file was written
.parquet.i.types:{[file]
  known:.parquet.i.exec["SELECT decode(value) AS v FROM parquet_kv_metadata(",.parquet.i.file[file],
    ") WHERE decode(key) = 'q_schema' LIMIT 1"]`v;
  if[not count known;:()];
  known:@[.j.k;first known;()];
  if[not $[98h=type known;all`col`logical`iskey in cols known;0b];:()]; / somebody else's
  @[known;cols[known]inter`col`logical`enumdom`attr;{`$x}]}
.parquet.i.columns:{[relation]
  there:.parquet.i.exec"DESCRIBE SELECT * FROM ",relation;
  ([]col:`$there`column_name;dtype:there`column_type)}
.parquet.i.schema:{[file;relation]
  there:.parquet.i.columns relation;
  if[not count known:.parquet.i.types file;
    own:exec dtype!logical from .duckdb.types[]where needs in`none`dtype; / as their types are read
    :update logical:own`$dtype,iskey:0b from there];
  there lj`col xkey delete dtype from known}

/ Writes to another place what a file holds, and rows behind it. The old ones never leave DuckDB, so their types stay.
/ Only what q stored goes through q when its rows have keys, its columns were kept in a way of their own, or it is empty
.parquet.i.append:{[file;rows;to]
  old:.parquet.i.file file;
  relation:"read_parquet(",old,", hive_partitioning = false)";
  there:.parquet.i.columns relation;
  if[count known:.parquet.i.types file;
    there:there lj`col xkey delete dtype from known;
    own:any there[`logical]like/:("*minute*";"*second*";"*time";"*(time)*");
    none:0=first .parquet.i.exec["SELECT num_rows AS n FROM parquet_file_metadata(",old,")"]`n;
    if[any none,own|there`iskey;:.parquet.i.into[to;(get file)upsert rows;()]]];
  codec:first .parquet.i.exec["SELECT any_value(compression) AS c FROM parquet_metadata(",old,")"]`c;
  notes:.parquet.i.exec"SELECT decode(key) AS k, any_value(decode(value)) AS v FROM parquet_kv_metadata(",old,
    ") WHERE decode(key) NOT IN ('geo', 'duckdb.interval_bloom_filter') GROUP BY ALL"; / DuckDB writes those itself
  settings:("FORMAT PARQUET";"USE_TMP_FILE false");
  if[count codec;settings,:enlist"COMPRESSION ",.duckdb.i.lit codec];
  if[count notes;settings,:enlist"KV_METADATA ",.duckdb.i.value(`$notes`k)!notes`v];
  .duckdb.i.pass[.duckdb.main[];.duckdb.i.named[{x}there`col;rows];
    ("COPY (SELECT * FROM ",relation," UNION ALL ";") TO ",.duckdb.i.file[to]," (",(", "sv settings),")";there;1b)];
  to}

/ Reads a file, several, or what a pattern names. A query is a parsed select, whose table is the file
/ @eg .parquet.read[`:t.parquet;();()]
/ @eg .parquet.read[`:t.parquet;();parse"select sum x by s from t"]
.parquet.read:{[file;opts;query]
  relation:.parquet.i.relation[file;opts];
  schema:.parquet.i.schema[file;relation];
  if[any query~/:(();::);:.parquet.i.exec("SELECT * FROM ",relation;();schema)];
  if[not $[0h=type query;(?)~first query;0b];'`type];
  given:{$[(type[x]in 0 11h)&1=count x;first x;x]}; / the parser enlists what is not to be evaluated
  .duckdb.i.push[.duckdb.main[];relation;schema;(1#1_query),given each 2_query]}

/ What select from a file asks for: its columns, and with them the answer
.parquet.i.described:{[file].parquet.i.schema[file;.parquet.i.relation[file;()]]}
.parquet.i.qsql:{[schema;tree]
  relation:.parquet.i.relation[tree 0;()];
  r:.duckdb.i.qsql[.duckdb.main[];relation;schema;schema`col;tree];
  if[(::)~r;.duckdb.i.few[.duckdb.main[];"SELECT count(*) AS n FROM ",relation]];
  r}

/ What DuckDB tells of a file
.parquet.i.about:{[function;file].parquet.i.exec"SELECT * FROM ",function,"(",.parquet.i.file[file],")"}
.parquet.schema:.parquet.i.about"parquet_schema"
.parquet.metadata:.parquet.i.about"parquet_metadata"
.parquet.file_metadata:.parquet.i.about"parquet_file_metadata"
.parquet.kv_metadata:.parquet.i.about"parquet_kv_metadata"
/ Which row groups may hold a value
.parquet.bloom_probe:{[file;column;value1]
  .parquet.i.exec"SELECT * FROM parquet_bloom_probe(",(", "sv(.parquet.i.file file;.duckdb.i.lit string column;
    .duckdb.i.value value1)),")"}

/ A table as the bytes of such a file
.parquet.i.bytes:{[table]
  folder:first system"mktemp -d"; / nobody else can have put something there
  file:hsym`$folder,"/t.parquet";
  r:@[{.parquet.write[x;y;()];(1b;read1 x)}[file];table;{(0b;x)}];
  @[hdel;;::]each file,hsym`$folder;
  $[r 0;r 1;'r 1]}
