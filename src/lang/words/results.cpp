#include "lang/words/results.h"

#include "ops/rows/collect.h"

bool result_items::add_other(val answer) {
    if (out.failed()) return false;
    if (answer.failed()) {
        out = std::move(answer).box();
        kind = val::none;
        return false;
    }
    if (!out && !answer.is_boxed()) { // the first decides
        kind = answer.is(val::i64) ? val::i64 : answer.is(val::f64) ? val::f64 : val::b8;
        out = tal_vec_of_len(kind == val::i64 ? TAL_I64 : kind == val::f64 ? TAL_F64 : TAL_B8, expected);
        if (out.failed()) return kind = val::none, false;
        if (expected > 0) return store(answer), true;
    }
    if (!out) out = tal_list_new(expected);
    if (kind != val::none) { // one of another type: what there is becomes a list
        kind = val::none;
        out->len = filled;
        out = boxed_items(out, expected);
    }
    out = tal_list_push(std::move(out), std::move(answer).box());
    return !out.failed();
}

ref result_items::done() {
    if (!out) return tal_list_new(0);
    if (out.failed()) return std::move(out);
    if (kind != val::none) {
        out->len = filled;
        if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
        return std::move(out);
    }
    if (const int8_t type = common_type(tal_items(out), out->len)) {
        if (type != TAL_ENUM) return vector_of_atoms(type, tal_items(out), out->len);
    }
    return std::move(out);
}
