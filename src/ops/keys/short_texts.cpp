// Where B letters are digits from 0 on, and texts have up to L of them, a letter d in place k stands behind d texts for each
// way in which L - 1 - k or fewer letters may follow it:
//
//     number = length + sum of d * (B^(L-k) - 1) / (B - 1) = length + (B * value - sum of digits) / (B - 1)
//
// So it takes the digits' value to the base of B, which is worked out for all of them at once, and their sum.
#include "ops/keys/short_texts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstring>
#include <vector>

#include "mem/extremes.h"
#include "ops/items/lanes.h"
#include "ops/rows/row_set.h"
#include "ops/rows/stretches.h"
#include "ops/rows/texts.h"

namespace {

constexpr uint32_t most = tal_str_inline_max, word_letters = 8;
constexpr uint64_t each_byte = 0x0101010101010101;

// ---- which letters there are -------------------------------------------------------------------

using bytes [[gnu::vector_size(16)]] = uint8_t; // a text as it lies in a string vector, behind its length

// By length: all bits where a text has no letter.
constexpr auto no_letter = [] {
    constexpr size_t before = offsetof(tal_str_t, inlined);
    std::array<std::array<uint8_t, 16>, most + 1> all{};
    for (size_t n = 0; n <= most; ++n) {
        for (size_t i = 0; i < 16; ++i) all[n][i] = i < before || i >= before + n ? 0xff : 0;
    }
    return all;
}();

struct letters_met {
    uint32_t least = 0xff, greatest = 0, longest = 1;
};

letters_met look_at(const tal_str_t* text, int64_t n) {
    letters_met met;
    bytes low = ~bytes{}, high{};
    for (int64_t i = 0; i < n; ++i, ++text) {
        bytes all, absent;
        std::memcpy(&all, text, sizeof all);
        std::memcpy(&absent, &no_letter[std::min(text->len, most)], sizeof absent);
        const bytes from_below = all | absent, from_above = all & ~absent;
        low = low < from_below ? low : from_below;
        high = high > from_above ? high : from_above;
        met.longest = std::max(met.longest, text->len);
    }
    for (int i = 0; i < 16; ++i) {
        met.least = std::min<uint32_t>(met.least, low[i]);
        met.greatest = std::max<uint32_t>(met.greatest, high[i]);
    }
    return met;
}

// ---- their numbers -----------------------------------------------------------------------------

struct digits {
    uint64_t value, sum;
};

// Of the letters of a word, whose last one is its highest byte. No lane of 16 or 32 bits overflows on the way.
struct digit_reader {
    explicit digit_reader(const text_alphabet& of)
        : lowest(of.lowest * each_byte), base(of.letters), base2(base * base), base4(base2 * base2) {}

    digits operator()(uint64_t word, uint32_t unused_bits) const {
        constexpr uint64_t high = each_byte << 7, of_two = 0x00ff00ff00ff00ff, of_four = 0x0000ffff0000ffff;
        const uint64_t is_letter = ((word | ((word & ~high) + ~high)) & high) >> 7; // a bit for each
        word = (word - (lowest & ((is_letter << 8) - is_letter))) << unused_bits;
        const uint64_t even = word & of_two, odd = word >> 8 & of_two;
        const uint64_t two = even * base + odd, two_sum = even + odd;
        const uint64_t four = (two & of_four) * base2 + (two >> 16 & of_four),
                       four_sum = (two_sum & of_four) + (two_sum >> 16 & of_four);
        return {uint64_t(uint32_t(four)) * base4 + (four >> 32), uint32_t(four_sum) + (four_sum >> 32)};
    }

    uint64_t lowest, base;
    uint32_t base2, base4;
};

template <class Word>
inline uint64_t letters_from(const char* from) {
    Word word;
    std::memcpy(&word, from, sizeof word);
    return word;
}

template <bool Longer> // than a word
FOR_EACH_PROCESSOR void write_numbers_of(const tal_str_t* text, int64_t n, const text_alphabet& of, int64_t* to) {
    const digit_reader read(of);
    const uint64_t base = read.base, steps = base - 1;
    const int zeros = std::countr_zero(steps);
    uint64_t inverse = steps >> zeros; // of the odd factor, modulo 2^64: right in twice as many bits each time
    for (int bits = 3; bits < 64; bits *= 2) inverse *= 2 - (steps >> zeros) * inverse;
    const uint32_t unused = 8 * ((Longer ? 2 : 1) * word_letters - of.longest);
    uint64_t behind = 1; // texts of the letters that a word has no room for
    for (uint32_t i = word_letters; i < of.longest; ++i) behind *= base;
    for (int64_t i = 0; i < n; ++i) {
        digits all = read(letters_from<uint64_t>(text[i].inlined), Longer ? 0 : unused);
        if constexpr (Longer) {
            const digits rest = read(letters_from<uint32_t>(text[i].inlined + word_letters), unused);
            all = {all.value * behind + rest.value, all.sum + rest.sum};
        }
        to[i] = int64_t(((base * all.value - all.sum) * inverse >> zeros) + text[i].len);
    }
}

} // namespace

std::optional<text_alphabet> text_alphabet::of(std::initializer_list<const tal_t*> columns) {
    std::atomic<uint32_t> least = 0xff, greatest = 0, longest = 1;
    for (const tal_t* x : columns) {
        const auto is_long = [&](int64_t i) {
            const reads_few_items now(true);
            return tal_data<tal_str_t>(x)[i].len > most;
        };
        if (x->len == 0 || is_long(0) || is_long(x->len - 1)) return std::nullopt;
        const stretches<tal_str_t> all(x);
        const bool done = parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
            if (longest.load(std::memory_order_relaxed) > most) return;
            const letters_met met = look_at(all.at(start, end), end - start);
            keep_least(least, met.least), keep_greatest(greatest, met.greatest), keep_greatest(longest, met.longest);
        });
        if (!done || longest > most || !least) return std::nullopt; // a letter 0 looks like none
    }
    const text_alphabet made{least, std::max<uint64_t>(2, greatest + 1 - std::min(least.load(), greatest.load())),
                             longest};
    uint64_t texts = 1;
    for (uint32_t i = 0; i <= made.longest; ++i) {
        if (__builtin_mul_overflow(texts, made.letters, &texts)) return std::nullopt;
    }
    return made;
}

void text_alphabet::numbers(const tal_str_t* text, int64_t n, int64_t* to) const {
    if (longest > word_letters) write_numbers_of<true>(text, n, *this, to);
    else write_numbers_of<false>(text, n, *this, to);
}

void text_alphabet::look_up(const tal_str_t* text, int64_t n, int64_t* to) const {
    const auto fits = [this](const letters_met& met) {
        return met.longest <= longest && met.least >= lowest && met.greatest < lowest + letters;
    };
    if (fits(look_at(text, n))) return numbers(text, n, to);
    for (int64_t i = 0; i < n; ++i) {
        if (fits(look_at(text + i, 1))) numbers(text + i, 1, to + i);
        else to[i] = -1;
    }
}

bool short_texts::open(tal_t* x) {
    const std::optional<text_alphabet> known = text_alphabet::of({x});
    if (!known) return false;
    of = *known;
    strings = share(x);
    const auto make = [](void* self, const row_block& block, void* to) {
        const auto& mine = *static_cast<const short_texts*>(self);
        tal_str_t scratch[block_rows];
        const void* const from = block_items(mine.strings, block, scratch);
        mine.of.numbers(static_cast<const tal_str_t*>(from), block.n, static_cast<int64_t*>(to));
    };
    const tal_t longs{.type = TAL_I64};
    column = made.emplace(&longs).close(x->len, false, make, this);
    return true;
}

namespace {

// Texts of ascending numbers mostly differ in their last letters alone, and all that those may spell stands in a list.
class speller {
public:
    speller(const text_alphabet& alphabet, int64_t texts) : of(alphabet), start(alphabet.longest) {
        constexpr int64_t most_ends = 2048, texts_of_an_end = 32;
        texts_from[start] = 1;
        for (uint32_t k = start; k-- > 0;) texts_from[k] = texts_from[k + 1] * of.letters + 1;
        const auto room = uint64_t(std::clamp<int64_t>(texts / texts_of_an_end, 1, most_ends));
        while (start && texts_from[start - 1] <= room) --start;
        for (uint64_t i = 0; i < texts_from[start]; ++i) ends.push_back(spell(i, start, of.longest));
    }

    void operator()(const uint64_t* number, int64_t n, tal_str_t* to) const {
        letters beginning;
        uint64_t texts = 0; // that have it
        for (int64_t i = 0; i < n; ++i) {
            if (number[i] - beginning.number >= texts) {
                beginning = spell(number[i], 0, start);
                texts = beginning.count < start ? 1 : texts_from[start];
            }
            const letters& end = ends[number[i] - beginning.number];
            const word all = beginning.text | end.text << 8 * beginning.count;
            to[i].len = beginning.count + end.count;
            std::memcpy(to[i].inlined, &all, sizeof to[i].inlined);
        }
    }

private:
    __extension__ using word = unsigned __int128;
    struct letters {
        word text = 0;
        uint64_t number = 0; // of the first text that begins so
        uint32_t count = 0;
    };

    // The letters from one place up to another of a text whose number is counted from what stands before them.
    letters spell(uint64_t number, uint32_t from, uint32_t to) const {
        letters all;
        for (uint32_t k = from; k < to && number != all.number; ++k) {
            const uint64_t letter = (number - all.number - 1) / texts_from[k + 1];
            all.text |= word(of.lowest + letter) << 8 * all.count++;
            all.number += 1 + letter * texts_from[k + 1];
        }
        return all;
    }

    const text_alphabet& of;
    uint64_t texts_from[most + 1] = {}; // by number of letters: texts that begin with the same ones
    uint32_t start;                     // letters before those of the list
    std::vector<letters> ends;
};

} // namespace

ref short_texts::texts_of(const tal_t* numbers) const {
    ref out = tal_str_vec_new(numbers->len, 0);
    if (out.failed()) return out;
    const speller spell(of, numbers->len);
    const auto* const from = tal_data<uint64_t>(numbers);
    auto* const to = tal_data<tal_str_t>(out);
    const auto write = [&](uint32_t, int64_t start, int64_t end) { spell(from + start, end - start, to + start); };
    if (!parallel_range(numbers->len, write)) return tal_error("cancel", nullptr);
    return out->len < long_texts ? texts_as_list(out) : std::move(out);
}
