#include "ops/items/temporal.h"

#include <gtest/gtest.h>

#include "ops/notation.h"

namespace {

// 1999.12.31, 2000.02.29, 1900.03.01, 2400.12.31 and no day
constexpr const char* days = "d: -1 59 -36465 146462 0N";

struct {
    ref (*fn)(tal_t*);
    const char *x, *result;
} cases[] = {
    {tal_extract_yyyy_fn, days, "j: 1999 2000 1900 2400 0N"},
    {tal_extract_mm_fn, days, "j: 12 2 3 12 0N"},
    {tal_extract_dd_fn, days, "j: 31 29 1 31 0N"},
    {tal_extract_dow_fn, "d: 0 -1 2", "j: 6 5 1"},
    {tal_extract_doy_fn, days, "j: 365 60 60 366 0N"},
    {tal_extract_hh_fn, "p: -1 0N", "j: 23 0N"}, // a nanosecond before 2000
    {tal_extract_minute_fn, "p -1", "j 59"},
    {tal_extract_ss_fn, "p: -1 999", "j: 59 0"},
    {tal_extract_dd_fn, "p -1", "j 31"},
    {tal_extract_mm_fn, "t 45296789", "j 34"},
    {tal_extract_yyyy_fn, "t: -1 1", "j: 1999 2000"},
    {tal_extract_hh_fn, "j 1", "'type"},
    {tal_date_clock_fn, "p: -1 0N", "d: -1 0N"},
    {tal_date_clock_fn, "t -1", "d -1"},
    {tal_time_clock_fn, "p: -1 0N", "t: 86399999 0N"},
};

TEST(temporal, fields) {
    for (auto& c : cases) {
        ref x = value(c.x), result = c.fn(x);
        EXPECT_EQ(text_of(result), c.result) << c.x;
    }
}

TEST(temporal, truncation) {
    constexpr int64_t moment = 850'225'530'123'456'789; // 2026.12.10D13:45:30.123456789
    ref x = tal_timestamp(moment), day = tal_temporal_truncate(x, unit_day),
        second = tal_temporal_truncate(x, unit_hour);
    EXPECT_EQ(day->i64, moment - moment % 86'400'000'000'000);
    EXPECT_EQ(second->i64, moment - 123'456'789);
    ref before = value("p: -1 0N"), floor = tal_temporal_truncate(before, unit_second);
    EXPECT_EQ(text_of(floor), "p: -1000000000 0N");
    EXPECT_EQ(temporal_floor(moment, unit_month), temporal_floor(day->i64, unit_month));
    EXPECT_EQ(temporal_floor(-1, unit_year), -365 * 86'400'000'000'000);
}

TEST(temporal, names) {
    ASSERT_EQ(tal_sym_init(), TAL_OK);
    auto field = [](const char* name) { return tal_temporal_field_from_sym(tal_sym_intern(name)); };
    auto unit = [](const char* name) { return tal_temporal_trunc_from_sym(tal_sym_intern(name)); };
    EXPECT_EQ(field("doy"), field_yearday);
    EXPECT_EQ(field("MM"), -1);
    EXPECT_EQ(unit("time"), unit_second);
    EXPECT_EQ(unit("minute"), -1);
    EXPECT_EQ(unit(""), -1);
    EXPECT_EQ(tal_temporal_accessor(tal_sym_intern("hh")), tal_extract_hh_fn);
}

} // namespace
