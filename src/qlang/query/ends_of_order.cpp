// Phrases that would sort the items of each group, or look through them, for the sake of a few: the engine finds those of all
// groups at once.
#include "ops/groups/group.h"
#include "ops/groups/group_parts.h"
#include "ops/groups/leading_rows.h"
#include "ops/index/topk.h"
#include "ops/items/cast.h"
#include "ops/rows/gather.h"
#include "ops/totals/middle.h"
#include "ops/totals/real_reader.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/sort.h"
#include "qlang/ops/arithmetic.h"
#include "qlang/ops/group_items.h"
#include "qlang/ops/meta.h"
#include "qlang/ops/plain_library.h"
#include "qlang/ops/take.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/simpler_phrases.h"
#include "qlang/run/queries.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"

// Answers phrases that take a few items of a sorted order, or what stands beside them, without
// sorting each group by itself. Each recognizer checks the shape of a phrase, evaluates the values
// that are ordered and hands them to a search over all groups. The grouped q_by_order tries them
// in turn and takes the first answer; the other one treats the rows in force as one list. Nullopt
// or a null ref means that the phrase is left to others, while a failed ref is an answer that
// carries the error. rows_of_rank and q_rows_below_rank use the same searches for conditions on
// ranks.
std::optional<q_sorted_items> q_first_sorted(const tal_t* phrase, q_scope& scope) {
    const q_op_row* take = q_word_of(phrase, scope.source);
    if (!take || phrase->len != 3) return std::nullopt;
    const bool repeated = take->calls(q_take);
    tal_t *how_many = tal_items(phrase)[1], *sorted = tal_items(phrase)[2];
    if (!repeated && !take->is("sublist")) return std::nullopt;
    const q_op_row* sort = q_word_of(sorted, scope.source);
    const q_sorts way = sort && sorted->len == 2 ? sort->monadic.sorts : q_sorts::no;
    if (way == q_sorts::no) return std::nullopt;
    bool depends = false, reads = false;
    tal_t* const items = tal_items(sorted)[1];
    // The count must not read rows, as it is evaluated once and then holds for all groups. The
    // sorted items must read them, or there would be no item for each row.
    if (!q_is_itemwise(how_many, scope.source, &depends) || depends || !q_is_itemwise(items, scope.source, &reads) ||
        !reads)
        return std::nullopt;
    const ref count = scope.eval(how_many);
    extremes wanted{0, way == q_sorts::downwards, false, repeated};
    // A negative count, as in `-2#desc v`, takes from the other end of the order and is refused.
    // Zero passes here.
    if (count.failed() || count->type >= 0 || tal_atom_is_null(count) || !q_type_count_i64(count, &wanted.count) ||
        wanted.count < 0)
        return std::nullopt;
    return q_sorted_items{items, wanted};
}

namespace {

// The items themselves; null for other phrases.
ref sorted_items(const tal_t* phrase, q_scope& scope, extremes* wanted) {
    const std::optional<q_sorted_items> sorted = q_first_sorted(phrase, scope);
    // An evaluation that fails also gives null, so the error is not reported from here and the
    // phrase goes on to the other recognizers.
    if (!sorted) return ref();
    *wanted = sorted->wanted;
    ref column = scope.eval(sorted->items);
    // The numbers of the groups go by the rows of the scope, so a column of another length could
    // not be matched with them.
    return column.failed() || !is_collection(column) || column->len != scope.count() ? ref() : std::move(column);
}

// These phrases for all groups at once.
std::optional<ref> first_sorted(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    extremes wanted{0, false};
    const ref column = sorted_items(phrase, scope, &wanted);
    // Text and other general lists stop here, as do symbols, guids and characters on the next
    // line.
    if (!column || !tal_is_vector(column) || column->type > TAL_TIME) return std::nullopt;
    if (column->type == TAL_SYM || column->type == TAL_GUID || column->type == TAL_CHARV) return std::nullopt;
    const tal_t* const items = tal_items(tal_items(phrase)[2])[1];
    row_groups few;
    // If likely_extremes can narrow the rows to candidates, it also fills `few` with the groups of
    // those alone, and the two must be used together. Otherwise the whole column is arranged by
    // group, part by part.
    ref likely = likely_extremes(column, groups.numbers, wanted, &few), found;
    if (likely) {
        found = likely.failed() ? std::move(likely) : extremes_by_group(likely, few, wanted);
    } else {
        const auto of_part = [&](const group_part& part, std::optional<ref>* answer) {
            const ref arranged = part.arranged(0);
            *answer = arranged.failed() ? arranged.share() : extremes_by_group(arranged, part.groups, wanted);
        };
        const std::optional<ref> all = by_parts({&column, 1}, groups.numbers, 1, of_part);
        if (!all) return std::nullopt;
        found = all->failed() ? all->share() : share(tal_items(*all)[0]);
    }
    // `asc` marks what it sorts, which is lost when less or more is taken. A window of one item stays as it is.
    const int64_t least = items->type == -TAL_SYM && column->len > 1 ? 2 : 1;
    // Nothing is marked for `desc`. Of `3 sublist asc v`, a group of 2 rows keeps both and is
    // marked, while a group of 5 loses two and is not. With `3#asc v` the group of 2 is repeated
    // to 3 items, so the lengths differ and it stays unmarked.
    for (int64_t g = 0; g < groups.count() && !wanted.largest && !found.failed(); ++g) {
        tal_t* const all = tal_items(found)[g];
        if (all->len >= least && all->len == groups.numbers.size(g)) all->attrs |= TAL_ATTR_SORTED;
    }
    return found;
}

// Whether a phrase is a word that gives one end of its argument: 1 for the first item, -1 for the last, 0 for others.
int end_of(const tal_t* phrase, const q_source& source) {
    const q_op_row* word = q_word_of(phrase, source);
    // A count of 0 means that the word has no form by groups, so ops[0] is read only behind this
    // test. The word is known by that operation, not by its name.
    if (!word || phrase->len != 2 || !word->monadic.by_group.count) return 0;
    const agg op = word->monadic.by_group.ops[0];
    return op == agg::first ? 1 : op == agg::last ? -1 : 0;
}

} // namespace

// Three shapes come to the same answer: `first desc v`, `w first idesc v` and `w v?max v`. Nothing
// is evaluated here. The last member is true for the sorting shapes, in whose order nulls take
// part, and false for `max` and `min`, which pass over them.
std::optional<q_beside_extreme> q_extreme_beside(const tal_t* phrase, const q_source& source) {
    const bool applied = phrase && phrase->type == TAL_LIST && phrase->len == 2;
    if (applied && end_of(phrase, source) == 1) { // `first desc v` stands beside itself
        const tal_t* const sorted = tal_items(phrase)[1];
        const q_op_row* const sort = q_word_of(sorted, source);
        const q_sorts way = sort && sorted->len == 2 ? sort->monadic.sorts : q_sorts::no;
        if (way == q_sorts::no || !q_is_column(tal_items(sorted)[1], source)) return std::nullopt;
        const int64_t column = tal_items(sorted)[1]->i64;
        return q_beside_extreme{column, column, way == q_sorts::downwards, true};
    }
    if (!applied || !q_is_column(tal_items(phrase)[0], source)) return std::nullopt;
    const int64_t from = tal_items(phrase)[0]->i64;
    const tal_t* const place = tal_items(phrase)[1];
    if (end_of(place, source) == 1) { // `first idesc v`
        const tal_t* const order = tal_items(place)[1];
        const q_op_row* const word = q_word_of(order, source);
        if (!word || order->len != 2 || !q_is_column(tal_items(order)[1], source)) return std::nullopt;
        const bool greatest = word->calls(q_idesc);
        if (!greatest && !word->calls(q_iasc)) return std::nullopt;
        return q_beside_extreme{from, tal_items(order)[1]->i64, greatest, true};
    }
    // The verb is compared with the registry's own value for `?`, so it is the dyadic find and no
    // other use of the sign.
    if (!place || place->type != TAL_LIST || place->len != 3 || tal_items(place)[0] != q_registry_lookup_name("?", 2) ||
        !q_is_column(tal_items(place)[1], source))
        return std::nullopt;
    const int64_t order = tal_items(place)[1]->i64;
    const q_known_total total = q_total_of(tal_items(place)[2], source); // `v?max v`
    const bool greatest = total && total.rule->ops[0] == agg::max;
    // The column that is searched must be the one whose extreme is taken. In `w v?max u` the
    // greatest of `u` may not occur in `v` at all, so no row of an extreme would answer it.
    if (!total || total.rule->columns || (!greatest && total.rule->ops[0] != agg::min) ||
        !q_is_column(total.args[0], source) || total.args[0]->i64 != order)
        return std::nullopt;
    return q_beside_extreme{from, order, greatest, false};
}

// The restrictions on type concern the column that is ordered. The other one is merely gathered
// from, so it may be a vector of any type.
bool q_beside_extreme::is_known_for(const tal_t* order_column, const tal_t* from_column) const {
    if (!tal_is_vector(order_column) || !tal_is_vector(from_column) || order_column->type > TAL_TIME) return false;
    const type_class cls = type_infos[order_column->type].cls;
    return cls != type_class::symbol && cls != type_class::guid && cls != type_class::character;
}

namespace {

// The item in the first row of each group, in an order.
std::optional<ref> items_of(const ref& from, const leading_rows& wanted, const ref& order, const q_groups& groups) {
    // This holds for a `wanted` of one row, because gather reads exactly one row number for each
    // group.
    buffer<int64_t> rows;
    if (wanted.find(order, groups.numbers, &rows)) return std::nullopt;
    return gather(from, rows.get(), groups.count());
}

// What `key desc count each group v` and `idesc count each group v` count, or null.
tal_t* counted_values(const tal_t* phrase, const q_source& source) {
    // Both shapes are peeled from the outside. `key desc count each group v` loses `key`, `desc`,
    // `count each` and `group` in turn, and `v` is left. `idesc` of a dictionary gives its keys in
    // order already, so there the second step is missing.
    const q_op_row* word = q_word_of(phrase, source);
    if (!word || phrase->len != 2) return nullptr;
    const tal_t* counts = tal_items(phrase)[1];
    if (word->calls(q_key)) {
        const q_op_row* sort = q_word_of(counts, source);
        if (!sort || counts->len != 2 || sort->monadic.sorts != q_sorts::downwards) return nullptr;
        counts = tal_items(counts)[1];
    } else if (!word->calls(q_idesc)) {
        return nullptr;
    }
    const tal_t* group = counts && q_is_count_each(counts) ? tal_items(counts)[2] : nullptr;
    const q_op_row* by_value = q_word_of(group, source);
    return by_value && group->len == 2 && by_value->calls(q_group) ? tal_items(group)[1] : nullptr;
}

// `first key desc count each group v`.
std::optional<ref> most_frequent(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    if (scope.count() < q_few_rows) return std::nullopt;
    tal_t* const values = counted_values(phrase, scope.source);
    bool reads = false;
    // The values are counted by row, so they must be an expression with an item for each row. For
    // the items 5 7 7 5 7 of a group, the answer is 7.
    if (!values || !q_is_itemwise(values, scope.source, &reads) || !reads) return std::nullopt;
    const ref column = scope.eval(values);
    const bool known = !column.failed() && tal_is_vector(column) && column->len == scope.count() &&
                       (column->type <= TAL_TIME || column->type == TAL_ENUM);
    // An enumeration lies beyond TAL_TIME, so it is classed as a symbol without a look into
    // type_infos. Types that are not known get the same class, but `known` refuses them below.
    const type_class cls = known && column->type <= TAL_TIME ? type_infos[column->type].cls : type_class::symbol;
    buffer<int64_t> rows;
    if (!known || cls == type_class::real || cls == type_class::character || cls == type_class::guid ||
        find_most_frequent(column, groups.numbers, &rows))
        return std::nullopt;
    return gather(column, rows.get(), groups.count());
}

// The items of `first desc v` and `last asc text`, and whether the greatest is wanted; null for other phrases.
ref sorted_items(const tal_t* phrase, q_scope& scope, int end, bool* greatest) {
    // The end and the direction decide together: `first desc v` and `last asc v` want the
    // greatest, `first asc v` and `last desc v` the least. With end 0 there is no sorted part to
    // look at, and the answer is null.
    tal_t* const sorted = end ? tal_items(phrase)[1] : nullptr;
    const q_op_row* sort = q_word_of(sorted, scope.source);
    const q_sorts way = sort && sorted->len == 2 ? sort->monadic.sorts : q_sorts::no;
    bool reads = false;
    if (way == q_sorts::no || !q_is_itemwise(tal_items(sorted)[1], scope.source, &reads) || !reads) return ref();
    ref column = scope.eval(tal_items(sorted)[1]);
    if (column.failed() || !is_collection(column) || column->len != scope.count()) return ref();
    *greatest = (way == q_sorts::downwards) == (end > 0);
    // 0 and -0 are equal, and the last of them is another one than the first.
    const bool real = column->type == TAL_F32 || column->type == TAL_F64 || column->type == TAL_DATETIME;
    // For `last` of reals the result could differ in its sign of zero, so those are left to a real
    // sort. Text is taken although it is no plain vector.
    const bool known = column->type == TAL_STR || (tal_is_vector(column) && column->type <= TAL_TIME);
    return known && !(real && end < 0) ? std::move(column) : ref();
}

std::optional<ref> end_of_sorted(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    const int end = end_of(phrase, scope.source);
    bool greatest = false;
    const ref column = sorted_items(phrase, scope, end, &greatest);
    // Without a sorted column, `first` may still stand before `key desc count each group v`.
    // `last` may not, as it would ask for the least frequent value. A nonzero end means that the
    // phrase has two parts, so part 1 exists.
    if (!column) return end > 0 ? most_frequent(tal_items(phrase)[1], scope, groups) : std::nullopt;
    // Nulls sort below all other values, so they lead when the least is wanted and come last when
    // the greatest is.
    const leading_rows one{1, greatest, !greatest};
    // Where there are too many groups for a search of leading rows, text is arranged by group
    // first and each group is then looked through.
    if (column->type == TAL_STR && !one.are_few(column->len, groups.count())) {
        const ref arranged = arrange(column, groups.numbers);
        return arranged.failed() ? arranged.share() : text_extremes_by_group(arranged, groups.numbers, greatest);
    }
    // The column is both the order and the source of the answer, so it does not matter which of
    // several equal items is found.
    return items_of(column, one, column, groups);
}

// Constant places below this are first tried through the likely extremes, which means at most
// eight items for each group.
constexpr int64_t few_wanted = 8;

// Numbers that a phrase of aggregates such as `"j"$.95*count v` has for each group, as longs.
std::optional<ref> numbers_of(tal_t* phrase, q_scope& scope, q_groups& groups) {
    bool reads = false;
    std::vector<ref> found(1);
    // A phrase that reads no rows, such as `5`, has one value, which is repeated for all groups.
    // One that reads them, such as `v`, would give a list for each group and is refused.
    if (q_is_itemwise(phrase, scope.source, &reads)) {
        if (reads) return std::nullopt;
        found[0] = scope.eval(phrase);
        if (found[0].failed() || found[0]->type != -TAL_I64) return std::nullopt;
        return q_table_bcast_col(found[0], groups.count());
    }
    engine_phrases known;
    if (known.open(q_phrase_alone(phrase), scope, reading::packed) || !known.has_all() || known.run(groups, &found) ||
        !found[0] || found[0].failed())
        return std::nullopt;
    const int8_t type = found[0]->type;
    // The search for places reads longs, so 32-bit integers are widened. A real is refused, as it
    // is no place in a list.
    if (type != TAL_I64 && type != TAL_I32) return std::nullopt;
    return type == TAL_I64 ? std::move(found[0]) : cast_items(TAL_I64, found[0]);
}

// `(asc v)"j"$.95*count v`: the item at one place of the order.
struct place_in_order {
    tal_t *items = nullptr, *place = nullptr; // none for other phrases
    bool downwards = false;
};
place_in_order place_in(const tal_t* phrase, const q_source& source) {
    // `applied` also serves as an offset. In `(asc v)n` the sort is part 0 and the place part 1;
    // with an explicit `@` in front, both are one further on.
    const bool applied = phrase->len == 3 && tal_items(phrase)[0] == q_registry_lookup_name("@", 2);
    if (!applied && phrase->len != 2) return {};
    const tal_t* const sorted = tal_items(phrase)[applied];
    const q_op_row* sort = q_word_of(sorted, source);
    const q_sorts way = sort && sorted->len == 2 ? sort->monadic.sorts : q_sorts::no;
    bool reads = false;
    if (way == q_sorts::no || !q_is_itemwise(tal_items(sorted)[1], source, &reads) || !reads) return {};
    return {tal_items(sorted)[1], tal_items(phrase)[applied + 1], way == q_sorts::downwards};
}

std::optional<ref> item_in_order(const tal_t* phrase, q_scope& scope) {
    const auto [items, place, downwards] = place_in(phrase, scope.source);
    if (!items) return std::nullopt;
    // The place is evaluated first, and the items only if it turned out to be one long.
    const ref at = scope.eval(place), column = at.failed() || at->type != -TAL_I64 ? ref() : scope.eval(items);
    // Places before the start or behind the end are refused here, so the search below gets one
    // that exists.
    if (!column || column.failed() || !tal_is_vector(column) || !is_measurable(column->type) ||
        column->type == TAL_CHARV || at->i64 < 0 || at->i64 >= column->len)
        return std::nullopt;
    // The search counts in ascending order. Place 2 of ten items under `desc` is therefore place
    // 7.
    return item_in_order(column.get(), downwards ? column->len - 1 - at->i64 : at->i64);
}

std::optional<ref> item_in_order(const tal_t* phrase, q_scope& scope, q_groups& groups) {
    const place_in_order wanted = place_in(phrase, scope.source);
    // Places are worked out before the column is evaluated, as there must be exactly one long for
    // each group to go on.
    const std::optional<ref> places = wanted.items ? numbers_of(wanted.place, scope, groups) : std::nullopt;
    if (!places || places->failed() || (*places)->type != TAL_I64 || (*places)->len != groups.count())
        return std::nullopt;
    const ref column = scope.eval(wanted.items);
    if (column.failed() || !tal_is_vector(column) || column->type > TAL_TIME || column->len != scope.count())
        return std::nullopt;
    const type_class cls = type_infos[column->type].cls;
    if (cls == type_class::symbol || cls == type_class::guid || cls == type_class::character ||
        cls == type_class::boolean || cls == type_class::byte)
        return std::nullopt;
    // `(desc v)2` asks for the three greatest of each group and takes the item at place 2. If no
    // likely candidates are found or that search fails, the general way below is taken.
    if (wanted.place->type == -TAL_I64 && wanted.place->i64 >= 0 && wanted.place->i64 < few_wanted) {
        row_groups few;
        const extremes first{wanted.place->i64 + 1, wanted.downwards};
        const ref likely = likely_extremes(column, groups.numbers, first, &few);
        const ref lists = likely && !likely.failed() ? extremes_by_group(likely, few, first) : ref();
        if (lists && !lists.failed()) return q_item_of_each(lists, wanted.place->i64);
    }
    // A part has a stretch of the groups, so its places begin at first_group() in the list for all
    // groups. Leaving out that offset would give later parts the places of the first groups.
    const std::optional<ref> all =
        by_parts({&column, 1}, groups.numbers, 1, [&](const group_part& part, std::optional<ref>* answer) {
            const ref arranged = part.arranged(0);
            *answer = arranged.failed()
                          ? arranged.share()
                          : items_in_order(arranged, part.groups, tal_data<int64_t>(*places) + part.first_group(),
                                           wanted.downwards);
        });
    // Unlike in first_sorted, a failure is not handed on here: the phrase is left to the
    // recognizers that follow.
    if (!all || all->failed()) return std::nullopt;
    return share(tal_items(*all)[0]);
}

// The column, or the rows' numbers, in `w idesc v`; null for other phrases.
tal_t* looked_into(const tal_t* phrase, const q_source& source) {
    tal_t* const from = phrase && phrase->type == TAL_LIST && phrase->len == 2 ? tal_items(phrase)[0] : nullptr;
    const bool known = from && from->type == -TAL_SYM && (q_is_column(from, source) || q_names_rows(from->i64));
    return known ? from : nullptr;
}

// `3#w idesc v` and `w[3#idesc v]`: what stands beside the first few items of an order.
std::optional<ref> beside_first_few(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    const q_source& source = scope.source;
    tal_t* from = looked_into(phrase, source);
    // In `w[3#idesc v]` the column is outside and the take is its argument. In `3#w idesc v` the
    // phrase itself is the take.
    const tal_t* const take = from ? tal_items(phrase)[1] : phrase;
    const q_op_row* word = q_word_of(take, source);
    const bool repeats = word && word->calls(q_take);
    if (!word || take->len != 3 || (!repeats && !word->is("sublist"))) return std::nullopt;
    const tal_t* order = tal_items(take)[2];
    // If no column stood outside, it must stand between the take and the sort. It is then peeled
    // off, so that `order` is `idesc v` in both shapes.
    if (!from) from = looked_into(order, source), order = from ? tal_items(order)[1] : nullptr;
    const tal_t* const how_many = tal_items(take)[1];
    const q_op_row* sort = q_word_of(order, source);
    const bool greatest = sort && sort->calls(q_idesc);
    // The count must be a constant of at least 1, because a negative one would take from the other
    // end.
    if (!sort || order->len != 2 || (!greatest && !sort->calls(q_iasc)) || !q_is_column(tal_items(order)[1], source) ||
        !how_many || how_many->type != -TAL_I64 || how_many->i64 < 1)
        return std::nullopt;
    const ref column = *scope.column(tal_items(order)[1]->i64), beside = *scope.column(from->i64);
    const leading_rows wanted{how_many->i64, greatest, !greatest};
    buffer<int64_t> rows;
    // The search comes last, so it does not start before the types are known to fit and the wanted
    // rows are few enough.
    if (column.failed() || beside.failed() || !tal_is_vector(column) || !tal_is_vector(beside) ||
        column->type > TAL_TIME || column->type == TAL_SYM || !wanted.are_few(column->len, groups.count()) ||
        wanted.find(column, groups.numbers, &rows))
        return std::nullopt;
    // In a group of 2 rows, `3#` begins again with the first of them, while `3 sublist` gives just
    // the two.
    return lists_of_rows(beside, groups.numbers, rows, {wanted.count, repeats});
}

// What stands beside the greatest item, or the least.
std::optional<ref> beside_extreme(const tal_t* phrase, q_scope& scope, const q_groups& groups) {
    const std::optional<q_beside_extreme> wanted = q_extreme_beside(phrase, scope.source);
    if (!wanted) return std::nullopt;
    const ref column = *scope.column(wanted->order), from = *scope.column(wanted->from);
    if (column.failed() || from.failed() || !wanted->is_known_for(column, from)) return std::nullopt;
    // Nulls come first only for an ascending sort, where they are the least. For `min` they must
    // come behind all other values, since it passes over them.
    const leading_rows first{1, wanted->greatest, !wanted->greatest && wanted->nulls_too};
    // The row that was found is the answer if nulls count in the order, or if there can be none.
    // Otherwise the groups that have nothing but nulls still need a look.
    if (wanted->nulls_too || !tal_may_have_nulls(column)) return items_of(from, first, column, groups);
    buffer<int64_t> rows;
    if (first.find(column, groups.numbers, &rows)) return std::nullopt;
    const ref found = gather(column, rows.get(), groups.count());
    if (found.failed()) return found.share();
    // Nulls were put last, so a null in the leading row means that the group has no other value.
    // `v?max v` then finds no place, and the row number -1 makes gather give a missing item.
    with_type(found->type, [&]<class T>(type_tag<T>) {
        for (int64_t g = 0; g < groups.count(); ++g) {
            if (T::is_null(tal_data<typename T::item>(found)[g])) rows[g] = -1;
        }
    });
    return gather(from, rows.get(), groups.count());
}

// Below which rank all rows lie that a condition such as `r<3`, `2>=r` or `r=0` finds, where is_ranks(side) says which side
// of it has the ranks; 0 where it does not say.
template <class F>
int64_t end_of_ranks(const tal_t* condition, const q_source& source, F&& is_ranks) {
    const q_op_row* word = q_word_of(condition, source);
    if (!word || condition->len != 3) return 0;
    const tal_t *left = tal_items(condition)[1], *right = tal_items(condition)[2];
    const std::string_view verb = word->name;
    // After the swap `3>r` reads as `r<3`, and the sign only tells whether the bound itself
    // belongs to it. `r>3` puts the constant on the side of the ranks and is refused, as it has no
    // upper end.
    if (verb.starts_with('>')) std::swap(left, right);
    if (verb == "=" && left && left->type == -TAL_I64) std::swap(left, right);
    const bool known = left && right && is_ranks(left) && right->type == -TAL_I64;
    // A negative bound finds no rank. It gives 0 just as an unknown condition does, and so does
    // `r<0`.
    if (!known || right->i64 < 0 || right->i64 > leading_rows::most) return 0;
    // `r<3` gives 3 and `2>=r` gives 3 as well. `r=2` also gives 3, which lets in ranks 0 and 1,
    // so the condition must still be applied to the rows that are found.
    return verb == "<" || verb == ">" ? right->i64 : verb == "<=" || verb == ">=" || verb == "=" ? right->i64 + 1 : 0;
}

// The rows that `rank v` has below `end` in the groups of these keys, ascending; null for other phrases.
ref rows_below(int64_t end, const tal_t* ranks, const std::vector<tal_t*>& keys, q_scope& scope) {
    const q_op_row* word = q_word_of(ranks, scope.source);
    // The word is known by the function behind it, so another function under the name `rank` is
    // not taken for it.
    if (!end || !word || word->monadic.plain1 != plain_rank) return ref();
    leading_rows wanted{end};
    tal_t* ranked = tal_items(ranks)[1];
    // `rank neg v` can be read from `v` itself in descending order, which saves the negation. This
    // is done only for a bare column whose order negative_turns says is reversed; otherwise `neg
    // v` is evaluated as it stands.
    if (const q_op_row* sign = q_word_of(ranked, scope.source); sign && sign->calls(q_neg) && ranked->len == 2) {
        tal_t* const items = tal_items(ranked)[1]; // those are ranked from the greatest on
        const ref column = q_is_column(items, scope.source) ? *scope.source.column(items->i64) : ref();
        wanted.descending = column && leading_rows::negative_turns(column);
        if (wanted.descending) ranked = items;
    }
    bool reads = false;
    if (!q_is_itemwise(ranked, scope.source, &reads) || !reads) return ref();
    const ref column = scope.eval(ranked);
    // The ranked values and the keys are matched row by row, so a result of another length cannot
    // be used.
    return column.failed() || !is_collection(column) || column->len != scope.count() ? ref()
                                                                                     : wanted.rows(column, keys);
}

ref rows_of_rank(tal_t* const* update, const tal_t* condition) {
    // The parts of the update are its table, conditions, groups and new columns. Only the first
    // new column is looked at, both for its name and for its phrase.
    const tal_t *by = update[2], *columns = update[3], *names = tal_dict_keys(columns);
    q_source source;
    // Conditions of the update's own would change which rows are ranked, so an update that has
    // them is refused.
    if (q_query_plain || !q_is_empty_clause(update[1]) || by->type != TAL_DICT || names->type != TAL_SYM ||
        source.open(update[0]))
        return ref();
    const auto is_name = [name = tal_sym_at(names, 0)](const tal_t* x) {
        return x->type == -TAL_SYM && x->i64 == name;
    };
    const int64_t end = end_of_ranks(condition, source, is_name);
    if (!end) return ref();
    q_scope scope(source, row_set::all(source.rows));
    q_phrases read = q_phrases_of(tal_dict_vals(by));
    std::vector<tal_t*> keys;
    // Each phrase is replaced by its value in `read`, which owns it. `keys` holds bare pointers
    // into that, so `read` must live until rows_below is done.
    for (ref& x : read) {
        bool reads = false;
        if (!q_is_itemwise(x, source, &reads) || !reads) return ref();
        x = scope.eval(x);
        if (x.failed() || !is_collection(x) || x->len != source.rows) return ref();
        keys.push_back(x);
    }
    ref below = rows_below(end, tal_items(tal_dict_vals(columns))[0], keys, scope);
    if (!below) return ref();
    // The rows kept of a group are its lowest ranks in their old order, so ranking them again
    // gives the same numbers.
    const row_set rows = row_set::ascending_list(std::move(below), source.rows);
    ref some = q_table_map_cols(source.value, [&](tal_t* column) { return rows.column(column); });
    return some.failed() ? ref() : std::move(some);
}

// Nothing here calls rows_of_rank by name. It is reached through the pointer that is set when this
// constant is initialized at the start of the program.
[[maybe_unused]] const bool installed = (q_rows_of_rank = rows_of_rank, true);

} // namespace

ref q_rows_below_rank(const tal_t* condition, q_scope& scope) {
    const q_source& source = scope.source;
    q_fby_call ranks;
    // The test also stores the call it recognizes, so `ranks` is filled as a side effect and means
    // something only if `end` is not 0. That is why `end` is tested first below.
    const int64_t end =
        end_of_ranks(condition, source, [&](const tal_t* x) { return bool(ranks = q_fby_call(x, source)); });
    if (!end || !q_is_quiet(ranks.by, source) || scope.count() < q_few_rows) return ref();
    // The function and its items are put together again as an ordinary phrase such as `rank v`,
    // which rows_below can recognize. If it unfolds to a simpler phrase, that one is used.
    const ref phrase = tal_list_of(share(ranks.f), share(ranks.items)), plain = q_unfolded(phrase, source),
              keys = scope.eval(ranks.by);
    if (keys.failed() || !q_iterates(keys) || q_count(keys) != scope.count()) return ref();
    // A table of keys gives one key for each of its columns, and other keys are a single column.
    // `keys` owns them all and must outlive the call.
    ref below = rows_below(end, plain ? plain.get() : phrase.get(),
                           q_type_is_table(keys) ? q_table_columns(keys) : std::vector{keys.get()}, scope);
    const row_set& rows = scope.rows();
    // Positions in the scope are turned into row numbers of the source, in place. If rows 4, 7 and
    // 9 are in force, position 1 becomes 7.
    if (below && !rows.is_all()) // they were counted among those in force
        for (int64_t& row : items<int64_t>(below)) rows.numbers(row, 1, &row);
    return below;
}

std::optional<ref> q_by_order(const tal_t* phrase, q_scope& scope, q_groups& groups) {
    // The recognizers read parts 0 and 1 of the phrase without asking for its length, so shorter
    // ones must be stopped here.
    if (!phrase || phrase->type != TAL_LIST || phrase->len < 2) return std::nullopt;
    // An error counts as found and ends the search, because only nullopt passes the phrase on.
    std::optional<ref> found = first_sorted(phrase, scope, groups);
    if (!found) found = end_of_sorted(phrase, scope, groups);
    if (!found) found = item_in_order(phrase, scope, groups);
    if (!found) found = beside_first_few(phrase, scope, groups);
    if (!found) found = q_by_place(phrase, scope, groups);
    if (!found) found = q_by_choice(phrase, scope, groups);
    return found ? std::move(found) : beside_extreme(phrase, scope, groups);
}

std::optional<ref> q_by_order(const tal_t* phrase, q_scope& scope) {
    if (std::optional<ref> item = item_in_order(phrase, scope)) return item;
    extremes wanted{1, false};
    const int end = end_of(phrase, scope.source);
    // With `first` or `last` one item is wanted and only the direction is filled in. The other
    // overload replaces `wanted` as a whole, its count included.
    const ref column = end ? sorted_items(phrase, scope, end, &wanted.largest) : sorted_items(phrase, scope, &wanted);
    // A search pays for at most one item in 64: of 6400 rows up to 100 may be wanted, and fewer
    // than 64 rows are left to a sort. As the count never exceeds the rows, `#` has nothing to
    // repeat here.
    if (!column || !wanted.count || wanted.count > column->len / 64) return std::nullopt;
    if (column->type != TAL_STR && (!tal_is_vector(column) || column->type > TAL_TIME)) return std::nullopt;
    if (column->type == TAL_GUID || column->type == TAL_CHARV) return std::nullopt;
    tal_t* const by = column;
    // Nulls are the least values, so they come first in ascending order and last in descending
    // order.
    const uint8_t down = wanted.largest, nulls_first = !wanted.largest;
    const ref rows = topk_indices(&by, &down, &nulls_first, 1, column->len, wanted.count);
    const ref found = rows.failed() ? rows.share() : gather(column, tal_data<int64_t>(rows), rows->len);
    // `first desc v` is an item, so it is taken out of the list of one. `3#desc v` stays a list.
    return end && !found.failed() ? q_item(found, 0) : found.share();
}
