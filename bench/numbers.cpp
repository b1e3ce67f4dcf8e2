// Arithmetic, comparison, totals and casts of 10 million items beside plain loops over arrays that are
// already there. Ours makes its result each time.
#include <cstring>
#include <memory>
#include <random>
#include <vector>

#include "measure.h"
#include "ops/items/cast.h"
#include "ops/items/kernels.h"
#include "ops/totals/totals.h"
#include "runtime/pool.h"

namespace {

// Times the library's kernels beside loops that know nothing of nulls and write into an array made
// beforehand. column makes the operands, plain and ours each return the quickest of the same
// number of runs, and pairs sets them against each other for one item type. main goes through four
// types that way, then measures casts, mixed types and timestamps one by one. The item count n is
// shared by all of them and must not change once a column exists.
int64_t n = 10'000'000;
constexpr int runs = 15;

// Items run from 1 to 1,000,000, which even a 32-bit float holds exactly. The seed is fixed, so
// each call for a type draws the same items, and results of different runs can be compared.
template <class T>
ref column(int64_t nulls = 0) {
    std::mt19937_64 random(1);
    ref v = tal_vec_of_len(T::code, n);
    for (auto& x : items<typename T::item>(v)) x = typename T::item(random() % 1'000'000 + 1);
    // Positions may repeat, so nulls is an upper limit. They are drawn after the items, which thus
    // stay the same as in a column without nulls.
    for (int64_t i = 0; i < nulls; ++i) tal_vec_set_null(v, int64_t(random() % n));
    return v;
}

// What one would write without thinking of nulls; apart, so that the compiler sees nothing but the loop.
template <class R, class A, class F>
[[gnu::noinline]] void plain_loop(R* __restrict r, const A* a, const A* b, int64_t count, F f) {
    // __restrict promises that r overlaps neither input, so the compiler can vectorize without
    // checking. The inputs may be the same array, as they are only read.
    for (int64_t i = 0; i < count; ++i) r[i] = f(a[i], b[i]);
}
// T may be wider than A: ten million ints of up to 1,000,000 can add up to 10^13, far beyond 32
// bits.
template <class T, class A, class F>
[[gnu::noinline]] T plain_total(const A* a, int64_t count, T total, F f) {
    for (int64_t i = 0; i < count; ++i) total = f(total, a[i]);
    return total;
}

// The vector is filled with zeros before the clock starts, so its memory is already there and only
// the loop is timed.
template <class R, class A, class F>
double plain(const tal_t* x, const tal_t* y, F f) {
    std::vector<R> out(n);
    return best_of(runs, [&] { plain_loop(out.data(), tal_data<A>(x), tal_data<A>(y), n, f); });
}

// The result goes out of scope inside the timed call, so giving it back is measured as well.
template <class F>
double ours(F f) {
    return best_of(runs, [&] {
        ref r = f();
        keep(r);
    });
}

template <class T>
void pairs(const char* type) {
    using item = typename T::item;
    // Only some has nulls, and it serves the lines that say so; their peer is the same plain loop
    // as without nulls.
    ref x = column<T>(), y = column<T>(), some = column<T>(1000), atom = make_atom<T>(item(500'000));
    auto line = [&](const char* what, double a, double b) {
        char text[80];
        snprintf(text, sizeof text, "%s %s", type, what);
        compare(text, a, "plain loop", b);
    };
    // Measured once for both lines of x+y.
    double add = plain<item, item>(x, y, [](item a, item b) { return item(a + b); });
    if (T::code != TAL_I16) { // whose sum is an int
        line("x+y", ours([&] { return add_fn(x, y); }), add);
        line("x+y with nulls", ours([&] { return add_fn(some, y); }), add);
        // plain wants two columns, so x is passed twice and the second item ignored.
        line("x+atom", ours([&] { return add_fn(x, atom); }),
             plain<item, item>(x, x, [](item a, item) { return item(a + 500'000); }));
        line("x*y", ours([&] { return mul_fn(x, y); }),
             plain<item, item>(x, y, [](item a, item b) { return item(a * b); }));
    }
    line("x<y", ours([&] { return lt_fn(x, y); }), plain<uint8_t, item>(x, y, [](item a, item b) { return a < b; }));
    line("x<y with nulls", ours([&] { return lt_fn(some, y); }),
         plain<uint8_t, item>(x, y, [](item a, item b) { return a < b; }));
    line("x=atom", ours([&] { return eq_fn(x, atom); }),
         plain<uint8_t, item>(x, x, [](item a, item) { return a == item(500'000); }));
    line("x&y", ours([&] { return min2_fn(x, y); }),
         plain<item, item>(x, y, [](item a, item b) { return a < b ? a : b; }));

    // The type of start becomes the type of the running total.
    auto total = [&](auto start, auto f) {
        return best_of(runs, [&] { keep(plain_total(tal_data<item>(x), n, start, f)); });
    };
    using wide = std::conditional_t<T::is_float, double, int64_t>;
    double sum = total(wide{}, [](wide t, item a) { return t + a; });
    line("sum", ours([&] { return sum_fn(x); }), sum);
    line("sum with nulls", ours([&] { return sum_fn(some); }), sum);
    // Starting from 0 is right for the maximum because no item is below 1.
    line("max", ours([&] { return max_fn(x); }), total(item{}, [](item t, item a) { return t > a ? t : a; }));
    line("min with nulls", ours([&] { return min_fn(some); }),
         total(item{1}, [](item t, item a) { return t < a ? t : a; }));
}

} // namespace

// The first argument is the number of pool workers, the second the number of items: 7 1000000
// takes a million items. Without the first no pool is set up here.
int main(int count, char** arguments) {
    if (count > 1 && tal_pool_init(atoi(arguments[1])) != TAL_OK) return 1;
    if (count > 2) n = atoll(arguments[2]);
    printf("%lld items, %u threads\n", (long long)n, tal_pool_threads());
    pairs<type_row<TAL_I32>>("int");
    pairs<type_row<TAL_I64>>("long");
    pairs<type_row<TAL_F64>>("float");
    pairs<type_row<TAL_F32>>("real");

    ref ints = column<type_row<TAL_I32>>(), longs = column<type_row<TAL_I64>>(),
        times = column<type_row<TAL_TIMESTAMP>>();
    ref floats = column<type_row<TAL_F64>>(), five = tal_i64(5), minute = tal_i64(60'000'000'000);
    // Steps of 86.4 seconds less 29 nanoseconds spread the times over about 1,000 days. The
    // largest is near 7.9 * 10^17, well within 64 bits, and all are positive, as the truncating
    // divisions of the plain loops below need.
    for (auto& t : items<int64_t>(times)) t = t * 86'399'999'971 + 700'000'000'000'000'000;
    std::vector<double> doubles(n);
    // The yardstick for casts to float: it writes as many bytes as they do without computing
    // anything.
    double copy = best_of(runs, [&] {
        memcpy(doubles.data(), tal_data<char>(longs), n * 8);
        keep(doubles.data());
    });
    compare("int to float", ours([&] { return cast_items(TAL_F64, ints); }), "memcpy 8 bytes", copy);
    compare("long to float", ours([&] { return cast_items(TAL_F64, longs); }), "memcpy 8 bytes", copy);
    // The sum is a long, so the peer widens before it adds.
    compare("int + long atom", ours([&] { return add_fn(ints, five); }), "plain loop",
            plain<int64_t, int32_t>(ints, ints, [](int32_t a, int32_t) { return a + int64_t(5); }));
    compare("int < long atom", ours([&] { return lt_fn(ints, five); }), "plain loop",
            plain<uint8_t, int32_t>(ints, ints, [](int32_t a, int32_t) { return a < 5; }));
    // Read through volatile, so that the compiler cannot know the divisor and the plain loop has
    // to divide by a run-time width, as xbar does.
    volatile int64_t width = minute->i64;
    // Dividing and multiplying back drops the rest: 150 seconds become 120.
    compare("minutes of timestamps by xbar", ours([&] { return xbar_fn(times, minute); }), "plain loop",
            plain<int64_t, int64_t>(times, times, [w = int64_t(width)](int64_t a, int64_t) { return a / w * w; }));
    // Here the divisor is a constant, the nanoseconds of a day: 700,000,000,000,000,000 gives day
    // 8101.
    compare("dates of timestamps", ours([&] { return cast_items(TAL_DATE, times); }), "plain loop",
            plain<int32_t, int64_t>(times, times, [](int64_t a, int64_t) { return int32_t(a / 86'400'000'000'000); }));
    compare("dev of floats", ours([&] { return dev_fn(floats); }), "memcpy 8 bytes", copy);
}
