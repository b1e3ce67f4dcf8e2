// A shop that lives for months: three programs write to its five tables at once in the plain way, correct rows, add
// columns, archive what is old, and restore a backup. After each month every table is what a plain model says.
#include <algorithm>
#include <map>
#include <random>

#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

namespace {

using row = std::map<std::string, std::string>; // cells by column, as text
// What one table on the disk should hold. Rows are sorted by id because the map is, which matches
// the `id xasc` that compare sends.
struct table {
    std::vector<std::string> columns = {"id", "who", "status", "amount", "note"};
    std::map<int, row> rows;

    std::string text() const {
        std::string out;
        for (const auto& [id, cells] : rows) {
            // A row added after a new column came has no cell for it and prints an empty one, as a
            // null symbol does: "5|name3|open|42|note 7||".
            for (const std::string& name : columns) out += (cells.contains(name) ? cells.at(name) : "") + "|";
            out += "\n";
        }
        return out;
    }
};

// Three q processes take statements on standard input while the same changes are made in the
// model. say does not wait, so the writers overlap; answer and wait_for_all are the points where
// the disk must have caught up. The model is changed when a statement is sent, so it may only be
// compared after such a wait.
struct shop : testing::Test {
    static constexpr const char* names[] = {"customers", "products", "orders", "payments", "notes"};
    static constexpr int writers = 3;
    temporary_folder directory;
    std::map<std::string, table> model; // by path
    std::vector<std::unique_ptr<running_process>> at_work;
    // A fixed seed repeats the same statements in each run; how the processes interleave still
    // varies.
    std::mt19937 random{7};
    // Writer 1 hands out 1, 4, 7 and so on, over all tables together. Ids never collide, and id %
    // writers tells whose a row is.
    int next_id[writers] = {0, 1, 2};

    int below(int n) { return int(random() % unsigned(n)); }
    std::string any_name() { return "name" + std::to_string(below(400)); }

    void SetUp() override {
        for (int i = 0; i < writers; ++i) start(i);
    }
    void start(int who) {
        at_work.resize(writers);
        // Also replaces a running writer: the new process is made first, then the assignment
        // destroys the old object.
        at_work[size_t(who)] =
            std::make_unique<running_process>(std::vector<std::string>{VORLEN_PROGRAM, "-q"},
                                              process_options{.directory = directory, .takes_input = true});
    }
    void say(int who, const std::string& line) {
        // The semicolon keeps q from showing the result, so that a writer prints only errors and
        // what it is asked to print.
        const std::string whole = line + ";\n";
        ASSERT_EQ(write(at_work[size_t(who)]->input, whole.data(), whole.size()), ssize_t(whole.size()));
    }
    // What a writer has printed once it is done with all that it was told.
    std::string answer(int who) {
        say(who, "-1\"done\"");
        std::string out;
        // Input is worked off in order, so "done" comes after all earlier statements. An empty
        // line counts as the end of the process; without that return, the loop would never see its
        // marker.
        for (std::string line; (line = at_work[size_t(who)]->line()) != "done";) {
            if (line.empty()) return out + "(ended)";
            out += line + "\n";
        }
        return out;
    }
    void wait_for_all() {
        // A statement that failed has printed its error by now, so anything but an empty answer
        // fails.
        for (int i = 0; i < writers; ++i) ASSERT_EQ(answer(i), "");
    }

    void add_rows(int who, const std::string& path) {
        std::string ids, people, states, amounts, notes;
        // Adds one to four rows. n counts down, so odd n gives "open" and the last row of each
        // batch always has that status.
        for (int n = 1 + below(4); n > 0; --n) {
            int& number = next_id[who];
            const std::string id = std::to_string(number), person = any_name(), state = n % 2 ? "open" : any_name(),
                              amount = std::to_string(below(100)), note = "note " + std::to_string(below(1000));
            model[path].rows[number] = {
                {"id", id}, {"who", person}, {"status", state}, {"amount", amount}, {"note", note}};
            // number refers to next_id, so the step lasts beyond this call and keeps the writer's
            // remainder.
            number += writers;
            ids += " " + id;
            people += "`" + person;
            states += "`" + state;
            amounts += " " + amount;
            // Each note brings its own semicolon: (::;"note 5") after 1_ is a list of one string,
            // where ("note 5") alone would be just the string.
            notes += ";\"" + note + "\"";
        }
        // Who does not know of columns that came later goes on as before.
        say(who, "`:" + path + "/ upsert flip`id`who`status`amount`note!((),\"j\"$(" + ids + ");(),(" + people +
                     ");(),(" + states + ");(),\"j\"$(" + amounts + ");1_(::" + notes + "))");
    }
    // Each writer corrects rows of its own, as nobody else's may be there yet.
    void change_rows(int who, const std::string& path) {
        std::vector<int> mine;
        for (const auto& [id, cells] : model[path].rows) {
            if (id % writers == who) mine.push_back(id);
        }
        // Archiving or deletes may have left this writer no row here, and below(0) would divide by
        // zero.
        if (mine.empty()) return;
        const int id = mine[size_t(below(int(mine.size())))];
        const std::string where = " from`:" + path + "/ where id=" + std::to_string(id);
        if (below(4) == 0) {
            model[path].rows.erase(id);
            return say(who, "delete" + where);
        }
        // Only two cells change; the others, later columns among them, must survive the correction
        // on the disk.
        row& cells = model[path].rows[id];
        cells["status"] = any_name();
        cells["amount"] = std::to_string(below(100));
        say(who, "update status:`" + cells["status"] + ",amount:" + cells["amount"] + where);
    }

    void compare(int month) {
        for (const auto& [path, expected] : model) {
            // Joins the cells with bars and adds one at the end, the format of table::text.
            // Strings go in as they are, the rest through string.
            const std::string print = "-1 each{(\"|\"sv{$[10h=type x;x;string x]}each value x),\"|\"}each`id xasc "
                                      "select from get`:" +
                                      path + "/";
            say(month % writers, print);
            ASSERT_EQ(answer(month % writers), expected.text()) << path << " in month " << month;
            // In months 3, 7 and 11 a fresh process reads as well, so that the result can't rest
            // on what a running writer remembers.
            if (month % 4 == 3) {
                ASSERT_EQ(run_code(print + ";", {.directory = directory}), expected.text()) << path;
            }
        }
    }

    void run(int months) {
        // One writer creates all five tables before the others start on them.
        for (const char* name : names) add_rows(0, "shop/" + std::string(name));
        wait_for_all();
        for (int month = 0; month < months; ++month) {
            for (int i = 0; i < 20; ++i) {
                for (int who = 0; who < writers; ++who) {
                    const std::string path = "shop/" + std::string(names[below(5)]);
                    // Two of three turns add rows, the third corrects or deletes one.
                    below(3) ? add_rows(who, path) : change_rows(who, path);
                }
            }
            // The new column is filled for every row in the model, so all additions must be on the
            // disk before writer 1 sends its update.
            wait_for_all();
            const std::string name = names[month % 5], path = "shop/" + name, column = "extra" + std::to_string(month);
            if (month % 3 == 1) {
                model[path].columns.push_back(column);
                for (auto& [id, cells] : model[path].rows) cells[column] = "seen" + std::to_string(id % 7);
                say(1, "update " + column + ":`$(\"seen\",/:string id mod 7)from`:" + path + "/");
            }
            wait_for_all();
            if (month % 2 == 1) { // the older half, compressed each other time
                const std::string archive = "shop/old/" + std::to_string(2024 + month) + "/" + name;
                // With next_id[0] at 300, ids below 150 move to the archive, whoever wrote them.
                const int until = next_id[0] / 2;
                table& now = model[path];
                model[archive].columns = now.columns;
                // Ids ascend, so the first one that is too high ends the loop; erase returns the
                // next row.
                for (auto it = now.rows.begin(); it != now.rows.end() && it->first < until;) {
                    model[archive].rows.insert(*it);
                    it = now.rows.erase(it);
                }
                const std::string where = " from`:" + path + "/ where id<" + std::to_string(until);
                const std::string target = month % 4 == 1 ? "(`:" + archive + "/;17;2;6)" : "`:" + archive + "/";
                // Copy and delete go to one writer in one line, so the rows are removed only after
                // the copy was made.
                say(2, target + " set select" + where + ";delete" + where);
            }
            wait_for_all();
            // An ASSERT in a helper leaves only that helper, so the loop has to look for itself.
            if (HasFatalFailure()) return;
            if (month % 5 == 4) { // yesterday's copy comes back, below another folder's list
                // A program may put away a note of its own meanwhile, which cp and rm would miss.
                const process_outcome copied =
                    run_shell("cp -r shop copy 2>/dev/null; rm -rf shop && mv copy shop", "", {.directory = directory});
                ASSERT_EQ(copied.status, 0) << copied.output;
            }
            // In months 5 and 11 this is writer 2, the same one that compare then asks, so a newly
            // started program does the reading.
            if (month % 6 == 5) start(month % writers); // a program is killed, and starts again
            compare(month);
            if (HasFatalFailure()) return;
        }
    }
};

// Each statement reads what the one before it wrote, whoever that was.
TEST_F(shop, corrections_count_while_others_add_and_remove_rows) {
    // Row 0 is raised by all three writers, 15 times each, hence 45; row 1 stays 0. Rows 2 to 4
    // get 15 additions of 1 each, and the negative ids are gone again. A lost update or row would
    // show in the sums.
    say(0, "`:t/ set([]id:0 1;n:0 0;s:`a`b;text:(\"\";\"b\"))");
    wait_for_all();
    for (int who = 0; who < writers; ++who) {
        const std::string id = std::to_string(who + 2);
        say(who, "do[15;update n:n+1,s:rand`3 from`:t/ where id=0;`:t/ upsert(" + id +
                     ";1;rand`3;\"new\");`:t/ upsert(-" + id + ";1;`gone;\"\");delete from`:t/ where id=-" + id +
                     ";`s xasc`:t/]");
    }
    wait_for_all();
    say(1, "-1 .Q.s1 value flip 0!select sum n by id from`:t/");
    EXPECT_EQ(answer(1), "(0 1 2 3 4;45 0 15 15 15)\n");
}

// Neither may wait for the other for ever.
TEST_F(shop, statements_that_write_to_each_others_tables_end) {
    say(0, "`:a/ set t:([]n:1 2);`:b/ set t");
    wait_for_all();
    // Each update creates its own marker file and spins until the other's is there, so both are
    // under way when each writes to the other's table. An error is swallowed, as one side may be
    // refused.
    const auto crossing = [&](int who, const std::string& own, const std::string& other) {
        say(who, "@[{update n:{`:" + own + "2 set 0;while[not(`$\"" + other + "2\")in key`:.;0];`:" + other +
                     "/ upsert enlist 0;x+1}n from`:" + own + "/};0;{}]");
    };
    crossing(0, "a", "b");
    crossing(1, "b", "a");
    wait_for_all();
    // The sum starts at 3 and is 5 once n+1 is applied; the upserted 0 changes neither. So at
    // least one update must have landed.
    say(2, "-1 .Q.s1 max(sum get[`:a/]`n;sum get[`:b/]`n)");
    EXPECT_EQ(answer(2), "5\n");
}

// Twelve months reach every branch of run, the restore and the restart twice each.
TEST_F(shop, is_what_was_written_after_each_month) { run(12); }
TEST_F(shop, DISABLED_for_two_years_of_days) { run(730); }

} // namespace
