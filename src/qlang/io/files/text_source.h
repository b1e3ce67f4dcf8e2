// Text for those who read it from front to back, or all threads at once, each a part.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qlang/io/files/text_buffer.h"
#include "runtime/file.h"

// What a file is whose first bytes show that it is compressed, or text of two bytes each, and how to read it; else "".
inline constexpr size_t q_text_head = 16; // so many
std::string q_text_unread(const std::string& path, std::string_view head);
failure q_text_refused(const std::string& path, std::string_view head); // 'io, which says so
int64_t q_count_char(std::string_view text, char c);                    // how often it stands there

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
    void rewind(size_t to = 0); // what is read next begins there

    // n bytes from a place on, fewer at the end. What is not in memory anyway is put into `memory`, the thread's own, so
    // that it lies in its cache while the thread works on it.
    failure read(size_t from, size_t n, text_buffer& memory, std::string_view* out) const;
    // Where parts of about half a megabyte begin, from `first` on, each behind a byte that may end one; the end of the text
    // comes last.
    static constexpr size_t part = 1 << 19;
    failure cut(size_t first, bool (*may_end)(char), std::vector<size_t>* starts) const;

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
