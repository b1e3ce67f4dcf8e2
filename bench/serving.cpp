// Small requests from many connections at once, beside a plain epoll loop that sends back what it reads; and what
// connections that say nothing cost one that does.
#include <arpa/inet.h>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <sys/epoll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "measure.h"
#include "runtime/socket.h"
#include "server.h"

namespace {

// Measures how fast the server answers small requests, against an echo loop in a forked child that
// does no work on them. Both listen on this machine, and the same clients type drives either
// through one epoll loop, with a login only for the real server. main races them at several
// numbers of connections, then times one busy connection before and after 10,000 idle ones join.
// At the end it kills the child and asks the server to exit.
constexpr int rounds = 20'000;
// The length is given because the bytes contain zeros, at the first of which a plain literal would
// end.
const std::string request("\1\1\0\0\17\0\0\0\12\0\1\0\0\0001", 15); // "1"

// Listening starts before the fork, so the parent knows the port that the system chose and can
// connect at once. The parent gets the child's id; the child stays in the loop and is killed if
// its parent ends early.
pid_t serve_plainly(int* port) {
    const int listener = tal_sock_listen_at(htonl(INADDR_LOOPBACK), 0, false);
    *port = tal_sock_port(listener);
    const pid_t child = fork();
    if (child) return close(listener), child;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const int loop = epoll_create1(EPOLL_CLOEXEC);
    epoll_event wanted{EPOLLIN, {.fd = listener}}, events[64];
    epoll_ctl(loop, EPOLL_CTL_ADD, listener, &wanted);
    for (;;) {
        const int n = epoll_wait(loop, events, 64, -1);
        for (int i = 0; i < n; ++i) {
            const int socket = events[i].data.fd;
            char bytes[4096];
            if (socket == listener) {
                wanted.data.fd = tal_sock_accept(listener);
                epoll_ctl(loop, EPOLL_CTL_ADD, wanted.data.fd, &wanted);
            } else if (const ssize_t got = recv(socket, bytes, sizeof bytes, MSG_DONTWAIT); got > 0) {
                send(socket, bytes, size_t(got), MSG_NOSIGNAL);
            } else {
                // Closing also takes the socket out of the epoll set, so the loop needs no list of
                // its connections.
                close(socket);
            }
        }
    }
}

struct clients {
    int loop = epoll_create1(EPOLL_CLOEXEC);
    std::vector<int> sockets;

    clients(int port, int n, bool log_in) {
        for (int i = 0; i < n; ++i) {
            const int socket = tal_sock_connect("127.0.0.1", uint16_t(port), 0);
            char agreed;
            // The three bytes include the literal's closing zero. The echo loop must not get them:
            // it would send all three back, and the two left unread would pass for an answer.
            if (log_in && (tal_sock_send(socket, ":\3", 3) != 3 || tal_sock_recv(socket, &agreed, 1) != 1)) exit(1);
            epoll_event wanted{EPOLLIN, {.fd = socket}};
            epoll_ctl(loop, EPOLL_CTL_ADD, socket, &wanted);
            sockets.push_back(socket);
        }
    }
    ~clients() {
        for (int socket : sockets) close(socket);
        close(loop);
    }

    // Each asks again as soon as it has its answer.
    void ask(int times) const {
        // A socket has one request out at a time, so one read counts as its answer. With 1,000
        // sockets and 20,000 times, 1,000 go out first and 19,000 follow answers; the loop ends
        // with none outstanding.
        int asked = 0;
        for (int socket : sockets) send(socket, request.data(), request.size(), MSG_NOSIGNAL), ++asked;
        for (int answered = 0; answered < asked;) {
            epoll_event events[64];
            const int n = epoll_wait(loop, events, 64, -1);
            for (int i = 0; i < n; ++i) {
                char bytes[64];
                if (recv(events[i].data.fd, bytes, sizeof bytes, 0) <= 0) exit(1);
                ++answered;
                if (asked < times) send(events[i].data.fd, request.data(), request.size(), MSG_NOSIGNAL), ++asked;
            }
        }
    }
};

} // namespace

int main(int count, char** arguments) {
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    // Raised before the fork and the server's start, since both processes inherit the limit.
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);

    int plain = 0;
    const pid_t child = serve_plainly(&plain);
    server own;

    // Runs take turns, so that both meet the machine in the same moods; the best of each counts.
    const auto race = [&](const std::string& what, const clients& ours, const char* peer, const clients& theirs) {
        double best[2] = {1e99, 1e99};
        for (int i = 0; i < 10; ++i) {
            best[0] = std::min(best[0], best_of(1, [&] { ours.ask(rounds); }));
            best[1] = std::min(best[1], best_of(1, [&] { theirs.ask(rounds); }));
        }
        compare(what.c_str(), best[0], peer, best[1]);
    };
    for (const int n : {1, 100, 1000}) {
        if (count > 1 && n != atoi(arguments[1])) continue; // to look at one of them
        const clients ours(own.port, n, true), theirs(plain, n, false);
        race(std::to_string(n) + " connections", ours, "plain epoll", theirs);
    }
    const clients busy(own.port, 1, true);
    const double alone = best_of(10, [&] { busy.ask(rounds); });
    // These connect only after alone is measured, and stay open while busy is timed again.
    const clients idle(own.port, 10'000, true);
    compare("one beside 10,000 that are idle", best_of(10, [&] { busy.ask(rounds); }), "alone", alone);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // Without this request to exit, wait would last until the time limit on the server's command
    // ends it.
    const int last = tal_sock_connect("127.0.0.1", uint16_t(own.port), 0);
    tal_sock_send(last, ":\3", 3);
    const std::string goodbye("\1\0\0\0\24\0\0\0\12\0\6\0\0\0exit 0", 20);
    tal_sock_send(last, goodbye.data(), goodbye.size());
    return own.wait();
}
