// Adding to data files in place.
#pragma once

#include <string>
#include <vector>

#include "qlang/io/files/data_file.h"

// `,` and `upsert` of a file or a stored table. Answers when everything is there for everybody.
failure q_wirefile_append_path(const std::string& path, tal_t* value);
ref q_wirefile_append(tal_t* target, tal_t* value);

// Values added behind those in files, in all of them or in none. Each header is marked first, then the items are
// written, then the headers again, the first file's at the very end: until then it says how many items count.
// Without `keep` all the files become again what they were.
class q_file_growth {
public:
    // Behind the first `rows` items: what is there beyond them was never finished, and goes. For a file that `grows`,
    // and that was opened to be written; a value of another type is 'type.
    failure add(q_data_file& file, tal_t* value, int64_t rows);
    failure keep();
    ~q_file_growth();

private:
    struct grown {
        tal_file file;
        int64_t size;    // without what was added
        int64_t head_at; // -1: without a header
        std::string before, after;
    };
    failure write(tal_file file, int64_t size, byte_span bytes, int64_t head_at = -1, std::string before = {},
                  std::string after = {});
    std::vector<grown> files;
};
