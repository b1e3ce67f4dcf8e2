// A late column keeps the table that it is made of, and for all of them there is one list of partners.
#include "qlang/ops/late_joins.h"

#include <algorithm>
#include <memory>

#include "mem/pages.h"
#include "ops/index/find.h"
#include "ops/rows/item_source.h"
#include "qlang/io/files/column_map.h"
#include "vec/dict.h"

namespace {

// Only vectors that do not lie in pieces qualify; is_too_large refuses the late way for a join as
// soon as one column that would have to be late does not.
bool can_be_late(const tal_t* column) { return tal_is_vector(column) && tal_mmod(column) != TAL_MMOD_PIECES; }

// All late columns of an answer share one of these, and it lives until the last of them lets go.
struct joined_rows {
    row_set left;            // in the order of the answer
    // Looked up by the left table's row number, not by the position in the answer; the two differ
    // once an inner join has dropped rows.
    buffer<int32_t> partner; // of each left row, or -1; none where nobody reads the right table
};

// The items of a column of either table.
ref late_column(tal_t* column, bool is_right, const std::shared_ptr<joined_rows>& rows) {
    // The function may be called long after this one has returned, so it holds the rows and the
    // source by shared pointers of its own.
    const auto make = [rows, from = std::make_shared<item_source>(column), is_right](int64_t start, int64_t n,
                                                                                     char* to) {
        // Row numbers are worked out in portions, which keeps them in 4096 bytes on the stack:
        // 1000 items are done as 512 and 488.
        constexpr int64_t some = 512;
        int64_t row[some];
        for (int64_t at = 0; at < n; at += some) {
            const int64_t m = std::min(some, n - at);
            rows->left.numbers(start + at, m, row);
            // For a right column each left row number is replaced by its partner's. With partners
            // 5 -1 7, the left rows 0 2 become 5 7.
            for (int64_t i = 0; i < m && is_right; ++i) row[i] = rows->partner[row[i]];
            from->pick(row, m, to + at * from->width());
        }
    };
    std::optional<ref> late = q_column_late(column, rows->left.count(), make);
    return late ? std::move(*late) : tal_oom();
}

} // namespace

// False also means that the late way is not open at all, because a column cannot be late or a name
// occurs in both tables. The left columns matter only to an inner join, as they are shared
// unchanged otherwise.
bool q_large_join::is_too_large(int64_t beside) const {
    const int64_t rows = tal_table_nrows(x);
    int64_t width = sizeof(int64_t) + beside; // of a row's partner
    for (int64_t i = 0; inner && i < tal_table_ncols(x); ++i) {
        const tal_t* column = tal_table_get_col_idx(x, i);
        if (!can_be_late(column)) return false;
        width += tal_width(column);
    }
    for (int64_t i = 0; i < tal_table_ncols(y); ++i) {
        const tal_t* column = tal_table_get_col_idx(y, i);
        const int64_t name = tal_table_col_name(y, i);
        if (tal_table_get_col(x, name) || !can_be_late(column)) return false;
        width += tal_width(column);
    }
    // Right row numbers have to fit the 32 bits of a partner. The room asked for is a quarter
    // above the estimate: a million rows of 24 bytes ask for 30 million.
    return tal_table_nrows(y) < INT32_MAX && !tal_vm_has_room_for(rows * width / 4 * 5);
}

ref q_large_join::answer(const join_keys& columns) const {
    const auto rows = std::make_shared<joined_rows>();
    const int64_t n = columns.left_rows, right_columns = tal_table_ncols(y);
    // One bit for each left row, rounded up to whole words and one more: 100 rows take 3 words.
    // They must start as zeros, because bits are only ever added.
    auto met = inner ? buffer<uint64_t>::zeroed((n + 63) / 64 + 1) : buffer<uint64_t>();
    if (right_columns) rows->partner = buffer<int32_t>(n);
    if ((inner && !met) || (right_columns && !rows->partner)) return tal_oom();
    const tal_err_t status = each_partner(
        columns.right, columns.left, columns.count, n, [&](int64_t start, std::span<const int64_t> partner) {
            for (size_t i = 0; i < partner.size() && right_columns; ++i)
                rows->partner[start + int64_t(i)] = partner[i] < 0 ? missing : int32_t(partner[i]);
            // The start is a multiple of 64, so i alone gives the bit: start 128 and i = 3 set bit
            // 3 of word 2.
            for (size_t i = 0; i < partner.size() && inner; ++i) // stretches of 64 begin together with these
                met[(start + int64_t(i)) / 64] |= uint64_t(partner[i] >= 0) << (i % 64);
        });
    if (status) return failure(status);
    rows->left = inner ? row_set::bits(std::move(met), n) : row_set::all(n);
    if (rows->left.failed()) return tal_oom();

    ref out = tal_table_new(tal_table_ncols(x) + right_columns);
    const auto add = [&](int64_t name, ref column) {
        // A column that failed takes the place of the table, which ends both loops below and is
        // returned as the error.
        out = column.failed() ? std::move(column) : tal_table_add_col(std::move(out), name, column);
    };
    for (int64_t i = 0; i < tal_table_ncols(x) && !out.failed(); ++i) {
        tal_t* const column = tal_table_get_col_idx(x, i);
        // Without `inner` every left row stays, in its order, so the left columns can be shared as
        // they are.
        add(tal_table_col_name(x, i), inner ? late_column(column, false, rows) : share(column));
    }
    for (int64_t i = 0; i < right_columns && !out.failed(); ++i)
        add(tal_table_col_name(y, i), late_column(tal_table_get_col_idx(y, i), true, rows));
    return out;
}
