// From text to dates, clocks and whole atoms of a given type: what `"D"$"2020.01.02"` does, and
// what the reader of typed columns and the scanner of literals build on.
//
// Days count from 2000.01.01, months from 2000.01; timestamps and timespans are nanoseconds, times
// milliseconds. Every parser takes the whole text and answers false when it is not of its form.
#pragma once

#include <string_view>

#include "mem/error.h"
#include "runtime/calendar.h"

// An atom of the type: a typed null for text that is not of its form, 'nyi for a type without texts.
ref q_tok(int8_t type, std::string_view text);
// The same as an item of a vector, without making a value: TAL_ERR_NYI for a type without texts.
tal_err_t q_tok_item(int8_t type, std::string_view text, void* item);

bool q_tok_i64(std::string_view text, int64_t* out); // decimal, with an optional sign
bool q_tok_f64(std::string_view text, double* out);
bool q_tok_day(std::string_view text, int64_t* days); // a date that exists
bool q_tok_month(std::string_view text, int64_t* months);
bool q_tok_clock(std::string_view text, int64_t* seconds, int64_t* ns);
bool q_tok_timespan_ns(std::string_view text, int64_t* ns);
bool q_tok_ts(std::string_view text, int64_t* ns);
constexpr bool q_tok_is_date_separator(char c) { return c == '-' || c == '.' || c == '/'; }
constexpr bool q_tok_is_before_clock(char c) { return c == ' ' || c == '-' || c == 'D' || c == 'T'; } // behind a date
// Takes a time's distance from UTC off the front of a text: Z, +hh, +hhmm or +hh:mm.
bool q_tok_zone(std::string_view* text, int64_t* seconds);
// The same where it stands behind the clock of `2026-03-01T22:00+02:00`, or nothing does.
bool q_tok_cut_zone(std::string_view* text, int64_t* seconds);

// 0 reads 01/02/2020 as January the 2nd, 1 as February the 1st.
int q_tok_date_order_set(int order);
int q_tok_date_order();

// A clock as it stands in text: hours, `:mm`, `:ss`, then a fraction behind a point or a third colon.
struct q_tok_clock_parts {
    int64_t seconds = 0, ns = 0;
    int parts = 0; // 1 hours, 2 minutes too, 3 seconds too
    int hour_digits = 0, fraction_digits = 0;
    bool point = false;       // the fraction stands behind a decimal point
    bool colon_point = false; // ... behind a third colon
    bool valid = true;        // no group above 59, the hours fit 64 bits
};
size_t tok_clock_scan(std::string_view text, size_t at, q_tok_clock_parts* out); // answers where it ended
