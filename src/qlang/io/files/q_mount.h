// What \l does with data files and directories.
#pragma once

#include <string>

#include "mem/ref.h"

ref q_mount_object(const std::string& file);
ref q_mount_dir(const std::string& path);
