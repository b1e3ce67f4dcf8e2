// q's names, letters and rules for the engine's types. The facts of one type stand in vec/types.h;
// here is what concerns two types at once, and the readers of atoms.
#include "qlang/values/type_letters.h"

#include <cstdlib>

namespace {

// Length of both sides of the table of common types. It must be greater than every code named in
// common_order, since the cells are filled without a check.
constexpr int type_codes = 22;

// Row and column: two types by letter; the cell: the letter of the type both become, `.` for none.
constexpr std::string_view common_order = "bgxhijefcspmdznuvt";
// Row h and column e give e, so shorts and reals meet as reals; d and t have a dot, so dates and
// times do not meet. The table is symmetric, and a change to one cell needs the same change in its
// mirror. Rows g and s are all dots, even where they meet themselves.
constexpr const char* common_letters[] = {
    "b.xhijefc.pmdznuvt", // b
    "..................", // g
    "x.xhijefc.pmdznuvt", // x
    "h.hhijefc.pmdznuvt", // h
    "i.iiijefc.pmdznuvt", // i
    "j.jjjjefc.pmdznuvt", // j
    "e.eeeeefc.pmdznuvt", // e
    "f.ffffffc.pmdznuvt", // f
    "c.ccccccc.pmdznuvt", // c
    "..................", // s
    "p.ppppppp.ppppnuvt", // p
    "m.mmmmmmm.pmd.....", // m
    "d.ddddddd.pddz....", // d
    "z.zzzzzzz.p.zznuvt", // z
    "n.nnnnnnn.n..nnnnn", // n
    "u.uuuuuuu.u..unuvt", // u
    "v.vvvvvvv.v..vnvvt", // v
    "t.ttttttt.t..tnttt", // t
};

// Turns the letters into type codes once, so that a lookup is two indexes. Cells with a dot stay
// zero, which means no common type.
struct common_table {
    int8_t cell[type_codes][type_codes] = {};
    common_table() {
        for (size_t r = 0; r < common_order.size(); ++r) {
            for (size_t c = 0; c < common_order.size(); ++c) {
                const char letter = common_letters[r][c];
                if (letter == '.') continue;
                cell[q_type_of_char(common_order[r])][q_type_of_char(common_order[c])] = q_type_of_char(letter);
            }
        }
    }
};

// Types whose atoms are read as integers.
bool is_integral(int code) {
    // Takes the positive code, so callers negate an atom's type first. Booleans are left out on
    // purpose of the strict readers; q_type_count_i64 lets them in.
    return code == TAL_U8 || code == TAL_I16 || code == TAL_I32 || code == TAL_I64 || code == TAL_TIMESTAMP ||
           code == TAL_MONTH || code == TAL_DATE || (code >= TAL_TIMESPAN && code <= TAL_TIME);
}

bool is_stored_kind(const tal_t* x) { return x && (x->type == TAL_TABLE || x->type == TAL_DICT); }

} // namespace

// Null for general lists, for atoms' negative codes and for codes above TAL_ENUM, so the answer
// needs a check before it is used as text.
const char* q_type_qname(int code) {
    if (code == TAL_ENUM) return "symbol";
    return code > 0 && code < TAL_ENUM ? type_infos[code].name : nullptr;
}

// Atoms and vectors of a type share a letter, hence the absolute value. Enumerations answer as
// symbols and string vectors as chars.
char q_type_char(int code) {
    code = std::abs(code);
    if (code == TAL_ENUM) return 's';
    if (code == TAL_STR) return 'c';
    return code < TAL_ENUM ? type_infos[code].letter : 0;
}

int8_t q_type_of_char(char letter) {
    // Letter zero is refused before the search, as it could otherwise match an entry that has no
    // letter.
    for (int8_t code = 1; letter && code < TAL_ENUM; ++code) {
        if (type_infos[code].letter == letter) return code;
    }
    return 0;
}

int8_t q_type_of_qname(std::string_view name) {
    for (int8_t code = 1; code < TAL_ENUM; ++code) {
        // The name is tested first because comparing a string_view with a null pointer is
        // undefined.
        if (type_infos[code].name && name == type_infos[code].name) return code;
    }
    return 0;
}

int8_t q_type_common(int8_t a, int8_t b) {
    // Built at the first call, which the language makes safe for threads that arrive together.
    // Atoms' negative codes, zero and codes beyond the table are turned away before the lookup and
    // answer 0.
    static const common_table table;
    return a > 0 && a < type_codes && b > 0 && b < type_codes ? table.cell[a][b] : 0;
}

// A vector answers with the type of its atoms, so a long atom and a vector of longs both give
// -TAL_I64. Enumerations and general lists, tables and dictionaries give 0, while types from
// TAL_LAMBDA on answer with their own code.
int8_t q_type_elem_tag(const tal_t* x) {
    if (!x) return 0;
    if (tal_is_vector(x)) return x->type == TAL_ENUM ? 0 : -x->type;
    return x->type < 0 || x->type >= TAL_LAMBDA ? x->type : 0;
}

ref q_type_empty(int8_t code) {
    return code == TAL_LIST || code == TAL_STR ? tal_list_new(0) : tal_column_new(code, 0);
}

// False for null, vectors, booleans, floats, chars and symbols, and then `out` is left untouched.
bool q_type_strict_i64(const tal_t* atom, int64_t* out) {
    if (!atom || atom->type >= 0 || !is_integral(-atom->type)) return false;
    *out = q_type_as_i64(atom);
    return true;
}

bool q_type_count_i64(const tal_t* atom, int64_t* out) {
    if (atom && atom->type == -TAL_B8) {
        *out = atom->u8 != 0;
        return true;
    }
    return q_type_strict_i64(atom, out);
}

bool q_type_strict_f64(const tal_t* atom, double* out) {
    if (!atom) return false;
    if (atom->type == -TAL_F64 || atom->type == -TAL_DATETIME) {
        *out = atom->f64;
        return true;
    }
    // The atom keeps a real in its double field. Narrowing it first gives the value a real can
    // hold, so 0.1 is read as about 0.100000001.
    if (atom->type == -TAL_F32) {
        *out = float(atom->f64);
        return true;
    }
    // Integers are converted as plain numbers: beyond 2^53 they may be rounded, and a null gets no
    // special treatment.
    int64_t whole;
    if (!q_type_strict_i64(atom, &whole)) return false;
    *out = double(whole);
    return true;
}

int64_t q_type_as_i64(const tal_t* atom) {
    if (atom->type == -TAL_F32) {
        const double x = atom->f64;
        // Fractions are cut off, so 2.5 gives 2. NaN fails both comparisons and, like values
        // outside the range of a long, becomes the null long, as converting it directly would be
        // undefined.
        return x >= -0x1p63 && x < 0x1p63 ? int64_t(x) : type_row<TAL_I64>::null();
    }
    if (atom->type == -TAL_ENUM) return atom->i64;
    return with_type(atom->type, [&]<class T>(type_tag<T>) {
        if constexpr (T::is_float || T::cls == type_class::guid) return atom->i64; // their bits
        else return int64_t(atom_item<T>(atom));
    });
}

// For vectors that pass q_type_is_int_vec: any type other than the two tested is read as 16-bit
// items. The index is not checked.
int64_t q_type_ivec_get(const tal_t* v, int64_t i) {
    if (v->type == TAL_I64) return tal_data<int64_t>(v)[i];
    if (v->type == TAL_I32) return tal_data<int32_t>(v)[i];
    return tal_data<int16_t>(v)[i];
}

bool q_type_is_int_atom(const tal_t* x) { return x && x->type <= -TAL_I16 && x->type >= -TAL_I64; }
bool q_type_is_int_vec(const tal_t* x) { return x && x->type >= TAL_I16 && x->type <= TAL_I64; }

bool q_type_is_num_tag(int8_t code) {
    const int t = std::abs(code);
    return t == TAL_B8 || (t >= TAL_U8 && t <= TAL_F64);
}

// Both sides must be tables. A dictionary with a table on one side only counts as a plain one.
bool q_type_is_keyed(const tal_t* x) {
    return q_type_is_dict(x) && q_type_is_table(tal_dict_keys(x)) && q_type_is_table(tal_dict_vals(x));
}
bool q_type_is_plain_dict(const tal_t* x) { return q_type_is_dict(x) && !q_type_is_keyed(x); }
bool q_type_is_empty_list(const tal_t* x) { return q_type_is_general(x) && x->len == 0; }

bool q_type_is_inf(const tal_t* atom) {
    if (!atom || atom->type >= 0) return false;
    return with_type(atom->type, [&]<class T>(type_tag<T>) {
        if constexpr (T::is_number || T::is_temporal) {
            const auto x = atom_item<T>(atom);
            return x == T::infinity() || x == -T::infinity();
        } else {
            return false;
        }
    });
}

// Symbols are null when their text is empty, and chars when they are blank. A char place past the
// end is not null.
bool q_type_vec_is_null(const tal_t* vec, int64_t i) {
    if (vec->type == TAL_SYM) return tal_sym_text(tal_sym_at(vec, i)).empty();
    if (vec->type == TAL_CHARV) return i < vec->len && tal_data<char>(vec)[i] == ' ';
    return tal_vec_is_null(vec, i);
}

// The view is borrowed: for a char or byte atom it points into the atom itself, so x must outlive
// it. Symbols and bytes count as text only if their bit is set in `also`, and on false `out` is
// unchanged.
bool q_text_of(const tal_t* x, std::string_view* out, uint8_t also) {
    if (!x) return false;
    switch (x->type) {
    case TAL_CHARV: *out = chars_of(x); return true;
    case -TAL_CHARV: *out = {x->code, 1}; return true;
    case -TAL_STR: *out = string_of(x); return true;
    case -TAL_SYM:
        if (also & Q_TEXT_SYMBOLS) *out = tal_sym_text(x->i64);
        return also & Q_TEXT_SYMBOLS;
    case TAL_U8:
        if (also & Q_TEXT_BYTE_VECTORS) *out = chars_of(x);
        return also & Q_TEXT_BYTE_VECTORS;
    case -TAL_U8:
        if (also & Q_TEXT_BYTE_ATOMS) *out = {x->code, 1};
        return also & Q_TEXT_BYTE_ATOMS;
    default: return false;
    }
}

// Writes into the value itself, so everyone who holds x sees the mark. Other types are ignored,
// since only tables and dictionaries are read back for it.
void q_type_coord_mark(tal_t* x, uint8_t kind, int64_t sym) {
    if (!is_stored_kind(x)) return;
    x->bytes[0] = kind;
    x->word[1] = uint64_t(sym);
}
uint8_t q_type_coord_kind(const tal_t* x) { return is_stored_kind(x) ? x->bytes[0] : uint8_t(Q_STORED_NOT); }
// The symbol is read only where a kind is set; -1 stands for no mark.
int64_t q_type_coord_sym(const tal_t* x) { return q_type_coord_kind(x) ? int64_t(x->word[1]) : -1; }

bool q_type_is_mounted(const tal_t* x) {
    return q_type_is_table(x) && (x->bytes[0] == Q_STORED_SPLAYED || x->bytes[0] == Q_STORED_FLIPPED);
}
// A mounted table is copied, so that the caller has a value apart from the one others may hold.
// Anything else is passed through without a copy.
ref q_type_unmounted(ref x) {
    if (!q_type_is_mounted(x)) return x;
    ref own(tal_alloc_copy(x));
    return own ? std::move(own) : tal_oom();
}
