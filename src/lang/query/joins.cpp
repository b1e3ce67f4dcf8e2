// (left-join left right [sym]), inner-join and anti-join: rows that agree in the columns of these names; the keys may
// stand first as well.
//
// (window-join [sym time] (list lows highs) left right {n: (count size) top: (max price)}): totals of the right rows that
// have a left row's keys and lie in its interval. `window-join` counts the row that was in force when the interval
// began as well, `window-join1` does not. With four arguments both are an as-of join, as `asof-join` is.
#include <algorithm>

#include "lang/query/groups.h"
#include "lang/query/joins.h"
#include "lang/values.h"
#include "ops/joins/window.h"
#include "ops/rows/parts.h"
#include "vec/sym.h"

namespace {

// Names out of a symbol vector or a list of symbols; false for anything else.
bool names_in(const tal_t* x, std::vector<int64_t>* out) {
    // Names are appended as they are read. When the answer is false, a vector that was empty
    // before holds as many names as stand before the wrong item, so its size is that item's index;
    // read_join::open uses this for its message.
    if (x->type != TAL_SYM && x->type != TAL_LIST) return false;
    for (int64_t i = 0; i < x->len; ++i) {
        if (x->type == TAL_SYM) out->push_back(tal_sym_at(x, i));
        else if (tal_items(x)[i]->type == -TAL_SYM) out->push_back(tal_items(x)[i]->i64);
        else return false;
    }
    return true;
}

// Runs one join as a small plan of its own. The names must have been checked against both tables
// by now, since the message at the end looks their columns up again.
ref joined(const read_join& join) {
    plan steps;
    // Made in a statement of its own because C++ leaves the order of arguments open; the left
    // table is sure to be added before the right one.
    const int left = steps.table(join.left);
    ref out = steps.run(join.describe(steps, left, steps.table(join.right)));
    // Only a type error of an as-of join that came without a text is given one here. Errors that
    // have a message go out unchanged.
    const bool unlike = out.failed() && join.kind == plan_join::as_of && tal_err_from_obj(out) == TAL_ERR_TYPE;
    if (!unlike || *tal_error_msg(out)) return out;
    // The last name is the key that is matched by order and not by equality, so its two columns
    // are the ones to show.
    const auto type = [&](const tal_t* table) { return type_name(tal_table_get_col(table, join.names.back())); };
    return tal_error("type", "asof-join: the last key must hold times or numbers of one kind, got %s and %s",
                     type(join.left), type(join.right));
}

bool both_tables(const tal_t* x, const tal_t* y) { return x->type == TAL_TABLE && y->type == TAL_TABLE; }
ref no_tables(const char* word, const tal_t* x, const tal_t* y) {
    return tal_error("type", "%s: both operands must be tables, got %s and %s", word, type_name(x), type_name(y));
}

// left, right, keys, time
ref window_as_of(tal_t* const* args) {
    if (!both_tables(args[0], args[1])) return no_tables("window-join", args[0], args[1]);
    if (args[3]->type != -TAL_SYM)
        return tal_error("type", "window-join: time key must be a symbol, got %s", type_name(args[3]));
    std::vector<int64_t> names;
    if ((args[2]->type == TAL_LIST || args[2]->type == TAL_SYM) && !names_in(args[2], &names))
        return tal_error("type", "window-join: equality key must be a symbol, got %s", type_name(args[2]));
    // The time key has to go last, as that is where an as-of join looks for it. Keys [sym] and
    // time `time` become sym, time.
    names.push_back(args[3]->i64);
    return joined(read_join{plan_join::as_of, args[0], args[1], std::move(names)});
}

// Outputs: a word and a column of the right table.
failure read_totals(const tal_t* dict, const tal_t* table, plan& steps, plan_uses* out) {
    // Turns the dict of outputs into totals over the right table's columns. Without a dict with
    // symbol keys there are simply no outputs, which is no error.
    if (dict->type != TAL_DICT || tal_dict_keys(dict)->type != TAL_SYM) return {};
    for (int64_t i = 0; i < tal_dict_len(dict); ++i) {
        tal_t* form = tal_items(tal_dict_vals(dict))[i];
        engine_total total;
        // Constants are passed over without an output. A bare symbol is let through to the next
        // check and refused there, since it is no aggregate.
        if (form->type != TAL_LIST && form->type != -TAL_SYM) continue;
        if (!as_total(form, &total) || !has_windows(total.op))
            return tal_error("domain", "window-join: unsupported aggregation op");
        // The argument must be the name of a column. (max price) works, while (max (* price size))
        // ends in the message about a missing source column, because no expression is worked out
        // here.
        tal_t* column =
            tal_items(form)[1]->type == -TAL_SYM ? tal_table_get_col(table, tal_items(form)[1]->i64) : nullptr;
        if (!column) return tal_error("domain", "window-join: aggregation source column not found");
        const bool number = tal_is_vector(column) && column->type <= TAL_TIME && column->type != TAL_SYM &&
                            column->type != TAL_GUID && column->type != TAL_CHARV && column->type != TAL_DATETIME;
        // Counting does not look at the values, so `count` takes a column of any type. The other
        // aggregates need one that passes the test for numbers.
        if (total.op != agg::count && !number)
            return tal_error("type", "window-join: aggregation source must be numeric, got %s", type_name(column));
        out->push_back({.step = steps.column(tal_items(form)[1]->i64),
                        .name = tal_sym_at(tal_dict_keys(dict), i),
                        .total = total.op});
    }
    // Counted after the loop, because entries that were passed over take up none of the 16 places.
    if (int64_t(out->size()) > query_columns_max)
        return tal_error("limit", "window-join: at most 16 outputs, got %lld", (long long)out->size());
    return {};
}

// The arguments stand as keys, intervals, left, right. `totals` is the dict of outputs as it was
// written. All checks are made before the two tables are added to the plan.
ref join_in_windows(tal_t* const* args, tal_t* totals, bool prevailing) {
    tal_t *x = args[2], *y = args[3];
    if (!both_tables(x, y)) return no_tables("window-join", x, y);
    std::vector<int64_t> names;
    // The result can be ignored: window_join comes here only with a symbol vector, for which
    // names_in does not fail.
    names_in(args[0], &names);
    // The last name is the time key and those before it must be equal, so [sym time] is the
    // shortest that is allowed.
    if (names.size() < 2)
        return tal_error("domain", "window-join: keys must contain at least one equality key plus a time key, got %lld",
                         (long long)names.size());
    // Checked ahead of the loop so that a missing time key gets its own message. The loop then
    // meets only equality keys that can be missing.
    if (!tal_table_get_col(x, names.back()) || !tal_table_get_col(y, names.back()))
        return tal_error("domain", "window-join: time key column not found in both tables");
    plan steps;
    plan_uses keys, wanted;
    for (const int64_t name : names) {
        if (!tal_table_get_col(x, name) || !tal_table_get_col(y, name))
            return tal_error("domain", "window-join: equality key column not found in both tables");
        keys.push_back({steps.column(name)});
    }
    if (failure problem = read_totals(totals, y, steps, &wanted)) return problem;

    // Anything that is not a collection of at least two items gives two nulls. The check below
    // refuses these as no vectors, so one message covers both kinds of mistake.
    const bool pair = is_collection(args[1]) && args[1]->len > 1;
    const ref low = pair ? collection_elem(args[1], 0) : tal_null(),
              high = pair ? collection_elem(args[1], 1) : tal_null();
    // Bound i belongs to left row i, hence the comparison with the number of left rows.
    for (const tal_t* bound : {low.get(), high.get()}) {
        if (!tal_is_vector(bound) || bound->len != tal_table_nrows(x))
            return tal_error("domain", "window-join: intervals must be [lo hi] vectors matching left row count");
    }
    const int left = steps.table(x), right = steps.table(y);
    return steps.run(steps.window_join(left, right, std::move(keys), low, high, std::move(wanted), prevailing));
}

// Evaluates only the first four arguments. The fifth holds forms such as (max price), which
// read_totals has to see unevaluated. `held` keeps the values alive while `given` points to them.
ref window_join(tal_t** args, int64_t n, const talric_place& place, bool prevailing) {
    if (n < 4)
        return tal_error("domain", "window-join: expects keys, intervals, left and right tables, got %lld args",
                         (long long)n);
    std::vector<ref> held;
    std::vector<tal_t*> given;
    for (int i = 0; i < 4; ++i) {
        const ref value = tal_eval_at(place, args[i]);
        held.push_back(without_parts(value));
        if (held.back().failed()) return std::move(held.back());
        given.push_back(held.back());
    }
    // Four arguments, or a first one that is no symbol vector, mean left, right, keys and time.
    // The fifth argument is touched only in the other branch, where there are at least five.
    return n == 4 || given[0]->type != TAL_SYM ? window_as_of(given.data())
                                               : join_in_windows(given.data(), args[4], prevailing);
}

} // namespace

// ---- equal keys --------------------------------------------------------------------------------------------

int read_join::describe(plan& steps, int x, int y) const {
    // Adds the join to a plan that may have other steps; `x` and `y` are the steps of the left and
    // right rows. One column step for each name serves both sides, as the keys have the same names
    // there. An empty `kind` means an anti-join.
    plan_uses keys;
    for (const int64_t name : names) keys.push_back({steps.column(name)});
    return kind ? steps.join(*kind, x, y, std::move(keys)) : steps.antijoin(x, y, std::move(keys));
}

// Fills in the tables and names for a `kind` that is already set. The tables are borrowed from
// `args` and must outlive the join.
failure read_join::open(tal_t* const* args, int64_t n) {
    const char* word = kind ? "join" : "antijoin";
    if (n < 3)
        return tal_error("arity", "%s: expects left table, right table and keys, got %lld args", word, (long long)n);
    // The first argument tells the two orders apart. (left right keys) is read from positions 0,
    // 1, 2; (keys left right) has its tables at 1 and 2 and its keys at 0.
    const bool keys_last = args[0]->type == TAL_TABLE;
    left = args[keys_last ? 0 : 1], right = args[keys_last ? 1 : 2];
    tal_t* keys = args[keys_last ? 2 : 0];
    if (!both_tables(left, right)) return no_tables(word, args[0], args[1]);
    if (!is_collection(keys)) return tal_error("type", "%s: keys must be a symbol list, got %s", word, type_name(keys));
    if (keys->len < 1 || keys->len > query_columns_max)
        return tal_error("domain", "%s: requires 1..16 keys, got %lld", word, (long long)keys->len);
    if (!names_in(keys, &names)) {
        // names_in stopped at the wrong item, so the number of names read is its index. In ('a 'b
        // 5) two names were read, and item 2 is the one reported.
        const ref wrong = collection_elem(keys, int64_t(names.size()));
        return tal_error("type", "%s: key must be a symbol name, got %s", word, type_name(wrong));
    }
    for (const int64_t name : names) {
        if (!tal_table_get_col(left, name) || !tal_table_get_col(right, name))
            return tal_error("domain", "%s: key column not found", word);
    }
    return {};
}

// The shared body of the joins on equal keys, which differ only in `kind`; std::nullopt asks for
// the anti-join.
static ref join_rows(tal_t** args, int64_t n, std::optional<plan_join> kind) {
    read_join join{kind};
    if (failure problem = join.open(args, n)) return problem;
    return joined(join);
}

ref tal_left_join_fn(tal_t** args, int64_t n) { return join_rows(args, n, plan_join::left); }
ref tal_inner_join_fn(tal_t** args, int64_t n) { return join_rows(args, n, plan_join::inner); }
ref tal_anti_join_fn(tal_t** args, int64_t n) { return join_rows(args, n, std::nullopt); }

ref tal_window_join_fn(tal_t** args, int64_t n, const talric_place& place) { return window_join(args, n, place, true); }
ref tal_window_join1_fn(tal_t** args, int64_t n, const talric_place& place) {
    return window_join(args, n, place, false);
}

// Unlike the joins above, this one takes its keys only in front. They are equality keys followed
// by the time key, and a single name is a time key alone.
ref tal_asof_join_fn(tal_t** args, int64_t n) {
    if (n < 3)
        return tal_error("arity", "asof-join: expects keys, left table and right table, got %lld args", (long long)n);
    if (!both_tables(args[1], args[2])) return no_tables("asof-join", args[1], args[2]);
    const tal_t* keys = args[0];
    if (!is_collection(keys) || keys->len == 0)
        return tal_error("domain", "asof-join: keys must be a non-empty symbol list");
    std::vector<int64_t> names;
    if (!names_in(keys, &names)) {
        // The last item is looked at first, because a wrong time key has its own message. If that
        // one is a symbol, the loop finds the first item that is not. `last` also keeps the
        // element alive that `wrong` may point to.
        const ref last = collection_elem(keys, keys->len - 1);
        const bool time = last->type != -TAL_SYM;
        const tal_t* wrong = last;
        for (int64_t i = 0; !time && keys->type == TAL_LIST && i < keys->len; ++i) {
            if (tal_items(keys)[i]->type == -TAL_SYM) continue;
            wrong = tal_items(keys)[i];
            break;
        }
        return tal_error("type",
                         time ? "asof-join: time key must be a symbol, got %s"
                              : "asof-join: equality key must be a symbol, got %s",
                         type_name(wrong));
    }
    if (int64_t(names.size()) > query_columns_max)
        return tal_error("limit", "asof-join: at most 16 keys, got %lld", (long long)names.size());
    for (const int64_t name : names) {
        // A missing name is called the time key when it equals the last one, so with [sym time] a
        // missing `sym` gives the message about the equality key.
        if (tal_table_get_col(args[1], name)) continue;
        return tal_error("domain", name == names.back() ? "asof-join: time key column not found"
                                                        : "asof-join: equality key column not found");
    }
    return joined(read_join{plan_join::as_of, args[1], args[2], std::move(names)});
}

// Recognizes a join by the function behind the word and not by its name, so another name for the
// same function works too. The result has only its `kind`; open must fill in the rest. An engaged
// optional with an empty `kind` is an anti-join, while std::nullopt means that the word is no join
// at all.
std::optional<read_join> join_of(const tal_t* word) {
    const tal_vary_fn body = word && word->type == TAL_VARY ? tal_fn_body_n(word) : nullptr;
    if (body == tal_left_join_fn) return read_join{plan_join::left};
    if (body == tal_inner_join_fn) return read_join{plan_join::inner};
    if (body == tal_asof_join_fn) return read_join{plan_join::as_of};
    return body == tal_anti_join_fn ? std::optional(read_join{}) : std::nullopt;
}
