// Data that was not what it should be. Columns of files are read when something touches them, and by then it is too late
// for an answer: the code goes on with zeros, and is interrupted. Whoever keeps, shows or sends a value asks here first.
#pragma once

#include "mem/error.h"
#include "runtime/interrupt.h"

// 'corrupt when a file was found damaged since the last time, which ends the interrupt.
extern failure (*q_damage_found)();
inline failure q_damage() {
    return __builtin_expect(tal_interrupted(), false) && q_damage_found ? q_damage_found() : failure();
}
