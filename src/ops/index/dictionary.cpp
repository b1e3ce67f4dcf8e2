// The dictionary index of a string vector: each distinct text has a number, which every row that holds it knows.
#include <limits>

#include "ops/index/kinds.h"
#include "ops/keys/row_groups.h"
#include "ops/rows/fill.h"

namespace {

struct dict_data {
    tal_t* codes; // ints, by row
    tal_t* first; // longs: the first row of each text
};

ref build(tal_t* v) {
    // A code is at most the row count less one, so the bound on rows also bounds the codes. An
    // empty vector is refused as well.
    if (v->len < 1 || v->len > std::numeric_limits<int32_t>::max())
        return tal_error("domain", "dict: row count out of int32 code range");
    key_rows keys;
    row_groups groups;
    tal_err_t status = keys.open(&v, 1);
    if (!status) status = group_rows(keys, &groups);
    if (status) return failure(status);
    ref first = tal_vec_from_raw(TAL_I64, groups.first.get(), groups.count);
    ref index = new_index(index_kind::dict, 2, v->len, dict_data{nullptr, nullptr});
    if (first.failed() || index.failed()) return tal_oom();
    // The index is made with null parts and gets its vectors only here, after both allocations
    // have been tested. Detaching passes ownership of them from the local variables to the index.
    index_data<dict_data>(index) = {groups.group.detach(), first.detach()};
    return index;
}

std::optional<ref> first_rows(const tal_t* v) { return share(index_data<dict_data>(v->index).first); }

// Turns the code of each row into one ascending row list per text, in two passes over the codes.
// Codes 0, 1, 0 give the counts 2 and 1, then the lists 0 2 and 1.
std::optional<ref> rows_by_text(const tal_t* v) {
    const dict_data& d = index_data<dict_data>(v->index);
    const int32_t* code = tal_data<int32_t>(d.codes);
    std::vector<int64_t> count(size_t(d.first->len));
    for (int64_t i = 0; i < v->len; ++i) ++count[size_t(code[i])];
    ref list = tal_list_new(d.first->len);
    for (int64_t n : count) {
        if (list.failed()) return list;
        // Each vector starts empty with room for exactly its count, so the second pass can append
        // without growing it.
        list = tal_list_push(std::move(list), tal_vec_new(TAL_I64, n));
    }
    if (list.failed()) return list;
    for (int64_t i = 0; i < v->len; ++i) {
        tal_t* rows = tal_items(list)[code[i]];
        tal_data<int64_t>(rows)[rows->len++] = i;
    }
    return list;
}

void describe(const tal_t* v, index_facts& facts) {
    facts.emplace_back("n_distinct", tal_i64(index_data<dict_data>(v->index).first->len));
}

} // namespace

const index_kind_row dict_kind{"dict", build, nullptr, first_rows, rows_by_text, describe};
