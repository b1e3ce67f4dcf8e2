/*
 * Narrows a column of eight-byte items to four-byte ones and notices when an item does not survive
 * it. open() picks the narrower type and hands the column a callback that converts one block,
 * reading from the source, which is held by bare pointer and has to outlive the copy. The callback
 * raises a shared flag that nothing here lowers, so lost() has to be asked again after reading.
 */
#include "ops/items/half_items.h"

#include <bit>

#include "ops/items/lanes.h"
#include "ops/rows/row_set.h"

namespace {

bool is_real(int8_t type) { return type_infos[type].cls == type_class::real || type == TAL_DATETIME; }

// Bits that tell whether any item is another one when it comes back.
template <class Item, class Half>
FOR_EACH_PROCESSOR uint64_t halve(const Item* x, int64_t n, Half* to) {
    uint64_t apart = 0;
    constexpr int64_t some = 64;
    for (int64_t at = 0; at < n; at += some) {
        for (int64_t i = at; i < at + some; i += 8) __builtin_prefetch(x + i + bytes_ahead / 8);
        for (int64_t i = at, end = std::min(n, at + some); i < end; ++i) {
            to[i] = Half(x[i]);
            // Bits are compared, not values, so a NaN that comes back unchanged counts as kept.
            // 0.5 leaves 0 here; 0.1 as a float, or 2^31 as an int32_t, leaves something else.
            apart |= std::bit_cast<uint64_t>(Item(to[i])) ^ std::bit_cast<uint64_t>(x[i]);
        }
    }
    return apart;
}

} // namespace

tal_t* half_items::open(const tal_t* x) {
    const bool known = tal_is_vector(x) && x->type <= TAL_TIME && x->type != TAL_SYM && tal_width(x) == 8;
    const ref like = known ? tal_vec_new(is_real(x->type) ? TAL_F32 : TAL_I32, 0) : ref();
    if (!like || like.failed()) return nullptr;
    whole = x;
    column.emplace(like);
    const auto make = [](void* self, const row_block& block, void* to) {
        auto& mine = *static_cast<half_items*>(self);
        int64_t scratch[block_rows];
        const void* const from = block_items(mine.whole, block, scratch);
        const uint64_t apart = is_real(mine.whole->type)
                                   ? halve(static_cast<const double*>(from), block.n, static_cast<float*>(to))
                                   : halve(static_cast<const int64_t*>(from), block.n, static_cast<int32_t*>(to));
        if (apart) mine.odd.store(true, std::memory_order_relaxed);
    };
    tal_t* const halves = column->close(x->len, tal_may_have_nulls(x), make, this);
    constexpr int64_t looks = 64, some = 64;
    // Samples 64 stretches of 64 items spread over the column: with 6400 rows they begin 100
    // apart. Below 4096 rows nothing is sampled.
    for (int64_t k = 0; k < looks && !odd && x->len >= looks * some; ++k) {
        int32_t here[some];
        block_items(halves, {x->len / looks * k, some}, here);
    }
    return odd ? nullptr : halves;
}

bool half_items::keeps(const double* x, int64_t n, float* to) { return !halve(x, n, to); }
