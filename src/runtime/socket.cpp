// Every wait has a deadline and is made in short turns, so that Ctrl-C ends it. A socket with an overlay hands it all
// that is sent and received; the functions with `_some` never wait, whichever way the bytes go.
#include "runtime/socket.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <linux/sockios.h>
#include <memory>
#include <mutex>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <string>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>
#include <unordered_map>

#include "runtime/held_back.h"
#include "runtime/interrupt.h"
#include "runtime/os.h"
#include "runtime/timer.h"

namespace {

// Counts for each wait and not for the whole buffer: a slow peer that takes a little now and then
// is not given up.
constexpr int stalled_ms = 30'000;

// The main thread changes them, others look. Most processes have none.
struct {
    std::mutex guard;
    std::unordered_map<int, tal_sock_io_t> of;
    // Lets a lookup do without the lock while no socket has an overlay. It is set under the guard,
    // together with the map.
    std::atomic<size_t> count = 0;
} overlays;

int set_option(int socket, int level, int name, int value) {
    return setsockopt(socket, level, name, &value, sizeof value);
}

// A peer that vanished, its machine or the way to it gone, is noticed after some two minutes.
void look_after(int socket) {
    set_option(socket, IPPROTO_TCP, TCP_NODELAY, 1);
    set_option(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    // After 60 s of silence come 4 probes, 15 s apart: 60 + 4 * 15 = 120 s until the connection
    // counts as broken.
    set_option(socket, IPPROTO_TCP, TCP_KEEPIDLE, 60);
    set_option(socket, IPPROTO_TCP, TCP_KEEPINTVL, 15);
    set_option(socket, IPPROTO_TCP, TCP_KEEPCNT, 4);
}

// Closes and keeps the errno of what went wrong.
int give_up(int socket) {
    const int error = errno;
    if (socket >= 0) close(socket);
    errno = error;
    return -1;
}

// The result is that of `poll`: above 0 when ready, which an error or a hang-up is too, 0 when the
// time is over, -1 with errno.
int wait_for(int socket, short events, int timeout_ms) {
    for (;;) {
        pollfd ready{socket, events, 0};
        const int n = poll(&ready, 1, timeout_ms < 0 ? -1 : timeout_ms);
        if (n >= 0 || errno != EINTR) return n;
    }
}

// Ready by then? Ctrl-C ends the wait: a moment is how long it may go unnoticed.
bool wait_until(int socket, short events, int64_t deadline) {
    constexpr int moment_ms = 100;
    for (;;) {
        const int64_t left = deadline - tal_time_now_ms();
        // Set before the test, so that whoever gets false finds the reason in errno; an interrupt
        // goes before a deadline that has passed.
        errno = tal_interrupted() ? EINTR : ETIMEDOUT;
        if (left <= 0 || tal_interrupted()) return false;
        // With 250 ms left the turns take 100, 100 and 50. The smaller one is chosen in 64 bits,
        // because a deadline of INT64_MAX leaves more than an int holds.
        const int ready = wait_for(socket, events, int(std::min<int64_t>(left, moment_ms)));
        // 0 only means that this turn is over, so the deadline and the interrupt are looked at
        // again.
        if (ready) return ready > 0;
    }
}

// The socket does not block while it connects, else the system's own time-out would count and not
// the deadline. The old flags return only on success; after a failure the caller closes the
// socket.
int connect_by(int socket, const addrinfo& to, int64_t deadline) {
    const int flags = fcntl(socket, F_GETFL);
    fcntl(socket, F_SETFL, flags | O_NONBLOCK);
    if (connect(socket, to.ai_addr, to.ai_addrlen) != 0) {
        if (errno != EINPROGRESS || !wait_until(socket, POLLOUT, deadline)) return -1;
        // A socket becomes writable also when the attempt has failed. Only SO_ERROR tells which it
        // was, and it becomes the errno of the caller.
        int error = 0;
        socklen_t size = sizeof error;
        getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
        errno = error;
        if (error) return -1;
    }
    return fcntl(socket, F_SETFL, flags);
}

int64_t receive(int socket, void* buffer, size_t n, int flags) {
    ssize_t got;
    do got = recv(socket, buffer, n, flags);
    while (got < 0 && errno == EINTR);
    return got;
}

using found_addresses = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

// Gives a null pointer when the name is not found; the callers then choose the errno. Asking for
// SOCK_STREAM keeps an address from being listed once for each type of socket.
found_addresses resolve(const char* host, const char* service, int family) {
    addrinfo hints{}, *found = nullptr;
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(host, service, &hints, &found) != 0) found = nullptr;
    return {found, freeaddrinfo};
}

} // namespace

int tal_sock_resolve4(const char* host, uint32_t* address) {
    *address = INADDR_ANY;
    if (!host || !*host) return 0;
    const found_addresses found = resolve(host, nullptr, AF_INET);
    if (!found) {
        errno = EADDRNOTAVAIL;
        return -1;
    }
    *address = reinterpret_cast<sockaddr_in*>(found->ai_addr)->sin_addr.s_addr;
    return 0;
}

std::string tal_sock_why_not_connected(int error) {
    if (error == ECONNREFUSED) return "connection refused";
    if (error == ETIMEDOUT) return "connection timed out";
    // This is what `tal_sock_connect` and `tal_sock_resolve4` leave when a name has no address.
    if (error == EADDRNOTAVAIL) return "unknown host";
    return tal_os_reason(error);
}

std::string tal_sock_host_name(uint32_t address) {
    sockaddr_in where{};
    where.sin_family = AF_INET;
    where.sin_addr.s_addr = address;
    char name[NI_MAXHOST];
    const int status = getnameinfo(reinterpret_cast<sockaddr*>(&where), sizeof where, name, sizeof name, nullptr, 0, 0);
    // An address without a name already comes back as digits with status 0; `inet_ntoa` is for the
    // other failures.
    return status == 0 ? name : inet_ntoa(where.sin_addr);
}

int tal_sock_service_port(const char* name) {
    const servent* service = getservbyname(name, "tcp");
    return service ? ntohs(uint16_t(service->s_port)) : 0;
}

int tal_sock_listen_at(uint32_t address, uint16_t port, bool shared) {
    const int s = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (s < 0) return -1;
    // A port that a crashed process left half-closed can be taken again; two live listeners need `shared`.
    set_option(s, SOL_SOCKET, SO_REUSEADDR, 1);
    if (shared) set_option(s, SOL_SOCKET, SO_REUSEPORT, 1);
    look_after(s); // and those that it accepts: they are made like it
    sockaddr_in where{};
    where.sin_family = AF_INET;
    where.sin_port = htons(port);
    where.sin_addr.s_addr = address;
    if (bind(s, reinterpret_cast<sockaddr*>(&where), sizeof where) != 0 || listen(s, SOMAXCONN) != 0) return give_up(s);
    return s;
}

// After listening at port 0 this tells which port the system has chosen.
int tal_sock_port(int socket) {
    sockaddr_in where{};
    socklen_t size = sizeof where;
    return getsockname(socket, reinterpret_cast<sockaddr*>(&where), &size) == 0 ? ntohs(where.sin_port) : 0;
}

int tal_sock_accept(int listener) {
    int s;
    do s = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    while (s < 0 && errno == EINTR);
    return s;
}

int tal_sock_connect(const char* host, uint16_t port, int timeout_ms) {
    const int64_t deadline = timeout_ms < 1 ? INT64_MAX : tal_time_now_ms() + timeout_ms; // for all its addresses
    const found_addresses found = resolve(host, std::to_string(port).c_str(), AF_UNSPEC);
    // Set after `resolve`, whose calls may change errno. Each address that fails puts its own
    // reason there, so the caller gets that of the last one tried.
    errno = EADDRNOTAVAIL; // where it has none
    for (const addrinfo* to = found.get(); to; to = to->ai_next) {
        const int s = socket(to->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
        // The system may lack one family, such as IPv6, and still reach the next address.
        if (s < 0) continue;
        if (connect_by(s, *to, deadline) == 0) {
            look_after(s);
            // From here on the same time counts for each single send and receive; the deadline was
            // for connecting only.
            tal_sock_set_timeout(s, timeout_ms);
            return s;
        }
        give_up(s);
    }
    return -1;
}

// Takes over the descriptor: the old number is closed whether the move succeeds or not. F_DUPFD
// gives the lowest free number from `next` on, so with 8 and 9 in use the result is 10 and the
// next search begins at 11, even if 10 has been closed by then.
int tal_sock_renumber(int descriptor) {
    constexpr int first = 8, last = 1 << 16;
    static int next = first;
    if (descriptor < 0) return -1;
    int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, next);
    if (moved < 0 || moved > last) { // the numbers are used up: once more from the start
        if (moved >= 0) close(moved);
        moved = fcntl(descriptor, F_DUPFD_CLOEXEC, first);
    }
    if (moved < 0) return give_up(descriptor);
    next = moved + 1;
    close(descriptor);
    return moved;
}

int tal_sock_pair(int sockets[2]) { return socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets); }

// Sends piece by piece without blocking and waits only when nothing could go. For n = 0 it returns
// 0 without touching the socket. After a failure some of the bytes may have gone already, and the
// caller does not learn how many.
int64_t tal_sock_send(int socket, const void* buffer, size_t n) {
    for (size_t sent = 0; sent < n;) {
        const int64_t now = tal_sock_send_some(socket, static_cast<const char*>(buffer) + sent, n - sent);
        if (now >= 0) {
            sent += size_t(now);
        } else if (errno == EAGAIN) {
            // Waits through the overlay's wishes: one that must read before it can send is woken
            // by input.
            const int ready = tal_sock_wait_writable(socket, stalled_ms);
            if (ready == 0) errno = ETIMEDOUT;
            if (ready < 1) return -1;
        } else {
            return -1;
        }
    }
    return int64_t(n);
}

int64_t tal_sock_send_some(int socket, const void* buffer, size_t n) {
    tal_let_go();
    if (tal_sock_io_t* io = tal_sock_io(socket)) return io->send(*io, buffer, n);
    ssize_t sent;
    // Without MSG_NOSIGNAL, a peer that has closed would end the process with SIGPIPE; so it is an
    // EPIPE.
    do sent = send(socket, buffer, n, MSG_NOSIGNAL | MSG_DONTWAIT);
    while (sent < 0 && errno == EINTR);
    return sent;
}

int64_t tal_sock_send_parts(int socket, const iovec* parts, int n) {
    // An overlay takes one buffer at a time, so only the first piece goes in this call. The result
    // counts what went, and the caller goes on from there; there must be at least one piece.
    if (tal_sock_io_t* io = tal_sock_io(socket)) return io->send(*io, parts->iov_base, parts->iov_len);
    msghdr message{};
    message.msg_iov = const_cast<iovec*>(parts);
    message.msg_iovlen = size_t(n);
    ssize_t sent;
    do sent = sendmsg(socket, &message, MSG_NOSIGNAL | MSG_DONTWAIT);
    while (sent < 0 && errno == EINTR);
    return sent;
}

int64_t tal_sock_recv(int socket, void* buffer, size_t n) {
    tal_sock_io_t* io = tal_sock_io(socket);
    // Without an overlay the system itself waits, as long as SO_RCVTIMEO allows.
    if (!io) return receive(socket, buffer, n, 0);
    for (;;) {
        const int64_t got = io->recv(*io, buffer, n);
        if (got >= 0 || errno != EAGAIN) return got;
        // A socket with an overlay does not block, so the system's time-out has no effect on it
        // and the overlay's copy is used. There 0 means none, which for `poll` is -1.
        const int ready = tal_sock_wait_readable(socket, io->timeout ? io->timeout : -1);
        // The same errno as `recv` gives after SO_RCVTIMEO, so callers need not know whether there
        // is an overlay.
        if (ready == 0) errno = EAGAIN;
        if (ready < 1) return -1;
    }
}

int64_t tal_sock_recv_some(int socket, void* buffer, size_t n) {
    if (tal_sock_io_t* io = tal_sock_io(socket)) return io->recv(*io, buffer, n);
    return receive(socket, buffer, n, MSG_DONTWAIT);
}

// Goes past an overlay: what it shows are the bytes as they came over the wire, and they stay
// there to be received.
int64_t tal_sock_peek(int socket, void* buffer, size_t n) {
    return receive(socket, buffer, n, MSG_PEEK | MSG_DONTWAIT);
}

int tal_sock_wait_readable(int socket, int timeout_ms) {
    tal_sock_io_t* io = tal_sock_io(socket);
    // Bytes that the overlay has already taken from the socket are invisible to `poll`, which
    // could wait for them without end.
    if (io && io->more) return 1;
    return wait_for(socket, io && io->recv_must_write ? POLLOUT : POLLIN, timeout_ms);
}

int tal_sock_wait_writable(int socket, int timeout_ms) {
    const tal_sock_io_t* io = tal_sock_io(socket);
    return wait_for(socket, io && io->send_must_read ? POLLIN : POLLOUT, timeout_ms);
}

// Only looks, with a time-out of 0. Errors and hang-ups, which `poll` reports unasked, count as
// left too.
bool tal_sock_is_left(int socket) { return wait_for(socket, POLLRDHUP, 0) != 0; }

int64_t tal_sock_held(int socket) {
    int family = 0, bytes = 0;
    socklen_t size = sizeof family;
    if (getsockopt(socket, SOL_SOCKET, SO_DOMAIN, &family, &size) != 0 || family == AF_UNIX)
        return 0; // they are there at once
    // Counts bytes not sent yet, without those that are on their way and not acknowledged.
    return ioctl(socket, SIOCOUTQNSD, &bytes) == 0 ? bytes : 0;
}

// The cork holds back a packet that is not full, until the shutdown in `tal_sock_end` lets it go
// with the end.
void tal_sock_last(int socket) { set_option(socket, IPPROTO_TCP, TCP_CORK, 1); }

bool tal_sock_end(int socket) {
    tal_sock_io_t* io = tal_sock_io(socket);
    // The sending side stays open here, because the overlay still needs it for its goodbye when
    // this is called again.
    if (io && !io->end(*io)) return false;
    shutdown(socket, SHUT_WR);
    return true;
}

int tal_sock_set_timeout(int socket, int ms) {
    if (ms < 0) ms = 0;
    if (tal_sock_io_t* io = tal_sock_io(socket)) io->timeout = ms;
    // 1500 ms become 1 s and 500 * 1000 microseconds.
    const timeval time{ms / 1000, ms % 1000 * 1000};
    const int received = setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
    // Both options are tried even if the first fails; 0 | -1 is -1, so either failure is reported.
    return setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &time, sizeof time) | received;
}

int tal_sock_set_nonblocking(int socket) { return fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK); }

bool tal_sock_is_loopback(int socket) {
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size) != 0) return true;
    if (peer.ss_family == AF_INET) return ntohl(reinterpret_cast<sockaddr_in&>(peer).sin_addr.s_addr) >> 24 == 127;
    if (peer.ss_family != AF_INET6) return true;
    const in6_addr& address = reinterpret_cast<sockaddr_in6&>(peer).sin6_addr;
    return IN6_IS_ADDR_LOOPBACK(&address) || (IN6_IS_ADDR_V4MAPPED(&address) && address.s6_addr[12] == 127);
}

std::string tal_sock_peer(int socket) {
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    char text[NI_MAXHOST];
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size) != 0 || peer.ss_family == AF_UNIX ||
        getnameinfo(reinterpret_cast<sockaddr*>(&peer), size, text, sizeof text, nullptr, 0, NI_NUMERICHOST) != 0)
        return "";
    const std::string_view mapped = "::ffff:"; // IPv4 within IPv6
    return std::string_view(text).starts_with(mapped) ? text + mapped.size() : text;
}

static void tal_sock_io_detach(int socket) {
    if (!overlays.count) return;
    // Only the removal happens under the lock. The overlay's `close` runs after it, since it may
    // call functions here that take the same mutex, which would then wait for itself.
    const auto entry = [&] {
        const std::lock_guard ours(overlays.guard);
        auto found = overlays.of.extract(socket);
        overlays.count = overlays.of.size();
        return found;
    }();
    if (entry && entry.mapped().close) entry.mapped().close(entry.mapped().ctx);
}

void tal_sock_close(int socket) {
    if (socket < 0) return;
    // Before the descriptor is closed: the overlay may still need it, and afterwards another
    // thread could get the same number and lose its new overlay.
    tal_sock_io_detach(socket);
    close(socket);
}

int tal_sock_io_attach(int socket, const tal_sock_io_t& io) {
    if (socket < 0 || !io.ctx) return -1;
    // An overlay that is already there is closed first, not just overwritten, so that its context
    // is released.
    tal_sock_io_detach(socket);
    {
        const std::lock_guard ours(overlays.guard);
        overlays.of[socket] = io;
        overlays.count = overlays.of.size();
    }
    return tal_sock_set_nonblocking(socket);
}

// The pointer outlives the lock. The map does not move its elements when it grows, so it holds
// until this socket's overlay is detached.
tal_sock_io_t* tal_sock_io(int socket) {
    if (!overlays.count) return nullptr;
    const std::lock_guard ours(overlays.guard);
    const auto found = overlays.of.find(socket);
    return found == overlays.of.end() ? nullptr : &found->second;
}
