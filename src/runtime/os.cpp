// The system's side of memory, threads and clocks.
#include "runtime/os.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <linux/futex.h>
#include <new>
#include <pthread.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

static_assert(sizeof(std::atomic<uint32_t>) == 4);

namespace {

constexpr size_t page = 4096;
constexpr size_t signal_stack = 64 * 1024;
constexpr size_t thread_stack = size_t{128}
                                << 20; // q functions that recurse run on workers too; unused pages cost nothing

void* map(void* at, size_t bytes, int protection, int flags = 0) {
    void* p = mmap(at, bytes, protection, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | flags, -1, 0);
    return p == MAP_FAILED ? nullptr : p;
}

// A mapping a little too large, cut to size at both ends.
void* map_aligned(size_t bytes, size_t alignment, int protection) {
    if (bytes > SIZE_MAX - alignment) return nullptr;
    auto* p = static_cast<char*>(map(nullptr, bytes + alignment, protection));
    if (!p) return nullptr;
    size_t head = -reinterpret_cast<uintptr_t>(p) & (alignment - 1);
    if (head) munmap(p, head);
    munmap(p + head + bytes, alignment - head);
    return p + head;
}

// The number behind a name in a file of lines "name: number", or the first one when no name is given.
uint64_t number_in(const char* path, const char* name, uint64_t otherwise) {
    FILE* file = fopen(path, "re");
    if (!file) return otherwise;
    char line[256];
    uint64_t value = otherwise;
    size_t n = strlen(name);
    while (fgets(line, sizeof line, file)) {
        unsigned long long number;
        if (strncmp(line, name, n) != 0) continue;
        if (sscanf(line + n, "%llu", &number) == 1) value = number; // "max" is none
        break;
    }
    fclose(file);
    return value;
}

// The control group's limit, for containers.
constexpr const char* group_limit = "/sys/fs/cgroup/memory.max";
constexpr const char* group_use = "/sys/fs/cgroup/memory.current";
constexpr const char* group_details = "/sys/fs/cgroup/memory.stat";

int64_t clock_ns(clockid_t clock) {
    timespec t;
    clock_gettime(clock, &t);
    return int64_t(t.tv_sec) * 1'000'000'000 + t.tv_nsec;
}

} // namespace

void* tal_vm_alloc(size_t bytes) { return bytes ? map(nullptr, bytes, PROT_READ | PROT_WRITE) : nullptr; }

void* tal_vm_alloc_aligned(size_t bytes, size_t alignment) {
    if (alignment <= page) return tal_vm_alloc(bytes);
    return map_aligned((bytes + page - 1) & -page, alignment, PROT_READ | PROT_WRITE);
}

void tal_vm_free(void* p, size_t bytes) {
    if (p) munmap(p, bytes);
}

void tal_vm_release(void* p, size_t bytes) {
    if (p) madvise(p, bytes, MADV_DONTNEED);
}

void tal_vm_reclaimable(void* p, size_t bytes) { madvise(p, bytes, MADV_FREE); }

bool tal_vm_hugepage(void* p, size_t bytes) { return madvise(p, bytes, MADV_HUGEPAGE) == 0; }

void* tal_vm_move(void* p, size_t old_bytes, size_t bytes, size_t alignment) {
    // Huge pages move as they are only between addresses with their own alignment, so the target is
    // reserved first.
    void* target = map_aligned(bytes, alignment, PROT_NONE);
    if (!target) return nullptr;
    void* moved = mremap(p, old_bytes, bytes, MREMAP_MAYMOVE | MREMAP_FIXED, target);
    if (moved != MAP_FAILED) return moved;
    munmap(target, bytes);
    return nullptr;
}

uint32_t tal_cpu_count() {
    cpu_set_t set;
    if (sched_getaffinity(0, sizeof set, &set) == 0) return uint32_t(CPU_COUNT(&set));
    long n = sysconf(_SC_NPROCESSORS_ONLN); // more than 1,024 processors do not fit the set
    return n > 0 ? uint32_t(n) : 1;
}

uint64_t tal_physical_memory() {
    static const uint64_t bytes = [] {
        long pages = sysconf(_SC_PHYS_PAGES);
        uint64_t machine = pages > 0 ? uint64_t(pages) * uint64_t(sysconf(_SC_PAGESIZE)) : uint64_t{4} << 30;
        return std::min(machine, number_in(group_limit, "", UINT64_MAX));
    }();
    return bytes;
}

uint64_t tal_swap_space() { return number_in("/proc/meminfo", "SwapTotal:", 0) * 1024; }

uint64_t tal_available_memory() {
    uint64_t machine = number_in("/proc/meminfo", "MemAvailable:", UINT64_MAX >> 11) * 1024 +
                       number_in("/proc/meminfo", "SwapFree:", 0) * 1024;
    uint64_t limit = number_in(group_limit, "", UINT64_MAX);
    if (limit == UINT64_MAX) return machine;
    // Cached files count as used, and go when room is needed.
    uint64_t used = number_in(group_use, "", 0), cached = number_in(group_details, "inactive_file ", 0);
    used -= std::min(used, cached);
    return std::min(machine, limit - std::min(limit, used));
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
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL}) sigdelset(&all, fault);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, thread_stack);
    int status = pthread_create(
        &thread->id, &attributes,
        [](void* p) -> void* {
            auto* self = static_cast<tal_thread*>(p);
            stack_t stack{.ss_sp = self->stack_for_signals, .ss_flags = 0, .ss_size = signal_stack};
            sigaltstack(&stack, nullptr);
            self->run(self->argument);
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

void tal_sleep_on(std::atomic<uint32_t>& word, uint32_t value) {
    syscall(SYS_futex, &word, FUTEX_WAIT_PRIVATE, value, nullptr, nullptr, 0);
}

void tal_wake(std::atomic<uint32_t>& word, int sleepers) {
    syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, sleepers, nullptr, nullptr, 0);
}
