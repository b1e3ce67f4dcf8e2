// The calendar: days and months since 2000.01.01 to dates of the proleptic Gregorian calendar and
// back, exact for every day that a date can hold, and the two parts of a datetime.
#pragma once

#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "vec/types.h"

struct civil_date {
    int64_t year;
    int month, day; // from 1
    bool operator==(const civil_date&) const = default;
};

constexpr int64_t epoch_2000 = 946'684'800; // 2000.01.01 in seconds from 1970

constexpr int64_t floor_div(int64_t a, int64_t b) { return a / b - (a % b != 0 && (a < 0) != (b < 0)); }
constexpr int64_t floor_mod(int64_t a, int64_t b) { return a % b + (a % b != 0 && (a < 0) != (b < 0) ? b : 0); }

constexpr bool is_leap_year(int64_t year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }
constexpr int days_in_month(int64_t year, int month) {
    return month == 2 ? 28 + is_leap_year(year) : 30 + ((month + (month >> 3)) & 1);
}
constexpr bool is_civil(int64_t year, int64_t month, int64_t day) {
    return month >= 1 && month <= 12 && day >= 1 && day <= days_in_month(year, int(month));
}

// Both count in years that begin in March, so that the leap day is a year's last: then the days
// before a month are a straight line, and 400 years are always 146,097 days.
constexpr int64_t days_from_civil(int64_t year, int month, int day) {
    int64_t y = year - (month <= 2);
    int64_t era = floor_div(y, 400), year_of_era = y - era * 400;
    int64_t day_of_year = (153 * (month > 2 ? month - 3 : month + 9) + 2) / 5 + day - 1;
    return era * 146097 + year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year - 730425;
}
constexpr civil_date civil_from_days(int64_t days) {
    days += 730425;
    // Within 400 years 32 bits do, and one multiplication gives both the year and its share that has passed.
    const int64_t era = floor_div(days, 146097);
    const uint32_t quarters = 4 * uint32_t(days - era * 146097) + 3, century = quarters / 146097;
    const uint64_t scaled = uint64_t(2939745) * (quarters % 146097 | 3);
    const uint32_t day_of_year = uint32_t(scaled) / 2939745 / 4, month_day = 2141 * day_of_year + 197913;
    const bool next_year = day_of_year >= 306;
    return {era * 400 + 100 * century + int64_t(scaled >> 32) + next_year, int(month_day >> 16) - 12 * next_year,
            int((month_day & 0xffff) / 2141) + 1};
}

inline constexpr int days_1970_to_2000 = 10957; // for what counts from the other epoch

// Months are counted from 2000.01 as well.
constexpr int64_t days_from_month(int64_t months) {
    return days_from_civil(2000 + floor_div(months, 12), int(floor_mod(months, 12)) + 1, 1);
}
constexpr int64_t month_from_days(int64_t days) {
    civil_date date = civil_from_days(days);
    return (date.year - 2000) * 12 + date.month - 1;
}

// A moment as whole days and the nanoseconds of that day.
struct day_time {
    int64_t day, ns;
};

constexpr day_time timestamp_split(int64_t ns) { return {floor_div(ns, ns_per_day), floor_mod(ns, ns_per_day)}; }
// The way back; false when no timestamp is that moment, nulls and infinities included.
constexpr bool timestamp_join(int64_t days, int64_t ns, int64_t* out) {
    __int128 sum = __int128(days) * ns_per_day + ns;
    if (sum <= INT64_MIN || sum > INT64_MAX) return false;
    *out = int64_t(sum);
    return true;
}
constexpr int64_t timestamp_or_infinity(int64_t days, int64_t ns) {
    int64_t out = 0;
    return timestamp_join(days, ns, &out) ? out : days < 0 ? -INT64_MAX : INT64_MAX;
}

// The last day up to `day` that is `offset` modulo 7.
constexpr int64_t week_start(int64_t day, int64_t offset) { return day - floor_mod(day - floor_mod(offset, 7), 7); }

// A datetime is a float of days, too coarse for nanoseconds: where a whole millisecond lies within
// what the float can tell apart, that is what was meant. Not for a null.
inline day_time datetime_split(double days) {
    if (!(std::fabs(days) < 9e15))
        return days < 0 ? day_time{-106752, 763'145'224'193} : day_time{106751, 85'636'854'775'807};
    double whole = std::floor(days);
    int64_t ns = std::llround((days - whole) * double(ns_per_day));
    double step = std::nextafter(std::fabs(days), INFINITY) - std::fabs(days);
    int64_t ms = (ns + 500'000) / 1'000'000 * 1'000'000;
    if (double(std::abs(ms - ns)) <= step * double(ns_per_day)) ns = ms;
    if (ns >= ns_per_day) return {int64_t(whole) + 1, ns - ns_per_day};
    return {int64_t(whole), ns};
}
inline int64_t datetime_to_timestamp(double days) { // the nearest infinity when it has no such moment
    day_time at = datetime_split(days);
    return timestamp_or_infinity(at.day, at.ns);
}
