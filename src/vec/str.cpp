// String vectors: elements, and the pool that holds the texts too long for them.
//
// A pool only grows at its end, so vectors that share one may all write there: what an element refers to stays.
#include "vec/str.h"

#include <algorithm>
#include <vector>

namespace {

// Bytes of the pool that no element refers to any more. They stay until the vector is compacted. A hint: what one
// vector no longer needs may be another's too.
uint64_t& dead_bytes(tal_t* pool) { return pool->word[0]; }

// Counts by element: lengths 5, 20 and 30 give 50, and a text that two elements refer to counts
// twice. So the sum can differ from what is in use in the pool.
int64_t long_bytes(std::span<const tal_str_t> elements) {
    int64_t bytes = 0;
    for (const tal_str_t& s : elements) bytes += tal_str_is_long(s) ? s.len : 0;
    return bytes;
}

// Moves the long texts of a vector that may be written into a pool of its own.
failure renew_pool(tal_t* v) {
    // Sized for all long texts before any offset changes, so running out of memory leaves the
    // vector as it was. Without long texts the pool becomes null.
    const std::span<tal_str_t> elements = items<tal_str_t>(v);
    const int64_t live = long_bytes(elements);
    ref pool = live ? tal_vec_new(TAL_U8, live) : ref();
    if (pool.failed()) return pool;
    for (tal_str_t& s : elements) {
        if (!tal_str_is_long(s)) continue;
        std::memcpy(tal_data<char>(pool) + pool->len, tal_data<char>(v->pool) + s.offset(), s.len);
        s.set_offset(uint64_t(pool->len));
        pool->len += s.len;
    }
    // The old pool may go only now, since the loop read the texts from it.
    owner(v->pool) = std::move(pool);
    return {};
}

// `bytes` is the whole length wanted, not what is added. A pool with several holders is still
// written in place, behind its end, but not while threads run in parallel, as two of them could
// then take the same end.
bool has_room(const tal_t* pool, uint64_t bytes) {
    return tal_mmod(pool) == TAL_MMOD_HEAP && !tal_is_slice(pool) && (pool->rc == 1 || !tal_parallel_flag) &&
           bytes <= tal_block_bytes(pool);
}

// Makes room for n bytes behind the pool's end. A first pool gets at least 256 bytes, or twice the
// need: 100 bytes give 256, 300 give 600.
failure make_pool_room(ref& pool, uint64_t n) {
    const uint64_t at = pool ? pool->len : 0, dead = pool ? dead_bytes(pool) : 0;
    if (pool && has_room(pool, at + n)) return {};
    ref grown = pool ? tal_vec_reserve(std::move(pool), at + n) : tal_vec_new(TAL_U8, std::max<uint64_t>(256, 2 * n));
    if (grown.failed()) return grown;
    // The count is set again because the grown pool may have another header.
    dead_bytes(grown) = dead;
    pool = std::move(grown);
    return {};
}

// The element's text, if it is long, goes to the pool of a vector that may be written.
failure add_to_pool(tal_t* v, std::string_view text, tal_str_t* element) {
    if (!tal_str_is_long(*element)) return {};
    ref& pool = owner(v->pool);
    // The place of the text within the pool, taken before the pool can move. For a text in front
    // of the pool the unsigned difference wraps to a huge number, for one behind it is at least
    // `at`, so `from < at` holds just for a text of the pool itself. Without a pool both are 0 and
    // the test fails.
    const uint64_t at = pool ? pool->len : 0, from = pool ? uint64_t(text.data() - tal_data<char>(pool)) : 0;
    if (failure problem = make_pool_room(pool, text.size())) return problem;
    const char* bytes = from < at ? tal_data<char>(pool) + from : text.data(); // a text of the pool itself has moved
    std::memcpy(tal_data<char>(pool) + at, bytes, text.size());
    element->set_offset(at);
    pool->len = int64_t(at + text.size());
    return {};
}

// An empty result means go on. The limit comes from the 32 bits that an element has for its
// length.
failure refused(const char* operation, const tal_t* v, uint64_t n) {
    if (v->type != TAL_STR)
        return tal_error("type", "%s: expects a str vector, got %s", operation, tal_type_name(v->type));
    if (n > UINT32_MAX) {
        return tal_error("range", "%s: string length exceeds %lld bytes, got %lld", operation, (long long)UINT32_MAX,
                         (long long)n);
    }
    return {};
}

} // namespace

ref tal_str_vec_new(int64_t n, int64_t pool_bytes) {
    ref out = tal_vec_new(TAL_STR, n), pool = pool_bytes ? tal_vec_new(TAL_U8, pool_bytes) : ref();
    if (out.failed() || pool.failed()) return out.failed() ? std::move(out) : std::move(pool);
    // Both lengths are set at once though nothing is written yet; the caller has to fill the
    // elements and the pool.
    out->len = n;
    if (pool) pool->len = pool_bytes;
    out->pool = pool.detach();
    return out;
}

ref tal_str_vec_append(ref&& vec, std::string_view text) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = refused("str_vec_append", vec, text.size())) return problem;
    tal_str_t element = tal_str_element(text, 0); // now: a short text of the vector itself moves with it
    ref out = tal_vec_reserve(std::move(vec), vec->len + 1);
    if (out.failed()) return out;
    if (failure problem = add_to_pool(out, text, &element)) {
        // Gives the vector back to the caller along with the error; its length has not grown yet,
        // so it has the same elements as before.
        vec = std::move(out);
        return problem;
    }
    tal_vec_touch(out);
    tal_data<tal_str_t>(out)[out->len++] = element;
    return out;
}

ref tal_str_vec_set(ref&& vec, int64_t i, std::string_view text) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = refused("str_vec_set", vec, text.size())) return problem;
    if (i < 0 || i >= vec->len) {
        return tal_error("range", "str_vec_set: index out of bounds [0,%lld), got %lld", (long long)vec->len,
                         (long long)i);
    }
    tal_str_t element = tal_str_element(text, 0);
    ref out = tal_cow(std::move(vec));
    if (out.failed()) return out;
    // The pool comes before the slot, so a failure leaves the old element in place.
    if (failure problem = add_to_pool(out, text, &element)) {
        vec = std::move(out);
        return problem;
    }
    tal_vec_touch(out);
    tal_str_t& slot = tal_data<tal_str_t>(out)[i];
    // Must be read before the slot is overwritten; a short text leaves nothing behind in the pool.
    const uint64_t dropped = tal_str_is_long(slot) ? slot.len : 0;
    slot = element;
    if (!dropped) return out;
    // With 10000 elements the second bound is 160000 + 65536 = 225536 bytes: 300000 dead of 500000
    // lead to compacting, 200000 do not, nor do 300000 of 700000.
    const uint64_t dead = dead_bytes(out->pool) += dropped;
    // Looking at all elements must have been earned by what was dropped.
    const bool worth = dead > uint64_t(out->pool->len) / 2 && dead > uint64_t(out->len) * sizeof(tal_str_t) + 65536;
    return worth ? tal_str_vec_compact(std::move(out)) : std::move(out);
}

ref tal_str_vec_reserve(ref&& vec, int64_t more, int64_t long_bytes) {
    ref out = tal_vec_reserve(std::move(vec), vec->len + more);
    if (out.failed() || !long_bytes) return out;
    // With long_bytes above 0 the vector has a pool afterwards, which tal_str_keep relies on: it
    // writes there without asking.
    if (failure problem = make_pool_room(owner(out->pool), uint64_t(long_bytes))) {
        vec = std::move(out);
        return problem;
    }
    return out;
}

ref tal_str_vec_compact(ref&& vec) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = refused("str_vec_compact", vec, 0)) return problem;
    // A slice goes on even when nothing is counted as dead, since its pool is that of its parent
    // and may hold much that the slice does not need.
    if (!tal_is_slice(vec) && (!vec->pool || !dead_bytes(vec->pool))) return std::move(vec);
    // The elements must be its own first, because renewing the pool rewrites their offsets.
    ref out = tal_cow(std::move(vec));
    if (out.failed() || !out->pool) return out;
    failure unimportant = renew_pool(out); // without memory it is as good as before
    return out;
}

ref tal_str_vec_insert_at(tal_t* vec, int64_t i, std::string_view text) {
    if (!vec || tal_is_error(vec)) return share(vec);
    if (failure problem = refused("str_vec_insert_at", vec, text.size())) return problem;
    // The text becomes a vector of one element with its own pool, and inserting one vector into
    // another does the rest. The given vector is only borrowed.
    ref one = tal_str_vec_append(tal_vec_new(TAL_STR, 1), text);
    if (one.failed()) return one;
    return tal_vec_insert_vec_at(vec, i, one);
}

ref tal_str_vec_from_parts(const char* const* ptrs, const uint32_t* lens, const uint8_t* mask, int64_t n) {
    if (n < 0) return tal_error("range", "str_vec_from_parts: n must be non-negative, got %lld", (long long)n);
    ref v = tal_vec_of_len(TAL_STR, n);
    if (v.failed()) return v;
    // A masked text has length 0 in both passes, so its pointer is not read.
    auto length = [&](int64_t i) { return mask && mask[i] ? 0 : lens[i]; };
    uint64_t total = 0;
    // Adds up the long texts first, so that the pool has its final size and need not grow: lengths
    // 3, 20 and 40 with the last one masked give 20.
    for (int64_t i = 0; i < n; ++i) total += length(i) > tal_str_inline_max ? length(i) : 0;
    ref pool = total ? tal_vec_new(TAL_U8, int64_t(total)) : ref();
    if (pool.failed()) return pool;
    for (int64_t i = 0; i < n; ++i) {
        tal_str_t& s = tal_data<tal_str_t>(v)[i];
        // The offset is the pool's present end, where the text is copied right after; a short text
        // ignores it.
        s = tal_str_element({ptrs[i], length(i)}, pool ? uint64_t(pool->len) : 0);
        if (!tal_str_is_long(s)) continue;
        std::memcpy(tal_data<char>(pool) + pool->len, ptrs[i], s.len);
        pool->len += s.len;
    }
    v->pool = pool.detach();
    return v;
}

// Expects the parts' elements to be in `joined` already, in order and with the offsets of their
// old pools.
failure tal_str_join_pools(tal_t* joined, std::span<tal_t* const> parts) {
    struct source {
        const tal_t* pool;
        // At least half: of 1000 bytes, 500 live ones take the whole pool along, while with 400
        // just those are copied.
        int64_t live;
        // A pool of which much is needed goes over whole, of others the texts one by one.
        bool whole() const { return 2 * live >= pool->len; }
    };
    std::vector<source> from;
    const tal_t* shared = nullptr;
    bool differ = false;
    int64_t live = 0, bytes = 0;
    for (tal_t* part : parts) {
        const source s{tal_str_pool(part), long_bytes(items<const tal_str_t>(part))};
        from.push_back(s);
        // A part without long texts has no say in whether the pools differ, and may have no pool
        // at all.
        if (!s.live) continue;
        differ |= shared && s.pool != shared;
        shared = s.pool;
        live += s.live;
        bytes += s.whole() ? s.pool->len : s.live;
    }
    if (!live) return {};
    // One pool for all is kept from a quarter in use, 1000 of 4000 bytes, and the offsets stay
    // right as they are.
    if (!differ && 4 * live >= shared->len) {
        joined->pool = share(const_cast<tal_t*>(shared)).detach();
        return {};
    }
    ref pool = tal_vec_new(TAL_U8, bytes);
    if (pool.failed()) return pool;
    auto add = [&](const char* text, int64_t n) {
        std::memcpy(tal_data<char>(pool) + pool->len, text, size_t(n));
        pool->len += n;
    };
    tal_str_t* s = tal_data<tal_str_t>(joined);
    // The step to the next part's elements stands in the loop's head, so that a skipped part is
    // stepped over too.
    for (size_t k = 0; k < parts.size(); s += parts[k++]->len) {
        if (!from[k].live) continue;
        const bool whole = from[k].whole();
        const char* texts = tal_data<char>(from[k].pool);
        const int64_t base = pool->len;
        for (tal_str_t& element : std::span(s, size_t(parts[k]->len))) {
            if (!tal_str_is_long(element)) continue;
            const uint64_t old = element.offset();
            // In a whole pool texts keep their distance from its start: with base 300, offset 40
            // becomes 340. Otherwise the offset is the present end, so it must be set before add
            // moves that.
            element.set_offset(whole ? uint64_t(base) + old : uint64_t(pool->len));
            if (!whole) add(texts + old, element.len);
        }
        if (whole) add(texts, from[k].pool->len);
    }
    joined->pool = pool.detach();
    return {};
}
