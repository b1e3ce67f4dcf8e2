// `bin` and `binr`: where a probe would stand in a sorted list. Two values of different types have no
// order here, and an atom none with a list: such a search is 'type.
#include <algorithm>
#include <span>

#include "ops/index/find.h"
#include "ops/items/lanes.h"
#include "ops/keys/key_column.h"
#include "qlang/behaviour/binary_search.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sort.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "runtime/pool.h"

namespace {

enum class side : bool { last_up_to, first_from }; // bin, binr

// Whether two values have an order, all the way down to the item that decides it.
bool ordered(tal_t* a, tal_t* b, int* order) {
    nesting level;
    if (!a || !b || level.too_deep()) return false;
    if (atom_eq(a, b)) {
        *order = 0;
        return true;
    }
    if (is_collection(a) != is_collection(b)) return false;
    if (!is_collection(a)) {
        *order = q_sort_compare(a, b);
        return tal_is_atom(a) && a->type == b->type;
    }
    for (int64_t i = 0; i < std::min(a->len, b->len); ++i) {
        ref x = q_item(a, i), y = q_item(b, i);
        if (x.failed() || y.failed() || !ordered(x, y, order)) return false;
        if (*order) return true;
    }
    *order = a->len < b->len ? -1 : a->len > b->len;
    return true;
}

// Among `n` places: the last whose item is not above the probe, or the first whose item is not below
// it; -1 or n when there is none. `compare(place)` answers how the item there stands to the probe.
template <class Compare>
int64_t search(int64_t n, side which, Compare&& compare) {
    int64_t low = 0, high = n;
    while (low < high) {
        int64_t middle = low + (high - low) / 2;
        int c = compare(middle);
        if (which == side::last_up_to ? c <= 0 : c < 0) low = middle + 1;
        else high = middle;
    }
    return which == side::last_up_to ? low - 1 : low;
}

// One probe by general comparison; false when something has no order.
bool probe_list(tal_t* x, const int64_t* rows, int64_t n, tal_t* y, side which, int64_t* out) {
    bool fine = true;
    *out = search(n, which, [&](int64_t i) {
        int order = 0;
        ref item = fine ? q_item(x, rows ? rows[i] : i) : ref();
        fine = fine && !item.failed() && ordered(item, y, &order);
        return order;
    });
    return fine;
}

// For each of m probes, how many of n places come before it: `before(place, probe)` holds for those, and for none behind
// them. All probes take the same steps, and none waits for what another one reads.
template <class Before>
void count_before(int64_t n, int64_t m, int64_t* count, Before&& before) {
    std::fill_n(count, m, 0);
    for (int64_t half; n > 1; n -= half) {
        half = n / 2;
        for (int64_t k = 0; k < m; ++k) count[k] += before(count[k] + half - 1, k) ? half : 0;
    }
    for (int64_t k = 0; k < m && n; ++k) count[k] += before(count[k], k);
}

// Whether an item stands before the probe, or where `equal` with it. No NaN does.
template <class T>
bool stands_before(const typename T::item& there, const typename T::item& probe, bool equal) {
    if constexpr (T::cls == type_class::symbol) {
        const int order = there == probe ? 0 : tal_sym_text(int64_t(there)).compare(tal_sym_text(int64_t(probe)));
        return order < int(equal);
    } else if constexpr (T::cls == type_class::guid) {
        return memcmp(&there, &probe, sizeof there) < int(equal);
    } else {
        return equal ? there <= probe : there < probe;
    }
}

// The last place of a few numbers in order that is not above each probe: comparing with all of them is quicker than with
// some, one after the other. It is `none` where all are above it.
constexpr int64_t few_numbers = 16;
template <class Item>
FOR_EACH_PROCESSOR void last_of_few(std::span<const Item> numbers, int64_t none, const Item* probe, int64_t m,
                                    int64_t* last) {
    std::fill_n(last, m, none);
    for (const Item number : numbers) {
        INDEPENDENT_ITEMS
        for (int64_t k = 0; k < m; ++k) last[k] += number <= probe[k];
    }
}

// Vectors of one type, without making atoms.
ref search_vector(tal_t* x, tal_t* y, side which) {
    return with_items(x, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        const item* first = tal_data<item>(x);
        const int64_t n = x->len;
        const bool up_to = which == side::last_up_to;
        int64_t nulls = 0; // they are the lowest, but a NaN has no order
        if constexpr (T::is_float) count_before(n, 1, &nulls, [&](int64_t i, int64_t) { return first[i] != first[i]; });
        const std::span<const item> numbers(first + nulls, size_t(n - nulls));
        constexpr bool is_number = std::is_arithmetic_v<item> && T::cls != type_class::symbol;
        bool few = false;
        if constexpr (is_number) few = up_to && n - nulls <= few_numbers && std::ranges::is_sorted(numbers);
        const auto find = [=](const item* probe, int64_t m, int64_t* out) {
            if constexpr (is_number) {
                if (few) return last_of_few(numbers, nulls - 1, probe, m, out);
            }
            count_before(n - nulls, m, out,
                         [=](int64_t i, int64_t k) { return stands_before<T>(numbers[size_t(i)], probe[k], up_to); });
            for (int64_t k = 0; k < m; ++k) {
                const bool is_null = nulls && T::is_null(probe[k]);
                const int64_t before = is_null && !up_to ? 0 : nulls + out[k];
                out[k] = up_to ? before - 1 : std::min(before, n - 1);
            }
        };
        if (tal_is_atom(y)) {
            const item probe = atom_item<T>(y);
            int64_t at;
            find(&probe, 1, &at);
            return tal_i64(at);
        }
        ref answer = tal_vec_of_len(TAL_I64, y->len);
        if (answer.failed()) return answer;
        const item* probe = tal_data<item>(y);
        int64_t* out = tal_data<int64_t>(answer);
        bool done = parallel_range(y->len, [&](uint32_t, int64_t start, int64_t end) {
            const int64_t together = few ? 1024 : 16;
            for (int64_t i = start; i < end; i += together) find(probe + i, std::min(together, end - i), out + i);
        });
        return done ? std::move(answer) : tal_error("cancel", nullptr);
    });
}

ref search_rows(tal_t* table, tal_t* y, side which) {
    q_probe probe(table, y);
    if (probe.problem) return std::move(probe.problem);
    size_t leading = probe.keys.size() - 1;
    std::vector<tal_t*> keys(probe.keys.begin(), probe.keys.end()), columns(probe.columns.begin(), probe.columns.end());
    ref classes; // by probe row: the rows that equal it in the leading columns
    if (leading) {
        for (size_t k = 0; k < leading; ++k) {
            if (!q_search_admits(keys[k], columns[k])) return q_err(Q_ERR_TYPE);
        }
        classes = find_rows_class_fn(keys.data(), columns.data(), int(leading), probe.rows);
        if (classes.failed()) return classes;
    }
    tal_t *last = keys[leading], *wanted = columns[leading];
    ref image = q_enum_is(last) ? q_enum_val_image(last) : share(last);
    ref answer = tal_vec_of_len(TAL_I64, probe.rows);
    if (image.failed() || answer.failed()) return image.failed() ? std::move(image) : std::move(answer);
    bool missing = false;
    for (int64_t i = 0; i < probe.rows; ++i) {
        ref value = q_item(wanted, wanted->len == 1 ? 0 : i);
        if (!value.failed() && q_enum_is(value)) value = q_enum_val_image(value);
        tal_t* rows = classes ? tal_items(classes)[i] : nullptr;
        int64_t n = rows ? rows->len : tal_table_nrows(table), at = -1;
        if (value.failed() || (n && !probe_list(image, rows ? tal_data<int64_t>(rows) : nullptr, n, value, which, &at)))
            return q_err(Q_ERR_TYPE);
        bool found = at >= 0 && at < n;
        missing |= !found;
        tal_data<int64_t>(answer)[i] = !found ? INT64_MIN : rows ? tal_data<int64_t>(rows)[at] : at;
    }
    if (missing) answer->attrs |= TAL_ATTR_HAS_NULLS;
    return probe.answer(std::move(answer));
}

ref search_any(tal_t* x, tal_t* y, side which) {
    if (q_type_is_table(x)) return search_rows(x, y, which);
    if (q_type_is_dict(x)) {
        ref at = search_any(tal_dict_vals(x), y, which);
        return at.failed() ? std::move(at) : q_keys_at(tal_dict_keys(x), at);
    }
    if (!is_collection(x) || x->type == TAL_ENUM) return q_err(Q_ERR_TYPE);
    if (x->type != TAL_LIST && x->type != TAL_STR && (y->type == x->type || y->type == -x->type) &&
        (x->type != TAL_SYM || tal_is_atom(y) || tal_width(x) == tal_width(y))) {
        return search_vector(x, y, which);
    }
    if (x->type != TAL_LIST && q_holds_lists(y))
        return q_each_item(y, [&](tal_t* item) { return search_any(x, item, which); });
    int64_t n = x->len;
    auto one = [&](tal_t* probe) {
        int64_t at;
        if (!probe_list(x, nullptr, n, probe, which, &at)) return q_err(Q_ERR_TYPE);
        return tal_i64(which == side::first_from ? std::min(at, n - 1) : at);
    };
    if (!q_iterates(y) || q_index_is_nested(x) != q_index_is_nested(y)) return one(y);
    q_results answer(y->len);
    for (int64_t i = 0; i < y->len; ++i) {
        ref probe = q_item(y, i);
        if (!answer.add(probe.failed() ? std::move(probe) : one(probe))) break;
    }
    return y->len ? answer.done() : tal_vec_new(TAL_I64, 0);
}

} // namespace

ref q_bin(tal_t* x, tal_t* y) {
    return q_unless_too_deep([&] { return search_any(x, y, side::last_up_to); });
}
ref q_binr(tal_t* x, tal_t* y) {
    return q_unless_too_deep([&] { return search_any(x, y, side::first_from); });
}
bool q_bin_number(val_out x, val_out y, val& at) {
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    const auto find = [&](const auto* numbers, auto probe) {
        int64_t up_to;
        count_before(v->len, 1, &up_to, [=](int64_t i, int64_t) { return numbers[i] <= probe; });
        return at = val::of(up_to - 1), true;
    };
    if (x.word < val::boxed) return false;
    if (v->type == TAL_I64 && y.word == val::i64) return find(tal_data<int64_t>(v), y.payload);
    return v->type == TAL_F64 && y.word == val::f64 && !tal_may_have_nulls(v) &&
           find(tal_data<double>(v), std::bit_cast<double>(y.payload));
}
