// The lists of symbols that the columns of a database stand on: the file `sym`, or one of another name, beside the tables.
// New symbols go behind the old ones, so that positions in older columns stay right. A text without its zero at the end
// is what a dead writer left, and does not count.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "qlang/io/files/column_list.h"
#include "qlang/io/files/named_files.h"

// The place of each symbol in the list that a file held when it was looked at.
struct q_symbol_places {
    tal_file_stamp file; // taken before the file was read
    int64_t count = 0;
    std::vector<uint32_t> places; // by symbol, one more than its place; 0 for none
    q_text_sum sum;               // of the texts, for those who write

    void learn(const tal_file_stamp& of, tal_t* list);
    bool begins(const tal_t* list) const; // whether a list begins with just these
};
// Of a file that was not changed since; null when nobody knows them.
q_symbol_places* q_symbols_known(const tal_file_stamp& now);
void q_symbols_keep(q_symbol_places places);

// A file that stays locked.
class q_symbol_file {
public:
    q_symbol_file(std::string path, tal_file file);
    q_symbol_file(const q_symbol_file&) = delete;
    ~q_symbol_file();

    // Positions, as an enumeration; new symbols get a place. An enumeration over the same name keeps its positions
    // where the variable's list and the file's agree.
    ref enumerate(tal_t* column);
    // For the header of a column of the table in a directory, whose header says `old` now.
    q_column_list facts(const std::string& directory, const q_column_list& old = {}) const;
    bool fits(const q_column_list& list) const { return list.fits(file, known.file); }
    int64_t count() const { return known.count; }
    const tal_file& opened() const { return file; }

private:
    friend class q_symbol_files;
    failure read();
    failure commit();
    ref positions_of(tal_t* symbols);
    std::string path;
    tal_file file;
    bool locked = false;
    int64_t end = 0;  // where the next text goes; 0: the file is empty
    int64_t name = 0; // of the list, as a symbol
    q_symbol_places known;
    std::vector<int64_t> added;
};

// Lists that are written together. Each is locked once, however its path is spelled, and all processes lock them in the
// same order. A missing one is made, and goes again when nothing comes into it.
class q_symbol_files {
public:
    failure open(const std::vector<std::string>& paths); // an empty one stands for no list
    q_symbol_file* operator[](size_t i) const { return by_path[i]; }
    failure commit(); // writes what is new

private:
    std::map<std::pair<int64_t, int64_t>, q_symbol_file> files; // by device and inode
    std::vector<q_symbol_file*> by_path;
};

// Where the symbols of new columns go that name this list: to the nearest one above that takes more, else beside the table.
std::string q_symbol_path(const std::string& directory, std::string_view name = "sym");

void q_symbol_places_forget(); // before symbols go
