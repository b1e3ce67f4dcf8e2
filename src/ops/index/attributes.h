#pragma once

#include "mem/ref.h"

ref without_attributes(tal_t* x); // the same value, with no index and nothing known of its order
