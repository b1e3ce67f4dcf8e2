// talric's global names. A dotted one such as `a.b.c` is an entry in a dictionary in a dictionary, which the name `a`
// holds; the engine's own words may be found either way.
#pragma once

#include <optional>

#include "mem/error.h"

// What a name is bound to. It stays where it is as long as the language lives, so code keeps its address.
struct talric_global {
    int64_t name;
    ref value;          // absent: not bound
    int64_t since = -1; // when it was bound, among all that were
};

void tal_env_init(const tal_t* builtins); // binds the engine's words: a dictionary by name
void tal_env_destroy();

// One whole name, also where it has dots. Null without memory.
talric_global* tal_env_global(int64_t name);

int64_t tal_env_root(int64_t name); // `a` for `a.b.c`
tal_t* tal_env_get(int64_t name);   // borrowed, through dictionaries and tables; null when there is none
// The same, and what else a dotted name can mean: `row.owner` through a link, `x.max` for `(max x)`.
std::optional<ref> tal_env_resolve(int64_t name);
// The segments of a dotted name from the second on, starting at a value.
std::optional<ref> tal_env_follow(ref from, int64_t name);

// A value that is absent unbinds. Fails with "reserve" for a name in one of the engine's own namespaces, "type" where
// a name on the way holds no dictionary, "oom" beyond 8,192 names. Then nothing has changed.
failure tal_env_set(int64_t name, tal_t* value);
// What the first segment's value becomes when the rest of the name gets a value: other holders keep the old one.
ref tal_env_with(tal_t* root, int64_t name, tal_t* value);
bool tal_sym_is_reserved(int64_t name);

ref tal_env_list(int64_t most); // a dictionary of what is bound, the oldest first
