// Groups of a query, and the values of phrases for each of them. `q_by_columns` gives the aggregates that the engine
// knows to `aggregate_by`, which finds them for all groups in one pass over the rows. Every other phrase is evaluated
// group by group, on rows that were laid out group after group.
#include <algorithm>
#include <cstring>
#include <deque>

#include "mem/pages.h"
#include "ops/expression/computed_column.h"
#include "ops/groups/group.h"
#include "ops/keys/row_groups.h"
#include "ops/keys/short_texts.h"
#include "ops/rows/gather.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/sort.h"
#include "qlang/ops/sets.h"
#include "qlang/ops/take.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/few_groups.h"
#include "qlang/query/once_for_each_kind.h"
#include "qlang/query/phrase_steps.h"
#include "qlang/query/simpler_phrases.h"
#include "qlang/run/evaluation.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

// Evaluates the key phrases on the rows in force and numbers the groups. `number_groups` is tried
// first; only its type error leads on to the slower way, which compares keys with `q_matches`.
// Each key must have one item for each row, or the answer is 'length.
failure q_groups::open(const q_phrases& phrases, q_scope& rows_in_force, bool only_count) {
    scope = &rows_in_force;
    int64_t n = scope->count();
    if (phrases.size() > key_limit) return q_err(Q_ERR_LIMIT);
    std::vector<ref> columns;
    // Borrowed from `columns`, which therefore has to live until the grouping is done.
    std::vector<tal_t*> by;
    for (const ref& phrase : phrases) {
        columns.push_back(scope->eval_column(phrase));
        if (columns.back().failed()) return std::move(columns.back());
        if (q_count(columns.back()) != n) return q_err(Q_ERR_LENGTH);
        by.push_back(columns.back());
    }
    tal_err_t status =
        q_query_plain ? TAL_ERR_TYPE : number_groups(by.data(), int(by.size()), n, &keys, &numbers, &narrow);
    if (status != TAL_ERR_TYPE) return status;

    // Keys that are no numbers: strings, lists, GUIDs.
    key_rows words;
    if (failure problem = words.open(by.data(), int(by.size()), q_matches)) return problem;
    return group_rows_in_order(
        words,
        [&](const row_groups& found, uint32_t* rank) -> failure {
            // The keys of each group, read at its first row, are put into a table only so that
            // several of them can be graded together. The column names are mere positions.
            ref table = tal_table_new(int64_t(by.size()));
            for (size_t k = 0; k < by.size() && !table.failed(); ++k) {
                keys.push_back(gather(by[k], found.first.get(), found.count));
                if (keys[k].failed()) return std::move(keys[k]);
                table = tal_table_add_col(std::move(table), int64_t(k), keys[k]);
            }
            const ref order = table.failed() ? std::move(table) : q_sort_grade(table, false);
            if (order.failed()) return order.share();
            const int64_t* sorted = tal_data<int64_t>(order);
            for (ref& key : keys) {
                key = gather(key, sorted, found.count);
                if (key.failed()) return std::move(key);
            }
            // Turns the grade round, from place to group into group to place. Keys "b" "a" "b" are
            // found as groups 0 and 1, the grade is 1 0, so rank[1] is 0 and rank[0] is 1: "a"
            // becomes the first group, in step with the keys gathered above.
            for (int64_t g = 0; g < found.count; ++g) rank[sorted[g]] = uint32_t(g);
            return {};
        },
        only_count, &numbers);
}

// Numbers the rows by columns that are at hand. It collects no keys and does not set `scope`,
// which `column` and `rows` read.
tal_err_t q_groups::open(const std::vector<tal_t*>& key_columns, int64_t rows) {
    return number_groups(key_columns.data(), int(key_columns.size()), rows, nullptr, &numbers, &narrow);
}

// Columns that tell the groups apart: the narrowed keys where there are some, otherwise the group
// numbers themselves.
std::vector<tal_t*> q_groups::by() const {
    std::vector<tal_t*> columns;
    for (const ref& key : narrow.keys_read()) columns.push_back(key);
    if (keys.empty() || columns.empty()) columns = {numbers.group};
    return columns;
}

// What a column has in the rows of one group.
ref q_groups::column(int64_t name, int64_t group) {
    // The whole column is laid out group after group, so that a group is a mere slice: with starts
    // 0 2 5, group 1 is the 3 items from 2 on. A single group needs no rearranging. `name` must be
    // a column of the scope, as the answer is dereferenced unchecked.
    const ref arranged = columns.get(name, [&] {
        ref here = *scope->column(name);
        return here.failed() || numbers.count == 1 ? std::move(here) : arrange(here, numbers);
    });
    if (arranged.failed() || numbers.count == 1) return arranged.share();
    return tal_vec_slice(arranged, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
}

row_set q_groups::rows(int64_t group) {
    // Arranged at the first call and kept for the other groups; the numbers still refer to rows of
    // the source table.
    if (!row_numbers) {
        ref here = scope->rows().numbers();
        row_numbers = here.failed() ? std::move(here) : arrange(here, numbers);
    }
    ref mine = row_numbers.failed()
                   ? row_numbers.share()
                   : tal_vec_slice(row_numbers, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
    return row_set::list(mine.failed() ? tal_vec_new(TAL_I64, 0) : std::move(mine), scope->source.rows);
}

// The answer is borrowed from `found`, and null for a name that `replaced` did not make. The
// values can be read as items because `replaced` stores nothing but general lists.
tal_t* q_groups::found_in(int64_t name, int64_t group) const {
    for (const auto& [known, values] : found) {
        if (known == name) return tal_items(values)[group];
    }
    return nullptr;
}

// Rewrites a phrase so that parts which can be had for all groups at once become names, looked up
// by `found_in`. An empty answer means that nothing was gained and the phrase is to be used as
// written. The names hold until the next call, which clears `found`.
ref q_groups::with_found(tal_t* phrase, q_scope& all) {
    found.clear();
    ref made = replaced(phrase, all);
    return found.empty() || made.failed() ? ref() : std::move(made);
}

ref q_groups::replaced(tal_t* phrase, q_scope& all) {
    if (!phrase || phrase->type != TAL_LIST || phrase->len < 2) return share(phrase);
    // Works from the outside in, so the largest part that `q_by_order` knows is taken whole. A
    // failure here is dropped and the parts are tried instead.
    if (std::optional<ref> values = q_by_order(phrase, all, *this); values && !values->failed()) {
        const ref list = (*values)->type == TAL_LIST ? std::move(*values) : q_list_uncollapse(*values);
        if (!list.failed()) {
            found.emplace_back(tal_sym_intern(" found " + std::to_string(found.size())), list.share());
            return tal_sym(found.back().first);
        }
    }
    // The head says what is applied and stays as it is; only the arguments are searched.
    ref out = tal_list_append(tal_list_new(phrase->len), tal_items(phrase)[0]);
    for (tal_t* part : std::span(tal_items(phrase) + 1, size_t(phrase->len) - 1))
        out = tal_list_push(std::move(out), replaced(part, all));
    return out;
}

namespace {

// What a phrase like `v` or `sums v` has for each row, where groups are not to be looked at one by one.
std::optional<ref> item_by_row(tal_t* phrase, q_scope& scope, const q_groups& groups) {
    if (q_query_plain || scope.count() < q_few_rows || groups.count() < 2) return std::nullopt;
    std::optional<ref> rows =
        q_is_column(phrase, scope.source) ? scope.column(phrase->i64) : q_by_neighbours(phrase, scope, groups);
    // One plain item for each row is required, as the caller cuts the vector into groups. What
    // does not fit, errors included, is dropped here, and the phrase is then evaluated in the
    // general way.
    const bool fits = rows && !rows->failed() && tal_is_vector(*rows) && (*rows)->type <= TAL_TIME &&
                      (*rows)->type != TAL_CHARV && (*rows)->len == scope.count(); // lists of chars are texts
    return fits ? std::move(rows) : std::nullopt;
}

// The values of one phrase, group by group.
ref by_group(tal_t* tree, q_scope& scope, q_groups& groups) {
    // Without groups there is nothing to evaluate, yet the column needs a type. The phrase is run
    // on no rows, and its value serves as the sample for an empty list.
    if (groups.count() == 0) {
        q_scope none(scope.source, row_set::list(tal_vec_new(TAL_I64, 0), scope.source.rows));
        ref value = q_phrase(tree).eval(none);
        if (value.failed()) return value;
        ref sample = q_enlist(value);
        return sample.failed() ? std::move(sample) : q_typed_empty_like(tal_list_new(0), sample);
    }
    const ref plain = q_query_plain ? ref() : q_unfolded(tree, scope.source);
    // From here on the ways go from one pass over all rows to one evaluation for each group. Once
    // a way has taken the phrase, its answer stands, even if it is an error.
    if (std::optional<ref> found = q_query_plain ? std::nullopt : q_by_order(plain ? plain.get() : tree, scope, groups))
        return std::move(*found);
    if (std::optional<ref> found = q_query_plain ? std::nullopt : q_by_words(plain ? plain.get() : tree, scope, groups))
        return std::move(*found);
    if (std::optional<ref> rows = item_by_row(tree, scope, groups)) return lists_by_group(*rows, groups.numbers);
    const auto values_of = [&](tal_t* what) {
        const q_phrase phrase(what);
        q_results values(groups.count());
        for (int64_t g = 0; g < groups.count(); ++g) {
            q_scope rows(groups, g);
            if (!values.add(phrase.eval(rows))) break;
        }
        return values.done();
    };
    // The phrase may be evaluated twice, rewritten and then as written, so it has to be one that
    // `q_is_quiet` accepts. Small tables do not repay the rewriting.
    if (!q_query_plain && scope.source.rows >= q_few_rows && q_is_quiet(tree, scope.source)) {
        const ref simpler = groups.with_found(tree, scope);
        ref values = simpler ? values_of(simpler) : ref();
        if (values && !values.failed()) return values; // an error is to name the phrase as it was written
    }
    return values_of(tree);
}

struct computed_key {
    q_kinds kinds; // of rows, where the phrase was worked out for each of them
    computed_column column;
};

// What a phrase gives for each row of the table, or for each in force. Many items that are computed soon take no memory: they
// are as long there as `computed` is.
ref key_column(tal_t* phrase, q_scope& scope, reading from, std::deque<computed_key>* computed) {
    // A null answer means that this reading cannot give the key, and the caller goes on to the
    // next one. Packed columns have only the rows in force, the others have all rows of the table.
    if (from == reading::packed) return scope.eval_column(phrase);
    if (q_is_column(phrase, scope.source)) return *scope.source.column(phrase->i64);
    auto& [kinds, column] = computed->emplace_back();
    expression& steps = column.steps();
    int step = q_add_step(steps, phrase, scope);
    const bool by_word =
        step >= 0 && steps.calls_words(step) && steps.type(step) == TAL_SYM; // once for each is quicker
    // Working out a phrase once for each kind of row pays only on large tables, and is done only
    // with all rows in force. It serves phrases that have no steps as well as those whose steps
    // call words to make symbols.
    if ((step < 0 || by_word) && scope.source.rows >= computed_column::many_rows && scope.rows().is_all()) {
        if (!kinds.open(phrase, scope)) return ref();
        step = kinds.add_to(steps);
        if (step < 0) return kinds.column();
    } else if (by_word) {
        return ref();
    }
    // A constant has no item for each row, so it cannot be a key column here.
    if (step < 0 || steps.is_constant(step)) return ref();
    if (steps.type(step) != TAL_STR && computed_column::suits(steps, step, scope.source.rows)) {
        if (tal_t* made = column.open(step, row_set::all(scope.source.rows))) return share(made);
    }
    return evaluate(steps, step, row_set::all(scope.source.rows));
}

// All of it by the engine; `values` stays as it was where that cannot be.
failure answer_by_engine(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys,
                         std::vector<ref>* values) {
    // Keys are computed for the whole table only where most of it is in force.
    const bool plain_keys = std::ranges::all_of(by, [&](const ref& p) { return q_is_column(p, scope.source); });
    // The first try reads the table in place and picks the rows in force, the second reads columns
    // packed to those rows. With computed keys, 20000 rows in force out of 100000 are fewer than a
    // quarter, so the first try is skipped.
    for (reading from : {reading::table, reading::packed}) {
        if (from == reading::table && !plain_keys &&
            (scope.source.rows < q_few_rows || scope.count() < scope.source.rows / 4))
            continue;
        engine_phrases known;
        known.of_new_groups = true;
        if (failure problem = known.open(phrases, scope, from)) return problem;
        // It is all or nothing here: if one phrase is unknown to the engine, the next reading is
        // tried, and after that the caller takes over.
        if (!known.has_all()) continue;
        // Conditions may be tested on the way, if that leaves any row.
        row_scan* const scan = from == reading::table && plain_keys && known.add_up() ? scope.scan() : nullptr;
        if (!scan && scope.count() == 0) return {};
        // A deque, because `key_column` holds references into an element and `columns` may lie in
        // it; adding another key at the end leaves the earlier elements where they are.
        std::deque<computed_key> computed;
        std::deque<short_texts> texts; // by key, where it is one of them: columns may lie there
        std::vector<ref> columns;
        std::vector<tal_t*> key;
        for (const ref& phrase : by) {
            columns.push_back(key_column(phrase, scope, from, &computed));
            if (!columns.back()) break;
            if (columns.back().failed()) return std::move(columns.back());
            // Returning with no keys leaves the error to `q_groups::open`, which evaluates the
            // phrase again and answers 'length.
            if (from == reading::packed && q_count(columns.back()) != scope.count()) return {};
            if (columns.back()->type == TAL_STR) {
                const bool most = from == reading::packed || scan || scope.count() >= scope.source.rows / 4;
                // Sized so that texts[k] belongs to key k. With a symbol key in front of a text
                // key, texts[0] stays unopened, has no numbers and is passed over later.
                texts.resize(key.size() + 1);
                if (!most || !texts.back().open(columns.back())) break;
                columns.back() = share(texts.back().numbers());
            }
            key.push_back(columns.back());
        }
        // A key without a column ended the loop early, so this reading is given up.
        if (key.size() < by.size()) continue;
        // Text keys were grouped by their numbers, and are turned back into texts once the run has
        // succeeded.
        const auto with_texts = [&](failure problem) -> failure {
            for (size_t k = 0; k < std::min(keys->size(), texts.size()) && !problem; ++k) {
                if (!texts[k].numbers()) continue;
                (*keys)[k] = texts[k].texts_of((*keys)[k]);
                if ((*keys)[k].failed()) return std::move((*keys)[k]);
            }
            return problem;
        };
        if (scan) {
            if (failure problem = known.run(key.data(), int(key.size()), row_set::all(scope.source.rows), keys, values,
                                            nullptr, scan))
                return problem;
            if (!keys->empty() && q_count(keys->front())) return with_texts({});
            // The scan found no group. Both results are reset, since keys that are left behind
            // would tell the caller that the question is answered. Rows that are in force after
            // all go through the ordinary run below.
            keys->clear();
            *values = std::vector<ref>(phrases.size());
            if (scope.count() == 0) return {};
        }
        // Packed columns are numbered from 0 to the count in force, so all of their rows are
        // taken; table columns need the row numbers of the scope.
        const row_set everything = row_set::all(scope.count());
        const row_set& rows = from == reading::table ? scope.rows() : everything;
        failure problem = known.run(key.data(), int(key.size()), rows, keys, values);
        // A computed column may fail while the run reads it, so this is asked afterwards and
        // before the outcome of the run is used.
        if (!std::ranges::any_of(computed, [](const computed_key& k) { return k.column.failed(); }))
            return with_texts(std::move(problem));
        keys->clear(); // who works them out one after the other tells what is wrong
        *values = std::vector<ref>(phrases.size());
        return {};
    }
    return {};
}

// Whether each row's item follows from columns that are keys already: `a div 60` behind `a`. Floats are equal where their
// signs differ, as those of 0 and -0, which `1%a` tells apart.
bool follows(const tal_t* x, const q_source& source, std::span<const ref> keys) {
    // An elided argument has no value that could follow from anything.
    if (!x) return false;
    if (q_is_column(x, source)) {
        const ref column = *source.column(x->i64);
        const bool real = column->type == TAL_F32 || column->type == TAL_F64 || column->type == TAL_DATETIME;
        return tal_is_vector(column) && column->type != TAL_STR && !real &&
               std::ranges::any_of(keys, [&](const ref& k) { return q_is_column(k, source) && k->i64 == x->i64; });
    }
    bool reads = false;
    // A constant follows from any keys, as it reads no column. A call follows if it works item by
    // item and each of its arguments follows: `a+b` behind `a` alone does not, because of `b`.
    if (x->type != TAL_LIST) return q_is_itemwise(x, source, &reads) && !reads;
    return q_is_itemwise_call(x) && std::all_of(tal_items(x) + 1, tal_items(x) + x->len,
                                                [&](const tal_t* part) { return follows(part, source, keys); });
}

// Groups by the keys that say all, and works out the others for each group. Nothing is done where all are needed.
failure by_fewer_keys(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys,
                      std::vector<ref>* values) {
    q_phrases fewer;
    std::vector<int64_t> names;
    for (size_t k = 0; k < by.size(); ++k) {
        const bool column = q_is_column(by[k], scope.source);
        // Only keys further in front count. Such a key ties wherever those tie, so leaving it out
        // changes neither the groups nor their order. In `a div 60, a` nothing is dropped, as the
        // first key has none before it.
        if (!column && k && follows(by[k], scope.source, std::span(by).first(k))) continue;
        fewer.push_back(by[k].share());
        names.push_back(column ? by[k]->i64 : -int64_t(k) - 1); // which no phrase can name
    }
    if (fewer.size() == by.size()) return {};
    std::vector<ref> found;
    // This goes back into `q_by_columns`, but just one level deep: no key in `fewer` follows from
    // those before it, so the inner call returns from here at once.
    if (failure problem = q_by_columns(phrases, fewer, scope, &found, values)) return problem;
    // One row for each group, on which the dropped keys are evaluated: where `a` is 0 30 60 90, `a
    // div 60` gives 0 0 1 1.
    ref table = tal_table_new(int64_t(found.size()));
    for (size_t k = 0; k < found.size(); ++k) table = tal_table_add_col(std::move(table), names[k], found[k]);
    if (table.failed()) return table;
    q_source source;
    if (failure problem = source.open(table)) return problem;
    q_scope groups(source, row_set::all(source.rows));
    for (size_t k = 0, next = 0; k < by.size(); ++k) {
        // `fewer` shares the very objects of `by`, in the same order, so comparing pointers tells
        // which keys were kept.
        const bool kept = next < fewer.size() && fewer[next].get() == by[k].get();
        keys->push_back(kept ? std::move(found[next++]) : groups.eval_column(by[k]));
        if (keys->back().failed()) return keys->back().share();
    }
    return {};
}

} // namespace

// When set, the shortcuts are passed over and phrases are evaluated group by group, with keys
// compared by `q_matches`.
bool q_query_plain = false;
// Tables with fewer rows than this skip the shortcuts whose preparation costs more than it saves.
int64_t q_few_rows = 4096;

// Tries the quick ways in turn and falls back to `q_groups`. Keys that are not empty are the sign
// that a way has answered; an empty `keys` without an error means go on. In the end `values` has
// one column for each phrase.
failure q_by_columns(const q_phrases& written, const q_phrases& by, q_scope& scope, std::vector<ref>* keys,
                     std::vector<ref>* values) {
    values->resize(written.size());
    bool engine = !q_query_plain && !scope.source.is_dict();
    if (engine && scope.source.rows <= few_groups::most) {
        // Filled apart from the results, so that a refusal leaves `keys` and `values` untouched
        // for the ways below.
        std::vector<ref> own_keys(by.size()), found(written.size());
        if (q_by_few(written, by, {scope, scope.source, scope.count()}, own_keys, found))
            return *keys = std::move(own_keys), *values = std::move(found), failure();
    }
    q_phrases phrases;
    for (const ref& phrase : written) phrases.push_back(engine ? q_settled(phrase, scope) : phrase.share());
    if (engine && by.size() > 1 && scope.source.rows >= q_few_rows) {
        if (failure problem = by_fewer_keys(phrases, by, scope, keys, values)) return problem;
        if (!keys->empty()) return {};
    }
    if (engine) {
        if (failure problem = answer_by_engine(phrases, by, scope, keys, values)) return problem;
        if (!keys->empty()) return {};
    }
    // One group has the columns as they are.
    const bool together = std::ranges::all_of(by, [&](const ref& key) {
        bool reads = false;
        return q_is_itemwise(key, scope.source, &reads) && !reads;
    });
    int64_t listed = 0, lists = 0; // bytes of each row, and in how many columns
    for (const ref& phrase : phrases) {
        // Only bare columns are counted, as their items are copied into lists by group. A million
        // rows in force of one 8-byte column make 8000000 bytes, and each list adds a header and a
        // pointer.
        const bool copied = !together && q_is_column(phrase, scope.source);
        const ref column = copied ? *scope.source.column(phrase->i64) : ref();
        if (column && !column.failed()) listed += tal_cell_width(column), ++lists;
    }
    q_groups groups;
    const auto has_room = [&] {
        return tal_vm_has_room_for(scope.count() * listed +
                                   groups.count() * lists * int64_t(sizeof(tal_t) + sizeof(tal_t*)));
    };
    if (!has_room()) return tal_oom();
    const bool only_count =
        engine && std::ranges::all_of(phrases, [&](const ref& p) { return q_counts_rows(p, scope.source); });
    if (failure problem = groups.open(by, scope, only_count)) return problem;
    // Asked again because the number of groups is known only now, and many small groups can need
    // more for their headers than for their items.
    if (!has_room()) return tal_oom();
    // Has to come before the phrases are evaluated: `column` and `rows` cut their slices by these
    // starts.
    if (const tal_err_t status = find_starts(&groups.numbers)) return status;
    // Unlike above, the engine may answer just some of the phrases here. Those it leaves empty are
    // filled by `by_group` below.
    if (engine && groups.count() > 0) {
        engine_phrases known;
        known.groups = &groups;
        if (failure problem = known.open(phrases, scope, reading::packed)) return problem;
        if (failure problem = known.run(groups, values)) return problem;
    }
    for (size_t k = 0; k < phrases.size(); ++k) {
        ref& column = (*values)[k];
        if (!column) column = by_group(phrases[k], scope, groups);
        if (column.failed()) return std::move(column);
    }
    *keys = std::move(groups.keys);
    return {};
}
