// The same programs in another language, whose own process runs and measures them.
#pragma once

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>

// In Python: run(what, function) prints such a line.
inline const std::string python_run = R"(
import time,functools
def run(what,g):
 t=time.perf_counter();g();print(what+'\t'+str(time.perf_counter()-t))
)";

// The quickest run of each program, in seconds, by its name.
class quickest {
public:
    void add(const std::string& program, double seconds) {
        double& best = times.emplace(program, seconds).first->second;
        best = std::min(best, seconds);
    }
    // Runs a script that prints lines of a program's name, a tab and the seconds that it took. A file has it, since it may be
    // longer than what a command line takes.
    void add_from(const std::string& interpreter, const std::string& script) {
        char path[] = "/tmp/vorlen-bench-XXXXXX";
        const int file = mkstemp(path);
        const bool written = file >= 0 && write(file, script.data(), script.size()) == ssize_t(script.size());
        FILE* output = written ? popen((interpreter + " " + path).c_str(), "r") : nullptr;
        char program[128];
        double seconds;
        while (output && fscanf(output, "%127[^\t]\t%lf\n", program, &seconds) == 2) add(program, seconds);
        if (output) pclose(output);
        if (file >= 0) close(file), unlink(path);
    }
    double operator[](const std::string& program) { return times[program]; }

private:
    std::map<std::string, double> times;
};
