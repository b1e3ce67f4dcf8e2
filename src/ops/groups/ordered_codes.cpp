/*
 * Packs the key columns of a row into bit fields of one wide number and takes them apart again.
 * open() and measure() find the range of each column and end in fit(), which ranks texts and gives
 * each column its width and shift; codes() and decode() rely on both. When codes() returns false,
 * measure() has to follow and all rows must be coded anew, because widths, shifts and ranks may
 * have changed.
 */
#include "ops/groups/ordered_codes.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "ops/order/sort.h"

static bool is_text(const tal_t* column) { return column->type == TAL_SYM || column->type == TAL_ENUM; }

// Keeps a pointer to `rows`, which must live as long as measure() may be called. After a first
// error the other columns are not opened.
tal_err_t ordered_codes::open(const key_codes& keys, const row_set& rows) {
    set = &rows;
    digits.clear();
    digits.reserve(key_limit);
    tal_err_t status = TAL_OK;
    keys.each_column([&](tal_t* column) {
        digit& d = digits.emplace_back();
        if (!status) status = d.code.open(&column, 1, rows);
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
        const tal_err_t status = is_text(column) ? put_in_order(&d) : TAL_OK;
        if (status) return status;
        const uint64_t range = d.code_at.empty() ? d.code.range() : d.code_at.size();
        // The largest code is range - 1: a range of 5 needs 3 bits, a range of 1 none. A range of
        // 0 takes the full 64.
        d.bits = range ? int(std::bit_width(range - 1)) : 64;
        d.shift = all;
        all += d.bits;
    }
    // The first word is full where there are others: by it the rows are dealt out.
    count = all > 72 ? (all - 72 + 63) / 64 + 1 : 1;
    // With 100 bits there are 2 words and every shift grows by 36, so the number ends at bit 136
    // and what stays empty is at the bottom of the last word.
    for (digit& d : digits) d.shift += count > 1 ? 64 * count + 8 - all : 0;
    return TAL_OK;
}

// Only the texts that occur: others may have come between them, in any number.
tal_err_t ordered_codes::find_met(digit* d, buffer<uint8_t>* met) const {
    for (const bool last : {false, true}) {
        const uint64_t range = d->code.range();
        // The table has a byte for each code, so it may have 65536 entries, or half the number of
        // rows if that is more.
        if (!range || range > std::max<uint64_t>(1 << 16, uint64_t(set->count()) / 2)) return TAL_ERR_TYPE;
        *met = buffer<uint8_t>::zeroed(int64_t(range));
        if (!*met) return TAL_ERR_OOM;
        std::atomic<bool> outside = false;
        const bool ran = set->each_block([&, mark = met->get()](uint32_t, int64_t, const row_block& b) {
            uint64_t code[block_rows];
            if (!d->code.codes(b, code)) return outside.store(true);
            for (int64_t i = 0; i < b.n; ++i) { // most are marked soon, and then nobody has to write
                if (!__atomic_load_n(&mark[code[i]], __ATOMIC_RELAXED))
                    __atomic_store_n(&mark[code[i]], uint8_t{1}, __ATOMIC_RELAXED);
            }
        });
        if (!ran) return TAL_ERR_CANCEL;
        if (!outside || last) return outside ? TAL_ERR_TYPE : TAL_OK;
        if (const tal_err_t status = d->code.measure()) return status;
    }
    return TAL_OK;
}

// If codes 2, 5, 7 occur and stand for "b", "c", "a", then `code_at` becomes 7, 2, 5, and `place`
// has 0 at 7, 1 at 2 and 2 at 5.
tal_err_t ordered_codes::put_in_order(digit* d) const {
    buffer<uint8_t> met;
    if (const tal_err_t status = find_met(d, &met)) return status;
    const auto range = int64_t(d->code.range());
    std::vector<uint64_t> codes;
    for (int64_t i = 0; i < range; ++i) {
        if (met[i]) codes.push_back(uint64_t(i));
    }
    const auto n = int64_t(codes.size());
    const ref texts = d->code.decode(0, codes.data(), n);
    if (texts.failed()) return tal_err_from_obj(texts);
    sort_key key;
    if (const tal_err_t status = key.open(texts, false, true)) return status;
    buffer<int64_t> order(n);
    if (!order) return TAL_ERR_OOM;
    if (const tal_err_t status = sort_rows(&key, 1, n, order.get())) return status;
    d->code_at.resize(size_t(n));
    // Codes that were not met also get place 0, so codes() may be asked only about rows of the set
    // that was looked at.
    d->place.assign(size_t(range), 0);
    for (int64_t i = 0; i < n; ++i) {
        d->code_at[size_t(i)] = uint32_t(codes[size_t(order[i])]);
        d->place[d->code_at[size_t(i)]] = uint32_t(i);
    }
    return TAL_OK;
}

bool ordered_codes::codes(const row_block& block, uint64_t* word, int64_t apart, uint8_t* high) const {
    uint64_t mine[block_rows];
    const int64_t n = block.n;
    for (int w = 0; w < count; ++w) std::fill_n(word + w * apart, n, 0);
    if (all > 64) std::fill_n(high, n, 0);
    for (const digit& d : digits) {
        if (!d.code.codes(block, mine)) return false;
        // A column with one value adds no bits, but its codes had to be read to notice a value
        // outside.
        if (!d.bits) continue;
        if (!d.place.empty()) {
            const uint32_t* const place = d.place.data();
            for (int64_t i = 0; i < n; ++i) mine[i] = place[mine[i]];
        }
        // Shifts count from the lowest bit of the last word. With 2 words, shift 70 is bit 6 of
        // word 0; with 1 word, shift 66 is bit 2 of `high`.
        const int w = count - 1 - d.shift / 64, shift = d.shift % 64; // -1 is above the words
        uint64_t* const here = word + w * apart;
        for (int64_t i = 0; w >= 0 && i < n; ++i) here[i] |= mine[i] << shift;
        for (int64_t i = 0; w < 0 && i < n; ++i) high[i] |= uint8_t(mine[i] << shift);
        if (shift + d.bits <= 64) continue;
        // What does not fit goes to the word above: 10 bits at shift 60 leave 4 here and 6 there.
        // `shift` cannot be 0 then, so 64 - shift stays below 64.
        for (int64_t i = 0; w > 0 && i < n; ++i) here[i - apart] |= mine[i] >> (64 - shift);
        for (int64_t i = 0; w == 0 && i < n; ++i) high[i] |= uint8_t(mine[i] >> (64 - shift));
    }
    return true;
}

ref ordered_codes::decode(int k, const uint64_t* word, int64_t apart, const uint8_t* high, int64_t n) const {
    const digit& d = digits[size_t(k)];
    buffer<uint64_t> mine = buffer<uint64_t>::zeroed(n);
    if (!mine) return tal_oom();
    const int w = count - 1 - d.shift / 64, shift = d.shift % 64;
    const uint64_t* const here = word + w * apart;
    for (int64_t i = 0; d.bits && i < n; ++i) mine[i] = (w < 0 ? high[i] : here[i]) >> shift;
    for (int64_t i = 0; shift + d.bits > 64 && i < n; ++i) mine[i] |= (w ? here[i - apart] : high[i]) << (64 - shift);
    // Cuts off the columns above. Without bits the shift would be 64, which is undefined; the code
    // is then 0, which is right for the one value.
    for (int64_t i = 0; d.bits && i < n; ++i) mine[i] &= ~uint64_t{0} >> (64 - d.bits);
    for (int64_t i = 0; !d.code_at.empty() && i < n; ++i) mine[i] = d.code_at[mine[i]];
    return d.code.decode(0, mine.get(), n);
}
