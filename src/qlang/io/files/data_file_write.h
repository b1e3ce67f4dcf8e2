// Writing data files, whose formats stand in data_file.h: an image first, a head and the items as they lie in memory, then
// the file, which takes the place of an older one when it is whole.
#pragma once

#include <string>
#include <vector>

#include "qlang/io/files/compressed.h"
#include "qlang/io/files/named_files.h"

failure q_wirefile_write(const std::string& path, tal_t* value, const q_io_zip_how& how);
void q_wirefile_start();               // .z.zd refuses what is no way to compress
q_io_zip_how q_wirefile_default_zip(); // how new files are compressed where nothing else is said

// A value as a file. The items are those of the value itself, so it must live as long.
struct q_file_image {
    std::string head;
    ref body;
    byte_span items;
    size_t count_at = 0; // where `head` has the count; compressed files leave it to the length of the data
};
failure q_wirefile_image(tal_t* value, q_file_image* out);
std::string q_vector_head(uint8_t type, bool sorted, int64_t count);
failure q_wirefile_zip(q_file_image* image, const q_io_zip_how& how); // makes it that of a compressed file

// `files` writes pieces under a name.
template <class Files>
failure q_wirefile_put(Files& files, const std::string& name, q_file_image& image, const q_io_zip_how& how) {
    if (how.algorithm) {
        if (failure problem = q_wirefile_zip(&image, how)) return problem;
    }
    return files.write(name, {q_bytes(image.head), image.items});
}

// A value under its name, with the note of its attribute if it is a column.
failure q_wirefile_put_value(q_io_batch& batch, const std::string& path, tal_t* value, const q_io_zip_how& how);

// Lists within a column: where each ends, and the items of all.
struct q_nested_items {
    int8_t type = 0; // of the items; 0 where there are none but `()`, which is an empty list of any type
    std::vector<int64_t> ends;
    std::string data;
    failure gather(tal_t* list, int64_t start = 0); // behind so many bytes. 'type for items that cannot lie so
    static int8_t type_of(const tal_t* list);
};
failure q_lists_refused(std::string_view column); // 'type for such items

bool q_put_symbol(std::string_view text, std::string* out); // with its zero; false when there is one within
