// Values written where they lie, as assignments do it.
#pragma once

#include "qlang/behaviour/entry.h"
#include "qlang/run/nodes.h"

// An atom or vector, but no list and no enumeration.
inline bool is_plain(const tal_t* x) { return x && x->type != 0 && -TAL_ENUM < x->type && x->type < TAL_ENUM; }

// `x[i],:y`: a number behind those of an item that nobody else holds.
bool append_at(const item_place& place, const q_out& y);

// `d[k]:y` or `d[k]+:y` by its node, for a key that the dictionary lacks; false when it has to be done properly.
bool add_entry_of(const q_node& self, tal_t* dict, const q_out& key, const q_out& y);

// Any value, borrowed, as item i of a list or vector where nothing but that item changes; false when it has to be done
// properly.
bool store_value(tal_t* v, int64_t i, q_out y);

// `x[0 2]:y`, or with a verb `x[0 2]+:y`, for a few numbers; false, and nothing has changed, when it has to be done properly.
bool change_several(tal_t* x, const q_out& at, const q_out& y, std::optional<tal_op> op = {});

// Whether a list stays one with a record in this place.
bool stays_apart(tal_t* list, int64_t at, const tal_t* record);
// A record in the place of an item, where that is so; false when it has to be done properly.
bool store_beside(tal_t* list, int64_t at, const q_out& record);
// `d[k]:()!()` beside records that lie in a table; false when it has to be done properly.
bool store_apart(tal_t* dict, const q_out& key, const q_out& y);
// `x[i],:entry` for a record and one entry; false when it has to be done, perhaps again, properly.
bool enters_part(tal_t* x, const item_place& place, const q_out& entry);

// A record as row i of a table, or under a key; false when it has to be done properly.
bool store_record(tal_t* x, const q_out& i, const q_out& y);
// The same for its fields. Without names they are those of the table, in its order.
bool store_record(tal_t* x, const q_out& i, const tal_t* names, std::span<const q_out> cells);

namespace run {
// A short value that others have too, before it is changed: whether there was anything to do.
bool copy_shared(tal_t*& x);
// What amend_last answers when all but x has been computed, which lies from the second place on.
q_out amend_with(const q_node& self, tal_t** locals, val* given);
// `@[x;i;f]` with what f has answered for the item. When it fails x is as it was.
ref with_item(ref& x, const q_out& i, ref item, const tal_t* f);
} // namespace run

// Places as in entry.h that may be written to, since nobody else holds anything on the way.
inline item_place own_place(tal_t* x, const q_out& i) {
    return x->type != TAL_DICT || held_alone(x, TAL_DICT) ? q_place(x, i) : item_place{tal_items(x)[1], -1};
}
item_place own_place(tal_t* x, const q_out& i, const q_out& j);
// The same for a table, keyed or not, whose columns may be written to where nobody else holds them.
inline bool has_own_rows(const tal_t* x) {
    const auto halves = [](const tal_t* both) { return reinterpret_cast<tal_t* const*>(both + 1); };
    const bool keyed = x->type == TAL_DICT;
    const tal_t* const table = keyed ? halves(x)[1] : x;
    // A stored table is stored nowhere once it changes.
    return (!keyed || held_alone(x, TAL_DICT)) && held_alone(table, TAL_TABLE) && !table->word[0] && !table->word[1] &&
           held_alone(halves(table)[1], TAL_LIST);
}
tal_t* own_part(tal_t* x, const q_out& i); // a part of a list or of a dictionary's values; null for others
