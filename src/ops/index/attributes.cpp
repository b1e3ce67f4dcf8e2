/*
 * Strips the marks of order and index from a value, which is merely shared when it has none.
 */
#include "ops/index/attributes.h"

#include "vec/vec.h"

ref without_attributes(tal_t* x) {
    constexpr uint8_t said = TAL_ATTR_SORTED | TAL_ATTR_INDEX;
    bool marked = x && !tal_is_error(x) &&
                  (tal_is_vector(x) ? x->attrs & said
                                    : (x->type == TAL_LIST || x->type == TAL_TABLE || x->type == TAL_DICT) &&
                                          (x->attrs & TAL_ATTR_SORTED));
    if (!marked) return share(x);
    // Others may hold `x` too, so the marks are cleared on a value of our own.
    ref out = tal_cow(share(x));
    if (out.failed()) return out;
    if (tal_is_vector(out)) tal_vec_detach_index(out);
    out->attrs &= ~TAL_ATTR_SORTED;
    return out;
}
