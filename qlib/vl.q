/ .vl: this process, its terminal and display, and the standard library

.vl.load_natives`vl

/ The version of the program
.vl.version:.z.v`version

/ Colours of the line editor: a number from 0 to 255, or the parameters of a colour sequence as text
.vl.hl:`kw`str`esc`cmt`sym`num`tmp`op`sys`cmd`match!(33;114;168;244;37;166;136;141;127;160;"1;31")

/ Lines and columns of the terminal
/ @eg .vl.termsize[]
.vl.termsize:{[].vl.i.termsize[]}

/ Whether standard output shows colours
.vl.cancolor:{[].vl.i.cancolor[]}

/ A value as the modern display shows it, in the size of \c
/ @eg .vl.render_modern([]a:1 2)
.vl.render_modern:{.vl.i.render_modern x}

/ One line of facts about the columns of a table
/ @eg .vl.summary([]a:1 2;b:`x`y)
.vl.summary:{"  "sv .vl.i.facts x}

/ Loads the libraries that are not loaded yet: one, a list, or :: for all. Answers those it loaded
/ @eg .vl.load`str`hash
.vl.load:{.vl.i.run x:((),$[x~(::);.vl.i.files;x])except .vl.i.loaded[];x}

.vl.i.files:`hash`vl`regexp`str
.vl.i.run:{{system"l vl/",string[x],".q"}each x;}

/ Transcripts: the lines behind a prompt run as if they were typed
.vl.i.qcmd:{
  x:$[10h=type x;"\n"vs x;x];
  x:x where{x rlike"^q(\\.[A-Za-z][A-Za-z0-9.]*)?\\)"}each x;
  .vl.i.console each{(1+x?")")_x}each x;}
