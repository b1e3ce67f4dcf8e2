#include "ops/keys/row_kinds.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <vector>

#include "ops/keys/key_codes.h"
#include "runtime/interrupt.h"

namespace {

constexpr int64_t places_for_each = 64; // of a bit each

// Whether the keys' codes can be places in a table for so many kinds.
bool open_places(key_codes& keys, tal_t* const* columns, int n, const row_set& rows, int64_t most) {
    return !keys.open(columns, n, rows) && !keys.hashed() && !keys.measure() && keys.range() &&
           keys.range() <= uint64_t(std::max<int64_t>(most, 1 << 9)) * places_for_each;
}

// Whether so few rows from all over are alike that there seem to be more kinds than wanted: threads that mark many of them
// wait for each other. Some 32 rows would repeat one of `most` kinds.
bool are_too_many(const key_codes& keys, const row_set& rows, int64_t most, uint64_t* seen) {
    constexpr int64_t looks = 16;
    const int64_t n = rows.extent(), in_look = std::min(block_rows, int64_t(8 * std::sqrt(double(most))) / looks);
    const double rows_met = double(looks * in_look), expected = rows_met * rows_met / 2 / double(most);
    if (n < 4 * looks * block_rows || expected < 8) return false;
    std::vector<uint32_t> met;
    int64_t repeated = 0;
    for (int64_t k = 0; k < looks; ++k) {
        int64_t scratch[block_rows];
        uint32_t code[block_rows];
        const int64_t at = n / looks * k / 64 * 64;
        const row_block b = rows.block(at, at + in_look, scratch);
        keys.codes(b, code);
        for (int64_t i = 0; i < b.n; ++i) {
            uint64_t& word = seen[code[i] >> 6];
            const uint64_t bit = uint64_t{1} << (code[i] & 63);
            if (word & bit) ++repeated;
            else word |= bit, met.push_back(code[i]);
        }
    }
    for (const uint32_t code : met) seen[code >> 6] = 0;
    return double(repeated) < expected * 3 / 4;
}

} // namespace

bool find_kinds(tal_t* const* columns, int n, int64_t most, row_kinds* out) {
    const auto is_real = [](const tal_t* x) {
        return x->type == TAL_F32 || x->type == TAL_F64 || x->type == TAL_DATETIME;
    };
    if (!n || std::any_of(columns, columns + n, is_real)) return false;
    const int64_t count = columns[0]->len;
    const row_set rows = row_set::all(count);
    key_codes keys;
    std::vector<row_kinds> alone;
    if (count > INT32_MAX) return false;
    if (!open_places(keys, columns, n, rows, most)) { // the few symbols of a column may be far apart
        std::vector<tal_t*> numbers;
        alone.resize(n > 1 ? size_t(n) : 0);
        for (row_kinds& one : alone) {
            if (!find_kinds(columns + numbers.size(), 1, most, &one)) return false;
            numbers.push_back(one.of_row);
        }
        if (numbers.empty() || !open_places(keys, numbers.data(), n, rows, most)) return false;
    }
    const int64_t words = int64_t(keys.range()) / 64 + 1;
    const auto seen = buffer<uint64_t>::zeroed(words); // a bit for each place
    buffer<uint32_t> kinds_before(words);
    out->of_row = tal_vec_of_len(TAL_I32, count);
    if (!seen || !kinds_before || out->of_row.failed()) return false;
    if (are_too_many(keys, rows, most, seen.get())) return false;
    std::atomic<int64_t> found = 0;
    const auto each_block = [&](int64_t start, int64_t end, auto&& f) { // f(first row, places, n)
        int64_t scratch[block_rows];
        uint32_t code[block_rows];
        for (int64_t at = start; at < end && found.load(std::memory_order_relaxed) <= most; at += block_rows) {
            const row_block b = rows.block(at, end, scratch);
            keys.codes(b, code);
            f(at, code, b.n);
        }
    };
    struct example {
        int64_t row;
        uint32_t place;
    };
    buffer<example> first(most); // of each kind, in the order in which threads came upon them
    if (!first) return false;
    const auto mark = [&](int64_t row, const uint32_t* place, int64_t n) {
        for (int64_t i = 0; i < n; ++i) {
            uint64_t* const word = &seen[place[i] >> 6];
            const uint64_t bit = uint64_t{1} << (place[i] & 63);
            if (__atomic_load_n(word, __ATOMIC_RELAXED) & bit) continue; // most are marked soon: nobody has to write
            if (__atomic_fetch_or(word, bit, __ATOMIC_RELAXED) & bit) continue;
            const int64_t at = found.fetch_add(1, std::memory_order_relaxed);
            if (at < most) first[at] = {row + i, place[i]};
        }
    };
    // Threads that all come upon new kinds wait for each other, so one goes ahead until hardly any are new.
    constexpr int64_t hardly_any = tal_task_items / 256;
    int64_t marked = 0;
    for (int64_t fresh = count; marked < count && fresh > hardly_any && !tal_interrupted(); marked += tal_task_items) {
        const int64_t known = found;
        each_block(marked, std::min(count, marked + tal_task_items), mark);
        fresh = found - known;
    }
    const bool ran = parallel_range(std::max<int64_t>(0, count - marked), [&](uint32_t, int64_t start, int64_t end) {
        each_block(marked + start, marked + end, mark);
    });
    if (!ran || found > most) return false;
    for (int64_t w = 0, kinds = 0; w < words; kinds += std::popcount(seen[w++])) kinds_before[w] = uint32_t(kinds);
    const auto kind_of = [bits = seen.get(), before = kinds_before.get()](uint32_t place) {
        const uint64_t lower = (uint64_t{1} << (place & 63)) - 1;
        return before[place >> 6] + uint32_t(std::popcount(bits[place >> 6] & lower));
    };
    out->count = found;
    out->example = buffer<int64_t>(out->count);
    if (!out->example) return false;
    for (int64_t k = 0; k < out->count; ++k) out->example[kind_of(first[k].place)] = first[k].row;
    return parallel_range(count, [&, to = tal_data<uint32_t>(out->of_row)](uint32_t, int64_t start, int64_t end) {
        each_block(start, end, [to, kind_of](int64_t row, const uint32_t* place, int64_t n) {
            for (int64_t i = 0; i < n; ++i) to[row + i] = kind_of(place[i]);
        });
    });
}
