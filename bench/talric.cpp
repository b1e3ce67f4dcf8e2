// talric beside CPython 3, whose own process measures the same programs in the same run, and its queries beside DuckDB
// (see duckdb.h) on ten million rows.
#include "columns.h"
#include "eval.h"
#include "interpreter/engine.h"
#include "lang/environment.h"
#include "measure.h"
#include "runtime/os.h"
#include "scripts.h"

namespace {

constexpr int runs = 7;
constexpr int64_t rows = 10'000'000;

// `what` is the label and also the key under which Python's time is looked up. It lands between
// single quotes in the script, so it must hold none itself. Python's map is lazy, hence the list
// around it.
const struct {
    const char *what, *talric, *python;
} programs[] = {
    {"the Fibonacci number of 27", "(fib 27)", "fib(27)"},
    {"a function on each of a million items", "(map double m)", "list(map(double,m))"},
    {"a fold of a million items", "(fold add 0 m)", "functools.reduce(add,m,0)"},
};

// Both texts of a pair must ask the same of `t`. Each SQL text follows "create or replace temp
// table r as", so it has to be a select; that is why the update is written as a case over all
// rows.
const struct {
    const char *what, *talric, *sql;
} queries[] = {
    {"filter, group, sort, ten rows",
     "(select {from: t where: (> price 50) by: sym total: (sum size) desc: total take: 10})",
     "select sym,sum(size) total from t where price>50 group by sym order by total desc limit 10"},
    {"count under a condition", "(count (select {from: t where: (> price 50)}))",
     "select count(*) from t where price>50"},
    {"distinct counts for a million groups", "(select {from: t by: id n: (count (distinct size))})",
     "select id,count(distinct size) n from t group by id"},
    {"ten largest of a million groups", "(select {from: t by: id total: (sum size) desc: total take: 10})",
     "select id,sum(size) total from t group by id order by total desc limit 10"},
    {"a computed column under a condition",
     "(select {from: t where: (and (> price 50) (< size 100)) x: (* price size)})",
     "select price*size x from t where price>50 and size<100"},
    {"a total of a product by group", "(select {from: t where: (> price 10) by: sym worth: (sum (* price size))})",
     "select sym,sum(price*size) worth from t where price>10 group by sym"},
    {"the mean price by group, weighted", "(select {from: t by: sym mean: (/ (sum (* price size)) (sum size))})",
     "select sym,sum(price*size)/sum(size) mean from t group by sym"},
    {"an update of some rows", "(update {from: t where: (> price 90) size: (+ size 1)})",
     "select sym,id,price,case when price>90 then size+1 else size end size from t"},
};

// The functions and the list `m` are set up before the first run(). Each program is passed as a
// lambda, so its work starts only when run() calls it.
std::string python_script() {
    std::string script = python_run + R"(
def fib(n): return n if n<2 else fib(n-1)+fib(n-2)
double=lambda x:x*2
add=lambda a,x:a+x
m=list(range(1000000))
)";
    for (const auto& p : programs) script += std::string("run('") + p.what + "',lambda:" + p.python + ")\n";
    return script;
}

} // namespace

int main() {
    if (tal_runtime_create() != TAL_OK) return 1;
    const uint32_t threads = std::min(8u, tal_cpu_count());
    // The calling thread works too, so the pool gets one thread fewer than are to be used.
    tal_pool_init(threads - 1);
    // These names are what the programs and the pmap timing refer to, so they must be set before
    // any of those is evaluated.
    keep(
        eval("(set fib (fn [n] (if (< n 2) n (+ (fib (- n 1)) (fib (- n 2))))))"
             "(set double (fn [x] (* x 2))) (set add (fn [a x] (+ a x))) (set m (til 1000000)) (set w (take 22 256))"));
    quickest python;
    // All of Python's rounds are over before the first comparison below reads a time from them.
    for (int i = 0; i < runs; ++i) python.add_from("python3", python_script());
    for (const auto& p : programs)
        compare(p.what, best_of(runs, [&] { keep(eval(p.talric)); }), "CPython", python[p.what]);
    const double alone = best_of(3, [] { keep(eval("(map fib w)")); });
    compare("pmap on all threads", best_of(3, [] { keep(eval("(pmap fib w)")); }), "one thread", alone);

    duckdb peer;
    // Both sides' queries call the table `t`, so ours is bound to that symbol before the first of
    // them is evaluated.
    const ref t = make_trades(peer, rows);
    (void)tal_env_set(tal_sym_intern("t"), t);
    // Each round sets both engines to the same number of threads. In the first, the pool is told
    // to use 0 workers, which leaves the calling thread alone.
    for (const uint32_t with : {1u, threads}) {
        std::printf("%u threads\n", with);
        tal_pool_use(with - 1);
        peer.run("set threads=" + std::to_string(with));
        for (const auto& q : queries) {
            const double ours = best_of(3, [&] { keep(eval(q.talric)); });
            // Storing the rows in `r` makes DuckDB produce the whole result within the timing, and
            // "or replace" lets the statement be repeated. Without DuckDB the time passed is 0.
            compare(q.what, ours, "DuckDB",
                    peer ? best_of(3, [&] { peer.run(std::string("create or replace temp table r as ") + q.sql); })
                         : 0);
        }
    }
    // A condition finds its way to the side of a join that it looks at.
    keep(eval("(set u (table [id rank] (list (* (til 500000) 2) (% (til 500000) 1000))))"));
    // Each pair gives one answer in two ways: first with the condition around the join, then with
    // it moved by hand to the table whose column it reads. `u` has the even ids below a million,
    // and its rank repeats 0 to 999, so rank 7 picks 500 of its 500,000 rows.
    constexpr std::pair<const char*, const char*> joins[] = {
        {"(select {from: (inner-join t u [id]) where: (> price 99)})",
         "(inner-join (select {from: t where: (> price 99)}) u [id])"},
        {"(select {from: (inner-join t u [id]) where: (== rank 7)})",
         "(inner-join t (select {from: u where: (== rank 7)}) [id])"},
    };
    for (const auto& join : joins) {
        // The form filtered by hand is the yardstick: the nearer the other comes to it, the less
        // the place of the condition matters.
        const double first = best_of(5, [&] { keep(eval(join.second)); });
        compare("a filter written behind a join", best_of(5, [&] { keep(eval(join.first)); }), "before it", first);
    }
    // A hundred thousand rows into a million, by key.
    keep(eval("(set k (table [id v] (list (til 1000000) (til 1000000))))"
              "(set more (table [id v] (list (* (til 100000) 11) (til 100000)))) (set k0 k)"));
    // `k` is set back to `k0` in each run, or the second would find no new keys. The ids of `more`
    // are multiples of 11: 90,910 of them, up to 999,999, replace a row, and the other 9,090 add
    // one.
    const double ours = best_of(3, [] { keep(eval("(do (set k k0) (upsert 'k 'id more))")); });
    peer.run("create table k(id bigint primary key,v bigint)");
    double theirs = 1e99;
    // DuckDB's table has to be filled again before each run, and that must not be timed. So the
    // loop is written out here, with best_of around the upsert alone.
    for (int i = 0; i < 3 && peer; ++i) {
        peer.run("delete from k");
        peer.run("insert into k select i,i from range(1000000) r(i)");
        theirs = std::min(
            theirs, best_of(1, [&] { peer.run("insert or replace into k select i*11,i from range(100000) r(i)"); }));
    }
    compare("upsert 100,000 rows into a million", ours, "DuckDB", theirs);
    tal_runtime_destroy();
}
