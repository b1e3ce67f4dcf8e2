// Nodes of queries, which are calls of `?` and `!` with four arguments or more.
#pragma once

#include "qlang/run/nodes.h"

namespace run {
q_out query(const q_node&, tal_t**); // most arguments are constants, which are given as they are
}
bool q_is_query(const q_node& call); // of so many arguments
