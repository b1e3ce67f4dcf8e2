// Tables and answers as q values, and what the script asks of tables.
#include <cctype>

#include "ops/rows/collect.h"
#include "qlang/io/duckdb/catalogue.h"
#include "qlang/io/duckdb/store.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

namespace {

// Brings tables and answers of queries into q, and answers what the script asks of a table.
// Functions that need the table itself get its columns and notes from qd_bind, then run SQL on its
// quoted name where that is not enough. The notes say what DuckDB's types do not: they refine how
// columns are read and go back onto the result. What is known of tables is kept in slot.bound,
// from which a failed fetch and q_duckdb_unbind take an entry away.
ref count_rows(qd_slot& slot, const qd_bound& t) {
    qd_answer n;
    if (failure why = n.ask(slot, "SELECT count(*) AS n FROM " + t.name.sql)) return why;
    return tal_i64(n.number("n"));
}

// Of a column whose q type has such a letter.
char meta_letter(const std::string& logical) {
    qd_map map;
    // A type that cannot be parsed, or a list of lists, has no letter and shows as a blank.
    if (!q_duckdb_codec_parse_logical(logical, &map) || map.depth > 1) return ' ';
    const int8_t type = map.leaf->q_type;
    const bool has_lists = type != TAL_LIST && type != TAL_STR && type != TAL_NULL;
    // A leaf with the letter j gives j for a plain column and J for a column of lists. Lists of
    // strings, of general lists or of nulls have no capital and give a blank.
    return !map.depth ? map.leaf->meta : has_lists ? char(std::toupper(map.leaf->meta)) : ' ';
}

ref every_table(qd_slot& slot) {
    ref columns[] = {tal_vec_new(TAL_SYM, 0), tal_vec_new(TAL_SYM, 0), tal_vec_new(TAL_TIMESTAMP, 0),
                     tal_vec_new(TAL_I64, 0)};
    const auto add = [&]<class Item>(int i, Item x) { columns[i] = tal_vec_push<Item>(std::move(columns[i]), x); };
    // The loop walks a copy, as the queries inside it may change slot.bound. The shared pointers
    // in the copy keep what they point to alive meanwhile.
    const auto bound = slot.bound; // counting is SQL too
    for (const auto& [name, t] : bound) {
        const ref rows = count_rows(slot, *t);
        if (rows.failed()) continue; // it is gone
        add(0, tal_sym_intern(t->name.parts.back()));
        add(1, tal_sym_intern(t->notes.empty() ? "duckdb" : "q"));
        add(2, t->time);
        add(3, rows->i64);
    }
    ref counts[] = {tal_i64(slot.binds), tal_i64(slot.hits), tal_i64(slot.rebinds), tal_i64(slot.dropped)};
    for (ref& n : counts) {
        // The atom is still held by n while q_collect makes a vector of one item from it; the
        // assignment lets go of it afterwards.
        tal_t* const item = n;
        n = q_collect(&item, 1);
    }
    return tal_dict_new(symbol_vector({"tables", "stats"}),
                        tal_list_of(q_table_of({"table", "origin", "bound", "rows"}, columns),
                                    q_table_of({"binds", "hits", "rebinds", "dropped"}, counts)));
}

} // namespace

ref q_duckdb_fetch(qd_slot& slot, tal_t* name) {
    qd_table t;
    if (failure why = qd_bind(slot, name, &t)) return why;
    const ref table = qd_run_on_rows(slot, "SELECT * FROM " + t->name.sql,
                                     [&](qd_result& result) { return qd_read_table(result, qd_refine_by(t->notes)); });
    // Left in place, the old entry could be used again by the next request, with columns that no
    // longer fit.
    if (table.failed()) slot.bound.erase(t->name.sql); // it may be another one by now
    return qd_with_notes(table, t->notes);
}

// Answers from what binding knows; no rows are read here.
ref q_duckdb_describe(qd_slot& slot, tal_t* name) {
    qd_table t;
    if (failure why = qd_bind(slot, name, &t)) return why;
    return qd_description(t->columns, t->notes);
}

// Gives a keyed table: the column names as key c, and as values the type letter t, the domain f
// and the attribute a. Each column adds one item to all four, or none, so that they stay equally
// long.
ref q_duckdb_meta(qd_slot& slot, tal_t* name) {
    qd_table t;
    if (failure why = qd_bind(slot, name, &t)) return why;
    const std::string index = qd_index_column(t->notes);
    std::string letters;
    ref names = tal_vec_new(TAL_SYM, 0), domains = tal_vec_new(TAL_SYM, 0), attributes = tal_vec_new(TAL_SYM, 0);
    for (const qd_bound_column& c : t->columns) {
        // The index column that the notes name is left out; with no such name nothing is skipped.
        if (!index.empty() && sql_same_name(c.name, index)) continue;
        const qd_note* note = qd_note_of(t->notes, c.name);
        const auto add = [](ref& to, std::string_view text) {
            to = tal_vec_push<int64_t>(std::move(to), tal_sym_intern(text));
        };
        // A logical type in the notes goes before the one that follows from the column itself.
        letters += meta_letter(note && !note->logical.empty() ? note->logical : c.own);
        add(names, c.name);
        add(domains, note ? note->domain : "");
        add(attributes, note ? note->attribute : "");
    }
    ref key[] = {std::move(names)}, value[] = {tal_charv(letters), std::move(domains), std::move(attributes)};
    return tal_dict_new(q_table_of({"c"}, key), q_table_of({"t", "f", "a"}, value));
}

// Counts anew each time; the number is not kept with the binding.
ref q_duckdb_rows(qd_slot& slot, tal_t* name) {
    qd_table t;
    if (failure why = qd_bind(slot, name, &t)) return why;
    return count_rows(slot, *t);
}

ref q_duckdb_unbind(qd_slot& slot, tal_t* x) {
    qd_name name;
    if (failure why = qd_read_name(x, &name)) return why;
    // erase gives 1 or 0, so the counter grows only if something was known of the table. An
    // unknown name is no error, as nothing is bound here.
    slot.rebinds += int64_t(slot.bound.erase(name.sql));
    return tal_null();
}

ref q_duckdb_info(qd_slot& slot, tal_t* name) {
    if (tal_is_null(name)) return every_table(slot);
    ref schema = q_duckdb_describe(slot, name);
    if (schema.failed()) return schema;
    const int64_t key = tal_sym_intern("schema");
    return tal_dict_new(tal_vec_from_raw(TAL_SYM, &key, 1), tal_list_of(std::move(schema)));
}

// With types the answer is a pair, the table and a description of its columns; without, the table
// alone. `types` may be null, and the notes are empty then.
ref q_duckdb_query(qd_slot& slot, std::string_view sql, tal_t* parameters, tal_t* types, bool with_types) {
    qd_notes notes;
    if (types)
        if (failure why = qd_read_notes(types, &notes)) return why;
    std::vector<qd_bound_column> columns;
    const qd_refine known = qd_refine_by(notes);
    const auto refine = [&](const std::string& name, qd_map* map) {
        known(name, map);
        if (with_types) qd_keep_digits(map); // their types tell where the point is
    };
    // Runs while the result is open, since its column types are needed for the description. The
    // rows are read last.
    const auto read = [&](qd_result& result) -> ref {
        for (const qd_result::column& c : result.columns) {
            qd_bound_column about = {c.name, {}, {}};
            qd_map map;
            if (!with_types) break;
            if (failure why = qd_type_text(slot.factory, c.type, &about.type)) return why;
            // For a type without a map the name stays empty and no error is raised here:
            // qd_read_table meets the same type next and fails with the column's name.
            if (!qd_map_read_logical(c.type, &map)) {
                qd_keep_digits(&map);
                about.own = q_duckdb_codec_logical_name(map);
            }
            columns.push_back(std::move(about));
        }
        return qd_read_table(result, refine);
    };
    ref table = qd_with_notes(qd_run(slot, sql, parameters, read), notes);
    if (table.failed() || !with_types) return table;
    return tal_list_of(std::move(table), qd_description(columns, notes));
}

ref q_duckdb_remove(qd_slot& slot, tal_t* x) {
    qd_table t;
    qd_answer views;
    if (failure why = qd_bind(slot, x, &t)) return why;
    // Counts the parts of a name from its end and takes the current one where a part is not given.
    // For s.t the view is 't' and the schema 's', while the database, two from the end, becomes
    // current_database(). Both sides are lowered because DuckDB ignores case in names.
    const auto is_part = [&](const char* column, size_t from_end, const char* otherwise) {
        const std::vector<std::string>& parts = t->name.parts;
        const std::string part = parts.size() > from_end ? sql_literal(parts[parts.size() - 1 - from_end]) : otherwise;
        return std::string(" AND lower(") + column + ") = lower(" + part + ")";
    };
    if (failure why = views.ask(slot, "SELECT 1 AS v FROM duckdb_views() WHERE NOT internal" +
                                          is_part("database_name", 2, "current_database()") +
                                          is_part("schema_name", 1, "current_schema()") + is_part("view_name", 0, "")))
        return why;
    // DuckDB wants the right word for what it drops, hence the question about views before.
    if (failure why = qd_run(slot, (views.rows() ? "DROP VIEW " : "DROP TABLE ") + t->name.sql)) return why;
    // Comes after the drop, so that a refused drop leaves the notes as they were. Without it they
    // would go on describing a table that is gone.
    if (t->has_catalogue)
        if (failure why = qd_run(slot, "DELETE FROM " + t->catalogue + " WHERE tbl = " + sql_literal(t->key)))
            return why;
    return share(x);
}

// Needs neither a connection nor an existing table; it fails only if the name cannot be read.
ref q_duckdb_quoted_name(tal_t* x) {
    qd_name name;
    if (failure why = qd_read_name(x, &name)) return why;
    return tal_charv(name.sql);
}
