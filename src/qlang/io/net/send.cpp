// What a connection sends: at once as much as the other side takes. The rest waits in a queue, and goes when the event
// loop finds that the socket can be written.
#include <cerrno>
#include <sys/socket.h>

#include "qlang/io/net/connections.h"
#include "runtime/socket.h"
#include "runtime/timer.h"

namespace {

constexpr int end_ms = 5'000; // for the other side to close too
constexpr int64_t most_queued = int64_t{1} << 30;

void sent(q_connection& c, size_t n) {
    c.queued_bytes -= int64_t(n);
    byte_span& bytes = c.outbox.front().bytes;
    bytes = bytes.subspan(n);
    if (bytes.empty()) c.outbox.pop_front();
}

// The stream is cut inside a message. The loop will find its end, and close.
bool give_up(q_connection& c) {
    shutdown(c.handle, SHUT_RDWR);
    c.outbox.clear();
    c.queued_bytes = 0;
    c.deadline = INT64_MAX;
    return false;
}

// The other side closes first: if we did, with bytes of its own unread, it could lose what we sent.
void hang_up(q_connection& c) {
    c.ended = tal_sock_end(c.handle);
    q_ipc_set_deadline(c, end_ms);
    q_ipc_watch_writes(c);
}

// Sends as much of it as the other side takes now, and queues the rest.
bool send_piece(q_connection& c, const ref& held, byte_span bytes, bool ends_message) {
    if (c.outbox.empty()) {
        const int64_t n = tal_sock_send_some(c.handle, bytes.data(), bytes.size());
        if (n < 0 && errno != EAGAIN) return give_up(c);
        if (n > 0) bytes = bytes.subspan(size_t(n));
        if (bytes.empty()) return true;
    }
    c.outbox.push_back({held.share(), bytes, ends_message});
    c.queued_bytes += int64_t(bytes.size());
    return true;
}

// Whoever waited doesn't any more; the stream stays whole.
bool leave_to_loop(q_connection& c) {
    if (c.deadline == INT64_MAX) q_ipc_set_deadline(c, q_ipc_stalled_ms);
    q_ipc_watch_writes(c);
    return true;
}

// What we ask of others is on its way before we go on. For those who came to us we never wait: the loop sends the
// rest as they take it.
bool send_rest(q_connection& c, bool others_wait) {
    if (c.outbox.empty()) return c.deadline = INT64_MAX, true;
    if (c.outbound) return q_ipc_send_queued(c, q_ipc_stalled_ms);
    if (others_wait) return c.queued_bytes <= most_queued || give_up(c);
    q_ipc_watch_writes(c);
    q_ipc_set_deadline(c, q_ipc_stalled_ms);
    return true;
}

byte_span all_bytes(const ref& vector) {
    return {static_cast<const uint8_t*>(tal_raw_data(vector)), size_t(vector->len * tal_width(vector))};
}

} // namespace

bool q_ipc_send(q_connection& c, const ref& message) {
    if (c.closed) return false;
    const ref smaller = c.compresses ? q_wire_compress(message) : ref();
    const ref& bytes = smaller && !smaller.failed() ? smaller : message;
    const bool others_wait = !c.outbox.empty();
    return send_piece(c, bytes, all_bytes(bytes), true) && send_rest(c, others_wait);
}

bool q_ipc_send_with_head(q_connection& c, const ref& head, const ref& message) {
    if (c.closed) return false;
    const bool others_wait = !c.outbox.empty();
    return send_piece(c, head, all_bytes(head), false) && send_piece(c, message, all_bytes(message), true) &&
           send_rest(c, others_wait);
}

failure q_ipc_say(q_connection& c, tal_t* value, q_wire_type type, bool* open) {
    std::vector<q_wire_lent> lent;
    const ref message = q_wire_serialize(value, type, c.compresses ? nullptr : &lent);
    if (message.failed()) return message.share();
    *open = !c.closed;
    if (lent.empty()) return *open = q_ipc_send(c, message), failure();
    const byte_span bytes = all_bytes(message);
    const bool others_wait = !c.outbox.empty();
    size_t done = 0;
    for (const q_wire_lent& l : lent) {
        *open = *open && send_piece(c, message, bytes.subspan(done, l.at - done), false) &&
                send_piece(c, l.vector, all_bytes(l.vector), l.at == bytes.size());
        done = l.at;
    }
    *open = *open && (done == bytes.size() || send_piece(c, message, bytes.subspan(done), true)) &&
            send_rest(c, others_wait);
    return {};
}

bool q_ipc_send_queued(q_connection& c, int wait_ms) {
    if (c.outbox.empty()) return true; // a deadline of its login stays
    int64_t latest = INT64_MAX;
    while (!c.outbox.empty()) {
        const byte_span bytes = c.outbox.front().bytes;
        const int64_t n = tal_sock_send_some(c.handle, bytes.data(), bytes.size());
        if (n >= 0) {
            sent(c, size_t(n));
            latest = INT64_MAX;
            continue;
        }
        if (errno != EAGAIN) return give_up(c);
        if (!wait_ms) return true;
        if (tal_interrupted()) return leave_to_loop(c);
        const int64_t now = tal_time_now_ms();
        if (latest == INT64_MAX) latest = now + wait_ms;
        if (now >= latest || tal_sock_wait_writable(c.handle, q_ipc_moment_ms) < 0) return give_up(c);
    }
    c.deadline = INT64_MAX;
    return true;
}

// Encryption may have to write before it reads on, and the other way round.
void q_ipc_watch_writes(q_connection& c) {
    if (c.closed) return;
    const tal_sock_io_t* io = tal_sock_io(c.handle);
    const bool to_say = !c.outbox.empty() || (c.leaving && !c.ended);
    const bool wanted = io ? io->recv_must_write || (to_say && !io->send_must_read) : to_say;
    if (wanted != c.watches_writes) c.loop->watch_writes(c.selector, c.watches_writes = wanted);
}

void q_ipc_can_write(q_connection& c) {
    const int64_t before = c.queued_bytes;
    q_ipc_send_queued(c, 0);
    if (c.queued_bytes && c.queued_bytes < before) q_ipc_set_deadline(c, q_ipc_stalled_ms);
    if (c.leaving && !c.ended && c.outbox.empty()) hang_up(c);
    q_ipc_watch_writes(c);
}

void q_ipc_leave(q_connection& c) {
    c.leaving = true;
    if (c.outbox.empty()) hang_up(c);
}
