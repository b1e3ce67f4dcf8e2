// Items move as unsigned numbers of their width, so few loops serve all types, and only the null that an absent row
// gets is the type's own. (That the same bytes are read as two types, here and in many other loops, takes
// -fno-strict-aliasing.) The rows may lie all over a long column, so the loops ask the memory for items that they will
// reach some rounds later.
#include "ops/rows/gather.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>

#include "mem/limits.h"
#include "ops/rows/buffer.h"
#include "ops/rows/column.h"
#include "ops/rows/item_source.h"
#include "ops/rows/pieces.h"
#include "ops/rows/row_set.h"
#include "ops/rows/stretches.h"
#include "ops/rows/texts.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/str.h"

namespace {

constexpr int64_t few_rows = 256;

const tal_t* owner_of(const tal_t* column) { return tal_is_slice(column) ? column->parent : column; }

// Moves some of the items; answers whether a row was missing.
template <class Item, class Row>
bool pick_some(const Item* from, int64_t len, const Row* rows, int64_t start, int64_t end, Item null, Item* to) {
    uint64_t beyond = 0;
    constexpr int64_t ahead = 192; // rows lie all over a long column
    const bool far = len * int64_t(sizeof(Item)) > (4 << 20);
    for (int64_t i = start; i < end; ++i) {
        if (far && i + ahead < end) __builtin_prefetch(from + std::min(uint64_t(rows[i + ahead]), uint64_t(len)));
        bool there = uint64_t(rows[i]) < uint64_t(len);
        beyond |= !there;
        to[i] = there ? from[rows[i]] : null;
    }
    return beyond;
}

// The same for a column in pieces.
template <class Item, class Row>
bool pick_some(const column_in_pieces& from, int64_t len, const Row* rows, int64_t start, int64_t end, Item null,
               Item* to) {
    bool beyond = false;
    for (int64_t i = start; i < end; ++i) {
        const bool there = uint64_t(rows[i]) < uint64_t(len);
        beyond |= !there;
        to[i] = there ? from.item<Item>(int64_t(rows[i])) : null;
    }
    return beyond;
}

// In the order of the column or not, as far as a few of them tell.
template <class Row>
bool seem_to_ascend(const Row* rows, int64_t n) {
    constexpr int64_t looks = 16;
    for (int64_t i = 1; i < looks; ++i)
        if (rows[n / looks * (i - 1)] > rows[n / looks * i]) return false;
    return true;
}

// How many items of a column memory can keep while these rows are read. All, where no page would be read again.
template <class Item, class Row>
int64_t items_that_stay(const tal_t* column, const Row* rows, int64_t n) {
    constexpr int64_t page = 4096, least = 64 << 20;
    const int64_t bytes = column->len * int64_t(sizeof(Item));
    const bool comes_again = tal_mmod(owner_of(column)) == TAL_MMOD_MAPPED && !is_in_pieces(column) && bytes > least &&
                             n > bytes / page && !seem_to_ascend(rows, n);
    if (!comes_again) return column->len;
    const auto free = int64_t(std::min<uint64_t>(tal_available_memory(), INT64_MAX));
    const int64_t room = free - n * int64_t(sizeof(Item)); // the answer is still to be written
    return std::max(room / 2, least) / int64_t(sizeof(Item));
}

// Of a file that memory can't keep, one range after the other: else each row would wait for the disk.
template <class Item, class Row>
std::optional<bool> pick_by_range(const tal_t* column, int64_t range, const Row* rows, int64_t n, Item null, Item* to) {
    const Item* const from = tal_data<Item>(column);
    const auto len = uint64_t(column->len);
    std::atomic<bool> missing = false;
    for (uint64_t low = 0; low < len; low += uint64_t(range)) {
        const uint64_t size = std::min(uint64_t(range), len - low);
        const auto part = [&, low](uint32_t, int64_t start, int64_t end) {
            bool beyond = false;
            for (int64_t i = start; i < end; ++i) {
                const auto at = uint64_t(rows[i]);
                if (at - low < size) to[i] = from[at];
                else if (low == 0 && at >= len) to[i] = null, beyond = true;
            }
            if (beyond) missing.store(true, std::memory_order_relaxed);
        };
        if (!parallel_range(n, part)) return std::nullopt;
    }
    return missing.load();
}

// All of them; nothing when it was interrupted.
template <class Item, class Row>
std::optional<bool> pick(const tal_t* column, const Row* rows, int64_t n, Item null, Item* to) {
    // An item of a file may take as long to come as thousands of others: there a few rows are work for all threads.
    const bool stored = tal_mmod(owner_of(column)) == TAL_MMOD_MAPPED;
    const int64_t least = stored && n > 1 && bytes_to_fill(owner_of(column)) ? 2 : 32;
    const int64_t some = stored ? std::clamp<int64_t>(n / 64, least, tal_task_items) : tal_task_items;
    const auto pick_these = [&](int64_t start, int64_t end) {
        const reads_few_items here_and_there(stored && n <= few_rows);
        if (is_in_pieces(column))
            return pick_some(column_in_pieces::of(column), column->len, rows, start, end, null, to);
        return pick_some<Item>(tal_data<Item>(column), column->len, rows, start, end, null, to);
    };
    if (n <= some) return pick_these(0, n);
    if (const int64_t range = items_that_stay<Item>(column, rows, n); range < column->len)
        return pick_by_range(column, range, rows, n, null, to);
    std::atomic<bool> missing = false;
    const auto part = [&](uint32_t, int64_t start, int64_t end) {
        if (pick_these(start, end)) missing.store(true, std::memory_order_relaxed);
    };
    return parallel_range(n, part, some) ? std::optional(missing.load()) : std::nullopt;
}

const tal_t long_column = {.type = TAL_I64}; // positions have the nulls of longs

template <class Item>
Item null_item(const tal_t* v) {
    Item null{};
    with_items(v->type == TAL_ENUM ? &long_column : v, [&]<class T>(type_tag<T>) {
        auto x = T::null();
        if constexpr (sizeof(x) == sizeof(Item)) memcpy(&null, &x, sizeof null);
    });
    return null;
}

// Whether the items can be read where these rows lie; in the order of the rows they always can. The answer is there already.
template <class Row>
bool can_read(const tal_t* column, const Row* rows, int64_t n) {
    constexpr int64_t few = 1 << 12;
    if (n < few || tal_mmod(owner_of(column)) != TAL_MMOD_MAPPED) return true;
    return seem_to_ascend(rows, n) || has_room_to_stay([=] { return bytes_to_fill(owner_of(column)); });
}

template <class Row>
ref gather_strings(tal_t* column, const Row* rows, int64_t n) {
    ref out = tal_vec_of_len(TAL_STR, n);
    if (out.failed()) return out;
    if (!can_read(column, rows, n)) return tal_oom();
    if (!pick(column, rows, n, tal_str_t{}, tal_data<tal_str_t>(out))) return tal_error("cancel", nullptr);
    if (tal_t* pool = owner_of(column)->pool) out->pool = share(pool).detach(); // the long texts are shared
    const reads_few_items here_and_there(n <= few_rows);
    return texts_apart(std::move(out));
}

void retain_times(tal_t* item, int32_t times) {
    if (item && times && !(item->attrs & TAL_ATTR_NOREF)) __atomic_fetch_add(&item->rc, times, __ATOMIC_RELAXED);
}

// Of few items each is taken often. Threads would wait for one another at its count, so each adds up how many it took.
template <class Row>
tal_err_t gather_few(tal_t* const* from, int64_t count, tal_t* filler, const Row* rows, int64_t n, tal_t** to) {
    const int64_t places = count + 1;
    const auto taken = buffer<int32_t>::zeroed(places * tal_pool_threads());
    if (!taken) return TAL_ERR_OOM;
    const bool done = parallel_range(n, [&](uint32_t worker, int64_t start, int64_t end) {
        int32_t* const mine = &taken[worker * places];
        for (int64_t i = start; i < end; ++i) {
            const int64_t at = std::min(uint64_t(rows[i]), uint64_t(count));
            to[i] = at < count ? from[at] : filler;
            ++mine[at];
        }
    });
    for (int64_t at = 0; at <= count; ++at) {
        int32_t times = 0;
        for (int64_t w = 0; w < tal_pool_threads(); ++w) times += taken[w * places + at];
        retain_times(at < count ? from[at] : filler, times);
    }
    return done ? TAL_OK : TAL_ERR_CANCEL;
}

template <class Row>
ref gather_list(tal_t* list, const Row* rows, int64_t n, tal_t* missing) {
    ref out = tal_vec_of_len(TAL_LIST, n);
    if (out.failed()) return out;
    ref filler = missing ? share(missing) : missing_item(list);
    if (filler.failed()) return filler;
    tal_t **from = tal_items(list), **to = tal_items(out);
    auto part = [&](uint32_t, int64_t start, int64_t end) {
        constexpr int64_t ahead = 12; // the items' counts lie all over the memory
        for (int64_t i = start; i < end; ++i) {
            if (i + ahead < end && uint64_t(rows[i + ahead]) < uint64_t(list->len))
                __builtin_prefetch(from[rows[i + ahead]], 1);
            tal_t* item = uint64_t(rows[i]) < uint64_t(list->len) ? from[rows[i]] : filler.get();
            tal_retain(item);
            to[i] = item;
        }
    };
    // Counting on several threads costs more each time: it must be worth it.
    if (n < 32 * tal_task_items || tal_pool_threads() < 4) {
        part(0, 0, n);
    } else if (list->len < n / tal_pool_threads() / 16) {
        if (tal_err_t status = gather_few(from, list->len, filler, rows, n, to)) return failure(status);
    } else if (!parallel_range(n, part)) {
        return tal_error("cancel", nullptr);
    }
    return out;
}

// A few rows of a plain vector in memory, which is what most small tables are asked for; false where one is missing.
template <class Row>
bool pick_few(const tal_t* column, const Row* rows, int64_t n, tal_t* out) {
    if (n > few_rows || column->type >= TAL_ENUM || tal_mmod(column) != TAL_MMOD_HEAP || tal_is_slice(column))
        return false;
    if (std::any_of(rows, rows + n, [=](Row i) { return uint64_t(i) >= uint64_t(column->len); })) return false;
    with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
        const auto* const from = reinterpret_cast<const Item*>(column + 1);
        std::transform(rows, rows + n, reinterpret_cast<Item*>(out + 1), [=](Row i) { return from[i]; });
    });
    if (column->type != TAL_SYM) out->attrs |= column->attrs & TAL_ATTR_HAS_NULLS;
    return true;
}

void note_nulls_of(const tal_t* column, bool absent, tal_t* picked) {
    if (column->type == TAL_SYM) return;
    const type_class cls = type_infos[column->type].cls;
    const bool has_null = cls != type_class::boolean && cls != type_class::byte && cls != type_class::character;
    if (tal_may_have_nulls(owner_of(column)) || (absent && has_null)) picked->attrs |= TAL_ATTR_HAS_NULLS;
}

template <class Row>
ref gather_rows(tal_t* column, const Row* rows, int64_t n, tal_t* missing) {
    switch (column->type) {
    case TAL_LIST: return gather_list(column, rows, n, missing);
    case TAL_STR: return gather_strings(column, rows, n);
    case TAL_TABLE:
        // Nobody is to wait for the first columns of an answer whose last one will find no room.
        if (!tal_vm_has_room_for(n * tal_row_width(column))) return tal_oom();
        return map_columns(column, [=](tal_t* part) { return gather_rows(part, rows, n, nullptr); });
    case TAL_DICT: { // a keyed table
        ref keys = gather_rows(tal_dict_keys(column), rows, n, nullptr);
        if (keys.failed()) return keys;
        ref values = gather_rows(tal_dict_vals(column), rows, n, nullptr);
        if (values.failed()) return values;
        return tal_dict_new(std::move(keys), std::move(values));
    }
    }
    if (!tal_is_vector(column)) return tal_error("type", "no rows in a %s", tal_type_name(column->type));
    ref out = tal_vec_like(column, n);
    if (out.failed() || pick_few(column, rows, n, out)) return out;
    if (!can_read(column, rows, n)) return tal_oom();
    std::optional<bool> absent = with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
        return pick(column, rows, n, null_item<Item>(column), tal_data<Item>(out));
    });
    if (!absent) return tal_error("cancel", nullptr);
    if (*absent && column->type == TAL_ENUM) {
        const auto places = items<int64_t>(out);
        std::ranges::replace(places, INT64_MIN, tal_enum_missing(column));
    }
    note_nulls_of(column, *absent, out);
    return out;
}

} // namespace

ref gather(tal_t* column, const int64_t* rows, int64_t n, tal_t* missing) {
    return gather_rows(column, rows, n, missing);
}
ref gather(tal_t* column, const uint32_t* rows, int64_t n, tal_t* missing) {
    return gather_rows(column, rows, n, missing);
}

ref gather_often(tal_t* list, const tal_t* places) {
    ref out = tal_vec_of_len(TAL_LIST, places->len);
    const auto taken = buffer<int32_t>::zeroed(list->len); // closer together than the items' own counts
    if (out.failed() || !taken) return tal_oom();
    tal_t* const* const from = tal_items(list);
    const bool done = row_set::all(places->len).each_block([&](int64_t row, const row_block& b) {
        uint32_t scratch[block_rows];
        const auto* const at = static_cast<const uint32_t*>(block_items(places, b, scratch));
        for (int64_t i = 0; i < b.n; ++i) {
            tal_items(out)[row + i] = from[at[i]];
            __atomic_fetch_add(&taken[at[i]], 1, __ATOMIC_RELAXED);
        }
    });
    for (int64_t i = 0; i < list->len; ++i)
        retain_times(from[i], taken[i]); // of all that were taken until it was stopped
    return done ? std::move(out) : tal_error("cancel", nullptr);
}

item_source::item_source(tal_t* x) : column(share(x)), bytes(tal_width(x)) {
    if (x->type == TAL_STR) return;
    with_width(tal_width(x), [&]<class Item>(type_tag<Item>) {
        const Item none = null_item<Item>(x);
        memcpy(null, &none, sizeof none);
    });
    if (x->type != TAL_ENUM) return;
    const int64_t place = tal_enum_missing(x);
    memcpy(null, &place, sizeof place);
}

void item_source::pick(const int64_t* rows, int64_t n, void* to) const {
    with_width(uint32_t(bytes), [&]<class Item>(type_tag<Item>) {
        Item none;
        memcpy(&none, null, sizeof none);
        pick_some(tal_data<Item>(column), column->len, rows, 0, n, none, static_cast<Item*>(to));
    });
}

void item_source::note_nulls(tal_t* picked, bool absent) const { note_nulls_of(column, absent, picked); }

ref missing_item(const tal_t* list) {
    if (list->type == TAL_STR && list->len) return tal_charv("");
    if (list->type == TAL_STR) return tal_list_new(0);
    const tal_t* first = list->len ? tal_items(list)[0] : nullptr;
    if (!first) return list->len ? tal_null() : tal_list_new(0);
    if (first->type == TAL_LIST || first->type == TAL_STR) return tal_list_new(0);
    if (first->type == TAL_ENUM) return tal_vec_like(first, 0);
    if (tal_is_vector(first)) return tal_column_new(first->type, 0);
    if (!tal_is_atom(first) || first->type < -TAL_ENUM) return tal_null();
    return null_like(first);
}
