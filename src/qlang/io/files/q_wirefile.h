// Data files: one value each. What a file holds follows from its first bytes:
//
//   FE 20  vector         | FE 20 type sorted 0 0 0 0 | count, 8 bytes | items |
//   FD 20  enumeration    | FD 20 .. name of the domain .. | the 16 bytes above, at 4080 | positions, 8 bytes each |
//   FF 01  anything else  | FF 01 | the value as messages have it |
//
// A vector's type above 77 is that of texts or lists within a column: the items are where each of them ends in a
// second file, `name#`. The items of plain files are mapped, not read.
#pragma once

#include <string>
#include <vector>

#include "qlang/io/files/q_io.h"
#include "qlang/io/files/q_io_zip.h"
#include "runtime/file.h"

ref q_wirefile_read_column(const std::string& path);  // also of a directory that ends with a slash: its table
ref q_wirefile_empty_column(const std::string& path); // without items, but of the file's type
failure q_wirefile_write(const std::string& path, tal_t* value, const q_io_zip_how& how);
failure q_wirefile_append_path(const std::string& path, tal_t* value);

// How new files are compressed where nothing else is said.
q_io_zip_how q_wirefile_default_zip();

// A value as a file. The items are those of the value itself, so it must live as long.
struct q_file_image {
    std::string head;
    ref body;
    byte_span items;
    size_t count_at = 0; // where `head` has the count; compressed files leave it to the length of the data
};
failure q_wirefile_image(tal_t* value, q_file_image* out);
std::string q_vector_head(uint8_t type, bool sorted, int64_t count);
std::string q_enum_head(std::string_view domain, int64_t count); // empty for a name that cannot be one
failure q_wirefile_put(q_io_batch& batch, const std::string& path, const q_file_image& image, const q_io_zip_how& how);
// The attribute of a vector in a file of its own, `name.vlattr`.
failure q_wirefile_put_attr(q_io_batch& batch, const std::string& path, tal_t* value, const q_file_image& image);

// Lists within a column: where each ends, and the items of all.
struct q_nested_items {
    int8_t type = 0; // of the items
    std::vector<int64_t> ends;
    std::string data;
    failure gather(tal_t* list, int64_t start = 0); // behind so many bytes. 'type for items that cannot lie so
};

bool q_put_symbol(std::string_view text, std::string* out); // with its zero; false when there is one within

// Values added behind those in files. Unless they are kept, all the files become again what they were.
class q_file_growth {
public:
    failure add(const std::string& path, tal_t* value,
                bool* added); // `added` stays false where the file must be written anew
    void keep() { files.clear(); }
    ~q_file_growth();

private:
    struct grown {
        tal_file file;
        int64_t size, head_at;
        std::string head;
    };
    failure write(const std::string& path, int64_t size, byte_span bytes, int64_t head_at, std::string_view head);
    std::vector<grown> files;
};

// Tables as directories: a file for each column, their names in `.d`. Symbols are positions in the list that the
// file `domain` holds, by default `sym` beside the directory.
ref q_splay_read(const std::string& directory);
// Some columns of the table in a directory, which need not be there yet: `flip `a`b!`:db/t/`.
ref q_splay_flip(tal_t* names, tal_t* directory);
failure q_splay_write(const std::string& directory, std::string domain, tal_t* table, const q_io_zip_how& how);
failure q_splay_append(const std::string& directory, tal_t* rows);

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

// The list of symbols that the columns of a database share. The file is locked from `open` on.
class q_domain_file {
public:
    q_domain_file() = default;
    q_domain_file(const q_domain_file&) = delete;
    ~q_domain_file();

    failure open(const std::string& path);
    ref enumerate(tal_t* symbols); // their positions, as an enumeration; new ones get a place
    failure commit();              // writes what is new
    failure bind();                // the list becomes the variable of its name

private:
    std::string path;
    tal_file file;
    int64_t name = 0;
    q_symbol_places known;
    std::vector<int64_t> added;
};
std::string q_splay_domain_path(std::string_view directory);

ref q_dotq_en_fn(tal_t* x, tal_t* y);               // `.Q.en`
ref q_wirefile_append(tal_t* target, tal_t* value); // `upsert` and `,` of a file
