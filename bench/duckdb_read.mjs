// A DuckDB result of 10 million rows in q, in a C array, as Arrow arrays, and in DuckDB's own Node client:
//   tools/build release bench_duckdb_read && node bench/duckdb_read.mjs [MILLION ROWS]
import { execFileSync } from 'node:child_process';
import { connect, report, root } from './duckdb.mjs';

const million = Number(process.argv[2] ?? 10);
const setup = `create table t as select i as a, i::double/3 as b, (i%1000)::integer as c, ` +
    `timestamp '2020-01-01'+to_microseconds(i) as d, (i%7)::smallint as e from range(${million}000000) r(i)`;
const sql = 'select a,b,c,d,e from t';
const environment = { ...process.env, VORLEN_DUCKDB_LIB: root + 'build/release/libduckdb.so' };
const [loop, ours, alone, arrow, arrowKept] = execFileSync(root + 'build/release/bench/duckdb_read', [`${million}000000`, setup, sql], { env: environment })
    .toString().split(' ').map(Number);

const connection = await connect();
await connection.run(setup);
let client = Infinity;
for (let run = 0; run < 3; ++run) {
    const start = process.hrtime.bigint();
    const result = await connection.run(sql);
    const chunks = await result.fetchAllChunks(); // not even made into values of JavaScript
    client = Math.min(client, Number(process.hrtime.bigint() - start) / 1e6);
    if (!chunks.length) throw new Error('no chunks');
}
report('8 threads, loop that copies', ours, loop);
report('1 thread, loop that copies', alone, loop);
report("8 threads, DuckDB's Arrow export", ours, arrow);
report('8 threads, it in kept memory', ours, arrowKept);
report("8 threads, DuckDB's Node client", ours, client);
