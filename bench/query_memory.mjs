// The most memory that a query takes beside DuckDB, each in a process of its own that holds the same table:
//   tools/build release bench_queries && node bench/query_memory.mjs [MILLION ROWS] [threads=N] [WORD]
// The figures are megabytes of the whole process: with the table at rest, and at the peak.
import { fork } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { matching, openDuckDB, openOurs, queries } from './query_list.mjs';

const megabytes = (pid, name) => Number(readFileSync(`/proc/${pid}/status`, 'latin1').match(`${name}:\\s*(\\d+)`)[1]) / 1024;

// Runs work() while it watches the process.
async function peak(pid, idle, work) {
    const rest = megabytes(pid, 'VmRSS') - idle;
    writeFileSync(`/proc/${pid}/clear_refs`, '5'); // the peak begins anew
    await work();
    return [rest, megabytes(pid, 'VmHWM') - idle];
}

async function ours(rows, threads, name) {
    const side = await openOurs(rows, [[name, queries[name]]]);
    side.use(threads);
    const found = await peak(side.pid, 0, () => side.ask(queries[name][0]));
    side.end();
    return found;
}

// What Node itself takes is not DuckDB's.
async function theirs(rows, threads, name) {
    const side = fork(import.meta.filename, ['peer', rows, threads, name]), next = () => new Promise(done => side.once('message', done));
    await next();
    const idle = megabytes(side.pid, 'VmRSS');
    const go = () => (side.send('go'), next());
    await go();
    const found = await peak(side.pid, idle, go);
    side.kill();
    return found;
}

if (process.argv[2] === 'peer') {
    const [rows, threads, name] = process.argv.slice(3);
    const told = () => new Promise(done => process.once('message', done));
    process.send('ready');
    await told();
    const database = await openDuckDB(Number(rows), [[name, queries[name]]]);
    await database.run(`set threads=${threads}`);
    process.send('table');
    await told();
    await database.run(`create temp table r as ${queries[name][1]}`); // kept, as our answer is
    process.send('done');
} else {
    const options = process.argv.slice(2), million = Number(options.find(Number) ?? 10);
    const set = options.find(x => x.startsWith('threads=')), threads = Number(set?.slice(8) ?? 8);
    const word = options.find(x => !Number(x) && x !== set) ?? '';
    console.log(`${million} million rows, ${threads} threads`);
    for (const [name] of matching(word)) {
        const [rest, most] = await ours(million * 1e6, threads, name), [their_rest, their_most] = await theirs(million * 1e6, threads, name);
        const show = (from, to) => `${from.toFixed(0).padStart(5)} to ${to.toFixed(0).padStart(5)} MB`;
        console.log(`${name.padEnd(42)} ${show(rest, most)}   DuckDB ${show(their_rest, their_most)}   ${(their_most / most).toFixed(2).padStart(6)} times as much`);
    }
}
