// Without keys all rows are one group, and the folds work on whole blocks. Where conditions leave many rows of a block,
// everything is computed for all of them, and folds pass over the others.
#include <bit>

#include "ops/groups/group_pass.h"

// For folds that cannot pass over a row: leaves out what was computed for those without a mark; n have one.
bool grouping::drop_others(input_block& b, const uint64_t* marks, int64_t n) const {
    if (!open_scratch(b)) return false;
    for (int k = 0; k < plan.input_count; ++k) {
        char* to = &b.scratch[k * block_rows * 8];
        copy_marked(b.items[k], tal_width(plan.inputs[k]), marks, n, to);
        b.items[k] = to;
    }
    return true;
}

outcome grouping::as_one(found_groups* out) {
    must_tell_occupied();
    out->in_order = true;
    if (!out->states.open(plan, 1)) return outcome::oom;
    out->states.clear(0, 1);
    if (plan.step_count == 1 && !scan) { // only their number was asked for
        *out->states.of<int64_t>(0) = rows.count();
        return occupied(out, 1);
    }
    const int64_t first = scan ? scan->first() : 0, extent = scan ? scan->end() - first : rows.extent();
    const uint64_t* const in_force = rows.bitmap();
    const bool take_marks = std::all_of(plan.steps + 1, plan.steps + plan.step_count, [](auto& s) { return s.marked; });
    const bool can_drop =
        std::all_of(plan.inputs, plan.inputs + plan.input_count, [](auto* x) { return can_copy_marked(tal_width(x)); });
    std::vector<fold_states> own(tal_pool_threads());
    std::atomic<outcome> result = outcome::ok;
    const bool ran = parallel_range(extent, [&](uint32_t worker, int64_t start, int64_t end) {
        fold_states& s = own[worker];
        if (!s.capacity()) {
            if (!s.open(plan, 1)) return result.store(outcome::oom, std::memory_order_relaxed);
            s.clear(0, 1);
        }
        input_block b;
        for (int64_t at = first + start; at < first + end; at += step_rows) {
            if (result.load(std::memory_order_relaxed) != outcome::ok) return;
            int64_t n = std::min(step_rows, first + end - at);
            const uint64_t* marks = scan ? scan->test(worker, at, n) : in_force ? in_force + at / 64 : nullptr;
            if (scan && !marks) return result.store(outcome::limit, std::memory_order_relaxed); // finish() tells why
            if (!marks) {
                b.rows = rows.block(at, at + n, b.row_scratch);
            } else {
                int64_t kept = 0;
                for (int64_t w = 0; w < (n + 63) / 64; ++w) kept += std::popcount(marks[w]);
                if (!kept) continue;
                if (kept == n) marks = nullptr;
                if (!marks || !plan.input_count || ((take_marks || can_drop) && kept >= n / 8)) b.rows = {at, n};
                else b.rows = marked_rows(marks, at, n, b.row_scratch), marks = nullptr;
                n = kept;
            }
            if (!read(worker, b) || (marks && !take_marks && !drop_others(b, marks, n)))
                return result.store(outcome::oom, std::memory_order_relaxed);
            if (marks && take_marks) s.total_marked(b.items, b.rows.n, marks, n);
            else s.total(0, b.items, nullptr, 0, n);
        }
    });
    if (result != outcome::ok) return result;
    if (!ran) return outcome::cancel;
    const uint32_t only = 0;
    for (const fold_states& s : own) {
        if (s.capacity()) out->states.merge(s, &only, 1);
    }
    return occupied(out, 1);
}
