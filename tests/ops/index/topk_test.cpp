// The first rows, of all or of those that meet a condition, against sorting all of them.
#include "ops/index/topk.h"

#include <gtest/gtest.h>

#include "ops/columns.h"
#include "ops/index/filter.h"
#include "ops/index/index.h"
#include "ops/order/sort.h"
#include "runtime/pool.h"

namespace {

// Makes a pool with the given parameter for each test and destroys it after, so that both ways of
// working are held to the same sort.
class first_rows : public testing::TestWithParam<int> {
protected:
    void SetUp() override { tal_pool_init(uint32_t(GetParam())); }
    void TearDown() override { tal_pool_destroy(); }
};

TEST_P(first_rows, are_those_of_a_sort) {
    std::mt19937_64 random(5);
    // What is known of the first column: nothing, zones over its chunks, or that it is sorted.
    // Types that the branches below leave out stay plain.
    enum { plain, with_zones, in_order };
    for (int round = 0; round < 300; ++round) {
        const int64_t n = 20'000 + int64_t(random() % 3000), k = std::array{0, 1, 2, 4, 40, 300}[random() % 6];
        const int8_t type = column_types[random() % std::size(column_types)];
        ref x = random_column(type, n, random() % 2 ? 5 : 1 << 20, random);
        const int form = int(random() % 3);
        if (form == with_zones && type != TAL_LIST && type != TAL_STR && type != TAL_GUID && type != TAL_SYM) {
            x = index_attach_chunk_zone(std::move(x), 8);
        } else if (form == in_order && type != TAL_LIST) {
            // The column has to be held by nobody else before its attributes are written, hence
            // tal_cow.
            x = tal_cow(asc_fn(x));
            x->attrs |= TAL_ATTR_SORTED;
        }
        ASSERT_FALSE(x.failed()) << tal_type_name(type);
        const ref y = random_column(TAL_I32, n, 1 << 20, random), other = random_column(TAL_I32, n, 9, random);
        tal_t* columns[] = {x, other};
        // Only the first key varies its direction and the place of its nulls. The second, used
        // when keys is 2, breaks ties in ascending order with nulls first.
        const uint8_t descending[] = {uint8_t(random() % 2), 0}, nulls_first[] = {uint8_t(random() % 2), 1};
        const int keys = 1 + int(random() % 2);

        expression e;
        // From a limit that no 32-bit number lies below, through one near their lower end and one
        // in the middle, to one that lies above them all. So few, some or nearly all rows are
        // kept.
        const int64_t most = std::array{INT64_MIN + 1, int64_t{-2'100'000'000}, int64_t{0}, INT64_MAX}[random() % 4];
        const ref limit = tal_i64(most);
        const int test = e.apply(tal_op::lt, e.column(y), e.constant(limit));
        row_set kept = row_set::all(n), untested = row_set::all(n);
        std::unique_ptr<row_scan> scan;
        ASSERT_FALSE(filter(e, &test, 1, &kept));
        // Given a place for a scan, filter may leave the test undone and hand it on, to be applied
        // while the first rows are sought. If it does not, scan stays null and only the row set is
        // tried.
        ASSERT_FALSE(filter(e, &test, 1, &untested, &scan));

        std::vector<uint8_t> is_kept(static_cast<size_t>(n));
        const ref numbers = kept.numbers(), order = sort_indices(columns, descending, nulls_first, keys, n);
        for (const int64_t row : items<int64_t>(numbers)) is_kept[size_t(row)] = 1;
        std::vector<int64_t> want;
        // The expected rows: walk the full sort and take the first k that were kept.
        for (const int64_t row : items<int64_t>(order)) {
            if (is_kept[size_t(row)] && int64_t(want.size()) < k) want.push_back(row);
        }
        // With a row set the count is known, so k is cut to it. A scan does not yet know how many
        // rows will pass and gets k as it is.
        const ref found = topk_rows(columns, descending, nulls_first, keys, kept, std::min(k, kept.count())),
                  met = scan ? topk_rows(columns, descending, nulls_first, keys, *scan, k) : found.share();
        for (const ref& rows : {found.share(), met.share()}) {
            ASSERT_FALSE(rows.failed());
            const auto got = items<int64_t>(rows);
            // The sequence itself is compared, so ties have to fall as they do in the sort.
            ASSERT_EQ(std::vector(got.begin(), got.end()), want)
                << tal_type_name(type) << ", form " << form << ", the first " << k << " of " << kept.count();
        }
    }
}

TEST_P(first_rows, of_all) {
    std::mt19937_64 random(4);
    for (int round = 0; round < 40; ++round) {
        // The last choice asks for more rows than there are; the result then has n.
        int64_t n = 30'000, k = std::array{0, 1, 100, 5'000, 29'999, 40'000}[random() % 6];
        ref a = random_column(column_types[random() % std::size(column_types)], n, round % 2 ? 9 : 1 << 20, random);
        ref b = random_column(TAL_I32, n, 50, random);
        tal_t* columns[] = {a, b};
        uint8_t descending[] = {uint8_t(random() % 2), 0};
        int keys = 1 + int(random() % 2);
        ref order = sort_indices(columns, descending, nullptr, keys, n),
            first = topk_indices(columns, descending, nullptr, keys, n, k);
        ASSERT_FALSE(first.failed());
        ASSERT_EQ(first->len, std::min(n, k));
        // Row numbers take 8 bytes each. The length was checked just before, so the comparison
        // stays within the sorted order, which is at least as long.
        ASSERT_FALSE(memcmp(tal_raw_data(order), tal_raw_data(first), first->len * 8))
            << tal_type_name(a->type) << " " << k;
    }
}

INSTANTIATE_TEST_SUITE_P(threads, first_rows, testing::Values(0, 3));

} // namespace
