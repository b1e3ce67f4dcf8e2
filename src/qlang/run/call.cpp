// Nodes that apply a function: the usual kinds of call each have their own, without a test too many.
#include "qlang/run/call.h"

#include <algorithm>

#include "qlang/behaviour/entry.h"
#include "qlang/run/debugger.h"
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/run/queries.h"
#include "qlang/run/short_lists.h"
#include "qlang/values/items.h"

namespace run {

static val error(const q_node& self, q_err_kind kind) { return q_works(self), val(q_err(kind)); }

// An item of a list at a plain position, or under a symbol that a dictionary has, without an atom for either.
static bool quick_item(tal_t* v, int64_t i, val& out) {
    // As unsigned numbers, negative indices are larger than any length, so one comparison refuses
    // both ends.
    if (uint64_t(i) >= uint64_t(v->len)) return false;
    switch (v->type) {
    case TAL_I64: return out = val::of(tal_data<int64_t>(v)[i]), true;
    case TAL_F64: return out = val::of(tal_data<double>(v)[i]), true;
    case TAL_B8: return out = val::of(bool(tal_data<uint8_t>(v)[i])), true;
    case TAL_SYM: return out = val::of_sym(tal_sym_at(v, i)), true;
    case TAL_CHARV: return out = val::of_char(tal_data<char>(v)[i]), true;
    case TAL_LIST: return out = val::from(tal_items(v)[i]), true;
    default: return out = val(q_item(v, i)), true;
    }
}
// A namespace that another has may be kept, as any entry may.
static bool quick_entry(const tal_t* x, const item_place& place, val& out) {
    if (!is_collection(place.list) || !quick_item(place.list, place.at, out)) return false;
    if (x->type == TAL_DICT && out.is_boxed() && out.get()->type == TAL_DICT) q_env_keeps(out.get());
    return true;
}
static bool quick_item(tal_t* v, q_out index, val& out) {
    if (v->type == TAL_TABLE) {
        tal_t* column = tal_table_get_col(v, q_name_of(index));
        return column && (out = val(share(column)), true);
    }
    if (!is_collection(v) && v->type != TAL_DICT) return false;
    // A place of -1 in a dictionary means that it lacks the key, and q_missing_of then gives the
    // answer, if it has one. Other places go through quick_entry, which tests that they are inside
    // the list.
    const item_place place = q_place(v, index);
    if (v->type == TAL_DICT && place.at == -1) {
        const q_out none = q_missing_of(v);
        return none.word && (out = val(none), true);
    }
    return quick_entry(v, place, out); // not of an atom: a provider's table
}
static bool quick_cell(tal_t* x, q_out i, q_out j, val& out) {
    if (!is_collection(x) && x->type != TAL_DICT && x->type != TAL_TABLE) return false;
    const item_place place = q_place(x, i, j);
    return quick_entry(x, place, out);
}

namespace {

// The function that a call's head gives, and the variable's own reference to it: what it calls may
// assign the variable.
ref head_of(const q_node& self, tal_t** locals, const q_op_row** row) {
    const q_node& head = *self.kids[0];
    *row = self.row;
    // A function that the node holds already comes with the node's own row and needs no
    // evaluation.
    if (self.value) return share(self.value);
    ref f = head.kind == Q_RUN_LOCAL ? share(locals[head.slot]) : q_run(head, locals).box();
    // The count includes the head, so 2 means one argument. Calls with more than two arguments
    // also ask for the row of two.
    if (!*row && q_is_builtin(f)) *row = q_registry_row_of(f, self.count == 2 ? 1 : 2);
    return f;
}

// The common end of a call. A head that failed is reported here, after the arguments have run. An
// empty last argument under Q_NODE_NO_RIGHT is dropped, so the function gets n - 1 of them; a last
// argument that is there under Q_NODE_OPEN makes a train.
[[gnu::noinline]] val finish(const q_node& self, const ref& f, const q_op_row* row, tal_t** args, int64_t n) {
    if (f.failed()) return val(f.share());
    q_works(self);
    if ((self.flags & Q_NODE_NO_RIGHT) && !args[n - 1]) return val(q_apply_row(f, row, args, n - 1));
    if ((self.flags & Q_NODE_OPEN) && args[n - 1]) return val(q_apply_train(f, row, args, n));
    return q_unboxed(q_apply_last(f, row, args, n));
}

} // namespace

// The general way to call, for heads and counts that have no node function of their own. Arguments
// run from the last to the first and the head runs after them, so a failing argument ends the call
// before the head is looked at. A hole leaves an empty place, except as the single argument, where
// q_hole_obj stands for it.
q_out apply(const q_node& self, tal_t** locals) {
    int n = self.count - 1;
    call_args args(n);
    if (!args) return error(self, Q_ERR_STACK);
    for (int i = n; i > 0; --i) {
        const q_node& kid = *self.kids[i];
        if (kid.kind == Q_RUN_HOLE) {
            args.push(n == 1 ? share(&q_hole_obj) : ref());
            continue;
        }
        val v = q_run(kid, locals);
        if (v.failed()) return v;
        args.push(std::move(v).box());
    }
    const q_op_row* row;
    ref f = head_of(self, locals, &row);
    return finish(self, f, row, args.data(), n);
}

// What a call's head names, borrowed: a variable, or the lambda that runs.
using head_fn = tal_t* (*)(const q_node& head, tal_t** locals);
static tal_t* in_local(const q_node& head, tal_t** locals) { return locals[head.slot]; }
static tal_t* in_global(const q_node& head, tal_t**) { return q_env_cell_get(&head.cell, head.name); }
static tal_t* looked_into(const q_node& head, tal_t**) { return q_env_cell_look(&head.cell, head.name); }
static tal_t* written(const q_node& head, tal_t**) { return head.value; } // `{x+y}[1;2]`, `"abc"i`
// The running lambda is in the topmost frame, which is at depth - 1.
static tal_t* itself(const q_node&, tal_t**) { return q_frame_slots[q_frames.depth - 1].lambda; }

static q_out call_built_in(const q_node& self, tal_t* f, q_out* given, int n) {
    q_works(self);
    q_out answer;
    // When this gives no answer, the arguments still belong to this function and are boxed below.
    // There items holds the references, while args are the bare pointers to the same values.
    if (n <= 2 && q_call_function(f, given, n, &answer)) return answer;
    ref items[q_bare_arguments::most];
    tal_t* args[q_bare_arguments::most];
    for (int i = n - 1; i >= 0; --i) args[i] = items[i] = val(given[i]).box();
    // The node's row belongs to the node's own value. A variable may hold another built-in when
    // the call runs, and then the row has to be looked up.
    const q_op_row* row = self.value == f ? self.row : q_registry_row_of(f, n == 1 ? 1 : 2);
    return q_unboxed(q_apply_last(f, row, args, n));
}

// Takes over the given values, so each way out must use them or let them go. Built-ins come first,
// then an item that can be read at once, then whatever q_call_function answers; the rest is boxed
// and ends in finish like any general call.
[[gnu::noinline]] q_out call_other(const q_node& self, tal_t* f, q_out* given, int n) {
    if (q_is_builtin(f)) return call_built_in(self, f, given, n);
    val item;
    if (n == 1 ? quick_item(f, given[0], item) || q_short_at({uintptr_t(f), 0}, given[0], item)
               : n == 2 && quick_cell(f, given[0], given[1], item)) {
        // An item was read without using up the indices, so each one is wrapped in a val here,
        // which lets it go.
        for (int i = 0; i < n; ++i) val index(given[i]);
        return item;
    }
    if (f->type == TAL_DICT) q_env_keeps(f);
    // The call may assign the variable that f was borrowed from, so a reference of its own keeps
    // the function while it runs.
    const ref named = share(f);
    q_works(self);
    q_out answer;
    if (q_call_function(f, given, n, &answer)) return answer;
    call_args args(n);
    if (!args) {
        for (int i = 0; i < n; ++i) val unused(given[i]);
        return error(self, Q_ERR_STACK);
    }
    for (int i = n; i > 0; --i) args.push(val(given[i - 1]).box());
    return finish(self, named, nullptr, args.data(), n);
}

// The arguments from the last to the first, as they come. False when one failed, which is the first then.
template <int N>
[[gnu::always_inline]] static inline bool run_arguments(const q_node* const* kids, tal_t** locals, q_out* given) {
    // Tracks which arguments exist already, from first up to N. When the one at i fails, first is
    // still i + 1: the later ones stay with so_far, and the error alone moves to given[0] for the
    // caller.
    arguments_so_far<N> so_far{given};
#pragma GCC unroll 8
    for (int i = N - 1; i >= 0; --i) {
        const q_out x = q_run(*kids[i], locals);
        given[i].word = x.word, given[i].payload = x.payload;
        if (q_is_error(x)) return given[0] = given[i], false;
        so_far.first = i;
    }
    // From here on the caller owns all arguments, so there must be nothing left for so_far to
    // clean up.
    so_far.first = N;
    return true;
}

// Calls of a lambda of so many arguments: what most programs spend their time on, so everything else is
// kept out of the way.
template <head_fn Head, int N>
static q_out call_few(const q_node& self, tal_t** locals) {
    q_bare_arguments given;
    if (!run_arguments<N>(self.kids + 1, locals, given.all)) return given.all[0];
    // The head is read only after the arguments, as one of them may assign the name that is
    // called.
    tal_t* f = Head(*self.kids[0], locals);
    const q_code* code = q_code_taking(f, N);
    if (__builtin_expect(!code, 0)) {
        // Without a value, or with a view, the borrowed pointer is no use. The head's own node is
        // run then, and what it answers is called.
        if (f && q_carrier(f) != Q_VIEW) return call_other(self, f, given.all, N);
        const ref named = q_run(*self.kids[0], locals).box();
        return call_other(self, named, given.all, N);
    }
    q_works(self);
    return q_enter<N>(f, *code, given);
}

// `x i` on a local. An index that is there already is only looked at.
[[gnu::noinline]] static q_out index_local(const q_node& self, tal_t** locals) {
    // A reference to the slot, not a copy of the pointer: running the index may assign the local,
    // and the later reads must see what it holds then.
    tal_t*& x = locals[self.kids[0]->slot];
    const q_node& index = *self.kids[1];
    val item;
    // Kinds from Q_RUN_CONST on are constants and locals, which can be read without running the
    // node.
    if (index.kind >= Q_RUN_CONST) {
        tal_t* i = index.kind == Q_RUN_LOCAL ? locals[index.slot] : index.value;
        if (quick_item(x, i->type == -TAL_I64 ? q_out{val::i64, i->i64} : q_out{uintptr_t(i), 0}, item)) return item;
    }
    val i = q_run(index, locals);
    if (i.failed()) return i;
    if (quick_item(x, i.look(), item)) return item;
    q_out given = std::move(i);
    return call_other(self, x, &given, 1);
}

// Functions, and numbers at a place that is there already, leave nothing to clean up.
static q_out call_local1(const q_node& self, tal_t** locals) {
    const tal_t* x = locals[self.kids[0]->slot];
    // Types below zero are atoms, and those above TAL_DICT are not lists, tables or dictionaries
    // either, so both are treated as a call.
    if (x->type < 0 || x->type > TAL_DICT) return call_few<in_local, 1>(self, locals);
    const q_node& index = *self.kids[1];
    // The read at the end takes items from right behind the header, which is why slices go the
    // longer way, as do other types than longs and floats.
    if (index.kind < Q_RUN_CONST || (x->type != TAL_I64 && x->type != TAL_F64) || tal_is_slice(x))
        return index_local(self, locals);
    const tal_t* i = index.kind == Q_RUN_LOCAL ? locals[index.slot] : index.value;
    if (i->type != -TAL_I64 || uint64_t(i->i64) >= uint64_t(x->len)) return index_local(self, locals);
    // Floats are read as 64-bit integers too, as a payload holds the bits of a float unchanged.
    return {x->type == TAL_I64 ? val::i64 : val::f64, reinterpret_cast<const int64_t*>(x + 1)[i->i64]};
}

// `x[i;j]` on a local
static q_out call_local2(const q_node& self, tal_t** locals) {
    tal_t*& x = locals[self.kids[0]->slot];
    if (x->type != TAL_LIST && x->type != TAL_TABLE && x->type != TAL_DICT) return call_few<in_local, 2>(self, locals);
    // The last index runs first, as arguments do elsewhere. Both stay owned here while quick_cell
    // looks at them, and are handed on only when it gives no answer.
    val j = q_run(*self.kids[2], locals);
    if (j.failed()) return j;
    val i = q_run(*self.kids[1], locals), item;
    if (i.failed()) return i;
    if (quick_cell(x, i.look(), j.look(), item)) return item;
    q_out given[] = {std::move(i), std::move(j)};
    return call_other(self, x, given, 2);
}

// What a call with one index names; null for calls of anything but a variable.
static tal_t* indexed_variable(const q_node& n, tal_t** locals) {
    // Which kind of variable it is can be told from the function that the node runs, so the
    // choices in call_of and the tests here have to agree.
    if (n.run == call_local1) return in_local(*n.kids[0], locals);
    return n.run == call_few<looked_into, 1> ? looked_into(*n.kids[0], locals) : nullptr;
}
// `kt[k]`n` needs no record.
static q_out field_of_row(const q_node& self, tal_t** locals) {
    const q_node& row = *self.kids[0];
    // The order is that of the two calls it stands for: the outer index, then the inner index,
    // then the variable.
    val name = q_run(*self.kids[1], locals);
    if (name.failed()) return name;
    val i = q_run(*row.kids[1], locals), item;
    if (i.failed()) return i;
    tal_t* x = indexed_variable(row, locals);
    // Both indices at once reach the field directly. Failing that, the entry under the inner index
    // is taken and the field is applied to it, and only then is the record made by call_other.
    if (x && quick_cell(x, i.look(), name.look(), item)) return item;
    q_out field = std::move(name);
    if (x && quick_item(x, i.look(), item)) { // `.on[`open]event`
        const ref handler = std::move(item).box();
        return call_other(self, handler, &field, 1);
    }
    q_out key = std::move(i);
    if (x) q_env_keeps(x);
    const ref indexed = x && q_carrier(x) != Q_VIEW ? share(x) : q_run(*row.kids[0], locals).box();
    const ref record = val(call_other(row, indexed, &key, 1)).box();
    return call_other(self, record, &field, 1);
}

// `t[`c]i` and `d[`f][x;y]`: what an expression answers is indexed, or called.
template <int N>
static q_out call_computed(const q_node& self, tal_t** locals) {
    if constexpr (N == 1) {
        const tal_t* x = indexed_variable(*self.kids[0], locals);
        // The test is made on every run, as the variable may hold something else by then;
        // functions and vectors take the general way below.
        if (x && (x->type == TAL_TABLE || x->type == TAL_DICT)) return field_of_row(self, locals);
    }
    q_bare_arguments given;
    if (!run_arguments<N>(self.kids + 1, locals, given.all)) return given.all[0];
    arguments_so_far<N> made{given.all, 0}; // memory may end
    const ref f = q_run(*self.kids[0], locals).box();
    made.first = N;
    const q_code* code = q_code_taking(f, N);
    if (!code) return call_other(self, f, given.all, N);
    q_works(self);
    return q_enter_few(f, *code, given);
}

template <head_fn Head>
static q_run_fn call_by_count(int n) {
    constexpr q_run_fn by_count[] = {call_few<Head, 1>, call_few<Head, 2>, call_few<Head, 3>, call_few<Head, 4>,
                                     call_few<Head, 5>, call_few<Head, 6>, call_few<Head, 7>, call_few<Head, 8>};
    // The count starts at 1, hence n - 1. Calls with more arguments than q_bare_arguments can hold
    // use apply.
    return n <= q_bare_arguments::most ? by_count[n - 1] : apply;
}
// Chooses the function that a call node runs, by what its head is. One argument on a global takes
// looked_into instead of in_global, which is also what indexed_variable recognises. Heads that are
// built-in words or have a registry row fall through to apply, unless they are expressions that
// answer a value.
q_run_fn call_of(const q_node& head, int n) {
    if (head.kind == Q_RUN_LOCAL) return n == 1 ? call_local1 : n == 2 ? call_local2 : call_by_count<in_local>(n);
    if (head.run == global) return n == 1 ? call_few<looked_into, 1> : call_by_count<in_global>(n);
    if (head.run == run::self) return call_by_count<itself>(n);
    const bool is_word = head.row || q_is_builtin(head.value) || q_registry_row_of(head.value, n == 1 ? 1 : 2);
    if (head.kind == Q_RUN_CONST && !is_word) return call_by_count<written>(n);
    const bool answers_value = !head.row || calls_word(head) || q_quick_of(head); // `(a!b)x`
    if (head.kind != Q_RUN_OTHER || !answers_value) return apply;
    return n == 1 ? call_computed<1> : n == 2 ? call_computed<2> : n == 3 ? call_computed<3> : apply;
}

} // namespace run
