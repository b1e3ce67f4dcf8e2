// `number_rows` says for each row which group it belongs to, and `arrange` lays a column out group after group, so
// that the values of one lie side by side. A word over such a stretch then runs as over any other vector.
#include "ops/groups/by_values.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>

#include "ops/items/lanes.h"
#include "ops/keys/deal_rows.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "ops/rows/texts.h"
#include "ops/totals/middle.h"
#include "ops/totals/real_total.h"
#include "runtime/pool.h"
#include "vec/str.h"

// Prepares the way from codes to group numbers. Where codes span a small range, an array indexed
// by code does it: 1000 groups allow a range of up to 16000 + 1048576 codes. Otherwise, or with a
// range of 0, a table is built.
bool code_numbers::open(const key_codes& keys, const found_groups& groups) {
    uint64_t range = keys.range();
    if (range && range <= uint64_t(16 * groups.count + (1 << 20))) {
        number = buffer<uint32_t>(int64_t(range));
        // Only codes of groups are filled in, so a code that belongs to none must not be looked
        // up.
        for (int64_t g = 0; number && g < groups.count; ++g) number[int64_t(groups.code[g])] = uint32_t(g);
        return bool(number);
    }
    buffer<uint32_t> ascending(groups.count);
    return ascending && table.numbers(groups.code.get(), groups.count, ascending.get());
}

static constexpr int64_t few_numbers = 1 << 16; // each in two bytes

// Sets where each group begins in a layout by group. Groups of 3 and 2 rows give 0, 3, 5; the last
// entry is the number of all rows.
static tal_err_t start_groups(const found_groups& groups, row_groups* out) {
    const int64_t count = out->count = groups.count;
    out->start = buffer<int64_t>(count + 1);
    if (!out->start) return TAL_ERR_OOM;
    out->start[0] = 0;
    const bool counted = parallel_range(count, [&](uint32_t, int64_t start, int64_t end) {
        // Sizes go one place further, so that the running sum below turns them into starts in the
        // same array.
        for (int64_t g = start; g < end; ++g) out->start[g + 1] = groups.rows(g); // their states may lie in no order
    });
    if (!counted) return TAL_ERR_CANCEL;
    for (int64_t g = 0; g < count; ++g) out->start[g + 1] += out->start[g];
    const stretch_counts &by_code = groups.stretches, &by_group = out->stretches;
    if (by_code.size && !out->stretches.open(out->start[count], by_code.size, count)) return TAL_ERR_OOM;
    // Counts for each stretch of rows are kept by code; here they are put in the order of the
    // group numbers, so that they match `start`.
    const bool moved = parallel_each(by_code.count, [&, code = groups.code.get()](uint32_t, int64_t s) {
        const uint32_t* const from = by_code.of(s);
        uint32_t* const to = by_group.of(s);
        for (int64_t g = 0; g < count; ++g) to[g] = from[code[g]];
    });
    return moved ? TAL_OK : TAL_ERR_CANCEL;
}

// Writes the number of each row's group. Where the rows' states are known, those may lie in the same place.
template <class Number>
static tal_err_t write_numbers(const key_codes& keys, const found_groups& groups, const row_set& rows, Number* out) {
    bool ran;
    if (const tal_t* states = groups.state_of_row) {
        // Maps states to group numbers. Only states that belong to a group are set.
        buffer<uint32_t> number(groups.states.capacity());
        if (!number) return TAL_ERR_OOM;
        for (int64_t g = 0; g < groups.count; ++g) number[groups.state[g]] = uint32_t(g);
        // Each thread numbered its states for itself, so its list is translated once into group
        // numbers. After that each row takes a single lookup.
        std::vector<std::vector<uint32_t>> number_of_own = groups.state_of_own; // by thread
        for (std::vector<uint32_t>& own : number_of_own) {
            for (uint32_t& state : own) state = number[state];
        }
        ran = parallel_range(states->len, [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t at = start; at < end; at += block_rows) {
                // The list to use is that of the thread which handled the block. This relies on
                // `at` being a multiple of `block_rows`, or one step would cover parts of two
                // blocks.
                const auto write = [at, last = std::min(end, at + block_rows), out,
                                    to = number_of_own[groups.thread_of_block[at / block_rows]].data()](auto* state) {
                    // Each state is read before its place is written, and items that share the
                    // memory have the same width, so overwriting in place works.
                    for (int64_t i = at; i < last; ++i) out[i] = Number(to[state[i]]);
                };
                states->type == TAL_I16 ? write(tal_data<uint16_t>(states)) : write(tal_data<uint32_t>(states));
            }
        });
    } else {
        // Without remembered states the codes are computed from the keys again, block by block,
        // and looked up.
        code_numbers number;
        if (!number.open(keys, groups)) return TAL_ERR_OOM;
        ran = rows.each_block([&](int64_t place, const row_block& b) {
            uint64_t code[block_rows];
            uint32_t found[block_rows];
            keys.codes(b, code);
            number.find(code, b.n, found);
            std::copy_n(found, b.n, out + place);
        });
    }
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// Uses up the states: a vector of 32-bit states is overwritten with the group numbers rather than
// allocating another one.
tal_err_t number_rows(const key_codes& keys, found_groups& groups, const row_set& rows, row_groups* out) {
    const bool has_room = groups.state_of_row && groups.state_of_row->type == TAL_I32;
    out->group = has_room ? groups.state_of_row.share() : tal_vec_of_len(TAL_I32, rows.count());
    if (out->group.failed()) return TAL_ERR_OOM;
    tal_err_t status = start_groups(groups, out);
    if (!status) status = write_numbers(keys, groups, rows, out->numbers());
    // The vector may hold group numbers by now, so it must not be taken for states again. Dropping
    // it also frees the memory if it was not reused.
    groups.state_of_row = ref();
    return status;
}

// With pointers and numbers by value: what a closure refers to would be read again for every row.
FOR_EACH_PROCESSOR static void take_off(const uint32_t* code, int64_t n, uint32_t first, uint32_t* out) {
    for (int64_t i = 0; i < n; ++i) out[i] = code[i] - first;
}
static void look_up(const uint32_t* code, int64_t n, const uint16_t* number, uint32_t* out) {
    for (int64_t i = 0; i < n; ++i) out[i] = number[code[i]];
}

// Tries to do without stored numbers by computing them from the keys whenever they are read. If
// the keys are not at hand or there is no room for the table, it answers false and the caller
// stores numbers instead.
bool narrow_numbers::read_keys(const key_codes& all, const found_groups& groups, const row_set& wanted) {
    if (!all.are_at_hand() || !(number = buffer<uint16_t>(int64_t(all.range())))) return false;
    first = groups.count ? uint32_t(groups.code[0]) : 0, follow = true;
    for (int64_t g = 0; g < groups.count; ++g) {
        // There are at most 65536 groups here, so the greatest number, 65535, still fits.
        number[int64_t(groups.code[g])] = uint16_t(g);
        // Where the codes of the groups follow one another, a subtraction replaces the table: with
        // codes 40, 41, 42 and `first` 40, the numbers are 0, 1, 2.
        follow &= groups.code[g] == first + uint64_t(g);
    }
    // Keys, rows and columns are held on to because they are read long after this call, each time
    // the numbers are asked for.
    keys = all, rows = wanted.share();
    all.each_column([&](tal_t* x) { key_columns.push_back(share(x)), ahead.add(x); });
    return true;
}

// Saves memory with many rows and few groups by keeping numbers in one or two bytes, or not at
// all, and widening them as they are read. The result refers to this object, which therefore has
// to stay in place and outlive `out->group`.
tal_err_t narrow_numbers::open(const key_codes& all, found_groups& groups, const row_set& rows, row_groups* out) {
    if (rows.count() < many_rows || groups.count > few_numbers) return number_rows(all, groups, rows, out);
    const ref like = tal_vec_new(TAL_I32, 0);
    if (like.failed()) return TAL_ERR_OOM;
    tal_err_t status = start_groups(groups, out);
    // Up to 256 groups fit in a byte, as their numbers end at 255. A width of 0 means that nothing
    // is stored and the keys are read.
    width = groups.count <= 1 << 8 ? 1 : 2;
    if (!status && read_keys(all, groups, rows)) width = 0;
    if (!status && width) {
        // States of 16 bits can be overwritten by numbers of the same width; for single bytes a
        // new vector is made.
        const bool has_room = width == 2 && groups.state_of_row && groups.state_of_row->type == TAL_I16;
        items = has_room ? groups.state_of_row.share() : tal_vec_of_len(width == 1 ? TAL_U8 : TAL_I16, rows.count());
        if (items.failed()) return TAL_ERR_OOM;
        status = width == 1 ? write_numbers(all, groups, rows, tal_data<uint8_t>(items))
                            : write_numbers(all, groups, rows, tal_data<uint16_t>(items));
    }
    groups.state_of_row = ref();
    column.emplace(like);
    // Fills one block of 32-bit numbers for whoever reads the column, so that readers need not
    // know how they are kept.
    const auto write = [](void* self, const row_block& block, void* to) {
        const auto& mine = *static_cast<const narrow_numbers*>(self);
        auto* const out = static_cast<uint32_t*>(to);
        if (!mine.width) {
            row_set::room scratch;
            uint32_t code[block_rows];
            // The block counts places among the wanted rows; they are turned into rows of the
            // table before the keys are read.
            mine.keys.codes(mine.rows.at(block, &scratch), code);
            // Fetches the keys of the next block in advance. This is done only where all rows are
            // wanted, since only then do places and rows agree.
            for (int64_t at = 0; at < block.n && mine.rows.is_all(); at += read_ahead::at_once)
                mine.ahead.fetch(block.start + block_rows + at, read_ahead::at_once);
            if (mine.follow) take_off(code, block.n, mine.first, out);
            else look_up(code, block.n, mine.number.get(), out);
            return;
        }
        const auto copy = [&]<class Number>(type_tag<Number>) {
            const auto* const from = tal_data<Number>(mine.items);
            // Without a list of rows the block is one unbroken span and can be copied as a whole.
            if (!block.rows) return void(std::copy_n(from + block.start, block.n, out));
            for (int64_t i = 0; i < block.n; ++i) out[i] = from[block.rows[i]];
        };
        mine.width == 1 ? copy(type_tag<uint8_t>()) : copy(type_tag<uint16_t>());
    };
    out->group = share(column->close(rows.count(), false, write, this));
    return status;
}

// Groups whole columns without any aggregates: the plan only asks for rows to be numbered.
tal_err_t number_groups(tal_t* const* columns, int n, int64_t rows, std::vector<ref>* values, row_groups* out,
                        narrow_numbers* narrow) {
    key_codes keys;
    fold_plan plan;
    plan.numbered = true;
    found_groups groups;
    row_set all = row_set::all(rows);
    tal_err_t status = keys.open(columns, n, all);
    if (keys.hashed()) return TAL_ERR_TYPE; // a table of the rows themselves is quicker, as all of them are looked up
    // Ascending keys cost extra work, so they are asked for only if the caller wants the key
    // values.
    if (!status)
        status = find_groups(keys, n, values ? group_order::keys : group_order::any, plan, all, nullptr, &groups);
    if (!status) status = narrow ? narrow->open(keys, groups, all, out) : number_rows(keys, groups, all, out);
    for (int k = 0; k < n && !status && values; ++k) {
        values->push_back(groups.key(keys, k));
        if (values->back().failed()) status = tal_err_from_obj(values->back());
    }
    return status;
}

namespace {

// Fills a float vector with f(g) for each group.
template <class F>
ref floats(int64_t groups, F&& f) {
    ref out = tal_vec_of_len(TAL_F64, groups);
    if (out.failed()) return out;
    auto* items = tal_data<double>(out);
    if (!each_group(groups, [&](int64_t g) { items[g] = f(g); })) return tal_error("cancel", nullptr);
    // The groups are filled in without regard to nulls, so the vector is marked once all of them
    // are known.
    tal_vec_mark_nulls(out);
    return out;
}

} // namespace

// The result has the items of group g from `start[g]` up to `start[g + 1]`. `numbers` has to
// describe exactly the rows of this column.
ref arrange(const tal_t* column, const row_groups& numbers) {
    ref out = tal_vec_like(column, column->len);
    if (out.failed() || column->len == 0) return out;
    if (column->type != TAL_SYM && tal_may_have_nulls(column)) out->attrs |= TAL_ATTR_HAS_NULLS;
    // Items are only moved, so their width decides which code runs and not their type.
    tal_err_t status = with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
        return deal_rows(tal_data<Item>(column), numbers, tal_data<Item>(out));
    });
    if (status) return failure(status);
    // Texts refer to their pool, so the new column takes a reference of its own to keep it alive.
    if (tal_t* pool = column->type == TAL_STR ? tal_str_pool(column) : nullptr) out->pool = share(pool).detach();
    return out;
}

// Reorders the items inside each group and squeezes out nulls in place, although `arranged` is
// passed as const. Afterwards the column no longer holds its values as they were laid out, so
// whatever needs them must run before.
ref median_by_group(const tal_t* arranged, const row_groups& numbers, bool nulls_count) {
    return with_type(arranged->type, [&]<class T>(type_tag<T>) -> ref {
        using item = typename T::item;
        if constexpr (T::cls == type_class::guid) {
            return tal_error("type", nullptr);
        } else {
            auto* items = tal_data<item>(arranged);
            bool nulls = tal_may_have_nulls(arranged);
            return floats(numbers.count, [&](int64_t g) {
                item *start = items + numbers.start[g], *end = items + numbers.start[g + 1];
                const int64_t all = end - start;
                if (nulls) end = std::remove_if(start, end, [](item x) { return T::is_null(x); });
                if constexpr (!T::is_float) { // where groups are many, most have one row
                    // A single null has been removed by now, so `start < end` makes sure that a
                    // value is left.
                    if (all == 1 && start < end) return double(*start);
                }
                // Where nulls count, their number is passed along, so that the middle is found as
                // if they took part.
                const middle_places places(end - start, nulls_count ? all - (end - start) : 0);
                if (places.is_null() || start == end) return type_row<TAL_F64>::null();
                item* const middle = start + places.high;
                std::nth_element(start, middle, end);
                // After `nth_element` nothing before the middle is greater than it, so the lower
                // neighbour is the greatest item there. For 1, 5, 3, 9 with `high` at place 2,
                // that gives 5 and 3, and the answer is 4.
                item high = *middle, low = places.other() == places.high ? high : *std::max_element(start, middle);
                if constexpr (T::is_float) {
                    real_total sum;
                    sum.add(low);
                    sum.add(high);
                    return sum.value() / 2;
                } else {
                    // Added in the wide type, because two large items could overflow their own.
                    return double(wide_total(low) + high) / 2;
                }
            });
        }
    });
}

// Makes a slice as a plain value, without copying items or taking a reference, so the column has
// to outlive it.
tal_t stretch_of(const tal_t* column, int64_t start, int64_t end) {
    tal_t slice{};
    // A slice of a slice points straight at the whole vector, and the offsets add up: start 4 in a
    // slice with offset 10 gives 14.
    const tal_t* whole = tal_is_slice(column) ? column->parent : column;
    slice.parent = const_cast<tal_t*>(whole);
    slice.offset = start + (tal_is_slice(column) ? column->offset : 0);
    slice.type = column->type;
    // The mark for nulls comes from the whole column, so a stretch may carry it without having
    // any.
    slice.attrs = TAL_ATTR_SLICE | TAL_ATTR_NOREF | (whole->attrs & (TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH));
    slice.rc = 1;
    slice.len = end - start;
    return slice;
}

double value_of_stretch(ref (*word)(tal_t* x), const tal_t* column, int64_t start, int64_t end) {
    tal_t x = stretch_of(column, start, end);
    ref value = word(&x);
    // Whatever is not a float atom, an error included, becomes a null.
    return value && value->type == -TAL_F64 ? value->f64 : type_row<TAL_F64>::null();
}

namespace {

// A vector of the atoms that value(g) answers.
template <class F>
std::optional<ref> answers(int64_t groups, F&& value) {
    if (!groups) return std::nullopt;
    // The first group decides the type of the vector; atoms have the negated type of their
    // vectors. An answer that is no atom leaves the request to another way.
    ref first = value(0);
    if (first.failed()) return first;
    if (!tal_is_atom(first)) return std::nullopt;
    ref out = tal_column_new(int8_t(-first->type), groups);
    if (out.failed()) return out;
    // Groups may be handled on several threads at once, so both flags are atomic.
    std::atomic<bool> differs = false, oom = false;
    bool ran = each_group(groups, [&](int64_t g) {
        ref atom = g ? value(g) : first.share();
        // A failed answer also differs in type and would set `differs` below. Noting lack of
        // memory separately, and testing it first, keeps it from passing for a mere mismatch.
        if (atom.failed() && tal_err_from_obj(atom) == TAL_ERR_OOM) oom.store(true, std::memory_order_relaxed);
        if (!atom || atom->type != first->type) return differs.store(true, std::memory_order_relaxed);
        with_items(out, [&]<class T>(type_tag<T>) { tal_data<typename T::item>(out)[g] = atom_item<T>(atom); });
    });
    if (!ran) return tal_error("cancel", nullptr);
    if (oom) return tal_oom();
    if (differs) return std::nullopt;
    tal_vec_mark_nulls(out);
    return out;
}

} // namespace

std::optional<ref> values_by_group(ref (*word)(tal_t* x), const tal_t* arranged, const row_groups& numbers) {
    return answers(numbers.count, [&](int64_t g) {
        tal_t x = stretch_of(arranged, numbers.start[g], numbers.start[g + 1]);
        return word(&x);
    });
}

std::optional<ref> values_by_group(ref (*word)(tal_t* x, tal_t* y), const tal_t* left, const tal_t* right,
                                   const row_groups& numbers) {
    return answers(numbers.count, [&](int64_t g) {
        int64_t start = numbers.start[g], end = numbers.start[g + 1];
        // Both columns are cut at the same places, so they must have been arranged by the same
        // numbers.
        tal_t x = stretch_of(left, start, end), y = stretch_of(right, start, end);
        return word(&x, &y);
    });
}

// Both columns must hold doubles and be arranged by `numbers`; without `y` the moments are those
// of one column.
ref measured_by_group(const tal_t* x, const tal_t* y, const row_groups& numbers,
                      const std::function<double(const moments& m)>& value) {
    const double *left = tal_data<double>(x), *right = y ? tal_data<double>(y) : nullptr;
    const bool nulls = tal_may_have_nulls(x) || (y && tal_may_have_nulls(y));
    return floats(numbers.count, [&](int64_t g) {
        const int64_t start = numbers.start[g];
        const double found =
            value(measure_reals(left + start, right ? right + start : nullptr, numbers.size(g), nulls));
        // Only a NaN differs from itself, so any NaN that comes out is replaced by the one null of
        // the type.
        return found == found ? found : type_row<TAL_F64>::null();
    });
}

ref text_extremes_by_group(tal_t* arranged, const row_groups& numbers, bool greatest) {
    const ref best = tal_vec_of_len(TAL_I64, numbers.count);
    if (best.failed()) return best.share();
    const texts all(arranged);
    const bool ran = each_group(numbers.count, [&](int64_t g) {
        // The search begins with the first row of the group, so each group needs at least one.
        // Comparisons are strict, which keeps the earliest of equal texts.
        int64_t at = numbers.start[g];
        for (int64_t i = at + 1; i < numbers.start[g + 1]; ++i) {
            if (greatest ? all[at] < all[i] : all[i] < all[at]) at = i;
        }
        tal_data<int64_t>(best)[g] = at;
    });
    return ran ? gather(arranged, tal_data<int64_t>(best), numbers.count) : tal_error("cancel", nullptr);
}
