// Replay of journals.
#pragma once

#include "mem/ref.h"

ref q_log_replay(tal_t* x); // `-11!x`
