// What somebody has to do now and then while no thread of the pool works.
#pragma once

#include <atomic>

struct pool_break {
    std::atomic<bool> wanted = false; // else nobody stops for it
    // After each dispatch, and within those of many items: these are not the `last` of theirs. Is to take next to no time
    // mostly.
    void (*take)(bool last) = nullptr;
};
inline pool_break tal_pool_break;
