/*
 * Answers membership, distinct items and groups for short vectors by plain search, without
 * building a hash table. Each function first tries to take its input, as a table of 256 marks for
 * bytes and characters or as up to 24 words for other types, and gives an empty ref when it can't,
 * so that the caller must go another way. A failed allocation comes back as an error instead. The
 * filters keep the order of x.
 */
#include "ops/rows/few_items.h"

#include <algorithm>
#include <span>
#include <utility>

#include "vec/dict.h"
#include "vec/vec.h"

namespace {

constexpr int64_t few = 24;

// The items as words, whatever they are: only whether they are equal counts.
struct few_words {
    uint64_t all[few];
    int64_t n = 0;

    bool open(const tal_t* v) {
        const int type = std::abs(v->type);
        if (type == 0 || type > TAL_TIME || type_infos[type].cls == type_class::real || type == TAL_DATETIME ||
            type == TAL_GUID)
            return false;
        // An atom counts as one item, and its word must be the one that the same item gives in a
        // vector.
        if (v->type < 0) {
            all[n++] = type_infos[type].width == 1 ? v->u8 : uint64_t(v->i64);
            return true;
        }
        // Attributes other than these two make the vector unfit for the plain loop below.
        if (v->len > few || (v->attrs & ~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH))) return false;
        with_items(v, [&]<class T>(type_tag<T>) {
            using item = typename T::item;
            if constexpr (std::is_integral_v<item>)
                std::transform(tal_data<item>(v), tal_data<item>(v) + v->len, all,
                               [](item x) { return uint64_t(int64_t(x)); });
        });
        n = v->len;
        return true;
    }
    bool has(uint64_t word) const { return std::find(all, all + n, word) != all + n; }
};

// The items whose words `stay`, each asked once.
template <class F>
ref kept(const tal_t* x, const few_words& words, F&& stay) {
    ref out = tal_vec_like(x, words.n);
    if (out.failed()) return out;
    with_width(tal_width(x), [&]<class Item>(type_tag<Item>) {
        const Item* const from = tal_data<Item>(x);
        Item *const first = tal_data<Item>(out), *to = first;
        for (int64_t i = 0, n = words.n; i < n; ++i)
            if (stay(words.all[i])) *to++ = from[i];
        out->len = to - first;
    });
    // The nulls of x may have been dropped, so the result is looked at anew.
    if (tal_may_have_nulls(x)) tal_vec_mark_nulls(out);
    return out;
}

// Of letters and bytes there are so few that each has a mark; the text may be longer then.
struct marked_bytes {
    static constexpr int64_t most = 4096;
    bool has[256] = {};

    static bool takes(const tal_t* v) {
        return (v->type == TAL_CHARV || v->type == TAL_U8) && v->len <= most && !(v->attrs & ~TAL_ATTR_HAS_NULLS);
    }
    void mark(const tal_t* v) {
        if (v->type < 0) has[v->u8] = true;
        else
            for (int64_t i = 0; i < v->len; ++i) has[tal_data<uint8_t>(v)[i]] = true;
    }
};
template <class F>
ref kept_bytes(const tal_t* x, F&& stay) {
    ref out = tal_vec_like(x, x->len);
    if (out.failed()) return out;
    const uint8_t* const from = tal_data<uint8_t>(x);
    uint8_t* const first = tal_data<uint8_t>(out);
    uint8_t* to = first;
    // Writes each byte and moves on only if it stays, so there is no branch; the next byte
    // overwrites a rejected one. Distinct "abca" writes four bytes, but `to` ends at 3. It never
    // overtakes i, so x->len places are enough.
    for (int64_t i = 0; i < x->len; ++i) *to = from[i], to += stay(from[i]);
    out->len = to - first;
    return out;
}

} // namespace

// Repeated items of x stay repeated: "hello" without "l" is "heo".
ref few_members(const tal_t* x, const tal_t* y, bool wanted) {
    if (marked_bytes::takes(x) && (y->type == -x->type || (y->type == x->type && marked_bytes::takes(y)))) {
        marked_bytes others;
        others.mark(y);
        return kept_bytes(x, [&](uint8_t byte) { return others.has[byte] == wanted; });
    }
    few_words mine, others;
    // open() takes atoms as well, so x must be found to be a vector first.
    if (x->type < 0 || x->type != std::abs(y->type) || !mine.open(x) || !others.open(y)) return {};
    return kept(x, mine, [&](uint64_t word) { return others.has(word) == wanted; });
}

ref few_distinct(const tal_t* x) {
    if (marked_bytes::takes(x)) {
        marked_bytes seen;
        return kept_bytes(x, [&](uint8_t byte) { return !std::exchange(seen.has[byte], true); });
    }
    few_words words, seen;
    if (x->type < 0 || !words.open(x)) return {};
    // `seen` can't overflow: it gets at most one word for each of the `few` that `words` holds.
    return kept(x, words, [&](uint64_t word) { return !seen.has(word) && (seen.all[seen.n++] = word, true); });
}

ref few_groups(const tal_t* x) {
    few_words words, seen;
    if (x->type < 0 || !x->len || !words.open(x)) return {};
    int64_t group[few], size[few] = {};
    for (int64_t i = 0; i < words.n; ++i) {
        // A search that finds nothing ends at seen.n, the number of the next new group. For 5 7 5
        // the groups are 0 1 0 and the sizes 2 1, which gives the places 0 2 and 1.
        group[i] = std::find(seen.all, seen.all + seen.n, words.all[i]) - seen.all;
        if (group[i] == seen.n) seen.all[seen.n++] = words.all[i];
        ++size[group[i]];
    }
    ref places = tal_list_new(seen.n);
    for (int64_t g = 0; g < seen.n && !places.failed(); ++g) {
        ref mine = tal_vec_of_len(TAL_I64, size[g]);
        if (mine.failed()) return mine;
        int64_t* to = tal_data<int64_t>(mine);
        for (int64_t i = 0; i < words.n; ++i)
            if (group[i] == g) *to++ = i;
        tal_items(places)[places->len++] = mine.detach();
    }
    // few_distinct also goes by first appearance, so key g belongs to places g.
    return places.failed() ? std::move(places) : tal_dict_new(few_distinct(x), std::move(places));
}
