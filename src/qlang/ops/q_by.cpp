// Groups of a query, and the values of phrases for each of them.
#include <algorithm>

#include "ops/row_table.h"
#include "ops/sort.h"
#include "qlang/ops/q_list.h"
#include "qlang/ops/q_query.h"
#include "qlang/ops/q_sort.h"
#include "qlang/ops/verbs.h"
#include "qlang/q_parse.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

ref status_error(tal_err_t status) {
    if (status == TAL_ERR_LIMIT) return q_err(Q_ERR_LIMIT);
    return status == TAL_ERR_OOM ? q_err(Q_ERR_WSFULL) : tal_error(tal_err_code_str(status), nullptr);
}

}

// Answers a null ref when the groups stand, else the error. The address of the scope is kept,
// because column() and rows() read from it later, so the scope must outlive this object.
ref q_groups::open(const q_phrases& phrases, q_scope& rows_in_force) {
    scope = &rows_in_force;
    int64_t n = scope->count();
    std::vector<ref> columns;
    std::vector<tal_t*> by;
    for (const ref& phrase : phrases) {
        columns.push_back(scope->eval_column(phrase));
        if (columns.back().failed()) return std::move(columns.back());
        // Items are matched to rows by position, so a key of another length, an atom included,
        // could not say which group a row is in.
        if (q_count(columns.back()) != n) return q_err(Q_ERR_LENGTH);
        by.push_back(columns.back());
    }
    // TAL_ERR_TYPE here is no failure but the sign to take the general path below. The plain
    // switch uses the same sign to force that path; any other status ends the call.
    tal_err_t status = q_query_plain ? TAL_ERR_TYPE : number_groups(by.data(), int(by.size()), n, &keys, &numbers);
    if (status != TAL_ERR_TYPE) return status ? status_error(status) : ref();

    // Keys that are no numbers: strings, lists, GUIDs.
    keys = std::move(columns);
    // The pointers in `by` remain good after the move above, since the vector hands over its
    // references and `keys` now owns the same columns. They must be used up before `keys` is
    // overwritten by the gathering further down.
    key_rows words;
    row_groups found;
    status = words.open(by.data(), int(by.size()));
    if (!status) status = group_rows(words, &found);
    if (status) return status_error(status);
    numbers.count = found.count;
    // One row for each group, taken at the group's first row. The columns are named by their
    // position, so two equal phrases cannot clash. The table exists just to have the keys graded
    // together.
    ref table = tal_table_new(int64_t(keys.size()));
    for (size_t k = 0; k < keys.size() && !table.failed(); ++k) {
        keys[k] = gather(keys[k], found.first.get(), found.count);
        if (keys[k].failed()) return std::move(keys[k]);
        table = tal_table_add_col(std::move(table), int64_t(k), keys[k]);
    }
    ref order = table.failed() ? std::move(table) : q_sort_grade(table, false);
    if (order.failed()) return order;
    const int64_t* sorted = tal_data<int64_t>(order);
    for (ref& key : keys) {
        // The keys follow the sorted order, and the group numbers must be changed to match, which
        // `rank` does below.
        key = gather(key, sorted, found.count);
        if (key.failed()) return std::move(key);
    }
    buffer<uint32_t> rank(found.count);
    numbers.start = buffer<int64_t>::zeroed(found.count + 1);
    numbers.group = tal_vec_of_len(TAL_I32, n);
    if (!rank || !numbers.start || numbers.group.failed()) return q_err(Q_ERR_WSFULL);
    // `sorted` tells which found group stands at a place; `rank` is the inverse, the place of a
    // found group. With sorted 2 0 1, rank becomes 1 2 0.
    for (int64_t g = 0; g < found.count; ++g) rank[sorted[g]] = uint32_t(g);
    auto* group = tal_data<uint32_t>(numbers.group);
    // Sizes are counted one slot to the right, so that the running sum turns them into starts.
    // Rows in groups 1 0 1 give 0 1 2 here and 0 1 3 after the sum: group 1 begins at 1 and ends
    // before 3.
    for (int64_t i = 0; i < n; ++i) ++numbers.start[(group[i] = rank[found.group[i]]) + 1];
    for (int64_t g = 0; g < found.count; ++g) numbers.start[g + 1] += numbers.start[g];
    return ref();
}

// What a column has in the rows of one group.
ref q_groups::column(int64_t name, int64_t group) {
    // A column is arranged by group once, at its first use, and kept under its name. Later groups
    // cost a search and a slice.
    auto at = std::ranges::find_if(columns, [name](auto& known) { return known.first == name; });
    if (at == columns.end()) {
        ref here = scope->column(name);
        if (here.failed()) return here;
        columns.emplace_back(name, arrange(here, numbers));
        at = columns.end() - 1;
    }
    // A failed arrangement is kept too, so later groups get the same error without a second
    // attempt.
    if (at->second.failed()) return at->second.share();
    return tal_vec_slice(at->second, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
}

row_set q_groups::rows(int64_t group) {
    // The row numbers go through the same arrangement as the columns, so item k of a group's
    // column belongs to item k of its row numbers.
    if (!row_numbers) {
        ref here = scope->rows().numbers();
        row_numbers = here.failed() ? std::move(here) : arrange(here, numbers);
    }
    ref mine = row_numbers.failed() ? row_numbers.share()
                                    : tal_vec_slice(row_numbers, numbers.start[group], numbers.start[group + 1] - numbers.start[group]);
    return row_set::list(mine.failed() ? tal_vec_new(TAL_I64, 0) : std::move(mine), scope->source.rows);
}

// ---- phrases that are an aggregate of one column -----------------------------------------------

namespace {

struct known_aggregate {
    std::string_view word;
    agg op;
};
// Aggregates of one argument. Those that depend on the form of the phrase, `cor`, `wavg` and
// `count distinct`, are picked out in known_phrase::open.
constexpr known_aggregate known_aggregates[] = {
    {"count", agg::count}, {"sum", agg::sum}, {"prd", agg::prd},     {"avg", agg::avg},   {"min", agg::min},
    {"max", agg::max},     {"med", agg::med}, {"first", agg::first}, {"last", agg::last}, {"dev", agg::dev},
    {"var", agg::var},     {"sdev", agg::sdev}, {"svar", agg::svar},
};

std::string_view word_of(const tal_t* f) {
    // A word written in q stands in a tree as its name.
    if (f && ((f->type == -TAL_SYM && tal_sym_text(f->i64) == "med") || f == q_registry_lookup_name("med", 1))) return "med";
    // Looked up as a function of one argument. Whatever is not found gives an empty word, which
    // matches nothing in the table above.
    const q_op_row* row = f && f->type >= TAL_UNARY ? q_registry_row_of(f, 1) : nullptr;
    return row ? row->name : std::string_view();
}

// The operands are borrowed from the phrase's tree and must not be used after it is gone. The
// fields mean something only after open() has answered true.
struct known_phrase {
    agg op;
    tal_t* argument;
    tal_t* other = nullptr; // on the left of an aggregate of two columns

    // False for phrases that the engine does not know.
    bool open(const tal_t* phrase) {
        // A call is a list of the function and its arguments, so two items are a call with one
        // argument and three a call with two.
        if (!phrase || phrase->type != TAL_LIST || phrase->len < 2 || phrase->len > 3) return false;
        tal_t** item = tal_items(phrase);
        argument = item[phrase->len - 1];
        if (phrase->len == 3) {
            const q_op_row* row = item[0] && item[0]->type >= TAL_UNARY ? q_registry_row_of(item[0], 2) : nullptr;
            std::string_view word = row ? row->name : std::string_view();
            op = word == "cor" ? agg::cor : agg::wavg;
            other = item[1];
            return word == "cor" || word == "wavg";
        }
        if (!q_known_aggregate(item[0], &op)) return false;
        // The tree (count; (distinct; x)) becomes the single aggregate distinct of x. From then on
        // the operation is no longer a count, so x is read as a column, which a count does not
        // need.
        if (op == agg::count && argument && argument->type == TAL_LIST && argument->len == 2 &&
            word_of(tal_items(argument)[0]) == "distinct") {
            op = agg::distinct;
            argument = tal_items(argument)[1];
        }
        return true;
    }
};

// Whether the phrase gives one item for each row, which depends on that row alone: columns and constants
// combined by words that work item by item.
bool is_itemwise(const tal_t* x, const q_source& source, bool* reads) {
    if (!x) return false;
    if (x->type == -TAL_SYM) {
        // `reads` is set here and not cleared anywhere, so the caller starts it at false. It tells
        // a phrase over rows from one made of constants alone, which is itemwise as well but has
        // no item for each row. Columns are tested before variables, so a column hides a variable
        // of the same name.
        if (source.has(x->i64) || tal_sym_text(x->i64) == "i") return *reads = true;
        // A variable counts as a constant if it holds an atom; a list would be paired with rows by
        // position, which grouping changes.
        ref value = q_env_resolve(x->i64);
        return value && !value.failed() && tal_is_atom(value) && value->type > -TAL_ENUM;
    }
    if (x->type == TAL_SYM) return x->len == 1 && !(x->attrs & Q_SYM_LIST); // a quoted symbol
    if (x->type != TAL_LIST) return tal_is_atom(x) && x->type > -TAL_ENUM;
    if (x->len < 2 || x->len > 3 || !tal_items(x)[0]) return false;
    tal_t* f = tal_items(x)[0];
    const q_op_row* row = f->type == TAL_UNARY || f->type == TAL_BINARY ? q_registry_row_of(f, int(x->len) - 1) : nullptr;
    // The phrase will be evaluated once over the rows together instead of group by group. That
    // gives the same items only if a word looks at one item at a time and has the same answer on
    // each call.
    if (!row || !row->shape || std::string_view(row->shape) != "atomic" || !row->deterministic) return false;
    for (int64_t i = 1; i < x->len; ++i) {
        if (!is_itemwise(tal_items(x)[i], source, reads)) return false;
    }
    return true;
}

// The values of one phrase, group by group.
ref by_group(tal_t* tree, q_scope& scope, q_groups& groups) {
    q_phrase phrase(tree);
    // With no groups there is no value to take a type from, so the phrase is evaluated once over
    // no rows, and the result is an empty list of the kind that a list of such values would be.
    if (groups.count() == 0) {
        q_scope none(scope.source, row_set::list(tal_vec_new(TAL_I64, 0), scope.source.rows));
        ref value = phrase.eval(none);
        if (value.failed()) return value;
        tal_t* one = value;
        ref sample = q_enlist_wrap(&one, 1);
        return sample.failed() ? std::move(sample) : q_typed_empty_like(tal_list_new(0), sample);
    }
    q_results values(groups.count());
    for (int64_t g = 0; g < groups.count(); ++g) {
        q_scope rows(groups, g);
        if (!values.add(phrase.eval(rows))) break;
    }
    return values.done();
}

// Those of a query's phrases that the engine computes for all groups in one pass over the rows.
class engine_phrases {
public:
    // `whole`: they read the source's own columns, else what the rows in force leave of them. What an
    // expression aggregates is evaluated here, once. Answers an error, else nothing.
    ref open(const q_phrases& phrases, q_scope& scope, bool whole) {
        taken.assign(phrases.size(), false);
        for (size_t k = 0; k < phrases.size(); ++k) {
            known_phrase known;
            ref column, other;
            // A phrase skipped here or below keeps `taken` false, and its value stays null for the
            // caller to fill in another way.
            if (!known.open(phrases[k])) continue;
            if (known.op == agg::count) {
                bool reads = false;
                // A count needs no values, just the certainty that its argument has one item for
                // each row. The column therefore stays null and the expression is not evaluated.
                if (!is_itemwise(known.argument, scope.source, &reads) || !reads) continue;
            } else {
                if (known.other && !read(known.other, scope, whole, &other)) continue;
                if (other.failed()) return other;
                if (!read(known.argument, scope, whole, &column)) continue;
                if (column.failed()) return column;
            }
            aggregate a{known.op, column, 1, other};
            if (!aggregate_admits(a)) continue;
            taken[k] = true;
            aggregates.push_back(a);
            // Two entries for each aggregate, null ones included, hold the operands for as long as
            // this object may run them.
            columns.push_back(std::move(column));
            columns.push_back(std::move(other));
        }
        return ref();
    }

    bool has(size_t phrase) const { return taken[phrase]; }
    // One aggregate is added for each phrase taken, so equal sizes mean that none was left out.
    // This also holds when there are no phrases.
    bool has_all() const { return aggregates.size() == taken.size(); }

    // Puts their values, one for each group, where the phrases stand. Nothing is put when the engine does
    // not know such keys.
    ref run(tal_t* const* by, int by_count, const row_set& rows, std::vector<ref>* keys, std::vector<ref>* values) const {
        int total = int(aggregates.size()), done = 0;
        // Without aggregates a pass is still needed if the caller wants the keys, which is why the
        // loop tests at its end.
        if (total == 0 && !keys) return ref();
        do {
            int n = std::min(total - done, aggregate_limit);
            ref got = aggregate_by(by, by_count, aggregates.data() + done, n, rows);
            if (!got || got.failed()) return got;
            // The answer lists the keys first and the aggregates after them. Keys are collected in
            // the first pass alone, or they would be appended again by later ones.
            for (int k = 0; k < by_count && keys && done == 0; ++k) keys->push_back(share(tal_items(got)[k]));
            for (size_t k = 0, at = 0; k < taken.size(); ++k) {
                if (!taken[k]) continue;
                // `at` counts the phrases taken, not all phrases. If phrases 0 and 2 are taken and
                // one aggregate fits in a pass, the second pass has done = 1: phrase 0 gets place
                // -1 and is passed over, phrase 2 gets place 0.
                int place = int(at++) - done;
                if (place < 0 || place >= n) continue;
                // A list comes out as its items, collected one by one, would have.
                ref column = share(tal_items(got)[by_count + place]);
                (*values)[k] = column->type == TAL_LIST ? q_list_collapse(std::move(column)) : std::move(column);
            }
            done += n;
        } while (done < total);
        return ref();
    }

private:
    // What an aggregate takes, or an error; false when it has no item for each row.
    static bool read(tal_t* argument, q_scope& scope, bool whole, ref* out) {
        bool reads = false;
        if (!is_itemwise(argument, scope.source, &reads) || !reads) return false;
        *out = whole ? scope.source.column(argument->i64) : scope.eval(argument);
        // True with a failed `out` means an error to report, not a phrase to skip. The length is
        // not compared for whole columns, as these span the source while the scope counts the rows
        // in force.
        return out->failed() || (q_is_list(*out) && (whole || (*out)->len == scope.count()));
    }

    std::vector<bool> taken; // by phrase
    std::vector<aggregate> aggregates;
    std::vector<ref> columns;
};

bool is_column(const tal_t* phrase, const q_source& source) { return phrase && phrase->type == -TAL_SYM && source.has(phrase->i64); }

// An aggregate of a column, not of an expression.
bool aggregates_column(const tal_t* phrase, const q_source& source) {
    known_phrase known;
    if (!known.open(phrase) || (known.other && !is_column(known.other, source))) return false;
    const tal_t* x = known.argument;
    // `count i` passes although `i` need not be a column, because a count reads no values. Other
    // aggregates of `i` need the row numbers evaluated in the scope.
    return is_column(x, source) || (known.op == agg::count && x && x->type == -TAL_SYM && tal_sym_text(x->i64) == "i");
}

// All of it by the engine; `values` stays as it was where that cannot be.
ref answer_by_engine(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys, std::vector<ref>* values) {
    // Where only columns are named, they are read where they lie.
    bool whole = std::ranges::all_of(by, [&](const ref& p) { return is_column(p, scope.source); }) &&
                 std::ranges::all_of(phrases, [&](const ref& p) { return aggregates_column(p, scope.source); });
    engine_phrases known;
    if (ref problem = known.open(phrases, scope, whole)) return problem;
    // A query known in part is left alone here; q_by_columns tries its known phrases again with
    // group numbers as the key.
    if (!known.has_all() || scope.count() == 0) return ref();
    std::vector<ref> columns;
    std::vector<tal_t*> key;
    for (const ref& phrase : by) {
        columns.push_back(whole ? scope.source.column(phrase->i64) : scope.eval_column(phrase));
        if (columns.back().failed()) return std::move(columns.back());
        // No error is raised here: the caller goes on to q_groups::open, which meets the same key
        // and reports the length.
        if (!whole && q_count(columns.back()) != scope.count()) return ref();
        key.push_back(columns.back());
    }
    // The rows must fit the columns. If 3 of 10 rows are in force, whole columns have 10 items and
    // go with the scope's 3 rows, while evaluated ones have 3 items and go with all of them.
    row_set everything = row_set::all(scope.count());
    return known.run(key.data(), int(key.size()), whole ? scope.rows() : everything, keys, values);
}

}

bool q_query_plain = false;

bool q_known_aggregate(const tal_t* f, agg* op) {
    std::string_view word = word_of(f);
    for (const known_aggregate& known : known_aggregates) {
        if (known.word == word) return *op = known.op, true;
    }
    return false;
}

// Gives the group's value back to each of its rows. A null ref means that the engine did not
// answer and the phrase must be evaluated otherwise.
ref q_by_aggregate(tal_t* phrase, q_scope& scope, const q_groups& groups) {
    if (q_query_plain || groups.count() == 0) return ref();
    engine_phrases known;
    if (ref problem = known.open(q_phrase_alone(phrase), scope, false)) return problem;
    if (!known.has_all()) return ref();
    std::vector<ref> value(1);
    tal_t* number = groups.numbers.group;
    if (ref problem = known.run(&number, 1, row_set::all(scope.count()), nullptr, &value)) return problem;
    // The group numbers were the key, so they serve as positions in the result. Values 10 20 with
    // numbers 1 0 1 become 20 10 20.
    return value[0] ? gather(value[0], tal_data<uint32_t>(number), scope.count()) : ref();
}

ref q_by_columns(const q_phrases& phrases, const q_phrases& by, q_scope& scope, std::vector<ref>* keys, std::vector<ref>* values) {
    // A null entry marks a phrase still without a value. The steps below go from the quickest way
    // to the most general, and each fills what the one before left null.
    values->resize(phrases.size());
    bool engine = !q_query_plain && !scope.source.is_dict();
    if (engine) {
        if (ref problem = answer_by_engine(phrases, by, scope, keys, values)) return problem;
        // Keys are put only by an engine run that answered, so an empty list here means the work
        // is still to be done.
        if (!keys->empty()) return ref();
    }
    q_groups groups;
    if (ref problem = groups.open(by, scope)) return problem;
    if (engine && groups.count() > 0) {
        engine_phrases known;
        if (ref problem = known.open(phrases, scope, false)) return problem;
        // Keys that the engine would not take are replaced by the group numbers. No keys are asked
        // back, since `groups` already has the real ones in the same order.
        tal_t* number = groups.numbers.group;
        if (ref problem = known.run(&number, 1, row_set::all(scope.count()), nullptr, values)) return problem;
    }
    for (size_t k = 0; k < phrases.size(); ++k) {
        ref& column = (*values)[k];
        if (!column) column = by_group(phrases[k], scope, groups);
        // An error leaves before the keys are handed over, so the caller gets them only together
        // with a full set of values.
        if (column.failed()) return std::move(column);
    }
    *keys = std::move(groups.keys);
    return ref();
}
