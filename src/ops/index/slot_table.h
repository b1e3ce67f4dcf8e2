// The hash table of the indexes: bytes of a vector, so that it is shared, copied and freed as values are.
#pragma once

#include <algorithm>
#include <bit>

#include "mem/ref.h"

// A slot holds the upper half of a value's hash and a place, which says where the value is; 0 is free:
//
//   63      32 31                        0
//   | hash    | place + 1                |
//
// Where a slot is, the hash's top bits say, so the table doubles without a look at the values.
struct slot_table {
    uint64_t* slots;
    uint64_t mask;
    int shift;

    explicit slot_table(const tal_t* bytes)
        : slots(reinterpret_cast<uint64_t*>(const_cast<tal_t*>(bytes) + 1)), mask(uint64_t(bytes->len) / 8 - 1),
          shift(32 - std::countr_one(mask)) {}

    static constexpr int64_t most_places = UINT32_MAX - 1;
    static uint64_t filled(uint64_t hash, int64_t place) { return hash >> 32 << 32 | uint64_t(place + 1); }

    uint64_t home(uint64_t hash) const { return hash >> 32 >> shift; }
    void prefetch(uint64_t hash) const { __builtin_prefetch(&slots[home(hash)], 1); }

    // The slot of the value that `same` accepts, else the free one where it would be.
    template <class Same>
    uint64_t& find(uint64_t hash, Same&& same) const {
        for (uint64_t at = home(hash);; at = (at + 1) & mask) {
            uint64_t& slot = slots[at];
            if (slot == 0 || (slot >> 32 == hash >> 32 && same(uint32_t(slot) - 1))) return slot;
        }
    }
};

inline ref zeroed_bytes(int64_t n) {
    void* p = tal_calloc_raw(uint64_t(n));
    return ref(p ? static_cast<tal_t*>(p) - 1 : &__tal_oom);
}
inline int64_t bytes_of_slots(int64_t values) {
    return int64_t(std::bit_ceil(uint64_t(std::max<int64_t>(values + values / 2, 16)))) * 8;
}
inline ref new_slots(int64_t values) { return zeroed_bytes(bytes_of_slots(values)); }

// Room for one value more than there are; false without memory.
inline bool slots_have_room(ref& bytes, int64_t values) {
    if ((values + 1) * 10 <= bytes->len / 8 * 7) return true;
    ref wide = zeroed_bytes(bytes->len * 2);
    if (wide.failed()) return false;
    slot_table from(bytes), to(wide);
    for (uint64_t i = 0; i <= from.mask; ++i) {
        uint64_t slot = from.slots[i];
        if (slot) to.find(slot, [](uint32_t) { return false; }) = slot;
    }
    bytes = std::move(wide);
    return true;
}
