// What the ending of a file's name says about a table in it.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "mem/error.h"

struct q_file_format {
    std::string_view ending;
    std::string_view content_type; // how the web calls it
    const char* writer;            // the function that `.h.tx` has for it at first
    ref (*read)(tal_t* file);      // null: such files are only written
    // What `writer` makes, right into a file; null: its lines are written.
    failure (*write)(const std::string& path, tal_t* table);
    // Rows behind those of a file, in which nothing else changes; null: it is written anew.
    failure (*append)(const std::string& path, tal_t* rows);
};

inline std::span<const q_file_format> q_file_formats; // installed by the room of the formats

inline const q_file_format* q_file_format_of(std::string_view ending) {
    for (const q_file_format& format : q_file_formats) {
        if (format.ending == ending) return &format;
    }
    return nullptr;
}
