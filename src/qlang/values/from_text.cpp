// Dates, clocks, addresses and numbers from text. Every form has a parser of its own; `q_tok_item` picks that of a type
// and writes an item of a vector, a null for text that is not of its form.
#include "qlang/values/from_text.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "ops/rows/fill.h"
#include "runtime/ascii.h"
#include "runtime/numbers.h"
#include "vec/atom.h"
#include "vec/sym.h"

namespace {

// Reads text into items of q's types. `q_tok` wraps `q_tok_item`, which trims the text and hands
// it to the parser of the type; parsers answer whether the whole text had their form, and `put`
// turns a refusal into the null. Clocks with colons mostly go through `tok_clock_scan`, which
// reads as far as it can and leaves it to its callers to refuse parts they do not take. The state
// shared between calls is `date_order`: 0 reads 02/03/2020 as 3 February, 1 as 2 March.
int date_order = 0;

// True for an empty text too, so callers check the length where digits are required.
bool all_digits(std::string_view s) { return std::all_of(s.begin(), s.end(), is_digit); }

// `n` digits from `at` on; -1 when one is missing.
int64_t fixed(std::string_view s, size_t at, size_t n) {
    // The -1 cannot be mistaken for a number read, since signs are no digits. Callers test for it
    // or let a range check catch it.
    if (at + n > s.size()) return -1;
    int64_t x = 0;
    for (size_t i = at; i < at + n; ++i) {
        if (!is_digit(s[i])) return -1;
        x = x * 10 + (s[i] - '0');
    }
    return x;
}

// The digits of a fraction, scaled to nanoseconds; what lies below them is dropped.
int64_t fraction_ns(std::string_view digits) {
    // Missing places count as zeros: "25" gives 250000000. The characters have to be digits
    // already, as they are not checked here.
    int64_t x = 0;
    for (size_t i = 0; i < 9; ++i) x = x * 10 + (i < digits.size() ? digits[i] - '0' : 0);
    return x;
}

// Takes four groups of one to three digits, each up to 255, and nothing behind them. A refusal may
// leave the first groups in `out`.
bool ipv4(std::string_view s, uint8_t out[4]) {
    for (int group = 0; group < 4; ++group) {
        size_t n = 0;
        int x = 0;
        while (n < s.size() && n < 3 && is_digit(s[n])) x = x * 10 + (s[n++] - '0');
        if (!n || x > 255) return false;
        out[group] = uint8_t(x);
        s.remove_prefix(n);
        if (group == 3) return s.empty();
        if (s.empty() || s[0] != '.') return false;
        s.remove_prefix(1);
    }
    return false;
}

bool ipv6(std::string_view s, uint8_t out[16]) {
    // Groups are collected without the gap and spread out at the end. 17 means no gap, as a real
    // one starts at 16 at the latest.
    uint8_t bytes[16];
    size_t n = 0, gap = 17; // where the double colon stands
    // The loop finds a double colon only behind a group, so a leading one is taken here.
    if (s.starts_with("::")) {
        gap = 0;
        s.remove_prefix(2);
    }
    while (!s.empty()) {
        // A dotted address may only come last and needs four free bytes. If it does not match, the
        // bytes it wrote are overwritten by the group below or dropped with the refusal.
        if (n <= 12 && ipv4(s, bytes + n)) {
            n += 4;
            break;
        }
        size_t digits = 0;
        int x = 0;
        while (digits < s.size() && digits < 4 && tal_hex_digit(s[digits]) >= 0)
            x = x * 16 + tal_hex_digit(s[digits++]);
        if (!digits || n > 14) return false;
        bytes[n++] = uint8_t(x >> 8);
        bytes[n++] = uint8_t(x);
        s.remove_prefix(digits);
        if (s.empty()) break;
        // A single colon at the end is refused, while "1::" passes, because its second colon is
        // still there.
        if (s[0] != ':' || s.size() == 1) return false;
        s.remove_prefix(1);
        if (s[0] == ':') {
            if (gap != 17) return false;
            gap = n;
            s.remove_prefix(1);
        }
    }
    // Without a gap all 16 bytes must be given; with one, at least one group has to be left for it
    // to fill.
    if (gap == 17 ? n != 16 : n > 15) return false;
    std::fill_n(out, 16, uint8_t(0));
    std::copy_n(bytes, std::min(gap, n), out);
    // What stood behind the gap moves to the end: fe80::1 has gap 2 and n 4, so two bytes go to
    // the front and two to places 14 and 15.
    if (gap != 17) std::copy(bytes + gap, bytes + n, out + 16 - (n - gap));
    return true;
}

void guid_of(std::string_view s, uint8_t bytes[16]) {
    std::fill_n(bytes, 16, uint8_t(0));
    if (tal_parse_guid(s.data(), s.size(), bytes)) return;
    std::fill_n(bytes, 16, uint8_t(0));
    // An IPv4 address is kept in its IPv6-mapped form, ::ffff:a.b.c.d. The fill on failure also
    // clears groups that `ipv4` wrote before it gave up.
    if (ipv4(s, bytes + 12)) bytes[10] = bytes[11] = 0xff;
    else if (!ipv6(s, bytes)) std::fill_n(bytes, 16, uint8_t(0));
}

uint8_t byte_of(std::string_view s) {
    int x = 0;
    for (char c : s) {
        const int digit = tal_hex_digit(c);
        // Checked at each digit, so `x` cannot overflow. "1f" gives 31; "100" would be 256 and
        // gives 0, as does text that is not hexadecimal.
        if (digit < 0 || (x = x * 16 + digit) > 255) return 0;
    }
    return uint8_t(x);
}

bool minutes_of(std::string_view s, int64_t* minutes) {
    if (s.size() == 1 || s.size() == 2) {
        *minutes = fixed(s, 0, s.size()) * 60;
        // One or two digits are hours: "7" gives 420. A character that is no digit makes this -60.
        return *minutes >= 0;
    }
    int64_t seconds, ns;
    // The limit is 2147483647 * 60 + 59, the last second whose minute still fits 32 bits.
    if (!q_tok_clock(s, &seconds, &ns) || seconds > 128'849'018'879) return false;
    *minutes = seconds / 60;
    return true;
}

bool q_tok_ipv4(std::string_view s, uint32_t* out) {
    uint8_t b[4];
    if (!ipv4(s, b)) return false;
    *out = uint32_t(b[0]) << 24 | uint32_t(b[1]) << 16 | uint32_t(b[2]) << 8 | b[3];
    return true;
}

template <class T>
bool integer_of(std::string_view s, int64_t* x) {
    uint32_t address;
    if (T::code == TAL_I32 && q_tok_ipv4(s, &address)) {
        *x = int32_t(address);
        return true;
    }
    // The infinities themselves pass; what lies beyond them is refused rather than cut to size.
    return q_tok_i64(s, x) && *x >= -T::infinity() && *x <= T::infinity();
}

// A value as an item of its type, the null where the text had none.
template <int8_t Code>
void put(void* out, bool there, auto value) {
    using T = type_row<Code>;
    *static_cast<typename T::item*>(out) = there ? typename T::item(value) : T::null();
}

// The first day of each month of these years.
constexpr int first_year = 1900, last_year = 2099;
// Worked out at compile time. The one entry more than there are months is the start of 2100, so
// that December 2099 has an end as well.
constexpr auto month_starts = [] {
    std::array<int32_t, (last_year - first_year + 1) * 12 + 1> starts{};
    for (int i = 0; i < int(starts.size()); ++i)
        starts[size_t(i)] = int32_t(days_from_civil(first_year + i / 12, i % 12 + 1, 1));
    return starts;
}();

// HH:MM:SS and up to 9 digits of a fraction.
bool day_clock(std::string_view s, int64_t* ns) {
    if (s.size() < 8 || s[2] != ':' || s[5] != ':') return false;
    const int hour = int(fixed(s, 0, 2)), minute = int(fixed(s, 3, 2)), second = int(fixed(s, 6, 2));
    // The unsigned casts turn the -1 of a missing digit into a huge number, so one comparison
    // refuses both.
    if (uint32_t(hour) > 23 || uint32_t(minute) > 59 || uint32_t(second) > 59) return false;
    int64_t fraction = 0;
    if (s.size() > 8) {
        constexpr int64_t powers[] = {1, 10, 100, 1000, 10'000, 100'000, 1'000'000, 10'000'000, 100'000'000};
        const size_t n = s.size() - 9;
        if (s[8] != '.' || n == 0 || n > 9) return false;
        for (size_t i = 9; i < s.size(); ++i) {
            if (!is_digit(s[i])) return false;
            fraction = fraction * 10 + s[i] - '0';
        }
        // Scales to nanoseconds: ".25" has n = 2, and 25 * 10'000'000 is 250000000.
        fraction *= powers[9 - n];
    }
    *ns = ((hour * 60 + minute) * 60 + second) * ns_per_second + fraction;
    return true;
}

} // namespace

// The parser has to use up the whole text, so "12x" is no number.
bool q_tok_i64(std::string_view s, int64_t* out) {
    return !s.empty() && tal_parse_i64(s.data(), s.size(), out) == s.size();
}
bool q_tok_f64(std::string_view s, double* out) {
    return !s.empty() && tal_parse_f64(s.data(), s.size(), out) == s.size();
}

// Shape only, no check of the range.
static bool q_tok_date(std::string_view s, int64_t* year, int* month, int* day) {
    int64_t y, m, d;
    if (s.size() == 8) {
        y = fixed(s, 0, 4), m = fixed(s, 4, 2), d = fixed(s, 6, 2);
    } else if (s.size() == 10 && q_tok_is_date_separator(s[4]) && s[7] == s[4]) {
        y = fixed(s, 0, 4), m = fixed(s, 5, 2), d = fixed(s, 8, 2);
    } else if (s.size() == 10 && s[2] == '/' && s[5] == '/') {
        y = fixed(s, 6, 4), m = fixed(s, 0, 2), d = fixed(s, 3, 2);
        if (date_order) std::swap(m, d);
    } else {
        return false;
    }
    if (y < 0 || m < 0 || d < 0) return false;
    *year = y, *month = int(m), *day = int(d);
    return true;
}

// The common form, year first with separators, is looked up in `month_starts`; other forms and
// years take the slower way below.
bool q_tok_day(std::string_view s, int64_t* days) {
    if (s.size() == 10 && q_tok_is_date_separator(s[4]) && s[7] == s[4]) {
        uint16_t month_text, day_text;
        std::memcpy(&month_text, s.data() + 5, 2);
        std::memcpy(&day_text, s.data() + 8, 2);
        // Packs the digits without their separators into eight bytes, which are then parsed in one
        // go: 2020.01.31 becomes 20200131.
        const uint64_t digits =
            (tal_load_8(s.data()) & 0xffffffff) | uint64_t(month_text) << 32 | uint64_t(day_text) << 48;
        if (!tal_is_8_digits(digits)) return false;
        const uint32_t all = tal_parse_8_digits(digits), year = all / 10'000, month = all / 100 % 100, day = all % 100;
        // Month 0 wraps around in unsigned arithmetic and fails the comparison.
        if (year >= first_year && year <= last_year && month - 1 < 12 && day) {
            const int32_t* start = &month_starts[(year - first_year) * 12 + month - 1];
            *days = start[0] + int32_t(day) - 1;
            // A day past the end of its month reaches the next month's start: 29 February 2021
            // equals `start[1]` and is refused.
            return *days < start[1];
        }
    }
    int64_t year;
    int month, day;
    // The shape alone would let 31 April through, so the calendar is asked here.
    if (!q_tok_date(s, &year, &month, &day) || year < 1 || !is_civil(year, month, day)) return false;
    *days = days_from_civil(year, month, day);
    return true;
}

bool q_tok_month(std::string_view s, int64_t* months) {
    if (s.ends_with('m')) s.remove_suffix(1); // as it is shown
    if (s.size() != 6 && !(s.size() == 7 && q_tok_is_date_separator(s[4]))) return false;
    const int64_t year = fixed(s, 0, 4), month = fixed(s, s.size() - 2, 2);
    if (year < 1 || month < 1 || month > 12) return false;
    *months = year * 12 + month - 24001;
    return true;
}

// Answers where it stopped, which callers compare with the end of the text. Overflow and groups
// above 59 only clear `valid`; the scan goes on.
size_t tok_clock_scan(std::string_view s, size_t at, q_tok_clock_parts* out) {
    *out = {};
    int64_t hours = 0;
    for (; at < s.size() && is_digit(s[at]); ++at, ++out->hour_digits) {
        out->valid &= !__builtin_mul_overflow(hours, 10, &hours) && !__builtin_add_overflow(hours, s[at] - '0', &hours);
    }
    if (!out->hour_digits) return at;
    out->parts = 1;
    int64_t below = 0;
    while (out->parts < 3 && at < s.size() && s[at] == ':') {
        const int64_t group = fixed(s, at + 1, 2);
        // Stops in front of a colon without two digits behind it, so the rest stays unread for the
        // caller to see.
        if (group < 0) break;
        out->valid &= group <= 59;
        below = below * 60 + group;
        ++out->parts;
        at += 3;
    }
    // Hours and minutes only: in "12:30" the 30 has to become 1800 seconds, 45000 in all.
    if (out->parts == 2) below *= 60;
    out->valid &= !__builtin_mul_overflow(hours, 3600, &out->seconds) &&
                  !__builtin_add_overflow(out->seconds, below, &out->seconds);
    if (out->parts == 1 || at >= s.size()) return at;
    // A third colon may stand for the point, as in 12:30:15:250, but only with a digit behind it.
    const bool colon = s[at] == ':' && out->parts == 3 && at + 1 < s.size() && is_digit(s[at + 1]);
    if (s[at] != '.' && !colon) return at;
    out->point = !colon;
    out->colon_point = colon;
    const size_t from = ++at;
    while (at < s.size() && is_digit(s[at])) ++at;
    // The count includes digits below a nanosecond, which the value drops, so callers can refuse a
    // fraction that is too long.
    out->fraction_digits = int(at - from);
    out->ns = fraction_ns(s.substr(from, at - from));
    return at;
}

bool q_tok_clock(std::string_view s, int64_t* seconds, int64_t* ns) {
    if (s.find(':') != s.npos) {
        q_tok_clock_parts c;
        if (tok_clock_scan(s, 0, &c) != s.size() || !c.valid || c.parts < 2) return false;
        if (c.point && !c.fraction_digits) return false;
        // A fraction needs seconds to belong to and has at most nine digits.
        if (c.fraction_digits && (c.parts < 3 || c.fraction_digits > 9)) return false;
        *seconds = c.seconds, *ns = c.ns;
        return true;
    }
    // Digits alone are HHMM, or HHMMSS with up to nine more for the fraction; five digits fit
    // neither. Hours may go up to 99.
    if (s.size() != 4 && (s.size() < 6 || s.size() > 15)) return false;
    if (!all_digits(s)) return false;
    const int64_t h = fixed(s, 0, 2), m = fixed(s, 2, 2), sec = s.size() > 4 ? fixed(s, 4, 2) : 0;
    if (m > 59 || sec > 59) return false;
    *seconds = h * 3600 + m * 60 + sec;
    *ns = s.size() > 6 ? fraction_ns(s.substr(6)) : 0;
    return true;
}

static bool q_tok_time(std::string_view s, int64_t* ms) {
    if (s.find(':') != s.npos) {
        q_tok_clock_parts c;
        if (tok_clock_scan(s, 0, &c) != s.size() || !c.valid || c.parts != 3) return false;
        // Keeps the product below small, but 2147483 seconds may still carry too many
        // milliseconds, so the sum is checked again: .647 passes, .648 does not.
        if (c.seconds > 2'147'483) return false;
        *ms = c.seconds * 1000 + c.ns / 1'000'000;
        return *ms <= 2'147'483'647;
    }
    if (s.size() < 6 || !all_digits(s)) return false;
    const int64_t h = fixed(s, 0, 2), m = fixed(s, 2, 2), sec = fixed(s, 4, 2);
    if (m > 59 || sec > 59) return false;
    *ms = (h * 3600 + m * 60 + sec) * 1000 + fraction_ns(s.substr(6)) / 1'000'000;
    return true;
}

bool q_tok_timespan_ns(std::string_view s, int64_t* ns) {
    int64_t days = 0, seconds = 0, below = 0;
    size_t n = 0;
    while (n < s.size() && is_digit(s[n])) ++n;
    // The days before the D are optional, the clock is not: "2D" alone is refused.
    if (n && n < s.size() && s[n] == 'D') {
        if (!q_tok_i64(s.substr(0, n), &days)) return false;
        s.remove_prefix(n + 1);
    }
    int64_t clock;
    return q_tok_clock(s, &seconds, &below) && !__builtin_mul_overflow(seconds, ns_per_second, &clock) &&
           !__builtin_add_overflow(clock, below, &clock) && timestamp_join(days, clock, ns);
}

bool q_tok_ts(std::string_view s, int64_t* ns) {
    int64_t of_day;
    // The usual full form is tried first. When its clock does not match, the general way below
    // still gets the text.
    if (s.size() >= 19 && q_tok_is_date_separator(s[4]) && q_tok_is_before_clock(s[10]) &&
        day_clock(s.substr(11), &of_day)) {
        int64_t day;
        return q_tok_day(s.substr(0, 10), &day) && timestamp_join(day, of_day, ns);
    }
    const size_t point = std::min(s.find('.'), s.size());
    // Nine digits or more, so that eight remain a date such as 20200131.
    if (point >= 9 && point <= 11 && all_digits(s.substr(0, point))) {
        // Seconds since 1970.
        const std::string_view fraction = point < s.size() ? s.substr(point + 1) : std::string_view();
        if (fraction.size() > 9 || !all_digits(fraction)) return false;
        const int64_t seconds = fixed(s, 0, point) - epoch_2000;
        // Eleven digits of seconds can exceed 64 bits of nanoseconds, hence the checked
        // arithmetic.
        return !__builtin_mul_overflow(seconds, ns_per_second, ns) &&
               !__builtin_add_overflow(*ns, fraction_ns(fraction), ns);
    }
    int64_t days;
    const size_t n = s.size() > 9 && q_tok_is_date_separator(s[4]) ? 10 : 8;
    if (s.size() < n || !q_tok_day(s.substr(0, n), &days)) return false;
    s.remove_prefix(n);
    int64_t clock = 0;
    if (!s.empty()) {
        if (!q_tok_is_before_clock(s[0])) return false;
        q_tok_clock_parts c;
        // Starts behind the separator at 0. Two digits bound the hours at 99, so the product below
        // cannot overflow.
        if (tok_clock_scan(s, 1, &c) != s.size() || !c.valid || c.hour_digits != 2 || c.parts < 2) return false;
        if (c.colon_point || (c.point && (!c.fraction_digits || c.fraction_digits > 9))) return false;
        clock = c.seconds * ns_per_second + c.ns;
    }
    return timestamp_join(days, clock, ns);
}

// Takes what it reads off the front of `s`, and may have done so in part when it answers false.
// "+05:30" gives 19800, "-08" gives -28800.
bool q_tok_zone(std::string_view* s, int64_t* seconds) {
    if (s->empty()) return false;
    const char sign = (*s)[0];
    s->remove_prefix(1);
    if (sign == 'Z' || sign == 'z') return *seconds = 0, true;
    if (sign != '+' && sign != '-') return false;
    const int64_t hours = fixed(*s, 0, 2);
    if (hours < 0 || hours > 23) return false;
    s->remove_prefix(2);
    const size_t colon = s->starts_with(':');
    const int64_t minutes = fixed(*s, colon, 2);
    if (minutes > 59) return false;
    // Without minutes the colon stays as well, so "+05:" leaves a rest that `q_tok_cut_zone`
    // refuses.
    if (minutes >= 0) s->remove_prefix(colon + 2);
    *seconds = (hours * 60 + std::max<int64_t>(minutes, 0)) * 60 * (sign == '-' ? -1 : 1);
    return true;
}

bool q_tok_cut_zone(std::string_view* s, int64_t* seconds) {
    *seconds = 0;
    // A date and clock down to the minutes, as 2020-01-31T12:30, take 16 characters. Searching
    // behind them keeps the dashes of the date from being read as a sign.
    constexpr size_t behind_minutes = 16;
    const size_t at = s->size() > behind_minutes ? s->find_first_of("Zz+-", behind_minutes) : s->npos;
    if (at == s->npos) return true;
    std::string_view zone = s->substr(at);
    *s = s->substr(0, at);
    return q_tok_zone(&zone, seconds) && zone.empty();
}

// Also a date that ends in D, and a time with its zone.
static bool tok_ts_bare_d(std::string_view s, int64_t* ns) {
    int64_t offset;
    if (!q_tok_cut_zone(&s, &offset)) return false;
    // The offset is subtracted to reach UTC: 12:30+02:00 is 10:30.
    if (offset) return q_tok_ts(s, ns) && !__builtin_sub_overflow(*ns, offset * ns_per_second, ns);
    int64_t year;
    int month, day;
    // The D goes only when a bare date is before it, as `q_tok_ts` would want a clock behind a
    // separator.
    if (s.ends_with('D') && q_tok_date(s.substr(0, s.size() - 1), &year, &month, &day)) s.remove_suffix(1);
    return q_tok_ts(s, ns);
}

// Any order but 0 is kept and answered as 1.
int q_tok_date_order_set(int order) { return date_order = order != 0; }
int q_tok_date_order() { return date_order; }

tal_err_t q_tok_item(int8_t type, std::string_view s, void* out) {
    s = trim(s, " ");
    int64_t x = 0, ns = 0;
    double f = 0;
    bool there;
    switch (type) {
    case TAL_B8:
        // The length is tested first, as an empty text has no `s[0]`. Whatever is not listed is
        // false.
        put<TAL_B8>(out, true, s.size() == 1 && std::string_view("1TtXxYy").find(s[0]) != std::string_view::npos);
        break;
    case TAL_GUID: guid_of(s, static_cast<uint8_t*>(out)); break;
    case TAL_U8: put<TAL_U8>(out, true, byte_of(s)); break;
    // The comma runs the parser before `x` is passed on; as arguments of one call their order
    // would be open.
    case TAL_I16: there = integer_of<type_row<TAL_I16>>(s, &x), put<TAL_I16>(out, there, x); break;
    case TAL_I32: there = integer_of<type_row<TAL_I32>>(s, &x), put<TAL_I32>(out, there, x); break;
    case TAL_I64: there = integer_of<type_row<TAL_I64>>(s, &x), put<TAL_I64>(out, there, x); break;
    case TAL_F32: there = q_tok_f64(s, &f), put<TAL_F32>(out, there, f); break;
    case TAL_F64: there = q_tok_f64(s, &f), put<TAL_F64>(out, there, f); break;
    case TAL_CHARV: put<TAL_CHARV>(out, true, s.empty() ? ' ' : s[0]); break;
    case TAL_SYM:
        x = tal_sym_intern(s);
        if (x < 0) return TAL_ERR_OOM;
        put<TAL_SYM>(out, true, x);
        break;
    case TAL_TIMESTAMP: there = tok_ts_bare_d(s, &ns), put<TAL_TIMESTAMP>(out, there, ns); break;
    case TAL_DATETIME:
        there = tok_ts_bare_d(s, &ns), put<TAL_DATETIME>(out, there, double(ns) / double(ns_per_day));
        break;
    case TAL_MONTH: there = q_tok_month(s, &x), put<TAL_MONTH>(out, there, x); break;
    case TAL_DATE: there = q_tok_day(s, &x), put<TAL_DATE>(out, there, x); break;
    case TAL_TIMESPAN: there = q_tok_timespan_ns(s, &ns), put<TAL_TIMESPAN>(out, there, ns); break;
    case TAL_MINUTE: there = minutes_of(s, &x), put<TAL_MINUTE>(out, there, x); break;
    // The clock is read in 64 bits and limited to 32 here; its fraction is dropped.
    case TAL_SECOND: there = q_tok_clock(s, &x, &ns) && x <= 2'147'483'647, put<TAL_SECOND>(out, there, x); break;
    case TAL_TIME: there = q_tok_time(s, &x), put<TAL_TIME>(out, there, x); break;
    // Nothing is written to `out` for such a type.
    default: return TAL_ERR_NYI;
    }
    return TAL_OK;
}

ref q_tok(int8_t type, std::string_view s) {
    // A guid's 16 bytes serve as room for an item of whichever type is asked for. Text of the
    // wrong form gives a null atom and no error.
    guid_t item;
    if (failure problem = q_tok_item(type, s, &item)) return problem;
    return atom_of_item(type, &item);
}
