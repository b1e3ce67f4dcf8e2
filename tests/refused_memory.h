// For tests of what happens without memory, in a build that can refuse one allocation of many.
#pragma once

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include "build_paths.h"
#include "mem/blocks.h"

// Those of a folder of the tests, by name.
inline std::vector<std::string> transcripts_in(const char* folder) {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(std::string(REPOSITORY "/tests/") + folder)) {
        if (file.path().extension() == ".txt") names.push_back(file.path().stem());
    }
    std::sort(names.begin(), names.end());
    return names;
}

int64_t containers_refuse(int64_t nth); // as blocks_refuse, for `new`; in refused_containers_test.cpp

// Does the same again and again, each time with another of its allocations refused. What is slow is refused fewer.
template <class Run>
void refuse_each_allocation(Run&& run, int64_t (*refuse)(int64_t nth)) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (int64_t nth = 1; nth < 1000 && std::chrono::steady_clock::now() < end; nth += 1 + nth / 16) {
        refuse(nth);
        run();
        if (refuse(0) > 0) return; // it needed no more
    }
}
#ifdef TAL_BLOCKS_FROM_MALLOC
template <class Run>
void refuse_each_allocation(Run&& run) {
    refuse_each_allocation(run, blocks_refuse);
}
#endif
