// lua [WORD]: the loops of loops.txt (or those whose name has the word) beside the same programs in Lua 5.4 (Debian
// package lua5.4), whose own process measures them in the same run; and verbs whose time has to grow with the number
// of columns or levels.
#include <algorithm>
#include <ctime>
#include <fstream>
#include <string>
#include <vector>

#include "measure.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "scripts.h"

namespace {

// A program is run again and again for so many seconds at a time: what Lua's collector costs then falls into each.
constexpr double round_seconds = .005;
constexpr int rounds = 8;

// What a program does, the program in q and in Lua.
struct program {
    std::string what, q, lua;
};

std::vector<program> programs_of(const char* path, const std::string& word) {
    std::vector<program> programs;
    std::ifstream file(path);
    for (std::string what, q, lua; std::getline(file, what);) {
        if (what.empty() || what[0] == '#' || !std::getline(file, q) || !std::getline(file, lua)) continue;
        if (programs.empty() || what.find(word) != what.npos) programs.push_back({what, q, lua});
    }
    return programs;
}

// What one run takes. Both sides measure the processor's time: others may be at work.
double seconds_of(const std::string& text) {
    const std::clock_t start = std::clock();
    double taken = 0;
    int runs = 0;
    for (; taken < round_seconds; ++runs) {
        keep(q_eval_text(text));
        taken = double(std::clock() - start) / CLOCKS_PER_SEC;
    }
    return taken / runs;
}

// Lua's time begins with the text, as ours does. What it reads there would not see the locals of the first program: what
// runs is the same text as a function beside them.
std::string lua_script(const std::vector<program>& programs) {
    std::string script = programs[0].lua +
                         "\nlocal function run(what,text,f) local start,taken,runs=os.clock(),0,0 while taken<" +
                         std::to_string(round_seconds) +
                         " do assert(load(text)) f() runs=runs+1 taken=os.clock()-start end "
                         "print(what..'\\t'..taken/runs) end\n";
    for (size_t i = 1; i < programs.size(); ++i) {
        const std::string& text = programs[i].lua;
        script += "run('" + std::to_string(i) + "',[==[" + text + "]==],function() " + text + " end)\n";
    }
    return script;
}

// Ten times as many columns or levels take about ten times as long.
void grows(const char* what, const char* prepare, const char* text, int small) {
    double seconds[2];
    for (int i : {0, 1}) {
        keep(q_eval_text(std::string("n:") + std::to_string(i ? 10 * small : small) + ";" + prepare));
        seconds[i] = 1e99;
        for (int run = 0; run < 5; ++run) seconds[i] = std::min(seconds[i], seconds_of(text));
    }
    compare(what, seconds[1], "a tenth, 10 times", 10 * seconds[0]);
}

} // namespace

int main(int argc, char** argv) {
    if (!q_runtime_create(argc, argv)) return 1;
    const std::string word = argc > 1 ? argv[1] : "";
    const std::vector<program> programs = programs_of("bench/loops.txt", word);
    if (programs.empty()) return std::puts("bench/loops.txt isn't here: run it from the project's folder"), 1;
    if (q_eval_text(programs[0].q).failed()) return std::puts("The first program fails"), 1;
    // In turns, so that both meet the same disturbances.
    quickest lua, ours;
    const std::string script = lua_script(programs);
    for (int round = 0; round < rounds; ++round) {
        lua.add_from("lua5.4", script);
        for (size_t i = 1; i < programs.size(); ++i) ours.add(std::to_string(i), seconds_of(programs[i].q));
    }
    for (size_t i = 1; i < programs.size(); ++i) {
        compare(programs[i].what.c_str(), ours[std::to_string(i)], "Lua", lua[std::to_string(i)]);
    }
    if (!word.empty()) return 0;

    const char* wide = "t:flip(`$\"c\",/:string til n)!n#enlist 1 2";
    grows("t,t with 100,000 columns", wide, "t,t", 10000);
    grows("t uj t with 100,000 columns", wide, "t uj t", 10000);
    grows("1,000 enlists of 1,000 levels", "d:1;do[n;d:(enlist`a)!enlist d]", "do[1000;enlist d]", 100);
    q_runtime_destroy();
}
