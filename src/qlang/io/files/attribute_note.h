// What is known of a column besides its items, in a file of its own: `name.vlattr` says which of the attributes u, p and
// g it has, and of which data that is true.
#pragma once

#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"

// The note for a column that is about to be written; nothing when there is nothing to say.
failure q_attr_note_for(char letter, int64_t count, const q_file_image& image, std::string* out);
// `name.vlruns` lies beside a parted column: where each run begins. Who looks for a value reads this in place of the column.
// It counts as long as size, ends and time of change of the column are those that it names. Empty when it would be long.
std::string q_attr_runs_for(const tal_t* column, const tal_file& written);
// The column with the attribute that stands beside it, unless the data has changed since.
ref q_attr_believed(ref column, char letter); // of a new column that is known to be so
ref q_attr_from_note(ref column, const std::string& path, const tal_file& file, int64_t size);

// The attribute of a column to which items are added: it stays where it holds for them, too.
class q_attr_growth {
public:
    q_attr_growth(const q_data_file& column, tal_t* more); // before they are there
    void done() const;                                     // once they are

private:
    std::string path;
    int64_t count = 0;
    bool is_noted = false;
    char letter = 0;
};
