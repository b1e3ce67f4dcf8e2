// q's totals: what they add to the engine's for general lists.
#include "qlang/ops/q_total.h"
#include "ops/items/kernels.h"
#include "ops/totals/totals.h"
#include "qlang/run/q_eval.h"
#include "qlang/values/q_registry.h"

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

ref q_sum_wrap(tal_t* x) { return is_full_list(x) ? fold(x, "+") : tal_sum_fn(x); }

ref q_prd_wrap(tal_t* x) {
    if (x->type == TAL_LIST) return x->len ? fold(x, "*") : tal_i64(1);
    return tal_prd_fn(x);
}

// In a general list a null adds nothing but counts.
ref q_avg_wrap(tal_t* x) {
    if (!is_full_list(x)) return tal_avg_fn(x);
    double sum = 0;
    for (int64_t i = 0; i < x->len; ++i) {
        tal_t* item = tal_items(x)[i];
        if (!tal_is_atom(item)) return q_err(Q_ERR_TYPE);
        ref value = tal_avg_fn(item);
        if (value.failed()) return value;
        if (value->type != -TAL_F64 || !(q_type_is_num_tag(item->type) || item->type == -TAL_CHARV))
            return q_err(Q_ERR_TYPE);
        if (!tal_atom_is_null(value)) sum += value->f64;
    }
    return tal_f64(sum / double(x->len));
}

ref q_wavg_wrap(tal_t* x, tal_t* y) { return tal_wavg_fn(x, y); }
// What an empty list lacks is shown by an empty list, as when it is indexed.
static bool lacks_items(const tal_t* x) { return x->type == TAL_LIST && x->len == 0; }
ref q_first_wrap(tal_t* x) { return lacks_items(x) ? share(x) : tal_first_fn(x); }
ref q_last_wrap(tal_t* x) { return lacks_items(x) ? share(x) : tal_last_fn(x); }
