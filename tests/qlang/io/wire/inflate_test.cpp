// Streams of every kind that zlib writes, whole, cut and damaged: we expand them as zlib does, or refuse them as it does.
#include "qlang/io/wire/q_inflate.h"

#include <functional>
#include <random>
#include <vector>

#include <gtest/gtest.h>
#include <zlib.h>

namespace {

using bytes = std::vector<uint8_t>;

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

outcome by_zlib(const bytes& stream, size_t room) {
    outcome o{false, 0, bytes(room + 1)}; // with no room at all it would not begin
    z_stream z{};
    inflateInit(&z);
    z.next_in = const_cast<Bytef*>(stream.data());
    z.avail_in = uInt(stream.size());
    z.next_out = o.data.data();
    z.avail_out = uInt(room);
    o.good = inflate(&z, Z_NO_FLUSH) == Z_STREAM_END;
    o.data.resize(z.total_out);
    if (o.good) o.consumed = z.total_in;
    inflateEnd(&z);
    return o;
}

bytes deflated(const bytes& data, int level, int strategy) {
    z_stream z{};
    deflateInit2(&z, level, Z_DEFLATED, 15, 8, strategy);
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

} // namespace

TEST(inflate, does_what_zlib_does) {
    std::mt19937 random(1);
    const auto any = [&](size_t below) { return random() % below; };
    const std::function<uint8_t(const bytes&)> kinds[] = {
        [&](const bytes&) { return uint8_t(random()); },
        [&](const bytes&) { return uint8_t("select a,b from t"[any(17)]); },
        [&](const bytes& b) { return b.size() % 8 < 3 ? uint8_t(random()) : uint8_t(0); }, // numbers
        [&](const bytes& b) { return b.size() < 40 || any(30) == 0 ? uint8_t(random()) : b[b.size() - 1 - any(33)]; },
        [&](const bytes& b) { return uint8_t(b.size() / 700); },
    };
    for (const auto& next : kinds) {
        for (const size_t size : {0, 1, 300, 100'000}) {
            bytes data;
            while (data.size() < size) data.push_back(next(data));
            for (const auto& [level, strategy] : {std::pair(0, Z_DEFAULT_STRATEGY), std::pair(6, Z_DEFAULT_STRATEGY),
                                                  std::pair(6, Z_HUFFMAN_ONLY), std::pair(9, Z_FIXED)}) {
                const bytes stream = deflated(data, level, strategy);
                ASSERT_EQ(by_us(stream, size), (outcome{true, stream.size(), data}));
                if (size) {
                    ASSERT_EQ(by_us(stream, size / 2), by_zlib(stream, size / 2));
                }
                for (int i = 0; i < 20; ++i) {
                    bytes damaged = stream;
                    damaged[any(i % 2 ? std::min<size_t>(damaged.size(), 100) : damaged.size())] ^=
                        uint8_t(1 << any(8));
                    if (i % 5 == 0) damaged.resize(any(damaged.size()));
                    const outcome ours = by_us(damaged, size), theirs = by_zlib(damaged, size);
                    ASSERT_EQ(ours.good, theirs.good);
                    if (ours.good) {
                        ASSERT_EQ(ours, theirs);
                    }
                }
            }
        }
    }
}
