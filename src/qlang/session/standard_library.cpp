// Nothing is loaded at the start. A name that is not found asks here whether its namespace has a library, whose script
// then runs as the process itself, whoever asked; libraries that were looked for in vain are remembered.
#include "qlang/session/standard_library.h"

#include <algorithm>
#include <string>
#include <unordered_set>
#include <vector>

#include "ops/rows/collect.h"
#include "qlang/io/duckdb/databases.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/formats/csv.h"
#include "qlang/io/formats/json.h"
#include "qlang/io/formats/markdown.h"
#include "qlang/io/kafka/natives.h"
#include "qlang/io/native/foreign_functions.h"
#include "qlang/io/net/open_handles.h"
#include "qlang/io/net/providers.h"
#include "qlang/io/web/crypto.h"
#include "qlang/io/web/tls.h"
#include "qlang/ops/hash_natives.h"
#include "qlang/ops/regular_expressions.h"
#include "qlang/ops/templates.h"
#include "qlang/run/comments.h"
#include "qlang/run/run_text.h"
#include "qlang/screen/cell_grid.h"
#include "qlang/session/load.h"
#include "qlang/session/startup.h"
#include "qlang/show/console.h"
#include "qlang/show/value_text.h"
#include "qlang/text/tokens.h"
#include "runtime/file.h"
#include "vec/sym.h"

namespace {

// The core, `vl`, comes before every other library. It is tried once, however that ends.
enum class core_state { absent, loading, tried } core = core_state::absent;
std::vector<int64_t> loaded;         // libraries by name, in the order of their first loading
std::unordered_set<int64_t> missing; // namespaces that were looked for in vain

ref loaded_fn(tal_t**, int64_t) { return symbol_vector(loaded); }

ref script_fn(tal_t* x);

void bind_core() {
    q_console_vl_register();
    q_fmt_vl_register();
    q_ctx_vl_register();
    q_conn_vl_register();
    q_provider_vl_register();
    q_io_vl_register();
    q_tls_vl_register();
    q_env_bind_native(".vl.i.loaded", tal_fn_vary("loaded", 0, loaded_fn), 1);
    q_env_bind_native(".vl.i.script", tal_fn_unary("script", 0, script_fn), 1);
}

void bind_text() {
    q_strfmt_register();
    q_strns_register();
}

// The natives that a library's script asks for before it uses them. Those without a function are yet to come.
constexpr struct {
    std::string_view name;
    void (*bind)();
} native_sets[] = {
    // clang-format off
    {"vl", bind_core},
    {"crypto", q_crypto_register},
    {"csv", q_csv_register},
    {"duckdb", q_duckdb_register},
    {"ffi", q_ffi_register},
    {"fs", q_io_fs_register},
    {"hash", q_hash_register},
    {"j", q_json_register},
    {"kafka", q_kafka_register},
    {"md", q_md_register},
    {"regexp", q_regex_register},
    {"str", bind_text},
    {"termbox", q_termbox_register},
    // clang-format on
};

ref load_natives(tal_t* x) {
    std::string_view name;
    if (!q_text_of(x, &name, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    for (const auto& set : native_sets) {
        if (set.name != name) continue;
        if (!set.bind) return q_err(Q_ERR_NYI);
        set.bind();
        return tal_null();
    }
    return q_err_name(name);
}

// A file on disk could hold anything, so a restricted request only gets what is stored in the program.
bool only_stored = false; // for such a request a library is being loaded
bool may_read_files() { return !only_stored && !tal_eval_get_restricted(); }

// A library's statements mean the same wherever its name was first used, and may do the same.
class library_scope {
public:
    library_scope() { q_env_ctx_set(0); }
    ~library_scope() {
        q_env_ctx_set(before);
        only_stored = only_stored_before;
    }
    library_scope(const library_scope&) = delete;

private:
    int64_t before = q_env_ctx();
    bool only_stored_before = std::exchange(only_stored, !may_read_files());
    q_rights all{false};
};

std::string stored_path(std::string_view name) { return "qlib/" + std::string(name) + ".q"; }
std::string_view stored_text(std::string_view name) { return q_stored_script(stored_path(name)); }

// Runs the file, or without one the stored script.
failure load(std::string_view name, const std::string& file) {
    const library_scope outer;
    const int64_t id = tal_sym_intern(name);
    if (std::find(loaded.begin(), loaded.end(), id) == loaded.end()) loaded.push_back(id);
    const bool is_core = name == "vl" && core == core_state::absent;
    if (is_core) {
        core = core_state::loading;
        q_env_bind_native(".vl.load_natives", tal_fn_unary("load_natives", 0, load_natives), 1);
    }
    failure problem = file.empty() ? q_ctx_run_named_src(stored_path(name), stored_text(name)) : q_ctx_run_file(file);
    if (is_core) core = core_state::tried;
    return problem;
}

std::string file_of(std::string_view name) {
    std::string file;
    return may_read_files() && q_sys_load_find("vl/" + std::string(name) + ".q", &file) ? file : "";
}

// The text of a library's script, as it would be run.
ref script_fn(tal_t* x) {
    std::string_view name;
    if (!q_text_of(x, &name, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    const std::string file = file_of(name);
    std::string text;
    if (!file.empty() && tal_file_read(file.c_str(), text) == TAL_OK) return tal_charv(text);
    const std::string_view stored = stored_text(name);
    return stored.empty() ? q_err_name(name) : tal_charv(stored);
}

failure load_core() {
    if (core != core_state::absent) return {};
    return load("vl", file_of("vl"));
}

// Help beyond what the prompt itself asks. Its scripts have comments that are not for its readers.
bool help_loaded = false;

ref load_help(tal_t**, int64_t) {
    if (std::exchange(help_loaded, true)) return tal_null();
    const library_scope outer;
    q_comment_collect(false);
    failure problem;
    for (const char* script : {"src/qlang/boot/help_read.q", "src/qlang/boot/helpdb.q"})
        if (!problem) problem = q_ctx_run_src(q_stored_script(script));
    q_comment_collect(true);
    help_loaded = !problem;
    if (problem) return problem;
    return tal_null();
}

// For a name that was not found. Nothing when its namespace has no library, or one that is loaded already.
std::optional<ref> load_namespace(int64_t ns) {
    const std::string_view name = tal_sym_text(ns).substr(1);
    if (name == "help" && help_loaded) return std::nullopt;
    if (name == "help") return load_help(nullptr, 0);
    if (name == "vl" ? core != core_state::absent : missing.contains(ns) || name.size() > 64 || !q_env_ident_ok(name))
        return std::nullopt;
    if (std::find(loaded.begin(), loaded.end(), tal_sym_find(name)) != loaded.end()) return std::nullopt;
    const std::string file = file_of(name);
    if (file.empty() && stored_text(name).empty()) {
        if (may_read_files()) missing.insert(ns);
        return std::nullopt;
    }
    failure problem = load_core();
    if (!problem && name != "vl") problem = load(name, file);
    if (problem) return problem;
    return tal_null();
}

} // namespace

void q_vl_help_register() { q_env_bind_native(".help.i.loaddb", tal_fn_vary("loaddb", 0, load_help), 1); }

void q_vl_start() { q_env_on.load_library = load_namespace; }

void q_vl_reset() {
    q_env_on.load_library = nullptr;
    core = core_state::absent;
    help_loaded = false;
    loaded.clear();
    missing.clear();
}

void q_vl_path_changed() { missing.clear(); }

failure q_vl_load_file(const std::string& path, const std::string& file) {
    if (path == "vl") {
        return q_eval_text(".vl.i.run .vl.i.files;");
    }
    std::string_view name = std::string_view(path).substr(3);
    if (name.size() > 2 && name.ends_with(".q")) name.remove_suffix(2);
    if (file.empty() && stored_text(name).empty()) return q_err_name(path);
    return load(name, file);
}
