// Numbers distinct 64-bit words in the order in which they come: a hash table that grows with what is
// in it, for one thread.
#pragma once

#include <algorithm>
#include <cstring>

#include "ops/buffer.h"

// Taken anew by each process, so that nobody can choose keys that collide.
extern const uint64_t code_seed;

inline uint64_t code_hash(uint64_t code) {
    __extension__ using wide = unsigned __int128;
    wide product = wide(code ^ code_seed) * 0x9e3779b97f4a7c15u;
    return uint64_t(product) ^ uint64_t(product >> 64);
}

class code_table {
public:
    int64_t count() const { return used; }
    const uint64_t* codes() const { return code.get(); } // by number

    // The numbers of n codes; false without memory.
    bool numbers(const uint64_t* words, int64_t n, uint32_t* out) {
        if (2 * (used + n) > slots && !grow(used + n)) return false;
        for (int64_t i = 0; i < n; ++i) {
            uint64_t at = code_hash(words[i]) & uint64_t(slots - 1);
            for (;; at = (at + 1) & uint64_t(slots - 1)) {
                uint32_t id = slot[at];
                if (id == 0) {
                    code[used] = words[i];
                    slot[at] = id = uint32_t(++used);
                }
                if (code[id - 1] == words[i]) {
                    out[i] = id - 1;
                    break;
                }
            }
        }
        return true;
    }
    void forget() {
        if (used) memset(slot.get(), 0, slots * sizeof(uint32_t));
        used = 0;
    }

private:
    bool grow(int64_t wanted) {
        int64_t larger = 4096;
        while (larger < 2 * wanted) larger *= 2;
        auto new_slot = buffer<uint32_t>::zeroed(larger);
        buffer<uint64_t> new_code(larger / 2);
        if (!new_slot || !new_code) return false;
        if (used) memcpy(new_code.get(), code.get(), used * sizeof(uint64_t));
        for (int64_t k = 0; k < used; ++k) {
            uint64_t at = code_hash(code[k]) & uint64_t(larger - 1);
            while (new_slot[at]) at = (at + 1) & uint64_t(larger - 1);
            new_slot[at] = uint32_t(k + 1);
        }
        slot = std::move(new_slot);
        code = std::move(new_code);
        slots = larger;
        return true;
    }

    buffer<uint32_t> slot; // number + 1
    buffer<uint64_t> code;
    int64_t slots = 0, used = 0;
};
