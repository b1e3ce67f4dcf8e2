/*
 * Locks a text file, finds out how new rows must look so that its readers still see the same
 * columns, and writes them at its end or in place of its end. open() sets `size`, from which the
 * other methods reckon; no write raises it, so a further change needs the file opened again.
 * text_of_rows only reads: it tries with ever more of the file until the rows fit or are refused.
 * A write in place that fails is undone, and where that fails too the error is Q_ERR_CORRUPT.
 */
#include "qlang/io/formats/append_rows.h"

#include <sys/stat.h>
#include <unistd.h>

#include "ops/rows/collect.h"
#include "qlang/io/files/growing_files.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/text_source.h"
#include "qlang/io/formats/csv_text.h"
#include "qlang/io/formats/loader.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/damage.h"
#include "runtime/interrupt.h"

failure text_file::open(const std::string& at) {
    path = at;
    if (failure refused = q_io_write_refused(path)) return refused;
    file = tal_file_open_locked(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
    if (!file) return q_io_error(path);
    if (failure problem = q_growth_recover(file, path)) return problem;
    // What an unfinished append left is cut off before fstat takes the size; otherwise new rows
    // would go behind the remains of older ones.
    const std::optional<q_growing_file> unfinished = q_growth_proven(path, file);
    struct stat about;
    if ((unfinished && ftruncate(file.get(), unfinished->size) != 0) || fstat(file.get(), &about) != 0)
        return q_io_error(path);
    size = about.st_size;
    std::string head;
    if (failure problem = read(0, q_text_head, &head)) return problem;
    return q_text_refused(path, head);
}

failure text_file::read(int64_t from, int64_t n, std::string* out) const {
    // Callers may ask from before the beginning: with size 2, read(-1, 3) starts at 0 and gets
    // min(3, 2) bytes. `from` must not exceed size, as the difference becomes a size_t. Getting
    // less than asked for after this is an error, not the end of the file.
    from = std::max<int64_t>(from, 0);
    out->resize(size_t(std::min(n, size - from)));
    const int64_t got = q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(out->data()), int64_t(out->size()), from);
    return got == int64_t(out->size()) ? failure() : failure(q_io_error(path));
}

// On the disk a second later, as whatever else grows.
failure text_file::add(std::string_view text) const {
    if (failure damage = q_damage()) return damage;
    q_growing growing;
    q_growing::file grown[] = {
        {.open = &file, .who = q_growth_note::member::of(file), .is = {.size = size}, .more = {}}};
    // The length is announced before the first byte is written, and what came of it is told after
    // the last.
    grown[0].to_come = int64_t(text.size());
    if (failure problem = growing.begin(grown)) return problem;
    if (failure problem = growing.added(grown)) return problem;
    grown[0].to_come = 0;
    ref why;
    if (tal_file_fill(file, text.data(), text.size(), size)) {
        why = tal_interrupted() ? q_err(Q_ERR_STOP) : q_io_error(path);
        // Some of the text may have been written already. `more` stays empty on this way, so the
        // second added() tells of no new bytes, and `why` goes before whatever that call returns.
        if (ftruncate(file.get(), size) != 0) return q_err(Q_ERR_CORRUPT);
    } else {
        grown[0].more = q_bytes(text);
    }
    failure problem = growing.added(grown);
    return why ? failure(std::move(why)) : std::move(problem);
}

// What lies within the old file comes last: until then the file only has to be cut to be what it was.
failure text_file::write_over(int64_t at, std::string_view text) const {
    std::string old;
    if (failure problem = read(at, size - at, &old)) return problem;
    // With size 100, at 98 and ten bytes of text, two are inside and go to 98, eight are behind
    // and go to 100.
    const std::string_view inside = text.substr(0, old.size()), behind = text.substr(inside.size());
    if (!tal_file_write_at(file, behind.data(), behind.size(), size) &&
        !tal_file_write_at(file, inside.data(), inside.size(), at))
        return {};
    ref why = q_io_error(path);
    // Both are needed: the old end written back, and the cut that takes away what was put behind
    // it.
    const bool is_back = !tal_file_write_at(file, old.data(), old.size(), at) && ftruncate(file.get(), size) == 0;
    return is_back ? std::move(why) : q_err(Q_ERR_CORRUPT);
}

failure text_file::replace_end(int64_t at, std::string_view text) const {
    if (failure damage = q_damage()) return damage;
    constexpr int64_t part = 4 << 20;
    q_io_batch batch;
    std::string some;
    if (batch.open(path)) return write_over(at, text);
    failure problem = batch.write(path, {});
    // share() gives the place from which bytes still have to be copied. With at = 10 MiB and a
    // start at 0 the parts are 4, 4 and 2 MiB. A problem ends the loop and leaves the batch
    // without its commit.
    for (int64_t from = problem ? 0 : batch.share(file, at); !problem && from < at; from += part) {
        problem = read(from, std::min(part, at - from), &some);
        if (!problem) problem = batch.add(q_bytes(some));
    }
    if (!problem) problem = batch.add(q_bytes(text));
    return problem ? std::move(problem) : batch.commit();
}

failure text_file::add_lines(std::string text, std::string_view line_end) const {
    if (text.empty()) return {};
    std::string last;
    // Three bytes, as a file that short may hold nothing but the mark; then no line end is put
    // before the first row. In an empty file `last` is empty too, and has_rows keeps back() from
    // being called on it.
    if (failure problem = read(size - 3, 3, &last)) return problem;
    const bool has_rows = size > 3 || !tal_text_after_mark(last).empty();
    if (has_rows && !is_line_end(last.back())) text.insert(0, line_end);
    return add(text);
}

namespace {

// The rows as a table with the file's columns, in their types where that changes no value.
ref fitted(const file_columns& columns, tal_t* rows) {
    const ref names = symbol_vector(columns.names), letters = tal_charv(columns.letters);
    tal_t* args[] = {names.get(), letters.get(), rows};
    return q_apply_name(tal_sym_intern(".h.i.fitted"), args, 3);
}

} // namespace

failure text_of_rows(const text_file& file, tal_t* rows, const row_format& format, std::string* text) {
    // More of the file is looked at until its columns are known well enough to say whether the rows fit.
    for (int64_t n = 1 << 13;; n *= 16) {
        std::string head, after;
        if (failure problem = file.read(0, n, &head)) return problem;
        // n runs through 8192, 131072, 2097152 and so on. Once it covers the file, none of the
        // ways below goes round again, so the loop ends.
        const bool is_all = n >= file.size;
        file_columns columns;
        if (failure problem = format.look(head, is_all, &columns)) return problem;
        if (columns.names.empty() && !is_all) continue;
        ref table = fitted(columns, rows);
        if (table.failed()) return table.share();
        if (failure problem = write_alike(&table, columns.letters, format.cells, format.even_fractions)) {
            if (is_all || columns.is_decided) return problem;
            continue; // perhaps more of the file shows how
        }
        text->clear();
        if (failure problem = format.put(table, text)) return problem;
        // A file without columns has no types to keep, and no rows cannot change any.
        if (columns.names.empty() || !tal_table_nrows(table)) return {};
        if (failure problem = format.letters_with(*text, &after)) return problem;
        const std::string& letters = columns.letters;
        bool changes = false;
        // letters.size() means that no column is wrong. If the letters "j*" become "f*", column 0
        // changes: that is wrong if the types were decided, but passes if the whole file was seen
        // and left them open. A column that turns into text is wrong either way.
        size_t wrong = letters.size();
        for (size_t k = 0; k < letters.size(); ++k) {
            if (letters[k] == '*' || after[k] == letters[k]) continue;
            changes = true;
            if (columns.is_decided || after[k] == '*') wrong = k;
        }
        if (!changes || (is_all && wrong == letters.size())) return {};
        if (is_all || columns.is_decided) {
            const std::string name(tal_sym_text(columns.names[wrong]));
            // `wrong` is a real column here: decided types set it with each change, and a whole
            // file without one has returned above.
            return tal_error("schema", "column %s of the file is %s", name.c_str(),
                             type_infos[size_t(q_type_of_char(letters[wrong]))].name);
        }
    }
}
