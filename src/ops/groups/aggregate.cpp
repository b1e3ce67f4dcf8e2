// What the wanted aggregates need of each row becomes one plan of folds, in which equal folds stand once
// (`require`). `find_groups` runs it in one pass over the rows, and `result_column` reads the answers out of the
// states. Aggregates that need all values of a group, such as medians, are made afterwards, from a column laid out
// group after group.
#include "ops/groups/aggregate.h"

#include <algorithm>
#include <atomic>
#include <deque>

#include "mem/extremes.h"
#include "ops/expression/computed_column.h"
#include "ops/groups/by_values.h"
#include "ops/groups/group_parts.h"
#include "ops/groups/linear_sums.h"
#include "ops/groups/moments_by_group.h"
#include "ops/groups/ordered_items.h"
#include "ops/groups/products_by_group.h"
#include "ops/rows/fill.h"
#include "ops/totals/real_reader.h"
#include "ops/totals/totals.h"
#include "ops/totals/whole_sums.h"
#include "runtime/pool.h"

namespace {

int8_t sum_type(int8_t type) {
    if (type == TAL_B8 || type == TAL_I16 || type == TAL_CHARV) return TAL_I32;
    return type == TAL_U8 ? int8_t(TAL_I64) : type;
}

type_class class_of(const tal_t* column) { return type_infos[column->type].cls; }

// Not made of running states: these look at all values of a group.
bool needs_values(const aggregate& a) {
    switch (a.op) {
    case agg::min:
    case agg::max: return a.column->type == TAL_STR || a.column->type == TAL_SYM || a.column->type == TAL_GUID;
    case agg::prd: return class_of(a.column) == type_class::real; // which depends on their order
    case agg::beside_least:
    case agg::beside_greatest: return false;
    default: return a.op >= agg::med && !a.adds_products() && !a.keeps_two;
    }
}

// Up to so many are laid out by group for several aggregates at once, whatever these read.
constexpr int64_t few_rows = 1 << 22;

bool reads_alike(const aggregate& a, const aggregate& b) {
    return needs_values(b) && b.op != agg::distinct && a.op != agg::distinct && a.column == b.column &&
           a.other == b.other && a.step == b.step;
}

// A column of an aggregate at rows of the table, or the items that are computed for them.
class item_source {
public:
    explicit item_source(const expression* e) : program(e) {}
    ref at(const aggregate& a, const row_set& rows) const {
        return a.step >= 0 ? evaluate(*program, a.step, rows) : rows.column(a.column);
    }
    // The same, made when they are read in blocks, if nothing can go wrong then.
    ref when_read(const aggregate& a, const row_set& rows, std::deque<computed_column>* computed) const {
        if (a.step < 0) return when_read(a.column, rows, computed);
        const bool later = a.column->type != TAL_SYM && !program->calls_words(a.step) &&
                           computed_column::suits(*program, a.step, rows.count());
        tal_t* const column = later ? computed->emplace_back().open(*program, a.step, rows) : nullptr;
        return column ? share(column) : at(a, rows);
    }
    static ref when_read(tal_t* column, const row_set& rows, std::deque<computed_column>* computed) {
        int64_t start;
        const bool later = !rows.is_span(&start) && rows.count() >= computed_column::many_rows &&
                           tal_is_vector(column) && column->type <= TAL_TIME && column->type != TAL_SYM;
        tal_t* const some = later ? computed->emplace_back().open(column, rows) : nullptr;
        return some ? share(some) : rows.column(column);
    }

private:
    const expression* program;
};

// Whether the plan counts the values, so that a group without any can be told.
bool may_lack_values(const aggregate& a, null_rule nulls) {
    bool asks = a.op == agg::min || a.op == agg::max || a.op == agg::prd;
    return asks && nulls == null_rule::report && tal_may_have_nulls(a.column);
}

fold sum_of_products(const aggregate& a) { return a.long_sums ? fold::whole : fold::wide; }

void require(fold_plan& plan, const aggregate& a, null_rule nulls) {
    tal_t* x = a.column;
    if (needs_values(a)) return;
    auto need = [&](fold what) { plan.need(what, x, a.step); };
    if (may_lack_values(a, nulls)) need(fold::values);
    switch (a.op) {
    case agg::count: break;
    case agg::first:
    case agg::first_row: need(fold::first); break;
    case agg::last:
    case agg::last_row: need(fold::last); break;
    case agg::min: need(fold::least); break;
    case agg::max: need(fold::greatest); break;
    case agg::prd: need(fold::product); break;
    case agg::top:
        need(fold::largest);
        plan.in_order = true;
        break;
    case agg::beside_least:
    case agg::beside_greatest:
        need(a.op == agg::beside_least ? fold::place_of_least : fold::place_of_greatest);
        plan.in_order = true;
        break;
    case agg::sum:
    case agg::avg: {
        bool real = x->type == TAL_F32 || x->type == TAL_F64 || x->type == TAL_DATETIME;
        if (real) need(fold::real);
        else if (a.op == agg::avg && tal_width(x) == 8) need(fold::wide);
        else if (plan.find(fold::wide, x) < 0) need(fold::whole);
        if (a.op == agg::avg && tal_may_have_nulls(x)) need(fold::values);
        break;
    }
    default:
        if (a.pairs.items) return void(plan.need(fold::pair, a.pairs.items, a.pairs.step));
        need(fold::whole);
        if (a.other) plan.need(fold::whole, a.other);
        for (const aggregate::product& p : {a.squares, a.other_squares, a.products}) {
            if (p.items) plan.need(sum_of_products(a), p.items, p.step);
        }
    }
}

// Whether the states tell it, as items that can be copied.
bool has_plain_answer(const aggregate& a) {
    const tal_t* const read = chooses_row(a.op) ? a.other : a.column;
    return !needs_values(a) && !a.keeps_two && (adds_up(a) || !read || (tal_is_vector(read) && read->type != TAL_STR));
}

// Whether its result takes more than its own states.
bool counts_rows(const aggregate& a) {
    return needs_values(a) || a.squares.items || a.op == agg::count || a.op == agg::avg ||
           (a.op == agg::sum && a.step >= 0) || a.keeps_two;
}

double measure_of(agg op, const moments& m) {
    switch (op) {
    case agg::cor: return m.correlation();
    case agg::cov:
    case agg::scov: return m.covariance(op == agg::scov);
    default: return m.variance(op == agg::sdev || op == agg::svar, op == agg::sdev || op == agg::dev);
    }
}

// The results of one aggregate, group by group.
class result_column {
public:
    result_column(const fold_plan& p, const found_groups& g, const item_source& i, const linear_sums& l, null_rule n)
        : plan(p), groups(g), source(i), linear(l), nulls(n) {}

    ref make(const aggregate& a, const row_set& rows) const {
        tal_t* x = a.column;
        const fold_states& s = groups.states;
        switch (a.op) {
        case agg::count: return fill<type_row<TAL_I64>>(TAL_I64, s.of<int64_t>(0), [](int64_t c) { return c; });
        case agg::first:
        case agg::last:
        case agg::last_row:
        case agg::first_row: {
            const bool number = a.op == agg::last_row || a.op == agg::first_row;
            int step = plan.find(a.op == agg::first || a.op == agg::first_row ? fold::first : fold::last, x);
            ref row = rows_at(rows, s.of<uint32_t>(step), [](uint32_t place) { return place; });
            if (row.failed()) return row;
            return number ? std::move(row) : source.at(a, row_set::list(std::move(row), rows.table_rows()));
        }
        case agg::beside_least:
        case agg::beside_greatest: {
            const int step = plan.find(a.op == agg::beside_least ? fold::place_of_least : fold::place_of_greatest, x);
            const ref row = with_type(x->type, [&]<class T>(type_tag<T>) {
                return rows_at(rows, s.of<placed_item<typename T::item>>(step),
                               [](const auto& best) { return best.place; });
            });
            return row.failed() ? row.share() : gather(a.other, tal_data<int64_t>(row), groups.count);
        }
        case agg::min:
        case agg::max: {
            int step = plan.find(a.op == agg::min ? fold::least : fold::greatest, x);
            return with_type(x->type, [&]<class T>(type_tag<T>) -> ref {
                if constexpr (T::cls == type_class::guid || T::cls == type_class::symbol)
                    return tal_error("type", nullptr);
                else if constexpr (T::is_float) return of_values<T>(a, s.of<double>(step));
                else return of_values<T>(a, s.of<int64_t>(step));
            });
        }
        case agg::prd: {
            const auto* product = s.of<int64_t>(plan.find(fold::product, x));
            if (x->type == TAL_U8 || x->type == TAL_I64) return of_values<type_row<TAL_I64>>(a, product);
            return of_values<type_row<TAL_I32>>(a, product);
        }
        case agg::sum:
        case agg::avg: return total(a);
        case agg::top: return largest(a);
        default:
            if (a.pairs.items) return measured_pairs(a);
            return a.long_sums ? measured<int64_t>(a) : measured<wide_total>(a);
        }
    }

private:
    // The numbers of the rows at these places among all that were looked at; null for none.
    template <class State, class F>
    ref rows_at(const row_set& rows, const State* state, F place) const {
        int64_t start;
        rows.is_span(&start);
        ref row = fill<type_row<TAL_I64>>(TAL_I64, state, [start, place](const State& s) {
            return place(s) == no_place ? type_row<TAL_I64>::null() : start + place(s);
        });
        if (!rows.listed() || row.failed()) return row;
        const ref listed = rows.numbers();
        return listed.failed() ? listed.share() : gather(listed, tal_data<int64_t>(row), groups.count);
    }

    ref total(const aggregate& a) const {
        tal_t* x = a.column;
        const fold_states& s = groups.states;
        int real = plan.find(fold::real, x), wide = plan.find(fold::wide, x), whole = plan.find(fold::whole, x);
        if (const auto* terms = linear.terms_of(a)) return total_of(*terms);
        if (a.op == agg::sum) {
            return with_type(sum_type(x->type), [&]<class T>(type_tag<T>) -> ref {
                using item = typename T::item;
                if constexpr (T::cls == type_class::guid) {
                    return tal_error("type", nullptr);
                } else if constexpr (T::is_float) {
                    return fill<T>(T::code, s.of<real_total>(real),
                                   [](const real_total& v) { return clean(v.value()); });
                } else { // beyond the type's range there is no sum
                    auto narrow = [](int64_t v) { return v == item(v) ? item(v) : T::null(); };
                    if (wide >= 0)
                        return fill<T>(T::code, s.of<wide_total>(wide),
                                       [&](wide_total v) { return narrow(int64_t(v)); });
                    return fill<T>(T::code, s.of<int64_t>(whole), narrow);
                }
            });
        }
        int values = tal_may_have_nulls(x) ? plan.find(fold::values, x) : 0;
        const int64_t* count = s.of<int64_t>(values);
        auto mean = [&](auto* state, auto&& number) {
            const auto value = [=](uint32_t g) {
                return count[g] ? clean(number(state[g]) / double(count[g])) : type_row<TAL_F64>::null();
            };
            return fill_at<type_row<TAL_F64>>(TAL_F64, value, count, state);
        };
        if (real >= 0) return mean(s.of<real_total>(real), [](const real_total& v) { return v.value(); });
        if (wide >= 0)
            return mean(s.of<wide_total>(wide),
                        [](wide_total v) { return v == int64_t(v) ? double(int64_t(v)) : double(v); });
        return mean(s.of<int64_t>(whole), [](int64_t v) { return double(v); });
    }

    ref largest(const aggregate& a) const {
        ref out = tal_vec_of_len(TAL_LIST, groups.count);
        if (out.failed()) return out;
        std::atomic<bool> oom = false;
        const bool ran = with_type(a.column->type, [&]<class T>(type_tag<T>) {
            if constexpr (T::cls == type_class::guid) return false;
            using item = typename T::item;
            const auto* const found = groups.states.of<two_largest<item>>(plan.find(fold::largest, a.column));
            const auto* const rows = groups.states.of<int64_t>(0);
            return parallel_range(groups.count, [&](uint32_t, int64_t start, int64_t end) {
                for (int64_t g = start; g < end && !oom; ++g) {
                    const uint32_t soon = groups.state[std::min(g + 32, end - 1)];
                    __builtin_prefetch(&found[soon]), __builtin_prefetch(&rows[soon]);
                    const two_largest<item> both = found[groups.state[g]];
                    const int64_t kept = std::min(a.k, groups.rows(g));
                    ref best = tal_vec_of_len(T::code, a.repeats ? a.k : kept);
                    if (best.failed()) return oom.store(true, std::memory_order_relaxed);
                    for (int64_t i = 0; i < best->len; ++i)
                        tal_data<item>(best)[i] = i && kept > 1 ? both.second : both.first;
                    if constexpr (T::has_null) { // which come last
                        if (best->len && T::is_null(tal_data<item>(best)[best->len - 1]))
                            best->attrs |= TAL_ATTR_HAS_NULLS;
                    }
                    tal_items(out)[g] = best.detach();
                }
            });
        });
        if (!ran) return tal_error("cancel", nullptr);
        return oom ? tal_oom() : std::move(out);
    }

    template <class Sum>
    ref measured(const aggregate& a) const {
        const fold_states& s = groups.states;
        const auto sum = [&](const tal_t* x) { return s.of<int64_t>(plan.find(fold::whole, x)); };
        const auto product = [&](const aggregate::product& p) {
            return s.of<Sum>(plan.find(sum_of_products(a), p.items));
        };
        const int64_t *n = s.of<int64_t>(0), *x = sum(a.column);
        const Sum* xx = product(a.squares);
        if (!a.other) {
            const auto value = [=, op = a.op](uint32_t g) {
                return clean(measure_of(op, whole_sums{n[g], x[g], 0, xx[g], 0, 0}.total()));
            };
            return fill_at<type_row<TAL_F64>>(TAL_F64, value, n, x, xx);
        }
        const int64_t* y = sum(a.other);
        const Sum *yy = product(a.other_squares), *xy = product(a.products);
        const auto value = [=, op = a.op](uint32_t g) {
            return clean(measure_of(op, whole_sums{n[g], x[g], y[g], xx[g], yy[g], xy[g]}.total()));
        };
        return fill_at<type_row<TAL_F64>>(TAL_F64, value, n, x, y, xx, yy, xy);
    }

    ref measured_pairs(const aggregate& a) const {
        const auto* sums = groups.states.of<pair_sums>(plan.find(fold::pair, a.pairs.items));
        const auto value = [=, op = a.op](uint32_t g) {
            const auto [n, x, y, xx, yy, xy] = sums[g];
            return clean(measure_of(op, whole_sums{n, x, y, xx, yy, xy}.total()));
        };
        return fill_at<type_row<TAL_F64>>(TAL_F64, value, sums);
    }

    ref total_of(const std::vector<expression::term>& terms) const {
        const fold_states& s = groups.states;
        struct part {
            const int64_t* sum;
            int64_t stride; // an exact sum begins with its lower half
            uint64_t times;
        };
        std::vector<part> parts;
        for (const auto& [column, times] : terms) {
            const int wide = column ? plan.find(fold::wide, column) : -1;
            const int step = !column ? 0 : wide >= 0 ? wide : plan.find(fold::whole, column);
            parts.push_back({s.of<int64_t>(step), wide >= 0 ? 2 : 1, uint64_t(times)});
        }
        return fill_at<type_row<TAL_I64>>(TAL_I64, [all = std::span(parts)](uint32_t g) {
            uint64_t sum = 0;
            for (const part& p : all) sum += p.times * uint64_t(p.sum[g * p.stride]);
            return int64_t(sum);
        });
    }

    template <class T, class State>
    ref of_values(const aggregate& a, const State* state) const {
        const int64_t* count =
            may_lack_values(a, nulls) ? groups.states.of<int64_t>(plan.find(fold::values, a.column)) : nullptr;
        return fill_at<T>(
            T::code, [=](uint32_t g) { return !count || count[g] ? typename T::item(state[g]) : T::null(); }, state);
    }

    static double clean(double x) { return x == x ? x : type_row<TAL_F64>::null(); }

    template <class T, class State, class F>
    ref fill(int8_t type, const State* state, F&& f) const {
        return fill_at<T>(
            type, [state, f](uint32_t g) { return f(state[g]); }, state);
    }
    // f captures by value: what a closure refers to would be read again for every group. The states that it reads are
    // fetched ahead, as they may lie in no order.
    template <class T, class F, class... State>
    ref fill_at(int8_t type, F&& f, const State*... states) const {
        ref out = tal_vec_of_len(type, groups.count);
        if (out.failed()) return out;
        std::atomic<bool> nulls = false;
        bool ran = parallel_range(groups.count, [&, f](uint32_t, int64_t start, int64_t end) {
            auto* const to = tal_data<typename T::item>(out);
            const uint32_t* const state = groups.state.get();
            bool any = false;
            for (int64_t g = start; g < end; ++g) {
                [[maybe_unused]] const uint32_t soon = state[std::min(g + 32, end - 1)];
                (__builtin_prefetch(states + soon), ...);
                const auto x = typename T::item(f(state[g]));
                any |= T::is_null(x);
                to[g] = x;
            }
            if (any) nulls.store(true, std::memory_order_relaxed);
        });
        if (!ran) return tal_error("cancel", nullptr);
        if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
        return out;
    }

    const fold_plan& plan;
    const found_groups& groups;
    const item_source& source;
    const linear_sums& linear;
    const null_rule nulls;
};

ref product_or_null(tal_t* x) { return tal_vec_all_null(x) ? tal_typed_null(-TAL_F64) : prd_fn(x); }

bool takes_moments(agg op) {
    return takes_pairs(op) || op == agg::dev || op == agg::var || op == agg::sdev || op == agg::svar;
}

struct known_moments {
    std::map<std::pair<const tal_t*, const tal_t*>, std::vector<moments>> pairs; // of columns, by those
    moment_chunks chunks;
};

// One that is going to measure the column beside another, where no row lacks either.
const aggregate* find_pair(const aggregate& a, std::span<const aggregate> wanted) {
    const auto serves = [&](const aggregate& p) {
        return takes_pairs(p.op) && needs_values(p) && p.step < 0 && (p.column == a.column || p.other == a.column) &&
               !tal_may_have_nulls(p.column) && !tal_may_have_nulls(p.other);
    };
    const auto found = std::ranges::find_if(wanted, serves);
    return a.step >= 0 || found == wanted.end() ? nullptr : &*found;
}

// What deviations, variances, correlations and covariances of a few large groups follow from. Empty for other aggregates.
failure find_moments(const aggregate& a, std::span<const aggregate> wanted, const item_source& source,
                     const row_set& rows, const row_groups& numbers, known_moments* known, std::vector<moments>* out) {
    const bool pairs = takes_pairs(a.op);
    if (!takes_moments(a.op) || !is_measurable(a.column->type) || !measures_by_group(rows.count(), numbers.count))
        return {};
    if (has_exact_products(a.column->type) && (!pairs || has_exact_products(a.other->type))) return {};
    if (const aggregate* both = pairs ? nullptr : find_pair(a, wanted)) {
        std::vector<moments> found;
        if (failure problem = find_moments(*both, wanted, source, rows, numbers, known, &found)) return problem;
        for (const moments& m : found) {
            const bool left = both->other == a.column;
            out->push_back({.n = m.n, .mean_x = left ? m.mean_x : m.mean_y, .xx = left ? m.xx : m.yy});
        }
        if (!found.empty()) return {};
    }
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
        if (takes_pairs(a.op) && a.op != agg::cor && !std::isfinite(m.xy)) return std::nullopt; // the word knows better
        const double value = measure_of(a.op, m);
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
    const bool may_be_far = tal_width(x) == 8 && x->type != TAL_DATETIME;
    double* to = tal_data<double>(out);
    for (int64_t i = 0; i < x->len; i += part_items, to += part_items) {
        const int64_t n = std::min(part_items, x->len - i);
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
    for (const tal_t** v : {&x, &y}) {
        if (!*v || (*v)->type == TAL_F64) continue;
        if (!is_measurable((*v)->type) || (*v)->type == TAL_CHARV) return std::nullopt;
        ref& made = floats[v == &y] = known_floats(*v);
        if (!made) return std::nullopt;
        if (made.failed()) return made.share();
        *v = made;
    }
    std::atomic<bool> odd = false; // the words know better what infinities have in common
    ref found = measured_by_group(y ? y : x, y ? x : nullptr, groups, [&](const moments& m) {
        if (y && a.op != agg::cor && !std::isfinite(m.xy)) odd.store(true, std::memory_order_relaxed);
        return measure_of(a.op, m);
    });
    return odd ? std::nullopt : std::optional(std::move(found));
}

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
    default: return values_by_group(var_fn, arranged, groups);
    }
}

// A column for each of some aggregates; `made` has room for them, and may have some already.
failure from_values(std::span<const aggregate> some, std::span<const aggregate> wanted, const item_source& source,
                    const row_set& rows, const row_groups& numbers, null_rule nulls, known_moments* known,
                    std::optional<ref>* made) {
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
        const bool alike = k && reads_alike(some[k - 1], a);
        if (!alike) found_moments.clear();
        if (found_moments.empty()) {
            if (failure problem = find_moments(a, wanted, source, rows, numbers, known, &found_moments)) return problem;
        }
        if (a.op == agg::distinct) {
            const ref column = source.at(a, rows);
            made[k] = column.failed() ? column.share() : distinct_in_groups(column, numbers.group, numbers.count);
        } else if (a.op == agg::prd && (nulls == null_rule::word || !tal_may_have_nulls(a.column))) {
            const ref column = source.when_read(a, rows, &computed);
            made[k] = column.failed() ? column.share() : products_by_group(column, numbers, &known->chunks);
        }
        if (made[k]) continue;
        if (!(made[k] = from_moments(a, found_moments))) {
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
            const ref own = reorders(a) || columns[size_t(x)]->type == TAL_STR ? part.arranged(size_t(x)) : ref();
            const bool lacks = own.failed() || (!own && items_of(x).failed()) || (y >= 0 && items_of(y).failed());
            answers[k] = lacks ? tal_oom()
                               : values_of_part(a, own ? own.get() : items_of(x).get(),
                                                y >= 0 ? items_of(y).get() : nullptr, part.groups, nulls);
            if (k + 1 < left.size() && left[k + 1].x != x)
                std::ranges::fill(all, std::nullopt); // they are read no more
        }
    };
    const std::optional<ref> found = by_parts(columns, numbers, left.size(), answer);
    if (found && found->failed()) return found->share();
    for (size_t k = 0; k < left.size() && found; ++k) made[left[k].aggregate] = share(tal_items(*found)[k]);
    return {};
}

std::optional<ref> in_portions(int at_once, tal_t* const* keys, int key_count, const aggregate* wanted, int count,
                               const row_set& rows, null_rule nulls, const expression* computed, group_order order) {
    ref out = tal_list_new(key_count + count);
    for (int from = 0; from < count; from += at_once) {
        const std::optional<ref> got =
            aggregate_by(keys, key_count, wanted + from, std::min(at_once, count - from), rows, nulls, computed, order);
        if (!got) return std::nullopt;
        if (got->failed()) return got->share();
        for (int64_t k = from ? key_count : 0; k < (*got)->len; ++k)
            out = tal_list_append(std::move(out), tal_items(*got)[k]);
    }
    return out;
}

} // namespace

int8_t aggregate_type(agg op, int8_t column) {
    switch (op) {
    case agg::count:
    case agg::distinct:
    case agg::first_row:
    case agg::last_row: return TAL_I64;
    case agg::sum: return sum_type(column);
    case agg::min:
    case agg::max:
    case agg::first:
    case agg::last: return column;
    case agg::prd:
    case agg::med:
    case agg::top:
    case agg::bot: return 0;
    default: return TAL_F64;
    }
}

bool aggregate_admits(const aggregate& a, null_rule nulls) {
    if (a.op == agg::count || a.op == agg::last_row || a.op == agg::first_row) return true;
    if (!is_collection(a.column)) return false;
    if (a.op == agg::first || a.op == agg::last || a.op == agg::distinct) return true;
    const bool extreme = a.op == agg::min || a.op == agg::max;
    if (extreme && a.column->type == TAL_STR) return nulls == null_rule::report; // q compares character by character
    if (!tal_is_vector(a.column) || a.column->type > TAL_TIME) return false;
    if ((a.op == agg::top || a.op == agg::bot) && a.k < 0) return false;
    if (a.op == agg::med && a.column->type == TAL_CHARV) return false; // it may hold nulls that no mark tells of
    if (extreme) return true;
    type_class cls = class_of(a.column);
    if (cls == type_class::guid || cls == type_class::symbol) return false;
    if (chooses_row(a.op)) return is_collection(a.other);
    auto is_number = [](type_class c) {
        return c == type_class::integer || c == type_class::byte || c == type_class::boolean || c == type_class::real;
    };
    if (a.op == agg::prd) return is_number(cls);
    if (takes_pairs(a.op)) {
        return is_number(cls) && a.other && tal_is_vector(a.other) && a.other->type <= TAL_TIME &&
               is_number(class_of(a.other));
    }
    return a.op != agg::sum || cls != type_class::instant;
}

// How far the items of a column are from 0; nothing where one may be null, which nobody knows of columns in files.
static std::optional<double> greatest_distance(const tal_t* x) {
    if (!has_exact_products(x->type)) return std::nullopt;
    return with_type(x->type, [&]<class T>(type_tag<T>) -> std::optional<double> {
        if constexpr (std::is_integral_v<typename T::item>) {
            using item = typename T::item;
            const double most = double(std::numeric_limits<item>::max()) + 1;
            if (!tal_may_have_nulls(x) && (sizeof(item) < 4 || !x->len || is_in_pieces(x))) return most;
            if (!x->len || is_in_pieces(x)) return std::nullopt;
            std::atomic<int64_t> low = 0, high = 0;
            const bool ran = parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
                item least = 0, greatest = 0;
                for (const item v : std::span(tal_data<item>(x) + start, size_t(end - start)))
                    least = std::min(least, v), greatest = std::max(greatest, v);
                keep_least(low, int64_t(least));
                keep_greatest(high, int64_t(greatest));
            });
            if (!ran || (T::has_null && T::is_null(item(low)))) return std::nullopt;
            return double(std::max(-low, high.load()));
        }
        return std::nullopt;
    });
}

void add_products(expression* program, int64_t rows, aggregate* a, std::vector<ref>* kept, known_distances* distances) {
    if (!takes_moments(a->op)) return;
    const auto distance = [&](const tal_t* x) {
        const auto known = distances->find(x);
        return known != distances->end() ? known->second : distances->emplace(x, greatest_distance(x)).first->second;
    };
    const std::optional<double> far = distance(a->column), other_far = a->other && far ? distance(a->other) : far;
    if (!far || !other_far) return;
    const ref one = tal_i64(1);
    const auto product = [&](int x, int y) -> aggregate::product {
        const int wide = program->apply(tal_op::mul, x, program->constant(one)),
                  step = wide < 0 ? wide : program->apply(tal_op::mul, wide, y);
        if (step < 0 || program->type(step) != TAL_I64) return {};
        kept->push_back(program->vector_of(step, 0));
        return kept->back().failed() ? aggregate::product() : aggregate::product{kept->back(), step};
    };
    const int x = a->step >= 0 ? a->step : program->column(a->column), y = a->other ? program->column(a->other) : x;
    if (x < 0 || y < 0) return;
    a->long_sums = std::max(*far, *other_far) * std::max(*far, *other_far) * double(rows) < 0x1p62;
    if (a->other && a->long_sums && std::max(*far, *other_far) < 0x1p31) {
        const ref unit = tal_i64(pair_unit);
        const int high = program->apply(tal_op::mul, x, program->constant(unit)),
                  both = high < 0 ? high : program->apply(tal_op::add, high, y);
        if (both >= 0 && program->type(both) == TAL_I64) {
            kept->push_back(program->vector_of(both, 0));
            if (!kept->back().failed()) return void(a->pairs = {kept->back(), both});
        }
    }
    const aggregate::product squares = product(x, x);
    if (a->other) a->other_squares = product(y, y), a->products = product(x, y);
    if (!a->other || (a->other_squares.items && a->products.items)) a->squares = squares;
}

bool adds_up(const aggregate& a) {
    const bool place = a.op == agg::first || a.op == agg::last || a.op == agg::first_row || a.op == agg::last_row;
    return !place && !chooses_row(a.op) && !a.keeps_two && !needs_values(a);
}

std::optional<ref> aggregate_by(tal_t* const* key_columns, int key_count, const aggregate* wanted, int count,
                                const row_set& rows, null_rule nulls, const expression* computed, group_order order,
                                row_scan* scan) {
    fold_plan plan;
    for (int k = 0; k < count; ++k) {
        if (!aggregate_admits(wanted[k], nulls)) return std::nullopt;
        if (wanted[k].op == agg::avg) require(plan, wanted[k], nulls); // first: others share their sums
    }
    for (int k = 0; k < count; ++k) {
        if (wanted[k].step < 0) require(plan, wanted[k], nulls);
    }
    linear_sums linear;
    linear.open({wanted, size_t(count)}, computed, rows, &plan);
    for (int k = 0; k < count; ++k) {
        if (wanted[k].step >= 0 && !linear.terms_of(wanted[k])) require(plan, wanted[k], nulls);
    }
    // Where rows are dealt out to many groups, what is read of them is copied, and that is not to be too much at a time.
    const int at_once = key_count && !scan ? aggregate_limit : fold_plan::most_inputs - key_limit;
    if (plan.input_count() > at_once)
        return scan ? std::nullopt
                    : in_portions(at_once, key_columns, key_count, wanted, count, rows, nulls, computed, order);
    plan.counted = std::any_of(wanted, wanted + count, counts_rows);
    plan.numbered = std::any_of(wanted, wanted + count,
                                [](const aggregate& a) { return needs_values(a) && a.op != agg::distinct; });
    const bool distinct = std::any_of(wanted, wanted + count, [](const aggregate& a) { return a.op == agg::distinct; });
    key_codes keys;
    found_groups groups;
    tal_err_t status = keys.open(key_columns, key_count, rows);
    const item_source source(computed);
    if (!status && order == group_order::keys && !scan && std::all_of(wanted, wanted + count, has_plain_answer)) {
        const auto make = [&](const found_groups& some) {
            const result_column results(plan, some, source, linear, nulls);
            ref out = tal_list_new(key_count + count);
            for (const ref& key : some.values) out = tal_list_append(std::move(out), key);
            for (int k = 0; k < count; ++k) {
                ref column = results.make(wanted[k], rows);
                if (column.failed()) return column;
                out = tal_list_push(std::move(out), std::move(column));
            }
            return out;
        };
        if (ref answer = answer_in_parts(keys, plan, rows, computed, make)) return answer;
    }
    if (!status) status = find_groups(keys, key_count, order, plan, rows, computed, &groups, scan);
    if (status == TAL_ERR_TYPE || status == TAL_ERR_LIMIT) return std::nullopt; // keys that are no numbers
    if (status) return failure(status);

    ref out = tal_list_new(key_count + count);
    for (int k = 0; k < key_count && !out.failed(); ++k) {
        ref column = groups.key(keys, k);
        if (column.failed()) return column;
        out = tal_list_push(std::move(out), std::move(column));
    }
    const result_column results(plan, groups, source, linear, nulls);
    narrow_numbers narrow;
    row_groups numbers;
    known_moments measured;
    std::vector<std::optional<ref>> made(static_cast<size_t>(count)); // from the values of the groups
    for (int k = 0; k < count && !out.failed(); ++k) {
        const aggregate& a = wanted[k];
        std::optional<ref> column = std::move(made[size_t(k)]);
        if (!column && a.op == agg::distinct && a.step < 0) column = distinct_by_group(keys, groups, a.column, rows);
        if (!column && needs_values(a)) {
            if (!numbers.group) {
                const tal_err_t problem =
                    distinct ? number_rows(keys, groups, rows, &numbers) : narrow.open(keys, groups, rows, &numbers);
                if (problem) return failure(problem);
            }
            int end = k + 1;
            const bool few = rows.count() <= few_rows && a.op != agg::distinct;
            while (end < count && (reads_alike(wanted[end - 1], wanted[end]) ||
                                   (few && needs_values(wanted[end]) && wanted[end].op != agg::distinct)))
                ++end;
            std::optional<ref>* const here = &made[size_t(k)];
            if (failure problem = from_values({wanted + k, wanted + end}, {wanted, wanted + count}, source, rows,
                                              numbers, nulls, &measured, here))
                return problem;
            column = std::move(*here);
        } else if (!column) {
            column = results.make(a, rows);
        }
        if (!column || column->failed()) return column;
        out = tal_list_push(std::move(out), std::move(*column));
    }
    return out;
}
