// Names of connections, and of the tables behind them:
//
//   :vl:kind:alias          a provider: another q process, a worker, a database, a broker
//   :vl:kind:-alias         the same, and what it is sent is not waited for
//   :vl:kind:alias:table/   a table over there
//
// For such a table q holds a carrier, a dictionary of its column names to its name. Verbs on tables take it for the
// table, and ask the provider.
#pragma once

#include <string>

#include "qlang/values/type_letters.h"

enum q_vl_kind : uint8_t { Q_VL_NONE, Q_VL_Q, Q_VL_QFORK, Q_VL_QSPAWN, Q_VL_DUCKDB, Q_VL_KAFKA, Q_VL_UNKNOWN };
inline constexpr std::string_view q_vl_kinds[] = {"", "q", "qfork", "qspawn", "duckdb", "kafka"};

struct q_vl_spec {
    q_vl_kind kind = Q_VL_NONE; // of a text that does not begin with `:vl:`; any other must be valid, or is refused
    std::string_view alias, table;
    bool valid = false, async = false;

    bool names_provider() const { return valid && table.empty(); }
    bool names_table() const { return valid && !table.empty(); }
};
q_vl_spec q_handles_vl(std::string_view text);
inline bool q_is_vl(const tal_t* x) { return x && x->type == -TAL_SYM && tal_sym_text(x->i64).starts_with(":vl:"); }
std::string q_vl_text(q_vl_kind kind, std::string_view alias, std::string_view table = {});
int64_t q_handles_vl_neg(int64_t name); // with the mark for not waiting, or without it again; -1 for no provider

inline bool q_provider_carrier_is(const tal_t* x) {
    return x && x->type == TAL_DICT && q_type_coord_kind(x) == Q_STORED_PROVIDER;
}
ref q_provider_flip(tal_t* names, int64_t table); // the carrier
ref q_provider_unflip(tal_t* carrier);            // a plain dictionary of the same

// What the rooms below those of the connections ask of providers. Set at the start.
struct q_provided_access {
    ref (*fetch)(tal_t* carrier); // the table itself
    ref (*get)(int64_t name);     // the carrier of a table
    ref (*find)(int64_t name);    // the same, where nobody wonders that there is none
    ref (*set)(int64_t name, tal_t* value);
    ref (*remove)(int64_t name);
};
extern q_provided_access q_provided;

// The table itself where a carrier stands for it; anything else as it is.
inline ref q_provided_table(tal_t* x) { return q_provider_carrier_is(x) ? q_provided.fetch(x) : share(x); }
// What another process, or a journal, is to get of x: a message may hold tables, whose names mean others there or none.
ref q_provided_to_send(tal_t* x);
