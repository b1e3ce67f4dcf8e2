/*
 * Makes vectors whose items are the pages of a file. q_column_map reserves the address space, lays
 * the file over all but its first page, and writes the value's header just before the items.
 * unmap, which is handed to the heap, finds the extent again from the header alone, and both move
 * the same counter of mapped bytes.
 */
#include "qlang/io/q_column_map.h"

#include <atomic>
#include <sys/mman.h>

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
    // Must round just as `whole` does in q_column_map. 1000 items of 8 bytes at 16 need 12112
    // bytes, so 12288.
    return {file - page, (size_t(page + at) + items + page - 1) / page * page};
}

void unmap(tal_t* v) {
    const extent e = extent_of(v);
    mapped -= int64_t(e.bytes);
    munmap(e.base, e.bytes);
}

[[maybe_unused]] const bool installed = (tal_free_set_mapped_fn(unmap), true);

} // namespace

int64_t q_column_mapped_bytes() { return mapped; }

ref q_column_map(int descriptor, int64_t at, int8_t type, int64_t count) {
    const size_t items = size_t(count) * tal_type_sizes[type], whole = (size_t(page + at) + items + page - 1) / page * page;
    // Reserved in one piece, so that the page before the file is surely ours.
    void* reserved = mmap(nullptr, whole, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (reserved == MAP_FAILED) return ref();
    char* file = static_cast<char*>(reserved) + page;
    if (mmap(file, size_t(at) + items, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_FIXED | MAP_NORESERVE, descriptor, 0) == MAP_FAILED) {
        munmap(reserved, whole);
        return ref();
    }
    // `spare` records which of the two beginnings it is; extent_of relies on that.
    tal_t* v = reinterpret_cast<tal_t*>(file + at) - 1;
    *v = {.order = TAL_MMOD_MAPPED << 6 | 5, .attrs = 0, .type = type, .spare = at == page, .rc = 1};
    v->len = count;
    if (type != TAL_GUID && type != TAL_U8 && type != TAL_CHARV) v->attrs = TAL_ATTR_HAS_NULLS; // nobody has looked
    mapped += int64_t(whole);
    return ref(v);
}
