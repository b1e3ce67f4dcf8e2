/*
 * Groups a small number of rows by plain comparison and asks a word or a phrase once for each
 * group. few_groups::open comes first: it numbers the groups and lays the rows of each side by
 * side, and those runs of rows are what word_of_groups and names_in_group read. The answers are
 * then collected as one for each group by `add`, or one for each row by `spread`. A false or null
 * result anywhere means that this way does not apply, with no reason given, and the caller has to
 * find the answer otherwise.
 */
#include "qlang/query/few_groups.h"

#include <algorithm>
#include <numeric>

#include "ops/rows/gather.h"
#include "qlang/behaviour/number_items.h"
#include "qlang/run/function_values.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// Bounds the arrays on the stack here; more keys than this are refused before any is stored.
constexpr size_t most_keys = 4;

// Whole numbers, moments, letters and symbols, which are equal where their bits are.
bool is_plain_key(const tal_t* v) {
    // Reals are left out because equal ones can differ in bits, as 0.0 and -0.0 do, and a GUID
    // because its 16 bytes do not fit the 64-bit words that are compared.
    return v->type > TAL_LIST && v->type <= TAL_TIME && v->type != TAL_GUID &&
           type_infos[v->type].cls != type_class::real;
}

} // namespace

// With `keys` the groups are put in ascending order and their keys stored there; without, they
// keep the order in which they are met. `count` grows from what it was, so an object is opened
// once.
bool few_groups::open(std::span<const ref> by, int64_t rows, std::span<ref> keys) {
    n = rows;
    if (n < 1 || n > most || by.empty() || by.size() > most_keys) return false;
    int64_t word[most_keys][most];
    for (size_t k = 0; k < by.size(); ++k) {
        if (by[k]->len != n || !is_plain_key(by[k])) return false;
        // Keys of each width are widened to 64 bits, so that one comparison serves all types.
        with_key_words(by[k],
                       [&, to = word[k]]<class Word>(type_tag<Word>) { std::copy_n(tal_data<Word>(by[k]), n, to); });
    }
    const auto is_in = [&](int64_t i, int64_t g) {
        for (size_t k = 0; k < by.size(); ++k)
            if (word[k][i] != word[k][first[g]]) return false;
        return true;
    };
    // Each row is held against the first row of every group so far. Keys b a b give first = 0 1
    // and group = 0 1 0.
    for (int64_t i = 0; i < n; ++i) {
        int64_t g = 0;
        while (g < count && !is_in(i, g)) ++g;
        if (g == count) first[count++] = i;
        group[i] = uint8_t(g);
    }
    const auto is_before = [&](uint8_t g, uint8_t h) {
        for (size_t k = 0; k < by.size(); ++k) {
            const int64_t x = word[k][first[g]], y = word[k][first[h]];
            // A symbol's word is its number in the table of symbols, which says nothing of the
            // alphabet, so the texts are compared.
            if (x != y) return by[k]->type == TAL_SYM ? tal_sym_text(x) < tal_sym_text(y) : x < y;
        }
        return false;
    };
    if (!keys.empty()) {
        uint8_t order[most], rank[most];
        int64_t ordered[most];
        std::iota(order, order + count, uint8_t(0));
        std::sort(order, order + count, is_before);
        // `order` tells which old group stands at a place, `rank` the reverse. For b a b, order is
        // 1 0 and rank 1 0, so `group` becomes 1 0 1 and the keys a b.
        for (int64_t g = 0; g < count; ++g) rank[order[g]] = uint8_t(g), ordered[g] = first[order[g]];
        for (int64_t i = 0; i < n; ++i) group[i] = rank[group[i]];
        for (size_t k = 0; k < by.size(); ++k) {
            keys[k] = gather(by[k], ordered, count);
            if (keys[k].failed()) return false;
        }
    }
    // A counting sort. For group = 1 0 1 the sums are 0 1 3, kept in `start` before `at` moves on
    // as the place to write next, and `row` becomes 1 0 2. Rows stay ascending within a group,
    // which is why its front and back are its first and last items.
    int64_t at[most + 1] = {};
    for (int64_t i = 0; i < n; ++i) ++at[group[i] + 1];
    for (int64_t g = 0; g < count; ++g) at[g + 1] += at[g];
    std::copy_n(at, count + 1, start);
    for (int64_t i = 0; i < n; ++i) row[at[group[i]]++] = i;
    return true;
}

// A vector for such atoms, unless there is one. False for atoms of another type.
static bool takes(ref* made, const val_out& atom, int64_t len) {
    // The first atom settles the type of the vector; a later one of another type ends the attempt,
    // as nothing is converted.
    if (atom.word >= val::boxed || !middle_for_items[atom.word]) return false;
    const int8_t type = int8_t(-val::type_of(atom.word));
    if (!*made) *made = tal_column_new(type, len);
    return !made->failed() && (*made)->type == type;
}

bool few_groups::add(ref* made, int64_t g, const val& answer) const {
    // Lists are pushed and not placed at g, so groups must be asked in order. Atoms and lists
    // can't be mixed, and texts are refused.
    if (const tal_t* const items = q_plain_vector(answer.look()); items || q_plain_names(answer.look())) {
        if (!*made) *made = tal_list_new(count);
        if (made->failed() || (*made)->type != TAL_LIST || (items && items->type == TAL_CHARV)) return false;
        *made = tal_list_push(std::move(*made), answer.copy().box());
        return !made->failed();
    }
    const val_out atom = answer.is(val::none) ? val_out{} : look_at(answer.look());
    return takes(made, atom, count) && (write_plain(*made, g, atom), true);
}

bool few_groups::spread(ref* made, rows_of_group to, const val& answer) const {
    const tal_t* const items = q_plain_vector(answer.look());
    if (!items || items->type == TAL_CHARV) { // a text is one answer
        const val_out atom = answer.is(val::none) ? val_out{} : look_at(answer.look());
        if (!takes(made, atom, n)) return false;
        for (const int64_t i : to) write_plain(*made, i, atom);
        return true;
    }
    // A list has to hold one item for each row of its group, and be of the same type in each
    // group.
    if (!*made) *made = tal_column_new(items->type, n);
    if (made->failed() || (*made)->type != items->type || items->len != int64_t(to.size())) return false;
    with_width(tal_width(items), [&]<class Item>(type_tag<Item>) {
        for (size_t i = 0; i < to.size(); ++i) tal_data<Item>(*made)[to[i]] = tal_data<Item>(items)[i];
    });
    (*made)->attrs |= items->attrs & TAL_ATTR_HAS_NULLS;
    return true;
}

val word_of_groups::operator()(few_groups::rows_of_group rows) {
    const auto n = int64_t(rows.size());
    // One buffer serves group after group as long as q_gives_way allows it; otherwise a new part
    // is made. The length and the mark for nulls are set anew, since they are left from the group
    // before.
    if (part && q_gives_way(part, n * tal_width(items))) {
        with_width(tal_width(items), [&]<class Item>(type_tag<Item>) {
            for (int64_t i = 0; i < n; ++i) tal_data<Item>(part)[i] = tal_data<Item>(items)[rows[size_t(i)]];
        });
        part->len = n;
        part->attrs = items->attrs & TAL_ATTR_HAS_NULLS;
    } else {
        part = gather(items, rows.data(), n);
    }
    const val given(part.share());
    return part.failed() ? val() : q_ask_word(word, &given, 1);
}

namespace {

// What the names in a query's phrases stand for in one group.
struct names_in_group : few_names {
    few_names& all;
    // Has to be set before each evaluation, as both functions below read it.
    few_groups::rows_of_group rows;

    explicit names_in_group(few_names& all) : few_names{{column_named}, nullptr, value_of}, all(all) {}

    static std::optional<ref> column_named(q_table_scope* self, int64_t name) {
        const auto& mine = *static_cast<names_in_group*>(self);
        std::optional<ref> column = mine.all.column(&mine.all, name);
        if (!column || column->failed()) return column;
        return tal_is_vector(*column) ? gather(*column, mine.rows.data(), int64_t(mine.rows.size()))
                                      : q_err(Q_ERR_TYPE); // which the evaluator may make a vector of
    }
    static val value_of(few_names& self, const few_part& name) {
        const auto& mine = static_cast<names_in_group&>(self);
        const bool first = name.what == few_part::first_item, last = name.what == few_part::last_item;
        // What does not depend on the group, such as a constant, is answered by the outer names.
        if (!first && !last && name.what != few_part::column && name.what != few_part::row_numbers)
            return mine.all.value(mine.all, name);
        few_part whole = name;
        // For a first or last item the whole column is asked for and one item taken, so the
        // group's rows need not be copied. A group has at least one row, so front and back exist.
        if (first || last) whole.what = few_part::column;
        const ref column = mine.all.value(mine.all, whole).box();
        if (!column || !tal_is_vector(column) || (column->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX))) return {};
        if (first || last) return on_registers::other_item({column, first ? mine.rows.front() : mine.rows.back()});
        return val(gather(column, mine.rows.data(), int64_t(mine.rows.size())));
    }
};

} // namespace

bool q_by_few(const few_phrases_by& query, std::span<ref> keys, std::span<ref> values) {
    ref columns[most_keys];
    // The parts from `keys` up to `columns` are the keys, and those from there up to `end` are the
    // phrases to answer.
    const int by = query.columns - query.keys;
    if (by > int(most_keys)) return false;
    for (int k = 0; k < by; ++k) {
        columns[k] = query.phrases.value(query.keys + k, query.names).box();
        if (!columns[k] || !tal_is_vector(columns[k])) return false;
    }
    few_groups groups;
    if (!groups.open({columns, size_t(by)}, query.rows, keys)) return false;
    const auto answer = [&](auto&& value_in) {
        // Without room for keys the answers go to the rows, else to the groups.
        return keys.empty() ? groups.by_row(value_in) : groups.by_group(value_in);
    };
    // What was counted was not worked out, and may fail; parts of what has marks may have them, too. Both are told by lists.
    bool lists = false, untold = false;
    for (int k = query.columns; k < query.end; ++k) {
        ref& value = values[size_t(k - query.columns)];
        // The items that a word looks at last, as those of `sum n*price`, are worked out for all rows at once.
        const few_part& last = query.phrases.last(k);
        // The cast means something only where the last part is a word; `word` is not used unless
        // `of_items` holds.
        auto* const word = reinterpret_cast<tal_t*>(last.value.word);
        const bool of_items =
            last.what == few_part::word && last.takes == 1 && query.phrases.has_itemwise_argument(k, query.names);
        const bool counts = of_items && q_registry_row_of(word, 1)->name == std::string_view("count");
        ref items = of_items && !counts ? query.phrases.value_of_last(k, query.names, false).box() : ref();
        if (counts) {
            // The argument gives an item for each row, so the number of rows is the answer and the
            // argument is not evaluated.
            value = answer([](few_groups::rows_of_group rows) { return val::of(int64_t(rows.size())); });
        } else if (items && tal_is_vector(items) && items->len == query.rows) {
            untold |= (items->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX)) != 0;
            value = answer(word_of_groups(word, std::move(items)));
        } else {
            names_in_group names(query.names);
            // Other phrases are evaluated afresh in each group, with the names narrowed to its
            // rows.
            value = answer([&](few_groups::rows_of_group rows) {
                names.rows = rows;
                return query.phrases.value(k, names);
            });
        }
        if (!value) return false;
        lists |= value->type == TAL_LIST;
        // More than two parts means that `count` was given something computed, as in `count
        // n*price`, and not just a name.
        untold |= counts && query.phrases.size(k) > 2;
    }
    return !lists || !untold;
}

bool q_by_few(std::span<const ref> phrases, std::span<const ref> by, const few_rows_in_force& rows, std::span<ref> keys,
              std::span<ref> values) {
    names_in_scope names(rows.columns, &rows.source);
    few_phrases all;
    const auto add = [&](const ref& tree) { return all.add(tree, names); };
    const int columns = int(by.size());
    // Keys are added before phrases because the numbers passed on rely on it: with one key and two
    // phrases, the key is 0 and the phrases are 1 and 2.
    return std::ranges::all_of(by, add) && std::ranges::all_of(phrases, add) &&
           q_by_few({all, 0, columns, all.count(), names, rows.count}, keys, values);
}
