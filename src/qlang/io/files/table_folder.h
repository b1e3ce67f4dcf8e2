// The directory of a stored table, which is replaced as a whole while others read it.
//
//   t/.writing/   new files, until all of them are on the disk. Nobody looks at them
//   t/.written/   the same directory a moment later: now the table is the new one, and readers look here first
//   t/            where the files go then, `.d` last
//
// Whoever writes next finishes what a dead writer had begun: throws `.writing` away, and moves what `.written` holds.
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "qlang/io/files/named_files.h"

// A file of the table as it is now, or any other file.
tal_file q_open_stored(const std::string& path, int flags);
inline bool q_is_stored(const std::string& path) { return bool(q_open_stored(path, TAL_FILE_READ | TAL_FILE_REGULAR)); }
// The names in a directory, without those that only writers of tables know.
tal_err_t q_list_stored(const std::string& directory, std::vector<std::string>& names);
// Before a file is written or deleted by itself that may belong to a table.
failure q_table_settle(const std::string& path);

// Beside the file of a column may lie the items of its lists, and what is known of it (attribute_note.h).
inline constexpr const char *q_attr_beside = ".vlattr", *q_runs_beside = ".vlruns";
inline constexpr const char* q_column_companions[] = {"#", q_attr_beside, q_runs_beside};

class q_table_writer {
public:
    ~q_table_writer();

    failure open(const std::string& directory); // waits for other writers; makes the directory
    failure write(const std::string& name, std::initializer_list<byte_span> pieces);
    struct whole_file {
        std::string name;
        std::vector<byte_span> pieces;
    };
    failure write(const std::vector<whole_file>& files);  // together, on all threads
    tal_file written_file(const std::string& name) const; // to be read
    failure commit();

private:
    failure begin(const std::string& name);
    failure sync();
    std::string directory;
    tal_file lock;
    std::vector<tal_file> written; // not on the disk yet
    bool made = false, staged = false;
};

// Which of the tables that stood in a directory one after the other a reader has in hands.
class q_table_version {
public:
    explicit q_table_version(const std::string& directory) : directory(directory), names(file_of_names()) {}
    bool is_current() const;
    explicit operator bool() const { return bool(names); } // whether there is a table

private:
    tal_file file_of_names() const { return q_open_stored(directory + ".d", TAL_FILE_READ | TAL_FILE_REGULAR); }
    std::string directory;
    tal_file names;
};
