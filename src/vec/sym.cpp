// The symbol table. Texts lie in pages indexed by id (sym.h); 64 small hash tables, chosen by the
// upper bits of a text's hash, find the id. Searching takes no lock; adding takes that of one table.
// None of it is a value, so it comes from malloc, not from the heap of a thread.
#include "vec/sym.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "mem/limits.h"
#include "mem/pages.h"
#include "vec/hash_parts.h"
#include "vec/types.h"

std::atomic<tal_sym_entry_t*> tal_sym_pages[tal_sym_pages_max];

// ---- hashing: wyhash, final version 4, seed 0 --------------------------------------------------

uint64_t tal_hash_bytes(const void* bytes, size_t n) {
    auto* p = static_cast<const uint8_t*>(bytes);
    constexpr auto word = hash_word<uint64_t>;
    constexpr auto half = hash_word<uint32_t>;
    uint64_t seed = hash_fold(hash_secret[0], hash_secret[1]), a = 0, b = 0;
    if (n <= 16) {
        if (n >= 4) {
            size_t middle = n >> 3 << 2;
            a = half(p) << 32 | half(p + middle);
            b = half(p + n - 4) << 32 | half(p + n - 4 - middle);
        } else if (n > 0) {
            a = uint64_t(p[0]) << 16 | uint64_t(p[n >> 1]) << 8 | p[n - 1];
        }
    } else {
        size_t left = n;
        if (left >= 48) {
            uint64_t second = seed, third = seed;
            for (; left >= 48; p += 48, left -= 48) {
                seed = hash_fold(word(p) ^ hash_secret[1], word(p + 8) ^ seed);
                second = hash_fold(word(p + 16) ^ hash_secret[2], word(p + 24) ^ second);
                third = hash_fold(word(p + 32) ^ hash_secret[3], word(p + 40) ^ third);
            }
            seed ^= second ^ third;
        }
        for (; left > 16; p += 16, left -= 16) seed = hash_fold(word(p) ^ hash_secret[1], word(p + 8) ^ seed);
        a = word(p + left - 16);
        b = word(p + left - 8);
    }
    auto product = static_cast<unsigned __int128>(a ^ hash_secret[1]) * (b ^ seed);
    return hash_fold(uint64_t(product) ^ hash_secret[0] ^ n, uint64_t(product >> 64) ^ hash_secret[1]);
}

// ---- the tables --------------------------------------------------------------------------------

// The ids that a dotted name consists of.
struct tal_sym_path_t {
    int64_t count;
    int64_t ids[];
};

namespace {

constexpr int shard_bits = 6, first_slots = 64, segments_max = 255;
constexpr size_t block_bytes = 64 << 10;
constexpr int64_t page_entries = 1 << tal_sym_page_bits;

tal_sym_path_t not_split; // marks a dotted name whose segments nobody has asked for

// A slot is 0 while free, then 32 bits of the text's hash above the id plus 1. Those bits also say
// where searching begins, so a table grows without a look at the texts.
struct name_table {
    name_table* smaller; // the one it replaced: a thread may still search it
    uint64_t mask;
    std::atomic<uint64_t> slots[];

    uint64_t start(uint64_t slot) const { return slot >> 32 & mask; }
    size_t bytes() const { return sizeof(name_table) + (mask + 1) * sizeof(uint64_t); }
};

struct shard {
    alignas(64) std::atomic<name_table*> table; // read at every search, so nothing that changes lies beside it
    alignas(64) std::mutex adding;
    uint32_t used;
    char* room; // free bytes for long texts and the segments of dotted names
    size_t room_left;
    char* blocks; // all such blocks, each beginning with the address of the one before
};

shard shards[1 << shard_bits];
std::atomic<uint32_t> total;
bool ready;

shard& shard_of(uint64_t hash) { return shards[hash >> (64 - shard_bits)]; }
uint64_t tag_of(uint64_t hash) { return hash << shard_bits & 0xffffffff00000000; } // a slot without its id

tal_sym_entry_t& entry(int64_t id) {
    return tal_sym_pages[id >> tal_sym_page_bits].load(std::memory_order_relaxed)[id & (page_entries - 1)];
}
tal_sym_entry_t* existing(int64_t id) { return id >= 0 && id < tal_sym_count() ? &entry(id) : nullptr; }

// memcmp for texts, most of which are short.
bool same_bytes(const char* a, const char* b, size_t n) {
    auto differ = [&]<class Word>(type_tag<Word>) {
        size_t last = n - sizeof(Word);
        return (hash_word<Word>(a) ^ hash_word<Word>(b)) | (hash_word<Word>(a + last) ^ hash_word<Word>(b + last));
    };
    if (n > 16) return !std::memcmp(a, b, n);
    if (n >= 8) return !differ(type_tag<uint64_t>{});
    if (n >= 4) return !differ(type_tag<uint32_t>{});
    return n == 0 || (a[0] == b[0] && a[n >> 1] == b[n >> 1] && a[n - 1] == b[n - 1]);
}

int64_t search(const name_table* table, uint64_t hash, const char* bytes, size_t n) {
    uint64_t tag = tag_of(hash);
    for (uint64_t i = table->start(tag);; i = (i + 1) & table->mask) {
        uint64_t slot = table->slots[i].load(std::memory_order_acquire);
        if (!slot) return -1;
        if ((slot ^ tag) >> 32) continue;
        const tal_sym_entry_t& e = entry(uint32_t(slot) - 1);
        if (e.len == n && same_bytes(n < sizeof e.inlined ? e.inlined : e.text, bytes, n)) return uint32_t(slot) - 1;
    }
}

// Without a lock. A text that another thread is adding at this moment may or may not be found.
int64_t find(uint64_t hash, const char* bytes, size_t n) {
    const std::atomic<name_table*>& current = shard_of(hash).table;
    for (const name_table* table = current.load(std::memory_order_acquire); table;) {
        int64_t id = search(table, hash, bytes, n);
        const name_table* now = current.load(std::memory_order_acquire);
        if (id >= 0 || now == table) return id;
        table = now;
    }
    return -1;
}

void put_slot(name_table* table, uint64_t slot) {
    uint64_t i = table->start(slot);
    while (table->slots[i].load(std::memory_order_relaxed)) i = (i + 1) & table->mask;
    table->slots[i].store(slot, std::memory_order_release);
}

// A large one has huge pages: while it is filled, others wait to add names of their own.
constexpr size_t huge_page = 2 << 20;

name_table* new_table(uint64_t slots, name_table* smaller) {
    const size_t bytes = sizeof(name_table) + slots * sizeof(uint64_t);
    const bool has_room = bytes < (1 << 20) || tal_vm_has_room(bytes);
    void* const fresh = !has_room           ? nullptr
                        : bytes < huge_page ? std::calloc(1, bytes)
                                            : tal_vm_alloc_aligned(bytes, huge_page);
    if (!fresh) return nullptr;
    if (bytes >= huge_page) tal_vm_hugepage(fresh, bytes);
    tal_library_memory += int64_t(bytes);
    auto* table = static_cast<name_table*>(fresh);
    table->smaller = smaller;
    table->mask = slots - 1;
    return table;
}

void free_table(name_table* table) {
    if (table->bytes() < huge_page) std::free(table);
    else tal_vm_free(table, table->bytes());
}

// Keeps a table at most half full.
bool make_room(shard& s) {
    name_table* old = s.table.load(std::memory_order_relaxed);
    if (s.used * 2 < old->mask + 1) return true;
    name_table* bigger = new_table((old->mask + 1) * 2, old);
    if (!bigger) return false;
    for (uint64_t i = 0; i <= old->mask; ++i) {
        if (uint64_t slot = old->slots[i].load(std::memory_order_relaxed)) put_slot(bigger, slot);
    }
    s.table.store(bigger, std::memory_order_release);
    // Who still searches the old one finds free slots there, and goes on in the new one.
    constexpr size_t page = 4096;
    if (old->bytes() >= huge_page) {
        tal_vm_release(reinterpret_cast<char*>(old) + page, old->bytes() - page);
        tal_library_memory -= int64_t(old->bytes());
    }
    return true;
}

// Aligned bytes that stay until the table is destroyed; the caller has the lock.
char* keep(shard& s, size_t bytes) {
    bytes = (bytes + 7) & ~size_t(7);
    if (bytes > s.room_left) {
        size_t size = std::max(block_bytes, bytes + sizeof(char*));
        auto* block = static_cast<char*>(std::malloc(size));
        if (!block) return nullptr;
        std::memcpy(block, &s.blocks, sizeof s.blocks);
        s.blocks = block;
        s.room = block + sizeof(char*);
        s.room_left = size - sizeof(char*);
    }
    s.room_left -= bytes;
    return std::exchange(s.room, s.room + bytes);
}

bool make_page(int64_t id) {
    std::atomic<tal_sym_entry_t*>& page = tal_sym_pages[id >> tal_sym_page_bits];
    if (page.load(std::memory_order_acquire)) return true;
    constexpr size_t bytes = page_entries * sizeof(tal_sym_entry_t);
    const bool has_room = id < page_entries || tal_vm_has_room(bytes);
    void* fresh = has_room ? tal_vm_alloc_aligned(bytes, bytes) : nullptr;
    if (!fresh) return false;
    if (id >= page_entries) tal_vm_hugepage(fresh, bytes); // a small program needs few of the first page's bytes
    tal_sym_entry_t* none = nullptr;
    if (page.compare_exchange_strong(none, static_cast<tal_sym_entry_t*>(fresh))) tal_library_memory += bytes;
    else tal_vm_free(fresh, bytes);
    return true;
}

// The next id, its page in place.
int64_t new_id() {
    for (uint32_t id = total.load(std::memory_order_relaxed);;) {
        if (id >> tal_sym_page_bits >= tal_sym_pages_max || !make_page(id)) return -1;
        if (total.compare_exchange_weak(id, id + 1, std::memory_order_acq_rel)) return id;
    }
}

// A dot that parts two names: not the first byte, not the last, and no two dots in a row.
bool is_path(std::string_view text) {
    if (text.empty() || text.back() == '.') return false;
    size_t dot = text.find('.', 1);
    return dot != text.npos && text.find("..") == text.npos &&
           std::count(text.begin() + 1, text.end(), '.') < segments_max;
}

int64_t add(uint64_t hash, const char* bytes, size_t n) {
    shard& s = shard_of(hash);
    if (!s.table.load(std::memory_order_acquire) || n > UINT32_MAX) return -1;
    std::lock_guard lock(s.adding);
    int64_t id = search(s.table.load(std::memory_order_relaxed), hash, bytes, n);
    if (id >= 0) return id;
    if (!make_room(s)) return -1;
    char* text = nullptr;
    if (n >= sizeof(tal_sym_entry_t::inlined)) {
        text = keep(s, n + 1);
        if (!text) return -1;
    }
    id = new_id();
    if (id < 0) return -1;
    tal_sym_entry_t& e = entry(id);
    if (text) e.text = text;
    else text = e.inlined;
    if (n) std::memcpy(text, bytes, n);
    text[n] = 0;
    e.len = uint32_t(n);
    if (is_path({bytes, n})) e.path.store(&not_split, std::memory_order_relaxed);
    put_slot(s.table.load(std::memory_order_relaxed), tag_of(hash) | uint64_t(id + 1));
    ++s.used;
    return id;
}

int64_t intern(uint64_t hash, const char* bytes, size_t n) {
    int64_t id = find(hash, bytes, n);
    return id >= 0 ? id : add(hash, bytes, n);
}

} // namespace

tal_err_t tal_sym_init() {
    if (ready) return TAL_OK;
    ready = true;
    for (shard& s : shards) {
        name_table* table = new_table(first_slots, nullptr);
        if (!table) return tal_sym_destroy(), TAL_ERR_OOM;
        s.table.store(table, std::memory_order_release);
    }
    if (tal_sym_intern("", 0) != 0) return tal_sym_destroy(), TAL_ERR_OOM;
    return TAL_OK;
}

void tal_sym_destroy() {
    if (!ready) return;
    for (auto& page : tal_sym_pages) {
        if (tal_sym_entry_t* entries = page.exchange(nullptr))
            tal_vm_free(entries, page_entries * sizeof(tal_sym_entry_t));
    }
    for (shard& s : shards) {
        for (name_table* table = s.table.exchange(nullptr); table;) free_table(std::exchange(table, table->smaller));
        while (s.blocks) {
            char* block = s.blocks;
            std::memcpy(&s.blocks, block, sizeof s.blocks);
            std::free(block);
        }
        s.used = 0;
        s.room_left = 0;
    }
    total = 0;
    ready = false;
}

int64_t tal_sym_intern(const char* bytes, size_t n) { return intern(tal_hash_bytes(bytes, n), bytes, n); }
int64_t tal_sym_find(const char* bytes, size_t n) { return find(tal_hash_bytes(bytes, n), bytes, n); }
uint32_t tal_sym_count() { return total.load(std::memory_order_acquire); }

bool tal_sym_intern_many(const std::string_view* texts, int64_t n, int64_t* ids) {
    // Each symbol is two cache misses, the slot and the entry. A block asks for all its slots, then
    // for all its entries, so that the misses overlap.
    constexpr int64_t block = 32;
    uint64_t hashes[block];
    if (!ready) return false;
    for (int64_t from = 0; from < n; from += block) {
        int64_t count = std::min(block, n - from);
        auto first_slot = [&](int64_t i) -> const std::atomic<uint64_t>& {
            const name_table* table = shard_of(hashes[i]).table.load(std::memory_order_acquire);
            return table->slots[table->start(tag_of(hashes[i]))];
        };
        for (int64_t i = 0; i < count; ++i) {
            hashes[i] = tal_hash_bytes(texts[from + i].data(), texts[from + i].size());
            __builtin_prefetch(&first_slot(i));
        }
        for (int64_t i = 0; i < count; ++i) {
            if (uint64_t slot = first_slot(i).load(std::memory_order_acquire))
                __builtin_prefetch(&entry(uint32_t(slot) - 1));
        }
        for (int64_t i = 0; i < count; ++i) {
            ids[from + i] = intern(hashes[i], texts[from + i].data(), texts[from + i].size());
            if (ids[from + i] < 0) return false;
        }
    }
    return true;
}

// ---- dotted names ------------------------------------------------------------------------------

bool tal_sym_is_dotted(int64_t id) {
    tal_sym_entry_t* e = existing(id);
    return e && e->path.load(std::memory_order_acquire);
}

int tal_sym_segs(int64_t id, const int64_t** ids) {
    tal_sym_entry_t* e = existing(id);
    tal_sym_path_t* path = e ? e->path.load(std::memory_order_acquire) : nullptr;
    if (path == &not_split) {
        int64_t segments[segments_max], count = 0;
        for (std::string_view rest = tal_sym_text(id); !rest.empty(); ++count) {
            size_t end = std::min(rest.find('.', 1), rest.size()); // a leading dot belongs to its name
            segments[count] = tal_sym_intern(rest.substr(0, end));
            if (segments[count] < 0) return 0;
            rest.remove_prefix(std::min(end + 1, rest.size()));
        }
        shard& s = shards[0];
        std::lock_guard lock(s.adding);
        path = reinterpret_cast<tal_sym_path_t*>(keep(s, (1 + count) * sizeof(int64_t)));
        if (!path) return 0;
        path->count = count;
        std::copy_n(segments, count, path->ids);
        e->path.store(path, std::memory_order_release);
    }
    if (!path) return 0;
    if (ids) *ids = path->ids;
    return int(path->count);
}
