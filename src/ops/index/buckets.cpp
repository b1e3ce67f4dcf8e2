// The rows of a column by what they hold, made where the column is asked for values again and again and nobody has given
// it an attribute. A hash of its value says in which bucket a row lies, so the index takes the same memory for few values
// as for many. Rows that are added stay outside while they are few.
#include <algorithm>

#include "mem/pages.h"
#include "ops/index/kinds.h"
#include "ops/keys/deal_rows.h"
#include "ops/rows/hash.h"
#include "ops/rows/pieces.h"

namespace {

// Of a column in a file there may be only the count of questions, as its header has no room for that.
struct bucket_data {
    tal_t* start; // by bucket, one more than there are: where its rows begin; ints
    tal_t* rows;  // ascending in each bucket; ints
    tal_t* alike; // by bucket: whether its rows are known to hold one value; bytes
    int64_t entered;
    int shift;
    uint8_t asked = 0; // before there are any rows

    int64_t of(uint64_t word) const { return int64_t(hash_u64(word) >> shift); }
    std::span<const uint32_t> in(int64_t bucket) const {
        const uint32_t* from = tal_data<uint32_t>(start) + bucket;
        return {tal_data<uint32_t>(rows) + from[0], from[1] - from[0]};
    }
};

constexpr int64_t rows_of_bucket = 16; // where all values differ

ref build(tal_t* v) {
    if (v->len >= INT32_MAX) return tal_error("limit", nullptr);
    const int bits = std::bit_width(uint64_t(v->len / rows_of_bucket) | 1);
    row_groups buckets;
    buckets.count = int64_t{1} << bits;
    buckets.group = tal_vec_of_len(TAL_I32, v->len);
    ref rows = tal_vec_of_len(TAL_I32, v->len), start = tal_vec_of_len(TAL_I32, buckets.count + 1),
        alike = tal_vec_of_len(TAL_U8, buckets.count);
    ref index = new_index(index_kind::buckets, 3, v->len, bucket_data{nullptr, nullptr, nullptr, v->len, 64 - bits});
    if (buckets.group.failed() || rows.failed() || start.failed() || alike.failed() || index.failed()) return tal_oom();
    bucket_data& d = index_data<bucket_data>(index);
    const bool ran = with_words(v, [&]<class T>(type_tag<T>) {
        return parallel_range(v->len, [&, x = tal_data<typename T::item>(v)](uint32_t, int64_t from, int64_t end) {
            for (int64_t i = from; i < end; ++i) buckets.numbers()[i] = uint32_t(d.of(word_of<T>(x[i])));
        });
    });
    if (!ran) return tal_error("cancel", nullptr);
    tal_err_t status = find_starts(&buckets);
    if (!status) status = deal_rows(row_number(), buckets, tal_data<uint32_t>(rows));
    if (status) return failure(status);
    std::copy_n(buckets.start.get(), start->len, tal_data<uint32_t>(start));
    std::fill_n(tal_data<uint8_t>(alike), alike->len, 0);
    d.start = start.detach(), d.rows = rows.detach(), d.alike = alike.detach();
    return index;
}

bool extend(tal_t* index, const tal_t* v, int64_t) {
    const int64_t entered = index_data<bucket_data>(index).entered;
    return v->len - entered <= entered / 64;
}

// Whether a look at some rows finds that few hold one of the values: others are as soon found without an index.
bool are_few(const tal_t* v, std::span<const uint64_t> words) {
    constexpr int64_t looks = 256, many = looks / 16;
    int64_t met = 0;
    with_words(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        for (int64_t i = 0; i < looks; ++i)
            met += std::ranges::binary_search(words, word_of<T>(x[i * (v->len / looks)]));
    });
    return met < many;
}

// Different ones, ascending.
std::vector<uint64_t> words_of(const tal_t* values) {
    if (tal_is_atom(values)) return {atom_word(values)};
    std::vector<uint64_t> words;
    with_words(values, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(values);
        for (int64_t i = 0; i < values->len; ++i) words.push_back(word_of<T>(x[i]));
    });
    std::ranges::sort(words);
    words.erase(std::unique(words.begin(), words.end()), words.end());
    return words;
}

} // namespace

static bool asked_often(tal_t* v) {
    constexpr uint8_t questions = 12;
    if (tal_mmod(v) == TAL_MMOD_HEAP) return index_asked_for_value(v, questions);
    if (!tal_has_index(v)) {
        ref count = new_index(index_kind::buckets, 3, v->len, bucket_data{});
        if (count.failed()) return false;
        put_index(v, std::move(count));
    }
    if (!index_of_kind(v, index_kind::buckets)) return false;
    uint8_t& asked = index_data<bucket_data>(v->index).asked;
    return ++asked >= questions && !(asked = 0);
}

void index_on_value(tal_t* v, const tal_t* values) {
    constexpr int64_t worth_it = 1 << 16, most_values = 64;
    constexpr uint8_t fixed = TAL_ATTR_SLICE | TAL_ATTR_NOREF | TAL_ATTR_SORTED;
    if (v->len < worth_it || (v->attrs & fixed) || (tal_has_index(v) && !index_gives_way(v)) || is_in_pieces(v) ||
        tal_parallel_flag || (!tal_is_atom(values) && values->len > most_values) || !asked_often(v) ||
        !are_few(v, words_of(values)) || !tal_vm_has_room_for_search(v->len))
        return;
    ref index = build(v);
    if (index.failed()) return;
    if (tal_has_index(v)) owner(v->index) = ref();
    put_index(v, std::move(index));
}

std::optional<ref> index_bucket_rows(const tal_t* v, const tal_t* values, int64_t limit) {
    const bucket_data& d = index_data<bucket_data>(tal_vec_index(v));
    if (!d.rows) return std::nullopt;
    const std::vector<uint64_t> words = words_of(values);
    int64_t most = 0;
    for (const uint64_t word : words) {
        most += std::ssize(d.in(d.of(word)));
        if (most > limit) return std::nullopt;
    }
    ref out = tal_vec_of_len(TAL_I64, most + v->len - d.entered);
    if (out.failed()) return std::nullopt;
    int64_t* const row = tal_data<int64_t>(out);
    int64_t n = 0;
    with_words(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        for (const uint64_t word : words) {
            const std::span<const uint32_t> all = d.in(d.of(word));
            uint8_t& alike = tal_data<uint8_t>(d.alike)[d.of(word)];
            if (__atomic_load_n(&alike, __ATOMIC_RELAXED)) {
                if (word_of<T>(x[all[0]]) == word) n = std::copy(all.begin(), all.end(), row + n) - row;
                continue;
            }
            const int64_t before = n;
            for (const uint32_t r : all) {
                row[n] = r;
                n += word_of<T>(x[r]) == word;
            }
            if (!all.empty() && n - before == std::ssize(all)) __atomic_store_n(&alike, 1, __ATOMIC_RELAXED);
        }
        if (words.size() > 1) std::sort(row, row + n);
        for (int64_t i = d.entered; i < v->len; ++i) {
            row[n] = i;
            n += std::ranges::binary_search(words, word_of<T>(x[i]));
        }
    });
    out->len = n;
    return out;
}

const index_kind_row buckets_kind{
    "buckets", build, extend, nullptr, nullptr, [](const tal_t*, index_facts&) {},
};
