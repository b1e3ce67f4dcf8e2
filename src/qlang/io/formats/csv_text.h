// How delimited text is cut: into records at line ends outside quotes, and records into fields. These are the rules,
// byte by byte; csv_reader.cpp knows a quick way for what is written as it should be.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/ascii.h"

struct csv_dialect {
    char delimiter = ',', quote = '"', escape = '"', comment = 0;
    bool known = false; // the delimiter; before, any of , ; | and tab may end a quoted field
    bool quoting = true;
    bool single_column = false; // each record is one field
    bool lenient = false;       // a quote in the wrong place is text

    bool ends_field(char c) const {
        if (!known) return c == ',' || c == ';' || c == '\t' || c == '|';
        return c == delimiter && !single_column;
    }
};

inline bool is_line_end(char c) { return c == '\n' || c == '\r'; }
int64_t count_line_ends(std::string_view text); // a carriage return with a line feed is one

struct csv_record {
    size_t length = 0; // of its text
    size_t next = 0;   // where the next one begins; 0 when the text ends before the record does
};
// The record at the front. `final`: no more text will follow.
csv_record csv_next_record(const csv_dialect& dialect, std::string_view text, bool final);

struct csv_field {
    std::string_view text;
    bool quoted = false;
};
// What a field says to its column. By this alone a cell is null (when nothing is left), text or a number: in quotes it
// counts as it stands, else without the blanks around it. A column of characters keeps those.
inline std::string_view csv_cell(const csv_dialect& dialect, const csv_field& field, bool keeps_blanks = false) {
    const std::string_view s = field.text;
    const auto may_be_blank = [](char c) { return uint8_t(c) <= ' '; };
    if (field.quoted || s.empty() || !(may_be_blank(s.front()) || may_be_blank(s.back())) || keeps_blanks) return s;
    return dialect.delimiter != '\t' || dialect.single_column ? trim(s) : trim(s, " ");
}

// Why a record is no row, or what was wrong with one that is; null when nothing was.
using csv_fault = const char*;

// The fields of one record; `texts` keeps those that had to be changed. In lenient mode the first fault is told and the
// field is taken as plain text, else the splitting ends there and answers false.
bool csv_split(const csv_dialect& dialect, std::string_view record, std::vector<csv_field>& fields,
               std::deque<std::string>& texts, csv_fault* fault);
