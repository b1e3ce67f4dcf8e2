/*
 * Calls a function for one row after the other and joins its answers into a column.
 * rows_of_phrase, which phrase_scope sets and restores, gives the number of rows and the limits on
 * which of them need an answer; without it the function gets one plain call. wanted_rows turns the
 * limits into a flag for each row, call_by_row calls f for the flagged rows and fills in the
 * others, and for_all_rows lifts the limits around its own call.
 */
#include "lang/query/by_row.h"

#include <algorithm>
#include <vector>

#include "interpreter/results.h"
#include "lang/code.h"
#include "lang/evaluate.h"
#include "lang/query/column_use.h"
#include "ops/rows/gather.h"

namespace {

// Whether somebody wants to know the answer for each row; empty when that is so for all.
failure wanted_rows(const phrase_rows& rows, std::vector<uint8_t>* out) {
    // The parts of the chain are combined by "and": a row stays wanted only if no part rules it
    // out. If no part has flags or a row set, `out` stays empty.
    for (const phrase_rows* part = &rows; part; part = part->around) {
        if (!part->flags && !part->some) continue;
        if (out->empty()) out->assign(size_t(rows.count), 1);
        for (int64_t i = 0; part->flags && i < rows.count; ++i) (*out)[size_t(i)] &= part->flags[i] == part->chosen;
        if (!part->some) continue;
        const ref numbers = part->some->numbers();
        if (numbers.failed()) return numbers.share();
        std::vector<uint8_t> asked(size_t(rows.count), 0);
        for (const int64_t row : items<int64_t>(numbers)) asked[size_t(row)] = 1;
        for (size_t i = 0; i < asked.size(); ++i) (*out)[i] &= asked[i];
    }
    return {};
}

ref call_by_row(tal_t** args, int64_t n) {
    const phrase_rows* rows = rows_of_phrase;
    tal_t *f = args[0], **given = args + 1;
    const auto has_rows = [&](const tal_t* x) { return rows && is_collection(x) && x->len == rows->count; };
    tal_t** column = std::find_if(given, args + n, has_rows);
    if (column == args + n) return call_fn(f, given, n - 1);
    if (rows->count == 0) { // nobody says of which type the answers would be
        if (f->type != TAL_LAMBDA) return tal_vec_new(TAL_STR, 0);
        return tal_is_vector(*column) && (*column)->type != TAL_ENUM ? tal_vec_like(*column, 0) : tal_list_new(0);
    }

    std::vector<uint8_t> wanted;
    if (failure problem = wanted_rows(*rows, &wanted)) return problem;
    results answers(wanted.empty() ? rows->count : std::count(wanted.begin(), wanted.end(), 1));
    std::vector<val_out> cells(static_cast<size_t>(n - 1));
    ref places = wanted.empty() ? ref() : tal_vec_of_len(TAL_I64, rows->count);
    if (places.failed()) return places;
    int64_t called = 0;
    for (int64_t i = 0; i < rows->count; ++i) {
        // Unwanted rows point at place 0, the first answer, so that gather has something to put
        // there. With wanted 0 1 0 1 and answers a b, places are 0 0 0 1 and the column is a a a
        // b.
        if (places) tal_data<int64_t>(places)[i] = wanted[size_t(i)] ? called : 0;
        if (places && !wanted[size_t(i)]) continue;
        ++called;
        for (int64_t k = 0; k < n - 1; ++k)
            cells[size_t(k)] = has_rows(given[k]) ? item_of(given[k], i) : val::from(given[k]);
        if (!answers.add(apply_value(f, cells.data(), n - 1))) break;
    }
    ref values = answers.done();
    if (values.failed() || !places || called == rows->count) return values;
    if (called == 0) { // nobody looks at it: it only has to be as long
        // The column returned below has the right length, but its type says nothing about f's
        // answers, hence the mark.
        for (const phrase_rows* part = rows; part; part = part->around) part->nobody_called = true;
        return share(*column);
    }
    return gather(values, tal_data<int64_t>(places), places->len);
}

ref call_by_row_or_group(tal_t** args, int64_t n) {
    const bool once = rows_of_phrase && rows_of_phrase->is_group;
    return once ? call_fn(args[0], args + 1, n - 1) : call_by_row(args, n);
}

ref for_all_rows(tal_t* column) {
    const phrase_rows* some = rows_of_phrase;
    if (!some) return call_fn(column, nullptr, 0);
    // Without flags, row set or a part around it, wanted_rows finds no limit here, so call_by_row
    // calls for each row.
    const phrase_rows all{.count = some->count, .is_group = some->is_group};
    const phrase_scope scope(all);
    return call_fn(column, nullptr, 0);
}

} // namespace

ref word_by_row() { return in_queries(column_use::by_item, tal_fn_vary("by row", 0, call_by_row)); }
ref word_by_row_or_group() {
    return in_queries(column_use::by_item, tal_fn_vary("by row or group", 0, call_by_row_or_group));
}
bool calls_by_row(const tal_t* form) {
    if (form->type != TAL_LIST || form->len == 0 || tal_stack_is_short()) return false;
    // Body pointers are compared, so the head must be the function value itself; a symbol naming
    // it does not match.
    const tal_t* head = tal_items(form)[0];
    const tal_vary_fn word = head->type == TAL_VARY ? tal_fn_body_n(head) : nullptr;
    return word == call_by_row || word == call_by_row_or_group ||
           std::ranges::any_of(items<tal_t*>(const_cast<tal_t*>(form)), calls_by_row);
}

ref word_of_all_rows() { return in_queries(column_use::by_item, tal_fn_unary("of all rows", 0, for_all_rows)); }
