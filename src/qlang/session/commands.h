// The commands that begin with a backslash, and the settings that they change.
#pragma once

#include <optional>
#include <string>

#include "qlang/values/error_kinds.h"

// Runs a command, its backslash included. Nothing when it has nothing to answer.
std::optional<ref> q_sys_run(std::string_view command);

void q_sys_cfg_init(); // every setting to its default

void q_sys_launching(bool launching); // the command line is being replayed: \s may make threads

// \t n
int64_t q_sys_timer_ms(); // 0 when it is off
failure q_sys_set_timer(int64_t ms);

ref q_system_fn(tal_t* x);        // `system`
ref q_getenv(tal_t* x);           // `getenv`
ref q_setenv(tal_t* x, tal_t* y); // `setenv`
