// A step of an expression, or some rows of a column, as a column that takes no memory: who reads a block of it has its items
// worked out. That is done again each time, so it is for steps that cost little.
#pragma once

#include <atomic>

#include "ops/expression/expression.h"
#include "ops/rows/pieces.h"

class computed_column {
public:
    static inline int64_t many_rows = 1 << 21; // fewer in tests
    // Whether it is worth while.
    static bool suits(const expression& program, int step, int64_t rows);
    // At these rows, as long as this and the program are there; null without memory.
    tal_t* open(const expression& program, int step, const row_set& rows);
    tal_t* open(tal_t* column, const row_set& rows);
    // The same for an expression of its own.
    expression& steps() { return own; }
    tal_t* open(int step, const row_set& rows) { return open(own, step, rows); }
    bool failed() const { return lost; } // a word did, so that what was read is not to be used

private:
    void make(const row_block& block, void* to);

    struct worker {
        std::atomic_flag busy;
        expression_run run;
    };
    expression own;
    const expression* program = nullptr;
    row_set rows;
    int step = expression::refused;
    uint32_t width = 0;
    std::vector<worker> workers;
    std::atomic<bool> lost = false;
    std::optional<column_in_pieces> column;
};
