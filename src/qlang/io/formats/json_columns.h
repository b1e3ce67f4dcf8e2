// Values of JSON as columns: what type they have together, and the items or nested tables that they become.
#pragma once

#include "qlang/io/files/column_builder.h"
#include "qlang/io/formats/json_document.h"
#include "qlang/io/formats/json_flat.h"
#include "qlang/io/formats/text_cells.h"

// What the values of a column have in common.
class json_type {
public:
    void add(const q_csv_formats& formats, yyjson_val* value);                 // null for one that is missing
    bool add_flat(const q_csv_formats& formats, const json_flat_token& value); // false for one that is to be parsed
    // '*' for texts and for what has no type in common.
    char letter() const { return nested ? '*' : q_csv_resolve(cls); }
    bool is_text() const { return !nested && (cls == Q_CSV_TEXT || cls == Q_CSV_EMPTY); } // as far as was seen

private:
    void add_class(q_csv_class now);
    void add_text(const q_csv_formats& formats, std::string_view text);

    q_csv_class cls = Q_CSV_EMPTY;
    bool nested = false; // lists, objects, or values of different kinds
};

// How the values of a column are stored: chosen once.
class json_cell_writer {
public:
    json_cell_writer(char letter, const q_csv_formats& formats) : type(letter), formats(formats) {}
    // False when the value, null where it is missing, is none of the type.
    bool put(column_piece& to, yyjson_val* value) const;

    const q_csv_type type; // reads strings

private:
    const q_csv_formats& formats;
};

// Columns without a type: objects, lists, texts beside numbers. Objects become a table within the table.
ref json_nested(yyjson_val* const* values, int64_t n, const q_csv_formats& formats);
