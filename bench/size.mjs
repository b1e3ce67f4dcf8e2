// The benchmark of the field, ten questions by group and five joins, against DuckDB on the same rows: the time and the peak
// of memory that each question takes beyond the tables. The answers are compared.
//   tools/build release vorlen && node bench/size.mjs [ROWS] [THREADS] [disk] [limit=MEGABYTES] [alone] [WORD]
// `disk` keeps the tables in files, as each side stores them. `limit` is what either side may take then: DuckDB by its
// setting, ours by a control group, which root can make. `alone` leaves DuckDB out. With a word, only the questions whose
// names match it, as a regular expression.
import { spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { DuckDBInstance, inFolder, root } from './duckdb.mjs';

const me = fileURLToPath(import.meta.url);
const options = process.argv.slice(2), numbers = options.filter(Number).map(Number);
const [rows = 10_000_000, threads = 8] = numbers, disk = options.includes('disk'), alone = options.includes('alone');
const limit = Number(options.find(x => x.startsWith('limit='))?.slice(6) ?? 0);
const word = options.find(x => !Number(x) && !['disk', 'alone'].includes(x) && !x.startsWith('limit=')) ?? '';
const runs = rows > 20e6 ? 2 : 4;

// Columns are made of the same formulas on both sides: a name, its type, and which numbers below `range` it has. Keys of
// the tables that are joined are all different, and some nine of ten rows find theirs.
const few = 100, many = Math.ceil(rows / few);
const multipliers = [2654435761, 2246822519, 3266489917, 668265263, 374761393, 1640531513, 2869860233, 3624381081, 1500450271];
const scattered = (name, type, multiplier, range, more = {}) => ({ name, type, multiplier: multipliers[multiplier], range, ...more });
const keys = ['id1', 'id2', 'id3'].map((name, i) => scattered(name, 'int', i, Math.ceil(1.1 * rows / [1e6, 1e3, 1][i])));
const factor = ({ name, ...key }, as) => ({ ...key, name: as, type: 'factor' });
const joined = (unique, ...columns) => columns.map(key => key.name === unique ? { ...key, unique: true } : key);
const parts = {
    groups: {
        x: { rows, columns: [scattered('id1', 'factor', 0, few), scattered('id2', 'factor', 1, few), scattered('id3', 'factor', 2, many),
            scattered('id4', 'int', 3, few), scattered('id5', 'int', 4, few), scattered('id6', 'int', 5, many),
            scattered('v1', 'int', 6, 5), scattered('v2', 'int', 7, 15), scattered('v3', 'float', 8, 1e8)] },
    },
    joins: {
        x: { rows, columns: [...keys, factor(keys[1], 'id5'), scattered('v1', 'float', 8, 1e8)] },
        small: { rows: Math.ceil(rows / 1e6), columns: [...joined('id1', keys[0]), scattered('v2', 'float', 7, 1e8)] },
        medium: { rows: Math.ceil(rows / 1e3), columns: [...joined('id2', keys[0], keys[1]),
            { ...factor(keys[1], 'id5'), unique: true }, scattered('v2', 'float', 7, 1e8)] },
        big: { rows, columns: [...joined('id3', ...keys), scattered('v2', 'float', 7, 1e8)] },
    },
};

// What is asked in q, in SQL, and which columns of the answer are compared by their sums.
const questions = {
    groups: {
        'sum v1 by id1': ['select sum v1 by id1 from x', 'select id1, sum(v1) v1 from x group by id1', ['v1']],
        'sum v1 by id1, id2': ['select sum v1 by id1,id2 from x', 'select id1, id2, sum(v1) v1 from x group by id1, id2', ['v1']],
        'sum v1, mean v3 by id3': ['select sum v1,avg v3 by id3 from x', 'select id3, sum(v1) v1, avg(v3) v3 from x group by id3', ['v1', 'v3']],
        'means v1 v2 v3 by id4': ['select avg v1,avg v2,avg v3 by id4 from x',
            'select id4, avg(v1) v1, avg(v2) v2, avg(v3) v3 from x group by id4', ['v1', 'v2', 'v3']],
        'sums v1 v2 v3 by id6': ['select sum v1,sum v2,sum v3 by id6 from x',
            'select id6, sum(v1) v1, sum(v2) v2, sum(v3) v3 from x group by id6', ['v1', 'v2', 'v3']],
        'median, sd v3 by id4, id5': ['select m:med v3,s:sdev v3 by id4,id5 from x',
            'select id4, id5, median(v3) m, stddev(v3) s from x group by id4, id5', ['m', 's']],
        'max v1 - min v2 by id3': ['select d:(max v1)-min v2 by id3 from x', 'select id3, max(v1) - min(v2) d from x group by id3', ['d']],
        'largest two v3 by id6': ['select 2 sublist desc v3 by id6 from x', 'select id6, max(v3, 2) v3 from x group by id6', ['v3'],
            name => `sum(list_sum(${name}))`],
        'correlation by id2, id4': ['select r:{x*x}v1 cor v2 by id2,id4 from x',
            'select id2, id4, pow(corr(v1, v2), 2) r from x group by id2, id4', ['r']],
        'sum v3, count by all six': ['select sum v3,n:count i by id1,id2,id3,id4,id5,id6 from x',
            'select id1, id2, id3, id4, id5, id6, sum(v3) v3, count(*) n from x group by id1, id2, id3, id4, id5, id6', ['v3', 'n']],
    },
    joins: {
        'x with small on int': ['x ij 1!small', 'select x.*, v2 from x join small using (id1)', ['v1', 'v2']],
        'x with medium on int': ['x ij 1!select id2,m1:id1,m5:id5,v2 from medium',
            'select x.*, m.id1 m1, m.id5 m5, v2 from x join medium m using (id2)', ['v1', 'm1', 'v2']],
        'x left with medium on int': ['x lj 1!select id2,m1:id1,m5:id5,v2 from medium',
            'select x.*, m.id1 m1, m.id5 m5, v2 from x left join medium m using (id2)', ['v1', 'm1', 'v2']],
        'x with medium on factor': ['x ij 1!select id5,m1:id1,m2:id2,v2 from medium',
            'select x.*, m.id1 m1, m.id2 m2, v2 from x join medium m using (id5)', ['v1', 'm1', 'v2']],
        'x with big on int': ['x ij 1!select id3,b1:id1,b2:id2,v2 from big',
            'select x.*, b.id1 b1, b.id2 b2, v2 from x join big b using (id3)', ['v1', 'b1', 'v2']],
    },
};

// Lets a process take no more than the limit. Cached files count too, but the system takes those back.
function confine(pid) {
    const group = `/sys/fs/cgroup/memory${readFileSync('/proc/self/cgroup', 'latin1').match(/:memory:(.*)/)[1]}/vorlen_bench_${pid}`;
    mkdirSync(group);
    writeFileSync(`${group}/memory.limit_in_bytes`, String(limit * 2 ** 20));
    writeFileSync(`${group}/cgroup.procs`, String(pid));
    process.on('exit', () => rmdirSync(group));
}

// A process that answers each line with a line.
function start(command, parameters) {
    const child = spawn(command, parameters, { stdio: ['pipe', 'pipe', 'inherit'] });
    const ended = new Promise(resolve => child.on('close', (status, signal) => resolve(signal ?? status)));
    const answers = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
    const ask = async line => {
        child.stdin.write(line + '\n');
        const { value, done } = await answers.next();
        if (done) throw new Error(`the process ended (${await ended})`);
        return value;
    };
    return { pid: child.pid, ask, end: async () => (child.stdin.end(), await ended) };
}

const megabytes = (pid, name) => Number(readFileSync(`/proc/${pid}/status`, 'latin1').match(`${name}:\\s*(\\d+)`)[1]) / 1024;

// The peak of what the process has for itself while `work` runs. The system keeps one, but with the pages of mapped files:
// where tables lie in files, someone has to look.
async function peak(pid, work) {
    if (!disk) writeFileSync(`/proc/${pid}/clear_refs`, '5');
    let most = 0;
    const look = () => most = Math.max(most, megabytes(pid, 'RssAnon'));
    const timer = disk && setInterval(look, 1);
    const result = await work();
    if (!disk) return [result, megabytes(pid, 'VmHWM') - megabytes(pid, 'RssFile')];
    clearInterval(timer), look();
    return [result, most];
}

// Both sides: how a column is made, the tables loaded, and a question asked. It answers with its milliseconds, or with a text
// when it failed; then it is checked by the number of rows, and the sum of each column that is compared.
const ours = {
    column: ({ type, multiplier, range, unique }, from, to) => {
        const row = `(${from}+til ${to - from})`;
        const number = unique ? `(${multiplier}*${row})mod ${range}` : `((${multiplier}*${row})mod 4294967291)mod ${range}`;
        return { int: `"i"$${number}`, float: `1e-6*${number}`, factor: `(\`$"id",/:string til ${range})${number}` }[type];
    },
    async load(tables) {
        const open = () => start(root + 'build/release/vorlen', ['-q', '-s', String(threads - 1)]); // beside its main thread
        let side = open();
        for (const [name, { rows, columns }] of Object.entries(tables)) {
            const some = disk ? 10e6 : rows; // what is stored need not fit into memory
            for (let from = 0; from < rows; from += some) {
                const made = columns.map(column => `${column.name}:${ours.column(column, from, Math.min(rows, from + some))}`);
                const put = disk ? `\`:ours/${name}/ upsert .Q.en[\`:ours]` : `${name}:`;
                await side.ask(`${put}([]${made.join(';')});-1"";`);
            }
        }
        if (disk) {
            await side.end();
            side = open();
            if (limit) confine(side.pid);
            await side.ask('\\l ours\n-1"";');
        }
        await side.ask('ask:{s:.z.n;r::0!value x;.j.j("j"$.z.n-s)%1e6};check:{.j.j count[r],{sum"f"$raze x}each r x};-1"";');
        return side;
    },
    rest: side => side.ask('.Q.gc[];-1"";'),
    question: ([q, , names]) => [`-1@[ask;"${q}";::];`, `-1 @[check;(),\`${names.join('`')};::];r:0;`],
};
const theirs = {
    number: ({ multiplier, range, unique }) => `(${multiplier} * i ${unique ? '' : '% 4294967291'} % ${range})`,
    column: ({ name, type, ...of }) =>
        `${{ int: `${theirs.number(of)}::int`, float: `1e-6::double * ${theirs.number(of)}`, factor: `of_${name}.id` }[type]} ${name}`,
    async load(tables) {
        const side = start(process.execPath, [me, 'serve', disk ? 'theirs' : ':memory:']);
        for (const range of new Set(Object.values(tables).flatMap(({ columns }) => columns.filter(x => x.type === 'factor').map(x => x.range))))
            await side.ask(`create type ids${range} as enum (select 'id' || i from range(${range}) r(i));
                create temp table names${range} as select i n, ('id' || i)::ids${range} id from range(${range}) r(i)`.replace(/\s+/g, ' '));
        for (const [name, { rows, columns }] of Object.entries(tables)) { // a join is quicker than a cast for each row
            const names = columns.filter(x => x.type === 'factor').map(x => `join names${x.range} of_${x.name} on of_${x.name}.n = ${theirs.number(x)}`);
            await side.ask(`create table ${name} as select ${columns.map(theirs.column)} from range(${rows}) r(i) ${names.join(' ')}`);
        }
        if (disk) await side.ask('checkpoint');
        await side.ask(`set allocator_background_threads=true;set threads=${threads}`);
        if (limit) await side.ask(`set memory_limit='${limit}MB'`);
        return side;
    },
    rest: () => new Promise(resolve => setTimeout(resolve, 2000)), // its threads give back what is free after a second
    question: ([, sql, names, sum = name => `sum(${name}::double)`]) =>
        [`create or replace temp table r as ${sql}`, `select count(*), ${names.map(sum)} from r`],
};

// Another process of this file answers for DuckDB, so that its memory is its own: with the rows of a question, else with the
// milliseconds that a statement took.
async function serve(path) {
    const database = await (await DuckDBInstance.create(path)).connect();
    for await (const line of createInterface({ input: process.stdin })) {
        let answer;
        try {
            const start = process.hrtime.bigint();
            if (line.startsWith('select')) {
                answer = (await database.runAndReadAll(line)).getRows()[0].map(Number);
                await database.run('drop table r');
            } else await database.run(line), answer = Number(process.hrtime.bigint() - start) / 1e6;
        } catch (error) {
            answer = String(error.message).split('\n')[0];
        }
        console.log(typeof answer === 'string' ? answer : JSON.stringify(answer));
    }
}

// The best time of some runs, and the peak of the first.
async function measure(side, [question, check]) {
    let least = Infinity, most, sums;
    await side.rest();
    const before = megabytes(side.pid, 'RssAnon');
    for (let run = 0; run < runs; ++run) {
        const start = Date.now();
        const [time, memory] = await peak(side.pid, () => side.ask(question));
        if (!Number(time)) return { failed: `${time} after ${(Date.now() - start) / 1000} s` };
        sums = JSON.parse(await side.ask(check));
        least = Math.min(least, time);
        most ??= memory - before; // later runs find pages that the check has left
    }
    return { time: least, memory: most, sums };
}

const same = (a, b) => a.every((x, i) => Math.abs(x - b[i]) <= 1e-6 * Math.abs(x));
// Each of our threads begins with a large page of its own.
const takesMore = (a, b) => a.memory > b.memory + 2 * threads;
const cell = ({ time, memory, failed }) => failed ? failed.slice(0, 22).padStart(22)
    : `${time.toFixed(0).padStart(8)} ms ${memory.toFixed(0).padStart(7)} MB`;

async function compare(part, tables) {
    const chosen = Object.entries(questions[part]).filter(([name]) => name.match(word));
    if (!chosen.length) return;
    const found = [];
    for (const who of alone ? [ours] : [ours, theirs]) { // one after the other: the machine may not hold both
        const side = await who.load(tables);
        side.rest = () => who.rest(side);
        await side.rest();
        found.push({ before: megabytes(side.pid, 'RssAnon'), results: [] });
        for (const [, question] of chosen) found.at(-1).results.push(await measure(side, who.question(question)));
        await side.end();
        for (const name of readdirSync('.')) rmSync(name, { recursive: true });
    }
    const [mine, peer] = found;
    console.log(`\n${rows / 1e6} million rows, ${threads} threads; the tables ${mine.before.toFixed(0)} MB` +
        (peer ? `, DuckDB's ${peer.before.toFixed(0)} MB` : ''));
    chosen.forEach(([name], i) => {
        const a = mine.results[i], b = peer?.results[i];
        const notes = [limit && a.memory + mine.before > limit && 'beyond the limit', a.failed && 'failed',
            b && a.time > b.time && 'slower', b && takesMore(a, b) && 'more memory',
            b && !a.failed && !b.failed && !same(a.sums, b.sums) && 'DIFFERENT ANSWERS'];
        console.log(`${name.padEnd(26)} ${cell(a)}   ${b ? `DuckDB ${cell(b)}   ` : ''}${notes.filter(Boolean).join(', ')}`);
    });
}

if (options[0] === 'serve') await serve(options[1]);
else await inFolder(async folder => {
    process.chdir(folder);
    for (const [part, tables] of Object.entries(parts)) await compare(part, tables);
    process.chdir(root);
});
