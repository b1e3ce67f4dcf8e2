/*
 * Adds rows to a delimited file in the dialect, columns and line ends it already has. Four
 * functions are handed to text_of_rows and share `shape`, `seen` and `line_end`. Of these `look`
 * sets them anew in each round, so it must run before the other three. Nothing is written until
 * text_of_rows has accepted the rows; then add_lines puts the text at the end.
 */
#include "qlang/io/formats/append_rows.h"
#include "qlang/io/formats/csv_reader.h"
#include "qlang/io/formats/csv_write.h"
#include "qlang/io/formats/row_text.h"

static constexpr size_t enough_text = 1 << 20; // of new rows, to know their types

namespace {

cell_texts cells_of(const csv_look& shape, std::string_view text, int64_t column) {
    cell_texts out;
    std::vector<csv_field> fields;
    std::deque<std::string> changed;
    // Only the first record can be the header; after it every one is a row. Records of length 0,
    // those that do not split and those too short for the column give no cell, so the cells may be
    // fewer than the rows.
    for (bool is_row = !shape.has_header; !text.empty(); is_row = true) {
        const csv_record record = csv_next_record(shape.dialect, text, true);
        csv_fault fault = nullptr;
        if (record.length && is_row &&
            csv_split(shape.dialect, text.substr(0, record.length), fields, changed, &fault) &&
            column < int64_t(fields.size()))
            out.emplace_back(csv_cell(shape.dialect, fields[size_t(column)]));
        changed.clear();
        text.remove_prefix(record.next);
    }
    return out;
}

} // namespace

failure q_csv_append(const std::string& path, tal_t* rows) {
    text_file file;
    if (failure problem = file.open(path)) return problem;
    std::string text, seen;
    csv_look shape;
    std::string_view line_end = "\n";
    const auto look = [&](std::string_view head, bool is_all, file_columns* columns) -> failure {
        csv_options options;
        if (path.ends_with(".tsv")) options.dialect.delimiter = '\t', options.dialect.known = true;
        const std::string_view own = tal_text_after_mark(head);
        shape = {};
        if (failure problem = csv_reader(std::move(options), {}).look(own, is_all, &shape)) return problem;
        // Only what the reader went through is kept, without the mark and without a record cut off
        // by the end of the head.
        seen = own.substr(0, shape.length);
        const size_t end = seen.find_first_of("\r\n");
        // The first line break decides: "a,b\r\n1,2" has '\r' at 3 and gives "\r\n". line_end
        // points to literals, never into `seen`, which changes below.
        if (end != seen.npos && seen[end] == '\r') line_end = seen.substr(end, 2) == "\r\n" ? "\r\n" : "\r";
        // New rows are put behind `seen` in letters_with; without this the first would run into
        // the last old one.
        if (!seen.empty() && !is_line_end(seen.back())) seen += line_end;
        *columns = {shape.names, shape.letters, shape.is_decided};
        return {};
    };
    const auto cells = [&](int64_t column) { return cells_of(shape, seen, column); };
    const auto put = [&](tal_t* table, std::string* out) -> failure {
        csv_rows lines(shape.dialect.delimiter, line_end);
        if (failure problem = lines.open(table)) return problem;
        // A file without columns gets a header first.
        if (shape.names.empty()) out->append(lines.header()).append(line_end);
        return write_rows<csv_rows::writer>(
            lines.count, [&](csv_rows::writer& to, int64_t row) { return lines.put(to, row); },
            [&](std::string_view some) {
                out->append(some);
                return failure();
            });
    };
    const auto letters_with = [&](std::string_view more, std::string* out) -> failure {
        csv_options options;
        // Dialect and header are taken over rather than found again, so that only the types can
        // differ. The sample has no limit, or new rows behind it would not count.
        options.dialect = shape.dialect;
        options.header = shape.has_header;
        options.sample_size = INT64_MAX;
        csv_look both;
        const std::string all = seen + std::string(more.substr(0, enough_text));
        // If the new text was cut at enough_text, its last row may be half a row, and the reader
        // is told that more would come.
        if (failure problem = csv_reader(std::move(options), {}).look(all, more.size() <= enough_text, &both))
            return problem;
        *out = both.letters;
        return {};
    };
    if (failure problem = text_of_rows(file, rows, {look, cells, put, letters_with}, &text)) return problem;
    return file.add_lines(std::move(text), line_end);
}
