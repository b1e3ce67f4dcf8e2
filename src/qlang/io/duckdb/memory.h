// DuckDB takes its memory beside our heap, from the same machine or control group.
#pragma once

#include <cstdint>
#include <string_view>

#include "qlang/io/duckdb/api.h"

// Where a thread of DuckDB's gets no memory, the process ends or waits for ever.
failure qd_memory_can_start();
void qd_memory_open(duck settings);        // of a new instance; null when it goes
void qd_memory_heed(std::string_view sql); // a limit that the user sets or resets stays
// DuckDB's threads go on while we read, by a part of the result, which we keep whole anyway.
void qd_memory_work_ahead(duck connection);
// Lets DuckDB take a part of what is free now and will be when we have filled so much more. Also while a result is read.
void qd_memory_share(uint64_t soon);
