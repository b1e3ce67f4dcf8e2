// Items of one lane as those of another, a block at a time.
#include "ops/items/floor_by.h"
#include "ops/items/lanes.h"
#include "runtime/calendar.h"

namespace {

template <class T>
typename T::item first_day(int32_t month) {
    // The null is looked for in the month's own row, before days are counted from it.
    return type_row<TAL_MONTH>::is_null(month) ? T::null() : typename T::item(days_from_month(month));
}

// Nanoseconds of a day reach 86,400,000,000,000 and need a long; in the coarser units the count
// fits an int.
template <class A, int64_t Unit>
auto time_of_day(typename A::item x) {
    using T = type_row<Unit == 1 ? TAL_I64 : TAL_I32>;
    if constexpr (A::is_float) {
        return A::is_null(x) ? T::null() : typename T::item(datetime_split(x).ns / Unit);
    } else {
        // At 90,061 seconds, in nanoseconds, the rest of the day is 3,661 seconds, which makes 61
        // in minutes. A null goes through the same steps and is replaced at the end.
        constexpr floor_by day(ns_per_day), unit(Unit);
        const int64_t ns = day.rest(x);
        const auto made = typename T::item(Unit == 1 ? ns : unit(ns));
        return A::is_null(x) ? T::null() : made;
    }
}

// Turns the unit into a template argument, so that each loop divides by a constant. Whatever is
// not listed is taken as milliseconds, so a new unit needs its own case.
template <class A>
convert_fn time_in(int64_t unit) {
    switch (unit) {
    case 1: return loop_of<time_of_day<A, 1>>;
    case ns_per_minute: return loop_of<time_of_day<A, ns_per_minute>>;
    case ns_per_second: return loop_of<time_of_day<A, ns_per_second>>;
    default: return loop_of<time_of_day<A, 1'000'000>>;
    }
}

// Runs after convert and scale have filled `out`, so `in` must still hold the items as they were
// first read. The first pass only looks; without an infinity nothing is written.
template <class T, class A>
FOR_EACH_PROCESSOR void restore_infinities(void* out, const void* in, int64_t n) {
    constexpr auto most = A::infinity();
    auto* r = static_cast<typename T::item*>(out);
    auto* x = static_cast<const typename A::item*>(in);
    lane_mask<A> some = 0;
    for (int64_t i = 0; i < n; ++i) some |= lane_mask<A>(x[i] == most) | lane_mask<A>(x[i] == -most);
    if (!some) return;
    for (int64_t i = 0; i < n; ++i) {
        if (x[i] == most || x[i] == -most) r[i] = x[i] == most ? T::infinity() : -T::infinity();
    }
}

template <class T>
FOR_EACH_PROCESSOR bool multiply_times(void* out, const void* in, const void* factor, int64_t n) {
    using item = typename T::item;
    auto* r = static_cast<item*>(out);
    auto* x = static_cast<const item*>(in);
    const item by = *static_cast<const item*>(factor);
    if constexpr (T::is_float) {
        for (int64_t i = 0; i < n; ++i) r[i] = x[i] * by;
    } else {
        // The greatest item whose product does not pass the infinity. The factor divides here, so
        // it must not be zero: prepare takes it as own / unit, which needs the unit to be the
        // finer one.
        const item most = T::infinity() / by;
        for (int64_t i = 0; i < n; ++i) {
            // Multiplied for every item, even where the product is then dropped; unsigned, because
            // a signed overflow would be undefined.
            const item product = item(std::make_unsigned_t<item>(x[i]) * std::make_unsigned_t<item>(by));
            // The null has to be tested first: as the smallest integer it is also below -most and
            // would become an infinity.
            r[i] = T::is_null(x[i]) ? T::null() : x[i] > most ? T::infinity() : x[i] < -most ? -T::infinity() : product;
        }
    }
    // Says nothing about nulls, which pass through; load ignores the answer.
    return false;
}

} // namespace

// beside_longs recognizes a column of longs by comparing its convert with the pointer from here,
// so a pair of lanes must keep giving the same loop.
convert_fn lane_convert(int8_t to, int8_t from) {
    if (to == from) return nullptr;
    return with_lane(to, [&]<class T>(type_tag<T>) {
        return with_lane(from, [&]<class A>(type_tag<A>) -> convert_fn { return loop_of<lane_item<T, A>>; });
    });
}

// The result counts days, which is why prepare goes on with ns_per_day as the unit. Any lane but
// I32 and F64 is written as longs.
convert_fn months_to_days(int8_t to) {
    if (to == TAL_I32) return loop_of<first_day<type_row<TAL_I32>>>;
    return to == TAL_F64 ? loop_of<first_day<type_row<TAL_F64>>> : loop_of<first_day<type_row<TAL_I64>>>;
}

// The unit alone decides the width of what is written, so the caller's lane must be I64 for unit 1
// and I32 otherwise.
convert_fn clock_time(int8_t from, int64_t unit) {
    return from == TAL_F64 ? time_in<type_row<TAL_F64>>(unit) : time_in<type_row<TAL_I64>>(unit);
}

convert_fn keep_infinities(int8_t to, int8_t from) {
    // Dates and times lie in three lanes.
    auto with_times = [](int8_t lane, auto f) {
        if (lane == TAL_F64) return f(type_tag<type_row<TAL_F64>>{});
        return lane == TAL_I64 ? f(type_tag<type_row<TAL_I64>>{}) : f(type_tag<type_row<TAL_I32>>{});
    };
    return with_times(to, [&]<class T>(type_tag<T>) {
        return with_times(from, [&]<class A>(type_tag<A>) -> convert_fn { return restore_infinities<T, A>; });
    });
}

span_fn finer_unit(int8_t lane) {
    if (lane == TAL_F64) return multiply_times<type_row<TAL_F64>>;
    return lane == TAL_I64 ? multiply_times<type_row<TAL_I64>> : multiply_times<type_row<TAL_I32>>;
}

namespace {

template <class T>
FOR_EACH_PROCESSOR bool holds_null(const typename T::item* x, int64_t n) {
    lane_mask<T> found = 0;
    for (int64_t i = 0; i < n; ++i) found |= lane_mask<T>(T::is_null(x[i]));
    return found != 0;
}

} // namespace

// binary_kernel::run asks this after finish, of the converted items, since leaving the lane can
// itself make nulls.
bool lane_has_null(int8_t lane, const void* items, int64_t n) {
    return with_lane(
        lane, [&]<class T>(type_tag<T>) { return holds_null<T>(static_cast<const typename T::item*>(items), n); });
}
