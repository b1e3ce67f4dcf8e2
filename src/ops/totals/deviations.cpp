// Variance, deviation, correlation, weighted means and medians. All read numbers as floats, a block at a
// time, and carry means with the squared distances from them: sums of squares would lose every digit
// of values that lie far from 0.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "ops/items/kernels.h"
#include "ops/rows/fill.h"
#include "ops/totals/middle.h"
#include "ops/totals/moments.h"
#include "ops/totals/real_reader.h"
#include "ops/totals/real_total.h"
#include "ops/totals/reduce.h"
#include "ops/totals/totals.h"
#include "ops/totals/whole_sums.h"

namespace {

// Means and distances are taken from a base, near which they have all their digits.
template <bool Pairs, bool Nulls>
FOR_EACH_PROCESSOR moments measure(const double* x, const double* y, int64_t n, double base_x, double base_y) {
    // Without Nulls this is constantly true and the test vanishes from the loops. A pair counts
    // when both sides have a value, and `&` joins the two tests without a branch.
    auto there = [=](int64_t i) { return !Nulls || (Pairs ? (x[i] == x[i]) & (y[i] == y[i]) : x[i] == x[i]); };
    auto total = [=](auto f) __attribute__((always_inline)) {
        return sum_up(n, [=](int64_t i) { return there(i) ? f(i) : 0.0; });
    };
    moments m;
    m.n = Nulls ? total([](int64_t) { return 1.0; }) : double(n);
    // With every item missing, the means below would divide by 0.
    if (m.n == 0) return m;
    // Distances are taken from the floats next to the means; how far those are away is known, too.
    m.mean_x = total([=](int64_t i) { return x[i] - base_x; }) / m.n;
    // `middle_x` is rounded, so it can differ slightly from the mean; `off_x` recovers that
    // difference from the parts it was added from. The order of these operations matters, as
    // regrouping them could lose it.
    const double middle_x = base_x + m.mean_x, off_x = base_x - middle_x + m.mean_x;
    // Squares taken around a point beside the mean are too large by n times the squared offset.
    // For 1 and 3 measured from 2.5 the squares add up to 2.5; the offset is -0.5, so 2 * 0.25
    // comes off and leaves 2, as around the mean itself.
    m.xx = total([=](int64_t i) { return (x[i] - middle_x) * (x[i] - middle_x); }) - m.n * off_x * off_x;
    if constexpr (Pairs) {
        m.mean_y = total([=](int64_t i) { return y[i] - base_y; }) / m.n;
        const double middle_y = base_y + m.mean_y, off_y = base_y - middle_y + m.mean_y;
        m.yy = total([=](int64_t i) { return (y[i] - middle_y) * (y[i] - middle_y); }) - m.n * off_y * off_y;
        // The same correction for products, with one offset from each side.
        m.xy = total([=](int64_t i) { return (x[i] - middle_x) * (y[i] - middle_y); }) - m.n * off_x * off_y;
    }
    return m;
}

} // namespace

// Picks the loop for one part: a null `y` means a single column. The means in the result are
// counted from the bases, so parts that are to be merged must all be measured with the same bases.
moments measure_part(const double* x, const double* y, int64_t n, bool nulls, double base_x, double base_y) {
    if (y) return nulls ? measure<true, true>(x, y, n, base_x, base_y) : measure<true, false>(x, y, n, base_x, base_y);
    return nulls ? measure<false, true>(x, y, n, base_x, 0) : measure<false, false>(x, y, n, base_x, 0);
}

moments measure_reals(const double* x, const double* y, int64_t n, bool nulls) {
    // The first finite value in the first part serves as base, or 0 if there is none. An infinity
    // or NaN as base would spoil every distance.
    const auto base = [n](const double* all) {
        const double* const end = all + std::min(n, part_items);
        const double* const found = std::find_if(all, end, [](double v) { return std::isfinite(v); });
        return found == end ? 0 : *found;
    };
    // One finite item is its own base and its own mean, so no distance is left to measure and just
    // the count is set.
    if (n == 1 && std::isfinite(*x) && (!y || std::isfinite(*y))) return {.n = 1};
    const double base_x = base(x), base_y = y ? base(y) : 0;
    moments all;
    for (int64_t block = 0; block < n; block += fold_items) {
        moments m;
        // Parts are merged into their block first and blocks into the whole. Merging rounds, so
        // another grouping could change the last bits of the result.
        for (int64_t i = block, end = std::min(n, block + fold_items); i < end; i += part_items)
            m.merge(measure_part(x + i, y ? y + i : nullptr, std::min(part_items, end - i), nulls, base_x, base_y));
        all.merge(m);
    }
    return all;
}

namespace {

// Of at most `part_items` whole numbers; a null stands beside nothing.
template <bool Pairs>
FOR_EACH_PROCESSOR whole_sums sum_exactly(const double* x, const double* y, int64_t n) {
    // `y` is read even without Pairs; the caller then passes `x` for it.
    const auto there = [=](int64_t i) { return (x[i] == x[i]) & (y[i] == y[i]); };
    const auto total = [=](auto f) __attribute__((always_inline)) {
        return sum_up(n, [=](int64_t i) { return there(i) ? f(i) : 0.0; });
    };
    double far = 0;
    // The largest size among the items that count, which decides below how products may be added.
    for (int64_t i = 0; i < n; ++i) far = std::max(far, there(i) ? std::max(std::fabs(x[i]), std::fabs(y[i])) : 0);
    whole_sums s;
    s.n = int64_t(total([](int64_t) { return 1.0; }));
    s.x = int64_t(total([=](int64_t i) { return x[i]; }));
    if constexpr (Pairs) s.y = int64_t(total([=](int64_t i) { return y[i]; }));
    // Below 2^21 each product is under 2^42, so 2^11 of them still add up to less than 2^53, up to
    // which a double holds every whole number.
    if (far < 0x1p21) { // then floats hold the sums of products, too
        s.xx = int64_t(total([=](int64_t i) { return x[i] * x[i]; }));
        if constexpr (Pairs) s.yy = int64_t(total([=](int64_t i) { return y[i] * y[i]; }));
        if constexpr (Pairs) s.xy = int64_t(total([=](int64_t i) { return x[i] * y[i]; }));
        return s;
    }
    for (int64_t i = 0; i < n; ++i) {
        // A null is a NaN here and has no integer value, so it is replaced before the conversion.
        // Products are formed in 64 bits, which holds squares of items up to about 3.03e9 in size;
        // `has_exact_products` has to keep out types that go beyond.
        const int64_t a = there(i) ? int64_t(x[i]) : 0, b = there(i) ? int64_t(y[i]) : 0;
        s.xx += a * a;
        if constexpr (Pairs) s.yy += b * b, s.xy += a * b;
    }
    return s;
}

// Fills `total` over `all` rows in one of two ways: exact whole sums when both types allow it,
// else moments measured from a base. One column is given as both `x` and `y`. False means that the
// fold did not run, which the callers report as out of memory.
template <bool Pairs>
bool moments_of(const tal_t* x, const tal_t* y, int64_t all, moments* total) {
    if (has_exact_products(x->type) && has_exact_products(y->type)) {
        const real_reader a(x), b(y);
        whole_sums sums;
        const bool ran = fold_blocks(all, &sums, [&](int64_t start, int64_t end) {
            double left[part_items], right[part_items];
            whole_sums s;
            for (int64_t i = start; i < end; i += part_items) {
                const int64_t n = std::min(part_items, end - i);
                const double* const p = a.read(i, n, left);
                // Without Pairs, `p` stands in for the second column, so its null test repeats the
                // first and changes nothing.
                s.merge(sum_exactly<Pairs>(p, Pairs ? b.read(i, n, right) : p, n));
            }
            return s;
        });
        *total = sums.total();
        // `total` is written even if the fold failed, so callers have to look at the answer before
        // they use it.
        return ran;
    }
    real_reader a(x), b(y);
    a.read_distances(all);
    b.read_distances(all);
    // Chosen once for all rows, before the fold: blocks measured from different bases could not be
    // merged.
    const double base_x = a.some_value(all), base_y = Pairs ? b.some_value(all) : 0;
    bool nulls = operand::of(x).nulls || operand::of(y).nulls;
    return fold_blocks(all, total, [&](int64_t start, int64_t end) {
        double left[part_items], right[part_items];
        moments m;
        for (int64_t i = start; i < end; i += part_items) {
            int64_t n = std::min(part_items, end - i);
            // A null `q` is what makes `measure_part` leave out the second column.
            const double *p = a.read(i, n, left), *q = Pairs ? b.read(i, n, right) : nullptr;
            m.merge(measure_part(p, q, n, nulls, base_x, base_y));
        }
        return m;
    });
}

// The numbers of a general list as a float vector; nulls stay in it.
ref list_numbers(const tal_t* list, const char* word) {
    ref out = tal_vec_of_len(TAL_F64, list->len);
    if (out.failed()) return out;
    for (int64_t i = 0; i < list->len; ++i) {
        tal_t* item = tal_items(list)[i];
        bool null = is_null_value(item);
        // Atoms carry the negated type of their vector, hence the sign. Nulls are let through
        // before the type is looked at, so a null of another type does not refuse the list.
        if (!null && (!tal_is_atom(item) || !is_number_or_char(-item->type))) {
            return tal_error("type", "%s: list elements must be numeric, got %s", word, tal_type_name(item->type));
        }
        // The slot itself is lent to the reader as its buffer, and the value is then copied from
        // wherever the returned pointer leads.
        tal_data<double>(out)[i] =
            null ? type_row<TAL_F64>::null() : *real_reader(item).read(0, 1, tal_data<double>(out) + i);
    }
    // Comes after the loop, when all items are in place to be looked at.
    tal_vec_mark_nulls(out);
    return out;
}

// Builds the type error for operands that `variance` and `med_fn` cannot take, worded by what was
// given: a vector of a wrong type, an atom or a type from TAL_LAMBDA on, or anything else. The
// vector message does not name the operation.
ref refuse(const char* word, const tal_t* x) {
    const char* type = tal_type_name(x->type);
    if (tal_is_vector(x)) return tal_error("type", "expects a numeric or temporal vector, got %s", type);
    if (tal_is_atom(x) || x->type >= TAL_LAMBDA)
        return tal_error("type", "%s expects a numeric atom, got %s", word, type);
    return tal_error("type", "%s expects a numeric atom, vector, or list, got %s", word, type);
}

ref variance(tal_t* x, bool sample, bool root) {
    if (tal_is_null(x)) return tal_typed_null(-TAL_F64);
    if (x->type == TAL_LIST) {
        // The copy is a float vector, so the call below cannot come back to this branch. If a list
        // item was refused, its error is returned as it is.
        ref numbers = list_numbers(x, "var/stddev");
        return numbers.failed() ? std::move(numbers) : variance(numbers, sample, root);
    }
    if (tal_is_atom(x) && (tal_atom_is_null(x) || is_number_or_char(-x->type))) {
        // A single number has no spread: the population forms answer 0, while the sample forms
        // would divide by 0 and answer null.
        return sample || tal_atom_is_null(x) ? tal_typed_null(-TAL_F64) : tal_f64(0);
    }
    if (!tal_is_vector(x) || !is_measurable(x->type)) return refuse("var/stddev", x);
    moments m;
    // The column goes in twice because `moments_of` looks at the types and nulls of both operands.
    if (!moments_of<false>(x, x, x->len, &m)) return tal_error("oom", nullptr);
    return real_atom(m.variance(sample, root));
}

// The mean of the products less that of the means: with infinities among the numbers no distance is one.
double covariance_of_infinities(const tal_t* x, const tal_t* y, int64_t all) {
    const real_reader a(x), b(y);
    double products = 0, multiplied = 0, sum_x = 0, sum_y = 0, known = 0;
    for (int64_t i = 0; i < all; ++i) {
        double left, right;
        const double p = *a.read(i, 1, &left), q = *b.read(i, 1, &right);
        if (p != p || q != q) continue;
        // Zero times infinity is NaN and is left out of the products and their count, yet both
        // numbers still enter the means.
        if (p * q == p * q) products += p * q, ++multiplied;
        sum_x += p, sum_y += q, ++known;
    }
    // For x = {inf, 1} and y = {2, -4} the products have the mean inf and the means multiply to
    // inf * -1, so the result is inf. Without any known pair, 0 / 0 makes it NaN.
    return products / multiplied - sum_x / known * (sum_y / known);
}

// Either may be an atom, which stands beside each item.
ref covariance(tal_t* x, tal_t* y, bool sample) {
    const auto fits = [](const tal_t* v) {
        return tal_is_atom(v) ? is_measurable(int8_t(-v->type)) : tal_is_vector(v) && is_measurable(v->type);
    };
    // Operands that do not fit, or columns of unequal length, give null here and not an error.
    // Atoms are exempt from the length test.
    if (!fits(x) || !fits(y) || (!tal_is_atom(x) && !tal_is_atom(y) && x->len != y->len)) return tal_null();
    // The length comes from whichever operand is a column; two atoms make one row.
    const int64_t n = !tal_is_atom(x) ? x->len : !tal_is_atom(y) ? y->len : 1;
    moments m;
    if (!moments_of<true>(x, y, n, &m)) return tal_error("oom", nullptr);
    // The function answers a mean while `m.xy` is a sum, so it is scaled by the count before
    // `m.covariance` divides again.
    if (!std::isfinite(m.xy)) m.xy = m.n * covariance_of_infinities(x, y, n);
    return real_atom(m.covariance(sample));
}

} // namespace

// The plain names var and stddev ask for the sample form, the _pop ones for the population form.
ref var_fn(tal_t* x) { return variance(x, true, false); }
ref var_pop_fn(tal_t* x) { return variance(x, false, false); }
ref stddev_fn(tal_t* x) { return variance(x, true, true); }
ref stddev_pop_fn(tal_t* x) { return variance(x, false, true); }
// Takes the same path as `stddev_pop_fn`, not `stddev_fn`: for 1 and 3 it gives 1, where the
// sample form gives about 1.414.
ref dev_fn(tal_t* x) { return variance(x, false, true); }
ref cov_fn(tal_t* x, tal_t* y) { return covariance(x, y, false); }
ref scov_fn(tal_t* x, tal_t* y) { return covariance(x, y, true); }

ref pearson_corr_fn(tal_t* x, tal_t* y) {
    // Checked in this order: shape, length, type. Unlike in `covariance`, atoms are refused, and
    // each misfit is an error instead of a null.
    if (!tal_is_vector(x) || !tal_is_vector(y)) {
        return tal_error("type", "pearson_corr expects two vectors, got %s and %s", tal_type_name(x->type),
                         tal_type_name(y->type));
    }
    if (x->len != y->len) {
        return tal_error("length", "pearson_corr: vectors must have equal length, got %lld and %lld", (long long)x->len,
                         (long long)y->len);
    }
    if (!is_number_or_char(x->type) || !is_number_or_char(y->type)) {
        // Negating a vector's type gives that of its atoms, so the message names the item type.
        return tal_error("type", "pearson_corr: numeric vectors only, got %s and %s", tal_type_name(-x->type),
                         tal_type_name(-y->type));
    }
    moments m;
    // Both are vectors of equal length by now, so the length of `x` holds for both.
    if (!moments_of<true>(x, y, x->len, &m)) return tal_error("oom", nullptr);
    return real_atom(m.correlation());
}

namespace {

// Weights that have a value, and what they weigh; 0 where either is missing, or 0 is to be weighed infinitely.
class weighing {
    real_reader weights, values;
    static double product(double a, double b) {
        // The one test covers a missing weight, a missing value and zero times infinity, as each
        // makes the product NaN.
        const double both = a * b;
        return both == both ? both : 0;
    }

public:
    weighing(const tal_t* w, const tal_t* x) : weights(w), values(x) {}
    void read(int64_t start, int64_t n, double* weight, double* weighted) const {
        double left[part_items], right[part_items];
        const double *a = weights.read(start, n, left), *b = values.read(start, n, right);
        for (int64_t i = 0; i < n; ++i) {
            // A weight whose value is missing must not count in the divisor either. Weights {1, 2,
            // 3} beside {10, null, 20} are read as {1, 0, 3} and weigh {10, 0, 60}, so the mean is
            // 70 / 4 = 17.5.
            const bool there = (a[i] == a[i]) & (b[i] == b[i]);
            weight[i] = there ? a[i] : 0;
            weighted[i] = product(a[i], b[i]);
        }
    }
    // Only what they weigh. Answers whether none is missing and no weight is above the limit.
    bool read(int64_t start, int64_t n, double* weighted, double limit) const {
        double left[part_items], right[part_items];
        const double *a = weights.read(start, n, left), *b = values.read(start, n, right);
        uint64_t odd = 0;
        for (int64_t i = 0; i < n; ++i) {
            // Written as a negated `<=` so that a NaN weight is caught together with one above the
            // limit. The findings are gathered and not acted on at once, so `weighted` is filled
            // to its end whatever the answer.
            odd |= uint64_t(!(std::fabs(a[i]) <= limit)) | uint64_t(b[i] != b[i]);
            weighted[i] = product(a[i], b[i]);
        }
        return !odd;
    }
};

double weighted_mean(double weight, double weighted) {
    // A total weight of 0, as from no rows or from missing ones alone, gives null. The line after
    // also turns a NaN, such as inf / inf, into the null of the type.
    const double mean = weight == 0 ? type_row<TAL_F64>::null() : weighted / weight;
    return mean == mean ? mean : type_row<TAL_F64>::null();
}

} // namespace

ref wavg_fn(tal_t* weights, tal_t* x) {
    // Atoms pass here whatever their type; the condition below then tests them with
    // `is_measurable`, which vectors are not asked.
    auto fits = [](const tal_t* v) { return tal_is_atom(v) || (tal_is_vector(v) && is_number_or_char(v->type)); };
    if (!fits(weights) || !fits(x) || (tal_is_atom(weights) && !is_measurable(-weights->type)) ||
        (tal_is_atom(x) && !is_measurable(-x->type))) {
        return tal_error("type", "wavg expects numbers, got %s and %s", tal_type_name(weights->type),
                         tal_type_name(x->type));
    }
    bool one = tal_is_atom(weights), other = tal_is_atom(x);
    if (!one && !other && weights->len != x->len) return tal_error("length", nullptr);
    // Both sums travel together through the fold, so that they cover the same rows.
    struct totals {
        real_total weighted, weight;
        void merge(const totals& t) { weighted.merge(t.weighted), weight.merge(t.weight); }
    } total;
    const weighing pairs(weights, x);
    // Two atoms make one row; otherwise the column gives the number of rows and an atom is read
    // beside each of them.
    bool ran = fold_blocks(one && other ? 1
                           : one        ? x->len
                                        : weights->len,
                           &total, [&](int64_t start, int64_t end) {
                               double weight[part_items], weighted[part_items];
                               totals t;
                               for (int64_t i = start; i < end; i += part_items) {
                                   const int64_t n = std::min(part_items, end - i);
                                   pairs.read(i, n, weight, weighted);
                                   // Each part is totalled by itself and then merged, for values
                                   // and weights alike.
                                   t.merge({total_of_reals(weighted, n), total_of_reals(weight, n)});
                               }
                               return t;
                           });
    return ran ? tal_f64(weighted_mean(total.weight.value(), total.weighted.value())) : tal_error("oom", nullptr);
}

// Prepares a weighted mean as two columns to be summed: the products go to `weighted`, and the
// weights that belong to them are returned. No answer at all means that the operands are not two
// number vectors of equal length; a failed ref inside the answer means that a column could not be
// made.
std::optional<ref> weigh_items(tal_t* weights, tal_t* x, ref* weighted) {
    const bool numbers =
        tal_is_vector(weights) && tal_is_vector(x) && is_number_or_char(weights->type) && is_number_or_char(x->type);
    if (!numbers || weights->len != x->len) return std::nullopt;
    const weighing pairs(weights, x);
    // The weights may be added up as they are while their sum is exact, or a float.
    const int8_t type = weights->type;
    // No weight may exceed this divided by the number of rows, so that their sum stays within it.
    // With 1000 rows of TAL_I64 the limit for one weight is 2^53 / 1000, about 9.007e12. For
    // TAL_F64 it is infinite, so just missing items matter.
    const double most = type == TAL_F64 ? HUGE_VAL : type == TAL_I64 ? double(int64_t{1} << 53) : double(INT32_MAX);
    // TAL_F32 weights start out as not plain, so they are rewritten as doubles whatever they hold.
    std::atomic<bool> plain = type != TAL_F32;
    *weighted = make_items(TAL_F64, x->len, [&](char* out, int64_t start, int64_t end) {
        bool all = true;
        // The stretch is given up at the first part that does not fit, as the second pass will
        // write all products again.
        for (int64_t i = start; i < end && all; i += part_items) {
            all =
                pairs.read(i, std::min(part_items, end - i), reinterpret_cast<double*>(out) + i, most / double(x->len));
        }
        // The flag only ever turns from true to false and is read after `make_items` has returned,
        // so no stronger order is needed.
        if (!all) plain.store(false, std::memory_order_relaxed);
        return false;
    });
    if (weighted->failed()) return weighted->share();
    // Every part passed, so no weight lacks its value, all products are written and the weights
    // can be shared without a copy.
    if (plain) return share(weights);
    double* products = tal_data<double>(*weighted);
    return make_items(TAL_F64, x->len, [&](char* out, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; i += part_items) {
            // Writes the weights, with 0 where a pair is incomplete, and fills the products once
            // more, including those that the first pass skipped.
            pairs.read(i, std::min(part_items, end - i), reinterpret_cast<double*>(out) + i, products + i);
        }
        return false;
    });
}

// Divides two columns of totals row by row. `weighted` has to hold doubles, as it is read
// directly, while the weights go through a reader because `weigh_items` may have handed on their
// own type.
ref weighted_means(const tal_t* weights, const tal_t* weighted) {
    const real_reader totals(weights);
    const double* x = tal_data<double>(weighted);
    return make_items(TAL_F64, weights->len, [&](char* out, int64_t start, int64_t end) {
        bool nulls = false;
        double block[part_items];
        for (int64_t i = start; i < end; i += part_items) {
            const int64_t n = std::min(part_items, end - i);
            const double* w = totals.read(i, n, block);
            for (int64_t k = 0; k < n; ++k) {
                const double mean = weighted_mean(w[k], x[i + k]);
                reinterpret_cast<double*>(out)[i + k] = mean;
                // NaN is the one value unequal to itself, so this notes whether the stretch wrote
                // a null.
                nulls |= mean != mean;
            }
        }
        return nulls;
    });
}

// ---- medians ----

ref med_fn(tal_t* x) {
    if (is_null_value(x)) return tal_typed_null(-TAL_F64);
    // The median of one number is the number, which `avg_fn` gives as well.
    if (tal_is_atom(x) && is_number_or_char(-x->type)) return avg_fn(x);
    if (x->type == TAL_LIST) {
        // As in `variance`, the list becomes a float vector and the function calls itself once
        // more with it.
        ref numbers = list_numbers(x, "med");
        return numbers.failed() ? std::move(numbers) : med_fn(numbers);
    }
    if (!tal_is_vector(x) || !is_measurable(x->type)) return refuse("med", x);
    return median(x, false);
}

// Differs from `med_fn` in the flag given to `median` and in what it refuses: lists and atoms are
// not taken, and a misfit gives null instead of a type error.
ref middle_fn(tal_t* x) { return tal_is_vector(x) && is_measurable(x->type) ? median(x, true) : tal_null(); }
