// Stored tables, plain and compressed, against DuckDB on its own file: what a query costs that is the first one after
// the program has started, and what it costs again. Then a day is sorted and written, beside a parquet file of the same.
// Then whole compressed columns, against reading their bytes.
//   tools/build && node bench/stored.mjs [MILLION ROWS] [THREADS]
import { DuckDBInstance, best, inFolder, ours, report } from './duckdb.mjs';

const rows = Number(process.argv[2] ?? 10) * 1e6, threads = Number(process.argv[3] ?? 8), runs = 5;
const least = lists => lists[0].map((_, i) => Math.min(...lists.map(list => list[i])));
const repeated = async run => {
    const all = [];
    for (let i = 0; i < runs; ++i) all.push(await run());
    return least(all);
};

const columns = [
    ['sym', 'n?`3', "'s'||(random()*4000)::int"], ['time', '2026.01.01D+1000000*til n', "'2026-01-01'::timestamp+to_milliseconds(i)"],
    ['price', '.01*n?100000', '(random()*100000)::int*.01'], ['size', '100*1+n?100', '100*(1+(random()*99)::int)::bigint'],
    ['bid', '.01*n?100000', '(random()*100000)::int*.01'], ['ask', '.01*n?100000', '(random()*100000)::int*.01'],
    ['venue', 'n?`N`Q`P`Z', "['N','Q','P','Z'][1+(random()*3)::int]"], ['id', 'til n', 'i'],
    ['flags', 'n?1000i', '(random()*999)::int'], ['seq', 'n?1000000', '(random()*999999)::bigint']];
const queries = {
    'sum of one column': ['select sum size from t', 'select sum(size) from t'],
    'two columns, grouped': ['select sum size by sym from t', 'select sym,sum(size) from t group by sym'],
    'two columns, a condition': ['select avg price from t where size>5000', 'select avg(price) from t where size>5000'],
    'rows of one symbol': ['select from t where sym=`aaa', "select * from t where sym='s17'"],
};
const timed = expression => `s:.z.n;r:${expression};("j"$.z.n-s)%1e6`;

await inFolder(async folder => {
    ours(threads, [`n:${rows};t:([]${columns.map(([name, q]) => `${name}:${q}`).join(';')})`,
        '`:plain/t/ set .Q.en[`:plain]t;(`:packed/t/;17;2;6)set .Q.en[`:packed]t;'], folder);
    const path = `${folder}/theirs`;
    let file = await DuckDBInstance.create(path), database = await file.connect();
    await database.run(`create table t as select ${columns.map(([name, , sql]) => `${sql} as ${name}`)} from range(${rows}) x(i)`);
    await database.run('alter table t alter sym type varchar');
    database.closeSync(), file.closeSync();
    for (const [name, [q, sql]] of Object.entries(queries)) {
        const theirs = await repeated(async () => {
            file = await DuckDBInstance.create(path), database = await file.connect();
            await database.run(`set threads=${threads}`);
            const times = [await best(database, sql, 1), await best(database, sql, 2)];
            database.closeSync(), file.closeSync();
            return times;
        });
        for (const store of ['plain', 'packed']) {
            const times = await repeated(() => ours(threads, ['\\l .', timed(q), timed(q)], `${folder}/${store}`));
            report(`${name}, ${store}, first`, times[0], theirs[0]);
            report(`${name}, ${store}, again`, times[1], theirs[1]);
        }
    }
    const memory = await (await DuckDBInstance.create(':memory:')).connect();
    await memory.run(`set threads=${threads}`);
    await memory.run(`create table t as select ${columns.map(([name, , sql]) => `${sql} as ${name}`)} from range(${rows}) x(i)`);
    const [copied] = await repeated(async () => {
        const start = process.hrtime.bigint();
        await memory.run(`copy (select * from t order by sym) to '${folder}/day.parquet'`);
        return [Number(process.hrtime.bigint() - start) / 1e6];
    });
    const [written] = await repeated(() => ours(threads, ['t:select from get`:t/', timed('`:../day/ set`sym xasc t')], `${folder}/plain`));
    report('sorted by symbol and written', written, copied);
    for (const [name] of columns.filter(([name]) => ['size', 'price', 'seq'].includes(name))) {
        const [sum, bytes] = await repeated(() => ours(threads, ['r:0', ...Array(2).fill([
            timed(`sum get\`:${name}`), timed(`read1\`:${name}`), 'r:0']).flat()], `${folder}/packed/t`).slice(2));
        console.log(`${`first sum of ${name}`.padEnd(32)} ${sum.toFixed(1).padStart(9)} ms   read1  ${bytes.toFixed(1).padStart(9)} ms`);
    }
});
