// The schema of delimited text, from its first records: delimiter, header, names, types.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "qlang/io/formats/csv_reader.h"
#include "runtime/ascii.h"
#include "runtime/interrupt.h"

// What the cells of one column have shown so far: the narrowest class that holds them, how many
// were not empty and, if asked for, how many differ.
struct csv_cells_seen {
    q_csv_class cls = Q_CSV_EMPTY;
    int64_t filled = 0;
    std::unordered_set<uint64_t> different; // told by hash and length

    void add(const q_csv_formats& formats, std::string_view cell, bool count_different) {
        if (cell.empty()) return;
        // Text is the last class, so further cells need not be looked at.
        if (cls != Q_CSV_TEXT) cls = q_csv_promote(cls, q_csv_detect(formats, cell));
        ++filled;
        // Stops at one more than `most`, which is enough for `repeats` to see that there were too
        // many.
        if (!count_different || different.size() > most) return;
        different.insert(tal_hash_bytes(cell.data(), cell.size()) << 32 | std::min<size_t>(cell.size(), 0xffff));
    }
    // Few different texts, each many times: better kept as symbols, which stay in memory.
    bool repeats() const {
        // Below 64 filled cells the answer is yes without counting. Of 100 cells 79 different ones
        // still repeat, 80 do not.
        return filled <= 63 || (different.size() <= most && int64_t(different.size()) * 100 < filled * 80);
    }

private:
    static constexpr size_t most = 65'536;
};

namespace {

// How many fields the records have by one delimiter: all the same, or where bad rows are tolerated most of them.
int64_t agreed_fields(std::vector<int64_t> counts, bool tolerant) {
    std::sort(counts.begin(), counts.end());
    // 0 stands for no agreement and can't win, since the caller's best begins at 1. `counts` must
    // not be empty.
    if (!tolerant) return counts.front() == counts.back() ? counts.front() : 0;
    int64_t best = 0, most = 0;
    for (size_t i = 0, run = 0; i < counts.size(); ++i) {
        run = i && counts[i] == counts[i - 1] ? run + 1 : 1;
        // Of equally frequent counts the greater wins: 2, 2, 5, 5 gives 5.
        if (int64_t(run) >= most) most = int64_t(run), best = counts[i];
    }
    return best;
}

void make_different(std::vector<int64_t>& names) {
    std::unordered_map<int64_t, int> taken; // and the first number that may be free behind the name
    for (int64_t& name : names) {
        // Three columns named a become a, a_1 and a_2. Only names further left are known, so a, a,
        // a_1 becomes a, a_1, a_1_1.
        const auto [same, is_first] = taken.try_emplace(name, 1);
        if (is_first) continue;
        const std::string stem(tal_sym_text(name));
        int& number = same->second; // stays where it is when others are added
        do name = tal_sym_intern(stem + "_" + std::to_string(number++));
        while (!taken.try_emplace(name, 1).second);
    }
}

} // namespace

void csv_reader::sniff_delimiter(std::span<const std::string_view> records) {
    const bool tolerant = o.drops_bad_rows() || o.null_padding;
    const auto sample = records.subspan(0, std::min<size_t>(records.size(), 128));
    csv_dialect& d = o.dialect;
    // A delimiter has to give at least two fields, and with equal scores the candidate tried first
    // stays.
    int64_t best = 1;
    bool any_faulty = false, mostly_one = true;
    std::vector<csv_field> fields;
    std::deque<std::string> texts;
    for (char candidate : {',', ';', '\t', '|'}) {
        if ((d.comment && candidate == d.comment) || (d.quoting && candidate == d.quote)) continue;
        csv_dialect tried = d;
        tried.delimiter = candidate;
        tried.known = true;
        // Faults must show, as they tell that a candidate is wrong.
        tried.lenient = false;
        std::vector<int64_t> counts;
        bool faulty = false;
        for (size_t i = 0; i < sample.size() && !faulty; ++i) {
            csv_fault fault = nullptr;
            faulty = !csv_split(tried, sample[i], fields, texts, &fault);
            counts.push_back(int64_t(fields.size()));
        }
        texts.clear();
        any_faulty |= faulty;
        if (faulty) continue;
        mostly_one &= std::count(counts.begin(), counts.end(), 1) * 2 > int64_t(sample.size());
        if (const int64_t score = agreed_fields(std::move(counts), tolerant); score > best) {
            best = score;
            d.delimiter = candidate;
        }
    }
    const bool binary =
        std::any_of(sample.begin(), sample.end(), [](std::string_view s) { return s.find('\0') != s.npos; });
    // One column is assumed only when nothing speaks against it. Where commas give 1, 3 and 2
    // fields no delimiter wins, but most records do have more than one field, so the text is not
    // taken for a single column and its uneven rows can be refused later.
    d.single_column = best == 1 && !tolerant && !binary && !any_faulty && mostly_one;
}

failure csv_reader::detect(std::span<const std::string_view> records, size_t from, size_t to,
                           std::vector<csv_cells_seen>& seen) {
    std::vector<csv_field> fields;
    std::deque<std::string> texts;
    for (size_t i = from; i < to; ++i) {
        csv_fault fault = nullptr;
        const bool splits = csv_split(o.dialect, records[i], fields, texts, &fault);
        // Matters only for a record that does not fit; where the number of fields is right, this
        // is not told.
        if (splits) fault = fields.size() > seen.size() ? "toomanycolumns" : "toofewcolumns";
        const bool fits = splits && fields.size() <= seen.size() && (fields.size() == seen.size() || o.null_padding);
        // Record i must be staged record i, whose line is named. Where bad rows are dropped, one
        // that does not fit has no say in the types.
        if (!fits && !o.drops_bad_rows()) return q_loader_refusal({staged[i].line, 0, fault, {}});
        for (size_t k = 0; fits && k < fields.size(); ++k)
            seen[k].add(o.formats, csv_cell(o.dialect, fields[k]), o.info);
        texts.clear();
    }
    return {};
}

failure csv_reader::freeze(std::string_view text) {
    if (staged.empty()) return tal_error("csv", "there is nothing to read");
    std::vector<std::string_view> records;
    for (const staged_record& record : staged) records.push_back(text.substr(record.at, record.length));
    if (!o.dialect.known) sniff_delimiter(records);
    o.dialect.known = true;

    std::vector<csv_field> first;
    std::deque<std::string> texts;
    csv_fault fault = nullptr;
    if (!csv_split(o.dialect, records[0], first, texts, &fault))
        return q_loader_refusal({staged[0].line, 0, fault, {}});
    std::vector<csv_cells_seen> seen(first.size());
    // The first record sets the number of columns, but its cells are left out until it is known
    // whether they are names.
    if (failure problem = detect(records, 1, records.size(), seen)) return problem;

    // A text above numbers names them.
    bool evidence = false, all_text = true;
    for (size_t k = 0; k < first.size(); ++k) {
        const q_csv_class cls = q_csv_detect(o.formats, csv_cell(o.dialect, first[k]));
        if (cls == Q_CSV_EMPTY) continue;
        if (cls != Q_CSV_TEXT) all_text = false;
        else if (seen[k].cls != Q_CSV_TEXT && (seen[k].cls != Q_CSV_EMPTY || records.size() > 1)) evidence = true;
    }
    has_header = o.header.value_or(evidence || all_text);
    // A header is taken from the staged records below and reaches no worker, so its fault is noted
    // here.
    if (has_header && fault) delivery.rejects.push_back({staged[0].line, 0, fault, std::string(records[0])});
    if (!has_header) {
        if (failure problem = detect(records, 0, 1, seen)) return problem;
    }

    std::vector<int64_t> names;
    for (size_t k = 0; k < first.size(); ++k) {
        const std::string_view name = has_header ? trim(first[k].text) : "";
        // Columns without a name are called by their place: x, x1, x2.
        names.push_back(tal_sym_intern(!name.empty() ? std::string(name) : k ? "x" + std::to_string(k) : "x"));
    }
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    make_different(names);
    const std::vector<int64_t> file_names = names;
    if (o.xcol && !o.info) {
        if (failure problem = q_loader_rename(o.xcol, &names)) return problem;
    }

    std::vector<q_loader_column> found;
    for (size_t k = 0; k < first.size(); ++k) {
        char letter = q_csv_resolve(seen[k].cls);
        // Only the answer about types may say symbol here; a read keeps the column as text unless
        // it is told otherwise.
        if (o.info && letter == '*') letter = seen[k].cls == Q_CSV_EMPTY || seen[k].repeats() ? 's' : '*';
        found.push_back({names[k], letter});
    }
    if (failure problem = q_loader_settle(delivery.sink, o.types, file_names, has_header, &found, &ignored))
        return problem;
    for (const q_loader_column& c : found) columns.push_back({c});

    std::vector<int64_t> kept_names;
    std::string letters;
    // A blank letter leaves the slot at -1, and such a column is split but not stored. Slots
    // number the others without gaps and index both `kept` and the columns of each piece.
    for (column& c : columns) {
        if (c.letter == ' ') continue;
        c.slot = int64_t(kept.size());
        kept.push_back({q_csv_type(c.letter), c.name});
        kept_names.push_back(c.name);
        letters += c.letter;
    }
    // Workers divide by the number of kept columns, so it can't be 0.
    if (kept.empty()) return q_err(Q_ERR_DOMAIN);
    table = table_builder(std::move(kept_names), std::move(letters));
    if (has_header) staged.erase(staged.begin());
    frozen = true;
    return {};
}

failure csv_reader::look(std::string_view text, bool final, csv_look* out) {
    stage(text, final);
    out->length = staged_to;
    // With a full sample, further text would not be staged.
    out->is_decided = int64_t(staged.size()) == o.sample_size;
    // No records is not an error here, though freeze would make it one; `out` stays without names.
    if (staged.empty()) return {};
    if (failure problem = freeze(text)) return problem;
    out->dialect = o.dialect;
    out->has_header = has_header;
    for (const column& c : columns) {
        out->names.push_back(c.name);
        out->letters += c.letter;
    }
    return {};
}
