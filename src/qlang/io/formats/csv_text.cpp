/*
 * Cuts delimited text in two stages: csv_next_record finds where the record at the front ends, and
 * csv_split cuts the text of such a record into fields. Both find the end of a quoted region
 * through closing_quote, so they agree on which quote closes it. Fields are views into the record,
 * or into `texts` where escapes were taken away, so both must outlive them. Nothing is kept
 * between calls: a record that is not yet whole is answered with `next` 0 and has to be scanned
 * again from its start with more text.
 */
#include "qlang/io/formats/csv_text.h"

#include <algorithm>

namespace {

constexpr size_t none = std::string_view::npos;

// Where a quoted region ends whose text begins at `at`: the place of the closing quote, `none` without one.
size_t closing_quote(const csv_dialect& d, std::string_view text, size_t at) {
    // When the quote escapes itself, a quote closes only if no second one follows. In `a""b",` the
    // pair at 1 and 2 is skipped and the place 4 is answered.
    const bool doubled = d.quote == d.escape;
    for (; at < text.size(); ++at) {
        if (!doubled && text[at] == d.escape) ++at;
        else if (text[at] == d.quote) {
            if (!doubled || at + 1 == text.size() || text[at + 1] != d.quote) return at;
            ++at;
        }
    }
    return none;
}

bool may_follow_quote(const csv_dialect& d, char c) {
    return d.ends_field(c) || is_line_end(c) || (d.comment && c == d.comment);
}

// What stands between quotes, with its escapes taken away.
std::string unescaped(const csv_dialect& d, std::string_view s) {
    std::string out;
    for (size_t i = 0; i < s.size(); ++i) {
        // An escape as the last character has nothing behind it to protect and stays as text.
        if (s[i] == d.escape && i + 1 < s.size()) ++i;
        out += s[i];
    }
    return out;
}

} // namespace

int64_t count_line_ends(std::string_view text) {
    int64_t n = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        // A carriage return before a line feed is left for the line feed to count, so "a\r\nb\r"
        // gives 2.
        n += text[i] == '\n' || (text[i] == '\r' && (i + 1 == text.size() || text[i + 1] != '\n'));
    }
    return n;
}

csv_record csv_next_record(const csv_dialect& d, std::string_view text, bool final) {
    bool at_field_start = true, in_comment = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '\n') return {i, i + 1};
        if (c == '\r') {
            // The line feed that belongs to it may come with the next text. Ending the record here
            // would leave that line feed to be read as an empty record.
            if (i + 1 == text.size() && !final) return {};
            return {i, i + 1 + (i + 1 < text.size() && text[i + 1] == '\n')};
        }
        if (in_comment) continue;
        if (d.comment && c == d.comment) {
            in_comment = true;
        } else if (d.quoting && c == d.quote && at_field_start) {
            const size_t end = closing_quote(d, text, i + 1);
            // A closing quote on the last byte is not certain either, since the next byte may be a
            // second quote that makes it a doubled one.
            if (!final && (end == none || end + 1 == text.size())) return {};
            // If something else follows the quote, `i` stays at the opening one and the rest is
            // scanned as plain text, so the next line end closes the record.
            if (end != none && (end + 1 == text.size() || may_follow_quote(d, text[end + 1]))) i = end;
            at_field_start = false;
        } else {
            at_field_start = d.ends_field(c);
        }
    }
    return final ? csv_record{text.size(), text.size()} : csv_record{};
}

bool csv_split(const csv_dialect& d, std::string_view record, std::vector<csv_field>& fields,
               std::deque<std::string>& texts, csv_fault* fault) {
    const auto faulty = [&](csv_fault kind) {
        if (!*fault) *fault = kind;
        return d.lenient;
    };
    fields.clear();
    const auto is_end = [&](char c) { return d.ends_field(c) || (d.comment && c == d.comment); };
    for (size_t at = 0;;) {
        size_t end = none;
        if (d.quoting && at < record.size() && record[at] == d.quote) {
            const size_t close = closing_quote(d, record, at + 1);
            if (close == none) {
                if (!faulty("unterminatedquote")) return false;
            } else if (close + 1 < record.size() && !is_end(record[close + 1])) {
                if (!faulty("unquotedvalue")) return false;
            } else {
                const std::string_view inner = record.substr(at + 1, close - at - 1);
                const bool escapes = inner.find(d.escape) != none;
                // Growing a deque at its end leaves its strings where they are, so views taken
                // from earlier fields stay valid.
                fields.push_back({escapes ? std::string_view(texts.emplace_back(unescaped(d, inner))) : inner, true});
                end = close + 1;
            }
        }
        if (end == none) {
            const auto stop = std::find_if(record.begin() + int64_t(at), record.end(), is_end);
            end = size_t(stop - record.begin());
            const std::string_view text = record.substr(at, end - at);
            // The search starts at 1 because a quote at the front was dealt with above.
            const bool quote_inside = d.quoting && text.size() > 1 && text.find(d.quote, 1) != none;
            if (quote_inside && !faulty("unquotedvalue")) return false;
            fields.push_back({text, false});
        }
        if (end == record.size() || !d.ends_field(record[end])) return true; // a comment ends the record too
        // After a delimiter there is one more field even at the end: "a," gives "a" and an empty
        // text.
        at = end + 1;
    }
}
