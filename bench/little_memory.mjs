// What does not fit into memory, one question after the other in one session: how long each takes, the seconds of all cores
// together (which tell more on a busy machine), the most memory that the process then has for itself, and whether it is
// answered or refused. Marked is what should not be: a question that ends the
// process, takes long to be refused, leaves a table changed or memory taken, or does not hear Ctrl-C.
//   tools/build release vorlen && node bench/little_memory.mjs [MEGABYTES] [THREADS] [addresses] [disk|compressed] [share=PART] [WORD]
// The limit is one for a control group, which root can make; `addresses` limits them instead, as `ulimit -v` does. The
// tables take a third of it, and on the disk they are twice as large as it, unless `share` says otherwise. With a word, only
// the questions that it matches as a regular expression.
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const options = process.argv.slice(2), [limit = 500, threads = 8] = options.filter(Number).map(Number);
const words = options.filter(x => !Number(x)), addresses = words.includes('addresses');
const compressed = words.includes('compressed'), disk = compressed || words.includes('disk');
const share = Number(words.find(x => x.startsWith('share='))?.slice(6) ?? (disk ? 2 : 1 / 3));
const word = words.find(x => !['addresses', 'disk', 'compressed'].includes(x) && !x.startsWith('share=')) ?? '';

// `t` has the rows, sorted by time; `u` a tenth of them with the same columns and others; `w` a row for each key.
const bytes = 40, rows = Math.floor((limit - (addresses ? 200 : 80)) * share * 1e6 / bytes), keys = Math.ceil(rows / 10);
const load = `n:${rows};m:${keys};t:([]time:asc n?0D24;s:n?10000?\`8;k:n?"i"$m;a:@[n?1000;til 10;:;0N];f:n?100f);
u:([]time:asc m?0D24;s:m?t[\`s]til 1000;k:m?"i"$m;b:m?1000);w:([k:"i"$til m]c:m?100f);`;

const questions = `
aj[\`s\`time;t;u]
aj0[\`k\`time;t;u]
ej[\`k;t;u]
ej[\`s;t;u]
t uj u
(0!u)uj t
(\`k\`time xkey t)uj\`k\`time xkey u
t lj w
t ij w
t pj w
t lj \`k xkey t
wj[(-1000 1000)+\\:t\`time;\`s\`time;t;(u;(max;\`b);(avg;\`b))]
wj1[(-1000 1000)+\\:t\`time;\`s\`time;t;(u;(med;\`b))]
\`k xasc t
\`s\`a xdesc t
\`time xdesc t
\`f xasc t
iasc t\`f
asc t\`s
distinct t
distinct t\`f
select distinct s,k,a from t
group t\`k
group t\`f
\`k xgroup t
ungroup \`k xgroup t
select a,f by k from t
select by s,k from t
select sum f by s,k,a from t
select from t where a>10
select from t where s=first s
update g:f*a from t
update sums f by k from t
update g:f-avg f by s from t
delete a from t
exec k!f from t
raze(t;t;t)
t,t
t,:t
\`t insert t
\`t upsert t neg[m]?n
flip flip t
flip value flip t
value each t
{x}each t
reverse t
rotate[3]t
t neg[n]?n
csv 0:t
csv 0:select f from t
\`:t.csv 0:csv 0:t
("NSIJF";enlist csv)0:\`:t.csv
read0\`:t.csv
read1\`:t.csv
.j.j t
.j.k .j.j t
-8!t
-9!-8!t
-22!t
\`:t set t
get\`:t
\`:s/ set .Q.en[\`:.]t
select from get\`:s/
\`:s/ upsert .Q.en[\`:.]t
\`:t.parquet set t
\`:t.json set t
get\`:t.json
.Q.s t
string t\`f
string t\`s
\`$string t\`k
"j"$string t\`k
" "sv string t\`k
" "vs raze string t\`k
-3!t\`f
.Q.f[2]each t\`f
{x+1}each t\`a
t\`a cross til 10
t cross select b from u
til[100000]*/:\\:til 100000
(n*100)#0
(n*100)?100f
til n*1000
10 xprev t\`f
differ t\`f
sums t\`f
fills t\`a
mavg[1000]t\`f
deltas t\`a
1_t\`f
cut[3]t\`f
(n div 3;3)#t\`f
4 xrank t\`f
rank t\`f
t except 100#t
t inter t
t union t
(t\`f)?t\`f
(t\`f)in reverse t\`f
t~reverse reverse t
md5 -8!t
\`u#t\`f
\`g#t\`f
\`p#asc t\`k
(n?\`8)
asc n?\`8
distinct n?\`8
\`s#t
update\`g#k from t
parse" "sv string t\`k
value"(",(";"sv string t\`k),")"
x:t;x[\`f]:1f;x
{x,y}/[100#enlist t\`f]
{x,x}/[30;t\`f]
`.trim().split('\n').filter(x => x.match(word));

const folder = mkdtempSync(tmpdir() + '/vorlen-');
process.chdir(folder);
const group = addresses ? null
    : `/sys/fs/cgroup/memory${readFileSync('/proc/self/cgroup', 'latin1').match(/:memory:(.*)/)[1]}/vorlen_bench_${process.pid}`;
if (group) {
    mkdirSync(group);
    writeFileSync(`${group}/memory.limit_in_bytes`, String(limit * 2 ** 20));
}

// A session within the limit; `ask` answers with its line, or with how the process ended.
let side;
function start(limited = true) {
    const confine = !limited ? '' : group ? `echo $$ > ${group}/cgroup.procs;` : `ulimit -v ${limit * 1024};`;
    const child = spawn('sh', ['-c', `${confine} exec ${root}build/release/vorlen -q -s ${threads - 1}`], { stdio: ['pipe', 'pipe', 'pipe'] });
    let ended, said = '', asked = 0, spoke;
    child.stderr.on('data', text => (said += text, spoke ??= Date.now()));
    child.stdout.on('data', () => spoke ??= Date.now());
    const answers = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
    const closed = new Promise(resolve => child.on('close', (status, signal) => resolve(ended = `${signal ?? status} ${said.trim()}`)));
    child.stdin.on('error', () => { });
    return {
        pid: child.pid, over: () => ended,
        kill: () => child.kill('SIGKILL'),
        // Answers with the seconds until the next word. A session that ends then has to give back its pages and files yet.
        interrupt: () => {
            const sent = Date.now();
            spoke = undefined;
            child.kill('SIGINT');
            return () => ((spoke ?? Date.now()) - sent) / 1000;
        },
        // An interrupt may come so late that it stops the line before its answer is written, or one of the marks behind it.
        async ask(line) {
            const mark = `asked ${++asked}`;
            child.stdin.write(`${line}\n-1"${mark}";\n-1"${mark}";\n`);
            for (let answer = 'stop'; ;) {
                const { value, done } = await answers.next();
                if (done) return `ENDED ${await closed}`;
                if (value === mark) return answer;
                if (!value.startsWith('asked ')) answer = value;
            }
        },
        end: async () => (child.stdin.end(), await closed),
    };
}

const helpers = `ask:{r::0;r::value x;"answered"};check:{[]-3!(count t;cols t;sum t\`a;sum t\`k;last t;count u;sum u\`b;count w)};
tell:{-1@[x;y;{$[10h=type x;x;"?"]}];};r:0;mend:{[]};`;
async function open() {
    const one = start();
    const made = disk ? 't:get`:db/t/;u:get`:db/u/;w:1!get`:db/w/;n:count t;m:count w;' : load;
    const answer = await one.ask((made + helpers).replace(/\n/g, '') + '-1"ready";');
    one.whole = await one.ask('tell[check;::]');
    for (const said of [answer, one.whole]) if (said.startsWith('ENDED')) throw new Error(`no session: ${said}`);
    one.had = await rest(one);
    return one;
}
const status = (pid, name) => Number((readFileSync(`/proc/${pid}/status`, 'latin1').match(`${name}:\\s*(\\d+)`) ?? [0, 0])[1]) / 1024;
// Without symbols, which stay for ever: some 70 bytes each.
async function rest(one) {
    const symbols = await one.ask('r:0;x:0;.Q.gc[];-1 string .Q.w[]`syms;');
    return status(one.pid, 'RssAnon') - symbols * 70 / 2 ** 20;
}
const seconds = from => (Date.now() - from) / 1000;
function cores(pid) {
    try { return readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ')[1].split(' ').slice(11, 13).reduce((a, x) => a + x / 100, 0); }
    catch { return NaN; }
}

const patience = 2, forgotten = 30; // seconds
async function question(text) {
    const quoted = JSON.stringify(text), line = `tell[ask;${quoted}]`;
    const notes = [];
    const from = Date.now(), before = cores(side.pid);
    let most = 0;
    const look = setInterval(() => {
        try { most = Math.max(most, status(side.pid, 'RssAnon')); } catch { }
        if (seconds(from) > 4 * forgotten) side.kill();
    }, 5);
    const outcome = await side.ask(line), time = seconds(from), worked = cores(side.pid) - before;
    clearInterval(look);
    if (outcome !== 'answered' && time > patience) notes.push('REFUSED LATE');
    if (time > forgotten) notes.push('SILENT');
    const next = async () => {
        const over = side.over() !== undefined;
        if (over) side = await open();
        return over;
    };
    if (outcome.startsWith('ENDED')) notes.push('DIED');
    if (!await next()) {
        const more = await rest(side) - side.had;
        if (more > 20) notes.push(`KEPT ${more.toFixed(0)} MB`);
        const whole = await side.ask('tell[check;::]');
        if (whole !== side.whole) notes.push(outcome === 'answered' && text.match(/^t,:|^`t /) ? 'changed' : `CHANGED ${whole}`);
        if (whole !== side.whole || more > 20) {
            await side.end();
            side = await open();
        }
    }
    let heard = '';
    if (time > 0.25 && !outcome.startsWith('ENDED')) {
        for (const part of [0.2, 0.5, 0.8]) {
            let waited, done = false;
            const timer = setTimeout(() => { if (!done) waited = side.interrupt(); }, part * time * 1000);
            const answer = await side.ask(line);
            done = true;
            clearTimeout(timer);
            if (waited) {
                const after = waited();
                heard += ` ${after.toFixed(2)}`;
                if (after > 0.5) notes.push('DEAF');
            }
            if (answer.startsWith('ENDED') && !answer.startsWith("ENDED SIGINT 'stop")) notes.push(`DIED OF CTRL-C ${answer}`);
            await next();
            if (await side.ask('tell[check;::]') !== side.whole) await side.end(), side = await open();
        }
    }
    console.log(`${text.slice(0, 50).padEnd(50)} ${time.toFixed(2).padStart(7)} s ${worked.toFixed(1).padStart(5)} ${most.toFixed(0).padStart(6)} MB  ` +
        `${outcome.slice(0, 60).padEnd(10)}${heard && `  stops in${heard}`}${notes.map(x => '  ' + x).join('')}`);
}

try {
    if (disk) {
        const maker = start(false);
        const put = ['t', 'u', 'w'].map(x => `\`:db/${x}/ set .Q.en[\`:db]0!${x};`).join('');
        const answer = await maker.ask((load + (compressed ? '.z.zd:17 2 6;' : '') + put).replace(/\n/g, '') + '-1"made";');
        if (answer !== 'made') throw new Error(answer);
        await maker.end();
    }
    side = await open();
    console.log(`\n${limit} MB of ${addresses ? 'addresses' : 'memory'}, ${threads} threads, ${rows / 1e6} million rows` +
        `${compressed ? ', compressed' : disk ? ', on the disk' : ''}; the session has ${side.had.toFixed(0)} MB`);
    for (const text of questions) await question(text);
    await side.end();
} finally {
    side?.kill();
    process.chdir(root);
    rmSync(folder, { recursive: true });
    if (group) setTimeout(() => rmdirSync(group), 300);
}
