// The verb `?` by the number of its arguments: searching and drawing, the vector conditional, queries.
#include "qlang/ops/q_find.h"
#include "qlang/ops/q_list.h"
#include "qlang/ops/verbs.h"

namespace {

// ?[b;x;y]: item by item from x where b holds, else from y.
ref choose(tal_t* b, tal_t* x, tal_t* y) {
    if (b->type < 0) return share(b->u8 ? x : y);
    int64_t n = b->len;
    for (tal_t* side : {x, y}) {
        if (q_iterates(side) && q_count(side) != n) return q_err(Q_ERR_LENGTH);
    }
    const uint8_t* from_x = tal_data<uint8_t>(b);
    q_results out(n);
    for (int64_t i = 0; i < n; ++i) {
        tal_t* side = from_x[i] ? x : y;
        if (!out.add(q_iterates(side) ? q_item(side, i) : share(side))) break;
    }
    return out.done();
}

}

ref q_funsql_ques_wrap(tal_t** args, int64_t n) {
    for (int64_t i = 0; i < n; ++i) {
        if (!args[i]) return q_err(Q_ERR_TYPE);
    }
    if (n == 2) {
        if (q_roll_wrap) return q_roll_wrap(args[0], args[1]);
        return args[0]->type >= 0 ? q_search_find(args[0], args[1]) : q_err(Q_ERR_NYI);
    }
    if (n == 3 && (args[0]->type == TAL_B8 || args[0]->type == -TAL_B8)) return choose(args[0], args[1], args[2]);
    if (n < 3 || n > 6) return q_err(Q_ERR_RANK);
    return q_funsql_select ? q_funsql_select(args, n) : q_err(Q_ERR_NYI);
}
