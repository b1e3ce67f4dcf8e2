/ .csv: delimited text as tables

.vl.load_natives`csv

/ Reads a file, an address or text. target: :: answers the table, a symbol names the table that the rows go into, here or
/ in a database (`:vl:duckdb:main:t/), a function is called with each batch, its refused rows and `chunk`rows!..
/ types: a letter for each column, or by name. opts: delim quote escape comment header skip dateformat timestampformat
/ sample_size buffer_size ignore_errors null_padding strict_mode store_rejects rejects_table xcol
/ @eg .csv.read["sym,px\na,1.5\nb,2.5\n";::;(enlist`sym)!enlist"s";()!()]
.csv.read:{[file;target;types;opts].csv.i.read[file;target;types;opts]}

/ The types that a read would give the columns; s where few texts repeat
/ @eg .csv.info["sym,px\na,1.5\nb,2.5\n";::]
.csv.info:{[file;opts].csv.i.info[file;opts]}
