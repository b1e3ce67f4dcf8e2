// Parts of dates and times, as both languages take them, and the engine's clocks.
#pragma once

#include "ops/rows/fill.h"
#include "runtime/calendar.h"

enum class time_part : uint8_t { year, month, day, hour, minute, second, weekday, yearday };

// Days of the week run from 1, Monday, to 7. Inline, so that a loop asks once which part it wants.
inline int64_t part_of(day_time at, time_part part) {
    switch (part) {
    case time_part::hour: return at.ns / ns_per_hour;
    case time_part::minute: return at.ns / ns_per_minute % 60;
    case time_part::second: return at.ns / ns_per_second % 60;
    case time_part::weekday: return floor_mod(at.day + 5, 7) + 1;
    default: break;
    }
    civil_date date = civil_from_days(at.day);
    switch (part) {
    case time_part::year: return date.year;
    case time_part::month: return date.month;
    case time_part::day: return date.day;
    default: return at.day - days_from_civil(date.year, 1, 1) + 1;
    }
}

// The moment that an item means. A time of day is one of the first day, a timespan as long as it is.
template <class T>
day_time moment_of(typename T::item x) {
    if constexpr (T::code == TAL_MONTH) return {days_from_month(x), 0};
    else if constexpr (T::code == TAL_DATE) return {x, 0};
    else if constexpr (T::code == TAL_DATETIME) return datetime_split(x);
    else if constexpr (T::code == TAL_TIMESTAMP) return timestamp_split(x);
    else if constexpr (T::code == TAL_TIMESPAN) return {0, x};
    else {
        constexpr int64_t units = ns_per_day / T::unit_ns;
        return {floor_div(x, units), floor_mod(x, units) * T::unit_ns};
    }
}

// An atom or vector of `Result`, whose items f(day_time) answers. A null has no parts. "type" for what is no time.
template <int8_t Result, class F>
ref map_moments(const tal_t* x, F&& f) {
    using to = type_row<Result>;
    using item = typename to::item;
    return with_type(x->type, [&]<class T>(type_tag<T>) -> ref {
        if constexpr (!T::is_temporal) return tal_error("type", nullptr);
        else {
            auto one = [&](const typename T::item& i) { return T::is_null(i) ? to::null() : item(f(moment_of<T>(i))); };
            if (tal_is_atom(x)) return make_atom<to>(one(atom_item<T>(x)));
            const auto* from = tal_data<typename T::item>(x);
            return make_items(Result, x->len, [&](char* out, int64_t start, int64_t end) {
                bool nulls = false;
                for (int64_t i = start; i < end; ++i) {
                    item made = reinterpret_cast<item*>(out)[i] = one(from[i]);
                    nulls |= to::is_null(made);
                }
                return nulls;
            });
        }
    });
}

// The years, months or days of a vector of dates or timestamps, or the hours, minutes or seconds of one of timestamps or
// timespans, as ints.
ref part_of_each(const tal_t* times, time_part part);
// The day on which the week of each of them begins: the last one that is `offset` modulo 7. Dates.
ref week_of_each(const tal_t* days, int64_t offset);
// The months of n dates, which may stand where they stood. Both are ints, counted from 2000.
void months_of_dates(void* out, const void* dates, int64_t n);

// Whether the engine's words below know atoms or vectors of a type.
inline bool has_moments(int8_t type) {
    type = std::abs(type);
    return type == TAL_TIMESTAMP || type == TAL_DATE || type == TAL_TIME;
}

// Down to the beginning of the unit of this name, from `year` to `second`: timestamps.
ref truncate_fn(tal_t* x, tal_t* unit);

// The engine's words for dates, times and timestamps: longs.
ref extract_yyyy_fn(tal_t* x);
ref extract_mm_fn(tal_t* x); // of a time, its minute
ref extract_dd_fn(tal_t* x);
ref extract_hh_fn(tal_t* x);
ref extract_minute_fn(tal_t* x);
ref extract_ss_fn(tal_t* x);
ref extract_dow_fn(tal_t* x);
ref extract_doy_fn(tal_t* x);

// The date or time in a moment; of anything else the current one: in UTC for `global, else local.
ref date_clock_fn(tal_t* x);
ref time_clock_fn(tal_t* x);
ref timestamp_clock_fn(tal_t* x); // always the current one
