// A server among strangers: whatever one client does, the others are served, and nobody gets more than the owner gives.
#include <fstream>
#include <list>
#include <memory>
#include <regex>
#include <sys/resource.h>
#include <thread>

#include "memory_group.h"
#include "server.h"
#include "temporary_folder.h"

namespace {

// Runs there, with an error as its text.
std::string tried(const std::string& code) {
    return "@[h;\"" + std::regex_replace(code, std::regex("[\"\\\\]"), "\\$&") + "\";{x}]";
}

const std::string get = "GET /x HTTP/1.1\r\nHost: localhost\r\n";

// A page that has a WebSocket here.
struct web_page : stranger {
    explicit web_page(const server& to) : stranger(to) {
        say(get + "Connection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
                  "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
        EXPECT_EQ(hear(129).substr(9, 3), "101");
    }
    void tell(const std::string& text) const {
        say(std::string{char(0x81), char(0x80 | text.size()), 0, 0, 0, 0} + text);
    }
};

} // namespace

// With `-T`, nobody holds up the others for longer.
TEST(strangers, take_their_time_and_no_more) {
    const temporary_folder folder;
    std::ofstream(folder + "/loop.q") << "while[1b;1]\n";
    server other; // which limits nothing
    server s("o:hopen " + other.port +
                 ";ever:{while[1b;1]};.z.ph:{ever[]};.z.ws:{$[x~\"slow\";ever[];(neg .z.w)x]};"
                 "system\"sleep 1.3\";begun:1;.z.ts:{system\"t 0\";system\"sleep 1.3\";-1\"ticked\"}",
             {"-T", "1"});
    const std::string never_ends[] = {
        "while[1b;1]",
        "while[1b;@[{'x};0;0]]",
        "{while[1b;@[ever;0;0]]}[]",
        "@[ever;0;`caught]",
        "{while[1b;@[system;\"l " + folder + "/loop.q\";0]]}[]",
        "sum 1000000000#{while[1b;1]}each til 10",
        "system\"sleep 100\"",
        "hopen(`:vl:qspawn:w;(\"-eval\";\"system\\\"sleep 100\\\"\"))",
        // Lists that hold one twice, which holds another twice, and so on, have no end for who looks at all of them.
        "{(x;x)}/[40;0]~{(x;x)}/[40;0]",
        "distinct({(x;x)}/[40;0];{(x;x)}/[40;0])",
        "iasc({(x;x)}/[40;0];{(x;x)}/[40;0])",
        "eval{(x;x)}/[40;0]",
        "raze{1000#enlist x}/[5;1 2]",
        ".h.cd([]a:2#enlist{(x;x)}/[40;1 2])",
    };
    for (const std::string& code : never_ends) {
        EXPECT_EQ(s.ask(tried(code) + "\nh\"1+1\""), "\"stop\"\n2\n") << code;
    }
    // What another server was too slow for is not the answer to the next question.
    EXPECT_EQ(s.ask(tried("o\"system\\\"sleep 1.5\\\";7\"") + "\nh\"o\\\"8\\\"\""), "\"stop\"\n8\n");
    s.ask("h\".z.pg:{@[value;x;`caught]}\"");
    EXPECT_EQ(s.ask(tried("ever[]")), "\"stop\"\n");

    const stranger browser(s);
    browser.say(get + "\r\n");
    EXPECT_EQ(browser.hear(12), "HTTP/1.1 500");
    const web_page page(s);
    page.tell("slow");
    page.tell("ok");
    EXPECT_EQ(page.hear(4), "\x81\2ok");

    // An answer may be on its way for as long as it takes, and of its limit nothing is left for who comes next.
    const stranger slow(s);
    slow.say(std::string(":\3\0\1\1\0\0\x19\0\0\0\12\0\x0b\0\0\0til 2000000", 28));
    slow.hear(1);
    EXPECT_EQ(s.ask("sum{h\"system\\\"sleep 0.2\\\";1\"}each til 7"), "7\n");
    EXPECT_EQ(slow.hear(14 + 16'000'000).size(), 14u + 16'000'000);
    s.ask("h\"system\\\"t 1\\\"\"");
    EXPECT_TRUE(s.line().starts_with("ipc: 127.0.0.1 asked for what took too long (handle="));
    for (const char* line :
         {"http: .z.ph returned an error - sending 500: 'stop", "ws: .z.ws handler raised an error: 'stop", "ticked"})
        EXPECT_EQ(s.line(), line);
    EXPECT_EQ(s.ask("h\"begun\""), "1\n");
}

// What no message can hold is not written as far as memory goes.
TEST(strangers, get_no_endless_answer) {
    server s;
    for (const char* code : {"{x,enlist x}/[60;0]", "-22!{1000#enlist x}/[5;1 2]"})
        EXPECT_EQ(s.ask(tried(code)), "\"limit\"\n") << code;
    EXPECT_EQ(s.ask("1000000000>h\".Q.w[]`peak\""), "1b\n");
}

// A server that we ask may stop reading, and so may one that we only tell something, more than is queued for it.
TEST(strangers, wait_for_nobody_who_does_not_read) {
    const listener deaf;
    server s("", {"-T", "1"});
    int peer = -1;
    std::thread opens([&] {
        peer = deaf.accept();
        char login;
        while (recv(peer, &login, 1, 0) == 1 && login) {
        }
        send(peer, "\3", 1, MSG_NOSIGNAL);
    });
    s.ask("h\"o:hopen " + deaf.port + "\"");
    opens.join();
    EXPECT_EQ(s.ask(tried("(neg o)til 40000000") + "\n" + tried("o til 20000000") + "\nh\"1+1\""),
              "\"stop\"\n\"stop\"\n2\n");
    close(peer);
}

// Each of them may hold much; together they leave as much to the others.
TEST(strangers, do_not_fill_the_memory_with_what_they_do_not_take) {
    const memory_group group(400'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    server s;
    run_shell(group.enter(std::to_string(s.id).c_str()), "");
    std::list<stranger> deaf;
    for (int i = 0; i < 8; ++i) {
        deaf.emplace_back(s).say(std::string(":\3\0\1\1\0\0\x1a\0\0\0\12\0\x0c\0\0\0til 10000000", 29));
        deaf.back().hear(1 << 10);
    }
    EXPECT_EQ(s.ask("h\"sum 1+til 10000000\""), "50000005000000\n");
    EXPECT_NE(s.line().find(" does not take what is sent, and the memory is needed"), std::string::npos);
    EXPECT_EQ(deaf.back().hear(1 << 20).size(), 1 << 20);
}

// An answer may be longer than what is queued for anybody, and what is told meanwhile comes behind it.
TEST(strangers, take_answers_of_any_length) {
    constexpr size_t answer = 14 + 200 * (6 + 6'000'000), told = 14 + 4, all = 1 + answer + told;
    server s("long:200#enlist 6000000#0x01");
    const stranger slow(s);
    slow.say(std::string(":\3\0\1\1\0\0\x12\0\0\0\12\0\4\0\0\0long", 21));
    size_t heard = slow.hear(1 << 10).size();
    s.ask("h\"(neg min .z.H)\\\"done\\\"\"");
    for (size_t n = 1; n && heard < all; heard += n) n = slow.hear(std::min<size_t>(1 << 20, all - heard)).size();
    EXPECT_EQ(heard, all);
}

// Names of headers are anybody's to choose.
TEST(strangers, fill_no_table_of_symbols) {
    server s(".z.ph:{.h.hy[`txt]x[1]`$\"X-Wanted\"};before:.Q.w[]`syms");
    for (int i = 0; i < 60; ++i) {
        std::string request = get;
        for (int k = 0; k < 50; ++k) request += "N" + std::to_string(50 * i + k) + ": 1\r\n";
        const stranger one(s);
        one.say(request + "X-Wanted: found\r\n\r\n");
        EXPECT_TRUE(one.hear(10'000).ends_with("found"));
    }
    EXPECT_EQ(s.ask("h\"600>(.Q.w[]`syms)-before\""), "1b\n");
}

// One that has just gone keeps nothing from those behind it.
TEST(strangers, leave_without_a_word) {
    server s;
    const running_process gone({VORLEN_PROGRAM, "-q", "-p", "0W", "-eval", "h:hopen " + s.port + ";-1\"there\""});
    while (s.ask("h\"count .z.W\"") != "2\n") usleep(1000);
    EXPECT_EQ(
        s.ask("got:0\nh\"system\\\"kill -9 " + std::to_string(gone.id) +
              "\\\";do[3;system\\\"sleep 0.02\\\";(neg .z.H)@\\\\:\\\"got+:1\\\";-25!(.z.H;\\\"got+:1\\\")]\"\ngot"),
        "6\n");
}

// Whoever asks may be answered, and nobody else.
TEST(strangers, are_turned_away_when_no_more_files_may_be_open) {
    server s;
    const rlimit few{40, 40};
    ASSERT_EQ(prlimit(s.id, RLIMIT_NOFILE, &few, nullptr), 0);
    {
        std::vector<std::unique_ptr<stranger>> many;
        for (int i = 0; i < 50; ++i) many.push_back(std::make_unique<stranger>(s));
        EXPECT_EQ(s.line(), "ipc: a client was turned away, as no more files may be open");
        EXPECT_TRUE(many.back()->sent_away());
    }
    EXPECT_EQ(s.ask("h\"1+1\""), "2\n");
}

TEST(strangers, are_answered_when_restricted) {
    server s(".z.ws:{(neg .z.w)x}", {"-u", "1"});
    EXPECT_EQ(s.ask("got:()\nh\"(neg .z.w)\\\"got,:1\\\";-25!(.z.w;\\\"got,:2\\\");0\"\ngot"), "0\n1 2\n");
    const web_page page(s);
    page.tell("ok");
    EXPECT_EQ(page.hear(4), "\x81\2ok");
    EXPECT_EQ(s.ask(tried("(neg first .z.H except .z.w)\"1\"")), "\"access\"\n"); // the page
    // So is the parent of a process that was started so.
    EXPECT_EQ(run_code("hopen(`:vl:qspawn:w;(\"-q\";\"-u\";enlist\"1\"));\n@[`:vl:qspawn:w;\"read0`:x\";{x}]\n"
                       "`:vl:qspawn:w\"1+1\""),
              "\"access\"\n2\n");
}

// Each process has GUIDs of its own, until it is told where to begin.
TEST(strangers, cannot_guess_ids) {
    EXPECT_NE(run_code("rand 0Ng"), run_code("rand 0Ng"));
    EXPECT_EQ(run_code("\\S 5\nrand 0Ng"), run_code("\\S 5\nrand 0Ng"));
}
