// The timer behind `.z.ts`, and what expressions cost.
#include "qlang/ops/trap.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/commands.h"
#include "qlang/session/dot_z.h"
#include "runtime/loop.h"
#include "runtime/os.h"

namespace {

int64_t timer_id = -1, interval = 0;

// Says what `work` took, and why it failed.
template <class Work>
failure measure(q_timing* out, Work&& work) {
    tal_mem_stats_t before, after;
    tal_mem_stats(&before);
    const int64_t start = tal_monotonic_ns();
    failure problem = work();
    const int64_t end = tal_monotonic_ns();
    tal_mem_stats(&after);
    // 1,999,999 ns count as 1 ms, and work that frees more than it allocates counts as 0 bytes.
    // What it allocated and released again on the way does not show.
    out->ms = (end - start) / 1'000'000;
    out->bytes = std::max<int64_t>(0, after.bytes_in_use - before.bytes_in_use);
    return problem;
}

} // namespace

int64_t q_sys_timer_ms() { return interval; }

failure q_sys_set_timer(int64_t ms) {
    if (ms < 0 || ms > INT32_MAX) return q_err(Q_ERR_DOMAIN);
    tal_poll_t* loop = tal_runtime_get_poll();
    // Without a loop nothing can tick: switching off succeeds quietly, while any interval above 0
    // is an error.
    if (!loop && ms) return q_err(Q_ERR_IO);
    if (!loop) return {};
    ref tick;
    if (ms && (tick = q_dotz_timer_thunk()).failed()) return tick;
    // Comes after the thunk is made, so a failure above leaves the old timer running.
    loop->timers.remove(timer_id);
    timer_id = ms ? loop->timers.add(ms, 0, std::move(tick)) : -1;
    interval = ms;
    return {};
}

failure q_sys_time_expr(std::string_view text, int64_t repeats, q_timing* out) {
    ref tree = q_parse(text);
    if (tree.failed()) return tree;
    // As a loop of q's the expression is prepared once, however often it runs.
    ref word = tal_sym(tal_sym_intern("do")), count = tal_i64(repeats), loop = tal_list_of(word, count, tree);
    if (loop.failed()) return loop;
    const q_hidden_locals top_level;
    // The expression runs in scope 0. The caller's scope is put back before the problem is
    // returned, so a failed evaluation restores it too.
    const int64_t scope = q_env_scope(0);
    failure problem = measure(out, [&] { return q_eval(loop); });
    q_env_scope(scope);
    return problem;
}

ref q_sys_ts_apply(tal_t* f, tal_t* arguments) {
    q_timing timing;
    ref answer;
    failure problem = measure(&timing, [&] {
        tal_t* both[] = {f, arguments};
        answer = q_eval_dot(both, 2);
        // Hands measure a second reference, so that it can report a failure while answer stays
        // here for the result.
        return answer.share();
    });
    if (problem) return problem;
    const int64_t both[] = {timing.ms, timing.bytes};
    return tal_list_of(tal_vec_from_raw(TAL_I64, both, 2), std::move(answer));
}
