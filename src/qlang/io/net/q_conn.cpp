/*
 * Tells q code about open handles, as tables and dictionaries built afresh on each call from the
 * connections, the open files and the providers. The full table gathers rows from all three, sorts
 * them by handle and turns them into columns; the smaller answers look at connections alone.
 * Nothing is kept between calls and nothing here changes a connection. Failed values travel
 * through the helpers and come out as the result.
 */
#include "qlang/io/net/q_conn.h"

#include <algorithm>

#include "qlang/io/net/q_handles.h"
#include "qlang/io/net/q_provider.h"
#include "qlang/run/q_env.h"
#include "vec/vec.h"

namespace {

// Once a push has failed the other texts are skipped, and the failed list is what the caller gets.
ref strings(const std::vector<std::string>& texts) {
    ref list = tal_list_new(int64_t(texts.size()));
    for (const std::string& text : texts)
        if (!list.failed()) list = tal_list_push(std::move(list), tal_charv(text));
    return list;
}

// T has to be as wide as an element of the type, since the values are handed over as raw memory:
// int32_t for TAL_I32, uint8_t for TAL_B8.
template <class T>
ref items(int8_t type, const std::vector<T>& from) {
    return tal_vec_from_raw(type, from.data(), int64_t(from.size()));
}

struct column {
    const char* name;
    ref values;
};

// The first failed column becomes the answer, so callers can fill in columns without checking
// each. All of them need the same length.
template <size_t N>
ref table(column (&columns)[N]) {
    ref out = tal_table_new(N);
    for (column& c : columns) {
        if (c.values.failed()) return std::move(c.values);
        if (!out.failed()) out = tal_table_add_col(std::move(out), tal_sym_intern(c.name), c.values);
    }
    return out;
}

std::string dotted(uint32_t address) {
    std::string text;
    for (int shift : {24, 16, 8, 0}) text += std::to_string(address >> shift & 255) + (shift ? "." : "");
    return text;
}

// The argument is ignored; it is there because the function is bound as a unary one.
ref connections_table(tal_t*) {
    const int64_t none = tal_sym_intern("");
    // The rows below are filled by position, so a new field must not shift the others. Those from
    // spec on have defaults, which lets sockets and files stop at the address.
    struct row {
        int32_t handle;
        int64_t kind, protocol, family, queued, queued_bytes, user, opened;
        bool outbound;
        std::string address;
        int64_t spec = 0, provider = 0, alias = 0; // the empty symbol
        bool open = true;
        int32_t pid = INT32_MIN;
    };
    std::vector<row> rows;
    // The address is what we connected to when the connection is outbound, empty for a local
    // socket that came in, and otherwise the peer's number in dotted form.
    for (const q_connection_ref& c : q_ipc_all())
        rows.push_back({c->handle, tal_sym_intern("socket"), tal_sym_intern(c->web ? "ws" : "q"),
                        tal_sym_intern(c->local_socket ? "unix" : "tcp"), c->queued_messages, c->queued_bytes,
                        tal_sym_intern(c->user), c->opened, c->outbound,
                        c->outbound       ? c->address
                        : c->local_socket ? ""
                                          : dotted(c->peer)});
    // Files have no queue, so both counts get the smallest long, which is q's null.
    for (const auto& [handle, file] : q_open_files)
        rows.push_back({handle, tal_sym_intern(file.fifo ? "fifo" : "file"), none, none, INT64_MIN, INT64_MIN, none,
                        file.opened, !file.fifo, file.path});
    // Listed under the reserved number, not under the handle of the connection behind it. A closed
    // provider keeps its row, with the state "closed".
    for (const q_provider_ref& p : q_provider_all()) {
        // Null for providers that are no q process and for those whose connection has gone; the
        // pid is then null too.
        const q_connection_ref c = p->socket.lock();
        rows.push_back({p->handle, tal_sym_intern("provider"), none, none, INT64_MIN, INT64_MIN, none, p->opened, true,
                        std::string(tal_sym_text(p->spec)), p->spec, tal_sym_intern(q_vl_kinds[p->kind]), p->alias,
                        p->is_open(), c && c->worker > 0 ? c->worker : INT32_MIN});
    }
    std::sort(rows.begin(), rows.end(), [](const row& a, const row& b) { return a.handle < b.handle; });

    // The last parameter only tells the type T, its value is not used. Every column goes through
    // the same sorted rows, so the positions agree.
    const auto pick = [&]<class T>(int8_t type, auto get, T) {
        std::vector<T> values;
        for (const row& r : rows) values.push_back(T(get(r)));
        return items(type, values);
    };
    const auto symbols = [&](auto get) { return pick(TAL_SYM, get, int64_t()); };
    const auto longs = [&](int8_t type, auto get) { return pick(type, get, int64_t()); };
    // Bytes rather than bool, because std::vector<bool> has no plain array that items could read.
    const auto flags = [&](auto get) { return pick(TAL_B8, get, uint8_t()); };
    std::vector<std::string> addresses;
    for (const row& r : rows) addresses.push_back(r.address);
    column columns[] = {
        {"handle", pick(
                       TAL_I32, [](const row& r) { return r.handle; }, int32_t())},
        {"spec", symbols([](const row& r) { return r.spec; })},
        {"kind", symbols([](const row& r) { return r.kind; })},
        {"protocol", symbols([](const row& r) { return r.protocol; })},
        {"family", symbols([](const row& r) { return r.family; })},
        {"compressed", flags([](const row&) { return 0; })},
        {"queued_msgs", longs(TAL_I64, [](const row& r) { return r.queued; })},
        {"queued_bytes", longs(TAL_I64, [](const row& r) { return r.queued_bytes; })},
        {"outbound", flags([](const row& r) { return r.outbound; })},
        {"user", symbols([](const row& r) { return r.user; })},
        {"address", strings(addresses)},
        {"provider", symbols([](const row& r) { return r.provider; })},
        {"alias", symbols([](const row& r) { return r.alias; })},
        {"opened", longs(TAL_TIMESTAMP, [](const row& r) { return r.opened; })},
        {"state", symbols([](const row& r) { return tal_sym_intern(r.open ? "open" : "closed"); })},
        {"pid", pick(
                    TAL_I32, [](const row& r) { return r.pid; }, int32_t())},
        {"owned", flags([](const row& r) { return r.pid > 0; })},
    };
    return table(columns);
}

// The facts of some handles: p protocol, f family, z compressed, n messages and m bytes queued.
struct facts {
    // Parallel lists: position i in each of them belongs to the i-th handle added.
    std::vector<char> protocol, family;
    std::vector<uint8_t> compressed;
    std::vector<int64_t> messages, bytes;

    // Nothing is added when the handle is refused, so the lists stay equally long. A file or
    // provider gives a type error, a number that nothing has a domain error.
    failure add(int64_t handle) {
        const q_connection_ref c = q_ipc_find(handle);
        // Without the comparison a long would be cut to an int: 4294967301 would be taken for file
        // 5.
        const bool is_file = (handle == int(handle) && q_open_files.count(int(handle))) || q_provider_find(handle);
        if (!c) return q_err(is_file ? Q_ERR_TYPE : Q_ERR_DOMAIN);
        protocol.push_back(c->web ? 'w' : 'q');
        family.push_back(c->local_socket ? 'u' : 't');
        compressed.push_back(0);
        messages.push_back(c->queued_messages);
        bytes.push_back(c->queued_bytes);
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
    for (const q_connection_ref& c : q_ipc_all()) queued.push_back(c->queued_bytes);
    // Both lists come from q_ipc_all in the same order, which is what puts each count beside its
    // own handle.
    return tal_dict_new(q_conn_handles(), items(TAL_I64, queued));
}

// One integer gives a dictionary, a vector or list gives a table with a row for each handle, and
// an empty one a table without rows. A single bad handle fails the whole call.
ref q_conn_bang38(tal_t* x) {
    facts found;
    if (!x) return q_err(Q_ERR_TYPE);
    const bool one = q_type_is_int_atom(x);
    if (!one && !q_type_is_int_vec(x) && x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < (one ? 1 : x->len); ++i) {
        const ref handle = one ? share(x) : collection_elem(x, i);
        // A general list can hold anything, so its items are checked one by one.
        if (!q_type_is_int_atom(handle)) return q_err(Q_ERR_TYPE);
        if (failure problem = found.add(q_type_as_i64(handle))) return problem;
    }
    column columns[] = {{"p", items(TAL_CHARV, found.protocol)},
                        {"f", items(TAL_CHARV, found.family)},
                        {"z", items(TAL_B8, found.compressed)},
                        {"n", items(TAL_I64, found.messages)},
                        {"m", items(TAL_I64, found.bytes)}};
    if (!one) return table(columns);
    // The loop has run exactly once here, so each column has an element 0. A q connection over TCP
    // with nothing queued gives "q", "t", 0, 0 and 0.
    ref names = tal_vec_new(TAL_SYM, 5), values = tal_list_new(5);
    for (const column& c : columns) {
        const int64_t name = tal_sym_intern(c.name);
        if (!names.failed()) names = tal_vec_append(std::move(names), &name);
        if (!values.failed()) values = tal_list_push(std::move(values), collection_elem(c.values, 0));
    }
    return tal_dict_new(std::move(names), std::move(values));
}

void q_conn_vl_register() {
    q_env_bind_native(".vl.i.conns", tal_fn_unary("conns", 0, connections_table), 1);
    q_env_bind_native(".vl.i.hopen_problem", tal_fn_unary("hopen_problem", TAL_FN_RESTRICTED, q_hopen_problem), 1);
}
