// The program as a server in a process of its own.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

class server {
public:
    // Runs this q first, and listens on a port that is free.
    explicit server(const std::string& q = "") {
        const std::filesystem::path here = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        const std::string program = here.parent_path() / "vorlen";
        output = popen(
            ("timeout 100 " + program + " -q -p 0W -eval '" + q + ";-1 string system\"p\"' </dev/null").c_str(), "r");
        if (!output || fscanf(output, "%d", &port) != 1) exit(1);
    }
    int wait() { return pclose(output); } // for its end
    int port = 0;

private:
    FILE* output;
};
