// Providers: connections with names of their own (qlang/values/provided_names.h says how they look), which open again
// when they broke. What a kind of provider can do are q functions, found by name when they are needed:
//
//   .vl.i.q.get   .duckdb.get   .kafka.get
//
// Each is given the provider's token first: a handle for a q process, for others whatever their `i.open` answered.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "qlang/io/net/connections.h"
#include "qlang/values/provided_names.h"

struct q_provider {
    int handle = -1; // reserved, so that nothing else has the number
    q_vl_kind kind = Q_VL_NONE;
    int64_t alias = 0, spec = 0; // symbols
    int64_t opened = 0;          // nanoseconds since 2000
    ref token;
    ref argument;                       // what it was opened with, to open it again
    std::string directory;              // and where we were then
    std::weak_ptr<q_connection> socket; // of a q process
    bool pinned = false;                // made by the program itself: stays

    bool is_q() const { return kind <= Q_VL_QSPAWN; }
    bool is_open() const;
};
using q_provider_ref = std::shared_ptr<q_provider>;

void q_provider_start();
void q_provider_end();

std::vector<q_provider_ref> q_provider_all();
q_provider_ref q_provider_find(int64_t handle);
q_provider_ref q_provider_find(q_vl_kind kind, std::string_view alias);

ref q_provider_hopen(std::string_view text, tal_t* argument); // its name
ref q_provider_hclose(const q_provider_ref& p);
ref q_provider_hclose_name(int64_t name);
ref q_provider_apply(int64_t handle, tal_t* x); // a negative handle does not wait
ref q_provider_sym_apply(int64_t name, tal_t** args, int64_t n);

// A connection that the program made itself. Answers its name.
ref q_provider_register_internal(q_vl_kind kind, std::string_view alias, tal_t* token);
// What a handle or a name stands for, to functions of this kind of provider; null for anything else.
ref q_provider_token(const tal_t* x, q_vl_kind kind);

// ---- their tables ----

void q_provider_tables_start();
void q_provider_vl_register();

// The provider of a valid name, connected: opened again when it was closed.
failure q_provider_live(const q_vl_spec& spec, q_provider_ref* out);
std::optional<ref> q_provider_hook(const q_provider& p, std::string_view name); // nothing when it is not defined
ref q_provider_call(const q_provider& p, std::string_view hook, std::initializer_list<tal_t*> args); // behind the token
ref q_provider_bind(const q_provider& p, int64_t table, int64_t name, bool afresh = false); // a table's carrier

ref q_provider_carrier(int64_t name, bool afresh); // of `:vl:kind:alias:table/`
ref q_provider_carrier_count(tal_t* carrier);
ref q_provider_carrier_meta(tal_t* carrier);
ref q_provider_carrier_keys(tal_t* carrier); // the names of its key columns
// The whole table, when x is a carrier, the name of one, or the name of a table over there.
std::optional<ref> q_provider_from_table(tal_t* x);
// The same for the arguments of `?`: the query runs over there. Nothing when it has to run here.
std::optional<ref> q_provider_qsql_push(tal_t** args, int64_t n);
ref q_provider_write(int64_t name, tal_t* rows, bool upsert);
ref q_provider_key(int64_t name);                         // a table's columns, a provider's tables
ref q_provider_load(std::string_view text, tal_t* names); // `\l`: the tables become variables
