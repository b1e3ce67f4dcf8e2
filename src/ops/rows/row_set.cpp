/*
 * Holds a selection of rows as a span, a list of row numbers or a bitmap, and turns one form into
 * another. Blocks of a selection go to readers as a start, as row numbers or as numbers with
 * marks, whichever is cheapest to read from. A bitmap comes with running counts, one for each
 * task's stretch of rows, by which keep() and numbers() find a place without counting from the
 * beginning. Failed allocations become a set of kind `failed`, which numbers() reports as out of
 * memory.
 */
#include "ops/rows/row_set.h"

#include <array>
#include <bit>
#include <cstring>
#include <numeric>

#ifdef __x86_64__
#include <immintrin.h>
#endif

row_set row_set::unmade(int64_t of) {
    row_set s;
    s.how = kind::failed;
    s.total = of;
    return s;
}

row_set row_set::span(int64_t start, int64_t end, int64_t of) {
    row_set s;
    s.first = start;
    s.selected = std::max<int64_t>(end - start, 0);
    s.total = of;
    return s;
}

row_set row_set::list(ref long_vector, int64_t of) {
    if (long_vector.failed()) return unmade(of);
    row_set s;
    s.how = kind::list;
    s.selected = long_vector->len;
    s.total = of;
    s.chosen = std::move(long_vector);
    return s;
}

row_set row_set::ascending_list(ref long_vector, int64_t of) {
    row_set s = list(std::move(long_vector), of);
    // The numbers ascend without repeats, so as many as there are rows can only be all of them.
    if (!s.failed() && s.selected == of) return all(of);
    s.in_order = true;
    return s;
}

namespace {

constexpr int64_t task_words = tal_task_items / 64;

// The places of the set bits of each byte, one after the other.
constexpr auto places_in_byte = [] {
    std::array<std::array<uint8_t, 8>, 256> all{};
    for (int byte = 0; byte < 256; ++byte) {
        for (int bit = 0, k = 0; bit < 8; ++bit) {
            if (byte >> bit & 1) all[size_t(byte)][size_t(k++)] = uint8_t(bit);
        }
    }
    return all;
}();

bool are_set(const uint64_t* words, int64_t n) {
    int64_t w = 0;
    while (w < n / 64 && words[w] == ~uint64_t{0}) ++w;
    // The last word must have exactly the low bits set: for n = 70 it has to be 63. A bit beyond n
    // makes the answer false.
    return w == n / 64 && (n % 64 == 0 || words[w] == (uint64_t{1} << (n % 64)) - 1);
}

// Some processors move the marked items of a register together. Items of 4 and 8 bytes, and the numbers of the rows.
#ifdef __x86_64__
#define WIDE [[gnu::target("avx512f")]]
const bool is_wide = __builtin_cpu_supports("avx512f");

WIDE void copy_8(const uint64_t* from, const uint64_t* marks, int64_t n, uint64_t* to) {
    // Here n counts the marked items, not the rows, and must match the marks, or the loop would
    // run past them. While 8 places are left a whole register is stored and the next one
    // overwrites its surplus; after that only `count` items are, so nothing is written beyond to +
    // n. The masked load leaves unmarked places unread.
    for (int64_t i = 0; i < n; from += 64) {
        const uint64_t word = *marks++; // what is written to might be marks, for all that the compiler knows
        for (int k = 0; k < 64; k += 8) {
            __builtin_prefetch(from + k + bytes_ahead / 8);
            const auto here = __mmask8(word >> k);
            const int count = std::popcount(here);
            const __m512i items = _mm512_maskz_compress_epi64(here, _mm512_maskz_loadu_epi64(here, from + k));
            if (n - i >= 8) _mm512_storeu_si512(to + i, items);
            else _mm512_mask_storeu_epi64(to + i, __mmask8((1u << count) - 1), items);
            i += count;
        }
    }
}

WIDE void copy_4(const uint32_t* from, const uint64_t* marks, int64_t n, uint32_t* to) {
    for (int64_t i = 0; i < n; from += 64) {
        const uint64_t word = *marks++;
        for (int k = 0; k < 64; k += 16) {
            __builtin_prefetch(from + k + bytes_ahead / 4);
            const auto here = __mmask16(word >> k);
            const int count = std::popcount(here);
            const __m512i items = _mm512_maskz_compress_epi32(here, _mm512_maskz_loadu_epi32(here, from + k));
            if (n - i >= 16) _mm512_storeu_si512(to + i, items);
            else _mm512_mask_storeu_epi32(to + i, __mmask16((1u << count) - 1), items);
            i += count;
        }
    }
}

WIDE int64_t expand_wide(const uint64_t* words, int64_t n, int64_t row, int64_t* out) {
    int64_t i = 0;
    __m512i rows = _mm512_add_epi64(_mm512_set1_epi64(row), _mm512_set_epi64(7, 6, 5, 4, 3, 2, 1, 0));
    for (int64_t w = 0; w < n; ++w) {
        for (int k = 0; k < 64; k += 8) {
            const auto here = __mmask8(words[w] >> k);
            // Never beyond block_rows: no more are written than were looked at.
            _mm512_storeu_si512(out + i, _mm512_maskz_compress_epi64(here, rows));
            i += std::popcount(here);
            rows = _mm512_add_epi64(rows, _mm512_set1_epi64(8));
        }
    }
    return i;
}
#undef WIDE
#else
// With this constant can_copy_marked() says no and expand() does the work of expand_wide(); the
// empty functions only let the calls compile.
constexpr bool is_wide = false;
void copy_8(const uint64_t*, const uint64_t*, int64_t, uint64_t*) {}
void copy_4(const uint32_t*, const uint64_t*, int64_t, uint32_t*) {}
int64_t expand_wide(const uint64_t*, int64_t, int64_t, int64_t*) { return 0; }
#endif

// Writes the numbers of the set bits of these words; `row` is that of the first bit. There is room for block_rows.
int64_t expand(const uint64_t* words, int64_t n, int64_t row, int64_t* out) {
    int64_t* at = out;
    const int64_t* const last = out + block_rows - 64; // up to there, more may be written than is meant
    for (int64_t w = 0; w < n; ++w, row += 64) {
        uint64_t bits = words[w];
        if (std::popcount(bits) < 12 || at > last) {
            for (; bits; bits &= bits - 1) *at++ = row + std::countr_zero(bits);
            continue;
        }
        for (int64_t first = row; bits; bits >>= 8, first += 8) {
            const auto& places = places_in_byte[bits & 255];
            // All 8 places are written but only the set ones are kept. Byte 00100100 at first = 64
            // writes 66 and 69, then six surplus numbers that the next byte overwrites.
            for (int k = 0; k < 8; ++k) at[k] = first + places[size_t(k)];
            at += std::popcount(bits & 255);
        }
    }
    return at - out;
}

// Bit k of the flags at the place of the k-th set bit.
inline uint64_t spread(uint64_t flags, uint64_t places) {
    // Flags 101 with places 11010 give 10010: the first flag goes to bit 1, the second is not set,
    // the third goes to bit 4.
    if (places == ~uint64_t{0}) return flags;
    uint64_t out = 0;
    for (; flags; flags >>= 1, places &= places - 1) out |= flags & 1 ? places & -places : 0;
    return out;
}

} // namespace

// Bits past the last row must be zero, because whole words are counted. before[k] is the number of
// selected rows ahead of stretch k. A bitmap with every bit set is dropped in favour of all().
row_set row_set::bits(buffer<uint64_t> words, int64_t of) {
    row_set s;
    s.how = kind::bits;
    s.total = of;
    int64_t all_words = (of + 63) / 64;
    buffer<int64_t> before(all_words / task_words + 1);
    if (!words || !before) return unmade(of);
    for (int64_t w = 0; w < all_words; ++w) {
        if (w % task_words == 0) before[w / task_words] = s.selected;
        s.selected += std::popcount(words[w]);
    }
    if (s.selected == of) return all(of);
    s.marked = std::make_shared<const marks>(marks{std::move(words), std::move(before)});
    return s;
}

row_set row_set::share() const {
    row_set s;
    s.how = how;
    s.in_order = in_order;
    s.first = first, s.selected = selected, s.total = total;
    s.chosen = chosen.share();
    s.marked = marked;
    return s;
}

// `start` counts places in the selection, not rows: part(2, 3) of a span from row 10 is rows 12 to
// 14. A part of a bitmap becomes a list.
row_set row_set::part(int64_t start, int64_t n) const {
    if (start == 0 && n == selected) return share();
    if (how == kind::span) return span(first + start, first + start + n, total);
    ref rows = numbers();
    if (!rows.failed()) rows = tal_vec_slice(rows, start, n);
    return in_order || how == kind::bits ? ascending_list(std::move(rows), total) : list(std::move(rows), total);
}

row_set row_set::others() const {
    auto words = buffer<uint64_t>::zeroed((total + 63) / 64 + 1);
    if (!words) return unmade(total);
    if (how == kind::span) {
        if (first == 0) return span(selected, total, total);
        if (first + selected == total) return span(0, first, total);
        for (int64_t i = first; i < first + selected; ++i) words[i / 64] |= uint64_t{1} << (i % 64);
    } else if (how == kind::bits) {
        memcpy(words.get(), bitmap(), (total + 63) / 64 * 8);
    } else {
        for (int64_t row : items<int64_t>(chosen)) words[row / 64] |= uint64_t{1} << (row % 64);
    }
    for (int64_t w = 0; w < (total + 63) / 64; ++w) words[w] = ~words[w];
    // The complement also set the bits past the last row, which bits() would count. For 70 rows
    // the last word keeps its low 6.
    if (total % 64) words[total / 64] &= ~(~uint64_t{0} << (total % 64));
    return bits(std::move(words), total);
}

// For a bitmap `at` and `end` are rows, and `at` must be a multiple of 64; for spans and lists
// they are places in the selection. A block of a bitmap may therefore hold fewer than n rows, or
// none.
row_block row_set::block(int64_t at, int64_t end, int64_t* scratch) const {
    int64_t n = std::min(block_rows, end - at);
    if (how == kind::span) return {first + at, n};
    if (how == kind::list) return {at, n, tal_data<int64_t>(chosen) + at};
    return marked_rows(bitmap() + at / 64, at, n, scratch);
}

row_block marked_rows(const uint64_t* marks, int64_t at, int64_t n, int64_t* scratch) {
    if (are_set(marks, n)) return {at, n}; // no row is missing: they are read where they lie
    const int64_t count = count_marks(marks, n);
    // Below one marked row in eight the marks are not passed on and the reader goes by numbers.
    // For n = 1024 that is fewer than 128.
    if (!is_wide || count < n / 8) return {at, expand(marks, (n + 63) / 64, at, scratch), scratch};
    return {at, expand_wide(marks, (n + 63) / 64, at, scratch), scratch, marks};
}

bool can_copy_marked(uint32_t width) { return is_wide && (width == 4 || width == 8); }

void copy_marked(const void* from, uint32_t width, const uint64_t* marks, int64_t n, void* to) {
    // Any width but 8 is taken for 4, so can_copy_marked() has to be asked first.
    if (width == 8) copy_8(static_cast<const uint64_t*>(from), marks, n, static_cast<uint64_t*>(to));
    else copy_4(static_cast<const uint32_t*>(from), marks, n, static_cast<uint32_t*>(to));
}

row_set row_set::keep(const uint8_t* flags) const {
    if (in_order || selected <= block_rows) { // few rows: no bit for each of the others
        ref kept = tal_vec_of_len(TAL_I64, selected);
        if (kept.failed()) return unmade(total);
        int64_t* out = tal_data<int64_t>(kept);
        int64_t n = 0;
        for (int64_t at = 0; at < extent(); at += block_rows) {
            int64_t scratch[block_rows];
            const row_block b = block(at, extent(), scratch);
            for (int64_t i = 0; i < b.n; ++i, ++flags) {
                // Each row is written and `n` moves on only if it stays, which spares a branch
                // that is hard to predict. `n` never overtakes the rows read, so `selected` places
                // are enough.
                out[n] = b.rows ? b.rows[i] : b.start + i;
                n += *flags != 0;
            }
        }
        kept->len = n;
        return ascending_list(std::move(kept), total);
    }
    auto words = buffer<uint64_t>::zeroed((total + 63) / 64 + 1);
    if (!words) return unmade(total);
    // Words belong to one task, also where a stretch begins within one.
    const int64_t origin = how == kind::span ? first / 64 * 64 : 0, end = how == kind::span ? first + selected : total;
    bool done = parallel_range(end - origin, [&](uint32_t, int64_t task_start, int64_t task_end) {
        // There is one flag for each selected row, not for each bit, so a task has to know how
        // many selected rows come before its first word.
        int64_t place = how == kind::bits ? marked->before[task_start / tal_task_items] : 0;
        for (int64_t row = origin + task_start; row < origin + task_end; row += 64) {
            if (how == kind::bits) {
                const uint64_t here = bitmap()[row / 64];
                const int n = std::popcount(here);
                words[row / 64] = spread(pack_flags(flags + place, n), here);
                place += n;
            } else {
                const int64_t from = std::max(row, first), to = std::min(row + 64, end);
                // For a span from row 70 the first word begins at row 64: its flags start at the
                // first one and move up by 6 bits.
                words[row / 64] = pack_flags(flags + from - first, to - from) << (from - row);
            }
        }
    });
    return done ? bits(std::move(words), total) : unmade(total);
}

void row_set::numbers(int64_t place, int64_t n, int64_t* out) const {
    if (how == kind::span) return std::iota(out, out + n, first + place);
    if (how == kind::list) return (void)std::copy_n(tal_data<int64_t>(chosen) + place, n, out);
    const int64_t *const before = marked->before.get(), stretches = (total + tal_task_items - 1) / tal_task_items;
    // The last stretch with no more than `place` rows before it, which passes over empty ones:
    // with counts 0 5 5 9, place 5 lies in stretch 2.
    const int64_t stretch = std::upper_bound(before, before + stretches, place) - before - 1;
    int64_t skipped = place - before[stretch], w = stretch * task_words;
    for (; skipped >= std::popcount(bitmap()[w]); ++w) skipped -= std::popcount(bitmap()[w]);
    uint64_t word = bitmap()[w];
    for (; skipped; --skipped) word &= word - 1;
    const auto write = [&](int64_t* end) {
        for (; out < end; word &= word - 1) {
            while (!word) word = bitmap()[++w];
            *out++ = 64 * w + std::countr_zero(word);
        }
    };
    int64_t* const end = out + n;
    // Uses up the word begun, so that the loop below can start at a whole one.
    write(out + std::min<int64_t>(n, std::popcount(word)));
    for (constexpr int64_t beyond = 8; end - out > 64 + beyond;) { // as many more may be written as whole words have
        const uint64_t* const words = bitmap() + w + 1;
        int64_t some = 0, count = 0;
        // Takes another word only while 64 numbers and the surplus of a register still fit before
        // `end`, and no more words than expand() has room for. `word` is empty by now, so the last
        // write() goes on with the word after `w`.
        for (; some < block_rows / 64 && count + 64 + beyond <= end - out; ++some) count += std::popcount(words[some]);
        out += is_wide ? expand_wide(words, some, 64 * (w + 1), out) : expand(words, some, 64 * (w + 1), out);
        w += some;
    }
    write(end);
}

row_block row_set::at(const row_block& places, room* scratch) const {
    if (is_all() || !places.n) return places;
    const int64_t n = places.n;
    int64_t* const rows = scratch->rows;
    if (places.rows) {
        for (int64_t i = 0; i < n; ++i) numbers(places.rows[i], 1, rows + i);
        return {rows[0], n, rows};
    }
    if (how == kind::span) return {first + places.start, n};
    numbers(places.start, n, rows);
    if (how == kind::list) return {rows[0], n, rows};
    const int64_t from = rows[0] / 64, words = rows[n - 1] / 64 - from + 1;
    if (!is_wide || words > std::ssize(scratch->marks)) return {rows[0], n, rows};
    // A copy, since bits outside the wanted rows must go. For rows 70 to 200 it has words 1 to 3:
    // the first loses its low 6 bits, the last keeps bits 0 to 8, and the block starts at row 64.
    // The marked rows are then exactly the n in `rows`.
    uint64_t* const marks = std::copy_n(bitmap() + from, words, scratch->marks) - words;
    marks[0] &= ~uint64_t{0} << rows[0] % 64;
    marks[words - 1] &= ~uint64_t{0} >> (63 - rows[n - 1] % 64);
    return {64 * from, n, rows, marks};
}

ref row_set::numbers() const {
    if (how == kind::failed) return tal_oom();
    if (how == kind::list) return chosen.share();
    ref out = tal_vec_of_len(TAL_I64, selected);
    if (out.failed()) return out;
    // `place` is where a block's rows begin in the result, so no block depends on the one before.
    bool done = each_block([rows = tal_data<int64_t>(out)](int64_t place, const row_block& b) {
        if (b.rows) memcpy(rows + place, b.rows, b.n * sizeof *rows);
        else std::iota(rows + place, rows + place + b.n, b.start);
    });
    return done ? std::move(out) : tal_error("cancel", nullptr);
}

// Goes from cheap to dear: share the column, slice it, copy it block by block, or gather by row
// numbers. A column in pieces is neither shared nor sliced, even if all rows are wanted, so the
// result is not tied to the pieces. Lists of rows, and bitmaps over anything but a plain vector,
// are left to gather().
ref row_set::column(tal_t* source) const {
    const bool pieces = is_in_pieces(source);
    if (is_all() && !pieces) return ::share(source);
    bool vector = tal_is_vector(source) && source->type != TAL_STR;
    if (how == kind::span && !pieces && is_collection(source)) return tal_vec_slice(source, first, selected);
    if (how == kind::bits ? vector : pieces && how == kind::span) {
        ref out = tal_vec_like(source, selected);
        if (out.failed()) return out;
        if (tal_may_have_nulls(source) && source->type != TAL_SYM) out->attrs |= TAL_ATTR_HAS_NULLS;
        uint32_t width = tal_width(source);
        bool done = each_block([&, items = tal_data<char>(out)](int64_t place, const row_block& b) {
            char* const to = items + place * width;
            // The target serves as the scratch memory, so items that must be put together land in
            // place; only those found elsewhere are copied.
            const void* read = block_items(source, b, to);
            if (read != to) memcpy(to, read, size_t(b.n) * width);
        });
        return done ? std::move(out) : tal_error("cancel", nullptr);
    }
    ref rows = numbers();
    if (rows.failed()) return rows;
    return gather(source, tal_data<int64_t>(rows), selected);
}
