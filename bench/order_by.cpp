// Tables in the order of their columns, beside DuckDB's ORDER BY with as many threads.
#include <random>

#include "duckdb.h"
#include "interpreter/engine.h"
#include "measure.h"
#include "ops/order/sort.h"
#include "ops/rows/gather.h"
#include "runtime/pool.h"
#include "vec/sym.h"

// Sorts random columns of several types, alone and in pairs, and sets the time beside DuckDB's for
// a table of the same shape, first with one thread and then with eight. The two sides draw their
// values from different generators, so kinds, ranges and numbers of rows agree while the rows
// themselves do not. A single key comes sorted straight out of sort_columns; with two keys
// sort_indices gives the order of the rows, and gather then lays out each key by it.
int main(int argc, char** argv) {
    const int64_t rows = argc > 1 ? atoll(argv[1]) : 10'000'000;
    tal_runtime_create();
    tal_pool_init(7);
    std::mt19937_64 random(1);
    ref longs = tal_vec_of_len(TAL_I64, rows), floats = tal_vec_of_len(TAL_F64, rows),
        symbols = tal_vec_of_len(TAL_SYM, rows), days = tal_vec_of_len(TAL_DATE, rows), strings = tal_list_new(rows);
    std::vector<int64_t> names;
    // 7919 has no factor in common with 100,000, so i * 7919 % 100,000 meets each number once: the
    // names are distinct, and interned out of their order, as 0, 7919, 15838.
    for (int i = 0; i < 100'000; ++i) names.push_back(tal_sym_intern("name " + std::to_string(i * 7919 % 100'000)));
    for (int64_t i = 0; i < rows; ++i) {
        tal_data<int64_t>(longs)[i] = int64_t(random());
        // 53 random bits fit the significand of a double, so the product lies in [0, 1) and
        // nothing is rounded.
        tal_data<double>(floats)[i] = double(random() >> 11) * 0x1p-53;
        tal_data<int64_t>(symbols)[i] = names[random() % names.size()];
        tal_data<int32_t>(days)[i] = int32_t(random() % 1000);
        strings = tal_list_push(std::move(strings), tal_charv("s" + std::to_string(random() % 1'000'000'000)));
    }
    duckdb peer;
    const std::string n = std::to_string(rows);
    peer.run("CREATE TYPE name AS ENUM (SELECT 'name ' || range FROM range(100000))");
    // hash spans 0 to 2^64 - 1; taking away 2^63 in the wider type gives -2^63 to 2^63 - 1, which
    // the cast to BIGINT for u can hold.
    peer.run("CREATE TABLE t AS SELECT hash(range)::INT128::VARCHAR::UBIGINT::HUGEINT - 9223372036854775808::HUGEINT "
             "AS wide, random() AS f, "
             "('name ' || (hash(range * 3) % 100000))::name AS s, (hash(range * 5) % 1000)::INTEGER AS d, "
             "'s' || (hash(range * 7) % 1000000000) AS text FROM range(" +
             n + ")");
    peer.run("CREATE TABLE u AS SELECT wide::BIGINT AS j, f, s, d, text FROM t");

    struct {
        const char* name;
        const char* columns;
        std::vector<tal_t*> keys;
    } cases[] = {
        {"random longs", "j", {longs}},
        {"floats", "f", {floats}},
        {"symbols, 100k texts", "s", {symbols}},
        {"strings", "text", {strings}},
        {"a symbol and a long", "s, j", {symbols, longs}},
        {"a date and a float", "d, f", {days, floats}},
    };
    for (int threads : {1, 8}) {
        tal_pool_use(uint32_t(threads) - 1);
        peer.run("SET threads = " + std::to_string(threads));
        std::printf("%s rows, %d threads\n", n.c_str(), threads);
        for (const auto& c : cases) {
            double ours = best_of(3, [&] {
                if (c.keys.size() == 1) {
                    keep(sort_columns(c.keys.data(), nullptr, nullptr, 1, rows));
                    return;
                }
                ref order = sort_indices(c.keys.data(), nullptr, nullptr, int(c.keys.size()), rows);
                for (tal_t* column : c.keys) keep(gather(column, tal_data<int64_t>(order), rows));
            });
            double theirs = best_of(3, [&] {
                // The offset leaves one row to hand over, so the time is that of ordering and not
                // of fetching an answer.
                peer.run("SELECT " + std::string(c.columns) + " FROM u ORDER BY " + c.columns + " OFFSET " +
                         std::to_string(rows - 1));
            });
            compare(c.name, ours, "DuckDB", theirs);
        }
    }
}
