// What many threads write has its place from the start: each part says first how much it will be. Values of one type
// become a vector by one loop over their items, and only what has nothing in common is kept as a list.
#include "ops/rows/collect.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "mem/pages.h"
#include "ops/rows/buffer.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/str.h"

// A null pointer, an atom of another type or anything that is no atom makes the answer 0, and so
// does n = 0. Enumerations are alike only when they share one domain, since the vector has room
// for a single domain.
int8_t common_type(tal_t* const* atoms, int64_t n) {
    const tal_t* first = n ? atoms[0] : nullptr;
    if (!first || first->type >= 0 || first->type < -TAL_STR) return 0;
    for (int64_t i = 1; i < n; ++i) {
        if (!atoms[i] || atoms[i]->type != first->type) return 0;
        if (first->type == -TAL_ENUM && tal_enum_domain(atoms[i]) != tal_enum_domain(first)) return 0;
    }
    return int8_t(-first->type);
}

// Builds in one of three ways: strings are appended one by one, enumerations copy their positions,
// and the rest is written by a loop for the item type. The caller has checked the types, as
// `common_type` does; for enumerations n has to be at least 1, because the domain is read from the
// first atom.
ref vector_of_atoms(int8_t type, tal_t* const* atoms, int64_t n) {
    if (type == TAL_STR) {
        ref out = tal_vec_new(TAL_STR, n);
        for (int64_t i = 0; i < n && !out.failed(); ++i) {
            // An atom that is no string can only be a null here, and it becomes the empty string.
            bool text = atoms[i]->type == -TAL_STR;
            out = tal_str_vec_append(std::move(out), text ? string_of(atoms[i]) : "");
        }
        return out;
    }
    if (type == TAL_ENUM) {
        ref out = tal_vec_of_len(TAL_ENUM, n);
        if (out.failed()) return out;
        // Positions mean nothing without their domain, so the vector takes that of the first atom.
        out->word[1] = uint64_t(tal_enum_domain(atoms[0]));
        for (int64_t i = 0; i < n; ++i) tal_data<int64_t>(out)[i] = atoms[i]->i64;
        return out;
    }
    ref out = tal_column_new(type, n);
    if (out.failed()) return out;
    with_items(out, [&]<class T>(type_tag<T>) {
        typename T::item* to = tal_data<typename T::item>(out);
        bool nulls = false;
        for (int64_t i = 0; i < n; ++i) {
            const tal_t* x = atoms[i];
            // The order matters: a null long among floats has to be caught as a null before the
            // conversion, or INT64_MIN would become the ordinary number -9.2e18. A long 3 among
            // floats becomes 3.0.
            if (x->type == -type) to[i] = atom_item<T>(x);
            else if (tal_atom_is_null(x)) to[i] = T::null();
            else if constexpr (T::is_float) to[i] = typename T::item(x->i64);
            nulls |= T::is_null(to[i]);
        }
        if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
    });
    return out;
}

// Goes through a vector of one item, so that the rules of `vector_of_atoms` for each type hold
// here too.
ref repeat_atom(tal_t* atom, int64_t n) {
    const ref one = vector_of_atoms(int8_t(-atom->type), &atom, 1);
    if (one.failed()) return one.share();
    if (one->type == TAL_STR) { // its text is kept once
        // Zeroed row numbers all name row 0, so `gather` takes the single string n times.
        const buffer<int64_t> rows = buffer<int64_t>::zeroed(n);
        return rows ? gather(one, rows.get(), n) : tal_oom();
    }
    ref out = tal_vec_like(one, n);
    if (out.failed()) return out;
    // The address is taken before `out` is moved into `fill_items`, and stays good because the
    // vector itself does not move.
    char* items = tal_data<char>(out);
    // Only the width counts from here on: equal bits are the same item whatever the type, so one
    // loop serves all types of a width.
    return with_width(tal_width(one), [&]<class Item>(type_tag<Item>) {
        const Item item = *tal_data<Item>(one);
        return fill_items(std::move(out), [&](int64_t start, int64_t end) {
            std::fill(reinterpret_cast<Item*>(items) + start, reinterpret_cast<Item*>(items) + end, item);
            return tal_may_have_nulls(one);
        });
    });
}

// An error passes through, and a collection that already has n items is taken for the column
// itself. What is left for the list are enumeration atoms and collections of another length: a
// vector of 3 items for 5 rows gives 5 cells, each holding all 3.
ref column_of(ref value, int64_t n) {
    if (value.failed() || (is_collection(value) && value->len == n)) return value;
    if (tal_is_atom(value) && value->type != -TAL_ENUM) return repeat_atom(value, n);
    ref list = tal_list_new(n); // one cell, the same in each row
    for (int64_t i = 0; i < n && !list.failed(); ++i) list = tal_list_append(std::move(list), value);
    return list;
}

ref boxed_items(const tal_t* vector, int64_t room) {
    // `room` is a total, not an addition: 10 for a vector of 4 leaves space for 6 more, and
    // anything below the length changes nothing.
    ref list = tal_list_new(std::max(room, vector->len));
    for (int64_t i = 0; i < vector->len && !list.failed(); ++i) {
        ref item = collection_elem(vector, i);
        if (item.failed()) return item;
        list = tal_list_push(std::move(list), std::move(item));
    }
    return list;
}

// Long vectors with items of one width, copied by all threads.
static ref join_long(std::span<tal_t* const> parts) {
    struct piece {
        const char* from;
        char* to;
        int64_t bytes;
    };
    // In bytes. A long part is cut up so that threads can share it: 600,000 bytes become pieces of
    // 262,144, 262,144 and 75,712.
    constexpr int64_t most = 1 << 18;
    int64_t len = 0;
    uint8_t nulls = 0;
    for (const tal_t* part : parts) {
        len += part->len;
        // A slice may leave the mark for nulls to its parent, so both are asked. The result can be
        // marked without holding a null, but not the other way round.
        nulls |= (part->attrs | (tal_is_slice(part) ? part->parent->attrs : 0)) & TAL_ATTR_HAS_NULLS;
    }
    ref out = tal_vec_like(parts[0], len);
    if (out.failed()) return out;
    out->attrs |= nulls;
    std::vector<piece> pieces;
    char* to = tal_data<char>(out);
    for (const tal_t* part : parts) {
        const char* from = tal_data<char>(part);
        const char* const end = from + part->len * tal_width(part);
        // `to` moves by what the piece really holds, while `from` may step past the end. The next
        // part thus starts right behind this one, without a gap.
        for (; from < end; from += most, to += pieces.back().bytes)
            pieces.push_back({from, to, std::min(most, end - from)});
    }
    const bool done = parallel_each(int64_t(pieces.size()), [&](uint32_t, int64_t i) {
        memcpy(pieces[size_t(i)].to, pieces[size_t(i)].from, size_t(pieces[size_t(i)].bytes));
    });
    return done ? std::move(out) : tal_error("cancel", nullptr);
}

// An empty list has no type to go by and gives nothing as well. The caller tells that empty ref
// from an error and keeps the list as it is.
ref join_alike(const tal_t* list) {
    std::span parts(tal_items(list), size_t(list->len));
    bool alike = !parts.empty() && std::all_of(parts.begin(), parts.end(), [first = parts[0]](const tal_t* part) {
        return is_collection(part) && part->type == first->type &&
               (part->type != TAL_ENUM || tal_enum_domain(part) == tal_enum_domain(first));
    });
    if (!alike) return ref();
    const int64_t long_part = parts.size() < 10'000 ? 1024 : 256; // items; many take long together
    // `join_long` copies bytes, so lists, enumerations and items of differing widths are left to
    // `tal_vec_join`. One short part is enough to send all of them there: with 9,999 parts each
    // needs 1024 items, with 10,000 only 256.
    const bool many =
        parts[0]->type > TAL_LIST && parts[0]->type < TAL_ENUM &&
        std::all_of(parts.begin(), parts.end(), [long_part, width = tal_width(parts[0])](const tal_t* part) {
            return part->len >= long_part && tal_width(part) == width;
        });
    return many ? join_long(parts) : tal_vec_join(parts);
}

namespace {

// The copy allows any address, aligned or not. Eight bytes have to be there to read.
uint64_t eight_flags(const uint8_t* flags) {
    uint64_t word;
    memcpy(&word, flags, 8);
    return word;
}

int64_t count_true(const uint8_t* flags, int64_t n) {
    int64_t count = 0, i = 0;
    for (; i + 8 <= n; i += 8) {
        constexpr uint64_t low = 0x7f7f7f7f7f7f7f7f;
        uint64_t word = eight_flags(flags + i);
        // Adding 0x7f to the low seven bits carries into the top bit unless they are all 0, and
        // cannot spill into the next byte, as 0x7f + 0x7f is 0xfe. The `|` brings in bytes such as
        // 0x80, whose low bits are 0.
        count += std::popcount((((word & low) + low) | word) & ~low); // the top bit of each byte that is not 0
    }
    for (; i < n; ++i) count += flags[i] != 0;
    return count;
}

} // namespace

// Each task counts first, so that all know where to write.
ref true_positions(const tal_t* x) {
    const uint8_t* flags = tal_data<uint8_t>(x);
    constexpr int64_t task = 1 << 16;
    int64_t tasks = (x->len + task - 1) / task;
    // Task t leaves its count at t + 1, so that the sums below turn counts into starts in place:
    // counts of 3, 0 and 2 give 0, 3, 3, 5. Task 2 then writes places 3 and 4, and the last entry
    // is the length of the result.
    std::vector<int64_t> before(tasks + 1);
    bool done = parallel_each(tasks, [&](uint32_t, int64_t t) {
        before[t + 1] = count_true(flags + t * task, std::min(task, x->len - t * task));
    });
    for (int64_t t = 0; t < tasks; ++t) before[t + 1] += before[t];
    ref out = tal_vec_of_len(TAL_I64, before[tasks]);
    if (out.failed()) return out;
    done = done && parallel_each(tasks, [&](uint32_t, int64_t t) {
               int64_t *next = tal_data<int64_t>(out) + before[t], *end = tal_data<int64_t>(out) + before[t + 1];
               // With fewer than 1024 true items in the 65,536 of a task, it pays to look for
               // stretches of eight false ones and jump over them.
               const bool few = end - next < task / 64;
               // The loop ends with the last true item, not with the task, so the write ahead of
               // the test stays within the task's own places. This relies on the flags being the
               // same as when they were counted.
               for (int64_t i = t * task; next < end; ++i) {
                   while (few && i + 8 <= x->len && !eight_flags(flags + i)) i += 8;
                   *next = i; // overwritten until the item is true
                   next += flags[i] != 0;
               }
           });
    return done ? std::move(out) : tal_error("cancel", nullptr);
}

// f(row, from, to) for each row and the places of those that it becomes.
template <class F>
static bool each_spread(const buffer<int64_t>& start, int64_t rows, F&& f) {
    // The places of different rows do not overlap, so threads need no lock. `start` has one entry
    // more than there are rows: 0, 2, 2, 5 gives row 0 places 0 and 1, row 1 none, and row 2
    // places 2 to 4.
    return parallel_range(
        rows,
        [&](uint32_t, int64_t from, int64_t to) {
            for (int64_t r = from; r < to; ++r) f(r, start[r], start[r + 1]);
        },
        64);
}

// A column with each item as often as its row has new ones; `source` are the rows they come from, once somebody needs that.
static ref repeat_items(tal_t* column, const buffer<int64_t>& start, int64_t rows, buffer<int64_t>* source) {
    const int64_t total = start[rows];
    if (tal_is_vector(column) && column->type != TAL_STR) {
        ref out = tal_vec_like(column, total);
        if (out.failed()) return out;
        // Items are copied as bits, so nobody looks for nulls on the way and the mark has to come
        // from the column.
        if (column->type != TAL_SYM && tal_may_have_nulls(column)) out->attrs |= TAL_ATTR_HAS_NULLS;
        const bool done = with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
            return each_spread(start, rows,
                               [item = tal_data<Item>(column), to = tal_data<Item>(out)](
                                   int64_t r, int64_t from, int64_t end) { std::fill(to + from, to + end, item[r]); });
        });
        return done ? std::move(out) : tal_error("cancel", nullptr);
    }
    // Built for the first column that needs it and used again for the others: starts of 0, 2, 2, 5
    // give 0, 0, 2, 2, 2.
    if (!*source) {
        *source = buffer<int64_t>(total);
        if (!*source) return tal_oom();
        int64_t* const to = source->get();
        if (!each_spread(start, rows,
                         [to](int64_t r, int64_t from, int64_t end) { std::fill(to + from, to + end, r); }))
            return tal_error("cancel", nullptr);
    }
    return gather(column, source->get(), total);
}

// Counts the new rows of each old one, checks that the lists agree and that memory will do, and
// only then builds column by column.
ref spread_lists(tal_t* table, ref (*raze)(tal_t*), int64_t whole) {
    int64_t columns = tal_table_ncols(table), rows = tal_table_nrows(table);
    std::vector<tal_t*> lists;
    for (int64_t c = whole; c < columns; ++c) {
        if (tal_t* column = tal_table_get_col_idx(table, c); column->type == TAL_LIST) lists.push_back(column);
    }
    // An atom in a column of lists counts as one item, so beside a list of three it is an error
    // and is not repeated.
    auto items_in = [](const tal_t* cell) { return is_collection(cell) ? cell->len : 1; };
    buffer<int64_t> start(rows + 1); // of each row's new ones
    if (!start) return tal_oom();
    int64_t total = 0;
    for (int64_t r = 0; r < rows; ++r) {
        if (r % 1024 == 1023 && tal_interrupted()) return tal_error("cancel", nullptr);
        // Without a column of lists each row stays one row. An empty list gives 0, and its row
        // disappears.
        int64_t n = lists.empty() ? 1 : items_in(tal_items(lists[0])[r]);
        for (const tal_t* list : lists) {
            int64_t other = items_in(tal_items(list)[r]);
            if (other != n)
                return tal_error("length", "ungroup: nested columns disagree on row length, got %lld and %lld",
                                 (long long)n, (long long)other);
        }
        start[r] = total;
        total += n;
    }
    start[rows] = total;
    int64_t width = 0; // of a new row
    for (int64_t c = 0; c < columns && rows; ++c) {
        // An estimate from the cell in the first row, which is why the loop does not run for a
        // table without rows.
        const tal_t *column = tal_table_get_col_idx(table, c),
                    *cell = c >= whole && column->type == TAL_LIST ? tal_items(column)[0] : nullptr;
        width += cell && tal_is_vector(cell) ? tal_width(cell) : tal_cell_width(column);
    }
    // Asked before anything large is allocated, so that a result far too big ends as an error at
    // once.
    if (!tal_vm_has_room_for(total * width)) return tal_oom();
    buffer<int64_t> source;
    ref out = tal_table_new(columns);
    for (int64_t c = 0; c < columns && !out.failed(); ++c) {
        tal_t* column = tal_table_get_col_idx(table, c);
        ref spread = c >= whole && column->type == TAL_LIST ? raze(column) : repeat_items(column, start, rows, &source);
        if (spread.failed()) return spread;
        // `raze` decides by itself what it returns, even a table, whose rows count then. Where
        // cells hold 5 items in all and it gives 4, the columns would no longer line up.
        const bool fits = spread->type == TAL_TABLE ? tal_table_nrows(spread) == total
                                                    : is_collection(spread) && spread->len == total;
        if (!fits) return tal_error("length", "ungroup: a column of lists does not give a value for each new row");
        out = tal_table_add_col(std::move(out), tal_table_col_name(table, c), spread);
    }
    return out;
}
