/*
 * Holds received bytes between `room` or `passing_room`, which give the place to read into, and
 * `take`, which drops what was used. Inboxes share the static `passage`, so only one can have
 * bytes there, and they move to a block of its own before another reads.
 */
#include "qlang/io/net/inbox.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

namespace {
uint8_t passage[64 << 10];
}

q_inbox::~q_inbox() {
    if (!passing) free(bytes);
}

void q_inbox::take(size_t n) {
    taken += n;
    if (taken < filled) return;
    if (!passing) free(bytes);
    bytes = nullptr;
    capacity = taken = filled = 0;
    passing = false;
}

std::span<uint8_t> q_inbox::room() {
    keep();
    if (taken > capacity / 2) {
        std::copy(bytes + taken, bytes + filled, bytes);
        filled -= std::exchange(taken, 0);
    }
    constexpr size_t worth_a_read = 1 << 18;
    // A new block has 4096 bytes and each growth doubles it. Below 262144 a read that filled the
    // room is enough to grow, so the next one can bring more.
    if (filled == capacity || (crowded && capacity < worth_a_read)) {
        const size_t more = std::max<size_t>(4096, capacity * 2);
        void* moved = realloc(bytes, more);
        if (!moved) return {};
        bytes = static_cast<uint8_t*>(moved);
        capacity = more;
    }
    return {bytes + filled, capacity - filled};
}

std::span<uint8_t> q_inbox::passing_room() {
    if (filled || bytes) return room();
    bytes = passage;
    capacity = sizeof passage;
    passing = true;
    return passage;
}

void q_inbox::save() {
    const byte_span left = unread();
    passing = false;
    bytes = nullptr;
    capacity = taken = filled = 0;
    if (left.empty()) return;
    const size_t n = std::max<size_t>(4096, left.size());
    bytes = static_cast<uint8_t*>(malloc(n));
    if (!bytes) throw std::bad_alloc();
    std::copy(left.begin(), left.end(), bytes);
    capacity = n;
    filled = left.size();
}
