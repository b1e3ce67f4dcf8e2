// Pages, beside nginx with one worker (Debian's package nginx-light); WebSocket messages, beside a plain socket's copy
// and beside requests in q's own protocol.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "measure.h"
#include "qlang/io/web/http_client.h"
#include "qlang/io/web/websocket.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

// The labels in main repeat these numbers. fetch_all divides the pages by the clients, so they
// should divide evenly: 4,000 among 50 are 80 each, 200 are 4 each.
constexpr int pages = 4'000, secure_pages = 200, messages = 20'000;
constexpr size_t large = 30 << 20;

// The certificate and key serve both servers. With keepalive_timeout 0 nginx closes after each
// answer, and fetched() takes that close for the end of the page.
const char* const prepare = R"(
openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout key.pem -out cert.pem -days 2 \
    -subj /CN=localhost 2>/dev/null
mkdir -p html && head -c 10000 /dev/zero | tr '\0' x >html/page.txt
cat >nginx.conf <<END
daemon off; worker_processes 1; pid $PWD/pid; error_log $PWD/errors;
events { worker_connections 1024; }
http { access_log off; root $PWD/html; keepalive_timeout 0; default_type text/plain; client_body_temp_path $PWD/1;
proxy_temp_path $PWD/2; fastcgi_temp_path $PWD/3; uwsgi_temp_path $PWD/4; scgi_temp_path $PWD/5;
ssl_certificate $PWD/cert.pem; ssl_certificate_key $PWD/key.pem;
server { listen 127.0.0.1:22181; listen 127.0.0.1:22182 ssl; } }
END
)";

// Answers head and body together, or nothing if connecting or sending fails. A read that fails
// midway leaves a short text, which the caller notices by its size.
std::string fetched(const std::string& address) {
    q_http_url url;
    q_http_client_url_parse(address, &url);
    q_http_link link(tal_time_now_ms() + 30'000);
    std::string bytes, all;
    if (link.open(url) || link.send("GET " + url.path + " HTTP/1.1\r\nHost: localhost\r\n\r\n")) return "";
    while (!link.receive(&bytes, 16'384) && !bytes.empty()) all += bytes;
    // The socket is taken out of the link so that its option can be set before it is closed by
    // hand.
    const int socket = link.release();
    const linger at_once{1, 0}; // ports that linger on would run out
    setsockopt(socket, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    tal_sock_close(socket);
    return all;
}

// Each client is a process that asks for its share.
void fetch_all(const std::string& address, int pages, int clients) {
    for (int i = 0; i < clients; ++i) {
        if (fork()) continue;
        // The page alone has 10,000 bytes and the head comes on top, so anything shorter was cut
        // off. _exit keeps the child from running the parent's exit handlers or writing out its
        // buffered output again.
        for (int k = 0; k < pages / clients; ++k)
            if (fetched(address).size() < 10'000) _exit(1);
        _exit(0);
    }
    // Waits for all children of this process, not just those forked above. So sink(), whose child
    // loops on, may only be called after the last fetch_all.
    int status;
    while (wait(&status) > 0)
        if (status) exit(1);
}

// A stream may hand over a message in pieces, so this reads until exactly n bytes are there. A
// close or an error before that ends the process.
void read_all(int socket, size_t n) {
    std::vector<char> bytes(n);
    for (size_t got = 0; got < n;) {
        const int64_t now = tal_sock_recv(socket, &bytes[got], n - got);
        if (now <= 0) exit(1);
        got += size_t(now);
    }
}

void say(int socket, const std::string& bytes) { tal_sock_send(socket, bytes.data(), bytes.size()); }

std::string frame(const std::string& payload) {
    const ref bytes = q_ws_frame(Q_WS_BINARY, payload, true);
    return std::string(chars_of(bytes));
}

// Takes messages of `large` bytes, and says one byte after each.
int sink() {
    // Port 0 lets the system choose a free one. Listening starts before the fork, so the parent
    // can connect even if the child has not reached accept yet.
    const int listener = tal_sock_listen_at(htonl(INADDR_LOOPBACK), 0, false);
    if (fork() == 0) {
        const int socket = tal_sock_accept(listener);
        for (;;) {
            read_all(socket, large);
            say(socket, ".");
        }
    }
    return tal_sock_connect("127.0.0.1", uint16_t(tal_sock_port(listener)), 0);
}

} // namespace

int main(int, char** arguments) {
    // The path must be made absolute before the working directory changes below, since the program
    // may have been started by a relative one.
    const std::string here = std::filesystem::absolute(arguments[0]).parent_path(),
                      folder = std::filesystem::temp_directory_path() / ("web" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    std::filesystem::current_path(folder);
    // Set before vorlen is started, so that it inherits them. The file names are relative to the
    // new folder, where `prepare` puts both files.
    setenv("VORLEN_SSL_VERIFY_SERVER", "NO", 1);
    setenv("VORLEN_SSL_CERT_FILE", "cert.pem", 1);
    setenv("VORLEN_SSL_KEY_FILE", "key.pem", 1);
    // The handler sends the first byte of each message back. The timeout ends the server even if
    // this program stops early.
    const std::string q =
        "timeout 100 " + here + "/../vorlen -q -E 1 -p 22180 -eval '.z.ws:{(neg .z.w)1#x}' </dev/null &";
    // `prepare` comes first, as both servers need its files. They start in the background, so a
    // status of 0 doesn't show that they are up, and the sleep gives them time to listen.
    if (system(prepare) || system(q.c_str()) || system("timeout 100 nginx -c $PWD/nginx.conf -p $PWD &")) return 1;
    sleep(1);

    const auto beside_nginx = [&](const char* what, const char* scheme, const char* port, int clients) {
        const int n = std::string(scheme) == "https" ? secure_pages : pages;
        const auto time = [&](const std::string& at) {
            return best_of(7, [&] { fetch_all(scheme + ("://localhost:" + at) + "/page.txt", n, clients); });
        };
        // vorlen answers http and https on the one port 22180, while nginx has a port for each.
        compare(what, time("22180"), "nginx", time(port));
    };
    beside_nginx("4,000 pages, 1 client", "http", "22181", 1);
    beside_nginx("4,000 pages, 50 clients", "http", "22181", 50);
    beside_nginx("200 pages over TLS, 1 client", "https", "22182", 1);
    beside_nginx("200 pages over TLS, 50 clients", "https", "22182", 50);

    const int web = tal_sock_connect("localhost", 22180, 0), own = tal_sock_connect("localhost", 22180, 0);
    say(web, "GET / HTTP/1.1\r\nConnection: upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
             "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
    // The answer to the upgrade is exactly 129 bytes long. Reading fewer or more would put all
    // later reads on this socket out of step.
    read_all(web, 129);
    say(own, std::string("\3\0", 2));
    read_all(own, 1);
    // The length is given because the request contains zeros; octal 17 in its fifth byte is the
    // same 15. The last zero is written with three digits, so that the 1 after it remains a
    // character of its own.
    const std::string small = frame("a"), request("\1\1\0\0\17\0\0\0\12\0\1\0\0\0001", 15);
    const auto round_trips = [](int socket, const std::string& bytes, size_t answer) {
        return best_of(5, [&] {
            // Each message waits for its answer before the next is sent, so what is timed is
            // 20,000 round trips one after another.
            for (int i = 0; i < messages; ++i) say(socket, bytes), read_all(socket, answer);
        });
    };
    // The 3 bytes are a frame's head of two and the one byte sent back; the 17 are a head of 8, a
    // type byte and a long.
    compare("20,000 WebSocket messages", round_trips(web, small, 3), "q requests", round_trips(own, request, 17));

    const int plain = sink();
    const std::string payload(large, 'x'), whole = frame(payload);
    compare("a WebSocket message of 30 MB", best_of(30, [&] { say(web, whole), read_all(web, 3); }), "plain sockets",
            best_of(30, [&] { say(plain, payload), read_all(plain, 1); }));
    // The close makes the read in sink's child come back empty, and that ends the child.
    close(plain);
    // nginx wrote its pid into this folder, so it must be stopped before the folder is removed.
    if (system("kill $(cat pid)")) return 1;
    say(own, std::string("\1\0\0\0\24\0\0\0\12\0\6\0\0\0exit 0", 20));
    std::error_code gone; // nginx tidies up too
    std::filesystem::remove_all(folder, gone);
}
