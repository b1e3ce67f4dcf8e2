// Connections between q processes, in both directions. The event loop reads what arrives; a message is
// evaluated as soon as it is whole.
//
//   client  | user:password | capability | 0 |
//   server  | capability |                     or the connection closes
//   both    messages (value_bytes.h)
//
// A connection's handle is its descriptor.
#pragma once

#include <algorithm>
#include <list>
#include <memory>
#include <span>
#include <string>

#include "qlang/io/net/inbox.h"
#include "qlang/io/net/outflow.h"
#include "qlang/io/wire/intake.h"
#include "qlang/values/globals.h"
#include "runtime/loop.h"
#include "runtime/time_limit.h"

struct q_web_state;

inline constexpr int q_ipc_moment_ms = 100;     // so often who waits for an answer looks for Ctrl-C
inline constexpr int q_ipc_stalled_ms = 30'000; // for the other side to take some of what we send
inline constexpr int64_t q_ipc_much = 1 << 20;  // bytes, for one connection

struct q_connection : std::enable_shared_from_this<q_connection> {
    // What every message needs, together: with thousands of connections each new line of memory takes its time.
    tal_poll_t* loop = nullptr;
    int handle = -1, selector = -1;
    bool greeting = false; // whether it is encrypted will show, or its TLS handshake goes on
    bool ready = false;    // logged in
    bool leaving = false;  // closed for us; the other side still gets what was sent before
    bool closed = false;
    bool outbound = false, restricted = false, compresses = false;
    bool awaiting = false;      // a request of ours has no answer yet
    int unwanted = 0;           // answers to come to requests that took too long
    bool deferred_sent = false; // of the request `deferred`
    bool unserved = false;      // its turn ended before all that had arrived was done
    q_inbox inbox;
    std::unique_ptr<q_wire_intake> intake;           // a long message that is arriving
    std::shared_ptr<q_web_state> web;                // it speaks HTTP or WebSocket (io/web/web_connections.h)
    int64_t requests = 0, serving = 0, deferred = 0; // numbers of requests; 0: none
    std::list<ref> held;                             // requests behind one whose answer was put off
    std::shared_ptr<q_outflow> out;                  // what is to be sent; null as long as there was nothing
    int64_t queued() const { return out ? out->bytes() : 0; }
    bool stalls = false;          // the other side did not take all of it
    int64_t taken = 0;            // what it had taken when we last looked; bytes
    int64_t deadline = INT64_MAX; // of the login, or of the next progress in sending; ms
    bool filled = false;          // much memory, with what it sent or did not take
    ref response;

    int64_t opened = 0;        // nanoseconds since 2000
    std::string user, address; // address: what hopen was given, the password hidden; empty for who came to us
    uint32_t peer = 0;         // IPv4
    int worker = -1;           // the process behind it that ends with it
    bool to_parent = false;    // we are such a process
    bool local_socket = false, same_machine = false, needs_password = false;
    bool quietly = false;                       // without .z.pc
    bool watches_writes = false, ended = false; // ended: the other side knows that nothing more will come
};
using q_connection_ref = std::shared_ptr<q_connection>;

q_connection_ref q_ipc_find(int64_t handle); // logged in; null for anything else
bool q_ipc_has_left(int64_t handle);         // it came to us and is gone, which `.z.pc` has not told yet
q_connection* q_ipc_current();               // whose request is being served; null for none
std::vector<q_connection_ref> q_ipc_all();   // by handle
// To the log: who came to us, and what about them.
void q_ipc_complain(const q_connection& c, std::string_view what);
inline int64_t q_ipc_gone = 0; // grows with each connection that either side closes

int tal_ipc_listen_at(tal_poll_t& loop, uint32_t address, uint16_t port,
                      bool shared); // the listener's id; -1 with errno
// Makes a descriptor a connection that the loop serves; null, and the descriptor closed, when that fails.
q_connection_ref q_ipc_adopt(tal_poll_t& loop, int descriptor, bool outbound);
bool q_ipc_serve_link(tal_poll_t& loop, int socket); // whoever started us; without them the loop ends
int64_t q_ipc_now();                                 // nanoseconds since 2000
// The other side is still there, as far as one can know. What it has sent waits for its turn.
bool q_ipc_stands(const q_connection& c);
void q_ipc_close(q_connection& c); // without .z.pc; what is queued still goes
void q_ipc_end(bool soon);         // the process ends: sends everything that is queued, and closes

failure q_ipc_post(q_connection& c, tal_t* value); // waits for no answer
ref q_ipc_request(q_connection& c, tal_t* value);  // waits for the answer

// Sending (send.cpp). What nobody waits for may be gathered. All else leaves at once, and before it, to everybody, what
// was said earlier: who has an answer finds everywhere what the one who gave it had told others.
enum class q_urgency { gathered, at_once };
bool q_ipc_send(q_connection& c, const ref& message, q_urgency = q_urgency::at_once); // false: the connection is broken
// Gathered, and kept once. False when a connection of ours is broken.
bool q_ipc_send_to_all(std::span<q_connection* const> to, const ref& message);
bool q_ipc_send_with_head(q_connection& c, const ref& head, const ref& message); // neither is copied
void q_ipc_send_gathered();                                                      // of all connections
// Why a value cannot be sent; a connection that broke meanwhile is no reason, but not `open` any more.
failure q_ipc_say(q_connection& c, tal_t* value, q_wire_type type, bool* open);
// Sends what the other side takes now, of what is queued. False when the connection is broken.
bool q_ipc_send_queued(q_connection& c);
// Waits until no more bytes than that are left: without end for those whom we called, who may be busy, and for others as
// long as they take some of it now and then. Interrupted, it leaves the rest to the loop.
bool q_ipc_wait_queued(q_connection& c, int64_t down_to = 0);
void q_ipc_watch_writes(q_connection& c);    // when there is something to do as soon as the socket can be written
void q_ipc_can_write(q_connection& c);       // that is now
void q_ipc_look_at_sending(q_connection& c); // how far it came, whoever sent: who takes nothing has a deadline
void q_ipc_leave(q_connection& c);           // nothing more is read; what was sent before still arrives

// For those who read the stream in another way (io/web/web_connections.h).
std::optional<ref> q_ipc_callback(std::string_view name); // the function in .z, when it is set
void q_ipc_trace(const ref& answer);                      // to standard error, when it failed and `\e` is 2
bool q_ipc_admits(q_connection& c, std::string_view password);
void q_ipc_set_deadline(q_connection& c, int64_t ms); // 0: none
void q_ipc_drop(q_connection& c);                     // at once

// The request being served gets its answer later. False when none is, or when another one still waits.
bool q_ipc_defer();
bool q_ipc_answer_deferred(q_connection& c, const ref& answer); // false when no request waits for it

// Who may log in: lines of `user:secret`, the secret plain or its MD5 or SHA-1 in hexadecimal digits.
bool q_ipc_passwords_load(const char* path); // false with errno
bool q_ipc_passwords_on();

// Handle 0, or code that no connection asked for: nobody is being served, with all rights or with those given.
// A connection leaves the namespace as it was, since others ask here too. What others ask for ends after `\T` seconds.
class q_ipc_serving {
public:
    q_ipc_serving(q_connection* c, bool restricted);
    ~q_ipc_serving();
    q_ipc_serving(const q_ipc_serving&) = delete;

private:
    q_connection* before;
    int64_t context;
    q_rights rights;
    tal_time_limit limit;
};
