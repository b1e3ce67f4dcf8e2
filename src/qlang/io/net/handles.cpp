// Handles applied to values: `-1"text"` writes a line, `0"text"` runs it, `h"text"` asks a connection.
#include "qlang/io/net/handles.h"

#include <algorithm>
#include <set>
#include <unistd.h>

#include "qlang/io/net/open_files.h"
#include "qlang/io/net/providers.h"
#include "qlang/io/web/http_client.h"
#include "qlang/io/web/web_connections.h"
#include "qlang/io/web/websocket_client.h"
#include "qlang/run/call.h"
#include "qlang/run/run_text.h"
#include "qlang/show/console.h"
#include "qlang/values/damage.h"
#include "vec/vec.h"

namespace {

// `:file` and `:host:port` applied: one request on a connection of its own.
ref q_handles_sym_apply(int64_t name, tal_t** args, int64_t n) {
    if (q_handles_vl(tal_sym_text(name)).kind) return q_provider_sym_apply(name, args, n);
    const std::string_view address = tal_sym_text(name).substr(1);
    if (n == 1 && args[0] && q_ws_client_scheme_is(address)) return q_ws_client_open(name, args[0]);
    if (n == 1 && args[0] && q_http_client_scheme_is(address)) return q_http_client_raw(name, args[0]);
    if (n != 1 || !args[0] || (args[0]->type != TAL_CHARV && args[0]->type != -TAL_STR)) return q_err(Q_ERR_TYPE);
    const ref target = tal_sym(name), handle = q_hopen(target);
    if (handle.failed()) return handle.share();
    ref answer = q_handles_apply(handle, args[0]);
    if (handle->i64 > 0) const ref closed = q_hclose(handle);
    return answer;
}

[[maybe_unused]] const bool installed =
    (q_outside.apply_name = q_handles_sym_apply, q_outside.apply_handle = q_handles_apply, true);

// Texts are written one after the other; what is no text is refused when its turn comes.
ref write_texts(tal_t* x, bool newline, bool (*write)(std::string_view, bool)) {
    std::string_view text;
    if (!x) return q_err(Q_ERR_TYPE);
    if (q_text_of(x, &text)) {
        tal_touch(text.data(), text.size());
        if (failure damage = q_damage()) return damage;
        return write(text, newline) ? share(x) : q_err(Q_ERR_IO);
    }
    if (x->type != TAL_LIST && x->type != TAL_STR) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < x->len; ++i) {
        const ref item = collection_elem(x, i);
        if (item.failed()) return item.share();
        if (!q_text_of(item, &text)) return q_err(Q_ERR_TYPE);
        if (!write(text, newline)) return q_err(Q_ERR_IO);
    }
    return share(x);
}

// As the console's own message: nobody is being served.
ref run_here(tal_t* x) {
    const q_ipc_serving nobody(nullptr, false);
    tal_t* bound = q_env_peek(tal_sym_intern(".z.ps"));
    if (!bound) return q_ctx_remote_value(x);
    const ref function = share(bound);
    return q_apply1(function, x);
}

ref post(q_connection& c, tal_t* x) {
    if (c.web) return q_web_post(c, x);
    if (failure problem = q_ipc_post(c, x)) return problem;
    return tal_null();
}

// The connection by which the request came that is being served. Whoever asks may be answered, whatever their rights.
bool is_served(int64_t handle) { return q_ipc_current() && q_ipc_current()->handle == handle; }

} // namespace

ref q_handles_apply(tal_t* handle, tal_t* x) {
    const int64_t h = handle->type == -TAL_I32 ? int32_t(handle->i64) : handle->i64;
    if (h == 1 || h == -1) return write_texts(x, h < 0, q_console_write);
    if (h == 2 || h == -2) {
        if (x && x->type == TAL_U8) return q_console_write_err(chars_of(x), h < 0) ? share(x) : q_err(Q_ERR_IO);
        return write_texts(x, h < 0, q_console_write_err);
    }
    if (tal_eval_get_restricted() && !(h < 0 && is_served(-h))) return q_err(Q_ERR_ACCESS);
    if (!x || tal_atom_is_null(handle)) return q_err(Q_ERR_TYPE);
    if (h == 0) return run_here(x);
    const int64_t number = h < 0 ? -h : h;
    if (h < 0 && q_ipc_has_left(number)) return tal_null();
    if (const q_connection_ref c = q_ipc_find(number)) return h > 0 ? q_ipc_request(*c, x) : post(*c, x);
    if (q_provider_find(number)) return q_provider_apply(h, x);
    const auto file = number == int(number) ? q_open_files.find(int(number)) : q_open_files.end();
    if (file != q_open_files.end()) return q_open_file_write(file->second, x, h < 0);
    const bool is_message = x->type == TAL_CHARV || x->type == TAL_LIST; // else it is an index
    return is_message ? q_err_why(Q_ERR_TYPE, "handle is not open") : q_err(Q_ERR_TYPE);
}

// One read from a pipe: it answers what is there, or waits for something.
ref q_handles_read1(int64_t handle, int64_t count) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const auto pipe = handle == int(handle) ? q_open_files.find(int(handle)) : q_open_files.end();
    if (pipe == q_open_files.end() || !pipe->second.fifo) return q_err(Q_ERR_TYPE);
    constexpr int64_t usual = 1 << 16, most = 1 << 20; // more than any pipe holds
    ref bytes = tal_vec_of_len(TAL_U8, count > 0 ? std::min(count, most) : usual);
    if (bytes.failed()) return bytes;
    const ssize_t n = read(pipe->second.file.get(), tal_data<uint8_t>(bytes), size_t(bytes->len));
    if (n < 0) return q_err(Q_ERR_IO);
    bytes->len = n;
    return bytes;
}

bool q_names_connection(const tal_t* x) {
    if (x->type != -TAL_SYM) return false;
    const std::string_view text = tal_sym_text(x->i64);
    if (!text.starts_with(':')) return false;
    if (q_handles_vl(text).kind) return !text.ends_with('/');
    const std::string_view address = text.substr(1);
    return q_ws_client_scheme_is(address) || q_http_client_scheme_is(address) ||
           q_target_of(text).kind == q_target::connection;
}

namespace {

// Followers go at any time: the others get what is sent, and the log names each that is gone once.
void tell_closed(int64_t handle) {
    static std::set<int64_t> told;
    if (told.size() > 10'000) told.clear();
    if (told.insert(handle).second)
        q_console_report("ipc: -25! leaves out handle " + std::to_string(handle) + ", which is closed");
}

std::string_view items_as_text(const tal_t* vector) {
    return {static_cast<const char*>(tal_raw_data(vector)), size_t(vector->len * tal_width(vector))};
}

// Those whom a call was for, which mostly are those of the next one.
struct {
    int8_t type = 0;
    std::string handles; // all of them open
    int64_t gone = 0;    // connections by then
    std::vector<q_connection*> to;

    bool is_for(tal_t* x) const { return x->type == type && items_as_text(x) == handles && gone == q_ipc_gone; }
} audience;

failure find_audience(tal_t* handles) {
    const bool one = q_type_is_int_atom(handles), restricted = tal_eval_get_restricted();
    if (!restricted && !one && audience.is_for(handles)) return {};
    audience.type = 0;
    audience.to.clear();
    std::vector<int64_t> closed;
    for (int64_t i = 0; i < (one ? 1 : handles->len); ++i) {
        const int64_t handle = one ? q_type_as_i64(handles) : q_type_ivec_get(handles, i);
        if (restricted && !is_served(handle)) return q_err(Q_ERR_ACCESS);
        if (const q_connection_ref c = q_ipc_find(handle)) {
            if (c->web) return q_err(Q_ERR_TYPE);
            audience.to.push_back(c.get());
        } else if (!q_ipc_has_left(handle)) {
            const bool is_other = handle <= 0 || q_provider_find(handle) || q_open_files.contains(int(handle));
            if (one || is_other) return q_err(Q_ERR_TYPE);
            closed.push_back(handle);
        }
    }
    for (const int64_t handle : closed) tell_closed(handle);
    if (one || int64_t(audience.to.size()) < handles->len) return {};
    audience.type = handles->type;
    audience.handles = items_as_text(handles);
    audience.gone = q_ipc_gone;
    return {};
}

} // namespace

// (handles;value): made into bytes once, and sent to nobody when one is no connection at all.
ref q_handles_broadcast_fn(tal_t* x) {
    if (!x || x->type != TAL_LIST || x->len != 2) return q_err(tal_eval_get_restricted() ? Q_ERR_ACCESS : Q_ERR_TYPE);
    tal_t *handles = tal_items(x)[0], *value = tal_items(x)[1];
    if (!q_type_is_int_atom(handles) && !q_type_is_int_vec(handles)) return q_err(Q_ERR_TYPE);
    const ref sent = q_provided_to_send(value);
    const ref message = sent.failed() ? sent.share() : q_wire_serialize(sent, Q_WIRE_ASYNC);
    // Last: while a value is fetched from elsewhere, connections may close.
    if (failure problem = find_audience(handles)) return problem;
    if (message.failed()) return message.share();
    return q_ipc_send_to_all(audience.to, message) ? tal_null() : q_err(Q_ERR_IO);
}

// `::` puts the answer to the request being served off; (handle;is error;value) gives it.
ref q_handles_deferred(tal_t* x) {
    if (tal_is_null(x)) return q_ipc_defer() ? tal_null() : q_err(Q_ERR_DOMAIN);
    if (!x || x->type != TAL_LIST || x->len != 3) return q_err(Q_ERR_TYPE);
    tal_t *handle = tal_items(x)[0], *is_error = tal_items(x)[1], *value = tal_items(x)[2];
    if (!handle || handle->type != -TAL_I32 || !is_error || is_error->type != -TAL_B8) return q_err(Q_ERR_TYPE);
    if (tal_eval_get_restricted() && !is_served(handle->i64)) return q_err(Q_ERR_ACCESS);
    const q_connection_ref c = q_ipc_find(handle->i64);
    if (!c) return q_err(Q_ERR_DOMAIN);
    std::string_view text;
    if (is_error->i64 && !q_text_of(value, &text, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    const ref answer = is_error->i64 ? q_err_from_text(text) : share(value);
    return q_ipc_answer_deferred(*c, answer) ? tal_null() : q_err(Q_ERR_DOMAIN);
}
