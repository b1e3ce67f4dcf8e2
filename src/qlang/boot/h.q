/ .h: markup, the responses of the HTTP server, and the pages that it serves by itself

.h.br:"<br>"
.h.c0:`024C7E
.h.c1:`958600
.h.d:" "
.h.logo:"<img alt=\"vorlen\" height=28 src=\"favicon.ico\">"
.h.HOME:"html"
.h.sites:() / others than this one, whose pages may open a WebSocket here
.h.ty:`htm`html`gif`css`js`mjs`png`jpg`jpeg`svg`ico`webp`pdf`wasm`woff`woff2!(
  "text/html";"text/html";"image/gif";"text/css";"application/javascript";"application/javascript";"image/png";"image/jpeg";
  "image/jpeg";"image/svg+xml";"image/x-icon";"image/webp";"application/pdf";"application/wasm";"font/woff";"font/woff2")
.h.sa:"a{text-decoration:none}a:link{color:024C7E}a:visited{color:024C7E}a:active{color:958600}"
.h.sb:"body{font:10pt verdana;text-align:justify}"
.h.sc:"$-.+!*'(),abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789"

/ Elements
.h.htc:{[tag;text]"<",string[tag],">",text,"</",string[tag],">"}
.h.hta:{[tag;d]
  "<",string[tag]," ",(" "sv{string[x],"=\"",ssr[.h.xs$[10h=type y;y;string y];"\"";"&quot;"],"\""}'[key d;value d]),">"}
.h.htac:{[tag;d;text].h.hta[tag;d],text,"</",string[tag],">"}
.h.hr:{count[x]#"-"}
.h.nbr:.h.htc`nobr
.h.hc:ssr[;"<";"&lt;"]
.h.xs:{.h.hc ssr[x;"&";"&amp;"]}
.h.i.href:{$[-11h=type x;string x;"\"",x,"\""]}
.h.ha:{[url;text]"<a href=",.h.i.href[url],">",text,"</a>"}
.h.hb:{[url;text]"<a target=v href=",.h.i.href[url],">",text,"</a>"}
.h.html:{.h.htc[`html].h.htc[`head;.h.htc[`style;.h.sa,.h.sb]],.h.htc[`body;x]}
.h.fram:{[title;names;urls]
  width:string 26+10*max 0,count each names;
  left:.h.html raze{.h.hb[y;x],.h.br}'[names;urls];
  .h.htc[`html].h.htc[`head;.h.htc[`title;title]],"<frameset cols=\"",width,",*\"><frame srcdoc=\"",
    ssr[left;"\"";"&quot;"],"\"><frame name=v src=",.h.i.href[first urls],"></frameset>"}
.h.pre:{.h.htc[`pre;"\n"sv x]}
.h.xmp:{.h.htc[`xmp;"\n"sv x]}
.h.text:{raze{.h.htc[`p;x],"\n"}each x}
.h.code:{p:"\t"vs x;raze{$[y;.h.htc[`code;.h.nbr x];x]}'[p;count[p]#01b]}
.h.http:{" "sv{$[x like"http://*";.h.ha[x;x];x]}each" "vs x}

/ Responses. What q makes is UTF-8; a stored document says itself what it is
.h.i.mime:{$[x in key .h.ty;.h.ty x;"application/octet-stream"]}
.h.i.utf8:{x,$[x like"text/*";"; charset=utf-8";""]}
.h.i.head:{[status;mime;more;body]
  "\r\n"sv("HTTP/1.1 ",status;"Content-Type: ",mime;"Connection: close"),more,
    ("Content-Length: ",string count body;"";(),body)}
.h.hn:{[status;format;body].h.i.head[status;.h.i.utf8 .h.i.mime format;();body]}
.h.hy:.h.hn"200 OK"
.h.he:{.h.hn["400 Bad Request";`txt;"'",.h.hc x]}
.h.hp:{.h.hy[`htm].h.htc[`html].h.htc[`head;.h.htc[`style;.h.sb]],.h.htc[`body;.h.pre x]}
.h.ka:{$[x;"keep-alive";"close"]}
.h.val:value

/ Addresses
.h.hug:{[plain;text]"",raze{$[y in x;y;"%",string"x"$y]}[plain]each text}
.h.hu:.h.hug .h.sc
.h.i.hex:"0123456789abcdef"
.h.uh:{
  part:{$[(1<count x)&all(n:.h.i.hex?lower 2#x)<16;("c"$16 sv n),2_x;"%",x]};
  p:"%"vs x;first[p],raze part each 1_p}
.h.iso8601:{$[null t:"p"$x;"";12>count s:string t;s;@[s;4 7 10;:;"--T"]]} / an infinity stays as q writes it

/ A query may end in [offset] or [offset,rows]: the text before it, and both numbers
.h.i.window:{
  i:last where"["=x:trim x;
  if[null i;:(x;0;0W)];
  if[not("]"=last x)&all(w:1_-1_i _ x)in .Q.n,",";:(x;0;0W)];
  n:"J"$","vs w;
  $[any null n;(x;0;0W);2<count n;(x;0;0W);(i#x;n 0;$[2=count n;n 1;0W])]}
.h.i.part:{[v;offset;rows]$[0>type v;v;99h<type v;v;rows sublist offset _ v]}

/ (1b;f x) or (0b;its error) with a console of that size; a restricted client can't change it
.h.i.sized:{[size;f;x]
  resize:{system"c "," "sv{$[null x;"0N";string x]}each x};
  if[count old:@[system;"c";()];resize size];
  r:@[{(1b;x y)}f;x;{(0b;x)}];
  if[count old;resize old];
  r}

/ The display in the size of \C, in lines. 32 rows and what stands above them always fit
.h.i.lines:{
  shown:.h.i.sized[37 0|@[system;"C";25 80];.Q.c.page;x];
  $[shown 0;{raze .h.i.piece each x}each shown 1;enlist .h.xs"'",shown 1]}
/ Text that the page's font may lack is given its columns
.h.i.piece:{[piece]
  $[n:piece 0;"<span style=\"display:inline-block;width:",string[n],"ch\">",.h.xs[piece 1],"</span>";.h.xs piece 1]}

/ The browser's console: a page of a value, 32 rows from an offset
.h.jx:{[offset;text].h.i.page[offset;32;text]}
.h.i.page:{[offset;rows;text]
  v:.h.val text;n:$[0>type v;1;99h<type v;1;count v];
  to:{[text;offset;name].h.ha["?",.h.hu text,"[",string[offset],"]";name]}text;
  links:to'[0,(0|offset-32),(offset+32&0|n-1+offset),0|n-32;("home";"up";"down";"end")];
  (" "sv links,enlist string[n],"[",string[offset],"]";""),.h.i.lines .h.i.part[v;offset;rows&32]}
.h.i.tables:{[]$[count t:tables[];{.h.hb["?",.h.hu string x;.h.xs string x]}each t;enlist"(no tables)"]}
.h.i.wc:{
  if[""~x;:.h.hy[`htm].h.htc[`html].h.htc[`head;.h.htc[`title;"vorlen"]],
    "<frameset cols=\"200,*\"><frame src=\"?.t\"><frame name=v></frameset>"];
  if[".t"~x;:.h.hp enlist[.h.logo],.h.i.tables[]];
  w:.h.i.window x;
  .h.hp .[.h.i.page;w 1 2 0;{enlist"'",.h.xs x}]}

/ A query behind a name like t.csv is answered in that format
.h.i.download:{[format;query]
  if[format<>`json;:.h.i.answer[format;query]];
  .[.h.i.answer;(format;query);{.h.hn["400 Bad Request";`json;.j.j enlist[`error]!enlist x]}]}
.h.i.answer:{[format;query]
  v:.h.val(w:.h.i.window query)0;
  text:.h.tx[format].h.i.part[v]. 1_w;
  .h.i.head["200 OK";.h.i.utf8 .h.i.mime format;enlist"X-Total-Count: ",string count v;$[10h=type text;text;4h=type text;"c"$text;"\n"sv text]]}
.h.i.wg:{
  path:.h.uh(i:x?"?")#x;query:.h.uh(i+1)_x;
  if[any(path<" ")|path in"\\:\177";:.h.hn["404 Not Found";`txt;"not found\n"]];
  if[any(enlist".";"..")in"/"vs path;:.h.hn["404 Not Found";`txt;"not found\n"]];
  if[(""~path)|"/"=last path;path,:"index.html"];
  format:`$lower last"."vs path;
  if[not(::)~body:.Q.c.rd path;:.h.i.head["200 OK";.h.i.mime format;();body]];
  $[(0=count query)|not format in key .h.tx;::;.h.i.download[format;query]]}
.h.i.ph:{
  if[not"?"in x 0;:(::)]; / a document
  / A page of another site must not run anything here in its reader's name
  if[not .Q.c.own_page x 1;:.h.hn["403 Forbidden";`txt;"not from another site\n"]];
  @[$["?"=first x 0;{.h.i.wc .h.uh 1_x};.h.i.wg];x 0;.h.he]}
.z.ph:{.h.i.ph x}
