/*
 * Compresses 100'000 bytes at four levels and checks that inflating gives them back when the
 * output has exactly their size, and fails when the stream is cut, damaged or followed by another
 * byte.
 */
#include "qlang/io/wire/deflate.h"

#include <vector>

#include <gtest/gtest.h>

#include "vec/vec.h"

using bytes = std::vector<uint8_t>;

TEST(zlib_streams, have_just_the_data_that_is_asked_for) {
    bytes data(100'000);
    for (size_t i = 0; i < data.size(); ++i) data[i] = uint8_t(i * i / 700);
    for (const int level : {0, 1, 6, 9}) {
        const ref made = q_gz_deflate_zlib(data, level);
        const bytes stream(tal_data<uint8_t>(made), tal_data<uint8_t>(made) + made->len);
        const auto reads = [](const bytes& from, size_t size) {
            bytes out(size);
            return q_gz_inflate_zlib(from, out);
        };
        // Nine bytes show that q_gz_inflate_head fills a buffer shorter than the data, whereas
        // q_gz_inflate_zlib refuses one that is a single byte too small.
        bytes whole(data.size()), head(9);
        EXPECT_TRUE(q_gz_inflate_zlib(stream, whole) && whole == data);
        EXPECT_TRUE(q_gz_inflate_head(stream, head) && std::equal(head.begin(), head.end(), data.begin()));
        EXPECT_FALSE(reads(stream, data.size() - 1));
        EXPECT_FALSE(reads(stream, data.size() + 1));

        bytes cut = stream, longer = stream, damaged = stream;
        cut.pop_back();
        longer.push_back(0);
        damaged[damaged.size() / 2] ^= 1;
        for (const bytes& bad : {cut, longer, damaged}) EXPECT_FALSE(reads(bad, data.size()));
    }
}
