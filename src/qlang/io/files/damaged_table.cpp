/*
 * Gets rows out of a stored table whose columns differ in length. The struct `pieces` opens each
 * column, asks whole_items how many rows it can give, and common_rows then reads the smallest of
 * these counts from all of them. q_table_in_pieces does this for a folder whose growth note marks
 * it as a copy, and otherwise puts the counts into an error. q_dotq_salvage_fn does it on request
 * and takes the list of symbols it finds. open() must run first, as it fills the names, files and
 * counts the other methods use.
 */
#include "qlang/io/files/damaged_table.h"

#include <algorithm>
#include <sys/stat.h>
#include <vector>

#include "interpreter/function.h"
#include "ops/rows/gather.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/files/table_columns.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/show/console.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/frame.h"
#include "qlang/values/tables.h"

namespace {

// How many items of a column are whole. -1 for a file that is none.
int64_t whole_items(q_data_file& f, const std::string& path) {
    // Set before open(), so that vector_head counts the items that fit into the file instead of
    // refusing a header that does not agree with its length.
    f.torn = true;
    if (f.open(path)) return -1;
    if (f.kind == q_data_file::object) {
        const ref all = f.read();
        return all.failed() || !is_collection(all) ? -1 : all->len;
    }
    // The other kinds lie in one file, so the count from the header is enough. A compressed nested
    // column is taken at its count as well.
    if (f.kind != q_data_file::nested_vector || f.zipped) return f.count;
    struct stat about;
    const tal_file second = q_open_stored(path + "#", TAL_FILE_READ | TAL_FILE_REGULAR);
    std::vector<int64_t> ends(size_t(f.count));
    const int64_t bytes = f.count * 8;
    if (!second || fstat(second.get(), &about) != 0 ||
        q_io_read_at(f.file.get(), reinterpret_cast<uint8_t*>(ends.data()), bytes, f.at) != bytes)
        return -1;
    // A row is whole if its end is not before the last one and lies within `name#`: with ends 3,
    // 7, 12 and 10 bytes there, two rows are.
    int64_t n = 0;
    for (int64_t last = 0; n < f.count && ends[size_t(n)] >= last && ends[size_t(n)] <= about.st_size; ++n)
        last = ends[size_t(n)];
    return n;
}

// From the list that stands there, though it may be another one by now; what it lacks is null.
ref names_of(const std::string& directory, const q_data_file& f, tal_t* column) {
    q_column_list any = f.list;
    any.names = -1;
    const q_found_list found = any.find(directory, f.domain);
    const ref list = found ? q_wirefile_read_column(found.path) : tal_vec_new(TAL_SYM, 0);
    if (list.failed()) return list.share();
    std::vector<int64_t> places;
    // A place behind the end of the list becomes -1, for which gather gives a null: with 3 names,
    // places 1 and 5 become 1 and -1.
    for (int64_t place : items<int64_t>(column)) places.push_back(place < list->len ? place : -1);
    return gather(list, places.data(), column->len);
}

// `files` and `rows` run in the order of `names`: an index means the same column in all three.
struct pieces {
    ref names;
    std::vector<q_data_file> files;
    std::vector<int64_t> rows; // of each column
    int64_t least = 0;

    failure open(const std::string& directory) {
        names = q_column_names(directory);
        if (names.failed()) return names.share();
        for (int64_t i = 0; i < names->len; ++i)
            rows.push_back(whole_items(files.emplace_back(), q_column_path(directory, names, i)));
        // A column that cannot be used counts -1 and so makes `least` -1. A table without columns
        // has 0 rows, and fits.
        least = rows.empty() ? 0 : *std::ranges::min_element(rows);
        return {};
    }
    bool fit() const { return least >= 0 && std::ranges::count(rows, least) == std::ssize(rows); }

    ref common_rows(const std::string& directory, bool any_list) {
        ref table = tal_table_new(names->len);
        for (int64_t i = 0; i < names->len && !table.failed(); ++i) {
            q_data_file& f = files[size_t(i)];
            // With such a column `least` is -1, which read() takes for all rows, so no table may
            // come out of this.
            if (rows[size_t(i)] < 0) return q_corrupt(f.path, "no column");
            ref column = f.read(least);
            if (!column.failed() && column->type == TAL_ENUM)
                column = any_list ? names_of(directory, f, column) : q_symbols_resolve(directory, f, std::move(column));
            if (column.failed()) return column;
            table = tal_table_add_col(std::move(table), tal_sym_at(names, i), column);
        }
        return table;
    }
};

} // namespace

ref q_table_in_pieces(const std::string& directory, ref problem) {
    pieces all;
    // If all counts agree the trouble lies elsewhere, and if one is -1 there are no common rows.
    // Both leave the first error as it was.
    if (all.open(directory) || all.fit() || all.least < 0) return problem;
    q_growth_note note;
    if (note.open(q_growth_note::path_in(directory)) && note.is_copy()) {
        ref table = all.common_rows(directory, false);
        if (table.failed()) return table;
        q_console_write_err(directory + " was copied while it grew: it has the " + std::to_string(all.least) +
                                " rows that all columns have",
                            true);
        return table;
    }
    constexpr int64_t most = 8; // that are told
    std::string each;
    for (int64_t i = 0; i < std::min(most, all.names->len); ++i) {
        each.append(i ? ", " : "").append(tal_sym_text(tal_sym_at(all.names, i)));
        each += " " + std::to_string(all.rows[size_t(i)]);
    }
    return q_corrupt(directory, "rows of its columns: " + each + (all.names->len > most ? ", ..." : ""));
}

ref q_dotq_salvage_fn(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const std::string directory = q_io_file_path(x);
    if (!q_io_is_fsym(x) || !directory.ends_with('/')) return q_err(Q_ERR_TYPE);
    return q_catch_full([&]() -> ref {
        pieces all;
        // Columns of equal length are read too, unlike in q_table_in_pieces: damage need not show
        // in the counts.
        if (failure problem = all.open(directory)) return problem;
        return all.common_rows(directory, true);
    });
}
