// Nearly as many groups as rows. Their answer is as large as the table, and as little as can be lies beside it: rows are
// dealt out by the order of their keys, each part is put in order where it lies, and then the parts become the answer one
// after the other. What was dealt out goes as the answer grows:
//
//     dealt    | 3 1 2 | 6 4 5 4 | ...    keys, and what the folds read of their rows
//     ordered  | 1 2 3 | 4 4 5 6 | ...    each part in the cache; now the number of groups is known
//     answer   | 1 2 3 | 4 5 6 | ...      keys and results
//
// What will not fit into memory is refused before the rows are read.
#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <optional>
#include <span>

#include "mem/pages.h"
#include "ops/groups/dealing.h"
#include "ops/groups/ordered_codes.h"
#include "ops/order/radix.h"

int64_t rows_answered_in_parts = 1 << 21;

namespace {

constexpr int64_t groups_at_once = 4096; // whose states and answers stay in the cache
constexpr int step_bits = 14;

// Parts of the codes in ascending order, which have equally many of some rows that were looked at. The highest bits lead to
// the few parts that a code can be in, mostly one.
class code_parts {
public:
    // The codes' highest 64 bits, in ascending order; beneath there are some more.
    bool open(const std::vector<uint64_t>& seen, int64_t parts, int bits) {
        beneath = std::max(0, bits - 64);
        shift = std::max(0, bits - beneath - step_bits);
        const int64_t steps = int64_t{1} << std::min(bits, step_bits);
        border = buffer<uint64_t>(parts + (int64_t{1} << beneath));
        step = buffer<uint16_t>(steps + 1);
        if (!border || !step) return false;
        border[0] = 0;
        const auto add = [&](uint64_t word) {
            if (border[count - 1] < word) border[count++] = word;
        };
        // The codes of one part differ by less than 2^64.
        uint64_t farthest = 1;
        for (int64_t p = 1; p < parts; ++p) {
            const uint64_t word = seen[seen.size() * size_t(p) / size_t(parts)];
            for (; beneath && farthest < uint64_t{1} << beneath && farthest << (64 - beneath) <= word; ++farthest)
                add(farthest << (64 - beneath));
            add(word);
        }
        for (; beneath && farthest < uint64_t{1} << beneath; ++farthest) add(farthest << (64 - beneath));
        for (int64_t s = 0, part = 0; s <= steps; ++s) {
            while (part + 1 < count && (s == steps || border[part + 1] <= uint64_t(s) << shift)) ++part;
            step[s] = uint16_t(part);
        }
        return true;
    }
    int64_t size() const { return count; }
    uint64_t top(uint64_t low, uint8_t high) const {
        return beneath ? low >> beneath | uint64_t{high} << (64 - beneath) : low;
    }
    void find(const uint64_t* low, const uint8_t* high, int64_t n, uint32_t* part) const {
        const uint16_t* const at = step.get();
        const uint64_t* const borders = border.get();
        for (int64_t i = 0; i < n; ++i) {
            const uint64_t word = top(low[i], beneath ? high[i] : 0), s = word >> shift;
            const uint32_t first = at[s], last = at[s + 1];
            part[i] = first;
            if (first != last)
                part[i] = uint32_t(std::upper_bound(borders + first + 1, borders + last + 1, word) - borders) - 1;
        }
    }
    // Where a part begins: the lower 64 bits, and those above.
    uint64_t low(int64_t part) const { return border[part] << beneath; }
    uint8_t high(int64_t part) const { return beneath ? uint8_t(border[part] >> (64 - beneath)) : 0; }

private:
    buffer<uint64_t> border; // by part: where it begins, without the bits beneath
    buffer<uint16_t> step;   // by the highest bits: the part of the first such code
    int64_t count = 1;
    int beneath = 0, shift = 0;
};

// The places of n codes in ascending order from `base` on; equal ones keep theirs. `more` are their next words.
bool order_of(const uint64_t* code, int64_t n, uint64_t base, std::span<const uint64_t* const> more, uint32_t* place) {
    buffer<uint64_t> word(n), other(n);
    if (!word || !other) return false;
    uint64_t low = ~uint64_t{0}, high = 0;
    for (int64_t i = 0; i < n; ++i) low = std::min(low, code[i] - base), high = std::max(high, code[i] - base);
    const uint64_t first = base + low;
    const int number_bits = int(std::bit_width(uint64_t(n - 1))), code_bits = int(std::bit_width(high - low)),
              dropped = std::max(0, number_bits + code_bits - 64);
    for (int64_t i = 0; i < n; ++i) word[i] = (code[i] - first) >> dropped << number_bits | uint64_t(i);
    radix_sort_here(word.get(), other.get(), n, number_bits, number_bits + code_bits - dropped);
    const uint64_t mask = (uint64_t{1} << number_bits) - 1;
    for (int64_t i = 0; i < n; ++i) place[i] = uint32_t(word[i] & mask);
    for (int64_t start = 0, end; (dropped || !more.empty()) && start < n;
         start = end) { // which agree in all that had room
        for (end = start + 1; end < n && word[end] >> number_bits == word[start] >> number_bits;) ++end;
        if (end - start == 1) continue;
        std::sort(place + start, place + end, [&](uint32_t a, uint32_t b) {
            if (code[a] != code[b]) return code[a] - first < code[b] - first;
            for (const uint64_t* next : more) {
                if (next[a] != next[b]) return next[a] < next[b];
            }
            return a < b;
        });
    }
    return true;
}

// Gives back the large pages that begin before `to`, after those that begin before `from`.
void give_back(const buffer<char>& items, int64_t from, int64_t to) {
    constexpr uintptr_t page = uintptr_t{1} << 21;
    const auto start = reinterpret_cast<uintptr_t>(items.get()), first = (start + page - 1) & -page,
               begin = std::max(first, (start + uintptr_t(from)) & -page), end = (start + uintptr_t(to)) & -page;
    if (begin < end) tal_vm_release(reinterpret_cast<void*>(begin), end - begin);
}

} // namespace

bool grouping::have_few_rows() const {
    const int64_t n = rows.extent();
    if (n < rows_answered_in_parts || n >= int64_t(UINT32_MAX) || keys.none()) return false;
    if (keys.range() && keys.range() <= 4 * uint64_t(n)) return false; // codes are places
    return expected_groups() > rows.count() / 4 && !seem_to_ascend();
}

class grouping::ordered_rows {
public:
    ordered_rows(grouping& way, const ordered_codes& codes) : way(way), codes(codes), words(codes.words()) {}

    outcome deal_out();
    outcome put_in_order(); // and counts the groups
    outcome answer(const ref& empty, const answer_maker& make, ref* out) const;

private:
    outcome choose_borders(int64_t parts);
    bool part_in_order(int64_t part);
    bool is_new(int64_t row) const { // row and the one before, in order, are of two groups
        for (int w = 0; w < words; ++w) {
            const uint64_t* const code = dealt_out->codes_at(row, w);
            if (code[0] != code[-1]) return true;
        }
        return false;
    }
    int64_t add_rows(int64_t from, int64_t end, found_groups* to, uint64_t* first) const;
    bool answer_part(int64_t part, const answer_maker& make, const ref& out, std::atomic<uint64_t>* with_nulls) const;

    grouping& way;
    const ordered_codes& codes;
    const int words;
    code_parts by;
    std::optional<dealt<uint64_t>> dealt_out;
    buffer<int64_t> place; // of each part's groups in the answer, and how many there are
};

outcome grouping::ordered_rows::choose_borders(int64_t parts) {
    constexpr int64_t looks = 64;
    const int64_t extent = way.rows.extent();
    std::vector<uint64_t> seen;
    const int beneath = std::max(0, codes.first_bits() - 64);
    buffer<uint64_t> word(words * block_rows);
    if (!word) return outcome::oom;
    for (int64_t k = 0; k < looks; ++k) {
        int64_t scratch[block_rows], at = extent / looks * k / 64 * 64;
        uint8_t high[block_rows];
        const row_block b = way.rows.block(at, std::min(extent, at + block_rows / 2), scratch);
        if (!codes.codes(b, word.get(), block_rows, high)) return outcome::outside;
        for (int64_t i = 0; i < b.n; ++i)
            seen.push_back(beneath ? word[i] >> beneath | uint64_t{high[i]} << (64 - beneath) : word[i]);
    }
    if (seen.empty()) return outcome::unordered;
    std::ranges::sort(seen);
    return by.open(seen, parts, codes.first_bits()) ? outcome::ok : outcome::oom;
}

outcome grouping::ordered_rows::deal_out() {
    const int64_t count = way.rows.count(), wanted = std::clamp<int64_t>(count >> 13, 16, 2048);
    if (const outcome o = choose_borders(wanted); o != outcome::ok) return o;
    const auto find = [&](const row_block& b, uint64_t* code, uint32_t* part) {
        uint8_t high[block_rows];
        if (!codes.codes(b, code, block_rows, high)) return false;
        by.find(code, high, b.n, part);
        return true;
    };
    dealt_out.emplace(by.size(), way.plan, way.wants_places, words);
    return way.deal(&*dealt_out, 0, way.rows.extent(), find, 8 * (count / wanted) + tal_task_items);
}

bool grouping::ordered_rows::part_in_order(int64_t p) {
    const int64_t start = dealt_out->start[p], n = dealt_out->rows_of(p);
    buffer<uint32_t> from(n);
    place[p] = 0;
    if (!from || !n) return !n;
    std::vector<const uint64_t*> more;
    for (int w = 1; w < words; ++w) more.push_back(dealt_out->codes_at(start, w));
    if (!order_of(dealt_out->codes_at(start), n, by.low(p), more, from.get())) return false;
    for (auto& lane : dealt_out->lanes) {
        buffer<char> old(n * lane.width);
        if (!old) return false;
        char* const here = lane.items.get() + start * lane.width;
        memcpy(old.get(), here, size_t(n * lane.width));
        with_width(uint32_t(lane.width), [&]<class Item>(type_tag<Item>) {
            for (int64_t i = 0; i < n; ++i)
                reinterpret_cast<Item*>(here)[i] = reinterpret_cast<const Item*>(old.get())[from[i]];
        });
    }
    int64_t groups = 1;
    for (int64_t i = 1; i < n; ++i) groups += is_new(start + i);
    place[p] = groups;
    return true;
}

outcome grouping::ordered_rows::put_in_order() {
    const int64_t parts = by.size();
    place = buffer<int64_t>(parts + 1);
    if (!place) return outcome::oom;
    const outcome o = each_part(parts, [&](int64_t p) { return part_in_order(p); });
    if (o != outcome::ok) return o;
    int64_t count = 0;
    for (int64_t p = 0; p < parts; ++p) count += std::exchange(place[p], count);
    place[parts] = count;
    return outcome::ok;
}

// Folds rows into the states of their groups, as far as there are states, and answers where that ended. `first` receives
// the words of each group's code.
int64_t grouping::ordered_rows::add_rows(int64_t at, int64_t end, found_groups* g, uint64_t* first) const {
    g->count = 0;
    g->states.clear(0, groups_at_once);
    while (at < end) {
        uint32_t group[block_rows];
        int64_t n = 0;
        for (const int64_t most = std::min(block_rows, end - at); n < most; ++n) {
            if (!g->count || is_new(at + n)) {
                if (g->count == groups_at_once) break;
                for (int w = 0; w < words; ++w) first[w * groups_at_once + g->count] = *dealt_out->codes_at(at + n, w);
                ++g->count;
            }
            group[n] = uint32_t(g->count - 1);
        }
        if (!n) break;
        const void* items[fold_plan::most_inputs];
        dealt_out->at(at, items);
        g->states.update(group, items, dealt_out->places_at(at), n);
        at += n;
    }
    return at;
}

bool grouping::ordered_rows::answer_part(int64_t p, const answer_maker& make, const ref& out,
                                         std::atomic<uint64_t>* with_nulls) const {
    found_groups g;
    g.state = buffer<uint32_t>(groups_at_once);
    if (!g.state || !g.states.open(way.plan, groups_at_once)) return false;
    std::iota(g.state.get(), g.state.get() + groups_at_once, 0);
    buffer<uint64_t> first(words * groups_at_once);
    buffer<uint8_t> high(groups_at_once);
    if (!first || !high) return false;
    for (int64_t at = dealt_out->start[p], end = dealt_out->start[p + 1], to = place[p]; at < end; to += g.count) {
        at = add_rows(at, end, &g, first.get());
        for (int64_t i = 0; i < g.count; ++i) high[i] = uint8_t(by.high(p) + (first[i] < by.low(p)));
        g.values.clear();
        for (int k = 0; k < codes.columns(); ++k) {
            g.values.push_back(codes.decode(k, first.get(), groups_at_once, high.get(), g.count));
            if (g.values.back().failed()) return false;
        }
        const ref made = make(g);
        if (made.failed()) return false;
        uint64_t nulls = 0;
        for (int64_t k = 0; k < made->len; ++k) {
            const tal_t *const column = tal_items(made)[k], *const all_of_it = tal_items(out)[k];
            const int64_t width = tal_width(column);
            memcpy(tal_data<char>(all_of_it) + to * width, tal_data<char>(column), size_t(g.count * width));
            if (column->type != TAL_SYM && tal_may_have_nulls(column)) nulls |= uint64_t{1} << k;
        }
        if (nulls) *with_nulls |= nulls;
    }
    return true;
}

outcome grouping::ordered_rows::answer(const ref& empty, const answer_maker& make, ref* answer) const {
    const int64_t parts = by.size(), count = place[parts];
    ref out = tal_list_new(empty->len);
    for (int64_t k = 0; k < empty->len; ++k) {
        ref column = tal_vec_like(tal_items(empty)[k], count);
        if (column.failed()) return outcome::oom;
        out = tal_list_push(std::move(out), std::move(column));
    }
    if (out.failed()) return outcome::oom;
    std::atomic<uint64_t> with_nulls = 0; // a bit for each column
    const int64_t rounds = std::clamp<int64_t>(count >> 19, 1, 16);
    for (int64_t r = 0, from = 0, to; r < rounds; ++r, from = to) {
        to = parts * (r + 1) / rounds;
        const outcome o =
            each_part(to - from, [&](int64_t p) { return answer_part(from + p, make, out, &with_nulls); });
        if (o != outcome::ok) return o;
        for (const auto& lane : dealt_out->lanes)
            give_back(lane.items, dealt_out->start[from] * lane.width, dealt_out->start[to] * lane.width);
    }
    for (int64_t k = 0; k < out->len; ++k) {
        if (with_nulls >> k & 1) tal_items(out)[k]->attrs |= TAL_ATTR_HAS_NULLS;
    }
    *answer = std::move(out);
    return outcome::ok;
}

// At least so many bytes lie beside the table: first the rows that were dealt out, and in the end the answer. How many
// groups there are is known only roughly yet.
int64_t grouping::least_bytes(const ref& empty) const {
    int64_t row = int64_t(sizeof(uint64_t)), group = 0;
    for (const tal_t* x : plan.inputs) row += tal_width(x);
    for (const tal_t* column : items<tal_t*>(empty)) group += tal_width(column);
    return std::max(rows.count() * row, surely_groups() * group);
}

outcome grouping::in_order(const answer_maker& make, ref* answer) {
    found_groups none;
    none.state = buffer<uint32_t>(0);
    if (!none.state || !none.states.open(plan, 0)) return outcome::oom;
    keys.each_column([&](const tal_t* column) { none.values.push_back(tal_vec_like(column, 0)); });
    const ref empty = make(none);
    if (empty.failed() || std::ranges::any_of(items<tal_t*>(empty), tal_is_error)) return outcome::oom;
    if (!tal_vm_has_room(size_t(least_bytes(empty)))) return outcome::oom;

    ordered_codes codes;
    wants_places = plan.places;
    tal_err_t status = codes.open(keys, rows);
    for (int look = 0; !status; ++look) {
        ordered_rows ordered(*this, codes);
        outcome o = ordered.deal_out();
        if (o == outcome::ok) o = ordered.put_in_order();
        if (o == outcome::ok) o = ordered.answer(empty, make, answer);
        if (o != outcome::outside || look) return o;
        status = codes.measure();
    }
    return status == TAL_ERR_OOM ? outcome::oom : status == TAL_ERR_CANCEL ? outcome::cancel : outcome::unordered;
}

ref answer_in_parts(const key_codes& keys, const fold_plan& plan, const row_set& rows, const expression* computed,
                    const answer_maker& make) {
    if (rows.extent() < rows_answered_in_parts) return ref();
    grouping way(keys, group_order::keys, plan, rows, computed, nullptr);
    ref answer;
    if (!way.have_few_rows()) return answer;
    switch (way.in_order(make, &answer)) {
    case outcome::ok: return answer;
    case outcome::oom: return tal_oom();
    case outcome::cancel: return tal_error("cancel", nullptr);
    default: return ref();
    }
}
