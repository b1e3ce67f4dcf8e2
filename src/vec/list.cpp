// Lists: vectors of values. What they share with typed vectors lives in vec.cpp.
#include <algorithm>
#include <cstring>

#include "vec/vec.h"

// Makes lists and adds, replaces or inserts items, each slot owning one reference to its item. The
// changing functions take the list by ref&& and return the one to go on with; a null or failed
// list comes straight back, so an earlier error passes through a chain of calls. Pushing takes
// over the caller's reference, while the others share the item. Inserting is appending and then
// rotating.
ref tal_list_new(int64_t capacity) {
    if (capacity < 0) {
        return tal_error("range", "list_new: capacity must be non-negative, got %lld", (long long)capacity);
    }
    if (capacity > INT64_MAX / int64_t(sizeof(tal_t*))) return tal_oom();
    tal_t* list = tal_alloc(capacity * sizeof(tal_t*));
    return list ? ref(list) : tal_oom(); // a fresh header is that of an empty list
}

ref tal_list_push(ref&& list, ref item) {
    if (!list || list.failed()) return std::move(list);
    ref out = tal_vec_reserve(std::move(list), list->len + 1);
    if (out.failed()) return out;
    out->attrs &= ~TAL_ATTR_SORTED; // who compares items gives it back
    tal_items(out)[out->len++] = item.detach();
    return out;
}

ref tal_list_append(ref&& list, tal_t* item) { return tal_list_push(std::move(list), share(item)); }

ref tal_list_set(ref&& list, int64_t i, tal_t* item) {
    if (!list || list.failed()) return std::move(list);
    if (i < 0 || i >= list->len) {
        return tal_error("range", "list_set: index out of bounds [0,%lld), got %lld", (long long)list->len,
                         (long long)i);
    }
    // Only after the bounds check, so a wrong index costs no copy.
    ref out = tal_cow(std::move(list));
    if (out.failed()) return out;
    tal_vec_touch(out);
    // Assigning through owner lets go of the item that was there.
    owner(tal_items(out)[i]) = share(item);
    return out;
}

ref tal_list_insert_at(ref&& list, int64_t i, tal_t* item) {
    if (!list || list.failed()) return std::move(list);
    if (list->type != TAL_LIST) {
        return tal_error("type", "list_insert_at: expects a list, got %s", tal_type_name(list->type));
    }
    // An index equal to the length is allowed and appends.
    if (i < 0 || i > list->len) {
        return tal_error("range", "list_insert_at: index out of bounds [0,%lld], got %lld", (long long)list->len,
                         (long long)i);
    }
    ref out = tal_list_append(std::move(list), item);
    if (out.failed()) return out;
    tal_vec_touch(out);
    // Moves the new last item to i: x put at 1 into a b c is first a b c x, then a x b c.
    std::rotate(tal_items(out) + i, tal_items(out) + out->len - 1, tal_items(out) + out->len);
    return out;
}
