// | 7 bytes, zero-filled | length |, the highest bit turned: the empty text is the null of longs.
#include "ops/keys/short_texts.h"

#include <atomic>

#include "ops/rows/stretches.h"
#include "ops/rows/texts.h"

namespace {

constexpr uint64_t sign = uint64_t{1} << 63;
constexpr uint32_t longest = 7;

} // namespace

ref numbers_of_texts(const tal_t* strings) {
    const auto is_long = [&](int64_t i) {
        const reads_few_items now(true);
        return tal_data<tal_str_t>(strings)[i].len > longest;
    };
    if (strings->len == 0 || is_long(0) || is_long(strings->len - 1)) return ref();
    ref out = tal_vec_of_len(TAL_I64, strings->len);
    if (out.failed()) return ref();
    std::atomic<bool> too_long = false;
    const stretches<tal_str_t> all(strings);
    const bool done =
        parallel_range(strings->len, [&, to = tal_data<uint64_t>(out)](uint32_t, int64_t start, int64_t end) {
            if (too_long.load(std::memory_order_relaxed)) return;
            const tal_str_t* from = all.at(start, end);
            uint32_t most = 0;
            for (int64_t i = start; i < end; ++i, ++from) {
                uint64_t bytes;
                std::memcpy(&bytes, from->inlined, sizeof bytes);
                to[i] = (__builtin_bswap64(bytes) | from->len) ^ sign;
                most = std::max(most, from->len);
            }
            if (most > longest) too_long.store(true, std::memory_order_relaxed);
        });
    if (!done || too_long) return ref();
    out->attrs |= TAL_ATTR_HAS_NULLS;
    return out;
}

ref texts_of_numbers(const tal_t* numbers) {
    ref out = tal_str_vec_new(numbers->len, 0);
    if (out.failed()) return out;
    const auto* from = tal_data<uint64_t>(numbers);
    const bool done =
        parallel_range(numbers->len, [from, to = tal_data<tal_str_t>(out)](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) {
                const uint64_t word = from[i] ^ sign, bytes = __builtin_bswap64(word ^ (word & 0xff));
                to[i] = {uint32_t(word & 0xff), {}};
                std::memcpy(to[i].inlined, &bytes, sizeof bytes);
            }
        });
    if (!done) return tal_error("cancel", nullptr);
    return out->len < long_texts ? texts_as_list(out) : std::move(out);
}
