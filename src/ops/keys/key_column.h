// Columns as keys: any column, or many of them together, brought to one 64-bit word a row, so
// that grouping, searching and joining are loops over words whatever the types are.
//
// Equal rows have equal words, on both sides of a search too: numbers that compare equal, 0 and -0,
// the nulls of all types. Where the word says everything (`exact`), unequal rows have unequal words;
// elsewhere it is a finished hash and `same` decides.
#pragma once

#include <algorithm>
#include <vector>

#include "ops/keys/short_texts.h"
#include "ops/rows/column.h"
#include "ops/rows/equal.h"
#include "runtime/interrupt.h"

inline constexpr int key_limit = 16; // columns that a query groups, sorts or joins by; whole rows may have more

enum class key_kind : uint8_t {
    whole,  // the item as a whole number, a symbol's id, a position; null is INT64_MIN
    real,   // the bits of the item as a double, for floats and whatever is compared with them
    hashed, // GUIDs, strings, lists, and pairs of types that only nulls have in common
};

// The columns, and in place of a table among them those of that table, down to what is none.
std::vector<tal_t*> leaf_columns(tal_t* const* columns, int n);

class key_column {
public:
    // `other_type` is the type of the column that it will be compared with, `same` how items of lists are.
    void open(ref column, int8_t other_type, equality same);

    key_kind kind() const { return how; }
    bool exact() const { return how != key_kind::hashed; }
    int bits() const { return word_bits; }   // that tell the items apart
    uint64_t base() const { return lowest; } // the word of which all bits are 0
    int64_t len() const { return column->len; }
    const tal_t* items() const { return column; }

    void words(int64_t start, int64_t n, uint64_t* out) const; // rows start ... start + n - 1
    // The words where they lie in memory already, else null.
    const uint64_t* in_place() const;
    // How many words lie from the least to the greatest of the first n rows, and one for a null; 0 for more than `most`.
    // They count from there on.
    uint64_t pack(int64_t n, uint64_t most);
    uint64_t kinds() const { return packed; }
    // Short texts become numbers, which are the same on both sides where two columns are compared. False for others.
    static bool spell(key_column& a, key_column* b = nullptr);
    // Numbers of two columns that are compared count from the least of them from here on, which takes fewer bits.
    static void narrow(key_column& a, key_column& b);
    bool same(int64_t i, const key_column& other, int64_t j) const {
        if (strings && other.strings) return tal_str_same(strings[i], pool, other.strings[j], other.pool);
        return same_item(i, other, j);
    }
    // Texts are brought nearer before they are compared: the item at the first look, what lies in the pool at the
    // second.
    int looks() const { return !strings || exact() ? 0 : pool ? 2 : 1; }
    void fetch(int64_t i, int look) const {
        const tal_str_t& s = strings[i];
        if (look == 0) return __builtin_prefetch(&s);
        if (!tal_str_is_long(s)) return;
        __builtin_prefetch(pool + s.offset());
        __builtin_prefetch(pool + s.offset() + std::min(s.len, 64u) - 1); // it may begin near the end of a line
    }

private:
    bool same_item(int64_t i, const key_column& other, int64_t j) const;

    ref column;
    const tal_str_t* strings = nullptr; // of a string vector
    const char* pool = nullptr;
    std::optional<text_alphabet> letters; // where texts are numbers
    equality equal = atom_eq;
    key_kind how = key_kind::whole;
    uint8_t word_bits = 64;
    uint64_t lowest = 0, packed = 0;
};

// Where rows are told apart by a bit for each word that they may have: so many are few beside the rows, or stay in a core's
// cache.
inline constexpr uint64_t cached_bits = uint64_t{1} << 22;
inline uint64_t close_words(int64_t rows) {
    return std::max(16 * uint64_t(rows), std::min(64 * uint64_t(rows), cached_bits));
}

// The rows of one or more columns. A column of one item stands for all rows.
class key_rows {
public:
    // TAL_ERR_LENGTH when the columns differ in length, TAL_ERR_TYPE for what is no column.
    tal_err_t open(tal_t* const* columns, int n, equality same = atom_eq);
    // Both sides of a search or a join, column by column. `right_rows` is needed only where all
    // columns on the right may be constant.
    static tal_err_t open_pair(key_rows& left, tal_t* const* left_columns, key_rows& right, tal_t* const* right_columns,
                               int n, int64_t right_rows = -1, equality same = atom_eq);

    // Makes words exact where there is one column of short texts, and where several columns are wider than a word by their
    // type, but not by what is in them. That is another word for each row than before, and takes a look at all of them.
    static void narrow(key_rows& left, key_rows& right);

    // Makes words exact where there is one column of short texts, and brings those of several columns close together where
    // that leaves few for each row, so that they can be places of a table. Takes a look at all rows.
    void pack();

    int64_t len() const { return rows; }
    int columns() const { return count; }
    bool can_stay() const; // there is room for what is expanded of them, so that rows may be compared in any order
    bool exact() const { return is_exact; }
    void words(int64_t start, int64_t n, uint64_t* out) const;
    const uint64_t* in_place() const { return count == 1 && !constant[0] ? column[0].in_place() : nullptr; }
    int looks() const { return count == 1 && !constant[0] ? column[0].looks() : 0; }
    void fetch(int64_t i, int look) const { column[0].fetch(i, look); }
    // For rows whose words are equal.
    bool same(int64_t i, const key_rows& other, int64_t j) const {
        if (is_exact) return true;
        for (int k = 0; k < count; ++k) {
            if (!column[k].same(constant[k] ? 0 : i, other.column[k], other.constant[k] ? 0 : j)) return false;
        }
        return true;
    }

    // For after a loop over rows: interrupted, it may have compared lists only in part.
    tal_err_t finished() const { return is_exact || !tal_interrupted() ? TAL_OK : TAL_ERR_CANCEL; }

private:
    void make_room(int n);
    tal_err_t count_rows(int64_t wanted);

    std::vector<key_column> column;
    std::vector<uint8_t> constant;
    int count = 0;
    bool is_exact = true, is_packed = false;
    int64_t rows = 0;
};
