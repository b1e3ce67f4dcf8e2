// How far a long operation is, for a program that the engine is built into. Whoever works tells it as often as it likes,
// from the thread that runs the evaluation; nothing is said of short operations, and not more than is worth reading of
// long ones. Without somebody who listens, telling costs one test.
#pragma once

#include <cstdint>

struct progress_report {
    const char *operation, *phase; // "" where there is no name
    uint64_t done, total;          // rows
    double seconds;                // since it began
    int64_t memory;                // bytes in use
    bool final;                    // the operation is over
};
using progress_fn = void (*)(const progress_report& report, void* user);

// Null turns it off. A report comes `first_ms` after the beginning, and then every `next_ms`; 0 leaves that as it is.
void tal_progress_set_callback(progress_fn call, void* user, int64_t first_ms = 0, int64_t next_ms = 0);
// A name that is null stays as it was.
void tal_progress_update(const char* operation, const char* phase, uint64_t done, uint64_t total);
void tal_progress_pass(int64_t part, int64_t parts); // so much of a pass over its rows is done; the pool tells that
void tal_progress_end();                             // with a last report, where there was one before
