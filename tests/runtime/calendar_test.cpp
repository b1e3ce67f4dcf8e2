/*
 * Checks the conversions between a count of days from the start of 2000 and a date, in both
 * directions, and those of months and of datetimes held as floats. One test compares neighbouring
 * days over a long range, and another pins fixed dates, since neighbours alone would not notice a
 * shifted calendar.
 */
#include "runtime/calendar.h"

#include <gtest/gtest.h>

// Every day that a date can hold is met once, in order, by counting through the calendar.
TEST(calendar, each_day_follows_the_one_before) {
    civil_date date = civil_from_days(-800'000);
    for (int64_t day = -800'000; day < 3'000'000; ++day) {
        ASSERT_EQ(civil_from_days(day), date) << day;
        ASSERT_EQ(days_from_civil(date.year, date.month, date.day), day);
        // The length is looked up before the month moves on, so February is measured in its own
        // year.
        if (++date.day > days_in_month(date.year, date.month)) {
            date.day = 1;
            if (++date.month > 12) ++date.year, date.month = 1;
        }
    }
}

// January has 31 days, so 59 is 31 + 28, the leap day of 2000.
TEST(calendar, known_days) {
    struct {
        int64_t day;
        civil_date date;
    } cases[] = {{0, {2000, 1, 1}},
                 {-1, {1999, 12, 31}},
                 {59, {2000, 2, 29}},
                 {60, {2000, 3, 1}},
                 {8826, {2024, 3, 1}},
                 {-730'119, {1, 1, 1}},
                 {-36'465, {1900, 3, 1}},
                 {INT32_MAX, {5'881'610, 7, 11}},
                 {INT32_MIN, {-5'877'611, 6, 22}}};
    for (auto& c : cases) {
        EXPECT_EQ(civil_from_days(c.day), c.date) << c.day;
        EXPECT_EQ(days_from_civil(c.date.year, c.date.month, c.date.day), c.day);
    }
    // Month -1 is December 1999, which begins 31 days before day 0 and contains day -1.
    EXPECT_EQ(days_from_month(-1), -31);
    EXPECT_EQ(month_from_days(-1), -1);
    EXPECT_FALSE(is_civil(2023, 2, 29) || is_civil(2024, 13, 1) || is_civil(2024, 4, 31));
}

// A float of days cannot hold 10:11:12.345 exactly; the millisecond that was written comes back.
TEST(calendar, datetimes_keep_their_millisecond) {
    for (int64_t day : {-36'524, -1, 0, 8'826, 73'000}) {
        for (int64_t ms = 0; ms < 86'400'000; ms += 9'973) {
            day_time at = datetime_split(double(day) + double(ms) / 86'400'000);
            ASSERT_EQ(at.day, day);
            ASSERT_EQ(at.ns, ms * 1'000'000);
        }
    }
    // Times out of range stop at the largest value, and below at its negative, not at INT64_MIN.
    EXPECT_EQ(datetime_to_timestamp(1e300), INT64_MAX);
    EXPECT_EQ(datetime_to_timestamp(-INFINITY), -INT64_MAX);
    EXPECT_EQ(datetime_split(200'000.5).day, 200'000);
}
