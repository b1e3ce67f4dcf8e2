// Nodes whose operands have been computed already, as steps do it (steps.h).
#pragma once

#include "qlang/run/nodes.h"
#include "qlang/values/bare_arguments.h"

// Runs in the place of a node, which is the one that traces name.
class q_stand_in : public q_node {
public:
    explicit q_stand_in(const q_node& original) : q_node(original), original(original), before(innermost) {
        innermost = this;
    }
    ~q_stand_in() { innermost = before; }
    q_stand_in(const q_stand_in&) = delete;

    // Any other node is only known by its place: its statement may be gone.
    static const q_node* original_of(const q_node* node) {
        for (const q_stand_in* one = innermost; one; one = one->before)
            if (one == node) return &one->original;
        return node;
    }

private:
    const q_node& original;
    const q_stand_in* before; // that runs
    static thread_local const q_stand_in* innermost;
};

namespace run {
// The call with these arguments, which are consumed; a local at its head comes along.
q_out call_given(const q_node& call, q_out local, q_bare_arguments& given);
// The same for a function that the call gives an item, as `@[x;i;f]` does.
q_out call_for_item(const q_node& call, const q_node* f, int n, q_out local, q_bare_arguments& given);
// An assignment with its kids' values; it has at most three.
val with_operands(const q_node& assignment, tal_t** locals, val* operands);
} // namespace run
