// Queries against DuckDB on the same data, with the same number of threads, in turn:
//   tools/build release bench_queries && node bench/queries.mjs [MILLION ROWS...] [threads=N] [WORD]
// With a word, only the queries whose names match it, as a regular expression: 'where|sum of' are conditions and sums.
// With one thread, what a plain loop over the same columns takes stands beside them where there is one.
import { best, report } from './duckdb.mjs';
import { matching, openDuckDB, openOurs } from './query_list.mjs';

const options = process.argv.slice(2), numbers = options.filter(Number).map(Number);
const alone = options.find(x => x.startsWith('threads=')), word = options.find(x => !Number(x) && x !== alone) ?? '';
for (const million of numbers.length ? numbers : [10, 100]) {
    const rows = Math.round(million * 1e6), chosen = matching(word);
    const vorlen = await openOurs(rows, chosen), database = await openDuckDB(rows, chosen);
    for (const threads of alone ? [Number(alone.slice(8))] : [1, 8]) {
        vorlen.use(threads);
        await database.run(`set threads=${threads}`);
        console.log(`\n${million} million rows, ${threads} thread${threads > 1 ? 's' : ''}`);
        for (const [name, [query, sql]] of chosen) {
            let mine = Infinity, theirs = Infinity;
            const begin = Date.now();
            for (let run = 0; run < (million > 20 ? 3 : 5) && (run < 2 || Date.now() - begin < 2000); ++run) {
                mine = Math.min(mine, await vorlen.ask(query));
                theirs = Math.min(theirs, await best(database, sql, 1));
            }
            const loop = threads === 1 ? await vorlen.ask(`loop ${name}`) : 0;
            report(name, mine, theirs, loop > 0 ? `   plain loop ${loop.toFixed(1)}` : '');
        }
    }
    vorlen.end();
    database.closeSync?.();
}
