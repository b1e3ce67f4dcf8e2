// One connection is a selector in the event loop. `on_read` gathers what arrives, `step` takes one whole message out
// of it, `serve` evaluates and answers. The first bytes tell a login from an HTTP request. Who is too slow
// for too long is cut off.
#include "qlang/io/net/connections.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <fcntl.h>
#include <map>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "qlang/io/net/workers.h"
#include "qlang/io/web/tls.h"
#include "qlang/io/web/web_connections.h"
#include "qlang/run/debugger.h"
#include "qlang/run/run_text.h"
#include "qlang/show/log.h"
#include "qlang/show/value_text.h"
#include "qlang/values/function_value.h"
#include "qlang/values/globals.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/settings.h"
#include "runtime/calendar.h"
#include "runtime/characters.h"
#include "runtime/os.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

constexpr int login_ms = 5'000;
constexpr int soon_ms = 5'000;         // for others to go on taking what we send, when we were told to end
constexpr int64_t turn_ns = 2'000'000; // for what one connection has sent; then the next has its turn
constexpr int worker_ms = 500;         // for a worker to leave by itself
constexpr size_t login_limit = 512;

std::map<int, q_connection_ref> connections;
thread_local q_connection* current = nullptr;
int64_t sweeper = -1; // the timer that looks after deadlines

q_connection_ref of(const tal_selector_t& self) { return static_cast<q_connection*>(self.data)->shared_from_this(); }

bool is_open(const q_connection& c) { return c.ready && !c.leaving; }

// ---- callbacks that users bind in .z -----------------------------------------------------------

std::optional<ref> callback(int64_t name) { // when it is set
    tal_t* bound = q_env_peek(name);
    if (bound && q_is_fn(bound)) return share(bound);
    return std::nullopt;
}

void tell(q_connection& c, const std::string& name, const ref& argument) {
    const std::optional<ref> function = q_ipc_callback(name);
    if (!function || argument.failed()) return;
    const q_ipc_serving serving(&c, false);
    const ref answer = q_apply1(*function, argument);
    q_ctx_log_failure("ipc: " + name + " hook raised an error (handle=" + std::to_string(c.handle) + ")", answer,
                      name == ".z.bm");
    q_ctx_trace(answer);
}

// ---- deadlines ---------------------------------------------------------------------------------

// One that waits for us and not we for it is spared: a long request may have kept us from reading.
bool is_late(const q_connection& c, int64_t now) {
    if (c.ended && tal_sock_held(c.handle)) return !c.outbound && c.deadline + q_ipc_stalled_ms <= now;
    return c.deadline <= now && (c.ready || c.leaving || tal_sock_wait_readable(c.handle, 0) == 0);
}

ref sweep(tal_t*) {
    const int64_t now = tal_time_now_ms();
    std::vector<q_connection_ref> late;
    bool any = false;
    for (const auto& [handle, c] : connections) {
        if (c->stalls) q_ipc_look_at_sending(*c);
        any |= c->deadline != INT64_MAX;
        if (is_late(*c, now)) late.push_back(c);
    }
    for (const q_connection_ref& c : late) {
        if (c->stalls) q_ipc_complain(*c, "does not take what is sent");
        if (!c->web || !q_web_cut_short(*c)) q_ipc_drop(*c);
    }
    if (!any) tal_runtime_get_poll()->timers.remove(std::exchange(sweeper, -1));
    return tal_null();
}

void complain_of_bytes(const q_connection& c) { q_ipc_complain(c, "sent what is no message"); }
void refuse_bytes(q_connection& c) {
    complain_of_bytes(c);
    q_ipc_drop(c);
}

// ---- login -------------------------------------------------------------------------------------

bool log_in(q_connection& c) {
    const byte_span bytes = c.inbox.unread();
    const auto end = std::find(bytes.begin(), bytes.end(), 0);
    const size_t length = size_t(end - bytes.begin());
    if (length > login_limit) return refuse_bytes(c), false;
    if (end == bytes.end()) return false;
    std::string text(bytes.begin(), end);
    c.inbox.take(length + 1);

    uint8_t capability = 0;
    if (!text.empty() && uint8_t(text.back()) <= 6) {
        capability = std::min<uint8_t>(uint8_t(text.back()), 3);
        text.pop_back();
    }
    const size_t colon = std::min(text.find(':'), text.size());
    c.user = text.substr(0, colon);
    const bool admitted = q_ipc_admits(c, std::string_view(text).substr(std::min(colon + 1, text.size())));
    if (c.closed) return false;
    if (!admitted || tal_sock_send_some(c.handle, &capability, 1) != 1) return q_ipc_drop(c), false;
    c.ready = true;
    c.compresses = capability && !c.same_machine;
    c.deadline = INT64_MAX;
    tell(c, ".z.po", tal_i32(c.handle));
    return true;
}

// ---- messages ----------------------------------------------------------------------------------

void respond(q_connection& c, const ref& value) {
    bool open;
    const ref problem = [&]() -> failure { // what is sent may have to be fetched first, or be without end
        const q_ipc_serving serving(&c, c.restricted);
        const ref sent = q_provided_to_send(value);
        return q_ipc_say(c, sent, Q_WIRE_RESPONSE, &open);
    }();
    if (problem) (void)q_ipc_say(c, problem, Q_WIRE_RESPONSE, &open);
}

std::string name_of(tal_t* message) {
    tal_t* called = message->type == TAL_LIST && message->len ? tal_items(message)[0] : nullptr;
    std::string_view text;
    const bool named = called && q_text_of(called, &text, Q_TEXT_SYMBOLS) && text.size() < 100 &&
                       tal_dotted_end(text, 0) == text.size();
    return "async " + (named ? std::string(text) : "message");
}

ref evaluate(const q_connection& c, tal_t* value, q_wire_type type) {
    static const int64_t asked = tal_sym_intern(".z.pg"), told = tal_sym_intern(".z.ps");
    const q_dbg_statement in_debugger = q_ctx_request(value);
    const std::optional<ref> function = callback(type == Q_WIRE_SYNC ? asked : told);
    ref answer = function ? q_ctx_whole(q_apply1(*function, value)) : q_ctx_remote_value(value);
    if (function) q_ctx_trace(answer);
    if (type == Q_WIRE_ASYNC && answer.failed())
        q_ctx_log_failure("ipc: " + (function ? ".z.ps hook" : name_of(value)) +
                              " raised an error (handle=" + std::to_string(c.handle) + ")",
                          answer);
    return answer;
}

void serve(q_connection& c, const ref& value, q_wire_type type) {
    const int64_t outer = std::exchange(c.serving, type == Q_WIRE_SYNC ? ++c.requests : 0);
    ref answer;
    {
        const q_ipc_serving serving(&c, c.restricted);
        answer = value.failed() ? value.share() : evaluate(c, value, type);
    }
    const int64_t number = std::exchange(c.serving, outer);
    if (type == Q_WIRE_ASYNC || c.closed) return;
    if (number != c.deferred) respond(c, answer);
    else if (c.deferred_sent) c.deferred = 0;
}

// Answers keep the order of their requests: those behind one that waits for its answer wait too.
bool is_put_off(const q_connection& c) { return c.deferred && !c.deferred_sent; }

// What came is no value, whoever sent it.
void refuse(q_connection& c, const ref& bytes, q_wire_type type) {
    if (q_ipc_callback(".z.bm")) {
        ref both = tal_list_push(tal_list_new(2), tal_i32(c.handle));
        if (!both.failed()) both = tal_list_push(std::move(both), bytes.share());
        tell(c, ".z.bm", both);
    }
    if (c.closed) return;
    complain_of_bytes(c);
    ref reason = q_err_from_text("badmsg");
    if (type == Q_WIRE_SYNC) {
        respond(c, reason);
        return q_ipc_leave(c);
    }
    if (type == Q_WIRE_RESPONSE && c.awaiting && !c.response) c.response = std::move(reason);
    q_ipc_drop(c);
}

// A good message for which there is no memory is answered with that, and the next one may fit.
bool is_answered(const q_wire_decoded& got) { return got.is_readable() || q_err_memory_ended(got.value); }

// `raw`: the bytes, when they were no value; `::` where nobody asks for them.
void act_on(q_connection& c, ref value, const ref& raw, q_wire_type type) {
    if (raw) refuse(c, raw, type);
    else if (type == Q_WIRE_SYNC && is_put_off(c)) c.held.push_back(std::move(value));
    else if (type != Q_WIRE_RESPONSE) serve(c, value, type);
    else if (c.unwanted) --c.unwanted;
    else if (c.awaiting && !c.response) c.response = std::move(value);
    else q_log("ipc: dropping unexpected response frame (handle=" + std::to_string(c.handle) + ")");
}

// A long message, of which the inbox only has what came before we knew.
bool step_long(q_connection& c) {
    q_wire_intake& intake = *c.intake;
    while (!intake.is_complete() && !c.inbox.unread().empty()) {
        const std::span<uint8_t> room = intake.room();
        const byte_span bytes = c.inbox.unread().first(std::min(room.size(), c.inbox.unread().size()));
        if (room.empty()) return q_ipc_drop(c), false;
        std::copy(bytes.begin(), bytes.end(), room.begin());
        intake.came(bytes.size());
        c.inbox.take(bytes.size());
    }
    c.inbox.keep();
    if (!intake.is_complete()) return false;
    std::unique_ptr<q_wire_intake> whole = std::move(c.intake);
    const q_wire_type type = whole->header.type;
    const bool shows_bytes = q_ipc_callback(".z.bm").has_value();
    q_wire_decoded got = [&] {
        const q_ipc_serving serving(&c, c.restricted);
        return whole->value(shows_bytes);
    }();
    const ref raw = is_answered(got) ? ref() : shows_bytes ? whole->payload() : tal_null();
    whole.reset();
    act_on(c, std::move(got.value), raw, type);
    return true;
}

ref payload_of(byte_span message, const q_wire_header& header) {
    const byte_span payload = message.subspan(q_wire_header_bytes);
    ref expanded = header.compressed ? q_wire_uncompress_payload(payload, header.big_endian) : ref();
    return expanded && !expanded.failed() ? std::move(expanded)
                                          : tal_vec_from_raw(TAL_U8, payload.data(), int64_t(payload.size()));
}

// Takes one message out of what has arrived, and does what it says. False when none is complete. While
// it is evaluated, others of the same connection may be: when it asks its sender something in turn.
bool step(q_connection& c) {
    if (c.closed) return false;
    if (c.leaving) return c.inbox.take(c.inbox.unread().size()), false;
    if (!c.ready || c.web) c.inbox.keep();
    if (!c.ready && !c.web && q_web_starts(c)) c.web = std::make_shared<q_web_state>(false);
    if (c.web) return q_web_step(c);
    if (!c.ready) return log_in(c);
    if (!c.held.empty() && !is_put_off(c)) {
        c.inbox.keep();
        const ref request = std::move(c.held.front());
        c.held.pop_front();
        serve(c, request, Q_WIRE_SYNC);
        return true;
    }
    if (c.intake) return step_long(c);
    const byte_span bytes = c.inbox.unread();
    q_wire_header header;
    if (bytes.size() < q_wire_header_bytes) return c.inbox.keep(), false;
    if (!q_wire_header_parse(bytes.data(), &header)) return refuse_bytes(c), false;
    if (bytes.size() < size_t(header.length)) {
        if (!q_wire_intake::fits(header)) return c.inbox.keep(), false;
        c.inbox.take(q_wire_header_bytes);
        c.intake = std::make_unique<q_wire_intake>(header);
        return step_long(c);
    }

    const byte_span message = bytes.first(size_t(header.length));
    q_wire_decoded got = [&] { // a message may name a table that lies on a disk here
        const q_ipc_serving serving(&c, c.restricted);
        return q_wire_deserialize_ex(message);
    }();
    const ref raw = is_answered(got) ? ref() : payload_of(message, header);
    c.inbox.take(message.size()); // `message` is gone
    c.inbox.keep();

    act_on(c, std::move(got.value), raw, header.type);
    return true;
}

// One read, which may wait for a moment. False at the end of the stream.
bool receive(q_connection& c, bool wait) {
    // Something long goes straight to where it stays.
    const std::span<uint8_t> frame = c.web ? q_web_room(c) : std::span<uint8_t>();
    const std::span<uint8_t> room = !frame.empty() ? frame : c.intake ? c.intake->room() : c.inbox.passing_room();
    if (room.empty()) return false;
    c.filled |= c.web && c.web->frames.joined_bytes() > q_ipc_much;
    const bool shared = c.queued() && tal_sock_io(c.handle); // another thread may send, and encryption is one for both
    if (shared && wait) tal_sock_wait_readable(c.handle, q_ipc_moment_ms);
    const auto alone = shared ? c.out->alone() : std::unique_lock<std::mutex>();
    const int64_t n = (wait && !shared ? tal_sock_recv : tal_sock_recv_some)(c.handle, room.data(), room.size());
    if (n <= 0) c.inbox.keep();
    else if (!frame.empty()) c.web->frames.came(size_t(n));
    else if (c.intake) c.intake->came(size_t(n));
    else c.inbox.came(size_t(n));
    if (n == int64_t(room.size())) c.loop->again(c.selector); // there may be more
    return n > 0 || (n < 0 && errno == EAGAIN);
}

// On a port that speaks TLS the first byte tells who wants it. True once there is something for us to read.
bool greet(q_connection& c) {
    const int progress = q_tls_server_greet(c.handle);
    if (progress < 0) return q_ipc_drop(c), false;
    c.greeting = progress == 0;
    if (!c.greeting) q_ipc_set_deadline(c, login_ms);
    return !c.greeting;
}

void read_for_nobody(q_connection& c) {
    const auto alone = c.out ? c.out->alone() : std::unique_lock<std::mutex>();
    char bytes[1 << 16];
    for (int i = 0; i < 16 && tal_sock_recv_some(c.handle, bytes, sizeof bytes) > 0; ++i) {
    }
}

// The first message, and others as long as it does not take long.
void take_turn(q_connection& c) {
    int64_t end = 0;
    while (step(c)) {
        if (c.closed || (c.inbox.unread().empty() && c.held.empty())) continue;
        const int64_t now = tal_monotonic_ns();
        if (!end) end = now + turn_ns;
        if (now < end) continue;
        c.unserved = true;
        return c.loop->again(c.selector);
    }
}

void read_and_serve(const q_connection_ref& c) {
    if (c->greeting && !greet(*c)) return q_ipc_watch_writes(*c);
    const ref done = q_catch_full([&] {
        const bool kept = std::exchange(c->unserved, false), open = kept || receive(*c, false);
        if (kept) c->loop->again(c->selector); // for what has come since
        take_turn(*c);
        return open ? ref() : tal_null();
    });
    if (done && !done.failed() && c->leaving && c->queued()) return c->loop->stop_reading(c->selector);
    if (done && (done.failed() || !c->web || !q_web_cut_short(*c))) q_ipc_drop(*c);
    const tal_sock_io_t* io = c->closed ? nullptr : tal_sock_io(c->handle);
    if (!io) return;
    if (io->more) c->loop->again(c->selector);
    if (io->send_must_read) q_ipc_send_queued(*c);
    q_ipc_watch_writes(*c);
}

void on_read(tal_poll_t&, tal_selector_t& self) {
    const q_connection_ref c = of(self);
    tal_interrupt_clear(); // it was meant for what ran before
    read_and_serve(c);
}

void on_write(tal_poll_t& loop, tal_selector_t& self) {
    const q_connection_ref c = of(self);
    if (const tal_sock_io_t* io = tal_sock_io(c->handle); io && io->recv_must_write) on_read(loop, self);
    if (!c->closed) q_ipc_can_write(*c);
}

// Nobody may need that much again. By then what the connection had is free.
void give_back_soon(tal_poll_t& loop) {
    static bool waits = false;
    if (std::exchange(waits, true)) return;
    loop.timers.add(500, 1, tal_fn_unary("give_back", 0, [](tal_t*) {
                        waits = false;
                        tal_heap_gc();
                        return tal_null();
                    }));
}

void on_close(tal_poll_t& loop, tal_selector_t& self) {
    const q_connection_ref c = of(self);
    const tal_time_out nobody_hurries; // whatever was interrupted when it closed, lists of clients are kept right
    c->closed = true;
    ++q_ipc_gone;
    connections.erase(c->handle);
    if (c->web && !c->quietly) q_web_gone(*c);
    else if (c->ready && !c->quietly) tell(*c, ".z.pc", tal_i32(c->handle));
    if (c->out) c->out->give_up();
    const int64_t lost = c->out ? c->out->lost() : 0;
    if (lost && c->outbound && !c->web)
        q_log("ipc: " + c->address + " (handle=" + std::to_string(c->handle) + ") closed and did not take " +
              std::to_string(lost) + (lost == 1 ? " message" : " messages"));
    tal_sock_close(c->handle); // last: until now nobody else could be given the number
    if (c->filled || c->intake) give_back_soon(loop);
    if (c->worker > 0) q_worker_end({&c->worker, 1}, worker_ms);
    if (c->to_parent) c->loop->exit(0);
}

// ---- accepting ---------------------------------------------------------------------------------

// Without descriptors nobody can be accepted, and who waits would wake the loop for ever. One that is kept
// for this case, from the first listener on, lets us turn them away.
int spare = -1;

void keep_spare() {
    if (spare < 0) spare = open("/dev/null", O_RDONLY | O_CLOEXEC);
}

// Whether it was for want of descriptors that a client got none, or no number of its own.
bool turned_away() {
    if (errno != EMFILE && errno != ENFILE) return false;
    q_log("ipc: a client was turned away, as no more files may be open");
    return true;
}

void turn_away(int listener) {
    if (spare >= 0) close(std::exchange(spare, -1));
    tal_sock_close(tal_sock_accept(listener));
    keep_spare();
}

// One in each turn of the loop, more when turns take long. Most say at once what they want; to listen then saves another
// turn. It may also end the listener, `self`.
void on_knock(tal_poll_t& loop, tal_selector_t& self) {
    static int64_t last = 0;
    const int64_t now = tal_time_now_ms(), most = now - std::exchange(last, now) > 5 ? 16 : 1;
    q_connection_ref came[16];
    for (int64_t i = 0; i < most; ++i) {
        const int socket = tal_sock_accept(self.descriptor);
        if (socket < 0) {
            if (turned_away()) turn_away(self.descriptor);
            break;
        }
        const q_connection_ref c = q_ipc_adopt(loop, socket, false);
        if (!c) {
            turned_away();
            continue;
        }
        c->greeting = q_tls_server_mode() != 0;
        q_ipc_set_deadline(*c, login_ms);
        came[i] = c;
    }
    tal_interrupt_clear();
    for (const q_connection_ref& c : came)
        if (c && !c->closed) read_and_serve(c);
}

void look_at_peer(q_connection& c) {
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    if (getpeername(c.handle, reinterpret_cast<sockaddr*>(&peer), &size) != 0) return;
    c.local_socket = peer.ss_family == AF_UNIX;
    if (peer.ss_family == AF_INET) c.peer = ntohl(reinterpret_cast<sockaddr_in&>(peer).sin_addr.s_addr);
    c.same_machine = peer.ss_family == AF_INET ? c.peer >> 24 == 127 : tal_sock_is_loopback(c.handle);
    const in6_addr& wide = reinterpret_cast<sockaddr_in6&>(peer).sin6_addr;
    if (peer.ss_family == AF_INET6 && IN6_IS_ADDR_V4MAPPED(&wide)) c.peer = ntohl(wide.s6_addr32[3]);
}

} // namespace

// What our own servers send may take long, and so may what is done after a connection's end.
static int64_t time_for(const q_connection* c) {
    return c && !c->outbound && !c->closed && !c->leaving ? q_setting.timeout * 1000 : 0;
}

q_ipc_serving::q_ipc_serving(q_connection* c, bool restricted)
    : before(std::exchange(current, c)), context(q_env_ctx()), rights(restricted), limit(time_for(c)) {}
q_ipc_serving::~q_ipc_serving() {
    if (limit.is_over() && current) q_ipc_complain(*current, "asked for what took too long");
    if (q_env_ctx() != context && current) q_env_ctx_set(context);
    current = before;
}

q_connection* q_ipc_current() { return current; }

q_connection_ref q_ipc_find(int64_t handle) {
    const auto found = handle == int(handle) ? connections.find(int(handle)) : connections.end();
    return found != connections.end() && is_open(*found->second) ? found->second : nullptr;
}

bool q_ipc_has_left(int64_t handle) {
    const auto found = handle == int(handle) ? connections.find(int(handle)) : connections.end();
    return found != connections.end() && !found->second->outbound && found->second->leaving && !found->second->quietly;
}

void q_ipc_complain(const q_connection& c, std::string_view what) {
    if (c.outbound) return;
    constexpr size_t longest_name = 50;
    const bool has_name = c.user.size() <= longest_name && q_fmt_printable(c.user) == c.user; // else it may be anything
    std::string who = has_name ? c.user : "";
    if (const std::string address = tal_sock_peer(c.handle); !address.empty())
        who += (who.empty() ? "" : " at ") + address;
    q_log_asked("ipc: " + (who.empty() ? "a client" : who) + " " + std::string(what) +
                " (handle=" + std::to_string(c.handle) + ")");
}

std::vector<q_connection_ref> q_ipc_all() {
    std::vector<q_connection_ref> all;
    for (const auto& [handle, c] : connections)
        if (is_open(*c)) all.push_back(c);
    return all;
}

int tal_ipc_listen_at(tal_poll_t& loop, uint32_t address, uint16_t port, bool shared) {
    tal_selector_t listener;
    listener.descriptor = tal_sock_listen_at(address, port, shared);
    if (listener.descriptor < 0) return -1;
    keep_spare();
    tal_sock_set_nonblocking(listener.descriptor);
    listener.on_read = on_knock;
    listener.on_close = [](tal_poll_t&, tal_selector_t& self) { tal_sock_close(self.descriptor); };
    const int descriptor = listener.descriptor, id = loop.add(std::move(listener));
    if (id < 0) tal_sock_close(descriptor);
    return id;
}

q_connection_ref q_ipc_adopt(tal_poll_t& loop, int descriptor, bool outbound) {
    loop.on_idle = q_ipc_send_gathered;
    const int handle = tal_sock_renumber(descriptor);
    if (handle < 0) return nullptr;
    if (outbound) tal_sock_set_timeout(handle, q_ipc_moment_ms);
    try {
        const auto c = std::make_shared<q_connection>();
        c->handle = handle;
        c->loop = &loop;
        c->opened = q_ipc_now();
        c->outbound = c->ready = outbound;
        c->needs_password = q_ipc_passwords_on();
        c->restricted = loop.restricted;
        look_at_peer(*c);

        tal_selector_t selector;
        selector.descriptor = handle;
        selector.data = c.get();
        selector.on_read = on_read;
        selector.on_write = on_write;
        selector.on_close = on_close;
        selector.reads_all = true;
        connections[handle] = c;
        c->selector = loop.add(std::move(selector));
        if (c->selector >= 0) return c;
    } catch (const std::bad_alloc&) {
        errno = ENOMEM;
    }
    connections.erase(handle);
    tal_sock_close(handle);
    return nullptr;
}

bool q_ipc_serve_link(tal_poll_t& loop, int socket) {
    const q_connection_ref c = q_ipc_adopt(loop, socket, false);
    if (!c) return false;
    c->needs_password = false;
    c->to_parent = true;
    return true;
}

int64_t q_ipc_now() { return tal_now_ns() - epoch_2000 * ns_per_second; }

bool q_ipc_stands(const q_connection& c) { return !c.closed && !c.leaving && !tal_sock_is_left(c.handle); }

void q_ipc_close(q_connection& c) {
    if (c.web) return q_web_hang_up(c);
    c.quietly = true;
    const bool stands = c.outbound ? q_ipc_wait_queued(c) : q_ipc_send_queued(c);
    if (stands && (c.queued() || tal_sock_held(c.handle))) return q_ipc_leave(c);
    ++q_ipc_gone;
    q_ipc_drop(c);
}

// Those whom we called may be busy as long as they like, others for a while; and all only for a moment when we are told to
// end. Together, since one may wait for another. What they say is read: they may wait for that, and a socket that is closed
// with something unread takes back what it has sent.
void q_ipc_end(bool soon) {
    const tal_time_out nobody_hurries;
    struct last_words {
        q_connection_ref to;
        int64_t left, since;
    };
    std::vector<last_words> all;
    std::vector<int> workers;
    q_ipc_send_gathered();
    for (const auto& [handle, c] : std::exchange(connections, {})) {
        if (c->web) q_web_farewell(*c);
        all.push_back({c, INT64_MAX, 0});
    }
    for (int64_t told = 0; !all.empty();) {
        const int64_t now = tal_time_now_ms();
        if (!told && (soon || tal_interrupted())) told = now;
        std::vector<pollfd> stuck;
        std::erase_if(all, [&](last_words& l) {
            q_connection& c = *l.to;
            const bool stands = !c.closed && q_ipc_send_queued(c);
            const int64_t left = stands ? c.queued() + tal_sock_held(c.handle) : 0;
            if (left < std::exchange(l.left, left)) l.since = now;
            const int64_t waits = told ? soon_ms : c.outbound && c.worker < 0 ? INT64_MAX : q_ipc_stalled_ms;
            if (left && now - l.since < waits && (!told || now - told < q_ipc_stalled_ms)) {
                read_for_nobody(c);
                stuck.push_back({c.handle, short(c.queued() ? POLLOUT : 0), 0});
                return false;
            }
            if (c.worker > 0) workers.push_back(std::exchange(c.worker, -1));
            c.quietly = true;
            q_ipc_drop(c);
            return true;
        });
        if (!all.empty()) poll(stuck.data(), stuck.size(), 10);
    }
    q_worker_end(workers, worker_ms);
}

failure q_ipc_post(q_connection& c, tal_t* value) {
    bool open;
    const ref sent = q_provided_to_send(value);
    if (sent.failed()) return sent.share();
    if (failure problem = q_ipc_say(c, sent, Q_WIRE_ASYNC, &open)) return problem;
    if (!open && c.outbound) return tal_error("io", "ipc async send failed"); // for others `.z.pc` will tell
    return {};
}

ref q_ipc_request(q_connection& c, tal_t* value) {
    const q_connection_ref held = c.shared_from_this();
    if (c.web) return tal_error("nyi", "sync send on a websocket handle");
    if (c.awaiting) { // the other side caused it, and is told why: errors travel as their text
        const ref why = tal_charv("io: this connection waits for an answer already; neg[h] sends without waiting");
        return q_err_signal(Q_ERR_IO, why);
    }
    bool open = true;
    const ref sent = q_provided_to_send(value);
    if (sent.failed()) return sent.share();
    if (failure problem = q_ipc_say(c, sent, Q_WIRE_SYNC, &open)) return problem;
    if (!open || !q_ipc_wait_queued(c)) return tal_error("io", "ipc send failed");
    c.awaiting = true;
    if (!c.outbound) tal_sock_set_timeout(c.handle, q_ipc_moment_ms);
    for (;;) {
        while (!c.response && step(c)) {
        }
        if (c.response || c.closed) break;
        if (!open) {
            q_ipc_drop(c);
            break;
        }
        if (tal_interrupted()) {
            // Others use a connection that a client's request found too slow. A worker would go on for ever.
            if (tal_interrupted_for_good() && c.worker < 0) ++c.unwanted;
            else q_ipc_drop(c);
            c.awaiting = false;
            return q_err(Q_ERR_STOP);
        }
        q_ipc_send_gathered(); // what was said while the other side asked us
        open = receive(c, true);
    }
    c.awaiting = false;
    if (!c.response) return tal_error("io", "connection closed");
    if (!c.closed && !c.inbox.unread().empty()) c.loop->again(c.selector);
    return std::move(c.response);
}

void q_ipc_trace(const ref& answer) { q_ctx_trace(answer); }
std::optional<ref> q_ipc_callback(std::string_view name) { return callback(tal_sym_intern(name)); }

void q_ipc_set_deadline(q_connection& c, int64_t ms) {
    c.deadline = ms ? tal_time_now_ms() + ms : INT64_MAX;
    if (ms && sweeper < 0) sweeper = c.loop->timers.add(1000, 0, tal_fn_unary("sweep", 0, sweep));
}

void q_ipc_drop(q_connection& c) {
    if (!c.closed) c.loop->remove(c.selector);
}

bool q_ipc_defer() {
    q_connection* c = current;
    if (!c || !c->serving) return false;
    if (c->deferred == c->serving) return true;
    if (c->deferred && !c->deferred_sent) return false;
    c->deferred = c->serving;
    c->deferred_sent = false;
    return true;
}

bool q_ipc_answer_deferred(q_connection& c, const ref& answer) {
    if (!c.deferred || c.deferred_sent) return false;
    c.deferred_sent = true;
    respond(c, answer);
    if (!c.held.empty() && !c.closed) c.loop->again(c.selector);
    return true;
}
