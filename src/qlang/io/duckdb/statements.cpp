// Running SQL: statement by statement, with values for their parameters, and with Ctrl-C to end them.
#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "interpreter/function.h"
#include "ops/rows/collect.h"
#include "qlang/io/duckdb/databases.h"
#include "qlang/io/duckdb/memory.h"
#include "qlang/io/net/connections.h"
#include "qlang/run/debugger.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/items.h"
#include "runtime/held_back.h"
#include "runtime/os.h"

namespace {

// ---- Ctrl-C ------------------------------------------------------------------------------------

// While DuckDB works, another thread looks whether the user wants it to end.
struct {
    std::mutex lock;
    std::condition_variable changed;
    duck busy = nullptr;  // the connection that works
    std::string_view sql; // on this
    bool sleeps = false, ends = false;
    tal_thread* thread = nullptr;
} watch;

// DuckDB may fall, and the process with it, when it is stopped while it writes several Parquet files.
bool must_go_on(std::string_view sql) {
    const auto has = [&](std::string_view word) {
        const auto same = [](char a, char b) { return (a >= 'A' && a <= 'Z' ? char(a | ' ') : a) == b; };
        return std::search(sql.begin(), sql.end(), word.begin(), word.end(), same) != sql.end();
    };
    return has("parquet") && (has("per_thread_output") || has("file_size_bytes") || has("row_groups_per_file"));
}

void watch_connection(void*) {
    std::unique_lock guard(watch.lock);
    while (!watch.ends) {
        watch.sleeps = !watch.busy;
        if (watch.sleeps) watch.changed.wait(guard);
        else watch.changed.wait_for(guard, std::chrono::milliseconds(50));
        if (watch.busy && tal_interrupted() && !must_go_on(watch.sql))
            duck_ask(duckdb.connection_interrupt, watch.busy);
    }
}

class at_work {
public:
    at_work(duck connection, std::string_view sql) {
        const std::lock_guard guard(watch.lock);
        if (!watch.thread) watch.thread = tal_thread_start(watch_connection, nullptr);
        watch.busy = connection;
        watch.sql = sql;
        if (watch.sleeps) watch.changed.notify_one(); // short statements in a row need not wake it each time
    }
    ~at_work() {
        const std::lock_guard guard(watch.lock);
        watch.busy = nullptr;
    }
    at_work(const at_work&) = delete;
};

// ---- the log -----------------------------------------------------------------------------------

bool in_log = false; // what the user's function runs itself is not told to it
int held_back = 0;
std::vector<ref> untold; // rows

tal_t* log_function() {
    static const int64_t name = tal_sym_intern(".duckdb.onsql");
    return in_log ? nullptr : q_env_peek(name);
}

void tell(const ref& row) {
    tal_t* function = log_function();
    if (!function) return;
    const ref handler = share(function);
    in_log = true;
    {
        const q_dbg_trap trap; // what fails there is nobody's business
        const ref ignored = q_apply1(handler, row);
    }
    in_log = false;
}

void log_statement(qd_slot& slot, std::string_view sql, int64_t started, const qd_result& result, const failure& why) {
    if (!log_function()) return;
    const int64_t null = type_row<TAL_I64>::null();
    const bool ok = !why;
    ref keys = symbol_vector({"time", "dur", "ok", "conn", "rows", "ncols", "sql", "err"});
    ref values = tal_list_of(
        tal_timestamp(started), tal_timespan(q_ipc_now() - started), tal_bool(ok), tal_i32(slot.token()),
        tal_i64(ok ? result.row_count() : null), tal_i64(ok ? result.column_count() : null),
        tal_charv(sql_without(std::string(sql), sql_secrets(sql))), tal_charv(ok ? "" : q_err_text(why.get())));
    if (keys.failed() || values.failed()) return;
    ref row = tal_dict_new(std::move(keys), std::move(values));
    if (held_back) untold.push_back(std::move(row));
    else tell(row);
}

// ---- parameters --------------------------------------------------------------------------------

std::string number(int64_t n) { return std::to_string(n); }

// The values that one statement asks for.
struct bound_values {
    std::vector<duck_value> owned;
    std::vector<duck> values;
    std::vector<duck_text> names; // when they are given by name

    failure add(duck factory, tal_t* list, int64_t i) {
        const ref x = q_item(list, i);
        duck_value value;
        if (ref problem = q_duckdb_codec_bind_value(factory, x, &value)) return problem;
        values.push_back(value);
        owned.push_back(std::move(value));
        return {};
    }
};

failure bind(qd_slot& slot, duck statement, tal_t* parameters, bool is_last, bound_values* out) {
    if (!parameters) return {};
    uint64_t n = 0;
    if (failure why = duck_call(duckdb.sql_statement_get_parameter_count, statement, &n)) return why;
    if (parameters->type != TAL_DICT) {
        const int64_t given = q_count(parameters);
        if (!is_last) return q_duckdb_fail("bridge: a positional list binds one statement");
        if (given != int64_t(n))
            return q_duckdb_fail("Expected " + number(int64_t(n)) + " parameters, but " + number(given) +
                                 " were supplied");
        for (int64_t i = 0; i < given; ++i)
            if (failure why = out->add(slot.factory, parameters, i)) return why;
        return {};
    }
    std::vector<duck_text> markers(n);
    std::vector<int64_t> taken_by(n, -1);
    for (uint64_t i = 0; i < n; ++i)
        if (failure why = duck_call(duckdb.sql_statement_get_parameter_name, statement, i, &markers[i])) return why;
    const tal_t* keys = tal_dict_keys(parameters);
    for (int64_t i = 0; i < keys->len; ++i) {
        const std::string_view key = tal_sym_text(tal_sym_at(keys, i));
        const auto marker = std::find_if(markers.begin(), markers.end(),
                                         [&](std::string_view name) { return sql_same_name(name, key); });
        if (marker == markers.end()) continue; // another statement's
        int64_t& other = taken_by[size_t(marker - markers.begin())];
        if (other >= 0)
            return q_duckdb_fail("parameters " + std::string(tal_sym_text(tal_sym_at(keys, other))) + " and " +
                                 std::string(key) + " bind the same marker");
        other = i;
        out->names.push_back(*marker);
        if (failure why = out->add(slot.factory, tal_dict_vals(parameters), i)) return why;
    }
    return {};
}

} // namespace

qd_log_later::qd_log_later() { ++held_back; }
qd_log_later::~qd_log_later() {
    if (--held_back) return;
    for (const ref& row : std::exchange(untold, {})) tell(row);
}

// ---- results -----------------------------------------------------------------------------------

failure qd_result::open(duck_result result) {
    constexpr int known_after_first_chunk = 2005;
    answer = std::move(result);
    columns.clear();
    rows = first = 0;
    ended = false;
    duck_schema schema;
    {
        duck_error error;
        int status = duckdb.result_get_result_type(answer, &kind, error.out());
        if (!status) status = duckdb.result_get_schema(answer, schema.out(), error.out());
        if (status && status != known_after_first_chunk) return duck_failure(error);
    }
    if (!schema) {
        if (failure why = duck_call(duckdb.result_fetch_chunk, answer, early.out())) return why;
        ended = !early;
        if (failure why = duck_call(duckdb.result_get_result_type, answer, &kind)) return why;
        if (failure why = duck_call(duckdb.result_get_schema, answer, schema.out())) return why;
    }
    uint64_t n = 0;
    if (failure why = duck_call(duckdb.schema_get_count, schema, &n)) return why;
    for (uint64_t i = 0; i < n; ++i) {
        duck_text name{};
        duck type = nullptr;
        column c;
        if (failure why = duck_call(duckdb.schema_get_field, schema, i, &name, &type)) return why;
        if (failure why = duck_call(duckdb.logical_type_copy, type, c.type.out())) return why;
        c.name = std::string_view(name);
        columns.push_back(std::move(c));
    }
    return {};
}

failure qd_result::next(duck_chunk* chunk, int64_t* count) {
    chunk->reset();
    *count = 0;
    if (early) {
        *chunk = std::move(early);
    } else if (!ended) {
        problem = duck_call(duckdb.result_fetch_chunk, answer, chunk->out());
        ended = problem || !*chunk;
    }
    if (problem) return share(const_cast<tal_t*>(problem.get()));
    uint64_t n = 0;
    if (!*chunk) return {};
    if (failure why = duck_call(duckdb.data_chunk_get_size, *chunk, &n)) return why;
    if (kind == has_count && !rows && n == 1) { // how many rows the statement changed
        duck vector = nullptr;
        duck_view view{};
        if (duck_ask(duckdb.data_chunk_get_vector, *chunk, uint64_t(0), &vector) &&
            duck_ask(duckdb.vector_get_view, vector, &view))
            first = *static_cast<const int64_t*>(view.data);
    }
    rows += int64_t(n);
    *count = int64_t(n);
    return {};
}

failure qd_result::finish() {
    duck_chunk chunk;
    int64_t n;
    do {
        if (failure why = next(&chunk, &n); why && ended) return why;
    } while (chunk);
    return {};
}

int64_t qd_result::row_count() const {
    if (kind == has_rows) return rows;
    return kind == has_count && rows == 1 ? first : type_row<TAL_I64>::null();
}
int64_t qd_result::column_count() const {
    return kind == has_rows ? int64_t(columns.size()) : type_row<TAL_I64>::null();
}

// ---- statements --------------------------------------------------------------------------------

namespace {

// What a statement of the user's changes beyond rows.
void take_note(qd_slot& slot, duck statement) {
    constexpr int select = 1, transaction = 9;
    int type = 0;
    duck_text text{};
    duck_ask(duckdb.sql_statement_get_type, statement, &type);
    if (type != select) qd_forget_tables();
    if (type != transaction || !duck_ask(duckdb.sql_statement_get_text, statement, &text)) return;
    const std::string_view all = text;
    const std::string first = sql_lower(all.substr(std::min(all.find_first_not_of(" \t\r\n"), all.size()), 5));
    slot.in_transaction = first == "begin" || first == "start";
}

// What DuckDB or a parameter refused; what `take` refused is its answer.
enum class kind { any, on_rows, to_own_files, undo };
failure run_all(qd_slot& slot, const std::string& sql, tal_t* parameters, const qd_take& take, kind does,
                qd_result* result, ref* answer) {
    if (sql.find('\0') != sql.npos) return q_duckdb_fail("sql: a text cannot hold a zero byte");
    // What Ctrl-C ended is undone to the end. A file's writer that is stopped may wait for ever for its own threads.
    const at_work now(does == kind::undo || does == kind::to_own_files ? nullptr : slot.connection.get(), sql);
    duck_statements statements;
    duck_statement statement, next;
    if (failure why = duck_call(duckdb.parse_sql, slot.connection, sql.c_str(), statements.out())) return why;
    if (failure why = duck_call(duckdb.statement_iterator_next, statements, next.out())) return why;
    while (next) {
        statement = std::move(next);
        if (failure why = duck_call(duckdb.statement_iterator_next, statements, next.out())) return why;
        if (does == kind::any || does == kind::undo) take_note(slot, statement);
        bound_values given;
        if (failure why = bind(slot, statement, parameters, !next, &given)) return why;
        duck_result made;
        if (failure why = duck_call(duckdb.statement_execute, slot.connection, statement,
                                    given.names.empty() ? nullptr : given.names.data(), given.values.data(),
                                    given.values.size(), made.out()))
            return why;
        if (failure why = result->open(std::move(made))) return why;
        if (!next && take) *answer = take(*result);
        if (failure why = result->finish()) return why;
    }
    return {};
}

ref run(qd_slot& slot, std::string_view sql, tal_t* parameters, const qd_take& take, kind does) {
    tal_let_go();
    const int64_t started = q_ipc_now();
    qd_memory_heed(sql);
    qd_memory_share(0);
    qd_result result;
    ref answer;
    failure why = run_all(slot, std::string(sql), parameters, take, does, &result, &answer);
    if (why && q_err_is(why.get(), Q_ERR_DUCKDB)) // DuckDB repeats the statement in its errors
        why = q_duckdb_fail(sql_without(std::string(q_err_text(why.get())), sql_secrets(sql)));
    log_statement(slot, sql, started, result, why);
    if (why && tal_interrupted()) return q_err(Q_ERR_STOP);
    if (why) return why;
    return answer ? std::move(answer) : tal_null();
}

} // namespace

ref qd_run(qd_slot& slot, std::string_view sql, tal_t* parameters, const qd_take& take) {
    return run(slot, sql, parameters, take, kind::any);
}
ref qd_run_on_rows(qd_slot& slot, std::string_view sql, const qd_take& take) {
    return run(slot, sql, nullptr, take, kind::on_rows);
}
ref qd_run_to_own_files(qd_slot& slot, std::string_view sql, const qd_take& take) {
    return run(slot, sql, nullptr, take, kind::to_own_files);
}
void qd_undo(qd_slot& slot, std::string_view sql) { const failure ignored = run(slot, sql, nullptr, {}, kind::undo); }

void q_duckdb_watch_end() {
    {
        const std::lock_guard guard(watch.lock);
        watch.ends = true;
        watch.changed.notify_one();
    }
    if (watch.thread) tal_thread_join(std::exchange(watch.thread, nullptr));
    watch.ends = false;
}
