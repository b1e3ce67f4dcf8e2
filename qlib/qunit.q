/ .qunit: unit tests. A test is a function of one argument whose name begins with test, in a namespace of its own; it
/ passes when none of its assertions fails and it signals nothing. setUp* and tearDown* run around each test,
/ beforeNamespace* and afterNamespace* around all, and again for each value that parameters* answers.

/ The folder of the values that .qunit.assertKnown expects
.qunit.expectedPath:`:expected
/ The folder of the values that it got
.qunit.actualPath:`:actual
/ The namespace whose tests run
.qunit.currentNamespaceBeingTested:`
/ The test that runs
.qunit.currentTestBeingTested:`

/ 1b: tests run unprotected, so that a failure stops in the debugger
.qunit.debug:0b
/ 1b: failed checks do not end a test, so that all actual values are saved at once
.qunit.ignoreAllExceptions:0b
/ Whether a check of this test has failed
.qunit.failFlag:0b
.qunit.i.nothing:`actual`expected`msg!```
/ The last check: what was there, what was expected, and its message
.qunit.ar:.qunit.i.nothing
/ What the last test answered
.qunit.r:(::)
/ What .qunit.mock has replaced, by name
.qunit.mocks:(enlist`)!enlist(::)
/ Names that had no value before .qunit.mock
.qunit.unsetMocks:0#`
/ The lines of the log, for the report
.qunit.l:()
/ The error of a failed check
.qunit.FAIL:"assertionFailed"
/ How far .qunit.assertAlmostKnown lets numbers be apart
.qunit.knownPrecision:1e-6

/ Writes a line of the log
.qunit.lg:{
  .qunit.l,:enlist line:string[.z.t],$[.Q.qt x;"\r\n";"  "],$[10h=type x;x;.Q.s x],"\r\n";
  1 line;
  x}

/ ---- assertions ----

.qunit.i.check:{[ok;text]if[not ok;.qunit.failFlag:1b;if[not .qunit.ignoreAllExceptions;'text]];}
.qunit.i.holds:{[relation;actual;expected]all(raze/)relation[actual;expected]}
.qunit.i.text:{$[10h=abs type x;(),x;-3!x]}

/ The relation holds between what came out and what was expected
/ @eg .qunit.assertThat[3;<;4;"three is less than four"]
.qunit.assertThat:{[actual;relation;expected;msg]
  ok:.[.qunit.i.holds;(relation;actual;expected);0b];
  .qunit.lg$[ok;"passed";"FAILED"]," -> ",.qunit.i.text msg;
  if[not ok;.qunit.lg"expected = ",-3!expected;.qunit.lg"actual = ",-3!actual];
  .qunit.ar:`actual`expected`msg!(actual;expected;msg);
  .qunit.i.check[ok;"assertThatFAIL"];
  actual}

.qunit.i.types:{asc[key t]#t:exec c!t from meta x}
.qunit.i.facts:("a table";"the same columns";"as many rows";"the same types";"the same keys")!
  (.Q.qt;{asc cols x};count;.qunit.i.types;keys)
.qunit.i.cells:{value .Q.V asc[cols x]xcols 0!x}

/ Both are the same; of two tables the columns may stand in another order
/ @eg .qunit.assertEquals[2+2;4;"addition"]
.qunit.assertEquals:{[actual;expected;msg]
  if[(actual~expected)|not .Q.qt expected;:.qunit.assertThat[actual;~;expected;msg]];
  same:{[a;e;f]@[f;a;`]~f e}[actual;expected]each .qunit.i.facts;
  if[not all same;
    f:.qunit.i.facts what:first where not same;
    .qunit.assertThat[@[f;actual;`];~;f expected;.qunit.i.text[msg]," (",what,")"];
    :actual];
  .qunit.assertThat[actual;{.qunit.i.cells[x]~'.qunit.i.cells y};expected;msg]}

/ Whether two values have one form, and whether their numbers are near
.qunit.i.alike:{
  $[(type[x]<>type y)|count[x]<>count y;0b;
    98h=type x;(cols[x]~cols y)&all .z.s'[value .Q.V x;value .Q.V y];
    99h=type x;(key[x]~key y)&.z.s[value x;value y];
    0h=type x;all .z.s'[x;y];
    1b]}
.qunit.i.near:{[tolerance;x;y]
  $[98h=type y;all .z.s[tolerance]'[value .Q.V x;value .Q.V y];
    99h=type y;(key[x]~key y)&.z.s[tolerance;value x;value y];
    0h=type y;all .z.s[tolerance]'[x;y];
    abs[type y]in 8 9h;all(x=y)|(null[x]&null y)|(not null[x]|null y)&(0w>abs y)&
      abs[x-y]<=$[1<count tolerance;max(tolerance 0;tolerance[1]*abs y);tolerance];
    x~y]}

/ The same but for small differences between floats: at most the tolerance, or one of (absolute;relative)
/ @eg .qunit.assertAlmostEquals[3.14159;acos -1;1e-4;"pi"]
.qunit.assertAlmostEquals:{[actual;expected;tolerance;msg]
  if[actual~expected;:.qunit.assertThat[actual;~;expected;msg]];
  if[not .qunit.i.alike[actual;expected];
    :.qunit.assertThat[actual;{0b};expected;.qunit.i.text[msg],
      " (almost equal actual and expected are the same shape)"]];
  .qunit.assertThat[actual;.qunit.i.near tolerance;expected;msg]}

/ What came out is 1b
/ @eg .qunit.assertTrue[3 in 1 2 3;"member"]
.qunit.assertTrue:{[actual;msg].qunit.assertThat[actual;=;1b;msg]}
/ What came out is 0b
/ @eg .qunit.assertFalse[4 in 1 2 3;"no member"]
.qunit.assertFalse:{[actual;msg].qunit.assertThat[actual;=;0b;msg]}
/ There are no items
/ @eg .qunit.assertEmpty[();"nothing"]
.qunit.assertEmpty:{[actual;msg].qunit.assertThat[count actual;=;0;msg]}
/ There are items
/ @eg .qunit.assertNotEmpty[1 2;"something"]
.qunit.assertNotEmpty:{[actual;msg].qunit.assertThat[count actual;>;0;msg]}

/ The function signals an error, whichever
/ @eg .qunit.assertError[{x+`a};1;"no sum of a symbol"]
.qunit.assertError:{[func;arg;msg].qunit.assertThrows[func;arg;"*";msg]}

/ The function signals an error that is like the pattern. Answers the error
/ @eg .qunit.assertThrows[{x+`a};1;"ty*";"no sum of a symbol"]
.qunit.assertThrows:{[func;arg;pattern;msg]
  if[not type[func]within 100 104h;'`type];
  r:@[{(0b;x y)}func;arg;{(1b;x)}];
  .qunit.assertThat[$[r 0;r 1;"no error"];{[signalled;x;y]signalled&x like y}r 0;pattern;msg]}

/ Ends the test as failed
.qunit.fail:{[msg].qunit.failFlag:1b;.qunit.lg"FAILED -> ",.qunit.i.text msg;'`fail}

/ ---- known values: kept in files, compared with what comes out now ----

.qunit.i.file:{[folder;name]
  ns:string .qunit.currentNamespaceBeingTested;
  ` sv folder,(`$(("."~first ns)_ns),$[count ns;"";"root"]),`$.qunit.i.text$[-11h=type name;string name;name]}

.qunit.i.lines:{"\n"vs ssr[;"\r";""]$[10h=type x;x;.Q.s x]}
.qunit.i.clip:{
  whole:(2000>=count x)&all 2000>=count each x;
  (2000 sublist 2000 sublist/:x),$[whole;();enlist".."]}
.qunit.i.is_summary:{$[99h=type x;`count`columns`head`tail~key x;0b]}
.qunit.i.render:{
  $[.qunit.i.is_summary x;
    raze(enlist"count ",string x`count;.qunit.i.lines x`columns;enlist"head";.qunit.i.lines x`head;enlist"tail";
      .qunit.i.lines x`tail);
    .qunit.i.lines x]}
.qunit.i.save:{[actual;name;msg]
  file:.qunit.i.file[.qunit.actualPath;name];
  file set actual;
  (`$string[file],".txt")0:.qunit.i.clip[.qunit.i.lines .qunit.i.text msg],.vl.i.wide[.qunit.i.render;actual];}

/ What is expected under that name, or a symbol that says where it was looked for
.qunit.getKnown:{[name]
  file:.qunit.i.file[.qunit.expectedPath;name];
  @[get;file;{[file;error]$[.qunit.ignoreAllExceptions;`;`$"couldNotFindExpectedFilename ",string file]}file]}

/ Saves what came out, and compares it with what is kept under that name
.qunit.assertKnown:{[actual;name;msg]
  .qunit.i.save[actual;name;msg];
  .qunit.assertEquals[actual;.qunit.getKnown name;msg]}

.qunit.i.rounded:{
  p:.qunit.knownPrecision;
  $[98h=type x;flip .z.s each .Q.V x;
    99h=type x;key[x]!.z.s value x;
    0h=type x;.z.s each x;
    abs[type x]in 8 9h;?[0w>abs x;p*floor .5+x%p;x];
    x]}
.qunit.i.summary:{
  t:0!x;
  `count`columns`head`tail!(count t;([]name:cols t;hash:{md5"c"$-8!.qunit.i.rounded x}each value .Q.V t);10#t;-10#t)}

/ The same with small differences between floats; of a table a summary is kept
.qunit.assertAlmostKnown:{[actual;name;msg]
  a:$[.Q.qt actual;.qunit.i.summary actual;actual];
  .qunit.i.save[a;name;msg];
  e:.qunit.getKnown name;
  if[.qunit.i.is_summary[a]&.qunit.i.is_summary e;
    moved:exec name from a[`columns]where not hash~'(exec name!hash from e`columns)name;
    if[count moved;msg:.qunit.i.text[msg]," - hash moved: "," "sv string moved]];
  .qunit.assertAlmostEquals[a;e;.qunit.knownPrecision;msg];
  actual}

.qunit.i.run_name:{[call]
  text:ssr[;">";"_gt_"]ssr[;"=";"_equals_"]string[.qunit.currentTestBeingTested],"_",call;
  name:44 sublist(-6#raze string md5 text),"-",text;
  name:@[name;where not name in .Q.a,.Q.A,.Q.n;:;"_"];
  name where not(name="_")&prev name="_"}

/ The same for what a call answers, under a name made from the call
.qunit.assertKnownRun:{[func;arg]
  call:-3!(func;arg);
  .qunit.assertKnown[func arg;.qunit.i.run_name call;call]}

/ ---- mocks ----

/ A function made of its text as if it had been written in another namespace: only the encoding of a message says
/ where a function was written.
.qunit.i.written_in:{[ns;text]
  body:0x64,("x"$1_string ns),0x00,8_-8!text;
  -9!0x01000000,(reverse 0x0 vs"i"$8+count body),body}

/ Gives a variable another value until the test ends, or .qunit.reset
/ @eg .qunit.mock[`.app.now;{2024.01.01D}]
.qunit.mock:{[name;val]
  if[not name in key[.qunit.mocks],.qunit.unsetMocks;
    old:@[{(1b;get x)};name;{(0b;x)}];
    $[old 0;.qunit.mocks[name]:old 1;.qunit.unsetMocks,:name]];
  name set$[(100h=type val)&not null ns:.qunit.i.namespace name;.qunit.i.written_in[ns;string val];val];}

.qunit.i.mocked:{1_key[.qunit.mocks],.qunit.unsetMocks}
.qunit.i.forget:{
  path:` vs x;
  $[(1<count path)&null first path;![` sv -1_path;();0b;-1#path];![`.;();0b;enlist x]]}

/ Gives variables their own values back: those named, or all for ::. Answers their names
.qunit.reset:{[names]
  names:$[(::)~names;.qunit.i.mocked[];((),names)inter .qunit.i.mocked[]];
  {$[x in .qunit.unsetMocks;.qunit.i.forget x;x set .qunit.mocks x]}each names;
  .qunit.unsetMocks:.qunit.unsetMocks except names;
  .qunit.mocks:(key[.qunit.mocks]except names)#.qunit.mocks;
  names}

/ Deletes every table of the root namespace
.qunit.deleteGlobalTables:{[]if[count t:tables`.;![`.;();0b;t]];t}

/ ---- running ----

.qunit.i.functions:{[ns]{` sv x,y}[ns]each system"f ",string ns}
.qunit.i.like:{[ns;pattern]f where(last each` vs'f:.qunit.i.functions ns)like pattern}
.qunit.i.fixtures:{[ns;pattern]
  {@[get x;(::);{[f;error].qunit.lg"setUpError ",string[f],": ",error;'error}x]}each .qunit.i.like[ns;pattern]}
.qunit.i.namespace:{$[(1<count p)&null first p:` vs x;` sv -1_p;`]}
.qunit.i.takes_one:{$[100h=type x;1=count value[x]1;0b]}
.qunit.i.limits:{[ns;name]
  config:@[get;` sv ns,`qunitConfig;()!()];
  limits:$[name in key config;config name;()!()];
  `maxTime`maxMem!{[limits;k]$[k in key limits;limits k;0W]}[limits]each`maxTime`maxMem}

/ Where a test ended, from the lines of .Q.trp: the head of each function that is not ours, and its line that failed
.qunit.i.places:{[calls]
  heads:{l distinct 0,where(l:"\n"vs x)like">>*"}each calls til(calls like"*{(1b;x(::))}")?1b;
  raze heads where not heads[;0]like"*  qlib/*"}

/ One test with what belongs before and after it
.qunit.runTest:{[name]
  f:@[get;name;(::)];
  if[not .qunit.i.takes_one f;:(0b;0b;"test should be single arg function")];
  ns:.qunit.i.namespace name;
  .qunit.currentNamespaceBeingTested:ns;
  .qunit.currentTestBeingTested:name;
  .qunit.failFlag:0b;
  .qunit.ar:.qunit.i.nothing;
  .qunit.lg"test ",string name;
  before:n!get each n:.qunit.i.mocked[]; / by others, for more than this test
  if[not null ns;.qunit.i.fixtures[ns;"setUp*"]];
  protected:$[.qunit.debug;{(1b;x(::))};{.Q.trp[{(1b;x(::))};x;{[e;calls](0b;$[-11h=type e;string e;e];-2_calls)}]}];
  .qunit.r:.Q.ts[protected;enlist f];
  used:.qunit.r 0;outcome:.qunit.r 1;
  if[not null ns;.qunit.i.fixtures[ns;"tearDown*"]];
  .qunit.reset .qunit.i.mocked[]except key before;
  {x set y}'[n;before n:key[before]inter .qunit.i.mocked[]];
  status:$[.qunit.failFlag;`fail;outcome 0;`pass;`error];
  if[not outcome 0;.qunit.lg"ended by ",outcome 1;.qunit.lg each .qunit.i.places outcome 2];
  (`status`name`result!(status;name;outcome 1)),.qunit.ar,`time`mem!used}

.qunit.i.limited:{[ns;row]
  limits:.qunit.i.limits[ns;last` vs row`name];
  slow:(row[`time]>limits`maxTime)|row[`mem]>limits`maxMem;
  if[slow&`pass=row`status;row[`status`msg]:(`fail;"exceeded max config time/mem")];
  row,limits}

.qunit.i.run_with:{[ns;has;parameter]
  if[has;(` sv ns,`parameter)set parameter];
  .qunit.i.fixtures[ns;"beforeNamespace*"];
  rows:{[ns;has;parameter;name]
    row:.qunit.runTest name;
    if[99h<>type row;
      row:(`status`name`result!(`error;name;row 2)),.qunit.i.nothing,`time`mem!0 0];
    row:.qunit.i.limited[ns;row],enlist[`namespace]!enlist ns;
    $[has;row,enlist[`parameter]!enlist parameter;row]}[ns;has;parameter]each .qunit.i.like[ns;"test*"];
  .qunit.i.fixtures[ns;"afterNamespace*"];
  rows}

.qunit.i.columns:`status`name`result`actual`expected`msg`time`mem`namespace`maxTime`maxMem

/ Every test of a namespace
.qunit.runNsTests:{[ns]
  if[not ns in{$[null x;`.;` sv`,x]}each`,key`;'`nsNoExist];
  .qunit.currentNamespaceBeingTested:ns;
  .qunit.lg"namespace ",string ns;
  .qunit.i.fixtures[ns;"beforeParameters*"];
  has:0<count maker:.qunit.i.like[ns;"parameters*"];
  rows:raze .qunit.i.run_with[ns;has]each $[has;(get first maker)(::);enlist(::)];
  .qunit.i.fixtures[ns;"afterParameters*"];
  $[count rows;.qunit.i.as_table rows;()]}
.qunit.i.as_table:{[rows]
  names:key first rows;
  names:(.qunit.i.columns inter names),names except .qunit.i.columns;
  flip names!{[rows;name]rows@\:name}[rows]each names}

.qunit.i.matches:{[names;words]names where any lower[string names]like/:"*",/:(lower trim each","vs(),words),\:"*"}
.qunit.i.choose:{[x]
  if[type[x]in -11 11h;:((),x;0#`)];
  if[not((::)~x)|99h=type x;'`type];
  names:{` sv`,x}each key[`]except`;
  ours:names where lower[string names]like"*test";
  if[(::)~x;:(ours;0#`)];
  pick:{[ours;names;x]$[10h=abs type x;.qunit.i.matches[ours;x];(),x]}[ours;names];
  chosen:$[`include in key x;pick x`include;ours];
  skipped:$[`exclude in key x;chosen inter pick x`exclude;0#`];
  if[not count left:chosen except skipped;
    '"noTestsFound: no namespace selected - include ",(.qunit.i.text x`include),"; exclude ",.qunit.i.text x`exclude];
  (left;skipped)}

/ Counts of what passed and failed, as a line
.qunit.verdict:{[results]
  n:count done:select from results where status<>`skip;
  p:exec sum status=`pass from done;
  $[p=n;"=== PASS - ",string[p]," of ",string[n]," ===";
    "=== FAILED - ",string[p]," of ",string[n]," passed, ",string[n-p]," failed ==="]}

/ The tests of namespaces: those named; for :: all whose name ends in test; or `include`exclude!(..;..)
/ @eg .qunit.runTests`.mathtest
.qunit.runTests:{[namespaces]
  chosen:.qunit.i.choose namespaces;
  results:{$[count y;$[count x;x uj y;y];x]}/[();.qunit.runNsTests each chosen 0];
  if[not count results;'`noTestsFound];
  if[count chosen 1;results:results uj([]status:count[chosen 1]#`skip;name:chosen 1;namespace:chosen 1)];
  results:`status xasc results;
  .qunit.lg line:.qunit.verdict results;
  .qunit.lg results;
  .qunit.lg line;
  .qunit.lg"skipped: ",$[count chosen 1;" "sv string chosen 1;"none"];
  results}

/ ---- the report ----

.qunit.i.cell:{$[10h=type x;x;-11h=type x;string x;-3!x]}

/ The rows of a table as markup; the column cssClass gives the class of each row
.qunit.formatTable:{[t]
  shown:cols[t]except`cssClass;
  head:.h.htc[`tr;raze .h.htc[`th]each string shown];
  head,raze{[shown;row]
    cells:raze .h.htc[`td]each .h.xs each .qunit.i.cell each row shown;
    $[`cssClass in key row;.h.htac[`tr;enlist[`class]!enlist string row`cssClass;cells];.h.htc[`tr;cells]]}[shown]each t}

/ Writes what .qunit.runTests answered, and the log, as a page
/ @eg .qunit.generateReport[.qunit.runTests[];`:report.html]
.qunit.generateReport:{[results;path].vl.i.wide[.qunit.i.report path;results]}
.qunit.i.area:{"<textarea rows=8 cols=100 readonly>",.h.xs[$[10h=type x;x;.Q.s x]],"</textarea>"}
.qunit.i.report:{[path;results]
  style:"body{font:10pt sans-serif}td,th{text-align:left;padding:2px 8px}.pass{background:#dfd}.fail,.error{background:#fdd}",
    ".skip{color:#888}textarea{font:9pt monospace}";
  head:.h.htc[`head]"<meta charset=utf-8>",.h.htc[`title;"Tests"],.h.htc[`style;style];
  rows:update cssClass:status from(cols[results]except`actual`expected`result`msg)#results;
  failed:select from results where status in`fail`error;
  sections:raze{[row].h.htc[`h2;.h.xs string row`name],.h.htc[`p;.h.xs .qunit.i.cell row`msg],
    .h.htc[`p;"actual"],.qunit.i.area[row`actual],.h.htc[`p;"expected"],.qunit.i.area row`expected}each failed;
  body:.h.htc[`h1;"Tests"],.h.htc[`p;.h.xs .qunit.verdict results],.h.htc[`table;.qunit.formatTable rows],sections,
    .h.htc[`h2;"Log"],.qunit.i.area[raze .qunit.l],.h.htc[`footer;string .z.p];
  path 0:enlist"<!doctype html>",.h.htc[`html;head,.h.htc[`body;body]]}
