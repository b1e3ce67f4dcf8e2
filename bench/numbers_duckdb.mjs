// Sums, extremes, arithmetic and comparison over 10 million rows against DuckDB, with the same number of threads:
//   tools/build && node bench/numbers_duckdb.mjs
import { best, connect, ours, report } from './duckdb.mjs';

const rows = 10_000_000, runs = 7;

const queries = {
  'sum j': 'sum(j)',
  'max j': 'max(j)',
  'avg f': 'avg(f)',
  'dev f': 'stddev_pop(f)',
  'j cor f': 'corr(j, f)',
  'sum j+i': 'sum(j + i)',
  'sum f*f': 'sum(f * f)',
  'sum sqrt f': 'sum(sqrt(f))',
  'sum j div 7': 'sum(j // 7)',
  'sum j<500': 'count(*) filter (j < 500)',
  'max i&500i': 'max(least(i, 500))',
  'max 0D00:01 xbar p': "max(time_bucket(interval '1 minute', p))",
};
const columns = [`j:(7919*til ${rows})mod 1000`, 'i:`int$j', 'f:1.5*j', `p:2024.01.01D+8640000*til ${rows}`];
const table = `create table t as select 7919 * range % 1000 as j, j::int as i, 1.5::double * j as f,
               timestamp '2024-01-01' + to_microseconds(8640 * range) as p from range(${rows})`;

for (const threads of [1, 8]) {
  console.log(`${threads} thread${threads > 1 ? 's' : ''}`);
  const database = await connect();
  await database.run(`set threads=${threads}`);
  await database.run(table);
  const times = ours(threads, [...columns, ...Object.keys(queries).flatMap(query => Array(runs).fill(`\\t ${query}`))]);
  for (const [query, expression] of Object.entries(queries)) {
    const least = Math.min(...times.splice(0, runs)); // whole milliseconds
    report(query, Math.max(least, 0.5), await best(database, `select ${expression} from t`, runs));
  }
}
