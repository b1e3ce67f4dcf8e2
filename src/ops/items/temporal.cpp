#include "ops/items/temporal.h"

#include <ctime>
#include <string_view>

#include "ops/rows/fill.h"
#include "runtime/calendar.h"
#include "vec/sym.h"

namespace {

// All of them work on nanoseconds since 2000; a time of day is a moment of the first day.
struct moments {
    int8_t type; // 0 for what is no date, time or timestamp
    int64_t unit;
};
moments moments_of(const tal_t* x) {
    switch (std::abs(x->type)) {
    case TAL_TIMESTAMP: return {TAL_TIMESTAMP, 1};
    case TAL_DATE: return {TAL_DATE, day_ns};
    case TAL_TIME: return {TAL_TIME, 1'000'000};
    default: return {0, 0};
    }
}

// A date far away has no nanoseconds that fit 64 bits: day and time are kept apart.
day_time split(int64_t count, int64_t unit) {
    if (unit == day_ns) return {count, 0};
    int64_t units_a_day = day_ns / unit;
    return {floor_div(count, units_a_day), floor_mod(count, units_a_day) * unit};
}

// f(day_time) answers an item of the result.
template <int8_t Result, class F>
ref map_moments(const tal_t* x, F&& f) {
    using T = type_row<Result>;
    using item = typename T::item;
    moments m = moments_of(x);
    auto one = [&](int64_t count, bool null) { return null ? T::null() : item(f(split(count, m.unit))); };
    if (tal_is_atom(x)) return make_atom<T>(one(m.type == TAL_TIMESTAMP ? x->i64 : x->i32, tal_atom_is_null(x)));
    return make_items(Result, x->len, [&](char* out, int64_t start, int64_t end) {
        item* r = reinterpret_cast<item*>(out);
        bool nulls = false;
        auto run = [&]<class Count>(const Count* counts) {
            for (int64_t i = start; i < end; ++i) {
                bool null = counts[i] == std::numeric_limits<Count>::min();
                r[i] = one(counts[i], null);
                nulls |= null;
            }
        };
        if (m.type == TAL_TIMESTAMP) run(tal_data<int64_t>(x));
        else run(tal_data<int32_t>(x));
        return nulls;
    });
}

int64_t field_of(day_time at, int field) {
    switch (field) {
    case field_hour: return at.ns / ns_per_hour;
    case field_minute: return at.ns / ns_per_minute % 60;
    case field_second: return at.ns / ns_per_second % 60;
    case field_weekday: return floor_mod(at.day + 5, 7) + 1;
    case field_microseconds: return at.day * (day_ns / 1000) + at.ns / 1000;
    }
    civil_date date = civil_from_days(at.day);
    switch (field) {
    case field_year: return date.year;
    case field_month: return date.month;
    case field_day: return date.day;
    case field_yearday: return at.day - days_from_civil(date.year, 1, 1) + 1;
    default: return 0;
    }
}

template <size_t N>
int place_of(int64_t sym, const std::string_view (&names)[N]) {
    std::string_view text = tal_sym_text(sym);
    for (size_t i = 0; i < N; ++i) {
        if (text == names[i] && !text.empty()) return int(i);
    }
    return -1;
}

} // namespace

ref tal_temporal_extract(tal_t* x, int field) {
    if (tal_is_error(x)) return share(x);
    if (!moments_of(x).type)
        return tal_error("type", "extract: expected date/time/timestamp, got %s", tal_type_name(x->type));
    return map_moments<TAL_I64>(x, [=](day_time at) { return field_of(at, field); });
}

int64_t temporal_floor(int64_t ns, int unit) {
    if (unit == unit_year || unit == unit_month) {
        int64_t month = month_from_days(floor_div(ns, day_ns));
        return days_from_month(unit == unit_year ? floor_div(month, 12) * 12 : month) * day_ns;
    }
    int64_t size = unit == unit_day      ? day_ns
                   : unit == unit_hour   ? ns_per_hour
                   : unit == unit_minute ? ns_per_minute
                                         : ns_per_second;
    return floor_div(ns, size) * size;
}

ref tal_temporal_truncate(tal_t* x, int unit) {
    if (tal_is_error(x)) return share(x);
    if (!moments_of(x).type)
        return tal_error("type", "truncate: expected date/time/timestamp, got %s", tal_type_name(x->type));
    int64_t size = unit == unit_day ? day_ns : ns_per_second;
    return map_moments<TAL_TIMESTAMP>(x, [=](day_time at) { return at.day * day_ns + at.ns / size * size; });
}

int tal_temporal_field_from_sym(int64_t sym) {
    return place_of(sym, {"yyyy", "mm", "dd", "hh", "minute", "ss", "dow", "doy"});
}
int tal_temporal_trunc_from_sym(int64_t sym) { return place_of(sym, {"year", "month", "date", "hour", "", "time"}); }

ref (*tal_temporal_accessor(int64_t sym))(tal_t*) {
    static constexpr ref (*words[])(tal_t*) = {tal_extract_yyyy_fn, tal_extract_mm_fn,     tal_extract_dd_fn,
                                               tal_extract_hh_fn,   tal_extract_minute_fn, tal_extract_ss_fn,
                                               tal_extract_dow_fn,  tal_extract_doy_fn};
    int field = tal_temporal_field_from_sym(sym);
    if (field >= 0) return words[field];
    std::string_view text = tal_sym_text(sym);
    return text == "date" ? tal_date_clock_fn : text == "time" ? tal_time_clock_fn : nullptr;
}

ref tal_extract_yyyy_fn(tal_t* x) { return tal_temporal_extract(x, field_year); }
ref tal_extract_mm_fn(tal_t* x) {
    return tal_temporal_extract(x, std::abs(x->type) == TAL_TIME ? field_minute : field_month);
}
ref tal_extract_dd_fn(tal_t* x) { return tal_temporal_extract(x, field_day); }
ref tal_extract_hh_fn(tal_t* x) { return tal_temporal_extract(x, field_hour); }
ref tal_extract_minute_fn(tal_t* x) { return tal_temporal_extract(x, field_minute); }
ref tal_extract_ss_fn(tal_t* x) { return tal_temporal_extract(x, field_second); }
ref tal_extract_dow_fn(tal_t* x) { return tal_temporal_extract(x, field_weekday); }
ref tal_extract_doy_fn(tal_t* x) { return tal_temporal_extract(x, field_yearday); }

// ---- clocks -----------------------------------------------------------------------------------------------

namespace {

// Now, in whole seconds.
day_time clock_now(tal_t* zone) {
    bool utc = zone && zone->type == -TAL_SYM && tal_sym_text(zone->i64) == "global";
    time_t now = time(nullptr);
    tm parts = {};
    if (utc) gmtime_r(&now, &parts);
    else localtime_r(&now, &parts);
    return {days_from_civil(parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday),
            ((parts.tm_hour * 60 + parts.tm_min) * 60 + parts.tm_sec) * ns_per_second};
}

} // namespace

ref tal_date_clock_fn(tal_t* x) {
    if (x && moments_of(x).type) return map_moments<TAL_DATE>(x, [](day_time at) { return at.day; });
    return tal_date(clock_now(x).day);
}
ref tal_time_clock_fn(tal_t* x) {
    if (x && moments_of(x).type) return map_moments<TAL_TIME>(x, [](day_time at) { return at.ns / 1'000'000; });
    return tal_time(clock_now(x).ns / 1'000'000);
}
ref tal_timestamp_clock_fn(tal_t*) {
    return tal_timestamp((int64_t(time(nullptr)) - 946'684'800) * ns_per_second); // one moment in every zone
}
