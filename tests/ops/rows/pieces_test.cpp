// Columns in pieces give the same rows as the same column whole.
#include "ops/rows/pieces.h"

#include <gtest/gtest.h>

#include "../columns.h"
#include "ops/expression/expression.h"
#include "ops/items/unary.h"
#include "ops/rows/equal.h"

namespace {

bool alike(const ref& a, const ref& b) { return atom_eq(a, b); }

TEST(column_in_pieces, has_the_rows_of_the_whole) {
    // The pieces run from one cut to the next. The doubled 1 makes an empty piece, 13'000 to
    // 13'001 one of a single row, and the last cut is n, so that the pieces together cover the
    // whole column.
    constexpr int64_t n = 30'000, cuts[] = {0, 1, 1, 5'000, 13'000, 13'001, 27'123, n};
    std::mt19937_64 random(3);
    for (const int8_t type : column_types) {
        if (type == TAL_STR || type == TAL_LIST) continue;
        const ref whole = random_column(type, n, 1000, random);
        column_in_pieces pieces(whole);
        std::vector<ref> parts;
        for (size_t i = 1; i < std::size(cuts); ++i) {
            // parts keeps a reference to every slice until the checks for this type are over.
            parts.push_back(tal_vec_slice(whole, cuts[i - 1], cuts[i] - cuts[i - 1]));
            ASSERT_TRUE(pieces.add(parts.back()));
        }
        tal_t* column = pieces.close();
        ASSERT_EQ(column->len, n);
        std::vector<int64_t> some;
        for (int i = 0; i < 10'000; ++i) some.push_back(int64_t(random() % n));
        const auto marked = [&](unsigned of) {
            auto words = buffer<uint64_t>::zeroed(n / 64 + 1);
            // A bit is set unless random() is divisible by `of`, so marked(100) takes about 99
            // rows of 100 and marked(2) about half. With 30'000 rows there are 468 full words, and
            // the 469th holds the last 48 bits.
            for (int64_t i = 0; i < n; ++i) words[i / 64] |= uint64_t{random() % of != 0} << i % 64;
            return row_set::bits(std::move(words), n);
        };
        const row_set sets[] = {row_set::all(n), row_set::span(4'000, 20'000, n), marked(100), marked(2),
                                row_set::list(tal_vec_from_raw(TAL_I64, some.data(), int64_t(some.size())), n)};
        for (const row_set& rows : sets) EXPECT_TRUE(alike(rows.column(column), rows.column(whole))) << int(type);
        // A row of -1 means no row. It is put in after the row sets were compared, and at an index
        // below 100, so that both gathers meet it.
        some[7] = -1;
        EXPECT_TRUE(alike(gather(column, some.data(), 100), gather(whole, some.data(), 100))) << int(type);
        if (type != TAL_I64) continue;
        expression e; // a word sees a block's items as a vector
        const int negated = e.call(neg_fn, e.column(column));
        for (const row_set& rows : sets) {
            // The expression works on the column in pieces, while the expected items come from one
            // call of neg_fn on the rows of the whole.
            const ref items = rows.column(whole);
            EXPECT_TRUE(alike(evaluate(e, negated, rows), neg_fn(items)));
        }
    }
}

TEST(column_in_pieces, may_repeat_an_item) {
    // Item 5 fills rows 0 to 3'999, item 6 is repeated zero times and takes no row, and item 9
    // fills 4'000 to 6'999. The span from 3'999 up to but without 4'001 thus crosses a border and
    // must give 5 and 9.
    const int64_t days[] = {5, 6, 9}, rows[] = {4'000, 0, 3'000};
    const ref keys = tal_vec_from_raw(TAL_I64, days, 3);
    column_in_pieces pieces(keys);
    for (int i = 0; i < 3; ++i) pieces.repeat(keys, i, rows[i]);
    const int64_t right[] = {5, 9};
    EXPECT_TRUE(alike(row_set::span(3'999, 4'001, 7'000).column(pieces.close()), tal_vec_from_raw(TAL_I64, right, 2)));
}

} // namespace
