// The sort index: the rows of a vector in ascending order of their items.
#include <algorithm>

#include "ops/index/kinds.h"
#include "ops/order/sort.h"

namespace {

// A bare pointer that holds a reference, handed over by build.
struct sort_data {
    tal_t* rows; // a long vector
};

ref build(tal_t* v) {
    ref rows = sort_indices(&v, nullptr, nullptr, 1, v->len);
    if (rows.failed()) return rows;
    // Made with a null pointer first: if this fails, the ref still owns the rows and frees them.
    // Only a finished index takes them over.
    ref index = new_index(index_kind::sort, 1, v->len, sort_data{nullptr});
    if (!index.failed()) index_data<sort_data>(index).rows = rows.detach();
    return index;
}

// Equal items stand together, the first row in front.
std::optional<ref> first_rows(const tal_t* v) {
    const tal_t* order = index_order(v);
    const int64_t* row = tal_data<int64_t>(order);
    ref out = tal_vec_new(TAL_I64, v->len);
    if (out.failed()) return out;
    int64_t* first = tal_data<int64_t>(out);
    with_items(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        for (int64_t i = 0; i < v->len; ++i) {
            // For 3 1 3 2 the order is 1 3 0 2. Rows 1, 3 and 0 each start a new value, and
            // sorting them gives 0 1 3, the order of first appearance.
            if (i == 0 || word_of<T>(x[row[i]]) != word_of<T>(x[row[i - 1]])) first[out->len++] = row[i];
        }
    });
    std::sort(first, first + out->len);
    return out;
}

void describe(const tal_t* v, index_facts& facts) { facts.emplace_back("perm_len", tal_i64(index_order(v)->len)); }

} // namespace

const index_kind_row sort_kind{"sort", build, nullptr, first_rows, nullptr, describe};

// Null without a sort index. The rows stay the index's own, so the caller must not release them.
const tal_t* index_order(const tal_t* v) {
    const tal_t* index = index_of_kind(v, index_kind::sort);
    return index ? index_data<sort_data>(index).rows : nullptr;
}
