#include "ops/keys/row_kinds.h"

#include <algorithm>
#include <vector>

#include "ops/keys/key_codes.h"

namespace {

// Whether the keys' codes can be places in a table for so many kinds.
bool open_places(key_codes& keys, tal_t* const* columns, int n, const row_set& rows, int64_t most) {
    return !keys.open(columns, n, rows) && !keys.hashed() && !keys.measure() && keys.range() &&
           keys.range() <= uint64_t(std::max<int64_t>(most, 1 << 12)) * 8;
}

} // namespace

bool find_kinds(tal_t* const* columns, int n, int64_t most, row_kinds* out) {
    constexpr uint32_t unseen = 0;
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
    const auto places = int64_t(keys.range());

    // One more than some row that is there; any will do.
    const auto seen = buffer<uint32_t>::zeroed(places);
    buffer<uint32_t> number(places);
    out->of_row = tal_vec_of_len(TAL_I32, count);
    if (!seen || !number || out->of_row.failed()) return false;
    const auto each_code = [&](int64_t from, int64_t to, auto&& f) { // f(row, place)
        return parallel_range(to - from, [&](uint32_t, int64_t start, int64_t end) {
            int64_t scratch[block_rows];
            uint32_t code[block_rows];
            for (int64_t at = from + start; at < from + end; at += block_rows) {
                const row_block b = rows.block(at, from + end, scratch);
                keys.codes(b, code);
                for (int64_t i = 0; i < b.n; ++i) f(at + i, code[i]);
            }
        });
    };
    const auto mark = [&](int64_t row, uint32_t place) { // most are marked soon, and then nobody has to write
        if (__atomic_load_n(&seen[place], __ATOMIC_RELAXED) == unseen)
            __atomic_store_n(&seen[place], uint32_t(row + 1), __ATOMIC_RELAXED);
    };
    const auto found = [&] { return places - std::count(seen.get(), seen.get() + places, unseen); };
    // Where there are too many kinds, nearly every row of a part brings a new one.
    const int64_t some = places > most ? most / 4 : 0;
    if (!each_code(0, some, mark) || (some && found() > some - some / 8) || !each_code(some, count, mark)) return false;
    out->count = found();
    out->example = buffer<int64_t>(out->count);
    if (out->count > most || !out->example) return false;
    for (int64_t p = 0, kind = 0; p < places; ++p) {
        if (seen[p] == unseen) continue;
        out->example[kind] = int64_t(seen[p]) - 1;
        number[p] = uint32_t(kind++);
    }
    auto* const of_row = tal_data<uint32_t>(out->of_row);
    return each_code(0, count, [&](int64_t row, uint32_t place) { of_row[row] = number[place]; });
}
