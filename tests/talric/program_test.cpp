// The program `talric` as a whole: how it ends, and what it says to a q server.
#include <filesystem>

#include <gtest/gtest.h>

#include "server.h"

namespace {

process_outcome run(const std::string& text, const char* variable = "TAL_HEAP_CHECK=1") {
    const std::string program = std::filesystem::path(VORLEN_PROGRAM).parent_path() / "talric";
    return run_process({program}, text, {.environment = {variable}});
}

TEST(talric_program, the_first_error_ends_the_program) {
    const process_outcome bad = run("(+ 1\n 2) null\n(raise 1) 5");
    EXPECT_EQ(bad.output, "3\nerror: domain: 1\n  [0]  repl:3:1\n");
    EXPECT_EQ(bad.status, 1);
    EXPECT_EQ(run(")").output, "error: parse\n  [0]  repl:1:1\n");
    EXPECT_EQ(run("x").output, "error: name: 'x' undefined\n  [0]  repl:1:1\n");
    const process_outcome timed = run("(.time.timer.set 1 2 (fn [t] (println \"tick\")))");
    EXPECT_EQ(timed.output, "0\ntick\ntick\n");
    EXPECT_EQ(timed.status, 0);
}

TEST(talric_program, talks_to_a_q_server) {
    server s("f:{x+1};k:([s:(\"ab\";\"cd\";enlist\"e\")]v:1 2 3)");
    const std::string open = "(set h (.ipc.open \"127.0.0.1:" + s.port + "\")) null ";
    const auto ask = [&](const std::string& text) {
        const std::string output = run(open + text).output;
        return output.substr(output.find('\n') + 1);
    };
    const std::string answers = ask("(.ipc.send h \"(`a;\\\"text\\\";2 3)\") (.ipc.send h (list 'f [1 2]))"
                                    "(.ipc.post h \"f:0\") (.ipc.send h \"f\") (.ipc.close h) (.ipc.send h \"f\")");
    EXPECT_TRUE(answers.starts_with("(a \"text\" [2 3])\n[2 3]\n0\nerror: io: no connection")) << answers;
    EXPECT_EQ(ask("(value (select {from: (.ipc.send h \"k\") where: (!= s \"cd\") s: (upper s) v: v}))"),
              "([\"AB\" \"E\"] [1 3])\n");
    EXPECT_EQ(ask("(.ipc.send h \"`a`b!\\\"xy\\\"\") (value (select {from: (.ipc.send h \"([]c:\\\"aba\\\";v:1 2 3)\") "
                  "where: (== c \"a\")}))"),
              "{a:\"x\" b:\"y\"}\n([\"a\" \"a\"] [1 3])\n");
    EXPECT_TRUE(ask("(.ipc.send h \"1+`a\")").starts_with("error: type\n"));
    EXPECT_TRUE(ask("(.ipc.send h \"'`$\\\"own words\\\"\")").starts_with("error: name: own words\n"));
}

// One query that the engine has loops for, and one that it has not.
TEST(talric_program, counts_compiled_expressions) {
    const process_outcome counted = run("(set t (table [a w] (list [1 2] [\"x\" \"y\"]))) null"
                                        "(value (select {from: t r: (* 2 (+ a 1))})) (select {from: t r: (+ a w)})",
                                        "TAL_EXPR_STATS=1");
    EXPECT_NE(counted.output.find("expr_compile ok=1\nexpr_compile bail str        1\n"), std::string::npos)
        << counted.output;
}

} // namespace
