// Bytes that lie somewhere else, and the same as characters.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

using byte_span = std::span<const uint8_t>;

inline byte_span q_bytes(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
inline std::string_view q_chars(byte_span bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
