/*
 * Packs the items of a column into pairs of 64-bit words, adds them up by group, and moves the
 * sums into the states of a fold before a word can overflow. packing_of picks the table of
 * functions for a type and a fold, and open sets how many bits count rows. From then on has_room
 * has to be asked before each add, and unpack called where there is none. For floats, an add is a
 * trial: what does not fit is taken back, strays are set apart, and the rest is added again. All
 * sums share one format, so the unit changes only while they are empty.
 */
#include "ops/groups/packed_sums.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "ops/groups/folds.h"
#include "ops/items/lanes.h"

namespace {

using sum = packed_sums::sum;
using format = packed_sums::format;

constexpr int64_t together = 16; // rows

uint64_t word_of(double x) { return std::bit_cast<uint64_t>(x); }

// The upper half is a whole number of 64 - bits bits, raised so that it is never negative.
template <class T>
struct real_packing {
    using item = typename T::item;
    // Doubles near 1.5 * 2^(52 + place) lie 2^place apart, so the bits of unit + v less those of
    // unit are v counted in such steps. `lowest` is smaller by 2^(63 - bits), which raises the
    // half; `one` takes off the bits of small_unit and counts the row.
    explicit real_packing(const format& how)
        : bits(how.bits), unit(how.unit), small_unit(how.small_unit),
          lowest(word_of(unit) - (uint64_t{1} << (63 - bits))), one(1 - (word_of(small_unit) << bits)) {}

    // Gathers the bits of all upper halves, and of what was lost.
    void pack(item x, uint64_t* words, uint64_t* halves, uint64_t* lost) const {
        // Null adds 0. `rest` is what v lost by rounding to a step of unit. The order of these
        // operations matters: simplified as in algebra, rest would be 0.
        const double v = x == x ? double(x) : 0, high = v + unit, rest = v - (high - unit), low = rest + small_unit;
        const uint64_t half = word_of(high) - lowest;
        words[0] = half;
        words[1] = (word_of(low) << bits) + one;
        *halves |= half;
        *lost |= word_of(rest - (low - small_unit));
    }
    // An upper half out of range sets one of the top bits. The shift drops the sign, as -0 means
    // that nothing was lost. Infinite items, or a unit that is still NaN, leave NaN in `lost` and
    // do not fit.
    bool fit(uint64_t halves, uint64_t lost) const { return !(halves >> (64 - bits) | lost << 1); }
    // An item fits when its highest bit is one of so many. The usual ones are to lie in the upper half of these, as there
    // are always some near zero.
    static void choose_unit(const void* items, int64_t n, format* how) {
        constexpr int bias = 1023;
        auto* x = static_cast<const item*>(items);
        int64_t sum = 0, count = 0;
        for (int64_t i = 0; i < n; ++i) {
            const auto highest = int(word_of(double(x[i])) >> 52 & 0x7ff);
            const bool counts = highest && highest != 0x7ff; // neither zero nor infinite
            sum += counts ? highest - bias : 0, count += counts;
        }
        const int usual = count ? int(sum / count) : 0, fitting = 75 - 3 * how->bits;
        // With 14 bits, 33 places of the highest bit fit. Items near 1 have usual = 0 and get
        // place -40: unit is 1.5 * 2^12, small_unit 1.5 * 2^-24, and sizes from 2^-24 to 2^8 fit.
        // The bounds keep both units finite and normal.
        const int place = std::clamp(usual + fitting / 4 + how->bits - 62, -900, 970);
        how->unit = std::ldexp(1.5, 52 + place);
        how->small_unit = std::ldexp(1.5, 52 + place - 64 + 2 * how->bits);
    }
    void unpack(const uint64_t* words, real_total* state) const {
        const uint64_t rows = words[1] & ((uint64_t{1} << bits) - 1);
        // Each row raised the upper half by 2^(63 - bits), so that much is taken off for every row
        // counted. The lower half may be negative and is shifted as a signed number.
        const auto high = int64_t(words[0] - (rows << (63 - bits))), low = int64_t(words[1]) >> bits;
        real_total total = *state;
        total.add(double(high >> 32) * 0x1p32 * (unit / 0x1.8p52)); // in pieces that a double holds
        total.add(double(high & 0xffffffff) * (unit / 0x1.8p52));
        total.add(double(low) * (small_unit / 0x1.8p52));
        *state = total;
    }

    int bits;
    double unit, small_unit;
    uint64_t lowest, one;
};

// The lower half has 64 - 2 * bits bits.
template <class T, class State>
struct whole_packing {
    using item = typename T::item;
    explicit whole_packing(const format& how) : bits(how.bits) {}
    void pack(item x, uint64_t* words, uint64_t*, uint64_t*) const {
        // Null becomes 0. With 14 bits, -1 splits into -1 above and 2^36 - 1 below, which unpack
        // joins to -2^36 + 2^36 - 1 = -1. Only the upper half carries a sign.
        const int64_t v = int64_t(x) & -int64_t(!T::is_null(x));
        words[0] = uint64_t(v >> (64 - 2 * bits));
        words[1] = uint64_t(v) << 2 * bits >> bits | 1;
    }
    static bool fit(uint64_t, uint64_t) { return true; }
    void unpack(const uint64_t* words, State* state) const {
        *state += (State(int64_t(words[0])) << (64 - 2 * bits)) + (words[1] >> bits);
    }
    int bits;
};

// Whether the rows fit is known only after they were added. On false, the same rows have to be
// subtracted with the same format; the words wrap around, so this restores them.
template <class Packing, bool Back>
FOR_EACH_PROCESSOR bool add_packed(sum* sums, int64_t turn, const uint32_t* group, const void* items, int64_t n,
                                   const format& how, const next_rows& next) {
    const Packing by(how);
    auto* x = static_cast<const typename Packing::item*>(items);
    uint64_t halves[together] = {}, lost[together] = {};
    for (int64_t i = 0; i < n; i += together) {
        if (i % read_ahead::at_once == 0) next.fetch(i, read_ahead::at_once);
        alignas(64) uint64_t words[together * 2];
#pragma GCC unroll 1 // so that compilers find it and pack the rows side by side
        for (int64_t k = 0; k < together; ++k) by.pack(x[i + k], words + 2 * k, halves + k, lost + k);
        for (int64_t k = 0; k < together; ++k) {
            const sum mine = reinterpret_cast<const sum*>(words)[k];
            // Neighbouring rows go to different copies of the sums, `turn` apart, so the buffer
            // has to cover all copies.
            sum& all = sums[k % turns * turn + group[i + k]];
            if constexpr (Back) all -= mine;
            else all += mine;
        }
    }
    uint64_t all_halves = 0, all_lost = 0;
    for (int64_t k = 0; k < together; ++k) all_halves |= halves[k], all_lost |= lost[k];
    return by.fit(all_halves, all_lost);
}

// Which items are sure to fit is told by their size alone.
template <class Item>
FOR_EACH_PROCESSOR void set_strays_apart(const uint32_t* group, const void* items, int64_t n, const format& how,
                                         packed_sums::strays* out) {
    // From `least` on, a double has no bits below the last step of the lower half; up to `most`,
    // it stays within the upper one.
    const double least = how.small_unit / 1.5, most = how.unit / 1.5 / double(1 << (how.bits - 10));
    auto* x = static_cast<const Item*>(items);
    auto *others = reinterpret_cast<Item*>(out->others), *strays = reinterpret_cast<Item*>(out->items);
    uint8_t is_stray[block_rows];
    INDEPENDENT_ITEMS
    for (int64_t i = 0; i < n; ++i) {
        const double size = std::abs(double(x[i]));
        const Item large = size >= least ? x[i] : 0;
        others[i] = size <= most ? large : 0;
    }
    INDEPENDENT_ITEMS
    for (int64_t i = 0; i < n; ++i) is_stray[i] = (x[i] < others[i]) | (x[i] > others[i]); // nulls are none
    int64_t count = 0;
    // Eight flags are tested at once, and eight rows without a stray are skipped. Otherwise each
    // row is written at `count`, which only a stray moves on. This needs n to be a multiple of
    // eight.
    for (int64_t i = 0; i < n; i += 8) {
        uint64_t some;
        memcpy(&some, is_stray + i, 8);
        for (int64_t k = i; some && k < i + 8; ++k) {
            strays[count] = x[k];
            out->group[count] = group[k];
            count += is_stray[k];
        }
    }
    out->n = count;
}

template <class Packing, class State>
FOR_EACH_PROCESSOR void unpack_sums(const sum* sums, int64_t n, const format& how, void* states, int64_t* rows) {
    const Packing by(how);
    const uint64_t count_bits = (uint64_t{1} << how.bits) - 1;
    auto* words = reinterpret_cast<const uint64_t*>(sums);
    auto* state = static_cast<State*>(states);
    INDEPENDENT_ITEMS
    for (int64_t g = 0; g < n; ++g) by.unpack(words + 2 * g, state + g);
    // Counts all packed rows, also nulls and the zeros that stand for strays.
    for (int64_t g = 0; rows && g < n; ++g) rows[g] += int64_t(words[2 * g + 1] & count_bits);
}

template <class Packing, class State>
const packed_sums::packing* packing_by() {
    static constexpr packed_sums::packing all = [] {
        packed_sums::packing p{add_packed<Packing, false>, add_packed<Packing, true>, nullptr, nullptr,
                               unpack_sums<Packing, State>};
        if constexpr (requires { &Packing::choose_unit; })
            p.choose_unit = Packing::choose_unit, p.set_apart = set_strays_apart<typename Packing::item>;
        return p;
    }();
    return &all;
}

} // namespace

const packed_sums::packing* packing_of(fold what, int8_t type) {
    return with_type(type, [&]<class T>(type_tag<T>) -> const packed_sums::packing* {
        if constexpr (T::cls == type_class::guid || T::cls == type_class::symbol) return nullptr;
        else if constexpr (T::is_float) return what == fold::real ? packing_by<real_packing<T>, real_total>() : nullptr;
        else if (what == fold::whole) return packing_by<whole_packing<T, uint64_t>, uint64_t>();
        else return what == fold::wide ? packing_by<whole_packing<T, wide_total>, wide_total>() : nullptr;
    });
}

bool packed_sums::open(const packing& functions, int64_t n, int64_t to_next_turn) {
    turn = to_next_turn;
    by = &functions;
    groups = n;
    // For 1000 groups the width is 10, which gives 15 bits: fewer than 32768 rows may wait. `n`
    // includes every turn's copy.
    how.bits = std::clamp(int(std::bit_width(uint64_t(n))) + 5, 14, 18); // unpacking is to cost little
    sums = buffer<sum>::zeroed(n);
    return bool(sums);
}

int64_t packed_sums::add(const uint32_t* group, const void* items, int64_t n, const next_rows& next, strays* apart) {
    n = n / together * together;
    waiting += n;
    if (!has_strays) {
        // Where all fit, `apart` is not written.
        if (by->add(sums.get(), turn, group, items, n, how, next)) return n;
        by->take_back(sums.get(), turn, group, items, n, how, {});
        // Only if no earlier rows wait: these would be read in the wrong unit.
        if (waiting == n) by->choose_unit(items, n, &how);
    }
    by->set_apart(group, items, n, how, apart);
    by->add(sums.get(), turn, group, apart->others, n, how, has_strays ? next : next_rows{});
    has_strays = apart->n > 0;
    // Makes has_room say no, so that the caller unpacks and the next add may choose a unit.
    wants_unit = apart->n > n / 2 && waiting > groups; // unpacking is to cost little
    return n;
}

void packed_sums::unpack(void* states, int64_t* rows) {
    if (!waiting) return;
    by->unpack(sums.get(), groups, how, states, rows);
    std::fill(sums.get(), sums.get() + groups, sum{});
    waiting = 0;
    has_strays = wants_unit = false;
}
