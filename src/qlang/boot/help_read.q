/ The readers of help: entries, searches, pages and what \? shows.

/ A line of help about the program itself. What a script documents under the same name stays.
.help.i.r:{[name;text]
  if[null .help.funcs[name;`line];
    .help.i.keep[name;`$$["."in s:1_string name;(1+last where"."=s)#string name;"."];`;0N;
      ([]tag:1#`;param:1#`;description:enlist text)]];};

/ ---- Entries. A private name has .i. in it: it can be asked for, but is not listed.

.help.i.names:{[]n where not(n:key .help.i.argsd)like"*.i.*"};
.help.i.entry:{[name]
  if[not name in key .help.i.argsd;:()];
  parts:.help.i.argsd name;
  tagged:{[p]lines:"\n"vs p`description;
    enlist["  @",string[p`tag],$[null p`param;"";" ",string p`param],"  ",lines 0],"    ",/:1_lines};
  flow:$[null .help.funcs[name;`line];"\n"vs;.help.i.flow]; / the program's own words have a line for each example
  (enlist string name),("  ",/:flow parts[0;`description]),$[1<count parts;enlist[""],raze tagged each 1_parts;()]};
.help.get:{[name].help.i.bring s:.help.i.str name;$[count e:.help.i.entry`$s;"\n"sv e;"no documentation for ",s]};
/ The first use of a library's name loads it, with its comments.
.help.i.bring:{[topic]if[topic like".?*";@[get;`$topic;::]];};

.help.namespaces:{[]select ns,file,summary:first each"\n"vs/:val from(select from .help.filetags where null tag)lj .help.files};

/ Names that match every word of a pattern, then whatever else has words that begin so. Private names are found by their
/ own.
.help.find:{[pattern]
  @[{.vl.load[]};::;::];
  s:lower .help.i.str pattern;
  words:(w where 0<count each w:" "vs@[s;where s in"\t\r\n";:;" "]),\:"*";
  a:$[s like"*.i.*";::;{select from x where not fullname like"*.i.*"}].help.args[];
  names:lower string a`fullname;
  named:all(enlist count[names]#1b),names like/:"*",/:words;
  fields:" ",/:/:(names;lower string a`tag;lower string a`param;lower a`description);
  mentioned:all(enlist count[names]#1b),{[fields;word]any fields like\:"*[^a-z0-9]",word}[fields]each words;
  (n where differ(n:a where named)`fullname),a where mentioned&not named};

/ ---- Pages: a namespace, or a subject with its names

.help.i.page:{[topic]
  if[topic in key .help.i.aliases;:.help.i.aliases topic];
  $[topic in exec page from .help.i.pages;topic;("."=first string topic)&0<count .help.i.members topic;topic;`]};
.help.i.members:{[page]
  $[count m:.help.i.pages[page;`members];m;any(n:.help.i.names[])like string[page],".*";n where n like string[page],".*";()]};
/ The lines of a page. Where the examples do not fit, the names and meanings alone stand there.
.help.i.pairs:{[left;right].help.i.column[left],'" / ",/:right};
.help.i.memberlines:{[width;names]
  own:.help.i.builtin .help.i.builtin[`name]?names where own:names in .help.i.builtin`name;
  pad:$[width=0W;36 24;max each count''[own`call`result]];
  lines:.help.i.exline[pad]'[own`call;own`result;own`meaning];
  if[width<5+max 0,count each lines;lines:.help.i.pairs[string own`name;own`meaning]];
  names:names except own`name;
  calls:{"\\?",string[x],$[100h=type f:@[get;x;::];"[",(";"sv string value[f]1),"]";""]}each names;
  lines,.help.i.pairs[calls;.help.oneline each names]};
.help.i.pagelines:{[width;page]
  lines:$[page in exec page from .help.i.pages;.help.i.pages[page;`blurb];()],raze .help.i.flow each .help.i.headers page;
  lines,"  ",/:$[page=`types;.help.i.typelines[];page=`cmdline;.help.i.flaglines[];.help.i.memberlines[width].help.i.members page]};

/ The program's own words have a line or several, of each of which a narrow console makes two.
.help.i.example:{[width;own]
  example:"  ",own[`call],$[count own`result;" / ",own`result;""];
  $[width<7+count[example]+count own`meaning;(example;"  ",own`meaning);enlist example,"   ",own`meaning]};
.help.i.short:{[width;name]
  if[not(name in .help.i.builtin`name)&null .help.funcs[name;`line];:.help.i.entry name];
  enlist[string name],raze .help.i.example[width]each .help.i.builtin where name=.help.i.builtin`name};

.help.i.local:{[width;topic]
  name:`$topic;
  page:.help.i.page name;
  entry:$[(null page)|not null .help.funcs[name;`line];$[width=0W;.help.i.entry;.help.i.short width]name;()];
  entry,$[null page;();.help.i.pagelines[width;page],.help.i.more page]};

/ ---- Documentation on the web, for what is not known here: off while there is no address

.help.url:"";
.help.i.ix:();
.help.i.fetch:{[path]$[count .help.url;@[.Q.hg;.help.url,"/",path;""];""]};
.help.index:{[]
  if[.help.i.ix~();
    rows:r where 3=count each r:","vs/:1_"\n"vs .help.i.fetch["help.csv"]except"\r";
    .help.i.ix:$[count rows;flip`pagepath`qname`kind!`$flip rows;([]pagepath:0#`;qname:0#`;kind:0#`)]];
  .help.i.ix};
.help.i.escape:{raze{$[x in .Q.an,"-.~";enlist x;"%",upper string"x"$x]}each x};
.help.webfetch:{[topic]
  if[not count .help.url;:""];
  $[(`$topic:.help.i.str topic)in exec qname from .help.index[];.help.i.fetch"help.md?q=",.help.i.escape topic;""]};
.help.i.more:{[page]
  topic:.help.i.pages[page;`webtopic];
  if[(null topic)|not count .help.url;:()];
  if[count .help.i.ix;if[not topic in exec qname from .help.i.ix;:()]];
  enlist"  more: ",.help.url,"/",string topic};

/ ---- Answers to \?topic and \??topic

/ Lines that are known here, a page from the web, or what a search found.
.help.i.answer:{[width;topic]
  .help.i.bring topic;
  if[not count topic;:(.help.i.indexlines[];"";())];
  local:.help.i.local[width;topic];
  web:$[null .help.i.page`$topic;.help.webfetch topic;""];
  if[count[local]|count web;:(local;web;())];
  if[not null other:.help.i.others`$lower topic;:.z.s[width;string other]];
  found:$[1=count topic;.help.i.letter;.help.find]topic;
  $[1=count n:distinct found`fullname;($[width=0W;.help.i.entry;.help.i.short width]n 0;"";());(();"";found)]};
.help.text:{[pattern]a:.help.i.answer[0W].help.i.str pattern;$[count[a 0]|count a 1;"\n"sv a[0],$[count a 1;enlist a 1;()];a 2]};

/ One letter or digit: the names that end in it, such as \p, -p and .z.p.
.help.i.letter:{[letter]select from .help.args[]where fullname in n where letter~/:{x where x in .Q.an}each{last"."vs x}each string n:.help.i.names[]};

/ A line as wide as the console; the rest goes on below what is said.
.help.i.wrap:{[width;from;line]
  if[width>last 0,n:.help.i.taken line;:enlist line];
  at:last where(line=" ")&(n<=width)&from<til count line;
  if[null at;at:(n<width)?0b];
  left:0^n from-1;
  enlist[at#line],.z.s[width;left](left#" "),((rest=" ")?0b)_rest:at _line};
.help.i.fold:{[width;line]
  if[(width|:30)>last 0,n:.help.i.taken line;:enlist line];
  begin:(line=" ")?0b;
  about:first line ss" / ";
  if[(about>begin)&n[about]>width div 2;:.z.s[width;about#line],.z.s[width](begin#" "),"  ",1_about _line];
  .help.i.wrap[width;$[about>begin;3+about;2+begin];line]};

.help.i.meaning:{$[x in .help.i.builtin`name;.help.i.builtin[`meaning].help.i.builtin[`name]?x;
  x in exec page from .help.i.pages;.help.i.pages[x;`summary];.help.oneline x]};
.help.i.foundlines:{[found]n:distinct found`fullname;.help.i.pairs["\\?",/:string n;.help.i.meaning each n]};
.help.i.clip:{[width;lines]{[w;l]$[w<3+last 0,n:.help.i.taken l;(((n<w-4)?0b)#l),"..";l]}[width]each lines};
.help.i.size:{[]s:system"c";?[null s;.help.i.termsize[];s]};

/ A page from the web stands behind a line at its left side; code in it is coloured.
.help.i.preview:{[topic;text]
  lines:"\n"vs text;rows:first size:.help.i.size[];
  color:@[value;".vl.cancolor[]";0b];
  grey:$[color;{"\033[90m",x,"\033[0m"};::];
  fence:lines like"```*";
  code:color&(not fence)&0<(sums fence)mod 2;
  lines:@[.help.i.clip[size 1]lines;where fence;grey];
  lines:@[lines;where code;{"\033[36m",x,"\033[0m"}];
  left:count[lines]-rows;
  (grey["\342\224\202 "],/:(rows&count lines)#lines),
    $[left>0;enlist".. ",string[left]," more lines: \\??",topic,"  or  ",.help.url,"/",topic;()]};

.help.i.protect:{[f;x]@[f;x;{-1"help: ",x;}]};
.help.show:.help.i.protect{[pattern]
  a:.help.i.answer[width:last .help.i.size[];topic:.help.i.str pattern];
  lines:raze .help.i.fold[width]each a[0],$[count a 2;.help.i.foundlines a 2;()];
  if[count a 1;lines,:.help.i.preview[topic;a 1]];
  -1$[count lines;"\n"sv lines;"no help for ",topic];};
.help.full:.help.i.protect{[pattern]
  a:.help.i.answer[0W;topic:.help.i.str pattern];
  lines:(raze .help.i.fold[last .help.i.size[]]each a[0],$[count a 2;.help.i.foundlines a 2;()]),$[count a 1;enlist a 1;()];
  -1$[count lines;"\n"sv lines;"no help for ",topic];};

.help.i.client:("With -conn, the texts run in another process:";
  "  q -conn 5001 -eval \"1+1\"            / shows the answer; more -eval run one after the other";
  "  q -conn host:5001:user:password ... / over there; :host:5001 is the same as host:5001";
  "  q file.q -conn 5001                 / a script, statement by statement; shows nothing";
  "  echo \"count t\" | q -conn 5001       / without a script or -eval: the lines that come in";
  "  q -conn 5001 -eval t -save t.csv    / all rows, where a pipe gets 25; .json, .parquet";
  "  q -conn 5001 -ls                    / the variables there, tables first";
  "Ends with 0, with 1 when a text fails, with 2 when the connection or an option does.";
  "Questions and answers are kept in ~/.qhist.d, or in the folder that VORLEN_QHIST names;";
  "VORLEN_QHIST= keeps none.");
.help.i.surroundings:("From the environment:";
  "  QINIT, QHOME                        / a script to run first; where \\l looks, too";
  "  LINES, COLUMNS, NO_COLOR            / the size of displays, and whether they have colours";
  "  VORLEN_DUCKDB_LIB                   / DuckDB's library, when it is not beside the program";
  "  VORLEN_SSL_CERT_FILE, .._KEY_FILE   / for encrypted connections; README.md lists the rest");
.help.usage:{[]
  -1"\n"sv raze .help.i.fold[80]each enlist["usage: q [file] [-option [parameters] ...]"],.help.i.pages[`cmdline;`blurb],("  ",/:.help.i.flaglines[]),
    .help.i.client,.help.i.surroundings;};

/ ---- Types and options

.help.types:flip`n`c`name`sz`literal`nul`pinf`ninf`sql!(
  "h"$0 1 2,(4+til 16),97+til 16;
  "*bgxhijefcspmdznuvt",16#" ";
  ("list";"boolean";"guid";"byte";"short";"int";"long";"real";"float";"char";"symbol";"timestamp";"month";"date";"datetime";
    "timespan";"minute";"second";"time";"nested sym enum";"table";"dictionary";"lambda";"unary primitive";"operator";"iterator";
    "projection";"composition";"f'";"f/";"f\\";"f':";"f/:";"f\\:";"dynamic load");
  0N 1 16 1 2 4 8 4 8 1 0N 8 4 4 8 8 4 4 4,16#0N;
  ((1;`a);1b;"G"$"8c6b8b64-6815-6084-0a3e-178401251b68";0x2a;42h;42i;42;4.2e;4.2;"a";`a;2026.01.31D12:34:56.789;2026.01m;2026.01.31;
    2026.01.31T12:34:56.789;0D12:34:56.789;12:34;12:34:56;12:34:56.789;`x$();([]a:1 2);`a`b!1 2;{x+1};(::);+;';1+;'[neg;sum];
    neg';+/;+\;-':;+/:;+\:;(::));
  ("";"";"0Ng";"";"0Nh";"0Ni";"0N";"0Ne";"0n";"\" \"";"`";"0Np";"0Nm";"0Nd";"0Nz";"0Nn";"0Nu";"0Nv";"0Nt"),16#enlist"";
  ((::);(::);(::);(::);0Wh;0Wi;0W;0We;0w;(::);(::);0Wp;0Wm;0Wd;0Wz;0Wn;0Wu;0Wv;0Wt),16#(::);
  ((::);(::);(::);(::);-0Wh;-0Wi;-0W;-0We;-0w;(::);(::);-0Wp;-0Wm;-0Wd;-0Wz;-0Wn;-0Wu;-0Wv;-0Wt),16#(::);
  ("";"";"";"";"smallint";"int";"bigint";"real";"float";"";"varchar";"";"";"date";"timestamp";"";"";"";"time"),16#enlist"");

.help.cmdline:flip`option`syscmd`supported`new`what!flip(
  ("-b";`$"\\_";0b;0b;"clients may not assign");
  ("-c r c";`$"\\c";1b;0b;"the console's size in lines and columns");
  ("-C r c";`$"\\C";1b;0b;"the size of HTTP displays");
  ("-e 0|1|2";`$"\\e";1b;0b;"errors of requests: answered, suspended, or traced here");
  ("-E 0|1|2";`$"\\E";1b;0b;"connections: plain, plain and encrypted, encrypted only");
  ("-g 0|1";`$"\\g";1b;0b;"frees memory after every statement");
  ("-l";`;0b;0b;"logs updates");
  ("-L";`;0b;0b;"logs updates and waits for the disk");
  ("-m path";`;0b;0b;"memory backed by files");
  ("-o N";`$"\\o";1b;0b;"the offset from UTC in hours, or in minutes above 23");
  ("-p N";`$"\\p";1b;0b;"listens on a port for IPC and HTTP; 0W picks a free one");
  ("-P N";`$"\\P";1b;0b;"digits shown of a float, 0 for all");
  ("-q";`;1b;0b;"quiet: no banner and no prompt");
  ("-r :h:p";`$"\\r";0b;0b;"replicates another process");
  ("-s N";`$"\\s";1b;0b;"threads that help with large vectors");
  ("-S N";`$"\\S";1b;0b;"the seed of random numbers");
  ("-t N";`$"\\t";1b;0b;"calls .z.ts every N milliseconds");
  ("-T N";`$"\\T";1b;0b;"seconds that a request may take");
  ("-U file";`;1b;0b;"who may connect: a line name:password for each user");
  ("-u file";`$"\\u";1b;0b;"as -U, and clients are kept from files and commands");
  ("-w N";`;0b;0b;"a limit on memory, in MB");
  ("-W N";`$"\\W";1b;0b;"the day that weeks begin on");
  ("-z 0|1";`$"\\z";1b;0b;"dates are read as month/day or day/month");
  ("--version";`;1b;0b;"prints the version and ends");
  ("-classic";`$"\\classic";1b;0b;"tables in the classic display");
  ("-eval \"text\"";`;1b;1b;"q text to run after the script; show prints");
  ("-eval-before \"text\"";`;1b;1b;"q text to run before the script");
  ("-h | --help";`$"\\?cmdline";1b;1b;"shows this");
  ("--port N";`$"\\p";1b;1b;"as -p");
  ("-duckdb path";`;1b;1b;"the database file that .duckdb opens");
  ("-conn target";`;1b;1b;"sends the texts to another process instead");
  ("-save file";`;1b;1b;"with -conn: where the last answer is kept");
  ("-ls";`;1b;1b;"with -conn: lists the variables there"));
