// A column is taken apart once, before DuckDB asks for rows: its fields, or all items of its lists, become columns that
// are taken apart in the same way, down to plain ones. A list keeps where each row's items begin. Writing some rows
// then is writing the same stretch of every column below.
#include "qlang/io/duckdb/records.h"

#include <algorithm>

#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "vec/dict.h"

namespace {

ref refuse(const std::string& why) { return q_duckdb_fail("record: " + why); }

// A float NaN and an empty dict count as null here besides the null value itself. Such cells are
// passed over when a column's shape is worked out and end up as NULL rows, so they never decide
// what the other cells are taken for.
bool is_null_cell(const tal_t* x) {
    return tal_is_null(x) || (x->type == -TAL_F64 && x->f64 != x->f64) || (x->type == TAL_DICT && !tal_dict_len(x));
}
// False for a column that is no general list, for an empty one and for one with nulls only:
// without one telling cell nothing can be concluded about the shape.
template <class F>
bool all_cells(tal_t* column, F&& test) { // of those that are no null, at least one
    if (column->type != TAL_LIST) return false;
    bool any = false;
    for (int64_t i = 0; i < column->len; ++i) {
        const tal_t* x = tal_items(column)[i];
        if (is_null_cell(x)) continue;
        if (!test(x)) return false;
        any = true;
    }
    return any;
}
// A dict whose keys are a table is a keyed table, not a single record, and is left out.
bool is_record(const tal_t* x) { return x->type == TAL_DICT && tal_dict_keys(x)->type != TAL_TABLE; }
// Looks through lists to any depth, but a dict by itself gives false: a column of dicts is a
// column of records, while a column of tables or of lists of dicts is a column of lists.
bool holds_records(const tal_t* x) {
    return x->type == TAL_TABLE ||
           (x->type == TAL_LIST && x->len &&
            all_cells(const_cast<tal_t*>(x), [](const tal_t* y) { return is_record(y) || holds_records(y); }));
}

// An empty MAP has keys of some type, NULL is ()!().
bool is_null_map(const tal_t* x) {
    return is_null_cell(x) && !(x->type == TAL_DICT && tal_dict_keys(const_cast<tal_t*>(x))->type != TAL_LIST);
}

// The flags are only allocated at the first null, so callers must tell three results apart:
// absent, failed, or one byte per row with 1 for NULL. A column that is no general list gives
// absent.
ref flags_where(tal_t* column, bool (*is_null)(const tal_t*)) { // absent when no row is NULL
    ref flags;
    for (int64_t i = 0; column->type == TAL_LIST && i < column->len; ++i) {
        if (!is_null(tal_items(column)[i])) continue;
        if (!flags) {
            flags = tal_vec_of_len(TAL_B8, column->len);
            if (flags.failed()) return flags;
            std::fill_n(tal_data<uint8_t>(flags), column->len, 0);
        }
        tal_data<uint8_t>(flags)[i] = 1;
    }
    return flags;
}

std::string name_at(const tal_t* keys, int64_t i) { return std::string(tal_sym_text(tal_sym_at(keys, i))); }

// The result points into declared->fields. take_members subtracts the start of that vector from it
// to get the member's index, so it must not become a pointer to a copy.
const qd_field* field_named(const qd_map* declared, const std::string& name) {
    if (!declared) return nullptr;
    for (const qd_field& field : declared->fields)
        if (field.name == name) return &field;
    return nullptr;
}

} // namespace

// Picks the shape in a fixed order: lists first, then records, then plain values. A declared
// record type decides by its depth and leaf; otherwise the cells decide. Lists have to come first
// because a declared list of records would otherwise be read as records itself, with its depth
// ignored.
failure qd_staged::take(tal_t* column, const qd_map* declared) {
    *this = qd_staged();
    values = share(column);
    const bool to_record = declared && declared->is_record();
    if ((to_record && declared->depth) || (!to_record && all_cells(column, holds_records)))
        return take_lists(column, to_record ? declared : nullptr);
    if (to_record || column->type == TAL_TABLE || all_cells(column, is_record)) {
        // Without a declared record type the leaf is a struct, so the map and union branches below
        // can rely on declared being there.
        const int id = to_record ? declared->leaf->id : int(DUCK_STRUCT);
        // For a MAP an empty dict with typed keys is an empty map and not NULL, hence the narrower
        // test.
        nulls = id == DUCK_MAP ? flags_where(column, is_null_map) : flags_where(column, is_null_cell);
        if (nulls.failed()) return std::move(nulls);
        map.leaf = qd_type_reading(id);
        if (id == DUCK_MAP) return take_pairs(column, *declared);
        if (id == DUCK_UNION) return take_members(column, declared);
        if (id == DUCK_TUPLE) return take_tuples(column);
        return take_fields(column, declared);
    }
    // A column with no plain mapping gets a second try as tuples if its non-null cells are all
    // non-empty general lists, such as (1;"a") in each row. If that fails too, the first error is
    // returned, since it speaks of the column as given.
    failure why = qd_map_write(column, 0, &map);
    const auto is_mixed = [](const tal_t* x) { return x->type == TAL_LIST && x->len; };
    if (!why || !all_cells(column, is_mixed)) return why;
    nulls = flags_where(column, is_null_cell);
    map = {.leaf = qd_type_reading(DUCK_TUPLE)};
    return take_tuples(column) ? std::move(why) : failure();
}

// parts and map.fields grow together, so index i means the same field in both; write relies on
// this when it asks for child i. On failure neither is extended.
failure qd_staged::add_part(std::string name, ref column, const qd_map* declared) {
    if (column.failed()) return column;
    qd_staged part;
    if (failure why = part.take(column, declared)) return why;
    map.fields.push_back({std::move(name), part.map});
    parts.push_back(std::move(part));
    return {};
}

// Stands for a declared field that no row carries. It has a type but no values, and write turns
// each of its rows into NULL.
void qd_staged::add_absent(const qd_field& declared) {
    qd_staged part;
    part.map = declared.map;
    part.is_absent = true;
    map.fields.push_back(declared);
    parts.push_back(std::move(part));
}

// One field's values, whose place in each row's dictionary or list is given; -1 for rows that have none, which are NULL.
failure qd_staged::add_values(std::string name, tal_t* column, const std::vector<int32_t>& places,
                              const qd_map* declared) {
    const auto value = [&](size_t row) {
        tal_t* cell = tal_items(column)[row];
        return q_item(cell->type == TAL_DICT ? tal_dict_vals(cell) : cell, places[row]);
    };
    // At least one place must be 0 or more, or the filler would be read past the last row. Callers
    // only come here once they have seen a non-null cell that has the field.
    const auto some = std::find_if(places.begin(), places.end(), [](int32_t at) { return at >= 0; });
    // Rows without the field repeat a real value from another row: for a values 1, missing, 3 the
    // list becomes 1 1 3. The repeated 1 is never meant to be seen, so flags kept outside this
    // list must mark that row as NULL.
    const ref filler = value(size_t(some - places.begin())); // keeps the column's type
    ref list = tal_list_new(column->len);
    for (size_t row = 0; row < places.size() && !list.failed(); ++row)
        list = tal_list_push(std::move(list), places[row] < 0 ? filler.share() : value(row));
    if (list.failed()) return list;
    return add_part(std::move(name), q_list_collapse(std::move(list)), declared);
}

// Joins the items of all rows into one column and takes that apart as the single part. starts gets
// one entry per row plus a closing one: cells of 2 items, null and 3 items give 0 2 2 5, so row i
// owns the items from starts[i] up to starts[i + 1].
failure qd_staged::take_lists(tal_t* column, const qd_map* declared) {
    if (column->type != TAL_LIST) return refuse("a cell is not a list");
    nulls = flags_where(column, is_null_cell);
    ref items = tal_list_new(column->len);
    for (int64_t i = 0; i < column->len; ++i) {
        // Pushed before the null test, as a null row needs its entry too; it then has the same
        // start as the next row and so no items.
        starts.push_back(items->len);
        tal_t* cell = tal_items(column)[i];
        if (is_null_cell(cell)) continue;
        if (!is_collection(cell) && cell->type != TAL_TABLE) return refuse("a cell is not a list");
        for (int64_t k = 0, n = q_count(cell); k < n && !items.failed(); ++k)
            items = tal_list_push(std::move(items), q_item(cell, k));
        if (items.failed()) return items;
    }
    starts.push_back(items->len);
    qd_map inner;
    // The items are one list level less deep than the column. The level is added back to the map
    // below, after the items have settled their own type.
    if (declared) inner = *declared, --inner.depth;
    if (failure why = add_part("", q_list_collapse(std::move(items)), declared ? &inner : nullptr)) return why;
    map = parts[0].map;
    return ++map.depth > qd_deepest ? failure(refuse("the q column has no SQL meaning")) : failure();
}

// A table already has its fields as columns, which are shared as they are. Dicts are turned from
// rows into columns, one per key. Fields follow the order of the cells, and declared ones that the
// cells lack come after them as absent.
failure qd_staged::take_fields(tal_t* column, const qd_map* declared) {
    if (column->type == TAL_TABLE) {
        for (int64_t i = 0; i < tal_table_ncols(column); ++i) {
            std::string name(tal_sym_text(tal_table_col_name(column, i)));
            const qd_field* wanted = field_named(declared, name);
            if (declared && !wanted) return refuse("the cells carry a field the declared record type does not name");
            if (failure why =
                    add_part(std::move(name), share(tal_table_get_col_idx(column, i)), wanted ? &wanted->map : nullptr))
                return why;
        }
    } else {
        if (column->type != TAL_LIST) return refuse("a cell is not a dict");
        const tal_t* names = nullptr;
        std::vector<int32_t> rows;
        for (int64_t i = 0; i < column->len; ++i) {
            const tal_t* cell = tal_items(column)[i];
            rows.push_back(is_null_cell(cell) ? -1 : 0);
            if (rows.back() < 0) continue;
            if (!is_record(cell)) return refuse("a cell is not a dict");
            tal_t* keys = tal_dict_keys(cell);
            if (keys->type != TAL_SYM) return refuse("a record's fields are names");
            // The keys must match in order as well as in name, because from here on a field is
            // fetched by its position f in each row's dict.
            if (names && !q_match_rec(keys, const_cast<tal_t*>(names)))
                return refuse("the cells do not agree on their fields");
            names = keys;
        }
        if (!names && !declared) return refuse("an all-empty record column declares no fields");
        for (int64_t f = 0; names && f < names->len; ++f) {
            const qd_field* wanted = field_named(declared, name_at(names, f));
            if (declared && !wanted) return refuse("the cells carry a field the declared record type does not name");
            for (int32_t& at : rows)
                if (at >= 0) at = int32_t(f);
            if (failure why = add_values(name_at(names, f), column, rows, wanted ? &wanted->map : nullptr)) return why;
        }
    }
    if (declared)
        for (const qd_field& field : declared->fields)
            if (!field_named(&map, field.name)) add_absent(field);
    return map.fields.empty() ? failure(refuse("no fields")) : failure();
}

// Each non-null cell is a dict with one key, which names the member. tags holds that member's
// index per row, and 0 for a null row, so a tag of 0 alone does not say that the first member is
// present.
failure qd_staged::take_members(tal_t* column, const qd_map* declared) {
    if (column->type != TAL_LIST && column->type != TAL_TABLE) return refuse("a cell is not a dict");
    const ref cells = q_list_uncollapse(column); // a table's rows
    if (cells.failed()) return cells.share();
    for (int64_t i = 0; i < cells->len; ++i) {
        const tal_t* cell = tal_items(cells)[i];
        tags.push_back(0);
        if (is_null_cell(cell)) continue;
        if (!is_record(cell)) return refuse("a cell is not a dict");
        if (tal_dict_keys(cell)->type != TAL_SYM) return refuse("a record's fields are names");
        if (tal_dict_len(cell) != 1) return refuse("a union cell carries one member");
        const qd_field* member = field_named(declared, name_at(tal_dict_keys(cell), 0));
        if (!member) return refuse("the cells carry a field the declared record type does not name");
        tags.back() = uint8_t(member - declared->fields.data());
    }
    for (const qd_field& member : declared->fields) {
        // Each turn adds exactly one part, absent or not, so the number of parts so far is the
        // index of this member and can be compared with the tags.
        const size_t own = parts.size();
        std::vector<int32_t> places(tags.size(), -1);
        bool any = false;
        for (size_t i = 0; i < tags.size(); ++i) {
            if (tags[i] != own || is_null_cell(tal_items(cells)[i])) continue;
            places[i] = 0;
            any = true;
        }
        if (!any) {
            add_absent(member);
            continue;
        }
        if (failure why = add_values(member.name, cells, places, &member.map)) return why;
        // Flags the rows that are null or carry another member, where add_values has put a filler.
        // With tags 0 1 0 the second member gets the flags 1 0 1.
        ref others = tal_vec_of_len(TAL_B8, cells->len);
        if (others.failed()) return others;
        for (size_t i = 0; i < places.size(); ++i) tal_data<uint8_t>(others)[i] = places[i] < 0;
        parts.back().nulls = std::move(others);
    }
    return {};
}

// Fields have no names in the cells, so they are numbered from 1. All non-null cells must have the
// same count, and a column of nulls only is refused because n stays at -1.
failure qd_staged::take_tuples(tal_t* column) {
    if (column->type != TAL_LIST) return refuse("a cell is not a list");
    std::vector<int32_t> rows;
    int64_t n = -1;
    for (int64_t i = 0; i < column->len; ++i) {
        const tal_t* cell = tal_items(column)[i];
        rows.push_back(is_null_cell(cell) ? -1 : 0);
        if (rows.back() < 0) continue;
        if (!is_collection(cell)) return refuse("a cell is not a list");
        if (n >= 0 && n != q_count(cell)) return refuse("the cells do not agree on their fields");
        n = q_count(cell);
    }
    if (n < 1) return refuse("no fields");
    for (int64_t f = 0; f < n; ++f) {
        for (int32_t& at : rows)
            if (at >= 0) at = int32_t(f);
        if (failure why = add_values(std::to_string(f + 1), column, rows, nullptr)) return why;
    }
    return {};
}

// Lays the keys of all rows end to end, and their values likewise, as two parts that share one set
// of starts, built as in take_lists.
failure qd_staged::take_pairs(tal_t* column, const qd_map& declared) {
    const ref cells = q_list_uncollapse(column);
    ref keys = tal_list_new(0), items = tal_list_new(0);
    if (cells.failed()) return cells.share();
    if (cells->type != TAL_LIST) return refuse("a cell is not a dict");
    for (int64_t i = 0; i < cells->len; ++i) {
        const tal_t* cell = tal_items(cells)[i];
        const int64_t start = keys->len;
        starts.push_back(start);
        // An empty dict goes on and adds no pairs; whether its row is an empty map or NULL was
        // settled by the flags made in take.
        if (cell->type != TAL_DICT && is_null_cell(cell)) continue;
        if (!is_record(cell)) return refuse("a cell is not a dict");
        for (int64_t k = 0; k < tal_dict_len(cell); ++k) {
            const ref key = q_item(tal_dict_keys(cell), k);
            if (tal_is_null(key) || (tal_is_atom(key) && tal_atom_is_null(key)))
                return refuse("Map keys can not be NULL.");
            // Only keys from this row's start on are compared, as the same key may well occur in
            // different rows.
            for (int64_t other = start; other < keys->len; ++other)
                if (q_match_rec(tal_items(keys)[other], key)) return refuse("Map keys must be unique.");
            keys = tal_list_push(std::move(keys), key.share());
            items = tal_list_push(std::move(items), q_item(tal_dict_vals(cell), k));
            if (keys.failed() || items.failed()) return q_err(Q_ERR_WSFULL);
        }
    }
    starts.push_back(keys->len);
    if (!keys->len) { // nothing tells what they would be
        for (const qd_field& side : declared.fields) add_absent(side);
        return {};
    }
    if (add_part("key", q_list_collapse(std::move(keys)), nullptr) ||
        add_part("value", q_list_collapse(std::move(items)), nullptr))
        return refuse("a MAP's keys and values have no mapping");
    return {};
}

// Lays a record of boolean columns over this one as its null flags, field by field by position,
// replacing the flags a part had. Lists are turned down at both ends, and plain parts need as many
// flags as values. When it returns false, earlier parts may already have been marked.
bool qd_staged::mark(const qd_staged& flags) {
    if (parts.size() != flags.parts.size() || !starts.empty() || !flags.starts.empty()) return false;
    for (size_t i = 0; i < parts.size(); ++i) {
        qd_staged& part = parts[i];
        const qd_staged& flag = flags.parts[i];
        if (!flag.parts.empty()) {
            if (!part.mark(flag)) return false;
        } else {
            if (flag.values->type != TAL_B8 || (part.parts.empty() && flag.values->len != part.values->len))
                return false;
            part.nulls = flag.values.share();
        }
    }
    return !parts.empty();
}

// ---- into vectors ------------------------------------------------------------------------------

failure qd_staged::write(duck vector, int64_t first, int64_t row, int64_t count, qd_masks masks) const {
    if (count < 1) return {};
    if (parts.empty() && !is_absent) {
        ref both;
        if (nulls && masks.nulls) {
            // Made first + count long so that it can be indexed like the other flags; the entries
            // before first stay unset and are not read here.
            both = tal_vec_of_len(TAL_B8, first + count);
            if (both.failed()) return both;
            for (int64_t i = first; i < first + count; ++i)
                tal_data<uint8_t>(both)[i] = tal_data<uint8_t>(nulls)[i] | tal_data<uint8_t>(masks.nulls)[i];
        }
        if (nulls) masks.nulls = both ? both : nulls;
        return qd_write_data(vector, values, map, first, row, count, masks);
    }
    uint64_t* valid = nullptr;
    const auto is_null = [&](int64_t i) {
        const auto says = [&](const tal_t* flags) {
            return flags && flags->type == TAL_B8 && tal_data<uint8_t>(flags)[i];
        };
        return is_absent || says(nulls) || says(masks.nulls);
    };
    // What is NULL is so in its fields too.
    ref below = tal_vec_of_len(TAL_B8, first + count);
    if (below.failed()) return below;
    for (int64_t i = first; i < first + count; ++i) {
        tal_data<uint8_t>(below)[i] = is_null(i);
        if (!is_null(i)) continue;
        // The validity mask is only asked for at the first NULL, so a stretch without one leaves
        // it alone. Further down, valid being set also tells that some row is NULL.
        if (!valid)
            if (failure why = duck_call(duckdb.vector_flat_get_validity_mutable, vector, &valid)) return why;
        duck_set_null(valid, row + i - first);
    }
    if (is_absent) return {};

    if (!starts.empty()) {
        void* data = nullptr;
        duck items = nullptr;
        uint64_t used = 0;
        // Items are appended after the used ones already in the child. With starts 0 2 2 5, first
        // 1, count 2 and used 10, from is 2 and n is 3: the entries are {10, 0} and {10, 3}, and
        // the child's size becomes 13.
        const int64_t from = starts[size_t(first)], n = starts[size_t(first + count)] - from;
        if (failure why = duck_call(duckdb.vector_get_data_mutable, vector, &data)) return why;
        if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(0), &items)) return why;
        if (failure why = duck_call(duckdb.vector_get_size, items, &used)) return why;
        for (int64_t i = first; i < first + count; ++i)
            static_cast<duck_entry*>(data)[row + i - first] = {used + uint64_t(starts[size_t(i)] - from),
                                                               uint64_t(starts[size_t(i) + 1] - starts[size_t(i)])};
        if (failure why = duck_call(duckdb.vector_set_size, items, used + uint64_t(n))) return why;
        // No null flags are handed down here: they count rows, while the part below counts items.
        if (parts.size() == 1) return parts[0].write(items, from, int64_t(used), n);
        for (uint64_t side = 0; side < 2; ++side) { // a MAP is a list of pairs
            duck child = nullptr;
            if (failure why = duck_call(duckdb.vector_get_child, items, side, &child)) return why;
            if (failure why = parts[side].write(child, from, int64_t(used), n)) return why;
        }
        return {};
    }

    const bool has_tags = !tags.empty();
    // A union's child 0 holds the tags, so its members begin at child 1, which i + has_tags
    // accounts for below. Where the union is NULL its tag is made NULL too.
    if (has_tags) {
        duck child = nullptr;
        void* data = nullptr;
        if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(0), &child)) return why;
        if (failure why = duck_call(duckdb.vector_get_data_mutable, child, &data)) return why;
        std::copy_n(tags.begin() + first, count, static_cast<uint8_t*>(data) + row);
        uint64_t* known = nullptr;
        for (int64_t i = first; valid && i < first + count; ++i) {
            if (!is_null(i)) continue;
            if (!known)
                if (failure why = duck_call(duckdb.vector_flat_get_validity_mutable, child, &known)) return why;
            duck_set_null(known, row + i - first);
        }
    }
    for (size_t i = 0; i < parts.size(); ++i) {
        duck child = nullptr;
        if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(i + has_tags), &child)) return why;
        qd_masks inherited;
        // Members of a union do without the inherited flags, as take_members gave them flags that
        // already cover rows with a null cell or another member.
        if (!has_tags) inherited.nulls = below;
        if (failure why = parts[i].write(child, first, row, count, inherited)) return why;
    }
    return {};
}
