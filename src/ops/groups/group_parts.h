// Goes through the groups in parts of neighbours, for words that look at all values of a group at once: only the rows of
// some parts are laid out at a time, and those of one part lie in a core's cache while they are looked at.
#pragma once

#include <functional>
#include <optional>
#include <span>

#include "ops/keys/row_groups.h"

// Some neighbouring groups, numbered from 0: `count` and `start` are known.
class group_part {
public:
    group_part() = default;
    // All groups of columns that are read where they lie; without a `start` when memory is short.
    group_part(std::span<const ref> whole, const row_groups& numbers);

    row_groups groups;
    // Their items of one of the columns, group after group, in the order of the rows. Each call makes a vector of its own.
    ref arranged(size_t column) const;
    // The same to be read only, as long as the part is there: where they lie so already, none is copied.
    class items {
    public:
        tal_t* get() { return own ? own.get() : &lying; }
        bool failed() const { return own.failed(); }

    private:
        friend class group_part;
        ref own;
        tal_t lying{};
    };
    items read(size_t column) const;
    int64_t first_group() const { return first; } // its number among all

private:
    friend class dealt_rows;
    struct dealt_items {
        const tal_t* column;
        const tal_t* home; // has the part's rows from `at` on, maybe as half_items
        int64_t at;
        bool is_half() const { return tal_width(home) < tal_width(column); }
    };
    std::vector<dealt_items> columns;
    const void* group = nullptr; // of each row, numbers of 1, 2 or 4 bytes; none where there is only one
    uint32_t group_width = 0, first = 0;
};

// Asks f(part, answers) for so many columns with a value for each group of the part, on all threads, and joins them. Nothing
// where a part leaves one out, or where their types differ.
using part_answers = std::function<void(const group_part& part, std::optional<ref>* answers)>;
std::optional<ref> by_parts(std::span<const ref> columns, const row_groups& numbers, size_t answers,
                            const part_answers& f);

// What a word answers for the values of each group, with an item for each of them, where their rows are. It is called on
// all threads. Nothing when an answer is of another kind.
std::optional<ref> items_by_group(const ref& column, const row_groups& numbers,
                                  const std::function<ref(tal_t* values)>& word);

extern int64_t rows_laid_out_at_once; // at most, beside what memory allows; few in tests
