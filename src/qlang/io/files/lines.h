// Lines of text, and typed columns made from their fields. Both work on all threads of the pool.
#pragma once

#include <deque>
#include <span>
#include <string>
#include <vector>

#include "qlang/values/error_kinds.h"

struct q_lines {
    std::vector<std::string_view> lines;
    std::deque<std::string> joined; // records that were put together from several lines
    ref held;                       // what the lines lie in

    failure split(std::string_view text); // at line feeds; a carriage return before one is dropped
    void join_quoted();                   // a record goes on while a quote is open
};

ref q_strings_of_lines(std::span<const std::string_view> lines);

// One field of a line: the letter of a type, ' ' to leave it out, '*' to keep its text.
struct q_field {
    int8_t type; // 0 for text, -1 left out
    int64_t offset = 0, width = 0;
};
bool q_fields_of(std::string_view letters, std::vector<q_field>* out); // false for a letter that means nothing

// A list of the columns. Without a delimiter the fields lie at their offsets.
ref q_columns_of_lines(const std::vector<q_field>& fields, std::span<const std::string_view> lines,
                       const char* delimiter);
// The same of a file, of which only what is being read lies in memory. Its first line goes to `header` where there is one.
ref q_columns_of_file(const std::vector<q_field>& fields, const std::string& path, const char* delimiter,
                      std::string* header = nullptr);

// The fields of one line, quotes taken off; those that the line lacks are empty. `unquoted` holds texts that
// had to be changed.
void q_split_fields(std::string_view line, char delimiter, std::span<std::string_view> out, size_t stride,
                    std::deque<std::string>& unquoted);
