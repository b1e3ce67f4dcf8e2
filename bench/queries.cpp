// Our side of bench/queries.mjs: makes the table `t` of so many rows with the columns that are named, for `u` the same
// with a grouped column, and for `wide` one of 200 columns; then runs each line as a query and answers how many
// milliseconds it took. For "loop NAME" it runs the plain loop that does the same as the query of that name, or answers
// -1.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <map>
#include <string>
#include <vector>

#include "columns.h"
#include "measure.h"
#include "ops/rows/texts.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"

// Builds tables from columns named on the command line, defines them as q globals and then serves
// requests from standard input, one a line: a change of the number of threads, a plain loop by
// name, or q text to run. Loops and queries are answered with one line in milliseconds or -1, a
// change of threads with nothing, so the other side must not wait after it. The values are
// computed from the row number, so the same arguments make the same tables again.
static void define(const char* name, ref value) { (void)q_env_set(tal_sym_intern(name), value); }

// What one would write by hand for these columns and nothing else.
static std::map<std::string, std::function<void()>> plain_loops(const tal_t* t) {
    // The second argument serves only to name the item type, as in at("w", double()). The pointers
    // reach into t's columns, so t must live as long as the loops.
    const auto at = [t]<class Item>(const char* name, Item) {
        tal_t* column = tal_table_get_col(t, tal_sym_intern(name));
        return column ? tal_data<Item>(column) : nullptr; // then no query of ours reads it either
    };
    const int64_t n = tal_table_nrows(t), *k = at("k100", int64_t()), *v = at("v", int64_t());
    const double* w = at("w", double());
    const uint32_t* s = at("s100", uint32_t());
    // Adds the truth of the test as 0 or 1, so the loop has no branch on the data.
    const auto count = [n](auto meets) {
        return [=] {
            int64_t sum = 0;
            for (int64_t i = 0; i < n; ++i) sum += meets(i);
            keep(sum);
        };
    };
    const auto total = [n](auto value) {
        return [=] {
            double sum = 0;
            for (int64_t i = 0; i < n; ++i) sum += value(i);
            keep(sum);
        };
    };
    const auto by_symbol = [n, s](auto value) {
        return [=] {
            // Indexed by symbol id, so it needs a place for each symbol there is. The count is
            // taken when the loop runs, as queries may have added symbols since.
            auto sums = std::vector<double>(size_t(tal_sym_count()));
            // In registers, as a loop over plain arrays would have them.
            const auto item = value;
            const auto* const symbol = s;
            const int64_t rows = n;
            double* const sum = sums.data();
            for (int64_t i = 0; i < rows; ++i) sum[symbol[i]] += item(i);
            keep(sums);
        };
    };
    const auto product = [=](int64_t i) { return double(v[i]) * w[i]; };
    const auto factors = [=](int64_t i) { return double(v[i]) * ((1 - w[i]) * (1 + w[i])); };
    // A row that fails gives 0.0 and leaves the sum as it was, so the same loops serve with and
    // without a filter.
    const auto filtered = [=](auto value) { return [=](int64_t i) { return v[i] > 500'000 ? value(i) : 0.0; }; };
    // The keys are what follows "loop " in a request. The tests join with | and not ||, so that
    // each part is computed and no branch depends on the first.
    return {{"where one column > another", count([=](int64_t i) { return double(v[i]) > w[i]; })},
            {"where a product", count([=](int64_t i) { return double(k[i]) * w[i] > 5e6; })},
            {"where one or another", count([=](int64_t i) { return (k[i] == 3) | (v[i] > 500'000); })},
            {"where in 3 values", count([=](int64_t i) { return (v[i] == 0) | (v[i] == 331) | (v[i] == 662); })},
            {"sum of a product", total(product)},
            {"sum of three factors", total(factors)},
            {"sum of a product by symbol", by_symbol(product)},
            {"sum of three factors by symbol", by_symbol(factors)},
            {"sum of a product, filtered", total(filtered(product))},
            {"sum of three factors, filtered", total(filtered(factors))},
            {"sum of a product, filtered by symbol", by_symbol(filtered(product))},
            {"sum of three factors, filtered by symbol", by_symbol(filtered(factors))}};
}

int main(int argc, char** argv) {
    if (argc < 3) return fprintf(stderr, "queries ROWS COLUMN...\n"), 2;
    int64_t rows = atoll(argv[1]);
    q_runtime_create(0, nullptr);
    tal_pool_init(7);

    int64_t symbols[10'000];
    for (int i = 0; i < 10'000; ++i) symbols[i] = tal_sym_intern("s" + std::to_string(i));
    // Holds makers and not columns, so only what is named gets built. Several share scatter(i + 7)
    // % 1,000,003 with v: text is v in digits, d365 is 7305 + v % 365, and gaps is null where v
    // divides by 5.
    const std::map<std::string, std::function<ref()>> columns = {
        {"k100", [=] { return column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 100; }); }},
        {"k10k", [=] { return column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 10'000; }); }},
        {"k10m", [=] { return column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i) % 10'000'000; }); }},
        {"s100",
         [&] { return column<uint32_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 100]; }); }},
        {"s10k",
         [&] { return column<uint32_t>(TAL_SYM, rows, [&](uint64_t i) { return symbols[scatter(i) % 10'000]; }); }},
        {"n",
         [=] {
             // About one row in ten draws 0 and becomes the smallest int64_t, which is q's null
             // for longs. The attribute set below says that the column has such rows.
             ref made = column<int64_t>(TAL_I64, rows, [](uint64_t i) {
                 const auto value = int64_t(scatter(i + 3) % 10);
                 return value ? value : std::numeric_limits<int64_t>::min();
             });
             made->attrs |= TAL_ATTR_HAS_NULLS;
             return made;
         }},
        {"v", [=] { return column<int64_t>(TAL_I64, rows, [](uint64_t i) { return scatter(i + 7) % 1'000'003; }); }},
        {"w",
         [=] {
             // Dividing by 8 is exact in binary, so w runs from 0 to 125,000.25 in steps of 0.125.
             return column<double>(TAL_F64, rows, [](uint64_t i) { return double(scatter(i + 13) % 1'000'003) / 8; });
         }},
        {"d365",
         [=] {
             return column<int32_t>(TAL_DATE, rows, [](uint64_t i) { return 7305 + scatter(i + 7) % 1'000'003 % 365; });
         }},
        {"gaps",
         [=] {
             ref made = column<double>(TAL_F64, rows, [](uint64_t i) {
                 // The remainder turns into a bool: 0 makes a gap, 1 to 4 a value, so about one
                 // row in five is null. Where there is a value it equals w of that row.
                 const bool known = scatter(i + 7) % 1'000'003 % 5;
                 return known ? double(scatter(i + 13) % 1'000'003) / 8 : type_row<TAL_F64>::null();
             });
             made->attrs |= TAL_ATTR_HAS_NULLS;
             return made;
         }},
        {"s1m",
         [=] {
             return column<uint32_t>(TAL_SYM, rows, [](uint64_t i) {
                 return uint32_t(tal_sym_intern("s" + std::to_string(scatter(i) % 1'000'000)));
             });
         }},
        {"text",
         [=] {
             return build_texts(rows, [](text_builder& out, int64_t i) {
                 out.add(std::to_string(scatter(uint64_t(i) + 7) % 1'000'003));
             });
         }},
        {"note",
         [=] {
             return build_texts(rows, [](text_builder& out, int64_t i) {
                 static const std::string colours[] = {"red", "green", "blue"};
                 out.add("  Order " + std::to_string(scatter(uint64_t(i) + 7) % 1'000'003) + ": " +
                         colours[scatter(uint64_t(i)) % 3] + " Apple ");
             });
         }},
        {"tm", [=] {
             // One row each millisecond, counted in nanoseconds. The times rise with the row,
             // which the sorted attribute promises; a formula that does not rise must not set it.
             ref time = column<int64_t>(TAL_TIMESTAMP, rows, [](uint64_t i) { return i * 1'000'000; });
             time->attrs |= TAL_ATTR_SORTED;
             return time;
         }}};
    ref made = tal_table_new(argc - 2);
    for (int i = 2; i < argc; ++i) {
        // Names without a maker, such as u and wide, are passed over here and looked for below.
        // The rest stand in t in the order of the arguments.
        if (const auto known = columns.find(argv[i]); known != columns.end()) {
            const ref values = known->second();
            made = tal_table_add_col(std::move(made), tal_sym_intern(argv[i]), values);
        }
    }
    define("t", std::move(made));
    const auto named = [&](std::string_view name) { return std::find(argv + 2, argv + argc, name) != argv + argc; };
    // Needs s10k among the named columns; without it the update fails and the program ends before
    // it says that it is ready.
    if (named("u") && q_eval_text("u:update`g#s10k from t").failed()) return fprintf(stderr, "no table\n"), 1;
    if (named("wide")) {
        ref wide = tal_table_new(200);
        for (int k = 0; k < 200; ++k) {
            // A fortieth of the rows, rounded up, so 100 rows give 3. With 200 columns that makes
            // about five times as many items as t has rows.
            const ref values =
                column<int64_t>(TAL_I64, (rows + 39) / 40, [=](uint64_t i) { return scatter(i + uint64_t(k)) % 1000; });
            wide = tal_table_add_col(std::move(wide), tal_sym_intern("x" + std::to_string(k)), values);
        }
        define("wide", std::move(wide));
    }

    (void)q_eval_text("vwap:{(sum x*y)%sum x}");
    // Holds the table for as long as the loops point into it, even if a query gives t a new value.
    const ref table = q_eval_text("t");
    const auto loops = plain_loops(table);
    // Tells the other side that the tables stand. Flushed here and after each answer, because
    // output to a pipe would otherwise wait in the buffer while the reader waits for it.
    puts("ready");
    fflush(stdout);
    for (std::string line; std::getline(std::cin, line);) {
        if (line.starts_with("threads ")) {
            // The calling thread counts as one, so "threads 8" sets 7 workers and "threads 1"
            // none.
            tal_pool_use(uint32_t(atoi(line.c_str() + 8) - 1));
            continue;
        }
        if (line.starts_with("loop ")) {
            const auto loop = loops.find(line.substr(5));
            printf("%.3f\n", loop == loops.end() ? -1 : best_of(3, loop->second) * 1e3);
            fflush(stdout);
            continue;
        }
        bool failed = false;
        // Run once, with reading the text in the time. A query that fails is answered with -1 and
        // the loop goes on.
        double time = best_of(1, [&] { failed = q_eval_text(line).failed(); });
        printf("%.3f\n", failed ? -1 : time * 1e3);
        fflush(stdout);
    }
    q_runtime_destroy();
}
