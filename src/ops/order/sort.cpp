// How rows are sorted: as many leading bits of the keys as fit beside a row number in one word are
// sorted by their bits. That settles nearly all of the order. Rows that still agree form a run, and
// each run is sorted the same way by the bits that follow. So a sort reads no more of the keys than
// it takes to tell the rows apart, whatever their number and types.
#include "ops/order/sort.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <numeric>
#include <vector>

#include "mem/extremes.h"
#include "mem/pages.h"
#include "ops/order/radix.h"
#include "ops/rows/stretches.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t small_run = 24;
constexpr int64_t parallel_min = 1 << 16;

struct place { // in the sequence of words that all keys together have
    int key, depth;
};

// Row numbers in ascending order that are given, or 0 ... n - 1 that are still to be written.
enum class row_list : bool { given, whole_table };
enum class threads : bool { this_one, all };

// f(start, end) over 0 ... n - 1.
template <class F>
bool in_parts(threads by, int64_t n, F&& f) {
    if (by == threads::all) return parallel_range(n, [&](uint32_t, int64_t start, int64_t end) { f(start, end); });
    f(0, n);
    return true;
}

// How far rows are told apart once they are sorted by what fits into a word.
struct sorted_words {
    const uint64_t* words; // in sorted order; rows agree so far when these bits do
    uint64_t mask;
    place next;         // where the rest begins
    bool whole = false; // they are the keys' own words at `next`, which say whether it goes on

    bool agree(int64_t i, int64_t j) const { return !((words[i] ^ words[j]) & mask); }
};

class row_sorter {
public:
    row_sorter(const sort_key* keys, int count) : keys(keys), count(count) {}

    // Sorts rows that agree on everything before `from`.
    tal_err_t sort(int64_t* rows, int64_t n, place from, row_list list, threads by) const;

private:
    friend class word_sort;
    place after(place at, uint64_t word) const {
        return keys[at.key].goes_on(word, at.depth) ? place{at.key, at.depth + 1} : place{at.key + 1, 0};
    }
    place rest_of(const sorted_words& sorted, int64_t i) const {
        return sorted.whole ? after(sorted.next, sorted.words[i]) : sorted.next;
    }
    bool keys_stay() const {
        return has_room_to_stay([this] {
            int64_t bytes = 0;
            for (int i = 0; i < count; ++i) bytes += bytes_to_fill(keys[i].items());
            return bytes;
        });
    }
    void sort_small(int64_t* rows, int64_t n, place from) const;
    void sort_by_comparing(int64_t* rows, int64_t n, place from) const;
    tal_err_t sort_in_pieces(int64_t* rows, int64_t n, place from, threads by) const;
    tal_err_t sort_runs(int64_t* rows, int64_t n, const sorted_words& sorted, threads by) const;

    const sort_key* keys;
    int count;
};

struct word_range {
    std::atomic<uint64_t> low = ~uint64_t{0}, high = 0;
    std::atomic<uint64_t> varying = 0;              // bits that differ from the first row's
    std::atomic<bool> falls = false, rises = false; // from one row to the next; equal words count as rising
    std::atomic<bool> goes_on = false;              // some row's key has a further word

    void look_at(const uint64_t* word, int64_t n, uint64_t first) {
        uint64_t least = word[0], most = word[0], vary = word[0] ^ first, down = 0, up = 0;
        for (int64_t i = 1; i < n; ++i) {
            least = std::min(least, word[i]);
            most = std::max(most, word[i]);
            vary |= word[i] ^ first;
            down |= word[i] < word[i - 1];
            up |= word[i] >= word[i - 1];
        }
        keep_least(low, least);
        keep_greatest(high, most);
        varying |= vary;
        if (down) falls = true;
        if (up) rises = true;
    }
};

// Bits that all words share can be left out without changing the order: digits then take four bits, not
// eight. One instruction does it where the processor has it.
#ifdef __x86_64__
__attribute__((target("bmi2"))) void keep_bits(uint64_t* word, int64_t n, uint64_t bits) {
    for (int64_t i = 0; i < n; ++i) word[i] = __builtin_ia32_pext_di(word[i], bits);
}
const bool can_keep_bits = __builtin_cpu_supports("bmi2");
#else
void keep_bits(uint64_t*, int64_t, uint64_t) {}
constexpr bool can_keep_bits = false;
#endif

// Texts use few of the values that a byte may have. Byte by byte, what lies below the least that occurs
// is taken away; the 0 behind the end of a text stays 0. `flip` undoes a descending key's complement.
using bytes = uint8_t __attribute__((vector_size(8)));

bool lower_bytes(uint64_t* word, int64_t n, uint64_t flip, threads by) {
    std::mutex guard;
    bytes floor = ~bytes{}; // one less than the least; 255 where there is nothing but 0
    bool done = in_parts(by, n, [&](int64_t a, int64_t b) {
        bytes least = ~bytes{};
        for (int64_t i = a; i < b; ++i) {
            bytes x = std::bit_cast<bytes>(word[i] ^ flip) - 1;
            least = x < least ? x : least;
        }
        std::lock_guard lock(guard);
        floor = least < floor ? least : floor;
    });
    return done && in_parts(by, n, [&](int64_t a, int64_t b) {
               for (int64_t i = a; i < b; ++i) {
                   bytes x = std::bit_cast<bytes>(word[i] ^ flip);
                   word[i] = std::bit_cast<uint64_t>(x > floor ? x - floor : bytes{}) ^ flip;
               }
           });
}

void row_sorter::sort_small(int64_t* rows, int64_t n, place from) const {
    while (n > 1 && from.key < count) {
        uint64_t word[small_run];
        keys[from.key].words(rows, n, from.depth, word);
        for (int64_t i = 1; i < n; ++i) {
            uint64_t w = word[i];
            int64_t row = rows[i], to = i;
            for (; to > 0 && word[to - 1] > w; --to) word[to] = word[to - 1], rows[to] = rows[to - 1];
            word[to] = w;
            rows[to] = row;
        }
        // All but the last run of equal words are sorted by a call, the last by the loop.
        int64_t start = 0;
        for (int64_t i = 1; i < n; ++i) {
            if (word[i] == word[start]) continue;
            if (i - start > 1) sort_small(rows + start, i - start, after(from, word[start]));
            start = i;
        }
        from = after(from, word[start]);
        rows += start;
        n -= start;
    }
}

// Packs as many leading bits of the rows' keys as fit beside a row number into one word each, one field after
// the other, and sorts those words.
class word_sort {
public:
    word_sort(const row_sorter& sorter, int64_t* rows, int64_t n, place from, row_list list, threads by)
        : sorter(sorter), rows(rows), n(n), from(from), to_number(list == row_list::whole_table), by(by),
          room(64 - std::bit_width(uint64_t(n - 1))) {}

    tal_err_t run() {
        if (!take_memory()) {
            if (!sorter.keys_stay()) return TAL_ERR_OOM;
            number_rows();
            return sorter.sort_in_pieces(rows, n, from, by);
        }
        while (!full && from.key < sorter.count) {
            word_range range;
            if (!read_field(range)) return TAL_ERR_CANCEL;
            const place next = range.goes_on ? place{from.key, from.depth + 1} : place{from.key + 1, 0};
            if (range.varying != 0) {
                if (!used && is_in_order(range)) return keep_order(range);
                if (!pack_field(range)) return TAL_ERR_CANCEL;
                if (cut) break;
            }
            from = next;
        }
        if (!used) { // all rows are equal
            number_rows();
            return TAL_OK;
        }
        if (!sort_words() || !write_rows()) return TAL_ERR_CANCEL;
        if (from.key >= sorter.count) return TAL_OK;
        if (!sorter.keys_stay()) return TAL_ERR_OOM;
        more = {};
        return sorter.sort_runs(rows, n, {pack.get(), ~uint64_t{0} << (64 - used), from}, by);
    }

private:
    // The row numbers' own array does as working memory until there are any.
    bool take_memory() {
        pack = buffer<uint64_t>(n);
        if (!to_number) more = buffer<uint64_t>(n);
        spare = to_number ? reinterpret_cast<uint64_t*>(rows) : more.get();
        return pack && spare;
    }

    void number_rows() {
        if (to_number) in_parts(by, n, [&](int64_t a, int64_t b) { std::iota(rows + a, rows + b, a); });
    }

    // The words of the next field, into `pack` when it is the first one. Those of a text bring the following ones.
    bool read_field(word_range& range) {
        const sort_key& key = sorter.keys[from.key];
        uint64_t *word = field(), *following = !used && key.is_text() ? spare : nullptr, first;
        const int64_t first_row = to_number ? 0 : rows[0];
        key.words(&first_row, 1, from.depth, &first);
        bool done = in_parts(by, n, [&](int64_t a, int64_t b) {
            if (used && at_hand) {
            } else if (to_number) key.words(a, b - a, from.depth, word + a, following ? following + a : nullptr);
            else key.words(rows + a, b - a, from.depth, word + a, following ? following + a : nullptr);
            range.look_at(word + a, b - a, first);
            for (int64_t i = a; i < b && !key.one_word() && !range.goes_on; ++i) {
                if (key.goes_on(word[i], from.depth)) range.goes_on = true;
            }
        });
        at_hand = following && range.goes_on;
        return done;
    }
    uint64_t* field() { return used ? spare : pack.get(); }

    // Whether the first field has the rows in order already, or strictly reversed.
    bool is_in_order(word_range& range) {
        for (int64_t i = tal_task_items; by == threads::all && i < n; i += tal_task_items) { // the seams of the tasks
            (pack[i] < pack[i - 1] ? range.falls : range.rises) = true;
        }
        return !range.falls || !range.rises;
    }
    tal_err_t keep_order(const word_range& range) {
        number_rows();
        if (!range.rises) {
            std::reverse(rows, rows + n);
            std::reverse(pack.get(), pack.get() + n);
        }
        return sorter.sort_runs(rows, n, {pack.get(), ~uint64_t{0}, from, true}, by);
    }

    // Adds the field without the bits that tell no rows apart.
    bool pack_field(word_range& range) {
        uint64_t* word = field();
        if (const sort_key& key = sorter.keys[from.key]; key.is_text()) {
            if (!lower_bytes(word, n, key.complement(), by)) return false;
            range.low = ~uint64_t{0}, range.high = range.varying = 0;
            if (!in_parts(by, n, [&](int64_t a, int64_t b) { range.look_at(word + a, b - a, word[0]); })) return false;
        }
        uint64_t low = range.low;
        int bits = std::bit_width(range.high - low);
        const bool sparse = can_keep_bits && std::popcount(uint64_t(range.varying)) < bits;
        if (sparse) low = 0, bits = std::popcount(uint64_t(range.varying));
        const int lost = std::max(0, bits - (room - used)), shift = 64 - used - (bits - lost);
        const bool first = !used;
        bool done = in_parts(by, n, [=, kept = uint64_t(range.varying), packed = pack.get()](int64_t a, int64_t b) {
            if (sparse) keep_bits(word + a, b - a, kept);
            if (first) {
                for (int64_t i = a; i < b; ++i) packed[i] = (packed[i] - low) >> lost << shift | uint64_t(i);
            } else {
                for (int64_t i = a; i < b; ++i) packed[i] |= (word[i] - low) >> lost << shift;
            }
        });
        used += bits - lost;
        cut = lost > 0;
        full = used >= room;
        return done;
    }

    bool sort_words() {
        if (by == threads::all) return radix_sort(pack.get(), spare, n, 64 - used, 64);
        radix_sort_here(pack.get(), spare, n, 64 - used, 64);
        return true;
    }

    bool write_rows() {
        const uint64_t row_mask = ~uint64_t{0} >> room;
        const uint64_t* packed = pack.get();
        int64_t *row = rows, *moved = reinterpret_cast<int64_t*>(spare);
        if (to_number)
            return in_parts(by, n, [=](int64_t a, int64_t b) {
                for (int64_t i = a; i < b; ++i) row[i] = int64_t(packed[i] & row_mask);
            });
        bool done = in_parts(by, n, [=](int64_t a, int64_t b) {
            for (int64_t i = a; i < b; ++i) moved[i] = row[packed[i] & row_mask];
        });
        return done &&
               in_parts(by, n, [=](int64_t a, int64_t b) { memcpy(row + a, moved + a, (b - a) * sizeof *row); });
    }

    const row_sorter& sorter;
    int64_t* rows;
    const int64_t n;
    place from; // the next field
    const bool to_number;
    const threads by;
    const int room;    // bits for the keys
    int used = 0;      // of them, from the top
    bool cut = false;  // the last field lost its lowest bits
    bool full = false; // no room is left
    buffer<uint64_t> pack, more;
    uint64_t* spare = nullptr;
    bool at_hand = false; // `spare` has the next field's words already
};

tal_err_t row_sorter::sort(int64_t* rows, int64_t n, place from, row_list list, threads by) const {
    if (n > small_run) return word_sort(*this, rows, n, from, list, n < parallel_min ? threads::this_one : by).run();
    if (list == row_list::whole_table) std::iota(rows, rows + n, 0);
    sort_small(rows, n, from);
    return TAL_OK;
}

// Runs of rows that agree so far are sorted by what follows. Each belongs to the task in which it
// starts; long ones are left to all threads together.
tal_err_t row_sorter::sort_runs(int64_t* rows, int64_t n, const sorted_words& sorted, threads by) const {
    struct run {
        int64_t start, n;
    };
    std::vector<run> long_runs;
    std::mutex guard;
    std::atomic<tal_err_t> status = TAL_OK;
    bool done = in_parts(by, n, [&](int64_t a, int64_t b) {
        int64_t i = a;
        while (i > 0 && i < b && sorted.agree(i, i - 1)) ++i;
        for (int64_t end; i < b; i = end) {
            for (end = i + 1; end < n && sorted.agree(end, i);) ++end;
            if (end - i == 1) continue;
            place next = rest_of(sorted, i);
            if (next.key >= count) continue;
            if (by == threads::all && end - i >= parallel_min) {
                std::lock_guard lock(guard);
                long_runs.push_back({i, end - i});
                continue;
            }
            tal_err_t mine = TAL_ERR_CANCEL;
            if (!tal_interrupted()) mine = sort(rows + i, end - i, next, row_list::given, threads::this_one);
            if (mine) {
                status = mine;
                return;
            }
        }
    });
    if (!done) return TAL_ERR_CANCEL;
    for (const run& r : long_runs) {
        if (!status) status = sort(rows + r.start, r.n, rest_of(sorted, r.start), row_list::given, threads::all);
    }
    return status;
}

// With working memory for a part of the rows only: they are dealt out where they lie, by the highest bits that tell
// them apart, and each piece is sorted by itself.
tal_err_t row_sorter::sort_in_pieces(int64_t* rows, int64_t n, place from, threads by) const {
    constexpr int64_t few = 1 << 12, at_once = 256;
    constexpr int piece_bits = 8, pieces = 1 << piece_bits;
    if (n <= few) return sort_by_comparing(rows, n, from), TAL_OK;
    const auto word_of = [&](int64_t row) {
        uint64_t word;
        keys[from.key].words(&row, 1, from.depth, &word);
        return word;
    };
    uint64_t low = 0, high = 0;
    for (;;) { // past the words in which all rows agree
        if (from.key >= count) return TAL_OK;
        const uint64_t first = word_of(rows[0]);
        word_range range;
        const bool done = in_parts(by, n, [&](int64_t a, int64_t b) {
            uint64_t word[at_once];
            for (int64_t i = a; i < b && !tal_interrupted(); i += at_once) {
                const int64_t some = std::min(at_once, b - i);
                keys[from.key].words(rows + i, some, from.depth, word);
                range.look_at(word, some, first);
            }
        });
        if (!done || tal_interrupted()) return TAL_ERR_CANCEL;
        low = range.low, high = range.high;
        if (low != high) break;
        from = after(from, first);
    }

    const int shift = std::max(0, int(std::bit_width(high - low)) - piece_bits);
    const auto piece_of = [&](int64_t row) { return size_t((word_of(row) - low) >> shift); };
    int64_t next[pieces + 1] = {}; // where the next row of each piece goes
    for (int64_t i = 0; i < n; ++i) {
        if (i % parallel_min == 0 && tal_interrupted()) return TAL_ERR_CANCEL;
        ++next[piece_of(rows[i]) + 1];
    }
    std::partial_sum(next, next + pieces + 1, next);
    int64_t start[pieces + 1];
    std::copy(next, next + pieces + 1, start);
    for (size_t piece = 0; piece < pieces; ++piece) {
        while (next[piece] < start[piece + 1]) {
            if (tal_interrupted()) return TAL_ERR_CANCEL;
            int64_t row = rows[next[piece]];
            for (size_t to; (to = piece_of(row)) != piece;) std::swap(row, rows[next[to]++]);
            rows[next[piece]++] = row;
        }
    }
    std::atomic<tal_err_t> status = TAL_OK;
    const auto sort_piece = [&](int64_t piece, threads with) {
        int64_t *own = rows + start[piece], some = start[piece + 1] - start[piece];
        if (some < 2 || status) return;
        std::sort(own, own + some); // equal rows stay in their order
        if (tal_err_t problem = sort(own, some, from, row_list::given, with)) status = problem;
    };
    const auto is_long = [&](int64_t piece) { return start[piece + 1] - start[piece] > n / 16; };
    const auto sort_short = [&](uint32_t, int64_t piece) {
        if (!is_long(piece)) sort_piece(piece, threads::this_one);
    };
    if (by == threads::all && !parallel_each(pieces, sort_short)) return TAL_ERR_CANCEL;
    for (int64_t piece = 0; piece < pieces; ++piece) {
        if (by == threads::this_one || is_long(piece)) sort_piece(piece, by);
    }
    return status;
}

// Without working memory: slower, in place.
void row_sorter::sort_by_comparing(int64_t* rows, int64_t n, place from) const {
    std::sort(rows, rows + n, [=, this](int64_t a, int64_t b) {
        for (place at = from; at.key < count;) {
            uint64_t x, y;
            keys[at.key].words(&a, 1, at.depth, &x);
            keys[at.key].words(&b, 1, at.depth, &y);
            if (x != y) return x < y;
            at = after(at, x);
        }
        return a < b;
    });
}

} // namespace

tal_err_t sort_rows(const sort_key* keys, int count, int64_t n, int64_t* rows) {
    // With far less room than the rows take, and the keys' files coming and going, it would take minutes.
    constexpr int64_t many = 1 << 24;
    if (n >= many && !tal_vm_has_room(size_t(n) * sizeof *rows / 4)) return TAL_ERR_OOM;
    return row_sorter(keys, count).sort(rows, n, {0, 0}, row_list::whole_table, threads::all);
}
tal_err_t sort_some_rows(const sort_key* keys, int count, int64_t n, int64_t* rows) {
    return row_sorter(keys, count).sort(rows, n, {0, 0}, row_list::given, threads::all);
}
