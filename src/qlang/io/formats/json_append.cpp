/*
 * Appends rows to a JSON file in the form that its records already have. The first records are
 * sampled for their keys and column types, text_of_rows turns the new rows into text with the help
 * of four callbacks, and the result goes behind the last line or, in an array, before the closing
 * bracket. The callbacks share `sample`, `own`, `is_array`, `before` and `behind`, which `look`
 * sets, so `look` has to run before the others. `own` is only a view of the text that `look` was
 * given, which must still be there when `cells` is called.
 */
#include <optional>

#include "qlang/io/formats/append_rows.h"
#include "qlang/io/formats/json.h"
#include "qlang/io/formats/json_sample.h"
#include "qlang/io/formats/json_worker.h"

namespace {

constexpr const char* blanks = " \t\r\n";

// Records one behind the other, as far as they are whole: quick(text) answers the length of one that it took, else it comes
// parsed to take(record). False for text that is something else: no objects, or an object on several lines, which is a
// document.
template <class Quick, class Take>
bool each_record(std::string_view text, bool is_array, bool is_all, Quick&& quick, Take&& take) {
    constexpr size_t window = 1 << 12; // the parser copies what it is given
    // No more than sample_size records are looked at, however long the text is.
    for (int64_t left = json_options().sample_size; left > 0; --left) {
        const size_t start = text.find_first_not_of(is_array ? " \t\r\n," : blanks);
        if (start == text.npos) return true;
        text.remove_prefix(start);
        // Within an array only its closing bracket may stand where a record could begin. On lines
        // nothing but an object may.
        if (text[0] != '{') return is_array && text[0] == ']';
        size_t length = quick(text);
        // A record that does not parse is tried again with eight times the text, 4096, then 32768,
        // then 262144 bytes, until it is whole or all of the text was given.
        for (size_t n = window; !length; n *= 8) {
            const json_document record(text.substr(0, n), yyjson::YYJSON_READ_STOP_WHEN_DONE);
            // A record that is still broken with all of the text is merely cut off when more of
            // the file follows, but an error when this was everything.
            if (!record && n >= text.size()) return !is_all;
            if (!record) continue;
            length = record.length();
            if (!is_array && text.substr(0, length).find('\n') != text.npos) return false;
            take(record.root());
        }
        text.remove_prefix(length);
    }
    return true;
}

bool sample_records(std::string_view text, bool is_array, bool is_all, json_sample& sample) {
    return each_record(
        text, is_array, is_all, [&](std::string_view at) { return sample.add_flat(at); },
        [&](yyjson_val* record) { sample.add(record); });
}

cell_texts texts_of(std::string_view text, bool is_array, std::string_view key) {
    cell_texts out;
    // `quick` takes nothing here, so that every record is parsed and its cell can be found. Cells
    // that are missing or are no strings are left out, so the texts do not line up with the
    // records.
    each_record(
        text, is_array, false, [](std::string_view) { return size_t(0); },
        [&](yyjson_val* record) {
            yyjson_val* cell = yyjson::yyjson_obj_getn(record, key.data(), key.size());
            if (yyjson::yyjson_is_str(cell)) out.emplace_back(json_text(cell));
        });
    return out;
}

std::string letters_of(const json_sample& sample) {
    std::string letters;
    for (const json_type& type : sample.types) letters += type.letter();
    return letters;
}

} // namespace

failure q_json_append(const std::string& path, tal_t* rows) {
    text_file file;
    if (failure problem = file.open(path)) return problem;
    const q_csv_formats formats;
    std::optional<json_sample> sample;
    bool is_array = false;
    std::string text, before, behind = "\n", tail;
    std::string_view own; // records that were looked at
    const auto look = [&](std::string_view head, bool is_all, file_columns* columns) -> failure {
        sample.emplace(formats);
        own = tal_text_after_mark(head);
        own.remove_prefix(std::min(own.find_first_not_of(blanks), own.size()));
        is_array = own.starts_with('[');
        if (is_array) {
            own.remove_prefix(1);
            // New records repeat the blanks that stand before the first one, which keeps the
            // layout: after "[\n  {" each begins with ",\n  ".
            before = "," + std::string(own.substr(0, own.find_first_not_of(blanks)));
            behind.clear();
        } else if (const size_t end = own.find('\n'); end != own.npos && end && own[end - 1] == '\r') {
            behind = "\r\n";
        }
        if (!sample_records(own, is_array, is_all, *sample))
            return tal_error("parse", "%s is no list of records", path.c_str());
        columns->names = sample->keys;
        columns->letters = letters_of(*sample);
        // With fewer records than a full sample the types stay open, and letters_with may still
        // widen them.
        columns->is_decided = sample->records >= json_options().sample_size;
        return {};
    };
    const auto cells = [&](int64_t column) {
        return texts_of(own, is_array, tal_sym_text(sample->keys[size_t(column)]));
    };
    const auto put = [&](tal_t* table, std::string* out) { return q_json_put_rows(table, before, behind, out); };
    const auto letters_with = [&](std::string_view more, std::string* out) -> failure {
        // Goes on with the same sample, so the letters then hold for the records seen before and
        // for these.
        sample_records(more, is_array, false, *sample);
        *out = letters_of(*sample);
        return {};
    };
    if (failure problem = text_of_rows(file, rows, {look, cells, put, letters_with, true}, &text)) return problem;
    if (!is_array || text.empty()) return file.add_lines(std::move(text), behind);
    // Before the bracket, and before the blanks in front of it.
    constexpr int64_t longest_end = 1 << 16;
    // Only the last 65536 bytes are read. The bracket and the end of the last record must lie
    // within them, else the append is refused below.
    const int64_t from = std::max<int64_t>(file.size - longest_end, 0);
    if (failure problem = file.read(from, longest_end, &tail)) return problem;
    const size_t bracket = tail.find_last_not_of(blanks);
    const size_t last = bracket && bracket != tail.npos ? tail.find_last_not_of(blanks, bracket - 1) : tail.npos;
    if (last == tail.npos || tail[bracket] != ']') return tal_error("parse", "%s ends within its array", path.c_str());
    // The array was empty, so the comma before the first new record has to go.
    if (tail[last] == '[') text.erase(0, 1);
    // What stood behind the last record is put back after the new ones: `[{"a":1}\n]` with
    // `,{"a":2}` becomes `[{"a":1},{"a":2}\n]`.
    return file.replace_end(from + int64_t(last) + 1, text + tail.substr(last + 1));
}
