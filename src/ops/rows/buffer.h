// Working memory of an operation: an array that is freed with its scope. The items are not cleared.
#pragma once

#include <utility>

#include "mem/heap.h"

template <class T>
class buffer {
public:
    buffer() = default;
    explicit buffer(int64_t n) : items(fits(n) ? static_cast<T*>(tal_alloc_raw(n * sizeof(T) + 8)) : nullptr) {}
    buffer(buffer&& other) noexcept : items(std::exchange(other.items, nullptr)) {}
    buffer& operator=(buffer&& other) noexcept {
        std::swap(items, other.items);
        return *this;
    }
    ~buffer() { tal_free_raw(items); }

    // All items zero.
    static buffer zeroed(int64_t n) {
        buffer b;
        if (fits(n)) b.items = static_cast<T*>(tal_calloc_raw(n * sizeof(T) + 8));
        return b;
    }

    // Keeps the items; false without memory, and then all stays as it was.
    bool resize(int64_t n) {
        T* const moved = fits(n) ? static_cast<T*>(tal_realloc_raw(items, n * sizeof(T) + 8)) : nullptr;
        if (moved) items = moved;
        return moved != nullptr;
    }

    explicit operator bool() const { return items != nullptr; } // false when there was no memory
    T* get() const { return items; }
    T& operator[](int64_t i) const { return items[i]; }

private:
    static bool fits(int64_t n) { return uint64_t(n) < INT64_MAX / sizeof(T) - 8; }
    T* items = nullptr;
};
