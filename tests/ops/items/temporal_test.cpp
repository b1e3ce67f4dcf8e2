/*
 * Runs each function on the notation in x and compares the written result. Values count from the
 * start of 2000 and fields round down, so a nanosecond before it is 23:59:59 on 1999.12.31, not
 * hour 0.
 */
#include "ops/items/temporal.h"

#include <gtest/gtest.h>

#include "ops/notation.h"

namespace {

// 1999.12.31, 2000.02.29, 1900.03.01, 2400.12.31 and no day
constexpr const char* days = "d: -1 59 -36465 146462 0N";

// extract_mm_fn gives the month of a date but the minute of a t: 45296789 ms are 12:34:56.789,
// hence 34.
struct {
    ref (*fn)(tal_t*);
    const char *x, *result;
} cases[] = {
    {extract_yyyy_fn, days, "j: 1999 2000 1900 2400 0N"},
    {extract_mm_fn, days, "j: 12 2 3 12 0N"},
    {extract_dd_fn, days, "j: 31 29 1 31 0N"},
    {extract_dow_fn, "d: 0 -1 2", "j: 6 5 1"},
    {extract_doy_fn, days, "j: 365 60 60 366 0N"},
    {extract_hh_fn, "p: -1 0N", "j: 23 0N"}, // a nanosecond before 2000
    {extract_minute_fn, "p -1", "j 59"},
    {extract_ss_fn, "p: -1 999", "j: 59 0"},
    {extract_dd_fn, "p -1", "j 31"},
    {extract_mm_fn, "t 45296789", "j 34"},
    {extract_yyyy_fn, "t: -1 1", "j: 1999 2000"},
    {extract_hh_fn, "j 1", "'type"},
    {date_clock_fn, "p: -1 0N", "d: -1 0N"},
    {date_clock_fn, "t -1", "d -1"},
    {time_clock_fn, "p: -1 0N", "t: 86399999 0N"},
};

TEST(temporal, fields) {
    for (auto& c : cases) {
        ref x = value(c.x), result = c.fn(x);
        EXPECT_EQ(text_of(result), c.result) << c.x;
    }
}

} // namespace
