// The table of DuckDB's types. A row names the function that reads such values, a few thousand at a time: it converts
// all items in one loop, whatever lies in NULL rows, and looks at single ones only where that loop found something odd.
// What a q column cannot say, a companion beside it does: that a null is a value, the upper half of a wide number.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "ops/items/lanes.h"
#include "qlang/io/duckdb/read_columns.h"
#include "qlang/values/error_kinds.h"
#include "qlang/values/from_text.h"
#include "runtime/calendar.h"
#include "runtime/numbers.h"
#include "vec/sym.h"

namespace {

// DuckDB counts days from 1970 and q from 2000, so conversions take these 10957 days off.
constexpr int32_t epoch_days = days_1970_to_2000;
constexpr int64_t epoch_ns = epoch_days * ns_per_day;

// Laid out as DuckDB's own strings. A short text runs on from `inlined` into `more`; of a longer
// one `inlined` has the first four bytes and `text` points to the whole.
struct duck_string { // a text of up to 12 bytes lies in it
    uint32_t size;
    char inlined[4];
    union {
        char more[8];
        const char* text;
    };
    operator std::string_view() const { return {size <= 12 ? inlined : text, size}; }
};
static_assert(sizeof(duck_string) == 16);

// Both sides keep a short text in the same way, but for what may lie behind it.
tal_str_t short_text(const duck_string& from) {
    constexpr uint64_t ones = ~uint64_t(0);
    // Sixteen bytes of ones, then sixteen of zeros; a load that begins further in gets fewer ones.
    // With a limit of 12 and a size of 5 it begins at byte 7 and has 9 ones, for 4 bytes of size
    // and 5 of text, and clears the rest. A size above the limit would load from in front of the
    // array.
    alignas(8) constexpr static uint64_t ones_and_zeros[4] = {ones, ones};
    uint64_t text[2], counts[2];
    std::memcpy(text, &from, sizeof text);
    std::memcpy(counts, reinterpret_cast<const char*>(ones_and_zeros) + tal_str_inline_max - from.size, sizeof counts);
    return std::bit_cast<tal_str_t>(std::array{text[0] & counts[0], text[1] & counts[1]});
}

// Whether any of them needs more than that.
template <class Q, class From, class F, class Odd>
FOR_EACH_PROCESSOR bool convert(typename Q::item* to, const From* from, int64_t n, F value, Odd is_odd) {
    // Gathers the odd bits without a branch, so that several items can go at once. NULL rows are
    // converted too: `value` must bear whatever bits lie there, and a true result may come from
    // such a row alone.
    lane_mask<Q> odd = 0;
    INDEPENDENT_ITEMS
    for (int64_t i = 0; i < n; ++i) {
        const typename Q::item item = value(from[i]);
        to[i] = item;
        odd |= lane_mask<Q>(is_odd(from[i], item));
    }
    return odd;
}

template <class T>
T digits_of(T x) {
    return x;
}
__int128 digits_of(duck_int128 x) { return __int128(x.high) << 64 | x.low; }

// The nearest float to x, which has `scale` digits behind its point.
double decimal_value(__int128 x, int64_t scale) {
    std::string digits;
    // The magnitude is taken unsigned, as the least 128-bit number has no positive counterpart.
    // Digits come lowest first and the sign last, then all is reversed: -1234 at scale 2 is
    // gathered as 4321-, parsed as -1234e-2 and gives -12.34.
    unsigned __int128 left = x < 0 ? -static_cast<unsigned __int128>(x) : static_cast<unsigned __int128>(x);
    for (; left; left /= 10) digits += char('0' + int(left % 10));
    if (x < 0) digits += '-';
    std::reverse(digits.begin(), digits.end());
    const std::string text = digits + "e-" + std::to_string(scale);
    double value = 0;
    // Zero yields no digits, which would leave the exponent alone, so it is not parsed.
    if (x) tal_parse_f64(text.data(), text.size(), &value);
    return value;
}

// The least long is q's null. The greatest and its negative are the infinite timestamps of both
// sides, so they can pass unchanged.
constexpr int64_t least_long = std::numeric_limits<int64_t>::min(), infinite_long = std::numeric_limits<int64_t>::max();

// For numbers that need no second look, or get one when they became a null.
constexpr auto never_odd = [](auto, auto) { return false; };
// Fits integer items only: for a float, min() is the least positive number and not a null.
constexpr auto became_null = [](auto, auto y) { return y == std::numeric_limits<decltype(y)>::min(); };
constexpr auto nothing_to_say = [](int64_t, auto) {};

} // namespace

failure duck_cell_text(duck vector, int64_t row, std::string* text) {
    duck_value value;
    bool is_null = false;
    if (failure why = duck_call(duckdb.vector_get_value, vector, uint64_t(row), value.out())) return why;
    if (duck_ask(duckdb.value_is_null, value, &is_null) && is_null) return *text = "NULL", failure();
    return duck_value_text(value, text);
}

// ---- what stands beside a column --------------------------------------------------------------------------------

ref qd_silent_until(ref said, int64_t n) {
    // Brings a companion to n items with nothing to say: empty texts in a list, nulls in a vector.
    // One that is long enough or has failed comes back as it is, so calls can be chained.
    if (said.failed() || said->len >= n) return said;
    if (said->type == TAL_LIST) {
        while (!said.failed() && said->len < n) said = tal_list_push(std::move(said), tal_charv(""));
        return said;
    }
    const int64_t before = said->len;
    said = tal_vec_reserve(std::move(said), n);
    if (said.failed()) return said;
    with_type(said->type, [&]<class T>(type_tag<T>) {
        std::fill_n(tal_data<typename T::item>(said) + before, n - before, T::null());
        return 0;
    });
    said->len = n;
    said->attrs |= TAL_ATTR_HAS_NULLS;
    return said;
}
// Puts x at index `row` of a companion that is made at the first remark. The gap before it is
// filled, so a first remark at row 5 follows five nulls. Rows must come in rising order and once
// for each kind, since a push behind a longer companion would land at the wrong row. A failure
// waits in `problem`.
template <class Item>
void qd_reader::say(int kind, int64_t row, Item x) {
    ref& said = companions[kind];
    if (!said) said = tal_vec_new(QD_CO_TYPES[kind], row + 1);
    said = qd_silent_until(std::move(said), row);
    if (!said.failed()) said = tal_vec_push<Item>(std::move(said), x);
    if (said.failed()) problem = said.share();
}

// Makes the raw companion a list of texts, where `say` makes it a vector. A reader must keep to
// one of the two, as the first remark settles the type.
void qd_reader::say_text(int64_t row, std::string_view text) {
    ref& said = companions[QD_RAW];
    if (!said) said = tal_list_new(row + 1);
    said = qd_silent_until(std::move(said), row);
    if (!said.failed()) said = tal_list_push(std::move(said), tal_charv(text));
    if (said.failed()) problem = said.share();
}

// ---- numbers -----------------------------------------------------------------------------------

template <class T>
T* qd_reader::more(int64_t n) {
    // A part writes into the column of the whole, which has its room already. Otherwise the column
    // grows first and the address is taken afterwards, as growing may move it.
    if (all) return tal_data<T>(all->values) + start + rows;
    problem = make_room(rows + n);
    return problem ? nullptr : tal_data<T>(values) + rows;
}

// Converts all items, whatever lies in NULL rows. Only then it looks for rows that need more than that: `is_odd`
// tells them by what was read and what came of it.
template <class Q, class From, class F, class Odd, class Explain>
failure qd_reader::numbers(const duck_view& view, int64_t n, F value, Odd is_odd, Explain explain) {
    using item = typename Q::item;
    item* to = more<item>(n);
    if (!to) return std::move(problem);
    const From* from = static_cast<const From*>(view.data);
    const bool odd = convert<Q>(to, from, n, value, is_odd);
    if (!odd && !view.valid) return {};
    for (int64_t i = 0; i < n; ++i) {
        // A full word of the mask means 64 rows that are there. If no row was odd they are passed
        // over together, 63 here and one by the loop itself.
        if (!odd && i % 64 == 0 && view.valid[i / 64] == ~uint64_t(0)) {
            i += 63;
        } else if (!view.has(i)) {
            // Replaces what was converted from the leftovers in a NULL row. Where the type has no
            // null this is a filler, and the flag beside it tells.
            to[i] = Q::null();
            if constexpr (!Q::has_null) say_null(rows + i);
            else has_nulls = true;
        } else if (is_odd(from[i], to[i])) {
            // A value that came out as a null is written in q's one form of it, which matters for
            // NaNs with other bits.
            if (Q::is_null(to[i])) {
                to[i] = Q::null();
                has_nulls = true;
            }
            explain(rows + i, from[i]);
        }
    }
    return std::move(problem);
}

// Numbers as they are. A value that is q's null is marked as one that is there.
template <class Q, class From>
failure qd_reader::plain(duck, const duck_view& view, int64_t n) {
    using item = typename Q::item;
    // A narrower source cannot reach the null of a wider integer: a TINYINT stops at -128, while a
    // SMALLINT may be -32768, which is q's null short. A float of either size may be a NaN.
    constexpr bool may_be_null = Q::has_null && (Q::is_float || sizeof(From) == sizeof(item));
    return numbers<Q, From>(
        view, n, [](From x) { return item(Q::cls == type_class::boolean ? x != 0 : x); },
        [](From, item y) { return may_be_null && Q::is_null(y); },
        [&](int64_t row, From) { say<uint8_t>(QD_NOTNULL, row, 1); });
}

// Days, clocks and epochs: what q has no room for stands beside the column as it was.
template <class Q, class From, class F>
failure qd_reader::instants(const duck_view& view, int64_t n, F value) {
    // A null out of `value` means that there was no room, and the number as it was read goes to
    // the raw companion. Infinities must therefore come out as themselves.
    return numbers<Q, From>(view, n, value, became_null, [&](int64_t row, From x) { say<int64_t>(QD_RAW, row, x); });
}

failure qd_reader::dates(duck, const duck_view& view, int64_t n) {
    return instants<type_row<TAL_DATE>, int32_t>(view, n, [](int32_t x) {
        // The least day that fits lands at -2147483646, one above minus infinity, so no finite day
        // becomes an infinity or the null. 1970-01-01 is 0 here and becomes -10957.
        const bool fits = x >= -INT32_MAX + epoch_days + 1 && x < INT32_MAX;
        return fits ? x - epoch_days : x == INT32_MAX || x == -INT32_MAX ? x : INT32_MIN;
    });
}

template <int64_t Unit>
failure qd_reader::timestamps(duck, const duck_view& view, int64_t n) {
    // Bounds in the source's unit, so that product and difference stay within a long. For
    // microseconds the least is -8276687236854774, which becomes -9223372036854774000, still above
    // minus infinity. In nanoseconds the greatest long is infinity itself, so `most` stops one
    // short of it.
    constexpr int64_t least = -infinite_long / Unit + epoch_ns / Unit + 1,
                      most = Unit == 1 ? infinite_long - 1 : infinite_long / Unit;
    return instants<type_row<TAL_TIMESTAMP>, int64_t>(view, n, [](int64_t x) {
        return x >= least && x <= most                     ? x * Unit - epoch_ns
               : x == infinite_long || x == -infinite_long ? x
                                                           : least_long;
    });
}

// A time in q counts milliseconds. 2000 microseconds become 2; 1500 would lose a half, so they
// become a null with 1500 beside it.
failure qd_reader::times(duck, const duck_view& view, int64_t n) {
    return instants<type_row<TAL_TIME>, int64_t>(view, n,
                                                 [](int64_t x) { return x % 1000 ? INT32_MIN : int32_t(x / 1000); });
}

// Microseconds, and behind them the offset, counted down from almost 16 hours.
failure qd_reader::times_with_zone(duck, const duck_view& view, int64_t n) {
    // The lower 24 bits are the offset, the rest the microseconds. All rows count as odd, since
    // each that is there has an offset to tell: a stored 57599 means 0 seconds, and 53999 means
    // 3600.
    return numbers<type_row<TAL_TIME>, uint64_t>(
        view, n, [](uint64_t x) { return (x >> 24) % 1000 ? INT32_MIN : int32_t((x >> 24) / 1000); },
        [](uint64_t, int32_t) { return true; },
        [&](int64_t row, uint64_t x) {
            if ((x >> 24) % 1000) say<int64_t>(QD_RAW, row, int64_t(x >> 24));
            say<int32_t>(QD_TZOFF, row, 57599 - int32_t(x & 0xffffff));
        });
}

failure qd_reader::times_in_ns(duck, const duck_view& view, int64_t n) {
    return numbers<type_row<TAL_TIMESPAN>, int64_t>(
        view, n, [](int64_t x) { return x; }, never_odd, nothing_to_say);
}

// The day is widened before the subtraction, so that leftovers in NULL rows cannot overflow. Which
// day of the month it was is dropped with nothing beside it.
failure qd_reader::months(duck, const duck_view& view, int64_t n) {
    return numbers<type_row<TAL_MONTH>, int32_t>(
        view, n,
        [](int32_t x) {
            return x == INT32_MAX || x == -INT32_MAX ? x : int32_t(month_from_days(int64_t(x) - epoch_days));
        },
        never_odd, nothing_to_say);
}

// Days since 2000 as a float, from whole milliseconds: 946728000000000 microseconds are
// 946728000000 milliseconds, and less 946684800000 they leave 43200000, which is 0.5, noon of the
// first day.
failure qd_reader::datetimes(duck, const duck_view& view, int64_t n) {
    return numbers<type_row<TAL_DATETIME>, int64_t>(
        view, n,
        [](int64_t x) {
            return x == infinite_long || x == -infinite_long ? std::copysign(HUGE_VAL, double(x))
                                                             : double(x / 1000 - epoch_days * 86'400'000LL) / 8.64e7;
        },
        never_odd, nothing_to_say);
}

// An INTERVAL as a number of units.
template <class Q, int64_t Micros>
failure qd_reader::durations(duck, const duck_view& view, int64_t n) {
    // Counts whole units and cuts off the rest. For minutes a day has 1440 units, so 1 day and
    // 90000000 microseconds make 1441. A result that equals the null is marked as a value.
    return numbers<Q, duck_interval>(
        view, n,
        [](const duck_interval& x) { return int32_t(x.days * (ns_per_day / 1000 / Micros) + x.micros / Micros); },
        became_null, [&](int64_t row, const duck_interval&) { say<uint8_t>(QD_NOTNULL, row, 1); });
}

failure qd_reader::intervals(duck, const duck_view& view, int64_t n) {
    return numbers<type_row<TAL_TIMESPAN>, duck_interval>(
        view, n,
        [](const duck_interval& x) {
            // In 128 bits, as the days alone can exceed a long even in microseconds: 2^31 of them
            // are about 1.9e20.
            const __int128 ns = (__int128(x.days) * (ns_per_day / 1000) + x.micros) * 1000;
            // A month has no fixed length, so an interval with months becomes a null with its text
            // beside it, like one out of range.
            return !x.months && ns > least_long && ns <= infinite_long ? int64_t(ns) : least_long;
        },
        became_null,
        [&](int64_t row, const duck_interval& x) {
            // The three numbers at their longest make 69 characters, and the closing zero one
            // more.
            char text[80];
            snprintf(text, sizeof text, "%d months %d days %lld microseconds", x.months, x.days, (long long)x.micros);
            say_text(row, text);
        });
}

// Numbers of which a long holds the lower half.
failure qd_reader::unsigned_longs(duck, const duck_view& view, int64_t n) {
    // The bits stay as they are. From 2^63 on a long reads them as negative, and an upper half of
    // 0 beside it tells otherwise: 2^64 - 1 is stored as -1 with 0. At 2^63 the bits are q's null,
    // and the 0 tells that a value is there.
    return numbers<type_row<TAL_I64>, int64_t>(
        view, n, [](int64_t x) { return x; }, [](int64_t x, int64_t) { return x < 0; },
        [&](int64_t row, int64_t) { say<int64_t>(QD_HI, row, 0); });
}

// Keeps the lower half, and the upper one only where the lower does not imply it. Signed, -5 has
// an upper half of -1, as its sign says, and needs no remark; 2^64 is stored as 0 with 1 beside
// it. A lower half that equals the null gets a remark in any case, to differ from NULL.
template <bool Signed>
failure qd_reader::wide(duck, const duck_view& view, int64_t n) {
    return numbers<type_row<TAL_I64>, duck_int128>(
        view, n, [](duck_int128 x) { return int64_t(x.low); },
        [](duck_int128 x, int64_t y) {
            return x.high != (Signed ? y >> 63 : 0) || (!Signed && y < 0) || y == least_long;
        },
        [&](int64_t row, duck_int128 x) {
            if (x.high == least_long) // beside the others its upper half looks like none
                problem = q_duckdb_fail(std::string(map.leaf->sql) + ": the one 128-bit pattern that spells NULL");
            else say<int64_t>(QD_HI, row, x.high);
        });
}

// Without their point, in as many bytes as their digits need.
failure qd_reader::decimals(duck vector, const duck_view& view, int64_t n) {
    // The argument only picks the stored type. Numbers of up to 18 digits stay below 10^18, far
    // from the null of a long, so they need no second look.
    const auto as_they_are = [&]<class From>(From) {
        return numbers<type_row<TAL_I64>, From>(
            view, n, [](int64_t x) { return x; }, never_odd, nothing_to_say);
    };
    return map.digits < 5    ? as_they_are(int16_t())
           : map.digits < 10 ? as_they_are(int32_t())
           : map.digits < 19 ? as_they_are(int64_t())
                             : wide<true>(vector, view, n);
}

// With it. Up to 2^53 and 10^22 both sides of a division are exact, so that it rounds once.
failure qd_reader::decimal_floats(duck, const duck_view& view, int64_t n) {
    const auto divided = [&]<class From>(From) {
        // Beyond 2^53 a double no longer holds each integer, so such numbers count as odd and are
        // parsed from their digits.
        constexpr int64_t exact = int64_t(1) << 53;
        const int64_t scale = map.scale;
        double power = 1;
        // Past a scale of 22 the power stays 1, and the quotients are fillers: each row that is
        // there counts as odd and is written again by `decimal_value`.
        for (int64_t i = 0; i < scale && scale <= 22; ++i) power *= 10;
        return numbers<type_row<TAL_F64>, From>(
            view, n, [=](From x) { return double(digits_of(x)) / power; },
            [=](From x, double) {
                return sizeof(From) >= 8 && (scale > 22 || digits_of(x) > exact || digits_of(x) < -exact);
            },
            [&](int64_t row, From x) {
                (all ? tal_data<double>(all->values) + start : tal_data<double>(values))[row] =
                    decimal_value(digits_of(x), scale);
            });
    };
    return map.digits < 5    ? divided(int16_t())
           : map.digits < 10 ? divided(int32_t())
           : map.digits < 19 ? divided(int64_t())
                             : divided(duck_int128());
}

failure qd_reader::big_numbers(duck vector, const duck_view& view, int64_t n) {
    int64_t* to = more<int64_t>(n);
    for (int64_t i = 0; i < n && to; ++i) {
        // Starts as a null, which NULL rows keep. The null flag is raised with the first row,
        // whether or not a null remains.
        to[i] = least_long;
        has_nulls = true;
        if (!view.has(i)) continue;
        std::string text;
        if (failure why = duck_cell_text(vector, i, &text)) return why;
        if (!q_tok_i64(text, &to[i])) to[i] = least_long;
        // A number that no long holds stays a null with its digits beside it, which is how it
        // differs from NULL.
        if (to[i] == least_long) say_text(rows + i, text);
    }
    return std::move(problem);
}

// The guid of zeros is q's null, so a UUID with that value is marked as one that is there.
failure qd_reader::guids(duck, const duck_view& view, int64_t n) {
    return numbers<type_row<TAL_GUID>, duck_int128>(
        view, n,
        [](duck_int128 x) {
            // DuckDB keeps the top bit flipped so that ids sort as signed numbers. It is flipped
            // back, and both halves are turned to the byte order of the written id.
            return guid_t{{__builtin_bswap64(uint64_t(x.high) ^ uint64_t(1) << 63), __builtin_bswap64(x.low)}};
        },
        [](duck_int128, guid_t y) { return y == guid_t{}; },
        [&](int64_t row, duck_int128) { say<uint8_t>(QD_NOTNULL, row, 1); });
}

// ---- texts and bytes ------------------------------------------------------------------------------------

// What a string vector keeps of a text. The bytes of long ones are gathered apart.
tal_str_t qd_reader::keep(std::string_view text) {
    // A text that fits is complete in itself. The bytes of a longer one are copied behind those
    // gathered so far: after 50 bytes, a text of 20 gets offset 50 and leaves 70. Offsets count
    // within this reader until `join_pools` moves them.
    tal_str_t out = tal_str_element(text, 0);
    if (!tal_str_is_long(out)) return out;
    const int64_t at = long_bytes ? long_bytes->len : 0, n = at + out.len;
    if (!long_bytes) long_bytes = tal_vec_new(TAL_U8, std::max<int64_t>(n, 4000));
    if (!long_bytes.failed()) long_bytes = tal_vec_reserve(std::move(long_bytes), n);
    if (long_bytes.failed()) return problem = long_bytes.share(), tal_str_t{};
    std::memcpy(tal_data<char>(long_bytes) + at, text.data(), out.len);
    long_bytes->len = n;
    out.set_offset(uint64_t(at));
    return out;
}

// Asks DuckDB for the words of one value at a time. A NULL row keeps an empty text, and only its
// flag tells it from a value that is shown as one.
failure qd_reader::shown(duck vector, const duck_view& view, int64_t n) {
    tal_str_t* to = more<tal_str_t>(n);
    for (int64_t i = 0; i < n && to; ++i) {
        std::string text; // none where it is NULL
        if (!view.has(i)) say_null(rows + i);
        else if (failure why = duck_cell_text(vector, i, &text)) return why;
        to[i] = keep(text);
    }
    return std::move(problem);
}

failure qd_reader::texts(duck vector, const duck_view& view, int64_t n) {
    if (map.is_shown) return shown(vector, view, n);
    const duck_string* from = static_cast<const duck_string*>(view.data);
    if (map.leaf->q_type == TAL_SYM) {
        // Symbols are looked up in one call for the whole vector. NULL rows keep an empty view and
        // are interned with the rest; their flag tells them apart.
        std::vector<std::string_view> texts(static_cast<size_t>(n));
        std::vector<int64_t> ids(static_cast<size_t>(n));
        for (int64_t i = 0; i < n; ++i) {
            if (view.has(i)) texts[size_t(i)] = from[i];
            else say_null(rows + i);
        }
        uint32_t* to = more<uint32_t>(n);
        if (!to) return std::move(problem);
        if (!tal_sym_intern_many(texts.data(), n, ids.data())) return q_err(Q_ERR_WSFULL);
        std::copy(ids.begin(), ids.end(), to);
        return {};
    }
    tal_str_t* to = more<tal_str_t>(n);
    for (int64_t i = 0; i < n && to; ++i) {
        if (!view.has(i)) {
            to[i] = {};
            say_null(rows + i);
        } else {
            // The size has to be tested first, as the mask in `short_text` holds only up to that
            // limit.
            to[i] = from[i].size <= tal_str_inline_max ? short_text(from[i]) : keep(from[i]);
        }
    }
    return std::move(problem);
}

failure qd_reader::chars(duck, const duck_view& view, int64_t n) {
    const duck_string* from = static_cast<const duck_string*>(view.data);
    char* to = more<char>(n);
    for (int64_t i = 0; i < n && to; ++i) {
        // A blank is q's null char and a real character too, so a NULL row needs its flag.
        to[i] = ' ';
        if (!view.has(i)) say_null(rows + i);
        else if (from[i].size != 1) return q_duckdb_fail("VARCHAR: a text in a column of chars");
        else to[i] = from[i].inlined[0];
    }
    return std::move(problem);
}

// Bytes, and bits: their first byte tells how many bits of the second one do not count.
failure qd_reader::blobs(duck, const duck_view& view, int64_t n) {
    const duck_string* from = static_cast<const duck_string*>(view.data);
    const bool bits = map.leaf->id == DUCK_BIT;
    // Items are pushed and not written in place, which is why `has_parts` leaves such columns out.
    if (!values) values = tal_list_new(n);
    for (int64_t i = 0; i < n && !values.failed(); ++i) {
        std::string_view cell;
        if (view.has(i)) cell = from[i];
        else say_null(rows + i);
        ref item;
        if (!bits) {
            item = tal_vec_from_raw(TAL_U8, cell.data(), int64_t(cell.size()));
        } else {
            // A cell with a first byte of 3 and one byte behind it holds 5 bits: `all` is 8, and
            // the first 3 are skipped.
            const int64_t unused = cell.empty() ? 0 : uint8_t(cell[0]),
                          all = cell.empty() ? 0 : int64_t(cell.size() - 1) * 8;
            if (unused > 7 || unused > all)
                return q_duckdb_fail("BIT: a BIT cell whose leading byte is no padding count");
            item = tal_vec_of_len(TAL_B8, all - unused);
            // Bits run from the highest down: bit 3 is in byte 1 of the cell and is shifted by 4.
            for (int64_t b = unused; b < all && !item.failed(); ++b)
                tal_data<uint8_t>(item)[b - unused] = uint8_t(cell[size_t(1 + b / 8)]) >> (7 - b % 8) & 1;
        }
        if (item.failed()) return item;
        values = tal_list_push(std::move(values), std::move(item));
    }
    return values.failed() ? failure(values.share()) : std::move(problem);
}

// An ENUM's words are symbols; its values lie as narrow as their number allows.
failure qd_reader::words(duck, const duck_view& view, int64_t n) {
    const auto read = [&]<class Index>(Index) {
        const Index* from = static_cast<const Index*>(view.data);
        const uint32_t known = uint32_t(map.words.size());
        uint32_t* to = more<uint32_t>(n);
        // With a mask the careful path is taken at once. Without one a scan decides, and if all
        // indices are in range the second loop can look words up directly.
        bool odd = view.valid; // what lies in NULL rows may be no word
        for (int64_t i = 0; i < n && to && !odd; ++i) odd |= from[i] >= known;
        for (int64_t i = 0; i < n && to; ++i) {
            if (!odd || (view.has(i) && from[i] < known)) {
                to[i] = map.words[from[i]];
            } else {
                // A filler, so that no stray index reaches `map.words`.
                to[i] = 0;
                if (view.has(i)) problem = q_duckdb_fail("ENUM: index outside the enum dictionary");
                else say_null(rows + i);
            }
        }
    };
    // DuckDB stores the indices in the narrowest type for the number of words, so with 300 words
    // each takes two bytes.
    if (map.words.size() < 256) read(uint8_t());
    else if (map.words.size() < 65536) read(uint16_t());
    else read(uint32_t());
    return std::move(problem);
}

// Such a column has nothing but its length, so the vector is not looked at and each row gets the
// generic null.
failure qd_reader::nulls(duck, const duck_view&, int64_t n) {
    if (!values) values = tal_list_new(n);
    for (int64_t i = 0; i < n && !values.failed(); ++i) values = tal_list_push(std::move(values), tal_null());
    return values.failed() ? failure(values.share()) : failure();
}

// ---- the table -----------------------------------------------------------------------------------------------------

// The first row of a q type is how q writes it. A record is read by its fields.
// clang-format off
const qd_type QD_TYPES[qd_types] = {
    {TAL_B8, DUCK_BOOLEAN, "BOOLEAN", "bool", 'b', true, &qd_reader::plain<type_row<TAL_B8>>},
    {TAL_U8, DUCK_UTINYINT, "UTINYINT", "uint8", 'x', true, &qd_reader::plain<type_row<TAL_U8>>},
    {TAL_I16, DUCK_SMALLINT, "SMALLINT", "int16", 'h', true, &qd_reader::plain<type_row<TAL_I16>>},
    {TAL_I32, DUCK_INTEGER, "INTEGER", "int32", 'i', true, &qd_reader::plain<type_row<TAL_I32>>},
    {TAL_I64, DUCK_BIGINT, "BIGINT", "int64", 'j', true, &qd_reader::plain<type_row<TAL_I64>>},
    {TAL_F32, DUCK_FLOAT, "FLOAT", "float32", 'e', true, &qd_reader::plain<type_row<TAL_F32>>},
    {TAL_F64, DUCK_DOUBLE, "DOUBLE", "float64", 'f', true, &qd_reader::plain<type_row<TAL_F64>>},
    {TAL_STR, DUCK_VARCHAR, "VARCHAR", "utf8", 'C', true, &qd_reader::texts},
    {TAL_SYM, DUCK_VARCHAR, "VARCHAR", "symbol", 's', false, &qd_reader::texts},
    {TAL_LIST, DUCK_BLOB, "BLOB", "bytes", 'X', true, &qd_reader::blobs},
    {TAL_DATE, DUCK_DATE, "DATE", "date", 'd', true, &qd_reader::dates},
    {TAL_TIME, DUCK_INTERVAL, "INTERVAL", "time", 't', false, &qd_reader::durations<type_row<TAL_TIME>, 1000>},
    {TAL_TIMESTAMP, DUCK_TIMESTAMP_NS, "TIMESTAMP_NS", "timestamp", 'p', true, &qd_reader::timestamps<1>},
    {TAL_TIMESPAN, DUCK_BIGINT, "BIGINT", "timespan", 'n', false, &qd_reader::plain<type_row<TAL_TIMESPAN>>},
    {TAL_GUID, DUCK_UUID, "UUID", "guid", 'g', true, &qd_reader::guids},
    {TAL_MONTH, DUCK_DATE, "DATE", "month", 'm', false, &qd_reader::months},
    {TAL_MINUTE, DUCK_INTERVAL, "INTERVAL", "minute", 'u', false, &qd_reader::durations<type_row<TAL_MINUTE>, 60'000'000>},
    {TAL_SECOND, DUCK_INTERVAL, "INTERVAL", "second", 'v', false, &qd_reader::durations<type_row<TAL_SECOND>, 1'000'000>},
    {TAL_DATETIME, DUCK_TIMESTAMP, "TIMESTAMP", "datetime", 'z', false, &qd_reader::datetimes},
    {TAL_I16, DUCK_TINYINT, "TINYINT", "int8", 'h', true, &qd_reader::plain<type_row<TAL_I16>, int8_t>},
    {TAL_TIMESPAN, DUCK_INTERVAL, "INTERVAL", "interval", 'n', true, &qd_reader::intervals},
    {TAL_TIME, DUCK_TIME, "TIME", "timeus", 't', true, &qd_reader::times},
    {TAL_TIMESTAMP, DUCK_TIMESTAMP, "TIMESTAMP", "timestampus", 'p', true, &qd_reader::timestamps<1000>},
    {TAL_I32, DUCK_USMALLINT, "USMALLINT", "uint16", 'i', true, &qd_reader::plain<type_row<TAL_I32>, uint16_t>},
    {TAL_I64, DUCK_UINTEGER, "UINTEGER", "uint32", 'j', true, &qd_reader::plain<type_row<TAL_I64>, uint32_t>},
    {TAL_TIMESTAMP, DUCK_TIMESTAMP_S, "TIMESTAMP_S", "timestampsec", 'p', true, &qd_reader::timestamps<ns_per_second>},
    {TAL_TIMESTAMP, DUCK_TIMESTAMP_MS, "TIMESTAMP_MS", "timestampms", 'p', true, &qd_reader::timestamps<1'000'000>},
    {TAL_TIMESTAMP, DUCK_TIMESTAMP_TZ, "TIMESTAMP WITH TIME ZONE", "timestamptz", 'p', true, &qd_reader::timestamps<1000>},
    {TAL_SYM, DUCK_ENUM, "ENUM", "categorical", 's', true, &qd_reader::words},
    {TAL_CHARV, DUCK_VARCHAR, "VARCHAR", "char", 'c', false, &qd_reader::chars},
    {TAL_ENUM, DUCK_VARCHAR, "VARCHAR", "enum", ' ', false, &qd_reader::texts},
    {TAL_I64, DUCK_UBIGINT, "UBIGINT", "uint64", 'j', true, &qd_reader::unsigned_longs},
    {TAL_I64, DUCK_HUGEINT, "HUGEINT", "int128", 'j', true, &qd_reader::wide<true>},
    {TAL_I64, DUCK_UHUGEINT, "UHUGEINT", "uint128", 'j', true, &qd_reader::wide<false>},
    {TAL_I64, DUCK_DECIMAL, "DECIMAL", "decimal", 'j', true, &qd_reader::decimals},
    {TAL_F64, DUCK_DECIMAL, "DECIMAL", "decimalfloat", 'f', true, &qd_reader::decimal_floats},
    {TAL_LIST, DUCK_STRUCT, "STRUCT", "struct", ' ', true, nullptr},
    {TAL_LIST, DUCK_MAP, "MAP", "map", ' ', true, nullptr},
    {TAL_LIST, DUCK_UNION, "UNION", "union", ' ', true, nullptr},
    {TAL_LIST, DUCK_TUPLE, "TUPLE", "tuple", ' ', true, nullptr},
    {TAL_LIST, DUCK_BIT, "BIT", "bitstring", 'B', true, &qd_reader::blobs},
    {TAL_TIME, DUCK_TIME_TZ, "TIME WITH TIME ZONE", "timetz", 't', true, &qd_reader::times_with_zone},
    {TAL_I64, DUCK_BIGNUM, "BIGNUM", "bignum", 'j', true, &qd_reader::big_numbers},
    {TAL_TIMESPAN, DUCK_TIME_NS, "TIME_NS", "timens", 'n', true, &qd_reader::times_in_ns},
    {TAL_NULL, DUCK_NULL, "\"NULL\"", "null", ' ', true, &qd_reader::nulls},
};
// clang-format on
