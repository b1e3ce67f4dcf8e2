// Queries against DuckDB on the same data, with the same number of threads, in turn:
//   tools/build release bench_queries && node bench/queries.mjs [MILLION ROWS...] [threads=N] [WORD]
// With a word, only the queries whose names match it, as a regular expression: 'where|sum of' are conditions and sums.
// With one thread, what a plain loop over the same columns takes stands beside them where there is one.
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { best, connect, report, root } from './duckdb.mjs';

const by = (q, sql) => [`select sum v,avg v,max v by ${q} from t`, `select ${sql}, sum(v), avg(v), max(v) from t group by ${sql}`];
const values = n => Array.from({ length: n }, (_, i) => i * 331);
const count = (q, sql) => [`exec count i from t where ${q}`, `select count(*) from t where ${sql}`];
const sum = (name, x, condition = '') => Object.fromEntries([['', ''], [' by symbol', 's100']].map(([by, key]) =>
    [`sum ${name}${condition && ', filtered'}${by}`,
        [`select sum ${x} ${key && 'by ' + key} from t ${condition && 'where v>500000'}`,
            `select ${key && key + ','} sum(${x.replace('*1+', '*(1+')}${x.includes('*1+') ? ')' : ''}) from t ${condition && 'where v>500000'} ${key && 'group by ' + key}`]]));
const forty = f => Array.from({ length: 40 }, f).join();
const queries = {
    'where one column > another': count('v>w', 'v>w'),
    'where a product': count('(k100*w)>5000000', 'k100*w>5000000'),
    'where one or another': count('(k100=3)|v>500000', 'k100=3 or v>500000'),
    'where neither': count('not s100=`s1,not v>500000', "s100<>'s1' and not v>500000"),
    'where like': count('s10k like "s1*"', "s10k::varchar like 's1%'"),
    ...Object.fromEntries([3, 30, 3000].map(n =>
        [`where in ${n} values`, count(`v in ${values(n).join(' ')}`, `v in (${values(n).join(',')})`)])),
    ...sum('of a product', 'v*w'),
    ...sum('of three factors', 'v*(1-w)*1+w'),
    ...sum('of a product', 'v*w', true),
    ...sum('of three factors', 'v*(1-w)*1+w', true),
    'a computed column': ['select x:v*(1-w)*1+w from t', 'select v*(1-w)*(1+w) x from t'],
    'a computed column, filtered': ['select x:v*(1-w)*1+w from t where v>500000', 'select v*(1-w)*(1+w) x from t where v>500000'],
    'first ten, filtered': ['select[10;>v] from t where w>62500', 'select * from t where w>62500 order by v desc limit 10'],
    'first ten by two columns': ['10#`k100`w xdesc select from t where v>500000', 'select * from t where v>500000 order by k100 desc, w desc limit 10'],
    'first ten by a symbol': ['select[10;<s10k] from t', 'select * from t order by s10k::varchar limit 10'],
    'filter on two columns, rows': ['select from t where v<100000,w>62500', 'select * from t where v<100000 and w>62500'],
    'filter on two columns, sum': ['select sum v from t where v<100000,w>62500', 'select sum(v) from t where v<100000 and w>62500'],
    'sum avg max by int, 100': by('k100', 'k100'),
    'sum avg max by int, 10k': by('k10k', 'k10k'),
    'sum avg max by int, 10m': by('k10m', 'k10m'),
    'sum avg max by symbol, 100': by('s100', 's100'),
    'sum avg max by symbol, 10k': by('s10k', 's10k'),
    'sum avg max by two keys, 100': by('s100,k:k100', 's100, k100'),
    'sum avg max by two keys, 10k': by('s10k,k:k100', 's10k, k100'),
    'sum avg max by two keys, 10m': by('s10k,k:k10m', 's10k, k10m'),
    'sum of floats by symbol, 100': ['select sum w by s100 from t', 'select s100, sum(w) from t group by s100'],
    'weighted mean by symbol, 10k': ['select v wavg w by s10k from t', 'select s10k, sum(v * w) / sum(v) from t group by s10k'],
    'largest less smallest by int, 10k': ['select (max v)-min v by k10k from t', 'select k10k, max(v) - min(v) from t group by k10k'],
    'median by int, 100': ['select med v by k100 from t', 'select k100, median(v) from t group by k100'],
    'median by int, 10k': ['select med v by k10k from t', 'select k10k, median(v) from t group by k10k'],
    'largest two by int, 100': ['select 2#desc v by k100 from t', 'select k100, max(v, 2) from t group by k100'],
    'largest two by int, 10k': ['select 2#desc v by k10k from t', 'select k10k, max(v, 2) from t group by k10k'],
    'largest two by int, 10m': ['select 2 sublist desc v by k10m from t', 'select k10m, max(v, 2) from t group by k10m'],
    'distinct values by int, 100': ['select count distinct k10k by k100 from t', 'select k100, count(distinct k10k) from t group by k100'],
    'distinct values by int, 10k': ['select count distinct v by k10k from t', 'select k10k, count(distinct v) from t group by k10k'],
    'time range on a sorted column': ['select from t where tm within 2000.01.01D00:10 2000.01.01D00:20',
        "select * from t where tm between '2000-01-01 00:10' and '2000-01-01 00:20'"],
    'rows of one symbol, grouped': ['select from u where s10k=`s77', "select * from t where s10k='s77'"],
    'rows of one symbol': ['select from t where s10k=`s77', "select * from t where s10k='s77'"],
    'sum by two wide keys': ['select sum k100 by v,w from t', 'select v, w, sum(k100) from t group by v, w'],
    'sum by two wide keys, filtered': ['select sum k100 by v,w from t where k100=7', 'select v, w, sum(k100) from t where k100=7 group by v, w'],
    'sum by keys that follow': ['select sum v by k10m,m:k10m div 60,h:k10m div 3600 from t', 'select k10m, k10m//60 m, k10m//3600 h, sum(v) from t group by k10m, m, h'],
    'forty sums': [`select ${forty((x, i) => `x${i}:sum v+${i}`)} from t`, `select ${forty((x, i) => `sum(v+${i}) x${i}`)} from t`],
    'first ten by one of a million symbols': ['select[10;<s1m] from t', 'select * from t order by s1m::varchar limit 10'],
    'square of floats': ['select x:w*w from t', 'select w*w x from t'],
    'where like, among few': ['exec count i from t where k100<30,text like "*123*"', "select count(*) from t where k100<30 and text like '%123%'"],
    'texts joined': ['select x:(text,\\:"-x") from t', "select text||'-x' x from t"],
    'pivot': ['exec(distinct t`s100)#s100!w by k:k10k from t',
        `select k10k, ${Array.from({ length: 100 }, (_, i) => `first(w) filter (where s100='s${i}') s${i}`)} from t group by k10k`],
    'sum by text': ['select sum v by text from t', 'select text, sum(v) from t group by text'],
    'deviation and correlation by symbol': ['select dev v,cor[v;w]by s100 from t', 'select s100, stddev_pop(v), corr(v, w) from t group by s100'],
    'own function by symbol': ['select vwap[v;w]by s10k from t', 'select s10k, sum(v * w) / sum(v) from t group by s10k'],
    // What people ask for every day
    'deviation by symbol': ['select dev v by s100 from t', 'select s100, stddev_pop(v) from t group by s100'],
    'variance by two symbols': ['select var w by s100,s10k from t', 'select s100, s10k, var_pop(w) from t group by s100, s10k'],
    'sum by minute': ['select sum v by 0D00:01 xbar tm from t', "select time_bucket(interval '1 minute', tm) b, sum(v) from t group by b"],
    'sum by hour of the day': ['select sum v by tm.hh from t', 'select hour(tm) h, sum(v) from t group by h'],
    'count by day': ['select count i by `date$tm from t', 'select tm::date d, count(*) from t group by d'],
    'candles by symbol and minute': ['select o:first w,h:max w,l:min w,c:last w by s100,0D00:05 xbar tm from t',
        "select s100, time_bucket(interval '5 minutes', tm) b, first(w), max(w), min(w), last(w) from t group by s100, b"],
    'weighted mean by symbol and minute': ['select v wavg w by s100,0D00:05 xbar tm from t',
        "select s100, time_bucket(interval '5 minutes', tm) b, sum(v*w)/sum(v) from t group by s100, b"],
    'first and last by symbol': ['select first v,last v by s10k from t', 'select s10k, first(v), last(v) from t group by s10k'],
    'last row by symbol': ['select by s10k from t', `select s10k, ${['k100', 'k10k', 'k10m', 's100', 's1m', 'text', 'n', 'v', 'w', 'tm', 'd365', 'gaps'].map(x => `last(${x}) ${x}`)} from t group by s10k`],
    'largest three rows of each group': ['select s100,v from t where 3>(rank;neg v)fby s100', 'select s100, v from t qualify row_number() over (partition by s100 order by v desc)<=3'],
    'rows with the largest of their group': ['select s10k,v from t where v=(max;v)fby s10k', 'select s10k, v from t qualify v=max(v) over (partition by s10k)'],
    'time of the largest by symbol': ['select tm w?max w by s100 from t', 'select s100, arg_max(tm, w) from t group by s100'],
    'running total by symbol': ['select s100,v,c:(sums;v)fby s100 from t', 'select s100, v, sum(v) over (partition by s100 order by rowid) from t'],
    'running total by symbol, updated': ['update c:sums v by s100 from select s100,v from t', 'select s100, v, sum(v) over (partition by s100 order by rowid) from t'],
    'previous by symbol': ['update p:prev v by s10k from select s10k,v from t', 'select s10k, v, lag(v) over (partition by s10k order by rowid) from t'],
    'next by symbol': ['update p:next v by s10k from select s10k,v from t', 'select s10k, v, lead(v) over (partition by s10k order by rowid) from t'],
    'differences by symbol': ['update d:deltas w by s10k from select s10k,w from t', 'select s10k, w, w-lag(w) over (partition by s10k order by rowid) from t'],
    'moving mean by symbol': ['update m:5 mavg w by s100 from select s100,w from t', 'select s100, w, avg(w) over (partition by s100 order by rowid rows 4 preceding) from t'],
    'differences by symbol, as lists': ['select deltas v by s100 from t',
        'select s100, list(d order by r) from (select s100, rowid r, v-lag(v, 1, 0) over (partition by s100 order by rowid) d from t) group by s100'],
    'moving mean of 20 by symbol, of many': ['update m:20 mavg w by s10k from select s10k,w from t', 'select s10k, w, avg(w) over (partition by s10k order by rowid rows 19 preceding) from t'],
    'difference from the mean by symbol': ['update d:w-avg w by s10k from select s10k,w from t', 'select s10k, w, w-avg(w) over (partition by s10k) from t'],
    'share of the total': ['select s:v%sum v from t', 'select v/sum(v) over () from t'],
    'share of the group': ['update s:v%sum v by s100 from select s100,v from t', 'select s100, v, v/sum(v) over (partition by s100) from t'],
    'moving mean': ['select m:20 mavg w from t', 'select avg(w) over (order by rowid rows 19 preceding) from t'],
    'moving sum': ['select m:20 msum v from t', 'select sum(v) over (order by rowid rows 19 preceding) from t'],
    'moving maximum': ['select m:20 mmax v from t', 'select max(v) over (order by rowid rows 19 preceding) from t'],
    'moving deviation': ['select m:20 mdev w from t', 'select stddev_pop(w) over (order by rowid rows 19 preceding) from t'],
    'running total': ['select c:sums v from t', 'select sum(v) over (order by rowid) from t'],
    'running total of floats': ['select c:sums w from t', 'select sum(w) over (order by rowid) from t'],
    'running maximum': ['select c:maxs v from t', 'select max(v) over (order by rowid) from t'],
    'differences': ['select d:deltas v from t', 'select v-lag(v) over (order by rowid) from t'],
    'ratios': ['select d:ratios w from t', 'select w/lag(w) over (order by rowid) from t'],
    'number of changes': ['select sum differ s100 from t', 'select sum((s is distinct from p)::int) from (select s100 s, lag(s100) over (order by rowid) p from t)'],
    'distinct pairs': ['distinct select k100,s100 from t', 'select distinct k100, s100 from t'],
    'distinct pairs of many': ['distinct select s10k,k10k from t', 'select distinct s10k, k10k from t'],
    'distinct values': ['select distinct v from t', 'select distinct v from t'],
    'number of distinct values': ['select count distinct v from t', 'select count(distinct v) from t'],
    'number of distinct texts': ['select count distinct text from t', 'select count(distinct text) from t'],
    'percentile by symbol': ['select p:(asc w)"j"$.95*count w by s100 from t', 'select s100, quantile_disc(w, .95) from t group by s100'],
    'percentile': ['select p:(asc w)"j"$.95*count w from t', 'select quantile_disc(w, .95) from t'],
    'histogram': ['select count i by 1000 xbar v from t', 'select v//1000*1000 b, count(*) from t group by b'],
    'histogram of floats': ['select count i by 1000 xbar w from t', 'select floor(w/1000)*1000 b, count(*) from t group by b'],
    'ten equal parts': ['select avg v by 10 xrank w from t', 'select x, avg(v) from (select v, ntile(10) over (order by w) x from t) group by x'],
    'buckets of one\'s own': ['select count i by 0 10 100 1000 10000 100000 bin v from t', 'select case when v<10 then 0 when v<100 then 1 when v<1000 then 2 when v<10000 then 3 when v<100000 then 4 else 5 end b, count(*) from t group by b'],
    'rank': ['select r:rank v from t', 'select row_number() over (order by v) from t'],
    'sort by two columns': ['`s100`v xasc select s100,v,w from t', 'select s100, v, w from t order by s100, v'],
    'sort, descending': ['`w xdesc select v,w from t', 'select v, w from t order by w desc'],
    'sort of longs': ['select asc v from t', 'select v from t order by v'],
    'sort by text': ['`text xasc select text,v from t', 'select text, v from t order by text'],
    'in a subquery': ['select v,w from t where s10k in exec s10k from t where k100=3,v<50000', 'select v, w from t where s10k in (select s10k from t where k100=3 and v<50000)'],
    'not in a subquery': ['select v,w from t where not v in exec v from t where k100=3', 'select v, w from t where v not in (select v from t where k100=3)'],
    'symbols by case': ['select x:?[v>500000;`hi;`lo] from t', "select case when v>500000 then 'hi' else 'lo' end x from t"],
    'count by case': ['select count i by b:?[v>500000;`hi;?[v>100000;`mid;`lo]] from t', "select case when v>500000 then 'hi' when v>100000 then 'mid' else 'lo' end x, count(*) from t group by x"],
    'conditional sums': ['select a:sum v*k100=3,b:sum v*k100<50 by s10k from t', 'select s10k, sum(v) filter (where k100=3), sum(v) filter (where k100<50) from t group by s10k'],
    'conditional sums by case': ['select a:sum ?[k100=3;v;0],n:sum w>5e4 by s10k from t', 'select s10k, sum(case when k100=3 then v else 0 end), sum((w>5e4)::int) from t group by s10k'],
    'best of the sums': ['10#`v xdesc select sum v by s10k from t', 'select s10k, sum(v) v from t group by s10k order by v desc limit 10'],
    'groups with a large sum': ['select from(select sum v by s10k from t)where v>100000000', 'select s10k, sum(v) v from t group by s10k having sum(v)>100000000'],
    'nulls filled with a value': ['select x:0^n from t', 'select coalesce(n, 0) x from t'],
    'nulls filled from before': ['select x:fills n from t', 'select last_value(n ignore nulls) over (order by rowid) x from t'],
    'rows without nulls': ['select n,v from t where not null n', 'select n, v from t where n is not null'],
    'mean by a key with nulls': ['select avg v by n from t', 'select n, avg(v) from t group by n'],
    'count of nulls by symbol': ['select sum null n by s100 from t', 'select s100, sum((n is null)::int) from t group by s100'],
    'union': ['(exec v from t where k100<50)union exec v from t where k100>40', 'select v from t where k100<50 union select v from t where k100>40'],
    'except': ['(exec v from t where k100<50)except exec v from t where k100>40', 'select distinct v from t where k100<50 and v not in (select v from t where k100>40)'],
    'intersection': ['(exec v from t where k100<50)inter exec v from t where k100>40', 'select v from t where k100<50 and v in (select v from t where k100>40)'],
    'two tables, one below the other': ['(select v,w from t where k100<50),select v,w from t where k100>40', 'select v, w from t where k100<50 union all select v, w from t where k100>40'],
    'last value before': ['aj[`s100`tm;select s100,tm,v from t;select s100,tm,w from t where k100<5]', 'select a.s100, a.tm, a.v, b.w from t a asof left join (select s100, tm, w from t where k100<5) b on a.s100=b.s100 and a.tm>=b.tm'],
    'joined with its groups': ['(select s10k,v from t)lj select m:avg v by s10k from t', 'select a.s10k, v, m from t a left join (select s10k, avg(v) m from t group by s10k) b using (s10k)'],
    'upper case': ['select x:upper text from t', 'select upper(text) x from t'],
    'length of texts': ['select x:count each text from t', 'select length(text) x from t'],
    'replaced in texts': ['select x:ssr[;"12";"-"]each text from t', "select replace(text, '12', '-') x from t"],
    'split texts': ['select x:"1"vs/:text from t', "select string_split(text, '1') x from t"],
    'first part of texts': ['select x:first each"1"vs/:text from t', "select split_part(text, '1', 1) x from t"],
    'first characters': ['select x:3#\'text from t', 'select text[:3] x from t'],
    'texts like': ['select text from t where text like "12*"', "select text from t where text like '12%'"],
    'numbers from texts': ['select x:"J"$text from t', 'select text::bigint x from t'],
    'texts from numbers': ['select x:string v from t', 'select v::varchar x from t'],
    'symbols from texts': ['select x:`$text from t', 'select text::texts x from t'],
    'texts of two columns': ['select x:(text,\'string s100) from t', 'select text||s100 x from t'],
    'texts of two columns with a comma': ['select x:","sv/:flip(text;string k100) from t', "select text||','||k100 x from t"],
    'one long text': ['select x:enlist raze text from t', "select string_agg(text, '') x from t"],
    'one long text with commas': ['select x:enlist","sv text from t', "select string_agg(text, ',') x from t"],
    'greatest text by symbol': ['select last asc text by s100 from t', 'select s100, max(text) from t group by s100'],
    'rows of each value': ['group t`k10k', 'select k10k, list(rowid) from t group by k10k'],
    'values of each symbol': ['select v by s10k from t', 'select s10k, list(v) from t group by s10k'],
    'pivot of sorted symbols': ['exec(asc distinct t`s100)#s100!w by k:k10k from t',
        `select k10k, ${Array.from({ length: 100 }, (_, i) => `first(w) filter (where s100='s${i}') s${i}`)} from t group by k10k`],
    'count by first letter': ['select count i by c:first each text from t', 'select text[1] c, count(*) from t group by c'],
    'most frequent value': ['select m:first key desc count each group k100 by s100 from t',
        'select s100,mode(k100) from t group by s100'],
    'sum of the largest ten by symbol': ['select s:sum 10 sublist desc v by s100 from t',
        'select s100,list_sum(max(v,10)) from t group by s100'],
    'ten most frequent texts': ['10#`c xdesc select c:count i by text from t',
        'select text,count(*) c from t group by text order by c desc limit 10'],
    'sum by beginning of symbol': ['select sum v by s:`$3#\'string s10k from t',
        'select (s10k::varchar)[:3] s, sum(v) from t group by s'],
    'longest gap by symbol': ['select max tm-prev tm by s10k from t',
        'select s10k,max(g) from (select s10k, tm-lag(tm) over (partition by s10k order by rowid) g from t) group by s10k'],
    'drawdown by symbol': ['select d:max(maxs w)-w by s100 from t',
        'select s100,max(m-w) from (select s100,w,max(w) over (partition by s100 order by rowid) m from t) group by s100'],
    'two lookups in a row': ['select sum v by ma from((select s10k,k100,v from t)lj select ma:max k100 by s10k from t)lj select mb:min v by k100 from t',
        'select ma, sum(v) from t left join (select s10k, max(k100) ma from t group by s10k) a using (s10k) left join (select k100, min(v) mb from t group by k100) b using (k100) group by ma'],
    'busiest minute by symbol': ['select max c by s100 from select c:count i by s100,tm.minute from t',
        "select s100,max(c) from (select s100, date_trunc('minute',tm) m, count(*) c from t group by s100,m) group by s100"],
    'how often each value occurs': ['count each group t`s10k', 'select s10k, count(*) from t group by s10k'],
    // Many groups, many totals, and what has to see all values of a group
    'sum by three keys': ['select sum v by s100,d365,k:k100 mod 7 from t', 'select s100, d365, k100%7 k, sum(v) from t group by s100, d365, k'],
    'seven totals by symbol': ['select n:count i,sum w,a:avg w,l:min w,h:max w,f:first w,e:last w by s10k from t',
        'select s10k, count(*), sum(w), avg(w), min(w), max(w), first(w), last(w) from t group by s10k'],
    'deviation by day': ['select dev w by d365 from t', 'select d365, stddev_pop(w) from t group by d365'],
    'deviation by int, 10k': ['select dev w by k10k from t', 'select k10k, stddev_pop(w) from t group by k10k'],
    'deviation with nulls by symbol': ['select dev gaps by s100 from t', 'select s100, stddev_pop(gaps) from t group by s100'],
    'deviations of three columns': ['select dev v,dev w,dev k10k by s100 from t', 'select s100, stddev_pop(v), stddev_pop(w), stddev_pop(k10k) from t group by s100'],
    'covariance by day': ['select v cov w by d365 from t', 'select d365, covar_pop(v, w) from t group by d365'],
    'correlation by symbol, 10k': ['select v cor w by s10k from t', 'select s10k, corr(v, w) from t group by s10k'],
    'growth by symbol': ['select prd 1+w%1e9 by s100 from t', 'select s100, product(1+w/1e9) from t group by s100'],
    'percentile by int, 10k': ['select p:(asc w)"j"$.95*count w by k10k from t', 'select k10k, quantile_disc(w, .95) from t group by k10k'],
    'distinct symbols by day': ['select count distinct s10k by d365 from t', 'select d365, count(distinct s10k) from t group by d365'],
    'largest sum of each day': ['select max v by d365 from select sum v by d365,s100 from t', 'select d365, max(v) from (select d365, s100, sum(v) v from t group by d365, s100) group by d365'],
    'largest of two keys, updated': ['update m:max v by s10k,d365 from select s10k,d365,v from t', 'select s10k, d365, v, max(v) over (partition by s10k, d365) from t'],
    'values by symbol, as a dictionary': ['exec v by s100 from t', 'select s100, list(v) from t group by s100'],
    // Keys and conditions as they come in reports
    'sum by year and month': ['select sum v by d365.year,m:d365.mm from t', 'select year(d365) y, month(d365) m, sum(v) from t group by y, m'],
    'histogram of floats, many bars': ['select count i by 10 xbar w from t', 'select floor(w/10)*10 b, count(*) from t group by b'],
    'sum by float': ['select sum v by w from t', 'select w, sum(v) from t group by w'],
    'largest step by symbol and day': ['select max deltas v by s100,d365 from t', 'select s100, d365, max(d) from (select s100, d365, v-lag(v, 1, 0) over (partition by s100, d365 order by rowid) d from t) group by s100, d365'],
    'rows that share two keys': ['select v,w from t where 1<(count;i)fby([]k10k;d365)', 'select v, w from t qualify count(*) over (partition by k10k, d365)>1'],
    'visits by symbol': ['select count i by s100,b from update b:sums 0D00:00:00.1<tm-prev tm by s100 from select s100,tm from t',
        "select s100, b, count(*) from (select s100, sum((coalesce(g, interval 0 day)>interval 100 millisecond)::int) over (partition by s100 order by tm) b from (select s100, tm, tm-lag(tm) over (partition by s100 order by tm) g from t)) group by s100, b"],
    'first days and later ones': ['select count distinct k10k by f,d365.mm from update f:min d365.mm by k10k from select k10k,d365 from t',
        'select f, m, count(distinct k10k) from (select k10k, month(d365) m, min(month(d365)) over (partition by k10k) f from t) group by f, m'],
    'numbers within texts by symbol': ['select sum"J"$last each"1"vs/:text by s100 from t', "select s100, sum(nullif(string_split(text, '1')[-1], '')::bigint) from t group by s100"],
    'texts like one of several': ['exec count i from t where any text like/:("*12*";"*34*";"*56*")', "select count(*) from t where text like '%12%' or text like '%34%' or text like '%56%'"],
    // Of texts, joins and whole columns
    'place in texts': ['select x:first each text ss\\:"12" from t', "select instr(text,'12') x from t"],
    'place of a letter in texts': ['select x:text?\\:"1" from t', "select instr(text,'1') x from t"],
    'texts without a letter': ['select x:text except\\:"1" from t', "select replace(text,'1','') x from t"],
    'number of parts of texts': ['select x:count each"1"vs/:text from t', "select len(string_split(text,'1')) x from t"],
    'texts by case': ['select x:?[v>500000;text;string k100]from t', 'select case when v>500000 then text else k100::varchar end x from t'],
    'texts reversed': ['select x:reverse each text from t', 'select reverse(text) x from t'],
    'texts from floats': ['select x:string w from t', 'select w::varchar x from t'],
    'texts from dates': ['select x:string `date$tm from t', 'select tm::date::varchar x from t'],
    'texts from times': ['select x:string tm from t', 'select tm::varchar x from t'],
    'symbols in upper case': ['select x:upper s10k from t', 'select upper(s10k::varchar) x from t'],
    'symbols of two columns': ["select x:`$(string[s100],'string s10k) from t", 'select s100::varchar||s10k::varchar x from t'],
    'texts of each symbol joined': ['select x:","sv text by s10k from t', "select s10k,string_agg(text,',') x from t group by s10k"],
    'distinct texts by symbol': ['select count distinct text by s100 from t', 'select s100,count(distinct text) from t group by s100'],
    'sum by text and symbol': ["select sum v by text,s100 from t", 'select text,s100,sum(v) from t group by text,s100'],
    'parts of times': ['select y:tm.year,m:tm.mm,d:tm.dd from t', 'select year(tm) y,month(tm) m,day(tm) d from t'],
    'joined by three keys': ['(select s10k,k100,k10k,v from t)lj select m:max w by s10k,k100,k10k from t', 'select a.s10k,a.k100,a.k10k,v,m from t a left join (select s10k,k100,k10k,max(w) m from t group by s10k,k100,k10k) b using (s10k,k100,k10k)'],
    'joined by text': ['(select text,v from t)lj select m:max w by text from t', 'select a.text,v,m from t a left join (select text,max(w) m from t group by text) b using (text)'],
    'inner join': ['ej[`k10k;select k10k,v from t;select k10k,w from t where v<5000]', 'select a.k10k,a.v,b.w from t a join (select k10k,w from t where v<5000) b using (k10k)'],
    'largest of the last second': ['{wj[(x[`tm]-0D00:00:01;x`tm);`s100`tm;x;(select s100,tm,w from t;(max;`w))]}select s100,tm,v from t', "select s100,tm,v,max(w) over (partition by s100 order by tm range between interval 1 second preceding and current row) w from t"],
    'sort down and up': ['`s100 xdesc`v xasc select s100,v,w from t', 'select s100,v,w from t order by s100 desc,v'],
    'distinct rows of three columns': ['distinct select s100,k10k,v from t', 'select distinct s100,k10k,v from t'],
    'rows of one table and not of another': ['(select s10k,v from t where k100<50)except select s10k,v from t where k100>40', 'select s10k,v from t where k100<50 except select s10k,v from t where k100>40'],
    'rank by symbol': ['update x:rank v by s100 from select s100,v from t', 'select s100,v,row_number() over (partition by s100 order by v) x from t'],
    'lists by symbol, as rows again': ['ungroup select v by s10k from t', 'select s10k,unnest(v) v from (select s10k,list(v) v from t group by s10k)'],
    'sample of a tenth': ['{(count[x]div 10)?x}select k100,v,w from t', 'select k100,v,w from t using sample 10%'],
    'random numbers': ['select x:(count i)?1000000 from t', 'select (random()*1000000)::bigint x from t'],
    'texts in a long list': ['select text from t where text in exec distinct text from t where k100=3', 'select text from t where text in (select distinct text from t where k100=3)'],
    'digits': ['select x:10 vs v from t', 'select v%10 a,v//10%10 b,v//100%10 c,v//1000%10 d,v//10000%10 e,v//100000%10 f,v//1000000 g from t'],
    'greatest text': ['select last asc text from t', 'select max(text) from t'],
    'one symbol < another': ['select x:s100<s10k from t', 'select s100::varchar<s10k::varchar x from t'],
    'texts by number': ['select x:(string til 100)k100 from t', "select (select list(i::varchar) from range(100) r(i))[k100+1] x from t"],
    'values from a dictionary': ['select x:(exec s10k!v from t where k100<5)s10k from t', 'select m x from t left join (select s10k,any_value(v) m from t where k100<5 group by s10k) using (s10k)'],
    // By functions of one's own, item by item or group by group
    'letter within texts, by function': ['select x:{any x="7"}each text from t', "select contains(text,'7') x from t"],
    'letters kept, by function': ['select x:{x where x in"1234"}each text from t', "select regexp_replace(text,'[^1-4]','','g') x from t"],
    'part of texts, by function': ['select x:{("1"vs x)1}each text from t', "select split_part(text,'1',2) x from t"],
    'symbols by case, by function': ['select x:{$[x>500000;`hi;`lo]}each v from t', "select case when v>500000 then 'hi' else 'lo' end x from t"],
    'texts of two columns, by function': ['select x:{"|"sv(x;y)}\'[text;string s100] from t', "select text||'|'||s100 x from t"],
    'above the mean of the symbol, by function': ['select v from t where({x>avg x};v)fby s100', 'select v from t qualify v>avg(v) over (partition by s100)'],
    'second largest by symbol, by function': ['select{(desc x)1}v by s100 from t', 'select s100, max(v, 2)[2] from t group by s100'],
    'two decimals': ['select x:.Q.f[2]each w from t', "select printf('%.2f', w) x from t"],
    'texts of digits': ['exec count i from t where all each text in\\:.Q.n', "select count(*) from t where regexp_full_match(text,'[0-9]+')"],
    'texts padded with zeros': ['select x:"0"^-8$text from t', "select lpad(text,8,'0') x from t"],
    'parts of dates, as columns': ['flip"."vs/:exec string d365 from t', "select split_part(d365::varchar,'-',1) a, split_part(d365::varchar,'-',2) b, split_part(d365::varchar,'-',3) c from t"],
    'month within texts': ['select x:"J"$("."vs/:string d365)[;1] from t', "select split_part(d365::varchar,'-',2)::bigint x from t"],
    'texts of two columns, by flip': ['select x:("."sv)each flip(text;string k100) from t', "select text||'.'||k100 x from t"],
    'rows of each symbol in turn': ['{exec sum v from t where s100=x}each exec distinct s100 from t', 'select s100, sum(v) from t group by s100'],
    'largest three rows of each group, by function': ['select s100,v from t where 3>({rank neg x};v)fby s100', 'select s100, v from t qualify row_number() over (partition by s100 order by v desc)<=3'],
    'first and last of lists, by function': ['select x:{(first x;last x)}each v from select v by k10k from t', 'select k10k, [v[1],v[-1]] x from (select k10k, list(v) v from t group by k10k)'],
    'mean without the ends': ['select{avg 1_-1_asc x}w by s100 from t', 'select s100, (sum(w)-min(w)-max(w))/(count(*)-2) from t group by s100'],
    'mean without the ends, 10k': ['select{avg 1_-1_asc x}w by s10k from t', 'select s10k, (sum(w)-min(w)-max(w))/(count(*)-2) from t group by s10k'],
    'sum of some by symbol': ['select sum v where k100=3 by s100 from t', 'select s100, sum(v) filter (where k100=3) from t group by s100'],
    'sum of some by symbol, 10k': ['select sum v where w>5e4 by s10k from t', 'select s10k, sum(v) filter (where w>5e4) from t group by s10k'],
    'distinct values by symbol, as lists': ['select x:distinct v by s100 from t', 'select s100, list(distinct v) from t group by s100'],
    'distinct ints by symbol, as lists': ['select x:distinct k10k by s100 from t', 'select s100, list(distinct k10k) from t group by s100'],
    'ten largest': ['select 10#desc v from t', 'select v from t order by v desc limit 10'],
    // Of chosen rows, and of very many groups
    'product of some by symbol': ['select prd 1+1e-9*w where k100<50 by s100 from t', 'select s100, product(1+1e-9*w) filter (where k100<50) from t group by s100'],
    'deviation of some by symbol, 10k': ['select dev w where k100<50 by s10k from t', 'select s10k, stddev_pop(w) filter (where k100<50) from t group by s10k'],
    'beside the largest, a million groups': ['select k100 w?max w by v from t', 'select v, arg_max(k100, w) from t group by v'],
    'rank, a million groups': ['update r:rank w by v from select v,w from t', 'select v, w, row_number() over (partition by v order by w) r from t'],
    'three w with the largest v': ['select 3#w idesc v by s100 from t', 'select s100, arg_max(w, v, 3) from t group by s100'],
    'distinct pairs by symbol': ['select count distinct flip(k100;n)by s100 from t', 'select s100, count(distinct (k100, n)) from t group by s100'],
    'numbers within symbols': [`select sum"J"$1_'string s10k from t`, 'select sum(substr(s10k::varchar, 2)::bigint) from t'],
    'texts among three': ['select sum v from t where text in("12";"345";"6789")', "select sum(v) from t where text in ('12', '345', '6789')"],
    // Rows beside the totals of their group or of all, parts of times, and row numbers
    'share of the rows by symbol': ['select 100*(count i)%count t by s100 from t', 'select s100, 100*count(*)/(select count(*) from t) from t group by s100'],
    'who has the largest by symbol': ['select first s10k where w=max w by s100 from t', 'select s100, arg_max(s10k, w) from t group by s100'],
    'sum above the mean by symbol': ['select sum v*w>avg w by s100 from t', 'select s100, sum(v) from (select s100, v from t qualify w>avg(w) over (partition by s100)) group by s100'],
    'farthest from the mean by symbol': ['select max abs w-avg w by s100 from t', 'select s100, max(abs(w-m)) from (select s100, w, avg(w) over (partition by s100) m from t) group by s100'],
    'sample deviations by symbol': ['select sdev w,svar v by s100 from t', 'select s100, stddev_samp(w), var_samp(v) from t group by s100'],
    'most frequent of large groups, by function': ['select{first key desc count each group x}k100 by b:k10k>5000 from t', 'select k10k>5000 b, mode(k100) from t group by b'],
    'first three by rank': ['select from(update r:rank neg w by s100 from select s100,w from t)where r<3', 'select s100, w from t qualify row_number() over (partition by s100 order by w desc)<=3'],
    'number of distinct pairs': ['count distinct select s10k,d365 from t', 'select count(*) from (select distinct s10k, d365 from t)'],
    'mean of rows by number': ['select avg w by s100 from t where i within 1000 500000', 'select s100, avg(w) from t where rowid between 1000 and 500000 group by s100'],
    'sum within a time of day': ['select sum v from t where tm.time within 00:10 00:20', "select sum(v) from t where tm::time between '00:10' and '00:20'"],
    'sum by second': ['select sum v by tm.ss from t', 'select second(tm) s, sum(v) from t group by s'],
};

// By name, what DuckDB makes them of; a table has those that its queries read.
const scatter = i => `((${i}) * 2654435761 % 4294967291)`;
const columns = {
    k100: `${scatter('i')} % 100`, k10k: `${scatter('i')} % 10000`, k10m: `${scatter('i')} % 10000000`,
    s100: `('s' || ${scatter('i')} % 100)::s100`, s10k: `('s' || ${scatter('i')} % 10000)::s10k`,
    s1m: `('s' || ${scatter('i')} % 1000000)::s1m`, text: `(${scatter('i+7')} % 1000003)::varchar`,
    n: `nullif(${scatter('i+3')} % 10, 0)`, v: `${scatter('i+7')} % 1000003`, w: `(${scatter('i+13')} % 1000003 / 8.0)::double`, tm: 'make_timestamp(946684800000000 + i * 1000)',
    d365: `date '2020-01-01' + (${scatter('i+7')} % 1000003 % 365)::int`,
    gaps: `case when ${scatter('i+7')} % 1000003 % 5 <> 0 then (${scatter('i+13')} % 1000003 / 8.0)::double end`,
};

const options = process.argv.slice(2), numbers = options.filter(Number).map(Number);
const alone = options.find(x => x.startsWith('threads=')), word = options.find(x => !Number(x) && x !== alone) ?? '';
for (const million of numbers.length ? numbers : [10, 100]) {
    const rows = Math.round(million * 1e6);
    const chosen = Object.entries(queries).filter(([name]) => name.match(word)), texts = chosen.flatMap(([, both]) => both);
    const whole = texts.some(query => /^select(\[.*?\])? from|select from/.test(query));
    const read = Object.keys(columns).filter(name => whole || texts.some(query => new RegExp(`\\b${name}\\b`).test(query)));
    const grouped = texts.some(query => /from u\b/.test(query)) ? ['u'] : [];
    const vorlen = spawn(root + 'build/release/bench/queries', [String(rows), ...read, ...grouped], { stdio: ['pipe', 'pipe', 'inherit'] });
    const answers = createInterface({ input: vorlen.stdout })[Symbol.asyncIterator]();
    await answers.next();
    const ours = async query => {
        vorlen.stdin.write(query + '\n');
        return Number((await answers.next()).value);
    };

    const database = await connect();
    await database.run(`create type s100 as enum (select 's' || i from range(100) r(i))`);
    await database.run(`create type s10k as enum (select 's' || i from range(10000) r(i))`);
    if (read.includes('s1m')) await database.run(`create type s1m as enum (select 's' || i from range(1000000) r(i))`);
    await database.run(`create table t as select ${read.map(name => `${columns[name]} ${name}`)} from range(${rows}) r(i)`);
    if (chosen.some(([, [, sql]]) => sql.includes('::texts')))
        await database.run('create type texts as enum (select distinct text from t)');

    for (const threads of alone ? [Number(alone.slice(8))] : [1, 8]) {
        vorlen.stdin.write(`threads ${threads}\n`);
        await database.run(`set threads=${threads}`);
        console.log(`\n${million} million rows, ${threads} thread${threads > 1 ? 's' : ''}`);
        for (const [name, [query, sql]] of chosen) {
            let mine = Infinity, theirs = Infinity;
            const begin = Date.now();
            for (let run = 0; run < (million > 20 ? 3 : 5) && (!run || Date.now() - begin < 2000); ++run) {
                mine = Math.min(mine, await ours(query));
                theirs = Math.min(theirs, await best(database, sql, 1));
            }
            const loop = threads === 1 ? await ours(`loop ${name}`) : 0;
            report(name, mine, theirs, loop > 0 ? `   plain loop ${loop.toFixed(1)}` : '');
        }
    }
    vorlen.stdin.end();
    database.closeSync?.();
}
