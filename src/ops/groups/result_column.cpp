/*
 * Turns the folded states of groups into result columns, one item for each group. The aggregate's
 * word decides which steps of the fold plan are looked up, and their states go through a small
 * function into the new column. States need not lie in the order of the groups: groups.state leads
 * from a group to its state, and the functions are given the number of the state. Columns are
 * filled in parallel, so a failure may be a cancelled run as well as lack of memory.
 */
#include "ops/groups/result_column.h"

#include <atomic>

#include "ops/rows/gather.h"
#include "ops/totals/whole_sums.h"
#include "runtime/pool.h"

namespace {

class state_reader : group_states {
public:
    // The base holds references to the plan, groups, source and linear sums, so these have to live
    // as long as the reader.
    explicit state_reader(const group_states& states) : group_states(states) {}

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
            // The fold keeps 32-bit places among the rows looked at, which rows_at turns into row
            // numbers of the table.
            ref row = rows_at(rows, s.of<uint32_t>(step), [](uint32_t place) { return place; });
            if (row.failed()) return row;
            // The row's number is itself the answer for first_row and last_row; for first and last
            // the source gives the item in that row.
            return number ? std::move(row) : source.at(a, row_set::list(std::move(row), rows.table_rows()));
        }
        case agg::beside_least:
        case agg::beside_greatest: {
            // The place is kept beside the least or greatest item of x, but the answer is the item
            // of the other column in that row.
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
                // Guids and symbols have no least or greatest here. Floats are folded as doubles
                // and all else as 64-bit integers, whatever the column's own width, so the state
                // has to be read with that type.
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
            // The sums of products lie in 64 or in more bits, and reading them with the wrong type
            // would mix up neighbouring states.
            return a.long_sums ? measured<int64_t>(a) : measured<wide_total>(a);
        }
    }

private:
    // The numbers of the rows at these places among all that were looked at; null for none.
    template <class State, class F>
    ref rows_at(const row_set& rows, const State* state, F place) const {
        int64_t start;
        rows.is_span(&start);
        // A place counts from the start of the span: place 5 of a span that starts at row 100 is
        // row 105.
        ref row = fill<type_row<TAL_I64>>(TAL_I64, state, [start, place](const State& s) {
            return place(s) == no_place ? type_row<TAL_I64>::null() : start + place(s);
        });
        // With a list of rows, what was found is a position in the list. For the rows 4 9 20,
        // position 1 becomes row 9.
        if (!rows.listed() || row.failed()) return row;
        const ref listed = rows.numbers();
        return listed.failed() ? listed.share() : gather(listed, tal_data<int64_t>(row), groups.count);
    }

    ref total(const aggregate& a) const {
        tal_t* x = a.column;
        const fold_states& s = groups.states;
        // A sum may have been folded in one of three forms: as a real total, in wide or in 64-bit
        // whole numbers. A step that the plan lacks has a negative number, which the choices below
        // rely on.
        int real = plan.find(fold::real, x), wide = plan.find(fold::wide, x), whole = plan.find(fold::whole, x);
        // Sums that are put together from those of other columns have no step of their own to
        // read, so this comes before the other ways.
        if (const auto* terms = linear.terms_of(a)) return total_of(*terms);
        if (a.op == agg::sum) {
            return with_type(aggregate_type(agg::sum, x->type), [&]<class T>(type_tag<T>) -> ref {
                using item = typename T::item;
                if constexpr (T::cls == type_class::guid) {
                    return tal_error("type", nullptr);
                } else if constexpr (T::is_float) {
                    return fill<T>(T::code, s.of<real_total>(real),
                                   [](const real_total& v) { return clean(v.value()); });
                } else { // beyond the type's range there is no sum
                    // The cast back shows whether the value fits: 3000000000 does not survive as a
                    // 32-bit item and becomes null.
                    auto narrow = [](int64_t v) { return v == item(v) ? item(v) : T::null(); };
                    if (wide >= 0)
                        return fill<T>(T::code, s.of<wide_total>(wide),
                                       [&](wide_total v) { return narrow(int64_t(v)); });
                    return fill<T>(T::code, s.of<int64_t>(whole), narrow);
                }
            });
        }
        // The divisor is the number of items that are no null. Where the column can have none,
        // step 0, which counts rows, is the same number.
        int values = tal_may_have_nulls(x) ? plan.find(fold::values, x) : 0;
        const int64_t* count = s.of<int64_t>(values);
        auto mean = [&](auto* state, auto&& number) {
            const auto value = [=](uint32_t g) {
                // A group without values has a null mean, and nothing is divided by zero.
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

    // Each group gets a vector of its own, with the greatest item first. The fold keeps just two
    // items, the source of all that is written here.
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
                    // The states may lie anywhere, so those of the group 32 ahead are fetched
                    // early; the minimum keeps the look within this task's groups.
                    const uint32_t soon = groups.state[std::min(g + 32, end - 1)];
                    __builtin_prefetch(&found[soon]), __builtin_prefetch(&rows[soon]);
                    const two_largest<item> both = found[groups.state[g]];
                    const int64_t kept = std::min(a.k, groups.rows(g));
                    // For a group with the single row 7 and k = 2, the answer is 7 7 with repeats
                    // and 7 without. The rows 7 and 9 give 9 7 either way.
                    ref best = tal_vec_of_len(T::code, a.repeats ? a.k : kept);
                    // Leaves only this task; the others see the flag before their next group.
                    if (best.failed()) return oom.store(true, std::memory_order_relaxed);
                    for (int64_t i = 0; i < best->len; ++i)
                        tal_data<item>(best)[i] = i && kept > 1 ? both.second : both.first;
                    if constexpr (T::has_null) { // which come last
                        // As nulls come last, the last item alone tells whether there are any.
                        if (best->len && T::is_null(tal_data<item>(best)[best->len - 1]))
                            best->attrs |= TAL_ATTR_HAS_NULLS;
                    }
                    // The list takes over the vector. Each group writes its own slot, so the tasks
                    // need no lock.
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
        // With one column the sums of the other are zero. The items 1 2 3 give n = 3, x = 6 and xx
        // = 14.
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
            // One state has all six sums, and the names are bound by position, so their order must
            // be that of the fields of pair_sums.
            const auto [n, x, y, xx, yy, xy] = sums[g];
            return clean(measure_of(op, whole_sums{n, x, y, xx, yy, xy}.total()));
        };
        return fill_at<type_row<TAL_F64>>(TAL_F64, value, sums);
    }

    // Adds up a linear expression from the sums of its columns. For 2 * x + 3 over 4 rows whose x
    // sum to 10, the terms give 2 * 10 + 3 * 4 = 32.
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
            // A term without a column is a constant, so it is multiplied by the number of rows,
            // which is step 0.
            const int step = !column ? 0 : wide >= 0 ? wide : plan.find(fold::whole, column);
            parts.push_back({s.of<int64_t>(step), wide >= 0 ? 2 : 1, uint64_t(times)});
        }
        // The span refers to parts, which outlives the call, as fill_at is done when it returns.
        return fill_at<type_row<TAL_I64>>(TAL_I64, [all = std::span(parts)](uint32_t g) {
            uint64_t sum = 0;
            // Unsigned numbers wrap around without undefined behaviour. Modulo 2^64 the lower
            // halves are enough: the result is right whenever the whole total fits into 64 bits,
            // even if a single term does not.
            for (const part& p : all) sum += p.times * uint64_t(p.sum[g * p.stride]);
            return int64_t(sum);
        });
    }

    template <class T, class State>
    ref of_values(const aggregate& a, const State* state) const {
        // A group that had only nulls still holds what the fold began with, so its count of values
        // decides. A null pointer here means that no group can lack values.
        const int64_t* count =
            may_lack_values(a, nulls) ? groups.states.of<int64_t>(plan.find(fold::values, a.column)) : nullptr;
        return fill_at<T>(
            T::code, [=](uint32_t g) { return !count || count[g] ? typename T::item(state[g]) : T::null(); }, state);
    }

    // Only a NaN differs from itself, so every NaN becomes the one null of doubles.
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
            // Kept apart for each task, so that the shared flag is written once at most and not
            // for every null.
            bool any = false;
            for (int64_t g = start; g < end; ++g) {
                [[maybe_unused]] const uint32_t soon = state[std::min(g + 32, end - 1)];
                (__builtin_prefetch(states + soon), ...);
                // f is given the number of the state, not that of the group; all state arrays,
                // counts included, are read with it.
                const auto x = typename T::item(f(state[g]));
                any |= T::is_null(x);
                to[g] = x;
            }
            if (any) nulls.store(true, std::memory_order_relaxed);
        });
        if (!ran) return tal_error("cancel", nullptr);
        // The relaxed stores are enough, as the tasks have ended before the flag is read.
        if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
        return out;
    }
};

} // namespace

ref result_column(const aggregate& wanted, const group_states& states, const row_set& rows) {
    return state_reader(states).make(wanted, rows);
}
