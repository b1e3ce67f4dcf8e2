// Only items that have no type in common are compared one by one. In a table such a column takes part by the ranks that
// its items have among each other, so that the engine can sort by all columns together.
#include "qlang/behaviour/sort.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "mem/pages.h"
#include "ops/keys/key_column.h"
#include "ops/order/sort.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/names.h"
#include "qlang/values/word_values.h"

namespace {

// The second comparison is a bool and becomes 1 or 0, so the result is -1, 0 or 1. Values that
// can't be ordered, such as a NaN, would give 0 and have to be dealt with before.
int sign(auto a, auto b) { return a < b ? -1 : b < a; }
int sign(std::string_view a, std::string_view b) { return sign(a.compare(b), 0); }

// Lists, then each type's atoms before its vectors, then functions by kind.
int class_of(const tal_t* x) {
    // Doubling leaves room for two classes to each type: type 2 gives 4 for its atoms and 5 for
    // its vectors. A general list is 1, below all of these. Equal classes let the callers assume
    // equal types.
    const int t = q_type_num(x);
    return t == 0 ? 1 : t < 0 ? -2 * t : t < TAL_LAMBDA ? 2 * t + 1 : 2 * t;
}

// Guids go by their bytes and symbols by their text, which is read only if the symbols differ. A
// NaN comes before every number and equals another NaN: for a NaN and 1.0 the term is 0 - 1 = -1.
// Without this the order would be inconsistent, and std::stable_sort needs a consistent one.
template <class T>
int compare_items(const typename T::item& a, const typename T::item& b) {
    if constexpr (T::cls == type_class::guid) return sign(memcmp(&a, &b, sizeof a), 0);
    else if constexpr (T::cls == type_class::symbol)
        return a == b ? 0 : sign(tal_sym_text(int64_t(a)), tal_sym_text(int64_t(b)));
    else if constexpr (T::is_float) return a != a || b != b ? (b != b) - (a != a) : sign(a, b);
    else return sign(a, b);
}

// The items are read right behind the header, which doesn't hold for a slice, so callers must rule
// slices out.
int compare_longs(const tal_t* x, const tal_t* y) { // of vectors whose items lie in them
    const auto *a = reinterpret_cast<const int64_t*>(x + 1), *b = reinterpret_cast<const int64_t*>(y + 1);
    const int64_t n = std::min(x->len, y->len);
    for (int64_t i = 0; i < n; ++i)
        if (a[i] != b[i]) return a[i] < b[i] ? -1 : 1;
    return sign(x->len, y->len);
}

// Both must have the same type. The first difference decides; if there is none, the shorter comes
// first, so 1 2 stands before 1 2 0.
int compare_vectors(tal_t* x, tal_t* y) {
    int64_t n = std::min(x->len, y->len);
    int answer = 0;
    if (x->type == TAL_SYM) {
        for (int64_t i = 0; i < n && !answer; ++i)
            answer = compare_items<type_row<TAL_SYM>>(tal_sym_at(x, i), tal_sym_at(y, i));
    } else {
        with_type(x->type, [&]<class T>(type_tag<T>) {
            const auto *a = tal_data<typename T::item>(x), *b = tal_data<typename T::item>(y);
            for (int64_t i = 0; i < n && !answer; ++i) answer = compare_items<T>(a[i], b[i]);
        });
    }
    return answer ? answer : sign(x->len, y->len);
}

// The rows in the order of a list's items; equal items keep theirs.
ref grade_by_comparing(tal_t* list, bool descending) {
    // Row numbers are moved about and the items stay where they are.
    ref order = first_numbers(list->len);
    if (order.failed()) return order;
    int64_t* rows = tal_data<int64_t>(order);
    tal_t** item = tal_items(list);
    const auto sort = [=](auto&& compare) {
        std::stable_sort(rows, rows + list->len, [=](int64_t a, int64_t b) {
            const int c = compare(item[a], item[b]);
            // Descending turns the comparison round instead of reversing the result, which would
            // also reverse the rows of equal items.
            return descending ? c > 0 : c < 0;
        });
    };
    const auto of_longs = [](const tal_t* x) { return x && x->type == TAL_I64 && !tal_is_slice(x); };
    // One item of another kind, a null pointer or a slice is enough to send the whole list to the
    // general comparison.
    if (std::all_of(item, item + list->len, of_longs)) sort(compare_longs); // places, and records of numbers
    else sort(q_sort_compare);
    return order;
}

ref grade_list(tal_t* list, bool descending) {
    if (const uint8_t down = descending; is_text_list(list)) return sort_indices(&list, &down, nullptr, 1, list->len);
    // A list whose atoms share a type collapses into a vector, which the engine can sort. If it is
    // still a list, calling q_sort_grade again would lead back here, so its items are compared.
    ref plain = q_list_collapse(share(list));
    if (plain.failed() || plain->type != TAL_LIST)
        return plain.failed() ? std::move(plain) : q_sort_grade(plain, descending);
    return grade_by_comparing(list, descending);
}

// A list as a column that the engine can sort: the rank of each item, equal ones sharing it.
ref dense_ranks(tal_t* list) {
    // Ranks are given in ascending order even for a descending sort, as the direction is applied
    // when the sort key is opened. If rows come in the order 2 0 1 and rows 0 and 1 are equal, the
    // ranks by row are 1 1 0.
    ref order = grade_by_comparing(list, false);
    ref ranks = tal_vec_of_len(TAL_I64, list->len);
    if (order.failed() || ranks.failed()) return order.failed() ? std::move(order) : std::move(ranks);
    const int64_t* rows = tal_data<int64_t>(order);
    int64_t rank = 0;
    for (int64_t i = 0; i < list->len; ++i) {
        // The rank grows only where a value differs from the one before it. Sharing it lets the
        // next column decide between equal items.
        if (i && q_sort_compare(tal_items(list)[rows[i - 1]], tal_items(list)[rows[i]])) ++rank;
        tal_data<int64_t>(ranks)[rows[i]] = rank;
    }
    return ranks;
}

ref grade_table(tal_t* table, bool descending) {
    const std::vector<tal_t*> columns = leaf_columns(&table, 1);
    const int64_t rows = tal_table_nrows(table);
    // With no columns there is nothing to order the rows by.
    if (columns.empty()) return q_err(Q_ERR_TYPE);
    std::vector<sort_key> keys(columns.size());
    for (size_t i = 0; i < columns.size(); ++i) {
        ref column = share(columns[i]);
        // Lists of texts are left as they are, since the engine can sort them itself.
        if (column->type == TAL_LIST && !is_text_list(column)) column = dense_ranks(column);
        if (column.failed()) return column;
        if (failure problem = keys[i].open(column, descending, !descending)) return problem;
    }
    ref order = tal_vec_of_len(TAL_I64, rows);
    if (order.failed()) return order;
    if (failure problem = sort_rows(keys.data(), int(keys.size()), rows, tal_data<int64_t>(order))) return problem;
    return order;
}

ref grade(tal_t* x, bool descending) {
    return q_unless_too_deep([&] { return q_sort_grade(x, descending); });
}

} // namespace

// Gives -1, 0 or 1. Zero also stands for what can't be decided, such as nesting that is too deep
// or a conversion that failed, so callers can't take it as proof of equality.
int q_sort_compare(tal_t* a, tal_t* b) {
    nesting level;
    if (a == b || level.too_deep()) return 0;
    // A null pointer comes before everything else.
    if (!a || !b) return a ? 1 : -1;
    // Enumerations are compared by the values they stand for, so one can be ordered against a
    // plain vector or atom.
    if (q_enum_is(a) || q_enum_is(b)) {
        ref x = q_enum_is(a) ? q_enum_val_image(a) : share(a), y = q_enum_is(b) ? q_enum_val_image(b) : share(b);
        return x && y && !x.failed() && !y.failed() ? q_sort_compare(x, y) : 0;
    }
    if (a->type == TAL_STR || b->type == TAL_STR) {
        const ref x = texts_as_list(a), y = texts_as_list(b);
        return x.failed() || y.failed() ? 0 : q_sort_compare(x, y);
    }
    // Past this line both have the same class, and the branches below look at the type of a alone.
    if (int c = sign(class_of(a), class_of(b))) return c;
    if (a->type == -TAL_STR) return sign(tal_str_cmp(a, b), 0);
    if (tal_is_atom(a)) {
        return with_type(a->type,
                         [&]<class T>(type_tag<T>) { return compare_items<T>(atom_item<T>(a), atom_item<T>(b)); });
    }
    if (tal_is_vector(a)) return compare_vectors(a, b);
    switch (a->type) {
    case TAL_LIST:
        for (int64_t i = 0; i < std::min(a->len, b->len) && !level.too_deep(); ++i) {
            if (int c = q_sort_compare(tal_items(a)[i], tal_items(b)[i])) return c;
        }
        return sign(a->len, b->len);
    case TAL_UNARY:
    case TAL_BINARY:
    case TAL_VARY:
    case TAL_NULL: {
        // The lookup wants somewhere to put a valence, which is of no use here. A null value
        // counts as 0.
        auto number = [valence = 0](tal_t* x) mutable {
            return tal_is_null(x) ? 0 : q_registry_wire_op_of(x, &valence);
        };
        return sign(number(a), number(b));
    }
    case TAL_QFN:
        if (q_carrier(a) == Q_ITERATOR) return sign(int(q_fn_iter(a)), int(q_fn_iter(b)));
        // Lambdas are ordered by their source. Functions that no case covers count as equal and
        // keep their order.
        if (q_carrier(a) == Q_LAMBDA) return q_sort_compare(q_slot(a, Q_LAM_SOURCE), q_slot(b, Q_LAM_SOURCE));
    }
    return 0;
}

ref q_sort_grade(tal_t* x, bool descending) {
    // For a dictionary the answer is its keys in the order of its values, not positions: keys a b
    // c with values 3 1 2 give b c a.
    if (q_type_is_dict(x)) {
        ref order = q_sort_grade(tal_dict_vals(x), descending);
        if (order.failed()) return order;
        return q_index_at(tal_dict_keys(x), order);
    }
    if (q_type_is_table(x)) return grade_table(x, descending);
    if (x->type == TAL_LIST) return grade_list(x, descending);
    return descending ? idesc_fn(x) : iasc_fn(x);
}

// Unlike q_sort_grade, which calls itself for parts of a value, these two are wrapped in the check
// for nesting that is too deep.
ref q_iasc(tal_t* x) { return grade(x, false); }
ref q_idesc(tal_t* x) { return grade(x, true); }

// Hands the table back unchanged if memory seems to suffice, and an out-of-memory error otherwise,
// before any sorting starts. With one column of longs a row takes 8 + 8 bytes, so 4194304 rows ask
// for 64 MiB.
ref q_sort_with_room(tal_t* x) {
    constexpr int64_t many = 1 << 22; // fewer are soon sorted
    if (!q_type_is_table(x) || tal_table_nrows(x) < many) return share(x);
    size_t row = sizeof(int64_t); // in the order, beside the items
    for (const tal_t* column : leaf_columns(&x, 1)) row += tal_width(column);
    return tal_vm_has_room(size_t(tal_table_nrows(x)) * row) ? share(x) : tal_oom();
}

// A short way for small tables. An absent result is no error: it says that the table, the names or
// the columns don't qualify and that the caller must sort in another way.
ref q_order_of_few(tal_t* names, tal_t* table, bool descending) {
    constexpr int64_t most_rows = 1024, most_names = 4;
    const int64_t rows = table->type == TAL_TABLE ? tal_table_nrows(table) : 0;
    // A single symbol counts as one name. For any other type the comparison is false, the count is
    // 0 and the next line gives up.
    const int64_t count = names->type == TAL_SYM ? names->len : names->type == -TAL_SYM;
    if (rows < 2 || rows > most_rows || count < 1 || count > most_names) return {};
    tal_t* columns[most_names];
    const uint8_t down[most_names] = {descending, descending, descending, descending};
    for (int64_t k = 0; k < count; ++k) {
        columns[k] = tal_table_get_col(table, q_name_at(names, k));
        // An unknown name and a column that isn't a plain typed vector are both left to the
        // caller.
        if (!columns[k] || columns[k]->type <= 0 || columns[k]->type > TAL_TIME) return {};
    }
    return sort_indices(columns, down, nullptr, int(count), rows);
}
