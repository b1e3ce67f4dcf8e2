// The hash table of the engine: finds equal rows among the rows of a key. `distinct`, `?`, `in`,
// grouping and joins all stand on it.
//
// A slot is one word, 24 bits of the row's hash beside the row number, so that it is changed by a
// single instruction and many threads fill one table; the keys stay where they are. Keys with a
// small range of values need no hash at all: the value is the slot.
//
//   63      40 39            0
//   | hash    | row + 1      |     0: empty
#pragma once

#include <atomic>

#include "ops/keys/key_column.h"
#include "ops/keys/word_set.h"
#include "ops/rows/buffer.h"

// The smallest and the largest word of all rows, as signed numbers. False when it was interrupted.
bool word_range(const key_rows& rows, int64_t* low, int64_t* high);

// How many rows differ at least, in all likelihood. Looks at some of them.
int64_t surely_different(const key_rows& rows);

class row_table {
public:
    // Enters all rows; of equal ones the first stands for all. The keys must outlive the table.
    // Fails with TAL_ERR_OOM or, when it was interrupted, TAL_ERR_CANCEL. `searches`: how many rows will be looked up,
    // where that is known. `slot_of`: room for the slot of each row, the same for equal ones.
    tal_err_t build(const key_rows& keys, int64_t searches = 0, uint32_t* slot_of = nullptr);

    // For rows start ... start + n - 1 of `probes`, opened as a pair with the table's keys: the first
    // equal row of the table, or -1.
    void find(const key_rows& probes, int64_t start, int64_t n, int64_t* out) const;

    bool all_differ() const { return !repeats; } // the rows that were entered
    int64_t count() const { return taken; }      // how many of them differ, unless it is direct
    int64_t slot_count() const { return mask + 1; }
    int64_t row_at(int64_t slot) const { // -1 when empty
        return short_slots ? int64_t(short_slots[slot]) - 1 : int64_t(slots[slot] & row_bits) - 1;
    }

private:
    static constexpr uint64_t row_bits = (uint64_t{1} << 40) - 1;

    template <bool Shared>
    bool insert(int64_t start, int64_t n); // false when there are more rows that differ than `most`
    template <bool Shared, class Slot>
    void insert_directly(Slot* table, int64_t start, int64_t n);
    void fetch_rows(const uint64_t* hashes, int64_t n) const;
    double different(int64_t n) const;
    tal_err_t fill(int64_t n, uint64_t capacity);
    template <class Same>
    void probe(const uint64_t* words, int64_t start, int64_t n, Same&& same, int64_t* out) const;

    void find_present(const uint64_t* words, int64_t n, int64_t* out) const;

    const key_rows* keys = nullptr;
    const uint64_t* words_at(int64_t start, int64_t n, uint64_t* scratch) const {
        if (words) return words + start;
        keys->words(start, n, scratch);
        return scratch;
    }

    // Of all rows, where words say everything. A direct table makes them as it goes if they are not there already.
    const uint64_t* words = nullptr;
    buffer<uint64_t> made_words;
    buffer<uint64_t> slots;
    buffer<uint32_t>
        short_slots; // of a direct table in their place: only the row numbers, where so many bits are enough
    uint32_t* slot_of = nullptr;
    int64_t mask = 0, most = INT64_MAX;
    std::atomic<bool> repeats = false;
    std::atomic<int64_t> taken = 0; // slots, unless it is direct
    uint64_t lowest = 0;            // direct: the value of slot 0
    bool direct = false;
    word_set present; // so that most misses need no look at a slot
};
