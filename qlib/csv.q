/ .csv: delimited text as tables

.vl.load_natives`csv

/ Reads a file, an address or text. target: :: answers the table, a symbol
/ names the table that the rows go into, here or in a database
/ (`:vl:duckdb:main:t/), a function is called with each batch, its refused
/ rows and `chunk`rows!.. types: a letter for each column, or by name.
/ opts: a dictionary of the options below
/ In another encoding: .csv.read[system"iconv -f gb18030 x.csv";::;"sj";::].
/ 31.12.2024 is a date by the option dateformat, "%d.%m.%Y". 1,5 is a text,
/ and a number by "F"$ssr[;",";"."]each x
/ @eg .csv.read["sym,px\na,1.5\nb,2.5\n";::;(enlist`sym)!enlist"s";()!()]
.csv.read:{[file;target;types;opts].csv.i.read[file;target;types;opts]}
.help.options[`.csv.read;.csv.i.options[]]

/ The types that a read would give the columns; s where few texts repeat. opts are those of .csv.read
/ @eg .csv.info["sym,px\na,1.5\nb,2.5\n";::]
.csv.info:{[file;opts].csv.i.info[file;opts]}
