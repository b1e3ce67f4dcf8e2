// The prompt at a terminal, as its user sees it: keys in, a screen out.
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "process.h"
#include "screen.h"
#include "temporary_folder.h"
#include "terminal.h"

namespace {

std::string content(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

struct prompt : testing::Test {
    const temporary_folder home;
    std::string log() const { return home + "/.qhist"; }
};

class typist {
public:
    explicit typist(const std::string& home, int lines = 24, int columns = 30,
                    std::vector<std::string> options = {"-q"})
        : session(command(home, options), lines, columns), view(lines, columns) {
        becomes_editing(true);
    }

    // Whether keys reach the prompt, or else what runs; waits for it to become so.
    bool becomes_editing(bool wanted) {
        return becomes([&] { return session.edits() == wanted || (view.show(session.news()), false); });
    }

    // Types, and gives the last rows as soon as they are as expected, or when that takes too long.
    std::string after(const std::string& keys, const std::string& expected, std::chrono::seconds limit = patience) {
        session.type(keys);
        const bool seen = becomes(
            [&] {
                view.show(session.news());
                const std::string text = view.text();
                return text == expected || text.ends_with("\n" + expected);
            },
            limit);
        return seen ? expected : view.text();
    }
    // Enters a number, which answers itself, and waits for the next prompt.
    void runs(const std::string& number) {
        after(number + "\r", number + "\n" + number + "\n|");
        EXPECT_TRUE(becomes_editing(true));
    }
    terminal_session session;

private:
    screen_view view;

    static std::vector<std::string> command(const std::string& home, const std::vector<std::string>& options) {
        std::vector<std::string> words = {"/usr/bin/env", "-u", "QINIT", "TERM=xterm", "HOME=" + home, VORLEN_PROGRAM};
        words.insert(words.end(), options.begin(), options.end());
        return words;
    }
};

TEST_F(prompt, edits_a_line) {
    typist user(home);
    EXPECT_EQ(user.after("1b\r", "1b\n|"), "1b\n|");
    const struct {
        std::string keys, shown;
    } cases[] = {
        {"zu zv\x01X", "X|zu zv"},                // Ctrl-A
        {"zu zv\033[H\033[C\033[3~", "z| zv"},    // Home, Right, Delete
        {"zu zv\x17", "zu |"},                    // Ctrl-W
        {"zu zv\033[1;5D\x0b", "zu |"},           // Ctrl-Left, Ctrl-K
        {"zu zv\033b\x15", "|zv"},                // Alt-B, Ctrl-U
        {"zu zv\033[2;5D\033[15~\x07", "zu zv|"}, // keys that mean nothing here
        {"zu\xf0\x9f\x98\x80\x7f\x7f", "z|"},     // Backspace takes whole characters
        {"\xe6\x97\xa5\xe6\x9c\xac\033[D", "\xe6\x97\xa5|\xe6\x9c\xac"},
        {"zu\x04", "zu|"}, // Ctrl-D at the end
        {"zu\x01\x04", "|u"},
        {"zu\033[D\x0c", "z|u"}, // Ctrl-L
    };
    for (const auto& c : cases) {
        EXPECT_EQ(user.after(c.keys, c.shown), c.shown) << testing::PrintToString(c.keys);
        EXPECT_EQ(user.after("\x05\x15", "|"), "|");
    }
    EXPECT_EQ(user.after("zu\x01\x03", "zu^C\n|"), "zu^C\n|");
    EXPECT_EQ(user.after("x:1\rx+1\r", "x:1\nx+1\n2\n|"), "x:1\nx+1\n2\n|");
    user.session.type("\x04");
    EXPECT_EQ(user.session.status(), 0);
}

TEST_F(prompt, keeps_its_place_in_long_lines) {
    typist user(home, 5, 10, {});
    EXPECT_EQ(user.after("\x0c", "q)|\\? / he"), "q)|\\? / he");
    EXPECT_EQ(user.after("_1234567", "q)_1234567\n|"), "q)_1234567\n|"); // the row is full
    EXPECT_EQ(user.after("\033[D", "q)_123456|7"), "q)_123456|7");
    EXPECT_EQ(user.after("\x05"
                         "8\x7f",
                         "q)_1234567\n|"),
              "q)_1234567\n|");
    EXPECT_EQ(user.after("89abcdefghij\x01"
                         "X",
                         "q)X|_123456\n789abcdefg\nhij"),
              "q)X|_123456\n789abcdefg\nhij");
    user.after("\x05\x15", "q)|\\? / he");
    // Longer than the screen: the rows around the cursor.
    const std::string many(64, '_');
    EXPECT_EQ(user.after(many + "Z", "__________\n__________\n__________\n__________\n______Z|"),
              "__________\n__________\n__________\n__________\n______Z|");
    user.session.type("\x03");
    EXPECT_EQ(user.after("", "______Z^C\nq)|\\? / he"), "______Z^C\nq)|\\? / he");
}

TEST_F(prompt, completes_names) {
    typist user(home);
    user.after("trades:([]zprice:1 2;zsize:3 4);zeta1:zeta2:0;{zlocal:x}1;d:(`$\"k\\033c\";`kd)!1 2;\r", "|");
    const struct {
        std::string keys, shown;
    } cases[] = {
        {"reci", "reci|procal"},
        {"reci\t", "reciprocal|"},
        {"reci\033[C 4", "reciprocal 4|"},
        {"x+.Q.addm", "x+.Q.addm|onths"},
        {"sum exec zpr", "sum exec zpr|ice"},
        {"exec 1 from trades where zs", "exec 1 from trades where zs|ize"},
        {"d.k", "d.k|d"},      // the other key is no name, and would command the terminal
        {".z.ex", ".z.ex|it"}, // which nobody has bound yet
        {"zet\t", "zeta1|"},
        {"zet\t\t", "zeta2|"},
        {"zet\t\t\t\033[D", "zeta|1"},
        {"x-til\t", "x-til|"},
        {"zloc", "zloc|al"}, // a word of an earlier line
    };
    for (const auto& c : cases) {
        EXPECT_EQ(user.after(c.keys, c.shown), c.shown) << testing::PrintToString(c.keys);
        EXPECT_EQ(user.after("\x05\x15", "|"), "|");
    }
    EXPECT_EQ(user.after("\\?trim\rtrim\r", "trim\n|\\?trim / trim \"  a b \"  / \"a"),
              "trim\n|\\?trim / trim \"  a b \"  / \"a");
    EXPECT_EQ(user.after("\t", "\\?trim|"), "\\?trim|");
}

TEST_F(prompt, remembers_lines_of_every_session) {
    typist first(home), second(home);
    first.runs("111");
    second.runs("222");
    first.runs("333");
    EXPECT_EQ(first.after("4\033[A\033[A", "111|"), "111|"); // its own, until the next start
    EXPECT_EQ(first.after("\033[B\033[B", "4|"), "4|");      // what was being typed
    first.session.send(SIGKILL);

    typist third(home);
    EXPECT_EQ(third.after("\033[A\033[A\033[A", "111|"), "111|");
    EXPECT_EQ(third.after("\x12"
                          "2",
                          "(search) `2|': 222"),
              "(search) `2|': 222");
    EXPECT_EQ(third.after("9", "(search) `29|':"), "(search) `29|':");
    EXPECT_EQ(third.after("\x7f\r", "222\n222\n|"), "222\n222\n|");
    EXPECT_EQ(std::filesystem::status(log()).permissions(), std::filesystem::perms(0600));
    EXPECT_TRUE(content(log()).starts_with("time\tstatus\tms\tquery\n2"));
}

TEST_F(prompt, keeps_its_log_short) {
    std::string text = "time\tstatus\tms\tquery\n";
    const std::string header = text;
    for (int i = 1; i <= 10'001; ++i) text += "0Np\tok\t0\tline\t" + std::to_string(i) + "\nmoreNSL888\n";
    std::ofstream(log()) << text;
    EXPECT_EQ(typist(home).after("\033[A", "line 10001\n… more|"), "line 10001\n… more|");
    const std::string kept = content(log());
    EXPECT_TRUE(kept.starts_with(header + "0Np\tok\t0\tline\t5002\n")) << kept.substr(0, 100);
    EXPECT_TRUE(kept.ends_with("\t10001\nmoreNSL888\n"));
}

TEST_F(prompt, goes_on_behind_a_line_that_was_cut_short) {
    std::ofstream(log()) << "time\tstatus\tms\tquery\n0Np\tok\t0\t77";
    typist(home).runs("55");
    EXPECT_EQ(typist(home).after("\033[A\033[A", "77|"), "77|");
}

TEST_F(prompt, reads_logs_of_before) {
    const std::string old("11\0"
                          "22\0",
                          6);
    std::ofstream(log()) << old;
    for (int start = 0; start < 2; ++start) EXPECT_EQ(typist(home).after("\033[A\033[A", "11|"), "11|");
    EXPECT_EQ(content(log()), "time\tstatus\tms\tquery\n0Np\t?\t0N\t11NSL888\n0Np\t?\t0N\t22NSL888\n");
    EXPECT_EQ(content(log() + ".bak"), old);
}

TEST_F(prompt, leaves_the_terminal_to_what_runs) {
    typist user(home, 24, 60);
    user.session.type("\\head -n 1\r");
    EXPECT_TRUE(user.becomes_editing(false));
    EXPECT_EQ(user.after("typed\n", "\\head -n 1\ntyped\n\"typed\"\n|"), "\\head -n 1\ntyped\n\"typed\"\n|");
    EXPECT_TRUE(user.becomes_editing(true));
    user.session.type("while[1b;x:1]\r");
    EXPECT_TRUE(user.becomes_editing(false));
    EXPECT_EQ(user.after("\x03", "^C'stop\n  [0]  while[1b;x:1]\n|"), "^C'stop\n  [0]  while[1b;x:1]\n|");
    const std::string first = "'type\n  [1]  {x+`a}\n\\ leads out of the function\n|";
    EXPECT_EQ(user.after("{x+`a}1\r", first), first);
    EXPECT_TRUE(user.becomes_editing(true)); // the debugger's prompt is edited too
    EXPECT_EQ(user.after("1+`b\r", "1+`b\n'type\n  [0]  1+`b\n|"), "1+`b\n'type\n  [0]  1+`b\n|");
    user.session.type("\\\rexit 3\r");
    EXPECT_EQ(user.session.status(), 3);
    EXPECT_FALSE(user.session.edits());
}

// Text of several lines is one entry, edited row by row, and runs as a script does.
TEST_F(prompt, waits_for_enter_behind_pasted_text) {
    typist user(home, 24, 60);
    const auto paste = [](const std::string& text) { return "\033[200~" + text + "\033[201~"; };
    EXPECT_EQ(user.after(paste("f:{[x] / not \"(\r\n\ty:x+1;\r\n\r\n  \033[Ay}\r\nf 3\r\n"),
                         "f:{[x] / not \"(\n…  y:x+1;\n…\n…   y}\n… f 3|"),
              "f:{[x] / not \"(\n…  y:x+1;\n…\n…   y}\n… f 3|");
    EXPECT_EQ(user.after("\r", "… f 3\n4\n|"), "… f 3\n4\n|");
    EXPECT_TRUE(user.becomes_editing(true));
    // Up goes through the rows before it goes further back.
    EXPECT_EQ(user.after("zu\r", "'zu\n  [0]  zu\n|"), "'zu\n  [0]  zu\n|");
    EXPECT_TRUE(user.becomes_editing(true));
    const std::string up = "\033[A";
    EXPECT_EQ(user.after(up + up + up + "\033[H", "… |  y}\n… f 3"), "… |  y}\n… f 3");
    EXPECT_EQ(user.after("\x03", "… f 3^C\n|"), "… f 3^C\n|");
    // Enter goes on where a bracket is open, unless nothing more is typed.
    EXPECT_EQ(user.after("g:{[x]\rx+5\r}\rg 1\r", "g 1\n6\n|"), "g 1\n6\n|");
    const std::string open = "'parse: ( is never closed\n  [0]  (1;\n|";
    EXPECT_EQ(user.after("(1;\r\r", open), open);
    // Ctrl-U takes all rows, and Ctrl-G what a search had found.
    EXPECT_EQ(user.after(paste("delete from t\n  where 0b") + "\x15" + "6\x12g 1\x07", "6|"), "6|");
    EXPECT_EQ(user.after("\x15quit\r", "quit\nto leave, type \\\\\n|"), "quit\nto leave, type \\\\\n|");
    EXPECT_EQ(user.after("help\r", "help\nfor help, type \\?\n|"), "help\nfor help, type \\?\n|");
    EXPECT_EQ(user.after(paste("1\n1+`a\n2\n") + "\r", "'type\n  [0]  1+`a\n|"), "'type\n  [0]  1+`a\n|");
}

TEST_F(prompt, knows_escape_from_keys_that_begin_with_it) {
    typist user(home);
    std::string shown;
    // Only time tells them apart, and a busy machine needs more of it.
    for (int seconds = 1; shown != "zuv|" && seconds < 100; seconds *= 3) {
        user.after("\x05\x15", "|");
        user.after("zu\033", "zu|");
        usleep(useconds_t(seconds) * 100'000);
        shown = user.after("v", "zuv|", std::chrono::seconds(seconds));
    }
    EXPECT_EQ(shown, "zuv|");
}

// A terminal that does not lay out its text anew: the old rows go.
TEST_F(prompt, leaves_no_copy_when_it_gets_wider) {
    typist user(home, 10, 10);
    EXPECT_EQ(user.after("_123456789_12", "_123456789\n_12|"), "_123456789\n_12|");
    user.session.resize(10, 20);
    EXPECT_NE(user.session.until("\033[6n").find("\033[6n"), std::string::npos);
    user.session.type("\033[2;4R");
    EXPECT_NE(user.session.until("\033[J").find("\033[1A"), std::string::npos);
}

TEST_F(prompt, lets_a_server_go_on) {
    typist user(home, 24, 60, {"-q", "-p", "0W"});
    EXPECT_EQ(user.after("1\x7f\x04"
                         "22\r",
                         "22\n22\n|"),
              "22\n22\n|"); // Ctrl-D begins anew
    EXPECT_TRUE(user.becomes_editing(true));
    EXPECT_EQ(user.after("\x03", "to leave, type \\\\\n|"), "to leave, type \\\\\n|");
    user.session.type("\\\\\r");
    EXPECT_EQ(user.session.status(), 0);
}

// With -e 1 the debugger asks here about what fails for a client; what was being typed waits.
TEST_F(prompt, asks_about_failed_requests) {
    typist user(home, 24, 60,
                {"-q", "-p", "0W", "-e", "1", "-eval", "`:" + home + "/port 0:enlist string system\"p\""});
    EXPECT_EQ(user.after("6*", "6*|"), "6*|");
    const std::string port = content(home + "/port");
    running_process client({VORLEN_PROGRAM, "-q", "-eval",
                            "h:hopen(" + port.substr(0, port.find('\n')) + ";100000);-1 string h\"{x+`a}1\""});
    const std::string first = "'type\n  [1]  {x+`a}\n\\ leads out of the function\n|";
    EXPECT_EQ(user.after("", first), first);
    EXPECT_EQ(user.after("x\r:42\r", "x\n1\n:42\n6*|"), "x\n1\n:42\n6*|");
    EXPECT_EQ(client.line(), "42");
    EXPECT_EQ(user.after("7\r", "6*7\n42\n|"), "6*7\n42\n|");
}

TEST_F(prompt, serves_in_the_background) {
    terminal_session shell({"/usr/bin/env", "HOME=" + home, "PROGRAM=" VORLEN_PROGRAM, "PS1=shell) ", "/bin/bash",
                            "--norc", "--noprofile", "-i"});
    shell.type("\"$PROGRAM\" -p 0W -eval '-1\"port \",string[system\"p\"],\".\"' &\r");
    shell.until("\nport ");
    const std::string port = shell.until(".");
    EXPECT_EQ(run_code("(hopen(" + port.substr(0, port.size() - 1) + ";100000))\"6*7\""), "42\n");
    shell.type("jobs\r");
    shell.until("jobs\r\n");
    EXPECT_NE(shell.until("PROGRAM").find("Running"), std::string::npos);
    shell.type("fg\r");
    shell.until("q)");
    shell.type("6*7\r");
    EXPECT_NE(shell.until("42").find("42"), std::string::npos);
    shell.type("\\\\\r");
    shell.until("shell) "); // until then it may be the program that reads what is typed
    shell.type("exit\r");
    EXPECT_EQ(shell.status(), 0);
}

// What a timer writes stands above the line, which is drawn again below it.
TEST_F(prompt, makes_room_for_output) {
    typist user(home, 24, 60);
    user.after("n:0;.z.ts:{if[3=n+:1;system\"t 0\"];-1\"tick\",string n;}\r\\t 100\r", "\\t 100\n|");
    EXPECT_EQ(user.after("zu zv\033b", "tick1\ntick2\ntick3\nzu |zv"), "tick1\ntick2\ntick3\nzu |zv");
}

TEST_F(prompt, goes_on_with_the_timer_after_an_interrupt) {
    typist user(home);
    user.session.type("n:0;.z.ts:{if[2=n+:1;system\"kill -INT \",string .z.i];if[n=4;-1\"fo\",\"ur\"]}\r\\t 5\r");
    EXPECT_NE(user.session.until("four").find("four"), std::string::npos);
}

// What was typed meanwhile is there when it has stopped.
TEST_F(prompt, stops_a_timer_at_ctrl_c) {
    typist user(home);
    user.session.type(".z.ts:{-1\"ru\",\"ns\";while[1b;1+1]}\r\\t 5\r");
    user.session.until("runs");
    user.session.type("\\t 0\r-1\"ab\",\"cd\"\r\x03");
    const std::string seen = user.session.until("abcd");
    EXPECT_NE(seen.find("'stop"), std::string::npos);
    EXPECT_NE(seen.find("abcd"), std::string::npos);
}

// A function that loses its steps meanwhile, as they are of no use to it, does not stop the loop that calls it.
TEST_F(prompt, runs_a_loop_to_its_end) {
    typist user(home);
    user.session.type("f:{x+first 1?1};i:s:0;while[i<3000;s+:f[i]mod 3;i+:1];-1\"at \",string i;\r");
    EXPECT_NE(user.session.until("at 3000").find("at 3000"), std::string::npos);
}

TEST_F(prompt, leaves_the_terminal_in_order_when_it_is_killed) {
    for (const int number : {SIGTERM, SIGSEGV, SIGHUP}) {
        typist user(home);
        EXPECT_TRUE(user.becomes_editing(true));
        user.session.send(number);
        EXPECT_NE(user.session.status(), 0);
        EXPECT_FALSE(user.session.edits()) << number;
    }
}

TEST_F(prompt, gets_the_terminal_back_from_who_drew) {
    const std::string drawing = "\033[?1049h", over = "\033[?1049l";
    typist user(home, 5, 60);
    terminal_session& session = user.session;
    session.type(".termbox.init[];.termbox.poll_event[]`name\r");
    session.until(drawing);
    session.type("\033[A"); // what was answered stands on the screen that is drawn on
    session.until("`up");
    session.type("1+`a\r");
    EXPECT_NE(session.until("'type").find(over), std::string::npos);
    EXPECT_TRUE(user.becomes_editing(true));
    session.type(".termbox.init[];.termbox.poll_event[]\r");
    session.until(drawing);
    EXPECT_TRUE(user.becomes_editing(true)); // keys come at once
    session.type("\x03");
    EXPECT_NE(session.until("'stop").find(over), std::string::npos);
    session.type("exit .termbox.init[]\r");
    session.type("\\\\\r");
    session.until(over);
    EXPECT_GE(session.status(), 0);
    EXPECT_FALSE(session.edits());
}

} // namespace
