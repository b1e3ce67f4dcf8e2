// Views: globals whose value is an expression, computed when they are read and only after something that
// they read has changed. `.z.vs`, which is told of every assignment, hangs on the same hook.
#pragma once

#include <optional>

#include "qlang/values/globals.h"

void q_view_start(); // from now on the environment tells of changes
void q_view_reset();

ref q_view(tal_t* x); // `view`
std::optional<ref> q_view_names(int64_t ns, bool stale);
ref q_view_dependencies();
