// `distinct v`, `asc v`, `avg 1_-1_asc v`: words that look at nothing but the items of a column, one around the other, for
// each group on all threads. And `","sv text`, which joins them.
#include <algorithm>
#include <cstring>
#include <string>

#include "ops/groups/by_values.h"
#include "ops/groups/group.h"
#include "ops/groups/group_parts.h"
#include "ops/groups/ordered_items.h"
#include "ops/rows/texts.h"
#include "qlang/ops/sets.h"
#include "qlang/ops/take.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/values/items.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_row.h"

namespace {

// A word of `avg 1_-1_asc v`, as it is called for each group.
struct group_word {
    tal_unary_fn f;
    tal_t* dropped = nullptr; // `-1_`; else null
    q_sorts sorts = q_sorts::no;
    std::optional<agg> total; // that adds up, in any order
};

// The words around a column, the innermost first: those that look at nothing but its items. None where there are others.
std::vector<group_word> words_around(const tal_t** phrase, const q_source& source) {
    std::vector<group_word> words;
    for (; !q_is_column(*phrase, source); *phrase = tal_items(*phrase)[(*phrase)->len - 1]) {
        const q_op_row* word = q_word_of(*phrase, source);
        if (!word) return {};
        if ((*phrase)->len == 3) {
            tal_t* const count = tal_items(*phrase)[1];
            if (!word->calls(q_drop) || !count || count->type != -TAL_I64 || tal_atom_is_null(count)) return {};
            words.push_back({nullptr, count});
            continue;
        }
        const q_op_spec& form = word->monadic;
        const q_group_rule& total = form.by_group;
        const bool plain = form.sorts != q_sorts::no || (total.count && words.empty()); // a total is the last
        const tal_unary_fn f = form.any_thread ? form.f1 : !plain ? nullptr : form.f1 ? form.f1 : form.plain1;
        if (!f) return {};
        words.push_back({f, nullptr, form.sorts});
        if (total.count && !total.columns && (total.ops[0] == agg::sum || total.ops[0] == agg::avg))
            words.back().total = total.ops[0];
    }
    std::ranges::reverse(words);
    return words;
}

// What they say of some items, one after the other.
ref answer(ref items, std::span<const group_word> words) {
    for (const group_word& word : words) {
        items = word.f ? word.f(items) : q_drop(word.dropped, items);
        if (!items) return q_err(Q_ERR_TYPE);
        if (items.failed()) break;
    }
    return items;
}

// Whether the order of the items is only there to drop some at its ends, before what is left adds up.
bool only_trims(std::span<const group_word> words) {
    return words.size() > 2 && words.front().sorts != q_sorts::no && words.back().total &&
           std::all_of(words.begin() + 1, words.end() - 1, [](const group_word& w) { return w.dropped; });
}

// Where the item lies that comes first in an order. Several are looked at side by side.
template <class Item, class Order>
Item* first_of(std::span<Item> all, Order before) {
    constexpr size_t lanes = 64 / sizeof(Item);
    Item least[lanes];
    std::fill_n(least, lanes, all[0]);
    size_t i = 0;
    for (; i + lanes <= all.size(); i += lanes) {
        for (size_t k = 0; k < lanes; ++k) least[k] = before(all[i + k], least[k]) ? all[i + k] : least[k];
    }
    for (; i < all.size(); ++i) least[0] = before(all[i], least[0]) ? all[i] : least[0];
    return &*std::ranges::find(all, *std::min_element(least, least + lanes, before));
}

// Moves the k items that come first in an order to the front.
template <class Item, class Order>
void bring_first(std::span<Item> all, int64_t k, Order before) {
    constexpr int64_t few = 2; // are found sooner one by one
    if (k > few) return std::nth_element(all.begin(), all.begin() + k, all.end(), before);
    for (int64_t i = 0; i < k; ++i) std::swap(all[size_t(i)], *first_of(all.subspan(size_t(i)), before));
}

// How many of the least and of the greatest of n items such words drop.
trimming dropped(int64_t n, std::span<const group_word> words) {
    int64_t from = 0, end = n; // of what stays, when they are in order
    for (const group_word& word : words.subspan(1, words.size() - 2)) {
        const int64_t more = word.dropped->i64;
        if (more >= 0) from += std::min(more, end - from);
        else end -= more < from - end ? end - from : -more;
    }
    const bool down = words.front().sorts == q_sorts::downwards;
    return {down ? n - end : from, down ? from : n - end, words.back().total == agg::avg};
}

// The items without those, in any order. False, and all are there, where they have to be sorted.
bool trim(tal_t* items, std::span<const group_word> words) {
    const auto [least, greatest, mean] = dropped(items->len, words);
    const int64_t left = items->len - least - greatest;
    return with_type(items->type, [&, least = least, greatest = greatest]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::guid || T::cls == type_class::symbol) {
            return false;
        } else {
            using item = typename T::item;
            const std::span<item> all(tal_data<item>(items), size_t(items->len));
            bool nulls = false; // no order of numbers knows them
            for (const item x : all) nulls |= T::is_null(x);
            if (nulls) return false;
            bring_first(all, least, std::less<item>());
            const std::span<item> others = all.subspan(size_t(least));
            bring_first(others, greatest, std::greater<item>());
            std::move(others.begin() + greatest, others.end(), all.begin());
            items->len = left;
            return true;
        }
    });
}

// `","sv text`
std::optional<ref> joined_by_group(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    const q_op_row* const word = q_word_of(phrase, scope.source);
    std::string_view separator;
    if (!word || phrase->len != 3 || !word->is("sv") || !q_text_of(tal_items(phrase)[1], &separator) ||
        !q_is_column(tal_items(phrase)[2], scope.source))
        return std::nullopt;
    const ref column = *scope.column(tal_items(phrase)[2]->i64);
    if (column.failed() || column->type != TAL_STR) return std::nullopt;
    if (std::optional<ref> joined = texts_joined_by_group(column, groups.numbers, separator)) return joined;
    const ref arranged = arrange(column, groups.numbers);
    if (arranged.failed()) return arranged.share();
    const texts all(arranged);
    const int64_t* const start = groups.numbers.start.get();
    return build_texts_in_parts(groups.count(), 256, [&](text_builder& out, int64_t g, int64_t end) {
        for (std::string text; g < end; ++g) {
            const int64_t first = start[g], behind = start[g + 1];
            size_t size = size_t(behind - first - 1) * separator.size();
            for (int64_t i = first; i < behind; ++i) size += all[i].size();
            if (text.size() < size) text.resize(2 * size);
            char* const to = copy_text(text.data(), all[first]);
            copy_texts(to, first + 1, behind, separator, [&](char* at, int64_t i) { return copy_text(at, all[i]); });
            out.add({text.data(), size});
        }
    });
}

} // namespace

std::optional<ref> q_by_words(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    if (scope.count() < q_few_rows) return std::nullopt;
    if (std::optional<ref> joined = joined_by_group(phrase, scope, groups)) return joined;
    const std::vector<group_word> words = words_around(&phrase, scope.source);
    const ref column = words.empty() ? ref() : *scope.column(phrase->i64);
    if (!column || column.failed() || !tal_is_vector(column) || column->type > TAL_TIME) return std::nullopt;
    if (words.front().f == q_distinct) {
        std::optional<ref> lists = distinct_lists(column, groups.numbers);
        if (lists && (lists->failed() || words.size() == 1)) return lists;
        if (lists) {
            ref values = q_map_numbers(groups.count(), [&](int64_t g) {
                return answer(share(tal_items(*lists)[g]), std::span(words).subspan(1));
            });
            return values.failed() ? std::nullopt : std::optional(std::move(values));
        }
    }
    const bool trims = only_trims(words);
    if (trims) {
        if (std::optional<ref> totals = trimmed_totals(column, groups.numbers, dropped(column->len, words)))
            return totals;
    }
    // Of each group of a part, in the order of the groups.
    const auto answers_of = [&](tal_t* arranged, const row_groups& numbers) {
        const int64_t* const start = numbers.start.get();
        return q_map_numbers(numbers.count, [&](int64_t g) {
            const int64_t n = start[g + 1] - start[g], width = tal_width(arranged);
            ref items = tal_vec_like(arranged, n); // its own, as the answer may be the same vector
            if (items.failed()) return items;
            std::memcpy(tal_data<char>(items), tal_data<char>(arranged) + start[g] * width, size_t(n * width));
            if (tal_may_have_nulls(arranged)) items->attrs |= TAL_ATTR_HAS_NULLS;
            std::span<const group_word> left(words);
            if (trims && trim(items, left)) left = left.last(1);
            return answer(std::move(items), left);
        });
    };
    const std::optional<ref> all =
        by_parts({&column, 1}, groups.numbers, 1, [&](const group_part& part, std::optional<ref>* made) {
            group_part::items items = part.read(0);
            ref values = items.failed() ? ref() : answers_of(items.get(), part.groups);
            if (values && !values.failed()) *made = std::move(values);
        });
    if (!all) return std::nullopt; // a group tells best why
    return all->failed() ? all->share() : share(tal_items(*all)[0]);
}
