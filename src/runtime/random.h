// Random numbers: one seed for the process, a stream of its own for every thread.
#pragma once

#include <cstddef>
#include <cstdint>

// A 128-bit linear congruential state with a permuted output (PCG64 DXSM).
struct tal_rng {
    static constexpr uint64_t multiplier = 0xda942042e4dd58b5;
    unsigned __int128 state, increment;

    uint64_t next() {
        uint64_t high = uint64_t(state >> 64), low = uint64_t(state) | 1;
        high ^= high >> 32;
        high *= multiplier;
        high ^= high >> 48;
        state = state * multiplier + increment;
        return high * low;
    }
    // As if so many numbers had been drawn: the step is repeated by squaring.
    void skip(uint64_t n) {
        unsigned __int128 factor = multiplier, sum = increment;
        for (; n; n >>= 1) {
            if (n & 1) state = state * factor + sum;
            sum *= factor + 1;
            factor *= factor;
        }
    }
    // Uniform in [0, n), without the bias of a remainder; 0 for n = 0.
    uint64_t below(uint64_t n) {
        unsigned __int128 product = (unsigned __int128)next() * n;
        if (uint64_t(product) < n) {
            for (uint64_t least = -n % n; uint64_t(product) < least;) product = (unsigned __int128)next() * n;
        }
        return uint64_t(product >> 64);
    }
    double part_of(double limit) {
        return double(next() >> 11) * (limit * 0x1p-53);
    } // which rounding may make all of it
};

// The calling thread's stream, started anew after a seed. A loop that draws many numbers keeps the reference.
tal_rng& tal_rand();
// For GUIDs: different in every process, until somebody sets a seed, from which they follow then like all else.
tal_rng& tal_rand_guids();
// Restarts every thread's stream; what the calling thread draws from here on follows from the seed alone.
uint64_t tal_rand_seed(uint64_t seed, bool guids_too = true);

inline uint64_t tal_rand_u64() { return tal_rand().next(); }
inline uint64_t tal_rand_below(uint64_t n) { return tal_rand().below(n); }

// From the system's own source, which nobody can foresee: for keys, masks and nonces.
void tal_rand_system(void* bytes, size_t n);
