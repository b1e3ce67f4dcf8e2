// Products of floats for each of a few large groups, whose rows are multiplied as they come.
#pragma once

#include <optional>

#include "ops/groups/moments_by_group.h"

// With the bits that the word finds for each group alone. Nothing where groups are many or small, or for other types. The
// chunks are found when they are not known yet.
std::optional<ref> products_by_group(const tal_t* column, const row_groups& numbers, moment_chunks* chunks);
