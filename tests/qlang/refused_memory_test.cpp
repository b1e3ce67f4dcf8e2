// Every statement of the transcripts again and again, each time with another of its allocations refused: it may fail,
// but neither end the process, nor touch what is not its own, nor keep values. Only the build with the address
// sanitizer can refuse one allocation of many.
#include <gtest/gtest.h>

#include "mem/blocks.h"

#ifdef TAL_BLOCKS_FROM_MALLOC

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "build_paths.h"
#include "qlang/run/q_eval.h"
#include "qlang/session/q_runtime.h"

namespace fs = std::filesystem;

namespace {

std::vector<std::string> transcripts() {
    std::vector<std::string> names;
    for (const auto& file : fs::directory_iterator(REPOSITORY "/tests/q")) names.push_back(file.path().stem());
    std::erase(names, "native"); // the C functions in it do not look whether they got memory
    std::sort(names.begin(), names.end());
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
    fs::path before = fs::current_path(), folder;
    void SetUp() override {
        std::string name = fs::temp_directory_path() / "vorlen-refused-XXXXXX";
        folder = mkdtemp(name.data());
        fs::current_path(folder);
        fs::create_directory_symlink(REPOSITORY "/tests/data", "data");
        ASSERT_TRUE(q_runtime_create(0, nullptr));
    }
    void TearDown() override {
        blocks_refuse(0);
        q_runtime_destroy();
        fs::current_path(before);
        fs::remove_all(folder);
    }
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
        // A slow one is refused at fewer places.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
        for (int64_t nth = 1; nth < 1000 && std::chrono::steady_clock::now() < end; nth += 1 + nth / 16) {
            blocks_refuse(nth);
            const ref answer = q_eval_statement(statement);
            if (blocks_refuse(0) > 0) break; // it needed no more
            ASSERT_STRNE(tal_err_code(answer), "internal");
        }
    }
}

INSTANTIATE_TEST_SUITE_P(transcript, refused_memory, testing::ValuesIn(transcripts()),
                         [](const auto& transcript) { return transcript.param; });

#endif
