// One read of delimited text. Records are kept as they are until enough of them have come to fix the schema (csv_schema.cpp);
// from then on each stretch of text becomes rows on all threads (csv_rows.cpp).
#pragma once

#include <optional>
#include <span>

#include "qlang/io/files/column_builder.h"
#include "qlang/io/formats/csv_text.h"
#include "qlang/io/formats/loader.h"
#include "qlang/io/formats/text_cells.h"

struct csv_options {
    csv_dialect dialect;
    q_csv_formats formats;
    std::optional<bool> header; // nothing: look whether there is one
    int64_t skip = 0, sample_size = 20'480, buffer_size = 1 << 20, rejects_table = -1;
    bool ignore_errors = false, null_padding = false, store_rejects = false;
    ref xcol;
    tal_t* types = nullptr; // borrowed
    bool info = false;      // the schema is all that is wanted

    bool drops_bad_rows() const { return ignore_errors || store_rejects; }
};

// What the first records of a text say of all.
struct csv_look {
    csv_dialect dialect;
    bool has_header = false;
    bool is_decided = false; // more records would change nothing
    std::vector<int64_t> names;
    std::string letters;
    size_t length = 0; // of the records that were looked at
};

class csv_reader {
public:
    csv_reader(csv_options options, q_loader_sink sink) : o(std::move(options)), delivery(std::move(sink), "csvLine") {}
    ref read(tal_t* from);
    failure look(std::string_view text, bool final, csv_look* out); // `final`: no more will follow

private:
    friend class csv_worker;

    struct staged_record {
        size_t at, length;
        int64_t line;
    };
    struct column : q_loader_column {
        int64_t slot = -1; // among those that are kept
    };
    struct kept_column : q_csv_type {
        int64_t name;
    };

    failure read_all(q_text_source& source);
    // Text behind what was consumed before. `consumed` tells how much of it is done with.
    failure feed(std::string_view text, bool final, size_t* consumed);
    void stage(std::string_view text, bool final);
    failure read_rows(std::string_view text, bool final, size_t* consumed);
    // The same of all that follows, where each thread reads the part that it works on. `at`, the place of the next record,
    // is before the end when it turns out that cells have line ends.
    failure read_rest(const q_text_source& source, size_t* at);
    // Parts begin at `starts`, if these were guessed well. `at` is where the next record begins. Text comes from
    // fetch(from, to, thread, &text, &is_final), and may go on behind `to`.
    template <class Fetch>
    failure read_between(std::span<const size_t> starts, size_t* at, Fetch&& fetch);
    size_t wrong_guesses = 0;
    failure read_staged(std::string_view text);
    void take_rejects(std::vector<q_loader_reject>& more, int64_t lines_before);
    bool has_enough() const { return frozen && o.info; }

    // csv_schema.cpp: from the staged records
    failure freeze(std::string_view text);
    void sniff_delimiter(std::span<const std::string_view> records);
    failure detect(std::span<const std::string_view> records, size_t from, size_t to,
                   std::vector<struct csv_cells_seen>& seen);

    csv_options o;
    q_loader_delivery delivery;

    std::vector<staged_record> staged;
    size_t staged_to = 0;
    int64_t line = 1;            // of the next record
    bool lines_in_cells = false; // so parts are cut by their quotes
    bool frozen = false, has_header = false;

    std::vector<column> columns;
    std::vector<kept_column> kept;
    std::vector<int64_t> ignored;
    table_builder table;
};
