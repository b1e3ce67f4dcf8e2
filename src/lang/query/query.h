// What the forms that read and change tables share: a query's dictionary read once, the rows in force, and phrases,
// which are expressions over the columns.
#pragma once

#include <vector>

#include "lang/code.h"
#include "lang/query/by_row.h"
#include "ops/rows/named_columns.h"
#include "ops/rows/row_set.h"
#include "vec/dict.h"

// Evaluates every form as it stands, without the engine's ways, so that tests can compare.
extern bool talric_query_plain;

inline constexpr int64_t query_columns_max = 16; // keys, outputs, sort columns

struct named_form {
    int64_t name;
    tal_t* form; // borrowed
};

struct talric_query {
    const char* word; // begins its messages
    const talric_place& place;
    tal_t *from = nullptr, *where = nullptr, *by = nullptr; // as they were read; null when absent
    tal_t *take = nullptr, *nearest = nullptr;              // of `select`, as are
    std::vector<named_form> sorts, outputs;                 // `asc` and `desc`; whatever has another name

    failure read(tal_t** args, int64_t n);
    ref eval(tal_t* form) const { return tal_eval_at(place, form); } // outside of the table

    // What a form of the query gave. When that is an error, the trace says where the form stands.
    ref at(const tal_t* form, ref value) const {
        if (value.failed()) note_failure(place, as_written(form));
        return value;
    }

    // Phrases in which calls of functions are written out (functions.h), each with the one that was read.
    std::vector<std::pair<ref, tal_t*>> written_out = {};
    bool calls_by_row = false; // some functions are still called
    const tal_t* as_written(const tal_t* form) const;
    void restore(); // every phrase as it was read
};

// The rows of a table that a query still looks at. A column is gathered when a phrase names it, and once only.
class query_rows {
public:
    explicit query_rows(tal_t* table) : table(table), in_force(row_set::all(tal_table_nrows(table))) {}

    tal_t* const table;
    const row_set& rows() const { return in_force; }
    int64_t count() const { return in_force.count(); }
    failure set(row_set rows);
    ref column(int64_t name); // `i`, where no column has that name, numbers the rows
    // Of an expression over the columns. At `some` of the rows it sees the others too: (- price (avg price)).
    ref value(const talric_query& query, tal_t* form, const row_set* some = nullptr);

    // Keeps the rows that meet a query's `where`.
    failure where(const talric_query& query);

    phrase_rows phrases_see() const { return {.count = count(), .some = wanted}; }

private:
    failure keep(const ref& flags);
    const row_set* wanted = nullptr; // by who asks for a value at some rows
    row_set in_force;
    named_columns read;
};

// What a form changes: a value, or the global that a symbol names. Whoever else holds the value keeps the old one.
struct query_target {
    ref value;
    int64_t name = -1;

    query_target() = default;
    ~query_target();
    failure open(const char* word, ref given);
    void take();             // from its global, which has `value` again at the end: it can change where it lies
    ref finish(ref changed); // the name when it was given, else the value

private:
    bool taken = false;
    ref answer; // the name
};

// An expression over the columns of a table, lowered once.
class phrase {
public:
    phrase(const talric_query& query, const tal_t* table, tal_t* form);

    bool reads_rows() const { return !columns.empty(); }
    bool is_column() const { return plain_column; }
    bool is_row_number() const; // `i`

    // `column` answers a column by its name, at these rows.
    template <class F>
    ref value(const phrase_rows& rows, F&& column) const {
        if (!function) return plain_column ? column(columns[0]) : share(form);
        if (function.failed()) return function.share();
        std::vector<ref> held;
        std::vector<tal_t*> args;
        for (const int64_t name : columns) {
            held.push_back(column(name));
            if (held.back().failed()) return std::move(held.back());
            args.push_back(held.back());
        }
        const phrase_scope scope(rows);
        return call(args);
    }
    ref value(query_rows& rows) const {
        return value(rows.phrases_see(), [&](int64_t name) { return rows.column(name); });
    }

private:
    tal_t* form; // borrowed
    std::vector<int64_t> columns;
    bool plain_column = false;
    ref function; // of the columns; absent for one column, and for what stands for itself

    ref call(std::vector<tal_t*>& args) const;
};

// The word that a form calls, when it is one of the engine's; null for anything else.
const tal_t* word_of_call(const tal_t* form);
bool names_column(const tal_t* table, const tal_t* form); // a name, quoted or not

// ---- results -----------------------------------------------------------------------------------------------

// A phrase's value as a column of n rows: what is not as long stands in each of them.
ref column_of(ref value, int64_t n);
// A table of these columns, which are of one length.
ref table_of(const std::vector<int64_t>& names, const std::vector<ref>& columns);

// `asc`, `desc` and `take`: which of n rows remain, in which order. `column` answers a sort column by its name. Absent
// when all rows stay as they are.
struct query_order {
    std::vector<std::pair<int64_t, bool>> keys; // a column, and whether it descends
    bool takes = false, range = false;
    int64_t start = 0, count = 0;

    failure open(const talric_query& query);
    bool changes() const { return takes || !keys.empty(); }
    std::pair<int64_t, int64_t> stretch(int64_t n) const;       // of the sorted rows, that remains
    ref rows(int64_t n, const std::vector<ref>& columns) const; // a long vector
};
