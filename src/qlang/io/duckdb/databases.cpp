// The instance, its connections and the databases attached to it, and what the library script asks for.
#include "qlang/io/duckdb/databases.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <filesystem>

#include "interpreter/function.h"
#include "ops/rows/collect.h"
#include "qlang/io/duckdb/batch_source.h"
#include "qlang/io/duckdb/memory.h"
#include "qlang/io/duckdb/read_columns.h"
#include "qlang/io/duckdb/store.h"
#include "qlang/io/net/providers.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"

namespace {

constexpr int max_catalogs = 32;

struct catalog {
    std::string path, name;
    int users = 0;
};

struct {
    duck_environment environment;
    duck_instance instance;
    std::array<qd_slot, qd_slots> slots;
    std::array<catalog, max_catalogs> catalogs;
    qd_slot* main = nullptr;
    int64_t main_name = 0; // symbol
    std::string error;     // why the last request of all failed
} state;

std::string main_path;
std::string given_main_path() {
    const char* from_environment = getenv("VORLEN_DUCKDB_MAIN");
    return main_path.empty() && from_environment ? from_environment : main_path;
}

// ---- databases ---------------------------------------------------------------------------------

failure create_instance() {
    // However the process ends, databases are closed while the library still works.
    static const int at_exit = std::atexit(q_duckdb_reset);
    (void)at_exit;
    std::vector<duck_text> names, values;
    const auto set = [&](std::string_view name, std::string_view value) {
        names.emplace_back(name);
        values.emplace_back(value);
    };
    std::error_code ignored;
    const std::string extensions =
        (std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path() / "extensions").string();
    if (std::filesystem::is_directory(extensions, ignored)) {
        set("extension_directory", extensions);
        set("autoinstall_known_extensions", "false");
    }
    if (failure why = qd_memory_can_start()) return why;
    if (failure why = duck_call(duckdb.environment_create, state.environment.out())) return why;
    return duck_call(duckdb.instance_create_with_options, state.environment, names.data(), values.data(), names.size(),
                     state.instance.out());
}

// DuckDB asks for tables that it does not know. It gets one without rows in place of what q keeps there and may not be
// there yet, since looking through all tables for it takes long.
void find_table(duck asked, duck, duck*) {
    void* data = nullptr;
    uint64_t parts = 0;
    duck_qname name;
    duck_text text{};
    if (!duck_ask(duckdb.replacement_scan_get_user_data, asked, &data) ||
        !duck_ask(duckdb.replacement_scan_get_name, asked, name.out()) ||
        !duck_ask(duckdb.qname_get_part_count, name, &parts) || !parts ||
        !duck_ask(duckdb.qname_get_part, name, parts - 1, &text))
        return;
    const std::string_view table = text;
    const duck_text absent_column = qd_absent_column;
    const qd_slot& slot = *static_cast<const qd_slot*>(data);
    if (slot.found_absent) *slot.found_absent = true;
    else if (table != "_q_schema" && table != "_q_batch") return;
    duck_ask(duckdb.replacement_scan_set_collection, asked, slot.absent, &absent_column, uint64_t(1));
}

failure answer_for_tables(qd_slot& slot) {
    const duck_user_data data = {&slot, nullptr, nullptr};
    const duck_text text = std::string_view("VARCHAR");
    duck_type type;
    duck_scan scan;
    if (failure why = duck_call(duckdb.factory_create_type_from_text, slot.factory, &text, type.out())) return why;
    const duck types = type;
    if (failure why =
            duck_call(duckdb.column_data_collection_create, slot.factory, &types, uint64_t(1), slot.absent.out()))
        return why;
    if (failure why = duck_call(duckdb.replacement_scan_create, slot.factory, scan.out())) return why;
    if (failure why = duck_call(duckdb.replacement_scan_set_callback, scan, find_table)) return why;
    if (failure why = duck_call(duckdb.replacement_scan_set_user_data, scan, &data)) return why;
    return duck_call(duckdb.connection_register_replacement_scan, slot.connection, scan);
}

void disconnect(qd_slot& slot) {
    slot.in_transaction = false;
    slot.bound.clear();
    slot.binds = slot.hits = slot.rebinds = slot.dropped = 0;
    slot.absent.reset();
    slot.connection.reset();
    slot.factory = nullptr;
}

failure connect(qd_slot& slot) {
    if (failure why = duck_call(duckdb.connection_create, state.instance, slot.connection.out())) return why;
    failure why = duck_call(duckdb.connection_get_factory, slot.connection, &slot.factory);
    qd_memory_work_ahead(slot.connection);
    if (!why) why = answer_for_tables(slot);
    if (why) disconnect(slot);
    return why;
}

qd_slot* free_slot() {
    const auto slot = std::find_if(state.slots.begin(), state.slots.end(), [](const qd_slot& s) { return !s.live(); });
    return slot == state.slots.end() ? nullptr : &*slot;
}

void close(qd_slot& slot) {
    if (!slot.live()) return;
    disconnect(slot);
    ++slot.generation;
    slot.error.clear();
    const int used = std::exchange(slot.catalog, -1);
    if (used < 0 || --state.catalogs[size_t(used)].users) return;
    const failure ignored = qd_run(*state.main, "DETACH " + sql_name(state.catalogs[size_t(used)].name));
    state.catalogs[size_t(used)] = {};
}

void drop_instance() {
    for (qd_slot& slot : state.slots) disconnect(slot);
    state.main = nullptr;
    qd_memory_open(nullptr);
    state.instance.reset();
    state.environment.reset();
}

failure open_main() {
    if (state.main) return {};
    const std::string path = q_duckdb_has_main_path() ? given_main_path() : ":memory:";
    const auto open = [&]() -> failure {
        if (failure why = create_instance()) return why;
        duck settings = nullptr;
        if (failure why = duck_call(duckdb.instance_get_config, state.instance, &settings)) return why;
        qd_memory_open(settings);
        // A writer of files that is stopped waits for threads of its own, which may be waiting for it.
        constexpr int everywhere = 1;
        const duck_text threads = std::string_view("async_threads"), none = std::string_view("0");
        (void)duck_ask(duckdb.config_set_option_text, settings, &threads, &none, everywhere);
        const duck_text at = std::string_view(path);
        if (failure why = duck_call(duckdb.instance_attach, state.instance, nullptr, &at, nullptr, true)) return why;
        qd_slot& slot = state.slots[0];
        if (failure why = connect(slot)) return why;
        if (failure why = qd_source_register(slot)) return why;
        state.main = &slot;
        const ref token = tal_i32(slot.token());
        const ref name = q_provider_register_internal(Q_VL_DUCKDB, "main", token);
        if (name.failed()) return q_duckdb_fail("open: the host could not register the main handle");
        state.main_name = name->i64;
        return {};
    };
    failure why = open();
    if (why) drop_instance();
    return why;
}

// ---- opening -----------------------------------------------------------------------------------

constexpr const char* attach_options[] = {
    "READ_ONLY",      "COMPRESS",        "TYPE",           "DEFAULT_TABLE",     "BLOCK_SIZE",
    "ROW_GROUP_SIZE", "STORAGE_VERSION", "ENCRYPTION_KEY", "ENCRYPTION_CIPHER", "RECOVERY_MODE"};
bool is_attach_option(const std::string& name) {
    return std::any_of(std::begin(attach_options), std::end(attach_options),
                       [&](const char* option) { return sql_same_name(option, name); });
}

// A number or truth value as SQL has it, a text as a literal.
failure option_value(const tal_t* x, const std::string& key, std::string* out) {
    std::string_view text;
    int64_t whole;
    char number[32];
    if (q_text_of(x, &text, true)) return *out = sql_literal(text), failure();
    if (x->type == -TAL_B8) return *out = x->u8 ? "true" : "false", failure();
    if (x->type == -TAL_F64 || x->type == -TAL_F32)
        return out->assign(number, std::to_chars(number, std::end(number), x->f64).ptr), failure();
    if (q_type_is_int_atom(x) && q_type_strict_i64(x, &whole)) return *out = std::to_string(whole), failure();
    return q_duckdb_fail(key + ": a config value must be text, a symbol, a number or a boolean");
}

struct open_spec {
    std::string path, attach; // options of ATTACH, joined
    std::vector<std::string> settings;
};

failure read_spec(tal_t* x, open_spec* out) {
    std::string_view path;
    if (x->type == TAL_DICT) {
        const tal_t* keys = tal_dict_keys(x);
        if (keys->type != TAL_SYM && keys->len) return q_duckdb_fail("open: a config key is not a symbol");
        bool has_path = false;
        for (int64_t i = 0; i < keys->len; ++i) {
            const std::string key(tal_sym_text(tal_sym_at(keys, i)));
            const ref value = q_item(tal_dict_vals(x), i);
            if (key == "timeout" || key == "stdout" || key == "stderr") return q_err(Q_ERR_DOMAIN);
            if (key == "path") {
                has_path = true;
                if (!q_text_of(value, &path)) return q_err(Q_ERR_TYPE);
                out->path = path;
                continue;
            }
            // The name goes into the statement as it is.
            if (key.empty() ||
                !std::all_of(key.begin(), key.end(), [](char c) { return std::isalnum(uint8_t(c)) || c == '_'; }))
                return q_duckdb_fail("open: a config key is not a name: " + key);
            std::string written;
            if (failure why = option_value(value, key, &written)) return why;
            if (is_attach_option(key)) out->attach += (out->attach.empty() ? "" : ", ") + key + " " + written;
            else out->settings.push_back("SET " + sql_name(key) + " = " + written);
        }
        if (!has_path) return q_err(Q_ERR_DOMAIN);
    } else if (tal_is_null(x)) {
        out->path = ":memory:";
    } else {
        if (!q_text_of(x, &path)) return q_err(Q_ERR_TYPE);
        out->path = path;
    }
    return out->path.empty() ? failure(q_err(Q_ERR_DOMAIN)) : failure();
}

// DuckDB's names ignore case, some are its own, and a database keeps its name while another connection uses it.
bool is_attached(const std::string& name) {
    bool found = false;
    const ref ignored = qd_run(
        *state.main, "SELECT 1 FROM duckdb_databases() WHERE lower(database_name) = lower(" + sql_literal(name) + ")",
        nullptr, [&](qd_result& result) -> ref {
            duck_chunk chunk;
            int64_t rows = 0;
            const failure unread = result.next(&chunk, &rows);
            found = rows > 0;
            return tal_null();
        });
    return found;
}

failure use_catalog(qd_slot& slot, std::string_view alias, const open_spec& spec) {
    const bool in_memory = spec.path == ":memory:";
    const auto is_file = [&](const std::string& path) {
        std::error_code ignored;
        return path == spec.path || std::filesystem::equivalent(path, spec.path, ignored);
    };
    if (!in_memory && spec.attach.empty() && q_duckdb_has_main_path() && is_file(given_main_path())) return {};
    const auto is_same = [&](const catalog& c) { return c.users && is_file(c.path); };
    const auto found =
        in_memory ? state.catalogs.end() : std::find_if(state.catalogs.begin(), state.catalogs.end(), is_same);
    if (found != state.catalogs.end()) {
        if (!spec.attach.empty()) return q_duckdb_fail("open: ATTACH options on a catalog that is already attached");
        ++found->users;
        slot.catalog = int(found - state.catalogs.begin());
        return {};
    }
    const auto place =
        std::find_if(state.catalogs.begin(), state.catalogs.end(), [](const catalog& c) { return !c.users; });
    if (place == state.catalogs.end()) return q_duckdb_fail("open: every catalog slot is live");
    const std::string options = spec.attach.empty() ? "" : " (" + spec.attach + ")";
    std::string name(alias);
    const auto attach = [&] {
        return qd_run(*state.main, "ATTACH " + sql_literal(spec.path) + " AS " + sql_name(name) + options);
    };
    failure why = attach();
    for (int i = 2; why && is_attached(name); ++i) {
        name = std::string(alias) + "_" + std::to_string(i);
        why = attach();
    }
    if (why) return why;
    *place = {spec.path, name, 1};
    slot.catalog = int(place - state.catalogs.begin());
    return {};
}

ref open_alias(tal_t* name, tal_t* how) {
    if (name->type != -TAL_SYM) return q_duckdb_fail("open: alias is not a symbol");
    const std::string_view alias = tal_sym_text(name->i64);
    if (alias == "main") return q_err(Q_ERR_DOMAIN);
    open_spec spec;
    if (failure why = read_spec(how, &spec)) return why;
    if (failure why = open_main()) return why;
    qd_slot* slot = free_slot();
    if (!slot) return q_duckdb_fail("open: every connection slot is live");
    const auto open = [&]() -> failure {
        if (failure why = connect(*slot)) return why;
        if (failure why = use_catalog(*slot, alias, spec)) return why;
        if (slot->catalog >= 0) // or it is the main database
            if (failure why = qd_run(*slot, "USE " + sql_name(state.catalogs[size_t(slot->catalog)].name))) return why;
        for (const std::string& setting : spec.settings)
            if (failure why = qd_run(*slot, setting)) return why;
        return {};
    };
    if (failure why = open()) {
        close(*slot);
        return why;
    }
    return tal_i32(slot->token());
}

// ---- what the script calls ---------------------------------------------------------------------

using native_fn = ref (*)(qd_slot* slot, tal_t** args);

ref main_handle(qd_slot*, tal_t**) {
    if (failure why = open_main()) return why;
    return tal_sym(state.main_name);
}
ref open_handle(qd_slot*, tal_t** args) { return open_alias(args[0], args[1]); }
ref close_handle(qd_slot* slot, tal_t**) {
    if (slot == state.main) return q_err(Q_ERR_DOMAIN);
    close(*slot);
    return tal_null();
}

// The text, (text;parameters), or (text;parameters;what its types do not say)
template <bool WithTypes>
ref execute(qd_slot* slot, tal_t** args) {
    std::string_view sql;
    tal_t *x = args[1], *parameters = nullptr, *types = nullptr;
    if (!q_text_of(x, &sql)) {
        if (x->type != TAL_LIST || x->len < 2 || x->len > 3) return q_duckdb_fail("sql: not a string");
        if (!q_text_of(tal_items(x)[0], &sql)) return q_err(Q_ERR_TYPE);
        parameters = tal_items(x)[1];
        if (x->len == 3) types = tal_items(x)[2];
        if (types && types->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
        const bool by_name = parameters->type == TAL_DICT && tal_dict_keys(parameters)->type == TAL_SYM;
        if (!q_count(parameters) || tal_is_null(parameters)) parameters = nullptr;
        else if (!by_name && !is_collection(parameters) && parameters->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
    }
    return q_duckdb_query(*slot, sql, parameters, types, WithTypes);
}

template <qd_write How>
ref store(qd_slot* slot, tal_t** args) {
    return q_duckdb_store(*slot, args[1], args[2], How);
}
ref in_transaction(qd_slot* slot, tal_t**) { return tal_bool(slot->in_transaction); }
template <ref (*Do)(qd_slot&, tal_t*)>
ref with_table(qd_slot* slot, tal_t** args) {
    return Do(*slot, args[1]);
}
// (before;behind;types;own): types or (), and whether the rows go into a file that is removed unless it is whole.
ref pass(qd_slot* slot, tal_t** args) {
    std::string_view before, behind;
    const std::span sql(tal_items(args[2]), size_t(args[2]->type == TAL_LIST ? args[2]->len : 0));
    if (sql.size() != 4 || !q_text_of(sql[0], &before) || !q_text_of(sql[1], &behind) || sql[3]->type != -TAL_B8)
        return q_err(Q_ERR_TYPE);
    return q_duckdb_pass(*slot, args[1], before, behind, q_count(sql[2]) ? sql[2] : nullptr, sql[3]->u8);
}
ref quoted_name(qd_slot*, tal_t** args) { return q_duckdb_quoted_name(args[0]); }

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
    if (failure why = duck_call(duckdb.parse_sql, slot->connection, std::string(text).c_str(), statements.out()))
        return why;
    for (;;) {
        if (failure why = duck_call(duckdb.statement_iterator_next, statements, statement.out())) return why;
        if (!statement) return symbol_vector(names);
        uint64_t n = 0;
        if (failure why = duck_call(duckdb.sql_statement_get_parameter_count, statement, &n)) return why;
        for (uint64_t i = 0; i < n; ++i) {
            duck_text name{};
            if (failure why = duck_call(duckdb.sql_statement_get_parameter_name, statement, i, &name)) return why;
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
        const bool has_vector = type.q_type != TAL_STR && type.q_type != TAL_NULL;
        const qd_map map = {.leaf = &type};
        std::vector<std::string> companions;
        for (const std::string_view kind : q_duckdb_codec_companions_of(map)) companions.emplace_back(kind);
        add(0, tal_sym_intern(type.sql));
        add(1, int16_t(has_vector ? type.q_type : 0));
        add(2, tal_sym_intern(q_duckdb_codec_logical_name(map)));
        add(3, uint8_t(canonical == &type));
        add(4, tal_sym_intern(needs[!type.reads + 2 * (std::string_view(canonical->sql) != type.sql)]));
        columns[5] =
            tal_list_push(std::move(columns[5]),
                          companions.size() == 1 ? tal_sym(tal_sym_intern(companions[0])) : symbol_vector(companions));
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
    for (const qd_result::column& column : result.columns)
        text.append(&column == result.columns.data() ? "" : " | ").append(column.name);
    duck_chunk chunk;
    for (int64_t rows = 0;;) {
        if (failure why = result.next(&chunk, &rows)) return why;
        if (!chunk || result.columns.empty()) return tal_charv(text);
        std::vector<duck> vectors(result.columns.size());
        for (size_t i = 0; i < vectors.size(); ++i)
            if (failure why = duck_call(duckdb.data_chunk_get_vector, chunk, uint64_t(i), &vectors[i])) return why;
        for (int64_t row = 0; row < rows; ++row)
            for (size_t i = 0; i < vectors.size(); ++i) {
                std::string cell;
                int id = 0;
                if (duck_cell_text(vectors[i], row, &cell)) {
                    duck_ask(duckdb.logical_type_get_id, result.columns[i].type, &id);
                    cell = "<" + std::string(q_duckdb_type_name(id)) + " unrenderable>";
                }
                text.append(i ? " | " : "\n").append(cell);
            }
    }
}

// Answers errors as text too, so an answer is no proof of success.
ref execute_text(tal_t** args, int64_t n) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (n != 2) return q_err(Q_ERR_RANK);
    if (!duckdb_is_loaded()) return tal_charv("bridge: duckdb library not loaded");
    qd_slot* slot = qd_resolve(args[0]);
    if (!slot) return tal_charv("bridge: not an open .duckdb connection");
    std::string_view sql;
    if (!q_text_of(args[1], &sql)) return tal_charv("bridge: sql must be a string");
    ref answer = qd_run(*slot, sql, nullptr, rendered);
    return answer.failed() && q_err_is(answer, Q_ERR_DUCKDB) ? tal_charv(q_err_text(answer)) : std::move(answer);
}

// ::, or a handle.
ref last_error(tal_t* handle) {
    if (tal_is_null(handle)) return tal_charv(state.error);
    const qd_slot* slot = qd_resolve(handle);
    return slot ? tal_charv(slot->error) : q_err(Q_ERR_DUCKDB);
}

// ---- the way in --------------------------------------------------------------------------------

// Every request begins without an error text, and leaves one when DuckDB or we refuse it.
ref answer(qd_slot* slot, ref value) {
    if (!q_err_is(value, Q_ERR_DUCKDB)) return value;
    state.error = q_err_text(value);
    if (slot) slot->error = state.error;
    return tal_error("duckdb", "%s", state.error.substr(0, state.error.find('\n')).c_str()); // for the console
}

// What a select that would bring too many rows answers.
ref too_many_rows(qd_slot* slot, tal_t** args) {
    if (args[1]->type != -TAL_SYM || args[2]->type != -TAL_I64) return q_err(Q_ERR_TYPE);
    const ref rows = q_duckdb_rows(*slot, args[1]);
    if (rows.failed()) return rows.share();
    const std::string name(tal_sym_text(args[1]->i64));
    const ref why = answer(slot, q_duckdb_fail(name + ": " + std::to_string(rows->i64) +
                                               " rows exceed .duckdb.maxrows " + std::to_string(args[2]->i64) +
                                               "; a where term the translator can push is required"));
    return q_err(Q_ERR_LIMIT);
}

template <native_fn Run, int Arity, bool TakesHandle>
ref enter(tal_t** args, int64_t n) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    state.error.clear();
    if (n != Arity && !(Arity == 0 && n == 1)) return q_err(Q_ERR_RANK);
    std::string reason;
    if (!duckdb_load(&reason)) return answer(nullptr, q_duckdb_fail(reason));
    qd_slot* slot = TakesHandle ? qd_resolve(args[0]) : nullptr;
    if (TakesHandle && !slot) return answer(nullptr, q_duckdb_fail("handle: not an open .duckdb connection"));
    if (slot) slot->error.clear();
    return answer(slot, Run(slot, args));
}

template <native_fn Run, int Arity, bool TakesHandle = true>
void bind(const char* name, uint8_t flags = 0) {
    const std::string full = std::string(".duckdb.i.") + name;
    q_env_bind_native(full.c_str(), tal_fn_vary(name, flags, enter<Run, Arity, TakesHandle>), Arity);
}

} // namespace

int32_t qd_slot::token() const {
    return int32_t((this - state.slots.data()) | int64_t(generation & 0xffffff) << 6 | 0x40000000);
}

qd_slot* qd_resolve(tal_t* handle) {
    const ref given = q_provider_token(handle, Q_VL_DUCKDB);
    const tal_t* token = given ? given.get() : handle;
    if (token->type != -TAL_I32 && token->type != -TAL_I64) return nullptr;
    qd_slot& slot = state.slots[size_t(token->i64 & (qd_slots - 1))];
    return slot.live() && slot.token() == token->i64 ? &slot : nullptr;
}

void qd_forget_tables() {
    for (qd_slot& slot : state.slots) {
        slot.dropped += int64_t(slot.bound.size());
        slot.bound.clear();
    }
}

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
    q_env_bind_native(".duckdb.i.err", tal_fn_unary("err", 0, last_error), 1);
    q_env_bind_native(".duckdb.i.unsafeExecText", tal_fn_vary("exectext", 0, execute_text), 2);
}

void q_duckdb_reset() {
    q_duckdb_watch_end();
    drop_instance();
    state.catalogs = {};
    state.error.clear();
}

void q_duckdb_main_path_set(std::string_view path) { main_path = path; }
bool q_duckdb_has_main_path() { return !given_main_path().empty(); }
