// The text of atoms, vectors, functions and lists. Tables, dictionaries and matrices are laid out
// in grid.cpp.
#include "qlang/show/value_text.h"

#include <algorithm>
#include <cmath>
#include <unistd.h>

#include "ops/items/item_text.h"
#include "qlang/show/console.h"
#include "qlang/text/parse.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/levels.h"
#include "qlang/values/provided_names.h"
#include "runtime/interrupt.h"
#include "runtime/numbers.h"
#include "vec/str.h"
#include "vec/sym.h"
#include "vec/sym_audit.h"

namespace {

// Turns values into text in two forms, the console display through q_fmt and the source form
// through q_fmt_repr. Both first ask put_plain, which writes atoms, typed vectors and functions
// and answers false for the rest; then they choose a layout by type, and each may call the other
// for nested items. The text goes to a text_out, whose line_done and done end the long loops
// early. Results for the prompt pass through display, which picks the classic layout or the grid
// with bars. The precision kept here is shared by all float output.
int precision = 7;

// What a piece of text says about the letter that a whole vector may need behind it.
enum class token { plain, special, digits }; // special: a null or an infinity, which has no type of its own

// What a function of ops/items/item_text.h writes.
template <class Write>
void put_text(text_out& out, Write&& write) {
    // The writer answers the end of what it wrote, so no closing zero is needed. It must stay
    // within longest_item_text bytes.
    char text[longest_item_text];
    out.put({text, size_t(write(text) - text)});
}

void put_byte(text_out& out, uint8_t x) {
    put_text(out, [&](char* to) { return write_hex(to, &x, 1); });
}

// True when the text is all digits, and so needs a letter to be read as a float again.
bool q_fmt_float(text_out& out, double x) {
    // NaN is the one value unequal to itself. These two results count as not all digits, because
    // the lower-case letter in them already marks a float.
    if (x != x) return out.put("0n"), false;
    if (std::isinf(x)) return out.put(x < 0 ? "-0w" : "0w"), false;
    char text[32];
    // A precision of 0 asks for 17 digits. At 7 digits 3.0 comes out as `3` and answers true,
    // while 1.5 keeps its point and answers false.
    const char* end = tal_write_f64(text, x, precision ? precision : 17);
    out.put({text, size_t(end - text)});
    return std::string_view(text, size_t(end - text)).find_first_of(".e") ==
           std::string_view::npos; // 0.99999999 too is written as 1
}

// Writes one item without its type letter and answers what the text gives away about the type.
// put_vector and put_atom decide from that answer whether a letter must follow; q_fmt_item and
// q_fmt_atom drop it.
template <class T>
token put_item(text_out& out, typename T::item x) {
    constexpr type_class cls = T::cls;
    if constexpr (cls == type_class::boolean) out.put(x ? '1' : '0');
    else if constexpr (cls == type_class::guid) put_text(out, [&](char* to) { return write_guid(to, x); });
    else if constexpr (cls == type_class::character) out.put(char(x));
    else if constexpr (cls == type_class::symbol) out.put(tal_sym_text(int64_t(x)));
    else if constexpr (cls == type_class::byte) {
        out.put("0x");
        put_byte(out, x);
    } else if constexpr (cls == type_class::real) {
        // A null of this type is written as `0N` and not as the `0n` of q_fmt_float, so it has to
        // be caught first.
        if (T::code == TAL_F32 && x != x) return out.put("0N"), token::special;
        return q_fmt_float(out, x) ? token::digits : token::plain;
    } else {
        if (T::is_null(x)) return out.put("0N"), token::special;
        // This type goes to put_int without the tests for infinity below, so its infinities appear
        // as ordinary numbers.
        if constexpr (T::code == TAL_I16) out.put_int(x);
        else if (x == T::infinity()) return out.put(T::is_float ? "0w" : "0W"), token::special;
        else if (x == -T::infinity()) return out.put(T::is_float ? "-0w" : "-0W"), token::special;
        else if constexpr (T::is_temporal) put_text(out, [&](char* to) { return write_shown_temporal<T>(to, x); });
        else out.put_int(x);
    }
    return token::plain;
}

// True for codes 32 to 126. The cast makes smaller codes wrap round: a line feed, 10, becomes 234
// and fails the same test as 127 and the bytes above it.
bool is_plain(char c) { return uint8_t(c - 32) < 95; }

void put_name(text_out& out, std::string_view name) {
    if (std::all_of(name.begin(), name.end(), is_plain)) out.put(name);
    else out.put(q_fmt_printable(std::string(name)));
}

// Expects at least one item; put_plain writes empty vectors itself.
template <class T>
void put_vector(text_out& out, const tal_t* v) {
    const typename T::item* x = tal_data<typename T::item>(v);
    const int64_t n = v->len;
    audit_symbols(v);
    // Ends the loop at the last item, when the line is full, or on an interrupt. The remainder is
    // tested before tal_interrupted, so the interrupt is looked at once in 65536 items, first at
    // index 65535.
    const auto goes_on = [&](int64_t i) {
        constexpr int64_t between_looks = 1 << 16;
        return i < n && !out.line_done() && ((i + 1) % between_looks || !tal_interrupted());
    };
    // The comma tells a vector of one item from an atom: `,5` against `5`.
    if (n == 1) out.put(',');
    if constexpr (T::cls == type_class::boolean) {
        for (int64_t i = 0; goes_on(i); ++i) out.put(x[i] ? '1' : '0');
        out.put('b');
    } else if constexpr (T::cls == type_class::byte) {
        out.put("0x");
        for (int64_t i = 0; goes_on(i); ++i) put_byte(out, x[i]);
    } else if constexpr (T::cls == type_class::symbol) {
        for (int64_t i = 0; goes_on(i); ++i) {
            out.put('`');
            put_name(out, tal_sym_text(int64_t(x[i])));
        }
    } else {
        // Both flags start true and are cleared by the first item that disagrees. Items that were
        // cut off are not counted.
        bool all_digits = true, all_special = true;
        for (int64_t i = 0; goes_on(i); ++i) {
            if (i) out.put(' ');
            const token t = put_item<T>(out, x[i]);
            all_digits &= t == token::digits;
            all_special &= t == token::special;
        }
        constexpr bool always = T::code == TAL_I16 || T::code == TAL_I32 || T::code == TAL_F32 || T::code == TAL_MONTH;
        // A letter is added where the items alone would be read as another type. Floats 1 and 2
        // become `1 2f`, but `1.5 2` needs none. One ordinary date among nulls tells the type;
        // nulls and infinities alone do not.
        if (always || (T::code == TAL_F64 && all_digits) || (T::is_temporal && all_special)) out.put(T::letter);
    }
}

bool is_verb(std::string_view name) {
    constexpr std::string_view verbs = ":+-*%!&|<>=~,^#_$?@./\\'";
    // Accepts a single verb character, or one with a colon behind it: `+` and `+:` pass, `+/` and
    // the empty name do not.
    return !name.empty() && verbs.find(name[0]) != verbs.npos &&
           (name.size() == 1 || (name.size() == 2 && name[1] == ':'));
}

// An atom as it stands alone: with what tells its type.
void put_atom(text_out& out, const tal_t* x) {
    if (x->type == -TAL_SYM) {
        const std::string_view name = tal_sym_text(x->i64);
        // A verb's name without the literal mark stands for the function, so it is written bare.
        // Other names get a backtick whether marked or not.
        if ((x->attrs & Q_SYM_LITERAL) || !is_verb(name)) out.put('`');
        return put_name(out, name);
    }
    // A single character is quoted without a comma. put_plain puts the comma before a character
    // vector of length one, which keeps the two apart.
    if (x->type == -TAL_CHARV) return q_fmt_quoted(out, {reinterpret_cast<const char*>(&x->u8), 1});
    with_type(x->type, [&]<class T>(type_tag<T>) {
        const token t = put_item<T>(out, atom_item<T>(x));
        constexpr bool always =
            T::code == TAL_B8 || T::code == TAL_I16 || T::code == TAL_I32 || T::code == TAL_F32 || T::code == TAL_MONTH;
        // Same rule as in put_vector, with one item to judge by. Booleans are in the list here
        // because put_item writes just the digit, while the vector branch adds its own `b`.
        if (always || (T::code == TAL_F64 && t == token::digits) || (T::is_temporal && t == token::special))
            out.put(T::letter);
    });
}

// Indexed by q_fn_iter, so the order must match its numbering.
constexpr std::string_view iterator_glyphs[] = {"'", "/", "\\", "':", "/:", "\\:"};

// A function where another one is built on it.
void put_function_name(text_out& out, tal_t* f) {
    // Goes back through q_fmt, so functions built on functions count towards its depth limit. An
    // empty slot writes nothing.
    if (f) q_fmt(out, f);
}

void put_builtin(text_out& out, const tal_t* f) {
    q_registry_prov word;
    // This value is recognised by identity, before the registry is asked. A function the registry
    // does not know falls back to its own name.
    if (f == q_registry_list_value()) return out.put("enlist");
    if (!q_registry_provenance(f, &word)) return out.put(tal_fn_name(f));
    out.put(word.q_name);
    // A colon marks the one-argument use of a verb: `#` with valence 1 becomes `#:`. A name that
    // already ends in a colon is left alone.
    if (word.valence == 1 && is_verb(word.q_name) && !std::string_view(word.q_name).ends_with(':')) out.put(':');
}

void put_text_slot(text_out& out, const tal_t* text, std::string_view otherwise) {
    std::string_view s;
    // Text that is absent, unreadable or empty gives way to the substitute. The source look gets
    // the text unchanged; other looks get it escaped, but with its line feeds and tabs kept.
    if (!text || !q_text_of(text, &s) || s.empty()) out.put(otherwise);
    else if (out.look == text_look::source) out.put(s);
    else out.put(q_fmt_printable(std::string(s), true));
}

void put_carrier(text_out& out, const tal_t* f) {
    switch (q_carrier(f)) {
    case Q_LAMBDA: return put_text_slot(out, q_slot(f, Q_LAM_SOURCE), "{..}");
    case Q_PROJECTION: {
        put_function_name(out, q_slot(f, Q_PROJ_FN));
        out.put('[');
        for (int64_t i = Q_PROJ_ARGS; i < f->len; ++i) {
            if (i > Q_PROJ_ARGS) out.put(';');
            tal_t* argument = q_slot(f, i);
            // Holes and empty slots write nothing but keep their semicolon, so f with a hole and
            // then 2 appears as `f[;2]`. The position of each argument can still be read.
            if (argument && !q_is_hole(argument))
                q_fmt_is_fn(argument) ? q_fmt(out, argument) : q_fmt_repr(out, argument);
        }
        return out.put(']');
    }
    case Q_DERIVED: put_function_name(out, q_slot(f, Q_DERIV_FN)); return out.put(iterator_glyphs[q_fn_iter(f)]);
    case Q_ITERATOR: return out.put(iterator_glyphs[q_fn_iter(f)]);
    case Q_COMPOSITION:
        put_function_name(out, q_slot(f, 0));
        out.put(' ');
        return put_function_name(out, q_slot(f, 1));
    case Q_VIEW: return put_text_slot(out, q_slot(f, 2), "");
    default: return out.put(q_carrier(f) == Q_FOREIGN ? "foreign" : "native");
    }
}

void put_enum(text_out& out, tal_t* x) {
    out.put('`');
    put_name(out, tal_sym_text(q_enum_domain(x)));
    // The mark shows whether the domain's name is bound: `$` when it is, `!` when it is not.
    out.put(q_enum_domain_kind(q_enum_domain(x)) == Q_ENUM_UNBOUND ? '!' : '$');
    const ref image = q_enum_val_image(x);                             // the positions when there is no domain
    // A failed lookup is written into the text, so the rest of the display still appears.
    if (image.failed()) out.put("'" + std::string(q_err_text(image))); // names that their list has lost
    else q_fmt_repr(out, image);
}

void put_strings(text_out& out, const tal_t* v) {
    if (v->len == 0) return out.put("()");
    for (int64_t i = 0; i < v->len && !out.done(); ++i) {
        if (i) out.put('\n');
        const std::string_view s = tal_str_view(v, i);
        // Without the comma a string of one character would look like a character atom.
        if (s.size() == 1) out.put(',');
        q_fmt_quoted(out, s);
    }
}

// Puts an attribute in front of the vector: with the letter s, `1 2 3` starts as `s#` behind a
// backtick. Lists and string vectors get no such prefix.
void put_attribute(text_out& out, tal_t* x) {
    if (!tal_is_vector(x) || x->type == TAL_STR) return;
    const char letter = q_attr_letter(x);
    if (!letter) return;
    out.put('`');
    out.put(letter);
    out.put('#');
}

// What a typed vector, an atom or a function shows; false for what has a layout of its own.
bool put_plain(text_out& out, tal_t* x) {
    if (!x) return true;
    put_attribute(out, x);
    // This test comes before those by type, so the null value shows as `::` whatever its type code
    // is.
    if (tal_is_null(x)) return out.put("::"), true;
    if (tal_is_error(x)) return true;
    // Enumerations must be taken out before the test for negative types below, or their atoms
    // would reach put_atom. The same holds for string atoms.
    if (x->type == TAL_ENUM || x->type == -TAL_ENUM) return put_enum(out, x), true;
    if (x->type == TAL_QFN) return put_carrier(out, x), true;
    if (x->type >= TAL_UNARY && x->type <= TAL_VARY) return put_builtin(out, x), true;
    if (x->type == -TAL_STR) return q_fmt_quoted(out, string_of(x)), true;
    if (x->type < 0) return put_atom(out, x), true;
    if (x->type == TAL_CHARV) {
        if (x->len == 1) out.put(',');
        return q_fmt_quoted(out, chars_of(x)), true;
    }
    // Nothing has been written when this answers false, because put_attribute skips the same
    // values. q_fmt and q_fmt_repr can therefore start their own layout on a clean line.
    if (!tal_is_vector(x) || x->type == TAL_STR) return false;
    if (x->len) {
        with_items(x, [&]<class T>(type_tag<T>) { put_vector<T>(out, x); });
    } else {
        // An empty vector has no items to tell its type, so it is written as a cast of the empty
        // list, with the type's name.
        out.put('`');
        out.put(type_infos[x->type].name);
        out.put("$()");
    }
    return true;
}

void put_list(text_out& out, tal_t* list) {
    const int64_t n = list->len;
    tal_t** item = tal_items(list);
    if (n == 0 || (n == 1 && item[0] == q_registry_list_value())) return out.put("()");
    // Only the rows that can be seen are examined, which keeps a long list cheap to judge.
    if (q_fmt_is_matrix(list, out.rows_seen(n))) return q_fmt_matrix(out, list);
    // A single item gets a comma, except for a function, a character vector or an empty typed
    // vector.
    if (n == 1 && item[0] && !q_fmt_is_fn(item[0]) && item[0]->type != TAL_CHARV &&
        !(tal_is_vector(item[0]) && item[0]->len == 0))
        out.put(',');
    for (int64_t i = 0; i < n && !out.done(); ++i) {
        if (i) out.put('\n');
        // The line feed is already out, so an empty slot leaves a blank line and later items keep
        // their row.
        if (!item[i]) continue;
        q_fmt_is_fn(item[i]) ? q_fmt(out, item[i]) : q_fmt_repr(out, item[i]);
    }
}

// Parse trees are read whole: they begin with a function or with a name. Rows of a table may too, but no
// application is as long as a table.
bool is_parse_tree(const tal_t* x) {
    constexpr int64_t longest_application = 61;
    // Follows the first item downwards: for `((+;1);2)` it steps into the inner list, finds the
    // function and answers true. A symbol marked literal is data and ends the search with false.
    // The depth limit bounds deeply nested heads.
    for (int depth = 0; x && x->type == TAL_LIST && depth < 64; ++depth) {
        if (x->len == 0 || x->len > longest_application) return false;
        const tal_t* head = tal_items(x)[0];
        if (!head) return false;
        if (head->type >= TAL_UNARY && head->type <= TAL_VARY) return true;
        if (head->type == -TAL_SYM) return !(head->attrs & Q_SYM_LITERAL);
        x = head;
    }
    return false;
}

std::string classic(tal_t* value, text_look look) {
    int lines, columns;
    q_console_clip(&lines, &columns);
    // A parse tree gets an output without the console's line and column limits; other values are
    // clipped to them.
    text_out out = is_parse_tree(value) ? text_out(look) : text_out(lines, columns, look);
    q_fmt(out, value);
    return out.finish();
}

std::string display(tal_t* value, text_look look) {
    // Declared out here because value may point at the fetched result, which must live until the
    // text is made. If the fetch fails, the provider itself is displayed.
    ref fetched;
    if (q_provider_carrier_is(value)) {
        fetched = q_provided.fetch(value);
        if (!fetched.failed()) value = fetched;
    }
    // The looks are compared by their order, so a new one must be placed with care. Above classic,
    // only tabular values get the grid with bars.
    if (look <= text_look::classic || !q_fmt_is_tabular(value)) return classic(value, look);
    int lines, columns;
    q_console_clip(&lines, &columns);
    return q_fmt_pipe(value, lines, columns, look);
}

// Text beyond the limit becomes an error and is not cut, so a caller never takes part of a text
// for the whole.
ref as_string(const std::string& text) { return text.size() > text_out::limit ? q_err(Q_ERR_WSFULL) : tal_charv(text); }

} // namespace

void q_fmt_set_prec(int digits) { precision = digits; }
int q_fmt_prec() { return precision; }

// The index is not checked here; it must lie within the vector.
void q_fmt_item(text_out& out, const tal_t* vec, int64_t i) {
    if (vec->type == TAL_STR) return out.put(tal_str_view(vec, i));
    with_items(vec, [&]<class T>(type_tag<T>) { put_item<T>(out, tal_data<typename T::item>(vec)[i]); });
}

void q_fmt_atom(text_out& out, const tal_t* atom) {
    if (atom->type == -TAL_STR) return out.put(string_of(atom));
    with_type(atom->type, [&]<class T>(type_tag<T>) { put_item<T>(out, atom_item<T>(atom)); });
}

static void q_fmt_escaped(text_out& out, char c) {
    switch (c) {
    case '\t': return out.put("\\t");
    case '\n': return out.put("\\n");
    case '\r': return out.put("\\r");
    case '"': return out.put("\\\"");
    case '\\': return out.put("\\\\");
    }
    const uint8_t code = uint8_t(c);
    // Three octal digits, the top one from the upper two bits: 27 gives 0, 3, 3 and so `\033`. The
    // array has no closing zero, hence the explicit length below.
    const char octal[] = {'\\', char('0' + (code >> 6)), char('0' + (code >> 3 & 7)), char('0' + (code & 7))};
    out.put({octal, 4});
}

namespace {

// Bytes of the letter beyond ASCII that text begins with, as far as a screen may get it.
size_t shown_letter(std::string_view text) {
    size_t shown = 0;
    // One letter may consist of several characters. They are taken one at a time, and the first
    // that may not be shown ends the run; 0 means that not even the first may.
    for (const size_t whole = tal_first_letter(text).bytes; shown < whole;) {
        const size_t n = tal_shown_first(text.substr(shown));
        if (!n) break;
        shown += n;
    }
    return shown;
}

} // namespace

void q_fmt_quoted(text_out& out, std::string_view s) {
    constexpr size_t at_once = 256; // so that a long text ends soon when no more of it would be seen
    out.put('"');
    while (!s.empty() && !out.line_done()) {
        // Each round writes a run of plain bytes, or else one letter or one escape. For `a"b` that
        // is `a`, then the escaped quote, then `b`.
        const std::string_view part = s.substr(0, at_once);
        size_t n = 0;
        while (n < part.size() && is_plain(part[n]) && part[n] != '"' && part[n] != '\\') ++n;
        // The classic and source looks skip this, so there each byte beyond ASCII becomes an octal
        // escape.
        if (!n && out.look > text_look::classic) n = shown_letter(s);
        if (n) out.put(s.substr(0, n));
        else q_fmt_escaped(out, s[0]);
        s.remove_prefix(n ? n : 1);
    }
    out.put('"');
}

// The null value `::` counts as a function here, while a null pointer does not.
bool q_fmt_is_fn(const tal_t* x) { return x && (tal_is_null(x) || (x->type >= TAL_LAMBDA && x->type <= TAL_QFN)); }

bool q_fmt_shows_nothing(const tal_t* x) {
    return x && (tal_is_null(x) || q_is_hole(x) || (q_type_is_general(x) && x->len == 0));
}

void q_fmt(text_out& out, tal_t* x) {
    // Lives as long as the call. q_fmt_repr holds one too, so recursion that alternates between
    // the two forms is also bounded, and `..` stands for what lies deeper.
    const q_depth nesting;
    if (nesting.exceeded()) return out.put("..");
    if (put_plain(out, x)) return;
    switch (x->type) {
    case TAL_LIST: return put_list(out, x);
    case TAL_STR: return put_strings(out, x);
    case TAL_TABLE: return q_fmt_table(out, x);
    case TAL_DICT:
        // Here the values are a single name, so there are no columns to lay out. This is asked
        // before the tabular test and takes precedence over both layouts.
        if (tal_dict_vals(x)->type == -TAL_SYM) return q_fmt_repr(out, x); // columns of a stored table
        return q_fmt_is_tabular(x) ? q_fmt_table(out, x) : q_fmt_dict(out, x);
    default:
        out.put('<');
        out.put(tal_type_name(x->type));
        out.put('>');
    }
}

namespace {

// `(a;b)`, and `,a` for a single one.
template <class F>
void put_in_line(text_out& out, int64_t n, F&& put) {
    // No items give `()`, one gives `,a` without a bracket, and three give `(a;b;c)`.
    out.put(n == 1 ? ',' : '(');
    for (int64_t i = 0; i < n && !out.line_done(); ++i) {
        if (i) out.put(';');
        put(i);
    }
    if (n != 1) out.put(')');
}

void repr_table(text_out& out, const tal_t* table) {
    const int64_t n = tal_table_ncols(table);
    // A table is written as a flipped dictionary. Columns a and b give +`a`b!(1 2;3 4), a single
    // column a gives +(,`a)!,1 2, and no columns give +`!().
    out.put(n == 1 ? "+(," : "+");
    for (int64_t i = 0; i < n; ++i) {
        out.put('`');
        put_name(out, tal_sym_text(tal_table_col_name(table, i)));
    }
    out.put(n == 1 ? ")!" : n ? "!" : "`!");
    put_in_line(out, n, [&](int64_t i) { q_fmt_repr(out, tal_table_get_col_idx(table, i)); });
}

void repr_dict(text_out& out, tal_t* dict) {
    const ref key_side = q_list_collapse(share(tal_dict_keys(dict))),
              value_side = q_list_collapse(share(tal_dict_vals(dict)));
    // The keys go to a text of their own, because brackets depend on how they come out and must be
    // written before them.
    text_out keys(out.look);
    q_fmt_repr(keys, key_side);
    const std::string text = keys.finish();
    // Without brackets a leading `+` or `,` would apply to the whole dictionary and not to its
    // keys. One key a with the value 1 thus gives (,`a)!,1.
    const bool group = text.starts_with('+') || text.starts_with(',') || text.find('$') != text.npos;
    if (q_provider_carrier_is(dict)) out.put('+');
    if (group) out.put('(');
    out.put(text);
    out.put(group ? ")!" : "!");
    q_fmt_repr(out, value_side);
}

} // namespace

void q_fmt_repr(text_out& out, tal_t* x) {
    const q_depth nesting;
    if (nesting.exceeded()) return out.put("..");
    if (put_plain(out, x)) return;
    switch (x->type) {
    case TAL_TABLE: return repr_table(out, x);
    case TAL_DICT: return repr_dict(out, x);
    case TAL_LIST: {
        tal_t** item = tal_items(x);
        if (x->len == 1 && item[0] == q_registry_list_value()) return out.put("()");
        return put_in_line(out, x->len, [&](int64_t i) {
            // A hole or an empty slot keeps its place between the semicolons, as in `(1;;2)`.
            if (item[i] && !q_is_hole(item[i])) q_fmt_repr(out, item[i]);
        });
    }
    case TAL_STR:
        return put_in_line(out, x->len, [&](int64_t i) {
            const std::string_view s = tal_str_view(x, i);
            if (s.size() == 1) out.put(',');
            q_fmt_quoted(out, s);
        });
    // Calls put_plain a second time, which does no harm: it has just answered false without
    // writing.
    default: q_fmt(out, x);
    }
}

std::string q_fmt_printable(std::string text, bool lines) {
    const auto plain = [&](char c) { return is_plain(c) || (lines && (c == '\n' || c == '\t')); };
    // Usual text returns at once, unchanged. Quotes and backslashes count as plain, so the result
    // is meant for reading and cannot be turned back into the exact input.
    if (std::all_of(text.begin(), text.end(), plain)) return text;
    text_out out;
    for (std::string_view rest = text; !rest.empty();) {
        // Takes one plain byte, or a whole character that may be shown. With 0 the first byte is
        // escaped alone and reading resumes at the next.
        const size_t n = plain(rest[0]) ? 1 : tal_shown_first(rest);
        if (n) out.put(rest.substr(0, n));
        else q_fmt_escaped(out, rest[0]);
        rest.remove_prefix(n ? n : 1);
    }
    return out.finish();
}

text_look q_fmt_look() {
    if (!q_console_pipe_on()) return text_look::classic;
    return isatty(STDOUT_FILENO) ? text_look::terminal : text_look::screen;
}

std::string q_fmt_console(tal_t* value) { return display(value, q_fmt_look()); }

void q_fmt_vl_register() {
    q_env_bind_native(".vl.i.facts", tal_fn_unary("facts", 0, q_fmt_facts), 1);
    // The look is fixed, so the result does not depend on whether output goes to a terminal.
    q_env_bind_native(".vl.i.render_modern",
                      tal_fn_unary("render", 0, [](tal_t* x) { return q_fmt_display_charv(x, text_look::screen); }), 1);
}

ref q_fmt_repr_charv(tal_t* value, text_look look) {
    text_out out(look);
    q_fmt_repr(out, value);
    return as_string(out.finish());
}

ref q_fmt_display_charv(tal_t* value, text_look look) {
    std::string text = display(value, look);
    // Added before the size is tested, so the line feed counts towards the limit.
    text += '\n';
    return as_string(text);
}
