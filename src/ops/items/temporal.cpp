/*
 * Takes dates, times and timestamps apart, cuts them down to a unit and reads the clock. The
 * functions for one argument pass through map_moments, which hands a lambda the day and the
 * nanoseconds within it. part_of_each and week_of_each work on whole vectors instead: they cast to
 * dates where the answer depends on the day, then fill ranges of the result through make_items and
 * report whether a range holds a null. Loops over dates try a quick 32-bit calculation first and
 * repeat a block with the general calendar where that does not reach.
 */
#include "ops/items/temporal.h"

#include <algorithm>
#include <ctime>

#include "ops/items/cast.h"
#include "ops/items/floor_by.h"
#include "ops/items/lanes.h"
#include "vec/sym.h"

namespace {

ref extract(tal_t* x, time_part part) {
    if (tal_is_error(x)) return share(x);
    if (!has_moments(x->type))
        return tal_error("type", "extract: expected date/time/timestamp, got %s", tal_type_name(x->type));
    return map_moments<TAL_I64>(x, [=](day_time at) { return part_of(at, part); });
}

// As civil_from_days does it, but all in 32 bits and without a branch, so that a processor takes many dates at a time.
// False when one of them is outside the years 0 to 2,000,000: then what was written is of no use.
template <class Part>
FOR_EACH_PROCESSOR bool parts_of_near_dates(int32_t* out, const int32_t* dates, int64_t n, Part part) {
    constexpr int32_t null = type_row<TAL_DATE>::null();
    uint32_t outside = 0;
    for (int64_t i = 0; i < n; ++i) {
        // Counts days from 1 March of year 0, so that a leap day ends its year. Four centuries
        // have 146097 days, so quarters of a day divided by that give the century. Date 0, which
        // is 2000-01-01, makes days 730425 and century 19.
        const uint32_t days = uint32_t(dates[i]) + 730425, quarters = 4 * days + 3, century = quarters / 146097;
        // 2939745 is about 2^32 / 1461, with 1461 quarter days in a year. The high half is thus
        // the year of the century and the low half the place within that year: for date 0 they
        // give 99 and day 306.
        const uint64_t scaled = uint64_t(2939745) * (quarters % 146097 | 3);
        // A straight line through the lengths of the months: the upper 16 bits are the month, the
        // lower ones divided by 2141 the day less 1. Day 306 gives 853059, which is month 13 and
        // day 1.
        const uint32_t day_of_year = uint32_t(scaled) / 2939745 / 4, month_day = 2141 * day_of_year + 197913;
        // Months 13 and 14 are January and February of the next year: 1999 and month 13 become
        // 2000 and month 1.
        const uint32_t next_year = day_of_year >= 306;
        const bool lacks = dates[i] == null;
        const auto made = int32_t(part(100 * century + uint32_t(scaled >> 32) + next_year,
                                       (month_day >> 16) - 12 * next_year, (month_day & 0xffff) / 2141 + 1));
        // Days before the start wrap to huge numbers, so one shift finds both ends; below 2^30 the
        // quarters still fit 32 bits. Nulls are left out, or one of them would send its block the
        // slow way.
        outside |= lacks ? 0 : days >> 30;
        out[i] = lacks ? null : made;
    }
    return !outside;
}

template <class Part>
void parts_of_dates(int32_t* out, const int32_t* dates, int64_t n, Part part) {
    // A distant date costs only its own block of 1024 the slow way.
    constexpr int64_t at_once = 1024;
    int32_t made[at_once]; // `out` may be the dates
    for (int64_t start = 0; start < n; start += at_once) {
        const int64_t some = std::min(at_once, n - start);
        // The dates are read again after a failure, so the first attempt must not have overwritten
        // them.
        if (!parts_of_near_dates(made, dates + start, some, part)) {
            for (int64_t i = 0; i < some; ++i) {
                const civil_date date = civil_from_days(dates[start + i]);
                const bool lacks = type_row<TAL_DATE>::is_null(dates[start + i]);
                made[i] = lacks ? type_row<TAL_I32>::null() : int32_t(part(date.year, date.month, date.day));
            }
        }
        std::copy_n(made, some, out + start);
    }
}

// Hours, minutes or seconds of a timestamp, or of a timespan, which may be longer than a day.
template <int8_t Type, int64_t Unit, int64_t Round>
int32_t clock_part(int64_t x) {
    constexpr floor_by day(ns_per_day), unit(Unit), round(Round);
    // A timespan is split by its size and gets its sign back below: minus 90 minutes has hour -1
    // and minute -30. A timestamp is first reduced to its time of day, rounding down, so 1 ns
    // before midnight is still hour 23.
    const int64_t ns = Type == TAL_TIMESPAN ? std::abs(x) : day.rest(x), units = unit(ns);
    // Hours are not wrapped, so a timespan of 26 hours answers 26.
    const auto part = int32_t(Unit == ns_per_hour ? units : round.rest(units));
    return type_row<TAL_I64>::is_null(x) ? type_row<TAL_I32>::null() : Type == TAL_TIMESPAN && x < 0 ? -part : part;
}
template <int8_t Type>
convert_fn clock_loop(time_part part) {
    if (part == time_part::hour) return loop_of<clock_part<Type, ns_per_hour, 24>>;
    // Whatever is neither hour nor minute is answered as seconds, so only these three parts may be
    // passed.
    return part == time_part::minute ? loop_of<clock_part<Type, ns_per_minute, 60>>
                                     : loop_of<clock_part<Type, ns_per_second, 60>>;
}

// The last day up to each date that is `offset` modulo 7, which is from 0 to 6.
FOR_EACH_PROCESSOR void weeks_of_dates(int32_t* out, const int32_t* dates, int64_t n, uint32_t offset) {
    constexpr uint32_t least = 1u << 31; // as an unsigned number the first of all dates is 0
    // 2^31 % 7 is 2, so shift is 12 - offset and never negative. With offset 2, date 10 gives (5 +
    // 10) % 7 = 1 and goes back one day to 9, which is 2 modulo 7.
    const uint32_t shift = 14 - least % 7 - offset;
    for (int64_t i = 0; i < n; ++i) {
        const uint32_t day = uint32_t(dates[i]);
        const bool lacks = type_row<TAL_DATE>::is_null(dates[i]);
        // Taking away 0 leaves a null as it is.
        out[i] = int32_t(day - (lacks ? 0 : ((day + least) % 7 + shift) % 7));
    }
}

} // namespace

void months_of_dates(void* out, const void* dates, int64_t n) {
    parts_of_dates(static_cast<int32_t*>(out), static_cast<const int32_t*>(dates), n,
                   [](auto year, auto month, auto) { return year * 12 + month - 24001; });
}

ref part_of_each(const tal_t* times, time_part part) {
    // Relies on the parts of the clock following those of the date in time_part. The items are
    // read as 64-bit nanoseconds here, so times must be timespans or timestamps.
    if (part >= time_part::hour) {
        const convert_fn loop =
            times->type == TAL_TIMESPAN ? clock_loop<TAL_TIMESPAN>(part) : clock_loop<TAL_TIMESTAMP>(part);
        return make_items(TAL_I32, times->len, [&](char* to, int64_t start, int64_t end) {
            // `to` is the start of the whole result, not of the range, so start has to be added on
            // both sides.
            int32_t* const out = reinterpret_cast<int32_t*>(to) + start;
            loop(out, tal_data<int64_t>(times) + start, end - start);
            return lane_has_null(TAL_I32, out, end - start);
        });
    }
    const ref dates = cast_items(TAL_DATE, times, cast_rule::cut);
    if (dates.failed()) return dates.share();
    return make_items(TAL_I32, dates->len, [&](char* to, int64_t start, int64_t end) {
        int32_t* const out = reinterpret_cast<int32_t*>(to) + start;
        const int32_t* const from = tal_data<int32_t>(dates) + start;
        const int64_t n = end - start;
        if (part == time_part::year) parts_of_dates(out, from, n, [](auto year, auto, auto) { return year; });
        else if (part == time_part::month) parts_of_dates(out, from, n, [](auto, auto month, auto) { return month; });
        else parts_of_dates(out, from, n, [](auto, auto, auto day) { return day; });
        return lane_has_null(TAL_I32, out, n);
    });
}

ref week_of_each(const tal_t* days, int64_t offset) {
    const ref dates = cast_items(TAL_DATE, days, cast_rule::cut);
    if (dates.failed()) return dates.share();
    return make_items(TAL_DATE, dates->len, [&](char* to, int64_t start, int64_t end) {
        int32_t* const out = reinterpret_cast<int32_t*>(to) + start;
        // floor_mod brings any offset into the 0 to 6 that the loop requires: -1 becomes 6.
        weeks_of_dates(out, tal_data<int32_t>(dates) + start, end - start, uint32_t(floor_mod(offset, 7)));
        return lane_has_null(TAL_I32, out, end - start);
    });
}

ref truncate_fn(tal_t* x, tal_t* unit) {
    if (!has_moments(x->type))
        return tal_error("type", "truncate: expected date/time/timestamp, got %s", tal_type_name(x->type));
    // One of months and ns is 0 in each row, and months == 0 selects the cut by nanoseconds.
    static constexpr struct {
        std::string_view name;
        int64_t months, ns;
    } units[] = {{"year", 12, 0},
                 {"month", 1, 0},
                 {"day", 0, ns_per_day},
                 {"hour", 0, ns_per_hour},
                 {"minute", 0, ns_per_minute},
                 {"second", 0, ns_per_second}};
    const std::string_view name = unit->type == -TAL_SYM ? tal_sym_text(unit->i64) : "";
    const auto* known = std::find_if(std::begin(units), std::end(units), [&](const auto& u) { return u.name == name; });
    if (known == std::end(units)) return tal_error("domain", "truncate: no unit of time");
    return map_moments<TAL_TIMESTAMP>(x, [months = known->months, ns = known->ns](day_time at) {
        // A date may lie beyond all timestamps.
        if (!months) return timestamp_or_infinity(at.day, at.ns / ns * ns);
        // Month numbers can be negative, hence floor_div: with a unit of 12, month -2 goes back to
        // -12, where plain division would move it forward to 0.
        return timestamp_or_infinity(days_from_month(floor_div(month_from_days(at.day), months) * months), 0);
    });
}

ref extract_yyyy_fn(tal_t* x) { return extract(x, time_part::year); }
// For a time the letters mean minutes, otherwise months. The absolute value lets atoms and vectors
// take the same way.
ref extract_mm_fn(tal_t* x) { return extract(x, std::abs(x->type) == TAL_TIME ? time_part::minute : time_part::month); }
ref extract_dd_fn(tal_t* x) { return extract(x, time_part::day); }
ref extract_hh_fn(tal_t* x) { return extract(x, time_part::hour); }
ref extract_minute_fn(tal_t* x) { return extract(x, time_part::minute); }
ref extract_ss_fn(tal_t* x) { return extract(x, time_part::second); }
ref extract_dow_fn(tal_t* x) { return extract(x, time_part::weekday); }
ref extract_doy_fn(tal_t* x) { return extract(x, time_part::yearday); }

// ---- clocks -----------------------------------------------------------------------------------------------

namespace {

// Now, in whole seconds.
day_time clock_now(tal_t* zone) {
    // Only the symbol global asks for UTC; no argument or another value gives local time.
    bool utc = zone && zone->type == -TAL_SYM && tal_sym_text(zone->i64) == "global";
    time_t now = time(nullptr);
    tm parts = {};
    if (utc) gmtime_r(&now, &parts);
    else localtime_r(&now, &parts);
    // tm counts years from 1900 and months from 0, while days_from_civil takes the calendar's own
    // numbers.
    return {days_from_civil(parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday),
            ((parts.tm_hour * 60 + parts.tm_min) * 60 + parts.tm_sec) * ns_per_second};
}

} // namespace

ref date_clock_fn(tal_t* x) {
    // One name serves two uses: an argument with moments is converted, and anything else, a null
    // pointer included, goes to clock_now as the zone.
    if (x && has_moments(x->type)) return map_moments<TAL_DATE>(x, [](day_time at) { return at.day; });
    return tal_date(clock_now(x).day);
}
ref time_clock_fn(tal_t* x) {
    // Nanoseconds of the day become milliseconds, with the fraction dropped.
    if (x && has_moments(x->type)) return map_moments<TAL_TIME>(x, [](day_time at) { return at.ns / 1'000'000; });
    return tal_time(clock_now(x).ns / 1'000'000);
}
ref timestamp_clock_fn(tal_t*) {
    // time() counts from 1970, so the seconds up to 2000 are taken off before scaling to
    // nanoseconds.
    return tal_timestamp((int64_t(time(nullptr)) - epoch_2000) * ns_per_second); // one moment in every zone
}
