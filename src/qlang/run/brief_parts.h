// What the words on brief texts are made of, and those that other files call.
#pragma once

#include <algorithm>

#include "ops/rows/texts.h"
#include "qlang/run/brief_texts.h"
#include "qlang/run/register_items.h"

namespace brief {

using part = brief_part;

inline part of_truth(bool x) { return part::atom(val::b8, x); }
inline part of_long(int64_t x) { return part::atom(val::i64, x); }
inline part of_letter(char x) { return part::atom(val::c8, uint8_t(x)); }

inline part of_items(uint32_t kind, const void* all, size_t n) { // which stay where they lie
    part x = of_long(0);
    return x.kind = kind, x.size = uint32_t(n), x.letters = static_cast<const char*>(all), x;
}
inline part of_letters(const char* all, size_t n) { return of_items(part::text, all, n); }
inline part of_numbers(const int64_t* all, size_t n) { return of_items(part::longs, all, n); }
inline part of_flags(const uint8_t* all, size_t n) { return of_items(part::flags, all, n); }
inline part of_names(const uint32_t* all, size_t n) { return of_items(part::names, all, n); }
inline part of_list(const part* all, size_t n) { return of_items(part::list, all, n); }

// A letter is a text of one where it is joined to others or looked for.
inline bool has_letters(const part& x) { return x.kind == part::text || x.kind == val::c8; }
inline std::string_view letters_of(const part& x) {
    return x.kind == part::text ? x.view() : std::string_view(reinterpret_cast<const char*>(&x.payload), 1);
}

inline int64_t count_of(const part& x) { // -1 for an atom or dictionary
    if (x.is_atom() || x.kind == part::entries) return -1;
    if (x.kind != part::value) return x.size;
    return is_collection(x.whole) ? x.whole->len : -1;
}
inline size_t item_width(const part& x) { // 0 for all but vectors
    return x.kind == part::longs                           ? sizeof(int64_t)
           : x.kind == part::names                         ? sizeof(uint32_t)
           : x.kind == part::text || x.kind == part::flags ? 1
                                                           : 0;
}
inline bool is_list(const part& x) {
    return x.kind == part::list || (x.kind == part::value && x.whole->type == TAL_LIST);
}
inline bool is_nothing(const part& x) { return x.kind == part::list && !x.size; } // `()`
inline part item(const part& x, int64_t i) {
    switch (x.kind) {
    case part::text: return of_letter(x.letters[i]);
    case part::longs: return of_long(x.numbers[i]);
    case part::flags: return of_truth(x.truths[i]);
    case part::names: return part::atom(val::sym, x.ids[i]);
    case part::list: return x.items[i];
    default: break;
    }
    tal_t* const row = on_registers::lies_whole(x.whole, TAL_LIST) ? on_registers::whole<tal_t*>(x.whole)[i] : nullptr;
    if (row && row->type == TAL_I64 && !row->attrs && row->len <= most_bytes) // as `look` does
        return of_numbers(on_registers::whole<int64_t>(row), size_t(row->len));
    return brief::look(row ? look_at(row) : on_registers::other_item({x.whole, i}));
}

part collected(const part* items, size_t n, brief_room& room); // a list of atoms of one kind is a vector
part enlisted(const part& x, brief_room& room);
part entries_of(const part& x, brief_room& room); // of a dictionary; nothing for all else
part entries_of(const part& keys, const part& values, brief_room& room);
inline bool is_dictionary(const part& x) {
    return x.kind == part::entries || (x.kind == part::value && x.whole->type == TAL_DICT);
}

// What f answers for each item of x, or each value of a dictionary.
template <class F>
part each_item(const part& x, brief_room& room, F&& f) {
    if (is_dictionary(x)) {
        const part all = entries_of(x, room);
        const part values = all.kind ? each_item(all.items[1], room, f) : part();
        return values.kind ? entries_of(all.items[0], values, room) : part();
    }
    const int64_t n = count_of(x);
    part* const all = n > 0 && n <= most_bytes ? room.take<part>(size_t(n)) : nullptr;
    if (!all) return {};
    for (int64_t i = 0; i < n; ++i) {
        const part one = item(x, i); // nothing where that has to be made
        if (!one.kind || !(all[i] = f(one)).kind) return {};
    }
    return collected(all, size_t(n), room);
}

// The letters that write(room) puts there, where it answers the end.
template <class F>
part written(size_t most, brief_room& room, F&& write) {
    char* const to = room.take<char>(most);
    return to ? part::of({to, size_t(write(to) - to)}) : part();
}

part join(const part* all, int n, brief_room& room); // `x,y,z`, written once
part match(const part& x, const part& y, brief_room& room);
part at_place(const part& x, const part& i, brief_room& room);
part replaced(const part& x, const part& of, const part& by, brief_room& room); // `ssr[x;of;by]`

// Words on vectors, for `word_of` and `pair_of`, which know the others.
brief_word vector_word_of(std::string_view name);
brief_pair vector_pair_of(std::string_view name);

} // namespace brief
