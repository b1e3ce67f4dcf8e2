// Reading data files: one value each. What a file holds follows from its first bytes:
//
//   FE 20  vector         | FE 20 type sorted adding 0 0 0 | count, 8 bytes | items |
//   FD 20  enumeration    | FD 20 .. name of the domain .. | the 16 bytes above, at 4080 | positions, 8 bytes each |
//   FF 01  anything else  | FF 01 | the value as messages have it |
//
// A vector's type above 77 is that of texts or lists within a column: the items are where each of them ends in a
// second file, `name#`. The items of plain files are mapped, not read.
//
// While items are added `adding` is 1, and only as many count as the header says. At other times the length of the file
// counts. Lists and lists of symbols need no mark: they end with the last item that is whole. After the machine has lost its
// power a note tells what counts (growth_note.h).
#pragma once

#include <string>

#include "qlang/io/files/column_list.h"
#include "qlang/io/files/growth_note.h"

struct q_data_file {
    enum kind_t : uint8_t { object, vector, nested_vector, enumeration, old_enumeration } kind = object;
    tal_file file;
    int64_t size = 0; // of the data
    bool zipped = false;
    int8_t type = 0; // of the items; of an object, its first byte
    uint8_t attribute = 0;
    bool adding = false;
    bool torn = false;         // set before a damaged file is opened: its whole items count
    int64_t at = 0, count = 0; // where the items begin, and how many there are
    int64_t head_at = -1;      // the 16 bytes that say so, where they may be written again
    std::string head;          // as they are now
    std::string domain;        // of an enumeration, with what is said of its list
    q_column_list list;
    std::optional<q_growing_file> proven; // what a note says, in place of header and length

    failure open(const std::string& path, int flags = TAL_FILE_READ);
    ref read(int64_t rows = -1) const;                                       // the first so many; else all
    ref item(int64_t row) const;                                             // a vector of one; positions as longs
    ref empty() const;                                                       // without items, but of the file's type
    bool grows() const { return !zipped && attribute <= 1 && head_at >= 0; } // whether items can be added in place
    // Of a list or a list of symbols: where its last whole item ends, looked for from `from` on. -1 for damage.
    int64_t whole_end(int64_t from, int64_t* items) const;

    std::string path;

private:
    failure open_zipped();
    failure read_head(byte_span head, bool expanded);
    failure vector_head(const uint8_t* head, int64_t at, bool expanded);
    failure old_enum_head(byte_span head);
    ref items(int8_t type, int64_t count) const;
    ref read_object() const;
    ref read_nested(int64_t rows) const;
    ref read_second(const tal_file& second, int64_t n) const;
    ref read_texts(ref ends, const tal_file& second) const;
    ref read_enumeration(int64_t rows) const;
};

// Texts behind such a list's header, up to the last that is whole: appending does not touch the count.
ref q_symbols_in(byte_span texts);
inline constexpr int64_t q_symbols_begin = 8;
inline constexpr int64_t q_vector_head_bytes = 16, q_enum_head_bytes = 4096;
inline constexpr uint8_t q_nested_type = 77; // + the type of the items
bool q_is_plain_type(int type);              // its items lie in files as they do in memory
bool q_is_domain_name(std::string_view name);
ref q_corrupt(const std::string& path, const std::string& why = ""); // 'corrupt, with the name of the damaged file
ref q_corrupt_in(const std::string& path, ref result);               // the name where an error does not say it

ref q_wirefile_read_column(const std::string& path); // also of a directory that ends with a slash: its table
