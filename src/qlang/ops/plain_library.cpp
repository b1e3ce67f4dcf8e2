/*
 * Computes library words directly on plain operands with the sorting, taking and totalling
 * functions of the program. An empty ref tells the caller that a case is not handled here, and
 * several functions turn a failed step into it as well. Words that are near each other share their
 * work: any and all differ in the flag they look for, xrank divides what rank gives, and the two
 * table sorts use one helper. Nothing is kept between calls, and the larger loops for rank and
 * xrank run through each_step and parallel_range.
 */
#include "qlang/ops/plain_library.h"

#include <algorithm>

#include "ops/order/sort.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sort.h"
#include "qlang/ops/take.h"
#include "qlang/ops/total_words.h"
#include "qlang/values/attribute.h"
#include "qlang/values/names.h"
#include "qlang/values/tables.h"
#include "runtime/each_step.h"
#include "runtime/pool.h"

namespace {

template <bool Any>
ref some(tal_t* x) {
    // One search serves both words: any looks for a 1 and all for a 0. In 1 0 1 both are found, so
    // any is true and all is false. In an empty vector neither is, which makes any false and all
    // true.
    const ref flags = x->type == TAL_B8 || x->type == -TAL_B8 ? share(x) : q_dollar_cast(TAL_B8, x);
    // What is no boolean vector by now, such as a boolean atom or a failed cast, is the answer
    // itself.
    if (flags.failed() || flags->type != TAL_B8) return flags.share();
    const std::span all = items<uint8_t>(flags);
    return tal_bool(std::ranges::find(all, uint8_t(Any)) != all.end() ? Any : !Any);
}

// A null long is not taken for a number.
bool is_long(const tal_t* x) { return x->type == -TAL_I64 && x->i64 != type_row<TAL_I64>::null(); }

// So many items, but no more than there are.
ref begin(int64_t n, tal_t* y) {
    const int64_t most = y->type < 0 ? 1 : y->len;
    // A take of more than there is would start again from the first item, so the count is limited:
    // 5 of 3 items becomes 3, and -5 becomes -3, counted from the end.
    const ref count = tal_i64(std::clamp(n, -most, most));
    return q_take(count, y);
}

ref rows_in_order(tal_t* names, tal_t* table, bool descending) {
    const ref order = q_order_of_few(names, table, descending);
    // An empty order and a failed one are treated alike: the sort is not done here.
    if (!order || order.failed()) return {};
    std::optional<ref> sorted = q_table_at(table, order);
    return sorted && !sorted->failed() ? std::move(*sorted) : ref();
}

} // namespace

ref plain_any(tal_t* x) { return some<true>(x); }
ref plain_all(tal_t* x) { return some<false>(x); }

ref plain_asc(tal_t* x) {
    if (x->type < 0) return share(x);
    const ref sorted = asc_fn(x);
    return sorted.failed() ? ref() : q_attr_stamp_sorted(sorted);
}
ref plain_rank(tal_t* x) {
    constexpr int64_t few = 16; // each is sooner compared with all others
    if (x->type < 0) return {};
    ref ranks = tal_vec_of_len(TAL_I64, x->len);
    if (ranks.failed()) return {};
    int64_t* const rank = tal_data<int64_t>(ranks);
    if (x->type == TAL_I64 && x->len <= few) {
        const int64_t* const item = tal_data<int64_t>(x);
        for (int64_t i = 0; i < x->len; ++i) {
            rank[i] = 0;
            // Equal items keep their order, since those before i count when equal and those behind
            // it do not: 3 1 3 has the ranks 1 0 2.
            for (int64_t k = 0; k < x->len; ++k) rank[i] += k < i ? item[k] <= item[i] : item[k] < item[i];
        }
        return ranks;
    }
    const ref order = q_iasc(x);
    if (order.failed()) return {};
    const int64_t* const row = tal_data<int64_t>(order);
    // order tells which item comes i-th, and this turns it round. It names each position once, so
    // the steps write to different places.
    return each_step(x->len, [=](int64_t i) { rank[row[i]] = i; }) ? std::move(ranks) : ref();
}
ref plain_desc(tal_t* x) { return x->type < 0 ? share(x) : desc_fn(x); }

ref plain_differ(tal_t* x) {
    if (x->type < 0 || !x->len) return {};
    ref flags = tal_vec_of_len(TAL_B8, x->len);
    if (flags.failed()) return {};
    const bool done = with_items(x, [&]<class T>(type_tag<T>) {
        if constexpr (T::is_float) return false; // nearly the same is the same
        const auto* item = tal_data<typename T::item>(x);
        uint8_t* differs = tal_data<uint8_t>(flags);
        // The first item has none before it and counts as different; the check for an empty vector
        // above makes this write possible.
        differs[0] = 1;
        for (int64_t i = 1; i < x->len; ++i) differs[i] = !(item[i] == item[i - 1]);
        return true;
    });
    return done ? std::move(flags) : ref();
}

ref plain_med(tal_t* x) {
    ref middle = x->type < 0 ? ref() : middle_fn(x);
    // A null median is not given as an answer, but left to the word's text.
    return middle && tal_is_null(middle) ? ref() : std::move(middle);
}

ref plain_rand(tal_t* x) {
    const ref one = tal_i64(1), drawn = q_roll(one, x);
    return drawn.failed() ? ref() : q_first(drawn);
}

ref plain_sublist(tal_t* x, tal_t* y) {
    if (is_long(x)) return begin(x->i64, y);
    // A pair is a start and a count: 2 3 on 10 20 30 40 50 60 drops two items and gives 30 40 50.
    // A count beyond the end is cut by begin.
    if (x->type != TAL_I64 || x->len != 2 || y->type < 0) return {};
    const std::span range = items<int64_t>(x);
    // The two numbers are wrapped as atoms so that is_long can refuse a null in either place.
    const ref start = tal_i64(range[0]), count = tal_i64(range[1]);
    if (!is_long(start) || !is_long(count) || range[1] < 0) return {};
    const ref rest = q_drop(start, y);
    return rest.failed() ? ref() : begin(range[1], rest);
}

ref plain_wsum(tal_t* x, tal_t* y) {
    tal_t* args[] = {x, y};
    ref product;
    q_wsum_columns(args, &product);
    return !product || product.failed() ? ref() : q_sum(product);
}

ref plain_xrank(tal_t* x, tal_t* y) {
    constexpr int64_t most = 1 << 30; // that any rank can be multiplied by
    if (!is_long(x) || x->i64 <= 0 || x->i64 > most) return {};
    ref ranks = plain_rank(y);
    if (!ranks || ranks.failed()) return ranks;
    const auto count = uint64_t(ranks->len), parts = uint64_t(x->i64);
    const bool done =
        parallel_range(ranks->len, [=, rank = tal_data<uint64_t>(ranks)](uint32_t, int64_t i, int64_t end) {
            // The product comes before the division: ranks 0 to 4 in 2 parts give 0 0 0 1 1. With
            // at most 2^30 parts, it fits into 64 bits for ranks below 2^34. No items means no
            // step, and so no division by 0.
            for (; i < end; ++i) rank[i] = rank[i] * parts / count;
        });
    return done ? std::move(ranks) : ref();
}

ref plain_xasc(tal_t* names, tal_t* table) {
    ref sorted = rows_in_order(names, table, false);
    if (!sorted) return sorted;
    // The sorted mark goes to the first named column, as further ones are in order just among rows
    // where it is equal.
    tal_t* const first = tal_table_get_col(sorted, q_name_at(names, 0));
    return q_attr_stamp_sorted(first).failed() ? ref() : std::move(sorted);
}
ref plain_xdesc(tal_t* names, tal_t* table) { return rows_in_order(names, table, true); }
