// The instance, its connections and the databases attached to it.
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

// At most this many databases can be attached beside the main one; each in-memory database takes a
// place of its own.
constexpr int max_catalogs = 32;

// A database that connections share, found again by its path. An entry with no users is free.
struct catalog {
    std::string path, name;
    int users = 0;
};

// Everything that lives as long as the instance. Here main points into slots and is empty until
// open_main gets through, which is how the rest knows whether an instance is open.
struct {
    duck_environment environment;
    duck_instance instance;
    std::array<qd_slot, qd_slots> slots;
    std::array<catalog, max_catalogs> catalogs;
    qd_slot* main = nullptr;
    int64_t main_name = 0; // symbol
} state;

std::string main_path;
std::string given_main_path() {
    const char* from_environment = getenv("VORLEN_DUCKDB_MAIN");
    // A path that was set goes before the environment, which is looked at anew on each call.
    return main_path.empty() && from_environment ? from_environment : main_path;
}

// ---- databases ---------------------------------------------------------------------------------

failure create_instance() {
    // However the process ends, databases are closed while the library still works.
    static const int at_exit = std::atexit(q_duckdb_reset);
    (void)at_exit;
    // The two lists run side by side: the value at a position belongs to the name at the same
    // position.
    std::vector<duck_text> names, values;
    const auto set = [&](std::string_view name, std::string_view value) {
        names.emplace_back(name);
        values.emplace_back(value);
    };
    std::error_code ignored;
    const std::string extensions =
        (std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path() / "extensions").string();
    // With extensions lying beside the program, DuckDB looks for them there and does not install
    // known ones by itself. Without that directory its own settings hold.
    if (std::filesystem::is_directory(extensions, ignored)) {
        set("extension_directory", extensions);
        set("autoinstall_known_extensions", "false");
    }
    // This is asked before anything is made. Failures further down leave the environment to
    // drop_instance, which open_main calls.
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
    // If the name cannot be read, no table is offered and DuckDB goes on as if nobody had
    // answered. Only the last part counts, so the catalogue of any schema or database is
    // recognised.
    if (!duck_ask(duckdb.replacement_scan_get_user_data, asked, &data) ||
        !duck_ask(duckdb.replacement_scan_get_name, asked, name.out()) ||
        !duck_ask(duckdb.qname_get_part_count, name, &parts) || !parts ||
        !duck_ask(duckdb.qname_get_part, name, parts - 1, &text))
        return;
    const std::string_view table = text;
    const duck_text absent_column = qd_absent_column;
    const qd_slot& slot = *static_cast<const qd_slot*>(data);
    // With found_absent set, look_first wants to hear of every unknown table, so each one is
    // flagged and answered. Otherwise only the two tables named here are answered, and other
    // unknown names fail as usual.
    if (slot.found_absent) *slot.found_absent = true;
    else if (table != "_q_schema" && table != "_q_batch") return;
    duck_ask(duckdb.replacement_scan_set_collection, asked, slot.absent, &absent_column, uint64_t(1));
}

failure answer_for_tables(qd_slot& slot) {
    // DuckDB keeps the address of the slot for as long as the scan is registered. That works
    // because slots stand in a fixed array and never move.
    const duck_user_data data = {&slot, nullptr, nullptr};
    const duck_text text = std::string_view("VARCHAR");
    duck_type type;
    duck_scan scan;
    if (failure why = duck_call(duckdb.factory_create_type_from_text, slot.factory, &text, type.out())) return why;
    const duck types = type;
    // This is the table without rows that find_table hands out: one text column, which is given
    // its name only there.
    if (failure why =
            duck_call(duckdb.column_data_collection_create, slot.factory, &types, uint64_t(1), slot.absent.out()))
        return why;
    if (failure why = duck_call(duckdb.replacement_scan_create, slot.factory, scan.out())) return why;
    if (failure why = duck_call(duckdb.replacement_scan_set_callback, scan, find_table)) return why;
    if (failure why = duck_call(duckdb.replacement_scan_set_user_data, scan, &data)) return why;
    // Registration comes last, when callback and data are in place, since any later query on the
    // connection may call it.
    return duck_call(duckdb.connection_register_replacement_scan, slot.connection, scan);
}

// What was made through the connection goes before the connection itself. The factory is only
// borrowed from it, so it is forgotten and not released. The slot's catalog and generation are
// left to close.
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
    // A connection made halfway is taken down again, so that the slot can be used by the next
    // opening.
    if (why) disconnect(slot);
    return why;
}

// The slot is not reserved by this; it counts as taken once connect has succeeded. The main
// connection must be open before, so that slot 0 is already in use.
qd_slot* free_slot() {
    const auto slot = std::find_if(state.slots.begin(), state.slots.end(), [](const qd_slot& s) { return !s.live(); });
    return slot == state.slots.end() ? nullptr : &*slot;
}

void close(qd_slot& slot) {
    if (!slot.live()) return;
    // The connection goes first, because it may still be using the database that is detached
    // below.
    disconnect(slot);
    // Tokens contain the generation, so those given out for the closed connection no longer
    // resolve, even when the slot is used again.
    ++slot.generation;
    slot.error.clear();
    const int used = std::exchange(slot.catalog, -1);
    // Below zero means the connection was on the main database and has nothing to detach.
    // Otherwise the last user detaches: with two users the first close leaves 1 and returns, the
    // second leaves 0 and goes on.
    if (used < 0 || --state.catalogs[size_t(used)].users) return;
    // This runs on the main connection, the slot's own being gone. If it fails, the entry is freed
    // all the same.
    const failure ignored = qd_run(*state.main, "DETACH " + sql_name(state.catalogs[size_t(used)].name));
    state.catalogs[size_t(used)] = {};
}

// The order runs from the inside out: connections, then the settings held for memory, which belong
// to the instance, then the instance and its environment.
void drop_instance() {
    for (qd_slot& slot : state.slots) disconnect(slot);
    state.main = nullptr;
    qd_memory_open(nullptr);
    state.instance.reset();
    state.environment.reset();
}

failure open_main() {
    // Callers may call this each time they need the instance; once main is set it does nothing.
    if (state.main) return {};
    const std::string path = q_duckdb_has_main_path() ? given_main_path() : ":memory:";
    // The steps are in a function of their own so that each early return meets the same clean-up
    // below it.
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
        // The main database is attached before the first connection is made.
        if (failure why = duck_call(duckdb.instance_attach, state.instance, nullptr, &at, nullptr, true)) return why;
        qd_slot& slot = state.slots[0];
        if (failure why = connect(slot)) return why;
        if (failure why = qd_source_register(slot)) return why;
        // This is set before the name is registered. If registering fails, drop_instance empties
        // it again and the next call starts afresh.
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
// A key in this list goes into the ATTACH statement; read_spec makes a SET statement of every
// other one.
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
    // Without a format to_chars writes the shortest text that reads back as the same number, at
    // most 24 characters for a double, so the buffer is large enough.
    if (x->type == -TAL_F64 || x->type == -TAL_F32)
        return out->assign(number, std::to_chars(number, std::end(number), x->f64).ptr), failure();
    if (q_type_is_int_atom(x) && q_type_strict_i64(x, &whole)) return *out = std::to_string(whole), failure();
    return q_duckdb_fail(key + ": a config value must be text, a symbol, a number or a boolean");
}

struct open_spec {
    std::string path, attach; // options of ATTACH, joined
    std::vector<std::string> settings;
};

// Takes a path as text, a null for a database in memory, or a dictionary with a path and options.
// An empty path is a domain error whichever way it was given.
failure read_spec(tal_t* x, open_spec* out) {
    std::string_view path;
    if (x->type == TAL_DICT) {
        const tal_t* keys = tal_dict_keys(x);
        // An empty dictionary may have keys of any type. It gets past this test and fails below
        // for want of a path.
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
            // For example READ_ONLY as 1b and BLOCK_SIZE as 16384 give "READ_ONLY true, BLOCK_SIZE
            // 16384", while threads as 4 becomes a SET statement of its own.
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
            // If the rows cannot be read the count stays 0 and the name passes for free. The loop
            // in use_catalog then ends with the error of the ATTACH itself.
            found = rows > 0;
            return tal_null();
        });
    return found;
}

failure use_catalog(qd_slot& slot, std::string_view alias, const open_spec& spec) {
    const bool in_memory = spec.path == ":memory:";
    // Two spellings of a path can lead to the same file, such as through a link. A file that does
    // not exist yet is only matched by its text.
    const auto is_file = [&](const std::string& path) {
        std::error_code ignored;
        return path == spec.path || std::filesystem::equivalent(path, spec.path, ignored);
    };
    // The file of the main database is not attached twice: the connection stays on main, and
    // slot.catalog keeps its -1.
    if (!in_memory && spec.attach.empty() && q_duckdb_has_main_path() && is_file(given_main_path())) return {};
    const auto is_same = [&](const catalog& c) { return c.users && is_file(c.path); };
    // Databases in memory share a path but not their contents, so each opening makes a new one.
    const auto found =
        in_memory ? state.catalogs.end() : std::find_if(state.catalogs.begin(), state.catalogs.end(), is_same);
    if (found != state.catalogs.end()) {
        // Options take effect when a database is attached, so they cannot be given for one that
        // already is.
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
    // Another name is tried only when the name is what stood in the way: trades, then trades_2,
    // trades_3 and so on. Any other failure ends the loop at once.
    for (int i = 2; why && is_attached(name); ++i) {
        name = std::string(alias) + "_" + std::to_string(i);
        why = attach();
    }
    if (why) return why;
    *place = {spec.path, name, 1};
    // The slot is tied to the entry only after the ATTACH has succeeded, so that close never
    // detaches what was not attached.
    slot.catalog = int(place - state.catalogs.begin());
    return {};
}

} // namespace

std::string qd_last_error;

ref qd_open(tal_t* name, tal_t* how) {
    if (name->type != -TAL_SYM) return q_duckdb_fail("open: alias is not a symbol");
    const std::string_view alias = tal_sym_text(name->i64);
    if (alias == "main") return q_err(Q_ERR_DOMAIN);
    open_spec spec;
    // The arguments are read in full before anything is opened, so a mistake in them does not
    // start an instance.
    if (failure why = read_spec(how, &spec)) return why;
    if (failure why = open_main()) return why;
    qd_slot* slot = free_slot();
    if (!slot) return q_duckdb_fail("open: every connection slot is live");
    const auto open = [&]() -> failure {
        if (failure why = connect(*slot)) return why;
        if (failure why = use_catalog(*slot, alias, spec)) return why;
        // With USE, table names without a database lead to the attached one and not to main.
        if (slot->catalog >= 0) // or it is the main database
            if (failure why = qd_run(*slot, "USE " + sql_name(state.catalogs[size_t(slot->catalog)].name))) return why;
        // The settings run on the new connection, in the order of the dictionary, and the first
        // that fails undoes the whole opening.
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

ref qd_open_main() {
    if (failure why = open_main()) return why;
    return tal_sym(state.main_name);
}

ref qd_close(qd_slot& slot) {
    // The main connection carries out every ATTACH and DETACH for the others, so it cannot be
    // closed by itself.
    if (&slot == state.main) return q_err(Q_ERR_DOMAIN);
    close(slot);
    return tal_null();
}

int32_t qd_slot::token() const {
    // The low 6 bits hold the slot, the next 24 the generation, and bit 30 is set, so a token is
    // positive and never zero. Slot 3 in generation 2 gives 3 + 128 + 0x40000000, which is
    // 0x40000083.
    return int32_t((this - state.slots.data()) | int64_t(generation & 0xffffff) << 6 | 0x40000000);
}

qd_slot* qd_resolve(tal_t* handle) {
    const ref given = q_provider_token(handle, Q_VL_DUCKDB);
    const tal_t* token = given ? given.get() : handle;
    if (token->type != -TAL_I32 && token->type != -TAL_I64) return nullptr;
    // The mask brings any number into the range of the slots, provided qd_slots is a power of two.
    // Comparing the full token afterwards turns down foreign numbers and those of closed
    // connections.
    qd_slot& slot = state.slots[size_t(token->i64 & (qd_slots - 1))];
    return slot.live() && slot.token() == token->i64 ? &slot : nullptr;
}

// This goes over all connections, since a statement on one can change tables that another has
// bound. Bindings a caller still holds stay alive through their shared pointers.
void qd_forget_tables() {
    for (qd_slot& slot : state.slots) {
        slot.dropped += int64_t(slot.bound.size());
        slot.bound.clear();
    }
}

void q_duckdb_reset() {
    q_duckdb_watch_end();
    drop_instance();
    // The attached databases went with the instance, so the entries are emptied without a DETACH.
    state.catalogs = {};
    qd_last_error.clear();
}

// An open main database is not moved by this; the path is used when open_main next starts an
// instance.
void q_duckdb_main_path_set(std::string_view path) { main_path = path; }
bool q_duckdb_has_main_path() { return !given_main_path().empty(); }
