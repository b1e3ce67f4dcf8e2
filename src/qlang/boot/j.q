/ The values of .j: JSON text of a q value, and back

.j.j:![-31;];
.j.k:![-29;];

/ The same with options: x, or (x;options). null0w writes infinities as null, prec sets the digits of floats
.j.i.finite:{$[(t:abs type x)in 8 9h;$[0>type x;$[abs[x]=0w;0n*x;x];@[x;where abs[x]=0w;:;first 0#x]];
  t=0h;.z.s each x;t=98h;flip .z.s .Q.V x;t=99h;key[x]!.z.s value x;x]};
.j.jd:{
  o:$[(0h=type x)&2=count x;last x;()!()];
  if[(0h=type x)&2=count x;x:first x];
  if[1b~o`null0w;x:.j.i.finite x];
  if[not`prec in key o;:.j.j x];
  was:system"P";
  system"P ",string o`prec;
  r:@[{(1b;.j.j x)};x;{(0b;x)}];
  system"P ",string was;
  $[r 0;r 1;'r 1]};
