// Verbs and words on vectors of a few items, for loops that make them again and again: nothing but the loop over the items.
// Each answers false for other values, which go the general way to the same answer.
#pragma once

#include "interpreter/machine.h"

constexpr int64_t few_items = 64;

// A list of what `item(i)` answers: a value, or an error, which then is the answer.
template <class F>
ref q_short_list(int64_t n, F&& item) {
    ref list = tal_list_new(n);
    for (int64_t i = 0; i < n && !list.failed(); ++i) {
        ref made = item(i);
        if (made.failed()) return made;
        tal_items(list)[list->len++] = made.detach();
    }
    return list;
}

// Longs or floats without nulls, one of them alone, added, subtracted or multiplied. The answer is written over `room`
// where that has the size.
bool q_short_verb(tal_op op, const val_out& x, const val_out& y, ref& room);

bool q_short_sum(val_out x, val& out);
// `x,y` of one type
bool q_short_join(const val_out& x, const val_out& y, ref& room);
inline bool q_short_join(val_out x, val_out y, val& out) {
    ref joined;
    return q_short_join(x, y, joined) && (out = val(std::move(joined)), true);
}
bool q_short_raze(val_out x, val& out);
bool q_short_repeat(val_out n, val_out x, val& out); // `raze n#enlist x`
// `n#x`, `n _ x` where x has so many items, and the part of x that `n#from _ x` is.
bool q_short_take(val_out n, val_out x, val& out);
bool q_short_drop(val_out n, val_out x, val& out);
bool q_short_part(val_out n, val_out from, val_out x, val& out);
