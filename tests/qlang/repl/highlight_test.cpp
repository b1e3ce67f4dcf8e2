// Colours of the line that is typed: each piece in the table stands behind the name of its role.
#include <cstdlib>

#include <gtest/gtest.h>

#include "qlang/repl/highlight.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"

namespace {

// `\033[38;5;33mtil\033[0m` becomes `<33:til>`.
std::string marked(std::string_view line, int64_t mark = -1, int64_t other = -1) {
    std::string text = q_highlight(line, mark, other);
    // Each sequence is replaced until none is left; bold ones become the same bracket as those
    // with a palette colour.
    for (const auto& [from, to] : {std::pair{"\033[0m", ">"}, {"\033[38;5;", "<"}, {"\033[1;", "<"}})
        for (size_t at; (at = text.find(from)) != text.npos;) text.replace(at, strlen(from), to);
    // The m that ends a colour number becomes a colon, but only within four characters of the
    // bracket, which leaves room for three digits; one further off belongs to the text.
    for (size_t at = 0; (at = text.find('<', at)) != text.npos; ++at)
        if (const size_t end = text.find('m', at); end != text.npos && end - at < 5) text[end] = ':';
    return text;
}

TEST(highlight, gives_each_piece_its_colour) {
    setenv("VORLEN_COLORS", "1", 1);
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    const struct {
        const char *line, *shown;
    } cases[] = {
        {"til 5", "<33:til> <166:5>"},
        {"tilx", "tilx"},
        {"x-1", "x<141:->"
                "<166:1>"},
        {"x -1", "x <166:-1>"},
        {"(-1)", "(<166:-1>)"},
        {"\\ts 1", "<160:\\ts 1>"},
        {"x:1 /note", "x<141::><166:1> <244:/note>"},
        {"x:1/2", "x<141::><166:1><141:/><166:2>"},
        {".Q.trp", "<127:.Q.trp>"},
        {".z.foo .q.til .a.b", "<127:.z.foo> <33:.q.til> .a.b"},
        {"2020.01.02 12:30 0N 2020.01m", "<136:2020.01.02> <136:12:30> <136:0N> <136:2020.01m>"},
        {"0x1f 2020.01 1 2f", "<166:0x1f> <166:2020.01> <166:1> <166:2f>"},
        {"-4!x", "<127:-4><141:!>x"},
        {"0:", "<127:0:>"},
        {"`a`:b/c", "<37:`a><37:`:b/c>"},
        {"\"a\\n\\101\\q", "<114:\"a><168:\\n><168:\\101><114:\\q>"},
        {"tilé+`北京+.Q.é 5", "tilé<141:+><37:`北京><141:+>.Q.é <166:5>"},
        {"", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(marked(c.line), c.shown) << c.line;
    // The marks are byte positions, here of the two brackets, and -1 stands for no mark.
    EXPECT_EQ(marked("(1)", 0, 2), "<31:(><166:1><31:)>");
    // A mark inside a string splits it: the closing quote leaves the piece it belonged to.
    EXPECT_EQ(marked("\"a\"", 2, -1), "<114:\"a><31:\">");

    EXPECT_FALSE(q_eval_text(".vl.hl:`kw`num!(200;300)").failed());
    // The 200 is taken, but 300 lies beyond the 256 colours of the palette, and numbers keep 166.
    EXPECT_EQ(marked("til 5"), "<200:til> <166:5>");
    setenv("VORLEN_COLORS", "0", 1);
    EXPECT_EQ(q_highlight("til 5", -1, -1), "til 5");
    // The environment belongs to the whole process, so later tests would see the setting.
    unsetenv("VORLEN_COLORS");
    q_runtime_destroy();
}

} // namespace
