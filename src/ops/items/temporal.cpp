#include "ops/items/temporal.h"

#include <algorithm>
#include <ctime>

#include "vec/sym.h"

namespace {

ref extract(tal_t* x, time_part part) {
    if (tal_is_error(x)) return share(x);
    if (!has_moments(x->type))
        return tal_error("type", "extract: expected date/time/timestamp, got %s", tal_type_name(x->type));
    return map_moments<TAL_I64>(x, [=](day_time at) { return part_of(at, part); });
}

} // namespace

ref truncate_fn(tal_t* x, tal_t* unit) {
    if (!has_moments(x->type))
        return tal_error("type", "truncate: expected date/time/timestamp, got %s", tal_type_name(x->type));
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
        return timestamp_or_infinity(days_from_month(floor_div(month_from_days(at.day), months) * months), 0);
    });
}

ref extract_yyyy_fn(tal_t* x) { return extract(x, time_part::year); }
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
    bool utc = zone && zone->type == -TAL_SYM && tal_sym_text(zone->i64) == "global";
    time_t now = time(nullptr);
    tm parts = {};
    if (utc) gmtime_r(&now, &parts);
    else localtime_r(&now, &parts);
    return {days_from_civil(parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday),
            ((parts.tm_hour * 60 + parts.tm_min) * 60 + parts.tm_sec) * ns_per_second};
}

} // namespace

ref date_clock_fn(tal_t* x) {
    if (x && has_moments(x->type)) return map_moments<TAL_DATE>(x, [](day_time at) { return at.day; });
    return tal_date(clock_now(x).day);
}
ref time_clock_fn(tal_t* x) {
    if (x && has_moments(x->type)) return map_moments<TAL_TIME>(x, [](day_time at) { return at.ns / 1'000'000; });
    return tal_time(clock_now(x).ns / 1'000'000);
}
ref timestamp_clock_fn(tal_t*) {
    return tal_timestamp((int64_t(time(nullptr)) - epoch_2000) * ns_per_second); // one moment in every zone
}
