// Files as q reads them when it is told to load something.
#pragma once

#include <optional>
#include <string>

#include "mem/ref.h"

// The file that \l would take for a path: the path itself, with ".q" behind it, in this folder, or under QHOME.
bool q_sys_load_find(const std::string& path, std::string* found, std::string_view folder = {});
// Loads a script, a data file or a directory. Answers the name of a table that is a directory.
std::optional<ref> q_sys_load(std::string_view path);
int q_load_status(const std::string& path); // the same for whoever started the process: shows what fails; 0 or 1
