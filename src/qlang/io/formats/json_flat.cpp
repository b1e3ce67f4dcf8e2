#include "qlang/io/formats/json_flat.h"

#include <algorithm>
#include <cstring>

#include "qlang/io/formats/json_plain.h"
#include "qlang/values/q_tok.h"
#include "runtime/ascii.h"

namespace {

// Digits, of which 0 is not the first of several, and for a float a point between them. Exponents are left to others.
bool is_plain_number(std::string_view s) {
    if (s.starts_with('-')) s.remove_prefix(1);
    return !s.empty() && is_digit(s.front()) && is_digit(s.back()) &&
           !(s.size() > 1 && s[0] == '0' && is_digit(s[1])) && s.find_first_not_of("0123456789.") == s.npos;
}

const char* string_end(const char* at, const char* end) {
    while (end - at >= 16) {
        const int plain = json_plain_of_16(at);
        at += plain;
        if (plain < 16) return at;
    }
    while (at < end && json_is_plain(*at)) ++at;
    return at;
}

} // namespace

json_flat_reader::json_flat_reader(const std::vector<std::string_view>& keys, const std::vector<q_loader_column>& all,
                                   const q_csv_formats& formats)
    : tokens(keys.size()), formats(formats) {
    for (size_t k = 0; k < keys.size(); ++k) {
        const char letter = all[k].letter;
        const bool plain = std::all_of(keys[k].begin(), keys[k].end(), json_is_plain);
        if (!plain || std::string_view("bjfsdgmnptuvxzc*").find(letter) == std::string_view::npos) {
            columns.clear();
            return;
        }
        columns.push_back({q_csv_type(letter), (k ? ",\"" : "{\"") + std::string(keys[k]) + "\":"});
    }
}

bool json_flat_reader::cut(std::string_view line) {
    const char *at = line.data(), *end = at + line.size();
    for (size_t k = 0; k < columns.size(); ++k) {
        const std::string& before = columns[k].before;
        if (size_t(end - at) <= before.size() || std::memcmp(at, before.data(), before.size()) != 0) return false;
        at += before.size();
        const bool is_string = *at == '"';
        const char* start = at += is_string;
        if (is_string) {
            at = string_end(at, end);
            if (at == end || *at != '"') return false;
        } else {
            while (at < end && *at != ',' && *at != '}') ++at;
        }
        tokens[k] = {{start, size_t(at - start)}, is_string};
        at += is_string;
    }
    return at + 1 == end && *at == '}';
}

bool json_flat_reader::put(const column& c, const token& t, column_piece& to) const {
    const bool is_null = !t.is_string && t.text == "null";
    if (c.letter == 's') {
        if (t.is_string || is_null) to.add_symbol(is_null ? "" : t.text);
        return t.is_string || is_null;
    }
    if (c.letter == 'j' && !is_null) {
        int64_t x;
        if (t.is_string || !is_plain_number(t.text) || !q_tok_i64(t.text, &x)) return false;
        to.add<type_row<TAL_I64>>(x);
        return true;
    }
    if (c.letter == 'f' && !is_null) {
        double x;
        if (t.is_string || !is_plain_number(t.text) || !q_tok_f64(t.text, &x)) return false;
        to.add<type_row<TAL_F64>>(x);
        return true;
    }
    if (c.letter == 'b' && !is_null) {
        if (t.is_string || (t.text != "true" && t.text != "false")) return false;
        to.add<type_row<TAL_B8>>(t.text == "true");
        return true;
    }
    return (t.is_string || is_null) && c.add(to, formats, is_null ? "" : t.text);
}

bool json_flat_reader::read(std::string_view line, table_piece& out) {
    if (columns.empty() || !cut(line)) return false;
    for (size_t k = 0; k < columns.size(); ++k) {
        if (columns[k].letter == '*' && !tokens[k].is_string) return false;
    }
    for (size_t k = 0; k < columns.size(); ++k) {
        if (columns[k].letter == '*' || put(columns[k], tokens[k], out.columns[k])) continue;
        while (k-- > 0) columns[k].drop_last(out.columns[k]);
        return false;
    }
    for (size_t k = 0; k < columns.size(); ++k) {
        if (columns[k].letter == '*') out.columns[k].add_text(tokens[k].text);
    }
    ++out.rows;
    return true;
}
