/ The utilities of .Q. What needs the inside of the interpreter is native, under .Q.c.

.Q.id:.Q.c.id;.Q.ty:.Q.c.ty;.Q.qt:.Q.c.qt;.Q.qp:.Q.c.qp;.Q.s:.Q.c.s;.Q.w:.Q.c.w;.Q.gc:.Q.c.gc;
.Q.trp:.Q.c.trp;.Q.trpd:.Q.c.trpd;.Q.sbt:.Q.c.sbt;.Q.bt:.Q.c.bt;
.Q.en:.Q.c.en;.Q.salvage:.Q.c.salvage;.Q.atob:.Q.c.atob;.Q.ops:.Q.c.ops;.Q.res:.Q.c.res;.Q.hg:.Q.c.hg;.Q.hp:.Q.c.hp;
.Q.btoa:![-32;];.Q.sha1:![-33;];.Q.host:![-12;];.Q.addr:![-13;];.Q.gz:![-35;];
.Q.ts:{-34!(x;y)};
.Q.s1:![-3;];
.Q.cn:count;

/ Alphabets, and numbers written in them
.Q.A:"ABCDEFGHIJKLMNOPQRSTUVWXYZ";.Q.a:"abcdefghijklmnopqrstuvwxyz";
.Q.n:"0123456789";.Q.nA:.Q.n,.Q.A;
.Q.an:.Q.a,.Q.A,"_",.Q.n;
.Q.b6:.Q.A,.Q.a,.Q.n,"+/";
.Q.x10:{.Q.b6 -10#(10#0),64 vs x};.Q.j10:{64 sv .Q.b6?x};
.Q.x12:{.Q.nA -12#(12#0),36 vs x};.Q.j12:{36 sv .Q.nA?x};
.Q.k:.z.K;.Q.K:.z.k;.Q.M:0W;
.Q.t:" bg xhijefcspmdznuvts";

/ Command lines: .Q.opt reads -name value ... into a dictionary and leaves what stands before in .Q.x
.Q.x:();
.Q.opt:{x:$[10h=type x;enlist x;x];i:where x like"-*";.Q.x:$[count i;i[0]#x;x];
  $[count i;(`$1_'x i)!1_'i _x;()!()]};
/ A default that is a list of other than characters becomes a list of one item.
.Q.def:{[d;o]d,key[d][i]!{[v;t]$[0=count t;first 0#v;(1>type v)|10h=type v;type[v]$first t;enlist neg[type v]$first t]}'[d key[d]i;o key[d]i:where key[d]in key o]};

/ Numbers as text. Decimal ties round up, though their float lies just below.
.Q.f:{-27!(x;(1+1e-15)*"f"$y)};
.Q.fmt:{s:.Q.f[y;z];$[10h=type s;neg[x|count s]$s;x<max count each s;.z.s[x;y]each z;neg[x]$s]};

/ Tables
.Q.v:{$[-11h=type x;get x;x]};
.Q.V:{$[0b~.Q.qp x;cols[x]!x cols x;flip x]};
.Q.ft:{$[99h=type y;(count cols key y)!x 0!y;x y]};
.Q.ff:{$[count c:cols[y]except cols x;flip .Q.V[x],c!(count x)#'enlist each{$[0<type f:first x;0#f;first 0#x]}each(0!y)c;x]};
.Q.fu:{$[0>type y;x y;(x d)(d:distinct y)?y]};
.Q.ind:{x y};
.Q.addmonths:{("d"$y+m)+x-"d"$m:"m"$x};

/ Partitioned databases: what they are called, and what holds while none is loaded
.Q.dd:{` sv x,`$string y};
.Q.par:{.Q.dd[.Q.dd[x;y];z]};
.Q.pf:`date;.Q.PV:.Q.pv:0#0Nd;.Q.D:();.Q.PD:.Q.pd:.Q.pt:0#`;.Q.pn:.Q.vp:()!();
.Q.bvi:{[]()};.Q.MAP:{[]()};

/ Files in lumps of z bytes: x is given whole lines. A lump is read by its offset, which a pipe ignores.
.Q.lines:{[f;lump]t:"";o:0;
  while[count b:lump o;o+:count b;t,:"c"$b;if[count i:where"\n"=t;f"\n"vs(last i)#t;t:(1+last i)_t]];
  if[count t;f enlist t]};
.Q.fsn:{if[z<=0;'`domain];.Q.lines[x;{[f;n;o]read1(f;o;n)}[y;z]];hcount y};
.Q.fs:.Q.fsn[;;131000];
.Q.fpn:{h:hopen`$":fifo://",(s like":*")_s:string y;.Q.lines[x;{[h;n;o]read1(h;n)}[h;z]];hclose h};
.Q.fps:.Q.fpn[;;131000];
