/*
 * Turns the items of a column into unsigned 64-bit words that compare as the requested sort does,
 * and turns number and symbol words back into items. `open` must come first: it picks the encoding
 * and fixes `flip`, `add` and `mask`, which `words` then applies to blocks of rows and `decode`
 * undoes. The formula thus stands in three places, `number_words`, `encode` and `decode`, and they
 * have to change together.
 */
#include "ops/order/sort_key.h"

#include <algorithm>

#include "ops/items/lanes.h"
#include "ops/order/sort.h"
#include "ops/rows/equal.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

// A number that grows with the item; 0 for the null, and only for it where the type has one.
template <class T>
uint64_t rising(const typename T::item& x) {
    if constexpr (T::is_float) {
        using bits = std::conditional_t<sizeof x == 8, uint64_t, uint32_t>;
        constexpr bits sign = bits{1} << (sizeof(bits) * 8 - 1);
        bits b = std::bit_cast<bits>(x + typename T::item{0}); // -0 becomes 0
        // Among negative floats a larger magnitude has larger bits, so these are inverted; the
        // others get the sign bit and land above them. Even minus infinity stays above 0, which
        // leaves 0 to NaN.
        return x != x ? 0 : bits(b & sign ? ~b : b | sign);
    } else if constexpr (std::is_signed_v<typename T::item>) {
        using bits = std::make_unsigned_t<typename T::item>;
        // For 32 bits the least item becomes 0, -1 becomes 0x7fffffff and 0 becomes 0x80000000.
        return bits(bits(x) ^ bits{1} << (sizeof(bits) * 8 - 1));
    } else {
        return uint64_t(x);
    }
}

template <class T>
FOR_EACH_PROCESSOR void number_words(const typename T::item* x, int64_t n, uint64_t flip, uint64_t add, uint64_t mask,
                                     uint64_t* out) {
    for (int64_t i = 0; i < n; ++i) out[i] = ((rising<T>(x[i]) ^ flip) + add) & mask;
}

// Undoes `rising`, except that -0 comes back as 0 and every NaN as the type's null.
template <class T>
typename T::item from_rising(uint64_t u) {
    using item = typename T::item;
    if constexpr (T::is_float) {
        using bits = std::conditional_t<sizeof(item) == 8, uint64_t, uint32_t>;
        constexpr bits sign = bits{1} << (sizeof(bits) * 8 - 1);
        bits b = bits(u);
        return u == 0 ? T::null() : std::bit_cast<item>(bits(b & sign ? b ^ sign : ~b));
    } else if constexpr (std::is_signed_v<item>) {
        using bits = std::make_unsigned_t<item>;
        return item(bits(bits(u) ^ bits{1} << (sizeof(bits) * 8 - 1)));
    } else {
        return item(u);
    }
}

// The first n bytes, 0 to 7, at the top of a word. Loads that overlap agree where they do.
uint64_t leading_bytes(const char* s, size_t n) {
    auto* p = reinterpret_cast<const uint8_t*>(s);
    if (n >= 4) {
        uint32_t head, tail;
        memcpy(&head, p, 4);
        memcpy(&tail, p + n - 4, 4);
        // With n = 5 the tail holds bytes 1 to 4 and is shifted by 24, so bytes 1 to 3 fall on the
        // same bits as in the head. The lowest byte stays zero up to n = 7, free for the length.
        return uint64_t(__builtin_bswap32(head)) << 32 | uint64_t(__builtin_bswap32(tail)) << (64 - 8 * n);
    }
    if (n == 0) return 0;
    return uint64_t(p[0]) << 56 | uint64_t(p[n / 2]) << (56 - 8 * (n / 2)) | uint64_t(p[n - 1]) << (64 - 8 * n);
}

// "abc" gives 0x6162630000000003. The count in the low byte puts a text before the same text with
// zero bytes after it, which the filling alone could not tell apart.
uint64_t text_word(std::string_view s, int depth) {
    size_t from = size_t(depth) * 7;
    if (from >= s.size()) return 0;
    size_t left = s.size() - from;
    // Exactly 7 bytes left still end here, with count 7; from 8 on the full load below stays
    // within the text.
    if (left < 8) return leading_bytes(s.data() + from, left) | left;
    uint64_t word;
    memcpy(&word, s.data() + from, 8);
    return (__builtin_bswap64(word) & ~uint64_t{0xff}) | 8;
}

} // namespace

tal_err_t sort_key::open(tal_t* v, bool desc, bool nulls_first) {
    column = v->type == TAL_ENUM ? tal_enum_image(v) : share(v);
    if (!column || column.failed()) return TAL_ERR_TYPE;
    descending = desc;
    flip = desc ? ~uint64_t{0} : 0;
    if (column->type == TAL_GUID) {
        how = kind::guid;
        // Only a flag here, not an addend: `encode` does the 128-bit step itself.
        add = nulls_first == desc;
        return TAL_OK;
    }
    if (column->type == TAL_STR || is_text_list(column)) {
        how = kind::text;
        return TAL_OK;
    }
    // Ranks may turn out not to be worth having, and the key then becomes one of text.
    if (column->type == TAL_SYM) return rank_symbols();
    if (column->type == TAL_LIST) return TAL_OK;
    // Against its default end the null wraps around to the other one.
    with_type(column->type, [&]<class T>(type_tag<T>) {
        // With 16-bit items, ascending and nulls last, the null's 0 becomes 0xffff and the others
        // move down by one. Descending and nulls first, its flipped 0xffff becomes 0 and the
        // others move up. A type without a null must not shift, or its least value would wrap.
        if (T::has_null && nulls_first == desc) add = desc ? 1 : ~uint64_t{0};
        mask = ~uint64_t{0} >> (64 - 8 * std::min<size_t>(8, sizeof(typename T::item)));
    });
    return TAL_OK;
}

tal_err_t sort_key::open_all(sort_key* keys, tal_t* const* columns, const uint8_t* descending,
                             const uint8_t* nulls_first, int count) {
    for (int k = 0; k < count; ++k) {
        bool desc = descending && descending[k];
        if (tal_err_t status = keys[k].open(columns[k], desc, nulls_first ? nulls_first[k] : !desc)) return status;
    }
    return TAL_OK;
}

tal_err_t sort_key::rank_symbols() {
    const tal_err_t status = find_symbol_order(column, &symbols);
    if (!status && !symbols) how = kind::text;
    return status;
}

// Goes around `open`, which would ask for the symbol order again while that order is being made
// from this very key.
sort_key sort_key::of_texts(const ref& symbols) {
    sort_key key;
    key.column = symbols.share();
    key.how = kind::text;
    return key;
}

// `row` maps 0 ... n - 1 to row numbers, so one body serves both a stretch and a list of rows.
// Only texts write `following`; other kinds leave it untouched.
template <class Row>
void sort_key::encode(Row row, int64_t n, int depth, uint64_t* out, uint64_t* following) const {
    auto put = [&](int64_t i, std::string_view text) {
        out[i] = text_word(text, depth) ^ flip;
        if (following) following[i] = text_word(text, depth + 1) ^ flip;
    };
    switch (how) {
    case kind::text:
        if (column->type == TAL_LIST) { // strings all over the memory: fetched before their turn
            tal_t* const* items = tal_items(column);
            constexpr int64_t ahead = 12;
            for (int64_t i = 0; i < std::min(ahead, n); ++i) __builtin_prefetch(items[row(i)] + 1);
            for (int64_t i = 0; i < n; ++i) {
                if (i + ahead < n) __builtin_prefetch(items[row(i + ahead)] + 1);
                const tal_t* text = items[row(i)];
                put(i, chars_of(text));
            }
        } else {
            column_view texts(column);
            for (int64_t i = 0; i < n; ++i) put(i, texts.text(row(i)));
        }
        return;
    case kind::guid: {
        // One number of 128 bits: `add` moves the null to the other end, as below.
        const guid_t* x = tal_data<guid_t>(column);
        for (int64_t i = 0; i < n; ++i) {
            uint64_t high = __builtin_bswap64(x[row(i)].half[0]), low = __builtin_bswap64(x[row(i)].half[1]);
            // Both branches subtract one from the 128-bit number, borrowing from `high` when `low`
            // is 0. That also serves descending keys, as ~(x - 1) equals ~x + 1.
            if (add) {
                if (!descending) high -= low == 0, low -= 1;
                else low -= 1, high -= low == ~uint64_t{0};
            }
            out[i] = (depth ? low : high) ^ flip;
        }
        return;
    }
    case kind::number: break;
    }
    if (column->type == TAL_LIST) {
        // Equal words make all rows tie, so such a list leaves their order to later keys.
        for (int64_t i = 0; i < n; ++i) out[i] = 0;
        return;
    }
    with_items(column, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(column);
        const auto item = [&](int64_t i) { // the rows may lie all over a long column
            constexpr int64_t ahead = 64;
            // Clamped to the last row, since `row` may read an array of just n entries.
            __builtin_prefetch(x + row(std::min(i + ahead, n - 1)));
            return x[row(i)];
        };
        if constexpr (T::cls == type_class::symbol) {
            const uint32_t* rank = symbols->rank.data() - symbols->lowest;
            // The flip is cut to 32 bits to keep the word within what `word_bits` promises for
            // symbols.
            for (int64_t i = 0; i < n; ++i) out[i] = uint32_t(rank[item(i)] ^ uint32_t(flip));
        } else if constexpr (T::cls != type_class::guid) {
            for (int64_t i = 0; i < n; ++i) out[i] = ((rising<T>(item(i)) ^ flip) + add) & mask;
        }
    });
}

void sort_key::words(int64_t start, int64_t n, int depth, uint64_t* out, uint64_t* following) const {
    // Adjacent plain numbers need neither row lookup nor prefetch, and go through the tight loop.
    if (how == kind::number && column->type != TAL_LIST && column->type != TAL_SYM) {
        with_type(column->type, [&]<class T>(type_tag<T>) {
            if constexpr (T::cls != type_class::guid && T::cls != type_class::symbol)
                number_words<T>(tal_data<typename T::item>(column) + start, n, flip, add, mask, out);
        });
        return;
    }
    encode([start](int64_t i) { return start + i; }, n, depth, out, following);
}
void sort_key::words(const int64_t* rows, int64_t n, int depth, uint64_t* out, uint64_t* following) const {
    encode([rows](int64_t i) { return rows[i]; }, n, depth, out, following);
}

void sort_key::decode(const uint64_t* words, int64_t n, tal_t* out, int64_t start) const {
    if (column->type == TAL_SYM) {
        with_ids(out, [&]<class Id>(type_tag<Id>) {
            Id* id = tal_data<Id>(out) + start;
            // Flipping again gives the rank, and `ids` leads from rank to symbol.
            for (int64_t i = 0; i < n; ++i) id[i] = Id(symbols->ids[uint32_t(words[i]) ^ uint32_t(flip)]);
            return 0;
        });
        return;
    }
    with_type(column->type, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls != type_class::guid) {
            auto* x = tal_data<typename T::item>(out) + start;
            // The steps run backwards: `add` comes off before the flip, and the mask drops borrows
            // above the item's width.
            for (int64_t i = 0; i < n; ++i) x[i] = from_rising<T>(((words[i] - add) ^ flip) & mask);
        }
    });
}
