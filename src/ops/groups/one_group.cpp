// Without keys all rows are one group, and the folds work on whole blocks. Where conditions leave many rows of a block,
// everything is computed for all of them, and folds pass over the others.
#include "ops/groups/group_pass.h"

// For folds that cannot pass over a row: leaves out what was computed for those without a mark; n have one.
bool grouping::drop_others(input_block& b, const uint64_t* marks, int64_t n) const {
    if (!open_scratch(b)) return false;
    for (int k = 0; k < plan.input_count(); ++k) {
        char* to = &b.scratch[k * block_rows * 8];
        copy_marked(b.items[k], tal_width(plan.inputs[k]), marks, n, to);
        b.items[k] = to;
    }
    return true;
}

namespace {

// What one thread adds up.
class block_totals {
public:
    static bool admits(const fold_plan& plan) {
        return std::all_of(plan.steps.begin() + 1, plan.steps.end(), [](auto& s) { return s.blocks.add; });
    }
    bool open(const fold_plan& p) {
        plan = &p;
        if (!states.open(p, 1)) return false;
        states.clear(0, 1);
        int64_t bytes = 0;
        for (int k = 0; k < p.step_count(); ++k) bytes += room(k);
        return bool(wide = buffer<char>::zeroed(bytes));
    }
    // Of so many rows the n that have a mark, or all.
    void add(const void* const* items, int64_t rows, const uint64_t* marks, int64_t n) {
        *states.of<int64_t>(0) += n;
        each([&](int k, void* s) { plan->steps[k].blocks.add(s, items[plan->steps[k].input], rows, marks); });
    }
    void finish() {
        each([&](int k, void* s) { plan->steps[k].blocks.finish(states.of<char>(k), s); });
    }

    fold_states states;

private:
    int64_t room(int k) const { return (plan->steps[k].blocks.width + 63) / 64 * 64; }
    template <class F>
    void each(F&& f) {
        char* at = wide.get();
        for (int k = 1; k < plan->step_count(); at += room(k++)) f(k, at);
    }
    const fold_plan* plan = nullptr;
    buffer<char> wide;
};

} // namespace

outcome grouping::as_one(found_groups* out) {
    must_tell_occupied();
    out->in_order = true;
    if (!out->states.open(plan, 1)) return outcome::oom;
    out->states.clear(0, 1);
    if (plan.step_count() == 1 && !scan) { // only their number was asked for
        *out->states.of<int64_t>(0) = rows.count();
        return occupied(out, 1);
    }
    const int64_t first = scan ? scan->first() : 0, extent = scan ? scan->end() - first : rows.extent();
    const uint64_t* const in_force = rows.bitmap();
    const bool in_blocks = block_totals::admits(plan);
    const bool can_drop = std::ranges::all_of(plan.inputs, [](auto* x) { return can_copy_marked(tal_width(x)); });
    const int64_t at_once = scan             ? scan->rows_at_once()
                            : wanted.empty() ? block_rows
                                             : program->rows_at_once(wanted, extent);
    std::vector<block_totals> own(tal_pool_threads());
    std::atomic<outcome> result = outcome::ok;
    const bool ran = parallel_range(extent, [&](uint32_t worker, int64_t start, int64_t end) {
        block_totals& mine = own[worker];
        if (!mine.states.capacity() && !mine.open(plan)) return result.store(outcome::oom, std::memory_order_relaxed);
        input_block b;
        const auto add = [&](const row_block& some, const uint64_t* marks, int64_t n) { // all of them, or those marked
            b.rows = some;
            if (!read(worker, b) || (marks && !in_blocks && !drop_others(b, marks, n)))
                return result.store(outcome::oom, std::memory_order_relaxed);
            if (in_blocks) mine.add(b.items, some.n, marks, n);
            else mine.states.total(0, b.items, nullptr, 0, n);
        };
        int64_t waiting = 0; // rows that were few in their blocks
        const auto add_waiting = [&] {
            const int64_t n = std::exchange(waiting, 0);
            if (n) add({0, n, b.row_scratch}, nullptr, n);
        };
        for (int64_t at = first + start; at < first + end; at += at_once) {
            if (result.load(std::memory_order_relaxed) != outcome::ok) return;
            const int64_t n = std::min(at_once, first + end - at);
            const uint64_t* marks = scan ? scan->test(worker, at, n) : in_force ? in_force + at / 64 : nullptr;
            if (scan && !marks) return result.store(outcome::limit, std::memory_order_relaxed); // finish() tells why
            const int64_t marked = marks ? count_marks(marks, n) : 0;
            if (!marks) {
                add(rows.block(at, at + n, b.row_scratch), nullptr, n);
            } else if (marked == n) {
                add({at, n}, nullptr, n);
            } else if (plan.input_count() && (marked < n / 8 || !(in_blocks || can_drop))) {
                if (waiting > block_rows - at_once) add_waiting(); // whole words of marks need room, also at the end
                waiting += marked_rows(marks, at, n, b.row_scratch + waiting).n;
            } else if (marked) {
                add({at, n}, marks, marked);
            }
        }
        add_waiting();
    });
    if (result != outcome::ok) return result;
    if (!ran) return outcome::cancel;
    const uint32_t only = 0;
    for (block_totals& s : own) {
        if (!s.states.capacity()) continue;
        if (in_blocks) s.finish();
        out->states.merge(s.states, &only, 1);
    }
    return occupied(out, 1);
}
