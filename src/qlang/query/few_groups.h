// Groups of few rows: each row is compared with the first one of each group, and then one group after the other is asked,
// which is done before the engine would have begun.
#pragma once

#include "qlang/query/few_phrases.h"
#include "qlang/query/scope.h"

class few_groups {
public:
    static constexpr int64_t most = 64; // rows
    using rows_of_group = std::span<const int64_t>;

    // False for keys that are no plain columns of so many rows. With `keys` the groups ascend, and it receives theirs.
    bool open(std::span<const ref> by, int64_t rows, std::span<ref> keys = {});

    // A vector of the atoms that f(rows) answers, one for each group, or a list of vectors. Absent where they are no plain ones
    // of one type.
    template <class F>
    ref by_group(F&& f) const {
        ref made;
        for (int64_t g = 0; g < count; ++g)
            if (!add(&made, g, f(rows(g)))) return {};
        return made;
    }
    // The same with an item for each row, in the rows' order: f answers an atom for all rows of a group, or one for each.
    template <class F>
    ref by_row(F&& f) const {
        ref made;
        for (int64_t g = 0; g < count; ++g)
            if (!spread(&made, rows(g), f(rows(g)))) return {};
        return made;
    }

private:
    rows_of_group rows(int64_t g) const { return {row + start[g], row + start[g + 1]}; }
    bool add(ref* made, int64_t g, const val& answer) const;
    bool spread(ref* made, rows_of_group to, const val& answer) const;

    int64_t n = 0, count = 0;
    int64_t first[most];     // by group: its first row
    uint8_t group[most];     // by row
    int64_t start[most + 1]; // by group, in `row`
    int64_t row[most];       // group after group
};

// What a word says of the items of each group. The vector that it sees serves for the next group again.
class word_of_groups {
public:
    word_of_groups(tal_t* word, ref items) : word(word), items(std::move(items)) {}
    val operator()(few_groups::rows_of_group rows);

private:
    tal_t* word;
    const ref items;
    ref part;
};

// What a query's phrases come to in such groups: an item for each group and, with `keys`, what those are; or an item for each
// row. False where that is the engine's or the evaluator's work.
struct few_phrases_by {
    const few_phrases& phrases;
    int keys, columns, end; // the places of those by which the rows are grouped, and of the others
    few_names& names;
    int64_t rows;
};
bool q_by_few(const few_phrases_by& query, std::span<ref> keys, std::span<ref> values);
struct few_rows_in_force {
    q_table_scope& columns;
    const q_source& source;
    int64_t count;
};
bool q_by_few(std::span<const ref> phrases, std::span<const ref> by, const few_rows_in_force& rows, std::span<ref> keys,
              std::span<ref> values);
