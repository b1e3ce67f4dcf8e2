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
look:{(count t:get`:db/t/;count get`:v;-11!(-2;`:j);count get`:own)}
whole:{[n]t:get`:db/t/;(t~rows[0;n 0];`s=attr t`id;(get`:v)~.5*til n 1;(get`:j)~entry each til n 2;
  (get`:own)~name each til n 3)}
more:{[n;k]`:db/t/ upsert rows[n 0;k];`:v upsert .5*n[1]+til k;{`:j upsert enlist entry x}each n[2]+til k;
  .[`:own;();,;name each n[3]+til k];n+k}
`:db/t/ set update`s#id from rows[0;600];
`:v set .5*til 600;
`:j set entry each til 60;
`:own set name each til 60;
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
        for (int cut = 0; cut < 30; ++cut) {
            // First a killed process, and a machine that was shut down in order: nothing is missing then. The list of a
            // table's symbols is synced whenever it grows.
            for (const auto& [path, last] : versions.back())
                write(path, cut == 0 || path.ends_with("/sym") ? last : left_of(path, versions));
            q_growth_restart();
            const std::string found = answer("n:look[]");
            ASSERT_EQ(answer("all(n>=" + least + ")&n<=" + most), "1b") << found << " of " << least << " to " << most;
            ASSERT_EQ(answer("whole n"), "11111b") << found;
            if (cut == 0) {
                ASSERT_EQ(found, most);
            }
        }
        answer("n:more[n;3]");
        ASSERT_EQ(answer("n~look[]"), "1b");
        ASSERT_EQ(answer("whole n"), "11111b");
    }
    q_growth_finish();
    for (const auto& [path, content] : all_files()) EXPECT_FALSE(path.ends_with(".growing")) << path;
}

} // namespace
