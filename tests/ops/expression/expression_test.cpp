// Steps worked out block by block, against the words on whole columns.
#include "ops/expression/expression.h"

#include <gtest/gtest.h>

#include "../columns.h"
#include "ops/items/unary.h"
#include "ops/rows/equal.h"

namespace {

// Compares the items byte by byte, so nulls and the sign of -0 must agree as well. A failed ASSERT
// ends only this function, and the caller goes on with the next case.
void expect_same(const ref& got, const ref& right, const std::string& what) {
    ASSERT_FALSE(got.failed()) << what;
    ASSERT_EQ(got->type, right->type) << what;
    ASSERT_EQ(got->len, right->len) << what;
    ASSERT_EQ(memcmp(tal_raw_data(got), tal_raw_data(right), size_t(got->len) * tal_width(got)), 0) << what;
}

// `(a op b) op2 a` for every pair of types that has a meaning.
TEST(expression, computes_as_the_words_do) {
    std::mt19937_64 random(1);
    constexpr int64_t n = 20'000;
    std::vector<ref> columns;
    for (int8_t type : column_types) {
        if (type != TAL_LIST && type != TAL_STR) columns.push_back(random_column(type, n, 1000, random));
    }
    // 20,000 bits need 313 words; this makes 314.
    auto marked = buffer<uint64_t>::zeroed(n / 64 + 2);
    // Row 70 is bit 6 of word 1. About a third of the rows are marked.
    for (int64_t i = 0; i < n; ++i) marked[i / 64] |= uint64_t(random() % 3 == 0) << i % 64;
    ref listed = tal_vec_of_len(TAL_I64, 5'000);
    // Drawn at random, so rows come in no order and may repeat.
    for (int64_t& row : items<int64_t>(listed)) row = int64_t(random() % uint64_t(n));
    const row_set sets[] = {row_set::all(n), row_set::span(777, 9'000, n), row_set::bits(std::move(marked), n),
                            row_set::list(std::move(listed), n)};
    int checked = 0;
    for (const ref& a : columns) {
        for (const ref& b : columns) {
            // Relies on fill being the last operation in the enum.
            for (int op = 0; op <= int(tal_op::fill); ++op) {
                // Left out as the first operation only; the second one below may still draw it.
                if (tal_op(op) == tal_op::xbar) continue;
                const auto second = tal_op(random() % (int(tal_op::fill) + 1));
                const ref first = apply_binary(tal_op(op), a, b);
                // Stays empty if the first operation failed, which the check below treats like a
                // failure of the second.
                const ref whole = first.failed() ? ref() : apply_binary(second, first, a);
                expression e;
                // A refused step is negative and can be passed on: the outer apply then refuses
                // too.
                const int x = e.column(a), y = e.column(b), step = e.apply(second, e.apply(tal_op(op), x, y), x);
                const std::string what = std::string(tal_type_name(a->type)) + " " + std::to_string(op) + " " +
                                         tal_type_name(b->type) + " " + std::to_string(int(second));
                // The expression must refuse exactly where the words fail, neither more nor less.
                ASSERT_EQ(step < 0, !whole || whole.failed()) << what;
                if (step < 0) continue;
                const row_set& rows = sets[random() % std::size(sets)];
                // The expression computes only the chosen rows; the words compute all of them and
                // the rows are picked afterwards.
                expect_same(evaluate(e, step, rows), rows.column(whole), what);
                ++checked;
            }
        }
    }
    // Guards against a run in which nearly everything is refused and hardly anything compared.
    EXPECT_GT(checked, 1000);
}

TEST(expression, has_equal_steps_once) {
    const ref x = tal_vec_of_len(TAL_I64, 1), two = tal_i64(2), again = tal_i64(2), three = tal_i64(3);
    expression e;
    const int a = e.column(x), twice = e.apply(tal_op::mul, a, e.constant(two));
    // `again` is another object with the same value, so constants are matched by value and not by
    // address.
    EXPECT_EQ(e.apply(tal_op::mul, e.column(x), e.constant(again)), twice);
    EXPECT_NE(e.apply(tal_op::mul, a, e.constant(three)), twice);
    // An operation on two constants is itself a constant.
    EXPECT_TRUE(e.is_constant(e.apply(tal_op::add, e.constant(two), e.constant(three))));
    const ref name = tal_sym(1);
    // A symbol cannot be added to a long, and the step built on that refusal is refused as well.
    EXPECT_EQ(e.apply(tal_op::add, e.apply(tal_op::add, a, e.constant(name)), a), expression::refused);
}

TEST(expression, chooses_looks_up_and_calls_words) {
    int64_t numbers[] = {1, INT64_MIN, 3, 40, -1}, answers[] = {10, 20, 30, 40};
    const ref x = tal_vec_from_raw(TAL_I64, numbers, 5), table = tal_vec_from_raw(TAL_I64, answers, 4),
              three = tal_i64(3);
    // INT64_MIN is the null of this type; the column has to be told that it holds one.
    tal_vec_mark_nulls(x);
    expression e;
    const int a = e.column(x), limit = e.constant(three), below = e.apply(tal_op::lt, a, limit);
    const row_set all = row_set::all(5);
    // Copies the items out, since the column dies when the lambda returns.
    auto longs = [&](int step) {
        const ref column = evaluate(e, step, all);
        EXPECT_EQ(column->type, TAL_I64);
        return std::vector<int64_t>(tal_data<int64_t>(column), tal_data<int64_t>(column) + column->len);
    };
    // Null sorts below 3, so it is taken from `a` like 1 and -1; 3 and 40 are not below the limit
    // and become 3.
    EXPECT_EQ(longs(e.choose(below, a, limit)), (std::vector<int64_t>{1, INT64_MIN, 3, 3, -1}));
    // Index 1 gives 20 and index 3 gives 40. Null, 40 and -1 lie outside the table and take its
    // last item.
    EXPECT_EQ(longs(e.at(table, a)), (std::vector<int64_t>{20, 40, 40, 40, 40}));
    EXPECT_EQ(longs(e.call(abs_fn, a)), (std::vector<int64_t>{1, INT64_MIN, 3, 40, 1}));
    EXPECT_EQ(longs(e.row_number()), (std::vector<int64_t>{0, 1, 2, 3, 4}));
}

} // namespace
