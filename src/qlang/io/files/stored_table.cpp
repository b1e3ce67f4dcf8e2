// A table is replaced as a whole (table_folder.h). Rows are added to all columns or to none: the first column has them
// last (growth.h), so its length is that of the table, and what other columns have beyond it belongs to a writer that
// is still at work, or to one that died.
#include "qlang/io/files/stored_table.h"

#include <set>
#include <unistd.h>
#include <vector>

#include "interpreter/function.h"
#include "qlang/behaviour/append.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/growth.h"
#include "qlang/io/files/symbol_file.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"

namespace {

[[maybe_unused]] const bool installed = (q_flip_stored = q_splay_flip, true);

ref corrupt() { return q_err(Q_ERR_CORRUPT); }

bool may_name_column(std::string_view name) {
    return !name.empty() && name.find_first_of("/\\") == name.npos && name != "." && name != ".." && name != ".d" &&
           name != ".writing" && name != ".written";
}

// Each column has its file, and may have two more beside it. Lists of symbols may lie there, too.
bool names_files(tal_t* table, const std::string& directory, const std::vector<std::string>& lists = {}) {
    std::set<std::string> taken;
    for (const std::string& list : lists)
        if (list.starts_with(directory)) taken.insert(list.substr(directory.size()));
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
        const std::string name(tal_sym_text(tal_table_col_name(table, i)));
        if (!may_name_column(name)) return false;
        for (const char* more : {"", "#", ".vlattr"})
            if (!taken.insert(name + more).second) return false;
    }
    return true;
}

ref column_names(const std::string& directory) {
    q_data_file f;
    if (failure problem = f.open(directory + ".d")) return problem;
    ref names = f.read();
    if (names.failed()) return names;
    if (names->type != TAL_SYM || names->len < f.count) return corrupt(); // cut short, it would hide columns
    for (int64_t i = 0; i < names->len; ++i) {
        if (!may_name_column(tal_sym_text(tal_sym_at(names, i)))) return corrupt();
    }
    return names;
}

std::string column_path(const std::string& directory, const tal_t* names, int64_t i) {
    return directory + std::string(tal_sym_text(tal_sym_at(names, i)));
}

failure open_column(q_data_file& f, const std::string& path) {
    failure problem = f.open(path);
    if (problem && q_err_class(problem.get()) == "io") return corrupt(); // `.d` says that it is there
    return problem;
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
    const ref names = column_names(directory);
    if (names.failed()) return names.share();
    ref table = tal_table_new(names->len);
    int64_t rows = 0;
    bool adding = false, longer = false;
    if (names->len) {
        if (failure problem = rows_of(column_path(directory, names, 0), &rows, &adding)) return problem;
    }
    for (int64_t i = 0; i < names->len && !table.failed(); ++i) {
        q_data_file f;
        if (failure problem = open_column(f, column_path(directory, names, i))) return problem;
        ref column = f.read(rows);
        if (column.failed()) return column;
        if (!is_collection(column) || column->len != rows) return corrupt();
        longer |= f.kind != q_data_file::object && f.count > rows;
        if (column->type == TAL_ENUM) column = q_symbols_resolve(directory, f, std::move(column));
        if (column.failed()) return column;
        table = tal_table_add_col(std::move(table), tal_sym_at(names, i), column);
    }
    if (longer && !adding) { // somebody has added rows since we began, or the columns do not belong together
        int64_t now;
        if (failure problem = rows_of(column_path(directory, names, 0), &now, &adding)) return problem;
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
        if (version.is_current() || attempt > patience) return table;
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
    }
}

ref q_splay_flip(tal_t* names, tal_t* symbol) {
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

// ---- writing -----------------------------------------------------------------------------------

namespace {

// A column as a file, or as two.
struct column_image {
    q_file_image main, items;
    q_nested_items nested;
    ref kept; // what the images look into
    bool has_items = false;

    failure make(ref column) {
        kept = std::move(column);
        if (q_type_is_general(kept)) {
            if (failure problem = nested.gather(kept)) return problem;
            has_items = true;
            main.head = q_vector_head(uint8_t(q_nested_type + nested.type), false, kept->len);
            main.count_at = 8;
            main.items = {reinterpret_cast<const uint8_t*>(nested.ends.data()), nested.ends.size() * 8};
            items.items = q_bytes(nested.data);
            return {};
        }
        if (kept->type <= 0 || kept->type > TAL_ENUM) return q_err(Q_ERR_TYPE);
        return q_wirefile_image(kept, &main);
    }
};

// Rows of a table that is a variable are kept as the keys that they stand for.
ref without_links(tal_t* column) {
    const q_enum_kind kind = column->type == TAL_ENUM ? q_enum_domain_kind(q_enum_domain(column)) : Q_ENUM_SYMBOLS;
    return kind == Q_ENUM_SYMBOLS || kind == Q_ENUM_UNBOUND ? share(column) : q_enum_decay(column);
}

std::string last_part(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// Where the symbols of a table's columns go: to the list that the writer names, else to that of the table which stands in
// the directory, else to the one where readers look first.
class chosen_lists {
public:
    chosen_lists(const std::string& directory, const std::string& named) : directory(directory), named(named) {
        const ref names = named.empty() && q_is_stored(directory + ".d") ? column_names(directory) : ref();
        for (int64_t i = 0; names && !names.failed() && i < names->len; ++i) {
            q_data_file f;
            if (f.open(column_path(directory, names, i)) || f.domain.empty()) continue;
            if (q_found_list list = f.list.find(directory, f.domain)) old.emplace_back(tal_sym_at(names, i), list.path);
        }
    }
    // Empty for other columns. Those that are positions already stay with a list of the same name.
    std::string of(int64_t name, const tal_t* column) const {
        std::string list;
        if (column->type == TAL_ENUM && q_enum_domain_kind(q_enum_domain(column)) == Q_ENUM_SYMBOLS)
            list = tal_sym_text(q_enum_domain(column));
        else if (column->type != TAL_SYM) return "";
        if (!named.empty())
            return list.empty() ? named : named.substr(0, named.size() - last_part(named).size()) + list;
        const std::string* other = nullptr;
        for (const auto& [owner, path] : old) {
            if (!list.empty() && last_part(path) != list) continue;
            if (owner == name) return path;
            if (!other) other = &path;
        }
        return other ? *other : q_symbol_path(directory, list.empty() ? "sym" : list);
    }

private:
    const std::string &directory, &named;
    std::vector<std::pair<int64_t, std::string>> old; // by column
};

// `paths`: for each column of symbols, where its list is.
failure write_columns(q_table_writer& writer, const std::string& directory, const std::vector<std::string>& paths,
                      tal_t* table, const q_io_zip_how& how) {
    if (!names_files(table, directory, paths)) return q_err(Q_ERR_TYPE);
    std::vector<ref> columns;
    std::vector<q_column_list> lists(paths.size());
    {
        q_symbol_files files;
        if (failure problem = files.open(paths)) return problem;
        for (size_t i = 0; i < paths.size(); ++i) {
            tal_t* column = tal_table_get_col_idx(table, int64_t(i));
            columns.push_back(files[i] ? files[i]->enumerate(column) : share(column));
            if (columns.back().failed()) return std::move(columns.back());
        }
        if (failure problem = files.commit()) return problem;
        for (size_t i = 0; i < paths.size(); ++i)
            if (files[i]) lists[i] = files[i]->facts(directory);
    }
    ref names = tal_vec_new(TAL_SYM, tal_table_ncols(table));
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
        const int64_t id = tal_table_col_name(table, i);
        const std::string name(tal_sym_text(id));
        const tal_t* column = tal_table_get_col_idx(table, i);
        column_image image;
        std::string note;
        failure problem = image.make(std::move(columns[size_t(i)]));
        if (!problem && lists[size_t(i)]) lists[size_t(i)].put(&image.main.head);
        if (!problem) problem = q_wirefile_put(writer, name, image.main, how);
        if (!problem && image.has_items)
            problem = q_wirefile_put(writer, name + "#", image.items, image.items.items.empty() ? q_io_zip_how() : how);
        if (!problem && !how.algorithm && !image.has_items)
            problem = q_attr_note_for(q_attr_letter(column), column->len, image.main, &note);
        if (!problem && !note.empty()) problem = writer.write(name + ".vlattr", {q_bytes(note)});
        if (problem) return problem;
        names = tal_vec_push<int64_t>(std::move(names), id);
    }
    if (names.failed()) return names;
    q_file_image dot_d;
    failure problem = q_wirefile_image(names, &dot_d);
    if (!problem) problem = q_wirefile_put(writer, ".d", dot_d, {});
    if (problem) return problem;
    return writer.commit();
}

failure write_table(q_table_writer& writer, const std::string& directory, const std::string& named, tal_t* given,
                    const q_io_zip_how& how) {
    const ref table = q_table_map_cols(given, without_links);
    if (table.failed()) return table.share();
    const chosen_lists lists(directory, named);
    std::vector<std::string> paths;
    for (int64_t i = 0; i < tal_table_ncols(table); ++i)
        paths.push_back(lists.of(tal_table_col_name(table, i), tal_table_get_col_idx(table, i)));
    return write_columns(writer, directory, paths, table, how);
}

} // namespace

failure q_splay_write(const std::string& directory, const std::string& symbols, tal_t* table, const q_io_zip_how& how) {
    if (!directory.ends_with('/') || !q_type_is_table(table) || tal_table_ncols(table) == 0) return q_err(Q_ERR_TYPE);
    if (failure refused = q_io_write_refused(directory)) return refused;
    if (!names_files(table, directory, {symbols})) return q_err(Q_ERR_TYPE);
    q_table_writer writer;
    if (failure problem = writer.open(directory)) return problem;
    return write_table(writer, directory, symbols, table, how);
}

// ---- adding rows -------------------------------------------------------------------------------

namespace {

// A table that is there already, and its columns' files.
struct stored_columns {
    std::vector<q_data_file> files;
    std::vector<std::string> lists; // where the list of each column is; empty for other columns
    ref empty;                      // without rows
    bool grow = true;               // whether all of them can take rows in place

    failure open(const std::string& directory, const tal_t* names) {
        empty = tal_table_new(names->len);
        for (int64_t i = 0; i < names->len && !empty.failed(); ++i) {
            q_data_file& f = files.emplace_back();
            if (failure problem = f.open(column_path(directory, names, i), TAL_FILE_READ | TAL_FILE_WRITE))
                return problem;
            grow = grow && f.grows();
            lists.emplace_back();
            if (!f.domain.empty()) {
                std::string refused;
                lists.back() = f.list.find(directory, f.domain, &refused).path;
                if (lists.back().empty() && (f.list || !refused.empty()))
                    return q_symbols_missing(directory, f, refused);
                if (lists.back().empty()) lists.back() = q_symbol_path(directory, f.domain);
            }
            const ref column = f.empty();
            if (column.failed()) return column.share();
            empty = tal_table_add_col(std::move(empty), tal_sym_at(names, i), column);
        }
        return empty.failed() ? failure(empty.share()) : failure();
    }
};

// The new rows with the columns of the table; symbols are plain.
ref rows_for(tal_t* table, tal_t* rows) {
    const ref more = q_table_rows_normalize(table, rows, false);
    if (more.failed()) return more.share();
    ref out = tal_table_new(tal_table_ncols(table));
    for (int64_t i = 0; i < tal_table_ncols(table) && !out.failed(); ++i) {
        const int8_t type = tal_table_get_col_idx(table, i)->type;
        const ref column = q_enum_plain(tal_table_get_col_idx(more, i));
        if (column.failed()) return column.share();
        const bool general = type == TAL_LIST && q_type_is_general(column);
        if (!general && column->type != (type == TAL_ENUM ? int8_t(TAL_SYM) : type)) return q_err(Q_ERR_TYPE);
        out = tal_table_add_col(std::move(out), tal_table_col_name(table, i), column);
    }
    return out;
}

// Whether a column that says nothing of its list can stand on this one: it has a name for each position.
failure read_through(const q_data_file& f, int64_t rows, const std::string& path, const q_symbol_file& list) {
    const ref column = f.read(rows);
    if (column.failed()) return column.share();
    int64_t last = -1;
    for (int64_t position : items<int64_t>(column)) last = std::max(last, position);
    return last < list.count() ? failure() : failure(q_symbols_missing("", f, path));
}

// The rows with their symbols as positions. Columns say what list that is before they get them.
failure enumerate(const std::string& directory, stored_columns& table, tal_t* rows, int64_t count,
                  std::vector<ref>* out) {
    q_symbol_files lists;
    if (failure problem = lists.open(table.lists)) return problem;
    std::vector<bool> says(table.files.size());
    for (size_t i = 0; i < says.size(); ++i) {
        const q_data_file& f = table.files[i];
        if (!lists[i]) continue;
        says[i] = f.list || q_lists_above(directory, f.domain) < 2; // nobody knows which one was meant
        if (f.list && !lists[i]->fits(f.list)) return q_symbols_missing(directory, f, table.lists[i]);
        if (f.list || !says[i]) continue;
        if (failure problem = read_through(f, count, table.lists[i], *lists[i])) return problem;
    }
    for (size_t i = 0; i < table.files.size(); ++i) {
        tal_t* column = tal_table_get_col_idx(rows, int64_t(i));
        out->push_back(lists[i] ? lists[i]->enumerate(column) : share(column));
        if (out->back().failed()) return std::move(out->back());
    }
    if (failure problem = lists.commit()) return problem;
    for (size_t i = 0; i < table.files.size(); ++i) {
        const q_data_file& f = table.files[i];
        if (!says[i]) continue;
        if (failure problem = lists[i]->facts(directory, f.list).write(f.file, f.list)) return problem;
    }
    return {};
}

failure grow(const std::string& directory, stored_columns& table, tal_t* rows, int64_t count) {
    std::vector<ref> columns;
    if (failure problem = enumerate(directory, table, rows, count, &columns)) return problem;
    q_file_growth growth;
    for (size_t i = 0; i < columns.size(); ++i) {
        if (failure problem = growth.add(table.files[i], columns[i], count)) return problem;
    }
    return growth.keep();
}

} // namespace

failure q_splay_append(const std::string& directory, tal_t* rows) {
    const bool may_begin = q_type_is_table(rows) && tal_table_ncols(rows) && names_files(rows, directory);
    if (!may_begin && !q_is_stored(directory + ".d")) return q_err(Q_ERR_TYPE);
    q_table_writer writer; // holds the others off
    if (failure problem = writer.open(directory)) return problem;
    if (!q_is_stored(directory + ".d")) {
        if (!may_begin) return q_err(Q_ERR_TYPE);
        return write_table(writer, directory, "", rows, q_wirefile_default_zip());
    }
    const ref names = column_names(directory);
    if (names.failed()) return names.share();
    if (names->len == 0) return q_err(Q_ERR_TYPE);
    stored_columns table;
    if (failure problem = table.open(directory, names)) return problem;
    const ref more = rows_for(table.empty, rows);
    if (more.failed()) return more.share();
    if (table.grow) {
        failure problem = grow(directory, table, more, table.files[0].count);
        for (int64_t i = 0; !problem && i < names->len; ++i)
            unlink((column_path(directory, names, i) + ".vlattr").c_str());
        return problem;
    }
    // Compressed columns are written anew, and then all are.
    const ref old = q_splay_read(directory), plain = old.failed() ? old.share() : q_table_map_cols(old, q_enum_plain),
              both = plain.failed() ? plain.share() : q_join(plain, more);
    if (both.failed()) return both.share();
    q_io_zip_how how;
    if (failure problem = q_io_zip_setting(column_path(directory, names, 0), &how)) return problem;
    return write_columns(writer, directory, table.lists, both, how);
}
