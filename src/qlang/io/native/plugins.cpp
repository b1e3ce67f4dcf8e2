#include "qlang/io/native/plugins.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <unistd.h>
#include <vector>

#include "qlang/io/files/named_files.h"
#include "qlang/io/native/foreign_functions.h"
#include "qlang/io/native/k_call.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "runtime/file.h"
#include "runtime/library.h"

namespace {

constexpr int max_rank = 8;

// What was bound once, for functions that come back in a message. Where a name was found in two places, it is null.
struct binding {
    int64_t library, name;
    void* address;
};
std::vector<binding> bindings;

binding* find_binding(int64_t library, int64_t name) {
    const auto found = std::find_if(bindings.begin(), bindings.end(),
                                    [&](const binding& b) { return b.library == library && b.name == name; });
    return found == bindings.end() ? nullptr : &*found;
}

ref call_loaded(tal_t* f, tal_t** args, int64_t n) {
    const q_call_level level; // C may call q, and q this function again
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    if (n != q_slot(f, 1)->i64) return q_err(Q_ERR_RANK);
    return k_call::run(reinterpret_cast<void*>(q_slot(f, 0)->i64), args, n);
}

ref find_loaded(std::string_view library, std::string_view name, int rank) {
    const binding* known = find_binding(tal_sym_find(library), tal_sym_find(name));
    if (!known || !known->address || rank < 1 || rank > max_rank) return ref();
    return q_native_new(known->address, rank, known->library, known->name);
}

// Where a library may lie: as it is named, in the system's folder of libraries, and beside the script that runs.
std::vector<std::string> places(const std::string& name) {
    std::vector<std::string> paths;
    const auto add = [&](std::string path) {
        path = tal_library_file(tal_path_absolute(path));
        if (std::find(paths.begin(), paths.end(), path) == paths.end()) paths.push_back(std::move(path));
    };
    add(name);
    if (name.starts_with('/')) return paths;
    if (const char* home = getenv("QHOME"); home && *home) add(std::string(home) + "/l64/" + name);
    int64_t line;
    const int64_t script = q_dbg_statement_origin(&line);
    const std::string_view origin = script < 0 ? std::string_view() : tal_sym_text(script);
    if (const size_t folder = origin.rfind('/'); folder != origin.npos)
        add(std::string(origin.substr(0, folder + 1)) + name);
    return paths;
}

// The places that were tried, and what the loader said of the first that is there, else of the last.
ref not_loaded(const std::vector<std::string>& paths, const std::vector<std::string>& reasons) {
    const std::string here = tal_path_absolute("."); // ends in a slash
    std::string text;
    size_t told = paths.size() - 1;
    for (size_t i = paths.size(); i-- > 0;)
        if (access(paths[i].c_str(), F_OK) == 0) told = i;
    for (const std::string& path : paths)
        text +=
            (text.empty() ? "" : " ") + (here.size() > 1 && path.starts_with(here) ? path.substr(here.size()) : path);
    std::string_view reason = reasons[told];
    if (reason.starts_with(paths[told] + ": ")) reason.remove_prefix(paths[told].size() + 2);
    return q_err_name(text.append(": ").append(reason));
}

} // namespace

ref q_dl(tal_t* library, tal_t* function) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string_view file, name;
    int64_t rank;
    if (!q_text_of(library, &file, Q_TEXT_SYMBOLS) || function->type != TAL_LIST || function->len != 2 ||
        !q_text_of(tal_items(function)[0], &name, Q_TEXT_SYMBOLS) || !q_type_is_int_atom(tal_items(function)[1]) ||
        !q_type_strict_i64(tal_items(function)[1], &rank))
        return q_err(Q_ERR_TYPE);
    if (rank < 1 || rank > max_rank) return q_err(Q_ERR_RANK);
    if (file.starts_with(':')) file.remove_prefix(1);

    const std::vector<std::string> paths = places(std::string(file));
    std::vector<std::string> reasons(paths.size());
    void* opened = nullptr;
    for (size_t i = 0; i < paths.size() && !opened; ++i) opened = tal_library_open(paths[i].c_str(), &reasons[i]);
    if (!opened) return not_loaded(paths, reasons);
    void* address = tal_library_find(opened, std::string(name).c_str());
    if (!address) return q_err_name(name);

    const int64_t library_id = tal_sym_intern(file), name_id = tal_sym_intern(name);
    if (binding* known = find_binding(library_id, name_id)) {
        if (known->address != address) known->address = nullptr;
    } else {
        bindings.push_back({library_id, name_id, address});
    }
    return q_native_new(address, int(rank), library_id, name_id);
}

void q_dl_start() {
    q_call_loaded = call_loaded;
    q_wire_find_loaded = find_loaded;
    k_object_init();
}

void q_dl_reset() {
    bindings.clear();
    q_ffi_reset();
    k_sockets_reset();
    k_object_reset();
}
