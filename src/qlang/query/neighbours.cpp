// `update p:prev v,d:deltas w by s from t`: phrases that look at the row before or behind within a group. For each row the
// neighbour's place is found once, and what is left of the phrase works item by item, for all groups together.
#include "ops/rows/gather.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"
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
    if (q_carrier(f) == Q_PROJECTION && q_slot(f, Q_PROJ_FN) == xprev && is_distance(q_slot(f, Q_PROJ_ARGS)))
        return {q_slot(f, Q_PROJ_ARGS)->i64, nullptr, part[1]};
    if (q_carrier(f) == Q_DERIVED && q_fn_iter(f) == Q_PRIOR && q_slot(f, Q_DERIV_FN) == minus)
        return {1, q_slot(f, Q_DERIV_FN), part[1]};
    return {};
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
        if (!q_is_itemwise_call(phrase)) return ref();
        ref out = tal_list_append(tal_list_new(phrase->len), tal_items(phrase)[0]);
        for (int64_t i = 1; i < phrase->len; ++i) {
            ref part = settle(tal_items(phrase)[i]);
            if (!part || part.failed()) return part;
            out = tal_list_push(std::move(out), std::move(part));
        }
        return out;
    }

private:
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
            with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
                for (int64_t i = 0; i < n; ++i) {
                    if (place[i] < 0) tal_data<Item>(before)[i] = {};
                }
            });
            before = q_apply2(word.verb, column, before);
        }
        return before.failed() ? ref() : tal_list_push(tal_list_new(1), std::move(before));
    }

    // Of each row's neighbour in its group; -1 where there is none.
    bool find_places(int64_t by) {
        buffer<int64_t> next(n), last(groups.count());
        place = buffer<int64_t>(n);
        if (!place || !next || !last) return false;
        const uint32_t* group = groups.numbers.numbers();
        std::fill_n(last.get(), groups.count(), -1);
        const auto step = [&](int64_t i) { place[i] = next[i] = std::exchange(last[group[i]], i); };
        for (int64_t i = 0; i < n; ++i) step(by > 0 ? i : n - 1 - i);
        for (int64_t more = std::abs(by) - 1; more > 0; --more) { // those farther away are neighbours of neighbours
            for (int64_t i = 0; i < n; ++i) place[i] = place[i] < 0 ? -1 : next[place[i]];
        }
        return !tal_interrupted();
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
