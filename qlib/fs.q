/ .fs: files and folders: what is there, how large, and away with it. A path is a text, a symbol or a symbol with a
/ colon; of a list, each.

.vl.load_natives`fs

.fs.i.each:{[f;x]$[type[x:.path.path x]in 0 11h;.z.s[f]each x;f x]}
.fs.i.kind:{type key x} / -11h a file, 11h a folder, 0h nothing
.fs.i.delete:{[kinds;x]$[.fs.i.kind[x]in kinds;hdel x;'`domain]}

/ Whether there is a file or folder
/ @eg .fs.exists"data"
.fs.exists:{.fs.i.each[{0h<>.fs.i.kind x};x]}

/ Whether it is a file
/ @eg .fs.isfile"data"
.fs.isfile:{.fs.i.each[{-11h=.fs.i.kind x};x]}

/ Whether it is a folder
/ @eg .fs.isdir"data"
.fs.isdir:{.fs.i.each[{11h=.fs.i.kind x};x]}

/ Bytes of a file
/ @eg .fs.size"data/prices.csv"
.fs.size:{.fs.i.each[hcount;x]}

/ Deletes a file, never a folder
.fs.remove:{.fs.i.each[.fs.i.delete 0 -11h;x]}

/ Deletes an empty folder
.fs.rmdir:{.fs.i.each[.fs.i.delete 0 11h;x]}

/ Deletes a folder with everything in it. Links in it go, never what they lead to
.fs.rmtree:{.fs.i.each[.fs.i.rmtree;x]}

/ The files at any depth whose names match, as texts that begin below the folder
/ @eg .fs.walk["data";"*.csv"]
.fs.walk:{[path;pattern].fs.i.walk[pattern;();.path.path path]}
.fs.i.walk:{[pattern;above;x]
  if[-11h=k:.fs.i.kind x;:$[(string n:.path.name x)like pattern;enlist string n;()]];
  if[11h<>k;:()];
  if[any above~\:here:.fs.i.realpath x;:()]; / a link that leads back
  raze{[pattern;above;x;name]
    at:hsym`$.path.string[x],"/",string name;
    $[11h=.fs.i.kind at;(string[name],"/"),/:;::].fs.i.walk[pattern;above;at]}[pattern;above,enlist here;x]each key x}

/ Where temporary files belong
/ @eg .fs.gettempdir[]
.fs.gettempdir:{[]first d where 0<count each d:(getenv each`TMPDIR`TEMP`TMP),enlist"/tmp"}

/ A new folder for temporary files, which nobody else may enter
.fs.mkdtemp:{[].fs.i.mkdtemp .fs.gettempdir[]}
