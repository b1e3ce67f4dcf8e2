#include "runtime/library.h"

#include <dlfcn.h>

namespace {

void add_line(std::string* text, const std::string& line) {
    if (!text) return;
    if (!text->empty()) *text += '\n';
    *text += line;
}

} // namespace

void* tal_library_open(const char* path, std::string* reason) {
    void* library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
    if (!library) add_line(reason, dlerror());
    return library;
}

void* tal_library_find(void* library, const char* name) { return dlsym(library, name); }

void* tal_library_load(std::initializer_list<const char*> candidates, std::span<const tal_import> imports,
                       std::string* reason) {
    for (const char* candidate : candidates) {
        if (!candidate) continue;
        void* library = tal_library_open(candidate, reason);
        if (!library) continue;
        const tal_import* missing = nullptr;
        for (const tal_import& import : imports) {
            *import.address = tal_library_find(library, import.name);
            if (!*import.address && !missing) missing = &import;
        }
        if (!missing) return library;
        add_line(reason, std::string(candidate) + ": has no " + missing->name);
        for (const tal_import& import : imports) *import.address = nullptr;
        dlclose(library);
    }
    return nullptr;
}
