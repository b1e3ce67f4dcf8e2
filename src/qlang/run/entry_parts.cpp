// Records under keys, as loops build them: `d[k],:(enlist name)!enlist y` and `d[k]:record`. Those of the same names lie
// together in a table, all others in a list.
#include "qlang/behaviour/append.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_records.h"
#include "qlang/values/items.h"

using namespace on_registers;

static tal_t* names_of(const tal_t* record) { return tal_items(const_cast<tal_t*>(record))[0]; }

// Most differ in their first name.
static bool are_alike(const tal_t* names, const tal_t* others) {
    // The first symbols are compared only when both have one, so two empty lists of names still
    // reach tal_equal.
    const bool plain = has_names(names) && has_names(others) && names->len && others->len;
    return (!plain || *whole<int32_t>(names) == *whole<int32_t>(others)) && tal_equal(names, others);
}

// One neighbour with other names proves that the records cannot all share a table. False proves
// nothing, only that this neighbour does not settle it.
bool stays_apart(tal_t* list, int64_t at, const tal_t* record) {
    if (list->len < 2) return false;
    // The neighbour is item 1 for position 0, and item 0 for all other positions.
    const tal_t* const other = tal_items(list)[at == 0];
    return other && (other->type != TAL_DICT || !are_alike(names_of(other), names_of(record)));
}

bool store_beside(tal_t* list, int64_t at, const q_out& y) {
    auto* const record = reinterpret_cast<tal_t*>(y.word);
    if (y.word < val::boxed || is_row(y) || record->type != TAL_DICT || !held_alone(list, TAL_LIST)) return false;
    // Only an entry that exists is replaced; a position at the end is refused, as is an empty one.
    if (at >= list->len || !tal_items(list)[at] || !stays_apart(list, at, record)) return false;
    list->word[1] = 0; // what it knew of the kinds of its items
    return owner(tal_items(list)[at]) = share(record), true;
}

// Adds a record without names under a new key. Such a record has no column to stand in, so a table
// of at most 16 rows is first turned into a list of records.
bool store_apart(tal_t* dict, const q_out& key, const q_out& y) {
    constexpr int64_t few = 16;
    const auto* const record = reinterpret_cast<const tal_t*>(y.word);
    if (y.word < val::boxed || is_row(y) || record->type != TAL_DICT || !is_collection(names_of(record))) return false;
    tal_t *const keys = tal_items(dict)[0], *&values = tal_items(dict)[1];
    if (names_of(record)->len || !held_alone(dict, TAL_DICT) || keys->type == TAL_TABLE) return false;
    // Only -1 will do: any other answer of q_entry_of, as a key that is found, is refused.
    if (tal_table_nrows(values) > few || !tal_table_ncols(values) || q_entry_of(keys, key) != -1) return false;
    ref rows = q_catch_full([&] { return q_list_uncollapse(values); });
    if (rows.failed() || rows->type != TAL_LIST) return false;
    // The table is kept until the entry is made, so that a refusal can put it back.
    ref table = std::exchange(owner(values), std::move(rows));
    if (q_add_entry(dict, key, y)) return true;
    owner(values) = std::move(table);
    return false;
}

// The one record that a dictionary has is the row of a table: a name more is a column more.
static bool widens(tal_t*& table, const q_out& name, tal_t* value) {
    if (!held_alone(table, TAL_TABLE) || table->word[0] || table->word[1] || tal_table_nrows(table) != 1) return false;
    if (!held_alone(tal_items(table)[1], TAL_LIST)) return false;
    const int64_t known = tal_table_find_col(table, name.payload);
    // The value comes as a list of one item, which is a whole column for a table of one row. With
    // `a` there and `b` entering, the row gets columns `a` and `b`.
    if (known >= 0) return tal_table_set_col_idx(table, known, value), true;
    return !replace(owner(table), tal_table_add_col(std::move(owner(table)), name.payload, value));
}

bool enters_part(tal_t* x, const item_place& place, const q_out& entry) {
    auto* const more = reinterpret_cast<tal_t*>(entry.word);
    if (entry.word < val::boxed || is_row(entry) || more->type != TAL_DICT) return false;
    tal_t *const keys = tal_items(more)[0], *const values = tal_items(more)[1], *const list = place.list;
    if (!is_collection(keys) || !is_collection(values) || keys->len != 1 || values->len != 1) return false;
    const q_out name = other_item({keys, 0});
    const bool only = x->type == TAL_DICT && held_alone(x, TAL_DICT) && tal_items(x)[0]->type != TAL_TABLE &&
                      place.at == 0 && name.word == val::sym && name.payload;
    if (only && list->type == TAL_TABLE) return widens(tal_items(x)[1], name, values);
    // Unsigned, so that a position of -1 fails the same test as one past the end.
    if (!held_alone(list, TAL_LIST) || uint64_t(place.at) >= uint64_t(list->len)) return false;
    tal_t* const record = tal_items(list)[place.at];
    if (!record || record->type != TAL_DICT) return false;
    if (only && list->len == 1) {
        // A lone record is joined to the entry and enlisted anew, and the old values are replaced
        // only once that has worked.
        val joined;
        if (names_of(record)->len == 0) joined = val(share(more));
        else if (!q_join_records({uintptr_t(record), 0}, entry, joined)) return false;
        ref rows = q_catch_full([&] { return q_enlist(joined.get()); });
        return !rows.failed() && (owner(tal_items(x)[1]) = std::move(rows), true);
    }
    // The entry comes first because the names to compare are those the record has with it. So
    // false can follow an entry that was already made.
    return enters_one({uintptr_t(record), 0}, name, other_item({values, 0})) && stays_apart(list, place.at, record);
}
