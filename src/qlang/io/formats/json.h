// JSON: q values as text and back.
#pragma once

#include <string>
#include <string_view>

#include "mem/error.h"

ref q_json_serialize(tal_t* x);   // `.j.j, -31!x`
ref q_json_deserialize(tal_t* x); // `.j.k, -29!x`
ref q_json_lines(tal_t* table);   // `.Q.c.json`: a text for each row, as files hold it
failure q_json_write(const std::string& path, tal_t* table);
// The same texts one behind the other, each between two others.
failure q_json_put_rows(tal_t* table, std::string_view before, std::string_view behind, std::string* out);

void q_json_register(); // the natives of .j

// How records stand in a text: as one document, or one on each line.
enum class q_json_framing : uint8_t { automatic, document, lines };
ref q_json_read_table(tal_t* source, q_json_framing framing);
