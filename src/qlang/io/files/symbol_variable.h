// The lists of files in memory. A column that was read keeps its positions, and stands on the variable that has the name of
// its list. Where that holds another database's list, it stays: the columns come as plain symbols then.
#pragma once

#include "qlang/io/files/column_list.h"
#include "qlang/io/files/data_file.h"

// A column that was read from a file of the table in a directory, as it is to be shown. 'corrupt when none of the lists
// that it may mean has its names.
ref q_symbols_resolve(const std::string& directory, const q_data_file& file, ref column);
// The error of a column that has other names than its list. `list`: which one that is; empty where the header says it.
ref q_symbols_missing(const std::string& directory, const q_data_file& column, std::string list);
// Where a writer finds the list of a column that is there; empty for columns of others. 'corrupt when none has its names.
failure q_symbols_place(const std::string& directory, const q_data_file& column, std::string* path);
// Whether the variable keeps its list beside that of a file, because columns that were read stand on it. `other`: the file
// has a different one, not just the beginning.
bool q_symbols_stay(int64_t name, const tal_t* list, bool* other);

void q_symbols_forget(); // before symbols and variables go

ref q_dotq_en_fn(tal_t* x, tal_t* y); // `.Q.en`
