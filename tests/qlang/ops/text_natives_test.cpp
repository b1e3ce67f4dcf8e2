// The natives that the scripts of text formatting and regular expressions stand on.
#include <gtest/gtest.h>

#include "qlang/answer.h"
#include "qlang/ops/regular_expressions.h"
#include "qlang/ops/templates.h"
#include "qlang/session/startup.h"

namespace {

using cases = std::initializer_list<std::pair<const char*, const char*>>;

// Name and arguments are joined without a space, so name may be just a prefix that the arguments
// complete, and arguments such as " enlist 1" bring their own space.
void check(const char* name, cases all) {
    for (auto [arguments, expected] : all)
        EXPECT_EQ(answer(name + std::string(arguments)), expected) << name << arguments;
}

// Each test gets a fresh runtime, which must exist before the natives are registered in it.
struct text_natives : testing::Test {
    void SetUp() override {
        ASSERT_TRUE(q_runtime_create(0, nullptr));
        q_regex_register();
        q_strfmt_register();
        q_strns_register();
    }
    void TearDown() override { q_runtime_destroy(); }
};

TEST_F(text_natives, printf) {
    // The argument is one list, the format first. A width taken from the arguments may be negative
    // and then aligns left, and a precision of -1 counts as none, which gives six digits. Halves
    // go to the even neighbour: 2.5 prints 2 and 3.5 prints 4. Nulls are padded with spaces even
    // where zeros are asked for. Numbered and unnumbered arguments do not mix, and numbers start
    // at 1.
    check(".str.i.printf", {
                               {"(\"%5.1f|%-4d|\";3.14159;7)", "\"  3.1|7   |\""},
                               {"(\"%05d %.2f\";0N;0w)", "\"   0N 0w\""},
                               {"(\"%s %s %r %s\";2001.02.03;`sym;\"text\";42)", "\"2001.02.03 sym text 42\""},
                               {"(\"%*d|\";-6;42)", "\"42    |\""},
                               {"(\"%*2$d|%1$d\";42;6)", "'printf"},
                               {"(\"%1$*2$d|\";42;6)", "\"    42|\""},
                               {"(\"%.*f\";-1;1.5)", "\"1.500000\""},
                               {"(\"%d %d %d\";2.5;3.5;1b)", "\"2 4 1\""},
                               {"(\"%x %hhd %lld %%\";255;1;2)", "\"ff 1 2 %\""},
                               {"(\"%1$s %s\";1;2)", "'printf"},
                               {"(\"%3$d\";1;2)", "'printf"},
                               {"(\"%d\";`a)", "'printf"},
                               {"(\"%0$d\";1)", "'printf"},
                               {"(\"%2000000d\";1)", "'printf"},
                               {"(\"%\";1)", "'printf"},
                               {"(\"%.\";1)", "'printf"},
                               {" enlist\"\"", "\"\""},
                               {" enlist 1", "'type"},
                               {"\"text\"", "'type"},
                           });
}

TEST_F(text_natives, format) {
    // Numbers in braces start at 0 and do not mix with empty braces, in either order. The width
    // counts separators: 1,234,567 has nine characters, so {:12,} adds three spaces. An inner {}
    // takes the width from the next argument. Nulls get spaces, not zeros. A boolean is a word by
    // itself but a digit under d, and a width too large for a number is an error like any other.
    check(".str.i.format", {
                               {"(\"{} {}\";1;`a)", "\"1 a\""},
                               {"(\"{1} {0}\";1;2)", "\"2 1\""},
                               {"(\"{:>8.2f}|{:*^7}|{:<4}|\";3.14159;`mid;1)", "\"    3.14|**mid**|1   |\""},
                               {"(\"{:,} {:_} {:t;} {:,.2f}\";1234567;-1234567;1000;1234567.891)",
                                "\"1,234,567 -1_234_567 1;000 1,234,567.89\""},
                               {"(\"{:12,}|\";1234567)", "\"   1,234,567|\""},
                               {"(\"{:{}}|\";1;4)", "\"   1|\""},
                               {"(\"{:>6}|{:05.1f}\";0N;0n)", "\"    0N|0n   \""},
                               {"(\"{{}} {:r}\";2001.02.03)", "\"{} 2001.02.03\""},
                               {"(\"{} {:d}\";1b;1b)", "\"true 1\""},
                               {"(\"{} {0}\";1)", "'format"},
                               {"(\"{0} {}\";1)", "'format"},
                               {"(\"}\";1)", "'format"},
                               {"(\"{\";1)", "'format"},
                               {"(\"{:d}\";`a)", "'format"},
                               {"(\"{:99999999999999999999}\";1)", "'format"},
                               {"(\"{2}\";1)", "'format"},
                           });
    // Here the prefix is shared and each case names its own function. Text of nothing but white
    // space becomes empty, and a symbol is refused.
    check(".str.i.", {{"strip\"\\t ab \\n\"", "\"ab\""},
                      {"lstrip\" a \"", "\"a \""},
                      {"rstrip\" a \"", "\" a\""},
                      {"strip\" \\r\\n\"", "\"\""},
                      {"strip`a", "'type"}});
}

// A single text gives a single result and a list one result for each item. A bad pattern is
// 'regex, while an item that is no text is 'type.
TEST_F(text_natives, regular_expressions) {
    // The last argument of test asks for a match of the whole text: "a1" holds a digit but is not
    // one, hence 01b. An optional group that took no part is "", whereas no match at all gives ().
    // An empty pattern matches before each character and at the end, four times in "abc". ^
    // matches only at the real start, so "aab" yields one "a" although the search goes on behind
    // it. Splitting by nothing keeps the two bytes of a UTF-8 character together.
    check(".regexp.i.",
          {
              {"test[\"a1\";\"[0-9]\";0b]", "1b"},
              {"test[(\"a1\";\"1\");\"[0-9]\";1b]", "01b"},
              {"test[(\"a\";(\"b\";\"cd\"));\"a\";0b]", "'type"},
              {"test[\"a\";\"(\";0b]", "'regex"},
              {"test[\"a\";\"a\"]", "'rank"},
              {"extract[\"a12b3\";\"[0-9]+\"]", "\"12\""},
              {"extract[`a`b2;\"[0-9]+\"]", "(\"\";,\"2\")"},
              {"groups[\"k=v\";\"(.)=(.)(x)?\"]", "(,\"k\";,\"v\";\"\")"},
              {"groups[\"kv\";\"(.)=(.)\"]", "()"},
              {"groups_all[\"a1b2\";\"([a-z])([0-9])\"]", "((,\"a\";,\"1\");(,\"b\";,\"2\"))"},
              {"extract_all[\"a1b22c333\";\"[0-9]+\"]", "(,\"1\";\"22\";\"333\")"},
              {"extract_all[\"abc\";\"\"]", "(\"\";\"\";\"\";\"\")"},
              {"extract_all[\"aab\";\"^a\"]", ",,\"a\""},
              {"split[\"a, b;c\";\"[,;] *\"]", "(,\"a\";,\"b\";,\"c\")"},
              {"split[\"a,b,\";\",\"]", "(,\"a\";,\"b\";\"\")"},
              {"split[\"a\\303\\251b\";\"\"]", "(,\"a\";\"\\303\\251\";,\"b\")"},
              {"split[\"\";\",\"]", ",\"\""},
              {"replace[\"2001-02-03\";\"(\\\\d+)-(\\\\d+)-(\\\\d+)\";\"\\\\3/\\\\2/\\\\1\";0b]", "\"03/02/2001\""},
              {"replace[\"aaa\";\"a\";\"b\";1b]", "\"bbb\""},
              {"replace[\"a\";\"(a)\";\"\\\\2\";0b]", "'regex"},
              {"escape[\"a.b\"]", "\"a\\\\.b\""},
          });
}

} // namespace
