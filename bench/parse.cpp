// One megabyte of q source into trees, beside CPython compiling a module of the same size that says
// much the same.
#include <cstdlib>
#include <string>
#include <vector>

#include "interpreter/engine.h"
#include "measure.h"
#include "qlang/text/parse.h"
#include "qlang/values/globals.h"

namespace {

// Repeats two short lists of lines until each makes a megabyte, then times q_parse over the q text
// and CPython's compile over the Python text. Our side runs in this process, one statement after
// another; the other runs in a python3 child that reads the source from a file, takes the time
// itself and prints its best of five, so that its start does not count. The runtime, the
// environment and the registry have to be up before the first parse.
const char* const q_source[] = {
    "vwap:{[t;s] exec size wavg price from t where sym=s}\n",
    "limits:`low`high!(0.25 0.5 0.75;100 200 300)\n",
    "trade:([]time:`timespan$();sym:`symbol$();price:`float$();size:`long$())\n",
    "daily:select open:first price,high:max price,low:min price,close:last price by date,sym from trade where "
    "size>100\n",
    ".util.clean:{[x;y] r:x where not null x; $[count r;r!y r;'\"nothing left\"]} / drops what is missing\n",
    "total:sum each (1 2 3;4 5 6;7 8 9)+\\:offset*2.5\n",
    "if[10<count queue; flush[`queue]; `log insert (.z.p;\"flushed\";count queue)]\n",
    "f:{{x+y}[x;] each y}[;til 10]; g:f each 2020.01.01+til 31\n",
};
const char* const python_source[] = {
    "def vwap(t, s): return wavg([r.size for r in t if r.sym == s], [r.price for r in t if r.sym == s])\n",
    "limits = {'low': [0.25, 0.5, 0.75], 'high': [100, 200, 300]}\n",
    "trade = table(time=timespan(), sym=symbol(), price=floats(), size=longs())\n",
    "daily = group([r for r in trade if r.size > 100], 'date', 'sym', open=first('price'), high=max('price'))\n",
    "def clean(x, y):\n    r = [i for i in x if i is not None]  # drops what is missing\n    return {i: y[i] for i in "
    "r}\n",
    "total = [sum(row) + offset * 2.5 for row in [[1, 2, 3], [4, 5, 6], [7, 8, 9]]]\n",
    "if 10 < len(queue): flush('queue'); log.append((now(), 'flushed', len(queue)))\n",
    "f = lambda x: [(lambda a, b: a + b)(x, y) for y in range(10)]; g = [f(d) for d in range(31)]\n",
};

// Adds whole entries until the size reaches a million bytes, so the text runs over by less than
// one entry and does not break off inside a statement.
template <size_t N>
std::string megabyte(const char* const (&lines)[N]) {
    std::string out;
    for (size_t i = 0; out.size() < 1'000'000; ++i) out += lines[i % N];
    return out;
}

// Answers 0 if python3 cannot be started or prints no number. The child starts from b=9, so a
// compile of more than nine seconds would still be given as 9.
double cpython_seconds(const std::string& source) {
    const char* path = "/tmp/vorlen_bench_parse.py";
    if (FILE* file = fopen(path, "w")) {
        fwrite(source.data(), 1, source.size(), file);
        fclose(file);
    }
    const std::string command = std::string("python3 -c \"import time\ns=open('") + path +
                                "').read()\nb=9\nfor i in range(5):\n t=time.perf_counter();compile(s,'m','exec');"
                                "b=min(b,time.perf_counter()-t)\nprint(b)\"";
    double seconds = 0;
    if (FILE* answer = popen(command.c_str(), "r")) {
        if (fscanf(answer, "%lf", &seconds) != 1) std::puts("python3 did not answer");
        pclose(answer);
    }
    std::remove(path);
    return seconds;
}

} // namespace

int main() {
    // The three report differently: the first and the last answer nonzero on failure, q_env_init
    // answers false.
    if (tal_runtime_create() || !q_env_init() || q_registry_init()) return 1;
    const std::string source = megabyte(q_source);
    int failed = 0;
    const double ours = best_of(10, [&] {
        for (size_t from = 0; from < source.size();) { // a statement at a time, as a script is read
            // Each entry of q_source ends in a newline, so find meets one every time. The loop
            // relies on that: npos + 1 is 0 and would send it back to the start.
            const size_t end = source.find('\n', from);
            ref tree = q_parse(std::string_view(source).substr(from, end - from));
            // Counts over all repeats of best_of, so one bad statement shows up several times in
            // the sum.
            failed += tree.failed();
            from = end + 1;
        }
    });
    if (failed) std::printf("%d statements do not parse\n", failed);
    compare("parse 1 MB of q", ours, "CPython compiles", cpython_seconds(megabyte(python_source)));
}
