#include "qlang/run/short_bits.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "qlang/run/short_vectors.h"

namespace {

// One bit in each of 8 places that lie 9 apart: multiplied by a byte it brings each of the byte's bits to another byte, the
// greatest to the first, and multiplied by 8 bytes of one bit it brings them together again.
constexpr uint64_t diagonal = 0x8040201008040201, first_bits = 0x0101010101010101;

} // namespace

bool q_short_bits(val_out x, val& out) {
    const int bytes = x.word == val::i64 ? 8 : x.word == val::i32 ? 4 : x.word == val::i16 ? 2 : 0;
    ref bits = bytes ? tal_vec_of_len(TAL_B8, 8 * bytes) : ref();
    if (!bits || bits.failed()) return false;
    uint64_t* const to = tal_data<uint64_t>(bits);
    for (int i = 0; i < bytes; ++i) {
        const auto byte = uint8_t(x.payload >> 8 * (bytes - 1 - i));
        to[i] = (byte * diagonal >> 7) & first_bits;
    }
    return out = val(std::move(bits)), true;
}

bool q_short_from_bits(val_out x, val& out) {
    const tal_t* v = q_plain_vector(x);
    if (!v || v->type != TAL_B8 || (v->len != 64 && v->len != 32 && v->len != 16)) return false;
    uint64_t number = 0;
    for (int64_t i = 0; i < v->len / 8; ++i) {
        uint64_t bits;
        std::memcpy(&bits, tal_data<uint8_t>(v) + 8 * i, sizeof bits);
        number = number << 8 | bits * diagonal >> 56;
    }
    out = v->len == 64   ? val::of(int64_t(number))
          : v->len == 32 ? val(val_out{val::i32, int32_t(number)})
                         : val(val_out{val::i16, int16_t(number)});
    return true;
}

bool q_short_digits(val_out base, val_out x, val& out) {
    if (base.word != val::i64 || base.payload < 2 || x.word != val::i64 || x.payload < 0) return false;
    int64_t digits[64], *const end = std::end(digits), *first = end;
    uint64_t left = uint64_t(x.payload);
    const auto by = uint64_t(base.payload);
    do *--first = int64_t(left % by);
    while (left /= by);
    ref all = tal_vec_of_len(TAL_I64, end - first);
    if (all.failed()) return false;
    std::copy(first, end, tal_data<int64_t>(all));
    return out = val(std::move(all)), true;
}

bool q_short_from_digits(val_out base, val_out x, val& out) {
    const tal_t* const v = q_plain_vector(x);
    if (base.word != val::i64 || base.payload == INT64_MIN || !v || v->attrs || v->len > few_items) return false;
    const auto sum_of = [&]<class Item>(type_tag<Item>) {
        uint64_t sum = 0;
        for (int64_t i = 0; i < v->len; ++i) sum = sum * uint64_t(base.payload) + uint64_t(tal_data<Item>(v)[i]);
        return out = val::of(int64_t(sum)), true;
    };
    if (v->type == TAL_I64) return sum_of(type_tag<int64_t>{});
    return v->type == TAL_B8 && sum_of(type_tag<uint8_t>{});
}
