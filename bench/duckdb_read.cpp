// Our side of bench/duckdb_read.mjs: a query's result as a q table, beside a plain loop that copies the same chunks into
// arrays, and DuckDB's own export as Arrow arrays. Milliseconds of all.
#include <dlfcn.h>

#include <cstring>
#include <memory>

#include "measure.h"
#include "qlang/io/duckdb/databases.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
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

struct arrow_array { // of the C data interface
    int64_t length, null_count, offset, n_buffers, n_children;
    const void** buffers;
    arrow_array** children;
    arrow_array* dictionary;
    void (*release)(arrow_array*);
    void* private_data;
};

// All arrays stay until the last one has come, as the columns of a table do.
void export_arrow(qd_slot& slot, const char* sql) {
    static void* const library = dlopen(getenv("VORLEN_DUCKDB_LIB"), RTLD_NOW);
    static const auto execute =
        reinterpret_cast<int (*)(duck, duck, const duck_text*, const duck*, uint64_t, duck, duck*, duck*)>(
            dlsym(library, "duckdb_v2_statement_execute_arrow"));
    static const auto fetch =
        reinterpret_cast<int (*)(duck, arrow_array*, duck*)>(dlsym(library, "duckdb_v2_arrow_result_fetch_array"));
    static const auto destroy = reinterpret_cast<void (*)(duck*)>(dlsym(library, "duckdb_v2_arrow_result_destroy"));
    duck_statements statements;
    duck_statement statement;
    duck result = nullptr;
    std::vector<arrow_array> arrays;
    int64_t rows = 0;
    if (!duck_ask(duckdb.parse_sql, slot.connection, sql, statements.out()) ||
        !duck_ask(duckdb.statement_iterator_next, statements, statement.out()) ||
        execute(slot.connection, statement, nullptr, nullptr, 0, nullptr, &result, nullptr))
        exit(fprintf(stderr, "no Arrow export\n"));
    for (arrow_array next{}; !fetch(result, &next, nullptr) && next.release; next = {}) {
        rows += next.length;
        arrays.push_back(next);
    }
    if (rows != all_rows) exit(fprintf(stderr, "Arrow export of %ld rows\n", long(rows)));
    for (arrow_array& array : arrays) array.release(&array);
    destroy(&result);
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
    const auto read = [&](const qd_take& take) { keep(qd_run(*slot, argv[3], nullptr, take)); };
    const auto arrow = [&] { export_arrow(*slot, argv[3]); };
    // At first malloc gives large blocks back to the system each time. Once the loop has freed its arrays it keeps them,
    // so that the export, which takes its memory there, need not wait for the system any more.
    const double arrow_at_first = best_of(7, arrow);
    double loop = 1e9, ours = 1e9, alone = 1e9, arrow_in_kept_memory = 1e9;
    const auto take_turn = [](double& best, auto&& f) { best = std::min(best, best_of(1, f)); };
    for (int turn = 0; turn < 7; ++turn) { // so that what the machine does otherwise slows all of them
        take_turn(loop, [&] { read(copy_chunks); });
        take_turn(ours, [&] { read(q_duckdb_codec_result_to_table); });
        tal_pool_use(0);
        take_turn(alone, [&] { read(q_duckdb_codec_result_to_table); });
        tal_pool_use(7);
        take_turn(arrow_in_kept_memory, arrow);
    }
    for (const double seconds : {loop, ours, alone, arrow_at_first, arrow_in_kept_memory})
        printf("%f ", 1000 * seconds);
    q_runtime_destroy();
}
