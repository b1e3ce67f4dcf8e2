#include "mem/pages.h"

#include <cstdint>
#include <sys/mman.h>

namespace {

constexpr size_t page = 4096;

void* map(void* at, size_t bytes, int flags = 0) {
    void* p = mmap(at, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | flags, -1, 0);
    return p == MAP_FAILED ? nullptr : p;
}

// A mapping a little too large, cut to size at both ends.
void* map_aligned(size_t bytes, size_t alignment) {
    if (bytes > SIZE_MAX - alignment) return nullptr;
    auto* p = static_cast<char*>(map(nullptr, bytes + alignment));
    if (!p) { // so many may not be left, but where they lie is free: somewhere below the place where the system puts it
        if (!(p = static_cast<char*>(map(nullptr, bytes)))) return nullptr;
        munmap(p, bytes);
        p -= reinterpret_cast<uintptr_t>(p) & (alignment - 1);
        for (int turn = 0; turn < 256; ++turn, p -= alignment) {
            void* const found = map(p, bytes, MAP_FIXED_NOREPLACE);
            if (found == p) return found;
            if (found) munmap(found, bytes); // by a kernel that does not know the flag
        }
        return nullptr;
    }
    size_t head = -reinterpret_cast<uintptr_t>(p) & (alignment - 1);
    if (head) munmap(p, head);
    munmap(p + head + bytes, alignment - head);
    return p + head;
}

} // namespace

void* tal_vm_alloc(size_t bytes) { return bytes ? map(nullptr, bytes) : nullptr; }

void* tal_vm_alloc_aligned(size_t bytes, size_t alignment) {
    if (alignment <= page) return tal_vm_alloc(bytes);
    return map_aligned((bytes + page - 1) & -page, alignment);
}

void tal_vm_free(void* p, size_t bytes) {
    if (p) munmap(p, bytes);
}

void tal_vm_release(void* p, size_t bytes) {
    if (p) madvise(p, bytes, MADV_DONTNEED);
}

void tal_vm_reclaimable(void* p, size_t bytes) { madvise(p, bytes, MADV_FREE); }

bool tal_vm_hugepage(void* p, size_t bytes) { return madvise(p, bytes, MADV_HUGEPAGE) == 0; }

bool tal_vm_move(void* from, size_t from_bytes, void* to, size_t to_bytes) {
    return mremap(from, from_bytes, to_bytes, MREMAP_MAYMOVE | MREMAP_FIXED, to) == to;
}

bool tal_vm_extend(void* p, size_t old_bytes, size_t bytes) { return mremap(p, old_bytes, bytes, 0) == p; }
