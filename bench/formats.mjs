// CSV and JSON Lines as tables against DuckDB, with the same number of threads:
//   tools/build && node bench/formats.mjs [MILLION ROWS]
import { best, connect, inFolder, ours, report } from './duckdb.mjs';

const million = Number(process.argv[2] ?? 10), runs = 3;
await inFolder(async folder => {
    const database = await connect();
    await database.run(`create table t as select (random()*1e6)::bigint j, round(random()*100,5) f,
        chr(97+(random()*25)::int)||chr(97+(random()*25)::int)||chr(97+(random()*25)::int) s,
        date '2020-01-01'+(random()*1000)::int d, timestamp '2020-01-01'+to_microseconds((random()*1e15)::bigint) p
        from range(${million}000000)`);
    await database.run(`copy t to '${folder}/t.csv'`);
    await database.run(`copy t to '${folder}/t.jsonl' (format json)`);
    await database.run('drop table t');
    // It takes random letters for something else, so it is told the columns of JSON.
    const columns = "{j:'bigint',f:'double',s:'varchar',d:'date',p:'timestamp'}";
    for (const threads of [1, 8]) {
        await database.run(`set threads=${threads}`);
        for (const [name, theirs, read] of [['csv', `read_csv('${folder}/t.csv')`, '.csv.read[`:t.csv;::;(enlist`s)!enlist"s";::]'],
            ['json', `read_json('${folder}/t.jsonl',columns=${columns})`, '.j.read[`:t.jsonl;::;(enlist`s)!enlist"s";::]']]) {
            const times = ours(threads, Array(runs).fill(`\\t r:${read}`), folder);
            report(`${name}, ${threads} threads`, Math.min(...times), await best(database, `from ${theirs}`, runs));
        }
    }
});
