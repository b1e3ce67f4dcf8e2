/*
 * Collects answers in `out`, which begins in the form that suits the first one and is turned into
 * a list by `loosen` as soon as an answer does not go with it. `go_on` enlarges it and looks for
 * interrupts, and a failure stays in `problem`, after which nothing more is taken. Once `joins` is
 * set, whole vectors are copied one behind the other, and `joined` keeps where each began, so that
 * `taken_apart` can restore them.
 */
#include "interpreter/results.h"

#include "mem/copy.h"
#include "ops/rows/collect.h"
#include "ops/rows/texts.h"
#include "runtime/interrupt.h"

constexpr int64_t few_joined = 8;

bool results::start(int8_t type) {
    out = type == TAL_LIST  ? tal_list_new(room)
          : type == TAL_STR ? tal_vec_new(type, room)
                            : tal_column_new(type, room);
    if (!out.failed()) return out->len = 0, true;
    problem = std::move(out);
    return false;
}

// Reached through `has_room` when `out` is full or its length is a multiple of 1024, so that most
// items cost no look at the interrupt.
bool results::go_on() {
    if (tal_interrupted()) return problem = tal_error("cancel", nullptr), false;
    if (out->len < room) return true;
    if (!note_first()) return false;
    // The 4 lets a room of 0 grow too: 0, 4, 12, 28.
    room = 2 * room + 4;
    out = tal_vec_reserve(std::move(out), room);
    return out.failed() ? problem = std::move(out), false : true;
}

bool results::note_joined(int64_t start, int64_t length) {
    if (!joined) joined = tal_vec_new(TAL_I64, 2 * few_joined);
    else if (joined->len + 2 > tal_vec_capacity(joined)) joined = tal_vec_reserve(std::move(joined), 2 * joined->len);
    if (joined.failed()) return problem = std::move(joined), false;
    tal_data<int64_t>(joined)[joined->len++] = start;
    tal_data<int64_t>(joined)[joined->len++] = length;
    return true;
}

// True means that `v` is dealt with, even if that failed and set `problem`. False leaves it to
// `add` as an ordinary item; `start` may have failed by then, so `add` looks at `problem` once
// more.
bool results::join(ref& v) {
    const bool plain = v->type > 0 && v->type <= TAL_TIME && v->type != TAL_SYM && !(v->attrs & ~TAL_ATTR_HAS_NULLS);
    if (!plain || tal_mmod(v) != TAL_MMOD_HEAP || (out && out->type != v->type)) return false;
    // A first vector that nobody else holds becomes `out` without a copy. As `room` is exactly its
    // length, an atom that follows has to pass `go_on`, where `note_first` records the vector
    // before it grows.
    if (!out && v->rc == 1) return room = v->len, out = std::move(v), is_first = true;
    if (!out && !start(v->type)) return false;
    const int64_t n = out->len;
    if (n + v->len > room) out = tal_vec_reserve(std::move(out), room = 2 * (n + v->len) + few_joined);
    if (out.failed()) return problem = std::move(out), true;
    // Both need the old length of `out`: a first vector of 3 items and a second of 5 are noted as
    // 0 3 and 3 5.
    if (!note_first() || !note_joined(n, v->len)) return true;
    tal_copy(tal_data<char>(out) + n * tal_width(v), v.get() + 1, uint64_t(v->len * tal_width(v)));
    out->len += v->len;
    out->attrs |= v->attrs;
    return true;
}

// What came, item by item.
ref results::taken_apart() {
    const std::span places = items<int64_t>(joined);
    ref list = tal_list_new(room);
    size_t next = 0;
    // With 6 items and the pairs 0 3 and 4 2, the list gets a vector of items 0 to 2, item 3 as an
    // atom, and a vector of items 4 and 5. Empty vectors at the end have a pair but no items left,
    // hence the second condition.
    for (int64_t at = 0; !list.failed() && (at < out->len || next < places.size());) {
        const bool vector = next < places.size() && places[next] == at;
        ref item = vector ? tal_vec_from_raw(out->type, tal_data<char>(out) + at * tal_width(out), places[next + 1])
                          : collection_elem(out, at);
        if (vector && !item.failed()) tal_vec_mark_nulls(item);
        at += vector ? places[next + 1] : 1;
        next += vector ? 2 : 0;
        list = tal_list_push(std::move(list), std::move(item));
    }
    return list;
}

// The items so far as a list, because the next one does not go with them.
bool results::loosen() {
    // Without this, a sole vector that was taken over whole would be spread into its atoms.
    if (!note_first()) return false;
    ref list = joined                 ? taken_apart()
               : out->type == TAL_STR ? tal_vec_reserve(texts_as_list(out), room)
                                      : boxed_items(out, room);
    joins = false, joined = ref();
    if (list.failed()) return problem = std::move(list), false;
    out = std::move(list);
    return true;
}

bool results::add(ref item) {
    // The same test as in `has_room`: at multiples of 1024 the item takes the longer way below,
    // past the interrupt check.
    const bool is_list = out && out->type == TAL_LIST && out->len < room && (out->len & 1023);
    if (is_list && !problem && item && !item.failed()) // most texts
        return tal_items(out)[out->len++] = item.detach(), true;
    if (problem) return false;
    if (!item || item.failed()) {
        problem = item ? std::move(item) : tal_error("type", nullptr);
        return false;
    }
    if (joins && join(item)) return !problem;
    if (problem) return false;
    bool plain = item->type < 0 && item->type > -TAL_ENUM;
    const bool text = packs_texts && room >= long_texts && may_be_packed(item);
    if (!out && !start(plain ? int8_t(-item->type) : text ? int8_t(TAL_STR) : int8_t(TAL_LIST))) return false;
    if (!has_room()) return false;
    if (out->type == TAL_STR && text) {
        out = tal_str_vec_append(std::move(out), chars_of(item));
        return out.failed() ? problem = std::move(out), false : true;
    }
    if (out->type != TAL_LIST) {
        // An item of another type is refused here; `out` then becomes a list, and the item is
        // stored as it is.
        if (store_typed_elem(out, out->len, item)) return ++out->len, true;
        if (!loosen()) return false;
    }
    tal_items(out)[out->len++] = item.detach();
    return true;
}

bool results::add_other(val plain) {
    // The type is 0 for `none`, whose empty box makes `add` note a type error.
    const auto type = int8_t(-plain.type());
    if (!type || problem) return add(std::move(plain).box());
    if (!out && !start(type)) return false;
    if (out->type != type) return add(std::move(plain).box());
    if (!has_room()) return false;
    if (type == TAL_CHARV) {
        if (type_row<TAL_CHARV>::is_null(uint8_t(plain.bits()))) out->attrs |= TAL_ATTR_HAS_NULLS;
        return tal_data<uint8_t>(out)[out->len++] = uint8_t(plain.bits()), true;
    }
    with_items(out, [&]<class T>(type_tag<T>) {
        if constexpr (std::is_integral_v<typename T::item>) {
            const auto x = typename T::item(plain.bits());
            if (T::is_null(x)) out->attrs |= TAL_ATTR_HAS_NULLS;
            tal_data<typename T::item>(out)[out->len++] = x;
        }
    });
    return true;
}

ref results::take() {
    if (problem) return std::move(problem);
    return out ? std::move(out) : tal_list_new(0);
}

ref results::done() {
    ref all = take();
    if (all.failed() || all->type != TAL_LIST) return all;
    const int8_t type = common_type(tal_items(all), all->len);
    return type && type != TAL_ENUM ? vector_of_atoms(type, tal_items(all), all->len) : std::move(all);
}

ref results::done_as_list() {
    // A failure of `loosen` can be ignored here, because it is in `problem`, which `take` answers
    // first.
    if (!problem && out && out->type != TAL_LIST) loosen();
    return take();
}
