// JSON documents and JSON Lines as tables. The first records give the columns; then all threads read records, each into
// a piece of the table. What has no type, such as objects within records, is kept as JSON until all of it is there.
#include <algorithm>

#include "qlang/io/formats/json_cut.h"
#include "qlang/io/formats/json_sample.h"
#include "qlang/io/formats/json_worker.h"
#include "qlang/values/globals.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

using namespace yyjson;

namespace {

// A symbol is a key of an object, a 64-bit integer a place in an array; by_key keeps them apart
// for select_path.
failure read_step(const tal_t* x, json_options& o) {
    if (!x || (x->type != -TAL_SYM && x->type != -TAL_I64)) return q_err(Q_ERR_TYPE);
    o.path.push_back({x->type == -TAL_SYM, x->i64});
    return {};
}

const q_loader_option<json_options> option_table[] = {
    {"format", "`array, `newline_delimited, or `auto finds out",
     [](json_options& o, tal_t* x) -> failure {
         if (x->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
         const std::string_view name = tal_sym_text(x->i64);
         if (name == "auto") o.framing = q_json_framing::automatic;
         else if (name == "array") o.framing = q_json_framing::document;
         else if (name == "newline_delimited") o.framing = q_json_framing::lines;
         else return q_err(Q_ERR_NYI);
         return {};
     }},
    {"records", "0b: each is one value; 1b: its keys are columns",
     [](json_options& o, tal_t* x) -> failure {
         // For `auto` the option stays empty, and settle then decides by whether the sample held
         // nothing but objects.
         o.expand.reset();
         if (x->type == -TAL_SYM && tal_sym_text(x->i64) == "auto") return {};
         bool expand = false;
         failure problem = q_option_flag(x, &expand);
         o.expand = expand;
         return problem;
     }},
    {"sample_size", "how many records decide on the types: 20480",
     [](json_options& o, tal_t* x) { return q_option_number(x, 1, &o.sample_size); }},
    {"path", "to the records: keys and places, as (`data;0)",
     [](json_options& o, tal_t* x) -> failure {
         // A path given again replaces the earlier one. An atom is a path of one step; a general
         // list may mix keys and places.
         o.path.clear();
         if (x->type < 0) return read_step(x, o);
         if (x->type != TAL_SYM && x->type != TAL_I64 && x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
         for (int64_t i = 0; i < x->len; ++i) {
             const ref step = collection_elem(x, i);
             if (failure problem = read_step(step, o)) return problem;
         }
         return {};
     }},
    {"ignore_errors", "1b: records that do not fit are left out",
     [](json_options& o, tal_t* x) { return q_option_flag(x, &o.ignore_errors); }},
    {"store_rejects", "1b: the same, and reject_errors tells of them",
     [](json_options& o, tal_t* x) { return q_option_flag(x, &o.store_rejects); }},
    {"null_padding", "as ever: keys that a record lacks are null",
     [](json_options& o, tal_t* x) { return q_option_flag(x, &o.null_padding); }},
    {"rejects_table", "the name of another table that tells of them",
     [](json_options& o, tal_t* x) {
         // Naming the table is enough to have rejects stored, without store_rejects being given as
         // well.
         o.store_rejects = true;
         return q_option_name(x, &o.rejects_table);
     }},
    {"xcol", "new names of columns, as xcol takes them",
     [](json_options& o, tal_t* x) { return q_option_xcol(x, &o.xcol); }},
    {"dateformat", "such as %d/%m/%Y",
     [](json_options& o, tal_t* x) { return q_option_format(x, false, &o.formats.date); }},
    {"timestampformat", "such as %Y-%m-%dT%H:%M:%S%z",
     [](json_options& o, tal_t* x) { return q_option_format(x, true, &o.formats.timestamp); }},
};

// Moves *x down one step at a time: (`data;0) on {"data":[7,8]} ends at 7, and an empty path
// leaves *x as it is. A step into the wrong kind of value is a type error.
failure select_path(const std::vector<json_step>& path, yyjson_val** x) {
    for (const json_step& step : path) {
        if (step.by_key ? !unsafe_yyjson_is_obj(*x) : !unsafe_yyjson_is_arr(*x)) return q_err(Q_ERR_TYPE);
        const std::string_view key = step.by_key ? tal_sym_text(step.at) : "";
        *x = step.by_key ? yyjson_obj_getn(*x, key.data(), key.size()) : yyjson_arr_get(*x, size_t(step.at));
        // A key that is absent ends here, and so does a place beyond the array. A negative place
        // does too, as it turns into a huge size_t.
        if (!*x) return q_err(Q_ERR_DOMAIN);
    }
    return {};
}

// Blank is whatever lies below '!', so spaces and control characters, '\r' among them. The cast
// keeps UTF-8 bytes from 128 up from counting as negative where char is signed.
std::string_view without_blanks(std::string_view s) {
    while (!s.empty() && uint8_t(s.front()) < '!') s.remove_prefix(1);
    while (!s.empty() && uint8_t(s.back()) < '!') s.remove_suffix(1);
    return s;
}

// Memory for one small document after the other.
class document_memory {
public:
    // The pool is set up anew over the same bytes at each call that uses it, so a document made
    // with it must be gone before the next one is read. The flag has to match the one that
    // each_record parses with, since the memory needed is worked out from it. Texts over 65536
    // bytes go to the general allocator.
    const yyjson_alc* for_text(size_t n) {
        if (n > largest) return &json_memory;
        const size_t needed = yyjson_read_max_memory_usage(n, YYJSON_READ_STOP_WHEN_DONE);
        if (size < needed) bytes.reset(new char[size = 2 * needed]);
        return yyjson_alc_pool_init(&pool, bytes.get(), size) ? &pool : &json_memory;
    }

private:
    static constexpr size_t largest = 1 << 16;
    std::unique_ptr<char[]> bytes;
    size_t size = 0;
    yyjson_alc pool;
};

// Memory of one thread: for the part that it reads, and for the small documents in it that are parsed.
struct scratch {
    text_buffer text;
    document_memory documents;
};

// One load from start to end. find_records decides where the records lie, settle fixes the columns
// from a sample, read_parts fills the table in batches of parts that threads read side by side,
// and take_table joins typed columns with those kept as JSON. These steps share their state
// through the fields and have to run in this order, so a reader serves for one load.
class json_reader {
public:
    json_reader(json_options options, q_loader_sink sink, tal_t* types)
        : o(std::move(options)), delivery(std::move(sink), "record"), types(types) {}

    ref read(tal_t* from, bool info) {
        if (failure problem = source.open(from)) return problem;
        ref answer = read_source(info);
        text_buffer memory;
        std::string_view text;
        // Parse errors arrive here without a place. The whole text is read once more so that
        // json_refusal can describe the trouble; if that read fails, the plain error stands.
        if (!q_err_is(answer, Q_ERR_PARSE) || source.read(0, source.size(), memory, &text)) return answer;
        return json_refusal(tal_text_after_mark(text), true);
    }

private:
    ref read_source(bool info) {
        if (failure problem = find_records()) return problem;
        if (failure problem = settle()) return problem;
        std::vector<int64_t> names;
        std::string letters;
        // Columns with the letter ' ' are left out of the table but stay in the schema, so places
        // in `names` and in schema.columns can differ. take_table counts them apart for that
        // reason.
        for (const q_loader_column& c : schema.columns) {
            if (c.letter == ' ') continue;
            names.push_back(c.name);
            letters += c.letter;
        }
        if (info) return q_loader_types_dict(names, letters);

        std::string kinds = letters;
        std::replace(kinds.begin(), kinds.end(), '*', '?');
        table = table_builder(names, kinds);
        raw.resize(schema.columns.size());
        if (failure problem = read_parts()) return problem;
        const int64_t rows = table.rows();
        const ref answer = delivery.finish(take_table(), rows, ignored, q_loader_types_dict(names, letters));
        if (answer.failed() || !o.store_rejects) return answer.share();
        if (failure refused = delivery.store_rejects(o.rejects_table)) return refused;
        return answer.share();
    }

    // ---- where the records are ----

    failure find_records() {
        std::string_view text, own;
        text_buffer memory;
        // Starts with 64 KiB and reads again from the front with twice as much. Less text than was
        // asked for means that the source has ended.
        for (size_t n = 1 << 16;; n *= 2) { // until there is a line, or all of it
            if (failure problem = source.read(0, n, memory, &text)) return problem;
            own = without_blanks(tal_text_after_mark(text));
            if (is_long_array(own)) {
                where = ITEMS;
                // The offset is that of the first character behind the bracket: for "  [1," it is
                // 3.
                return json_cut_items(source, size_t(own.data() + 1 - text.data()), &starts);
            }
            // `own` has no blanks at its ends, so a single value followed by nothing but a line
            // end has no '\n' here and is taken for a document.
            if (text.size() < n || own.find('\n') != own.npos) break;
        }
        // A first line that is a whole value, with more behind it: then the text is no single document.
        const size_t line = own.find('\n');
        // {"a":1} with another line behind it is read as lines, while a document spread over
        // several lines, which starts with a lone brace, fails to parse up to its first '\n' and
        // is tried as a whole.
        bool by_line = o.framing == q_json_framing::lines || (o.framing == q_json_framing::automatic &&
                                                              line != own.npos && json_document(own.substr(0, line)));
        if (!by_line) {
            if (failure problem = source.read(0, source.size(), memory, &text)) return problem;
            document.emplace(tal_text_after_mark(text));
            if (*document) return select_records(document->root());
            // With automatic framing, text that fails as one document is still tried as lines, so
            // that a bad first line can be dealt with like other bad lines.
            if (o.framing == q_json_framing::document) return q_err(Q_ERR_PARSE);
        }
        where = LINES;
        return source.cut(
            text.size() - tal_text_after_mark(text).size(), [](char c) { return c == '\n'; }, &starts);
    }

    // Rejects of a whole document are those of its items, so it has to be known first that it is one.
    bool is_long_array(std::string_view text) const {
        // Reading by items pays off from two parts on. A path has to be followed from the root,
        // which takes the whole document.
        if (!text.starts_with('[') || source.size() < 2 * source.part || o.framing == q_json_framing::lines ||
            !o.path.empty() || o.drops_bad_records())
            return false;
        text = without_blanks(text.substr(1));
        return !text.empty() && text[0] != ']';
    }

    // An object is a single record, an array gives its items, and a bare number or text is a type
    // error. The pointers lead into `document`, which has to live as long as they are used.
    failure select_records(yyjson_val* root) {
        if (failure problem = select_path(o.path, &root)) return problem;
        if (unsafe_yyjson_is_obj(root)) {
            records.push_back(root);
        } else if (unsafe_yyjson_is_arr(root)) {
            yyjson_val* item = unsafe_yyjson_get_first(root);
            for (size_t i = unsafe_yyjson_get_len(root); i-- > 0; item = unsafe_yyjson_get_next(item))
                records.push_back(item);
        } else {
            return q_err(Q_ERR_TYPE);
        }
        return {};
    }

    // Goes through the records of a part. `flat` is shown the text from each one on, and answers how much of it it has read as
    // a record. What it leaves comes as f(value, number, text), null for text that is no JSON, until that answers false.
    // Documents are kept where there is a place for them. `count` becomes the number of lines, or items.
    template <class Flat, class F>
    failure each_record(size_t part, scratch& memory, std::vector<json_document>* keep, int64_t* count, Flat&& flat,
                        F&& f) const {
        std::string_view text;
        if (failure problem = source.read(starts[part], starts[part + 1] - starts[part], memory.text, &text))
            return problem;
        // `starts` has one entry more than there are parts, so the last part is the one with part
        // + 2 == starts.size().
        if (where == ITEMS) return each_item(text, part + 2 == starts.size(), keep, count, flat, f);
        const auto skip_blanks = [&] {
            // Line ends are counted as they are skipped, so *count + 1 is the line of the record
            // that comes next. Two records on one line get the same number.
            for (; !text.empty() && uint8_t(text[0]) < '!'; text.remove_prefix(1)) *count += text[0] == '\n';
            return !text.empty();
        };
        while (skip_blanks()) {
            if (const size_t n = flat(text)) {
                text.remove_prefix(n);
                continue;
            }
            // `text` begins with a character that is not blank, so `own` starts at the same place
            // and is not empty. Taking its size off below therefore moves on, even past a line
            // that is no JSON.
            std::string_view own = without_blanks(text.substr(0, text.find('\n')));
            json_document document(own, YYJSON_READ_STOP_WHEN_DONE,
                                   keep ? &json_memory : memory.documents.for_text(own.size()));
            yyjson_val* value = nullptr;
            // Parsing stops behind the first value, and `own` shrinks to it: {"a":1} {"a":2} on
            // one line gives two records, one per turn. If the value is an array or has a '\r'
            // within it, it counts as no JSON, and the whole line goes to f with null.
            if (document && !unsafe_yyjson_is_arr(document.root())) {
                const std::string_view read = own.substr(0, document.length());
                if (read.find('\r') == read.npos) value = document.root(), own = read;
            }
            if (value) {
                if (failure problem = select_path(o.path, &value)) return problem;
                if (keep) keep->push_back(std::move(document));
            }
            // A stop asked for by f is no failure here. The caller has to look at its own flags,
            // such as `broken` in settle or the worker's fault.
            if (!f(value, *count + 1, own)) return {};
            text.remove_prefix(own.size());
        }
        return {};
    }

    // The text ends behind the comma that follows its last item, or with the whole array.
    template <class Flat, class F>
    static failure each_item(std::string_view text, bool last, std::vector<json_document>* keep, int64_t* count,
                             Flat&& flat, F&& f) {
        const auto skip_blanks = [&] {
            while (!text.empty() && uint8_t(text[0]) < '!') text.remove_prefix(1);
        };
        // Takes items one by one for as long as `flat` can read them, each with the comma behind
        // it. The first one it leaves ends this loop, and what remains of the part is then parsed
        // in one go.
        for (skip_blanks();; skip_blanks()) {
            const size_t n = flat(text);
            if (!n) break;
            ++*count;
            text.remove_prefix(n);
            skip_blanks();
            if (!text.starts_with(',')) {
                if (last && without_blanks(text) == "]") return {};
                return q_err(Q_ERR_PARSE);
            }
            text.remove_prefix(1);
            if (!last && text.empty()) return {};
        }
        // Makes an array of the remaining items. In a part before the last the text ends with a
        // comma, which becomes the bracket: {"a":1},{"a":2}, turns into [{"a":1},{"a":2}]. The
        // last part brings its own bracket.
        std::string rest = "[" + std::string(text);
        if (!last) rest.back() = ']';
        json_document document(rest);
        size_t n = document ? unsafe_yyjson_get_len(document.root()) : 0;
        // No items are left when the array ends in a comma: of [1,2,] there may remain just ],
        // which would parse as an empty array and has to be refused.
        if (!n) return q_err(Q_ERR_PARSE);
        yyjson_val* item = unsafe_yyjson_get_first(document.root());
        // An item is counted after f has accepted it, so the number shown to f is that of the item
        // itself. Unless documents are kept, the values are gone once this returns.
        for (; n-- > 0 && f(item, *count + 1, ""); item = unsafe_yyjson_get_next(item)) ++*count;
        if (keep) keep->push_back(std::move(document));
        return {};
    }

    // ---- columns ----

    failure settle() {
        json_sample sample(o.formats);
        if (where == DOCUMENT) {
            for (yyjson_val* record : std::span(records).first(std::min(records.size(), size_t(o.sample_size))))
                sample.add(record);
        }
        scratch memory;
        // Reads parts in order until there are enough records. The sample decides on the schema
        // and nothing more; read_parts starts again from the first part.
        for (size_t part = 0; part + 1 < starts.size() && sample.records < o.sample_size; ++part) {
            bool broken = false;
            int64_t count = 0;
            failure problem = each_record(
                part, memory, nullptr, &count,
                [&](std::string_view text) {
                    // Past the sample size this answers 0, which sends the record to the second
                    // function, and that one ends the reading.
                    return o.path.empty() && sample.records < o.sample_size ? sample.add_flat(text) : 0;
                },
                [&](yyjson_val* value, int64_t, std::string_view) {
                    if (sample.records == o.sample_size) return false;
                    if (value) sample.add(value);
                    broken = !value && !o.drops_bad_records();
                    return !broken;
                });
            if (problem) return problem;
            if (broken) return q_err(Q_ERR_PARSE);
        }
        // json_sample::add stops halfway through a record on an interrupt, so this is asked before
        // its keys and types are used.
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
        if (where == LINES && !sample.records && !o.may_be_empty) return q_err(Q_ERR_PARSE);

        schema.expand = o.expand.value_or(sample.only_objects);
        // Here 1b was asked for although the sample holds something other than objects. That is an
        // error unless bad records may be dropped.
        if (schema.expand && !sample.only_objects && !o.drops_bad_records()) return q_err(Q_ERR_TYPE);
        // Records that are not spread over columns become a single column, with the type that the
        // whole values have in common.
        if (!schema.expand) {
            sample.keys = {tal_sym_intern("json")};
            sample.types = {sample.whole};
        }
        schema.keys = sample.keys;
        for (int64_t key : schema.keys) schema.key_texts.push_back(tal_sym_text(key));
        // The renamed columns go into the table, while schema.keys keeps the names as they stand
        // in the text.
        std::vector<int64_t> names = schema.keys;
        if (o.xcol) {
            if (failure problem = q_loader_rename(o.xcol, &names)) return problem;
        }
        for (size_t k = 0; k < names.size(); ++k) schema.columns.push_back({names[k], sample.types[k].letter()});
        if (!schema.expand && !sample.records) schema.columns[0].letter = 'f';
        if (failure problem = q_loader_settle(delivery.sink, types, schema.keys, true, &schema.columns, &ignored))
            return problem;
        // This comes after q_loader_settle, which is handed the columns and may change their
        // letters. A '*' column that had nothing but texts in the sample is not kept as JSON at
        // first; read_parts changes that if another value turns up.
        for (size_t k = 0; k < names.size(); ++k)
            schema.is_raw.push_back(schema.columns[k].letter == '*' && !sample.types[k].is_text());
        return {};
    }

    // ---- rows ----

    size_t part_count() const {
        // Rounds up: 20000 records make 3 parts, the last of them with 3616 records.
        return where == DOCUMENT ? (records.size() + record_part - 1) / record_part : starts.size() - 1;
    }

    // So many rows may come from so much text. Records with few keys each, but many together, fill more cells than they
    // have characters; beyond this it is an attack, or a mistake.
    int64_t most_rows(size_t bytes) const {
        // With 10 columns, a part of 1000 bytes may give 500000 / 10 = 50000 rows, and one of a
        // million bytes 100000000 / 10 = 10 million. The lower bound of 1 keeps a schema without
        // columns from dividing by zero.
        constexpr size_t always = 500'000, for_each_byte = 100;
        return int64_t(std::max(always, for_each_byte * bytes) / std::max<size_t>(1, schema.columns.size()));
    }

    failure read_parts() {
        if (where == DOCUMENT && int64_t(records.size()) > most_rows(source.size())) return q_err(Q_ERR_LIMIT);
        const size_t threads = tal_pool_threads(), parts = part_count(),
                     at_once = delivery.is_function() ? 8
                               : threads == 1         ? 2
                                                      : 16 * threads;
        for (size_t done = 0; done < parts;) {
            const size_t n = std::min(at_once, parts - done);
            bool needs_values = false;
            if (failure problem = read_some(done, n, &needs_values)) return problem;
            // read_some has added nothing in this case. With a function as the receiver, earlier
            // batches may have been delivered, so just this batch is read again. Otherwise
            // everything starts over, so that a column is not typed in its first rows and JSON in
            // later ones; rows, rejects and line numbers have to go back together.
            if (needs_values) { // a column of texts holds something else as well
                for (size_t k = 0; k < schema.columns.size(); ++k) schema.is_raw[k] = schema.columns[k].letter == '*';
                if (delivery.is_function()) continue;
                (void)take_table();
                delivery.rejects.clear();
                done = 0;
                numbered = 0;
                continue;
            }
            done += n;
            // The last batch stays in the table, as read_source hands it to delivery.finish.
            if (done == parts) break;
            const int64_t rows = table.rows();
            if (delivery.is_function() && rows) {
                if (failure problem = delivery.deliver(take_table(), rows)) return problem;
            }
        }
        return {};
    }

    // Some parts, from `first` on, side by side.
    failure read_some(size_t first, size_t n, bool* needs_values) {
        // True as soon as one column is kept as JSON. Its cells are pointers into parsed
        // documents, so these must be kept and the flat reading, which makes none, is off.
        const bool keep = std::count(schema.is_raw.begin(), schema.is_raw.end(), true);
        const bool may_be_flat = !keep && schema.expand && o.path.empty();
        std::vector<table_piece> pieces = table.pieces(int64_t(n));
        std::vector<json_worker> workers;
        workers.reserve(n);
        if (tal_interrupted()) return q_err(Q_ERR_STOP); // very many columns take their time
        for (table_piece& piece : pieces) workers.emplace_back(schema, o, piece);
        // One for each thread rather than each part, as parts read by the same thread follow one
        // another and can use its memory again.
        std::vector<scratch> memories(tal_pool_made() + 1);
        std::vector<failure> problems(n);
        const bool whole = parallel_each(int64_t(n), [&](uint32_t thread, int64_t i) {
            json_worker& w = workers[size_t(i)];
            if (where == DOCUMENT) {
                // Record numbers count through the whole document here, while those from
                // each_record begin anew with each part.
                const size_t from = (first + size_t(i)) * record_part,
                             to = std::min(from + record_part, records.size());
                for (size_t at = from; at < to && !w.fault; ++at) w.add(records[at], int64_t(at) + 1);
                return;
            }
            const size_t part = first + size_t(i);
            // `rows` refers to the count in the piece itself, so both functions below see it grow.
            // At the limit the flat reading answers 0, and the next record is then refused as
            // too_sparse.
            const int64_t most = most_rows(starts[part + 1] - starts[part]), &rows = pieces[size_t(i)].rows;
            problems[size_t(i)] = each_record(
                part, memories[thread], keep ? &w.documents : nullptr, &w.count,
                [&](std::string_view text) { return may_be_flat && rows < most ? w.add_flat(text) : 0; },
                [&](yyjson_val* value, int64_t number, std::string_view text) {
                    if (rows >= most) w.fault = {too_sparse, 0, number};
                    else if (value) w.add(value, number);
                    else w.refuse_text(parse_fault, 0, text, number);
                    return !w.fault && !w.needs_values;
                });
        });
        if (!whole || tal_interrupted()) return q_err(Q_ERR_STOP);
        for (failure& problem : problems) {
            if (problem) return std::move(problem);
        }
        int64_t before = numbered;
        // Goes by the order of the parts, so of several faults the one in the earliest part is
        // told, whichever thread was first.
        for (const json_worker& w : workers) {
            if (w.fault) return refusal(*w.fault, before);
            before += w.count;
            *needs_values |= w.needs_values;
        }
        // Has to come before the results are merged, since read_parts reads these parts again.
        if (*needs_values) return {};
        for (json_worker& w : workers) {
            for (q_loader_reject& reject : w.rejects) {
                reject.line += numbered;
                delivery.rejects.push_back(std::move(reject));
            }
            numbered += w.count;
            // Cells are joined in the order of the parts, as the pieces are, so that they stay in
            // line with the rows of the typed columns. The documents they point into move to
            // `kept`.
            for (size_t k = 0; k < raw.size(); ++k) raw[k].insert(raw[k].end(), w.raw[k].begin(), w.raw[k].end());
            for (json_document& own : w.documents) kept.push_back(std::move(own));
        }
        // The last argument is the share of the parts read so far, 0.25 after 16 of 64. For a
        // function it is 1, since its batches are taken out one by one.
        return table.append(pieces, delivery.is_function() ? 1 : double(first + n) / double(part_count()));
    }

    ref refusal(const json_worker::place& fault, int64_t before) const {
        if (fault.why.error == Q_ERR_PARSE) return q_err(Q_ERR_PARSE); // the text is looked at again, to say why
        std::string at = (where == LINES ? "line " : "record ") + std::to_string(before + fault.number);
        if (fault.column) at.append(", column ").append(tal_sym_text(fault.column));
        return tal_error(q_err_names[fault.why.error], "%s: %s", at.c_str(), fault.why.kind);
    }

    // The rows so far, with the columns that were kept as JSON in their places.
    ref take_table() {
        std::vector<ref> typed; // without items where the values were kept
        if (failure problem = table.take_columns(&typed)) return problem;
        ref out = tal_table_new(int64_t(typed.size()));
        // `slot` counts the columns in the table and k those in the schema: with the letters f, '
        // ' and s, the third column has slot 1. A column kept as JSON takes up a slot as well.
        size_t slot = 0;
        for (size_t k = 0; k < schema.columns.size() && !out.failed(); ++k) {
            const q_loader_column& c = schema.columns[k];
            if (c.letter == ' ') continue;
            const ref column =
                schema.is_raw[k] ? json_nested(raw[k].data(), int64_t(raw[k].size()), o.formats) : typed[slot].share();
            if (column.failed()) return column.share();
            out = tal_table_add_col(std::move(out), c.name, column);
            ++slot;
        }
        // The cells point into `kept`, so both are emptied together, and not before json_nested
        // has made its columns from them.
        for (std::vector<yyjson_val*>& cells : raw) cells.clear();
        kept.clear();
        return out;
    }

    json_options o;
    q_loader_delivery delivery;
    tal_t* types;
    q_text_source source;

    // DOCUMENT goes with `records`, the two others with `starts`.
    enum { DOCUMENT, LINES, ITEMS } where = DOCUMENT; // the items of a long array are read part by part
    std::optional<json_document> document;
    std::vector<yyjson_val*> records; // of the document
    static constexpr size_t record_part = 8192;
    std::vector<size_t> starts; // of the parts of other texts
    int64_t numbered = 0;       // lines in the parts that were read

    json_schema schema;
    std::vector<int64_t> ignored;
    table_builder table;
    std::vector<std::vector<yyjson_val*>> raw; // the cells of columns that are kept as JSON
    std::vector<json_document> kept;           // which hold those cells
};

// args[3] is looked at after q_loader_arguments has accepted the arguments.
ref read_fn(tal_t** args, int64_t n) {
    q_loader_sink sink;
    tal_t* types;
    if (failure problem = q_loader_arguments(args, n, &sink, &types)) return problem;
    json_options options;
    if (failure problem = q_loader_options(option_table, options, args[3])) return problem;
    return json_reader(std::move(options), std::move(sink), types).read(args[0], false);
}

// Has neither a receiver nor given types. The reader returns the names and letters after settle,
// before a table is built.
ref info_fn(tal_t** args, int64_t n) {
    if (n != 2) return q_err(Q_ERR_RANK);
    json_options options;
    if (failure problem = q_loader_options(option_table, options, args[1])) return problem;
    return json_reader(std::move(options), {}, nullptr).read(args[0], true);
}

ref options_fn(tal_t**, int64_t) { return q_loader_options_told(option_table); }

} // namespace

void q_json_register() {
    q_env_bind_native(".j.i.read", tal_fn_vary("json_read", 0, read_fn), 4);
    q_env_bind_native(".j.i.info", tal_fn_vary("json_info", 0, info_fn), 2);
    q_env_bind_native(".j.i.options", tal_fn_vary("json_options", 0, options_fn), 1);
}

// may_be_empty makes a text without records an empty result, where settle would otherwise answer
// with a parse error. The other options keep their defaults.
ref q_json_read_table(tal_t* source, q_json_framing framing) {
    json_options options;
    options.framing = framing;
    options.may_be_empty = true;
    return json_reader(std::move(options), {}, nullptr).read(source, false);
}
