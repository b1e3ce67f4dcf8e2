// Loops, calls, appends and stores in q beside the same programs in CPython 3, whose own process
// measures them in the same run.
#include <string>

#include "measure.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "scripts.h"

namespace {

// Runs each program of one table in q and in CPython and prints the quickest time of each side.
// The Python texts are joined into one script, which a fresh python3 process runs in each round,
// while the q texts are evaluated here. Results of both sides are filed under the program's
// description, which therefore has to be unique.
constexpr int runs = 5;

// The Python text becomes the body of a function whose first line is indented by one space, so
// later lines must bring at least that space themselves. Names assigned there need `global` to
// outlive the call, as they do in q at top level.
const struct {
    const char *what, *q, *python;
} programs[] = {
    {"ten million calls of {x+1}", "{[n]i:0;while[i<n;i:f i];i}10000000", "i=0\n while i<10000000: i=f(i)"},
    {"fib 30, recursive", "fib 30", "fib(30)"},
    {"a while loop with three locals", "{[n]i:0;s:0;while[i<n;s+:i;i+:1];s}10000000",
     "n=10000000;i=0;s=0\n while i<n:\n  s+=i\n  i+=1"},
    {"a million appends", "{r:();do[1000000;r,:1];count r}0", "r=[]\n for _ in range(1000000): r.append(1)"},
    {"a million appends to a global", "a:();do[1000000;a,:1]", "global a;a=[]\n for _ in range(1000000): a.append(1)"},
    {"a million v[i]+:1 on ten million items", "do[1000000;v[5]+:1]", "for _ in range(1000000): v[5]+=1"},
    {"a million global assignments", "do[1000000;z:1]", "global z\n for _ in range(1000000): z=1"},
    {"a function on each of a million items", "f each m", "[f(x) for x in m]"},
    {"a fold of a million items", "{x+y}/[m]", "functools.reduce(lambda x,y:x+y,m)"},
};

std::string python_script() {
    std::string script = python_run + R"(
def f(x): return x+1
def fib(x): return x if x<2 else fib(x-1)+fib(x-2)
v=[0]*10000000
m=list(range(1000000))
)";
    // The description ends up between single quotes, so it must not contain one. The second row
    // gives def g(), then fib(30), then run('fib 30, recursive',g).
    for (const auto& p : programs) script += std::string("def g():\n ") + p.python + "\nrun('" + p.what + "',g)\n";
    return script;
}

} // namespace

int main(int argc, char** argv) {
    if (!q_runtime_create(argc, argv)) return 1;
    // The same four names as in the Python script, made once and outside the timing.
    for (const char* text : {"f:{x+1}", "fib:{$[x<2;x;fib[x-1]+fib x-2]}", "v:10000000#0", "m:til 1000000"}) {
        if (q_eval_text(text).failed()) return 1;
    }
    // In turns, so that both meet the same disturbances.
    quickest python, ours;
    const std::string script = python_script();
    for (int i = 0; i < runs; ++i) {
        python.add_from("python3", script);
        // One run per round is enough, as the best is taken over the rounds.
        for (const auto& p : programs) ours.add(p.what, best_of(1, [&] { keep(q_eval_text(p.q)); }));
    }
    for (const auto& p : programs) compare(p.what, ours[p.what], "CPython", python[p.what]);
    q_runtime_destroy();
}
