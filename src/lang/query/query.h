// What the forms that read and change tables share: a query's dictionary read once, the rows in force, and phrases,
// which are expressions over the columns.
#pragma once

#include <vector>

#include "lang/code.h"
#include "lang/query/by_row.h"
#include "ops/plan/plan.h"
#include "vec/dict.h"

// Evaluates every form as it stands, without the engine's ways, so that tests can compare.
extern bool talric_query_plain;
// From so many rows on a plan is improved before it runs: it takes as long as looking at some thousand.
extern int64_t talric_query_improved_from;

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
    ref source() const;                                              // what `from:` gives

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

    const std::vector<int64_t>& names() const { return columns; } // of the columns that it reads
    bool is_row_number() const;                                   // `i`
    ref value(const phrase_rows& rows, const std::vector<tal_t*>& columns) const;

private:
    tal_t* form; // borrowed
    std::vector<int64_t> columns;
    bool plain_column = false;
    ref function; // of the columns; absent for one column, and for what stands for itself
};

// The word that a form calls, when it is one of the engine's; null for anything else.
const tal_t* word_of_call(const tal_t* form);
bool names_column(const tal_t* table, const tal_t* form); // a name, quoted or not

// `asc`, `desc` and `take`: which rows remain, in which order.
struct query_order {
    std::vector<std::pair<int64_t, bool>> keys; // a column, and whether it descends
    bool takes = false, range = false;
    int64_t start = 0, count = 0;

    failure open(const talric_query& query);
    bool changes() const { return takes || !keys.empty(); }
    int taken(plan& steps, int rows) const; // `take`, as a step
};
