// DuckDB as a peer, by the library that tools/build puts beside the program, a folder above the benchmarks.
#pragma once

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

// Loads DuckDB's C library at run time and holds one in-memory database with one connection. The
// constructor looks up the functions that run needs; connection stays null if the library or the
// session cannot be had, and operator bool and run go by that. SQL goes through run, while
// function and session give callers the C interface itself.
class duckdb {
public:
    duckdb() {
        // Goes by the program's own path, not the current folder: /a/bench/cast looks for
        // /a/libduckdb.so.
        const std::filesystem::path here = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        library = dlopen((here.parent_path() / "libduckdb.so").c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!library) {
            std::printf("no DuckDB beside us: %s\n", dlerror());
            return;
        }
        auto open = reinterpret_cast<int (*)(const char*, void**)>(dlsym(library, "duckdb_open"));
        auto connect = reinterpret_cast<int (*)(void*, void**)>(dlsym(library, "duckdb_connect"));
        query = reinterpret_cast<int (*)(void*, const char*, void*)>(dlsym(library, "duckdb_query"));
        destroy = reinterpret_cast<void (*)(void*)>(dlsym(library, "duckdb_destroy_result"));
        message = reinterpret_cast<const char* (*)(void*)>(dlsym(library, "duckdb_result_error"));
        if (open(nullptr, &database) || connect(database, &connection)) connection = nullptr;
    }
    explicit operator bool() const { return connection != nullptr; }

    void run(const std::string& sql) {
        // Without a session this does nothing, so a caller that needs the peer has to test the
        // object first.
        if (!connection) return;
        // Raw room for the library's result struct, whose type is not declared here; it must never
        // be smaller than that struct.
        alignas(16) char result[256] = {};
        if (query(connection, sql.c_str(), result)) {
            std::printf("DuckDB: %s\n", message(result));
            exit(1);
        }
        destroy(result);
    }

    // A function of its C interface, for what a query cannot do.
    template <class F>
    F* function(const char* name) const {
        // F has to be the exact C signature, since nothing checks the cast. An unknown name gives
        // null.
        return reinterpret_cast<F*>(dlsym(library, name));
    }
    void* session() const { return connection; }

private:
    void* library = nullptr;
    void *database = nullptr, *connection = nullptr;
    int (*query)(void*, const char*, void*) = nullptr;
    void (*destroy)(void*) = nullptr;
    const char* (*message)(void*) = nullptr;
};
