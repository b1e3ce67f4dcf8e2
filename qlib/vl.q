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

.vl.i.files:`csv`duckdb`ffi`hash`crypto`j`kafka`massive`md`vl`regexp`str`termbox`fs`path`pkg`qunit`yml`sql`s`parquet
.vl.i.run:{{system"l vl/",string[x],".q"}each x;}

/ Transcripts: the lines behind a prompt run as if they were typed
.vl.i.qcmd:{
  x:$[10h=type x;"\n"vs x;x];
  typed:where 0<n:count each .vl.i.prompt each x;
  .vl.i.console each n[typed]_'x typed;}
/ The prompt that a line begins with, which may name a namespace
.vl.i.prompt:{$[x rlike"^q(\\.[^\\s();]+)?\\)";(1+x?")")#x;""]}

/ The open handles: connections, files and pipes
/ @eg .vl.conns[]
.vl.conns:{[].vl.i.conns[]}

/ DuckDB checks certificates on its own: by its settings, which are there once it has been on the web
.vl.i.duckdb_tls:{[]
  t:.duckdb.exec[.duckdb.main[];"SELECT name, value FROM duckdb_settings() WHERE value <> ''"];
  s:(`$t`name)!t`value;
  file:$[`ca_cert_file in key s;s`ca_cert_file;""];
  verify:not"false"~$[(n:`enable_curl_server_cert_verification)in key s;s n;""];
  `transport`verify`ca_source`ca_file`ca_path`openssl_version`overridden_by`last_error!
    (`duckdb;verify;$[count file;`setting;`default];file;"";"";(`ca_cert_file,n)where(0<count file;not verify);"")}

/ How the encrypted connections that we open are checked: whom we trust, who has changed that, and what went wrong last.
/ @eg .vl.tlsinfo[]
.vl.tlsinfo:{[]
  own:enlist(enlist[`transport]!enlist`vorlen),.vl.i.tlsinfo[];
  $[(`$":vl:duckdb:main")in exec spec from .vl.conns[]where state=`open;own,enlist .vl.i.duckdb_tls[];own]}

/ Text for another process: evaluated there, it answers whether the result is small enough to send, the result, and
/ how that process shows it. Servers know it by its beginning.
.vl.i.WRAPPER:"{v:$[`trp in key .Q; .Q.trp[{( (1b;`) ;value x)};x;{((0b;`);x;$[4<count y; .Q.sbt -4 _ y; \"\"])}]; "
.vl.i.WRAPPER,:"((1b;`);value x)]; a:10485760j>@[-22!;v;{0}]; (a;$[a;v;0b];.Q.s v 1)} "
.vl.i.escapes:"\\\t\r\n\""!("\\\\";"\\t";"\\r";"\\n";"\\\"")
.vl.i.wrapped:{$[not 0h~type x;0b;3<>count x;0b;(-1h~type x 0)&10h~type x 2]}

/ Runs text through a handle. Who does not answer in the wrapper's form answers the value itself
.vl.i.remote_eval:{[h;text]
  r:h .vl.i.WRAPPER,"\"",(raze{$[x in key .vl.i.escapes;.vl.i.escapes x;x]}each text),"\"";
  $[.vl.i.wrapped r;r;(1b;((1b;`);r);"")]}
.vl.i.unwrap:{$[not x 0;(enlist`.vl.console)!enlist x 2;x[1;0;0];x[1;1];'x[1;1]]}

/ The same, remembered: whether the result came, the result or its display, and the file that holds it
.vl.i.remote_query:{[h;text]
  r:.vl.i.remote_eval[h;text];
  file:.[.vl.i.record;(h;text;r);{-2"history not written: ",x;""}];
  v:.vl.i.unwrap r;
  (r 0;$[r 0;v;r 2];file)}

/ f x with a console so large that nothing is cut
.vl.i.wide:{[f;x]
  r:.h.i.sized[2000 2000;f;x];
  $[r 0;r 1;'r 1]}
.vl.i.clipped:{not .vl.i.wide[.vl.i.render_modern;x]~.vl.i.render_modern x}

/ The same, shown. Answers the file when not all of a table could be seen
.vl.i.remote_run:{[h;text]
  r:.vl.i.remote_query[h;text];v:r 1;
  if[not r 0;1 v; -2"result over the 10 MB gate: console text only, nothing saved";:""];
  show v;
  $[not .Q.qt v;"";.vl.i.clipped v;r 2;""]}

.vl.i.remote_save:{[h;text;file]
  r:.vl.i.remote_query[h;text];
  if[not r 0; -2"result over the 10 MB gate: display text only, not saved to ",file;'"oversize"];
  ending:`$last"."vs file;
  if[(99h=type r 1)&(ending in key .h.tx)&not ending=`parquet; -2 file," takes a table without keys, as 0! makes it"];
  (hsym`$file)set r 1;}

/ What was asked of each server: a folder for each, with an index of the last 200 texts and the last 10 results
.vl.i.history:{[h]
  root:@[{.vl.i.QHIST};::;{$[count d:getenv`VORLEN_QHIST;d;count d:getenv`HOME;d,"/.qhist.d";""]}];
  if[""~root;:""];
  at:exec address from .vl.i.conns[]where handle=h;
  name:$[count at;"_"sv 2 sublist":"vs first at;string h];
  root,"/",@[name;where not name in .Q.an,".-";:;"_"]}

.vl.i.record:{[h;text;r]
  if[""~folder:.vl.i.history h;:""];
  outcome:$[not r 0;"oversize";r[1;0;0];"ok";"fail"];
  value1:$[r 0;r[1;1];()];
  data:$[outcome~"ok";-8!value1;::];
  clean:{.h.i.start[200]@[x;where x in"\t\r\n";:;" "]};
  now:string .z.P;
  stamp:now[0 1 2 3 5 6 8 9],"_",now[11 12 14 15 17 18],"_",now 20 21 22;
  row:"\t"sv(now;outcome;$[outcome~"fail";clean value1;""];string$[outcome~"ok";count data;0N];
    string$[.Q.qt value1;count value1;0N];clean text);
  .vl.i.keep[folder;stamp;row;data]}

/ An address without its user and password
.vl.i.place:{$[":"=first x;":",.z.s 1_x;":"sv 2 sublist":"vs x]}

/ What another process says must not command the terminal: control characters are escaped
.vl.i.harmless:{first .help.i.column enlist x}

/ What the command line's -conn runs
.vl.i.conn_open:{[target]
  server:$[target like":vl:*";target;"::",$[":"=first target;1_target;target]]; / never a file
  @[hopen;(`$server;5000);{[x;y]
    why:$[y~"domain";"no port";first": "vs .vl.i.hopen_problem[]];
    -2"q: cannot connect to ",.vl.i.place[x],": ",why;exit 2}target]}
.vl.i.conn_call:{[h;text;file;final;quiet]
  run:$[(0<count file)&final;{.vl.i.remote_save[x;y;z];""};quiet|0<count file;{.vl.i.remote_query[x;y];z;""};
    {z;.vl.i.remote_run[x;y]}];
  .[run;(h;text;file);{-2"'","\n"sv .vl.i.harmless each"\n"vs x;exit 1}]}
.vl.i.conn_notice:{if[count x; -2"Full result saved locally to q binary: ",x];}

/ Every variable of a server by namespace: type, count, whether it is a table, partitioned, its columns or
/ parameters, whether it is a view
.vl.i.TREE_QUERY:"\r\n"sv("/ every variable, by namespace";
  "{[]facts:{[s;n]v:@[get;$[s~`.;n;` sv s,n];::];t:.Q.qt v;p:@[{1b~.Q.qp x};v;0b];";
  " c:$[p;@[{$[count .Q.pn x;sum .Q.pn x;-1]};n;-1];@[count;v;-2]];";
  " (type v;c;t;p;$[t;cols v;100h~type v;(value v)1;()];n in@[{system\"b \",string x};s;()])};";
  " s:`.,`$\".\",/:string(key`)except`;s!{[f;s]n:(key s)except`;n!f[s]each n}[facts]each s}[]")
.vl.i.LS_HIDDEN:`.Q`.q`.h`.j`.help`.vl
.vl.i.remote_ls:{[h]
  t:h .vl.i.TREE_QUERY;
  t:(asc key[t]except .vl.i.LS_HIDDEN)#t;
  {[s;d]
    if[0=count d;:(::)];
    -1 .vl.i.harmless string s;
    names:asc key d;
    d:(names iasc not(d names)[;2])#d; / tables first
    {[n;f] -1 .vl.i.harmless"  ",n,"  ",(5$string[f 0],"h"),(-9$string f 1)," "," "sv(string f 4),$[f 5;enlist"view";()];}'[
      .help.i.column string key d;value d];
    }'[key t;value t];}
.vl.i.conn_ls:{[h].[.vl.i.remote_ls;enlist h;{-2"'",.vl.i.harmless x;exit 1}]}

/ Named connections: each is opened with what hopen would be given, and opens again by itself when it broke
/ @eg .vl.hopen_q[`prices;`:host:5010]
.vl.hopen_q:{hopen(`$":vl:q:",string x;y)}
.vl.hopen_qfork:{hopen(`$":vl:qfork:",string x;y)}
.vl.hopen_qspawn:{hopen(`$":vl:qspawn:",string x;y)}
.vl.hopen_duckdb:{hopen(`$":vl:duckdb:",string x;y)}
.vl.hopen_kafka:{hopen(`$":vl:kafka:",string x;y)}

/ What lies behind the name of a provider or of one of its tables
.vl.info:{.vl.i.info x}

/ Tables of another q process, through its handle
.vl.i.q.bind:{[h;t]h("{cols get x}";t)}
.vl.i.q.get:{[h;t]h("get";t)}
.vl.i.q.count:{[h;t]h("{count get x}";t)}
.vl.i.q.meta:{[h;t]h("{meta get x}";t)}
.vl.i.q.keys:{[h;t]h("{keys get x}";t)}
.vl.i.q.set:{[h;t;rows]h("set";t;rows);t}
.vl.i.q.upsert:{[h;t;rows]h("upsert";t;rows);t}
.vl.i.q.hdel:{[h;t]h("{![`.;();0b;enlist x]}";t);t}
.vl.i.q.qsql:{[h;columns;query]
  query:@[.vl.i.resolveTree columns;query;{$[x~"unpush";(::);'x]}];
  if[query~(::);:query];
  / In a message, names alone would become a vector of symbols, which is no list of conditions
  h enlist["?"],@[query;1;{$[all -11h=type each x;{(::;x)}each x;x]}]}
.vl.i.q.i.load:{[h;names]$[names~(::);h"tables[]";names]}
.vl.i.q.info:{[h;t]
  if[not t~(::);:(enlist`schema)!enlist 0!.vl.i.q.meta[h;t]];
  `tables`stats!(h"([]name:t;rows:{count get x}each t:tables[])";select from .vl.i.conns[]where handle=h)}

/ ---- what a verb takes and gives ----

.vl.i.letters:"bgxhijefcspmdznuvt"
.vl.i.samples:{(101b;3#"G"$"8c6b8b64-6815-6084-0a3e-178401251b68";0x010203;"abc";`a`b`c),x$\:1+til 3}"hijefpmdznuvt"
.vl.i.samples:.vl.i.samples 0 1 2 5 6 7 8 9 3 4 10 11 12 13 14 15 16 17
.vl.i.letter_of:{$[type[x]<0;lower;upper].Q.ty x}

/ Which types a verb takes, and the type of what it answers: small letters for atoms, capitals for lists, a dot where it
/ fails. With two arguments, a line for each type on the left
/ @eg .vl.dr`neg
.vl.dr:{
  ops:.Q.ops[];
  verb:$[-10h=type x;`$x;x];
  if[-11h=type verb;
    if[not count row:select from ops where name=verb;:"not in .Q.ops[]"];
    if[not any raze row`monadic`dyadic;:"no valence in .Q.ops[]"];
    dyad:first row`dyadic;f:value$[dyad;string verb;"{",string[verb]," x}"]];
  if[-11h<>type verb;f:verb;dyad:2=@[{count value[x]1};f;1]];
  try:{[f;args].[{.vl.i.letter_of x . y};(f;args);"."]};
  $[dyad;
    -1{[f;try;left;letter]letter," |",raze" ",/:try[f]each left,/:enlist each first each .vl.i.samples}[f;try]'[first each .vl.i.samples;.vl.i.letters];
    [range:try[f]each enlist each .vl.i.samples;
     -1"domain: ",.vl.i.letters where not range=".";
     -1"range:  ",range where not range="."]];}

/ The examples of a library: what stands behind "/ @eg " in its file
/ @eg .vl.i.egs`path
.vl.i.egs:{6_/:l where(l:"\n"vs .vl.i.script x)like"/ @eg *"}
