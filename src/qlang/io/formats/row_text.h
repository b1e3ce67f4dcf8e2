// Rows of a table as text, which all threads write.
//
// A `Writer` is what one thread writes with: a text_buffer `out`, and a `problem` for when it answers false.
#pragma once

#include <atomic>
#include <vector>

#include "ops/rows/texts.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/io/files/text_buffer.h"
#include "runtime/interrupt.h"

// put(writer, i) for each row. The text comes to take(text) piece by piece, in the order of the rows.
template <class Writer, class Put, class Take>
failure write_rows(int64_t n, Put&& put, Take&& take) {
    constexpr int64_t rows = 4096;
    struct alignas(64) piece { // threads that write into one line of the cache wait for each other
        Writer writer;
        bool whole;
    };
    const int64_t threads = tal_pool_threads();
    std::vector<piece> pieces(size_t(std::clamp<int64_t>((n + rows - 1) / rows, 1, threads == 1 ? 1 : 8 * threads)));
    for (int64_t start = 0; start < n;) {
        const int64_t count = std::min(int64_t(pieces.size()), (n - start + rows - 1) / rows);
        const bool done = parallel_each(count, [&](uint32_t, int64_t k) {
            piece& now = pieces[size_t(k)];
            now.writer.out.clear();
            int64_t i = start + k * rows;
            const int64_t end = std::min(n, i + rows);
            while (i < end && put(now.writer, i)) ++i;
            now.whole = i == end;
        });
        if (!done || tal_interrupted()) return q_err(Q_ERR_STOP);
        for (const piece& now : std::span(pieces).first(size_t(count))) {
            if (!now.whole) return q_err(now.writer.problem);
            if (failure problem = take(now.writer.out.view())) return problem;
        }
        start += count * rows;
    }
    return {};
}

// The same as a list of lines, put without their ends.
template <class Writer, class Put>
ref rows_as_lines(std::string_view header, int64_t n, Put&& put) {
    constexpr int64_t per_task = 4096;
    std::atomic<int> problem = -1;
    const bool titled = !header.empty();
    ref lines = build_texts_in_parts(n + titled, per_task, [&](text_builder& to, int64_t line, int64_t end) {
        Writer writer;
        if (titled && line == 0) to.add(header), ++line;
        for (; line < end && problem < 0; ++line) {
            writer.out.clear();
            if (put(writer, line - titled)) to.add(writer.out.view());
            else problem = writer.problem;
        }
    });
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    return problem < 0 ? std::move(lines) : q_err(q_err_kind(problem.load()));
}

// The same as a file.
template <class Writer, class Put>
failure rows_to_file(const std::string& path, std::string_view header, int64_t n, Put&& put) {
    if (failure problem = q_table_settle(path)) return problem;
    q_io_batch file;
    failure problem = file.write(path, {q_bytes(header)});
    if (!problem) problem = write_rows<Writer>(n, put, [&](std::string_view text) { return file.add(q_bytes(text)); });
    return problem ? std::move(problem) : file.commit();
}
