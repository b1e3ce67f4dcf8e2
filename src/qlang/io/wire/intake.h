// A long message while it arrives. Its long vectors are received where they will stay; the rest, everything else that
// the message says, is kept and read when all of it is here.
#pragma once

#include <span>
#include <vector>

#include "qlang/io/wire/value_bytes.h"

class q_wire_intake {
public:
    // Worth it from this length on, and only for messages as we write them.
    static constexpr int32_t least = 1 << 18;
    static bool fits(const q_wire_header& h) { return h.length >= least && !h.compressed && !h.big_endian; }
    explicit q_wire_intake(const q_wire_header& h) : header(h), missing(size_t(h.length) - q_wire_header_bytes) {}

    std::span<uint8_t> room(); // where the next bytes go, none of the next message; empty when there is no memory
    void came(size_t n);
    bool is_complete() const { return missing == 0; }

    q_wire_decoded value(bool for_payload); // `for_payload`: the bytes may be asked for afterwards
    ref payload() const;                    // all that came, as bytes

    const q_wire_header header;

private:
    void walk();
    void walk_value();
    void vector_begins(int8_t type, int32_t count);
    void vector_came(size_t n);
    size_t vector_filled() const; // bytes

    size_t missing; // bytes of the message
    std::vector<uint8_t> rest;
    size_t filled = 0; // of `rest`
    std::vector<q_wire_lent> vectors;
    bool in_vector = false; // the last of them has room for `to_come` bytes
    size_t to_come = 0;

    // What is known of `rest` so far: how many values are to come at each level, the innermost last.
    std::vector<int64_t> values{1};
    size_t at = 0;       // looked at so far
    size_t skipped = 0;  // bytes of an item that need no look
    int64_t strings = 0; // texts that end with a zero
    bool unknown = false;
};
