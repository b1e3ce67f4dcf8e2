// Comparison as the words have it: nulls of any type first, then symbols and guids, then the kernels.
#include "ops/items/compare.h"

#include <cstring>

#include "ops/items/kernels.h"
#include "ops/rows/fill.h"
#include "vec/str.h"
#include "vec/sym.h"

// Either text may be empty, and only then is the quick look at eight bytes skipped; the full
// comparison settles those cases.
int sym_order(int64_t a, int64_t b) {
    const std::string_view x = tal_sym_text(a), y = tal_sym_text(b);
    if (!x.empty() && !y.empty()) { // then eight bytes are there, zeros behind a short text
        uint64_t p, q;
        std::memcpy(&p, x.data(), sizeof p);
        std::memcpy(&q, y.data(), sizeof q);
        // Swapped, the first byte of a text weighs the most, so the integers order as the bytes
        // do: "ab" gives 0x6162000000000000, below 0x6200000000000000 for "b". Equal words decide
        // nothing, since longer texts may differ further on.
        if (p != q) return __builtin_bswap64(p) < __builtin_bswap64(q) ? -1 : 1;
    }
    return x.compare(y);
}
int guid_order(const guid_t& a, const guid_t& b) { return memcmp(&a, &b, sizeof a); }

namespace {

bool holds(tal_op op, int order) {
    switch (op) {
    case tal_op::eq: return order == 0;
    case tal_op::ne: return order != 0;
    case tal_op::lt: return order < 0;
    case tal_op::le: return order <= 0;
    case tal_op::gt: return order > 0;
    // Whatever is not named above is answered as ge, so only the six comparisons may come here.
    default: return order >= 0;
    }
}

// order(i, j) compares item i of x with item j of y.
template <class F>
ref compare_items(tal_op op, const tal_t* x, const tal_t* y, F&& order) {
    // An atom is read at index 0 for each item of the other side, and the length comes from a side
    // that is a vector. Of two vectors only the length of x is asked, so y must be as long.
    bool a = tal_is_atom(x), b = tal_is_atom(y);
    if (a && b) return tal_bool(holds(op, order(0, 0)));
    return make_items(TAL_B8, a ? y->len : x->len, [&](char* r, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) r[i] = holds(op, order(a ? 0 : i, b ? 0 : i));
        return false;
    });
}

ref same_symbols(tal_op op, const tal_t* x, int64_t id) {
    uint32_t width = tal_width(x);
    // An id too wide for the column cannot occur in it, so the answer is the same everywhere: 0
    // for eq, 1 for ne. Its low bytes alone would mislead: 300 shares its low byte with 44.
    bool fits = is_id_of_width(id, width);
    span_fn loop = symbol_loop(op, width, atom_right);
    return make_items(TAL_B8, x->len, [&](char* r, int64_t start, int64_t end) {
        // The items are addressed as bytes, hence the offset times width, while the result has one
        // byte for each item.
        if (fits) loop(r + start, tal_data<char>(x) + start * width, &id, end - start);
        else memset(r + start, op == tal_op::ne, end - start);
        return false;
    });
}

ref same_symbols(tal_op op, const tal_t* x, const tal_t* y) {
    uint32_t width = tal_width(x);
    span_fn loop = symbol_loop(op, width, two_vectors);
    return make_items(TAL_B8, x->len, [&](char* r, int64_t start, int64_t end) {
        loop(r + start, tal_data<char>(x) + start * width, tal_data<char>(y) + start * width, end - start);
        return false;
    });
}

} // namespace

ref compare_symbols(tal_op op, const tal_t* x, const tal_t* y) {
    bool only_same = op == tal_op::eq || op == tal_op::ne;
    if (only_same && tal_is_atom(y) && !tal_is_atom(x)) return same_symbols(op, x, y->i64);
    // The sides may change places because eq and ne are symmetric; an ordering could not be turned
    // round like this.
    if (only_same && tal_is_atom(x) && !tal_is_atom(y)) return same_symbols(op, y, x->i64);
    // One loop with one width reads both sides, so columns of different widths are left to the
    // item by item way below.
    if (only_same && !tal_is_atom(x) && !tal_is_atom(y) && tal_width(x) == tal_width(y)) return same_symbols(op, x, y);
    auto at = [](const tal_t* v, int64_t i) { return tal_is_atom(v) ? v->i64 : tal_sym_at(v, i); };
    return compare_items(op, x, y, [&](int64_t i, int64_t j) {
        int64_t a = at(x, i), b = at(y, j);
        // For eq and ne the ids suffice and no text is read; 1 then means only "another one", not
        // "above".
        return only_same ? a != b : sym_order(a, b);
    });
}

ref compare_guids(tal_op op, const tal_t* x, const tal_t* y) {
    auto *a = tal_data<guid_t>(x), *b = tal_data<guid_t>(y);
    return compare_items(op, x, y, [&](int64_t i, int64_t j) { return guid_order(a[i], b[j]); });
}

ref compare_strings(tal_op op, const tal_t* x, const tal_t* y) {
    auto at = [](const tal_t* v, int64_t i) { return tal_is_atom(v) ? string_of(v) : tal_str_view(v, i); };
    bool only_same = op == tal_op::eq || op == tal_op::ne;
    return compare_items(op, x, y, [&](int64_t i, int64_t j) {
        std::string_view a = at(x, i), b = at(y, j);
        // Texts of different lengths cannot be equal, so their bytes are not read. The 1 has no
        // direction, which is why orderings must take the full comparison.
        return only_same && a.size() != b.size() ? 1 : a.compare(b);
    });
}

namespace {

// Nulls of any two types are equal, and a null differs from everything else, whatever it is.
ref equality(tal_op op, tal_t* x, tal_t* y) {
    if (!tal_is_vector(x) && !tal_is_vector(y)) {
        bool a = is_null_value(x), b = is_null_value(y);
        // With both null, eq gives true == true, so 1. With one null, ne gives false == false,
        // also 1.
        if (a || b) return tal_bool((a && b) == (op == tal_op::eq));
    }
    return apply_binary(op, x, y);
}

} // namespace

ref eq_fn(tal_t* x, tal_t* y) { return equality(tal_op::eq, x, y); }
ref neq_fn(tal_t* x, tal_t* y) { return equality(tal_op::ne, x, y); }
ref lt_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::lt, x, y); }
ref lte_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::le, x, y); }
ref gt_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::gt, x, y); }
ref gte_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::ge, x, y); }
ref min2_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::min2, x, y); }
ref max2_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::max2, x, y); }
ref fill_fn(tal_t* x, tal_t* y) { return apply_binary(tal_op::fill, x, y); }
