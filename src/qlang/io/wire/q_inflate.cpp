// Codes are looked up by their first bits in a table that the stream describes anew for every few thousand of them.
// Where there is much room on both sides, a loop decodes without a look at the ends; a careful one does the rest.
#include "qlang/io/wire/q_inflate.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "ops/items/lanes.h"

namespace {

constexpr int longest_code = 15;

// What a code stands for:
//
//   | value, 16 bits | kind | bits of the code | bits with those of the number behind it |
//
// Longer codes than the table's index has bits lead to a second table: its place is the value, and the code's bits are
// those of its index.
enum : uint32_t { LITERAL = 1 << 12, NUMBER = 2 << 12, LONGER = 4 << 12, END = 8 << 12 };
using code_entry = uint32_t;
constexpr code_entry entry(uint32_t value, uint32_t kind, uint32_t bits_behind = 0) {
    return value << 16 | kind | bits_behind;
}
constexpr uint32_t all_bits(code_entry e) { return e & 63; }
constexpr uint32_t code_bits(code_entry e) { return e >> 6 & 63; }
constexpr uint32_t value_of(code_entry e) { return e >> 16; }
constexpr uint64_t low(uint64_t bits, uint32_t n) { return bits & ((uint64_t(1) << n) - 1); }

// The symbols 0 to 255 are bytes, 256 ends a block, the others are lengths of what is repeated.
constexpr auto literals = [] {
    std::array<code_entry, 288> out{};
    for (uint32_t i = 0; i < 256; ++i) out[i] = entry(i, LITERAL);
    out[256] = entry(0, END);
    uint32_t length = 3;
    for (uint32_t i = 257; i < 285; ++i) {
        const uint32_t bits = i < 265 ? 0 : (i - 261) / 4;
        out[i] = entry(length, NUMBER, bits);
        length += 1 << bits;
    }
    out[285] = entry(258, NUMBER);
    return out;
}();
constexpr auto distances = [] {
    std::array<code_entry, 32> out{};
    uint32_t distance = 1;
    for (uint32_t i = 0; i < 30; ++i) {
        const uint32_t bits = i < 4 ? 0 : i / 2 - 1;
        out[i] = entry(distance, NUMBER, bits);
        distance += 1 << bits;
    }
    return out;
}();
constexpr auto lengths_of_codes = [] {
    std::array<code_entry, 19> out{};
    for (uint32_t i = 0; i < 19; ++i) out[i] = entry(i, LITERAL);
    return out;
}();

// Room for the most that second tables can take.
template <int IndexBits, int Size>
struct code_table {
    static constexpr int index_bits = IndexBits;
    code_entry entries[Size];

    // From the length of each symbol's code, 0 for none. False when they are no code: only one code of a single bit may
    // leave others free, and where that is `optional`, there may be none.
    bool make(const uint8_t* lengths, int n, const code_entry* symbols, bool optional) {
        uint16_t count[longest_code + 1] = {}, next[longest_code + 2] = {}, sorted[288];
        for (int i = 0; i < n; ++i) ++count[lengths[i]];
        count[0] = 0;
        int left = 1, longest = 0;
        for (int bits = 1; bits <= longest_code; ++bits) {
            left = left * 2 - count[bits];
            if (left < 0) return false;
            if (count[bits]) longest = bits;
            next[bits + 1] = uint16_t(next[bits] + count[bits]);
        }
        if (left > 0 && (!optional || longest > 1)) return false;
        for (int i = 0; i < n; ++i)
            if (lengths[i]) sorted[next[lengths[i]]++] = uint16_t(i);
        if (left > 0) std::fill_n(entries, 1 << IndexBits, 0);

        uint32_t code = 0; // its bits in the order in which they come, the first one lowest
        int free = 1 << IndexBits, second = 0, second_bits = 0;
        uint32_t begun = ~0u; // the first bits that lead to the second table in hand
        const uint16_t* symbol = sorted;
        for (int bits = 1; bits <= longest; ++bits) {
            for (int k = 0; k < count[bits]; ++k) {
                const code_entry e = symbols[*symbol++] + uint32_t(bits * 65);
                if (bits <= IndexBits) {
                    for (uint32_t i = code; i < 1u << IndexBits; i += 1u << bits) entries[i] = e;
                } else {
                    const uint32_t first = uint32_t(low(code, IndexBits));
                    if (first != begun) {
                        begun = first;
                        second = free;
                        second_bits = bits - IndexBits;
                        for (int room = (1 << second_bits) - (count[bits] - k);
                             room > 0 && second_bits + IndexBits < longest;)
                            room = room * 2 - count[++second_bits + IndexBits];
                        free += 1 << second_bits;
                        if (free > Size) return false;
                        entries[first] = entry(uint32_t(second), LONGER) | uint32_t(second_bits) << 6;
                    }
                    for (uint32_t i = code >> IndexBits; i < 1u << second_bits; i += 1u << (bits - IndexBits))
                        entries[second + int(i)] = e;
                }
                // The next code: one more, seen from the other side.
                uint32_t bit = 1u << (bits - 1);
                while (code & bit) bit >>= 1;
                code = bit ? (code & (bit - 1)) | bit : 0;
            }
        }
        return true;
    }

    [[gnu::always_inline]] code_entry second(code_entry first, uint64_t bits) const {
        return entries[value_of(first) + low(bits >> IndexBits, code_bits(first))];
    }
    [[gnu::always_inline]] code_entry find(uint64_t bits) const {
        const code_entry e = entries[low(bits, IndexBits)];
        return e & LONGER ? second(e, bits) : e;
    }
};

// What a turn of the quick loops may write and read: three bytes at most, or two and what is repeated.
constexpr ptrdiff_t room_out = 2 + 258 + 16, room_in = 32;

struct inflater {
    enum : uint8_t { HEAD, CODES, DONE, DAMAGED } at = HEAD; // of a block; `last` is the last one
    bool last = false;
    const uint8_t *in, *in_end;
    uint8_t *out, *out_begin, *out_end;
    uint64_t bits = 0; // `count` of them are there; those above are either 0 or what follows
    uint32_t count = 0;
    uint32_t missing = 0; // zeros behind the end of the stream
    code_table<11, 2400> symbols;
    code_table<8, 500> places;

    inflater(byte_span stream, std::span<uint8_t> room)
        : in(stream.data()), in_end(in + stream.size()), out(room.data()), out_begin(out), out_end(out + room.size()) {}

    void refill() {
        while (count <= 56) {
            if (in < in_end) bits |= uint64_t(*in++) << count;
            else missing += 8;
            count += 8;
        }
    }
    uint32_t take(uint32_t n) {
        const uint32_t x = uint32_t(low(bits, n));
        drop(n);
        return x;
    }
    void drop(uint32_t n) {
        bits >>= n;
        count -= n;
    }
    bool is_near_end(const uint8_t* from, const uint8_t* to) const {
        return in_end - from < room_in || out_end - to < room_out;
    }
    bool is_past_end() const { return missing > count; }
    void to_whole_byte() {
        drop(count & 7);
        const uint32_t back = (count - std::min(missing, count)) / 8;
        in -= back;
        bits = count = missing = 0;
    }

    bool stored() {
        if (is_past_end()) return false;
        to_whole_byte();
        if (in_end - in < 4) return false;
        const uint32_t n = in[0] | in[1] << 8, check = in[2] | in[3] << 8;
        in += 4;
        if ((n ^ check) != 0xffff || n > size_t(in_end - in)) return false;
        const size_t fits = std::min<size_t>(n, size_t(out_end - out));
        if (fits) std::memcpy(out, in, fits);
        out += fits;
        in += fits;
        return fits == n;
    }

    bool fixed_codes() {
        uint8_t lengths[288 + 32];
        std::fill_n(lengths, 144, uint8_t(8));
        std::fill_n(lengths + 144, 112, uint8_t(9));
        std::fill_n(lengths + 256, 24, uint8_t(7));
        std::fill_n(lengths + 280, 8, uint8_t(8));
        std::fill_n(lengths + 288, 32, uint8_t(5));
        return symbols.make(lengths, 288, literals.data(), false) &&
               places.make(lengths + 288, 32, distances.data(), false);
    }

    bool codes() {
        refill();
        const int n = int(take(5)) + 257, m = int(take(5)) + 1, described = int(take(4)) + 4;
        if (n > 286 || m > 30) return false;
        constexpr uint8_t order[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
        uint8_t of_lengths[19] = {}, lengths[286 + 30 + 138];
        for (int i = 0; i < described; ++i) {
            refill();
            of_lengths[order[i]] = uint8_t(take(3));
        }
        code_table<7, 128> reader;
        if (!reader.make(of_lengths, 19, lengths_of_codes.data(), false)) return false;
        for (int i = 0; i < n + m;) {
            refill();
            const code_entry e = reader.find(bits);
            drop(all_bits(e));
            const uint32_t what = value_of(e);
            if (what < 16) {
                lengths[i++] = uint8_t(what);
                continue;
            }
            if (what == 16 && i == 0) return false;
            const uint8_t again = what == 16 ? lengths[i - 1] : 0;
            const int times = what == 16 ? 3 + int(take(2)) : what == 17 ? 3 + int(take(3)) : 11 + int(take(7));
            if (i + times > n + m) return false;
            std::fill_n(lengths + i, times, again);
            i += times;
        }
        return !is_past_end() && lengths[256] && symbols.make(lengths, n, literals.data(), true) &&
               places.make(lengths + n, m, distances.data(), true);
    }

    // Up to 15 bytes behind the end may be written too.
    [[gnu::always_inline]] static void repeat(uint8_t* to, size_t distance, size_t n) {
        uint8_t* const end = to + n;
        const uint8_t* from = to - distance;
        if (distance >= 16) {
            do {
                std::memcpy(to, from, 16);
                to += 16;
                from += 16;
            } while (to < end);
            return;
        }
        // What is written makes the pattern longer, until it fills a word.
        while (distance < 8) {
            for (size_t i = 0; i < distance; ++i) to[i] = from[i];
            to += distance;
            distance *= 2;
        }
        from = to - distance;
        while (to < end) {
            std::memcpy(to, from, 8);
            to += 8;
            from += 8;
        }
    }

    // The codes of a block up to its end. False for damage, and where there is no more room.
    bool careful() {
        for (;;) {
            refill();
            code_entry e = symbols.find(bits);
            const uint64_t seen = bits;
            drop(all_bits(e));
            if (is_past_end()) return false;
            if (e & LITERAL) {
                if (out == out_end) return false;
                *out++ = uint8_t(value_of(e));
                continue;
            }
            if (e & END) return true;
            if (!(e & NUMBER)) return false;
            const size_t length = value_of(e) + (low(seen, all_bits(e)) >> code_bits(e));
            refill();
            e = places.find(bits);
            const size_t distance = value_of(e) + (low(bits, all_bits(e)) >> code_bits(e));
            drop(all_bits(e));
            if (!(e & NUMBER) || is_past_end() || distance > size_t(out - out_begin)) return false;
            const size_t fits = std::min(length, size_t(out_end - out));
            for (const uint8_t *from = out - distance, *end = from + fits; from < end;) *out++ = *from++;
            if (fits < length) return false;
        }
    }

    // On to the codes of the next block that has some, or to the end.
    void read_heads() {
        while (at == HEAD) {
            if (last) {
                at = is_past_end() ? DAMAGED : DONE;
                to_whole_byte();
                return;
            }
            refill();
            last = take(1);
            const uint32_t kind = take(2);
            if (kind == 0 ? !stored() : kind == 3 || !(kind == 1 ? fixed_codes() : codes())) at = DAMAGED;
            else if (kind) at = CODES;
        }
    }
};

// An inflater as the quick loops have it, in registers.
struct quick {
    inflater& state;
    const uint8_t* in = state.in;
    uint8_t* out = state.out;
    uint64_t bits = state.bits;
    uint32_t count = state.count;

    [[gnu::always_inline]] explicit quick(inflater& s) : state(s) {}
    [[gnu::always_inline]] ~quick() {
        state.in = in;
        state.out = out;
        state.bits = bits;
        state.count = count;
    }
    [[gnu::always_inline]] void refill() {
        uint64_t word;
        std::memcpy(&word, in, sizeof word);
        bits |= word << count;
        in += (63 - count) >> 3;
        count |= 56;
    }
    [[gnu::always_inline]] void drop(uint32_t n) {
        bits >>= n;
        count -= n;
    }
    [[gnu::always_inline]] void byte(code_entry e) {
        *out++ = uint8_t(value_of(e));
        drop(all_bits(e));
    }
    [[gnu::always_inline]] code_entry first() const {
        return state.symbols.entries[low(bits, state.symbols.index_bits)];
    }
    [[gnu::always_inline]] bool stop(bool at_end) {
        state.at = at_end ? inflater::HEAD : inflater::DAMAGED;
        return false;
    }

    // Some bytes, or something that is repeated. False near either end, at the end of the block, and for damage.
    [[gnu::always_inline]] bool turn() {
        if (state.is_near_end(in, out)) return false;
        refill();
        code_entry e = first();
        // Bytes mostly come several at a time.
        if (e & LITERAL) {
            byte(e);
            e = first();
            if (e & LITERAL) {
                byte(e);
                e = first();
                if (e & LITERAL) {
                    byte(e);
                    return true;
                }
            }
        }
        if (e & LONGER) {
            e = state.symbols.second(e, bits);
            if (e & LITERAL) {
                byte(e);
                return true;
            }
        }
        const size_t length = value_of(e) + (low(bits, all_bits(e)) >> code_bits(e));
        drop(all_bits(e));
        if (!(e & NUMBER)) return stop(e & END);
        refill();
        e = state.places.find(bits);
        const size_t distance = value_of(e) + (low(bits, all_bits(e)) >> code_bits(e));
        drop(all_bits(e));
        if (!(e & NUMBER) || distance > size_t(out - state.out_begin)) return stop(false);
        inflater::repeat(out, distance, length);
        out += length;
        return true;
    }
};

FOR_EACH_PROCESSOR void decode(inflater& one) {
    quick x(one);
    while (x.turn()) {
    }
}
// Where a code lies is known when the one before has been found. While the processor waits for that, it gets on with the
// other stream.
FOR_EACH_PROCESSOR void decode(inflater& one, inflater& other) {
    quick x(one), y(other);
    while (x.turn() && y.turn()) {
    }
}

void finish_block(inflater& s) { s.at = s.careful() ? inflater::HEAD : inflater::DAMAGED; }

bool expand(inflater& s) {
    for (s.read_heads(); s.at == inflater::CODES; s.read_heads()) {
        decode(s);
        if (s.at == inflater::CODES) finish_block(s);
    }
    return s.at == inflater::DONE;
}
bool expand(inflater& one, inflater& other) {
    for (;;) {
        one.read_heads();
        other.read_heads();
        if (one.at != inflater::CODES || other.at != inflater::CODES) break;
        decode(one, other);
        for (inflater* s : {&one, &other})
            if (s->at == inflater::CODES && s->is_near_end(s->in, s->out)) finish_block(*s);
    }
    return expand(one) && expand(other);
}

// Sums of bytes, and of those sums, both modulo 65,521. Neighbouring bytes are added up in lanes of their own.
FOR_EACH_PROCESSOR uint32_t checksum(const uint8_t* at, size_t n) {
    constexpr uint32_t modulus = 65521, lanes = 32, most = 4096; // rows, after which a lane must be emptied
    uint64_t sum = 1, sums = 0;
    while (n >= lanes) {
        const size_t rows = std::min<size_t>(n / lanes, most);
        uint32_t a[lanes] = {}, b[lanes] = {};
        for (size_t i = 0; i < rows; ++i, at += lanes) {
            for (uint32_t k = 0; k < lanes; ++k) {
                a[k] += at[k];
                b[k] += a[k];
            }
        }
        sums += sum * (rows * lanes);
        for (uint32_t k = 0; k < lanes; ++k) {
            sum += a[k];
            sums += uint64_t(b[k]) * lanes - uint64_t(a[k]) * k;
        }
        sum %= modulus;
        sums %= modulus;
        n -= rows * lanes;
    }
    for (; n; --n) sums += sum += *at++;
    return uint32_t(sums % modulus) << 16 | uint32_t(sum % modulus);
}

// zlib's frame around a stream.
constexpr size_t head_bytes = 2, sum_bytes = 4;

bool has_head(byte_span stream) {
    return stream.size() >= head_bytes + sum_bytes && (stream[0] & 15) == 8 && stream[0] >> 4 <= 7 &&
           !(stream[1] & 32) && (stream[0] << 8 | stream[1]) % 31 == 0;
}
byte_span without_frame(byte_span stream) { return stream.subspan(head_bytes, stream.size() - head_bytes - sum_bytes); }
bool is_sum_of(const uint8_t* sum, byte_span data) {
    return checksum(data.data(), data.size()) ==
           (uint32_t(sum[0]) << 24 | uint32_t(sum[1]) << 16 | uint32_t(sum[2]) << 8 | sum[3]);
}

} // namespace

bool q_inflate(byte_span stream, std::span<uint8_t> out, q_inflated* progress) {
    inflater state(stream, out);
    const bool good = expand(state);
    *progress = {size_t(state.out - state.out_begin), size_t(state.in - stream.data())};
    return good;
}

bool q_inflate_zlib(byte_span stream, std::span<uint8_t> out, q_inflated* progress) {
    *progress = {};
    if (!has_head(stream)) return false;
    const bool good = q_inflate(without_frame(stream), out, progress);
    progress->consumed += head_bytes;
    if (!good) return false;
    const uint8_t* sum = stream.data() + progress->consumed;
    progress->consumed += sum_bytes;
    return is_sum_of(sum, out.first(progress->produced));
}

bool q_inflate_zlib_two(const byte_span streams[2], const std::span<uint8_t> out[2]) {
    if (!has_head(streams[0]) || !has_head(streams[1])) return false;
    inflater one(without_frame(streams[0]), out[0]), other(without_frame(streams[1]), out[1]);
    if (!expand(one, other)) return false;
    const auto is_whole = [](const inflater& s) {
        return s.in == s.in_end && s.out == s.out_end && is_sum_of(s.in, {s.out_begin, s.out});
    };
    return is_whole(one) && is_whole(other);
}
