// What a connection sends. An answer goes at once, as much of it as the other side takes. The rest, and small messages for
// which nobody waits, lie in the connection's outflow: the event loop sends them, and a thread when the loop is kept from it.
#include <cerrno>
#include <sys/socket.h>

#include "mem/limits.h"
#include "qlang/io/net/connections.h"
#include "runtime/held_back.h"
#include "runtime/interrupt.h"
#include "runtime/socket.h"

namespace {

constexpr int end_ms = 5'000;                     // for the other side to close too
constexpr int64_t together = 1 << 16;             // so much is gathered; then the other thread begins to send it,
constexpr int64_t for_both = 4 * together;        // and when that is not enough, we do too
constexpr int64_t most_queued = int64_t{1} << 30; // for those who came to us, behind an answer of any length
constexpr int64_t most_ahead = 256 << 20;         // for those whom we called: then we wait
constexpr int64_t worth_a_look = 32 << 20;        // queued since the last one
int64_t not_looked_at = 0;

bool give_up(q_connection& c) {
    shutdown(c.handle, SHUT_RDWR); // the loop will find the end, and close
    if (c.out) c.out->give_up();
    c.deadline = INT64_MAX;
    return false;
}

// The other side closes first: if we did, with bytes of its own unread, it could lose what we sent.
void hang_up(q_connection& c) {
    c.ended = tal_sock_end(c.handle);
    q_ipc_set_deadline(c, end_ms);
    q_ipc_watch_writes(c);
}

void queue(q_connection& c, const ref& held, byte_span bytes, bool ends_message) {
    not_looked_at += int64_t(bytes.size());
    q_outflow::of(c)->add(held, bytes, ends_message);
}

// What clients do not take may fill as much memory as it leaves to others. Then those go who took nothing for longest.
void make_room() {
    not_looked_at = 0;
    const auto is_much = [] { return q_outflow::kept_for_clients() > int64_t(tal_available_memory()); };
    while (is_much() && (tal_heap_gc(), is_much())) {
        q_connection* slowest = nullptr;
        for (q_connection* c : q_outflow::all()) {
            q_ipc_look_at_sending(*c); // the other thread may have sent some of it while we were busy
            if (c->stalls && !c->outbound && (!slowest || c->deadline < slowest->deadline)) slowest = c;
        }
        if (!slowest) return;
        q_ipc_complain(*slowest, "does not take what is sent, and the memory is needed");
        give_up(*slowest);
    }
}

// Sends as much of it as the other side takes now, and queues the rest.
bool send_piece(q_connection& c, const ref& held, byte_span bytes, bool ends_message) {
    if (!c.queued()) {
        const int64_t n = tal_sock_send_some(c.handle, bytes.data(), bytes.size());
        if (n < 0 && errno != EAGAIN) return give_up(c);
        if (n > 0) bytes = bytes.subspan(size_t(n));
        if (bytes.empty()) return true;
    }
    queue(c, held, bytes, ends_message);
    return true;
}

// Those whom we called may be busy: we go on, and wait only when very much lies here. For those who came to us we never
// wait.
bool send_rest(q_connection& c, q_urgency urgency = q_urgency::at_once) {
    if (!c.queued()) return c.deadline = INT64_MAX, !c.out || !c.out->is_broken();
    if (c.out->is_stuck()) {
    } else if (urgency == q_urgency::at_once) {
        c.out->send();
    } else {
        q_outflow::hurry();
        if (c.queued() >= for_both) c.out->send_unless_busy();
    }
    q_ipc_look_at_sending(c);
    if (c.out->is_broken()) return false;
    if (c.outbound) return c.queued() <= most_ahead || q_ipc_wait_queued(c, most_ahead / 2);
    c.filled |= c.queued() > q_ipc_much;
    if (not_looked_at >= worth_a_look) make_room();
    if (c.queued() <= most_queued || c.out->waiting() <= most_queued) return !c.out->is_broken();
    q_ipc_complain(c, "does not take what is sent");
    return give_up(c);
}

byte_span all_bytes(const ref& vector) {
    return {static_cast<const uint8_t*>(tal_raw_data(vector)), size_t(vector->len * tal_width(vector))};
}

} // namespace

bool q_ipc_send(q_connection& c, const ref& message, q_urgency urgency) {
    if (c.closed) return false;
    const ref smaller = c.compresses ? q_wire_compress(message) : ref();
    const ref& bytes = smaller && !smaller.failed() ? smaller : message;
    if (urgency == q_urgency::gathered && bytes->len < together) {
        queue(c, bytes, all_bytes(bytes), true);
        return c.queued() < together ? !c.out->is_broken() : send_rest(c, urgency);
    }
    if (urgency == q_urgency::at_once) q_ipc_send_gathered();
    return send_piece(c, bytes, all_bytes(bytes), true) && send_rest(c, urgency);
}

bool q_ipc_send_to_all(std::span<q_connection* const> to, const ref& message) {
    bool all = true;
    if (to.size() < 2 || message->len >= q_wire_shrinks_from) {
        for (q_connection* c : to) all &= q_ipc_send(*c, message, q_urgency::gathered) || !c->outbound;
        return all;
    }
    if (!q_outflow::add_to_all(to, all_bytes(message)))
        for (q_connection* c : to) all &= send_rest(*c, q_urgency::gathered) || !c->outbound;
    return all;
}

bool q_ipc_send_with_head(q_connection& c, const ref& head, const ref& message) {
    if (c.closed) return false;
    return send_piece(c, head, all_bytes(head), false) && send_piece(c, message, all_bytes(message), true) &&
           send_rest(c);
}

failure q_ipc_say(q_connection& c, tal_t* value, q_wire_type type, bool* open) {
    std::vector<q_wire_lent> lent;
    const ref message = q_wire_serialize(value, type, c.compresses ? nullptr : &lent);
    if (message.failed()) return message.share();
    *open = !c.closed;
    const q_urgency urgency = type == Q_WIRE_ASYNC ? q_urgency::gathered : q_urgency::at_once;
    if (lent.empty()) return *open = q_ipc_send(c, message, urgency), failure();
    if (urgency == q_urgency::at_once) q_ipc_send_gathered();
    const byte_span bytes = all_bytes(message);
    size_t done = 0;
    for (const q_wire_lent& l : lent) {
        *open = *open && send_piece(c, message, bytes.subspan(done, l.at - done), false) &&
                send_piece(c, l.vector, all_bytes(l.vector), l.at == bytes.size());
        done = l.at;
    }
    *open = *open && (done == bytes.size() || send_piece(c, message, bytes.subspan(done), true)) && send_rest(c);
    return {};
}

bool q_ipc_send_queued(q_connection& c) {
    if (!c.queued()) return !c.out || !c.out->is_broken(); // a deadline of its login stays
    c.out->send();
    q_ipc_look_at_sending(c);
    return !c.out->is_broken();
}

// In short turns: the thread that sends too may take the room for which we wait.
bool q_ipc_wait_queued(q_connection& c, int64_t down_to) {
    while (q_ipc_send_queued(c) && c.queued() > down_to && !tal_interrupted())
        if (tal_sock_wait_writable(c.handle, q_ipc_moment_ms) < 0 || c.deadline <= tal_time_now_ms()) return give_up(c);
    return !c.out || !c.out->is_broken();
}

void q_ipc_send_gathered() {
    tal_let_go();
    if (!q_outflow::any()) return;
    for (q_connection* c : q_outflow::all()) {
        if (!c->out->is_stuck()) c->out->send();
        q_ipc_look_at_sending(*c);
    }
}

void q_ipc_look_at_sending(q_connection& c) {
    const bool stalls = c.out && c.out->is_stuck();
    if (stalls && !c.outbound && (!c.stalls || c.out->taken() > c.taken)) q_ipc_set_deadline(c, q_ipc_stalled_ms);
    if (c.stalls && !stalls && !c.ended) c.deadline = INT64_MAX;
    c.stalls = stalls;
    if (stalls) c.taken = c.out->taken();
    if (c.leaving && !c.ended && !c.queued()) hang_up(c);
    else if (stalls != c.watches_writes) q_ipc_watch_writes(c);
}

// Encryption may have to write before it reads on, and the other way round.
void q_ipc_watch_writes(q_connection& c) {
    if (c.closed) return;
    const tal_sock_io_t* io = tal_sock_io(c.handle);
    const bool to_say = (c.out && c.out->is_stuck()) || (c.leaving && !c.ended);
    const bool wanted = io ? io->recv_must_write || (to_say && !io->send_must_read) : to_say;
    if (wanted != c.watches_writes) c.loop->watch_writes(c.selector, c.watches_writes = wanted);
}

void q_ipc_can_write(q_connection& c) {
    if (c.queued()) c.out->send();
    q_ipc_look_at_sending(c);
    q_ipc_watch_writes(c);
}

void q_ipc_leave(q_connection& c) {
    c.leaving = true;
    ++q_ipc_gone;
    q_ipc_can_write(c);
}
