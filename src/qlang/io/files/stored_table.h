// Tables as directories: a file for each column, their names in `.d`. Symbols are positions in the list that another
// file holds, by default `sym` beside the directory.
#pragma once

#include <functional>
#include <string>

#include "qlang/io/files/compressed.h"
#include "qlang/values/error_kinds.h"

ref q_splay_read(const std::string& directory);
// `symbols`: the file with the list for columns of symbols; empty for the default.
failure q_splay_write(const std::string& directory, const std::string& symbols, tal_t* table, const q_io_zip_how& how);
// What a statement makes of a value in a file, or of a table in a directory, takes its place. Other writers wait meanwhile,
// and what the statement runs may not write there.
failure q_stored_change(const std::string& path, const std::function<ref(tal_t*)>& statement);
failure q_splay_append(const std::string& directory, tal_t* rows);
