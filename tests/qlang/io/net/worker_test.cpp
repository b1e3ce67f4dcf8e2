// Processes that the program starts, and that end with it.
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

#include "server.h"
#include "temporary_folder.h"

namespace {

// The state letter stands two places after the last `)`; searching from the end matters because
// the process name in the parentheses may hold one itself. Without a file the text is empty and
// `substr` would throw, so `good()` has to be tested first. `id` must not be empty, as
// `/proc//stat` exists and describes the whole machine.
bool is_running(const std::string& id) { // what is dead may wait for its parent
    std::ifstream file("/proc/" + id + "/stat");
    std::string text;
    std::getline(file, text);
    return file.good() && text.substr(text.rfind(')') + 2, 1) != "Z";
}

bool ends(const std::string& id) {
    return becomes([&] { return !is_running(id); });
}

} // namespace

TEST(worker, is_given_its_command_line) {
    const temporary_folder folder;
    std::filesystem::create_directories(folder + "/logs");
    // Each start of the job writes one line to each stream, so two lines in a log mean that the
    // worker was started twice and the second start kept what the first had written.
    std::ofstream(folder + "/job.q") << "job:42\n-1\"out\";-2\"err\";\n";
    // After `\cd logs` the worker is killed and started again by name, and must still find `job.q`
    // and its logs, though their paths are relative to the folder the program has left. The last
    // four calls must fail: a byte or a NUL character among the arguments, a plain string instead
    // of a list, and `stdout` without a file path.
    EXPECT_EQ(run_code("w:`:vl:qspawn:w\n"
                       "argv:(\"job.q\";\"-p\";\"0W\";\"a b\";\"c\\\"d\\\\\";\"\";\"x\")\n"
                       "hopen(w;`argv`stdout`stderr!(argv;`:logs/out;`:logs/err));\n"
                       "w\"job\"\n"
                       "w\".z.x\"\n"
                       "((hopen w\"system\\\"p\\\"\")\".z.i\")in exec pid from .vl.conns[]where owned\n"
                       "raze(getenv`VORLEN_WORKER_FD;w\"getenv`VORLEN_WORKER_FD\")\n"
                       "\\cd logs\n"
                       "old:w\".z.i\"\n"
                       "system\"kill -9 \",string old\n"
                       "while[10h=type new:@[{`:vl:qspawn:w x};\".z.i\";{x}];0];\n"
                       "old=new\n"
                       "read0`:out\n"
                       "e where not(e:read0`:err)like\"vorlen*\"\n" // what it says of itself
                       "@[hopen;(`:vl:qspawn:v;(\"-p\";0x00));{x}]\n"
                       "@[hopen;(`:vl:qspawn:v;enlist\"a\\000b\");{x}]\n"
                       "@[hopen;(`:vl:qspawn:v;\"text\");{x}]\n"
                       "@[hopen;(`:vl:qspawn:v;`timeout`stdout!(5;`out));{x}]\n",
                       {.directory = folder}),
              "42\n\"a b\"\n\"c\\\"d\\\\\"\n\"\"\n,\"x\"\n1b\n\"\"\n0b\n\"out\"\n\"out\"\n\"err\"\n\"err\"\n"
              "\"type\"\n\"domain\"\n\"type\"\n\"type\"\n");
}

// Whichever way a worker ends, or its parent, nothing of it stays.
TEST(worker, ends_with_its_connection) {
    // The last two cases open the name anew, once with success and once with an error; what has to
    // end is the worker that had the name before.
    constexpr const char* cases[] = {
        "hclose`:vl:qspawn:w",
        "\\\\",
        "exit 3",
        "(neg`:vl:qspawn:w)\"system\\\"sleep 1000\\\"\"\nhclose`:vl:qspawn:w",
        "(neg`:vl:qspawn:w)\"system\\\"sleep 1000\\\"\"\nsystem\"kill -9 \",string .z.i",
        "system\"kill -9 \",string .z.i",
        "`:vl:qspawn:w\"exit 0\"",
        "hopen(`:vl:qspawn:w;())",
        "hopen(`:vl:qspawn:w;(\"-eval\";\"'oops\"))",
    };
    for (const char* code : cases) {
        // The worker's number is printed before the case runs, since some cases kill the program
        // and nothing could be printed afterwards.
        const std::string shown =
            run_code("hopen(`:vl:qspawn:w;());-1 string`:vl:qspawn:w\".z.i\";\n" + std::string(code));
        const std::string id = shown.substr(0, shown.find('\n'));
        EXPECT_GT(atoi(id.c_str()), 0) << shown;
        EXPECT_TRUE(ends(id)) << code;
    }
}

TEST(worker, is_refused_when_it_does_not_answer) {
    const temporary_folder folder;
    // The printed error must be `proc`, and the empty `.z.H` after it shows that the refused
    // worker left no open handle.
    const auto refuses = [&](const std::string& argument) {
        const std::string shown =
            run_code("-1@[hopen;(`:vl:qspawn:w;" + argument + ");{x}];\n.z.H", {.directory = folder});
        EXPECT_TRUE(shown.ends_with("proc\n`int$()\n")) << shown;
    };
    refuses("(\"-eval\";\"exit 0\")");
    refuses("(\"-p\";\"no port\")");
    // One that has begun and says nothing. A busy machine needs more time to begin.
    std::string id;
    // The timeouts are 400, 1200, 3600, 10800 and 32400 ms, and the loop stops at the first with
    // which the worker got as far as writing its number to `id`.
    for (int timeout = 400; id.empty() && timeout < 60'000; timeout *= 3) {
        refuses("`argv`timeout!((\"-eval\";\"`:id 0:enlist string .z.i;system\\\"sleep 1000\\\"\");" +
                std::to_string(timeout) + ")");
        std::getline(std::ifstream(folder + "/id"), id);
    }
    EXPECT_FALSE(id.empty());
    // Left alone, the worker would sleep for 1000 seconds, so its end must come from the refusal.
    EXPECT_TRUE(ends(id));
}

// What it sends waits while we use it by name, and runs once we wait for something.
TEST(worker, is_given_each_job_once) {
    // The first 200 calls of `send` put 200 jobs under way, and each `done` sends one more until
    // 5000 are out. The synchronous `w"0"` gives the answers a chance to run, and the count of
    // 30000 keeps a lost job from looping forever. Comparing with `til 5000` finds lost, repeated
    // and reordered jobs alike.
    EXPECT_EQ(run_code("w:`:vl:qspawn:w;hopen(w;());\n"
                       "w\"job:{neg[.z.w](`done;x)}\";n:0;got:()\n"
                       "send:{if[n<5000;(neg w)(`job;n);n+:1]}\n"
                       "done:{got,:x;send[]}\n"
                       "do[200;send[]];do[30000;if[5000>count got;w\"0\"]];got~til 5000"),
              "1b\n");
}

// Six clients and four workers, which are killed now and then: nobody's job is lost or taken for another's.
TEST(worker, serves_a_queue) {
    const temporary_folder folder;
    // A job is its id, the client's handle and the argument. `ask` defers its answer with
    // `-30!(::)`, and `hand` enters the job in `busy` before sending it, so that `.z.pc` can put
    // it back at the head of `jobs` when the worker dies. `done` answers the client only if the id
    // is that of the job this worker holds.
    std::ofstream(folder + "/queue.q") << R"(
w:`$":vl:qspawn:w",/:string til 4
names:(0#0i)!0#`
busy:w!4#enlist()
jobs:()
id:0
work:"job:{neg[.z.w](`done;x 0;@[{$[0=x mod 7;'\"seven\";x*x]};x 1;{`$x}])}"
begin:{hopen(x;());x work;names[exec first handle from .vl.conns[]where spec=x]:x;1b}
start:{while[not@[begin;x;0b];0]} / it may be killed before it answers
ask:{id+:1;jobs,:enlist(id;.z.w;x);-30!(::);hand[]}
hand:{
  while[(0<count jobs)&0<count free:where 0=count each busy;
    j:first jobs;jobs::1_jobs;busy[first free]:j;(neg first free)(`job;j 0 2)]
  }
done:{[i;r]n:names .z.w;j:busy n;if[i=j 0;busy[n]:();-30!(j 1;0b;r);hand[]]}
.z.pc:{
  if[not x in key names;:()];
  n:names x;names::(enlist x)_names;
  if[count busy n;jobs::enlist[busy n],jobs];
  busy[n]:();start n;hand[]
  }
start each w;
)";
    server s("system\"l " + folder + "/queue.q\"");
    std::vector<std::string> answers(6);
    std::vector<std::thread> clients;
    // `i` is captured by value because the loop changes it while the threads run. Each thread
    // writes only its own element of `answers`, which is never resized, so no lock is needed.
    for (size_t i = 0; i < answers.size(); ++i)
        clients.emplace_back([&, i] {
            // Every client has its own range, so an answer meant for another would not match:
            // client 2 asks for 2000 to 2499 and expects `seven` for 2002, which is 7*286, and
            // 4012009 for 2003.
            answers[i] = s.ask("a:" + std::to_string(1000 * i) +
                               "+til 500;r:{h(`ask;x)}each a;"
                               "r~{$[0=x mod 7;`seven;x*x]}each a");
        });
    // `-P` limits the kill to children of the server, and `-n` picks the newest of them.
    for (int i = 0; i < 8; ++i) run_shell("sleep 0.1; pkill -9 -P " + std::to_string(s.id) + " -n");
    for (std::thread& client : clients) client.join();
    for (const std::string& answer : answers) EXPECT_EQ(answer, "1b\n");
}

// Also what it had sent before it died is heard, though another one has its name by then.
TEST(worker, has_one_number) {
    server s("told:();note:{told,:enlist(x;.z.w)};.z.pc:{told,:enlist(`gone;x)};w:`:vl:qspawn:w;hopen(w;())");
    // While the server sits in `system` it handles no messages, so the note and the end of the old
    // worker are still waiting when `w` is used again. That call reaches a new process, hence
    // `0b`, and `told` is still empty, hence `0`. Afterwards the note must come before `gone`,
    // both under the old handle.
    EXPECT_EQ(s.ask("h\"old:w\\\".z.i\\\";known:exec first handle from .vl.conns[]where spec=w;"
                    "(neg w)\\\"(neg .z.w)(`note;1);exit 0\\\";"
                    "system\\\"while [ -d /proc/\\\",string[old],\\\"/fd/0 ]; do sleep 0.01; done; sleep 0.2\\\";"
                    "(old=w\\\".z.i\\\";count told)\"\n"
                    "while[2>h\"count told\";0]\nh\"told~((1;known);(`gone;known))\""),
              "0b\n0\n1b\n");
}

// A number that is no socket of ours was not meant for us.
TEST(worker, is_none_without_a_link) {
    // The program must start as usual with each of these values, and the variable must read as
    // empty even when its value was of no use.
    for (const char* value : {"7x", "0", "", "99"})
        EXPECT_EQ(run_code("getenv`VORLEN_WORKER_FD\n1+1", {.environment = {std::string("VORLEN_WORKER_FD=") + value}}),
                  "\"\"\n2\n");
}
