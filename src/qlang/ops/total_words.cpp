// q's totals: what they add to the engine's for general lists, and how some are made of others by group.
#include "qlang/ops/total_words.h"

#include <cmath>

#include "ops/expression/expression.h"
#include "ops/items/kernels.h"
#include "ops/items/unary.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/ops/arithmetic.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"
#include "qlang/values/word_values.h"

namespace {

// ((item 0 f item 1) f item 2) ...
ref fold(tal_t* list, const char* word) {
    tal_t* f = q_registry_lookup_name(word, 2);
    if (!f) return q_err(Q_ERR_TYPE);
    ref total = share(tal_items(list)[0]);
    for (int64_t i = 1; i < list->len && !total.failed(); ++i) total = q_apply2(f, total, tal_items(list)[i]);
    return total;
}

bool is_full_list(const tal_t* x) { return x->type == TAL_LIST && x->len > 0; }

} // namespace

ref q_sum(tal_t* x) { return is_full_list(x) ? fold(x, "+") : sum_fn(x); }

ref q_prd(tal_t* x) {
    if (x->type == TAL_LIST) return x->len ? fold(x, "*") : tal_i64(1);
    return prd_fn(x);
}

ref q_avg(tal_t* x) {
    if (!is_full_list(x)) return avg_fn(x);
    double sum = 0, known = 0;
    for (int64_t i = 0; i < x->len; ++i) {
        tal_t* item = tal_items(x)[i];
        if (!tal_is_atom(item)) return q_err(Q_ERR_TYPE);
        ref value = avg_fn(item);
        if (value.failed()) return value;
        if (value->type != -TAL_F64 || !(q_type_is_num_tag(item->type) || item->type == -TAL_CHARV))
            return q_err(Q_ERR_TYPE);
        if (!tal_atom_is_null(value)) sum += value->f64, known += 1;
    }
    return known == 0 ? tal_typed_null(-TAL_F64) : tal_f64(sum / known);
}

// What an empty list lacks is shown by an empty list, as when it is indexed.
static bool lacks_items(const tal_t* x) { return q_type_is_empty_list(x); }
ref q_first(tal_t* x) { return lacks_items(x) ? share(x) : x->type == TAL_STR ? q_item(x, 0) : first_fn(x); }
ref q_last(tal_t* x) { return lacks_items(x) ? share(x) : x->type == TAL_STR ? q_item(x, x->len - 1) : last_fn(x); }

// ---- by group ----------------------------------------------------------------------------------

namespace {

bool is_typed(const tal_t* x) { return tal_is_vector(x) && x->type <= TAL_TIME; }
bool is_whole(const tal_t* x) { return x->type == TAL_I16 || x->type == TAL_I32 || x->type == TAL_I64; }

// The operation on two results, either of which may be an error.
ref compute(ref (*f)(tal_t* x, tal_t* y), ref x, ref y) {
    if (x.failed()) return x;
    return y.failed() ? std::move(y) : f(x, y);
}

} // namespace

void q_truth_column(tal_t* const* x, ref* columns) {
    if (is_typed(x[0])) columns[0] = q_dollar_cast(TAL_B8, x[0]);
}

// Long products may not wrap, so floats are summed.
void q_wsum_columns(tal_t* const* args, ref* columns) {
    tal_t *x = args[0], *y = args[1];
    if (!is_typed(x) || !is_typed(y)) return;
    columns[0] = compute(mul_fn, share(x), is_whole(x) && is_whole(y) ? q_dollar_cast(TAL_F64, y) : share(y));
}

void q_wavg_columns(tal_t* const* args, ref* columns) {
    columns[0] = weigh_items(args[0], args[1], &columns[1]).value_or(ref());
}

static int as_float(expression* e, int x) {
    const ref one = tal_f64(1);
    return e->type(x) == TAL_F64 ? x : e->apply(tal_op::mul, x, e->constant(one));
}

static bool is_number(int8_t type) { return type >= TAL_I16 && type <= TAL_F64; }

bool q_wsum_steps(expression* e, const int* args, int* made) {
    if (!is_number(e->type(args[0])) || !is_number(e->type(args[1]))) return false;
    const bool whole = e->type(args[0]) <= TAL_I64 && e->type(args[1]) <= TAL_I64;
    made[0] = e->apply(tal_op::mul, args[0], whole ? as_float(e, args[1]) : args[1]);
    return made[0] >= 0;
}

// A null weight is left out by the sum; one beside a null has to be.
bool q_wavg_steps(expression* e, const int* args, int* made) {
    if (!is_number(e->type(args[0])) || !is_number(e->type(args[1]))) return false;
    const int weight = as_float(e, args[0]), value = as_float(e, args[1]);
    made[0] = weight;
    if (e->may_have_nulls(args[1])) {
        const ref null = tal_typed_null(-TAL_F64), zero = tal_f64(0);
        made[0] = e->choose(e->apply(tal_op::ne, value, e->constant(null)), weight, e->constant(zero));
    }
    made[1] = e->apply(tal_op::mul, weight, value);
    return made[0] >= 0 && made[1] >= 0;
}

ref q_wavg_of(const ref* totals) { return weighted_means(totals[0], totals[1]); }
