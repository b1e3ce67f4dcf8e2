// A built-in verb runs over the whole vector where there is a word for that: `+/` is `sum`, and under each a word that
// works item by item takes the vector as it is. All other functions are called item by item (caller.h).
#include "qlang/run/iterators.h"
#include "qlang/run/queries.h"

#include <algorithm>

#include "ops/items/compare.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/run/caller.h"
#include "qlang/run/each_at_once.h"
#include "qlang/run/rounds.h"
#include "qlang/run/spread.h"
#include "qlang/run/text_parts.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"

namespace {

// Sizes the fixed arrays of borrowed pointers in `fold`, `map` and `q_over`. It must stay below
// 64, because `map` reads one bit of a 64-bit mask for each argument.
constexpr int max_args = 60;

// Goes down through dictionaries whose values are again a dictionary, until something else is
// reached. The result is borrowed from `x`, and null comes back as null.
tal_t* values_of(tal_t* x) {
    while (x && x->type == TAL_DICT) x = tal_dict_vals(x);
    return x;
}

// Callers pass null for `dict` when there are no keys to put back, and `values` then returns
// untouched. A failure also passes through as it is, so callers may wrap a result without testing
// it first.
ref with_keys(tal_t* dict, ref values) {
    if (!dict || values.failed()) return values;
    if (tal_dict_vals(dict)->type < 0) return q_err(Q_ERR_TYPE); // names over a place
    return tal_dict_new(share(tal_dict_keys(dict)), std::move(values));
}

// A lambda that has steps takes its rounds on registers, unless they are over before those would have begun. So does
// `f[;y]`: what that holds comes before the other arguments.
template <class F>
bool on_steps(q_iter_id iter, tal_t* f, int64_t n, F&& argument, val& answer) {
    // Below this many rounds the caller falls back to its item by item loop. The estimate is the
    // largest count among the given boxed arguments or the value of an integer one: `10 f/x` on an
    // atom gives 10 and may go on registers, `5 f/x` gives 5 and does not.
    constexpr int64_t few = 8;
    const bool holds = q_carrier(f) == Q_PROJECTION && !q_fn_is_restricted(f);
    tal_t* const lambda = holds ? q_slot(f, Q_PROJ_FN) : f;
    if (q_carrier(lambda) != Q_LAMBDA || n > q_bare_arguments::most) return false;
    failure problem;
    const q_code* const code = q_lambda_code(lambda, &problem); // memory may end here: nothing is taken yet
    if (!code || !code->on_registers) return false;
    // Twice the limit, since up to `most` values held by the projection are followed by up to
    // `most` given ones. The checks on `n` and on `params` keep both halves within it.
    q_out given[2 * q_bare_arguments::most], out;
    int count = 0;
    unsigned held = 0; // a bit for each by its place
    // The projection must have one slot for each parameter of the lambda, so that slot i and bit i
    // of `held` both mean parameter i.
    if (holds && (code->params != f->len - Q_PROJ_ARGS || code->params > q_bare_arguments::most)) return false;
    for (int i = 0; holds && i < code->params; ++i) {
        tal_t* const x = q_slot(f, Q_PROJ_ARGS + i);
        // For `f[;y]` slot 0 is a hole and slot 1 is filled, so `held` becomes 2 and `given`
        // starts with y. The arguments of this call are put in after that.
        if (x && !q_is_hole(x)) held |= 1u << i, given[count++] = val::from(x);
    }
    int64_t rounds = 0; // at most
    for (int i = 0; i < n; ++i) {
        const q_out x = given[count++] = argument(i);
        if (x.word >= val::boxed) rounds = std::max(rounds, q_count(reinterpret_cast<tal_t*>(x.word)));
        if (x.word == val::i64) rounds = std::max(rounds, x.payload);
    }
    const bool done = rounds >= few && q_run_rounds_safely(iter, lambda, {given, size_t(count)}, held, &out);
    if (done) answer = val(out);
    // When the rounds did not run, the values gathered in `given` are still held here. Wrapping
    // each in a `val` lets go of it at the end of the step; after a run they must not be released
    // again.
    for (int i = 0; !done && i < count; ++i) val unused(given[i]);
    return done;
}

ref empty_like(tal_t* f) { return q_typed_empty_like(tal_list_new(0), f); }

// ---- over and scan ----

// `f/x`, `n f/x` and `condition f/x` of a function with one argument.
val one_by_one(tal_t* f, const q_op_row* row, val* args, int64_t n, bool scan) {
    // Room for two, so `n` must not be above 2; `q_over` answers a rank error before it would call
    // with more.
    q_out given[2];
    for (int64_t i = 0; i < n; ++i) given[i] = args[i].copy();
    q_rounds all;
    all.begin_one(f, scan, given, int(n));
    // `row` belongs to `f`, so a condition that is a built-in needs its own row looked up. With no
    // condition `holds` is made from `f` merely to have something valid, as the loop picks it only
    // while asking.
    tal_t* const condition = all.asked() ? all.asked() : f;
    q_caller call(f, row, 1), holds(condition, q_is_builtin(condition) ? q_registry_row_of(condition, 1) : nullptr, 1);
    // `all` decides what comes next: `next` hands out the argument, `is_asking` tells whether it
    // goes to the condition or to `f`, and `take` gets the answer, from which the following round
    // is settled.
    for (q_out x[2]; all.next(x);) all.take(all.is_asking() ? holds(val(x[0])) : call(val(x[0])));
    return all.result();
}

// Calls `f` with the result so far and one item from each of the `k` lists. `now` is the seed, or
// none, in which case the first item of the first list takes its place. Arguments that do not
// iterate are given whole in each round.
val fold(tal_t* f, const q_op_row* row, val now, tal_t** lists, int64_t k, bool scan) {
    tal_t* dict = nullptr;
    tal_t* from[max_args];
    // Stays -1 while nothing iterates, which is a different case from 0, an empty list.
    int64_t n = -1;
    for (int64_t i = 0; i < k; ++i) {
        if (!dict && lists[i]->type == TAL_DICT) dict = lists[i];
        from[i] = values_of(lists[i]);
        if (!q_iterates(from[i])) continue;
        if (n >= 0 && n != q_count(from[i])) return val(q_err(Q_ERR_LENGTH));
        n = q_count(from[i]);
    }
    const bool seeded = !now.is(val::none);
    // With no items there is no call: a seeded fold gives back its seed and a seeded scan an empty
    // list. Without a seed the fold of a verb gives its identity if it has one, and the rest an
    // empty list shaped after `f`.
    if (n == 0) {
        if (seeded) return scan ? val(tal_list_new(0)) : std::move(now);
        if (ref identity = row && !scan ? q_ops_identity(row, Q_IDENTITY_ANY) : ref()) return val(std::move(identity));
        return val(empty_like(f));
    }
    q_call_args args(k + 1);
    q_caller call(f, row, k + 1);
    // Only atoms were given. Without a seed there is nothing to combine, so the first is the
    // answer; with one, `f` is called a single time.
    if (n < 0) {
        if (!seeded) return val(share(from[0]));
        args[0] = std::move(now);
        for (int64_t j = 0; j < k; ++j) args[j + 1] = val(share(from[j]));
        return call(args);
    }
    q_results all(n);
    int64_t i = 0;
    if (!seeded) {
        // For `f/1 2 3` the start is 1 and `f` is called twice, with 2 and then 3. A scan keeps
        // this start as its first result, so it still has three; a seed is not kept, and a seeded
        // scan of three items also gives three.
        now = call.item(from[0], i++);
        if (scan && !all.add(now.copy())) return val(all.done());
    }
    for (; i < n; ++i) {
        // Looks for an interrupt once in 1024 rounds, first at i = 1023, so that long folds can be
        // stopped at little cost.
        if ((i & 1023) == 1023 && tal_interrupted()) return val(q_err(Q_ERR_STOP));
        args[0] = std::move(now);
        for (int64_t j = 0; j < k; ++j) {
            args[j + 1] = q_iterates(from[j]) ? call.item(from[j], i) : call.whole(from[j]);
            if (args[j + 1].failed()) return std::move(args[j + 1]);
        }
        now = call(args);
        if (now.failed()) return now;
        if (scan && !all.add(now.copy())) return val(all.done());
    }
    // Keys fit only a scan, which has one result for each item; a fold ends in a single value.
    return scan ? val(with_keys(dict, all.done())) : std::move(now);
}

// `f/x`: built-in verbs have words that fold whole vectors.
val fold_one(tal_t* f, const q_op_row* row, tal_t* x, bool scan) {
    tal_t* list = values_of(x);
    tal_t* dict = x->type == TAL_DICT && scan ? x : nullptr;
    bool empty = q_iterates(list) && q_count(list) == 0;
    if (!row) return empty ? val(empty_like(f)) : fold(f, row, {}, &x, 1, scan);
    const auto [word, whole] = q_registry_fold(row, scan);
    // The identity has to be tried before the word, so that an empty list under a verb that has
    // one gives that and not what the word makes of no items.
    if (empty && !scan) {
        if (ref identity = q_ops_identity(row, Q_IDENTITY_ANY)) return val(std::move(identity));
    }
    if (whole) {
        bool structural = word->family == q_family::structural;
        // General lists and texts with items go to the word only when it is structural; otherwise
        // they are folded item by item below.
        if ((list->type != TAL_LIST && list->type != TAL_STR) || list->len == 0 || structural) {
            ref folded = q_apply_row(whole, word, &list, 1);
            // What the word knows nothing of, the verb may.
            if (empty || !folded.failed() || q_err_class(folded) != "type")
                return q_unboxed(with_keys(dict, std::move(folded)));
        }
    } else if (empty) {
        return val(empty_like(f));
    }
    return fold(f, row, val(q_ops_identity(row, Q_IDENTITY_SEED)), &x, 1, scan);
}

// ---- each ----

// Rows joined one by one: the tables' columns side by side, where both have one the second's.
ref joined_rows(tal_t* join, tal_t* x, tal_t* y) {
    // One join of the two column dictionaries, flipped back into a table, stands for a join of
    // each pair of rows.
    const ref left = tal_table_to_dict(x), right = tal_table_to_dict(y);
    if (left.failed() || right.failed()) return left.failed() ? left.share() : right.share();
    const ref columns = q_apply2(join, left, right);
    return columns.failed() ? columns.share() : q_flip(columns);
}

// Whether a verb that works item by item would meet the same pairs if it had both sides whole: `x+/:y` of an atom, and `x+'y`.
bool goes_in_step(const q_op_row* row, tal_t* const* sides, int64_t n, uint64_t mask) {
    if (n != 2 || !row || row->dyadic.spread != q_spread::atomic) return false;
    const auto is_fit = [&](int64_t i) {
        const int type = sides[i]->type;
        // An atom fits on either side, but a vector only where it is taken item by item. In `1 2
        // 3+/:10 20 30` the left side is whole for each right item and gives three vectors; one
        // call on both would give 11 22 33 instead.
        return type < 0 ? type >= -TAL_TIME : type > 0 && type <= TAL_TIME && (mask >> i & 1);
    };
    return is_fit(0) && is_fit(1);
}

// Bit i of `mask` says that argument i is taken item by item.
ref map(tal_t* f, const q_op_row* row, tal_t** args, int64_t n, uint64_t mask, tal_t* spent = nullptr) {
    tal_t* from[max_args];
    tal_t* dict = nullptr;
    int64_t count = -1;
    // Settles how many calls there are. Only masked arguments lose their keys and count towards
    // the length; the others are passed on as they stand, dictionaries too.
    for (int64_t i = 0; i < n; ++i) {
        from[i] = args[i];
        if (!(mask >> i & 1)) continue;
        if (args[i]->type == TAL_DICT) {
            // Dictionaries with different keys cannot be walked by place. Two of them are paired
            // by key and their values mapped again with mask 3, both sides item by item; with more
            // arguments this is a length error.
            if (dict && !tal_equal(tal_dict_keys(dict), tal_dict_keys(args[i]))) {
                if (n != 2) return q_err(Q_ERR_LENGTH);
                return q_dict_pair(row, args[0], args[1], [&](tal_t* v, tal_t* w) {
                    tal_t* both[] = {v, w};
                    return map(f, row, both, 2, 3);
                });
            }
            if (!dict) dict = args[i];
            from[i] = tal_dict_vals(args[i]);
        }
        if (!q_iterates(from[i])) continue;
        if (count >= 0 && q_count(from[i]) != count) return q_err(Q_ERR_LENGTH);
        count = q_count(from[i]);
    }
    if (count < 0) return with_keys(dict, q_apply_row(f, row, from, n));
    if (count == 0) return with_keys(dict, tal_list_new(0));
    // A verb that works item by item takes vectors whole.
    const bool whole = row && n == 1 && f->type == TAL_UNARY && row->monadic.atomic && from[0]->type > 0;
    if (whole || goes_in_step(row, from, n, mask)) return with_keys(dict, q_apply_row(f, row, from, n));
    if (n == 2 && (mask & 3) == 3 && q_type_is_table(from[0]) && q_type_is_table(from[1]) &&
        f == q_registry_lookup_name(",", 2))
        return with_keys(dict, joined_rows(f, from[0], from[1]));
    // From here on each shortcut answers with an empty optional where it does not apply, and the
    // next is tried. A filled one is final even if it holds a failure, which `with_keys` lets
    // through.
    if (std::optional<ref> ends = n == 1 ? q_total_of_each(f, from[0]) : std::nullopt)
        return with_keys(dict, std::move(*ends));
    if (std::optional<ref> all = n == 1 && q_carrier(f) == Q_LAMBDA ? q_query_of_each(f, from[0]) : std::nullopt)
        return with_keys(dict, std::move(*all));
    if (std::optional<ref> all = count < long_texts ? std::nullopt : q_each_at_once(f, from, n, mask, spent))
        return with_keys(dict, std::move(*all));
    // Counts the arguments that are really taken apart, atoms under the mask not among them. The
    // text shortcuts below need to know that the text is the only such argument, or that there are
    // exactly two.
    int64_t text_at = -1, taken_apart = 0;
    for (int64_t i = 0; i < n; ++i) {
        if (!(mask >> i & 1) || !q_iterates(from[i])) continue;
        ++taken_apart;
        if (from[i]->type == TAL_STR) text_at = i;
    }
    if (taken_apart == 1 && text_at >= 0) {
        if (std::optional<ref> out = q_each_text(f, row, from, n, text_at, spent))
            return with_keys(dict, std::move(*out));
    }
    if (taken_apart == 2 && n == 2 && from[0]->type == TAL_STR && from[1]->type == TAL_STR && row) {
        if (row->calls(q_match)) return with_keys(dict, q_match_texts(from[0], from[1]));
        if (row->calls(q_join)) return with_keys(dict, joined_by_row({from[0], from[1]}, spent));
    }
    // The mask tells the iterator again: 1 of two arguments is each-left, 2 is each-right. Mask 1
    // with a single argument, as prior uses it, counts as plain each.
    const q_iter_id iter = mask == 1 && n == 2 ? Q_EACH_LEFT : mask == 2 ? Q_EACH_RIGHT : Q_EACH;
    if (val answer; on_steps(
            iter, f, n, [&from](int64_t i) { return val::from(from[i]); }, answer))
        return with_keys(dict, std::move(answer).box());
    q_results results(count);
    q_caller call(f, row, n);
    q_call_args now(n);
    const auto is_taken = [&](int64_t i) { return (mask >> i & 1) && q_iterates(from[i]); };
    // A table in first place is read through one row reader kept for the whole loop, not through
    // `call.item`.
    const bool by_row = is_taken(0) && from[0]->type == TAL_TABLE;
    q_row_reader rows(by_row ? from[0] : nullptr);
    for (int64_t k = 0; k < count; ++k) {
        if ((k & 1023) == 1023 && tal_interrupted()) return q_err(Q_ERR_STOP);
        for (int64_t i = 0; i < n; ++i) {
            if (i == 0 && by_row) now[i] = val(rows.at(k));
            else now[i] = is_taken(i) ? call.item(from[i], k) : call.whole(from[i]);
            if (now[i].failed()) return std::move(now[i]).box();
        }
        if (!results.add(call(now))) break;
    }
    return with_keys(dict, results.done());
}

// The items before those of a vector; `first` has none.
ref items_before(tal_t* x, tal_t* first) {
    // With `first` 0 and x 1 2 3 this gives 0 1 2, as long as x itself. x must have at least one
    // item, or the slice would have a negative length.
    ref start = q_enlist(first), rest = tal_vec_slice(x, 0, x->len - 1);
    if (start.failed()) return start;
    return rest.failed() ? std::move(rest) : tal_vec_concat(start, rest);
}

// Whether each item is like the one before it. Nothing is like the first unless a seed is.
ref like_prior(tal_t* x) {
    // The first item stands in as its own predecessor, which keeps the vector of one type. For 5 5
    // 7 that compares with 5 5 5 and gives 1 1 0; clearing the first place makes it 0 1 0.
    // `tal_cow` comes before that write because the result may be shared.
    ref first = q_item(x, 0), before = first.failed() ? first.share() : items_before(x, first);
    if (before.failed()) return before;
    ref out = tal_cow(q_apply2(q_registry_lookup_name("=", 2), x, before));
    if (!out.failed()) tal_data<uint8_t>(out)[0] = 0;
    return out;
}

// Calls `f` with each item and the one before it, in that order. Vectors are compared or
// calculated whole where the types allow it, and the loop at the end takes the rest.
ref prior_each(tal_t* f, const q_op_row* row, tal_t* seed, tal_t* x) {
    if (x->type == TAL_DICT) return with_keys(x, prior_each(f, row, seed, tal_dict_vals(x)));
    const bool typed = x->type > 0 && x->type <= TAL_TIME && x->len > 0;
    // Match without a seed has no predecessor for the first item: its answer is false without a
    // call, on each of the paths below.
    const bool first_alone = !seed && row && row->calls(q_match);
    if (x->type > 0 && x->type <= TAL_ENUM && x->len == 0 && row) {
        // No items, but of the type that they would have.
        if (first_alone) return q_type_empty(TAL_B8);
        const bool atomic = row->family == q_family::atomic;
        // Applying an atomic verb to two empty vectors shows the type of its result. If that
        // fails, the failure is dropped and the general way goes on.
        if (ref none = atomic ? q_apply2(f, x, x) : ref(); none && !none.failed()) return none;
    }
    if (first_alone && typed) return like_prior(x);
    if (first_alone && x->type == TAL_STR) {
        return make_items(TAL_B8, x->len, [all = texts(x)](char* same, int64_t i, int64_t end) {
            for (; i < end; ++i) same[i] = i && all[i] == all[i - 1];
            return false;
        });
    }
    // Compares the positions that the enumeration stores, so the values need not be looked up.
    if (first_alone && x->type == TAL_ENUM && x->len > 0) {
        const ref positions = q_enum_positions(x);
        return positions.failed() ? positions.share() : like_prior(positions);
    }
    // The value before the first item is looked for in turn: the seed, the verb's identity cast to
    // the type of x, the item at place -1, and null for something that does not iterate. A cast
    // that fails counts as no identity.
    ref before = seed ? share(seed) : ref();
    if (!before && row) {
        before = q_ops_identity(row, Q_IDENTITY_ANY);
        // `-` on dates starts from a date, on floats from a float.
        if (before && before->type < 0 && x->type > 0 && x->type < TAL_STR) {
            ref typed = q_dollar_cast(x->type, before);
            if (!typed.failed()) before = std::move(typed);
            else before = ref();
        }
    }
    if (!before) before = q_iterates(x) ? q_join_item(x, -1) : tal_null();
    if (!q_iterates(x)) return q_apply2(f, x, before);
    // The start must be an atom of just the type of x, so that the shifted vector keeps that type.
    // With 0 before 1 3 6, `-` gets 1 3 6 and 0 1 3 and gives 1 2 3 in one call.
    if (typed && before->type == -x->type && row && row->family == q_family::atomic) {
        ref all = items_before(x, before);
        return all.failed() ? std::move(all) : q_apply2(f, x, all);
    }
    int64_t n = q_count(x);
    q_results results(n);
    q_caller call(f, row, 2);
    val previous(std::move(before));
    for (int64_t i = 0; i < n; ++i) {
        if ((i & 1023) == 1023 && tal_interrupted()) return q_err(Q_ERR_STOP);
        val item = call.item(x, i);
        if (item.failed()) return std::move(item).box();
        if (first_alone && i == 0) {
            if (!results.add(tal_bool(false))) break;
            previous = std::move(item);
            continue;
        }
        // The item is copied because it is needed twice: now as the left argument, and in the next
        // round as the previous one.
        val args[] = {item.copy(), std::move(previous)};
        if (!results.add(call(args))) break;
        previous = std::move(item);
    }
    return results.done();
}

// An integer vector under each chooses, item by item, among its arguments.
ref choose(tal_t* f, tal_t** args, int64_t n) {
    // One result for each item of `f`, which holds argument numbers: 0 1 0 over 1 2 3 and 10 20 30
    // gives 1 20 3. Atoms and tables are given whole wherever they are chosen.
    q_results results(f->len);
    for (int64_t i = 0; i < f->len; ++i) {
        int64_t k = q_type_ivec_get(f, i);
        if (k < 0 || k >= n) return q_err(Q_ERR_INDEX);
        bool taken = q_iterates(args[k]) && args[k]->type != TAL_TABLE;
        // The length is tested only where an argument is chosen, so a short one does no harm if
        // nothing past its end is asked of it.
        if (taken && i >= args[k]->len) return q_err(Q_ERR_LENGTH);
        if (!results.add(taken ? q_item(args[k], i) : share(args[k]))) break;
    }
    return results.done();
}

} // namespace

// The order of tests matters: first registers for lambdas, then words for verbs, then the rank of
// `f`, which decides whether `f/` repeats on one value or folds over lists. `n` may not exceed
// `max_args`, which `q_iterate` checks before it calls.
val q_over(tal_t* f, const q_op_row* row, val* args, int64_t n, bool scan) {
    if (val answer; on_steps(
            scan ? Q_SCAN : Q_OVER, f, n, [args](int64_t i) { return args[i].copy(); }, answer))
        return answer;
    tal_t* lists[max_args];
    const auto boxed = [&](int64_t from) {
        q_box(args + from, n - from, lists);
        return lists;
    };
    if (n == 1 && row && (scan ? row->scan_name : row->over_name)) return fold_one(f, row, *boxed(0), scan);
    const bool is_fn = q_is_fn(f);
    if (n == 1 && !is_fn && args[0].is_boxed()) {
        tal_t* x = args[0].get();
        if (q_iterates(x) && x->type != TAL_TABLE && q_count(x) == 0) return val(empty_like(f));
    }

    // Data is a function of one argument, or of two when it is a list of lists.
    int rank = 1;
    if (is_fn) {
        rank = q_fn_rank(f);
        // A function with no fixed rank counts as one of a single argument here, unless its row
        // has a dyadic form, which makes it fold.
        if (rank < 0 && n <= 2 && !(row && row->dyadic.fv)) rank = 1;
    } else if (f->type == TAL_STR && f->len > 0) {
        rank = 2;
    } else if (f->type == TAL_LIST && f->len > 0 && q_iterates(tal_items(f)[0]) && tal_items(f)[0]->type != TAL_TABLE) {
        rank = 2;
    }
    if (rank == 1) {
        return n <= 2 ? one_by_one(f, row, args, n, scan) : val(q_err(Q_ERR_RANK));
    }
    if (n == 1) return fold_one(f, row, *boxed(0), scan);
    // The first argument is the seed and the other n - 1 are the lists, so a function of rank 3
    // takes a seed and two lists. A negative rank accepts any number.
    if (rank < 2 || rank == n) return fold(f, row, args[0].copy(), boxed(1), n - 1, scan);
    return val(q_err(Q_ERR_RANK));
}

ref q_each(tal_t* f, const q_op_row* row, tal_t** args, int64_t n, tal_t* spent) {
    if (n < 1 || n > max_args) return q_err(Q_ERR_RANK);
    return map(f, row, args, n, ~uint64_t{0}, spent);
}

ref q_iterate(q_iter_id iter, tal_t* f, const q_op_row* row, tal_t** args, int64_t n, tal_t* spent) {
    if (!f) return q_err(Q_ERR_TYPE);
    if (n == 0) return q_err(iter == Q_EACH_RIGHT || iter == Q_EACH_LEFT ? Q_ERR_NYI : Q_ERR_RANK);
    if (n > max_args) return q_err(Q_ERR_RANK);
    // A missing argument makes a projection over the derived function, and nothing is called until
    // it is filled. This must come before the switch, whose branches read the arguments.
    if (std::any_of(args, args + n, [](tal_t* x) { return !x; })) {
        ref derived = q_derived_new(iter, f, row);
        return derived.failed() ? std::move(derived) : q_projection_new(derived, nullptr, args, n, n);
    }
    switch (iter) {
    case Q_EACH: return q_type_is_int_vec(f) ? choose(f, args, n) : q_each(f, row, args, n, spent);
    case Q_OVER:
    case Q_SCAN: {
        q_call_args given(n);
        for (int64_t i = 0; i < n; ++i) given[i] = val::from(args[i]);
        return q_over(f, row, given, n, iter == Q_SCAN).box();
    }
    case Q_PRIOR:
        // A function of one argument has no use for the previous item, so prior is then a plain
        // each.
        if (n == 1 && q_is_fn(f) && q_fn_rank(f) == 1) return map(f, row, args, 1, 1);
        return n == 1   ? prior_each(f, row, nullptr, args[0])
               : n == 2 ? prior_each(f, row, args[0], args[1])
                        : q_err(Q_ERR_RANK);
    // Mask 2 takes only the right argument item by item, and mask 1 in the next case only the
    // left.
    case Q_EACH_RIGHT: return n == 2 ? map(f, row, args, 2, 2, spent) : q_err(Q_ERR_NYI);
    case Q_EACH_LEFT: return n == 2 ? map(f, row, args, 2, 1, spent) : q_err(Q_ERR_NYI);
    case Q_NO_ITER: break;
    }
    return q_err(Q_ERR_TYPE);
}
