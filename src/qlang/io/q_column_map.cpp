#include "qlang/io/q_column_map.h"

#include <atomic>
#include <csignal>
#include <string_view>
#include <sys/mman.h>
#include <unistd.h>

#include "lang/function.h"
#include "mem/heap.h"

namespace {

constexpr int64_t page = 4096;
std::atomic<int64_t> mapped;

struct extent {
    char* base;
    size_t bytes;
};

//   | own page      | file: header of its own, items ...
//   | ... value's header | items
// A file whose items begin at 16 leaves half of the value's header to the page in front.
extent extent_of(const tal_t* v) {
    const int64_t at = v->spare ? page : 16;
    const size_t items = size_t(v->len) * tal_type_sizes[v->type];
    char* file = reinterpret_cast<char*>(const_cast<tal_t*>(v + 1)) - at;
    return {file - page, (size_t(page + at) + items + page - 1) / page * page};
}

void unmap(tal_t* v) {
    const extent e = extent_of(v);
    mapped -= int64_t(e.bytes);
    munmap(e.base, e.bytes);
}

struct sigaction bus_before;

// Another program cut the file short: what is gone reads as zeros, and the evaluation that met it ends.
void on_bus_error(int signal, siginfo_t* info, void* context) {
    void* at = reinterpret_cast<void*>(uintptr_t(info->si_addr) & ~uintptr_t(page - 1));
    if (info->si_code == BUS_ADRERR &&
        mmap(at, page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) == at) {
        constexpr std::string_view message = "a file was cut short while it was in use\n";
        if (!tal_interrupted() && write(STDERR_FILENO, message.data(), message.size()) < 0) {} // nobody to tell
        return tal_interrupt();
    }
    if (bus_before.sa_flags & SA_SIGINFO) return bus_before.sa_sigaction(signal, info, context);
    sigaction(SIGBUS, &bus_before, nullptr); // it happens again, and ends the process
}

[[maybe_unused]] const bool installed = [] {
    tal_free_set_mapped_fn(unmap);
    struct sigaction action = {};
    action.sa_sigaction = on_bus_error;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    return sigaction(SIGBUS, &action, &bus_before) == 0;
}();

} // namespace

int64_t q_column_mapped_bytes() { return mapped; }

ref q_column_map(int descriptor, int64_t at, int8_t type, int64_t count) {
    const size_t items = size_t(count) * tal_type_sizes[type], whole = (size_t(page + at) + items + page - 1) / page * page;
    void* reserved = mmap(nullptr, whole, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (reserved == MAP_FAILED) return ref();
    char* file = static_cast<char*>(reserved) + page;
    if (mmap(file, size_t(at) + items, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_FIXED | MAP_NORESERVE, descriptor, 0) == MAP_FAILED) {
        munmap(reserved, whole);
        return ref();
    }
    tal_t* v = reinterpret_cast<tal_t*>(file + at) - 1;
    *v = {.order = TAL_MMOD_MAPPED << 6 | 5, .attrs = 0, .type = type, .spare = at == page, .rc = 1};
    v->len = count;
    if (type != TAL_GUID && type != TAL_U8 && type != TAL_CHARV) v->attrs = TAL_ATTR_HAS_NULLS; // nobody has looked
    mapped += int64_t(whole);
    return ref(v);
}
