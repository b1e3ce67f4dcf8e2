// Columns of text against DuckDB, with the same number of threads, in turn:
//   tools/build && node bench/texts.mjs [MILLION ROWS] [WORD]
// A table of web hits: long addresses, a million different ones, and search phrases that are mostly empty.
import { best, connect, inFolder, ours, report } from './duckdb.mjs';

const million = Number(process.argv[2] ?? 10), word = process.argv[3] ?? '', runs = 3;
const queries = {
    'lengths': ['count each u', 'select strlen(u) from t'],
    'mean length by key': ['select avg count each u by k from t', 'select k, avg(strlen(u)) from t group by k'],
    'a word inside': ['exec count i from t where u like "*/9/3*"', "select count(*) from t where u like '%/9/3%'"],
    'not empty': ['exec count i from t where 0<count each s', "select count(*) from t where strlen(s) > 0"],
    'one of them': ['exec count i from t where s like "shoes 7"', "select count(*) from t where s = 'shoes 7'"],
    'distinct': ['distinct u', 'select distinct u from t'],
    'rows of each': ['select count i by u from t', 'select u, count(*) from t group by u'],
    'ten most frequent phrases': ['10#`n xdesc 0!select n:count i by s from t', 'select s, count(*) n from t group by s order by n desc limit 10'],
    'upper': ['upper u', 'select upper(u) from t'],
    'replace': ['ssr[;"site";"page"]each u', "select replace(u, 'site', 'page') from t"],
    'split': ['"/"vs/:u', "select string_split(u, '/') from t"],
    'replace a pattern': ['.regexp.replace[u;"/([0-9]+)";":\\\\1"]', "select regexp_replace(u, '/([0-9]+)', ':\\1') from t"],
};

await inFolder(async folder => {
    const database = await connect();
    const scattered = '(i * 2654435761 % 4294967291)';
    await database.run(`copy (select ${scattered} % 100 k,
        'http://site.example/some/section/' || ${scattered} % 10 || '/' || ${scattered} % 1000000 || '?from=mail' u,
        case when ${scattered} % 8 = 0 then 'shoes ' || ${scattered} % 5000 else '' end s
        from range(${million}000000) r(i)) to '${folder}/t.csv' (header)`);
    for (const threads of [1, 8]) {
        await database.run(`set threads=${threads}`);
        console.log(`\n${million} million rows, ${threads} thread${threads > 1 ? 's' : ''}`);
        const load = '("J**";enlist",")0:`:t.csv', chosen = Object.entries(queries).filter(([name]) => name.includes(word));
        const lines = ['\\l vl', ...Array(runs).fill(`\\t r:0;r:${load}`), `t:r;u:t\`u;r:0;`,
            ...chosen.flatMap(([, [query]]) => Array(runs).fill(`\\t r:0;r:${query}`)), '-1 string .Q.w[]`peak;'];
        const answers = ours(threads, lines, folder);
        const quickest = () => Math.min(...answers.splice(0, runs));
        const columns = "{k:'bigint',u:'varchar',s:'varchar'}";
        report('load', quickest(), await best(database, `from read_csv('${folder}/t.csv',header=true,columns=${columns})`, runs));
        await database.run(`create or replace table t as from read_csv('${folder}/t.csv',header=true,columns=${columns})`);
        for (const [name, [, sql]] of chosen) report(name, quickest(), await best(database, sql, runs));
        const [[theirs]] = (await (await database.run("select sum(memory_usage_bytes)::double from duckdb_memory()")).getRows());
        console.log(`peak ${(answers[0] / 2 ** 30).toFixed(1)} GB, DuckDB holds ${(theirs / 2 ** 30).toFixed(1)} GB`);
    }
});
