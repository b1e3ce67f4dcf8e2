// Vectors grown item by item, against std::vector, and items picked by number, against a plain loop.
#include <random>
#include <vector>

#include "measure.h"
#include "ops/rows/gather.h"
#include "vec/vec.h"

int main() {
    constexpr int64_t n = 100'000'000;
    const double ours = best_of(3, [] {
        // Neither side reserves room, so the cost of growing is part of all three timings. A push
        // takes the vector over and answers the one to go on with, so its result must go back into
        // `v`.
        ref v = tal_vec_new(TAL_I64, 0);
        for (int64_t i = 0; i < n; ++i) v = tal_vec_push<int64_t>(std::move(v), i);
        keep(v);
    });
    const double any_type = best_of(3, [] {
        ref v = tal_vec_new(TAL_I64, 0);
        for (int64_t i = 0; i < n; ++i) v = tal_vec_append(std::move(v), &i);
        keep(v);
    });
    const double theirs = best_of(3, [] {
        std::vector<int64_t> v;
        for (int64_t i = 0; i < n; ++i) v.push_back(i);
        keep(v);
    });
    compare("100m longs pushed", ours, "std::vector", theirs);
    compare("100m longs appended, type at run time", any_type, "std::vector", theirs);

    constexpr int64_t picked = 10'000'000;
    // A fixed seed gives the same row numbers in each run of the program.
    std::mt19937_64 random(1);
    ref column = tal_vec_of_len(TAL_I64, picked);
    std::vector<int64_t> rows(picked);
    // The remainder keeps each row number within 0 to picked - 1, which the unchecked plain loop
    // below depends on. Numbers may repeat.
    for (int64_t i = 0; i < picked; ++i) tal_data<int64_t>(column)[i] = i, rows[size_t(i)] = int64_t(random() % picked);
    const double gathered = best_of(5, [&] { keep(gather(column, rows.data(), picked)); });
    const double plain = best_of(5, [&] {
        // The result is allocated inside the timing, because gather has to make its own as well.
        ref out = tal_vec_of_len(TAL_I64, picked);
        int64_t *to = tal_data<int64_t>(out), *from = tal_data<int64_t>(column);
        for (int64_t i = 0; i < picked; ++i) to[i] = from[rows[size_t(i)]];
        keep(out);
    });
    compare("10m longs in any order", gathered, "plain loop", plain);
}
