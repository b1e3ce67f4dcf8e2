// Our side of bench/queries.mjs: makes the table `t` of so many rows, and `u`, the same with a grouped
// column; then runs each line as a query and answers how many milliseconds it took.
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <string>

#include "columns.h"
#include "measure.h"
#include "qlang/run/q_eval.h"
#include "qlang/session/q_runtime.h"

static void define(const char* name, ref value) { q_env_set(tal_sym_intern(name), value); }

int main(int argc, char** argv) {
    if (argc < 2) return fprintf(stderr, "queries ROWS\n"), 2;
    int64_t rows = atoll(argv[1]);
    q_runtime_create(0, nullptr);
    tal_pool_init(7);

    int64_t symbols[10'000];
    for (int i = 0; i < 10'000; ++i) symbols[i] = tal_sym_intern("s" + std::to_string(i));
    define("k100", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 100; }));
    define("k10k", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 10'000; }));
    define("k10m", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 10'000'000; }));
    define("s100", column<uint32_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 100]; }));
    define("s10k", column<uint32_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 10'000]; }));
    define("v", column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i + 7) % 1'000'003; }));
    define("w", column<double>(TAL_F64, rows, [](uint64_t i) { return double(scatter(i + 13) % 1'000'003) / 8; }));
    ref time = column<int64_t>(TAL_TIMESTAMP, rows, [](uint64_t i) { return i * 1'000'000; });
    time->attrs |= TAL_ATTR_SORTED;
    define("tm", std::move(time));
    ref made = q_eval_text(
        "t:([]k100;k10k;k10m;s100;s10k;v;w;tm);u:update`g#s10k from t;delete k100,k10k,k10m,s100,s10k,v,w,tm from `.");
    if (made.failed()) return fprintf(stderr, "no table\n"), 1;

    puts("ready");
    fflush(stdout);
    for (std::string line; std::getline(std::cin, line);) {
        if (line.starts_with("threads ")) {
            tal_pool_use(uint32_t(atoi(line.c_str() + 8) - 1));
            continue;
        }
        bool failed = false;
        double time = best_of(1, [&] { failed = q_eval_text(line).failed(); });
        printf("%.3f\n", failed ? -1 : time * 1e3);
        fflush(stdout);
    }
    q_runtime_destroy();
}
