// One function called again and again: a lambda without going through application, with numbers that
// need no atom on the way in or out.
#pragma once

#include <algorithm>
#include <memory>

#include "qlang/run/debugger.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

// An item as a node would answer it.
inline val q_item_val(tal_t* x, int64_t i) {
    if (x->type == TAL_I64) return val::of(tal_data<int64_t>(x)[i]);
    if (x->type == TAL_F64) return val::of(tal_data<double>(x)[i]);
    return val(q_item(x, i));
}

// Room for the arguments of one call; most functions take few.
class q_call_args {
public:
    explicit q_call_args(int64_t n) : many(n > 3 ? new val[n] : nullptr), all(many ? many.get() : few) {}
    val& operator[](int64_t i) { return all[i]; }
    operator val*() { return all; }

private:
    val few[3];
    std::unique_ptr<val[]> many;
    val* all;
};

class q_caller {
public:
    q_caller(tal_t* f, const q_op_row* row, int64_t n) : f(f), row(row), n(n) {
        if (n > q_bare_arguments::most) return;
        projects = q_carrier(f) == Q_PROJECTION;
        if (q_carrier(f) != Q_LAMBDA || (row && row->iterator != Q_NO_ITER)) return;
        failure problem;
        code = q_lambda_code(f, &problem);
        if (code && code->params != n) code = nullptr;
    }

    // Consumes the arguments.
    val operator()(val* args) {
        if (code || projects) {
            q_bare_arguments given;
            q_out answer;
            for (int i = 0; i < n; ++i) given.set(i, std::move(args[i]));
            if (code) return q_enter_safely(f, *code, given);
            if (q_enter_projection(f, given.all, int(n), &answer)) return answer;
            for (int i = 0; i < n; ++i) args[i] = val(given.all[i]);
        }
        call_args owned(n);
        if (!owned) return val(q_err(Q_ERR_STACK));
        for (int64_t i = n; i > 0; --i) owned.push(std::move(args[i - 1]).box());
        return val(q_apply_row(f, row, owned.data(), n));
    }
    val operator()(val x) { return (*this)(&x); }

private:
    tal_t* f;
    const q_op_row* row;
    int64_t n;
    const q_code* code = nullptr;
    bool projects = false;
};
