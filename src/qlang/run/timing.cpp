/*
 * Runs an expression or a function call and reports the milliseconds it took and the bytes it left
 * in use. Both ways go through one helper, which passes on the failure of the work.
 */
#include "qlang/run/timing.h"

#include "mem/heap.h"
#include "qlang/run/call.h"
#include "runtime/os.h"
#include "vec/vec.h"

namespace {

// Says what `work` took, and why it failed.
template <class Work>
failure measure(q_timing* out, Work&& work) {
    // Memory is looked at outside the two clock readings, so that this is not counted.
    tal_mem_stats_t before, after;
    tal_mem_stats(&before);
    const int64_t start = tal_monotonic_ns();
    failure problem = work();
    const int64_t end = tal_monotonic_ns();
    tal_mem_stats(&after);
    out->ms = (end - start) / 1'000'000;
    // This is the growth that remains at the end, not the peak; work that frees more than it takes
    // gives 0.
    out->bytes = std::max<int64_t>(0, after.bytes_in_use - before.bytes_in_use);
    return problem;
}

} // namespace

failure q_sys_time_expr(std::string_view text, int64_t repeats, q_timing* out) {
    ref tree = q_parse(text);
    if (tree.failed()) return tree;
    // As a loop of q's the expression is prepared once, however often it runs.
    ref word = tal_sym(tal_sym_intern("do")), count = tal_i64(repeats), loop = tal_list_of(word, count, tree);
    if (loop.failed()) return loop;
    const q_hidden_locals top_level;
    const int64_t scope = q_env_scope(0);
    failure problem = measure(out, [&] { return q_eval(loop); });
    // The former scope is set again after a failure too.
    q_env_scope(scope);
    return problem;
}

ref q_sys_ts_apply(tal_t* f, tal_t* arguments) {
    q_timing timing;
    ref answer;
    failure problem = measure(&timing, [&] {
        answer = q_apply_list(f, arguments);
        return answer.share();
    });
    if (problem) return problem;
    const int64_t both[] = {timing.ms, timing.bytes};
    return tal_list_of(tal_vec_from_raw(TAL_I64, both, 2), std::move(answer));
}
