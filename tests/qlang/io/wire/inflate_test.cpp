// Streams of every kind that zlib writes, whole, cut and damaged: we expand them as zlib does, or refuse them as it does.
#include "qlang/io/wire/q_inflate.h"

#include <random>
#include <vector>

#include <gtest/gtest.h>
#include <zlib.h>

#include "vec/vec.h"

namespace {

using bytes = std::vector<uint8_t>;

// consumed stays 0 unless the stream was good, so that two failures can be compared by the bytes
// they wrote before they stopped.
struct outcome {
    bool good;
    size_t consumed;
    bytes data;
    bool operator==(const outcome&) const = default;
};

outcome by_us(const bytes& stream, size_t room) {
    outcome o{false, 0, bytes(room)};
    q_inflated done;
    o.good = q_inflate_zlib(stream, o.data, &done);
    o.data.resize(done.produced);
    if (o.good) o.consumed = done.consumed;
    return o;
}

// Whether it is whole, when it is expanded together with another stream that is.
bool by_us_beside(const bytes& other, const bytes& others_data, const bytes& stream, size_t size) {
    // by_us cuts its data to what was produced, so the comparison also fails when the stream fills
    // less than size.
    bytes rooms[] = {bytes(others_data.size()), bytes(size)};
    const byte_span streams[] = {other, stream};
    const std::span<uint8_t> out[] = {rooms[0], rooms[1]};
    return q_inflate_zlib_two(streams, out) && rooms[0] == others_data && rooms[1] == by_us(stream, size).data;
}

outcome by_zlib(const bytes& stream, size_t room) {
    outcome o{false, 0, bytes(room + 1)}; // with no room at all it would not begin
    z_stream z{};
    inflateInit(&z);
    z.next_in = const_cast<Bytef*>(stream.data());
    z.avail_in = uInt(stream.size());
    z.next_out = o.data.data();
    z.avail_out = uInt(room);
    // The end counts as reached only after the checksum has been read and agrees. With too little
    // room inflate stops earlier, and the bytes written so far remain for comparison.
    o.good = inflate(&z, Z_NO_FLUSH) == Z_STREAM_END;
    o.data.resize(z.total_out);
    if (o.good) o.consumed = z.total_in;
    inflateEnd(&z);
    return o;
}

bytes deflated(const bytes& data, int level, int strategy) {
    z_stream z{};
    deflateInit2(&z, level, Z_DEFLATED, 15, 8, strategy);
    // deflateBound is room enough for the worst case, so a single call with Z_FINISH completes the
    // stream.
    bytes out(deflateBound(&z, data.size()));
    z.next_in = const_cast<Bytef*>(data.data());
    z.avail_in = uInt(data.size());
    z.next_out = out.data();
    z.avail_out = uInt(out.size());
    deflate(&z, Z_FINISH);
    out.resize(z.total_out);
    deflateEnd(&z);
    return out;
}

// Noise, text, numbers, what repeats itself near and far, and long runs.
bytes sample(int kind, size_t size, std::mt19937& random) {
    const auto any = [&](size_t below) { return random() % below; };
    bytes b;
    while (b.size() < size) {
        const uint8_t noise = uint8_t(random());
        // Kind 3 copies a byte from 1 to 33 places back. Its first 40 bytes are noise so that
        // there is something to copy: at size 40 the farthest index is 40 - 1 - 32 = 7. Kind 4
        // changes its value every 700 bytes.
        b.push_back(kind == 0   ? noise
                    : kind == 1 ? uint8_t("select a,b from t"[any(17)])
                    : kind == 2 ? (b.size() % 8 < 3 ? noise : uint8_t(0))
                    : kind == 3 ? (b.size() < 40 || any(30) == 0 ? noise : b[b.size() - 1 - any(33)])
                                : uint8_t(b.size() / 700));
    }
    return b;
}
// Must match the kinds that sample knows; its last branch takes any higher number, so a larger
// count would just repeat the long runs.
constexpr int samples = 5;

} // namespace

TEST(inflate, does_what_zlib_does) {
    std::mt19937 random(1);
    const auto any = [&](size_t below) { return random() % below; };
    // The last whole stream, kept with its data as the companion for by_us_beside. It starts as
    // the stream of no data.
    bytes other = deflated({}, 6, Z_DEFAULT_STRATEGY), others_data;
    for (int kind = 0; kind < samples; ++kind) {
        for (const size_t size : {0, 1, 300, 100'000}) {
            const bytes data = sample(kind, size, random);
            for (const auto& [level, strategy] : {std::pair(0, Z_DEFAULT_STRATEGY), std::pair(6, Z_DEFAULT_STRATEGY),
                                                  std::pair(6, Z_HUFFMAN_ONLY), std::pair(9, Z_FIXED)}) {
                const bytes stream = deflated(data, level, strategy);
                ASSERT_EQ(by_us(stream, size), (outcome{true, stream.size(), data}));
                ASSERT_TRUE(by_us_beside(other, others_data, stream, size));
                if (size) {
                    // With half the room both must fail, and have written the same bytes up to
                    // there.
                    ASSERT_EQ(by_us(stream, size / 2), by_zlib(stream, size / 2));
                }
                for (int i = 0; i < 20; ++i) {
                    bytes damaged = stream;
                    // One bit flips. Odd rounds stay within the first 100 bytes, where the header
                    // and often the code tables are; even rounds strike anywhere. Every fifth
                    // round also cuts the stream, possibly down to nothing.
                    damaged[any(i % 2 ? std::min<size_t>(damaged.size(), 100) : damaged.size())] ^=
                        uint8_t(1 << any(8));
                    if (i % 5 == 0) damaged.resize(any(damaged.size()));
                    const outcome ours = by_us(damaged, size), theirs = by_zlib(damaged, size);
                    ASSERT_EQ(ours.good, theirs.good);
                    // For a refused stream only the verdict has to agree, not how far each side
                    // came before it noticed.
                    if (ours.good) {
                        ASSERT_EQ(ours, theirs);
                    }
                    // The version for two streams is stricter than by_us: the stream must be used
                    // up to its last byte and fill its room exactly.
                    ASSERT_EQ(by_us_beside(other, others_data, damaged, size),
                              ours.good && ours.consumed == damaged.size() && ours.data.size() == size);
                }
                other = stream;
                others_data = data;
            }
        }
    }
}

TEST(deflate, writes_what_zlib_reads_and_as_short) {
    std::mt19937 random(2);
    // A failed ASSERT_EQ leaves just this lambda, so the loops below go on with the next sample.
    const auto check = [](const bytes& data, int level) {
        const ref made = q_gz_deflate_zlib(data, level);
        const uint8_t* from = tal_data<uint8_t>(made);
        const bytes stream(from, from + made->len);
        ASSERT_EQ(by_zlib(stream, data.size()), (outcome{true, stream.size(), data}));
        // Up to 15 percent and 20 bytes more than zlib are allowed: where zlib needs 100 bytes,
        // 135 pass. The fixed part matters for the tiny samples.
        EXPECT_LE(double(stream.size()), 20 + 1.15 * double(deflated(data, level, Z_DEFAULT_STRATEGY).size()));
    };
    for (int kind = 0; kind < samples; ++kind) {
        for (const size_t size : {0, 1, 3, 4, 5, 300, 40'000, 100'000}) {
            for (int level = 0; level <= 9; ++level) check(sample(kind, size, random), level);
        }
    }
    // A hundred million zeros, a thousand times the largest sample above.
    check(bytes(100'000'000), 1);
}
