// A vector that is read from end to end, on any threads. The items of a compressed file are expanded stretch by stretch,
// and each is read while the processor's cache still holds it.
#pragma once

#include <atomic>
#include <utility>

#include "mem/pages.h"
#include "mem/value.h"

// What whoever maps compressed files does for such a reader. Null from `begin` where the items can be read as they are.
struct stretch_source {
    void* (*begin)(const tal_t* v) = nullptr;
    const char* (*find)(void* reading, const char* from, const char* to) = nullptr; // where these bytes lie meanwhile
    void (*end)(void* reading) = nullptr;
    // These bytes will be read, and not what lies around them.
    void (*only)(const tal_t* v, const char* from, const char* to) = nullptr;
    int64_t (*to_fill)(const tal_t* v) = nullptr; // bytes that are not expanded, or have given way
};
inline stretch_source mapped_stretches;
inline int64_t bytes_to_fill(const tal_t* v) {
    return tal_mmod(v) == TAL_MMOD_MAPPED ? mapped_stretches.to_fill(v) : 0;
}
// Whether so much may be read in any order: what was expanded is not to come and go meanwhile, for minutes.
template <class F>
bool has_room_to_stay(F&& to_fill) {
    const auto fits = [&] { return tal_vm_has_room_for(to_fill()); };
    return fits() && fits(); // the room may have been made by closing just these
}

// While it lives, this thread reads items here and there: of what is not expanded it wants no more than lies close to them.
// The fences keep `now` where it is: a handler of faults looks at it, of which the compiler knows nothing.
class reads_few_items {
public:
    explicit reads_few_items(bool few) : before(std::exchange(now, now || few)) {
        std::atomic_signal_fence(std::memory_order_seq_cst);
    }
    ~reads_few_items() {
        std::atomic_signal_fence(std::memory_order_seq_cst);
        now = before;
    }
    reads_few_items(const reads_few_items&) = delete;
    static inline constinit thread_local bool now = false;

private:
    const bool before;
};

template <class Item>
class stretches {
public:
    explicit stretches(const tal_t* v)
        : items(tal_data<Item>(v)), reading(tal_mmod(v) == TAL_MMOD_MAPPED ? mapped_stretches.begin(v) : nullptr) {}
    ~stretches() {
        if (reading) mapped_stretches.end(reading);
    }
    stretches(const stretches&) = delete;

    // Each item is asked for once.
    const Item* at(int64_t start, int64_t end) const {
        if (!reading) return items + start;
        const auto bytes = [&](int64_t i) { return reinterpret_cast<const char*>(items + i); };
        return reinterpret_cast<const Item*>(mapped_stretches.find(reading, bytes(start), bytes(end)));
    }

private:
    const Item* items;
    void* reading;
};
