// Large values and the account of memory.
#include "mem/mappings.h"

#ifndef TAL_BLOCKS_FROM_MALLOC

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <new>
#include <sys/mman.h>
#include <utility>

#include "mem/dead_pages.h"
#include "mem/extremes.h"
#include "mem/limits.h"
#include "mem/pages.h"

std::atomic<void*> address_map[uint64_t{1} << (48 - pool_order)];
memory_held memory;

namespace {

constexpr int64_t spare = int64_t{64} << 20; // for whoever doesn't ask, the system's own tables among them

// Items begin with a line of the cache, since loops take a whole one at a time and would read two for it. So the header
// stands half a line behind the start, and there is one page more for what this moves out at the end.
constexpr int64_t header_at = tal_large_header;
static_assert(pool_bytes == tal_large_block);

int64_t whole_pages(uint64_t data_bytes) {
    return int64_t((header_at + sizeof(tal_t) + data_bytes + 4095) & -uint64_t{4096});
}

// As a rule addresses cost nothing, and a value has room to grow up to its order. Where they are limited it gets no more than
// it asks for.
int64_t addresses_for(int order, int64_t pages) {
    return tal_address_limit() == UINT64_MAX ? whole_huge_pages(int64_t(bytes_of(order)) + 4096) : pages;
}

// The heap takes so much at a time before it asks the system again what is left.
int64_t worth_asking() {
    static const int64_t bytes = std::clamp(int64_t(tal_physical_memory() / 32), int64_t{4} << 20, int64_t{64} << 20);
    return bytes;
}

struct large : large_pages {
    int64_t resident = 0;                       // the part that may be filled
    int64_t full = 0;                           // so much of the part is known to be filled
    large *next = nullptr, *previous = nullptr; // among those that live

    tal_t* value() const { return reinterpret_cast<tal_t*>(p + header_at); }
};

large* large_at(const tal_t* v) { return static_cast<large*>(mapped_at(v).load(std::memory_order_relaxed)); }

// Those that live. What they were given and have not filled yet is not to be promised to others.
class living {
public:
    void add(large* it) {
        std::lock_guard hold(lock);
        it->full = std::min(it->full, it->resident);
        it->previous = nullptr;
        if ((it->next = first)) first->previous = it;
        first = it;
    }
    void remove(large* it) {
        std::lock_guard hold(lock);
        (it->previous ? it->previous->next : first) = it->next;
        if (it->next) it->next->previous = it->previous;
    }
    int64_t to_fill() {
        int64_t all = 0;
        std::lock_guard hold(lock);
        for (large* it = first; it; it = it->next) {
            for (int64_t at = it->full; at < it->resident; at += looked_at * page) {
                const int64_t n = std::min(it->resident - at, looked_at * page), empty = empty_bytes(it->p + at, n);
                if (!empty && it->full == at) it->full += n;
                all += empty;
            }
        }
        return all;
    }

private:
    static constexpr int64_t page = 4096, looked_at = 1 << 16;
    int64_t empty_bytes(char* from, int64_t bytes) {
        if (mincore(from, size_t(bytes), seen) != 0) return 0;
        return page * std::count_if(seen, seen + bytes / page, [](unsigned char state) { return !(state & 1); });
    }
    std::mutex lock;
    large* first = nullptr;
    unsigned char seen[looked_at] = {};
};
constinit living alive;

void enter(large* it) {
    mapped_at(it->p).store(it, std::memory_order_relaxed);
    alive.add(it);
    carve(it->resident);
    memory.large_bytes += it->resident;
    ++memory.large_count;
}
void leave(large* it) {
    alive.remove(it);
    mapped_at(it->p).store(nullptr, std::memory_order_relaxed);
    memory.carved -= it->resident;
    memory.large_bytes -= it->resident;
    --memory.large_count;
}

// Addresses that suffice for the order, with as many of the pages as there are without asking the system.
bool place(large_pages& it, int order, int64_t pages) {
    if (const std::optional<page_row> row = dead.take(pages)) {
        it = large_pages(*row);
    } else {
        const int64_t addresses = addresses_for(order, pages);
        if (!it.map(addresses) && (dead.give_back(), !it.map(addresses))) return false; // they may be limited
    }
    dead.serve(it, pages);
    return true;
}

// Whether so much can still be had, beside what was given and is not filled yet. How much that is, all pages that were
// written tell as long as nobody else writes many; libraries do.
bool is_left(int64_t bytes) {
    const int64_t rest = int64_t(tal_available_memory()) - bytes, given = memory.held + tal_library_memory;
    if (rest >= given) return true; // though nothing of it were filled
    const int64_t filled = int64_t(tal_written_memory()) - tal_expanded_memory;
    return rest >= std::max<int64_t>(0, given - filled) && rest >= alive.to_fill();
}

// What the heap may take without asking: `held` may grow up to here, unless much was given back meanwhile.
std::atomic<int64_t> granted = 0;
bool is_granted(int64_t now, int64_t bytes) {
    const int64_t known = granted.load(std::memory_order_relaxed);
    return now <= known && known - now + bytes <= 2 * worth_asking();
}
int64_t still_granted() {
    const int64_t now = memory.held;
    return is_granted(now, 0) ? granted - now : 0;
}

thread_local const void* zeroed;

// What did not fit a moment ago is refused without asking again: who makes many items may see only in the end that some
// were not made. It holds for one thread, until anything has gone that was there when it asked. What was expanded then
// may have gone and come back, and would give way now.
class refusal {
public:
    bool covers(int64_t bytes) const {
        return at && pages() >= had_pages && values() >= had_values && bytes >= refused && memory_limit() <= limit &&
               milliseconds() - at < valid;
    }
    // This thread does, as a rule in the middle of an allocation. For what that takes nobody is asked.
    static inline constinit thread_local bool asks = false;

    // Whether it fits, after all that nobody needs has gone.
    template <class F>
    bool fits_in_the_end(int64_t bytes, F&& fits) {
        constexpr int often = 4; // other threads may fill again and again what gives way
        const auto now = [&] {
            for (int turn = 0; turn < often; ++turn) {
                refused = bytes, limit = memory_limit(), had_values = values(),
                had_pages = pages() + tal_expanded_memory;
                asks = true;
                const bool does_fit = fits();
                asks = false;
                if (does_fit) return true;
                // What goes while the figures are read, one after another, may be missing in all of them.
                if (pages() + tal_expanded_memory >= had_pages) break;
            }
            return false;
        };
        at = 0;
        if (now()) return true;
        dead.give_back();
        if (now()) return true;
        for (int turn = 0; turn < often && tal_vm_give_way && tal_vm_give_way(); ++turn)
            if (now()) return true;
        at = milliseconds();
        return false;
    }

private:
    static constexpr int64_t valid = 20; // milliseconds
    static int64_t pages() { return memory.held + tal_library_memory; }
    static int64_t values() { return memory.carved + tal_library_memory; }
    int64_t at = 0, refused = 0, limit = 0, had_pages = 0, had_values = 0;
};

// Counted before anybody else looks: threads that take at the same time are not to be given the same pages.
bool take_granted(int64_t bytes) {
    int64_t before = memory.held, now;
    do {
        now = before + bytes;
        if (bytes > 0 && (now > memory_limit() || !is_granted(now, bytes))) return false;
    } while (!memory.held.compare_exchange_weak(before, now));
    keep_greatest(memory.held_peak, now);
    return true;
}

// More pages for one that lives: where it is, or at other addresses, to which those of the dead can come.
bool grow(large* it, int order, int64_t pages) {
    large_pages next;
    if ((pages <= it->addresses && dead.empty()) || !next.map(addresses_for(order, pages))) {
        const int64_t more = pages - it->pages;
        if (!hold(more)) return false;
        if (pages > it->addresses && !it->extend(pages)) return memory.held -= more, false;
        it->pages = pages;
        return true;
    }
    next.leave_room_for(*it);
    dead.serve(next, pages);
    const int64_t served = next.pages - it->pages;
    bool done = hold(pages - next.pages);
    if (done) {
        leave(it); // first: as soon as the pages have moved, another thread may get these addresses
        if ((done = next.take_all(*it))) static_cast<large_pages&>(*it) = next, it->pages = pages;
        else memory.held -= pages - next.pages;
        enter(it);
    }
    if (!done) next.unmap(), memory.held -= served;
    return done;
}

} // namespace

int64_t milliseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return now.tv_sec * 1000 + now.tv_nsec / 1000000 + 1;
}

int64_t memory_limit() {
    int64_t set = memory.limit.load(std::memory_order_relaxed);
    if (set) return set;
    static const auto machine = int64_t(tal_physical_memory() + tal_swap_space());
    return machine;
}

void carve(int64_t bytes) {
    keep_greatest(memory.carved_peak, memory.carved.fetch_add(bytes, std::memory_order_relaxed) + bytes);
}

bool hold(int64_t bytes) {
    // The system gives addresses freely and kills when the pages run out, so what takes long to fill
    // is asked for beforehand.
    // Small ones ask each time that together they took as much.
    if (take_granted(bytes)) return true;
    static thread_local refusal refused;
    static std::mutex one_by_one;
    const int64_t more = std::max(bytes, worth_asking());
    return !refused.covers(more) && refused.fits_in_the_end(more, [&] {
        const std::lock_guard turn(one_by_one);
        if (take_granted(bytes)) return true; // by now
        if (memory.held + bytes > memory_limit() || !is_left(more + spare)) return false;
        const int64_t now = memory.held += bytes;
        granted = now + more - bytes;
        keep_greatest(memory.held_peak, now);
        return true;
    });
}

bool tal_vm_has_room(size_t bytes) {
    static thread_local refusal refused;
    if (refusal::asks) return true;
    if (refused.covers(int64_t(bytes))) return false;
    // What was promised a moment ago is there still, though the system has taken a little of what is spared.
    const int64_t spared = bytes ? spare : spare / 4 * 3;
    const auto fits = [&] {
        return bytes <= tal_free_addresses() && is_left(int64_t(bytes) + still_granted() + spared);
    };
    return refused.fits_in_the_end(int64_t(bytes), fits) ||
           (tal_heap_gc(), refused.fits_in_the_end(int64_t(bytes), fits));
}

bool huge_pages() {
    static const bool wanted = [] {
        const char* text = getenv("TAL_HEAP_HUGEPAGE");
        return !text || *text != '0';
    }();
    return wanted;
}

tal_t* large_new(int order, uint64_t data_bytes) {
    if (order > last_order) return nullptr;
    zeroed = nullptr;
    const int64_t bytes = whole_pages(data_bytes), pages = whole_huge_pages(bytes);
    auto* it = new (std::nothrow) large;
    if (!it) return nullptr;
    if (!place(*it, order, pages) || !hold(pages - it->pages)) {
        memory.held -= it->pages;
        it->unmap();
        delete it;
        return nullptr;
    }
    if (!it->pages) zeroed = it->value();
    it->pages = pages;
    it->resident = bytes;
    enter(it);
    return it->value();
}

void large_delete(tal_t* v) {
    large* it = large_at(v);
    leave(it);
    dead.keep(*it);
    delete it;
}

// Moves the pages, not the bytes, and only where the addresses end or those of others are to be had.
tal_t* large_resize(tal_t* v, int order, uint64_t data_bytes, uint64_t used_bytes) {
    if (order > last_order) return nullptr;
    large* it = large_at(v);
    const int64_t needed = whole_pages(data_bytes), most = int64_t(bytes_of(order)) + 4096;
    const auto resize = [&](int64_t bytes) {
        const int64_t pages = whole_huge_pages(bytes);
        if (pages > it->pages && !grow(it, order, pages)) return false;
        leave(it);
        if (pages < it->pages) memory.held -= it->pages - pages, it->cut(pages);
        it->resident = bytes;
        enter(it);
        return true;
    };
    const int64_t wanted = std::min(whole_pages(used_bytes + used_bytes / 8), most); // whoever grows does so again
    return resize(std::max(needed, wanted)) || resize(needed) ? it->value() : nullptr;
}

uint64_t tal_large_bytes(const tal_t* v) {
    const large* it = tal_mmod(v) == TAL_MMOD_HEAP ? large_at(v) : nullptr;
    if (!it) return bytes_of(tal_order(v)) - sizeof(tal_t) - tal_block_gap(v);
    return uint64_t(it->p + it->resident - reinterpret_cast<const char*>(v + 1));
}

bool large_is_zeroed(const tal_t* fresh) { return fresh == zeroed; }
void large_forget() { dead.give_back(); }
void tal_vm_offer() { dead.offer(); }

#endif
