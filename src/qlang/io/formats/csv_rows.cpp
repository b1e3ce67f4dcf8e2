// Rows of a schema that is fixed. A record that is written as it should be is cut by looking only at its delimiters,
// quotes and line ends, found 64 bytes at a time; the others, and those that break a rule, go through csv_text.h. The
// cells of some hundred rows are then converted column by column.
#include <algorithm>
#include <bit>

#include "qlang/io/formats/csv_reader.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace {

// Finds the bytes that can mean something.
class special_bytes {
public:
    // Line feeds are looked for in any case. A place in `others` that the dialect has no use for
    // repeats the delimiter, so it adds no matches.
    special_bytes(const csv_dialect& d, const char* end) : end(end) {
        const char delimiter = d.single_column ? '\n' : d.delimiter;
        const char wanted[] = {'\r', delimiter, d.quoting ? d.quote : delimiter, d.comment ? d.comment : delimiter};
        std::copy_n(wanted, 4, others);
    }

    // The first at or behind `from`, `end` without one.
    const char* next(const char* from) {
        // A `from` within the block looked at last is answered from `found`. With bits 5 and 20
        // set and `from` at byte 6, the shift leaves bit 14, and 6 + 14 is byte 20 again. Any
        // other `from` gives 64 or more, one before the block by wrapping round, and starts a new
        // block.
        const size_t into = size_t(from - block);
        if (into < 64) {
            if (const uint64_t left = found >> into) return from + std::countr_zero(left);
            from = block + 64;
        }
        for (; from < end; from += 64) {
            block = from;
            found = end - from >= 64 ? look(from) : look_at_rest(from);
            if (found) return from + std::countr_zero(found);
        }
        return end;
    }

private:
    uint64_t look(const char* at) const {
        uint64_t out = 0;
#if defined(__SSE2__)
        const __m128i line = _mm_set1_epi8('\n'), a = _mm_set1_epi8(others[0]), b = _mm_set1_epi8(others[1]),
                      c = _mm_set1_epi8(others[2]), d = _mm_set1_epi8(others[3]);
        for (int i = 0; i < 4; ++i) {
            const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at) + i);
            const __m128i first = _mm_or_si128(_mm_cmpeq_epi8(bytes, a), _mm_cmpeq_epi8(bytes, b)),
                          second = _mm_or_si128(_mm_cmpeq_epi8(bytes, c), _mm_cmpeq_epi8(bytes, d)),
                          all = _mm_or_si128(_mm_or_si128(first, second), _mm_cmpeq_epi8(bytes, line));
            // Each 16 bytes give 16 bits, put at their place so that bit i of `out` stands for
            // byte i of the block.
            out |= uint64_t(uint16_t(_mm_movemask_epi8(all))) << 16 * i;
        }
#else
        for (int i = 0; i < 64; ++i)
            out |= uint64_t(at[i] == '\n' || std::find(others, others + 4, at[i]) != others + 4) << i;
#endif
        return out;
    }
    // The copy keeps `look` from reading behind `end`. The mask takes away bits of the padding,
    // which would match if the dialect used a zero byte; with 3 bytes left it is binary 111. `n`
    // is below 64 here, so the shift is defined.
    uint64_t look_at_rest(const char* at) const {
        char padded[64] = {};
        const size_t n = size_t(end - at);
        std::copy_n(at, n, padded);
        return look(padded) & ((uint64_t(1) << n) - 1);
    }

    const char* end;
    const char* block = nullptr;
    uint64_t found = 0;
    char others[4];
};

} // namespace

// Reads one stretch of text into one piece of the table.
class csv_worker {
public:
    // Needs at least one kept column, which freeze makes sure of. With 20'000 kept columns a block
    // has no more than 52 rows, so the cells stay at about a million however wide the table is.
    csv_worker(const csv_reader& reader, table_piece& out)
        : r(reader), d(reader.o.dialect), out(out),
          block(std::clamp<size_t>(most_cells / reader.kept.size(), 1, most_rows)), cells(reader.kept.size() * block) {}

    // Records that begin before `limit`. Answers where the one behind them begins, or the one that the text cuts off.
    const char* read(const char* at, const char* limit, const char* end, bool final) {
        // Reading may go on behind `limit` up to `end`, because a record belongs whole to the part
        // in which it begins.
        special_bytes marks(d, end);
        expect(size_t(limit - at));
        while (at < limit && !broken && !tal_interrupted()) {
            // Both ways of reading write their cells at index `count`, so there must be room for
            // one more row first.
            if (count == block) flush();
            if (const char* next = read_well_formed(marks, at, end)) {
                at = next;
                continue;
            }
            const std::string_view rest(at, size_t(end - at));
            const csv_record record = csv_next_record(d, rest, final);
            // The text ends inside this record. `at` stays at its beginning, which tells the
            // caller where to go on.
            if (!record.next) break;
            read_record(rest.substr(0, record.length), line);
            line += 1 + count_line_ends(rest.substr(0, record.length));
            at += record.next;
        }
        return at;
    }

    // Short rows of a wide table fill more cells than they have characters; beyond this it is an attack, or a mistake.
    void expect(size_t bytes) {
        // Up to 5'000 bytes the fixed 500'000 cells hold; a stretch of 1 MiB may be padded with
        // 104'857'600.
        constexpr size_t always = 500'000, for_each_byte = 100;
        most_padding = std::max(always, for_each_byte * bytes);
    }

    // Any record at all.
    void read_record(std::string_view record, int64_t at_line) {
        if (record.empty() || (d.comment && record[0] == d.comment)) return;
        // Asked here too, since read_staged calls this without going through `read`.
        if (count == block) flush();
        csv_fault fault = nullptr;
        // A split that succeeds may still leave a fault. Such a row is kept, and flush notes the
        // fault beside it.
        if (!csv_split(d, record, fields, texts, &fault)) return refuse({record, at_line}, 0, fault);
        const size_t columns = r.columns.size();
        if (fields.size() > columns) return refuse({record, at_line}, 0, "toomanycolumns");
        const bool padded = fields.size() < columns;
        if (padded && !r.o.null_padding) return refuse({record, at_line}, 0, "toofewcolumns");
        padding += columns - fields.size();
        // Set directly and not through `refuse`, so it ends the read even where bad rows are
        // dropped.
        if (padding > most_padding) return void(broken = {at_line, 0, "far more cells than characters", {}});
        for (size_t k = 0; k < columns; ++k) {
            const int64_t slot = r.columns[k].slot;
            if (slot < 0) continue;
            std::string_view& cell = cells[size_t(slot) * block + count];
            cell = k < fields.size() ? csv_cell(d, fields[k], r.columns[k].letter == 'c') : std::string_view();
        }
        records[count++] = {record, at_line, fault, padded};
    }

    // Converts the cells that were cut so far.
    void flush() {
        // Works in two passes. First the columns that have a `read` convert their cells into room
        // behind what the piece holds, and rows with a bad cell are marked. When those rows are
        // out, the second pass adds the rest to each column: text and symbols from the cells, the
        // others by counting what was converted. So all columns of the piece grow by the same
        // rows.
        if (!count) return;
        std::fill_n(failed, count, uint8_t(0));
        bool any_failed = false;
        for (size_t slot = 0; slot < r.kept.size(); ++slot) {
            const csv_reader::kept_column& c = r.kept[slot];
            if (!c.read) continue;
            uint8_t* to = out.columns[slot].room<uint8_t>(int64_t(count * c.width));
            uint8_t bad[most_rows];
            std::fill_n(bad, count, uint8_t(0));
            c.read(r.o.formats, &cells[slot * block], int64_t(count), to, bad);
            if (!std::count(bad, bad + count, 1)) continue;
            any_failed = true;
            for (size_t i = 0; i < count; ++i) {
                // A row is refused once, for the first kept column that fails: if its second and
                // third do not convert, the reject names the second.
                if (bad[i] && !failed[i]) refuse(records[i], c.name, "cast");
                failed[i] |= bad[i];
            }
        }
        const size_t kept = any_failed ? drop_failed() : count;
        for (size_t slot = 0; slot < r.kept.size(); ++slot) {
            if ((slot & 1023) == 1023 && tal_interrupted()) return;
            const csv_reader::kept_column& c = r.kept[slot];
            column_piece& to = out.columns[slot];
            const std::string_view* cell = &cells[slot * block];
            if (c.letter == '*') {
                for (size_t i = 0; i < kept; ++i) to.add_text(cell[i]);
            } else if (c.letter == 's') {
                to.add_symbols(cell, kept);
            } else {
                to.grew(int64_t(kept), c.width);
            }
        }
        for (size_t i = 0; i < kept; ++i) {
            if (records[i].padded) note(records[i], 0, "padded");
            if (records[i].fault) note(records[i], 0, records[i].fault);
        }
        out.rows += int64_t(kept);
        count = 0;
        // Not earlier, for cells with doubled quotes look into these strings.
        texts.clear();
    }

    std::optional<q_loader_reject> broken; // the first bad row, where those are not to be dropped
    // Begins at 0 in each part, as the parts before it are still being read. read_between adds the
    // reader's own count when it takes the parts in order.
    int64_t line = 0;                      // line ends so far
    std::vector<q_loader_reject> rejects;

private:
    static constexpr size_t most_rows = column_piece::most_symbols, most_cells = 1 << 20;
    struct row_record {
        std::string_view text;
        int64_t line;
        csv_fault fault = nullptr; // that it has though it is kept
        bool padded = false;
    };

    // The next record, or null when it takes a closer look.
    const char* read_well_formed(special_bytes& marks, const char* at, const char* end) {
        // Null may come after some cells of the row were already written. That does no harm:
        // `count` is raised only at the end, so read_record or the next row writes over them.
        const char* field = at;
        const size_t columns = r.columns.size();
        bool holds_line_ends = false;
        for (size_t k = 0; k < columns; ++k) {
            const char* stop;
            csv_field now;
            if (d.quoting && field < end && *field == d.quote) {
                if (d.quote != d.escape) return nullptr;
                bool doubled = false;
                // Passes over delimiters and line ends until a quote that is not doubled. In
                // "a""b", the quotes at 2 and 3 are a pair, the one at 5 closes the field, and the
                // text between becomes a"b. The byte behind a quote decides what it is, so one at
                // the very end of the text is left to the closer look.
                for (stop = marks.next(field + 1); stop + 1 < end; stop = marks.next(stop + 1)) {
                    holds_line_ends |= is_line_end(*stop);
                    if (*stop != d.quote) continue;
                    if (stop[1] != d.quote) break;
                    doubled = true;
                    ++stop;
                }
                if (stop + 1 >= end) return nullptr;
                now = {{field + 1, size_t(stop - field - 1)}, true};
                if (doubled) now.text = without_doubled(now.text);
                ++stop;
                if (*stop != d.delimiter && !is_line_end(*stop)) return nullptr;
            } else {
                stop = marks.next(field);
                // No line end in sight: whether the record is complete depends on `final`, which
                // csv_next_record is told.
                if (stop == end) return nullptr;
                now.text = {field, size_t(stop - field)};
            }
            const bool last = k + 1 == columns;
            // Too few or too many fields, a quote inside a bare field and a comment sign at the
            // start of a record all show here as the wrong byte.
            if (last ? !is_line_end(*stop) : *stop != d.delimiter) return nullptr;
            if (const int64_t slot = r.columns[k].slot; slot >= 0)
                cells[size_t(slot) * block + count] = csv_cell(d, now, r.columns[k].letter == 'c');
            field = stop + 1;
        }
        const char* stop = field - 1;
        // Happens only with one column; with more, the first field must have ended at a delimiter.
        // The closer look then drops the empty record.
        if (stop == at) return nullptr; // an empty record is none
        // A line feed behind a carriage return belongs to the same line end. When the text stops
        // between them that can't be known yet.
        if (*stop == '\r') {
            if (field == end) return nullptr;
            field += *field == '\n';
        }
        records[count++] = {{at, size_t(stop - at)}, line};
        line += 1 + (holds_line_ends ? count_line_ends({at, size_t(stop - at)}) : 0);
        return field;
    }

    std::string_view without_doubled(std::string_view s) {
        std::string& out = texts.emplace_back();
        for (size_t i = 0; i < s.size(); ++i) {
            out += s[i];
            // Quotes come here only in pairs, since the caller stops at a single one; the second
            // of each is passed over.
            i += s[i] == d.quote;
        }
        return out;
    }

    // Moves the rows that are kept together; answers how many there are.
    size_t drop_failed() {
        // Moves rows down in place. `kept` is never ahead of `i`, so no row is written over before
        // it was looked at: if row 1 of four fails, row 2 goes to 1, row 3 to 2, and the answer is
        // 3.
        size_t kept = 0;
        for (size_t i = 0; i < count; ++i) {
            if (failed[i]) continue;
            records[kept] = records[i];
            for (size_t slot = 0; slot < r.kept.size(); ++slot) {
                const uint32_t width = r.kept[slot].width;
                cells[slot * block + kept] = cells[slot * block + i];
                if (!r.kept[slot].read) continue;
                // The same place that flush converted into, because the column has not grown
                // since.
                uint8_t* items = out.columns[slot].room<uint8_t>(0);
                std::copy_n(items + i * width, width, items + kept * width);
            }
            ++kept;
        }
        return kept;
    }

    void note(const row_record& row, int64_t column, csv_fault error) {
        rejects.push_back({row.line, column, error, std::string(row.text)});
    }
    void refuse(const row_record& row, int64_t column, csv_fault error) {
        if (r.o.drops_bad_rows()) note(row, column, error);
        else if (!broken || row.line < broken->line) broken = {row.line, column, error, {}};
    }

    const csv_reader& r;
    const csv_dialect& d;
    table_piece& out;

    const size_t block;                  // rows whose cells are converted together: fewer where they are very wide
    // The cell of row i in slot s is at s * block + i. It is a view into the text or into `texts`,
    // so both must stay until the flush.
    std::vector<std::string_view> cells; // column by column
    row_record records[most_rows];
    uint8_t failed[most_rows];
    size_t count = 0;
    size_t padding = 0, most_padding = 0; // cells that rows lacked
    std::vector<csv_field> fields;
    // A deque, because views point to its strings and adding others must not move them.
    std::deque<std::string> texts;
};

namespace {

// Cuts text where records seem to begin: behind line ends with an even number of quotes before them. Where quotes are
// used in another way the guess may be wrong; whoever reads up to such a place sees it.
std::vector<size_t> likely_starts(const csv_dialect& d, std::string_view text, int64_t parts) {
    const size_t part = text.size() / size_t(parts) + 1;
    std::vector<uint8_t> odd(size_t(parts), 0);
    if (d.quoting && parts > 1) {
        (void)parallel_each(parts, [&](uint32_t, int64_t i) {
            const std::string_view stretch = text.substr(std::min(size_t(i) * part, text.size()), part);
            odd[size_t(i)] = uint8_t(q_count_char(stretch, d.quote) & 1);
        });
    }
    std::vector<size_t> starts{0};
    bool inside = false;
    for (int64_t i = 1; i < parts; ++i) {
        // Tells whether a stretch begins inside quotes, from all the quotes before it. With 3, 2
        // and 1 quotes in the first three stretches, the second and third begin inside (3 and 5
        // before them), the fourth outside (6).
        inside ^= odd[size_t(i) - 1];
        bool quoted = inside;
        size_t at = std::min(size_t(i) * part, text.size());
        for (; at < text.size() && (text[at] != '\n' || quoted); ++at) quoted ^= d.quoting && text[at] == d.quote;
        // Starts never go back. A record longer than a stretch gives equal starts, and the part
        // between them is empty.
        starts.push_back(std::max(std::min(at + 1, text.size()), starts.back()));
    }
    starts.push_back(text.size());
    return starts;
}

} // namespace

// Reads all parts at once from their guessed starts, then goes through them in order. A guess was
// right if the part before stopped exactly there. With starts 0, 100 and 200, when the first part
// stops at 130, the second is thrown away and read again from 130 to 200. Pieces are appended only
// after every part has passed, so a failure adds no rows to the table.
template <class Fetch>
failure csv_reader::read_between(std::span<const size_t> starts, size_t* at, Fetch&& fetch) {
    const size_t parts = starts.size() - 1;
    std::vector<table_piece> pieces = table.pieces(int64_t(parts));
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    std::vector<csv_worker> workers;
    workers.reserve(parts);
    for (table_piece& piece : pieces) workers.emplace_back(*this, piece);
    std::vector<size_t> stops(parts, 0);
    std::vector<failure> problems(parts);
    const auto work = [&](size_t i, size_t from, uint32_t thread) {
        std::string_view text;
        bool final = false;
        // An empty part, or one that the record before runs over, stops where it began.
        stops[i] = from;
        if (from >= starts[i + 1]) return;
        problems[i] = fetch(from, starts[i + 1], thread, &text, &final);
        const char *begin = text.data(), *end = begin + text.size();
        const char* limit = begin + std::min(starts[i + 1] - from, text.size());
        stops[i] += size_t(workers[i].read(begin, limit, end, final) - begin);
        // Must come before the thread takes another part, whose text may be read into the memory
        // that these cells look at.
        workers[i].flush();
    };
    const bool whole =
        parallel_each(int64_t(parts), [&](uint32_t thread, int64_t i) { work(size_t(i), starts[size_t(i)], thread); });
    if (!whole || tal_interrupted()) return q_err(Q_ERR_STOP);

    size_t tried = 0; // a record that goes on and on is looked at again only when there is twice as much of it
    for (size_t i = 0; i < parts; ++i) {
        if (*at != starts[i]) {
            ++wrong_guesses;
            pieces[i] = std::move(table.pieces(1)[0]);
            if (tal_interrupted()) return q_err(Q_ERR_STOP);
            // A worker has references and a const member and can't be assigned, so a new one is
            // built in its place. Its piece is replaced first, also in place, for the worker
            // refers to it.
            std::destroy_at(&workers[i]);
            std::construct_at(&workers[i], *this, pieces[i]);
            const size_t there = starts[i + 1] - std::min(*at, starts[i + 1]);
            stops[i] = *at;
            if (there >= 2 * tried || i + 1 == parts) work(i, *at, 0);
            tried = stops[i] == *at ? std::max(there, tried) : 0;
        }
        *at = stops[i];
        // Problems wait until here so that the first in the order of the text is told, whichever
        // thread was done first.
        if (problems[i]) return std::move(problems[i]);
        if (workers[i].broken) {
            // By now `line` is the line on which this part begins, as the parts before it have
            // been added.
            workers[i].broken->line += line;
            return q_loader_refusal(*workers[i].broken);
        }
        take_rejects(workers[i].rejects, line);
        line += workers[i].line;
    }
    return table.append(pieces);
}

failure csv_reader::read_rows(std::string_view text, bool final, size_t* consumed) {
    constexpr size_t least = 1 << 17;
    const int64_t threads = tal_pool_threads();
    // One part for each 128 KiB, so 1 MiB makes 8, up to 16 for each thread. More parts than
    // threads even out the work. One thread reads all in one part.
    const int64_t parts = std::clamp<int64_t>(int64_t(text.size() / least), 1, threads == 1 ? 1 : 16 * threads);
    *consumed = 0;
    return read_between(likely_starts(o.dialect, text, parts), consumed,
                        [&](size_t from, size_t, uint32_t, std::string_view* out, bool* is_final) {
                            *out = text.substr(from);
                            *is_final = final;
                            return failure();
                        });
}

failure csv_reader::read_rest(const q_text_source& source, size_t* at) {
    std::vector<size_t> starts;
    // These cuts take no notice of quotes, so they are right only while cells have no line ends.
    if (failure problem = source.cut(
            *at, [](char c) { return c == '\n'; }, &starts))
        return problem;
    std::vector<text_buffer> memories(tal_pool_made() + 1);
    const size_t parts = starts.size() - 1, at_once = tal_pool_threads() == 1 ? 2 : 16 * tal_pool_threads();
    wrong_guesses = 0;
    for (size_t done = 0; done < parts && !lines_in_cells;) {
        const size_t n = std::min(at_once, parts - done);
        failure problem =
            read_between(std::span(starts).subspan(done, n + 1), at,
                         [&](size_t from, size_t to, uint32_t thread, std::string_view* out, bool* is_final) {
                             *is_final = to == source.size();
                             // The text asked for ends at `to`. A record that goes on behind it is
                             // left, and the next part is read again from where that record
                             // begins.
                             return source.read(from, to - from, memories[thread], out);
                         });
        if (problem) return problem;
        done += n;
        // Some wrong guesses are put up with, as each costs a second read on one thread. After 32
        // parts the eleventh ends this way of reading, and read_all goes on with stretches that
        // are cut by their quotes. The rows so far are right and stay.
        lines_in_cells = wrong_guesses > 2 + done / 4;
    }
    return {};
}

failure csv_reader::read_staged(std::string_view text) {
    std::vector<table_piece> piece = table.pieces(1);
    if (tal_interrupted()) return q_err(Q_ERR_STOP); // with very many columns this and what was before take their time
    csv_worker worker(*this, piece[0]);
    worker.expect(text.size());
    // `text` must begin where it did when the records were staged. Their lines are already those
    // of the whole text and `line` has passed them, so neither is added to here.
    for (const staged_record& record : staged) worker.read_record(text.substr(record.at, record.length), record.line);
    worker.flush();
    if (worker.broken) return q_loader_refusal(*worker.broken);
    take_rejects(worker.rejects, 0);
    staged.clear();
    return table.append(piece);
}

void csv_reader::take_rejects(std::vector<q_loader_reject>& more, int64_t lines_before) {
    // Flushing notes bad cells column by column, and later than rows refused while cutting, so the
    // lines come out of order. Being stable, the sort keeps several notes on one row as they were
    // made.
    std::stable_sort(more.begin(), more.end(),
                     [](const q_loader_reject& a, const q_loader_reject& b) { return a.line < b.line; });
    for (q_loader_reject& reject : more) {
        reject.line += lines_before;
        delivery.rejects.push_back(std::move(reject));
    }
}
