// Functions that cannot be written out in a phrase (functions.h) are called for one row after the other.
#pragma once

#include "interpreter/function.h"
#include "lang/run_state.h"
#include "ops/rows/row_set.h"

// The rows that a phrase is evaluated for.
struct phrase_rows {
    int64_t count;
    bool is_group = false;
    const row_set* some = nullptr; // of them, when the others' values are not used
    // Rows without these flags are of another branch: a function is not called for them.
    const uint8_t* flags = nullptr;
    bool chosen = true;
    const phrase_rows* around = nullptr; // the same rows, with more such flags
    mutable bool nobody_called = false;  // some function, as no row asked for it: its answers' type is not known
};

class phrase_scope { // while it lives, phrases see these rows
public:
    explicit phrase_scope(const phrase_rows& rows) : before(std::exchange(rows_of_phrase, &rows)) {}
    ~phrase_scope() { rows_of_phrase = before; }
    phrase_scope(const phrase_scope&) = delete;

private:
    const phrase_rows* before;
};

// Words that take a function and its arguments. An argument with an item for each row gives it that row's.
ref word_by_row();
ref word_by_row_or_group();           // in a group it is called once, with the group's columns
bool calls_by_row(const tal_t* form); // by these words, somewhere in it
// (word (fn [] column)): what is asked for a column, such as a total of it, needs all rows, whichever need the answer.
ref word_of_all_rows();
