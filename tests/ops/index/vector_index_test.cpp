// The index of vectors against a look at all of them.
#include "ops/index/vector_index.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

// Vectors in clusters, as those of texts and pictures are.
std::vector<float> clustered(int64_t n, int dim, int clusters, uint32_t seed, bool in_order = false) {
    std::mt19937 random(seed);
    std::normal_distribution<float> spread;
    std::vector<float> centre(size_t(clusters * dim)), out;
    // Centres are spread ten times as wide as the points around them, so clusters mostly stand
    // apart.
    for (float& x : centre) x = 10 * spread(random);
    for (int64_t i = 0; i < n; ++i) {
        // In order, the rows are cut into equal runs: with 20000 rows and 50 clusters, rows 0 to
        // 399 belong to cluster 0 and row 400 begins cluster 1. Otherwise each row draws its
        // cluster.
        const size_t c = in_order ? size_t(i * clusters / n) : random() % size_t(clusters);
        for (int d = 0; d < dim; ++d) out.push_back(centre[c * size_t(dim) + size_t(d)] + spread(random));
    }
    return out;
}

std::vector<neighbour> exact(const vector_index& index, const float* query, int64_t k, const row_set& rows) {
    return index.search(query, k, index.size(), rows); // as broad as this it looks at all
}

TEST(vector_index, finds_nearly_all_true_neighbours) {
    constexpr int dim = 24;
    constexpr int64_t n = 12000, k = 10;
    const std::vector<float> vectors = clustered(n, dim, 40, 1);
    for (const vector_metric metric : {vector_metric::cosine, vector_metric::l2}) {
        const auto index = vector_index::build(vectors.data(), n, dim, metric);
        ASSERT_TRUE(index);
        const row_set all = row_set::all(n);
        int64_t found = 0, asked = 0;
        // Every 97th row is a query, 124 in all, so 1240 neighbours are asked for and at least
        // 1178 of them have to be found.
        for (int64_t q = 0; q < n; q += 97, asked += k) {
            const float* query = &vectors[size_t(q * dim)];
            const auto near = index->search(query, k, 100, all), truth = exact(*index, query, k, all);
            ASSERT_EQ(near.size(), size_t(k));
            // The query is itself one of the rows, so nothing can be nearer than that row.
            EXPECT_EQ(near[0].row, q);
            EXPECT_TRUE(std::is_sorted(near.begin(), near.end()));
            for (const neighbour& x : truth)
                found += std::any_of(near.begin(), near.end(), [&](const neighbour& y) { return x.row == y.row; });
        }
        EXPECT_GE(double(found), 0.95 * double(asked)) << int(metric);
    }
}

TEST(vector_index, searches_among_some_rows) {
    constexpr int dim = 8;
    constexpr int64_t n = 6000;
    const std::vector<float> vectors = clustered(n, dim, 5, 2);
    const auto index = vector_index::build(vectors.data(), n, dim, vector_metric::l2, 4, 40);
    const int64_t far = n - 1;
    // Makes a row set of the given rows, which have to be listed in ascending order.
    const auto only = [&](const std::vector<int64_t>& rows) {
        return row_set::ascending_list(tal_vec_from_raw(TAL_I64, rows.data(), int64_t(rows.size())), n);
    };
    // One row is allowed and three are wanted: the search has to reach it however far it lies from
    // the query, and then return just that one.
    ASSERT_EQ(index->search(vectors.data(), 3, 50, only({far})).size(), 1u);
    EXPECT_EQ(index->search(vectors.data(), 3, 50, only({far}))[0].row, far);
    EXPECT_TRUE(index->search(vectors.data(), 3, 50, only({})).empty());
    std::vector<int64_t> odd;
    for (int64_t i = 1; i < n; i += 2) odd.push_back(i);
    // The query is row 0, which is even, so its best match is not among the allowed rows.
    const auto near = index->search(vectors.data(), 5, 20, only(odd));
    ASSERT_EQ(near.size(), 5u);
    for (const neighbour& x : near) EXPECT_EQ(x.row % 2, 1);
    // A table that has lost rows, and one that has won some.
    for (const neighbour& x : index->search(&vectors[size_t(far * dim)], 20, 20, row_set::all(n / 2)))
        EXPECT_LT(x.row, n / 2);
    // The set names twice as many rows as the index holds and k is the largest long; the result is
    // still one entry for each indexed row.
    EXPECT_EQ(index->search(vectors.data(), INT64_MAX, 50, row_set::all(2 * n)).size(), size_t(n));
}

// Cluster after cluster; a third of the rows are one vector, and some have none.
TEST(vector_index, finds_them_whatever_the_rows_are_like) {
    constexpr int dim = 8;
    constexpr int64_t n = 20000, k = 10;
    std::vector<float> vectors = clustered(n, dim, 50, 3, true);
    for (int64_t i = 0; i < n; ++i) {
        // Where both lines apply, as at row 100, the NaN is written last and wins. A NaN in the
        // first place marks a row without a vector.
        if (i % 3 == 1) std::fill_n(&vectors[size_t(i * dim)], dim, 1.f);
        if (i % 100 == 0) vectors[size_t(i * dim)] = NAN;
    }
    const auto index = vector_index::build(vectors.data(), n, dim, vector_metric::l2);
    const row_set all = row_set::all(n);
    int64_t found = 0, asked = 0;
    // 102 is a multiple of 3, so each query has remainder 1 and is the repeated vector. It is also
    // odd, so it never falls on a row with a NaN.
    for (int64_t q = 1; q < n; q += 102, asked += k) {
        const float* query = &vectors[size_t(q * dim)];
        const auto near = index->search(query, k, 50, all), truth = exact(*index, query, k, all);
        ASSERT_EQ(near.size(), size_t(k));
        // Counted by distance, not by row: thousands of rows are equally near, and any ten of them
        // are as right as those of the exact search.
        found += std::ranges::count_if(near, [&](const neighbour& x) { return x.distance <= truth.back().distance; });
    }
    EXPECT_GE(double(found), 0.95 * double(asked));
}

TEST(vector_index, edges) {
    const float one[] = {3, 4}, zero[] = {0, 0};
    // Without rows or without dimensions there is no index, and build returns null.
    EXPECT_FALSE(vector_index::build(one, 0, 2, vector_metric::l2));
    EXPECT_FALSE(vector_index::build(one, 1, 0, vector_metric::l2));
    const row_set row = row_set::all(1);
    // From (3, 4) to the origin it is 5, so l2 is the root and not the square. The inner product
    // is negated, -(9 + 16), so that smaller means nearer. A zero vector has no direction, and its
    // cosine distance is 1. Asking for nine of one row is allowed.
    EXPECT_EQ(vector_index::build(one, 1, 2, vector_metric::l2)->search(zero, 9, 50, row)[0].distance, 5);
    EXPECT_EQ(vector_index::build(one, 1, 2, vector_metric::ip)->search(one, 9, 50, row)[0].distance, -25);
    EXPECT_EQ(vector_index::build(one, 1, 2, vector_metric::cosine)->search(zero, 9, 50, row)[0].distance, 1);
    // Thousands of equal vectors, and one that is none of them.
    std::vector<float> same(2 * 3000, 1);
    // Row 0 becomes (5, 1) among 2999 rows of (1, 1). Even the narrowest search, for one neighbour
    // with a breadth of 1, has to reach it.
    same[0] = 5;
    const auto index = vector_index::build(same.data(), 3000, 2, vector_metric::l2, 1, 10);
    EXPECT_EQ(index->search(same.data(), 1, 1, row_set::all(3000))[0].distance, 0);

    // A copy of the handle outlives the first one.
    ref copy;
    {
        // The first handle dies with this block, so the copy needs a hold of its own on the index.
        const ref handle = vector_index_handle(index);
        copy = ref(tal_alloc_copy(handle));
    }
    EXPECT_EQ(vector_index_of(copy), index);
    // A plain long with the same 64 bits must not pass for a handle: the bits alone do not make
    // one.
    const ref plain = tal_i64(copy->i64);
    EXPECT_FALSE(vector_index_of(plain));
    EXPECT_TRUE(vector_index_handle(nullptr).failed());
}

} // namespace
