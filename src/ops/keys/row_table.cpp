// All rows are entered by many threads at once: a slot changes by one instruction, and of equal rows the earliest
// stays. `group_rows` (row_groups.h) numbers the groups in the order of their first rows.
#include "ops/keys/row_table.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <vector>

#include "ops/rows/row_set.h"
#include "ops/rows/stretches.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t block = 512; // rows whose slots are fetched before they are looked at

// Exact words are the values themselves, so they are scrambled before they choose a slot. Other
// words serve as the hash as they are, and equal ones still need a look at the keys.
uint64_t hash_of(uint64_t word, bool exact) { return exact ? hash_u64(word) : word; }

} // namespace

bool word_range(const key_rows& rows, int64_t* low, int64_t* high) {
    *low = INT64_MAX, *high = INT64_MIN;
    const auto* in_place = reinterpret_cast<const int64_t*>(rows.in_place());
    return widen_range(rows.len(), low, high, [&](int64_t start, int64_t end) {
        if (in_place) return ends_of(in_place + start, end - start);
        std::pair<int64_t, int64_t> all{INT64_MAX, INT64_MIN};
        for (int64_t at = start; at < end; at += block) {
            uint64_t made[block];
            const int64_t n = std::min(block, end - at);
            rows.words(at, n, made);
            const auto [a, b] = ends_of(reinterpret_cast<const int64_t*>(made), n);
            all = {std::min(all.first, a), std::max(all.second, b)};
        }
        return all;
    });
}

// Of so many that are equally frequent, the looks would have met some again. They take few stretches, as files are expanded
// for each.
int64_t surely_different(const key_rows& rows) {
    // With fewer than 65536 rows the stretches would overlap, so the answer is 0, which promises
    // nothing.
    constexpr int64_t looks = 8, stretch = 8192;
    const int64_t n = rows.len();
    if (n < looks * stretch) return 0;
    const reads_few_items here_and_there(true);
    std::vector<uint64_t> seen(size_t(looks * stretch));
    for (int64_t i = 0; i < looks; ++i) rows.words(n / looks * i, stretch, &seen[size_t(i * stretch)]);
    std::ranges::sort(seen);
    // `again` counts the looks that met a word seen before. Among d equally frequent values about
    // all * all / 2 / d are expected, which is solved for d, with a margin for chance: 1000
    // repeats give about 1.96 million, and none at all give about 358 million, cut down to n.
    const double all = double(seen.size()), again = double(seen.end() - std::unique(seen.begin(), seen.end()));
    return int64_t(std::min(double(n), all * all / 2 / (again + 3 * std::sqrt(again + 1) + 3)));
}

// Tries the cheapest table first: a direct one for a narrow range, then a small hash table if a
// sample promises few different rows, and last one with room for all rows. Only the last two need
// `most`, beyond which a filling is given up.
tal_err_t row_table::build(const key_rows& rows, int64_t searches, uint32_t* slots_of_rows) {
    keys = &rows;
    slot_of = slots_of_rows;
    int64_t n = rows.len();
    words = rows.in_place();
    constexpr uint64_t most_slots = uint64_t{1} << 32; // whose numbers fit into `slot_of`
    // Half as many slots again as rows, rounded up to a power of two so that a mask finds the
    // place: 1000 rows get 2048 slots. About a third or more stay empty, which ends each search.
    uint64_t capacity = std::bit_ceil(uint64_t(std::max<int64_t>(n + n / 2, 16)));
    bool marks = false;
    int64_t low = 0, high = 0;
    if (rows.exact()) {
        if (!word_range(rows, &low, &high)) return TAL_ERR_CANCEL;
        // Taken without a sign, the difference is right even from INT64_MIN to INT64_MAX, where a
        // signed one would overflow.
        uint64_t range = uint64_t(high) - uint64_t(low);
        // With 1000 rows and a capacity of 2048, values from 5000 to 8000 have a range of 3000,
        // below 4096, and go direct with 3001 slots. Ends that no row has widened would wrap round
        // to a range of 1, so n is asked first.
        direct = n > 0 && range < std::min(capacity * 2, most_slots);
        // The bits pay off only when far more rows are looked up than entered, and while they stay
        // small: below 2^17 words, a range under 8388608 passes for a table of any size.
        marks = n > 0 && !direct && searches > 2 * n && range / 64 < std::max<uint64_t>(4 * capacity, 1 << 17);
        lowest = uint64_t(low);
        if (direct) return fill(n, range + 1);
    }
    // Rows are compared with others from anywhere in the table, so the words are made for all of
    // them beforehand. From here on a set `words` also means that words say everything.
    if (!words && rows.exact()) {
        made_words = buffer<uint64_t>(n);
        if (!made_words) return TAL_ERR_OOM;
        words = made_words.get();
        if (!parallel_range(
                n, [&](uint32_t, int64_t start, int64_t end) { rows.words(start, end - start, &made_words[start]); })) {
            return TAL_ERR_CANCEL;
        }
    }
    if (marks) {
        if (tal_err_t status = present.mark(low, high, n, [this](int64_t i) { return words[i]; })) return status;
    }
    // Where many rows are equal a smaller table does, more of which stays in the cache.
    constexpr uint64_t small = 1 << 16;
    if (!words && !rows.can_stay()) return TAL_ERR_OOM;
    if (capacity > 8 * small) {
        const double likely = different(n);
        // For 100000 likely values the table gets 262144 slots, and `most` becomes 196608, three
        // quarters of them.
        const uint64_t enough = likely < double(n) ? std::bit_ceil(std::max(uint64_t(2 * likely), small)) : capacity;
        if (enough < capacity) {
            most = int64_t(enough / 4 * 3);
            const tal_err_t status = fill(n, enough);
            // More rows differed than the sample let expect: this filling is dropped and all rows
            // are entered again below.
            if (status || taken <= most) return status;
        }
    }
    most = INT64_MAX;
    if (slot_of && capacity > most_slots) {
        capacity = most_slots;
        // Slot numbers have 32 bits here, so the table can't grow with the rows. An eighth stays
        // free, and if more rows differ than that allows, the build ends with TAL_ERR_LIMIT.
        most = int64_t(capacity / 8 * 7);
    }
    const tal_err_t status = fill(n, capacity);
    return status || taken <= most ? status : TAL_ERR_LIMIT;
}

tal_err_t row_table::fill(int64_t n, uint64_t capacity) {
    slots = {}; // of a table that was too small
    // an empty one more, for what lies outside of a direct table
    if (direct && n < int64_t(UINT32_MAX)) short_slots = buffer<uint32_t>::zeroed(int64_t(capacity) + 1);
    else slots = buffer<uint64_t>::zeroed(int64_t(capacity) + 1);
    if (!slots && !short_slots) return TAL_ERR_OOM;
    if (!words && !direct && !keys->can_stay()) return TAL_ERR_OOM;
    mask = int64_t(capacity) - 1;
    repeats = false;
    taken = 0;
    // A single thread enters the rows with plain reads and writes, and looks for an interrupt
    // after each 2^20 rows. Stopping early is no error here: `build` sees it by `taken` being
    // above `most`.
    if (n <= 2 * tal_task_items || tal_pool_threads() == 1) {
        constexpr int64_t between_looks = 1 << 20;
        for (int64_t at = 0; at < n; at += between_looks) {
            if (tal_interrupted()) return TAL_ERR_CANCEL;
            if (!insert<false>(at, std::min(between_looks, n - at))) break;
        }
        return keys->finished();
    }
    // What `insert` answers is not needed: once `taken` is above `most`, the other stretches stop
    // at their next block.
    bool done = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) { insert<true>(start, end - start); });
    return done ? keys->finished() : TAL_ERR_CANCEL;
}

// About how many rows differ, told by some from all over the column: those seen, and as many more as the ones that were
// seen once and twice let expect.
double row_table::different(int64_t n) const {
    constexpr int64_t looked_at = 8192;
    std::vector<uint64_t> some(looked_at);
    for (int64_t i = 0; i < looked_at; ++i) {
        const int64_t row = n / looked_at * i;
        if (words) some[size_t(i)] = words[row];
        else keys->words(row, 1, &some[size_t(i)]);
    }
    std::sort(some.begin(), some.end());
    double seen = 0, once = 0, twice = 0;
    for (auto at = some.begin(); at != some.end(); ++seen) {
        // The search ends after three items, so a run counts as 1, 2 or at least 3; the rest of a
        // longer run is skipped below.
        const auto next = std::upper_bound(at, std::min(at + 3, some.end()), *at);
        once += next - at == 1;
        twice += next - at == 2;
        at = next - at < 3 ? next : std::upper_bound(next, some.end(), *at);
    }
    // This is the Chao1 estimate. If all 8192 looks differ it gives about 33.6 million, so columns
    // with fewer rows keep the full capacity; if each value was seen 8 times it gives just the
    // 1024 seen.
    return seen + once * (once - 1) / (2 * (twice + 1));
}

// Brings the rows in these slots nearer that are likely to be compared.
void row_table::fetch_rows(const uint64_t* hashes, int64_t n) const {
    const int looks = words ? 1 : keys->looks();
    for (int look = 0; look < looks; ++look) {
        for (int64_t i = 0; i < n; ++i) {
            const uint64_t seen = __atomic_load_n(&slots[int64_t(hashes[i] & uint64_t(mask))], __ATOMIC_RELAXED);
            // An empty slot or other hash bits mean that no row will be compared there. Only the
            // first slot of a search is considered, as a wrong guess costs time but changes no
            // result.
            if (!seen || (seen ^ hashes[i]) >> 40) continue;
            const int64_t row = int64_t(seen & row_bits) - 1;
            if (words) __builtin_prefetch(&words[row]);
            else keys->fetch(row, look);
        }
    }
}

// Writes `mine` into a slot that held `seen`; false when another thread was faster.
template <bool Shared, class Slot>
static bool put(Slot& slot, Slot& seen, Slot mine) {
    if constexpr (Shared) {
        // The weak exchange may fail without cause, and on failure it loads the slot's present
        // content into `seen`. So callers loop and check their condition again.
        return __atomic_compare_exchange_n(&slot, &seen, mine, true, __ATOMIC_RELAXED, __ATOMIC_RELAXED);
    }
    slot = mine;
    return true;
}
template <bool Shared, class Slot>
static Slot load(const Slot& slot) {
    return Shared ? __atomic_load_n(&slot, __ATOMIC_RELAXED) : slot;
}

template <bool Shared, class Slot>
void row_table::insert_directly(Slot* table, int64_t begin, int64_t count) {
    uint64_t made[block];
    bool equal = false;
    const int64_t step = words ? count : block;
    for (int64_t at = begin; at < begin + count; at += step) {
        int64_t m = std::min(step, begin + count - at);
        const uint64_t* word = words_at(at, m, made);
        for (int64_t i = 0; i < m; ++i) {
            Slot& slot = table[word[i] - lowest];
            Slot mine = Slot(at + i + 1), seen = load<Shared>(slot);
            // The smaller row number wins. After a failed exchange `seen` is fresh, and the loop
            // ends as soon as an earlier row stands there.
            while ((seen == 0 || mine < seen) && !put<Shared>(slot, seen, mine)) {
            }
            // After a successful exchange `seen` still holds the old content, so it is 0 only for
            // the first row to reach the slot.
            equal |= seen != 0;
            if (slot_of) slot_of[at + i] = uint32_t(word[i] - lowest);
        }
    }
    if (equal) repeats = true;
}

template <bool Shared>
bool row_table::insert(int64_t begin, int64_t count) {
    if (short_slots) return insert_directly<Shared>(short_slots.get(), begin, count), true;
    uint64_t* table = slots.get();
    if (direct) return insert_directly<Shared>(table, begin, count), true;
    bool equal = false;
    uint64_t hashes[block], made[block];
    for (int64_t at = begin; at < begin + count; at += block) {
        if (taken.load(std::memory_order_relaxed) > most) return false; // a full table would never end
        int64_t m = std::min(block, begin + count - at);
        const uint64_t* word = words_at(at, m, made);
        for (int64_t i = 0; i < m; ++i) {
            hashes[i] = hash_of(word[i], words);
            __builtin_prefetch(&table[hashes[i] & uint64_t(mask)], 1);
        }
        fetch_rows(hashes, m);
        int64_t fresh = 0;
        for (int64_t i = 0; i < m; ++i) {
            // Row 6 with the top hash bits abcdef becomes abcdef0000000007 in hexadecimal. The 1
            // added keeps row 0 apart from an empty slot, and with equal tags the smaller word is
            // the earlier row.
            const uint64_t tag = hashes[i] >> 40 << 40, mine = tag | (uint64_t(at + i) + 1);
            uint64_t place = hashes[i] & uint64_t(mask);
            for (;; place = (place + 1) & uint64_t(mask)) {
                uint64_t& slot = table[place];
                uint64_t seen = load<Shared>(slot);
                bool settled = false;
                // If another thread takes the slot first, `seen` is no longer 0 and its row is
                // compared below like one found there.
                while (seen == 0 && !(settled = put<Shared>(slot, seen, mine))) {
                }
                if (settled) {
                    ++fresh;
                    break;
                }
                if ((seen ^ mine) >> 40) continue;
                const int64_t there = int64_t(seen & row_bits) - 1;
                if (words ? words[there] != word[i] : !keys->same(there, *keys, at + i)) continue;
                equal = true; // the earliest stays, whichever thread came first
                // Only the row number changes, for a row with the same key and tag, so searches
                // that pass or end here go on as before.
                while (mine < seen && !put<Shared>(slot, seen, mine)) {
                }
                break;
            }
            // Entries never move within a table, so this number stays valid, whichever equal row
            // the slot ends up naming.
            if (slot_of) slot_of[at + i] = uint32_t(place);
        }
        if (equal) repeats = true;
        // Counted by the block, so `taken` lags behind by what each thread has under way; the free
        // slots beyond `most` have to take that.
        if (taken.fetch_add(fresh, std::memory_order_relaxed) + fresh > most) return false;
    }
    return true;
}

// Answers slots, not rows, and -1 where an empty slot ends the search. Reads are plain, so the
// table must be filled before.
template <class Same>
void row_table::probe(const uint64_t* probes, int64_t start, int64_t n, Same&& same, int64_t* out) const {
    const uint64_t* table = slots.get();
    uint64_t hashes[block];
    for (int64_t at = 0; at < n; at += block) {
        int64_t m = std::min(block, n - at);
        for (int64_t i = 0; i < m; ++i) {
            hashes[i] = hash_of(probes[at + i], words);
            __builtin_prefetch(&table[hashes[i] & uint64_t(mask)]);
        }
        fetch_rows(hashes, m);
        for (int64_t i = 0; i < m; ++i) {
            int64_t answer = -1;
            for (uint64_t place = hashes[i] & uint64_t(mask); table[place]; place = (place + 1) & uint64_t(mask)) {
                if ((table[place] ^ hashes[i]) >> 40) continue;
                int64_t there = int64_t(table[place] & row_bits) - 1;
                if (words ? words[there] == probes[at + i] : same(there, start + at + i)) {
                    answer = int64_t(place);
                    break;
                }
            }
            out[at + i] = answer;
        }
    }
}

// Only what is there is looked up. Words say everything here.
void row_table::find_present(const uint64_t* probes, int64_t n, int64_t* out) const {
    uint8_t is_present[block];
    uint64_t word[block];
    int64_t slot[block];
    int32_t at[block];
    int64_t hits = 0;
    present.test(reinterpret_cast<const int64_t*>(probes), n, is_present);
    std::fill_n(out, n, -1);
    for (int64_t start = 0; start < n; start += 64) {
        // Each round takes the lowest set bit and clears it: flags for items 1 and 3 give 1, then
        // 3. `at` keeps the places for writing the answers back.
        for (uint64_t b = pack_flags(is_present + start, std::min<int64_t>(64, n - start)); b; b &= b - 1) {
            at[hits] = int32_t(start + std::countr_zero(b));
            word[hits] = probes[at[hits]];
            ++hits;
        }
    }
    probe(
        word, 0, hits, [](int64_t, int64_t) { return true; }, slot);
    // The bits were marked from the same words that were entered, so each hit has a slot and
    // `row_at` never gets -1.
    for (int64_t k = 0; k < hits; ++k) out[at[k]] = row_at(slot[k]);
}

void row_table::find(const key_rows& probes, int64_t start, int64_t n, int64_t* out) const {
    uint64_t made[block];
    const uint64_t* in_place = probes.in_place();
    for (int64_t at = 0; at < n; at += block) {
        int64_t m = std::min(block, n - at);
        if (!in_place) probes.words(start + at, m, made);
        if (direct) {
            const uint64_t* word = in_place ? in_place + start + at : made;
            // Hits and misses come in any order: without a branch for the processor to guess.
            const uint64_t first = lowest, none = uint64_t(mask) + 1;
            // With lowest 100 and 50 slots, 120 reads slot 20, while 99 wraps round to a huge
            // number and, like 150, is cut to slot 50. That is the extra one, which stays 0 and so
            // gives -1.
            const auto look_up = [&](const auto* table) {
                for (int64_t i = 0; i < m; ++i) out[at + i] = int64_t(table[std::min(word[i] - first, none)]) - 1;
            };
            if (short_slots) look_up(short_slots.get());
            else look_up(slots.get());
            continue;
        }
        if (present) {
            find_present(in_place ? in_place + start + at : made, m, out + at);
            continue;
        }
        probe(
            in_place ? in_place + start + at : made, start + at, m,
            [&](int64_t there, int64_t i) { return keys->same(there, probes, i); }, out + at);
        for (int64_t i = at; i < at + m; ++i) out[i] = out[i] < 0 ? -1 : row_at(out[i]);
    }
}
