// The attribute of a column from a file: it is known to hold, but an index that a query can use costs a look at all rows.
// That is put off until somebody asks for it a second time.
#include "ops/index/kinds.h"

namespace {

struct promise {
    tal_t* runs; // null: nobody has noted them
    index_mark mark;
    bool asked = false;
};

// Any vector is grouped; of the others only a look at the new items could tell.
bool extend(tal_t* index, const tal_t*, int64_t) { return index_data<promise>(index).mark == index_mark::grouped; }

void take_off(tal_t* v) {
    v->attrs &= ~TAL_ATTR_INDEX;
    owner(v->index) = ref();
}

} // namespace

static ref promised(ref&& v, index_mark mark, ref runs) {
    ref index = new_index(index_kind::promised, 1, v->len, promise{nullptr, mark});
    if (index.failed()) return index;
    index_data<promise>(index).runs = runs.detach();
    tal_vec_detach_index(v);
    put_index(v, std::move(index));
    return std::move(v);
}

ref index_promise(ref&& v, index_mark mark) { return promised(std::move(v), mark, ref()); }
ref index_promise_parted(ref&& v, ref runs) { return promised(std::move(v), index_mark::parted, std::move(runs)); }

std::optional<index_mark> index_promised(const tal_t* v) {
    const tal_t* index = index_of_kind(v, index_kind::promised);
    return index ? std::optional(index_data<promise>(index).mark) : std::nullopt;
}

void index_keep_promise(tal_t* v) {
    const std::optional<index_mark> mark = index_promised(v);
    if (!mark || tal_parallel_flag) return;
    promise& given = index_data<promise>(v->index);
    const ref noted(std::exchange(given.runs, nullptr));
    ref runs = noted && index_noted_runs ? index_noted_runs(noted) : ref();
    if (!std::exchange(given.asked, true) && !runs) return;
    ref index = runs ? index_of_runs(v, std::move(runs)) : index_build(v, *mark);
    take_off(v);
    if (index.failed()) return; // the file has changed where nobody looked, or there is no memory
    put_index(v, std::move(index));
}

const index_kind_row promised_kind{
    "promised", [](tal_t*) { return tal_error("nyi", nullptr); },
    extend,     nullptr,
    nullptr,    [](const tal_t*, index_facts&) {},
};
