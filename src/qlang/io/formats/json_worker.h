// Records of JSON on their way into a table: what is asked of them, the columns that they have, and what puts them there.
#pragma once

#include <algorithm>
#include <optional>

#include "qlang/io/formats/json.h"
#include "qlang/io/formats/json_columns.h"
#include "qlang/io/formats/json_flat.h"
#include "qlang/io/formats/loader.h"

struct json_step { // into a document
    bool by_key;
    int64_t at; // a symbol, or the place in an array
};

struct json_options {
    q_csv_formats formats;
    q_json_framing framing = q_json_framing::automatic;
    std::optional<bool> expand; // objects into columns; nothing: when all are objects
    int64_t sample_size = 20'480, rejects_table = -1;
    std::vector<json_step> path;
    bool ignore_errors = false, null_padding = false, store_rejects = false;
    bool may_be_empty = false; // as a table without rows is stored
    ref xcol;

    bool drops_bad_records() const { return ignore_errors || store_rejects; }
};

struct bad_record {
    const char* kind;
    q_err_kind error;
};
inline constexpr bad_record parse_fault = {"parse", Q_ERR_PARSE}, cast_fault = {"cast", Q_ERR_TYPE},
                            unknown_key = {"unknownkey", Q_ERR_TYPE}, repeated_key = {"dupkey", Q_ERR_DUP},
                            too_sparse = {"far more cells than characters", Q_ERR_LIMIT};

struct json_schema {
    std::vector<q_loader_column> columns;
    std::vector<int64_t> keys; // as they stand in the records
    std::vector<std::string_view> key_texts;
    std::vector<bool> is_raw; // columns without a type that hold more than texts
    bool expand = true;
};

// Reads records into a piece of the table.
class alignas(64) json_worker {
public:
    json_worker(const json_schema& schema, const json_options& o, table_piece& out)
        : raw(schema.columns.size()), schema(schema), o(o), out(out), cells(schema.columns.size()),
          flat(schema.key_texts, schema.columns, o.formats) {
        for (const q_loader_column& c : schema.columns) writers.emplace_back(c.letter, o.formats);
    }

    void add(yyjson_val* record, int64_t number) {
        std::fill(cells.begin(), cells.end(), nullptr);
        if (!schema.expand) {
            cells[0] = record;
        } else {
            if (!yyjson::unsafe_yyjson_is_obj(record)) return refuse(cast_fault, 0, record, number);
            size_t next = 0; // the keys of most records have one order
            yyjson_val* key = yyjson::unsafe_yyjson_get_first(record);
            for (size_t k = yyjson::unsafe_yyjson_get_len(record); k-- > 0;
                 key = yyjson::unsafe_yyjson_get_next(key + 1)) {
                const std::string_view name = json_text(key);
                const size_t n = schema.keys.size();
                size_t tried = 0;
                for (; tried < n && schema.key_texts[next] != name; ++tried) next = next + 1 < n ? next + 1 : 0;
                if (tried == n) return refuse(unknown_key, tal_sym_intern(name), record, number);
                if (cells[next]) return refuse(repeated_key, schema.columns[next].name, record, number);
                cells[next] = key + 1;
                next = next + 1 < n ? next + 1 : 0;
            }
        }
        size_t slot = 0;
        for (size_t k = 0; k < cells.size(); ++k) {
            const char letter = schema.columns[k].letter;
            if (letter == ' ') continue;
            if (letter != '*' && !writers[k].put(out.columns[slot], cells[k])) {
                take_back(k);
                return refuse(cast_fault, schema.columns[k].name, record, number);
            }
            ++slot;
        }
        slot = 0;
        for (size_t k = 0; k < cells.size(); ++k) {
            const char letter = schema.columns[k].letter;
            if (schema.is_raw[k]) raw[k].push_back(cells[k]);
            else if (letter == '*' && !writers[k].put(out.columns[slot], cells[k])) {
                if (cells[k] && !yyjson::unsafe_yyjson_is_null(cells[k])) needs_values = true;
                out.columns[slot].add_value(tal_typed_null(-TAL_F64));
            }
            slot += letter != ' ';
        }
        ++out.rows;
    }

    size_t add_flat(std::string_view text) { return flat.read(text, out); } // the record at the front

    void refuse(const bad_record& why, int64_t column, yyjson_val* record, int64_t number) {
        size_t n = 0;
        char* text = record ? yyjson::yyjson_val_write_opts(record, 0, nullptr, &n, nullptr) : nullptr;
        refuse_text(why, column, text ? std::string_view(text, n) : "", number);
        free(text);
    }
    void refuse_text(const bad_record& why, int64_t column, std::string_view text, int64_t number) {
        if (o.drops_bad_records()) rejects.push_back({number, column, why.kind, std::string(text)});
        else if (!fault) fault = {why, column, number};
    }

    std::vector<q_loader_reject> rejects;
    struct place {
        bad_record why;
        int64_t column, number;
    };
    std::optional<place> fault;
    bool needs_values = false;                 // a column of texts holds something else
    std::vector<std::vector<yyjson_val*>> raw; // of columns without a type; the documents must live as long
    std::vector<json_document> documents;
    int64_t count = 0; // of the lines, or items, in its part

private:
    void take_back(size_t end) {
        size_t slot = 0;
        for (size_t k = 0; k < end; ++k) {
            if (schema.columns[k].letter != ' ') writers[k].type.drop_last(out.columns[slot++]);
        }
    }

    const json_schema& schema;
    const json_options& o;
    table_piece& out;
    std::vector<json_cell_writer> writers;
    std::vector<yyjson_val*> cells;
    json_flat_reader flat;
};
