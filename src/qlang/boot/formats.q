/ Tables as the text of files and downloads, format by format

/ .Q.c.texts has the texts of a column as files hold them, with all digits. A cell that holds a list becomes one text
.h.i.plain:{flip{$[0h=type x;.Q.c.texts x;x]}each .Q.V 0!x}
.h.cd:{.Q.c.delimited[",";x]}
.h.td:{.Q.c.delimited["\t";x]}
.h.xd:{
  cells:{[name;column].h.htc[name]each .Q.c.xml each .Q.c.texts column}'[.Q.id each cols t;value flip t:.h.i.plain x];
  enlist["<R>"],(.h.htc[`r]each raze each flip cells),enlist"</R>"}

/ Workbooks: a sheet for each table, its first row frozen and filtered. Times of day are parts of a day
.h.i.data:{[more;kind;text]"<Cell",more,"><Data ss:Type=\"",kind,"\">",text,"</Data></Cell>"}
.h.i.cells:{
  if[0h=t:type x;:.h.i.data["";"String"]each .Q.c.xml each x];
  dated:t in 12 14 15h;clock:t within 16 19h;number:t within 5 9h;
  s:$[dated;.h.iso8601 each x;clock;.Q.c.texts("n"$x)%1D00;t=1h;string`long$x;.Q.c.texts x];
  r:$[dated;.h.i.data[$[t=14h;" ss:StyleID=\"date\"";" ss:StyleID=\"time\""];"DateTime"]each 23#'s;
    clock;.h.i.data[" ss:StyleID=\"clock\"";"Number"]each s;
    number|t=1h;.h.i.data["";"Number"]each s;
    .h.i.data["";"String"]each .Q.c.xml each s];
  put:{[cell;r;i]@[r;i;:;count[i]#enlist cell]};
  if[dated|clock|number;r:put[.h.i.data["";"Error";"#NUM!"];r;where $[dated;s;string x]like"*0[wW]"]];
  put["<Cell/>";r;where null x]}
.h.i.sheet:{[name;t]
  names:string cols t:.h.i.plain t;columns:value flip t;
  width:48|400&12+6*max each count each'names,'enlist each'.Q.c.texts each columns;
  head:raze .h.i.data[" ss:StyleID=\"head\"";"String"]each .Q.c.xml each names;
  filter:"R1C1:R",string[1+count t],"C",string count names;
  ("<Worksheet ss:Name=\"",ssr[.Q.c.xml name;"\"";"&quot;"],"\"><Table>";
    raze{"<Column ss:Width=\"",string[x],"\"/>"}each width;
    .h.htc[`Row;head]),(.h.htc[`Row]each raze each flip .h.i.cells each columns),
  ("</Table><WorksheetOptions xmlns=\"urn:schemas-microsoft-com:office:excel\"><FreezePanes/><FrozenNoSplit/>",
      "<SplitHorizontal>1</SplitHorizontal><TopRowBottomPane>1</TopRowBottomPane></WorksheetOptions>";
    "<AutoFilter x:Range=\"",filter,"\" xmlns=\"urn:schemas-microsoft-com:office:excel\"/></Worksheet>")}
.h.i.start:{[n;text]"",raze n sublist(where not text within"\200\277")_text} / n characters, none of them cut in half
.h.i.sheet_name:{
  x:.h.i.start[31]@[x;where x in":\\/?*[]";:;"_"];
  while["'"=first x;x:1_x];while["'"=last x;x:-1_x];
  $[count x;x;"Sheet"]}
/ No two sheets may have one name, in capitals or not
.h.i.apart:{[names]{[taken;x]
  name:x;i:count taken;
  while[any lower[name]~/:lower each taken;name:.h.i.start[30-count string i;x],"_",string i;i+:1];
  taken,enlist name}/[();names]}
.h.edsn:{
  names:.h.i.apart .h.i.sheet_name each string key x;
  "\n"sv("<?xml version=\"1.0\"?>";"<?mso-application progid=\"Excel.Sheet\"?>";
    "<Workbook xmlns=\"urn:schemas-microsoft-com:office:spreadsheet\" xmlns:ss=\"urn:schemas-microsoft-com:office:spreadsheet\"",
      " xmlns:x=\"urn:schemas-microsoft-com:office:excel\"><Styles>";
    "<Style ss:ID=\"head\"><Font ss:Bold=\"1\"/><Interior ss:Color=\"#D9D9D9\" ss:Pattern=\"Solid\"/></Style>";
    "<Style ss:ID=\"date\"><NumberFormat ss:Format=\"yyyy-mm-dd\"/></Style>";
    "<Style ss:ID=\"time\"><NumberFormat ss:Format=\"yyyy-mm-dd hh:mm:ss.000\"/></Style>";
    "<Style ss:ID=\"clock\"><NumberFormat ss:Format=\"[hh]:mm:ss.000\"/></Style></Styles>"),
    (raze .h.i.sheet'[names;value x]),enlist"</Workbook>"}
.h.ed:{.h.edsn(enlist`Sheet1)!enlist x}
/ An object for each row on a line of its own; a list that holds only a table becomes one array
.h.i.json:{$[(0h=type x)&1=count x;enlist"[",(",\n "sv .h.i.json first x),"]";
  .Q.c.json x]}
/ What was written so, as values
.h.xt:{[format;lines].j.k each lines}
.h.i.parquet:{.parquet.i.bytes x}

/ Rows for a file that has such columns already: in their order, and in their types where that changes no value (a date
/ is no number). An empty file has none yet
.h.i.fitted:{[names;types;rows]
  if[not count names;:0!$[99h<>type rows;rows;98h=type key rows;rows;enlist rows]];
  fit:{[type1;x]
    if[(type1="*")|(0h=type x)|(type1 in"pmdznuvt")<>type[x]within 12 19h;:x];
    y:@[type1$;x;x];
    $[all(x=y)|null[x]&null y;y;x]};
  flip names!fit'[types;value flip(flip names!count[names]#enlist())upsert rows]}

/ What is asked each time: the writer and the content type of an ending. Scripts may add to both
.h.tx:{x[`ending]!get each x`writer}.Q.c.formats[]
.h.ty,:{x[`ending]!x`content_type}.Q.c.formats[]
