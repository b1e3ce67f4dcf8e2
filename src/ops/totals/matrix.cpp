// A product is made in tiles of 4 by 16 items, which stay in registers while the rows of the right matrix pass by. To
// invert a matrix or to find the least squares, it is split into two triangles, through which the columns of the answer
// are found one by one. Every processor answers the same bits, whichever version of a loop it takes: -ffp-contract=off
// keeps the newer ones from rounding a product and a sum once in place of twice.
#include "ops/totals/matrix.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "ops/items/lanes.h"
#include "ops/totals/reduce.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

namespace {

// Runs the tasks on all threads where `steps`, the multiplications in all of them, are worth it. Whoever shows a result
// asks whether there was an interrupt.
template <class F>
void each_task(int64_t tasks, int64_t steps, F run) {
    if (steps >= 100'000) (void)parallel_each(tasks, [&](uint32_t, int64_t task) { run(task); });
    else
        for (int64_t task = 0; task < tasks; ++task) run(task);
}

// The block of a product that stays in registers, and how much of the right side stays near.
constexpr int64_t tile_rows = 4, tile_columns = 16, near_rows = 256;

// Adds rows [k, end) of b, weighted by the columns of a, to a tile of the result. Within an item the
// products are added in their order, so the answer is that of the plain loop.
template <int64_t Rows>
FOR_EACH_PROCESSOR void add_tile(const double* a, int64_t a_columns, const double* b, int64_t b_columns, double* out,
                                 int64_t k, int64_t end) {
    double sums[Rows][tile_columns];
    for (int64_t r = 0; r < Rows; ++r) std::copy_n(out + r * b_columns, tile_columns, sums[r]);
    for (; k < end; ++k) {
        const double* from = b + k * b_columns;
        for (int64_t r = 0; r < Rows; ++r) {
            const double weight = a[r * a_columns + k];
            for (int64_t c = 0; c < tile_columns; ++c) sums[r][c] += weight * from[c];
        }
    }
    for (int64_t r = 0; r < Rows; ++r) std::copy_n(sums[r], tile_columns, out + r * b_columns);
}

void add_rows(const matrix& a, const matrix& b, matrix& out, int64_t start, int64_t end) {
    for (int64_t k = 0; k < a.columns && !tal_interrupted(); k += near_rows) {
        const int64_t k_end = std::min(k + near_rows, a.columns);
        int64_t c = 0;
        for (; c + tile_columns <= b.columns; c += tile_columns) {
            int64_t r = start;
            for (; r + tile_rows <= end; r += tile_rows) {
                add_tile<tile_rows>(a.row(r), a.columns, b.row(0) + c, b.columns, out.row(r) + c, k, k_end);
            }
            for (; r < end; ++r) add_tile<1>(a.row(r), a.columns, b.row(0) + c, b.columns, out.row(r) + c, k, k_end);
        }
        for (int64_t r = start; r < end && c < b.columns; ++r) {
            for (int64_t i = k; i < k_end; ++i) {
                for (int64_t rest = c; rest < b.columns; ++rest) out.row(r)[rest] += a.row(r)[i] * b.row(i)[rest];
            }
        }
    }
}

// Puts the solution of lower * upper * y = x in the place of x. Both triangles stand in one matrix: the diagonal is
// the upper one's, as the lower one has ones there.
FOR_EACH_PROCESSOR void solve_columns(const matrix& triangles, matrix& x, int64_t first, int64_t end) {
    const int64_t n = triangles.rows;
    auto subtract = [&](int64_t r, int64_t s) {
        const double factor = triangles.row(r)[s], *from = x.row(s);
        double* to = x.row(r);
        for (int64_t c = first; c < end; ++c) to[c] -= factor * from[c];
    };
    for (int64_t r = 0; r < n && !tal_interrupted(); ++r) {
        for (int64_t s = 0; s < r; ++s) subtract(r, s);
    }
    for (int64_t r = n; r-- > 0 && !tal_interrupted();) {
        for (int64_t s = r + 1; s < n; ++s) subtract(r, s);
        for (int64_t c = first; c < end; ++c) x.row(r)[c] /= triangles.row(r)[r];
    }
}

void solve(const matrix& triangles, matrix& x) {
    constexpr int64_t columns_of_task = 64; // they stay near while the triangles pass
    each_task((x.columns + columns_of_task - 1) / columns_of_task, x.rows * x.rows * x.columns, [&](int64_t task) {
        const int64_t first = task * columns_of_task;
        solve_columns(triangles, x, first, std::min(first + columns_of_task, x.columns));
    });
}

} // namespace

matrix transposed(const matrix& a) {
    matrix out(a.columns, a.rows);
    for (int64_t r = 0; r < a.rows; ++r) {
        for (int64_t c = 0; c < a.columns; ++c) out.row(c)[r] = a.row(r)[c];
    }
    return out;
}

matrix product(const matrix& a, const matrix& b) {
    matrix out(a.rows, b.columns);
    constexpr int64_t rows_of_task = 32;
    const int64_t tasks = (a.rows + rows_of_task - 1) / rows_of_task;
    each_task(tasks, a.rows * a.columns * b.columns, [&](int64_t task) {
        add_rows(a, b, out, task * rows_of_task, std::min((task + 1) * rows_of_task, a.rows));
    });
    return out;
}

// Triangles by elimination, the row with the greatest item first, then one solution for each column.
bool inverse(matrix a, matrix* out) {
    const int64_t n = a.rows;
    std::vector<int64_t> from(static_cast<size_t>(n)); // which row of the given matrix stands here
    std::iota(from.begin(), from.end(), 0);
    for (int64_t j = 0; j < n; ++j) {
        if (tal_interrupted()) return false;
        int64_t pivot = j;
        for (int64_t r = j + 1; r < n; ++r) {
            if (std::fabs(a.row(r)[j]) > std::fabs(a.row(pivot)[j])) pivot = r;
        }
        if (a.row(pivot)[j] == 0) return false;
        if (pivot != j) {
            std::swap_ranges(a.row(j), a.row(j) + n, a.row(pivot));
            std::swap(from[size_t(j)], from[size_t(pivot)]);
        }
        for (int64_t r = j + 1; r < n; ++r) {
            const double factor = a.row(r)[j] /= a.row(j)[j];
            for (int64_t c = j + 1; c < n; ++c) a.row(r)[c] -= factor * a.row(j)[c];
        }
    }
    *out = matrix(n, n);
    for (int64_t r = 0; r < n; ++r) out->row(r)[from[size_t(r)]] = 1;
    solve(a, *out);
    return true;
}

namespace {

// Turns row c of the triangle and the observations behind it, so that nothing of column c is left in them.
FOR_EACH_PROCESSOR void turn(matrix& work, int64_t n, int64_t c, int64_t rows) {
    double *first = work.row(c) + c, *v = work.row(c) + n;
    const double rest = sum_up(rows, [v](int64_t i) { return v[i] * v[i]; });
    if (rest == 0) return;
    const double length = std::sqrt(*first * *first + rest), turned = *first > 0 ? -length : length;
    const double head = *first - turned, scale = -turned * head; // half of the square of (head, v)
    for (int64_t k = c + 1; k < work.rows; ++k) {
        double *top = work.row(k) + c, *x = work.row(k) + n;
        const double part = (head * *top + sum_up(rows, [v, x](int64_t i) { return v[i] * x[i]; })) / scale;
        *top -= part * head;
        for (int64_t i = 0; i < rows; ++i) x[i] -= part * v[i];
    }
    *first = turned;
}

// What is left of many observations when they are turned so that column c has nothing behind place c: the solutions that
// come nearest to them are the same. Each block of observations is turned into the triangle of those before it, without a
// product of two columns, which would lose half of the digits.
//
//   row c of `work`:  | triangle, 0 behind place c | observations of column c |
class triangle {
public:
    triangle(int64_t unknowns, int64_t columns, int64_t rows)
        : n(unknowns), room(std::max(unknowns, std::min<int64_t>(rows, 256))), work(columns, unknowns + room) {}

    // f(c) is where the observations of column c begin, and scale(c) what they are multiplied by.
    template <class F, class Scale>
    void add(int64_t rows, F&& f, Scale&& scale) {
        for (int64_t at = 0; at < rows && !tal_interrupted(); at += room) {
            const int64_t some = std::min(room, rows - at);
            for (int64_t c = 0; c < work.rows; ++c) {
                const double* from = f(c) + at;
                std::transform(from, from + some, work.row(c) + n, [by = scale(c)](double item) { return item * by; });
            }
            for (int64_t c = 0; c < n; ++c) turn(work, n, c, some);
        }
    }
    double at(int64_t r, int64_t c) const { return work.row(c)[r]; }
    const double* column(int64_t c) const { return work.row(c); }

private:
    int64_t n, room;
    matrix work;
};

} // namespace

bool least_squares(const matrix& x, const matrix& y, matrix* out) {
    constexpr int64_t rows_of_task = 1 << 15;
    const int64_t n = y.rows, all = y.columns, tasks = (all + rows_of_task - 1) / rows_of_task;
    const auto column = [&](int64_t c) { return c < n ? y.row(c) : x.row(c - n); };
    // By powers of two, which change no digit: the squares of what is very large or small are no floats.
    std::vector<int> power(size_t(n + x.rows));
    for (int64_t c = 0; c < n + x.rows; ++c) {
        double most = 0;
        for (int64_t i = 0; i < all; ++i) most = std::max(most, std::fabs(column(c)[i]));
        power[size_t(c)] = most > 0 && std::isfinite(most) ? std::clamp(std::ilogb(most), -1000, 1000) : 0;
    }
    std::vector<triangle> parts(size_t(tasks), triangle(n, n + x.rows, all));
    each_task(tasks, all * n * (n + x.rows), [&](int64_t task) {
        const int64_t start = task * rows_of_task;
        parts[size_t(task)].add(
            std::min(rows_of_task, all - start), [&](int64_t c) { return column(c) + start; },
            [&](int64_t c) { return std::ldexp(1, -power[size_t(c)]); });
    });
    triangle& whole = parts[0];
    for (size_t task = 1; task < parts.size(); ++task)
        whole.add(
            n, [&](int64_t c) { return parts[task].column(c); }, [](int64_t) { return 1; });

    const double rounding = 16 * std::numeric_limits<double>::epsilon() * std::sqrt(double(all));
    for (int64_t c = 0; c < n; ++c) {
        const double length = std::sqrt(sum_up(c + 1, [&](int64_t r) { return whole.at(r, c) * whole.at(r, c); }));
        if (!(std::fabs(whole.at(c, c)) > rounding * length)) return false;
    }
    *out = matrix(x.rows, n);
    for (int64_t k = 0; k < x.rows; ++k) {
        double* found = out->row(k);
        for (int64_t r = n; r-- > 0;) {
            double left = whole.at(r, n + k);
            for (int64_t c = r + 1; c < n; ++c) left -= whole.at(r, c) * found[c];
            found[r] = left / whole.at(r, r);
        }
        for (int64_t r = 0; r < n; ++r) found[r] = std::ldexp(found[r], power[size_t(n + k)] - power[size_t(r)]);
    }
    return !tal_interrupted();
}
