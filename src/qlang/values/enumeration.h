// Enumerations: positions into a domain, which is the global named by a symbol. The domain is a list
// of symbols or a table, and may change or be absent after the enumeration was made.
//
// A vector's letter of attribute lies in the top byte of the word that holds the domain.
#pragma once

#include <optional>

#include "ops/items/result_type.h"
#include "ops/rows/column.h"
#include "qlang/values/type_letters.h"

inline bool q_enum_is(const tal_t* x) { return x && (x->type == TAL_ENUM || x->type == -TAL_ENUM); }
inline int64_t q_enum_domain(const tal_t* enumeration) { return tal_enum_domain(enumeration); }
inline bool q_is_symbols(const tal_t* x) { return x->type == TAL_SYM || x->type == -TAL_SYM; }
char q_enum_attr(const tal_t* x); // 0 for slices and other values
bool q_enum_attr_set(tal_t* x, char letter);

enum q_enum_kind { Q_ENUM_UNBOUND, Q_ENUM_SYMBOLS, Q_ENUM_KEYED, Q_ENUM_KEYED_WIDE, Q_ENUM_TABLE, Q_ENUM_OTHER };
// `values` receives the symbols, or the single key column.
q_enum_kind q_enum_domain_kind(int64_t domain, tal_t** values = nullptr);
// Whether a table has a column over the variable of this name. What is then written to it may be looked up there,
// so the table has to stay in its variable while it changes.
bool q_enum_leads_to(const tal_t* table, int64_t name);

ref q_enum_stamp(ref positions, int64_t domain); // longs, also within lists, become an enumeration
ref q_enum_positions(const tal_t* enumeration);  // a long or longs
ref q_enum_val_image(tal_t* enumeration);        // the values it stands for, else its positions
// From now on a position behind the end of this domain is 'corrupt when its value is asked for, and no null: a file that
// does not say how long its list was may have lost some of it.
void q_enum_doubt(int64_t domain);
ref q_enum_decay(tal_t* enumeration); // the same; 'name when the domain is not there
inline ref q_enum_plain(tal_t* x) { return q_enum_is(x) ? q_enum_decay(x) : share(x); }
std::optional<ref> q_enum_deref(tal_t* enumeration, int64_t column); // a column of the table it refers to

ref q_enum_null_col(int64_t domain, int64_t n);
// Symbols as an enumeration over the same domain, to search for: what the domain lacks is a position that no item has. Nothing for what are no symbols, and where a
// null is among them, which may have a place or none.
std::optional<ref> q_enum_sought(const tal_t* enumeration, tal_t* symbols);
// `=` and `<>` with symbols, or without an operation `in`; nothing when the operands are others.
std::optional<ref> q_enum_cmp(tal_t* a, tal_t* b, std::optional<tal_op> op);
char q_enum_meta_f(const tal_t* column, int64_t* domain); // type letter when the domain is a table, else 0
