// JSON: q values as text and back.
#pragma once

#include "mem/ref.h"

ref q_json_serialize(tal_t* x);   // `.j.j, -31!x`
ref q_json_deserialize(tal_t* x); // `.j.k, -29!x`
ref q_json_lines(tal_t* table);   // a text for each row

void q_json_register(); // the natives of .j

// How records stand in a text: as one document, or one on each line.
enum class q_json_framing : uint8_t { automatic, document, lines };
ref q_json_read_table(tal_t* source, q_json_framing framing);
