// Requests to another process on this machine, beside two processes that only pass bytes back and forth.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "measure.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "runtime/loop.h"
#include "runtime/socket.h"
#include "server.h"

namespace {

// Times small requests one after another and a single answer of ten million longs, each over a q
// handle and over a bare socket to a forked child that sends as many bytes as it is told. The
// child is forked before the runtime is created, and at the end each peer is told in its own way
// to stop before it is waited for.
constexpr int requests = 20'000, numbers = 10'000'000;

void read_all(int socket, char* to, size_t n) {
    // One receive may bring only part of a large answer, so the next goes on at got.
    for (size_t got = 0; got < n;) got += size_t(tal_sock_recv(socket, to + got, n - got));
}

// The peer: answers each small message with as many bytes as the message's first word says.
int echo(pid_t* child) {
    // Listening starts before the fork, so the parent's connect cannot come too early: it queues
    // until the child accepts. Port 0 lets the system choose, and tal_sock_port tells which it
    // took.
    const int listener = tal_sock_listen_at(htonl(INADDR_LOOPBACK), 0, false);
    *child = fork();
    if (*child == 0) {
        const int socket = tal_sock_accept(listener);
        // No request may ask for more than this; the largest here is 80,000,000 bytes.
        std::vector<char> bytes(numbers * 8 + 32);
        int64_t n;
        while (tal_sock_recv(socket, &n, sizeof n) == sizeof n) tal_sock_send(socket, bytes.data(), size_t(n));
        // Leaves without running the exit handlers and flushing the output buffers inherited from
        // the parent.
        _exit(0);
    }
    return tal_sock_connect("127.0.0.1", uint16_t(tal_sock_port(listener)), 0);
}

bool run(const std::string& text) { return !q_eval_text(text).failed(); }

} // namespace

int main(int count, char** arguments) {
    pid_t child;
    const int peer = echo(&child);
    const auto ask = [&](int64_t n) {
        const std::unique_ptr<char[]> fresh(new char[size_t(n)]); // as every answer of ours is
        tal_sock_send(peer, &n, sizeof n);
        read_all(peer, fresh.get(), size_t(n));
    };

    server other("v:til " + std::to_string(numbers));
    if (!q_runtime_create(count, arguments)) return 1;
    tal_runtime_set_poll(tal_poll_t::create());
    if (!run("h:hopen " + std::to_string(other.port)) || !run("f:{do[x;h\"1\"]}")) return 1;

    compare("20,000 requests", best_of(5, [] { run("f " + std::to_string(requests)); }), "plain sockets",
            best_of(5, [&] {
                for (int i = 0; i < requests; ++i) ask(17);
            }));
    compare("10m longs from another process", best_of(5, [] { run("h\"v\""); }), "plain sockets",
            best_of(5, [&] { ask(numbers * 8); }));
    // A negative handle sends without waiting for an answer.
    run("(neg h)\"exit 0\"");
    // Ends the child's receive loop; with the socket open, waitpid would wait forever.
    close(peer);
    waitpid(child, nullptr, 0);
    return other.wait();
}
