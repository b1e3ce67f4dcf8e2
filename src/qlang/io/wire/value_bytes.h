// Values as bytes: what connections send, journals record and data files hold.
//
//   message   | order 1 | type | compressed | 0 | whole length, 4 bytes | body |
//   body      | code | what the code asks for |
//
// Codes 1 to 19 are typed vectors, their negatives atoms, 0 a list, 98 a table, 99 and 127 dictionaries,
// 100 to 111 functions, 128 an error. Counts take 4 bytes. Everything read here may come from a stranger.
#pragma once

#include <utility>
#include <vector>

#include "qlang/io/wire/bytes.h"
#include "qlang/values/error_kinds.h"

enum q_wire_type : uint8_t { Q_WIRE_ASYNC, Q_WIRE_SYNC, Q_WIRE_RESPONSE };
inline constexpr size_t q_wire_header_bytes = 8;

struct q_wire_header {
    bool big_endian, compressed;
    q_wire_type type;
    int32_t length; // of the whole message, more than the header's 8 bytes
};
bool q_wire_header_parse(const uint8_t bytes[q_wire_header_bytes], q_wire_header* out); // false: not a message

// A long vector that is not among a message's bytes: its items come behind so many of them.
struct q_wire_lent {
    size_t at;
    ref vector;
};
// A whole message, as a byte vector. With `lent` long vectors stay where they are.
ref q_wire_serialize(tal_t* value, q_wire_type type, std::vector<q_wire_lent>* lent = nullptr);
// The body alone; `engine`: with values that only the engine's own language has, and lists as they are.
ref q_wire_write_obj(tal_t* value, bool engine = false);
// Those of a list's items, which are not none, one behind the other; of what is no list its own.
ref q_wire_write_items(tal_t* list);

// Functions that only the engine's own language has; installed by it.
struct q_wire_engine {
    tal_t* (*word)(const char* name); // borrowed; null when there is none
    ref (*make_lambda)(tal_t* parameters, tal_t* body);
    std::pair<tal_t*, tal_t*> (*lambda_parts)(tal_t* lambda); // its parameters and its body
};
inline q_wire_engine q_wire_engine_has = {};

struct q_wire_decoded {
    ref value;                 // or why the bytes are no value
    size_t used = 0;           // bytes read
    bool is_sent = false;      // the value is an error that the sender meant to send
    bool bad_function = false; // everything was read, but a function in it could not be made: `value` says why

    bool is_readable() const { return !value.failed() || is_sent || bad_function; }
};
// `in_file`: attributes other than sorted are left to whoever opens the file.
q_wire_decoded q_wire_read_obj(byte_span body, bool big_endian = false, bool in_file = false, bool engine = false);
// How long the value is that begins here, without making it: 0 when the bytes end before it does, -1 when they are none.
int64_t q_wire_length(byte_span body);
// A whole message, expanded when it is compressed. Bytes behind the value make it unreadable.
q_wire_decoded q_wire_deserialize_ex(byte_span message);
// The same for a body whose long vectors are here already.
q_wire_decoded q_wire_read_message(byte_span body, std::vector<q_wire_lent> lent);

// A typed vector of items as they lie in memory; `swap`: with their bytes in the opposite order.
ref q_wire_fixed_vec(int8_t type, const void* raw, int64_t count, bool swap);

// The compressed message, or the same one when it would not shrink to half, or is shorter than this.
inline constexpr int64_t q_wire_shrinks_from = 2009;
ref q_wire_compress(tal_t* message);
// The body of a compressed message, given what follows its header.
ref q_wire_uncompress_payload(byte_span payload, bool big_endian);

// A function of a shared library that is loaded already, as a message names it; nothing for any other. Installed by
// those who load them.
extern ref (*q_wire_find_loaded)(std::string_view library, std::string_view name, int rank);

ref q_wire_serialize_fn(tal_t* x);  // `-8!x`
ref q_wire_serialize_len(tal_t* x); // `-22!x`
ref q_wire_deserialize(tal_t* x);   // `-9!x`
ref q_wire_compress_fn(tal_t* x);   // `-18!x`
