// Items and lists as q sees them: counts, items of any value, and results made item by item, which
// become a typed vector or a table where they can.
#pragma once

#include "qlang/q_type.h"

int64_t q_count(const tal_t* x);   // what `count` answers; -1 for an error
bool q_iterates(const tal_t* x);   // a list, vector or table: atoms, dictionaries and functions are taken whole
bool q_is_list(const tal_t* x);    // a list or vector, enumerations included
ref q_item(tal_t* x, int64_t i);   // an item within the count; rows are dictionaries; an atom is its own item

// Borrowed values as one: atoms of one type a vector, records with the same keys a table, else a list.
ref q_collect(tal_t* const* items, int64_t n);
ref q_list_collapse(ref list);      // the same for a list that is there already; other values as they are
ref q_list_uncollapse(tal_t* x);    // a list of the items
ref q_typed_empty_like(ref x, tal_t* prototype); // an empty list takes the prototype's item type

// Collects results one at a time, n or more. `done` answers what q_collect would.
class q_results {
public:
    explicit q_results(int64_t n) : list(tal_vec_of_len(TAL_LIST, n)) {
        if (list.failed()) problem = std::move(list);
        else list->len = 0;
    }
    // False when the item is an error, or after one; `done` answers it.
    bool add(ref item) {
        if (problem) return false;
        if (!item || item.failed()) {
            problem = item ? std::move(item) : q_err(Q_ERR_TYPE);
            return false;
        }
        if (list->len == tal_vec_capacity(list)) list = tal_vec_reserve(std::move(list), 2 * list->len + 4);
        if (list.failed()) problem = std::move(list);
        else tal_items(list)[list->len++] = item.detach();
        return !problem;
    }
    ref done() { return problem ? std::move(problem) : q_list_collapse(std::move(list)); }
    ref done_as_list() { return problem ? std::move(problem) : std::move(list); }

private:
    ref list, problem;
};
