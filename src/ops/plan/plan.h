// A plan: steps over tables that are described first, then improved, looked at as text, and run.
//
//     plan p;
//     const ref least = tal_f64(50);
//     int rows = p.filter(p.table(trades), {p.apply(plan_op::gt, p.column("price"), p.constant(least))});
//     int sums = p.group(rows, {{p.column("sym")}}, {{.step = p.column("size"), .total = agg::sum}});
//     int best = p.head(p.sort(sums, {{.step = p.column("size_sum"), .descends = true}}), 10);
//     ref result = p.run(p.improve(best));
//
// Each call answers the number of a step. A column is a name, and means the table that the step above it reads. Steps
// never change: what improves a plan adds others, so whoever holds a step keeps what it said. What is too deep to walk,
// or has more keys than the engine takes, is `refused`, and so is all that would stand on it; to run it is "limit".
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ops/groups/aggregate.h"
#include "ops/groups/partitions.h"
#include "ops/index/nearest.h"
#include "ops/keys/key_column.h"
#include "ops/keys/row_groups.h"
#include "ops/plan/opcodes.h"
#include "vec/dict.h"

// An as-of join has a row for each left one, or only for those that find a right one.
enum class plan_join : uint8_t { inner, left, full, as_of, inner_as_of };

// What a step does with something that it computes of each row.
struct plan_use {
    int step = -1;                        // none where rows are counted
    int64_t name = -1;                    // of the column it becomes; without one it is called after what it is
    int8_t type = 0;                      // and its type, where that can be told
    bool descends = false;                // a key of `sort`; nulls come last then
    std::optional<agg> total = {};        // of `group`; none for its keys
    std::optional<window_word> word = {}; // of `window`; none for its keys and its order
    int64_t k = 1;                        // of `top`, `bot` and a word of `window`
    int other = -1;                       // the other side of `cor`; a join's key in the right table
};
using plan_uses = std::vector<plan_use>;

// For which rows a phrase is asked.
struct phrase_call {
    int64_t count;
    const row_groups* groups = nullptr; // then the rows of each group lie together, and get one item
    const row_set* some = nullptr;      // of the rows, where nobody looks at the values of others
};
// A value that only who describes the plan can work out, from whole columns. An item for each row is a column, anything
// else stands in all of them.
using plan_phrase = std::function<ref(const std::vector<tal_t*>& columns, const phrase_call& at)>;

struct plan_step {
    plan_op op = plan_op::column;
    int tables[2] = {-1, -1};
    plan_uses uses = {}; // arguments, tests, outputs, or keys and then totals
    // A constant, a table, the bounds of `window_join`, or a language's own word where the engine has no loop.
    ref value = {};
    int64_t name = -1; // of a column
    int64_t count = 0; // rows of `head` and `tail`, keys of `group` and `window`
    int64_t from = 0;  // the first one that `head` keeps
    plan_join kind = plan_join::inner;
    const char* called = nullptr; // a word that is none of the table's
    ref (*unary)(tal_t*) = nullptr;
    ref (*binary)(tal_t*, tal_t*) = nullptr;
    int8_t type = 0;                          // that such a word answers
    std::shared_ptr<const row_set> rows = {}; // of a table, when not all of them count
    bool running = false;                     // of `window`: totals up to each row; of `window_join`: what prevails
    std::shared_ptr<const nearest_query> near = {};
    std::shared_ptr<const plan_phrase> phrase = {};
    const void* origin = nullptr; // of a value: what its describer calls it
    bool sees_all = false;        // it stands on a phrase, which may look at all rows
    int depth = 1;

    plan_step copy() const;
};

class plan {
public:
    static constexpr int refused = -1;
    static constexpr int deepest = 500;

    int column(int64_t name);
    int column(std::string_view name) { return column(tal_sym_intern(name)); }
    int row_number();           // in its table
    int constant(tal_t* value); // an atom; for `in`, and for a word that takes it whole, any vector
    int phrase(plan_phrase value, const std::vector<int>& columns);
    int apply(plan_op op, int x, int y = refused, int z = refused);
    // Any function that looks at one item at a time; its name is for those who read the plan. The type, when it is given,
    // is what it answers, whatever the items are.
    int call(const char* name, ref (*word)(tal_t*), int x, int8_t type = 0);
    int call(const char* name, ref (*word)(tal_t*, tal_t*), int x, int whole, int8_t type = 0);

    int table(tal_t* table);
    int table(tal_t* table, const row_set& rows);         // only these
    int filter(int table, const std::vector<int>& tests); // where all of them are true
    int sort(int table, plan_uses keys);
    // By their first row; all rows without keys. Phrases among the totals are worked out in each group.
    int group(int table, plan_uses keys, plan_uses totals);
    int first_rows(int table, plan_uses keys); // of each group
    // Where phrases answer with more or fewer items than there are rows, these are as many as they say. The last ones may
    // be for a sort alone, and are missing then.
    int project(int table, plan_uses columns, int64_t for_sort = 0);
    // The keys agree; of an as-of join the last one is the time. The right keys do not come again.
    int join(plan_join kind, int left, int right, plan_uses keys);
    int antijoin(int left, int right, plan_uses keys); // left rows without a right one
    // Totals of the right rows that have a left row's keys, of which the last one, the time, lies between its bounds. What
    // was in force at the lower one may count too.
    int window_join(int left, int right, plan_uses keys, const ref& low, const ref& high, plan_uses totals,
                    bool prevailing);
    // A column more for each call: a value for each row, from the rows of its partition.
    int window(int table, plan_uses keys, plan_uses order, plan_uses calls, bool running);
    // A row for each group of the index, and in it the group's total for each value of `across`, in a column of its own.
    int pivot(int table, plan_uses index, int across, plan_use total);
    int nearest(int table, nearest_query wanted); // with their distances as `_dist`
    int head(int table, int64_t rows, int64_t from = 0);
    int tail(int table, int64_t rows);

    int improve(int step);
    ref run(int step, const void** wrong = nullptr) const; // `wrong`: the origin of the value that failed
    plan_rows rows(int step, const void** wrong = nullptr) const;
    std::string text(int step) const;

    // Applies a language's own words.
    ref (*caller)(tal_t* word, tal_t* const* args, int64_t n) = nullptr;

    // Whoever describes a value may say what it belongs to, so that a run can tell which one failed.
    void belongs_to(int step, const void* origin) {
        if (step >= 0) steps[size_t(step)].origin = origin;
    }

    int add(plan_step&& step);
    const plan_step& operator[](int step) const { return steps[size_t(step)]; }
    int size() const { return int(steps.size()); }
    bool numbers_rows(int from = 0) const { // a step from there on
        while (from < size() && (*this)[from].op != plan_op::row_number) ++from;
        return from < size();
    }

    // f(step) for all that a step reads.
    template <class F>
    static void each_input(const plan_step& s, F&& f) {
        for (int table : s.tables) {
            if (table >= 0) f(table);
        }
        for (const plan_use& use : s.uses) {
            if (use.step >= 0) f(use.step);
            if (use.other >= 0) f(use.other);
        }
    }
    // By step, how many read it among those that stand below `root`.
    std::vector<int> readers(int root) const;

    // The type of a value computed of this table's rows; 0 where there is none or nobody can tell yet.
    int8_t type(int table, int value) const;
    bool has_column(int table, int64_t name) const; // or may have it
    // The same as a table without rows; absent when a type cannot be told.
    ref columns(int table) const;
    // Whether the right table of a join has this column as a key, which its result does not repeat.
    bool is_right_key(const plan_uses& keys, int64_t name) const;

private:
    static bool is_unfit(const plan_uses& uses);
    int64_t name_of(const plan_step& s, size_t use) const; // of the column that comes of it
    int64_t rows_of(int step) const;                       // roughly

    // They stay where they are.
    class step_list {
    public:
        void push_back(plan_step&& step) {
            if (count++ % block == 0) blocks.emplace_back().reserve(block);
            blocks.back().push_back(std::move(step));
        }
        size_t size() const { return count; }
        plan_step& operator[](size_t i) { return blocks[i / block][i % block]; }
        const plan_step& operator[](size_t i) const { return blocks[i / block][i % block]; }

    private:
        static constexpr size_t block = 1000 / sizeof(plan_step); // as much as comes and goes quickly
        std::vector<std::vector<plan_step>> blocks;
        size_t count = 0;
    };
    step_list steps;
};
