// SQL that turns a value into one of another type without losing anything on the way.
#pragma once

#include <string>

#include "qlang/io/duckdb/sql_types.h"

struct sql_type {
    std::string text; // as DuckDB spells it
    qd_map map;
};
failure sql_type_named(duck factory, std::string_view text, sql_type* out); // fails for what is not one type alone

// What stands beside a value: expressions, empty where nothing does.
struct sql_companions {
    std::string hi, raw, tzoff;
    bool any() const { return !hi.empty() || !raw.empty() || !tzoff.empty(); }
};
std::string sql_cast(const std::string& x, const sql_type& from, const sql_type& to,
                     const sql_companions& beside = sql_companions());
// The same as INSERT does it for a table that others made: rounded to the column's digits, and a failure where the value
// does not fit.
std::string sql_inserted(const std::string& x, const sql_type& from, const sql_type& to);
