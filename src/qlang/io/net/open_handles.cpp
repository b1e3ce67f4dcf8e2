// Sockets, files and providers are kept in three places. Here they become rows of one kind, sorted by handle, and every
// answer is a choice of their columns.
#include "qlang/io/net/open_handles.h"

#include <algorithm>
#include <functional>

#include "qlang/io/net/handles.h"
#include "qlang/io/net/providers.h"
#include "qlang/values/globals.h"
#include "qlang/values/tables.h"
#include "vec/vec.h"

namespace {

// Only the data pointer and the count are passed on, so T has to be as wide as one element of
// `type`: int32_t for TAL_I32, int64_t for symbols and timestamps, one byte for TAL_B8.
template <class T>
ref items(int8_t type, const std::vector<T>& from) {
    return tal_vec_from_raw(type, from.data(), int64_t(from.size()));
}

// The highest byte comes first, so the address has to be in host order: 0x7F000001 gives
// 127.0.0.1. Shift 0 is the last part and gets no dot behind it.
std::string dotted(uint32_t address) {
    std::string text;
    for (int shift : {24, 16, 8, 0}) text += std::to_string(address >> shift & 255) + (shift ? "." : "");
    return text;
}

// What `.vl.i.conns` says of a handle, column by column. Symbols are their ids, and 0 is the empty one.
struct connection_row {
    // Fields with a default may be left out by a source that has nothing to say of them. `handle`,
    // `kind`, `outbound` and `opened` have none and would quietly become 0, so each source below
    // sets them.
    int32_t handle;
    int64_t spec = 0, kind, protocol = 0, family = 0;
    uint8_t compressed = 0;
    // INT64_MIN is q's null long. Files and providers keep it, which tells "has no queue" from the
    // 0 of a socket that has nothing waiting.
    int64_t messages = INT64_MIN, bytes = INT64_MIN; // queued
    uint8_t outbound;
    int64_t user = 0;
    std::string address;
    int64_t provider = 0, alias = 0, opened;
    bool is_open = true;
    // The null int. The column `owned` is derived from this one: it is true just where pid is
    // above 0.
    int32_t pid = INT32_MIN;
};

// A connection gets its `out` with the first thing it has to send, so without one the count of
// messages is 0. Counting them takes the locks of the outflow, and so may wait while the other
// thread is sending.
std::vector<connection_row> connection_rows() {
    std::vector<connection_row> rows;
    for (const q_connection_ref& c : q_ipc_all())
        rows.push_back({.handle = c->handle,
                        .kind = tal_sym_intern("socket"),
                        .protocol = tal_sym_intern(c->web ? "ws" : "q"),
                        .family = tal_sym_intern(c->local_socket ? "unix" : "tcp"),
                        .messages = c->out ? c->out->messages() : 0,
                        .bytes = c->queued(),
                        .outbound = c->outbound,
                        .user = tal_sym_intern(c->user),
                        .address = c->outbound       ? c->address
                                   : c->local_socket ? ""
                                                     : dotted(c->peer),
                        .opened = c->opened});
    for (const auto& [handle, file] : q_open_files)
        rows.push_back({.handle = handle,
                        .kind = tal_sym_intern(file.fifo ? "fifo" : "file"),
                        .outbound = !file.fifo,
                        .address = file.path,
                        .opened = file.opened});
    for (const q_provider_ref& p : q_provider_all()) {
        // The provider holds its socket weakly. Locking it once keeps the connection there while
        // the row is made; if it has gone, the provider's own handle is shown and the pid stays
        // null.
        const q_connection_ref c = p->socket.lock();
        rows.push_back({.handle = c ? c->handle : p->handle,
                        .spec = p->spec,
                        .kind = tal_sym_intern("provider"),
                        .outbound = true,
                        .address = std::string(tal_sym_text(p->spec)),
                        .provider = tal_sym_intern(q_vl_kinds[p->kind]),
                        .alias = p->alias,
                        .opened = p->opened,
                        .is_open = p->is_open(),
                        .pid = c && c->worker > 0 ? c->worker : INT32_MIN});
    }
    // The sort is not stable: should two rows have the same handle, either may come first.
    std::sort(rows.begin(), rows.end(), [](const auto& a, const auto& b) { return a.handle < b.handle; });
    return rows;
}

ref connections_table(tal_t*) {
    using row = connection_row;
    const std::vector<row> rows = connection_rows();
    // `get` is a pointer to a member or a lambda, and std::invoke takes both. The element type
    // follows from what it returns, without the reference, so it has to fit the `type` given
    // beside it.
    const auto column = [&](int8_t type, auto get) {
        std::vector<std::decay_t<std::invoke_result_t<decltype(get), const row&>>> values;
        for (const row& r : rows) values.push_back(std::invoke(get, r));
        return items(type, values);
    };
    // Addresses differ in length and can't go through `column`, so they become a list of char
    // vectors. After a failed push nothing more is added, and the failure itself stands in the
    // place of the column.
    ref addresses = tal_list_new(int64_t(rows.size()));
    for (const row& r : rows)
        if (!addresses.failed()) addresses = tal_list_push(std::move(addresses), tal_charv(r.address));
    // The order here is that of the names given to q_table_of below. A new column needs its place
    // in both.
    ref columns[] = {
        column(TAL_I32, &row::handle),
        column(TAL_SYM, &row::spec),
        column(TAL_SYM, &row::kind),
        column(TAL_SYM, &row::protocol),
        column(TAL_SYM, &row::family),
        column(TAL_B8, &row::compressed),
        column(TAL_I64, &row::messages),
        column(TAL_I64, &row::bytes),
        column(TAL_B8, &row::outbound),
        column(TAL_SYM, &row::user),
        std::move(addresses),
        column(TAL_SYM, &row::provider),
        column(TAL_SYM, &row::alias),
        column(TAL_TIMESTAMP, &row::opened),
        column(TAL_SYM, [](const row& r) { return tal_sym_intern(r.is_open ? "open" : "closed"); }),
        column(TAL_I32, &row::pid),
        column(TAL_B8, [](const row& r) { return uint8_t(r.pid > 0); }),
    };
    return q_table_of({"handle", "spec", "kind", "protocol", "family", "compressed", "queued_msgs", "queued_bytes",
                       "outbound", "user", "address", "provider", "alias", "opened", "state", "pid", "owned"},
                      columns);
}

// The facts of some handles: p protocol, f family, z compressed, n messages and m bytes queued.
struct facts {
    std::vector<char> protocol, family;
    std::vector<uint8_t> compressed;
    std::vector<int64_t> messages, bytes;

    // Appends to all five vectors or to none, so that they stay equally long. A handle that
    // belongs to a file or provider but not to a connection is a type error, an unknown one a
    // domain error.
    failure add(int64_t handle) {
        const q_connection_ref c = q_ipc_find(handle);
        // The comparison with int(handle) keeps a large number from being cut down to a handle
        // that exists: 4294967299 would become 3.
        const bool is_file = (handle == int(handle) && q_open_files.count(int(handle))) || q_provider_find(handle);
        if (!c) return q_err(is_file ? Q_ERR_TYPE : Q_ERR_DOMAIN);
        protocol.push_back(c->web ? 'w' : 'q');
        family.push_back(c->local_socket ? 'u' : 't');
        compressed.push_back(0);
        messages.push_back(c->out ? c->out->messages() : 0);
        bytes.push_back(c->queued());
        return {};
    }
};

} // namespace

ref q_conn_handles() {
    std::vector<int32_t> handles;
    for (const q_connection_ref& c : q_ipc_all()) handles.push_back(c->handle);
    return items(TAL_I32, handles);
}

ref q_conn_queued() {
    std::vector<int64_t> queued;
    for (const q_connection_ref& c : q_ipc_all()) queued.push_back(c->queued());
    // Handles and counts come from two walks over the same connections, and belong together by
    // position alone.
    return tal_dict_new(q_conn_handles(), items(TAL_I64, queued));
}

// An atom gives one row as a dictionary, a vector or list gives a table, which has no rows if it
// was empty. The first item that isn't an integer or names no connection ends the whole call with
// its error.
ref q_conn_bang38(tal_t* x) {
    facts found;
    if (!x) return q_err(Q_ERR_TYPE);
    const bool one = q_type_is_int_atom(x);
    if (!one && !q_type_is_int_vec(x) && x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < (one ? 1 : x->len); ++i) {
        const ref handle = one ? share(x) : collection_elem(x, i);
        if (!q_type_is_int_atom(handle)) return q_err(Q_ERR_TYPE);
        if (failure problem = found.add(q_type_as_i64(handle))) return problem;
    }
    ref columns[] = {items(TAL_CHARV, found.protocol), items(TAL_CHARV, found.family), items(TAL_B8, found.compressed),
                     items(TAL_I64, found.messages), items(TAL_I64, found.bytes)};
    ref table = q_table_of({"p", "f", "z", "n", "m"}, columns);
    // A table that failed has no row to take, and is returned as the error that it is.
    return one && !table.failed() ? q_table_row_at(table, 0) : std::move(table);
}

void q_conn_vl_register() {
    q_env_bind_native(".vl.i.conns", tal_fn_unary("conns", 0, connections_table), 1);
    q_env_bind_native(".vl.i.hopen_problem", tal_fn_unary("hopen_problem", TAL_FN_RESTRICTED, q_hopen_problem), 1);
}
