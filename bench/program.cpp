// What a user waits for: the first answer after the start, beside CPython that does nothing, and a table on the
// screen, where 100 million rows stand beside a thousand.
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "measure.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "qlang/show/value_text.h"

static void run(const std::string& command) {
    if (system((command + " > /dev/null").c_str()) != 0) exit(1);
}

int main(int count, char** arguments) {
    const std::string here(arguments[0], std::string(arguments[0]).rfind('/') + 1);
    const double ours = best_of(40, [&] { run("echo 1+1 | " + here + "../vorlen -q"); });
    const double python = best_of(40, [&] { run("echo 1+1 | python3 -c pass"); });
    compare("start and answer 1+1", ours, "CPython, pass", python);

    if (!q_runtime_create(count, arguments)) return 1;
    const ref tables = q_eval_text("{([]a:til x;b:x#1.5 2.5;c:x#`a`b`c)}each 1000 100000000");
    for (text_look look : {text_look::classic, text_look::screen}) {
        double seconds[2];
        for (int i : {0, 1}) seconds[i] = best_of(5, [&] { keep(q_fmt_display_charv(tal_items(tables)[i], look)); });
        compare(look == text_look::screen ? "100m rows with their facts" : "100m rows, classic style", seconds[1],
                "1,000 rows", seconds[0]);
    }
}
