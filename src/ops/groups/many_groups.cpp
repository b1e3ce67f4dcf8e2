// More groups than fit into a cache: the rows are dealt out by their codes, and each part is grouped by itself.
#include <bit>
#include <cstring>
#include <utility>

#include "ops/groups/first_codes.h"
#include "ops/groups/group_pass.h"
#include "ops/order/radix.h"

// All rows, dealt out to parts: part p lies in start[p] ... start[p + 1] - 1 of every array.
template <class Code>
struct grouping::dealt {
    int64_t parts = 0;
    buffer<int64_t> start;
    buffer<Code> code;
    buffer<char> items[fold_plan::most_inputs];
    buffer<uint32_t> places;

    const uint32_t* places_at(int64_t i) const { return places ? &places[i] : nullptr; }
    void at(int64_t i, const fold_plan& plan, const void** inputs) const {
        for (int k = 0; k < plan.input_count(); ++k) inputs[k] = items[k].get() + i * tal_width(plan.inputs[k]);
    }
};

// Leaves `parts` at 0 when one of them would have more than `most` rows. Where codes are places, `listed` receives the
// groups in the order of their first rows.
template <class Code, class Part>
outcome grouping::deal(dealt<Code>* out, int64_t parts, Part&& part_of, int64_t most, found_groups* listed) {
    int64_t extent = rows.extent(), n = rows.count();
    // Each task counts its rows by part, and then knows where to put them.
    int64_t chunk =
        std::max<int64_t>(extent / (8 * tal_pool_threads()) / tal_task_items * tal_task_items, 8 * tal_task_items);
    int64_t chunks = (extent + chunk - 1) / chunk;
    buffer<int64_t> place = buffer<int64_t>::zeroed(chunks * parts);
    out->start = buffer<int64_t>(parts + 1);
    if (!place || !out->start) return outcome::oom;
    std::atomic<outcome> result = outcome::ok;
    const auto count_chunks = [&](int64_t first, int64_t last, code_list* codes) {
        int64_t scratch[block_rows];
        Code code[block_rows];
        for (int64_t c = first; c < last; ++c) {
            int64_t* count = &place[c * parts];
            for (int64_t at = c * chunk, end = std::min(extent, at + chunk); at < end; at += block_rows) {
                row_block b = rows.block(at, end, scratch);
                if (!keys.codes(b, code)) return result.store(outcome::outside, std::memory_order_relaxed);
                for (int64_t i = 0; i < b.n; ++i) ++count[part_of(code[i])];
                if constexpr (std::is_same_v<Code, uint32_t>) {
                    if (codes) codes->add(code, b.n);
                }
            }
        }
    };
    tal_err_t status;
    if (listed) { // in the memory where the codes will lie
        out->code = buffer<Code>(extent);
        if (!out->code) return outcome::oom;
        auto* const room = reinterpret_cast<uint32_t*>(out->code.get());
        status = list_first_codes(chunks, chunk, int64_t(keys.range()), room, count_chunks, listed);
    } else {
        const bool ran = parallel_each(chunks, [&](uint32_t, int64_t c) { count_chunks(c, c + 1, nullptr); });
        status = ran ? TAL_OK : TAL_ERR_CANCEL;
    }
    if (status) return status == TAL_ERR_OOM ? outcome::oom : outcome::cancel;
    if (result != outcome::ok) return result;
    int64_t sum = 0;
    for (int64_t p = 0; p < parts; ++p) {
        out->start[p] = sum;
        for (int64_t c = 0; c < chunks; ++c) sum += std::exchange(place[c * parts + p], sum);
        if (sum - out->start[p] > most) return outcome::ok;
    }
    out->start[parts] = sum;
    out->parts = parts;
    if (!out->code) out->code = buffer<Code>(n);
    if (!out->code) return outcome::oom;
    for (int k = 0; k < plan.input_count(); ++k) {
        out->items[k] = buffer<char>(n * tal_width(plan.inputs[k]));
        if (!out->items[k]) return outcome::oom;
    }
    if (wants_places) {
        out->places = buffer<uint32_t>(n);
        if (!out->places) return outcome::oom;
    }
    const bool ran = parallel_each(chunks, [&](uint32_t worker, int64_t c) {
        int64_t* next = &place[c * parts];
        input_block b;
        Code code[block_rows];
        uint32_t to[block_rows];
        for (int64_t at = c * chunk, end = std::min(extent, at + chunk); at < end; at += block_rows) {
            begin(b, at, end);
            if (!read(worker, b)) return result.store(outcome::oom, std::memory_order_relaxed);
            int64_t m = b.rows.n;
            keys.codes(b.rows, code);
            for (int64_t i = 0; i < m; ++i) to[i] = uint32_t(next[part_of(code[i])]++);
            const auto put = [&](auto* items, const auto* from) {
                for (int64_t i = 0; i < m; ++i) {
                    items[to[i]] = from[i];
                    __builtin_prefetch(items + to[i] + 64 / sizeof *items, 1); // where this part goes on soon
                }
            };
            put(out->code.get(), code);
            if (wants_places) put(out->places.get(), b.places);
            for (int k = 0; k < plan.input_count(); ++k) {
                with_width(tal_width(plan.inputs[k]), [&]<class Item>(type_tag<Item>) {
                    put(reinterpret_cast<Item*>(out->items[k].get()), static_cast<const Item*>(b.items[k]));
                });
            }
        }
    });
    return ran ? result.load() : outcome::cancel;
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

outcome grouping::by_code_in_parts(found_groups* out) {
    const bool by_rows = order == group_order::rows;
    if (!by_rows) must_tell_occupied();
    uint64_t range = keys.range();
    const uint64_t most = std::min<uint64_t>(cache_bytes / plan.state_bytes, range / (2 * tal_pool_threads()));
    int shift = std::bit_width(std::max<uint64_t>(most, 1024)) - 1;
    while ((range >> shift) >= 2048) ++shift;
    dealt<uint32_t> rows_by_part;
    int64_t parts = int64_t((range - 1) >> shift) + 1;
    outcome o = deal(
        &rows_by_part, parts, [shift](uint32_t code) { return code >> shift; }, INT64_MAX, by_rows ? out : nullptr);
    if (o != outcome::ok) return o;
    if (!out->states.open(plan, int64_t(range))) return outcome::oom;
    o = each_part(parts, [&](int64_t p) {
        out->states.clear(p << shift, std::min(int64_t(range), (p + 1) << shift));
        for (int64_t at = rows_by_part.start[p], end = rows_by_part.start[p + 1]; at < end; at += block_rows) {
            const void* items[fold_plan::most_inputs];
            rows_by_part.at(at, plan, items);
            out->states.update(&rows_by_part.code[at], items, rows_by_part.places_at(at),
                               std::min(block_rows, end - at));
        }
        return true;
    });
    if (o != outcome::ok) return o;
    return by_rows ? outcome::ok : occupied(out, int64_t(range));
}

// Deals codes out by their size, so that the parts come out in order. The borders are taken from a look
// at some rows; where one part becomes far larger than the others, their hashes deal them better.
struct grouping::by_size {
    int shift;
    buffer<uint16_t> part; // by the code's highest bits
    uint32_t operator()(uint64_t code) const { return part[int64_t(code >> shift)]; }
};
static constexpr int border_bits = 14;

bool grouping::choose_borders(by_size* out, int64_t parts) const {
    out->shift = std::max(0, int(std::bit_width(keys.range() - 1)) - border_bits);
    int64_t steps = int64_t((keys.range() - 1) >> out->shift) + 1;
    out->part = buffer<uint16_t>(steps);
    auto seen = buffer<uint32_t>::zeroed(steps);
    if (!out->part || !seen) return false;
    int64_t sum = 0, sampled = each_sample(64, [&](const uint64_t*code, int64_t n) {
                         for (int64_t i = 0; i < n; ++i) ++seen[int64_t(code[i] >> out->shift)];
                     });
    for (int64_t k = 0; k < steps; sum += seen[k++])
        out->part[k] = uint16_t(std::min(parts - 1, sum * parts / std::max<int64_t>(sampled, 1)));
    return true;
}

outcome grouping::by_table_in_parts(found_groups* out) {
    int64_t n = rows.count();
    int bits = std::clamp(int(std::bit_width(uint64_t(n >> 15))), 4, 11);
    int64_t parts = int64_t{1} << bits;
    dealt<uint64_t> rows_by_part;
    by_size size;
    if (!choose_borders(&size, parts)) return outcome::oom;
    outcome o = deal(&rows_by_part, parts, size, 8 * (n / parts) + tal_task_items);
    if (o == outcome::ok && !rows_by_part.parts) {
        o = deal(&rows_by_part, parts, [shift = 64 - bits](uint64_t code) { return code_hash(code) >> shift; });
    }
    if (o != outcome::ok) return o;
    // A part has at most as many groups as rows: their states begin where the rows do.
    buffer<int64_t> place(parts + 1);
    buffer<uint32_t> state(n);
    if (!place || !state || !out->states.open(plan, n)) return outcome::oom;
    o = each_part(parts, [&](int64_t p) {
        code_table table;
        int64_t start = rows_by_part.start[p];
        if (!table.reserve(rows_by_part.start[p + 1] - start)) return false;
        for (int64_t at = start, end = rows_by_part.start[p + 1]; at < end; at += block_rows) {
            const void* items[fold_plan::most_inputs];
            uint32_t group[block_rows];
            int64_t m = std::min(block_rows, end - at), before = table.count();
            if (!table.numbers(&rows_by_part.code[at], m, group)) return false;
            for (int64_t i = 0; i < m; ++i) group[i] += uint32_t(start);
            out->states.clear(start + before, start + table.count());
            rows_by_part.at(at, plan, items);
            out->states.update(group, items, rows_by_part.places_at(at), m);
        }
        place[p] = table.count();
        if (keys.ordered() && order != group_order::rows)
            return sort_part(table, &rows_by_part.code[start], &state[start], uint32_t(start));
        if (table.count()) memcpy(&rows_by_part.code[start], table.codes(), table.count() * sizeof(uint64_t));
        for (int64_t k = 0; k < table.count(); ++k) state[start + k] = uint32_t(start + k);
        return true;
    });
    if (o != outcome::ok) return o;
    for (int64_t p = 0; p < parts; ++p) out->count += std::exchange(place[p], out->count);
    place[parts] = out->count;
    out->state = buffer<uint32_t>(out->count);
    out->code = buffer<uint64_t>(out->count);
    if (!out->state || !out->code) return outcome::oom;
    return each_part(parts, [&](int64_t p) {
        int64_t start = rows_by_part.start[p], k = place[p], count = place[p + 1] - k;
        memcpy(&out->state[k], &state[start], count * sizeof(uint32_t));
        memcpy(&out->code[k], &rows_by_part.code[start], count * sizeof(uint64_t));
        return true;
    });
}

// The codes of a table in ascending order, and the states that belong to them.
bool grouping::sort_part(const code_table& table, uint64_t* code, uint32_t* state, uint32_t first_state) {
    int64_t n = table.count();
    if (!n) return true;
    // The groups' numbers stand in for the lowest bits where a word has no room for both.
    auto [low, high] = std::minmax_element(table.codes(), table.codes() + n);
    uint64_t base = *low;
    int number_bits = std::bit_width(uint64_t(n - 1)), code_bits = std::bit_width(*high - base);
    int dropped = std::max(0, number_bits + code_bits - 64);
    buffer<uint64_t> word(n), other(n);
    if (!word || !other) return false;
    for (int64_t k = 0; k < n; ++k) word[k] = (table.codes()[k] - base) >> dropped << number_bits | uint64_t(k);
    radix_sort_here(word.get(), other.get(), n, number_bits, number_bits + code_bits - dropped);
    for (int64_t k = 0; k < n; ++k) {
        uint32_t number = uint32_t(word[k] & ((uint64_t{1} << number_bits) - 1));
        uint64_t mine = table.codes()[number];
        int64_t at = k;
        for (; dropped && at > 0 && code[at - 1] > mine; --at) code[at] = code[at - 1], state[at] = state[at - 1];
        code[at] = mine;
        state[at] = first_state + number;
    }
    return true;
}
