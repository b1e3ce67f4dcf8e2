#include "qlang/io/formats/csv_reader.h"

#include <algorithm>
#include <sys/stat.h>

#include "ops/rows/buffer.h"
#include "qlang/io/files/q_file_words.h"
#include "qlang/io/files/q_io.h"
#include "qlang/io/files/q_io_zip.h"
#include "qlang/run/q_env.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

ref csv_reader::read(tal_t* source) {
    std::string_view text;
    std::string joined;
    failure problem;
    if (source && source->type == -TAL_SYM) {
        if (!q_io_is_fsym(source)) return q_err(Q_ERR_TYPE);
        problem = read_file(q_io_file_path(source));
    } else if (q_loader_text(source, &text, joined)) {
        problem = read_text(text);
    } else {
        return q_err(Q_ERR_TYPE);
    }
    if (problem) return problem;

    std::vector<int64_t> names;
    std::string letters;
    for (const column& c : columns) {
        if (!o.info && c.slot < 0) continue;
        names.push_back(c.name);
        letters += c.letter;
    }
    if (o.info) return q_loader_types_dict(names, letters);
    const bool has_target = sink.kind != sink.TABLE;
    if (has_target && (table.rows() || !chunks || (sink.kind == sink.FUNCTION && rejects_delivered < rejects.size()))) {
        if (failure refused = emit()) return refused;
    }
    ref answer = has_target ? q_loader_summary(rows, int64_t(rejects.size()), chunks, ignored,
                                               q_loader_types_dict(names, letters))
                            : table.take();
    if (answer.failed() || !o.store_rejects) return answer;
    const ref all = q_loader_rejects(rejects, 0, "csvLine");
    if (all.failed()) return all.share();
    if (failure refused = q_loader_store_rejects(o.rejects_table, all)) return refused;
    return answer;
}

// ---- the text, piece by piece ----

template <class F>
failure csv_reader::pump(F&& more) {
    // With a target each piece is a batch, so its size can be seen.
    const int64_t threads = tal_pool_threads();
    const size_t piece = sink.kind != sink.TABLE ? size_t(o.buffer_size)
                         : threads == 1          ? 1 << 20
                                                 : size_t(threads) << 21;
    constexpr size_t mark = 3, long_record = 1 << 16;
    std::string_view text;
    size_t used = 0;
    bool first = true, ended = false;
    for (size_t want = std::max(piece, mark); !ended && !has_enough(); first = false) {
        if (failure problem = more(want, used, &text, &ended)) return problem;
        const size_t before = first ? text.size() - tal_text_after_mark(text).size() : 0;
        if (failure problem = feed(text.substr(before), false, &used)) return problem;
        // A record that goes on and on is looked at again only when there is twice as much of it.
        want = used || text.size() < long_record ? piece : std::max(piece, text.size());
        read_so_far += used;
        used += before;
        if (sink.kind != sink.TABLE && table.rows()) {
            if (failure problem = emit()) return problem;
        }
        if (!table.expected_rows() && table.rows() && sink.kind == sink.TABLE)
            table.expect(int64_t(1.02 * double(source_size) / double(read_so_far) * double(table.rows())) + 1000);
    }
    return has_enough() ? failure() : feed(text.substr(used), true, &used);
}

failure csv_reader::read_text(std::string_view text) {
    size_t start = 0, end = 0;
    source_size = text.size();
    return pump([&](size_t want, size_t used, std::string_view* now, bool* ended) {
        start += used;
        *ended = text.size() - end < want;
        end = *ended ? text.size() : end + want;
        *now = text.substr(start, end - start);
        return failure();
    });
}

// Only what is being worked on is in memory.
failure csv_reader::read_file(const std::string& path) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const tal_file file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0 || about.st_size == 0 || q_io_zip_length(path) >= 0) {
        const ref name = tal_sym(tal_sym_intern(":" + path)), bytes = q_read1_wrap(name); // addresses and packed files
        return bytes.failed() ? failure(bytes.share()) : read_text({tal_data<char>(bytes), size_t(bytes->len)});
    }
    source_size = size_t(about.st_size);
    text_buffer text;
    int64_t offset = 0;
    return pump([&](size_t want, size_t used, std::string_view* now, bool* ended) -> failure {
        const size_t left = text.size() - used;
        char* begin = text.room(0) - text.size();
        std::memmove(begin, begin + used, left);
        text.wrote(begin + left);
        uint8_t* to = reinterpret_cast<uint8_t*>(text.room(want));
        constexpr int64_t slice = 1 << 20;
        const int64_t slices = int64_t((want + slice - 1) / slice);
        std::vector<int64_t> got(size_t(slices), 0);
        const bool whole = parallel_each(slices, [&](uint32_t, int64_t i) {
            const int64_t n = std::min(slice, int64_t(want) - i * slice);
            got[size_t(i)] = q_io_read_at(file.get(), to + i * slice, n, offset + i * slice);
        });
        if (!whole || tal_interrupted()) return q_err(Q_ERR_STOP);
        int64_t all = 0;
        for (int64_t n : got) {
            if (n < 0) return q_err(Q_ERR_IO);
            all += n;
            if (n < slice) break;
        }
        offset += all;
        text.wrote(reinterpret_cast<char*>(to) + all);
        *ended = all < int64_t(want);
        *now = text.view();
        return {};
    });
}

failure csv_reader::feed(std::string_view text, bool final, size_t* consumed) {
    *consumed = 0;
    if (!frozen) {
        stage(text, final);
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
        if (!record.next) return;
        const std::string_view own = rest.substr(0, record.length);
        const staged_record now{staged_to, record.length, line};
        staged_to += record.next;
        line += 1 + count_line_ends(own);
        if (d.comment && own.starts_with(d.comment)) continue;
        if (o.skip > 0) --o.skip;
        else if (!own.empty()) staged.push_back(now);
    }
}

failure csv_reader::emit() {
    rows += table.rows();
    const ref batch = table.take();
    if (batch.failed()) return batch.share();
    ref news;
    if (sink.kind == sink.FUNCTION) {
        news = q_loader_rejects(rejects, rejects_delivered, "csvLine");
        if (news.failed()) return news;
        rejects_delivered = rejects.size();
    }
    return q_loader_sink_emit(sink, batch, news, chunks++, rows);
}
