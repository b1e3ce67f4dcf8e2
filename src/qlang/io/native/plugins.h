// Functions of shared libraries that were written against vorlen_k.h, as q functions.
#pragma once

#include "mem/ref.h"

ref q_dl(tal_t* library, tal_t* function); // `` `lib 2:(`name;rank) ``

void q_dl_start();
void q_dl_reset();
