// String vectors: elements, and the pool that holds the texts too long for them.
#include "vec/str.h"

#include <algorithm>
#include <cstring>

namespace {

// Bytes of the pool that no element refers to any more. They stay until the vector is compacted.
uint64_t& dead_bytes(tal_t* pool) { return pool->word[0]; }

bool is_long(const tal_str_t& s) { return s.len > tal_str_inline_max; }

tal_str_t short_text(const char* bytes, uint64_t n) {
    tal_str_t s{};
    s.len = uint32_t(n);
    if (n) std::memcpy(s.inlined, bytes, n);
    return s;
}

// The element of a long text that lies at `offset` of the pool.
tal_str_t long_text(const char* bytes, uint64_t n, uint64_t offset) {
    tal_str_t s{};
    s.len = uint32_t(n);
    std::memcpy(s.prefix, bytes, sizeof s.prefix);
    s.offset = uint32_t(offset);
    return s;
}

ref pool_full(const char* operation) {
    return tal_error("range", "%s: pool offset exceeds %lld bytes", operation, (long long)UINT32_MAX);
}

// Adds a long text to the pool of a vector that may be written.
failure add_to_pool(const char* operation, tal_t* v, const char* bytes, uint64_t n, tal_str_t* element) {
    ref& pool = owner(v->pool);
    uint64_t at = pool ? pool->len : 0, dead = pool ? dead_bytes(pool) : 0;
    if (at > UINT32_MAX) return pool_full(operation);
    uint64_t from = pool ? bytes - tal_data<char>(pool) : 0; // meaningful when the text lies in the pool
    bool own = pool && from < at;
    ref grown = pool ? tal_vec_reserve(std::move(pool), at + n) : tal_vec_new(TAL_U8, std::max<uint64_t>(256, 2 * n));
    if (grown.failed()) return grown;
    char* data = tal_data<char>(grown);
    if (own) bytes = data + from;
    std::memcpy(data + at, bytes, n);
    *element = long_text(data + at, n, at);
    grown->len = at + n;
    dead_bytes(grown) = dead;
    pool = std::move(grown);
    return {};
}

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

ref tal_str_vec_append(ref&& vec, const char* bytes, uint64_t n) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = refused("str_vec_append", vec, n)) return problem;
    tal_str_t element = n <= tal_str_inline_max ? short_text(bytes, n) : tal_str_t{};
    ref out = tal_vec_reserve(std::move(vec), vec->len + 1);
    if (out.failed()) return out;
    if (n > tal_str_inline_max) {
        if (failure problem = add_to_pool("str_vec_append", out, bytes, n, &element)) {
            vec = std::move(out);
            return problem;
        }
    }
    tal_vec_touch(out);
    tal_data<tal_str_t>(out)[out->len++] = element;
    return out;
}

ref tal_str_vec_set(ref&& vec, int64_t i, const char* bytes, uint64_t n) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = refused("str_vec_set", vec, n)) return problem;
    if (i < 0 || i >= vec->len) {
        return tal_error("range", "str_vec_set: index out of bounds [0,%lld), got %lld", (long long)vec->len,
                         (long long)i);
    }
    tal_str_t element = n <= tal_str_inline_max ? short_text(bytes, n) : tal_str_t{};
    ref out = tal_cow(std::move(vec));
    if (out.failed()) return out;
    if (n > tal_str_inline_max) {
        if (failure problem = add_to_pool("str_vec_set", out, bytes, n, &element)) {
            vec = std::move(out);
            return problem;
        }
    }
    tal_vec_touch(out);
    tal_str_t& slot = tal_data<tal_str_t>(out)[i];
    if (is_long(slot)) {
        // The count is a hint for compacting; a shared pool is another vector's too.
        if (out->pool->rc == 1) dead_bytes(out->pool) += slot.len;
    }
    slot = element;
    return out;
}

ref tal_str_vec_compact(ref&& vec) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = refused("str_vec_compact", vec, 0)) return problem;
    if (!tal_is_slice(vec) && (!vec->pool || !dead_bytes(vec->pool))) return std::move(vec);
    ref out = tal_cow(std::move(vec));
    if (out.failed() || !out->pool) return out;
    std::span<tal_str_t> elements = items<tal_str_t>(out);
    int64_t live = 0;
    for (const tal_str_t& s : elements) live += is_long(s) ? s.len : 0;
    ref pool = tal_vec_new(TAL_U8, live);
    if (pool.failed()) return out; // as good as before
    for (tal_str_t& s : elements) {
        if (!is_long(s)) continue;
        std::memcpy(tal_data<char>(pool) + pool->len, tal_data<char>(out->pool) + s.offset, s.len);
        s.offset = uint32_t(pool->len);
        pool->len += s.len;
    }
    owner(out->pool) = live ? std::move(pool) : ref();
    return out;
}

ref tal_str_vec_insert_at(tal_t* vec, int64_t i, const char* bytes, uint64_t n) {
    if (!vec || tal_is_error(vec)) return share(vec);
    if (failure problem = refused("str_vec_insert_at", vec, n)) return problem;
    ref one = tal_str_vec_append(tal_vec_new(TAL_STR, 1), bytes, n);
    if (one.failed()) return one;
    return tal_vec_insert_vec_at(vec, i, one);
}

ref tal_str_vec_from_parts(const char* const* ptrs, const uint32_t* lens, const uint8_t* mask, int64_t n) {
    if (n < 0) return tal_error("range", "str_vec_from_parts: n must be non-negative, got %lld", (long long)n);
    ref v = tal_vec_of_len(TAL_STR, n);
    if (v.failed()) return v;
    auto length = [&](int64_t i) { return mask && mask[i] ? 0 : lens[i]; };
    uint64_t total = 0;
    for (int64_t i = 0; i < n; ++i) total += length(i) > tal_str_inline_max ? length(i) : 0;
    ref pool;
    if (total) {
        pool = tal_vec_new(TAL_U8, int64_t(total));
        if (pool.failed()) return pool;
    }
    for (int64_t i = 0; i < n; ++i) {
        uint32_t len = length(i);
        tal_str_t& s = tal_data<tal_str_t>(v)[i];
        if (len <= tal_str_inline_max) {
            s = short_text(ptrs[i], len);
            continue;
        }
        if (pool->len > int64_t(UINT32_MAX)) return pool_full("str_vec_from_parts");
        s = long_text(ptrs[i], len, pool->len);
        std::memcpy(tal_data<char>(pool) + pool->len, ptrs[i], len);
        pool->len += len;
    }
    v->pool = pool.detach();
    return v;
}

const char* tal_str_vec_get(const tal_t* vec, int64_t i, size_t* len) {
    bool found = vec && vec->type == TAL_STR && i >= 0 && i < vec->len;
    std::string_view text = found ? tal_str_view(vec, i) : std::string_view();
    if (len) *len = text.size();
    return found ? text.data() : nullptr;
}
