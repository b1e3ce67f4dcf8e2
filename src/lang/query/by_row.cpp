#include "lang/query/by_row.h"

#include <algorithm>
#include <vector>

#include "interpreter/results.h"
#include "lang/code.h"
#include "lang/evaluate.h"
#include "ops/rows/gather.h"

namespace {

// Whether somebody wants to know the answer for each row; empty when that is so for all.
failure wanted_rows(const phrase_rows& rows, std::vector<uint8_t>* out) {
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
    if (std::none_of(given, args + n, has_rows)) return call_fn(f, given, n - 1);

    std::vector<uint8_t> wanted;
    if (failure problem = wanted_rows(*rows, &wanted)) return problem;
    results answers(wanted.empty() ? rows->count : std::count(wanted.begin(), wanted.end(), 1));
    std::vector<val_out> cells(static_cast<size_t>(n - 1));
    ref places = wanted.empty() ? ref() : tal_vec_of_len(TAL_I64, rows->count);
    if (places.failed()) return places;
    int64_t called = 0;
    for (int64_t i = 0; i < rows->count; ++i) {
        if (places) tal_data<int64_t>(places)[i] = wanted[size_t(i)] ? called : 0;
        if (places && !wanted[size_t(i)]) continue;
        ++called;
        for (int64_t k = 0; k < n - 1; ++k)
            cells[size_t(k)] = has_rows(given[k]) ? item_of(given[k], i) : val::from(given[k]);
        if (!answers.add(apply_value(f, cells.data(), n - 1))) break;
    }
    ref values = answers.done();
    if (values.failed() || !places || called == rows->count) return values;
    if (called == 0) return tal_typed_null(-TAL_I64); // nobody looks at it
    return gather(values, tal_data<int64_t>(places), places->len);
}

ref call_by_row_or_group(tal_t** args, int64_t n) {
    const bool once = rows_of_phrase && rows_of_phrase->is_group;
    return once ? call_fn(args[0], args + 1, n - 1) : call_by_row(args, n);
}

} // namespace

ref word_by_row() { return tal_fn_vary("by row", 0, call_by_row); }
ref word_by_row_or_group() { return tal_fn_vary("by row or group", 0, call_by_row_or_group); }
