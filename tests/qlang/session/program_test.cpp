// The program as a user starts it: options, scripts, piped input, exit statuses.
#include <fstream>

#include <gtest/gtest.h>

#include "mem/value.h"
#include "memory_group.h"
#include "process.h"
#include "temporary_folder.h"
#include "terminal.h"

namespace {

// Each test gets a folder of its own, and the programs it starts have that folder as their working
// directory, so scripts can be named without a path.
struct program : testing::Test {
    const temporary_folder folder;

    void file(const std::string& name, const std::string& text) { std::ofstream(folder + "/" + name) << text; }

    process_outcome run(std::vector<std::string> arguments, const std::string& input = "",
                        const std::vector<std::string>& environment = {}) {
        arguments.insert(arguments.begin(), VORLEN_PROGRAM);
        return run_process(arguments, input, options(environment));
    }
    process_outcome shell(const std::string& text) { return run_shell(text, "", options({})); }

private:
    process_options options(std::vector<std::string> environment) const {
        // The caller's settings stand before the fixed names, and a value such as QINIT=init.q
        // takes effect although the bare QINIT follows it.
        environment.insert(environment.end(),
                           {"QINIT", "QHOME", "LINES", "COLUMNS", "SSL_CERT_FILE", "TAL_HEAP_CHECK=1"});
        return {.directory = folder, .environment = environment};
    }
};

TEST_F(program, refuses_a_wrong_command_line) {
    const struct {
        std::vector<std::string> arguments;
        const char* message;
    } cases[] = {
        {{"-c", "30"}, "q: -c needs 2 parameters\n"},
        {{"-eval"}, "q: -eval needs 1 parameter\n"},
        {{"-E", "2"}, "q: no encrypted connections: SSL_CERT_FILE is not set\n"},
        {{"-e", "3"}, "q: invalid -e value '3' (expected 0|1|2)\n"},
        {{"-P", "x"}, "q: invalid -P value 'x'\n"},
        {{"-p", "[::1]:5001"}, "q: failed to listen on '[::1]:5001': IPv4 only\n"},
        {{"-U", "none"}, "q: cannot read password file 'none': No such file or directory\n"},
        {{"-p", "0"}, "q: invalid port '0' (expected [rp,][host:](port|0W|lo/hi|servicename), port 1..65535)\n"},
    };
    for (const auto& c : cases) {
        const process_outcome outcome = run(c.arguments);
        EXPECT_EQ(outcome.output, c.message);
        // A wrong command line ends with 2, while a script that is misplaced, missing or failing
        // ends with 1.
        EXPECT_EQ(outcome.status, 2) << c.message;
    }
}

TEST_F(program, says_that_a_script_stands_first) {
    file("app.q", "0N!`ran;\n");
    // With an option in front, app.q is no longer the first word. The program refuses this with a
    // message instead of leaving the script out silently.
    const process_outcome wrong = run({"-q", "app.q"});
    EXPECT_EQ(wrong.output, "q: app.q is not run: a script stands first\n");
    EXPECT_EQ(wrong.status, 1);
    EXPECT_EQ(run({"app.q", "-q", "other.q", "app.q"}).output, "`ran\n"); // words for .z.x
}

TEST_F(program, reads_piped_lines) {
    // Without -q each piped line is echoed behind its prompt. A carriage return before the line
    // end is dropped, an empty line only brings the next prompt, and the last line runs even
    // without a line end.
    EXPECT_EQ(run({}, "1+1\r\n\nx:2\nx").output, "q)1+1\n2\nq)\nq)x:2\nq)x\n2\nq)\n");
    EXPECT_EQ(run({"-q"}, "1+1\nx:2\nx").output, "2\n2\n");
    // A transcript is run as if it were typed, but nobody answers the debugger.
    file("t.qcmd", "q)f:{x+`a}\nq)f 1\nq)2\n");
    // The error in the transcript stops neither its own next line, which gives 2, nor the pipe's,
    // which gives 3.
    EXPECT_EQ(run({"-q"}, "\\l t.qcmd\n3").output, "'type\n  [1]  f:{x+`a}\n  [0]  f 1\n2\n3\n");
    // One line, however long, is one statement.
    const std::string many(200'000, '1');
    EXPECT_EQ(run({"-q"}, "count \"" + many + "\"\n").output, "200000\n");
    // Files and the null device are no pipes.
    file("lines", "1+1\n2+2");
    EXPECT_EQ(shell("vorlen -q < lines; vorlen -q < /dev/null; echo end").output, "2\n4\nend\n");
    EXPECT_EQ(shell("vorlen -eval '-1\"a log\";' < /dev/null").output, "a log\n"); // without a prompt for nobody
}

// A script takes what the shell gives it under the name of a file. Other pipes are none: nobody may ever write there.
TEST_F(program, reads_given_pipes_as_files) {
    file("lines.q", "show read0`:/dev/stdin;show .csv.read[hsym`$.z.x 0;::;::;::]`a;exit 0\n");
    // The outer pipe with the table is kept as descriptor 9, because the inner pipe takes over
    // standard input. The script thus reads two pipes, one by each name, and column a of the rows
    // 5,6 and 7,8 is 5 7.
    const process_outcome both =
        shell("printf 'a,b\\n5,6\\n7,8' | { printf '1+1\\nb' | vorlen lines.q /dev/fd/9; } 9<&0");
    EXPECT_EQ(both.output, "\"1+1\"\n,\"b\"\n5 7\n");
    // Opening a named pipe that has no writer would normally block, so an error must come instead
    // of a wait.
    EXPECT_EQ(shell("mkfifo pipe; vorlen -q -eval 'read0`:pipe' < /dev/null").output,
              "'io: invalid argument: pipe\n  [0]  read0`:pipe\n");
}

TEST_F(program, runs_start_up_texts_in_order) {
    file("init.q", "0N!`init;");
    file("main.q", "0N!`script;");
    // The order is fixed by the kind of text and not by its place on the command line: -eval is
    // given before -eval-before here and still runs after the script.
    const process_outcome outcome =
        run({"main.q", "-q", "-eval", "0N!`after", "-eval-before", "0N!`before"}, "`line", {"QINIT=init.q"});
    EXPECT_EQ(outcome.output, "`init\n`before\n`script\n`after\n`line\n");
    EXPECT_EQ(outcome.status, 0);
}

TEST_F(program, takes_settings_from_options_and_environment) {
    // The number given with -s is also the ceiling: `\s 2` lowers it from 3, while `\s 4` is
    // refused.
    EXPECT_EQ(run({"-q", "-s", "3", "-P", "3", "-z", "1", "-c", "30", "100"}, "\\s\n\\s 2\n\\s\n\\s 4\n1%3\n\\z\n\\c\n")
                  .output,
              "3i\n2i\n'threads\n  [0]  \\s 4\n0.333\n1i\n30 100i\n");
    EXPECT_EQ(run({"-q"}, "\\c\n", {"LINES=12", "COLUMNS=40"}).output, "12 40i\n");
    // The script does not exist yet, so the same command line that works two lines below fails
    // here.
    EXPECT_EQ(run({"a.q", "-q", "-foo", "1", "-P", "3", "x"}, "", {}).status, 1);
    file("a.q", "0N!.z.f; 0N!.z.x;");
    // Options that the program knows are taken out, together with their values. The rest, -foo 1
    // x, reaches .z.x in its order, whether or not it looks like an option.
    EXPECT_EQ(run({"a.q", "-q", "-foo", "1", "-P", "3", "x"}).output, "`a.q\n(\"-foo\";,\"1\";,\"x\")\n");
}

// Nobody is there to look into what failed, and the lines that follow mean what they meant.
TEST_F(program, goes_on_after_a_failing_line) {
    const std::string lines = "x:100\nf:{x+`a}\nf 1\nx\n", trace = "'type\n  [1]  f:{x+`a}\n";
    // The last line tells where it was evaluated. Here x is the global, 100; with -e 1 the debug
    // prompt stays open inside f, where x is the argument, 1.
    EXPECT_EQ(run({"-q"}, lines).output, trace + "  [0]  f 1\n100\n");
    EXPECT_EQ(run({"-q", "-e", "1"}, lines).output, trace + "1\n");
}

// Piped and loaded alike.
TEST_F(program, lets_a_closing_bracket_end_a_statement) {
    // A closing bracket at the start of a line still belongs to the statement above. The sum is
    // 1*3+2*4, 11, to which f adds 1. The 7 is neither indented nor a closing bracket, so it
    // leaves `(1;` open and runs by itself.
    const std::string text = "f:{[x]\n  x+1\n}\nt:([]a:1 2;\n  b:3 4\n)\nf exec sum a*b from t\n(1;\n7\n";
    EXPECT_EQ(run({"-q"}, text).output, "12\n'parse: ( is never closed\n  [0]  (1;\n7\n");
    file("closing.q", "f:{[x]\n  x+1\n}\n0N!f 1;\n/\nx:1\n");
    EXPECT_EQ(run({"closing.q", "-q"}).output,
              "2\n" + folder + "/closing.q:5: the comment that begins here never ends\n");
}

TEST_F(program, stops_at_a_failing_script) {
    file("bad.q", "f:{x+`a}\nf 1\n0N!`never\n");
    // Neither the rest of the script nor -eval nor the piped line may run after the failure, so
    // each of them would print `never`.
    const process_outcome outcome = run({"bad.q", "-eval", "0N!`never"}, "0N!`never");
    EXPECT_EQ(outcome.output, "'type\n  [1]  " + folder + "/bad.q:1: f:{x+`a}\n  [0]  " + folder + "/bad.q:2: f 1\n");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(run({"-eval", "1+`a"}).status, 2); // the kind of the error, 'type being the first
    file("open.q", "x:1\ny:(1;2\n");
    EXPECT_EQ(run({"open.q"}).output, "'parse: ( is never closed\n  [0]  " + folder + "/open.q:2: y:(1;2\n");
    EXPECT_EQ(run({"-q", "-e", "1"}, "\\l open.q\nf:{1+`a}\nf 1")
                  .output, // the debug prompt stands open, but f is in no script
              "'parse: ( is never closed\n  [0]  " + folder + "/open.q:2: y:(1;2\n'type\n  [1]  f:{1+`a}\n");
    const process_outcome missing = run({"none.q"});
    EXPECT_EQ(missing.output, "'io: no such file or directory: none.q\n  [0]  none.q\n");
    EXPECT_EQ(missing.status, 1);
    EXPECT_EQ(run({"-q"}, "0N!`never", {"QINIT=none.q"}).output, "q: cannot open script 'none.q'\n");
}

TEST_F(program, leaves_console_lines_to_their_callback) {
    // While .z.pi is set, the string that it returns is what the console shows. Once `\x` has
    // removed it, the same line is shown in the usual way.
    EXPECT_EQ(run({"-q"}, ".z.pi:{\"[\",(-3!value x),\"]\\n\"}\n1+1\n\\x .z.pi\n1+1").output, "[2]\n2\n");
}

TEST_F(program, ends_with_the_status_asked_for) {
    EXPECT_EQ(run({"-q"}, "exit 3\n1").status, 3);
    EXPECT_EQ(run({"-q"}, "\\\\\n1").output, "");
    // The callback receives the status asked for, and an exit within it does not replace that
    // status: 3 stays, not 7.
    const process_outcome outcome = run({"-q"}, ".z.exit:{0N!x;exit 7}\nexit 3");
    EXPECT_EQ(outcome.output, "3\n");
    EXPECT_EQ(outcome.status, 3);
}

TEST_F(program, fires_its_timer_while_it_waits_for_input) {
    file("timer.q", "n:0\n.z.ts:{n+:1;if[n=3;exit n]}\n\\t 5\n");
    // A pipe that stays open and says nothing.
    EXPECT_EQ(shell("mkfifo quiet && vorlen timer.q -q <>quiet").status, 3);
}

TEST_F(program, starts_without_input_and_output) {
    file("server.q", "\\1 out\n-1\"ready\";\n`:made set 1 2 3;\nexit count get`:made\n");
    // With descriptors 0, 1 and 2 closed, the system hands these numbers to the next files opened.
    // The output must still reach only `out`, and the saved list must come back with its 3 items.
    EXPECT_EQ(shell("vorlen server.q <&- >&- 2>&-").status, 3);
    EXPECT_EQ(shell("cat out").output, "ready\n");
}

TEST_F(program, keeps_its_files_from_child_processes) {
    EXPECT_EQ(run({"-q"}, "\\ls /proc/self/fd | wc -l\n").output, run({"-q"}, "\\ls /proc/self/fd | wc -l\n").output);
    // grep ends with status 1 when no line matches, which the program reports as an 'os error. A
    // descriptor inherited by the command would give a count instead.
    const process_outcome outcome = run({"-q"}, "\\ls -l /proc/self/fd | grep -c -e epoll -e vorlen\n");
    EXPECT_EQ(outcome.output.substr(0, 3), "'os"); // grep found nothing
}

TEST_F(program, talks_at_a_terminal_that_only_knows_lines) {
    terminal_session screen({"/usr/bin/env", "TERM=dumb", VORLEN_PROGRAM, "-eval", "x:6"});
    EXPECT_EQ(screen.until("\n").substr(0, 7), "vorlen ");
    screen.until("q)");
    screen.type("x*7\n");
    // The echo of `x*7` does not contain 42, so finding it proves that the answer was printed.
    EXPECT_NE(screen.until("q)").find("42"), std::string::npos);
    screen.type("-1\"runs\";while[1b;asc 1000000?0]\n"); // Ctrl-C stops what runs, not the session
    // The echoed command has a quote after `runs`, so only the program's own output matches this
    // text.
    screen.until("runs\r\n");                            // before that the terminal would throw the line away
    std::string seen;
    // The key is pressed up to fifty times, with a wait of a second at most after each. The output
    // is gathered over all tries.
    for (int i = 0; i < 50 && seen.find("'stop") == std::string::npos; ++i) {
        screen.type("\x03");
        seen += screen.until("'stop", std::chrono::seconds(1));
    }
    screen.until("q)");
    screen.type("1b\n");
    // The first 1b is the echo of what was typed, the second is the answer.
    EXPECT_NE(screen.until("1b\r\n1b").find("1b\r\n1b"), std::string::npos);
    screen.type("{x+`a}1\n"); // and after an error nothing at all
    screen.until("q))");
    screen.type("\x03");
    screen.until("^C");
    screen.type("20+3\n");
    EXPECT_NE(screen.until("q))").find("23"), std::string::npos);
    // Ctrl-D is pressed while the debug prompt is open, and even there it ends the program with
    // status 0.
    screen.type("\x04");
    EXPECT_EQ(screen.status(), 0);
}

TEST_F(program, goes_on_when_memory_ends) {
    // A billion numbers of 8 bytes need 8 GB, far above the limit of about 200 MB. The lone x
    // after the failed function must be unknown, which shows that its frame was left.
    process_outcome session = shell(R"(ulimit -v 200000; echo 't:raze 2000000#enlist"a+"
parse t
@[parse;t;{"caught ",x}]
til 1000000000
{til x}1000000000
\
x
1+1' | vorlen -q)");
    if (session.output.find("Sanitizer") != std::string::npos) GTEST_SKIP() << "a sanitizer needs more room than this";
    EXPECT_EQ(session.output, "'wsfull\n  [0]  parse t\n\"caught wsfull\"\n'oom\n  [0]  til 1000000000\n"
                              "'oom\n  [1]  {til x}\n  [0]  {til x}1000000000\n'x\n  [0]  x\n2\n"); // no debug prompt
}

// A table and its sorted copy take a quarter of these addresses. Values that fill theirs grow all the same.
TEST_F(program, sorts_on_all_threads_where_addresses_are_limited) {
    // The first line checks that a is in order and that v never falls among the rows where a is 7.
    // The second subtracts all that was appended except the 2000 sevens, which leaves 14000.
    process_outcome session = shell(R"(ulimit -v 900000; echo 't:([]a:10000000?100i;v:10000000?100f)
r:`a`v xasc t
{(x~asc x;all 0<=1_deltas r[`v]where x=7)}r`a
r:t:0
v:til 9000000
do[3;v,:til 1000000]
do[2000;v,:7]
sum[v]-sum[til 9000000]+3*sum til 1000000' | vorlen -q -s 7)");
    if (session.output.find("Sanitizer") != std::string::npos) GTEST_SKIP() << "a sanitizer needs more room than this";
    EXPECT_EQ(session.output, "11b\n14000\n");
    session =
        shell(R"(ulimit -v 900000; echo '{v:til 5000000;v:1_v;do[300000;v,:7];sum[v]-sum til 5000000}0' | vorlen -q)");
    EXPECT_EQ(session.output, "2100000\n"); // also when their first items have left
    // A negative count draws without repeats, so each row has a v of its own and forms its own
    // group.
    session = shell(R"(ulimit -v 900000; echo 'n:10000000;t:([]v:neg[n]?n;a:n?100)
count select sum a by v from t' | vorlen -q -s 7)");
    EXPECT_EQ(session.output, "10000000\n"); // as many groups as rows
    session = shell(R"(ulimit -v 900000; echo 'b:.Q.w[]`syms
@[{x?`8;0};10000000;::]
1000>.Q.w[][`syms]-b' | vorlen -q -s 7)");
    EXPECT_EQ(session.output, "\"oom\"\n1b\n"); // symbols stay for ever, so none is made in vain
    // Each append adds 80 MB, and nine of them would make 800 MB, above the limit of 512 MB. One
    // must therefore fail, and v must still be usable and shorter than 100000000 items.
    session = shell(R"(ulimit -v 500000; echo 'v:til 10000000;do[9;v,:10000000#0]
count[v]<100000000' | vorlen -q)");
    EXPECT_EQ(session.output, "'oom\n  [0]  v:til 10000000;do[9;v,:10000000#0]\n1b\n"); // when it cannot grow, it stays
    // The last list takes 360 MB of about 614 MB, so it fits only if the four million small lists
    // give their room back.
    session = shell(R"(ulimit -v 600000; echo 'x:{x,x}each til 4000000;x:0;count til 45000000' | vorlen -q -s 3)");
    EXPECT_EQ(session.output, "45000000\n"); // many small values leave their addresses to a large one
}

// Its threads would end the process where they get none.
TEST_F(program, leaves_duckdb_alone_where_addresses_are_few) {
    // The first limit lies below what the message names, the second above it. In both runs the
    // line after the query must still give 2.
    for (const auto& [limit, answer] :
         {std::pair("450000", "DuckDB needs 512 MB of addresses"), {"1000000", "7000\n"}}) {
        const process_outcome session =
            shell("ulimit -v " + std::string(limit) + R"(; echo '`:t.parquet set([]a:til 7000);
count get`:t.parquet
1+1' | vorlen -q -s 3)");
        if (session.output.find("Sanitizer") != std::string::npos)
            GTEST_SKIP() << "a sanitizer needs more room than this";
        EXPECT_NE(session.output.find(answer), std::string::npos) << session.output;
        EXPECT_TRUE(session.output.ends_with("\n2\n")) << session.output;
    }
}

// There the system refuses nothing: it ends whoever fills more than there is.
TEST_F(program, goes_on_when_the_memory_of_its_group_ends) {
    const memory_group group(400'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    // Each line asks for more than the 400 MB of the group, at once or by growing. In the `do`
    // case the items above 2 are 3 4 at first and double with each round, so 60 rounds cannot fit.
    for (const char* line :
         {"x:til 100000000", "x:string til 20000000", "x:.Q.btoa 250000000#\"a\"", "x:();while[1b;x,:enlist til 1000]",
          "x:0#0;while[1b;x,:1]", "x:0#0;while[1b;x,:til 1000000]", "x:til 5;do[60;x,:x where 2<x]",
          "x:group 12000000?4000000", "x:10000000?`8"}) {
        const process_outcome session =
            shell(group.enter() + "echo '@[{" + line + ";0b};0;{x in(\"oom\";\"wsfull\")}]\n1+1' | vorlen -q");
        // The 1b says that the error was one of memory, and the 2 that the process survived it. A
        // process ended by the system would print neither.
        EXPECT_EQ(session.output, "1b\n2\n") << line;
    }
}

// It was started in another one, and had looked at its memory before.
TEST_F(program, sees_the_memory_of_the_group_that_it_is_moved_to) {
    const memory_group group(400'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const std::string moves = R"(system")" + group.enter("$PPID") + R"(";)";
    // The first list, 80 MB, is made outside the group. The second needs 800 MB and must be
    // refused by the limit that holds after the move.
    EXPECT_EQ(shell("echo 'x:til 10000000;" + moves + "@[til;100000000;{x}]\n1+1' | vorlen -q").output, "\"oom\"\n2\n");
}

// What is added to a value lies behind it, where nothing was taken yet.
TEST_F(program, keeps_what_grew_when_memory_ends) {
    const memory_group group(500 << 20);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const struct {
        const char *made, *change;
    } cases[] = {
        {"t:([]a:til 1000000)", "while[1b;n::count t;`t insert 1000#t]"},
        {"t:([]a:til 1000000;b:1f)", "while[1b;n::count t;t,:1000#t]"},
        {"t:([]a:til n:16000000)", "`t insert t"}, // there is room for the rows, not for their numbers
    };
    // n holds the row count from before the change that fails, so n=count t shows that the failed
    // change left no row behind.
    for (const auto& [made, change] : cases) {
        const process_outcome session =
            shell(group.enter() + "echo '" + made + "\nr:@[{" + change + ";0b};0;{x}]\n(r;n=count t)' | vorlen -q");
        EXPECT_EQ(session.output, "\"oom\"\n1b\n") << change;
    }
}

TEST_F(program, says_when_it_cannot_write) {
    // 100000 numbers take 800 kB, far more than the file limit allows. Exceeding it raises
    // SIGXFSZ, which by default ends a process, yet the script must receive an error that it can
    // catch.
    EXPECT_EQ(shell("ulimit -f 8; echo '@[set[`:f];til 100000;{-1 x;}]' | vorlen -q").output, "io\n");
    // Writes to /dev/full fail with a full disk. The status is 1 even where the script catches the
    // error and asks for exit 0.
    for (const char* line : {"1+1", "-1\"a\";", "@[-1;\"a\";0];exit 0"})
        EXPECT_EQ(shell("echo '" + std::string(line) + "' | vorlen -q >/dev/full").status, 1) << line;
}

TEST_F(program, waits_for_commands_where_its_parent_waits_for_none) {
    // An ignored SIGCHLD is inherited, and the system then discards the status of ended children,
    // so waiting for one reports that there is none. The command's output must arrive all the
    // same.
    EXPECT_EQ(shell("trap '' CHLD; echo 'system\"echo a\"' | vorlen -q").output, ",\"a\"\n");
}

// A command that it waits for ends with it, and `.z.exit` may still run others. What it was to read next is not run.
TEST_F(program, ends_when_it_is_told_to) {
    // In the command, PPID is the program itself. It receives SIGTERM while it waits for a sleep
    // of 1000 seconds, so it must not wait for that command to finish.
    const process_outcome session =
        run_process({VORLEN_PROGRAM, "-q"},
                    ".z.exit:{-1 system\"echo bye\";}\nsystem\"kill $PPID;exec sleep 1000\"\n-1\"late\";\n");
    EXPECT_EQ(session.status, 128 + SIGTERM);
    EXPECT_EQ(session.output.find("late"), std::string::npos);
    EXPECT_TRUE(session.output.ends_with("bye\n")) << session.output;
}

TEST_F(program, ends_a_server_as_it_ends_others) {
    const std::vector<std::string> command = {VORLEN_PROGRAM, "-p", "0W", "-eval", ".z.exit:{-1\"status \",string x;}"};
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        running_process server(command, {.takes_input = true});
        // The end of its input does not end a program that listens, so each signal meets a running
        // server.
        server.end_input();
        EXPECT_NE(server.line().find(", process " + std::to_string(server.id)), std::string::npos);
        EXPECT_EQ(server.line(), "q)");
        kill(server.id, signal);
        EXPECT_EQ(server.line(), "status " + std::to_string(128 + signal));
        EXPECT_EQ(server.wait(), 128 + signal);
    }
    // A hangup that the parent ignores stays ignored, so the next -eval still runs.
    const process_outcome ignoring =
        run_shell("trap '' HUP; vorlen -q -eval 'system\"kill -HUP $PPID\"' -eval '-1\"on\";'");
    EXPECT_EQ(ignoring.output, "on\n");
    // An error within .z.exit turns the requested status 0 into 1.
    const process_outcome failing = run({"-q", "-eval", ".z.exit:{1+`a}", "-eval", "exit 0"});
    EXPECT_EQ(failing.output, ".z.exit: 'type\n  [1]  exit:{1+`a}\n  [0]  exit 0\n");
    EXPECT_EQ(failing.status, 1);
}

// What root makes for a service belongs to the service.
TEST_F(program, leaves_files_to_their_owners) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    // New files and folders must take the owner of the folder they are made in, 1234. The file f,
    // given to 77 between the two runs, must keep 77 when it is written again.
    const process_outcome owners =
        shell("mkdir db; chown 1234:1235 db; vorlen -q -eval '`:db/new/t/ set([]s:`a`b);`:db/f set 1;`:db/j 1:0x01;"
              "(hopen`:db/log)\"x\";' </dev/null; chown 77 db/f; vorlen -q -eval '`:db/f set 2;`:db/new/t/ "
              "upsert([]s:1#`c);`:db/p.parquet set([]s:`a`b);`:db/p.parquet upsert([]s:1#`c);' "
              "</dev/null; find db -printf '%U %p\\n' | sort");
    EXPECT_EQ(owners.output.substr(0, 8), "1234 db\n") << owners.output;
    EXPECT_NE(owners.output.find("77 db/f\n"), std::string::npos) << owners.output;
    EXPECT_EQ(owners.output.find("\n0 "), std::string::npos) << owners.output;
}

TEST_F(program, starts_whole_or_not_at_all) {
    // The 36 limits make memory end at different points of the start. Since `sort -u` merges equal
    // lines, exactly these two show that each try either answered or stopped with the message, and
    // that both happened.
    process_outcome session = shell("for v in $(seq 90000 2000 160000); do (ulimit -v $v; echo 'count .Q.id each`a`b' "
                                    "| vorlen -q 2>&1); done | sort -u");
    if (session.output.find("Sanitizer") != std::string::npos) GTEST_SKIP() << "a sanitizer needs more room than this";
    EXPECT_EQ(session.output, "2\nruntime init failed\n");
}

} // namespace
