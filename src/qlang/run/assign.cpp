// Assignment: `x:v`, `x::v`, `x+:v`, `x[i]:v` and `x[i]+:v`, on locals and globals. The value that
// changes is taken out of its variable first, so that what nobody else holds changes in place; when
// that fails it is put back.
#include <utility>

#include "ops/rows/write.h"
#include "qlang/behaviour/entry.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/run/amend.h"
#include "qlang/run/call.h"
#include "qlang/run/caller.h"
#include "qlang/run/debugger.h"
#include "qlang/run/in_place.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/run/short_vectors.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/damage.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace {

// A name that the language has taken is refused before anything is evaluated.
bool locked(int64_t name) {
    // This test comes first, so a syntax word passes whenever q_env_scope_ctx() is not 0, even if
    // the registry also calls it reserved or locked.
    if (q_registry_is_syntax_word(name) && q_env_scope_ctx() != 0) return false;
    return q_registry_is_reserved(name) || q_registry_locked(name);
}

// Where a name is written: a local's place, or the global.
class variable {
public:
    // The node's own slot number is taken first; a negative one leaves slot null for now. cell is
    // a reference into the node, so a place that was looked up once can serve the next run of the
    // same node.
    variable(const q_node& self, tal_t** locals)
        : node(self), name(self.name), cell(self.cell), slot(self.slot >= 0 ? locals + self.slot : nullptr),
          free(self.flags & Q_NODE_FREE) {
        // Without an array of locals the name may still belong to a local that the environment
        // knows by name. If slot stays null after this, the variable counts as global everywhere
        // below.
        if (!slot && !locals && !(self.flags & Q_NODE_GLOBAL)) slot = q_env_local_slot(name);
    }

    // Callers ask this before they run the right side, so a refused assignment has no side
    // effects. A node marked free skips the test.
    bool refused() const { return !free && refused_name(); }
    val refusal() const { return q_works(node), val(q_name_refused(name)); }
    // For a local only reserved names matter; the registry's locks are for globals.
    bool refused_name() const { return slot ? q_registry_is_reserved(name) : locked(name); }

    // Where the value lies, when it may be changed there.
    tal_t** place() const {
        if (slot) return slot;
        // The cached place holds only as long as the epoch is the one it was found in. After that
        // the name is looked up again, since the old pointer may lead nowhere.
        tal_t** const found = cell.epoch == q_env_epoch ? cell.slot : q_env_cell_find(&cell, name);
        return found && *found ? found : nullptr; // nothing is left of one whose change found no memory
    }
    bool is_global() const { return !slot; }

    // The answer is a reference of its own, so the value has at least two holders until let_go
    // gives up the variable's. A change made before that would not find the value held alone.
    ref read() const {
        tal_t** at = place();
        return at && q_carrier(*at) != Q_VIEW ? share(*at) : q_name_value(name);
    }

    // Gives up the variable's own reference, where that is possible. Other code may know places inside
    // a dictionary, so a global one is taken out by the tree that holds it.
    void let_go(const ref& value) {
        // Here the global keeps its value and taken stays false, so a later restore does nothing.
        if (!slot && q_enum_leads_to(value, name)) return;
        tal_t** at = place();
        // The place is emptied only if it still holds this very value, compared by pointer. A null
        // value goes in, so that the place does not hold a dangling pointer while the change runs.
        if (at && (slot || value->type != TAL_DICT) && *at == value) {
            owner(*at) = tal_null();
            taken = true;
        } else {
            // Global dictionaries, and names whose place is not at hand, go by name. taken records
            // whether the environment really gave the value up.
            taken = q_env_take(name, value);
        }
    }
    void restore(ref value) {
        // The flag is cleared as it is read, so a second call changes nothing, and neither does a
        // call after a let_go that took nothing.
        if (!std::exchange(taken, false)) return;
        if (slot) owner(*slot) = std::move(value);
        else q_env_bind(name, value);
    }

    // Fails when the variable refuses the value.
    failure write(tal_t* value) {
        q_works(node);
        if (__builtin_expect(tal_interrupted(), 0)) { // the value may be half made
            if (taken) q_env_bind(name, value);
            // Damage is asked about before the stop is reported, so it wins when there are both.
            failure damage = q_damage();
            return damage ? std::move(damage) : failure(q_err(Q_ERR_STOP));
        }
        // A local takes a reference of its own and has nothing that could refuse, so only the
        // global way below can answer with a failure from the store itself.
        if (slot) {
            owner(*slot) = share(value);
            return {};
        }
        failure problem = q_env_cell_set(&cell, name, value);
        // A global that was taken out has no value at this point. Without this line a refused
        // store would leave the name empty; what it gets is the changed value.
        if (__builtin_expect(bool(problem), 0) && taken) q_env_bind(name, value);
        return problem;
    }

    // The same after a change at an index, which those who watch a global may ask for.
    failure write_at(tal_t* value, tal_t* const* path, int64_t n) {
        // The path stands in q_storing while write runs. It is a pointer to the caller's array,
        // which must outlive the call.
        const q_for_now storing(q_storing, {path, n});
        return write(value);
    }
    // Needs a place that is not null, as it is read without a test. The same value is written back
    // to its own variable, so that the store is seen together with its path.
    failure tell(tal_t* const* path, int64_t n) { // the value was changed where it lies
        ref value = share(*place());
        return write_at(value, path, n);
    }

private:
    const q_node& node;
    int64_t name;
    q_env_cell& cell;
    tal_t** slot;
    bool free;
    // True from a let_go that succeeded until restore. It tells the failure paths whether the
    // variable still has its own reference or needs a value put back.
    bool taken = false;
};

// When the result is unused, the reference in value ends here, so the answer does not become a
// second holder that would stop the next change in place.
val nothing_or(const q_node& self, ref value) { return self.flags & Q_NODE_UNUSED ? val() : val(std::move(value)); }

// Stores one plain number into a vector that only this variable holds, in place and without an atom; `next`
// is the new item. False when it has to be done properly.
inline bool store_number(const q_node& self, tal_t* v, int64_t i, q_out right, q_out& next) {
    // The casts make one comparison cover both ends: -1, the mark for a missing place, becomes the
    // largest unsigned number and fails like an index past the end.
    if (uint64_t(i) >= uint64_t(v->len) || !takes_number(v, right)) return false;
    next = right;
    // With a verb that has a quick form, the old item is the left operand. If the item is 7,
    // `v[i]+:5` gives quick 7 and 5, and 12 is written.
    if (self.quick) {
        val changed;
        if (!self.quick(val(q_out{right.word, reinterpret_cast<int64_t*>(v + 1)[i]}), val(right), changed))
            return false;
        next = std::move(changed);
        // The vector can only keep its own kind of number. If a verb makes a float out of two
        // longs, nothing is written and the caller takes the general way.
        if (next.word != right.word) return false;
    } else if (self.value) {
        return false;
    }
    write_number(v, i, next);
    return true;
}

// `d[k]:y` and `d[k]+:y` for a key that is known to be new: a number behind the others, when nobody else holds the dictionary.
bool add_entry(const q_node& self, tal_t* dict, q_out key, q_out right, q_out& next) {
    // False means that the dictionary is as it was, so the caller can go on to another way with
    // the same operands.
    if (!held_alone(dict, TAL_DICT) || right.word >= val::boxed) return false;
    next = right;
    if (self.value) {
        // A new key has no old item, so the verb starts from its identity. With `+` and 5 that is
        // 0+5, and 5 is added under the key. A verb without a quick form or an identity is turned
        // away.
        const ref none = self.quick ? q_ops_identity(self.row, Q_IDENTITY_ANY) : ref();
        val made;
        if (!none || !self.quick(val::from(none), val(right), made) || made.is_boxed()) return false;
        next = std::move(made);
    }
    return q_add_entry(dict, key, next);
}

// Answers what was stored; with a verb, the new items.
val store_at(const q_node& self, variable& target, ref right, tal_t* const* path, int64_t n) {
    // This is the general way, for what the quicker stores turned down. It reads the value, gives
    // up the variable's reference, amends, and writes the result back with its path.
    q_works(self);
    if (right.failed()) return val(std::move(right));
    ref value = target.read();
    if (value.failed()) return val(std::move(value));
    if (target.is_global() && q_type_is_mounted(value)) return val(q_err(Q_ERR_SPLAY)); // no file would change
    bool has_items =
        is_collection(value) || value->type == TAL_TABLE || value->type == TAL_DICT; // an atom is its own item
    // The order matters: everything that can fail before the change has been checked by now, so
    // these early returns leave the variable untouched.
    target.let_go(value);
    const auto change = [&] {
        const q_for_now prompt(q_dbg_waits, q_dbg_waits || q_is_builtin(self.value));
        return q_variable_amend(std::move(value), path, n, self.value, right);
    };
    // The value is handed over as an rvalue, and the restore below counts on a failed amend having
    // left it in place.
    ref changed = change();
    if (changed.failed()) {
        target.restore(std::move(value));
        return val(std::move(changed));
    }
    if (failure problem = target.write_at(changed, path, n)) return val(std::move(problem));
    // Without a verb the answer is the right side as given. With one, the new items are read back
    // by the same path; for an atom, or if reading fails, the whole changed value is the answer.
    if (self.flags & Q_NODE_UNUSED) return {};
    if (!self.value) return val(std::move(right));
    ref items = has_items ? q_catch_full([&] { return q_index_at(changed, path, n); }) : ref();
    return val(items && !items.failed() ? std::move(items) : std::move(changed)); // it has changed, read or not
}

} // namespace

// Puts one item into a vector or list in place. False means nothing was stored, and the caller
// must use store_at or with_item instead.
bool store_value(tal_t* v, int64_t i, q_out given) {
    // given is only borrowed. A boxed value is shared here, because y releases a reference when
    // the function ends.
    const val y = given.word < val::boxed ? val(given) : val(share(reinterpret_cast<tal_t*>(given.word)));
    if (!is_collection(v) || uint64_t(i) >= uint64_t(v->len) || v->rc != 1 || tal_mmod(v) != TAL_MMOD_HEAP)
        return false;
    const int type = y.type();
    if (v->type == TAL_LIST) {
        // Atoms are judged with the other items in view, since in this language a list whose items
        // are all atoms of one type is a plain vector, not a list. Dictionaries have a test of
        // their own, and the rest pass by type alone.
        const bool fits = type < 0           ? stays_list(v, i, type)
                          : type == TAL_DICT ? stays_apart(v, i, y.get())
                                             : type <= TAL_TIME;
        // A list with any attribute is left alone, as is a slot with no item in it.
        if (v->attrs || !fits || !tal_items(v)[i]) return false;
        tal_vec_touch(v);
        // If the item cannot be boxed, q_set_slot leaves the old one in its slot, so false is
        // still true to its meaning.
        return !val(q_set_slot(tal_items(v)[i], y.copy())).failed();
    }
    constexpr uint8_t marks = TAL_ATTR_NOREF | TAL_ATTR_SORTED | TAL_ATTR_SLICE | TAL_ATTR_INDEX;
    // A vector with one of these marks cannot simply have an item overwritten, because the mark
    // speaks of the contents or of who owns them.
    if (v->attrs & marks) return false;
    // Symbols are kept out of the byte store and go on to store_items, even where their vector is
    // one byte wide.
    if (!y.is_boxed() && type == -v->type && v->type != TAL_SYM && tal_width(v) == 1) // letters and booleans
        return tal_data<uint8_t>(v)[i] = uint8_t(y.bits()), true;
    // The atom lives on the stack, so a single item needs no allocation. It must not be kept by
    // anything that outlasts this call.
    tal_t atom{};
    atom.type = int8_t(type);
    atom.attrs = TAL_ATTR_NOREF;
    atom.i64 = y.bits();
    // Numbers, b8 and c8 get no atom, so item stays null and the answer is false. The callers here
    // have already tried numbers with write_number or store_number.
    const bool stands_for_one = !y.is_boxed() && !y.is_number() && !y.is(val::b8) && !y.is(val::c8);
    tal_t* item = stands_for_one ? &atom : y.is_boxed() ? y.get() : nullptr;
    if (!item || type >= 0 || !takes_items(v, item)) return false;
    store_items(v, &i, 1, item);
    return true;
}

bool append_at(const item_place& place, const q_out& y) {
    if (!place.list || uint64_t(place.at) >= uint64_t(place.list->len) || !held_alone(place.list, TAL_LIST))
        return false;
    // item refers to the slot itself, so if append_number replaces the vector, the list holds the
    // new one.
    tal_t*& item = tal_items(place.list)[place.at];
    return item && append_number(item, y);
}

bool add_entry_of(const q_node& self, tal_t* dict, const q_out& key, const q_out& y) {
    q_out next;
    // add_entry refuses boxed values, so a plain assignment of one goes to the dictionary
    // directly.
    return !self.value && y.word >= val::boxed ? q_add_entry(dict, key, y) : add_entry(self, dict, key, y, next);
}

// Answers the part of x under i, but only if the containers on the way are held alone. The part
// itself is not tested; that is left to what the caller does with it.
[[gnu::noinline]] tal_t* own_part(tal_t* x, const q_out& i) {
    const bool dict = x->type == TAL_DICT;
    if (dict && !held_alone(x, TAL_DICT)) return nullptr;
    // In a dictionary the values lie in item 1, and these too must be a general list with no other
    // holder. A dictionary held alone can still share its values.
    if (!held_alone(dict ? tal_items(x)[1] : x, TAL_LIST)) return nullptr;
    const item_place place = q_place(x, i);
    return tal_list_get(place.list, place.at);
}

item_place own_place(tal_t* x, const q_out& i, const q_out& j) {
    constexpr item_place nowhere = {nullptr, -1};
    // A cell of a table is not an item within a row, as rows have no value of their own. So both
    // indices are resolved together here, while elsewhere i picks a part and j a place in it.
    if (x->type == TAL_TABLE || (x->type == TAL_DICT && tal_items(x)[1]->type == TAL_TABLE))
        return has_own_rows(x) ? q_place(x, i, j) : nowhere;
    tal_t* part = own_part(x, i);
    return part ? own_place(part, j) : nowhere;
}

q_out q_set_slot(tal_t*& slot, val v) {
    // A counter keeps its atom.
    if (!v.is_boxed() && v.type() && held_alone(slot, uint8_t(v.type()))) {
        // Nobody else holds this atom, so its payload can be overwritten without anyone noticing.
        // Counting from 1 to 2 allocates nothing.
        slot->i64 = v.bits();
        return v;
    }
    ref value = std::move(v).box();
    // Boxing comes before the slot is touched, so after a failure the old value is still there.
    if (value.failed()) return val(std::move(value));
    owner(slot) = std::move(value);
    return val::from(slot);
}

namespace run {

[[gnu::noinline]] static q_out set_value(tal_t*& slot, q_out value) {
    // v takes over the reference that value carries, so an error is passed on or released properly
    // and the slot keeps what it had.
    val v(value);
    return v.failed() ? std::move(v) : val(q_set_slot(slot, std::move(v)));
}
q_out set_local(const q_node& self, tal_t** locals) {
    const q_out v = q_run_out(*self.kids[0], locals);
    tal_t*& slot = locals[self.slot];
    // Only a long over a long or a float over a float can reuse the atom. Any change of type needs
    // a new value in the slot.
    const bool counts = v.word == val::i64 ? held_alone(slot, uint8_t(-TAL_I64))
                                           : v.word == val::f64 && held_alone(slot, uint8_t(-TAL_F64));
    if (!counts) {
        // The shared empty list marks a local that has no value yet. A first long then takes a
        // spare atom if there is one; everything else goes through set_value.
        if (slot != &q_empty_list || v.word != val::i64 || !spares.count) return set_value(slot, v);
        slot = spares.take(v.payload); // nothing was assigned before
        return v;
    }
    slot->i64 = v.payload;
    return v;
}

// `x:1_x`, `d:`a _ d` and `d:d _ k`: what stays need not move to a value of its own.
q_out shorten(const q_node& self, tal_t** locals) {
    const bool behind = self.number != 0;
    // The operand that says what to drop is the right one when number is set, as in `d _ k`, and
    // else the left, as in `1_x`.
    const q_node &drop = *self.kids[0], &given = *drop.kids[behind ? 2 : 1];
    val y = q_run(given, locals);
    tal_t*& x = locals[self.slot];
    if (y.failed()) return y;
    if (q_drop_in_place(x, y.look(), behind)) return self.flags & Q_NODE_UNUSED ? val() : val::from(x);
    // Nothing was dropped in place. A constant or a local can be read twice without harm, so the
    // whole expression is simply run.
    if (given.kind >= Q_RUN_CONST) return set_local(self, locals);
    // A computed operand may have side effects and must not run again, so the verb is finished
    // with the y that is already there.
    return set_value(x, finish_pair(drop, val::from(x), std::move(y)));
}

q_out set_name(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return target.refusal();
    ref value = q_run(*self.kids[0], locals).box();
    if (value.failed()) return val(std::move(value));
    if (failure problem = target.write(value)) return val(std::move(problem));
    return nothing_or(self, std::move(value));
}

// A number takes the place of a number, a vector that of a vector.
static q_out set_global_to(const q_node& self, tal_t** locals, val v) {
    const auto plain = [](const tal_t* v) { return -TAL_ENUM < v->type && v->type < TAL_ENUM && v->type; };
    tal_t** x = q_global_place(self, locals);
    // The quick way needs both sides to be of plain types, but not alike: a number may replace a
    // vector. General lists, type 0, and all from TAL_ENUM outwards go through write.
    if (x && plain(*x) && (!v.is_boxed() || plain(v.get()))) return q_set_slot(*x, std::move(v));
    const ref value = std::move(v).box();
    if (value.failed()) return val(value.share());
    if (failure problem = variable(self, locals).write(value)) return val(std::move(problem));
    return nothing_or(self, value.share());
}
q_out set_global(const q_node& self, tal_t** locals) {
    val v = q_run(*self.kids[0], locals);
    return v.failed() ? std::move(v) : val(set_global_to(self, locals, std::move(v)));
}

// Takes at most four operands and moves them out of given. args only borrows, and all keeps the
// references until the verb has returned.
static ref apply_computed(const q_node& call, val* given, int n) {
    ref all[4];
    tal_t* args[4];
    for (int k = 0; k < n; ++k) {
        args[k] = all[k] = std::move(given[k]).box();
        if (all[k].failed()) return std::move(all[k]);
    }
    q_works(call);
    return q_apply_row(call.value, call.row, args, n);
}

// `x:@[x;i;f]` and `x:@[x;i;f;y]`: a function is given one item, and what it answers takes that one's place in x. It may
// assign x itself, and does not see the change.
q_out amend_own(const q_node& self, tal_t** locals) {
    const q_node& call = *self.kids[0];
    const int n = call.count - 1;
    val given[4];
    // Operands run from right to left. In `@[x;i;f]` n is 3, so f and then i are run and x is left
    // out. f is then called with n-2 operands: 1 here, 2 when there is a y.
    for (int k = n - 1; k > 0; --k) {
        given[k] = q_run(*call.kids[k + 1], locals);
        if (given[k].failed()) return std::move(given[k]);
    }
    const auto assign = [&](ref made) {
        val x(std::move(made));
        if (x.failed()) return x;
        return val(self.slot >= 0 ? set_value(locals[self.slot], std::move(x))
                                  : set_global_to(self, locals, std::move(x)));
    };
    const variable target(self, locals);
    // Asked once before f is called and again after, because f may assign x and the first pointer
    // can then be out of date.
    const auto own_place = [&]() -> tal_t** {
        tal_t** const x = target.place();
        const bool quiet = x && (!target.is_global() || (q_global_place(self, locals) && (*x)->type != TAL_SYM));
        return quiet && is_collection(*x) && (*x)->type < TAL_ENUM ? x : nullptr;
    };
    const val &i = given[1], &f = given[2];
    tal_t** x = own_place();
    const q_op_row* word = f.is_boxed() && q_is_builtin(f.get()) ? q_registry_row_of(f.get(), n - 2) : nullptr;
    const bool one = x && i.is(val::i64) && uint64_t(i.as_i64()) < uint64_t((*x)->len) && f.is_boxed();
    // The item alone is enough only for a builtin without side effects or for code that takes this
    // many operands. Otherwise x is run last, as the order demands, and the amend is applied as an
    // ordinary call.
    if (!one || !(word ? !word->side_effect : q_code_taking(f.get(), n - 2) != nullptr)) {
        given[0] = q_run(*call.kids[1], locals);
        return assign(apply_computed(call, given, n));
    }
    // This reference keeps x alive while f runs. It also makes x shared, so an assignment to x
    // inside f cannot alter the value whose item is being replaced.
    ref held = share(*x);
    q_out item[] = {q_item_val(held, i.as_i64()), std::move(given[3])};
    const val answer(call_other(call, f.get(), item, n - 2));
    if (answer.failed()) return answer.copy();
    x = own_place();
    if (x && *x == held.get()) {
        // The extra reference has to go first: store_value wants a count of exactly 1. If the
        // store is refused, the reference is taken again for with_item.
        held = ref();
        const bool number = takes_number(*x, answer.look());
        if (number) write_number(*x, i.as_i64(), answer.look());
        if (number || store_value(*x, i.as_i64(), answer.look()))
            return self.flags & Q_NODE_UNUSED ? val() : val(share(*x));
        held = share(*x);
    }
    // Also reached when f gave x another value. The result is built from the x of before the call
    // and replaces what f assigned.
    return assign(with_item(held, i.look(), answer.copy().box(), f.get()));
}

ref with_item(ref& x, const q_out& i, ref item, const tal_t* f) {
    const ref index = val(i).box();
    // Errors in either operand are passed on, the index's first, before x is given away.
    if (index.failed() || item.failed()) return index.failed() ? index.share() : std::move(item);
    const q_op_row* const word = f && q_is_builtin(f) ? q_registry_row_of(f, 2) : nullptr;
    const q_change change{.assigns = word && word->calls(q_index_assign)};
    return q_catch_full([&] { return q_amend(std::move(x), index, {}, change, item); });
}

// `x,:y`
q_out extend(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return target.refusal();
    val right = q_run(*self.kids[0], locals);
    if (right.failed()) return right;
    if (tal_t** at = target.place(); at && append_number(*at, right.look())) {
        // The vector has already grown where it lies. A global without a direct place must still
        // be stored through write, so that the environment learns of it.
        if (target.is_global() && !q_global_place(self, locals)) {
            const ref value = share(*at);
            if (failure problem = target.write(value)) return val(std::move(problem));
        }
        return self.flags & Q_NODE_UNUSED ? val() : val(share(*at));
    }
    q_works(self);
    ref more = std::move(right).box(), value = target.read();
    if (value.failed()) {
        // Only an unbound name may start as an empty list, so `x,:1` works on a new x. Other
        // errors in reading are passed on.
        if (!q_err_is(value, Q_ERR_NAME)) return val(std::move(value));
        value = tal_list_new(0);
    }
    if (value->type == TAL_ENUM) more = q_enum_coerce(value, more);
    else if (q_enum_is(more)) more = q_enum_decay(more);
    // Checked before let_go, while the variable still has its value and nothing needs restoring.
    if (more.failed()) return val(std::move(more));
    target.let_go(value);
    ref joined = q_catch_full([&] { return q_join_amend(std::move(value), more); });
    if (joined.failed()) {
        target.restore(std::move(value));
        return val(std::move(joined));
    }
    if (failure problem = target.write(joined)) return val(std::move(problem));
    return nothing_or(self, std::move(joined));
}

// `x,y` at the end of a lambda, which has no other use for its local x: that grows where it lies.
q_out join_last(const q_node& self, tal_t** locals) {
    val right = q_run(*self.kids[2], locals);
    if (right.failed()) return right;
    tal_t*& slot = locals[self.slot];
    if (append_number(slot, right.look())) return val(share(slot));
    const ref more = std::move(right).box();
    if (is_collection(slot) && slot->rc == 1) {
        // x must leave the slot to have a single holder during the join. An empty list stands in,
        // and if the join fails x goes back and the verb is applied the ordinary way.
        ref x = std::exchange(owner(slot), tal_list_new(0));
        ref joined = q_catch_full([&] { return q_join_grow(std::move(x), more); });
        if (!joined.failed()) return val(std::move(joined));
        owner(slot) = std::move(x);
    }
    tal_t* args[] = {slot, more};
    q_works(self);
    return val(q_apply_row(self.value, self.row, args, 2));
}

// `x+:y` with any other verb
q_out change(const q_node& self, tal_t** locals) {
    // The refusal is decided here, before y is run; change_to and change_by do not ask again.
    variable target(self, locals);
    if (target.refused()) return target.refusal();
    val y = q_run(*self.kids[0], locals);
    return y.failed() ? std::move(y) : val(change_to(self, locals, std::move(y)));
}
q_out change_to(const q_node& self, tal_t** locals, val y) {
    variable target(self, locals);
    val next;
    tal_t** at = target.place();
    if (!at || !self.quick || !self.quick(val::from(*at), y, next)) return change_by(self, locals, std::move(y));
    next = q_set_slot(*at, std::move(next));
    // A local is finished once its slot is set. A global is written again with the same value, so
    // that the store passes through its cell.
    if (next.failed() || !target.is_global()) return next;
    ref value = share(*at);
    if (failure problem = target.write(value)) return val(std::move(problem));
    return next;
}

q_out change_by(const q_node& self, tal_t** locals, val y) {
    q_works(self);
    variable target(self, locals);
    ref value = target.read();
    if (value.failed()) {
        // Any error other than a missing name ends the change. For an unbound n, `n+:5` goes on
        // with the identity 0 and stores 5.
        if (!q_err_is(value, Q_ERR_NAME)) return val(std::move(value));
        // A name that is not bound yet starts from what the verb leaves as it is.
        ref identity = q_ops_identity(self.row, Q_IDENTITY_ANY);
        if (!identity) return val(std::move(value));
        value = std::move(identity);
    }
    if (target.is_global() && q_type_is_mounted(value)) return val(q_err(Q_ERR_SPLAY));
    ref right = std::move(y).box(), changed;
    // The variable's reference is given up so that the vector can be changed where it lies. If
    // there is no quick way, a share is restored, because value is still the left operand below.
    if (self.quick && tal_is_vector(value)) {
        target.let_go(value);
        if (std::optional<ref> done = q_quick_in_place(self.row, value, right)) changed = std::move(*done);
        else target.restore(share(value));
    }
    if (!changed) {
        tal_t* args[] = {value, right};
        changed = q_apply_row(self.value, self.row, args, 2);
    }
    if (changed.failed()) return val(std::move(changed));
    if (failure problem = target.write(changed)) return val(std::move(problem));
    return nothing_or(self, std::move(changed));
}

// `d[enlist"ab"]:y` with one atom is `d["ab"]:y` where all keys are texts; other vectors likewise.
static tal_t* only_key(const tal_t* x, const val& index) {
    const tal_t* list = index.is_boxed() ? index.get() : nullptr;
    if (!list || list->type != TAL_LIST || list->len != 1 || x->type != TAL_DICT) return nullptr;
    tal_t* item = tal_items(list)[0];
    // The key is borrowed from index, so the caller must share it before it lets index go.
    return item && q_holds_only_like(tal_items(x)[0], item) ? item : nullptr;
}

// A store copies what its variable shares with others. For short values, such as a parameter that is a record, that
// is done first: then this store and those that follow find them where they may write.
static bool copy_short(tal_t*& v) {
    // Values that already have one holder, atoms and anything longer than few_items are left as
    // they are.
    if (v->rc == 1 || v->type < 0 || v->len > few_items) return false;
    ref copy;
    if (v->type == TAL_LIST && !v->attrs) copy = tal_cow(share(v));
    else q_short_part(v->len, 0, {reinterpret_cast<uintptr_t>(v), 0}, copy);
    // A copy that fails is no error: v stays shared, false is returned, and the store goes on by a
    // way that does not write in place.
    return copy && !copy.failed() && (owner(v) = std::move(copy), true);
}
static bool copy_short_table(tal_t*& x) {
    const tal_t* const columns = tal_items(x)[1];
    const auto is_own = [](const tal_t* column) { return column->rc == 1; };
    if (x->attrs || x->word[0] || x->word[1] || tal_table_nrows(x) > few_items) return false;
    // Owning the table is not enough. The list of columns and each column must have one holder
    // too, or a write to a cell would show elsewhere.
    if (x->rc == 1 && columns->rc == 1 && std::all_of(tal_items(columns), tal_items(columns) + columns->len, is_own))
        return false;
    return !replace(owner(x), map_columns(x, [](tal_t* column) { return tal_cow(share(column)); }));
}
bool copy_shared(tal_t*& x) {
    if (x->type == TAL_TABLE) return copy_short_table(x);
    if (x->type != TAL_DICT) return copy_short(x);
    if (x->attrs || tal_items(x)[0]->type == TAL_TABLE || tal_items(x)[1]->len > few_items) return false;
    const bool shared = x->rc != 1;
    if (shared) {
        // The new dictionary shares keys and values with the old one. That leaves the values with
        // more than one holder, so copy_short below copies them; the keys stay shared.
        ref dict = tal_dict_new(share(tal_items(x)[0]), share(tal_items(x)[1]));
        if (dict.failed()) return false;
        owner(x) = std::move(dict);
    }
    // copy_short must stand on the left: with shared first, a dictionary that was just renewed
    // would skip the copy of its values.
    return copy_short(tal_items(x)[1]) || shared;
}

// `x[i]:y` with one index, both sides computed.
[[gnu::noinline]] static q_out store_one(const q_node& self, tal_t** locals, q_out given, q_out at) {
    // While answer is none, nothing has been stored. The attempts below run from cheapest to
    // dearest, and one that answers false has changed nothing, so the next may try.
    val right(given), i(at), answer;
    variable target(self, locals);
    if (tal_t** x = target.place()) {
        // Mostly a number under a key.
        if (!self.value && held_alone(*x, TAL_DICT) && takes_number(tal_items(*x)[1], given) &&
            q_is_word_of(tal_items(*x)[0], at) && (!target.is_global() || q_global_place(self, locals))) {
            tal_t* const values = tal_items(*x)[1];
            const int64_t place = q_entry_of(tal_items(*x)[0], at);
            if (uint64_t(place) < uint64_t(values->len)) return write_number(values, place, given), given;
            if (place == -1 && q_add_entry(*x, at, given)) return given;
        }
        // Only when the right side is an atom can `d[enlist"ab"]` be treated as `d["ab"]`. The key
        // is shared before the list that holds it is replaced.
        if (tal_t* key = right.type() < 0 ? only_key(*x, i) : nullptr) i = val(share(key));
        at = i.look();
        if (!target.is_global()) copy_shared(*x);
        const item_place place = own_place(*x, at);
        // Other code may know the places in a list inside a global dictionary. In that case
        // store_value and add_entry are skipped.
        const bool may_be_known =
            target.is_global() && (*x)->type == TAL_DICT && place.list->type == TAL_LIST && q_env_leads_into(*x);
        q_out next;
        if (store_number(self, place.list, place.at, given, next)) answer = val(next);
        else if (!self.value && store_record(*x, at, right.look())) answer = std::move(right);
        else if (!self.value && !may_be_known && store_value(place.list, place.at, right.look()))
            answer = std::move(right);
        else if (place.at == -1 && !may_be_known && (!self.value || self.quick) && add_entry(self, *x, at, given, next))
            answer = val(next);
        else if (self.row && self.row->calls(q_join) && append_at(place, given))
            answer = self.flags & Q_NODE_UNUSED ? val::of(true) : val(share(tal_items(place.list)[place.at]));
    }
    // A store that was made in place is finished unless a global has to be told of it. An append
    // with an unused result answers true rather than none, because none would send it through
    // store_at and append twice.
    if (!answer.is(val::none) && (!target.is_global() || q_global_place(self, locals))) return answer;
    ref index = std::move(i).box();
    tal_t* path[] = {index};
    if (answer.is(val::none)) return store_at(self, target, std::move(right).box(), path, 1);
    if (failure problem = target.tell(path, 1)) return val(std::move(problem));
    return answer;
}

[[gnu::noinline]] static q_out store_after(const q_node& self, tal_t** locals, q_out right) {
    // The right side was run first, and if it failed the index is not run at all.
    if (q_is_error(right)) return right;
    val given(right), i = q_run(*self.kids[1], locals);
    return i.failed() ? std::move(i) : val(store_one(self, locals, std::move(given), std::move(i)));
}

// Where an item lies under an index that is there already; -1 also where the variable's place is not known.
template <q_place_fn Place>
[[gnu::always_inline]] static inline item_place place_at_hand(const q_node& self, tal_t** locals) {
    const q_node& index = *self.kids[1];
    tal_t** variable = Place(self, locals);
    // An index that still needs computing has no place yet. The shared empty list is returned
    // rather than null, so callers can read its type and length without a test.
    if (!variable || index.kind < Q_RUN_CONST) return {&q_empty_list, -1};
    tal_t* x = *variable;
    const tal_t* i = index.kind == Q_RUN_LOCAL ? locals[index.slot] : index.value;
    const bool number = i->type == -TAL_I64;
    // The number is not checked against the length here; that is left to each caller.
    if (number && x->type != TAL_DICT) return {x, i->i64};
    // A dictionary that others hold counts as not found, because its values may not be written.
    if ((!number && i->type != -TAL_SYM) || !held_alone(x, TAL_DICT)) return {x, -1};
    tal_t** parts = reinterpret_cast<tal_t**>(x + 1);
    const int64_t at = q_entry_of(parts[0], {number ? val::i64 : val::sym, i->i64});
    return {parts[1], at};
}

// A number that takes the place of another leaves nothing to clean up, and a long that is there already needs no call.
template <q_place_fn Place>
[[gnu::noinline]] static q_out store_computed(const q_node& self, tal_t** locals) {
    const q_out right = q_run(*self.kids[0], locals);
    const item_place place = place_at_hand<Place>(self, locals);
    if (!takes_number(place.list, right)) return store_after(self, locals, right);
    if (uint64_t(place.at) < uint64_t(place.list->len)) return write_number(place.list, place.at, right), right;
    tal_t** variable = Place(self, locals); // an entry that is new
    const q_node& index = *self.kids[1];
    // -1 can mean a missing key or a place that is not known, so the variable, the index and the
    // type are tested again before an entry is added.
    const bool adds =
        place.at == -1 && variable && index.kind >= Q_RUN_CONST && (*variable)->type == TAL_DICT &&
        q_add_entry(*variable, look_at(index.kind == Q_RUN_LOCAL ? locals[index.slot] : index.value), right);
    return adds ? right : store_after(self, locals, right);
}
template <q_place_fn Place>
static q_out store_at_hand(const q_node& self, tal_t** locals) {
    const q_node& from = *self.kids[0];
    if (from.kind < Q_RUN_CONST) return store_computed<Place>(self, locals);
    const tal_t* y = from.kind == Q_RUN_LOCAL ? locals[from.slot] : from.value;
    const item_place place = place_at_hand<Place>(self, locals);
    // Falling back runs the right side once more, which is harmless, since only a constant or a
    // local gets this far.
    if (y->type != -TAL_I64 || y->attrs & ~TAL_ATTR_NOREF || !store_long(place.list, place.at, y->i64))
        return store_computed<Place>(self, locals);
    return {val::i64, y->i64};
}
q_out store_local(const q_node& self, tal_t** locals) { return store_at_hand<q_local_place>(self, locals); }
q_out store_global(const q_node& self, tal_t** locals) { return store_at_hand<q_global_place>(self, locals); }

q_out store_entry(const q_node& self, tal_t** locals) { // under a constant symbol, which is the node's number
    const q_node& from = *self.kids[0];
    tal_t** parts = reinterpret_cast<tal_t**>(locals[self.slot] + 1);
    // parts is only an address until held_alone has shown that the local is a dictionary; the keys
    // are read after that. They must be symbols, as number is looked up as one.
    if (from.kind < Q_RUN_CONST || !held_alone(locals[self.slot], TAL_DICT) || parts[0]->type != TAL_SYM)
        return store_computed<q_local_place>(self, locals);
    const tal_t* y = from.kind == Q_RUN_LOCAL ? locals[from.slot] : from.value;
    if (y->type != -TAL_I64 || y->attrs & ~TAL_ATTR_NOREF ||
        !store_long(parts[1], tal_keys_find(parts[0], self.number), y->i64))
        return store_computed<q_local_place>(self, locals);
    return {val::i64, y->i64};
}

template <q_place_fn Place>
static q_out change_at(const q_node& self, tal_t** locals) {
    const q_out right = q_run(*self.kids[0], locals);
    q_out next;
    if (self.kids[1]->kind < Q_RUN_CONST && !q_is_error(right)) { // `v[i div 1000]+:1`
        // The index is run before the variable's place is asked for, because running it may assign
        // the variable. With i at 2500, `v[i div 1000]+:1` adds 1 to item 2.
        val given(right), i = q_run(*self.kids[1], locals);
        if (i.failed()) return i;
        tal_t** x = Place(self, locals);
        if (x && i.is(val::i64) && store_number(self, *x, i.as_i64(), right, next)) return next;
        return store_one(self, locals, std::move(given), std::move(i));
    }
    const item_place place = place_at_hand<Place>(self, locals);
    // An error in right is not stored: store_after hands it back without running the index.
    return store_number(self, place.list, place.at, right, next) ? next : store_after(self, locals, right);
}
q_out change_at_local(const q_node& self, tal_t** locals) { return change_at<q_local_place>(self, locals); }
q_out change_at_global(const q_node& self, tal_t** locals) { return change_at<q_global_place>(self, locals); }

// `x[i;j]:y`: within a row that nobody else holds either.
q_out store_cell(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return target.refusal();
    // The order is y, then j, then i, from right to left. The variable's place is looked up after
    // all three, as any of them may assign it.
    val right = q_run(*self.kids[0], locals), answer;
    if (right.failed()) return right;
    val j = q_run(*self.kids[2], locals);
    if (j.failed()) return j;
    val i = q_run(*self.kids[1], locals);
    if (i.failed()) return i;
    tal_t** x = target.place();
    if (const item_place place = x ? own_place(*x, i.look(), j.look()) : item_place{nullptr, -1}; place.list) {
        const bool may_be_known =
            target.is_global() && (*x)->type == TAL_DICT && place.list->type == TAL_LIST && q_env_leads_into(*x);
        q_out next;
        if (store_number(self, place.list, place.at, right.look(), next)) answer = val(next);
        else if (!self.value && !may_be_known && store_value(place.list, place.at, right.look())) answer = right.copy();
        else if (tal_t* part =
                     place.at == -1 && !may_be_known && (!self.value || self.quick) ? own_part(*x, i.look()) : nullptr;
                 part && add_entry(self, part, j.look(), right.look(), next))
            answer = val(next);
    }
    // As with one index: a place still to be found goes to store_at, and a global that was changed
    // in place is told with both indices.
    if (!answer.is(val::none) && (!target.is_global() || q_global_place(self, locals))) return answer;
    const ref first = std::move(i).box(), second = std::move(j).box();
    tal_t* path[] = {first, second};
    if (answer.is(val::none)) return store_at(self, target, std::move(right).box(), path, 2);
    if (failure problem = target.tell(path, 2)) return val(std::move(problem));
    return answer;
}

q_out store(const q_node& self, tal_t** locals) {
    variable target(self, locals);
    if (target.refused()) return target.refusal();
    val right = q_run(*self.kids[0], locals);
    if (right.failed()) return right;
    int levels = self.count - 1;
    // A single index has its quick ways in store_one. An empty one, as in `x[]:y`, means all items
    // and needs the general amend.
    if (levels == 1 && self.kids[1]->kind != Q_RUN_HOLE) {
        val i = q_run(*self.kids[1], locals);
        return i.failed() ? std::move(i) : val(store_one(self, locals, std::move(right), std::move(i)));
    }

    call_args path(levels);
    if (!path) return val(q_err(Q_ERR_STACK));
    // Indices run from last to first. In `x[;1]:0` levels is 2: the 1 is run first, then the hole
    // is pushed as an empty reference.
    for (int i = levels - 1; i >= 0; --i) {
        const q_node& kid = *self.kids[i + 1];
        ref index = kid.kind == Q_RUN_HOLE ? ref() : q_run(kid, locals).box();
        if (index.failed()) return val(std::move(index));
        path.push(std::move(index));
    }
    return store_at(self, target, std::move(right).box(), path.data(), levels);
}

} // namespace run
