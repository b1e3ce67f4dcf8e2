// `update p:prev v,d:deltas w,c:sums v by s from t`: phrases that look at other rows of a group. For each row the place of
// its neighbour is found once, running totals go over the groups side by side, and what is left of the phrase works item
// by item, for all groups together.
#include "ops/groups/group_parts.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "qlang/behaviour/sort.h"
#include "qlang/ops/plain_library.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/function_values.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"
#include "runtime/each_step.h"
#include "runtime/interrupt.h"
#include "vec/sym.h"

namespace {

// A word for a neighbour: `prev`, `next`, `2 xprev`, or a verb between each item and the one before, as `deltas` is.
struct neighbour_word {
    int64_t by = 0;         // how many rows before; 0 for other words
    tal_t* verb = nullptr;  // between the items
    tal_t* items = nullptr; // the tree of what it looks at
};

constexpr int64_t farthest = 8;

bool is_distance(const tal_t* x) { return x && x->type == -TAL_I64 && x->i64 && std::abs(x->i64) <= farthest; }

neighbour_word word_in(const tal_t* call, const q_source& source) {
    tal_t* const* part = tal_items(call);
    const tal_t *xprev = q_registry_lookup_name("xprev", 2), *minus = q_registry_lookup_name("-", 2);
    if (call->len == 3)
        return part[0] == xprev && is_distance(part[1]) ? neighbour_word{part[1]->i64, nullptr, part[2]}
                                                        : neighbour_word();
    if (call->len != 2 || !part[0]) return {};
    const tal_t* f = part[0];
    if (f->type == -TAL_SYM)
        f = source.has(f->i64) ? nullptr : q_env_dotq(f->i64); // nobody can give it another meaning
    if (const int64_t by = q_distance_of(f); by && std::abs(by) <= farthest) return {by, nullptr, part[1]};
    if (q_carrier(f) == Q_DERIVED && q_fn_iter(f) == Q_PRIOR && q_slot(f, Q_DERIV_FN) == minus)
        return {1, q_slot(f, Q_DERIV_FN), part[1]};
    return {};
}

// Small groups are not sorted one by one: in the order of all rows, those of a group are in theirs.
ref ranks_by_group(tal_t* column, const row_groups& groups) {
    const ref order = q_iasc(column), ranks = tal_vec_of_len(TAL_I64, column->len),
              numbers = row_set::all(column->len).column(groups.group);
    auto next = buffer<int64_t>::zeroed(groups.count);
    if (order.failed()) return order.share();
    if (ranks.failed() || numbers.failed() || !next) return tal_oom();
    const bool ran =
        each_step(column->len, [row = tal_data<int64_t>(order), group = tal_data<uint32_t>(numbers), next = next.get(),
                                rank = tal_data<int64_t>(ranks)](int64_t i) { rank[row[i]] = next[group[row[i]]]++; });
    return ran ? ranks.share() : q_err(Q_ERR_STOP);
}

// What a word such as `sums` answers for each group of a column, where the rows are; with a window, one such as `mavg`.
// Nothing for other words.
std::optional<ref> run_by_group(const q_op_row* row, tal_t* window, const ref& column, const row_groups& groups) {
    if (!row || !tal_is_vector(column) || column->type > TAL_TIME) return std::nullopt;
    if (!window && row->monadic.plain1 == plain_rank) {
        constexpr int64_t small = 64;
        return groups.count > column->len / small ? ranks_by_group(column, groups)
                                                  : items_by_group(column, groups, plain_rank);
    }
    if (window && row->dyadic.plain2 == plain_xrank)
        return items_by_group(column, groups, [window](tal_t* x) { return plain_xrank(window, x); });
    if (row->family != q_family::map) return std::nullopt;
    const q_op_spec& form = row->form(window ? 2 : 1);
    if (window ? !form.f2 || !tal_is_atom(window) : !form.f1) return std::nullopt;
    return items_by_group(column, groups, [&](tal_t* x) { return window ? form.f2(window, x) : form.f1(x); });
}

class neighbours {
public:
    neighbours(q_scope& scope, const q_groups& groups) : scope(scope), groups(groups), n(scope.count()) {}

    // The phrase with the values of such calls in their place. Null where it is not made of them, of columns, and of words
    // that work item by item.
    ref settle(tal_t* phrase) {
        bool reads = false;
        if (q_is_itemwise(phrase, scope.source, &reads)) return share(phrase);
        if (!phrase || phrase->type != TAL_LIST || phrase->len < 2) return ref();
        if (const neighbour_word word = word_in(phrase, scope.source); word.by) return values_of(word);
        if (!q_is_itemwise_call(phrase)) return running(phrase);
        ref out = tal_list_append(tal_list_new(phrase->len), tal_items(phrase)[0]);
        for (int64_t i = 1; i < phrase->len; ++i) {
            ref part = settle(tal_items(phrase)[i]);
            if (!part || part.failed()) return part;
            out = tal_list_push(std::move(out), std::move(part));
        }
        return out;
    }

private:
    // `sums v` and `5 mavg v`. Few rows are looked at group by group in no more time.
    ref running(const tal_t* phrase) {
        tal_t *const *part = tal_items(phrase), *items = part[phrase->len - 1];
        bool reads = false, varies = false;
        if (phrase->len > 3 || n < q_few_rows || !q_is_itemwise(items, scope.source, &reads) || !reads) return ref();
        ref window;
        if (phrase->len == 3) {
            if (!q_is_itemwise(part[1], scope.source, &varies) || varies) return ref();
            window = scope.eval(part[1]);
            if (window.failed()) return ref();
        }
        const ref column = scope.eval(items);
        if (column.failed() || !tal_is_vector(column) || column->len != n) return ref();
        std::optional<ref> values = run_by_group(q_word_of(phrase, scope.source), window, column, groups.numbers);
        return values && !values->failed() ? tal_list_push(tal_list_new(1), std::move(*values)) : ref();
    }

    ref values_of(const neighbour_word& word) {
        bool reads = false;
        if (!q_is_itemwise(word.items, scope.source, &reads) || !reads) return ref();
        const ref column = scope.eval(word.items);
        if (column.failed() || !tal_is_vector(column) || column->type > TAL_TIME || column->len != n) return ref();
        if (!find_places(word.by)) return ref();
        ref before = gather(column, place.get(), n);
        if (word.verb && !before.failed()) {
            // A group's first item stands beside a 0 of its type.
            if (column->type == TAL_SYM || column->type == TAL_GUID || column->type == TAL_CHARV) return ref();
            const bool ran = with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
                return parallel_range(
                    n, [to = tal_data<Item>(before), at = place.get()](uint32_t, int64_t i, int64_t end) {
                        for (; i < end; ++i) to[i] = at[i] < 0 ? Item{} : to[i];
                    });
            });
            if (!ran) return ref();
            before = q_apply2(word.verb, column, before);
        }
        return before.failed() ? ref() : tal_list_push(tal_list_new(1), std::move(before));
    }

    // Of each row's neighbour in its group; -1 where there is none. The rows are cut into chunks, and each begins with what
    // those before it, or behind it, leave of every group.
    bool find_places(int64_t by) {
        const int64_t count = groups.count(), threads = n < parallel_items ? 1 : tal_pool_threads(),
                      chunks = count > n / threads / 4 ? 1 : threads, chunk = (n + chunks - 1) / chunks;
        buffer<int64_t> next(n), last(chunks * count);
        place = buffer<int64_t>(n);
        const ref numbers = row_set::all(n).column(groups.numbers.group);
        if (!place || !next || !last || numbers.failed()) return false;
        const uint32_t* const group = tal_data<uint32_t>(numbers);
        std::fill_n(last.get(), chunks * count, -1);
        const auto each_row = [&](int64_t c, auto f) {
            const int64_t start = c * chunk, end = std::min(n, start + chunk);
            if (by > 0)
                for (int64_t i = start; i < end; ++i) f(i);
            else
                for (int64_t i = end; i-- > start;) f(i);
        };
        bool ran = chunks == 1 || parallel_each(chunks, [&](uint32_t, int64_t c) {
                       each_row(c, [group, mine = &last[c * count]](int64_t i) { mine[group[i]] = i; });
                   });
        std::vector<int64_t> open(size_t(chunks > 1 ? count : 0), -1);
        for (int64_t k = 0; k < chunks && chunks > 1; ++k) {
            int64_t* const mine = &last[(by > 0 ? k : chunks - 1 - k) * count];
            for (int64_t g = 0; g < count; ++g)
                mine[g] = std::exchange(open[size_t(g)], mine[g] < 0 ? open[size_t(g)] : mine[g]);
        }
        ran = ran && parallel_each(chunks, [&](uint32_t, int64_t c) {
                  each_row(c, [group, mine = &last[c * count], a = place.get(), b = next.get()](int64_t i) {
                      a[i] = b[i] = std::exchange(mine[group[i]], i);
                  });
              });
        for (int64_t more = std::abs(by) - 1; more > 0 && ran;
             --more) { // those farther away are neighbours of neighbours
            ran = parallel_range(n, [to = place.get(), from = next.get()](uint32_t, int64_t i, int64_t end) {
                for (; i < end; ++i) to[i] = to[i] < 0 ? -1 : from[to[i]];
            });
        }
        return ran && !tal_interrupted();
    }

    q_scope& scope;
    const q_groups& groups;
    const int64_t n;
    buffer<int64_t> place;
};

} // namespace

std::optional<ref> q_by_neighbours(tal_t* phrase, q_scope& scope, const q_groups& groups) {
    if (q_query_plain || groups.count() < 2 || scope.source.is_dict() || phrase->type != TAL_LIST) return std::nullopt;
    const ref settled = neighbours(scope, groups).settle(phrase);
    if (!settled || settled.failed() || settled.get() == phrase) return std::nullopt;
    ref value = scope.eval(settled);
    if (value.failed() || !tal_is_vector(value) || value->len != scope.count()) return std::nullopt;
    return value;
}
