// The pages of a large value, at addresses of its own. They can go to another value without being copied, all or some of
// them, so that what died serves values of any size. Everything here is counted in bytes, and in whole large pages: parts
// of one would have to be split.
#pragma once

#include "mem/mappings.h"

constexpr int64_t whole_huge_pages(int64_t bytes) {
    constexpr auto one = int64_t(bytes_of(huge_page_order));
    return (bytes + one - 1) & -one;
}

// Pages that the system has in one mapping. It moves only those of one at a time, and those that came from several places
// remain several.
struct page_row {
    char* p = nullptr;
    int64_t pages = 0, addresses = 0; // behind the pages, there is nothing at the addresses
};

class large_pages {
public:
    char* p = nullptr;
    int64_t pages = 0, addresses = 0;

    large_pages() = default;
    explicit large_pages(const page_row& row) : p(row.p), pages(row.pages), addresses(row.addresses) {}
    bool map(int64_t bytes); // so many addresses, none of which has pages yet
    static bool may_begin_at(const char* p) { return reinterpret_cast<uintptr_t>(p) % pool_bytes == 0; }
    void unmap();
    void cut(int64_t bytes); // gives back what lies behind

    // Moves so many of the last pages of a row, which are no longer its own then, behind those that are here. False when the
    // system refuses.
    bool take_from(page_row& row, int64_t bytes);
    bool may_take() const { return rows < most_rows; }

    // Grows from `old`, whose pages keep their places: first room is left for them, behind which others may be taken, then
    // they come. Nothing is left of `old` then; false when the system refuses.
    void leave_room_for(const large_pages& old);
    bool take_all(large_pages& old);
    bool extend(int64_t bytes); // the addresses where they are, if those behind them are free

    template <class F>
    void each_row(F&& f) const {
        for (int i = 0; i < rows; ++i)
            f(page_row{p + begins[i], end_of(i, pages) - begins[i], end_of(i, addresses) - begins[i]});
    }

private:
    static constexpr int most_rows = 32;
    int rows = 1;
    int64_t begins[most_rows] = {};

    int64_t end_of(int row, int64_t last) const { return row + 1 < rows ? begins[row + 1] : last; }
};
