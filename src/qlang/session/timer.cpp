// The timer behind `.z.ts`.
#include "qlang/session/commands.h"
#include "qlang/session/dot_z.h"
#include "runtime/loop.h"

namespace {

// -1 and 0 stand for no timer. The two change together, at the end of q_sys_set_timer.
int64_t timer_id = -1, interval = 0;

} // namespace

int64_t q_sys_timer_ms() { return interval; }

failure q_sys_set_timer(int64_t ms) {
    if (ms < 0 || ms > INT32_MAX) return q_err(Q_ERR_DOMAIN);
    tal_poll_t* loop = tal_runtime_get_poll();
    if (!loop && ms) return q_err(Q_ERR_IO);
    if (!loop) return {};
    ref tick;
    if (ms && (tick = q_dotz_timer_thunk()).failed()) return tick;
    // An id of -1 may get here too, when no timer was running before.
    loop->timers.remove(timer_id);
    timer_id = ms ? loop->timers.add(ms, 0, std::move(tick)) : -1;
    interval = ms;
    return {};
}
