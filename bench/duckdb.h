// DuckDB as a peer: its library is opened from the path in DUCKDB_LIB, for example
//   (cd /tmp && npm install @duckdb/node-bindings-linux-x64@2.0.0-r.1)
//   DUCKDB_LIB=/tmp/node_modules/@duckdb/node-bindings-linux-x64/libduckdb.so build/release/bench/order_by
#pragma once

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <string>

class duckdb {
public:
    duckdb() {
        const char* path = getenv("DUCKDB_LIB");
        library = path ? dlopen(path, RTLD_NOW | RTLD_LOCAL) : nullptr;
        if (!library) {
            std::printf("no DuckDB beside us: set DUCKDB_LIB\n");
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
        if (!connection) return;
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
