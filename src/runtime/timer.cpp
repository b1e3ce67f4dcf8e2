/*
 * Keeps timers in a map ordered by due time and then id, so the first entry gives the next
 * deadline and equal times fire in the order they were added. A timer is taken out of the map
 * while its function runs, and goes back under a new key unless it is used up or removed itself.
 */
#include "runtime/timer.h"

#include <algorithm>
#include <new>
#include <vector>

#include "runtime/os.h"
#include "vec/atom.h"

namespace {
void (*call_function)(int64_t id, tal_t* function, tal_t* now) = nullptr;
}

int64_t tal_time_now_ms() { return tal_monotonic_ns() / 1'000'000; }

void tal_timers_set_call(void (*call)(int64_t id, tal_t* function, tal_t* now)) { call_function = call; }

int64_t tal_timers_t::add(int64_t interval_ms, int64_t repeats, ref function) {
    const int64_t id = next_id++;
    timers.emplace(key{tal_time_now_ms() + interval_ms, id}, timer{interval_ms, repeats, std::move(function)});
    return id;
}

bool tal_timers_t::remove(int64_t id) {
    if (id == firing && id >= 0) {
        firing = -1;
        return true;
    }
    return std::erase_if(timers, [id](const auto& entry) { return entry.first.id == id; }) > 0;
}

int64_t tal_timers_t::next_deadline_ms() const { return timers.empty() ? INT64_MAX : timers.begin()->first.due; }

bool tal_timers_t::any_will_end() const {
    return std::any_of(timers.begin(), timers.end(), [](const auto& entry) { return entry.second.repeats > 0; });
}

void tal_timers_t::fire_expired() {
    const int64_t now = tal_time_now_ms();
    // Collected first, because the functions may add or remove timers; one added now waits for the
    // next round.
    std::vector<key> due;
    for (const auto& [key, timer] : timers) {
        if (key.due > now) break;
        due.push_back(key);
    }
    for (const key& k : due) {
        auto node = timers.extract(k);
        if (!node) continue; // an earlier one removed it
        timer& t = node.mapped();
        firing = k.id;
        const ref time = tal_i64(tal_time_now_ms());
        try {
            call_function(k.id, t.function, time);
        } catch (const std::bad_alloc&) { // its next turn comes all the same
        }
        const bool removed = std::exchange(firing, -1) != k.id;
        if (removed || t.repeats == 1) continue;
        if (t.repeats > 1) --t.repeats;
        // Counted from the old due time, so delays do not add up: due at 100, interval 50, fired
        // at 180, it is next due at 150.
        node.key().due = k.due + t.interval;
        timers.insert(std::move(node));
    }
}
