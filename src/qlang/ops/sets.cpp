// `distinct`, `union`, `inter`, `except`: of items, and of the rows of tables, which are compared
// column by column whatever their names.
#include "qlang/ops/sets.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "mem/pages.h"
#include "ops/groups/aggregate.h"
#include "ops/index/find.h"
#include "ops/index/sets.h"
#include "ops/keys/row_table.h"
#include "ops/rows/buffer.h"
#include "ops/rows/few_items.h"
#include "ops/rows/gather.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/search.h"
#include "qlang/ops/arithmetic.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/run/short_vectors.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"

namespace {

// Goes to gather with a count of 0, which asks for none of the rows of x.
constexpr const int64_t* no_rows = nullptr;

// Items match those of their own type alone.
bool may_match(const tal_t* a, const tal_t* b) {
    // False only for two plain vectors of different types. Lists and enumerations may hold equal
    // items whatever the other side is, so they have to be compared.
    return a->type == b->type || a->type == TAL_ENUM || b->type == TAL_ENUM || !tal_is_vector(a) || !tal_is_vector(b);
}

bool is_list(const tal_t* column) { return column->type == TAL_LIST; }

// Items or rows of x that do, or do not, occur in y.
ref members(tal_t* x, tal_t* y, bool wanted) {
    // An empty ref means that the short way does not apply; anything else is the answer.
    if (ref items = few_members(x, y, wanted)) return items;
    ref flags;
    // Turns the place where each item was found into a byte that says whether the item stays. As
    // unsigned numbers, -1 and places from n up are all too large, so one comparison finds the
    // missing ones: with n = 3, place -1 gives 0 for `inter` and 1 for `except`.
    const auto flag = [&](ref places, int64_t n) {
        flags = places.failed() ? std::move(places) : tal_vec_of_len(TAL_B8, places->len);
        for (int64_t i = 0; i < flags->len && !flags.failed(); ++i)
            tal_data<uint8_t>(flags)[i] = (uint64_t(tal_data<int64_t>(places)[i]) < uint64_t(n)) == wanted;
    };
    if (q_type_is_table(x) && q_type_is_table(y)) {
        if (tal_table_ncols(x) != tal_table_ncols(y)) return q_err(Q_ERR_MISMATCH);
        const std::vector<tal_t*> mine = q_table_columns(x), other = q_table_columns(y);
        // One pair of columns that can never match means that no row does: `inter` is then x
        // without rows, and `except` is x whole.
        if (!std::ranges::equal(mine, other, may_match)) return wanted ? gather(x, no_rows, 0) : share(x);
        if (!wanted && !q_has_room_for_different(x, mine, tal_table_nrows(y))) return tal_oom();
        // Vectors of one type match where they are equal, and their rows may have been looked up before.
        const bool lists = std::ranges::any_of(mine, is_list) || std::ranges::any_of(other, is_list);
        // The rows of x are looked up among those of y, so there is one place per row of x, and
        // the flags fit x.
        flag(find_rows_fn(other.data(), mine.data(), int(mine.size()), tal_table_nrows(x), lists ? q_matches : atom_eq),
             tal_table_nrows(y));
    } else if (q_type_is_dict(x) || q_type_is_dict(y) || q_type_is_table(x) || q_type_is_table(y)) {
        return q_err(Q_ERR_NYI);
    } else if (x->type == TAL_LIST && q_type_is_general(y)) {
        flag(q_find_items(y, x), y->len);
    } else {
        ref in = q_in(x, y);
        if (in.failed()) return in;
        // The answer is a list even for an atom: 3 inter 1 2 3 is a list of one 3, while 3 except
        // 1 2 3 is empty.
        if (in->type == -TAL_B8) { // an atom is a list of one item here
            const ref one = q_enlist(x);
            return one.failed() || bool(in->i64) == wanted ? one.share() : gather(one, no_rows, 0);
        }
        if (in->type != TAL_B8) return q_err(Q_ERR_TYPE);
        flags = wanted ? std::move(in) : q_not(in);
    }
    if (flags.failed()) return flags;
    // All ways that end in flags meet here: the flags become row numbers, and x is read at those,
    // which keeps its order.
    ref rows = q_where(flags);
    if (rows.failed()) return rows;
    if (q_type_is_table(x)) return *q_table_at(x, rows);
    return q_typed_empty_like(q_list_collapse(gather(x, tal_data<int64_t>(rows), rows->len)), x);
}

} // namespace

bool q_has_room_for_different(const tal_t* table, const std::vector<tal_t*>& columns, int64_t others) {
    // Tries the cheap question first: if all rows would fit, the keys are not looked at. Keys that
    // cannot be opened count as room enough. Otherwise, with rows of 16 bytes, 1000 surely
    // different ones and 400 others, there must be room for 600 * 16 = 9600 bytes.
    const int64_t width = tal_row_width(table);
    key_rows rows;
    return tal_vm_has_room_for(tal_table_nrows(table) * width) || rows.open(columns.data(), int(columns.size())) ||
           tal_vm_has_room_for((surely_different(rows) - others) * width);
}

ref q_except(tal_t* x, tal_t* y) { return members(x, y, false); }

ref q_inter(tal_t* x, tal_t* y) {
    // Dictionaries meet by their values; the keys play no part and are not in the answer.
    if (q_type_is_plain_dict(x) && q_type_is_plain_dict(y)) return q_inter(tal_dict_vals(x), tal_dict_vals(y));
    return members(x, y, true);
}

ref q_union(tal_t* x, tal_t* y) {
    if (q_type_is_dict(x) || q_type_is_dict(y)) return q_err(Q_ERR_NYI);
    // Joining before looking for repeats also removes those within x or within y, not only those
    // between them.
    ref both = q_join(x, y);
    return both.failed() ? std::move(both) : q_distinct(both);
}

// Whether each row occurs four times or more, as far as equal ones among some of them tell. So many are looked at that
// some thirty would be equal then, which is few beside all rows.
static bool repeat_often(const std::vector<tal_t*>& columns, int64_t n) {
    key_rows rows;
    if (rows.open(columns.data(), int(columns.size()))) return false;
    const auto is_stored = [](const tal_t* column) { return tal_mmod(column) == TAL_MMOD_MAPPED; };
    if (std::ranges::any_of(columns, is_stored))
        return surely_different(rows) < n / 4; // looks all over them would read most of their files
    // Four times the root of n, at most 16384. For n = 1048576 that is 4096 looks, one at every
    // 256th row. The division below needs n above 0; first_of_each asks only about tables of 65536
    // rows or more.
    const int64_t looks = std::min(4 * int64_t(std::sqrt(double(n))), int64_t{1} << 14);
    std::vector<uint64_t> words(static_cast<size_t>(looks));
    for (int64_t i = 0; i < looks; ++i) rows.words(n / looks * i, 1, &words[size_t(i)]);
    std::ranges::sort(words);
    // Sorting brings equal words together, so looks less different words is the number of repeats
    // seen.
    const int64_t equal = looks - (std::unique(words.begin(), words.end()) - words.begin());
    // With n = 1048576 and 4096 looks the limits are 512 and 32, so more than 32 repeats are
    // needed.
    return equal > std::min(looks / 8, 2 * looks * looks / n);
}

// Rows that repeat in a long table are grouped by all columns, and the first one of each group stays.
static std::optional<ref> first_of_each(tal_t* table) {
    // Below these lengths, 1048576 rows for one column and 65536 for several, nullopt sends the
    // caller on to distinct_rows. So does every later nullopt; an error is returned as a value
    // instead.
    const int64_t n = tal_table_nrows(table), worth_it = tal_table_ncols(table) == 1 ? 1 << 20 : 1 << 16;
    if (n < worth_it) return std::nullopt;
    const std::vector<tal_t*> keys = q_table_columns(table);
    if (!repeat_often(keys, n)) return std::nullopt;
    const aggregate first{agg::first_row, nullptr};
    const std::optional<ref> groups = aggregate_by(keys.data(), int(keys.size()), &first, 1, row_set::all(n));
    if (!groups) return std::nullopt;
    if (groups->failed()) return groups->share();
    // One bit per row. Row 130 is bit 2 of word 2. Reading the bits in order later puts the kept
    // rows in table order, in whatever order the groups came.
    auto kept = buffer<uint64_t>::zeroed(n / 64 + 1);
    if (!kept) return q_err(Q_ERR_WSFULL);
    // The answer has the key columns first, so the row numbers of the only aggregate stand at
    // index keys.size().
    for (const int64_t row : items<int64_t>(tal_items(*groups)[keys.size()])) kept[row / 64] |= uint64_t{1} << row % 64;
    const row_set rows = row_set::bits(std::move(kept), n);
    return q_table_map_cols(table, [&](tal_t* column) { return rows.column(column); });
}

ref q_distinct(tal_t* x) {
    if (q_type_is_table(x)) {
        if (std::optional<ref> rows = first_of_each(x)) return std::move(*rows);
        return distinct_rows(x, q_matches);
    }
    if (!is_collection(x)) return q_err(Q_ERR_TYPE);
    if (ref once = few_distinct(x)) return once;
    // Comparing nested lists calls itself for the items, so the work runs under a guard against
    // too much depth.
    return q_unless_too_deep([&] {
        ref once = distinct_rows(x, q_matches);
        return once.failed() ? std::move(once) : q_list_collapse(std::move(once));
    });
}

// ---- cross -------------------------------------------------------------------------------------

namespace {

// Each row of x with all rows of y in turn.
ref cross_tables(tal_t* x, tal_t* y) {
    for (int64_t i = 0; i < tal_table_ncols(y); ++i) {
        // A name in both tables would occur twice in the answer, so it is refused before any
        // memory is taken.
        if (tal_table_get_col(x, tal_table_col_name(y, i))) return q_err(Q_ERR_TYPE);
    }
    int64_t n = tal_table_nrows(x), m = tal_table_nrows(y), all;
    if (__builtin_mul_overflow(n, m, &all)) return q_err(Q_ERR_WSFULL);
    buffer<int64_t> left(all), right(all);
    if (!left || !right) return q_err(Q_ERR_WSFULL);
    // Two rows beside three give left 0 0 0 1 1 1 and right 0 1 2 0 1 2; gather then reads both
    // tables by these numbers.
    for (int64_t i = 0, k = 0; i < n; ++i) {
        for (int64_t j = 0; j < m; ++j, ++k) left[k] = i, right[k] = j;
    }
    ref out = gather(x, left.get(), all), more = gather(y, right.get(), all);
    if (more.failed()) return more;
    for (int64_t i = 0; i < tal_table_ncols(more) && !out.failed(); ++i) {
        out = tal_table_add_col(std::move(out), tal_table_col_name(more, i), tal_table_get_col_idx(more, i));
    }
    return out;
}

// Of vectors of one type, whose items need no atoms.
void add_pairs(const tal_t* x, const tal_t* y, q_results& pairs) {
    // Only the width of an item matters for copying, so one loop serves all types of that width.
    with_width(tal_width(x), [&]<class Item>(type_tag<Item>) {
        const Item *left = tal_data<Item>(x), *right = tal_data<Item>(y);
        for (int64_t i = 0; i < x->len; ++i) {
            for (int64_t j = 0; j < y->len; ++j) {
                ref pair = tal_vec_of_len(x->type, 2);
                if (!pair.failed()) {
                    tal_data<Item>(pair)[0] = left[i];
                    tal_data<Item>(pair)[1] = right[j];
                    // Nulls are looked for only where x or y has attribute bits set, which spares
                    // most pairs the check.
                    if (x->attrs | y->attrs) tal_vec_mark_nulls(pair);
                }
                // Leaves the inner function only. A pair that failed is handed over as well, and
                // the caller gets the outcome from done().
                if (!pairs.add(std::move(pair))) return;
            }
        }
    });
}

} // namespace

ref q_cross(tal_t* x, tal_t* y) {
    if (q_type_is_dict(x) || q_type_is_dict(y)) return q_err(Q_ERR_NYI);
    if (q_type_is_table(x) && q_type_is_table(y)) return cross_tables(x, y);
    if (q_type_is_table(x) || q_type_is_table(y)) return q_err(Q_ERR_TYPE);
    int64_t n = q_count(x), m = q_count(y), all;
    if (n < 0 || m < 0) return q_err(Q_ERR_TYPE);
    if (__builtin_mul_overflow(n, m, &all)) return q_err(Q_ERR_WSFULL);
    q_results pairs(all);
    // Two plain vectors of one type are paired by copying raw items; everything else is read item
    // by item and put together by q_join.
    if (x->type == y->type && q_plain_vector({uintptr_t(x), 0}) && q_plain_vector({uintptr_t(y), 0})) {
        add_pairs(x, y, pairs);
        return pairs.done();
    }
    for (int64_t i = 0; i < n; ++i) {
        ref left = q_item(x, i);
        for (int64_t j = 0; j < m; ++j) {
            ref right = q_item(y, j);
            if (left.failed() || right.failed()) return left.failed() ? std::move(left) : std::move(right);
            if (!pairs.add(q_join(left, right))) return pairs.done();
        }
    }
    return pairs.done();
}
