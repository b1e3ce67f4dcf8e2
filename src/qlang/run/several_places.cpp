// `x[0 2]:y` and `d[`a`b]+:1`, as loops do it: a few numbers that are all there change where they lie.
#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"

using namespace on_registers;

namespace {

constexpr int64_t most = 16;

// Where the items of `x[at]` lie; nothing where one is not there, or may be meant in another way.
int64_t find_places(tal_t* x, const q_out& at, const tal_t** items, int64_t* places) {
    const bool keyed = x->type == TAL_DICT;
    const tal_t* const sought = keyed && tal_items(x)[0]->type == TAL_SYM ? q_plain_names(at) : q_plain_vector(at);
    if (!sought || !sought->len || sought->len > most) return 0;
    if (keyed ? !held_alone(x, TAL_DICT) || tal_items(x)[0]->type != sought->type || tal_items(x)[1]->type == TAL_TABLE
              : sought->type != TAL_I64)
        return 0;
    *items = keyed ? tal_items(x)[1] : x;
    for (int64_t i = 0; i < sought->len; ++i) {
        places[i] = q_place(x, other_item({const_cast<tal_t*>(sought), i})).at;
        if (uint64_t(places[i]) >= uint64_t((*items)->len)) return 0;
    }
    return sought->len;
}

} // namespace

bool change_several(tal_t* x, const q_out& at, const q_out& y, std::optional<tal_op> op) {
    const tal_t* found = nullptr;
    int64_t places[most], old[most];
    const int64_t n = find_places(x, at, &found, places);
    auto* const items = const_cast<tal_t*>(found);
    const tal_t* const each = q_plain_vector(y);
    if (!n || (y.word >= val::boxed && (!each || each->len != n))) return false;
    const auto given = [&](int64_t i) { return each ? other_item({const_cast<tal_t*>(each), i}) : y; };
    if (!takes_plain(items, given(0))) return false;
    if (!op) {
        for (int64_t i = 0; i < n; ++i) write_plain(items, places[i], given(i));
        return true;
    }
    if (items->type != TAL_I64 && items->type != TAL_F64) return false;
    for (int64_t i = 0; i < n; ++i) {
        old[i] = tal_data<int64_t>(items)[places[i]];
        if (amend_number(*op, {items, places[i]}, given(i))) continue;
        while (i-- > 0) tal_data<int64_t>(items)[places[i]] = old[i];
        return false;
    }
    return true;
}
