// The lists of symbols that the columns of a database stand on: the file `sym`, or one of another name, beside the tables.
// New symbols go behind the old ones, so that positions in older columns stay right. A text without its zero at the end
// is what a dead writer left, and does not count.
//
// In memory the list is the variable of the same name. Where that holds another database's list, it stays: the columns
// come as plain symbols then.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "qlang/io/files/named_files.h"

// The place of each symbol in the list that a file held when it was looked at.
struct q_symbol_places {
    struct stamp {
        int64_t device = 0, inode = 0, size = 0, changed_ns = 0;
        bool operator==(const stamp&) const = default;
    } file;
    int64_t count = 0;
    std::vector<uint32_t> places; // by symbol, one more than its place; 0 for none

    static stamp stamp_of(const tal_file& file);
    void learn(const stamp& of, tal_t* list); // the stamp is taken before the file is read
    bool begins(const tal_t* list) const;     // whether a list begins with just these
};

// The file is locked from `open` on.
class q_symbol_file {
public:
    q_symbol_file() = default;
    q_symbol_file(const q_symbol_file&) = delete;
    ~q_symbol_file();

    failure open(const std::string& path);
    // Positions, as an enumeration; new symbols get a place. An enumeration over the same name keeps its positions
    // where the variable's list and the file's agree.
    ref enumerate(tal_t* column);
    failure commit(); // writes what is new
    failure bind();   // the list becomes the variable of its name. False in `bound`: that holds another one, and stays
    bool bound = false;

private:
    ref positions_of(tal_t* symbols);
    std::string path;
    tal_file file;
    int64_t name = 0;
    q_symbol_places known;
    std::vector<int64_t> added;
    ref committed; // what the variable lacks, if it held the whole list before
};
using q_symbol_files = std::map<std::string, q_symbol_file>; // by path, which is the order to lock them in

std::string q_symbol_path(std::string_view directory);                 // of `sym` for a new table
std::string q_symbol_path(const std::string& directory, int64_t name); // of the list that a table's columns name

// A column of the table in a directory, as it is to be shown.
ref q_symbols_resolve(const std::string& directory, ref column);
// Whether the variable keeps its list beside that of a file, because columns that were read stand on it. `other`: the file
// has a different one, not just the beginning.
bool q_symbols_stay(int64_t name, const tal_t* list, bool* other);

void q_symbols_forget(); // before symbols and variables go

ref q_dotq_en_fn(tal_t* x, tal_t* y); // `.Q.en`
