// q columns with records in them, as DuckDB keeps them: the fields of all rows, and the items of all lists, as columns of
// their own. Any other column stays as it is.
#pragma once

#include "qlang/io/duckdb/write_columns.h"

class qd_staged {
public:
    // Dictionaries with the same names and tables are a STRUCT, lists of one length whose items differ a TUPLE; a MAP or
    // UNION has to be declared.
    failure take(tal_t* column, const qd_map* declared = nullptr);
    failure write(duck vector, int64_t first, int64_t row, int64_t count, qd_masks masks = {}) const;

    // Fields that are NULL, as a record of booleans says; false when it has another shape.
    bool mark(const qd_staged& flags);

    qd_map map;

private:
    failure take_lists(tal_t* column, const qd_map* declared);
    failure take_pairs(tal_t* column, const qd_map& declared);
    failure take_fields(tal_t* column, const qd_map* declared);
    failure take_members(tal_t* column, const qd_map* declared);
    failure take_tuples(tal_t* column);
    failure add_part(std::string name, ref column, const qd_map* declared);
    void add_absent(const qd_field& declared);
    failure add_values(std::string name, tal_t* column, const std::vector<int32_t>& places, const qd_map* declared);

    ref values;
    std::vector<qd_staged> parts; // fields, or what lists hold
    std::vector<int64_t> starts;  // of lists and MAPs: each row's first item, and the end
    std::vector<uint8_t> tags;    // of a UNION: each row's member
    ref nulls;                    // rows that are NULL
    bool is_absent = false;       // all rows are
};
