#include "mem/limits.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <sys/resource.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr uint64_t none = UINT64_MAX;

// The numbers behind these names together, in a file of lines "name number"; the first number for an empty name. One with a
// minus before it is taken off.
uint64_t number_in(const std::string& path, std::initializer_list<const char*> names, uint64_t otherwise) {
    FILE* file = fopen(path.c_str(), "re");
    if (!file) return otherwise;
    char line[256];
    uint64_t sum = 0;
    size_t found = 0;
    while (found < names.size() && fgets(line, sizeof line, file)) {
        for (const char* name : names) {
            unsigned long long number;
            const bool less = *name == '-';
            const size_t n = strlen(name += less);
            if (strncmp(line, name, n) != 0 || sscanf(line + n, "%llu", &number) != 1) continue; // "max" is none
            sum += less ? -number : number;
            ++found;
            break;
        }
    }
    fclose(file);
    return found ? sum : otherwise;
}

// The two ways in which the system tells about control groups.
struct group_version {
    const char *root, *limit, *use;
    std::initializer_list<const char*> cached;
};
constexpr group_version first{
    "/sys/fs/cgroup/memory", "/memory.limit_in_bytes", "/memory.usage_in_bytes", {"total_cache ", "-total_shmem "}};
constexpr group_version second{"/sys/fs/cgroup", "/memory.max", "/memory.current", {"file ", "-shmem "}};

struct control_group {
    const group_version& version;
    std::string folder;

    uint64_t limit() const { return number_in(folder + version.limit, {""}, none); }
    uint64_t left() const {
        const uint64_t most = limit();
        if (most >= none / 4) return none; // the first version writes a large number for no limit
        uint64_t used = number_in(folder + version.use, {""}, 0);
        // Pages of files count as used, and go when room is needed. The system's lists of inactive ones are no help: they also
        // have what was offered to it and has been written again since.
        used -= std::min(used, number_in(folder + "/memory.stat", version.cached, 0));
        return most - std::min(most, used);
    }
};

// The group of this process and those above it, each of which limits it. In a container its own folder may be missing:
// what is seen at the top is its group then. A process may be moved to another group while it runs.
std::vector<control_group> control_groups() {
    std::vector<control_group> found;
    FILE* file = fopen("/proc/self/cgroup", "re");
    char text[4096];
    while (file && fgets(text, sizeof text, file)) { // "4:memory:/a/b", or "0::/a/b"
        const std::string_view line(text, strcspn(text, "\n"));
        const size_t names = line.find(':') + 1, path = line.find(':', names) + 1;
        if (!names || !path) continue;
        const std::string_view controllers = line.substr(names, path - 1 - names);
        if (!controllers.empty() && controllers != "memory") continue;
        const group_version& version = controllers.empty() ? second : first;
        for (std::string_view folder = line.substr(path);; folder = folder.substr(0, folder.rfind('/'))) {
            if (folder == "/") folder = {};
            control_group group{version, version.root + std::string(folder)};
            if (access((group.folder + version.limit).c_str(), R_OK) == 0) found.push_back(std::move(group));
            if (folder.empty()) break;
        }
    }
    if (file) fclose(file);
    return found;
}

} // namespace

uint64_t tal_physical_memory() {
    static const uint64_t bytes = [] {
        const long pages = sysconf(_SC_PHYS_PAGES);
        uint64_t least = pages > 0 ? uint64_t(pages) * uint64_t(sysconf(_SC_PAGESIZE)) : uint64_t{4} << 30;
        for (const control_group& group : control_groups()) least = std::min(least, group.limit());
        return least;
    }();
    return bytes;
}

uint64_t tal_address_limit() {
    static const uint64_t bytes = [] {
        rlimit addresses;
        return getrlimit(RLIMIT_AS, &addresses) == 0 && addresses.rlim_cur != RLIM_INFINITY ? addresses.rlim_cur : none;
    }();
    return bytes;
}

uint64_t tal_free_addresses() {
    const uint64_t most = tal_address_limit();
    return most == none ? none : most - std::min(most, number_in("/proc/self/status", {"VmSize:"}, 0) * 1024);
}

uint64_t tal_swap_space() { return number_in("/proc/meminfo", {"SwapTotal:"}, 0) * 1024; }

uint64_t tal_written_memory() { return number_in("/proc/self/status", {"RssAnon:", "VmSwap:"}, 0) * 1024; }

uint64_t tal_available_memory() {
    constexpr auto machine = "/proc/meminfo";
    uint64_t least = number_in(machine, {"MemAvailable:", "SwapFree:"}, none >> 10) * 1024;
    const auto no_files = // though the system takes them for such, as above
        -int64_t(number_in(machine, {"Buffers:", "Cached:", "-Shmem:", "-Active(file):", "-Inactive(file):"}, 0)) *
        1024;
    least -= std::min(least, uint64_t(std::max<int64_t>(0, no_files)));
    for (const control_group& group : control_groups()) least = std::min(least, group.left());
    return least;
}
