// `3#v`, `-2 sublist v`, `v 5` and `last -1_v` by group: those rows are met soon, and nobody looks at the others.
#include <algorithm>

#include "ops/groups/leading_rows.h"
#include "ops/rows/gather.h"
#include "qlang/ops/take.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/values/word_row.h"

namespace {

// Answers a phrase that needs a few rows near one end of each group without building the whole
// groups. rows_wanted turns the phrase into a column, a count for each group and flags. q_by_place
// then lets find_ends number those rows for all groups, and gathers them as a list or as one item
// for each group. Where it gives nullopt, the phrase is left to the caller.
struct wanted_rows {
    const tal_t* column = nullptr; // null for other phrases
    int64_t count = 0;             // of each group
    bool last = false;             // from its end
    bool repeated = false;         // begins again in groups that have fewer
    bool one = false;              // only that farthest from the end
};

// 0 stands for whatever cannot be used: no long constant, a null, or a number beyond
// leading_rows::most. A constant 0 looks the same, so callers refuse it too.
int64_t number_of(const tal_t* x) {
    return x && x->type == -TAL_I64 && !tal_atom_is_null(x) && std::abs(x->i64) <= leading_rows::most ? x->i64 : 0;
}

wanted_rows rows_wanted(const tal_t* phrase, const q_source& source) {
    tal_t* const* const part = tal_items(phrase);
    const q_op_row* const word = q_word_of(phrase, source);
    if (phrase->len == 3 && word && q_is_column(part[2], source)) { // `3#v`
        const int64_t n = number_of(part[1]);
        const bool take = word->calls(q_take);
        if (n && (take || word->is("sublist"))) return {part[2], std::abs(n), n < 0, take};
    }
    const bool applied = phrase->len == 3 && word && word->is("@");
    if (phrase->len == 2 + applied && q_is_column(part[applied], source)) { // `v 5`
        const int64_t n = number_of(part[applied + 1]);
        // Places count from 0, so `v 5` needs six rows of each group and takes the last of them.
        // The strict limit keeps n + 1 within leading_rows::most.
        if (n > 0 && n < leading_rows::most) return {part[applied], n + 1, false, false, true};
    }
    const q_known_total end = phrase->len == 2 ? q_total_of(phrase, source) : q_known_total();
    const tal_t* const rest = end ? end.args[0] : nullptr;
    const q_op_row* const drop = q_word_of(rest, source);
    if (drop && rest->len == 3 && drop->calls(q_drop) && q_is_column(tal_items(rest)[2], source)) { // `first 2_v`
        const int64_t n = number_of(tal_items(rest)[1]);
        const bool last = n < 0 && end.rule->ops[0] == agg::last;
        // `first 2_v` is the third item from the start, and `last -1_v` the second from the end.
        // Other pairs, such as `last 2_v`, depend on the size of the group and are refused.
        if (std::abs(n) < leading_rows::most && (last || (n > 0 && end.rule->ops[0] == agg::first)))
            return {tal_items(rest)[2], std::abs(n) + 1, last, false, true};
    }
    return {};
}

} // namespace

std::optional<ref> q_by_place(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    const wanted_rows wanted = rows_wanted(phrase, scope.source);
    const int64_t count = groups.count();
    // At most a quarter of the rows may be asked for: 100 groups with 3 rows each need a scope of
    // at least 1200 rows.
    if (!wanted.column || scope.count() < q_few_rows || count * wanted.count > scope.count() / 4) return std::nullopt;
    const ref column = *scope.column(wanted.column->i64);
    if (column.failed() || !tal_is_vector(column) || column->type > TAL_TIME || column->type == TAL_CHARV)
        return std::nullopt;
    buffer<int64_t> rows;
    if (find_ends(groups.numbers, wanted.count, wanted.last, &rows)) return std::nullopt;
    if (!wanted.one) return lists_of_rows(column, groups.numbers, rows, {wanted.count, wanted.repeated, wanted.last});
    // The row numbers are packed in place. Group g reads at g * count or behind it, so nothing is
    // overwritten before it is read. From the end, the farthest row is the first of its group's
    // stretch.
    for (int64_t g = 0; g < count; ++g) { // `first` and `last` find nothing where others are missing
        const bool there = groups.numbers.size(g) >= wanted.count;
        rows[g] = there ? rows[g * wanted.count + (wanted.last ? 0 : wanted.count - 1)] : -1;
    }
    return gather(column, rows.get(), count);
}
