// What `\` commands and the command line have set, for those who go by it, and the time zone that follows from it.
#pragma once

#include <cstdint>
#include <string>

struct q_settings {
    int64_t http_lines, http_columns; // \C
    int64_t error_trap;               // \e: what happens when a request fails: 0 nothing, 1 the debugger, 2 a trace
    int64_t collect;                  // \g: memory is given back behind every statement
    int64_t utc_offset;               // \o: in hours up to 23, else in minutes
    int64_t seed;                     // \S
    int64_t timeout;                  // \T
    int64_t week_offset;              // \W: the first day of a week; 0 is Saturday
    bool quiet;                       // -q
};
inline constexpr int64_t q_system_offset = INT32_MIN; // the system's time zone holds
extern q_settings q_setting;

int64_t q_now_ns(bool local);             // since 2000
int64_t q_utc_offset_at(int64_t seconds); // of a moment in UTC, from 2000; in seconds

std::string q_prompt(); // "q)", with the namespace of \d; empty in quiet mode
