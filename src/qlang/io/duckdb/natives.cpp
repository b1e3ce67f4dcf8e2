// What the library script `duckdb` asks for.
#include <algorithm>

#include "interpreter/function.h"
#include "ops/rows/collect.h"
#include "qlang/io/duckdb/databases.h"
#include "qlang/io/duckdb/read_columns.h"
#include "qlang/io/duckdb/store.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"

namespace {

using native_fn = ref (*)(qd_slot* slot, tal_t** args);

// Makes the functions under .duckdb.i that the library script calls. Those set up by `bind` go
// through `enter`, which checks the call, loads DuckDB, finds the connection of a handle and runs
// the function; `answer` then keeps the text of a DuckDB failure and makes a short q error of it.
// A function that takes a handle finds it in args[0] and gets an open slot, the others get null
// for the slot. The functions for the last error and for answers as text are bound directly and do
// their own checks.
ref main_handle(qd_slot*, tal_t**) { return qd_open_main(); }
ref open_handle(qd_slot*, tal_t** args) { return qd_open(args[0], args[1]); }
ref close_handle(qd_slot* slot, tal_t**) { return qd_close(*slot); }

// The text, (text;parameters), or (text;parameters;what its types do not say)
template <bool WithTypes>
ref execute(qd_slot* slot, tal_t** args) {
    std::string_view sql;
    tal_t *x = args[1], *parameters = nullptr, *types = nullptr;
    if (!q_text_of(x, &sql)) {
        // A lone value that is neither text nor a list gets a message; a list with a wrong item in
        // it gets a type error.
        if (x->type != TAL_LIST || x->len < 2 || x->len > 3) return q_duckdb_fail("sql: not a string");
        if (!q_text_of(tal_items(x)[0], &sql)) return q_err(Q_ERR_TYPE);
        parameters = tal_items(x)[1];
        if (x->len == 3) types = tal_items(x)[2];
        if (types && types->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
        // Looked at before the next line, which may set `parameters` to null.
        const bool by_name = parameters->type == TAL_DICT && tal_dict_keys(parameters)->type == TAL_SYM;
        // An empty list, an empty dictionary or null means that there are no parameters, so
        // ("select 1";()) runs like the text alone.
        if (!q_count(parameters) || tal_is_null(parameters)) parameters = nullptr;
        else if (!by_name && !is_collection(parameters) && parameters->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
    }
    return q_duckdb_query(*slot, sql, parameters, types, WithTypes);
}

// The way of writing is a template argument because a native has a fixed signature; so one
// function serves set, append and upsert.
template <qd_write How>
ref store(qd_slot* slot, tal_t** args) {
    return q_duckdb_store(*slot, args[1], args[2], How);
}
ref in_transaction(qd_slot* slot, tal_t**) { return tal_bool(slot->in_transaction); }
// Adapts functions that take a connection and one argument to the signature of a native.
template <ref (*Do)(qd_slot&, tal_t*)>
ref with_table(qd_slot* slot, tal_t** args) {
    return Do(*slot, args[1]);
}
// (before;behind;types;own): types or (), and whether the rows go into a file that is removed unless it is whole.
ref pass(qd_slot* slot, tal_t** args) {
    std::string_view before, behind;
    // What is not a list becomes an empty span, so the size test below refuses it before an item
    // is touched.
    const std::span sql(tal_items(args[2]), size_t(args[2]->type == TAL_LIST ? args[2]->len : 0));
    if (sql.size() != 4 || !q_text_of(sql[0], &before) || !q_text_of(sql[1], &behind) || sql[3]->type != -TAL_B8)
        return q_err(Q_ERR_TYPE);
    // An empty item for the types is passed on as null, which stands for none.
    return q_duckdb_pass(*slot, args[1], before, behind, q_count(sql[2]) ? sql[2] : nullptr, sql[3]->u8);
}
ref quoted_name(qd_slot*, tal_t** args) { return q_duckdb_quoted_name(args[0]); }

// Finds the names by our own scan of the text, so no handle is needed. The two natives below
// differ in whether names are lowered or stay as written.
ref parameter_names(tal_t* sql, bool lower_case) {
    std::string_view text;
    if (!q_text_of(sql, &text)) return q_err(Q_ERR_TYPE);
    return symbol_vector(sql_parameters(text, lower_case));
}
ref parameters_of(qd_slot*, tal_t** args) { return parameter_names(args[0], true); }
ref parameters_as_spelled(qd_slot*, tal_t** args) { return parameter_names(args[0], false); }

// As DuckDB finds them.
ref prepared_names(qd_slot* slot, tal_t** args) {
    std::string_view text;
    if (!q_text_of(args[1], &text)) return q_err(Q_ERR_TYPE);
    std::vector<std::string> names;
    duck_statements statements;
    duck_statement statement;
    // DuckDB wants a text that ends in a zero byte, which a string_view does not promise; the copy
    // lives until the call is over. The statements are parsed here but not run.
    if (failure why = duck_call(duckdb.parse_sql, slot->connection, std::string(text).c_str(), statements.out()))
        return why;
    for (;;) {
        if (failure why = duck_call(duckdb.statement_iterator_next, statements, statement.out())) return why;
        // A null statement marks the end of the text, and this is the way out of the loop when
        // nothing fails.
        if (!statement) return symbol_vector(names);
        uint64_t n = 0;
        if (failure why = duck_call(duckdb.sql_statement_get_parameter_count, statement, &n)) return why;
        for (uint64_t i = 0; i < n; ++i) {
            duck_text name{};
            if (failure why = duck_call(duckdb.sql_statement_get_parameter_name, statement, i, &name)) return why;
            // A name is kept once, where it is first met, across all statements: $a, $b and again
            // $a give a and b.
            if (std::find(names.begin(), names.end(), std::string_view(name)) == names.end())
                names.emplace_back(std::string_view(name));
        }
    }
}

// Which DuckDB type holds which q type. `needs`: what has to be declared for a column to come back as it was.
ref type_table(qd_slot*, tal_t**) {
    constexpr const char* names[] = {"dtype", "ktype", "logical", "canon", "needs", "companion"};
    constexpr const char* needs[] = {"none", "logical", "dtype", "both"};
    ref columns[] = {tal_vec_new(TAL_SYM, qd_types), tal_vec_new(TAL_I16, qd_types), tal_vec_new(TAL_SYM, qd_types),
                     tal_vec_new(TAL_B8, qd_types),  tal_vec_new(TAL_SYM, qd_types), tal_list_new(qd_types)};
    const auto add = [&]<class Item>(int i, Item x) { columns[i] = tal_vec_push<Item>(std::move(columns[i]), x); };
    for (const ref& column : columns)
        if (column.failed()) return column.share();
    for (const qd_type& type : QD_TYPES) {
        const qd_type* canonical = qd_type_holding(type.q_type);
        // Strings and nulls have no vector type in q, so their ktype is 0.
        const bool has_vector = type.q_type != TAL_STR && type.q_type != TAL_NULL;
        const qd_map map = {.leaf = &type};
        std::vector<std::string> companions;
        for (const std::string_view kind : q_duckdb_codec_companions_of(map)) companions.emplace_back(kind);
        add(0, tal_sym_intern(type.sql));
        add(1, int16_t(has_vector ? type.q_type : 0));
        add(2, tal_sym_intern(q_duckdb_codec_logical_name(map)));
        add(3, uint8_t(canonical == &type));
        // Two yes-or-no answers make the index: 1 if the type does not read back by itself, 2 if
        // another DuckDB type is the usual one for this q type. A type that reads back but is not
        // the usual one gives 0 + 2, "dtype"; where both hold it is 3, "both". Texts are compared
        // here, whereas canon above compares entries.
        add(4, tal_sym_intern(needs[!type.reads + 2 * (std::string_view(canonical->sql) != type.sql)]));
        // A single companion goes in as a symbol; none or several go in as a symbol vector.
        columns[5] =
            tal_list_push(std::move(columns[5]),
                          companions.size() == 1 ? tal_sym(tal_sym_intern(companions[0])) : symbol_vector(companions));
        // Stops at once, so that the next round does not push onto a failed list.
        if (columns[5].failed()) return std::move(columns[5]);
    }
    ref table = tal_table_new(int64_t(std::size(names)));
    for (size_t i = 0; i < std::size(names) && !table.failed(); ++i)
        table = tal_table_add_col(std::move(table), tal_sym_intern(names[i]), columns[i]);
    return table;
}

// ---- the answer as text ------------------------------------------------------------------------

ref rendered(qd_result& result) {
    std::string text;
    // The header comes first, with the separator before all names but the first.
    for (const qd_result::column& column : result.columns)
        text.append(&column == result.columns.data() ? "" : " | ").append(column.name);
    duck_chunk chunk;
    for (int64_t rows = 0;;) {
        if (failure why = result.next(&chunk, &rows)) return why;
        // Asked after next(), so that a statement without columns still reports a failure of
        // reading. If it succeeds, its text is empty.
        if (!chunk || result.columns.empty()) return tal_charv(text);
        // The vectors belong to the current chunk, so they are fetched again for the next one.
        std::vector<duck> vectors(result.columns.size());
        for (size_t i = 0; i < vectors.size(); ++i)
            if (failure why = duck_call(duckdb.data_chunk_get_vector, chunk, uint64_t(i), &vectors[i])) return why;
        for (int64_t row = 0; row < rows; ++row)
            for (size_t i = 0; i < vectors.size(); ++i) {
                std::string cell;
                int id = 0;
                // A cell that cannot be shown does not end the answer: its place is taken by the
                // name of its type.
                if (duck_cell_text(vectors[i], row, &cell)) {
                    duck_ask(duckdb.logical_type_get_id, result.columns[i].type, &id);
                    cell = "<" + std::string(q_duckdb_type_name(id)) + " unrenderable>";
                }
                // The line break goes before a row, not behind it, so the text has none at its
                // end: columns a and b with one row give "a | b", a break, then "1 | 2".
                text.append(i ? " | " : "\n").append(cell);
            }
    }
}

// Answers errors as text too, so an answer is no proof of success.
ref execute_text(tal_t** args, int64_t n) {
    // This function does not pass through `enter`, so access, number of arguments and handle are
    // checked here. The library is not loaded by it either, only asked for.
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (n != 2) return q_err(Q_ERR_RANK);
    if (!duckdb_is_loaded()) return tal_charv("bridge: duckdb library not loaded");
    qd_slot* slot = qd_resolve(args[0]);
    if (!slot) return tal_charv("bridge: not an open .duckdb connection");
    std::string_view sql;
    if (!q_text_of(args[1], &sql)) return tal_charv("bridge: sql must be a string");
    ref answer = qd_run(*slot, sql, nullptr, rendered);
    // DuckDB's failures turn into text. Others, such as a wrong type, stay q errors.
    return answer.failed() && q_err_is(answer, Q_ERR_DUCKDB) ? tal_charv(q_err_text(answer)) : std::move(answer);
}

// ::, or a handle.
ref last_error(tal_t* handle) {
    if (tal_is_null(handle)) return tal_charv(qd_last_error);
    const qd_slot* slot = qd_resolve(handle);
    return slot ? tal_charv(slot->error) : q_err(Q_ERR_DUCKDB);
}

// ---- the way in --------------------------------------------------------------------------------

// Every request begins without an error text, and leaves one when DuckDB or we refuse it.
ref answer(qd_slot* slot, ref value) {
    // Other errors and proper values pass through unchanged and leave no text.
    if (!q_err_is(value, Q_ERR_DUCKDB)) return value;
    qd_last_error = q_err_text(value);
    if (slot) slot->error = qd_last_error;
    // The q error carries the first line alone, while the full text stays for .duckdb.i.err. The
    // text goes in through "%s" because it may hold percent signs itself.
    return tal_error("duckdb", "%s", qd_last_error.substr(0, qd_last_error.find('\n')).c_str()); // for the console
}

// What a select that would bring too many rows answers.
ref too_many_rows(qd_slot* slot, tal_t** args) {
    if (args[1]->type != -TAL_SYM || args[2]->type != -TAL_I64) return q_err(Q_ERR_TYPE);
    const ref rows = q_duckdb_rows(*slot, args[1]);
    if (rows.failed()) return rows.share();
    const std::string name(tal_sym_text(args[1]->i64));
    // Called for its effect: it stores the text in the slot and as the last error. The error that
    // it gives is dropped, and the caller gets a limit error instead, which `enter` passes on
    // without touching that text.
    const ref why = answer(slot, q_duckdb_fail(name + ": " + std::to_string(rows->i64) +
                                               " rows exceed .duckdb.maxrows " + std::to_string(args[2]->i64) +
                                               "; a where term the translator can push is required"));
    return q_err(Q_ERR_LIMIT);
}

// The way into a native. The order counts: a restricted caller is refused before anything changes,
// the old error text goes before the new request can leave one, and DuckDB is loaded before a
// handle is looked up.
template <native_fn Run, int Arity, bool TakesHandle>
ref enter(tal_t** args, int64_t n) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    qd_last_error.clear();
    // A call with empty brackets may still bring one argument, so a function of arity 0 accepts
    // one and does not look at it.
    if (n != Arity && !(Arity == 0 && n == 1)) return q_err(Q_ERR_RANK);
    std::string reason;
    if (!duckdb_load(&reason)) return answer(nullptr, q_duckdb_fail(reason));
    qd_slot* slot = TakesHandle ? qd_resolve(args[0]) : nullptr;
    if (TakesHandle && !slot) return answer(nullptr, q_duckdb_fail("handle: not an open .duckdb connection"));
    // Possible only now that the slot is known; a bad handle leaves its text in qd_last_error
    // alone.
    if (slot) slot->error.clear();
    return answer(slot, Run(slot, args));
}

// Since Run is a template argument, each native gets an `enter` of its own, a plain function that
// needs no state.
template <native_fn Run, int Arity, bool TakesHandle = true>
void bind(const char* name, uint8_t flags = 0) {
    const std::string full = std::string(".duckdb.i.") + name;
    q_env_bind_native(full.c_str(), tal_fn_vary(name, flags, enter<Run, Arity, TakesHandle>), Arity);
}

} // namespace

// The numbers are the arguments with the handle among them, so "exec" has 2: handle and SQL.
// `false` marks the functions that take no handle, whose args[0] is an ordinary argument.
void q_duckdb_register() {
    bind<main_handle, 0, false>("main");
    bind<open_handle, 2, false>("open");
    bind<close_handle, 1>("close");
    bind<execute<false>, 2>("exec");
    bind<execute<true>, 2>("execx");
    bind<store<qd_write::replace>, 3>("set", TAL_FN_TEXTS);
    bind<store<qd_write::append>, 3>("append", TAL_FN_TEXTS);
    bind<store<qd_write::upsert>, 3>("upsert", TAL_FN_TEXTS);
    bind<with_table<q_duckdb_fetch>, 2>("get");
    bind<with_table<q_duckdb_describe>, 2>("schema");
    bind<with_table<q_duckdb_meta>, 2>("meta");
    bind<with_table<q_duckdb_rows>, 2>("rows");
    bind<with_table<q_duckdb_unbind>, 2>("unbind");
    bind<with_table<q_duckdb_info>, 2>("info");
    bind<too_many_rows, 3>("maxrows");
    bind<in_transaction, 1>("in_transaction");
    bind<with_table<q_duckdb_remove>, 2>("hdel");
    bind<with_table<q_duckdb_kinds>, 2>("kinds");
    bind<pass, 3>("pass");
    bind<quoted_name, 1, false>("qname");
    bind<prepared_names, 2>("prepnames");
    bind<parameters_of, 1, false>("params");
    bind<type_table, 0, false>("types");
    bind<parameters_as_spelled, 1, false>("spelled");
    // Bound without `enter`, which would clear the very text that is asked for.
    q_env_bind_native(".duckdb.i.err", tal_fn_unary("err", 0, last_error), 1);
    q_env_bind_native(".duckdb.i.unsafeExecText", tal_fn_vary("exectext", 0, execute_text), 2);
}
