/*
 * Gathers which kinds of items a list holds as a set of bits, and remembers them in the list, so
 * that after an append only the new items are looked at.
 */
#include "ops/rows/item_kinds.h"

#include <array>
#include <atomic>

#include "runtime/pool.h"

uint32_t item_kinds::look(tal_t* const* items, int64_t n) {
    static constexpr auto bits = [] { // by type: no branch to guess
        std::array<uint32_t, 256> all{};
        for (int type = 0; type < 256; ++type) all[size_t(type)] = bit_of(int8_t(type));
        return all;
    }();
    uint32_t seen = 0;
    for (int64_t i = 0; i < n; ++i) seen |= items[i] ? bits[uint8_t(items[i]->type)] : atom;
    return seen;
}

void item_kinds::look(tal_t* list) {
    bool keeps = !tal_is_slice(list) && !tal_parallel_flag;
    int64_t known = keeps ? int64_t(list->word[1] >> known_bits) : 0;
    // The list has shrunk since, and the remembered bits may come from items now gone.
    if (known > list->len) known = 0;
    if (known) bits = list->word[1] & ((1 << known_bits) - 1);
    if (known == list->len) return;
    tal_t* const* items = tal_items(list) + known;
    const int64_t n = list->len - known;
    std::atomic<uint32_t> seen = 0;
    const auto part = [&](uint32_t, int64_t start, int64_t end) { seen |= look(items + start, end - start); };
    if (n <= 8 * tal_task_items) part(0, 0, n);
    else if (!parallel_range(n, part)) keeps = false; // interrupted, and so is whoever asks
    bits |= seen;
    // Length above, kinds below. With 1000 items known and 1003 present, three are read. This
    // holds only while the known items keep their types.
    if (keeps) list->word[1] = uint64_t(list->len) << known_bits | bits;
}
