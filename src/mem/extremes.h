// The least and the greatest of what several threads come with.
#pragma once

#include <atomic>

// `least` is an atomic or a reference to one.
template <class Atomic, class T>
void keep_least(Atomic&& least, T x) {
    for (T seen = least.load(std::memory_order_relaxed);
         x < seen && !least.compare_exchange_weak(seen, x, std::memory_order_relaxed);) {
    }
}
template <class Atomic, class T>
void keep_greatest(Atomic&& greatest, T x) {
    for (T seen = greatest.load(std::memory_order_relaxed);
         x > seen && !greatest.compare_exchange_weak(seen, x, std::memory_order_relaxed);) {
    }
}
