// One pass over the text, one character of look-ahead; a number looks a little further.
#include "lang/reader.h"

#include <algorithm>
#include <cstring>

#include "ops/rows/collect.h"
#include "ops/rows/depth.h"
#include "runtime/ascii.h"
#include "runtime/calendar.h"
#include "runtime/numbers.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// The escape limit counts decoded bytes and holds only for strings with a backslash in them; other
// strings are not measured.
constexpr int64_t longest_vector = 4096, longest_escaped = 4094, most_forms = 256;

ref malformed() { return tal_error("parse", nullptr); }

// The test for c comes first because strchr also finds the closing zero of its list. A colon is no
// name character, so in {a:1} the key ends before it.
bool is_name_char(char c) { return c && (std::isalnum(uint8_t(c)) || std::strchr("!#$%&*+,./<=>?@^_|~-", c)); }
bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

ref quoted_symbol(std::string_view name) {
    ref atom = tal_sym(tal_sym_intern(name));
    if (!atom.failed()) atom->attrs |= TAL_ATTR_QUOTED;
    return atom;
}

} // namespace

// ---- where things stand ------------------------------------------------------------------------------------

uint64_t tal_nfo_get(const tal_t* nfo, const tal_t* node) {
    // The list holds name, source, nodes and places. Nodes are addresses in rising order, as
    // take_nfo sorted them, and places run parallel to them. A node that is not there gives 0.
    if (!nfo) return 0;
    const std::span nodes = items<int64_t>(tal_items(nfo)[2]);
    const auto found = std::lower_bound(nodes.begin(), nodes.end(), int64_t(node));
    if (found == nodes.end() || *found != int64_t(node)) return 0;
    return uint64_t(tal_data<int64_t>(tal_items(nfo)[3])[found - nodes.begin()]);
}

talric_reader::talric_reader(std::string_view text, std::string_view name)
    : text(text), name(tal_str(name)), source(tal_str(text)) {}

talric_reader::place talric_reader::locate(size_t offset) {
    // Counting only moves forward, so the whole text is scanned once however many places are asked
    // for. Offsets must therefore come in rising order; one before line_start would give a
    // negative column.
    for (; seen < offset; ++seen) {
        if (text[seen] == '\n') ++line, line_start = seen + 1;
    }
    return {line, int64_t(offset - line_start)};
}

static uint64_t span_of(int64_t line, int64_t column, int64_t end_line, int64_t end_column) {
    // Four parts of 16 bits, from the lowest: line, end line, column, end column. The end comes in
    // as the position just behind the form and is stored as its last character: columns 2 to 5
    // become 2 and 4.
    const uint64_t span = uint64_t(uint16_t(line)) | uint64_t(uint16_t(end_line)) << 16 |
                          uint64_t(uint16_t(column)) << 32 |
                          uint64_t(uint16_t(std::max<int64_t>(end_column - 1, 0))) << 48;
    return span ? span : uint64_t{1} << 48; // 0 is no place, but a text can begin with a single character
}

void talric_reader::record(const tal_t* node, place from) {
    // Call this right after the form was read, while the position stands just behind it.
    const place to = locate(at);
    spans.emplace_back(int64_t(node), int64_t(span_of(from.line, from.column, to.line, to.column)));
}

uint64_t talric_reader::here() {
    const place now = locate(at);
    return span_of(now.line, now.column, now.line, now.column + 1);
}

ref talric_reader::take_nfo() {
    // Sorted by address, since tal_nfo_get searches by halves. Should an address occur twice, the
    // smaller span number comes first and is the one found.
    std::sort(spans.begin(), spans.end());
    const int64_t n = int64_t(spans.size());
    ref nodes = tal_vec_of_len(TAL_I64, n), places = tal_vec_of_len(TAL_I64, n);
    if (nodes.failed()) return nodes;
    if (places.failed()) return places;
    for (int64_t i = 0; i < n; ++i) {
        tal_data<int64_t>(nodes)[i] = spans[size_t(i)].first;
        tal_data<int64_t>(places)[i] = spans[size_t(i)].second;
    }
    spans.clear();
    return tal_list_of(name.share(), source.share(), std::move(nodes), std::move(places));
}

// ---- forms -------------------------------------------------------------------------------------------------

void talric_reader::skip_blanks() {
    while (!ended()) {
        if (is_blank(peek())) ++at;
        else if (peek() == ';') at = std::min(text.find('\n', at), text.size());
        else return;
    }
}

bool talric_reader::at_end() {
    // Blanks and comments behind the last form must not count as the start of another one.
    skip_blanks();
    return ended();
}

std::string_view talric_reader::name_run() {
    const size_t start = at;
    while (is_name_char(peek())) ++at;
    return text.substr(start, at - start);
}

ref talric_reader::next() {
    depth = 0;
    ref read = form();
    // The forms read so far are given up with the error, so their addresses may no longer be
    // looked up. The one entry left has node 0, under which tal_nfo_get finds the place of the
    // error.
    if (read.failed()) spans.assign(1, {0, int64_t(here())}); // where reading ended
    return read;
}

ref talric_reader::form() {
    skip_blanks();
    // Each level of brackets is another round of calls on the machine's stack, so deep nesting has
    // to end in an error before the stack does.
    if (depth >= nesting_limit) return tal_error("limit", "parse: nested too deeply");
    const place start = locate(at);
    const char first = peek();
    ++depth;
    // A minus begins a number only with a digit right behind it: -5 is a number, while - and -x
    // are names.
    ref made = is_digit(first) || (first == '-' && is_digit(peek(1))) ? number()
               : first == '"'                                         ? string()
               : first == '\''                                        ? quoted()
               : first == '('                                         ? list()
               : first == '['                                         ? vector()
               : first == '{'                                         ? dictionary()
                                                                      : word();
    --depth;
    if (!made.failed()) record(made, start);
    return made;
}

// A name, or a keyword such as `:desc`.
ref talric_reader::word() {
    const bool keyword = peek() == ':';
    if (keyword) ++at;
    const std::string_view run = name_run();
    // A keyword gives the same quoted symbol as a leading apostrophe does, and :true stays a
    // symbol, as this comes before the test for true.
    if (keyword) return run.empty() ? tal_error("parse", "empty keyword") : quoted_symbol(run);
    // Reached at the end of the text and at characters that begin no form, such as a stray closing
    // bracket.
    if (run.empty()) return malformed();
    if (run == "true") return tal_bool(true);
    if (run == "false") return tal_bool(false);
    return tal_sym(tal_sym_intern(run));
}

// ---- numbers and times -------------------------------------------------------------------------------------

// Digits at fixed places: "####.##.##", "##:##:##". False when the text has anything else there.
static bool matches(std::string_view text, std::string_view shape) {
    if (text.size() < shape.size()) return false;
    for (size_t i = 0; i < shape.size(); ++i) {
        // A # takes any digit, everything else only itself. The text may go on behind the shape.
        if (shape[i] == '#' ? !is_digit(text[i]) : text[i] != shape[i]) return false;
    }
    return true;
}
static int64_t digits_at(std::string_view text, size_t from, int n) {
    int64_t value = 0;
    // Nothing is checked here: the places must have passed matches first.
    for (int i = 0; i < n; ++i) value = value * 10 + (text[from + size_t(i)] - '0');
    return value;
}

// An empty answer means neither time nor date, and number goes on with the digits. What has the
// dots of a date but breaks its form is an error instead.
ref talric_reader::clock_or_date(size_t start, size_t digits, bool negative) {
    // How many digits a fraction has, and its value in units of 10 to the minus `places`.
    auto fraction = [&](size_t places, size_t most) {
        int64_t value = 0;
        size_t n = 0;
        for (; n < most && is_digit(peek()); ++n, ++at) {
            // Digits beyond places are read but dropped, and missing ones count as zeros: with
            // three places, .5 gives 500 and .25 gives 250.
            if (n < places) value = value * 10 + (peek() - '0');
        }
        for (; n < places; ++n) value *= 10;
        return value;
    };
    const std::string_view rest = text.substr(start);
    if (digits == 2) { // a time; anything else is a plain number
        if (!matches(rest, "##:##:##")) return ref();
        // 01:02:03 gives (1 * 60 + 2) * 60 + 3 = 3723 seconds, so 3723000 milliseconds.
        int64_t ms = ((digits_at(rest, 0, 2) * 60 + digits_at(rest, 3, 2)) * 60 + digits_at(rest, 6, 2)) * 1000;
        at = start + 8;
        if (peek() == '.' && is_digit(peek(1))) ++at, ms += fraction(3, 3);
        return tal_time(negative ? -ms : ms);
    }
    // Both dots must be in place before it counts as a date, so 2024.5 stays a number. The size is
    // tested first to keep the two look-ups inside the text.
    if (digits != 4 || negative || rest.size() < 8 || rest[4] != '.' || rest[7] != '.') return ref();
    if (!matches(rest, "####.##.##")) return malformed();
    const int64_t year = digits_at(rest, 0, 4), month = digits_at(rest, 5, 2), day = digits_at(rest, 8, 2);
    if (month > 12) return malformed();
    // Month 0 is taken as January; only months above 12 are refused.
    const int64_t days = days_from_civil(year, std::max(int(month), 1), int(day));
    at = start + 10;
    if (peek() != 'D') return tal_date(days);
    const std::string_view clock = text.substr(at + 1);
    if (!matches(clock, "##:##:##.")) return malformed();
    // The D and the nine characters of the clock with its dot, which leaves the position on the
    // first digit of the fraction. That may have any length: nine digits count, and none at all
    // gives 0.
    at += 10;
    const int64_t seconds = (digits_at(clock, 0, 2) * 60 + digits_at(clock, 3, 2)) * 60 + digits_at(clock, 6, 2);
    int64_t ns;
    if (!timestamp_join(days, seconds * 1'000'000'000 + fraction(9, text.size()), &ns)) return malformed();
    return tal_timestamp(ns);
}

ref talric_reader::number() {
    const size_t start = at;
    const bool negative = peek() == '-';
    if (negative) ++at;
    if (peek() == '0' && peek(1) == 'x') {
        uint64_t value;
        const std::string_view hex = text.substr(at + 2);
        // At most 16 hex digits are read, as many as fit 64 bits; the low byte of them becomes the
        // value.
        const size_t n = tal_parse_u64_hex(hex.data(), std::min<size_t>(hex.size(), 16), &value);
        if (!n) return malformed();
        at += 2 + n;
        return tal_u8(uint8_t(value));
    }
    if (peek() == '0' && peek(1) == 'N') {
        static constexpr std::pair<char, int8_t> nulls[] = {{'d', TAL_DATE}, {'f', TAL_F64}, {'h', TAL_I16},
                                                            {'i', TAL_I32},  {'l', TAL_I64}, {'p', TAL_TIMESTAMP},
                                                            {'t', TAL_TIME}};
        for (auto [letter, type] : nulls) {
            // Negative types are single values, positive ones vectors, hence the minus. The three
            // characters are the 0, the N and the letter.
            if (peek(2) == letter) return at += 3, tal_typed_null(int8_t(-type));
        }
        // Without a letter it is the null of i64, but only where the word ends. In 0Nx just the 0
        // is read, and Nx is left as a name.
        if (!std::isalnum(uint8_t(peek(2))) && peek(2) != '_') return at += 2, tal_typed_null(-TAL_I64);
        return ++at, tal_i64(0); // what follows is a name
    }
    const size_t first = at;
    while (is_digit(peek())) ++at;
    const size_t end = at;
    // Tried before fractions, because a date such as 2024.01.15 would otherwise begin as the
    // number 2024.01.
    if (ref time = clock_or_date(first, end - first, negative)) return time;
    at = end;

    const char *from = text.data() + start, *whole_end = text.data() + end;
    // The dot needs a digit behind it, so in "1." the number ends before the dot.
    bool real = peek() == '.' && is_digit(peek(1));
    if (real) {
        for (++at; is_digit(peek());) ++at;
    }
    if (peek() == 'e' || peek() == 'E') {
        // Steps over the e and a sign if there is one. Digits are not demanded here: in 2e the
        // parser below stops short of the full length, which makes it malformed.
        size_t exponent = peek(1) == '+' || peek(1) == '-' ? 2 : 1;
        real = true;
        for (at += exponent; is_digit(peek());) ++at;
    }
    double f;
    const size_t length = at - start;
    if (real) return tal_parse_f64(from, length, &f) == length ? tal_f64(f) : malformed();
    int64_t value;
    // Whole digits that do not fit an i64 are read as f64 instead.
    if (!tal_parse_i64(from, size_t(whole_end - from), &value)) {
        return tal_parse_f64(from, length, &f) == length ? tal_f64(f) : malformed();
    }
    const char suffix = peek();
    if (suffix != 'h' && suffix != 'i') return tal_i64(value);
    ++at;
    // The range is the same on both sides of zero, so the lowest value of the type is refused:
    // -32767h is read, -32768h is an error.
    const int64_t most = suffix == 'h' ? INT16_MAX : INT32_MAX;
    if (value < -most || value > most) {
        return tal_error("domain", "parse: i%d literal out of range [-%lld,%lld], got %lld", suffix == 'h' ? 16 : 32,
                         (long long)most, (long long)most, (long long)value);
    }
    return suffix == 'h' ? tal_i16(int16_t(value)) : tal_i32(int32_t(value));
}

// ---- text --------------------------------------------------------------------------------------------------

// The character behind a backslash; `at` stands on it. Only `known` ones have a meaning of their own.
static char unescaped(std::string_view text, size_t& at, bool* known) {
    const char c = text[at];
    *known = true;
    // Up to three octal digits make one byte: \101 is 1 * 64 + 0 * 8 + 1 = 65, the letter A.
    if (c >= '0' && c <= '7') {
        int value = 0;
        for (int i = 0; i < 3 && at < text.size() && text[at] >= '0' && text[at] <= '7'; ++i, ++at)
            value = value * 8 + (text[at] - '0');
        return char(value);
    }
    ++at;
    switch (c) {
    case 'n': return '\n';
    case 'r': return '\r';
    case 't': return '\t';
    // An unknown character stands for itself, and the caller decides what becomes of the
    // backslash.
    default: *known = c == '"' || c == '\\' || c == '\''; return c;
    }
}

ref talric_reader::string() {
    const size_t start = ++at;
    bool escapes = false;
    for (; peek() != '"'; ++at) {
        if (ended()) return malformed();
        // The character behind a backslash is stepped over unseen, so that \" does not end the
        // string. The end is tested again after it, as the backslash may be the last character of
        // the text.
        if (peek() == '\\') ++at, escapes = true;
        if (ended()) return malformed();
    }
    // The length is taken before the position moves on, over the closing quote.
    const std::string_view raw = text.substr(start, at++ - start);
    if (!escapes) return tal_str(raw);
    std::string decoded;
    for (size_t i = 0; i < raw.size();) {
        if (int64_t(decoded.size()) >= longest_escaped)
            return tal_error("domain", "parse: string literal exceeds %lld-byte escape buffer",
                             (long long)longest_escaped);
        if (raw[i] != '\\') {
            decoded += raw[i++];
            continue;
        }
        bool known;
        const char c = unescaped(raw, ++i, &known);
        // The backslash stays in front of an apostrophe and of unknown characters: \q remains two
        // characters, while \n becomes one.
        if (!known || c == '\'') decoded += '\\';
        decoded += c;
    }
    return tal_str(decoded);
}

// 'c' is a text of one character, 'name a symbol.
ref talric_reader::quoted() {
    ++at;
    if (peek() == '\\' && at + 1 < text.size()) {
        // A copy of the position, so that nothing has been read if no closing apostrophe follows.
        // The result is then an empty symbol, and reading goes on at the backslash.
        size_t end = at + 1;
        bool known;
        const char c = unescaped(text, end, &known);
        if (end < text.size() && text[end] == '\'') return at = end + 1, tal_str({&c, 1});
        return quoted_symbol("");
    }
    const char c = peek();
    // The apostrophe behind the character decides: 'a' is a text, 'a a symbol. Blanks and closing
    // brackets are no such character, so that a lone apostrophe before them is the empty symbol.
    if (c && !std::strchr("\t\n )]}", c) && peek(1) == '\'') return at += 2, tal_str({&c, 1});
    return quoted_symbol(name_run());
}

// ---- brackets ----------------------------------------------------------------------------------------------

ref talric_reader::list() {
    ++at;
    ref made = tal_list_new(4);
    for (;;) {
        skip_blanks();
        if (peek() == ')') return ++at, std::move(made);
        if (ended()) return malformed();
        ref item = form();
        if (item.failed()) return item;
        // The push takes the list over and hands back the one to go on with, which may be an
        // error; replace puts it back into made.
        if (failure problem = replace(made, tal_list_push(std::move(made), std::move(item)))) return problem;
    }
}

ref talric_reader::vector() {
    ++at;
    ref all = tal_list_new(8);
    if (all.failed()) return all;
    // The items are gone once they are a vector: nothing else may be found at their place.
    const size_t known = spans.size();
    for (skip_blanks(); peek() != ']'; skip_blanks()) {
        if (ended()) return malformed();
        // Tested before the next item is read, so 4096 items pass and one more is an error.
        if (all->len == longest_vector) return tal_error("limit", nullptr);
        ref item = form();
        if (item.failed()) return item;
        if (failure problem = replace(all, tal_list_push(std::move(all), std::move(item)))) return problem;
    }
    ++at;
    spans.resize(known);
    if (all->len == 0) return tal_vec_new(TAL_I64, 0);
    const std::span atoms = items<tal_t*>(all);
    int8_t type = common_type(atoms.data(), all->len);
    const bool numbers = std::all_of(atoms.begin(), atoms.end(),
                                     [](const tal_t* x) { return x->type == -TAL_I64 || x->type == -TAL_F64; });
    // Whole and real numbers may be mixed and all become f64: [1 2.5] holds 1.0 and 2.5. Other
    // mixtures have no common type and are refused.
    if (!type && numbers) type = TAL_F64;
    if (!type) return tal_error("domain", "parse: vector literal mixes incompatible element types");
    return vector_of_atoms(type, atoms.data(), all->len);
}

ref talric_reader::dictionary() {
    ++at;
    ref keys = tal_list_new(8), values = tal_list_new(8);
    if (keys.failed() || values.failed()) return tal_oom();
    for (;;) {
        skip_blanks();
        if (peek() == '}') break;
        if (ended()) return malformed();
        const bool is_text = peek() == '"';
        // Keys are taken as names without going through form: the 1 in {1: 2} is a symbol, and no
        // place is recorded for a key.
        const std::string_view run = is_text ? "" : name_run();
        if (!is_text && run.empty()) return malformed();
        ref key = is_text ? string() : tal_sym(tal_sym_intern(run));
        if (key.failed()) return key;
        skip_blanks();
        if (peek() != ':') return malformed();
        ++at;
        ref value = form();
        if (value.failed()) return value;
        // Key and value are pushed only once both have been read, which keeps the two lists
        // equally long and in the same order.
        if (failure problem = replace(keys, tal_list_push(std::move(keys), std::move(key)))) return problem;
        if (failure problem = replace(values, tal_list_push(std::move(values), std::move(value)))) return problem;
    }
    ++at;
    // Keys of one type become a vector. Where texts and names are mixed, the list stays as it is.
    if (const int8_t type = common_type(tal_items(keys), keys->len)) {
        if (failure problem = replace(keys, vector_of_atoms(type, tal_items(keys), keys->len))) return problem;
    }
    return tal_dict_new(std::move(keys), std::move(values));
}

// ---- whole texts -------------------------------------------------------------------------------------------

ref tal_parse_with_nfo(std::string_view text, std::string_view name, ref* nfo) {
    talric_reader reader(text, name);
    // A text with nothing but blanks and comments fails here, as there is no form to read.
    ref first = reader.next();
    if (!first.failed() && !reader.at_end()) {
        // A single form is returned as it is; only from the second one on are they gathered under
        // do.
        ref forms = tal_list_of(tal_sym(tal_sym_intern("do")), std::move(first));
        while (!forms.failed() && !reader.at_end()) {
            // The length includes the do itself, so 256 forms pass and the error comes when a
            // further one follows.
            if (forms->len > most_forms)
                return tal_error("domain", "parse: too many top-level expressions, limit %d", int(most_forms));
            ref form = reader.next();
            if (form.failed()) {
                // The error takes the place of all forms read before it.
                forms = std::move(form);
                break;
            }
            forms = tal_list_push(std::move(forms), std::move(form));
        }
        // The do stands nowhere in the text, so it gets the place where reading ended.
        if (!forms.failed()) reader.record(forms, reader.locate(reader.at));
        first = std::move(forms);
    }
    // Filled after a failed reading too, since it then tells where the error is. If it cannot be
    // built, that error is returned in place of the forms.
    if (nfo) {
        *nfo = reader.take_nfo();
        if (nfo->failed()) return std::move(*nfo);
    }
    return first;
}
