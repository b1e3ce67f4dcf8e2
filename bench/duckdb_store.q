/ Tables into DuckDB and parquet files, beside what DuckDB takes for the same rows from a table of its own, and a total by
/ group that runs over there. Millions of rows may be given: build/release/vorlen bench/duckdb_store.q 10 100
n:1000000*("J"$.z.x),count[.z.x]_10 100
m:.duckdb.main[]
/ In turns, so that whatever else the machine does slows both
best:{[ours;theirs]min{[f;g;i]{t:.z.p;x[];"j"$(.z.p-t)%1000000}each(f;g)}[ours;theirs]each til 5}
show_ratio:{[what;times]-1 what,": ",string[times 0]," ms, DuckDB ",string[times 1]," ms, ratio ",.Q.f[2;(%). times];}
sql:{.duckdb.exec[m;x]}

t:([]s:n[0]?`3;x:n[0]?1000000;f:n[0]?1.0;p:2000.01.01D+n[0]?1000000000000)
.duckdb.set[m;`stored;t];
show_ratio["set";best[{.duckdb.set[m;`t;t]};{sql"CREATE OR REPLACE TABLE u AS SELECT * FROM stored"}]]
show_ratio["parquet";best[{`:bench.parquet set t};{sql"COPY (SELECT * EXCLUDE i FROM stored) TO 'bench.parquet'"}]]
hdel`:bench.parquet;

.duckdb.set[m;`many;([]s:0#`;x:0#0)];
sql"INSERT INTO many SELECT 's' || (i % 1000), i, i FROM range(",string[n 1],") r(i)";
many:get`:vl:duckdb:main:many/
show_ratio["sum x by s";best[{select sum x by s from many};{sql"SELECT s, sum(x) FROM many GROUP BY s"}]]
-1"ran there: ",.duckdb.lastpush;
exit 0
