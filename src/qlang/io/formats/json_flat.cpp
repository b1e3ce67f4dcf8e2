/*
 * Reads a record by comparing bytes with what its keys lead one to expect, instead of parsing it.
 * The cutter prepares for each key the exact text that must stand before its value; cut walks
 * along these and leaves the values in tokens, as views into the caller's text. The reader runs
 * the cutter, lets put convert every column except the texts, and adds the texts once all others
 * are accepted. An answer of 0 leaves the record to some other way of reading. A constructor that
 * meets a key or column type it can't handle empties its list, and then every call answers 0.
 */
#include "qlang/io/formats/json_flat.h"

#include <algorithm>
#include <cstring>

#include "qlang/io/formats/json_plain.h"
#include "qlang/values/from_text.h"
#include "runtime/ascii.h"

namespace {

constexpr int longest_word = 64; // of numbers, too: broken text is not searched to its end

// Stops at the first byte that is not plain, or at the end; cut has to look which it was. Steps of
// 16 are taken only while 16 bytes remain, so nothing behind the end is read.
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

bool json_flat_token::is_plain_number() const {
    // Takes 12 and -0.5, refuses 007, .5 and 1. as JSON does. 1.2.3 passes here, so the conversion
    // in put still has to succeed.
    std::string_view s = text;
    if (s.starts_with('-')) s.remove_prefix(1);
    return !is_string && !s.empty() && is_digit(s.front()) && is_digit(s.back()) &&
           !(s.size() > 1 && s[0] == '0' && is_digit(s[1])) && s.find_first_not_of("0123456789.") == s.npos;
}

json_flat_cutter::json_flat_cutter(const std::vector<std::string_view>& keys) : tokens(keys.size()) {
    for (std::string_view key : keys) {
        if (!std::all_of(key.begin(), key.end(), json_is_plain)) {
            before.clear();
            return;
        }
        // The keys a and b give {"a": and ,"b": here, so a blank or another order of keys fails
        // the comparison in cut.
        before.push_back((before.empty() ? "{\"" : ",\"") + std::string(key) + "\":");
    }
}

size_t json_flat_cutter::cut(std::string_view text) {
    const char *at = text.data(), *end = at + text.size();
    for (size_t k = 0; k < before.size(); ++k) {
        const std::string& start_of = before[k];
        // A text that ends right behind the key is refused too, as the next step reads one byte of
        // the value.
        if (size_t(end - at) <= start_of.size() || std::memcmp(at, start_of.data(), start_of.size()) != 0) return 0;
        at += start_of.size();
        const bool is_string = *at == '"';
        const char* start = at += is_string;
        if (is_string) {
            at = string_end(at, end);
            if (at == end || *at != '"') return 0;
        } else {
            // A longer word is left in its middle, where neither the next key's comma nor the
            // closing bracket matches, so the record is refused.
            const char* latest = end - at > longest_word ? at + longest_word : end;
            while (at < latest && *at != ',' && *at != '}') ++at;
        }
        tokens[k] = {{start, size_t(at - start)}, is_string};
        at += is_string;
    }
    return !before.empty() && at < end && *at == '}' ? size_t(at + 1 - text.data()) : 0;
}

json_flat_reader::json_flat_reader(const std::vector<std::string_view>& keys, const std::vector<q_loader_column>& all,
                                   const q_csv_formats& formats)
    : cutter(keys), formats(formats) {
    for (const q_loader_column& c : all) {
        if (std::string_view("bjfsdgmnptuvxzc*").find(c.letter) == std::string_view::npos) {
            columns.clear();
            return;
        }
        columns.emplace_back(c.letter);
    }
}

// When this answers false it must have added nothing: read takes back the columns before this one,
// not this one.
bool json_flat_reader::put(const q_csv_type& c, const json_flat_token& t, column_piece& to) const {
    const bool is_null = t.is_null();
    if (c.letter == 's') {
        if (t.is_string || is_null) to.add_symbol(is_null ? "" : t.text);
        return t.is_string || is_null;
    }
    if (c.letter == 'j' && !is_null) {
        int64_t x;
        if (!t.is_plain_number() || !q_tok_i64(t.text, &x)) return false;
        to.add<type_row<TAL_I64>>(x);
        return true;
    }
    if (c.letter == 'f' && !is_null) {
        double x;
        if (!t.is_plain_number() || !q_tok_f64(t.text, &x)) return false;
        to.add<type_row<TAL_F64>>(x);
        return true;
    }
    if (c.letter == 'b' && !is_null) {
        if (t.is_boolean()) to.add<type_row<TAL_B8>>(t.text == "true");
        return t.is_boolean();
    }
    return (t.is_string || is_null) && c.add(to, formats, is_null ? "" : t.text);
}

size_t json_flat_reader::read(std::string_view text, table_piece& out) {
    if (columns.empty()) return 0;
    const size_t length = cutter.cut(text);
    if (!length) return 0;
    const std::vector<json_flat_token>& tokens = cutter.tokens;
    for (size_t k = 0; k < columns.size(); ++k) {
        // Looked at before any cell is added.
        if (columns[k].letter == '*' && !tokens[k].is_string) return 0;
    }
    for (size_t k = 0; k < columns.size(); ++k) {
        if (columns[k].letter == '*' || put(columns[k], tokens[k], out.columns[k])) continue;
        while (k-- > 0) columns[k].drop_last(out.columns[k]);
        return 0;
    }
    for (size_t k = 0; k < columns.size(); ++k) {
        if (columns[k].letter == '*') out.columns[k].add_text(tokens[k].text);
    }
    ++out.rows;
    return length;
}
