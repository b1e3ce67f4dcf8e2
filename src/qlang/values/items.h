// Items and lists as q sees them: counts, items of any value, and results made item by item, which
// become a typed vector or a table where they can.
#pragma once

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

// Collects results one at a time, n or more: into a vector as long as they are atoms of one type, without keeping
// the atoms. Ends with 'stop when that is asked for, so that no loop that fills one need look.
class q_results {
public:
    explicit q_results(int64_t n) : room(n) {}
    // False when the item is an error, or after one; `done` answers it.
    bool add(ref item);
    template <class T>
    bool add_item(typename T::item x); // the same for a number that is no atom yet
    ref done();                        // what q_collect would answer
    ref done_as_list();

private:
    bool start(int8_t type);
    bool loosen();
    bool go_on();
    bool has_room() { return (out->len < room && (out->len & 1023)) || go_on(); }
    int64_t room;
    ref out, problem;
};

template <class T>
bool q_results::add_item(typename T::item x) {
    if (!out && !problem && !start(T::code)) return false;
    if (problem || out->type != T::code) return add(make_atom<T>(x));
    if (!has_room()) return false;
    if (T::is_null(x)) out->attrs |= TAL_ATTR_HAS_NULLS;
    tal_data<typename T::item>(out)[out->len++] = x;
    return true;
}

template <class F>
ref q_each_item(tal_t* list, F&& f) {
    q_results answers(list->len);
    for (int64_t i = 0; i < list->len; ++i) {
        const ref item = q_item(list, i);
        if (!answers.add(f(item))) break;
    }
    return answers.done();
}
