// `value`: what a value stands for. Text is run, a name gives its variable, a list is applied, a
// function is taken apart.
#include "qlang/run/value_of.h"

#include "ops/rows/collect.h"
#include "ops/rows/texts.h"
#include "qlang/run/call.h"
#include "qlang/run/run_text.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "vec/sym.h"

namespace {

// Finds what a value stands for by looking at its kind: text is run as source, a name is looked
// up, a function is split into its parts. Lists go through list_value, which resolves the head by
// calling q_eval_value again and then applies the result to the other items. Failures travel back
// as ordinary refs, so a result is tested with failed() before it is used.
ref or_empty(tal_t* x, int8_t type) { return x ? share(x) : type == TAL_LIST ? tal_list_new(0) : tal_vec_new(type, 0); }

// What `value` shows of a lambda: parameters, locals, globals, constants, name, origin, text.
ref lambda_parts(tal_t* f) {
    std::vector<int64_t> assigned, referenced, all;
    std::vector<tal_t*> constants;
    q_lambda_scan scan;
    scan.assigned = &assigned;
    scan.referenced = &referenced;
    scan.constants = &constants;
    tal_t* body = q_slot(f, Q_LAM_BODY);
    for (int64_t i = 0; i < body->len; ++i) scan.walk(tal_items(body)[i]);

    tal_t *params = q_slot(f, Q_LAM_PARAMS), *slots = q_slot(f, Q_LAM_LOCALS), *ns = q_slot(f, Q_LAM_NS);
    // The parameters come first among the slots, so with two parameters and slots x, y, t only t
    // is reported as a local.
    int64_t taken = params ? params->len : 0;
    auto is_local = [&](int64_t name) {
        for (int64_t i = 0; slots && i < slots->len; ++i) {
            if (tal_sym_at(slots, i) == name) return true;
        }
        return false;
    };
    std::string_view space = ns ? tal_sym_text(ns->i64) : "";
    // The namespace leads the list of globals, without its dot: `.app` becomes `app`, and the root
    // gives an empty name.
    all.push_back(tal_sym_intern(space.substr(!space.empty() && space[0] == '.')));
    for (auto* names : {&assigned, &referenced}) {
        for (int64_t name : *names) {
            // The search starts behind the namespace, so a global that has the same name is still
            // listed. Assigning g and reading g and h in `.app` gives app, g, h.
            if (!is_local(name) && std::find(all.begin() + 1, all.end(), name) == all.end()) all.push_back(name);
        }
    }
    ref locals = tal_vec_new(TAL_SYM, 0);
    for (int64_t i = taken; slots && i < slots->len; ++i) {
        int64_t name = tal_sym_at(slots, i);
        locals = tal_vec_append(std::move(locals), &name);
    }
    tal_t *file = q_slot(f, Q_LAM_FILE), *line = q_slot(f, Q_LAM_LINE);
    // Four parts stand before the constants and five behind them, so two constants make eleven. A
    // part added or removed below changes the 9.
    q_results parts(int64_t(constants.size()) + 9);
    parts.add(tal_vec_new(TAL_U8, 0));
    parts.add(or_empty(params, TAL_SYM));
    parts.add(std::move(locals));
    parts.add(symbol_vector(all));
    for (tal_t* constant : constants) parts.add(share(constant));
    parts.add(tal_vec_new(TAL_I64, 0));
    parts.add(or_empty(q_slot(f, Q_LAM_NAME), TAL_LIST));
    parts.add(tal_charv(file ? tal_sym_text(file->i64) : ""));
    parts.add(tal_i64(line ? line->i64 : -1));
    parts.add(or_empty(q_slot(f, Q_LAM_SOURCE), TAL_CHARV));
    return parts.done_as_list();
}

ref projection_parts(tal_t* f) {
    // For a builtin other than the list function, holes at the end are dropped like empty slots:
    // 1, hole, hole leaves just 1, while 1, hole, 2 keeps its hole.
    bool word = q_is_builtin(q_slot(f, Q_PROJ_FN)) && q_slot(f, Q_PROJ_FN) != q_registry_list_value();
    int64_t n = f->len;
    while (n > Q_PROJ_ARGS && (!q_slot(f, int(n - 1)) || (word && q_is_hole(q_slot(f, int(n - 1)))))) --n;
    ref parts = tal_list_of(share(q_slot(f, Q_PROJ_FN)));
    for (int64_t i = Q_PROJ_ARGS; i < n; ++i) {
        tal_t* arg = q_slot(f, int(i));
        parts = tal_list_append(std::move(parts), arg ? arg : &__tal_null);
    }
    return parts;
}

ref function_parts(tal_t* f) {
    switch (q_carrier(f)) {
    case Q_LAMBDA: return lambda_parts(f);
    case Q_PROJECTION: return projection_parts(f);
    case Q_DERIVED: return share(q_slot(f, Q_DERIV_FN));
    case Q_COMPOSITION: return tal_list_of(share(q_slot(f, 0)), q_slot(f, 1) ? share(q_slot(f, 1)) : tal_null());
    case Q_ITERATOR: return tal_i64(q_fn_iter(f));
    case Q_NATIVE: return tal_list_of(share(q_slot(f, 2)), share(q_slot(f, 3)), share(q_slot(f, 1)));
    case Q_VIEW: {
        // Cached value, tree, names read, text.
        ref parts = tal_list_new(4);
        // The cached value sits in the last slot but is shown first. It is taken as it is, without
        // computing the view, and is null before the first read.
        for (int i : {3, 0, 1, 2}) parts = tal_list_append(std::move(parts), q_slot(f, i) ? q_slot(f, i) : &__tal_null);
        return parts;
    }
    default: return q_err(Q_ERR_NYI);
    }
}

// (f;x;y): f is looked up when it is a name, and run when it is text.
ref list_value(tal_t* list) {
    int64_t n = list->len;
    if (n == 0) return share(list);
    // The head counts too, so at most 60 arguments can follow it.
    if (n > 61) return q_err(Q_ERR_RANK);
    tal_t* head = tal_items(list)[0];
    if (!head) return q_err(Q_ERR_TYPE);
    bool stands_for = head->type == -TAL_SYM || head->type == -TAL_CHARV || head->type == TAL_CHARV;
    ref f = stands_for ? q_eval_value(head) : share(head);
    // A list of one item answers its resolved head without applying it; (`f;1;2) looks up f and
    // applies it to two arguments.
    return f.failed() || n == 1 ? std::move(f) : q_apply(f, tal_items(list) + 1, n - 1);
}

ref name_value(int64_t name) {
    std::string_view text = tal_sym_text(name);
    if (!text.empty() && text[0] == ':') return q_outside.get(name);
    q_hidden_locals none;
    int64_t scope = q_env_scope(-1);
    ref value = q_name_value(name);
    // Without this the caller would go on in whatever scope the lookup left behind.
    q_env_scope(scope);
    return value;
}

} // namespace

ref q_eval_value(tal_t* x) {
    if (!x) return q_err(Q_ERR_TYPE);
    if (tal_is_null(x)) return tal_i64(0);
    if (q_enum_is(x)) return q_enum_decay(x);
    std::string_view text;
    if (q_text_of(x, &text)) return q_ctx_eval_src(text);
    switch (x->type) {
    case TAL_STR: {
        // The first text is run and the others are passed as arguments, still as text.
        const ref list = texts_as_list(x);
        return list.failed() ? list.share() : list_value(list);
    }
    case TAL_SYM: {
        // With two names or more, the first is looked up and the others are its arguments, as
        // symbols.
        if (x->len < 2) return q_err(Q_ERR_NYI);
        ref names = q_list_uncollapse(x);
        return names.failed() ? std::move(names) : list_value(names);
    }
    case TAL_LIST: return list_value(x);
    case TAL_DICT: return share(tal_dict_vals(x));
    case -TAL_SYM: return name_value(x->i64);
    case TAL_QFN: return function_parts(x);
    case TAL_UNARY:
    case TAL_BINARY:
    case TAL_VARY: {
        int valence = 0, number = q_registry_wire_op_of(x, &valence);
        return number < 0 ? q_err(Q_ERR_NYI) : tal_i64(number);
    }
    default: return q_err(Q_ERR_NYI);
    }
}
