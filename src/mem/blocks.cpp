// The memory behind values, in three sizes:
//
//   64 bytes to 32 KiB   cut from runs: 64 KiB units that hold blocks of one size
//   64 KiB to 16 MiB     one or more units of a pool, split and merged in halves
//   32 MiB and above     a mapping of its own, whose pages are only taken when they are touched
//
//   pool, 32 MiB: | unit | unit | unit | ...  512 units      what they hold is written in a table
//                                                            outside, never in the free memory itself
//
// Each thread has a heap with pools of its own and takes blocks from it without a lock. Blocks that
// are freed lie in the freeing thread's stack (mem/heap.h) until it overflows; then each goes back to
// the unit it came from. Another thread's units are told so with one atomic bit for each block, and
// their owner finds them when it runs short.
#include "mem/blocks.h"

#ifndef TAL_BLOCKS_FROM_MALLOC

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <pthread.h>
#include <sched.h>
#include <utility>

#include "mem/limits.h"
#include "mem/mappings.h"
#include "mem/pages.h"

[[gnu::visibility(
    "hidden")]] constinit thread_local tal_block_stack tal_stacks[tal_stack_last - tal_stack_first + 1] = {};

namespace {

constexpr int unit_order = 16;
constexpr int pool_units = 1 << (pool_order - unit_order);
constexpr uint64_t unit_bytes = bytes_of(unit_order);
constexpr int units_in(int order) { return 1 << (order - unit_order); }

enum unit_kind : uint8_t { unit_inner, unit_free, unit_block, unit_run };

// What one unit holds. A block or free stretch of several units is described by its first one.
struct unit {
    unit_kind kind;
    uint8_t order;         // of the stretch, or of the small blocks in a run
    uint16_t taken;        // free: so many of its units have pages, as a rule the first ones
    uint32_t at_hand;      // run: free blocks
    unit *next, *previous; // in one of its heap's lists
    uint64_t free[16];     // run: a bit for each free block

    // Written by other threads: blocks they freed here, and the way to the owner's list of such units.
    std::atomic<uint64_t> returned[16];
    std::atomic<bool> listed;
    unit* next_returned;
};

struct heap;

struct pool {
    heap* owner;
    char* base;
    pool* next; // among those without memory
    unit units[pool_units];
};
constexpr uint64_t pool_alignment = 256 * 1024; // so that a unit knows its pool
static_assert(sizeof(pool) <= pool_alignment);

pool* pool_of(const unit* u) { return reinterpret_cast<pool*>(reinterpret_cast<uintptr_t>(u) & -pool_alignment); }
char* start_of(const unit* u) {
    pool* p = pool_of(u);
    return p->base + (u - p->units) * int64_t(unit_bytes);
}

struct unit_list {
    unit* first;
    void add(unit* u) {
        u->next = first;
        u->previous = nullptr;
        if (first) first->previous = u;
        first = u;
    }
    void remove(unit* u) {
        (u->previous ? u->previous->next : first) = u->next;
        if (u->next) u->next->previous = u->previous;
    }
};

enum heap_state : int { heap_ownerless, heap_resting, heap_running, heap_collecting };

struct heap {
    unit_list runs[unit_order];                                      // with free blocks, by their order
    unit_list stretches[pool_order + 1];                             // free units
    pool* hollow;                                                    // pools whose addresses were given back
    std::atomic<unit*> returned;                                     // units that other threads freed blocks in
    tal_block_stack* stacks;                                         // of the thread that has the heap
    std::atomic<int64_t> made[last_order + 1], gone[last_order + 1]; // values, those counted in `stacks` apart
    std::atomic<int64_t> refills;
    std::atomic<int> state;
    uint32_t collected; // the last collection it took part in
    heap* next;         // heaps are never freed: a later thread takes over an ownerless one
};

// Only the heap's thread counts; others read.
void add(std::atomic<int64_t>& counter, int64_t n) {
    counter.store(counter.load(std::memory_order_relaxed) + n, std::memory_order_relaxed);
}

std::atomic<heap*> heaps;
thread_local heap* my_heap;

unit* unit_at(const void* p) {
    auto* owner = static_cast<pool*>(mapped_at(p).load(std::memory_order_relaxed));
    return &owner->units[(reinterpret_cast<uintptr_t>(p) & (pool_bytes - 1)) >> unit_order];
}

std::atomic<uint32_t> collections;

// ---- units of pools ------------------------------------------------------------------------------------

void settle(heap* h, unit* u, int order, int taken) {
    u->kind = unit_free;
    u->order = uint8_t(order);
    u->taken = uint16_t(taken);
    h->stretches[order].add(u);
}

bool add_pool(heap* h) {
    if (!h->hollow) {
        h->hollow = static_cast<pool*>(tal_vm_alloc_aligned(pool_alignment, pool_alignment));
        if (!h->hollow) return false;
    }
    pool* p = h->hollow;
    p->base = static_cast<char*>(tal_vm_alloc_aligned(pool_bytes, pool_bytes));
    if (!p->base) return false;
    h->hollow = p->next;
    if (huge_pages()) {
        // A thread mostly has little, and here and there: it begins with small pages. Only the program's values, which come
        // first of all, soon fill a large one.
        constexpr uint64_t few_pages = uint64_t{8} << 20;
        const uint64_t in_small_ones = h->refills ? 0 : few_pages;
        if (!h->next) tal_vm_hugepage(p->base, bytes_of(huge_page_order));
        tal_vm_hugepage(p->base + in_small_ones, pool_bytes - in_small_ones);
    }
    p->owner = h;
    mapped_at(p->base).store(p, std::memory_order_relaxed);
    settle(h, p->units, pool_order, 0);
    return true;
}

// Gives back the addresses too. The table stays: a thread that freed the last block may still be about to note it there.
void drop_pool(heap* h, unit* u) {
    h->stretches[pool_order].remove(u);
    pool* p = pool_of(u);
    mapped_at(p->base).store(nullptr, std::memory_order_relaxed);
    tal_vm_free(std::exchange(p->base, nullptr), pool_bytes);
    p->next = std::exchange(h->hollow, p);
}

void absorb_returned(heap* h);

// A stretch of 2^order bytes, the smallest free one that fits, split in halves.
unit* take_units(heap* h, int order, unit_kind kind) {
    int from = order;
    auto search = [&] {
        for (from = order; from <= pool_order && !h->stretches[from].first;) ++from;
        return from <= pool_order;
    };
    // What other threads gave back has pages, which is better than to take new ones.
    if (!search() || h->stretches[from].first->taken < units_in(order)) {
        absorb_returned(h);
        if (!search() && (!add_pool(h) || !search())) return nullptr;
    }
    unit* u = h->stretches[from].first;
    int taken = u->taken;
    const int64_t more = std::max(0, units_in(order) - taken) * int64_t(unit_bytes);
    if (!hold(more)) return nullptr;
    h->stretches[from].remove(u);
    while (from > order) {
        const int half = units_in(--from);
        settle(h, u + half, from, std::max(0, taken - half));
        taken = std::min(taken, half);
    }
    u->kind = kind;
    u->order = uint8_t(order);
    carve(int64_t(bytes_of(order)));
    return u;
}

// Lets a stretch grow in place where what follows it is free.
bool extend_units(heap* h, unit* u, int order) {
    unit* units = pool_of(u)->units;
    auto other = [&](int at) { return &units[(u - units) ^ (int64_t{1} << (at - unit_order))]; };
    if (order >= pool_order || pool_of(u)->owner != h) return false;
    int64_t more = 0;
    for (int at = u->order; at < order; ++at) {
        if (other(at) < u || other(at)->kind != unit_free || other(at)->order != at) return false;
        more += (units_in(at) - other(at)->taken) * int64_t(unit_bytes);
    }
    if (!hold(more)) return false;
    for (; u->order < order; ++u->order) {
        unit* next = other(u->order);
        h->stretches[u->order].remove(next);
        next->kind = unit_inner;
        carve(int64_t(bytes_of(u->order)));
    }
    return true;
}

// Merges the stretch with its free other halves.
void give_units(heap* h, unit* u, int order) {
    memory.carved -= int64_t(bytes_of(order));
    unit* units = pool_of(u)->units;
    int64_t i = u - units;
    int taken = units_in(order);
    for (; order < pool_order; ++order) {
        int64_t half = int64_t{1} << (order - unit_order);
        unit* other = &units[i ^ half];
        if (other->kind != unit_free || other->order != order) break;
        h->stretches[order].remove(other);
        taken += other->taken;
        units[i | half].kind = unit_inner;
        i &= ~half;
    }
    settle(h, &units[i], order, taken);
}

// ---- small blocks --------------------------------------------------------------------------------------

int blocks_in_run(int order) { return 1 << (unit_order - order); }

unit* new_run(heap* h, int order) {
    unit* u = take_units(h, unit_order, unit_run);
    if (!u) return nullptr;
    int blocks = blocks_in_run(order);
    u->order = uint8_t(order);
    u->at_hand = uint32_t(blocks);
    std::fill(u->free, u->free + 16, 0);
    std::fill(u->free, u->free + (blocks + 63) / 64, blocks < 64 ? (uint64_t{1} << blocks) - 1 : ~uint64_t{0});
    h->runs[order].add(u);
    return u;
}

// Puts up to n free blocks of the run on the stack, the first in memory on top.
uint32_t take_blocks(heap* h, unit* u, tal_block_stack& stack, uint32_t n) {
    n = std::min(n, u->at_hand);
    u->at_hand -= n;
    char* start = start_of(u);
    int order = u->order;
    tal_t **bottom = stack.blocks + stack.count, **slot = bottom + n;
    for (uint64_t* word = u->free; slot > bottom; ++word, start += uint64_t{64} << order) {
        uint64_t bits = *word;
        for (; bits && slot > bottom; bits &= bits - 1) {
            *--slot = reinterpret_cast<tal_t*>(start + (uint64_t(std::countr_zero(bits)) << order));
        }
        *word = bits;
    }
    if (!u->at_hand) h->runs[u->order].remove(u);
    stack.count += n;
    return n;
}

void give_blocks(heap* h, unit* u, int word, uint64_t bits) {
    if (!u->at_hand) h->runs[u->order].add(u);
    u->free[word] |= bits;
    u->at_hand += uint32_t(std::popcount(bits));
    // One run without a used block stays, so that a program at the border does not make and drop it in turn.
    if (u->at_hand == uint32_t(blocks_in_run(u->order)) && (u->next || u->previous)) {
        h->runs[u->order].remove(u);
        give_units(h, u, unit_order);
    }
}

// Blocks that other threads freed.
void absorb_returned(heap* h) {
    if (!h->returned.load(std::memory_order_relaxed)) return;
    for (unit* u = h->returned.exchange(nullptr, std::memory_order_acquire); u;) {
        unit* next = u->next_returned;
        u->listed.exchange(false, std::memory_order_acq_rel); // from here on it may be listed again
        for (int word = 0; word < 16; ++word) {
            if (!u->returned[word].load(std::memory_order_relaxed)) continue;
            uint64_t bits = u->returned[word].exchange(0, std::memory_order_acquire);
            if (u->kind == unit_run) give_blocks(h, u, word, bits);
            else give_units(h, u, u->order);
        }
        u = next;
    }
}

void return_to_owner(heap* owner, unit* u, int word, uint64_t bits) {
    u->returned[word].fetch_or(bits, std::memory_order_release);
    if (u->listed.exchange(true, std::memory_order_acq_rel)) return;
    unit* top = owner->returned.load(std::memory_order_relaxed);
    do {
        u->next_returned = top;
    } while (!owner->returned.compare_exchange_weak(top, u, std::memory_order_release, std::memory_order_relaxed));
}

// Gives the n blocks at the bottom of the stack back to their units. h may be absent: then all are another's.
void flush(heap* h, tal_block_stack& stack, int order, uint32_t n) {
    int word_order = std::min(order + 6, unit_order); // the bytes whose blocks share a word
    for (uint32_t i = 0; i < n;) {
        // Neighbours often die together: one update for all blocks of a word.
        auto first = reinterpret_cast<uintptr_t>(stack.blocks[i]);
        uint64_t bits = 0;
        for (; i < n; ++i) {
            auto at = reinterpret_cast<uintptr_t>(stack.blocks[i]);
            if ((at ^ first) >> word_order) break;
            bits |= uint64_t{1} << ((at >> order) & 63 & (blocks_in_run(order) - 1));
        }
        unit* u = unit_at(reinterpret_cast<void*>(first));
        int word = int((first & (unit_bytes - 1)) >> word_order);
        heap* owner = pool_of(u)->owner;
        if (owner != h) return_to_owner(owner, u, word, bits);
        else if (order == unit_order) give_units(h, u, order);
        else give_blocks(h, u, word, bits);
    }
    std::copy(stack.blocks + n, stack.blocks + stack.count, stack.blocks);
    stack.count -= n;
}

// ---- heaps ---------------------------------------------------------------------------------------------

uint32_t stack_limit(int order) {
    static const uint64_t budget = [] {
        const char* text = getenv("TAL_SLAB_BUDGET");
        char* end = nullptr;
        uint64_t n = text && *text >= '0' && *text <= '9' ? strtoull(text, &end, 10) : 0;
        return n && !*end ? n : uint64_t{1} << 20;
    }();
    return uint32_t(std::clamp<uint64_t>(budget >> order, 1, std::size(tal_stacks[0].blocks)));
}

pthread_key_t at_thread_end;
std::mutex attaching; // held where the stacks of other threads are read

heap* get_heap() {
    if (my_heap) return my_heap;
    static const bool made_key = pthread_key_create(&at_thread_end, [](void*) { tal_heap_destroy(); }) == 0;
    heap* h = heaps.load(std::memory_order_acquire);
    for (; h; h = h->next) {
        int ownerless = heap_ownerless;
        if (h->state.compare_exchange_strong(ownerless, heap_running, std::memory_order_acquire)) break;
    }
    if (!h) {
        h = static_cast<heap*>(tal_vm_alloc(sizeof(heap)));
        if (!h) return nullptr;
        h->state = heap_running;
        h->next = heaps.load(std::memory_order_relaxed);
        while (!heaps.compare_exchange_weak(h->next, h, std::memory_order_release, std::memory_order_relaxed)) {
        }
    }
    for (int order = tal_stack_first; order <= tal_stack_last; ++order) {
        tal_stacks[order - tal_stack_first].limit = stack_limit(order);
    }
    {
        std::lock_guard hold(attaching);
        h->stacks = &tal_stacks[0];
    }
    if (made_key) pthread_setspecific(at_thread_end, h);
    return my_heap = h;
}

void empty_stacks(heap* h) {
    for (int order = tal_stack_first; h->stacks && order <= tal_stack_last; ++order) {
        tal_block_stack& stack = h->stacks[order - tal_stack_first];
        if (stack.count) flush(h, stack, order, stack.count);
        if (tal_t* last = std::exchange(stack.last, nullptr)) {
            stack.blocks[stack.count++] = last;
            flush(h, stack, order, 1);
        }
    }
}

// Everything free goes back to where it merges, and large free stretches give their pages to the system.
void collect(heap* h) {
    empty_stacks(h);
    absorb_returned(h);
    for (int order = tal_stack_first; order < unit_order; ++order) {
        for (unit *u = h->runs[order].first, *next; u; u = next) {
            next = u->next;
            if (u->at_hand < uint32_t(blocks_in_run(order))) continue;
            h->runs[order].remove(u);
            give_units(h, u, unit_order);
        }
    }
    for (int order = huge_page_order; order <= pool_order; ++order) {
        for (unit* u = h->stretches[order].first; u; u = u->next) {
            if (!u->taken) continue;
            tal_vm_release(start_of(u), bytes_of(order));
            memory.held -= std::exchange(u->taken, uint16_t{0}) * int64_t(unit_bytes);
        }
    }
    if (tal_address_limit() == UINT64_MAX) return;
    while (unit* u = h->stretches[pool_order].first) drop_pool(h, u);
}

template <class F>
void each_heap(F&& f) {
    for (heap* h = heaps.load(std::memory_order_acquire); h; h = h->next) f(h);
}

// Values made and freed on all threads, by order.
struct totals {
    int64_t made[last_order + 1] = {}, gone[last_order + 1] = {}, refills = 0;

    totals() {
        std::lock_guard hold(attaching);
        each_heap([&](heap* h) {
            refills += h->refills;
            for (int order = 0; order <= last_order; ++order) {
                made[order] += h->made[order];
                gone[order] += h->gone[order];
            }
            if (h->stacks) add(h->stacks);
        });
    }
    void add(tal_block_stack* stacks) {
        for (int i = 0; i <= tal_stack_last - tal_stack_first; ++i) {
            made[i + tal_stack_first] += __atomic_load_n(&stacks[i].allocs, __ATOMIC_RELAXED);
            gone[i + tal_stack_first] += __atomic_load_n(&stacks[i].frees, __ATOMIC_RELAXED);
        }
    }
};

tal_t* make_block(heap* h, int order, uint64_t data_bytes) {
    void* p = nullptr;
    if (order >= pool_order) {
        p = large_new(order, data_bytes);
    } else if (order >= unit_order) {
        if (unit* u = take_units(h, order, unit_block)) p = start_of(u);
    } else {
        absorb_returned(h);
        tal_block_stack& stack = tal_stack_for(uint8_t(order));
        for (uint32_t wanted = std::max(1u, stack.limit / 2); wanted;) {
            unit* u = h->runs[order].first;
            if (!u) u = new_run(h, order);
            if (!u) break;
            wanted -= take_blocks(h, u, stack, wanted);
        }
        if (!stack.count) return nullptr;
        add(h->refills, 1);
        return tal_alloc(data_bytes);
    }
    if (!p) return nullptr;
    add(h->refills, 1);
    add(h->made[order], 1);
    auto* v = static_cast<tal_t*>(p);
    std::memset(static_cast<void*>(v), 0, sizeof(tal_t));
    v->order = uint8_t(order);
    v->rc = 1;
    return v;
}

// What is free in other heaps or not given back yet may be enough.
template <class F>
tal_t* or_after_collecting(F&& make) {
    if (tal_t* v = make()) return v;
    tal_heap_gc();
    return make();
}

} // namespace

tal_t* tal_alloc_slow(uint64_t data_bytes) {
    int order = tal_order_for_size(data_bytes);
    heap* h = get_heap();
    if (!h || order > last_order) return nullptr;
    return or_after_collecting([&] { return make_block(h, order, data_bytes); });
}

static tal_t* start_of_block(tal_t* v) {
    return reinterpret_cast<tal_t*>(reinterpret_cast<char*>(v) - tal_block_gap(v));
}

void block_delete_slow(tal_t* v) {
    int order = tal_order(v);
    heap* h = get_heap();
    if (!h) return;
    if (order <= tal_stack_last) {
        tal_block_stack& stack = tal_stack_for(uint8_t(order));
        flush(h, stack, order, (stack.count + 1) / 2);
        return block_delete(v);
    }
    add(h->gone[order], 1);
    if (order >= pool_order) return large_delete(v);
    unit* u = unit_at(start_of_block(v));
    if (pool_of(u)->owner == h) give_units(h, u, order);
    else return_to_owner(pool_of(u)->owner, u, 0, 1);
}

tal_t* block_resize(tal_t* v, uint64_t data_bytes, uint64_t used_bytes) {
    int before = tal_order(v), order = tal_order_for_size(data_bytes);
    const uint64_t gap = tal_block_gap(v);
    const bool has_moved = gap != 0;
    if (has_moved && tal_block_bytes(v) + gap >= data_bytes) { // the room is there
        if (order < before || gap >= used_bytes / 2) {
            void* const start = start_of_block(v);
            return static_cast<tal_t*>(std::memmove(start, v, sizeof(tal_t) + used_bytes));
        }
        data_bytes = std::max(data_bytes, bytes_of(before)); // but it would soon be full again
    }
    tal_t* moved;
    if (before >= pool_order && order >= pool_order && !has_moved) {
        moved = or_after_collecting([&] { return large_resize(v, order, data_bytes, used_bytes); });
    } else if (before >= unit_order && order > before && !has_moved && my_heap &&
               extend_units(my_heap, unit_at(v), order)) {
        moved = v;
    } else {
        moved = tal_alloc(data_bytes);
        if (!moved) return nullptr;
        const uint8_t own = moved->order;
        std::memcpy(static_cast<void*>(moved), v, sizeof(tal_t) + used_bytes);
        moved->order = own;
        block_delete(v);
        return moved;
    }
    if (!moved) return nullptr;
    heap* h = get_heap();
    if (!h) return moved;
    add(h->gone[before], 1);
    add(h->made[order], 1);
    moved->order = uint8_t(order);
    return moved;
}

bool block_is_zeroed(const tal_t* fresh) { return tal_order(fresh) >= pool_order && large_is_zeroed(fresh); }

void heap_rest() {
    heap* h = my_heap;
    if (!h) return;
    if (uint32_t now = collections; h->collected != now) {
        collect(h);
        h->collected = now;
    }
    h->state.store(heap_resting, std::memory_order_release);
}

void heap_resume() {
    if (!my_heap) return;
    for (int resting = heap_resting;
         !my_heap->state.compare_exchange_weak(resting, heap_running, std::memory_order_acquire);
         resting = heap_resting) {
        sched_yield(); // another thread collects it
    }
}

void tal_heap_init() { get_heap(); }

void tal_heap_destroy() {
    heap* h = my_heap;
    if (!h) return;
    collect(h);
    {
        std::lock_guard hold(attaching);
        for (int order = tal_stack_first; order <= tal_stack_last; ++order) {
            tal_block_stack& stack = tal_stacks[order - tal_stack_first];
            add(h->made[order], stack.allocs);
            add(h->gone[order], stack.frees);
            stack.allocs = stack.frees = stack.limit = 0;
        }
        h->stacks = nullptr;
    }
    pthread_setspecific(at_thread_end, nullptr);
    my_heap = nullptr;
    h->state.store(heap_ownerless, std::memory_order_release);
}

void tal_heap_gc() {
    large_forget();
    uint32_t now = ++collections; // threads that are busy collect for themselves before they next sleep
    const auto each_idle_heap = [](auto&& f) {
        each_heap([&](heap* h) {
            if (h == my_heap) return f(h);
            for (int idle : {heap_resting, heap_ownerless}) {
                int state = idle;
                if (!h->state.compare_exchange_strong(state, heap_collecting, std::memory_order_acquire)) continue;
                f(h);
                return h->state.store(idle, std::memory_order_release);
            }
        });
    };
    each_idle_heap(empty_stacks); // they have blocks of each other, one of which keeps a whole stretch from merging
    each_idle_heap([now](heap* h) {
        collect(h);
        h->collected = now;
    });
}

void tal_mem_stats(tal_mem_stats_t* stats) {
    totals all;
    *stats = {.direct_bytes = memory.large_bytes,
              .direct_count = memory.large_count,
              .sys_bytes = memory.held,
              .sys_peak = memory.held_peak};
    for (int order = 0; order <= last_order; ++order) {
        stats->allocs += all.made[order];
        stats->frees += all.gone[order];
        if (order < pool_order) stats->bytes_in_use += (all.made[order] - all.gone[order]) << order;
    }
    stats->bytes_in_use += stats->direct_bytes;
    stats->peak_bytes = std::max<int64_t>(memory.carved_peak, stats->bytes_in_use);
    stats->slab_hits = stats->allocs - all.refills;
}

uint64_t tal_heap_pool_bytes() { return uint64_t(std::max<int64_t>(0, memory.held)); }

int64_t tal_heap_alive() {
    totals all;
    int64_t alive = 0;
    for (int order = 0; order <= last_order; ++order) alive += all.made[order] - all.gone[order];
    return alive;
}

void tal_heap_set_limit(uint64_t bytes) { memory.limit = int64_t(bytes); }

#endif
