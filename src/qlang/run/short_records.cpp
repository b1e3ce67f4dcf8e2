/*
 * Joins two small dictionaries with symbol keys, and takes one entry out of a small dictionary,
 * without the general machinery. For a join, a `record` first looks at each side; one that doesn't
 * fit keeps `names` null, which ends the join before anything is allocated. The join then plans on
 * the stack which side gives each entry, checks that the values keep their shape, and builds new
 * values from that plan. Taking an entry out works on copies of keys and values. The arguments
 * keep their content in both cases.
 */
#include "qlang/run/short_records.h"

#include <algorithm>

#include "qlang/behaviour/entry.h"
#include "qlang/run/whole_numbers.h"

namespace {

constexpr int64_t most_names = 16, most_entries = 64;

// The pointer is read only after the word is known to be boxed; below that the word is a kind and
// no address. A dictionary with any attribute counts as none.
const tal_t* dictionary(const val_out& x) {
    const auto* dict = reinterpret_cast<const tal_t*>(x.word);
    return x.word >= val::boxed && dict->type == TAL_DICT && !dict->attrs ? dict : nullptr;
}

// A borrowed look at a dictionary, good only while that lives. `names` and `values` are set
// together, or both stay null where the dictionary doesn't fit.
struct record {
    const tal_t *names = nullptr, *values = nullptr;

    explicit record(const val_out& x) {
        const tal_t* const dict = dictionary(x);
        if (!dict) return;
        const auto* const parts = reinterpret_cast<tal_t* const*>(dict + 1);
        constexpr uint8_t harmless = TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH;
        const tal_t *keys = parts[0], *held = parts[1];
        if (keys->type != TAL_SYM || keys->attrs & ~harmless || keys->len > most_names) return;
        // An empty dictionary is refused, as is one whose first key has id 0, the null name.
        if (!keys->len || !name(keys, 0) || held->len != keys->len || held->attrs & ~harmless) return;
        const bool plain = held->type == TAL_I64 || held->type == TAL_F64;
        // A list must have an item in each place, because `type_of` and `item` follow these
        // pointers without a further test.
        const auto is_whole = [held] {
            const auto* const items = reinterpret_cast<tal_t* const*>(held + 1);
            return held->type == TAL_LIST && std::all_of(items, items + held->len, [](const tal_t* x) { return x; });
        };
        const bool texts = held->type == TAL_STR && !held->attrs;
        if (plain || texts || is_whole()) names = keys, values = held;
    }
    static uint32_t name(const tal_t* keys, int64_t i) { return uint32_t(tal_sym_at(keys, i)); }
    // For a list this is the address of the item, for longs and floats its 64 bits. Texts aren't
    // stored so and need `item`.
    int64_t word(int64_t i) const { return reinterpret_cast<const int64_t*>(values + 1)[i]; }
    bool is_list() const { return values->type == TAL_LIST; }
    bool holds_texts() const { return values->type == TAL_STR; }
    // Atoms have negative types, vectors positive ones. A text counts as a vector of chars, since
    // `item` makes one of it.
    int type_of(int64_t i) const {
        if (holds_texts()) return TAL_CHARV;
        return is_list() ? reinterpret_cast<const tal_t*>(word(i))->type : -values->type;
    }
    ref item(int64_t i) const {
        if (holds_texts()) return tal_charv(tal_str_view(values, i));
        if (is_list()) return share(reinterpret_cast<tal_t*>(word(i)));
        return val(val_out{values->type == TAL_I64 ? val::i64 : val::f64, word(i)}).box();
    }
};

} // namespace

bool q_join_records(val_out a, val_out b, val& out) {
    const record x(a), y(b);
    if (!x.names || !y.names) return false;
    // Each side has at most 16 names, so both fit even if none is shared.
    uint32_t names[2 * most_names];
    struct {
        const record* of;
        int64_t at;
    } from[2 * most_names];
    int64_t n = 0;
    for (const record* r : {&x, &y}) {
        for (int64_t i = 0; i < r->names->len; ++i) {
            const uint32_t name = record::name(r->names, i);
            // Entries of x keep their places, duplicates too. One of y goes over the first equal
            // name, or to place n if `find` meets none: `a`b!1 2 with `b`c!3 4 gives the names a,
            // b, c and the values 1 3 4.
            const int64_t at = r == &x ? n : std::find(names, names + n, name) - names;
            names[at] = name;
            from[at] = {r, i};
            n = std::max(n, at + 1);
        }
    }
    // What would be a vector then, or is none any more, is the general way's matter.
    const bool typed = x.values->type == y.values->type && !x.is_list() && !x.holds_texts();
    // A mixed result has to stay a list: it needs two types that differ, or an item that is
    // neither atom nor text. (1;2.5) whose second value is replaced by 2 holds just longs, so it
    // is refused.
    bool stays = typed;
    for (int64_t i = 0; i < n && !typed; ++i) {
        const int type = from[i].of->type_of(from[i].at);
        if (type <= -TAL_ENUM || (type > TAL_TIME && type < TAL_LAMBDA)) return false; // records may make a table
        stays = stays || (type >= 0 && type != TAL_CHARV) || type != from[0].of->type_of(from[0].at);
    }
    if (!stays) return false;

    // If y brought no new name, the keys of x are shared; otherwise the planned ids are written to
    // a new column.
    ref keys = n == x.names->len ? share(const_cast<tal_t*>(x.names)) : tal_column_new(TAL_SYM, n);
    if (keys.failed()) return false;
    if (n > x.names->len) std::copy_n(names, n, tal_data<uint32_t>(keys));
    ref values = typed ? tal_vec_of_len(x.values->type, n) : tal_list_new(n);
    if (values.failed()) return false;
    for (int64_t i = 0; i < n; ++i) {
        if (typed) {
            tal_data<int64_t>(values)[i] = from[i].of->word(from[i].at);
        } else {
            // `len` grows with each item put in, so a list given up halfway counts no place that
            // is still unfilled.
            ref item = from[i].of->item(from[i].at);
            if (item.failed()) return false;
            tal_items(values)[i] = item.detach();
            values->len = i + 1;
        }
    }
    // The mark says that there may be nulls; it stays even if the entry with the null was
    // replaced.
    if (typed) values->attrs |= (x.values->attrs | y.values->attrs) & TAL_ATTR_HAS_NULLS;
    return out = val(tal_dict_new(std::move(keys), std::move(values))), !out.failed();
}

bool q_without_entry(val_out x, val_out y, val& out) {
    // If both sides are dictionaries, x is the one that loses an entry and y is the key.
    const bool behind = dictionary(x);
    const tal_t* const dict = dictionary(behind ? x : y);
    if (!dict) return false;
    tal_t *const keys = tal_items(dict)[0], *const values = tal_items(dict)[1];
    if (!is_collection(keys) || !is_collection(values) || keys->len > most_entries) return false;
    if ((keys->attrs | values->attrs) & TAL_ATTR_SORTED) return false;
    // `share` adds a holder before `tal_cow` looks, so keys and values are copied and the drop in
    // place below doesn't reach the caller's dictionary.
    ref own_keys = tal_cow(share(keys)), own_values = tal_cow(share(values));
    if (own_keys.failed() || own_values.failed()) return false;
    ref left = tal_dict_new(std::move(own_keys), std::move(own_values));
    tal_t* changed = left;
    return !left.failed() && q_drop_in_place(changed, behind ? y : x, behind) && (out = val(std::move(left)), true);
}
