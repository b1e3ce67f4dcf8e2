// DuckDB for the benchmarks that run beside it, installed below build/ when it is missing; and our side of them.
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));
const home = root + 'build/duckdb/';
if (!existsSync(home + 'node_modules')) {
    mkdirSync(home, { recursive: true });
    execFileSync('npm', ['install', '--prefix', home, '@duckdb/node-api@2.0.0-r.1'], { stdio: 'inherit' });
}
export const { DuckDBInstance } = createRequire(home)('@duckdb/node-api');

// A database of its own, in memory.
export const connect = async () => (await DuckDBInstance.create(':memory:')).connect();

// The numbers that the program prints when these lines are typed, with as many threads at work as DuckDB has.
export function ours(threads, lines, cwd) {
    return execFileSync(root + 'build/release/vorlen', ['-q', '-s', String(threads - 1)], // beside its main thread
        { cwd, input: lines.join('\n') + '\n' }).toString().trim().split('\n').map(Number);
}

// Milliseconds of the quickest of `runs` times. The rows are kept, as ours are, and not sent to JavaScript.
export async function best(database, sql, runs) {
    let least = Infinity;
    for (let run = 0; run < runs; ++run) {
        const start = process.hrtime.bigint();
        await database.run(`create or replace temp table r as ${sql}`);
        least = Math.min(least, Number(process.hrtime.bigint() - start) / 1e6);
    }
    return least;
}

export function report(name, ours, theirs, more = '') {
    console.log(`${name.padEnd(32)} ${ours.toFixed(1).padStart(9)} ms   DuckDB ${theirs.toFixed(1).padStart(9)} ms   ` +
        `${(theirs / ours).toFixed(2).padStart(6)} times as fast${more}`);
}

// Calls work(folder) with a folder that is gone afterwards.
export async function inFolder(work) {
    const folder = mkdtempSync(tmpdir() + '/vorlen-');
    try {
        await work(folder);
    } finally {
        rmSync(folder, { recursive: true });
    }
}
