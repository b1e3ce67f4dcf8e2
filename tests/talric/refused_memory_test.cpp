// Every line of talric's transcripts again and again, each time with another of its allocations refused: it may fail, but
// neither end the process, nor touch what is not its own, nor keep values. Only the build with the address sanitizer can
// refuse one allocation of many.
#include <gtest/gtest.h>

#include "mem/blocks.h"

#ifdef TAL_BLOCKS_FROM_MALLOC

#include <fstream>
#include <iostream>

#include "interpreter/engine.h"
#include "lang/evaluate.h"
#include "lang/format.h"
#include "process.h" // some lines start programs
#include "refused_memory.h"
#include "temporary_folder.h"
#include "vec/vec.h"

namespace {

class talric_refused_memory : public testing::TestWithParam<std::string> {
protected:
    folder_to_work_in folder;
    void SetUp() override { ASSERT_EQ(tal_runtime_create(), TAL_OK); }
    void TearDown() override { tal_runtime_destroy(); }
};

} // namespace

TEST_P(talric_refused_memory, ends_no_line_badly) {
    std::ifstream file(REPOSITORY "/tests/talric/" + GetParam() + ".txt");
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with("t)") || line.find("(exit") != std::string::npos) continue;
        std::cout << line << std::endl; // the last one is to blame when the process ends
        const std::string form = line.substr(2);
        refuse_each_allocation([&] { const ref answer = tal_eval_str(form); });
    }
}

// A change that fails leaves its variable, and all who hold the old value, as they were.
TEST(talric_without_memory, changes_that_fail_change_nothing) {
    ASSERT_EQ(tal_runtime_create(), TAL_OK);
    const auto eval = [](const std::string& text) {
        const ref answer = tal_eval_str(text);
        return answer.failed() ? std::string(tal_err_code(answer)) : format_value(answer, fmt_mode::display);
    };
    const std::string made = "(do (set t (table [a b s x l] (list [1 2 3] [1.0 2.0 3.0] ['a 'b 'c] "
                             "[\"x\" \"a text of more than twelve\" \"z\"] (list [2 3] \"y\" 1)))) "
                             "(set v (at t 'x)) (set n [1 2 3]) (set l (list 1 \"a\" [2])) (set d {v: [1 2 3]}) ";
    const std::string state = "(list (value t) v n l d held)";
    for (const char* held :
         {"(set held 0))", "(set held (list t v n l d)))", "(do (set held t) (set v (concat v v))))"}) {
        for (const char* change : {
                 "(insert 't (list 4 5 'd \"another text of more than twelve\" 6))",
                 "(insert 't (list [4 5 6] [5 6 7] ['d 'e 'f] \"another text of more than twelve\" 6))",
                 "(upsert 't 'a (list [2 9] [7 8] 'z \"another text of more than twelve\" 6))",
                 "(upsert 't 2 (list [2 9] [2 8] 'z \"another text of more than twelve\" (list 5 6)))",
                 "(update {from: 't where: (> a 1) b: 9 x: \"another text of more than twelve\" s: 'q})",
                 "(update {from: 't a: (+ a 1) x: \"another text of more than twelve\" new: (* b 2)})",
                 "(update {from: 't by: s b: (sum b) m: (max a)})",
                 "(alter 'v set [0 2] \"another text of more than twelve\")",
                 "(alter 'v concat [\"another text of more than twelve\" \"b\"])",
                 "(alter 'n concat [1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16])",
                 "(alter 'n set 1 5.5)",
                 "(alter 'l set 1 [1 2])",
                 "(alter 'l remove 1)",
                 "(alter 'd.v concat 4)",
                 "(insert 'd.v 1 [4 5])",
                 "(insert 'n [0 2] [4 5])",
                 "(insert 'v \"another text of more than twelve\")",
                 "(insert 'l 0 5)",
             }) {
            ASSERT_EQ(tal_eval_str(made + held).failed(), false);
            const std::string before = eval(state);
            for (int64_t nth = 1;; ++nth) {
                blocks_refuse(nth);
                const ref answer = tal_eval_str(change);
                const bool enough = blocks_refuse(0) > 0;
                if (answer.failed()) ASSERT_EQ(eval(state), before) << change << " without allocation " << nth;
                if (enough) {
                    EXPECT_FALSE(answer.failed()) << change;
                    break;
                }
                if (!answer.failed()) eval(made + held); // it did without
            }
        }
    }
    tal_runtime_destroy();
}

INSTANTIATE_TEST_SUITE_P(transcript, talric_refused_memory, testing::ValuesIn(transcripts_in("talric")),
                         [](const auto& transcript) { return transcript.param; });

#endif
