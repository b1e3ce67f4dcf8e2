// Atoms: making them, their nulls, and the way between an atom and an item of a vector.
#include "vec/atom.h"

#include <algorithm>
#include <cstring>

#include "vec/dict.h"
#include "vec/str.h"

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
    ref atom = tal_i64(x);
    if (!atom.failed()) atom->type = -type;
    return atom;
}

} // namespace

ref tal_month(int64_t x) { return wide_atom(TAL_MONTH, x); }
ref tal_date(int64_t days) { return wide_atom(TAL_DATE, days); }
ref tal_minute(int64_t x) { return wide_atom(TAL_MINUTE, x); }
ref tal_second(int64_t x) { return wide_atom(TAL_SECOND, x); }
ref tal_time(int64_t ms) { return wide_atom(TAL_TIME, ms); }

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

constexpr size_t str_atom_inline_max = 6;

bool is_inline(const tal_t* str) { return str->i64 == 0 || (str->u8 >= 1 && str->u8 <= 7); }

} // namespace

ref tal_str(const char* bytes, size_t n) {
    ref text;
    if (n > str_atom_inline_max) {
        text = tal_vec_new(TAL_U8, int64_t(n) + 1);
        if (text.failed()) return text;
        std::memcpy(tal_data<char>(text), bytes, n);
        tal_data<char>(text)[n] = 0;
        text->len = int64_t(n);
    }
    ref atom = wide_atom(TAL_STR, 0);
    if (atom.failed()) return atom;
    if (text) {
        atom->i64 = int64_t(text.detach());
    } else if (n) {
        atom->code[0] = char(n);
        std::memcpy(atom->code + 1, bytes, n);
    }
    return atom;
}

const char* tal_str_ptr(const tal_t* str) {
    if (!str || tal_is_error(str)) return nullptr;
    return is_inline(str) ? str->code + 1 : tal_data<char>(reinterpret_cast<const tal_t*>(str->i64));
}

size_t tal_str_len(const tal_t* str) {
    if (!str || tal_is_error(str)) return 0;
    return is_inline(str) ? str->u8 : size_t(reinterpret_cast<const tal_t*>(str->i64)->len);
}

int tal_str_cmp(const tal_t* a, const tal_t* b) {
    if (!a || !b || tal_is_error(a) || tal_is_error(b)) return 0;
    std::string_view x(tal_str_ptr(a), tal_str_len(a)), y(tal_str_ptr(b), tal_str_len(b));
    return x.compare(y);
}

// ---- nulls -------------------------------------------------------------------------------------

ref tal_typed_null(int8_t type) {
    if (type >= 0)
        return tal_error("type", "typed_null: expects a negative atom type tag, got %s", tal_type_name(type));
    if (type == -TAL_STR) return tal_str("", 0);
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
    if (v->type == TAL_LIST) return share(tal_items(v)[i]);
    if (v->type == TAL_STR) {
        std::string_view text = tal_str_view(v, i);
        return tal_str(text.data(), text.size());
    }
    if (v->type == TAL_ENUM) {
        ref atom = wide_atom(TAL_ENUM, tal_data<int64_t>(v)[i]);
        if (!atom.failed()) atom->word[1] = uint64_t(tal_enum_domain(v));
        return atom;
    }
    return with_items(v, [&]<class T>(type_tag<T>) { return make_atom<T>(tal_data<typename T::item>(v)[i]); });
}

bool store_typed_elem(tal_t* v, int64_t i, const tal_t* atom) {
    if (v->type <= 0 || v->type == TAL_STR || atom->type != -v->type) return false;
    if (v->type == TAL_ENUM) {
        if (tal_enum_domain(v) != tal_enum_domain(atom)) return false;
        tal_data<int64_t>(v)[i] = atom->i64;
        return true;
    }
    return with_items(v, [&]<class T>(type_tag<T>) {
        typename T::item x = atom_item<T>(atom);
        if (T::is_null(x)) v->attrs |= TAL_ATTR_HAS_NULLS;
        tal_data<typename T::item>(v)[i] = x;
        return true;
    });
}

// ---- equality ----------------------------------------------------------------------------------

namespace {

bool is_number(const tal_t* atom) { return atom->type < 0 && atom->type >= -TAL_F64 && atom->type != -TAL_GUID; }

bool same_number(const tal_t* a, const tal_t* b) {
    bool a_float = a->type <= -TAL_F32, b_float = b->type <= -TAL_F32;
    if (!a_float && !b_float) return a->i64 == b->i64;
    return (a_float ? a->f64 : double(a->i64)) == (b_float ? b->f64 : double(b->i64));
}

bool same_atom(const tal_t* a, const tal_t* b) {
    if (a->type != b->type) {
        if (!is_number(a) || !is_number(b)) return false;
        bool a_null = tal_atom_is_null(a), b_null = tal_atom_is_null(b);
        return a_null || b_null ? a_null && b_null : same_number(a, b);
    }
    if (a->type == -TAL_STR) return tal_str_len(a) == tal_str_len(b) && !tal_str_cmp(a, b);
    if (a->type == -TAL_ENUM) return a->i64 == b->i64 && a->word[1] == b->word[1];
    return with_type(a->type, [&]<class T>(type_tag<T>) {
        auto x = atom_item<T>(a), y = atom_item<T>(b);
        return x == y || (T::is_null(x) && T::is_null(y));
    });
}

bool same_items(const tal_t* a, const tal_t* b) {
    int64_t n = a->len;
    if (a->type == TAL_LIST) return std::equal(tal_items(a), tal_items(a) + n, tal_items(b), tal_equal);
    if (a->type == TAL_STR) {
        for (int64_t i = 0; i < n; ++i) {
            if (tal_str_view(a, i) != tal_str_view(b, i)) return false;
        }
        return true;
    }
    if (a->type == TAL_SYM && tal_width(a) != tal_width(b)) {
        for (int64_t i = 0; i < n; ++i) {
            if (tal_sym_at(a, i) != tal_sym_at(b, i)) return false;
        }
        return true;
    }
    if (a->type == TAL_ENUM && tal_enum_domain(a) != tal_enum_domain(b)) return false;
    if (!std::memcmp(tal_raw_data(a), tal_raw_data(b), n * tal_width(a))) return true;
    // Floats have equal values with different bits: the zeros and the nulls.
    if (!type_infos[a->type].name || type_infos[a->type].cls == type_class::guid) return false;
    return with_items(a, [&]<class T>(type_tag<T>) {
        if constexpr (!T::is_float) return false;
        else {
            using item = typename T::item;
            return std::equal(tal_data<item>(a), tal_data<item>(a) + n, tal_data<item>(b),
                              [](item x, item y) { return x == y || (T::is_null(x) && T::is_null(y)); });
        }
    });
}

} // namespace

bool tal_equal(const tal_t* a, const tal_t* b) {
    if (a == b) return true;
    if (!a || !b) return false;
    if (a->type < 0 && b->type < 0) return same_atom(a, b);
    if (a->type != b->type) return false;
    if (a->type <= TAL_STR) return a->len == b->len && same_items(a, b);
    if (a->type == TAL_DICT || a->type == TAL_TABLE) {
        return tal_equal(tal_items(a)[0], tal_items(b)[0]) && tal_equal(tal_items(a)[1], tal_items(b)[1]);
    }
    return false;
}
