// Scanning of numeric and temporal literals. An element is read into a small record first; what
// type the whole literal has is decided when its last element and its letter are known.
#include "qlang/text/literals.h"

#include <vector>

#include "qlang/values/from_text.h"
#include "qlang/values/type_letters.h"
#include "runtime/ascii.h"
#include "runtime/numbers.h"

namespace {

// Reads numeric, temporal, byte and boolean literals. q_tok_literal first tries bytes, a lone
// short integer and booleans written together; otherwise it gathers elements with q_tok_magnitude,
// lets q_tok_type_letter take a letter, and passes them to literal_type and build. The element
// readers answer 1 for an element, 0 for none and -1 for a malformed one, and move the position
// only on 1. An empty optional means that the text is no literal, while a returned ref may still
// hold an error.
constexpr size_t max_elements = 4096, max_hex_digits = 8192;

bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
// Past the end this gives a zero byte, which is neither digit, letter nor blank, so the scanners
// can look ahead without checking bounds.
char at(std::string_view s, size_t i) { return i < s.size() ? s[i] : '\0'; }

// A form is either one of the Q_NUM kinds or the code of a temporal type, and the temporal codes
// begin at TAL_TIMESTAMP.
bool is_temporal_form(uint8_t form) { return form >= TAL_TIMESTAMP; }
bool is_date_based(int8_t type) { return type_infos[type].cls == type_class::instant; }

int two_digits(std::string_view s, size_t i) {
    // Answers -1 unless both are digits. The range, such as 1 to 12 for a month, is left to the
    // caller.
    return is_digit(at(s, i)) && is_digit(at(s, i + 1)) ? (s[i] - '0') * 10 + s[i + 1] - '0' : -1;
}

// ---- one element -----------------------------------------------------------------------------

int temporal(q_tok_num* out, int8_t type, int64_t value, size_t* pos, size_t end) {
    // The value is in the unit of its type: days for a date, minutes for a minute, nanoseconds for
    // a timespan.
    out->form = uint8_t(type);
    out->i = value;
    *pos = end;
    return 1;
}

// The clock behind a date's or a day count's letter: it may be absent, and nothing may dangle.
bool clock_tail(std::string_view s, size_t* pos, q_tok_clock_parts* clock) {
    size_t end = tok_clock_scan(s, *pos, clock);
    if (clock->parts == 1 && at(s, end) == '.' && is_digit(at(s, end + 1))) {
        // Hours alone may have a fraction too, of a second as everywhere.
        for (++end; is_digit(at(s, end)); ++end) {
            // All digits are counted but only nine are added up, so a long fraction cannot
            // overflow. The count then lets the test below refuse it.
            if (clock->fraction_digits++ < 9) clock->ns = clock->ns * 10 + (s[end] - '0');
        }
        // Fills up to nanoseconds: `.25` has left 25, and seven more steps make it 250000000.
        for (int n = clock->fraction_digits; n < 9; ++n) clock->ns *= 10;
        clock->point = true;
    }
    if (at(s, end) == '.' || at(s, end) == ':' || (clock->point && !clock->fraction_digits)) return false;
    // Hours alone may have one digit, but minutes need two-digit hours in front: `0D5` and
    // `0D05:30` pass, `0D5:30` does not.
    if (clock->hour_digits > 2 || (clock->parts > 1 && clock->hour_digits != 2) || clock->fraction_digits > 9)
        return false;
    *pos = end;
    return clock->valid;
}

int64_t clock_ns(const q_tok_clock_parts& clock) { return clock.seconds * ns_per_second + clock.ns; }

// yyyy.mm.dd with an optional moment behind it. `s` holds `yyyy.mm.dd` at `start`.
int date_element(std::string_view s, size_t start, size_t* pos, q_tok_num* out) {
    int64_t days;
    // Text in the shape of a date that names no real day is an error and does not fall back to a
    // number.
    if (!q_tok_day(s.substr(start, 10), &days)) return -1;
    size_t end = start + 10;
    const char mark = at(s, end);
    if (mark != 'D' && mark != 'T') return temporal(out, TAL_DATE, days, pos, end);
    q_tok_clock_parts clock;
    // Steps over the mark first. As the clock may be absent, `2024.01.01D` is a timestamp too.
    if (!clock_tail(s, &++end, &clock)) return -1;
    if (mark == 'D') return temporal(out, TAL_TIMESTAMP, timestamp_or_infinity(days, clock_ns(clock)), pos, end);
    // A `p` behind the clock turns the `T` form into a timestamp. The letter is consumed here, so
    // the literal's own letter is still open afterwards.
    if (at(s, end) == 'p')
        return temporal(out, TAL_TIMESTAMP, timestamp_or_infinity(days, clock_ns(clock)), pos, end + 1);
    // A datetime counts in milliseconds, so it takes at most three fraction digits, and only
    // behind seconds.
    if (clock.fraction_digits > 3 || (clock.fraction_digits && clock.parts < 3)) return -1;
    // Days with the part of the day as a fraction: 12:00 is 43200000 of 86400000 milliseconds, so
    // 0.5 is added. The integer field stays 0 because this type is read from f.
    out->f = double(days) + double(clock_ns(clock) / 1'000'000) / 86'400'000;
    return temporal(out, TAL_DATETIME, 0, pos, end);
}

int clock_element(std::string_view s, size_t start, size_t* pos, q_tok_num* out) {
    q_tok_clock_parts clock;
    const size_t end = tok_clock_scan(s, start, &clock);
    // Answers 0, not an error, because digits before a colon need not be a clock.
    if (clock.hour_digits != 2 || clock.parts < 2 || clock.fraction_digits > 9) return 0;
    if (!clock.valid) return -1;
    if (clock.point && !clock.fraction_digits) return -1;
    if (clock.parts == 2) {
        // `09:30` is 34200 seconds and so minute 570. A point or a further colon behind the
        // minutes is malformed.
        return clock.point || at(s, end) == ':' ? -1 : temporal(out, TAL_MINUTE, clock.seconds / 60, pos, end);
    }
    // From here the precision as written picks the type: `09:30:15` is second 34215,
    // `09:30:15.250` is time 34215250 in milliseconds, and four to nine fraction digits make a
    // timespan.
    if (!clock.fraction_digits) return temporal(out, TAL_SECOND, clock.seconds, pos, end);
    if (clock.fraction_digits <= 3) return temporal(out, TAL_TIME, clock_ns(clock) / 1'000'000, pos, end);
    return temporal(out, TAL_TIMESPAN, clock_ns(clock), pos, end);
}

int days_element(std::string_view s, int64_t days, size_t letter, size_t* pos, q_tok_num* out) {
    q_tok_clock_parts clock;
    size_t end = letter + 1;
    if (!clock_tail(s, &end, &clock)) return -1;
    // A stand-alone element of this type, made just to ask which letters may follow a timespan.
    q_tok_num element;
    element.form = TAL_TIMESPAN;
    char suffix;
    size_t behind = end;
    // Works on a copy of the position, so the letter is tested but left for the main loop. On 0
    // unsigned_element goes on to read the digits as an integer that ends before the `D`.
    if (is_letter(at(s, end)) && !q_tok_type_letter(s, &behind, &suffix, element)) return 0;
    int64_t ns;
    // Fails when the sum does not fit. `2D03:00` is 183600 seconds, or 183600000000000
    // nanoseconds.
    if (!timestamp_join(days, clock_ns(clock), &ns)) return -1;
    return temporal(out, TAL_TIMESPAN, ns, pos, end);
}

int float_element(std::string_view s, size_t start, size_t* pos, q_tok_num* out) {
    double x = 0;
    size_t end = start;
    while (is_digit(at(s, end))) ++end;
    if (at(s, end) == '.') ++end;
    while (is_digit(at(s, end))) ++end;
    if ((at(s, end) | 32) == 'e') {
        size_t exponent = end + 1;
        if (at(s, exponent) == '+' || at(s, exponent) == '-') ++exponent;
        // The exponent is taken only if digits follow. In `1.5e` the number ends before the `e`,
        // which can then serve as the type letter.
        if (is_digit(at(s, exponent))) {
            for (end = exponent; is_digit(at(s, end));) ++end;
        }
    }
    if (!q_tok_f64(s.substr(start, end - start), &x)) return 0;
    out->form = Q_NUM_FLOAT;
    out->is_float = true;
    out->f = x;
    *pos = end;
    return 1;
}

int unsigned_element(std::string_view s, size_t start, size_t* pos, q_tok_num* out) {
    int64_t value = 0;
    bool fits = true;
    size_t end = start;
    for (; is_digit(at(s, end)); ++end) {
        // Once the value overflows, fits stays false, but the scan goes on to find where the
        // digits end. The sign is applied later, so 9223372036854775807 is the largest magnitude
        // that fits, behind a minus too.
        fits =
            fits && !__builtin_mul_overflow(value, 10, &value) && !__builtin_add_overflow(value, s[end] - '0', &value);
    }
    const size_t digits = end - start;
    const char next = at(s, end);
    int found = 0;
    if (next == ':') {
        found = clock_element(s, start, pos, out);
    } else if (next == 'D' && digits) {
        if (!fits) return -1;
        // Four digits, a point and two digits may begin a date, a month or a float: `2024.03.15`,
        // `2024.03m` or `2024.03`. What stands behind them decides.
        found = days_element(s, value, end, pos, out);
    } else if (next == '.' && digits == 4 && two_digits(s, end + 1) >= 0) {
        const int month = two_digits(s, end + 1);
        const char behind = at(s, start + 7);
        if (behind == '.' && two_digits(s, start + 8) >= 0 && !is_digit(at(s, start + 10)) &&
            at(s, start + 10) != '.') {
            found = date_element(s, start, pos, out);
        } else if (behind != '.' && !is_digit(behind)) {
            // A month must exist to be one. `2024.13` is still a float, but `2024.13m` is refused.
            const bool possible = value > 0 && month >= 1 && month <= 12;
            if (!possible && behind == 'm') return -1;
            found = float_element(s, start, pos, out);
            // The float must end right behind the month's digits; with an exponent, as in
            // `2024.03e5`, it is only a float.
            if (found == 1 && possible && *pos == start + 7) {
                // The float value and its flag stay set, so the element serves as either until the
                // letter is known.
                out->form = TAL_MONTH;
                // Months since January 2000: 2000.01 gives 24000 + 1 - 24001 = 0, and 2024.03
                // gives 24288 + 3 - 24001 = 290.
                out->i = value * 12 + month - 24001;
            }
        }
    }
    if (found) return found;
    const char exponent = at(s, end + 1);
    // An `e` begins an exponent only with a digit behind it, or a sign and a digit. Otherwise `1e`
    // stays the integer 1 with a letter.
    if (next == '.' || ((next | 32) == 'e' && digits &&
                        (is_digit(exponent) || ((exponent == '-' || exponent == '+') && is_digit(at(s, end + 2)))))) {
        return float_element(s, start, pos, out);
    }
    if (!digits) return 0;
    // A number too long for an integer is one when it is said to be a float.
    if (!fits) return next == 'f' || next == 'e' ? float_element(s, start, pos, out) : -1;
    out->i = value;
    *pos = end;
    return 1;
}

// ---- the whole literal -------------------------------------------------------------------------

bool accepts(int8_t target, const q_tok_num& e, bool strict) {
    const bool infinite = e.form == Q_NUM_INFINITY || e.form == Q_NUM_NEG_INFINITY;
    // Of the floats, besides nulls and elements already of the target's form, only infinities
    // pass, and only into a datetime.
    if (e.is_float && e.form != target && e.form != Q_NUM_NULL) return infinite && target == TAL_DATETIME;
    if (!is_temporal_form(e.form) || e.form == target) return true;
    if (!strict) return e.form == TAL_DATE && target == TAL_TIMESTAMP;
    // Datetimes and months convert to nothing else, and nothing else becomes a month.
    if (e.form == TAL_DATETIME || e.form == TAL_MONTH || target == TAL_MONTH) return false;
    if (is_date_based(int8_t(e.form)) != is_date_based(target)) return false;
    // A date-based value may go only to a unit that divides its own: a date becomes a timestamp,
    // but a timestamp does not become a date, as its clock would be lost.
    return !is_date_based(target) || type_infos[e.form].unit_ns % type_infos[target].unit_ns == 0;
}

// An element as an item of type T; false when it does not fit.
template <class T>
bool convert(const q_tok_num& e, typename T::item* out) {
    using item = typename T::item;
    if constexpr (T::is_number || T::is_temporal) {
        switch (e.form) {
        case Q_NUM_NULL: *out = T::null(); return true;
        case Q_NUM_INFINITY: *out = T::infinity(); return true;
        case Q_NUM_NEG_INFINITY: *out = -T::infinity(); return true;
        }
        // Floats, datetimes and months carry their value in f, other elements in i. Under a float
        // type `2024.03` is therefore the plain number again, not a count of months.
        if constexpr (T::is_float) {
            *out = item(e.form == Q_NUM_FLOAT || e.form == TAL_DATETIME || e.form == TAL_MONTH ? e.f : double(e.i));
            return true;
        } else {
            if (e.form == Q_NUM_FLOAT) return false;
            int64_t x = e.i;
            // A date becomes a timestamp from its day count. Other changes of unit go through
            // nanoseconds and round down: minute 570 becomes second 34200, and second 34215
            // becomes minute 570.
            if (is_temporal_form(e.form) && e.form != T::code && T::is_temporal) {
                if constexpr (T::code == TAL_TIMESTAMP) x = timestamp_or_infinity(x, 0);
                else if constexpr (T::unit_ns != 0) x = floor_div(x * type_infos[e.form].unit_ns, T::unit_ns);
            }
            *out = item(x);
            // Compares the value from before the narrowing cast. On false the item may hold a
            // truncated number, and the caller must not use it; 40000 for a 16-bit item ends so.
            return x >= -T::infinity() && x <= T::infinity();
        }
    } else {
        *out = T::null();
        // literal_type lets guids and characters through only when all elements are nulls, so the
        // element itself need not be looked at.
        return true;
    }
}

std::optional<ref> build(int8_t type, const std::vector<q_tok_num>& elements) {
    return with_type(type, [&]<class T>(type_tag<T>) -> std::optional<ref> {
        typename T::item item;
        // A single element becomes an atom, not a vector of one.
        if (elements.size() == 1) {
            if (!convert<T>(elements[0], &item)) return std::nullopt;
            return make_atom<T>(item);
        }
        ref vec = tal_vec_of_len(type, int64_t(elements.size()));
        if (vec.failed()) return vec;
        auto* items = tal_data<typename T::item>(vec);
        bool nulls = false;
        for (const q_tok_num& e : elements) {
            // Leaving here gives up the half-filled vector, which its ref releases.
            if (!convert<T>(e, &item)) return std::nullopt;
            nulls |= e.form == Q_NUM_NULL;
            *items++ = item;
        }
        // Records what the loop has seen, so users of the vector can learn of nulls without
        // scanning it. Types that have no null never get the mark.
        if (nulls && T::has_null) vec->attrs |= TAL_ATTR_HAS_NULLS;
        return vec;
    });
}

std::optional<ref> bytes_literal(std::string_view s, size_t* pos) {
    size_t end = *pos + 2;
    while (tal_hex_digit(at(s, end)) >= 0) ++end;
    // A letter, underscore or point directly behind the digits spoils the whole literal; it is not
    // cut off there.
    if (is_letter(at(s, end)) || at(s, end) == '_' || at(s, end) == '.') return std::nullopt;
    const std::string_view digits = s.substr(*pos + 2, end - *pos - 2);
    if (digits.size() > max_hex_digits) return std::nullopt;
    *pos = end;
    // One or two digits make an atom: `0x5` is 5 and `0x1f` is 31.
    if (digits.size() == 1 || digits.size() == 2) {
        return tal_u8(uint8_t(digits.size() == 1 ? tal_hex_digit(digits[0])
                                                 : tal_hex_digit(digits[0]) * 16 + tal_hex_digit(digits[1])));
    }
    // Rounds up for an odd digit: `0x123` takes two bytes, 01 and 23. Without digits the length is
    // 0 and the vector is empty.
    ref vec = tal_vec_of_len(TAL_U8, int64_t(digits.size() + 1) / 2);
    if (vec.failed()) return vec;
    uint8_t* out = tal_data<uint8_t>(vec);
    size_t i = 0;
    if (digits.size() % 2) *out++ = uint8_t(tal_hex_digit(digits[i++])); // an odd digit stands alone, in front
    for (; i < digits.size(); i += 2) *out++ = uint8_t(tal_hex_digit(digits[i]) * 16 + tal_hex_digit(digits[i + 1]));
    return vec;
}

// Digits 0 and 1 with the `b` behind them, written together or with blanks between.
std::optional<ref> booleans_literal(std::string_view digits) {
    char bits[max_elements];
    size_t n = 0;
    for (char c : digits) {
        // Spaces and tabs are skipped, but a line feed is refused here, although it may separate
        // other elements.
        if (c == ' ' || c == '\t') continue;
        // The count is tested before the write, so the array on the stack cannot overflow.
        if ((c != '0' && c != '1') || n == max_elements) return std::nullopt;
        bits[n++] = c == '1';
    }
    if (!n) return std::nullopt;
    return n == 1 ? tal_bool(bits[0]) : tal_vec_from_raw(TAL_B8, bits, int64_t(n));
}

// What type the elements have together; 0 when they have none.
int8_t literal_type(const std::vector<q_tok_num>& elements, char letter) {
    const auto all = [&](auto&& test) {
        for (const q_tok_num& e : elements) {
            if (!test(e)) return false;
        }
        return true;
    };
    if (letter == 'g' || letter == 'c') {
        // These letters have no number form, so they fit only nulls, as in `0Ng`.
        return all([](const q_tok_num& e) { return e.form == Q_NUM_NULL; }) ? q_type_of_char(letter) : 0;
    }
    int8_t target = letter ? q_type_of_char(letter) : 0;
    const bool strict = target >= TAL_TIMESTAMP;
    bool any_float = false;
    uint32_t forms = 0;
    for (const q_tok_num& e : elements) {
        any_float |= e.is_float;
        // One bit for each form that occurs, which needs form numbers below 32.
        forms |= 1u << e.form;
    }
    // With no letter the order of the list decides. A date beside a timestamp gives a timestamp,
    // because the date can widen; `09:30 09:30:15` picks minute, which a second does not fit, and
    // so has no type.
    if (!target) {
        // The first of these that occurs names the vector; a month is one by its letter only.
        for (int8_t t : {TAL_TIMESTAMP, TAL_DATE, TAL_TIME, TAL_MINUTE, TAL_SECOND, TAL_TIMESPAN, TAL_DATETIME}) {
            if (!target && (forms >> t & 1)) target = t;
        }
    }
    if (target >= TAL_TIMESTAMP) {
        return all([&](const q_tok_num& e) { return accepts(target, e, strict); }) ? target : 0;
    }
    // Under a number's letter a date or clock has no meaning.
    if (forms >> TAL_TIMESTAMP & ~(1u << (TAL_MONTH - TAL_TIMESTAMP))) return 0;
    if (target == TAL_F32 || target == TAL_F64) return target;
    // A float among integers makes the whole literal float, as in `1 2.5`. Under an integer's
    // letter it is refused and never rounded.
    if (any_float) return target ? 0 : int8_t(TAL_F64);
    return target ? target : int8_t(TAL_I64);
}

} // namespace

int q_tok_magnitude(std::string_view s, size_t* pos, q_tok_num* out) {
    *out = {};
    // The record has just been cleared. A plain integer sets nothing but i later, so the cleared
    // form has to mean an integer.
    const bool minus = at(s, *pos) == '-';
    const size_t start = *pos + minus;
    if (at(s, start) == '0') {
        const char mark = at(s, start + 1);
        // Reads `0N`, `0n`, `0W` and `0w`; a minus is accepted before the infinities but not
        // before the nulls.
        if ((mark | 32) == 'w' || ((mark | 32) == 'n' && !minus)) {
            out->form = (mark | 32) == 'n' ? Q_NUM_NULL : minus ? Q_NUM_NEG_INFINITY : Q_NUM_INFINITY;
            // The bit that tells lower case from upper: `0w` and `0n` are floats, `0W` and `0N`
            // are not.
            out->is_float = mark & 32;
            *pos = start + 2;
            return 1;
        }
    }
    const int found = unsigned_element(s, start, pos, out);
    // Changes the sign of both fields, so it holds whichever of them the type will use.
    if (found == 1 && minus) out->i = -out->i, out->f = -out->f;
    return found;
}

// Takes the letter behind an element if it suits that element. Otherwise position and letter stay
// as they were, and the text is left for the caller to judge.
bool q_tok_type_letter(std::string_view s, size_t* pos, char* letter, const q_tok_num& e) {
    const char c = at(s, *pos);
    if (!is_letter(c)) return false;
    bool takes = false;
    if (const int8_t type = q_type_of_char(c); type >= TAL_TIMESTAMP) {
        // Behind a bare integer only the letters of types that count from midnight, or in nanoseconds.
        if (e.form == Q_NUM_INTEGER) takes = c == 'p' || c == 't' || c == 'u' || c == 'v';
        else takes = e.form != Q_NUM_FLOAT && accepts(type, e, true);
    } else if (c == 'c' || c == 'g') {
        takes = e.form == Q_NUM_NULL;
    } else {
        // Names and bytes have their own notation, so `s` and `x` are no suffixes.
        takes = type && c != 's' && c != 'x';
    }
    if (!takes) return false;
    *letter = c;
    ++*pos;
    return true;
}

std::optional<ref> q_tok_literal(std::string_view s, size_t* pos) {
    const size_t start = *pos;
    if (q_tok_byte_lit_starts(s, start)) return bytes_literal(s, pos);

    // Most literals are one short integer with a bracket, an operator or the end behind it.
    size_t end = start;
    // Eighteen digits cannot overflow 64 bits, so this loop needs no check. With more digits, next
    // is itself a digit and the short way is not taken.
    int64_t value = 0;
    while (is_digit(at(s, end)) && end - start < 18) value = value * 10 + (s[end++] - '0');
    const char next = at(s, end);
    // A blank rules this out, since further elements may follow it. So does a minus in front,
    // because then no digit has been read.
    if (end > start && !is_blank(next) && !is_letter(next) && next != '.' && next != ':' && !is_digit(next)) {
        *pos = end;
        return tal_i64(value);
    }
    // next can be a digit here because the loop above stops after 18; a longer row such as a bit
    // mask is scanned again from its start.
    if (next == 'b' || is_digit(next)) {
        size_t bits = start;
        while (at(s, bits) == '0' || at(s, bits) == '1') ++bits;
        if (bits > start && at(s, bits) == 'b') {
            *pos = bits + 1;
            return booleans_literal(s.substr(start, bits - start));
        }
    }

    static thread_local std::vector<q_tok_num> elements; // keeps its room between literals
    // The vector is shared by all calls on this thread, so whatever an earlier literal left must
    // go first.
    elements.clear();
    char letter = 0;
    // p runs ahead over blanks, while the caller's position follows only behind finished elements.
    // Blanks after the last element are therefore not consumed.
    for (size_t p = start;;) {
        q_tok_num element;
        const int found = q_tok_magnitude(s, &p, &element);
        // A malformed element spoils the whole literal. The position may by then have moved past
        // the elements before it.
        if (found < 0) return std::nullopt;
        if (!found) break;
        // Only the last element carries a letter.
        if (letter) return std::nullopt;
        if (elements.size() == max_elements) return q_err_why(Q_ERR_PARSE, "more than 4096 numbers in a row");
        elements.push_back(element);
        // The answer is not needed: if no letter is taken, letter stays 0. In `1 2h 3` the 3 comes
        // after a letter, and the literal is refused.
        q_tok_type_letter(s, &p, &letter, element);
        *pos = p;
        while (is_blank(at(s, p))) ++p;
        // A plus sign never begins an element: `1 +2` adds.
        if (p == *pos || q_tok_byte_lit_starts(s, p)) break;
    }
    if (elements.empty()) return std::nullopt;
    // The bits are read again from the text, up to but not including the `b`, which is the last
    // character consumed.
    if (letter == 'b') return booleans_literal(s.substr(start, *pos - 1 - start));
    const int8_t type = literal_type(elements, letter);
    if (type) return build(type, elements);
    return std::nullopt;
}
