// The columns of a result, and those beside them, as one q table.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <mutex>
#include <shared_mutex>

#include "mem/limits.h"
#include "mem/pages.h"
#include "qlang/io/duckdb/databases.h"
#include "qlang/io/duckdb/memory.h"
#include "qlang/io/duckdb/read_columns.h"
#include "qlang/values/items.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// One column of the result, from its DuckDB type to its finished q data. fold() moves a
// companion's values into its parent and hides the companion, so that it does not show up as a
// column as well.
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
    // The name is a view into companion.name. For an ordinary column kind is -1 and nothing is
    // found, and a companion whose parent is not in the result stays a column like others. Neither
    // is a failure.
    std::string_view name;
    const int kind = qd_companion_of(companion.name, &name);
    const auto found = std::find_if(columns.begin(), columns.end(),
                                    [&](const shown_column& c) { return kind >= 0 && c.name == name; });
    if (found == columns.end()) return {};
    shown_column& parent = *found;
    const auto refuse = [&](const char* why) { return q_duckdb_fail("companion " + companion.name + ": " + why); };
    if (parent.map.is_record() || companion.map.is_record())
        return refuse("a record's fields rebuild through no cast leg yet");

    const bool is_flag = kind == QD_ISNULL || kind == QD_NOTNULL;
    if (!qd_co_admissible(parent.map, kind)) return refuse("no column of the parent's type grows it");
    const int8_t wanted = qd_companion_type(*parent.map.leaf, kind);
    // A flag says something of whole rows, so its depth may differ from that of a list parent. The
    // other kinds stand beside single items and need the same depth.
    if (companion.map.leaf->q_type != wanted || (!is_flag && companion.map.depth != parent.map.depth))
        return refuse(qd_companion_refusal(wanted));
    if (companion.data.companions[QD_ISNULL]) return refuse("a store companion holds NULL");
    // The depth is the companion's own: a plain boolean flag beside a column of lists only has to
    // have as many rows.
    if (!qd_mirrors(parent.data.values, companion.data.values, companion.map.depth))
        return refuse(kind == QD_TZOFF ? "is no int column mirroring its parent"
                                       : "does not mirror the shape of its parent");

    ref& place = parent.data.companions[kind];
    // Reading may have left flags of its own here. Both count: 0 1 0 and 0 0 1 become 0 1 1. In
    // other cases the stored column takes the place.
    if (place && is_flag && place->type == TAL_B8 && companion.data.values->type == TAL_B8) {
        for (int64_t i = 0; i < place->len; ++i)
            tal_data<uint8_t>(place)[i] |= tal_data<uint8_t>(companion.data.values)[i];
    } else {
        place = std::move(companion.data.values);
    }
    // Flags that are all zero say nothing, so they are dropped and no column is made for them.
    if (place->type == TAL_B8 && !std::memchr(tal_data<uint8_t>(place), 1, size_t(place->len))) place = {};
    companion.hidden = true;
    return {};
}

// Reads a result on all threads. Each takes some chunks when it is its turn, so that it knows which rows they are, and
// reads them into their place while others take the next ones.
class table_reading {
public:
    table_reading(qd_result& result, std::vector<qd_reader>& columns)
        : result(result), columns(columns), in_order(columns.size()) {
        // Only columns with parts count towards row_bytes, since make_room() reserves memory for
        // no others.
        for (const qd_reader& column : columns)
            if (column.has_parts()) row_bytes += column.item_bytes();
    }

    failure run() {
        read_some(); // most results have no more
        const auto work = [&](uint32_t, int64_t) {
            while (read_some()) {
            }
        };
        if (!result.at_end()) {
            if (!parallel_each(tal_pool_threads(), work)) return q_err(Q_ERR_STOP);
            last_long = rows * row_bytes;
        }
        // Entries were added in turn, so this goes through the result in row order and the first
        // failure found is that of the earliest rows. The problem comes first because a read that
        // failed early has no parts to index.
        for (some_rows& some : taken) {
            if (some.problem) return std::move(some.problem);
            for (size_t c = 0; c < columns.size(); ++c)
                if (failure why = columns[c].add(some.parts[c])) return why;
        }
        return {};
    }

private:
    struct chunk {
        duck_chunk data;
        int64_t rows = 0;
    };
    struct some_rows {
        std::vector<qd_reader> parts; // of each column
        failure problem;
    };

    // The lock is handed on to read(), which lets go of it as soon as others may go on. Each
    // thread writes to its own entry after that, and the atomic flag keeps the others from
    // starting anew.
    bool read_some() {
        std::unique_lock turn(taking);
        if (result.at_end() || failed) return false;
        some_rows& mine = taken.emplace_back();
        mine.problem = read(std::move(turn), &mine.parts);
        if (mine.problem) failed = true;
        return !mine.problem;
    }

    failure read(std::unique_lock<std::mutex> turn, std::vector<qd_reader>* parts) {
        constexpr size_t at_once = 32;
        std::vector<chunk> chunks;
        const int64_t first = rows;
        // Chunks without rows are dropped and do not count towards the limit.
        while (chunks.size() < at_once && !result.at_end()) {
            chunk next;
            if (failure why = result.next(&next.data, &next.rows)) return why;
            rows += next.rows;
            if (next.rows) chunks.push_back(std::move(next));
        }
        // Still under the first lock, so one thread at a time compares rows with room and grows
        // the columns.
        if (rows > room)
            if (failure why = make_room()) return why;
        for (const qd_reader& column : columns) parts->push_back(column.part(first));
        for (size_t c = 0; c < columns.size(); ++c) {
            if (columns[c].has_parts()) continue;
            // The new lock is taken before the assignment releases the old one. So nobody
            // overtakes: the next thread gets a column only after this one has read its rows
            // there, and each such column sees its rows in order.
            turn = std::unique_lock(in_order[c]); // only now the one behind us goes on
            if (failure why = read_column(columns[c], c, chunks)) return why;
        }
        turn.unlock();
        // Shared among readers. It keeps make_room() from moving the columns while parts are
        // written into them.
        const std::shared_lock stays(moving);
        for (size_t c = 0; c < columns.size(); ++c)
            if (columns[c].has_parts())
                if (failure why = read_column((*parts)[c], c, chunks)) return why;
        return {};
    }

    failure make_room() {
        const std::unique_lock nobody_reads(moving);
        // At the end of the result the size is known exactly; before that, doubling keeps the
        // number of moves small.
        int64_t n = result.at_end() ? rows : 2 * rows;
        // Often a result is as large as the last long one, whose memory then serves again.
        const int64_t as_before = last_long / std::max<int64_t>(row_bytes, 1);
        // With 8 bytes a row and 800000000 bytes last time, as_before is 100000000 rows. A result
        // that has passed 1562500 rows, a 64th of it, then gets room for all of them at once.
        if (!result.at_end() && rows < as_before && rows > as_before / 64 &&
            last_long < int64_t(tal_available_memory() / 2))
            n = as_before;
        const auto more = size_t(std::max<int64_t>(0, n - room) * row_bytes); // for all columns together
        qd_memory_share(more);
        if (!tal_vm_has_room(more)) return tal_oom();
        for (qd_reader& column : columns)
            if (column.has_parts())
                if (failure why = column.make_room(n)) return why;
        // The new room counts only once all columns have grown.
        return room = n, failure();
    }

    static failure read_column(qd_reader& reader, uint64_t column, const std::vector<chunk>& chunks) {
        for (const chunk& some : chunks) {
            duck vector = nullptr;
            if (failure why = duck_call(duckdb.data_chunk_get_vector, some.data, column, &vector)) return why;
            if (failure why = reader.read(vector, some.rows)) return why;
        }
        return {};
    }

    qd_result& result;
    std::vector<qd_reader>& columns;
    std::mutex taking;
    std::vector<std::mutex> in_order; // for columns without parts, which are read from end to end
    std::shared_mutex moving;         // of columns that grow
    int64_t rows = 0, room = 0, row_bytes = 0;
    static inline int64_t last_long = 0; // bytes
    // A deque, because read_some() keeps a reference to its entry while other threads append
    // theirs.
    std::deque<some_rows> taken;
    std::atomic<bool> failed = false;
};

} // namespace

ref q_duckdb_codec_result_to_table(qd_result& result) { return qd_read_table(result, nullptr); }

// Types are settled first, then all rows are read, and companions are folded only when every
// column is finished, since a companion may stand before its parent.
ref qd_read_table(qd_result& result, const qd_refine& refine) {
    if (result.columns.empty()) return tal_null();
    std::vector<shown_column> columns(result.columns.size());
    std::vector<qd_reader> readers;
    readers.reserve(columns.size());
    for (size_t i = 0; i < columns.size(); ++i) {
        shown_column& c = columns[i];
        c.name = result.columns[i].name;
        if (failure why = qd_map_read_logical(result.columns[i].type, &c.map)) return about(c.name, why);
        // Before the reader is made, which takes its types from this map.
        if (refine) refine(c.name, &c.map);
        const auto same = [&](const shown_column& other) { return other.name == c.name; };
        // The search stops at the first column of that name. For a, b, a the third finds the first
        // and is refused. fold() relies on this, as it finds parents by name.
        if (std::find_if(columns.begin(), columns.end(), same) != columns.begin() + int64_t(i))
            return q_duckdb_fail("two result columns named " + c.name);
        readers.emplace_back(c.map);
    }
    if (failure why = table_reading(result, readers).run()) return why;
    for (size_t i = 0; i < columns.size(); ++i)
        if (failure why = readers[i].finish(&columns[i].data)) return why;
    for (shown_column& c : columns)
        if (failure why = fold(columns, c)) return why;

    ref table = tal_table_new(int64_t(columns.size()));
    for (const shown_column& c : columns) {
        if (c.hidden) continue;
        table = tal_table_add_col(std::move(table), tal_sym_intern(c.name), c.data.values);
        for (int kind = 0; kind < qd_companions; ++kind) {
            // Companions follow their parent directly. After a failure the rest are skipped and
            // the table, which holds the failure, is returned below.
            if (!c.data.companions[kind] || table.failed()) continue;
            const std::string name = c.name + std::string(qd_companion_infix) + std::string(QD_CO_NAMES[kind]);
            table = tal_table_add_col(std::move(table), tal_sym_intern(name), c.data.companions[kind]);
        }
        if (table.failed()) return table;
    }
    return table;
}
