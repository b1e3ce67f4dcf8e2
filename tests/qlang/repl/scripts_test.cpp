// Texts of all scripts at a terminal that knows how wide their characters are: tables, and the line that is edited.
#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"
#include "terminal.h"

namespace {

class reader {
public:
    reader(int lines, int columns)
        : lines(lines), columns(columns),
          session({"/usr/bin/env", "-u", "QINIT", "TERM=xterm", "HOME=" + std::string(home), VORLEN_PROGRAM, "-q"},
                  lines, columns) {
        EXPECT_TRUE(becomes([&] { return session.edits() || (sent += session.news(), false); }));
    }
    // Types, and answers the screen as soon as it ends as expected, or when that takes too long.
    std::string after(const std::string& keys, const std::string& expected) {
        session.type(keys);
        std::string shown;
        becomes([&] {
            sent += session.news();
            shown = run_process({"/usr/bin/python3", REPOSITORY "/tests/screen.py", std::to_string(lines),
                                 std::to_string(columns)},
                                sent)
                        .output;
            return shown.ends_with(expected);
        });
        return shown.ends_with(expected) ? expected : shown;
    }
    std::string sent;

private:
    const int lines, columns;
    const temporary_folder home;
    terminal_session session;
};

} // namespace

TEST(scripts, have_their_columns_in_place) {
    reader user(30, 80);
    const std::string table =
        "t:([]s:`$(\"北京\";\"größe\";\"مرحبا\";\"שלום\";\"हिन्दी\";\"한국\";\"😀\"))\r"
        "t:update c:(\"中文\";\"é\";\"مرحبا بالعالم\";\"שָׁלוֹם\";\"ภาษาไทย\";\"한국어\";\"ελλ\"),v:i from t\r";
    const std::string shown = "0 9 27 34: | s      | c               | v    |\n"
                              "0 9 27 34: | symbol | char            | long |\n"
                              "0 9 27 34: |--------|-----------------|------|\n"
                              "0 9 27 34: | 北京   | \"中文\"          | 0    |\n"
                              "0 9 27 34: | größe  | \"é\"             | 1    |\n"
                              "0 9 27 34: | مرحبا  | \"مرحبا بالعالم\" | 2    |\n"
                              "0 9 27 34: | שלום   | \"שָׁלוֹם\"          | 3    |\n"
                              "0 9 27 34: | हिन्दी  | \"ภาษาไทย\"       | 4    |\n"
                              "0 9 27 34: | 한국   | \"한국어\"        | 5    |\n"
                              "0 9 27 34: | 😀     | \"ελλ\"           | 6    |\n"
                              ": \ncursor at 0\n";
    EXPECT_EQ(user.after(table + "t\r", shown), shown);
    // Behind a cell from right to left and its blanks, a mark without width keeps the row in order.
    EXPECT_NE(user.sent.find("| שלום   \u200e| "), std::string::npos);
    EXPECT_EQ(user.sent.find("北京   \u200e"), std::string::npos);
}

TEST(scripts, are_edited_letter_by_letter) {
    reader user(10, 20);
    const struct {
        std::string keys, shown;
    } cases[] = {
        {"\"हिन्दी\"\033[D\033[D", ": \"हिन्दी\"\ncursor at 4\n"},
        {"123456789012345北京北京\033[D\033[D",
         ": 123456789012345北京\n: 北京\ncursor at 0\n"}, // the row's last column stays empty
        {"{größe:1}\rgrö\t", ": größe\ncursor at 5\n"},   // completed
        {"x+größe \027", ": x+\ncursor at 2\n"},          // Ctrl-W
        {"a“北京”\033b", ": a“北京”\ncursor at 2\n"},     // Alt-B
    };
    for (const auto& c : cases) {
        EXPECT_EQ(user.after(c.keys, c.shown), c.shown) << testing::PrintToString(c.keys);
        EXPECT_EQ(user.after("\x05\x15", ": \ncursor at 0\n"), ": \ncursor at 0\n");
    }
}
