// A control group below our own, whose processes may take only so much memory together. Where none can be made, as it is
// for most users and in many containers, tests that need one are skipped; the sanitizer takes memory without asking.
#pragma once

#include <fstream>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

#include "mem/value.h"
#include "patience.h"

class memory_group {
public:
    explicit memory_group(int64_t bytes) {
#ifdef TAL_BLOCKS_FROM_MALLOC
        return;
#endif
        std::ifstream groups("/proc/self/cgroup");
        for (std::string line; std::getline(groups, line);) {
            const size_t at = line.find(":memory:");
            if (at != line.npos) folder = "/sys/fs/cgroup/memory" + line.substr(at + 8);
        }
        if (folder.empty()) return;
        folder += "/vorlen_test_" + std::to_string(getpid());
        made = mkdir(folder.c_str(), 0755) == 0 && (std::ofstream(folder + "/memory.limit_in_bytes") << bytes).flush();
    }
    memory_group(const memory_group&) = delete;
    ~memory_group() { // the last process in it may not have left yet
        if (made) becomes([&] { return rmdir(folder.c_str()) == 0; });
    }

    explicit operator bool() const { return made; }
    std::string enter(const char* process = "$$") const { // first in a shell's text
        return "echo " + std::string(process) + " >" + folder + "/cgroup.procs; ";
    }

private:
    std::string folder;
    bool made = false;
};
