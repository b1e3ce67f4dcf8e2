// Means and squared distances from them, which tell variances and correlations. They are measured in parts of
// `part_items`, eight of which make a block of `fold_items`: who keeps to both gets the same bits.
#pragma once

#include <cmath>
#include <cstdint>

// Of pairs; a single column is paired with itself.
struct moments {
    double n = 0, mean_x = 0, mean_y = 0, xx = 0, yy = 0, xy = 0;

    void merge(const moments& other) {
        if (other.n == 0) return;
        if (n == 0) {
            *this = other;
            return;
        }
        double all = n + other.n, dx = other.mean_x - mean_x, dy = other.mean_y - mean_y, weight = n * other.n / all;
        xx += other.xx + dx * dx * weight;
        yy += other.yy + dy * dy * weight;
        xy += other.xy + dx * dy * weight;
        mean_x += dx * other.n / all;
        mean_y += dy * other.n / all;
        n = all;
    }

    // Null where too few numbers are known.
    double variance(bool sample, bool root) const {
        if (n <= sample) return NAN;
        const double v = xx / (n - sample);
        return root ? std::sqrt(v) : v;
    }
    double covariance(bool sample) const { return n <= sample ? NAN : xy / (n - sample); }
    double correlation() const { return n <= 1 || xx <= 0 || yy <= 0 ? NAN : xy / (std::sqrt(xx) * std::sqrt(yy)); }
};

// Of at most `part_items` floats, or pairs where y is given. Without nulls none is looked for. The bases are those of the
// whole column: some_value of its reader.
moments measure_part(const double* x, const double* y, int64_t n, bool nulls, double base_x, double base_y);
// Of any number of them, on one thread. Infinite covariances are not as the word has them.
moments measure_reals(const double* x, const double* y, int64_t n, bool nulls);
