// Adding to data files in place.
#pragma once

#include <string>
#include <vector>

#include "qlang/io/files/data_file.h"
#include "qlang/io/files/growing_files.h"

// `,` and `upsert` of a file or a stored table. Answers when everything is there for everybody.
failure q_wirefile_append_path(const std::string& path, tal_t* value);
ref q_wirefile_append(tal_t* target, tal_t* value);

// Whether a column belongs to a table with so many rows. `unfinished`: its first column says that rows are being added, or
// were when a writer died; then others may have more. `note`: that of the table.
failure q_column_fits(const q_data_file& column, int64_t rows, bool unfinished, const std::string& note);

// Whether a file that is sorted stays so when these items follow its first rows.
bool q_stays_sorted(const q_data_file& f, int64_t rows, tal_t* more);

// Values added behind those in files, in all of them or in none. Each header is marked first, then the items are
// written, then the headers again, the first file's at the very end: until then it says how many items count.
// Until `keep` nothing changes, and when that fails all the files become again what they were.
class q_file_growth {
public:
    // `note`: where that of a table stands.
    explicit q_file_growth(const std::string& note = "") : table_note(note), growing(note) {}

    // Behind the first `rows` items: what is there beyond them was never finished, and goes. Where no writer can have left
    // it so, the files are damaged. For a file that `grows`, and that was opened to be written; a value of another type is
    // 'type.
    failure add(q_data_file& file, tal_t* value, int64_t rows);
    failure add_symbols(q_data_file& file, tal_t* symbols); // to a list of them
    failure keep();
    ~q_file_growth();

private:
    struct grown {
        tal_file file;
        std::string path;
        int64_t size;    // without what is added
        int64_t length;  // with what was never finished
        int64_t head_at; // -1: without a header
        std::string before, after;
        ref value; // what is added: the items of this, or `own`
        std::string own;
        uint32_t sum = 0;      // of what is added
        bool has_ends = false; // of the texts in the file before it
        byte_span more() const;
        bool is_vector() const { return before.size() == size_t(q_vector_head_bytes); }
    };
    failure look_through() const;
    failure write();
    std::vector<grown> files;
    std::string table_note;
    q_growing growing;
    bool unfinished = false, written = false;
};

void q_growth_finish();  // everything is on the disk; before the process ends
void q_growth_restart(); // as if the machine had lost its power and started anew; for tests
