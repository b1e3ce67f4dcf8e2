// Rows added to text files, which others may have written: in the file's own columns, order and delimiter. No byte that
// is there changes, and only the beginning and the end of the file are looked at.
//
// The first records tell the columns, as they tell whoever reads the file. The new rows are written like them, and then
// read with them once more: where that would change the type of a column, the file would no longer be what it was to its
// readers, and nothing is added.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "mem/error.h"
#include "qlang/io/formats/notation.h"
#include "runtime/file.h"

failure q_csv_append(const std::string& path, tal_t* rows);
failure q_json_append(const std::string& path, tal_t* rows); // lines, or one array

// A file that none of us changes meanwhile. What was begun when a process was killed or the power went does not count.
class text_file {
public:
    failure open(const std::string& path);
    failure read(int64_t from, int64_t n, std::string* out) const;        // fewer at the end
    failure add_lines(std::string text, std::string_view line_end) const; // behind the last one, which may lack its end
    // A new file takes its place, with the text in place of what stands from `at` on. Who may write the file but make none
    // beside it, or not for its owner, writes where it is.
    failure replace_end(int64_t at, std::string_view text) const;

    std::string path;
    int64_t size = 0;

private:
    failure add(std::string_view text) const;
    failure write_over(int64_t at, std::string_view text) const;
    tal_file file;
};

struct file_columns {
    std::vector<int64_t> names; // none in an empty file
    std::string letters;        // '*' for texts
    bool is_decided = false;    // more rows would not change the types
};
struct row_format {
    // What the beginning of a file says of its columns; none, where more is to come, without a whole record.
    std::function<failure(std::string_view head, bool is_all, file_columns* columns)> look;
    std::function<cell_texts(int64_t column)> cells; // what was looked at, as far as it is text
    std::function<failure(tal_t* table, std::string* text)> put;
    // The types of the columns with these rows behind what was looked at.
    std::function<failure(std::string_view text, std::string* letters)> letters_with;
    bool even_fractions = false; // readers expect decimals of seconds in all cells of a column, or in none
};
// The rows as text for the file; empty when there are none.
failure text_of_rows(const text_file& file, tal_t* rows, const row_format& format, std::string* text);
