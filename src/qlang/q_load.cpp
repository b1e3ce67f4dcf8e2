/*
 * Finds what a load names and hands it to whoever can take it, and turns script files into texts
 * and lines. `q_sys_load` drops a leading colon, tries the path as given and then under QHOME, and
 * tells data from script by the first byte. Scripts go to the context runner; data files and
 * directories go to mount hooks, and answer 'nyi while the hook is null.
 */
#include "qlang/q_load.h"

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/ops/verbs.h"
#include "qlang/q_ctx.h"

namespace {

// Script texts are small; data files are read by the code that knows their format.
struct open_file {
    int descriptor;
    explicit open_file(const std::string& path) : descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
    ~open_file() {
        if (descriptor >= 0) close(descriptor);
    }
};

// Bytes from 0xfd up cannot begin ASCII or UTF-8 text, so one byte decides. An empty or unreadable
// file counts as no data.
bool is_data(const std::string& path) {
    const open_file file(path);
    uint8_t first = 0;
    return file.descriptor >= 0 && read(file.descriptor, &first, 1) == 1 && first >= 0xfd;
}

bool is_readable_file(const std::string& path) {
    std::error_code ignored;
    return std::filesystem::is_regular_file(path, ignored) && access(path.c_str(), R_OK) == 0;
}

} // namespace

bool q_load_text(const std::string& path, std::string* text) {
    const open_file file(path);
    struct stat facts;
    if (file.descriptor < 0 || fstat(file.descriptor, &facts) != 0 || S_ISDIR(facts.st_mode)) return false;
    text->resize(size_t(facts.st_size));
    size_t filled = 0;
    for (;;) { // a pipe or a growing file has more than its size said
        // A read into no room answers 0 and would pass for the end, so a full buffer grows first:
        // 100 bytes fill it, it grows to 4196, and the next read finds the real end.
        if (filled == text->size()) text->resize(filled + 4096);
        const ssize_t n = read(file.descriptor, text->data() + filled, text->size() - filled);
        if (n < 0 && errno == EINTR) continue;
        if (n < 0) return false;
        if (n == 0) break;
        filled += size_t(n);
    }
    text->resize(filled);
    return true;
}

std::string q_load_absolute(const std::string& path) {
    std::error_code error;
    const std::string absolute = std::filesystem::absolute(path, error).lexically_normal();
    return error ? path : absolute;
}

// "a\r\nb\n" gives "a" and "b": the last newline starts no empty line, while blank lines in
// between are kept.
ref q_load_lines(std::string_view text) {
    ref lines = tal_list_new(0);
    while (!text.empty() && !lines.failed()) {
        const size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        if (line.ends_with('\r')) line.remove_suffix(1);
        lines = tal_list_push(std::move(lines), tal_charv(line));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// The order is path, path.q, then both under QHOME unless the path starts with a slash. Each try
// overwrites `found`, so it counts only after true.
bool q_sys_load_find(const std::string& path, std::string* found) {
    const char* home = getenv("QHOME");
    const bool search_home = !path.starts_with('/') && home && *home;
    for (const std::string& base : {path, search_home ? std::string(home) + "/" + path : ""}) {
        if (base.empty()) continue;
        for (const char* ending : {"", ".q"})
            if (is_readable_file(*found = base + ending)) return true;
    }
    return false;
}

ref q_sys_load(std::string_view text) {
    if (text.empty()) return q_err(Q_ERR_NYI);
    if (text[0] == ':') text.remove_prefix(1);
    const std::string path(text);
    std::string file;
    const bool found = q_sys_load_find(path, &file);
    if ((!found && path == "vl") || path.starts_with("vl/"))
        return q_vl_load_file(path, found ? file : "");
    if (found && is_data(file)) return q_mount_object ? q_mount_object(file) : q_err(Q_ERR_NYI);
    if (found) {
        ref error;
        const int status = q_ctx_run_file(file, &error);
        return q_ctx_run_abort(status, std::move(error));
    }
    std::error_code ignored;
    if (std::filesystem::is_directory(path, ignored)) return q_mount_dir ? q_mount_dir(path) : q_err(Q_ERR_NYI);
    return q_err_name(path);
}
