// Symbols: byte strings interned once for the whole process. An id is its place in the table;
// texts never move or disappear, so reading one takes no lock, and any thread may intern.
#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

#include "mem/error.h"

tal_err_t tal_sym_init();
void tal_sym_destroy();

int64_t tal_sym_intern(const char* bytes, size_t n); // -1 when there is no memory
inline int64_t tal_sym_intern(std::string_view s) { return tal_sym_intern(s.data(), s.size()); }
// Many at once, several times as fast as one by one; false when there is no memory.
bool tal_sym_intern_many(const std::string_view* texts, int64_t n, int64_t* ids);
int64_t tal_sym_find(const char* bytes, size_t n); // -1 when there is no such symbol
inline int64_t tal_sym_find(std::string_view s) { return tal_sym_find(s.data(), s.size()); }
uint32_t tal_sym_count();

// Dotted names: `.z.ts` has the segments `.z` and `ts`. 0 segments for a plain name.
bool tal_sym_is_dotted(int64_t id);
int tal_sym_segs(int64_t id, const int64_t** ids); // the ids stay as long as the symbol

uint64_t tal_hash_bytes(const void* bytes, size_t n);

// ---- how texts are kept ------------------------------------------------------------------------

struct tal_sym_path_t;

//  0        8     12                             32
//  | path  | len | up to 19 bytes, zero behind   |
//  | path  | len | -    | address of the text    |   from 20 bytes on
struct tal_sym_entry_t {
    std::atomic<tal_sym_path_t*> path; // the segments of a dotted name, split when first asked for
    uint32_t len;
    union {
        char inlined[20];
        struct [[gnu::packed]] {
            uint32_t unused;
            const char* text;
        };
    };
};
static_assert(sizeof(tal_sym_entry_t) == 32);

// Entries come in pages of 2 MiB that never move; a page that does not exist yet is null.
inline constexpr int tal_sym_page_bits = 16, tal_sym_pages_max = 1 << 15;
extern std::atomic<tal_sym_entry_t*> tal_sym_pages[tal_sym_pages_max];

// The text of an id, zero-terminated behind its end; empty for an id that does not exist.
inline std::string_view tal_sym_text(int64_t id) {
    uint64_t page = uint64_t(id) >> tal_sym_page_bits;
    if (page >= tal_sym_pages_max) return {"", 0};
    const tal_sym_entry_t* entries = tal_sym_pages[page].load(std::memory_order_acquire);
    if (!entries) return {"", 0};
    const tal_sym_entry_t& e = entries[id & ((1 << tal_sym_page_bits) - 1)];
    return {e.len < sizeof e.inlined ? e.inlined : e.text, e.len};
}
