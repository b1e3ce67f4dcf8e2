// A table is bound once by name, with its columns and what the catalogue notes of them; statements that may change it
// drop the binding. Going back to q's types, a column is only taken for another one when the way there and back leaves
// it the same.
#include "qlang/io/duckdb/catalogue.h"

#include <algorithm>
#include <cstring>

#include "ops/rows/collect.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/io/duckdb/sql_cast.h"
#include "qlang/io/net/connections.h"
#include "qlang/run/evaluation.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"

// ---- answers -----------------------------------------------------------------------------------

failure qd_answer::take(ref result) {
    // An error is kept as the answer too, and the caller gets a second reference to it as its
    // failure.
    table = std::move(result);
    return table.failed() ? failure(table.share()) : failure();
}
int64_t qd_answer::rows() const { return table->type == TAL_TABLE ? tal_table_nrows(table) : 0; }
ref qd_answer::cell(const char* column, int64_t row) const {
    // A column that the answer lacks gives an empty ref, which text turns into "" and number into
    // 0. So read_catalogue can read a catalogue that lacks some of the columns without asking for
    // each one first.
    tal_t* found = tal_table_get_col(table, tal_sym_intern(column));
    return found ? q_item(found, row) : ref();
}
std::string qd_answer::text(const char* column, int64_t row) const {
    const ref x = cell(column, row);
    std::string_view found;
    return x && q_text_of(x, &found, true) ? std::string(found) : "";
}
int64_t qd_answer::number(const char* column, int64_t row) const {
    const ref x = cell(column, row);
    // A boolean holds its value in a single byte; anything else is read as a 64-bit whole number.
    return x ? (x->type == -TAL_B8 ? x->u8 : x->i64) : 0;
}
bool qd_answer::has(std::string_view column) const { return tal_table_get_col(table, tal_sym_intern(column)); }

// ---- names -------------------------------------------------------------------------------------

// A text without quotes is one name, whatever is in it; else "s"."t", where simple parts need none.
static bool split_name(std::string_view text, std::vector<std::string>* parts) {
    const auto fits = [](const std::string& part) { return !part.empty() && part.size() <= 255; };
    // The comma adds the whole text as the only part and then gives the verdict on it. So a.b
    // without quotes is one table whose name contains a dot, not table b in schema a.
    if (text.find('"') == text.npos) return parts->emplace_back(text), fits(parts->back());
    // Each round reads one part and ends on the dot after it, which ++at steps over. A dot at the
    // very end leads to one more round with an empty part, which fits refuses.
    for (size_t at = 0;; ++at) {
        std::string part;
        if (at < text.size() && text[at] == '"') {
            for (++at;; ++at) {
                if (at >= text.size()) return false;
                // A quote moves on to the character behind it: another quote stands for one quote
                // in the name, anything else ends the part. For "a""b" the second quote of the
                // pair is added and the part becomes a"b, with at just past the closing quote.
                if (text[at] == '"' && (++at >= text.size() || text[at] != '"')) break;
                part += text[at];
            }
        } else {
            for (; at < text.size() && (isalnum(uint8_t(text[at])) || strchr("_$", text[at]) || text[at] < 0); ++at)
                part += text[at];
        }
        // The count is tested before the part is added, so three parts pass and a fourth fails. An
        // empty pair of quotes fails here as well.
        if (!fits(part) || parts->size() == 3) return false;
        parts->push_back(std::move(part));
        if (at == text.size()) return true;
        if (text[at] != '.') return false;
    }
}

failure qd_read_name(tal_t* x, qd_name* out) {
    // This limit holds for the whole symbol, with its quotes and dots; split_name then applies the
    // same limit to each part.
    if (x->type != -TAL_SYM || tal_sym_text(x->i64).size() > 255)
        return q_duckdb_fail("table name: a symbol of at most 255 bytes");
    if (!split_name(tal_sym_text(x->i64), &out->parts))
        return q_duckdb_fail("table name: quoted or bare identifier parts joined by dots, and nothing else");
    // The SQL is put together from the parts and not taken from the text. So s."t" and "s"."t"
    // give the same string, which matters because bind uses it as the key of slot.bound.
    for (const std::string& part : out->parts) out->sql += (out->sql.empty() ? "" : ".") + sql_name(part);
    return {};
}

// ---- notes -------------------------------------------------------------------------------------

const qd_note* qd_note_of(const qd_notes& notes, std::string_view column) {
    // The first note that matches wins. The pointer leads into notes and is good only until that
    // vector changes.
    const auto found =
        std::find_if(notes.begin(), notes.end(), [&](const qd_note& n) { return sql_same_name(n.column, column); });
    return found == notes.end() ? nullptr : &*found;
}
std::string qd_index_column(const qd_notes& notes) {
    for (const qd_note& n : notes)
        if (n.logical == "index") return n.column;
    return "";
}

// Notes and columns are added to as the rows are read, so after a failure midway they still hold
// the rows before it.
failure qd_read_notes(tal_t* types, qd_notes* notes, std::vector<qd_bound_column>* columns) {
    const auto no = [](const char* why) { return q_duckdb_fail(std::string("envelope: ") + why); };
    if (types->type != TAL_TABLE) return no("schema is not a table");
    const auto column = [&](const char* name) { return tal_table_get_col(types, tal_sym_intern(name)); };
    tal_t *names = column("col"), *logicals = column("logical"), *keys = column("iskey"), *domains = column("enumdom"),
          *attributes = column("attr"), *dtypes = column("dtype");
    // Only col is always needed, and dtype when columns are asked for. The other columns may be
    // missing: their texts then stay empty and is_key stays false.
    if (!names || (columns && !dtypes)) return no("schema needs col and dtype columns");
    // The keys are read below as raw bytes, so the type must be settled before the loop.
    if (keys && keys->type != TAL_B8) return no("schema iskey is not boolean");
    for (int64_t i = 0; i < tal_table_nrows(types); ++i) {
        qd_note note;
        // A missing column counts as success and leaves the text empty; only a cell that is there
        // and is not text makes this fail.
        const auto text = [&](tal_t* from, std::string* to) {
            const ref cell = from ? q_item(from, i) : ref();
            std::string_view found;
            if (cell && !q_text_of(cell, &found, true)) return false;
            *to = found;
            return true;
        };
        if (!text(names, &note.column)) return no("schema col is not a column name");
        if (!text(logicals, &note.logical)) return no("schema logical is not text");
        if (!text(domains, &note.domain)) return no("schema enumdom is not text");
        if (!text(attributes, &note.attribute)) return no("schema attr is not text");
        note.is_key = keys && tal_data<uint8_t>(keys)[i];
        std::string type;
        if (columns && !text(dtypes, &type)) return no("schema dtype is not text");
        if (columns) columns->push_back({note.column, type, {}});
        notes->push_back(std::move(note));
    }
    return {};
}

qd_refine qd_refine_by(const qd_notes& notes) {
    return [&notes](const std::string& name, qd_map* map) {
        const qd_note* note = qd_note_of(notes, name);
        qd_map kept;
        // A logical type that cannot be parsed leaves the map as DuckDB's own type made it.
        if (note && q_duckdb_codec_parse_logical(note->logical, &kept)) qd_refine_map(map, kept);
    };
}

// ---- tables as q had them ----------------------------------------------------------------------

namespace {

ref apply(std::string_view word, tal_t* x, tal_t* y) {
    tal_t* args[] = {x, y};
    return q_apply_word(word, args, 2);
}
// Lists stay what they are, their items change.
ref cast_to(int8_t type, tal_t* column) {
    if (column->type == TAL_LIST) {
        ref list = tal_list_new(column->len);
        for (int64_t i = 0; i < column->len && !list.failed(); ++i) {
            ref item = cast_to(type, tal_items(column)[i]);
            // An item that fails takes the place of the whole list. That ends the loop and hands
            // the error to the caller.
            list = item.failed() ? std::move(item) : tal_list_push(std::move(list), std::move(item));
        }
        return list;
    }
    // q's cast takes the number of the type as a short on its left side, as in 7h$column.
    const ref number = tal_i16(type);
    return apply("$", number, column);
}

// Of lists, that of their items; 0 where there are none.
int8_t item_type(const tal_t* column) {
    if (column->type != TAL_LIST) return column->type;
    // Empty general lists give 0 and are passed over in search of an item with a type. An atom
    // among the items gives a negative type, which restored turns down with has > 0.
    for (int64_t i = 0; i < column->len; ++i)
        if (const int8_t type = item_type(tal_items(column)[i])) return type;
    return 0;
}

// A column as it was: another q type may have been kept as this one, and back is only taken what is the same.
ref restored(ref column, const qd_note& note) {
    qd_map was;
    const int8_t has = item_type(column);
    if (!note.domain.empty()) {
        const ref domain = tal_sym(tal_sym_intern(note.domain));
        // Only symbols can become an enumeration. If that fails the column stays plain symbols,
        // and the logical type is not tried after it.
        ref positions = column->type == TAL_SYM ? q_enum_dollar(domain, column) : ref();
        if (positions && !positions.failed()) column = std::move(positions);
    } else if (q_duckdb_codec_parse_logical(note.logical, &was) && !was.depth == (column->type != TAL_LIST) &&
               was.leaf->q_type > 0 && was.leaf->q_type != TAL_STR && has > 0 && has != TAL_STR &&
               has != was.leaf->q_type) {
        const ref cast = cast_to(was.leaf->q_type, column);
        // Longs 1 2 noted as ints become 1 2i, and cast back they match, so the ints are returned.
        // A long too large for an int does not come back the same, and then the whole column stays
        // long.
        const ref back = cast.failed() ? cast.share() : cast_to(has, cast);
        if (!back.failed() && q_match_rec(back, column)) column = cast.share();
    }
    if (!note.attribute.empty()) {
        // Rows may have changed since the attribute was noted, so a column that no longer allows
        // it is returned without it. This comes after the cast because the mark belongs on the
        // column that is handed out.
        ref marked = q_attr_set_letter(note.attribute[0], column);
        if (!marked.failed()) return marked;
    }
    return column;
}

// DuckDB keeps rows in their order unless they were changed, so they are seldom sorted here.
ref in_order(ref table, tal_t* numbers) {
    // Numbers that are not longs say nothing about the order, and the table stays as it came.
    if (numbers->type != TAL_I64) return table;
    const int64_t* n = tal_data<int64_t>(numbers);
    if (std::is_sorted(n, n + numbers->len)) return table;
    tal_t* args[] = {numbers};
    // iasc gives the positions that sort the numbers: for 2 0 1 it gives 1 2 0, and taking the
    // rows at these positions puts them in order.
    const ref order = q_apply_word("iasc", args, 1);
    if (order.failed()) return order.share();
    std::optional<ref> sorted = q_table_at(table, order);
    return sorted ? std::move(*sorted) : q_err(Q_ERR_TYPE);
}

} // namespace

// The steps depend on each other: the column of row numbers is taken out, the rows are ordered by
// it, then types and attributes are restored, and the keys come last. Attributes set before the
// ordering would be judged on rows in the wrong order.
ref qd_with_notes(const ref& table, const qd_notes& notes) {
    if (table.failed() || table->type != TAL_TABLE || notes.empty()) return table.share();
    const std::string index = qd_index_column(notes);
    ref rows = tal_table_new(tal_table_ncols(table)), numbers;
    std::vector<int64_t> keys;
    for (int64_t i = 0; i < tal_table_ncols(table) && !rows.failed(); ++i) {
        const int64_t name = tal_table_col_name(table, i);
        if (!index.empty() && sql_same_name(index, tal_sym_text(name))) {
            // The numbers are held aside and do not appear in the result. Without such a column
            // this stays empty and the ordering is skipped.
            numbers = share(tal_table_get_col_idx(table, i));
            continue;
        }
        rows = tal_table_add_col(std::move(rows), name, tal_table_get_col_idx(table, i));
        const qd_note* note = qd_note_of(notes, tal_sym_text(name));
        if (note && note->is_key) keys.push_back(name);
    }
    if (numbers && !rows.failed()) rows = in_order(std::move(rows), numbers);
    if (rows.failed()) return rows;
    // The function is given a column without its name, so i counts the calls to find it. That
    // relies on the columns being visited from first to last.
    rows = q_table_map_cols(rows, [&, i = int64_t(0)](tal_t* column) mutable {
        const qd_note* note = qd_note_of(notes, tal_sym_text(tal_table_col_name(rows, i++)));
        return note ? restored(share(column), *note) : share(column);
    });
    if (rows.failed() || keys.empty()) return rows;
    if (int64_t(keys.size()) == tal_table_ncols(rows)) return rows; // SQL has dropped the other columns
    // The keys were collected while going through the table, so they have its column order and not
    // that of the notes.
    const ref names = symbol_vector(keys);
    return apply("xkey", names, rows);
}

// ---- binding -----------------------------------------------------------------------------------

static failure read_catalogue(qd_slot& slot, qd_bound* t) {
    qd_answer now, rows;
    // The current schema and database are asked for first, since a name of one or two parts leaves
    // them open.
    if (failure why = now.ask(slot, "SELECT current_database() AS d, current_schema() AS s")) return why;
    const std::vector<std::string>& parts = t->name.parts;
    const size_t n = parts.size();
    const std::string schema = n > 1 ? parts[n - 2] : now.text("s", 0);
    // A table in main is filed under its bare name, others with the schema in front, and both in
    // lower case: "main"."Trades" gives trades.
    t->key = sql_same_name(schema, "main") ? parts.back() : sql_name(schema) + "." + sql_name(parts.back());
    t->key = sql_lower(t->key);
    t->catalogue = qd_catalogue;
    // Another database has a catalogue of its own, so its name goes before that of the table. With
    // the current database named, nothing is added.
    if (n == 3 && !sql_same_name(parts[0], now.text("d", 0))) t->catalogue = sql_name(parts[0]) + "." + t->catalogue;
    // Where there is no catalogue yet, find_table answers with a table without rows, so this
    // succeeds and no notes are found.
    if (failure why = rows.ask(slot, "SELECT * FROM " + t->catalogue + " WHERE tbl = " + sql_literal(t->key)))
        return why;
    // The newest column stands for all of them: where it is present, the catalogue has every
    // column that is written.
    t->has_catalogue = rows.has(qd_newest_catalogue_column);
    for (int64_t i = 0; i < rows.rows(); ++i) {
        qd_note note = {rows.text("col", i), rows.text("logical", i), rows.text("attr", i), rows.text("enumdom", i),
                        rows.number("iskey", i) != 0};
        if (!note.column.empty()) t->notes.push_back(std::move(note));
    }
    return {};
}

// A statement that fails would end the user's transaction.
static failure look_first(qd_slot& slot, const qd_name& name) {
    bool is_absent = false;
    qd_answer nothing;
    // While this is set, find_table answers for every unknown table and notes that it did. It
    // points to a local variable, so it has to be cleared before returning.
    slot.found_absent = &is_absent;
    failure why = nothing.ask(slot, "SELECT 1 AS v FROM " + name.sql + " LIMIT 0");
    slot.found_absent = nullptr;
    if (why || !is_absent) return why;
    // The text must start with "Catalog Error", because bind tells an absent table from other
    // failures by that.
    return q_duckdb_fail("Catalog Error: Table with name " + name.parts.back() + " does not exist!");
}

static failure read_columns(qd_slot& slot, qd_bound* t) {
    qd_answer found;
    if (slot.in_transaction)
        if (failure why = look_first(slot, t->name)) return why;
    // The function takes the name as text, so the quoted SQL name is passed as a literal. Sorting
    // by cid keeps the columns in table order.
    if (failure why =
            found.ask(slot, "SELECT name AS n, type AS t, dflt_value IS NOT NULL AS d FROM pragma_table_info(" +
                                sql_literal(t->name.sql) + ") ORDER BY cid"))
        return why;
    for (int64_t i = 0; i < found.rows(); ++i) {
        qd_bound_column c = {found.text("n", i), found.text("t", i), {}, found.number("d", i) != 0};
        sql_type there;
        if (!sql_type_named(slot.factory, c.type, &there)) c.own = q_duckdb_codec_logical_name(there.map);
        t->columns.push_back(std::move(c));
    }
    // SQL may have put another table in the place of the one that was described: it lacks the numbers of the rows.
    const std::string index = qd_index_column(t->notes);
    const auto is_index = [&](const qd_bound_column& c) { return sql_same_name(c.name, index); };
    if (!index.empty() && std::none_of(t->columns.begin(), t->columns.end(), is_index)) t->notes.clear();
    return {};
}

static failure bind(qd_slot& slot, tal_t* x, qd_table* out, bool may_be_absent) {
    qd_name name;
    if (failure why = qd_read_name(x, &name)) return why;
    const auto kept = slot.bound.find(name.sql);
    // A hit costs no query: the binding is shared with the caller, and the comma ends in an empty
    // failure, which means success.
    if (kept != slot.bound.end()) return ++slot.hits, *out = kept->second, failure();
    const auto fresh = std::make_shared<qd_bound>();
    fresh->name = std::move(name);
    // The notes must be there before read_columns runs, since it checks them against the columns
    // found.
    if (failure why = read_catalogue(slot, fresh.get())) return why;
    failure absent = read_columns(slot, fresh.get());
    *out = fresh;
    // For a table that may be absent this is no failure: out holds the name and the place in the
    // catalogue, with no columns.
    if (absent && may_be_absent && q_err_text(absent.get()).starts_with("Catalog Error")) return {};
    if (absent) return absent;
    fresh->time = q_ipc_now();
    // Only tables that were found are kept. An absent one is asked for again the next time, so it
    // is seen once it has been made.
    slot.bound[fresh->name.sql] = fresh;
    ++slot.binds;
    return {};
}
failure qd_bind(qd_slot& slot, tal_t* name, qd_table* out) { return bind(slot, name, out, false); }
failure qd_bind_or_absent(qd_slot& slot, tal_t* name, qd_table* out) { return bind(slot, name, out, true); }

ref qd_description(const std::vector<qd_bound_column>& columns, const qd_notes& notes) {
    const int64_t n = int64_t(columns.size());
    // These stand in the order of the names given to q_table_of at the end. The names are ones
    // that qd_read_notes looks for, so a description can be read back as notes.
    ref out[] = {tal_vec_new(TAL_SYM, n), tal_list_new(n), tal_vec_new(TAL_SYM, n), tal_vec_new(TAL_B8, n),
                 tal_vec_new(TAL_SYM, n)};
    for (const ref& column : out)
        if (column.failed()) return column.share();
    for (const qd_bound_column& c : columns) {
        const qd_note* note = qd_note_of(notes, c.name);
        // What was noted goes before what DuckDB's type means by itself.
        const std::string& logical = note && !note->logical.empty() ? note->logical : c.own;
        out[0] = tal_vec_push<int64_t>(std::move(out[0]), tal_sym_intern(c.name));
        out[1] = tal_list_push(std::move(out[1]), tal_charv(c.type));
        out[2] = tal_vec_push<int64_t>(std::move(out[2]), tal_sym_intern(logical));
        out[3] = tal_vec_push<uint8_t>(std::move(out[3]), note && note->is_key);
        out[4] = tal_vec_push<int64_t>(std::move(out[4]), tal_sym_intern(note ? note->domain : ""));
    }
    return q_table_of({"col", "dtype", "logical", "iskey", "enumdom"}, out);
}
