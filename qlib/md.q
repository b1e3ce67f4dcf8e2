/ .md: Markdown as a table of its blocks, and as XHTML

.vl.load_natives`md

.md.i.text:{$[-11h=type x;"c"$read1 x;10h=abs type x;x;0h=type x;"\n"sv(),/:x;'`type]}

/ The cells of a table, typed as those of delimited text are
.md.i.table:{
  quoted:{"\"",ssr[x;"\"";"\"\""],"\""};
  .csv.read["\n"sv{","sv x each y}[quoted]each x;::;::;`delim`header!(",";1b)]}

/ A row for each block, in the order of the text: kind, how deep it lies, the rows of the block around it and of the
/ heading above it, a heading's level, what a code block says of itself, and the text or table.
/ x: a file, an address, text or lines
/ @eg .md.parse"# Title\n\nSome *text*.\n"
.md.parse:{
  t:.md.i.parse .md.i.text x;
  update val:{$[x;.md.i.table y;y]}'[kind=`table;val]from t}

/ The XHTML of the text, for the body of a page
/ @eg .md.html"Some *text*."
.md.html:{.md.i.html .md.i.text x}
