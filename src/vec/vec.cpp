// Typed vectors, and what lists share with them: growing, slicing, joining, inserting, nulls. Whatever changes a vector
// keeps its marks for nulls and order right, and drops its index.
#include "vec/vec.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "mem/copy.h"
#include "vec/str.h"
#include "vec/sym.h"

namespace {

long long ll(int64_t x) { return x; } // for %lld

// An empty vector or list; its slots are not written.
ref blank(int8_t type, uint8_t sym_width, int64_t domain, int64_t capacity) {
    // For symbols the width follows from the code as a power of two: code 2 gives 1 << 2 = 4 bytes
    // an id. Other types take theirs from the table.
    uint64_t width = type == TAL_SYM ? 1u << sym_width : tal_type_sizes[type], bytes;
    // A product that wrapped round would ask for a small block, and the caller would then write
    // far behind its end.
    if (__builtin_mul_overflow(uint64_t(capacity), width, &bytes)) return tal_oom();
    tal_t* v = tal_alloc(bytes);
    if (!v) return tal_oom();
    v->type = type;
    v->attrs = type == TAL_SYM ? sym_width : 0;
    // The word holds the domain alone, with its top byte clear, so a new enumeration starts
    // without the attribute letter of the one it was modelled on.
    v->word[1] = uint64_t(domain);
    return ref(v);
}

// Takes over type, id width and domain, but no marks: a caller that copies items must add those
// for nulls and order itself. The domain of a slice is read from its parent.
ref blank_like(const tal_t* v, int64_t capacity) {
    return blank(v->type, v->attrs & TAL_ATTR_SYM_WIDTH, v->type == TAL_ENUM ? tal_enum_domain(v) : 0, capacity);
}

// Slots that own something must not hold garbage.
ref with_len(ref v, int64_t len) {
    // A failure passes through, so callers can wrap an allocation without looking at it first.
    if (v.failed()) return v;
    if (v->type == TAL_LIST || v->type == TAL_STR) std::memset(tal_raw_data(v), 0, len * tal_width(v));
    v->len = len;
    return v;
}

// Items copied as bare pointers have no reference of their own until this runs over them. The
// range excludes `to`. For other types nothing happens, so callers need not ask for the type.
void retain_items(const tal_t* list, int64_t from, int64_t to) {
    if (list->type == TAL_LIST) std::for_each(tal_items(list) + from, tal_items(list) + to, tal_retain);
}

// A plain vector or list with the items of `v`, also of a slice, and room for more.
ref plain_copy(const tal_t* v, int64_t capacity) {
    ref copy = blank_like(v, capacity);
    if (copy.failed()) return copy;
    // Until the copy is complete its length stays 0. If it is interrupted, the half-filled block
    // goes away without releasing items it never retained.
    if (!tal_copy_or_stop(tal_raw_data(copy), tal_raw_data(v), v->len * tal_width(v)))
        return tal_error("cancel", nullptr);
    // Added to what `blank` set, so that the id width survives. The marks for slice and index are
    // left behind: the copy has its own data and no index.
    copy->attrs |= v->attrs & (TAL_ATTR_HAS_NULLS | TAL_ATTR_SORTED);
    copy->len = v->len;
    retain_items(copy, 0, copy->len);
    // String items are copied as they stand and still refer to the pool, so the copy must hold it
    // too.
    if (v->type == TAL_STR) copy->pool = share(tal_str_pool(v)).detach();
    return copy;
}

// For nulls an enumeration is a vector of longs: a position that is null names no symbol.
template <class F>
auto with_nullable(const tal_t* v, F&& f) {
    return v->type == TAL_ENUM ? f(type_tag<type_row<TAL_I64>>{}) : with_items(v, std::forward<F>(f));
}

// Writes an item of a vector that may be written, and marks a null.
void put(tal_t* v, int64_t i, const void* item) {
    with_nullable(v, [&]<class T>(type_tag<T>) {
        typename T::item& slot = tal_data<typename T::item>(v)[i];
        // `item` is untyped and need not be aligned; it must point to as many bytes as the
        // vector's items have.
        std::memcpy(&slot, item, sizeof slot);
        // The mark is only set here. Overwriting the last null leaves it on, so it means that
        // there may be nulls, not that there are some.
        if (T::is_null(slot)) v->attrs |= TAL_ATTR_HAS_NULLS;
    });
}

// Whether the last item may stand behind the one before it in a sorted vector.
bool last_ascends(const tal_t* v) {
    // One pair is enough: the items before the last were in order already, or the vector would not
    // have had the mark.
    int64_t last = v->len - 1;
    if (last < 1) return true;
    return with_items(v, [&]<class T>(type_tag<T>) {
        // Symbols are compared by their text, not by their ids, and guids byte by byte. For the
        // rest a null stands first: it may precede everything, which `a <= b` alone would deny for
        // a NaN.
        auto a = tal_data<typename T::item>(v)[last - 1], b = tal_data<typename T::item>(v)[last];
        if constexpr (T::cls == type_class::symbol) return tal_sym_text(int64_t(a)) <= tal_sym_text(int64_t(b));
        else if constexpr (T::cls == type_class::guid) return std::memcmp(&a, &b, sizeof a) <= 0;
        else return T::is_null(a) || a <= b;
    });
}

// What append, set and insert refuse.
failure not_typed(const char* operation, const tal_t* v) {
    if (v->type == TAL_STR) {
        return tal_error("type", "%s: str vectors use tal_str_%s, got %s", operation, operation,
                         tal_type_name(v->type));
    }
    // An empty failure counts as false in the callers' `if`, and they go on.
    if (v->type > 0 && v->type < TAL_STR) return {};
    return tal_error("type", "%s: expects a concrete vector type, got %s", operation, tal_type_name(v->type));
}

} // namespace

// ---- making ------------------------------------------------------------------------------------

ref tal_vec_new(int8_t type, int64_t capacity) {
    // The range is tested before the table is read, so no type outside it becomes an index. A type
    // without an item size cannot be laid out as a vector.
    if (type <= 0 || type > TAL_STR || !tal_type_sizes[type]) {
        return tal_error("type", "vec_new: type must be a positive concrete vector type, got %s", tal_type_name(type));
    }
    if (capacity < 0) return tal_error("range", "vec_new: capacity must be non-negative, got %lld", ll(capacity));
    return blank(type, TAL_SYM_W64, 0, capacity);
}

ref tal_sym_vec_new(uint8_t width, int64_t capacity) {
    // The code becomes a shift count in `blank`, so it is checked before anything is computed from
    // it.
    if (width > TAL_SYM_W64) {
        return tal_error("type", "sym_vec_new: invalid sym width, expected one of TAL_SYM_W8/W16/W32/W64, got %u",
                         width);
    }
    if (capacity < 0) return tal_error("range", "sym_vec_new: capacity must be non-negative, got %lld", ll(capacity));
    return blank(TAL_SYM, width, 0, capacity);
}

// What almost every operation answers with: the steps of the others at once.
constexpr uint64_t usual = uint64_t{1} << 40;
// Leaves out the overflow check of `blank`, so callers must keep `len` below `usual`: 2^40 items
// of 16 bytes are 2^44 bytes, far from the limit of 64 bits.
[[gnu::always_inline]] static inline ref usual_vector(int8_t type, uint8_t sym_width, uint64_t width, int64_t len) {
    tal_t* v = tal_alloc(uint64_t(len) * width);
    if (!v) return tal_oom();
    v->type = type;
    v->attrs = sym_width;
    v->len = len;
    return ref(v);
}

ref tal_vec_of_len(int8_t type, int64_t len) {
    // Seen as unsigned, a negative length is huge: -1 becomes 2^64 - 1. It fails this test and
    // gets its range error from the slower path. Lists and strings go there too, as their slots
    // must be zeroed.
    if (type > 0 && type < TAL_STR && tal_type_sizes[type] && uint64_t(len) < usual)
        return usual_vector(type, type == TAL_SYM ? TAL_SYM_W64 : 0, tal_type_sizes[type], len);
    return with_len(type == TAL_LIST ? tal_list_new(len) : tal_vec_new(type, len), len);
}

ref tal_column_new(int8_t type, int64_t len) {
    // Guards the choice of 4-byte ids: the number of pages times 2^tal_sym_page_bits must not
    // exceed 2^32, or an id could be cut when it is stored.
    static_assert(tal_sym_pages_max <= 1 << (32 - tal_sym_page_bits));
    if (type != TAL_SYM) return tal_vec_of_len(type, len);
    if (uint64_t(len) < usual) return usual_vector(TAL_SYM, TAL_SYM_W32, sizeof(int32_t), len);
    return with_len(tal_sym_vec_new(TAL_SYM_W32, len), len);
}

ref tal_vec_like(const tal_t* v, int64_t len) {
    const bool names = v->type == TAL_SYM, plain = v->type > TAL_LIST && v->type <= TAL_TIME;
    // tal_column_new makes 4-byte ids whatever `v` has. Symbols of another width take the way
    // through `blank_like`, because callers such as `insert_many` copy items without converting
    // them.
    const bool usual_width = !names || (v->attrs & TAL_ATTR_SYM_WIDTH) == TAL_SYM_W32;
    return plain && usual_width ? tal_column_new(v->type, len) : with_len(blank_like(v, len), len);
}

ref tal_vec_from_raw(int8_t type, const void* items, int64_t len) {
    if (type == TAL_STR) {
        return tal_error("type", "vec_from_raw: str vectors are unsupported (no pool), got %s", tal_type_name(type));
    }
    // A negative length passes this line and is refused by tal_vec_new.
    if (len > 0 && !items) return tal_error("domain", "vec_from_raw: data pointer is null but count is %lld", ll(len));
    ref v = tal_vec_new(type, len);
    if (v.failed() || !len) return v;
    tal_copy(tal_raw_data(v), items, len * tal_width(v));
    v->len = len;
    // Comes after the length is set, since the marking looks at `v->len` items.
    tal_vec_mark_nulls(v);
    return v;
}

ref tal_charv(std::string_view text) {
    ref v = tal_vec_of_len(TAL_CHARV, int64_t(text.size()));
    if (!v.failed()) tal_copy(v.get() + 1, text.data(), text.size());
    return v;
}

// ---- growing and writing -----------------------------------------------------------------------

ref tal_vec_reserve(ref&& v, int64_t capacity) {
    if (!v || v.failed()) return std::move(v);
    // A request below the present length is raised to it, so reserving never cuts items off.
    capacity = std::max(capacity, v->len);
    // Neither may be written in place: others would see the change. The copy is plain and has the
    // room asked for, so nothing has to grow afterwards.
    if (tal_is_shared(v) || tal_is_slice(v)) {
        ref copy = plain_copy(v, capacity);
        // The old vector is let go only once the copy exists; after a failure the caller still
        // holds it.
        if (!copy.failed()) v = ref();
        return copy;
    }
    if (capacity <= tal_vec_capacity(v)) return std::move(v);
    uint64_t bytes;
    if (__builtin_mul_overflow(uint64_t(capacity), uint64_t(tal_width(v)), &bytes)) return tal_oom();
    // When this fails the old block is untouched and still belongs to `v`. When it succeeds the
    // block may have moved, so `v` gives up its pointer without releasing it.
    tal_t* moved = tal_scratch_realloc(v, bytes);
    if (!moved) return tal_oom();
    (void)v.detach();
    return ref(moved);
}

ref tal_vec_append(ref&& vec, const void* item) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = not_typed("vec_append", vec)) return problem;
    // `std::move` only casts here, so reading `vec->len` in the same call is sound in either order
    // of evaluation.
    ref out = tal_vec_reserve(std::move(vec), vec->len + 1);
    if (out.failed()) return out;
    // The reserved vector may be the same block as before, with an index that knows nothing of the
    // new item.
    tal_vec_detach_index(out);
    put(out, out->len++, item);
    // Appending can keep the order: behind 1 3 another 3 leaves the mark, a 2 clears it.
    if ((out->attrs & TAL_ATTR_SORTED) && !last_ascends(out)) out->attrs &= ~TAL_ATTR_SORTED;
    return out;
}

ref tal_vec_set(ref&& vec, int64_t i, const void* item) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = not_typed("vec_set", vec)) return problem;
    if (i < 0 || i >= vec->len) {
        return tal_error("range", "vec_set: index out of bounds [0,%lld), got %lld", ll(vec->len), ll(i));
    }
    ref out = tal_cow(std::move(vec));
    if (out.failed()) return out;
    // Unlike in append, the order is not tested again: the sorted mark goes even where the new
    // item would fit.
    tal_vec_touch(out);
    put(out, i, item);
    return out;
}

ref tal_vec_insert_at(ref&& vec, int64_t i, const void* item) {
    if (!vec || vec.failed()) return std::move(vec);
    if (failure problem = not_typed("vec_insert_at", vec)) return problem;
    int64_t n = vec->len;
    if (i < 0 || i > n)
        return tal_error("range", "vec_insert_at: index out of bounds [0,%lld], got %lld", ll(n), ll(i));
    // At the end nothing has to move, and append can keep the sorted mark, which the way below
    // drops.
    if (i == n) return tal_vec_append(std::move(vec), item);
    ref out = tal_vec_reserve(std::move(vec), n + 1);
    if (out.failed()) return out;
    tal_vec_touch(out);
    uint8_t* at = tal_data<uint8_t>(out) + i * tal_width(out);
    // The two ranges overlap, which memcpy does not allow. With 5 items of 8 bytes and i = 2, the
    // 24 bytes from offset 16 move to offset 24.
    std::memmove(at + tal_width(out), at, (n - i) * tal_width(out));
    ++out->len;
    put(out, i, item);
    return out;
}

void tal_vec_detach_index(tal_t* v) {
    // The attribute letter of an enumeration sits in the top byte of its own word; a slice has its
    // domain from the parent and no such word to clear.
    if (v->type == TAL_ENUM && !tal_is_slice(v)) v->word[1] &= ~tal_enum_attr_mask;
    // Only the mark tells that `v->index` holds something to release; without it the field is left
    // alone.
    if (!tal_has_index(v)) return;
    v->attrs &= ~TAL_ATTR_INDEX;
    v->spare = 0; // searches are counted anew
    owner(v->index) = ref();
}

// ---- slices ------------------------------------------------------------------------------------

ref tal_vec_slice(tal_t* v, int64_t offset, int64_t len) {
    if (!v || tal_is_error(v)) return share(v);
    if (!is_collection(v))
        return tal_error("type", "vec_slice: expects a vector or list, got %s", tal_type_name(v->type));
    // Written as a subtraction because `offset + len` could overflow; `offset > v->len` has to be
    // ruled out before. For 10 items and offset 4, a length of 6 passes and 7 is refused.
    if (offset < 0 || len < 0 || offset > v->len || v->len - offset < len) {
        return tal_error("range", "vec_slice: offset+len must stay within [0,%lld], got offset %lld len %lld",
                         ll(v->len), ll(offset), ll(len));
    }
    // The whole is answered as the vector itself, with its index and attributes, so callers may
    // not count on getting a slice.
    if (len == v->len) return share(v);
    tal_t* slice = tal_alloc(0);
    if (!slice) return tal_oom();
    bool again = tal_is_slice(v);
    slice->type = v->type;
    // Any part of a sorted vector is sorted. The mark for nulls may be too cautious, as the nulls
    // can lie outside the part. An index describes the whole and is not taken along.
    slice->attrs = (v->attrs & (TAL_ATTR_HAS_NULLS | TAL_ATTR_SORTED | TAL_ATTR_SYM_WIDTH)) | TAL_ATTR_SLICE;
    // A parent is never a slice itself: a slice at 3 of a slice at 10 refers to the first vector
    // at 13. Items are thus one step away, however often a vector is cut. The reference keeps the
    // data alive.
    slice->parent = share(again ? v->parent : v).detach();
    slice->offset = offset + (again ? v->offset : 0);
    slice->len = len;
    return ref(slice);
}

// ---- joining -----------------------------------------------------------------------------------

namespace {

// Copies all items of a vector behind those that `dest` has; symbol ids may become wider. False when it was interrupted.
bool copy_behind(tal_t* dest, const tal_t* src) {
    // `dest` needs room for the items of both. Ids of another width are converted one by one; this
    // way cannot be interrupted, the block copy can.
    if (dest->type == TAL_SYM && tal_width(dest) != tal_width(src)) {
        with_ids(dest, [&]<class Wide>(type_tag<Wide>) {
            with_ids(src, [&]<class Narrow>(type_tag<Narrow>) {
                const Narrow* from = tal_data<Narrow>(src);
                std::copy(from, from + src->len, tal_data<Wide>(dest) + dest->len);
            });
        });
    } else if (!tal_copy_or_stop(tal_data<uint8_t>(dest) + dest->len * tal_width(dest), tal_raw_data(src),
                                 src->len * tal_width(src))) {
        // The length has not moved yet, so `dest` still counts just the items it has retained.
        return false;
    }
    retain_items(dest, dest->len, dest->len + src->len);
    dest->len += src->len;
    return true;
}

} // namespace

ref tal_vec_join(std::span<tal_t* const> parts) {
    // There must be at least one part. The loop meets this one first, so it is tested for null and
    // error before its type is read.
    const tal_t* first = parts[0];
    int64_t len = 0;
    uint8_t sym_width = 0, nulls = 0;
    for (tal_t* part : parts) {
        if (!part || tal_is_error(part)) return share(part);
        if (part->type != first->type || !is_collection(part)) {
            return tal_error("type", "concat: operands must have matching type, got %s and %s",
                             tal_type_name(first->type), tal_type_name(part->type));
        }
        if (part->type == TAL_ENUM && tal_enum_domain(part) != tal_enum_domain(first)) {
            return tal_error("type", "concat: enumerations have different domains");
        }
        // The lengths alone can overflow when the same long vector is joined many times.
        if (__builtin_add_overflow(len, part->len, &len)) return tal_oom();
        // The widest ids win, so that each part fits without loss: 2-byte and 4-byte ids give
        // 4-byte ones. For other types `blank` ignores this value.
        sym_width = std::max<uint8_t>(sym_width, part->attrs & TAL_ATTR_SYM_WIDTH);
        nulls |= part->attrs & TAL_ATTR_HAS_NULLS;
    }
    ref joined = blank(first->type, sym_width, first->type == TAL_ENUM ? tal_enum_domain(first) : 0, len);
    if (joined.failed()) return joined;
    for (const tal_t* part : parts)
        if (!copy_behind(joined, part)) return tal_error("cancel", nullptr);
    // The sorted mark is not carried over, since sorted parts need not join into a sorted whole: 1
    // 5 and 2 3.
    joined->attrs |= nulls;
    // The items were copied as they stand, so the pools they refer to must be brought together
    // before the vector is handed out.
    if (first->type == TAL_STR) {
        if (failure problem = tal_str_join_pools(joined, parts)) return problem;
    }
    return joined;
}

ref tal_vec_concat(tal_t* a, tal_t* b) {
    tal_t* parts[] = {a, b};
    return tal_vec_join(parts);
}

ref tal_vec_insert_vec_at(tal_t* dest, int64_t i, tal_t* src) {
    if (!dest || tal_is_error(dest)) return share(dest);
    if (!src || tal_is_error(src)) return share(src);
    if (dest->type != src->type) {
        return tal_error("type", "vec_insert_vec_at: dest and src must have matching type, got %s and %s",
                         tal_type_name(dest->type), tal_type_name(src->type));
    }
    if (i < 0 || i > dest->len) {
        return tal_error("range", "vec_insert_vec_at: index out of bounds [0,%lld], got %lld", ll(dest->len), ll(i));
    }
    // A failed slice needs no test here: tal_vec_join answers with the first part that is an
    // error. With 1 2 3, i = 1 and 9 to insert, the parts are 1, 9 and 2 3.
    ref head = tal_vec_slice(dest, 0, i), tail = tal_vec_slice(dest, i, dest->len - i);
    tal_t* parts[] = {head, src, tail};
    return tal_vec_join(parts);
}

// ---- inserting many ----------------------------------------------------------------------------

namespace {

// A vector or list with value j standing before the item at positions[j]; one value serves all.
// Values of one position keep their order.
ref insert_many(const char* operation, tal_t* dest, tal_t* positions, tal_t* values) {
    int64_t n = dest->len, k = positions->len;
    const int64_t* at = tal_data<int64_t>(positions);
    for (int64_t j = 0; j < k; ++j) {
        // Positions count in `dest` as it was before any insertion; n itself means behind the last
        // item. All are checked before memory is taken.
        if (at[j] < 0 || at[j] > n) {
            return tal_error("range", "%s: index out of bounds [0,%lld], got %lld", operation, ll(n), ll(at[j]));
        }
    }
    if (values->len != 1 && values->len != k) {
        return tal_error("range", "%s: value count must be 1 or match index count %lld, got %lld", operation, ll(k),
                         ll(values->len));
    }
    ref order = tal_vec_of_len(TAL_I64, k), out = tal_vec_like(dest, n + k);
    if (order.failed()) return order;
    if (out.failed()) return out;
    std::span<int64_t> by_position = items<int64_t>(order);
    std::iota(by_position.begin(), by_position.end(), 0);
    // std::sort does not keep equal items in order, so the second comparison does: for one
    // position the earlier value comes first.
    std::sort(by_position.begin(), by_position.end(),
              [&](int64_t a, int64_t b) { return at[a] != at[b] ? at[a] < at[b] : a < b; });
    with_width(tal_width(dest), [&]<class Item>(type_tag<Item>) {
        const Item *from = tal_data<Item>(dest), *value = tal_data<Item>(values);
        Item* to = tal_data<Item>(out);
        int64_t copied = 0;
        // Before each value goes what `dest` still has in front of its position. With 10 20 30,
        // positions 2 0 2 and values 7 8 9, the order is 1 0 2 and the result 8 10 20 7 9 30.
        for (int64_t j : by_position) {
            to = std::copy(from + copied, from + at[j], to);
            copied = at[j];
            *to++ = value[values->len == 1 ? 0 : j];
        }
        std::copy(from + copied, from + n, to);
    });
    // Both old items and values were copied as bare pointers. One pass gives each slot its
    // reference, also when one value fills many slots.
    retain_items(out, 0, out->len);
    out->attrs |= (dest->attrs | values->attrs) & TAL_ATTR_HAS_NULLS;
    return out;
}

} // namespace

ref tal_vec_insert_many(tal_t* dest, tal_t* positions, tal_t* values) {
    for (tal_t* argument : {dest, positions, values}) {
        if (!argument || tal_is_error(argument)) return share(argument);
    }
    if (dest->type <= 0 || dest->type >= TAL_STR) {
        return tal_error("type", "vec_insert_many: dest expects a concrete vector type, got %s",
                         tal_type_name(dest->type));
    }
    if (positions->type != TAL_I64) {
        return tal_error("type", "vec_insert_many: indices must be an i64 vector, got %s",
                         tal_type_name(positions->type));
    }
    // Answered before the values are looked at, so with no positions their type does not matter.
    if (!positions->len) return share(dest);
    if (values->type != dest->type && values->type != -dest->type) {
        return tal_error("type", "vec_insert_many: values must be an atom or vector of the dest type %s, got %s",
                         tal_type_name(dest->type), tal_type_name(values->type));
    }
    // Declared out here because `values` borrows from it until `insert_many` has finished.
    ref boxed;
    if (tal_is_atom(values)) {
        boxed = tal_vec_like(dest, 1);
        // The atom is stored at the item width of `dest`, so only a vector of values needs the
        // width test below: `insert_many` reads both sides as items of one size.
        if (boxed.failed()) return boxed;
        if (!store_typed_elem(boxed, 0, values)) return tal_error("type", "vec_insert_many: the value does not fit");
        values = boxed;
    } else if (tal_width(values) != tal_width(dest)) {
        return tal_error("type",
                         "vec_insert_many: sym value width must match dest width, got vals width %u dest width %u",
                         tal_width(values), tal_width(dest));
    }
    return insert_many("vec_insert_many", dest, positions, values);
}

ref tal_list_insert_many(tal_t* dest, tal_t* positions, tal_t* values) {
    for (tal_t* argument : {dest, positions, values}) {
        if (!argument || tal_is_error(argument)) return share(argument);
    }
    // A single value must come as a list of one, which then serves all positions.
    if (dest->type != TAL_LIST || values->type != TAL_LIST) {
        return tal_error("type", "list_insert_many: expects a list and a list of values, got %s and %s",
                         tal_type_name(dest->type), tal_type_name(values->type));
    }
    if (positions->type != TAL_I64) {
        return tal_error("type", "list_insert_many: indices expect an i64 vector, got %s",
                         tal_type_name(positions->type));
    }
    if (!positions->len) return share(dest);
    return insert_many("list_insert_many", dest, positions, values);
}

// ---- nulls -------------------------------------------------------------------------------------

bool tal_vec_is_null(const tal_t* v, int64_t i) {
    if (!v || !tal_is_vector(v) || !tal_may_have_nulls(v) || i < 0 || i >= v->len) return false;
    return with_nullable(v, [&]<class T>(type_tag<T>) { return T::is_null(tal_data<typename T::item>(v)[i]); });
}

bool tal_vec_all_null(const tal_t* v) {
    // Without items the answer is true; with items but no mark it is false, and none of them is
    // read.
    if (v->len == 0 || !tal_may_have_nulls(v)) return v->len == 0;
    return with_nullable(v, [&]<class T>(type_tag<T>) {
        const auto* items = tal_data<typename T::item>(v);
        return std::all_of(items, items + v->len, T::is_null);
    });
}

tal_err_t tal_vec_set_null(tal_t* v, int64_t i) {
    // A slice is refused because its items are the parent's, which would change under all who hold
    // it.
    if (!v || !tal_is_vector(v) || tal_is_slice(v)) return TAL_ERR_TYPE;
    if (i < 0 || i >= v->len) return TAL_ERR_RANGE;
    // The null of a string is the empty item, and the mark for nulls is not set for it.
    if (v->type == TAL_STR) {
        tal_vec_touch(v);
        tal_data<tal_str_t>(v)[i] = {};
        return TAL_OK;
    }
    bool done = with_nullable(v, [&]<class T>(type_tag<T>) {
        // A type without a null is left as it was, index and order included, and the caller gets a
        // type error.
        if constexpr (T::has_null) {
            tal_vec_touch(v);
            tal_data<typename T::item>(v)[i] = T::null();
            v->attrs |= TAL_ATTR_HAS_NULLS;
        }
        return T::has_null;
    });
    return done ? TAL_OK : TAL_ERR_TYPE;
}

void tal_vec_mark_nulls(tal_t* v) {
    // Cleared first, because tal_vec_mark_new_nulls returns at once when it finds the mark set.
    v->attrs &= ~TAL_ATTR_HAS_NULLS;
    tal_vec_mark_new_nulls(v, 0, v->len);
}

void tal_vec_mark_new_nulls(tal_t* v, int64_t from, int64_t n) {
    // Once the mark is on, new items cannot change it, and the search is saved.
    if (v->attrs & TAL_ATTR_HAS_NULLS) return;
    bool any = with_nullable(v, [&]<class T>(type_tag<T>) {
        if constexpr (!T::has_null) return false;
        else return first_match(tal_data<typename T::item>(v) + from, n, T::is_null) < n;
    });
    if (any) v->attrs |= TAL_ATTR_HAS_NULLS;
}
