// q tables kept in DuckDB. What its types do not say of a column stands in the table _q_schema beside them: which q type
// it had, whether it was a key, its attribute and enumeration. Column i numbers the rows.
#pragma once

#include "qlang/io/duckdb/databases.h"

enum class qd_write { replace, append, upsert };

ref q_duckdb_store(qd_slot& slot, tal_t* name, tal_t* x, qd_write how); // a table, or (table;types); answers the name
ref q_duckdb_fetch(qd_slot& slot, tal_t* name);                         // the same table back
// Its columns: col, dtype, logical, iskey, enumdom. SQL's answers take such a table for what its own types do not say.
ref q_duckdb_describe(qd_slot& slot, tal_t* name);
ref q_duckdb_meta(qd_slot& slot, tal_t* name);   // as `meta` has it
ref q_duckdb_rows(qd_slot& slot, tal_t* name);   // how many
ref q_duckdb_unbind(qd_slot& slot, tal_t* name); // asks anew about it next time
ref q_duckdb_info(qd_slot& slot, tal_t* name);   // its description, or for :: which tables are known
// SQL's answer as such a table says, and with its own description when that is asked for.
ref q_duckdb_query(qd_slot& slot, std::string_view sql, tal_t* parameters, tal_t* types, bool with_types);
// A q table as part of a statement, which stands before and behind it; `types` describes the columns that the rows are
// for, if there are some already. And a table's description.
ref q_duckdb_pass(qd_slot& slot, tal_t* x, std::string_view before, std::string_view behind, tal_t* types = nullptr,
                  bool to_own_files = false);
ref q_duckdb_kinds(qd_slot& slot, tal_t* x);
ref q_duckdb_remove(qd_slot& slot, tal_t* name); // a table or view
ref q_duckdb_quoted_name(tal_t* name);           // as SQL has it
