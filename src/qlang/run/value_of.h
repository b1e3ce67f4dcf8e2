// `value`: what a text, a name, a list or a function stands for.
#pragma once

#include "mem/ref.h"

ref q_eval_value(tal_t* x);
