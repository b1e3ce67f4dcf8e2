#include "ops/groups/ordered_codes.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "ops/order/sort.h"
#include "vec/sym.h"

static bool is_text(const tal_t* column) { return column->type == TAL_SYM || column->type == TAL_ENUM; }

tal_err_t ordered_codes::open(const key_codes& keys, const row_set& rows) {
    set = &rows;
    digits.clear();
    digits.reserve(key_limit);
    tal_err_t status = TAL_OK;
    keys.each_column([&](tal_t* column) {
        digit& d = digits.emplace_back();
        if (!status) status = d.code.open(&column, 1, rows);
        // Behind the last position of an enumeration there is nothing to put in order.
        if (!status && column->type == TAL_ENUM) status = d.code.measure();
    });
    return status ? status : fit();
}

tal_err_t ordered_codes::measure() {
    for (digit& d : digits) {
        if (const tal_err_t status = d.code.measure()) return status;
    }
    return fit();
}

tal_err_t ordered_codes::fit() {
    all = 0;
    for (size_t k = digits.size(); k-- > 0;) {
        digit& d = digits[k];
        tal_t* column = nullptr;
        d.code.each_column([&](tal_t* x) { column = x; });
        const tal_err_t status = is_text(column) ? put_in_order(&d, column, set->count()) : TAL_OK;
        if (status) return status;
        const uint64_t range = d.code_at.empty() ? d.code.range() : d.code_at.size();
        d.bits = range ? int(std::bit_width(range - 1)) : 64;
        d.shift = all;
        all += d.bits;
    }
    return all > most_bits ? TAL_ERR_TYPE : TAL_OK;
}

tal_err_t ordered_codes::put_in_order(digit* d, const tal_t* column, int64_t rows) {
    const uint64_t range = d->code.range();
    if (!range || range > std::max<uint64_t>(1 << 16, uint64_t(rows) / 2)) return TAL_ERR_TYPE;
    auto n = int64_t(range);
    buffer<uint64_t> codes(n);
    if (!codes) return TAL_ERR_OOM;
    std::iota(codes.get(), codes.get() + n, 0);
    ref texts = d->code.decode(0, codes.get(), n);
    if (texts.failed()) return tal_err_from_obj(texts);
    if (column->type == TAL_SYM) { // the guess may begin before the first one that there is, and go on behind the last
        with_ids(texts, [&]<class Id>(type_tag<Id>) {
            Id* const id = tal_data<Id>(texts);
            n = 0;
            for (int64_t i = 0; i < int64_t(range); ++i) {
                if (uint64_t(id[i]) >= tal_sym_count()) continue;
                codes[n] = uint64_t(i);
                id[n++] = id[i];
            }
            return 0;
        });
        texts->len = n;
    }
    sort_key key;
    if (const tal_err_t status = key.open(texts, false, true)) return status;
    buffer<int64_t> order(n);
    if (!order) return TAL_ERR_OOM;
    if (const tal_err_t status = sort_rows(&key, 1, n, order.get())) return status;
    d->code_at.resize(size_t(n));
    for (int64_t i = 0; i < n; ++i) d->code_at[size_t(i)] = uint32_t(codes[order[i]]);
    d->place.assign(size_t(range), 0);
    for (int64_t i = 0; i < n; ++i) d->place[d->code_at[size_t(i)]] = uint32_t(i);
    return TAL_OK;
}

bool ordered_codes::codes(const row_block& block, uint64_t* low, uint8_t* high) const {
    uint64_t mine[block_rows];
    const int64_t n = block.n;
    std::fill_n(low, n, 0);
    if (all > 64) std::fill_n(high, n, 0);
    for (const digit& d : digits) {
        if (!d.code.codes(block, mine)) return false;
        if (!d.place.empty()) {
            const uint32_t* const place = d.place.data();
            for (int64_t i = 0; i < n; ++i) mine[i] = place[mine[i]];
        }
        const int shift = d.shift;
        for (int64_t i = 0; shift < 64 && i < n; ++i) low[i] |= mine[i] << shift;
        if (shift + d.bits <= 64) continue;
        const int below = std::max(0, 64 - shift), above = std::max(0, shift - 64);
        for (int64_t i = 0; i < n; ++i) high[i] |= uint8_t(mine[i] >> below << above);
    }
    return true;
}

ref ordered_codes::decode(int k, const uint64_t* low, const uint8_t* high, int64_t n) const {
    const digit& d = digits[size_t(k)];
    buffer<uint64_t> mine(n);
    if (!mine) return tal_oom();
    const uint64_t mask = d.bits ? ~uint64_t{0} >> (64 - d.bits) : 0;
    const int shift = d.shift;
    for (int64_t i = 0; i < n; ++i) mine[i] = shift < 64 ? low[i] >> shift & mask : 0;
    if (shift + d.bits > 64) {
        const int below = std::max(0, 64 - shift), above = std::max(0, shift - 64);
        for (int64_t i = 0; i < n; ++i) mine[i] |= uint64_t{high[i]} >> above << below & mask;
    }
    for (int64_t i = 0; !d.code_at.empty() && i < n; ++i) mine[i] = d.code_at[mine[i]];
    return d.code.decode(0, mine.get(), n);
}
