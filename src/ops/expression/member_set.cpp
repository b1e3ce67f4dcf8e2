/*
 * Tells for each item of a vector whether it is among some given values. Opening a set picks one
 * of three forms by the count and the spread of the values, and the test asks in the same order: a
 * short list, bits over the range, or a hash table. Texts are first turned into numbers, and these
 * take the same way again. Values and items are widened to 64 bits by the same rule, so that they
 * meet as equal words whatever their widths. A set has to be opened before it is asked; asking
 * does not change it.
 */
#include "ops/expression/member_set.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "ops/items/lanes.h"
#include "ops/keys/code_table.h"
#include "ops/rows/row_set.h"

namespace {

// Items as they lie in a vector: chars and bytes without a sign, symbols by their ids.
template <class F>
void with_whole_items(int8_t type, uint32_t width, F&& f) {
    // Without this, a symbol with id 40000 in two bytes would widen to -25536 and miss its value.
    const bool plain = type == TAL_SYM || width == 1;
    switch (width) {
    case 1: return f(type_tag<uint8_t>{});
    case 2: return plain ? f(type_tag<uint16_t>{}) : f(type_tag<int16_t>{});
    case 4: return plain ? f(type_tag<uint32_t>{}) : f(type_tag<int32_t>{});
    default: return f(type_tag<int64_t>{});
    }
}

template <class Item>
FOR_EACH_PROCESSOR void compare_each(const Item* x, int64_t n, const int64_t* values, int64_t count, uint8_t* out) {
    memset(out, 0, size_t(n));
    for (int64_t k = 0; k < count; ++k) {
        const Item value = Item(values[k]);
        // As a byte, 300 would become 44 and match the items that are 44.
        if (int64_t(value) != values[k]) continue; // no item of this width can be it
        INDEPENDENT_ITEMS
        for (int64_t i = 0; i < n; ++i) out[i] |= uint8_t(x[i] == value);
    }
}

} // namespace

// Nulls become the null of the column's type. A number is dropped when it does not fit, or when it
// would read as that null: 5, 70000 and a null become 5 and a null for 16 bits.
ref values_for_column(int8_t type, tal_t* values) {
    const auto is_whole = [](int8_t t) { return t == TAL_I16 || t == TAL_I32 || t == TAL_I64; };
    if (values->type == type || !is_whole(type) || !is_whole(values->type)) return share(values);
    ref out = tal_vec_of_len(type, values->len);
    if (out.failed()) return out;
    with_items(values, [&]<class From>(type_tag<From>) {
        with_items(out, [&]<class To>(type_tag<To>) {
            if constexpr (From::cls == type_class::integer && To::cls == type_class::integer) {
                using item = typename To::item;
                item* end = tal_data<item>(out);
                for (const auto x : items<typename From::item>(values)) {
                    if (From::is_null(x)) *end++ = To::null();
                    else if (std::in_range<item>(x) && !To::is_null(item(x))) *end++ = item(x);
                }
                // The vector was made for all values; its length is cut to those kept, which may
                // be none.
                out->len = end - tal_data<item>(out);
            }
        });
    });
    return out;
}

// The range is checked first, as a type below zero would index before the table.
bool member_set::admits(int8_t type) {
    if (type <= 0 || type > TAL_TIME) return false;
    const type_class cls = type_infos[size_t(type)].cls;
    return cls != type_class::guid && cls != type_class::real && type != TAL_DATETIME;
}

tal_err_t member_set::open(tal_t* values) {
    if (values->type == TAL_STR) {
        auto known = std::make_unique<short_texts>();
        if (!known->open(values)) return TAL_ERR_TYPE;
        const ref numbers = row_set::all(values->len).column(known->numbers());
        const tal_err_t status = numbers.failed() ? TAL_ERR_OOM : open(numbers);
        texts = std::move(known);
        return status;
    }
    if (!admits(values->type)) return TAL_ERR_TYPE;
    count = values->len;
    tal_err_t status = TAL_OK;
    with_whole_items(values->type, tal_width(values), [&]<class Item>(type_tag<Item>) {
        const auto* x = tal_data<Item>(values);
        if (count <= few) {
            std::copy(x, x + count, value);
            return;
        }
        const auto [low, high] = ends_of(x, count);
        // Twice as many places as values, or more; an empty place holds a value that belongs elsewhere.
        places = std::bit_ceil(uint64_t(2 * count));
        // Compares words of bits with places of the table. For 1000 values there are 2048 places,
        // so the limit is 16384 words, a range of about a million. The subtraction is unsigned
        // because the distance between a very low and a very high value can overflow a signed
        // number.
        if ((uint64_t(high) - uint64_t(low)) / 64 > std::max<uint64_t>(places, 1 << 14)) {
            status = fill_table(x) ? TAL_OK : TAL_ERR_OOM;
        } else {
            status = bits.mark(low, high, count, [x](int64_t i) { return int64_t(x[i]); });
        }
    });
    return status;
}

// Linear probing: a value goes to the first free place from its hash on, and a duplicate stops at
// its own. The table is not cleared, so `used` alone tells what is taken, and zero can be a value
// like others.
template <class Item>
bool member_set::fill_table(const Item* x) {
    table = buffer<uint64_t>(int64_t(places));
    used = buffer<uint8_t>::zeroed(int64_t(places));
    if (!table || !used) return false;
    for (int64_t i = 0; i < count; ++i) {
        const auto word = uint64_t(int64_t(x[i]));
        uint64_t at = code_hash(word) & (places - 1);
        while (used[int64_t(at)] && table[int64_t(at)] != word) at = (at + 1) & (places - 1);
        used[int64_t(at)] = 1;
        table[int64_t(at)] = word;
    }
    return true;
}

// The search ends at the first free place. There is one, as at least half of the places stay
// empty.
bool member_set::in_table(uint64_t word) const {
    uint64_t at = code_hash(word) & (places - 1);
    for (; used[int64_t(at)]; at = (at + 1) & (places - 1)) {
        if (table[int64_t(at)] == word) return true;
    }
    return false;
}

void member_set::test(int8_t type, uint32_t width, const void* items, int64_t n, uint8_t* out) const {
    if (type == TAL_STR) {
        int64_t numbers[block_rows];
        for (int64_t at = 0; at < n; at += block_rows) {
            const int64_t some = std::min(block_rows, n - at);
            texts->alphabet().look_up(static_cast<const tal_str_t*>(items) + at, some, numbers);
            test(TAL_I64, sizeof(int64_t), numbers, some, out + at);
        }
        return;
    }
    with_whole_items(type, width, [&]<class Item>(type_tag<Item>) {
        auto* x = static_cast<const Item*>(items);
        if (count <= few) return compare_each(x, n, value, count, out);
        if (bits) return bits.test(x, n, out);
        // Widened just as in fill_table; otherwise -1 in 16 bits would not find -1.
        for (int64_t i = 0; i < n; ++i) out[i] = in_table(uint64_t(int64_t(x[i])));
    });
}
