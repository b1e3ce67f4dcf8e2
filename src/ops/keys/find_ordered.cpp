/*
 * Finds probes among ascending keys with a cursor that moves on from one probe to the next.
 * find_ordered() first rules out inputs for which this is slow, then checks the order of all keys,
 * and only then lets threads search stretches of the probes, each with a cursor of its own. No
 * value in the answer means that `out` was not written and the caller needs another way.
 */
#include "ops/keys/find_ordered.h"

#include <algorithm>
#include <atomic>

#include "ops/items/lanes.h"
#include "ops/rows/stretches.h"
#include "runtime/pool.h"

namespace {

FOR_EACH_PROCESSOR bool has_fall(const int64_t* x, int64_t n) {
    int64_t any = 0;
    for (int64_t i = 1; i < n; ++i) any |= x[i] < x[i - 1];
    return any;
}
FOR_EACH_PROCESSOR bool has_equal(const int64_t* x, int64_t n) {
    int64_t any = 0;
    for (int64_t i = 1; i < n; ++i) any |= x[i] == x[i - 1];
    return any;
}

bool ascends(const int64_t* x, int64_t n, bool all_differ) {
    constexpr int64_t block = 4096;
    std::atomic<bool> falls = false;
    const bool done = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t at = start; at < end && !falls.load(std::memory_order_relaxed); at += block) {
            // Starts one item early, so that the pair across two blocks or two threads is compared
            // as well: the block at 4096 reads from 4095.
            const int64_t before = std::max<int64_t>(at - 1, 0);
            const int64_t some = std::min(end, at + block) - before;
            if (has_fall(x + before, some) || (all_differ && has_equal(x + before, some))) falls = true;
        }
    });
    return done && !falls;
}

// By a look at some neighbours from all over them.
bool seem_to_ascend(const int64_t* x, int64_t n) {
    constexpr int64_t looks = 256;
    const reads_few_items here_and_there(true);
    int64_t falls = 0;
    for (int64_t k = 0; k < looks; ++k) {
        const int64_t i = 1 + k * (n - 1) / looks;
        falls += x[i] < x[i - 1];
    }
    return falls < looks / 32;
}

// The first place whose key is not below x, where that is near `at` or behind it.
int64_t place_from(const int64_t* key, int64_t n, int64_t at, int64_t x) {
    if (at > 0 && key[at - 1] >= x) return std::lower_bound(key, key + at, x) - key;
    at += at < n && key[at] < x; // most often that is all
    if (at == n || key[at] >= x) return at;
    int64_t step = 1;
    // Steps double while the key stays below x, then the last gap is searched. Among the keys 0 to
    // 99, from place 1 with x = 20, the cursor goes to 2, 4, 8 and 16; key 32 is too great, and
    // places 17 to 32 are left.
    for (; at + step < n && key[at + step] < x; step *= 2) at += step;
    return std::lower_bound(key + at + 1, key + std::min(at + step, n), x) - key;
}

} // namespace

std::optional<tal_err_t> find_ordered(const key_rows& keys, const key_rows& probes, int64_t* out, bool all_differ) {
    const auto *key = reinterpret_cast<const int64_t*>(keys.in_place()),
               *probe = reinterpret_cast<const int64_t*>(probes.in_place());
    const int64_t n = keys.len(), m = probes.len();
    if (!key || !probe || n < 2 || m < 2) return std::nullopt;
    // Few probes may come in any order, as each costs a short search at worst; many must mostly
    // ascend.
    if (m > n / 128 && !seem_to_ascend(probe, m)) return std::nullopt;
    // Where many look for keys that lie close together, each has a slot of its own in a table.
    if (m > 8 * n && uint64_t(key[n - 1]) - uint64_t(key[0]) < 3 * uint64_t(n)) return std::nullopt;
    // Reads all keys, so it comes after the cheaper tests.
    if (!ascends(key, n, all_differ)) return std::nullopt;
    const bool done = parallel_range(m, [&](uint32_t, int64_t start, int64_t end) {
        int64_t at = std::lower_bound(key, key + n, probe[start]) - key;
        for (int64_t i = start; i < end; ++i) {
            at = place_from(key, n, at, probe[i]);
            // The cursor is at the first key not below the probe, hence at the first of equal
            // ones.
            out[i] = at < n && key[at] == probe[i] ? at : -1;
        }
    });
    return done ? TAL_OK : TAL_ERR_CANCEL;
}
