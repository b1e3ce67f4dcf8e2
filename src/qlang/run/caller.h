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
        failure problem;
        if ((code = q_projected_code(f, n))) projects = true;
        if (q_carrier(f) != Q_LAMBDA || (row && row->iterator != Q_NO_ITER)) return;
        code = q_lambda_code(f, &problem);
        if (code && code->params != n) code = nullptr;
    }

    // Consumes the arguments.
    val operator()(val* args) {
        tal_t** slots = call_values.top;
        if (projects && slots && !std::any_of(args, args + n, is_hole)) {
            q_fill_in(f, slots, args);
            tal_t* lambda = q_slot(f, Q_PROJ_FN);
            val answer = q_run_lambda(lambda, *code, slots);
            if (__builtin_expect(!answer.failed(), 1)) return answer;
            const ref why = q_dbg_filter(std::move(answer).box(), lambda, nullptr, 0);
            return val(why.failed() ? q_dbg_filter(why.share(), f, nullptr, 0) : why.share());
        }
        if (!projects && code && call_values.end - slots >= n) {
            for (int64_t i = 0; i < n; ++i) slots[i] = std::move(args[i]).detach();
            val answer = q_run_lambda(f, *code, slots);
            if (__builtin_expect(!answer.failed(), 1)) return answer;
            return val(q_dbg_filter(std::move(answer).box(), f, nullptr, 0));
        }
        call_args owned(n);
        if (!owned) return val(q_err(Q_ERR_STACK));
        for (int64_t i = n; i > 0; --i) owned.push(std::move(args[i - 1]).box());
        return val(q_apply_row(f, row, owned.data(), n));
    }
    val operator()(val x) { return (*this)(&x); }

private:
    static bool is_hole(const val& x) { return x.is_boxed() && q_is_hole(x.get()); }

    tal_t* f;
    const q_op_row* row;
    int64_t n;
    const q_code* code = nullptr;
    bool projects = false; // f is a projection, and the code its lambda's
};
