// Sockets: names, listening, connecting, whole-buffer sends. A socket may have an overlay through
// which its bytes go, as TLS does. Failures are -1 with errno.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <sys/uio.h>

int tal_sock_resolve4(const char* host, uint32_t* address); // network order; no host is every address
std::string tal_sock_why_not_connected(int error);          // of the errno that a try to connect has left
std::string tal_sock_host_name(uint32_t address);           // network order; the numbers when it has no name
int tal_sock_service_port(const char* name);                // 0 for an unknown one

int tal_sock_listen_at(uint32_t address, uint16_t port, bool shared); // shared: other processes may listen there too
int tal_sock_accept(int listener);
int tal_sock_port(int socket); // what it is bound to, 0 when that cannot be told
int tal_sock_connect(const char* host, uint16_t port, int timeout_ms); // below 1: as long as it takes
// Moves a descriptor to a number that was not in use lately: whoever still holds a closed one must not reach a stranger.
int tal_sock_renumber(int descriptor);
int tal_sock_pair(int sockets[2]);

// Sends everything, or fails: also with ETIMEDOUT when the other side took nothing for half a minute.
int64_t tal_sock_send(int socket, const void* buffer, size_t n);
int64_t tal_sock_send_some(int socket, const void* buffer, size_t n); // without waiting; EAGAIN when nothing went
int64_t tal_sock_send_parts(int socket, const iovec* parts, int n);   // the same of several pieces
int64_t tal_sock_recv(int socket, void* buffer, size_t n);            // waits, at most as long as the time-out says
int64_t tal_sock_recv_some(int socket, void* buffer, size_t n);       // what is there; EAGAIN when nothing is
int64_t tal_sock_peek(int socket, void* buffer, size_t n);            // without waiting
int tal_sock_wait_readable(int socket, int timeout_ms);               // 1 ready, 0 not in time, -1
int tal_sock_wait_writable(int socket, int timeout_ms);
bool tal_sock_is_left(int socket); // the other side sends nothing more, though some of it may still lie here
int64_t tal_sock_held(int socket); // bytes for which the other side has no room yet: closing may lose them
void tal_sock_last(int socket);    // what is sent from here on is the last: it may leave in one packet with the end
bool tal_sock_end(int socket);     // nothing more will be sent; false when the other side cannot be told yet

int tal_sock_set_timeout(int socket, int ms); // 0: none
int tal_sock_set_nonblocking(int socket);
bool tal_sock_is_loopback(int socket); // the peer is on this machine
std::string tal_sock_peer(int socket); // its address in digits; empty for a local socket
void tal_sock_close(int socket);       // its overlay too

// An overlay never waits. It fails with EAGAIN instead; what the socket must be ready for by then is usually clear,
// but encryption may have to write before it can go on reading, and read before it can write.
struct tal_sock_io_t {
    void* ctx = nullptr;
    int64_t (*send)(tal_sock_io_t& io, const void* buffer, size_t n) = nullptr;
    int64_t (*recv)(tal_sock_io_t& io, void* buffer, size_t n) = nullptr;
    bool (*end)(tal_sock_io_t& io) = nullptr; // says goodbye; false when it has to be called again
    void (*close)(void* ctx) = nullptr;
    bool more = false; // it may hold bytes that were not asked for yet, although nothing new arrives at the socket
    bool recv_must_write = false, send_must_read = false; // why the last call of its kind could not go on
    int timeout = 0;
};
int tal_sock_io_attach(int socket, const tal_sock_io_t& io); // from now on the socket does not block
tal_sock_io_t* tal_sock_io(int socket);                      // null without an overlay; for every thread
