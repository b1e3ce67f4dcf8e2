// What the readers of CSV and JSON share: their options, rows that were refused, and where the good ones go: into one
// table, into a global table, or batch by batch to a function.
#pragma once

#include <string>
#include <vector>

#include "ops/rows/collect.h"
#include "qlang/io/files/text_source.h"
#include "qlang/values/items.h"
#include "qlang/values/type_letters.h"

struct q_loader_sink {
    enum { TABLE, GLOBAL, FUNCTION } kind = TABLE;
    tal_t* target = nullptr; // borrowed
    bool keyed = false, has_schema = false;
    // Of the global table as it was: key columns first.
    std::vector<int64_t> names;
    std::string letters;
};

// Those of a native that reads: source, target, types, options. `::` stands for one that is not given.
failure q_loader_arguments(tal_t** args, int64_t n, q_loader_sink* sink, tal_t** types);

// The columns that a read will make: the target's types before those found in the data, the caller's before both.
struct q_loader_column {
    int64_t name;
    char letter; // of its type; '*' texts or any values, ' ' left out
};
// `types`: a letter for each column, or a dictionary by the names in the file. `named`: the names are the file's own,
// so the target's columns are found by them, not by their place.
failure q_loader_settle(const q_loader_sink& sink, tal_t* types, const std::vector<int64_t>& file_names, bool named,
                        std::vector<q_loader_column>* columns, std::vector<int64_t>* ignored);

ref q_loader_types_dict(const std::vector<int64_t>& names, std::string_view letters);
failure q_loader_rename(tal_t* xcol, std::vector<int64_t>* names); // as .q.xcol does

// Rows that were left out, or kept though something was wrong with them.
struct q_loader_reject {
    int64_t line, column; // a symbol, 0 for none
    const char* error;
    std::string text;
};
ref q_loader_refusal(const q_loader_reject& row); // the error of a read that ends there

// Rows on their way to the target, batch by batch.
class q_loader_delivery {
public:
    // `text_column` names the one that holds the texts of rejects.
    q_loader_delivery(q_loader_sink sink, const char* text_column) : sink(std::move(sink)), text_column(text_column) {}
    bool is_table() const { return sink.kind == sink.TABLE; } // then there is one batch, the answer
    bool is_function() const { return sink.kind == sink.FUNCTION; }
    failure deliver(const ref& batch, int64_t rows);
    // With what is left, and then the read's answer: the table, or a summary.
    ref finish(const ref& rest, int64_t rows, const std::vector<int64_t>& ignored, ref types);
    failure store_rejects(int64_t name) const; // -1: reject_errors

    const q_loader_sink sink;
    std::vector<q_loader_reject> rejects;

private:
    ref rejects_from(size_t first) const;

    const char* text_column;
    int64_t all_rows = 0, batches = 0;
    size_t rejects_delivered = 0;
};

// One option of a reader; `read` looks at the value and keeps it.
template <class Reader>
struct q_loader_option {
    std::string_view name, meaning; // as help tells it
    failure (*read)(Reader& to, tal_t* value);
};
// 'type for what is no dictionary with symbols, 'option for a name that is not in the table.
template <class Reader, size_t N>
failure q_loader_options(const q_loader_option<Reader> (&table)[N], Reader& to, tal_t* options) {
    if (!options || tal_is_null(options)) return {};
    if (options->type != TAL_DICT) return q_err(Q_ERR_TYPE);
    const tal_t* keys = tal_dict_keys(options);
    for (int64_t i = 0, n = tal_dict_len(options); i < n; ++i) {
        const ref key = collection_elem(keys, i), value = q_item(tal_dict_vals(options), i);
        if (!key || key->type != -TAL_SYM || !value || value.failed()) return q_err(Q_ERR_TYPE);
        const std::string_view name = tal_sym_text(key->i64);
        if (name.empty()) continue;
        const q_loader_option<Reader>* found = nullptr;
        for (const q_loader_option<Reader>& option : table) {
            if (option.name == name) found = &option;
        }
        if (!found) {
            std::string known;
            for (const q_loader_option<Reader>& option : table) known.append(" ").append(option.name);
            return tal_error("option", "%s is none of%s", std::string(name).c_str(), known.c_str());
        }
        if (failure problem = found->read(to, value)) return problem;
    }
    return {};
}

// Names and meanings, for help.
template <class Reader, size_t N>
ref q_loader_options_told(const q_loader_option<Reader> (&table)[N]) {
    std::vector<int64_t> names;
    ref meanings = tal_list_new(N);
    for (const q_loader_option<Reader>& option : table) {
        names.push_back(tal_sym_intern(option.name));
        meanings = tal_list_push(std::move(meanings), tal_charv(option.meaning));
    }
    return tal_dict_new(symbol_vector(names), std::move(meanings));
}

// Readers of values that options share.
failure q_option_flag(tal_t* value, bool* out);
failure q_option_number(tal_t* value, int64_t least, int64_t* out);
failure q_option_format(tal_t* value, bool is_timestamp, std::string* out);
failure q_option_name(tal_t* value, int64_t* out);
failure q_option_xcol(tal_t* value, ref* out);
