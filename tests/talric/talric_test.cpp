// What of talric no transcript can show: restricted clients, interrupts, one program fed by another.
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "build_paths.h"
#include "lang/engine.h"
#include "lang/environment.h"
#include "lang/evaluate.h"
#include "lang/format.h"
#include "lang/function.h"
#include "lang/reader.h"
#include "ops/index/vector_index.h"
#include "process.h"
#include "runtime/interrupt.h"
#include "server.h"
#include "vec/sym.h"

namespace {

struct talric : testing::Test {
    void SetUp() override { ASSERT_EQ(tal_runtime_create(), TAL_OK); }
    void TearDown() override { tal_runtime_destroy(); }

    static std::string eval(const char* text) {
        const ref answer = tal_eval_str(text);
        if (!answer.failed()) return format_value(answer, fmt_mode::display);
        return std::string(tal_err_code(answer)) + ": " + tal_error_msg(answer);
    }
};

TEST_F(talric, restricted_clients_change_nothing_on_any_path) {
    ASSERT_EQ(eval("(do (set v [1 2]) (set f (fn [] (set v 3))) (set g (fn [w x] (w x))) 0)"), "0");
    tal_eval_set_restricted(true);
    for (const char* text : {"(set v 3)",
                             "(let v 3)",
                             "(f)",
                             "(map (fn [x] (f)) [1])",
                             "(pmap (fn [x] (f)) [1 2])",
                             "(read \"x\")",
                             "(map read [\"x\"])",
                             "(pmap read [\"x\" \"y\"])",
                             "(g read \"x\")",
                             "(apply write [\"x\" \"y\"])",
                             "(load \"x\")",
                             "(.sys.exec \"true\")",
                             "(alter 'v concat 1)",
                             "(del v)",
                             "(set v.w 1)",
                             "(.fs.list \".\")",
                             "(eval (parse \"(set v 3)\"))",
                             "(eval (list set 'v 3))",
                             "(do (let s set) (s v 3))",
                             "(try (f) (fn [e] (f)))",
                             "(fold write \"x\" [\"y\"])",
                             "(modify (table [a] (list [1])) 'a neg)"})
        EXPECT_EQ(eval(text), "access: restricted") << text;
    EXPECT_EQ(eval("(do (let w 3) (+ w (count v)))"), "5");
    tal_eval_set_restricted(false);
    EXPECT_EQ(eval("v"), "[1 2]");
}

TEST_F(talric, an_interrupt_ends_what_runs_and_can_be_caught) {
    tal_interrupt();
    EXPECT_EQ(eval("((fn [] 1))"), "limit: interrupted");
    tal_interrupt_clear();
    EXPECT_EQ(eval("((fn [] 1))"), "1");
}

TEST_F(talric, a_raised_value_dies_with_its_error) {
    EXPECT_EQ(eval("(raise 42)"), "domain: ");
    EXPECT_EQ(eval("(try (nothing) (fn [e] e))"), "0");
}

TEST_F(talric, nesting_has_a_limit_everywhere) {
    const std::string deep(100'000, '('), vectors(100'000, '['), texts(100'000, '\'');
    for (const std::string& text : {deep, vectors, texts}) EXPECT_TRUE(tal_parse(text).failed());
    std::string sum = "1";
    for (int i = 0; i < 400; ++i) sum = "(+ 1 " + sum + ")";
    EXPECT_EQ(eval(sum.c_str()), "401");
    for (int i = 0; i < 400; ++i) sum = "(+ 1 " + sum + ")";
    EXPECT_EQ(eval(sum.c_str()), "limit: eval depth exceeded");
}

TEST_F(talric, the_first_error_ends_the_program) {
    const std::string program = std::filesystem::path(VORLEN_PROGRAM).parent_path() / "talric";
    const process_outcome bad =
        run_process({program}, "(+ 1\n 2) null\n(raise 1) 5", {.environment = {"TAL_HEAP_CHECK=1"}});
    EXPECT_EQ(bad.output, "3\nerror: domain\n");
    EXPECT_EQ(bad.status, 1);
    const process_outcome timed = run_process({program}, "(.time.timer.set 1 2 (fn [t] (println \"tick\")))",
                                              {.environment = {"TAL_HEAP_CHECK=1"}});
    EXPECT_EQ(timed.output, "0\ntick\ntick\n");
    EXPECT_EQ(timed.status, 0);
}

TEST_F(talric, talks_to_a_q_server) {
    server s("f:{x+1}");
    const std::string open = "(set h (.ipc.open \"127.0.0.1:" + s.port + "\")) null ";
    const auto ask = [&](const std::string& text) {
        const std::string program = std::filesystem::path(VORLEN_PROGRAM).parent_path() / "talric";
        std::string output = run_process({program}, open + text, {.environment = {"TAL_HEAP_CHECK=1"}}).output;
        return output.substr(output.find('\n') + 1);
    };
    const std::string answers = ask("(.ipc.send h \"(`a;\\\"text\\\";2 3)\") (.ipc.send h (list 'f [1 2]))"
                                    "(.ipc.post h \"f:0\") (.ipc.send h \"f\") (.ipc.close h) (.ipc.send h \"f\")");
    EXPECT_TRUE(answers.starts_with("(a \"text\" [2 3])\n[2 3]\n0\nerror: io: no connection")) << answers;
    EXPECT_EQ(ask("(.ipc.send h \"1+`a\")"), "error: type\n");
}

TEST_F(talric, nearest_rows_through_an_index) {
    std::vector<float> vectors;
    for (int i = 0; i < 5000; ++i) vectors.insert(vectors.end(), {float(i), float(i % 7)});
    {
        const ref handle = vector_index_handle(vector_index::build(vectors.data(), 5000, 2, vector_metric::l2));
        ASSERT_FALSE(tal_env_set(tal_sym_intern("h"), handle));
    }
    ASSERT_EQ(eval("(do (set t (table [id] (list (til 5000)))) 0)"), "0");
    EXPECT_EQ(eval("(at (select {from: t nearest: (ann h [70 0]) take: 1}) '_dist)"), "[0.0]");
    EXPECT_EQ(eval("(at (select {from: t nearest: (ann h [70 0] 9) take: 2 where: (> id 4000) id: id}) 'id)"),
              "[4001 4002]");
    EXPECT_EQ(eval("(select {from: t nearest: (ann h [1 2 3])})"),
              "length: nearest (ann): query dim does not match index dim");
    EXPECT_EQ(eval("(do (del h) 0)"), "0");
}

} // namespace
