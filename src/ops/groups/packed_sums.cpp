#include "ops/groups/packed_sums.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "ops/items/lanes.h"

namespace {

using packed = packed_sums::packed;
using format = packed_sums::format;

constexpr int64_t at_once = 512; // rows that are packed before they are added
constexpr int room_above = 8;    // items may be so many bits larger than those that the unit was chosen by

uint64_t word_of(double x) { return std::bit_cast<uint64_t>(x); }

// False when an item does not fit.
template <class Item>
FOR_EACH_PROCESSOR bool pack(const Item* x, int64_t n, const format& how, packed* to) {
    auto* out = reinterpret_cast<uint64_t*>(to);
    const int bits = how.bits;
    const double whole = how.whole, small = how.small;
    const uint64_t lowest = word_of(whole) - (uint64_t{1} << (63 - bits)), one = 1 - (word_of(small) << bits);
    uint64_t units = 0, lost = 0;
    for (int64_t i = 0; i < n; ++i) {
        const double item = x[i] == x[i] ? double(x[i]) : 0, high = item + whole, rest = item - (high - whole),
                     low = rest + small;
        out[2 * i] = word_of(high) - lowest;
        out[2 * i + 1] = (word_of(low) << bits) + one;
        units |= word_of(high) - lowest;
        lost |= word_of(rest - (low - small));
    }
    return !(units >> (64 - bits) | lost << 1);
}

// A format that has room for them all.
template <class Item>
format format_for(const Item* x, int64_t n, int bits) {
    double greatest = 0;
    for (int64_t i = 0; i < n; ++i) greatest = std::abs(double(x[i])) > greatest ? std::abs(double(x[i])) : greatest;
    const int exponent = std::clamp(std::ilogb(greatest), -900, 1023) + room_above + bits - 62;
    return {bits, std::ldexp(1.5, 52 + exponent), std::ldexp(1.5, 52 + exponent - 64 + 2 * bits)};
}

void add_packed(packed* sums, const uint32_t* group, const packed* x, int64_t n) {
    _Pragma("GCC unroll 8")
    for (int64_t i = 0; i < n; ++i) sums[group[i]] += x[i];
}

} // namespace

bool packed_sums::open(int64_t n, real_total* to, int64_t* counts) {
    groups = n;
    totals = to;
    rows = counts;
    how.bits = std::clamp(int(std::bit_width(uint64_t(n))) + 5, 14, 18); // moving on is to cost little
    sums = buffer<packed>::zeroed(n);
    return bool(sums);
}

template <class Item>
void packed_sums::add(const uint32_t* group, const Item* x, int64_t n, const next_rows& next) {
    alignas(64) packed items[at_once];
    for (int64_t at = 0; at < n; at += at_once) {
        const int64_t m = std::min(n - at, at_once);
        if (waiting + m >= int64_t{1} << how.bits) move_on();
        bool fit = pack(x + at, m, how, items);
        if (!fit && !waiting) {
            how = format_for(x + at, m, how.bits);
            fit = pack(x + at, m, how, items);
        }
        for (int64_t k = 0; k < m; k += read_ahead::at_once) {
            const int64_t some = std::min(m - k, read_ahead::at_once);
            next.fetch(at + k, some);
            if (fit) add_packed(sums.get(), group + at + k, items + k, some);
        }
        if (fit) waiting += m;
        else add_each(group + at, x + at, m);
    }
}
template void packed_sums::add(const uint32_t*, const float*, int64_t, const next_rows&);
template void packed_sums::add(const uint32_t*, const double*, int64_t, const next_rows&);

template <class Item>
void packed_sums::add_each(const uint32_t* group, const Item* x, int64_t n) {
    for (int64_t i = 0; i < n; ++i) {
        totals[group[i]].add(x[i] == x[i] ? x[i] : 0);
        if (rows) ++rows[group[i]];
    }
}

FOR_EACH_PROCESSOR static void move(packed* sums, int64_t n, const format& how, real_total* totals, int64_t* rows) {
    const int bits = how.bits;
    const double unit = how.whole / 0x1.8p52, small_unit = how.small / 0x1.8p52;
    auto* words = reinterpret_cast<uint64_t*>(sums);
    INDEPENDENT_ITEMS
    for (int64_t g = 0; g < n; ++g) {
        const uint64_t count = words[2 * g + 1] & ((uint64_t{1} << bits) - 1);
        const auto units = int64_t(words[2 * g] - (count << (63 - bits))), small = int64_t(words[2 * g + 1]) >> bits;
        real_total total = totals[g];
        total.add(double(units >> 32) * 0x1p32 * unit);
        total.add(double(units & 0xffffffff) * unit);
        total.add(double(small) * small_unit);
        totals[g] = total;
        rows[g] += int64_t(count);
    }
    std::fill(sums, sums + n, packed{});
}

void packed_sums::move_on() {
    if (waiting) move(sums.get(), groups, how, totals, rows);
    waiting = 0;
}
