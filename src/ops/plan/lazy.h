// Values that are worked out when somebody asks for them first, and are the same from then on for all who hold them.
#pragma once

#include <memory>

#include "ops/plan/plan.h"

// What a step of a plan answers.
ref make_lazy(std::shared_ptr<plan> steps, int root);
// The value of a lazy one; any other is its own.
ref force_lazy(tal_t* x);

// For those who want to add steps to a lazy value, not to look at it. It keeps its own.
struct lazy_steps {
    std::shared_ptr<plan> steps;
    int root;
};
lazy_steps steps_of_lazy(const tal_t* lazy);
