// The columns of a stored table as files, for those who read, replace and extend it.
#pragma once

#include <string>
#include <vector>

#include "qlang/io/files/compressed.h"
#include "qlang/io/files/table_folder.h"

ref q_column_names(const std::string& directory); // what `.d` says
std::string q_column_path(const std::string& directory, const tal_t* names, int64_t i);
failure q_column_refused(failure problem, int64_t name); // a 'type then says which column it was
// Whether the columns can all have their files, which may be three for each. Lists of symbols may lie there, too.
bool q_columns_name_files(tal_t* table, const std::string& directory, const std::vector<std::string>& lists = {});

// A column as it is stored: rows of a table that is a variable become the keys that they stand for.
ref q_column_unlinked(tal_t* column);

// Where the symbols of a table's columns go: to the list that the writer names, else to that of the table which stands in
// the directory, else to the one where readers look first.
class q_chosen_lists {
public:
    explicit q_chosen_lists(const std::string& directory, const std::string& named = "");
    // Empty for other columns. Those that are positions already stay with a list of the same name.
    std::string of(int64_t column_name, const tal_t* column) const;

private:
    std::string directory, named;
    std::vector<std::pair<int64_t, std::string>> old; // by column
};

struct q_column_plan {
    std::string list; // of a column of symbols: where its names go; empty for others
    q_io_zip_how how;
    bool stays = false;    // the file that is there holds it
    int8_t item_type = 10; // of lists within a column that has none
};
// Replaces the table: one plan for each column.
failure q_write_columns(q_table_writer& writer, const std::string& directory, const std::vector<q_column_plan>& plans,
                        tal_t* table);
// As a new table is written. `named`: the list for its symbols; empty where the writer names none.
failure q_write_table(q_table_writer& writer, const std::string& directory, const std::string& named, tal_t* table,
                      const q_io_zip_how& how);
