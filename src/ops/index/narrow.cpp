// The positions of an enumeration in two bytes each instead of eight: a search through them reads a quarter. They are
// made when a long column is searched again and again.
#include <atomic>

#include "ops/index/kinds.h"
#include "runtime/pool.h"

namespace {

struct narrow_data {
    tal_t* positions; // once they are there
    int64_t asked;
};

// Null where a position takes more.
ref short_positions(const tal_t* v) {
    ref out = tal_vec_of_len(TAL_I16, v->len);
    if (out.failed()) return ref();
    std::atomic<bool> fit = true;
    const int64_t* from = tal_data<int64_t>(v);
    auto* to = tal_data<int16_t>(out);
    const bool done = parallel_range(v->len, [&](uint32_t, int64_t start, int64_t end) {
        bool all = true;
        for (int64_t i = start; i < end; ++i) {
            const int64_t position = from[i] < 0 ? -1 : from[i]; // of a null
            all &= position <= INT16_MAX;
            to[i] = int16_t(position);
        }
        if (!all) fit = false;
    });
    return done && fit ? std::move(out) : ref();
}

} // namespace

tal_t* index_narrow(tal_t* v) {
    constexpr int64_t worth_it = 1 << 18, searches = 3, never = INT64_MIN;
    if (v->type != TAL_ENUM || v->len < worth_it || tal_parallel_flag || (v->attrs & (TAL_ATTR_SLICE | TAL_ATTR_NOREF)))
        return nullptr;
    if (!tal_has_index(v)) {
        ref index = new_index(index_kind::narrow, 1, v->len, narrow_data{nullptr, 0});
        if (index.failed()) return nullptr;
        put_index(v, std::move(index));
    }
    const tal_t* index = index_of_kind(v, index_kind::narrow);
    if (!index) return nullptr;
    narrow_data& d = index_data<narrow_data>(index);
    if (d.positions || d.asked == never || ++d.asked < searches) return d.positions;
    d.positions = short_positions(v).detach();
    if (!d.positions) d.asked = never;
    return d.positions;
}

const index_kind_row narrow_kind{
    "narrow", [](tal_t*) { return tal_error("nyi", nullptr); },
    nullptr,  nullptr,
    nullptr,  [](const tal_t*, index_facts&) {},
};
