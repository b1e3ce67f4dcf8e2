// What is still to come. A function declared here is a weak symbol: while nobody defines it, it is null and its
// word answers 'nyi. To write one, take its line away here, and declare it in the header beside its source.
#pragma once

#include "mem/ref.h"

#define Q_LATER __attribute__((weak))

Q_LATER ref q_io_resource_table(tal_t* source); // text, documents and the like as a table, by the name's ending
