// The `.z` namespace: facts about the process that are computed when they are read, and the
// callbacks that users bind.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "mem/ref.h"

// The options of the command line, and how many parameters each takes.
struct q_option {
    const char* name;
    int parameters;
    char replay;         // the letter of the command that the option stands for, 0 for none
    const char* allowed; // single characters that its parameter may be; null for any text
    bool idle = false;   // taken, so that a command line may have it, but without effect
};
const q_option* q_dotz_opt(std::string_view name); // null for an unknown one
bool q_dotz_has_flag(int argc, char** argv, std::string_view flag);
const char* q_dotz_file_arg(int argc, char** argv); // the script, null without one

void q_dotz_init(int argc, char** argv);
std::string q_dotz_release(); // the program's version and its date

ref q_dotz_timer_thunk(); // the function that calls `.z.ts`
bool q_dotz_exit_fire(int status);
std::span<const std::string_view> q_dotz_callbacks(); // their names; \x removes them
