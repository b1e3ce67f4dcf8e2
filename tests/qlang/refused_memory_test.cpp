// Every statement of the transcripts again and again, each time with another of its allocations refused: it may fail,
// but neither end the process, nor touch what is not its own, nor keep values. Only the build with the address
// sanitizer can refuse one allocation of many.
#include <gtest/gtest.h>

#include "mem/blocks.h"

#ifdef TAL_BLOCKS_FROM_MALLOC

#include <filesystem>
#include <fstream>
#include <iostream>

#include "process.h" // some statements start programs
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "refused_memory.h"
#include "temporary_folder.h"

namespace fs = std::filesystem;

namespace {

std::vector<std::string> transcripts() {
    std::vector<std::string> names = transcripts_in("q");
    std::erase(names, "native"); // the C functions in it do not look whether they got memory
    return names;
}

std::vector<std::string> statements(const std::string& name) {
    std::vector<std::string> all;
    std::ifstream file(REPOSITORY "/tests/q/" + name + ".txt");
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with("q)")) all.push_back(line.substr(2));
        else if (line.starts_with(".)")) all.back() += " " + line.substr(2);
    }
    return all;
}

class refused_memory : public testing::TestWithParam<std::string> {
protected:
    folder_to_work_in folder;
    void SetUp() override {
        fs::create_directory_symlink(REPOSITORY "/tests/data", "data");
        ASSERT_TRUE(q_runtime_create(0, nullptr));
    }
    void TearDown() override { q_runtime_destroy(); }
};

} // namespace

TEST_P(refused_memory, ends_no_statement_badly) {
    // A library that ran out of memory while it was read would stay as it is.
    const ref loaded = q_eval_statement(".vl.load`" + GetParam());
    for (const std::string& statement : statements(GetParam())) {
        // These would take our own output, or wait for somebody at the other end.
        if (statement.starts_with("\\1 ") || statement.starts_with("\\2 ") ||
            statement.find("fifo://") != statement.npos)
            continue;
        std::cout << statement << std::endl; // the last one is to blame when the process ends
        const auto run = [&] {
            const ref answer = q_eval_statement(statement);
            EXPECT_STRNE(tal_err_code(answer), "internal");
        };
        refuse_each_allocation(run);
        // DuckDB's library ends the process when its own containers get nothing.
        if (GetParam() != "duckdb" && GetParam() != "duckdb_store") refuse_each_allocation(run, containers_refuse);
    }
}

// A number in a register has an atom only when a list takes it: without memory for that there is no list.
TEST(refused_memory, leaves_nothing_out_of_lists) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    for (const char* statement : {"{i:3;(x;i)?i}1 2 3", "{i:3;r:enlist(i;x);r[0;1;0]:9;r}1 2 3",
                                  "{i:3;r:enlist(i;x);r,:enlist(i+1;x);r[1;1;0]:9;r}1 2 3"}) {
        const ref right = q_eval_statement(statement);
        ASSERT_FALSE(right.failed()) << statement;
        refuse_each_allocation([&] {
            const ref answer = q_eval_statement(statement);
            EXPECT_TRUE(answer.failed() || tal_equal(answer, right)) << statement;
        });
    }
    ASSERT_FALSE(q_eval_statement("f:{i:5;G::i}; g:{i:5;G::i;x}").failed());
    for (int nth = 1; nth < 40; ++nth) { // a variable has the new value, or the old one after an error
        const char* call = nth % 2 ? "f 0" : "g 0";
        ASSERT_FALSE(q_eval_statement("G:`a").failed());
        blocks_refuse(1 + nth / 2);
        const bool done = !q_eval_statement(call).failed();
        blocks_refuse(0);
        const ref now = q_eval_statement("G");
        ASSERT_FALSE(now.failed()) << call << nth;
        EXPECT_TRUE(!done || now->type == -TAL_I64) << call << nth;
    }
    q_runtime_destroy();
}

INSTANTIATE_TEST_SUITE_P(transcript, refused_memory, testing::ValuesIn(transcripts()),
                         [](const auto& transcript) { return transcript.param; });

#endif
