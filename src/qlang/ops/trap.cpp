// The verbs `@` and `.`: apply, trap and amend, on values and on variables named by a symbol.
#include "qlang/ops/trap.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/io/files/growth.h"
#include "qlang/io/files/set_get.h"
#include "qlang/io/net/handles.h"
#include "qlang/run/amend.h"
#include "qlang/run/call.h"
#include "qlang/run/protected_call.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// The row is looked up by the form with two arguments, so a verb is known by the native behind it;
// a lambda that does the same work gives a null row and counts as false.
bool is_verb(const tal_t* f, tal_binary_fn verb) {
    const q_op_row* row = q_is_builtin(f) ? q_registry_row_of(f, 2) : nullptr;
    return row && row->calls(verb);
}

// Functions, atoms and connections are called, lists, dictionaries and tables amended; another symbol names a variable
// or a file.
bool is_trap(const tal_t* x) {
    // With three arguments this settles what the third one is: a handler for errors if true, a
    // function of one argument that amends if false.
    if (x->type == -TAL_SYM) return q_names_connection(x);
    return x->type < 0 || x->type >= TAL_LAMBDA;
}

ref amend_variable(int64_t name, tal_t** args, int64_t n, bool dot) {
    std::string_view text = tal_sym_text(name);
    tal_t *i = args[1], *f = args[2], *y = n == 4 ? args[3] : nullptr;
    // `entire` is the form `.[name;();f;y]`, where no part is picked out; with `:` as f the old
    // value plays no role, which the branches below rely on.
    const bool entire = dot && y && q_type_is_empty_list(i), replaced = entire && is_verb(f, q_index_assign);
    if (!text.empty() && text[0] == ':') {
        if (entire && is_verb(f, q_join)) return q_wirefile_append(args[0], y);
        if (replaced) return q_io_set(args[0], y);
        return q_io_change_by(args[0], [&](tal_t* stored) { return q_amended(share(stored), i, f, y, dot); });
    }
    ref value = share(q_env_handle_get(name));
    if (!value) value = q_env_ns_view(name).value_or(ref());
    // A view is worked out before it is amended, but not when it is about to be replaced, as its
    // old value would go unused.
    if (q_carrier(value) == Q_VIEW && !replaced) {
        value = q_view_value(std::move(value));
        if (value.failed()) return value;
    }
    if (!entire && value && q_type_is_mounted(value)) return q_err(Q_ERR_SPLAY);
    if (!value) {
        // Only `.[name;();:;y]` may create a variable; an amend of a name without a value is a
        // domain error.
        if (!replaced) return q_err(Q_ERR_DOMAIN);
        if (failure problem = q_env_handle_set(name, y)) return problem;
        return tal_sym(name);
    }
    bool taken = !q_enum_leads_to(value, name) && q_env_handle_take(name, value);
    ref changed = q_catch_full([&] { return q_amended(std::move(value), i, f, y, dot); });
    if (changed.failed()) {
        if (taken) q_env_handle_bind(name, value);
        return changed;
    }
    if (failure problem = q_env_handle_set(name, changed)) return problem;
    // The answer is the name, not the new value: `` @[`a;0;+;1] `` gives `` `a ``.
    return tal_sym(name);
}

ref amend_value(tal_t** args, int64_t n, bool dot) {
    // Four arguments bring a connection here; with three, is_trap has already sent it to the
    // protected call.
    if (q_names_connection(args[0])) return q_err(Q_ERR_TYPE);
    if (args[0]->type == -TAL_SYM) return amend_variable(args[0]->i64, args, n, dot);
    ref x = q_provided_table(args[0]);
    return x.failed() ? std::move(x) : q_amended(std::move(x), args[1], args[2], n == 4 ? args[3] : nullptr, dot);
}

bool complete(tal_t** args, int64_t n) {
    // A null pointer is an argument left out.
    for (int64_t i = 0; i < n; ++i) {
        if (!args[i]) return false;
    }
    return true;
}

} // namespace

ref q_eval_at(tal_t** args, int64_t n) {
    if (n < 2 || n > 4) return q_err(Q_ERR_RANK);
    if (!complete(args, n)) return q_err(Q_ERR_TYPE);
    if (n == 2) return q_apply(args[0], args + 1, 1);
    // Thus `@[1 2 3;0;neg]` amends and gives -1 2 3, while a function in first place is called
    // with args[2] standing by.
    if (n == 4 || !is_trap(args[0])) return amend_value(args, n, false);
    return q_protect(args[2], [&] { return val(q_apply(args[0], args + 1, 1)); }).box();
}

ref q_eval_dot(tal_t** args, int64_t n) {
    if (n < 2 || n > 4) return q_err(Q_ERR_RANK);
    if (!complete(args, n)) return q_err(Q_ERR_TYPE);
    if (n == 2) return q_apply_list(args[0], args[1]);
    if (n == 4 || !is_trap(args[0])) return amend_value(args, n, true);
    // The application happens inside the lambda, so that q_protect surrounds it; args[1] holds the
    // list of arguments here, not a single one.
    return q_protect(args[2], [&] { return val(q_apply_list(args[0], args[1])); }).box();
}
