// SQL takes the rows out of q's memory (batch_source.h), and one statement casts and stores them. So each column has
// two types: the one it comes in, and the one that the table has or that was declared. Where these differ, a first pass
// over the rows takes the way there and back, and refuses what would not come back as it was. All of it is one
// transaction.
#include "qlang/io/duckdb/store.h"
#include "ops/rows/texts.h"

#include <algorithm>

#include "qlang/io/duckdb/batch_source.h"
#include "qlang/io/duckdb/catalogue.h"
#include "qlang/io/duckdb/sql_cast.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "vec/dict.h"

namespace {

constexpr std::string_view row_index = "i";

struct kept_column {
    std::string name;
    ref values;
    ref companions[qd_companions];
    sql_type from, to; // as it comes, and as the table has it
    qd_staged record;  // of a column that holds some
    qd_staged absent;  // and which of their fields are NULL
    char attribute = 0;
    std::string domain;
    bool is_key = false;
    bool is_theirs = false; // of a table that others made: values go there as INSERT takes them

    bool is_companion() const { return name.find(qd_companion_infix) != name.npos; }
    std::string logical() const { return from.map.leaf ? q_duckdb_codec_logical_name(from.map) : ""; }
    bool is_cast() const { return from.text != to.text || is_rebuilt(); }
    bool has_items() const { // of some type
        return values->type != TAL_LIST ||
               std::any_of(tal_items(values), tal_items(values) + values->len,
                           [](tal_t* x) { return !tal_is_null(x) && (x->type != TAL_LIST || x->len); });
    }
    bool is_rebuilt() const { return companions[QD_RAW] || companions[QD_HI] || companions[QD_TZOFF]; }
};

bool all_booleans(const tal_t* x) {
    if (x->type != TAL_LIST) return x->type == TAL_B8 || x->type == -TAL_B8;
    return std::all_of(tal_items(x), tal_items(x) + x->len, all_booleans);
}

class table_writer {
public:
    table_writer(qd_slot& slot, qd_table there = std::make_shared<qd_bound>(), qd_write how = qd_write::replace)
        : slot(slot), there(std::move(there)), how(how) {}

    failure write(tal_t* x) {
        tal_t* types = nullptr;
        if (x->type == TAL_LIST) {
            if (x->len != 2 || tal_items(x)[1]->type != TAL_TABLE)
                return q_duckdb_fail("envelope: expected (data;schema)");
            types = tal_items(x)[1];
            x = tal_items(x)[0];
        }
        if (failure why = take_table(x, types != nullptr)) return why;
        const qd_log_later until_it_ends;
        const bool is_ours = !slot.in_transaction; // else the user ends it
        failure why;
        if (is_ours) why = qd_run_on_rows(slot, "BEGIN TRANSACTION"); // Ctrl-C may come when it has begun
        if (!why) why = inside(types);
        if (!why && is_ours) why = qd_run_on_rows(slot, "COMMIT");
        if (why) qd_undo(slot, "ROLLBACK");
        if (!time_zone.empty()) qd_undo(slot, "SET TimeZone = " + sql_literal(time_zone));
        return why;
    }

    // The rows as a SELECT within another statement, with the columns of what is there.
    failure pass(tal_t* x, std::string_view before, std::string_view behind, bool to_own_files) {
        if (failure why = take_table(x, false)) return why;
        if (!there->columns.empty())
            if (failure why = agree()) return why;
        if (failure why = settle_types()) return why;
        std::string sql(before);
        for (size_t i = 0; i < columns.size(); ++i)
            sql += (i ? ", " : "SELECT ") + stored_value(i) + " AS " + sql_name(columns[i].name);
        sql.append(" FROM _q_batch()").append(behind);
        qd_source source(slot, batch(), rows);
        return to_own_files ? source.run_to_own_files(sql) : source.run(sql);
    }

    ref kinds(tal_t* x) {
        if (failure why = take_table(x, false)) return why;
        if (failure why = settle_types()) return why;
        std::vector<qd_bound_column> all;
        qd_notes own;
        for (const kept_column& c : columns) {
            all.push_back({c.name, c.to.text, {}});
            own.push_back({c.name, c.logical(), {}, c.domain, c.is_key});
        }
        return qd_description(all, own);
    }

private:
    static ref refuse(const std::string& column, const std::string& why) {
        return q_duckdb_fail("column " + column + ": " + why);
    }
    static ref refuse_keys_alone() { return q_duckdb_fail("keyed: a keyed table needs a value column"); }
    kept_column* find(std::string_view column, bool any_case = false) {
        for (kept_column& c : columns)
            if (c.name == column || (any_case && sql_same_name(c.name, column))) return &c;
        return nullptr;
    }

    // ---- what is given ----

    static failure take_values(kept_column& c, const qd_map* declared) {
        if (failure why = c.record.take(c.values, declared)) return why;
        if (c.absent.map.is_record() && !c.record.mark(c.absent))
            return q_duckdb_fail("its NULL fields have another shape");
        c.from.map = c.record.map;
        return {};
    }

    failure take_table(tal_t* given, bool with_types) {
        const ref x = q_provided_table(given);
        if (x.failed()) return x.share();
        const bool keyed = x->type == TAL_DICT && tal_dict_keys(x)->type == TAL_TABLE;
        if (x->type != TAL_TABLE && !keyed) return q_duckdb_fail("value: not a table");
        const int64_t keys = keyed ? tal_table_ncols(tal_dict_keys(x)) : 0;
        const ref table = q_table_flatten(x);
        if (table.failed()) return table.share();
        if (keyed && tal_table_ncols(table) == keys) return refuse_keys_alone();
        rows = tal_table_nrows(table);
        for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
            kept_column c;
            tal_t* values = tal_table_get_col_idx(table, i);
            c.name = tal_sym_text(tal_table_col_name(table, i));
            c.is_key = i < keys;
            c.attribute = q_attr_letter(values);
            if (q_enum_is(values)) c.domain = tal_sym_text(q_enum_domain(values));
            c.values = q_enum_plain(values);
            if (c.values.failed()) return refuse(c.name, "enum: the domain resolves to no symbol list");
            // A string vector is written as it is. Nobody expects one within other values, or beside a column.
            const bool is_plain = c.values->type == TAL_STR && rows && !c.is_companion();
            if (std::optional<ref> lists = is_plain ? std::nullopt : q_texts_as_lists(c.values))
                c.values = std::move(*lists);
            if (c.values.failed()) return c.values.share();
            if (!c.domain.empty() && c.values->type != TAL_SYM) c.domain.clear(); // it refers to a table's rows
            if (const kept_column* other = find(c.name, true))
                return q_duckdb_fail("columns " + other->name + " and " + c.name + " are one column to DuckDB");
            columns.push_back(std::move(c));
        }
        for (kept_column& c : columns) { // one that has no type may get one by declaration
            if (c.is_companion()) continue;
            if (take_values(c, nullptr)) c.from.map = {};
        }
        return take_companions(with_types);
    }

    failure take_companions(bool with_types) {
        for (kept_column& c : columns) {
            std::string_view parent_name;
            const int kind = qd_companion_of(c.name, &parent_name);
            if (!c.is_companion()) continue;
            if (kind < 0) return refuse(c.name, "_q_ is reserved; a companion rides the pair (data;schema)");
            const auto no = [&](const char* why) { return q_duckdb_fail("companion " + c.name + ": " + why); };
            if ((kind == QD_RAW || kind == QD_HI) && !with_types)
                return no("needs the pair (data;schema) for its dtype");
            kept_column* parent = find(parent_name);
            if (!parent) return no("no parent column");
            if (parent->is_companion()) return no("parent is itself a companion");
            if (!parent->from.map.leaf) return no("parent has no mapping");
            if (parent->companions[kind]) return no("parent already has a companion");
            const qd_map& map = parent->from.map;
            if (kind == QD_ISNULL && map.is_record() && c.values->type != TAL_B8) {
                if (parent->absent.take(c.values) || !parent->record.mark(parent->absent))
                    return no("does not mirror the shape of its parent");
                continue;
            }
            if (kind == QD_ISNULL || kind == QD_NOTNULL) {
                if (!all_booleans(c.values)) return no(qd_companion_refusal(TAL_B8));
            } else {
                const int8_t wanted = qd_companion_type(*map.leaf, kind);
                if (qd_map_write(c.values, 0, &c.from.map) || c.from.map.leaf->q_type != wanted)
                    return no(qd_companion_refusal(wanted));
                if (map.is_record()) return no("a record's fields rebuild through no cast leg yet");
                if (!qd_mirrors(parent->values, c.values, map.depth))
                    return no("does not mirror the shape of its parent");
            }
            parent->companions[kind] = c.values.share();
        }
        std::erase_if(columns, [](const kept_column& c) { return c.is_companion(); });
        return {};
    }

    // ---- types ----

    // What the caller declares: the type in the table, and for a column without items also what it holds.
    failure declare(tal_t* types) {
        static const int64_t ids[] = {tal_sym_intern("col"), tal_sym_intern("dtype"), tal_sym_intern("logical"),
                                      tal_sym_intern("iskey")};
        tal_t *names = tal_table_get_col(types, ids[0]), *dtypes = tal_table_get_col(types, ids[1]),
              *logicals = tal_table_get_col(types, ids[2]), *keys = tal_table_get_col(types, ids[3]);
        const auto no = [](const char* why) { return q_duckdb_fail(std::string("envelope: ") + why); };
        if (!names || !dtypes) return no("schema needs col and dtype columns");
        if (keys && keys->type != TAL_B8) return no("schema iskey is not boolean");
        for (int64_t i = 0; i < names->len; ++i) {
            const ref name_cell = q_item(names, i), type_cell = q_item(dtypes, i);
            const ref logical_cell = logicals ? q_item(logicals, i) : ref();
            std::string_view column, dtype, logical;
            if (!q_text_of(name_cell, &column, true)) return no("schema col is not a column name");
            if (!q_text_of(type_cell, &dtype, true)) return no("schema dtype is not text");
            if (logical_cell && !q_text_of(logical_cell, &logical, true)) return no("schema logical is not text");
            const auto bad = [&](const std::string& why) {
                return q_duckdb_fail("schema row " + std::string(column) + ": " + why);
            };
            std::string_view parent;
            if (qd_companion_of(column, &parent) >= 0) return bad("a companion is not a store column");
            if (logical == "index") continue;
            kept_column* c = find(column);
            if (!c) return bad("the table has no such column");
            if (!c->to.text.empty()) return bad("declared twice");
            if (keys && tal_data<uint8_t>(keys)[i]) c->is_key = true;
            if (dtype.empty()) continue;
            if (sql_type_named(slot.factory, dtype, &c->to)) return no("schema dtype is not a type declaration");

            qd_map kept;
            if (!logical.empty() && !q_duckdb_codec_parse_logical(logical, &kept))
                return no("schema logical is not a logical type");
            qd_map& own = c->from.map;
            if (c->to.map.is_record()) {
                if (failure why = take_values(*c, &c->to.map)) return bad(std::string(q_err_text(why.get())));
            } else if (!own.leaf) {
                own = logical.empty() ? c->to.map : kept;
                if (!own.is_record()) own.leaf = qd_type_holding(own.leaf->q_type);
            } else if (c->to.map.leaf->id == DUCK_BIT) {
                if (own.leaf->q_type != TAL_B8 || own.depth != c->to.map.depth + 1)
                    return bad("a BIT declares a boolean-list column only");
                own = c->to.map;
            } else if (kept.leaf && !kept.is_record() &&
                       (kept.depth != own.depth || kept.leaf->q_type != own.leaf->q_type)) {
                return bad("logical type does not fit the column");
            }
        }
        if (!columns.empty() && std::ranges::all_of(columns, &kept_column::is_key)) return refuse_keys_alone();
        return {};
    }

    failure settle_types() {
        for (kept_column& c : columns) {
            if (!c.from.map.leaf && !rows) c.from.map.leaf = qd_type_holding(TAL_STR); // what such columns mostly hold
            if (!c.from.map.leaf) {
                if (!c.has_items())
                    return refuse(c.name, "a column of empty lists needs a schema row to say what type it is");
                failure why = c.record.take(c.values);
                return refuse(c.name, why ? std::string(q_err_text(why.get())) : "the q column has no SQL meaning");
            }
            duck_type type;
            if (failure why = qd_make_logical(slot.factory, c.from.map, &type)) return why;
            if (failure why = qd_type_text(slot.factory, type, &c.from.text)) return why;
            if (c.to.text.empty()) c.to = c.from;
        }
        return {};
    }

    // DuckDB casts a record's fields, and takes times without a zone for those of the session's.
    failure keep_times() {
        const auto has_zone = [](const kept_column& c) {
            return c.to.map.is_record() &&
                   (c.to.text.find("TIME ZONE") != c.to.text.npos || c.to.text.find("TIMESTAMPTZ") != c.to.text.npos);
        };
        if (std::none_of(columns.begin(), columns.end(), has_zone)) return {};
        qd_answer now;
        if (failure why = now.ask(slot, "SELECT current_setting('TimeZone') AS z")) return why;
        time_zone = now.text("z", 0);
        return qd_run_on_rows(slot, "SET TimeZone = 'UTC'");
    }

    // ---- the stored table ----

    failure inside(tal_t* types) {
        qd_answer taken;
        if (failure why = taken.ask(slot, "FROM _q_batch LIMIT 0")) return why;
        if (!taken.has(qd_absent_column))
            return q_duckdb_fail("table _q_batch: reserved for the bridge's row moves, and a catalog object of that "
                                 "name stands");
        if (types)
            if (failure why = declare(types)) return why;
        if (how != qd_write::replace) {
            if (there->columns.empty()) how = qd_write::replace;
            else if (failure why = agree()) return why;
        }
        if (failure why = settle_types()) return why;
        if (failure why = keep_times()) return why;
        if (how == qd_write::replace) {
            index = row_index;
            if (failure why = keep_free(index)) return why;
            if (failure why = create()) return why;
        }
        return rows ? move_rows() : failure();
    }

    // Rows go into columns of their own name, whatever their order. Where q made the table they must hold the same.
    failure agree() {
        index = qd_index_column(there->notes);
        if (failure why = keep_free(index)) return why;
        std::vector<kept_column> ordered;
        for (const auto& [column, type, own, has_default] : there->columns) {
            if (sql_same_name(column, index)) continue;
            kept_column* c = find(column, true);
            if (!c && has_default) continue;
            if (!c) return refuse(column, "the appended table does not carry it");
            sql_type kind;
            if (failure why = sql_type_named(slot.factory, type, &kind)) return why;
            if (!c->to.text.empty() && c->to.text != kind.text)
                return refuse(column, "declared " + c->to.text + ", the table holds " + kind.text);
            const qd_note* note = qd_note_of(there->notes, column);
            if (note && note->logical.empty()) note = nullptr;
            if (note && note->logical == "utf8" && c->values->type == TAL_CHARV) { // a letter for a text of one
                const ref letters = c->values.share();
                const char* letter = tal_data<char>(letters);
                c->values = make_texts(letters->len, [=](int64_t i) { return std::string_view(letter + i, 1); });
                if (c->values.failed()) return c->values.share();
                if (failure why = take_values(*c, nullptr)) return why;
            }
            c->is_theirs = !note && c->to.text.empty() && !c->is_rebuilt();
            if (kind.map.is_record()) {
                if (failure why = take_values(*c, &kind.map)) return refuse(column, std::string(q_err_text(why.get())));
            } else if (!c->from.map.leaf) {
                qd_map kept;
                const bool known = note && q_duckdb_codec_parse_logical(note->logical, &kept);
                c->from.map = known ? kept : kind.map;
                if (!c->from.map.is_record()) c->from.map.leaf = qd_type_holding(c->from.map.leaf->q_type);
            }
            if (kind.map.leaf->id == DUCK_BIT && c->from.map.leaf->q_type == TAL_B8) c->from.map = kind.map;
            if (note && !kind.map.is_record() && note->logical != c->logical())
                return refuse(column, "the q column is " + c->logical() + ", the table's row says " + note->logical);
            c->to = std::move(kind);
            c->is_key = note && note->is_key;
            c->name = column;
            ordered.push_back(std::move(*c));
            c->name.clear();
        }
        for (const kept_column& c : columns)
            if (!c.name.empty()) return refuse(c.name, "the table has no such column");
        columns = std::move(ordered);
        if (index.empty()) return {};
        qd_answer next;
        if (failure why = next.ask(slot, "SELECT coalesce(max(" + sql_name(index) + ") + 1, 0)::BIGINT AS n FROM " +
                                             there->name.sql))
            return why;
        first_number = next.number("n");
        return {};
    }

    failure keep_free(std::string_view numbers) {
        const kept_column* c = numbers.empty() ? nullptr : find(numbers, true);
        if (c) return refuse(c->name, "reserved for the row index");
        return {};
    }

    failure create() {
        std::string sql = "CREATE OR REPLACE TABLE " + there->name.sql + "(";
        for (const kept_column& c : columns) sql += sql_name(c.name) + " " + c.to.text + ", ";
        if (failure why = qd_run(slot, sql + "i BIGINT)")) return why;
        if (failure why = open_catalogue()) return why;
        const std::string key = sql_literal(there->key);
        if (failure why = qd_run(slot, "DELETE FROM " + there->catalogue + " WHERE tbl = " + key)) return why;
        sql = "INSERT INTO " + there->catalogue +
              "(tbl, col, logical, iskey, valid, v, dtype, attr, enumdom) VALUES (" + key +
              ", '', 'table', FALSE, '', 1, '', '', ''), (" + key + ", 'i', 'index', FALSE, '', 1, 'BIGINT', '', '')";
        for (const kept_column& c : columns)
            sql += ", (" + key + ", " + sql_literal(sql_lower(c.name)) + ", " + sql_literal(c.logical()) +
                   (c.is_key ? ", TRUE" : ", FALSE") + ", '', 1, " + sql_literal(c.to.text) + ", " +
                   sql_literal(c.attribute ? std::string(1, c.attribute) : "") + ", " + sql_literal(c.domain) + ")";
        return qd_run(slot, sql);
    }

    failure open_catalogue() {
        if (there->has_catalogue) return {};
        std::string sql = "CREATE TABLE IF NOT EXISTS " + there->catalogue +
                          "(tbl VARCHAR, col VARCHAR, logical VARCHAR, iskey BOOLEAN, valid VARCHAR, v BIGINT, dtype "
                          "VARCHAR, attr VARCHAR, enumdom VARCHAR)";
        for (const char* later : {"dtype", "attr", qd_newest_catalogue_column}) // one that is older lacks them
            sql += "; ALTER TABLE " + there->catalogue + " ADD COLUMN IF NOT EXISTS " + later + " VARCHAR";
        return qd_run(slot, sql);
    }

    // ---- rows ----

    // The columns and those beside them that a value is rebuilt from.
    std::vector<qd_source_column> batch() const {
        std::vector<qd_source_column> out;
        for (size_t i = 0; i < columns.size(); ++i) {
            const kept_column& c = columns[i];
            const std::string own = "c" + std::to_string(i);
            tal_t* kept = c.companions[QD_HI] ? yes.get() : c.companions[QD_NOTNULL].get();
            out.push_back({own,
                           c.values,
                           c.from.map,
                           {kept, c.companions[QD_ISNULL]},
                           c.from.map.is_record() ? &c.record : nullptr});
            for (const int kind : {QD_RAW, QD_HI, QD_TZOFF}) {
                if (!c.companions[kind]) continue;
                const qd_type* leaf = qd_type_holding(qd_companion_type(*c.from.map.leaf, kind));
                out.push_back({own + std::string(QD_CO_NAMES[kind]),
                               c.companions[kind],
                               {.leaf = leaf, .depth = c.from.map.depth},
                               {}});
            }
        }
        out.push_back({"i", nullptr, {.leaf = qd_type_holding(TAL_I64)}, {}});
        return out;
    }

    std::string stored_value(size_t i) const {
        const kept_column& c = columns[i];
        const std::string own = "c" + std::to_string(i);
        if (c.is_theirs) return sql_inserted(own, c.from, c.to);
        const auto beside = [&](int kind) { return c.companions[kind] ? own + std::string(QD_CO_NAMES[kind]) : ""; };
        return sql_cast(own, c.from, c.to, {beside(QD_HI), beside(QD_RAW), beside(QD_TZOFF)});
    }

    // Rows whose value another type does not hold, told by the way there and back.
    failure check_exact(qd_source& source) {
        std::string sql;
        for (size_t i = 0; i < columns.size(); ++i) {
            const kept_column& c = columns[i];
            const std::string own = "c" + std::to_string(i);
            std::string wrong;
            if (c.is_theirs) continue;
            if (c.companions[QD_TZOFF]) {
                if (c.to.map.leaf->id != DUCK_TIME_TZ && c.to.map.leaf->id != DUCK_TIMESTAMP_TZ)
                    return refuse(c.name, "an offset companion needs a zoned declaration; nothing else stores one");
                if (c.to.map.leaf->id == DUCK_TIMESTAMP_TZ && !c.to.map.depth) wrong = own + "tzoff <> 0";
            } else if (c.is_cast() && !c.is_rebuilt()) {
                wrong = sql_cast("TRY(" + sql_cast(own, c.from, c.to) + ")", c.to, c.from) + " IS DISTINCT FROM " + own;
            }
            if (!wrong.empty())
                sql += (sql.empty() ? "SELECT " : ", ") + ("count(*) FILTER (WHERE " + wrong + ") AS " + own);
        }
        if (sql.empty()) return {};
        qd_answer counts;
        if (failure why = counts.take(source.run(sql + " FROM _q_batch()", q_duckdb_codec_result_to_table))) return why;
        for (size_t i = 0; i < columns.size(); ++i) {
            const int64_t n = counts.number(("c" + std::to_string(i)).c_str());
            if (!n) continue;
            if (columns[i].companions[QD_TZOFF])
                return refuse(columns[i].name, "a zoned timestamp stores a UTC instant, so its offset is 0");
            return refuse(columns[i].name, "declared " + columns[i].to.text + " does not hold the value exactly in " +
                                               std::to_string(n) + " row" + (n == 1 ? "" : "s") + ", never truncated");
        }
        return {};
    }

    failure move_rows() {
        const bool by_key = how == qd_write::upsert &&
                            std::any_of(columns.begin(), columns.end(), [](const kept_column& c) { return c.is_key; });
        qd_source source(slot, batch(), rows, first_number);
        if (failure why = check_exact(source)) return why;
        return insert(source, by_key);
    }

    failure insert(qd_source& source, bool by_key) {
        std::string names, values, set, same;
        const auto add = [](std::string& to, const char* between, const std::string& item) {
            to += (to.empty() ? "" : between) + item;
        };
        for (size_t i = 0; i < columns.size(); ++i) {
            const std::string column = sql_name(columns[i].name);
            add(names, ", ", column);
            add(values, ", ", stored_value(i) + " AS " + column);
            if (columns[i].is_key) add(same, " AND ", "t." + column + " IS NOT DISTINCT FROM b." + column);
            else add(set, ", ", column + " = b." + column);
        }
        const std::string number = index.empty() ? "" : ", " + sql_name(index),
                          into = "INSERT INTO " + there->name.sql + "(" + names + number + ") ",
                          batch_rows = "SELECT " + values + ", i AS _q_number FROM _q_batch()";
        if (!by_key) return source.run(into + "SELECT " + values + (index.empty() ? "" : ", i") + " FROM _q_batch()");
        if (!set.empty())
            if (failure why = source.run("UPDATE " + there->name.sql + " AS t SET " + set + " FROM (" + batch_rows +
                                         ") b WHERE " + same))
                return why;
        return source.run(into + "SELECT " + names + ", " + std::to_string(first_number) +
                          " + row_number() OVER (ORDER BY _q_number) - 1 FROM (" + batch_rows +
                          ") b WHERE NOT EXISTS (SELECT 1 FROM " + there->name.sql + " t WHERE " + same + ")");
    }

    qd_slot& slot;
    const qd_table there; // as the table is now
    qd_write how;
    std::vector<kept_column> columns;
    std::string index; // the column that numbers the table's rows; none where others made it
    int64_t rows = 0, first_number = 0;
    std::string time_zone; // the session's, which is UTC meanwhile
    const ref yes = tal_bool(true);
};

} // namespace

ref q_duckdb_store(qd_slot& slot, tal_t* name, tal_t* table, qd_write how) {
    qd_table there;
    if (failure why = qd_bind_or_absent(slot, name, &there)) return why;
    for (const char* own : {"_q_schema", "_q_stage", "_q_batch"})
        if (sql_same_name(there->name.parts.back(), own))
            return q_duckdb_fail("table name: reserved for the bridge's own tables");
    if (failure why = table_writer(slot, std::move(there), how).write(table)) return why;
    return share(name);
}

ref q_duckdb_pass(qd_slot& slot, tal_t* x, std::string_view before, std::string_view behind, tal_t* types,
                  bool to_own_files) {
    const auto there = std::make_shared<qd_bound>();
    if (types)
        if (failure why = qd_read_notes(types, &there->notes, &there->columns)) return why;
    if (failure why = table_writer(slot, there).pass(x, before, behind, to_own_files)) return why;
    return tal_null();
}
ref q_duckdb_kinds(qd_slot& slot, tal_t* x) { return table_writer(slot).kinds(x); }
