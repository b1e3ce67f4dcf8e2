// Sums, extremes, arithmetic and comparison over 10 million rows, in the program and in DuckDB.
//
//   npm install @duckdb/node-api@2.0.0-r.1          once, in any folder
//   node numbers_duckdb.mjs build/release/vorlen    from that folder, or with NODE_PATH
//
// Both sides hold the same rows in memory and keep the best of several runs.
import { spawnSync } from 'node:child_process';
import { createRequire } from 'node:module';

const { DuckDBInstance } = createRequire(process.cwd() + '/')('@duckdb/node-api');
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
const columns = `j:(7919*til ${rows})mod 1000\ni:\`int$j\nf:1.5*j\np:2024.01.01D+8640000*til ${rows}\n`;
const table = `create table t as select 7919 * range % 1000 as j, j::int as i, 1.5::double * j as f,
               timestamp '2024-01-01' + to_microseconds(8640 * range) as p from range(${rows})`;

function ours(program, threads) {
  const timed = Object.keys(queries).flatMap(query => Array(runs).fill(`\\t ${query}\n`)).join('');
  const args = threads > 1 ? ['-q', '-s', String(threads - 1)] : ['-q'];
  const { stdout } = spawnSync(program, args, { input: columns + timed });
  const times = stdout.toString().trim().split('\n').map(Number);
  return Object.keys(queries).map((_, i) => Math.min(...times.slice(i * runs, (i + 1) * runs)));
}

async function theirs(threads) {
  const database = await DuckDBInstance.create(':memory:', { threads: String(threads) });
  const connection = await database.connect();
  await connection.run(table);
  const best = [];
  for (const expression of Object.values(queries)) {
    const times = [];
    for (let run = 0; run < runs; ++run) {
      const start = performance.now();
      await connection.runAndReadAll(`select ${expression} from t`);
      times.push(performance.now() - start);
    }
    best.push(Math.min(...times));
  }
  return best;
}

for (const threads of [1, 8]) {
  const [a, b] = [ours(process.argv[2], threads), await theirs(threads)];
  Object.keys(queries).forEach((query, i) => {
    const ratio = (b[i] / Math.max(a[i], 0.5)).toFixed(1);
    console.log(`${threads} threads  ${query.padEnd(20)} ${String(a[i]).padStart(5)} ms   DuckDB ${b[i].toFixed(1).padStart(7)} ms   ${ratio} times as fast`);
  });
}
