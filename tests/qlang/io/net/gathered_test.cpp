// Messages for which nobody waits: they are gathered, and neither late nor lost.
#include <filesystem>
#include <fstream>

#include "server.h"
#include "temporary_folder.h"

// Whatever the sender does next.
TEST(gathered, messages_leave_while_the_sender_is_busy) {
    const temporary_folder folder;
    const std::string gate = folder + "/gate", opens = "neg[h]\"`:" + gate + " set 1\";",
                      waits = "while[()~key`:" + gate + ";0]";
    server s;
    for (const std::string& code : {
             opens + waits,
             opens + "system\"while ! test -e " + gate + "; do sleep 0.01; done\"",
             "f:{" + opens + waits + "};f[]",
         }) {
        EXPECT_EQ(s.ask(code + ";-1\"open\";"), "open\n") << code;
        std::filesystem::remove(gate);
    }
    server handler("h:hopen " + s.port + ";f:{" + opens + waits + ";7}");
    EXPECT_EQ(handler.ask("h\"f[]\""), "7\n");
}

// Who has an answer finds at others what had been told to them before it; so does whom we ask. All but a few times: on a
// busy machine the system itself may bring what came by one connection after what was sent later by another.
TEST(gathered, messages_come_before_later_answers) {
    server follower("n:0");
    server s("h:hopen " + follower.port + ";tell:{neg[h]\"n+:1\";n+:1;n};n:0;ask:{neg[h]\"n+:1\";g\"h\\\"n\\\"\"}");
    EXPECT_EQ(s.ask("f:hopen " + follower.port + ";-1 string 5>20100-sum{h\"tell[]\";f\"n\"}each til 200;"), "1\n");
    server third("h:hopen " + follower.port);
    EXPECT_EQ(s.ask("h\"g:hopen " + third.port + "\";-1 string 5>25050-sum{h\"ask[]\"}each til 100;"), "1\n");
}

TEST(gathered, messages_wait_for_a_busy_server) {
    const temporary_folder folder;
    const std::string gate = folder + "/gate";
    server s("n:0;got:{n+:sum x}");
    // 80 MB, small and large ones in turn, while the other side looks at nothing.
    const std::string code = "neg[h]\"while[()~key`:" + gate +
                             ";0]\";do[100;neg[h](`got;100000#1);do[100;neg[h](`got;1 1)]];"
                             "-1 string 60000000<.z.W h;`:" +
                             gate + " set 1;";
    EXPECT_EQ(s.ask(code + "hclose h;"), "1\n");
    EXPECT_TRUE(becomes([&] { return s.ask("h\"n\"") == "10020000\n"; }));
    std::filesystem::remove(gate);
    EXPECT_EQ(s.ask(code), "1\n"); // and ends
    EXPECT_TRUE(becomes([&] { return s.ask("h\"n\"") == "20040000\n"; }));
}

// Though who should take them is busy, and has said something that was never read.
TEST(gathered, messages_arrive_after_their_sender_has_ended) {
    server s("n:0;W:0#0i;sub:{W,:.z.w;};.z.pc:{W::W except x};upd:{n+:1}");
    for (const char* end : {"", "hclose h;", "hclose h;exit 0"}) {
        s.ask("h\"n:0;sub[]\";neg[h]\"-25!(W;til 1000);system\\\"sleep 1\\\"\";do[20;neg[h](`upd;10000#1)];" +
              std::string(end));
        EXPECT_TRUE(becomes([&] { return s.ask("h\"n\"") == "20\n"; })) << end;
    }
    server follower("n:0;upd:{n+:1};.z.pc:{-1 string n;};h:hopen " + s.port + ";h\"sub[]\"");
    s.ask("neg[h]\"neg[W]@\\:\\\"system\\\\\\\"sleep 2\\\\\\\"\\\";do[20;-25!(W;(`upd;100000#1))];exit 0\"");
    EXPECT_EQ(follower.line(), "20");
}

// A follower that takes nothing for a while keeps nobody from anything, and gets everything.
TEST(gathered, messages_reach_the_slow_and_the_quick) {
    server s("W:();sub:{W,:.z.w;count W};pub:{-25!(W;(`upd;x))}");
    const std::string code = "n:s:0;upd:{n+:1;s+:sum x;if[n=3000;-1 string s]};h:hopen " + s.port + ";h\"sub[]\";";
    server quick(code), slow(code + "system\"sleep 1\"");
    ASSERT_TRUE(becomes([&] { return s.ask("h\"count W\"") == "2\n"; }));
    s.ask("h\"do[1000;pub 10000#1;pub 1;pub 2]\"");
    for (server* one : {&quick, &slow}) EXPECT_EQ(one->line(), "10003000");
}

TEST(gathered, messages_that_are_lost_are_told) {
    const temporary_folder folder;
    server s("W:0#0i;sub:{W,:.z.w;};übel:{[t;x]x+t};.z.ws:{'wrong}");
    // What fails though nobody waits for it: told once, then counted.
    s.ask("neg[h](`übel;`a;1);neg[h](`übel;`a;1);h\"1\"");
    EXPECT_TRUE(s.line().starts_with("ipc: async übel raised an error (handle="));
    EXPECT_EQ(s.line(), "  [1]  übel:{[t;x]x+t}");
    // A follower that is gone takes nothing from the others.
    server stays("n:0;h:hopen " + s.port + ";h\"sub[]\"");
    s.ask("h\"sub[]\"");
    s.ask("h\"-25!(W;\\\"n+:1\\\")\";h\"-25!(W;\\\"n+:1\\\")\"");
    EXPECT_TRUE(s.line().starts_with("ipc: -25! leaves out handle "));
    EXPECT_EQ(stays.ask("h\"n\""), "2\n");
    // A server that dies before it has taken everything.
    const std::string shown = s.ask("neg[h]\"while[1b;0]\";do[100;neg[h](::;til 100000)];h2:hopen " + stays.port +
                                    ";h2\"system\\\"kill -9 " + std::to_string(s.id) + "\\\"\";@[h;\"1\";{-1 x;}];");
    EXPECT_NE(shown.find(" and did not take "), shown.npos) << shown;
    EXPECT_EQ(s.line(), "");
}

// Whoever else hears it, and in whatever way it is said.
TEST(gathered, messages_keep_their_order) {
    server s("n:0;W:0#0i;E:0;sub:{W,:.z.w;E::0*W};"
             "say:{m:(`upd;n+:1;(rand 1 100 2000)#0);w:(W;-2#W;W,W;1#W;W)x;$[x=4;{neg[x]y}[;m]each W;-25!(w;m)];E+:sum "
             "each w=/:W}");
    const std::string code = "l:n:bad:0;upd:{[x;y]bad+:x<l;l::x;n+:1};h:hopen " + s.port + ";h\"sub[]\"";
    server followers[] = {server(code), server(code), server(code)};
    const std::string expected = s.ask("h\"say each 20000?5\";-1 string h\"E\";");
    const auto heard = [&] {
        std::string all;
        for (const server& one : followers) all += one.ask("h\"n*not bad\"");
        return all;
    };
    EXPECT_TRUE(becomes([&] { return heard() == expected; })) << heard() << expected;
}

// Killed at any moment, a publisher has written what its followers have heard.
TEST(gathered, entries_are_in_their_file_before_messages_leave) {
    const temporary_folder folder;
    for (int i = 0; i < 6; ++i) {
        const std::string journal = "`:" + folder + "/" + std::to_string(i);
        server s("J:" + journal + ";J set();L:hopen J;W:0#0i;sub:{W,:.z.w;};upd:{L enlist x;-25!(W;(`upd;x))}");
        server follower("n:0;upd:{n::x};.z.pc:{-1 string n;};h:hopen " + s.port + ";h\"sub[]\"");
        server feed("n:0;h:hopen " + s.port + ";.z.ts:{do[1000;neg[h](`upd;n+:1)]};system\"t 1\"");
        EXPECT_TRUE(becomes([&] { return std::stoi(follower.ask("h\"n\"")) > 1000 * i; }));
        s.kill_all();
        EXPECT_GE(std::stoi(run_code("-1 string first -11!(-2;" + journal + ");")), std::stoi(follower.line()));
    }
}

// Each entry has 9 bytes, behind the 8 of the file's head.
TEST(gathered, entries_are_there_for_whoever_looks) {
    const temporary_folder folder;
    const std::string journal = "`:" + folder + "/log";
    server s("J:" + journal +
             ";J set();L:hopen J;r:();look:{L enlist 7;r,:looks[x][]};"
             "looks:({hcount[J]-8};{count[read1 J]-8};{9*count get J};{9*first -11!(-2;J)};"
             "{-8+\"J\"$first system\"wc -c <\",1_string J};{hclose L;L::hopen J;hcount[J]-8})");
    EXPECT_EQ(s.ask("{neg[h](`look;x)}each til 6;h\"r\""), "9 18 27 36 45 54\n");
    // Somebody else puts another file in its place.
    run_code(journal + " set()");
    EXPECT_EQ(s.ask("do[3;neg[h](`look;2)];h\"r\""), "9 18 27 36 45 54 9 18 27\n");
}

// However much strangers make up.
TEST(gathered, failures_of_callbacks_are_told) {
    server s(".z.pc:{x+`a}");
    s.ask("{neg[h](`$x;1)}each .Q.a cross .Q.a;h\"1\"");
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(s.line().starts_with("ipc: async "));
    EXPECT_TRUE(s.line().starts_with("ipc: .z.pc hook raised an error (handle="));
}
