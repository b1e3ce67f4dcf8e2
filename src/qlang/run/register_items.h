// Items that steps read and write where they lie. What is read is borrowed, and nothing where the step has to go aside.
#pragma once

#include "qlang/run/in_place.h"
#include "qlang/run/short_vectors.h"
#include "qlang/run/steps.h"
#include "qlang/values/tables.h"
#include "vec/sym.h"

namespace on_registers {

// `r:t i` makes no dictionary as long as the loop only reads `r`c`: the register has the table, marked, and the row's
// number. A loop that goes aside makes the dictionary.
constexpr uintptr_t row_mark = 1;
inline bool is_row(const q_out& x) { return x.word >= val::boxed && (x.word & row_mark); }
inline tal_t* table_of(const q_out& row) { return reinterpret_cast<tal_t*>(row.word & ~row_mark); }

// Whether it is of this type, and its items lie right behind its head: one comparison.
inline bool lies_whole(const tal_t* v, uint8_t type) {
    constexpr uint32_t looked_at = 0xff0000 | TAL_ATTR_SLICE << 8;
    uint32_t head;
    __builtin_memcpy(&head, &v->order, sizeof head);
    return (head & looked_at) == uint32_t(type) << 16;
}
// The same for symbols, each in 4 bytes.
inline bool has_names(const tal_t* v) {
    constexpr uint32_t looked_at = 0xff0000 | (TAL_ATTR_SLICE | TAL_ATTR_SYM_WIDTH) << 8;
    uint32_t head;
    __builtin_memcpy(&head, &v->order, sizeof head);
    return (head & looked_at) == (uint32_t(TAL_SYM) << 16 | TAL_SYM_W32 << 8);
}
template <class T>
T* whole(const tal_t* v) {
    return const_cast<T*>(reinterpret_cast<const T*>(v + 1));
}

// Of a vector of symbols, moments or ints, which have 4 or 8 bytes; nothing for most others.
[[gnu::always_inline]] inline q_out item_of_word(const tal_t* v, int64_t i) {
    static constexpr auto kinds = [] {
        std::array<uint8_t, 256> all{};
        for (int type = TAL_B8; type <= TAL_TIME; ++type)
            if (type == TAL_SYM || type_infos[size_t(type)].width >= 4)
                all[size_t(type)] = uint8_t(val::kind_of(-type));
        return all;
    }();
    const uint8_t kind = kinds[uint8_t(v->type)], marks = TAL_ATTR_SLICE | (kind == val::sym ? TAL_ATTR_SYM_WIDTH : 0);
    if (!kind || (v->attrs & marks) != (kind == val::sym ? TAL_SYM_W32 : 0)) return {};
    return {kind, width_of_kind(kind) == sizeof(int64_t) ? whole<int64_t>(v)[i] : whole<int32_t>(v)[i]};
}

// An item, borrowed; nothing where it has to go aside.
[[gnu::noinline]] inline q_out other_item(const item_place& place) {
    tal_t* v = place.list;
    const int64_t i = place.at;
    if (!v || !is_collection(v) || uint64_t(i) >= uint64_t(v->len)) return {};
    switch (v->type) {
    case TAL_SYM: return {val::sym, tal_sym_at(v, i)};
    case TAL_LIST: return tal_items(v)[i] ? look_at(tal_items(v)[i]) : q_out{};
    default: break;
    }
    const val::kind kind = v->type > 0 ? val::kind_of(-v->type) : val::none;
    if (kind == val::none) return {};
    switch (type_infos[v->type].width) {
    case 1: return {kind, tal_data<uint8_t>(v)[i]};
    case 2: return {kind, tal_data<int16_t>(v)[i]};
    case 4: return {kind, tal_data<int32_t>(v)[i]};
    default: return {kind, tal_data<int64_t>(v)[i]};
    }
}
// Where one lies among few of its kind, or among longs as in `(d mod 7)in 0 1`: -1 without it, and -2 for all others.
[[gnu::always_inline]] inline int64_t near_place(const tal_t* v, const q_out& x) {
    if (x.word == val::date) return q_near_entry<val::date>(v, x.payload);
    if (x.word == val::i32 && x.payload != INT32_MIN) return q_near_entry<val::i64>(v, x.payload);
    return q_near_entry_of(v, x);
}
// A list behind another that nobody else has: items that nobody else has either need not be counted.
bool moves_items(ref& x, const ref& y);

inline bool differ_in_length(const q_out& x, const q_out& y) { // so that `x~y` is false
    const auto *v = reinterpret_cast<const tal_t*>(x.word), *w = reinterpret_cast<const tal_t*>(y.word);
    const bool boxed = x.word >= val::boxed && y.word >= val::boxed && !is_row(x) && !is_row(y);
    return boxed && is_collection(v) && is_collection(w) && v->len != w->len;
}
// A dictionary that is no namespace, or a keyed table.
inline bool has_keyed_rows(const tal_t* x) { return x->type == TAL_DICT && whole<tal_t*>(x)[1]->type == TAL_TABLE; }
// The row of such a table, mostly under one symbol or number; -1 without it, and -2 where only a whole search can tell.
inline int64_t row_under(const tal_t* x, const q_out& key) {
    tal_t* const keys = whole<tal_t*>(x)[0];
    const tal_t* const columns = keys->type == TAL_TABLE ? whole<tal_t*>(keys)[1] : nullptr;
    const bool one = columns && columns->len == 1 && lies_whole(columns, TAL_LIST);
    if (!one) return q_entry_of(keys, key);
    tal_t* const column = whole<tal_t*>(columns)[0];
    const int64_t near = q_near_entry_of(column, key);
    return near == -2 ? q_place_of_one(column, key, few_searches) : near;
}
inline bool is_plain_dict(tal_t* x) {
    return x->type == TAL_DICT && (has_keyed_rows(x) || q_keys_of({uintptr_t(x), 0}));
}

inline bool is_place(const q_out& at) { return at.word == val::i64 || at.word == val::i32 || at.word == val::i16; }
inline bool is_within(const tal_t* list, const q_out& at) { return uint64_t(at.payload) < uint64_t(list->len); }

[[gnu::noinline]] inline q_out part_of(tal_t* x, q_out at) {
    if (x->type == TAL_TABLE) return is_place(at) ? q_out{} : q_out{uintptr_t(q_column_of(x, at)), 0};
    if (!is_collection(x) || !is_place(at)) return {};
    return is_within(x, at) ? other_item({x, at.payload}) : q_null_of(x);
}
// What a dictionary has at a place among its values; -1 is that of a key which it lacks. Longs, floats, symbols, dates and
// parts of a record are found without another call.
inline q_out value_at(const tal_t* dict, int64_t at) {
    tal_t* const values = reinterpret_cast<tal_t* const*>(dict + 1)[1];
    if (uint64_t(at) < uint64_t(values->len)) {
        if (lies_whole(values, TAL_I64)) return {val::i64, whole<int64_t>(values)[at]};
        if (lies_whole(values, TAL_F64)) return {val::f64, whole<int64_t>(values)[at]};
        const tal_t* item = lies_whole(values, TAL_LIST) ? whole<tal_t*>(values)[at] : nullptr;
        if (item && item->type == -TAL_I64 && !item->attrs) return {val::i64, item->i64};
        if (item && item->type >= 0) return {uintptr_t(item), 0};
        if (item && item->type == -TAL_SYM) return {val::sym, item->i64};
        if (item && item->type == -TAL_F64 && !item->attrs) return {val::f64, item->i64};
        if (const q_out x = item ? q_out{} : item_of_word(values, at); x.word) return x;
    }
    return at == -1 ? q_missing_of(dict) : other_item({values, at});
}
[[gnu::noinline]] inline q_out entry_of(const tal_t* dict, const q_out& key) {
    return value_at(dict, q_entry_of(reinterpret_cast<tal_t* const*>(dict + 1)[0], key));
}
[[gnu::always_inline]] inline q_out item_of(const q_out& list, const q_out& at) {
    tal_t* v = reinterpret_cast<tal_t*>(list.word);
    if (list.word < val::boxed) return {};
    const int64_t i = at.payload;
    if (at.word == val::i64 && uint64_t(i) < uint64_t(v->len)) { // what is no list is none of these
        if (lies_whole(v, TAL_I64)) return {val::i64, whole<int64_t>(v)[i]};
        if (lies_whole(v, TAL_F64)) return {val::f64, whole<int64_t>(v)[i]};
        if (lies_whole(v, TAL_LIST)) { // a row
            tal_t* const part = whole<tal_t*>(v)[i];
            if (part && part->type >= 0) return {uintptr_t(part), 0};
            if (part && part->type == -TAL_I64 && !part->attrs) return {val::i64, part->i64};
            if (part && part->type == -TAL_SYM) return {val::sym, part->i64};
            if (part && part->type == -TAL_CHARV && !(part->attrs & ~TAL_ATTR_NOREF)) return {val::c8, part->u8};
        }
        if (lies_whole(v, TAL_CHARV)) return {val::c8, whole<uint8_t>(v)[i]};
        if (has_names(v)) return {val::sym, whole<int32_t>(v)[i]};
        if (lies_whole(v, TAL_B8)) return {val::b8, whole<uint8_t>(v)[i]};
        if (const q_out x = item_of_word(v, i); x.word) return x;
        if (lies_whole(v, TAL_I16)) return {val::i16, whole<int16_t>(v)[i]};
        if (lies_whole(v, TAL_U8)) return {val::u8, whole<uint8_t>(v)[i]};
        if (is_collection(v)) return other_item({v, i});
    }
    if (v->type == TAL_DICT) return entry_of(v, at);
    return part_of(v, at);
}
// A row of a table, or of a keyed one by its key, as above.
inline q_out row_of(const q_out& x, const q_out& i) {
    const auto* t = reinterpret_cast<const tal_t*>(x.word);
    if (x.word < val::boxed || is_row(x)) return {};
    int64_t row = i.word == val::i64 ? i.payload : -1;
    if (t->type == TAL_DICT && !t->attrs && tal_items(t)[1]->type == TAL_TABLE) {
        row = row_under(t, i);
        t = tal_items(t)[1];
    }
    const bool in_memory = t->type == TAL_TABLE && !t->word[0] && !t->word[1];
    const tal_t* const first = in_memory ? tal_list_get(whole<tal_t*>(t)[1], 0) : nullptr;
    return is_collection(first) && uint64_t(row) < uint64_t(first->len) ? q_out{uintptr_t(t) | row_mark, row} : q_out{};
}
inline q_out field_of(const q_out& row, const q_out& name) {
    tal_t* column = q_column_of(table_of(row), name);
    if (!column || !is_collection(column) || uint64_t(row.payload) >= uint64_t(column->len)) return {};
    return item_of({uintptr_t(column), 0}, {val::i64, row.payload});
}
// Of such a table or a plain one; -1 is a key that it lacks, and less than that one which nobody has found out about.
inline q_out cell_in_row(const tal_t* x, int64_t row, const q_out& name) {
    const bool keyed = x->type == TAL_DICT;
    tal_t* const column = q_column_of(keyed ? whole<tal_t*>(x)[1] : x, name);
    if (!column || !is_collection(column)) return {};
    if (keyed && (row < -1 || (row < 0 && x->attrs))) return {}; // a sorted one steps
    return item_of({uintptr_t(column), 0}, {val::i64, row});
}
[[gnu::noinline]] inline q_out other_cell(tal_t* x, q_out i, q_out j) {
    if (has_keyed_rows(x)) return cell_in_row(x, row_under(x, i), j);
    if (x->type == TAL_TABLE && i.word == val::i64) return cell_in_row(x, i.payload, j);
    if (x->type == TAL_LIST && x->len && is_place(i) && !is_within(x, i) && is_place(j))
        return tal_items(x)[0] ? q_null_of(tal_items(x)[0]) : q_out{}; // a row that isn't there is like the first
    return is_collection(x) || x->type == TAL_DICT || x->type == TAL_TABLE ? other_item(q_place(x, i, j)) : q_out{};
}
[[gnu::always_inline]] inline q_out cell_of(const q_out& x, const q_out& i, const q_out& j) {
    tal_t* v = reinterpret_cast<tal_t*>(x.word);
    if (x.word < val::boxed) return {};
    const bool row = v->type == TAL_LIST && i.word == val::i64 && uint64_t(i.payload) < uint64_t(v->len);
    return row && tal_items(v)[i.payload] ? item_of({uintptr_t(tal_items(v)[i.payload]), 0}, j) : other_cell(v, i, j);
}
// `x . path`, where that is a vector or list of places and keys.
inline q_out item_at_path(const q_out& x, const q_out& path) {
    const auto* all = reinterpret_cast<const tal_t*>(path.word);
    if (path.word < val::boxed || is_row(path) || is_row(x) || !is_collection(all) || !all->len) return {};
    const auto place = [&path](int64_t i) { return item_of(path, {val::i64, i}); };
    q_out item = all->len == 1 ? item_of(x, place(0)) : cell_of(x, place(0), place(1));
    for (int64_t i = 2; i < all->len && item.word; ++i) item = item_of(item, place(i));
    return item;
}

// Whether `d[enlist x]` is the entry of one text or other vector.
inline bool is_one_key(const q_out& d, const q_out& x) {
    const auto *dict = reinterpret_cast<const tal_t*>(d.word), *key = reinterpret_cast<const tal_t*>(x.word);
    return d.word >= val::boxed && x.word >= val::boxed && dict->type == TAL_DICT &&
           q_holds_only_like(tal_items(dict)[0], key);
}

// `d(a;b)` and `(a;b)in key d`, for which no list is made; nothing and -1 where it has to be.
q_out item_under_two(const q_out& dict, const q_out& a, const q_out& b);
int has_key_of_two(const q_out& dict, const q_out& a, const q_out& b);
// `t[(a;b);`c]`, likewise, and the cell's place: its column and row, or nothing.
q_out cell_under_two(uintptr_t table, const q_out& a, const q_out& b, const q_out& name, q_out& place);

// The row or entry that `x[i;j]:y` changes, where it is a value of its own; tables have none.
inline tal_t* part_to_change(tal_t* x, const q_out& i) {
    return x->type == TAL_TABLE || has_keyed_rows(x) ? nullptr : own_part(x, i);
}

// A letter beside items of other types.
[[gnu::noinline]] inline bool store_letter(tal_t* record, int64_t i, const q_out& x) {
    if (!tal_items(record)[i] || !stays_list(record, i, -TAL_CHARV)) return false;
    record->word[1] = 0; // what it knew of the kinds of its items
    return owner(tal_items(record)[i]) = val(x).box(), true;
}
// A field of a record keeps its atom, as a counter does.
[[gnu::always_inline]] inline bool store_field(tal_t* record, int64_t i, const q_out& x) {
    if (!held_alone(record, TAL_LIST) || uint64_t(i) >= uint64_t(record->len)) return false;
    tal_t*& item = reinterpret_cast<tal_t**>(record + 1)[i];
    if (x.word < val::boxed) {
        if (item && held_alone(item, uint8_t(val::type_of(x.word)))) return item->i64 = x.payload, true;
        return x.word == val::c8 && store_letter(record, i, x);
    }
    auto* const value = reinterpret_cast<tal_t*>(x.word);
    if (is_row(x) || !item || value->type <= TAL_LIST || value->type > TAL_TIME) return false;
    record->word[1] = 0;
    return owner(item) = share(value), true;
}

// `r[`c]:y` where the field keeps its atom, or its place among numbers.
[[gnu::always_inline]] inline bool store_named(const q_out& record, const q_out& name, const q_out& x) {
    auto* const dict = reinterpret_cast<tal_t*>(record.word);
    if (record.word < val::boxed || !held_alone(dict, TAL_DICT) || x.word >= val::boxed) return false;
    tal_t* const values = whole<tal_t*>(dict)[1];
    const int64_t at = q_near_entry<val::sym>(whole<tal_t*>(dict)[0], name.payload);
    if (uint64_t(at) >= uint64_t(values->len)) return at == -1 && q_enter_near<val::sym>(dict, name.payload, x);
    if (held_alone(values, TAL_LIST)) return store_in_record(values, at, x);
    return takes_number(values, x) && (write_number(values, at, x), true);
}

// Booleans and letters.
[[gnu::always_inline]] inline bool store_small(tal_t* v, int64_t i, const q_out& x) {
    const bool takes = (x.word == val::b8 && held_alone(v, TAL_B8)) || (x.word == val::c8 && held_alone(v, TAL_CHARV));
    return takes && (whole<uint8_t>(v)[i] = uint8_t(x.payload), true);
}
[[gnu::noinline]] inline bool store_item(const item_place& place, const q_out& x) {
    tal_t* v = place.list;
    if (!v || !is_collection(v) || uint64_t(place.at) >= uint64_t(v->len)) return false;
    if (takes_plain(v, x)) return write_plain(v, place.at, x), true;
    if (store_field(v, place.at, x)) return true;
    return store_small(v, place.at, x) || store_value(v, place.at, x);
}
[[gnu::noinline]] inline bool store_any_entry(tal_t* dict, q_out key, q_out x) {
    tal_t* const values = reinterpret_cast<tal_t**>(dict + 1)[1];
    if (values->type == TAL_TABLE) return store_record(dict, key, x) || store_apart(dict, key, x);
    const int64_t at = q_entry_of(reinterpret_cast<tal_t**>(dict + 1)[0], key);
    if (at == -1) return q_add_entry(dict, key, x);
    return store_item({values, at}, x) || (at < 0 && change_several(dict, key, x));
}
[[gnu::noinline]] inline bool store_vector(tal_t* dict, const q_out& key, const q_out& x) { // mostly over another one
    tal_t* const* const parts = reinterpret_cast<tal_t* const*>(dict + 1);
    const int64_t at = q_near_entry_of(parts[0], key);
    return (at >= 0 && (store_field(parts[1], at, x) || store_beside(parts[1], at, x))) ||
           store_any_entry(dict, key, x);
}
[[gnu::always_inline]] inline bool store_entry(tal_t* dict, const q_out& key, const q_out& x) {
    const bool letter = x.word == val::c8 && whole<tal_t*>(dict)[1]->type == TAL_LIST; // among texts
    if (x.word >= val::boxed || letter) return store_vector(dict, key, x);
    if (key.word == val::sym ? q_store_near<val::sym>(dict, key.payload, x)
                             : key.word == val::i64 && q_store_near<val::i64>(dict, key.payload, x))
        return true;
    return store_any_entry(dict, key, x);
}

// Where a number of this type lies, in a vector or as an atom of its own in a record; null for all others.
[[gnu::always_inline]] inline int64_t* number_at(const item_place& place, int type) {
    if (held_alone(place.list, uint8_t(type))) return reinterpret_cast<int64_t*>(place.list + 1) + place.at;
    if (!held_alone(place.list, TAL_LIST)) return nullptr;
    tal_t* const item = reinterpret_cast<tal_t**>(place.list + 1)[place.at];
    return item && held_alone(item, uint8_t(-type)) ? &item->i64 : nullptr;
}
// Adds to a number or takes from it where it lies, as `place` says for its type; false for all but the usual.
template <class F>
[[gnu::always_inline]] inline bool amend_number(tal_op op, const q_out& y, F&& place) {
    if (op != tal_op::add && op != tal_op::sub) return false;
    if (y.word == val::i64 && y.payload != INT64_MIN) {
        int64_t* const at = place(TAL_I64);
        if (!at) return false;
        int64_t& number = *at;
        const uint64_t more = op == tal_op::add ? uint64_t(y.payload) : -uint64_t(y.payload);
        const int64_t sum = int64_t(uint64_t(number) + more);
        return number != INT64_MIN && sum != INT64_MIN && (number = sum, true); // a null has to be marked
    }
    if (__builtin_expect(y.word == val::timespan, 0)) { // hours by person
        using whole_numbers::is_finite;
        int64_t* const at = place(TAL_TIMESPAN);
        int64_t sum;
        if (!at || !is_finite(val::timespan, *at) || !is_finite(val::timespan, y.payload)) return false;
        const bool over = op == tal_op::add ? __builtin_add_overflow(*at, y.payload, &sum)
                                            : __builtin_sub_overflow(*at, y.payload, &sum);
        return !over && is_finite(val::timespan, sum) && (*at = sum, true);
    }
    int64_t* const at = y.word == val::f64 ? place(TAL_F64) : nullptr;
    if (!at) return false;
    const double number = std::bit_cast<double>(*at), more = std::bit_cast<double>(y.payload);
    const double sum = op == tal_op::add ? number + more : number - more;
    return sum == sum && (*at = std::bit_cast<int64_t>(sum), true);
}
[[gnu::always_inline]] inline bool amend_number(tal_op op, const item_place& place, const q_out& y) {
    return uint64_t(place.at) < uint64_t(place.list->len) &&
           amend_number(op, y, [&place](int type) { return number_at(place, type); });
}
[[gnu::noinline]] inline bool amend_in(tal_op op, const item_place& place, const q_out& y) {
    if (place.list && is_collection(place.list) && amend_number(op, place, y)) return true;
    const q_out old = other_item(place);
    if (old.word >= val::boxed && held_alone(place.list, TAL_LIST)) { // a vector of a few numbers, written over
        const bool done = !is_row(y) && q_short_verb(op, old, y, owner(tal_items(place.list)[place.at]));
        place.list->word[1] = 0; // what it knew of the kinds of its items
        return done;
    }
    if (!old.word || old.word >= val::boxed || y.word >= val::boxed) return false;
    val next;
    return q_quick(op)->fn(val(old), val(y), next) && store_item(place, next.look());
}
[[gnu::noinline]] inline bool amend_other(tal_op op, tal_t* x, const item_place& place, const q_out& at,
                                          const q_out& y) {
    return amend_in(op, place, y) || (at.word >= val::boxed && change_several(x, at, y, op));
}
// `a[b]+:y`: most count. `adds` is for a key that a dictionary lacks.
template <class F>
[[gnu::always_inline]] inline bool amend_at(tal_op op, const q_out& list, const q_out& at, const q_out& y, F&& adds) {
    tal_t* v = reinterpret_cast<tal_t*>(list.word);
    if (list.word < val::boxed) return false;
    item_place place;
    if (held_alone(v, TAL_I64) && (at.word == val::i64 || at.word == val::i32)) {
        place = {v, at.payload};
    } else if (held_alone(v, TAL_DICT)) {
        place = {reinterpret_cast<tal_t**>(v + 1)[1], q_entry_of(reinterpret_cast<tal_t**>(v + 1)[0], at)};
        if (place.at == -1) return adds(v, at, y);
    } else {
        return amend_other(op, v, own_place(v, at), at, y);
    }
    return amend_number(op, place, y) || amend_other(op, v, place, at, y);
}
// A text or vector under a symbol or number, where the dictionary has a list of values: it lies whole in that.
[[gnu::noinline]] inline bool enters_vector(tal_t* dict, const q_out& key, const q_out& y) {
    const tal_t *keys = tal_items(dict)[0], *values = tal_items(dict)[1], *item = reinterpret_cast<tal_t*>(y.word);
    if (y.word < val::boxed || is_row(y) || item->type <= TAL_LIST || item->type > TAL_TIME) return false;
    const bool fits = keys->len ? q_is_word_of(keys, key) && q_keys_of({uintptr_t(dict), 0})
                                : keys->type == TAL_LIST || q_is_word_of(keys, key);
    const bool named = key.word == val::i64 || (key.word == val::sym && key.payload);
    return fits && named && (values->type == TAL_LIST || values->type == TAL_STR) && store_any_entry(dict, key, y);
}
// `d,:(enlist k)!enlist y` where that is the same as `d[k]:y`: mostly a number among such.
inline bool enters_one(const q_out& d, const q_out& key, const q_out& y) {
    auto* const dict = reinterpret_cast<tal_t*>(d.word);
    if (d.word < val::boxed || !held_alone(dict, TAL_DICT)) return false;
    const tal_t *keys = reinterpret_cast<tal_t**>(dict + 1)[0], *values = reinterpret_cast<tal_t**>(dict + 1)[1];
    if (!takes_number(values, y)) return enters_vector(dict, key, y);
    if (key.word == val::i64)
        return q_store_near<val::i64>(dict, key.payload, y) || (keys->type == TAL_I64 && store_any_entry(dict, key, y));
    return keys->type == TAL_SYM && key.word == val::sym && key.payload && q_keys_of(d) && store_entry(dict, key, y);
}

[[gnu::always_inline]] inline bool store_at(const q_out& list, const q_out& at, const q_out& x) {
    tal_t* v = reinterpret_cast<tal_t*>(list.word);
    if (list.word < val::boxed) return false;
    if (held_alone(v, TAL_DICT)) return store_entry(v, at, x);
    if (at.word == val::i64 && uint64_t(at.payload) < uint64_t(v->len)) { // what is no list is none of these
        if (takes_number(v, x)) return write_number(v, at.payload, x), true;
        if (store_small(v, at.payload, x)) return true;
        if (v->rc != 1) return false; // somebody else's
    }
    if (v->type == TAL_TABLE) return store_record(v, at, x);
    if (at.word >= val::boxed && is_collection(v) && change_several(v, at, x)) return true;
    return store_item(is_collection(v) && at.word == val::i64 ? item_place{v, at.payload} : own_place(v, at), x);
}

// The same two for a cell of a table, mostly by the row's number or key.
inline item_place own_cell(tal_t* x, const q_out& i, const q_out& j) {
    const bool keyed = has_keyed_rows(x), by_number = x->type == TAL_TABLE && i.word == val::i64;
    if (!(keyed || by_number) || !has_own_rows(x)) return own_place(x, i, j);
    if (by_number) return {q_column_of(x, j), i.payload};
    return {q_column_of(whole<tal_t*>(x)[1], j), row_under(x, i)};
}
[[gnu::noinline]] inline bool store_own_cell(tal_t* x, const q_out& i, const q_out& j, const q_out& y) {
    return store_item(own_cell(x, i, j), y);
}
[[gnu::noinline]] inline bool amend_own_cell(tal_op op, tal_t* x, const q_out& i, const q_out& j, const q_out& y) {
    const item_place place = own_cell(x, i, j);
    return (place.list && amend_number(op, place, y)) || amend_in(op, place, y);
}
// `x[i;j]:y` and `x[i;j]+:y`
[[gnu::always_inline]] inline bool store_cell(tal_t* x, const q_out& i, const q_out& j, const q_out& y) {
    tal_t* const part = part_to_change(x, i);
    return part ? store_at({uintptr_t(part), 0}, j, y) : store_own_cell(x, i, j, y);
}
template <class F>
[[gnu::always_inline]] inline bool amend_cell(tal_op op, tal_t* x, const q_out& i, const q_out& j, const q_out& y,
                                              F&& adds) {
    tal_t* const part = part_to_change(x, i);
    return part ? amend_at(op, {uintptr_t(part), 0}, j, y, adds) : amend_own_cell(op, x, i, j, y);
}

} // namespace on_registers
