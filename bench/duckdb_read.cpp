// Our side of bench/duckdb_read.mjs: a query's result as a q table, beside a plain loop that copies the same chunks into
// arrays. Milliseconds of both.
#include <cstring>
#include <memory>

#include "measure.h"
#include "qlang/io/duckdb/q_duckdb.h"
#include "qlang/run/q_eval.h"
#include "qlang/session/q_runtime.h"
#include "runtime/pool.h"

namespace {

int64_t all_rows;

struct column {
    explicit column(uint64_t width) : width(width), items(new char[uint64_t(all_rows) * width]) {}
    uint64_t width, used = 0;
    std::unique_ptr<char[]> items;
};

ref copy_chunks(qd_result& result) {
    column columns[] = {column(8), column(8), column(4), column(8), column(2)};
    duck_chunk chunk;
    int64_t rows;
    while (!result.next(&chunk, &rows) && chunk) {
        for (uint64_t i = 0; i < std::size(columns); ++i) {
            duck vector = nullptr;
            duck_view view{};
            duck_ask(duckdb.data_chunk_get_vector, chunk, i, &vector);
            duck_ask(duckdb.vector_flatten, vector);
            duck_ask(duckdb.vector_get_view, vector, &view);
            column& c = columns[i];
            const uint64_t bytes = uint64_t(rows) * c.width;
            std::memcpy(c.items.get() + c.used, view.data, bytes);
            c.used += bytes;
        }
    }
    keep(columns);
    return tal_null();
}

} // namespace

int main(int argc, char** argv) {
    if (argc < 4) return fprintf(stderr, "duckdb_read ROWS SETUP SQL\n"), 2;
    all_rows = atoll(argv[1]);
    q_runtime_create(0, nullptr);
    tal_pool_init(7);
    const ref main = q_eval_text(".duckdb.main[]");
    qd_slot* slot = main.failed() ? nullptr : qd_resolve(main);
    if (!slot || qd_run(*slot, argv[2], nullptr, {}).failed()) return fprintf(stderr, "no DuckDB\n"), 1;
    const auto run = [&](const qd_take& take) {
        return 1000 * best_of(7, [&] { keep(qd_run(*slot, argv[3], nullptr, take)); });
    };
    const double loop = run(copy_chunks), ours = run(q_duckdb_codec_result_to_table);
    tal_pool_use(0);
    printf("%f %f %f\n", loop, ours, run(q_duckdb_codec_result_to_table));
    q_runtime_destroy();
}
