// The worker pool. A dispatch publishes one job; every thread takes the next task of it by counting
// `left` down, and reads what the job is only after it holds a task, when nothing can change it.
#include "runtime/pool.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <sched.h>

#include "mem/blocks.h"
#include "mem/copy.h"
#include "mem/heap.h"
#include "runtime/interrupt.h"
#include "runtime/os.h"
#include "runtime/pool_break.h"
#include "runtime/progress.h"

namespace {

constexpr int64_t spin_ns = 50'000; // a worker without work looks around so long before it sleeps
constexpr uint32_t worker_limit = 1024;

struct alignas(64) worker {
    tal_thread* thread = nullptr;
    uint32_t index = 0;
    std::atomic<uint32_t> asleep = 0;
};

struct {
    tal_pool_fn fn;
    void* argument;
    int64_t n, items, tasks;
    bool to_the_end; // whatever interrupts it
} job;

// The job's number above the tasks that nobody has taken yet. The number keeps a thread that was
// interrupted while it took a task from taking one of a later job in which it has no part.
constexpr int left_bits = 40;
alignas(64) std::atomic<uint64_t> left;
int64_t tasks_left(uint64_t word) { return int64_t(word & ((uint64_t{1} << left_bits) - 1)); }
constexpr int64_t tasks_of_page = 32;        // longs of so many fill a huge page
std::atomic<int64_t> at_once;                // tasks that a thread takes, at most
alignas(64) std::atomic<int64_t> unfinished; // tasks taken or not, but not done
alignas(64) std::atomic<uint32_t> waiting;   // the dispatching thread sleeps until all is done
alignas(64) std::atomic<bool> cancelled;
std::atomic<bool> out_of_memory;
std::atomic<bool> dispatching; // one job at a time
std::atomic<bool> stopping;

worker* workers;
std::atomic<uint32_t> made, in_use;

thread_local bool in_task;

// Takes the next task, or a few: those of a range lie side by side, and threads that meet in new pages make them twice or
// wait for each other. The last ones are taken one by one, so that all threads end together. Answers how many.
int64_t take(uint32_t index, int64_t& task) {
    uint64_t word = left.load(std::memory_order_acquire);
    int64_t some;
    do {
        const int64_t threads = in_use.load(std::memory_order_relaxed) + 1;
        if (!tasks_left(word) || index >= threads) return 0;
        some = std::clamp<int64_t>(tasks_left(word) / (2 * threads), 1, at_once.load(std::memory_order_relaxed));
    } while (!left.compare_exchange_weak(word, word - uint64_t(some), std::memory_order_acquire));
    task = job.tasks - tasks_left(word);
    return some;
}

void run(tal_pool_fn fn, void* argument, uint32_t index, int64_t start, int64_t end) {
    try {
        fn(argument, index, start, end);
    } catch (const std::bad_alloc&) {
        out_of_memory = true;
        cancelled = true;
    }
}

// Works until no task is left to take.
void work(uint32_t index) {
    int64_t task, done = 0;
    in_task = true;
    while (const int64_t some = take(index, task)) {
        for (const int64_t end = task + some;
             task < end && (job.to_the_end || !cancelled.load(std::memory_order_relaxed)); ++task) {
            int64_t start = task * job.items;
            run(job.fn, job.argument, index, start, std::min(job.n, start + job.items));
            if (index == 0) tal_progress_pass(task + 1, job.tasks);
        }
        done += some;
    }
    in_task = false;
    if (done && unfinished.fetch_sub(done, std::memory_order_acq_rel) == done && waiting.load()) {
        waiting = 0;
        tal_wake(waiting);
    }
}

// Looks at `ready` for a while; false when it is time to sleep.
template <class F>
bool spin_until(F&& ready) {
    for (int64_t round = 0, end = 0;; ++round) {
        if (ready()) return true;
        tal_cpu_relax();
        if (round % 64 == 63) {
            int64_t now = tal_monotonic_ns();
            if (!end) end = now + spin_ns;
            if (now > end) return false;
        }
    }
}

void worker_loop(void* argument) {
    worker& self = *static_cast<worker*>(argument);
    tal_heap_init();
    auto called = [&] {
        return stopping.load(std::memory_order_relaxed) || (tasks_left(left.load(std::memory_order_relaxed)) &&
                                                            self.index <= in_use.load(std::memory_order_relaxed));
    };
    while (!stopping) {
        if (!spin_until(called)) {
            // Whoever publishes a job or stops the pool looks at `asleep` afterwards, so one of the
            // two sees the other.
            self.asleep = 1;
            std::atomic_thread_fence(std::memory_order_seq_cst);
            if (!called()) {
                heap_rest();
                while (!called() && self.asleep) tal_sleep_on(self.asleep, 1);
                heap_resume();
            }
            self.asleep = 0;
        }
        if (!stopping) work(self.index);
    }
    tal_heap_destroy();
}

void wake(worker& w) {
    if (w.asleep.load(std::memory_order_relaxed) && w.asleep.exchange(0)) tal_wake(w.asleep);
}

bool run_here(tal_pool_fn fn, void* argument, int64_t n, int64_t items, bool to_the_end) {
    for (int64_t start = 0, end; start < n; start = end) {
        if (!to_the_end && cancelled.load(std::memory_order_relaxed)) return false;
        end = start + std::min(items, n - start);
        fn(argument, 0, start, end);
        if (!tal_parallel_flag) tal_progress_pass(end, n);
    }
    return true;
}

bool dispatch(tal_pool_fn fn, void* argument, int64_t n, int64_t items, bool to_the_end) {
    if (n <= 0) return true;
    if (in_task) return run_here(fn, argument, n, items, to_the_end);
    cancelled = false;
    if (tal_interrupted()) cancelled = true; // in this order, so that no signal is overlooked
    int64_t tasks = n / items + (n % items != 0);
    if (tasks == 1 || !in_use.load(std::memory_order_relaxed) ||
        dispatching.exchange(true, std::memory_order_acquire)) {
        return run_here(fn, argument, n, items, to_the_end);
    }
    const int64_t helpers = std::min<int64_t>(in_use.load(std::memory_order_relaxed), tasks - 1);
    struct at_end {
        ~at_end() { dispatching.store(false, std::memory_order_release); }
    } end;

    out_of_memory = false;
    job = {fn, argument, n, items, tasks, to_the_end};
    tal_parallel_flag = true;
    at_once.store(items == 1 ? 1 : tasks_of_page, std::memory_order_relaxed);
    unfinished.store(tasks, std::memory_order_relaxed);
    left.store(((left.load(std::memory_order_relaxed) >> left_bits) + 1) << left_bits | uint64_t(tasks),
               std::memory_order_release);
    std::atomic_thread_fence(std::memory_order_seq_cst);
    for (int64_t i = 0; i < helpers; ++i) wake(workers[i]);
    work(0);
    auto finished = [] { return unfinished.load(std::memory_order_acquire) == 0; };
    while (!spin_until(finished)) {
        waiting = 1;
        if (!finished()) tal_sleep_on(waiting, 1);
        waiting = 0;
    }
    tal_parallel_flag = false;
    if (out_of_memory) throw std::bad_alloc();
    return to_the_end || !cancelled;
}

} // namespace

// In stretches, with breaks in which no other thread's dispatch runs either.
static bool dispatch_with_breaks(tal_pool_fn fn, void* argument, int64_t n, int64_t items) {
    constexpr int64_t long_stretch = 1 << 21;
    struct stretch {
        tal_pool_fn fn;
        void* argument;
        int64_t start;
    };
    const int64_t some = (long_stretch + items - 1) / items * items;
    for (int64_t start = 0; start < n; start += some) {
        stretch here{fn, argument, start};
        const tal_pool_fn run_stretch = [](void* p, uint32_t worker, int64_t from, int64_t to) {
            const stretch& s = *static_cast<stretch*>(p);
            s.fn(s.argument, worker, s.start + from, s.start + to);
        };
        if (!dispatch(run_stretch, &here, std::min(some, n - start), items, false)) return false;
        if (dispatching.exchange(true, std::memory_order_acquire)) continue;
        tal_pool_break.take(n - start <= some);
        dispatching.store(false, std::memory_order_release);
    }
    return true;
}

bool tal_pool_dispatch(tal_pool_fn fn, void* argument, int64_t n, int64_t items) {
    const bool breaks = tal_pool_break.wanted.load(std::memory_order_relaxed) && !in_task;
    return breaks ? dispatch_with_breaks(fn, argument, n, items) : dispatch(fn, argument, n, items, false);
}
void tal_pool_finish(tal_pool_fn fn, void* argument, int64_t n, int64_t items) {
    dispatch(fn, argument, n, items, true);
}

tal_err_t tal_pool_init(uint32_t n) {
    if (n >= worker_limit) return TAL_ERR_LIMIT;
    tal_pool_destroy();
    if (n == 0) return TAL_OK;
    workers = new (std::nothrow) worker[n];
    if (!workers) return TAL_ERR_OOM;
    for (uint32_t i = 0; i < n; ++i) {
        workers[i].index = i + 1;
        workers[i].thread = tal_thread_start(worker_loop, &workers[i]);
        if (!workers[i].thread) {
            made = i;
            tal_pool_destroy();
            return TAL_ERR_OOM;
        }
    }
    made = in_use = n;
    tal_free_set_many_fn([](tal_t** items, int64_t count) {
        tal_pool_finish([](void* all, uint32_t, int64_t start,
                           int64_t end) { tal_release_plain(static_cast<tal_t**>(all) + start, end - start); },
                        items, count, tal_task_items);
    });
    tal_copy_many = [](void* to, const void* from, uint64_t bytes, bool may_stop) {
        struct copying {
            char* to;
            const char* from;
        } all{static_cast<char*>(to), static_cast<const char*>(from)};
        const tal_pool_fn copy = [](void* argument, uint32_t, int64_t start, int64_t end) {
            const copying& c = *static_cast<copying*>(argument);
            std::memcpy(c.to + start, c.from + start, size_t(end - start));
        };
        return dispatch(copy, &all, int64_t(bytes), 1 << 16, !may_stop);
    };
    return TAL_OK;
}

void tal_pool_destroy() {
    if (!workers) return;
    tal_free_set_many_fn(nullptr);
    tal_copy_many = nullptr;
    stopping = true;
    std::atomic_thread_fence(std::memory_order_seq_cst);
    for (uint32_t i = 0; i < made; ++i) wake(workers[i]);
    for (uint32_t i = 0; i < made; ++i) tal_thread_join(workers[i].thread);
    delete[] workers;
    workers = nullptr;
    made = in_use = 0;
    stopping = false;
}

uint32_t tal_pool_threads() { return in_use + 1; }
uint32_t tal_pool_made() { return made; }
void tal_pool_use(uint32_t n) { in_use = std::min(n, made.load()); }

void tal_cancel() { cancelled = true; }
