// Tables as delimited text, in the way that other programs read with the same values: numbers with all their digits, times
// as in SQL, and in quotes what would else be taken for something different. Nulls are empty fields.
#pragma once

#include <string>
#include <vector>

#include "ops/rows/texts.h"
#include "qlang/io/files/text_buffer.h"
#include "qlang/values/error_kinds.h"

class csv_rows {
public:
    explicit csv_rows(char delimiter, std::string_view line_end = "\n");
    failure open(tal_t* table); // whose columns it holds

    struct writer { // of one thread
        text_buffer out;
        q_err_kind problem = Q_ERR_TYPE;
    };
    bool put(writer& to, int64_t row) const; // with the end of its line
    std::string_view header() const { return names.view(); }
    int64_t count = 0;

private:
    struct column {
        ref items;
        texts text;                                                           // of a column that has them
        void (*put_number)(text_buffer& to, const tal_t* items, int64_t row); // of any other
    };
    void put_text(text_buffer& to, std::string_view text) const;

    const char delimiter;
    const std::string_view line_end;
    bool is_special[256] = {}; // what stands in quotes wherever it is
    text_buffer names;
    std::vector<column> columns;
};

failure q_csv_write(const std::string& path, tal_t* table, char delimiter);
ref q_csv_lines(tal_t* delimiter, tal_t* table); // `.Q.c.delimited`: the names, and a line for each row
ref q_csv_texts(tal_t* column);                  // `.Q.c.texts`: its items as text, without quotes
