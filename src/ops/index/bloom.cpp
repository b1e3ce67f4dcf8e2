// The bloom index: three bits set for each value, so that one clear bit says that a value does not occur.
#include <algorithm>
#include <bit>

#include "ops/index/kinds.h"
#include "ops/index/slot_table.h"
#include "ops/rows/hash.h"

namespace {

struct bloom_data {
    tal_t* bits; // bytes, a power of two of them
};

constexpr int64_t bits_per_row = 8, probes = 3;

// f(word, bit) for each bit of a value. False as soon as one call answers that.
template <class F>
bool each_bit(const tal_t* bits, uint64_t word, F&& f) {
    uint64_t hash = hash_u64(word), step = hash_u64(hash) | 1, mask = uint64_t(bits->len) * 8 - 1;
    auto* words = reinterpret_cast<uint64_t*>(const_cast<tal_t*>(bits) + 1);
    for (int64_t i = 0; i < probes; ++i, hash += step) {
        uint64_t bit = hash & mask;
        if (!f(words[bit / 64], uint64_t{1} << bit % 64)) return false;
    }
    return true;
}

void enter(const tal_t* bits, const tal_t* v, int64_t from) {
    with_items(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        for (int64_t i = from; i < v->len; ++i)
            each_bit(bits, word_of<T>(x[i]), [](uint64_t& word, uint64_t bit) { return word |= bit, true; });
    });
}

ref bits_for(int64_t rows) {
    return zeroed_bytes(int64_t(std::bit_ceil(uint64_t(std::max<int64_t>(rows * bits_per_row, 64)))) / 8);
}

ref build(tal_t* v) {
    ref bits = bits_for(v->len);
    if (bits.failed()) return bits;
    enter(bits, v, 0);
    ref index = new_index(index_kind::bloom, 1, v->len, bloom_data{nullptr});
    if (!index.failed()) index_data<bloom_data>(index).bits = bits.detach();
    return index;
}

// With more rows the bits would soon all be set: then all are entered anew among twice as many.
bool extend(tal_t* index, const tal_t* v, int64_t known) {
    ref& bits = owner(index_data<bloom_data>(index).bits);
    bool full = v->len * bits_per_row > bits->len * 8;
    ref own = full ? bits_for(v->len) : tal_cow(std::move(bits));
    if (own.failed()) return false;
    bits = std::move(own);
    enter(bits, v, full ? 0 : known);
    return true;
}

void describe(const tal_t* v, index_facts& facts) {
    facts.emplace_back("m_bits", tal_i64(index_data<bloom_data>(v->index).bits->len * 8));
    facts.emplace_back("k", tal_i64(probes));
    facts.emplace_back("n_keys", tal_i64(v->len));
}

} // namespace

const index_kind_row bloom_kind{"bloom", build, extend, nullptr, nullptr, describe};

bool index_lacks(const tal_t* v, const tal_t* atom) {
    const tal_t* index = index_of_kind(v, index_kind::bloom);
    return index && !each_bit(index_data<bloom_data>(index).bits, atom_word(atom),
                              [](uint64_t word, uint64_t bit) { return (word & bit) != 0; });
}
