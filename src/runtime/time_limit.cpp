#include "runtime/time_limit.h"

#include <algorithm>
#include <csignal>
#include <ctime>
#include <unistd.h>
#include <utility>

#include "runtime/pool.h"

namespace {

timer_t clock_of_process() {
    static const timer_t timer = [] {
        struct sigaction action {};
        action.sa_handler = [](int) { tal_interrupt(TAL_INTERRUPT_CLOCK), tal_cancel(); };
        sigaction(SIGALRM, &action, nullptr);
        sigevent to_us{};
        to_us.sigev_notify = SIGEV_THREAD_ID; // so that it also ends a call of the system in which we wait
        to_us.sigev_signo = SIGALRM;
        to_us._sigev_un._tid = gettid();
        timer_t made{};
        timer_create(CLOCK_MONOTONIC, &to_us, &made);
        return made;
    }();
    return timer;
}

// 0 stops it. Answers what was left.
int64_t set_clock(int64_t ms) {
    // Should the signal come just before the call that waits. Many wait for 100 ms, and then look; a signal starts that
    // anew, so it comes less often.
    constexpr timespec again{0, 400'000'000};
    const itimerspec wanted{ms ? again : timespec{}, {ms / 1000, ms % 1000 * 1'000'000}};
    itimerspec before{};
    timer_settime(clock_of_process(), 0, &wanted, &before);
    return before.it_value.tv_sec * 1000 + before.it_value.tv_nsec / 1'000'000;
}

} // namespace

void tal_time_limit::start(int64_t ms) {
    running = true;
    set_clock(ms);
}

void tal_time_limit::stop() {
    set_clock(0);
    running = false;
    tal_interrupt_clear(TAL_INTERRUPT_CLOCK);
}

tal_time_out::tal_time_out() {
    if (std::exchange(tal_time_limit::running, false)) left = std::max<int64_t>(1, set_clock(0));
    cause = tal_interrupt_take();
}
tal_time_out::~tal_time_out() {
    if (left) tal_time_limit::start(left);
    tal_interrupt(cause);
}
