// Grades and searches of ten million rows beside the standard library's, on one thread and on all.
#include "ops/order/sort.h"

#include <algorithm>
#include <numeric>
#include <random>
#include <unordered_map>
#include <vector>

#include "interpreter/engine.h"
#include "measure.h"
#include "ops/index/find.h"
#include "ops/index/sets.h"
#include "ops/rows/hash.h"
#include "runtime/os.h"
#include "runtime/pool.h"

namespace {

// Times grading, sorting, searching and distinct rows on large random columns against
// std::stable_sort and std::unordered_map. main first grades a hundred symbols before and after
// ten million names are interned. It then makes the columns and keys and measures the standard
// library once, on one thread. Those times serve as the peer in both rounds of the last loop,
// first with the calling thread alone, then with all workers.
constexpr int64_t rows = 10'000'000;
std::mt19937_64 random_bits(1);

// The item source is taken by reference, so random_bits moves on from column to column instead of
// repeating itself. Guids ignore the source and draw two random halves, which is why their caller
// passes a function that returns 0.
ref column(int8_t type, auto&& item) {
    ref out = tal_vec_of_len(type, rows);
    with_type(type, [&]<class T>(type_tag<T>) {
        for (auto& x : items<typename T::item>(out)) {
            if constexpr (!std::is_same_v<typename T::item, guid_t>) x = typename T::item(item());
            else x = {{random_bits(), random_bits()}};
        }
    });
    return out;
}

// Our grade of a column beside a stable sort of its row numbers.
template <class Item>
double stable_sort_of(const tal_t* x) {
    const Item* data = tal_data<Item>(x);
    return best_of(1, [&] {
        std::vector<int64_t> order(rows);
        // Row numbers are sorted and not the items, and stability keeps rows of equal items in
        // ascending order.
        std::iota(order.begin(), order.end(), 0);
        std::stable_sort(order.begin(), order.end(), [=](int64_t a, int64_t b) { return data[a] < data[b]; });
        keep(order);
    });
}

// Keys of 16 bytes mix both halves; narrower ones are hashed as one 64-bit number.
template <class Key>
struct same_hash {
    size_t operator()(const Key& k) const {
        if constexpr (sizeof k == 16) return hash_mix(k.half[0], k.half[1]);
        else return hash_u64(uint64_t(k));
    }
};

// The time includes filling the map, not just the searches. emplace leaves a key that is there
// alone, so a repeated item keeps its first row. Without probes only the filling is timed, which
// serves as the peer of distinct.
template <class Item>
double map_of(const tal_t* x, const tal_t* probes) {
    return best_of(1, [&] {
        std::unordered_map<Item, int64_t, same_hash<Item>> map;
        map.reserve(rows);
        for (int64_t i = 0; i < rows; ++i) map.emplace(tal_data<Item>(x)[i], i);
        int64_t sum = 0;
        for (int64_t i = 0; probes && i < probes->len; ++i) {
            auto found = map.find(tal_data<Item>(probes)[i]);
            if (found != map.end()) sum += found->second;
        }
        keep(sum);
    });
}

} // namespace

int main() {
    tal_runtime_create();
    tal_pool_init(tal_cpu_count() - 1);

    // A hundred symbols, before and after many others exist.
    ref hundred = tal_vec_new(TAL_SYM, 100);
    // 7,919 and 10,000,019 have no common factor, so different i below 10,000,019 give different
    // texts, in scattered order: 1 gives n7919, 2 gives n15838.
    auto name = [](int64_t i) { return tal_sym_intern("n" + std::to_string(i * 7'919 % 10'000'019)); };
    auto grade_hundred = [&] { return best_of(100, [&] { keep(iasc_fn(hundred)); }); };
    for (int64_t i = 0; i < 100; ++i) hundred = tal_vec_push<int64_t>(std::move(hundred), name(i));
    double alone = grade_hundred();
    for (int64_t i = 100; i < 10'000'000; ++i) name(i);
    // The largest argument is 99 * 99,991 = 9,899,109, below ten million, so these names exist
    // already and come from all over the table.
    for (int64_t i = 0; i < 100; ++i) tal_data<int64_t>(hundred)[i] = name(i * 99'991);
    compare("100 symbols among 10m others", grade_hundred(), "alone", alone);
    // The upper 53 bits, scaled by 2 to the power of -53, give floats from 0 up to but not
    // including 1.
    ref longs = column(TAL_I64, random_bits),
        floats = column(TAL_F64, [] { return double(random_bits() >> 11) * 0x1p-53; });
    ref few = column(TAL_I64, [] { return random_bits() % 1000; });
    std::vector<int64_t> names;
    // 7,919 shares no factor with 100,000 either, so all 100,000 texts differ.
    for (int i = 0; i < 100'000; ++i) names.push_back(tal_sym_intern("symbol " + std::to_string(i * 7919 % 100'000)));
    ref symbols = column(TAL_SYM, [&] { return names[random_bits() % names.size()]; });
    ref guids = column(TAL_GUID, [] { return 0; });

    double std_longs = stable_sort_of<int64_t>(longs), std_floats = stable_sort_of<double>(floats),
           std_few = stable_sort_of<int64_t>(few);
    auto some = [](tal_t* x) { // a million keys, half of them there
        ref out = tal_vec_of_len(x->type, 1'000'000);
        with_width(tal_width(x), [&]<class Item>(type_tag<Item>) {
            for (int64_t i = 0; i < out->len; ++i) {
                tal_data<Item>(out)[i] = tal_data<Item>(x)[random_bits() % rows];
                // Odd keys are shifted by 3 in their first eight bytes; among random longs such a
                // value is almost surely absent.
                if (i % 2) reinterpret_cast<uint64_t&>(tal_data<Item>(out)[i]) += 3;
            }
        });
        return out;
    };
    ref long_keys = some(longs), symbol_keys = some(symbols), guid_keys = some(guids);
    double map_longs = map_of<int64_t>(longs, long_keys), map_symbols = map_of<int64_t>(symbols, symbol_keys),
           map_guids = map_of<guid_t>(guids, guid_keys), map_distinct = map_of<int64_t>(longs, nullptr);

    for (uint32_t workers : {0u, tal_cpu_count() - 1}) {
        tal_pool_use(workers);
        std::printf("%u threads\n", workers + 1);
        auto grade = [&](const char* name, tal_t* x, double peer) {
            compare(name, best_of(3, [&] { keep(iasc_fn(x)); }), "std::stable_sort", peer);
        };
        grade("grade of 10m random longs", longs, std_longs);
        grade("grade of 10m random floats", floats, std_floats);
        grade("grade of 10m longs below 1000", few, std_few);
        // The peer here is the sort of random longs, so the standard library compares numbers and
        // not texts.
        grade("grade of 10m symbols, 100k texts", symbols, std_longs);
        compare("10m random longs in order", best_of(3, [&] { keep(asc_vec_eager(longs)); }), "std::stable_sort",
                std_longs);
        auto search = [&](const char* name, tal_t* x, tal_t* keys, double peer) {
            compare(name, best_of(3, [&] { keep(find_fn(x, keys)); }), "unordered_map", peer);
        };
        search("1m keys in 10m longs", longs, long_keys, map_longs);
        search("1m keys in 10m symbols", symbols, symbol_keys, map_symbols);
        search("1m keys in 10m guids", guids, guid_keys, map_guids);
        compare("distinct of 10m longs", best_of(3, [&] { keep(distinct_rows(longs)); }), "unordered_map",
                map_distinct);
    }
}
