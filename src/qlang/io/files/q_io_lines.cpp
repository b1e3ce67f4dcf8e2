/*
 * Cuts text into lines and reads the fields of lines into typed columns, spread over the threads
 * of the pool. q_lines::split makes views into the text, and join_quoted may then merge lines
 * whose quotes are open. q_columns_of_lines hands the lines to a column_maker, whose tasks split
 * blocks of them into cells and store these column by column. Lines and cells are views, so the
 * text, and `joined` for merged records, must live until the columns or strings are made.
 */
#include "qlang/io/files/q_io_lines.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

#include "ops/rows/texts.h"
#include "qlang/values/q_tok.h"
#include "qlang/values/q_type.h"
#include "runtime/num.h"
#include "runtime/pool.h"

namespace {

std::string_view without_return(std::string_view line) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// The place of a byte, `end` when there is none. Fields are short, so eight at a time rather than a call.
const char* find_byte(const char* at, const char* end, char c) {
    constexpr uint64_t ones = 0x0101010101010101;
    const uint64_t pattern = ones * uint8_t(c);
    for (; end - at >= 8; at += 8) {
        // After the xor the byte sought is zero, and the subtraction raises the top bit of a zero
        // byte. A borrow can raise false marks only above a true one, so the lowest mark is right.
        // In `ab,c` the comma sets bit 23, and 23 / 8 is place 2.
        const uint64_t word = tal_load_8(at) ^ pattern, zeros = (word - ones) & ~word & (ones << 7);
        if (zeros) return at + std::countr_zero(zeros) / 8;
    }
    while (at < end && *at != c) ++at;
    return at;
}

std::string_view trimmed(std::string_view s) {
    while (s.starts_with(' ')) s.remove_prefix(1);
    while (s.ends_with(' ')) s.remove_suffix(1);
    return s;
}

// Fields of some lines, column by column, and the columns that they are read into.
class column_maker {
public:
    // Keeps a reference to the fields and views of the rest, all of which must outlive run().
    column_maker(const std::vector<q_field>& fields, std::span<const std::string_view> lines, const char* delimiter)
        : fields(fields), lines(lines), delimiter(delimiter) {}

    ref run() {
        for (const q_field& f : fields) {
            const int64_t n = f.type == TAL_LIST ? 0 : int64_t(lines.size()); // texts are put together at the end
            // A field that is left out gets an empty ref, so that `columns` and `fields` keep the
            // same index.
            columns.push_back(f.type < 0 ? ref() : tal_column_new(f.type, n));
            if (columns.back().failed()) return std::move(columns.back());
        }
        texts.resize(fields.size());
        for (size_t f = 0; f < fields.size(); ++f) {
            // One builder for each task, found by start / tal_task_items. The extra one takes the
            // remainder that does not fill a task. No two tasks share a builder, so they need no
            // lock.
            if (fields[f].type == TAL_LIST) texts[f].resize(lines.size() / tal_task_items + 1);
        }
        const bool whole = parallel_range(int64_t(lines.size()), [&](uint32_t, int64_t start, int64_t end) {
            try {
                read(size_t(start), size_t(end));
            } catch (const std::bad_alloc&) {
                // An exception must not leave a task of the pool, so it is only noted here and
                // becomes an error after all have ended.
                failed = true;
            }
        });
        if (!whole) return q_err(Q_ERR_STOP);
        if (failed) return q_err(Q_ERR_WSFULL);
        ref out = tal_list_new(int64_t(columns.size()));
        for (size_t f = 0; f < fields.size(); ++f) {
            ref& column = columns[f];
            if (!column) continue;
            // Joined in the order of the tasks, which is the order of the lines.
            if (fields[f].type == TAL_LIST) column = text_builder::join(texts[f]);
            else tal_vec_mark_nulls(column);
            if (column.failed()) return std::move(column);
            out = tal_list_push(std::move(out), std::move(column));
        }
        return out;
    }

private:
    static constexpr size_t block = 256; // lines whose fields lie in the cache at once

    void read(size_t start, size_t end) {
        const size_t task = start / tal_task_items;
        std::vector<std::string_view> cells(fields.size() * block);
        std::deque<std::string> unquoted;
        for (; start < end; start += block) {
            const size_t n = std::min(block, end - start);
            // The span begins at the line's own place, and its fields follow at a distance of
            // `block`.
            for (size_t i = 0; i < n; ++i) split(lines[start + i], {cells.data() + i, cells.size() - i}, unquoted);
            for (size_t f = 0; f < fields.size(); ++f) {
                const std::span<std::string_view> column(cells.data() + f * block, n);
                if (fields[f].type == TAL_LIST) {
                    text_builder& to = texts[f][task];
                    for (std::string_view cell : column) to.add(cell);
                } else if (columns[f]) {
                    store(columns[f], start, column);
                }
            }
            // The cells point into these strings, so they may go only when the whole block is
            // stored.
            unquoted.clear();
        }
    }

    void split(std::string_view line, std::span<std::string_view> out, std::deque<std::string>& unquoted) const {
        if (delimiter) return q_split_fields(line, *delimiter, out, block, unquoted);
        for (size_t f = 0; f < fields.size(); ++f) {
            // substr throws for a start behind the end, so the start is held to the line. With
            // offset 8 and width 4 a line of 10 characters gives 2, and one of 5 gives an empty
            // field.
            const size_t from = std::min(size_t(fields[f].offset), line.size());
            out[f * block] = line.substr(from, size_t(fields[f].width));
        }
    }

    void store(tal_t* column, size_t start, std::span<std::string_view> texts) {
        if (column->type == TAL_SYM) {
            int64_t ids[block];
            for (std::string_view& text : texts) text = trimmed(text);
            // Interned a block at a time; `ids` has room because read() passes at most `block`
            // texts. with_ids then copies them in the width that the column uses.
            if (!tal_sym_intern_many(texts.data(), int64_t(texts.size()), ids)) failed = true;
            else
                with_ids(column,
                         [&]<class Id>(type_tag<Id>) { std::copy_n(ids, texts.size(), tal_data<Id>(column) + start); });
        } else {
            const uint32_t width = tal_width(column);
            uint8_t* to = tal_data<uint8_t>(column) + start * width;
            for (std::string_view text : texts) {
                q_tok_item(column->type, text, to);
                to += width;
            }
        }
    }

    const std::vector<q_field>& fields;
    std::span<const std::string_view> lines;
    const char* delimiter;
    std::vector<ref> columns;
    std::vector<std::vector<text_builder>> texts; // by field and task
    std::atomic<bool> failed = false;
};

} // namespace

void q_lines::split(std::string_view text) {
    if (text.empty()) return;
    // Each part finds the lines that end in it. The first of them may begin far before.
    constexpr size_t part = 1 << 20;
    // Rounded up, so that a rest gets a part of its own: 2.5 MiB make 3 parts.
    const size_t parts = (text.size() + part - 1) / part;
    std::vector<size_t> first(parts + 1);
    const auto range = [&](size_t i) { return text.substr(i * part, part); };
    parallel_each(int64_t(parts), [&](uint32_t, int64_t i) {
        const std::string_view bytes = range(size_t(i));
        // Each count is put one place further on, so that the sums below give the index of a
        // part's first line. Counts of 3, 0 and 2 become 0, 3, 3, 5, and the parts can fill
        // `lines` without meeting.
        first[size_t(i) + 1] = size_t(std::count(bytes.begin(), bytes.end(), '\n'));
    });
    for (size_t i = 0; i < parts; ++i) first[i + 1] += first[i];
    // A last line without a line feed is counted by no part. It gets an extra place, filled at the
    // end.
    const bool open_end = text.back() != '\n';
    lines.resize(first[parts] + open_end);
    parallel_each(int64_t(parts), [&](uint32_t, int64_t i) {
        size_t line = first[size_t(i)];
        const size_t last = first[size_t(i) + 1];
        if (line == last) return;
        // Searches back from the byte before this part. If that is a line feed, the line begins
        // exactly with the part.
        const size_t before = i ? text.rfind('\n', size_t(i) * part - 1) : text.npos;
        size_t start = before == text.npos ? 0 : before + 1;
        for (; line < last; ++line) {
            const size_t end = text.find('\n', start);
            lines[line] = without_return(text.substr(start, end - start));
            start = end + 1;
        }
    });
    // Without any line feed rfind answers npos, and npos + 1 is 0: the whole text is the line.
    if (open_end) lines.back() = without_return(text.substr(text.rfind('\n') + 1));
}

void q_lines::join_quoted() {
    size_t kept = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        const auto quotes = [](std::string_view s) { return std::count(s.begin(), s.end(), '"'); };
        // Only odd or even matters, so a doubled quote inside a field changes nothing. `a,"b` and
        // `c",d` have one quote each: the first opens the record, the second closes it. A quote
        // that stays open takes all the lines that are left.
        auto open = quotes(lines[i]) % 2;
        std::string_view record = lines[i];
        if (open) {
            // A deque does not move its strings when it grows, so views of earlier records stay
            // valid. The view of this one is taken after the last append.
            std::string& whole = joined.emplace_back(record);
            while (open && i + 1 < lines.size()) {
                ++i;
                whole.append(1, '\n').append(lines[i]);
                open = (open + quotes(lines[i])) % 2;
            }
            record = whole;
        }
        // `kept` never passes i, so no line is overwritten before it is read.
        lines[kept++] = record;
    }
    lines.resize(kept);
}

ref q_strings_of_lines(std::span<const std::string_view> lines) {
    return make_texts(int64_t(lines.size()), [lines](int64_t i) { return lines[size_t(i)]; });
}

bool q_fields_of(std::string_view letters, std::vector<q_field>* out) {
    for (char letter : letters) {
        const char lower = letter >= 'A' && letter <= 'Z' ? char(letter + 32) : letter;
        const int8_t type = letter == ' ' ? -1 : letter == '*' ? int8_t(TAL_LIST) : q_type_of_char(lower);
        // 0 is the type of a text as well as the answer for an unknown letter, so `*` has to be
        // let through by name. After a false, `out` still holds the fields before that letter.
        if (type == 0 && letter != '*') return false;
        out->push_back({type});
    }
    return true;
}

void q_split_fields(std::string_view line, char delimiter, std::span<std::string_view> out, size_t stride,
                    std::deque<std::string>& unquoted) {
    const char *at = line.data(), *end = at + line.size();
    size_t field = 0;
    // Ends with the line or with the last place in `out`; further fields are ignored.
    for (bool more = true; more && field < out.size(); field += stride) {
        if (at < end && *at == '"') {
            const char* start = ++at;
            std::string* changed = nullptr;
            for (;;) {
                const char* quote = find_byte(at, end, '"');
                const bool doubled = quote + 1 < end && quote[1] == '"';
                if (changed || doubled) {
                    if (!changed) changed = &unquoted.emplace_back();
                    // Copies up to the first quote of a pair and goes on behind the second.
                    // `"a""b"` adds `a"`, then `b`, which gives `a"b`. A field without doubled
                    // quotes remains a view of the line.
                    changed->append(start, quote + doubled);
                    start = quote + 2;
                }
                if (!doubled) {
                    out[field] = changed ? std::string_view(*changed) : std::string_view(start, size_t(quote - start));
                    // With no closing quote find_byte answers `end`, and the field reaches to the
                    // end of the line.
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
        more = at < end;
        // Steps over the delimiter. When it was the last character, `more` still holds, so `a,`
        // gives a second, empty field.
        at += more; // an empty line may have no place in memory
    }
    // The caller uses the same cells for block after block, so places without a field must be
    // emptied or they would show those of an earlier line.
    for (; field < out.size(); field += stride) out[field] = {};
}

ref q_columns_of_lines(const std::vector<q_field>& fields, std::span<const std::string_view> lines,
                       const char* delimiter) {
    return column_maker(fields, lines, delimiter).run();
}
