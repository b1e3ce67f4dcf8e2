/ .path: what a path says about itself, without a look at the disk. A path is a symbol that begins with a colon; texts
/ and other symbols become one. Connections (:vl:..) and web addresses are no paths: 'domain.

.path.i.text:{$[-11h=type x;string x;-10h=type x;enlist x;10h=type x;x;'`type]}
.path.i.scheme:{s:(i:x?":")#x;("://"~3#i _x)&(1<i)&(first[s]in .Q.a,.Q.A)&all s in .Q.a,.Q.A,.Q.n,"+-."}
.path.i.body:{x:.path.i.text x;x:(":"~first x)_x;$[("vl:"~3#x)|.path.i.scheme x;'`domain;x]}
.path.i.each:{[f;x]$[type[x]in 0 11h;.z.s[f]each x;f .path.i.body x]}
.path.i.parts:{p:"/"vs x;(1|1+last where 0<count each p)#p}
.path.i.last:{last .path.i.parts x}
.path.i.dot:{$[(0<i)&(i:last where"."=x)<count[x]-1;i;count x]}

/ The path that a text or symbol names
/ @eg .path.path"data/prices.csv"
.path.path:{.path.i.each[hsym`$;x]}

/ Its text, without the colon
/ @eg .path.string`:data/prices.csv
.path.string:{.path.i.each[::;x]}

/ The folder that it lies in, as far as the text says
/ @eg .path.parent`:data/prices.csv
.path.parent:{.path.i.each[{
  p:.path.i.parts x;
  $[1<count p;$[""~d:"/"sv -1_p;`:/;hsym`$d];("/"=first x)&""~first p;`:/;`:.]};x]}

/ The last part of it
/ @eg .path.name`:data/prices.csv
.path.name:{.path.i.each[{`$.path.i.last x};x]}

/ The same without its last suffix
/ @eg .path.stem`:data/prices.csv
.path.stem:{.path.i.each[{`$.path.i.dot[n]#n:.path.i.last x};x]}

/ The last suffix with its dot; ` where there is none
/ @eg .path.suffix`:data/prices.csv
.path.suffix:{.path.i.each[{`$.path.i.dot[n]_n:.path.i.last x};x]}

/ One path of several parts
/ @eg .path.join(`:data;"2024";`prices.csv)
.path.join:{
  if[not type[x]in 0 11h;'`type];
  if[not count x;'`length];
  if[1=count x;:.path.path first x];
  p:{neg[sum mins"/"=reverse x]_x}each .path.i.body each x;
  hsym`$"/"sv p where(0=til count p)|0<count each p}
