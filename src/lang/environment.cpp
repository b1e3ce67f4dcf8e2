// Names find their place through one table. Places never move: what is lowered once reads them without a search.
#include "lang/environment.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "lang/evaluate.h"
#include "lang/run_state.h"
#include "ops/joins/link.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// Global names live in one table of places, and `bind` alone fills or empties a place. A dotted
// name is set by rebuilding the dictionary of its first segment in `with_entry` and binding that
// again. Readers try the whole name first and then walk from the first segment. `tal_env_init` has
// to come first, as the functions that use the table do not ask whether it exists, except
// `tal_env_destroy`.
constexpr int64_t most_names = 8192;
constexpr std::string_view roots[] = {".sys",   ".os",  ".io",  ".ipc", ".attr", ".col", ".csv",  ".db", ".fs",
                                      ".graph", ".idx", ".log", ".qdb", ".repl", ".sym", ".time", ".q"};

// Adding at the end of a deque moves no element, so the addresses in `by_name` and in lowered code
// stay good. The lock covers finding and adding a place, not reading or changing its value.
struct environment {
    std::deque<talric_global> places;
    std::unordered_map<int64_t, talric_global*> by_name;
    int64_t bound = 0, next = 0;
    tal_t* (*links_before)(int64_t);
    std::mutex changing; // functions of `pmap` may name what nobody has named yet
};
environment* names;

failure bind(int64_t name, tal_t* value) {
    talric_global* place = tal_env_global(name);
    if (!place) return tal_oom();
    if (!value) {
        if (place->value) --names->bound;
        talric_let_go(std::exchange(place->value, ref()));
        return {};
    }
    if (!place->value) {
        if (names->bound == most_names) return tal_oom();
        ++names->bound;
        // A name that is bound over its old value keeps its age; one that was unbound in between
        // becomes the youngest.
        place->since = names->next++;
    }
    talric_let_go(std::exchange(place->value, share(value)));
    return {};
}

std::span<const int64_t> segments(int64_t name) {
    const int64_t* ids;
    const int n = tal_sym_segs(name, &ids);
    return {n ? ids : nullptr, size_t(n)};
}

ref no_dictionary() { return tal_error("type", nullptr); }
bool is_empty(const tal_t* dict) { return tal_dict_len(dict) == 0; }

// `held` with an entry under the rest of a path; absent when nothing is left in it.
ref with_entry(tal_t* held, std::span<const int64_t> path, tal_t* value) {
    // Each level puts the result of the next under its own key: for the path b, c and the value 5
    // with nothing held, the end gives 5, then come {c: 5} and {b: {c: 5}}.
    if (path.empty()) return share(value);
    if (held && held->type != TAL_DICT) return no_dictionary();
    tal_t* inner = held ? tal_dict_probe_sym_borrowed(held, path[0]) : nullptr;
    if (!value && !inner) return share(held);
    ref entry = with_entry(inner, path.subspan(1), value);
    if (entry.failed()) return entry;
    if (entry) {
        return tal_dict_upsert_sym(held ? share(held) : tal_dict_new(tal_vec_new(TAL_SYM, 1), tal_list_new(1)), path[0],
                                   entry);
    }
    const ref key = tal_sym(path[0]);
    ref rest = tal_dict_remove(share(held), key);
    // An emptied dictionary is absent to the level above, which then removes its key too.
    // Unbinding `a.b.c` where c is all there is clears b and in the end unbinds `a`.
    return rest.failed() || !is_empty(rest) ? std::move(rest) : ref();
}

} // namespace

// The words go through `bind`, since `tal_env_set` refuses names in reserved namespaces.
void tal_env_init(const tal_t* builtins) {
    names = new environment;
    names->links_before = std::exchange(tal_link_lookup, [](int64_t name) { return tal_env_get(name); });
    for (int64_t i = 0; i < tal_dict_len(builtins); ++i) {
        const int64_t name = tal_sym_at(tal_dict_keys(builtins), i);
        tal_t* word = tal_items(tal_dict_vals(builtins))[i];
        // Under its whole name, and where its namespace has it.
        failure problem = bind(name, word);
        if (const std::span path = segments(name); !path.empty() && !problem) {
            ref root = with_entry(tal_env_global(path[0])->value, path.subspan(1), word);
            problem = root.failed() ? failure(std::move(root)) : bind(path[0], root);
        }
    }
}

void tal_env_destroy() {
    if (!names) return;
    // The lookup goes back before the table is deleted, because the one set by `tal_env_init`
    // reads it.
    tal_link_lookup = names->links_before;
    delete std::exchange(names, nullptr);
}

// Asking is enough to make a place. It stays unbound and does not count toward `most_names` until
// `bind` gives it a value.
talric_global* tal_env_global(int64_t name) {
    const std::lock_guard lock(names->changing);
    talric_global*& place = names->by_name[name];
    if (!place) place = &names->places.emplace_back(talric_global{name});
    return place;
}

int64_t tal_env_root(int64_t name) {
    const std::span path = segments(name);
    return path.size() > 1 ? path[0] : name;
}

tal_t* tal_env_get(int64_t name) {
    if (tal_t* whole = tal_env_global(name)->value) return whole;
    const std::span path = segments(name);
    tal_t* at = path.empty() ? nullptr : tal_env_global(path[0])->value.get();
    for (size_t i = 1; at && i < path.size(); ++i) at = tal_container_probe_sym(at, path[i]);
    return at;
}

// For each segment a link is tried first, then an entry, then a global unary word called on the
// value so far. The answer is where the next segment starts. An error from a link is returned as
// it is, while a word that fails counts as no meaning.
std::optional<ref> tal_env_follow(ref at, int64_t name) {
    for (const int64_t segment : segments(name).subspan(1)) {
        std::optional<ref> next;
        if (is_link(at)) next = link_deref(at, segment);
        if (next && next->failed()) return next;
        if (!next) {
            if (tal_t* entry = tal_container_probe_sym(at, segment)) next = share(entry);
        }
        if (!next) {
            tal_t* word = tal_env_global(segment)->value;
            if (!word || word->type != TAL_UNARY) return std::nullopt;
            next = call_fn1(word, at);
            if (next->failed() || !*next) return std::nullopt;
        }
        at = std::move(*next);
    }
    return at;
}

std::optional<ref> tal_env_resolve(int64_t name) {
    if (tal_t* whole = tal_env_global(name)->value) return share(whole);
    const std::span path = segments(name);
    tal_t* root = path.empty() ? nullptr : tal_env_global(path[0])->value.get();
    return root ? tal_env_follow(share(root), name) : std::nullopt;
}

ref tal_env_with(tal_t* root, int64_t name, tal_t* value) { return with_entry(root, segments(name).subspan(1), value); }

failure tal_env_set(int64_t name, tal_t* value) {
    if (tal_sym_is_reserved(name)) return TAL_ERR_RESERVE;
    const std::span path = segments(name);
    if (path.empty()) return bind(name, value);
    tal_t* held = tal_env_global(path[0])->value;
    if (!held && !value) return {};
    // The new root is complete before `bind` touches the place, so a failure on the way leaves the
    // old value bound.
    const ref root = with_entry(held, path.subspan(1), value);
    return root.failed() ? failure(root.share()) : bind(path[0], root);
}

// `.sys` and `.sys.x` are reserved but `.system` is not: behind the root the text must end or go
// on with a dot.
bool tal_sym_is_reserved(int64_t name) {
    const std::string_view text = tal_sym_text(name);
    return text.starts_with('.') && std::any_of(std::begin(roots), std::end(roots), [&](std::string_view root) {
               return text.starts_with(root) && (text.size() == root.size() || text[root.size()] == '.');
           });
}

ref tal_env_list(int64_t most) {
    std::vector<const talric_global*> bound;
    for (const talric_global& place : names->places) {
        if (place.value) bound.push_back(&place);
    }
    std::sort(bound.begin(), bound.end(), [](auto* a, auto* b) { return a->since < b->since; });
    // A negative limit turns into a huge unsigned number and so keeps all.
    bound.resize(std::min<size_t>(bound.size(), size_t(most)));
    ref keys = tal_vec_new(TAL_SYM, int64_t(bound.size())), values = tal_list_new(int64_t(bound.size()));
    for (const talric_global* place : bound) {
        keys = tal_vec_append(std::move(keys), &place->name);
        values = tal_list_append(std::move(values), place->value);
    }
    return tal_dict_new(std::move(keys), std::move(values));
}

// A symbol is followed to what it names.
ref tal_resolve_value(ref x) {
    // This is one step only: a symbol bound to another symbol gives that symbol, and an unbound
    // one gives null, not an error.
    if (x->type == -TAL_SYM) {
        tal_t* meant = tal_env_get(x->i64);
        return meant ? share(meant) : tal_null();
    }
    return x;
}
