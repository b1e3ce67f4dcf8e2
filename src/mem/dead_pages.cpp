/*
 * Holds rows of pages from dead large values in one array, oldest first, until a new value takes
 * them or they are freed. A row enters through keep and leaves whole through take, piecemeal
 * through serve, or back to the system through drop. The lock guards the array and its sum in
 * bytes; offer_older, pull and drop expect the caller to hold it.
 */
#include "mem/dead_pages.h"

#ifndef TAL_BLOCKS_FROM_MALLOC

#include <algorithm>
#include <utility>

#include "mem/pages.h"

constinit dead_pages dead;

void dead_pages::keep(const large_pages& it) {
    constexpr int64_t patience = 500;
    const int64_t now = milliseconds();
    std::lock_guard hold(lock);
    offer_older(now - patience);
    it.each_row([&](const page_row& row) {
        const auto shorter = [](const page_row& a, const page_row& b) { return a.pages < b.pages; };
        // A full array loses its shortest row, but too large a sum costs the oldest ones first.
        if (count == most) drop(int(std::min_element(all, all + most, shorter) - all));
        all[count++] = {row, now};
        bytes += row.pages;
    });
    while (bytes > memory_limit() / 4) drop(0);
}

std::optional<page_row> dead_pages::take(int64_t pages) {
    std::lock_guard hold(lock);
    int best = -1;
    for (int i = 0; i < count; ++i) {
        const page_row& it = all[i];
        const bool suits = it.pages <= pages && pages <= it.addresses && large_pages::may_begin_at(it.p);
        // With >= the younger of two equals wins: asked for 10, rows of 4, 8 and 8 give the last.
        if (suits && (best < 0 || it.pages >= all[best].pages)) best = i;
    }
    return best < 0 ? std::nullopt : std::optional(pull(best));
}

// What was asked for before is mostly asked for again, and finds a row of the same length when the shortest that suffices is
// taken. Where none does, the longest leave the fewest borders.
void dead_pages::serve(large_pages& it, int64_t pages) {
    std::lock_guard hold(lock);
    while (count && it.pages < pages && it.may_take()) {
        const int64_t missing = pages - it.pages;
        // Missing 6, rows of 4, 8 and 10 give the 8; rows of 2 and 4 give the 4, then the 2.
        grave* const from = std::min_element(all, all + count, [=](const page_row& a, const page_row& b) {
            return a.pages >= missing && b.pages >= missing ? a.pages < b.pages : a.pages > b.pages;
        });
        const int64_t n = std::min(missing, from->pages);
        if (!it.take_from(*from, n)) return;
        bytes -= n;
        if (!from->pages) pull(int(from - all));
    }
}

void dead_pages::offer() {
    std::lock_guard hold(lock);
    offer_older(INT64_MAX);
}

void dead_pages::offer_older(int64_t than) {
    for (int i = 0; i < count && all[i].died < than; ++i) {
        // The exchange marks a row so that it is offered once; a later pass steps over its 0 to
        // younger rows.
        if (std::exchange(all[i].died, 0) && huge_pages()) tal_vm_reclaimable(all[i].p, size_t(all[i].pages));
    }
}

void dead_pages::give_back() {
    std::lock_guard hold(lock);
    while (count) drop(count - 1);
}

page_row dead_pages::pull(int i) {
    const page_row it = all[i];
    // Closing the gap keeps the order by age, on which offer_older relies to stop early.
    std::copy(all + i + 1, all + count--, all + i);
    bytes -= it.pages;
    return it;
}

void dead_pages::drop(int i) {
    const page_row it = pull(i);
    memory.held -= it.pages;
    tal_vm_free(it.p, size_t(it.addresses));
}

#endif
