// A cast is a route: loops chosen once for the two types, one to change the type of the items, one their unit, one to
// bring them into the type that was asked for. A thousand items at a time go the whole way, so that what lies between
// two loops stays in the first cache.
#include "ops/items/cast.h"

#include <cstring>
#include <limits>

#include "ops/items/kernels.h"
#include "ops/items/lane_cast.h"
#include "ops/items/temporal.h"
#include "ops/rows/fill.h"
#include "runtime/calendar.h"

namespace {

using namespace result_type_detail;

constexpr int64_t block_items = 1024;

using longs = type_row<TAL_I64>;

int64_t month_of_day(int64_t day) { return longs::is_null(day) ? day : month_from_days(day); }
int64_t timestamp_of(double datetime) { return datetime != datetime ? longs::null() : datetime_to_timestamp(datetime); }
double datetime_of(int64_t timestamp) {
    return longs::is_null(timestamp) ? type_row<TAL_F64>::null() : double(timestamp) / double(ns_per_day);
}

// A day is 2^16 times an odd number of nanoseconds. Without those 16 bits the rest fits a float exactly,
// and floats are divided many at a time.
int32_t date_of(int64_t timestamp) {
    constexpr double odd_part = double(ns_per_day >> 16);
    const int32_t day = int32_t(std::floor(double(timestamp >> 16) / odd_part));
    return longs::is_null(timestamp) ? type_row<TAL_DATE>::null() : day;
}

// Times with 32 bits: what lies beyond is an infinity.
int32_t narrow_time(int64_t x) {
    using T = type_row<TAL_TIME>;
    constexpr int64_t most = T::infinity();
    return longs::is_null(x) ? T::null() : int32_t(x > most ? most : x < -most ? -most : x);
}

// What happens to a block on its way: changes of type, and products, quotients and remainders of longs.
class route {
    struct step {
        convert_fn convert;
        span_fn compute;
        int64_t factor;
    };
    step steps[6];
    int count = 0;

public:
    bool refused = false;
    convert_fn correct = nullptr; // looks at the block as it was, last of all

    bool is_open() const { return count > 0; }
    void convert(convert_fn fn) {
        if (fn) steps[count++] = {fn, nullptr, 0};
    }
    void change_unit(int64_t from, int64_t to) {
        if (from > to) steps[count++] = {nullptr, finer_unit(TAL_I64), from / to};
        if (from < to) steps[count++] = {nullptr, divide_loop(tal_op::idiv, TAL_I64, atom_right, true), to / from};
    }
    void run(void* out, const void* in, int64_t n, uint32_t width) const {
        if (count == 0) {
            memcpy(out, in, n * width);
            return;
        }
        int64_t block[block_items];
        const void* items = in;
        for (int i = 0; i < count; ++i) {
            void* to = i + 1 == count ? out : block;
            if (steps[i].convert) steps[i].convert(to, in, n);
            else steps[i].compute(to, in, &steps[i].factor, n);
            in = block;
        }
        if (correct) correct(out, items, n);
    }
};

// Between dates and times; the counts are longs on the way.
void route_times(route& r, kind from, kind to, cast_rule rule) {
    int8_t in = lane_of(from.code), out = lane_of(to.code);
    const bool saturates = rule == cast_rule::nearest;
    auto narrow = [&] {
        r.convert(saturates && out == TAL_I32 ? loop_of<narrow_time> : lane_cast(out, TAL_I64, false));
    };
    if (saturates) r.correct = keep_infinities(out, in);
    bool clock = from.is(TAL_TIMESTAMP) || from.is(TAL_DATETIME);
    bool count_passes = (from.is(TAL_TIME) && (to.is(TAL_DATE) || (to.is(TAL_TIMESTAMP) && rule == cast_rule::cut))) ||
                        (from.is(TAL_DATE) && to.is(TAL_TIME));
    if (count_passes) {
        r.convert(lane_cast(out, in, false));
    } else if (clock && to.duration()) {
        r.convert(clock_time(in, unit_of(to.code)));
    } else if (from.duration() && (to.duration() || (from.is(TAL_TIME) && to.is(TAL_TIMESTAMP)))) {
        r.convert(lane_cast(TAL_I64, in, false));
        r.change_unit(unit_of(from.code), unit_of(to.code));
        narrow();
    } else if (from.instant() && to.is(TAL_DATETIME)) {
        if (from.is(TAL_MONTH)) r.convert(months_to_days(TAL_F64));
        else if (from.is(TAL_TIMESTAMP)) r.convert(loop_of<datetime_of>);
        else r.convert(lane_cast(TAL_F64, in, false));
    } else if (from.instant() && to.instant()) {
        if (from.is(TAL_TIMESTAMP) && !to.is(TAL_TIMESTAMP)) r.convert(loop_of<date_of>);
        if (to.is(TAL_MONTH) && !from.is(TAL_DATETIME)) r.convert(months_of_dates);
        if (r.is_open()) return;
        if (from.is(TAL_MONTH)) r.convert(months_to_days(TAL_I64));
        else if (from.is(TAL_DATETIME)) r.convert(loop_of<timestamp_of>);
        else r.convert(lane_cast(TAL_I64, in, false));
        r.change_unit(clock ? 1 : ns_per_day, to.is(TAL_TIMESTAMP) ? 1 : ns_per_day);
        if (to.is(TAL_MONTH)) r.convert(loop_of<month_of_day>);
        narrow();
    } else {
        r.refused = true;
    }
}

} // namespace

ref cast_items(int8_t type, const tal_t* x, cast_rule rule) {
    int8_t own = int8_t(std::abs(x->type));
    if (own == type && (tal_is_vector(x) || tal_is_atom(x))) return share(const_cast<tal_t*>(x));
    kind from{tal_type_t(own)}, to{tal_type_t(type)};
    if (!(tal_is_vector(x) || tal_is_atom(x)) || !from.computes() || !to.computes()) {
        return tal_error("type", "as: cannot cast %s to %s", tal_type_name(x->type), tal_type_name(-type));
    }
    route way;
    operand source = operand::of(x);
    auto byte_for_char = [](int8_t lane) { return lane == TAL_CHARV ? int8_t(TAL_U8) : lane; };
    int8_t in = byte_for_char(source.lane), out = byte_for_char(lane_of(type));
    if (from.temporal() && to.temporal()) {
        route_times(way, from, to, rule);
        if (way.refused)
            return tal_error("type", "as: cannot cast %s to %s", tal_type_name(x->type), tal_type_name(-type));
    } else {
        // A date or time from a float is cut, but for timestamps.
        bool nearest = rule == cast_rule::nearest && (!to.temporal() || to.is(TAL_TIMESTAMP) || from.whole());
        way.convert(lane_cast(type == TAL_B8 ? int8_t(TAL_B8) : out, in, nearest));
    }
    uint32_t in_width = tal_type_sizes[in], out_width = tal_type_sizes[out];
    if (source.atom) {
        uint64_t item = 0;
        way.run(&item, source.atom, 1, in_width);
        return atom_of_item(type, &item);
    }
    const char* items = tal_data<char>(x);
    return make_items(type, x->len, [&](char* r, int64_t start, int64_t end) {
        bool nulls = false;
        for (int64_t i = start; i < end; i += block_items) {
            int64_t n = end - i < block_items ? end - i : block_items;
            way.run(r + i * out_width, items + i * in_width, n, in_width);
            nulls = nulls || (out != TAL_U8 && lane_has_null(out, r + i * out_width, n));
        }
        return nulls;
    });
}
