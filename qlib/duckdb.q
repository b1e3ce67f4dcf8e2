/ .duckdb: SQL on DuckDB databases, and their tables as q tables
/ h:hopen(`:vl:duckdb:name;"file.db") opens one, without a file one in memory; hclose closes it. `main is always there.
/ What a column cannot hold stands beside it: v_q_isnull marks what was NULL where q has no null, v_q_notnull a value
/ that looks like one, v_q_raw and v_q_hi what did not fit, v_q_tzoff the offset of a time zone.

.vl.load_natives`duckdb

/ Runs SQL and answers the last statement's rows
/ @param h a handle, or the name of a connection
/ @param x the text, or (text;parameters): a list for ? and $1, a dictionary for $name
/ @eg .duckdb.exec[.duckdb.main[];"SELECT 42 AS answer"]
/ @eg .duckdb.exec[.duckdb.main[];("SELECT $a+$b AS c";`a`b!1 2)]
.duckdb.exec:{[h;x].duckdb.i.exec[h;x]}

/ Why the last request was refused: of a connection, or of all
/ @eg .duckdb.err[]
.duckdb.err:{[h].duckdb.i.err h}

/ The connection to the main database, which opens when it is first needed: in memory, or the file of -duckdb
.duckdb.main:{[].duckdb.i.main[]}

/ The parameters that a text asks for
/ @eg .duckdb.params"SELECT $from, $to"
.duckdb.params:{[sql].duckdb.i.params sql}

/ Which DuckDB type holds which q type, and what may stand beside such a column
.duckdb.types:{[].duckdb.i.types[]}

/ Is given each statement that ran, with its time, rows and error; keys and passwords are left out. Define your own
.duckdb.onsql:{[row]
  `.duckdb.sqllog upsert row;
  if[.duckdb.sqllogmax<count .duckdb.sqllog;.duckdb.sqllog:neg[.duckdb.sqllogmax div 2]#.duckdb.sqllog];}

/ What ran last, at most .duckdb.sqllogmax statements
.duckdb.sqllog:([]time:0#.z.p;dur:0#0Nn;ok:0#0b;conn:0#0i;rows:0#0;ncols:0#0;sql:();err:())
.duckdb.sqllogmax:1000

/ The answer as text, also when it is an error
.duckdb.unsafeExecText:{[h;sql].duckdb.i.unsafeExecText[h;sql]}

.duckdb.i.quoted:{"\"",ssr[x;"\"";"\"\""],"\""}
.duckdb.i.from:{" FROM ","."sv .duckdb.i.quoted each"."vs string x}

/ The names of the tables and views
/ @eg .duckdb.tables .duckdb.main[]
.duckdb.tables:{[h]
  `$.duckdb.exec[h;"SELECT table_name AS n FROM duckdb_tables() WHERE NOT internal AND database_name = current_database() ",
    "AND schema_name = current_schema() UNION ALL SELECT view_name FROM duckdb_views() WHERE NOT internal AND ",
    "database_name = current_database() AND schema_name = current_schema() ORDER BY 1"]`n}

/ A whole table
.duckdb.get:{[h;name].duckdb.exec[h;"SELECT *",.duckdb.i.from name]}
.duckdb.count:{[h;name]first .duckdb.exec[h;"SELECT count(*) AS n",.duckdb.i.from name]`n}
.duckdb.meta:{[h;name]meta .duckdb.exec[h;"SELECT *",.duckdb.i.from[name]," LIMIT 0"]}
.duckdb.bind:{[h;name]cols .duckdb.exec[h;"SELECT *",.duckdb.i.from[name]," LIMIT 0"]}

/ A handle applied to a text, and \l of a connection
.duckdb.call:{[h;x;waits].duckdb.exec[h;x]}
.duckdb.i.load:{[h;names]$[count names:((),names)except(::);names;.duckdb.tables h]}
