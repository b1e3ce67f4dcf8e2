// Pages that are filled when something first touches them, part by part: with what compressed files hold, with the elements
// of texts, with columns of joins that would not fit into memory. While memory is short, what was read gives way, and is
// filled anew for whoever needs it again; so nobody may write there.
#pragma once

#include <cstdint>
#include <functional>

#include "mem/value.h"

struct late_content {
    int64_t bytes = 0, block = 0; // of it all, and of what is filled at once: whole pages
    // Fills a block, on any thread and in the handler of a signal: it takes nothing from the heap. False where what it reads
    // is damaged.
    std::function<bool(int64_t block, char* to)> fill;
    bool reads_others = false; // such pages
    bool is_quick = false;     // and is so soon made of them that who reads it once from end to end keeps none of it

    int64_t blocks() const { return (bytes + block - 1) / block; }
    int64_t size_of(int64_t i) const { return bytes - i * block < block ? bytes - i * block : block; }
};

// Behind a page that is the caller's own. Null where there is no room for them.
char* late_pages(late_content content);
int64_t late_pages_free(const char* data); // with that page; answers how many bytes there were
// Fills these. False where they are damaged; true for other memory.
bool late_pages_touch(const char* from, const char* to);
int64_t late_pages_to_fill(const char* data); // bytes

// Reading them once from end to end (ops/rows/stretches.h); null where that is no use.
void* late_reading_begin(const char* data);
const char* late_reading_find(void* reading, const char* from, const char* to);
void late_reading_end(void* reading);

// What was damaged reads as zeros, and where memory is missing for the rest, it is better to stop: the code is interrupted.
// Afterwards somebody asks why.
enum class late_lack : uint8_t { none, damage, memory };
void late_interrupt(late_lack why);
late_lack late_interrupted(); // since the last time; what was not there is looked for again

// Other pages that nobody may touch: whether the fault there is dealt with. Installed by whoever has such.
inline bool (*late_other_fault)(const void* address) = nullptr;

int64_t late_blocks_filled();
void late_collect(); // gives back what is kept for the next such pages
