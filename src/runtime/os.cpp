// The system's side of threads and clocks.
#include "runtime/os.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <ctime>
#include <linux/futex.h>
#include <new>
#include <pthread.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "mem/limits.h"

// Starts and joins threads, reads clocks, and lets threads sleep on a futex. A started thread
// shares a heap record with its creator: it holds the entry function and the signal stack, and the
// join deletes it. The futex calls pass the address of the atomic itself, so that must be exactly
// the 32-bit word the kernel compares.
static_assert(sizeof(std::atomic<uint32_t>) == 4);

namespace {

constexpr size_t signal_stack = 64 * 1024;

// Functions that recurse run on workers too. Unused pages cost nothing, unless addresses are limited.
size_t thread_stack() { return std::clamp<uint64_t>(tal_address_limit() / 128 & -4096, 1 << 20, 128 << 20); }

int64_t clock_ns(clockid_t clock) {
    timespec t;
    clock_gettime(clock, &t);
    return int64_t(t.tv_sec) * 1'000'000'000 + t.tv_nsec;
}

} // namespace

uint32_t tal_cpu_count() {
    cpu_set_t set;
    if (sched_getaffinity(0, sizeof set, &set) == 0) return uint32_t(CPU_COUNT(&set));
    long n = sysconf(_SC_NPROCESSORS_ONLN); // more than 1,024 processors do not fit the set
    return n > 0 ? uint32_t(n) : 1;
}

std::string tal_os_reason(int error) {
    std::string reason = strerror(error);
    reason[0] = char(tolower(reason[0]));
    return reason;
}

int64_t tal_now_ns() { return clock_ns(CLOCK_REALTIME); }
int64_t tal_monotonic_ns() { return clock_ns(CLOCK_MONOTONIC); }

struct tal_thread {
    pthread_t id;
    void (*run)(void*);
    void* argument;
    char stack_for_signals[signal_stack];
};

tal_thread* tal_thread_start(void (*run)(void*), void* argument) {
    auto* thread = new (std::nothrow) tal_thread;
    if (!thread) return nullptr;
    thread->run = run;
    thread->argument = argument;

    // The new thread starts with its creator's mask: signals stay with the main thread.
    sigset_t all, before;
    sigfillset(&all);
    // A fault that the thread itself raises while it is blocked ends the process without running a
    // handler.
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL}) sigdelset(&all, fault);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // An address limit of 8 GiB gives 64 MiB.
    pthread_attr_setstacksize(&attributes, thread_stack());
    int status = pthread_create(
        &thread->id, &attributes,
        [](void* p) -> void* {
            auto* self = static_cast<tal_thread*>(p);
            stack_t stack{.ss_sp = self->stack_for_signals, .ss_flags = 0, .ss_size = signal_stack};
            sigaltstack(&stack, nullptr);
            self->run(self->argument);
            // The buffer lies in the record that the join deletes, so the thread gives it up
            // before it ends.
            stack.ss_flags = SS_DISABLE;
            sigaltstack(&stack, nullptr);
            return nullptr;
        },
        thread);
    pthread_attr_destroy(&attributes);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (status == 0) return thread;
    delete thread;
    return nullptr;
}

void tal_thread_join(tal_thread* thread) {
    pthread_join(thread->id, nullptr);
    delete thread;
}

void tal_stack_measure() {
    constexpr size_t reserve = 512 << 10;
    pthread_attr_t attributes;
    void* base = nullptr;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return;
    pthread_attr_getstack(&attributes, &base, &size);
    pthread_attr_destroy(&attributes);
    // The stack grows down towards `base`, so the mark lies above it: by 256 KiB for a stack of 1
    // MiB, by 512 KiB from 2 MiB on.
    tal_stack_end = static_cast<const char*>(base) + std::min(reserve, size / 4);
}

void tal_sleep_on(std::atomic<uint32_t>& word, uint32_t value) {
    // The kernel sleeps only if the word still holds `value`, so a wake is not lost when the waker
    // changes the word first. Returns early on a mismatch or a signal, so callers check their
    // condition again.
    syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, value, nullptr, nullptr, 0);
}

void tal_wake(std::atomic<uint32_t>& word, int sleepers) {
    syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, sleepers, nullptr, nullptr, 0);
}

std::string tal_host_name() {
    char name[256] = "";
    // The last byte stays zero, so a name cut short still ends.
    if (gethostname(name, sizeof name - 1) != 0) name[0] = 0;
    return name;
}
