// Lines of JSON as programs write them, one like the other: the same keys in the same order, without blanks, and behind
// them numbers, booleans, null and strings without escapes. They become cells without a document being made.
#pragma once

#include "qlang/io/files/column_builder.h"
#include "qlang/io/formats/q_csv_cells.h"
#include "qlang/io/formats/q_loader.h"

class json_flat_reader {
public:
    json_flat_reader(const std::vector<std::string_view>& keys, const std::vector<q_loader_column>& columns,
                     const q_csv_formats& formats);
    // Adds the line as a row. False, and nothing is added, when it is another kind of line, or has a cell that is none of
    // its column's type.
    bool read(std::string_view line, table_piece& out);

private:
    struct column : q_csv_type {
        std::string before; // the key, and what stands around it
    };
    struct token {
        std::string_view text;
        bool is_string;
    };
    bool cut(std::string_view line);
    bool put(const column& c, const token& t, column_piece& to) const;

    std::vector<column> columns; // none when lines cannot be read so
    std::vector<token> tokens;
    const q_csv_formats& formats;
};
