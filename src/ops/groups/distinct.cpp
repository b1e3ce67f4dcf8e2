// How many different values each group has: as many as there are groups by the value too. Those need no states, so codes
// alone are dealt out, or only marked where there can't be many.
#include <algorithm>
#include <bit>
#include <cstring>

#include "ops/groups/by_values.h"
#include "ops/groups/dealing.h"
#include "ops/groups/group.h"
#include "ops/rows/gather.h"

static constexpr uint64_t most_marks = 1 << 24; // each thread has a bit for every code, which are to stay in its cache

// Visitors rely on two things here. They get at most block_rows codes at once, as
// distinct_by_group puts them into arrays of that size on the stack. They aren't called for n = 0,
// where its minmax_element would give nothing to read.
static void visit(const uint64_t* codes, int64_t n, const code_visitor& f) {
    for (int64_t at = 0; at < n; at += block_rows) f(codes + at, std::min(block_rows, n - at));
}

// Each worker marks codes in bits of its own, so marking needs no atomics. Only afterwards are the
// bits of all workers joined word by word, which is why a code met by several of them reaches `f`
// once. `f` itself runs on several threads at the same time.
outcome grouping::mark_codes(const code_visitor& f) {
    const int64_t words = int64_t(keys.range() / 64) + 1;
    std::vector<buffer<uint64_t>> own(tal_pool_threads());
    std::atomic<outcome> result = outcome::ok;
    bool ran = rows.each_block([&](uint32_t worker, int64_t, const row_block& b) {
        buffer<uint64_t>& mine = own[worker];
        // Allocated with a worker's first block, so a worker that got none leaves a null buffer,
        // which the joining below has to skip.
        if (!mine) mine = buffer<uint64_t>::zeroed(words);
        uint32_t code[block_rows];
        if (!mine || !keys.codes(b, code)) return result.store(mine ? outcome::outside : outcome::oom);
        uint64_t* const marks = mine.get();
        for (int64_t i = 0; i < b.n; ++i) marks[code[i] / 64] |= uint64_t{1} << code[i] % 64;
    });
    if (!ran || result != outcome::ok) return ran ? result.load() : outcome::cancel;
    ran = parallel_range(words, [&](uint32_t, int64_t start, int64_t end) {
        uint64_t codes[block_rows];
        int64_t n = 0;
        for (int64_t w = start; w < end; ++w) {
            uint64_t met = 0;
            for (const buffer<uint64_t>& marks : own) met |= marks ? marks[w] : 0;
            // Takes the lowest set bit and clears it, until none is left: bit 3 of word 2 is code
            // 2 * 64 + 3 = 131.
            for (; met; met &= met - 1) codes[n++] = uint64_t(w * 64 + std::countr_zero(met));
            // One word can add 64 codes, so the array is emptied as soon as fewer than 64 places
            // are left, and once more at the end of the range.
            if (n > block_rows - 64 || w + 1 == end) visit(codes, std::exchange(n, 0), f);
        }
    });
    return ran ? outcome::ok : outcome::cancel;
}

// Equal codes go to the same part, by size as well as by hash. So each part can find its different
// codes alone, and no code is reported by two parts.
outcome grouping::deal_codes(const code_visitor& f) {
    // A power of two from 16 on, as the shift for hashes below needs one: 1,000,000 rows give 30,
    // rounded up to 32 parts. The next line caps it at 2048.
    const int64_t n = rows.count(), extent = rows.extent(), parts = int64_t(std::bit_ceil(uint64_t(n >> 15 | 16)));
    dealt<uint64_t> some(std::min<int64_t>(parts, 2048), plan, false);
    buffer<uint16_t> borders;
    const by_size size = choose_borders(some.parts, borders);
    if (!size.part) return outcome::oom;
    // A part may have about eight times its even share: for 1,000,000 rows in 32 parts that is
    // 250,000 and tal_task_items more. Beyond this the answer is `unordered`, and all rows are
    // dealt again by hash.
    outcome o = deal(&some, 0, extent, parts_by(size), 8 * (n / some.parts) + tal_task_items);
    if (o == outcome::unordered) {
        // The highest bits of the hash are the part: for 32 parts the shift is 64 - 5 = 59, which
        // leaves numbers from 0 to 31.
        const int shift = 64 - std::countr_zero(uint64_t(some.parts));
        o = deal(&some, 0, extent, parts_by([shift](uint64_t code) { return code_hash(code) >> shift; }));
    }
    if (o != outcome::ok) return o;
    return each_part(some.parts, [&](int64_t p) {
        code_table table;
        uint32_t number[block_rows];
        for (int64_t at = some.start[p], end = some.start[p + 1]; at < end; at += block_rows) {
            if (!table.numbers(some.codes_at(at), std::min(block_rows, end - at), number)) return false;
        }
        // The numbers of the rows are dropped. Only the table's list of different codes matters,
        // and it has to be visited before the table goes away with this part.
        visit(table.codes(), table.count(), f);
        return true;
    });
}

outcome grouping::each_code(const code_visitor& f) {
    if (rows.extent() >= int64_t(UINT32_MAX)) return outcome::limit;
    // Marks are taken only while a thread's bits need about one word per row or less: 1000 rows
    // allow a range up to 64,000. Codes below 2^24 also fit the uint32_t that mark_codes reads
    // them into.
    if (keys.range() && keys.range() <= std::min(most_marks, 64 * uint64_t(rows.extent()))) return mark_codes(f);
    if (!has_few_codes()) return deal_codes(f);
    found_groups found;
    if (const outcome o = run(&found); o != outcome::ok) return o;
    const bool ran = parallel_range(
        found.count, [&](uint32_t, int64_t start, int64_t end) { visit(&found.code[start], end - start, f); });
    return ran ? outcome::ok : outcome::cancel;
}

// The plan has no inputs and no counts, so dealing moves nothing but codes. Outcomes without an
// error of their own, such as `limit` and `outside`, become TAL_ERR_TYPE, which distinct_by_group
// takes as a sign to answer nothing.
tal_err_t each_code(const key_codes& keys, const row_set& rows, const code_visitor& f) {
    fold_plan plan;
    plan.counted = false;
    switch (grouping(keys, group_order::any, plan, rows, nullptr, nullptr).each_code(f)) {
    case outcome::ok: return TAL_OK;
    case outcome::oom: return TAL_ERR_OOM;
    case outcome::cancel: return TAL_ERR_CANCEL;
    default: return TAL_ERR_TYPE;
    }
}

namespace {

// Of a few items each is compared with those before it, more are sorted.
template <class Item>
int64_t count_distinct(const Item* x, int64_t n, std::vector<Item>& scratch) {
    // At 64 items the comparisons are at most 64 * 63 / 2 = 2016. Sorting works on a copy, as the
    // column must stay as it is, and `scratch` keeps its memory from one group to the next.
    if (n > 64) {
        scratch.assign(x, x + n);
        std::sort(scratch.begin(), scratch.end());
        return std::unique(scratch.begin(), scratch.end()) - scratch.begin();
    }
    int64_t distinct = 0;
    for (int64_t i = 0; i < n; ++i) {
        bool known = false;
        for (int64_t j = 0; j < i; ++j) known |= x[j] == x[i];
        distinct += !known;
    }
    return distinct;
}

// The rows of each group follow each other.
ref distinct_in_runs(const found_groups& groups, tal_t* source, const row_set& rows) {
    const ref column = rows.column(source);
    if (column.failed()) return column.share();
    ref out = tal_vec_of_len(TAL_I64, groups.count);
    buffer<int64_t> start(groups.count + 1);
    if (out.failed() || !start) return tal_oom();
    start[0] = 0;
    // Sums of the group sizes: groups of 3 and 2 rows start at 0 and 3, and the last entry is 5.
    // This holds only for the column reduced to the rows in force, in the order of the groups.
    for (int64_t g = 0; g < groups.count; ++g) start[g + 1] = start[g] + groups.rows(g);
    const bool ran = parallel_range(groups.count, [&](uint32_t, int64_t from, int64_t to) {
        with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
            if constexpr (std::is_integral_v<Item>) {
                std::vector<Item> scratch;
                for (int64_t g = from; g < to; ++g)
                    tal_data<int64_t>(out)[g] =
                        count_distinct(tal_data<Item>(column) + start[g], start[g + 1] - start[g], scratch);
            }
        });
    });
    return ran ? std::move(out) : tal_error("cancel", nullptr);
}

} // namespace

// As many values as there are groups by the value too.
std::optional<ref> distinct_by_group(const key_codes& keys, const found_groups& groups, tal_t* column,
                                     const row_set& rows) {
    if (groups.in_runs && member_set::admits(column->type)) return distinct_in_runs(groups, column, rows);
    row_groups texts; // and lists are numbered first
    if (rows.is_all() && (column->type == TAL_STR || column->type == TAL_LIST)) {
        key_rows values;
        if (failure problem = values.open(&column, 1)) return problem;
        if (failure problem = group_rows(values, &texts)) return problem;
        // From here `column` points to the numbers in `texts`, which therefore has to live until
        // the pairs are counted. Equal texts have equal numbers, so the count stays the same.
        column = texts.group;
    }
    key_codes pair_keys;
    code_numbers number;
    tal_err_t status = pair_keys.open(keys, column);
    if (status == TAL_ERR_TYPE || status == TAL_ERR_LIMIT) return std::nullopt;
    if (!status && !number.open(keys, groups)) status = TAL_ERR_OOM;
    if (status) return failure(status);
    ref out = tal_vec_of_len(TAL_I64, groups.count);
    if (out.failed()) return out;
    auto* count = tal_data<int64_t>(out);
    memset(count, 0, groups.count * sizeof *count);
    const uint64_t values = pair_keys.last_range();
    // A pair's code is the key's code times `values` plus the value's code. With 10 values, pair
    // 37 belongs to key 37 / 10 = 3; with 8 values, pair 29 belongs to key 29 >> 3 = 3, without a
    // division.
    const int shift = std::has_single_bit(values) ? std::countr_zero(values) : -1;
    status = each_code(pair_keys, rows, [&](const uint64_t* pairs, int64_t n) {
        uint64_t code[block_rows];
        uint32_t group[block_rows];
        for (int64_t i = 0; i < n; ++i) code[i] = shift < 0 ? pairs[i] / values : pairs[i] >> shift;
        number.find(code, n, group);
        // Neighbouring pairs mostly belong to neighbouring groups: counted here, they cost one shared addition each.
        constexpr uint32_t near = 1024;
        const auto [low, high] = std::minmax_element(group, group + n);
        // Groups 700, 702, 700 give first = 700 and span = 3, and `here` becomes 2, 0, 1.
        uint32_t first = *low, span = *high - first + 1, here[near];
        if (span <= near) {
            std::fill_n(here, span, 0);
            for (int64_t i = 0; i < n; ++i) ++here[group[i] - first];
            // Other threads may add to the same group, so this must be atomic. Relaxed order is
            // enough, because the counts are read only after each_code has returned.
            for (uint32_t g = 0; g < span; ++g) __atomic_fetch_add(&count[first + g], here[g], __ATOMIC_RELAXED);
        } else {
            for (int64_t i = 0; i < n; ++i) __atomic_fetch_add(&count[group[i]], 1, __ATOMIC_RELAXED);
        }
    });
    if (status == TAL_ERR_TYPE) return std::nullopt;
    return status ? ref(failure(status)) : std::move(out);
}

std::optional<ref> distinct_lists(tal_t* column, const row_groups& numbers) {
    const int64_t n = column->len, threads = tal_pool_threads(), chunk = 4 * tal_task_items,
                  chunks = (n + chunk - 1) / chunk;
    const row_set rows = row_set::all(n);
    key_codes keys;
    first_codes pairs;
    const bool real = with_type(column->type, []<class T>(type_tag<T>) { return T::is_float; }); // 0 and -0 are equal
    if (real || n > UINT32_MAX || keys.open(&column, 1, rows)) return std::nullopt;
    // The range of the keys may turn out too small while they are read. Then they are measured,
    // and everything starts again with an empty `pairs`, since pair codes made with the old range
    // mean something else.
    for (bool met = false; !met;) {
        const uint64_t values = keys.range();
        // Keeps the pairs of group and value within 2^24, so that their codes fit into 32 bits:
        // 1000 groups allow at most 16,777 values.
        if (keys.hashed() || !values || values > most_marks / uint64_t(numbers.count)) return std::nullopt;
        pairs = first_codes();
        buffer<uint32_t> room(n);
        if (!room || !pairs.open(int64_t(values) * numbers.count)) return tal_oom();
        std::atomic<bool> outside = false;
        // What is new becomes less and less, and so do the lists of it that the threads need.
        for (int64_t from = 0, to; from < chunks && !outside; from = to) {
            // With 8 threads the rounds end at chunks 8, 24, 72 and so on, each having twice as
            // many chunks as all before it.
            to = std::min(chunks, from ? 3 * from : threads);
            const auto read = [&](int64_t first, int64_t last, code_list* list) {
                uint32_t code[block_rows], scratch[block_rows];
                // `first` and `last` count from the start of this round, hence `from` is added.
                for (int64_t at = (from + first) * chunk, end = std::min(n, (from + last) * chunk); at < end;
                     at += block_rows) {
                    const row_block some{at, std::min(block_rows, end - at)};
                    if (!keys.codes(some, code)) return outside.store(true, std::memory_order_relaxed);
                    const auto* const group = numbers.numbers(some, scratch);
                    // With 10 values, code 7 in group 3 becomes 37; the loop after the search
                    // takes it apart again as 37 / 10 and 37 % 10.
                    for (int64_t i = 0; i < some.n; ++i) code[i] += group[i] * uint32_t(values);
                    list->add(code, some.n);
                }
            };
            if (const tal_err_t status = pairs.add(to - from, chunk, room.get(), read)) return failure(status);
        }
        met = !outside;
        if (!met && keys.measure()) return std::nullopt;
    }
    const auto values = uint32_t(keys.range());
    const std::span<const uint32_t> found = pairs.found();
    // From here each pair found plays the part of a row: its group is the number, its value code
    // the item. Groups keep their old numbers.
    row_groups groups;
    groups.count = numbers.count;
    groups.group = tal_vec_of_len(TAL_I32, std::ssize(found));
    const ref codes = tal_vec_of_len(TAL_I32, std::ssize(found));
    if (groups.group.failed() || codes.failed()) return tal_oom();
    for (int64_t i = 0; i < codes->len; ++i) {
        groups.numbers()[i] = found[size_t(i)] / values;
        tal_data<uint32_t>(codes)[i] = found[size_t(i)] % values;
    }
    if (const tal_err_t status = find_starts(&groups)) return failure(status);
    ref lists = lists_by_group(codes, groups);
    if (lists.failed()) return lists;
    std::atomic<bool> oom = false;
    const bool ran = each_group(groups.count, [&](int64_t g) {
        tal_t*& mine = tal_items(lists)[g];
        const auto* const code = tal_data<uint32_t>(mine);
        // decode takes 64-bit codes, and the list's item is replaced below, so the codes are
        // copied first.
        const std::vector<uint64_t> wide(code, code + mine->len);
        ref own = keys.decode(0, wide.data(), mine->len);
        if (own.failed()) return oom.store(true, std::memory_order_relaxed);
        owner(mine) = std::move(own);
    });
    return !ran ? tal_error("cancel", nullptr) : oom ? tal_oom() : std::move(lists);
}

ref distinct_in_groups(tal_t* column, tal_t* groups, int64_t count) {
    ref out = tal_vec_of_len(TAL_I64, count);
    if (out.failed()) return out;
    std::span<int64_t> counts = items<int64_t>(out);
    std::ranges::fill(counts, 0);
    tal_t* pair[] = {groups, column};
    key_rows pairs;
    row_groups found;
    tal_err_t status = pairs.open(pair, 2);
    if (!status) status = find_first_rows(pairs, &found);
    if (status) return failure(status);
    // Each different pair counts once, at its first row, where its group is looked up. Groups 0,
    // 0, 1, 0 with values 5, 5, 5, 6 have first rows 0, 2 and 3, so the counts are 2 and 1.
    // `groups` must hold 32-bit numbers below `count`.
    for (int64_t i = 0; i < found.count; ++i) ++counts[tal_data<uint32_t>(groups)[found.first[i]]];
    return out;
}
