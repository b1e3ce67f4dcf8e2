// Plain numbers written into vectors where those lie.
#pragma once

#include "interpreter/machine.h"

// Whether a plain number can be written into a vector of its type where that lies.
inline bool takes_number(const tal_t* v, val_out x) {
    return x.word == val::i64 ? held_alone(v, TAL_I64) : x.word == val::f64 && held_alone(v, TAL_F64);
}
inline void write_number(tal_t* v, int64_t i, val_out x) {
    reinterpret_cast<int64_t*>(v + 1)[i] = x.payload;
    const double real = std::bit_cast<double>(x.payload);
    if (x.word == val::i64 ? x.payload == type_row<TAL_I64>::null() : real != real) v->attrs |= TAL_ATTR_HAS_NULLS;
}

// Whether a list stays one when item i becomes an atom of this type: beside an item of another type, which is mostly found
// soon.
inline bool stays_list(const tal_t* list, int64_t i, int type) {
    constexpr int64_t looked_at = 16;
    const auto* const items = reinterpret_cast<tal_t* const*>(list + 1);
    for (int64_t k = 0; k < std::min(list->len, looked_at); ++k)
        if (k != i && items[k] && items[k]->type != type) return true;
    return false;
}

// `v[i]:y` for a long.
inline bool store_long(tal_t* v, int64_t i, int64_t y) {
    if (uint64_t(i) >= uint64_t(v->len)) return false;
    if (held_alone(v, TAL_I64)) return write_number(v, i, {val::i64, y}), true;
    if (!held_alone(v, TAL_LIST)) return false;
    tal_t* item = reinterpret_cast<tal_t**>(v + 1)[i]; // a counter keeps its atom
    return item && held_alone(item, uint8_t(-TAL_I64)) && (item->i64 = y, true);
}

// A block is aligned to its size, so that these bits of the address where its last item ends are 0. None for a large value,
// which has only the pages that it asked for.
[[gnu::always_inline]] inline uint64_t low_bits(const tal_t* v) {
#ifdef TAL_BLOCKS_FROM_MALLOC
    return v ? 0 : 0;
#else
    static constexpr auto all = [] {
        std::array<uint64_t, 64> by_order{};
        for (uint64_t order = 0; uint64_t{1} << order < tal_large_block; ++order) by_order[order] = (1ull << order) - 1;
        return by_order;
    }();
    return all[tal_order(v)];
#endif
}
// Whether an item more fits without doubt.
[[gnu::always_inline]] inline bool has_room(const tal_t* v, uint64_t width) {
    return (reinterpret_cast<uint64_t>(v + 1) + uint64_t(v->len) * width) & low_bits(v);
}
[[gnu::always_inline]] inline bool is_full(const tal_t* v, uint64_t width) {
    return __builtin_expect(!has_room(v, width), 0) && uint64_t(v->len + 1) * width > tal_block_bytes(v);
}
inline bool is_full(const tal_t* v) { return is_full(v, tal_width(v)); }

// By the kind of a value without its box: what held_alone would look for in a vector of such items, where they are
// written as they are. Shorts are not among them.
inline constexpr auto middle_for_items = [] {
    std::array<uint64_t, val::boxed> middles{};
    for (int kind = val::i64; kind < int(val::boxed); ++kind) {
        const int type = -val::type_of(uintptr_t(kind));
        const uint64_t attrs = type == TAL_SYM ? TAL_SYM_W32 : 0;
        if (type == TAL_SYM || type_infos[type].width != 2)
            middles[size_t(kind)] = tal_held_once | uint64_t(type) << 16 | attrs << 8;
    }
    return middles;
}();
[[gnu::always_inline]] constexpr uint64_t width_of_kind(uintptr_t kind) { // of an item in such a vector
    constexpr unsigned wide = 1 << val::i64 | 1 << val::f64 | 1 << val::timespan | 1 << val::timestamp;
    constexpr unsigned narrow = 1 << val::b8 | 1 << val::c8 | 1 << val::u8;
    return wide >> kind & 1 ? 8 : narrow >> kind & 1 ? 1 : 4;
}

inline constexpr uint64_t middle_of_items = tal_middle_type | tal_middle_without(~TAL_ATTR_HAS_NULLS);

// The same for an atom of that kind: a record keeps its own, as a counter does.
inline constexpr auto middle_for_atoms = [] {
    std::array<uint64_t, val::boxed> middles{};
    for (size_t kind = val::i64; kind < val::boxed; ++kind)
        middles[kind] = tal_held_once | uint64_t(uint8_t(val::type_of(kind))) << 16;
    return middles;
}();
[[gnu::always_inline]] inline bool store_in_record(tal_t* record, int64_t i, const val_out& x) {
    tal_t* const item = reinterpret_cast<tal_t**>(record + 1)[i];
    const bool alike = item && (tal_middle(item) & middle_of_items) == middle_for_atoms[x.word];
    return alike && (item->i64 = x.payload, true);
}

// Whether a vector takes such a value as it is, since nobody else holds it and it has no mark but that of nulls.
[[gnu::always_inline]] inline bool takes_plain(const tal_t* v, const val_out& x) {
    return x.word < val::boxed && (tal_middle(v) & middle_of_items) == middle_for_items[x.word];
}
template <int Width>
[[gnu::always_inline]] inline void write_plain(tal_t* v, int64_t i, const val_out& x) {
    bool null = false;
    if constexpr (Width == 8) {
        const double real = std::bit_cast<double>(x.payload);
        reinterpret_cast<int64_t*>(v + 1)[i] = x.payload;
        null = x.word == val::f64 ? real != real : x.payload == INT64_MIN;
    } else if constexpr (Width == 4) {
        reinterpret_cast<int32_t*>(v + 1)[i] = int32_t(x.payload);
        null = x.payload == INT32_MIN;
    } else {
        reinterpret_cast<uint8_t*>(v + 1)[i] = uint8_t(x.payload);
    }
    if (__builtin_expect(null, 0)) v->attrs |= TAL_ATTR_HAS_NULLS;
}
[[gnu::always_inline]] inline void write_plain(tal_t* v, int64_t i, const val_out& x) {
    const uint64_t width = width_of_kind(x.word);
    width == 8 ? write_plain<8>(v, i, x) : width == 4 ? write_plain<4>(v, i, x) : write_plain<1>(v, i, x);
}
// The same behind its items.
[[gnu::always_inline]] inline bool takes_behind(const tal_t* v, const val_out& x) {
    return takes_plain(v, x) && !is_full(v, width_of_kind(x.word));
}
[[gnu::always_inline]] inline void write_behind(tal_t* v, const val_out& x) { write_plain(v, v->len, x), ++v->len; }
inline bool append_number(tal_t*& v, val_out x) { // also a letter or symbol; makes room for it
    if (!takes_plain(v, x)) return false;
    if (is_full(v, width_of_kind(x.word)) && replace(owner(v), tal_vec_reserve(std::move(owner(v)), v->len + 1)))
        return false;
    return write_behind(v, x), true;
}

// tal_vec_cut_front for who does it all the time: the length is written last, since a header that has just been written to
// moves slowly.
inline void lose_first(tal_t*& v, int64_t n) {
    const int64_t left = v->len - n;
    v = tal_cut_front(v, uint64_t(n) * tal_width(v), uint64_t(left) * tal_width(v));
    v->len = left;
}

// Whether so much of a vector's block would be unused that a copy of what is left is better.
inline bool is_mostly_gone(const tal_t* v, int64_t left) {
    return left >= 64 && uint64_t(left) * tal_width(v) < (uint64_t(1) << tal_order(v)) / 8;
}

// Whether an index is one without doubt: a vector may be one key or many.
inline bool is_one(const val_out& index) {
    return index.word < val::boxed || reinterpret_cast<const tal_t*>(index.word)->type < 0;
}
