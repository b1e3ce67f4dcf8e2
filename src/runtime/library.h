// Shared libraries that are opened while the program runs: those that only some users have, and users' own.
#pragma once

#include <span>
#include <string>
#include <vector>

// One function that is wanted of a library, and where its address goes.
struct tal_import {
    const char* name;
    void** address;
};

// Opens the library at a path, or by the name that the system's loader looks for. Null, with the loader's own
// reason, when that fails. What is open stays so for the life of the process.
void* tal_library_open(const char* path, std::string* reason);
std::string tal_library_file(std::string path);          // with the ending, which may be left out
void* tal_library_find(void* library, const char* name); // the address of an exported name; null for none

// Where a library that the program can do without may be: a path that this variable of the environment names stands
// for all others, which are QHOME, the program's folder and the system's.
std::vector<std::string> tal_library_places(const char* variable, const std::string& file);

// The first of these libraries that has every import; all addresses are set, or none. The reason names what each
// candidate lacked.
void* tal_library_load(const std::vector<std::string>& candidates, std::span<const tal_import> imports,
                       std::string* reason);
