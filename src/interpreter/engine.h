// Brings the engine up and down: heap, symbols, builtins, pool.
#pragma once

#include "mem/error.h"

tal_err_t tal_runtime_create();
void tal_runtime_destroy();
