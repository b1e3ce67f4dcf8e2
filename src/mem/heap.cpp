// What dies with a value, what a copy shares, and raw memory. The blocks themselves come from mem/blocks.h.
#include "mem/heap.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "mem/blocks.h"
#include "mem/copy.h"
#include "mem/last_owner.h"

bool tal_parallel_flag = false;

namespace {

void (*free_mapped)(tal_t*);
void (*finish_qfn)(tal_t*);
bool (*takes_over)(tal_t*);
void (*free_graph)(tal_t*);
void (*free_many)(tal_t** items, int64_t n);
void (*free_hnsw)(tal_t*);
bool (*clone_hnsw)(tal_t*);

bool is_string_atom(const tal_t* v) { return v->type == -TAL_STR; }
bool is_hnsw(const tal_t* v) { return v->type == -TAL_I64 && (v->attrs & TAL_ATTR_HNSW); }

// Items in the data that own a reference each.
int64_t owned_items(const tal_t* v) {
    switch (v->type) {
    case TAL_LIST:
    case TAL_TABLE:
    case TAL_DICT:
    case TAL_QFN: return v->len;
    case TAL_MAPCOMMON: return 2;
    case TAL_LAMBDA: return 7;
    case TAL_INDEX: return v->bytes[0];
    default: return v->type >= TAL_PARTED && v->type < TAL_MAPCOMMON ? v->len : 0;
    }
}

// Calls f(slot) for each place where v keeps a reference of its own: the one list of what every kind
// of value refers to. A slot may be empty.
template <class F>
void each_owned(tal_t* v, F&& f) {
    if (tal_is_slice(v)) return f(v->parent);
    if (tal_has_index(v)) f(v->index);
    if (v->type == TAL_STR) return f(v->pool);
    if (v->type == TAL_ERROR) return f(v->payload);
    if (is_string_atom(v)) {
        // 1 to 7 in the low byte is the length of a text kept in the header.
        if (v->i64 && (v->u8 == 0 || v->u8 > 7)) f(reinterpret_cast<tal_t*&>(v->i64));
        return;
    }
    auto** slots = reinterpret_cast<tal_t**>(v + 1);
    int64_t n = owned_items(v);
    for (int64_t i = 0; i < n; ++i) {
        if (v->type == TAL_LAMBDA && i == 4) continue; // a plain number
        f(slots[i]);
    }
}

// By type, the attribute bits with which a value refers to others; every_bit for kinds that always may.
constexpr uint8_t every_bit = 0xff;
constexpr auto referring_bits = [] {
    std::array<uint8_t, 256> bits;
    bits.fill(every_bit);
    for (int type = TAL_B8; type <= TAL_ENUM; ++type) {
        bits[type] = TAL_ATTR_SLICE | TAL_ATTR_INDEX;
        bits[uint8_t(-type)] = 0;
    }
    bits[uint8_t(-TAL_I64)] = TAL_ATTR_HNSW;
    bits[TAL_UNARY] = bits[TAL_BINARY] = bits[TAL_VARY] = bits[TAL_SEL] = 0;
    return bits;
}();
bool refers_to_nothing(const tal_t* v) {
    // No counted value has the top bit, so with it set the test also holds for values without attributes.
    return !(referring_bits[uint8_t(v->type)] & (v->attrs | 0x80));
}

[[gnu::noinline]] void give_back_slow(tal_t* v) {
    if (tal_mmod(v) == TAL_MMOD_HEAP) return block_delete_slow(v);
    if (free_mapped) free_mapped(v);
}
void give_back(tal_t* v) {
    if (!block_stack(v)) give_back_slow(v);
}

// Drops one reference; true when it was the last.
bool drop(tal_t* v) {
    if (!v || (v->attrs & TAL_ATTR_NOREF)) return false;
    return (tal_parallel_flag ? __atomic_fetch_sub(&v->rc, 1, __ATOMIC_ACQ_REL) : v->rc--) == 1;
}

// Values that died and still hold references, linked through word[1], which no kind needs any more
// by then. However deep a list is nested, freeing it takes no stack.
struct graveyard {
    tal_t* top = nullptr;

    void add(tal_t* v) {
        if (refers_to_nothing(v)) return give_back(v);
        if (v->type == TAL_QFN && takes_over && takes_over(v)) return;
        if (v->type == TAL_STR && !tal_is_slice(v)) {
            if (drop(v->pool)) give_back(v->pool);
        } else if (v->type == TAL_QFN && finish_qfn) {
            finish_qfn(v);
        } else if (v->type == TAL_LAZY && free_graph) {
            free_graph(v);
        } else if (is_hnsw(v) && free_hnsw) {
            free_hnsw(v);
        }
        v->word[1] = reinterpret_cast<uint64_t>(top);
        top = v;
    }

    void empty() {
        while (tal_t* v = top) {
            top = reinterpret_cast<tal_t*>(v->word[1]);
            constexpr int64_t many = 1 << 16;
            if (v->type == TAL_STR && !tal_is_slice(v)) v->pool = nullptr;
            if (v->type == TAL_LIST && v->len >= many && !tal_is_slice(v))
                (free_many ? free_many : tal_release_plain)(reinterpret_cast<tal_t**>(v + 1), v->len);
            each_owned(v, [&](tal_t* child) {
                if (drop(child)) add(child);
            });
            give_back(v);
        }
    }
};

[[gnu::noinline]] void free_with_references(tal_t* v) {
    graveyard dead;
    constexpr int64_t few = 64;
    if (v->type == TAL_LIST && v->len <= few && !(v->attrs & (TAL_ATTR_SLICE | TAL_ATTR_INDEX))) { // mostly
        for (tal_t **item = reinterpret_cast<tal_t**>(v + 1), **end = item + v->len; item != end; ++item)
            if (drop(*item)) dead.add(*item);
        give_back(v);
    } else {
        dead.add(v);
    }
    dead.empty();
}

// Bytes of data that a copy of v needs.
uint64_t data_bytes(const tal_t* v) {
    if (v->type < 0) return v->type == -TAL_GUID ? 16 : 0;
    if (tal_is_vector(v)) return uint64_t(v->len) * tal_width(v);
    if (v->type == TAL_LIST || (v->type >= TAL_PARTED && v->type < TAL_MAPCOMMON)) return uint64_t(v->len) * 8;
    return tal_order(v) ? tal_block_bytes(v) : 0; // static objects have no block
}

} // namespace

void tal_free_counted(tal_t* v) {
    if (refers_to_nothing(v)) return give_back(v);
    free_with_references(v);
}
void tal_free(tal_t* v) {
    if (v && !(v->attrs & TAL_ATTR_NOREF)) tal_free_counted(v);
}

// References to one value that many items hold, dropped together: the threads would wait for each other at every one.
struct shared_references {
    tal_t* of = nullptr;
    int32_t n = 0;

    void add(tal_t* v) {
        if (v != of) drop_all(), of = v;
        ++n;
    }
    void drop_all() {
        if (!n) return;
        if (n > 1) __atomic_fetch_sub(&of->rc, n - 1, __ATOMIC_RELAXED);
        n = 0;
        tal_release(of);
    }
};

void tal_release_plain(tal_t** items, int64_t n) {
    shared_references same, pool; // string vectors of one origin share a pool
    constexpr int64_t ahead = 12; // they may lie all over the memory
    for (int64_t i = 0; i < n; ++i) {
        tal_t* v = items[i];
        __builtin_prefetch(items[std::min(i + ahead, n - 1)], 1);
        if (v && v == same.of) {
            items[i] = nullptr;
            ++same.n;
            continue;
        }
        const bool strings = v && v->type == TAL_STR && !tal_is_slice(v) && !tal_has_index(v);
        if (!v || (!strings && !refers_to_nothing(v)) || tal_mmod(v) != TAL_MMOD_HEAP) continue;
        items[i] = nullptr;
        if (v->attrs & TAL_ATTR_NOREF) continue;
        if (__atomic_load_n(&v->rc, __ATOMIC_ACQUIRE) != 1) {
            same.add(v);
            continue;
        }
        if (strings && v->pool && !(v->pool->attrs & TAL_ATTR_NOREF)) pool.add(v->pool);
        give_back(v);
    }
    same.drop_all();
    pool.drop_all();
}

tal_t* tal_alloc_copy(tal_t* v) {
    if (!v) return nullptr;
    uint64_t bytes = data_bytes(v);
    tal_t* copy = tal_alloc(bytes);
    if (!copy) return nullptr;
    uint8_t order = copy->order;
    *copy = *v;
    copy->order = order;
    copy->spare = 0;
    copy->rc = 1;
    if (v->type == TAL_TABLE) copy->word[0] = copy->word[1] = 0; // where it is stored: the copy is not
    if (tal_is_slice(v)) {
        // The copy is a vector of its own, so that it can be written.
        copy->attrs &= ~TAL_ATTR_SLICE;
        copy->word[0] = 0;
        copy->word[1] = v->type == TAL_LIST ? 0 : v->parent->word[1];
    }
    if (!tal_copy_or_stop(copy + 1, tal_raw_data(v), bytes) || (is_hnsw(copy) && !(clone_hnsw && clone_hnsw(copy)))) {
        block_delete(copy);
        return nullptr;
    }
    each_owned(copy, [](tal_t* child) { tal_retain(child); });
    return copy;
}

tal_t* tal_scratch_realloc(tal_t* v, uint64_t bytes) {
    if (!v) return tal_alloc(bytes);
    uint64_t used = data_bytes(v);
    if (tal_is_slice(v) || tal_mmod(v) != TAL_MMOD_HEAP) {
        tal_t* copy = tal_alloc_copy(v);
        tal_t* moved = copy ? block_resize(copy, bytes, std::min(used, bytes)) : nullptr;
        if (moved) tal_free(v);
        else tal_free(copy);
        return moved;
    }
    return block_resize(v, bytes, std::min(used, bytes));
}

// Raw memory is a byte vector's data, so whoever has it can make it a value.
void* tal_alloc_raw(uint64_t bytes) {
    tal_t* v = tal_alloc(bytes);
    if (!v) return nullptr;
    v->type = TAL_U8;
    v->len = int64_t(bytes);
    return v + 1;
}

void* tal_calloc_raw(uint64_t bytes) {
    void* p = tal_alloc_raw(bytes);
    if (p && !block_is_zeroed(static_cast<tal_t*>(p) - 1)) std::memset(p, 0, bytes);
    return p;
}

void* tal_realloc_raw(void* p, uint64_t bytes) {
    if (!p) return tal_alloc_raw(bytes);
    tal_t* v = static_cast<tal_t*>(p) - 1;
    if (tal_block_bytes(v) < bytes) {
        v = block_resize(v, bytes, uint64_t(v->len));
        if (!v) return nullptr;
    }
    v->len = int64_t(bytes);
    return v + 1;
}

void tal_free_raw(void* p) {
    if (p) block_delete(static_cast<tal_t*>(p) - 1);
}

void tal_free_set_mapped_fn(void (*fn)(tal_t*)) { free_mapped = fn; }
void tal_free_set_qfn_fin_fn(void (*fn)(tal_t*)) { finish_qfn = fn; }
void tal_free_set_takes_over_fn(bool (*fn)(tal_t*)) { takes_over = fn; }
void tal_free_set_many_fn(void (*fn)(tal_t** items, int64_t n)) { free_many = fn; }
void tal_free_set_graph_fn(void (*fn)(tal_t*)) { free_graph = fn; }
void tal_free_set_hnsw_fn(void (*release)(tal_t*), bool (*clone)(tal_t*)) {
    free_hnsw = release;
    clone_hnsw = clone;
}

int tal_heap_check() {
    const char* wanted = getenv("TAL_HEAP_CHECK");
    if (!wanted || *wanted != '1') return 0;
    int64_t alive = tal_heap_alive();
    if (alive == 0) return 0;
    fprintf(stderr, "heap: %lld values alive\n", (long long)alive);
    return 99;
}
