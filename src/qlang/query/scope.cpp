// `q_scope` holds the rows in force. `where` narrows them phrase by phrase: comparisons of a column with a value wait
// and are tested together by `filter`, anything else is evaluated and its flags are kept. `q_phrase` runs a tree in a
// frame that finds columns before variables.
#include "qlang/query/scope.h"

#include <algorithm>

#include "ops/expression/computed_column.h"
#include "ops/order/sort.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/io/net/providers.h"
#include "qlang/ops/bang.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/fby.h"
#include "qlang/query/once_for_each_kind.h"
#include "qlang/query/phrase_steps.h"
#include "qlang/query/simpler_phrases.h"
#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "qlang/run/nodes.h"
#include "qlang/run/value_of.h"
#include "qlang/show/value_text.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

// ---- the table ---------------------------------------------------------------------------------

namespace {

// The count starts at 0 and is tested before a lookup, so the ninth lookup is refused. This bounds
// the loop in `open` when names lead in a circle.
constexpr int name_limit = 8; // names that name names

bool names_file(const tal_t* x) { return x->type == -TAL_SYM && tal_sym_text(x->i64).starts_with(':'); }

// Used where a row set has failed without an error value of its own. An interrupt is asked about
// first, as it too can leave work undone and should not be reported as a lack of memory.
ref no_rows() { return q_err(tal_interrupted() ? Q_ERR_STOP : Q_ERR_WSFULL); }

// Rows of a dictionary: its longest entry, 1 when all are atoms.
int64_t dict_rows(tal_t* dict) {
    int64_t n = q_count(dict), most = -1;
    for (int64_t i = 0; i < n; ++i) {
        ref entry = q_item(tal_dict_vals(dict), i);
        // Failed entries, atoms and types from TAL_LAMBDA upwards do not count as lists. Entries 1
        // 2, 7 and 1 2 3 4 give 4, and the atom 7 is repeated when its column is read.
        if (!entry.failed() && entry->type >= 0 && entry->type < TAL_LAMBDA) most = std::max(most, q_count(entry));
    }
    return most >= 0 ? most : n > 0;
}

} // namespace

failure q_source::open(tal_t* operand) {
    // A provider may supply the table in place of the operand. If none does, the operand is shared
    // and may still be a name, which the loop below follows.
    std::optional<ref> far = q_provider_from_table(operand);
    value = far ? std::move(*far) : share(operand);
    if (value.failed()) return std::move(value);
    for (int named = 0; value->type == -TAL_SYM; ++named) {
        if (named == name_limit) return q_err(Q_ERR_TYPE);
        int64_t name = value->i64;
        std::optional<ref> known = names_file(value) ? q_eval_value(value) : q_env_handle_resolve(name);
        if (!known) return q_err_name(tal_sym_text(name));
        // A view is replaced by its value on the spot, so the loop condition sees the result, and
        // a view that yields a name is followed like any other.
        value = q_carrier(*known) == Q_VIEW ? q_view_value(std::move(*known)) : std::move(*known);
        if (value.failed()) return std::move(value);
    }
    if (q_type_is_keyed(value)) {
        // The count is taken while keys and values are still apart; after flattening they are
        // columns of one table.
        keys = tal_table_ncols(tal_dict_keys(value));
        value = q_table_flatten(value);
        if (value.failed()) return std::move(value);
    }
    if (!q_type_is_table(value) && !q_type_is_dict(value)) return q_err(Q_ERR_TYPE);
    if (q_type_coord_kind(value) == Q_STORED_FLIPPED) { // its columns are not there
        // Such a table says only where its columns should come from. A place beginning with a
        // colon gives an input error, any other is reported as an unknown name.
        const std::string_view place = tal_sym_text(q_type_coord_sym(value));
        return place.starts_with(':') ? q_err(Q_ERR_IO) : q_err_name(place);
    }
    rows = is_dict() ? dict_rows(value) : tal_table_nrows(value);
    return {};
}

std::optional<ref> q_source::column(int64_t name) const {
    if (!is_dict()) {
        int64_t at = tal_table_find_col(value, name);
        if (at < 0) return std::nullopt;
        return share(tal_table_get_col_idx(value, at));
    }
    const tal_t* names = tal_dict_keys(value);
    for (int64_t i = 0; names->type == TAL_SYM && i < names->len; ++i) {
        if (tal_sym_at(names, i) == name) return q_item(tal_dict_vals(value), i);
    }
    return std::nullopt;
}

bool q_source::has(int64_t name) const {
    // The row numbers can be read through `q_scope::column`, but they are not a stored column, and
    // callers use a yes from here to fetch one from the source.
    if (q_names_rows(name)) return false;
    if (!is_dict()) return tal_table_find_col(value, name) >= 0;
    return column(name).has_value();
}

// ---- the rows ----------------------------------------------------------------------------------

q_scope::q_scope(const q_source& s, row_set r)
    : q_table_scope{[](q_table_scope* self, int64_t name) {
          // Names looked up by running code come through here. A column that the phrase names just
          // once is dropped from `read` after it is found, so that the cache does not hold on to
          // it while the phrase goes on.
          q_scope& scope = *static_cast<q_scope*>(self);
          std::optional<ref> column = scope.column(name);
          if (std::ranges::find(scope.read_once, name) != scope.read_once.end()) scope.read.drop(name);
          return column;
      }},
      source(s), in_force(std::move(r)) {}

// A group's rows are not listed yet. `listed` is false until `rows` or `set_rows` is called, so a
// phrase that needs only the group's columns or its size does not pay for the list.
q_scope::q_scope(q_groups& groups, int64_t g) : q_scope(groups.scope->source, row_set()) {
    grouped = &groups;
    group = g;
    listed = false;
}

// The stages depend on each other: the group's rows are listed, the waiting conditions narrow
// them, and a scan left unfinished is completed. Errors go to `failed`, because the reference
// returned has no room for them.
const row_set& q_scope::rows() {
    if (!std::exchange(listed, true)) in_force = grouped->rows(group);
    if (!waiting.empty()) failed = apply_waiting();
    // This test has to follow `apply_waiting`, which can itself leave a new unfinished scan
    // behind.
    if (untested) {
        const auto scan = std::move(untested);
        failed = scan->finish(&in_force);
        if (failed)
            in_force = row_set::list(tal_oom(), source.rows); // none, so that nobody takes them for the right ones
        // Finishing the scan changes the rows in force without `set_rows`, so the columns read
        // earlier are discarded here.
        read.clear();
    }
    return in_force;
}
// The size of a group is known without listing its rows. Once they are listed, or replaced by a
// condition, the count comes from the rows, and asking applies whatever still waits.
int64_t q_scope::count() { return listed ? rows().count() : grouped->numbers.size(group); }

// All that was tied to the former rows goes: the group, the unfinished scan and the columns read.
// `listed` becomes true so that `rows` does not ask a group that is no longer set.
void q_scope::set_rows(row_set rows) {
    grouped = nullptr;
    listed = true;
    untested.reset();
    in_force = std::move(rows);
    read.clear();
}

failure q_scope::apply_waiting() {
    if (waiting.empty()) return {};
    // The list is emptied before `filter` runs, so the same tests are not applied again by a later
    // call of `rows`.
    const std::vector<int> tests = std::exchange(waiting, {});
    row_set rows = std::move(in_force);
    std::unique_ptr<row_scan> rest;
    // The tests are numbers of steps in `steps`. `filter` may stop early and hand over the
    // remainder in `rest`; the rows are then provisional until `rows` finishes it.
    failure problem = filter(steps, tests.data(), int(tests.size()), &rows, &rest);
    if (!problem && rows.failed()) problem = no_rows();
    // This has to come before `untested` is set, because `set_rows` resets that member and would
    // throw the new scan away.
    set_rows(std::move(rows));
    untested = std::move(rest);
    return problem;
}

// The cheapest sources are asked first: columns already read, then what the group has found, then
// the group's part of a vector. Only after these are the rows settled and the source's column
// narrowed.
std::optional<ref> q_scope::column(int64_t name) {
    if (std::optional<ref> known = read.find(name)) return known;
    if (tal_t* known = grouped ? grouped->found_in(name, group) : nullptr) return share(known);
    ref column; // none: the rows' numbers
    if (!q_names_rows(name)) {
        std::optional<ref> known = source.column(name);
        if (!known) return known;
        column = std::move(*known);
    }
    if (grouped && column && !source.is_dict() && tal_is_vector(column)) {
        return grouped->column(name, group);
    }
    const row_set& now = rows();
    // The error is moved out, so it is reported once and does not cling to the scope.
    if (failed) return std::move(failed);
    if (now.failed()) return no_rows();
    if (!column) {
        column = now.numbers();
    } else if (column.failed() || now.is_all()) {
        // With all rows in force the source's own column is the answer, and there is nothing to
        // pick or to keep in `read`.
        return column;
    } else if (source.is_dict() && !is_collection(column)) {
        ref numbers = now.numbers();
        column = q_iterates(column) ? q_index_at(column, numbers) : q_table_bcast_col(column, now.count());
    } else if (column->type == TAL_LIST) {
        ref whole = std::move(column);
        // Picked items of a general list may form a simple vector, hence the collapse. With no
        // items the type would be lost, so the whole column serves as the model.
        column = q_typed_empty_like(q_list_collapse(now.column(whole)), whole);
    } else {
        column = now.column(column);
    }
    return read.keep(name, std::move(column));
}

// f(name) wherever a phrase may name a column.
template <class F>
static void each_name(const tal_t* phrase, F&& f) {
    if (!phrase) return;
    if (phrase->type == -TAL_SYM) f(phrase->i64);
    // A symbol vector may be plain data and not names. Counting its symbols anyway errs on the
    // cautious side: a column is at worst held in `read` longer than needed.
    for (int64_t i = 0; phrase->type == TAL_SYM && i < phrase->len; ++i) f(tal_sym_at(phrase, i));
    if (phrase->type != TAL_LIST) return;
    for (const tal_t* part : items<tal_t*>(const_cast<tal_t*>(phrase))) each_name(part, f);
}

// Finds the names that occur exactly once in the phrase and not at all in `others`. For a phrase
// like a+a*b the name a is met twice and only b remains; if another phrase reads b, nothing
// remains.
void q_scope::begin(const tal_t* phrase, std::span<const ref> others) {
    if (source.rows < q_few_rows) return;
    std::vector<int64_t> twice;
    read_once.clear();
    each_name(phrase, [&](int64_t name) {
        const bool known = std::ranges::find(read_once, name) != read_once.end();
        (known ? twice : read_once).push_back(name);
    });
    for (const ref& other : others) each_name(other, [&](int64_t name) { twice.push_back(name); });
    std::erase_if(read_once, [&](int64_t name) { return std::ranges::find(twice, name) != twice.end(); });
}

ref q_scope::eval(tal_t* phrase) {
    // The shortcuts below suit large tables and ungrouped rows. Grouped scopes, dictionaries,
    // small sources and plain mode go straight to the general evaluation at the end.
    if (!grouped && !q_query_plain && !source.is_dict() && source.rows >= q_few_rows && phrase &&
        phrase->type == TAL_LIST) {
        std::vector<ref> total;
        // A phrase that is no total leaves a null entry, and the next way is tried. An error from
        // `q_totals` is final.
        if (failure problem = q_totals(q_phrase_alone(phrase), *this, &total)) return problem;
        if (total[0]) return std::move(total[0]);
        if (std::optional<ref> ends = q_by_order(phrase, *this)) return std::move(*ends);
        if (std::optional<ref> column = computed(phrase)) return std::move(*column);
        if (std::optional<ref> value = of_computed(phrase)) return std::move(*value);
    }
    return q_phrase(phrase).eval(*this);
}

// What words say of a whole column that is computed once for each kind of row: `sum"J"$1_'string s`.
std::optional<ref> q_scope::of_computed(tal_t* phrase) {
    std::vector<tal_t*> words;
    tal_t* items = phrase;
    // Words with one argument are peeled off from the outside until what is left depends on the
    // row alone. In the example `sum` is peeled and the cast of the shortened texts remains.
    for (; !q_follows_from_row(items, *this); items = tal_items(items)[1]) {
        const q_op_row* word = q_word_of(items, source);
        if (!word || items->len != 2 || tal_items(items)[0]->type == -TAL_SYM ||
            !q_is_quiet_word(tal_items(items)[0], {tal_items(items) + 1, 1}, source))
            return std::nullopt;
        words.push_back(tal_items(items)[0]);
    }
    expression e;
    // If the engine can do the inner phrase as a step, this way has no use, and the same holds
    // when nothing was peeled off.
    if (words.empty() || items->type != TAL_LIST || q_add_step(e, items, *this) >= 0) return std::nullopt;
    std::optional<ref> value = q_once_for_each_kind(items, *this);
    // `words` holds the outermost word first, so taking from the back applies the innermost first.
    // For f g h x with h x worked out, g is applied and then f.
    for (; value && !value->failed() && !words.empty(); words.pop_back()) value = q_apply1(words.back(), *value);
    // An error here is not reported. The general evaluation runs the phrase again and gives the
    // error in its usual form.
    return value && value->failed() ? std::nullopt : std::move(value);
}

// `string 2*v`, and `string v` of some rows: items that are worked out, or picked, as their texts are written.
std::optional<ref> q_scope::written(tal_t* phrase) {
    const q_op_row* word = q_word_of(phrase, source);
    if (!word || phrase->len != 2 || !word->calls(q_string_fn)) return std::nullopt;
    expression e;
    const int step = q_add_step(e, tal_items(phrase)[1], *this);
    const bool numbers = step >= 0 && !e.is_constant(step) && e.type(step) <= TAL_TIME && e.type(step) != TAL_SYM;
    // A stored column with all rows in force needs neither working out nor picking, so it is
    // declined. Asking for rows and count may apply waiting conditions, which is why `failed` is
    // looked at last.
    if (!numbers || (e.column_of(step) && rows().is_all()) || !computed_column::suits(e, step, count()) || failed)
        return std::nullopt;
    computed_column items;
    tal_t* const column = items.open(e, step, rows());
    ref texts = column ? q_string_fn(column) : ref();
    // The items are produced while `q_string_fn` reads them, so a failure can show up only
    // afterwards, and the texts are then dropped.
    return !texts || items.failed() ? std::nullopt : std::optional(std::move(texts));
}

// A phrase that looks at one row at a time, in one pass over its columns.
std::optional<ref> q_scope::computed(tal_t* phrase) {
    expression e;
    const int step = add_step(e, phrase);
    // Phrases the engine refuses, and those that call words and give symbols, are first tried once
    // for each kind of row and then as written texts.
    if (step < 0 || (e.calls_words(step) && e.type(step) == TAL_SYM)) {
        if (std::optional<ref> column = q_once_for_each_kind(phrase, *this)) return column;
        if (std::optional<ref> column = written(phrase)) return column;
    }
    tal_t* const column = step < 0 ? nullptr : e.column_of(step);
    // Constants and plain columns are left to the general evaluation. The column of an `fby` is
    // the exception, as it was worked out for this phrase and would otherwise be computed twice.
    if (step < 0 || e.is_constant(step) || (column && !q_fby_call(phrase, source))) return std::nullopt;
    const row_set& now = rows();
    if (failed) return std::move(failed);
    if (column) return now.column(column); // it was made for this phrase
    // With no rows there is nothing to evaluate, and the general way decides what type the empty
    // result has.
    return now.count() ? std::optional(evaluate(e, step, now)) : std::nullopt;
}

ref q_scope::eval_column(tal_t* phrase) {
    ref value = eval(phrase);
    if (value.failed() || q_iterates(value)) return value;
    return q_table_bcast_col(value, count());
}

ref q_phrase::eval(q_scope& scope) const {
    if (!tree) return q_err(Q_ERR_TYPE);
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    const bool is_name = tree->type == -TAL_SYM;
    if (is_name) {
        if (std::optional<ref> column = scope.column(tree->i64)) return std::move(*column);
    } else if (tree->type != TAL_LIST && tree->type != TAL_SYM) {
        return share(tree);
    } else if (!code) {
        // On few rows the answer may come without any code. Otherwise the tree is lowered once and
        // the code is kept, so later calls, for other groups say, skip both steps.
        if (ref value = q_phrase_of_few(tree, scope)) return value;
        code = q_lower_tree(tree);
    }
    if (code.failed()) return code.share();
    q_call_level level;
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    if (!q_frame_push({.table = &scope})) return q_err(Q_ERR_STACK);
    // `code` is null only for a lone name that is no column, and that name is then looked up as a
    // variable. The frame is popped right after, before any return.
    ref value = code ? q_run(*q_code_of(code)->statements[0], nullptr).box() : q_name_value(tree->i64);
    q_frame_pop();
    if (value.failed()) q_dbg_locate_phrase(value, tree);
    if (!value) return q_err(Q_ERR_TYPE);
    if (!q_type_is_empty_list(value) || scope.count()) return value;
    if (std::optional<ref> item = q_item_of_none(tree, scope.source)) return std::move(*item);
    return value;
}

// ---- conditions --------------------------------------------------------------------------------

bool q_scope::wait_for(int step) {
    // A test must give a boolean that varies by row. A false result means that nothing was queued
    // and the caller has to apply the phrase in another way.
    if (step < 0 || steps.is_constant(step) || steps.type(step) != TAL_B8) return false;
    waiting.push_back(step);
    return true;
}

// A word takes far longer for a symbol than a comparison for a row. So what waits is tested first when the symbols are many;
// when they are not, it goes on waiting, as an index may answer a later condition.
bool q_scope::leaves_few(int64_t symbols) {
    // With 1,600,000 rows, more than 100,000 symbols make the waiting tests run now. The call is
    // made for its effect on `in_force`, which the next line counts.
    if ((!waiting.empty() || untested) && symbols > source.rows / 16) rows();
    // For 1000 symbols the answer is yes below 250 rows. `in_force` is counted as it stands, so
    // conditions that still wait are not yet reflected.
    return in_force.count() < symbols / 4; // symbols in the order of their domain are read faster
}

int q_scope::add_step(expression& e, tal_t* phrase) {
    // Totals are allowed while steps are added for an ungrouped scope. The former setting is put
    // back afterwards, so a nested call does not change it for the outer one.
    const bool outer = std::exchange(adds_totals, !grouped);
    const int step = q_add_step(e, phrase, *this);
    adds_totals = outer;
    return step;
}

// Lets a value that depends on many rows stand in a row-by-row expression, either as a constant or
// as an `fby` column. Errors become `refused`, so the ordinary evaluation runs and reports them.
int q_scope::add_total(expression& e, tal_t* phrase) {
    if (!adds_totals) return expression::refused;
    if (!untested && q_total_of(phrase, source)) { // `w>avg w`: one value beside all rows in force
        std::vector<ref> total;
        if (q_totals(q_phrase_alone(phrase), *this, &total)) return expression::refused;
        if (!total[0]) total[0] = q_phrase(phrase).eval(*this);
        // With w of 1 2 6 the average 3 becomes a constant that each w is compared with. A result
        // that is not an atom has no single value to set beside the rows.
        return !total[0].failed() && tal_is_atom(total[0]) ? e.constant(total[0]) : expression::refused;
    }
    const q_fby_call call(phrase, source);
    const auto& [f, items, by] = call;
    if (!f || (!q_is_builtin(f) && q_carrier(f) != Q_LAMBDA) || !q_is_quiet(items, source) || !q_is_quiet(by, source) ||
        untested)
        return expression::refused;
    // Of some rows, groups are found among all where keys and values say nothing of other rows.
    const bool all = rows().is_all();
    bool reads = false;
    // Working on all rows pays only if enough are left: of 1000 rows, 200 are below the quarter of
    // 250 and are refused. Values or keys that look at neighbouring rows would also differ between
    // all rows and some.
    if (!all && (count() < source.rows / 4 || !q_is_itemwise(items, source, &reads) ||
                 (!q_is_itemwise(by, source, &reads) && q_columns_side_by_side(by, source).empty())))
        return expression::refused;
    // A function that can work from the row numbers gets no values at all. `values` is then null
    // on purpose, and the check below lets that through.
    const bool numbers = items->type == -TAL_SYM && q_names_rows(items->i64) && q_knows_rows(f);
    q_scope whole(source, row_set::all(source.rows));
    const ref values = numbers ? ref() : whole.eval(items), keys = whole.eval(by);
    if ((!values && !numbers) || !keys || values.failed() || keys.failed()) return expression::refused;
    // `kept` outlives this call, so what is stored in its new entry is still there when the
    // expression is evaluated later.
    return q_add_fby(&e, f, values, keys, rows(), &kept.emplace_back());
}

// What the engine can work out row by row waits, to be tested together with the conditions that follow.
failure q_scope::add_condition(tal_t* phrase, bool* taken) {
    *taken = false;
    // Rows that repeat or are out of order cannot be narrowed by the tests, so such phrases go to
    // `keep`. `in_force` is read directly, since `rows` would apply the waiting tests too early.
    if (source.is_dict() || phrase->type != TAL_LIST || phrase->len < 2 || phrase->len > 3 || !in_force.ascending())
        return {};
    tal_t** item = tal_items(phrase);
    // On a few rows the words are done before the engine would have begun, unless it knows the answer.
    const bool engine =
        !q_query_plain &&
        (source.rows >= q_few_rows || std::any_of(item + 1, item + phrase->len, [&](tal_t* x) {
             // Even a small table goes to the engine if an argument is a sorted or indexed column,
             // because the rows can then be found without testing each one.
             const tal_t* column = x && x->type == -TAL_SYM ? tal_table_get_col(source.value, x->i64) : nullptr;
             return column && tal_is_vector(column) && (column->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX));
         }));
    // This only narrows the rows beforehand. The phrase is not marked as taken, and it is still
    // tested below on the rows that remain.
    if (ref few = engine && source.rows >= q_few_rows ? q_rows_below_rank(phrase, *this) : ref())
        set_rows(row_set::ascending_list(std::move(few), source.rows));
    if (engine && wait_for(add_step(steps, phrase))) return *taken = true, failure();
    // Adding the step may have asked for the rows and so applied earlier conditions. An error from
    // them is returned before more work is done on wrong rows.
    if (failed) return std::move(failed);

    // A column beside a value of any making: what that reads, it reads from the rows that are left, so asking for it
    // applies what waits.
    const q_op_row* word = phrase->len == 3 && item[0] ? q_registry_row_of(item[0], 2) : nullptr;
    if (!word || word->dyadic.by_item == q_by_item::none || !item[1] || !item[2]) return {};
    auto names_column = [&](const tal_t* x) { return x->type == -TAL_SYM && source.has(x->i64); };
    // The left argument is preferred when both name columns. The other one is then `item[3 - at]`:
    // 2 when `at` is 1, and 1 when it is 2.
    const int at = names_column(item[1]) ? 1 : 2;
    if (!names_column(item[at])) return {};
    *taken = true;
    const ref value = eval(item[3 - at]);
    if (value.failed()) return value.share();
    if (engine) {
        int args[2];
        // The steps go back into the order of the phrase: with `at` 2 the column fills `args[1]`
        // and the value `args[0]`. This matters for words such as < whose sides differ.
        args[at - 1] = steps.column(tal_table_get_col(source.value, item[at]->i64));
        args[2 - at] = steps.constant(value);
        if (wait_for(q_add_call(steps, item[0], args, 2, *this))) return {};
    }
    // If the engine refuses the call, the word is applied to the column narrowed to the rows in
    // force, which matches the rows that `eval` read the value from.
    const ref column = *this->column(item[at]->i64);
    if (column.failed()) return column.share();
    return keep(at == 1 ? q_apply2(item[0], column, value) : q_apply2(item[0], value, column));
}

// Keeps the rows whose flag is set; numbers say how often a row is taken.
failure q_scope::keep(ref flags) {
    if (!flags) return q_err(Q_ERR_TYPE);
    if (flags.failed()) return flags;
    const row_set& now = rows();
    if (failed) return std::move(failed);
    if (!now.count()) return {}; // of no rows some phrases give an atom, as `() in ("ab";"cd")` does
    // The quick way needs exactly one boolean for each row in force, in ascending order.
    // Everything else is turned into places first.
    if (flags->type == TAL_B8 && flags->len == now.count() && now.ascending()) {
        set_rows(now.keep(tal_data<uint8_t>(flags)));
        if (in_force.failed()) return no_rows();
        return {};
    }
    ref places = q_where(flags);
    if (!places) return q_err(Q_ERR_TYPE);
    if (places.failed()) return places;
    ref numbers = now.numbers();
    if (numbers.failed()) return numbers;
    // Places within the rows in force become row numbers of the source: places 0 0 2 in rows 4 7 9
    // give 4 4 9.
    ref rows = q_index_at(numbers, places);
    if (rows.failed()) return rows;
    if (rows->type != TAL_I64) return q_err(Q_ERR_TYPE);
    bool ascending = true;
    for (int64_t before = -1; const int64_t row : items<int64_t>(rows)) {
        if (uint64_t(row) >= uint64_t(source.rows)) return q_err(Q_ERR_LENGTH);
        // `before` starts below any valid row, and a row must exceed the one before it. So 4 7 9
        // stays ascending, while 4 4 9 does not, because of the repeat.
        ascending &= std::exchange(before, row) < row;
    }
    // Order is worth detecting, since `add_condition` lets later phrases wait for the engine only
    // when the rows ascend.
    set_rows(ascending ? row_set::ascending_list(std::move(rows), source.rows)
                       : row_set::list(std::move(rows), source.rows));
    return {};
}

// Gathers what `rows` could not return: a stored error comes first, and a failed row set without
// one gets its reason from `no_rows`. Taking the error clears it.
failure q_scope::problem() {
    if (failed) return std::move(failed);
    return in_force.failed() ? failure(no_rows()) : failure();
}

// A phrase is either taken by `add_condition` or evaluated and passed to `keep`, and the first
// problem ends the loop. A null or empty clause leaves the rows as they are.
failure q_scope::where(tal_t* phrases, bool later) {
    if (!phrases || tal_is_null(phrases)) return {};
    if (tal_is_vector(phrases) && phrases->len == 0) return {};
    if (phrases->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    for (int64_t k = 0; k < phrases->len; ++k) {
        tal_t* phrase = tal_items(phrases)[k];
        if (!phrase) return q_err(Q_ERR_TYPE);
        if (tal_is_error(phrase)) return share(phrase);
        bool taken = false;
        failure problem = add_condition(phrase, &taken);
        if (!problem && !taken) problem = keep(eval(phrase));
        if (problem) return problem;
    }
    if (failure problem = apply_waiting()) return problem;
    // `apply_waiting` may leave a scan unfinished, and this call completes it. With `later` set it
    // stays open, and the next call of `rows` does the work and meets any error.
    if (!later) rows();
    return problem();
}

// ---- small helpers -----------------------------------------------------------------------------

bool q_is_empty_clause(const tal_t* x) { return tal_is_null(x) || q_type_is_empty_list(x); }

bool q_lacks_phrases(const tal_t* clause) {
    // Two names with three phrases, or with none, leave the clause without a proper pairing, and
    // this is how a caller can tell.
    return clause->type == TAL_DICT && q_count(tal_dict_vals(clause)) != q_count(tal_dict_keys(clause));
}

q_phrases q_phrases_of(tal_t* list) {
    q_phrases all;
    all.reserve(size_t(q_count(list)));
    for (int64_t i = 0; i < q_count(list); ++i)
        all.push_back(list->type == TAL_LIST ? texts_as_list(tal_items(list)[i]) : q_item(list, i));
    return all;
}

q_phrases q_phrase_alone(tal_t* tree) {
    q_phrases one;
    one.push_back(share(tree));
    return one;
}

bool q_names_collide(tal_t* names) {
    // The loop condition holds the type test, so names that are not symbols count as free of
    // repeats here; `q_named_table` refuses them separately.
    for (int64_t i = 0; names->type == TAL_SYM && i < names->len; ++i) {
        if (tal_keys_find(names, tal_sym_at(names, i)) != i) return true;
    }
    return false;
}

ref q_own_column(ref column) {
    // A small slice would keep a much larger parent in memory. At 25 of 100 items it is copied, as
    // 4 times 25 does not exceed 100; at 26 it stays shared.
    if (column.failed() || !tal_is_slice(column) || 4 * column->len > column->parent->len) return column;
    ref own = tal_cow(std::move(column));
    // Copying the column is not enough for TAL_STR, so such a column also goes through
    // `texts_apart`. A failed copy is returned before its type is read.
    return own.failed() || own->type != TAL_STR ? std::move(own) : texts_apart(std::move(own));
}

ref q_named_table(tal_t* names, std::vector<ref> columns) {
    if (names->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    if (q_names_collide(names)) return q_err(Q_ERR_DUP);
    // -1 stands for "no column with a length so far" and must stay distinct from 0, which is the
    // length of empty columns.
    int64_t rows = -1;
    for (const ref& column : columns) {
        if (!q_iterates(column)) continue;
        if (rows >= 0 && q_count(column) != rows) return q_err(Q_ERR_LENGTH);
        rows = q_count(column);
    }
    ref table = tal_table_new(int64_t(columns.size()));
    for (size_t k = 0; k < columns.size() && !table.failed(); ++k) {
        // Atoms alone make a table of one row. Beside columns of length 0 an atom is repeated zero
        // times, so the table stays empty and the lengths agree.
        ref column = q_iterates(columns[k]) ? q_own_column(std::move(columns[k]))
                                            : q_table_bcast_col(columns[k], rows < 0 ? 1 : rows);
        if (column.failed()) return column;
        table = tal_table_add_col(std::move(table), tal_sym_at(names, int64_t(k)), column);
    }
    return table;
}
