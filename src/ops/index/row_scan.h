// Conditions that every row of a stretch has to be tested for, a block at a time: a bit for each row. Whoever is about to
// read these rows anyway tests each block just before, while its columns are in the cache.
#pragma once

#include <vector>

#include "ops/index/condition.h"

// What a zone index says of whole stretches of rows, before any of them is tested.
class zone_verdicts {
public:
    enum verdict : uint8_t { unknown, none, all };

    void open(const condition& c);
    verdict of(int64_t start, int64_t end) const;
    void narrow(int64_t* start, int64_t* end) const; // leaves out stretches at both ends in which no row passes

private:
    buffer<uint8_t> verdicts;
    int log2 = 0;
};

class row_scan {
public:
    // Tests the conditions in this order, on those of the rows that lie in start ... end - 1. The expression must live
    // as long.
    row_scan(const expression& e, std::vector<condition> conditions, const row_set& rows, int64_t start, int64_t end);

    // Blocks lie in first() ... end() - 1, and begin at multiples of 64 rows.
    int64_t first() const { return start / 64 * 64; }
    int64_t end() const { return last; }
    row_set stretch() const { return row_set::span(start, last, before.table_rows()); }
    bool passes_all() const; // says the zone index: the whole stretch meets the conditions
    bool open();             // before the first test; false without memory
    // The marks of a block of up to block_rows rows, each tested once; null when that failed.
    const uint64_t* test(uint32_t worker, int64_t at, int64_t n);
    // Other steps of the expression that will be asked for once a block was tested, and where.
    void compute_too(std::vector<int> steps) { others = std::move(steps); }
    expression_run& run(uint32_t worker) { return parts[worker].run; }
    int64_t rows_at_once() const {
        return std::max(program.rows_at_once(tests, last - start), program.rows_at_once(others, last - start));
    }
    // Tests the rows unless somebody has, and gives those that passed.
    failure finish(row_set* rows);

private:
    struct part { // what one thread does
        expression_run run;
        int64_t tested = 0;
    };
    bool test_block(expression_run& run, int64_t at, int64_t n, uint64_t* word) const;
    static bool test_marked(expression_run& run, int test, int64_t at, int64_t words, uint64_t* word);

    const expression& program;
    std::vector<condition> conditions;
    std::vector<int> tests, others; // their steps, and those beside them
    std::vector<zone_verdicts> known;
    row_set before; // the rows in force
    int64_t start, last;
    buffer<uint64_t> marks;
    std::vector<part> parts;
};
