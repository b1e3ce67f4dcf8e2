// Interning 10 million names of which 1 million differ, and replacing entries of a dictionary of
// 10,000 names, against std::unordered_map.
#include <memory>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "measure.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// Races the symbol table and the dictionary against std::unordered_map. intern builds one input of
// names, and on_threads runs each contender over it: it resets the contender, splits the input
// into ranges, and each thread writes the ids of its own range. replace overwrites entries of a
// dictionary filled beforehand, using bare numbers as symbols, so it interns no text.
constexpr int64_t names = 10'000'000, different = 1'000'000;

// The reset is part of each timed run; without it the second run would find all names present. The
// shares meet without gaps: of four threads, the second takes names 2,500,000 up to 5,000,000.
template <class F>
double on_threads(int count, F&& f) {
    return best_of(3, [&] {
        f.reset();
        std::vector<std::thread> threads;
        for (int t = 0; t < count; ++t) {
            threads.emplace_back([&, t] { f(names * t / count, names * (t + 1) / count); });
        }
        for (std::thread& thread : threads) thread.join();
    });
}

void intern() {
    std::mt19937_64 random(1);
    std::string text;
    std::vector<std::string_view> input;
    // The views in input point into this text, so it must never move. A name has at most 10
    // characters, so 16 for each is enough room.
    text.reserve(names * 16);
    for (int64_t i = 0; i < names; ++i) {
        const size_t from = text.size();
        text += "name" + std::to_string(random() % different);
        input.emplace_back(text.data() + from, text.size() - from);
    }
    std::vector<int64_t> ids(names);

    struct ours_t {
        std::vector<std::string_view>& input;
        std::vector<int64_t>& ids;
        bool many;
        void reset() const {
            tal_sym_destroy();
            tal_sym_init();
        }
        void operator()(int64_t from, int64_t to) const {
            if (many) {
                tal_sym_intern_many(&input[from], to - from, &ids[from]);
            } else {
                for (int64_t i = from; i < to; ++i) ids[i] = tal_sym_intern(input[i]);
            }
        }
    };
    // A new name gets the size of the map before it goes in, and a known one keeps its id: a, b, a
    // give 0, 1, 0. The lock is held for one name at a time, and only if locked is set.
    struct map_t {
        std::vector<std::string_view>& input;
        std::vector<int64_t>& ids;
        std::unordered_map<std::string, int64_t> map;
        std::mutex lock;
        bool locked = false;
        void reset() { map = {}; }
        void operator()(int64_t from, int64_t to) {
            for (int64_t i = from; i < to; ++i) {
                std::unique_lock guard(lock, std::defer_lock);
                if (locked) guard.lock();
                ids[i] = map.try_emplace(std::string(input[i]), int64_t(map.size())).first->second;
            }
        }
    };
    map_t map{.input = input, .ids = ids, .map = {}, .lock = {}};
    const double theirs = on_threads(1, map);
    compare("10m names interned, 1m differ", on_threads(1, ours_t{input, ids, false}), "unordered_map", theirs);
    compare("the same, many at once", on_threads(1, ours_t{input, ids, true}), "unordered_map", theirs);
    // Must be set before four threads share the map, since std::unordered_map does not allow
    // inserts at the same time.
    map.locked = true;
    const double theirs_4 = on_threads(4, map);
    compare("by 4 threads", on_threads(4, ours_t{input, ids, false}), "and a mutex", theirs_4);
    compare("by 4 threads, many at once", on_threads(4, ours_t{input, ids, true}), "and a mutex", theirs_4);
}

void replace() {
    constexpr int64_t entries = 10'000, rounds = 10'000'000;
    std::mt19937_64 random(1);
    // The random picks are drawn ahead, so the generator is not timed. There are 65,536, and i &
    // 0xffff starts over at the first when i reaches 65,536.
    std::vector<int64_t> order(1 << 16);
    for (int64_t& sym : order) sym = int64_t(random() % entries);
    const ref a = tal_i64(1), b = tal_i64(2);
    ref dict = tal_dict_new(tal_vec_new(TAL_SYM, 0), tal_list_new(0));
    for (int64_t sym = 0; sym < entries; ++sym) dict = tal_dict_upsert_sym(std::move(dict), sym, a);
    // Shared pointers make the peer count references on each replacement too.
    std::unordered_map<int64_t, std::shared_ptr<int>> map;
    const auto x = std::make_shared<int>(1), y = std::make_shared<int>(2);
    for (int64_t sym = 0; sym < entries; ++sym) map[sym] = x;

    const double ours = best_of(5, [&] {
        for (int64_t i = 0; i < rounds; ++i) {
            // Moving dict hands over this reference, and the result takes its place, so no second
            // holder remains here during the call.
            dict = tal_dict_upsert_sym(std::move(dict), order[i & 0xffff], i & 1 ? a : b);
        }
    });
    const double theirs = best_of(5, [&] {
        for (int64_t i = 0; i < rounds; ++i) map[order[i & 0xffff]] = i & 1 ? x : y;
    });
    compare("10m of 10,000 entries replaced", ours, "unordered_map", theirs);
}

} // namespace

int main() {
    replace();
    intern();
}
