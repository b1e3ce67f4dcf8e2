/*
 * Turns the key columns of a row into one integer. Each column is a digit, the distance of its
 * word from a base, and the digits are put together with strides, so that equal codes mean equal
 * keys. open() measures the digits with fit(), on large inputs from a sample; codes() then works
 * block by block and answers false when a value lies outside of what the sample suggested, and
 * decode() goes back from codes to items. Where the digits need more than 64 bits, codes are
 * hashes, and different keys may share one.
 */
#include "ops/keys/key_codes.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <numeric>
#include <span>
#include <sys/random.h>

#include "mem/extremes.h"
#include "ops/items/lanes.h"
#include "ops/keys/code_table.h"
#include "runtime/pool.h"

const uint64_t code_seed = [] {
    uint64_t seed = 0;
    // Does not wait for the system's random source at an early start; a fixed number steps in when
    // it gives nothing.
    return getrandom(&seed, sizeof seed, GRND_NONBLOCK) == sizeof seed ? seed : 0x2545f4914f6cdd1d;
}();

namespace {

constexpr int64_t guess_from = 1 << 21; // rows from which on some of them stand for all
constexpr int64_t sampled_blocks = 64;
constexpr int64_t worth_steps = 1 << 14; // rows, and the values that they may have
constexpr double finest_units = 10'000;

constexpr uint64_t top_bit = uint64_t{1} << 63;

bool is_codable(const tal_t* column) {
    return tal_is_vector(column) && column->type != TAL_STR && column->type != TAL_GUID;
}
bool may_have_nulls(const tal_t* column) { return column->type != TAL_SYM && tal_may_have_nulls(column); }

struct word_range {
    // Starts the wrong way round, so that low > high still says that no value was met.
    uint64_t low = ~uint64_t{0}, high = 0;
};

template <class T, bool Nulls>
FOR_EACH_PROCESSOR word_range range_of(const typename T::item* x, int64_t n) {
    word_range r;
    if constexpr (T::is_float) {
        for (int64_t i = 0; i < n; ++i) {
            if (Nulls && T::is_null(x[i])) continue;
            uint64_t w = key_word<T>(x[i]);
            r.low = std::min(r.low, w), r.high = std::max(r.high, w);
        }
    } else {
        using item = typename T::item;
        using word = std::make_unsigned_t<item>;
        constexpr item least = std::numeric_limits<item>::min();
        constexpr bool nulls = Nulls && T::is_null(T::null());
        // For 16 bits, the null -32768 becomes 65535, -32767 becomes 0 and 5 becomes 32772. So the
        // minimum passes over nulls without a branch, and the maximum does so anyway, as the null
        // is the smallest item.
        constexpr word one_less = nulls; // makes the null, which is the smallest, the greatest
        word low = ~word{0};
        item high = least;
        for (int64_t i = 0; i < n; ++i) {
            low = std::min(low, word(word(x[i]) - word(least) - one_less));
            high = std::max(high, x[i]);
        }
        const auto lowest = item(low + word(least) + one_less);
        // If low never left its start there were only nulls, and r stays empty.
        if (lowest <= high && (!nulls || low != word(~word{0}))) r = {key_word<T>(lowest), key_word<T>(high)};
    }
    return r;
}

// Counts floats in units, if they are decimals that come back from it to the last bit; false when one is not, and for nulls
// that are not expected.
template <class T>
FOR_EACH_PROCESSOR bool count_units(const typename T::item* x, int64_t n, double units, bool nulls, int64_t* out) {
    constexpr double shift = 0x1.8p52; // where floats are a whole number apart
    uint64_t odd = 0;
    for (int64_t i = 0; i < n; ++i) {
        // Adding the shift rounds to a whole number that sits in the lowest bits of the float, so
        // the difference of the two bit patterns is that number. In units of 10,000, 12.34 gives
        // 123400, and dividing back must give the same float. With units of 1, 2.5 rounds to 2 and
        // is refused.
        const double value = x[i], scaled = value * units, shifted = scaled + shift;
        const bool null = value != value, fits = (shifted - shift) / units == value && std::fabs(scaled) < 0x1p50;
        odd |= uint64_t(null ? !nulls : !fits);
        out[i] = null ? type_row<TAL_I64>::null() : std::bit_cast<int64_t>(shifted) - std::bit_cast<int64_t>(shift);
    }
    return !odd;
}

template <class T>
void add_to_hash(const typename T::item* x, int64_t n, uint64_t* out) {
    // Hashing before each addition makes the order of the columns count, so that (1, 2) and (2, 1)
    // differ.
    for (int64_t i = 0; i < n; ++i) out[i] = code_hash(out[i]) + (T::is_null(x[i]) ? 0 : key_word<T>(x[i]));
}

// Answers the bits that were set outside of what the range allows.
template <class T, bool Nulls, bool Only, class Code>
FOR_EACH_PROCESSOR uint64_t add_digit(const typename T::item* x, int64_t n, uint64_t base, uint64_t stride, Code* out) {
    uint64_t seen = 0;
    for (int64_t i = 0; i < n; ++i) {
        // A value below the base wraps to a huge digit, so one mask finds values on both sides of
        // the range: with base 100, the word 99 gives 2^64 - 1.
        uint64_t digit = key_word<T>(x[i]) - base;
        if constexpr (Nulls) { // whose digit is 0: a value that would get it lies below the range
            const bool null = T::is_null(x[i]);
            seen |= digit == 0 ? ~uint64_t{0} : 0;
            digit = null ? 0 : digit;
        }
        seen |= digit;
        if constexpr (Only) out[i] = Code(digit);
        else out[i] += Code(digit) * Code(stride);
    }
    return seen;
}

// The same in steps. Times its inverse, a multiple of an odd number is the quotient, and nothing else is that small: the
// range is known to end before.
template <class T, bool Nulls, class Code>
FOR_EACH_PROCESSOR uint64_t add_steps(const typename T::item* x, int64_t n, uint64_t low, uint64_t step,
                                      uint64_t inverse, uint64_t stride, Code* out) {
    const int zeros = std::countr_zero(step);
    uint64_t seen = 0;
    for (int64_t i = 0; i < n; ++i) {
        const uint64_t product = (key_word<T>(x[i]) - low) * inverse;
        // Rotates by the factors of two in the step. For step 60 the odd part is 15: a distance of
        // 180 times the inverse of 15 is 12, and 12 rotated by 2 is 3 steps. A distance that lacks
        // the factors of two has low bits set, which land at the top and show as out of range. The
        // test for zeros avoids a shift by 64.
        uint64_t steps = product >> zeros | (zeros ? product << (64 - zeros) : 0);
        // Nulls take digit 0 and values start from 1. A null is kept out of `seen`, where its bits
        // would look like a value out of range.
        if (Nulls && T::is_null(x[i])) steps = ~uint64_t{0}; // with one added, 0
        else seen |= steps;
        out[i] += Code(steps + Nulls) * Code(stride);
    }
    return seen;
}

} // namespace

tal_err_t key_codes::open(tal_t* const* columns, int n, const row_set& rows) {
    if (n > key_limit) return TAL_ERR_LIMIT;
    count = n;
    // Only the address is kept, so the rows must outlive these codes.
    set = &rows;
    for (int k = 0; k < n; ++k) {
        if (!is_codable(columns[k])) return TAL_ERR_TYPE;
        digits[k] = {.column = columns[k], .nulls = may_have_nulls(columns[k])};
    }
    const tal_err_t status = fit(false);
    // A type error from fit() says that the digits do not go into 64 bits, which hashes solve;
    // other errors go to the caller. Columns that cannot be coded at all have returned above.
    if (status != TAL_ERR_TYPE) return status;
    hash_anew();
    return TAL_OK;
}

void key_codes::hash_anew() {
    // When codes are hashes already, the next ones use all 64 bits, and a new salt changes every
    // code. The lowest bit keeps the salt from being 0.
    hash_bits = hashed() ? ~uint64_t{0} : first_hash_bits;
    salt = code_hash(salt + 1) | 1;
    all = 0;
    in_order = false;
}

void key_codes::hash(const row_block& block, uint64_t* out) const {
    alignas(64) uint64_t scratch[block_rows];
    std::fill_n(out, block.n, salt);
    for (const digit& d : std::span(digits, size_t(count))) {
        with_key_items(d.column, [&]<class T>(type_tag<T>) {
            if constexpr (T::cls != type_class::guid)
                add_to_hash<T>(static_cast<const typename T::item*>(block_items(d.column, block, scratch)), block.n,
                               out);
        });
    }
    for (int64_t i = 0; i < block.n; ++i) out[i] = code_hash(out[i]) & hash_bits;
}

bool key_codes::are_at_hand() const {
    constexpr uint64_t few = 1 << 21;
    // `all` is 0 for hashes and for a full 64 bits, and neither counts as few.
    bool kept = all && all <= few && !hashed();
    each_column([&](const tal_t* x) { kept &= !is_in_pieces(x) && x->rc > 1; });
    return kept;
}

// Puts one more column below the digits of other codes: with a range of 7 for the new one, strides
// of 10 and 1 become 70 and 7, and the old code c becomes 7 * c + digit. The new column is
// measured in full, without steps, over the same rows as the others.
tal_err_t key_codes::open(const key_codes& keys, tal_t* column) {
    *this = keys;
    if (count == key_limit) return TAL_ERR_LIMIT;
    if (!is_codable(column)) return TAL_ERR_TYPE;
    digit& last = digits[count++] = {.column = column, .stride = 1, .nulls = may_have_nulls(column)};
    if (tal_err_t status = fit(last, false, false)) return status;
    // A range of 0 stands for 2^64 values and keys.all is 0 for hashes, so neither leaves room for
    // another digit.
    if (!last.range || __builtin_mul_overflow(all, last.range, &all) || !keys.all) return TAL_ERR_TYPE;
    for (int k = 0; k < count - 1; ++k) digits[k].stride *= last.range;
    in_order = false;
    return TAL_OK;
}

tal_err_t key_codes::fit(bool look_at_all) {
    in_order = true;
    // A look at all rows neither guesses nor uses steps or units, so codes() cannot answer false
    // after it.
    bool guess = !look_at_all && set->extent() >= guess_from;
    int lowest_first[key_limit];
    for (int k = count - 1; k >= 0; --k) { // the first column is the highest digit
        if (tal_err_t status = fit(digits[k], guess, !look_at_all)) return status;
        in_order &= digits[k].column->type != TAL_SYM && digits[k].column->type != TAL_ENUM;
        lowest_first[count - 1 - k] = k;
    }
    // Bars of time come one after the other, with all symbols in each: so the codes of rows that are near are, too.
    if (!in_order)
        std::stable_partition(lowest_first, lowest_first + count, [&](int k) { return digits[k].step == 1; });
    __extension__ using wide = unsigned __int128;
    // Twice 64 bits wide, so that a product just above the limit can still be told from one that
    // fits. Ranges of 4, 10 and 5, with the first column highest, give strides of 50, 5 and 1 and
    // 200 codes in all.
    wide product = 1;
    for (int i = 0; i < count; ++i) {
        digit& d = digits[lowest_first[i]];
        // Groups that are a power of two apart would all need the same few lines of the cache.
        if (i < count - 1 && d.beyond && d.range >= 64) d.range += 8;
        d.stride = std::max<uint64_t>(uint64_t(product), 1); // above 64 bits only a digit that is always 0 has room
        const bool beyond = __builtin_mul_overflow(product, d.range ? wide(d.range) : wide(1) << 64, &product);
        if (beyond || product > wide(1) << 64) {
            // Margins and powers of two widen a guess, so it may fail where the true ranges fit.
            // If the values met leave that open, all rows are read before giving up.
            return guess && least_range() < 0x1.1p64 ? fit(true) : TAL_ERR_TYPE; // all rows can only have more
        }
    }
    // Exactly 2^64 codes become 0 here.
    all = uint64_t(product);
    return TAL_OK;
}

double key_codes::least_range() const {
    double met = 1;
    for (const digit& each : std::span(digits, size_t(count))) met *= each.met;
    return met;
}

double key_codes::spare_range() const {
    const bool plain = std::all_of(digits, digits + count, [](const digit& d) { return d.step == 1 && !d.units; });
    // With steps or units, `all` does not count plain words, so no spare codes are reported.
    return plain ? double(all) - least_range() : 0;
}

// f(type, items, n) for some rows from all over, until it answers false. Words of floats are numbers of units.
template <class F>
void key_codes::each_sample(const digit& d, F&& f) const {
    // Rounded down to a multiple of 64. fit() asks for samples only from 2^14 rows on, where the
    // blocks start at least 256 rows apart.
    const int64_t extent = set->extent(), apart = extent / sampled_blocks / 64 * 64;
    with_key_items(d.column, [&]<class T>(type_tag<T> type) {
        if constexpr (T::cls != type_class::guid) {
            int64_t rows[block_rows];
            alignas(64) typename T::item scratch[block_rows];
            for (int64_t b = 0; b < sampled_blocks; ++b) {
                const row_block some = set->block(b * apart, std::min(extent, b * apart + block_rows / 16), rows);
                if (!f(type, static_cast<const typename T::item*>(block_items(d.column, some, scratch)), some.n))
                    return;
            }
        }
    });
}

// The coarsest units that some rows are counted in; 0 for other columns.
double key_codes::units_of(const digit& d) const {
    double units = 1;
    each_sample(d, [&]<class T>(type_tag<T>, const auto* x, int64_t n) {
        if constexpr (T::is_float) {
            // Tries 1, then 10,000, then gives up, and never returns to a unit that failed. The
            // sample proves nothing about other rows, so codes() tests each float again.
            int64_t whole[block_rows];
            while (units && !count_units<T>(x, n, units, d.nulls, whole)) units = units == 1 ? finest_units : 0;
        } else {
            units = 0;
        }
        return units != 0;
    });
    return units;
}

// How far the words of some rows lie apart, in steps from the lowest.
uint64_t key_codes::step_from(const digit& d, uint64_t low) const {
    uint64_t step = 0;
    const auto look = [&]<class T>(type_tag<T>, const typename T::item* x, int64_t n) {
        for (int64_t i = 0; i < n && step != 1; ++i) {
            const uint64_t distance = T::is_null(x[i]) ? 0 : key_word<T>(x[i]) - low;
            // The words 1000, 1060 and 1150 lie 60 and 150 above the lowest, which gives a step of
            // 30. The division first spares the slower gcd when the step already fits, and a step
            // of 1 ends the search.
            if (distance && (!step || distance % step)) step = std::gcd(step, distance);
        }
        return step != 1;
    };
    each_sample(d, [&]<class T>(type_tag<T> type, const auto* x, int64_t n) {
        if constexpr (!T::is_float) return look(type, x, n);
        else if (!d.units) return false;
        else {
            int64_t whole[block_rows];
            count_units<T>(x, n, d.units, d.nulls, whole);
            return look(type_tag<type_row<TAL_I64>>(), whole, n);
        }
    });
    // No distance at all leaves 0, by which fit() could not divide.
    return std::max<uint64_t>(step, 1);
}

tal_err_t key_codes::fit(digit& d, bool guess, bool may_step) const {
    int64_t extent = set->extent(), step = extent / sampled_blocks / 64 * 64;
    word_range all_rows;
    bool ran = with_key_items(d.column, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::guid) {
            return false;
        } else {
            std::atomic<uint64_t> low = all_rows.low, high = all_rows.high;
            auto look = [&](int64_t start, int64_t end) {
                int64_t rows[block_rows];
                alignas(64) typename T::item scratch[block_rows];
                for (int64_t at = start; at < end; at += block_rows) {
                    row_block b = set->block(at, end, rows);
                    auto* x = static_cast<const typename T::item*>(block_items(d.column, b, scratch));
                    word_range r = d.nulls ? range_of<T, true>(x, b.n) : range_of<T, false>(x, b.n);
                    keep_least(low, r.low);
                    keep_greatest(high, r.high);
                }
            };
            bool done = true;
            if (guess) { // on all threads, as rows of a compressed file take long to come
                done = parallel_each(sampled_blocks + 1, [&](uint32_t, int64_t b) {
                    // The extra block reads the very end, where a column that ascends has its
                    // greatest values.
                    const int64_t start = b < sampled_blocks ? b * step : (extent - 1) / 64 * 64;
                    look(start, std::min(extent, start + block_rows));
                });
            } else {
                done = parallel_range(extent, [&](uint32_t, int64_t start, int64_t end) { look(start, end); });
            }
            all_rows = {low, high};
            return done;
        }
    });
    if (!ran) return TAL_ERR_CANCEL;
    // Low is 1 and not 0, because one is taken off below to make room for nulls.
    if (all_rows.low > all_rows.high) all_rows = {1, 1}; // no value at all
    d.units = may_step && extent >= worth_steps ? units_of(d) : 0;
    if (d.units) {
        const auto in_units = [&](uint64_t word) {
            return key_word<type_row<TAL_I64>>(std::llround(key_item<type_row<TAL_F64>>(word) * d.units));
        };
        // From here on the range counts units, as the items do after count_units().
        all_rows = {in_units(all_rows.low), in_units(all_rows.high)};
    }
    uint64_t span = all_rows.high - all_rows.low;
    d.beyond = 0;
    d.met = double(span) + 1 + d.nulls;
    d.step = may_step && span >= worth_steps && extent >= worth_steps ? step_from(d, all_rows.low) : 1;
    // The number of steps must stay far below 2^64 / step, since the product for a distance that
    // is no multiple starts there. The factor 8 leaves room for the margins and the rounding up to
    // a power of two.
    if (d.step > 1 && span / d.step < ~uint64_t{0} / d.step / 8) {
        span /= d.step;
        d.met = double(span) + 1 + d.nulls;
        const uint64_t margin = guess && span >= sampled_blocks * block_rows / 64 ? span / 16 : 0;
        // Moves down by whole steps only, or the distances would no longer be multiples, and by no
        // more than low - 1, so that it cannot wrap.
        d.base = all_rows.low - std::min(margin, (all_rows.low - 1) / d.step) * d.step;
        span += 2 * margin;
        // With 1000 steps this is 1023, and any bit above the lowest ten says that a value is
        // outside.
        const uint64_t most = std::bit_ceil(span + 1) - 1;
        d.beyond = ~most;
        d.range = (guess ? most : span) + 1 + d.nulls;
        const uint64_t odd = d.step >> std::countr_zero(d.step);
        // An odd number is its own inverse in the lowest 3 bits: 15 * 15 = 225 = 28 * 8 + 1. Each
        // round doubles the bits that are right, from 3 to 6, 12, 24, 48 and beyond 64.
        d.inverse = odd;
        for (int bits = 3; bits < 64; bits *= 2) d.inverse *= 2 - odd * d.inverse; // right in twice as many bits
        return TAL_OK;
    }
    d.step = 1;
    if (guess) {
        // What was not looked at may lie a little outside, unless far more rows were seen than there are
        // values. A power of two makes the test one mask.
        uint64_t margin = span < sampled_blocks * block_rows / 64 ? 0 : span / 16;
        all_rows.low -= std::min(margin, all_rows.low - 1);
        span = span + 2 * margin + d.nulls;
        span = span > top_bit ? ~uint64_t{0} : std::bit_ceil(span + 1) - 1;
        d.beyond = ~span;
    } else if (__builtin_add_overflow(span, uint64_t(d.nulls), &span)) {
        // All 2^64 words and a null do not fit into one digit, and open() turns to hashes.
        return TAL_ERR_TYPE;
    }
    // Leaves digit 0 to nulls: words from 1000 to 1009 with nulls get base 999, digits 1 to 10 and
    // a range of 11.
    d.base = all_rows.low - d.nulls;
    d.range = span + 1;
    return TAL_OK;
}

// After false, `out` must not be used: some digit was cut off or a float did not fit its units.
template <class Code>
bool key_codes::codes(const row_block& block, Code* out) const {
    if constexpr (sizeof(Code) == sizeof(uint64_t)) {
        if (hashed()) return hash(block, out), true;
    }
    alignas(64) uint64_t scratch[block_rows];
    uint64_t beyond = 0;
    // Several columns add their digits up and need a start of 0; a single one without steps writes
    // its digit directly.
    if (count != 1) memset(out, 0, block.n * sizeof *out);
    for (int k = 0; k < count; ++k) {
        const digit& d = digits[k];
        const auto add = [&]<class T>(type_tag<T>, const typename T::item* x) {
            if (d.step != 1) {
                if (count == 1) memset(out, 0, block.n * sizeof *out);
                const auto add = d.nulls ? add_steps<T, true, Code> : add_steps<T, false, Code>;
                return add(x, block.n, d.base, d.step, d.inverse, count == 1 ? 1 : d.stride, out);
            }
            if (count == 1) {
                return d.nulls ? add_digit<T, true, true>(x, block.n, d.base, 1, out)
                               : add_digit<T, false, true>(x, block.n, d.base, 1, out);
            }
            return d.nulls ? add_digit<T, true, false>(x, block.n, d.base, d.stride, out)
                           : add_digit<T, false, false>(x, block.n, d.base, d.stride, out);
        };
        beyond |= with_key_items(d.column, [&]<class T>(type_tag<T> type) {
            if constexpr (T::cls == type_class::guid) {
                return uint64_t{0};
            } else {
                auto* x = static_cast<const typename T::item*>(block_items(d.column, block, scratch));
                if constexpr (T::is_float) {
                    int64_t whole[block_rows];
                    if (d.units && !count_units<T>(x, block.n, d.units, d.nulls, whole)) return ~uint64_t{0};
                    if (d.units) return d.beyond & add(type_tag<type_row<TAL_I64>>(), whole);
                }
                // Only bits that a guess ruled out count; after a full look the mask is 0.
                return d.beyond & add(type, x);
            }
        });
    }
    return beyond == 0;
}
template bool key_codes::codes(const row_block&, uint32_t*) const;
template bool key_codes::codes(const row_block&, uint64_t*) const;

// Undoes codes() for column k and makes no sense for hashes. With strides 50, 5 and 1 and ranges
// 4, 10 and 5, the code 137 gives 137 / 50 = 2, then 27 % 10 = 7, then 137 % 5 = 2.
ref key_codes::decode(int k, const uint64_t* codes, int64_t n) const {
    const digit& d = digits[k];
    ref out = tal_vec_like(d.column, n);
    if (out.failed()) return out;
    std::atomic<bool> null = false;
    const bool alone = count == 1;
    bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        with_key_items(d.column, [&]<class T>(type_tag<T>) {
            bool any = false;
            if constexpr (T::cls != type_class::guid) {
                auto* items = tal_data<typename T::item>(out);
                for (int64_t i = start; i < end; ++i) {
                    uint64_t value = codes[i];
                    if (!alone) {
                        value /= d.stride;
                        // A range of 0 means all 64 bits, and there is nothing to cut off.
                        if (d.range) value %= d.range;
                    }
                    bool is_null = d.nulls && value == 0;
                    any |= is_null;
                    // The digit of a null wraps round here, which does no harm, as is_null was
                    // taken before and decides below.
                    if (d.step != 1) value = (value - d.nulls) * d.step;
                    if (T::is_float && d.units && !is_null)
                        items[i] = typename T::item(double(key_item<type_row<TAL_I64>>(value + d.base)) / d.units);
                    else items[i] = is_null ? T::null() : key_item<T>(value + d.base);
                }
            }
            if (any) null.store(true, std::memory_order_relaxed);
        });
    });
    if (!ran) return tal_error("cancel", nullptr);
    if (null) out->attrs |= TAL_ATTR_HAS_NULLS;
    return out;
}
