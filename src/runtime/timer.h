// Functions that are called after a time, once or again and again. The event loop asks when the
// next one is due, and fires what is due at the end of each of its turns.
#pragma once

#include <map>

#include "mem/error.h"

int64_t tal_time_now_ms(); // monotonic

class tal_timers_t {
public:
    // Answers the timer's id. `repeats` is how often it fires, 0 for ever. The first time is after one interval.
    int64_t add(int64_t interval_ms, int64_t repeats, ref function);
    bool remove(int64_t id); // also from within the timer's own function

    int64_t next_deadline_ms() const; // the largest number without timers
    bool any_will_end() const;        // fires only so many times

    // Calls each timer that is due once, in order; one that fell behind is due again at once, so the
    // loop serves everything else between its missed ticks.
    void fire_expired();

private:
    struct key {
        int64_t due, id;
        auto operator<=>(const key&) const = default;
    };
    struct timer {
        int64_t interval, repeats;
        ref function;
    };
    std::map<key, timer> timers;
    int64_t next_id = 0;
    int64_t firing = -1; // taken out of the map while its function runs; -1 again when it removed itself
};

// Calls a timer's function with the time in milliseconds, and says so when it fails; whoever knows how
// to apply functions sets it.
void tal_timers_set_call(void (*call)(int64_t id, tal_t* function, tal_t* now));
