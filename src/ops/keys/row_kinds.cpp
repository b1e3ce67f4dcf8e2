#include "ops/keys/row_kinds.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <utility>
#include <vector>

#include "ops/keys/code_table.h"
#include "ops/keys/key_codes.h"
#include "runtime/interrupt.h"

namespace {

constexpr int64_t places_for_each = 64; // of a bit each

} // namespace

// Whether the keys' codes can be places in a table for so many kinds.
bool row_kinds::open_keys(tal_t* const* columns, int n, int64_t most) {
    return !keys.open(columns, n, rows) && !keys.hashed() && (guesses || !keys.measure()) && keys.range() &&
           keys.range() <= uint64_t(std::max<int64_t>(most, 1 << 9)) * places_for_each;
}

// Whether so few rows from all over are alike that there seem to be more kinds than wanted: threads that mark many of them
// wait for each other. Some 32 rows would repeat one of `most` kinds.
bool row_kinds::are_too_many(int64_t most) const {
    const auto wanted = int64_t(8 * std::sqrt(double(std::max<int64_t>(1, most))));
    const int64_t stretch =
        rows.extent() / wanted; // with one of them each, at a place of its own: values may come in turns
    const double expected = double(wanted) * double(wanted) / 2 / double(most);
    if (stretch < 8) return false;
    std::vector<uint32_t> met;
    int64_t repeated = 0;
    for (int64_t k = 0; k < wanted; k += block_rows) {
        int64_t row[block_rows];
        uint32_t code[block_rows];
        const row_block some{k, std::min(block_rows, wanted - k), row};
        for (int64_t i = 0; i < some.n; ++i)
            row[i] = (k + i) * stretch + int64_t(code_hash(uint64_t(k + i)) % uint64_t(stretch));
        if (!keys.codes(some, code)) return false; // whoever goes on finds out
        for (int64_t i = 0; i < some.n; ++i) {
            uint64_t& word = seen[code[i] >> 6];
            const uint64_t bit = uint64_t{1} << (code[i] & 63);
            if (word & bit) ++repeated;
            else word |= bit, met.push_back(code[i]);
        }
    }
    for (const uint32_t code : met) seen[code >> 6] = 0;
    return double(repeated) < expected * 3 / 4;
}

bool row_kinds::find(tal_t* const* columns, int n, int64_t most) {
    return open(columns, n, most) && mark(columns, n, most);
}

bool row_kinds::open(tal_t* const* columns, int n, int64_t most) {
    const auto is_real = [](const tal_t* x) {
        return x->type == TAL_F32 || x->type == TAL_F64 || x->type == TAL_DATETIME;
    };
    if (!n || std::any_of(columns, columns + n, is_real)) return false;
    const int64_t count = columns[0]->len;
    if (count > INT32_MAX) return false;
    rows = row_set::all(count);
    if (!open_keys(columns, n, most)) { // the few symbols of a column may be far apart
        std::vector<tal_t*> kinds;
        if (n == 1) return false;
        alone = std::make_unique<row_kinds[]>(size_t(n));
        for (int k = 0; k < n; ++k) // before all rows of any are looked at
            if (!alone[size_t(k)].open(columns + k, 1, most)) return false;
        for (int k = 0; k < n; ++k) {
            if (!alone[size_t(k)].mark(columns + k, 1, most)) return false;
            kinds.push_back(alone[size_t(k)].of_rows());
        }
        if (!open_keys(kinds.data(), n, most)) return false;
    }
    const int64_t words = int64_t(keys.range()) / 64 + 1;
    seen = buffer<uint64_t>::zeroed(words);
    kinds_before = buffer<uint32_t>(words);
    return seen && kinds_before && !are_too_many(most);
}

bool row_kinds::mark(tal_t* const* columns, int n, int64_t most) {
    const int64_t count = rows.count(), words = int64_t(keys.range()) / 64 + 1;
    std::atomic<int64_t> met = 0;
    std::atomic<bool> beyond = false; // what was guessed
    struct first_row {
        uint32_t row, code;
    };
    buffer<first_row> first(most); // of each kind, in the order in which threads came upon them
    if (!first) return false;
    const auto mark_rows = [&](int64_t start, int64_t end) {
        int64_t scratch[block_rows];
        uint32_t code[block_rows];
        for (int64_t at = start; at < end && met.load(std::memory_order_relaxed) <= most; at += block_rows) {
            const row_block b = rows.block(at, end, scratch);
            if (!keys.codes(b, code)) return beyond.store(true);
            for (int64_t i = 0; i < b.n; ++i) {
                uint64_t* const word = &seen[code[i] >> 6];
                const uint64_t bit = uint64_t{1} << (code[i] & 63);
                if (__atomic_load_n(word, __ATOMIC_RELAXED) & bit) continue; // most are soon: nobody has to write
                if (__atomic_fetch_or(word, bit, __ATOMIC_RELAXED) & bit) continue;
                const int64_t k = met.fetch_add(1, std::memory_order_relaxed);
                if (k < most) first[k] = {uint32_t(at + i), code[i]};
            }
        }
    };
    // Threads that all come upon new kinds wait for each other, so one goes ahead until hardly any are new.
    constexpr int64_t hardly_any = tal_task_items / 256;
    int64_t marked = 0;
    for (int64_t fresh = count; marked < count && fresh > hardly_any && !tal_interrupted(); marked += tal_task_items) {
        const int64_t known = met;
        mark_rows(marked, std::min(count, marked + tal_task_items));
        fresh = met - known;
    }
    const bool ran = parallel_range(std::max<int64_t>(0, count - marked), [&](uint32_t, int64_t start, int64_t end) {
        mark_rows(marked + start, marked + end);
    });
    if (ran && beyond && std::exchange(guesses, false)) return find(columns, n, most);
    if (!ran || met > most) return false;
    for (int64_t w = 0, kinds = 0; w < words; kinds += std::popcount(seen[w++])) kinds_before[w] = uint32_t(kinds);
    found = met;
    example = buffer<int64_t>(found);
    if (!example) return false;
    const numbering kind_of{seen.get(), kinds_before.get()};
    for (int64_t k = 0; k < found; ++k) example[kind_of(first[k].code)] = first[k].row;
    const auto write_kinds = [](void* self, const row_block& block, void* to) {
        const auto* const kinds = static_cast<const row_kinds*>(self);
        const numbering kind_of{kinds->seen.get(), kinds->kinds_before.get()};
        auto* const out = static_cast<uint32_t*>(to);
        kinds->keys.codes(block, out);
        for (int64_t i = 0; i < block.n; ++i) out[i] = kind_of(out[i]);
    };
    const tal_t ints{.type = TAL_I32};
    numbers = column.emplace(&ints).close(count, false, write_kinds, this);
    return true;
}
