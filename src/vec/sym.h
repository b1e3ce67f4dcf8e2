// Symbols: byte strings interned once for the whole process. An id is its place in the table;
// texts never move or disappear, so reading one takes no lock.
#pragma once

#include <cstdint>
#include <string_view>

#include "mem/error.h"

tal_err_t tal_sym_init();
void tal_sym_destroy();

int64_t tal_sym_intern(const char* bytes, size_t n); // any thread; -1 when there is no memory
inline int64_t tal_sym_intern(std::string_view s) { return tal_sym_intern(s.data(), s.size()); }
int64_t tal_sym_find(const char* bytes, size_t n); // -1 when there is no such symbol
inline int64_t tal_sym_find(std::string_view s) { return tal_sym_find(s.data(), s.size()); }
uint32_t tal_sym_count();

// The text of an id, zero-terminated behind its end; empty for an id that does not exist.
std::string_view tal_sym_text(int64_t id);

// Dotted names: `.z.ts` has the segments `.z` and `ts`. 0 segments for a plain name.
bool tal_sym_is_dotted(int64_t id);
int tal_sym_segs(int64_t id, const int64_t** ids);

uint64_t tal_hash_bytes(const void* bytes, size_t n);
