// Atoms: one value in a header. Makers, typed nulls, and boxing between atoms and vector items.
#pragma once

#include <string_view>

#include "vec/types.h"

ref tal_bool(bool x);
ref tal_u8(uint8_t x);
ref tal_char(char x);
ref tal_i16(int16_t x);
ref tal_i32(int32_t x);
ref tal_i64(int64_t x);
ref tal_f32(float x); // the payload holds it as a double
ref tal_f64(double x);
ref tal_sym(int64_t id);
ref tal_timestamp(int64_t ns);
ref tal_date(int64_t days);
ref tal_datetime(double days); // any NaN becomes the one null
ref tal_timespan(int64_t ns);
ref tal_time(int64_t ms);
ref tal_guid(const void* bytes16);
ref tal_str(std::string_view text); // the engine's string atom, not q's

const char* tal_str_ptr(const tal_t* str_atom);
size_t tal_str_len(const tal_t* str_atom);
inline std::string_view string_of(const tal_t* str_atom) { return {tal_str_ptr(str_atom), tal_str_len(str_atom)}; }
int tal_str_cmp(const tal_t* a, const tal_t* b);

ref tal_typed_null(int8_t atom_type);
bool tal_atom_is_null(const tal_t* atom); // also of the untyped null; false for symbols, booleans, bytes

// Whether two values are equal all through. The engine's operations, which know how, install it.
extern bool (*tal_equal)(const tal_t* a, const tal_t* b);

// An atom of type T with this item.
template <class T>
ref make_atom(const typename T::item& x) {
    if constexpr (T::cls == type_class::guid) {
        return tal_guid(&x);
    } else {
        tal_t* v = tal_alloc(0);
        if (!v) return tal_oom();
        v->type = -T::code;
        if constexpr (T::is_float) v->f64 = x;
        else v->i64 = int64_t(x);
        return ref(v);
    }
}

// Item i of any vector or list as a value of its own: a list's item is shared, a typed item boxed.
ref collection_elem(const tal_t* v, int64_t i);
// Stores an atom's payload as item i of a vector of the same type that the caller may write;
// keeps the has-nulls mark. False when the types differ.
bool store_typed_elem(tal_t* v, int64_t i, const tal_t* atom);
