/*
 * Makes the columns of a join's answer once it is known which rows belong together. Row numbers
 * travel as lists of longs in which a number outside the right table, such as -1, stands for no
 * partner. Taking a column at such numbers leaves a gap there, while laying one column over
 * another keeps the left item. The build step applies one or the other to each column, as the rule
 * for shared names demands. The key columns are gathered beforehand, and the memory estimates let
 * a caller ask for room before the work begins.
 */
#include "qlang/ops/joined_columns.h"

#include <algorithm>
#include <numeric>

#include "mem/pages.h"
#include "ops/rows/gather.h"
#include "ops/rows/stretches.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "runtime/pool.h"

namespace joined {

namespace {

const int64_t* numbers(const ref& rows) { return tal_data<int64_t>(rows); }

// True when the items of both can be copied as raw cells of one width. Enumerations need the same
// domain too, since a position means another symbol in another domain.
bool alike(const tal_t* a, const tal_t* b) {
    if (a->type != b->type || a->type == TAL_LIST || a->type >= TAL_STR || tal_width(a) != tal_width(b)) return false;
    return a->type != TAL_ENUM || tal_enum_domain(a) == tal_enum_domain(b);
}

// The items of `own`, replaced by those of `other` where there is such a row.
ref take_over(ref own, tal_t* other, const ref& rows, int64_t name) {
    // Expects `own` to hold one item for each entry of `rows` already, as build prepares it; only
    // `other` is still read through the row numbers.
    int64_t n = rows->len, m = q_count(other);
    ref coerced = q_enum_fit(own, other, name);
    if (coerced.failed()) return coerced;
    if (alike(own, coerced)) {
        ref out = tal_vec_like(own, n);
        if (out.failed()) return out;
        // A slice is judged by its parent's flag. Symbols are left out of the test.
        auto nulls = [](const tal_t* v) {
            return v->type != TAL_SYM && tal_may_have_nulls(tal_is_slice(v) ? v->parent : v);
        };
        // Set as soon as either source may hold nulls, even if none of them ends up in the answer:
        // the flag says that they are possible, not that they are there.
        if (nulls(own) || nulls(coerced)) out->attrs |= TAL_ATTR_HAS_NULLS;
        if (!has_room_to_stay([&] { return bytes_to_fill(coerced); })) return tal_oom();
        const int64_t* row = numbers(rows);
        bool ran = with_width(tal_width(own), [&]<class Item>(type_tag<Item>) {
            const Item *mine = tal_data<Item>(own), *theirs = tal_data<Item>(coerced);
            Item* to = tal_data<Item>(out);
            return parallel_range(n, [=](uint32_t, int64_t start, int64_t end) {
                // The unsigned comparison catches -1 and numbers past the end in one test. With
                // mine 5 6, theirs 9 and rows -1 0, the answer is 5 9.
                for (int64_t i = start; i < end; ++i) to[i] = uint64_t(row[i]) < uint64_t(m) ? theirs[row[i]] : mine[i];
            });
        });
        // A vector that was filled only in part is not handed out; the error takes its place.
        return ran ? std::move(out) : tal_error("cancel", nullptr);
    }
    if (n == 0) return own;
    // Unlike columns: all items one behind the other, and from there each its own.
    ref mine = q_list_uncollapse(own), theirs = q_list_uncollapse(coerced);
    if (mine.failed()) return mine;
    if (theirs.failed()) return theirs;
    ref both = tal_vec_concat(mine, theirs), place = tal_vec_of_len(TAL_I64, n);
    if (both.failed()) return both;
    if (place.failed()) return place;
    for (int64_t i = 0; i < n; ++i) {
        int64_t row = numbers(rows)[i];
        // The other column's items begin at n in `both`. With n = 2 and rows -1 0 the places are 0
        // 2: the left's own first item, then the first of the other.
        tal_data<int64_t>(place)[i] = uint64_t(row) < uint64_t(m) ? n + row : i;
    }
    ref out = take(both, place);
    return q_type_is_table(own) ? q_list_collapse(std::move(out)) : std::move(out); // records are one table again
}

// The rows without those in which the column holds a null.
ref rows_with_value(tal_t* column, const ref& rows) {
    if (column->type == TAL_STR) {
        const ref texts = texts_as_list(column);
        return texts.failed() ? texts.share() : rows_with_value(texts, rows);
    }
    // A general list gets a vector of flags that the loop below fills in; for other columns the
    // language's own `null` answers.
    ref null = column->type == TAL_LIST ? tal_vec_of_len(TAL_B8, column->len) : q_apply_word("null", &column, 1);
    if (null.failed()) return null;
    if (null->type != TAL_B8) return rows.share(); // the column is a table
    auto* flag = tal_data<uint8_t>(null);
    for (int64_t i = 0; column->type == TAL_LIST && i < column->len; ++i) {
        tal_t* item = tal_items(column)[i];
        // In a general list these cells count as null: a null object, an empty string, a null atom
        // and the empty symbol.
        flag[i] = tal_is_null(item) || (item->type == TAL_CHARV && item->len == 0) ||
                  (tal_is_atom(item) && (tal_atom_is_null(item) || (item->type == -TAL_SYM && item->i64 == 0)));
    }
    ref out = tal_vec_of_len(TAL_I64, rows->len);
    if (out.failed()) return out;
    for (int64_t i = 0; i < rows->len; ++i) {
        int64_t row = numbers(rows)[i];
        // A row whose value is null becomes -1, so that take_over keeps the left item there. For a
        // column 7 0N, the rows 1 0 turn into -1 0.
        tal_data<int64_t>(out)[i] = uint64_t(row) < uint64_t(null->len) && flag[row] ? -1 : row;
    }
    return out;
}

} // namespace

bool contains(const names& list, int64_t name) { return std::ranges::find(list, name) != list.end(); }

names names_of(const tal_t* table) {
    names out;
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) out.push_back(tal_table_col_name(table, i));
    return out;
}

// When the names are refused, the list is left empty and not as it was before.
bool qj_norm_keys(const tal_t* x, names* out) {
    int64_t ids[64];
    int n = sym_ids(x, ids);
    out->assign(ids, ids + std::max(n, 0));
    return n >= 0;
}

// What is not there is an empty string in a column of strings, and in one without rows, which could hold anything; in
// a column of other lists it is such a list, in a mixed one the long null.
ref take(tal_t* column, const ref& rows) {
    // Without row numbers the column itself is shared, not copied.
    if (!rows) return share(column);
    ref missing = q_type_is_general(column) ? column->len ? missing_item(column) : tal_charv("") : ref();
    if (missing && tal_is_atom(missing)) missing = tal_i64(INT64_MIN);
    ref out = gather(column, numbers(rows), rows->len, missing);
    return out.failed() || out->type != TAL_LIST ? std::move(out) : rows_col(std::move(out));
}

ref with_zeros(ref x) {
    ref zero = tal_i64(0);
    return x.failed() ? std::move(x) : q_fill(zero, x);
}

ref with_zero_row(tal_t* y) {
    const int64_t n = tal_table_nrows(y);
    ref rows = tal_vec_of_len(TAL_I64, n + 1), out = tal_table_new(tal_table_ncols(y));
    if (rows.failed()) return rows;
    std::iota(tal_data<int64_t>(rows), tal_data<int64_t>(rows) + n, 0);
    // The number -1 makes take leave a null behind the last row, and with_zeros turns it into a
    // zero together with the nulls already there: 4 0N becomes 4 0 0.
    tal_data<int64_t>(rows)[n] = -1;
    for (int64_t i = 0; i < tal_table_ncols(y) && !out.failed(); ++i) {
        const ref column = with_zeros(take(tal_table_get_col_idx(y, i), rows));
        if (column.failed()) return column.share();
        out = tal_table_add_col(std::move(out), tal_table_col_name(y, i), column);
    }
    return out;
}

// Asks for a quarter more than the estimate: 800 bytes need room for 1000.
bool has_room_for(int64_t bytes) { return tal_vm_has_room_for(bytes + bytes / 4); }

bool has_room_for_found(const tal_t* x, tal_t* y, const names& keys) {
    // Starts with the 8 bytes of a partner's row number. One further column of 8 bytes makes 16
    // for each left row, thus 16 million bytes for a million rows, before has_room_for adds its
    // quarter.
    int64_t width = sizeof(int64_t);
    for (int64_t i = 0; i < tal_table_ncols(y); ++i) {
        if (!contains(keys, tal_table_col_name(y, i))) width += tal_cell_width(tal_table_get_col_idx(y, i));
    }
    return has_room_for(tal_table_nrows(x) * width);
}

bool has_room_for_longer(tal_t* table, int64_t more) {
    return has_room_for((tal_table_nrows(table) + more) * tal_row_width(table));
}

int64_t width_of_both(tal_t* x, tal_t* y) {
    int64_t width = tal_row_width(x);
    for (int64_t i = 0; i < tal_table_ncols(y); ++i) {
        // A column that both tables have is counted once, with the left table's width.
        if (!q_column_near(x, tal_table_col_name(y, i), i)) width += tal_cell_width(tal_table_get_col_idx(y, i));
    }
    return width;
}

ref build(tal_t* x, tal_t* y, const names& keys, row_pairs rows, shared rule, const row_set* met) {
    // Brings a left column to the answer's length, either through the row numbers or through the
    // set of met rows. take_over relies on this having happened.
    const auto own = [&](tal_t* mine) {
        if (!met) return take(mine, rows.left);
        ref out = met->column(mine);
        return out.failed() || out->type != TAL_LIST ? std::move(out) : rows_col(std::move(out));
    };
    auto both = [&](tal_t* mine, tal_t* theirs, int64_t name) {
        if (rule == shared::right) return take(theirs, rows.right);
        ref left = own(mine);
        if (left.failed()) return left;
        if (rule == shared::summed) {
            // Unmatched rows and nulls on the right count as zero, so they leave the left value as
            // it is in the sum.
            ref more = with_zeros(take(theirs, rows.right));
            tal_t* args[] = {left, more};
            return more.failed() ? std::move(more) : q_apply_word("+", args, 2);
        }
        if (rule == shared::matched) return take_over(std::move(left), theirs, rows.right, name);
        ref there = rows_with_value(theirs, rows.right);
        return there.failed() ? std::move(there) : take_over(std::move(left), theirs, there, name);
    };
    const int64_t n = tal_table_ncols(x), m = tal_table_ncols(y);
    // Slots below n belong to columns of x, those from n on to columns of y. A slot that stays
    // empty is either a left column still to be made or a right one that has no place of its own.
    std::vector<ref> made(static_cast<size_t>(n + m));
    // The columns that read rows of y come first: the numbers of those rows take as much memory as a column does.
    for (int64_t i = 0; i < n; ++i) {
        const int64_t name = tal_table_col_name(x, i);
        // Key columns are taken from the left table alone, even though the right one has them as
        // well.
        tal_t* const theirs = contains(keys, name) ? nullptr : tal_table_get_col(y, name);
        if (theirs) made[size_t(i)] = both(tal_table_get_col_idx(x, i), theirs, name);
        if (made[size_t(i)].failed()) return std::move(made[size_t(i)]);
    }
    for (int64_t i = 0; i < m; ++i) {
        const int64_t name = tal_table_col_name(y, i);
        if (contains(keys, name) || tal_table_get_col(x, name)) continue;
        ref& column = made[size_t(n + i)] = take(tal_table_get_col_idx(y, i), rows.right);
        if (rule == shared::summed) column = with_zeros(std::move(column));
        if (column.failed()) return std::move(column);
    }
    // Lets go of the right row numbers before the remaining left columns are made, which do not
    // need them. Nothing below this line may read them.
    rows.right = ref();
    ref out = tal_table_new(n + m);
    for (int64_t i = 0; i < n + m && !out.failed(); ++i) {
        ref& column = made[size_t(i)];
        if (!column && i < n) column = own(tal_table_get_col_idx(x, i));
        // Empty here means a column of y that is a key or shares its name with one of x, and so is
        // already in the answer.
        if (!column) continue;
        if (column.failed()) return std::move(column);
        out =
            tal_table_add_col(std::move(out), i < n ? tal_table_col_name(x, i) : tal_table_col_name(y, i - n), column);
    }
    return out;
}

// Expects an object that has not been opened before, because the columns are appended but then
// read by index from zero.
failure table_keys::open(tal_t* x, tal_t* y, const names& keys, q_err_kind lacking) {
    for (size_t k = 0; k < keys.size(); ++k) {
        left.push_back(tal_table_get_col(x, keys[k]));
        right.push_back(tal_table_get_col(y, keys[k]));
        if (!left[k] || !right[k]) return q_lacks_column(lacking, keys[k]);
        // Looking up positions is tried only if the left table has at most an eighth of the right
        // one's rows: 1000 against 8000 qualifies, 1000 against 7999 does not.
        if (right[k]->type != TAL_ENUM || tal_table_nrows(x) > tal_table_nrows(y) / 8) continue;
        std::optional<ref> places = q_enum_sought(right[k], left[k]);
        // A failed lookup is no error; the keys are then compared as they are.
        if (!places || places->failed()) continue;
        left[k] = places->get();
        // left[k] is a bare pointer to these positions, and the reference kept here is what holds
        // them alive.
        sought.push_back(std::move(*places));
    }
    // These are pointers into `left` and `right`, so neither vector may grow or go away while the
    // pairs are in use.
    pairs = {left.data(), right.data(), int(keys.size()), tal_table_nrows(x), tal_table_nrows(y)};
    return {};
}

} // namespace joined
