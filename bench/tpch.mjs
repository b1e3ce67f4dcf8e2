// The 22 queries of TPC-H against DuckDB on the same data, in turn, with 1 and with 8 threads:
//   tools/build release vorlen && node bench/tpch.mjs [SCALE] [q1 q2 ...]
// Scale 1 has 6 million order lines. Every answer is compared with DuckDB's. At last, the memory of each process.
import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { best, connect, report, root } from './duckdb.mjs';

const scale = Number(process.argv.slice(2).find(Number) ?? 1), chosen = process.argv.slice(2).filter(x => !Number(x));
const folder = `${root}build/tpch/${scale}`, program = root + 'build/release/vorlen';
if (!existsSync(folder + '/lineitem.csv')) { // the last one
    mkdirSync(folder, { recursive: true });
    execFileSync(program, [root + 'bench/tpch_data.q', '-q', folder, scale],
        { stdio: ['ignore', 'inherit', 'inherit'] });
}

const database = await connect();
const tables = {
    region: 'r_regionkey bigint, r_name symbol, r_comment varchar',
    nation: 'n_nationkey bigint, n_name symbol, n_regionkey bigint, n_comment varchar',
    supplier: `s_suppkey bigint, s_name varchar, s_address varchar, s_nationkey bigint, s_phone varchar, s_acctbal double,
        s_comment varchar`,
    part: `p_partkey bigint, p_name varchar, p_mfgr symbol, p_brand symbol, p_type symbol, p_size bigint, p_container symbol,
        p_retailprice double, p_comment varchar`,
    partsupp: 'ps_partkey bigint, ps_suppkey bigint, ps_availqty bigint, ps_supplycost double, ps_comment varchar',
    customer: `c_custkey bigint, c_name varchar, c_address varchar, c_nationkey bigint, c_phone varchar, c_acctbal double,
        c_mktsegment symbol, c_comment varchar`,
    orders: `o_orderkey bigint, o_custkey bigint, o_orderstatus symbol, o_totalprice double, o_orderdate date,
        o_orderpriority symbol, o_clerk varchar, o_shippriority bigint, o_comment varchar`,
    lineitem: `l_orderkey bigint, l_partkey bigint, l_suppkey bigint, l_linenumber bigint, l_quantity double,
        l_extendedprice double, l_discount double, l_tax double, l_returnflag symbol, l_linestatus symbol, l_shipdate date,
        l_commitdate date, l_receiptdate date, l_shipinstruct symbol, l_shipmode symbol, l_comment varchar`,
};
for (const [name, columns] of Object.entries(tables)) {
    const types = columns.split(',').map(column => column.trim().split(' '));
    const as_text = types.map(([column, type]) => `'${column}':'${type.replace('symbol', 'varchar')}'`);
    await database.run(`create table ${name} as from read_csv('${folder}/${name}.csv', delim='|', header=true, quote='',
        escape='', columns={${as_text}})`);
    for (const [column] of types.filter(([, type]) => type === 'symbol')) {
        await database.run(`create type ${column}s as enum (select distinct ${column} from ${name} order by 1)`);
        await database.run(`alter table ${name} alter ${column} type ${column}s`);
    }
}
await database.run(`set variable scale=${scale}`);
const queries = readFileSync(root + 'bench/tpch.sql', 'utf8').split(/;\s*/).slice(0, 22);

// Floats need not agree in their last digits.
function agrees(ours, theirs) {
    const same = (a, b) => a === b || Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(b));
    return ours.length === theirs.length && ours.every((line, row) => {
        const cells = line.split('|');
        return cells.length === theirs[row].length && cells.every((cell, k) => same(cell, String(theirs[row][k] ?? '')));
    });
}

// Gigabytes that a process holds, and that it held at most since it was last asked.
function memory(pid) {
    const status = readFileSync(`/proc/${pid}/status`, 'utf8');
    writeFileSync(`/proc/${pid}/clear_refs`, '5');
    return ['VmRSS', 'VmHWM'].map(field => Number(status.match(field + String.raw`:\s*(\d+)`)[1]) / 1e6);
}

for (const threads of [1, 8]) {
    const vorlen = spawn(program, [root + 'bench/tpch.q', '-q', '-s', threads - 1, folder, scale],
        { stdio: ['pipe', 'pipe', 'inherit'] });
    const printed = createInterface({ input: vorlen.stdout })[Symbol.asyncIterator]();
    const ask = async line => { // typed at the prompt, for the lines that it prints
        vorlen.stdin.write(`${line}\n-1"ready";\n`);
        const lines = [];
        for (let next; !(next = await printed.next()).done && next.value !== 'ready';) lines.push(next.value);
        return lines;
    };
    await ask('');
    const held = [vorlen.pid, process.pid].map(pid => memory(pid)[0]);
    await database.run(`set threads=${threads}`);
    console.log(`\n${threads} thread${threads > 1 ? 's' : ''}`);
    const ratios = [];
    for (const [k, sql] of queries.entries()) {
        const name = `q${k + 1}`;
        if (chosen.length && !chosen.includes(name)) continue;
        const answer = await ask(`-1@1_"|"0:0!${name}[];`);
        const rows = (await database.runAndReadAll(sql)).getRowsJson();
        if (!agrees(answer, rows))
            console.log(`${name} DIFFERS: ${answer.length} rows, first ${answer[0]}; DuckDB ${rows.length}, ${rows[0]}`);
        let ours = Infinity, theirs = Infinity;
        for (let i = 0; i < 5; ++i) {
            ours = Math.min(ours, Number(await ask(`-1 string milliseconds ${name};`)));
            theirs = Math.min(theirs, await best(database, sql, 1));
        }
        report(name, ours, theirs);
        ratios.push(theirs / ours);
    }
    const mean = Math.exp(ratios.reduce((sum, x) => sum + Math.log(x), 0) / ratios.length);
    console.log(`${mean.toFixed(2)} times as fast on average, ahead in ${ratios.filter(x => x > 1).length} of ${ratios.length}`);
    const most = [vorlen.pid, process.pid].map(pid => memory(pid)[1]);
    console.log(`${held[0].toFixed(2)} GB for the tables, ${most[0].toFixed(2)} GB at most; ` +
        `DuckDB ${held[1].toFixed(2)} GB, ${most[1].toFixed(2)} GB at most`);
    vorlen.stdin.end();
}
process.exit(0);
