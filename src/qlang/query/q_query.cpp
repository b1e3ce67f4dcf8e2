// `q_scope` holds the rows in force. `where` narrows them phrase by phrase: comparisons of a column with a value wait
// and are tested together by `filter`, anything else is evaluated and its flags are kept. `q_phrase` runs a tree in a
// frame that finds columns before variables.
#include "qlang/query/q_query.h"

#include "ops/order/sort.h"
#include "qlang/ops/q_bang.h"
#include "qlang/ops/q_fill.h"
#include "qlang/ops/q_value.h"
#include "qlang/run/q_call.h"
#include "qlang/run/q_code.h"
#include "qlang/run/q_index.h"
#include "qlang/values/q_list.h"
#include "vec/sym.h"

// ---- the table ---------------------------------------------------------------------------------

namespace {

// A name may lead to another name, and eight lookups are followed. If the eighth still gives a
// symbol, `open` returns a type error, so a name that leads back to itself ends there instead of
// looping.
constexpr int name_limit = 8; // names that name names

int64_t sym_i() { return tal_sym_intern("i"); }

bool names_file(const tal_t* x) { return x->type == -TAL_SYM && tal_sym_text(x->i64).starts_with(':'); }

// A failed row set does not say why it failed, so the reason is chosen here: a pending interrupt
// gives the stop error, anything else counts as lack of memory.
ref no_rows() { return q_err(tal_interrupted() ? Q_ERR_STOP : Q_ERR_WSFULL); }

// Rows of a dictionary: its longest entry, 1 when all are atoms.
int64_t dict_rows(tal_t* dict) {
    // `most` stays -1 until a list is met, which tells "all atoms" from "an empty list". Entries 1
    // 2 3 and 5 give 3, entries 5 and 6 give 1, a lone empty list gives 0, and so does a
    // dictionary without entries.
    int64_t n = q_count(dict), most = -1;
    for (int64_t i = 0; i < n; ++i) {
        ref entry = q_item(tal_dict_vals(dict), i);
        // Atoms have negative types and fail the first test. Types from TAL_LAMBDA upwards are
        // left out as well, so a function held as an entry adds no rows.
        if (!entry.failed() && entry->type >= 0 && entry->type < TAL_LAMBDA) most = std::max(most, q_count(entry));
    }
    return most >= 0 ? most : n > 0;
}

} // namespace

// Names are followed first, then a keyed table is flattened, then the kind is checked, and the
// rows are counted last, on the final value. An operand that is neither table nor dictionary after
// that is a type error.
failure q_source::open(tal_t* operand) {
    value = share(operand);
    for (int named = 0; value->type == -TAL_SYM; ++named) {
        if (named == name_limit) return q_err(Q_ERR_TYPE);
        int64_t name = value->i64;
        std::optional<ref> known = names_file(value) ? q_eval_value_wrap(value) : q_env_handle_resolve(name);
        if (!known) return q_err_name(tal_sym_text(name));
        value = std::move(*known);
        if (value.failed()) return std::move(value);
    }
    if (q_type_is_keyed(value)) {
        // The number of key columns has to be read before the next line replaces `value`, since
        // the flat table no longer shows which columns were keys.
        keys = tal_table_ncols(tal_dict_keys(value));
        value = q_table_flatten(value);
        if (value.failed()) return std::move(value);
    }
    if (!q_type_is_table(value) && !q_type_is_dict(value)) return q_err(Q_ERR_TYPE);
    rows = is_dict() ? dict_rows(value) : tal_table_nrows(value);
    return {};
}

// An empty optional means that there is no such column, which is not an error: `q_phrase::eval`
// then goes on to look for a variable. The column comes whole, not narrowed to the rows in force.
std::optional<ref> q_source::column(int64_t name) const {
    if (!is_dict()) {
        int64_t at = tal_table_find_col(value, name);
        if (at < 0) return std::nullopt;
        return share(tal_table_get_col_idx(value, at));
    }
    const tal_t* names = tal_dict_keys(value);
    // The type test sits in the loop condition, so a dictionary whose keys are not symbols has no
    // columns at all.
    for (int64_t i = 0; names->type == TAL_SYM && i < names->len; ++i) {
        if (tal_sym_at(names, i) == name) return q_item(tal_dict_vals(value), i);
    }
    return std::nullopt;
}

bool q_source::has(int64_t name) const {
    // `q_scope::column` does answer `i`, but no stored column stands behind it. Saying no here
    // keeps `add_condition` from building a condition on a column that it could not fetch.
    if (name == sym_i()) return false;
    if (!is_dict()) return tal_table_find_col(value, name) >= 0;
    return column(name).has_value();
}

// ---- the rows ----------------------------------------------------------------------------------

q_scope::q_scope(const q_source& s, row_set r)
    : q_table_scope{[](q_table_scope* self, int64_t name) { return static_cast<q_scope*>(self)->column(name); }},
      source(s), in_force(std::move(r)) {}

q_scope::q_scope(q_groups& groups, int64_t g) : q_scope(groups.scope->source, groups.rows(g)) {
    grouped = &groups;
    group = g;
}

// The result is a reference and cannot carry an error, so a failure while applying what waits is
// left in `failed`. Callers that go on to use the rows have to look there first.
const row_set& q_scope::rows() {
    if (!waiting.empty()) failed = apply_waiting();
    return in_force;
}
int64_t q_scope::count() { return rows().count(); }

// The group and the columns in `read` describe the rows being replaced. Were they kept, `column`
// would go on handing out values of the wrong rows.
void q_scope::set_rows(row_set rows) {
    grouped = nullptr;
    in_force = std::move(rows);
    read.clear();
}

failure q_scope::apply_waiting() {
    // The conditions are taken out before `filter` runs, and `clear` makes the moved-from vector
    // surely empty, so a later call of `rows` does not apply them a second time.
    std::vector<condition> all = std::move(waiting);
    waiting.clear();
    if (all.empty()) return {};
    row_set rows = std::move(in_force);
    failure problem = filter(all.data(), int(all.size()), &rows);
    if (!problem && rows.failed()) problem = no_rows();
    // The rows were moved out of `in_force`, so they are put back on failure too, before the
    // problem is returned.
    set_rows(std::move(rows));
    return problem;
}

// Columns already read come first, then the group's own, and only then are the rows asked for and
// the source's column narrowed to them. A null `column` stands for the row numbers until the rows
// are known.
std::optional<ref> q_scope::column(int64_t name) {
    for (auto& [known, column] : read) {
        if (known == name) return column.share();
    }
    ref column; // none: the rows' numbers
    if (name != sym_i()) {
        std::optional<ref> known = source.column(name);
        if (!known) return known;
        column = std::move(*known);
    }
    // A group can supply its part of a plain vector by itself, without the picking below.
    // Dictionaries, general lists and TAL_STR columns take the longer way through the group's
    // rows.
    if (grouped && column && !source.is_dict() && tal_is_vector(column) && column->type != TAL_STR) {
        return grouped->column(name, group);
    }
    const row_set& now = rows();
    if (failed) return std::move(failed);
    if (now.failed()) return no_rows();
    if (!column) {
        column = now.numbers();
    } else if (column.failed() || now.is_all()) {
        return column;
    } else if (source.is_dict() && !q_is_list(column)) {
        ref numbers = now.numbers();
        tal_t* path = numbers;
        // An entry that can be iterated is indexed by the row numbers, while an atom is repeated
        // for as many rows as are in force.
        column = q_iterates(column) ? q_index_at(column, &path, 1) : q_table_bcast_col(column, now.count());
    } else if (column->type == TAL_LIST) {
        // `whole` keeps the full column alive while `column` is assigned anew. It is also the
        // model for the type when no items are picked.
        ref whole = std::move(column);
        column = q_typed_empty_like(q_list_collapse(now.column(whole)), whole);
    } else {
        column = now.column(column);
    }
    if (column && !column.failed()) read.emplace_back(name, column.share());
    return column;
}

ref q_scope::eval(tal_t* phrase) { return q_phrase(phrase).eval(*this); }

// An atom is repeated to the number of rows: the constant 5 over four rows gives four fives.
// Errors and values that iterate pass through unchanged.
ref q_scope::eval_column(tal_t* phrase) {
    ref value = eval(phrase);
    if (value.failed() || q_iterates(value)) return value;
    return q_table_bcast_col(value, count());
}

// Only lists and symbol vectors become code. A lone symbol is looked up as a name in `eval`, and
// any other value stands for itself.
q_phrase::q_phrase(tal_t* t) : tree(t) {
    if (tree && (tree->type == TAL_LIST || tree->type == TAL_SYM)) code = q_lower_tree(tree);
}

ref q_phrase::eval(q_scope& scope) const {
    if (!tree) return q_err(Q_ERR_TYPE);
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    if (tree->type == -TAL_SYM) {
        if (std::optional<ref> column = scope.column(tree->i64)) return std::move(*column);
    } else if (!code) {
        return share(tree);
    }
    if (code.failed()) return code.share();
    q_call_level level;
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    // The frame carries the scope, and through it names inside the code reach the columns. It is
    // popped before the result is examined, so the returns below leave the stack balanced.
    if (!q_frame_push({.table = &scope})) return q_err(Q_ERR_STACK);
    ref value = code ? q_run(*q_code_of(code)->statements[0], nullptr).box() : q_name_value(tree->i64);
    q_frame_pop();
    if (!value) return q_err(Q_ERR_TYPE);
    // An untyped empty result over no rows may be given a better form by `q_item_of_none`. The
    // rows are counted only when the value is such an empty list, which spares other phrases the
    // cost.
    if (!q_type_is_empty_list(value) || scope.count()) return value;
    if (std::optional<ref> item = q_item_of_none(tree, scope.source)) return std::move(*item);
    return value;
}

// ---- conditions --------------------------------------------------------------------------------

namespace {

// The same comparison with its operands exchanged.
tal_op swapped(tal_op op) {
    // Needed when the column stands on the right: `5<a` is tested as `a>5`. Equality and the other
    // operators in the default case are kept as they are.
    switch (op) {
    case tal_op::lt: return tal_op::gt;
    case tal_op::gt: return tal_op::lt;
    case tal_op::le: return tal_op::ge;
    case tal_op::ge: return tal_op::le;
    default: return op;
    }
}

} // namespace

// A word that compares a column with a value waits, to be tested together with those that follow.
failure q_scope::add_condition(tal_t* phrase, bool* taken) {
    *taken = false;
    // `in_force` is looked at directly, because calling `rows` here would apply the waiting
    // conditions one by one and nothing would be gathered. A phrase has three items: the word and
    // its two arguments.
    if (source.is_dict() || phrase->type != TAL_LIST || phrase->len != 3 || !in_force.ascending()) return {};
    tal_t** item = tal_items(phrase);
    const q_op_row* word = item[0] && item[0]->type == TAL_BINARY ? q_registry_row_of(item[0], 2) : nullptr;
    if (!word || !word->dyadic.condition || !item[1] || !item[2]) return {};
    const condition::kind how = *word->dyadic.condition;
    auto names_column = [&](const tal_t* x) { return x->type == -TAL_SYM && source.has(x->i64); };
    // Only a plain comparison can be turned round. For the other kinds the column must be the left
    // argument, and otherwise the phrase is left to `keep`.
    bool right = !names_column(item[1]) && how == condition::compare; // the column stands on the right
    tal_t *name = item[right ? 2 : 1], *other = item[right ? 1 : 2];
    if (!names_column(name)) return {};
    // What the other side reads, it reads from the rows that are left: asking for them applies what waits.
    ref value = eval(other);
    if (value.failed()) return value;
    // This is the source's whole column, since `filter` picks the rows itself. The condition gets
    // a bare pointer to it but its own share of the value.
    tal_t* column = tal_table_get_col(source.value, name->i64);
    const tal_op op = word->dyadic.op.value_or(tal_op::eq);
    condition c{how, right ? swapped(op) : op, column, value.share()};
    *taken = true;
    if (!q_query_plain && condition_admits(c)) {
        waiting.push_back(std::move(c));
        return {};
    }
    ref at = *this->column(name->i64);
    if (at.failed()) return at;
    // The word itself is applied here, so the operands keep the order in which they were written
    // and the swapped operator is not used.
    ref flags = right ? q_apply2(item[0], value, at) : q_apply2(item[0], at, value);
    return keep(std::move(flags));
}

// Keeps the rows whose flag is set; numbers say how often a row is taken.
failure q_scope::keep(ref flags) {
    if (!flags) return q_err(Q_ERR_TYPE);
    if (flags.failed()) return flags;
    const row_set& now = rows();
    if (failed) return std::move(failed);
    // One boolean for each row in force acts as a mask directly. Other flags, or rows out of
    // order, go the longer way through places.
    if (flags->type == TAL_B8 && flags->len == now.count() && now.ascending()) {
        set_rows(now.keep(tal_data<uint8_t>(flags)));
        if (in_force.failed()) return no_rows();
        return {};
    }
    ref places = q_where_wrap(flags);
    if (!places) return q_err(Q_ERR_TYPE);
    if (places.failed()) return places;
    ref numbers = now.numbers();
    if (numbers.failed()) return numbers;
    tal_t* path = places;
    // Places count within the rows in force and have to be turned into row numbers of the source.
    // Flags 2 0 1 over rows 4 7 9 give places 0 0 2 and so rows 4 4 9.
    ref rows = q_index_at(numbers, &path, 1);
    if (rows.failed()) return rows;
    if (rows->type != TAL_I64) return q_err(Q_ERR_TYPE);
    for (int64_t row : items<int64_t>(rows)) {
        // As an unsigned number a negative row is huge, so this one test refuses both negative
        // rows and those past the end.
        if (uint64_t(row) >= uint64_t(source.rows)) return q_err(Q_ERR_LENGTH);
    }
    set_rows(row_set::list(std::move(rows), source.rows));
    return {};
}

failure q_scope::where(tal_t* phrases) {
    if (!phrases || tal_is_null(phrases)) return {};
    if (tal_is_vector(phrases) && phrases->len == 0) return {};
    if (phrases->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    for (int64_t k = 0; k < phrases->len; ++k) {
        tal_t* phrase = tal_items(phrases)[k];
        if (!phrase) return q_err(Q_ERR_TYPE);
        if (tal_is_error(phrase)) return share(phrase);
        bool taken = false;
        failure problem = add_condition(phrase, &taken);
        // `eval` runs on the rows left by the phrases before it, so the order of phrases matters
        // both for the result and for the work done.
        if (!problem && !taken) problem = keep(eval(phrase));
        if (problem) return problem;
    }
    return apply_waiting();
}

// ---- small helpers -----------------------------------------------------------------------------

bool q_is_empty_clause(const tal_t* x) { return tal_is_null(x) || q_type_is_empty_list(x); }

q_phrases q_phrases_of(tal_t* list) {
    q_phrases all;
    for (int64_t i = 0; i < q_count(list); ++i)
        all.push_back(list->type == TAL_LIST ? share(tal_items(list)[i]) : q_item(list, i));
    return all;
}

q_phrases q_phrase_alone(tal_t* tree) {
    q_phrases one;
    one.push_back(share(tree));
    return one;
}

bool q_names_collide(tal_t* names) {
    for (int64_t i = 0; names->type == TAL_SYM && i < names->len; ++i) {
        // The search gives the first place of a name, so a later place means a repeat: in `a`b`a
        // the third name is found at 0, not at 2.
        if (tal_keys_find(names, tal_sym_at(names, i)) != i) return true;
    }
    return false;
}

ref q_own_column(ref column) {
    // A slice of more than a quarter of its parent stays a slice; a smaller one is copied. Of 100
    // items, 30 stay shared, since 120 is more than 100, while 25 are copied.
    if (column.failed() || !tal_is_slice(column) || 4 * column->len > column->parent->len) return column;
    return tal_cow(std::move(column));
}

ref q_named_table(tal_t* names, std::vector<ref> columns) {
    if (names->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    if (q_names_collide(names)) return q_err(Q_ERR_DUP);
    // -1 means that no column with a length has been seen yet. The first one sets the length and
    // the others must agree with it; atoms take no part.
    int64_t rows = -1;
    for (const ref& column : columns) {
        if (!q_iterates(column)) continue;
        if (rows >= 0 && q_count(column) != rows) return q_err(Q_ERR_LENGTH);
        rows = q_count(column);
    }
    ref table = tal_table_new(int64_t(columns.size()));
    for (size_t k = 0; k < columns.size() && !table.failed(); ++k) {
        ref column = q_iterates(columns[k]) ? q_own_column(std::move(columns[k]))
                                            : q_table_bcast_col(columns[k], std::max<int64_t>(rows, 1));
        if (column.failed()) return column;
        table = tal_table_add_col(std::move(table), tal_sym_at(names, int64_t(k)), column);
    }
    return table;
}
