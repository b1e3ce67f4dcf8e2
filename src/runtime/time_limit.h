// How long something that others ask for may take. When the time is over it is interrupted up to the end of the limit's
// life: code within it that takes care of interrupts, or goes on after errors, is stopped again. For the main thread.
#pragma once

#include <cstdint>

#include "runtime/interrupt.h"

class tal_time_limit {
public:
    explicit tal_time_limit(int64_t ms) : sets(ms > 0 && !running) { // within another one, that one counts
        if (sets) start(ms);
    }
    ~tal_time_limit() {
        if (sets) stop();
    }
    tal_time_limit(const tal_time_limit&) = delete;
    bool is_over() const { return sets && tal_interrupt_flag == TAL_INTERRUPT_CLOCK; }

private:
    friend class tal_time_out;
    static void start(int64_t ms);
    static void stop();
    static inline bool running = false;
    const bool sets;
};

// For what nobody hurries, within something that has a limit or was interrupted: a prompt, or tidying up. Both go on
// afterwards.
class tal_time_out {
public:
    tal_time_out();
    ~tal_time_out();
    tal_time_out(const tal_time_out&) = delete;

private:
    int64_t left = 0; // ms
    tal_interrupt_cause cause;
};
