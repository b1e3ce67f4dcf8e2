// Numbers distinct 64-bit words in the order in which they come, for one thread: a hash table that grows
// with what is in it, or for words below a limit an array with a place for each.
#pragma once

#include <algorithm>
#include <cstring>

#include "ops/rows/buffer.h"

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

    // For so many words below a limit. Where there are enough of them, they are places in an array.
    bool open(uint64_t limit, int64_t words) {
        if (limit == 0 || limit > std::min<uint64_t>(uint64_t{1} << 21, uint64_t(words))) return true;
        slot = buffer<uint32_t>::zeroed(int64_t(limit));
        direct = true;
        return bool(slot);
    }

    bool reserve(int64_t n) { return n == 0 || (direct ? grow_codes(n / 2) : grow(n)); }

    // The numbers of n codes; false without memory.
    bool numbers(const uint64_t* words, int64_t n, uint32_t* out) {
        if (direct) {
            if (used + n > room && !grow_codes(used + n)) return false;
            for (int64_t i = 0; i < n; ++i) {
                uint32_t& id = slot[int64_t(words[i])];
                if (id == 0) {
                    code[used] = words[i];
                    id = uint32_t(++used);
                }
                out[i] = id - 1;
            }
            return true;
        }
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

    // The same for codes that are all known; may run on many threads.
    void find(const uint64_t* words, int64_t n, uint32_t* out) const {
        for (int64_t i = 0; i < n; ++i) {
            uint64_t at = code_hash(words[i]) & uint64_t(slots - 1);
            while (code[slot[at] - 1] != words[i]) at = (at + 1) & uint64_t(slots - 1);
            out[i] = slot[at] - 1;
        }
    }

private:
    bool grow_codes(int64_t wanted) {
        buffer<uint64_t> larger(2 * wanted);
        if (!larger) return false;
        if (used) memcpy(larger.get(), code.get(), used * sizeof(uint64_t));
        code = std::move(larger);
        room = 2 * wanted;
        return true;
    }
    bool grow(int64_t wanted) {
        int64_t larger = 64; // a few have more room, as long as it stays in the cache: then hardly any meet
        while (larger < 2 * wanted || (larger < 4 * wanted && larger < 1 << 16)) larger *= 2;
        auto new_slot = buffer<uint32_t>::zeroed(larger);
        if (!new_slot || !grow_codes(larger / 4)) return false;
        for (int64_t k = 0; k < used; ++k) {
            uint64_t at = code_hash(code[k]) & uint64_t(larger - 1);
            while (new_slot[at]) at = (at + 1) & uint64_t(larger - 1);
            new_slot[at] = uint32_t(k + 1);
        }
        slot = std::move(new_slot);
        slots = larger;
        return true;
    }

    buffer<uint32_t> slot; // number + 1
    buffer<uint64_t> code;
    int64_t slots = 0, used = 0, room = 0;
    bool direct = false;
};
