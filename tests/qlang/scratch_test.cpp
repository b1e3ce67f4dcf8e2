/*
 * Evaluates the lines of a text file of cases and prints each one whose result differs from the
 * wanted one, then a tally. What follows " | " is either an error text that begins with a quote,
 * compared as text, or an expression that is evaluated too and compared as a value.
 */
#include "parser_fixture.h"
#include "qlang/q_runtime.h"
#include "qlang/q_eval.h"
#include "qlang/ops/q_match.h"
#include <fstream>
TEST(scratch, cases) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    std::ifstream in("/tmp/cases.txt");
    int bad = 0, n = 0;
    for (std::string line; std::getline(in, line);) {
        size_t bar = line.find(" | ");
        if (line.empty() || line[0] == '/') continue;
        // Without a separator the whole line is evaluated but not counted, so it can set up names
        // for later cases.
        ref got = q_eval_text(line.substr(0, bar));
        if (bar == std::string::npos) continue;
        ++n;
        std::string want = line.substr(bar + 3);
        if (want[0] == '\'') {
            std::string text = got.failed() ? "'" + std::string(q_err_text(got)) : "value " + (got ? tree_text(got) : std::string("none"));
            if (text != want) printf("%s\n     got %s wanted %s\n", line.substr(0, bar).c_str(), text.c_str(), want.c_str()), ++bad;
            continue;
        }
        ref exp = q_eval_text(want);
        if (got.failed() || exp.failed() || !q_match_rec(got, exp)) {
            auto show = [](const ref& x) { return x.failed() ? "'" + std::string(q_err_text(x)) : std::string(tal_type_name(x->type)) + " " + tree_text(x); };
            printf("%s\n     got %s\n  wanted %s\n", line.substr(0, bar).c_str(), show(got).c_str(), show(exp).c_str()), ++bad;
        }
    }
    printf("%d of %d wrong\n", bad, n);
    q_runtime_destroy();
}
