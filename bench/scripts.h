// The same programs in another language, whose own process runs and measures them.
#pragma once

#include <algorithm>
#include <cstdio>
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
    // Runs a script that prints lines of a program's name, a tab and the seconds that it took.
    void add_from(const std::string& interpreter, const std::string& script) {
        FILE* output = popen((interpreter + " - <<'END OF SCRIPT'\n" + script + "\nEND OF SCRIPT\n").c_str(), "r");
        char program[128];
        double seconds;
        while (output && fscanf(output, "%127[^\t]\t%lf\n", program, &seconds) == 2) add(program, seconds);
        if (output) pclose(output);
    }
    double operator[](const std::string& program) { return times[program]; }

private:
    std::map<std::string, double> times;
};
