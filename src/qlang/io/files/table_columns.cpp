// A column is an image first, one file or two, and goes to the disk with the others. Names are in their lists before.
#include "qlang/io/files/table_columns.h"

#include <set>

#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/symbol_file.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

// A column's name becomes a file directly in the table's directory. So a name like a/b is refused,
// and so are the names that the table's other files use.
static bool may_name_column(std::string_view name) {
    return !name.empty() && name.find_first_of("/\\") == name.npos && name != "." && name != ".." && name != ".d" &&
           name != ".writing" && name != ".written" && !q_growth_note::is_name(name);
}

// Everything that would be a file in the directory is put in one set: lists, columns, and each
// column's name with the companion suffixes. A column x therefore excludes another one named x
// with such a suffix, whichever of the two comes first.
bool q_columns_name_files(tal_t* table, const std::string& directory, const std::vector<std::string>& lists) {
    std::set<std::string> taken;
    // Lists outside the directory cannot collide and are left out. Several columns may share a
    // list, so a repeated one is no error here.
    for (const std::string& list : lists)
        if (list.starts_with(directory)) taken.insert(list.substr(directory.size()));
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
        const std::string name(tal_sym_text(tal_table_col_name(table, i)));
        if (!may_name_column(name) || !taken.insert(name).second) return false;
        for (const char* more : q_column_companions)
            if (!taken.insert(name + more).second) return false;
    }
    return true;
}

ref q_column_names(const std::string& directory) {
    q_data_file f;
    if (failure problem = f.open(directory + ".d")) return problem;
    ref names = f.read();
    if (names.failed()) return names;
    if (names->type != TAL_SYM || names->len < f.count) return q_err(Q_ERR_CORRUPT); // cut short, it would hide columns
    // These names are joined to the directory to make paths, so what was read has to keep the same
    // rule as what is written; a name such as ../x would lead out of the table.
    for (int64_t i = 0; i < names->len; ++i) {
        if (!may_name_column(tal_sym_text(tal_sym_at(names, i)))) return q_err(Q_ERR_CORRUPT);
    }
    return names;
}

// No separator is added, so the directory must end with a slash: db/t/ and price give db/t/price.
std::string q_column_path(const std::string& directory, const tal_t* names, int64_t i) {
    return directory + std::string(tal_sym_text(tal_sym_at(names, i)));
}

// ---- writing -----------------------------------------------------------------------------------

namespace {

// A column as a file, or as two.
struct column_image {
    // The images hold no items themselves but look into kept and nested. Both must stay unchanged
    // until the files are written.
    q_file_image main, items;
    q_nested_items nested;
    ref kept; // what the images look into
    bool has_items = false;

    failure make(ref column, int8_t type_of_none) {
        kept = std::move(column);
        if (q_type_is_general(kept)) {
            if (failure problem = nested.gather(kept)) return problem;
            // When no row has an item, the lists cannot tell their type, and the caller's is
            // taken. That has to happen before the head is made, since the type goes into it.
            if (!nested.type) nested.type = type_of_none;
            has_items = true;
            main.head = q_vector_head(uint8_t(q_nested_type + nested.type), false, kept->len);
            main.count_at = 8;
            main.items = {reinterpret_cast<const uint8_t*>(nested.ends.data()), nested.ends.size() * 8};
            items.items = q_bytes(nested.data);
            return {};
        }
        // General lists are dealt with above, so just vectors up to enumerations are left.
        // q_write_columns() turns this type error into one that names the column.
        if (kept->type <= 0 || kept->type > TAL_ENUM) return q_err(Q_ERR_TYPE);
        return q_wirefile_image(kept, &main);
    }
};

// The letter comes from the table's column, but runs are counted in what is written, which for
// symbols are positions. Only `p` needs them.
failure put_attribute(q_table_writer& writer, const std::string& name, const tal_t* column, const column_image& image) {
    const char letter = q_attr_letter(column);
    return q_attr_put(writer, name, letter, column->len, image.main,
                      letter == 'p' ? q_attr_runs(image.kept) : std::nullopt);
}

// A column that stays in a new table is on the disk before that: rows may have come a moment ago.
failure sync(const std::string& path) {
    // A file that cannot be opened is passed over, because a column without lists has no second
    // one. Only a failed sync is an error.
    for (const char* more : {"", "#"}) {
        const tal_file file = tal_file_open((path + more).c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
        if (file && tal_file_sync(file)) return q_io_error(path);
    }
    return {};
}

} // namespace

ref q_column_unlinked(tal_t* column) {
    // Columns that are no enumerations are given the symbol kind just to pass through as they are.
    // Enumerations over anything but symbols lose their link and become values, while unbound ones
    // are kept.
    const q_enum_kind kind = column->type == TAL_ENUM ? q_enum_domain_kind(q_enum_domain(column)) : Q_ENUM_SYMBOLS;
    return kind == Q_ENUM_SYMBOLS || kind == Q_ENUM_UNBOUND ? share(column) : q_enum_decay(column);
}

// Remembers which lists the columns of the present table stand on, in their order. With a named
// list this is not needed. A column that cannot be opened is skipped, as this only helps to
// choose.
q_chosen_lists::q_chosen_lists(const std::string& directory, const std::string& named)
    : directory(directory), named(named) {
    const ref names = named.empty() && q_is_stored(directory + ".d") ? q_column_names(directory) : ref();
    for (int64_t i = 0; names && !names.failed() && i < names->len; ++i) {
        q_data_file f;
        if (f.open(q_column_path(directory, names, i)) || f.domain.empty()) continue;
        if (q_found_list list = f.list.find(directory, f.domain)) old.emplace_back(tal_sym_at(names, i), list.path);
    }
}

// A named list comes first, then the one this column had, then the first that another old column
// had, and last the default in the directory. An enumeration accepts only old lists with the name
// of its domain, while plain symbols accept any. An empty result means that the column needs no
// list.
std::string q_chosen_lists::of(int64_t column_name, const tal_t* column) const {
    std::string list;
    if (column->type == TAL_ENUM && q_enum_domain_kind(q_enum_domain(column)) == Q_ENUM_SYMBOLS)
        list = tal_sym_text(q_enum_domain(column));
    else if (column->type != TAL_SYM) return "";
    // An enumeration keeps its domain's name beside the named list: with db/sym named, one over
    // cur goes to db/cur.
    if (!named.empty()) return list.empty() ? named : q_folder_of(named) + list;
    const std::string* other = nullptr;
    for (const auto& [owner, path] : old) {
        if (!list.empty() && q_name_in_folder(path) != list) continue;
        if (owner == column_name) return path;
        if (!other) other = &path;
    }
    return other ? *other : q_symbol_path(directory, list.empty() ? "sym" : list);
}

// Only type errors are given the column's name; others pass unchanged.
failure q_column_refused(failure problem, int64_t name) {
    if (!q_err_is(problem.get(), Q_ERR_TYPE)) return problem;
    return q_err_why(Q_ERR_TYPE, "column " + std::string(tal_sym_text(name)));
}

// The plans must be in the order of the table's columns, one for each. Symbols go to their lists
// first, then come the columns, their attributes and `.d`, and the commit is last. A failure on
// the way returns without it, though names may already have been added to lists.
failure q_write_columns(q_table_writer& writer, const std::string& directory, const std::vector<q_column_plan>& plans,
                        tal_t* table) {
    std::vector<std::string> paths;
    // A column that stays has its positions on the disk, so its list is neither opened nor
    // extended.
    for (const q_column_plan& plan : plans) paths.push_back(plan.stays ? "" : plan.list);
    if (!q_columns_name_files(table, directory, paths)) return q_err(Q_ERR_TYPE);
    std::vector<ref> columns;
    std::vector<q_column_list> lists(paths.size());
    {
        // The lists are needed only in this block. What the heads have to say of them is copied
        // out as facts before it ends.
        q_symbol_files files;
        if (failure problem = files.open(paths)) return problem;
        for (size_t i = 0; i < paths.size(); ++i) {
            tal_t* column = tal_table_get_col_idx(table, int64_t(i));
            columns.push_back(files[i] ? files[i]->enumerate(column) : share(column));
            if (columns.back().failed())
                return q_column_refused(std::move(columns.back()), tal_table_col_name(table, int64_t(i)));
        }
        if (failure problem = files.commit()) return problem;
        for (size_t i = 0; i < paths.size(); ++i)
            if (files[i]) lists[i] = files[i]->facts(directory);
    }
    ref names = tal_vec_new(TAL_SYM, tal_table_ncols(table));
    // Columns that are files as they are go to the disk together. What has to be made for a file is written at once, and
    // its memory is free for the next.
    std::vector<column_image> images(columns.size());
    std::vector<q_table_writer::whole_file> plain;
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
        const int64_t id = tal_table_col_name(table, i);
        names = tal_vec_push<int64_t>(std::move(names), id);
        const auto& [list, how, stays, item_type] = plans[size_t(i)];
        const std::string name(tal_sym_text(id));
        if (stays) {
            if (failure problem = sync(directory + name)) return problem;
            continue;
        }
        column_image& image = images[size_t(i)];
        failure problem = image.make(std::move(columns[size_t(i)]), item_type);
        if (problem && q_err_class(problem.get()) == "type") return q_lists_refused(name);
        if (!problem && lists[size_t(i)]) lists[size_t(i)].put(&image.main.head);
        // The entries in plain look into the image, so it must keep its memory until they are
        // written together below. The other columns are written in this round and their images are
        // emptied at its end.
        if (!problem && !how.algorithm && !image.has_items) {
            plain.push_back({name, {q_bytes(image.main.head), image.main.items}});
            continue;
        }
        if (!problem) problem = q_wirefile_put(writer, name, image.main, how);
        // A second file without items is written uncompressed whatever the setting, and
        // pack_items() counts on that when the first items come.
        if (!problem && image.has_items)
            problem = q_wirefile_put(writer, name + "#", image.items, image.items.items.empty() ? q_io_zip_how() : how);
        if (!problem && !image.has_items) problem = put_attribute(writer, name, tal_table_get_col_idx(table, i), image);
        if (problem) return q_column_refused(std::move(problem), id);
        image = {};
    }
    if (names.failed()) return names;
    if (failure problem = writer.write(plain)) return problem;
    // Only columns from the common write still have their image. Those that stay never got one,
    // and the others have put their attribute already.
    for (int64_t i = 0; i < names->len; ++i) {
        const column_image& image = images[size_t(i)];
        const std::string name(tal_sym_text(tal_sym_at(names, i)));
        if (!image.kept) continue;
        if (failure problem = put_attribute(writer, name, tal_table_get_col_idx(table, i), image)) return problem;
    }
    // `.d` names all columns, also those that stay, and is never compressed. It follows when every
    // column has been written or synced.
    q_file_image dot_d;
    failure problem = q_wirefile_image(names, &dot_d);
    if (!problem) problem = q_wirefile_put(writer, ".d", dot_d, {});
    if (problem) return problem;
    return writer.commit();
}

// Writes every column anew with the same compression. Links are resolved before lists are chosen,
// because a column that was linked to something else may turn out to be plain symbols and then
// needs a list.
failure q_write_table(q_table_writer& writer, const std::string& directory, const std::string& named, tal_t* given,
                      const q_io_zip_how& how) {
    const ref table = q_table_map_cols(given, q_column_unlinked);
    if (table.failed()) return table.share();
    const q_chosen_lists lists(directory, named);
    std::vector<q_column_plan> plans;
    for (int64_t i = 0; i < tal_table_ncols(table); ++i)
        plans.push_back({lists.of(tal_table_col_name(table, i), tal_table_get_col_idx(table, i)), how});
    return q_write_columns(writer, directory, plans, table);
}
