// The worker pool: a range of work cut into tasks that all threads take from. The dispatching
// thread works too, as worker 0, so without workers everything runs on it, in order.
#pragma once

#include <memory>

#include "mem/error.h"

inline constexpr int64_t tal_task_items = 8192; // items in one task of a range

tal_err_t tal_pool_init(uint32_t workers); // 1,024 or more are refused
void tal_pool_destroy();
uint32_t tal_pool_threads();         // the dispatching thread and the workers now in use
uint32_t tal_pool_made();            // workers that exist
void tal_pool_use(uint32_t workers); // how many of them take part from now on

using tal_pool_fn = void (*)(void* argument, uint32_t worker, int64_t start, int64_t end);

// True when every item ran; false when an interrupt (interrupt.h) ended it, and what the rest would have written is not
// there. A dispatch within a task runs on that task's thread.
[[nodiscard]] bool tal_pool_dispatch(tal_pool_fn fn, void* argument, int64_t n, int64_t items); // so many in a task
void tal_pool_finish(tal_pool_fn fn, void* argument, int64_t n, int64_t items); // the same, which no interrupt ends
void tal_cancel(); // ends the dispatch that is running; safe in a signal handler

// The same with any callable f(worker, start, end).
template <class F>
[[nodiscard]] bool parallel_range(int64_t n, F&& f, int64_t items = tal_task_items) {
    return tal_pool_dispatch(
        [](void* argument, uint32_t worker, int64_t start, int64_t end) {
            (*static_cast<std::remove_reference_t<F>*>(argument))(worker, start, end);
        },
        (void*)std::addressof(f), n, items);
}
// f(worker, i) for each i below n.
template <class F>
[[nodiscard]] bool parallel_each(int64_t n, F&& f) {
    return tal_pool_dispatch(
        [](void* argument, uint32_t worker, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) (*static_cast<std::remove_reference_t<F>*>(argument))(worker, i);
        },
        (void*)std::addressof(f), n, 1);
}
