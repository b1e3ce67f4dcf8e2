// Two programs that talk over the loopback, and strangers who speak anything else.
#include <arpa/inet.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <regex>
#include <sys/socket.h>
#include <thread>

#include "server.h"
#include "temporary_folder.h"
#include "terminal.h"

namespace {

std::string frame(int type, std::string_view body) {
    const uint32_t length = uint32_t(8 + body.size());
    std::string bytes = {1, char(type), 0, 0};
    bytes.append(reinterpret_cast<const char*>(&length), 4);
    return bytes.append(body);
}

// A string, as it stands in messages.
std::string text(const std::string& code) {
    return std::string("\12\0", 2) + char(code.size()) + std::string(3, 0) + code;
}

const std::string login("user:secret\3\0", 13);
const std::string asks_1_plus_1 = frame(1, text("1+1"));

} // namespace

TEST(ipc, answers_requests) {
    server s("f:{x+y};t:([]a:1 2;b:`x`y)");
    constexpr struct {
        const char *code, *shown;
    } cases[] = {
        {"h\"1+1\"", "2"},
        {"h(`f;1;2)", "3"},
        {"h({x*y};6;7)", "42"},
        {"h(`til;`long$3)", "0 1 2"},
        {"h(count;`f`t)", "2"}, // symbols are data there
        {"t~h\"t\"", "1b"},
        {"@[h;\"1+`a\";{x}]", "\"type\""},
        {"@[h;\"'own\";{x}]", "\"own\""},
        {"sum h({x};til 3000000)", "4499998500000"},
        {"(neg h)\"a:42\";h\"a\"", "42"},
        {"(h\".z.w\")=first h\".z.H\"", "1b"},
        {"h\".z.u,.z.w in key .z.W\"", "`bob\n1b"},
        {"(-38!h)`p`f", "\"qt\""},
        {"(`$\":127.0.0.1:\",string PORT)\"2+2\"", "4"},
        {"h\"h:.z.w;{(neg h)x}each string til 3;5\"", "5"},     // they wait until we listen again
        {"x:0;h\"(.z.w)\\\"x+:1\\\"\";x", "1"},                 // the server asks back while we wait
        {R"(8#@[h;".z.w\"h\\\"1\\\"\"";{x}])", "\"io: this\""}, // we ask while we wait: the reason comes back to us
        {"k:hopen PORT;hclose k;@[k;\"1\";{x}]", "\"type\""},
        {"-25!(h;\"b:7\");h\"b\"", "7"},
        {"@[h;\"system\\\"d .own\\\";'x\";{x}];h\"f[1;2]\"", "3"}, // nor does it stay in a namespace
    };
    for (const auto& [code, shown] : cases) {
        std::string text = code;
        if (const size_t at = text.find("PORT"); at != text.npos) text.replace(at, 4, s.port);
        EXPECT_EQ(s.ask("t:([]a:1 2;b:`x`y)\n" + text, ":bob:pw"), std::string(shown) + "\n") << code;
    }
    EXPECT_EQ(s.stop(), 0);
}

TEST(ipc, calls_its_callbacks) {
    server s(".z.po:{-1\"po \",string .z.u;};.z.pc:{-1\"pc \",string .z.w=x;};.z.pg:{(.z.u;value x)};.z.ps:{-1\"ps "
             "\",x;value x}");
    EXPECT_EQ(s.ask("h\"3\"\n(neg h)\"4\"\nh\"5\"", ":ann"), "`ann\n3\n`ann\n5\n");
    for (const char* expected : {"po ann", "ps 4", "pc 1"}) EXPECT_EQ(s.line(), expected);
}

TEST(ipc, answers_later) {
    server s("w:0;later:{w::.z.w;-30!(::)};.z.ts:{if[w;-30!(w;0b;5);w::0]};system\"t 10\"");
    EXPECT_EQ(s.ask("h\"later[]\"\n@[h;\"-30!(::);-30!(.z.w;1b;`oops)\";{x}]\n@[-30!;(::);{x}]"),
              "5\n\"oops\"\n\"domain\"\n");
}

TEST(ipc, stops_waiting_at_ctrl_c) {
    server s("w:0");
    terminal_session user({VORLEN_PROGRAM});
    user.until("q)");
    user.type("h:hopen " + s.port + "\rh\"w:1;-30!(::)\"\r"); // it never answers
    ASSERT_TRUE(becomes([&] { return s.ask("h\"w\"") == "1\n"; }));
    user.send(SIGINT);
    EXPECT_NE(user.until("'stop").find("'stop"), std::string::npos);
    user.type("h\"1\"\r");
    EXPECT_NE(user.until("'type").find("'type"), std::string::npos); // that connection is gone
}

TEST(ipc, lets_in_who_has_the_password) {
    const temporary_folder folder;
    const std::string path = folder + "/users";
    const std::string longest(255, 'x');
    std::ofstream(path) << "ann:plain\r\nbob:5EBE2294ECD0E0F08EAB7690D2A6EE69\n\n"
                           "cy:e5e9fa1ba31ecd1ae84f75caaa474f3a663f05f4\nhead:\neve:"
                        << longest << "\nfay:" << longest << "x\n";
    server s("", {"-U", path});
    using logins = std::vector<std::string>;
    for (const std::string& good : logins{":ann:plain", ":bob:secret", ":cy:secret", ":head", ":eve:" + longest})
        EXPECT_EQ(s.ask("h\"1\"", good), "1\n") << good;
    for (const std::string& bad : logins{"", ":ann", ":ann:plai", ":ann:plain2", ":bob:Secret",
                                         ":bob:5EBE2294ECD0E0F08EAB7690D2A6EE69", ":dan:x", ":fay:" + longest + "x"})
        EXPECT_NE(s.ask("h\"1\"", bad), "1\n") << bad; // an error, which may end in a port's number

    // What changes in the file counts at once; while it can't be read, what it said last.
    std::ofstream(path) << "ann:changed\n";
    EXPECT_EQ(s.ask("h\"1\"", ":ann:changed"), "1\n");
    EXPECT_NE(s.ask("h\"1\"", ":ann:plain"), "1\n");
    std::filesystem::remove(path);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(s.ask("h\"1\"", ":ann:changed"), "1\n");
    for (const char* who :
         {"127.0.0.1", "ann at 127.0.0.1", "bob at 127.0.0.1", "dan at 127.0.0.1", "fay at 127.0.0.1"})
        EXPECT_TRUE(s.line().starts_with(std::string("ipc: ") + who + " was not let in (handle="));
    EXPECT_NE(s.line().find("can't be read"), std::string::npos);
    EXPECT_TRUE(s.text.empty()) << s.text; // told once
}

// Only a clear yes does.
TEST(ipc, asks_the_login_callback) {
    server s(
        "a:(1b;1;1i;0b;0;0i;0x00;`;();0N;0n;`a;\"yes\";(::));i:-1;@[`.z;`pw;:;{y;i::i+1;$[i<count a;a i;x=`end]}]");
    for (int i = 0; i < 14; ++i) {
        const stranger one(s);
        one.say(login);
        EXPECT_EQ(one.hear(1).size(), size_t(i < 3)) << i;
    }
}

TEST(ipc, restricts_clients) {
    server s("", {"-u", "1"});
    for (const char* code : {"exit 1", "system\"ls\"", "hopen 1", ".z.pg:{x}", "0\"1\"", ".z.w\"1\"", "-25!(9;1)",
                             "hopen`:vl:qspawn:w", "`:vl:q:a\"1\"", "get`:vl:q:a:t/", "select from`:vl:q:a:t/",
                             "`:vl:q:a:t/ set 1", "`:vl:q:a:t/ upsert 1", "key`:vl:q:a", "hdel`:vl:q:a:t/"})
        EXPECT_EQ(
            s.ask("@[h;" + ("\"" + std::regex_replace(std::string(code), std::regex("\""), "\\\"") + "\"") + ";{x}]"),
            "\"access\"\n")
            << code;
    // A message that names a table on the disk must not bring its rows back.
    const temporary_folder folder;
    const std::string table = folder + "/t/";
    run_code("`:" + table + " set([]a:4 5 6)");
    ASSERT_TRUE(std::filesystem::exists(table + ".d"));
    const stranger client(s);
    client.say(login + frame(1, std::string("\x62\0\x63\x0b\0\1\0\0\0a\0\xf5:", 13) + table + '\0'));
    EXPECT_EQ(client.hear(1 + 8 + 8).substr(9), std::string("\200access\0", 8));
}

// `-conn`: texts from a script, from options or from standard input, run there and shown here.
TEST(ipc, runs_texts_as_a_client) {
    const temporary_folder folder;
    std::ofstream(folder + "/s.q") << "f:{[a]\n  a+1}\nw:f 41\n";
    server s("t:([]c:til 100;d:`x);.b.x:.a.x:0x00;(`$\".b.城市\\033[2J\")set 1");
    const auto client = [&](std::vector<std::string> options, const std::string& input = {}) {
        options.insert(options.begin(), VORLEN_PROGRAM);
        const process_outcome out =
            run_process(options, input, {.directory = folder, .environment = {"VORLEN_QHIST=hist"}});
        return std::to_string(out.status) + " " + out.output;
    };
    EXPECT_EQ(client({"s.q", "-conn", s.port}), "0 ");
    EXPECT_EQ(client({"-conn", ":localhost:" + s.port, "-eval", "w", "-eval", "\"a\\\\b\\n\""}),
              "0 42\n\"a\\\\b\\n\"\n");
    EXPECT_EQ(client({"-conn", s.port}, "w\n \n1+`a\n2\n"), "1 42\n'type\n");
    EXPECT_EQ(client({"-conn", s.port, "-eval", "'\"a\\033[2Jb\\nc\""}), "1 'a\\033[2Jb\nc\n");
    EXPECT_EQ(client({"-conn", s.port, "-eval", "2#t", "-save", "saved"}), "0 ");
    EXPECT_EQ(run_code("count get`:saved", {.directory = folder}), "2\n");
    EXPECT_NE(client({"-conn", s.port, "-eval", "t"}).find("Full result saved locally to q binary: hist/127.0.0.1_"),
              std::string::npos);
    EXPECT_EQ(std::filesystem::status(folder + "/hist").permissions(), std::filesystem::perms::owner_all);
    EXPECT_EQ(client({"-conn", s.port, "-ls"}),
              "0 .\n  t  98h        100 c d\n  f  100h         1 a\n  w  -7h          1 \n"
              ".a\n  x  -4h          1 \n"
              ".b\n  x            -4h          1 \n  城市\\033[2J  -7h          1 \n"); // names command no terminal
    EXPECT_EQ(client({"-conn", "1", "-eval", "1"}), "2 q: cannot connect to 1: connection refused\n");
    EXPECT_EQ(client({"-conn", "no.invalid:1", "-eval", "1"}), "2 q: cannot connect to no.invalid:1: unknown host\n");
    EXPECT_EQ(client({"-conn", ":localhost:1:ann:secret", "-eval", "1"}),
              "2 q: cannot connect to :localhost:1: connection refused\n");
    EXPECT_EQ(client({"-conn", "localhost", "-eval", "1"}), "2 q: cannot connect to localhost: no port\n");
    EXPECT_EQ(client({"-conn", s.port, "-p", "1"}), "2 q: -p is not valid with -conn\n");
    EXPECT_EQ(client({"-conn", s.port, "-save", "x"}), "2 q: -save needs a query to save\n");
}

TEST(ipc, survives_strangers) {
    server s(".z.bm:{-1\"bm \",string count x 1;}");
    const std::string bytes("\1\2\3\4\0\6\7\377", 8);
    const std::string messages[] = {
        std::string(600, 'a'),
        login + std::string("\1\1\0\1\20\0\0\0", 8), // a header that is none
        login + std::string("\1\1\0\0\10\0\0\0", 8), // nothing in it
        login + std::string("\1\1\0\0\377\377\377\377", 8),
    };
    for (const std::string& message : messages) {
        const stranger one(s);
        one.say(message);
        EXPECT_EQ(one.hear(message.starts_with("user")), message.starts_with("user") ? "\3" : "");
        EXPECT_TRUE(one.sent_away()) << message.size();
    }
    const stranger garbled(s); // a value that claims more than there is: told so, and sent away
    garbled.say(login + frame(1, std::string("\7\0\377\377\377\177", 6)));
    EXPECT_EQ(garbled.hear(1 + 8 + 8), "\3" + std::string("\1\2\0\0\20\0\0\0\200badmsg\0", 16).substr(0, 16));
    EXPECT_TRUE(garbled.sent_away());
    for (const char* who : {"127.0.0.1", "user at 127.0.0.1"})
        EXPECT_TRUE(s.line().starts_with(std::string("ipc: ") + who + " sent what is no message"));
    EXPECT_EQ(s.line(), "bm 6");

    // A function that we can't make is an error like any other, and the next request is heard.
    const stranger foreign(s);
    foreign.say(login + frame(1, std::string("d\0\12\0\2\0\0\0{(", 10)) + asks_1_plus_1);
    EXPECT_EQ(foreign.hear(1 + 17 + 17).substr(9, 8), "\200badfunc");

    // Two thousand megabytes announced and none sent, a login that never ends, a reader that does not read: all
    // of them at once keep nobody waiting.
    const stranger huge(s), slow(s), deaf(s), half(s);
    huge.say(login + std::string("\1\1\0\0\377\377\377\177", 8) + "a");
    slow.say("use");
    deaf.say(login + frame(1, text("til 5000000")));
    half.say(login + asks_1_plus_1.substr(0, 11));
    EXPECT_EQ(s.ask("h\"1+1\""), "2\n");
    half.say(asks_1_plus_1.substr(11) + asks_1_plus_1); // the rest, and another one
    EXPECT_EQ(half.hear(1 + 2 * 17).size(), 35u);
    EXPECT_TRUE(slow.sent_away()); // after its time
    EXPECT_EQ(s.stop(), 0);
}

TEST(ipc, gives_everybody_a_turn) {
    const temporary_folder folder;
    const std::string gate = folder + "/gate";
    server s("n:0;busy:{e:.z.p+0D00:00:00.003;while[.z.p<e;0];n+:1};gate:{while[not x~key x;0]}");
    const stranger greedy(s), modest(s);
    for (const stranger* one : {&greedy, &modest}) {
        one->say(login);
        EXPECT_EQ(one->hear(1), "\3");
    }
    // The server is kept busy until both have said what they want.
    std::string orders = frame(0, text("gate`$\":" + gate + "\""));
    for (int i = 0; i < 200; ++i) orders += frame(0, text("busy[]"));
    greedy.say(orders);
    modest.say(frame(1, text("n")));
    std::ofstream(gate) << "open";
    const std::string answer = modest.hear(8 + 9);
    ASSERT_EQ(answer.size(), 17u);
    EXPECT_LT(uint8_t(answer[9]), 20);
}

TEST(ipc, answers_in_the_order_of_the_requests) {
    server s("later:{w::.z.w;-30!(::)}");
    const stranger one(s);
    one.say(login + frame(1, text("later[]")) + frame(1, text("0x02")) + frame(1, text("later[]")) +
            frame(0, text("-30!(w;0b;0x01)")) + frame(0, text("-30!(w;0b;0x03)")) + frame(1, text("0x04")));
    one.hear(1);
    for (const char answer : {1, 2, 3, 4}) EXPECT_EQ(one.hear(10).back(), answer);
    EXPECT_EQ(s.stop(), 0);
}

TEST(ipc, notices_who_vanishes) {
    server s;
    const stranger one(s);
    one.say(login);
    one.hear(1);
    char port[8];
    snprintf(port, sizeof port, ":%04X", std::stoi(s.port));
    // The system's table has the timer of each connection: the server's is to look after the other side, once all that
    // it has sent has arrived.
    const std::regex ours("^ *\\d+: \\w+" + std::string(port) + " \\w+:\\w+ 01 \\S+ 02:");
    EXPECT_TRUE(becomes([&] {
        std::ifstream table("/proc/net/tcp");
        for (std::string line; std::getline(table, line);)
            if (std::regex_search(line, ours)) return true;
        return false;
    }));
}

TEST(ipc, is_told_to_end) {
    server s(".z.exit:{-1\"left \",string x}");
    const stranger waiting(s);
    waiting.say(login + frame(1, text("til 1000000")));
    waiting.hear(9);
    kill(s.id, SIGTERM);
    EXPECT_EQ(waiting.hear(8'000'007).size(), 8'000'006u); // what it had promised to send
    EXPECT_EQ(s.line(), "left 143");
    EXPECT_EQ(s.wait(), 128 + SIGTERM);
}

TEST(ipc, says_why_it_cannot_connect) {
    const listener server;
    std::thread other([&] { // another kind of server, which says who it is, and then one that says nothing
        const int first = server.accept();
        (void)!send(first, "SSH-2.0\r\n", 9, MSG_NOSIGNAL);
        const int second = server.accept();
        char rest[64];
        while (recv(first, rest, sizeof rest, 0) > 0 || recv(second, rest, sizeof rest, 0) > 0) {
        }
        close(first);
        close(second);
    });
    const std::string shown = run_code("hopen " + server.port + "\nhopen(" + server.port + ";50)\nhopen 1");
    other.join();
    for (const char* why : {"'io: no q server: 127.0.0.1:", "'io: connection timed out: ", "'io: connection refused: "})
        EXPECT_NE(shown.find(why), shown.npos) << shown;
}

// Long vectors are sent from where they lie, and received where they stay.
TEST(ipc, passes_on_long_values) {
    server s("echo:{x};.z.bm:{-1 string count x 1}");
    constexpr const char* values[] = {
        "til n",
        "0N,til n",
        "(n?0b;n?0x00;n?0Ng;n?\" \";n?`3;n?1f;n?0D)",
        "([]s:n?`a`bc;v:til n;t:n?.z.p;c:n?\"abc\";l:n#enlist 1 2)",
        "([k:til n]v:n?1e)",
        "(1b;`a;\"x\";`x`y;();n?100h;(til n;(`s;til n));0Ni)",
        "({x+1};til n;([]a:til n))",
        "({x+y}[1];+/;+;';within;::;{x}';'[{x};{y}];til n;`a`b)",
        "`s#til n",
        "(`a`b!(til n;n#`c);til n)",
        "n?`5",
    };
    std::string code = "n:200000;ok:{r:h(`echo;x);(x~r)&(attr x)~attr r};";
    for (const char* value : values) code += "-1 string ok " + std::string(value) + ";";
    std::string shown;
    for (size_t i = 0; i < std::size(values); ++i) shown += "1\n";
    EXPECT_EQ(s.ask(code), shown);
    EXPECT_EQ(s.ask("n:1000000;h\"n:0;got:{n+:sum x}\";do[20;(neg h)(`got;n#1)];h\"n\""), "20000000\n");
    // Whole, but no value; and a server that nobody asks for the bytes.
    server plain("");
    for (server* each : {&s, &plain}) {
        const stranger garbled(*each);
        garbled.say(login + frame(1, std::string("\7\0\0\0\2\0", 6) + std::string(8 << 17, 'x') + "more"));
        EXPECT_EQ(garbled.hear(1 + 15).substr(9), "\200badmsg");
    }
    EXPECT_EQ(s.line(), std::to_string(6 + (8 << 17) + 4));
    EXPECT_EQ(s.stop(), 0);
    EXPECT_EQ(plain.stop(), 0);
}

TEST(ipc, gives_back_what_a_client_had_filled) {
    server s;
    const int64_t before = s.megabytes();
    {
        const std::string start("\1\1\0\0\0\0\0\20" // 256 MB announced
                                "\7\0\xf0\xff\xff\1",
                                14);
        const std::string message = login + start + std::string(100 << 20, 'x');
        const stranger one(s); // now, as who has not logged in after some seconds is sent away
        one.say(message);
        EXPECT_TRUE(becomes([&] { return s.megabytes() >= before + 90; }));
    }
    EXPECT_TRUE(becomes([&] { return s.megabytes() <= before + 20; }));
    EXPECT_EQ(s.stop(), 0);
}
