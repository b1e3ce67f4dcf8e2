// Data files when something goes wrong around them: a disk that is full, two programs at work in one database,
// a file that is cut short while it is in use.
#include <filesystem>
#include <fstream>
#include <thread>

#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

namespace {

// Every step of a test is a fresh program started in the folder of that test, so what one step
// leaves for the next is in files and never in memory. A test writes data, disturbs the files from
// outside or limits the program, and compares what later steps print. The shell text put before
// the program runs in the same shell, which is how limits, redirections and arguments reach it.
struct data_files : testing::Test {
    const temporary_folder folder;

    std::string run(const std::string& input, const std::string& before = "") {
        const process_outcome outcome =
            run_shell(before + "vorlen -q \"$@\"", input,
                      {.directory = folder, .environment = {"QINIT", "QHOME", "TAL_HEAP_CHECK=1"}});
        EXPECT_EQ(outcome.status, 0) << outcome.output;
        return outcome.output;
    }
    // Opened for reading as well as writing, the file is not emptied: seven bytes in its middle
    // change and its length stays.
    void damage(const std::string& name) const {
        const std::string path = folder + "/" + name;
        std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(long(std::filesystem::file_size(path) / 2));
        file << "damaged";
    }
};

TEST_F(data_files, are_what_they_were_when_the_disk_is_full) {
    run("`:v set til 1000;`:s set`a`b;`:db/t/ set([]a:til 1000;s:1000#`x;n:1000#enlist\"ab\");`:l set()\n");
    const std::string full = "trap '' XFSZ; ulimit -f 64; "; // blocks of 512 bytes
    // `e` turns an error into a symbol, so all six attempts run in one program. 10000 numbers of
    // eight bytes are 80000, but the limit is 64 * 512 = 32768. In the last one the short column
    // `b` would fit and `a` would not.
    const std::string failed = run("e:{@[x;y;{`$x}]}\n"
                                   "e[`:v upsert]til 10000\n"
                                   "e[`:v set]til 10000\n"
                                   "e[`:s upsert]`$string til 10000\n"
                                   "e[`:l upsert]string til 10000\n"
                                   "e[`:db/t/ upsert]([]a:til 5000;s:5000#`y;n:5000#enlist\"ab\")\n"
                                   "e[`:db/t/ set]([]b:1 2;a:2#enlist til 5000)\n",
                                   full);
    EXPECT_EQ(failed, "`io\n`io\n`io\n`io\n`io\n`io\n");
    EXPECT_EQ(run("(til 1000)~get`:v\n`a`b~get`:s\n()~get`:l\n"
                  "([]a:til 1000;s:1000#`x;n:1000#enlist\"ab\")~get`:db/t/\n"
                  "key`:.\nkey`:db/t\n"),
              "1b\n1b\n1b\n1b\n`db`l`s`v\n`.d`a`n`n#`s\n");
}

// Its writer died when the table was whole, and before its files were in their places.
TEST_F(data_files, are_found_on_their_way_there) {
    run("`:t/ set([]a:til 5;b:`x`y`z`x`y);(`:t/c;17;2;6)set til 50000;\n");
    const std::string looks = "key`:t\nkey`:t/a\nget`:t/\nhcount each`:t/a`:t/c\n-21!`:t/c\n\\l t/a\na\n",
                      changes = "`:t/a 1:0x00;\nhdel each` sv/:`:t,/:key`:t;\nhdel`:t\nkey`:t\n";
    const std::string expected = run(looks);
    std::filesystem::rename(folder + "/t", folder + "/written");
    std::filesystem::create_directories(folder + "/t/.writing/a");
    // Now `t` has nothing but the two hidden folders, with the whole table in one of them.
    // Reading, listing and deleting must still treat it as the table.
    std::filesystem::rename(folder + "/written", folder + "/t/.written");
    EXPECT_EQ(run(looks), expected);
    EXPECT_EQ(run(changes), "`:t\n");
}

TEST_F(data_files, share_one_list_of_symbols_between_programs) {
    const auto work = [&](const std::string& name) {
        run("f:{(`$\":db/" + name + "/\")upsert([]s:`$\"" + name + "\",/:string(10*x)+til 10)}\nf each til 40;\n");
    };
    // `run` waits for its program, so the second one needs a thread to be at work at the same
    // time.
    std::thread other(work, "b");
    work("a");
    other.join();
    // Columns refer to symbols by their place in the shared list, so an entry lost or overwritten
    // by the other program would change names. Each adds 40 * 10 = 400, and 800 distinct ones out
    // of 800 show that none was entered twice.
    EXPECT_EQ(run("c:{(`$x,/:string til 400)~`$string get[`$\":db/\",x,\"/\"]`s}\nc\"a\"\nc\"b\"\ncount "
                  "get`:db/sym\ncount distinct sym\n"),
              "1b\n1b\n800\n800\n");
}

TEST_F(data_files, that_are_cut_short_end_the_evaluation) {
    run("`:v set til 100000\n");
    EXPECT_EQ(run("x:get`:v\n\\truncate -s 5000 v\nsum x\n1+1\n", "exec 2>&1; "), "'corrupt: v\n  [0]  sum x\n2\n");
}

TEST_F(data_files, take_messages_after_another_program_has_cut_a_journal) {
    // The handle stays open while the file changes under it. Cutting five bytes spoils message 3,
    // so 4 must follow on 2; after the old copy is back, 6 must follow on 3.
    EXPECT_EQ(run("`:l set();h:hopen`:l;add:{h enlist(`upd;x)}\nadd each 1 2 3;\n\\cp l old\n\\truncate -s -5 l\n"
                  "add each 4 5;\nlast each get`:l\n\\cp old l\nadd each 6 7;\nlast each get`:l\n"),
              "1 2 4 5\n1 2 3 6 7\n");
}

// Where the values of a parted column stand is noted beside it, and counts only for the column with which it was written.
TEST_F(data_files, find_values_by_the_runs_noted_beside_them) {
    const std::string ask = "{(count r;sum r:exec v from get`:t/ where s=x)}each`7`186`none`99`new\n",
                      table = "update`p#s from`s xasc([]s:20000#`$string til 200;v:til 20000);\n",
                      damage = "\\cp -p t/s s\n\\printf damaged | dd of=t/s conv=notrunc bs=1 seek=$(($(stat -c %s "
                               "t/s)/2)) status=none\n\\touch -r s t/s\n";
    for (const std::string target : {"`:t/ set ", "(`:t/;12;2;0)set "}) {
        run("\\rm -rf t sym\n" + target + table);
        const std::string all = run(ask);
        // Asks with the noted runs, then deletes them and asks the column itself. The runs are
        // gone afterwards, so a later call has to bring the folder back with `again` first.
        const auto same_without = [&](const std::string& code) {
            const std::string with = run(code + ask);
            EXPECT_EQ(with, run("\\rm -f t/s.vlruns\n" + ask)) << target << code;
            return with;
        };
        // The column keeps its length and gets its old time back, so it still passes for the one
        // the runs belong to. Right answers can then come only from the runs, as the next two
        // checks show.
        run(damage); // in the rows of 186
        EXPECT_EQ(run(ask), all) << "the column was read: " << target;
        EXPECT_NE(run("\\mv t/s.vlruns runs\n" + ask), all);
        run("\\cp -p s t/s\n\\mv runs t/s.vlruns\n");
        run("\\cp -rp t was\n");
        const std::string again = "\\rm -r t\n\\cp -rp was t\n";
        EXPECT_EQ(same_without("\\touch t/s\n"), all);
        EXPECT_EQ(same_without(again + "\\printf damaged | dd of=t/s.vlruns conv=notrunc bs=1 seek=5000 status=none\n"),
                  all);
        EXPECT_NE(same_without(again + target + "update s:reverse s from get`:t/;\n\\cp -p was/s.vlruns t/\n"), all);
        // Another process adds rows, with the runs of before or of now.
        for (const char* more : {"`99`99", "`new`new`z", "`99`new", "`7`new"}) {
            const std::string late = "`:t/ upsert([]s:" + std::string(more) + ";v:1+til count " + more + ");\n";
            EXPECT_NE(same_without(again + late), all);
            const std::string now = run(again + late + ask);
            if (std::string(more) != "`7`new") {
                // 99 is the last value in text order, so more of it lengthens the last run, and
                // new values start runs of their own: for 99 twice the count goes from 100 to 102.
                // A 7 at the end stands apart from its earlier rows, so there the column must be
                // read.
                EXPECT_EQ(run(damage + ask + "\\cp -p s t/s\n"), now) << target << more;
            }
            EXPECT_EQ(run("\\cp -p was/s.vlruns t/\n" + ask), now) << target << more;
        }
        run("\\rm -r was\n");
    }
    // Another program puts some rows of a value among those of another one. Who writes the column on must not note that.
    for (const char* on : {"`:w/ set get`:t/", "`:t/ upsert([]s:1#`z;v:1#0)"}) {
        run("\\rm -rf t w u sym\n`:t/ set update`p#s from([]s:raze 20000#'`a`b`c;v:til 60000)\n"
            "`:u/ set update s:@[s;30000+til 9;:;`c]from get`:t/\n\\cat u/s > t/s\n");
        // Rows 30000 to 30008 lie within the run of `b` but now say `c`, hence 20000 + 9.
        EXPECT_EQ(run(std::string("f:") + on + ";\ncount select from get f where s=`c\n"), "20009\n") << on;
    }
    // There are none where they would be long.
    EXPECT_EQ(run("`:u/ set([]s:`p#til 20000);key`:u\n"), "`.d`s`s.vlattr\n");
}

TEST_F(data_files, say_that_a_compressed_block_is_damaged_each_time_it_is_met) {
    run("(`:z;12;2;6)set til 100000\n");
    damage("z");
    // The two reads expand just the first and the last block, which are whole. The sum meets the
    // damaged one, twice with the same error, and the ends can still be read.
    EXPECT_EQ(run("x:get`:z\nx 5 99999\n.Q.c.zblocks[]\nsum x\n@[sum;x;::]\nx 5 99999\n", "exec 2>&1; "),
              "5 99999\n2\n'corrupt: z\n  [0]  sum x\n\"corrupt\"\n5 99999\n");
}

TEST_F(data_files, are_expanded_while_they_are_added_up) {
    run("(`:i;12;2;6)set til 600000;(`:f;17;2;6)set .5*til 3000000;(`:z;17;2;6)set til 600000;\n");
    damage("z");
    for (const char* threads : {"0", "3"}) {
        EXPECT_EQ(run("{x get`:i}each(sum;max)\n(sum;min)@\\:get`:f\nx:get`:f\nsum x\nx~.5*til 3000000\n"
                      "x:get`:z\nsum x\nmin x\nx 5\n",
                      "exec 2>&1; set -- -s " + std::string(threads) + "; "),
                  "179999700000 599999\n2.249999e+12 0\n2.249999e+12\n1b\n'corrupt: z\n  [0]  sum x\n'corrupt: z\n"
                  "  [0]  min x\n5\n");
    }
}

TEST_F(data_files, expand_compressed_texts_where_they_are_read) {
    run("(`:t/;16;2;6)set([]u:{\"/some/path/\",string x}each til 600000)\n");
    // Two texts need few blocks, while the search goes through all of them. One number in a
    // hundred ends in 99: 600000 / 100 = 6000.
    EXPECT_EQ(
        run("t:get`:t/\nt[`u]7 599999\n.Q.c.zblocks[]<200\nsum t[`u]like\"*99\"\n.Q.c.zblocks[]<200\n", "exec 2>&1; "),
        "\"/some/path/7\"\n\"/some/path/599999\"\n1b\n6000i\n0b\n");
    damage("t/u#");
    EXPECT_EQ(
        run("t:get`:t/\nt[`u]7 599999\nsum t[`u]like\"*99\"\nt[`u]7\n", "exec 2>&1; "),
        "\"/some/path/7\"\n\"/some/path/599999\"\n'corrupt: t/u#\n  [0]  sum t[`u]like\"*99\"\n\"/some/path/7\"\n");
}

TEST_F(data_files, open_many_compressed_columns_without_expanding_them) {
    run("(`:z;15;2;6)set til 100000\n");
    EXPECT_EQ(run("x:{get`:z}each til 500;\n.Q.c.zblocks[]\ndistinct last each x\n"), "500\n,99999\n");
}

} // namespace
