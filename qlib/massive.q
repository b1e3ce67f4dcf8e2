/ .massive: stocks of the Massive market-data service, as tables: bars, trades, quotes, news and the like. Set
/ .massive.url to the address of its API, and the key by MASSIVE_API_KEY or .massive.setKey.
/ Options come last, as a dictionary: `max rows and `maxpages pages; every other key is a parameter of the request.

/ The address of the API
.massive.url:getenv`MASSIVE_URL
/ The key that requests carry
.massive.apikey:getenv`MASSIVE_API_KEY

/ 1b: columns of times become timestamps
.massive.times:1b
/ The last answer, without its rows' types
.massive.envelope:()!()
/ What the status of a good answer may be
.massive.ok:`OK`DELAYED
/ Fields of an answer that may hold its rows
.massive.pay:`results`tickers
/ Columns of times that come as numbers
.massive.tcols:`t`updated`sip_timestamp`participant_timestamp`trf_timestamp
/ The most rows and pages of one request
.massive.defaults:`max`maxpages!10000 10
/ Options of .massive.bars where none are given
.massive.bardefaults:`mult`span`adjusted`limit!(1;`day;1b;5000)

/ The key for this process
.massive.setKey:{.massive.apikey:x;}

.massive.i.text:{$[10h=t:type x;x;-11h=t;string x;-1h=t;$[x;"true";"false"];-14h=t;ssr[string x;".";"-"];
  t in 0 11h;","sv .z.s each x;string x]}
.massive.i.query:{[params]"&"sv{(.h.hu string x),"=",.h.hu .massive.i.text y}'[key params;value params]}
.massive.i.with:{[address;query]$[count query;address,$["?"in address;"&";"?"],query;address]}

/ The key travels encrypted, and to the service alone: addresses of next pages come from outside.
.massive.i.trusted:{[address]
  local:any address like/:("http://localhost[:/]*";"http://127.0.0.1[:/]*");
  if[not count .massive.url;'"set .massive.url to the address of the service"];
  (local|address like"https://*")&(3#"/"vs address)~3#"/"vs .massive.url}

.massive.i.get:{[path;params]
  address:.massive.i.with[$[path like"http*";path;.massive.url,path];.massive.i.query params];
  if[not .massive.i.trusted address;'`access];
  address:.massive.i.with[address;.massive.i.query enlist[`apiKey]!enlist .massive.apikey];
  body:@[{(1b;.Q.hg x)};`$":",address;{(0b;x)}];
  if[not body 0;'$[body[1]like"*://*";"conn";body 1]]; / an error that names the address would show the key
  body 1}

.massive.i.check:{
  if[not 10h=type status:$[`status in key x;x`status;::];:(::)];
  if[(`$status)in .massive.ok;:(::)];
  why:{$[10h=type x;x;""]}each x`error`message;
  why:first(why where 0<count each why),enlist"";
  'status,$[count why;": ",200 sublist why;""]}

.massive.i.is_records:{(98h=type x)|$[0h=type x;(0<count x)&all 99h=type each x;0b]}
.massive.i.payload:{[body]
  e:.massive.envelope;
  if[not 99h=type e;:e];
  if[not count at:.massive.pay inter key e;:$[any{$[x in key y;0=y x;0b]}[;e]each`resultsCount`count;();e]];
  $[.massive.i.is_records e first at;.j.read[body;::;::;enlist[`path]!enlist first at];e first at]}

/ ---- times ----

.massive.i.epoch:{1970.01.01D+"j"$x*?[1e15<abs x;1;1000000]}
.massive.i.iso:{"P"$ssr[;"Z";""]ssr[;"T";"D"]ssr[x;"-";"."]}
.massive.i.time:{[name;x]
  if[name in .massive.tcols;:$[abs[type x]in 6 7 9h;.massive.i.epoch x;x]];
  if[not name like"*_utc";:x];
  $[10h=type x;.massive.i.iso x;0h=type x;.massive.i.iso each x;x]}
.massive.i.timed:{
  if[not .massive.times;:x];
  $[98h=type x;flip .z.s flip x;99h<>type x;x;11h=type key x;key[x]!.massive.i.time'[key x;value x];x]}

/ ---- requests ----

.massive.i.one:{[path;params]
  body:.massive.i.get[path;params];
  .massive.envelope:@[.j.k;body;{[body;e]`status`error!("ERROR";body)}body];
  if[99h=type .massive.envelope;.massive.i.check .massive.envelope];
  .massive.i.timed .massive.i.payload body}

/ One answer: a table for records, a dictionary for one. A path, (path;parameters), or a whole address
/ @eg .massive.fetch"/v1/marketstatus/now"
.massive.fetch:{$[10h=type x;.massive.i.one[x;()!()];.massive.i.one . x]}

.massive.i.next:{$[99h=type .massive.envelope;$[10h=type n:.massive.envelope`next_url;n;""];""]}
.massive.i.pages:{[path;opts]
  opts:.massive.defaults,$[99h=type opts;opts;()!()];
  rows:.massive.i.one[path;`max`maxpages _ opts];
  pages:1;
  while[(0<count n:.massive.i.next[])&(pages<opts`maxpages)&count[rows]<opts`max;
    more:.massive.i.one[n;()!()];
    rows:$[(98h=type rows)&98h=type more;rows uj more;rows,more];
    pages+:1];
  if[99h=type .massive.envelope;.massive.envelope[`truncated]:0<count .massive.i.next[]];
  if[count .massive.i.next[];
    -2"massive: stopped after ",string[pages]," page(s) with a next_url outstanding - it is in .massive.envelope"];
  rows}
.massive.i.path:{"/"sv enlist[x 0],.h.hu each .massive.i.text each 1_x}

/ Every stock's bar of a day
/ @eg .massive.daily[2024.05.06;1b;::]
.massive.daily:{[date;adjusted;opts]
  .massive.i.pages[.massive.i.path("/v2/aggs/grouped/locale/us/market/stocks";date);
    (enlist[`adjusted]!enlist adjusted),$[99h=type opts;opts;()!()]]}

/ Bars of one stock; options `mult and `span say how long each is
/ @eg .massive.bars[`AAPL;2024.05.01;2024.05.31;`mult`span!(1;`hour)]
.massive.bars:{[ticker;start;end;opts]
  opts:.massive.bardefaults,$[99h=type opts;opts;()!()];
  .massive.i.pages[.massive.i.path("/v2/aggs/ticker";ticker;"range";opts`mult;opts`span;start;end);`mult`span _ opts]}

/ The last day's bar
.massive.prevclose:{[ticker;opts].massive.i.pages[.massive.i.path("/v2/aggs/ticker";ticker;"prev");opts]}

/ Open, high, low and close of a day, as a dictionary
.massive.ohlc:{[ticker;date;opts]
  .massive.i.one[.massive.i.path("/v1/open-close";ticker;date);$[99h=type opts;opts;()!()]]}

/ How these stocks stand now
/ @eg .massive.snap[`AAPL`MSFT;::]
.massive.snap:{[tickers;opts]
  .massive.i.pages["/v2/snapshot/locale/us/markets/stocks/tickers";
    (enlist[`tickers]!enlist(),tickers),$[99h=type opts;opts;()!()]]}

/ What is traded
.massive.tickers:{[opts].massive.i.pages["/v3/reference/tickers";opts]}
/ Splits of stocks
.massive.splits:{[opts].massive.i.pages["/v3/reference/splits";opts]}
/ Dividends
.massive.divs:{[opts].massive.i.pages["/v3/reference/dividends";opts]}
/ Stocks that are new on the market
.massive.ipos:{[opts].massive.i.pages["/vX/reference/ipos";opts]}
/ News about stocks
.massive.news:{[opts].massive.i.pages["/v2/reference/news";opts]}
/ Trades of one stock
.massive.trades:{[ticker;opts].massive.i.pages[.massive.i.path("/v3/trades";ticker);opts]}
/ Quotes of one stock
.massive.quotes:{[ticker;opts].massive.i.pages[.massive.i.path("/v3/quotes";ticker);opts]}

/ Whether the markets are open
.massive.status:{[].massive.fetch"/v1/marketstatus/now"}
