// Text for those who read it from front to back.
#pragma once

#include <string>
#include <string_view>

#include "qlang/io/files/text_buffer.h"
#include "runtime/file.h"

int64_t q_count_char(std::string_view text, char c); // how often it stands there

// The text that a reader works on, a stretch at a time: of a file no more than that lies in memory.
class q_text_source {
public:
    failure open(tal_t* source); // a file, an address, a text, or a list of texts as its lines
    failure open_path(const std::string& path);
    // Gives up the first `used` bytes of the stretch and adds n behind it; fewer when the source ends.
    failure more(size_t n, size_t used);
    std::string_view text() const { return now; }
    bool ended() const { return at_end; }
    size_t size() const { return whole_size; }
    void rewind();

private:
    failure read_file(size_t n, size_t used);

    std::string_view now;
    bool at_end = false;
    size_t whole_size = 0;
    tal_file file;
    text_buffer window; // of the file
    int64_t offset = 0;
    std::string_view whole; // what is in memory anyway
    size_t start = 0, end = 0;
    ref held;
    std::string joined;
};
