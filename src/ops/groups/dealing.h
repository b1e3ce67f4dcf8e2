// Deals rows out by their codes, for use inside src/ops/groups: then the rows of one part lie side by side, and what
// belongs to their groups fits into the cache.
#pragma once

#include <memory>
#include <utility>

#include "ops/groups/first_codes.h"
#include "ops/groups/group_pass.h"

// Some rows, dealt out to parts: part p lies in start[p] ... start[p + 1] - 1 of every lane: codes, which may have several
// words, places if the folds look at them, and inputs.
template <class Code>
struct grouping::dealt {
    dealt(int64_t n, const fold_plan& plan, bool places, int w = 1)
        : parts(n), start(n + 1), words(w), with_places(places) {
        for (int k = 0; k < words; ++k) lanes.push_back({sizeof(Code), {}});
        if (places) lanes.push_back({sizeof(uint32_t), {}});
        for (const tal_t* x : plan.inputs) lanes.push_back({tal_width(x), {}});
    }

    struct lane {
        int64_t width;
        buffer<char> items;
    };
    const int64_t parts;
    buffer<int64_t> start;
    std::vector<lane> lanes;
    const int words;
    const bool with_places;
    int64_t room = 0;

    bool make_room(int64_t rows) {
        if (rows <= room) return true;
        const bool made = std::ranges::all_of(lanes, [&](lane& l) { return l.items.resize(rows * l.width); });
        room = made ? rows : 0;
        return made;
    }

    int64_t rows_of(int64_t part) const { return start[part + 1] - start[part]; }
    Code* codes_at(int64_t i, int word = 0) const {
        return reinterpret_cast<Code*>(lanes[size_t(word)].items.get()) + i;
    }
    const uint32_t* places_at(int64_t i) const {
        return with_places ? reinterpret_cast<const uint32_t*>(lanes[size_t(words)].items.get()) + i : nullptr;
    }
    void at(int64_t i, const void** inputs) const {
        for (size_t k = size_t(words + with_places); k < lanes.size(); ++k)
            *inputs++ = lanes[k].items.get() + i * lanes[k].width;
    }
};

template <class Item>
void put_rows(const Item* from, const uint32_t* place, int64_t n, Item* to) {
    for (int64_t i = 0; i < n; ++i) {
        Item* const at = to + place[i];
        *at = from[i];
        fetch_to_write(at + 64 / sizeof(Item)); // where this part goes on soon
    }
}

// For the codes of a block. Those of one word lie on the stack: with its first value a thread takes addresses for many.
template <class Code>
class code_room {
public:
    explicit code_room(int words) {
        if (words > 1) more = buffer<Code>(words * block_rows);
        codes = words > 1 ? more.get() : one;
    }
    code_room(const code_room&) = delete;
    Code* get() { return codes; } // null without memory

private:
    Code one[block_rows], *codes;
    buffer<Code> more;
};

// The rows from `from` to before `to` in the extent. find(block, codes, parts) finds both for each row, and the codes' next
// words `block_rows` behind; false when a key is outside of what was guessed. `unordered` when a part has more than `most` of
// them. Where codes are places, `listed` receives them in the order of their first rows.
template <class Code, class Find>
outcome grouping::deal(dealt<Code>* out, int64_t from, int64_t to, const Find& find, int64_t most,
                       first_codes* listed) {
    // Each task counts its rows by part, and then knows where to put them.
    const int64_t parts = out->parts, some = (to - from) / (8 * tal_pool_threads()) / tal_task_items * tal_task_items,
                  chunk = std::max(some, 8 * tal_task_items), chunks = (to - from + chunk - 1) / chunk,
                  counts = parts + 16; // threads that count in one line of the cache would wait for each other
    buffer<int64_t> place = buffer<int64_t>::zeroed(chunks * counts);
    if (!place || !out->start) return outcome::oom;
    std::atomic<outcome> result = outcome::ok;
    const auto count_chunks = [&](int64_t first, int64_t last, code_list* codes) {
        int64_t scratch[block_rows];
        code_room<Code> room(out->words);
        Code* const code = room.get();
        uint32_t part[block_rows];
        if (!code) return result.store(outcome::oom, std::memory_order_relaxed);
        for (int64_t c = first; c < last; ++c) {
            int64_t* const count = &place[c * counts];
            for (int64_t at = from + c * chunk, end = std::min(to, at + chunk); at < end; at += block_rows) {
                row_block b = rows.block(at, end, scratch);
                if (!find(b, code, part)) return result.store(outcome::outside, std::memory_order_relaxed);
                for (int64_t i = 0; i < b.n; ++i) ++count[part[i]];
                if constexpr (std::is_same_v<Code, uint32_t>) {
                    if (codes) codes->add(code, b.n);
                }
            }
        }
    };
    tal_err_t status;
    if (listed) { // in the memory where the codes will lie
        if (!out->make_room(to - from)) return outcome::oom;
        auto* const room = reinterpret_cast<uint32_t*>(out->codes_at(0));
        status = listed->add(chunks, chunk, room, count_chunks);
    } else {
        const bool ran = parallel_each(chunks, [&](uint32_t, int64_t c) { count_chunks(c, c + 1, nullptr); });
        status = ran ? TAL_OK : TAL_ERR_CANCEL;
    }
    if (status) return status == TAL_ERR_OOM ? outcome::oom : outcome::cancel;
    if (result != outcome::ok) return result;
    int64_t sum = 0;
    for (int64_t p = 0; p < parts; ++p) {
        out->start[p] = sum;
        for (int64_t c = 0; c < chunks; ++c) sum += std::exchange(place[c * counts + p], sum);
        if (sum - out->start[p] > most) return outcome::unordered;
    }
    out->start[parts] = sum;
    if (!out->make_room(sum)) return outcome::oom;
    const bool ran = parallel_each(chunks, [&](uint32_t worker, int64_t c) {
        int64_t* const next = &place[c * counts];
        input_block b;
        code_room<Code> room(out->words);
        Code* const code = room.get();
        uint32_t to_place[block_rows];
        if (!code) return result.store(outcome::oom, std::memory_order_relaxed);
        for (int64_t at = from + c * chunk, end = std::min(to, at + chunk); at < end; at += block_rows) {
            begin(b, at, end);
            if (!read(worker, b)) return result.store(outcome::oom, std::memory_order_relaxed);
            int64_t m = b.rows.n;
            find(b.rows, code, to_place);
            for (int64_t i = 0; i < m; ++i) to_place[i] = uint32_t(next[to_place[i]]++);
            auto lane = out->lanes.begin();
            const auto put = [&](const void* of_rows) {
                with_width(uint32_t(lane->width), [&]<class Item>(type_tag<Item>) {
                    put_rows(static_cast<const Item*>(of_rows), to_place, m,
                             reinterpret_cast<Item*>(lane->items.get()));
                });
                ++lane;
            };
            for (int w = 0; w < out->words; ++w) put(&code[w * block_rows]);
            if (wants_places) put(b.places);
            for (int k = 0; k < plan.input_count(); ++k) put(b.items[k]);
        }
    });
    return ran ? result.load() : outcome::cancel;
}

// Deals codes out by their size, so that the parts come out in order. The borders are taken from a look
// at some rows; where one part becomes far larger than the others, their hashes deal them better.
struct grouping::by_size {
    int shift;
    const uint16_t* part; // by the code's highest bits
    uint32_t operator()(uint64_t code) const { return part[int64_t(code >> shift)]; }
};

// By a part for each code.
template <class Part>
auto grouping::parts_by(Part part_of) const {
    return [this, part_of]<class Code>(const row_block& b, Code* code, uint32_t* part) {
        const auto mine = part_of; // what a closure refers to would be read again for every row
        if (!keys.codes(b, code)) return false;
        for (int64_t i = 0; i < b.n; ++i) part[i] = mine(code[i]);
        return true;
    };
}

// Runs f(part) for each; it answers whether there was memory.
template <class F>
outcome grouping::each_part(int64_t parts, F&& f) {
    std::atomic<bool> oom = false;
    bool ran = parallel_each(parts, [&](uint32_t, int64_t p) {
        if (!f(p)) oom = true;
    });
    return !ran ? outcome::cancel : oom ? outcome::oom : outcome::ok;
}
