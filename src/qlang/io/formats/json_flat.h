// Records of JSON as programs write them, one like the other: the same keys in the same order, without blanks, and behind
// them numbers, booleans, null and strings without escapes. They become cells without a document being made.
#pragma once

#include "qlang/io/files/column_builder.h"
#include "qlang/io/formats/loader.h"
#include "qlang/io/formats/text_cells.h"

struct json_flat_token {
    std::string_view text;
    bool is_string;
    bool is_null() const { return !is_string && text == "null"; }
    bool is_boolean() const { return !is_string && (text == "true" || text == "false"); }
    bool is_plain_number() const; // digits, maybe with a point between them; exponents are left to others
};

class json_flat_cutter {
public:
    explicit json_flat_cutter(const std::vector<std::string_view>& keys);
    // The values of the record at the front of the text. Answers its length, 0 for another kind of record.
    size_t cut(std::string_view text);
    std::vector<json_flat_token> tokens;

private:
    std::vector<std::string> before; // each key, and what stands around it; none when records cannot be read so
};

class json_flat_reader {
public:
    json_flat_reader(const std::vector<std::string_view>& keys, const std::vector<q_loader_column>& columns,
                     const q_csv_formats& formats);
    // Adds the record at the front of the text as a row, and answers its length. 0, and nothing is added, when it is another
    // kind of record, or has a cell that is none of its column's type.
    size_t read(std::string_view text, table_piece& out);

private:
    bool put(const q_csv_type& c, const json_flat_token& t, column_piece& to) const;

    json_flat_cutter cutter;
    std::vector<q_csv_type> columns; // none when records cannot be read so
    const q_csv_formats& formats;
};
