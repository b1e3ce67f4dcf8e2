// Atoms: making them, their nulls, and the way between an atom and an item of a vector.
#include "vec/atom.h"

#include <cstring>

#include "vec/str.h"

bool (*tal_equal)(const tal_t* a, const tal_t* b) = nullptr;

ref tal_bool(bool x) { return make_atom<type_row<TAL_B8>>(x); }
ref tal_u8(uint8_t x) { return make_atom<type_row<TAL_U8>>(x); }
ref tal_char(char x) { return make_atom<type_row<TAL_CHARV>>(uint8_t(x)); }
ref tal_i16(int16_t x) { return make_atom<type_row<TAL_I16>>(x); }
ref tal_i32(int32_t x) { return make_atom<type_row<TAL_I32>>(x); }
ref tal_i64(int64_t x) { return make_atom<type_row<TAL_I64>>(x); }
ref tal_f32(float x) { return make_atom<type_row<TAL_F32>>(x); }
ref tal_f64(double x) { return make_atom<type_row<TAL_F64>>(x); }
ref tal_sym(int64_t id) { return make_atom<type_row<TAL_SYM>>(id); }
ref tal_timestamp(int64_t ns) { return make_atom<type_row<TAL_TIMESTAMP>>(ns); }
ref tal_timespan(int64_t ns) { return make_atom<type_row<TAL_TIMESPAN>>(ns); }
ref tal_datetime(double days) {
    using row = type_row<TAL_DATETIME>;
    return make_atom<row>(row::is_null(days) ? row::null() : days);
}

namespace {

// An atom whose payload is wider than a vector's item: sums of dates and times may pass 32 bits.
ref wide_atom(int8_t type, int64_t x) {
    // Takes over the 64-bit payload of an integer atom and changes only the tag, which for an atom
    // is the vector's type negated.
    ref atom = tal_i64(x);
    if (!atom.failed()) atom->type = -type;
    return atom;
}

} // namespace

ref tal_date(int64_t days) { return wide_atom(TAL_DATE, days); }
ref tal_time(int64_t ms) { return wide_atom(TAL_TIME, ms); }

// The 16 bytes do not fit the payload word, so they lie behind the header, and the block is
// allocated with room for them.
ref tal_guid(const void* bytes16) {
    tal_t* v = tal_alloc(sizeof(guid_t));
    if (!v) return tal_oom();
    v->type = -TAL_GUID;
    std::memcpy(v + 1, bytes16, sizeof(guid_t));
    return ref(v);
}

// ---- the engine's string atom ------------------------------------------------------------------
//
//  | n | up to 6 bytes | 0 |   payload of a short text: n is 1 to 6; all zero is the empty text
//  | address of a byte vector  |   of a longer one; an address never ends in 1 to 7

namespace {

// Of the eight payload bytes one holds the count and one the closing zero.
constexpr size_t str_atom_inline_max = 6;

// The whole word is compared with zero, not just its first byte, since an address may end in a
// zero byte too. The test of the first byte relies on it being the lowest one of the address.
bool is_inline(const tal_t* str) { return str->i64 == 0 || (str->u8 >= 1 && str->u8 <= 7); }

} // namespace

// "ab" becomes the bytes 2, a, b and zeros within the atom. A text of seven bytes gets a vector
// with room for eight and a length of 7.
ref tal_str(std::string_view text) {
    const size_t n = text.size();
    ref held;
    if (n > str_atom_inline_max) {
        held = tal_vec_new(TAL_U8, int64_t(n) + 1);
        if (held.failed()) return held;
        std::memcpy(tal_data<char>(held), text.data(), n);
        tal_data<char>(held)[n] = 0;
        held->len = int64_t(n);
    }
    // Starting from zero already gives the empty text, and puts the closing zero behind a short
    // one.
    ref atom = wide_atom(TAL_STR, 0);
    if (atom.failed()) return atom;
    if (held) {
        // Ownership passes to the atom only now; had making the atom failed, `held` would have
        // released the vector.
        atom->i64 = int64_t(held.detach());
    } else if (n) {
        atom->code[0] = char(n);
        std::memcpy(atom->code + 1, text.data(), n);
    }
    return atom;
}

// The pointer leads into the atom or the vector it owns, so it is good only as long as the atom
// lives. The text may itself contain zero bytes: take its length from tal_str_len.
const char* tal_str_ptr(const tal_t* str) {
    if (!str || tal_is_error(str)) return nullptr;
    return is_inline(str) ? str->code + 1 : tal_data<char>(reinterpret_cast<const tal_t*>(str->i64));
}

size_t tal_str_len(const tal_t* str) {
    if (!str || tal_is_error(str)) return 0;
    return is_inline(str) ? str->u8 : size_t(reinterpret_cast<const tal_t*>(str->i64)->len);
}

// Also 0 when either side is null or an error, so 0 means equal only for two real string atoms.
int tal_str_cmp(const tal_t* a, const tal_t* b) {
    if (!a || !b || tal_is_error(a) || tal_is_error(b)) return 0;
    return string_of(a).compare(string_of(b));
}

// ---- nulls -------------------------------------------------------------------------------------

ref tal_typed_null(int8_t type) {
    if (type >= 0)
        return tal_error("type", "typed_null: expects a negative atom type tag, got %s", tal_type_name(type));
    // Strings have no null of their own: this gives the empty text, for which tal_atom_is_null
    // answers false.
    if (type == -TAL_STR) return tal_str("");
    if (type == -TAL_ENUM) return wide_atom(TAL_ENUM, type_row<TAL_I64>::null());
    return with_type(type, []<class T>(type_tag<T>) { return make_atom<T>(T::null()); });
}

bool tal_atom_is_null(const tal_t* atom) {
    if (tal_is_null(atom)) return true;
    if (atom->type >= 0) return false;
    if (atom->type == -TAL_CHARV) return atom->u8 == ' ';
    if (atom->type == -TAL_ENUM) return atom->i64 == type_row<TAL_I64>::null();
    if (atom->type == -TAL_STR) return false;
    return with_type(atom->type, [&]<class T>(type_tag<T>) { return T::is_null(atom_item<T>(atom)); });
}

// ---- boxing ------------------------------------------------------------------------------------

ref collection_elem(const tal_t* v, int64_t i) {
    // The index is not checked here; the caller keeps it within the length.
    if (v->type == TAL_LIST) return share(tal_items(v)[i]);
    if (v->type == TAL_STR) {
        std::string_view text = tal_str_view(v, i);
        return tal_str(text);
    }
    if (v->type == TAL_ENUM) {
        ref atom = wide_atom(TAL_ENUM, tal_data<int64_t>(v)[i]);
        // The domain goes along with the item, so that storing it or looking it up later can tell
        // one enumeration from another.
        if (!atom.failed()) atom->word[1] = uint64_t(tal_enum_domain(v));
        return atom;
    }
    return with_items(v, [&]<class T>(type_tag<T>) { return make_atom<T>(tal_data<typename T::item>(v)[i]); });
}

bool store_typed_elem(tal_t* v, int64_t i, const tal_t* atom) {
    // String vectors are refused even for a string atom. Whenever the answer is false, nothing has
    // been written.
    if (v->type <= 0 || v->type == TAL_STR || atom->type != -v->type) return false;
    if (v->type == TAL_ENUM) {
        if (tal_enum_domain(v) != tal_enum_domain(atom)) return false;
        // The mark is set here but never taken off: it stays when a null is overwritten, and so
        // says only that there may be nulls.
        if (tal_atom_is_null(atom)) v->attrs |= TAL_ATTR_HAS_NULLS;
        tal_data<int64_t>(v)[i] = atom->i64;
        return true;
    }
    return with_items(v, [&]<class T>(type_tag<T>) {
        typename T::item x = atom_item<T>(atom);
        // Tested after the conversion, on what is really stored, because the payload of a date or
        // time atom can be wider than the item.
        if (T::is_null(x)) v->attrs |= TAL_ATTR_HAS_NULLS;
        tal_data<typename T::item>(v)[i] = x;
        return true;
    });
}
