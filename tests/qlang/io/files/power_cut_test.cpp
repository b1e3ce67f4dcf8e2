// The machine loses its power while files grow, and their disk has written what it liked: each page of each file is as it
// was at some time since the last sync, and so is the file's length. What is found after that must be what somebody wrote,
// without less than was synced, and take more.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include <gtest/gtest.h>

#include "qlang/answer.h"
#include "qlang/io/files/growing_files.h"
#include "qlang/io/files/growth.h"
#include "qlang/session/startup.h"
#include "temporary_folder.h"

namespace {

constexpr size_t page = 4096;
using files = std::map<std::string, std::string>; // what is in them, by path

files all_files() {
    files out;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(".")) {
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        out[entry.path()] = {std::istreambuf_iterator<char>(file), {}};
    }
    return out;
}

// In its place: the file stays the same one.
void write(const std::string& path, const std::string& content) {
    std::filesystem::resize_file(path, content.size());
    std::fstream(path, std::ios::in | std::ios::out | std::ios::binary).write(content.data(), long(content.size()));
}

// Row i follows from i, whatever was lost: texts and lists of all lengths, a new symbol now and then.
constexpr const char* model = R"(
rows:{i:x+til y;([]id:i;s:`$"s",/:string i div 7;n:{(x mod 7)#string x}each i;m:{x+til x mod 4}each i;f:.5*i)}
entry:{(`upd;x;(x mod 40)#x)}
name:{`$"name",string x}
text:{(1+x mod 7)#string x}
lines:{([]id:x;t:{(1+x mod 70)#"a,\"\n"}each x)}
look:{(count t:get`:db/t/;count get`:v;-11!(-2;`:j);count get`:own;count get`:one/w;count get`:l.csv)}
whole:{[n]t:get`:db/t/;(t~rows[0;n 0];`s=attr t`id;(get`:v)~.5*til n 1;(get`:j)~entry each til n 2;
  (get`:own)~name each til n 3;(get`:one/w)~text each til n 4;(get`:l.csv)~lines til n 5)}
add:{$[x mod 2;`:j upsert enlist entry x;[h:hopen`:j;h enlist entry x;hclose h]]}
more:{[n;k]`:db/t/ upsert rows[n 0;k];`:v upsert .5*n[1]+til k;add each n[2]+til k;
  .[`:own;();,;name each n[3]+til k];`:one/w upsert text each n[4]+til k;`:l.csv upsert lines n[5]+til k;n+k}
`:db/t/ set update`s#id from rows[0;600];
`:v set .5*til 600;
`:j set entry each til 60;
`:own set name each til 60;
`:one/ set([]w:text each til 60);
`:l.csv set lines til 60;
n:look[];
)";

// A disk in memory, where there is one: it takes its syncs as done.
struct quick_disk {
    quick_disk() {
        if (std::filesystem::exists("/dev/shm")) setenv("TMPDIR", "/dev/shm", 1);
    }
    ~quick_disk() { before ? setenv("TMPDIR", before, 1) : unsetenv("TMPDIR"); }
    const char* before = getenv("TMPDIR");
};

struct power_cut : testing::Test {
    quick_disk disk;
    folder_to_work_in folder;
    std::mt19937 random{7};
    size_t one_of(size_t n) { return random() % n; }

    // What a disk may have of a file.
    std::string left_of(const std::string& path, std::vector<files>& versions) {
        const auto any = [&]() -> const std::string& { return versions[one_of(versions.size())][path]; };
        std::string left(any().size(), '\0');
        for (size_t at = 0; at < left.size(); at += page) {
            const std::string& then = any();
            if (at < then.size()) then.copy(&left[at], std::min(page, left.size() - at), at);
        }
        return left;
    }

    void SetUp() override {
        q_between_syncs = std::chrono::hours(1); // the test says when
        ASSERT_TRUE(q_runtime_create(0, nullptr));
        std::ofstream("model.q") << model;
        ASSERT_EQ(answer("system\"l model.q\""), "::");
        std::filesystem::remove("model.q");
    }
    void TearDown() override {
        q_runtime_destroy();
        q_between_syncs = std::chrono::milliseconds(400);
    }
};

TEST_F(power_cut, leaves_whole_rows_and_takes_more) {
    for (int round = 0; round < 60; ++round) {
        answer("n:more[n;1]"); // makes the notes
        q_growing_sync();
        std::vector<files> versions = {all_files()};
        const std::string least = answer("n");
        for (size_t steps = 1 + one_of(3); steps-- > 0;) {
            answer("n:more[n;" + std::to_string(1 + one_of(one_of(4) ? 5 : 200)) + "]");
            versions.push_back(all_files());
        }
        const std::string most = answer("n");
        constexpr int cuts = 30;
        for (int cut = 0; cut < cuts; ++cut) {
            // First a killed process, and a machine that was shut down in order: nothing is missing then. In the end a disk
            // that has written all files in order, and their notes last. The list of a table's symbols is synced whenever
            // it grows.
            files& before = versions[one_of(versions.size())];
            for (const auto& [path, last] : versions.back()) {
                const bool is_last =
                    cut == 0 || path.ends_with("/sym") || (cut == cuts - 1 && path.ends_with("growing"));
                if (!path.ends_with("/.d")) // nobody writes that
                    write(path, is_last ? last : cut == cuts - 1 ? before[path] : left_of(path, versions));
            }
            q_growth_restart();
            const std::string found = answer("n:look[]");
            ASSERT_EQ(answer("all(n>=" + least + ")&n<=" + most), "1b") << found << " of " << least << " to " << most;
            ASSERT_EQ(answer("whole n"), "1111111b") << found;
            if (cut == 0) {
                ASSERT_EQ(found, most);
            }
        }
        answer("n:more[n;3]");
        ASSERT_EQ(answer("n~look[]"), "1b");
        ASSERT_EQ(answer("whole n"), "1111111b");
    }
    q_growth_finish();
    for (const auto& [path, content] : all_files()) EXPECT_FALSE(path.ends_with(".growing")) << path;
}

// What takes the place of files under a note.
constexpr const char* restored = R"(
`:longer/j set entry each til 900;`:longer/v set .5*til 2000;`:longer/own set name each til 300;
`:longer/db/t/`:db/sym set rows[0;5000];`:longer/l.csv set lines til 400;
`:other/j set entry each reverse til 900;`:other/v set reverse .5*til 2000;`:other/own set name each reverse til 300;
`:other/db/t/`:db/sym set reverse rows[0;5000];`:other/l.csv set lines reverse til 400;
there:{(get`:j;get`:v;get`:own;get`:db/t/;get`:l.csv)}
more:{`:j upsert enlist entry x;`:v upsert .5*x;.[`:own;();,;name x];`:db/t/ upsert rows[x;1];`:l.csv upsert lines(),x}
begin:{`:j set entry each til 60;`:v set .5*til 60;`:own set name each til 60;`:db/t/ set rows[0;60];
  `:l.csv set lines til 60;more each 60+til 5}
)";

// A killed writer leaves notes, and before the machine starts anew somebody puts other files in the place of those.
TEST_F(power_cut, takes_nothing_from_files_that_were_put_there) {
    namespace fs = std::filesystem;
    std::ofstream("restored.q") << restored;
    ASSERT_EQ(answer("system\"l restored.q\""), "::");
    constexpr auto over = fs::copy_options::recursive | fs::copy_options::overwrite_existing;
    for (const std::string way : {"copied over", "moved over", "deleted and copied"}) {
        for (const std::string from : {"longer", "other"}) {
            SCOPED_TRACE(from + " files " + way);
            answer("begin[]");
            q_growing_sync();
            answer("more each 65+til 5");
            if (way == "copied over") fs::copy(from, ".", over);
            if (way == "moved over") {
                fs::copy(from, "new", over);
                for (const char* name : {"j", "v", "own", "l.csv"}) fs::rename(std::string("new/") + name, name);
                for (const auto& file : fs::directory_iterator("new/db/t"))
                    fs::rename(file, "db/t" / file.path().filename());
            }
            if (way == "deleted and copied") {
                for (const char* name : {"j", "v", "own", "db/t", "l.csv"}) fs::remove_all(name);
                fs::copy(from, ".", over);
            }
            answer("given:there[]");
            q_growth_restart();
            EXPECT_EQ(answer("given~'there[]"), "11111b");
            answer("more 7");
            EXPECT_EQ(answer("(-1_'there[])~'given"), "11111b");
        }
    }
}

// A backup is copied over a table just after rows were added to it: that begins by cutting the files short.
TEST_F(power_cut, is_no_matter_of_a_backup_copied_over_a_growing_table) {
    namespace fs = std::filesystem;
    constexpr auto over = fs::copy_options::recursive | fs::copy_options::overwrite_existing;
    fs::copy("db", "short", over);
    answer("`:db/t/ upsert rows[600;100]");
    q_growth_finish();
    fs::copy("db", "long", over);
    fs::copy("short", "db", over);
    answer("`:db/t/ upsert rows[600;5]");
    fs::copy("db", "now", over);
    fs::remove("now/t/.growing");
    for (const char* column : {"id", "s", "n", "n#", "m", "m#", "f"}) fs::resize_file(std::string("db/t/") + column, 0);
    q_growing_sync();
    fs::copy("now", "db", over);
    EXPECT_EQ(answer("`:db/t/ upsert rows[605;5]"), "`:db/t/");
    // What the note knows of the rows before is not said of those that came with the backup, nor of a copy of them.
    fs::copy("long", "db", over);
    q_growing_sync();
    fs::copy("db", "away", over);
    q_growth_restart();
    EXPECT_EQ(answer("(get each`:db/t/`:away/t/)~\\:rows[0;700]"), "11b");
}

// Whatever a file is called: its note is the same, and found by those who come by another name.
TEST_F(power_cut, is_the_same_for_all_names_of_a_file) {
    namespace fs = std::filesystem;
    fs::create_directory("away");
    fs::create_symlink("j", "link");
    fs::create_hard_link("j", "away/hard");
    const auto lose_end = [](const std::string& path) { // as long as it was, with zeros in what was not synced
        files all = all_files();
        std::string now = all[path];
        std::fill(now.end() - 20, now.end(), '\0');
        write(path, now);
        q_growth_restart();
    };
    int n = 60;
    const auto add = [&](const std::string& name) {
        answer("`:" + name + " upsert enlist entry " + std::to_string(n++));
    };
    for (const char* writer : {"link", "j", "away/hard"}) {
        add(writer);
        q_growing_sync();
        add(writer);
        lose_end("./j");
        --n;
        for (const char* reader : {"j", "link", "away/hard"})
            EXPECT_EQ(answer("(entry each til " + std::to_string(n) + ")~get`:" + reader), "1b") << writer << reader;
        add(writer); // cuts off the rest
        EXPECT_EQ(answer("-11!(-2;`:j)"), std::to_string(n)) << writer;
    }
    // A note of long ago that came back with a backup says nothing of what was added by another name since.
    q_growth_finish();
    add("j");
    fs::copy(".j.growing", "old");
    q_growth_finish();
    fs::rename("old", ".j.growing");
    q_growth_restart();
    add("away/hard");
    q_growth_finish();
    q_growth_restart();
    EXPECT_EQ(answer("-11!(-2;`:j)"), std::to_string(n));
    // Moved away while it is open, and another takes its place.
    answer("h:hopen`:j;h enlist entry " + std::to_string(n++));
    fs::rename("j", "away/old");
    answer("`:j set();`:j upsert enlist entry 0");
    answer("h enlist entry " + std::to_string(n++));
    q_growing_sync();
    answer("h enlist entry " + std::to_string(n));
    answer("hclose h");
    lose_end("./away/old");
    add("j");
    EXPECT_EQ(answer("(entry each til " + std::to_string(n - 1) + ")~get`:away/old"), "1b");
    EXPECT_EQ(answer("count get`:j"), "2");
}

} // namespace
