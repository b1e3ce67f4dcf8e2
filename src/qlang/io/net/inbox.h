// What has arrived at a connection and was not used yet. It grows with what really came, not with what was announced,
// and holds no memory while there is nothing.
#pragma once

#include <span>

#include "qlang/io/wire/bytes.h"

class q_inbox {
public:
    q_inbox() = default;
    q_inbox(const q_inbox&) = delete;
    ~q_inbox();

    byte_span unread() const { return {bytes + taken, filled - taken}; }
    void take(size_t n);
    std::span<uint8_t> room(); // where the next bytes go; empty when there is no memory
    void came(size_t n) {
        filled += n;
        crowded = filled == capacity;
    }
    bool drained() const { return !crowded; } // nothing more was there when we read last

    // Most reads bring one message, which is used at once. They all go to one place, from which what is left must be
    // saved (`keep`) before any other connection can read.
    std::span<uint8_t> passing_room();
    void keep() {
        if (passing) save();
    }

private:
    void save();

    uint8_t* bytes = nullptr;
    size_t capacity = 0, taken = 0, filled = 0;
    bool passing = false; // `bytes` are not ours
    bool crowded = false; // the last read filled it: there is more where that came from
};
