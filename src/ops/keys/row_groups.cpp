// The first rows come out of the hash table as bits, one for each row that stands for its equals. Counted word by
// word they number the groups in row order without sorting.
#include "ops/keys/row_groups.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "ops/keys/deal_rows.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

// 0, 1, 2 ...
template <class Number>
bool count_up(Number* to, int64_t n) {
    // Each thread starts from its own `start`, so the pieces join into one sequence without
    // depending on each other. False means that the loop did not run to its end and the numbers
    // are incomplete.
    return parallel_range(
        n, [to](uint32_t, int64_t start, int64_t end) { std::iota(to + start, to + end, Number(start)); });
}

// Below this, find_first_rows does not look for the range of the words but goes straight to a
// table.
constexpr int64_t worth_a_look = 4096; // rows

// Serves one listing: `mark` or `list_seen` sets the bits, `count_bits` adds them up, and the
// private `list` turns them into row numbers. `count` goes on from its last value, so a second use
// of the same object would number wrongly.
class first_rows {
public:
    // Where all rows differ nothing is marked, and `bits` and `before` stay empty. That works
    // because the private `list` does not touch them when as many rows are found as there are.
    tal_err_t list(const row_table& table, int64_t rows, row_groups* out) {
        if (tal_err_t status = table.all_differ() ? TAL_OK : mark(table, rows)) return status;
        return list(table.all_differ() ? rows : count, rows, out);
    }

    // Of words that say everything and lie between `low` and `low + range`, without a table: each thread finds the first
    // rows of a chunk with a bit for every word that it has seen, and those that stand in an earlier chunk go again. Once a
    // chunk has seen all words that there can be, nothing in its other rows is new.
    tal_err_t list_seen(const key_rows& keys, uint64_t low, uint64_t range, row_groups* out) {
        constexpr int64_t apart = 16; // words, so that no thread writes into a line of another's
        // The bits of a chunk are rounded up to whole groups of 16 words: a range of 1000 gives 15
        // / 16 + 1 = 1 group, whose 1024 bits hold the words 0 to 1000. Chunks are multiples of 64
        // rows, so two threads never write the same word of `bits` and need no atomics. For 100000
        // rows and 8 threads that makes (12500 / 64 + 1) * 64 = 12544 rows a chunk, and 8 chunks.
        const int64_t n = keys.len(), seen_words = (int64_t(range / 64) / apart + 1) * apart,
                      some = std::clamp<int64_t>(n / seen_words, 1, tal_pool_threads()), // or the bits take more time
            chunk = (n / some / 64 + 1) * 64, chunks = (n + chunk - 1) / chunk;
        auto seen = buffer<uint64_t>::zeroed(chunks * seen_words);
        if (!seen || !open(n)) return TAL_ERR_OOM;
        // f(chunk, place in `bits`, words, how many) for up to 64 rows at a time, in blocks whose bits it `wants`.
        const auto each_chunk = [&](int64_t from, auto&& wants, auto&& f) {
            return parallel_each(chunks - from, [&](uint32_t, int64_t k) {
                const int64_t c = k + from, end = std::min(n, (c + 1) * chunk);
                const uint64_t* in_place = keys.in_place();
                uint64_t made[block], met = 0;
                // `met` counts the marks left in the chunk so far. There are `range` + 1 possible
                // words, so once that many are marked no later row of the chunk can be marked too,
                // and the rest is skipped in both passes.
                for (int64_t at = c * chunk; at < end && met <= range; at += block) {
                    // Leaving here ends only this chunk, with its bits incomplete. The check of
                    // tal_interrupted after the passes turns that into TAL_ERR_CANCEL.
                    if ((at - c * chunk) % (1 << 20) == 0 && tal_interrupted()) return;
                    const int64_t some = std::min(block, end - at);
                    // A view of `bits` itself, not a copy: `f` changes what is counted below.
                    // Blocks start at multiples of 64 rows, so the view starts at a whole word.
                    const std::span marks(&bits[at / 64], size_t(some + 63) / 64);
                    // Asked before the words are made, so that the second pass spends nothing on
                    // blocks without marks.
                    if (!wants(marks)) continue;
                    if (!in_place) keys.words(at, some, made);
                    const uint64_t* word = in_place ? in_place + at : made;
                    for (int64_t i = 0; i < some; i += 64)
                        f(c, (at + i) / 64, word + i, std::min<int64_t>(64, some - i));
                    for (const uint64_t first : marks) met += uint64_t(std::popcount(first));
                }
            });
        };
        // `soon_seen` is a type, so each version of the loop is compiled with its choice fixed:
        // one writes only for new words, the other writes for each row and needs no branch.
        const auto mark_new = [&](auto soon_seen) {
            const auto all = [](std::span<const uint64_t>) { return true; };
            return each_chunk(0, all, [&](int64_t c, int64_t to, const uint64_t* word, int64_t some) {
                uint64_t *mine = &seen[c * seen_words], first = 0;
                for (int64_t i = 0; i < some; ++i) {
                    // With `low` 100 the word 170 is 70 places on: word 1 of the chunk's bits,
                    // place 6. Subtracting unsigned also works where `low` stands for a negative
                    // number.
                    uint64_t &here = mine[(word[i] - low) / 64], place = (word[i] - low) % 64;
                    // Read before the bit is set below, so of equal words among these 64 rows only
                    // the first counts as new.
                    const uint64_t is_new = ~here >> place & 1;
                    first |= is_new << i;
                    if (!soon_seen || is_new) here |= uint64_t{1} << place;
                }
                bits[to] = first;
            });
        };
        // Few words are all seen soon, and then a write would only make the next row wait.
        bool done = range < 4096 ? mark_new(std::true_type()) : mark_new(std::false_type());
        // Afterwards the bits of chunk c hold what was seen in chunks 0 to c. The threads share
        // out the places, not the chunks, because each chunk needs the one before it finished. The
        // last chunk is left out, since none comes after it to ask; with one chunk there is
        // nothing to do.
        done = done && parallel_range(chunks > 1 ? seen_words : 0, [&](uint32_t, int64_t start, int64_t end) {
                   for (int64_t c = 1; c < chunks - 1; ++c) {
                       for (int64_t i = start; i < end; ++i) seen[c * seen_words + i] |= seen[(c - 1) * seen_words + i];
                   }
               });
        const auto marked = [](std::span<const uint64_t> marks) { return std::ranges::any_of(marks, std::identity()); };
        // Chunk 0 keeps all its marks, as no rows come before it. The others lose those whose word
        // was seen in an earlier chunk.
        done = done && each_chunk(1, marked, [&](int64_t c, int64_t to, const uint64_t* word, int64_t) {
                   const uint64_t* before_it = &seen[(c - 1) * seen_words];
                   uint64_t first = bits[to];
                   for (uint64_t left = first; left; left &= left - 1) {
                       const int i = std::countr_zero(left);
                       // The bit at i is known to be set, so the exclusive or clears it where the
                       // word was seen before and leaves it otherwise.
                       first ^= (before_it[(word[i] - low) / 64] >> (word[i] - low) % 64 & 1) << i;
                   }
                   bits[to] = first;
               });
        // Both are asked: the passes may report success although a chunk was left early.
        if (!done || tal_interrupted()) return TAL_ERR_CANCEL;
        count_bits();
        return list(count, n, out);
    }

private:
    // Rows; a multiple of 64, so that each block begins with a word of `bits`.
    static constexpr int64_t block = 512;

    // Needs `count_bits` to have run, unless `found` equals `rows`: then the first rows are simply
    // 0, 1, 2 and so on.
    tal_err_t list(int64_t found, int64_t rows, row_groups* out) const {
        out->count = found;
        out->first = buffer<int64_t>(found);
        if (!out->first) return TAL_ERR_OOM;
        if (found == rows) return count_up(out->first.get(), rows) ? TAL_OK : TAL_ERR_CANCEL;
        bool done = parallel_range(words, [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) {
                // Each word of bits has its own stretch of `first`, so threads need not wait for
                // each other. With rows 0 and 3 marked in word 0 and row 65 in word 1, `before` is
                // 0, 2 and `first` becomes 0, 3, 65.
                int64_t* next = &out->first[before[i]];
                for (uint64_t word = bits[i]; word; word &= word - 1) *next++ = i * 64 + std::countr_zero(word);
            }
        });
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

    // One word more than needed where `rows` is a multiple of 64; this way there is at least one
    // even for no rows.
    bool open(int64_t rows) {
        words = rows / 64 + 1;
        bits = buffer<uint64_t>::zeroed(words);
        before = buffer<int64_t>(words + 1);
        return bits && before;
    }

    // A running sum, so it goes through the words in order on one thread, after all marks are
    // final.
    void count_bits() {
        for (int64_t i = 0; i < words; ++i) {
            before[i] = count;
            count += std::popcount(bits[i]);
        }
    }

    tal_err_t mark(const row_table& table, int64_t rows) {
        if (!open(rows)) return TAL_ERR_OOM;
        bool done = parallel_range(table.slot_count(), [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t slot = start; slot < end; ++slot) {
                int64_t row = table.row_at(slot);
                // Slots do not follow the order of rows, so two threads may set bits in the same
                // word at once, hence the atomic. Slots with a negative row stand for no group.
                if (row >= 0) __atomic_fetch_or(&bits[row / 64], uint64_t{1} << (row % 64), __ATOMIC_RELAXED);
            }
        });
        if (done) count_bits();
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

    int64_t count = 0, words = 0;
    buffer<uint64_t> bits;
    buffer<int64_t> before; // first rows in the words before
};

} // namespace

// Of words that say everything and lie between `low` and `low + range`: a bit for every word, of each thread's own as long
// as they are few.
static tal_err_t count_seen(const key_rows& keys, uint64_t low, uint64_t range, int64_t* count) {
    constexpr int64_t block = 512, most_words = 1 << 20;
    const int64_t places = int64_t(range / 64 + 1), threads = tal_pool_threads();
    // More than 2^20 words, 8 MiB, are not repeated for each thread; all then write to `seen[0]`
    // atomically.
    const bool shared = threads > 1 && places > most_words;
    std::vector<buffer<uint64_t>> seen(size_t(shared ? 1 : threads));
    if (!(seen[0] = buffer<uint64_t>::zeroed(places))) return TAL_ERR_OOM;
    const bool ran = parallel_range(keys.len(), [&](uint32_t worker, int64_t start, int64_t end) {
        buffer<uint64_t>& own = seen[shared ? 0 : worker];
        // The others are made when a worker first gets rows, so idle workers cost no memory.
        if (!own && !(own = buffer<uint64_t>::zeroed(places))) throw std::bad_alloc();
        uint64_t* const mine = own.get();
        const uint64_t* const in_place = keys.in_place();
        uint64_t made[block];
        for (int64_t at = start; at < end; at += block) {
            const int64_t some = std::min(block, end - at);
            if (!in_place) keys.words(at, some, made);
            for (const uint64_t word : std::span(in_place ? in_place + at : made, size_t(some))) {
                uint64_t &here = mine[(word - low) / 64], bit = uint64_t{1} << (word - low) % 64;
                // Where the bits are shared, a plain read comes first: a bit that is set already
                // needs no write, which would take the cache line from other threads.
                if (!shared) here |= bit;
                else if (!(__atomic_load_n(&here, __ATOMIC_RELAXED) & bit))
                    __atomic_fetch_or(&here, bit, __ATOMIC_RELAXED);
            }
        }
    });
    if (!ran) return TAL_ERR_CANCEL;
    *count = 0;
    for (int64_t i = 0; i < places; ++i) {
        uint64_t any = 0;
        // A word seen by several threads counts once, as their bits are joined before counting.
        // Workers that got no rows have no buffer.
        for (const buffer<uint64_t>& mine : seen) any |= mine ? mine[i] : 0;
        *count += std::popcount(any);
    }
    return TAL_OK;
}

// `all_differ` is written only to say true, so the caller has to set it to false before. It may
// stay false although all rows differ, where the bits were used instead of a table; `first` is
// filled in then.
tal_err_t find_first_rows(const key_rows& keys, row_groups* out, bool* all_differ) {
    const int64_t n = keys.len();
    if (n >= worth_a_look && keys.exact()) {
        int64_t low, high;
        if (!word_range(keys, &low, &high)) return TAL_ERR_CANCEL;
        // The bits take no more memory than a table would, and half of the threads have some of their own.
        const uint64_t range = uint64_t(high) - uint64_t(low);
        // With 8 threads, 1000000 rows and a range of 10000000, 156250 words are fewer than
        // 1000000 / 4 = 250000, so bits are used; ten times that range goes to the table. Ranges
        // below `cached_bits` are held against the full number of rows.
        if (range / 64 < uint64_t(n) / (range < cached_bits ? 1 : (tal_pool_threads() + 1) / 2))
            return first_rows().list_seen(keys, uint64_t(low), range, out);
    }
    row_table table;
    if (const tal_err_t status = table.build(keys)) return status;
    if (!all_differ || !table.all_differ()) return first_rows().list(table, n, out);
    *all_differ = true;
    out->count = n;
    return TAL_OK;
}

// TAL_ERR_LIMIT here means that another way must be taken, and leaves `count` as it was.
tal_err_t count_close_groups(const key_rows& keys, int64_t* count) {
    if (!keys.exact()) return TAL_ERR_LIMIT;
    int64_t low, high;
    if (!word_range(keys, &low, &high)) return TAL_ERR_CANCEL;
    const uint64_t range = uint64_t(high) - uint64_t(low);
    // For 10000 rows the limit is min(640000, 4194304) = 640000, and for 1000000 rows it is
    // 16000000, 16 for each.
    if (range >= close_words(keys.len())) return TAL_ERR_LIMIT;
    return count_seen(keys, uint64_t(low), range, count);
}

tal_err_t count_groups(const key_rows& keys, int64_t* count) {
    const int64_t n = keys.len();
    // Few rows always end up in the table of find_first_rows, whatever their words are.
    if (n < worth_a_look) {
        row_groups groups;
        const tal_err_t status = find_first_rows(keys, &groups);
        *count = groups.count;
        return status;
    }
    // Passes on success as well as real failures; only TAL_ERR_LIMIT goes on to the table.
    if (const tal_err_t status = count_close_groups(keys, count); status != TAL_ERR_LIMIT) return status;
    row_table table;
    const tal_err_t status = table.build(keys);
    *count = table.count();
    return status;
}

tal_err_t group_rows(const key_rows& keys, row_groups* out) {
    row_table table;
    return group_rows(keys, &table, 0, out);
}

namespace {

// How often each number below `places` occurs. `numbers(start, end)` gives those of some rows.
template <class Count, class F>
bool count_numbers(int64_t n, int64_t places, F&& numbers, Count* count) {
    constexpr int64_t block = 1024;
    // With 8 threads and 10000000 rows, up to 1250000 places are counted by each thread aside;
    // beyond that, all add to `count` atomically.
    const int64_t few = std::max<int64_t>(1 << 17, n / tal_pool_threads());
    const bool alone = tal_pool_threads() == 1;
    // Few are counted by each thread aside, so that they do not wait for each other at the frequent ones.
    std::vector<buffer<Count>> own(!alone && places <= few ? tal_pool_threads() : 0);
    bool done = parallel_range(n, [&](uint32_t worker, int64_t start, int64_t end) {
        Count* mine = alone ? count : nullptr;
        if (!own.empty()) {
            if (!own[worker]) own[worker] = buffer<Count>::zeroed(places);
            // If there was no memory for the thread's own counts, `mine` is null and its rows are
            // added to `count` atomically instead. The sum below adds to `count` rather than
            // replacing it, so both kinds come together; `count` must start at zero.
            mine = own[worker].get();
        }
        for (int64_t at = start; at < end; at += block) {
            const int64_t stop = std::min(end, at + block);
            const uint32_t* number = numbers(at, stop);
            for (int64_t i = 0; i < stop - at; ++i) {
                if (mine) ++mine[number[i]];
                else __atomic_fetch_add(&count[number[i]], 1, __ATOMIC_RELAXED);
            }
        }
    });
    // Shared out by number, so each entry of `count` is written by one thread.
    return done && parallel_range(own.empty() ? 0 : places, [&](uint32_t, int64_t start, int64_t end) {
               for (const buffer<Count>& mine : own) {
                   for (int64_t k = start; mine && k < end; ++k) count[k] += mine[k];
               }
           });
}

// Rows know their slots at first; a second look, once all groups are known, gives them their numbers.
class row_numbering {
public:
    // The build writes the slot of each row into `group`. Until `number` has run, `group` holds
    // slots and not numbers of groups.
    tal_err_t open(const key_rows& keys, row_table* rows, int64_t searches, row_groups* groups) {
        table = rows, out = groups, n = keys.len();
        out->group = tal_vec_of_len(TAL_I32, n);
        if (out->group.failed()) return TAL_ERR_OOM;
        tal_err_t status = table->build(keys, searches, out->numbers());
        if (!status) status = first_rows().list(*table, n, out);
        return !status && out->count > int64_t(UINT32_MAX) ? TAL_ERR_LIMIT : status;
    }

    // Replaces slots by numbers in place, so it may run only once after `open`. Rows in slots 5,
    // 2, 5 have the first rows 0 and 1; slot 5 gets 0 and slot 2 gets 1, so `group` becomes 0, 1,
    // 0, or 1, 0, 1 with the ranks 1, 0.
    tal_err_t number(const uint32_t* rank = nullptr) { // with another order of the groups
        uint32_t* group = out->numbers();
        buffer<uint32_t> of_slot(table->slot_count());
        if (!of_slot) return TAL_ERR_OOM;
        // The slots of the first rows must all be read before the second loop overwrites them.
        // Other slots stay unset in `of_slot`, but no row refers to them.
        const bool done = each_group([&](int64_t g, uint32_t slot) { of_slot[slot] = rank ? rank[g] : uint32_t(g); }) &&
                          parallel_range(n, [group, number = of_slot.get()](uint32_t, int64_t start, int64_t end) {
                              for (int64_t i = start; i < end; ++i) group[i] = number[group[i]];
                          });
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

    // Only counts them: that needs no numbers. There are fewer than 2^32 rows.
    tal_err_t count(const uint32_t* rank) {
        auto rows = buffer<uint32_t>::zeroed(table->slot_count());
        if (!rows) return TAL_ERR_OOM;
        const uint32_t* slots = out->numbers();
        // Rows are counted by slot, then each count goes to one place after the group's rank, so
        // that the caller's running sum makes beginnings of them. `start` must be there already,
        // zeroed.
        const bool done =
            count_numbers(
                n, table->slot_count(), [=](int64_t start, int64_t) { return slots + start; }, rows.get()) &&
            each_group([&](int64_t g, uint32_t slot) { out->start[rank[g] + int64_t{1}] = rows[slot]; });
        // It still holds slots, which would be wrong as numbers of groups, so it is dropped.
        out->group = ref();
        return done ? TAL_OK : TAL_ERR_CANCEL;
    }

private:
    template <class F>
    bool each_group(F&& f) const { // with the slot of its rows
        return parallel_range(out->count, [&, slots = out->numbers()](uint32_t, int64_t start, int64_t end) {
            for (int64_t g = start; g < end; ++g) f(g, slots[out->first[g]]);
        });
    }

    // Neither is owned: both must outlive this object.
    row_table* table = nullptr;
    row_groups* out = nullptr;
    int64_t n = 0;
};

} // namespace

tal_err_t group_rows(const key_rows& keys, row_table* table, int64_t searches, row_groups* out) {
    row_numbering rows;
    const tal_err_t status = rows.open(keys, table, searches, out);
    // Where all rows differ, each row is its own group and its number is the row's, so the slots
    // are simply overwritten with 0, 1, 2 and so on.
    if (status || !table->all_differ()) return status ? status : rows.number();
    return count_up(out->numbers(), keys.len()) ? TAL_OK : TAL_ERR_CANCEL;
}

failure group_rows_in_order(const key_rows& keys, const group_ranks& rank, bool only_count, row_groups* out) {
    row_table table;
    row_numbering rows;
    if (tal_err_t status = rows.open(keys, &table, 0, out)) return status;
    buffer<uint32_t> ranks(out->count);
    if (!ranks) return TAL_ERR_OOM;
    // While `rank` runs, `count` and `first` are final but `group` still holds slots, so it must
    // not read that.
    if (failure problem = rank(*out, ranks.get())) return problem;
    // Counts are kept in 32 bits, so for more rows `group` is filled in even when only counts were
    // wanted, and `start` stays empty.
    if (!only_count || keys.len() > int64_t(UINT32_MAX)) return rows.number(ranks.get());
    out->start = buffer<int64_t>::zeroed(out->count + 1);
    if (!out->start) return TAL_ERR_OOM;
    if (tal_err_t status = rows.count(ranks.get())) return status;
    // Turns sizes into beginnings: groups of 2 and 3 rows stand as 0, 2, 3 and become 0, 2, 5, the
    // last being the number of rows counted.
    for (int64_t g = 0; g < out->count; ++g) out->start[g + 1] += out->start[g];
    return {};
}

tal_err_t find_starts(row_groups* groups) {
    if (groups->start) return TAL_OK;
    groups->start = buffer<int64_t>::zeroed(groups->count + 1);
    if (!groups->start) return TAL_ERR_OOM;
    const uint32_t* group = groups->numbers();
    const auto numbers = [=](int64_t start, int64_t) { return group + start; };
    // Counting starts at the second entry, so the size of group g lands in `start[g + 1]` and the
    // first entry stays 0 for the sum that follows.
    if (!count_numbers(groups->group->len, groups->count, numbers, &groups->start[1])) return TAL_ERR_CANCEL;
    for (int64_t g = 0; g < groups->count; ++g) groups->start[g + 1] += groups->start[g];
    return TAL_OK;
}

// Needs `group` with final numbers. An error from `find_starts` is returned before one of memory,
// and the rows are dealt out only when both steps went well.
tal_err_t collect_rows(row_groups* groups) {
    const tal_err_t status = find_starts(groups);
    groups->rows = buffer<int64_t>(groups->group->len);
    if (status || !groups->rows) return status ? status : TAL_ERR_OOM;
    return deal_rows(row_number(), *groups, groups->rows.get());
}
