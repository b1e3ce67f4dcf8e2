/ .sql: a SELECT as a q value, whose slots are those of functional select: (`sql;source;where;by;columns;limit;order).
/ An expression is (head;argument;...), `x a column, enlist`x a text, `$x a parameter, (::) NULL.

.sql.i.words:{`$"|"vs x}
.sql.i.PREC:.sql.i.words["or|and|not|is null|is not null|is distinct from|is not distinct from|=|<>|<|>|<=|>=|like|",
  "not like|ilike|not ilike|glob|between|in|+|-|*|/|%"]!1 2 3 4 4 4 4 5 5 5 5 5 5 6 6 6 6 6 6 6 8 8 9 9 9
.sql.i.SIGNS:.sql.i.words"+|-"
.sql.i.LEFT:.sql.i.SIGNS,.sql.i.words"*|/|%"
.sql.i.UNSETTLED:`$("//";"||")
.sql.i.INFIX:.sql.i.UNSETTLED,(key .sql.i.PREC)except .sql.i.words"or|and|not|is null|is not null|between|in"
.sql.i.RESERVED:`$" "vs"all analyse analyze and any array as asc asymmetric both case cast check collate column ",
  "constraint create default deferrable desc describe distinct do else end except false fetch for foreign from group ",
  "having in initially intersect into lambda lateral leading limit not null offset on only or order pivot ",
  "pivot_longer pivot_wider placing primary qualify references returning select show some summarize symmetric table ",
  "then to trailing true union unique unpivot using variadic when where window with anti asof at authorization binary ",
  "by collation columns concurrently cross freeze full generated glob ilike inner is isnull join left like map natural ",
  "notnull outer overlaps positional right semi similar struct tablesample try_cast tuple unpack verbose"
/ Functions whose names also begin forms of SQL's own, such as position(x IN y). Other forms, such as coalesce, are no functions
.sql.i.FORMS:`$" "vs"glob left map nullif overlay position right row show substring trim"

/ ---- to text ----

.sql.i.plain:{all[x in .Q.an]|(x~string .Q.id`$x)&not x like"*\342\200*"} / DuckDB takes joiners for blanks
.sql.i.unless:{[reserved;x]
  $[$[count x;.sql.i.plain[x]&not(first[x]in .Q.n)|(`$lower x)in reserved;0b];x;"\"",ssr[x;"\"";"\"\""],"\""]}
.sql.i.quote:.sql.i.unless .sql.i.RESERVED
.sql.i.name:{"."sv .sql.i.quote each"."vs string x}
.sql.i.text:{"'",ssr[string x;"'";"''"],"'"}

/ The shortest text that is read as the same number
.sql.i.float:{
  if[(null x)|x in -0w 0w;'`domain];
  exact:{[x;t]t where 0=x-"F"$t}x:"f"$x; / equal in every bit, unlike x="F"$t
  if[count t:exact t where 20>count each t:{.Q.f[y;x]}[x]each til 18;:$["."in t 0;t 0;t[0],".0"]];
  t:ssr[first exact{.j.jd(x;enlist[`prec]!enlist y)}[x]each 1+til 17;"e+";"e"];
  $["."in t;t;(e#t),".0",(e:t?"e")_t]}
.sql.i.whole:{
  if[null x;'`domain];
  most:(-5 -6 -7h!("32767";"2147483647";"9223372036854775807"))type x;
  $["0W"~s:string x;most;"-0W"~s;"-",most;s]}

.sql.i.is_tree:{$[0h=type x;$[7=count x;`sql~first x;0b];0b]}
.sql.i.is_call:{$[11h=type x;1<count x;0h=type x;$[count x;-11h=type first x;0b];0b]}
.sql.i.prec:{
  if[(type x)in -5 -6 -7 -8 -9h;:$[x<0;10;11]];
  if[not .sql.i.is_call x;:11];
  if[(h:first x)in .sql.i.UNSETTLED;:0N];
  if[(h in .sql.i.SIGNS)&2=count x;:10];
  $[h in key .sql.i.PREC;.sql.i.PREC h;11]}

.sql.i.is_param:{$["$"=first x;(1<count x)&all(1_x)in .Q.an;0b]}
/ A type that stays within the parentheses it is written in
.sql.i.type:{[t]
  s:string t;
  if[(not all s in .Q.an," (),[]")|(0=count s)|any 0>depth:sums(s="(")-s=")";'`type];
  $[0=last depth;s;'`type]}
.sql.i.expr:{
  t:type x;
  $[(::)~x;"NULL";t=-1h;$[x;"true";"false"];t in -5 -6 -7h;.sql.i.whole x;t in -8 -9h;.sql.i.float x;
    t=-11h;$[.sql.i.is_param s:string x;s;.sql.i.name x];
    (t=11h)&1=count x;.sql.i.text first x;
    .sql.i.is_tree x;"(",.sql.render[x],")";
    .sql.i.is_call x;.sql.i.call[first x;1_x];
    '`type]}
/ An argument, in parentheses unless it binds more tightly than that
.sql.i.arg:{[limit;x]e:.sql.i.expr x;$[limit<.sql.i.prec x;e;"(",e,")"]}
.sql.i.list:{", "sv .sql.i.expr each x}

.sql.i.call:{[h;a]
  n:count a;
  takes:{[ok]if[not ok;'`length]};
  if[h in .sql.i.INFIX;
    if[(h in .sql.i.SIGNS)&n=1;:string[h],.sql.i.arg[10;a 0]];
    takes n=2;
    p:$[h in .sql.i.UNSETTLED;10 10;.sql.i.PREC[h]-(h in .sql.i.LEFT;0)];
    :.sql.i.arg[p 0;a 0]," ",upper[string h]," ",.sql.i.arg[p 1;a 1]];
  if[h in`and`or;takes n>1;:(" ",upper[string h]," ")sv .sql.i.arg[.sql.i.PREC h]each a];
  if[h~`not;takes n=1;:"NOT ",.sql.i.arg[3;a 0]];
  if[h in`$("is null";"is not null");takes n=1;:.sql.i.arg[4;a 0]," ",upper string h];
  if[h~`between;takes n=3;a:.sql.i.arg[6]each a;:a[0]," BETWEEN ",a[1]," AND ",a 2];
  if[h~`in;takes n>1;:.sql.i.arg[6;a 0]," IN ",$[.sql.i.is_tree a 1;.sql.i.expr a 1;"(",.sql.i.list[1_a],")"]];
  if[h~`cast;takes n=2;:"CAST(",.sql.i.expr[a 1]," AS ",.sql.i.type[a 0],")"];
  if[(h~`count)&a~enlist`$"*";:"count(*)"];
  if[h~`$"count distinct";takes n=1;:"count(DISTINCT ",.sql.i.expr[a 0],")"];
  end:"";
  if[n;if[.sql.i.is_call last a;if[(`$"order by")~first last a;end:" ORDER BY ",.sql.i.list 1_last a;a:-1_a]]];
  .sql.i.unless[.sql.i.FORMS;string h],"(",.sql.i.list[a],end,")"}

.sql.i.column:{[name;x]$[string[name]~e:.sql.i.expr x;e;e," AS ",.sql.i.quote string name]}
.sql.i.ordered:{
  if[not count[x]in 2 3;'`length];
  way:(`$("<:";">:";""))?x 0;
  if[way=3;'`type];
  if[3=count x;if[not x[2]in`$("nulls first";"nulls last");'`type]];
  .sql.i.expr[x 1],(" ASC";" DESC";"")[way],$[3=count x;" ",upper string x 2;""]}
.sql.i.limit:{
  if[(::)~x;:""];
  if[not(type x)in -5 -6 -7h;if[not((type x)in 5 6 7h)&2=count x;'`type]];
  $[0>type x;" LIMIT ",.sql.i.whole x;($[0W=x 1;"";" LIMIT ",.sql.i.whole x 1])," OFFSET ",.sql.i.whole x 0]}

/ The text of a tree
/ @eg .sql.render(`sql;`t;enlist(`$">";`price;100);0b;`sym`p!(`sym;`max`price);5;())
.sql.render:{
  if[not .sql.i.is_tree x;'`type];
  from:x 1;by1:x 3;
  if[not 99h=type x 4;'`type];
  from:$[-11h=type from;.sql.i.name from;.sql.i.is_tree from;"(",.sql.render[from],")";
    (11h=type from)&2=count from;.sql.i.name[from 0]," AS ",.sql.i.quote string from 1;'`type];
  "SELECT ",$[1b~by1;"DISTINCT ";""],$[count x 4;", "sv .sql.i.column'[key x 4;value x 4];"*"]," FROM ",from,
    $[count x 2;" WHERE "," AND "sv .sql.i.arg[2]each x 2;""],
    $[(99h=type by1)&0<count by1;" GROUP BY ",.sql.i.list value by1;""],
    $[count x 6;" ORDER BY ",", "sv .sql.i.ordered each x 6;""],
    .sql.i.limit x 5}

/ ---- from text, as DuckDB reads it ----

.sql.i.no:{'`$"sql: unsupported ",x}
.sql.i.BASE:`class`type`query_location`query_location_length
.sql.i.only:{[allowed;x]if[count bad:key[x]except allowed;.sql.i.no string first bad];x}
.sql.i.sym:{$[x~string s:`$x;s;.sql.i.no"blanks around ",x]}
.sql.i.at:{[x;name;otherwise]$[name in key x;x name;otherwise]}
.sql.i.TYPES:(`$("COMPARE_EQUAL";"COMPARE_NOTEQUAL";"COMPARE_LESSTHAN";"COMPARE_GREATERTHAN";"COMPARE_LESSTHANOREQUALTO";
  "COMPARE_GREATERTHANOREQUALTO";"COMPARE_DISTINCT_FROM";"COMPARE_NOT_DISTINCT_FROM";"CONJUNCTION_AND";"CONJUNCTION_OR";
  "OPERATOR_NOT";"OPERATOR_IS_NULL";"OPERATOR_IS_NOT_NULL";"COMPARE_IN";"OPERATOR_COALESCE";"COMPARE_BETWEEN"))!
  .sql.i.words"=|<>|<|>|<=|>=|is distinct from|is not distinct from|and|or|not|is null|is not null|in|coalesce|between"
.sql.i.OPERATORS:(`$("+";"-";"*";"/";"%";"//";"||";"~~";"!~~";"~~*";"!~~*";"~~~"))!
  `$("+";"-";"*";"/";"%";"//";"||";"like";"not like";"ilike";"not ilike";"glob")

.sql.i.constant:{
  kind:x`kind;t:.sql.i.at[x;`text;""];
  $[kind~"NULL_LITERAL";(::);
    kind~"BOOLEAN";t~"true";
    kind~"STRING";enlist .sql.i.sym t;
    kind~"INTEGER";$[t~.sql.i.whole 0^n:"J"$t;n;.sql.i.no"integer ",t];
    kind~"NUMERIC";$[t~.sql.i.float 0^n:"F"$t;n;.sql.i.no"numeric ",t];
    .sql.i.no"literal ",kind]}
.sql.i.head:{$[(t:`$x`type)in key .sql.i.TYPES;.sql.i.TYPES t;.sql.i.no x`type]}
.sql.i.function:{
  name:x`function_name;
  if[not enlist[name]~x[`qualified_name]`path;.sql.i.no"function ","."sv x[`qualified_name]`path];
  if[not(enlist`type)~key x`order_bys;.sql.i.no"ORDER BY in ",name];
  a:{.sql.i.node(.sql.i.only[enlist`expression;x])`expression}each .sql.i.at[x;`arguments;()];
  if[not count a;$[name~"count_star";:`count,`$"*";.sql.i.no"function without arguments ",name]];
  if[.sql.i.at[x;`is_operator;0b];
    if[not(`$name)in key .sql.i.OPERATORS;.sql.i.no"operator ",name];
    :enlist[.sql.i.OPERATORS`$name],a];
  if[(`$name)in key[.sql.i.PREC],.sql.i.UNSETTLED,`cast;.sql.i.no"operator ",name];
  enlist[.sql.i.sym name],a}
.sql.i.node:{
  class:$[10h=type c:.sql.i.at[x;`class;()];c;"node"];
  only:{.sql.i.only[.sql.i.BASE,y;x]}x;
  $[class~"COLUMN_REF";[only`column_names;p:x`column_names;
      if[any("."in/:p)|p~\:enlist"*";.sql.i.no"column name ","."sv p];
      if["$"=first first p;.sql.i.no"column name ",first p];
      .sql.i.sym"."sv p];
    class~"CONSTANT";[only`literal;.sql.i.constant x`literal];
    class~"PARAMETER";[only`identifier;`$"$",x`identifier];
    class~"FUNCTION";[only`function_name`order_bys`qualified_name`is_operator`arguments;.sql.i.function x];
    class~"CAST";[only`child`type_expr;t:x`type_expr;.sql.i.only[.sql.i.BASE,`type_name`qualified_name;t];
      if[not enlist[t`type_name]~t[`qualified_name]`path;.sql.i.no"type ",t`type_name];
      (`cast;.sql.i.sym t`type_name;.sql.i.node x`child)];
    class~"COMPARISON";[only`left`right;enlist[.sql.i.head x],.sql.i.node each x`left`right];
    class~"BETWEEN";[only`input`lower`upper;enlist[.sql.i.head x],.sql.i.node each x`input`lower`upper];
    class in("CONJUNCTION";"OPERATOR");[only`children;enlist[.sql.i.head x],.sql.i.node each x`children];
    .sql.i.no class]}

.sql.i.source:{
  if[not"BASE_TABLE"~x`type;.sql.i.no x`type];
  .sql.i.only[`type`query_location`query_location_length`table_name`schema_name`catalog_name`alias`qualified_name;x];
  p:x(`catalog_name`schema_name`table_name)inter key x;
  if[(not p~x[`qualified_name]`path)|any"."in/:p;.sql.i.no"table name ","."sv p];
  $[`alias in key x;.sql.i.sym["."sv p],.sql.i.sym x`alias;.sql.i.sym"."sv p]}
.sql.i.item:{
  if["STAR"~x`class;.sql.i.no"* beside other columns"];
  e:.sql.i.node(key[x]except`alias)#x;t:.sql.i.expr e;
  if[`alias in key x;if[t~x`alias;.sql.i.no"alias equal to its expression: ",t];t:x`alias];
  (.sql.i.sym t;e)}
.sql.i.order:{
  .sql.i.only[`type`null_order`expression;x];
  way:("ASCENDING";"DESCENDING";"ORDER_DEFAULT")?x`type;
  if[way=3;.sql.i.no x`type];
  o:((`$("<:";">:";""))way;.sql.i.node x`expression);
  $["ORDER_DEFAULT"~n:.sql.i.at[x;`null_order;"ORDER_DEFAULT"];o;o,`$ssr[lower n;"_";" "]]}
.sql.i.count:{[x;name]
  if[not name in key x;:0N];
  $[-7h=type n:.sql.i.node x name;n;.sql.i.no"LIMIT expression"]}

/ The tree of one SELECT
/ @eg .sql.parse"SELECT sym, max(price) AS p FROM t WHERE price > 100 GROUP BY sym"
.sql.parse:{
  if[not 10h=abs type x;'`type];
  j:.j.k first .duckdb.exec[.duckdb.main[];("SELECT json_serialize_sql($1, skip_default := true, skip_empty := true, ",
    "skip_null := true) AS j";enlist x)]`j;
  if[j`error;'`$"sql: ",j`error_message];
  if[not count j`statements;'`$"sql: no statement"];
  if[1<count j`statements;.sql.i.no"multiple statements"];
  n:.sql.i.only[`node`named_param_map;first j`statements]`node;
  if[not"SELECT_NODE"~n`type;.sql.i.no n`type];
  .sql.i.only[`type`modifiers`cte_map`select_list`from_table`where_clause`group_expressions`group_sets`aggregate_handling;n];
  if[count .sql.i.at[n;`cte_map;()];.sql.i.no"WITH"];
  if[not"STANDARD_HANDLING"~n`aggregate_handling;.sql.i.no n`aggregate_handling];
  m:{x}each .sql.i.at[n;`modifiers;()];
  kinds:(0#`),{`$x`type}each m;
  if[count bad:kinds except`DISTINCT_MODIFIER`ORDER_MODIFIER`LIMIT_MODIFIER;.sql.i.no string first bad];
  of_kind:{[m;kinds;k]m where kinds=k}[m;kinds];
  by1:0<count d:of_kind`DISTINCT_MODIFIER;
  .sql.i.only[enlist`type]each d;
  where1:$[`where_clause in key n;.sql.i.node n`where_clause;()];
  where1:$[where1~();();`and~first where1;1_where1;enlist where1];
  if[`group_expressions in key n;
    if[by1;.sql.i.no"DISTINCT with GROUP BY"];
    g:.sql.i.node each n`group_expressions;
    if[not(enlist"f"$til count g)~"f"$n`group_sets;.sql.i.no"GROUPING SETS"];
    by1:(`$.sql.i.expr each g)!g];
  if[(`group_sets in key n)&not`group_expressions in key n;.sql.i.no"GROUP BY ()"]; / one row, where no GROUP BY has many
  s:{x}each n`select_list;
  columns:$[(1=count s)&"STAR"~s[0]`class;[.sql.i.only[.sql.i.BASE;s 0];()!()];(!). flip .sql.i.item each s];
  order:raze{.sql.i.order each x`orders}each of_kind`ORDER_MODIFIER;
  limit:(::);
  if[count l:of_kind`LIMIT_MODIFIER;
    l:.sql.i.only[`type`limit`offset;first l];
    limit:0W^.sql.i.count[l;`limit];
    if[`offset in key l;limit:.sql.i.count[l;`offset],limit]];
  (`sql;.sql.i.source n`from_table;where1;by1;columns;limit;order)}

.vl.load`sql_push;
