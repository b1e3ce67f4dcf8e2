// Assignment: `x:v`, `x::v`, `x+:v`, `x[i]:v` and `x[i]+:v`, on locals and globals. The value that
// changes is taken out of its variable first, so that what nobody else holds changes in place; when
// that fails it is put back.
#include <algorithm>
#include <utility>

#include "qlang/run/q_call.h"
#include "qlang/run/q_code.h"
#include "qlang/run/q_index.h"
#include "qlang/values/q_enum.h"
#include "qlang/values/q_list.h"

namespace {

// A name that the language has taken is refused before anything is evaluated.
bool locked(int64_t name) {
    if (q_registry_is_syntax_word(name) && q_env_scope_ctx() != 0) return false;
    return q_registry_is_reserved(name) || q_registry_locked(name);
}

// Text that runs inside a call writes the call's own locals, but makes no new ones.
tal_t** visible_local(int64_t name) {
    q_frame* top = q_frame_top();
    if (!top || !top->opaque()) return nullptr;
    const int64_t* end = top->names + top->count;
    const int64_t* at = std::find(top->names, end, name);
    return at == end ? nullptr : top->values + (at - top->names);
}

// Where a name is written: a local's place, or the global.
class variable {
public:
    variable(const q_node& self, tal_t** locals)
        : name(self.name), cell(self.cell), slot(self.slot >= 0 ? locals + self.slot : nullptr),
          free(self.flags & Q_NODE_FREE) {
        if (!slot && !locals) slot = visible_local(name);
    }

    bool refused() const { return !free && refused_name(); }
    bool refused_name() const { return slot ? q_registry_is_reserved(name) : locked(name); }

    // Where the value lies, when that is known without a search.
    tal_t** place() const { return slot ? slot : cell.epoch == q_env_epoch ? cell.slot : nullptr; }
    bool is_global() const { return !slot; }

    ref read() const {
        tal_t** at = place();
        return at && q_carrier(*at) != Q_VIEW ? share(*at) : q_name_value(name);
    }

    // Gives up the variable's own reference, where that is possible. Other code may know places inside
    // a dictionary, so a global one is taken out by the tree that holds it.
    void let_go(const ref& value) {
        if (!slot && q_enum_leads_to(value, name)) return;
        tal_t** at = place();
        if (at && (slot || value->type != TAL_DICT) && *at == value) {
            owner(*at) = tal_null();
            taken = true;
        } else {
            taken = q_env_take(name, value);
        }
    }
    void restore(ref value) {
        if (!std::exchange(taken, false)) return;
        if (slot) owner(*slot) = std::move(value);
        else q_env_bind(name, value);
    }

    // An error when the variable refuses the value; null otherwise.
    ref write(tal_t* value) {
        if (slot) {
            owner(*slot) = share(value);
            return {};
        }
        int status = q_env_cell_set(&cell, name, value);
        if (status == Q_ENV_OK) return {};
        if (taken) q_env_bind(name, value);
        return q_env_err(status);
    }

    // The same after a change at an index, which those who watch a global may ask for.
    ref write_at(tal_t* value, tal_t* const* path, int64_t n) {
        q_storing = {path, n};
        ref problem = write(value);
        q_storing = {};
        return problem;
    }
    ref tell(tal_t* const* path, int64_t n) { // the value was changed where it lies
        ref value = share(*place());
        return write_at(value, path, n);
    }

private:
    int64_t name;
    q_env_cell& cell;
    tal_t** slot;
    bool free;
    bool taken = false;
};

val nothing_or(const q_node& self, ref value) { return self.flags & Q_NODE_UNUSED ? val() : val(std::move(value)); }

// Whether a plain number can be written into a vector of its type where that lies.
inline bool takes_number(const tal_t* v, const val& x) {
    return x.is(v->type == TAL_I64 ? val::i64 : val::f64) && (v->type == TAL_I64 || v->type == TAL_F64) && v->rc == 1 &&
           !(v->attrs & ~TAL_ATTR_HAS_NULLS) && tal_mmod(v) == TAL_MMOD_HEAP;
}
inline void write_number(tal_t* v, int64_t i, const val& x) {
    reinterpret_cast<int64_t*>(v + 1)[i] = x.bits();
    if (x.is(val::i64) ? x.as_i64() == type_row<TAL_I64>::null() : x.as_f64() != x.as_f64())
        v->attrs |= TAL_ATTR_HAS_NULLS;
}

// Stores one plain number into a vector that only this variable holds, in place and without an atom.
// Answers the new item; nothing when it has to be done properly.
inline val store_number(const q_node& self, tal_t* v, const val& i, const val& right) {
    bool whole = v->type == TAL_I64;
    val::kind kind = whole ? val::i64 : val::f64;
    if (!i.is(val::i64) || uint64_t(i.as_i64()) >= uint64_t(v->len) || !takes_number(v, right)) return {};
    int64_t item = reinterpret_cast<int64_t*>(v + 1)[i.as_i64()];
    val next = whole ? val::of(right.as_i64()) : val::of(right.as_f64());
    if (self.quick) {
        val old = whole ? val::of(item) : val::of(std::bit_cast<double>(item));
        next = val();
        if (!self.quick(old, right, next) || !next.is(kind)) return {};
    } else if (self.value) {
        return {};
    }
    write_number(v, i.as_i64(), next);
    return next;
}

// The same under a key that a dictionary has.
val store_under(const q_node& self, tal_t* d, tal_t* key, const val& right) {
    if (d->type != TAL_DICT || d->rc != 1 || d->attrs & ~TAL_ATTR_NOREF) return {};
    if (key->type >= 0 || tal_dict_keys(d)->type != -key->type || !takes_number(tal_dict_vals(d), right)) return {};
    ref at = q_dict_positions(d, key);
    return at->type == -TAL_I64 ? store_number(self, tal_dict_vals(d), val::of(at->i64), right) : val();
}

// The same behind the last item.
inline bool append_number(tal_t* v, const val& right) {
    if (!takes_number(v, right) || v->len >= tal_vec_capacity(v)) return false;
    write_number(v, v->len++, right);
    return true;
}

// Answers what was stored; with a verb, the new items.
val store_at(const q_node& self, variable& target, ref right, tal_t* const* path, int64_t n) {
    if (right.failed()) return val(std::move(right));
    ref value = target.read();
    if (value.failed()) return val(std::move(value));
    bool has_items = q_is_list(value) || value->type == TAL_TABLE || value->type == TAL_DICT; // an atom is its own item
    target.let_go(value);
    ref changed = q_index_amend(std::move(value), path, n, self.value, right);
    if (changed.failed()) {
        target.restore(std::move(value));
        return val(std::move(changed));
    }
    if (ref problem = target.write_at(changed, path, n)) return val(std::move(problem));
    if (self.flags & Q_NODE_UNUSED) return {};
    if (!self.value) return val(std::move(right));
    return val(has_items ? q_index_at(changed, path, n) : std::move(changed));
}

} // namespace

q_out q_set_slot(tal_t*& slot, val v) {
    // A counter keeps its atom.
    if (v.is(val::i64) && slot->type == -TAL_I64 && slot->rc == 1 && !slot->attrs) {
        slot->i64 = v.as_i64();
        return v;
    }
    ref value = std::move(v).box();
    if (value.failed()) return val(std::move(value));
    owner(slot) = std::move(value);
    return val::from(slot);
}

namespace run {

q_out set_local(const q_node& self, tal_t** locals) {
    val v = q_run(*self.kids[0], locals);
    return v.failed() ? std::move(v) : val(q_set_slot(locals[self.slot], std::move(v)));
}

q_out set_name(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return val(q_err(Q_ERR_ASSIGN));
    ref value = q_run(*self.kids[0], locals).box();
    if (value.failed()) return val(std::move(value));
    if (ref problem = target.write(value)) return val(std::move(problem));
    return nothing_or(self, std::move(value));
}

// `x,:y`
q_out extend(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return val(q_err(Q_ERR_ASSIGN));
    val right = q_run(*self.kids[0], locals);
    if (right.failed()) return right;
    if (tal_t** at = target.place(); at && append_number(*at, right)) {
        ref value = share(*at), problem = target.is_global() ? target.write(value) : ref();
        return problem ? val(std::move(problem)) : nothing_or(self, std::move(value));
    }
    ref more = std::move(right).box(), value = target.read();
    if (value.failed()) {
        if (!q_err_is(value, Q_ERR_NAME)) return val(std::move(value));
        value = tal_list_new(0);
    }
    if (value->type == TAL_ENUM) more = q_enum_coerce(value, more);
    else if (q_enum_is(more)) more = q_enum_decay(more);
    if (more.failed()) return val(std::move(more));
    target.let_go(value);
    ref joined = q_join_amend(std::move(value), more);
    if (joined.failed()) {
        target.restore(std::move(value));
        return val(std::move(joined));
    }
    if (ref problem = target.write(joined)) return val(std::move(problem));
    return nothing_or(self, std::move(joined));
}

// `x+:y` with any other verb
q_out change(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return val(q_err(Q_ERR_ASSIGN));
    val y = q_run(*self.kids[0], locals), next;
    if (y.failed()) return y;
    tal_t** at = target.place();
    if (!at || !self.quick || !self.quick(val::from(*at), y, next)) return change_by(self, locals, std::move(y));
    next = q_set_slot(*at, std::move(next));
    if (next.failed() || !target.is_global()) return next;
    ref value = share(*at), problem = target.write(value);
    return problem ? val(std::move(problem)) : std::move(next);
}

q_out change_by(const q_node& self, tal_t** locals, val y) {
    variable target(self, locals);
    ref value = target.read();
    if (value.failed()) {
        if (!q_err_is(value, Q_ERR_NAME)) return val(std::move(value));
        // A name that is not bound yet starts from what the verb leaves as it is.
        ref identity = q_ops_identity(self.row, Q_IDENTITY_ANY);
        if (!identity) return val(std::move(value));
        value = std::move(identity);
    }
    ref right = std::move(y).box(), changed;
    if (self.quick && tal_is_vector(value)) {
        target.let_go(value);
        changed = q_quick_in_place(self.row, value, right);
        if (!changed) target.restore(share(value));
    }
    if (!changed) {
        tal_t* args[] = {value, right};
        changed = q_apply_row(self.value, self.row, args, 2);
    }
    if (changed.failed()) return val(std::move(changed));
    if (ref problem = target.write(changed)) return val(std::move(problem));
    return nothing_or(self, std::move(changed));
}

q_out store(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return val(q_err(Q_ERR_ASSIGN));
    val right = q_run(*self.kids[0], locals);
    if (right.failed()) return right;
    int levels = self.count - 1;

    if (levels == 1 && self.kids[1]->kind != Q_RUN_HOLE) {
        val i = q_run(*self.kids[1], locals);
        if (i.failed()) return i;
        tal_t** at = target.place();
        val next = at ? store_number(self, *at, i, right) : val();
        if (!next.is(val::none) && !target.is_global()) return next;
        ref index = std::move(i).box();
        tal_t* path[] = {index};
        if (at && next.is(val::none)) next = store_under(self, *at, index, right);
        if (next.is(val::none)) return store_at(self, target, std::move(right).box(), path, 1);
        if (ref problem = target.is_global() ? target.tell(path, 1) : ref()) return val(std::move(problem));
        return next;
    }

    q_args path(levels);
    if (!path) return val(q_err(Q_ERR_STACK));
    for (int i = levels - 1; i >= 0; --i) {
        const q_node& kid = *self.kids[i + 1];
        ref index = kid.kind == Q_RUN_HOLE ? ref() : q_run(kid, locals).box();
        if (index.failed()) return val(std::move(index));
        path.push(std::move(index));
    }
    return store_at(self, target, std::move(right).box(), path.data(), levels);
}

} // namespace run
