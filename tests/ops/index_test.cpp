/*
 * Checks column indexes against a plain scan of the rows. rows_by_value builds the expected answer
 * as an ordered map from value to row numbers, and expect_right holds the index's lookups, its
 * number of distinct values and its groups against that map. The tests grow indexed vectors, try
 * marks on data that breaks their rule, and follow an index through writes that keep or drop it.
 */
#include "ops/index.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "ops/columns.h"
#include "ops/write.h"

namespace {

std::vector<int64_t> as_longs(const tal_t* x) { return {tal_data<int64_t>(x), tal_data<int64_t>(x) + x->len}; }

// What an index should know, from a look at every row.
std::map<int64_t, std::vector<int64_t>> rows_by_value(const tal_t* v) {
    std::map<int64_t, std::vector<int64_t>> rows;
    for (int64_t i = 0; i < v->len; ++i) {
        ref item = collection_elem(v, i);
        // Floats are keyed by their bits, since a NaN as a map key would break the ordering.
        // Adding 0.0 turns -0.0 into 0.0, so both zeros fall under one key.
        rows[v->type == TAL_F64 ? std::bit_cast<int64_t>(item->f64 + 0.0) : item->i64].push_back(i);
    }
    return rows;
}

void expect_right(const tal_t* v) {
    auto rows = rows_by_value(v);
    ASSERT_EQ(tal_index_values(v->index), int64_t(rows.size()));
    std::vector<int64_t> first;
    for (auto& [value, all] : rows) {
        ref item = collection_elem(v, all[0]), found = tal_index_rows(v, item, v->len);
        EXPECT_EQ(tal_index_find(v, item), all[0]);
        EXPECT_EQ(as_longs(found), all);
        first.push_back(all[0]);
    }
    // The map runs by value, but the index is expected to list first rows in row order. For 3 1 3
    // 2 the map yields 1 3 0, sorted to 0 1 3.
    std::sort(first.begin(), first.end());
    ref known = tal_index_first_rows(v), groups = tal_index_group_rows(v);
    EXPECT_EQ(as_longs(known), first);
    for (int64_t g = 0; g < groups->len; ++g) EXPECT_EQ(tal_data<int64_t>(tal_items(groups)[g])[0], first[size_t(g)]);
}

// Items that come later are entered one by one and in bulk, also where another vector shares the index.
TEST(index, grows_with_its_vector) {
    std::mt19937_64 random(1);
    for (int8_t type : {TAL_I64, TAL_I32, TAL_I16, TAL_U8, TAL_F64, TAL_SYM, TAL_DATE}) {
        for (uint64_t values : {1, 50, 30'000}) {
            auto some = [&](int64_t n) { return random_column(type, n, values, random); };
            SCOPED_TRACE(std::string(tal_type_name(type)) + " " + std::to_string(values));
            ref v = tal_index_attach(some(1000), index_mark::grouped);
            expect_right(v);
            // This second reference holds the first 1000 rows, which the appends below must leave
            // as they were.
            ref other = v.share();
            for (int i = 0; i < 300; ++i) {
                // Every twentieth round brings 100 items and the others one, 1785 in all.
                ref more = some(i % 20 == 0 ? 100 : 1);
                v = tal_make_room(std::move(v), more->len);
                tal_append_items(v, more);
            }
            ASSERT_TRUE(tal_vec_index(v));
            expect_right(v);
            ASSERT_EQ(other->len, 1000);
            expect_right(other);
        }
    }
}

TEST(index, refuses_what_does_not_hold) {
    auto longs = [](std::initializer_list<int64_t> x) {
        return tal_vec_from_raw(TAL_I64, x.begin(), int64_t(x.size()));
    };
    // unique wants no value twice, parted wants equal values side by side: 2 2 1 1 1 is parted
    // only, 2 1 2 neither. A single INT64_MIN is enough to refuse parted.
    struct {
        ref v;
        bool unique, parted;
    } cases[] = {
        {longs({}), true, true},
        {longs({3, 1, 2}), true, true},
        {longs({2, 2, 1, 1, 1}), false, true},
        {longs({2, 1, 2}), false, false},
        {longs({INT64_MIN, 1}), true, false},
        {longs({INT64_MIN, 1, INT64_MIN}), false, false},
    };
    for (auto& c : cases) {
        for (index_mark mark : {index_mark::unique, index_mark::parted}) {
            ref v = tal_index_attach(c.v.share(), mark);
            EXPECT_EQ(!v.failed(), mark == index_mark::unique ? c.unique : c.parted);
            if (!v.failed()) expect_right(v);
            else EXPECT_STREQ(tal_err_code(v), "domain");
        }
    }
}

// A value that comes again ends the promise, and every other write the index.
TEST(index, goes_when_it_would_be_wrong) {
    int64_t one_to_three[] = {1, 2, 3}, again = 2;
    ref v = tal_index_attach(tal_vec_from_raw(TAL_I64, one_to_three, 3), index_mark::unique);
    ref two = tal_i64(2), four = tal_i64(4);
    v = tal_make_room(std::move(v), 2);
    tal_append_atom(v, four);
    EXPECT_TRUE(tal_vec_index(v));
    tal_append_atom(v, two);
    EXPECT_FALSE(tal_vec_index(v));
    // The items are now 1 2 3 4 2, which grouped accepts, so the write below has an index to drop.
    v = tal_index_attach(std::move(v), index_mark::grouped);
    v = tal_vec_set(std::move(v), 0, &again);
    EXPECT_FALSE(tal_vec_index(v));
}

} // namespace
