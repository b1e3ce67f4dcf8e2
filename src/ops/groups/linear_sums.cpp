/*
 * Picks the sums whose value per row is a linear combination of columns, so that they can be had
 * from the columns' own sums. Candidates are collected first, then given up together if the
 * columns would take too many passes, then dropped singly if a row's value could grow too large.
 * Only what remains asks the plan for folds, so open has to come before terms_of.
 */
#include "ops/groups/linear_sums.h"

#include <atomic>
#include <map>

#include "mem/extremes.h"
#include "ops/keys/word_set.h"

namespace {

// No item of the column is further from 0; found by a look at those of 64 bits, and known of all others.
double greatest_distance(tal_t* column, const row_set& rows) {
    if (tal_width(column) < 8) return double(uint64_t{1} << (8 * tal_width(column)));
    // Both start at 0, so items from 5 to 9 give 9, and those from -7 to 3 give 7.
    std::atomic<int64_t> low = 0, high = 0;
    const bool ran = rows.each_block([&](int64_t, const row_block& b) {
        alignas(64) int64_t scratch[block_rows];
        if (!b.n) return;
        const auto [least, greatest] = ends_of(static_cast<const int64_t*>(block_items(column, b, scratch)), b.n);
        keep_least(low, least);
        keep_greatest(high, greatest);
    });
    return ran ? std::max(double(high), -double(low)) : INFINITY;
}

} // namespace

void linear_sums::open(std::span<const aggregate> wanted, const expression* program, const row_set& rows,
                       fold_plan* plan) {
    for (const aggregate& a : wanted) {
        sum s{a.step, {}};
        if (a.op == agg::sum && a.step >= 0 && program->is_linear(a.step, &s.terms)) sums.push_back(std::move(s));
    }
    std::map<const tal_t*, double> distance;
    for (const sum& s : sums) {
        for (const expression::term& t : s.terms) distance.emplace(t.column, 1);
    }
    size_t passes = 0; // over a column, for these sums alone
    const auto is_summed = [&](const tal_t* x) {
        return plan->find(fold::whole, x) >= 0 || plan->find(fold::wide, x) >= 0;
    };
    for (const auto& [column, unused] : distance) {
        if (column) passes += !is_summed(column) + (tal_width(column) == 8);
    }
    // Two columns of 8 bytes, neither summed yet, take 4 passes: too many for 4 sums, but not for
    // 5.
    if (passes && passes >= sums.size()) return sums.clear();
    for (auto& [column, greatest] : distance) {
        if (column) greatest = greatest_distance(const_cast<tal_t*>(column), rows);
    }
    // With a column of one byte, 2+3*a is at most 2*1 + 3*256 = 770. The negated test also drops a
    // sum whose bound is NaN, as from 0 times INFINITY after a look that did not finish.
    std::erase_if(sums, [&](const sum& s) {
        double most = 0;
        for (const expression::term& t : s.terms) most += std::abs(double(t.times)) * distance[t.column];
        return !(most < 0x1p62);
    });
    for (const sum& s : sums) {
        for (const expression::term& t : s.terms) {
            if (t.column && !is_summed(t.column)) plan->need(fold::whole, const_cast<tal_t*>(t.column));
        }
    }
}

const std::vector<expression::term>* linear_sums::terms_of(const aggregate& a) const {
    if (a.op != agg::sum || a.step < 0) return nullptr;
    // The answer points into the list, so another open makes it invalid.
    const auto known = std::ranges::find(sums, a.step, &sum::step);
    return known == sums.end() ? nullptr : &known->terms;
}
