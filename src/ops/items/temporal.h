// Parts of dates and times, the moments they fall back to, and the engine's clocks.
#pragma once

#include "vec/vec.h"

enum temporal_field : int {
    field_year,
    field_month,
    field_day,
    field_hour,
    field_minute,
    field_second,
    field_weekday,
    field_yearday,
    field_microseconds
};
enum temporal_unit : int { unit_year, unit_month, unit_day, unit_hour, unit_minute, unit_second };

// A field of dates, times and timestamps, as longs. Days of the week run from 1, Monday, to 7.
ref tal_temporal_extract(tal_t* x, int field);
ref tal_temporal_truncate(tal_t* x, int unit); // down to the day or, for any other unit, the second: timestamps
int64_t temporal_floor(int64_t ns, int unit);  // of a timestamp, down to any unit

int tal_temporal_field_from_sym(int64_t sym);      // "yyyy" "mm" "dd" "hh" "minute" "ss" "dow" "doy"; -1 for others
int tal_temporal_trunc_from_sym(int64_t sym);      // "year" "month" "date" "hour" "time"; -1 for others
ref (*tal_temporal_accessor(int64_t sym))(tal_t*); // the word of that name below; null for others

ref tal_extract_yyyy_fn(tal_t* x);
ref tal_extract_mm_fn(tal_t* x); // of a time, its minute
ref tal_extract_dd_fn(tal_t* x);
ref tal_extract_hh_fn(tal_t* x);
ref tal_extract_minute_fn(tal_t* x);
ref tal_extract_ss_fn(tal_t* x);
ref tal_extract_dow_fn(tal_t* x);
ref tal_extract_doy_fn(tal_t* x);

// The date or time in a moment; of anything else the current one: in UTC for `global, else local.
ref tal_date_clock_fn(tal_t* x);
ref tal_time_clock_fn(tal_t* x);
ref tal_timestamp_clock_fn(tal_t* x); // always the current one
