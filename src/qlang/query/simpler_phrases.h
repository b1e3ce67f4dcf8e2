// What a phrase says, put so that the engine sees more of it and less is done for each group.
#pragma once

#include "qlang/query/scope.h"

// The lambda that stands at the head of a call, if it is one expression of its parameters; else null. What a restricted client
// wrote runs with that client's rights, so it has to be called.
ref q_plain_lambda(const tal_t* head, size_t arguments);

// The phrase with what functions of one's own say in the place of their calls: `vwap[w;p]` is `(sum w*p)%sum w` after
// vwap:{(sum x*y)%sum x}. Null where there is none, or where one does more than that.
ref q_unfolded(tal_t* phrase, const q_source& source);

// The phrase with each item chosen or not where it stands, in the place of rows that `where` finds: `sum v where c` as
// `sum ?[c;v;0N]`. Null where there is no such total, and for few rows.
ref q_chosen_by_row(tal_t* phrase, q_scope& scope, bool of_all_rows);

// The values, one for each group, of a total of rows that `where` finds in it, such as `dev v where c`. Nothing for other
// phrases.
std::optional<ref> q_by_choice(const tal_t* phrase, q_scope& scope, const q_groups& groups);

// A built-in word that changes nothing, runs nothing, and always says the same of these arguments.
bool q_is_quiet_word(const tal_t* f, std::span<tal_t* const> args, const q_source& source);
// The same of a function as it stands before `each` or an iterator: such a word, a projection of one, a lambda of them.
bool q_is_quiet_function(const tal_t* f, std::span<tal_t* const> args, const q_source& source);
// Whether it consists of words that change nothing and of what is looked up in variables.
bool q_is_quiet(const tal_t* phrase, const q_source& source);

// The phrase with the value of each part that no row decides: of (distinct t`s)#s!f the list of symbols.
ref q_settled(tal_t* phrase, q_scope& scope);
