/*
 * Cuts a vector into runs of equal words, lays them out as checksummed pages sorted by word, and
 * reads them back from a file that may be stale or half written. On the way out, runs_of yields
 * runs by row and runs_pages sorts them, fills the pages and seals the head. On the way in, find
 * and all copy the head, let pages_in check it, and believe a page's runs only if its sum fits the
 * head's seed. Both clip the runs to the caller's row count.
 */
#include "ops/index/runs.h"

#include <algorithm>
#include <cstring>
#include <random>

#include "ops/index/kinds.h"
#include "ops/rows/hash.h"

namespace {

// 255 runs of 16 bytes are 4080; the sum and the unused word bring a page to 4096, the size of the
// head.
constexpr int64_t per_page = 255;

uint64_t sum_of(const void* words, size_t bytes, uint64_t seed) {
    for (const uint64_t word : std::span(static_cast<const uint64_t*>(words), bytes / 8)) seed = hash_u64(seed ^ word);
    return seed;
}

struct runs_page {
    value_run run[per_page];
    uint64_t sum, unused;

    uint64_t sum_of(uint64_t seed) const { return ::sum_of(run, sizeof run, seed); }
};
static_assert(sizeof(runs_page) == sizeof(runs_head));

int64_t pages_of(int64_t count) { return (count + per_page - 1) / per_page; }

// The pages that belong to a head; none where the file is shorter, or somebody is writing to it.
std::span<const runs_page> pages_in(const tal_t* file, const runs_head& head) {
    // The pages start right behind the head, so adding one to its address gives page 0.
    const auto* first = reinterpret_cast<const runs_page*>(&noted_runs{file}.head() + 1);
    // The sum comes first: until it fits, count and step may be garbage. A count of 0 gives an
    // empty span too, which callers treat like an unusable file.
    if (!head.is_whole() || head.count < 0 || head.count >= value_run::open || head.step < 1 ||
        file->len * 8 < runs_bytes(head.count))
        return {};
    return {first, size_t(pages_of(head.count))};
}

// All pages are full but the last: of 600 runs, page 2 has 600 - 510 = 90. What follows in that
// page is zeros, not runs.
int64_t runs_in(const runs_head& head, int64_t page) { return std::min(per_page, head.count - page * per_page); }

// As a vector with so many rows has it: others may have been added behind those.
value_run within(value_run run, int64_t rows) {
    // With 1000 rows, a run from 900 with an open end becomes 900 to 1000, and one from 1200
    // becomes 1000 to 1000, which is empty.
    run.first = uint32_t(std::min<int64_t>(run.first, rows));
    run.end = std::max(run.first, uint32_t(std::min<int64_t>(run.end, rows)));
    return run;
}

} // namespace

// Covers every field in front of sum, so any later change to one of them needs another seal.
void runs_head::seal() { sum = sum_of(this, offsetof(runs_head, sum), 0); }
bool runs_head::is_whole() const { return sum == sum_of(this, offsetof(runs_head, sum), 0); }

int64_t runs_bytes(int64_t count) { return int64_t(sizeof(runs_page)) * (1 + pages_of(count)); }

std::optional<std::vector<value_run>> runs_of(const tal_t* v, int64_t most) {
    std::vector<value_run> runs;
    const bool few = with_words(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        for (int64_t i = 0; i < v->len; ++i) {
            const auto word = int64_t(word_of<T>(x[i]));
            if (!runs.empty() && word == runs.back().word) continue;
            // Gives up at the first run beyond the limit, so a vector of many short runs costs
            // little.
            if (std::ssize(runs) == most) return false;
            if (!runs.empty()) runs.back().end = uint32_t(i);
            runs.push_back({word, uint32_t(i), value_run::open});
        }
        return true;
    });
    // Rows are kept in 32 bits and open is reserved, so a longer vector gets no runs.
    return few && v->len < value_run::open ? std::optional(std::move(runs)) : std::nullopt;
}

bool runs_differ(const std::vector<value_run>& runs) {
    std::vector<int64_t> words;
    for (const value_run& run : runs) words.push_back(run.word);
    std::ranges::sort(words);
    return std::ranges::adjacent_find(words) == words.end();
}

std::string runs_pages(std::vector<value_run> runs, runs_head* head) {
    std::ranges::sort(runs, {}, &value_run::word);
    const int64_t pages = pages_of(std::ssize(runs)), room = std::ssize(head->word);
    head->count = std::ssize(runs);
    // Rounded up so that the first words fit into the head: 1200 pages over 504 places give a step
    // of 3 and fill 400 places.
    head->step = std::max<int64_t>(1, (pages + room - 1) / room);
    head->seed = std::random_device()() | uint64_t(std::random_device()()) << 32;
    // Unused places hold the greatest word, which keeps the array ascending for the binary search
    // in find.
    std::ranges::fill(head->word, INT64_MAX);
    std::string out(size_t(pages) * sizeof(runs_page), '\0');
    for (int64_t i = 0; i < pages; ++i) {
        runs_page page = {};
        std::copy_n(runs.begin() + i * per_page, runs_in(*head, i), page.run);
        page.sum = page.sum_of(head->seed);
        if (i % head->step == 0) head->word[i / head->step] = page.run[0].word;
        std::memcpy(out.data() + size_t(i) * sizeof page, &page, sizeof page);
    }
    head->seal();
    return out;
}

bool noted_runs::find(int64_t word, int64_t rows, value_run* out) const {
    const runs_head h = head(); // the file may change meanwhile
    const std::span<const runs_page> pages = pages_in(file, h);
    if (pages.empty()) return false;
    *out = {word, 0, 0};
    // How many noted words are not above the one sought. Looking for INT64_MAX counts the unused
    // places as well, hence the clamping to the number of pages below.
    const int64_t before = std::ranges::upper_bound(h.word, word) - h.word;
    if (before == 0) return true;
    // The last page that does not begin behind it.
    auto first = pages.begin() + std::min((before - 1) * h.step, std::ssize(pages) - 1),
         end = pages.begin() + std::min(before * h.step, std::ssize(pages));
    // Starts behind first, which is known not to begin above the word. With a step of 1 the range
    // is empty and the page is first itself.
    const auto page = std::upper_bound(first + 1, std::max(end, first + 1), word,
                                       [](int64_t w, const runs_page& p) { return w < p.run[0].word; }) -
                      1;
    if (page->sum != page->sum_of(h.seed)) return false;
    const std::span run(page->run, size_t(runs_in(h, page - pages.begin())));
    const auto found = std::ranges::lower_bound(run, word, {}, &value_run::word);
    if (found != run.end() && found->word == word) *out = within(*found, rows);
    return true;
}

std::optional<std::vector<value_run>> noted_runs::all(int64_t rows) const {
    const runs_head h = head();
    const std::span<const runs_page> pages = pages_in(file, h);
    if (pages.empty()) return std::nullopt;
    std::vector<value_run> out;
    for (size_t i = 0; i < pages.size(); ++i) {
        if (pages[i].sum != pages[i].sum_of(h.seed)) return std::nullopt;
        // The file may know of rows that this vector lacks: runs starting there are dropped, and
        // one that reaches over the end is cut.
        for (const value_run& run : std::span(pages[i].run, size_t(runs_in(h, int64_t(i)))))
            if (run.first < rows) out.push_back(within(run, rows));
    }
    std::ranges::sort(out, {}, &value_run::first);
    return out;
}
