// Vectors grown item by item, against std::vector.
#include <vector>

#include "measure.h"
#include "vec/vec.h"

int main() {
    constexpr int64_t n = 100'000'000;
    const double ours = best_of(3, [] {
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
}
