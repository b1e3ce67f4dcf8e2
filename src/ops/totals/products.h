// The product of a few thousand numbers, on four ways side by side: floats have the same bits however they come.
#pragma once

#include <type_traits>

#include "vec/types.h"

template <class T>
class product_of_items {
public:
    using number = std::conditional_t<T::is_float, double, uint64_t>;

    explicit product_of_items(int64_t before = 0) : count(before) {} // so many, which count for nothing

    void add(typename T::item x) { way[count++ & 3] *= T::is_null(x) ? number{1} : number(x); }
    void add(const typename T::item* x, int64_t n) {
        for (int64_t i = 0; i < n; ++i) add(x[i]);
    }
    int64_t items() const { return count; }
    number value() const { return (way[0] * way[1]) * (way[2] * way[3]); }

private:
    number way[4] = {1, 1, 1, 1};
    int64_t count;
};
