/ .yml: YAML as q values, and back. It reads what configurations and data are usually written in, line by line.

.yml.i.spaces:2
.yml.i.anchors:(enlist`)!enlist(::)
.yml.i.nbi:("";"null";"true";"false";".nan";".inf";"+.inf";"-.inf")!(::;::;1b;0b;0n;0w;0w;-0w)

/ Reads lines, a text or a file. One document is answered alone, several as a list
/ @eg .yml.load("a: 1";"b: [x, y]")
.yml.load:{[yml]
  .yml.i.anchors:(enlist`)!enlist(::);
  yml:$[-11h=type yml;@[read0;yml;{'"failed to read yaml file ",string[x],": ",y}yml];10h=abs type yml;"\n"vs(),yml;yml];
  docs:(0,where yml like"---*")cut yml:(),/:yml;
  if[(1<count docs)&all .yml.i.blank[docs 0]|"%"=first each docs 0;docs:1_docs]; / what stands before the first is one too
  docs:.yml.i.parse each{(x?"...")#x}each docs;
  docs:docs where not docs~\:(::);
  $[1=count docs;first docs;docs]}

/ Answers the value as lines; of an atom its one line
/ @eg .yml.dump`a`b!(1;"x1")
.yml.dump:{$[.yml.i.isnested[x]|10h=type x;.yml.i.write[0;x];.yml.i.atom x]}

/ ---- reading ----

/ Which characters lie in quotes. Quotes open where a value may begin
.yml.i.quoted:{
  if[not any x in"\"'";:count[x]#0b];
  step:{[s;p;c]$[s=1;$[c="\\";2;c="\"";0;1];s=2;1;s=3;$[c="'";0;3];(c="'")&p="'";3;not p in" [{,:";0;c="\"";1;c="'";3;0]};
  after:step\[0;" ",-1_x;x];
  (after>0)|0<0,-1_after}

/ Where a comment begins; the length when there is none
.yml.i.comment:{[x;quoted]first(where(x="#")&(" "=count[x]#" ",x)&not quoted),count x}
/ Without the comment, and the blanks before it
.yml.i.uncomment:{rtrim .yml.i.comment[x;.yml.i.quoted x]#x}

/ In how many brackets each character stands
.yml.i.depth:{[x;quoted]sums((x in"[{")&not quoted)-0b,-1_(x in"]}")&not quoted}

/ Where the colon is that ends a key; the length when there is none
.yml.i.colon:{
  q:.yml.i.quoted x;
  i:first where(x=":")&(not q)&(0=.yml.i.depth[x;q])&(" "=(1_x)," ")|(" ",-1_x)in"\"'";
  $[i<.yml.i.comment[x;q];count[x]^i;count x]}

.yml.i.indent:{(x=" ")?0b}
.yml.i.blank:{(0=count each x)|"#"=first each x:ltrim each x}
.yml.i.dedent:{n:.yml.i.indent each x where not .yml.i.blank x;$[count n;((min n)&.yml.i.indent each x)_'x;x]}
.yml.i.isitem:{(x like"- *")|x~enlist"-"}
/ Marks of a key and a value that stand on lines of their own: ::1 and ?x=1 are texts
.yml.i.iskey:{(x like"[?] *")|x~enlist"?"}
.yml.i.isvalue:{(x like": *")|x~enlist":"}

.yml.i.parse:{
  if[10h=type x;:.yml.i.parseSimple x];
  if[count x;if[first[x]like"---*";x[0]:trim 3_first x]];
  x:(.yml.i.blank[x]?0b)_x;
  if[not count x;:(::)];
  x:.yml.i.dedent x;
  c:first first x;
  $[c="!";.yml.i.tag x;c="|";.yml.i.literal x;c=">";.yml.i.folded x;c="&";.yml.i.anchor x;c="*";.yml.i.alias first x;
    c in"[{";.yml.i.flow x;
    .yml.i.isitem first x;.yml.i.sequence x;
    .yml.i.ismapping x;.yml.i.mapping x;
    @[.yml.i.parseSimple;" "sv trim each .yml.i.uncomment each x;{'"failed to parse yml - ",x}]]}

.yml.i.ismapping:{
  x:x where not .yml.i.blank[x]|(first each x)in" ]}";
  x:x where not .yml.i.isitem each x;
  all{.yml.i.iskey[x]|.yml.i.isvalue[x]|(0<i)&count[x]>i:.yml.i.colon x}each x}

.yml.i.sequence:{
  x:x where not"#"=first each x;
  .yml.i.parse each{enlist[2_first x],{(2&.yml.i.indent x)_x}each 1_x}each(where .yml.i.isitem each x)cut x}

.yml.i.name:{`$$[x~(::);"";10h=type x;x;0>type x;string x;","sv{$[10h=type x;x;string x]}each x]}
/ A key and its value. With ? and : they stand on lines of their own
.yml.i.pair:{
  head:first x;
  if[.yml.i.iskey head;:(.yml.i.name .yml.i.parse enlist[2_head],1_x;::)];
  if[.yml.i.isvalue head;:(`;.yml.i.parse enlist[2_head],1_x)];
  i:.yml.i.colon head;
  (.yml.i.name .yml.i.key trim i#head;.yml.i.parse enlist[ltrim(1+i)_head],1_x)}
.yml.i.mapping:{
  x:x where not"#"=first each x;
  starts:where(not(first each x)in" ]}")&(0<count each x)&not .yml.i.isitem each x;
  if[not count starts;:(0#`)!()];
  pairs:.yml.i.pair each pieces:starts cut x;
  keyed:not .yml.i.isvalue each first each pieces;
  (pairs[;0]where keyed)!{x}each pairs[;1]last each(group sums keyed)1+til sum keyed}
.yml.i.key:{$[first[x]in"\"'";.yml.i.parseSimple x;x]}

/ What stands behind the closing quote may only be a comment
.yml.i.ends:{[text;kind;i]
  if[not$[2=count i;(""~t)|"#"=first t:trim(1+last i)_text;0b];'"Failed to parse yaml - incorrect ",kind," quote usage: ",text];
  (1+last i)#text}

.yml.i.parseSimple:{
  x:trim x;
  if["\""=first x;
    escaped:{$[x;0b;y="\\"]}\[0b;x];
    part:.yml.i.ends[x;"double";where(x="\"")&not 0b,-1_escaped];
    :@[.j.k;part;{y;x}part]];
  if["'"=first x;
    i:where x="'";
    single:{[s;i]$[(0<count s)&i=1+last s;$[1<count s;-1_s;s,i];s,i]}/[0#0;i];
    part:.yml.i.ends[x;"single";single];
    :ssr[-1_1_part;"''";"'"]];
  x:.yml.i.uncomment x;
  if[not(::)~n:.yml.i.number x;:n];
  if[x like"[0-9][0-9][0-9][0-9].[0-9][0-9].[0-9][0-9]";:$[null d:"D"$x;x;d]]; / as dump writes a date
  if[x like"[0-9][0-9][0-9][0-9][-.][0-9][0-9][-.][0-9][0-9]*";:.yml.i.timestamp x];
  if[(2<count x)&x like"0x*";if[all(d:lower 2_x)in h:"0123456789abcdef";:16 sv h?d]];
  if[(2<count x)&x like"0o*";if[all(d:2_x)in h:"01234567";:8 sv h?d]];
  $[(lower x)in key .yml.i.nbi;.yml.i.nbi lower x;x]}

.yml.i.number:{
  if[not count x;:(::)];
  if[not(first[x]in .Q.n)&all x in .Q.n,".e+";:(::)];
  n:$[all x in .Q.n;"J"$x;0N];
  if[not null n;:n];
  $[null f:"F"$x;(::);f]}

.yml.i.timestamp:{
  if[not(10=count x)|x[10]in"TtDd ";:x];
  text:$[10=count x;x;@[x;10;:;"D"]];
  if["Z"=last text;text:-1_text];
  off:0Nn;
  if[16<count text;if[text like"*[-+][0-9][0-9]:[0-9][0-9]";
    off:("N"$(-5#text),":00")*$["+"=text count[text]-6;1;-1];text:-6_text]];
  $[null p:"P"$trim text;x;null off;p;p-off]}

.yml.i.tag:{
  i:first[x]?" ";tag:i#first x;rest:enlist[(1+i)_first x],1_x;
  if[tag~"!!str";:" "sv{x where 0<count each x}trim each rest];
  v:.yml.i.parse rest;
  if[tag~"!!omap";if[not count[v]=count distinct v;'"duplicate value found in omap - should be unique list of maps"]];
  if[tag~"!!set";if[not 99h=type v;'"invalid format for set type - should be a map with null values"];
    v:.yml.i.parseSimple each string distinct key v];
  v}

.yml.i.anchor:{
  i:first[x]?" ";name:`$1_i#first x;
  v:.yml.i.parse enlist[(1+i)_first x],1_x;
  .yml.i.anchors[name]:v;
  v}
.yml.i.alias:{
  name:`$1_trim .yml.i.uncomment x;
  if[not name in key .yml.i.anchors;'"no matching anchor found for alias ",string name];
  .yml.i.anchors name}

/ The lines of a block, without their indentation; how it ends
.yml.i.block:{
  body:1_x;
  if[count body;if[0=count trim first body;body:1_body]];
  n:$[count i:where 0<count each trim each body;.yml.i.indent body first i;0];
  less:(n>.yml.i.indent each body)&0<count each trim each body;
  if[any less&not"#"=first each ltrim each body;'"invalid nesting level for literal string ",-3!x];
  n _'body where not less}
.yml.i.ending:{[head;lines]
  kept:count[lines]-((reverse 0<count each lines)?1b);
  (kept#lines;$["-"=head 1;"";"+"=head 1;(1+count[lines]-kept)#"\n";kept;"\n";""])}
.yml.i.literal:{b:.yml.i.ending[.yml.i.uncomment[first x],"  ";.yml.i.block x];("\n"sv b 0),b 1}
.yml.i.folded:{
  b:.yml.i.ending[.yml.i.uncomment[first x],"  ";.yml.i.block x];
  join:{[s;line] / the text so far, and whether its last line was indented
    own:" "=first line;
    $[0=count line;(s[0],"\n";0b);
      (0=count s 0)|"\n"=last s 0;(s[0],line;own);
      (s[0],$[own|s 1;"\n";" "],line;own)]};
  first[("";0b)join/b 0],b 1}

.yml.i.flow:{
  text:trim" "sv trim each .yml.i.uncomment each x;
  if[not first[text]in"[{";'"invalid opening delim for map or seq - should start with { or ["];
  close:"]}""{"=first text;
  if[not close=last text;'"missing closing delim - expected ",close];
  inside:trim -1_1_text;
  map:close="}";
  if[not count inside;:$[map;(0#`)!();()]];
  q:.yml.i.quoted inside;
  items:trim each{(","=first x)_x}each(0,where(inside=",")&(0=.yml.i.depth[inside;q])&not q)cut inside;
  items:items where 0<count each items;
  $[map;.yml.i.mapping{$[count[x]>.yml.i.colon x;x;x,":"]}each items;.yml.i.parse each enlist each items]}

/ ---- writing ----

.yml.i.isnested:{((type x)within 0 99h)&not 10h=type x}
/ In quotes when it holds one of those characters, or would read as something else
.yml.i.text:{[special;x]
  if[any x in"\n\r";:.j.j x];
  quoted:$[count x;any(x in special),(first[x]in"-?:,[]{}#&*!|>%@` "),x like/:("* ";"*:";"*: *";"* #*";"...");1b];
  $[quoted;"'",ssr[x;"'";"''"],"'";x]}
.yml.i.string:.yml.i.text"'\\\"\t",.Q.n
.yml.i.head:{.yml.i.text["'\\\"\t[]{}";string .yml.i.name x],": "}
.yml.i.atom:{
  if[10h=abs type x;:.yml.i.string(),x];
  if[(type x)in -12 -15 -19h;:.h.iso8601 x];
  if[any i:x~/:value .yml.i.nbi;:(key .yml.i.nbi)i?1b];
  if[(-11h=type x)|100h<=type x;:.yml.i.string string x];
  string x}
.yml.i.entry:{[level;head;x]
  pad:(level*.yml.i.spaces)#" ";
  $[.yml.i.isnested x;enlist[pad,head],.yml.i.write[level+1;x];enlist pad,head,.yml.i.atom x]}
.yml.i.write:{[level;x]
  $[98h=type x;raze .yml.i.entry[level;"- "]each x;
    99h=type x;$[98h=type key x;.z.s[level;0!x];raze .yml.i.entry[level]'[.yml.i.head each key x;value x]];
    10h=type x;enlist .yml.i.atom x;
    raze .yml.i.entry[level;"- "]each x]}
