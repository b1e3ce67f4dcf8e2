// What is known of a connection's tables: their names as SQL has them, their columns, and what the catalogue _q_schema
// tells of these. It is asked once, and kept until SQL may have changed it.
#pragma once

#include <memory>

#include "qlang/io/duckdb/databases.h"
#include "qlang/io/duckdb/sql_types.h"

inline constexpr std::string_view qd_catalogue = R"("main"."_q_schema")";
inline constexpr const char* qd_newest_catalogue_column = "enumdom";

// An answer that is read cell by cell.
class qd_answer {
public:
    failure ask(qd_slot& slot, const std::string& sql) {
        return take(qd_run_on_rows(slot, sql, q_duckdb_codec_result_to_table));
    }
    failure take(ref result);
    int64_t rows() const;
    std::string text(const char* column, int64_t row) const; // empty where there is none
    int64_t number(const char* column, int64_t row = 0) const;
    bool has(std::string_view column) const;

private:
    ref cell(const char* column, int64_t row) const;
    ref table;
};

struct qd_name {
    std::vector<std::string> parts; // database, schema, table: the last ones
    std::string sql;
};
failure qd_read_name(tal_t* x, qd_name* out);

struct qd_note { // what the catalogue, or a table like it, says of a column
    std::string column, logical, attribute, domain;
    bool is_key = false;
};
using qd_notes = std::vector<qd_note>;
const qd_note* qd_note_of(const qd_notes& notes, std::string_view column);
std::string qd_index_column(const qd_notes& notes);         // which numbers the rows; empty when none does
qd_refine qd_refine_by(const qd_notes& notes);              // which must stay while that is used
ref qd_with_notes(const ref& table, const qd_notes& notes); // the table as q had it

struct qd_bound_column {
    std::string name, type, own; // own: what DuckDB's type means without a note
    bool has_default = false;    // or is calculated from others
};
// Of a table with col, and if you like logical, iskey, enumdom, attr; with `columns` also dtype.
failure qd_read_notes(tal_t* types, qd_notes* notes, std::vector<qd_bound_column>* columns = nullptr);
struct qd_bound {
    qd_name name;
    std::string catalogue;                // of the database that it is in
    std::string key;                      // its name there
    bool has_catalogue = false;           // with all columns that we write
    std::vector<qd_bound_column> columns; // none: there is no such table
    qd_notes notes;
    int64_t time = 0; // when it was asked
};
using qd_table = std::shared_ptr<const qd_bound>;

failure qd_bind(qd_slot& slot, tal_t* name, qd_table* out);           // fails when there is no such table
failure qd_bind_or_absent(qd_slot& slot, tal_t* name, qd_table* out); // for one that may be made

ref qd_description(const std::vector<qd_bound_column>& columns, const qd_notes& notes); // as a table
