/*
 * Tells one callback how far a long operation has come, first after a delay and then at intervals.
 * An update opens the operation, passes move its count on, and the end sends a final report and
 * clears the state. Updates and ends do nothing while `tal_parallel_flag` is set.
 */
#include "runtime/progress.h"

#include "mem/heap.h"
#include "runtime/timer.h"

namespace {

struct {
    progress_fn call = nullptr;
    void* user = nullptr;
    int64_t first_ms = 2000, next_ms = 100;
} listener;

struct operation {
    // Only the pointers are kept, so both texts must outlive the operation.
    const char *name = "", *phase = "";
    uint64_t done = 0, total = 0;
    int64_t start_ms = 0, last_ms = 0;
    bool runs = false, shown = false;
};
operation current;

void report(int64_t now, bool final) {
    tal_mem_stats_t memory;
    tal_mem_stats(&memory);
    current.last_ms = now;
    current.shown = true;
    listener.call({current.name, current.phase, current.done, current.total, double(now - current.start_ms) / 1e3,
                   memory.bytes_in_use, final},
                  listener.user);
}

void report_if_due(int64_t now) {
    if (now - current.start_ms < listener.first_ms) return;
    // With the defaults, an operation seen at 1,990 ms stays silent; one reported at 2,010 ms is
    // not reported again before 2,110.
    if (!current.shown || now - current.last_ms >= listener.next_ms) report(now, false);
}

} // namespace

void tal_progress_set_callback(progress_fn call, void* user, int64_t first_ms, int64_t next_ms) {
    listener.call = call;
    listener.user = user;
    // Zero keeps the delay set before.
    if (first_ms) listener.first_ms = first_ms;
    if (next_ms) listener.next_ms = next_ms;
}

void tal_progress_update(const char* name, const char* phase, uint64_t done, uint64_t total) {
    if (!listener.call || tal_parallel_flag) return; // what runs beside others says nothing
    const int64_t now = tal_time_now_ms();
    if (!current.runs) current = {.start_ms = now, .runs = true};
    if (name) current.name = name;
    if (phase) current.phase = phase;
    current.done = done, current.total = total;
    report_if_due(now);
}

void tal_progress_pass(int64_t part, int64_t parts) {
    if (!listener.call || !current.runs) return;
    // A total of 50 after part 3 of 4 gives 37; `parts` must not be zero.
    current.done = current.total * uint64_t(part) / uint64_t(parts);
    report_if_due(tal_time_now_ms());
}

void tal_progress_end() {
    if (tal_parallel_flag) return;
    // An operation too short to have been shown ends silently.
    if (listener.call && current.shown) {
        if (current.total) current.done = current.total;
        report(tal_time_now_ms(), true);
    }
    current = {};
}
