/*
 * Compares two values of whatever types and hashes them so that values which compare equal get
 * equal hashes. atom_eq settles identity, enums, vectors of one type and nulls first, then atoms,
 * texts held in different forms and nested values, calling itself for their parts. atom_hash has
 * to follow the same cases: two forms that atom_eq calls equal need a common hash. `nesting`
 * bounds the recursion of both, and a static initializer puts atom_eq into tal_equal.
 */
#include "ops/rows/equal.h"

#include "ops/rows/depth.h"
#include "vec/dict.h"

namespace {

bool is_number(int8_t type) {
    bool answer = false;
    with_type(type, [&]<class T>(type_tag<T>) { answer = compares_as_number<T>; });
    return answer;
}

// Gives 0 for a type that doesn't compare as a number, so atom_eq asks is_number of both sides
// first. A character 'a' becomes 97 and so equals the long 97.
double number(const tal_t* atom) {
    double answer = 0;
    with_type(atom->type, [&]<class T>(type_tag<T>) {
        if constexpr (compares_as_number<T>) answer = double(atom_item<T>(atom));
    });
    return answer;
}

// Both atoms must have one type. Nulls were settled by atom_eq before, so a float null, which
// differs from itself under ==, doesn't get here.
bool same_atoms(const tal_t* a, const tal_t* b) {
    if (a->type == -TAL_STR) return string_of(a) == string_of(b);
    return with_type(a->type, [&]<class T>(type_tag<T>) { return atom_item<T>(a) == atom_item<T>(b); });
}

// Vectors of one type. Symbols may differ in width, floats in the bits of zero and of nulls.
bool same_vectors(const tal_t* a, const tal_t* b) {
    if (a->len != b->len) return false;
    switch (a->type) {
    case TAL_STR:
        for (int64_t i = 0; i < a->len; ++i) {
            if (tal_str_view(a, i) != tal_str_view(b, i)) return false;
        }
        return true;
    case TAL_SYM:
        // With one width, equal symbols have equal bytes, and the memcmp at the end will do.
        if (tal_width(a) == tal_width(b)) break;
        for (int64_t i = 0; i < a->len; ++i) {
            if (tal_sym_at(a, i) != tal_sym_at(b, i)) return false;
        }
        return true;
    case TAL_F32:
    case TAL_F64:
    case TAL_DATETIME:
        return with_type(a->type, [&]<class T>(type_tag<T>) {
            if constexpr (T::is_float) {
                auto *x = tal_data<typename T::item>(a), *y = tal_data<typename T::item>(b);
                for (int64_t i = 0; i < a->len; ++i) {
                    // Two nulls are equal here though == denies it, and 0 equals -0, which memcmp
                    // would deny.
                    if (x[i] != y[i] && !(T::is_null(x[i]) && T::is_null(y[i]))) return false;
                }
            }
            return true;
        });
    }
    return !memcmp(tal_raw_data(a), tal_raw_data(b), a->len * tal_width(a));
}

// The engine's string and q's.
bool same_text(const tal_t* a, const tal_t* b) {
    // Puts the string in `a`, whichever side it came from; where neither is one, the next test
    // fails.
    if (a->type != -TAL_STR) std::swap(a, b);
    return a->type == -TAL_STR && b->type == TAL_CHARV && string_of(a) == chars_of(b);
}

// A string vector and a list of char vectors.
bool same_texts(const tal_t* a, const tal_t* b) {
    if (a->type == TAL_LIST) std::swap(a, b);
    if (a->type != TAL_STR || b->type != TAL_LIST || a->len != b->len) return false;
    for (int64_t i = 0; i < a->len; ++i) {
        const tal_t* text = tal_items(b)[i];
        // An absent item matches no text, not even an empty one.
        if (!text || text->type != TAL_CHARV || tal_str_view(a, i) != chars_of(text)) return false;
    }
    return true;
}

uint64_t vector_hash(const tal_t* v) {
    // The bytes alone, without the type: a string atom of the same text hashes so too.
    if (v->type == TAL_CHARV) return tal_hash_bytes(tal_raw_data(v), v->len);
    // The type goes in first, so 1 2 as ints and as longs hash apart, just as atom_eq tells them
    // apart.
    uint64_t h = uint64_t(v->type);
    if (v->type == TAL_STR) {
        h = TAL_LIST; // as the list of the same texts
        for (int64_t i = 0; i < v->len; ++i) {
            std::string_view s = tal_str_view(v, i);
            h = hash_mix(h, tal_hash_bytes(s.data(), s.size()));
        }
        return h;
    }
    with_items(v, [&]<class T>(type_tag<T>) {
        for (const auto& x : std::span(tal_data<typename T::item>(v), size_t(v->len))) h = hash_mix(h, item_hash<T>(x));
    });
    return h;
}

bool is_null(const tal_t* x) {
    if (!x || tal_is_null(x)) return true;
    return tal_is_atom(x) && with_type(x->type, [&]<class T>(type_tag<T>) { return T::is_null(atom_item<T>(x)); });
}

bool is_enum(const tal_t* x) { return x->type == TAL_ENUM || x->type == -TAL_ENUM; }

// Positions can be compared only within one domain: the same position in another may mean another
// value. Otherwise the images are compared. One side may be no enum; `share` then gives it a
// reference too, so both are released alike. An image that fails makes the two unequal.
bool same_enums(const tal_t* a, const tal_t* b) {
    if (a->type == b->type && tal_enum_domain(a) == tal_enum_domain(b)) {
        if (tal_is_atom(a)) return a->i64 == b->i64;
        return a->len == b->len && !memcmp(tal_raw_data(a), tal_raw_data(b), a->len * 8);
    }
    nesting level;
    if (level.too_deep()) return false;
    ref x = is_enum(a) ? tal_enum_image(const_cast<tal_t*>(a)) : share(const_cast<tal_t*>(a));
    ref y = is_enum(b) ? tal_enum_image(const_cast<tal_t*>(b)) : share(const_cast<tal_t*>(b));
    return x && y && !x.failed() && !y.failed() && atom_eq(x, y);
}

} // namespace

bool atom_eq(const tal_t* a, const tal_t* b) {
    if (a == b) return true;
    // Must come before same_vectors, which would compare the positions of enums without regard to
    // their domains.
    if (a && b && (is_enum(a) || is_enum(b))) return same_enums(a, b);
    if (a && b && a->type == b->type && tal_is_vector(a)) return same_vectors(a, b);
    if (is_null(a) || is_null(b)) return is_null(a) && is_null(b);
    if (tal_is_atom(a) != tal_is_atom(b)) return same_text(a, b);
    if (tal_is_atom(a)) {
        if (a->type == b->type) return same_atoms(a, b);
        // Different types meet as doubles, so the long 1 equals the float 1. Atoms of one type
        // were compared exactly above.
        return is_number(a->type) && is_number(b->type) && number(a) == number(b);
    }
    if (a->type != b->type) return same_texts(a, b);
    nesting level;
    if (level.too_deep()) return false;
    switch (a->type) {
    case TAL_LIST:
        if (a->len != b->len) return false;
        for (int64_t i = 0; i < a->len; ++i) {
            if (!atom_eq(tal_items(a)[i], tal_items(b)[i]) || level.too_deep()) return false;
        }
        return true;
    // Order counts: the same pairs in another order make another dict.
    case TAL_DICT: return atom_eq(tal_dict_keys(a), tal_dict_keys(b)) && atom_eq(tal_dict_vals(a), tal_dict_vals(b));
    case TAL_TABLE:
        if (tal_table_ncols(a) != tal_table_ncols(b)) return false;
        for (int64_t i = 0; i < tal_table_ncols(a); ++i) {
            if (tal_table_col_name(a, i) != tal_table_col_name(b, i)) return false;
            if (!atom_eq(tal_table_get_col_idx(a, i), tal_table_get_col_idx(b, i))) return false;
        }
        return true;
    }
    return false; // functions are equal only to themselves
}

// Runs when the program's static objects are initialized; the comma expression exists for its
// assignment.
[[maybe_unused]] static const bool installed = (tal_equal = atom_eq, true);

uint64_t atom_hash(const tal_t* x) {
    if (!x || tal_is_null(x)) return null_hash;
    if (is_enum(x)) {
        ref image = tal_enum_image(const_cast<tal_t*>(x));
        // An enum hashes as the values it stands for, because it may equal a plain vector or atom
        // of them.
        return image && !image.failed() && !is_enum(image) ? atom_hash(image) : null_hash;
    }
    if (x->type == -TAL_STR) return tal_hash_bytes(tal_str_ptr(x), tal_str_len(x));
    if (tal_is_atom(x)) {
        uint64_t h = 0;
        with_type(x->type, [&]<class T>(type_tag<T>) { h = item_hash<T>(atom_item<T>(x)); });
        return h;
    }
    if (tal_is_vector(x)) return vector_hash(x);
    nesting level;
    if (level.too_deep()) return 0;
    // Tables and functions keep this hash of the type alone: they all collide, and atom_eq has to
    // tell them apart.
    uint64_t h = uint64_t(x->type);
    if (x->type == TAL_LIST) {
        for (tal_t* item : std::span(tal_items(x), size_t(x->len))) {
            if (level.too_deep()) return 0;
            h = hash_mix(h, atom_hash(item));
        }
    } else if (x->type == TAL_DICT) {
        h = hash_mix(atom_hash(tal_dict_keys(x)), atom_hash(tal_dict_vals(x)));
    }
    return h;
}
