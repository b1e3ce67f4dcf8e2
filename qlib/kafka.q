/ .kafka: topics as tables. A client is opened by name, h:hopen(`:vl:kafka:bob;settings), with librdkafka's settings.
/ A subscription hands each batch to a table or function; what fails is held, and comes again when one subscribes anew.
/ `:vl:kafka:bob:topic/ is the topic as a table: select reads it, upsert publishes rows.

.vl.load_natives`kafka

/ How long a read waits for a quiet partition, in milliseconds
.kafka.TIMEOUT:10000
/ Messages of each partition that tell what a topic looks like
.kafka.SAMPLE:20480

.kafka.i.META:`topic`partition`offset`msgtime`msgkey
.kafka.i.READ_OPTS:`types`decode`ignore_errors`store_rejects`rejects_table`tombstones`path
.kafka.i.OPTS:`types`meta`decode`ignore_errors`store_rejects`rejects_table`max_per_wake`tombstones`path`commit!
  (::;0#`;`json;0b;0b;`reject_errors;0N;`;::;`auto)
.kafka.i.TOMBSTONE:"tombstone: null value - the tombstones option (`row or `skip) lands it"
.kafka.i.REJECTS:([]topic:0#`;partition:0#0i;offset:0#0;msgtime:0#0Np;msgkey:();error:();bytes:())

/ ---- state: by client and topic ----

.kafka.i.subs:([handle:0#`;topic:0#`]decode:0#`;messages:0#0;rejected:0#0;tombstones:0#0;lastoffset:0#0;paused:0#0b)
.kafka.i.none:(enlist``)!enlist(::)
.kafka.i.targets:.kafka.i.opts:.kafka.i.samples:.kafka.i.none
.kafka.i.rj:.kafka.i.REJECTS
.kafka.i.failed:(::)
.kafka.i.drop:{[name;key1]name set(key[d]except enlist key1)#d:get name;}
.kafka.i.subscribed:{[h;topic]not null .kafka.i.subs[(h;topic);`messages]}

/ ---- settings: each role gets its own ----

.kafka.i.words:{`$" "vs x}
.kafka.i.CONSUMER_KEYS:.kafka.i.words"group.id group.instance.id partition.assignment.strategy session.timeout.ms ",
  "heartbeat.interval.ms group.protocol.type group.protocol group.remote.assignor coordinator.query.interval.ms ",
  "max.poll.interval.ms enable.auto.commit auto.commit.interval.ms enable.auto.offset.store queued.min.messages ",
  "queued.max.messages.kbytes fetch.wait.max.ms fetch.queue.backoff.ms fetch.message.max.bytes ",
  "max.partition.fetch.bytes fetch.max.bytes fetch.min.bytes fetch.error.backoff.ms offset.store.method ",
  "isolation.level enable.partition.eof check.crcs auto.commit.enable auto.offset.reset offset.store.path ",
  "offset.store.sync.interval.ms consume.callback.max.messages"
.kafka.i.PRODUCER_KEYS:.kafka.i.words"transactional.id transaction.timeout.ms enable.idempotence ",
  "enable.gapless.guarantee queue.buffering.max.messages queue.buffering.max.kbytes queue.buffering.max.ms linger.ms ",
  "message.send.max.retries retries queue.buffering.backpressure.threshold compression.codec compression.type ",
  "compression.level batch.num.messages batch.size delivery.report.only.error sticky.partitioning.linger.ms ",
  "request.required.acks acks request.timeout.ms message.timeout.ms delivery.timeout.ms queuing.strategy ",
  "produce.offset.report partitioner"

/ ---- what the names :vl:kafka: ask for ----

.kafka.i.open:{[alias;cfg]
  if[not 99h=type cfg;:.kafka.i.new[alias;cfg;cfg]];
  cfg:key[cfg]!{$[11h=type x;","sv string x;x]}each value cfg;
  without:{[cfg;names](key[cfg]except names)#cfg}cfg;
  .kafka.i.new[alias;without .kafka.i.PRODUCER_KEYS;without .kafka.i.CONSUMER_KEYS]}
.kafka.i.close:{[token]
  h:.kafka.i.handle token;
  delete from`.kafka.i.subs where handle=h;
  {[h;name]name set(k where not h=first each k:key d)#d:get name}[h]each`.kafka.i.targets`.kafka.i.opts`.kafka.i.samples;
  .kafka.i.destroy token}
.kafka.i.load:{[token;names]
  $[(::)~names;t where not(t:exec distinct topic from .kafka.i.metadata token)like"__*";(),names]}
/ The columns of a topic, as its messages are now
.kafka.bind:{[token;topic]cols .kafka.i.sample[token;topic]}
/ What meta of a topic's name answers
.kafka.meta:{[token;topic]meta .kafka.i.sample[token;topic]}
/ What count of a topic's name answers: nobody knows
.kafka.count:{[token;topic]0N}
/ What get of a topic's name answers: its rows
.kafka.get:{[token;topic].kafka.read[token;topic]}
/ Refused: a topic cannot be replaced
.kafka.set:{[token;topic;rows]'`domain}
/ What h(topic;message) and h(topic;key;message) do: publish
.kafka.call:{[token;message;waits]
  if[not 0h=type message;'`type];
  if[not count[message]in 2 3;'`length];
  key1:$[3=count message;message 1;::];
  .kafka.i.payloads[key1;last message];
  .kafka.i.produce[token;message 0;key1;last message];
  if[waits;.kafka.i.flush[token;.kafka.TIMEOUT]];}

.kafka.i.iso:{
  t:abs type x;
  if[not t in 12 14 15h;:x];
  if[(null x)|x in(.Q.t t)$(neg 0W;0W);:x];
  s:string x;
  @[s;$[t=14h;4 7;4 7 10];:;$[t=14h;"--";"--T"]]}
/ What upsert to a topic's name does: publishes each row as JSON, no more at a time than the producer's queue takes
.kafka.upsert:{[token;topic;rows]
  if[not .Q.qt rows;'`type];
  texts:{.j.jd(.kafka.i.iso each x;enlist[`prec]!enlist 0)}each 0!rows;
  {[token;topic;texts]
    .kafka.i.produce[token;topic;::;texts];.kafka.i.flush[token;.kafka.TIMEOUT]}[token;topic]each 10000 cut texts;
  topic}

/ ---- publishing ----

.kafka.i.is_payload:{(type[x]in 10 4 -10 -4h)|(::)~x}
.kafka.i.payloads:{[keys1;data]
  if[.kafka.i.is_payload data;:(::)];
  if[not 0h=type data;'"kafka: pub data is of type ",(-3!type data),", not a string, a byte vector, :: or a list of them"];
  if[not count data;'"kafka: pub has nothing to publish: data is ()"];
  if[not all ok:.kafka.i.is_payload each data;
    '"kafka: pub data item ",string[i]," is of type ",(-3!type data i:first where not ok),
      " - each item is a string, a byte vector or :: (a tombstone)"];
  if[(type[keys1]in 0 11h)&count[keys1]<>count data;
    '"kafka: pub has ",string[count keys1]," keys for ",string[count data]," payloads"];}

/ Publishes messages without waiting: client, topic, key or keys, data or a list of data
/ @eg .kafka.pub[h;`prices;::;"{\"x\":1}"]
.kafka.pub:{[h;topic;keys1;data].kafka.i.payloads[keys1;data];.kafka.i.produce[h;topic;keys1;data]}
/ Waits so many milliseconds for all that was published
.kafka.flush:{[h;ms].kafka.i.flush[h;ms]}
/ The version of librdkafka
.kafka.version:{[].kafka.i.version[]}
/ Where this client is in each partition, and how far behind
.kafka.offsets:{[h].kafka.i.offsets h}
/ Topics, their partitions, and where each begins and ends
.kafka.metadata:{[h].kafka.i.metadata h}
/ Reads these partitions, by topic or as a table with offsets; :: for none
.kafka.assign:{[h;parts]
  .kafka.i.assign[h;$[99h=type parts;
    raze{([]topic:count[y]#x;partition:"i"$y)}'[key parts;(),/:value parts];parts]]}

/ ---- options ----

.kafka.i.checks:`meta`types`decode`ignore_errors`store_rejects`rejects_table`max_per_wake`tombstones`path`commit!(
  ({$[count x;11h=abs type x;1b]&all x in .kafka.i.META};"symbols from ",", "sv string .kafka.i.META);
  ({$[(::)~x;1b;99h=type x;11h=type key x;0b]};"a dict of column to type char");
  ({any x~/:`json`bytes`string};"`json, `bytes or `string");
  ({-1h=type x};"a boolean");
  ({-1h=type x};"a boolean");
  ({-11h=type x};"a symbol");
  ({type[x]in -5 -6 -7h};"an integer");
  ({any x~/:`row`skip`reject};"`row, `skip or `reject");
  ({$[(::)~x;1b;0h=type x;all(type each x)in -11 -7h;type[x]in -11 11 -7 7h]};"a symbol, a long or a list of them");
  ({any x~/:`auto`manual};"`auto or `manual"))
.kafka.i.options:{[allowed;given]
  if[not count given;:(::)];
  if[not 11h=type key given;'`type];
  if[count bad:key[given]except allowed;
    '"kafka: unknown option ",string[first bad],"; the options are ",", "sv string allowed];
  {[given;name]
    if[name in key given;
      if[not .kafka.i.checks[name;0]given name;'"kafka: option ",string[name],": ",.kafka.i.checks[name;1]]]}[given]each
    key .kafka.i.checks;}
/ A table for what cannot be read means that it is to be kept.
.kafka.i.keeps:{[given;opts]$[`rejects_table in key given;@[opts;`store_rejects;:;1b];opts]}

/ ---- subscriptions ----

.kafka.i.sub_target:{[x]
  given:()!();
  if[0h=type x;
    if[2<>count x;'`length];
    if[not 99h=type given:x 1;'`type];
    .kafka.i.options[key .kafka.i.OPTS;given];
    x:x 0];
  opts:.kafka.i.keeps[given].kafka.i.OPTS,given;
  opts[`meta]:(),opts`meta;
  if[not(-11h=type x)|type[x]within 100 112h;'`type];
  rank1:$[-11h=type x;0;.kafka.i.rank x];
  if[not rank1 in 0 1 3;'`rank];
  if[null opts`tombstones;opts[`tombstones]:$[rank1;`row;`reject]];
  if[(1=rank1)&`reject=opts`tombstones;
    '"kafka: option tombstones: a one-argument target gets the raw batch, so `row or `skip"];
  (x;opts;$[1=rank1;`batch;opts`decode])}

/ Hands each batch of a topic to a table (its name) or a function: {[messages]} or {[rows;rejects;about]}. With options,
/ (target;options). Again for the same topic: another target, and what was held comes again
/ @eg .kafka.sub[h;`prices;`prices]
.kafka.sub:{[h;topic;target]
  if[not -11h=type topic;'`type];
  if["^"=first string topic;
    '"kafka: sub ",string[topic]," is a pattern, not a topic; .kafka.sub takes a topic's name"];
  t:.kafka.i.sub_target target;
  name:.kafka.i.handle h;
  old:.kafka.i.subs(name;topic);
  $[null old`messages;.kafka.i.subscribe[h;distinct topic,exec topic from .kafka.i.subs where handle=name];
    old`paused;.kafka.i.resume[h;topic];
    ::];
  if[not null t[1]`max_per_wake;.kafka.i.max_wake[h;t[1]`max_per_wake]];
  `.kafka.i.subs upsert(name;topic;t 2),(0^old`messages`rejected`tombstones`lastoffset),0b;
  .kafka.i.targets[name,topic]:t 0;
  .kafka.i.opts[name,topic]:t 1;
  .kafka.i.drop[`.kafka.i.samples;name,topic];}

/ Ends a subscription
.kafka.unsub:{[h;topic1]
  name:.kafka.i.handle h;
  if[not .kafka.i.subscribed[name;topic1];:(::)];
  if[.kafka.i.subs[(name;topic1);`paused];.kafka.i.resume[h;topic1]];
  delete from`.kafka.i.subs where handle=name,topic=topic1;
  .kafka.i.drop[;name,topic1]each`.kafka.i.targets`.kafka.i.opts`.kafka.i.samples;
  .kafka.i.subscribe[h;$[count left:exec topic from .kafka.i.subs where handle=name;left;()]];}

/ The subscriptions of a client, or of all for ::
.kafka.subs:{[h]
  t:0!.kafka.i.subs;
  t:`handle`topic`target xcols update target:{.kafka.i.targets x}each flip(handle;topic)from t;
  if[(::)~h;:t];
  name:.kafka.i.handle h;
  delete handle from select from t where handle=name}

/ ---- reports ----

/ Called with each error: client, code, and a dictionary of topic, partition, offset and error. Yours may replace it
.kafka.errcb:@[get;`.kafka.errcb;{{[client;code;reason]
  -2@[{[code;reason]
    "kafka: ",string[code],$[null reason`topic;"";" ",string[reason`topic]," partition ",string[reason`partition],
      " offset ",string reason`offset],": ",$[10h=type e:reason`error;e;-3!e]}[code];reason;
    {[code;reason;e]"kafka: ",(-3!code)," ",-3!reason}[code;reason]];}}]
/ Called with the library's statistics as JSON, when statistics.interval.ms asks for them
.kafka.statcb:@[get;`.kafka.statcb;{{[client;json]}}]
.kafka.i.tell:{[h;code;reason]
  .[{if[not(::)~f:@[get;`.kafka.errcb;::];f[x;y;z]]};(h;code;reason);
    {[code;reason;e]-2"kafka: ",string[code]," ",(-3!reason),"; .kafka.errcb failed: '",e;}[code;reason]];}
.kafka.i.about:{[row;error]`topic`partition`offset`error!(row`topic;row`partition;row`offset;error)}

/ ---- a batch has come ----

.kafka.i.deliver:{[h;batch]
  {[h;batch;name]
    rows:$[all name=batch`topic;batch;select from batch where topic=name];
    @[.kafka.i.deliver_topic[h;name];rows;{[h;name;rows;e]
      -2"kafka: ",string[name],": '",e;
      if[.kafka.i.subscribed[h;name];if[not .kafka.i.subs[(h;name);`paused];
        @[.kafka.i.hold_from[h];rows;{-2"kafka: hold: '",x;}];
        .kafka.i.subs[(h;name);`paused]:1b]]}[h;name;rows]]}[h;batch]each distinct batch`topic;}

.kafka.i.hold_from:{[h;rows].kafka.i.hold[h;0!select min offset by topic,partition from rows]}
.kafka.i.next:{[rows]0!select offset:1+max offset by topic,partition from rows}

.kafka.i.deliver_topic:{[h;name;rows]
  if[not .kafka.i.subscribed[h;name];
    :.kafka.i.tell[h;`target;.kafka.i.about[first rows;
      "no subscription takes this topic: its messages are neither delivered nor committed"]]];
  if[.kafka.i.subs[(h;name);`paused];:.kafka.i.hold_from[h;rows]];
  target:.kafka.i.targets h,name;opts:.kafka.i.opts h,name;mode:.kafka.i.subs[(h;name);`decode];
  .kafka.i.failed:(::);
  outcome:@[{(1b;x[0]. 1_x)};(.kafka.i.run;target;opts;mode;name;rows);{(0b;$[x~"duckdb";"duckdb: ",.duckdb.err[];x])}];
  if[not .kafka.i.subscribed[h;name];:(::)];
  if[outcome 0;
    if[`auto=opts`commit;.kafka.i.commit[h;.kafka.i.next rows;1b]];
    s:.kafka.i.subs(h;name);
    s[`messages`rejected`tombstones]+:count[rows],outcome 1;
    s[`lastoffset]:max rows`offset;
    `.kafka.i.subs upsert(h;name),value s;
    :(::)];
  .kafka.i.hold_from[h;rows];
  .kafka.i.subs[(h;name);`paused]:1b;
  bad:("decode"~outcome 1)&not(::)~.kafka.i.failed;
  .kafka.i.tell[h;$[bad;`decode;`target];
    $[bad;.kafka.i.about[.kafka.i.failed;$[`error in key .kafka.i.failed;.kafka.i.failed`error;"decode"]];
      .kafka.i.about[first rows;outcome 1]]]}

.kafka.i.is_null:{101h=type each x}
/ Answers how many were rejected and how many tombstones skipped
.kafka.i.run:{[target;opts;mode;name;rows]
  if[not`batch=mode;:.kafka.i.land[target;opts;mode;name;rows]];
  skip:$[`skip=opts`tombstones;.kafka.i.is_null rows`data;count[rows]#0b];
  target rows where not skip;
  0,sum skip}

.kafka.i.land:{[target;opts;mode;name;rows]
  d:.kafka.i.decode[rows;mode;opts;target];
  bad:d 1;
  if[(0<count bad)&not opts[`ignore_errors]|opts`store_rejects;.kafka.i.failed:first bad;'"decode"];
  if[(0<count bad)&opts`store_rejects;.kafka.i.keep[opts`rejects_table;bad]];
  $[-11h=type target;
    if[count d 0;target upsert d 0];
    target[d 0;bad;`topic`partitions`offsets`rows`tombstones!
      (name;distinct rows`partition;(min;max)@\:rows`offset;count d 0;d 2)]];
  (count bad;$[`skip=opts`tombstones;count d 2;0])}

.kafka.i.keep:{[name;bad]
  $[.Q.qt@[get;name;::];name upsert bad;name set`topic`partition`offset xkey bad];}

/ ---- from messages to rows: (rows;rejects;tombstones) ----

.kafka.i.reject:{[rows;errors]
  if[not count rows;:.kafka.i.REJECTS];
  select topic,partition,offset,msgtime,msgkey,error,bytes:data from update error:errors from rows}

.kafka.i.blank:{[like_rows;opts]
  if[count c:cols like_rows;:{$[0h=type x;$[10h=type first x;"";::];first 0#x]}each flip like_rows];
  $[99h=type opts`types;{$["*"=x;::;"C"=x;"";first x$()]}each opts`types;()!()]}

.kafka.i.decode:{[rows;mode;opts;target]
  dead:.kafka.i.is_null rows`data;
  buried:.kafka.i.META#rows where dead;
  inline:(`row=opts`tombstones)&mode in`bytes`string;
  live:$[inline|not any dead;rows;rows where not dead];
  r:$[mode=`bytes;(([]data:live`data);.kafka.i.REJECTS);
    mode=`string;(([]data:{$[(::)~x;x;"c"$x]}each live`data);.kafka.i.REJECTS);
    .kafka.i.json[live;opts;target]];
  out:$[98h=type r 0;r 0;([])];
  bad:r 1;
  landed:$[count bad;live where not(flip live`partition`offset)in flip bad`partition`offset;live];
  if[count[out]<>count landed;.kafka.i.failed:first live;'"decode"];
  if[(`reject=opts`tombstones)&any dead;
    bad,:.kafka.i.reject[rows where dead;sum[dead]#enlist .kafka.i.TOMBSTONE]];
  if[(`row=opts`tombstones)&(not inline)&any dead;
    blank:.kafka.i.blank[out;opts];
    both:landed,rows where dead;
    order:iasc(flip rows`partition`offset)?flip both`partition`offset;
    if[count blank;out:$[count landed;out,sum[dead]#enlist blank;flip enlist each blank]];
    if[(count blank)&0=count landed;out:sum[dead]#out];
    if[count blank;out:out order];
    landed:both order];
  if[count opts`meta;if[count landed;
    out:$[count cols out;(opts[`meta]#landed),'out;opts[`meta]#landed]]];
  (out;`partition`offset xasc bad;buried)}

/ The table that a target names, without its rows; :: for a function or a table that is not there yet
.kafka.i.shape:{[target]
  t:$[-11h=type target;@[get;target;::];::];
  $[.Q.qt t;0#0!t;
    98h=type t;[m:0!meta t;flip m[`c]!{$[x in .Q.a;x$();()]}each m`t]; / in another database
    ::]}
.kafka.i.oracle:{[target;opts]
  t:.kafka.i.shape target;
  $[98h=type t;.kafka.i.tmp:(cols[t]except opts`meta)#t;@[{![`.kafka.i;();0b;enlist`tmp]};::;::]];}
.kafka.i.has_tmp:{[]`tmp in key`.kafka.i}
.kafka.i.levers:{[opts;n]
  l:`ignore_errors`store_rejects`rejects_table`sample_size!(1b;1b;`.kafka.i.rj;1|n);
  $[(::)~opts`path;l;l,enlist[`path]!enlist opts`path]}

.kafka.i.json:{[rows;opts;target]
  if[not count rows;.kafka.i.oracle[target;opts];:($[.kafka.i.has_tmp[];.kafka.i.tmp;([])];.kafka.i.REJECTS)];
  texts:"c"$rows`data;
  if[any(raze texts)in"\r\n";texts:{@[x;where x in"\r\n";:;" "]}each texts];
  trimmed:ltrim each texts;
  verdict:count[rows]#`;
  verdict:@[verdict;where 0=count each trimmed;:;`empty];
  if[(::)~opts`path;
    odd:where(null verdict)&not"{"=first each trimmed;
    verdict:@[verdict;odd;:;{$[@[{.j.k x;1b};x;0b];`type;`parse]}each texts odd]];
  left:where null verdict;
  .kafka.i.oracle[target;opts];
  .kafka.i.rj:();
  types:$[.kafka.i.has_tmp[];::;opts`types];
  whole:$[count left;.[{.j.read . x;1b};enlist(texts left;`.kafka.i.tmp;types;.kafka.i.levers[opts;count left]);0b];1b];
  lost:$[98h=type .kafka.i.rj;.kafka.i.rj;([]line:0#0;error:0#`)];
  n:$[.kafka.i.has_tmp[];count .kafka.i.tmp;0];
  json_only:(not(::)~opts`path)&$[.kafka.i.has_tmp[];`json~first cols .kafka.i.tmp;0b];
  $[whole&(not json_only)&n=count[left]-count distinct lost`line;
    verdict:@[verdict;left -1+lost`line;:;lost`error];
    [.kafka.i.oracle[target;opts];
     verdict:@[verdict;left;:;.kafka.i.one[opts]each texts left]]];
  bad:where not null verdict;
  (($[.kafka.i.has_tmp[];.kafka.i.tmp;([])]);
   .kafka.i.reject[rows bad;.kafka.i.why[target;opts]'[verdict bad;texts bad]])}

/ One message by itself. Answers why it did not land, or `
.kafka.i.one:{[opts;text]
  had:.kafka.i.has_tmp[];n:$[had;count .kafka.i.tmp;0];
  .kafka.i.rj:();
  e:.[{.j.read . x;""};enlist(enlist text;`.kafka.i.tmp;$[had;::;opts`types];.kafka.i.levers[opts;1]);{x}];
  if[count e;:`$e];
  if[98h=type .kafka.i.rj;if[count .kafka.i.rj;:first .kafka.i.rj`error]];
  now:$[.kafka.i.has_tmp[];count .kafka.i.tmp;0];
  if[now=n+1;:`];
  $[had;.kafka.i.tmp:n#.kafka.i.tmp;.kafka.i.has_tmp[];![`.kafka.i;();0b;enlist`tmp];::];
  `many}

.kafka.i.wanted:{[target;opts]
  t:.kafka.i.shape target;
  if[(not 98h=type t)&.kafka.i.has_tmp[];t:.kafka.i.tmp]; / what the messages before had
  w:$[98h=type t;exec c!t from meta t;()!()],$[99h=type opts`types;opts`types;()!()];
  (key[w]except opts`meta)#w}
.kafka.i.misfit:{[type1;x]
  if[type1 in"sC* ";:0b];
  if[10h=type x;:null upper[type1]$x];
  $[type1 in"bhij";not$[-9h=type x;x=floor x;type[x]in -1 -7h];type1 in"ef";not type[x]in -1 -7 -9h;0b]}
.kafka.i.why:{[target;opts;verdict;text]
  start:-3!50 sublist text;
  if[verdict=`empty;:"empty: a blank message"];
  if[verdict=`parse;:"parse: not JSON: ",start];
  if[verdict=`many;:"parse: more than one JSON document: ",start];
  x:@[.j.k;text;::];
  if[not(::)~opts`path;x:@[{x . (),y}[x];opts`path;::]];
  if[not 99h=type x;:string[verdict],": not a JSON object",$[(::)~opts`path;"";" at the path"],": ",start];
  wanted:.kafka.i.wanted[target;opts];
  if[verdict=`mismatch;
    :"mismatch: fields ",(" "sv string key x)," are not the columns "," "sv string$[count wanted;key wanted;.kafka.i.has_tmp[];cols .kafka.i.tmp;0#`]];
  if[count absent:key[wanted]except key x;
    :"type: ",(" "sv string absent)," missing, wanted "," "sv string key wanted];
  bad:where .kafka.i.misfit'[wanted;key[wanted]#x];
  if[count bad;
    b:first bad;
    fraction:(-9h=type x b)&(wanted[b]in"bhij")&not 99h=type opts`types;
    way:$[fraction;"; the option types, such as types:(enlist`",string[b],")!enlist\"f\", says it before the first message";""];
    :"type: ",string[b]," is ",(.j.j x b),", wanted ",wanted[b],way];
  string[verdict],": ",start}

/ ---- reading a topic ----

/ A topic up to its end at this moment. With options: partition, offset (from;to), msgtime, and how to decode
/ @eg .kafka.read[h;(`prices;`offset`ignore_errors!(0 99;1b))]
.kafka.read:{[h;spec]
  if[-11h=type spec;spec:(spec;()!())];
  if[not 0h=type spec;'`type];
  if[not(2=count spec)&(-11h=type spec 0)&99h=type spec 1;'`type];
  topic:spec 0;given:spec 1;
  .kafka.i.options[`partition`offset`msgtime,.kafka.i.READ_OPTS;given];
  parts:$[`partition in key given;given`partition;::];
  if[not(::)~parts;if[not abs[type parts]in 6 7h;'`type]];
  span:$[`offset in key given;"j"$given`offset;0N 0N];
  if[not(7h=type span)&2=count span;'`type];
  since:$[`msgtime in key given;given`msgtime;0Np];
  if[not -12h=type since;'`type];
  low:$[not null span 0;0|span 0;not null since;since;0];
  high:$[null span 1;::;1+span 1];
  batch:.kafka.i.read[h;topic;parts;low;high;.kafka.TIMEOUT];
  name:.kafka.i.handle h;
  rows:.kafka.i.rows[name;topic;batch;given];
  if[not null since;rows:select from rows where msgtime>=since];
  if[not null span 0;rows:select from rows where offset>=span 0];
  rows}

.kafka.i.rows:{[name;topic;batch;given]
  subscribed:.kafka.i.subscribed[name;topic];
  opts:$[subscribed;.kafka.i.opts name,topic;.kafka.i.OPTS];
  opts,:`meta`ignore_errors`store_rejects`rejects_table`tombstones!(.kafka.i.META;0b;0b;`reject_errors;`row);
  opts:.kafka.i.keeps[given]opts,(key[given]inter .kafka.i.READ_OPTS)#given;
  mode:$[`decode in key given;given`decode;not subscribed;opts`decode;`batch=m:.kafka.i.subs[(name;topic);`decode];`bytes;m];
  target:$[subscribed;.kafka.i.targets name,topic;::];
  d:.kafka.i.decode[batch;mode;opts;$[-11h=type target;target;::]];
  if[count bad:d 1;
    if[not opts[`ignore_errors]|opts`store_rejects;
      b:first bad;
      '"kafka: ",string[topic]," partition ",string[b`partition]," offset ",string[b`offset]," does not decode (",
        b[`error],"); .kafka.read[h;(`",string[topic],
        ";(enlist `ignore_errors)!enlist 1b)] skips bad messages, store_rejects keeps them"];
    if[opts`store_rejects;.kafka.i.keep[opts`rejects_table;bad]]];
  if[(98h=type d 0)&0<count d 0;:d 0];
  0#$[98h=type s:.kafka.i.samples name,topic;s;.kafka.i.META#batch]}

.kafka.i.sample:{[token;topic]
  name:.kafka.i.handle token;
  if[98h=type s:.kafka.i.samples name,topic;:s];
  batch:.kafka.i.read[token;topic;::;neg .kafka.SAMPLE;::;.kafka.TIMEOUT];
  rows:.kafka.i.rows[name;topic;batch;enlist[`ignore_errors]!enlist 1b];
  if[count rows;.kafka.i.samples[name,topic]:rows];
  rows}

/ ---- select over there: bounds of the query become offsets ----

.kafka.i.bound:{[b;clause]
  f:clause 0;c:clause 1;x:clause 2;
  if[(0h=type x)&1=count x;x:first x];
  long:-7h=type x;
  $[(c=`partition)&(f~(=))&long;b,enlist[`partition]!enlist x;
    (c=`partition)&(f~in)&7h=type x;b,enlist[`partition]!enlist x;
    (c=`offset)&(f~within)&7h=type x;.kafka.i.span[b;x];
    (c=`offset)&(f~(>))&long;.kafka.i.span[b;(x+1;0N)];
    (c=`offset)&(f~(>=))&long;.kafka.i.span[b;(x;0N)];
    (c=`offset)&(f~(<))&long;.kafka.i.span[b;(0N;x-1)];
    (c=`offset)&(f~(<=))&long;.kafka.i.span[b;(0N;x)];
    (c=`msgtime)&(any f~/:(>;>=))&-12h=type x;b,enlist[`msgtime]!enlist x;
    (c=`msgtime)&(f~within)&12h=type x;b,enlist[`msgtime]!enlist first x;
    b]}
.kafka.i.span:{[b;x]
  old:$[`offset in key b;b`offset;0N 0N];
  low:max old[0],x 0;high:$[null old 1;x 1;null x 1;old 1;min old[1],x 1];
  b,enlist[`offset]!enlist(low;high)}

/ Runs a select on a topic's name, and reads no more than its where asks for
.kafka.qsql:{[token;names;tree]
  tree:@[.vl.i.resolveTree names;tree;{`unpush}];
  if[`unpush~tree;:(::)];
  where1:$[0h=type w:tree 1;w;()];
  plain:{$[0h=type x;(3=count x)&-11h=type x 1;0b]}each where1;
  bounds:.kafka.i.bound/[()!();(first where not plain,0b)#where1];
  rows:.kafka.read[token;(tree 0;bounds)];
  (?). enlist[rows],1_tree}

/ ---- committing by hand ----

.kafka.i.commit_of:{[x]
  no:{'"type: .kafka.commit x ",x,"; it takes the rows a target processed (with topic partition offset) or a one-partition batch's misc"};
  if[.Q.qt x;x:0!x];
  if[99h=type x;
    if[all`topic`partitions`offsets in key x;
      if[1<>n:count x`partitions;no"is a misc of ",string[n]," partitions"];
      :([]topic:enlist x`topic;partition:"i"$x`partitions;offset:enlist max x`offsets)]];
  if[not 98h=type x;no"is of type ",-3!type x];
  if[count absent:`topic`partition`offset except cols x;no"has no column "," "sv string absent];
  if[any(null x`offset)|0>x`offset;no"has a null or negative offset"];
  x}
/ Says that these messages are done with: rows with topic, partition and offset, or what a function target was told
/ about its batch
.kafka.commit:{[h;x]if[count x:.kafka.i.commit_of x;.kafka.i.commit[h;.kafka.i.next x;0b]];}
