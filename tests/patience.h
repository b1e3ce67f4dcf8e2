// How long tests wait. On a busy machine everything may take long, so no test says that something is wrong because it
// took some seconds; and none waits for ever, so that what never comes has the name of a test.
#pragma once

#include <chrono>
#include <thread>

inline constexpr std::chrono::seconds patience{120};

// Whether it becomes true in time.
template <class Condition>
bool becomes(Condition&& condition, std::chrono::seconds limit = patience) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}
