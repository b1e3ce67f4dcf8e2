// JSON documents and JSON Lines as tables. The first records give the columns; then all threads read records, each into
// a piece of the table. What has no type, such as objects within records, is kept as JSON until all of it is there.
#include <algorithm>

#include "qlang/io/formats/json_worker.h"
#include "qlang/run/q_env.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

using namespace yyjson;

namespace {

// Turns a JSON source into a table, or just into the names and letters of its columns when `info`
// is set. A json_reader takes the parsed options, finds out how the text is framed, settles one
// schema on a sample and has workers fill pieces, which are joined in source order. The workers
// share that schema, so it may change between passes but not during one. A pass may give up or
// raise `needs_values`, and reading then starts over, so each pass clears what the last one left.
// Raw values point into documents that must live until `finish` is done.
failure read_step(const tal_t* x, json_options& o) {
    if (!x || (x->type != -TAL_SYM && x->type != -TAL_I64)) return q_err(Q_ERR_TYPE);
    o.path.push_back({x->type == -TAL_SYM, x->i64});
    return {};
}

const q_loader_option<json_options> option_table[] = {
    {"format",
     [](json_options& o, tal_t* x) -> failure {
         if (x->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
         const std::string_view name = tal_sym_text(x->i64);
         if (name == "auto") o.framing = q_json_framing::automatic;
         else if (name == "array") o.framing = q_json_framing::document;
         else if (name == "newline_delimited") o.framing = q_json_framing::lines;
         else return q_err(Q_ERR_NYI);
         return {};
     }},
    {"records",
     [](json_options& o, tal_t* x) -> failure {
         // No value stands for "auto": `settle` then expands records into columns exactly if each
         // sampled value is an object.
         o.expand.reset();
         if (x->type == -TAL_SYM && tal_sym_text(x->i64) == "auto") return {};
         bool expand = false;
         failure problem = q_option_flag(x, &expand);
         o.expand = expand;
         return problem;
     }},
    {"sample_size", [](json_options& o, tal_t* x) { return q_option_number(x, 1, &o.sample_size); }},
    {"path",
     [](json_options& o, tal_t* x) -> failure {
         // A path replaces what was there. A negative type is an atom and makes a path of one
         // step; a vector or list gives one step per item, so a symbol and then the number 0 means
         // that key and then the first item of its array.
         o.path.clear();
         if (x->type < 0) return read_step(x, o);
         if (x->type != TAL_SYM && x->type != TAL_I64 && x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
         for (int64_t i = 0; i < x->len; ++i) {
             // The ref holds the item while it is looked at. `read_step` copies the symbol id or
             // index out, so the path keeps no pointer into the option value.
             const ref step = collection_elem(x, i);
             if (failure problem = read_step(step, o)) return problem;
         }
         return {};
     }},
    {"ignore_errors", [](json_options& o, tal_t* x) { return q_option_flag(x, &o.ignore_errors); }},
    {"store_rejects", [](json_options& o, tal_t* x) { return q_option_flag(x, &o.store_rejects); }},
    {"null_padding", [](json_options& o, tal_t* x) { return q_option_flag(x, &o.null_padding); }},
    {"rejects_table",
     [](json_options& o, tal_t* x) {
         // Naming the table for rejects also turns the storing on, without `store_rejects` being
         // given as well.
         o.store_rejects = true;
         return q_option_name(x, &o.rejects_table);
     }},
    {"xcol", [](json_options& o, tal_t* x) { return q_option_xcol(x, &o.xcol); }},
    {"dateformat", [](json_options& o, tal_t* x) { return q_option_format(x, false, &o.formats.date); }},
    {"timestampformat", [](json_options& o, tal_t* x) { return q_option_format(x, true, &o.formats.timestamp); }},
};

// Moves *x down the path in place; an empty path leaves it alone. A value of the wrong kind for a
// step is a type error, a missing key or index a domain error. A negative index becomes a huge
// size_t and so is missing too. *x must not be null on entry, as the kind tests read through it.
failure select_path(const std::vector<json_step>& path, yyjson_val** x) {
    for (const json_step& step : path) {
        if (step.by_key ? !unsafe_yyjson_is_obj(*x) : !unsafe_yyjson_is_arr(*x)) return q_err(Q_ERR_TYPE);
        const std::string_view key = step.by_key ? tal_sym_text(step.at) : "";
        *x = step.by_key ? yyjson_obj_getn(*x, key.data(), key.size()) : yyjson_arr_get(*x, size_t(step.at));
        if (!*x) return q_err(Q_ERR_DOMAIN);
    }
    return {};
}

// Each byte below '!' counts as blank, so control characters go as well as spaces. The cast
// matters where char is signed: bytes of UTF-8 from 0x80 up would otherwise be negative and get
// cut off.
std::string_view without_blanks(std::string_view s) {
    while (!s.empty() && uint8_t(s.front()) < '!') s.remove_prefix(1);
    while (!s.empty() && uint8_t(s.back()) < '!') s.remove_suffix(1);
    return s;
}

// Memory for one small document after the other.
class document_memory {
public:
    // Starts the pool anew in the same buffer, so the document read before must be gone by the
    // next call. The answer is null for text over `largest` or when the pool cannot be set up; the
    // caller hands that null on in place of an allocator.
    const yyjson_alc* for_text(size_t n) {
        if (n > largest) return nullptr;
        const size_t needed = yyjson_read_max_memory_usage(n, YYJSON_READ_STOP_WHEN_DONE);
        // Grows to twice the need, so that slightly longer lines do not allocate each time: a need
        // of 3000 bytes makes 6000, which still serves a later need of 5000. Nothing is copied, as
        // the old document is done with.
        if (size < needed) bytes.reset(new char[size = 2 * needed]);
        return yyjson_alc_pool_init(&pool, bytes.get(), size) ? &pool : nullptr;
    }

private:
    static constexpr size_t largest = 1 << 16;
    std::unique_ptr<char[]> bytes;
    size_t size = 0;
    yyjson_alc pool;
};

// One read of one source. `read_once` may run twice on the same object, first line by line through
// an array and then on the whole document, so state that it leaves behind has to be reset in
// between.
class json_reader {
public:
    json_reader(json_options options, q_loader_sink sink, tal_t* types)
        : o(std::move(options)), sink(std::move(sink)), types(types) {}

    // An array that has an item on each line is read line by line too. Where it turns out to be written in another way,
    // or has columns without a type, the whole document is read after all.
    ref read(tal_t* from, bool info) {
        if (failure problem = source.open(from)) return problem;
        // The attempt is left out with a path, since the records then lie deeper than the outer
        // array, and when bad records are dropped, since `each_value` ends the reading at the
        // first bad item of an array.
        if (o.framing != q_json_framing::lines && o.path.empty() && !o.drops_bad_records()) {
            if (failure problem = source.more(1 << 20, 0)) return problem;
            const std::string_view text = without_blanks(tal_text_after_mark(source.text()));
            std::string_view line = without_blanks(text.substr(0, text.find('\n')));
            // With the bracket alone on its line the next line is tested. The search starts at 2
            // to pass the newline right behind the bracket.
            if (line == "[") line = without_blanks(text.substr(1, text.find('\n', 2)));
            else if (line.starts_with('[')) line.remove_prefix(1);
            // For a first line `[{"a":1},` the bracket and the comma go, and `{"a":1}` must be a
            // document by itself. An array with a single item has no comma there and is read
            // whole.
            in_array = text.starts_with('[') && line.ends_with(',') && json_document(line.substr(0, line.size() - 1));
            source.rewind();
        }
        if (in_array) {
            ref answer = read_once(info);
            // Three outcomes are final: everything was read, so a failure lies with the target;
            // the columns were all that was asked for; or the user stopped it. Anything else may
            // be due to the layout of the lines, and the whole document decides.
            if (all_read || (info && !answer.failed()) || q_err_is(answer, Q_ERR_STOP)) return answer;
            in_array = needs_values = false;
            schema = {};
            ignored.clear();
            source.rewind();
        }
        return read_once(info);
    }

private:
    ref read_once(bool info) {
        bool by_line = in_array || o.framing == q_json_framing::lines;
        if (!by_line && o.framing == q_json_framing::automatic) {
            if (failure problem = look_for_lines(&by_line)) return problem;
        }
        std::vector<yyjson_val*> records;
        // `records`, and later `raw`, point into this document. It is declared at this level so
        // that it outlives the call of `finish` below.
        std::optional<json_document> document;
        if (!by_line) {
            // One byte more than the size asks for the source to its end, as a document can be
            // judged only as a whole.
            if (failure problem = source.more(source.size() + 1, 0)) return problem;
            document.emplace(tal_text_after_mark(source.text()));
            if (!*document && o.framing == q_json_framing::document) return q_err(Q_ERR_PARSE);
            // Under automatic framing, text that is no single document gets a second chance as
            // lines; `settle_lines` reports the error if it is not that either.
            by_line = !*document;
        }
        if (!by_line) {
            yyjson_val* root = document->root();
            if (failure problem = select_path(o.path, &root)) return problem;
            if (unsafe_yyjson_is_obj(root)) {
                records.push_back(root);
            } else if (unsafe_yyjson_is_arr(root)) {
                yyjson_val* item = unsafe_yyjson_get_first(root);
                // The count steers the loop, so the first-item pointer of an empty array is not
                // followed. Stepping by get_next passes over whatever is nested in an item.
                for (size_t i = unsafe_yyjson_get_len(root); i-- > 0; item = unsafe_yyjson_get_next(item))
                    records.push_back(item);
            } else {
                return q_err(Q_ERR_TYPE);
            }
            if (failure problem = settle({records.data(), std::min(records.size(), size_t(o.sample_size))}))
                return problem;
        } else if (failure problem = settle_lines()) {
            return problem;
        }

        std::vector<int64_t> names;
        std::string letters;
        // Columns with a blank letter are left out of the table. From here on the builder counts
        // only the others, while `schema.columns` and `raw` still count all; `finish` brings the
        // two counts together.
        for (const q_loader_column& c : schema.columns) {
            if (c.letter == ' ') continue;
            names.push_back(c.name);
            letters += c.letter;
        }
        if (info) return q_loader_types_dict(names, letters);
        // Raw values need their documents kept, and this failure makes `read` turn to the whole
        // document instead. The test comes after the `info` answer, which needs no values.
        if (in_array && std::count(schema.is_raw.begin(), schema.is_raw.end(), true)) return q_err(Q_ERR_PARSE);

        // May run twice, so it begins with a new builder and empty lists; otherwise rows and
        // rejects of a pass that was given up would appear again.
        const auto read_all = [&] {
            std::string kinds = letters;
            std::replace(kinds.begin(), kinds.end(), '*', '?');
            table = table_builder(names, kinds);
            rejects.clear();
            raw.assign(schema.columns.size(), {});
            kept.clear();
            return by_line ? read_lines() : read_records(records);
        };
        failure problem = read_all();
        // Some worker met a value that its column could not take as things stood. All '*' columns
        // become raw, also those whose sample was just text, and the reading is repeated. The flag
        // is not looked at after that, so there is one repeat at most.
        if (!problem && needs_values) {
            if (in_array) return q_err(Q_ERR_PARSE);
            for (size_t k = 0; k < schema.columns.size(); ++k) schema.is_raw[k] = schema.columns[k].letter == '*';
            needs_values = false;
            problem = read_all();
        }
        if (problem) return problem;

        // Set before anything goes to the sink: if `read` started over after a failure there, rows
        // might be delivered twice.
        all_read = true;
        // Counted before `finish` takes the table out of the builder.
        const int64_t rows = table.rows();
        const ref batch = finish();
        if (batch.failed()) return batch.share();
        const ref refused = q_loader_rejects(rejects, 0, "record");
        if (refused.failed()) return refused.share();
        ref answer = batch.share();
        if (sink.kind != sink.TABLE) {
            if (failure no = q_loader_sink_emit(sink, batch, refused, 0, rows)) return no;
            answer = q_loader_summary(rows, int64_t(rejects.size()), 1, ignored, q_loader_types_dict(names, letters));
        }
        // Comes after the sink has accepted the rows, so a failed delivery stores no rejects.
        if (o.store_rejects) {
            if (failure no = q_loader_store_rejects(o.rejects_table, refused)) return no;
        }
        return answer;
    }

    // A first line that is a whole value, with more behind it: then the text is no single document.
    failure look_for_lines(bool* found) {
        std::string_view text;
        // The window doubles from 1 MiB until a newline shows up inside the text. As blanks at
        // both ends are cut first, the newline behind a lone `{"a":1}` does not count, and that
        // text stays a single document.
        for (size_t want = 1 << 20; text.find('\n') == text.npos && !source.ended(); want *= 2) {
            if (failure problem = source.more(want, 0)) return problem;
            text = without_blanks(tal_text_after_mark(source.text()));
        }
        const size_t end = text.find('\n');
        *found = end != text.npos && json_document(text.substr(0, end));
        return {};
    }

    // Calls f(value, line, text) for the values of some lines; null for text that is none. Lines that `quick` has read
    // are done with.
    template <class Quick, class F>
    failure each_value(std::string_view text, bool last, int64_t line, document_memory* memory,
                       std::vector<json_document>* keep, Quick&& quick, F&& f) const {
        // `line` goes up for blank lines and for those `quick` has taken too, so that the numbers
        // in rejects are those of the text.
        for (; !text.empty(); ++line) {
            const size_t end = std::min(text.find('\n'), text.size());
            std::string_view rest = without_blanks(text.substr(0, end));
            text.remove_prefix(std::min(end + 1, text.size()));
            if (in_array && !rest.empty()) { // a comma behind each item but the last
                // Faulty when both sides agree: a comma behind the last item, or none behind an
                // earlier one. An item is the last if this text ends the source and only blanks
                // follow, so blank lines before the closing bracket do no harm.
                if (rest.ends_with(',') == (last && without_blanks(text).empty())) return q_err(Q_ERR_PARSE);
                if (rest.ends_with(',')) rest = without_blanks(rest.substr(0, rest.size() - 1));
                if (rest.empty()) return q_err(Q_ERR_PARSE);
            }
            if (quick(rest)) continue;
            while (!rest.empty()) {
                // Stops after one value, so a line `{"a":1} {"a":2}` gives two records with the
                // same line number. `length` tells where the next one begins.
                json_document document(rest, YYJSON_READ_STOP_WHEN_DONE,
                                       memory ? memory->for_text(rest.size()) : nullptr);
                const std::string_view own = document ? rest.substr(0, document.length()) : rest;
                yyjson_val* value = document ? document.root() : nullptr;
                // An array is no record here. The line's own carriage return was trimmed before,
                // so one that is still there lies within the value, and the text is refused.
                if (value && (unsafe_yyjson_is_arr(value) || own.find('\r') != own.npos)) value = nullptr;
                if (value) {
                    if (failure problem = select_path(o.path, &value)) return problem;
                }
                if (in_array && (!value || own.size() != rest.size())) return q_err(Q_ERR_PARSE);
                // With `keep` the document lives on for the sake of raw values. Without it the
                // document ends with this round, and its memory is used again, so f must be done
                // with the value when it returns.
                if (value && keep) keep->push_back(std::move(document));
                // A false answer ends the walk as a success; the caller has to look at its own
                // flags to learn why.
                if (!f(value, line, value ? own : rest)) return {};
                // There is no telling where the next value would begin after a bad one, so the
                // rest of the line is refused with it.
                if (!value) break;
                rest = without_blanks(rest.substr(own.size()));
            }
        }
        return {};
    }

    // The whole lines that are there, without the brackets around an array.
    std::string_view stretch_of_lines(bool first) {
        std::string_view text = source.text();
        if (first) text = tal_text_after_mark(text);
        // Cuts off the unfinished last line. With no newline at all, npos + 1 wraps to 0 and the
        // stretch is empty; the search for the bracket below relies on the same wrap to remove
        // nothing.
        if (!source.ended()) text = text.substr(0, text.rfind('\n') + 1);
        if (!in_array) return text;
        if (first) text.remove_prefix(std::min(text.find('[') + 1, text.size()));
        if (!source.ended()) return text;
        while (!text.empty() && uint8_t(text.back()) < '!') text.remove_suffix(1);
        // The bracket is noted and removed here because the last item may share its line;
        // `read_lines` fails at the end if it was not found.
        closed = text.ends_with(']');
        if (closed) text.remove_suffix(1);
        return text;
    }

    // Takes text from the start until it has as many lines as the sample wants, or the source
    // ends. Passing 0 gives nothing back, so each round sees the same beginning with more behind
    // it.
    failure settle_lines() {
        source.rewind();
        std::string_view text;
        do {
            if (failure problem = source.more(1 << 20, 0)) return problem;
            text = stretch_of_lines(true);
        } while (!source.ended() && q_count_char(text, '\n') < o.sample_size);
        // The sampled values point into these, so they must last until `settle` returns. That is
        // also why no reusable memory is passed below.
        std::vector<json_document> documents;
        std::vector<yyjson_val*> sample;
        bool broken = false;
        failure problem = each_value(
            text, source.ended(), 1, nullptr, &documents, [](std::string_view) { return false; },
            [&](yyjson_val* value, int64_t, std::string_view) {
                // Bad text within the sample ends it with a parse error unless bad records are
                // dropped. A sample without any value, as from an empty file, is an error too.
                broken = !value && !o.drops_bad_records();
                if (value) sample.push_back(value);
                return !broken && int64_t(sample.size()) < o.sample_size;
            });
        if (problem) return problem;
        if (broken || sample.empty()) return q_err(Q_ERR_PARSE);
        return settle(sample);
    }

    // Gathers a json_type for each key over the sample, in the order in which keys first appear,
    // and makes the columns from them. `seen[k]` belongs to `schema.keys[k]`, so the two must grow
    // together.
    failure settle(std::span<yyjson_val* const> sample) {
        schema.expand = o.expand.value_or(
            std::all_of(sample.begin(), sample.end(), [](yyjson_val* x) { return unsafe_yyjson_is_obj(x); }));
        std::vector<json_type> seen;
        if (!schema.expand) {
            schema.keys.push_back(tal_sym_intern("json"));
            seen.emplace_back();
        }
        for (yyjson_val* record : sample) {
            if (!schema.expand) {
                seen[0].add(o.formats, record);
                continue;
            }
            if (!unsafe_yyjson_is_obj(record)) {
                if (o.drops_bad_records()) continue;
                return q_err(Q_ERR_TYPE);
            }
            // Guesses that keys come in the same order as in the schema, which spares interning
            // and searching. With keys a, b, c and a record holding a and c, the guess at c is b;
            // the search then finds 2, and the guess goes on from 3.
            size_t next = 0;
            yyjson_val* key = unsafe_yyjson_get_first(record);
            // In yyjson a value lies right behind its key, so the next key is found by stepping
            // from key + 1, past all that is nested there.
            for (size_t k = unsafe_yyjson_get_len(record); k-- > 0; key = unsafe_yyjson_get_next(key + 1), ++next) {
                const std::string_view name = json_text(key);
                if (next >= schema.keys.size() || tal_sym_text(schema.keys[next]) != name) {
                    const int64_t id = tal_sym_intern(name);
                    next = size_t(std::find(schema.keys.begin(), schema.keys.end(), id) - schema.keys.begin());
                    if (next == schema.keys.size()) {
                        schema.keys.push_back(id);
                        seen.emplace_back();
                    }
                }
                seen[next].add(o.formats, key + 1);
            }
        }
        for (int64_t key : schema.keys) schema.key_texts.push_back(tal_sym_text(key));
        // Renaming works on a copy: the workers still have to match records by the keys as they
        // are written in the source.
        std::vector<int64_t> names = schema.keys;
        if (o.xcol) {
            if (failure problem = q_loader_rename(o.xcol, &names)) return problem;
        }
        for (size_t k = 0; k < names.size(); ++k) schema.columns.push_back({names[k], seen[k].letter()});
        // Reached for an empty array with `records` switched off: over an empty sample all_of is
        // true and would expand, and `settle_lines` refuses empty samples.
        if (!schema.expand && sample.empty()) schema.columns[0].letter = 'f';
        if (failure problem = q_loader_settle(sink, types, schema.keys, true, &schema.columns, &ignored))
            return problem;
        // Comes after q_loader_settle, which gets the columns by pointer and may give them other
        // letters.
        for (size_t k = 0; k < seen.size(); ++k)
            schema.is_raw.push_back(schema.columns[k].letter == '*' && !seen[k].is_text());
        return {};
    }

    // f(worker, i) fills piece i of some; then they go into the table.
    template <class F>
    failure read_pieces(int64_t n, F&& f) {
        std::vector<table_piece> pieces = table.pieces(n);
        std::vector<json_worker> workers;
        workers.reserve(size_t(n));
        for (table_piece& piece : pieces) workers.emplace_back(schema, o, piece);
        // Each task touches only the worker and the problem of its own number, so no lock is
        // needed; what is shared is changed below, when all tasks are done.
        std::vector<failure> problems(static_cast<size_t>(n));
        const bool whole =
            parallel_each(n, [&](uint32_t, int64_t i) { problems[size_t(i)] = f(workers[size_t(i)], i); });
        if (!whole || tal_interrupted()) return q_err(Q_ERR_STOP);
        // Goes through the workers in source order, so the earliest piece decides which error is
        // reported and raw values line up with the rows.
        for (size_t i = 0; i < workers.size(); ++i) {
            json_worker& w = workers[i];
            if (problems[i]) return std::move(problems[i]);
            if (w.fault) return q_err(*w.fault);
            needs_values |= w.needs_values;
            for (q_loader_reject& reject : w.rejects) {
                reject.line += lines;
                rejects.push_back(std::move(reject));
            }
            lines += w.lines;
            for (size_t k = 0; k < raw.size(); ++k) raw[k].insert(raw[k].end(), w.raw[k].begin(), w.raw[k].end());
            for (json_document& document : w.documents) kept.push_back(std::move(document));
        }
        return table.append(pieces);
    }

    failure read_lines() {
        constexpr size_t part = 1 << 19;
        const bool keep = std::count(schema.is_raw.begin(), schema.is_raw.end(), true);
        // One thread takes 1 MiB at a time, more threads 16 parts each: 8 threads read stretches
        // of 64 MiB, so that a slow part leaves others to share out.
        const size_t stretch = part * (tal_pool_threads() == 1 ? 2 : 16 * tal_pool_threads());
        lines = 0;
        source.rewind();
        size_t used = 0, all = 0;
        while (!source.ended() && !needs_values) {
            if (failure problem = source.more(stretch, used)) return problem;
            std::string_view text = stretch_of_lines(all == 0);
            // Measured from the start of the source text to the end of the stretch, so a mark or
            // bracket skipped in front is included. The next `more` is told to drop this many
            // bytes.
            used = size_t(text.data() + text.size() - source.text().data());
            all += used;
            const bool last = source.ended();
            std::vector<std::string_view> parts;
            while (!text.empty()) {
                // A part ends behind the first newline at or after 512 KiB, so no line is split
                // between workers. Without such a newline the part is all that is left.
                const size_t end =
                    text.size() > part ? std::min(text.find('\n', part), text.size() - 1) + 1 : text.size();
                parts.push_back(text.substr(0, end));
                text.remove_prefix(end);
            }
            failure problem = read_pieces(int64_t(parts.size()), [&](json_worker& w, int64_t i) {
                document_memory memory;
                const std::string_view own = parts[size_t(i)];
                w.lines = q_count_char(own, '\n');
                // The short way without a document is open when no value must be kept, each record
                // spreads over columns and no path has to be followed.
                const bool flat = !keep && schema.expand && o.path.empty();
                return each_value(
                    own, last && size_t(i) + 1 == parts.size(), 1, keep ? nullptr : &memory,
                    keep ? &w.documents : nullptr, [&](std::string_view line) { return flat && w.add_flat(line); },
                    [&](yyjson_val* value, int64_t line, std::string_view of) {
                        if (value) w.add(value, line);
                        else w.refuse_text(parse_fault, 0, of, line);
                        return !w.fault && !w.needs_values;
                    });
            });
            if (problem) return problem;
            // Projects the row count once from the first rows, with 2 percent and 1000 rows to
            // spare: 50,000 rows from a tenth of the source give 1.02 * 10 * 50,000 + 1000 =
            // 511,000.
            if (!table.expected_rows() && table.rows())
                table.expect(int64_t(1.02 * double(source.size()) / double(all) * double(table.rows())) + 1000);
        }
        if (in_array && !closed) return q_err(Q_ERR_PARSE);
        return {};
    }

    // Pieces of 8192 records: 20,000 make three, the last with 3616. Rejects get the record's
    // number in the whole list, so `lines` stays 0 here.
    failure read_records(const std::vector<yyjson_val*>& records) {
        constexpr int64_t part = 8192;
        const int64_t n = int64_t(records.size());
        lines = 0;
        return read_pieces((n + part - 1) / part, [&](json_worker& w, int64_t p) {
            for (int64_t i = p * part; i < std::min(n, (p + 1) * part) && !w.fault; ++i)
                w.add(records[size_t(i)], i + 1);
            return failure();
        });
    }

    // The table, with the columns that were kept as JSON in their places.
    ref finish() {
        ref typed = table.take();
        if (typed.failed()) return typed;
        ref out = tal_table_new(tal_table_ncols(typed));
        // Counts the builder's columns, which lack those with a blank letter, while k counts the
        // schema's. With letters 'j', ' ' and '*', the third column is slot 1 but raw[2]. A raw
        // column has a slot too, which is passed over.
        int64_t slot = 0;
        for (size_t k = 0; k < schema.columns.size() && !out.failed(); ++k) {
            const q_loader_column& c = schema.columns[k];
            if (c.letter == ' ') continue;
            const ref column = schema.is_raw[k] ? json_nested(raw[k].data(), int64_t(raw[k].size()), o.formats)
                                                : share(tal_table_get_col_idx(typed, slot));
            if (column.failed()) return column.share();
            out = tal_table_add_col(std::move(out), c.name, column);
            ++slot;
        }
        return out;
    }

    json_options o;
    q_loader_sink sink;
    tal_t* types;
    q_text_source source;

    json_schema schema;
    std::vector<int64_t> ignored;
    table_builder table;
    std::vector<q_loader_reject> rejects;
    // By schema column, in row order. The pointers lead into `kept` when reading lines, else into
    // the document held by `read_once`.
    std::vector<std::vector<yyjson_val*>> raw;
    std::vector<json_document> kept;
    bool needs_values = false;
    bool in_array = false, closed = false; // the lines are items of one; its end has come
    bool all_read = false;                 // what fails from then on is the target
    int64_t lines = 0;                     // before the pieces that are being read
};

ref read_fn(tal_t** args, int64_t n) {
    q_loader_sink sink;
    tal_t* types;
    if (failure problem = q_loader_arguments(args, n, &sink, &types)) return problem;
    json_options options;
    // args[3] is read after q_loader_arguments has accepted the arguments.
    if (failure problem = q_loader_options(option_table, options, args[3])) return problem;
    return json_reader(std::move(options), std::move(sink), types).read(args[0], false);
}

ref info_fn(tal_t** args, int64_t n) {
    if (n != 2) return q_err(Q_ERR_RANK);
    json_options options;
    if (failure problem = q_loader_options(option_table, options, args[1])) return problem;
    return json_reader(std::move(options), {}, nullptr).read(args[0], true);
}

} // namespace

void q_json_register() {
    q_env_bind_native(".j.i.read", tal_fn_vary("json_read", 0, read_fn), 4);
    q_env_bind_native(".j.i.info", tal_fn_vary("json_info", 0, info_fn), 2);
}

// For callers in C++: default options apart from the framing, and neither a target nor given
// types.
ref q_json_read_table(tal_t* source, q_json_framing framing) {
    json_options options;
    options.framing = framing;
    return json_reader(std::move(options), {}, nullptr).read(source, false);
}
