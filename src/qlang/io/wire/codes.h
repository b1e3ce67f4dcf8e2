// The codes of values in messages that are no type's own, for those who write and read them.
#pragma once

#include <cstdint>
#include <string>

inline constexpr int wire_deepest = 512;
inline constexpr int64_t wire_longest = INT32_MAX;

enum wire_code : uint8_t {
    W_LAMBDA = 100,
    W_MONAD,
    W_DYAD,
    W_ITERATOR,
    W_PROJECTION,
    W_COMPOSITION,
    W_DERIVED, // + the iterator's id
    W_SORTED_DICT = 127,
    W_ERROR,
};
// Values of the engine's own language that q has no type for. Only its own images hold them (engine_image.cpp).
enum wire_engine_code : uint8_t {
    W_ENGINE_WORD = 200, // type, name, zero
    W_ENGINE_LAMBDA,     // attributes, parameters, body
    W_ENGINE_TEXTS,      // attributes, count, for each the length and the bytes
    W_ENGINE_QUOTED,     // a symbol that stands for itself
    W_ENGINE_NULL,       // the type of an atom
    W_ENGINE_TEXT,       // length, bytes
};
inline constexpr uint8_t wire_op_null = 0, wire_op_hole = 255; // of W_MONAD: `::`, and an elided argument

// A function that lives in a library travels as a lambda that loads it:
// `{[x;y] (`lib 2:(`name;2))[x;y]}`. The program's own natives use the library name `vl`. Empty for names and
// ranks that cannot travel.
inline constexpr std::string_view wire_own_library = "vl";
std::string wire_loaded_text(std::string_view library, std::string_view name, int64_t rank);
