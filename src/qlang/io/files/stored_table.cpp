// A table is replaced as a whole (table_folder.h). Rows are added to all columns or to none: the first column has them
// last (growth.h), so its length is that of the table, and what other columns have beyond it belongs to a writer that
// is still at work, or to one that died.
#include "qlang/io/files/stored_table.h"

#include "interpreter/function.h"
#include "qlang/io/files/damaged_table.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/files/table_columns.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"

namespace {

ref corrupt() { return q_err(Q_ERR_CORRUPT); }

failure open_column(q_data_file& f, const std::string& path) {
    failure problem = f.open(path);
    if (problem && q_err_class(problem.get()) == "io") return q_corrupt(path, "not there"); // `.d` says that it is
    return q_corrupt_in(path, std::move(problem));
}

// How many rows the table has, and whether rows are being added to it.
failure rows_of(const std::string& first_column, int64_t* rows, bool* adding) {
    q_data_file f;
    if (failure problem = open_column(f, first_column)) return problem;
    *adding = f.adding;
    *rows = f.count;
    if (f.kind != q_data_file::object) return {};
    const ref whole = f.read();
    if (whole.failed()) return whole.share();
    *rows = is_collection(whole) ? whole->len : -1;
    return {};
}

ref read_once(const std::string& directory) {
    const ref names = q_column_names(directory);
    if (names.failed()) return names.share();
    ref table = tal_table_new(names->len);
    int64_t rows = 0;
    bool adding = false, longer = false;
    if (names->len) {
        if (failure problem = rows_of(q_column_path(directory, names, 0), &rows, &adding)) return problem;
    }
    for (int64_t i = 0; i < names->len && !table.failed(); ++i) {
        q_data_file f;
        if (failure problem = open_column(f, q_column_path(directory, names, i))) return problem;
        ref column = q_corrupt_in(f.path, f.read(rows));
        if (column.failed()) return column;
        if (!is_collection(column) || column->len != rows) return corrupt();
        longer |= f.kind != q_data_file::object && f.count > rows;
        if (column->type == TAL_ENUM) column = q_symbols_resolve(directory, f, std::move(column));
        if (column.failed()) return column;
        table = tal_table_add_col(std::move(table), tal_sym_at(names, i), column);
    }
    if (longer && !adding) { // somebody has added rows since we began, or the columns do not belong together
        int64_t now;
        if (failure problem = rows_of(q_column_path(directory, names, 0), &now, &adding)) return problem;
        if (now == rows && !adding) return corrupt();
    }
    if (!table.failed()) q_type_coord_mark(table, Q_STORED_SPLAYED, tal_sym_intern(":" + directory));
    return table;
}

} // namespace

ref q_splay_read(const std::string& directory) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    constexpr int patience = 20;
    tal_file calm;
    for (int attempt = 0;; ++attempt) {
        if (attempt == patience) { // one writer after the other replaces the table: now they wait for us
            calm = tal_file_open(directory.c_str(), TAL_FILE_READ);
            tal_file_lock_sh(calm);
        }
        const q_table_version version(directory);
        if (!version) return q_err(Q_ERR_TYPE);
        ref table = read_once(directory);
        if (version.is_current() || attempt > patience)
            return q_err_class(table) == "corrupt" ? q_table_in_pieces(directory, std::move(table)) : std::move(table);
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
    }
}

// Some columns of the table in a directory: `flip `a`b!`:db/t/`. While they are not there, and when the symbol is a
// plain name, the columns are empty and no query reads them.
static ref q_splay_flip(tal_t* names, tal_t* symbol) {
    if (q_is_vl(symbol)) return q_provider_flip(names, symbol->i64);
    if (names->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    const bool is_file = q_io_is_fsym(symbol);
    const std::string directory = q_io_file_path(symbol); // empty for a plain name
    if (is_file ? !directory.ends_with('/') : !symbol->i64) return q_err(Q_ERR_LENGTH);
    if (is_file && tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const ref whole = is_file && q_is_stored(directory + ".d") ? q_splay_read(directory) : tal_table_new(0);
    if (whole.failed()) return whole.share();
    bool there = true;
    for (int64_t i = 0; i < names->len; ++i) there = there && tal_table_get_col(whole, tal_sym_at(names, i));
    ref out = tal_table_new(names->len);
    for (int64_t i = 0; i < names->len && !out.failed(); ++i) {
        const int64_t name = tal_sym_at(names, i);
        const ref column = there ? share(tal_table_get_col(whole, name)) : tal_list_new(0);
        out = tal_table_add_col(std::move(out), name, column);
    }
    if (!out.failed()) q_type_coord_mark(out, there ? Q_STORED_SPLAYED : Q_STORED_FLIPPED, symbol->i64);
    return out;
}

[[maybe_unused]] static const bool installed = (q_flip_stored = q_splay_flip, true);
