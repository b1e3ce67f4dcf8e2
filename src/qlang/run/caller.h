// One function called again and again: a lambda without going through application, with numbers that
// need no atom on the way in or out.
#pragma once

#include <algorithm>
#include <memory>

#include "qlang/run/debugger.h"
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/run/register_items.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

// An item as a node would answer it.
inline val q_item_val(tal_t* x, int64_t i) {
    if (x->type == TAL_I64) return val::of(tal_data<int64_t>(x)[i]);
    if (x->type == TAL_F64) return val::of(tal_data<double>(x)[i]);
    return val(q_item(x, i));
}

// What has no atom gets one where it lies; `all` borrows them.
inline void q_box(val* args, int64_t n, tal_t** all) {
    for (int64_t i = 0; i < n; ++i) {
        if (!args[i].is_boxed()) args[i] = val(std::move(args[i]).box());
        all[i] = args[i].get();
    }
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
        if (n > q_bare_arguments::most || (row && row->iterator != Q_NO_ITER)) return;
        if (q_carrier(f) == Q_LAMBDA) {
            failure problem;
            code = q_lambda_code(f, &problem);
            if (code && code->params != n) code = nullptr;
            return;
        }
        is_value = q_is_fn(f);
        if (q_carrier(f) == Q_PROJECTION && !q_fn_is_restricted(f) && q_fn_rank(f) == n) find_lambda();
    }

    // Consumes the arguments.
    [[gnu::always_inline]] val operator()(val* args) {
        if (!code || held) return call_other(args);
        q_bare_arguments given;
        for (int i = 0; i < n; ++i) given.set(i, std::move(args[i]));
        if (code->computes) {
            if (const q_out answer = q_compute(*code, given); answer.word) return answer;
        }
        return q_enter_safely(f, *code, given);
    }
    val operator()(val x) { return (*this)(&x); }

    // An item, and a value that stands whole beside others, as this function takes them best: a lambda without atoms.
    val item(tal_t* x, int64_t i) const {
        const bool plain = code && x->type > TAL_LIST && x->type < TAL_STR && val::kind_of(-x->type);
        return plain && x->type != TAL_I64 && x->type != TAL_F64 ? val(on_registers::other_item({x, i}))
                                                                 : q_item_val(x, i);
    }
    val whole(tal_t* x) const { return code ? val::from(x) : val(share(x)); }

private:
    [[gnu::noinline]] val call_other(val* args) {
        q_bare_arguments given;
        q_out answer;
        const auto is_hole = [](const val& x) { return x.is_boxed() && q_is_hole(x.get()); };
        if (held && !std::any_of(args, args + n, is_hole)) {
            for (int i = 0; i < code->params; ++i) {
                if (held[i].word >= val::boxed) tal_retain(reinterpret_cast<tal_t*>(held[i].word));
                given.set(i, held[i].word ? held[i] : q_out(std::move(*args++)));
            }
            answer = q_enter_safely(lambda, *code, given);
            return q_is_error(answer) ? q_failed_call(answer, f) : answer;
        }
        if (is_value) {
            for (int i = 0; i < n; ++i) given.set(i, std::move(args[i]));
            if (q_call_function_safely(f, given.all, int(n), &answer)) return answer;
            for (int i = 0; i < n; ++i) args[i] = val(given.all[i]);
        }
        call_args owned(n);
        if (!owned) return val(q_err(Q_ERR_STACK));
        for (int64_t i = n; i > 0; --i) owned.push(std::move(args[i - 1]).box());
        return val(q_apply_row(f, row, owned.data(), n));
    }

    void find_lambda() { // that takes what the projection holds and what is given
        lambda = q_slot(f, Q_PROJ_FN);
        const int64_t places = f->len - Q_PROJ_ARGS;
        if (places <= q_bare_arguments::most) code = q_code_taking(lambda, int(places));
        if (!code) return;
        held.reset(new q_out[size_t(places)]);
        for (int i = 0; i < places; ++i) {
            tal_t* x = q_slot(f, Q_PROJ_ARGS + i);
            held[i] = x && !q_is_hole(x) ? look_at(q_out{uintptr_t(x), 0}) : q_out{};
        }
    }

    tal_t* f;
    const q_op_row* row;
    int64_t n;
    tal_t* lambda = nullptr;
    const q_code* code = nullptr;
    std::unique_ptr<q_out[]> held; // by a projection of the lambda: borrowed, nothing in an open place
    bool is_value = false;
};
