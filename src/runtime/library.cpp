/*
 * Tries candidate paths in order, opens each, resolves its imports and closes it again if one is
 * missing; every failure adds a line to the caller's reason, which stays even when a later
 * candidate succeeds.
 */
#include "runtime/library.h"

#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>

namespace {

void add_line(std::string* text, const std::string& line) {
    if (!text) return;
    if (!text->empty()) *text += '\n';
    *text += line;
}

} // namespace

void* tal_library_open(const char* path, std::string* reason) {
    // RTLD_NOW makes unresolved functions fail here, not at their first call; RTLD_LOCAL keeps its
    // names from libraries opened later.
    void* library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!library) add_line(reason, dlerror());
    return library;
}

std::string tal_library_file(std::string path) {
    // Only the last component counts: `a.b/c` becomes `a.b/c.so`, `c.so.1` stays. Without a slash,
    // npos + 1 wraps to 0.
    if (path.find('.', path.rfind('/') + 1) == path.npos) path += ".so";
    return path;
}

void* tal_library_find(void* library, const char* name) { return dlsym(library, name); }

std::vector<std::string> tal_library_places(const char* variable, const std::string& file) {
    if (const char* named = getenv(variable); named && *named) return {named};
    std::vector<std::string> places;
    if (const char* home = getenv("QHOME"); home && *home) places.push_back(std::string(home) + "/" + file);
    std::error_code problem;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", problem);
    if (!problem) places.push_back((program.parent_path() / file).string());
    // Without a slash in it, dlopen searches the system's paths.
    places.push_back(file);
    return places;
}

void* tal_library_load(const std::vector<std::string>& candidates, std::span<const tal_import> imports,
                       std::string* reason) {
    for (const std::string& candidate : candidates) {
        void* library = tal_library_open(candidate.c_str(), reason);
        if (!library) continue;
        const tal_import* missing = nullptr;
        for (const tal_import& import : imports) {
            *import.address = tal_library_find(library, import.name);
            if (!*import.address && !missing) missing = &import;
        }
        if (!missing) return library;
        add_line(reason, candidate + ": has no " + missing->name);
        // Cleared before closing, so that no import points into an unmapped library.
        for (const tal_import& import : imports) *import.address = nullptr;
        dlclose(library);
    }
    return nullptr;
}
