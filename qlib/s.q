/ s) runs SQL on the main database: s)SELECT $x + 1. $x is q's variable of that name.

/ Runs a text, or (text;parameters)
/ @eg .s.ex("SELECT ? + 1";enlist 5)
.s.ex:{[sql].duckdb.exec[.duckdb.main[];sql]}
/ The parameters that a text asks for
.s.params:{[sql].duckdb.params sql}
/ After CREATE and ALTER the tables there are variables here. One that has got a value of its own keeps it
.s.e:{[sql]
  text:upper$[10h=type sql;sql;first sql];
  if[not any text like/:("*CREATE*";"*ALTER*");:.s.ex sql];
  before:.duckdb.tables m:.duckdb.main[];
  r:.s.ex sql;
  names:.duckdb.tables m;
  if[count names@:where(not names in before)|.s.i.is_free each names;.duckdb.load[m;names]];
  r}
.s.i.is_free:{$[(::)~x:@[get;x;{}];1b;0<count .parquet.i.far x]}
