// Window functions, pivots and texts in queries beside DuckDB (see duckdb.h), on one thread and on eight, or on as many as
// it is told; and an index of vectors beside the exact scan. A word chooses some: `reports 8 sum`.
#include <random>

#include "columns.h"
#include "eval.h"
#include "interpreter/engine.h"
#include "lang/environment.h"
#include "measure.h"
#include "ops/index/vector_index.h"
#include "ops/rows/texts.h"

namespace {

// Times the same window, pivot and text queries here and in DuckDB, and measures how quick and how
// complete a vector search of limited breadth is. main starts the runtime and its pool first, then
// search_vectors works on data of its own. After that make_tables fills both engines from the same
// formulas, and for each number of threads the chosen queries run on both sides. The two parts
// share the pool, and each sets its number of workers before it times searches or queries.
constexpr int64_t rows = 10'000'000;
constexpr int runs = 3;

// Each entry asks one question in both languages, so the two texts change together. The running
// sums in SQL name their frame because by default rows of equal order share one total: sizes 5, 5
// give 5, 10 by rows, but 10, 10 without it.
const struct {
    const char *what, *talric, *sql;
} queries[] = {
    {"a running sum by partition", "(window {from: w part: sym order: ts frame: 'running funcs: {total: (sum size)}})",
     "select sym,ts,size,sum(size) over (partition by sym order by ts rows unbounded preceding) total from t"},
    {"a running sum, rows in no order",
     "(window {from: w part: sym order: size frame: 'running funcs: {total: (sum size)}})",
     "select sym,ts,size,sum(size) over (partition by sym order by size rows unbounded preceding) total from t"},
    {"a running sum of all rows", "(window {from: w order: ts frame: 'running funcs: {total: (sum size)}})",
     "select sym,ts,size,sum(size) over (order by ts rows unbounded preceding) total from t"},
    {"ranks within all rows", "(window {from: w order: size funcs: {first: (first ts)}})",
     "select sym,ts,size,first_value(ts) over (order by size) total from t"},
    {"a pivot of 100 columns", "(pivot t [day] 'sym 'size sum)", "pivot t on sym using sum(size) group by day"},
    {"upper of texts", "(select {from: t x: (upper name)})", "select upper(name) x from t"},
    {"replace in texts", "(select {from: t x: (replace name \"me1\" \"-\")})",
     "select replace(name,'me1','-') x from t"},
    {"upper of symbols", "(select {from: t x: (upper sym)})", "select upper(sym::varchar) x from t"},
    {"replace in symbols", "(select {from: t x: (replace sym \"1\" \"-\")})",
     "select replace(sym::varchar,'1','-') x from t"},
};

// The columns and the SQL at the end use the same formulas of the row number and must stay alike.
// With 10,000 rows to a day there are 1,000 days, so the pivot makes 1,000 rows.
void make_tables(duckdb& peer) {
    const std::vector<int64_t> symbols = make_symbols(peer, 100);
    ref table = tal_table_new(5);
    add_column(table, "sym", column<uint32_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 100]; }));
    add_column(table, "ts", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return i; }));
    add_column(table, "size", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i + 7) % 100'000; }));
    if (failure problem = tal_env_set(tal_sym_intern("w"), table)) exit(1);
    add_column(table, "day", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return i / 10'000; }));
    const ref names = build_texts(
        rows, [](text_builder& to, int64_t i) { to.add("name" + std::to_string(scatter(uint64_t(i)))); }, 0);
    add_column(table, "name", names);
    if (failure problem = tal_env_set(tal_sym_intern("t"), table)) exit(1);
    peer.run("create table t as select ('s'||(scatter(i)%100))::syms sym,i ts,(scatter(i+7)%100000)::bigint size,"
             "i//10000 \"day\",'name'||scatter(i) \"name\" from range(" +
             std::to_string(rows) + ") r(i)");
}

void search_vectors() {
    constexpr int64_t n = 100'000, searches = 1000, k = 10;
    constexpr int dim = 128, clusters = 1000;
    std::mt19937 random(7);
    std::normal_distribution<float> spread;
    std::vector<float> centres(size_t(clusters) * dim), vectors;
    for (float& x : centres) x = 2 * spread(random);
    // The 1,000 vectors to search for lie behind the 100,000 that are indexed and come from the
    // same clusters. i / dim is the same for all 128 numbers of a vector, which keeps them around
    // one centre.
    for (int64_t i = 0; i < (n + searches) * dim; ++i) {
        const size_t cluster = scatter(uint64_t(i / dim)) % clusters;
        vectors.push_back(centres[cluster * dim + size_t(i % dim)] + spread(random));
    }
    std::shared_ptr<const vector_index> index;
    const double built = best_of(1, [&] { index = vector_index::build(vectors.data(), n, dim, vector_metric::l2); });
    std::printf("an index of 100 thousand vectors is built in %.2f s on eight threads\n", built);
    tal_pool_use(0);
    const row_set all = row_set::all(n);
    // Gives seconds per search, so that 100 exact searches compare with 1,000 quick ones. Without
    // the clearing, answers of an earlier run or breadth would stay in front and be scored again.
    const auto search = [&](int64_t breadth, int64_t count, std::vector<std::vector<neighbour>>* out) {
        return best_of(2,
                       [&] {
                           out->clear();
                           for (int64_t q = 0; q < count; ++q)
                               out->push_back(index->search(&vectors[size_t((n + q) * dim)], k, breadth, all));
                       }) /
               double(count);
    };
    std::vector<std::vector<neighbour>> truth, near;
    const double exact = search(n, searches / 10, &truth);
    for (const int64_t breadth : {20, 50, 100, 200}) {
        const double quick = search(breadth, searches, &near);
        int64_t found = 0;
        // Both lists start at search 0, so equal q means the same vector; only the first 100 have
        // a truth. Of their 1,000 rows, 950 found again print as 95.0.
        for (size_t q = 0; q < truth.size(); ++q) {
            for (const neighbour& x : truth[q])
                found +=
                    std::any_of(near[q].begin(), near[q].end(), [&](const neighbour& y) { return x.row == y.row; });
        }
        std::printf("%5.1f of 100 found  ", double(found) * 100 / double(k * int64_t(truth.size())));
        compare(("nearest 10, breadth " + std::to_string(breadth)).c_str(), quick, "exact scan", exact);
    }
}

} // namespace

int main(int argc, char** argv) {
    if (tal_runtime_create() != TAL_OK) return 1;
    tal_pool_init(7);
    // The word is looked for in a query's title, not in its text: sum picks the three running sums
    // but not the pivot. An empty word is found in each title.
    const std::string_view word = argc > 2 ? argv[2] : "";
    if (word.empty() || word == "nearest") search_vectors();
    if (word != "nearest") {
        duckdb peer;
        make_tables(peer);
        const std::vector<int> wanted = argc > 1 ? std::vector{atoi(argv[1])} : std::vector{1, 8};
        for (const int threads : wanted) {
            // The calling thread works too, so eight threads are seven workers.
            tal_pool_use(uint32_t(threads - 1));
            peer.run("set threads=" + std::to_string(threads));
            std::printf("%d thread%s\n", threads, threads > 1 ? "s" : "");
            for (const auto& query : queries) {
                if (std::string_view(query.what).find(word) == std::string_view::npos) continue;
                const double ours = best_of(runs, [&] { keep(eval(query.talric)); });
                const double theirs =
                    best_of(runs, [&] { peer.run(std::string("create or replace table out as ") + query.sql); });
                compare(query.what, ours, "DuckDB", theirs);
            }
        }
    }
    tal_runtime_destroy();
}
