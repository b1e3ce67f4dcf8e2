#include "ops/keys/row_kinds.h"

#include <algorithm>
#include <atomic>

#include "ops/keys/key_column.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t block = 512;
constexpr uint32_t unseen = 0;

// f(start, some, words) for a stretch of rows.
template <class F>
void each_block(const key_rows& keys, int64_t start, int64_t end, F&& f) {
    const uint64_t* const in_place = keys.in_place();
    uint64_t made[block];
    for (int64_t at = start; at < end; at += block) {
        const int64_t some = std::min(block, end - at);
        if (!in_place) keys.words(at, some, made);
        f(at, some, reinterpret_cast<const int64_t*>(in_place ? in_place + at : made));
    }
}

// Where the words of one column lie, apart from the null's, which is the first place.
struct word_places {
    int64_t low = INT64_MAX, high = INT64_MIN;

    bool open(const key_rows& keys) {
        std::vector<word_places> found(tal_pool_threads());
        const bool done = parallel_range(keys.len(), [&](uint32_t worker, int64_t start, int64_t end) {
            word_places mine = found[worker];
            each_block(keys, start, end, [&](int64_t, int64_t some, const int64_t* word) {
                for (int64_t i = 0; i < some; ++i) {
                    mine.low = std::min(mine.low, word[i] == INT64_MIN ? INT64_MAX : word[i]);
                    mine.high = std::max(mine.high, word[i]);
                }
            });
            found[worker] = mine;
        });
        for (const word_places& one : found) low = std::min(low, one.low), high = std::max(high, one.high);
        return done;
    }
    uint64_t count() const {
        const uint64_t between = uint64_t(high) - uint64_t(low);
        return high == INT64_MIN ? 1 : std::max(between, between + 2); // which is 0 where both infinities are there
    }
    uint64_t place(int64_t word) const { return word == INT64_MIN ? 0 : uint64_t(word) - uint64_t(low) + 1; }
};

// Goes on from the kinds by the columns before.
bool add_column(const key_rows& keys, int64_t most, row_kinds* out) {
    const int64_t n = keys.len(), room = std::max<int64_t>(most, 1 << 12) * 8;
    word_places words;
    if (!words.open(keys) || words.count() > uint64_t(room)) return false;
    const auto width = int64_t(words.count());
    const bool first = out->count == 0;
    const int64_t places = width * std::max<int64_t>(out->count, 1);
    if (places > room) return false;
    const auto place = [&](int64_t row, int64_t word) {
        return int64_t(words.place(word)) + (first ? 0 : width * int64_t(out->of_row[row]));
    };

    // One more than some row that is there; any will do.
    const auto seen = buffer<uint32_t>::zeroed(places);
    buffer<uint32_t> number(places);
    if (first) out->of_row = buffer<uint32_t>(n);
    if (!seen || !number || !out->of_row) return false;
    const auto mark = [&](int64_t from, int64_t to, std::atomic<int64_t>* found) {
        return parallel_range(to - from, [&](uint32_t, int64_t start, int64_t end) {
            int64_t more = 0;
            each_block(keys, from + start, from + end, [&](int64_t at, int64_t some, const int64_t* word) {
                for (int64_t i = 0; i < some; ++i) {
                    uint32_t& here = seen[place(at + i, word[i])];
                    if (__atomic_load_n(&here, __ATOMIC_RELAXED) != unseen) continue;
                    __atomic_store_n(&here, uint32_t(at + i + 1), __ATOMIC_RELAXED);
                    ++more;
                }
            });
            *found += more;
        });
    };
    // Where there are too many kinds, nearly every row of a part brings a new one.
    std::atomic<int64_t> found = 0;
    const int64_t some = places > most ? most / 4 : 0;
    if (!mark(0, some, &found) || found > some - some / 8 || !mark(some, n, &found)) return false;
    int64_t count = 0;
    for (int64_t p = 0; p < places; ++p) {
        number[p] = uint32_t(count);
        count += seen[p] != unseen;
    }
    if (count > most) return false;
    out->example = buffer<int64_t>(count);
    if (!out->example) return false;
    for (int64_t p = 0; p < places; ++p) {
        if (seen[p] != unseen) out->example[number[p]] = int64_t(seen[p]) - 1;
    }
    const bool done = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        each_block(keys, start, end, [&](int64_t at, int64_t some, const int64_t* word) {
            for (int64_t i = 0; i < some; ++i) out->of_row[at + i] = number[place(at + i, word[i])];
        });
    });
    out->count = count;
    return done;
}

} // namespace

bool find_kinds(tal_t* const* columns, int n, int64_t most, row_kinds* out) {
    for (int k = 0; k < n; ++k) {
        tal_t* column = columns[k];
        key_rows keys;
        if (column->type == TAL_F32 || column->type == TAL_F64 || column->type == TAL_DATETIME) return false;
        if (keys.open(&column, 1) || !keys.exact() || keys.len() >= int64_t(UINT32_MAX)) return false;
        if (!add_column(keys, most, out)) return false;
    }
    return n > 0;
}
