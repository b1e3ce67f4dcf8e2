// Values as the C functions of shared libraries see them (vorlen_k.h). Most are the engine's own, seen from the
// 16th byte of their header on, so that nothing is copied:
//
//   engine value   | word[0]       | word[1]       |m |a |t |u | r     | n             | items ...
//   K                                              ^
//
// What the engine keeps in another form is a shim: the same header in memory of the C library, with m = -128.
//
//   reals, dates, clocks    atoms of 32 bits            functions        the engine's value behind n = 1, u = 2
//   symbols                 their texts' addresses      foreign values   a finaliser and its data
//   lists, tables, dictionaries of K                    errors           their text, type -128
#pragma once

#include <vorlen_k.h>

#include "mem/ref.h"

K k_of_tal(tal_t* x); // borrows; null when there is no memory or no such value in C, and says why to k_error_take
ref k_to_tal(K x);    // borrows
ref k_take(K x);      // takes x over

inline constexpr signed char k_shim_mark = -128, k_error_type = -128;
inline bool k_is_shim(K x) { return x->m == k_shim_mark; }
inline tal_t* k_engine_value(K x) { return reinterpret_cast<tal_t*>(reinterpret_cast<uint8_t*>(x) - 16); }
bool k_is_overlaid(int type); // which types C sees as the engine has them
K k_overlay(ref x);           // takes over what is known to have this form; null for a failed one

K k_shim(int type);           // an atom, 0
K k_shim_list(int type, J n); // n zero items of 8 bytes
K k_shim_resize(K x, J n);    // the same with room for n items, in place when it has one owner; null leaves it

K k_fail(const char* text); // leaves the text, and answers null
void k_error_clear();
ref k_error_take(); // what was left, as q's error; nothing when nothing was

// A foreign value releases its object when it dies.
void k_object_init();
void k_object_reset();
void k_sockets_reset(); // the event loop forgets the sockets of C functions
