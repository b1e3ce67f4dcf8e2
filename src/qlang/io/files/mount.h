// What \l does with data files and directories.
#pragma once

#include <optional>
#include <string>

#include "mem/error.h"

failure q_mount_object(const std::string& file);
// Answers the name of the table that the directory is.
std::optional<ref> q_mount_dir(const std::string& path);
