// `distinct`, `union`, `inter`, `except`: of items, and of the rows of tables, which are compared
// column by column whatever their names.
#include "ops/find.h"
#include "ops/gather.h"
#include "ops/row_table.h"
#include "qlang/ops/q_enum.h"
#include "qlang/ops/q_find.h"
#include "qlang/ops/q_index.h"
#include "qlang/ops/q_list.h"
#include "qlang/ops/q_match.h"
#include "qlang/ops/verbs.h"

namespace {

// The pointers are borrowed from the table, which must outlive the vector.
std::vector<tal_t*> columns_of(tal_t* table) {
    std::vector<tal_t*> columns;
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) columns.push_back(tal_table_get_col_idx(table, i));
    return columns;
}

// Items or rows of x that do, or do not, occur in y.
ref members(tal_t* x, tal_t* y, bool wanted) {
    ref found;
    if (q_type_is_table(x) && q_type_is_table(y)) {
        if (tal_table_ncols(x) != tal_table_ncols(y)) return q_err(Q_ERR_MISMATCH);
        // Each row of x is looked up among those of y, with columns paired by position. The
        // temporary vectors live until the call returns.
        found = tal_find_rows_fn(columns_of(y).data(), columns_of(x).data(), int(tal_table_ncols(x)), tal_table_nrows(x));
        if (found.failed()) return found;
        // Positions become 0 or 1 in place: 2 -1 0 with `wanted` false turns into 0 1 0, so only
        // row 1 is kept.
        for (int64_t& row : items<int64_t>(found)) row = (row >= 0) == wanted;
    } else if (q_type_is_dict(x) || q_type_is_dict(y) || q_type_is_table(x) || q_type_is_table(y)) {
        return q_err(Q_ERR_NYI);
    } else {
        ref in = q_in_wrap(x, y);
        if (in.failed()) return in;
        // With 3 on both sides, `inter` gives a list of one 3 and `except` an empty list of its
        // type.
        if (in->type == -TAL_B8) { // an atom is a list of one item here
            tal_t* one = x;
            return bool(in->i64) == wanted ? q_enlist_wrap(&one, 1) : q_type_empty(int8_t(-x->type));
        }
        if (in->type != TAL_B8) return q_err(Q_ERR_TYPE);
        // The flags are widened to 64 bits so that both branches hand the same form to
        // `q_where_wrap`.
        found = tal_vec_of_len(TAL_I64, in->len);
        if (found.failed()) return found;
        for (int64_t i = 0; i < in->len; ++i) tal_data<int64_t>(found)[i] = bool(tal_data<uint8_t>(in)[i]) == wanted;
    }
    // Rows are taken by position, so x keeps its order and its repeats: 1 1 2 except 2 gives 1 1.
    ref rows = q_where_wrap(found);
    if (rows.failed()) return rows;
    return q_typed_empty_like(gather(x, tal_data<int64_t>(rows), rows->len), x);
}

} // namespace

ref q_except_wrap(tal_t* x, tal_t* y) { return members(x, y, false); }

// Two plain dictionaries are compared by their values alone, and the keys do not appear in the
// result.
ref q_inter_wrap(tal_t* x, tal_t* y) {
    if (q_type_is_plain_dict(x) && q_type_is_plain_dict(y)) return q_inter_wrap(tal_dict_vals(x), tal_dict_vals(y));
    return members(x, y, true);
}

// Repeats within one argument go too: 1 1 2 with 2 3 gives 1 2 3. Dictionaries are refused first,
// since joining them would merge by key.
ref q_union_wrap(tal_t* x, tal_t* y) {
    if (q_type_is_dict(x) || q_type_is_dict(y)) return q_err(Q_ERR_NYI);
    ref both = q_join_wrap(x, y);
    return both.failed() ? std::move(both) : q_distinct_wrap(both);
}

// Rows of a table are grouped over all its columns together, and the row that `groups.first` holds
// for each group is gathered. Other lists go through `distinct_rows`; atoms and dictionaries are a
// type error.
ref q_distinct_wrap(tal_t* x) {
    if (q_type_is_table(x)) {
        key_rows keys;
        row_groups groups;
        std::vector<tal_t*> columns = columns_of(x);
        tal_err_t status = keys.open(columns.data(), int(columns.size()));
        if (!status) status = group_rows(keys, &groups, false);
        if (status) return tal_error(tal_err_code_str(status), nullptr);
        return gather(x, groups.first.get(), groups.count);
    }
    if (!q_is_list(x)) return q_err(Q_ERR_TYPE);
    return q_unless_too_deep([&] {
        ref once = distinct_rows(x);
        return once.failed() ? std::move(once) : q_list_collapse(std::move(once));
    });
}
