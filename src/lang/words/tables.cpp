// Words that change tables, dictionaries and variables. Other holders of a value keep the old one.
#include <algorithm>
#include <vector>

#include "interpreter/function.h"
#include "lang/environment.h"
#include "lang/evaluate.h"
#include "lang/query/columns.h"
#include "lang/query/query.h"
#include "lang/run_state.h"
#include "lang/values.h"
#include "ops/rows/collect.h"
#include "ops/rows/column.h"
#include "ops/rows/gather.h"
#include "ops/rows/parts.h"
#include "vec/sym.h"

// Implements builtins that build lists, take tables and dictionaries apart, derive changed tables,
// and alter or delete global variables. The table words check their arguments, then build a result
// column by column and return it, or an error value at the first failure. Altering a variable goes
// through a query_target: it is opened by name, its value is changed by the helpers for set,
// remove or concat, and finish() receives the outcome. Both words that change variables first ask
// may_not_change(), before they touch anything.
ref tal_list_fn(tal_t** args, int64_t n) {
    ref out = tal_list_new(n);
    for (int64_t i = 0; i < n && !out.failed(); ++i) out = tal_list_append(std::move(out), args[i]);
    return out;
}
ref tal_unify_fn(tal_t* x, tal_t* y) {
    tal_t* both[] = {x, y};
    return tal_list_fn(both, 2);
}

ref tal_key_fn(tal_t* x) {
    if (x->type == TAL_DICT) return share(tal_dict_keys(x));
    if (x->type == TAL_TABLE) return tal_table_names(x);
    return tal_error("type", "key: expected a dict or table, got %s", type_name(x));
}
// For a table the columns come out in table order, so item c belongs to name c of what tal_key_fn
// answers.
ref tal_value_fn(tal_t* x) {
    if (x->type == TAL_DICT) return share(tal_dict_vals(x));
    if (x->type != TAL_TABLE) return tal_error("type", "value: expected a dict or table, got %s", type_name(x));
    ref out = tal_list_new(tal_table_ncols(x));
    for (int64_t c = 0; c < tal_table_ncols(x) && !out.failed(); ++c)
        out = tal_list_append(std::move(out), tal_table_get_col_idx(x, c));
    return out;
}
ref tal_remove_fn(tal_t* dict, tal_t* key) {
    // The extra reference from share() is the one handed over; the caller's own reference to the
    // dictionary stays valid.
    return dict->type == TAL_DICT ? tal_dict_remove(share(dict), key) : tal_error("type", "remove expects a dict");
}

// ---- tables ------------------------------------------------------------------------------------------------

ref tal_row_fn(tal_t* table, tal_t* i) {
    if (table->type != TAL_TABLE) return tal_error("type", "row expects a table, got %s", type_name(table));
    if (!is_numeric_atom(i)) return tal_error("type", "row index must be a numeric atom, got %s", type_name(i));
    return tal_at_fn(table, i);
}

ref tal_modify_fn(tal_t** args, int64_t n) {
    if (n < 3) return tal_error("arity", "modify expects 3 arguments: table, column, function, got %lld", (long long)n);
    tal_t *table = args[0], *name = args[1];
    if (table->type != TAL_TABLE)
        return tal_error("type", "modify: first arg must be a table, got %s", type_name(table));
    if (name->type != -TAL_SYM)
        return tal_error("type", "modify: second arg must be a symbol, got %s", type_name(name));
    // A negative position means that no column has this name.
    const int64_t at = tal_table_find_col(table, name->i64);
    if (at < 0) return tal_error("domain", "modify: column not found");
    // The function gets the whole column in one call, not item by item, and runs before the table
    // is copied, so a failing function costs no copy.
    const ref column = call_fn1(args[2], tal_table_get_col_idx(table, at));
    if (column.failed()) return column.share();
    // All columns of a table must stay equally long: for a table of 3 rows an atom or a vector of
    // 2 items is refused here.
    if (!is_collection(column) || column->len != tal_table_nrows(table))
        return tal_error("length", "modify: the function must answer %lld items", (long long)tal_table_nrows(table));
    // The second reference taken by share() keeps the caller's table from being written in place.
    ref out = tal_cow(share(table));
    if (!out.failed()) tal_table_set_col_idx(out, at, column);
    return out;
}

ref tal_union_all_fn(tal_t* x, tal_t* y) {
    for (const tal_t* table : {x, y}) {
        if (table->type != TAL_TABLE)
            return tal_error("type", "union-all: %s arg must be a table, got %s", table == x ? "first" : "second",
                             type_name(table));
    }
    const int64_t columns = tal_table_ncols(x);
    if (columns != tal_table_ncols(y))
        return tal_error("type", "union-all: tables must have same number of columns, got %lld and %lld",
                         (long long)columns, (long long)tal_table_ncols(y));
    ref out = tal_table_new(columns);
    // Columns are paired by position, not looked up by name: tables with columns a, b and b, a
    // fail at column 0. Where the names agree, the rows of y follow those of x, so 1 2 and 3 give
    // 1 2 3.
    for (int64_t c = 0; c < columns && !out.failed(); ++c) {
        const int64_t name = tal_table_col_name(x, c);
        if (name != tal_table_col_name(y, c))
            return tal_error("type", "union-all: column names must match at column %lld", (long long)c);
        const ref both = tal_vec_concat(tal_table_get_col_idx(x, c), tal_table_get_col_idx(y, c));
        if (both.failed()) return both.share();
        out = tal_table_add_col(std::move(out), name, both);
    }
    return out;
}

// ---- variables ---------------------------------------------------------------------------------------------

namespace {

// An empty ref means that the change is allowed, so callers can write "if (ref refused = ...)" and
// return what they got.
ref may_not_change() {
    if (tal_eval_get_restricted()) return tal_error("access", "restricted");
    return tal_is_side_by_side() ? tal_error("access", "no changes of globals side by side") : ref();
}

// Enumerations are left out, so they are refused both as a typed target and as a vector of
// positions.
bool is_items(const tal_t* x) { return tal_is_vector(x) && x->type != TAL_ENUM; }

// Positions as an atom or a vector gives them; a null is a negative one.
failure read_positions(tal_t* index, std::vector<int64_t>* out) {
    // An atom becomes a vector of one item, so that one loop serves both forms.
    const ref all = is_numeric_atom(index) ? tal_enlist_fn(&index, 1) : share(index);
    if (all.failed()) return all.share();
    const column_view view(all);
    for (int64_t i = 0; i < view.len; ++i) out->push_back(view.integer(i));
    return {};
}

// What `alter set` stores in a vector: a number of another type is converted.
ref stored_value(const tal_t* target, tal_t* value, bool each) {
    const int8_t type = target->type;
    // An atom has the negated type of its vector. With each set, the value must be a vector of the
    // target's type; otherwise it must be one atom of it.
    const auto fits = [&](const tal_t* x) { return x->type == (each ? type : -type); };
    if (type == TAL_LIST || fits(value)) return share(value);
    // A null of whatever type becomes the null of the target's type, without a cast.
    if (!each && tal_is_atom(value) && tal_atom_is_null(value)) return tal_typed_null(int8_t(-type));
    // Nothing is cast to a string: the empty ref leads to the type error below. A failed cast
    // keeps its own error, and a cast whose result has the wrong shape, such as a vector where one
    // atom is needed, also ends in the type error.
    ref made = type == TAL_STR ? ref() : cast_to(type, value);
    if (made && (made.failed() || fits(made))) return made;
    return tal_error("type", "alter set: cannot store %s in %s", type_name(value), tal_type_name(type));
}

ref set_items(ref&& target, tal_t* index, tal_t* value) {
    const bool list = target->type == TAL_LIST, one = tal_is_atom(index);
    if (!list && !is_items(target))
        return tal_error("type", "alter set: target must be a vector or list, got %s", type_name(target));
    if (!is_numeric_atom(index) && !is_items(index)) {
        // A list with an unusable index is handed back unchanged, where a typed vector gives an
        // error.
        if (list) return std::move(target);
        return tal_error("type", "alter set: index must be a numeric atom or a vector, got %s", type_name(index));
    }
    std::vector<int64_t> positions, places, from;
    if (failure problem = read_positions(index, &positions)) return problem;
    // Positions outside the target, nulls among them, are skipped, and from remembers which value
    // went with each one kept. For a target of 3 items, index 0 5 2 and values 10 20 30, places
    // and from are both 0 2, and gather() below leaves 10 30.
    for (size_t k = 0; k < positions.size(); ++k) {
        if (positions[k] >= 0 && positions[k] < target->len) places.push_back(positions[k]), from.push_back(int64_t(k));
    }
    // Only a single position in a typed vector must exist; lists and vectors of positions pass
    // over those that do not.
    if (!list && one && places.empty()) return tal_error("index", nullptr);
    // Values are paired with positions only if the lengths agree, and never for a list: there a
    // vector is stored whole, as one item in each place.
    const bool each = !list && !one && is_items(value) && value->len == index->len;
    ref stored = stored_value(target, value, each);
    if (each && !stored.failed()) stored = gather(stored, from.data(), int64_t(from.size()));
    const int64_t n = int64_t(places.size());
    // write_items() is given one item for each row, so the value is repeated n times inside a
    // list.
    if (list) {
        ref same = tal_list_new(n);
        for (int64_t k = 0; k < n; ++k) same = tal_list_append(std::move(same), stored);
        stored = std::move(same);
    }
    const ref rows = tal_vec_from_raw(TAL_I64, places.data(), n);
    if (stored.failed()) return stored;
    return rows.failed() ? rows.share() : write_items(std::move(target), rows, stored, nullptr);
}

ref drop_items(tal_t* target, tal_t* index) {
    if (target->type != TAL_LIST)
        return tal_error("type", "alter remove: target must be a list, got %s", type_name(target));
    // Each item of the target is searched for in gone one by one, so this bounds the work per
    // item.
    if (is_items(index) && index->len > 256) return tal_error("limit", nullptr);
    if (!is_numeric_atom(index) && !is_items(index))
        return tal_error("type", "alter remove: index must be a numeric atom or a vector, got %s", type_name(index));
    std::vector<int64_t> gone;
    if (failure problem = read_positions(index, &gone)) return problem;
    ref out = tal_list_new(target->len);
    for (int64_t i = 0; i < target->len && !out.failed(); ++i) {
        // Items are compared by their old position, so duplicates and positions out of range do no
        // harm: removing 1 1 -1 9 from a b c leaves a c.
        if (std::find(gone.begin(), gone.end(), i) == gone.end())
            out = tal_list_append(std::move(out), tal_items(target)[i]);
    }
    return out;
}

} // namespace

// (alter 'v set index value), (alter 'v concat value), (alter 'v remove index): the variable's name.
static ref tal_alter_fn(tal_t** args, int64_t n) {
    const tal_t *name = args[0], *op = args[1];
    if (tal_is_null(name)) return tal_error("type", "alter: variable name argument evaluated to null");
    if (name->type != -TAL_SYM)
        return tal_error("type", "alter: variable name must be a symbol, got %s", type_name(name));
    // This only establishes that the variable exists; the value to be changed comes from
    // target.open().
    tal_t* held = tal_env_get(name->i64);
    if (!held) return tal_error("name", nullptr);
    if (op->type != -TAL_SYM)
        return tal_error("type", "alter: op must be a symbol (set, concat, or remove), got %s", type_name(op));
    const std::string_view word = tal_sym_text(op->i64);
    if (word != "set" && word != "concat" && word != "remove")
        return tal_error("domain", "alter: unknown op, expected set, concat, or remove");
    if (word == "set" && n != 4)
        return tal_error("domain", "alter set: expects 4 arguments (var, set, idx, val), got %lld", (long long)n);
    if (ref refused = may_not_change()) return refused;
    query_target target;
    if (failure problem = target.open("alter", share(args[0]))) return problem;
    // Removing only reads the value and builds a new list, so it is done before take().
    if (word == "remove") return target.finish(drop_items(target.value, args[2]));
    target.take();
    if (word == "set") return target.finish(set_items(std::move(target.value), args[2], args[3]));
    const int8_t type = target.value->type;
    // An atom of exactly the vector's type is wrapped as a vector of one, so that it can be
    // appended below. Strings do not take this way.
    const bool typed = is_items(target.value), one = typed && type != TAL_STR && args[2]->type == -type;
    const ref more = one ? tal_enlist_fn(&args[2], 1) : without_parts(args[2]);
    if (more.failed()) return more.share();
    // Equal types are appended by write_items() with no rows to overwrite: 5 added to a vector of
    // its type arrives as a vector of one. Lists and differing types go through tal_concat_fn().
    return target.finish(typed && more->type == type ? write_items(std::move(target.value), nullptr, nullptr, more)
                                                     : tal_concat_fn(target.value, more));
}

static ref tal_del_fn(tal_t** args, int64_t) {
    const tal_t* name = args[0];
    if (name->type != -TAL_SYM) return tal_error("type", "del expects a symbol, got %s", type_name(name));
    if (ref refused = may_not_change()) return refused;
    // Storing nullptr under the name is what deletes the variable.
    const failure problem = tal_env_set(name->i64, nullptr);
    if (!problem) return tal_i64(0);
    const char* text = tal_sym_text(name->i64).data();
    // A reserved name gets a message of its own; other failures keep their code and gain the
    // variable's name.
    if (tal_err_from_obj(problem.get()) == TAL_ERR_RESERVE)
        return tal_error("reserve", "cannot delete reserved binding '%s'", text);
    return tal_error(tal_err_code(problem.get()), "del '%s' failed", text);
}

ref tal_ungroup_fn(tal_t* table) {
    if (!table || table->type != TAL_TABLE) {
        return tal_error("type", "ungroup: argument must be a table, got %s", table ? type_name(table) : "null");
    }
    // Stays false if no column is a list; then there is nothing to spread and the same table is
    // returned.
    bool nested = false;
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        tal_t* column = tal_table_get_col_idx(table, c);
        if (column->type != TAL_LIST) continue;
        nested = true;
        // The cells of every list column are checked before spread_lists() starts, so a bad cell
        // in the last column is reported before any work is done.
        for (const tal_t* cell : items<tal_t*>(column)) {
            if (!cell || !(tal_is_atom(cell) || tal_is_vector(cell) || cell->type >= TAL_LAMBDA))
                return tal_error("type", "ungroup: nested cell must be an atom or non-list vector");
        }
    }
    return nested ? spread_lists(table, tal_raze_fn) : share(table);
}

// Runs during static initialization. Both functions are local to this file, so these pointers are
// how other code reaches them; the final true merely gives the constant a value.
[[maybe_unused]] static const bool installed = (talric_known.alter = tal_alter_fn, talric_known.del = tal_del_fn, true);
