/*
 * Turns the text of a load request into one of four actions: loading a provider, running a
 * library, reading a file or mounting a directory. q_sys_load tries them in that order, and
 * q_sys_load_find settles which file a path means, with the folder of the running script ahead of
 * QHOME. A failure comes back inside the optional and an empty optional means success without an
 * answer, which is how q_load_status tells them apart.
 */
#include "qlang/session/load.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "qlang/io/files/mount.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/io/files/text_source.h"
#include "qlang/io/net/providers.h"
#include "qlang/run/debugger.h"
#include "qlang/run/run_text.h"
#include "qlang/session/standard_library.h"
#include "qlang/text/parse.h"

namespace {

// Where the script lies that is being loaded; empty outside of files.
std::string_view folder_of_loader() {
    const std::string_view file = q_parse_origin.file > 0 ? tal_sym_text(q_parse_origin.file) : "";
    // "/a/b.q" gives "/a". The maximum keeps the slash for "/b.q", whose folder would otherwise be
    // empty and count as no place at all.
    return file.starts_with('/') ? file.substr(0, std::max<size_t>(file.rfind('/'), 1)) : "";
}

failure load_file(const std::string& path) {
    const ref head = q_io_read_slice(path, 0, q_text_head); // of what it holds, when it is compressed
    const std::string_view start = head.failed() ? "" : chars_of(head);
    if (failure refused = q_text_refused(path, start)) return refused;
    // A first byte of 0xfd or more means stored data; an empty or unreadable file goes on as a
    // script. The cast is needed where char is signed, as 0xfe would be -2 there.
    return !start.empty() && uint8_t(start[0]) >= 0xfd ? q_mount_object(path) : q_ctx_run_file(path);
}

} // namespace

bool q_sys_load_find(const std::string& path, std::string* found, std::string_view folder) {
    const char* home = getenv("QHOME");
    const auto within = [&](std::string_view place) {
        return path.starts_with('/') || place.empty() ? "" : std::string(place) + "/" + path;
    };
    for (const std::string& base : {path, within(folder), within(home ? home : "")}) {
        if (base.empty()) continue;
        // Each attempt overwrites *found, so it holds a usable path only after true.
        for (const char* ending : {"", ".q"})
            if (q_is_stored(*found = base + ending)) return true;
    }
    return false;
}

std::optional<ref> q_sys_load(std::string_view text) {
    if (text.empty()) return q_err(Q_ERR_NYI);
    if (const std::string_view name = text.substr(text[0] == '`'); q_handles_vl(name).kind) {
        if (failure problem = q_provider_load(name, nullptr)) return problem;
        return std::nullopt;
    }
    if (text[0] == ':') text.remove_prefix(1);
    const std::string path(text);
    std::string file;
    const bool found = q_sys_load_find(path, &file, folder_of_loader());
    failure problem;
    if ((!found && path == "vl") || path.starts_with("vl/")) {
        problem = q_vl_load_file(path, found ? file : "");
    } else if (found) {
        problem = load_file(file);
    } else {
        std::error_code ignored;
        if (std::filesystem::is_directory(path, ignored)) return q_mount_dir(path);
        errno = ENOENT;
        return q_io_error(path);
    }
    if (problem) return problem;
    return std::nullopt;
}

int q_load_status(const std::string& path) {
    const q_dbg_statement in_debugger(path, Q_DBG_OFF);
    const std::optional<ref> answer = q_sys_load(path);
    const bool failed = answer && answer->failed();
    if (failed) q_ctx_show_err(*answer);
    q_collect_when_asked();
    return failed;
}
