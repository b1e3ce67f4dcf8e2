// Rows added to text files by several processes at once, and where there is no room for them.
#include <fstream>
#include <sstream>

#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

namespace {

// Each test lets real processes add rows to a file in a temporary folder of its own, then judges
// what is there by its exact bytes, by Python's parsers or by a fresh process. That folder is all
// the test and its processes share.
std::string content(const std::string& path) {
    std::ostringstream all;
    all << std::ifstream(path).rdbuf();
    return all.str();
}

TEST(append_rows, two_writers_add_whole_rows) {
    const temporary_folder directory;
    // The last row has no line end, so whoever adds first must supply one, or `0,0` and the new
    // row would run together.
    std::ofstream(directory + "/t.csv") << "who,n\n0,0";
    std::ofstream(directory + "/t.json") << "[{\"who\":0,\"n\":0}]\n";
    const auto writer = [&](const char* who) {
        return std::vector<std::string>{VORLEN_PROGRAM, "-q", "-eval",
                                        "{`:t.csv`:t.json upsert\\:(" + std::string(who) + ";x)}each 1+til 300;exit 0"};
    };
    running_process one(writer("1"), {.directory = directory}), two(writer("2"), {.directory = directory});
    EXPECT_EQ(one.wait(), 0) << one.text;
    EXPECT_EQ(two.wait(), 0) << two.text;
    // How the rows of the two mix is open, so sorted pairs are compared: 1 + 2 * 300 = 601.
    const char* check = "import csv,json\n"
                        "want=[(0,0)]+[(w,n) for w in (1,2) for n in range(1,301)]\n"
                        "print(sorted((int(r['who']),int(r['n'])) for r in csv.DictReader(open('t.csv')))==want,\n"
                        "  sorted((r['who'],r['n']) for r in json.load(open('t.json')))==want)";
    running_process reader({"python3", "-c", check}, {.directory = directory});
    EXPECT_EQ(reader.line(), "True True");
}

TEST(append_rows, a_full_disk_changes_nothing) {
    const temporary_folder directory;
    const std::string csv = "a,b\n1,2\n", json = "[{\"a\":1,\"b\":2} ]\n";
    std::ofstream(directory + "/t.csv") << csv;
    std::ofstream(directory + "/t.json") << json;
    // With the signal ignored, a write beyond the limit fails instead of ending the process, and
    // `exec` passes both settings on. 20000 rows of at least four bytes need 80000, which is more
    // than the limit.
    const char* code = "trap '' XFSZ; ulimit -f 64; exec \"$0\" -q -eval "
                       "'-1 .[upsert;;::]each(`:t.csv`:t.json),\\:enlist([]a:til 20000;b:0);exit 0'";
    running_process writer({"sh", "-c", code, VORLEN_PROGRAM}, {.directory = directory});
    EXPECT_EQ(writer.line(), "io");
    EXPECT_EQ(writer.line(), "io");
    EXPECT_EQ(writer.wait(), 0);
    EXPECT_EQ(content(directory + "/t.csv"), csv);
    EXPECT_EQ(content(directory + "/t.json"), json);
}

// As for users who may write the file and not its folder: the name leaves no room for that of a new file.
TEST(append_rows, an_array_grows_where_no_file_can_be_made_beside_it) {
    const temporary_folder directory;
    // These are 252 characters where common file systems allow 255, so a longer name made from it
    // cannot exist.
    const std::string name = std::string(247, 'a') + ".json";
    std::ofstream(directory + "/" + name) << "[{\"a\":1} ]\n";
    run_code("`:" + name + " upsert([]a:2 3)", {.directory = directory});
    EXPECT_EQ(content(directory + "/" + name), "[{\"a\":1},{\"a\":2},{\"a\":3} ]\n");
}

TEST(append_rows, a_killed_writer_leaves_no_half_of_them) {
    const temporary_folder directory;
    const process_options here{.directory = directory};
    for (const std::string name : {"t.csv", "t.jsonl"}) {
        const std::string path = directory + "/" + name;
        run_code("`:" + name + " set([]a:1 2)", here);
        const auto before = std::filesystem::file_size(path);
        running_process writer({VORLEN_PROGRAM, "-q", "-eval", "`:" + name + " upsert([]a:3+til 5000000)"}, here);
        while (std::filesystem::file_size(path) == before) usleep(10);
        writer.kill_all();
        EXPECT_EQ(writer.wait(), 128 + SIGKILL);
        EXPECT_GT(std::filesystem::file_size(path), before);
        // Some of the killed writer's bytes are in the file. Reading must pass over them, and 3
        // must follow directly on 1 2.
        EXPECT_EQ(run_code("get[`:" + name + "]`a\n`:" + name + " upsert 3;get[`:" + name + "]`a", here),
                  "1 2\n1 2 3\n");
    }
}

TEST(append_rows, readers_see_all_that_is_added_at_once_or_nothing) {
    const temporary_folder directory;
    const process_options here{.directory = directory};
    run_code("`:t.csv set([]a:til 1000)", here);
    running_process writer({VORLEN_PROGRAM, "-q", "-eval", "do[100;`:t.csv upsert([]a:til 20000)];exit 0"}, here);
    // Whole additions give 1000, 21000, 41000 and so on up to 1000 + 100 * 20000 = 2001000, each
    // with remainder 1000. Any other remainder means that a part was seen.
    EXPECT_EQ(run_code("n:0;while[n<2001000;n:count get`:t.csv;if[1000<>n mod 20000;'n]];n", here), "2001000\n");
    EXPECT_EQ(writer.wait(), 0);
}

} // namespace
