// Each thread lists what is new in its stretch of the rows, and afterwards those codes go that a stretch before it has.
// There are two rounds of that: the first reads few rows and yet meets most codes, which are no news to the second.
#include "ops/groups/first_codes.h"

#include <algorithm>
#include <span>
#include <vector>

#include "runtime/pool.h"

void code_list::add(const uint32_t* code, int64_t n) {
    uint32_t* next = codes + count;
    for (int64_t i = 0; i < n; ++i) {
        uint64_t &word = met[code[i] / 64], bit = uint64_t{1} << code[i] % 64;
        if (word & bit) continue;
        word |= bit;
        *next++ = code[i];
    }
    count = next - codes;
}

static int64_t most_lists() { return tal_pool_threads() == 1 ? 1 : 2 * tal_pool_threads(); }

bool first_codes::open(int64_t range) {
    words = range / 64 + 1;
    known = buffer<uint64_t>::zeroed(words);
    met = buffer<uint64_t>(most_lists() * words);
    return known && met;
}

// Leaves in each list what is neither known nor in a list before it; all that they have is known then.
bool first_codes::keep_first(std::span<code_list> lists) {
    const auto look = [&](uint32_t, int64_t start, int64_t end) {
        for (const code_list& list : lists) {
            for (int64_t w = start; w < end; ++w) known[w] |= std::exchange(list.met[w], known[w]);
        }
    };
    const auto drop = [&](uint32_t, int64_t before) { // the first list has nothing to drop
        code_list& list = lists[size_t(before) + 1];
        int64_t kept = 0;
        for (int64_t i = 0; i < list.count; ++i) {
            const uint32_t code = list.codes[kept] = list.codes[i];
            kept += !(list.met[code / 64] >> code % 64 & 1);
        }
        list.count = kept;
    };
    return parallel_range(words, look, 512) && parallel_each(int64_t(lists.size()) - 1, drop);
}

tal_err_t first_codes::add(int64_t chunks, int64_t rows_of_chunk, uint32_t* room,
                           const std::function<void(int64_t, int64_t, code_list*)>& read) {
    const int64_t threads = tal_pool_threads(), most = most_lists();
    std::vector<code_list> lists;
    for (int64_t start = 0, end; start < chunks; start = end) {
        end = start || count || threads == 1 ? chunks : std::min(chunks, threads);
        const int64_t length = (end - start + most - 1) / most, before = int64_t(lists.size());
        for (int64_t c = start; c < end; c += length)
            lists.push_back({met.get() + (c - start) / length * words, room + c * rows_of_chunk});
        const std::span round(lists.begin() + before, lists.end());
        const bool ran = parallel_each(int64_t(round.size()), [&](uint32_t, int64_t s) {
            code_list& list = round[size_t(s)];
            std::copy_n(known.get(), words, list.met);
            read(start + s * length, std::min(end, start + (s + 1) * length), &list);
        });
        if (!ran || !keep_first(round)) return TAL_ERR_CANCEL;
    }
    std::vector<int64_t> place;
    for (const code_list& list : lists) place.push_back(std::exchange(count, count + list.count));
    if (!codes.resize(count)) return TAL_ERR_OOM;
    const bool ran = parallel_each(int64_t(lists.size()), [&](uint32_t, int64_t s) {
        const code_list& list = lists[size_t(s)];
        std::copy_n(list.codes, list.count, codes.get() + place[size_t(s)]);
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

tal_err_t first_codes::finish(found_groups* out) {
    out->count = count;
    out->code = buffer<uint64_t>(count);
    if (!out->code || !codes.resize(count)) return TAL_ERR_OOM;
    const bool ran = parallel_range(
        count, [&](uint32_t, int64_t start, int64_t end) { std::copy(&codes[start], &codes[end], &out->code[start]); });
    out->state = std::move(codes);
    out->in_order = true;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}
