/*
 * Serves columns in q's memory to DuckDB as the table function _q_batch(). A qd_source makes
 * itself `current`, and its run executes SQL during which DuckDB calls back into qd_source_scan:
 * bind names the columns, start and start_thread make the shared and the per-thread state, and
 * next_chunk lets qd_source::fill copy rows into DuckDB's chunk. If a value could not be written,
 * run goes through the rows again on its own thread to find the first reason.
 */
#include "qlang/io/duckdb/batch_source.h"

#include <algorithm>
#include <unistd.h>

#include "mem/heap.h"
#include "qlang/values/error_kinds.h"
#include "qlang/values/items.h"
#include "runtime/interrupt.h"

namespace {

constexpr int64_t chunk_rows = 2048;
// 122880 rows. Being a multiple of chunk_rows, a batch has a short chunk only at the end of the
// rows.
constexpr int64_t batch_rows = 60 * chunk_rows; // as many as DuckDB keeps together

// Plain and not per thread, since DuckDB's own threads read it. Sources form a stack through
// `before`, so they must be destroyed in the reverse order of their making.
qd_source* current = nullptr; // what _q_batch() reads

// Values are read by threads that are not ours.
class shared_with_others {
public:
    ~shared_with_others() { tal_parallel_flag = before; }

private:
    // Keeps the former value while setting the flag, so a nested use gives back true and not
    // false.
    const bool before = std::exchange(tal_parallel_flag, true);
};

void refuse(duck error, std::string_view why) {
    constexpr int invalid_input = 2001;
    const duck_text text = why;
    duckdb.error_info_set_text(error, &text);
    duckdb.error_info_set_code(error, invalid_input);
}

} // namespace

// What DuckDB asks while it reads. Each thread takes a batch of rows at a time and tells its number, by which DuckDB puts
// them in order.
struct qd_source_scan {
    struct progress {
        std::atomic<int64_t> next = 0; // batch
    };
    struct part {
        // Being equal at first, `at` and `end` make a thread's first next_chunk fetch a batch.
        int64_t batch = 0, at = 0, end = 0;
    };
    template <class State>
    static duck_user_data owned() {
        // Made here but freed by the library through the second field, whose cast must name the
        // same type as the `new`.
        return {new State, [](void* state) { delete static_cast<State*>(state); }, nullptr};
    }

    static void bind(duck, duck info, duck, duck* error) {
        // Happens when SQL names _q_batch() while no qd_source is alive.
        if (!current) return refuse(*error, "no rows are on their way");
        for (size_t i = 0; i < current->columns.size(); ++i) {
            const duck_text name = std::string_view(current->columns[i].name);
            duck_ask(duckdb.table_function_bind_add_result_column, info, &name, current->types[i]);
        }
        duck_ask(duckdb.table_function_bind_set_cardinality, info, uint64_t(current->rows), true);
    }
    static void start(duck info, duck, duck*) {
        const duck_user_data state = owned<progress>();
        // Rounded up: 122880 rows are one batch and 122881 are two. No rows give none, hence the
        // least of one thread below.
        const int64_t batches = (current->rows + batch_rows - 1) / batch_rows;
        duck_ask(duckdb.table_function_init_global_set_global_state, info, &state);
        duck_ask(duckdb.table_function_init_global_set_max_threads, info, uint64_t(std::max<int64_t>(1, batches)));
    }
    static void start_thread(duck info, duck, duck*) {
        const duck_user_data state = owned<part>();
        duck_ask(duckdb.table_function_init_local_set_local_state, info, &state);
    }
    static void next_chunk(duck info, duck, duck* error) {
        void *all = nullptr, *own = nullptr;
        duck chunk = nullptr;
        duck_ask(duckdb.table_function_exec_get_global_state, info, &all);
        duck_ask(duckdb.table_function_exec_get_local_state, info, &own);
        duck_ask(duckdb.table_function_exec_get_output_chunk, info, &chunk);
        part& mine = *static_cast<part*>(own);
        if (current->ends_early && tal_interrupted()) current->cut = true;
        // A chunk left empty ends this thread's reading, so the statement finishes as if the rows
        // were over; run_to_own_files then discards what it wrote.
        if (current->cut) return;
        if (mine.at == mine.end) {
            // The atomic counter gives a batch to one thread only. Of 300000 rows, batch 2 is
            // 245760 to 300000; batch 3 starts and ends at 300000, so n is 0 and the thread is
            // done.
            mine.batch = static_cast<progress*>(all)->next++;
            mine.at = std::min(current->rows, mine.batch * batch_rows);
            mine.end = std::min(current->rows, mine.at + batch_rows);
        }
        const int64_t n = std::min(chunk_rows, mine.end - mine.at);
        if (!n) return;
        try {
            if (const failure why = current->fill(chunk, mine.at, n)) {
                // Tells run to look for the first reason itself, as this thread's may belong to a
                // later row. Lack of memory below does not set it, so DuckDB's own failure stands.
                current->refused = true;
                refuse(*error, q_err_text(why.get()));
            }
        } catch (const std::bad_alloc&) {
            refuse(*error, "wsfull");
        }
        mine.at += n;
    }
    static void tell_batch(duck info, duck, duck*) {
        void* own = nullptr;
        duck_ask(duckdb.table_function_partition_data_get_local_state, info, &own);
        // The batch changes only in next_chunk, so this is still the number of the rows that the
        // thread gave last.
        duck_ask(duckdb.table_function_partition_data_set_batch_index, info, uint64_t(static_cast<part*>(own)->batch));
    }
};

failure qd_source_register(qd_slot& slot) {
    duck_table_function f;
    const duck_text name = std::string_view("_q_batch");
    if (failure why = duck_call(duckdb.table_function_create, slot.factory, f.out())) return why;
    if (failure why = duck_call(duckdb.table_function_set_name, f, &name)) return why;
    duck_ask(duckdb.table_function_set_bind_callback, f, qd_source_scan::bind);
    duck_ask(duckdb.table_function_set_init_global_callback, f, qd_source_scan::start);
    duck_ask(duckdb.table_function_set_init_local_callback, f, qd_source_scan::start_thread);
    duck_ask(duckdb.table_function_set_exec_callback, f, qd_source_scan::next_chunk);
    duck_ask(duckdb.table_function_set_partition_data_callback, f, qd_source_scan::tell_batch);
    return duck_call(duckdb.connection_register_table_function, slot.connection, f);
}

// The columns hold plain pointers to values and records, which the caller keeps alive as long as
// the source. A column without a type stops the loop, and run then answers that failure without
// starting the SQL.
qd_source::qd_source(qd_slot& slot, std::vector<qd_source_column> given, int64_t rows, int64_t first_number)
    : slot(slot), columns(std::move(given)), rows(rows), first_number(first_number), types(columns.size()),
      before(current) {
    for (size_t i = 0; i < columns.size() && !untyped; ++i)
        untyped = qd_make_logical(slot.factory, columns[i].map, &types[i]);
    current = this; // behind what may throw: only a whole one is taken back
}
qd_source::~qd_source() { current = before; }

ref qd_source::run(const std::string& sql, const qd_take& take) {
    return run([&] { return qd_run_on_rows(slot, sql, take); });
}
ref qd_source::run_to_own_files(const std::string& sql) {
    // Makes next_chunk watch for Ctrl-C; a plain run does not end early this way.
    ends_early = true;
    const ref answer = run([&] { return qd_run_to_own_files(slot, sql, q_duckdb_codec_result_to_table); });
    if (!cut) return answer.share();
    // The names of the written files are the first item of the column Files. Since the rows were
    // cut short the files are incomplete, so they are deleted before 'stop is answered.
    tal_t* const several = answer->type == TAL_TABLE ? tal_table_get_col(answer, tal_sym_intern("Files")) : nullptr;
    const ref files = several ? q_item(several, 0) : tal_list_new(0);
    for (int64_t i = 0; i < q_count(files); ++i) {
        const ref name = q_item(files, i);
        if (std::string_view file; q_text_of(name, &file)) unlink(std::string(file).c_str());
    }
    return q_err(Q_ERR_STOP);
}
ref qd_source::run(const std::function<ref()>& statement) {
    if (untyped) return share(const_cast<tal_t*>(untyped.get()));
    refused = false;
    ref answer;
    {
        // In a block of its own, so that the flag is back before first_refusal works on this
        // thread alone.
        const shared_with_others now;
        answer = statement();
    }
    if (!refused) return answer;
    failure why = first_refusal();
    // When the second pass meets no failure, the statement's own answer is kept.
    return why ? ref(std::move(why)) : std::move(answer);
}

// Writes n rows from `start` on to the top of the chunk. Several threads run it at once on
// different chunks, so it must not change the source.
failure qd_source::fill(duck chunk, int64_t start, int64_t n) const {
    for (size_t i = 0; i < columns.size(); ++i) {
        const qd_source_column& column = columns[i];
        duck vector = nullptr;
        if (failure why = duck_call(duckdb.data_chunk_get_vector, chunk, uint64_t(i), &vector)) return why;
        if (column.record) {
            if (failure why = column.record->write(vector, start, 0, n, column.masks)) return why;
        } else if (column.values) {
            if (failure why = qd_write_data(vector, column.values, column.map, start, 0, n, column.masks)) return why;
        } else {
            void* numbers = nullptr;
            if (failure why = duck_call(duckdb.vector_get_data_mutable, vector, &numbers)) return why;
            // With a first_number of 100 and a start of 2048, row 3 gets 2151.
            for (int64_t row = 0; row < n; ++row) static_cast<int64_t*>(numbers)[row] = first_number + start + row;
        }
        if (failure why = duck_call(duckdb.vector_set_size, vector, uint64_t(n))) return why;
    }
    return {};
}

// Several threads may have met one; the user is told the same each time.
failure qd_source::first_refusal() const {
    const std::vector<duck> all(types.begin(), types.end());
    // Goes in row order over scratch chunks. With bad values in rows 5000 and 200000, the chunk
    // that starts at 4096 fails first, whichever thread had met its own earlier.
    for (int64_t at = 0; at < rows; at += chunk_rows) {
        duck_chunk chunk;
        if (failure why = duck_call(duckdb.data_chunk_create, slot.factory, all.data(), all.size(), chunk.out()))
            return why;
        if (failure why = fill(chunk, at, std::min(chunk_rows, rows - at))) return why;
    }
    return {};
}
