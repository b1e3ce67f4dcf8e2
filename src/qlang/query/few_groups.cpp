#include "qlang/query/few_groups.h"

#include <algorithm>
#include <numeric>

#include "ops/rows/gather.h"
#include "qlang/behaviour/number_items.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/run/function_values.h"
#include "qlang/run/short_vectors.h"
#include "qlang/run/whole_numbers.h"
#include "vec/sym.h"

namespace {

constexpr size_t most_keys = 4;

// Whole numbers, moments, letters and symbols, which are equal where their bits are.
bool is_plain_key(const tal_t* v) {
    return v->type > TAL_LIST && v->type <= TAL_TIME && v->type != TAL_GUID &&
           type_infos[v->type].cls != type_class::real;
}

} // namespace

bool few_groups::open(std::span<const ref> by, int64_t rows, std::span<ref> keys) {
    n = rows;
    if (n < 1 || n > most || by.empty() || by.size() > most_keys) return false;
    int64_t word[most_keys][most];
    for (size_t k = 0; k < by.size(); ++k) {
        if (by[k]->len != n || !is_plain_key(by[k])) return false;
        with_key_words(by[k],
                       [&, to = word[k]]<class Word>(type_tag<Word>) { std::copy_n(tal_data<Word>(by[k]), n, to); });
    }
    const auto is_in = [&](int64_t i, int64_t g) {
        for (size_t k = 0; k < by.size(); ++k)
            if (word[k][i] != word[k][first[g]]) return false;
        return true;
    };
    for (int64_t i = 0; i < n; ++i) {
        int64_t g = 0;
        while (g < count && !is_in(i, g)) ++g;
        if (g == count) first[count++] = i;
        group[i] = uint8_t(g);
    }
    const auto is_before = [&](uint8_t g, uint8_t h) {
        for (size_t k = 0; k < by.size(); ++k) {
            const int64_t x = word[k][first[g]], y = word[k][first[h]];
            if (x != y) return by[k]->type == TAL_SYM ? tal_sym_text(x) < tal_sym_text(y) : x < y;
        }
        return false;
    };
    if (!keys.empty()) {
        uint8_t order[most], rank[most];
        int64_t ordered[most];
        std::iota(order, order + count, uint8_t(0));
        std::sort(order, order + count, is_before);
        for (int64_t g = 0; g < count; ++g) rank[order[g]] = uint8_t(g), ordered[g] = first[order[g]];
        for (int64_t i = 0; i < n; ++i) group[i] = rank[group[i]];
        for (size_t k = 0; k < by.size(); ++k) {
            keys[k] = gather(by[k], ordered, count);
            if (keys[k].failed()) return false;
        }
    }
    int64_t at[most + 1] = {};
    for (int64_t i = 0; i < n; ++i) ++at[group[i] + 1];
    for (int64_t g = 0; g < count; ++g) at[g + 1] += at[g];
    std::copy_n(at, count + 1, start);
    for (int64_t i = 0; i < n; ++i) row[at[group[i]]++] = i;
    return true;
}

// A vector for such atoms, unless there is one. False for atoms of another type.
static bool takes(ref* made, const val_out& atom, int64_t len) {
    if (atom.word >= val::boxed || !middle_for_items[atom.word]) return false;
    const int8_t type = int8_t(-val::type_of(atom.word));
    if (!*made) *made = tal_column_new(type, len);
    return !made->failed() && (*made)->type == type;
}

bool few_groups::add(ref* made, int64_t g, const val& answer) const {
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

// The columns of a query in the rows of one group.
struct group_columns : q_table_scope {
    q_table_scope& all;
    few_groups::rows_of_group rows;

    explicit group_columns(q_table_scope& all) : q_table_scope{find}, all(all) {}
    static std::optional<ref> find(q_table_scope* self, int64_t name) {
        const auto& mine = *static_cast<group_columns*>(self);
        std::optional<ref> column = mine.all.column(&mine.all, name);
        if (!column || column->failed()) return column;
        return tal_is_vector(*column) ? gather(*column, mine.rows.data(), int64_t(mine.rows.size()))
                                      : q_err(Q_ERR_TYPE); // which the evaluator may make a vector of
    }
};

// Of `sum n*price` what is worked out for all rows at once, before the word sees that of each group. Absent for phrases that
// are not as simple as that.
ref items_of_word(const tal_t* phrase, const few_rows_in_force& rows) {
    if (phrase->type != TAL_LIST || phrase->len != 2 || !q_is_builtin(tal_items(phrase)[0])) return {};
    tal_t* const of = tal_items(phrase)[1];
    bool reads = false;
    ref items = q_is_itemwise(of, rows.source, &reads) && reads ? q_value_of_tree(of, rows.columns).box() : ref();
    return items && tal_is_vector(items) && items->len == rows.count ? std::move(items) : ref();
}

} // namespace

bool q_by_few(std::span<const ref> phrases, std::span<const ref> by, const few_rows_in_force& rows, std::span<ref> keys,
              std::span<ref> values) {
    ref columns[most_keys];
    if (by.size() > most_keys) return false;
    for (size_t k = 0; k < by.size(); ++k) {
        columns[k] = q_value_of_tree(by[k], rows.columns).box();
        if (!columns[k] || !tal_is_vector(columns[k])) return false;
    }
    few_groups groups;
    if (!groups.open({columns, by.size()}, rows.count, keys)) return false;
    const auto answer = [&](auto&& value_in) {
        return keys.empty() ? groups.by_row(value_in) : groups.by_group(value_in);
    };
    for (size_t k = 0; k < phrases.size(); ++k) {
        const ref& phrase = phrases[k];
        if (q_counts_rows(phrase, rows.source)) {
            values[k] = answer([](few_groups::rows_of_group rows) { return val::of(int64_t(rows.size())); });
        } else if (ref items = items_of_word(phrase, rows)) {
            values[k] = answer(word_of_groups(tal_items(phrase)[0], std::move(items)));
        } else {
            group_columns part(rows.columns);
            values[k] = answer([&](few_groups::rows_of_group rows) {
                part.rows = rows;
                return q_value_of_tree(phrase, part);
            });
        }
        if (!values[k]) return false;
    }
    return true;
}
