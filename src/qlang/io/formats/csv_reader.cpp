/*
 * Drives one read of delimited text from source to answer. Stretches of text go to staging until
 * the sample is full or the text ends; then the schema is frozen, the staged records become rows,
 * and what follows is read in parts on the threads. Text that ends inside a record is not consumed
 * and comes again with more behind it. Batches are delivered as soon as they have rows, while rows
 * for a table gather until the end.
 */
#include "qlang/io/formats/csv_reader.h"

#include <algorithm>

#include "runtime/pool.h"

ref csv_reader::read(tal_t* from) {
    q_text_source source;
    if (failure problem = source.open(from)) return problem;
    if (failure problem = read_all(source)) return problem;

    std::vector<int64_t> names;
    std::string letters;
    for (const column& c : columns) {
        if (!o.info && c.slot < 0) continue;
        names.push_back(c.name);
        letters += c.letter;
    }
    if (o.info) return q_loader_types_dict(names, letters);
    const int64_t rows = table.rows();
    const ref answer = delivery.finish(table.take(), rows, ignored, q_loader_types_dict(names, letters));
    if (answer.failed() || !o.store_rejects) return answer.share();
    if (failure refused = delivery.store_rejects(o.rejects_table)) return refused;
    return answer.share();
}

failure csv_reader::read_all(q_text_source& source) {
    // With a target each stretch is a batch, so its size can be seen.
    const auto stretch = [&] {
        if (!delivery.is_table()) return size_t(o.buffer_size);
        return frozen && tal_pool_threads() > 1 ? size_t(tal_pool_threads()) << 23 : size_t(1) << 20;
    };
    constexpr size_t mark = 3, long_record = 1 << 16;
    size_t used = 0, consumed = 0;
    bool first = true;
    for (size_t want = std::max(stretch(), mark); !source.ended() && !has_enough(); first = false) {
        if (failure problem = source.more(want, used)) return problem;
        const std::string_view text = source.text();
        const size_t before = first ? text.size() - tal_text_after_mark(text).size() : 0;
        if (failure problem = feed(text.substr(before), false, &used)) return problem;
        // A record that goes on and on is looked at again only when there is twice as much of it.
        want = used || text.size() < long_record ? stretch() : std::max(stretch(), text.size());
        used += before;
        consumed += used;
        if (!table.rows()) continue;
        if (!delivery.is_table()) {
            const int64_t rows = table.rows();
            if (failure problem = delivery.deliver(table.take(), rows)) return problem;
        } else {
            table.expect(table.rows(), double(consumed) / double(source.size()));
        }
        if (delivery.is_table() && !lines_in_cells && !source.ended()) {
            if (failure problem = read_rest(source, &consumed)) return problem;
            // read_rest may stop early, when cells turn out to have line ends. Stretches then go
            // on from the first record that is not yet in the table.
            source.rewind(consumed);
            used = 0;
            want = stretch();
        }
    }
    // Only here is the text final, so a last record without a line end counts.
    return has_enough() ? failure() : feed(source.text().substr(used), true, &used);
}

failure csv_reader::feed(std::string_view text, bool final, size_t* consumed) {
    *consumed = 0;
    if (!frozen) {
        stage(text, final);
        // Nothing is consumed yet: staged records are offsets into this text, so the next call
        // must pass text that begins at the same place.
        if (!final && int64_t(staged.size()) < o.sample_size) return {};
        if (failure problem = freeze(text)) return problem;
        if (o.info) return {};
        if (failure problem = read_staged(text)) return problem;
        *consumed = staged_to;
    }
    size_t more = 0;
    if (*consumed < text.size()) {
        if (failure problem = read_rows(text.substr(*consumed), final, &more)) return problem;
    }
    *consumed += more;
    return {};
}

void csv_reader::stage(std::string_view text, bool final) {
    const csv_dialect& d = o.dialect;
    while (int64_t(staged.size()) < o.sample_size && staged_to < text.size()) {
        const std::string_view rest = text.substr(staged_to);
        const csv_record record = csv_next_record(d, rest, final);
        // The record is cut off by the end of the text; it stays for the next call.
        if (!record.next) return;
        const std::string_view own = rest.substr(0, record.length);
        const staged_record now{staged_to, record.length, line};
        staged_to += record.next;
        const int64_t line_ends = count_line_ends(own);
        lines_in_cells |= line_ends > 0;
        line += 1 + line_ends;
        if (d.comment && own.starts_with(d.comment)) continue;
        // Empty records use up the skip, comments do not: with a skip of 2, a comment, an empty
        // line and a row at the top are all passed over.
        if (o.skip > 0) --o.skip;
        else if (!own.empty()) staged.push_back(now);
    }
}
