// Matrices of floats in rows, one after another: products, inverses and least squares.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct matrix {
    matrix(int64_t rows, int64_t columns) : rows(rows), columns(columns), items(size_t(rows * columns)) {}
    int64_t rows, columns;
    std::vector<double> items;

    double* row(int64_t r) { return items.data() + r * columns; }
    const double* row(int64_t r) const { return items.data() + r * columns; }
};

matrix transposed(const matrix& a);
// Each item is the sum of its products from left to right, on any number of threads.
matrix product(const matrix& a, const matrix& b);
bool inverse(matrix a, matrix* out); // false when a column has nothing left to divide by
// out where x is nearest to out * y; false where nothing but rounding is left of a row of y beside those before it
bool least_squares(const matrix& x, const matrix& y, matrix* out);
