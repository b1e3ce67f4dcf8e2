// Columns are read in parts, each by one thread. It cuts the fields of some hundred lines, and then reads them column
// by column while they still lie in its cache. To find the lines of a text in memory, all threads first count the line
// feeds in their parts: then each knows the number of its first line, and they are stored at once.
#include "qlang/io/files/lines.h"

#include <algorithm>
#include <atomic>
#include <bit>

#include "ops/rows/texts.h"
#include "qlang/io/files/column_builder.h"
#include "qlang/io/files/text_source.h"
#include "qlang/values/from_text.h"
#include "qlang/values/type_letters.h"
#include "runtime/ascii.h"
#include "runtime/interrupt.h"
#include "runtime/numbers.h"
#include "runtime/pool.h"

namespace {

// One carriage return at most goes, and only at the very end, so lines ended by CR LF and by LF
// alone give the same fields.
std::string_view without_return(std::string_view line) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// The place of a byte, `end` when there is none. Fields are short, so eight at a time rather than a call.
const char* find_byte(const char* at, const char* end, char c) {
    constexpr uint64_t ones = 0x0101010101010101;
    const uint64_t pattern = ones * uint8_t(c);
    for (; end - at >= 8; at += 8) {
        // Bytes equal to c have become zero, and the subtraction sets the top bit of each of them.
        // A borrow can mark a wrong byte only above a true zero, so the lowest mark is right: for
        // ',' in "ab,defgh" it is bit 23, and 23 / 8 gives place 2.
        const uint64_t word = tal_load_8(at) ^ pattern, zeros = (word - ones) & ~word & (ones << 7);
        if (zeros) return at + std::countr_zero(zeros) / 8;
    }
    while (at < end && *at != c) ++at;
    return at;
}

// Lines as rows: their fields are cut some hundred lines at a time, and then read column by column.
class row_reader {
public:
    // Both the fields and the delimiter are kept by reference, so they must outlive the reader. A
    // null delimiter means columns of fixed width.
    row_reader(const std::vector<q_field>& fields, const char* delimiter) : fields(fields), delimiter(delimiter) {
        std::string letters;
        for (const q_field& f : fields) {
            if (f.type >= 0) letters += f.type == TAL_LIST ? '*' : q_type_char(f.type);
        }
        table = table_builder(std::vector<int64_t>(letters.size()), std::move(letters));
    }

    // f(worker, i) answers the lines of part i, which are rows behind those of the parts before it. `share` of the text
    // has been read with them.
    template <class F>
    failure read_parts(int64_t n, F&& f, double share = 1) {
        // Every part writes to a piece of its own, so the threads need no lock; append then joins
        // the pieces in the order of the parts, whichever was done first.
        std::vector<table_piece> pieces = table.pieces(n);
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
        const bool whole = parallel_each(n, [&](uint32_t worker, int64_t i) { read(f(worker, i), pieces[size_t(i)]); });
        // An interrupted run may have left pieces half filled, so nothing of them is appended.
        if (!whole || tal_interrupted()) return q_err(Q_ERR_STOP);
        return table.append(pieces, share);
    }

    ref columns() {
        std::vector<ref> made;
        if (failure problem = table.take_columns(&made)) return problem;
        ref out = tal_list_new(int64_t(made.size()));
        for (ref& column : made) out = tal_list_push(std::move(out), std::move(column));
        return out;
    }

private:
    // The same number bounds what store hands to add_symbols in one call, so a larger block would
    // break that limit.
    static constexpr size_t block = column_piece::most_symbols; // lines whose fields lie in the cache at once

    // Cells lie column by column: field f of line i is at f * block + i, so the third field of the
    // fourth line is at 2 * block + 3. A column is then one unbroken span for store, even where
    // the last block has fewer lines.
    void read(std::span<const std::string_view> lines, table_piece& out) const {
        std::vector<std::string_view> cells(fields.size() * block);
        // Cells may point into these strings, and a deque leaves them in place while others are
        // added behind; in a vector, short ones would move with their bytes.
        std::deque<std::string> unquoted;
        for (; !lines.empty(); lines = lines.subspan(std::min(block, lines.size()))) {
            const size_t n = std::min(block, lines.size());
            for (size_t i = 0; i < n; ++i) split(lines[i], {cells.data() + i, cells.size() - i}, unquoted);
            size_t column = 0;
            for (size_t f = 0; f < fields.size(); ++f) {
                // A field of negative type is cut like the others, to keep the places right, but
                // has no column, so f and column drift apart.
                if (fields[f].type >= 0) store(fields[f].type, {cells.data() + f * block, n}, out.columns[column++]);
            }
            out.rows += int64_t(n);
            // Only now, when all columns of the block are stored, does no cell that is still
            // needed point into them.
            unquoted.clear();
        }
    }

    void split(std::string_view line, std::span<std::string_view> out, std::deque<std::string>& unquoted) const {
        if (delimiter) return q_split_fields(line, *delimiter, out, block, unquoted);
        for (size_t f = 0; f < fields.size(); ++f) {
            // substr throws where it begins behind the end, hence the limit. With offset 10 and
            // width 5, a line of 12 bytes gives its last 2, and one of 7 bytes an empty field.
            const size_t from = std::min(size_t(fields[f].offset), line.size());
            out[f * block] = line.substr(from, size_t(fields[f].width));
        }
    }

    static void store(int8_t type, std::span<std::string_view> texts, column_piece& to) {
        const int64_t n = int64_t(texts.size());
        if (type == TAL_LIST) {
            for (std::string_view text : texts) to.add_text(text);
        } else if (type == TAL_SYM) {
            // Only the views in the cells are narrowed; the text itself stays as it is.
            for (std::string_view& text : texts) text = trim(text, " ");
            to.add_symbols(texts.data(), texts.size());
        } else {
            const uint32_t width = tal_type_sizes[type];
            uint8_t* items = to.room<uint8_t>(n * width);
            for (int64_t i = 0; i < n; ++i) q_tok_item(type, texts[size_t(i)], items + i * width);
            to.grew(n, width);
        }
    }

    const std::vector<q_field>& fields;
    const char* delimiter;
    table_builder table;
};

} // namespace

// The lines are views into the text, which must outlive them.
failure q_lines::split(std::string_view text) {
    if (text.empty()) return {};
    // Each part finds the lines that end in it. The first of them may begin far before.
    constexpr size_t part = 1 << 20;
    const size_t parts = (text.size() + part - 1) / part;
    std::vector<size_t> first(parts + 1);
    const auto range = [&](size_t i) { return text.substr(i * part, part); };
    const bool counted = parallel_each(int64_t(parts), [&](uint32_t, int64_t i) {
        const std::string_view bytes = range(size_t(i));
        first[size_t(i) + 1] = size_t(std::count(bytes.begin(), bytes.end(), '\n'));
    });
    if (!counted) return q_err(Q_ERR_STOP);
    for (size_t i = 0; i < parts; ++i) first[i + 1] += first[i];
    // What follows the last line feed is a line too, but no part counts it; it gets the last place
    // and is filled at the end.
    const bool open_end = text.back() != '\n';
    lines.resize(first[parts] + open_end);
    const bool found = parallel_each(int64_t(parts), [&](uint32_t, int64_t i) {
        size_t line = first[size_t(i)];
        const size_t last = first[size_t(i) + 1];
        if (line == last) return;
        // Searching back from the last byte of the part before finds where the line that ends here
        // begins, be it several parts away. Without any line feed there, it begins with the text.
        const size_t before = i ? text.rfind('\n', size_t(i) * part - 1) : text.npos;
        size_t start = before == text.npos ? 0 : before + 1;
        for (; line < last; ++line) {
            // This finds one each time, as the part counted as many line feeds as it has lines to
            // fill.
            const size_t end = text.find('\n', start);
            lines[line] = without_return(text.substr(start, end - start));
            start = end + 1;
        }
    });
    if (open_end) lines.back() = without_return(text.substr(text.rfind('\n') + 1));
    return found ? failure() : failure(q_err(Q_ERR_STOP));
}

// An odd number of quotes means that a field goes on in the next line. Doubled quotes add two and
// so change nothing. A quote that is never closed takes all remaining lines into its record.
void q_lines::join_quoted() {
    size_t kept = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        const auto quotes = [](std::string_view s) { return std::count(s.begin(), s.end(), '"'); };
        auto open = quotes(lines[i]) % 2;
        std::string_view record = lines[i];
        if (open) {
            std::string& whole = joined.emplace_back(record);
            while (open && i + 1 < lines.size()) {
                ++i;
                whole.append(1, '\n').append(lines[i]);
                open = (open + quotes(lines[i])) % 2;
            }
            // Taken only when the record is complete, since appending may move its bytes.
            record = whole;
        }
        // kept never passes i, so no line is overwritten before it was read.
        lines[kept++] = record;
    }
    lines.resize(kept);
}

ref q_strings_of_lines(std::span<const std::string_view> lines) {
    return make_texts(int64_t(lines.size()), [lines](int64_t i) { return lines[size_t(i)]; });
}

// A blank stands for a field that is skipped, with type -1, and a star for one kept as text. After
// false, out still holds the fields of the letters before the bad one.
bool q_fields_of(std::string_view letters, std::vector<q_field>* out) {
    for (char letter : letters) {
        const char lower = in_lower_case(letter);
        const int8_t type = letter == ' ' ? -1 : letter == '*' ? int8_t(TAL_LIST) : q_type_of_char(lower);
        if (type == 0 && letter != '*') return false;
        out->push_back({type});
    }
    return true;
}

// Writes to every stride-th place of out. Surplus fields of the line are dropped and missing ones
// become empty, so nothing remains from an earlier line. The results point into the line or into
// unquoted, and both must outlive them.
void q_split_fields(std::string_view line, char delimiter, std::span<std::string_view> out, size_t stride,
                    std::deque<std::string>& unquoted) {
    const char *at = line.data(), *end = at + line.size();
    size_t field = 0;
    for (bool more = true; more && field < out.size(); field += stride) {
        // A quote has a meaning only as the first byte of a field; further in, it is an ordinary
        // byte.
        if (at < end && *at == '"') {
            const char* start = ++at;
            std::string* changed = nullptr;
            for (;;) {
                const char* quote = find_byte(at, end, '"');
                const bool doubled = quote + 1 < end && quote[1] == '"';
                // A copy is made only once a doubled quote turns up. For "a""b" in quotes, the
                // first round appends a and one quote, start skips both, and the last round
                // appends b. Other fields stay views into the line.
                if (changed || doubled) {
                    if (!changed) changed = &unquoted.emplace_back();
                    changed->append(start, quote + doubled);
                    start = quote + 2;
                }
                if (!doubled) {
                    out[field] = changed ? std::string_view(*changed) : std::string_view(start, size_t(quote - start));
                    // Without a closing quote, quote is already the end, and one step more would
                    // leave the line.
                    at = std::min(quote + 1, end);
                    break;
                }
                at = quote + 2;
            }
            at = find_byte(at, end, delimiter); // what stands behind the quote is dropped
        } else {
            const char* stop = find_byte(at, end, delimiter);
            out[field] = {at, size_t(stop - at)};
            at = stop;
        }
        // Having stopped before the end means standing on a delimiter, so another field follows,
        // even an empty one: "a," gives a and then an empty field.
        more = at < end;
        at += more; // an empty line may have no place in memory
    }
    for (; field < out.size(); field += stride) out[field] = {};
}

ref q_columns_of_lines(const std::vector<q_field>& fields, std::span<const std::string_view> lines,
                       const char* delimiter) {
    constexpr size_t part = 8192;
    row_reader rows(fields, delimiter);
    const auto lines_of = [&](uint32_t, int64_t i) {
        return lines.subspan(size_t(i) * part, std::min(part, lines.size() - size_t(i) * part));
    };
    // The division rounds up, so a last part with fewer lines is read as well; no lines at all
    // give no parts and empty columns.
    if (failure problem = rows.read_parts(int64_t((lines.size() + part - 1) / part), lines_of)) return problem;
    return rows.columns();
}

ref q_columns_of_file(const std::vector<q_field>& fields, const std::string& path, const char* delimiter,
                      std::string* header) {
    q_text_source source;
    if (failure problem = source.open_path(path)) return problem;
    std::string_view text;
    text_buffer memory;
    // The first line must be in memory whole. Each round reads from the start again with twice the
    // room: a first line of 10000 bytes is there after 4096, 8192 and 16384.
    for (size_t n = 1 << 12; text.find('\n') == text.npos && text.size() < source.size(); n *= 2) {
        if (failure problem = source.read(0, n, memory, &text)) return problem;
        if (text.size() < n) break;
    }
    size_t begin = text.size() - tal_text_after_mark(text).size();
    if (header && begin < text.size()) {
        const size_t end = std::min(text.find('\n'), text.size());
        *header = without_return(text.substr(begin, end - begin));
        // The rows begin behind the header. If it has no line feed, it is the whole text and no
        // rows are left.
        begin = std::min(end + 1, text.size());
    }
    std::vector<size_t> starts;
    if (failure problem = source.cut(
            begin, [](char c) { return c == '\n'; }, &starts))
        return problem;

    row_reader rows(fields, delimiter);
    // Each worker reuses one buffer. The lines point into it and hold only until that worker reads
    // its next part, which is after the rows of this one are stored.
    std::vector<text_buffer> memories(tal_pool_made() + 1);
    // starts has one border more than there are parts. They go in batches, 32 parts for 4 threads,
    // so that the pieces of a batch are appended before the next is read.
    const size_t parts = starts.size() - 1, at_once = tal_pool_threads() == 1 ? 2 : 8 * tal_pool_threads();
    for (size_t first = 0; first < parts; first += at_once) {
        const size_t n = std::min(at_once, parts - first);
        std::atomic<bool> broken = false;
        const auto lines_of = [&](uint32_t worker, int64_t i) {
            const size_t from = starts[first + size_t(i)], to = starts[first + size_t(i) + 1];
            std::string_view rest;
            // lines_of can only answer lines, so a failure is noted here and reported after the
            // batch; the table is then given up.
            if (source.read(from, to - from, memories[worker], &rest)) broken = true;
            std::vector<std::string_view> lines;
            while (!rest.empty()) {
                const size_t end = std::min(rest.find('\n'), rest.size());
                lines.push_back(without_return(rest.substr(0, end)));
                rest.remove_prefix(std::min(end + 1, rest.size()));
            }
            return lines;
        };
        // How far into the file this batch reaches, header included: a batch that ends at byte 256
        // of 1024 gives 0.25.
        const double share = double(starts[first + n]) / double(source.size());
        if (failure problem = rows.read_parts(int64_t(n), lines_of, share)) return problem;
        if (broken) return q_err(Q_ERR_IO);
    }
    return rows.columns();
}
