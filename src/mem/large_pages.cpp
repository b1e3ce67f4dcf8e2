#include "mem/large_pages.h"

#ifndef TAL_BLOCKS_FROM_MALLOC

#include <algorithm>
#include <cstring>
#include <utility>

#include "mem/pages.h"

bool large_pages::map(int64_t bytes) {
    p = static_cast<char*>(tal_vm_alloc_aligned(size_t(bytes), pool_bytes));
    if (!p) return false;
    if (huge_pages()) tal_vm_hugepage(p, size_t(bytes));
    addresses = bytes;
    return true;
}

void large_pages::unmap() { tal_vm_free(std::exchange(p, nullptr), size_t(addresses)); }

void large_pages::cut(int64_t bytes) {
    if (bytes < addresses) tal_vm_free(p + bytes, size_t(addresses - bytes));
    addresses = std::min(addresses, bytes);
    pages = std::min(pages, bytes);
    while (rows > 1 && begins[rows - 1] >= bytes) --rows;
}

bool large_pages::take_from(page_row& row, int64_t bytes) {
    // First: where pages have left, another thread may get the addresses at once.
    if (row.addresses > row.pages) tal_vm_free(row.p + row.pages, size_t(row.addresses - row.pages));
    row.addresses = row.pages;
    // They reach up to the end of the addresses, so that new pages behind them are no row of their own.
    const int64_t left = row.pages - bytes;
    if (!tal_vm_move(row.p + left, size_t(bytes), p + pages, size_t(addresses - pages))) return false;
    row.pages = row.addresses = left;
    if (pages) begins[rows++] = pages;
    pages += bytes;
    return true;
}

void large_pages::leave_room_for(const large_pages& old) {
    pages = old.pages;
    rows = old.rows;
    std::copy(old.begins, old.begins + rows, begins);
}

bool large_pages::take_all(large_pages& old) {
    old.cut(old.pages);
    for (int i = 0; i < old.rows; ++i) {
        const int64_t at = begins[i], n = old.end_of(i, old.pages) - at;
        if (tal_vm_move(old.p + at, size_t(n), p + at, size_t(end_of(i, addresses) - at))) continue;
        if (!i) return false;
        memcpy(p + at, old.p + at, size_t(n)); // the process has as many mappings as it may
        tal_vm_free(old.p + at, size_t(n));
    }
    return true;
}

bool large_pages::extend(int64_t bytes) {
    const int64_t last = begins[rows - 1];
    if (!tal_vm_extend(p + last, size_t(addresses - last), size_t(bytes - last))) return false;
    addresses = bytes;
    return true;
}

#endif
