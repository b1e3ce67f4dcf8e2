// How far vectors are from a given one, exactly.
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

enum class vector_metric : uint8_t { cosine, l2, ip }; // ip: the inner product, negated

class asked_vector {
public:
    asked_vector(const float* x, int64_t n, vector_metric metric) : items(x, x + n), metric(metric) {
        for (const double item : items) length += item * item;
        length = std::sqrt(length);
    }

    // Of as many items. A vector without a direction has the distance 1 by its cosine.
    template <class Item>
    double distance(const Item* x) const {
        if (metric == vector_metric::l2)
            return std::sqrt(sum([&](size_t i) {
                const double away = double(x[i]) - items[i];
                return away * away;
            }));
        const double product = sum([&](size_t i) { return double(x[i]) * items[i]; });
        if (metric == vector_metric::ip) return -product;
        const double lengths = length * std::sqrt(sum([&](size_t i) { return double(x[i]) * double(x[i]); }));
        return lengths == 0 ? 1 : 1 - product / lengths;
    }

private:
    template <class F>
    double sum(F&& term) const {
        constexpr size_t lanes = 8; // sums side by side
        double sums[lanes] = {};
        size_t i = 0;
        for (; i + lanes <= items.size(); i += lanes) {
            for (size_t lane = 0; lane < lanes; ++lane) sums[lane] += term(i + lane);
        }
        for (; i < items.size(); ++i) sums[0] += term(i);
        for (size_t lane = 1; lane < lanes; ++lane) sums[0] += sums[lane];
        return sums[0];
    }
    std::vector<double> items;
    double length = 0;
    vector_metric metric;
};
