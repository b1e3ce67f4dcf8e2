// What was seen within the last 32 KB is named by its distance and length. The places of every four bytes are chained, the
// latest first; a higher level looks further back, and whether a match that begins a byte later is longer. Some ten
// thousand of these steps make a block, which gets the shortest codes for what occurs in it, or lies there as it is.
#include "qlang/io/wire/q_deflate.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>

namespace {

constexpr uint32_t window = 1 << 15, longest_match = 258, hashed = 4;
constexpr int end_of_block = 256, literals = 286, distances = 30, code_lengths = 19;
constexpr size_t most_stored = 65535;
constexpr size_t segment = 1 << 24; // places are 32-bit numbers; no match leads out of these
constexpr int block_steps = 1 << 14;

uint32_t load32(const uint8_t* at) {
    uint32_t x;
    std::memcpy(&x, at, 4);
    return x;
}
uint64_t load64(const uint8_t* at) {
    uint64_t x;
    std::memcpy(&x, at, 8);
    return x;
}

// Lengths and distances are a symbol, and some bits that follow it.
struct number_symbol {
    uint32_t symbol, bits, value;
};
// Symbols from 265 on come in groups of four that share a number of extra bits. Length 20 gives x
// = 17, whose top bit is 4, so 2 extra bits: symbol 257 + 4 * 3 + 0 = 269 and value 1.
constexpr number_symbol length_symbol(uint32_t length) {
    const uint32_t x = length - 3;
    if (length == longest_match) return {285, 0, 0};
    if (x < 8) return {257 + x, 0, 0};
    const uint32_t top = uint32_t(std::bit_width(x)) - 1, bits = top - 2;
    return {257 + 4 * (top - 1) + (x >> bits & 3), bits, x & ((1u << bits) - 1)};
}
// The same with groups of two: distance 10 gives x = 9, top bit 3, so symbol 6 with 2 extra bits
// of value 1.
constexpr number_symbol distance_symbol(uint32_t distance) {
    const uint32_t x = distance - 1;
    if (x < 2) return {x, 0, 0};
    const uint32_t top = uint32_t(std::bit_width(x)) - 1, bits = top - 1;
    return {2 * top + (x >> bits & 1), bits, x & ((1u << bits) - 1)};
}
constexpr auto length_symbols = [] {
    std::array<number_symbol, longest_match + 1> out{};
    for (uint32_t i = 3; i <= longest_match; ++i) out[i] = length_symbol(i);
    return out;
}();

// ---- codes ----

template <int N>
struct prefix_code {
    uint32_t uses[N] = {};
    std::array<uint8_t, N> length = {};
    uint16_t bits[N] = {}; // the first one lowest

    // Makes the shortest code whose lengths do not pass `longest`. It first settles how many codes
    // each length has, then deals the longest out to the rarest symbols. Equal uses are ordered by
    // symbol, so the result does not depend on the sort. Symbols without uses get length 0, and a
    // single one gets one bit.
    void make(int longest) {
        int symbols[N], n = 0;
        for (int i = 0; i < N; ++i) {
            if (uses[i]) symbols[n++] = i;
        }
        std::sort(symbols, symbols + n, [&](int a, int b) { return uses[a] != uses[b] ? uses[a] < uses[b] : a < b; });
        int count[N + 1] = {};
        if (n == 1) count[1] = 1;
        else if (n > 1) count_lengths(symbols, n, count);
        shorten(count, n, longest);
        std::array<uint8_t, N> lengths = {};
        for (int bits = longest, i = 0; bits > 0; --bits) {
            for (int k = 0; k < count[bits]; ++k) lengths[size_t(symbols[i++])] = uint8_t(bits);
        }
        assign(lengths);
    }
    // The codes of these lengths, in the order of the symbols.
    void assign(const std::array<uint8_t, N>& lengths) {
        length = lengths;
        uint32_t count[16] = {}, next[16] = {};
        for (uint8_t l : length) ++count[l];
        // Symbols of length 0 have no code and must not push the others up.
        count[0] = 0;
        // The first code of each length follows from those before. Counts of 1, 1 and 2 for
        // lengths 1 to 3 give 0, 10 and 110 as first codes, and 111 as the last.
        for (int l = 1; l < 16; ++l) next[l] = (next[l - 1] + count[l - 1]) << 1;
        for (int i = 0; i < N; ++i) {
            uint32_t code = next[length[i]]++, reversed = 0;
            // Codes are read from their highest bit on, but the writer fills bytes from the
            // lowest, so they are stored reversed: 110 becomes 011.
            for (int k = 0; k < length[i]; ++k, code >>= 1) reversed = reversed << 1 | (code & 1);
            bits[i] = uint16_t(reversed);
        }
    }
    uint64_t cost() const {
        uint64_t sum = 0;
        for (int i = 0; i < N; ++i) sum += uint64_t(uses[i]) * length[i];
        return sum;
    }

private:
    // The two rarest become one, again and again: a tree, whose depths are the lengths.
    void count_lengths(const int* symbols, int n, int* count) {
        uint32_t weight[2 * N];
        int parent[2 * N], depth[2 * N];
        for (int i = 0; i < n; ++i) weight[i] = uses[symbols[i]];
        int leaf = 0, node = n;
        for (int made = n; made < 2 * n - 1; ++made) {
            weight[made] = 0;
            for (int k = 0; k < 2; ++k) {
                // `node == made` means that no finished node is left. At equal weight the leaf
                // goes first, which keeps the tree flatter.
                const bool from_leaves = leaf < n && (node == made || weight[leaf] <= weight[node]);
                const int taken = from_leaves ? leaf++ : node++;
                parent[taken] = made;
                weight[made] += weight[taken];
            }
        }
        depth[2 * n - 2] = 0;
        // A parent has a higher number than its children, so going down finds its depth ready.
        for (int i = 2 * n - 3; i >= 0; --i) {
            depth[i] = depth[parent[i]] + 1;
            if (i < n) ++count[depth[i]];
        }
    }
    // Codes that are too long become shorter, and some others longer for it.
    static void shorten(int* count, int n, int longest) {
        for (int l = longest + 1; l <= N; ++l) count[longest] += std::exchange(count[l], 0);
        int64_t taken = 0;
        // The space the codes take, in units of the longest code; 2^longest is all there is.
        for (int l = 1; l <= longest; ++l) taken += int64_t(count[l]) << (longest - l);
        for (; n > 1 && taken > int64_t(1) << longest; --taken) {
            // A shorter code gives its place to two that are one bit longer, one for its own
            // symbol and one for a symbol of the longest length. The number of codes stays and the
            // space falls by one. With at most 3 bits, lengths 4, 4, 3, 2, 1 first become 3, 3, 3,
            // 2, 1, which takes 9 of 8 units; turning the 2 into a 3 gives 3, 3, 3, 3, 1, which
            // takes 8.
            int l = longest - 1;
            while (!count[l]) --l;
            --count[longest], --count[l], count[l + 1] += 2;
        }
    }
};

// Collects bits, the first one lowest, and writes them in whole bytes. Between calls of `flush`
// the caller must keep the sum within 64 bits; at most 7 are left after one.
struct bit_writer {
    uint8_t* at;
    uint64_t bits = 0;
    int count = 0;

    void add(uint64_t x, int n) { bits |= x << count, count += n; } // up to 57 bits, then:
    void flush() {
        // Writes 8 bytes each time but moves on by the full ones, so up to 8 bytes behind the
        // place reached are overwritten. The output needs that much room at its end.
        std::memcpy(at, &bits, 8);
        at += count >> 3;
        bits >>= count & ~7;
        count &= 7;
    }
    void put(uint64_t x, int n) {
        add(x, n);
        flush();
    }
    void to_byte() {
        // Zeros up to the next byte: 5 after 3 bits, none when the count is already zero.
        add(0, -count & 7);
        flush();
    }
};

constexpr auto fixed_codes = [] {
    std::pair<std::array<uint8_t, 288>, std::array<uint8_t, 32>> lengths;
    for (int i = 0; i < 288; ++i) lengths.first[size_t(i)] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
    lengths.second.fill(5);
    return lengths;
}();

// ---- blocks ----

// Steps: a byte, or a length and the distance below it.
class block {
public:
    explicit block(bit_writer& out) : out(out) {}
    bool full() const { return count == block_steps; }
    void literal(uint8_t byte) {
        ++bytes.uses[byte];
        // The lower half holds the distance, and zero there marks a literal. A distance of 32768
        // and a length of 258 both fit in 16 bits.
        steps[count++] = uint32_t(byte) << 16;
    }
    void match(uint32_t length, uint32_t distance) {
        ++bytes.uses[length_symbols[length].symbol];
        ++places.uses[distance_symbol(distance).symbol];
        steps[count++] = length << 16 | distance;
    }
    // Of these data, which the steps make.
    void write(byte_span data, bool last) {
        ++bytes.uses[end_of_block];
        uint64_t more = 0;
        // The extra bits cost the same with either code. The number follows from the symbol: 269
        // has (269 - 261) / 4 = 2, and distance symbol 6 has 6 / 2 - 1 = 2.
        for (uint32_t l = 265; l < 285; ++l) more += uint64_t(bytes.uses[l]) * ((l - 261) / 4);
        for (uint32_t d = 4; d < distances; ++d) more += uint64_t(places.uses[d]) * (d / 2 - 1);
        bytes.make(15);
        places.make(15);
        describe_codes();
        uint64_t own =
            17 + 3 * uint64_t(shown) + description.cost() + described_bits + bytes.cost() + places.cost() + more;
        uint64_t fixed = 3 + more;
        for (int i = 0; i < literals; ++i) fixed += uint64_t(bytes.uses[i]) * fixed_codes.first[size_t(i)];
        for (int i = 0; i < distances; ++i) fixed += uint64_t(places.uses[i]) * 5;
        const uint64_t stored = 8 * data.size() + 40 * (data.size() / most_stored + 1);
        // Plain bytes win a tie. This choice is what `q_deflate_bound` rests on: no block gets
        // much larger than its data.
        if (stored <= std::min(own, fixed)) {
            store(data, last);
        } else {
            // The type of the block, 1 for the fixed codes or 2 for its own, above the bit that
            // marks the last.
            out.put(uint64_t(last) | (fixed <= own ? 1 : 2) << 1, 3);
            if (fixed <= own) {
                // Replaces the codes made above, since `write_steps` takes whatever codes are in
                // place.
                bytes.assign(fixed_codes.first);
                places.assign(fixed_codes.second);
            } else {
                write_description();
            }
            write_steps();
        }
        count = 0;
        std::ranges::fill(bytes.uses, 0);
        std::ranges::fill(places.uses, 0);
    }
    void store(byte_span data, bool last) {
        // Data over 65535 bytes are split, and the mark for the last block goes to the last part
        // alone. Empty data still make one block, which a stream needs in order to end.
        do {
            const size_t n = std::min(data.size(), most_stored);
            out.put(last && n == data.size(), 3);
            out.to_byte();
            const uint16_t sizes[] = {uint16_t(n), uint16_t(~n)};
            std::memcpy(out.at, sizes, 4);
            // Goes past the bit writer, which `to_byte` has just emptied.
            out.at = std::copy_n(data.begin(), n, out.at + 4);
            data = data.subspan(n);
        } while (!data.empty());
    }

private:
    // The lengths of both codes, one after the other, where repeated ones are told by their number.
    void describe_codes() {
        // Unused symbols at the end are left out, but the format wants at least 257 lengths and
        // one distance. A block without matches therefore tells a single distance of length 0.
        all_bytes = literals, all_places = distances;
        while (all_bytes > 257 && !bytes.length[all_bytes - 1]) --all_bytes;
        while (all_places > 1 && !places.length[all_places - 1]) --all_places;
        uint8_t all[literals + distances];
        std::copy_n(places.length.begin(), all_places, std::copy_n(bytes.length.begin(), all_bytes, all));
        const int n = all_bytes + all_places;
        std::ranges::fill(description.uses, 0);
        described = 0, described_bits = 0;
        const auto say = [&](int symbol, int bits, int value) {
            ++description.uses[symbol];
            described_bits += uint64_t(bits);
            text[described++] = {uint8_t(symbol), uint8_t(bits), uint8_t(value)};
        };
        for (int i = 0; i < n;) {
            int same = 1;
            while (i + same < n && all[i + same] == all[i]) ++same;
            const uint8_t length = all[i];
            i += same;
            // Symbol 16 repeats the length before it, so a length other than zero is said once
            // first. Seven times 8 becomes an 8 and a 16 with value 3, for six more; twenty zeros
            // become one 18 with value 9.
            if (length) say(length, 0, 0), --same;
            while (same >= 3) {
                const int most = length ? 6 : 138, some = std::min(same, most);
                if (length) say(16, 2, some - 3);
                else if (some < 11) say(17, 3, some - 3);
                else say(18, 7, some - 11);
                same -= some;
            }
            while (same-- > 0) say(length, 0, 0);
        }
        description.make(7);
        shown = code_lengths;
        while (shown > 4 && !description.length[shown_order[shown - 1]]) --shown;
    }
    void write_description() {
        // Three counts, less the smallest value each can have, in 5, 5 and 4 bits.
        out.put(uint64_t(all_bytes - 257) | uint64_t(all_places - 1) << 5 | uint64_t(shown - 4) << 10, 14);
        for (int i = 0; i < shown; ++i) out.put(description.length[shown_order[i]], 3);
        for (int i = 0; i < described; ++i) {
            const auto& [symbol, bits, value] = text[i];
            out.add(description.bits[symbol], description.length[symbol]);
            out.put(value, bits);
        }
    }
    void write_steps() {
        for (int i = 0; i < count; ++i) {
            const uint32_t distance = steps[i] & 0xffff, upper = steps[i] >> 16;
            if (!distance) {
                out.put(bytes.bits[upper], bytes.length[upper]);
                continue;
            }
            const number_symbol l = length_symbols[upper], d = distance_symbol(distance);
            // A length takes at most 15 + 5 bits and a distance 15 + 13. With the 7 that may be
            // waiting this makes 55, so one flush for both is enough.
            out.add(bytes.bits[l.symbol] | uint64_t(l.value) << bytes.length[l.symbol],
                    int(bytes.length[l.symbol] + l.bits));
            out.put(places.bits[d.symbol] | uint64_t(d.value) << places.length[d.symbol],
                    int(places.length[d.symbol] + d.bits));
        }
        out.put(bytes.bits[end_of_block], bytes.length[end_of_block]);
    }

    static constexpr uint8_t shown_order[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
    struct said {
        uint8_t symbol, bits, value;
    };

    bit_writer& out;
    prefix_code<288> bytes; // the last two occur in no stream, but have their place in the fixed code
    prefix_code<32> places;
    prefix_code<code_lengths> description;
    said text[literals + distances];
    int all_bytes = 0, all_places = 0, shown = 0, described = 0;
    uint64_t described_bits = 0;
    int count = 0;
    uint32_t steps[block_steps];
};

// ---- matches ----

struct effort {
    int depth;       // how many earlier places are looked at
    uint32_t enough; // a match of that length is taken at once
    bool patient;    // whether the next byte's match is awaited
};
// Indexed by level. The first stays empty because level 0 stores the data without a search.
constexpr effort efforts[] = {
    {},
    {1, 16, false},
    {2, 32, false},
    {4, 64, false},
    {5, 32, true},
    {8, 64, true},
    {20, 128, true},
    {32, 128, true},
    {128, 258, true},
    {1024, 258, true},
};

struct match {
    uint32_t length = 0, distance = 0;
};

// Finds earlier occurrences in one segment. `latest` has the last place for each hash of four
// bytes, and `earlier` leads from a place to the one before it with the same hash. Places have to
// be entered in rising order and once each, and `find` is for a place just entered.
class matcher {
public:
    matcher(byte_span data, const effort& how)
        : data(data.data()), n(uint32_t(data.size())), how(how),
          hash_bits(std::clamp(int(std::bit_width(n)), 8, most_hash_bits)) {
        // In 32 bits this is 65536 below zero, so the distance from any place is beyond the window
        // and counts as nowhere. Only the part of the table in use is filled.
        std::fill_n(latest, 1 << hash_bits, -2 * window); // before everything
    }
    void enter(uint32_t at) {
        // The last three places have no four bytes to load. Their slots in `earlier` keep old
        // values, which `find` does not read, as it returns at once when fewer than four bytes are
        // left.
        if (at + hashed > n) return;
        uint32_t& last = latest[load32(data + at) * 0x9e3779b1u >> (32 - hash_bits)];
        // Entering a place twice would give distance 0 and so cut its chain.
        const uint32_t distance = at - std::exchange(last, at);
        earlier[at % window] = uint16_t(distance <= window ? distance : 0);
    }
    // The longest match at a place that was entered, if it is longer than `least`.
    match find(uint32_t at, uint32_t least) const {
        const uint32_t most = std::min(longest_match, n - at);
        // Starting from 3 at the least means that a match has four bytes or more.
        match best{std::max(least, hashed - 1), 0};
        if (best.length >= most) return {};
        uint32_t place = at;
        // With a match of 8 or more already in hand, a longer one is worth less search, so about a
        // quarter of the depth is used.
        for (int left = least < 8 ? how.depth : how.depth / 4 + 1; left > 0; --left) {
            const uint32_t back = earlier[place % window];
            place -= back;
            // Slots are used again after 32768 places, so one that is further back may belong to
            // another place; the chain ends there.
            if (!back || at - place > window) break;
            // A longer match must also agree in the four bytes that end just behind the best one.
            // With 10 found, these are bytes 7 to 10. This rules out most candidates cheaply, and
            // at length 3 it also drops other bytes with the same hash.
            if (load32(data + place + best.length - 3) != load32(data + at + best.length - 3)) continue;
            const uint32_t length = common(data + place, data + at, most);
            if (length <= best.length) continue;
            best = {length, at - place};
            if (length >= how.enough || length == most) break;
        }
        return best.distance ? best : match();
    }

private:
    static uint32_t common(const uint8_t* a, const uint8_t* b, uint32_t most) {
        uint32_t i = 0;
        for (; i + 8 <= most; i += 8) {
            if (const uint64_t differ = load64(a + i) ^ load64(b + i))
                return i + uint32_t(std::countr_zero(differ)) / 8;
        }
        while (i < most && a[i] == b[i]) ++i;
        return i;
    }

    static constexpr int most_hash_bits = 16;
    const uint8_t* data;
    const uint32_t n;
    const effort how;
    const int hash_bits; // fewer for short data, which would not be worth the table
    uint32_t latest[1 << most_hash_bits];
    uint16_t earlier[window]; // how far back the same four bytes were, perhaps; 0 for nowhere
};

// Turns one segment into blocks. `found` is the match at `at`; a patient level also looks at the
// next byte, and if a longer match begins there, it writes this byte as a literal and carries that
// match over as the new `found`. So 5 here and 6 one byte later give a literal and then the 6.
void compress(byte_span data, const effort& how, bit_writer& out, bool last) {
    const auto known = std::make_unique<matcher>(data, how);
    const auto steps = std::make_unique<block>(out);
    const auto n = uint32_t(data.size());
    uint32_t begun = 0;
    match found; // at the place where we are, which was entered then
    for (uint32_t at = 0; at < n;) {
        if (!found.length) {
            known->enter(at);
            found = known->find(at, 0);
        }
        match next;
        // The first place not entered yet. It moves on when the next byte is tried, so that the
        // loop behind a match does not enter that place again.
        uint32_t entered = at + 1;
        if (found.length && how.patient && found.length < how.enough && entered < n) {
            known->enter(entered++);
            next = known->find(at + 1, found.length);
        }
        if (!found.length || next.length) {
            steps->literal(data[at++]);
        } else {
            steps->match(found.length, found.distance);
            at += found.length;
            while (entered < at) known->enter(entered++);
        }
        found = next;
        if (!steps->full() && at < n) continue;
        // The steps so far cover exactly these bytes, which are needed in case the block is
        // stored. A match carried over in `found` belongs to the next block.
        steps->write(data.subspan(begun, at - begun), last && at == n);
        begun = at;
    }
    // Empty data make no steps, but the stream still needs a last block.
    if (!n) steps->write(data, last);
}

} // namespace

// A stored part adds up to 10 bits and 4 bytes, for which 6 are counted. The 8 at the end are for
// the writer, which writes 8 bytes at once.
size_t q_deflate_bound(size_t n) { return n + 6 * (n / block_steps + 2) + 8; }

// `to` must have room for `q_deflate_bound` bytes, and the level must be 0 to 9, as it is used as
// an index. The segments share one bit writer, so their blocks follow each other without a gap and
// form one stream.
size_t q_deflate(byte_span data, int level, uint8_t* to) {
    bit_writer out{to};
    if (!level) block(out).store(data, true);
    for (bool last = !level; !last;) {
        const byte_span next = data.first(std::min(data.size(), segment));
        data = data.subspan(next.size());
        last = data.empty();
        compress(next, efforts[level], out, last);
    }
    out.to_byte();
    return size_t(out.at - to);
}
