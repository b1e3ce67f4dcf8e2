// The global variables, in a tree of namespace dictionaries. Locals lie in frames (frame.h).
#pragma once

#include <optional>

#include "qlang/values/frame.h"
#include "qlang/values/word_values.h"
#include "runtime/interrupt.h"

bool q_env_init();
void q_env_destroy();

// Globals. Names are symbol ids, dotted paths included. A borrowed value is alive until its variable
// is assigned or the next name is looked up.
std::optional<ref> q_env_resolve(int64_t name); // as evaluation sees it, locals included; nothing when unbound
tal_t* q_env_get(int64_t name);                 // borrowed; loads a library that has the name; null when unbound
tal_t* q_env_peek(int64_t name);                // the same without loading
failure q_env_set(int64_t name, tal_t* value);  // tells views and hooks; a null value deletes
bool q_env_bind(int64_t name, tal_t* value);    // at start-up, and to put a value back: tells nobody
failure q_env_unbind(int64_t name);
// Takes the value out of its variable, so that the caller may hold the only reference and amend in
// place; the caller binds it again, also when the amend fails.
bool q_env_take(int64_t name, const tal_t* value);
void q_env_bind_native(const char* name, ref fn, int arity);
int64_t q_env_native_name(const tal_t* fn, int* arity);    // -1 for none
tal_t* q_env_native_get(std::string_view name, int arity); // any arity when it is negative
tal_t* q_env_dotq(int64_t name);                           // entry `name` of .q, borrowed; null for none

// Where evaluated code remembers what a name of its own means. A cell serves one place in the code of
// one lambda: it is filled by the first lookup and good until variables appear, go or move.
struct q_env_cell {
    tal_t** slot = nullptr;
    uint64_t epoch = 0;
};
extern uint64_t q_env_epoch;
// q_env_set for code that assigns the same variable again and again; its cell is not for reading.
failure q_env_cell_set(q_env_cell* cell, int64_t name, tal_t* value);
// Where a variable lies that such code is about to change; null when it has to be assigned as a whole.
tal_t** q_env_cell_find(q_env_cell* cell, int64_t name);
// Whether cells may lead into a global dictionary, so that its values have to stay where they are.
bool q_env_leads_into(const tal_t* dict);
tal_t* q_env_cell_fill(q_env_cell* cell, int64_t name);        // null where only q_env_resolve can answer
inline tal_t* q_env_cell_get(q_env_cell* cell, int64_t name) { // borrowed
    return __builtin_expect(cell->epoch == q_env_epoch, 1) ? *cell->slot : q_env_cell_fill(cell, name);
}

// The same for who only looks for an entry: a namespace that is not kept need not be told of.
tal_t* q_env_cell_fill_to_look(q_env_cell* cell, int64_t name);
inline tal_t* q_env_cell_look(q_env_cell* cell, int64_t name) {
    if (__builtin_expect(cell->epoch == q_env_epoch, 1)) return *cell->slot;
    const bool is_space = cell->epoch == ~q_env_epoch; // a namespace, which has a mark of its own
    return is_space ? *cell->slot : q_env_cell_fill_to_look(cell, name);
}
void q_env_keeps(const tal_t* looked_at); // what was found so is kept after all

// Code runs with a restricted client's rights, or with all of them, while one of these lives. A write by
// the former has to be looked at, so where the latter know variables to lie is forgotten.
class q_rights {
public:
    explicit q_rights(bool restricted) : before(change(restricted)) {}
    ~q_rights() { change(before); }
    q_rights(const q_rights&) = delete;

private:
    static bool change(bool restricted) {
        const bool was = tal_eval_set_restricted(restricted);
        if (restricted && !was) ++q_env_epoch;
        return was;
    }
    bool before;
};

// What other modules want to know or can add; each may be null.
struct q_env_hooks {
    void (*changed)(int64_t name); // assigned or removed: views depend on it
    ref (*view_value)(ref view);
    // A stored table may have to be tied to its name, and the one before untied.
    void (*replaced)(int64_t name, tal_t* value, tal_t* old);
    void (*defined)(int64_t name, tal_t* value); // last: comments above a definition belong to it
    std::optional<ref> (*fact)(int64_t name);    // what `.z` knows without a variable
    int defined_depth;                           // only assignments by code that runs as deep as this
    // Runs the script that defines the namespace; nothing when there is none or it is loaded.
    std::optional<ref> (*load_library)(int64_t ns);
    int64_t setting; // a variable that takes only what this does not refuse
    failure (*refuses)(tal_t* value);
};
extern q_env_hooks q_env_on;
extern bool q_env_watched; // a view or a callback wants to hear of every assignment
inline bool q_env_awaits_definition() { return q_env_on.defined && q_env_on.defined_depth == q_frames.depth; }

// Where a variable lies that this cell has written before, for a plain value that takes the place of another, if
// nobody has to hear of it. Null also when the value may be half made.
inline tal_t** q_env_cell_quiet(const q_env_cell& cell) {
    const bool quiet = cell.epoch == q_env_epoch && !q_env_watched && !q_env_awaits_definition() && !tal_interrupted();
    return __builtin_expect(quiet, 1) ? cell.slot : nullptr;
}

// The same for verbs that are given a variable's name as a symbol: no locals, the context of \d.
tal_t* q_env_handle_get(int64_t name);
tal_t* q_env_handle_read(int64_t name); // for a view what it comes to; null when that fails
bool q_env_handle_take(int64_t name, const tal_t* value,
                       bool for_rows = false); // `for_rows`: its columns keep their types
bool q_env_handle_bind(int64_t name, tal_t* value);
failure q_env_handle_set(int64_t name, tal_t* value);
std::optional<ref> q_env_handle_resolve(int64_t name);
// A verb that was given the same name before may change the value where it lies, when the variable alone holds it.
// False when it was not; then it has to be taken and set. After the change those who depend on it are told.
bool q_env_handle_at_hand(int64_t name);
void q_env_handle_changed(int64_t name);
// As q_env_cell_quiet, for a name that was assigned so before.
tal_t** q_env_handle_quiet(int64_t name);

std::optional<ref> q_env_ns_view(int64_t name);          // the dictionary of a namespace, if there is one
std::optional<ref> q_env_ns_names(int64_t ns, int kind); // sorted names: 1 functions, 2 tables, 0 the other values
ref q_env_ns_roster();
bool q_env_ns_exists(int64_t name);

int64_t q_env_ctx(); // \d
void q_env_ctx_set(int64_t ctx);
int64_t q_env_scope_ctx(); // the namespace in force
int64_t q_env_qualify(int64_t ctx, int64_t name);
int64_t q_env_fullname(int64_t name, int64_t* ns);
bool q_env_ctx_ok(std::string_view text);
bool q_env_ident_ok(std::string_view text); // it may be a name: letters, then also digits and `_`
