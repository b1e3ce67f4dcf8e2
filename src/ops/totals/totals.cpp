// Each total is a loop over typed blocks, wide enough that nothing overflows on the way: whole numbers add up in
// halves, floats in several running sums side by side. General lists are read number by number.
#include "ops/totals/totals.h"

#include "ops/items/compare.h"
#include "ops/rows/column.h"
#include "ops/totals/block_totals.h"
#include "ops/totals/products.h"
#include "ops/totals/reduce.h"
#include "vec/str.h"

namespace {

// Answer for a fold that returned false. The fold leaves its total unset in that case, so the
// callers return this before they read it.
ref failed_fold() { return tal_error("oom", nullptr); }

// ---- sums -------------------------------------------------------------------------------------------------

} // namespace

// One run over all the items and no blocks. The state is handed out unrounded, so a caller can
// still merge it with others and round once at the end.
real_total total_of_reals(const double* x, int64_t n) { return sum_real<type_row<TAL_F64>, false>(x, n).total; }

namespace {

template <class T>
using sum_of = std::conditional_t<T::is_float, real_sum, whole_sum>;

// Whether nulls are possible is asked once for the whole vector, and that picks the loop for all
// blocks, so vectors without nulls skip the test per item.
template <class T>
bool sum_items(const tal_t* x, sum_of<T>* total) {
    using item = typename T::item;
    bool nulls = tal_may_have_nulls(x);
    return fold_stretches<item>(x, total, [&](const item* items, int64_t n) {
        if constexpr (T::is_float) return nulls ? sum_real<T, true>(items, n) : sum_real<T, false>(items, n);
        else return nulls ? sum_whole<T, true>(items, n) : sum_whole<T, false>(items, n);
    });
}

// A total in the type that holds it; a null where it does not fit.
ref sum_atom(int8_t type, int64_t sum) {
    int8_t out = type;
    // Narrow types get a wider answer, as a few items would already leave their range: three trues
    // add up to 3. Types not named here, durations among them, keep their own.
    if (type == TAL_B8 || type == TAL_I16 || type == TAL_CHARV) out = TAL_I32;
    if (type == TAL_U8) out = TAL_I64;
    return with_type(out, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        // The sum fits if it survives the cast to the item type. An int total of 2147483648
        // becomes -2147483648 as an item, differs from the sum and so turns into a null. For
        // 64-bit items the cast changes nothing, so a wrapped sum is answered as it is.
        if constexpr (T::is_float || T::cls == type_class::guid) return tal_error("type", nullptr);
        else return make_atom<T>(sum == item(sum) ? item(sum) : T::null());
    });
}

// Numbers in a general list, read as floats and, while no float is among them, as whole numbers.
struct list_item {
    int8_t type;
    // To be tested before real and whole, which for a null are read from the atom like those of a
    // number.
    bool null;
    double real;
    // Stays 0 for floats, so it is the full answer just while no float was seen.
    int64_t whole;
};
bool read_number(const tal_t* atom, list_item* out) {
    if (!atom || !tal_is_atom(atom)) return false;
    // An atom carries the negated type of its item.
    int8_t type = -atom->type;
    if (!is_number_or_char(type)) return false;
    out->type = type;
    out->null = tal_atom_is_null(atom);
    bool real = type == TAL_F32 || type == TAL_F64;
    // Floats of both widths are read from the f64 field; the other types go through their own item
    // type.
    out->real = real ? atom->f64 : with_type(type, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::guid) return 0.0;
        else return double(atom_item<T>(atom));
    });
    // A float is not cast, because casting a NaN or a value beyond 64 bits to an integer is
    // undefined in C++.
    out->whole = real ? 0 : with_type(type, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::guid) return int64_t{0};
        else return int64_t(atom_item<T>(atom));
    });
    return true;
}

// Calls f for each number that is no null; something else in the list is an error.
template <class F>
failure each_number(const char* word, const tal_t* list, F&& f) {
    for (int64_t i = 0; i < list->len; ++i) {
        list_item x;
        const tal_t* item = tal_items(list)[i];
        if (!read_number(item, &x))
            return tal_error("type", "%s: list elements must be numeric, got %s", word,
                             tal_type_name(item ? item->type : 0));
        // Nulls are passed on too, marked by x.null, and f has to skip them itself: a null float
        // adds nothing but can still decide the type of the answer. When a later element is an
        // error, f has already run for those before it, so callers drop their totals.
        f(x);
    }
    return {};
}

ref list_sum(const tal_t* x) {
    // Unsigned, so that an overflow wraps instead of being undefined.
    uint64_t whole = 0;
    double real = 0;
    bool floats = false;
    failure problem = each_number("sum", x, [&](const list_item& v) {
        bool f = v.type == TAL_F32 || v.type == TAL_F64;
        // Set before nulls are skipped: a list of 1 and a null float answers the float 1.0, not
        // the integer 1.
        floats |= f;
        if (v.null) return;
        whole += uint64_t(v.whole);
        real += v.real;
    });
    if (problem) return problem;
    // For 1 and 2.5 whole ends as 1 and real as 3.5, and the float is answered. For 1 and 2 it is
    // the integer 3, exact even where a double would have rounded. An empty list gives the integer
    // 0.
    return floats ? real_atom(real) : tal_i64(int64_t(whole));
}

} // namespace

ref sum_fn(tal_t* x) {
    if (x->type == TAL_LIST) return list_sum(x);
    if (!tal_is_vector(x)) {
        if (tal_is_atom(x) || x->type >= TAL_LAMBDA) return share(x);
        return tal_error("type", "sum expects a numeric vector, atom, or list, got %s", tal_type_name(x->type));
    }
    auto cls = result_type_detail::class_of(x->type);
    // Points in time are refused, while durations pass: they add up to a duration.
    if (cls == type_class::guid || cls == type_class::symbol || cls == type_class::instant) {
        return tal_error("type", "sum expects a numeric or time-duration vector, got %s", tal_type_name(x->type));
    }
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
        sum_of<T> total;
        if (!sum_items<T>(x, &total)) return failed_fold();
        // 32-bit floats are summed in doubles as well and rounded to float once, here at the end.
        if constexpr (T::is_float)
            return x->type == TAL_F32 ? tal_f32(float(total.total.value())) : real_atom(total.total.value());
        else return sum_atom(x->type, total.wrapped());
    });
}

ref avg_fn(tal_t* x) {
    if (tal_is_null(x)) return tal_typed_null(-TAL_F64);
    if (x->type == TAL_LIST) {
        if (x->len == 0) return tal_error("domain", "avg: empty list has no average");
        double sum = 0;
        int64_t count = 0;
        failure problem = each_number("avg", x, [&](const list_item& v) {
            if (!v.null) sum += v.real, ++count;
        });
        if (problem) return problem;
        // A list of nothing but nulls has a null average, whereas an empty list was an error
        // above.
        return count ? real_atom(sum / double(count)) : tal_typed_null(-TAL_F64);
    }
    if (!tal_is_vector(x)) {
        list_item v;
        // Must come before read_number, which also accepts a null and would hand its stored value
        // on as a number.
        if (tal_is_atom(x) && tal_atom_is_null(x)) return tal_typed_null(-TAL_F64);
        if (read_number(x, &v)) return tal_f64(v.real);
        if (tal_is_atom(x) || x->type >= TAL_LAMBDA) return share(x);
        return tal_error("type", "avg expects a numeric vector, atom, or list, got %s", tal_type_name(x->type));
    }
    auto cls = result_type_detail::class_of(x->type);
    // Points in time are let through here, though they have no sum; their average is a float.
    if (cls == type_class::guid || cls == type_class::symbol) {
        return tal_error("type", "avg expects a numeric or temporal vector, got %s", tal_type_name(x->type));
    }
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
        sum_of<T> total;
        if (!sum_items<T>(x, &total)) return failed_fold();
        // Keeps 0 from being divided by 0 when there is nothing to average; an empty vector
        // answers null, not an error as an empty list does.
        if (total.count == 0) return tal_typed_null(-TAL_F64);
        // The divisor is the count kept in the state, not the length of the vector, so nulls do
        // not pull the average down.
        if constexpr (T::is_float) return real_atom(total.total.value() / double(total.count));
        else return real_atom(total.real() / double(total.count));
    });
}

// ---- products ---------------------------------------------------------------------------------------------

namespace {

template <class Number>
struct product {
    Number value = 1;
    // Float products depend on where they are cut. The cuts are the same for any number of
    // threads: 20,000 items are always multiplied as blocks of 8,192, 8,192 and 3,616, merged in
    // that order.
    void merge(const product& other) { value *= other.value; }
};

template <class T>
ref multiply_all(const tal_t* x) {
    using number = typename product_of_items<T>::number;
    using item = typename T::item;
    product<number> total;
    bool ran = fold_stretches<item>(x, &total, [](const item* items, int64_t n) {
        product_of_items<T> block;
        block.add(items, n);
        return product<number>{block.value()};
    });
    if (!ran) return failed_fold();
    // Too large a product is cut to its low bits, not turned into a null as in sum_atom: 65536
    // times 65536 as ints answers 0.
    if constexpr (T::is_float) return x->type == TAL_F32 ? tal_f32(float(total.value)) : real_atom(total.value);
    else return x->type == TAL_U8 || x->type == TAL_I64 ? tal_i64(int64_t(total.value)) : tal_i32(int32_t(total.value));
}

} // namespace

ref prd_fn(tal_t* x) {
    if (tal_is_atom(x) || x->type >= TAL_LAMBDA) return share(x);
    if (!is_number_or_char(x->type)) {
        return tal_error("type", "prd expects a numeric vector, atom, or list, got %s", tal_type_name(x->type));
    }
    // T tells how the items are stored; the type of the answer is chosen from x->type inside
    // multiply_all.
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) { return multiply_all<T>(x); });
}

// ---- the least and the greatest ---------------------------------------------------------------------------

namespace {

template <bool Least>
ref vector_extreme(const tal_t* x) {
    return with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        best_item<T, Least> best;
        bool nulls = tal_may_have_nulls(x);
        bool ran = fold_stretches<item>(x, &best, [&](const item* items, int64_t n) {
            return nulls ? find_extreme<T, Least, true>(items, n) : find_extreme<T, Least, false>(items, n);
        });
        if (!ran) return failed_fold();
        // Without a null among its items, such a type has no value that could stand for "nothing
        // found", so the null atom is made from the type alone.
        if (x->len == 0 && !T::has_null) return tal_typed_null(-x->type);
        return atom_of_item(x->type, &best.value);
    });
}

// Negative when item i comes before item j. Whatever is neither symbol nor text is read as guids,
// so callers may pass no other type; extreme_of sees to that.
int item_order(const tal_t* x, int64_t i, int64_t j) {
    if (x->type == TAL_SYM) return sym_order(tal_sym_at(x, i), tal_sym_at(x, j));
    if (x->type == TAL_STR) return tal_str_view(x, i).compare(tal_str_view(x, j));
    return guid_order(tal_data<guid_t>(x)[i], tal_data<guid_t>(x)[j]);
}

// Symbols and texts byte by byte, as guids; the first of equal ones.
template <bool Least>
ref ordered_extreme(const tal_t* x) {
    int64_t best = -1;
    for (int64_t i = 0; i < x->len; ++i) {
        if (tal_vec_is_null(x, i)) continue;
        // The first item that is no null has nothing to be compared with, and best is still -1
        // then, which is no position.
        const int order = best < 0 ? 0 : item_order(x, i, best);
        // Strictly less or greater, so a later equal item does not replace the first: the least of
        // b, a, a is the item at position 1.
        if (best < 0 || (Least ? order < 0 : order > 0)) best = i;
    }
    return best < 0 ? tal_typed_null(-x->type) : collection_elem(x, best);
}

template <bool Least>
ref list_extreme(const tal_t* x) {
    const char* word = Least ? "min" : "max";
    if (x->len == 0) return tal_error("domain", "%s: empty list has no %simum", word, word);
    bool floats = false;
    double real = Least ? INFINITY : -INFINITY;
    // Starts at -INT64_MAX because the smallest 64-bit integer is the null.
    int64_t whole = Least ? INT64_MAX : -INT64_MAX;
    failure problem = each_number(word, x, [&](const list_item& v) {
        bool f = v.type == TAL_F32 || v.type == TAL_F64;
        floats |= f;
        if (v.null) return;
        if (Least ? v.real < real : v.real > real) real = v.real;
        // Both extremes are kept, as a float may come last. The least of 3 and 2.5 ends with whole
        // 3 and real 2.5 and answers 2.5; for integers alone whole is answered, exact beyond the
        // 53 bits of a double.
        if (!f && (Least ? v.whole < whole : v.whole > whole)) whole = v.whole;
    });
    if (problem) return problem;
    return floats ? tal_f64(real) : tal_i64(whole);
}

template <bool Least>
ref extreme_of(tal_t* x) {
    if (x->type == TAL_LIST) return list_extreme<Least>(x);
    if (tal_is_atom(x) || x->type >= TAL_LAMBDA) return share(x);
    const char* word = Least ? "min" : "max";
    // These have an order but no arithmetic, so they are compared by position in one plain loop
    // and not folded in blocks.
    if (x->type == TAL_SYM || x->type == TAL_GUID || x->type == TAL_STR) return ordered_extreme<Least>(x);
    if (!tal_is_vector(x) || x->type > TAL_TIME) {
        return tal_error("type", "%s expects a vector, atom, or list, got %s", word, tal_type_name(x->type));
    }
    return vector_extreme<Least>(x);
}

} // namespace

ref min_fn(tal_t* x) { return extreme_of<true>(x); }
ref max_fn(tal_t* x) { return extreme_of<false>(x); }

// ---- the ends ---------------------------------------------------------------------------------------------

namespace {

ref end_item(tal_t* x, bool last, const char* word) {
    if (tal_is_atom(x) || x->type >= TAL_LAMBDA) return share(x);
    if (x->type != TAL_LIST && !tal_is_vector(x))
        return tal_error("type", "%s: unsupported type %s", word, tal_type_name(x->type));
    // A null at the end is answered like any other item. The length is tested first, as the last
    // position of an empty vector would be -1.
    if (x->len > 0) return collection_elem(x, last ? x->len - 1 : 0);
    // An empty list has no item type to take a null from, so it answers a 64-bit integer null; a
    // vector gives the null of its own kind.
    return x->type == TAL_LIST ? tal_typed_null(-TAL_I64) : null_like(x);
}

} // namespace

ref first_fn(tal_t* x) { return end_item(x, false, "first"); }
ref last_fn(tal_t* x) { return end_item(x, true, "last"); }
