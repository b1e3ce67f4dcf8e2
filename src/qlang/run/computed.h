// Nodes whose operands have been computed already, as steps do it (steps.h).
#pragma once

#include "qlang/run/nodes.h"
#include "qlang/values/bare_arguments.h"

// Runs in the place of a node, which is the one that traces name.
struct q_stand_in : q_node {
    const q_node* original;
};
inline constexpr uint8_t Q_NODE_STANDS_IN = 0x80;

namespace run {
// The call with these arguments, which are consumed; a local at its head comes along.
q_out call_given(const q_node& call, q_out local, q_bare_arguments& given);
// An assignment with its kids' values; it has at most three.
val with_operands(const q_node& assignment, tal_t** locals, val* operands);
} // namespace run
