// Rows into tables, one at a time, beside DuckDB's appender; and the index behind the attributes `u` and `g`
// beside a std::unordered_map of the same keys.
#include <string>
#include <unordered_map>
#include <vector>

#include "duckdb.h"
#include "measure.h"
#include "ops/index/index.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "runtime/pool.h"

namespace {

// Runs one q expression and ends the whole process if it fails, so a statement that broke can't be
// timed as if it were a quick one.
void q(const std::string& text) {
    ref answer = q_eval_text(text.c_str());
    if (!answer.failed()) return;
    std::printf("%s: '%s\n", text.c_str(), std::string(q_err_text(answer)).c_str());
    exit(1);
}

void one_row_inserts(duckdb& duck) {
    constexpr int rows = 1'000'000;
    const std::string empty = "t:([]a:`long$();b:`float$();s:`symbol$();c:`long$();tm:`timestamp$())";
    q("add:{[n]do[n;`t insert (n;1.5;`abc;7;2026.01.01D)]}");
    // The table is made anew inside the timing, so each run grows it from no rows at all; without
    // that the second run would start at a million.
    double ours = best_of(3, [&] { q(empty + ";add " + std::to_string(rows)); });
    if (duck) {
        using appender = void*;
        auto create = duck.function<int(void*, const char*, const char*, appender*)>("duckdb_appender_create");
        auto int64 = duck.function<int(appender, int64_t)>("duckdb_append_int64");
        auto float64 = duck.function<int(appender, double)>("duckdb_append_double");
        auto text = duck.function<int(appender, const char*)>("duckdb_append_varchar");
        auto end_row = duck.function<int(appender)>("duckdb_appender_end_row");
        auto destroy = duck.function<int(appender*)>("duckdb_appender_destroy");
        double theirs = best_of(3, [&] {
            duck.run("create or replace table t (a bigint, b double, s varchar, c bigint, tm bigint)");
            appender to;
            create(duck.session(), nullptr, "t", &to);
            for (int i = 0; i < rows; ++i) {
                int64(to, i);
                float64(to, 1.5);
                text(to, "abc");
                int64(to, 7);
                int64(to, i);
                // A row is complete only here: the five appends before it must follow the order
                // and number of the table's columns.
                end_row(to);
            }
            // Destroying the appender flushes the rows that it still holds, so this belongs inside
            // the timing.
            destroy(&to);
        });
        compare("a million one-row inserts, 5 columns", ours, "DuckDB appender", theirs);
    }

    // The time of a row does not depend on how many there are.
    auto thousand = [&](const char* size) {
        // Take repeats the two rows up to the size wanted. The ten inserts after it run before the
        // clock starts, and they need `add` from above. The runs share one table: the first
        // inserts into 1,010 rows, the second into 2,010.
        q("t:" + std::string(size) + "#([]a:1 2;b:1 2f;s:`a`b;c:1 2;tm:2#2026.01.01D);add 10");
        return best_of(20, [] { q("add 1000"); });
    };
    double small = thousand("1000"), large = thousand("10000000");
    compare("1,000 inserts into 10m rows", large, "into 1,000 rows", small);
}

void indexes() {
    constexpr int64_t n = 10'000'000;
    for (bool distinct : {true, false}) {
        ref keys = tal_vec_of_len(TAL_I64, n);
        // Both moduli are prime, so the multiplication scatters the keys without adding repeats.
        // With 1,000,000,007, which is above n, no key comes twice: item 126,279 gives 3,394. With
        // 100,003 each key comes 99 or 100 times: item 13 gives 2,944.
        for (int64_t i = 0; i < n; ++i)
            tal_data<int64_t>(keys)[i] = distinct ? i * 7919 % 1'000'000'007 : i * 7919 % 100'003;
        double ours = best_of(3, [&] { keep(index_build(keys, distinct ? index_mark::unique : index_mark::grouped)); });
        double theirs = best_of(2, [&] {
            if (distinct) {
                std::unordered_map<int64_t, int64_t> map;
                // Room for all keys is made up front, so no rehashing falls into this timing.
                map.reserve(n);
                for (int64_t i = 0; i < n; ++i) map.emplace(tal_data<int64_t>(keys)[i], i);
                keep(map);
            } else {
                std::unordered_map<int64_t, std::vector<int64_t>> map;
                for (int64_t i = 0; i < n; ++i) map[tal_data<int64_t>(keys)[i]].push_back(i);
                keep(map);
            }
        });
        compare(distinct ? "index of 10m distinct longs" : "index of 10m longs, 100k distinct", ours, "unordered_map",
                theirs);
    }
}

// The first and the last tenth of a million appends.
void indexed_appends() {
    for (const char* attribute : {"u", "g"}) {
        // `i` lives outside `grow` and goes on counting from call to call. So the million items
        // are 0 to 999,999 without a repeat, which the attribute `u` demands.
        q(std::string("v:`") + attribute + "#`long$();i:0;grow:{[n]do[n;v,:i;i+:1]}");
        // One run only, since every call lengthens `v`: a second one would no longer measure the
        // first tenth.
        double first = best_of(1, [] { q("grow 100000"); });
        q("grow 800000");
        double last = best_of(1, [] { q("grow 100000"); });
        compare((std::string("last 100k of a million appends, `") + attribute + "#").c_str(), last, "the first 100k",
                first);
        // An append may drop an attribute, and then the timing would be that of a plain vector.
        // Either signal ends the process through q().
        q("if[not count[v]=1000000;'count];if[null attr v;'attr]");
    }
}

} // namespace

int main() {
    q_runtime_create(0, nullptr);
    tal_pool_init(7);
    {
        duckdb duck;
        one_row_inserts(duck);
    }
    indexes();
    indexed_appends();
    q_runtime_destroy();
}
