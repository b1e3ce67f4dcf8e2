// Running states of aggregates, one for each group, and the loops that fold rows into them.
#pragma once

#include <vector>

#include "ops/groups/aggregate.h"
#include "ops/groups/packed_sums.h"
#include "ops/keys/key_codes.h"
#include "ops/rows/read_ahead.h"
#include "ops/totals/real_total.h"

// Fetches a line of the cache that other threads may have used last. Else they would have to be asked once more when it is
// written. Compilers only do so for processors that are all known to have the instruction; others pass over it.
inline void fetch_to_write(const void* p) {
#ifdef __x86_64__
    asm volatile("prefetchw %0" : : "m"(*static_cast<const char*>(p)));
#else
    __builtin_prefetch(p, 1);
#endif
}

enum class fold : uint8_t {
    rows,    // rows of the group
    values,  // those that are no null
    whole,   // sum, modulo 2^64
    wide,    // sum of 64-bit items, exact
    real,    // sum of floats and what it lost
    product, // of whole numbers, modulo 2^64
    least,   // as an int64_t or a double
    greatest,
    first, // the smallest and the largest place of a row
    last,
    place_of_least, // where the first of the least items is; rows have to come in their order
    place_of_greatest,
    same,    // whether all have one value, and which
    largest, // the largest two; rows have to come in their order
    pair,    // whole numbers that were joined to one, and all sums that their moments follow from
};

// Rows that follow each other would wait for one state, so they can take turns among several.
constexpr int64_t turns = 4;

__extension__ using wide_total = __int128;

// Words are one where the bits that any of them has are those that all have.
template <class Word>
struct bits_met {
    Word any = 0, all = Word(~Word{0});
    void merge(bits_met other) { any |= other.any, all &= other.all; }
};
// Keys of 32 bits, which most are, need no more of them here. Only a null has 0.
template <class T>
struct same_word {
    static constexpr bool is_short = sizeof(typename T::item) == 4 && !T::is_float;
    static constexpr uint32_t top_bit = uint32_t{1} << 31;
    using type = std::conditional_t<is_short, uint32_t, uint64_t>;
    static type of(typename T::item x) {
        if constexpr (is_short) return T::is_null(x) ? 0 : uint32_t(x) ^ top_bit;
        else return T::is_null(x) ? 0 : key_word<T>(x);
    }
    static typename T::item item(type word) {
        if constexpr (is_short) return typename T::item(word ^ top_bit);
        else return key_item<T>(word);
    }
};

// Two numbers of 32 bits as `first * pair_unit + second`.
constexpr int64_t pair_unit = int64_t{1} << 32;
struct pair_sums {
    int64_t n = 0, x = 0, y = 0, xx = 0, yy = 0, xy = 0;
};

template <class Item>
struct two_largest {
    Item first, second;
};

constexpr uint32_t no_place = UINT32_MAX;
template <class Item>
struct placed_item {
    Item item;
    uint32_t place; // none where all were null
};

// What a set of aggregates needs: each column once, each fold of it once.
struct fold_plan {
    struct step {
        fold what;
        int input;     // -1 for none, or for places of rows
        uint8_t width; // bytes of a state
        // For the states of the next turn, `turn` of them are passed over. Only some folds look at places.
        void (*update)(void* states, const uint32_t* group, const void* items, const uint32_t* places, int64_t n,
                       int64_t turn);
        // Rows that are all of one group. None for folds whose rows have to come in order.
        void (*total)(void* state, const void* items, int64_t n);
        // Block after block of one group's rows may go to a wider state, zero at first. With marks, only those that have
        // one count. None for folds that cannot pass over a row.
        struct stream {
            int64_t width = 0;
            void (*add)(void* wide, const void* items, int64_t n, const uint64_t* marks) = nullptr;
            void (*finish)(void* state, void* wide) = nullptr;
        } blocks;
        void (*clear)(void* states, int64_t from, int64_t to);
        void (*merge)(void* into, const void* from, const uint32_t* group, int64_t n); // state i into state group[i]

        bool of_places() const { return what == fold::first || what == fold::last; }
    };
    static constexpr int most_inputs = 128;

    fold_plan() { steps.reserve(4), need(fold::rows, nullptr); }            // always the first step
    int need(fold what, tal_t* column, int computed = expression::refused); // the step's number
    int find(fold what, const tal_t* column) const;

    int step_count() const { return int(steps.size()); }
    int input_count() const { return int(inputs.size()); }

    std::vector<step> steps;
    std::vector<tal_t*> inputs; // borrowed
    std::vector<int> computed;  // by a step of an expression, where there is one
    bool places = false;        // a step asks for them
    bool counted = true;        // somebody asks for the number of rows
    bool numbered = false;      // or for the group of each row
    bool in_order = false;      // the rows of a group have to come one after the other, as they are in the table
    int state_bytes = 0;        // of one group
};

// The states of a plan for groups 0 ... capacity - 1.
class fold_states {
public:
    bool open(const fold_plan& plan, int64_t capacity, bool in_turns = false); // not cleared; false without memory
    bool grow(int64_t capacity);
    void clear(int64_t from, int64_t to);
    void fetch(int64_t from, int64_t to) const; // into the cache, as they lie: sooner done than one by one
    // Until `unpack`, sums go a shorter way to the states. For many rows of one thread; false without memory.
    bool pack();
    void unpack();
    // Places ascend; without them the steps that look at them are left out.
    void update(const uint32_t* group, const void* const* items, const uint32_t* places, int64_t n,
                const next_rows& next = {});
    // Rows number from ... from + n - 1 of a block, which are all of one group.
    void total(uint32_t group, const void* const* items, const uint32_t* places, int64_t from, int64_t n);
    static bool in_long_runs(const uint32_t* group, int64_t n); // of one group each
    void update_runs(const uint32_t* group, const void* const* items, const uint32_t* places, int64_t n);
    void join(uint32_t into, uint32_t from) { merge(*this, &into, 1, from); }
    void merge(const fold_states& other, const uint32_t* group, int64_t n, int64_t from = 0); // n of them from there on

    int64_t capacity() const { return room; }
    template <class State>
    State* of(int step) const {
        return reinterpret_cast<State*>(state[step].get());
    }

private:
    int64_t all_places() const { return turn ? turns * turn : room; }
    bool is_skipped(const fold_plan::step& s, const uint32_t* places) const;
    void update_step(int k, const uint32_t* group, const void* items, const uint32_t* places, int64_t n,
                     const next_rows& next);
    const void* items_from(const fold_plan::step& s, const void* const* items, const uint32_t* places, int64_t i) const;

    const fold_plan* plan = nullptr;
    int64_t room = 0, turn = 0;
    std::vector<buffer<char>> state; // by step
    std::vector<packed_sums> packed; // by step, once there are any
    int counting = -1;               // the one of them that counts the rows, too
};
