// What \l does with data: a data file becomes the variable of its name, a directory with a `.d` one table, and any
// other directory a database whose scripts, data files and tables are loaded in the order of their names.
#include <unistd.h>
#include <vector>

#include "qlang/io/files/data_file.h"
#include "qlang/io/files/mount.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/run/run_text.h"
#include "qlang/show/console.h"
#include "qlang/text/tokens.h"
#include "qlang/values/globals.h"
#include "runtime/file.h"

namespace {

failure load_as(const std::string& path, std::string_view name, bool among_others = false) {
    const ref value = q_wirefile_read_column(path);
    if (value.failed()) return value.share();
    bool other;
    if (among_others && q_symbols_stay(tal_sym_intern(name), value, &other)) {
        if (other) q_console_write_err(std::string(name) + " keeps the symbols of the tables that are open", true);
        return {};
    }
    return q_env_set(tal_sym_intern(name), value);
}

bool is_table(const std::string& directory) { return q_is_stored(directory + "/.d"); }

// One entry of a database. What is none of ours is left alone.
failure load_entry(const std::string& path, std::string_view name, bool scripts) {
    if (tal_path_is(path.c_str()) == TAL_PATH_DIR) {
        if (q_env_ident_ok(name) && is_table(path)) return load_as(path + "/", name);
        return {};
    }
    if (name.size() > 2 && name.ends_with(".q")) {
        return scripts ? q_ctx_run_file(path) : failure();
    }
    if (q_env_ident_ok(name)) return load_as(path, name, true);
    return {};
}

} // namespace

failure q_mount_object(const std::string& path) {
    const std::string_view name = q_name_in_folder(path);
    if (!q_env_ident_ok(name)) return q_err_name(path);
    return load_as(path, name);
}

static std::optional<ref> mount(const std::string& given) {
    std::string path = tal_path_absolute(given);
    while (path.size() > 1 && path.ends_with('/')) path.pop_back();
    if (chdir(path.c_str()) != 0) return q_err(Q_ERR_OS);
    if (is_table(path)) {
        const std::string_view name = q_name_in_folder(path);
        if (!q_env_ident_ok(name)) return q_err_name(given);
        if (failure problem = load_as(path + "/", name)) return problem;
        return tal_sym(tal_sym_intern(name));
    }
    std::vector<std::string> names;
    if (tal_dir_list(path.c_str(), names)) return q_err(Q_ERR_OS);
    for (const std::string& name : names) {
        if (name.starts_with('.') || name.ends_with('$')) continue;
        failure problem = load_entry((path == "/" ? path : path + "/") + name, name, given != ".");
        if (!problem) continue;
        if (name.ends_with(".q") || q_err_is(problem.get(), Q_ERR_WSFULL) || q_err_is(problem.get(), Q_ERR_ACCESS))
            return problem;
        // The rest of the database is still of use.
        q_console_write_err(name + " is not loaded: '" + std::string(q_err_text(problem.get())), true);
    }
    return std::nullopt;
}

std::optional<ref> q_mount_dir(const std::string& given) {
    const tal_file before = tal_file_open(".", TAL_FILE_READ);
    std::optional<ref> answer = mount(given);
    if (answer && answer->failed() && before && fchdir(before.get()) != 0) return q_err(Q_ERR_OS);
    return answer;
}
