// Amending by index. A level takes the item that changes out of its container, amends it and puts it
// back, so that what nobody else holds changes in place; whatever fails puts everything back first.
#pragma once

#include "qlang/behaviour/indexing.h"
#include "qlang/run/nodes.h"

// What happens to an item: it becomes y, or f[item;y], or f[item].
struct q_change {
    tal_t* f;
    const q_op_row* row;
    bool appends;               // f is `,`
    bool assigns;               // y is stored, and turns from int into long or back where needed
    bool extends;               // `x[i],:y`, where y may be one more item
    q_quick_fn quick = nullptr; // f for plain numbers

    ref apply(tal_t* item, tal_t* y) const;
    ref append(ref&& item, tal_t* y) const; // for those that do
};

ref q_amend(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y);
ref q_amend_dict(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y);
ref q_amend_table(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y);

ref q_amend_item(ref&& list, int64_t p, q_path rest, const q_change& c, tal_t* y);
// A list of indexes, each with its part of y.
using q_amend_fn = ref (*)(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y);
ref q_amend_each(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y, q_amend_fn amend = q_amend);

ref q_index_assign(tal_t* x, tal_t* y); // `:` as a function: y

// Amends x and answers it, in place where nobody else holds it; x stays with the caller, as it was,
// when that fails. Without `f` the items become y; without y they become f[item].
ref q_index_amend(ref&& x, tal_t* const* path, int64_t n, tal_t* f, tal_t* y);
// The same for a variable, as in `x[i],:y`, where y may be one more item.
ref q_variable_amend(ref&& x, tal_t* const* path, int64_t n, tal_t* f, tal_t* y);
// What `@[x;i;f;y]` answers, or with `deep` `.[x;i;f;y]`, as above.
ref q_amended(ref&& x, tal_t* i, tal_t* f, tal_t* y, bool deep);
