/*
 * Turns the `nearest` form of a select into a step of its plan, and builds the indexes that `ann`
 * forms search. add_nearest fills one nearest_query in a fixed order: the count from `take`, the
 * query vector, then either index and breadth or column and metric. The filled request moves into
 * the plan, and the table that stands for the rows gains a `_dist` column. Separately, the build
 * function copies a list of numeric vectors into one flat array of floats and wraps the finished
 * index in a handle. Bad input comes back as an error value, which callers pass on at once.
 */
#include "lang/query/nearest.h"

#include <algorithm>

#include "lang/values.h"
#include "ops/plan/plan.h"
#include "ops/rows/column.h"
#include "vec/sym.h"

namespace {

// The first two stand in for what the query leaves out: the count without `take`, and the breadth
// of an `ann` form of three items.
constexpr int64_t usual_count = 10, usual_breadth = 50, columns_max = 255;

// Negative types are atoms, so a vector that holds a single integer is refused.
bool is_count(const tal_t* x) { return x->type == -TAL_I64 || x->type == -TAL_I32; }

// A form's value; without one, `complaint`.
ref value_of(const talric_query& query, tal_t* form, const char* complaint) {
    // An error of the evaluation goes through unchanged and only a null result becomes the
    // complaint, so callers need to test nothing but failed().
    ref value = query.eval(form);
    return !value.failed() && tal_is_null(value) ? tal_error("domain", "%s", complaint) : std::move(value);
}

failure read_vector(const talric_query& query, tal_t* form, std::vector<float>* out) {
    const ref value = value_of(query, form, "nearest: failed to evaluate query vector");
    if (value.failed()) return value.share();
    if (value->type != TAL_I32 && value->type != TAL_I64 && value->type != TAL_F32 && value->type != TAL_F64)
        return tal_error("type", "nearest: query must be a numeric vector");
    if (value->len == 0) return tal_error("length", "nearest: query vector is empty");
    // Each of the four numeric types is narrowed to float, so large integers are rounded: 16777217
    // is stored as 16777216.
    const column_view items(value);
    for (int64_t i = 0; i < value->len; ++i) out->push_back(float(items.real(i)));
    return {};
}

failure read_index(const talric_query& query, nearest_query* out) {
    tal_t** parts = tal_items(query.nearest);
    const ref handle = value_of(query, parts[1], "nearest (ann): failed to evaluate HNSW handle");
    if (handle.failed()) return handle.share();
    out->index = vector_index_of(handle);
    if (!out->index) return tal_error("type", "nearest (ann): first arg must be an HNSW handle (from hnsw-build)");
    // Needs the vector that read_vector has stored before: three numbers against an index of
    // dimension four end here.
    if (out->index->dimension() != int64_t(out->vector.size()))
        return tal_error("length", "nearest (ann): query dim does not match index dim");
    out->breadth = usual_breadth;
    // The word `ann` is item 0, so a breadth is item 3 and (ann index [1 2] 80) has a length of 4.
    if (query.nearest->len > 3) {
        const ref given = value_of(query, parts[3], "nearest (ann): ef expression failed to evaluate");
        if (given.failed()) return given.share();
        if (!is_count(given)) return tal_error("type", "nearest (ann): ef must be an integer atom");
        out->breadth = whole_number(given);
    }
    return {};
}

// 'cosine, 'l2 or 'ip.
failure read_metric(const char* word, const tal_t* given, vector_metric* out) {
    // Anything but a symbol atom matches none of the names and ends in the error below. For
    // 'cosine nothing is written, so *out must already hold that metric, as tal_hnsw_build_fn
    // arranges.
    const std::string_view name = given->type == -TAL_SYM ? tal_sym_text(given->i64) : "";
    if (name == "l2") *out = vector_metric::l2;
    else if (name == "ip") *out = vector_metric::ip;
    else if (name != "cosine") return tal_error("domain", "%s: metric must be 'cosine, 'l2, or 'ip", word);
    return {};
}

failure read_column(const talric_query& query, nearest_query* out) {
    tal_t** parts = tal_items(query.nearest);
    // The name is taken from the form as it is written, without evaluation, unlike the handle of
    // an `ann` form.
    if (parts[1]->type != -TAL_SYM)
        return tal_error("type", "nearest (knn): first arg must be an unquoted column name");
    out->column = parts[1]->i64;
    if (query.nearest->len == 3 || parts[3]->type != -TAL_SYM) return {};
    return read_metric("nearest (knn)", parts[3], &out->metric);
}

} // namespace

failure add_nearest(const talric_query& query, query_steps* rows) {
    const tal_t* form = query.nearest;
    if (form->type != TAL_LIST || form->len < 3)
        return tal_error("domain", "nearest: expected (ann <handle> <query> [ef]) or (knn <col> <query> [metric])");
    const tal_t* way = tal_items(form)[0];
    if (way->type != -TAL_SYM) return tal_error("domain", "nearest: first element must be the symbol `ann` or `knn`");
    nearest_query wanted{.k = usual_count};
    // Here `take` is the number of neighbours and not a cut of the result, so it has to be one
    // positive integer; query_order::open leaves it alone when there is a `nearest`.
    if (query.take) {
        const ref given = value_of(query, query.take, "nearest: failed to evaluate `take:`");
        if (given.failed()) return given.share();
        if (!is_count(given)) return tal_error("type", "nearest: take must be an integer atom");
        wanted.k = whole_number(given);
        if (wanted.k < 1) return tal_error("domain", "nearest: take must be positive");
    }
    if (failure problem = read_vector(query, tal_items(form)[2], &wanted.vector)) return problem;
    const std::string_view name = tal_sym_text(way->i64);
    if (name != "ann" && name != "knn")
        return tal_error("domain", "nearest: expected `ann` or `knn` as the first element");
    // Both readers have one signature, so the word only picks which of them is called.
    if (failure problem = (name == "ann" ? read_index : read_column)(query, &wanted)) return problem;
    // Without named outputs the source columns are the result. The count is made before `_dist` is
    // added: 255 columns pass, 256 do not.
    if (query.outputs.empty() && tal_table_ncols(rows->table) > columns_max)
        return tal_error("limit", "nearest: implicit projection exceeds 255 source columns - specify output columns "
                                  "explicitly");
    rows->rows = rows->steps.nearest(rows->rows, std::move(wanted));
    const ref none = tal_vec_new(TAL_F64, 0);
    // From here on the table only describes the rows. Its slices of length zero keep the column
    // names for later clauses to find, while the rows themselves come from the plan step; `_dist`
    // joins them as an empty column of floats.
    ref columns = map_columns(rows->table, [](tal_t* column) { return tal_vec_slice(column, 0, 0); });
    if (columns.failed()) return columns;
    return replace(rows->table, tal_table_add_col(std::move(columns), tal_sym_intern("_dist"), none));
}

// `ann` and `knn` where somebody calls them.
ref tal_nearest_word(tal_t**, int64_t) {
    return tal_error("domain", "ann and knn say in `nearest:` what a query looks for, as in (select {from: t nearest: "
                               "(ann index [1 2]) take: 3})");
}

// (hnsw-build vectors ['l2 [links [breadth]]]): an index for `(ann index query)`, of a column of vectors.
ref tal_hnsw_build_fn(tal_t** args, int64_t n) {
    if (n < 1 || n > 4)
        return tal_error("arity", "hnsw-build: expects a column of vectors, and perhaps metric, links and breadth");
    const tal_t* column = args[0];
    if (column->type != TAL_LIST || column->len == 0)
        return tal_error("type", "hnsw-build: expected a column of vectors, got %s", type_name(column));
    vector_metric metric = vector_metric::cosine;
    if (n > 1) {
        if (failure problem = read_metric("hnsw-build", args[1], &metric)) return problem;
    }
    // Argument 2 lands in sizes[0] and argument 3 in sizes[1]; whichever is not given keeps its
    // default.
    int64_t sizes[] = {16, 200}; // links, breadth
    for (int64_t i = 2; i < n; ++i) {
        if (!is_count(args[i])) return tal_error("type", "hnsw-build: links and breadth must be integers");
        sizes[i - 2] = whole_number(args[i]);
        if (sizes[i - 2] < 1 || sizes[i - 2] > 4096)
            return tal_error("range", "hnsw-build: links and breadth must be 1 to 4096");
    }
    // Vectors lie end to end without separators, so vector r begins at r * dimension. That is why
    // each must have the same length.
    std::vector<float> all;
    int64_t dimension = 0;
    for (const tal_t* vector : items<tal_t*>(const_cast<tal_t*>(column))) {
        if (vector->type != TAL_I32 && vector->type != TAL_I64 && vector->type != TAL_F32 && vector->type != TAL_F64)
            return tal_error("type", "hnsw-build: expected a numeric vector in each row, got %s", type_name(vector));
        // The first vector sets the dimension. If it is empty the dimension stays 0 and the next
        // test refuses it; after a first vector of 3 numbers, one of 2 is refused as well.
        if (dimension == 0) dimension = vector->len;
        if (vector->len != dimension || dimension == 0)
            return tal_error("length", "hnsw-build: vectors of %lld and %lld numbers", (long long)dimension,
                             (long long)vector->len);
        const column_view numbers(vector);
        for (int64_t i = 0; i < dimension; ++i) all.push_back(float(numbers.real(i)));
    }
    std::shared_ptr<const vector_index> index =
        vector_index::build(all.data(), column->len, int(dimension), metric, int(sizes[0]), int(sizes[1]));
    // A null index means that the build was interrupted, and is told as a cancellation.
    return index ? vector_index_handle(std::move(index)) : tal_error("cancel", "interrupted");
}
