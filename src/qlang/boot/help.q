/ Help: what scripts say about themselves in the comments above their definitions. The readers and what is
/ known of the program's own words come with the first use of any other name in .help (help_read.q, helpdb.q).

/ ---- The store: a row for each documented name and file, and the parts of every comment by name

.help.funcs:([fullname:0#`]ns:0#`;file:0#`;line:0#0);
.help.files:([file:0#`]ns:0#`);
.help.filetags:([]file:0#`;tag:0#`;val:());
.help.i.argsd:(0#`)!();
.help.i.argsc:([]fullname:0#`;tag:0#`;param:0#`;description:());
.help.i.counter:.help.i.argsg:0;

.help.args:{[]
  if[.help.i.argsg<.help.i.counter;.help.i.argsc:(0#.help.i.argsc),raze value .help.i.argsd;.help.i.argsg:.help.i.counter];
  .help.i.argsc};

/ ---- From a comment to its parts: what stands first, then a part for each line that begins with @

.help.i.trim:{$[count i:where not x in" \t\r\n";x i[0]+til 1+last[i]-i 0;""]};
.help.i.strip:{$[(first x:((x<>"/")?1b)_x:.help.i.trim x)in" \t";1_x;x]};
.help.i.word:{i:min x?" \t";(`$i#x;.help.i.trim i _x)};
.help.i.block:{$[count i:where 0<count each x;"\n"sv x i[0]+til 1+last[i]-i 0;""]};
.help.i.part:{[lines]
  tag:.help.i.word 1_lines 0;
  named:$[tag[0]in`param`exception;.help.i.word tag 1;(`;tag 1)];
  (tag 0;named 0;.help.i.block enlist[named 1],1_lines)};
.help.i.parse:{[text]
  lines:enlist[enlist"@"],.help.i.strip each"\n"vs text;
  flip`tag`param`description!flip .help.i.part each(0,where(1<count each lines)&"@"=first each lines)_lines};

.help.i.keep:{[name;ns;file;line;parts]
  `.help.funcs upsert(name;ns;file;line);
  .help.i.argsd[name]:`fullname xcols update fullname:name from parts;
  .help.i.counter+:1;};
.help.register_definition:{[name;ns;file;line;text].help.i.keep[name;ns;file;line;.help.i.parse text]};

/ What the options of a documented function mean, as the function itself knows it.
.help.options:{[name;meanings]
  if[not name in key .help.i.argsd;:(::)];
  .help.i.argsd[name],:([]fullname:name;tag:`option;param:key meanings;description:value meanings);
  .help.i.counter+:1;};

/ A file that begins with ".name:" documents that namespace, wherever it was loaded from.
.help.register_file:{[f;ns;text]
  if[not count text;:(::)];
  parts:.help.i.parse text;
  if[("."=first d)&(d:parts[0;`description])like"*: *";ns:`$(d?":")#d];
  delete from`.help.filetags where file=f;
  `.help.files upsert(f;ns);
  `.help.filetags insert(count[parts]#f;parts`tag;parts`description);};

/ The prompt asks this after every name that was typed.
.help.i.str:{$[10h=type x;.help.i.trim x;-10h=type x;enlist x;-11h=type x;string x;x~(::);"";'`type]};
/ A comment's paragraphs: a long line goes on in the next one, unless that is indented.
.help.i.flow:{[text]
  goes:(70<count each lines)&not(next first each lines:"\n"vs text)in" \t@";
  " "sv/:(0,1+where not -1_goes)_lines};
.help.i.sentence:{[text](first(t ss". "),count t)#t:first .help.i.flow text};
.help.oneline:{[name]
  name:`$.help.i.str name;
  if[name in key .help.i.argsd;
    text:.help.i.argsd[name;0;`description];
    :$[null .help.funcs[name;`line];first"\n"vs text;.help.i.sentence text]];
  $[count d:.help.i.headers name;.help.i.sentence d 0;""]};
.help.i.headers:{[space]exec val from .help.filetags where null tag,file in exec file from .help.files where ns=space};
