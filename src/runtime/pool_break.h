// What somebody has to do now and then while no thread of the pool works.
#pragma once

#include <atomic>

struct pool_break {
    std::atomic<bool> wanted = false; // else nobody stops for it
    void (*take)() = nullptr; // after each dispatch, and within those of many items; is to take next to no time mostly
};
inline pool_break tal_pool_break;
