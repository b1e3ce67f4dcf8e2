// Stands in for what searching, casting and enumerations will define: weak, so that theirs win.
#include "qlang/ops/q_list.h"
#include "qlang/ops/q_enum.h"
#include "qlang/ops/q_find.h"
#include "qlang/ops/q_match.h"
#include "qlang/ops/q_cast.h"
#include "qlang/ops/verbs.h"
#define W __attribute__((weak))
W ref q_enlist_wrap(tal_t** args, int64_t n) { return q_collect(args, n); }
W ref q_til_wrap(tal_t* x) { int64_t n = q_type_as_i64(x); ref v = tal_vec_of_len(TAL_I64, n); for (int64_t i = 0; i < n; ++i) tal_data<int64_t>(v)[i] = i; return v; }
W ref q_search_find(tal_t* x, tal_t* y) {
    // The first equal item ends the loop, and a miss runs to the end: in 10 20 30 the atom 20
    // gives 1, while 99 gives 3, the count.
    if (y->type < 0) { int64_t i = 0; for (; i < q_count(x); ++i) { ref e = q_item(x, i); if (tal_equal(e, y)) break; } return tal_i64(i); }
    // Each item of y goes through this function again, so an item that is a list gets a list of
    // positions and the answer is nested as y is. The empty vector passed along is there for a y
    // without items, whose answer has none to take a type from.
    q_results r(q_count(y)); for (int64_t k = 0; k < q_count(y); ++k) { ref e = q_item(y, k); r.add(q_search_find(x, e)); } return q_typed_empty_like(r.done(), q_type_empty(7).detach());
}
W bool q_match_rec(tal_t* x, tal_t* y) { return tal_equal(x, y); }
W ref q_dollar_cast(int8_t, tal_t* y) { return share(y); }
W bool q_dollar_names_field(const tal_t*) { return false; }
W ref q_enum_positions(const tal_t* x) { return share((tal_t*)x); }
W ref q_enum_stamp(ref p, int64_t) { return p; }
W ref q_enum_ref(int64_t, tal_t* i) { return share(i); }
W ref q_enum_decay(tal_t* e) { return share(e); }
W ref q_enum_coerce(tal_t*, tal_t* v) { return share(v); }
W ref q_enum_col_concat(tal_t* e, tal_t*) { return share(e); }
W ref q_enum_cmp(tal_t*, tal_t*, int) { return {}; }
