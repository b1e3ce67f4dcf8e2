// The verbs `@`, `.` and `:`: apply, trap and amend.
#pragma once

#include "mem/ref.h"

ref q_eval_at(tal_t** args, int64_t n);
ref q_eval_dot(tal_t** args, int64_t n);
