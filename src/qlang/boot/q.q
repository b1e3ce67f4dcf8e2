/ The words of q that are written in q. This runs at every start, before .Q; a word may use those above it.

.q.reciprocal:%[1;]
.q.prev:xprev[1;]
.q.next:xprev[-1;]
.q.rand:{first 1?x}
.q.deltas:-':
.q.differ:{not(~':)x}
.q.md5:![-15;]
.q.hcount:![-7;]
.q.eval:![-6;]
.q.med:{
  x:$[99h=type x;value x;x];
  $[98h=type x;.z.s each .Q.V x;(::)~m:.Q.c.middle x:(),x;avg x(iasc x)floor .5*-1 0+count x;m]}

/ Iterators as words
.q.each:{x'[y]}
.q.over:{x/[y]}
.q.scan:{x\[y]}
.q.prior:{x':[y]}
.q.peach:{x':[y]}

/ x: how many, negative from the end; or (start;how many)
.q.sublist:{$[0>type x;$[x<0;(x|neg count y)#y;(x&count y)#y];(x[1]&count y)#y:x[0]_y]}

/ Statistics. Long products may not wrap, so floats are summed.
.q.wsum:{sum x*$[all(type each(x;y))in 5 6 7h;"f"$y;y]}
/ Of tables and of lists of lists column by column, of dictionaries by their keys
.Q.c.pairs:{[f;x;y]if[all(type each(x;y))in 1 4 5 6 7 8 9h;if[not(::)~c:f[x;y];:c]];if[not(::)~c:f[x:"f"$x;y:"f"$y];:c];if[all 99h=t:type each(x;y);:.z.s[f;value x;y key x]];
  if[not all t in 0 9 -9 98h;'`type];.z.s[f]'[$[t[0]in 0 98h;flip x;x];$[t[1]in 0 98h;flip y;y]]}
.q.cov:{.Q.c.pairs[.Q.c.cov;x;y]}
.q.scov:{.Q.c.pairs[.Q.c.scov;x;y]}

/ Sorting. What is known of the order afterwards is marked: on a table, on its first column. A keyed table of another
/ database shows its keys when it is here.
.q.asc:{s:{$[98h>type x;.Q.c.sorted x;count c:cols x;@[x;c 0;$[1=count c;.Q.c.sorted;.Q.c.parted]];x]};
  $[0>t:type x;x;99h=t;(key[x]i)!s v i:iasc v:value x;t within 1 19h;.Q.c.sorted .Q.c.asc x;99h=type x:$[98h=t;select from x;x];.z.s x;
    s x iasc x]}
.q.desc:{$[0>t:type x;x;99h=t;(key[x]i)!v i:idesc v:value x;t within 1 19h;.Q.c.desc x;99h=type x:$[98h=t;select from x;x];.z.s x;
    x idesc x]}
.q.rank:{iasc iasc x}
.q.xrank:{(x*iasc iasc y)div count y}
.q.xasc:{$[-11h=type y;.Q.c.change[y;.z.s x];99h=type y;.Q.ft[.z.s x;y];0=count x:(),x;y;type[x]in 11 20h;@[y iasc x#.Q.c.sortable y;x 0;.Q.c.sorted];'`type]}
.q.xdesc:{$[-11h=type y;.Q.c.change[y;.z.s x];99h=type y;.Q.ft[.z.s x;y];0=count x:(),x;y;type[x]in 11 20h;y idesc x#.Q.c.sortable y;'`type]}

/ Columns: new names for the first ones, or a dictionary (a keyed table) from old names to new; and their order
.q.xcol:{if[99h=type y;:.Q.ft[.z.s x;y]];if[99h=type x;x:(!). {$[98h=type x;first flip x;x]}each(key;value)@\:x];c:cols y;flip$[99h=type x;c^x c;x,count[x:(),x]_c]!value .Q.V y}
.q.xcols:{if[99h=type y;if[98h=type key y;:(!). .z.s[x]each(key;value)@\:y]];((x where x in c),(c:cols y)except x:(),x)#y}

.q.all:{$[98h=type x;.z.s each .Q.V x;0>type x:"b"$x;x;count x;&/[x];1b]}
.q.any:{$[98h=type x;.z.s each .Q.V x;0>type x:"b"$x;x;count x;|/[x];0b]}

.q.tables:{system"a ",$[x~(::);".";string x]}
.q.views:{system"b ",$[x~(::);".";string x]}

/ The file's ending chooses its format; without one the value is stored as it is.
.q.save:{if[11h=type x;:.z.s each x];if[-11h<>type x;'`type];n:"."vs last"/"vs 1_string f:hsym x;
  if[1<count n;if[not(e:`$last n)in key .h.tx;'e]];f set get`$first n}
.q.load:{$[11h=type x;.z.s each x;-11h<>type x;'`type;(`$last("/"vs 1_string f)except enlist"")set get f:hsym x]}
