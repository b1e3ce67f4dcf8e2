// Every line of talric's transcripts while the standard containers get no memory: it may fail, but keeps no values.
#include <gtest/gtest.h>

#include <fstream>

#include "interpreter/engine.h"
#include "lang/evaluate.h"
#include "process.h" // some lines start programs
#include "refused_memory.h"
#include "temporary_folder.h"

namespace {

class talric_refused_containers : public testing::TestWithParam<std::string> {
protected:
    folder_to_work_in folder;
};

TEST_P(talric_refused_containers, keeps_no_values) {
    const int64_t alive = tal_heap_alive();
    ASSERT_EQ(tal_runtime_create(), TAL_OK);
    std::ifstream file(REPOSITORY "/tests/talric/" + GetParam() + ".txt");
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with("t)") || line.find("(exit") != std::string::npos) continue;
        const std::string form = line.substr(2);
        refuse_each_allocation([&] { const ref answer = tal_eval_str(form); }, containers_refuse);
    }
    tal_runtime_destroy();
    EXPECT_EQ(tal_heap_alive(), alive);
}

INSTANTIATE_TEST_SUITE_P(transcript, talric_refused_containers, testing::ValuesIn(transcripts_in("talric")),
                         [](const auto& transcript) { return transcript.param; });

} // namespace
