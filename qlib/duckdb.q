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

/ The same, and what its columns are: (table;types), as .duckdb.set takes them. A decimal, else the nearest float, is
/ there the whole number of its digits
.duckdb.execx:{[h;x].duckdb.i.execx[h;x]}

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
/ The most statements that .duckdb.sqllog keeps
.duckdb.sqllogmax:1000

/ The answer as text, also when it is an error
.duckdb.unsafeExecText:{[h;sql].duckdb.i.unsafeExecText[h;sql]}

/ The same on the main database
/ @eg .duckdb.unsafeText"SELECT 42 AS answer"
.duckdb.unsafeText:{[sql].duckdb.unsafeExecText[.duckdb.main[];sql]}

/ ---- tables ----

.duckdb.i.lit:{"'",ssr[x;"'";"''"],"'"}
.duckdb.i.ident:{"\"",ssr[string x;"\"";"\"\""],"\""}
.duckdb.i.file:{.duckdb.i.lit$[":"=first s:string x;1_s;s]}
/ Options as SQL has them: their names, what stands between, their values
.duckdb.i.opts:{[opts;between]$[count opts;{[b;k;v].duckdb.i.ident[k],b,.duckdb.i.value v}[between]'[key opts;value opts];()]}
.duckdb.i.value:{
  $[11h=type x;"(",(", "sv .duckdb.i.ident each x),")";
    99h=type x;"{",(", "sv{.duckdb.i.lit[string x],": ",.duckdb.i.value y}'[key x;value x]),"}";
    type[x]in -11 10 -10h;.duckdb.i.lit$[10h=type x;x;string x];
    type[x]in -1 -5 -6 -7 -8 -9h;.sql.i.expr x;'`type]}
.duckdb.i.from:{" FROM ",.duckdb.i.qname x}
.duckdb.i.columns:{[h;name]select from .duckdb.i.schema[h;name]where not logical=`index}

/ The names of the tables and views
/ @eg .duckdb.tables .duckdb.main[]
.duckdb.tables:{[h].duckdb.i.tables h}
.duckdb.i.tables:{[h]
  (`$.duckdb.exec[h;"SELECT table_name AS n FROM duckdb_tables() WHERE NOT internal AND database_name = current_database() ",
    "AND schema_name = current_schema() UNION ALL SELECT view_name FROM duckdb_views() WHERE NOT internal AND ",
    "database_name = current_database() AND schema_name = current_schema() AND coalesce(comment, '') <> 'vorlen link' ",
    "ORDER BY 1"]`n)except`$"_q_schema"}

/ A whole table as it was stored: its types, keys, enumerations and the order of its rows
/ @eg .duckdb.get[.duckdb.main[];`t]
.duckdb.get:{[h;name].duckdb.i.get[h;name]}
/ The same, and what its columns are
.duckdb.getx:{[h;name].duckdb.i.getx[h;name]}
.duckdb.i.getx:{[h;name]
  marks:0!.duckdb.i.meta[h;name];
  types:.duckdb.i.schema[h;name]lj`col xkey flip`col`attr!marks`c`a;
  types:update logical:`$ssr[;"decimalfloat";"decimal"]each string logical from types; / all of their digits travel
  r:.duckdb.i.execx[h;("SELECT *",.duckdb.i.from name;();types)];
  (r 0;delete enumdom from select from r 1 where not logical=`index)}

/ Stores a table in place of what has that name. With (table;types) DuckDB's types are yours: a table with col, dtype, and
/ if you like logical and iskey. A value that such a type cannot hold exactly is refused, and nothing has changed then
/ @eg .duckdb.set[.duckdb.main[];`t;([]s:`a`b;x:1 2)]
/ @eg .duckdb.set[.duckdb.main[];`t;(([]x:1 2);([]col:enlist`x;dtype:enlist"DECIMAL(9,2)"))]
.duckdb.set:{[h;name;x].duckdb.i.set[h;name;x]}
/ Adds rows; their columns are found by name
.duckdb.append:{[h;name;x].duckdb.i.append[h;name;x]}
/ What upsert takes as a table: a dictionary is a row, and so is a list, unless it is one of columns
.duckdb.i.named:{[names;x]
  if[$[99h=type x;not 98h=type key x;0b];x:enlist x];
  $[(type[x]within 0 19h)&not .Q.qt last x;$[any 0h>type each x;enlist;flip]names[]!x;x]}
/ Adds rows, or changes those of the same key
.duckdb.upsert:{[h;name;x]
  x:.duckdb.i.named[{[h;name;x].duckdb.bind[h;name]}[h;name];x];
  k:@[.duckdb.keys h;name;0#`];
  if[(0<count k)&.Q.qt x;if[(all k in cols x)&count[k]<count cols x;
    x:(k xkey 0#0!x)upsert 0!x]]; / of rows with one key the last one counts
  .duckdb.i.upsert[h;name;x]}
/ Removes a table or view
.duckdb.hdel:{[h;name].duckdb.i.hdel[h;name]}

/ The rows of a table there
.duckdb.count:{[h;name].duckdb.i.rows[h;name]}
/ The columns of a table there and their types
.duckdb.meta:{[h;name].duckdb.i.meta[h;name]}
/ The names of its key columns
.duckdb.keys:{[h;name]exec col from .duckdb.i.schema[h;name]where iskey}
/ The names of a table's columns
.duckdb.bind:{[h;name]exec col from .duckdb.i.columns[h;name]}
/ The same afresh, whatever was known of them
.duckdb.rebind:{[h;name].duckdb.i.unbind[h;name];.duckdb.bind[h;name]}
/ What is known here of a connection's tables, and how often that was of use; with a name, what its columns are
.duckdb.info:{[h;name].duckdb.i.info[h;name]}

/ ---- queries that run in DuckDB ----

/ Whether selects on tables run there, as far as the answer is the same
.duckdb.pushdown:1b
/ The SQL of the last select that DuckDB ran for q
.duckdb.lastpush:""
/ The most rows that a select may bring when q has to do the rest
.duckdb.maxrows:0W

.duckdb.i.few:{[h;sql]if[.duckdb.maxrows<0W;if[.duckdb.maxrows<first .duckdb.exec[h;sql]`n;'`limit]]}
/ from: a name or function as SQL has it. What overflows there, where q would not, is left to q
.duckdb.i.push:{[h;from;schema;tree]
  schema:(cols[schema]except`attr)#schema; / a select has rows and an order of its own
  p:.sql.translate[@[tree;0;:;`q_rows];schema];
  with:"WITH q_rows AS NOT MATERIALIZED (SELECT * FROM ",from,") ";
  if[not(::)~p 3;.duckdb.i.few[h;(with,"SELECT count(*) AS n FROM (",.sql.render[p 0],")";p 1)]];
  .duckdb.lastpush:.sql.render p 0;
  r:.duckdb.exec[h;(with,.duckdb.lastpush;p 1;p 2)];
  $[(::)~p 3;r;(?). enlist[r],1_p 3]}
.duckdb.i.qsql:{[h;from;schema;names;tree]
  tree:@[.vl.i.resolveTree names;tree;{`unpush}];
  if[(`unpush~tree)|(not .duckdb.pushdown)|any any"$."in/:string schema`col;:(::)]; / such a name means something else in SQL
  if[.duckdb.i.in_transaction h;:(::)]; / which SQL that fails would end
  @[.duckdb.i.push[h;from;schema];tree;{$[x~"duckdb";(::);'x]}]}
/ Runs a select on a table there; answers :: when q has to do it
.duckdb.qsql:{[h;names;tree]
  r:.duckdb.i.qsql[h;.duckdb.i.qname tree 0;.duckdb.i.schema[h;tree 0];names;tree];
  if[(::)~r;if[.duckdb.maxrows<0W;if[.duckdb.maxrows<.duckdb.i.rows[h;tree 0];.duckdb.i.maxrows[h;tree 0;.duckdb.maxrows]]]];
  r}

/ ---- links: a variable that holds a table of another database names a view of it in the main one ----

.duckdb.i.is_link:{[name]
  v:.duckdb.exec[.duckdb.main[];"SELECT table_name AS n, comment AS c FROM duckdb_tables() WHERE database_name = ",
    "current_database() UNION ALL SELECT view_name, comment FROM duckdb_views() WHERE database_name = current_database()"];
  (exec c from v where(lower n)~\:lower string name)~\:"vorlen link"}
.duckdb.i.link:{[h;name;table]
  if[not all .duckdb.i.is_link name;:(::)]; / a table or view of that name stays
  at:first .duckdb.exec[h;"SELECT current_database() AS d, current_schema() AS s"];
  link:.duckdb.i.ident name;
  .duckdb.exec[.duckdb.main[];"CREATE OR REPLACE VIEW ",link," AS SELECT * FROM ",
    ("."sv .duckdb.i.ident each`$at`d`s),".",.duckdb.i.qname[table],"; COMMENT ON VIEW ",link," IS 'vorlen link'"];}
.duckdb.i.unlink:{[h;name]if[any .duckdb.i.is_link name;.duckdb.exec[.duckdb.main[];"DROP VIEW ",.duckdb.i.ident name]];}

/ ---- keys for files elsewhere ----

/ Keeps a secret for the addresses that it is for
/ @eg .duckdb.secret[`lake;`type`key_id`secret`region!("s3";"me";"...";"eu-west-1")]
.duckdb.secret:{[name;settings]
  .duckdb.exec[.duckdb.main[];"CREATE OR REPLACE SECRET ",.duckdb.i.ident[name]," (",
    (", "sv{.duckdb.i.ident[x]," ",.duckdb.i.lit$[10h=type y;y;string y]}'[key settings;value settings]),")"];
  name}
/ What read0, read1 and set ask for when a path begins with s3:// or another store's name
.duckdb.i.read1:{[path]first .duckdb.exec[.duckdb.main[];"SELECT content FROM read_blob(",.duckdb.i.lit[path],")"]`content}
.duckdb.i.write0:{[target;lines]
  .duckdb.exec[.duckdb.main[];("COPY (SELECT unnest($1::VARCHAR[])) TO ",.duckdb.i.lit[1_string target],
    " (FORMAT csv, HEADER false, QUOTE '', ESCAPE '', DELIMITER '\037')";enlist$[10h=type lines;enlist lines;lines])];
  target}
/ Which there are, without what they hold
.duckdb.secrets:{[].duckdb.exec[.duckdb.main[];"SELECT name, type, provider, scope FROM duckdb_secrets()"]}

/ A handle applied to a text, and \l of a connection
.duckdb.call:{[h;x;waits].duckdb.exec[h;x]}
.duckdb.i.load:{[h;names]$[(names~(::))|0=count names;.duckdb.tables h;(),names]}
/ The tables become variables: those named, or :: for all
.duckdb.load:{[h;names].vl.i.load[h;names]}
