// Brings the engine up and down: heap, symbols, pool.
#pragma once

#include "mem/error.h"

// A language of the engine's own, where the program has one; installed by it.
struct tal_language {
    tal_err_t (*start)();
    void (*end)();
};
inline tal_language tal_own_language = {};

tal_err_t tal_runtime_create();
void tal_runtime_destroy();
