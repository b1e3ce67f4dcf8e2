// Aggregates by group: one value for each group of rows that agree in their keys.
#pragma once

#include <map>
#include <optional>

#include "ops/index/row_scan.h"

inline constexpr int aggregate_limit = 16;

enum class agg : uint8_t {
    count,
    sum,
    prd,
    avg,
    min,
    max,
    first,
    last,
    last_row,
    first_row,
    med,
    dev,
    var,
    sdev,
    svar,
    cor,
    cov,
    scov,
    distinct,
    top,
    bot,
    beside_least, // what another column has where this one has its least value. Only for many groups
    beside_greatest,
};

inline bool takes_pairs(agg op) { return op == agg::cor || op == agg::cov || op == agg::scov; }
inline bool chooses_row(agg op) { return op == agg::beside_least || op == agg::beside_greatest; }

struct aggregate {
    agg op;
    tal_t* column;          // borrowed; none for `count`, and for the numbers of the last and the first row
    int64_t k = 1;          // how many values `top` and `bot` keep; they answer a vector for each group
    tal_t* other = nullptr; // borrowed: the other side where `takes_pairs`, and what is wanted where `chooses_row`
    // Where a step of an expression computes the items, it is this one, and the column a vector without items that
    // says how they are.
    int step = expression::refused;
    // Where steps multiply whole numbers, moments follow from sums, and the rows of a group need not come together.
    struct product {
        tal_t* items = nullptr; // borrowed, as the column of a step
        int step = expression::refused;
    };
    product squares{}, other_squares{}, products{};
    bool long_sums = false; // longs hold the sums of these
    product pairs{};        // in place of them, both numbers as one item (groups/folds.h)
    bool adds_products() const { return squares.items || pairs.items; }
    // `top` with nulls as the least values, which `keeps_two` at most; where it repeats, it begins again in groups that have
    // fewer. Only for many groups.
    bool keeps_two = false, repeats = false;
};

// Adds such steps for deviations, correlations and the like, if it can: `kept` has to live as long as the aggregate. How
// far the items of a column are from 0 is looked up once; columns that are known have to live as well.
using known_distances = std::map<const tal_t*, std::optional<double>>;
void add_products(expression* program, int64_t rows, aggregate* wanted, std::vector<ref>* kept,
                  known_distances* distances);

// What becomes of a group that has nothing but nulls. The words answer an infinity or 1, a report has a null there. Among
// the distinct values a null is one, for both.
enum class null_rule : uint8_t { word, report };

enum class group_order : uint8_t {
    keys, // ascending
    rows, // as their first rows come
    any,
};

// Whether `aggregate_by` computes it: with the same bits as the word of that name over each group's rows.
bool aggregate_admits(const aggregate& wanted, null_rule nulls = null_rule::word);

// Whether it is made of what each row adds, so that rows need to be seen only once, in any order.
bool adds_up(const aggregate& wanted);

// The type of its results for a column of that type; 0 where that takes a closer look.
int8_t aggregate_type(agg op, int8_t column);

// A list of columns, the keys' first, then one for each aggregate. Without keys all rows are one group. Nothing when a key
// or an aggregate is not admitted. For aggregates that only add up, the rows may be those that a `scan` finds on the way:
// `rows` are then those that it looks at, and `computed` is its expression.
std::optional<ref> aggregate_by(tal_t* const* keys, int key_count, const aggregate* wanted, int count,
                                const row_set& rows, null_rule nulls = null_rule::word,
                                const expression* computed = nullptr, group_order order = group_order::keys,
                                row_scan* scan = nullptr);
