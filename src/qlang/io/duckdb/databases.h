// Connections to DuckDB. The process has one instance of it, with a main database; every other database is attached to
// that, and each handle has a connection of its own.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "qlang/io/duckdb/api.h"

struct qd_map;
struct qd_bound;
inline constexpr int qd_slots = 64;
inline constexpr std::string_view qd_absent_column = "tbl";

struct qd_slot {
    duck_connection connection;
    duck factory = nullptr; // the connection's own, which makes types and values
    int catalog = -1;       // -1: the main database
    uint32_t generation = 0;
    std::string error;                                            // why its last request failed
    bool in_transaction = false;                                  // that the user began
    std::map<std::string, std::shared_ptr<const qd_bound>> bound; // what is known of its tables
    int64_t binds = 0, hits = 0, rebinds = 0, dropped = 0;
    duck_collection absent;       // stands for _q_schema and _q_batch where there is none, with this column and no rows
    bool* found_absent = nullptr; // it stands for any table then, and this tells that it did

    bool live() const { return connection.get() != nullptr; }
    int32_t token() const; // what q has of it; that of a closed connection is never taken for the next one's
};
ref qd_open_main();                   // its name as a handle
ref qd_open(tal_t* name, tal_t* how); // the token of a new connection
ref qd_close(qd_slot& slot);
qd_slot* qd_resolve(tal_t* handle); // null for what is no open connection
void qd_forget_tables();            // of all connections: one may have changed what another one knows
extern std::string qd_last_error;   // why the last request of all failed

// ---- running SQL -------------------------------------------------------------------------------

// What a statement answers, read chunk by chunk. It has taken effect when the last one was read.
class qd_result {
public:
    struct column {
        std::string name;
        duck_type type;
    };

    failure open(duck_result answer);
    failure next(duck_chunk* chunk, int64_t* rows); // null at the end
    bool at_end() const { return ended && !early; }
    failure finish(); // reads what is left; the first failure of reading, if any

    std::vector<column> columns;
    int64_t row_count() const;    // rows, or how many were changed; null when that has no meaning
    int64_t column_count() const; // null for what has no rows

private:
    enum { has_rows, has_count, has_nothing };
    duck_result answer;
    duck_chunk early; // read to learn the columns
    int kind = has_nothing;
    bool ended = true;
    int64_t rows = 0, first = 0;
    failure problem;
};

// Runs all statements of a text and gives the last one's result to `take`, whose value is the answer. Parameters are
// a list, a dictionary by name, or null.
using qd_take = std::function<ref(qd_result&)>;
ref qd_run(qd_slot& slot, std::string_view sql, tal_t* parameters = nullptr, const qd_take& take = {});
// The same for SQL of ours that changes rows at most, so that what is known of tables stays true.
ref qd_run_on_rows(qd_slot& slot, std::string_view sql, const qd_take& take = {});
// The same where rows go into files that are removed unless they are whole: Ctrl-C ends the rows (qd_source), not the writer.
ref qd_run_to_own_files(qd_slot& slot, std::string_view sql, const qd_take& take);
void qd_undo(qd_slot& slot, std::string_view sql); // which Ctrl-C does not end

// .duckdb.onsql may run SQL itself, which must not become a part of a transaction of ours: it is told afterwards.
class qd_log_later {
public:
    qd_log_later();
    ~qd_log_later();
    qd_log_later(const qd_log_later&) = delete;
};
ref q_duckdb_codec_result_to_table(qd_result& result);
// The same where more is known of the columns than DuckDB's types say.
using qd_refine = std::function<void(const std::string& name, qd_map* map)>;
ref qd_read_table(qd_result& result, const qd_refine& refine);

// ---- values for DuckDB -------------------------------------------------------------------------

ref q_duckdb_codec_bind_value(duck factory, tal_t* x, duck_value* out); // fails, or is absent

// ---- the program -------------------------------------------------------------------------------

void q_duckdb_register();
void q_duckdb_reset();
void q_duckdb_watch_end();                          // nobody asks for Ctrl-C any more
void q_duckdb_main_path_set(std::string_view path); // -duckdb
bool q_duckdb_has_main_path();                      // given so, or by VORLEN_DUCKDB_MAIN
