// What is known of a column besides its items, in files of their own. `name.vlattr` says which of the attributes u, p and g
// it has, and of which data that is true. `name.vlruns` lies beside a parted column: where each value stands
// (ops/index/runs.h). Who looks for a value reads two pages of it in place of the column. It counts as long as size, ends
// and time of change of the column are those that it names; there is none where it would exceed a tenth of the column.
#pragma once

#include "ops/index/runs.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/table_folder.h"

// The note for a column that is about to be written; nothing when there is nothing to say.
failure q_attr_note_for(char letter, int64_t count, const q_file_image& image, std::string* out);
// Where the values of a parted column stand; nothing where that would take a tenth of its room.
std::optional<std::vector<value_run>> q_attr_runs(const tal_t* column);
// The files for a column of a new table, which is written. `runs`: where it is parted.
failure q_attr_put(q_table_writer& writer, const std::string& name, char letter, int64_t count,
                   const q_file_image& image, std::optional<std::vector<value_run>> runs);
// The column with the attribute that stands beside it, unless the data has changed since.
ref q_attr_from_note(ref column, const q_data_file& file);

// The attribute of a column to which items are added: it stays where it holds for them, too.
class q_attr_growth {
public:
    q_attr_growth(const q_data_file& column, tal_t* more); // before they are there
    void done() const;                                     // once they are
    char kept() const { return letter; }
    const std::optional<std::vector<value_run>>& all_runs() const { return runs; } // with the new ones, where known

private:
    void see_parted(const q_data_file& column, tal_t* more);
    std::string path;
    int64_t count = 0, size = 0; // as they will be
    bool is_noted = false;
    bool same_runs = false; // the last one has become longer, and that is all
    char letter = 0;
    std::optional<runs_head> was; // of the column before
    std::optional<std::vector<value_run>> runs;
};
