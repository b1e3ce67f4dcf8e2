// Everything is written behind one growing text: atoms and items by their type, lists and tables as far as the limits
// below allow.
#include "lang/format.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <fmt/format.h>

#include "interpreter/function.h"
#include "lang/values.h"
#include "ops/items/item_text.h"
#include "ops/rows/depth.h"
#include "ops/rows/parts.h"
#include "vec/dict.h"
#include "vec/str.h"
#include "vec/sym.h"
#include "vec/sym_audit.h"

namespace {

// Turns a value into text by appending to one growing string. put_value is the hub: it looks at
// the type and passes atoms, vectors, lists, dictionaries and tables to writers of their own,
// which come back to it or to put_row for what they contain. Display mode cuts long values by the
// limits set here, and the vector and pretty writers shorten the string again when they went too
// far instead of measuring first. format_pretty builds on display mode and breaks a list or
// dictionary over several lines when its short form does not fit.
constexpr int precision = 2; // digits behind the point
constexpr size_t line_width = 80;
constexpr int64_t shown_items = 50, shown_rows = 20, shown_columns = 10, pretty_items = 20;
// Counted in bytes, unlike the widths of columns, so a cell whose characters take several bytes
// shows fewer of them.
constexpr size_t cell_bytes = 63;
constexpr size_t longest_display = 1 << 20; // a list that holds one list many times has no end that anybody would see

using text = std::string;

void put_value(text& out, const tal_t* x, fmt_mode mode);

// ---- atoms ------------------------------------------------------------------------------------------------

void put_real(text& out, double x) {
    if (std::isinf(x)) {
        out += x < 0 ? "-inf" : "inf";
        return;
    }
    double magnitude = std::log10(std::fabs(x));
    // Fixed notation covers magnitudes from 0.1 to 1000000, both included: 0.05 becomes 5.00e-02
    // and 1234567 becomes 1.23e+06. Zero is asked for by itself because its logarithm is minus
    // infinity; the negated test sends a NaN to the fixed branch.
    bool fixed = x == 0 || !(magnitude > 6 || magnitude < -1);
    // Adding 0.0 turns a negative zero into a positive one, so that -0.0 is never written.
    text digits = fixed ? fmt::format("{:.{}f}", x + 0.0, precision) : fmt::format("{:.{}e}", x, precision);
    // Drops zeros at the end but keeps one digit behind the point: 2.50 becomes 2.5 and 3.00
    // becomes 3.0.
    if (fixed) digits.resize(std::max(digits.find_last_not_of('0') + 1, digits.find('.') + 2));
    out += digits;
}

template <class T>
void put_item(text& out, const typename T::item& x) {
    auto to = std::back_inserter(out);
    if constexpr (T::code == TAL_B8) out += x ? "true" : "false";
    else if constexpr (T::code == TAL_U8) fmt::format_to(to, "0x{:02x}", x);
    else if constexpr (T::code == TAL_CHARV) out += char(x);
    else if constexpr (T::cls == type_class::symbol)
        out += tal_sym_text(int64_t(x)).empty() ? "'" : tal_sym_text(int64_t(x));
    else if constexpr (T::cls == type_class::real) put_real(out, double(x));
    else if constexpr (T::cls == type_class::integer) fmt::format_to(to, "{}", x);
    else {
        char written[longest_item_text], *end;
        if constexpr (T::cls == type_class::guid) end = write_guid(written, x);
        else end = write_temporal<T>(written, x);
        out.append(written, end);
        if (T::code == TAL_MONTH) out += 'm';
    }
}

// Asks the type's own null test before formatting, since a null is stored as a value of the item
// type. A null of TAL_I64 reads 0Nl, one of another type 0N and its letter.
template <class T>
void put_item_or_null(text& out, const typename T::item& x) {
    if (T::is_null(x)) (out += "0N") += T::code == TAL_I64 ? 'l' : T::letter;
    else put_item<T>(out, x);
}

void put_string(text& out, std::string_view s) { out.append(1, '"').append(s).append(1, '"'); }

void put_atom(text& out, const tal_t* x) {
    if (x->type == -TAL_STR) return put_string(out, string_of(x));
    // An index travels as an I64 atom with an attribute; without this test its payload would be
    // printed as a number.
    if (x->type == -TAL_I64 && (x->attrs & TAL_ATTR_HNSW)) {
        out += "vector index";
        return;
    }
    if (x->type < -TAL_TIME || (x->type == -TAL_CHARV && tal_atom_is_null(x))) {
        out += x->type == -TAL_CHARV ? "null" : "?";
        return;
    }
    with_type(x->type, [&]<class T>(type_tag<T>) { put_item_or_null<T>(out, atom_item<T>(x)); });
}

// Item i of a vector, and of a list as it is shown in one.
void put_row(text& out, const tal_t* v, int64_t i) {
    audit_symbols(v, i, i + 1);
    if (v->type == TAL_STR) return put_string(out, tal_str_view(v, i));
    // The caller's mode is not needed: a list gets here as a cell of a table box, which is display
    // output.
    if (v->type == TAL_LIST) return put_value(out, tal_list_get(v, i), fmt_mode::display);
    with_items(v, [&]<class T>(type_tag<T>) { put_item_or_null<T>(out, tal_data<typename T::item>(v)[i]); });
}

// ---- collections ------------------------------------------------------------------------------------------

void put_vector(text& out, const tal_t* v, fmt_mode mode) {
    out += '[';
    size_t start = out.size();
    for (int64_t i = 0; i < v->len; ++i) {
        size_t before = out.size();
        if (i) out += ' ';
        size_t item = out.size();
        put_row(out, v, i);
        // Tested behind each item, so a huge vector costs about one line of formatting. The item
        // that went past 80 bytes is taken back while the space before it stays, as in [1 2 3 ..].
        if (mode == fmt_mode::display && out.size() - start > line_width) {
            out.resize(i ? item : before);
            out += "..";
            break;
        }
    }
    out += ']';
}

void put_list(text& out, const tal_t* list, fmt_mode mode) {
    tal_t** items = tal_items(list);
    int64_t n = list->len;
    if (n == 0) {
        out += "()";
        return;
    }
    bool display = mode == fmt_mode::display;
    auto simple = [](const tal_t* x) { return x && (tal_is_atom(x) || x->type >= TAL_LAMBDA) && !tal_is_error(x); };
    // simple(x) comes before the comparison of types, so a null pointer in first place ends the
    // search before items[0] is read.
    bool alike = std::all_of(items, items + n, [&](const tal_t* x) { return simple(x) && x->type == items[0]->type; });
    // In source mode, atoms of one type become a vector literal like [1 2 3] and anything mixed
    // becomes a call like (list 1 2.5). Display mode has plain parentheses for both.
    out += display ? "(" : alike ? "[" : "(list ";
    for (int64_t i = 0; i < n && (!display || i < shown_items); ++i) {
        if (i) out += ' ';
        put_value(out, items[i], mode);
    }
    if (display && n > shown_items) out += " ..";
    out += !display && alike ? ']' : ')';
}

void put_entry(text& out, const tal_t* values, int64_t i, fmt_mode mode) {
    // Keys and values may differ in length; a place past the end stays empty.
    if (i >= values->len) return;
    if (values->type == TAL_LIST) put_value(out, tal_list_get(values, i), mode);
    else put_row(out, values, i);
}

void put_dict(text& out, const tal_t* dict, fmt_mode mode) {
    const tal_t *keys = tal_dict_keys(dict), *values = tal_dict_vals(dict);
    int64_t n = tal_dict_len(dict), shown = mode == fmt_mode::display ? std::min(n, shown_items) : n;
    out += '{';
    for (int64_t i = 0; i < shown; ++i) {
        if (i) out += ' ';
        put_entry(out, keys, i, mode);
        out += ':';
        put_entry(out, values, i, mode);
    }
    if (shown < n) out += " ..";
    out += '}';
}

// ---- tables -----------------------------------------------------------------------------------------------

void put_table_source(text& out, const tal_t* table) {
    // Written as the call that builds the table, names before columns: (table [a b] (list [1 2] [3
    // 4])).
    out += "(table [";
    for (int64_t c = 0; c < tal_table_ncols(table); ++c)
        (out += c ? " " : "") += tal_sym_text(tal_table_col_name(table, c));
    out += "] (list ";
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        if (c) out += ' ';
        put_value(out, tal_table_get_col_idx(table, c), fmt_mode::source);
    }
    out += "))";
}

struct shown_column {
    text name, type;
    std::vector<text> cells;
    // In characters, including a margin of one space at either side once shown() has finished.
    size_t width;
};

// Counts the bytes that begin a UTF-8 character; those that continue one have 10 as their top
// bits. Padding by bytes would push the borders out of line.
size_t characters(const text& s) {
    return size_t(std::count_if(s.begin(), s.end(), [](char c) { return (c & 0xc0) != 0x80; }));
}
text centred(const text& s, size_t width) {
    // The width must not be below that of the text, as the difference is unsigned. An odd space
    // goes to the right: ab in a width of 5 gets one before and two behind.
    size_t free = width - characters(s), left = free / 2;
    return text(left, ' ') + s + text(free - left, ' ');
}
text line(size_t width) {
    text out;
    while (width--) out += "─";
    return out;
}

// The first rows of a column, or where it has more the first and the last ones.
shown_column shown(const tal_t* table, int64_t c, int64_t high, bool more_rows) {
    const tal_t* column = tal_table_get_col_idx(table, c);
    shown_column s{text(tal_sym_text(tal_table_col_name(table, c))), type_name(column)};
    if (s.name.empty()) s.name = "?";
    s.width = std::max(characters(s.name), characters(s.type));
    for (int64_t r = 0; r < high; ++r) {
        // With 100 rows of which 20 are shown, r from 0 to 9 is the row itself and r from 10 to 19
        // becomes 90 to 99.
        const int64_t row = more_rows && r >= high / 2 ? r + column->len - high : r;
        text cell;
        if (row < column->len) put_row(cell, column, row);
        else cell = "NA";
        if (cell.size() > cell_bytes) {
            // end is the first byte to drop. While it continues a character it moves back, so that
            // this character goes as a whole.
            size_t end = cell_bytes;
            while (end > 0 && (cell[end] & 0xc0) == 0x80) --end; // not within a character
            cell.resize(end);
        }
        s.width = std::max(s.width, characters(cell));
        s.cells.push_back(std::move(cell));
    }
    s.width += 2;
    return s;
}

//  ┌───┬─── a border, a line of names, one of types, the rows, and how many there are of each
void put_table(text& out, const tal_t* table) {
    int64_t columns = tal_table_ncols(table), rows = tal_table_nrows(table);
    int64_t wide = std::min(columns, shown_columns), high = std::min(rows, shown_rows);
    // Without columns there is nothing to draw, and all.back() below needs at least one.
    if (wide == 0) {
        out += "<table>";
        return;
    }
    bool more_columns = wide < columns, more_rows = high < rows;
    std::vector<shown_column> all;
    for (int64_t c = 0; c < wide; ++c) all.push_back(shown(table, c, high, more_rows));
    text footer = fmt::format(" {} rows ({} shown) {} columns ({} shown)", rows, high, columns, wide);
    // Between the outer borders lie the columns, a bar between neighbours, and for hidden columns
    // one more bar with three characters.
    size_t inner = size_t(wide - 1) + (more_columns ? 4 : 0);
    for (auto& s : all) inner += s.width;
    // The last column makes room for a longer footer: with an inner width of 5 and a footer of 37
    // characters it grows by 32.
    if (footer.size() > inner) {
        all.back().width += footer.size() - inner;
        inner = footer.size();
    }
    auto rule = [&](const char* left, const char* between, const char* right) {
        out += left;
        for (int64_t c = 0; c < wide; ++c)
            (out += line(all[c].width)) += c + 1 < wide || more_columns ? between : right;
        if (more_columns) (out += line(3)) += right;
    };
    auto row = [&](const char* bar, auto cell) {
        out += bar;
        for (auto& s : all) (out += cell(s)) += bar;
        if (more_columns) (out += " … ") += bar;
        out += '\n';
    };
    rule("┌", "┬", "┐");
    out += '\n';
    row("│", [](auto& s) { return centred(s.name, s.width); });
    row("│", [](auto& s) { return centred(s.type, s.width); });
    rule("├", "┼", "┤");
    out += '\n';
    for (int64_t r = 0; r < high; ++r) {
        // Stands where shown() jumps from the first rows to the last, so both places must split at
        // high / 2.
        if (more_rows && r == high / 2) {
            row("┆", [](auto& s) {
                return text((s.width - 1) / 2, ' ') + "…" + text(s.width - (s.width - 1) / 2 - 1, ' ');
            });
        }
        row("│", [&](auto& s) { return " " + s.cells[r] + text(s.width - 1 - characters(s.cells[r]), ' '); });
    }
    rule("├", "┴", "┤");
    (((out += "\n│") += footer) += text(inner - footer.size(), ' ')) += "│\n└";
    (out += line(inner)) += "┘";
}

void put_value(text& out, const tal_t* x, fmt_mode mode) {
    // Where a table in parts is joined, the result has to live until the end of this function,
    // because x points to it from here on.
    const ref whole = x && x->type == TAL_TABLE && has_parts(x) ? without_parts(const_cast<tal_t*>(x)) : ref();
    if (whole) x = whole;
    nesting level;
    // The size is looked at when a value begins, so the text may pass longest_display by whatever
    // is being written at that time.
    if (level.too_deep() || (mode == fmt_mode::display && out.size() > longest_display)) {
        out += "..";
        return;
    }
    if (!x || tal_is_null(x)) out += "null";
    else if (tal_is_error(x)) (out += "error: ") += tal_err_code(x);
    else if (tal_is_atom(x)) put_atom(out, x);
    else if (x->type == TAL_LIST) put_list(out, x, mode);
    else if (tal_is_vector(x) && x->type != TAL_ENUM) put_vector(out, x, mode);
    else if (x->type == TAL_TABLE) mode == fmt_mode::source ? put_table_source(out, x) : put_table(out, x);
    else if (x->type == TAL_DICT) put_dict(out, x, mode);
    else if (x->type == TAL_LAMBDA) out += "lambda";
    else if (x->type >= TAL_UNARY && x->type <= TAL_VARY) {
        text name = tal_fn_name(x);
        if (name.empty()) name = x->type == TAL_UNARY ? "builtin/1" : x->type == TAL_BINARY ? "builtin/2" : "builtin/n";
        out += "<" + name + ">";
    } else out += text("<") + type_name(x) + ">";
}

void put_pretty(text& out, const tal_t* x, size_t indent) {
    // Where the value begins within its line, so that an indent or a key in front of it counts
    // toward the 80 bytes.
    size_t start = out.size(), column = start - (out.rfind('\n') + 1); // npos + 1 is 0
    put_value(out, x, fmt_mode::display);
    bool list = x && x->type == TAL_LIST, dict = x && x->type == TAL_DICT;
    // The short form stays when it fits or when the value is neither list nor dictionary;
    // otherwise it is erased and the items are written one to a line.
    if (!(list || dict) || column + (out.size() - start) <= line_width) return;
    out.resize(start);
    text margin(indent + 2, ' ');
    int64_t n = list ? x->len : tal_dict_len(x);
    out += list ? "(\n" : "{\n";
    for (int64_t i = 0; i < std::min(n, pretty_items); ++i) {
        out += margin;
        const tal_t* items = x;
        if (dict) {
            put_entry(out, tal_dict_keys(x), i, fmt_mode::display);
            out += ": ";
            items = tal_dict_vals(x);
        }
        if (items->type == TAL_LIST) put_pretty(out, tal_list_get(items, i), indent + 2);
        else put_entry(out, items, i, fmt_mode::display);
        out += '\n';
    }
    if (n > pretty_items) (out += margin) += "...\n";
    (out += text(indent, ' ')) += list ? ')' : '}';
}

} // namespace

std::string format_value(const tal_t* x, fmt_mode mode) {
    text out;
    put_value(out, x, mode);
    return out;
}
std::string format_pretty(const tal_t* x) {
    text out;
    put_pretty(out, x, 0);
    return out;
}
