// Joins against DuckDB on the same rows, with the same number of threads, in one run:
//   tools/build && node bench/joins.mjs [NAME]
import { best, connect, ours, report } from './duckdb.mjs';

const million = 1_000_000, runs = 5;

// Each table is made of the same formulas on both sides; `tables` come first, then the join.
const scatter = i => `(${i} * 2654435761 % 4294967291)`;
const keyed = (name, q, sql) => ({
    name: `lj, 10m rows on 1m ${name}`,
    q: `ids:${q};l:([]k:ids(2654435761*til 10000000)mod 1200000;a:til 10000000);r:([k:ids(7919*til 1000000)mod 1000003]v:til 1000000)`,
    join: 'l lj r',
    tables: `create table l as select ${sql('(2654435761 * i % 1200000)')} k, i a from range(10000000) t(i);
        create table r2 as select ${sql('(7919 * i % 1000003)')} k, i v from range(1000000) t(i)`,
    sql: 'select l.*, v from l left join r2 using (k)',
});
const asof = (name, rows, leftOrder, rightOrder) => ({
    name: `aj, ${name}`,
    q: `syms:\`$"s",/:string til 1000;
        l:([]s:syms(2654435761*til ${rows})mod 1000;tm:2000.01.01D+1000*${10 * million / rows}*${leftOrder(`til ${rows}`, rows)};a:til ${rows});
        r:([]s:syms(7919*til 10000000)mod 1000;tm:2000.01.01D+1000*${rightOrder('til 10000000', 10 * million)};v:til 10000000)`,
    join: 'aj[`s`tm;l;r]',
    tables: `create type s1000 as enum (select 's' || i from range(1000) r(i));
        create table l as select ('s' || 2654435761 * i % 1000)::s1000 s,
            make_timestamp(946684800000000 + ${10 * million / rows} * ${leftOrder('i', rows)}) tm, i a from range(${rows}) t(i);
        create table r2 as select ('s' || 7919 * i % 1000)::s1000 s, make_timestamp(946684800000000 + ${rightOrder('i', 10 * million)}) tm, i v
            from range(10000000) t(i)`,
    sql: 'select l.*, v from l asof left join r2 on l.s = r2.s and l.tm >= r2.tm',
});
const inOrder = i => i, shuffled = (i, rows) => i === 'i' ? `(i * 7368787 % ${rows})` : `((7368787*${i})mod ${rows})`;

const cases = [
    keyed('ints', 'til 1200000', i => i),
    keyed('ints far apart', '(2654435761*til 1200000)mod 4294967291', scatter),
    keyed('symbols', '`$"s",/:string til 1200000', i => `('s' || ${i})::syms`),
    asof('1m rows on 10m in order', million, inOrder, inOrder),
    asof('1m rows on 10m shuffled', million, shuffled, shuffled),
    asof('10m rows on 10m in order', 10 * million, inOrder, inOrder),
    asof('10m rows on 10m shuffled', 10 * million, shuffled, shuffled),
    asof('10m shuffled on 10m in order', 10 * million, shuffled, inOrder),
    {
        name: 'wj1, 100k windows on 10m rows',
        q: `syms:\`$"s",/:string til 100;
            l:([]s:syms(2654435761*til 100000)mod 100;tm:100*til 100000);
            r:([]s:syms(7919*til 10000000)mod 100;tm:til 10000000;v:(7919*til 10000000)mod 10007;w:0.5*til 10000000)`,
        join: 'wj1[(l[`tm]-50000;l`tm);`s`tm;l;(r;(max;`v);(avg;`w);(sum;`v))]',
        tables: `create type s100 as enum (select 's' || i from range(100) r(i));
            create table l as select ('s' || 2654435761 * i % 100)::s100 s, 100 * i tm from range(100000) t(i);
            create table r2 as select ('s' || 7919 * i % 100)::s100 s, i tm, 7919 * i % 10007 v, 0.5::double * i w from range(10000000) t(i)`,
        sql: `select l.s, l.tm, max(v), avg(w), sum(v) from l left join r2 on l.s = r2.s and r2.tm between l.tm - 50000 and l.tm
            group by l.s, l.tm`,
        runs: 2,
    },
];

for (const test of cases.filter(test => test.name.includes(process.argv[2] ?? ''))) {
    const database = await connect();
    if (test.tables.includes('::syms')) await database.run(`create type syms as enum (select 's' || i from range(1200000) r(i))`);
    for (const statement of test.tables.split(';')) await database.run(statement);
    for (const threads of [1, 8]) {
        await database.run(`set threads=${threads}`);
        const theirs = await best(database, test.sql, test.runs ?? runs);
        const times = ours(threads, [test.q.replaceAll('\n', ' '), ...Array(runs).fill(`\\t ${test.join}`)]);
        report(`${test.name}, ${threads}`, Math.min(...times), theirs);
    }
    database.closeSync?.();
}
