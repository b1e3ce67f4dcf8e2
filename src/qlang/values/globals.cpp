// Globals live in three dictionaries: the root, the namespaces (`.a.b` is entry `b` of entry `a`),
// and the boot layer, which holds the bare names that start-up code made. An assignment amends them
// in place as long as nobody else holds the dictionaries on its way.
#include "qlang/values/globals.h"
#include "runtime/characters.h"

#include <algorithm>
#include <string>
#include <vector>

#include "ops/joins/link.h"
#include "ops/rows/collect.h"
#include "qlang/values/damage.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/frame.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"

uint64_t q_env_epoch = 1;
q_env_hooks q_env_on;
bool q_env_watched = false;

namespace {

constexpr int max_segments = 64, max_ctx_segments = 16;
constexpr size_t max_qualified = 255;

// The segments of a name: `.a.b` consists of `.a`, which is a namespace, and `b`. `..a.b` begins in the root.
struct name_path {
    int64_t own = 0;               // a name without dots is its own segment
    const int64_t* more = nullptr; // those of a dotted name, kept with its symbol
    size_t count = 0;              // 0 for what is no name
    bool from_root = false, in_spaces = false;

    const int64_t* segments() const { return more ? more : &own; }
};

struct native {
    int64_t name;
    ref fn;
    int arity;
};

// What stands there runs later on behalf of the whole process, says which files the HTTP server gives away, or goes to
// other servers with our rights: a restricted request may not put anything into it.
constexpr const char* process_names[] = {".z", ".h", ".Q", ".vl", ".sql", ".duckdb", ".kafka", ".massive"};

struct environment {
    ref root, spaces, boot;
    int64_t ctx = 0;
    int64_t marker, dot, dotq;
    int64_t process_wide[std::size(process_names)];
    std::vector<native> natives;
    ref boxed; // keeps a value alive that was made for a caller who borrows
};
environment* env = nullptr;
bool entries_known = false; // somebody has read an entry of a dictionary as `d.x`, and knows where it lies

std::string_view text_of(int64_t name) { return tal_sym_text(name); }

bool is_plain(int64_t name) { return !tal_sym_is_dotted(name) && text_of(name).find('.') == std::string_view::npos; }

name_path path_of(int64_t name) {
    name_path path{.own = name};
    if (tal_sym_is_dotted(name)) {
        path.count = size_t(tal_sym_segs(name, &path.more));
        path.in_spaces = path.count && text_of(*path.more)[0] == '.';
        return path;
    }
    const std::string_view text = text_of(name);
    const size_t dot = text.rfind('.');
    if (text.empty() || dot + 1 == text.size()) return path;
    if (dot == text.npos) {
        path.count = 1;
    } else if (dot == 0) {
        path.count = 1;
        path.in_spaces = true;
    } else if (text.starts_with("..") && text[2] != '.') {
        path = path_of(tal_sym_intern(text.substr(2)));
        path.from_root = true;
    }
    return path;
}

// The path of a context such as `.a.b`; without segments for the root and for what is no context.
name_path context_path(int64_t ctx) {
    if (ctx <= 0 || ctx == env->dot) return {};
    const std::string_view text = text_of(ctx);
    return text.starts_with('.') && q_env_ctx_ok(text.substr(1)) ? path_of(ctx) : name_path();
}

bool is_namespace(const tal_t* v) {
    if (!q_type_is_dict(v)) return false;
    const tal_t *keys = tal_dict_keys(v), *values = tal_dict_vals(v);
    return keys->type == TAL_SYM && keys->len && tal_sym_at(keys, 0) == env->marker && values->type == TAL_LIST;
}

ref namespace_new() {
    ref keys = tal_vec_from_raw(TAL_SYM, &env->marker, 1);
    ref none = tal_null(), values = tal_list_of(none);
    return tal_dict_new(std::move(keys), std::move(values));
}

// A namespace that leaves the tree can be held, and then it may not be amended in place any more.
tal_t* handed_out(tal_t* v) {
    if (is_namespace(v)) ++q_env_epoch;
    return v;
}

// Where a dictionary with a list of values keeps one of them; null when it has none of that name.
tal_t** slot_in(const tal_t* dict, int64_t name) {
    if (!q_type_is_dict(dict)) return nullptr;
    tal_t* values = tal_dict_vals(dict);
    if (values->type != TAL_LIST) return nullptr;
    const int64_t i = tal_dict_find_sym(dict, name);
    return i < 0 ? nullptr : &tal_items(values)[i];
}
tal_t** slot_under(const tal_t* dict, const int64_t* segments, size_t n) {
    tal_t** slot = nullptr;
    for (size_t i = 0; i < n; ++i) {
        slot = slot_in(i ? *slot : dict, segments[i]);
        if (!slot) return nullptr;
    }
    return slot;
}

std::optional<ref> shared_if_there(tal_t* v) {
    if (!v) return std::nullopt;
    return share(v);
}

// One further segment of a dotted name: an entry, a column, or what a foreign key leads to.
std::optional<ref> step(tal_t* v, int64_t segment) {
    if (!v) return std::nullopt;
    if (q_carrier(v) == Q_VIEW) return q_err(Q_ERR_NYI);
    if (q_enum_is(v)) return q_enum_deref(v, segment); // a foreign key: the column of its table
    if (is_link(v)) return link_deref(v, segment);
    if (q_type_is_table(v)) return shared_if_there(tal_table_get_col(v, segment));
    if (q_provider_carrier_is(v)) {
        const ref table = q_provided.fetch(v);
        return table.failed() ? table.share() : step(table, segment);
    }
    if (tal_t** slot = slot_in(v, segment)) return shared_if_there(*slot);
    const int64_t at = q_type_is_dict(v) ? tal_dict_find_sym(v, segment) : -1;
    if (at < 0) return std::nullopt;
    return q_item(tal_dict_vals(v), at);
}

std::optional<ref> load_library(int64_t name) {
    const name_path path = path_of(name);
    if (path.in_spaces && q_env_on.load_library) return q_env_on.load_library(path.segments()[0]);
    return std::nullopt;
}

int64_t scope_in_force() { return q_env_scope_now >= 0 ? q_env_scope_now : env->ctx; }

// Where a global's first segment is looked up.
tal_t** global_slot(const name_path& path, bool scoped) {
    const int64_t first = path.segments()[0];
    if (path.in_spaces) return slot_in(env->spaces, first);
    if (path.from_root) return slot_in(env->root, first);
    tal_t** slot = nullptr;
    const name_path scope = scoped ? context_path(scope_in_force()) : name_path();
    if (!scope.count) {
        slot = slot_in(env->root, first);
    } else if (tal_t** ns = slot_under(env->spaces, scope.segments(), scope.count)) {
        slot = slot_in(*ns, first);
    }
    return slot ? slot : slot_in(env->boot, first);
}
// The same to its last segment, as long as dictionaries lead there.
tal_t** variable_slot(const name_path& path, bool scoped) {
    tal_t** slot = path.count ? global_slot(path, scoped) : nullptr;
    return slot && path.count > 1 ? slot_under(*slot, path.segments() + 1, path.count - 1) : slot;
}

std::optional<ref> lookup(int64_t name, bool locals) {
    if (name == env->dot) return share(handed_out(env->root));
    const name_path path = path_of(name);
    if (!path.count || path.count > max_segments) return std::nullopt;
    const int64_t* segments = path.segments();
    std::optional<ref> value;
    if (locals && !path.in_spaces && !path.from_root) value = q_env_local_find(segments[0], path.count > 1);
    if (!value) {
        tal_t** slot = global_slot(path, locals);
        if (!slot) return std::nullopt;
        value = shared_if_there(*slot);
    }
    for (size_t i = 1; i < path.count && value && !value->failed(); ++i) value = step(*value, segments[i]);
    if (value) handed_out(*value);
    return value;
}

// ---- writing -----------------------------------------------------------------------------------

struct target {
    ref* top;
    const int64_t* segments;
    size_t count;
    std::vector<int64_t> qualified; // where the namespace in force stands before the name's own
};

bool is_unshared(const tal_t* dict) {
    return !tal_is_shared(dict) && tal_dict_vals(dict)->type == TAL_LIST && !tal_is_shared(tal_dict_vals(dict));
}

bool locate(const name_path& path, bool bind, target* out) {
    out->top = path.in_spaces ? &env->spaces : &env->root;
    out->segments = path.segments();
    out->count = path.count;
    if (!path.in_spaces && !path.from_root) {
        if (const name_path scope = context_path(scope_in_force()); scope.count) {
            out->top = &env->spaces;
            out->qualified.assign(scope.segments(), scope.segments() + scope.count);
            out->qualified.insert(out->qualified.end(), path.segments(), path.segments() + path.count);
            out->segments = out->qualified.data();
            out->count = out->qualified.size();
        } else if (!slot_in(env->root, *out->segments) && (bind || slot_in(env->boot, *out->segments))) {
            out->top = &env->boot;
        }
    }
    return path.count && out->count <= max_segments;
}

// Replacing .q is allowed as long as every sealed function in it stays what it is.
bool keeps_sealed(const tal_t* value) {
    tal_t** slot = slot_in(env->spaces, env->dotq);
    if (!slot || !q_type_is_dict(*slot)) return true;
    const tal_t* names = tal_dict_keys(*slot);
    for (int64_t i = 0; i < names->len; ++i) {
        const int64_t name = tal_sym_at(names, i);
        if (!q_registry_locked(name)) continue;
        tal_t** now = slot_in(value, name);
        if (!now || *now != *slot_in(*slot, name)) return false;
    }
    return true;
}

// Writes into the sealed .q are checked against what stands there: none goes through a cell, and nothing is taken out.
bool is_guarded(bool in_spaces, int64_t space) { return in_spaces && space == env->dotq && q_registry_sealed(); }

bool is_locked(const target& t, const tal_t* value) {
    if (!q_registry_sealed()) return false;
    if (t.top != &env->spaces) return q_registry_locked(t.segments[0]);
    if (t.segments[0] != env->dotq) return false;
    return t.count == 1 ? !keeps_sealed(value) : q_registry_locked(t.segments[1]);
}

bool is_process_wide(int64_t space) {
    return std::ranges::find(env->process_wide, space) != std::end(env->process_wide);
}
// A restricted request writes nothing that is process-wide. Nor may it give a variable a function that does more than
// the request itself could, or put anything in the place of such a function: those who call it would apply what they
// find, be it a handle or the name of a word.
bool is_refused(const target& t, const tal_t* value) {
    if (!tal_eval_get_restricted()) return false;
    if ((t.top == &env->spaces && is_process_wide(t.segments[0])) || q_holds_free_fn(value)) return true;
    tal_t** now = slot_under(*t.top, t.segments, t.count);
    return now && q_holds_free_fn(*now);
}

// True when every entry on the way that exists can hold the next.
bool can_hold(const tal_t* dict, const target& t) {
    for (size_t i = 0;; ++i) {
        if (!is_collection(tal_dict_vals(dict))) return false; // the columns of a keyed table, or a place
        if (i + 1 == t.count || tal_dict_find_sym(dict, t.segments[i]) < 0) return true;
        tal_t** slot = slot_in(dict, t.segments[i]);
        if (!slot || !q_type_is_dict(*slot)) return false;
        dict = *slot;
    }
}

// The variable's slot, when it exists and nobody but the tree holds a dictionary on the way.
tal_t** own_slot(const target& t) {
    const tal_t* dict = *t.top;
    for (size_t i = 0;; ++i) {
        if (!q_type_is_dict(dict) || !is_unshared(dict)) return nullptr;
        tal_t** slot = slot_in(dict, t.segments[i]);
        if (!slot || i + 1 == t.count) return slot;
        dict = *slot;
    }
}

// Puts the value in, making namespaces on its way and copying what others hold.
failure put(ref& dict, const int64_t* segments, size_t n, tal_t* value) {
    if (n == 1) return replace(dict, tal_dict_upsert_sym(std::move(dict), *segments, value));
    tal_t** slot = slot_in(dict, *segments);
    if (slot && is_unshared(dict)) return put(owner(*slot), segments + 1, n - 1, value);
    ref below = slot ? share(*slot) : namespace_new();
    if (below.failed()) return below;
    if (failure problem = put(below, segments + 1, n - 1, value)) return problem;
    return replace(dict, tal_dict_upsert_sym(std::move(dict), *segments, below));
}

// Where a dictionary goes away, so do the slots in it. One whose change found no memory may have lost its values.
ref swap_in(tal_t** slot, tal_t* value) {
    ref old = std::exchange(owner(*slot), share(value));
    const auto may_hold_slots = [](const tal_t* values) { return !values || values->type == TAL_LIST; };
    if (!old || (old->type == TAL_DICT && old != value && may_hold_slots(tal_dict_vals(old)))) ++q_env_epoch;
    return old;
}

// A stored table that another variable holds already: this one gets a table of its own, which may change.
ref copied_table(tal_t* value) {
    return tal_is_shared(value) && q_type_is_mounted(value) ? q_type_unmounted(share(value)) : ref();
}

failure write(int64_t name, tal_t* value, bool bind, ref* old) {
    const name_path path = path_of(name);
    target t;
    if (!locate(path, bind, &t)) return q_name_refused(name);
    if (is_refused(t, value)) return q_err(Q_ERR_ACCESS);
    if (is_locked(t, value)) return q_name_refused(name);
    if (q_env_on.refuses && name == q_env_on.setting) {
        if (failure no = q_env_on.refuses(value)) return no;
    }
    if (tal_t** slot = own_slot(t)) {
        *old = swap_in(slot, value);
        return {};
    }
    if (!can_hold(*t.top, t)) return q_name_refused(name);
    if (tal_t** slot = slot_under(*t.top, t.segments, t.count)) *old = share(*slot);
    ++q_env_epoch;
    const failure problem = put(*t.top, t.segments, t.count, value);
    if (!problem) return {};
    return q_err_memory_ended(problem.get()) ? q_err(Q_ERR_WSFULL) : q_name_refused(name); // a key of another kind
}

// Removes an entry, in copies of what others hold.
ref without(ref dict, const int64_t* segments, size_t n) {
    if (n > 1) {
        ref below = without(share(*slot_in(dict, segments[0])), segments + 1, n - 1);
        return below.failed() ? std::move(below) : tal_dict_upsert_sym(std::move(dict), segments[0], below);
    }
    ref key = tal_sym(segments[0]);
    return key.failed() ? std::move(key) : tal_dict_remove(std::move(dict), key);
}

// `. set d`: each entry is assigned on its own.
failure assign_root(tal_t* value) {
    if (!q_type_is_plain_dict(value)) return q_err(Q_ERR_TYPE);
    tal_t* names = tal_dict_keys(value);
    const int64_t scope = q_env_scope(0);
    failure problem;
    for (int64_t i = 0; i < names->len && !problem; ++i) {
        ref key = collection_elem(names, i);
        if (!key || key->type != -TAL_SYM) {
            problem = q_err(Q_ERR_TYPE);
        } else if (key->i64 != env->marker) {
            ref item = collection_elem(tal_dict_vals(value), i);
            tal_t** now = slot_in(env->root, key->i64);
            if (!now || *now != item) problem = q_env_set(key->i64, item);
        }
    }
    q_env_scope(scope);
    return problem;
}

// Traces show a lambda by its global: `.a.f`, `..f` in the root.
void name_lambda(tal_t* lambda, int64_t name) {
    const std::string_view full = text_of(q_env_fullname(name, nullptr));
    q_lambda_set_name(lambda, full.starts_with('.') ? std::string(full) : ".." + std::string(full));
}

void announce(int64_t name, tal_t* value, tal_t* old) {
    if (q_carrier(value) == Q_LAMBDA && !q_slot(value, Q_LAM_NAME)) name_lambda(value, name);
    if (q_env_on.changed) q_env_on.changed(name);
    if (q_env_on.replaced) q_env_on.replaced(name, value, old);
    if (q_env_awaits_definition()) q_env_on.defined(name, value);
}

bool is_reached_by_scope(int64_t name) { return !context_path(scope_in_force()).count || !is_plain(name); }

// For verbs that are given a name: the context of \d is in force, whatever lambda runs.
struct handle_scope {
    int64_t before = q_env_scope(-1);
    ~handle_scope() { q_env_scope(before); }
};

bool take(int64_t name, const tal_t* value) {
    if (!env || !value || !is_reached_by_scope(name)) return false;
    const name_path path = path_of(name);
    if (tal_eval_get_restricted() && path.in_spaces && is_process_wide(path.segments()[0])) return false;
    if (is_guarded(path.in_spaces, *path.segments())) return false;
    tal_t** slot = variable_slot(path, false);
    if (!slot || *slot != value) return false;
    ref taken = swap_in(slot, &__tal_null);
    return true;
}

bool is_of_kind(const tal_t* v, int kind) {
    if (kind == 1) return q_is_fn(v);
    if (kind == 2) return q_type_is_table(v) || q_type_is_keyed(v) || q_provider_carrier_is(v);
    return !q_is_fn(v) && !(v && v->type == TAL_QFN);
}

} // namespace

failure (*q_damage_found)() = nullptr;

bool q_env_init() {
    if (env) return true;
    env = new environment;
    env->marker = tal_sym_intern("");
    env->dot = tal_sym_intern(".");
    env->dotq = tal_sym_intern(".q");
    std::ranges::transform(process_names, env->process_wide, [](const char* name) { return tal_sym_intern(name); });
    env->root = namespace_new();
    env->spaces = namespace_new();
    env->boot = namespace_new();
    ++q_env_epoch;
    if (!env->root.failed() && !env->spaces.failed() && !env->boot.failed()) return true;
    q_env_destroy();
    return false;
}

void q_env_destroy() {
    while (q_frame_depth()) q_frame_pop();
    q_frames.floor = 0;
    q_frames.view = -1;
    delete env;
    env = nullptr;
    q_env_scope_now = -1;
    ++q_env_epoch;
}

std::optional<ref> q_env_resolve(int64_t name) {
    if (!env || name < 0) return std::nullopt;
    std::optional<ref> value = q_env_local_find(name);
    if (value || text_of(name).empty()) return value;
    value = lookup(name, true);
    if (value || is_plain(name)) return value;
    std::optional<ref> loaded = load_library(name);
    if (!loaded || loaded->failed()) return loaded;
    return lookup(name, true);
}

tal_t* q_env_peek(int64_t name) {
    if (!env || name < 0) return nullptr;
    std::optional<ref> value = lookup(name, false);
    if (!value || value->failed()) return nullptr;
    tal_t* borrowed = *value;
    // Made for this call, it would die here; otherwise holding on to it would make it look shared.
    if (!tal_is_shared(borrowed)) env->boxed = std::move(*value);
    return borrowed;
}

tal_t* q_env_get(int64_t name) {
    tal_t* value = q_env_peek(name);
    if (value || !env || name < 0 || is_plain(name)) return value;
    std::optional<ref> loaded = load_library(name);
    return loaded && !loaded->failed() ? q_env_peek(name) : nullptr;
}

tal_t* q_env_cell_fill(q_env_cell* cell, int64_t name) {
    if (!env || name < 0 || name == env->dot) return nullptr;
    const name_path path = path_of(name);
    tal_t** slot = variable_slot(path, true);
    if (!slot && q_registry_locked(name)) slot = slot_in(*slot_in(env->spaces, env->dotq), name);
    if (!slot || is_namespace(*slot)) return slot ? handed_out(*slot) : nullptr;
    *cell = {slot, q_env_epoch};
    for (name_path above = path; above.count > 1 && !entries_known;) {
        --above.count;
        tal_t** holder = variable_slot(above, true);
        entries_known = !holder || !is_namespace(*holder);
    }
    return *slot;
}

tal_t* q_env_cell_fill_to_look(q_env_cell* cell, int64_t name) {
    tal_t** slot = env && name >= 0 && name != env->dot ? variable_slot(path_of(name), true) : nullptr;
    if (!slot || !is_namespace(*slot)) return q_env_cell_fill(cell, name);
    *cell = {slot, ~q_env_epoch};
    return *slot;
}
void q_env_keeps(const tal_t* looked_at) {
    if (looked_at && is_namespace(looked_at)) ++q_env_epoch;
}

bool q_env_leads_into(const tal_t* dict) { return entries_known || is_namespace(dict); }

bool q_env_bind(int64_t name, tal_t* value) {
    ref old;
    return !write(name, value, true, &old);
}

failure q_env_set(int64_t name, tal_t* value) {
    if (!value) return q_env_unbind(name);
    const ref own = copied_table(value);
    if (own.failed()) return q_err(Q_ERR_WSFULL);
    if (own) value = own;
    if (name == env->dot) return assign_root(value);
    // A new name in a library's namespace loads the library first.
    if (q_registry_sealed() && !is_plain(name) && !q_env_peek(name)) (void)load_library(name);
    ref old;
    if (failure problem = write(name, value, false, &old)) return problem;
    announce(name, value, old);
    return {};
}

failure q_env_cell_set(q_env_cell* cell, int64_t name, tal_t* value) {
    if (cell->epoch == q_env_epoch && (value->type != TAL_TABLE || !q_type_is_mounted(value))) {
        ref old = swap_in(cell->slot, value);
        announce(name, value, old);
        return {};
    }
    if (failure problem = q_env_set(name, value)) return problem;
    q_env_cell_find(cell, name);
    return {};
}

tal_t** q_env_cell_find(q_env_cell* cell, int64_t name) {
    // A restricted request asks each time.
    if (!env || name < 0 || name == env->dot || tal_eval_get_restricted()) return nullptr;
    const name_path path = path_of(name);
    target t;
    if (!locate(path, false, &t) || is_guarded(t.top == &env->spaces, *t.segments)) return nullptr;
    if (q_env_on.refuses && name == q_env_on.setting) return nullptr;
    if (t.top != &env->spaces && q_registry_sealed() && q_registry_locked(*t.segments)) return nullptr;
    // The slot is ours while its namespaces are held by nobody else, and we hear when they are handed out.
    const tal_t* dict = *t.top;
    for (size_t i = 0; i < t.count && is_namespace(dict) && is_unshared(dict); ++i) {
        tal_t** slot = slot_in(dict, t.segments[i]);
        if (!slot) break;
        if (i + 1 == t.count) return *cell = {slot, q_env_epoch}, slot;
        dict = *slot;
    }
    return nullptr;
}

failure q_env_unbind(int64_t name) {
    if (text_of(name).empty() || name == env->dot) return {};
    const name_path path = path_of(name);
    target t;
    if (!locate(path, false, &t)) return {};
    if (is_refused(t, nullptr)) return q_err(Q_ERR_ACCESS);
    if (is_locked(t, nullptr)) return q_name_refused(name);
    ref old;
    if (tal_t** slot = slot_under(*t.top, t.segments, t.count)) {
        old = share(*slot);
        if (failure problem = replace(*t.top, without(t.top->share(), t.segments, t.count))) return problem;
        ++q_env_epoch;
    }
    if (q_env_on.changed) q_env_on.changed(name);
    if (old && q_env_on.replaced) q_env_on.replaced(name, nullptr, old);
    return {};
}

// What a restricted request makes of a value may be refused, and then the old one must still be there.
bool q_env_take(int64_t name, const tal_t* value) { return !tal_eval_get_restricted() && take(name, value); }

void q_env_bind_native(const char* name, ref fn, int arity) {
    if (fn.failed()) return;
    const int64_t sym = tal_sym_intern(name);
    auto row = std::find_if(env->natives.begin(), env->natives.end(), [&](const native& n) { return n.name == sym; });
    if (row == env->natives.end()) row = env->natives.insert(row, native{sym, ref(), 0});
    row->arity = arity;
    row->fn = std::move(fn);
    q_env_bind(sym, row->fn);
}

int64_t q_env_native_name(const tal_t* fn, int* arity) {
    if (!env) return -1;
    for (const native& n : env->natives) {
        if (n.fn.get() != fn) continue;
        *arity = n.arity;
        return n.name;
    }
    return -1;
}

tal_t* q_env_native_get(std::string_view name, int arity) {
    if (!env) return nullptr;
    const int64_t sym = tal_sym_find(name);
    for (const native& n : env->natives) {
        if (n.name == sym && (arity < 0 || arity == n.arity)) return n.fn;
    }
    return nullptr;
}

tal_t* q_env_dotq(int64_t name) {
    if (!env) return nullptr;
    tal_t** ns = slot_in(env->spaces, env->dotq);
    tal_t** slot = ns ? slot_in(*ns, name) : nullptr;
    return slot ? *slot : nullptr;
}

namespace {

// Where the variables are that verbs were given by name: inserts come in long runs, into a few tables in turns.
struct known_handle {
    int64_t name = -1;
    q_env_cell cell;

    bool is(int64_t n) const { return name == n && cell.epoch == q_env_epoch; }
};
thread_local constinit known_handle known_handles[64]; // the parts of dotted names have numbers between theirs
known_handle& known_as(int64_t name) { return known_handles[uint64_t(name) % std::size(known_handles)]; }

bool has_typed_columns(const tal_t* v) {
    if (v->type == TAL_DICT) return has_typed_columns(tal_dict_keys(v)) && has_typed_columns(tal_dict_vals(v));
    if (v->type != TAL_TABLE) return false;
    for (int64_t i = 0; i < tal_table_ncols(v); ++i) {
        if (tal_table_get_col_idx(v, i)->type == TAL_LIST) return false;
    }
    return true;
}

} // namespace

tal_t* q_env_handle_get(int64_t name) {
    if (const known_handle& last = known_as(name); last.is(name) && !is_namespace(*last.cell.slot))
        return *last.cell.slot;
    handle_scope scope;
    if (is_reached_by_scope(name)) return q_env_get(name);
    const name_path ctx = context_path(env->ctx);
    tal_t** ns = slot_under(env->spaces, ctx.segments(), ctx.count);
    tal_t** slot = ns ? slot_in(*ns, name) : nullptr;
    return slot ? handed_out(*slot) : nullptr;
}

tal_t* q_env_handle_read(int64_t name) {
    tal_t* value = q_env_handle_get(name);
    if (q_carrier(value) != Q_VIEW || !q_env_on.view_value) return value;
    const ref current = q_env_on.view_value(share(value)); // the view keeps it
    return current.failed() ? nullptr : current.get();
}

bool q_env_handle_take(int64_t name, const tal_t* value, bool for_rows) {
    if (tal_eval_get_restricted() && !(for_rows && has_typed_columns(value))) return false;
    if (const known_handle& last = known_as(name); last.is(name) && *last.cell.slot == value) {
        ref taken = swap_in(last.cell.slot, &__tal_null);
        return true;
    }
    handle_scope scope;
    return take(q_env_fullname(name, nullptr), value);
}
bool q_env_handle_bind(int64_t name, tal_t* value) {
    handle_scope scope;
    return q_env_bind(name, value);
}
failure q_env_handle_set(int64_t name, tal_t* value) {
    handle_scope scope;
    if (!value) return q_env_set(name, value);
    known_handle& last = known_as(name);
    if (last.name != name) last = {name, {}};
    return q_env_cell_set(&last.cell, name, value);
}
bool q_env_handle_at_hand(int64_t name) { return known_as(name).is(name); }
void q_env_handle_changed(int64_t name) {
    if (q_env_on.changed) q_env_on.changed(name);
}
tal_t** q_env_handle_quiet(int64_t name) {
    const known_handle& last = known_as(name);
    return last.name == name && !tal_eval_get_restricted() ? q_env_cell_quiet(last.cell) : nullptr;
}
std::optional<ref> q_env_handle_resolve(int64_t name) {
    handle_scope scope;
    const int floor = q_frame_floor(-1);
    std::optional<ref> value = q_env_resolve(q_env_fullname(name, nullptr));
    q_frame_floor(floor);
    return value;
}

std::optional<ref> q_env_ns_view(int64_t name) {
    tal_t* v = q_env_get(name); // which knows that a namespace is handed out
    if (q_type_is_dict(v)) return share(v);
    return std::nullopt;
}

bool q_env_ns_exists(int64_t name) { return is_namespace(q_env_get(name)); }

std::optional<ref> q_env_ns_names(int64_t ns, int kind) {
    const std::optional<ref> space = ns > 0 ? q_env_ns_view(ns) : env->root.share();
    if (!space || !is_namespace(*space)) return std::nullopt;
    const tal_t* dict = *space;
    std::vector<int64_t> names;
    const tal_t *keys = tal_dict_keys(dict), *values = tal_dict_vals(dict);
    for (int64_t i = 1; i < keys->len; ++i) {
        if (is_of_kind(tal_items(values)[i], kind)) names.push_back(tal_sym_at(keys, i));
    }
    std::sort(names.begin(), names.end(), [](int64_t a, int64_t b) { return text_of(a) < text_of(b); });
    return symbol_vector(names);
}

ref q_env_ns_roster() {
    std::vector<int64_t> names;
    const tal_t *keys = tal_dict_keys(env->spaces), *values = tal_dict_vals(env->spaces);
    for (int64_t i = 1; i < keys->len; ++i) {
        const std::string_view name = text_of(tal_sym_at(keys, i)).substr(1);
        if (name != "z" && name != "duckdb" && is_namespace(tal_items(values)[i]))
            names.push_back(tal_sym_intern(name));
    }
    return symbol_vector(names);
}

int64_t q_env_ctx() { return env ? env->ctx : 0; }
void q_env_ctx_set(int64_t ctx) {
    if (std::exchange(env->ctx, ctx) != ctx) ++q_env_epoch;
}
int64_t q_env_scope_ctx() { return env ? scope_in_force() : 0; }

int64_t q_env_qualify(int64_t ctx, int64_t name) {
    if (ctx <= 0 || ctx == env->dot) return name;
    const std::string text = std::string(text_of(ctx)) + '.' + std::string(text_of(name));
    return text.size() > max_qualified ? -1 : tal_sym_intern(text);
}

int64_t q_env_fullname(int64_t name, int64_t* ns) {
    int64_t full = name;
    if (!text_of(name).empty() && is_plain(name) && context_path(scope_in_force()).count) {
        const int64_t qualified = q_env_qualify(scope_in_force(), name);
        if (qualified >= 0) full = qualified;
    }
    if (ns) {
        const size_t last = text_of(full).rfind('.');
        *ns = last == std::string_view::npos || !last ? env->dot : tal_sym_intern(text_of(full).substr(0, last));
    }
    return full;
}

bool q_env_ident_ok(std::string_view text) { return tal_is_name(text); }

bool q_env_ctx_ok(std::string_view text) {
    for (int n = 0; n < max_ctx_segments; ++n) {
        const size_t end = std::min(text.find('.'), text.size());
        if (!q_env_ident_ok(text.substr(0, end))) return false;
        if (end == text.size()) return true;
        text.remove_prefix(end + 1);
    }
    return false;
}
