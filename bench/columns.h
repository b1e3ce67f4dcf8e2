// Columns made of formulas, so that DuckDB can make the same rows.
#pragma once

#include <string>
#include <vector>

#include "duckdb.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/sym.h"
#include "vec/vec.h"

constexpr uint64_t scatter(uint64_t i) { return i * 2654435761 % 4294967291; }

// f(i) is the item of row i: for symbols one of their numbers, in an Item of 32 bits.
template <class Item, class F>
ref column(int8_t type, int64_t rows, F&& f) {
    ref out = tal_column_new(type, rows);
    (void)parallel_range(rows, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) tal_data<Item>(out)[i] = Item(f(uint64_t(i)));
    });
    return out;
}

inline void add_column(ref& table, const char* name, const ref& column) {
    table = tal_table_add_col(std::move(table), tal_sym_intern(name), column);
}

// s0, s1 ..., here and as a type `syms` over there, where `scatter` is defined too.
inline std::vector<int64_t> make_symbols(duckdb& peer, int count) {
    std::vector<int64_t> symbols;
    for (int i = 0; i < count; ++i) symbols.push_back(tal_sym_intern("s" + std::to_string(i)));
    peer.run("create type syms as enum (select 's'||i from range(" + std::to_string(count) + ") r(i))");
    peer.run("create macro scatter(i) as (i*2654435761)%4294967291");
    return symbols;
}

// A table of sym, id, price and size; over there it is called t.
inline ref make_trades(duckdb& peer, int64_t rows) {
    const std::vector<int64_t> symbols = make_symbols(peer, 1000);
    ref t = tal_table_new(4);
    add_column(t, "sym", column<uint32_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 1000]; }));
    add_column(t, "id", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i + 3) % 1'000'000; }));
    add_column(t, "price",
               column<double>(TAL_F64, rows, [](uint64_t i) { return double(scatter(i + 13) % 100'000) / 1000; }));
    add_column(t, "size", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i + 7) % 1000; }));
    peer.run("create table t as select ('s'||(scatter(i)%1000))::syms sym,(scatter(i+3)%1000000)::bigint id,"
             "((scatter(i+13)%100000)/1000.0)::double price,(scatter(i+7)%1000)::bigint size from range(" +
             std::to_string(rows) + ") r(i)");
    return t;
}
