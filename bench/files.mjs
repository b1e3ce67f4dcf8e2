// Reading and writing delimited text against DuckDB, with the same number of threads, in turn:
//   tools/build && node bench/files.mjs [MILLION ROWS]
import { best, connect, inFolder, ours, report } from './duckdb.mjs';

const million = Number(process.argv[2] ?? 5), threads = 4, runs = 5;
await inFolder(async folder => {
    // The quickest of some runs, in milliseconds.
    const quickest = (prepare, expression) => Math.min(...ours(threads, [prepare, ...Array(runs).fill(`\\t r:${expression}`)], folder));
    const made = `n:${million}000000;t:([]s:n?\`3;j:n?1000000;f:0.01*n?10000;d:2020.01.01+n?1000;c:n?12:00:00)`;
    quickest(`${made};\`:t.csv 0:csv 0:t;`, '1');
    const database = await connect();
    await database.run(`set threads=${threads}`);
    const columns = "{s:'varchar',j:'bigint',f:'double',d:'date',c:'time'}";
    report('read 5 columns, types given', quickest('', '("SJFDV";enlist",")0:`:t.csv'),
        await best(database, `from read_csv('${folder}/t.csv',header=true,columns=${columns})`, runs));
    report('read 2 of 5 columns', quickest('', '(" JF  ";enlist",")0:`:t.csv'),
        await best(database, `select j,f from read_csv('${folder}/t.csv',header=true,columns=${columns})`, runs));
    await database.run(`create table t as from read_csv('${folder}/t.csv',header=true,columns=${columns})`);
    for (const format of ['csv', 'json']) {
        let theirs = Infinity;
        for (let run = 0; run < runs; ++run) {
            const start = process.hrtime.bigint();
            await database.run(`copy t to '${folder}/theirs.${format}' (format ${format})`);
            theirs = Math.min(theirs, Number(process.hrtime.bigint() - start) / 1e6);
        }
        report(`write ${format}`, quickest(made, `\`:u.${format} set t`), theirs);
    }
    // A row costs the same behind many others as behind a few.
    const [many, few] = ours(threads, [`${made};\`:few.csv set 10#t;`, ...['u', 'few'].map(file => `\\t:1000 \`:${file}.csv upsert t 0`)], folder);
    console.log(`add a row behind ${million} million: ${many / 1000} ms, behind 10: ${few / 1000} ms`);
});
