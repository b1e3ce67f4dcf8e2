// More groups than fit into a cache. Some of the rows at a time are dealt out by their codes, and each part of them is
// folded by itself. What is copied of the rows stays small that way, however many there are; the states of all groups
// stay where they are.
#include <bit>
#include <cstring>
#include <numeric>

#include "mem/limits.h"
#include "mem/pages.h"
#include "ops/groups/dealing.h"
#include "ops/order/radix.h"

int64_t bytes_dealt_by_thread = int64_t{10} << 20;

static constexpr int64_t bytes_of_entry = 24; // in a table: code, state, place

// How much of the extent to deal out at a time. Each time all states are fetched, so the rows are to be more than those,
// as long as there is memory.
int64_t grouping::extent_at_once(int64_t code_bytes, int64_t bytes_of_states) const {
    int64_t row_bytes = code_bytes + (wants_places ? int64_t(sizeof(uint32_t)) : 0);
    for (const tal_t* x : plan.inputs) row_bytes += tal_width(x);
    const int64_t extent = rows.extent(), n = order == group_order::rows ? extent : rows.count();
    // Threads wait for each other each time; one alone does not.
    const int64_t threads = tal_pool_threads(), usual = bytes_dealt_by_thread * threads / (threads == 1 ? 2 : 1);
    int64_t bytes = std::max(usual, bytes_of_states);
    if (n * row_bytes > usual) {
        // Each row may also bring a group, and its columns may have to be expanded.
        const double share = double(row_bytes) / double(2 * row_bytes + plan.state_bytes + bytes_of_entry);
        bytes = std::clamp(int64_t(double(tal_available_memory() / 2) * share), usual / 8, bytes);
    }
    const int64_t times = n * row_bytes / bytes + 1;
    return (extent / times / tal_task_items + 1) * tal_task_items;
}

namespace {

// Deals codes out in short stretches, which take turns: in many tables rows that are near have codes that are near, and
// yet all parts are to get some of them.
struct by_stretch {
    by_stretch(uint64_t codes, uint64_t most_of_part) : range(int64_t(codes)) {
        int shift = std::bit_width(std::max<uint64_t>(most_of_part, 1024)) - 1;
        while ((codes - 1) >> shift >= 2048) ++shift;
        bits = shift - 3;
        part_bits = std::bit_width((codes - 1) >> shift);
    }
    int64_t parts() const { return int64_t{1} << part_bits; }
    // In each round all parts get one, not always in the same order: else the states of a part would share a few lines of
    // the cache.
    uint32_t operator()(uint32_t code) const {
        const uint32_t stretch = code >> bits;
        return (stretch ^ stretch >> part_bits) & ((1u << part_bits) - 1);
    }
    template <class F>
    void each_stretch(int64_t part, F&& f) const { // f(first code, the one behind the last)
        for (int64_t round = 0; round << part_bits << bits < range; ++round) {
            const int64_t start = (round << part_bits | ((part ^ round) & (parts() - 1))) << bits;
            if (start < range) f(start, std::min(range, start + (int64_t{1} << bits)));
        }
    }

    int64_t range;
    int bits, part_bits;
};

} // namespace

outcome grouping::by_code_in_parts(found_groups* out) {
    const bool by_rows = order == group_order::rows, has_firsts = wants_places && plan.find(fold::first, nullptr) >= 0;
    const int64_t range = int64_t(keys.range()), extent = rows.extent();
    const by_stretch part_of(
        keys.range(), std::min<uint64_t>(cache_bytes / plan.state_bytes, keys.range() / (2 * tal_pool_threads())));
    first_codes listed;
    buffer<uint8_t> met; // by code, where nothing else tells which there are
    if (by_rows && !listed.open(range)) return outcome::oom;
    if (!by_rows && !plan.counted && !has_firsts && !(met = buffer<uint8_t>::zeroed(range))) return outcome::oom;
    if (!out->states.open(plan, range)) return outcome::oom;
    {
        dealt<uint32_t> some(part_of.parts(), plan, wants_places);
        const int64_t at_once = extent_at_once(sizeof(uint32_t), range * plan.state_bytes);
        for (int64_t from = 0; from < extent; from += at_once) {
            outcome o = deal(&some, from, std::min(extent, from + at_once), parts_by(part_of), INT64_MAX,
                             by_rows ? &listed : nullptr);
            if (o != outcome::ok) return o;
            o = each_part(some.parts, [&](int64_t p) {
                part_of.each_stretch(p, [&](int64_t start, int64_t end) {
                    if (from) out->states.fetch(start, end);
                    else out->states.clear(start, end);
                });
                for (int64_t at = some.start[p], end = some.start[p + 1]; at < end; at += block_rows) {
                    const void* items[fold_plan::most_inputs];
                    const uint32_t* const code = some.codes_at(at);
                    const int64_t n = std::min(block_rows, end - at);
                    some.at(at, items);
                    out->states.update(code, items, some.places_at(at), n);
                    uint8_t* const is_there = met.get();
                    for (int64_t i = 0; is_there && i < n; ++i) is_there[code[i]] = 1;
                }
                return true;
            });
            if (o != outcome::ok) return o;
        }
    }
    if (!by_rows) return occupied(out, range, met.get());
    const tal_err_t status = listed.finish(out);
    return !status ? outcome::ok : status == TAL_ERR_OOM ? outcome::oom : outcome::cancel;
}

static constexpr int border_bits = 14;

grouping::by_size grouping::choose_borders(int64_t parts, buffer<uint16_t>& part) const {
    const int shift = std::max(0, int(std::bit_width(keys.range() - 1)) - border_bits);
    int64_t steps = int64_t((keys.range() - 1) >> shift) + 1;
    part = buffer<uint16_t>(steps);
    auto seen = buffer<uint32_t>::zeroed(steps);
    if (!part || !seen) return {};
    int64_t sum = 0, sampled = each_sample(64, [&](const uint64_t*code, int64_t n) {
                         for (int64_t i = 0; i < n; ++i) ++seen[int64_t(code[i] >> shift)];
                     });
    for (int64_t k = 0; k < steps; sum += seen[k++])
        part[k] = uint16_t(std::min(parts - 1, sum * parts / std::max<int64_t>(sampled, 1)));
    return {shift, part.get()};
}

// Whether rows that are near belong to parts all over, so that all threads have work wherever one looks.
bool grouping::are_spread(const by_size& part_of, int64_t parts) const {
    int64_t expected = 0, met = 0;
    each_sample(16, [&](const uint64_t* code, int64_t n) {
        std::vector<uint8_t> here(size_t(parts), 0);
        for (int64_t i = 0; i < n; ++i) met += !std::exchange(here[part_of(code[i])], 1);
        expected += std::min(n, parts);
    });
    return met > expected / 4;
}

// The groups of one part.
struct grouping::part_groups {
    code_table table;
    buffer<uint32_t> state_of; // by number, where rows come more than once
    int64_t count = 0, room = 0;
    uint64_t* code = nullptr; // once all rows have come, in the order that is asked for
    uint32_t* state = nullptr;
    buffer<uint64_t> codes;
    buffer<uint32_t> states;

    bool make_room(int64_t n) {
        if (n <= room) return true;
        room = 2 * n;
        return state_of.resize(room);
    }
    bool make_lists() {
        codes = buffer<uint64_t>(count), states = buffer<uint32_t>(count);
        code = codes.get(), state = states.get();
        return code && state;
    }
    // Fills in the lists; the table goes. Without `state_of`, the states follow each other from `first` on.
    bool finish(bool ordered, int64_t first) {
        if (ordered && !sort_codes(table, code, state)) return false;
        if (!ordered) std::copy_n(table.codes(), count, code), std::iota(state, state + count, 0);
        for (int64_t k = 0; k < count; ++k) state[k] = state_of ? state_of[state[k]] : uint32_t(first) + state[k];
        table = {};
        state_of = {};
        return true;
    }
};

template <class Part>
outcome grouping::by_table_in_parts(found_groups* out, int64_t parts, int64_t groups, Part&& part_of, int64_t most) {
    std::unique_ptr<part_groups[]> all(new (std::nothrow) part_groups[parts]);
    if (!all) return outcome::oom;
    const bool ordered = keys.ordered() && order != group_order::rows;
    const int64_t extent = rows.extent();
    std::atomic<int64_t> count = 0;
    dealt<uint64_t> some(parts, plan, wants_places);
    buffer<uint32_t> of_rows;
    for (int64_t from = 0, to; from < extent; from = to) {
        const int64_t bytes = std::max(groups, count.load()) * (plan.state_bytes + bytes_of_entry);
        to = std::min(extent, from + extent_at_once(sizeof(uint64_t), bytes));
        outcome o = deal(&some, from, to, parts_by(part_of), from ? INT64_MAX : most);
        if (o != outcome::ok) return o;
        const int64_t room = count + some.start[parts]; // as each row may have a group of its own
        fold_states& states = out->states;
        // What grows is not counted in full before it is filled.
        const int64_t likely = std::min(room, 2 * std::max(groups, count.load())) - count;
        if (from && likely > 0 && !tal_vm_has_room(size_t(likely * (plan.state_bytes + bytes_of_entry))))
            return outcome::oom;
        if (room > states.capacity() && !(from ? states.grow(room) : states.open(plan, room))) return outcome::oom;
        // Where all rows come at once, what belongs to a part's groups begins where its rows do.
        const bool once = !from && to == extent;
        if (once && !(of_rows = buffer<uint32_t>(room))) return outcome::oom;
        o = each_part(parts, [&](int64_t p) {
            part_groups& mine = all[p];
            const int64_t start = some.start[p];
            if (!from && !mine.table.reserve(std::min(some.rows_of(p), 2 * groups / parts + 64))) return false;
            for (int64_t at = start, end = some.start[p + 1]; at < end; at += block_rows) {
                const void* items[fold_plan::most_inputs];
                uint32_t group[block_rows];
                const int64_t m = std::min(block_rows, end - at), before = mine.count;
                if (!mine.table.numbers(some.codes_at(at), m, group)) return false;
                mine.count = mine.table.count();
                const int64_t fresh = mine.count - before, first = once    ? start + before
                                                                   : fresh ? count.fetch_add(fresh)
                                                                           : 0;
                states.clear(first, first + fresh);
                if (once) {
                    for (int64_t i = 0; i < m; ++i) group[i] += uint32_t(start);
                } else {
                    if (!mine.make_room(mine.count)) return false;
                    const uint32_t* const state_of = mine.state_of.get();
                    std::iota(mine.state_of.get() + before, mine.state_of.get() + mine.count, uint32_t(first));
                    for (int64_t i = 0; i < m; ++i) group[i] = state_of[group[i]];
                }
                some.at(at, items);
                states.update(group, items, some.places_at(at), m);
            }
            if (to < extent) return true;
            if (once) mine.code = some.codes_at(start), mine.state = &of_rows[start];
            else if (!mine.make_lists()) return false;
            return mine.finish(ordered, start);
        });
        if (o != outcome::ok) return o;
        if (!once) continue;
        count = 0;
        for (int64_t p = 0; p < parts; ++p) count += all[p].count;
    }
    if (!of_rows) some.lanes.clear();
    out->count = count;
    out->state = buffer<uint32_t>(count);
    out->code = buffer<uint64_t>(count);
    buffer<int64_t> place(parts);
    if (!out->state || !out->code || !place) return outcome::oom;
    for (int64_t p = 0, sum = 0; p < parts; ++p) place[p] = std::exchange(sum, sum + all[p].count);
    return each_part(parts, [&](int64_t p) {
        const part_groups mine = std::move(all[p]);
        std::copy_n(mine.code, mine.count, &out->code[place[p]]);
        std::copy_n(mine.state, mine.count, &out->state[place[p]]);
        return true;
    });
}

outcome grouping::by_table_in_parts(found_groups* out) {
    const int64_t n = rows.count(), groups = expected_groups();
    const int bits = std::clamp(int(std::bit_width(uint64_t(groups >> 15))), 4, 11);
    const int64_t parts = int64_t{1} << bits;
    buffer<uint16_t> borders;
    const by_size size = choose_borders(parts, borders);
    if (!size.part) return outcome::oom;
    outcome o = outcome::unordered;
    if (extent_at_once(sizeof(uint64_t), groups * (plan.state_bytes + bytes_of_entry)) >= rows.extent() ||
        are_spread(size, parts))
        o = by_table_in_parts(out, parts, groups, size, 8 * (n / parts) + tal_task_items);
    if (o != outcome::unordered) return o;
    return by_table_in_parts(
        out, parts, groups, [shift = 64 - bits](uint64_t code) { return code_hash(code) >> shift; }, INT64_MAX);
}

// The codes of a table in ascending order, and their numbers there.
bool grouping::sort_codes(const code_table& table, uint64_t* code, uint32_t* place) {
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
        for (; dropped && at > 0 && code[at - 1] > mine; --at) code[at] = code[at - 1], place[at] = place[at - 1];
        code[at] = mine;
        place[at] = number;
    }
    return true;
}
