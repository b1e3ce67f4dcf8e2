// Sorted values, and the builtins that stand on sorting: grades and ranks.
#include <algorithm>
#include <atomic>
#include <bit>
#include <vector>

#include "mem/extremes.h"
#include "mem/pages.h"
#include "ops/keys/key_column.h"
#include "ops/order/radix.h"
#include "ops/order/sort.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "runtime/pool.h"

namespace {

bool is_sortable(const tal_t* x) { return tal_is_vector(x); }

ref grade(tal_t* x, uint8_t descending, const char* name) {
    if (tal_is_error(x)) return share(x);
    if (!is_sortable(x)) return tal_error("type", "%s expects a vector", name);
    return sort_indices(&x, &descending, nullptr, 1, x->len);
}

// Few items are put in their places one by one: less than the keys of a sort cost. Equal ones keep their order. Nothing
// for items that are not ordered by their values.
template <bool Descending>
ref with_few_sorted(tal_t* x) {
    // An empty ref is no error here: `ordered` takes it as a sign to go on to the sort by keys.
    if (x->type == TAL_SYM || x->type > TAL_TIME) return {};
    ref sorted = tal_vec_like(x, x->len);
    if (sorted.failed()) return sorted;
    const bool done = with_type(x->type, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        if constexpr (T::cls == type_class::guid) return false;
        else {
            const auto goes_before = [](item a, item b) {
                // Float nulls are settled before the plain comparison: ascending they go before
                // every number, descending behind every number. Two nulls do not go before each
                // other, so they keep their order like other equal items.
                if (T::is_float && (T::is_null(a) || T::is_null(b)))
                    return Descending ? T::is_null(b) && !T::is_null(a) : T::is_null(a) && !T::is_null(b);
                return Descending ? a > b : a < b;
            };
            const item* from = tal_data<item>(x);
            item* to = tal_data<item>(sorted);
            for (int64_t i = 0; i < x->len; ++i) {
                int64_t at = i;
                // Larger items move one place right until the new one fits. From 3, 1, 2 the
                // result grows as 3, then 1 3, then 1 2 3. The comparison is strict, so an item
                // stops behind its equals; anything looser would turn their order round.
                for (; at && goes_before(from[i], to[at - 1]); --at) to[at] = to[at - 1];
                to[at] = from[i];
            }
            return true;
        }
    });
    if (!done) return {};
    if (tal_may_have_nulls(x)) tal_vec_mark_nulls(sorted);
    return sorted;
}

template <bool Descending>
ref ordered(tal_t* x, const char* name) {
    constexpr int64_t few = 24;
    // The cast makes a negative type code a large number, so this one comparison returns such
    // values unchanged, together with the types above TAL_DICT.
    if (tal_is_error(x) || uint8_t(x->type) > TAL_DICT) return share(x);
    if (!is_sortable(x)) return tal_error("type", "%s expects a vector", name);
    if (x->len < 2) return share(x);
    if (x->len <= few) {
        if (ref sorted = with_few_sorted<Descending>(x)) return sorted;
    }
    return Descending ? desc_vec_eager(x) : asc_vec_eager(x);
}

// 0 and -0 are equal, so words do not tell them apart: in the sorted items they are put back in the
// order that they had.
void restore_zeros(const tal_t* x, tal_t* sorted, bool descending) {
    with_type(x->type, [&]<class T>(type_tag<T>) {
        if constexpr (T::is_float) {
            std::span all = items<typename T::item>(sorted);
            // Where the nulls lie is read off the front item, so `sorted` must not be empty;
            // `sort_columns` sees to that by asking for more than zero rows. If all items are
            // null, the search below ends at the end and nothing is changed.
            const bool nulls_first = T::is_null(all.front());
            // The test must hold for a leading part of the items and for none after it. Ascending,
            // with null, -1, 0, 0, 2, it holds for the first two, and the search stops at the
            // first zero.
            auto zero = std::partition_point(all.begin(), all.end(), [=](typename T::item v) {
                return T::is_null(v) ? nulls_first : descending ? v > 0 : v < 0;
            });
            const auto *from = tal_data<typename T::item>(x), *end = from + x->len;
            // Each zero place takes the next zero of x in row order, since the search matches 0
            // and -0 alike. For x = 0, 1, -0, -2 the sorted items are -2, zero, zero, 1, and the
            // two places get 0 and then -0.
            for (; zero != all.end() && *zero == 0; ++zero) *zero = *(from = std::find(from, end, 0)), ++from;
        }
    });
}

// Where many rows share each of their words, as days and whole numbers up to some thousand do, the words are counted and the
// answer is written from that. False where they don't, or without memory.
bool sort_by_counting(const sort_key& key, int64_t rows, tal_t* answer) {
    constexpr int64_t few = 4096, looks = 64, at_once = 1024, rows_of_a_word = 8;
    // The span of the words has to be below an eighth of the rows: 8000 rows allow at most 1000
    // different words. This bounds the size of each worker's count table.
    const int64_t most = rows / rows_of_a_word;
    // Counts and their running sums are 32 bits wide, so more rows than that could overflow them.
    if (rows < few || rows > int64_t(UINT32_MAX)) return false;
    std::atomic<uint64_t> low = ~uint64_t{0}, high = 0;
    const auto look_at = [&](const uint64_t* word, int64_t n) {
        const auto [least, greatest] = std::ranges::minmax(std::span(word, size_t(n)));
        keep_least(low, least);
        keep_greatest(high, greatest);
    };
    const auto each_block = [&](auto&& f) {
        return parallel_range(rows, [&](uint32_t worker, int64_t a, int64_t b) {
            uint64_t word[at_once];
            // The span is tested before each block, so all workers stop soon after one of them
            // finds it too wide. In the counting pass the span is settled and the test no longer
            // ends the loop.
            for (int64_t i = a; i < b && high - low < uint64_t(most); i += at_once) {
                const int64_t n = std::min(at_once, b - i);
                key.words(i, n, 0, word);
                f(worker, word, n);
            }
        });
    };
    int64_t some[looks];
    uint64_t seen[looks];
    // Evenly spaced rows are looked at first, for 4096 rows every 64th. If they already span too
    // much, the full pass below ends before it reads a block.
    for (int64_t i = 0; i < looks; ++i) some[i] = rows / looks * i;
    key.words(some, looks, 0, seen);
    look_at(seen, looks);
    if (!each_block([&](uint32_t, const uint64_t* word, int64_t n) { look_at(word, n); })) return false;
    if (high - low >= uint64_t(most)) return false;

    const uint64_t least = low;
    const int64_t kinds = int64_t(high - least) + 1;
    std::vector<buffer<uint32_t>> counts(tal_pool_threads());
    std::atomic<bool> full = false;
    const bool counted = each_block([&](uint32_t worker, const uint64_t* word, int64_t n) {
        buffer<uint32_t>& count = counts[worker];
        // Each worker makes its own table at its first block, so counting needs no atomic
        // additions, and workers that get no rows cost no table.
        if (!count) count = buffer<uint32_t>::zeroed(kinds);
        if (!count) return full.store(true);
        for (int64_t i = 0; i < n; ++i) ++count[int64_t(word[i] - least)];
    });
    buffer<uint32_t> end(kinds); // of the rows with each word
    if (!counted || full || !end) return false;
    uint32_t sum = 0;
    for (int64_t k = 0; k < kinds; ++k) {
        for (const buffer<uint32_t>& count : counts) sum += count ? count[k] : 0;
        // Running sums turn counts into the position just behind each word's last row: counts 3,
        // 0, 2 give ends 3, 3, 5.
        end[k] = sum;
    }
    return parallel_range(rows, [&](uint32_t, int64_t a, int64_t b) {
        uint64_t word[at_once];
        // The first end above `a` belongs to the word that stands at row a. With ends 3, 3, 5 and
        // a = 3 that is kind 2; kind 1, which has no rows, is passed over.
        int64_t kind = std::upper_bound(end.get(), end.get() + kinds, uint32_t(a)) - end.get();
        for (int64_t i = a, n; i < b; i += n) {
            n = std::min(at_once, b - i);
            for (int64_t k = 0; k < n;) {
                const int64_t here = std::min<int64_t>(n, end[kind] - i);
                std::fill(word + k, word + here, least + uint64_t(kind));
                k = here;
                // The kind moves on only while the block still has places to fill. That steps over
                // kinds without rows, whose fill is empty, and keeps the index from running past
                // the table after the last row.
                kind += k < n;
            }
            key.decode(word, n, answer, i);
        }
    });
}

// Sorted items from their words, which say all that there is: no row numbers. Nothing where they don't, or where there is no
// memory for them.
ref sort_words(tal_t* column, uint8_t descending, const uint8_t* nulls_first, int64_t rows) {
    sort_key key;
    if (tal_err_t status = sort_key::open_all(&key, &column, &descending, nulls_first, 1)) return failure(status);
    // Where words cannot be turned back into items, the empty ref sends `sort_columns` on to
    // sorting row numbers.
    if (!key.can_decode() || column->type == TAL_ENUM) return {};
    ref answer = tal_vec_like(column, rows);
    if (answer.failed()) return answer;
    // This moves the answer out, so it may be called only once, as the last step.
    const auto finished = [&] {
        restore_zeros(column, answer, descending);
        if (tal_may_have_nulls(column)) tal_vec_mark_nulls(answer);
        return std::move(answer);
    };
    if (sort_by_counting(key, rows, answer)) return finished();
    // Items of eight bytes leave room for the words in the answer itself, and decoding then
    // replaces each word by its item. Narrower or wider items need a separate array. `other` is
    // needed in both cases, as the second array of the radix sort.
    const bool in_place = tal_width(answer) == sizeof(uint64_t); // sorted where the answer will be
    const buffer<uint64_t> own = in_place ? buffer<uint64_t>() : buffer<uint64_t>(rows), other(rows);
    uint64_t* const words = in_place ? tal_data<uint64_t>(answer) : own.get();
    if (!words || !other) return {};
    uint64_t first;
    key.words(int64_t{0}, 1, 0, &first);
    std::atomic<uint64_t> varying = 0; // bits that differ from the first row's
    bool done = parallel_range(rows, [&](uint32_t, int64_t a, int64_t b) {
        constexpr int64_t at_once = 1024;
        uint64_t vary = 0;
        for (int64_t i = a; i < b; i += at_once) {
            const int64_t n = std::min(at_once, b - i);
            key.words(i, n, 0, &words[i]);
            for (int64_t k = i; k < i + n; ++k) vary |= words[k] ^ first;
        }
        varying |= vary;
    });
    // Bits above the highest one that varies are the same in all words, so the sort skips them.
    // For 0x512 and 0x5A0 the difference is 0xB2, and only the lowest 8 bits are sorted.
    done = done && radix_sort(words, other.get(), rows, 0, std::bit_width(varying.load()));
    done =
        done && parallel_range(rows, [&](uint32_t, int64_t a, int64_t b) { key.decode(&words[a], b - a, answer, a); });
    if (!done) return failure(TAL_ERR_CANCEL);
    return finished();
}

} // namespace

ref sort_indices(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count,
                 int64_t rows) {
    if (count > key_limit) return tal_error("nyi", nullptr);
    // A known order is used only for a single ascending column with no choice made about nulls,
    // and below only if it covers exactly the rows asked for.
    const tal_t* known =
        count == 1 && !nulls_first && !(descending && descending[0]) ? known_order(columns[0]) : nullptr;
    if (known && known->len == rows) {
        // The stored order itself is handed out, not a copy, so callers must only read the result.
        return share(const_cast<tal_t*>(known));
    }
    ref answer = tal_vec_of_len(TAL_I64, count < 1 || rows < 1 ? 0 : rows);
    if (answer.failed() || answer->len == 0) return answer;
    const auto sort = [&](sort_key* keys) {
        const tal_err_t status = sort_key::open_all(keys, columns, descending, nulls_first, count);
        return status ? status : sort_rows(keys, count, rows, tal_data<int64_t>(answer));
    };
    tal_err_t status;
    if (count == 1) { // a few rows are sorted before many keys are made
        sort_key key;
        status = sort(&key);
    } else {
        sort_key keys[key_limit];
        status = sort(keys);
    }
    if (status) return failure(status);
    return answer;
}

ref sort_columns(tal_t* const* columns, const uint8_t* descending, const uint8_t* nulls_first, int count,
                 int64_t rows) {
    if (count == 1 && rows > 0) {
        // One column can be sorted by its words alone. With several, the first column's items must
        // follow the other keys too, and that takes row numbers.
        if (ref answer = sort_words(columns[0], descending && descending[0], nulls_first, rows)) return answer;
    }
    // Nobody is to wait for an order whose items will find no room.
    constexpr int64_t many = 1 << 24;
    // Both the row numbers and the gathered items are counted: 16777216 rows of an 8-byte column
    // ask for 256 MiB.
    if (rows >= many && !tal_vm_has_room(size_t(rows) * (sizeof(int64_t) + tal_width(columns[0])))) return tal_oom();
    ref order = sort_indices(columns, descending, nulls_first, count, rows);
    if (order.failed()) return order;
    return gather(columns[0], tal_data<int64_t>(order), order->len);
}

ref asc_fn(tal_t* x) { return ordered<false>(x, "asc"); }
ref desc_fn(tal_t* x) { return ordered<true>(x, "desc"); }
ref iasc_fn(tal_t* x) { return grade(x, 0, "iasc"); }
ref idesc_fn(tal_t* x) { return grade(x, 1, "idesc"); }

ref rank_fn(tal_t* x) {
    ref order = grade(x, 0, "rank");
    if (order.failed()) return order;
    ref answer = tal_vec_of_len(TAL_I64, order->len);
    if (answer.failed()) return answer;
    // This inverts the order: the row found at position i gets rank i. For 30, 10, 20 the order is
    // 1, 2, 0 and the ranks are 2, 0, 1. Equal items get different ranks.
    for (int64_t i = 0; i < order->len; ++i) tal_data<int64_t>(answer)[tal_data<int64_t>(order)[i]] = i;
    return answer;
}

ref xrank_fn(tal_t* n, tal_t* x) {
    int64_t buckets = 0;
    bool number = tal_is_atom(n) && with_type(n->type, [&]<class T>(type_tag<T>) {
                      if constexpr (compares_as_number<T>) {
                          auto value = atom_item<T>(n);
                          // A float is cut to a whole number, 2.9 to 2. Below 1, NaN, or from 2^63
                          // up it becomes 0, because casting a value that does not fit would be
                          // undefined; 0 buckets then give an empty answer.
                          if constexpr (T::is_float) buckets = value >= 1 && value < 0x1p63 ? int64_t(value) : 0;
                          else buckets = int64_t(value);
                      }
                      return compares_as_number<T>;
                  });
    if (!number) return tal_error("type", "xrank: first arg must be integer");
    if (!is_sortable(x)) return tal_error("type", "xrank: second arg must be a vector");
    if (buckets <= 0 || x->len == 0) return tal_vec_new(TAL_I64, 0);
    ref order = iasc_fn(x);
    if (order.failed()) return order;
    ref answer = tal_vec_of_len(TAL_I64, x->len);
    if (answer.failed()) return answer;
    for (int64_t i = 0; i < x->len; ++i) {
        __extension__ using wide = __int128;
        // The position is scaled to a bucket from 0 to buckets - 1: five items in 2 buckets get 0,
        // 0, 0, 1, 1 in sorted order. The product may need more than 64 bits, hence the wide type.
        tal_data<int64_t>(answer)[tal_data<int64_t>(order)[i]] = int64_t(wide(i) * buckets / x->len);
    }
    return answer;
}

// The checks for errors and types are made in `ordered`, not here, so x must already be a vector.
ref asc_vec_eager(tal_t* x) {
    uint8_t descending = 0;
    return sort_columns(&x, &descending, nullptr, 1, x->len);
}
ref desc_vec_eager(tal_t* x) {
    uint8_t descending = 1;
    return sort_columns(&x, &descending, nullptr, 1, x->len);
}
