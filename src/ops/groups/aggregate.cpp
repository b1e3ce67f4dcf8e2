// What the wanted aggregates need of each row becomes one plan of folds, in which equal folds stand once
// (`require`). `find_groups` runs it in one pass over the rows, and `result_column` reads the answers out of the
// states. Aggregates that need all values of a group, such as medians, are made afterwards (`find_group_values`).
#include "ops/groups/aggregate.h"

#include <algorithm>
#include <atomic>

#include "mem/extremes.h"
#include "ops/groups/by_values.h"
#include "ops/groups/group_values.h"
#include "ops/groups/result_column.h"
#include "ops/totals/whole_sums.h"
#include "runtime/pool.h"

namespace {

// Narrow items add up in a wider type, bytes even in longs; other types keep their own.
int8_t sum_type(int8_t type) {
    if (type == TAL_B8 || type == TAL_I16 || type == TAL_CHARV) return TAL_I32;
    return type == TAL_U8 ? int8_t(TAL_I64) : type;
}

type_class class_of(const tal_t* column) { return type_infos[column->type].cls; }

// Up to so many are laid out by group for several aggregates at once, whatever these read.
constexpr int64_t few_rows = 1 << 22;

// Turns one aggregate into the folds it reads its answer from. Aggregates that need all values of
// a group add nothing here, as they are made later from numbered rows.
void require(fold_plan& plan, const aggregate& a, null_rule nulls) {
    tal_t* x = a.column;
    if (needs_values(a)) return;
    auto need = [&](fold what) { plan.need(what, x, a.step); };
    // The count of values lets the result tell a group of nothing but nulls from one with values.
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
        // Averages of 8-byte integers need the wide sum. A sum of the same column can be read from
        // that wide sum too, so it asks for a whole one only if no wide one is planned yet. That
        // is why `aggregate_by` calls this for averages first.
        bool real = x->type == TAL_F32 || x->type == TAL_F64 || x->type == TAL_DATETIME;
        if (real) need(fold::real);
        else if (a.op == agg::avg && tal_width(x) == 8) need(fold::wide);
        else if (plan.find(fold::wide, x) < 0) need(fold::whole);
        // An average divides by the number of values, which differs from the number of rows once
        // there are nulls.
        if (a.op == agg::avg && tal_may_have_nulls(x)) need(fold::values);
        break;
    }
    default:
        // One fold over the packed pairs stands in for the separate sums and products, so nothing
        // else is asked for.
        if (a.pairs.items) return void(plan.need(fold::pair, a.pairs.items, a.pairs.step));
        // Moments follow from the sum of each side, the sums of squares and, with two sides, the
        // sum of products. Only aggregates with such products get here, since `needs_values` has
        // turned the others away.
        need(fold::whole);
        if (a.other) plan.need(fold::whole, a.other);
        for (const aggregate::product& p : {a.squares, a.other_squares, a.products}) {
            if (p.items) plan.need(sum_of_products(a), p.items, p.step);
        }
    }
}

// Whether the states tell it, as items that can be copied.
bool has_plain_answer(const aggregate& a) {
    // Where a row is chosen, the items copied are those of the other column. Without a column the
    // answer is a row number, which is always plain.
    const tal_t* const read = chooses_row(a.op) ? a.other : a.column;
    return !needs_values(a) && !a.keeps_two && (adds_up(a) || !read || (tal_is_vector(read) && read->type != TAL_STR));
}

// Whether its result takes more than its own states.
bool counts_rows(const aggregate& a) {
    return needs_values(a) || a.squares.items || a.op == agg::count || a.op == agg::avg ||
           (a.op == agg::sum && a.step >= 0) || a.keeps_two;
}

// Runs `aggregate_by` on up to `at_once` aggregates at a time and joins the columns: 40 aggregates
// at 16 a time make portions of 16, 16 and 8. Columns are joined by position, so each portion has
// to list the groups in the same order.
std::optional<ref> in_portions(int at_once, tal_t* const* keys, int key_count, const aggregate* wanted, int count,
                               const row_set& rows, null_rule nulls, const expression* computed, group_order order) {
    ref out = tal_list_new(key_count + count);
    for (int from = 0; from < count; from += at_once) {
        const std::optional<ref> got =
            aggregate_by(keys, key_count, wanted + from, std::min(at_once, count - from), rows, nulls, computed, order);
        // One portion that is not admitted leaves the whole request unanswered, and the columns
        // made so far are dropped.
        if (!got) return std::nullopt;
        if (got->failed()) return got->share();
        // Each portion brings the key columns again; only those of the first are kept.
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
    // These come first because they may have no column, and the checks below read it.
    if (a.op == agg::count || a.op == agg::last_row || a.op == agg::first_row) return true;
    if (!is_collection(a.column)) return false;
    if (a.op == agg::first || a.op == agg::last || a.op == agg::distinct) return true;
    const bool extreme = a.op == agg::min || a.op == agg::max;
    if (extreme && a.column->type == TAL_STR) return nulls == null_rule::report; // q compares character by character
    if (!tal_is_vector(a.column) || a.column->type > TAL_TIME) return false;
    if ((a.op == agg::top || a.op == agg::bot) && a.k < 0) return false;
    if (a.op == agg::med && a.column->type == TAL_CHARV) return false; // it may hold nulls that no mark tells of
    // Extremes only compare, so they are admitted before the classes that cannot be added up are
    // turned away.
    if (extreme) return true;
    type_class cls = class_of(a.column);
    if (cls == type_class::guid || cls == type_class::symbol) return false;
    if (chooses_row(a.op)) return is_collection(a.other);
    auto is_number = [](type_class c) {
        return c == type_class::integer || c == type_class::byte || c == type_class::boolean || c == type_class::real;
    };
    if (a.op == agg::prd) return is_number(cls);
    // Both sides must be vectors of numbers; a missing other side is refused rather than read.
    if (takes_pairs(a.op)) {
        return is_number(cls) && a.other && tal_is_vector(a.other) && a.other->type <= TAL_TIME &&
               is_number(class_of(a.other));
    }
    // Instants cannot be summed, though other aggregates, such as averages, take them.
    return a.op != agg::sum || cls != type_class::instant;
}

// How far the items of a column are from 0; nothing where one may be null, which nobody knows of columns in files.
static std::optional<double> greatest_distance(const tal_t* x) {
    if (!has_exact_products(x->type)) return std::nullopt;
    return with_type(x->type, [&]<class T>(type_tag<T>) -> std::optional<double> {
        if constexpr (std::is_integral_v<typename T::item>) {
            using item = typename T::item;
            // The negative side reaches one further than the positive one: for 16-bit items the
            // bound is 32767 + 1 = 32768.
            const double most = double(std::numeric_limits<item>::max()) + 1;
            // Without nulls the bound of the type will do for narrow items, and for columns that
            // are empty or in pieces, so nothing is read. Other columns are scanned below, but one
            // that may have nulls and is empty or in pieces gets no answer.
            if (!tal_may_have_nulls(x) && (sizeof(item) < 4 || !x->len || is_in_pieces(x))) return most;
            if (!x->len || is_in_pieces(x)) return std::nullopt;
            std::atomic<int64_t> low = 0, high = 0;
            const bool ran = parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
                // Both begin at 0, so `least` is never above 0 and `greatest` never below it, even
                // where all items have one sign.
                item least = 0, greatest = 0;
                for (const item v : std::span(tal_data<item>(x) + start, size_t(end - start)))
                    least = std::min(least, v), greatest = std::max(greatest, v);
                keep_least(low, int64_t(least));
                keep_greatest(high, int64_t(greatest));
            });
            // Only the least item is tested, which is enough where the null is the least value of
            // its type. A scan that was broken off proves nothing and gives no bound either.
            if (!ran || (T::has_null && T::is_null(item(low)))) return std::nullopt;
            // Items from -7 to 3 give 7.
            return double(std::max(-low, high.load()));
        }
        return std::nullopt;
    });
}

// Leaves the aggregate as it was whenever a step is refused or a distance is unknown;
// `needs_values` then holds, and it is computed from all values of a group instead.
void add_products(expression* program, int64_t rows, aggregate* a, std::vector<ref>* kept, known_distances* distances) {
    if (!takes_moments(a->op)) return;
    // A column without a bound is remembered as well, so it is not scanned again for the next
    // aggregate.
    const auto distance = [&](const tal_t* x) {
        const auto known = distances->find(x);
        return known != distances->end() ? known->second : distances->emplace(x, greatest_distance(x)).first->second;
    };
    // The other column is looked at only if the first has a bound, since one without is enough to
    // give up.
    const std::optional<double> far = distance(a->column), other_far = a->other && far ? distance(a->other) : far;
    if (!far || !other_far) return;
    const ref one = tal_i64(1);
    const auto product = [&](int x, int y) -> aggregate::product {
        // Multiplying by a long 1 first widens the items, so that the product itself is taken in
        // longs and not in a narrow type.
        const int wide = program->apply(tal_op::mul, x, program->constant(one)),
                  step = wide < 0 ? wide : program->apply(tal_op::mul, wide, y);
        if (step < 0 || program->type(step) != TAL_I64) return {};
        // The aggregate only borrows the vector, so `kept` holds the reference. The pointer stays
        // good when `kept` grows, because it points at the object and not at the entry.
        kept->push_back(program->vector_of(step, 0));
        return kept->back().failed() ? aggregate::product() : aggregate::product{kept->back(), step};
    };
    const int x = a->step >= 0 ? a->step : program->column(a->column), y = a->other ? program->column(a->other) : x;
    if (x < 0 || y < 0) return;
    // No sum can exceed the greatest distance squared times the number of rows. With distance 1000
    // and a million rows that is 10^12, far below 2^62, so longs hold it; otherwise the sums are
    // wide.
    a->long_sums = std::max(*far, *other_far) * std::max(*far, *other_far) * double(rows) < 0x1p62;
    // Both numbers go into one item, x times `pair_unit` plus y. This needs distances below 2^31
    // and sums that fit in longs; where the steps are refused, the separate products below are
    // tried.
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
    // `squares` is set last and only if the other products exist, because `adds_products` judges
    // by it. Half a set would otherwise pass for a complete one.
    if (!a->other || (a->other_squares.items && a->products.items)) a->squares = squares;
}

bool adds_up(const aggregate& a) {
    const bool place = a.op == agg::first || a.op == agg::last || a.op == agg::first_row || a.op == agg::last_row;
    return !place && !chooses_row(a.op) && !a.keeps_two && !needs_values(a);
}

// First the folds are planned, then the rows are read once to find the groups, and then the
// columns are made one after another. An empty answer means that something is not admitted and the
// caller has to find another way; an error is returned as a failed value.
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
        // Steps that `linear` can put together from its terms need no folds of their own.
        if (wanted[k].step >= 0 && !linear.terms_of(wanted[k])) require(plan, wanted[k], nulls);
    }
    // Where rows are dealt out to many groups, what is read of them is copied, and that is not to be too much at a time.
    const int at_once = key_count && !scan ? aggregate_limit : fold_plan::most_inputs - key_limit;
    // A scan finds its rows on the way and is not repeated for portions, so too many inputs are
    // refused there.
    if (plan.input_count() > at_once)
        return scan ? std::nullopt
                    : in_portions(at_once, key_columns, key_count, wanted, count, rows, nulls, computed, order);
    plan.counted = std::any_of(wanted, wanted + count, counts_rows);
    // Rows are numbered later from what the pass remembers of them, which costs room, so it is
    // asked for only where the values of groups are needed.
    plan.numbered = std::any_of(wanted, wanted + count,
                                [](const aggregate& a) { return needs_values(a) && a.op != agg::distinct; });
    const bool distinct = std::any_of(wanted, wanted + count, [](const aggregate& a) { return a.op == agg::distinct; });
    key_codes keys;
    found_groups groups;
    tal_err_t status = keys.open(key_columns, key_count, rows);
    const aggregate_source source(computed);
    // The short way makes finished columns for some of the groups at a time, which needs answers
    // that can be copied as plain items. If it gives nothing, the general way below begins afresh.
    if (!status && order == group_order::keys && !scan && std::all_of(wanted, wanted + count, has_plain_answer)) {
        const auto make = [&](const found_groups& some) {
            const group_states states{plan, some, source, linear, nulls};
            ref out = tal_list_new(key_count + count);
            for (const ref& key : some.values) out = tal_list_append(std::move(out), key);
            for (int k = 0; k < count; ++k) {
                ref column = result_column(wanted[k], states, rows);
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
    const group_states states{plan, groups, source, linear, nulls};
    // `numbers.group` may be a column that `narrow` fills when it is read, so `narrow` has to live
    // longer. Declared first, it is destroyed after `numbers`.
    narrow_numbers narrow;
    row_groups numbers;
    known_moments measured;
    std::vector<std::optional<ref>> made(static_cast<size_t>(count)); // from the values of the groups
    for (int k = 0; k < count && !out.failed(); ++k) {
        const aggregate& a = wanted[k];
        // An earlier aggregate may have made this column along with its own.
        std::optional<ref> column = std::move(made[size_t(k)]);
        if (!column && a.op == agg::distinct && a.step < 0) column = distinct_by_group(keys, groups, a.column, rows);
        if (!column && needs_values(a)) {
            // Rows are numbered once, when the first aggregate needs it, and all later ones share
            // the numbers.
            if (!numbers.group) {
                const tal_err_t problem =
                    distinct ? number_rows(keys, groups, rows, &numbers) : narrow.open(keys, groups, rows, &numbers);
                if (problem) return failure(problem);
            }
            // Neighbours that read the same columns are computed together, as the values then need
            // laying out once. With few rows the run also takes in neighbours that read other
            // columns, but it ends at the first aggregate that needs no values or is `distinct`.
            int end = k + 1;
            const bool few = rows.count() <= few_rows && a.op != agg::distinct;
            while (end < count && (reads_alike(wanted[end - 1], wanted[end]) ||
                                   (few && needs_values(wanted[end]) && wanted[end].op != agg::distinct)))
                ++end;
            // The run fills the places from k up to `end`; the first is taken right away and the
            // others when the loop reaches them.
            std::optional<ref>* const here = &made[size_t(k)];
            if (failure problem = find_group_values({wanted + k, wanted + end}, {wanted, wanted + count}, source, rows,
                                                    numbers, nulls, &measured, here))
                return problem;
            column = std::move(*here);
        } else if (!column) {
            column = result_column(a, states, rows);
        }
        if (!column || column->failed()) return column;
        out = tal_list_push(std::move(out), std::move(*column));
    }
    return out;
}
