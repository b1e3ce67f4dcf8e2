// Items and lists as q sees them: counts, items of any value, and results made item by item, which
// become a typed vector or a table where they can.
#pragma once

#include "interpreter/results.h"
#include "qlang/values/type_letters.h"

int64_t q_count(const tal_t* x); // what `count` answers; -1 for an error
bool q_iterates(const tal_t* x); // a list, vector or table: atoms, dictionaries and functions are taken whole
ref q_item(tal_t* x, int64_t i); // an item within the count; rows are dictionaries; an atom is its own item

// Borrowed values as one: atoms of one type a vector, records with the same keys a table, else a list.
ref q_collect(tal_t* const* items, int64_t n);
inline ref q_enlist(tal_t* x) { return q_collect(&x, 1); }
// The same for one item of x. A row of a table is cut out as a table: what lies in its cells, tables too, is not
// taken apart and put together again at each level.
ref q_collect_item(tal_t* x, int64_t i);
ref q_list_collapse(ref list);                   // the same for a list that is there already; other values as they are
ref q_list_uncollapse(tal_t* x);                 // a list of the items
ref q_typed_empty_like(ref x, tal_t* prototype); // an empty list takes the prototype's item type

bool q_holds_lists(const tal_t* x); // a general list with a list among its items
template <class F>
ref q_each_item(tal_t* list, F&& f); // what f answers for the items of a general list, collected

// Answers collected as q has them. Ends with 'stop where `results` says "cancel".
class q_results : public results {
public:
    explicit q_results(int64_t n) : results(n, true) {}
    ref done(); // what q_collect would answer
    ref done_as_list();
};

template <class F>
ref q_each_item(tal_t* list, F&& f) {
    q_results answers(list->len);
    for (int64_t i = 0; i < list->len; ++i) {
        const ref item = q_item(list, i);
        if (!answers.add(f(item))) break;
    }
    return answers.done();
}
