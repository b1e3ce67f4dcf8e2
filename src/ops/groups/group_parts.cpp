// The rows are dealt out to parts, and then the threads take part after part and lay out its groups: so what is written
// stays in the cache. Where memory is short that happens in rounds, each for some of the parts.
//
//     rows     | c a b d a c ... |       by group
//     dealt    | a b a b | c d c | ...   part after part
//     arranged | a a b b |               group after group, for one part
#include "ops/groups/group_parts.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <numeric>

#include "mem/pages.h"
#include "ops/groups/by_values.h"
#include "ops/groups/count_by_part.h"
#include "ops/items/half_items.h"
#include "ops/rows/collect.h"
#include "ops/rows/fill.h"
#include "runtime/pool.h"
#include "vec/str.h"

namespace {

constexpr int64_t part_rows = 1 << 15;  // about so many rows are a part, if the groups allow it
constexpr int64_t worth_part = 1 << 11; // a group of so many is one by itself
constexpr int64_t many_rows = 1 << 21;  // of which copies are kept short

// Numbers of groups are as narrow as a part allows: they are written and read beside each item.
template <class F>
void with_number(uint32_t width, F&& f) {
    if (width == 1) f(type_tag<uint8_t>());
    else if (width == 2) f(type_tag<uint16_t>());
    else f(type_tag<uint32_t>());
}

} // namespace

group_part::group_part(std::span<const ref> whole, const row_groups& numbers) : group_width(sizeof(uint32_t)) {
    groups.count = numbers.count;
    if (numbers.count > 1) groups.group = row_set::all(numbers.group->len).column(numbers.group);
    if (groups.group.failed()) return;
    if (groups.group) group = groups.numbers();
    groups.start = buffer<int64_t>(numbers.count + 1);
    if (groups.start) std::copy_n(numbers.start.get(), numbers.count + 1, groups.start.get());
    columns.reserve(whole.size());
    for (const ref& column : whole) columns.push_back({column, column, 0});
}

group_part::items group_part::read(size_t k) const {
    items all;
    if (group || columns[k].is_half()) all.own = arranged(k);
    else all.lying = stretch_of(columns[k].home, columns[k].at, columns[k].at + groups.start[groups.count]);
    return all;
}

ref group_part::arranged(size_t k) const {
    const dealt_items& dealt = columns[k];
    const tal_t* const column = dealt.column;
    const int64_t n = groups.start[groups.count];
    ref out = tal_vec_like(column, n);
    if (out.failed() || !n) return out;
    if (column->type != TAL_SYM && tal_may_have_nulls(column)) out->attrs |= TAL_ATTR_HAS_NULLS;
    if (tal_t* pool = column->type == TAL_STR ? tal_str_pool(column) : nullptr) out->pool = share(pool).detach();
    buffer<int64_t> next(groups.count);
    if (!next) return tal_oom();
    memcpy(next.get(), groups.start.get(), size_t(groups.count) * sizeof(int64_t));
    const auto lay_out = [&]<class Item, class From>(type_tag<Item>, type_tag<From>) {
        const From* const from = tal_data<From>(dealt.home) + dealt.at;
        Item* const to = tal_data<Item>(out);
        if (!group) return void(std::copy_n(from, n, to));
        with_number(group_width, [&]<class Number>(type_tag<Number>) {
            const auto* const number = static_cast<const Number*>(group); // all in registers: they would be read again
            int64_t* const place = next.get();                            // behind each item
            for (int64_t i = 0; i < n; ++i) to[place[number[i]]++] = from[i];
        });
    };
    if (!dealt.is_half()) with_width(tal_width(column), [&]<class Item>(type_tag<Item> item) { lay_out(item, item); });
    else if (dealt.home->type == TAL_F32) lay_out(type_tag<double>(), type_tag<float>());
    else lay_out(type_tag<int64_t>(), type_tag<int32_t>());
    return out;
}

int64_t rows_laid_out_at_once = int64_t{1} << 25;

class dealt_rows {
public:
    dealt_rows(const row_groups& all, std::span<const ref> columns)
        : numbers(all), rows(all.start[all.count]),
          chunk(all.stretches.size ? all.stretches.size : rows_of_stretch(rows)), chunks((rows + chunk - 1) / chunk),
          at_once(std::min(rows, rows_laid_out_at_once)) {
        // A part of a single group lies in its order at once; but each takes a moment to begin with.
        const int64_t alone = std::clamp(rows / worth_part, usual_parts, most_parts),
                      wanted = std::clamp(rows / part_rows, few_parts, usual_parts);
        while (numbers.count > alone && (numbers.count - 1) >> shift >= wanted) ++shift;
        number_width = !shift ? 0 : shift <= 8 ? 1 : shift <= 16 ? 2 : 4;
        size_t width = number_width;
        for (const ref& column : columns) width += tal_width(column);
        // What is arranged takes memory as well.
        while (at_once > least_rows && !tal_vm_has_room(2 * width * size_t(at_once))) at_once /= 2;
    }
    int64_t parts() const { return ((numbers.count - 1) >> shift) + 1; }

    // Deals out the rows of some parts from `from` on, and answers the first part behind them.
    int64_t deal(int64_t from, std::span<const ref> columns, tal_err_t* status) {
        begin = from, end = from + 1;
        while (end < parts() && start(end + 1) - start(begin) <= at_once) ++end;
        *status = count ? TAL_OK : count_parts();
        if (!*status && !find_places()) *status = TAL_ERR_OOM;
        dealt.clear();
        group = {};
        if (!*status && shift) {
            group = buffer<char>(room() * number_width);
            if (!group) *status = TAL_ERR_OOM;
        }
        for (size_t k = 0; k < columns.size() && !*status; ++k) {
            const bool two = k + 1 < columns.size() && tal_width(columns[k]) >= 4 &&
                             tal_width(columns[k]) == tal_width(columns[k + 1]);
            *status = deal_items(columns[k], two ? columns[k + 1].get() : nullptr);
            k += two;
        }
        return end;
    }

    bool open(int64_t p, std::span<const ref> columns, group_part* out) const {
        const int64_t first = p << shift, last = std::min(numbers.count, (p + 1) << shift), row = place_of(p);
        out->groups.count = last - first;
        out->groups.start = buffer<int64_t>(last - first + 1);
        if (!out->groups.start) return false;
        for (int64_t g = first; g <= last; ++g) out->groups.start[g - first] = numbers.start[g] - numbers.start[first];
        for (size_t k = 0; k < dealt.size(); ++k) out->columns.push_back({columns[k], dealt[k], row});
        if (shift) out->group = group.get() + row * number_width;
        out->group_width = number_width;
        out->first = uint32_t(first);
        return true;
    }

private:
    static constexpr int64_t few_parts = 32, usual_parts = 256, most_parts = 1024, least_rows = 1 << 19;
    // Items between the places where the threads leave what is not dealt, and between parts: where those are equally large
    // and go on in step, all of them would want the same few lines of the cache.
    static constexpr int64_t apart = 16;
    static constexpr int64_t aside = 8;

    int64_t start(int64_t part) const { return numbers.start[std::min(numbers.count, part << shift)]; }
    int64_t place_of(int64_t part) const { return start(part) - start(begin) + (part - begin) * apart; }
    int64_t room() const { return place_of(end) + (chunks + 1) * apart; }
    // How many rows of each part lie in each chunk.
    tal_err_t count_parts() {
        count = buffer<int64_t>::zeroed(chunks * parts());
        if (!count) return TAL_ERR_OOM;
        if (numbers.stretches.size) {
            for (int64_t c = 0; c < chunks; ++c) {
                const uint32_t *const met = numbers.stretches.of(c), *const last = met + numbers.count;
                const int64_t some = int64_t{1} << shift;
                int64_t* part = &count[c * parts()];
                for (const uint32_t* from = met; from < last; from += some)
                    *part++ = std::accumulate(from, std::min(from + some, last), int64_t{0});
            }
            return TAL_OK;
        }
        const bool ran = parallel_each(chunks, [&](uint32_t, int64_t c) {
            const int64_t first = c * chunk;
            count_by_part(numbers, first, std::min(rows - first, chunk), shift, parts(), &count[c * parts()]);
        });
        return ran ? TAL_OK : TAL_ERR_CANCEL;
    }

    bool find_places() {
        place = buffer<int64_t>(chunks * (end - begin));
        for (int64_t p = begin; place && p < end; ++p) {
            int64_t sum = place_of(p);
            for (int64_t c = 0; c < chunks; ++c) {
                place[c * (end - begin) + p - begin] = sum;
                sum += count[c * parts() + p];
            }
        }
        return bool(place);
    }

    // Of one column, or of two with items of 4 bytes or 8.
    tal_err_t deal_items(const tal_t* column, const tal_t* other) {
        const uint32_t with_numbers = dealt.empty() ? number_width : 0;
        const bool all = end - begin == parts();
        ref to[2];
        for (int k = 0; k < 1 + (other != nullptr); ++k) {
            const tal_t* const from = k ? other : column;
            to[k] = tal_vec_like(from, room());
            if (to[k].failed()) return TAL_ERR_OOM;
            if (from->type != TAL_SYM && tal_may_have_nulls(from)) to[k]->attrs |= TAL_ATTR_HAS_NULLS;
        }
        const bool ran = parallel_each(chunks, [&](uint32_t, int64_t c) {
            with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
                const auto deal = [&]<class Number>(type_tag<Number>) {
                    const tal_t* const from[] = {column, other};
                    Item* const out[] = {tal_data<Item>(to[0]), other ? tal_data<Item>(to[1]) : nullptr};
                    if constexpr (sizeof(Item) == 4 || sizeof(Item) == 8) {
                        if (other)
                            return all ? deal_chunk<true, Number, 2>(c, from, out)
                                       : deal_chunk<false, Number, 2>(c, from, out);
                    }
                    all ? deal_chunk<true, Number, 1>(c, from, out) : deal_chunk<false, Number, 1>(c, from, out);
                };
                if (with_numbers) with_number(with_numbers, deal);
                else deal(type_tag<void>());
            });
        });
        dealt.push_back(std::move(to[0]));
        if (other) dealt.push_back(std::move(to[1]));
        return ran ? TAL_OK : TAL_ERR_CANCEL;
    }

    // The first columns take the numbers that groups have in their part along.
    template <bool All, class Number, int Columns, class Item>
    void deal_chunk(int64_t c, const tal_t* const* columns, Item* const* to) const {
        const int64_t dealt_parts = end - begin, rest = place_of(end) + c * apart, first = begin, by = shift;
        // Rows of other parts are written to a place that nobody reads; several of them take turns, as each waits for
        // the one before.
        int64_t next[most_parts + aside];
        std::copy_n(&place[c * dealt_parts], dealt_parts, next);
        std::fill_n(next + dealt_parts, aside, rest);
        auto* const group_to = static_cast<Number*>(static_cast<void*>(group.get()));
        const uint32_t within = (uint32_t{1} << by) - 1;
        Item *const to_x = to[0], *const to_y = to[Columns - 1];
        constexpr int64_t line = 64 / sizeof(Item); // where a part goes on soon is fetched beforehand
        uint32_t number_scratch[block_rows];
        Item scratch[Columns][block_rows]; // of columns that lie nowhere
        for (int64_t i = c * chunk, last = std::min(rows, i + chunk); i < last; i += block_rows) {
            const row_block some{i, std::min(block_rows, last - i)};
            const Item *const x = static_cast<const Item*>(block_items(columns[0], some, scratch[0])),
                              *const y = Columns == 1 ? x
                                                      : static_cast<const Item*>(block_items(columns[Columns - 1], some,
                                                                                             scratch[Columns - 1]));
            const auto* const number = numbers.numbers(some, number_scratch);
            for (int64_t k = 0; k < some.n; ++k) {
                const uint32_t g = number[k];
                const uint64_t part = uint64_t(int64_t(g >> by) - first);
                const bool here = All || part < uint64_t(dealt_parts);
                const int64_t p = here ? int64_t(part) : dealt_parts + k % aside, at = next[p];
                next[p] = at + here;
                to_x[at] = x[k];
                __builtin_prefetch(to_x + at + line, 1);
                if constexpr (Columns == 2) {
                    to_y[at] = y[k];
                    __builtin_prefetch(to_y + at + line, 1);
                }
                if constexpr (!std::is_void_v<Number>) {
                    group_to[at] = Number(g & within);
                    __builtin_prefetch(group_to + at + 64 / sizeof(Number), 1);
                }
            }
        }
    }

    const row_groups& numbers;
    const int64_t rows, chunk, chunks;
    int64_t at_once;                       // as many rows are dealt out, as far as memory allows
    int64_t shift = 0, begin = 0, end = 0; // a part has 1 << shift groups; those that are dealt
    buffer<int64_t> count, place;          // by chunk and part: its rows, and where they go
    std::vector<ref> dealt;                // by column
    uint32_t number_width = 0;             // of those below
    buffer<char> group;                    // of the dealt rows: its number within the part; none where each part is one
};

// Few rows are not worth dealing out: all groups are one part, and its answers are those of the whole.
static std::optional<ref> by_one_part(std::span<const ref> columns, const row_groups& numbers, size_t answers,
                                      const part_answers& f) {
    std::vector<ref> whole; // some may be read in blocks only
    for (const ref& column : columns) {
        whole.push_back(row_set::all(column->len).column(column));
        if (whole.back().failed()) return whole.back().share();
    }
    const group_part all(whole, numbers);
    if (!all.groups.start) return tal_oom();
    std::vector<std::optional<ref>> made(answers);
    f(all, made.data());
    ref out = tal_list_new(int64_t(answers));
    for (std::optional<ref>& column : made) {
        if (!column || column->failed()) return std::move(column);
        out = tal_list_push(std::move(out), std::move(*column));
    }
    return out;
}

// The answers of the parts, one behind the other. Lists that nobody else holds hand over their items: to count the many
// small ones of as many groups would take longer than to make them.
static ref join_answers(const ref& parts) {
    const std::span<tal_t*> all = items<tal_t*>(parts);
    if (!std::ranges::all_of(all, [](const tal_t* x) { return x->type == TAL_LIST && x->rc == 1 && !x->attrs; }))
        return join_alike(parts);
    std::vector<int64_t> start;
    int64_t count = 0;
    for (const tal_t* x : all) start.push_back(std::exchange(count, count + x->len));
    ref out = tal_vec_of_len(TAL_LIST, count);
    if (out.failed()) return out;
    const bool ran = parallel_each(int64_t(all.size()), [&](uint32_t, int64_t p) {
        std::copy_n(tal_items(all[size_t(p)]), all[size_t(p)]->len, tal_items(out) + start[size_t(p)]);
        all[size_t(p)]->len = 0;
    });
    return ran ? std::move(out) : tal_error("cancel", nullptr);
}

std::optional<ref> by_parts(std::span<const ref> columns, const row_groups& numbers, size_t answers,
                            const part_answers& f) {
    if (numbers.count && numbers.start[numbers.count] <= 2 * part_rows)
        return by_one_part(columns, numbers, answers, f);
    std::deque<half_items> halves;
    std::vector<ref> copied; // what is dealt out
    for (const ref& column : columns) {
        tal_t* const half = column->len >= many_rows ? halves.emplace_back().open(column) : nullptr;
        copied.push_back(half ? share(half) : column.share());
    }
    dealt_rows rows(numbers, copied);
    std::vector<ref> made; // by answer and part
    for (size_t k = 0; k < answers; ++k) made.push_back(tal_vec_of_len(TAL_LIST, rows.parts()));
    for (const ref& list : made) {
        if (list.failed()) return list.share();
    }
    std::atomic<bool> lacks = false, oom = false;
    for (int64_t from = 0, to; from < rows.parts(); from = to) {
        tal_err_t status;
        to = rows.deal(from, copied, &status);
        if (std::ranges::any_of(halves, [](const half_items& h) { return h.lost(); })) {
            copied.clear(); // before what they lie in
            halves.clear();
            for (const ref& column : columns) copied.push_back(column.share());
            to = rows.deal(from, copied, &status);
        }
        if (status) return failure(status);
        const bool ran = parallel_each(to - from, [&](uint32_t, int64_t p) {
            group_part part;
            if (!rows.open(from + p, columns, &part)) return oom.store(true, std::memory_order_relaxed);
            std::vector<std::optional<ref>> here(answers);
            f(part, here.data());
            for (size_t k = 0; k < answers; ++k) {
                if (!here[k]) lacks.store(true, std::memory_order_relaxed);
                else if (here[k]->failed()) oom.store(true, std::memory_order_relaxed);
                else tal_items(made[k])[from + p] = here[k]->detach();
            }
        });
        if (!ran) return tal_error("cancel", nullptr);
        if (oom) return tal_oom();
        if (lacks) return std::nullopt;
    }
    ref out = tal_list_new(int64_t(answers));
    for (ref& parts : made) {
        ref column = join_answers(parts);
        if (!column) return std::nullopt;
        if (column.failed()) return column;
        parts = ref();
        out = tal_list_push(std::move(out), std::move(column));
    }
    return out;
}

std::optional<ref> items_by_group(const ref& column, const row_groups& numbers,
                                  const std::function<ref(tal_t* values)>& word) {
    const int64_t n = column->len;
    if (!n || n > int64_t(UINT32_MAX)) return std::nullopt;
    tal_t one = stretch_of(column, 0, 1);
    const ref sample = word(&one);
    const auto fits = [&](const ref& answer, int64_t len) {
        return !answer.failed() && tal_is_vector(answer) && answer->type == sample->type && answer->len == len &&
               tal_width(answer) == tal_width(sample);
    };
    if (!sample || !fits(sample, 1) || sample->type > TAL_TIME) return std::nullopt;
    ref out = tal_vec_like(sample, n),
        rows = make_items(TAL_I32, n, [](char*to, int64_t start, int64_t end) {
            std::iota(reinterpret_cast<uint32_t*>(to) + start, reinterpret_cast<uint32_t*>(to) + end, uint32_t(start));
            return false;
        });
    if (out.failed() || rows.failed()) return tal_oom();
    std::atomic<bool> differs = false, nulls = false;
    const ref columns[] = {column.share(), std::move(rows)};
    const std::optional<ref> ran = by_parts(columns, numbers, 0, [&](const group_part& part, std::optional<ref>*) {
        const ref values = part.arranged(0), places = part.arranged(1);
        if (values.failed() || places.failed()) throw std::bad_alloc();
        for (int64_t g = 0; g < part.groups.count && !differs.load(std::memory_order_relaxed); ++g) {
            const int64_t start = part.groups.start[g], size = part.groups.size(g);
            tal_t mine = stretch_of(values, start, start + size);
            const ref answer = word(&mine);
            if (!answer || !fits(answer, size)) return differs.store(true, std::memory_order_relaxed);
            if (tal_may_have_nulls(answer)) nulls.store(true, std::memory_order_relaxed);
            with_width(tal_width(answer), [&]<class Item>(type_tag<Item>) {
                const Item* const from = tal_data<Item>(answer);
                const uint32_t* const place = tal_data<uint32_t>(places) + start;
                Item* const to = tal_data<Item>(out);
                for (int64_t i = 0; i < size; ++i) to[place[i]] = from[i];
            });
        }
    });
    if (!ran || differs) return std::nullopt;
    if (ran->failed()) return ran->share();
    if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
    return out;
}
