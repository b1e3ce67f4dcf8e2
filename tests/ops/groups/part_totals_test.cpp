// Totals of parts, merged, against those of all rows.
#include "ops/groups/part_totals.h"

#include <gtest/gtest.h>

#include <cmath>

#include "../columns.h"
#include "ops/rows/equal.h"

namespace {

// The parts have 1, 149, 0, 1, 249 and 200 rows: single rows, an empty part and longer ones of
// unequal length.
constexpr int64_t n = 600, cuts[] = {0, 1, 150, 150, 151, 400, n};

// Averages may differ in their last bits.
bool alike(const ref& a, const ref& b) {
    // Everything but two float columns of equal length must match exactly. For those the
    // difference may be 1e-12 of the expected number, and NaN must stand against NaN.
    if (a->type != TAL_F64 || b->type != TAL_F64 || a->len != b->len) return atom_eq(a, b);
    for (int64_t i = 0; i < a->len; ++i) {
        const double x = tal_data<double>(a)[i], y = tal_data<double>(b)[i];
        if (std::isnan(x) != std::isnan(y) || std::abs(x - y) > 1e-12 * std::abs(x)) return false;
    }
    return true;
}

TEST(part_totals, are_those_of_all_rows) {
    constexpr agg ops[] = {agg::count, agg::sum, agg::avg, agg::min, agg::max, agg::first, agg::last};
    std::mt19937_64 random(5);
    const ref codes = random_column(TAL_SYM, n, 9, random), flags = random_column(TAL_B8, n, 4, random);
    int merges = 0;
    for (const int8_t type : column_types) {
        const ref x = random_column(type, n, 50, random);
        for (const int key_count : {0, 1, 2}) {
            for (const agg op : ops) {
                if (is_refused(op, type)) continue;
                tal_t* keys[] = {codes, flags};
                const aggregate total{op, x};
                bool done;
                totals_by_key whole, merged;
                // Two separate outcomes: a returned failure breaks the test, while done tells
                // whether totals were found this way at all.
                ASSERT_FALSE(
                    find_totals({keys, size_t(key_count)}, {&total, 1}, row_set::all(n), nullptr, &done, &whole));
                part_totals parts({op});
                for (size_t i = 1; done && i < std::size(cuts); ++i) {
                    const int64_t from = cuts[i - 1], rows = cuts[i] - from;
                    if (rows == 0) continue;
                    const ref a = tal_vec_slice(codes, from, rows), b = tal_vec_slice(flags, from, rows),
                              items = tal_vec_slice(x, from, rows);
                    tal_t* part_keys[] = {a, b};
                    std::vector<aggregate> asked;
                    // A part is asked for what part_totals lists, not for op itself, so that the
                    // merge has what it needs.
                    for (auto [total, what] : parts.asks) asked.push_back({what, items});
                    totals_by_key part;
                    ASSERT_FALSE(
                        find_totals({part_keys, size_t(key_count)}, asked, row_set::all(rows), nullptr, &done, &part));
                    // A part is handed over only if its totals were found. Once either step says
                    // no, the loop stops and this combination is left out.
                    done = done && parts.add(std::move(part));
                }
                if (!done) continue;
                ASSERT_FALSE(parts.merge(&done, &merged));
                ASSERT_TRUE(done);
                ++merges;
                EXPECT_TRUE(alike(merged.values[0], whole.values[0]))
                    << int(type) << ' ' << int(op) << ' ' << key_count;
                // The groups must also come in the same order as in the undivided answer.
                for (int k = 0; k < key_count; ++k) EXPECT_TRUE(alike(merged.keys[k], whole.keys[k]));
            }
        }
    }
    // Combinations that are not done are skipped silently, so this makes sure that enough of them
    // were really compared.
    EXPECT_GT(merges, 250);
}

} // namespace
