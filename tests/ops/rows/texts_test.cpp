/*
 * Checks that text columns hold the same texts however they were built, and that picked rows take
 * along no more characters than they need. The parameterized test fills seven builders in
 * parallel, joins them, and compares the result with a column made in one go and with its form as
 * a list. It runs once for each pool size, and the fixture starts and ends the pool around it. The
 * other test gathers three rows from a large column and looks at the length of the new pool.
 */
#include "ops/rows/texts.h"

#include <gtest/gtest.h>

#include "ops/rows/equal.h"
#include "ops/rows/gather.h"

namespace {

// Texts of all lengths around the one that still fits an element.
std::string text(int64_t i) { return std::string(size_t(i % 17), char('a' + i % 3)) + std::to_string(i); }

class text_columns : public testing::TestWithParam<int> {
protected:
    void SetUp() override { tal_pool_init(uint32_t(GetParam())); }
    void TearDown() override { tal_pool_destroy(); }
};

TEST_P(text_columns, parts_are_joined_in_order) {
    for (int64_t n : {int64_t{0}, int64_t{5}, int64_t{60'000}}) {
        std::vector<text_builder> parts(7);
        // Rounded up, so that seven parts are enough: 60'000 texts give 8'572 for a part and 8'568
        // for the last. With 5 texts a part gets one and the last two builders stay empty, which
        // join must bear.
        const int64_t each = (n + 6) / 7;
        ASSERT_TRUE(parallel_each(7, [&](uint32_t, int64_t part) {
            for (int64_t i = part * each; i < std::min(n, (part + 1) * each); ++i) parts[size_t(part)].add(text(i));
        }));
        const ref column = text_builder::join(parts);
        // The inner lambda runs at once and its vector is kept in the capture, so the string_views
        // point to strings that live as long as the outer lambda.
        const ref same = make_texts(n, [texts = [&] {
                                        std::vector<std::string> all;
                                        for (int64_t i = 0; i < n; ++i) all.push_back(text(i));
                                        return all;
                                    }()](int64_t i) { return std::string_view(texts[size_t(i)]); });
        const texts all(column);
        // The type depends on the number of texts: below long_texts it is a list, from there on a
        // TAL_STR column.
        EXPECT_EQ(column->type, n < long_texts ? TAL_LIST : TAL_STR);
        ASSERT_EQ(n ? all.size() : column->len, n);
        for (int64_t i = 0; i < n; ++i) ASSERT_EQ(all[i], text(i));
        EXPECT_TRUE(atom_eq(column, same));
        const ref list = texts_as_list(column);
        EXPECT_TRUE(atom_eq(column, list));
    }
}

TEST(texts, a_few_that_are_picked_let_go_of_the_rest) {
    const std::string some(40, 'x');
    const ref column = make_texts(100'000, [&](int64_t) { return std::string_view(some); });
    const int64_t rows[] = {7, 99'999, -1};
    const ref few = gather(column, rows, 3);
    // Two picked texts of 40 characters make 80; the row -1 gives an empty text and adds nothing.
    EXPECT_EQ(few->pool->len, 80);
    EXPECT_EQ(texts(few)[1], some);
    EXPECT_EQ(texts(few)[2], "");
}

INSTANTIATE_TEST_SUITE_P(threads, text_columns, testing::Values(0, 3));

} // namespace
