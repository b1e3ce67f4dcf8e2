// What a thread has to write or to send and keeps for a moment, so that more of it goes at once. It must not be seen to: who
// looks at files, sends something, writes to the console or starts a command calls `tal_let_go` first.
#pragma once

#include <utility>

using tal_letting_go = void (*)();
inline constinit thread_local tal_letting_go tal_held_back = nullptr;

inline void tal_let_go() {
    if (tal_held_back) std::exchange(tal_held_back, nullptr)();
}
