// Pages of large values that died. Taking new ones costs more than most operations on them, so the next values get these:
// where they are if they suffice and have addresses enough, else they move. No new pages are taken while there are any here.
//
// They are offered to the system where nobody takes them for a while, or when the process has nothing to do: to tell the
// system at each death would cost more than the death, as all cores must forget where the pages lie.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "mem/large_pages.h"

class dead_pages {
public:
    void keep(const large_pages& it);
    // The row that lacks least of so many pages, and has no more, with its addresses.
    std::optional<page_row> take(int64_t pages);
    // Moves pages to another value until it has so many.
    void serve(large_pages& it, int64_t pages);
    bool empty() const { return !count; }

    void offer();
    void give_back(); // all of them

private:
    struct grave : page_row {
        int64_t died; // when, in milliseconds; 0 once its pages are offered to the system
    };
    void offer_older(int64_t than);
    page_row pull(int i);
    void drop(int i);

    static constexpr int most = 64;
    std::mutex lock;
    grave all[most] = {}; // the oldest first
    std::atomic<int> count = 0;
    int64_t bytes = 0;
};
extern dead_pages dead;
