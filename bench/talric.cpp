// talric beside CPython 3, whose own process measures the same programs in the same run, and its queries beside DuckDB
// (see duckdb.h) on ten million rows.
#include <cstring>

#include "duckdb.h"
#include "lang/engine.h"
#include "lang/environment.h"
#include "lang/evaluate.h"
#include "measure.h"
#include "ops/rows/fill.h"
#include "runtime/os.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

constexpr int runs = 7;
constexpr int64_t rows = 10'000'000;

const struct {
    const char *what, *talric, *python;
} programs[] = {
    {"the Fibonacci number of 27", "(fib 27)", "fib(27)"},
    {"a function on each of a million items", "(map double m)", "list(map(double,m))"},
    {"a fold of a million items", "(fold add 0 m)", "functools.reduce(add,m,0)"},
};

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
    {"an update of some rows", "(update {from: t where: (> price 90) size: (+ size 1)})",
     "select sym,id,price,case when price>90 then size+1 else size end size from t"},
};

ref eval(const char* text) {
    ref answer = tal_eval_str(text);
    if (answer.failed()) std::printf("%s: %s %s\n", text, tal_err_code(answer), tal_error_msg(answer)), exit(1);
    return answer;
}

double measure_python(const char* program) {
    const std::string path = "/tmp/talric_peer.py";
    FILE* file = fopen(path.c_str(), "w");
    fprintf(file,
            "import time,functools\n"
            "def fib(n): return n if n<2 else fib(n-1)+fib(n-2)\n"
            "double=lambda x:x*2\nadd=lambda a,x:a+x\nm=list(range(1000000))\nbest=9e9\n"
            "for i in range(%d):\n t=time.perf_counter();%s;best=min(best,time.perf_counter()-t)\nprint(best)\n",
            runs, program);
    fclose(file);
    double seconds = 0;
    FILE* python = popen(("python3 " + path).c_str(), "r");
    if (!python || fscanf(python, "%lf", &seconds) != 1) seconds = 0;
    if (python) pclose(python);
    remove(path.c_str());
    return seconds;
}

constexpr uint64_t scatter(uint64_t i) { return i * 2654435761 % 4294967291; }
template <class Item, class F>
ref column(int8_t type, F&& f) {
    ref out = tal_column_new(type, rows);
    parallel_range(rows, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) tal_data<Item>(out)[i] = Item(f(uint64_t(i)));
    });
    return out;
}

void make_table(duckdb& peer) {
    int64_t symbols[1000];
    for (int i = 0; i < 1000; ++i) symbols[i] = tal_sym_intern("s" + std::to_string(i));
    ref table = tal_table_new(4);
    auto add = [&](const char* name, const ref& c) {
        table = tal_table_add_col(std::move(table), tal_sym_intern(name), c);
    };
    add("sym", column<uint32_t>(TAL_SYM, [&](uint64_t i) { return symbols[scatter(i) % 1000]; }));
    add("id", column<int64_t>(TAL_I64, [](uint64_t i) { return scatter(i + 3) % 1'000'000; }));
    add("price", column<double>(TAL_F64, [](uint64_t i) { return double(scatter(i + 13) % 100'000) / 1000; }));
    add("size", column<int64_t>(TAL_I64, [](uint64_t i) { return scatter(i + 7) % 1000; }));
    (void)tal_env_set(tal_sym_intern("t"), table);
    peer.run("create type syms as enum (select 's'||i from range(1000) r(i))");
    peer.run("create macro scatter(i) as (i*2654435761)%4294967291");
    peer.run("create table t as select ('s'||(scatter(i)%1000))::syms sym,(scatter(i+3)%1000000)::bigint id,"
             "((scatter(i+13)%100000)/1000.0)::double price,(scatter(i+7)%1000)::bigint size "
             "from range(" +
             std::to_string(rows) + ") r(i)");
}

} // namespace

int main() {
    if (tal_runtime_create() != TAL_OK) return 1;
    const uint32_t threads = std::min(8u, tal_cpu_count());
    tal_pool_init(threads - 1);
    keep(
        eval("(set fib (fn [n] (if (< n 2) n (+ (fib (- n 1)) (fib (- n 2))))))"
             "(set double (fn [x] (* x 2))) (set add (fn [a x] (+ a x))) (set m (til 1000000)) (set w (take 22 256))"));
    for (const auto& p : programs)
        compare(p.what, best_of(runs, [&] { keep(eval(p.talric)); }), "CPython", measure_python(p.python));
    const double alone = best_of(3, [] { keep(eval("(map fib w)")); });
    compare("pmap on all threads", best_of(3, [] { keep(eval("(pmap fib w)")); }), "one thread", alone);

    duckdb peer;
    make_table(peer);
    for (const uint32_t with : {1u, threads}) {
        std::printf("%u threads\n", with);
        tal_pool_use(with - 1);
        peer.run("set threads=" + std::to_string(with));
        for (const auto& q : queries) {
            const double ours = best_of(3, [&] { keep(eval(q.talric)); });
            compare(q.what, ours, "DuckDB",
                    peer ? best_of(3, [&] { peer.run(std::string("create or replace temp table r as ") + q.sql); })
                         : 0);
        }
    }
    // A hundred thousand rows into a million, by key.
    keep(eval("(set k (table [id v] (list (til 1000000) (til 1000000))))"
              "(set more (table [id v] (list (* (til 100000) 11) (til 100000)))) (set k0 k)"));
    const double ours = best_of(3, [] { keep(eval("(do (set k k0) (upsert 'k 'id more))")); });
    peer.run("create table k(id bigint primary key,v bigint)");
    double theirs = 1e99;
    for (int i = 0; i < 3 && peer; ++i) {
        peer.run("delete from k");
        peer.run("insert into k select i,i from range(1000000) r(i)");
        theirs = std::min(
            theirs, best_of(1, [&] { peer.run("insert or replace into k select i*11,i from range(100000) r(i)"); }));
    }
    compare("upsert 100,000 rows into a million", ours, "DuckDB", theirs);
    tal_runtime_destroy();
}
