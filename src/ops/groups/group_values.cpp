/*
 * Works out aggregates that need the values of each group, trying the cheapest way first.
 * find_group_values goes through the aggregates in order: distinct counts, some products and
 * measures that follow from moments are settled at once, and the rest are gathered in `left` with
 * the columns they read. by_parts then lays out those columns a part at a time, and values_of_part
 * answers each leftover aggregate for that part, from moments if it can and otherwise with the
 * word itself. Moments of column pairs are kept in `known` for later aggregates, and an empty
 * optional means throughout that another way must be tried.
 */
#include "ops/groups/group_values.h"

#include <algorithm>
#include <atomic>

#include "ops/groups/by_values.h"
#include "ops/groups/group_parts.h"
#include "ops/groups/ordered_items.h"
#include "ops/groups/products_by_group.h"
#include "ops/totals/real_reader.h"
#include "ops/totals/totals.h"
#include "ops/totals/whole_sums.h"

namespace {

// A group with nothing but nulls answers null here, rather than whatever prd_fn makes of no
// values.
ref product_or_null(tal_t* x) { return tal_vec_all_null(x) ? tal_typed_null(-TAL_F64) : prd_fn(x); }

// One that is going to measure the column beside another, where no row lacks either.
const aggregate* find_pair(const aggregate& a, std::span<const aggregate> wanted) {
    // A null in either column would take its row out of the pair's moments, and the single
    // column's measure would then miss a value.
    const auto serves = [&](const aggregate& p) {
        return takes_pairs(p.op) && needs_values(p) && p.step < 0 && (p.column == a.column || p.other == a.column) &&
               !tal_may_have_nulls(p.column) && !tal_may_have_nulls(p.other);
    };
    const auto found = std::ranges::find_if(wanted, serves);
    return a.step >= 0 || found == wanted.end() ? nullptr : &*found;
}

// What deviations, variances, correlations and covariances of a few large groups follow from. Empty for other aggregates.
failure find_moments(const aggregate& a, std::span<const aggregate> wanted, const aggregate_source& source,
                     const row_set& rows, const row_groups& numbers, known_moments* known, std::vector<moments>* out) {
    // An empty `out` without a failure sends the caller on to the words. The search for a pair
    // goes one level deep, since an aggregate that itself takes pairs skips it.
    const bool pairs = takes_pairs(a.op);
    if (!takes_moments(a.op) || !is_measurable(a.column->type) || !measures_by_group(rows.count(), numbers.count))
        return {};
    if (has_exact_products(a.column->type) && (!pairs || has_exact_products(a.other->type))) return {};
    if (const aggregate* both = pairs ? nullptr : find_pair(a, wanted)) {
        std::vector<moments> found;
        if (failure problem = find_moments(*both, wanted, source, rows, numbers, known, &found)) return problem;
        for (const moments& m : found) {
            // In a pair, x is `other` and y is `column`. For a covariance with other p and column
            // q, the deviation of p takes mean_x and xx, that of q mean_y and yy.
            const bool left = both->other == a.column;
            out->push_back({.n = m.n, .mean_x = left ? m.mean_x : m.mean_y, .xx = left ? m.xx : m.yy});
        }
        if (!found.empty()) return {};
    }
    // The key keeps the order (other, column), so swapped columns count as another pair. Computed
    // values are neither looked up nor kept, because the column pointers alone don't tell them
    // apart.
    const auto at = known->pairs.find({a.other, a.column});
    if (pairs && a.step < 0 && at != known->pairs.end()) return *out = at->second, failure();
    std::deque<computed_column> computed;
    const ref x = pairs ? source.when_read(a.other, rows, &computed) : source.when_read(a, rows, &computed),
              y = pairs ? source.when_read(a, rows, &computed) : ref();
    if (x.failed() || y.failed()) return x.failed() ? x.share() : y.share();
    *out = moments_by_group(x, y, numbers, &known->chunks);
    if (pairs && a.step < 0) known->pairs.emplace(std::pair(a.other, a.column), *out);
    return {};
}

std::optional<ref> from_moments(const aggregate& a, const std::vector<moments>& found) {
    if (found.empty() || !takes_moments(a.op)) return std::nullopt;
    ref out = tal_vec_of_len(TAL_F64, int64_t(found.size()));
    for (int64_t g = 0; g < out->len && !out.failed(); ++g) {
        const moments& m = found[size_t(g)];
        // One such group gives up the whole answer, not just its own item, and the aggregate is
        // then left for by_parts.
        if (takes_pairs(a.op) && a.op != agg::cor && !std::isfinite(m.xy)) return std::nullopt; // the word knows better
        const double value = measure_of(a.op, m);
        // NaN is the one value unequal to itself, so it becomes null here; the nulls are marked
        // once all items are written.
        tal_data<double>(out)[g] = value == value ? value : type_row<TAL_F64>::null();
    }
    if (!out.failed()) tal_vec_mark_nulls(out);
    return out;
}

// The numbers as floats, as far as floats tell them apart; else null.
ref known_floats(const tal_t* x) {
    ref out = tal_vec_of_len(TAL_F64, x->len);
    if (out.failed()) return out;
    const real_reader items(x);
    // Narrower numbers fit a double exactly. Whole numbers of 8 bytes may not: 2^53 + 1 would turn
    // into 2^53.
    const bool may_be_far = tal_width(x) == 8 && x->type != TAL_DATETIME;
    double* to = tal_data<double>(out);
    for (int64_t i = 0; i < x->len; i += part_items, to += part_items) {
        const int64_t n = std::min(part_items, x->len - i);
        // The reader may hand back a place of its own instead of filling `to`, and only then is a
        // copy needed.
        const double* from = items.read(i, n, to);
        if (from != to) std::copy_n(from, n, to);
        if (may_be_far && beyond_floats(to, n)) return ref();
    }
    if (tal_may_have_nulls(x)) out->attrs |= TAL_ATTR_HAS_NULLS;
    return out;
}

// Deviations and the like of each group; nothing where the words know better.
std::optional<ref> moments_of_part(const aggregate& a, const tal_t* x, const tal_t* y, const row_groups& groups) {
    const auto is_exact = [](const tal_t* v) { return !v || has_exact_products(v->type); };
    ref floats[2];
    if (is_exact(x) && is_exact(y)) return std::nullopt;
    // Both pointers are redirected to float copies where needed; `floats` owns these until the
    // return. An empty ref, for numbers too far out, leads to the words, while a failed one is
    // passed on.
    for (const tal_t** v : {&x, &y}) {
        if (!*v || (*v)->type == TAL_F64) continue;
        if (!is_measurable((*v)->type) || (*v)->type == TAL_CHARV) return std::nullopt;
        ref& made = floats[v == &y] = known_floats(*v);
        if (!made) return std::nullopt;
        if (made.failed()) return made.share();
        *v = made;
    }
    std::atomic<bool> odd = false; // the words know better what infinities have in common
    // Here x is the aggregate's column and y its `other`, so y goes first, as it does for the
    // covariance words.
    ref found = measured_by_group(y ? y : x, y ? x : nullptr, groups, [&](const moments& m) {
        if (y && a.op != agg::cor && !std::isfinite(m.xy)) odd.store(true, std::memory_order_relaxed);
        return measure_of(a.op, m);
    });
    return odd ? std::nullopt : std::optional(std::move(found));
}

// These get a vector of their own from arranged(), since what read() gives may be the column
// itself or be read again by the next aggregate.
bool reorders(const aggregate& a) { return a.op == agg::med || a.op == agg::top || a.op == agg::bot; }

std::optional<ref> values_of_part(const aggregate& a, tal_t* arranged, tal_t* other, const row_groups& groups,
                                  null_rule nulls) {
    if (arranged->type == TAL_STR) return text_extremes_by_group(arranged, groups, a.op == agg::max);
    if (takes_moments(a.op)) {
        if (std::optional<ref> found = moments_of_part(a, arranged, other, groups)) return found;
    }
    switch (a.op) {
    case agg::cov: return values_by_group(cov_fn, other, arranged, groups);
    case agg::scov: return values_by_group(scov_fn, other, arranged, groups);
    case agg::cor: return values_by_group(pearson_corr_fn, other, arranged, groups);
    case agg::top:
    case agg::bot: return extremes_by_group(arranged, groups, {a.k, a.op == agg::top, true});
    case agg::med: return median_by_group(arranged, groups, nulls == null_rule::word);
    case agg::min: return values_by_group(min_fn, arranged, groups);
    case agg::max: return values_by_group(max_fn, arranged, groups);
    case agg::prd: return values_by_group(nulls == null_rule::word ? prd_fn : product_or_null, arranged, groups);
    case agg::dev: return values_by_group(dev_fn, arranged, groups);
    case agg::var: return values_by_group(var_pop_fn, arranged, groups);
    case agg::sdev: return values_by_group(stddev_fn, arranged, groups);
    // Any op without a case lands here, so a new one needs its own above.
    default: return values_by_group(var_fn, arranged, groups);
    }
}

} // namespace

// Fills made[k] for some[k]. An entry stays empty where no way here answers it; the returned
// failure is for trouble that stops all of them.
failure find_group_values(std::span<const aggregate> some, std::span<const aggregate> wanted,
                          const aggregate_source& source, const row_set& rows, const row_groups& numbers,
                          null_rule nulls, known_moments* known, std::optional<ref>* made) {
    struct reader { // an aggregate that is left, and where its columns are
        size_t aggregate;
        int x, y = -1;
    };
    std::vector<reader> left;
    std::deque<computed_column> computed; // those that are read only once, group after group
    std::vector<ref> columns;             // some of them are there
    std::vector<moments> found_moments;   // the same for those that read alike
    for (size_t k = 0; k < some.size(); ++k) {
        const aggregate& a = some[k];
        // Only direct neighbours are compared, so aggregates that read the same values gain from
        // standing side by side.
        const bool alike = k && reads_alike(some[k - 1], a);
        if (!alike) found_moments.clear();
        if (found_moments.empty()) {
            if (failure problem = find_moments(a, wanted, source, rows, numbers, known, &found_moments)) return problem;
        }
        if (a.op == agg::distinct) {
            const ref column = source.at(a, rows);
            // Where nulls follow another rule and the column may have some, products wait for
            // product_or_null.
            made[k] = column.failed() ? column.share() : distinct_in_groups(column, numbers.group, numbers.count);
        } else if (a.op == agg::prd && (nulls == null_rule::word || !tal_may_have_nulls(a.column))) {
            const ref column = source.when_read(a, rows, &computed);
            made[k] = column.failed() ? column.share() : products_by_group(column, numbers, &known->chunks);
        }
        if (made[k]) continue;
        if (!(made[k] = from_moments(a, found_moments))) {
            // The one before must have been left over too, or left.back() would belong to other
            // columns. If 0 came from moments and 1 and 2 did not, 1 adds the column and 2 takes
            // over its index.
            const bool again = alike && !left.empty() && left.back().aggregate == k - 1;
            if (again) {
                left.push_back({k, left.back().x, left.back().y});
                continue;
            }
            left.push_back({k, int(columns.size())});
            columns.push_back(source.when_read(a, rows, &computed));
            if (a.other)
                left.back().y = int(columns.size()), columns.push_back(source.when_read(a.other, rows, &computed));
        }
    }
    if (left.empty()) return {};
    for (const ref& column : columns) {
        if (column.failed()) return column.share();
    }
    // Runs on several threads at once, so what it reads is kept in locals and the captured lists
    // stay unchanged.
    const auto answer = [&](const group_part& part, std::optional<ref>* answers) {
        std::vector<std::optional<group_part::items>> all(columns.size());
        const auto items_of = [&](int column) -> group_part::items& {
            std::optional<group_part::items>& known_items = all[size_t(column)];
            if (!known_items) known_items = part.read(size_t(column));
            return *known_items;
        };
        for (size_t k = 0; k < left.size(); ++k) {
            const auto [at, x, y] = left[k];
            const aggregate& a = some[at];
            // With a copy of its own, an aggregate never asks items_of for x, so the shared items
            // aren't read for it.
            const ref own = reorders(a) || columns[size_t(x)]->type == TAL_STR ? part.arranged(size_t(x)) : ref();
            const bool lacks = own.failed() || (!own && items_of(x).failed()) || (y >= 0 && items_of(y).failed());
            answers[k] = lacks ? tal_oom()
                               : values_of_part(a, own ? own.get() : items_of(x).get(),
                                                y >= 0 ? items_of(y).get() : nullptr, part.groups, nulls);
            // Readers of one x stand together, so memory is freed as soon as x changes. Should a
            // later one need a dropped column, items_of reads it again.
            if (k + 1 < left.size() && left[k + 1].x != x)
                std::ranges::fill(all, std::nullopt); // they are read no more
        }
    };
    const std::optional<ref> found = by_parts(columns, numbers, left.size(), answer);
    if (found && found->failed()) return found->share();
    // Answers come in the order of `left`: if that holds aggregates 1 and 4, item 0 goes to
    // made[1] and item 1 to made[4].
    for (size_t k = 0; k < left.size() && found; ++k) made[left[k].aggregate] = share(tal_items(*found)[k]);
    return {};
}
