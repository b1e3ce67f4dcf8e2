// `x?y`: a domain extended by its new symbols, or a search; chance, where x is a number.
#include "qlang/ops/q_enum.h"
#include "qlang/ops/q_find.h"
#include "qlang/ops/q_list.h"
#include "qlang/ops/verbs.h"

ref q_roll_wrap(tal_t* x, tal_t* y) {
    if (ref extended = q_enum_extend_try(x, y)) return extended;
    if (q_is_list(x) || q_type_is_dict(x) || q_type_is_table(x)) return q_search_find(x, y);
    return q_err(Q_ERR_NYI);
}
