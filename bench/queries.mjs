// Queries against DuckDB on the same data, with the same number of threads, in turn:
//   tools/build release bench_queries && node bench/queries.mjs [MILLION ROWS...] [WORD]
// With a word, only the queries whose names match it, as a regular expression: 'where|sum of' are conditions and sums.
// With one thread, what a plain loop over the same columns takes stands beside them where there is one.
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { best, connect, report, root } from './duckdb.mjs';

const by = (q, sql) => [`select sum v,avg v,max v by ${q} from t`, `select ${sql}, sum(v), avg(v), max(v) from t group by ${sql}`];
const values = n => Array.from({ length: n }, (_, i) => i * 331);
const count = (q, sql) => [`exec count i from t where ${q}`, `select count(*) from t where ${sql}`];
const sum = (name, x, condition = '') => Object.fromEntries([['', ''], [' by symbol', 's100']].map(([by, key]) =>
    [`sum ${name}${condition && ', filtered'}${by}`,
        [`select sum ${x} ${key && 'by ' + key} from t ${condition && 'where v>500000'}`,
            `select ${key && key + ','} sum(${x.replace('*1+', '*(1+')}${x.includes('*1+') ? ')' : ''}) from t ${condition && 'where v>500000'} ${key && 'group by ' + key}`]]));
const forty = f => Array.from({ length: 40 }, f).join();
const queries = {
    'where one column > another': count('v>w', 'v>w'),
    'where a product': count('(k100*w)>5000000', 'k100*w>5000000'),
    'where one or another': count('(k100=3)|v>500000', 'k100=3 or v>500000'),
    'where neither': count('not s100=`s1,not v>500000', "s100<>'s1' and not v>500000"),
    'where like': count('s10k like "s1*"', "s10k::varchar like 's1%'"),
    ...Object.fromEntries([3, 30, 3000].map(n =>
        [`where in ${n} values`, count(`v in ${values(n).join(' ')}`, `v in (${values(n).join(',')})`)])),
    ...sum('of a product', 'v*w'),
    ...sum('of three factors', 'v*(1-w)*1+w'),
    ...sum('of a product', 'v*w', true),
    ...sum('of three factors', 'v*(1-w)*1+w', true),
    'a computed column': ['select x:v*(1-w)*1+w from t', 'select v*(1-w)*(1+w) x from t'],
    'a computed column, filtered': ['select x:v*(1-w)*1+w from t where v>500000', 'select v*(1-w)*(1+w) x from t where v>500000'],
    'first ten, filtered': ['select[10;>v] from t where w>62500', 'select * from t where w>62500 order by v desc limit 10'],
    'first ten by two columns': ['10#`k100`w xdesc select from t where v>500000', 'select * from t where v>500000 order by k100 desc, w desc limit 10'],
    'first ten by a symbol': ['select[10;<s10k] from t', 'select * from t order by s10k::varchar limit 10'],
    'filter on two columns, rows': ['select from t where v<100000,w>62500', 'select * from t where v<100000 and w>62500'],
    'filter on two columns, sum': ['select sum v from t where v<100000,w>62500', 'select sum(v) from t where v<100000 and w>62500'],
    'sum avg max by int, 100': by('k100', 'k100'),
    'sum avg max by int, 10k': by('k10k', 'k10k'),
    'sum avg max by int, 10m': by('k10m', 'k10m'),
    'sum avg max by symbol, 100': by('s100', 's100'),
    'sum avg max by symbol, 10k': by('s10k', 's10k'),
    'sum avg max by two keys, 100': by('s100,k:k100', 's100, k100'),
    'sum avg max by two keys, 10k': by('s10k,k:k100', 's10k, k100'),
    'sum avg max by two keys, 10m': by('s10k,k:k10m', 's10k, k10m'),
    'sum of floats by symbol, 100': ['select sum w by s100 from t', 'select s100, sum(w) from t group by s100'],
    'weighted mean by symbol, 10k': ['select v wavg w by s10k from t', 'select s10k, sum(v * w) / sum(v) from t group by s10k'],
    'largest less smallest by int, 10k': ['select (max v)-min v by k10k from t', 'select k10k, max(v) - min(v) from t group by k10k'],
    'median by int, 100': ['select med v by k100 from t', 'select k100, median(v) from t group by k100'],
    'median by int, 10k': ['select med v by k10k from t', 'select k10k, median(v) from t group by k10k'],
    'largest two by int, 100': ['select 2#desc v by k100 from t', 'select k100, max(v, 2) from t group by k100'],
    'largest two by int, 10k': ['select 2#desc v by k10k from t', 'select k10k, max(v, 2) from t group by k10k'],
    'largest two by int, 10m': ['select 2 sublist desc v by k10m from t', 'select k10m, max(v, 2) from t group by k10m'],
    'distinct values by int, 100': ['select count distinct k10k by k100 from t', 'select k100, count(distinct k10k) from t group by k100'],
    'distinct values by int, 10k': ['select count distinct v by k10k from t', 'select k10k, count(distinct v) from t group by k10k'],
    'time range on a sorted column': ['select from t where tm within 2000.01.01D00:10 2000.01.01D00:20',
        "select * from t where tm between '2000-01-01 00:10' and '2000-01-01 00:20'"],
    'rows of one symbol, grouped': ['select from u where s10k=`s77', "select * from t where s10k='s77'"],
    'rows of one symbol': ['select from t where s10k=`s77', "select * from t where s10k='s77'"],
    'sum by two wide keys': ['select sum k100 by v,w from t', 'select v, w, sum(k100) from t group by v, w'],
    'sum by two wide keys, filtered': ['select sum k100 by v,w from t where k100=7', 'select v, w, sum(k100) from t where k100=7 group by v, w'],
    'sum by keys that follow': ['select sum v by k10m,m:k10m div 60,h:k10m div 3600 from t', 'select k10m, k10m//60 m, k10m//3600 h, sum(v) from t group by k10m, m, h'],
    'forty sums': [`select ${forty((x, i) => `x${i}:sum v+${i}`)} from t`, `select ${forty((x, i) => `sum(v+${i}) x${i}`)} from t`],
    'first ten by one of a million symbols': ['select[10;<s1m] from t', 'select * from t order by s1m::varchar limit 10'],
    'square of floats': ['select x:w*w from t', 'select w*w x from t'],
    'where like, among few': ['exec count i from t where k100<30,text like "*123*"', "select count(*) from t where k100<30 and text like '%123%'"],
    'texts joined': ['select x:(text,\\:"-x") from t', "select text||'-x' x from t"],
    'pivot': ['exec(distinct t`s100)#s100!w by k:k10k from t',
        `select k10k, ${Array.from({ length: 100 }, (_, i) => `first(w) filter (where s100='s${i}') s${i}`)} from t group by k10k`],
    'sum by text': ['select sum v by text from t', 'select text, sum(v) from t group by text'],
    'deviation and correlation by symbol': ['select dev v,cor[v;w]by s100 from t', 'select s100, stddev_pop(v), corr(v, w) from t group by s100'],
    'own function by symbol': ['select vwap[v;w]by s10k from t', 'select s10k, sum(v * w) / sum(v) from t group by s10k'],
};

// By name, what DuckDB makes them of; a table has those that its queries read.
const scatter = i => `((${i}) * 2654435761 % 4294967291)`;
const columns = {
    k100: `${scatter('i')} % 100`, k10k: `${scatter('i')} % 10000`, k10m: `${scatter('i')} % 10000000`,
    s100: `('s' || ${scatter('i')} % 100)::s100`, s10k: `('s' || ${scatter('i')} % 10000)::s10k`,
    s1m: `('s' || ${scatter('i')} % 1000000)::s1m`, text: `(${scatter('i+7')} % 1000003)::varchar`,
    v: `${scatter('i+7')} % 1000003`, w: `(${scatter('i+13')} % 1000003 / 8.0)::double`, tm: 'make_timestamp(946684800000000 + i * 1000)',
};

const numbers = process.argv.slice(2).filter(Number).map(Number), word = process.argv.slice(2).find(x => !Number(x)) ?? '';
for (const million of numbers.length ? numbers : [10, 100]) {
    const rows = million * 1e6;
    const chosen = Object.entries(queries).filter(([name]) => name.match(word)), texts = chosen.map(([, [query]]) => query);
    const whole = texts.some(query => /^select(\[.*?\])? from|select from/.test(query));
    const read = Object.keys(columns).filter(name => whole || texts.some(query => new RegExp(`\\b${name}\\b`).test(query)));
    const grouped = texts.some(query => query.includes('from u')) ? ['u'] : [];
    const vorlen = spawn(root + 'build/release/bench/queries', [String(rows), ...read, ...grouped], { stdio: ['pipe', 'pipe', 'inherit'] });
    const answers = createInterface({ input: vorlen.stdout })[Symbol.asyncIterator]();
    await answers.next();
    const ours = async query => {
        vorlen.stdin.write(query + '\n');
        return Number((await answers.next()).value);
    };

    const database = await connect();
    await database.run(`create type s100 as enum (select 's' || i from range(100) r(i))`);
    await database.run(`create type s10k as enum (select 's' || i from range(10000) r(i))`);
    if (read.includes('s1m')) await database.run(`create type s1m as enum (select 's' || i from range(1000000) r(i))`);
    await database.run(`create table t as select ${read.map(name => `${columns[name]} ${name}`)} from range(${rows}) r(i)`);

    for (const threads of [1, 8]) {
        vorlen.stdin.write(`threads ${threads}\n`);
        await database.run(`set threads=${threads}`);
        console.log(`\n${million} million rows, ${threads} thread${threads > 1 ? 's' : ''}`);
        for (const [name, [query, sql]] of chosen) {
            let mine = Infinity, theirs = Infinity;
            for (let run = 0; run < (million > 20 ? 3 : 5); ++run) {
                mine = Math.min(mine, await ours(query));
                theirs = Math.min(theirs, await best(database, sql, 1));
            }
            const loop = threads === 1 ? await ours(`loop ${name}`) : 0;
            report(name, mine, theirs, loop > 0 ? `   plain loop ${loop.toFixed(1)}` : '');
        }
    }
    vorlen.stdin.end();
    database.closeSync?.();
}
