// `set` and `get` of files.
#pragma once

#include <functional>
#include <string_view>

#include "mem/ref.h"

ref q_io_set(tal_t* x, tal_t* y); // `set` of a file
ref q_setg(tal_t* x, tal_t* y);   // `set`, also of a variable
ref q_io_get(int64_t name);       // what a file symbol stands for
// What a statement makes of a stored table or a value in a file takes its place (stored_table.h). Answers the name.
ref q_io_change_by(tal_t* file, const std::function<ref(tal_t*)>& statement);
// What `f` makes of what a file, a stored table or a variable holds takes its place. Others add nothing to it meanwhile.
ref q_dotq_change_fn(tal_t* name, tal_t* f);
// Of files that are read as a table: csv, json, parquet ...; null for others.
const struct q_file_format* q_io_format(std::string_view path);
