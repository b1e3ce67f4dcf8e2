#include "lang/query/nearest.h"

#include <algorithm>

#include "ops/index/nearest.h"
#include "ops/rows/column.h"
#include "vec/sym.h"

namespace {

constexpr int64_t usual_count = 10, usual_breadth = 50, columns_max = 255;

bool is_count(const tal_t* x) { return x->type == -TAL_I64 || x->type == -TAL_I32; }
int64_t count_of(const tal_t* x) { return x->type == -TAL_I64 ? x->i64 : x->i32; }

// A form's value; without one, `complaint`.
ref value_of(const talric_query& query, tal_t* form, const char* complaint) {
    ref value = query.eval(form);
    return !value.failed() && tal_is_null(value) ? tal_error("domain", "%s", complaint) : std::move(value);
}

failure read_vector(const talric_query& query, tal_t* form, std::vector<float>* out) {
    const ref value = value_of(query, form, "nearest: failed to evaluate query vector");
    if (value.failed()) return value.share();
    if (value->type != TAL_I32 && value->type != TAL_I64 && value->type != TAL_F32 && value->type != TAL_F64)
        return tal_error("type", "nearest: query must be a numeric vector");
    if (value->len == 0) return tal_error("length", "nearest: query vector is empty");
    const column_view items(value);
    for (int64_t i = 0; i < value->len; ++i) out->push_back(float(items.real(i)));
    return {};
}

failure search_index(const talric_query& query, const query_rows& rows, const std::vector<float>& vector, int64_t k,
                     std::vector<neighbour>* out) {
    tal_t** parts = tal_items(query.nearest);
    const ref handle = value_of(query, parts[1], "nearest (ann): failed to evaluate HNSW handle");
    if (handle.failed()) return handle.share();
    const auto index = vector_index_of(handle);
    if (!index) return tal_error("type", "nearest (ann): first arg must be an HNSW handle (from hnsw-build)");
    if (index->dimension() != int64_t(vector.size()))
        return tal_error("length", "nearest (ann): query dim does not match index dim");
    int64_t breadth = usual_breadth;
    if (query.nearest->len > 3) {
        const ref given = value_of(query, parts[3], "nearest (ann): ef expression failed to evaluate");
        if (given.failed()) return given.share();
        if (!is_count(given)) return tal_error("type", "nearest (ann): ef must be an integer atom");
        breadth = count_of(given);
    }
    *out = index->search(vector.data(), k, std::max(breadth, k), rows.rows());
    return {};
}

failure search_column(const talric_query& query, const query_rows& rows, const std::vector<float>& vector, int64_t k,
                      std::vector<neighbour>* out) {
    tal_t** parts = tal_items(query.nearest);
    if (parts[1]->type != -TAL_SYM)
        return tal_error("type", "nearest (knn): first arg must be an unquoted column name");
    vector_metric metric = vector_metric::cosine;
    if (query.nearest->len > 3 && parts[3]->type == -TAL_SYM) {
        const std::string_view name = tal_sym_text(parts[3]->i64);
        if (name == "l2") metric = vector_metric::l2;
        else if (name == "ip") metric = vector_metric::ip;
        else if (name != "cosine") return tal_error("domain", "nearest (knn): metric must be 'cosine, 'l2, or 'ip");
    }
    const tal_t* column = tal_table_get_col(rows.table, parts[1]->i64);
    if (rows.count() == 0) return {};
    return column ? find_nearest(column, vector, metric, k, rows.rows(), out) : failure(tal_error("name", nullptr));
}

} // namespace

ref select_nearest(const talric_query& query, const query_rows& rows) {
    const tal_t* form = query.nearest;
    if (form->type != TAL_LIST || form->len < 3)
        return tal_error("domain", "nearest: expected (ann <handle> <query> [ef]) or (knn <col> <query> [metric])");
    const tal_t* way = tal_items(form)[0];
    if (way->type != -TAL_SYM) return tal_error("domain", "nearest: first element must be the symbol `ann` or `knn`");
    int64_t k = usual_count;
    if (query.take) {
        const ref given = value_of(query, query.take, "nearest: failed to evaluate `take:`");
        if (given.failed()) return given.share();
        if (!is_count(given)) return tal_error("type", "nearest: take must be an integer atom");
        k = count_of(given);
        if (k < 1) return tal_error("domain", "nearest: take must be positive");
    }
    std::vector<float> vector;
    if (failure problem = read_vector(query, tal_items(form)[2], &vector)) return problem;
    std::vector<neighbour> found;
    const std::string_view name = tal_sym_text(way->i64);
    if (name != "ann" && name != "knn")
        return tal_error("domain", "nearest: expected `ann` or `knn` as the first element");
    if (failure problem = (name == "ann" ? search_index : search_column)(query, rows, vector, k, &found))
        return problem;

    const int64_t columns = tal_table_ncols(rows.table), n = int64_t(found.size());
    if (query.outputs.empty() && columns > columns_max)
        return tal_error("limit", "nearest: implicit projection exceeds 255 source columns - specify output columns "
                                  "explicitly");
    std::vector<int64_t> places;
    const ref distances = tal_vec_of_len(TAL_F64, n);
    if (distances.failed()) return distances.share();
    for (const neighbour& x : found) {
        tal_data<double>(distances)[places.size()] = x.distance;
        places.push_back(x.row);
    }
    ref out = gather(rows.table, places.data(), n);
    return out.failed() ? std::move(out) : tal_table_add_col(std::move(out), tal_sym_intern("_dist"), distances);
}
