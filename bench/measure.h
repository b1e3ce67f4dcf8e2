// How benchmarks measure and report: ours and a named peer in the same run, the best of several on both sides,
// because what disturbs a run only ever makes it slower.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>

// Seconds of the quickest of `runs` calls.
template <class F>
double best_of(int runs, F&& f) {
    double best = 1e99;
    for (int i = 0; i < runs; ++i) {
        const auto start = std::chrono::steady_clock::now();
        f();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// Keeps the compiler from leaving out the work that made `value`.
template <class T>
void keep(T&& value) {
    asm volatile("" : : "g"(&value) : "memory");
}

// "sum of 100m longs                          31.20 ms   plain loop       58.90 ms    1.89 times as fast"
inline void compare(const char* what, double ours, const char* peer, double theirs) {
    std::printf("%-40s %10.3f ms   %-16s %10.3f ms   %6.2f times as fast\n", what, ours * 1e3, peer, theirs * 1e3,
                theirs / ours);
    std::fflush(stdout);
}
