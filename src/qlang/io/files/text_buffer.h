// Text that grows while it is written. Whoever writes asks for room for the most that a piece can take, writes
// there, and says where it ended.
#pragma once

#include <algorithm>
#include <new>
#include <string_view>
#include <utility>

#include "mem/ref.h"

class text_buffer {
public:
    text_buffer() = default;
    text_buffer(text_buffer&& other) noexcept { *this = std::move(other); }
    text_buffer& operator=(text_buffer&& other) noexcept {
        std::swap(bytes, other.bytes);
        std::swap(end, other.end);
        std::swap(limit, other.limit);
        return *this;
    }
    ~text_buffer() { tal_free_raw(bytes); }

    char* room(size_t n) {
        if (__builtin_expect(size_t(limit - end) < n, 0)) grow(n);
        return end;
    }
    void wrote(char* to) { end = to; }
    // About so much more will come. Without memory for it nothing changes, as it may turn out to be less; but not less than
    // a quarter.
    void expect(size_t n) {
        if (size_t(limit - end) < n && !resize(size() + n) && !resize(size() + n / 4)) throw std::bad_alloc();
    }

    void put(char c) {
        *room(1) = c;
        ++end;
    }
    void put(std::string_view text) { end = std::copy_n(text.data(), text.size(), room(text.size())); }

    size_t size() const { return size_t(end - bytes); }
    std::string_view view() const { return {bytes, size()}; }
    void clear() { end = bytes; }

    // As a string, without a copy. The buffer is empty then.
    ref take() {
        room(1);
        tal_t* v = reinterpret_cast<tal_t*>(bytes) - 1; // raw memory is the data of a vector
        v->type = TAL_CHARV;
        v->len = int64_t(size());
        bytes = end = limit = nullptr;
        return ref(v);
    }

private:
    void grow(size_t n) {
        // A large one grows without being copied, and is not to claim what it will not need. Each refusal has cost the
        // pages that others kept for later, so the last steps are not too short.
        constexpr size_t large = 32 << 20;
        const size_t more = size() < large ? size() + 64 : size() / 4;
        if (!resize(size() + std::max(more, n)) && !resize(size() + n + large / 2)) throw std::bad_alloc();
    }
    bool resize(size_t capacity) {
        const size_t used = size();
        char* larger = static_cast<char*>(tal_realloc_raw(bytes, capacity));
        if (!larger) return false;
        bytes = larger;
        end = bytes + used;
        limit = bytes + capacity;
        return true;
    }

    char *bytes = nullptr, *end = nullptr, *limit = nullptr;
};
