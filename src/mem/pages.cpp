#include "mem/pages.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>

namespace {

constexpr size_t page = 4096;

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
