// `select sum v by s from t` over few rows: each row is compared with the first one of each group, and the words of the
// aggregates are called for the items of one group after the other, which is done before the engine would have begun.
#include "ops/order/sort.h"
#include "ops/rows/gather.h"
#include "qlang/behaviour/number_items.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/run/function_values.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/word_row.h"
#include "vec/keys.h"

namespace {

// Bounds the arrays of `groups_of_few`, which live on the stack. Group numbers also go into
// `uint8_t`, so a value above 256 would wrap them.
constexpr int64_t few = 64;
constexpr size_t most_keys = 4;

// Whole numbers, moments, letters and symbols, which are equal where their bits are.
bool is_plain_key(const tal_t* v) {
    return v->type > TAL_LIST && v->type <= TAL_TIME && v->type != TAL_GUID &&
           type_infos[v->type].cls != type_class::real;
}

// `open` has to succeed before `values_of` is called, since it fills the tables that the
// aggregates read. It may run once per object, because it appends to `keys` and counts up from a
// `count` of 0. The scope is borrowed and must outlive the object.
class groups_of_few {
public:
    std::vector<ref> keys; // ascending

    // False for other keys.
    bool open(const q_phrases& by, q_scope& rows) {
        scope = &rows;
        n = rows.count();
        // This has to come before the columns are copied, as it keeps `word`, `first` and `group`
        // within their bounds. With at least one row there is also at least one group.
        if (n < 1 || n > few || by.size() > most_keys) return false;
        std::vector<ref> columns;
        int64_t word[most_keys][few];
        for (const ref& phrase : by) {
            columns.push_back(column_of(phrase));
            const ref& column = columns.back();
            if (!column || !is_plain_key(column)) return false;
            with_key_words(column, [&, to = word[columns.size() - 1]]<class Word>(type_tag<Word>) {
                std::copy_n(tal_data<Word>(column), n, to);
            });
        }
        // With no keys the loop is empty and the answer is true, so all rows fall into one group.
        const auto is_in = [&](int64_t i, int64_t g) {
            for (size_t k = 0; k < by.size(); ++k)
                if (word[k][i] != word[k][first[g]]) return false;
            return true;
        };
        // Groups are numbered as they appear: keys 7 3 7 give `first` = 0 1 and `group` = 0 1 0.
        for (int64_t i = 0; i < n; ++i) {
            int64_t g = 0;
            while (g < count && !is_in(i, g)) ++g;
            if (g == count) first[count++] = i;
            group[i] = uint8_t(g);
        }
        return put_in_order(columns) && collect_rows();
    }

    // A phrase that is made of aggregates, one item for each group. Absent for any other.
    ref values_of(tal_t* phrase) {
        const val value = total(phrase);
        const auto* v = value.is_boxed() ? value.get() : nullptr;
        return v && tal_is_vector(v) && v->len == count ? value.copy().box() : ref();
    }

private:
    ref column_of(tal_t* phrase) const {
        ref column;
        if (phrase->type == -TAL_SYM) {
            if (std::optional<ref> known = scope->column(phrase->i64)) column = std::move(*known);
        } else {
            column = q_phrase_of_few(phrase, *scope);
        }
        // The length is checked here because callers go on to read `n` items by row number.
        return column && !column.failed() && tal_is_vector(column) && column->len == n ? std::move(column) : ref();
    }

    // Renumbers the groups by ascending key. `first` keeps the order of appearance, so it no
    // longer matches `group` afterwards.
    bool put_in_order(const std::vector<ref>& columns) {
        tal_t* by[most_keys];
        for (const ref& column : columns) {
            keys.push_back(gather(column, first, count));
            if (keys.back().failed()) return false;
            by[keys.size() - 1] = keys.back();
        }
        if (count == 1) return true;
        constexpr uint8_t up[most_keys] = {};
        const ref order = sort_indices(by, up, nullptr, int(keys.size()), count);
        if (order.failed()) return false;
        const int64_t* const sorted = tal_data<int64_t>(order);
        uint8_t rank[few];
        // `sorted` tells which old group stands at a place, and `rank` is its inverse. For keys 7
        // 3, `sorted` is 1 0, so `group` 0 1 0 becomes 1 0 1 and the keys become 3 7.
        for (int64_t g = 0; g < count; ++g) rank[sorted[g]] = uint8_t(g);
        for (int64_t i = 0; i < n; ++i) group[i] = rank[group[i]];
        for (ref& key : keys) {
            key = gather(key, sorted, count);
            if (key.failed()) return false;
        }
        return true;
    }

    // A counting sort of the rows by group. For `group` 1 0 1, the sums are 0 1 3 and `row`
    // becomes 1 0 2. Rows of a group stay ascending, which words that depend on order need.
    bool collect_rows() {
        int64_t size[few + 1] = {};
        for (int64_t i = 0; i < n; ++i) ++size[group[i] + 1];
        for (int64_t g = 0; g < count; ++g) size[g + 1] += size[g];
        // Copied before the next loop, which uses `size` as write positions and moves them on.
        std::copy_n(size, count + 1, start);
        for (int64_t i = 0; i < n; ++i) row[size[group[i]]++] = i;
        return true;
    }

    // Works from the aggregates outwards: in `(sum v)%2` the sum becomes a vector with an item for
    // each group, 2 is evaluated as a constant, and `%` is applied to both. A column outside an
    // aggregate ends in nothing, as it is no list.
    val total(tal_t* phrase) {
        if (!phrase || phrase->type != TAL_LIST) return {};
        tal_t** const part = tal_items(phrase);
        if (const q_known_total known = q_total_of(phrase, scope->source)) {
            // Aggregates with several arguments or operations are refused, as are those whose
            // arguments aren't the phrase's own items.
            const bool plain = known.args.size() == 1 && known.rule->count == 1 && !known.rule->columns;
            return plain && q_is_builtin(part[0]) && known.args.data() == part + 1
                       ? by_word(part[0], part[1], known.rule->ops[0])
                       : val();
        }
        if (!q_is_itemwise_call(phrase)) return {};
        val given[2];
        for (int64_t i = phrase->len - 1; i > 0; --i) {
            bool reads = false;
            const bool constant = q_is_itemwise(part[i], scope->source, &reads) && !reads;
            given[i - 1] = constant ? val(q_phrase(part[i]).eval(*scope)) : total(part[i]);
            if (given[i - 1].is(val::none) || given[i - 1].failed()) return {};
        }
        return q_ask_word(part[0], given, int(phrase->len) - 1);
    }

    val by_word(tal_t* word, tal_t* of, agg op) {
        bool reads = false;
        if (!q_is_itemwise(of, scope->source, &reads) || !reads) return {};
        // Counts come from the group bounds alone: `start` 0 1 3 gives 1 and 2.
        if (op == agg::count) return in_groups([&](int64_t g) { return val::of(start[g + 1] - start[g]); });
        const ref items = column_of(of);
        if (!items || items->type >= TAL_ENUM) return {};
        // One buffer serves all groups in turn. It has room for `n` items because a single group
        // may hold all rows.
        ref part = tal_vec_like(items, n); // of one group after the other
        if (part.failed()) return {};
        if (tal_may_have_nulls(items) && items->type != TAL_SYM) part->attrs |= TAL_ATTR_HAS_NULLS;
        return in_groups([&](int64_t g) -> val {
            // If something still holds the buffer after the last call, writing the next group into
            // it would change what that holder sees.
            if (tal_is_shared(part)) return {};
            with_width(tal_width(items), [&]<class Item>(type_tag<Item>) {
                const auto* const from = tal_data<Item>(items);
                std::transform(row + start[g], row + start[g + 1], tal_data<Item>(part),
                               [=](int64_t i) { return from[i]; });
            });
            part->len = start[g + 1] - start[g];
            const val given(part.share());
            return q_ask_word(word, &given, 1);
        });
    }

    // A vector of plain atoms, one for each group. Nothing where they are others.
    template <class F>
    val in_groups(F&& f) {
        q_out answers[few];
        for (int64_t g = 0; g < count; ++g) {
            const val answer = f(g);
            answers[g] = answer.is(val::none) ? q_out{} : look_at(answer.look());
            // The comparison with `val::boxed` comes first because it guards the index into the
            // table.
            const bool alike = answers[g].word < val::boxed && middle_for_items[answers[g].word];
            if (!alike || answers[g].word != answers[0].word) return {};
        }
        // Atom types are negative and vector types positive, hence the sign.
        ref made = tal_column_new(int8_t(-val::type_of(answers[0].word)), count);
        for (int64_t g = 0; g < count && !made.failed(); ++g) write_plain(made, g, answers[g]);
        return made.failed() ? val() : val(std::move(made));
    }

    q_scope* scope = nullptr;
    int64_t n = 0, count = 0;
    int64_t first[few];     // by group, as they come
    uint8_t group[few];     // by row
    int64_t start[few + 1]; // by group, in `row`
    int64_t row[few];       // group after group
};

} // namespace

// Writes `keys` and `values` after all phrases have succeeded, so on false the caller's vectors
// are untouched and another way can be tried.
bool q_by_few(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys,
              std::vector<ref>* values) {
    // This looks at the size of the source, whereas `open` checks the rows in force.
    if (scope.source.rows > few) return false;
    groups_of_few groups;
    if (!groups.open(by, scope)) return false;
    std::vector<ref> found;
    for (const ref& phrase : phrases) {
        found.push_back(groups.values_of(phrase));
        if (!found.back()) return false;
    }
    *keys = std::move(groups.keys);
    *values = std::move(found);
    return true;
}
