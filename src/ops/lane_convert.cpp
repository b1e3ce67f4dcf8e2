// Items of one lane as those of another, a block at a time.
#include "ops/lanes.h"
#include "runtime/calendar.h"

namespace {

template <class T, class A>
void convert(void* out, const void* in, int64_t n) {
    auto* r = static_cast<typename T::item*>(out);
    auto* x = static_cast<const typename A::item*>(in);
    INDEPENDENT_ITEMS
    for (int64_t i = 0; i < n; ++i) r[i] = lane_item<T, A>(x[i]);
}

template <class T>
void first_days(void* out, const void* in, int64_t n) {
    using month = type_row<TAL_MONTH>;
    auto* r = static_cast<typename T::item*>(out);
    auto* m = static_cast<const int32_t*>(in);
    // The null test comes before the conversion, so a null month becomes the null of the target
    // lane and not a day count worked out from the null's own number.
    for (int64_t i = 0; i < n; ++i) r[i] = month::is_null(m[i]) ? T::null() : typename T::item(days_from_month(m[i]));
}

}

convert_fn lane_convert(int8_t to, int8_t from) {
    // Equal lanes give a null pointer, not a copying function, so callers have to test the result
    // before they call it.
    if (to == from) return nullptr;
    return with_lane(to, [&]<class T>(type_tag<T>) {
        return with_lane(from, [&]<class A>(type_tag<A>) -> convert_fn { return convert<T, A>; });
    });
}

convert_fn months_to_days(int8_t to) {
    if (to == TAL_I32) return first_days<type_row<TAL_I32>>;
    // Every target other than TAL_I32 and TAL_F64 is written with the items of TAL_I64, so the
    // output must have room for those.
    return to == TAL_F64 ? first_days<type_row<TAL_F64>> : first_days<type_row<TAL_I64>>;
}

bool lane_has_null(int8_t lane, const void* items, int64_t n) {
    return with_lane(lane, [&]<class T>(type_tag<T>) {
        auto* x = static_cast<const typename T::item*>(items);
        lane_mask<T> found = 0;
        // The masks are gathered without leaving early, so all n items are read; an empty block
        // has no null.
        for (int64_t i = 0; i < n; ++i) found |= T::is_null(x[i]) ? ~lane_mask<T>{} : 0;
        return found != 0;
    });
}
