// What a program has acknowledged is there after it was killed, whole, for the next one to read and to go on from.
// Real processes write, read and are killed at random moments. The disabled test does the same for minutes:
//   build/release/vorlen_tests --gtest_also_run_disabled_tests --gtest_filter='killed.*'
#include <algorithm>
#include <fstream>
#include <random>

#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

namespace {

// Each way of writing is a dictionary: `look` says how many steps are there, or fails when they are not whole; `go` does
// one more. Step i of a table has rows that say i in every column.
constexpr const char* program = R"(
size:{1+x mod 37}
step:{[n]i:size[n]#n;flip(`id`s`n,`$"c",/:string til 197)!(i;`$"s",/:string i;string i),197#enlist i}
whole:{[t]if[not count t;:0];n:1+last t`id;i:t`id;
  if[not i~raze{size[x]#x}each til n;'"rows"];
  if[not all i~/:value flip(3_cols t)#t;'"columns"];
  if[not(string t`s)~"s",/:string i;'"symbols"];
  if[not t[`n]~string i;'"texts"];n}
there:{x~key x}
sure:{[f;x]if[not f;'x]}

append:`look`go!({$[there`:t/.d;whole get`:t/;0]};{`:t/ upsert step x})

/ The columns change too.
version:{[n]flip(`id`s`n,(`$"x",string n mod 3),`$"c",/:string til 20)!(i;`$"v",/:string i;string i),21#enlist i:size[n]#n}
replace:`look`go!({if[not there`:r/.d;:0];t:get`:r/;sure[t~version n:first t`id;"version"];n+1};{`:r/ set version x})

message:{(`upd;x;(x mod 3000)#x)}
journal:`look`go!({if[not there`:j;:0];n:first -11!(-2;`:j);sure[(n#get`:j)~message each til n;"messages"];n};
  {if[not`h in key`.;if[not there`:j;`:j set()];h::hopen`:j];h enlist message x})

name:{`$"name",string[x],(x mod 500)#"x"}
symbols:`look`go!({if[not there`:own;:0];s:get`:own;sure[s~name each til count s;"names"];count s};
  {.[`:own;();,;name x]})

/ Two at once: each has its own steps among those of the other.
me:0
entry:{(me;x;(100*x mod 90)#x)}
shared:`look`go!({if[not there`:k;:0];if[not hcount`:k;:0];m:get`:k;m@:where me=m[;0];
  sure[m~entry each til count m;"entries"];count m};
  {if[not`h in key`.;h::hopen`:k];t:.z.p+0D00:00:00.001;h enlist entry x;while[.z.p<t;0]})
pair:`look`go!({if[not there`:p/.d;:0];t:get`:p/;
  ({whole delete w from select from x where w=y}[t]each 0 1)me};{`:p/ upsert update w:me from step x})

/ Who is left alone for longer than a kill takes has done enough: the reader looks at all of it each time.
run:{[way]n:way[`look][];-1"found ",string n;least:n+5;t:.z.p+0D00:00:00.02;
  while[(n<least)|.z.p<t;way[`go]n;n+:1;-1 string n]}
watch:{[way]-1"found 0";n:0;while[1b;m:way[`look][];sure[m>=n;"went back"];n:m]}
)";

struct victim : running_process {
    victim(const std::string& directory, const std::string& code)
        : running_process({VORLEN_PROGRAM, "-q", "-eval", code}, {.directory = directory}) {}

    // How many steps it found, once it has begun to write; -1 when it failed.
    int found() {
        while (text.find('\n') == text.npos && read_some()) {
        }
        return text.starts_with("found ") ? std::stoi(text.substr(6)) : -1;
    }
    // How many steps it had acknowledged when it was killed.
    int end() {
        kill(id, SIGKILL);
        wait();
        while (read_some()) {
        }
        const size_t last = text.size() < 2 ? text.npos : text.rfind('\n', text.size() - 2);
        return last == text.npos ? found() : std::atoi(text.c_str() + last + 1);
    }
};

struct killed : testing::Test {
    const temporary_folder directory;
    std::mt19937 random{std::random_device()()};
    void SetUp() override { std::ofstream(directory + "/program.q") << program; }
    // In the middle of the first step, or of one that follows.
    void let_work(victim& one) {
        const auto steps = long(random() % 3);
        while (std::count(one.text.begin(), one.text.end(), '\n') <= steps && one.read_some()) {
        }
        usleep(random() % 12'000);
    }

    // Writers of which one after the other is killed, and a reader that must always see whole steps.
    void run(const std::string& way, int kills, int writers = 1, const std::string& before = "") {
        const auto code = [&](const char* what, int who) {
            return "system\"l program.q\";" + before + "me:" + std::to_string(who) + ";" + what + " " + way;
        };
        std::vector<int> done(size_t(writers), 0);
        std::vector<std::unique_ptr<victim>> at_work(static_cast<size_t>(writers));
        victim reader(directory, code("watch", 0));
        ASSERT_EQ(reader.found(), 0) << reader.text;
        for (int i = 0; i < kills; ++i) {
            const size_t who = size_t(i % writers);
            if (at_work[who]) {
                done[who] = at_work[who]->end();
                at_work[who].reset();
            }
            at_work[who] = std::make_unique<victim>(directory, code("run", int(who)));
            const int found = at_work[who]->found();
            ASSERT_TRUE(found == done[who] || found == done[who] + 1)
                << way << ", kill " << i << ": " << done[who] << " were acknowledged, " << at_work[who]->text;
            let_work(*at_work[who]);
        }
        reader.end();
        EXPECT_EQ(reader.text, "found 0\n");
    }
    void run_all(int kills) {
        run("append", kills);
        run("replace", kills);
        run("journal", kills);
        run("symbols", kills);
        run("pair", kills, 2);
        run("shared", kills, 2);
    }
};

TEST_F(killed, a_hundred_times) { run_all(20); }

TEST_F(killed, with_compressed_files) {
    run("append", 5, 1, "if[not there`:sym;(`:sym;17;2;6)set 1#`s0];.z.zd:17 2 6;");
    run("pair", 6, 2, ".z.zd:17 2 6;");
}

TEST_F(killed, DISABLED_for_minutes) { run_all(2000); }

} // namespace
