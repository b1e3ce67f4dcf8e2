/*
 * Finds the place of one key, item or row in a vector, list, dictionary or table, and adds,
 * replaces or removes a single entry where it lies. Searches answer a place, -1 for what is surely
 * absent, or unknown where the shape is not handled here, and the caller then has to take the
 * general way; writers answer false for the same reason. Short functions try the most usual shapes
 * first and hand the others to slower ones. What is changed must have no other holder, and keys
 * and values, or the columns of a table, must keep the same length. Hence the checks come before
 * the first write, or what was written is taken back.
 */
#include "qlang/behaviour/entry.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "ops/index/keyed_rows.h"
#include "ops/items/few_bytes.h"
#include "ops/rows/equal.h"
#include "ops/rows/item_kinds.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/frame.h"

namespace {

// place_of_row keeps one bit of a 64-bit word for each row, so few cannot grow beyond 64 unless
// that changes too.
constexpr int64_t few = 64, few_words = 32; // looked through sooner than hashed
// Not to be mixed up with -1. Both are below zero, but -1 says that the item is absent, which lets
// a caller enter a new key, while this says nothing about it.
constexpr int64_t unknown = -2;

// Gives the place of a word by its bits alone. Floats come through place_of_float, because equal
// floats can differ in their bits.
int64_t place_of_word(tal_t* items, int64_t word, int searches) {
    return items->len > few_words ? tal_keys_search(items, word, searches) : tal_keys_find(items, word);
}
int64_t place_of_float(tal_t* items, int64_t bits, int searches) {
    const double x = std::bit_cast<double>(bits);
    if (x != x) return unknown; // nulls are equal whatever their bits
    if (items->len <= few_words) {
        const double* const all = tal_data<double>(items);
        int64_t at = -1;
        // Going from the end to the front without stopping leaves the first match in at, and
        // without a branch that depends on the data.
        for (int64_t i = items->len - 1; i >= 0; --i) at = all[i] == x ? i : at; // nobody foresees where that is
        return at;
    }
    const int64_t at = place_of_word(items, bits, searches);
    // Zero and minus zero are equal but differ in the sign bit, so a search by bits finds just one
    // of them. Both are sought and the earlier one counts: with -0.0 at 40 and 0.0 at 50, the
    // answer is 40.
    if (x != 0) return at;
    const int64_t other = place_of_word(items, bits ^ INT64_MIN, searches); // the zero of the other sign
    return at < 0 || (other >= 0 && other < at) ? other : at;
}

// A symbol among enumerated ones, by its place in their list.
int64_t place_of_symbol(tal_t* items, int64_t name, int searches) {
    tal_t* list = nullptr;
    if (name < 0 || q_enum_domain_kind(q_enum_domain(items), &list) != Q_ENUM_SYMBOLS || tal_sym_text(name).empty())
        return unknown;
    // Two steps: the place of the name in the domain, then that place among the items. With the
    // domain a b c and the items 2 0 2, c has place 2 and is found at 0. A name that the domain
    // lacks cannot be among the items.
    const int64_t place = place_of_word(list, name, few_searches);
    return place < 0 ? -1 : place_of_word(items, place, searches);
}

// Their words are the bits of doubles, for which equal bits and equal values are not the same.
bool is_real(const tal_t* items) { return items->type == TAL_F64 || items->type == TAL_DATETIME; }

// Two names or ints are compared as one word. Unknown where some are kept in another way.
int64_t place_of_two(const tal_t* items, const tal_t* wanted) {
    // Reads four bytes of the head from order on as one number. The mask leaves out what may
    // differ between equal vectors, such as order, and keeps the bits for slices and for the width
    // of symbols.
    const auto head = [](const tal_t* v) {
        constexpr uint32_t looked_at = 0xff0000 | (TAL_ATTR_SLICE | TAL_ATTR_SYM_WIDTH) << 8;
        uint32_t all;
        std::memcpy(&all, &v->order, sizeof all);
        return all & looked_at;
    };
    // Two items of four bytes fill the eight bytes right behind the head, so one comparison
    // decides both. The items of a slice do not lie there, which is why slices are kept out.
    const auto word = [](const tal_t* v) { return *reinterpret_cast<const uint64_t*>(v + 1); };
    const uint32_t like = head(wanted);
    const uint64_t both = word(wanted);
    tal_t* const* const all = reinterpret_cast<tal_t* const*>(items + 1);
    for (int64_t i = 0, n = items->len; i < n; ++i) {
        if (head(all[i]) != like) return unknown;
        // The length goes first, since a shorter vector may have anything in the rest of that
        // word.
        if (all[i]->len == 2 && word(all[i]) == both) return i;
    }
    return -1;
}

int64_t place_of_vector(tal_t* items, const tal_t* wanted) {
    // Texts come before the test for items of one type, because q_place_of_text can also answer
    // for lists in which texts and single letters are mixed.
    if (wanted->type == TAL_CHARV && items->type == TAL_LIST) {
        if (const int64_t at = q_place_of_text(items, wanted); at != unknown) return at;
    }
    if (!q_holds_only_like(items, wanted)) return unknown;
    if (items->len > few) return keyed_rows_find_one(items, wanted);
    // Two ints or two symbols of four bytes, a common key of two parts. Floats of that width are
    // left out, as they must be compared by value.
    if (wanted->len == 2 && tal_width(wanted) == 4 && wanted->type != TAL_F32 && !tal_is_slice(wanted)) {
        if (const int64_t at = place_of_two(items, wanted); at != unknown) return at;
    }
    if (wanted->type != TAL_CHARV) {
        tal_t** const all = tal_items(items);
        const auto find = [&](auto&& is_wanted) {
            const auto at = std::find_if(all, all + items->len, is_wanted);
            return at == all + items->len ? -1 : at - all;
        };
        const int64_t width = tal_width(wanted);
        // Comparing bits would be wrong for floats, and other widths than 4 and 8 have no word
        // type here, so atom_eq decides.
        if (is_real(wanted) || wanted->type == TAL_F32 || (width != 4 && width != 8))
            return find([wanted](tal_t* item) { return atom_eq(item, wanted); });
        return with_width(width, [&]<class Word>(type_tag<Word>) { // keys of two or three parts, mostly
            const Word* const words = tal_data<Word>(wanted);
            const int64_t length = wanted->len;
            return find([&](tal_t* item) {
                if (item->len != length) return false;
                // The same symbols can lie in 4 bytes in one vector and in fewer in another. Their
                // words cannot be compared then, but their values can.
                if (tal_width(item) != width) return atom_eq(item, wanted); // symbols may be kept narrower
                const Word* const own = tal_data<Word>(item);
                int64_t same = 0;
                while (same < length && own[same] == words[same]) ++same;
                return same == length;
            });
        });
    }
    const texts all(items);
    const std::string_view text = chars_of(wanted);
    for (int64_t i = 0; i < all.size(); ++i) {
        if (all[i] == text) return i;
    }
    return -1;
}

int64_t place_of_byte(const tal_t* items, int64_t wanted) {
    // An empty vector is not handed to memchr. Of the wanted value just the low byte counts.
    const void* at = items->len ? std::memchr(tal_data<char>(items), int(wanted), size_t(items->len)) : nullptr;
    return at ? static_cast<const char*>(at) - tal_data<char>(items) : -1;
}

} // namespace

// Follows two indices down to the list and the position that they mean. A keyed table takes the
// key first and then the column, a plain table takes row and column in either order, and elsewhere
// the first index must lead to something that the second can enter. A position of -1 or a null
// list means that there is no such place.
item_place q_place(tal_t* x, val_out i, val_out j) {
    if (x->type == TAL_DICT && tal_items(x)[1]->type == TAL_TABLE)
        return {q_column_of(tal_items(x)[1], j), q_entry_of(tal_items(x)[0], i)};
    if (x->type == TAL_TABLE) {
        const bool row_first = i.word == val::i64;
        const val_out row = row_first ? i : j;
        return {q_column_of(x, row_first ? j : i), row.word == val::i64 ? row.payload : -1};
    }
    const item_place outer = q_place(x, i);
    tal_t* part = outer.list->type == TAL_LIST ? tal_list_get(outer.list, outer.at) : nullptr;
    return part ? q_place(part, j) : item_place{nullptr, -1};
}

// True where v can be a whole item of the list, and not a list of items. An empty general list
// answers false, as it does not say what it would hold.
bool q_holds_only_like(tal_t* items, const tal_t* v) {
    if (v->type <= 0 || v->type >= TAL_ENUM) return false;
    return items->type == TAL_STR ? v->type == TAL_CHARV
                                  : items->type == TAL_LIST && items->len && item_kinds(items).only_type_of(v);
}

namespace {

// The word that an atom has among the items of a vector of its type (vec/keys.h); false for any other value. (An optional
// number would come back through memory, written in two parts and read as one, for which processors wait.)
bool word_among(const tal_t* items, val_out x, int64_t& word) {
    const auto* v = x.word >= val::boxed ? reinterpret_cast<const tal_t*>(x.word) : nullptr;
    const int type = v ? v->type : val::type_of(x.word);
    // The types must agree exactly, so an int is not found among longs here. A boxed atom with any
    // attribute besides TAL_ATTR_NOREF is refused too, unless it is a symbol.
    if (type != -items->type || (v && v->attrs & ~TAL_ATTR_NOREF && type != -TAL_SYM)) return false;
    // A guid does not fit into a word, and the other two are not compared by such words here.
    if (type == -TAL_GUID || type == -TAL_F32 || type <= -TAL_ENUM) return false;
    word = !v ? x.payload : tal_width(items) == 1 && type != -TAL_SYM ? v->u8 : tal_key_word(v);
    return true;
}

// The row that has these words, of columns that all have so many bytes to an item.
template <class Word>
int64_t place_of_words(std::span<tal_t* const> columns, const Word* wanted) {
    // Items are read right behind the head, so the columns may not be slices. There must be at
    // least one column, and wanted must have a word for each.
    const auto word = [&](size_t k, int64_t i) { return reinterpret_cast<const Word*>(columns[k] + 1)[i]; };
    for (int64_t i = 0, rows = columns[0]->len; i < rows; ++i) {
        size_t same = 0;
        while (same < columns.size() && word(same, i) == wanted[same]) ++same;
        if (same == columns.size()) return i;
    }
    return -1;
}

// The row of a table whose cells are these atoms, one for each column.
int64_t place_of_row(const tal_t* table, tal_t* cells) {
    const tal_t* const columns = tal_items(table)[1];
    const int64_t n = columns->len;
    if (!is_collection(cells) || cells->len != n) return unknown;
    const uint32_t width = tal_width(cells);
    const auto is_like = [=](const tal_t* v) {
        return v->type == cells->type && tal_width(v) == width && v->len <= few && !tal_is_slice(v);
    };
    // Where the row and all columns are longs, or symbols of four bytes, the words can be compared
    // directly without asking each column for its type.
    const bool longs = cells->type == TAL_I64, names = cells->type == TAL_SYM && width == sizeof(int32_t);
    if ((names || longs) && std::all_of(tal_items(columns), tal_items(columns) + n, is_like)) { // as most pairs are
        const std::span all(tal_items(columns), size_t(n));
        return names ? place_of_words(all, tal_data<int32_t>(cells)) : place_of_words(all, tal_data<int64_t>(cells));
    }
    // Each column clears the bits of the rows where it differs. With a column 1 2 1, another 5 5 7
    // and the cells 1 and 7, the masks are 101 and 100 in binary; together they leave 100, whose
    // lowest bit is row 2.
    uint64_t met = ~uint64_t(0); // a bit for each row
    for (int64_t k = 0; k < n; ++k) {
        const tal_t* const v = tal_items(columns)[k];
        if (v->type < TAL_I16 || v->type > TAL_TIME || v->type == TAL_CHARV || v->type == TAL_F32 || is_real(v) ||
            v->len > few)
            return unknown;
        const auto own = [&]<class Word>(type_tag<Word>) { return int64_t(tal_data<Word>(cells)[k]); };
        int64_t wanted;
        // The cells are either one vector of the column's type or a general list of atoms, each of
        // its own column's type. Anything else, such as an int for a long column, is left to the
        // general way.
        if (cells->type == v->type) wanted = with_key_words(cells, own);
        else if (cells->type != TAL_LIST || !word_among(v, {uintptr_t(tal_items(cells)[k]), 0}, wanted)) return unknown;
        with_key_words(v, [&met, v, like = wanted]<class Word>(type_tag<Word>) {
            const Word* const items = tal_data<Word>(v);
            uint64_t here = 0;
            for (int64_t i = 0, rows = v->len; i < rows; ++i) here |= uint64_t(items[i] == like) << i;
            met &= here;
        });
    }
    return met ? std::countr_zero(met) : -1;
}

} // namespace

// Letters, as in `("the";"a";"of")`, may be meant by a text of one.
int64_t q_place_of_text(tal_t* items, const tal_t* wanted) {
    if (!items->len || items->len > few) return unknown;
    const std::string_view text = chars_of(wanted);
    tal_t* const* const all = tal_items(items);
    const auto is_wanted = [&](const tal_t* x) { return x->len == wanted->len && same_text(chars_of(x), text); };
    // Where all items are texts, the first match can be returned at once. The mixed list below has
    // to be seen whole, as one item of another kind makes the answer unknown.
    if (item_kinds(items).only_texts()) {
        for (int64_t i = 0; i < items->len; ++i)
            if (is_wanted(all[i])) return i;
        return -1;
    }
    int64_t at = -1;
    for (int64_t i = items->len - 1; i >= 0; --i) {
        const tal_t* const x = all[i];
        // A single letter in the list cannot equal a text of two or more characters, so it is
        // passed over then. For a shorter text it is not decided here.
        if (!x || (x->type != TAL_CHARV && (x->type != -TAL_CHARV || text.size() < 2))) return unknown;
        if (x->type == TAL_CHARV && is_wanted(x)) at = i;
    }
    return at;
}

int64_t q_place_of_one(tal_t* items, val_out wanted, int searches) {
    if (wanted.word == val::i64 && items->type == TAL_I64) return place_of_word(items, wanted.payload, searches);
    // A name that is not a symbol comes back negative from q_name_of, and the value then goes
    // through the other cases.
    if (const int64_t name = items->type == TAL_SYM ? q_name_of(wanted) : -1; name >= 0)
        return place_of_word(items, name, searches);
    if (!is_collection(items) || tal_is_slice(items)) return unknown;
    if (wanted.word == val::f64 && items->type == TAL_F64) return place_of_float(items, wanted.payload, searches);
    if (items->type == TAL_CHARV) { // what loops over texts ask most
        const auto* v = reinterpret_cast<const tal_t*>(wanted.word);
        if (wanted.word == val::c8) return place_of_byte(items, wanted.payload);
        // A char may come boxed or as a plain value. The type is read just after it is known that
        // there is an object behind the word.
        return wanted.word >= val::boxed && v->type == -TAL_CHARV ? place_of_byte(items, v->u8) : unknown;
    }
    if (q_type_is_general(items)) {
        const auto* v = wanted.word >= val::boxed ? reinterpret_cast<const tal_t*>(wanted.word) : nullptr;
        // A number that is not boxed could still be an item of a general list, so this is unknown
        // and not -1.
        return v ? place_of_vector(items, v) : unknown;
    }
    if (items->type == TAL_ENUM) return place_of_symbol(items, q_name_of(wanted), searches);
    int64_t word;
    if (!word_among(items, wanted, word)) return unknown;
    // One byte for an item allows memchr. Symbols kept in one byte go by their key words instead.
    if (tal_width(items) == 1 && items->type != TAL_SYM) return place_of_byte(items, word);
    return is_real(items) ? place_of_float(items, word, searches) : place_of_word(items, word, searches);
}

int64_t q_far_entry_of(tal_t* keys, val_out key) {
    if (key.word == val::i64 && keys->type == TAL_I64) return tal_keys_search(keys, key.payload);
    if (key.word == val::c8 && keys->type == TAL_CHARV && !tal_is_slice(keys)) return place_of_byte(keys, key.payload);
    if (q_is_word_of(keys, key)) return tal_keys_find(keys, key.payload);
    if (keys->type == TAL_TABLE) {
        const tal_t* const columns = tal_items(keys)[1];
        if (columns->type != TAL_LIST) return unknown; // they lie elsewhere
        // With several key columns the key is a whole row, and with one it is that column's item,
        // for which the search goes on in the column itself.
        if (columns->len > 1 && key.word >= val::boxed) return place_of_row(keys, reinterpret_cast<tal_t*>(key.word));
        if (columns->len == 1) keys = tal_items(columns)[0];
    }
    return q_place_of_one(keys, key, few_searches);
}

// Answers 1 or 0, or -1 where it cannot be told, like q_has_key.
static int has_far_key(const val_out& d, const val_out& x) {
    tal_t* const* const halves = tal_items(reinterpret_cast<tal_t*>(d.word));
    if (halves[0]->type == TAL_TABLE) { // one row, in the place of the column's item where there is but one
        // With one key column x must be a single value, and with more it must be a row. Otherwise
        // x may be several keys at once, which one yes or no would not answer.
        const bool one = is_one(x) == (tal_table_ncols(halves[0]) == 1);
        const int64_t at = one && halves[1]->type == TAL_TABLE ? q_far_entry_of(halves[0], x) : unknown;
        return at == unknown ? -1 : at >= 0;
    }
    tal_t* const keys = q_keys_of(d);
    // A vector counts as one key just where the keys are themselves vectors of its type. Else it
    // is a list of keys to look for.
    const bool one = keys && (is_one(x) || q_holds_only_like(keys, reinterpret_cast<const tal_t*>(x.word)));
    const int64_t at = one ? q_far_entry_of(keys, x) : unknown;
    return at == unknown ? -1 : at >= 0;
}
int q_has_key(const val_out& d, const val_out& x) {
    const auto* dict = reinterpret_cast<const tal_t*>(d.word);
    if (d.word < val::boxed || dict->type != TAL_DICT) return -1;
    tal_t* const keys = tal_items(dict)[0];
    const tal_t* const values = tal_items(dict)[1];
    int64_t at = q_near_entry_of(keys, x);
    if (at == unknown && x.word == val::i64 && keys->type == TAL_I64) at = tal_keys_search(keys, x.payload);
    // A near place is trusted where there are keys and the values are a collection. For a symbol
    // that was looked for, the first key's word must also not be zero; else has_far_key decides.
    const bool plain = keys->len && is_collection(values) &&
                       (x.word != val::sym || at == unknown || reinterpret_cast<const int32_t*>(keys + 1)[0]);
    return at != unknown && plain ? at >= 0 : has_far_key(d, x);
}

// Gives the null without allocating an atom. Floats of either width come back as the bits of a
// double, and an empty value means that the null cannot be had in this form, as for guids and
// general lists.
val_out q_null_of(const tal_t* items) {
    const val::kind kind = is_collection(items) ? val::kind_of(-items->type) : val::none;
    if (kind == val::none) return {};
    if (kind == val::i64) return {kind, INT64_MIN};
    return with_type(items->type, [kind]<class T>(type_tag<T>) -> val_out {
        if constexpr (T::cls == type_class::guid) return {};
        else if constexpr (T::is_float) return {kind, std::bit_cast<int64_t>(double(T::null()))};
        else return {kind, int64_t(T::null())};
    });
}

val_out q_missing_of(const tal_t* dict) {
    return dict->attrs ? val_out{} : q_null_of(tal_items(dict)[1]); // a sorted one steps
}

// ---- coming ------------------------------------------------------------------------------------

namespace {

// The slow way for any value, which boxes what is not boxed yet. replace answers true where it
// failed, hence the negation here and below.
bool add_item(ref& items, val_out x) {
    const ref item = x.word >= val::boxed ? share(reinterpret_cast<tal_t*>(x.word)) : val(x).box();
    return !item.failed() && !replace(items, q_catch_full([&] { return q_append(std::move(items), item); }));
}
bool add_key(ref& keys, val_out key) {
    int64_t word;
    // A key that is a word of the vector's type can go through tal_keys_append. NaNs, vectors with
    // an index that tal_vec_index finds, and general lists take the way of any item.
    if (!tal_is_vector(keys) || !word_among(keys, key, word) || tal_vec_index(keys) ||
        (is_real(keys) && std::isnan(std::bit_cast<double>(word))))
        return add_item(keys, key);
    return !replace(keys, tal_keys_append(std::move(keys), word));
}
bool add_value(ref& values, val_out y) {
    // Room is made first so that the value can be written straight behind the others. Where the
    // vector still does not take it, add_item does the work.
    const bool grows = tal_is_vector(values) && !tal_is_shared(values) && is_full(values);
    if (grows && replace(values, tal_vec_reserve(std::move(values), values->len + 1))) return false;
    return takes_behind(values, y) ? write_behind(values, y), true : add_item(values, y);
}

bool add_any_entry(tal_t* dict, val_out key, val_out y) {
    if (!held_alone(dict, TAL_DICT)) return false;
    ref &keys = owner(tal_items(dict)[0]), &values = owner(tal_items(dict)[1]);
    if (!is_collection(keys) || !is_collection(values) || keys->len != values->len) return false;
    if (values->len && tal_is_shared(values)) return false;
    const auto* item = y.word >= val::boxed ? reinterpret_cast<const tal_t*>(y.word) : nullptr;
    const int type = item ? item->type : val::type_of(y.word);
    // Lists and text columns take a single value, a collection or a dictionary, but under a key
    // that is itself a single value. A vector takes atoms of just its own type, so that adding an
    // entry does not change the type of the values.
    const bool fits = values->type == TAL_LIST || values->type == TAL_STR
                          ? is_one(key) && (!item || item->type < 0 || is_collection(item) || item->type == TAL_DICT)
                          : type == -values->type && type > -TAL_ENUM;
    // The value goes first because it can be taken back by dropping the last item. Were the key
    // entered first and the value refused, the keys would have to be undone along with their
    // index.
    if (!fits || !add_value(values, y)) return false;
    if (add_key(keys, key)) return true;
    values = q_drop_last(std::move(values));
    return false;
}

} // namespace

// These do nothing but the usual, so that they need no registers of their callers'.
template <val::kind Key, int Width>
static bool enter_behind(tal_t* dict, int64_t key, const val_out& y) { // a key that the dictionary lacks
    tal_t *const keys = reinterpret_cast<tal_t**>(dict + 1)[0], *const values = reinterpret_cast<tal_t**>(dict + 1)[1];
    constexpr uint64_t of_key = middle_for_items[Key];
    const int64_t n = keys->len;
    const uint64_t middle = tal_middle(keys) & middle_of_items;
    // Nothing is allocated here. If either vector is full, or the two lengths differ, the caller
    // has to go another way.
    if (!takes_plain(values, y) || values->len != n || !has_room(values, Width) ||
        !has_room(keys, Key == val::sym ? 4 : 8))
        return false;
    if (Key == val::sym && middle == of_key) {
        reinterpret_cast<uint32_t*>(keys + 1)[n] = uint32_t(key);
    } else if (Key == val::i64) {
        auto* const words = reinterpret_cast<uint64_t*>(keys + 1);
        // Such keys carry an empty index of longs instead of their numbers, so a new key must be
        // the next one. With 10 11 12, the key 13 fits, as 13 - 10 is 3, the number of keys; 14
        // would break the rule. The subtraction is unsigned and cannot overflow.
        if (middle == (of_key | TAL_ATTR_INDEX << 8)) { // a table knows that they count up
            const bool counts = keys->index->type == TAL_I64 && !keys->index->len && n;
            if (!counts || uint64_t(key) - words[0] != uint64_t(n)) return false;
        } else if (middle != of_key || n + 1 == counts_from || key == INT64_MIN) {
            return false;
        }
        words[n] = uint64_t(key);
    } else {
        return false;
    }
    write_plain<Width>(values, n, y);
    // Both lengths change together and last, so no check above can leave a key without its value.
    return keys->len = values->len = n + 1, true;
}
// The key must be one that the dictionary lacks, as nothing is looked up here. The width of the
// value becomes a template argument, so that each copy of enter_behind writes items of one fixed
// size.
template <val::kind Key>
bool q_enter_near(tal_t* dict, int64_t key, const val_out& y) {
    if (y.word >= val::boxed) return false;
    const uint64_t width = width_of_kind(y.word);
    return width == 8   ? enter_behind<Key, 8>(dict, key, y)
           : width == 4 ? enter_behind<Key, 4>(dict, key, y)
                        : enter_behind<Key, 1>(dict, key, y);
}
// Among many keys: one search says where it is, or enters it.
template <val::kind Key>
static bool store_among_many(tal_t* dict, int64_t key, const val_out& y) {
    tal_t *const keys = tal_items(dict)[0], *const values = tal_items(dict)[1];
    const bool fits = keys->type == -val::type_of(Key) && tal_width(keys) == width_of_kind(Key);
    // All this must be known beforehand, because tal_keys_place may enter the key, and from then
    // on a value has to follow.
    if (!fits || keys->len != values->len || !takes_plain(values, y)) return false;
    // If the values are full, a known key can still get a new value but a new one has no room, so
    // the keys are then searched without entering anything.
    const int64_t at = is_full(values) ? tal_keys_search(keys, key) : tal_keys_place(keys, key);
    if (at < 0) return false;
    write_plain(values, at, y);
    // A place just behind the last value means that the key is new. The keys have grown already,
    // and the values now catch up.
    if (at == values->len) ++values->len;
    return true;
}
template <val::kind Key>
bool q_store_near(tal_t* dict, int64_t key, const val_out& y) {
    tal_t* const values = reinterpret_cast<tal_t**>(dict + 1)[1];
    const int64_t at = q_near_entry<Key>(reinterpret_cast<tal_t**>(dict + 1)[0], key);
    // As an unsigned number, both a negative place and one beyond the values fail this test. Then
    // -1 is a key known to be absent, which can be entered at once, and anything else needs a full
    // search.
    if (uint64_t(at) >= uint64_t(values->len))
        return at == -1 ? q_enter_near<Key>(dict, key, y) : store_among_many<Key>(dict, key, y);
    if (y.word >= val::boxed) return false;
    const uint64_t middle = tal_middle(values) & middle_of_items;
    // A general list of values takes y by store_in_record. A vector must be of the very kind of y
    // and have no attributes, since these could be wrong after the write.
    if (middle == tal_held_once) return store_in_record(values, at, y);
    return middle == middle_for_items[y.word] && (write_plain(values, at, y), true);
}
// The template is defined in this source file, so the two kinds of keys that others may link
// against are made here.
template bool q_store_near<val::sym>(tal_t*, int64_t, const val_out&);
template bool q_store_near<val::i64>(tal_t*, int64_t, const val_out&);

// Appends a long under the next number to a dictionary from longs to longs whose keys count up:
// after the keys 0 1 2 it takes 3. Any other dictionary, key or value is false and changes
// nothing.
bool q_counts_on(const val_out& d, const val_out& key, const val_out& y) {
    auto* const dict = reinterpret_cast<tal_t*>(d.word);
    if (key.word != val::i64 || y.word != val::i64 || d.word < val::boxed || !held_alone(dict, TAL_DICT)) return false;
    tal_t *const keys = reinterpret_cast<tal_t**>(dict + 1)[0], *const values = reinterpret_cast<tal_t**>(dict + 1)[1];
    constexpr uint64_t longs = middle_for_items[val::i64];
    const int64_t n = keys->len;
    if ((tal_middle(keys) & middle_of_items) != (longs | TAL_ATTR_INDEX << 8) || !n) return false;
    if (keys->index->type != TAL_I64 || keys->index->len) return false;
    auto *const words = reinterpret_cast<int64_t*>(keys + 1), *const items = reinterpret_cast<int64_t*>(values + 1);
    // The values must stay without the mark for nulls that this compares below, so a null y is
    // refused.
    if (uint64_t(key.payload) - uint64_t(words[0]) != uint64_t(n) || values->len != n || y.payload == INT64_MIN)
        return false;
    if ((tal_middle(values) & middle_of_items) != longs || !has_room(keys, 8) || !has_room(values, 8)) return false;
    words[n] = key.payload, items[n] = y.payload;
    return keys->len = values->len = n + 1, true;
}

bool q_add_entry(tal_t* dict, val_out key, val_out y) {
    // q_enter_near looks at the keys and values but not at who holds the dictionary, so that is
    // asked here. As in there, the key must be new.
    if (held_alone(dict, TAL_DICT)) {
        if (key.word == val::sym && q_enter_near<val::sym>(dict, key.payload, y)) return true;
        if (key.word == val::i64 && q_enter_near<val::i64>(dict, key.payload, y)) return true;
    }
    return add_any_entry(dict, key, y);
}

// Sees that the column can take y and is not full, but adds no item. The column may move when it
// grows, which is why the pointer is passed by reference.
bool q_makes_room(tal_t*& column, const val_out& y) {
    const bool text = y.word >= val::boxed && reinterpret_cast<const tal_t*>(y.word)->type == TAL_CHARV;
    if (!text && !takes_plain(column, y)) return false;
    // A text goes into a list whose first item is a text. An empty list does not tell what it
    // holds, and one that would reach long_texts is left to others.
    if (text && (!held_alone(column, TAL_LIST) || !column->len || column->len + 1 >= long_texts)) return false;
    if (text && (!tal_items(column)[0] || tal_items(column)[0]->type != TAL_CHARV)) return false;
    return !is_full(column) || !replace(owner(column), tal_vec_reserve(std::move(owner(column)), column->len + 1));
}

bool q_add_row(tal_t* table, const tal_t* names, const val_out* cells) {
    if (!held_alone(table, TAL_TABLE) || table->word[0] || table->word[1]) return false; // where it is stored
    const tal_t *held = tal_items(table)[0], *columns = tal_items(table)[1];
    // Given names must be the table's columns in the same order. Without names the cells are taken
    // to be in that order.
    if (names && (held->len != names->len || names->type != TAL_SYM)) return false;
    if (!held_alone(columns, TAL_LIST)) return false;
    // One pass asks all columns before the next one writes. A refusal halfway through writing
    // would leave some columns longer than others.
    for (int64_t k = 0; k < held->len; ++k) {
        if (names && tal_data<int64_t>(held)[k] != tal_sym_at(names, k)) return false;
        if (!q_takes_cell(tal_items(columns)[k], cells[k])) return false;
    }
    for (int64_t k = 0; k < held->len; ++k) q_write_cell(tal_items(columns)[k], cells[k]);
    return true;
}

bool q_add_keyed_row(tal_t* dict, val_out key, const tal_t* names, const val_out* given) {
    tal_t *const keys = tal_items(dict)[0], *const values = tal_items(dict)[1];
    if (!held_alone(dict, TAL_DICT)) return false;
    const bool keyed = keys->type == TAL_TABLE;
    const bool one_column = keyed && held_alone(keys, TAL_TABLE) && !keys->word[0] && !keys->word[1] &&
                            tal_table_ncols(keys) == 1 && held_alone(tal_items(keys)[1], TAL_LIST);
    if (keyed && !one_column) return false;
    // This refers to the slot in the dictionary or key table, so that a column that moves when it
    // grows is replaced there too.
    ref& column = owner(keyed ? tal_items(tal_items(keys)[1])[0] : tal_items(dict)[0]);
    // The row is entered before the key, and the key is not looked up: the caller must know that
    // it is new.
    if (tal_is_shared(column) || !q_is_word_of(column, key) || !q_add_row(values, names, given)) return false;
    if (add_key(column, key)) return true;
    // The key could not be entered, so each column gives its last cell back. In a list that cell
    // is owned, and the ref releases it.
    for (int64_t k = 0; k < tal_table_ncols(values); ++k) {
        tal_t* const cells = tal_table_get_col_idx(values, k);
        --cells->len;
        if (cells->type == TAL_LIST) const ref gone(std::exchange(tal_items(cells)[cells->len], nullptr));
    }
    return false;
}

// ---- leaving -----------------------------------------------------------------------------------

namespace {

// Whether an item can leave a vector or list, and what stays is what it was: a list may become a vector or a table, and
// the memory of what is mostly gone can serve others.
[[gnu::noinline]] bool item_can_leave(const tal_t* list, int64_t at) {
    const int64_t left = list->len - 1;
    // The sole item of a list can go, leaving an empty list. Vectors that come here are refused.
    if (list->type != TAL_LIST || left <= 0) return list->type == TAL_LIST && left == 0;
    // First and last of what stays. If (1;`a;2) loses its middle, 1 and 2 have the same type and
    // might have to become a vector, so it is refused. Different types at the ends, or a
    // collection in front, prove that the list stays a list.
    const tal_t *first = tal_items(list)[at == 0], *last = tal_items(list)[left - (at == left)];
    return first && last && (is_collection(first) || first->type != last->type);
}
[[gnu::always_inline]] inline bool can_leave(const tal_t* v, int64_t at) {
    // Leaves out the attributes that a removal can deal with. Any other one, or a second holder,
    // makes the comparison fail.
    constexpr uint64_t looked_at = tal_middle_without(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_INDEX | TAL_ATTR_SYM_WIDTH));
    if ((tal_middle(v) & looked_at) != tal_held_once || ((v->attrs & TAL_ATTR_INDEX) && !tal_keys_table(v)))
        return false;
    const int64_t left = v->len - 1;
    if (is_mostly_gone(v, left)) return false;
    return (v->type > TAL_LIST && v->type < TAL_ENUM && v->type != TAL_GUID) || item_can_leave(v, at);
}

[[gnu::noinline]] void leave_slowly(tal_t*& v, int64_t at) {
    // Takes over the item that leaves and releases it on return, after its slot has been closed.
    const ref gone = v->type == TAL_LIST ? ref(tal_items(v)[at]) : ref();
    if (v->type == TAL_LIST) tal_vec_touch(v);
    if (tal_has_index(v)) return tal_keys_remove(v, at);
    if (at == 0) return tal_vec_cut_front(v, 1);
    const int64_t width = tal_width(v), behind = --v->len - at;
    // The items behind move one place down. The ranges overlap, hence memmove.
    char* const place = tal_data<char>(v) + at * width;
    std::memmove(place, place + width, size_t(behind * width));
}
[[gnu::always_inline]] inline void leave(tal_t*& v, int64_t at) {
    const int64_t left = v->len - 1;
    // An index without items of its own belongs to keys that count up. These still do so without
    // their first or last, but not without one in the middle.
    const bool counts = (v->attrs & TAL_ATTR_INDEX) && !v->index->len;
    if (v->type == TAL_LIST || (at && at != left) || ((v->attrs & TAL_ATTR_INDEX) && !counts))
        return leave_slowly(v, at);
    if (counts) v->index->word[1] = std::min(v->index->word[1], uint64_t(left)); // as tal_keys_remove does it
    // The first item goes by moving the start of the vector, the last by the length alone, so
    // neither copies the rest.
    if (at != left) lose_first(v, 1);
    else v->len = left;
}

bool drop_at(tal_t* dict, int64_t at) { // of one that nobody else holds
    tal_t *&keys = tal_items(dict)[0], *&values = tal_items(dict)[1];
    // Both halves are asked before either changes, or keys and values could part.
    if (!can_leave(keys, at) || !can_leave(values, at) || keys->len != values->len) return false;
    return leave(keys, at), leave(values, at), true;
}
bool drop_entry(tal_t* dict, val_out y, bool behind) {
    if (!held_alone(dict, TAL_DICT)) return false;
    tal_t* const keys = tal_items(dict)[0];
    if (!behind && y.word == val::i64) { // before it, a number counts entries
        // Just the first or the last entry is dropped by a number here. Larger counts are left to
        // the general way.
        const bool one = (y.payload == 1 || y.payload == -1) && keys->type != TAL_TABLE && keys->len;
        return one && drop_at(dict, y.payload == 1 ? 0 : keys->len - 1);
    }
    const auto* text = y.word >= val::boxed ? reinterpret_cast<const tal_t*>(y.word) : nullptr;
    if (!behind && y.word != val::sym && q_name_of(y) < 0 && !(text && text->type == TAL_CHARV)) return false;
    const int64_t at = q_entry_of(keys, y);
    // An absent key is a success, since nothing is left to do. Unknown is not, and the caller has
    // to drop the entry otherwise.
    return at == -1 || (at >= 0 && drop_at(dict, at));
}

// A row of a table that nobody else holds.
bool drop_row(tal_t* table, int64_t at) {
    if (!held_alone(table, TAL_TABLE) || table->word[0] || table->word[1]) return false; // where it is stored
    tal_t* const columns = tal_items(table)[1];
    const std::span all(tal_items(columns), size_t(columns->len));
    const auto loses_one = [&](const tal_t* column) {
        return is_collection(column) && column->len == all[0]->len && can_leave(column, at);
    };
    if (!held_alone(columns, TAL_LIST) || all.empty() || !is_collection(all[0])) return false;
    // For an empty table the last row is -1, which as an unsigned number is beyond any length and
    // is refused.
    if (uint64_t(at) >= uint64_t(all[0]->len) || !std::ranges::all_of(all, loses_one)) return false;
    for (tal_t*& column : all) leave(column, at);
    return true;
}

// As above, these do nothing but the usual. The last entry leaves with the lengths alone.
bool lose_last(tal_t* keys, tal_t* values) {
    const auto has_open_end = [](const tal_t* v) {
        constexpr uint64_t looked_at = tal_middle_without(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH));
        // Subtracting 1 as a byte turns a list's 0 and the negative types into large numbers, so
        // one comparison admits typed vectors alone. A list would have to release its item.
        return (tal_middle(v) & looked_at) == tal_held_once && uint8_t(v->type - 1) < TAL_TIME;
    };
    return has_open_end(keys) && has_open_end(values) && (--keys->len, --values->len, true);
}
// The first of longs leaves as the heads of both vectors move up over it, which are written word by word: a wide load of
// what has just been written has to wait.
bool lose_first(tal_t** parts) {
    const auto can_move = [](const tal_t* v) {
        const uint64_t bits = low_bits(v), left = uint64_t(v->len) - 1;
        return bits && (left < 64 || left * 64 > bits); // else too much of the block would be unused
    };
    const auto move = [](tal_t*& v) {
        // The head has four words, and its new place overlaps the old by three, so all are read
        // before any is written. The last is the length. The head ends up over the first item, and
        // the second now lies right behind it.
        uint64_t head[4];
        for (int i = 0; i < 4; ++i) {
            head[i] = reinterpret_cast<uint64_t*>(v)[i];
            // Keeps the compiler from joining the four reads into one wide load.
            asm("" : "+r"(head[i]));
        }
        --head[3];
        v = reinterpret_cast<tal_t*>(reinterpret_cast<uint64_t*>(v) + 1);
        for (int i = 0; i < 4; ++i) reinterpret_cast<uint64_t*>(v)[i] = head[i];
    };
    const tal_t *keys = parts[0], *values = parts[1];
    constexpr uint64_t longs = middle_for_items[val::i64];
    const uint64_t middle = tal_middle(keys) & middle_of_items;
    const bool plain = middle == longs;
    // Keys that count up go on counting from their new first key, so their index can stay. Any
    // other index would hold places that are now off by one.
    if (!plain && (middle != (longs | TAL_ATTR_INDEX << 8) || keys->index->type != TAL_I64 || keys->index->len))
        return false;
    if (!held_alone(values, TAL_I64) && !held_alone(values, TAL_F64)) return false;
    if (!can_move(keys) || !can_move(values)) return false;
    if (!plain)
        keys->index->word[1] = std::min(keys->index->word[1], uint64_t(keys->len) - 1); // as tal_keys_remove does
    return move(parts[0]), move(parts[1]), true;
}

} // namespace

template <val::kind Key>
static bool drop_near(tal_t* dict, int64_t key) {
    tal_t** const parts = reinterpret_cast<tal_t**>(dict + 1);
    const int64_t at = q_near_entry<Key>(parts[0], key), last = parts[0]->len - 1;
    // An absent key is done already and gives true. Unknown, or halves of different lengths, give
    // false.
    if (at < 0 || last + 1 != parts[1]->len) return at == -1;
    // Just an entry at either end can leave here. One in the middle would need the others to move.
    return at == last ? lose_last(parts[0], parts[1]) : at == 0 && lose_first(parts);
}
// The holders of the dictionary itself are not asked, so the caller must know that it is held
// alone. Before the dictionary a long is a count, behind it a key, while a symbol is a key on both
// sides.
bool q_drop_near(tal_t* dict, val_out y, bool behind) {
    if (y.word == val::sym) return drop_near<val::sym>(dict, y.payload);
    if (y.word != val::i64) return false;
    if (behind) return drop_near<val::i64>(dict, y.payload);
    tal_t** const parts = reinterpret_cast<tal_t**>(dict + 1);
    return y.payload == 1 && parts[0]->len > 1 && parts[0]->len == parts[1]->len && lose_first(parts);
}

// True means that x now is what the drop gives, which may be x unchanged; with false the caller
// has to make the result in another way.
bool q_drop_in_place(tal_t*& x, val_out y, bool behind) {
    if (x->type == TAL_DICT) return drop_entry(x, y, behind);
    if (x->type == TAL_TABLE) {
        const bool one = !behind && y.word == val::i64 && (y.payload == 1 || y.payload == -1);
        return one && drop_row(x, y.payload == 1 ? 0 : tal_table_nrows(x) - 1);
    }
    if (y.word != val::i64 || !is_collection(x)) return false;
    // Dropping one item from either end of a list of one leaves it empty, and here both ends are
    // place 0.
    const bool only_one = x->type == TAL_LIST && x->len == 1 && (y.payload == 1 || y.payload == -1);
    if (!behind && only_one && can_leave(x, 0)) return leave(x, 0), true;
    if (!behind && y.payload == 1 && x->type != TAL_LIST && x->len > 1 && can_leave(x, 0)) return leave(x, 0), true;
    if (!behind) return q_drop_in_place(x, y.payload);
    // Behind the list the number is a place, and one outside of it drops nothing: 1 2 3 without
    // place 5 stays whole. The unsigned comparison covers negative places too.
    return can_leave(x, y.payload) && (uint64_t(y.payload) >= uint64_t(x->len) || (leave(x, y.payload), true));
}
