// One request, one response, then the connection closes; or the request asks for a WebSocket, and messages go both ways
// until one side says goodbye.
#include "qlang/io/web/web_connections.h"

#include "qlang/io/web/http_documents.h"
#include "qlang/io/web/http_server.h"
#include "qlang/run/run_text.h"
#include "qlang/show/log.h"
#include "qlang/values/globals.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

// This time is granted afresh twice: when admit lets the request in, and again when ask_for_body
// tells the client to go on.
constexpr int body_ms = 30'000;

std::string_view unread(const q_connection& c) { return q_chars(c.inbox.unread()); }

// Many slow readers of one page wait for the same bytes: they share them.
void share_page(const q_connection_ref& c) {
    // The references are weak, so waiting in this list keeps no connection alive.
    static std::vector<std::weak_ptr<q_connection>> slow;
    constexpr int64_t worth_it = 1 << 16;
    if (c->queued() < worth_it) return;
    // Readers that are gone or have nothing queued leave the list first, which is why the loop
    // below can lock the rest without checking.
    std::erase_if(slow, [](const auto& reader) { return reader.expired() || !reader.lock()->queued(); });
    for (const auto& reader : slow)
        if (c->out->says_the_same(*reader.lock()->out)) break;
    slow.push_back(c);
}

// The last thing that we say. Who was heard to the end loses nothing when we close at once, and then a busy server need
// not look at the connection again.
bool finish(q_connection& c, const ref& response, bool heard_all = false) {
    // Set before the send: from here on q_web_cut_short and q_web_farewell add nothing, so no
    // second answer follows this one. The result is false whatever happens, which lets callers end
    // their step with it.
    c.web->over = true;
    tal_sock_last(c.handle);
    const bool said = !response.failed() && q_ipc_send(c, response);
    share_page(c.shared_from_this());
    // Closing at once takes three things: the caller vouches that the request was heard to its
    // end, nothing of the response is still queued, and the inbox is drained. If one is missing,
    // q_ipc_leave takes over; a failed send drops the connection regardless.
    const bool done = said && heard_all && !c.queued() && c.inbox.drained();
    if (!said || done) q_ipc_drop(c);
    else q_ipc_leave(c);
    return false;
}

// ---- callbacks -----------------------------------------------------------------------------------------------------

void call(q_connection& c, const char* name, const ref& argument) {
    // A callback that is not set is no error, and one that fails is logged without ending the
    // connection. `serving` spans the call, so the handler runs on behalf of this connection and
    // under its restriction.
    const std::optional<ref> function = q_ipc_callback(name);
    if (!function) return;
    if (argument.failed()) return (void)q_log("ws: message arg allocation failed");
    const q_ipc_serving serving(&c, c.restricted);
    const ref answer = q_ctx_whole(q_apply1(*function, argument));
    q_ctx_log_failure("ws: " + std::string(name) + " handler raised an error", answer);
    q_ipc_trace(answer);
}

// Nobody answers it. Bytes come back, so that a client can try the way; texts are dropped.
void undeliverable(q_connection& c, const ref& message) {
    // Only the server's side echoes. If a client did so too, two processes without `.z.ws` would
    // send the same bytes back and forth without end.
    if (message->type == TAL_U8 && !c.web->client) {
        const ref echo = q_web_post(c, message);
        return;
    }
    q_log("ws: message dropped (.z.ws not set)");
}

// ---- WebSocket -----------------------------------------------------------------------------------------------------

bool say_goodbye(q_connection& c, uint16_t code) {
    // finish may drop the connection, but q_web_gone still needs it to call `.z.wc`, so a
    // reference is held until both are through.
    const q_connection_ref held = c.shared_from_this();
    finish(c, q_ws_close_frame(code, c.web->client));
    q_web_gone(c);
    return false;
}

// Handles one event of the reader, which is at most one frame. True asks to be called again, since
// more frames may already lie in the inbox; false means wait, or that the connection is on its way
// out.
bool step_socket(q_connection& c) {
    size_t used;
    q_ws_reader& frames = c.web->frames;
    const q_ws_reader::event event = frames.read(c.inbox.unread(), &used);
    // The reader has copied what it used, so the bytes can go before a handler runs, and the
    // handler finds the inbox already past them.
    c.inbox.take(used);
    switch (event) {
    case q_ws_reader::waiting: return false;
    case q_ws_reader::taken: return true;
    case q_ws_reader::closed:
    case q_ws_reader::refused: return say_goodbye(c, frames.code);
    case q_ws_reader::ping: {
        const ref bytes = std::move(frames.payload);
        const ref pong = q_ws_frame(Q_WS_PONG, chars_of(bytes), c.web->client);
        return !pong.failed() && q_ipc_send(c, pong);
    }
    case q_ws_reader::message: {
        const ref message = std::move(frames.payload);
        if (q_ipc_callback(".z.ws")) call(c, ".z.ws", message);
        else undeliverable(c, message);
    }
    }
    return true;
}

bool upgrade(q_connection& c, const q_http_head& request) {
    bool accepted;
    // The scope of `serving` ends with this lambda, before a refusal is sent.
    const bool welcome = [&] {
        const q_ipc_serving serving(&c, false);
        return q_http_may_talk(request);
    }();
    if (!welcome) return finish(c, q_http_status(403));
    const ref response = q_ws_answer(request, &accepted);
    // q_ws_answer gives either a finished refusal, such as the 426 for another version, or an
    // empty reference, which becomes a 400 here.
    if (!accepted) return finish(c, response ? response.share() : q_http_status(400));
    const size_t size = request.size;
    if (response.failed() || !q_ipc_send(c, response)) return q_ipc_drop(c), false;
    // Just the head is taken: a client may have sent frames right behind it, and those stay for
    // step_socket. `ready` has to be set before `.z.wo` runs, because it turns q_web_step from
    // requests to frames and because q_web_gone calls `.z.wc` for ready connections alone.
    c.inbox.take(size);
    c.ready = true;
    q_ipc_set_deadline(c, 0);
    call(c, ".z.wo", tal_i32(c.handle));
    return true;
}

// ---- HTTP ----------------------------------------------------------------------------------------------------------

// Nothing: it may be answered.
std::optional<ref> admit(q_connection& c, const q_http_head& request) {
    std::string password;
    const bool needs_password = c.needs_password || q_ipc_callback(".z.pw").has_value();
    // The user is noted even when no password is needed, so the callbacks that follow can know who
    // asks.
    const bool named = q_http_credentials(request, &c.user, &password);
    bool decided;
    const q_ipc_serving serving(&c, false);
    // There are three outcomes: a refusal is returned as it is, a decision to admit skips the
    // password, and with no decision the password counts if one is needed. A request without
    // credentials is then challenged without asking q_ipc_admits.
    if (std::optional<ref> refusal = q_http_authenticate(request, &decided)) return refusal;
    if (!decided && needs_password && !(named && q_ipc_admits(c, password))) return q_http_challenge();
    // step_request starts over whenever more of the body arrives; this flag keeps it from
    // authenticating the same request again.
    c.web->admitted = true;
    q_ipc_set_deadline(c, body_ms);
    return std::nullopt;
}

// Clients with a long body may ask first whether anybody wants it.
void ask_for_body(q_connection& c, const q_http_head& request) {
    if (c.web->continued || !request.lists("Expect", "100-continue")) return;
    c.web->continued = true;
    const ref go_on = tal_charv("HTTP/1.1 100 Continue\r\n\r\n");
    if (!go_on.failed()) q_ipc_send(c, go_on);
    q_ipc_set_deadline(c, body_ms);
}

// Reads the head anew on each call and takes nothing from the inbox, since `text` and the body
// handed to q_http_respond are views into it. Status 0 means the head is not whole yet, and
// anything but 200 is answered at once.
bool step_request(q_connection& c) {
    const std::string_view text = unread(c);
    q_http_head request;
    size_t body = 0;
    int status = q_http_read_head(text, &request);
    if (status == 200) status = q_http_body_size(request, &body);
    if (status == 0) return false;
    if (status != 200) return finish(c, q_http_status(status));
    if (!c.web->admitted) {
        const std::optional<ref> refusal = admit(c, request);
        // Callbacks run during admission and may have closed the connection, in which case there
        // is nobody left to answer. The same holds after q_http_respond.
        if (c.closed) return false;
        if (refusal) return finish(c, *refusal);
    }
    if (request.method == "GET" && q_ws_is_upgrade(request)) return upgrade(c, request);
    if (text.size() - request.size < body) return ask_for_body(c, request), false;
    const ref response = [&] {
        const q_ipc_serving serving(&c, c.restricted);
        return q_http_respond(request, text.substr(request.size, body));
    }();
    if (c.closed) return false;
    const bool more_comes = request.body_size > body || request.find("Transfer-Encoding"); // that nobody reads
    // With a head of 120 bytes and a body of 30, the client was heard to the end if exactly 150
    // bytes are here. A 151st byte means that it is still talking, and finish must not close at
    // once.
    return finish(c, response, !more_comes && text.size() == request.size + body);
}

} // namespace

bool q_web_starts(const q_connection& c) { return q_http_is_request(unread(c)); }

bool q_web_step(q_connection& c) { return c.ready ? step_socket(c) : step_request(c); }

std::span<uint8_t> q_web_room(q_connection& c) {
    // Reading past the inbox is allowed only while it is empty; otherwise newer bytes would land
    // in the message before older ones.
    return c.ready && !c.leaving && c.inbox.unread().empty() ? c.web->frames.room() : std::span<uint8_t>();
}

bool q_web_cut_short(q_connection& c) {
    // Only an admitted request that still lacks its body earns a 400. Strangers, WebSockets and
    // connections that were already answered get nothing.
    if (c.ready || c.web->over || !c.web->admitted) return false;
    finish(c, q_http_status(400));
    return !c.closed;
}

ref q_web_post(q_connection& c, tal_t* x) {
    if (tal_is_null(x)) return tal_null();
    std::string_view text;
    const bool bytes = x->type == TAL_U8;
    if (bytes) text = chars_of(x);
    else if (!q_text_of(x, &text)) return tal_error("io", "a websocket takes texts and bytes");
    constexpr size_t worth_lending = 1 << 16;
    const q_ws_kind kind = bytes ? Q_WS_BINARY : Q_WS_TEXT;
    // A large payload is sent from the value itself, behind a separate head, instead of being
    // copied into a frame. That works for a server only, as a client has to mask its bytes, and
    // only for a whole heap vector whose data are the very bytes to send.
    const bool lent = text.size() >= worth_lending && !c.web->client && tal_mmod(x) == TAL_MMOD_HEAP &&
                      !tal_is_slice(x) && (bytes || x->type == TAL_CHARV);
    const ref frame = lent ? q_ws_frame_head(kind, text.size()) : q_ws_frame(kind, text, c.web->client);
    if (frame.failed()) return frame.share();
    const bool sent = lent ? q_ipc_send_with_head(c, frame, share(x)) : q_ipc_send(c, frame, q_urgency::gathered);
    // A failed send is reported as an error for outbound connections alone; on others it yields
    // null like a success.
    return sent || !c.outbound ? tal_null() : tal_error("io", "ipc async send failed");
}

void q_web_hang_up(q_connection& c) { say_goodbye(c, Q_WS_NORMAL); }

void q_web_farewell(q_connection& c) {
    // This sends the close frame and no more: `over` stays unset and `.z.wc` is not called, unlike
    // in q_web_hang_up.
    if (!c.ready || c.web->over) return;
    const ref frame = q_ws_close_frame(Q_WS_GOING, c.web->client);
    if (!frame.failed()) q_ipc_send(c, frame);
}

void q_web_gone(q_connection& c) {
    // The flag is set before the call, so a handler that closes the same connection does not set
    // off `.z.wc` twice.
    if (!c.ready || std::exchange(c.web->gone, true)) return;
    call(c, ".z.wc", tal_i32(c.handle));
}
