// Items of a file as a vector, without reading them: the file is mapped so that the value's header lies just in
// front of them, in a page of our own. What is written there, or to the items, never reaches the file.
#pragma once

#include "mem/error.h"

// `at`: where the items begin, 16 or 4096. Null when the file cannot be mapped.
ref q_column_map(int descriptor, int64_t at, int8_t type, int64_t count);
int64_t q_column_mapped_bytes();
