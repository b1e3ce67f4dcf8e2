// Every stretch is evaluated as a query of its rows would be, and its answers go behind those that are there.
#include "qlang/query/in_stretches.h"

#include <algorithm>

#include "mem/copy.h"
#include "qlang/query/once_for_each_kind.h"
#include "runtime/pool.h"
#include "vec/str.h"

namespace {

constexpr int64_t least_rows = 1 << 19, most_rows = 1 << 21; // of a stretch: all threads have enough to do

// A word of columns that words have made.
bool has_inner_words(const tal_t* phrase) {
    return phrase->type == TAL_LIST &&
           std::any_of(tal_items(phrase) + 1, tal_items(phrase) + phrase->len,
                       [](const tal_t* x) { return x && x->type == TAL_LIST && x->len > 1; });
}

// Vectors of one type that become one. Room is made for all of them at first.
class joined_stretches {
public:
    explicit joined_stretches(int64_t rows) : rows(rows) {}

    bool add(ref part) { // false for what is no such vector, and without memory
        constexpr int marks = TAL_ATTR_SORTED | TAL_ATTR_SLICE | TAL_ATTR_INDEX | TAL_ATTR_LINK;
        if (!tal_is_vector(part) || part->type == TAL_ENUM || part->type == TAL_SYM || (part->attrs & marks))
            return false;
        if (!all) all = tal_vec_new(part->type, rows);
        if (all.failed() || part->type != all->type || part->len > rows - all->len) return false;
        const int64_t at = all->len, width = tal_width(part);
        uint64_t base = 0;
        if (part->type == TAL_STR && !add_pool(part, &base)) return false;
        const bool done = parallel_range(part->len, [&](uint32_t, int64_t i, int64_t end) {
            tal_copy(tal_data<char>(all) + (at + i) * width, tal_data<char>(part) + i * width,
                     size_t((end - i) * width));
            if (!base) return;
            for (tal_str_t& s : std::span(tal_data<tal_str_t>(all) + at + i, size_t(end - i))) {
                if (tal_str_is_long(s)) s.set_offset(base + s.offset());
            }
        });
        all->len += part->len;
        all->attrs |= part->attrs & TAL_ATTR_HAS_NULLS;
        return done;
    }
    std::optional<ref> column() { return all && all->len == rows ? std::optional(std::move(all)) : std::nullopt; }

private:
    // Long texts lie in the pool of a column that they are parts of, or in one that was made for the stretch, which goes behind
    // those of the stretches before: from byte `base` on.
    bool add_pool(const tal_t* part, uint64_t* base) {
        tal_t* const more = part->pool;
        if (!more || more == all->pool) return true;
        if (!all->pool) return all->pool = share(more).detach(), own = more->rc == 2, true;
        if (!own || more->rc != 1) return false;
        *base = uint64_t(all->pool->len);
        ref& pool = owner(all->pool);
        ref grown = tal_vec_reserve(std::move(pool), int64_t(*base) + more->len);
        if (grown.failed()) return false;
        pool = std::move(grown);
        tal_copy(tal_data<char>(pool) + *base, tal_data<char>(more), size_t(more->len));
        pool->len += more->len;
        return true;
    }

    const int64_t rows;
    ref all;
    bool own = false; // whether nobody else has the pool
};

} // namespace

std::optional<ref> q_in_stretches(tal_t* phrase, q_scope& scope) {
    const int64_t n = scope.count(), stretches = n / std::clamp(n / 4, least_rows, most_rows);
    if (stretches < 2 || !has_inner_words(phrase) || !q_follows_from_row(phrase, scope)) return std::nullopt;
    const q_phrase same(phrase);
    joined_stretches out(n);
    for (int64_t k = 0; k < stretches; ++k) {
        const int64_t start = n * k / stretches;
        q_scope some(scope.source, scope.rows().part(start, n * (k + 1) / stretches - start));
        ref part = same.eval(some);
        if (!part || part.failed() || part->len != some.count() || !out.add(std::move(part))) return std::nullopt;
    }
    return out.column();
}
