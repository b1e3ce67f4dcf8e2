// Reading and amending values by index: `x[i;j]`, `x . i`, `@[x;i;f;y]`. One walk serves every
// depth: an atom selects, a list maps, an elided index takes every item.
#pragma once

#include <optional>
#include <span>

#include "mem/ref.h"

using q_path = std::span<tal_t* const>; // indexes, the outermost first

ref q_index_at(tal_t* x, tal_t* const* path, int64_t n); // an absent index or `::` is an elided one
inline ref q_index_at(tal_t* x, tal_t* i) { return q_index_at(x, &i, 1); }

// `lists[;at]`, from the end where `at` is negative. Nothing where they are no vectors of one type, or no texts.
std::optional<ref> q_item_of_each(const tal_t* lists, int64_t at);

bool q_is_step(const tal_t* dict); // which answers for an absent key with the last one below it
// The positions of keys among a dictionary's: a long or longs, the count of the keys where absent.
ref q_dict_positions(tal_t* dict, tal_t* keys);
ref q_dict_find_keys(tal_t* dict, tal_t* keys);       // the same for what is a list of keys, whatever they are
bool q_index_is_one_key(const tal_t* dict, tal_t* i); // a list is a list of keys, unless a key is a list itself
// Whether symbols mean the value columns of a keyed table, since none of its keys can be one.
bool q_index_names_columns(const tal_t* x, const tal_t* i);

bool q_index_elided(const tal_t* i); // absent or `::`
bool q_index_counts(int type); // whole numbers, times and single bytes are positions; floats, symbols and GUIDs are not

int64_t q_index_rank(const tal_t* x);  // how deep lists nest, as far as the first items tell
int64_t q_index_depth(const tal_t* x); // the same where atoms may come first, as in ("x";"yz")
bool q_index_is_nested(const tal_t* x);

// q_index_amend of run/amend.h, which installs itself here.
inline ref (*q_amend_below)(ref&& x, tal_t* const* path, int64_t n, tal_t* f, tal_t* y) = nullptr;

// `x,:y`: in place where it can be, on the same terms.
ref q_join_amend(ref&& x, tal_t* y);
