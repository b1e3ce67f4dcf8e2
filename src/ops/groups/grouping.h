// Finds the groups of rows that agree in their keys, and folds the rows into a state for each group.
#pragma once

#include <functional>
#include <vector>

#include "ops/groups/folds.h"
#include "ops/index/row_scan.h"
#include "ops/keys/key_codes.h"
#include "ops/keys/row_groups.h"

struct found_groups {
    int64_t count = 0;
    buffer<uint64_t> code;  // by group: its key
    buffer<uint32_t> state; // and where its state is
    fold_states states;
    stretch_counts stretches; // by code
    // Where the plan asks for it and it was known on the way: the state of each row among those of the thread that looked at
    // it, as ints, or shorts without a sign; by block of rows that thread; and by thread what its states have become.
    ref state_of_row;
    buffer<uint16_t> thread_of_block;
    std::vector<std::vector<uint32_t>> state_of_own;
    bool in_order = false; // in the one that was asked for
    bool in_runs = false;  // the rows of each group follow each other, in the order of the groups

    std::vector<ref> values; // by key, where codes are hashes: what it is in each group

    ref key(const key_codes& keys, int k) const {
        return values.empty() ? keys.decode(k, code.get(), count) : values[size_t(k)].share();
    }
    int64_t rows(int64_t group) const { return states.of<int64_t>(0)[state[group]]; }
};

// Of many rows each thread copies so much at a time, or all together as much as there are states. Less in tests.
extern int64_t bytes_dealt_by_thread;

// TAL_ERR_TYPE stands for what another way has to do. A `scan` tests the rows on the way, unless the plan asks for places.
tal_err_t find_groups(key_codes& keys, int key_count, group_order order, const fold_plan& plan, const row_set& rows,
                      const expression* computed, found_groups* out, row_scan* scan = nullptr);

// A list of columns for some of the groups, plain vectors that are as long as there are groups. On any thread.
using answer_maker = std::function<ref(const found_groups& some)>;
// Where nearly all rows are groups of their own, the answer is as large as the table, and states of all groups beside it
// would be too much: so it is made part after part, by ascending keys. Null where another way is better.
extern int64_t rows_answered_in_parts; // from so many on, as time counts more than memory below; fewer in tests
ref answer_in_parts(const key_codes& keys, const fold_plan& plan, const row_set& rows, const expression* computed,
                    const answer_maker& make);

// All different codes of the rows, each of them once, in no order: f(codes, n) gets up to block_rows of them, on any thread.
using code_visitor = std::function<void(const uint64_t* codes, int64_t n)>;
tal_err_t each_code(const key_codes& keys, const row_set& rows, const code_visitor& f);
