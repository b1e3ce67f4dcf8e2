/*
 * Gets a covariance in steps over whole columns: both operands become float columns with shared
 * nulls, their means are taken, and the mean of the products of distances is turned into the
 * result. A failure at one step is handed on as the result instead of running the next.
 */
#include "ops/totals/covariance.h"

#include "ops/rows/fill.h"
#include "ops/totals/real_reader.h"
#include "ops/totals/reduce.h"
#include "ops/totals/totals.h"

ref paired_items(tal_t* x, tal_t* y) {
    const auto is_plain = [](const tal_t* v) { return !operand::of(v).nulls; };
    real_reader items(x), others(y);
    items.read_distances(x->len);
    constexpr double far = 1 << 20; // from 0: means would lose digits there
    double base = items.some_value(x->len);
    // A base below 2^20 in size is dropped, so ordinary columns keep their values. From 2000000,
    // an item 2000003 is written as 3.
    if (std::fabs(base) < far) base = 0;
    if (x->type == TAL_F64 && is_plain(y) && !base) return share(x);
    return make_items(TAL_F64, tal_is_atom(x) ? (tal_is_atom(y) ? 1 : y->len) : x->len,
                      [&](char* out, int64_t start, int64_t end) {
                          bool nulls = false;
                          double left[part_items], right[part_items];
                          for (int64_t i = start; i < end; i += part_items) {
                              const int64_t n = std::min(part_items, end - i);
                              const double *a = items.read(i, n, left), *b = others.read(i, n, right);
                              for (int64_t k = 0; k < n; ++k) {
                                  // A missing b gives null here and a missing a stays NaN through
                                  // the subtraction, so the two calls with swapped operands put
                                  // nulls in the same rows.
                                  const double item = b[k] == b[k] ? a[k] - base : type_row<TAL_F64>::null();
                                  reinterpret_cast<double*>(out)[i + k] = item;
                                  nulls |= item != item;
                              }
                          }
                          return nulls;
                      });
}

ref products_of_distances(const tal_t* x, const tal_t* y, const pair_of_means* off, const uint32_t* group) {
    const double *a = tal_data<double>(x), *b = tal_data<double>(y);
    return make_items(TAL_F64, x->len, [=](char* out, int64_t start, int64_t end) {
        double* to = reinterpret_cast<double*>(out);
        const auto write = [&](auto off_at) {
            int64_t nulls = 0;
            for (int64_t i = start; i < end; ++i) {
                const pair_of_means m = off_at(i);
                const double product = (a[i] - m.x) * (b[i] - m.y);
                to[i] = product == product ? product : type_row<TAL_F64>::null();
                nulls += product != product;
            }
            return nulls != 0;
        };
        // The choice is made once per stretch, so the loop over rows does not test `group`.
        return group ? write([=](int64_t i) { return off[group[i]]; }) : write([m = *off](int64_t) { return m; });
    });
}

static ref covariance(tal_t* x, tal_t* y, bool sample) {
    const auto fits = [](const tal_t* v) {
        return tal_is_atom(v) ? is_measurable(int8_t(-v->type)) : tal_is_vector(v) && is_measurable(v->type);
    };
    if (!fits(x) || !fits(y) || (!tal_is_atom(x) && !tal_is_atom(y) && x->len != y->len)) return tal_null();
    const ref a = paired_items(x, y), b = paired_items(y, x);
    const ref mean_a = a.failed() ? a.share() : avg_fn(a), mean_b = b.failed() ? b.share() : avg_fn(b);
    if (mean_a.failed() || mean_b.failed()) return mean_a.failed() ? mean_a.share() : mean_b.share();
    const pair_of_means means{mean_a->f64, mean_b->f64};
    // If a mean is infinite or NaN, 0 is taken off both sides, and `means.covariance` then
    // subtracts the product of the means instead. Both must judge the same `means`.
    const pair_of_means off = means.taken_off();
    const ref products = products_of_distances(a, b, &off, nullptr);
    const ref mean = products.failed() ? products.share() : avg_fn(products);
    if (mean.failed()) return mean.share();
    // Nulls stand in the same rows of a and b, so counting in a is enough. The sample form scales
    // by known / (known - 1): a mean product of 3 over 4 rows gives 4.
    int64_t known = a->len;
    for (int64_t i = 0; tal_may_have_nulls(a) && i < a->len; ++i) known -= std::isnan(tal_data<double>(a)[i]);
    return real_atom(means.covariance(mean->f64, double(known), sample));
}

ref cov_fn(tal_t* x, tal_t* y) { return covariance(x, y, false); }
ref scov_fn(tal_t* x, tal_t* y) { return covariance(x, y, true); }
