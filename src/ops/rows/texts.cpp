/*
 * Makes columns of text, joins them and turns them from string vectors into lists and back. A
 * string vector has an element for each text, and a long text's element holds an offset into the
 * one pool that the vector owns. So whoever brings parts together first adds up their items and
 * bytes, then makes room, and only then lets tasks copy, each to a place of its own, shifting
 * offsets by where its bytes begin. A builder that fails keeps the error and takes no more texts;
 * the error comes out where its texts are collected.
 */
#include "ops/rows/texts.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <utility>

#include "mem/copy.h"
#include "mem/extremes.h"
#include "ops/rows/column.h"
#include "vec/sym_audit.h"

namespace {

// Tests lower it, so that both forms meet everywhere.
int64_t length_in_force() {
    const char* wanted = std::getenv("TAL_LONG_TEXTS");
    // What is not a number reads as 0 and becomes 1. It must not be 0: `join` makes an empty list
    // only for a limit above 0, and `pack_texts` needs a list with at least one item.
    return wanted && *wanted ? std::max(1LL, std::atoll(wanted)) : 1000;
}

ref too_long() { return tal_error("limit", "a text of a column has at most %lld bytes", (long long)UINT32_MAX); }

// With room for n items, which will be `growth` times as many.
ref grown(ref vec, int8_t type, int64_t n, double growth) {
    // With n = 1000 and a growth of 2.5 there is room for 2500. If a new vector cannot have that,
    // 1000 must do.
    const int64_t room = int64_t(double(n) * growth);
    if (!vec) {
        ref all = tal_vec_new(type, room);
        return all.failed() && room > n ? tal_vec_new(type, n) : std::move(all); // the others may be shorter
    }
    if (tal_vec_capacity(vec) >= n) return vec;
    // Small blocks get at least half as much again, 1500 for 1000 items, so that adding bit by bit
    // does not copy them each time. Large ones ask for just n.
    const bool is_copied = uint64_t(n * tal_width(vec)) < tal_large_block; // else its pages move
    return tal_vec_reserve(std::move(vec), is_copied ? std::max(room, n + n / 2) : n);
}

// `bytes` is the length of the whole pool afterwards, not what is added. The new bytes are not
// written yet: `move_long` has to fill them.
failure grow_pool(tal_t* strings, int64_t bytes, double growth) {
    ref& pool = owner(strings->pool);
    ref all = grown(std::move(pool), TAL_U8, bytes, growth);
    if (all.failed()) return all;
    pool = std::move(all);
    pool->len = bytes;
    return {};
}

// The long ones of n texts come from a pool of their own to byte `base` of their vector's.
void move_long(const tal_t* strings, tal_str_t* texts, int64_t n, const tal_t* pool, uint64_t base) {
    // Needs the vector's pool at its final size, and must run just once for each text, as it adds
    // `base` to the offset in place: offset 40 with base 1000 becomes 1040. No pool means that
    // none of the texts is long.
    if (!pool) return;
    for (tal_str_t& s : std::span(texts, size_t(n))) {
        if (tal_str_is_long(s)) s.set_offset(base + s.offset());
    }
    std::memcpy(tal_data<char>(strings->pool) + base, tal_raw_data(pool), size_t(pool->len));
}

} // namespace

// Read once as the program starts; setting the variable later changes nothing.
const int64_t long_texts = length_in_force();

texts::texts(const tal_t* value) {
    if (value->type == TAL_STR) {
        strings = tal_data<tal_str_t>(value);
        pool = tal_str_pool_bytes(value);
    } else if (value->type == TAL_SYM) {
        symbols = value;
        audit_symbols(value);
    } else if (is_text_list(value)) {
        lists = tal_items(value);
    } else {
        // `count` stays -1, which makes the object false. An empty column has a count of 0 and is
        // true.
        return;
    }
    count = value->len;
}

// ---- building ----------------------------------------------------------------------------------

bool text_builder::grow() {
    if (problem) return false;
    // `add` counts only in the builder, so the vector has to learn its length before it may move.
    if (strings) strings->len = count;
    ref next = strings ? tal_vec_reserve(std::move(strings), 2 * room) : tal_vec_new(TAL_STR, 62);
    // `room` still equals `count` here, so the next `add` comes back to this method and is turned
    // away by `problem`.
    if (next.failed()) return problem = std::move(next), false;
    strings = std::move(next);
    items = tal_data<tal_str_t>(strings);
    room = tal_vec_capacity(strings);
    return true;
}

bool text_builder::add_long(std::string_view text) {
    // Setting `room` to `count` sends each later `add` to `grow`, which refuses because of
    // `problem`. That way `add` needs one comparison for both a full builder and a failed one.
    if (text.size() > UINT32_MAX) return problem = too_long(), room = count, false;
    const int64_t at = pool ? pool->len : 0, n = int64_t(text.size());
    if (letters) {
        // `next` and `stop` count from the start of the column's pool, so these offsets are final
        // and nobody calls `move_long` for them.
        if (next + n > stop) return problem = tal_error("length", nullptr), room = count, false;
        std::memcpy(letters + next, text.data(), text.size());
        items[count] = tal_str_element(text, uint64_t(next));
        next += n;
        return true;
    }
    if (!pool || uint64_t(at + n) > tal_block_bytes(pool)) {
        constexpr int64_t least = 4000, most = 1 << 20;
        // Without `strings` the builder fills a given number of places, so the rest can be
        // foreseen: 4096 places left and a text of 100 bytes make 409,600, while 1000 bytes each
        // would be cut to 1,048,576. A longer single text still gets its n bytes.
        const int64_t alike =
            strings ? least : std::min((room - count) * n, most); // the others may be as long as this one
        ref next = pool ? tal_vec_reserve(std::move(pool), std::max(2 * at, at + n))
                        : tal_vec_new(TAL_U8, std::max({least, alike, n}));
        if (next.failed()) return problem = std::move(next), room = count, false;
        pool = std::move(next);
    }
    std::memcpy(tal_data<char>(pool) + at, text.data(), text.size());
    items[count] = tal_str_element(text, uint64_t(at));
    pool->len = at + n;
    return true;
}

ref text_builder::taken() {
    // Leaves a fresh builder behind. An error would be lost here, so callers look at `problem`
    // first.
    text_builder all = std::exchange(*this, {});
    if (!all.strings) return {};
    all.strings->len = all.count;
    all.strings->pool = all.pool.detach();
    return std::move(all.strings);
}

ref text_builder::close() {
    // An error takes the place of the pool, and the remaining items stay unwritten: the caller
    // must then not show the column.
    if (problem) return std::move(problem);
    std::fill(items + count, items + room, tal_str_t{}); // where somebody has given up
    return std::move(pool);
}

bool text_builder::fits() {
    // Only the sum counts: with 20 bytes foreseen for each of 4096 texts, one of 30 fits if others
    // leave 10 of the 81,920.
    std::memset(letters + next, 0, size_t(stop - next)); // shorter ones have left that
    return !close().failed();
}

ref text_builder::column() { return join({this, 1}); }

ref text_builder::join(std::span<text_builder> parts, int64_t vector_from) {
    ref out;
    // A single part is handed over without copying. One with an error goes to `add_to`, which
    // returns that error.
    if (parts.size() == 1 && !parts[0].problem) out = parts[0].taken();
    else out = add_to({}, parts);
    if (out && out.failed()) return out;
    if (!out || out->len == 0) return vector_from > 0 ? tal_list_new(0) : tal_vec_new(TAL_STR, 0);
    return out->len < vector_from ? texts_as_list(out) : std::move(out);
}

ref text_builder::add_to(ref strings, std::span<text_builder> parts, int64_t expected) {
    struct place {
        int64_t item = 0, byte = 0;
    };
    std::vector<place> places(parts.size() + 1);
    if (strings) places[0] = {strings->len, strings->pool ? strings->pool->len : 0};
    for (size_t k = 0; k < parts.size(); ++k) {
        if (parts[k].problem) return std::move(parts[k].problem);
        // Where each part begins, in items and in pool bytes. Behind 10 texts with 40 bytes, parts
        // of 3 texts with 100 bytes and 5 with none give 10/40, 13/140 and the total 18/140. As
        // these ranges do not overlap, the tasks need no lock.
        places[k + 1] = {places[k].item + parts[k].count, places[k].byte + parts[k].long_bytes()};
    }
    const place total = places.back();
    // Their long texts will have as many bytes as they have now.
    const double growth = total.item ? std::max(1.0, double(expected) / double(total.item)) : 1;
    ref out = grown(std::move(strings), TAL_STR, total.item, growth);
    if (out.failed()) return out;
    if (failure problem = total.byte ? grow_pool(out, total.byte, growth) : failure()) return problem;
    out->len = total.item;
    const bool done = parallel_each(int64_t(parts.size()), [&](uint32_t, int64_t k) {
        // Each part is given back as soon as it has been copied.
        const ref part = parts[size_t(k)].taken();
        if (!part) return;
        tal_str_t* to = tal_data<tal_str_t>(out) + places[size_t(k)].item;
        std::copy_n(tal_data<tal_str_t>(part), part->len, to);
        move_long(out, to, part->len, part->pool, uint64_t(places[size_t(k)].byte));
    });
    return done ? std::move(out) : tal_error("cancel", nullptr);
}

failure add_pools(tal_t* column, int64_t begin, int64_t per_pool, std::span<ref> pools) {
    const int64_t before = column->pool ? column->pool->len : 0, n = column->len;
    std::vector<int64_t> start{before};
    for (ref& pool : pools) {
        if (pool.failed()) return std::move(pool);
        start.push_back(start.back() + (pool ? pool->len : 0));
    }
    // No pool brought any bytes, so no offset needs shifting.
    if (start.back() == before) return {};
    const int64_t end = std::min(n, begin + int64_t(pools.size()) * per_pool);
    // Takes the rest of the column to be like what is done: with 262,144 of 1,048,576 items
    // finished, the pool gets room for four times its bytes.
    if (failure problem = grow_pool(column, start.back(), double(n) / double(end))) return problem;
    const bool done = parallel_each(int64_t(pools.size()), [&](uint32_t, int64_t k) {
        const ref pool = std::move(pools[size_t(k)]); // given back as soon as it has been copied
        const int64_t first = begin + k * per_pool;
        move_long(column, tal_data<tal_str_t>(column) + first, std::min(per_pool, end - first), pool,
                  uint64_t(start[size_t(k)]));
    });
    return done ? failure() : failure(tal_error("cancel", nullptr));
}

ref joined_texts(const tal_t* strings, std::string_view separator) {
    constexpr int64_t per_task = 1 << 14;
    const texts from(strings);
    const int64_t n = from.size(), tasks = (n + per_task - 1) / per_task;
    std::vector<int64_t> start(size_t(tasks) + 1); // by task, in bytes
    const auto each_task = [&](auto&& f) {
        return parallel_each(tasks, [&](uint32_t, int64_t t) { f(t, t * per_task, std::min(n, (t + 1) * per_task)); });
    };
    bool done = each_task([&](int64_t t, int64_t first, int64_t end) {
        // Each text but the very first has a separator before it, just as `copy_texts` writes
        // them. Of 20,000 texts the first task counts 16,383 separators for its 16,384, the second
        // 3616 for 3616. The sizes must match exactly, since they fix where each task writes.
        size_t size = separator.size() * size_t(end - first - !t);
        for (int64_t i = first; i < end; ++i) size += from[i].size();
        start[size_t(t) + 1] = int64_t(size);
    });
    for (size_t t = 1; t < start.size(); ++t) start[t] += start[t - 1];
    ref out = done ? tal_vec_of_len(TAL_CHARV, start.back()) : ref();
    if (out && out.failed()) return out;
    done = done && each_task([&](int64_t t, int64_t first, int64_t end) {
               copy_texts(tal_data<char>(out) + start[size_t(t)], first, end, separator,
                          [&](char* to, int64_t i) { return copy_text(to, from[i]); });
           });
    return done ? std::move(out) : tal_error("cancel", nullptr);
}

// ---- the two forms -----------------------------------------------------------------------------

ref texts_as_list(tal_t* strings) {
    if (strings->type != TAL_STR) return share(strings);
    ref list = tal_vec_of_len(TAL_LIST, strings->len);
    if (list.failed()) return list;
    const texts from(strings);
    std::atomic<bool> full = false;
    auto part = [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end && !full.load(std::memory_order_relaxed); ++i) {
            ref text = tal_charv(from[i]);
            // The other tasks see the flag before their next text and stop; the list is then
            // dropped for an out-of-memory error.
            if (text.failed()) return full.store(true);
            tal_items(list)[i] = text.detach();
        }
    };
    if (strings->len <= tal_task_items) part(0, 0, strings->len);
    else if (!parallel_range(strings->len, part)) return tal_error("cancel", nullptr);
    // The texts and their order are the same, so being sorted still holds.
    list->attrs |= strings->attrs & TAL_ATTR_SORTED;
    return full ? tal_oom() : std::move(list);
}

namespace {

// What the long texts of a string vector use of its pool.
struct pool_use {
    std::atomic<int64_t> bytes = 0, start, end = 0;

    explicit pool_use(const tal_t* strings) : start(tal_str_pool(strings)->len) {
        const tal_str_t* const text = tal_data<tal_str_t>(strings);
        ran = parallel_range(strings->len, [&](uint32_t, int64_t from, int64_t to) {
            // A task that finds no long text hands on these values, which change neither bound.
            int64_t sum = 0, least = start, greatest = 0;
            for (int64_t i = from; i < to; ++i) {
                if (!tal_str_is_long(text[i])) continue;
                const auto at = int64_t(text[i].offset());
                sum += text[i].len, least = std::min(least, at), greatest = std::max(greatest, at + text[i].len);
            }
            bytes += sum;
            keep_least(start, least), keep_greatest(end, greatest);
        });
    }
    // The used stretch may be up to half unused: 200,000 bytes within 350,000 lie together, within
    // 500,000 they do not.
    bool lies_together() const { return bytes && end - start <= 2 * bytes; }
    bool ran;
};

} // namespace

ref texts_apart(ref strings) {
    constexpr int64_t worth_it = 1 << 16;
    const tal_t* pool = strings.failed() ? nullptr : tal_str_pool(strings);
    if (!pool || pool->len < worth_it) return strings;
    const pool_use used(strings);
    if (!used.ran) return tal_error("cancel", nullptr);
    // Worth copying only if less than a quarter is in use: of 1,000,000 bytes, 300,000 keep the
    // pool and 200,000 do not. Bytes that several texts point to count for each of them.
    if (4 * used.bytes >= pool->len) return strings;
    ref out;
    if (used.lies_together()) {
        const int64_t start = used.start;
        out = tal_str_vec_new(strings->len, used.end - start);
        if (out.failed()) return strings; // as good, but for the memory
        const char* const bytes = tal_data<char>(pool) + start;
        const tal_str_t* const text = tal_data<tal_str_t>(strings);
        const bool done =
            parallel_range(used.end - start,
                           [&](uint32_t, int64_t from, int64_t to) {
                               tal_copy(tal_data<char>(out->pool) + from, bytes + from, size_t(to - from));
                           }) &&
            parallel_range(strings->len, [&](uint32_t, int64_t from, int64_t to) {
                for (int64_t i = from; i < to; ++i) {
                    tal_str_t& own = tal_data<tal_str_t>(out)[i] = text[i];
                    // `start` is the least offset of all long texts, so this cannot fall below
                    // zero.
                    if (tal_str_is_long(own)) own.set_offset(text[i].offset() - uint64_t(start));
                }
            });
        if (!done) return tal_error("cancel", nullptr);
    } else {
        const texts from(strings);
        out = make_texts(
            from.size(), [&](int64_t i) { return from[i]; }, 0);
    }
    // Saving memory is optional: if the copy could not be made, the old vector serves as well.
    return out.failed() ? std::move(strings) : std::move(out);
}

bool may_be_packed(const tal_t* x) {
    // An element of a string vector has no place for a text's own marks, so such an item keeps the
    // whole list as it is.
    return x && x->type == TAL_CHARV && !(x->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX)) && x->len <= UINT32_MAX;
}

ref pack_texts(ref list) {
    const std::span<tal_t*> all(tal_items(list), size_t(list->len));
    // Reads the last item before the others, so the list must not be empty.
    if (!may_be_packed(all.back()) || !std::all_of(all.begin(), all.end(), may_be_packed)) return list;
    const texts from(list);
    ref out = make_texts(
        list->len, [&](int64_t i) { return from[i]; }, 0);
    if (!out.failed()) out->attrs |= list->attrs & TAL_ATTR_SORTED;
    return out;
}

ref texts_packed_in_growth(ref list, int64_t added) {
    if (list->type != TAL_LIST || list->len < long_texts) return list;
    // Equal bit widths mean that no power of two was passed. From 1020 to 1030 the width goes from
    // 10 to 11 and the list is tried; from 1030 to 1060 it stays 11. So the cost of looking at all
    // items is spread over the growth.
    if (std::bit_width(uint64_t(list->len)) == std::bit_width(uint64_t(list->len - added))) return list;
    try {
        // Works on a second reference, so that the list is still there if packing fails with an
        // error or throws.
        if (ref packed = pack_texts(list.share()); !packed.failed()) return packed;
    } catch (const std::bad_alloc&) { // it stays a list
    }
    return list;
}
