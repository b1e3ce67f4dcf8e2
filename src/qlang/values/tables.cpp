// A keyed table is opened by joining the columns of both of its parts, which copies none, and most functions begin with
// that. New columns pass `q_column_settled`, so that a column whose cells turned out alike is always a vector.
#include "qlang/values/tables.h"

#include "interpreter/machine.h"
#include "mem/pages.h"
#include "ops/rows/buffer.h"
#include "ops/rows/collect.h"
#include "ops/rows/column.h"
#include "ops/rows/texts.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"

// The answer is borrowed. `name` is set to a symbol only if x is that symbol and its variable
// holds a table or keyed table; in every other case it is -1, also when the answer is null.
tal_t* q_table_operand(tal_t* x, int64_t* name) {
    *name = -1;
    if (!x) return nullptr;
    if (x->type == -TAL_SYM) {
        tal_t* value = q_env_handle_read(x->i64);
        if (!q_type_is_table(value) && !q_type_is_keyed(value)) return nullptr;
        *name = x->i64;
        return value;
    }
    return q_type_is_table(x) || q_type_is_keyed(x) ? x : nullptr;
}

// `name` may be null where the caller does not care. Unlike q_table_operand this answers a
// reference of its own, with key columns among the others.
ref q_table_open(tal_t* x, int64_t* name) {
    int64_t unused;
    tal_t* table = q_table_operand(x, name ? name : &unused);
    return table ? q_table_flatten(table) : q_err(Q_ERR_TYPE);
}

// `columns` must point to as many values as there are names. A column that failed is moved out and
// becomes the answer, so callers can pass results without checking them first.
ref q_table_of(std::initializer_list<const char*> names, ref* columns) {
    ref table = tal_table_new(int64_t(names.size()));
    for (const char* name : names) {
        if (table.failed()) return table;
        if (columns->failed()) return std::move(*columns);
        table = tal_table_add_col(std::move(table), tal_sym_intern(name), *columns++);
    }
    return table;
}

ref q_table_flatten(tal_t* table) {
    if (!q_type_is_keyed(table)) return share(table);
    tal_t* parts[] = {tal_dict_keys(table), tal_dict_vals(table)};
    // Key columns come first: a table keyed by a, with b and c as values, opens as a, b, c.
    ref out = tal_table_new(tal_table_ncols(parts[0]) + tal_table_ncols(parts[1]));
    for (tal_t* part : parts) {
        for (int64_t i = 0; i < tal_table_ncols(part) && !out.failed(); ++i) {
            out = tal_table_add_col(std::move(out), tal_table_col_name(part, i), tal_table_get_col_idx(part, i));
        }
    }
    return out;
}

ref table_colnames(tal_t* table) {
    if (!q_type_is_table(table) && !q_type_is_keyed(table)) return q_err(Q_ERR_TYPE);
    ref flat = q_table_flatten(table);
    return flat.failed() ? std::move(flat) : tal_table_names(flat);
}

ref q_lacks_column(q_err_kind kind, int64_t name) {
    return q_err_why(kind, "column " + std::string(tal_sym_text(name)) + " is missing");
}

ref q_table_from_dict(tal_t* dict) {
    tal_t *names = tal_dict_keys(dict), *columns = tal_dict_vals(dict);
    if (!names || names->type != TAL_SYM || !is_collection(columns)) return q_err(Q_ERR_TYPE);
    // The first pass finds the number of rows and the second builds the table, since an atom may
    // come before the column that says how often it is to be repeated. Columns 0 and 1 2 3 give
    // three rows, the first column being 0 0 0.
    int64_t rows = -1;
    for (int64_t i = 0; i < names->len; ++i) {
        ref column = q_item(columns, i);
        if (column.failed()) return column;
        if (!q_iterates(column)) continue;
        if (rows >= 0 && rows != q_count(column)) return q_err(Q_ERR_LENGTH);
        rows = q_count(column);
    }
    // Atoms alone say nothing about the number of rows. With no names at all, the result is a
    // table without columns.
    if (rows < 0 && names->len) return q_err(Q_ERR_RANK);
    ref table = tal_table_new(names->len);
    for (int64_t i = 0; i < names->len && !table.failed(); ++i) {
        ref column = q_item(columns, i);
        if (!column.failed() && !q_iterates(column)) column = q_table_bcast_col(column, rows);
        if (column.failed()) return column;
        table = tal_table_add_col(std::move(table), tal_sym_at(names, i), column);
    }
    return table;
}

// The pointers are borrowed from the table and hold as long as it keeps these columns.
std::vector<tal_t*> q_table_columns(const tal_t* table) {
    std::vector<tal_t*> columns;
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) columns.push_back(tal_table_get_col_idx(table, i));
    return columns;
}

// Answers how many symbols x has, with their ids in `ids`, or -1 if x is something else or has
// more than 64. An empty collection of any type counts as no symbols. After -1 the array may be
// partly written.
int sym_ids(const tal_t* x, int64_t ids[64]) {
    if (!x) return -1;
    if (x->type == -TAL_SYM) return ids[0] = x->i64, 1;
    if ((x->type != TAL_SYM && x->type != TAL_LIST) || x->len > 64) return x->len == 0 && is_collection(x) ? 0 : -1;
    for (int64_t i = 0; i < x->len; ++i) {
        if (x->type == TAL_LIST && (!tal_items(x)[i] || tal_items(x)[i]->type != -TAL_SYM)) return -1;
        ids[i] = x->type == TAL_SYM ? tal_sym_at(x, i) : tal_items(x)[i]->i64;
    }
    return int(x->len);
}

ref q_join_item(tal_t* x, int64_t i) {
    if (x->type == TAL_TABLE) return q_table_row_at(x, i);
    if (!is_collection(x)) return q_item(x, i);
    // The cast turns a negative index into a huge one, so a single test covers both ends. Outside
    // the range the answer is a null that suits the column, which null_cell_like relies on when it
    // asks for -1.
    if (uint64_t(i) < uint64_t(x->len)) return q_item(x, i);
    if (q_type_is_general(x)) return missing_item(x);
    return null_like(x);
}

// What a row has in it: atoms of which two have different types, or the items of one type. Neither for all others, which
// may be either.
static std::pair<bool, bool> atoms_or_one_type(tal_t* table) {
    const int64_t columns = table ? tal_table_ncols(table) : 0;
    if (columns < 2) return {};
    int types = 0;
    // This counts the runs of equal types, not the different types: long, float, long counts 3.
    // That is enough, as only 1 or more than 1 matters. The 0 at the start equals no type that
    // gets past the test, so the first column always counts.
    for (int64_t k = 0, before = 0; k < columns; ++k) {
        const int type = tal_table_get_col_idx(table, k)->type;
        if (type <= 0 || type > TAL_STR || type == TAL_ENUM) return {};
        types += type != before;
        before = type;
    }
    const int first = tal_table_get_col_idx(table, 0)->type;
    // Symbols are left out because copy_row reads each column at the width of the cells, and
    // symbol columns need not share one width.
    return {types > 1, types == 1 && first < TAL_ENUM && first != TAL_SYM};
}

// The items of a row that are of one type, into a vector with a place for each.
static void copy_row(tal_t* table, int64_t i, tal_t* cells) {
    // Nothing checks i here, so the row must exist. The null mark is taken over from the columns:
    // it says that the row may hold a null, not that it does.
    with_width(tal_width(cells), [&]<class Item>(type_tag<Item>) {
        for (int64_t k = 0; k < cells->len; ++k) {
            const tal_t* const column = tal_table_get_col_idx(table, k);
            tal_data<Item>(cells)[k] = tal_data<Item>(column)[i];
            if (tal_may_have_nulls(column)) cells->attrs |= TAL_ATTR_HAS_NULLS;
        }
    });
}

// A row outside the table is not an error: it becomes a record with the null of each column, by
// way of q_join_item. The two short cuts read cells directly and so need a row that is there.
ref q_table_row_at(tal_t* table, int64_t i) {
    ref names = tal_table_names(table);
    if (names.failed()) return names;
    const bool is_there = i >= 0 && i < tal_table_nrows(table);
    if (names->len == 1 && is_there)
        return tal_dict_new(std::move(names), q_collect_item(tal_table_get_col_idx(table, 0), i));
    const auto [atoms, one_type] = atoms_or_one_type(table);
    if (one_type && is_there) {
        ref cells = tal_vec_of_len(tal_table_get_col_idx(table, 0)->type, names->len);
        if (!cells.failed()) copy_row(table, i, cells);
        return tal_dict_new(std::move(names), std::move(cells));
    }
    ref cells = tal_list_new(names->len);
    for (int64_t k = 0; k < names->len && !cells.failed(); ++k) {
        ref cell = q_join_item(tal_table_get_col_idx(table, k), i);
        if (cell.failed()) return cell;
        // The length grows as each slot is filled, so if a later cell fails, the list that is
        // dropped owns just the cells it has. detach hands the reference over to the list.
        tal_items(cells)[cells->len++] = cell.detach();
    }
    // Atoms of different types cannot become one vector, so the attempt is saved for them.
    if (!atoms && !cells.failed()) cells = texts_packed(q_list_collapse(std::move(cells)));
    return tal_dict_new(std::move(names), std::move(cells));
}

// Items of one type, which a record has as a vector.
static bool vector_over(tal_t* cells, std::span<tal_t* const> columns, int64_t i) {
    // One comparison tests type and attributes together: on a little-endian machine the second
    // byte from `order` holds the attributes and the third the type. The type must be that of the
    // cells, and no attribute may be set but the three named here.
    constexpr uint32_t looked_at = 0xff0000 | (0xff & ~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SORTED | TAL_ATTR_NOREF)) << 8;
    for (const tal_t* column : columns) {
        uint32_t head;
        std::memcpy(&head, &column->order, sizeof head);
        if ((head & looked_at) != uint32_t(cells->type) << 16) return false;
    }
    // Writing begins only after each column has passed, so a refusal leaves the record as it was.
    // The cells are I64 or F64, both of eight bytes, so items are copied as bits. The null mark is
    // only ever added, and one from an earlier row may stay.
    uint8_t marks = 0;
    auto* to = reinterpret_cast<int64_t*>(cells + 1);
    for (const tal_t* column : columns) *to++ = reinterpret_cast<const int64_t*>(column + 1)[i], marks |= column->attrs;
    return cells->attrs |= marks & TAL_ATTR_HAS_NULLS, true;
}
// Atoms of several types, of which each keeps its own.
static bool atoms_over(tal_t* const* cells, std::span<tal_t* const> columns, int64_t i) {
    constexpr uint8_t marks = uint8_t(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SORTED | TAL_ATTR_NOREF));
    bool one_type = true;
    for (size_t k = 0; k < columns.size(); ++k) {
        const tal_t* const column = columns[k];
        const bool name = column->type == TAL_SYM;
        one_type = one_type && column->type == columns[0]->type;
        if (!tal_is_vector(column) || column->type > TAL_TIME) return false; // a list's items are no atoms
        if ((column->attrs & marks) != (name ? TAL_SYM_W32 : 0)) return false;
        // Each atom is about to be overwritten, so it must belong to this record alone and already
        // have the type of its column.
        if (tal_type_sizes[column->type] != sizeof(int64_t) || !held_alone(cells[k], uint8_t(-column->type)))
            return false;
    }
    // With one type throughout, q_table_row_at would give a vector and not a list of atoms, so the
    // record is to be built anew.
    if (one_type) return false;
    // A second pass, so that no atom changes unless all columns have passed the first.
    for (size_t k = 0; k < columns.size(); ++k) {
        const tal_t* const items = columns[k] + 1;
        cells[k]->i64 = columns[k]->type == TAL_SYM ? reinterpret_cast<const uint32_t*>(items)[i]
                                                    : reinterpret_cast<const int64_t*>(items)[i];
    }
    return true;
}
// Writes row i over an existing record, to save building another. It does so only if nobody else
// holds the record and its names are those of the table in the same order. False means that
// nothing was changed and the caller has to make the record with other means.
bool q_table_row_over(tal_t* record, const tal_t* table, int64_t i) {
    const auto halves = [](const tal_t* x) { return reinterpret_cast<tal_t* const*>(x + 1); };
    if (!held_alone(record, TAL_DICT)) return false;
    tal_t *const names = halves(record)[0], *const cells = halves(record)[1], *const columns = halves(table)[1];
    const int64_t n = columns->len;
    if (names->len != n || cells->len != n || n < 2 || names->type != TAL_SYM || names->attrs != TAL_SYM_W32)
        return false;
    // The record has its names as 32-bit ids, as its attributes were just found to say, while the
    // table's are read as 64-bit ones.
    const auto* const held = reinterpret_cast<const uint32_t*>(names + 1);
    const auto* const wanted = reinterpret_cast<const int64_t*>(halves(table)[0] + 1);
    for (int64_t k = 0; k < n; ++k)
        if (held[k] != wanted[k]) return false;
    const std::span all(halves(columns), size_t(n));
    // The cast refuses negative rows too. The first column's length stands for that of the table.
    if (columns->attrs || uint64_t(i) >= uint64_t(all[0]->len)) return false;
    if (held_alone(cells, TAL_I64) || held_alone(cells, TAL_F64)) return vector_over(cells, all, i);
    return held_alone(cells, TAL_LIST) && atoms_over(halves(cells), all, i);
}

// The kind is settled once for all rows, so the table must keep its column types while the reader
// is in use.
q_row_reader::q_row_reader(tal_t* table) : table(table) {
    const auto [has_atoms, has_one_type] = atoms_or_one_type(table);
    kind = has_atoms ? atoms : has_one_type ? one_type : any;
}

// Puts row i into the last record if nobody else holds it any more; a caller who kept that record
// must not see it change. The row must exist, as the cells are read without a check.
bool q_row_reader::refill(int64_t i) {
    if (kind == any || !held_alone(last, TAL_DICT)) return false;
    tal_t* const cells = tal_items(last)[1];
    if (!held_alone(cells, kind == atoms ? uint8_t(TAL_LIST) : uint8_t(tal_table_get_col_idx(table, 0)->type)))
        return false;
    if (kind == one_type) return copy_row(table, i, cells), true;
    for (int64_t k = 0; k < cells->len; ++k) {
        tal_t* const column = tal_table_get_col_idx(table, k);
        tal_t*& cell = tal_items(cells)[k];
        // An atom held here alone is overwritten if its column has symbols or items of eight
        // bytes. Others get a new item in their slot.
        if (held_alone(cell, uint8_t(-column->type)) && (column->type == TAL_SYM || tal_width(column) == 8)) {
            cell->i64 = column->type == TAL_SYM ? tal_sym_at(column, i) : tal_data<int64_t>(column)[i];
            continue;
        }
        ref item = q_item(column, i);
        // Some cells may belong to the new row by now, but `at` then builds the whole record again
        // and drops this one.
        if (item.failed()) return false;
        owner(cell) = std::move(item);
    }
    return true;
}

// The caller gets a second reference to the record, so it can be used again only once the caller
// has let go of it.
ref q_row_reader::at(int64_t i) {
    if (!last || !refill(i)) last = q_table_row_at(table, i);
    return last.share();
}

// No value at all means that this kind of table or index is not dealt with here, which is
// different from an error.
std::optional<ref> q_table_at(tal_t* table, tal_t* index) {
    if (!q_type_is_table(table) || !index) return std::nullopt;
    int type = index->type < 0 ? -index->type : index->type;
    if (type == TAL_LIST || type > TAL_TIME) return std::nullopt;
    const type_info& info = type_infos[type];
    if (info.cls == type_class::real || info.cls == type_class::boolean || info.cls == type_class::guid ||
        info.cls == type_class::symbol || type == TAL_DATETIME) {
        return std::nullopt;
    }
    // Nobody is to wait for the first columns of an answer whose last one will find no room.
    if (index->type > 0 && !tal_vm_has_room_for(index->len * tal_row_width(table))) return tal_oom();
    // A null index becomes -1, which is outside the table and so gives a record of nulls.
    // Characters are exempt and go by their number.
    if (index->type < 0)
        return q_table_row_at(table, tal_atom_is_null(index) && type != TAL_CHARV ? -1 : q_type_as_i64(index));
    const auto rows_at = [&](const int64_t* rows) {
        return q_table_map_cols(table, [&](tal_t* column) { return gather(column, rows, index->len); });
    };
    // Long indices are used where they lie; other types are first widened into a buffer of row
    // numbers, which must live until the columns are gathered.
    if (type == TAL_I64) return rows_at(tal_data<int64_t>(index));
    buffer<int64_t> rows(index->len);
    if (!rows) return q_err(Q_ERR_WSFULL);
    with_items(index, [&]<class T>(type_tag<T>) {
        // Guids were turned away above. The test is for the compiler, which would otherwise have
        // to turn a guid into a number.
        if constexpr (T::cls != type_class::guid) {
            for (int64_t i = 0; i < index->len; ++i) rows[i] = int64_t(tal_data<typename T::item>(index)[i]);
        }
    });
    return rows_at(rows.get());
}

// Makes a column of cells as compact as it can be. The first cell decides whether they are
// records, which stay a list; failed and empty results come back as they are.
ref rows_col(ref cells) {
    if (cells.failed() || cells->type != TAL_LIST || cells->len == 0) return cells;
    if (tal_items(cells)[0] && tal_items(cells)[0]->type == TAL_DICT) return cells;
    return texts_packed(q_list_collapse(std::move(cells)));
}

ref q_column_settled(ref column) {
    // Only the first cell is looked at. If it is null or not an atom, the list stays general
    // without a walk through the rest.
    const bool atoms =
        column->type == TAL_LIST && column->len && tal_items(column)[0] && tal_items(column)[0]->type < 0;
    return atoms ? q_list_collapse(std::move(column)) : std::move(column);
}

// Repeats x as the cell of n rows. An atom becomes a vector, and anything else a column with x
// whole in each row: 1 2 over three rows gives three cells of 1 2.
ref q_table_bcast_col(tal_t* x, int64_t n) {
    // Without rows the type is still kept for atoms below TAL_ENUM; others give an empty general
    // list.
    if (n <= 0) return x->type < 0 && x->type > -TAL_ENUM ? q_type_empty(int8_t(-x->type)) : tal_list_new(0);
    if (x->type < 0 && x->type >= -TAL_ENUM) return repeat_atom(x, n);
    if (n >= long_texts && may_be_packed(x)) {
        const std::string_view text = chars_of(x);
        return make_texts(n, [text](int64_t) { return text; });
    }
    ref list = tal_vec_of_len(TAL_LIST, n);
    if (list.failed()) return list;
    // The slots share the one x and copy nothing, but each needs a reference of its own, as the
    // list gives back one for each slot.
    for (int64_t i = 0; i < n; ++i) tal_items(list)[i] = share(x).detach();
    return rows_col(std::move(list));
}

// `column` may be missing, an atom or a real column. For texts the null is an empty character
// vector.
ref null_cell_like(tal_t* column) {
    if (!column) return tal_null();
    if (column->type < 0) return column->type == -TAL_STR ? tal_charv("") : tal_typed_null(column->type);
    if (column->type == TAL_STR) return tal_charv("");
    return q_join_item(column, -1);
}

// Vectors of one type become vectors of that type. Nothing for other lists.
static ref turn_vectors(const tal_t* x, int64_t rows) {
    // The list must have at least one item and its vectors equal lengths; q_flip sees to both
    // before it calls. An empty answer sends q_flip on to its general way, item by item.
    const std::span columns(tal_items(x), size_t(x->len));
    const tal_t* first = columns[0];
    if (rows < 1 || rows >= long_texts) return {};
    if (std::ranges::all_of(columns, [](const tal_t* v) { return v && v->type == TAL_STR; })) {
        ref out = tal_list_new(rows);
        // Row k is made of the k-th text of each column.
        for (int64_t k = 0; k < rows && !out.failed(); ++k)
            out = tal_list_push(std::move(out), build_texts(x->len, [&](text_builder& to, int64_t i) {
                                    to.add(texts(columns[size_t(i)])[k]);
                                }));
        return out;
    }
    if (!tal_is_vector(first) || first->type > TAL_TIME) return {};
    // Symbol vectors must also agree in width, since items are copied at the width of the first
    // one.
    const auto alike = [first](const tal_t* v) {
        return v->type == first->type && ((v->attrs ^ first->attrs) & TAL_ATTR_SYM_WIDTH) == 0;
    };
    if (!std::ranges::all_of(columns, alike)) return {};
    const bool nulls = std::ranges::any_of(columns, tal_may_have_nulls);
    ref out = tal_list_new(rows);
    for (int64_t k = 0; k < rows && !out.failed(); ++k) {
        ref row = tal_vec_like(first, x->len);
        if (row.failed()) return row;
        with_width(tal_width(first), [&]<class Item>(type_tag<Item>) {
            for (size_t i = 0; i < columns.size(); ++i) tal_data<Item>(row)[i] = tal_data<Item>(columns[i])[k];
        });
        // One column that may have nulls marks each of the rows, so a marked row need not hold
        // one.
        if (nulls) tal_vec_mark_nulls(row);
        out = tal_list_push(std::move(out), std::move(row));
    }
    return out;
}

// The order of the tests matters, as the special forms are tables or dictionaries too. A mounted
// table must be caught before the plain one, or its columns would be answered and not its name.
ref q_flip(tal_t* x) {
    if (q_type_is_mounted(x)) return tal_dict_new(table_colnames(x), tal_sym(q_type_coord_sym(x)));
    if (x->type == TAL_TABLE) return tal_table_to_dict(x);
    // A carrier is itself a dictionary with one symbol as its value, so it has to be taken before
    // the next test.
    if (q_provider_carrier_is(x)) return q_provider_unflip(x);
    if (x->type == TAL_DICT && tal_dict_vals(x)->type == -TAL_SYM)
        return q_flip_stored(tal_dict_keys(x), tal_dict_vals(x));
    if (x->type == TAL_DICT) return q_type_is_keyed(x) ? q_err(Q_ERR_RANK) : q_table_from_dict(x);
    if (x->type == TAL_STR) {
        const ref texts = texts_as_list(x);
        return texts.failed() ? texts.share() : q_flip(texts);
    }
    if (x->type != TAL_LIST) return q_err(Q_ERR_RANK);
    if (x->len == 0) return share(x);
    int64_t rows = -1;
    for (int64_t i = 0; i < x->len; ++i) {
        tal_t* item = tal_items(x)[i];
        // Atoms and dictionaries have no say in the number of rows and are repeated in each: (1 2
        // 3;0) turns into (1 0;2 0;3 0).
        if (!q_iterates(item)) continue;
        if (rows >= 0 && rows != q_count(item)) return q_err(Q_ERR_LENGTH);
        rows = q_count(item);
    }
    if (rows < 0) return q_err(Q_ERR_RANK);
    // Reckons one block for each row, its size rounded up to a power of two, and gives up before
    // anything is built if they would not fit.
    if (!tal_vm_has_room_for(rows << tal_order_for_size(uint64_t(x->len) * sizeof(tal_t*)))) return tal_oom();
    if (ref turned = turn_vectors(x, rows)) return turned;
    q_results out(rows);
    for (int64_t k = 0; k < rows; ++k) {
        q_results row(x->len);
        for (int64_t i = 0; i < x->len; ++i) {
            tal_t* item = tal_items(x)[i];
            if (!row.add(q_iterates(item) ? q_item(item, k) : share(item))) break; // a dictionary is one value here
        }
        // A row that failed ends the loop, and done_as_list answers for it.
        if (!out.add(row.done())) break;
    }
    return out.done_as_list();
}

// Makes the first n columns the keys and the rest the values: with n 1, a, b, c becomes a against
// b, c. n must lie between 0 and the number of columns.
ref q_key_by(int64_t n, tal_t* table) {
    const int64_t columns = tal_table_ncols(table);
    ref keys = tal_table_new(n), values = tal_table_new(columns - n);
    for (int64_t i = 0; i < columns; ++i) {
        ref& part = i < n ? keys : values;
        part = tal_table_add_col(std::move(part), tal_table_col_name(table, i), tal_table_get_col_idx(table, i));
        if (part.failed()) return std::move(part);
    }
    return tal_dict_new(std::move(keys), std::move(values));
}
