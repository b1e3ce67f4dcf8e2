// Native functions as values: name, way of calling, pointer. They borrow their arguments and
// answer a new reference or an error.
#pragma once

#include "mem/error.h"
#include "runtime/interrupt.h"

using tal_unary_fn = ref (*)(tal_t* x);
using tal_binary_fn = ref (*)(tal_t* x, tal_t* y);
using tal_vary_fn = ref (*)(tal_t** args, int64_t n);

// Attribute bits of a function object.
enum : uint8_t {
    TAL_FN_TEXTS = 0x02,      // takes lists of strings that are kept as string vectors
    TAL_FN_ATOMIC = 0x04,     // applied item by item
    TAL_FN_SPECIAL = 0x10,    // receives its arguments unevaluated
    TAL_FN_RESTRICTED = 0x20, // refused in restricted mode
    TAL_FN_PARTS = 0x40,      // takes tables in parts as they are; others are given one table
};

ref tal_fn_unary(const char* name, uint8_t flags, tal_unary_fn fn);
ref tal_fn_binary(const char* name, uint8_t flags, tal_binary_fn fn);
ref tal_fn_vary(const char* name, uint8_t flags, tal_vary_fn fn);
const char* tal_fn_name(const tal_t* fn); // at most 15 characters are kept
inline tal_unary_fn tal_fn_body1(const tal_t* fn) { return reinterpret_cast<tal_unary_fn>(fn->i64); }
inline tal_binary_fn tal_fn_body2(const tal_t* fn) { return reinterpret_cast<tal_binary_fn>(fn->i64); }
inline tal_vary_fn tal_fn_body_n(const tal_t* fn) { return reinterpret_cast<tal_vary_fn>(fn->i64); }

// Restricted mode of the calling thread: while a request from a client without rights is served,
// functions with TAL_FN_RESTRICTED, and whatever reaches files, processes or the network, refuse.
bool tal_eval_get_restricted();
bool tal_eval_set_restricted(bool on); // answers what it was
