/*
 * Reads single items of a column whose type is known only at run time. The readers of
 * `column_view` settle enumerations and lists by hand and leave typed vectors to `with_items`,
 * which picks the loop body for the item type. What enumerations stand for goes through two
 * replaceable function pointers, and `null_like` asks one of them at each call.
 */
#include "ops/rows/column.h"

#include <algorithm>
#include <atomic>

#include "runtime/pool.h"

namespace {

ref positions_of(tal_t* enumeration) {
    if (enumeration->type < 0) return tal_i64(enumeration->i64);
    return tal_vec_from_raw(TAL_I64, tal_raw_data(enumeration), enumeration->len);
}

bool holds_long(int8_t type) { return type == TAL_ENUM; }

} // namespace

ref (*tal_enum_image)(tal_t*) = positions_of;
int64_t (*tal_enum_missing)(const tal_t*) = [](const tal_t*) { return INT64_MIN; };

ref null_like(const tal_t* x) {
    // Atoms have negative types and columns positive ones, so both end up at the type of an atom.
    ref null = tal_typed_null(x->type < 0 ? x->type : int8_t(-x->type));
    if (null.failed() || null->type != -TAL_ENUM) return null;
    // An enumeration's null needs a position and the domain it belongs to, which a type alone
    // cannot tell.
    null->i64 = tal_enum_missing(x);
    null->word[1] = uint64_t(tal_enum_domain(x));
    return null;
}

int64_t column_view::integer(int64_t i) const {
    if (holds_long(type)) return static_cast<const int64_t*>(data)[i];
    if (!tal_is_vector(source)) return INT64_MIN;
    return with_items(source, [&]<class T>(type_tag<T>) -> int64_t {
        typename T::item x = static_cast<const typename T::item*>(data)[i];
        // A NaN fails both comparisons and 2^63 itself is already too large, so both give
        // INT64_MIN. Fractions are cut off: 2.7 gives 2 and -2.7 gives -2.
        if constexpr (T::cls == type_class::guid) return INT64_MIN;
        else if constexpr (T::is_float) return x >= -0x1p63 && x < 0x1p63 ? int64_t(x) : INT64_MIN;
        else return T::is_null(x) ? INT64_MIN : int64_t(x);
    });
}

double column_view::real(int64_t i) const {
    constexpr double none = std::numeric_limits<double>::quiet_NaN();
    // Positions of an enumeration are not numbers to reckon with, though `integer` gives them.
    if (!tal_is_vector(source) || holds_long(type)) return none;
    double answer = none;
    with_items(source, [&]<class T>(type_tag<T>) {
        // Guids and symbols leave the answer at NaN. Longs beyond 2^53 may be rounded.
        if constexpr (T::cls != type_class::guid && T::cls != type_class::symbol) {
            typename T::item x = static_cast<const typename T::item*>(data)[i];
            if (!T::is_null(x)) answer = double(x);
        }
    });
    return answer;
}

bool column_view::is_null(int64_t i) const {
    if (holds_long(type)) return static_cast<const int64_t*>(data)[i] == INT64_MIN;
    if (type == TAL_LIST) {
        const tal_t* x = static_cast<tal_t* const*>(data)[i];
        return !x || tal_atom_is_null(x);
    }
    return with_items(source,
                      [&]<class T>(type_tag<T>) { return T::is_null(static_cast<const typename T::item*>(data)[i]); });
}

// The view points at text kept elsewhere, so it must not outlive the column.
std::string_view column_view::text(int64_t i) const {
    if (type == TAL_STR) return tal_str_view(source, i);
    if (type == TAL_SYM) return tal_sym_text(tal_sym_at(source, i));
    if (type != TAL_LIST) return {};
    const tal_t* x = static_cast<tal_t* const*>(data)[i];
    if (!x) return {};
    if (x->type == TAL_CHARV) return chars_of(x);
    if (x->type == -TAL_STR) return string_of(x);
    if (x->type == -TAL_SYM) return tal_sym_text(x->i64);
    return {};
}

bool is_text_list(const tal_t* v) {
    // An empty list would pass the test for all items, but says nothing about being text.
    if (v->type != TAL_LIST || v->len == 0) return false;
    tal_t* const* item = tal_items(v);
    auto all_text = [=](int64_t start, int64_t end) {
        return std::all_of(item + start, item + end, [](const tal_t* x) { return x && x->type == TAL_CHARV; });
    };
    // A look at the first 100 items spares the threads for most lists of other things; the full
    // walk then stops at the first item that is no text.
    if (v->len < 16 * tal_task_items || !all_text(0, 100)) return all_text(0, v->len);
    std::atomic<bool> other = false;
    bool done = parallel_range(v->len, [&](uint32_t, int64_t start, int64_t end) {
        if (!other && !all_text(start, end)) other = true;
    });
    // An interrupted walk has not seen everything, so it answers false.
    return done && !other;
}
