/*
 * Groups rows whose key codes already ascend, without a table. A look at samples tells whether
 * that is likely, and the grouping then passes over the rows twice: first to check the order and
 * count the runs, then to fold rows into states whose places are known from the counts. Tasks
 * share no state while they fold; a group that crosses from one task into another is joined
 * afterwards in one thread.
 */
#include "ops/groups/group_pass.h"

bool grouping::seem_to_ascend() const {
    uint64_t last = 0;
    bool so = true;
    each_sample(16, [&](const uint64_t* code, int64_t n) {
        if (!n) return;
        // A sample has to ascend in itself and begin no lower than the one before ended. This is
        // only a guess about the rows between, which by_runs checks in full.
        so &= code[0] >= last && std::is_sorted(code, code + n);
        last = code[n - 1];
    });
    return so;
}

// Codes that never descend: every group is a run of rows, and no table has to find it. Each task puts its runs
// into states of its own; a group that goes on from one task into the next is joined at the end.
outcome grouping::by_runs(found_groups* out) {
    // Until the first pass has seen every row in order, nothing is written to out, so after
    // outside or unordered it is as it was.
    const int64_t extent = rows.extent(), tasks = (extent + tal_task_items - 1) / tal_task_items;
    struct stretch {
        int64_t runs = 0, place = 0; // the first of its groups, once those that go on are joined
        uint64_t first = 0, last = 0;
    };
    std::vector<stretch> stretches(static_cast<size_t>(tasks));
    std::atomic<outcome> result = outcome::ok;
    auto each_task = [&](auto&& f) {
        return parallel_each(tasks, [&](uint32_t worker, int64_t t) {
            // After one task has failed, those that have not begun do nothing.
            if (result.load(std::memory_order_relaxed) != outcome::ok) return;
            const outcome o =
                f(worker, stretches[size_t(t)], t * tal_task_items, std::min(extent, (t + 1) * tal_task_items));
            if (o != outcome::ok) result.store(o, std::memory_order_relaxed);
        });
    };
    bool ran = each_task([&](uint32_t, stretch& s, int64_t at, int64_t end) {
        int64_t scratch[block_rows];
        uint64_t code[block_rows];
        for (; at < end; at += block_rows) {
            const row_block b = rows.block(at, end, scratch);
            if (!keys.codes(b, code)) return outcome::outside;
            if (!b.n) continue;
            if (!s.runs) s.first = code[0];
            else if (code[0] < s.last) return outcome::unordered;
            // The first row begins a run unless it goes on from the block before. The blocks 3 3 5
            // and 5 7 count 2 and 1, three runs in all.
            int64_t changes = !s.runs || code[0] != s.last, descents = 0;
            for (int64_t i = 1; i < b.n; ++i) {
                changes += code[i] != code[i - 1];
                descents += code[i] < code[i - 1];
            }
            if (descents) return outcome::unordered;
            s.runs += changes;
            s.last = code[b.n - 1];
        }
        return outcome::ok;
    });
    if (!ran) return outcome::cancel;
    if (result != outcome::ok) return result;

    int64_t runs = 0, joined = 0;
    const stretch* before = nullptr;
    std::vector<int64_t> goes_on; // runs that belong to the group of the run before
    for (stretch& s : stretches) {
        s.place = runs;
        // A task without rows is passed over, so that the next one is compared with the last that
        // had some.
        if (!s.runs) continue;
        if (before && s.first < before->last) return outcome::unordered;
        if (before && s.first == before->last) goes_on.push_back(runs);
        runs += s.runs;
        before = &s;
    }
    // Groups and states are numbered with 32 bits.
    if (runs >= int64_t(UINT32_MAX)) return outcome::limit;
    out->code = buffer<uint64_t>(runs);
    out->state = buffer<uint32_t>(runs);
    if (!out->code || !out->state || !out->states.open(plan, runs)) return outcome::oom;
    ran = each_task([&](uint32_t worker, stretch& s, int64_t at, int64_t end) {
        input_block b;
        uint64_t code[block_rows];
        uint32_t group[block_rows];
        // With the run one too low and a last code that cannot equal the first, the first row
        // always steps to s.place.
        int64_t run = s.place - 1;
        uint64_t last = ~s.first;
        // Each task clears just its own stretch of states, which no other task touches.
        out->states.clear(s.place, s.place + s.runs);
        for (; at < end; at += block_rows) {
            begin(b, at, end);
            if (!read(worker, b)) return outcome::oom;
            keys.codes(b.rows, code);
            for (int64_t i = 0; i < b.rows.n; ++i) { // without a branch, which nobody could foretell
                run += code[i] != last;
                // Written for every row, but rows of one run write the same code to the same
                // place.
                out->code[run] = last = code[i];
                group[i] = uint32_t(run);
            }
            if (fold_states::in_long_runs(group, b.rows.n)) out->states.update_runs(group, b.items, b.places, b.rows.n);
            else out->states.update(group, b.items, b.places, b.rows.n);
        }
        return outcome::ok;
    });
    if (!ran) return outcome::cancel;
    if (result != outcome::ok) return result;
    for (int64_t r = 0; r < runs; ++r) {
        if (joined < int64_t(goes_on.size()) && goes_on[size_t(joined)] == r) {
            // With the runs 3 5 in one task and 5 7 in the next, run 2 is joined to state 1, and
            // run 3 becomes group 2. A group that spans several tasks is joined to its first run
            // each time, in the order of the rows.
            out->states.join(out->state[r - joined - 1], uint32_t(r));
            ++joined;
            continue;
        }
        out->state[r - joined] = uint32_t(r);
        // Entries only move down or stay, so no code is overwritten before it is read.
        out->code[r - joined] = out->code[r];
    }
    out->count = runs - joined;
    out->in_runs = true;
    // In ascending codes the groups also appear in the order of their first rows, so that order is
    // always met; the order of keys needs codes that keep it.
    out->in_order = keys.ordered() || order == group_order::rows;
    return outcome::ok;
}
