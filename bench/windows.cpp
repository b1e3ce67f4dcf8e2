// Moving totals over 10 million items with a window of 1,000 and of 10, and a product of two matrices
// beside the loop that a reader would write, with its right side in rows.
#include <vector>

#include "measure.h"
#include "ops/totals/matrix.h"
#include "ops/totals/running.h"
#include "qlang/session/startup.h"

int main() {
    if (!q_runtime_create(0, nullptr)) return 1;
    constexpr int64_t n = 10'000'000;
    {
        // The block releases both vectors before q_runtime_destroy takes the runtime down.
        ref longs = tal_vec_of_len(TAL_I64, n), floats = tal_vec_of_len(TAL_F64, n);
        // The items jump up and down instead of running in order: item 14 is 110,866 % 100,003 =
        // 10,863 as a long, and a seventh of that, about 1,551.86, as a float.
        for (int64_t i = 0; i < n; ++i) {
            tal_data<int64_t>(longs)[i] = i * 7919 % 100'003;
            tal_data<double>(floats)[i] = double(i * 7919 % 100'003) / 7;
        }
        const std::pair<const char*, moving_total> totals[] = {{"msum", moving_total::sum},
                                                               {"mmax", moving_total::maximum},
                                                               {"mmin", moving_total::minimum},
                                                               {"mdev", moving_total::deviation}};
        for (auto [name, what] : totals) {
            for (tal_t* x : {longs.get(), floats.get()}) {
                // The copy `what = what` turns the structured binding into an ordinary variable
                // that the inner lambda can capture.
                auto time = [&, what = what](int64_t window) {
                    return best_of(3, [&] {
                        ref out = moving_totals(what, window, x);
                        keep(out);
                    });
                };
                // Equal times for both windows mean that the cost of an item does not grow with
                // the window.
                compare((std::string("1000 ") + name + (x->type == TAL_I64 ? " longs" : " floats")).c_str(), time(1000),
                        "window of 10", time(10));
            }
        }
    }
    constexpr int64_t size = 1000;
    matrix a(size, size), b(size, size);
    // Small whole numbers keep every sum exact in a double: none exceeds 1000 * 12 * 16 = 192,000.
    for (size_t i = 0; i < a.items.size(); ++i) a.items[i] = double(i % 13), b.items[i] = double(i % 17);
    const double ours = best_of(3, [&] { keep(product(a, b)); });
    const double plain = best_of(3, [&] {
        matrix out(size, size);
        for (int64_t r = 0; r < size; ++r) {
            // The last block is short: it starts at 960 and std::min ends it at 1000. The
            // innermost loop runs along a row of `b`, so it reads and writes neighbouring items.
            // Adding with += needs `out` to start at zero.
            for (int64_t block = 0; block < size; block += 64) {
                for (int64_t k = block; k < std::min(block + 64, size); ++k) {
                    for (int64_t c = 0; c < size; ++c) out.row(r)[c] += a.row(r)[k] * b.row(k)[c];
                }
            }
        }
        keep(out);
    });
    compare("mmu of 1000 by 1000", ours, "blocked loop", plain);
    q_runtime_destroy();
}
