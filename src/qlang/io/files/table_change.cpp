// Replacing a stored table, or what a statement changes in it.
#include <algorithm>

#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/growth.h"
#include "qlang/io/files/stored_table.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/files/table_columns.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/pool.h"

failure q_splay_write(const std::string& directory, const std::string& symbols, tal_t* table, const q_io_zip_how& how) {
    if (!directory.ends_with('/') || !q_type_is_table(table) || tal_table_ncols(table) == 0) return q_err(Q_ERR_TYPE);
    if (failure refused = q_io_write_refused(directory)) return refused;
    if (!q_columns_name_files(table, directory, {symbols})) return q_err(Q_ERR_TYPE);
    q_table_writer writer;
    if (failure problem = writer.open(directory)) return problem;
    return q_write_table(writer, directory, symbols, table, how);
}

// ---- statements --------------------------------------------------------------------------------

namespace {

ref changed_by(const std::function<ref(tal_t*)>& statement, const std::string& path, tal_t* value) {
    const q_io_change guard(path);
    return statement(value);
}

// The attribute that the column had, where it still holds and the statement gives none. Symbols get it as such.
ref with_attribute_of(const tal_t* old, ref column) {
    const char letter = q_attr_letter(old);
    if (!letter || q_attr_letter(column)) return column;
    const ref plain = q_enum_plain(column), marked = plain.failed() ? plain.share() : q_attr_set_letter(letter, plain);
    return marked.failed() ? std::move(column) : marked.share();
}

// Where no row has got a value of a new column yet, and these are lists, they mostly are texts.
ref as_texts_if_empty(ref column) {
    const bool is_empty = column->type == TAL_LIST && column->len &&
                          std::all_of(tal_items(column), tal_items(column) + column->len, tal_is_null);
    const ref text = is_empty ? tal_charv("") : ref();
    return text ? q_table_bcast_col(text, column->len) : std::move(column);
}

// Nobody needs the old columns any more. What was read of them would only stand beside what is written, and to give back
// so many pages takes a while.
void let_go(std::initializer_list<ref*> tables) {
    std::vector<ref> columns;
    for (ref* table : tables) {
        for (int64_t i = 0; q_type_is_table(*table) && i < tal_table_ncols(*table); ++i)
            columns.push_back(share(tal_table_get_col_idx(*table, i)));
        *table = ref();
    }
    tal_pool_finish([](void* all, uint32_t, int64_t start, int64_t) { static_cast<ref*>(all)[start] = ref(); },
                    columns.data(), std::ssize(columns), 1);
}

// Only columns that are others than before are written: who has the rest mapped shares it with the new table.
failure change_table(const std::string& directory, const std::function<ref(tal_t*)>& statement) {
    if (!q_is_stored(directory + ".d")) return q_io_error(directory);
    q_table_writer writer;
    if (failure problem = writer.open(directory)) return problem;
    ref old = q_splay_read(directory);
    const ref names = q_column_names(directory);
    if (old.failed()) return old.share();
    if (names.failed()) return names.share();
    if (names->len == 0) return q_err(Q_ERR_TYPE);
    q_data_file first;
    if (failure problem = first.open(q_column_path(directory, names, 0))) return problem;
    ref plain = q_type_unmounted(old.share()),
        now = plain.failed() ? plain.share() : changed_by(statement, directory, plain);
    if (now.failed()) return now.share();
    if (!q_type_is_table(now)) return q_err(Q_ERR_TYPE);
    bool same = tal_table_ncols(now) == names->len;
    std::vector<q_column_plan> plans;
    const q_chosen_lists lists(directory);
    ref table = tal_table_new(tal_table_ncols(now));
    for (int64_t i = 0; i < tal_table_ncols(now) && !table.failed(); ++i) {
        const int64_t name = tal_table_col_name(now, i), at = tal_table_find_col(old, name);
        ref column = q_column_unlinked(tal_table_get_col_idx(now, i));
        if (at < 0 && !column.failed()) column = as_texts_if_empty(std::move(column));
        if (column.failed()) return column;
        q_column_plan& plan = plans.emplace_back();
        const std::string path =
            q_column_path(directory, names, std::max<int64_t>(at, 0)); // a new one is like the first
        if (failure problem = q_io_zip_setting(path, &plan.how)) return problem;
        if (at >= 0) {
            tal_t* before = tal_table_get_col_idx(old, at);
            q_data_file f;
            if (failure problem = f.open(path)) return problem;
            std::string list; // a variable that stands in for it is no ground to write on
            if (failure problem = q_symbols_place(directory, f, &list)) return problem;
            if (f.kind != q_data_file::object) {
                const std::string note = q_growth_note::path_in(directory);
                if (failure problem = q_column_fits(f, before->len, first.adding, note)) return problem;
            }
            // What a dead writer has left behind the last row would count in a new table.
            plan.stays =
                before == column.get() && !f.adding && (f.kind == q_data_file::object || f.count == before->len);
            if (f.kind == q_data_file::nested_vector) plan.item_type = f.type;
            if (!plan.stays) column = with_attribute_of(before, std::move(column));
        }
        same = same && plan.stays && at == i;
        plan.list = lists.of(name, column);
        table = tal_table_add_col(std::move(table), name, column);
    }
    if (table.failed()) return table.share();
    let_go({&old, &plain, &now});
    return same ? failure() : q_write_columns(writer, directory, plans, table);
}

} // namespace

failure q_stored_change(const std::string& path, const std::function<ref(tal_t*)>& statement) {
    if (failure refused = q_io_write_refused(path)) return refused;
    if (path.ends_with('/')) return change_table(path, statement);
    if (failure problem = q_table_settle(path)) return problem;
    for (;;) {
        // Those who add to the file lock it, those who replace it the one beside it.
        const tal_file file = tal_file_open_locked(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
        if (!file) return q_io_error(path);
        q_io_batch batch;
        if (failure problem = batch.open(path)) return problem;
        if (!tal_file_stands_at(file, path.c_str())) continue;
        q_io_zip_how how;
        if (failure problem = q_io_zip_setting(path, &how)) return problem;
        const ref old = q_wirefile_read_column(path),
                  now = old.failed() ? old.share() : changed_by(statement, path, old);
        if (now.failed()) return now.share();
        if (now.get() == old.get()) return {};
        if (failure problem = q_wirefile_put_value(batch, path, now, how)) return problem;
        return batch.commit();
    }
}
