// Function objects. The whole object is a header:
//
//  0                   16                          24
//  | name, zero behind | order, flags, type, count | address of the native function |
//
// The spare byte is the language's that the function belongs to.
#include "interpreter/function.h"

#include <cstring>
#include <utility>

namespace {

constexpr size_t name_max = 15;
thread_local bool restricted;

template <class Fn>
ref make(int8_t type, const char* name, uint8_t flags, Fn fn) {
    tal_t* v = tal_alloc(0);
    if (!v) return tal_oom();
    v->type = type;
    v->attrs = flags;
    v->spare = 0;
    v->i64 = reinterpret_cast<int64_t>(fn);
    std::memcpy(v->bytes, name, strnlen(name, name_max));
    return ref(v);
}

} // namespace

ref tal_fn_unary(const char* name, uint8_t flags, tal_unary_fn fn) { return make(TAL_UNARY, name, flags, fn); }
ref tal_fn_binary(const char* name, uint8_t flags, tal_binary_fn fn) { return make(TAL_BINARY, name, flags, fn); }
ref tal_fn_vary(const char* name, uint8_t flags, tal_vary_fn fn) { return make(TAL_VARY, name, flags, fn); }

const char* tal_fn_name(const tal_t* fn) { return reinterpret_cast<const char*>(fn->bytes); }

bool tal_eval_get_restricted() { return restricted; }
bool tal_eval_set_restricted(bool on) { return std::exchange(restricted, on); }
