// The words for totals along a list: sums, msum, ema and their kin.
#include "qlang/ops/running_words.h"

#include <algorithm>

#include "ops/totals/running.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"
#include "qlang/values/type_letters.h"
#include "qlang/values/word_values.h"

namespace {

// Atoms have negative type numbers, and types from TAL_LAMBDA up count as single values too, so
// the callers never walk either as a list.
bool is_single(const tal_t* x) { return x->type < 0 || x->type >= TAL_LAMBDA; }

// Numbers of several types, which no vector holds, as floats.
bool is_list_of_numbers(tal_t* x) {
    // The length is asked first because all_of is true for an empty list, which would then be cast
    // instead of going on to running_totals.
    return x->type == TAL_LIST && x->len > 0 && std::all_of(tal_items(x), tal_items(x) + x->len, [](const tal_t* item) {
               return item && tal_is_atom(item) && q_type_is_num_tag(item->type);
           });
}

// The verb from item to item, for what no vector holds: a count beside times.
ref item_by_item(const char* verb, tal_t* list) {
    tal_t* f = q_registry_lookup_name(verb, 2);
    if (!f) return q_err(Q_ERR_TYPE);
    ref total = share(tal_items(list)[0]);
    // Each step pushes a share of the total and keeps the total for the next step: 2 3 4 with "*"
    // gives 2, 6, 24. An item that cannot be combined ends the walk, and its error replaces the
    // whole answer.
    ref all = tal_list_push(tal_list_new(list->len), share(total));
    for (int64_t i = 1; i < list->len && !all.failed(); ++i) {
        total = q_apply2(f, total, tal_items(list)[i]);
        if (total.failed()) return total;
        all = tal_list_push(std::move(all), share(total));
    }
    return all;
}

ref running(running_total what, tal_t* x) {
    if (is_list_of_numbers(x)) {
        const ref floats = q_dollar_cast(TAL_F64, x);
        return floats.failed() ? floats.share() : running(what, floats);
    }
    if (!is_single(x)) {
        // Indexed by the number of the running_total, so the order must follow that enumeration.
        // The average has no verb here; `mixed` is false for it, which keeps the index within the
        // array.
        constexpr const char* verbs[] = {"+", "*", "|", "&"};
        const bool mixed = x->type == TAL_LIST && x->len > 0 && what != running_total::average &&
                           std::all_of(tal_items(x), tal_items(x) + x->len, tal_is_atom);
        return mixed ? item_by_item(verbs[int(what)], x) : running_totals(what, x);
    }
    // Any total of one item but the average is the item itself. The average becomes a float: a
    // character counts by its byte, so "a" gives 97.0, and a null or something that is no number
    // gives the float null.
    if (what != running_total::average) return share(x);
    double value;
    if (x->type == -TAL_B8 || x->type == -TAL_CHARV) value = x->u8;
    else if (tal_atom_is_null(x) || !q_type_is_num_tag(x->type) || !q_type_strict_f64(x, &value))
        value = type_row<TAL_F64>::null();
    return tal_f64(value);
}

// An atom is its own window.
ref moving(moving_total what, tal_t* window, tal_t* x) {
    int64_t width;
    const bool counts = window->type == -TAL_B8 || q_type_is_int_atom(window) || window->type == -TAL_U8;
    if (!counts || !q_type_count_i64(window, &width)) return q_err(Q_ERR_TYPE);
    const bool extreme = what == moving_total::maximum || what == moving_total::minimum;
    // A minimum over a width of 0 or less leaves the list as it is, unless its type number is 0;
    // all else goes to moving_totals.
    if (!is_single(x))
        return what == moving_total::minimum && width <= 0 && x->type ? share(x) : moving_totals(what, width, x);
    // Values that cannot be added up still have a largest and a smallest item, themselves; the
    // other totals refuse them.
    if (x->type >= 0 || x->type == -TAL_SYM || x->type == -TAL_GUID || x->type < -TAL_TIME) {
        return extreme ? share(x) : q_err(Q_ERR_TYPE);
    }
    // The atom goes through a vector of one item and the answer is read back from place 0, so
    // atoms follow the rules for lists.
    ref one = tal_vec_of_len(-x->type, 1);
    if (one.failed()) return one;
    store_typed_elem(one, 0, x);
    ref out = what == moving_total::minimum && width <= 0 ? std::move(one) : moving_totals(what, width, one);
    return out.failed() ? std::move(out) : collection_elem(out, 0);
}

} // namespace

ref q_sums(tal_t* x) { return running(running_total::sum, x); }
ref q_prds(tal_t* x) { return running(running_total::product, x); }
ref q_maxs(tal_t* x) { return running(running_total::maximum, x); }
ref q_mins(tal_t* x) { return running(running_total::minimum, x); }
ref q_avgs(tal_t* x) { return running(running_total::average, x); }
ref q_ratios(tal_t* x) { return is_single(x) ? share(x) : ratios_of_items(x); }

ref q_msum(tal_t* x, tal_t* y) { return moving(moving_total::sum, x, y); }
ref q_mavg(tal_t* x, tal_t* y) { return moving(moving_total::average, x, y); }
ref q_mmax(tal_t* x, tal_t* y) { return moving(moving_total::maximum, x, y); }
ref q_mmin(tal_t* x, tal_t* y) { return moving(moving_total::minimum, x, y); }
ref q_mcount(tal_t* x, tal_t* y) { return moving(moving_total::count, x, y); }
ref q_mdev(tal_t* x, tal_t* y) { return moving(moving_total::deviation, x, y); }

ref q_ema(tal_t* x, tal_t* y) {
    if (!is_single(x)) return q_err(Q_ERR_TYPE);
    // An atom y is its own average, so the weight is read only for a list. A boolean weight
    // becomes 0 or 1, and a null one the float null.
    if (is_single(y)) return share(y);
    double weight = 0;
    if (x->type == -TAL_B8) weight = x->u8 != 0;
    else if (tal_atom_is_null(x)) weight = type_row<TAL_F64>::null();
    else if (!q_type_strict_f64(x, &weight)) return q_err(Q_ERR_TYPE);
    return decaying(weight, y);
}
