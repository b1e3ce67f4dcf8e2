// `$` over long columns, beside plain loops.
#include <cmath>
#include <cstdio>
#include <random>
#include <vector>

#include "interpreter/engine.h"
#include "measure.h"
#include "qlang/behaviour/dollar.h"
#include "runtime/calendar.h"
#include "runtime/pool.h"

// Builds ten million floats and a million date texts from a fixed seed and times a plain loop and
// an sscanf scan over them. Then it runs q_dollar_cast and q_dollar_tok against those two times,
// first without pool workers and then with seven. The peers are timed once, on one thread, and
// serve both rounds.
int main() {
    tal_runtime_create();
    const int64_t rows = 10'000'000, texts = 1'000'000;
    std::mt19937_64 random(1);
    ref floats = tal_vec_of_len(TAL_F64, rows), strings = tal_list_new(texts);
    // The shift leaves 24 signed bits, so the items are eighths between -1048576 and 1048575.875:
    // 13 becomes 1.625, which rounds to 2.
    for (double& x : items<double>(floats)) x = double(int64_t(random()) >> 40) / 8;
    for (int64_t i = 0; i < texts; ++i) {
        char text[16];
        // Days stop at 28, so that each text is a real date in whatever month.
        int n = snprintf(text, sizeof text, "%d.%02d.%02d", int(1990 + random() % 60), int(1 + random() % 12),
                         int(1 + random() % 28));
        strings = tal_list_push(std::move(strings), tal_charv({text, size_t(n)}));
    }
    // Saturates and keeps nulls, as the cast does.
    double loop = best_of(5, [&] {
        ref out = tal_vec_of_len(TAL_I32, rows);
        const double* x = tal_data<double>(floats);
        int32_t* r = tal_data<int32_t>(out);
        for (int64_t i = 0; i < rows; ++i) {
            double v = std::nearbyint(x[i]);
            // NaN has to be caught first, since converting it to an int is undefined. INT32_MIN
            // stands for null, so the low end saturates one above it.
            r[i] = v != v ? INT32_MIN : v >= INT32_MAX ? INT32_MAX : v <= -INT32_MAX ? -INT32_MAX : int32_t(v);
        }
        keep(r[rows - 1]);
    });
    double scanned = best_of(3, [&] {
        std::vector<int32_t> days(texts);
        for (int64_t i = 0; i < texts; ++i) {
            int y, m, d;
            // sscanf needs a closing zero while the items go by their length, hence the copy.
            std::string text(tal_data<char>(tal_items(strings)[i]), size_t(tal_items(strings)[i]->len));
            if (sscanf(text.c_str(), "%d.%d.%d", &y, &m, &d) == 3) days[i] = int32_t(days_from_civil(y, m, d));
        }
        keep(days);
    });
    for (uint32_t workers : {0, 7}) {
        if (workers) tal_pool_init(workers);
        std::printf("%u threads\n", workers + 1);
        compare("10m floats to ints", best_of(5, [&] { keep(q_dollar_cast(TAL_I32, floats)); }), "plain loop", loop);
        compare("1m strings to dates", best_of(5, [&] { keep(q_dollar_tok(TAL_DATE, strings)); }), "sscanf", scanned);
    }
}
