// Each condition makes a byte for each row, and 64 of them become the bits of one word. A zone index passes or leaves out
// whole stretches without a look at their items.
#include "ops/index/row_scan.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <utility>

#include "ops/index/index.h"
#include "ops/index/value_range.h"
#include "ops/items/lanes.h"

namespace {

// Whether a null in the column meets the condition.
bool null_passes(const condition& c) {
    // The condition itself is run on a column of one null, so the answer follows the same rules as
    // the test of the rows.
    ref null = tal_vec_like(c.column, 1);
    if (null.failed()) return true;
    tal_vec_set_null(null, 0);
    expression e;
    const int x = e.column(null), value = e.constant(c.value);
    const int test = c.how == condition::within ? e.apply(tal_op::min2, e.apply(tal_op::ge, x, value),
                                                          e.apply(tal_op::le, x, e.constant(c.highest)))
                                                : e.apply(c.op, x, value);
    expression_run run;
    if (test < 0 || !run.open(e, &test, 1, 1)) return true;
    run.begin({0, 1});
    const auto* flag = static_cast<const uint8_t*>(run.items(test));
    return !flag || *flag;
}

// Flags 64 to 127 go into word[1], and so on; the "and" keeps out the rows that earlier conditions
// have ruled out.
FOR_EACH_PROCESSOR void keep_flagged(uint64_t* word, const uint8_t* flags, int64_t words) {
    for (int64_t w = 0; w < words; ++w) word[w] &= pack_flags(flags + 64 * w);
}

} // namespace

void zone_verdicts::open(const condition& c) {
    zones stretches = index_zones(c.column);
    value_range range;
    if (!stretches.count || !value_range::describes(c)) return;
    range.open(c);
    buffer<uint8_t> some(stretches.count), every(stretches.count), found(stretches.count);
    if (!some || !every || !found) return;
    range.judge(tal_raw_data(stretches.least), tal_raw_data(stretches.greatest), stretches.count, some.get(),
                every.get());
    const bool null_meets = null_passes(c);
    bool answered = false;
    for (int64_t z = 0; z < stretches.count; ++z) {
        // The last stretch may be short: of 70000 rows in stretches of 65536 the second has 4464.
        int64_t rows = std::min(c.column->len - (z << stretches.log2), int64_t{1} << stretches.log2),
                nulls = stretches.nulls[z];
        // Least and greatest say nothing where a stretch is all nulls, hence the comparisons with
        // `rows`. For "above 5", a stretch from 6 to 9 with one null that does not meet it has
        // `any` but not `full`, and stays unknown.
        bool any = (nulls < rows && some[z]) || (nulls && null_meets);
        bool full = (nulls == rows || every[z]) && (!nulls || null_meets);
        found[z] = !any ? none : full ? all : unknown;
        answered |= found[z] != unknown;
    }
    index_asked(index_route::filter_zone, answered);
    if (!answered) return;
    verdicts = std::move(found);
    log2 = stretches.log2;
}

// `end` is exclusive. Rows that touch several stretches get a verdict only when all of these
// agree; with stretches of 65536, rows 65000 to 66000 need the first two to be alike.
zone_verdicts::verdict zone_verdicts::of(int64_t start, int64_t end) const {
    if (!verdicts || start >= end) return unknown;
    int64_t z = start >> log2, last = (end - 1) >> log2;
    uint8_t first = verdicts[z];
    while (z < last && verdicts[z + 1] == first) ++z;
    return z == last ? verdict(first) : unknown;
}

// Moves both ends inwards over stretches where nothing passes, without letting them cross. With
// stretches of 65536 and none in the first, a start of 100 becomes 65536.
void zone_verdicts::narrow(int64_t* start, int64_t* end) const {
    if (!verdicts) return;
    while (*start < *end && verdicts[*start >> log2] == none) *start = std::min(*end, ((*start >> log2) + 1) << log2);
    while (*start < *end && verdicts[(*end - 1) >> log2] == none) *end = std::max(*start, ((*end - 1) >> log2) << log2);
}

row_scan::row_scan(const expression& e, std::vector<condition> c, const row_set& rows, int64_t from, int64_t to)
    : program(e), conditions(std::move(c)), known(conditions.size()), before(rows.share()), start(from), last(to) {
    for (size_t k = 0; k < conditions.size(); ++k) {
        const condition& test = conditions[k];
        // Comes before the `continue`, so that tests, conditions and verdicts share the index k. A
        // condition without a column keeps empty verdicts, which answer unknown.
        tests.push_back(test.step);
        if (!test.column) continue;
        // Has to precede `open`, which reads the zones that this may create.
        if (!before.bitmap() && value_range::describes(test)) index_on_range(test.column);
        known[k].open(test);
        known[k].narrow(&start, &last);
    }
}

bool row_scan::passes_all() const {
    if (before.bitmap()) return false;
    return start == last ||
           std::ranges::all_of(known, [&](auto& zones) { return zones.of(start, last) == zone_verdicts::all; });
}

bool row_scan::open() {
    // Zeroed, because words that no block reaches still go into the result and must count as not
    // passing.
    marks = buffer<uint64_t>::zeroed((before.table_rows() + 63) / 64 + 1);
    parts = std::vector<part>(tal_pool_threads());
    return bool(marks);
}

const uint64_t* row_scan::test(uint32_t worker, int64_t at, int64_t n) {
    part& mine = parts[worker];
    // A block has to begin at a multiple of 64: it writes whole words, which no other worker may
    // share.
    uint64_t* word = &marks[at / 64];
    if (!mine.run.is_open()) {
        std::vector<int> wanted = tests;
        wanted.insert(wanted.end(), others.begin(), others.end());
        if (!mine.run.open(program, wanted.data(), int(wanted.size()))) return nullptr;
    }
    if (!test_block(mine.run, at, n, word)) return nullptr;
    mine.tested += n;
    return word;
}

failure row_scan::finish(row_set* rows) {
    int64_t tested = 0;
    for (const part& p : parts) tested += p.tested;
    // When the blocks have all gone through `test` already, the marks are complete. Otherwise
    // everything is run, also what was tested before, which `test_block` simply writes afresh.
    if (tested != last - first()) {
        std::atomic<bool> failed = false;
        const int64_t some = rows_at_once();
        const bool ran = parallel_range(last - first(), [&](uint32_t worker, int64_t task_start, int64_t task_end) {
            for (int64_t at = task_start; at < task_end && !failed.load(std::memory_order_relaxed); at += some) {
                if (!test(worker, first() + at, std::min(some, task_end - at))) failed = true;
            }
        });
        for (part& p : parts) {
            // A null from `test` only says that it failed; the worker's own run knows why.
            if (failure problem = p.run.problem()) return problem;
        }
        if (!ran) return TAL_ERR_CANCEL;
    }
    *rows = row_set::bits(std::move(marks), before.table_rows());
    return {};
}

bool row_scan::test_block(expression_run& run, int64_t at, int64_t n, uint64_t* word) const {
    const int64_t words = (n + 63) / 64;
    if (const uint64_t* in_force = before.bitmap()) memcpy(word, in_force + at / 64, size_t(words) * 8);
    else memset(word, 0xff, size_t(words) * 8);
    // With a block at 64 and a start of 70 this clears the six bits of rows 64 to 69.
    if (at < start) word[0] &= ~uint64_t{0} << (start - at);
    // For 100 rows the second word keeps its lowest 36 bits.
    if (n % 64) word[words - 1] &= ~(~uint64_t{0} << (n % 64));
    bool begun = false; // the whole block, for tests that may share what they compute
    for (size_t k = 0; k < tests.size(); ++k) {
        const int64_t alive = count_marks(word, n);
        if (!alive) return true;
        // A set costs more than a comparison, and a word such as `like` far more than to pick rows.
        const int64_t few = program.calls_words(tests[k])        ? n * 7 / 8
                            : conditions[k].how == condition::in ? n / 8
                                                                 : n / 16;
        // Rows before `start` are already cleared, so their stretch must not spoil the verdict.
        const auto verdict = known[k].of(std::max(at, start), at + n);
        if (verdict == zone_verdicts::all) continue;
        if (verdict == zone_verdicts::none) {
            memset(word, 0, size_t(words) * 8);
        } else if (alive < few) {
            // Of 1024 rows a comparison takes this way with fewer than 64 left, a set with fewer
            // than 128, and a test that calls words with fewer than 896.
            if (!test_marked(run, tests[k], at, words, word)) return false;
            // The run now stands on the picked rows, so the next test of the whole block has to
            // begin it again.
            begun = false;
        } else {
            if (!std::exchange(begun, true)) run.begin({at, n});
            const auto* meets = static_cast<const uint8_t*>(run.items(tests[k]));
            if (!meets) return false;
            keep_flagged(word, meets, n / 64);
            if (n % 64) word[n / 64] &= pack_flags(meets + n / 64 * 64, n % 64);
        }
    }
    return true;
}

// The few rows that are left of a block.
bool row_scan::test_marked(expression_run& run, int test, int64_t at, int64_t words, uint64_t* word) {
    // Holds one block, so the caller's n must not exceed block_rows.
    int64_t picked[block_rows], m = 0;
    for (int64_t w = 0; w < words; ++w) {
        // Takes the lowest set bit and clears it: with a block at 128, bits 0 and 2 of word[1]
        // give rows 192 and 194.
        for (uint64_t b = word[w]; b; b &= b - 1) picked[m++] = at + w * 64 + std::countr_zero(b);
    }
    run.begin({at, m, picked});
    const auto* meets = static_cast<const uint8_t*>(run.items(test));
    if (!meets) return false;
    for (int64_t i = 0; i < m; ++i) {
        int64_t row = picked[i] - at;
        // The flags follow the order of picking, not the rows. If row 192 of that block fails, bit
        // 0 of word[1] is cleared; a row that passes leaves its bit alone.
        word[row / 64] &= ~(uint64_t{!meets[i]} << (row % 64));
    }
    return true;
}
