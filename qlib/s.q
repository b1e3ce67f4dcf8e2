/ s) runs SQL on the main database: s)SELECT $x + 1. $x is q's variable of that name.

/ Runs a text, or (text;parameters)
/ @eg .s.ex("SELECT ? + 1";enlist 5)
.s.ex:{[sql].duckdb.exec[.duckdb.main[];sql]}
/ The parameters that a text asks for
.s.params:{[sql].duckdb.params sql}
.s.e:{[sql]
  r:.s.ex sql;
  text:upper trim$[10h=type sql;sql;first sql];
  if[any text like/:("CREATE*";"ALTER*");.duckdb.load[.duckdb.main[];::]]; / the tables there are variables here
  r}
