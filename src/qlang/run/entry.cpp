#include "qlang/run/entry.h"

#include <algorithm>
#include <cstring>

#include "ops/index/index.h"
#include "ops/index/keyed_rows.h"
#include "ops/rows/texts.h"

namespace {

constexpr int64_t few = 64; // looked through sooner than hashed

int64_t place_of_long(tal_t* items, int64_t wanted) {
    const int64_t* all = tal_data<int64_t>(items);
    if (items->len <= few) {
        const int64_t* at = std::find(all, all + items->len, wanted);
        return at == all + items->len ? -1 : at - all;
    }
    index_on_search(items, 1);
    tal_t atom{};
    atom.type = -TAL_I64;
    atom.attrs = TAL_ATTR_NOREF;
    atom.i64 = wanted;
    if (index_of_kind(items, index_kind::hash) && !index_promised(items)) return index_find(items, &atom);
    const int64_t at = first_match(all, items->len, [wanted](int64_t x) { return x == wanted; });
    return at < items->len ? at : -1;
}

int64_t place_of_text(tal_t* items, const tal_t* wanted) {
    if (items->len > few) return keyed_rows_find_text(items, wanted);
    const texts all(items);
    const std::string_view text = chars_of(wanted);
    for (int64_t i = 0; i < all.size(); ++i) {
        if (all[i] == text) return i;
    }
    return -1;
}

} // namespace

int64_t q_place_of_one(tal_t* items, val_out wanted) {
    if (!is_collection(items) || tal_is_slice(items)) return -1;
    if (wanted.word == val::i64) return items->type == TAL_I64 ? place_of_long(items, wanted.payload) : -1;
    if (items->type == TAL_SYM) return tal_keys_find(items, q_name_of(wanted));
    const tal_t* v = reinterpret_cast<const tal_t*>(wanted.word);
    if (items->type == TAL_CHARV) {
        if (wanted.word != val::c8 && (wanted.word < val::boxed || v->type != -TAL_CHARV)) return -1;
        const char letter = wanted.word == val::c8 ? char(wanted.payload) : char(v->u8);
        const void* at = items->len ? std::memchr(tal_data<char>(items), letter, size_t(items->len)) : nullptr;
        return at ? static_cast<const char*>(at) - tal_data<char>(items) : -1;
    }
    const bool text = wanted.word >= val::boxed && v->type == TAL_CHARV;
    return text && (items->type == TAL_STR || items->type == TAL_LIST) ? place_of_text(items, v) : -1;
}
