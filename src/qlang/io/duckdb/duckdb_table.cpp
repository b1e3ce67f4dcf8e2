// The columns of a result, and those beside them, as one q table.
#include <algorithm>
#include <cstring>

#include "qlang/io/duckdb/duckdb_read.h"
#include "qlang/io/duckdb/q_duckdb.h"
#include "qlang/values/q_list.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// Turns a DuckDB result into one q table. qd_read_table makes a map and a reader for each column,
// and read_all feeds the chunks to the readers, a column to a thread, while the next batch is
// fetched. When the readers have finished, fold moves columns that are companions of another
// column into that parent and hides them. The table is put together last, with each parent's
// companions directly behind it. The first failure on this way ends the whole and is the answer.
struct shown_column {
    std::string name;
    qd_map map;
    qd_column data;
    bool hidden = false;
};

ref about(const std::string& name, const failure& why) {
    return q_duckdb_fail("column " + name + ": " + std::string(q_err_text(why.get())));
}

// A stored table has its companions as columns of their own. They go back to where they belong.
failure fold(std::vector<shown_column>& columns, shown_column& companion) {
    std::string_view name;
    // Where the name is not a companion's, or its parent is not in the result, nothing is found
    // and the column stays an ordinary one.
    const int kind = qd_companion_of(companion.name, &name);
    const auto found = std::find_if(columns.begin(), columns.end(),
                                    [&](const shown_column& c) { return kind >= 0 && c.name == name; });
    if (found == columns.end()) return {};
    shown_column& parent = *found;
    const auto refuse = [&](const char* why) { return q_duckdb_fail("companion " + companion.name + ": " + why); };
    if (parent.map.is_record() || companion.map.is_record())
        return refuse("a record's fields rebuild through no cast leg yet");

    // The two flags say something of whole rows, so their depth need not be the parent's; other
    // companions must be nested as deeply as it.
    const bool is_flag = kind == QD_ISNULL || kind == QD_NOTNULL;
    if (!qd_co_admissible(parent.map, kind)) return refuse("no column of the parent's type grows it");
    const int8_t wanted = qd_companion_type(*parent.map.leaf, kind);
    if (companion.map.leaf->q_type != wanted || (!is_flag && companion.map.depth != parent.map.depth))
        return refuse(qd_companion_refusal(wanted));
    if (companion.data.companions[QD_ISNULL]) return refuse("a store companion holds NULL");
    if (!qd_mirrors(parent.data.values, companion.data.values, companion.map.depth))
        return refuse(kind == QD_TZOFF ? "is no int column mirroring its parent"
                                       : "does not mirror the shape of its parent");

    ref& place = parent.data.companions[kind];
    // The reader may have put flags here already. Two flat vectors are joined by OR: 0 1 0 and 1 0
    // 0 give 1 1 0. In other cases the stored companion takes the place.
    if (place && is_flag && place->type == TAL_B8 && companion.data.values->type == TAL_B8) {
        for (int64_t i = 0; i < place->len; ++i)
            tal_data<uint8_t>(place)[i] |= tal_data<uint8_t>(companion.data.values)[i];
    } else {
        place = std::move(companion.data.values);
    }
    // Flags without a single 1 tell nothing, so 0 0 0 adds no column; nor does the empty vector of
    // a table without rows.
    if (place->type == TAL_B8 && !std::memchr(tal_data<uint8_t>(place), 1, size_t(place->len))) place = {};
    // Its values may have been moved out above, so the table must not take this column any more.
    companion.hidden = true;
    return {};
}

// Each thread reads a column of them; so many that it seldom waits for the others.
failure some_chunks(qd_result& result, std::vector<duck_chunk>* chunks) {
    constexpr size_t at_once = 128;
    // Chunks without rows are passed over and do not count, so an empty vector afterwards means
    // the end of the result. read_all ends by that.
    for (chunks->clear(); chunks->size() < at_once && !result.at_end();) {
        duck_chunk chunk;
        int64_t rows;
        if (failure why = result.next(&chunk, &rows)) return why;
        if (!chunk) break;
        if (rows) chunks->push_back(std::move(chunk));
    }
    return {};
}

// Goes through the chunks in their order, which is the order of rows. It changes no reader but its
// own, so several threads can share the chunks.
failure read_column(qd_reader& reader, uint64_t i, const std::vector<duck_chunk>& chunks) {
    for (const duck_chunk& chunk : chunks) {
        duck vector = nullptr;
        uint64_t rows = 0;
        if (failure why = duck_call(duckdb.data_chunk_get_vector, chunk, i, &vector)) return why;
        if (failure why = duck_call(duckdb.data_chunk_get_size, chunk, &rows)) return why;
        if (failure why = reader.read(vector, int64_t(rows))) return why;
    }
    return {};
}

// While some chunks are read, each column by a thread, another thread gets the next ones.
failure read_all(qd_result& result, std::vector<qd_reader>& readers) {
    std::vector<duck_chunk> chunks, next;
    // One place for each job, so that no two threads write to the same one. With 3 columns, jobs 1
    // to 3 use places 0 to 2, and job 0, which fetches, has place 3.
    std::vector<failure> problems(readers.size() + 1);
    failure& ended = problems.back();
    const auto work = [&](uint32_t, int64_t i) {
        if (!i) ended = some_chunks(result, &next);
        else problems[size_t(i) - 1] = read_column(readers[size_t(i) - 1], uint64_t(i) - 1, chunks);
    };
    if (failure why = some_chunks(result, &chunks)) return why;
    // The swap comes when all jobs are done: what was fetched is read next, and the batch already
    // read is cleared by the next fetch. At the end of the result the fetch leaves nothing, and
    // the loop stops.
    for (; !chunks.empty(); std::swap(chunks, next)) {
        const int64_t n = int64_t(readers.size()) + 1;
        // One last chunk is read on this thread, without the others.
        if (result.at_end() && chunks.size() == 1)
            for (int64_t i = 0; i < n; ++i) work(0, i);
        else if (!parallel_each(n, work)) return q_err(Q_ERR_STOP);
        for (failure& why : problems)
            if (why) return std::move(why);
    }
    return {};
}

} // namespace

ref q_duckdb_codec_result_to_table(qd_result& result) { return qd_read_table(result, nullptr); }

ref qd_read_table(qd_result& result, const qd_refine& refine) {
    if (result.columns.empty()) return tal_null();
    std::vector<shown_column> columns(result.columns.size());
    std::vector<qd_reader> readers;
    readers.reserve(columns.size());
    for (size_t i = 0; i < columns.size(); ++i) {
        shown_column& c = columns[i];
        c.name = result.columns[i].name;
        if (failure why = qd_map_read_logical(result.columns[i].type, &c.map)) return about(c.name, why);
        // Must come before the reader is made, which is built from the map.
        if (refine) refine(c.name, &c.map);
        const auto same = [&](const shown_column& other) { return other.name == c.name; };
        // Later columns have no name yet, so the first match is this column unless an earlier one
        // has its name: with a, b, a the third finds index 0. fold looks for parents by name and
        // needs them to differ.
        if (std::find_if(columns.begin(), columns.end(), same) != columns.begin() + int64_t(i))
            return q_duckdb_fail("two result columns named " + c.name);
        readers.emplace_back(c.map);
    }
    if (failure why = read_all(result, readers)) return why;
    for (size_t i = 0; i < columns.size(); ++i)
        if (failure why = readers[i].finish(&columns[i].data)) return why;
    // Waits until all columns are finished, as a companion may stand before its parent or behind
    // it.
    for (shown_column& c : columns)
        if (failure why = fold(columns, c)) return why;

    ref table = tal_table_new(int64_t(columns.size()));
    for (const shown_column& c : columns) {
        if (c.hidden) continue;
        table = tal_table_add_col(std::move(table), tal_sym_intern(c.name), c.data.values);
        for (int kind = 0; kind < qd_companions; ++kind) {
            if (!c.data.companions[kind] || table.failed()) continue;
            const std::string name = c.name + std::string(qd_companion_infix) + std::string(QD_CO_NAMES[kind]);
            table = tal_table_add_col(std::move(table), tal_sym_intern(name), c.data.companions[kind]);
        }
        if (table.failed()) return table;
    }
    return table;
}
