// One pass over the rows of a query's groups, for use inside src/ops/groups. How it runs depends on how many groups
// there can be:
//
//   no keys            all rows are one group (one_group.cpp)
//   keys that ascend   each group is a run of rows (run_groups.cpp)
//   few groups         each worker has states of its own, which are merged at the end (few_groups.cpp)
//   many groups        rows are dealt out by their codes first, so that the states of one part fit into the cache
//                      (many_groups.cpp)
//   nearly as many     parts are put in order, and each makes its part of the answer (single_rows.cpp)
//
// For the first and the last row of each group, rows bring along their places among all that are looked at. Where there
// are few groups, they are looked for afterwards, from that end on, which is mostly done soon.
#pragma once

#include <algorithm>
#include <atomic>
#include <span>
#include <vector>

#include "ops/groups/grouping.h"
#include "ops/keys/code_table.h"
#include "runtime/pool.h"

constexpr uint64_t few_groups = 1 << 15;    // states of so many stay in a core's cache
constexpr uint64_t busy_groups = 512;       // below, rows that follow each other would wait for one state
constexpr uint32_t crowded_groups = 32;     // with fewer, rows that follow each other often meet
constexpr int64_t cache_bytes = 768 * 1024; // what one part's states may take

enum class outcome : uint8_t { ok, outside, unordered, oom, cancel, limit };

class first_codes;

class grouping {
public:
    grouping(const key_codes& k, group_order o, const fold_plan& p, const row_set& r, const expression* e, row_scan* s)
        : keys(k), order(o), plan(p), rows(r), program(e), scan(s) {
        keys.each_column([&](const tal_t* column) { ahead.add(column); });
        if (program) program->each_column([&](const tal_t* column) { ahead.add(column); });
        for (int i = 0; i < plan.input_count(); ++i) {
            if (plan.computed[i] < 0) ahead.add(plan.inputs[i]);
        }
        in_pieces = std::ranges::any_of(plan.inputs, is_in_pieces);
        if (!scan && std::ranges::all_of(plan.computed, [](int step) { return step < 0; })) return;
        for (int i = 0; i < plan.input_count(); ++i) { // a column that a step reads is read once for both
            step[i] = plan.computed[i] >= 0 ? plan.computed[i] : program->step_of(plan.inputs[i]);
            if (step[i] >= 0) wanted.push_back(step[i]);
        }
        if (scan) scan->compute_too(wanted);
        else runs = std::vector<expression_run>(tal_pool_threads());
    }

    outcome run(found_groups* out);
    // Whether nearly all rows are groups of their own, and in no order yet.
    bool have_few_rows() const;
    outcome in_order(const answer_maker& make, ref* answer);
    outcome each_code(const code_visitor& f);
    const uint32_t* first_places(const fold_states& states) const {
        return states.of<uint32_t>(plan.find(fold::first, nullptr));
    }

private:
    outcome as_one(found_groups* out);
    outcome by_code(found_groups* out);   // codes are places
    outcome by_counts(found_groups* out); // and nothing but the number of rows is asked for
    outcome by_number(found_groups* out); // a few codes far apart are numbered
    outcome by_table(found_groups* out);  // and so are any others
    template <class Number>
    outcome by_table(found_groups* out, bool numbered); // keeps the state of each row
    outcome by_runs(found_groups* out);
    outcome by_code_in_parts(found_groups* out);
    outcome by_table_in_parts(found_groups* out);
    outcome mark_codes(const code_visitor& f);
    outcome deal_codes(const code_visitor& f);

    bool seem_to_ascend() const;
    struct met_codes {
        int64_t rows = 0, all = 0, in_looks = 0; // the last: as many as there are in each, added up
    };
    const met_codes& look_at_codes() const;
    bool has_few_codes();
    bool stay_near() const;
    bool are_met_soon() const;
    void must_tell_occupied() { plan.counted |= !wants_places || plan.find(fold::first, nullptr) < 0; }
    outcome occupied(found_groups* out, int64_t range, const uint8_t* met = nullptr);
    outcome find_ends(found_groups* out, bool last, uint32_t* found) const;

    // One block of rows with what the folds read of it.
    struct input_block {
        int64_t at; // where it begins in the extent
        row_block rows;
        const uint64_t* marks = nullptr; // the other rows are left out
        const void* items[fold_plan::most_inputs];
        const uint32_t* places = nullptr;
        next_rows next;
        int64_t row_scratch[block_rows];
        uint32_t place_scratch[block_rows];
        buffer<char> scratch;
    };
    bool codes(input_block& b, uint32_t* code) const;

    // States of one worker alone.
    bool open_own(fold_states& s, int64_t groups, bool in_turns = false) const {
        if (s.capacity()) return true;
        if (!s.open(plan, groups, in_turns)) return false;
        s.clear(0, groups);
        return rows.extent() <= block_rows || s.pack();
    }

    bool drop_others(input_block& b, const uint64_t* marks, int64_t n) const;
    bool open_scratch(input_block& b) const {
        if (plan.input_count() && !b.scratch) b.scratch = buffer<char>(plan.input_count() * block_rows * 8);
        return !plan.input_count() || b.scratch;
    }

    void begin(input_block& b, int64_t at, int64_t end) const {
        b.at = at;
        b.rows = rows.block(at, end, b.row_scratch);
    }
    // Where conditions leave many rows of a block, everything is computed for all of them. False when a test failed.
    bool begin_marked(uint32_t worker, input_block& b, int64_t at, int64_t end) {
        const int64_t n = std::min(block_rows, end - at);
        b.marks = scan ? scan->test(worker, at, n) : rows.bitmap() ? rows.bitmap() + at / 64 : nullptr;
        if (!b.marks) return begin(b, at, end), !scan;
        b.at = at;
        b.rows = {at, n};
        const int64_t kept = count_marks(b.marks, n);
        if (kept == n) b.marks = nullptr;
        else if (kept < n / 4) pick_marked(b);
        return true;
    }
    static void pick_marked(input_block& b) {
        b.rows = marked_rows(std::exchange(b.marks, nullptr), b.at, b.rows.n, b.row_scratch);
    }
    bool read(uint32_t worker, input_block& b) {
        expression_run* run = wanted.empty() ? nullptr : scan ? &scan->run(worker) : &runs[worker];
        if (run) {
            if (!run->is_open() && !run->open(*program, wanted.data(), int(wanted.size()))) return false;
            run->begin(b.rows);
        }
        if ((b.rows.rows || in_pieces) && !open_scratch(b)) return false;
        for (int k = 0; k < plan.input_count(); ++k) {
            b.items[k] = run && step[k] >= 0 ? run->items(step[k])
                                             : block_items(plan.inputs[k], b.rows,
                                                           b.scratch ? &b.scratch[k * block_rows * 8] : nullptr);
            if (!b.items[k]) return false;
        }
        if (wants_places) {
            place_rows(b.rows, b.at, b.place_scratch);
            b.places = b.place_scratch;
        }
        return true;
    }

    // Where the rows of a block that begins at `at` are within the extent.
    void place_rows(const row_block& b, int64_t at, uint32_t* place) const {
        const bool marked = (scan || rows.bitmap()) && b.rows;
        for (int64_t i = 0; i < b.n; ++i) place[i] = uint32_t(marked ? b.rows[i] : at + i);
    }

    // work(worker, block) for all blocks that have rows: it reads what it needs of them, and answers whether to go on.
    // With Marks, it can leave out rows itself.
    template <bool Marks = false, class F>
    outcome each_block(F&& work) {
        std::atomic<outcome> result = outcome::ok;
        const int64_t first = scan ? scan->first() : 0, extent = scan ? scan->end() - first : rows.extent();
        bool ran = parallel_range(extent, [&](uint32_t worker, int64_t start, int64_t end) {
            if (result.load(std::memory_order_relaxed) != outcome::ok) return;
            input_block b;
            for (int64_t at = first + start, last = first + end; at < last; at += block_rows) {
                if (!Marks) begin(b, at, last);
                else if (!begin_marked(worker, b, at, last)) return result.store(outcome::limit); // finish() tells why
                if (!b.rows.n) continue; // states are opened for rows only
                const bool goes_on =
                    at + block_rows < last || tal_pool_threads() == 1; // the next task may be another's
                b.next = {};
                if (goes_on && (!b.rows.rows || b.rows.marks)) b.next = {&ahead, b.rows.start + block_rows};
                outcome o = work(worker, b);
                if (o != outcome::ok) return result.store(o, std::memory_order_relaxed);
            }
        });
        return ran ? result.load() : outcome::cancel;
    }

    // Calls f(codes, n) for blocks from all over the rows; answers how many rows that were.
    template <class F>
    int64_t each_sample(int64_t looks, F&& f) const {
        constexpr int64_t some = block_rows / 2;
        int64_t n = rows.extent(), sum = 0;
        looks = std::clamp<int64_t>(n / some, 1, looks); // no row is looked at twice
        for (int64_t k = 0; k < looks; ++k) {
            int64_t scratch[block_rows], at = n / looks * k / 64 * 64;
            uint64_t code[block_rows];
            row_block b = rows.block(at, std::min(n, at + some), scratch);
            if (keys.codes(b, code)) f(code, b.n), sum += b.n;
        }
        return sum;
    }

    template <class Code>
    struct dealt;
    struct by_size;
    struct part_groups;
    int64_t expected_groups() const;
    int64_t surely_groups() const;
    int64_t extent_at_once(int64_t code_bytes, int64_t bytes_of_states) const;
    template <class Code, class Find>
    outcome deal(dealt<Code>* out, int64_t from, int64_t to, const Find& find, int64_t most = INT64_MAX,
                 first_codes* listed = nullptr);
    template <class Part>
    auto parts_by(Part part_of) const;
    template <class F>
    static outcome each_part(int64_t parts, F&& f);
    by_size choose_borders(int64_t parts, buffer<uint16_t>& part) const;
    bool are_spread(const by_size& part_of, int64_t parts) const;
    int64_t least_bytes(const ref& empty) const;
    class ordered_rows;
    template <class Part>
    outcome by_table_in_parts(found_groups* out, int64_t parts, int64_t groups, Part&& part_of, int64_t most);
    static bool sort_codes(const code_table& table, uint64_t* code, uint32_t* place);

    const key_codes& keys;
    const group_order order;
    fold_plan plan; // with what the chosen way needs to know beside
    const row_set& rows;
    const expression* program;
    row_scan* scan;                   // where conditions are still to be tested on the rows
    bool wants_places = false;        // the folds look at row numbers
    bool in_pieces;                   // some column that is folded lies in pieces (ops/rows/pieces.h)
    int step[fold_plan::most_inputs]; // of `program`, which makes input i; -1 for a column that is read as it is
    std::vector<int> wanted;          // all the steps in there, which `program` has to work out for a block
    std::vector<expression_run> runs;
    read_ahead ahead;
    int64_t likely = 0; // groups, where few were met
    mutable met_codes looked;
};
