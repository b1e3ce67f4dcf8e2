// `mmu`, `inv` and `lsq`: a matrix is a list of float vectors of one length, its rows.
#include <algorithm>

#include "ops/totals/matrix.h"
#include "qlang/ops/matrix_words.h"
#include "qlang/values/type_letters.h"
#include "runtime/interrupt.h"

namespace {

// A ragged list has float vectors of different lengths. It is kept apart from other so that the
// words can answer with a length error and not a type error.
enum class shape { other, ragged, vector, rows };

// A row that is no float vector decides at once, even behind rows of different lengths, so a wrong
// type comes before a wrong length. An empty list is other, as it has no first row to measure.
shape shape_of(const tal_t* x) {
    if (x->type == TAL_F64) return shape::vector;
    if (x->type != TAL_LIST || x->len == 0) return shape::other;
    bool ragged = false;
    for (int64_t i = 0; i < x->len; ++i) {
        const tal_t* row = tal_items(x)[i];
        if (!row || row->type != TAL_F64) return shape::other;
        ragged |= row->len != tal_items(x)[0]->len;
    }
    return ragged ? shape::ragged : shape::rows;
}

// A vector is one row.
matrix read(const tal_t* x) {
    if (x->type == TAL_F64) {
        matrix m(1, x->len);
        std::copy_n(tal_data<double>(x), x->len, m.row(0));
        return m;
    }
    // The first row's length is used for all rows, so shape_of must have answered rows before; a
    // shorter row would be read beyond its end.
    matrix m(x->len, tal_items(x)[0]->len);
    for (int64_t r = 0; r < m.rows; ++r) std::copy_n(tal_data<double>(tal_items(x)[r]), m.columns, m.row(r));
    return m;
}

ref row_of(const matrix& m, int64_t r) {
    ref out = tal_vec_from_raw(TAL_F64, m.row(r), m.columns);
    // The items are copied raw, so the vector has to be searched for nulls afterwards to have its
    // mark right.
    if (!out.failed()) tal_vec_mark_nulls(out);
    return out;
}

ref rows_of(const matrix& m) {
    ref out = tal_list_new(m.rows);
    for (int64_t r = 0; r < m.rows && !out.failed(); ++r) {
        ref row = row_of(m, r);
        out = row.failed() ? std::move(row) : tal_list_push(std::move(out), std::move(row));
    }
    return out;
}

// The interrupt is asked first, so that work broken off is reported as stopped and not as a matrix
// without a solution.
ref solution(bool solved, const matrix& m) {
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    return solved ? rows_of(m) : q_err(Q_ERR_DOMAIN);
}

} // namespace

ref q_mmu(tal_t* x, tal_t* y) {
    const shape left = shape_of(x), right = shape_of(y);
    if (left == shape::other || right == shape::other) return q_err(Q_ERR_TYPE);
    if (left == shape::ragged || right == shape::ragged) return q_err(Q_ERR_LENGTH);
    const matrix a = read(x);
    matrix b = read(y);
    // A vector is read as one row, so on the right it is turned into a column. A 2x3 matrix with a
    // vector of 3 gives 2x1, which is turned back into one row of 2 below; two vectors give an
    // atom.
    if (right == shape::vector) b = transposed(b);
    if (a.columns != b.rows || a.columns == 0) return q_err(Q_ERR_LENGTH);
    const matrix out = product(a, b);
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    if (left == shape::vector) return right == shape::vector ? tal_f64(out.items[0]) : row_of(out, 0);
    return right == shape::vector ? row_of(transposed(out), 0) : rows_of(out);
}

ref q_inv(tal_t* x) {
    const shape kind = shape_of(x);
    if (kind == shape::other || kind == shape::vector) return q_err(Q_ERR_TYPE);
    // Ragged lists are refused first, so the first row's length stands for all, and comparing it
    // with the number of rows tells whether the matrix is square.
    if (kind == shape::ragged || x->len != tal_items(x)[0]->len) return q_err(Q_ERR_LENGTH);
    matrix out(0, 0);
    const bool solved = inverse(read(x), &out);
    return solution(solved, out);
}

// Both sides must be matrices, a single vector is a type error. They have to agree in columns, not
// in rows: 2x5 goes with 3x5.
ref q_lsq(tal_t* x, tal_t* y) {
    const shape left = shape_of(x), right = shape_of(y);
    for (shape kind : {left, right}) {
        if (kind == shape::other || kind == shape::vector) return q_err(Q_ERR_TYPE);
    }
    if (left == shape::ragged || right == shape::ragged) return q_err(Q_ERR_LENGTH);
    const matrix a = read(x), b = read(y);
    if (a.columns != b.columns || a.columns == 0) return q_err(Q_ERR_LENGTH);
    matrix out(0, 0);
    const bool solved = least_squares(a, b, &out);
    return solution(solved, out);
}
