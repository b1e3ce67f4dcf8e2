/*
 * Opens DuckDB's library on demand and fills the global table `duckdb` with the addresses of its
 * functions, through which the other code calls it. Also turns DuckDB's errors into q errors and
 * reads a value's text.
 */
#include "qlang/io/duckdb/api.h"

#include <algorithm>

#include "qlang/values/error_kinds.h"
#include "runtime/library.h"
#include "vec/vec.h"

// Zeroed at start, so until duckdb_load has run its slots are null and must not be called.
duckdb_functions duckdb;

namespace {

bool loaded = false;

// The version of a library that lacks what we need.
std::string version_of(const std::string& path) {
    void* library = tal_library_open(path.c_str(), nullptr);
    void* version = library ? tal_library_find(library, "duckdb_library_version") : nullptr;
    // Empty means that the library could not be opened; duckdb_load then goes on to the next
    // place.
    return version ? reinterpret_cast<const char* (*)()>(version)() : library ? "no DuckDB version" : "";
}

} // namespace

bool duckdb_is_loaded() { return loaded; }

bool duckdb_load(std::string* reason) {
    if (loaded) return true;
    const std::vector<std::string> places = tal_library_places("VORLEN_DUCKDB_LIB", "libduckdb.so");
#if defined(__x86_64__)
    if (places.size() > 1 && !__builtin_cpu_supports("avx2")) {
        *reason = "bridge: libduckdb needs AVX2 (x86-64-v3); this CPU lacks it";
        return false;
    }
#endif
    // Pairs a symbol with the slot for its address: parse_sql gives "duckdb_v2_parse_sql" and
    // &duckdb.parse_sql. The error_info functions stand apart because they take no trailing error
    // argument.
    const tal_import imports[] = {
#define DUCKDB_IMPORT(name, ...) {"duckdb_v2_" #name, reinterpret_cast<void**>(&duckdb.name)},
        DUCKDB_FUNCTIONS(DUCKDB_IMPORT)
#undef DUCKDB_IMPORT
#define DUCKDB_IMPORT(name) {"duckdb_v2_" #name "_destroy", reinterpret_cast<void**>(&duckdb.name##_destroy)},
            DUCKDB_DESTROYERS(DUCKDB_IMPORT)
#undef DUCKDB_IMPORT
                {"duckdb_v2_error_info_get_text", reinterpret_cast<void**>(&duckdb.error_info_get_text)},
        {"duckdb_v2_error_info_set_text", reinterpret_cast<void**>(&duckdb.error_info_set_text)},
        {"duckdb_v2_error_info_set_code", reinterpret_cast<void**>(&duckdb.error_info_set_code)},
    };
    std::string problems;
    loaded = tal_library_load(places, imports, &problems);
    if (loaded) return true;
    // A library that opens but did not load explains more than a list of places, so the first such
    // one is named.
    for (const std::string& place : places) {
        const std::string found = version_of(place);
        if (found.empty()) continue;
        *reason = "bridge: libduckdb 2.0 or later required (found " + found + ")";
        return false;
    }
    std::string wanted;
    for (const std::string& place : places) wanted += (wanted.empty() ? "" : ", ") + place;
    *reason = "bridge: duckdb library not loaded (looked for " + wanted + ")\n" + problems;
    return false;
}

ref duck_failure(duck error) {
    duck_text text{};
    if (error) duckdb.error_info_get_text(error, &text);
    return q_duckdb_fail(text);
}

ref q_duckdb_fail(std::string_view text) {
    const ref payload = tal_charv(text);
    return q_err_signal(Q_ERR_DUCKDB, payload);
}

// A text that is longer than the buffer is an error; not every value then tells its length.
failure duck_value_text(duck value, std::string* text) {
    // The room grows from 256 by fours and reaches exactly this after twelve failures; a failure
    // there is taken as real. When a length is told, the room jumps to it: 5000 gives 5001, and
    // the next round cuts the text to 5000.
    constexpr uint64_t most = uint64_t(1) << 32;
    for (uint64_t room = 256, length = 0;; room = std::max(room * 4, length + 1)) {
        text->resize(room);
        failure why = duck_call(duckdb.value_to_string, value, text->data(), room, &length);
        if (why && room >= most) return why;
        if (why || length >= room) continue;
        text->resize(length);
        return {};
    }
}
