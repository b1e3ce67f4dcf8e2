// What the text of a cell means: for CSV, and for strings in the records of JSON. Columns get their type from the
// classes of their cells; then one reader for that type converts them, many at a time.
#pragma once

#include <string>
#include <string_view>

#include "qlang/io/files/column_builder.h"

// Formats for dates and timestamps in the manner of strptime; without one they are read as q writes them, or as in
// ISO 8601.
struct q_csv_formats {
    std::string date, timestamp;
};
bool q_csv_fmt_valid(std::string_view format, bool is_timestamp);

enum q_csv_class : uint8_t {
    Q_CSV_EMPTY,
    Q_CSV_BOOLEAN,
    Q_CSV_LONG,
    Q_CSV_FLOAT,
    Q_CSV_DATE,
    Q_CSV_MONTH,
    Q_CSV_TIMESTAMP,
    Q_CSV_MINUTE,
    Q_CSV_SECOND,
    Q_CSV_TIME,
    Q_CSV_TIMESPAN,
    Q_CSV_GUID,
    Q_CSV_BYTE,
    Q_CSV_TEXT
};
q_csv_class q_csv_detect(const q_csv_formats& formats, std::string_view cell);
q_csv_class q_csv_promote(q_csv_class a, q_csv_class b); // of a column with cells of both
char q_csv_resolve(q_csv_class of_column);               // the letter of its type; '*' for text

inline constexpr std::string_view q_csv_letters = "bgxhijefcspmdznuvt"; // besides '*' and ' ', a column left out

// How the cells of a column are read.
struct q_csv_type {
    explicit q_csv_type(char letter);

    char letter;
    uint32_t width = 0; // of an item
    // Reads n cells as items behind each other, and marks those that are none of the type. Symbols and texts have no
    // reader: they are the cell as it is.
    void (*read)(const q_csv_formats& formats, const std::string_view* cells, int64_t n, void* items,
                 uint8_t* failed) = nullptr;

    // The same for one cell at the end of a column; false, and nothing is added, when it is none of the type.
    bool add(column_piece& to, const q_csv_formats& formats, std::string_view cell) const {
        uint8_t failed = 0;
        read(formats, &cell, 1, to.room<uint8_t>(width), &failed);
        if (!failed) to.grew(1, width);
        return !failed;
    }
    // Takes the last item away again; texts stay.
    void drop_last(column_piece& from) const {
        if (letter == 's') from.drop_last_symbol();
        else if (read) from.drop_last(width);
    }
};
