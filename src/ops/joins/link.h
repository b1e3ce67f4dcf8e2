// Link columns: whole numbers that are rows of another table, which is known by its name. The table is looked up
// at every use, so a name that gets another table takes its links along.
//
// The vector has TAL_ATTR_LINK, and the name's symbol in word[1].
#pragma once

#include <optional>

#include "vec/vec.h"

// What a name stands for, borrowed; null when nothing. Installed by the language that has the globals.
extern tal_t* (*tal_link_lookup)(int64_t name);

inline const tal_t* link_owner(const tal_t* v) { return tal_is_slice(v) ? v->parent : v; }
inline bool is_link(const tal_t* v) {
    return v && (v->type == TAL_I32 || v->type == TAL_I64) && (link_owner(v)->attrs & TAL_ATTR_LINK);
}
inline int64_t link_target(const tal_t* v) { return int64_t(link_owner(v)->word[1]); }

ref link_attach(ref&& v, int64_t target);
ref link_detach(ref&& v);
// A column of the table at the linked rows, null where there is no such row. Nothing when the table has no such column.
std::optional<ref> link_deref(const tal_t* v, int64_t column);
