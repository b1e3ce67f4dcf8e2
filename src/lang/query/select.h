// A select as steps of a plan.
#pragma once

#include "lang/query/steps.h"

// From the table that `rows` stands on: conditions, groups or outputs, and their order.
failure describe_select(talric_query& query, query_steps& rows, int* step);
