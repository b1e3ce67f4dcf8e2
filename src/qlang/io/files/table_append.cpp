// Adding rows to a stored table, in its files where that is possible.
#include <algorithm>
#include <map>
#include <unistd.h>

#include "qlang/behaviour/append.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/growth.h"
#include "qlang/io/files/stored_table.h"
#include "qlang/io/files/symbol_file.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/files/table_columns.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

namespace {

// A table that is there already, and its columns' files.
struct stored_columns {
    // Entry i of files and of lists, and column i of empty, all belong to name i of `.d`. The
    // functions below index them side by side, so open() adds to each of them for every column,
    // even where there is no list.
    std::vector<q_data_file> files;
    std::vector<std::string> lists; // where the list of each column is; empty for other columns
    ref empty;                      // without rows
    bool grow = true;               // whether all of them can take rows in place
    bool packed = true;             // all are compressed

    failure open(const std::string& directory, const tal_t* names) {
        empty = tal_table_new(names->len);
        // While they grow together, none grows by itself.
        const bool together = access(q_growth_note::path_in(directory).c_str(), F_OK) == 0;
        for (int64_t i = 0; i < names->len && !empty.failed(); ++i) {
            q_data_file& f = files.emplace_back();
            const std::string path = q_column_path(directory, names, i);
            f.file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
            failure problem;
            // Settling comes before f.open(), so that the count and head that f takes from the
            // file are those after it.
            if (!together && f.file) problem = q_growth_settle(f.file, path);
            if (!problem) problem = f.open(path, TAL_FILE_READ | TAL_FILE_WRITE);
            if (problem) return q_corrupt_in(path, std::move(problem));
            grow = grow && f.grows();
            // pack() patches the attribute byte in the head and derives it from the sort order
            // alone. So a column counts as packed only when its head was found and its attribute
            // is 0 or 1; one with a higher attribute goes another way.
            packed = packed && f.zipped && f.head_at >= 0 && f.attribute <= 1;
            if (failure problem = q_symbols_place(directory, f, &lists.emplace_back())) return problem;
            // A column that stands on a list is represented by plain symbols here, so that
            // rows_for() compares new rows as symbols. Their positions are made later, in
            // enumerate().
            const ref column = f.domain.empty() ? f.empty() : tal_vec_new(TAL_SYM, 0);
            if (column.failed()) return column.share();
            empty = tal_table_add_col(std::move(empty), tal_sym_at(names, i), column);
        }
        return empty.failed() ? failure(empty.share()) : failure();
    }
};

// The new rows with the columns of the table; symbols are plain. Rows that name their columns may lack some, as those of a
// program that was written before these were added: they get nulls there.
ref rows_for(const stored_columns& table, tal_t* given) {
    // Tables and dictionaries say which columns they give. Anything else is taken by position, and
    // there no column counts as lacking.
    const bool named = q_is_any_table(given) || given->type == TAL_DICT;
    const ref rows = q_is_any_table(given) ? q_table_flatten(given) : share(given);
    const ref more = rows.failed() ? rows.share() : q_table_rows_normalize(table.empty, rows, named);
    if (more.failed()) return more.share();
    ref out = tal_table_new(tal_table_ncols(more));
    for (int64_t i = 0; i < tal_table_ncols(more) && !out.failed(); ++i) {
        const int64_t name = tal_table_col_name(more, i);
        const q_data_file& f = table.files[size_t(i)];
        ref column = q_enum_plain(tal_table_get_col_idx(more, i));
        const bool lacks =
            named && (rows->type == TAL_TABLE ? tal_table_find_col(rows, name) : tal_dict_find_sym(rows, name)) < 0;
        // A row without a value must still be a list here, not a null. For three new rows this
        // makes three empty lists of the file's item type, which add no items to the second file.
        if (lacks && f.kind == q_data_file::nested_vector) { // an empty list of what stands there
            const ref none = tal_vec_new(f.type, 0);
            column = none.failed() ? none.share() : q_table_bcast_col(none, tal_table_nrows(more));
        }
        if (f.kind == q_data_file::nested_vector && f.type == TAL_CHARV && column->type == TAL_CHARV)
            column = q_list_uncollapse(column); // a letter is a text here, as it is for `set`
        if (column.failed()) return column;
        // The items are added to those in the file without conversion, so the types must be equal.
        // A general column is let through where the table has a general one; what its lists hold
        // is checked by changes_type() and when the items are gathered.
        const int8_t type = tal_table_get_col_idx(table.empty, i)->type;
        if (column->type != type && !(type == TAL_LIST && q_type_is_general(column)))
            return tal_error("type", "column %s: its file holds items of another type",
                             std::string(tal_sym_text(name)).c_str());
        out = tal_table_add_col(std::move(out), name, column);
    }
    return out;
}

// Whether a column that says nothing of its list can stand on this one: it has a name for each position. Once is enough,
// as lists only grow.
failure read_through(const q_data_file& f, int64_t rows, const std::string& path, const q_symbol_file& list) {
    // The value is the length of the list when the column was last read through, and INT64_MAX
    // before the first time, which no list reaches. After a check at 500 names, a list of 520
    // passes without reading the column, while one of 400 has it read again.
    static std::map<q_growth_note::member, int64_t> names; // that there were, by the column's file
    int64_t& known = names.try_emplace(q_growth_note::member::of(f.file), INT64_MAX).first->second;
    if (list.count() >= known) return {};
    const ref column = f.read(rows);
    if (column.failed()) return column.share();
    // A list must be longer than the highest position: with 499 in the column, 500 names are
    // enough and 499 are not. Starting at -1 lets a column without rows stand even on an empty
    // list.
    int64_t last = -1;
    for (int64_t position : items<int64_t>(column)) last = std::max(last, position);
    if (last >= list.count()) return q_symbols_missing("", f, path);
    // Remembered only after the check has passed, so a column that was refused is read again next
    // time.
    known = list.count();
    return {};
}

// The rows with their symbols as positions, and what their columns have to say of their lists.
failure enumerate(const std::string& directory, const stored_columns& table, tal_t* rows, int64_t count,
                  std::vector<ref>* out, std::vector<q_column_list>* said) {
    // First every column is checked against its list, then symbols become positions, then the
    // lists are committed. A mismatch in the last column is thus found before any new name is
    // looked up.
    q_symbol_files lists;
    if (failure problem = lists.open(table.lists)) return problem;
    std::vector<bool> says(table.files.size());
    for (size_t i = 0; i < says.size(); ++i) {
        const q_data_file& f = table.files[i];
        if (!lists[i]) continue;
        says[i] = f.list || q_lists_above(directory, f.domain) < 2; // else nobody knows which one was meant
        // A head that describes its list is compared with it directly. Without that, the positions
        // themselves have to show whether the list can be the right one, which costs reading the
        // whole column once.
        if (!f.list) {
            if (failure problem = read_through(f, count, table.lists[i], *lists[i])) return problem;
        } else if (!lists[i]->fits(f.list)) {
            return q_symbols_missing(directory, f, table.lists[i]);
        }
    }
    for (size_t i = 0; i < table.files.size(); ++i) {
        tal_t* column = tal_table_get_col_idx(rows, int64_t(i));
        out->push_back(lists[i] ? lists[i]->enumerate(column) : share(column));
        if (out->back().failed()) return q_column_refused(std::move(out->back()), tal_table_col_name(rows, int64_t(i)));
    }
    // The names must be in their lists before the caller writes positions that mean them, or a
    // reader could meet a position without a name. The facts are taken afterwards, so that they
    // are those of the lists with the new names.
    if (failure problem = lists.commit()) return problem;
    for (size_t i = 0; i < table.files.size(); ++i)
        said->push_back(says[i] ? lists[i]->facts(directory, table.files[i].list) : q_column_list());
    return {};
}

// Adds the rows in the files as they are. The count of the first column stands for the whole table
// and is handed to every add, so that a row begins at the same place in all columns. There must be
// at least one column, which q_splay_append() sees to.
failure grow(const std::string& directory, stored_columns& table, const tal_t* names, const std::vector<ref>& rows,
             const std::vector<q_column_list>& lists) {
    const int64_t count = table.files[0].count;
    for (size_t i = 0; i < rows.size(); ++i) {
        const q_data_file& f = table.files[i];
        if (!lists[i]) continue;
        // Heads may be written ahead of the rows: the names are committed already, and as lists
        // only grow, the positions that are stored keep their meaning under the new facts.
        if (failure problem = lists[i].write(f.file, f.list)) return problem;
    }
    q_file_growth growth(q_growth_note::path_in(directory));
    for (size_t i = 0; i < rows.size(); ++i) {
        if (failure problem = growth.add(table.files[i], rows[i], count))
            return q_column_refused(std::move(problem), tal_sym_at(names, int64_t(i)));
    }
    return growth.keep();
}

// Where a column's lists had no items so far, the first that have some decide of what type they are.
bool changes_type(const q_data_file& f, const tal_t* more) {
    // False too where none of the new lists has an item, because then there is no type to change
    // to.
    if (f.kind != q_data_file::nested_vector) return false;
    const int8_t type = q_nested_items::type_of(more);
    if (!type || type == f.type) return false;
    // For each row the main file holds 8 bytes that say where its items end, so the last of them
    // tells whether there are items at all. With 3 rows it is read at f.at + 16, and 0 means that
    // all three are empty. Without rows nothing is read and the type is free. A failed read counts
    // as no change.
    const ref end = f.count ? q_io_read_open(f.file, f.at + (f.count - 1) * 8, 8) : ref();
    return !end || (!end.failed() && *tal_data<int64_t>(end) == 0);
}

// The second file of a column of texts or lists.
failure pack_items(q_table_writer& writer, const std::string& name, const q_data_file& f, tal_t* rows,
                   q_nested_items* nested) {
    // The new ends go on from the last one that is stored: if that is 5, the first new list begins
    // at 5. Without rows they start at 0.
    const ref end = f.count ? q_io_read_open(f.file, f.at + (f.count - 1) * 8, 8) : ref();
    if (end && end.failed()) return end.share();
    const int64_t start = end ? *tal_data<int64_t>(end) : 0;
    const failure problem = nested->gather(rows, start);
    // changes_type() has already sent away the columns whose type was still open, so another type
    // here contradicts items that are stored. The name loses its # so that the error tells the
    // column, not its second file.
    if (problem || (nested->type && nested->type != f.type)) return q_lists_refused(name.substr(0, name.size() - 1));
    const std::string path = f.path + "#";
    // Where the new lists are all empty, the second file is copied byte for byte, compressed or
    // not, and nothing in it is packed anew.
    if (nested->data.empty()) {
        std::string same;
        if (tal_file_read(path.c_str(), same)) return q_io_error(path);
        return writer.write(name, {q_bytes(same)});
    }
    // The setting is asked for the main file, so both files of a column follow the same one. It
    // matters only for the first items.
    q_io_zip_how how;
    if (failure problem = q_io_zip_setting(f.path, &how)) return problem;
    const byte_span more = q_bytes(nested->data); // before the first byte, the file is no compressed one
    const ref items = start ? q_io_zip_more(tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR), "", more)
                            : q_io_zip(more, how);
    if (items.failed()) return items.share();
    return writer.write(name, {{tal_data<uint8_t>(items), size_t(items->len)}});
}

// Compressed columns get new files, in which just the blocks that change are packed anew.
failure pack(q_table_writer& writer, const std::string& directory, const stored_columns& table, const tal_t* names,
             const std::vector<ref>& rows, const std::vector<q_column_list>& lists) {
    constexpr int attribute_at = 3;
    for (size_t i = 0; i < rows.size(); ++i) {
        const q_data_file& f = table.files[i];
        const std::string name(tal_sym_text(tal_sym_at(names, int64_t(i))));
        // New rows are put behind everything the file holds. In a column of another length they
        // would land beside the wrong rows, so the lengths must agree before anything is added.
        if (f.count != table.files[0].count) return q_corrupt(f.path, "not as long as the first column");
        // The head is everything in front of the first item. It is changed in a copy, and
        // q_io_zip_more() gets that copy together with the new bytes.
        const ref old_head = q_io_read_open(f.file, 0, f.at);
        if (old_head.failed()) return old_head.share();
        std::string head(q_chars({tal_data<uint8_t>(old_head), size_t(old_head->len)}));
        if (lists[i]) lists[i].put(&head);
        // The attribute can only be 1 here, as higher ones keep a table from being packed. It has
        // to be decided again, since a new row may be smaller than the last stored one.
        if (f.attribute) head[size_t(f.head_at + attribute_at)] = q_stays_sorted(f, f.count, rows[i]);
        byte_span more(static_cast<const uint8_t*>(tal_raw_data(rows[i])), size_t(rows[i]->len) * tal_width(rows[i]));
        // Must live until the image is made: for lists, `more` looks into its ends instead of into
        // the rows.
        q_nested_items nested;
        if (f.kind == q_data_file::nested_vector) {
            if (failure problem = pack_items(writer, name + "#", f, rows[i], &nested))
                return q_column_refused(std::move(problem), tal_sym_at(names, int64_t(i)));
            more = {reinterpret_cast<const uint8_t*>(nested.ends.data()), nested.ends.size() * 8};
        }
        const q_attr_growth attribute(f, rows[i]);
        q_file_image image;
        image.body = q_io_zip_more(f.file, head, more);
        if (image.body.failed()) return image.body.share();
        image.items = {tal_data<uint8_t>(image.body), size_t(image.body->len)};
        failure problem = writer.write(name, {image.items});
        if (!problem)
            problem = q_attr_put(writer, name, attribute.kept(), f.count + rows[i]->len, image, attribute.all_runs());
        if (problem) return problem;
    }
    // Adding rows changes no column name, so `.d` is taken over as it is. It is written after all
    // the columns, just before the commit.
    const ref list = q_io_read_open(q_open_stored(directory + ".d", TAL_FILE_READ | TAL_FILE_REGULAR));
    if (list.failed()) return list.share();
    if (failure problem = writer.write(".d", {{tal_data<uint8_t>(list), size_t(list->len)}})) return problem;
    return writer.commit();
}

} // namespace

// Begins a table where there is none. Otherwise it takes the first way that fits: packing the
// changed blocks when all columns are compressed, growing the files in place when all can grow, or
// reading the table and writing it as a whole. A list column whose item type is decided only now
// forces the last way.
failure q_splay_append(const std::string& directory, tal_t* rows) {
    // Only a table with columns that can be file names may begin one. Rows in another form have no
    // complete names of their own and need a `.d` that is there.
    const bool may_begin = q_type_is_table(rows) && tal_table_ncols(rows) && q_columns_name_files(rows, directory);
    if (!may_begin && !q_is_stored(directory + ".d")) return q_err(Q_ERR_TYPE);
    q_table_writer writer; // holds the others off
    if (failure problem = writer.open(directory)) return problem;
    // Asked again now that the writer holds the others off, because the table may have come or
    // gone since the first look.
    if (tal_path_is((directory + ".d").c_str()) != TAL_PATH_FILE) {
        if (!may_begin) return q_err(Q_ERR_TYPE);
        return q_write_table(writer, directory, "", rows, q_wirefile_default_zip());
    }
    const ref names = q_column_names(directory);
    if (names.failed()) return names.share();
    if (names->len == 0) return q_err(Q_ERR_TYPE);
    stored_columns table;
    if (failure problem = table.open(directory, names)) return problem;
    const ref more = rows_for(table, rows);
    if (more.failed()) return more.share();
    std::vector<bool> changed;
    for (int64_t i = 0; i < names->len; ++i)
        changed.push_back(changes_type(table.files[size_t(i)], tal_table_get_col_idx(more, i)));
    const bool any_changed = std::count(changed.begin(), changed.end(), true);
    if (!any_changed && (table.grow || table.packed)) {
        std::vector<ref> columns;
        std::vector<q_column_list> lists;
        if (failure problem = enumerate(directory, table, more, table.files[0].count, &columns, &lists)) return problem;
        if (table.packed) return pack(writer, directory, table, names, columns, lists);
        // These are made while the files still have their old rows, and done() is called only once
        // grow() has succeeded. After a failed growth they are left alone.
        std::vector<q_attr_growth> attributes;
        for (size_t i = 0; i < columns.size(); ++i) attributes.emplace_back(table.files[i], columns[i]);
        if (failure problem = grow(directory, table, names, columns, lists)) return problem;
        for (const q_attr_growth& attribute : attributes) attribute.done();
        return {};
    }
    // What cannot grow is written anew, and then all columns are.
    const ref old = q_splay_read(directory);
    const ref none = tal_list_new(0);
    if (none.failed()) return none.share();
    size_t at = 0;
    // Columns whose type is open hold nothing but empty lists. They are replaced by as many empty
    // lists without a type, so that the new items decide. Enumerations become plain symbols, as
    // the new rows are, and q_write_columns() makes positions of them again.
    const ref plain = old.failed() ? old.share() : q_table_map_cols(old, [&](tal_t* column) {
        return changed[at++] ? q_table_bcast_col(none, column->len) : q_enum_plain(column);
    });
    const ref both = plain.failed() ? plain.share() : q_join(plain, more);
    if (both.failed()) return both.share();
    std::vector<q_column_plan> plans;
    for (int64_t i = 0; i < names->len; ++i) {
        // Each column goes back to the list it stood on and keeps its own compression. None is
        // marked as staying, so all are written.
        q_column_plan& plan = plans.emplace_back(q_column_plan{table.lists[size_t(i)], {}});
        if (failure problem = q_io_zip_setting(q_column_path(directory, names, i), &plan.how)) return problem;
    }
    return q_write_columns(writer, directory, plans, both);
}
