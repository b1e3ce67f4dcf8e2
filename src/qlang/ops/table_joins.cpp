// Joins of tables. Each verb finds which right row belongs to which left row and says what becomes of the
// columns that both tables have; one routine then builds the result.
#include "qlang/ops/table_joins.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "mem/copy.h"
#include "mem/pages.h"
#include "ops/groups/aggregate.h"
#include "ops/index/find.h"
#include "ops/joins/taken_columns.h"
#include "ops/joins/window.h"
#include "ops/keys/key_column.h"
#include "ops/rows/fill.h"
#include "ops/rows/item_source.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/behaviour/append.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/search.h"
#include "qlang/ops/bang.h"
#include "qlang/ops/joined_columns.h"
#include "qlang/ops/late_joins.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "runtime/pool.h"

using namespace joined;

namespace {

// Both columns added up, in the place of the second one where that can be.
ref added(tal_t* mine, ref theirs) {
    // Only equal types of 8-byte numbers are added in place. `theirs` is held by value, so its
    // memory can be reused; without a result from there, the general "+" does the work.
    if (mine->type == theirs->type && (mine->type == TAL_I64 || mine->type == TAL_F64)) {
        ref own = share(mine);
        if (std::optional<ref> sum = apply_binary_in_place(tal_op::add, own, theirs)) return std::move(*sum);
    }
    tal_t* args[] = {mine, theirs};
    return q_apply_word("+", args, 2);
}

// Many rows beside few right ones. Null where items are lists, or columns that both have are of different types.
ref take_when_found(tal_t* x, tal_t* y, const join_keys& keys, shared rule) {
    const int64_t n = keys.left_rows;
    // An empty ref, here and below, tells qj_lj_core to go on with its general way; it is not an
    // error.
    if (!taken_columns::suits(n, keys.right_rows) || keys.count > key_limit) return ref();
    using missing = taken_columns::missing;
    const bool sums = rule == shared::summed;
    taken_columns right;
    for (int64_t i = 0; i < tal_table_ncols(y); ++i) {
        const int64_t name = tal_table_col_name(y, i);
        // For sums the column of the left table is left out here, since it is added afterwards.
        // Otherwise it supplies the items of rows without a partner.
        tal_t *const theirs = tal_table_get_col_idx(y, i), *const own = sums ? nullptr : tal_table_get_col(x, name);
        if (own && rule != shared::matched) return ref();
        const ref column = sums ? with_zeros(share(theirs)) : share(theirs);
        // A left row without a partner gets 0 in a sum, its own item where both tables have the
        // column, and a null where only the right one has it.
        if (column.failed() || !right.add(name, column, true,
                                          sums  ? missing::zero
                                          : own ? missing::own
                                                : missing::null,
                                          own))
            return ref();
    }
    if (failure problem = right.open(n)) return problem;
    // Partners arrive in stretches that begin at `start`, and each stretch is written to the
    // columns at once, so no list of all pairs is kept.
    const tal_err_t status =
        each_partner(keys.right, keys.left, keys.count, n,
                     [&](int64_t start, std::span<const int64_t> partner) { right.take(start, {}, partner); });
    if (status) return failure(status);
    ref out = tal_table_new(tal_table_ncols(x) + tal_table_ncols(y));
    // The columns of x keep their places. One the right table lacks is shared as it is, one of a
    // sum is added up, and any other is replaced by the column just taken. The right table's
    // remaining columns go behind.
    for (int64_t i = 0; i < tal_table_ncols(x) && !out.failed(); ++i) {
        const int64_t name = tal_table_col_name(x, i);
        tal_t* const mine = tal_table_get_col_idx(x, i);
        ref column = right.column(name);
        column = !column ? share(mine) : sums ? added(mine, std::move(column)) : std::move(column);
        out = column.failed() ? std::move(column) : tal_table_add_col(std::move(out), name, column);
    }
    return right.behind(std::move(out));
}

// The rows of the left table that have a partner, without a list of those: few right rows are soon looked up again.
ref rows_met(tal_t* x, const join_keys& keys) {
    const ref flags = have_partners(keys.right, keys.left, keys.count, keys.left_rows);
    if (flags.failed()) return flags.share();
    const row_set met = row_set::all(keys.left_rows).keep(tal_data<uint8_t>(flags));
    // A set that failed hands its error on through numbers().
    if (met.failed()) return met.numbers();
    return map_columns(x, [&](tal_t* column) {
        ref out = met.column(column);
        return out.failed() || out->type != TAL_LIST ? std::move(out) : rows_col(std::move(out));
    });
}

// Serves q_lj, q_ljf, q_ij, q_ijf and q_pj: `rule` says what becomes of columns in both tables,
// and `inner` drops left rows without a partner. Ways are tried in turn: the one for large tables,
// then taking columns while partners are found, then, for an inner join, narrowing x first, and
// last a list of partners for build.
ref qj_lj_core(tal_t* x, tal_t* y, shared rule, bool inner) {
    if (q_type_is_empty_list(y)) return share(x);
    if (q_type_is_keyed(x)) {
        // A keyed left table is joined flat and keyed again by as many leading columns as before,
        // which works because the columns of x stay in front.
        ref flat = q_table_flatten(x);
        flat = flat.failed() ? std::move(flat) : qj_lj_core(flat, y, rule, inner);
        return flat.failed() ? std::move(flat) : q_key_by(tal_table_ncols(tal_dict_keys(x)), flat);
    }
    if (q_type_is_table(x) && q_type_is_table(y))
        return q_err_why(Q_ERR_TYPE, "columns to join by are the keys of the right table, and it has none");
    if (!q_type_is_table(x) || !q_type_is_keyed(y)) return q_err(Q_ERR_TYPE);
    const names keys = names_of(tal_dict_keys(y));
    table_keys columns;
    if (failure problem = columns.open(x, tal_dict_keys(y), keys)) return problem;
    q_large_join large{x, tal_dict_vals(y), keys, inner};
    const int64_t beside = rule == shared::summed ? sizeof(int64_t) : 0; // a column that has its zeros yet to come
    // Keys for which q_has_letters holds need q_find_letters further down, so all three shortcuts
    // leave them out.
    if (large.is_too_large(beside) && !q_has_letters(columns.right, columns.left)) {
        const ref sums = rule == shared::summed ? with_zero_row(large.y) : ref();
        if (sums.failed()) return sums.share();
        // The row count is read before y is replaced, so it is the number of the added row of
        // zeros: with 5 rows in y, missing is 5. Left rows without a partner then add 0.
        if (sums) large.missing = int32_t(tal_table_nrows(large.y)), large.y = sums;
        return large.answer(columns.pairs);
    }
    // How many rows an inner join keeps is known once they are found: until then it needs no more than their numbers.
    const int64_t numbers = tal_table_nrows(x) * int64_t(sizeof(int64_t));
    if (inner ? !has_room_for(numbers) : !has_room_for_found(x, large.y, keys)) return tal_oom();
    if (!inner && !q_has_letters(columns.right, columns.left)) {
        if (ref out = take_when_found(x, large.y, columns.pairs, rule)) return out;
    }
    // After x is narrowed to rows that have a partner, an ordinary left join gives the inner one.
    // The call passes false, so it does not come back here.
    if (inner && taken_columns::suits(columns.pairs.left_rows, columns.pairs.right_rows) &&
        !q_has_letters(columns.right, columns.left)) {
        const ref met = rows_met(x, columns.pairs);
        return met.failed() ? met.share() : qj_lj_core(met, y, rule, false);
    }
    // The left half stays empty because each left row occurs once and in order; the right half
    // holds its partner.
    row_pairs rows{ref(), q_find_letters(join_first(columns.pairs), columns.right, columns.left)};
    if (rows.right.failed()) return std::move(rows.right);
    if (!inner) return build(x, tal_dict_vals(y), keys, std::move(rows), rule);
    const row_set met = join_met(&rows.right);
    if (met.failed()) return met.numbers();
    return build(x, tal_dict_vals(y), keys, std::move(rows), rule, &met);
}

// Serves the four `aj` words. The arguments are the keys, the left table and the right one. All
// keys but the last must be equal; the last is the time, by which join_asof picks the right row.
ref qj_aj_core(tal_t** args, int64_t n, bool right_time, shared rule) {
    if (n != 3) return q_err(Q_ERR_RANK);
    tal_t *x = args[1], *y = args[2];
    names keys;
    if (!q_type_is_table(x) || !q_type_is_table(y) || !qj_norm_keys(args[0], &keys) || keys.empty())
        return q_err(Q_ERR_TYPE);
    table_keys columns;
    if (failure problem = columns.open(x, y, keys)) return problem;
    // Takes the time out of the keys to be equal. Its columns remain the last of columns.left and
    // columns.right, where join_asof gets them.
    --columns.pairs.count;
    // Must come after columns.open, which still needs the time among the keys.
    if (right_time) keys.pop_back(); // the time is a column like others then
    if (!has_room_for_found(x, y, keys)) return tal_oom();
    row_pairs rows{ref(), join_asof(columns.pairs, columns.left.back(), columns.right.back())};
    if (rows.right.failed()) return std::move(rows.right);
    return build(x, y, keys, std::move(rows), rule);
}

// ---- union ---------------------------------------------------------------------------------------

// Rows start ... start + n - 1 of a column that has `there` rows.
ref row_range(int64_t start, int64_t n, int64_t there) {
    // Numbers outside the column become -1, which stands for no item. Start -2 with n = 5 and
    // there = 3 gives -1 -1 0 1 2.
    return make_items(TAL_I64, n, [=](char* out, int64_t i, int64_t end) {
        for (; i < end; ++i) {
            const int64_t row = start + i;
            reinterpret_cast<int64_t*>(out)[i] = row >= 0 && row < there ? row : -1;
        }
        return false;
    });
}

// Moves the items of a vector that has room for it behind some that are to come: the last ones first, over none of the
// others.
void move_up(tal_t* v, int64_t places) {
    const int64_t by = places * tal_width(v);
    // No piece is longer than the distance moved, so source and target never overlap. Ten one-byte
    // items moved by 4 go as 6-9, then 2-5, then 0-1. A distance of 0 ends the loop at once, as
    // `left` would never shrink.
    for (int64_t left = v->len * tal_width(v); by && left > 0; left -= by) {
        const int64_t n = std::min(left, by);
        char* const from = tal_data<char>(v) + left - n;
        tal_copy(from + by, from, n);
    }
}

// A column with rows before and behind it that have none of its items. One that nobody else has grows where it lies.
ref with_rows_around(ref column, int64_t before, int64_t all) {
    constexpr int64_t some = 512, most_moves = 8;
    // Columns that are no plain vectors on the heap are read through row numbers, where -1 gives
    // the rows without items.
    if (!tal_is_vector(column) || column->type > TAL_ENUM || tal_mmod(column) != TAL_MMOD_HEAP)
        return take(column, row_range(-before, all, column->len));
    const int64_t there = column->len, end = before + there;
    // Growing pays only while the items move in few pieces. 1000 items behind 200 new rows take 5
    // and grow in place; behind 100 they would take 10, so a new vector is filled instead. With
    // nothing before them no item moves.
    const bool grows = !tal_is_shared(column) && !tal_is_slice(column) && (!before || there / before < most_moves);
    // If the column grows it is moved away on a later line, so an empty vector of its type is kept
    // as the pattern for missing items. Otherwise the column itself is the source.
    const ref like = grows ? tal_vec_like(column, 0) : column.share();
    if (like.failed()) return like.share();
    ref out = grows ? with_room(std::move(column), all - there) : tal_vec_like(column, all);
    if (out.failed()) return out;
    const item_source from(like);
    // move_up reads the old length, so the new one is set only after it.
    if (grows) tal_vec_touch(out), move_up(out, before), out->len = all;
    int64_t none[some];
    std::fill_n(none, some, -1);
    const int64_t width = from.width();
    const bool done = parallel_range(all, [&](uint32_t, int64_t start, int64_t stop) {
        // Each step covers one run of a kind and stops at its border. With before = 2, three items
        // and all = 7, the runs are 0-1 without items, 2-4 with them and 5-6 without. Missing
        // items are written at most 512 at a time, the size of `none`.
        for (int64_t i = start, n; i < stop; i += n) {
            char* const to = tal_data<char>(out) + i * width;
            const bool has = i >= before && i < end;
            n = std::min(stop, has ? end : i < before ? before : stop) - i;
            // In a column that grew, the items already lie in their places.
            if (!has) from.pick(none, n = std::min(n, some), to);
            else if (!grows) memcpy(to, tal_data<char>(like) + (i - before) * width, size_t(n * width));
        }
    });
    if (!done) return tal_error("cancel", nullptr);
    from.note_nulls(out, there < all);
    return out;
}

// What becomes one column: that of the left table, of the right one, or both.
struct united {
    int64_t name;
    ref mine, theirs;

    // Here n and m are the row counts of the left and right table. A side that is absent leaves
    // its rows without items. The halves are moved away, so this can be called only once.
    ref column(int64_t n, int64_t m) {
        if (!mine) return with_rows_around(std::move(theirs), n, n + m);
        if (!theirs) return with_rows_around(std::move(mine), 0, n + m);
        // Only a vector with no other owner may be extended where it lies; otherwise the two are
        // joined into another column.
        const bool grows = tal_is_vector(mine) && !tal_is_shared(mine);
        return grows ? q_join_grow(std::move(mine), theirs) : q_join_columns(mine, theirs);
    }
};

// Leaves a table that nobody else has without columns.
failure take_columns(tal_t* table) {
    const ref none = tal_table_new(0);
    if (none.failed()) return none.share();
    // The old contents pass to `none` and lose this owner when it ends.
    for (int part : {0, 1}) std::swap(tal_items(table)[part], tal_items(none)[part]);
    return {};
}

// f(united) for each column of the answer; false from f ends it.
template <class F>
void each_united(tal_t* x, tal_t* y, F&& f) {
    // Columns of x come first, each with its partner from y if there is one, then those that only
    // y has. The index goes along as the place near which the name is looked for.
    for (int64_t i = 0; i < tal_table_ncols(x); ++i) {
        const int64_t name = tal_table_col_name(x, i);
        if (!f({name, share(tal_table_get_col_idx(x, i)), share(q_column_near(y, name, i))})) return;
    }
    for (int64_t i = 0; i < tal_table_ncols(y); ++i) {
        const int64_t name = tal_table_col_name(y, i);
        if (!q_column_near(x, name, i) && !f({name, ref(), share(tal_table_get_col_idx(y, i))})) return;
    }
}

// A `spent` table ends with the call. Its columns go one by one as they are read, so that the next new one gets their
// memory.
ref unite_tables(tal_t* x, tal_t* y, bool spent = false) {
    const int64_t n = tal_table_nrows(x), m = tal_table_nrows(y);
    if (!tal_vm_has_room_for((n + m) * width_of_both(x, y))) return tal_oom();
    ref out = tal_table_new(tal_table_ncols(x) + tal_table_ncols(y));
    const auto add = [&](united next) {
        // `next` is this call's own, so what remains of its columns is released when the call
        // ends, before the next column is built.
        const ref column = next.column(n, m);
        out = column.failed() ? column.share() : tal_table_add_col(std::move(out), next.name, column);
        return !out.failed();
    };
    if (!spent) return each_united(x, y, add), std::move(out);
    std::vector<united> all;
    // All columns are collected before the tables are emptied, since each_united reads both tables
    // until it is done.
    each_united(x, y, [&](united next) { return all.push_back(std::move(next)), true; });
    for (tal_t* table : {x, y}) {
        // A table that others still hold keeps its columns; emptying it would change what they
        // see.
        if (tal_is_shared(table)) continue;
        if (failure problem = take_columns(table)) return problem;
    }
    for (united& next : all) {
        if (!add(std::move(next))) break;
    }
    return out;
}

// The left rows, brought up to date, and behind them the right rows with new keys.
ref unite_keyed(tal_t* x, tal_t* y, shared rule) {
    const names keys = names_of(tal_dict_keys(x));
    // Names and their order must both agree.
    if (keys != names_of(tal_dict_keys(y))) return q_err(Q_ERR_TYPE);
    ref flat = q_table_flatten(x), other = q_table_flatten(y);
    if (flat.failed()) return flat;
    if (other.failed()) return other;
    const q_large_join left{flat, tal_dict_vals(y), keys, false};
    // A left join too large for the usual way is answered in another one by qj_lj_core, so this
    // demand for room does not apply to it.
    if (!left.is_too_large() && !has_room_for_found(flat, left.y, keys)) return tal_oom();

    table_keys columns;
    // The sides are swapped here: rows of y are looked up in x, to learn which have keys that x
    // lacks.
    if (failure problem = columns.open(other, flat, keys)) return problem;
    ref rows = join_first(columns.pairs);
    if (rows.failed()) return rows;
    // The list is overwritten below, so it must have no other owner.
    rows = tal_cow(std::move(rows));
    if (rows.failed()) return rows;
    int64_t count = 0;
    // Packs the numbers of right rows without a partner at the front of the same list. 0 -1 2 -1
    // becomes 1 3 with count = 2. `count` never passes i, so nothing is overwritten before it is
    // read.
    for (int64_t i = 0; i < rows->len; ++i) {
        if (tal_data<int64_t>(rows)[i] < 0) tal_data<int64_t>(rows)[count++] = i;
    }
    rows->len = count;
    if (count && !has_room_for_longer(flat, count)) return tal_oom();
    // `nowhere` is count times -1: it fills the new rows of columns that y does not have.
    ref nowhere = row_range(0, count, 0), out = qj_lj_core(flat, y, rule, false);
    if (nowhere.failed()) return nowhere;
    if (out.failed()) return out;
    ref added = tal_table_new(tal_table_ncols(out));
    for (int64_t i = 0; i < tal_table_ncols(out) && !added.failed(); ++i) {
        int64_t name = tal_table_col_name(out, i);
        tal_t* theirs = tal_table_get_col(other, name);
        // The new rows get the columns of `out` in the same order, from y where it has them, so
        // that they can be appended.
        ref column = theirs ? take(theirs, rows) : take(tal_table_get_col_idx(out, i), nowhere);
        if (column.failed()) return column;
        added = tal_table_add_col(std::move(added), name, column);
    }
    ref typed = added.failed() ? std::move(added) : q_table_rows_typed(out, added);
    if (typed.failed()) return typed;
    ref whole = q_table_append(std::move(out), typed);
    return whole.failed() ? std::move(whole) : q_key_by(int64_t(keys.size()), whole);
}

// `rule` matters for two keyed tables only; plain ones are put one behind the other. One keyed and
// one plain table are refused.
ref qj_uj_core(tal_t* x, tal_t* y, shared rule) {
    if (q_type_is_keyed(x) && q_type_is_keyed(y)) return unite_keyed(x, y, rule);
    return q_type_is_table(x) && q_type_is_table(y) ? unite_tables(x, y) : q_err(Q_ERR_TYPE);
}

// ---- windows -------------------------------------------------------------------------------------

// Two-item lists of a function and a column's name.
struct window_column {
    agg op;
    int64_t name;
    tal_t* source;

    failure open(tal_t* x, tal_t* table) {
        if (x->type != TAL_LIST || x->len != 2 || tal_items(x)[1]->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
        tal_t* f = tal_items(x)[0];
        const q_op_row* word = q_registry_row_of(f, 1);
        if (!word) return q_err(Q_ERR_NYI);
        const q_group_rule& rule = word->monadic.by_group;
        // The count is tested first, so ops[0] is read only where the rule has an entry.
        if (!rule.count || rule.columns || !has_windows(rule.ops[0]))
            return tal_error("domain", "window-join: unsupported aggregation op");
        op = rule.ops[0];
        name = tal_items(x)[1]->i64;
        // Borrowed from the table, which must outlive this.
        source = tal_table_get_col(table, name);
        if (!source) return q_lacks_column(Q_ERR_DOMAIN, name);
        return {};
    }
};

// The arguments are the two bounds, the keys, the left table, and a list of the right table
// followed by its aggregates. At least two keys are needed: the last one is the time, the others
// must be equal.
ref qj_wj_core(tal_t** args, int64_t n, bool prevailing) {
    if (n != 4) return q_err(Q_ERR_RANK);
    tal_t *bounds = args[0], *x = args[2], *list = args[3];
    names keys;
    if (bounds->type != TAL_LIST || bounds->len != 2 || !q_type_is_table(x) || list->type != TAL_LIST ||
        list->len < 2 || !q_type_is_table(tal_items(list)[0]) || !qj_norm_keys(args[1], &keys) || keys.size() < 2) {
        return q_err(Q_ERR_TYPE);
    }
    tal_t *y = tal_items(list)[0], *from = tal_items(bounds)[0], *to = tal_items(bounds)[1];
    if (list->len - 1 > aggregate_limit) return q_err(Q_ERR_LIMIT);
    table_keys columns;
    if (failure problem = columns.open(x, y, keys, Q_ERR_DOMAIN)) return problem;
    int64_t rows = columns.pairs.left_rows;
    // Each left row has its own window, so both bounds need one item per left row.
    if (!tal_is_vector(from) || !tal_is_vector(to) || from->len != rows || to->len != rows) {
        return tal_error("domain", "window-join: intervals must be [lo hi] vectors matching left row count");
    }
    std::vector<window_column> wanted(list->len - 1);
    for (size_t i = 0; i < wanted.size(); ++i) {
        // All aggregates are checked before the windows are sought, so a bad one is refused before
        // that work.
        if (failure problem = wanted[i].open(tal_items(list)[i + 1], y)) return problem;
    }
    // The time is no key to be equal; join_windows gets its right column separately.
    --columns.pairs.count;
    if (!has_room_for(rows * int64_t(2 * sizeof(int64_t)))) return tal_oom(); // where the windows begin and end
    row_windows windows;
    if (failure problem = join_windows(columns.pairs, columns.right.back(), from, to, prevailing, &windows))
        return problem;

    std::vector<std::pair<tal_t*, ref>> arranged; // columns whose items lie window by window
    const auto place_of = [&](tal_t* source) {
        return std::ranges::find(arranged, source, &std::pair<tal_t*, ref>::first);
    };
    for (const window_column& w : wanted) {
        // Aggregates of one column share one arranged copy, found by the column's address. A count
        // needs no items, so nothing is arranged for it.
        if (w.op == agg::count || place_of(w.source) != arranged.end()) continue;
        arranged.emplace_back(w.source, take(w.source, windows.rows));
        if (arranged.back().second.failed()) return std::move(arranged.back().second);
    }
    windows.rows = ref(); // as much memory as a column takes
    ref totals = tal_table_new(int64_t(wanted.size()));
    names used; // two aggregates of one column get two names
    for (const window_column& w : wanted) {
        // The lookup always succeeds, since the loop above arranged the source of every aggregate
        // but the counts.
        ref column = total_windows(w.op, w.op == agg::count ? w.source : place_of(w.source)->second.get(), windows);
        if (column.failed()) return column;
        used.push_back(q_name_dedup(w.name, used.data(), int64_t(used.size()), false));
        totals = tal_table_add_col(std::move(totals), used.back(), column);
        if (totals.failed()) return totals;
    }
    // Row i of the totals belongs to row i of x, so there are neither keys nor pairs to pass.
    return build(x, totals, names(), {}, shared::right);
}

} // namespace

// The words ending in f differ from their plain forms only in passing shared::filled.
ref q_lj(tal_t* x, tal_t* y) { return qj_lj_core(x, y, shared::matched, false); }
ref q_ljf(tal_t* x, tal_t* y) { return qj_lj_core(x, y, shared::filled, false); }
ref q_ij(tal_t* x, tal_t* y) { return qj_lj_core(x, y, shared::matched, true); }
ref q_ijf(tal_t* x, tal_t* y) { return qj_lj_core(x, y, shared::filled, true); }
ref q_pj(tal_t* x, tal_t* y) { return qj_lj_core(x, y, shared::summed, false); }

// The words with a 0 pass true, so the time is treated as an ordinary column and not as a key.
ref q_aj(tal_t** args, int64_t n) { return qj_aj_core(args, n, false, shared::right); }
ref q_aj0(tal_t** args, int64_t n) { return qj_aj_core(args, n, true, shared::right); }
ref q_ajf(tal_t** args, int64_t n) { return qj_aj_core(args, n, false, shared::filled); }
ref q_ajf0(tal_t** args, int64_t n) { return qj_aj_core(args, n, true, shared::filled); }

ref q_ej(tal_t** args, int64_t n) {
    if (n != 3) return q_err(Q_ERR_RANK);
    tal_t *x = args[1], *y = args[2];
    names keys;
    table_keys columns;
    if (!q_type_is_table(x) || !q_type_is_table(y) || !qj_norm_keys(args[0], &keys)) return q_err(Q_ERR_TYPE);
    if (failure problem = columns.open(x, y, keys)) return problem;
    if (!has_room_for_pairs(columns.pairs, width_of_both(x, y))) return tal_oom();
    taken_columns taken;
    // Stays true while `taken` accepts every column. Then the columns are written as pairs are
    // found; otherwise the pairs are listed and build reads them.
    bool plain = true;
    for (int64_t i = 0; i < tal_table_ncols(x) && plain; ++i) {
        const int64_t name = tal_table_col_name(x, i);
        // A column in both tables that is no key keeps its place in x but gets its items from the
        // right table. Keys come from the left one.
        tal_t* const theirs = contains(keys, name) ? nullptr : tal_table_get_col(y, name);
        plain = taken.add(name, theirs ? theirs : tal_table_get_col_idx(x, i), theirs != nullptr);
    }
    for (int64_t i = 0; i < tal_table_ncols(y) && plain; ++i) {
        const int64_t name = tal_table_col_name(y, i);
        // Keys and columns with a name that x has were dealt with in the loop above, so they are
        // passed over.
        plain =
            contains(keys, name) || tal_table_get_col(x, name) || taken.add(name, tal_table_get_col_idx(y, i), true);
    }
    // The reader is first told how many pairs to make room for, then gets them in stretches with
    // their place in the answer.
    const pair_reader reader = {[&](int64_t n) { return taken.open(n); },
                                [&](auto place, auto left, auto right) { taken.take(place, left, right); }};
    row_pairs pairs;
    if (failure problem = plain ? join_pairs(columns.pairs, reader, &pairs) : join_pairs(columns.pairs, &pairs))
        return problem;
    // Pairs were listed, so the columns are still to be built from them; if there are none,
    // `taken` already holds the answer.
    if (pairs.right) return build(x, y, keys, std::move(pairs), shared::right);
    return taken.behind(tal_table_new(tal_table_ncols(x) + tal_table_ncols(y)));
}

ref q_uj(tal_t* x, tal_t* y) { return qj_uj_core(x, y, shared::matched); }
ref q_ujf(tal_t* x, tal_t* y) { return qj_uj_core(x, y, shared::filled); }
ref q_unite_spent(tal_t* x, tal_t* y) { return unite_tables(x, y, true); }

ref q_wj(tal_t** args, int64_t n) { return qj_wj_core(args, n, true); }
ref q_wj1(tal_t** args, int64_t n) { return qj_wj_core(args, n, false); }

// What the table held at each row of y, a table or one row as a dictionary, whose last column is the time.
ref q_asof(tal_t* t, tal_t* y) {
    if (!q_type_is_table(t)) return q_err(Q_ERR_TYPE);
    if (q_type_is_plain_dict(y)) {
        // One row becomes a table of one row, is answered as such, and the only row of the answer
        // is returned.
        ref row = q_enlist(y);
        if (row.failed()) return row;
        ref found = q_type_is_table(row) ? q_asof(t, row) : q_err(Q_ERR_TYPE);
        return found.failed() ? std::move(found) : q_table_row_at(found, 0);
    }
    // Every column of y is a key, so y must have at least one, and t must be joined by the same
    // names.
    const names keys = q_type_is_table(y) ? names_of(y) : names();
    table_keys columns;
    if (keys.empty()) return q_err(Q_ERR_TYPE);
    if (failure problem = columns.open(y, t, keys)) return problem;
    --columns.pairs.count;
    ref rows = join_asof(columns.pairs, columns.left.back(), columns.right.back());
    if (rows.failed()) return rows;
    // The left table passed to build has no columns, so nothing of y is put into the answer beside
    // what comes from t.
    ref nothing = tal_table_new(0);
    return nothing.failed() ? std::move(nothing) : build(nothing, t, keys, {ref(), std::move(rows)}, shared::right);
}
