// Queries against DuckDB on the same data, with the same number of threads, in one run:
//   cmake --build --preset release --target bench_queries && node bench/queries.mjs [MILLION ROWS...]
import { execFileSync } from 'node:child_process';
import { best, DuckDBInstance, report, root } from './duckdb.mjs';

const aggregates = key => `select ${key}, sum(v), avg(v), max(v) from t group by ${key}`;
const queries = {
    'filter on two columns, rows': 'select * from t where v<100000 and w>62500',
    'filter on two columns, sum': 'select sum(v) from t where v<100000 and w>62500',
    'sum avg max by int, 100': aggregates('k100'),
    'sum avg max by int, 10k': aggregates('k10k'),
    'sum avg max by int, 10m': aggregates('k10m'),
    'sum avg max by symbol, 100': aggregates('s100'),
    'sum avg max by symbol, 10k': aggregates('s10k'),
    'sum avg max by two keys, 10k': aggregates('s100, k100'),
    'sum avg max by two keys, 1m': aggregates('s10k, k100'),
    'sum of floats by symbol, 100': 'select s100, sum(w) from t group by s100',
    'median by int, 100': 'select k100, median(v) from t group by k100',
    'median by int, 10k': 'select k10k, median(v) from t group by k10k',
    'distinct values by int, 100': 'select k100, count(distinct k10k) from t group by k100',
    'distinct values by int, 10k': 'select k10k, count(distinct v) from t group by k10k',
    'time range on a sorted column': "select * from t where tm between '2000-01-01 00:10' and '2000-01-01 00:20'",
    'rows of one symbol': "select * from t where s10k='s77'",
};

const ours = (rows, threads) => {
    const text = execFileSync(root + 'build/release/bench/queries', [String(rows), String(threads)], { encoding: 'utf8' });
    return Object.fromEntries(text.trim().split('\n').map(line => line.split('\t')));
};

for (const million of process.argv.length > 2 ? process.argv.slice(2).map(Number) : [10, 100]) {
    const rows = million * 1e6;
    const results = { 1: ours(rows, 1), 8: ours(rows, 8) };
    const database = await (await DuckDBInstance.create(':memory:')).connect();
    await database.run(`create type s100 as enum (select 's' || i from range(100) r(i))`);
    await database.run(`create type s10k as enum (select 's' || i from range(10000) r(i))`);
    const scatter = i => `((${i}) * 2654435761 % 4294967291)`;
    await database.run(`create table t as select ${scatter('i')} % 100 k100, ${scatter('i')} % 10000 k10k,
        ${scatter('i')} % 10000000 k10m, ('s' || ${scatter('i')} % 100)::s100 s100, ('s' || ${scatter('i')} % 10000)::s10k s10k,
        ${scatter('i+7')} % 1000003 v, ${scatter('i+13')} % 1000003 / 8.0::double w,
        make_timestamp(946684800000000 + i * 1000) tm from range(${rows}) r(i)`);
    for (const threads of [1, 8]) {
        await database.run(`set threads=${threads}`);
        console.log(`\n${million} million rows, ${threads} thread${threads > 1 ? 's' : ''}`);
        for (const [name, sql] of Object.entries(queries)) {
            report(name, Number(results[threads][name]), await best(database, sql, million > 20 ? 3 : 5));
        }
    }
    database.closeSync?.();
}
