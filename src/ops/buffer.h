// Working memory of an operation: an array that is freed with its scope. The items are not cleared.
#pragma once

#include <utility>

#include "mem/heap.h"
#include "runtime/os.h"

template <class T>
class buffer {
public:
    buffer() = default;
    explicit buffer(int64_t n) : buffer(n, false) {}
    buffer(buffer&& other) noexcept
        : items(std::exchange(other.items, nullptr)), mapped(std::exchange(other.mapped, 0)) {}
    buffer& operator=(buffer&& other) noexcept {
        std::swap(items, other.items);
        std::swap(mapped, other.mapped);
        return *this;
    }
    ~buffer() {
        if (mapped) tal_vm_free(items, mapped);
        else tal_free_raw(items);
    }

    // All items zero; in a long array, pages that nobody writes cost nothing.
    static buffer zeroed(int64_t n) { return buffer(n, true); }

    explicit operator bool() const { return items != nullptr; } // false when there was no memory
    T* get() const { return items; }
    T& operator[](int64_t i) const { return items[i]; }

private:
    // Long arrays are pages of their own, which the system hands out zeroed and in large pieces.
    static constexpr uint64_t large_page = 2 << 20, mapped_min = 2 * large_page;

    buffer(int64_t n, bool zero) {
        if (uint64_t(n) > (INT64_MAX - large_page) / sizeof(T)) return;
        uint64_t bytes = n * sizeof(T) + 8;
        if (bytes < mapped_min) {
            items = static_cast<T*>(zero ? tal_calloc_raw(bytes) : tal_alloc_raw(bytes));
            return;
        }
        mapped = (bytes + large_page - 1) / large_page * large_page;
        items = static_cast<T*>(tal_vm_alloc_aligned(mapped, large_page));
        if (items) tal_vm_hugepage(items, mapped);
        else mapped = 0;
    }

    T* items = nullptr;
    uint64_t mapped = 0; // bytes, when they are pages of their own
};
