/ .qcmd: replays console transcripts, each in a worker process of its own, and compares what the prompts answer.

/ The prompts of a text: line, prompt, and what stands between it and the next one. Comments do not count.
.qcmd.i.blocks:{[text;comments]
  lines:"\n"vs text except"\r";
  at:where 0<count each p:.vl.i.prompt each lines;
  bodies:{[comments;x]
    if[comments;x:x where not any x like/:("/ *";"/\t*")];
    .str.strip"\n"sv x}[comments]each 1_/:at cut lines;
  ([]line:1+at;prompt:p at;text:bodies)}

.qcmd.i.first_error:{$[count e:l where"'"=first each l:"\n"vs x;first e;""]}

/ Why an answer is not what was wanted; empty when it is
.qcmd.i.verdict:{[want;got]
  if[not"'"~first want;:$[want~got;"";"output"]];
  wanted:first"\n"vs want;
  $[""~said:.qcmd.i.first_error got;"no error";(wanted~said)|any wanted~/:(enlist"'";"'error");"";"error"]}

.qcmd.i.score:{[died;file;replay]
  want:.qcmd.i.blocks["c"$read1 hsym`$file;1b];
  got:.qcmd.i.blocks[$[.fs.exists replay;"c"$read1 hsym`$replay;""];0b];
  rows:{[got;died;i;w]
    if[i>=count got;:(w`line;w`prompt;w`text;"";$[died;"worker died";"missing row"])];
    g:got i;
    (w`line;w`prompt;w`text;g`text;$[w[`prompt]~g`prompt;.qcmd.i.verdict[w`text;g`text];"prompt"])}[got;died]'[til count want;want];
  ([]file:count[want]#`$file;line:rows[;0];prompt:rows[;1];want:rows[;2];got:rows[;3];why:rows[;4])}

/ ---- which transcripts, and where their replays go ----

.qcmd.i.absolute:{
  if[not"/"~first x;x:system["cd"],"/",x];
  parts:("/"vs x)except("";enlist".");
  "/","/"sv{$[".."~y;-1_x;x,enlist y]}/[();parts]}

.qcmd.i.sources:{[path]
  path:.qcmd.i.absolute .path.string path;
  if[path like"*.qcmd";:(.path.string .path.parent path;enlist string .path.name path)];
  files:.fs.walk[path;"*.qcmd"];
  (path;files where not files like"*.win.qcmd")}

.qcmd.i.replay:{[setup;folder;file]
  system"cd ",folder;
  if[not(::)~setup;setup folder];
  system"l ",file;}

/ ---- the workers ----

.qcmd.i.start:{[setup;number;file;replay]
  folder:.fs.mkdtemp[];
  said:(hsym`$replay)0:();
  worker:.vl.hopen_qspawn[`$"qcmdrun",string number;`stdout`stderr!2#said];
  pid:worker".z.i";
  (neg worker)(.qcmd.i.replay;setup;folder;file);
  `worker`pid`folder!(worker;pid;folder)}

/ A worker that died is started again by the question, and has another number.
.qcmd.i.finish:{[job]
  died:not job[`pid]~@[{x".z.i"};job`worker;0N];
  @[hclose;job`worker;::];
  .fs.rmtree job`folder;
  died}

.qcmd.i.batch:{[setup;jobs]
  started:.qcmd.i.start[setup]'[jobs`number;jobs`file;jobs`replay];
  .qcmd.i.finish each started}

.qcmd.i.options:{[options]
  if[not 99h=type options;options:()!()];
  n:$[`n in key options;options`n;10];
  if[not type[n]in -5 -6 -7h;'`type];
  if[n<1;'`domain];
  setup:$[`setup in key options;options`setup;(::)];
  if[not((::)~setup)|type[setup]within 100 112h;'`type];
  `out`n`setup!($[`out in key options;.qcmd.i.absolute .path.string options`out;""];n;setup)}

/ Replays the transcripts of a file or folder. A row for each prompt; `why` says what is wrong, and is empty for a pass.
/ Options: `out` a folder for the replays, `n` workers at once, `setup` a function that each runs on its folder first
.qcmd.check:{[path;options]
  o:.qcmd.i.options options;
  from:.qcmd.i.sources path;
  out:$[count o`out;o`out;.fs.mkdtemp[]];
  files:(from[0],"/"),/:from 1;
  mine:not files like out,"/*";
  files:files where mine;
  jobs:([]number:til count files;file:files;replay:(out,"/"),/:from[1]where mine);
  died:raze .qcmd.i.batch[o`setup]each o[`n]cut jobs;
  result:raze .qcmd.i.score'[died;jobs`file;jobs`replay];
  if[not count o`out;.fs.rmtree out];
  $[count result;result;([]file:0#`;line:0#0;prompt:();want:();got:();why:())]}

/ The same, printed. Answers the exit status: 0 when every prompt passes
/ @eg .qcmd.run"transcripts"
.qcmd.run:{[x]
  with:(0h=type x)&2=count x;
  options:$[with;x 1;()!()];
  rows:.qcmd.check[$[with;x 0;x];options];
  show each select from rows where 0<count each why;
  {-1 string[x`file],": ",string[x`good],"/",string x`rows;}each 0!select good:sum 0=count each why,rows:count i by file from rows;
  if[`out in key options;-1"replays: ",.path.string options`out];
  $[count rows;"i"$not all 0=count each rows`why;1i]}

/ With the links of the working folder in each worker's
.qcmd.corpus:{[folder]
  links:system"find . -maxdepth 1 -type l";
  here:system"cd";
  link:{[here;links;to]{[here;to;l]system"ln -s \"$(readlink -f '",here,"/",l,"')\" '",to,"/",l,"'"}[here;to]each links;}[here;links];
  .qcmd.check[folder;enlist[`setup]!enlist link]}
