// A statement is cut into words, literals, comments and markers, and nothing more is understood of it: that is enough
// to see where a `?` or a password stands, and holds for any SQL.
#include "qlang/text/sql_text.h"

#include <algorithm>
#include <cctype>
#include <unordered_set>

#include "runtime/ascii.h"
#include "runtime/utf8.h"

namespace {

// SQL is cut into pieces from left to right, and parameters and secrets are read off these pieces.
// sql_parameters and sql_secrets each run their own sql_pieces over the whole text, so a marker
// inside quotes or a comment is not taken for a parameter. For each piece `start` is set to its
// beginning, a helper finds its end, and take moves `at` there and hands out a view into the SQL,
// which must outlive it. sql_without masks the texts that sql_secrets returned.
std::string quoted(std::string_view text, char quote) {
    std::string out(1, quote);
    for (const char c : text) {
        if (c == quote) out += quote;
        out += c;
    }
    return out += quote;
}

// Bytes outside ASCII count as letters, so a name in another script stays one word without being
// decoded.
bool begins_word(char c) { return is_letter(c) || c == '_' || !is_ascii(c); }
bool is_word_char(char c) { return begins_word(c) || is_digit(c); }

struct piece {
    enum kind_t { word, literal, name, comment, marker, numbered, next_marker, other } kind;
    std::string_view text; // a literal's and a marker's without what stands around it
};

// Cuts a text into pieces. What is not closed ends with the text.
class sql_pieces {
public:
    explicit sql_pieces(std::string_view sql) : sql(sql) {}

    bool next(piece* out) {
        while (at < sql.size() && std::isspace(uint8_t(sql[at]))) ++at;
        if (at >= sql.size()) return false;
        start = at;
        const char c = sql[at++];
        switch (c) {
        case '\'': return take(out, piece::literal, quoted_end('\'', false), 1);
        case '"': return take(out, piece::name, quoted_end('"', false), 1);
        case '?': return take(out, piece::next_marker, at);
        case '$': return dollar(out);
        case '-':
            if (peek() == '-') return take(out, piece::comment, std::min(sql.find('\n', at), sql.size()));
            break;
        case '/':
            if (peek() == '*') return take(out, piece::comment, comment_end());
            break;
        default: break;
        }
        if (!is_word_char(c)) return take(out, piece::other, at);
        while (is_word_char(peek())) ++at;
        if (at - start == 1 && (c == 'e' || c == 'E') && peek() == '\'') {
            // In `E'a\'b'` the backslash hides the quote behind it. The start moves from the
            // letter to the quote, so that one character is cut at both ends as for other
            // literals. This holds for a lone e only, not for a word that ends in it.
            start = at++;
            return take(out, piece::literal, quoted_end('\'', true), 1);
        }
        return take(out, piece::word, at);
    }

private:
    char peek() const { return at < sql.size() ? sql[at] : '\0'; }

    // `around`: the characters at both ends that do not belong to the text.
    bool take(piece* out, piece::kind_t kind, size_t end, size_t around = 0) {
        at = end;
        const size_t first = start + around;
        // For `'abc'` the end is 5 and the text runs from 1 to 4. An unclosed `'abc` ends at 4
        // without a quote there, so nothing is cut at the end. A lone quote is too short to be
        // closed and gives an empty text.
        const bool closed = end >= first + around && (around != 1 || sql[end - 1] == sql[start]);
        const size_t last = closed ? end - around : end;
        *out = {kind, sql.substr(first, last - first)};
        return true;
    }
    // Answers the position behind the closing quote. A doubled quote is skipped as a pair, so it
    // does not end the literal, and it stays doubled in the piece.
    size_t quoted_end(char quote, bool backslash) const {
        for (size_t i = at; i < sql.size(); ++i) {
            if (backslash && sql[i] == '\\') ++i;
            else if (sql[i] == quote && i + 1 < sql.size() && sql[i + 1] == quote) ++i;
            else if (sql[i] == quote) return i + 1;
        }
        return sql.size();
    }
    size_t comment_end() const {
        int depth = 1;
        for (size_t i = at + 1; i + 1 < sql.size(); ++i) {
            if (sql[i] == '/' && sql[i + 1] == '*') ++depth, ++i;
            else if (sql[i] == '*' && sql[i + 1] == '/' && --depth == 0) return i + 2;
            else if (sql[i] == '*' && sql[i + 1] == '/') ++i;
        }
        return sql.size();
    }
    bool dollar(piece* out) {
        // A dollar directly behind a word character belongs to a name such as `tab$1` and marks no
        // parameter.
        if (start && is_word_char(sql[start - 1])) return take(out, piece::other, at);
        size_t end = at;
        if (is_digit(peek())) {
            while (end < sql.size() && is_digit(sql[end])) ++end;
            // The start passes the dollar, so the text of `$12` is `12`.
            ++start;
            return take(out, piece::numbered, end);
        }
        if (begins_word(peek()))
            while (end < sql.size() && is_word_char(sql[end])) ++end;
        if (end < sql.size() && sql[end] == '$') { // $tag$ text $tag$
            // The tag includes both dollars and may have nothing between them: `$$ text $$` has
            // the tag `$$`, and two characters are cut at each end.
            const std::string_view tag = sql.substr(start, end + 1 - start);
            const size_t close = sql.find(tag, end + 1);
            return take(out, piece::literal, close == sql.npos ? sql.size() : close + tag.size(), tag.size());
        }
        if (end == at) return take(out, piece::other, at);
        ++start;
        return take(out, piece::marker, end);
    }

    std::string_view sql;
    size_t at = 0, start = 0;
};

} // namespace

std::string sql_name(std::string_view name) { return quoted(name, '"'); }
std::string sql_literal(std::string_view text) { return quoted(text, '\''); }

std::string sql_lower(std::string_view text) { return in_lower_case(std::string(text)); }
bool sql_same_name(std::string_view a, std::string_view b) { return is_same_word(a, b); }

std::vector<std::string> sql_parameters(std::string_view sql, bool lower_case) {
    std::vector<std::string> names;
    std::unordered_set<std::string> known;
    long last = 0;
    sql_pieces pieces(sql);
    for (piece p; pieces.next(&p);) {
        std::string name(p.text);
        // Positions continue behind the highest number so far: `?, $5, ?` gives 1, 5 and 6.
        if (p.kind == piece::next_marker) name = std::to_string(++last);
        else if (p.kind == piece::numbered) last = std::max(last, std::strtol(name.c_str(), nullptr, 10));
        else if (p.kind != piece::marker) continue;
        // Folding comes before the test for duplicates, so `$A` and `$a` are one parameter with it
        // and two without.
        if (lower_case) name = sql_lower(name);
        if (known.insert(name).second) names.push_back(std::move(name));
    }
    return names;
}

// All texts of CREATE SECRET, what is SET under a name that sounds like a secret, and the key of an encrypted file.
std::vector<std::string> sql_secrets(std::string_view sql) {
    std::vector<std::string> secrets;
    std::string words, last; // of the statement so far
    sql_pieces pieces(sql);
    for (piece p; pieces.next(&p);) {
        if (p.kind == piece::other && p.text == ";") {
            words.clear();
        } else if (p.kind == piece::word || p.kind == piece::name) {
            last = sql_lower(p.text);
            // The optional words are dropped, so `create or replace temporary secret` begins with
            // the same `create secret ` as the short form.
            if (last != "or" && last != "replace" && last != "temporary" && last != "persistent") words += last + " ";
        } else if (p.kind == piece::literal && !p.text.empty()) {
            // `last` is the nearest word or quoted name before the literal. Signs such as `=`
            // leave it alone, so in a SET it is still the name of the setting.
            const auto sounds = [&](const char* word) { return last.find(word) != last.npos; };
            if (words.starts_with("create secret ") || last == "encryption_key" ||
                (words.starts_with("set ") &&
                 (sounds("secret") || sounds("password") || sounds("token") || sounds("key"))))
                secrets.emplace_back(p.text);
        }
    }
    return secrets;
}

std::string sql_without(std::string text, const std::vector<std::string>& secrets) {
    const auto replace = [&](const std::string& what, std::string_view by) {
        // The search goes on behind the replacement, so inserted stars are not searched again. The
        // text looked for must not be empty.
        for (size_t at = 0; (at = text.find(what, at)) != text.npos; at += by.size()) text.replace(at, what.size(), by);
    };
    for (const std::string& secret : secrets) {
        replace("'" + secret + "'", "'***'");
        if (secret.size() > 3) replace(secret, "***"); // shorter ones stand in other words too
    }
    return text;
}
