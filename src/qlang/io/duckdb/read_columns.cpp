// Values lie in one column each, whatever lists and records are around them: a reader has readers for what is inside,
// and keeps itself only which of their items belong to a row. The items of all rows are read in one go, and cut into
// the cells that q has at the end.
#include "qlang/io/duckdb/read_columns.h"

#include <algorithm>
#include <cstring>

#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "vec/sym.h"

namespace {

// Stands in for a companion that a field never grew: n nulls, so that it can go beside fields that
// have one.
ref absent_column(int kind, int64_t n) { return qd_silent_until(tal_vec_new(QD_CO_TYPES[kind], n), n); }

// A companion with what was said of the next rows behind it.
ref say_more(ref said, const ref& more) {
    // Both must hold the same type, and the caller has filled `said` up to the row where `more`
    // begins. Items of a list are counted references and are shared one by one; flat ones are
    // copied as bytes.
    const int64_t before = said->len, n = before + more->len;
    said = tal_vec_reserve(std::move(said), n);
    if (said.failed()) return said;
    if (said->type == TAL_LIST)
        for (int64_t i = 0; i < more->len; ++i) tal_items(said)[before + i] = share(tal_items(more)[i]).detach();
    else
        std::memcpy(tal_data<char>(said) + before * tal_width(said), tal_raw_data(more),
                    size_t(more->len * tal_width(more)));
    said->len = n;
    // The bytes were copied past any look for nulls, so the flag has to come along.
    said->attrs |= more->attrs & TAL_ATTR_HAS_NULLS;
    return said;
}

// Items of a column as a value of their own.
ref cut(tal_t* x, int64_t start, int64_t n) {
    if (x->type == TAL_TABLE) return q_table_map_cols(x, [&](tal_t* column) { return cut(column, start, n); });
    if (x->type > TAL_LIST && x->type < TAL_STR) { // with nothing between them and their bytes
        ref copy = tal_vec_like(x, n);
        if (copy.failed()) return copy;
        std::memcpy(tal_data<char>(copy), static_cast<const char*>(tal_raw_data(x)) + start * tal_width(x),
                    size_t(n * tal_width(x)));
        if (x->attrs & TAL_ATTR_HAS_NULLS) tal_vec_mark_nulls(copy);
        return copy;
    }
    const ref window = tal_vec_slice(x, start, n);
    if (window.failed()) return window.share();
    ref copy(tal_alloc_copy(window));
    if (!copy) return q_err(Q_ERR_WSFULL);
    return n < long_texts ? texts_as_list(copy) : std::move(copy);
}

// f(row) for each row, as a list.
ref each_row(int64_t n, auto&& f) {
    // The length grows with each item put in, so a list dropped after a failure counts only the
    // items it has. The first failed item is returned in place of the list.
    ref list = tal_list_new(n);
    for (int64_t i = 0; i < n && !list.failed(); ++i) {
        ref item = f(i);
        if (item.failed()) return item;
        tal_items(list)[list->len++] = item.detach();
    }
    return list;
}

// Takes failed arguments as well and hands the first one on, keys before values, so that callers
// can nest it around cuts without checking them.
ref dictionary(ref keys, ref values) {
    if (keys.failed()) return keys;
    if (values.failed()) return values;
    return tal_dict_new(std::move(keys), std::move(values));
}

// The first n items, in a block of their size.
ref without_room(ref x, int64_t n) {
    x->len = n;
    const uint64_t bytes = uint64_t(n) * tal_width(x);
    if (tal_order(x) == tal_order_for_size(bytes)) return x;
    tal_t* fitting = tal_scratch_realloc(x, bytes);
    if (!fitting) return q_err(Q_ERR_WSFULL);
    (void)x.detach();
    // The realloc has taken the block over, so x must let go of it without freeing it.
    return ref(fitting);
}

} // namespace

// A list has one part for its items, one level further in; a record has one for each field. With a
// depth of 2 the levels run 0, 1, 2, and the reader at 2 is no list any more and reads the leaf.
// The map is kept by reference and must outlive the reader.
qd_reader::qd_reader(const qd_map& map, int level) : map(map), level(level) {
    if (is_list()) {
        parts.emplace_back(map, level + 1);
    } else {
        parts.reserve(map.fields.size());
        for (const qd_field& field : map.fields) parts.emplace_back(field.map);
    }
}

// Flattening comes first, since a DuckDB vector may be constant or dictionary-coded while the
// readers index its data by row. They write from `rows` onward, so it moves on only after them.
// What `say` could not store waits in `problem` and comes out here.
failure qd_reader::read(duck vector, int64_t n) {
    duck_view view{};
    if (failure why = duck_call(duckdb.vector_flatten, vector)) return why;
    if (failure why = duck_call(duckdb.vector_get_view, vector, &view)) return why;
    failure why = is_list()         ? read_list(vector, view, n)
                  : map.is_record() ? read_record(vector, view, n)
                                    : (this->*map.leaf->read)(vector, view, n);
    rows += n;
    return why ? std::move(why) : std::move(problem);
}

// Sets the length to n before the new items are written; `finish` cuts it back to the rows that
// were read. Symbols get 32-bit ids, as their readers write uint32_t.
failure qd_reader::make_room(int64_t n) {
    const int8_t type = map.leaf->q_type;
    if (!values) values = type == TAL_SYM ? tal_sym_vec_new(TAL_SYM_W32, n) : tal_vec_new(type, n);
    if (values.failed()) return values.share();
    if (failure why = replace(values, tal_vec_reserve(std::move(values), n))) return why;
    values->len = n;
    return {};
}

// A part writes into the column of the whole, which needs its room made beforehand and must
// neither move nor grow meanwhile. Companions and long texts stay with the part until `add`.
qd_reader qd_reader::part(int64_t first) const {
    qd_reader out(map);
    out.all = this;
    out.start = first;
    return out;
}

// Parts have to be added in the order of their rows: each is taken to begin at the present `rows`,
// which therefore moves on last.
failure qd_reader::add(qd_reader& next) {
    for (int kind = 0; kind < qd_companions; ++kind) {
        ref& said = companions[kind];
        const ref more = std::move(next.companions[kind]);
        if (!more) continue;
        if (!said) said = tal_vec_of_len(more->type, 0);
        // Fills the gap left by rows without a remark. With 2048 rows added and a first remark in
        // row 3 of the next part, 2048 nulls go before the part's own 3, and the remark lands at
        // row 2051.
        said = qd_silent_until(std::move(said), rows);
        if (!said.failed()) said = say_more(std::move(said), more);
        if (said.failed()) return said.share();
    }
    // Offsets in these rows count from the start of this part's bytes, so the rows are noted for
    // `join_pools` to shift them.
    if (next.long_bytes) pools.push_back({rows, rows + next.rows, std::move(next.long_bytes)});
    has_nulls |= next.has_nulls;
    rows += next.rows;
    return {};
}

// Puts the bytes of all long texts together.
failure qd_reader::join_pools() {
    if (long_bytes) pools.push_back({0, rows, std::move(long_bytes)});
    // Where each pool begins in the joined bytes: pools of 5000 and 3000 bytes give 0, 5000 and
    // 8000, and offset 100 in the second becomes 5100.
    std::vector<int64_t> places = {0};
    for (const pool& some : pools) places.push_back(places.back() + some.bytes->len);
    if (!places.back()) return {};
    // A single pool begins at 0 and its offsets hold already, so it is moved and not copied.
    ref bytes = pools.size() == 1 ? std::move(pools[0].bytes) : tal_vec_of_len(TAL_U8, places.back());
    if (bytes.failed()) return bytes;
    const bool done =
        pools.size() == 1 || parallel_each(int64_t(pools.size()), [&](uint32_t, int64_t i) {
            const pool& some = pools[size_t(i)];
            const int64_t place = places[size_t(i)];
            std::memcpy(tal_data<char>(bytes) + place, tal_data<char>(some.bytes), size_t(some.bytes->len));
            // Pools cover separate rows, so no two threads touch the same text. A short text
            // carries its characters in itself and has no offset to shift.
            for (int64_t row = some.first; row < some.end; ++row) {
                tal_str_t& text = tal_data<tal_str_t>(values)[row];
                if (tal_str_is_long(text)) text.set_offset(text.offset() + uint64_t(place));
            }
        });
    owner(values->pool) = std::move(bytes);
    return done ? failure() : failure(q_err(Q_ERR_STOP));
}

// ---- lists and records -------------------------------------------------------------------------

failure qd_reader::read_list(duck vector, const duck_view& view, int64_t n) {
    // A size of 0 means that each row brings its own entry; with a fixed size row i begins at i *
    // fixed and no entry is read.
    const int64_t fixed = is_list() ? map.sizes[level] : 0;
    const duck_entry* entries = static_cast<const duck_entry*>(view.data);
    // Entries count from the start of this vector's items, `ranges` from the first item ever read:
    // with 10 items there before, entry {3, 2} becomes {13, 2}. Taken before the items are read
    // below, which moves the count on.
    const int64_t before = parts[0].rows;
    int64_t used = 0;
    for (int64_t i = 0; i < n; ++i) {
        if (!view.has(i)) {
            ranges.push_back({0, -1});
            continue;
        }
        const int64_t start = fixed ? i * fixed : int64_t(entries[i].start),
                      count = fixed ? fixed : int64_t(entries[i].count);
        ranges.push_back({before + start, count});
        // The furthest end of a row that is there; items behind it are not read.
        used = std::max(used, start + count);
    }
    duck child;
    if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(0), &child)) return why;
    if (is_list()) return parts[0].read(child, used);
    for (uint64_t i = 0; i < 2; ++i) { // a MAP is a list of pairs
        duck side;
        // The sides of pairs that are not flat would not line up with the entries. Both sides are
        // read to the same length, so one range serves keys and values.
        if (failure why = duck_call(duckdb.vector_flatten, child)) return why;
        if (failure why = duck_call(duckdb.vector_get_child, child, i, &side)) return why;
        if (failure why = parts[i].read(side, used)) return why;
    }
    return {};
}

// DuckDB keeps the tags of a UNION as its first child, so member i is child i + 1. Fields are read
// for NULL records too, so that row i of a field belongs to record i.
failure qd_reader::read_record(duck vector, const duck_view& view, int64_t n) {
    if (map.leaf->id == DUCK_MAP) return read_list(vector, view, n);
    const bool has_tags = map.leaf->id == DUCK_UNION;
    const uint8_t* members = nullptr;
    if (has_tags) {
        duck child;
        duck_view tag_view{};
        if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(0), &child)) return why;
        if (failure why = duck_call(duckdb.vector_flatten, child)) return why;
        if (failure why = duck_call(duckdb.vector_get_view, child, &tag_view)) return why;
        members = static_cast<const uint8_t*>(tag_view.data);
    }
    for (int64_t i = 0; i < n; ++i) {
        const int member = members ? members[i] : 0;
        // The tag later serves as an index into the fields, so it is checked here; that of a NULL
        // row is not looked at.
        if (view.has(i) && member >= int(parts.size())) return q_duckdb_fail("UNION: tag outside the union's members");
        tags.push_back(int16_t(view.has(i) ? member : -1));
    }
    for (size_t i = 0; i < parts.size(); ++i) {
        duck child;
        if (failure why = duck_call(duckdb.vector_get_child, vector, uint64_t(i + has_tags), &child)) return why;
        if (failure why = parts[i].read(child, n)) return why;
    }
    return {};
}

failure qd_reader::finish(qd_column* out) {
    if (is_list()) return finish_list(out);
    if (map.is_record()) return finish_record(out);
    const bool is_text = map.leaf->q_type == TAL_STR;
    if (!values) values = is_text || map.leaf->q_type == TAL_NULL ? tal_list_new(0) : q_type_empty(map.leaf->q_type);
    else if (values->len > rows) values = without_room(std::move(values), rows);
    if (values.failed()) return std::move(values);
    // Has to come before the texts are made a list, which needs the bytes of the long ones in
    // place.
    if (is_text)
        if (failure why = join_pools()) return why;
    if (is_text && rows < long_texts) values = texts_as_list(values);
    if (values.failed()) return std::move(values);
    if (has_nulls) values->attrs |= TAL_ATTR_HAS_NULLS;
    for (int kind = 0; kind < qd_companions; ++kind) {
        if (!companions[kind]) continue;
        // A companion ends at the last row with a remark. With 100 rows and the last remark in row
        // 40 it has 41 items and gets 59 more.
        out->companions[kind] = qd_silent_until(std::move(companions[kind]), rows);
        if (out->companions[kind].failed()) return std::move(out->companions[kind]);
    }
    out->values = std::move(values);
    return {};
}

// Each row gets its own items, and what stands beside them.
failure qd_reader::finish_list(qd_column* out) {
    // The items of all rows become one column first; `ranges` then cut it and its companions
    // alike, so these have the shape of the values. A NULL row has a count of -1 and gets an empty
    // cut.
    qd_column items;
    if (failure why = parts[0].finish(&items)) return why;
    const auto rows_of = [&](const ref& column) {
        return each_row(rows, [&](int64_t i) {
            return cut(column, ranges[size_t(i)].start, std::max<int64_t>(0, ranges[size_t(i)].count));
        });
    };
    out->values = rows_of(items.values);
    if (out->values.failed()) return std::move(out->values);
    for (int kind = 0; kind < qd_companions; ++kind) {
        if (!items.companions[kind]) continue;
        out->companions[kind] = rows_of(items.companions[kind]);
        if (out->companions[kind].failed()) return std::move(out->companions[kind]);
    }
    const auto is_null = [](const range& r) { return r.count < 0; };
    if (std::none_of(ranges.begin(), ranges.end(), is_null)) return {};
    ref& flags = out->companions[QD_ISNULL];
    // Moved out, as the loop still reads the items' flags while building the new ones. A NULL row
    // gets a single true; the others keep the flags of their items, or a single false if there
    // were none.
    const ref of_items = std::move(flags);
    flags = q_list_collapse(each_row(rows, [&](int64_t i) {
        const bool null = is_null(ranges[size_t(i)]);
        return null || !of_items ? tal_bool(null) : share(tal_items(of_items)[i]);
    }));
    return flags.failed() ? failure(std::move(flags)) : failure();
}

// All members of a UNION but one are NULL in each row, which says nothing.
void qd_reader::forget_absent_members(std::vector<qd_column>* members) const {
    // A flag survives only in rows whose tag is this member, where it tells of a NULL inside the
    // UNION. With tags 0, 1 and flags 1, 0 for member 1 none is left, and the companion is
    // dropped.
    for (size_t m = 0; m < members->size(); ++m) {
        ref& flags = (*members)[m].companions[QD_ISNULL];
        if (!flags || flags->type != TAL_B8) continue;
        bool any = false;
        for (int64_t i = 0; i < rows; ++i) any |= tal_data<uint8_t>(flags)[i] &= tags[size_t(i)] == int(m);
        if (!any) flags = {};
    }
}

failure qd_reader::finish_record(qd_column* out) {
    const int id = map.leaf->id;
    std::vector<qd_column> fields(parts.size());
    std::vector<int64_t> names;
    for (size_t i = 0; i < parts.size(); ++i) {
        if (failure why = parts[i].finish(&fields[i])) return why;
        names.push_back(tal_sym_intern(map.fields[i].name));
    }
    if (id == DUCK_MAP) {
        // The companions of a MAP are dictionaries over the same keys with only the values
        // replaced, so there is no place for a remark on a key.
        if (fields[0].companions[QD_NOTNULL]) return q_duckdb_fail("MAP: a key on the q null pattern has no companion");
        for (const ref& key_companion : fields[0].companions)
            if (key_companion) return q_duckdb_fail("MAP: a MAP's keys grow a companion its mirror cannot carry");
    }
    if (id == DUCK_UNION) forget_absent_members(&fields);
    const bool with_null = std::find(tags.begin(), tags.end(), -1) != tags.end();

    // The records of one kind: the values, or the companions of one kind, with `column(i)` for field i.
    const auto records = [&](auto&& column) -> ref {
        if (id == DUCK_MAP) {
            return each_row(rows, [&](int64_t i) {
                const range r = ranges[size_t(i)];
                if (r.count < 0) return dictionary(tal_list_new(0), tal_list_new(0));
                return dictionary(cut(fields[0].values, r.start, r.count), cut(column(1), r.start, r.count));
            });
        }
        if (id == DUCK_STRUCT) {
            ref table = tal_table_new(int64_t(fields.size()));
            for (size_t i = 0; i < fields.size() && !table.failed(); ++i)
                table = tal_table_add_col(std::move(table), names[i], column(i));
            // With a NULL among the rows the table becomes a list of dictionaries, and the NULL an
            // empty one.
            if (table.failed() || !with_null) return table;
            return each_row(rows, [&](int64_t i) {
                return tags[size_t(i)] < 0 ? dictionary(q_type_empty(TAL_SYM), tal_list_new(0))
                                           : q_table_row_at(table, i);
            });
        }
        return each_row(rows, [&](int64_t i) -> ref {
            const int tag = tags[size_t(i)];
            if (id == DUCK_UNION) {
                if (tag < 0) return dictionary(q_type_empty(TAL_SYM), tal_list_new(0));
                const ref value = q_item(column(size_t(tag)), i);
                tal_t* const item = value;
                return value.failed()
                           ? value.share()
                           : dictionary(tal_vec_from_raw(TAL_SYM, &names[size_t(tag)], 1), q_collect(&item, 1));
            }
            ref row = tal_list_new(int64_t(fields.size()));
            for (size_t f = 0; f < fields.size() && tag >= 0 && !row.failed(); ++f)
                row = tal_list_push(std::move(row), q_item(column(f), i));
            return q_list_collapse(std::move(row));
        });
    };
    out->values = q_list_collapse(records([&](size_t i) { return fields[i].values.get(); }));
    if (out->values.failed()) return std::move(out->values);
    for (int kind = 0; kind < qd_companions; ++kind) {
        if (std::none_of(fields.begin(), fields.end(), [&](const qd_column& f) { return bool(f.companions[kind]); }))
            continue;
        for (qd_column& field : fields) {
            // The length comes from the field's values and not from `rows`, as the fields of a MAP
            // have one item for each pair.
            if (!field.companions[kind])
                field.companions[kind] = absent_column(
                    kind, field.values->type == TAL_TABLE ? tal_table_nrows(field.values) : field.values->len);
            if (field.companions[kind].failed()) return std::move(field.companions[kind]);
        }
        out->companions[kind] = q_list_collapse(records([&](size_t i) { return fields[i].companions[kind].get(); }));
        if (out->companions[kind].failed()) return std::move(out->companions[kind]);
    }
    return {};
}
