// A cell's class is the narrowest type that it reads back from. Of two classes in a column the type that holds both
// remains, and where there is none, text.
#include "qlang/io/formats/text_cells.h"

#include <algorithm>
#include <optional>

#include "qlang/values/from_text.h"
#include "qlang/values/type_letters.h"
#include "runtime/ascii.h"
#include "runtime/numbers.h"

namespace {

// Decides which type a text cell has and reads columns of cells into typed items. `q_csv_detect`
// classes single cells, `q_csv_promote` folds the classes of a column into one, `q_csv_resolve`
// turns that into a letter, and a q_csv_type made from the letter reads the cells. Detection and
// `read_cell` share the same small readers for days, timestamps and clocks, so a change in one of
// those moves both. The numeric order of the classes carries meaning throughout, from narrow to
// wide among numbers and among clock times.
constexpr int64_t seconds_per_day = 86'400;

// Reads two bytes without a length, so the caller must know that they are there.
int two_digits(const char* s) { return is_digit(s[0]) && is_digit(s[1]) ? (s[0] - '0') * 10 + s[1] - '0' : -1; }

// ---- formats ----

struct moment {
    int64_t day = 0, ns = 0; // of the day
};

// Digits at the front, at least `least` and at most `most`; -1 when there are too few.
int64_t take_digits(std::string_view& s, size_t least, size_t most) {
    // Takes as many digits as it may: "123" read as month and then day gives 12 and 3. The text
    // moves on only on success, and a sign is not a digit, so it fails. With at most 9 digits
    // asked for, x cannot overflow.
    int64_t x = 0;
    size_t n = 0;
    for (; n < most && n < s.size() && is_digit(s[n]); ++n) x = x * 10 + s[n] - '0';
    if (n < least) return -1;
    s.remove_prefix(n);
    return x;
}

// A month by the beginning of its English name; -1 when there is none.
int64_t take_month(std::string_view& s) {
    constexpr std::string_view names[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                          "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    // Just three letters are looked at and removed. "March" gives 3 and leaves "ch", which the
    // rest of the format then has to match.
    const std::string_view word = s.substr(0, 3);
    const auto* at = std::ranges::find_if(names, [&](std::string_view name) { return is_same_word(word, name); });
    if (at == std::end(names)) return -1;
    s.remove_prefix(word.size());
    return at - names + 1;
}

// Walks the format and eats the text along with it; the whole text must be used up. Hour, minute,
// second, fraction and zone start at 0, so a format without them means midnight.
std::optional<moment> by_format(std::string_view format, std::string_view s) {
    int64_t year = -1, month = -1, day = -1, hour = 0, minute = 0, second = 0, ns = 0, zone = 0;
    for (size_t i = 0; i < format.size(); ++i) {
        // 0 stands for a plain byte. After a percent sign i moves to the letter, so for "%%" the
        // default branch compares the text with the second sign.
        const char directive = format[i] == '%' && i + 1 < format.size() ? format[++i] : 0;
        bool fits = true;
        switch (directive) {
        case 'Y': fits = (year = take_digits(s, 4, 4)) >= 0; break;
        case 'y':
            fits = (year = take_digits(s, 2, 2)) >= 0;
            // 68 becomes 2068 and 69 becomes 1969. After a failed read the sum is meaningless, but
            // `fits` was set before it.
            year += year < 69 ? 2000 : 1900;
            break;
        case 'm': fits = (month = take_digits(s, 1, 2)) >= 0; break;
        case 'b': fits = (month = take_month(s)) >= 0; break;
        case 'd': fits = (day = take_digits(s, 1, 2)) >= 0; break;
        case 'H': fits = (hour = take_digits(s, 1, 2)) >= 0; break;
        case 'M': fits = (minute = take_digits(s, 1, 2)) >= 0; break;
        case 'S': fits = (second = take_digits(s, 1, 2)) >= 0; break;
        case 'f': {
            const size_t before = s.size();
            fits = (ns = take_digits(s, 1, 9)) >= 0;
            // Fills up to nine digits: "25" is read as 25 and becomes 250,000,000 ns, a quarter of
            // a second.
            for (size_t digits = before - s.size(); digits < 9; ++digits) ns *= 10;
            break;
        }
        case 'z': fits = q_tok_zone(&s, &zone); break;
        default: // a byte that stands for itself
            fits = !s.empty() && s[0] == format[i];
            if (fits) s.remove_prefix(1);
        }
        if (!fits) return std::nullopt;
    }
    if (!s.empty() || !is_civil(year, month, day) || hour > 23 || minute > 59 || second > 59) return std::nullopt;
    // The zone can push the time out of its day, hence floor division. 01:00 with a zone of 7200
    // seconds gives -3600: one day earlier, at 82,800 seconds, which is 23:00.
    const int64_t seconds = (hour * 60 + minute) * 60 + second - zone;
    return moment{days_from_civil(year, int(month), int(day)) + floor_div(seconds, seconds_per_day),
                  floor_mod(seconds, seconds_per_day) * ns_per_second + ns};
}

// ---- dates and timestamps as they are usually written ----

bool read_day(std::string_view s, int64_t* day) {
    // With the year at the end, hyphens are turned into slashes, so "03-04-2024" is read just as
    // "03/04/2024" would be.
    if (s.size() == 10 && s[2] == '-' && s[5] == '-') {
        char slashes[10];
        std::replace_copy(s.begin(), s.end(), slashes, '-', '/');
        return q_tok_day({slashes, 10}, day);
    }
    return q_tok_day(s, day);
}

bool read_timestamp(std::string_view s, int64_t* ns) {
    int64_t offset;
    if (!q_tok_cut_zone(&s, &offset)) return false;
    // The zone has been cut from s, so the call reads the bare time, and the offset is then taken
    // off. A result beyond 64 bits counts as unreadable.
    if (offset) return read_timestamp(s, ns) && !__builtin_sub_overflow(*ns, offset * ns_per_second, ns);
    // A literal may count its hours beyond the day, which in a file is a fault.
    const size_t date = s.size() > 4 && q_tok_is_date_separator(s[4]) ? 10 : 8;
    if (s.size() > date + 2 && q_tok_is_before_clock(s[date]) && two_digits(s.data() + date + 1) > 23) return false;
    if (q_tok_ts(s, ns)) return true;
    int64_t day, seconds, below;
    // Covers dates that `read_day` knows beyond those of a literal, followed by a clock with
    // seconds. The bound on seconds refuses 24:00:00 and later.
    if (s.size() >= 19 && q_tok_is_before_clock(s[10]) && s[13] == ':' && read_day(s.substr(0, 10), &day) &&
        q_tok_clock(s.substr(11), &seconds, &below) && seconds < seconds_per_day)
        return timestamp_join(day, seconds * ns_per_second + below, ns);
    // The form without seconds, as in "2024-01-02 10:20", for dates that begin with the year. The
    // length of 16 makes the reads at 11 and 14 stay inside the text.
    if (s.size() != 16 || !q_tok_is_date_separator(s[4]) || !q_tok_is_before_clock(s[10]) || s[13] != ':' ||
        !read_day(s.substr(0, 10), &day))
        return false;
    const int hour = two_digits(s.data() + 11), minute = two_digits(s.data() + 14);
    return hour >= 0 && hour < 24 && minute >= 0 && minute < 60 &&
           timestamp_join(day, (hour * 60 + minute) * ns_per_minute, ns);
}

// How SQL writes a day before or after all others.
template <class T>
bool read_infinity(std::string_view s, typename T::item* out) {
    // `before` also serves as the number of bytes to skip. *out is written even when the word does
    // not match, so it means nothing after false.
    const bool before = s.starts_with('-');
    *out = before ? -T::infinity() : T::infinity();
    return is_same_word(s.substr(before), "infinity");
}

// ---- times of day, and longer: the hours have no bound ----

struct clock_time {
    q_csv_class cls = Q_CSV_TEXT;
    int64_t seconds = 0, ns = 0;
    bool negative = false;
};

// The class follows from the form: 12:30 is a minute, 12:30:05 a second, up to three decimals a
// time, more a timespan. A value too large for its class stays text instead of moving to a wider
// one.
clock_time read_clock(std::string_view s) {
    clock_time out;
    out.negative = s.starts_with('-');
    if (out.negative) s.remove_prefix(1);
    q_tok_clock_parts c;
    // The scan must use up the text. Hours need two digits, so "1:30" stays text, and a fraction
    // needs seconds before it and one to nine digits.
    if (s.empty() || tok_clock_scan(s, 0, &c) != s.size() || !c.valid || c.hour_digits < 2 || c.parts < 2 ||
        c.colon_point || (c.point && (c.parts < 3 || !c.fraction_digits || c.fraction_digits > 9)))
        return out;
    out.seconds = c.seconds;
    out.ns = c.ns;
    int64_t all;
    if (c.parts == 2) {
        if (c.seconds / 60 <= INT32_MAX) out.cls = Q_CSV_MINUTE;
    } else if (!c.point) {
        if (c.seconds <= INT32_MAX) out.cls = Q_CSV_SECOND;
    } else if (c.fraction_digits <= 3) {
        // The first bound keeps the product small, the second is exact: INT32_MAX milliseconds are
        // 596:31:23.647.
        if (c.seconds <= 2'147'484 && c.seconds * 1000 + c.ns / 1'000'000 <= INT32_MAX) out.cls = Q_CSV_TIME;
    } else if (!__builtin_mul_overflow(c.seconds, ns_per_second, &all) && !__builtin_add_overflow(all, c.ns, &all)) {
        out.cls = Q_CSV_TIMESPAN;
    }
    return out;
}

bool read_timespan(std::string_view s, int64_t* ns) {
    const bool negative = s.starts_with('-');
    if (negative) s.remove_prefix(1);
    if (!q_tok_timespan_ns(s, ns)) return false;
    if (negative) *ns = -*ns;
    return true;
}

// A number that the type holds. The smallest is its null; infinities are the largest, and written as those.
template <class T>
bool is_in_range(int64_t x) {
    return x >= -int64_t(T::infinity()) && x <= int64_t(T::infinity());
}

// Reads one cell as T, the branch being chosen at compile time. After false, *out may hold
// anything.
template <class T>
bool read_cell(const q_csv_formats& formats, std::string_view s, typename T::item* out) {
    using item = typename T::item;
    // An empty cell is the null of each type and no failure.
    if (s.empty()) return *out = T::null(), true;
    // Comes before the trimming, since a single blank is a character in its own right.
    if constexpr (T::cls == type_class::character) {
        *out = item(s[0]);
        return s.size() == 1;
    }
    s = trim(s, " ");
    // Blanks alone are not empty: they fail here, just as detection classes them as text.
    if (s.empty()) return false;
    int64_t x;
    if constexpr (T::cls == type_class::boolean) {
        *out = is_same_word(s, "true") || s == "1";
        return *out || is_same_word(s, "false") || s == "0";
    } else if constexpr (T::cls == type_class::integer) {
        if (!q_tok_i64(s, &x) || !is_in_range<T>(x)) return false;
        *out = item(x);
        return true;
    } else if constexpr (T::cls == type_class::real) {
        double value;
        // Only a NaN differs from itself, so one that was read becomes the type's null.
        if (!q_tok_f64(s, &value)) return false;
        *out = value == value ? item(value) : T::null();
        return true;
    } else if constexpr (T::cls == type_class::guid) {
        return tal_parse_guid(s.data(), s.size(), reinterpret_cast<uint8_t*>(out));
    } else if constexpr (T::cls == type_class::byte) {
        // Both "0x1f" and "1f" are read, though detection takes just the first for a byte.
        if (s.size() == 4 && s.starts_with("0x")) s.remove_prefix(2);
        const int high = s.size() == 2 ? tal_hex_digit(s[0]) : -1, low = s.size() == 2 ? tal_hex_digit(s[1]) : -1;
        *out = item(high * 16 + low);
        return high >= 0 && low >= 0;
    } else if constexpr (T::code == TAL_MONTH) {
        if (!q_tok_month(s, &x)) return false;
        *out = item(x);
        return true;
    } else if constexpr (T::code == TAL_DATE) {
        if (formats.date.empty()) {
            if (!read_day(s, &x)) return read_infinity<T>(s, out);
        } else {
            const std::optional<moment> at = by_format(formats.date, s);
            if (!at) return false;
            // A date format may have matched more than a day; what it says about the time is
            // dropped.
            x = at->day;
        }
        *out = item(x);
        return true;
    } else if constexpr (T::code == TAL_TIMESTAMP || T::code == TAL_DATETIME) {
        std::optional<moment> at;
        if (!formats.timestamp.empty()) at = by_format(formats.timestamp, s);
        // A column that mixes dates and timestamps is promoted to timestamp, so its plain dates
        // must be readable here by the date format.
        if (!at && !formats.date.empty()) at = by_format(formats.date, s);
        // The usual notations are tried only without a timestamp format. What cannot be read or
        // joined may still be the word for infinity.
        if (at ? !timestamp_join(at->day, at->ns, &x) : !formats.timestamp.empty() || !read_timestamp(s, &x))
            return read_infinity<T>(s, out);
        *out = T::is_float ? item(double(x) / double(ns_per_day)) : item(x);
        return true;
    } else if constexpr (T::code == TAL_TIMESPAN) {
        if (!read_timespan(s, &x)) return false;
        *out = x;
        return true;
    } else if constexpr (T::is_temporal) {
        const clock_time c = read_clock(s);
        constexpr q_csv_class widest = T::code == TAL_MINUTE   ? Q_CSV_MINUTE
                                       : T::code == TAL_SECOND ? Q_CSV_SECOND
                                                               : Q_CSV_TIME;
        // Narrower clocks fit into wider columns: 01:30 is 5400 in a column of seconds and
        // 5,400,000 in one of times. Text ranks above all of these, so it is refused here too.
        if (c.cls > widest) return false;
        x = T::code == TAL_MINUTE   ? c.seconds / 60
            : T::code == TAL_SECOND ? c.seconds
                                    : c.seconds * 1000 + c.ns / 1'000'000;
        *out = item(c.negative ? -x : x);
        // A clock that fits in minutes can be too large in the column's finer unit; 600,000 hours
        // are 2.16 billion seconds, more than an int32 holds.
        return x <= INT32_MAX;
    } else {
        return false;
    }
}

bool is_guid(std::string_view s) {
    uint8_t bytes[16];
    return s.size() == 36 && tal_parse_guid(s.data(), s.size(), bytes);
}

// Text for what is no number at all; nothing when another rule has to decide.
std::optional<q_csv_class> class_of_number(std::string_view s) {
    const std::string_view all = s;
    if (s[0] == '+' || s[0] == '-') s.remove_prefix(1);
    size_t digits = 0, points = 0, i = 0;
    // Counts digits and points in one go. "2024.01.02" has two points and is left to the date
    // rules, as "12:30" is for its colon further down. The text must not be empty.
    for (; i < s.size() && (is_digit(s[i]) || s[i] == '.'); ++i) ++(s[i] == '.' ? points : digits);
    if (!digits || points > 1) return std::nullopt;
    const bool exponent = i < s.size() && (s[i] | 0x20) == 'e';
    if (exponent) {
        if (++i < s.size() && (s[i] == '+' || s[i] == '-')) ++i;
        if (i == s.size()) return std::nullopt;
        for (; i < s.size() && is_digit(s[i]); ++i) {
        }
    }
    if (i != s.size()) return std::nullopt;
    if (points || exponent) return Q_CSV_FLOAT;
    // Zeros in front, as in "007", would be lost in a number, so this is text. "0" alone is a
    // number, and "0.5" was settled above.
    if (s[0] == '0' && digits > 1) return Q_CSV_TEXT;
    int64_t x;
    // An integer too long for 64 bits is still a number, though a less exact one.
    if (!q_tok_i64(all, &x)) return Q_CSV_FLOAT;
    return is_in_range<type_row<TAL_I64>>(x) ? Q_CSV_LONG : Q_CSV_TEXT;
}

} // namespace

// A format must name year, month and day, or `by_format` could not make a day. "%Y-%m" fails for
// that, and a date format with "%H" fails because clock directives are kept for timestamps.
bool q_csv_fmt_valid(std::string_view format, bool is_timestamp) {
    bool year = false, month = false, day = false;
    for (size_t i = 0; i < format.size(); ++i) {
        if (format[i] != '%') continue;
        const char c = ++i < format.size() ? format[i] : 0;
        if (!c || std::string_view(is_timestamp ? "Yymbd%HMSfz" : "Yymbd%").find(c) == std::string_view::npos)
            return false;
        year |= c == 'Y' || c == 'y';
        month |= c == 'm' || c == 'b';
        day |= c == 'd';
    }
    return year && month && day;
}

q_csv_class q_csv_detect(const q_csv_formats& formats, std::string_view cell) {
    if (cell.empty()) return Q_CSV_EMPTY;
    const std::string_view s = trim(cell, " ");
    if (s.empty()) return Q_CSV_TEXT;
    // Given formats go before the number rules; otherwise 20240131 under "%Y%m%d" would be taken
    // for a long.
    if (!formats.date.empty() && by_format(formats.date, s)) return Q_CSV_DATE;
    if (!formats.timestamp.empty() && by_format(formats.timestamp, s)) return Q_CSV_TIMESTAMP;
    const std::string_view unsigned_word = s.size() == 4 && (s[0] == '+' || s[0] == '-') ? s.substr(1) : s;
    if (is_same_word(s, "nan") || is_same_word(unsigned_word, "inf")) return Q_CSV_FLOAT;
    if (is_same_word(s, "true") || is_same_word(s, "false")) return Q_CSV_BOOLEAN;
    // The word alone does not tell a date from a timestamp. The date is chosen because promotion
    // can still widen it.
    if (int32_t day; read_infinity<type_row<TAL_DATE>>(s, &day)) return Q_CSV_DATE;
    if (const std::optional<q_csv_class> number = class_of_number(s)) return *number;
    if (s == "0w" || s == "-0w") return Q_CSV_FLOAT;
    if (is_guid(s)) return Q_CSV_GUID;
    int64_t x;
    // More than 9 bytes make the reads up to s[5] valid. What looks like a date is settled here:
    // if it cannot be read as one it is text, and the later rules do not see it.
    if (s.size() > 9 && (q_tok_is_date_separator(s[4]) || ((s[2] == '-' || s[2] == '/') && s[5] == s[2]))) {
        if (s.size() == 10 && formats.date.empty() && read_day(s, &x)) return Q_CSV_DATE;
        return formats.timestamp.empty() && read_timestamp(s, &x) ? Q_CSV_TIMESTAMP : Q_CSV_TEXT;
    }
    if (s.size() >= 7 && s.ends_with('m') && q_tok_month(s, &x)) return Q_CSV_MONTH;
    if (s.size() == 4 && s.starts_with("0x") && tal_hex_digit(s[2]) >= 0 && tal_hex_digit(s[3]) >= 0) return Q_CSV_BYTE;
    if (const clock_time clock = read_clock(s); clock.cls != Q_CSV_TEXT) return clock.cls;
    const size_t days_end = s.find('D');
    // There must be something between the sign and the 'D', so "D" and "-D" are no timespans.
    if (days_end != s.npos && days_end > (s[0] == '-') && read_timespan(s, &x)) return Q_CSV_TIMESPAN;
    return Q_CSV_TEXT;
}

q_csv_class q_csv_promote(q_csv_class a, q_csv_class b) {
    // With the smaller class first, each rule needs testing one way round. Long and float give
    // float, minute and time give time; date and minute have no type in common and give text.
    if (a > b) std::swap(a, b);
    if (a == Q_CSV_EMPTY || a == b) return b;
    if (a == Q_CSV_DATE && b == Q_CSV_TIMESTAMP) return b;
    if (b <= Q_CSV_FLOAT) return b;
    if (a >= Q_CSV_MINUTE && b <= Q_CSV_TIMESPAN) return b;
    return Q_CSV_TEXT;
}

// Indexed by class, so the letters must stay in the order of the enum. The first and last are both
// '*': a column of empty cells and one of text.
char q_csv_resolve(q_csv_class of_column) { return "*bjfdmpuvtngx*"[of_column]; }

q_csv_type::q_csv_type(char letter) : letter(letter) {
    // These letters get no reader; `width` and `read` keep the values they are declared with.
    if (letter == '*' || letter == 's' || letter == ' ') return;
    const int8_t type = q_type_of_char(letter);
    width = tal_type_sizes[type];
    // The type is looked up once per column, and the function found then runs over many cells
    // without further choices.
    read = with_type(type, []<class T>(type_tag<T>) -> decltype(read) {
        return
            [](const q_csv_formats& formats, const std::string_view* cells, int64_t n, void* items, uint8_t* failed) {
                auto* to = static_cast<typename T::item*>(items);
                for (int64_t i = 0; i < n; ++i) {
                    // Failures are marked but successes do not clear a mark, so the caller must
                    // hand over zeroed flags. `items` must have room for n items of the type.
                    if (!read_cell<T>(formats, cells[i], to + i)) failed[i] = true;
                }
            };
    });
}
