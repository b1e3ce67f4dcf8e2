#include "lang/query/nearest.h"

#include <algorithm>

#include "lang/values.h"
#include "ops/plan/plan.h"
#include "ops/rows/column.h"
#include "vec/sym.h"

namespace {

constexpr int64_t usual_count = 10, usual_breadth = 50, columns_max = 255;

bool is_count(const tal_t* x) { return x->type == -TAL_I64 || x->type == -TAL_I32; }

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

failure read_index(const talric_query& query, nearest_query* out) {
    tal_t** parts = tal_items(query.nearest);
    const ref handle = value_of(query, parts[1], "nearest (ann): failed to evaluate HNSW handle");
    if (handle.failed()) return handle.share();
    out->index = vector_index_of(handle);
    if (!out->index) return tal_error("type", "nearest (ann): first arg must be an HNSW handle (from hnsw-build)");
    if (out->index->dimension() != int64_t(out->vector.size()))
        return tal_error("length", "nearest (ann): query dim does not match index dim");
    out->breadth = usual_breadth;
    if (query.nearest->len > 3) {
        const ref given = value_of(query, parts[3], "nearest (ann): ef expression failed to evaluate");
        if (given.failed()) return given.share();
        if (!is_count(given)) return tal_error("type", "nearest (ann): ef must be an integer atom");
        out->breadth = whole_number(given);
    }
    return {};
}

failure read_column(const talric_query& query, nearest_query* out) {
    tal_t** parts = tal_items(query.nearest);
    if (parts[1]->type != -TAL_SYM)
        return tal_error("type", "nearest (knn): first arg must be an unquoted column name");
    out->column = parts[1]->i64;
    if (query.nearest->len == 3 || parts[3]->type != -TAL_SYM) return {};
    const std::string_view name = tal_sym_text(parts[3]->i64);
    if (name == "l2") out->metric = vector_metric::l2;
    else if (name == "ip") out->metric = vector_metric::ip;
    else if (name != "cosine") return tal_error("domain", "nearest (knn): metric must be 'cosine, 'l2, or 'ip");
    return {};
}

} // namespace

ref select_nearest(const talric_query& query, const query_rows& rows) {
    const tal_t* form = query.nearest;
    if (form->type != TAL_LIST || form->len < 3)
        return tal_error("domain", "nearest: expected (ann <handle> <query> [ef]) or (knn <col> <query> [metric])");
    const tal_t* way = tal_items(form)[0];
    if (way->type != -TAL_SYM) return tal_error("domain", "nearest: first element must be the symbol `ann` or `knn`");
    nearest_query wanted{.k = usual_count};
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
    if (failure problem = (name == "ann" ? read_index : read_column)(query, &wanted)) return problem;
    if (query.outputs.empty() && tal_table_ncols(rows.table) > columns_max)
        return tal_error("limit", "nearest: implicit projection exceeds 255 source columns - specify output columns "
                                  "explicitly");
    plan steps;
    return steps.run(steps.nearest(steps.table(rows.table, rows.rows()), std::move(wanted)));
}
