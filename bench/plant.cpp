// A publisher that writes the rows of a feed to its journal and hands them on to 20 followers, each a process of its own.
// Beside it Redis (Debian's package redis-server), which keeps no journal of what it publishes. Feed and followers are the
// same for both, and only count. Both are fed as fast as they take it, and then at a steady pace, which shows how long a
// row is on its way.
#include <algorithm>
#include <csignal>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <span>
#include <string>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "measure.h"
#include "runtime/socket.h"
#include "server.h"

namespace {

// For each load, starts a publisher, forks followers that subscribe to it, sends messages that
// carry their time of sending, and gathers what each follower measured through shared memory. A
// protocol holds the bytes and lengths of one publisher's wire format, so talk, follow and run
// serve both; ours and theirs fill it in and start and stop the server. Followers must have
// subscribed before the first message, and must be waited for before the publisher's processor
// time is taken. main takes both sides in turns and keeps the best round of each.
constexpr int followers = 20;

struct load {
    const char* what;
    int messages, rows; // in each message
    // 50,000 ns between two messages make 20,000 a second, 2,000,000 ns make 500.
    int each_ns;        // between two messages; 0: none
};
constexpr load loads[] = {
    {"single rows", 500'000, 1, 0},
    {"single rows, 20,000 a second", 40'000, 1, 50'000},
    {"batches of 1,000 rows", 5'000, 1'000, 0},
    {"batches of 1,000 rows, 500 a second", 1'000, 1'000, 2'000'000},
};

// What one says to a publisher, and hears.
struct protocol {
    int port;
    std::string hello, follows, feeds;  // at first, with what begins to follow, with a message to hand on
    // Answers are counted and not parsed, so these must be exact: with too many talk waits for
    // bytes that do not come, with too few the rest is taken for the start of a message.
    size_t welcomed, followed, fed;     // bytes of the answers
    size_t heard, time_fed, time_heard; // bytes of a message, and where the time stands in it
};

struct outcome {
    double seconds = 0;          // from the first message to the last follower's last
    double median = 0, slow = 0; // on the way, in the median and at 99 %; ms
    int64_t lost = 0;
    double work = 0; // processor time of the publisher, all threads; seconds
};

// Of those children that were waited for.
double work_of_children() {
    rusage used;
    // Grows only when a child has been waited for, and covers all such children so far. The work
    // of one is therefore the difference around its wait.
    getrusage(RUSAGE_CHILDREN, &used);
    const auto seconds = [](const timeval& t) { return double(t.tv_sec) + double(t.tv_usec) / 1e6; };
    return seconds(used.ru_utime) + seconds(used.ru_stime);
}

// The monotonic clock is the same for all processes of the machine, so a follower can subtract a
// time that the feeding process wrote.
int64_t now_ns() {
    timespec t;
    clock_gettime(CLOCK_MONOTONIC, &t);
    return int64_t(t.tv_sec) * 1'000'000'000 + t.tv_nsec;
}

// Connects, sends the text, reads exactly as many bytes as the answers take, and hands back the
// open socket, which the caller has to close. Any failure ends the process.
int talk(const protocol& p, const std::string& text, size_t answers) {
    const int socket = tal_sock_connect("127.0.0.1", uint16_t(p.port), 0);
    char answer[256];
    if (socket < 0 || tal_sock_send(socket, text.data(), text.size()) < 0) exit(1);
    // Asks for no more than is still due, so that the first messages stay in the socket for
    // follow.
    for (int64_t n; answers; answers -= size_t(n))
        if ((n = tal_sock_recv(socket, answer, std::min(answers, sizeof answer))) <= 0) exit(1);
    return socket;
}

// Lies in memory shared between processes, so it holds plain values and no pointers.
struct heard {
    bool ready;
    int64_t messages, end;
    double median, slow;
};

// Runs in a forked child and does not return: it leaves by _exit, so that nothing the child
// inherited from its parent is flushed or destroyed a second time.
void follow(const protocol& p, int messages, heard* out) {
    const int socket = talk(p, p.hello + p.follows, p.welcomed + p.followed);
    out->ready = true;
    std::string text(1 << 20, 0);
    std::vector<double> on_the_way;
    size_t filled = 0;
    tal_sock_set_timeout(socket, 5000); // then the rest is lost
    while (out->messages < messages) {
        const int64_t n = tal_sock_recv(socket, text.data() + filled, text.size() - filled);
        if (n <= 0) break;
        filled += size_t(n);
        // One time for everything this read brought: messages that arrive together count as heard
        // together.
        out->end = now_ns();
        size_t at = 0;
        // Takes the complete messages and leaves a torn one for the next read. With 58 bytes to a
        // message and 100 in the buffer, one is counted and 42 bytes move to the front.
        for (; at + p.heard <= filled; at += p.heard, ++out->messages) {
            int64_t sent;
            // Copied because the time may stand at an odd place, such as byte 29, where an int64_t
            // cannot be read directly.
            memcpy(&sent, text.data() + at + p.time_heard, sizeof sent);
            on_the_way.push_back(double(out->end - sent) / 1e6);
        }
        memmove(text.data(), text.data() + at, filled -= at);
    }
    std::ranges::sort(on_the_way);
    // Nothing came, so there is no median to take; messages stays 0 and run counts the whole load
    // as lost.
    if (on_the_way.empty()) _exit(0);
    out->median = on_the_way[on_the_way.size() / 2];
    out->slow = on_the_way[on_the_way.size() * 99 / 100];
    _exit(0);
}

outcome run(const protocol& p, const load& l) {
    // Mapped once and used again by later runs. Shared, so that what the children write after the
    // fork is seen here.
    static heard* const all = static_cast<heard*>(
        mmap(nullptr, followers * sizeof(heard), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    // Before the forks, or a ready left from the run before would let the feeding begin too early.
    std::fill_n(all, followers, heard{});
    std::vector<pid_t> children;
    for (int i = 0; i < followers; ++i)
        if (children.push_back(fork()); !children.back()) follow(p, l.messages, all + i);
    // A message sent before a follower has subscribed would not reach it and would count as lost.
    // volatile makes the loop read the memory anew each time.
    for (int i = 0; i < followers; ++i)
        while (!static_cast<volatile heard&>(all[i]).ready) usleep(1000);

    // Answers to earlier messages are read while later ones are on their way.
    const int socket = talk(p, p.hello, p.welcomed);
    // At full speed about 32 KiB go out in one send: 564 messages of 58 bytes, or a single batch
    // of some 26,000 bytes. At a steady pace each message goes out when it is due.
    const int together = l.each_ns ? 1 : std::max<int>(1, int((1 << 15) / p.feeds.size()));
    std::string text, message = p.feeds, answers(1 << 16, 0);
    const int64_t from = now_ns();
    size_t owed = 0;
    for (int i = 0; i < l.messages; ++i) {
        // Due times are counted from the start and not from the message before, so a delay does
        // not push back the rest: message 10 at 50,000 ns is due after 500 us.
        while (l.each_ns && now_ns() < from + int64_t(i) * l.each_ns) {
        }
        const int64_t now = now_ns();
        memcpy(message.data() + p.time_fed, &now, sizeof now);
        text += message;
        owed += p.fed;
        if ((i + 1) % together && i + 1 < l.messages) continue;
        if (tal_sock_send(socket, text.data(), text.size()) < 0) exit(1);
        text.clear();
        // Up to four sends may stay unanswered, and none after the last message. Reading along
        // keeps the answers from filling the connection. Where fed is 0 nothing is read.
        while (owed > (i + 1 < l.messages ? 4 * size_t(together) * p.fed : 0)) {
            const int64_t n = tal_sock_recv(socket, answers.data(), answers.size());
            if (n <= 0) exit(1);
            owed -= size_t(n);
        }
    }
    // A follower ends when it has heard everything, or after five seconds of silence. Waiting for
    // it here also puts its processor time on the books before the callers take their first
    // reading.
    for (const pid_t child : children) waitpid(child, nullptr, 0);
    close(socket);
    outcome out;
    for (const heard& h : std::span(all, followers)) {
        // Counts deliveries: one message that none of the 20 followers gets adds 20.
        out.lost += l.messages - h.messages;
        out.seconds = std::max(out.seconds, double(h.end - from) / 1e9);
        out.median = std::max(out.median, h.median);
        out.slow = std::max(out.slow, h.slow);
    }
    return out;
}

template <class T>
std::string raw(T value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

// Frames a body for q: byte order (1, little endian), type (0 asks for no answer, 1 for one), two
// zeros, and the length with the 8 bytes of the header. text("sub[]") has 6 + 5 bytes, so its
// message has 19.
std::string message(char type, const std::string& body) {
    return std::string{1, type, 0, 0} + raw(int32_t(8 + body.size())) + body;
}
std::string text(const std::string& q) { return std::string("\12\0", 2) + raw(int32_t(q.size())) + q; }

outcome ours(const load& l) {
    const std::string journal = std::filesystem::temp_directory_path() / ("plant" + std::to_string(getpid()) + ".log");
    // upd writes a message to the journal L first and then sends it to all handles in W with one
    // -25!. sub enters the caller's handle and answers how many there are.
    server publisher("W:0#0i;J:`$\":" + journal +
                     "\";J set();L:hopen J;sub:{W,:.z.w;count W};.z.pc:{W::W except x};"
                     "upd:{[t;x]L enlist(`upd;t;x);-25!(W;(`upd;t;x))}");
    // A list of three, `upd, `t and a list of four columns, whose items follow. The lengths are
    // given because the zeros inside would end a C string.
    const std::string call = std::string("\0\0\3\0\0\0\xf5upd\0\xf5t\0", 14) + std::string("\0\0\4\0\0\0", 6);
    std::string columns;
    // Past the header, the call and the type byte of the first atom: 8 + 20 + 1 = 29. In a batch a
    // vector begins with 6 bytes, not 1, hence the 5 more below.
    size_t time = 8 + call.size() + 1;
    if (l.rows == 1) {
        columns = "\xf4" + raw(int64_t{}) +
                  std::string("\xf5"
                              "a\0",
                              3) +
                  "\xf7" + raw(1.5) + "\xf9" + raw(int64_t{7});
    } else {
        time += 5;
        const auto vector = [&](char type, const std::string& item) {
            columns += std::string{type, 0} + raw(int32_t(l.rows));
            for (int i = 0; i < l.rows; ++i) columns += item;
        };
        vector(12, raw(int64_t{}));
        vector(11, std::string("a\0", 2));
        vector(9, raw(1.5));
        vector(7, raw(int64_t{7}));
    }
    const std::string feeds = message(0, call + columns);
    // The publisher answers the greeting with one byte and sub[] with a header and a long, 8 + 9
    // bytes. The feed is of type 0 and gets no answer. The same triple is handed on, so length and
    // place of the time agree on both ways.
    const protocol p{.port = publisher.port,
                     .hello = std::string(":\3\0", 3),
                     .follows = message(1, text("sub[]")),
                     .feeds = feeds,
                     .welcomed = 1,
                     .followed = 8 + 9,
                     .fed = 0,
                     .heard = feeds.size(),
                     .time_fed = time,
                     .time_heard = time};
    outcome out = run(p, l);
    // By now run has waited for the followers, so what wait adds is the publisher's work alone.
    const double before = work_of_children();
    close(talk(p, p.hello + message(0, text("exit 0")), p.welcomed));
    publisher.wait();
    out.work = work_of_children() - before;
    for (const char* part : {"", ".growing"}) std::filesystem::remove(journal + part);
    return out;
}

outcome theirs(const load& l) {
    // Port 0 lets the system pick a free one, which is closed again for Redis to take.
    const int probe = tal_sock_listen_at(0, 0, false), port = tal_sock_port(probe);
    close(probe);
    const pid_t redis = fork();
    if (!redis) {
        // Takes Redis down with this process, also when run leaves by exit(1).
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        dup2(open("/dev/null", O_WRONLY), STDOUT_FILENO);
        // An empty save turns snapshots off, and limits of 0 keep Redis from cutting off a
        // follower that falls behind.
        execlp("redis-server", "redis-server", "--port", std::to_string(port).c_str(), "--bind", "127.0.0.1", "--save",
               "", "--client-output-buffer-limit", "pubsub 0 0 0", nullptr);
        fprintf(stderr, "no redis-server: apt-get install redis-server\n");
        _exit(1);
    }
    // Tries until Redis accepts a connection; closing it answers 0 and ends the loop. If the child
    // has ended meanwhile, waitpid is not 0 and there is nothing to wait for.
    for (int socket; (socket = tal_sock_connect("127.0.0.1", uint16_t(port), 0)) < 0 || close(socket);) {
        if (waitpid(redis, nullptr, WNOHANG)) exit(1);
        usleep(10'000);
    }
    // As many bytes as our columns take: 9 + 3 + 9 + 9 for a single row, 8 + 2 + 8 + 8 for a row
    // in a batch. The time overwrites the first eight.
    const std::string carried(size_t(l.rows) * (l.rows == 1 ? 30 : 26), 'x'), size = std::to_string(carried.size());
    const std::string fed = "*3\r\n$7\r\nPUBLISH\r\n$1\r\nt\r\n$" + size + "\r\n",
                      heard = "*3\r\n$7\r\nmessage\r\n$1\r\nt\r\n$" + size + "\r\n";
    // PUBLISH answers with the number of receivers, so the length of fed hangs on followers having
    // two digits.
    const protocol p{.port = port,
                     .hello = "",
                     .follows = "SUBSCRIBE t\r\n",
                     .feeds = fed + carried + "\r\n",
                     .welcomed = 0,
                     .followed = strlen("*3\r\n$9\r\nsubscribe\r\n$1\r\nt\r\n:1\r\n"),
                     .fed = strlen(":20\r\n"),
                     .heard = heard.size() + carried.size() + 2,
                     .time_fed = fed.size(),
                     .time_heard = heard.size()};
    outcome out = run(p, l);
    const double before = work_of_children();
    kill(redis, SIGTERM);
    waitpid(redis, nullptr, 0);
    out.work = work_of_children() - before;
    return out;
}

void describe(const char* who, const load& l, const outcome& o) {
    printf("  %-6s%8.0f messages a second, %.1f us of work each; on the way %.2f ms, %.2f ms (99 %%); lost %lld\n", who,
           l.messages / o.seconds, o.work / l.messages * 1e6, o.median, o.slow, static_cast<long long>(o.lost));
}

} // namespace

int main(int count, char** arguments) {
    for (const load& l : loads) {
        if (count > 1 && arguments[1] != std::to_string(&l - loads)) continue; // to look at one of them
        outcome best[2];
        for (int i = 0; i < 5; ++i) { // in turns, so that both meet the machine in the same moods
            const outcome now[] = {ours(l), theirs(l)};
            // At a steady pace the duration is fixed by the load, so the round with the smaller
            // delay at 99 % wins; at full speed the shorter one does.
            for (int k = 0; k < 2; ++k)
                if (!i || (l.each_ns ? now[k].slow < best[k].slow : now[k].seconds < best[k].seconds)) best[k] = now[k];
        }
        if (l.each_ns) compare(l.what, best[0].slow / 1e3, "Redis", best[1].slow / 1e3);
        else compare(l.what, best[0].seconds, "Redis", best[1].seconds);
        describe("ours", l, best[0]);
        describe("Redis", l, best[1]);
    }
}
