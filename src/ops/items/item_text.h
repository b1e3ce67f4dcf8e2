// Dates, times and guids as both languages write them. Each function writes at `to`, at most longest_item_text
// bytes, and answers where the text ends.
#pragma once

#include <charconv>
#include <string_view>

#include "runtime/calendar.h"
#include "vec/types.h"

// Callers provide this much room; no function here checks it or puts a zero byte behind the text.
inline constexpr int longest_item_text = 64;

template <int Digits>
char* write_fixed(char* to, uint64_t x) {
    // Filled from the last digit backwards, so 7 in two digits is "07"; digits beyond the width
    // are dropped, and callers keep x in range.
    for (int i = Digits; i-- > 0; x /= 10) to[i] = char('0' + x % 10);
    return to + Digits;
}
inline char* write_year(char* to, int64_t year) {
    // Other years are written without padding and with their sign. Twenty characters hold any
    // int64_t, so to_chars cannot run out of room.
    return year >= 0 && year < 10'000 ? write_fixed<4>(to, uint64_t(year)) : std::to_chars(to, to + 20, year).ptr;
}
inline char* write_date(char* to, int64_t day) {
    civil_date date = civil_from_days(day);
    to = write_year(to, date.year);
    *to++ = '.';
    to = write_fixed<2>(to, uint64_t(date.month));
    *to++ = '.';
    return write_fixed<2>(to, uint64_t(date.day));
}
inline char* write_month(char* to, int64_t month) {
    // Months count from January 2000, and rounding down keeps earlier ones right: -1 gives year
    // 1999 and month 11 + 1, so "1999.12".
    to = write_year(to, 2000 + floor_div(month, 12));
    *to++ = '.';
    return write_fixed<2>(to, uint64_t(floor_mod(month, 12) + 1));
}

inline char* write_clock(char* to, uint64_t seconds, bool minutes_only = false) { // hours without a bound
    uint64_t hours = seconds / 3600;
    // From 100 hours on the field grows instead of wrapping: 360000 seconds are "100:00:00".
    to = hours < 100 ? write_fixed<2>(to, hours) : std::to_chars(to, to + 20, hours).ptr;
    *to++ = ':';
    to = write_fixed<2>(to, seconds / 60 % 60);
    if (minutes_only) return to;
    *to++ = ':';
    return write_fixed<2>(to, seconds % 60);
}
template <int Digits>
char* write_clock_and_fraction(char* to, uint64_t ns) {
    to = write_clock(to, ns / ns_per_second);
    *to++ = '.';
    // The fraction is cut, not rounded: 1'999'999 ns in three digits are ".001".
    return write_fixed<Digits>(to, ns % ns_per_second / (Digits == 3 ? 1'000'000 : 1));
}

template <class T>
char* write_temporal(char* to, typename T::item x) {
    if constexpr (T::code == TAL_MONTH) return write_month(to, x);
    else if constexpr (T::code == TAL_DATE) return write_date(to, x);
    else if constexpr (T::cls == type_class::instant) {
        constexpr bool is_datetime = T::code == TAL_DATETIME;
        day_time at;
        if constexpr (is_datetime) at = datetime_split(x);
        else at = timestamp_split(x);
        to = write_date(to, at.day);
        *to++ = is_datetime ? 'T' : 'D';
        return write_clock_and_fraction < is_datetime ? 3 : 9 > (to, uint64_t(at.ns));
    } else {
        if (x < 0) *to++ = '-';
        // Negated as unsigned, because the lowest int64_t has no positive counterpart; its
        // magnitude 2^63 fits here.
        uint64_t count = x < 0 ? -uint64_t(x) : uint64_t(x);
        // write_clock takes seconds, so minute 90 goes in as 5400 and comes out as "01:30".
        if constexpr (T::code == TAL_MINUTE) return write_clock(to, count * 60, true);
        else if constexpr (T::code == TAL_SECOND) return write_clock(to, count);
        else if constexpr (T::code == TAL_TIME) return write_clock_and_fraction<3>(to, count * 1'000'000);
        else {
            // Whole days go in front and only the rest reaches the clock: 25 hours are
            // "1D01:00:00.000000000".
            to = std::to_chars(to, to + 20, count / ns_per_day).ptr;
            *to++ = 'D';
            return write_clock_and_fraction<9>(to, count % ns_per_day);
        }
    }
}

// The same with years of four digits: what lies outside them becomes zeros.
template <class T>
char* write_shown_temporal(char* to, typename T::item x) {
    if constexpr (T::code == TAL_MONTH || T::code == TAL_DATE || T::code == TAL_DATETIME) {
        // Both bounds are in the item's own unit, from January of year 1 up to, but not including,
        // January of year 10000; for months that is (1 - 2000) * 12.
        constexpr int64_t first = T::code == TAL_MONTH ? -1999 * 12 : days_from_civil(1, 1, 1);
        constexpr int64_t end = T::code == TAL_MONTH ? 8000 * 12 : days_from_civil(10'000, 1, 1);
        constexpr std::string_view outside = "0000.00.00T00:00:00.000";
        // Asked as "not inside" so that a NaN datetime, for which both comparisons are false, also
        // becomes zeros. A month takes the first 7 characters, a date 10, a datetime all 23.
        if (!(x >= first && x < end))
            return to + outside.copy(to, T::code == TAL_MONTH ? 7 : T::code == TAL_DATE ? 10 : outside.size());
    }
    return write_temporal<T>(to, x);
}

inline char* write_hex(char* to, const void* bytes, int n) {
    for (int i = 0; i < n; ++i) {
        uint8_t byte = static_cast<const uint8_t*>(bytes)[i];
        *to++ = "0123456789abcdef"[byte >> 4];
        *to++ = "0123456789abcdef"[byte & 15];
    }
    return to;
}
inline char* write_guid(char* to, const guid_t& x) {
    const char* bytes = reinterpret_cast<const char*>(&x);
    for (int group : {4, 2, 2, 2, 6}) {
        // Only the first group has 4 bytes, so this puts a dash before each of the others; the
        // text has 36 characters, with the bytes in the order they are stored.
        if (group != 4) *to++ = '-';
        to = write_hex(to, bytes, group);
        bytes += group;
    }
    return to;
}
