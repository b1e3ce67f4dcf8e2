// The natives behind `.hash`.
#pragma once

#include "mem/ref.h"

void q_hash_register();
