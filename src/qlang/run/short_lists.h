// Lists of a few values, made and taken apart in loops. Each answers false for other values, which go the general way to the
// same answer.
#pragma once

#include "qlang/run/nodes.h"
#include "qlang/run/short_vectors.h"

// A list of what `item(i)` answers: a value, or an error, which then is the answer.
template <class F>
ref q_short_list(int64_t n, F&& item) {
    ref list = tal_list_new(n);
    if (list.failed()) return list;
    auto** const items = reinterpret_cast<tal_t**>(list.get() + 1);
    for (int64_t i = 0; i < n; ++i) {
        ref made = item(i);
        if (made.failed()) return made;
        items[i] = made.detach();
        list->len = i + 1;
    }
    return list;
}

// Items of a list again and again from one on, where they are vectors, so that it stays a list.
bool q_short_items(tal_t* list, int64_t from, int64_t n, val& out);

// `d x` for several keys in a vector.
bool q_short_entries(val_out dict, val_out keys, val& out);
bool q_short_take_names(val_out names, val_out dict, val& out); // `` `a`b#d ``
// `` all`a`b in key d `` and `` any`a`b in key d ``; null for other words.
q_quick_pair q_names_among_keys(const q_op_row* word);
bool q_short_drop_names(val_out names, val_out dict, val& out); // `` `a _ d ``, `` `a`b _ d ``
// `x i` where i is a vector of places, all there, or a list of such vectors; `d i` as above.
bool q_short_at(const val_out& x, const val_out& i, val& out);
// The same of two vectors, written over `room` where that has the size and is none of the two.
bool q_short_pick(const val_out& x, const val_out& i, ref& room);

q_quick_pair q_kept_by_length(tal_op op); // `x where n<count each x`, with x and n

bool q_short_join_lists(const val_out& x, const val_out& y, val& out); // `x,y` where both are such lists

// `f each x` of a few items, where a word is quick with all of them.
bool q_short_each(q_quick_word f, const val_out& x, val& out);
// `x f'y`, `x f\:y` and `x f/:y` in the same way, also of what iterators make of words and arithmetic, as `x,/:\:y`.
bool q_is_short_function(const tal_t* f);
bool q_short_each(const tal_t* word, q_iter_id iter, const val_out& x, const val_out& y, val& out);

// `next/[x]`, or with `all` `next\[x]`, where a vector or dictionary says what comes next: a way up through parents.
bool q_short_way(const val_out& next, const val_out& x, bool all, val& out);
int64_t q_length_of_way(const val_out& next, const val_out& x); // `count next\[x]`; 0 for what goes the general way

// `@[x;i;f]` or `@[x;i;f;y]` of a word, with three or four given (short_amends.cpp).
bool q_short_amend(const val_out* given, int n, val& out);
bool q_short_amend_cell(const val_out* given, val& out); // `.[x;(i;j);f;y]` of a list of vectors

// `t[i;`c]` for several rows of a table, and `m[i;j]` for several rows or columns of a list of vectors.
bool q_short_cells(const val_out& x, const val_out& rows, const val_out& columns, val& out);
bool q_short_prior(const tal_t* verb, const val_out& before, const val_out& x, val& out); // `0+':x` of longs
bool q_short_deltas(const tal_t* f, const val_out& x, val& out);                          // `f x` where f is `-':`
bool q_short_column(const val_out& x, const val_out& j, val& out);                        // `x[;j]`
bool q_short_in(const val_out& x, const val_out& y, val& out); // `x in y` of two vectors of one type
bool q_short_raze(val_out x, val& out);
bool q_short_flip(val_out x, val& out);
bool q_short_reverse(val_out x, val& out); // also of a vector
