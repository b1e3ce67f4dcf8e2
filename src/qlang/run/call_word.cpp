// Calls of built-in words, `count s` and `x xexp 2`. Most are given plain values, atoms or typed vectors, which every word
// takes as they are: then its function is called at once. `not`, `neg` and `null` of a number don't need even that.
#include <cmath>
#include <cstring>
#include <numeric>

#include "ops/items/few_bytes.h"
#include "ops/rows/collect.h"
#include "ops/rows/few_items.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/binary_search.h"
#include "qlang/behaviour/entry.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sort.h"
#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "qlang/run/function_values.h"
#include "qlang/run/nodes.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_bits.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/short_records.h"
#include "qlang/run/short_tables.h"
#include "qlang/values/attribute.h"
#include "qlang/values/items.h"
#include "qlang/values/names.h"
#include "qlang/values/word_row.h"
#include "runtime/random.h"

namespace run {

namespace {

using quick_word = bool (*)(q_out x, val& out);
using quick_pair = bool (*)(q_out x, q_out y, val& out);

// Ties a word to its fast ways: run is for a node on its own, quick takes and gives unboxed
// values, and make writes its result into a room that can be used again. Both tables below begin
// with an empty row, so place 0 means that a word has none.
template <class Quick>
struct quick_row {
    std::string_view word;
    q_run_fn run = nullptr;
    Quick quick = nullptr;
    q_short_maker make = nullptr;
};

// Longs and floats that aren't null are worked on; everything else is refused, and the caller
// falls back to the word's full function. A float null is a NaN, which is the one value not equal
// to itself.
template <class Whole, class Real>
bool of_number(q_out x, val& out, Whole&& whole, Real&& real) {
    if (x.word == val::i64 && x.payload != INT64_MIN) return out = val::of(whole(x.payload)), true;
    const double y = std::bit_cast<double>(x.payload);
    return x.word == val::f64 && y == y && (out = val::of(real(y)), true);
}
bool quick_not(q_out x, val& out) {
    if (x.word == val::b8) return out = val::of(!x.payload), true;
    if (x.word >= val::boxed) return q_short_not(x, out);
    return x.word == val::i64 && x.payload != INT64_MIN && (out = val::of(x.payload == 0), true);
}
// Negating the long INT64_MIN would overflow, but that is the null, which of_number has refused by
// then.
bool quick_neg(q_out x, val& out) {
    const auto negated = [](auto y) { return -y; };
    return of_number(x, out, negated, negated);
}
bool quick_floor(q_out x, val& out) {
    // Anything but a float becomes a NaN here, and a NaN fails the comparison below. The same
    // bound keeps infinities and floats that don't fit a long away from the cast. -2.5 gives -3.
    const double y = x.word == val::f64 ? std::floor(std::bit_cast<double>(x.payload)) : NAN;
    return std::fabs(y) < 1e18 && (out = val::of(int64_t(y)), true);
}
bool quick_null(q_out x, val& out) { return x.word < val::boxed && (out = val::of(is_null_atom(x)), true); }
bool quick_abs(q_out x, val& out) {
    return of_number(
        x, out, [](int64_t i) { return i < 0 ? -i : i; }, [](double y) { return std::fabs(y); });
}
bool quick_sqrt(q_out x, val& out) {
    const auto root = [](auto y) { return std::sqrt(double(y)); };
    // The sign bit is looked at, so -0.0 is refused along with the negative floats. For a long the
    // payload itself is compared.
    const bool below = x.word == val::f64 ? std::signbit(std::bit_cast<double>(x.payload)) : x.payload < 0;
    return !below && of_number(x, out, root, root);
}

// A result that is a NaN is refused, as for the logarithm of -1, and the full function answers
// instead. By then out has been written, so callers must use it only when the answer is true.
template <double (*F)(double)>
bool quick_real(q_out x, val& out) {
    const auto f = [](auto y) { return F(double(y)); };
    return of_number(x, out, f, f) && out.as_f64() == out.as_f64();
}
// These four give the overloaded library functions one plain signature, as quick_real takes a
// function as its template argument.
double exponential(double x) { return std::exp(x); }
double logarithm(double x) { return std::log(x); }
double sine(double x) { return std::sin(x); }
double cosine(double x) { return std::cos(x); }
bool quick_ceiling(q_out x, val& out) {
    const double y = x.word == val::f64 ? std::ceil(std::bit_cast<double>(x.payload)) : NAN;
    return std::fabs(y) < 1e18 && (out = val::of(int64_t(y)), true);
}

// `neg x` and `abs x` of longs or floats.
template <bool Negates>
bool short_signed(const q_out& x, const q_out&, ref& room) {
    const tal_t* const v = q_plain_vector(x);
    if (!v || v->len > few_items || (v->type != TAL_I64 && v->type != TAL_F64)) return false;
    // Neither neg nor abs makes a null or removes one, so the flag of x also holds for the result.
    const uint8_t nulls = v->attrs & TAL_ATTR_HAS_NULLS;
    q_items_over made(room, v->type, v->len);
    if (made.failed()) return false;
    const auto write = [&](const auto* from, auto&& answer) {
        std::transform(from, from + v->len, made.items<std::decay_t<decltype(*from)>>(), answer);
    };
    // The unsigned negation wraps round, so the null INT64_MIN stays INT64_MIN. In the other
    // branch a NaN is passed through unchanged.
    if (v->type == TAL_I64)
        write(tal_data<int64_t>(v), [](int64_t y) { return Negates || y < 0 ? int64_t(-uint64_t(y)) : y; });
    else write(tal_data<double>(v), [](double y) { return y != y ? y : Negates ? -y : std::fabs(y); });
    return made.done(nulls);
}

bool quick_til(q_out x, val& out) {
    // A 32-bit number has to be finite. The long null needs no test of its own, as it is below
    // zero and is refused with the negative counts.
    const bool counts = x.word == val::i64 || (x.word == val::i32 && whole_numbers::is_finite(x.word, x.payload));
    return counts && x.payload >= 0 && (out = val(first_numbers(x.payload)), !out.failed());
}
bool short_til(const q_out& x, const q_out&, ref& room) {
    // Compared as unsigned, negative counts are too large as well. For 3 the room then receives 0
    // 1 2.
    if ((x.word != val::i64 && x.word != val::i32) || uint64_t(x.payload) > uint64_t(few_items)) return false;
    q_items_over all(room, TAL_I64, x.payload);
    return !all.failed() && (std::iota(all.items<int64_t>(), all.items<int64_t>() + x.payload, int64_t{0}), all.done());
}
bool quick_key(q_out x, val& out) {
    tal_t* keys = q_keys_of(x);
    return keys && (out = val(share(keys)), true);
}

// The type may be read only once the word is known to be a pointer, so the comparison with
// val::boxed has to come first. Atoms answer null.
tal_t* list_of(q_out x) {
    auto* v = reinterpret_cast<tal_t*>(x.word);
    return x.word >= val::boxed && is_collection(v) ? v : nullptr;
}
// An atom counts as 1 and a table by its rows. A dictionary whose keys are a table counts the rows
// of that table, and any other dictionary the length of its keys.
bool quick_count(q_out x, val& out) {
    const auto* t = reinterpret_cast<const tal_t*>(x.word);
    if (x.word >= val::boxed && t->type == TAL_TABLE) return out = val::of(tal_table_nrows(t)), true;
    if (x.word < val::boxed) return out = val::of(int64_t(1)), true;
    const tal_t* v = list_of(x);
    if (!v && t->type == TAL_DICT && tal_items(const_cast<tal_t*>(t))[0]->type == TAL_TABLE)
        return out = val::of(tal_table_nrows(tal_items(const_cast<tal_t*>(t))[0])), true;
    if (!v) v = q_keys_of(x);
    return v && (out = val::of(v->len), true);
}
q_out only_count(q_out x) {
    const tal_t* v = list_of(x);
    return v ? q_out{val::i64, v->len} : only_word<quick_count>(x);
}
// An item that was only looked at. Dictionaries may be namespaces.
bool take_item(q_out item, val& out) {
    // An item without a word means that none was found. The item is borrowed, so a boxed one gets
    // a reference of its own; a dictionary is refused and left to the full function.
    if (!item.word) return false;
    if (item.word < val::boxed) return out = val(item), true;
    auto* const v = reinterpret_cast<tal_t*>(item.word);
    return v->type != TAL_DICT && (out = val(share(v)), true);
}
// A dictionary holds its keys at 0 and its values at 1. There is no test here, so callers must
// know that it is one.
tal_t* values_of(q_out dict) { return tal_items(reinterpret_cast<tal_t*>(dict.word))[1]; }
// What the values of a dictionary say together, or at their ends, it says.
template <quick_word Quick>
bool of_values(q_out x, val& out) {
    // Words such as sum or first need nothing of the keys, so the dictionary is replaced by its
    // borrowed values and the same quick function runs on them.
    return Quick(q_keys_of(x) ? q_out{uintptr_t(values_of(x)), 0} : x, out);
}
bool quick_where(q_out x, val& out) { // of a dictionary, the keys of what is true
    tal_t* const keys = q_keys_of(x);
    // Without keys this is the usual where. With them the places are found among the values first
    // and then used to index the keys: for the keys a, b, c with the values 011b the places are 1
    // 2 and the answer is b, c.
    if (!keys) return q_make_short(q_short_where, x, x, out);
    val places;
    const bool found = q_make_short(q_short_where, {uintptr_t(values_of(x)), 0}, x, places);
    return found && q_short_at({uintptr_t(keys), 0}, places.look(), out);
}
template <bool Last>
bool quick_end(q_out x, val& out) {
    auto* const table = reinterpret_cast<tal_t*>(x.word);
    // A table without rows is not answered here, nor is an empty list below; both are left to the
    // full function.
    if (x.word >= val::boxed && table->type == TAL_TABLE && !table->word[0] && tal_table_nrows(table))
        return out = val(q_table_row_at(table, Last ? tal_table_nrows(table) - 1 : 0)), !out.failed();
    tal_t* v = list_of(x);
    // An atom is its own first and last item.
    if (x.word < val::boxed) return out = val(x), true;
    if (!v || !v->len) return false;
    const int64_t i = Last ? v->len - 1 : 0;
    if (v->type == TAL_I64) return out = val::of(tal_data<int64_t>(v)[i]), true;
    return take_item(on_registers::other_item({v, i}), out);
}

// The same for loops, where a row is written over the last one.
template <bool Last>
q_out only_end(q_out x) {
    const bool has_rows = x.word >= val::boxed && reinterpret_cast<tal_t*>(x.word)->type == TAL_TABLE;
    // An empty answer for tables sends them elsewhere; short_end is what makes their rows.
    return has_rows ? q_out{} : only_word<of_values<quick_end<Last>>>(x);
}
template <bool Last>
bool short_end(const q_out& x, const q_out&, ref& room) {
    auto* const table = reinterpret_cast<tal_t*>(x.word);
    if (x.word < val::boxed || table->type != TAL_TABLE || table->word[0]) return false;
    const int64_t rows = tal_table_nrows(table), i = Last ? rows - 1 : 0;
    if (!rows) return false;
    // A record that is in the room already is written over where that can be done. Otherwise a new
    // one is made, and it replaces the room's content only if making it succeeded.
    if (room && q_table_row_over(room, table, i)) return true;
    ref record = q_table_row_at(table, i);
    return !record.failed() && (room = std::move(record), true);
}

bool quick_distinct(q_out x, val& out) {
    // few_distinct may give nothing or a failure, and either way the word's full function has to
    // answer.
    ref once = x.word >= val::boxed ? few_distinct(reinterpret_cast<const tal_t*>(x.word)) : ref();
    return once && !once.failed() && (out = val(std::move(once)), true);
}

// A vector of one atom, or a list of one text or vector.
bool quick_enlist(q_out x, val& out) {
    x = look_at(x);
    if (x.word >= val::boxed) {
        auto* item = reinterpret_cast<tal_t*>(x.word);
        if (!is_collection(item)) return false;
        ref list = tal_list_new(1);
        if (!list.failed()) list = texts_packed(tal_list_append(std::move(list), item));
        return !list.failed() && (out = val(std::move(list)), true);
    }
    // Atom types are the negative of their vector types, so negating the type of x gives that of
    // the vector.
    ref one = tal_vec_of_len(int8_t(-val::type_of(x.word)), 1);
    if (one.failed()) return false;
    // The payload is cut to the width of an item, one byte for a boolean and all eight for a long.
    // A float goes through as its bits.
    with_width(tal_width(one), [&]<class Item>(type_tag<Item>) {
        if constexpr (std::is_integral_v<Item>) *tal_data<Item>(one) = Item(x.payload);
    });
    // This looks at the items, so it must follow the writing of the value.
    tal_vec_mark_nulls(one);
    return out = val(std::move(one)), true;
}

// A whole number as the items of a vector of whole numbers are, as in `(d mod 7)in 0 1`, where d is a date. What they can't
// be, and a null, stays as it is.
[[gnu::always_inline]] inline q_out as_items(const tal_t* items, q_out y) {
    // The number changes only its kind, never its value. 7 as a long becomes a 16-bit 7 beside
    // 16-bit items, while 70000 doesn't fit them and stays a long.
    const auto is_whole = [](uintptr_t kind) { return kind == val::i64 || kind == val::i32 || kind == val::i16; };
    const uintptr_t kind = uintptr_t(val::kind_of(-items->type));
    if (kind == y.word || !is_whole(kind) || !is_whole(y.word) || is_null_atom(y)) return y;
    return whole_numbers::is_finite(kind, y.payload) ? q_out{kind, y.payload} : y;
}
// The most usual, a letter or a number among a few, are looked for here.
int64_t place_among(tal_t* items, q_out y) {
    constexpr int64_t few = 16;
    // Matching kinds are needed for the direct comparisons below. The result is a place, -1 when
    // the item is absent, or something lower when q_place_of_one can't tell, which is why the
    // callers test for at least -1.
    y = as_items(items, y);
    if (items->len > few) return q_place_of_one(items, y);
    const auto find = [items](auto item) {
        const auto *all = tal_data<decltype(item)>(items), *end = all + items->len, *at = std::find(all, end, item);
        return at == end ? -1 : at - all;
    };
    if (items->type == TAL_SYM && y.word == val::sym) return tal_keys_find(items, y.payload);
    if (items->type == TAL_I64 && y.word == val::i64) return find(y.payload);
    return items->type == TAL_CHARV && y.word == val::c8 ? find(uint8_t(y.payload)) : q_place_of_one(items, y);
}
bool quick_find(q_out x, q_out y, val& out) {
    // On a dictionary the search goes through the values and answers the key at that place.
    tal_t *const keys = q_keys_of(x), *const items = keys ? values_of(x) : list_of(x);
    if (!items) return false;
    if (items->type == TAL_CHARV && !is_one(y)) return q_make_short(q_short_places, x, y, out);
    const int64_t at = place_among(items, y);
    // A value that a dictionary lacks gives the null of its keys, while an item that a list lacks
    // gives the list's length: 10 20 30?20 is 1, and 10 20 30?50 is 3.
    if (keys) return at >= -1 && take_item(at < 0 ? q_null_of(keys) : on_registers::other_item({keys, at}), out);
    return at >= -1 && (out = val::of(at < 0 ? items->len : at), true);
}
bool quick_in(q_out x, q_out y, val& out) {
    tal_t* items = list_of(y);
    if (items && !is_one(x) && items->type == TAL_CHARV) { // letters among others
        auto* const text = reinterpret_cast<tal_t*>(x.word);
        return text->type == TAL_CHARV && (out = val(q_in(text, items)), !out.failed());
    }
    if (items && !is_one(x) && q_short_in(x, y, out)) return true;
    // Beside texts or vectors like it alone, one is what is looked for.
    if (!items || (!is_one(x) && !q_type_is_general(items)) || !quick_find(y, x, out)) return false;
    // The search answered a place, or the length when nothing was found, so a smaller number means
    // that the item is there.
    return out = val::of(out.as_i64() < items->len), true;
}
// The same for loops, where most look for a number, a symbol or a letter among its kind, or for a text among a few.
q_out only_in(q_out x, q_out y) {
    auto* const v = reinterpret_cast<tal_t*>(y.word);
    if (y.word < val::boxed) return only_pair<quick_in>(x, y);
    // near_place gives -2 when it can't decide. Any other answer is final, with -1 for an item
    // that is absent.
    if (const int64_t near = on_registers::near_place(v, x); near != -2) return {val::b8, near >= 0};
    if (x.word == val::c8 && v->type == TAL_CHARV)
        return {val::b8, find_byte(chars_of(v), char(x.payload)) != std::string_view::npos};
    if (x.word >= val::boxed && v->type == TAL_LIST && reinterpret_cast<const tal_t*>(x.word)->type == TAL_CHARV) {
        // Two searches are tried in turn, and a result below -1 from both leaves the question to
        // quick_in.
        int64_t at = q_place_of_text(v, reinterpret_cast<const tal_t*>(x.word));
        if (at < -1) at = q_place_of_one(v, x);
        return at < -1 ? only_pair<quick_in>(x, y) : q_out{val::b8, at >= 0};
    }
    // The number takes the kind of the items first, as the key searches below compare bare
    // payloads and q_is_word_of would refuse a number of another width.
    x = as_items(v, x);
    if (!q_is_word_of(v, x)) return only_pair<quick_in>(x, y);
    // Short vectors are scanned item by item. Longer ones go to tal_keys_search, which is told how
    // much searching to expect.
    const bool few = v->len <= few_keys;
    return {val::b8, (few ? tal_keys_find(v, x.payload) : tal_keys_search(v, x.payload, some_searches)) >= 0};
}
// Text at a separator, or a number's bits, and both put together again; names joined.
bool quick_apart(q_out x, q_out y, val& out) {
    // The left side picks the meaning: a long is a base, a boolean asks for bits, and anything
    // else is tried as a separator.
    if (x.word == val::i64) return q_short_digits(x, y, out);
    return x.word == val::b8 ? q_short_bits(y, out) : quick_split(x, y, out);
}
bool quick_together(q_out x, q_out y, val& out) {
    const tal_t* names = q_name_of(x) == 0 ? list_of(y) : nullptr;
    if (names && names->type == TAL_SYM)
        return out = q_catch_full([&] { return val::of_sym(q_join_names(names)); }), !out.failed();
    if (x.word == val::i64) return q_short_from_digits(x, y, out);
    return x.word == val::b8 ? q_short_from_bits(y, out) : quick_put_together(x, y, out);
}
// A variable by its name, or what a dictionary has.
bool quick_value(q_out x, val& out) {
    // For a dictionary the values are shared, not copied. What is neither a dictionary nor the
    // name of a variable gets no answer, so text is left to the full function.
    if (q_keys_of(x)) return out = val(share(values_of(x))), true;
    tal_t* const v = q_value_of_name(q_name_of(x));
    return v && (out = val::from(v), true);
}
bool quick_join(q_out x, q_out y, val& out) {
    const auto join = [](const q_out& x, const q_out& y, ref& room) { return q_short_join(x, y, room); };
    // Two atoms of different types can't share a typed vector, so they become a general list of
    // two. All else is tried as a short join first and as a join of records after that.
    const bool apart = x.word < val::boxed && y.word < val::boxed && x.word != y.word; // atoms of two types
    if (apart) return out = val(tal_list_of(val(x).box(), val(y).box())), !out.failed();
    return q_make_short(join, x, y, out) || q_join_records(x, y, out);
}
// What data has at a place or under a key; of functions only the quick words.
bool quick_at(q_out x, q_out y, val& out) {
    if (x.word < val::boxed) return false;
    y = look_at(y);
    auto* const f = reinterpret_cast<tal_t*>(x.word);
    // Of a built-in word only the quick answer is taken. When there is none, the full function
    // applies it.
    if (q_is_builtin(f)) {
        const q_out answer = q_look_word(f, &y, 1);
        return answer.word && (out = val(answer), true);
    }
    if (!list_of(x) && !q_keys_of(x)) return false;
    // One item by one index is tried first, as it needs no new value; q_short_at is for what that
    // can't answer.
    const q_out item = on_registers::item_of(x, y);
    return item.word ? take_item(item, out) : q_short_at(x, y, out);
}
bool quick_at_path(q_out x, q_out path, val& out) {
    if (x.word >= val::boxed && q_is_builtin(reinterpret_cast<tal_t*>(x.word))) { // `(+). 1 2`
        const tal_t* const all = list_of(path);
        q_out given[2];
        // Only paths of one or two items are taken, as there are quick ways for one and two
        // arguments only. For (+). 1 2 the word is given 1 and 2.
        if (!all || all->len < 1 || all->len > 2) return false;
        for (int64_t i = 0; i < all->len; ++i)
            if (given[i] = on_registers::item_of(path, {val::i64, i}); !given[i].word) return false;
        const q_out answer = q_look_word(reinterpret_cast<tal_t*>(x.word), given, int(all->len));
        return answer.word && (out = val(answer), true);
    }
    return (list_of(x) || q_keys_of(x)) && take_item(on_registers::item_at_path(x, path), out);
}
bool quick_take(q_out x, q_out y, val& out) { return q_make_short(q_short_take, x, y, out); }
bool quick_drop(q_out x, q_out y, val& out) {
    return q_make_short(q_short_drop, x, y, out) || q_without_entry(x, y, out);
}
// `keys!values`
bool quick_dict(q_out x, q_out y, val& out) {
    tal_t *keys = list_of(x), *values = list_of(y);
    // Keys and values of different lengths are refused, which leaves that case to the full
    // function. Those that fit are shared into the dictionary without copying their items.
    if (!keys || !values || keys->len != values->len) return false;
    return out = val(tal_dict_new(share(keys), share(values))), !out.failed();
}
bool quick_match(q_out x, q_out y, val& out) {
    const int64_t a = q_name_of(x), b = q_name_of(y);
    // Two symbols are equal exactly when their ids are, so no text is compared.
    if (a >= 0 && b >= 0) return out = val::of(a == b), true;
    if (x.word < val::boxed && y.word < val::boxed)
        return x.word != val::f64 && y.word != val::f64 &&
               (out = val::of(x.word == y.word && x.payload == y.payload), true);
    const tal_t *const all = list_of(x), *const others = list_of(y);
    // Lists of different lengths differ, and so do a list and an atom, whatever their items are.
    // This settles many comparisons before an item is read.
    const bool differ =
        all && others ? all->len != others->len : (all && y.word < val::boxed) || (others && x.word < val::boxed);
    if (differ) return out = val::of(false), true;
    if (x.word < val::boxed || y.word < val::boxed) return false;
    const auto *v = reinterpret_cast<const tal_t*>(x.word), *w = reinterpret_cast<const tal_t*>(y.word);
    // The lengths were found equal above, so one empty general list means that both are empty.
    if (v->type == TAL_LIST && w->type == TAL_LIST && !v->len) return out = val::of(true), true; // `()~t`
    if (v->type == TAL_CHARV && w->type == TAL_CHARV) return out = val::of(same_text(chars_of(v), chars_of(w))), true;
    if (v->type != w->type || !q_plain_vector(x) || !q_plain_vector(y)) return false;
    // Equal bits don't decide whether floats are equal: 0.0 and -0.0 differ in their bits, and
    // NaNs come in many forms. Vectors of floats are refused for that reason, as float atoms are
    // above.
    if (const val::kind kind = val::kind_of(-v->type); kind == val::none || kind == val::f64) return false;
    return out = val::of(v->len == w->len && !std::memcmp(v + 1, w + 1, size_t(v->len * tal_width(v)))), true;
}
// The same for loops, where most compare texts.
q_out only_match(q_out x, q_out y) {
    const auto is_text = [](const q_out& a) {
        return a.word >= val::boxed && reinterpret_cast<const tal_t*>(a.word)->type == TAL_CHARV;
    };
    // Two texts are compared directly, and any other pair takes the way of quick_match.
    if (!is_text(x) || !is_text(y)) return only_pair<quick_match>(x, y);
    const auto *v = reinterpret_cast<const tal_t*>(x.word), *w = reinterpret_cast<const tal_t*>(y.word);
    return {val::b8, same_text(chars_of(v), chars_of(w))};
}
// `0^x`
bool quick_fill(q_out x, q_out y, val& out) {
    if (y.word >= val::boxed && q_short_fill(x, y, out)) return true;
    x = look_at(x), y = look_at(y);
    // Both atoms must be of the same kind, long or float, as otherwise the result's type would
    // have to be worked out. 0^5 gives 5, and 0 in place of a null.
    if (x.word != y.word || (x.word != val::i64 && x.word != val::f64)) return false;
    const double real = std::bit_cast<double>(y.payload);
    const bool null = y.word == val::i64 ? y.payload == INT64_MIN : real != real;
    return out = val(null ? x : y), true;
}
// A variable or a constant is only looked at.
q_out borrowed(tal_t* x) {
    // A long without special attributes is given by value, everything else as the bare pointer. No
    // reference is taken, so x has to outlive the use of the result.
    if (x->type == -TAL_I64 && !(x->attrs & ~TAL_ATTR_NOREF)) return {val::i64, x->i64};
    return {uintptr_t(x), 0};
}

template <int N, bool Last = false> // `Last`: the arguments end with the call
q_out answer_of(tal_t* f, const q_op_row* row, tal_t** args) {
    // A pending interrupt counts as not plain, so that the slower way, which goes through the
    // usual application, gets to deal with it.
    bool plain = !tal_interrupted();
    for (int i = 0; i < N; ++i) plain = plain && is_plain(args[i]);
    if (__builtin_expect(!plain, 0)) return val((Last ? q_apply_last : q_apply_row)(f, row, args, N));
    ref answer = q_catch_full([&] {
        if constexpr (N == 1) return tal_fn_body1(f)(args[0]);
        else return tal_fn_body2(f)(args[0], args[1]);
    });
    // The direct call skips the usual application, so the same things have to be settled here: no
    // answer becomes a type error, errors pass through the debugger's filter, and an empty TAL_STR
    // becomes an empty list.
    if (__builtin_expect(!answer, 0)) answer = q_err(Q_ERR_TYPE);
    if (__builtin_expect(answer.failed(), 0)) return val(q_dbg_filter(std::move(answer), f, args, N));
    if (answer->type == TAL_STR && answer->len == 0) return val(tal_list_new(0));
    return q_unboxed(std::move(answer));
}
template <int N>
q_out answer_of(const q_node& self, tal_t** args) {
    // The node's own arguments end with this call, hence the true for Last, which selects
    // q_apply_last when the values aren't plain.
    q_works(self);
    return answer_of<N, true>(self.value, self.row, args);
}

template <int N>
q_out call_word(const q_node& self, tal_t** locals) {
    // These hold the arguments until the answer is made, while now has the bare pointers that the
    // function takes. The loop runs from the right, and i + 1 skips the head.
    ref args[N];
    tal_t* now[N];
    for (int i = N - 1; i >= 0; --i) {
        val v = q_run(*self.kids[i + 1], locals);
        if (__builtin_expect(v.failed(), 0)) return v;
        args[i] = std::move(v).box();
        now[i] = args[i];
    }
    return answer_of<N>(self, now);
}

} // namespace

q_out answer_of_word(tal_t* f, const q_op_row* row, tal_t** args, int n) {
    return n == 1 ? answer_of<1>(f, row, args) : answer_of<2>(f, row, args);
}

// A word written in q is the value of its name.
[[gnu::noinline]] static q_out call_by_name(const q_node& call, q_out* args, int n) {
    // The head is run without locals, so this is only for words whose head is a name and not a
    // local variable.
    const ref word = q_run(*call.kids[0], nullptr).box();
    return call_other(call, word, args, n);
}

// What remains to be done once x is known and the quick way has refused it. Without a value in the
// node the word is called by name; a unary function takes the direct way of answer_of, and any
// other value is applied with its row.
q_out finish_word(const q_node& call, val x) {
    if (__builtin_expect(!call.value, 0)) {
        q_out given = std::move(x);
        return call_by_name(call, &given, 1);
    }
    ref arg = std::move(x).box();
    tal_t* now[] = {arg};
    if (call.value->type == TAL_UNARY) return answer_of<1>(call, now);
    q_works(call);
    return q_unboxed(q_apply_row(call.value, call.row, now, 1));
}

namespace {

template <quick_word Quick>
q_out call_quick(const q_node& self, tal_t** locals) {
    const q_node& kid = *self.kids[1];
    val answer;
    // A constant or a local is only borrowed for the quick way, which saves a reference. It is
    // turned into an owned value just when the full function has to be called.
    if (kid.kind >= Q_RUN_CONST) {
        tal_t* x = kid.kind == Q_RUN_LOCAL ? locals[kid.slot] : kid.value;
        return Quick(borrowed(x), answer) ? std::move(answer) : val(finish_word(self, val::from(x)));
    }
    val x = q_run(kid, locals);
    if (__builtin_expect(x.failed(), 0)) return x;
    // The quick way merely looks at x, so x is still whole and can be moved into finish_word when
    // there is no quick answer.
    return Quick(x.look(), answer) ? std::move(answer) : val(finish_word(self, std::move(x)));
}

} // namespace

// Whether the call is `x,y` with a table of which only the call knows: the rows of y come behind its own.
static bool extends_table(const q_node& call, const tal_t* x) {
    return q_is_spent_table(x) && call.row && call.row->calls(q_join);
}

// The counterpart of finish_word for two arguments, with one case more: a table that nobody else
// holds may be extended in place by a join. The left side is moved into that join, since a second
// reference would stop it from being the only owner.
q_out finish_pair(const q_node& call, val x, val y) {
    if (__builtin_expect(!call.value, 0)) {
        q_out given[] = {std::move(x), std::move(y)};
        return call_by_name(call, given, 2);
    }
    ref left = std::move(x).box();
    const ref right = std::move(y).box();
    if (extends_table(call, left)) {
        ref longer = q_catch_full([&] { return q_join_grow(std::move(left), right); });
        if (!longer.failed()) return val(std::move(longer));
    }
    tal_t* args[] = {left, right};
    if (call.value->type == TAL_BINARY) return answer_of<2>(call, args);
    q_works(call);
    return q_unboxed(q_apply_row(call.value, call.row, args, 2));
}

namespace {

// The keys that `key d` names, where d is a variable and nothing has to be made for them.
tal_t* keys_at_hand(const q_node& n, tal_t** locals) {
    if (n.run != call_quick<quick_key>) return nullptr;
    const q_node& d = *n.kids[1];
    // Only a local or a global can be looked at without running anything; for other expressions
    // the usual way has to make the keys.
    tal_t* dict = d.kind == Q_RUN_LOCAL ? locals[d.slot] : d.run == global ? q_env_cell_get(&d.cell, d.name) : nullptr;
    return dict ? q_keys_of({uintptr_t(dict), 0}) : nullptr;
}

template <quick_pair Quick>
q_out call_quick_pair(const q_node& self, tal_t** locals) {
    if constexpr (Quick == quick_in) { // `x in key d`
        // The left side must be a constant or a local. Reading it runs no code, so nothing can
        // change the dictionary while its keys are only borrowed, and the order of the two sides
        // doesn't matter.
        const q_node& left = *self.kids[1];
        tal_t* keys = left.kind >= Q_RUN_CONST ? keys_at_hand(*self.kids[2], locals) : nullptr;
        val answer;
        if (keys &&
            quick_in(borrowed(left.kind == Q_RUN_LOCAL ? locals[left.slot] : left.value), {uintptr_t(keys), 0}, answer))
            return answer;
    }
    // The right side runs first, and if it fails the left one does not run at all. Both are looked
    // at for the quick answer and given away only when there is none.
    val y = q_run(*self.kids[2], locals);
    if (__builtin_expect(y.failed(), 0)) return y;
    val x = q_run(*self.kids[1], locals), answer;
    if (__builtin_expect(x.failed(), 0)) return x;
    return Quick(x.look(), y.look(), answer) ? std::move(answer) : val(finish_pair(self, std::move(x), std::move(y)));
}

bool quick_lookup(q_out x, q_out y, val& out) {
    // The maker finds an empty room here and so has to make a new table; used as a maker in loops
    // it gets the room of the last turn.
    ref table;
    return q_short_lookup(x, y, table) && (out = val(std::move(table)), true);
}

// Fills a row from one quick function, so that the node's way and the loops' way can't drift
// apart. Words with a different function for loops, such as in, are written out in the table
// instead.
template <quick_pair Quick>
constexpr auto pair_row(std::string_view word, q_short_maker make = nullptr) {
    return quick_row<q_quick_pair>{word, call_quick_pair<Quick>, only_pair<Quick>, make};
}
// The position of a row is what a node keeps as its word, and the empty first row stands for none.
// As quick_places_of finds rows by name, their order is free except for that first one.
constexpr quick_row<q_quick_pair> quick_pairs[] = { // by their names
    {},
    pair_row<q_bin_number>("bin"),
    pair_row<quick_dict>("!"),
    pair_row<quick_find>("?"),
    {"in", call_quick_pair<quick_in>, only_in},
    pair_row<quick_cast>("$", short_pad),
    {"~", call_quick_pair<quick_match>, only_match},
    pair_row<quick_within>("within"),
    pair_row<quick_power>("xexp"),
    {"xbar", call_quick_pair<quick_bucket>, only_bucket},
    pair_row<quick_take>("#", q_short_take),
    pair_row<quick_drop>("_", q_short_drop),
    pair_row<quick_join>(","),
    pair_row<quick_fill>("^"),
    pair_row<quick_apart>("vs"),
    pair_row<quick_together>("sv"),
    pair_row<quick_search>("ss"),
    pair_row<quick_insert>("insert"),
    pair_row<quick_upsert>("upsert"),
    pair_row<quick_lookup>("lj", q_short_lookup),
    pair_row<quick_set>("set"),
    pair_row<quick_at>("@"),
    pair_row<quick_at_path>("."),
    pair_row<quick_like>("like")};

template <quick_word Quick>
constexpr auto word_row(std::string_view word, q_short_maker make = nullptr) {
    return quick_row<q_quick_word>{word, call_quick<Quick>, only_word<Quick>, make};
}
// Built like the table of pairs. The names are those of a row's monadic form, so a word that is
// called something else in q must stand here under its inner name.
constexpr quick_row<q_quick_word> quick_words[] = { // by their inner names
    {},
    word_row<quick_not>("not"),
    word_row<quick_neg>("neg", short_signed<true>),
    word_row<quick_null>("nil?"),
    word_row<quick_abs>("abs", short_signed<false>),
    word_row<quick_sqrt>("sqrt"),
    {"count", call_quick<quick_count>, only_count},
    {"first", call_quick<of_values<quick_end<false>>>, only_end<false>, short_end<false>},
    {"last", call_quick<of_values<quick_end<true>>>, only_end<true>, short_end<true>},
    word_row<quick_floor>("floor"),
    word_row<quick_key>("key"),
    word_row<quick_til>("til", short_til),
    word_row<quick_string>("string", short_string),
    word_row<quick_type>("type"),
    word_row<quick_value>("value"),
    word_row<quick_upper>("upper", short_upper),
    word_row<quick_lower>("lower", short_lower),
    word_row<quick_trim>("trim"),
    word_row<quick_ltrim>("ltrim"),
    word_row<quick_rtrim>("rtrim"),
    word_row<quick_enlist>("enlist"),
    word_row<quick_real<exponential>>("exp"),
    word_row<quick_real<logarithm>>("log"),
    word_row<quick_real<sine>>("sin"),
    word_row<quick_real<cosine>>("cos"),
    word_row<quick_signum>("signum"),
    word_row<quick_ceiling>("ceiling"),
    word_row<of_values<q_short_sum>>("sum"),
    word_row<of_values<q_short_max>>("max"),
    word_row<of_values<q_short_min>>("min"),
    word_row<quick_where>("where", q_short_where),
    word_row<q_short_grade<false>>("iasc"),
    word_row<q_short_grade<true>>("idesc"),
    word_row<quick_distinct>("distinct"),
    word_row<q_short_raze>("raze"),
    word_row<q_short_flip>("flip"),
    word_row<q_short_reverse>("reverse")};

// That of a call which still runs as it says; the first one, which has nothing, for all others.
template <class Quick, size_t N>
const quick_row<Quick>& row_of(const q_node& n, const quick_row<Quick> (&rows)[N]) {
    // A node's word alone isn't enough, as its run may have been replaced since, and the number
    // might belong to the other table. Comparing run settles both.
    return rows[n.word < N && rows[n.word].run == n.run ? n.word : 0];
}

// The quick rows that a word has, with one argument and with two.
struct quick_places {
    uint8_t one = 0, two = 0;
};
quick_places quick_places_of(const q_op_row* word) {
    // Built once, at the first call, with one entry for each row of q_word_rows in the same order.
    // Later calls find theirs by the row's position.
    static const std::vector<quick_places> all = [] {
        std::vector<quick_places> made;
        const auto place = [](const auto& rows, const char* name) {
            using row = std::decay_t<decltype(rows[0])>;
            // A form without a name becomes an empty text, which matches the empty first row and
            // so gives 0, the same as a name that isn't found.
            const auto* const known = std::ranges::find(rows, std::string_view(name ? name : ""), &row::word);
            return uint8_t(known == std::end(rows) ? 0 : known - rows);
        };
        for (const q_op_row& row : q_word_rows)
            made.push_back({place(quick_words, row.monadic.name), place(quick_pairs, row.name)});
        return made;
    }();
    // The argument must point into q_word_rows itself, as its distance from the start is the
    // index; a copy of a row would not do.
    return all[size_t(word - q_word_rows.data())];
}

} // namespace

const q_op_row* word_in_q(const q_node& call) {
    const q_node& head = *call.kids[0];
    const int n = call.count - 1;
    const q_op_row* row = nullptr;
    const bool whole = call.run == apply || call.run == sort_of_sorted; // steps have few rows, and sort them twice
    if (whole && q_carrier(call.value) == Q_LAMBDA) row = call.row;
    else if (call.by_head && head.run == global) row = q_registry_row(head.name);
    // The word must give the same answer each time and have a plain function for this number of
    // arguments. For more than two there is none.
    const bool quick = row && row->deterministic && (n == 1 ? bool(row->monadic.plain1) : n == 2 && row->dyadic.plain2);
    return quick ? row : nullptr;
}
// `asc x` and `desc x` of a few texts or other items, or of a dictionary by what it has under its keys.
static q_out in_order(q_sorts way, tal_t* x) {
    const q_out whole{uintptr_t(x), 0};
    tal_t* const keys = q_keys_of(whole);
    const q_out items = keys ? q_out{uintptr_t(values_of(whole)), 0} : whole;
    auto* const list = reinterpret_cast<tal_t*>(items.word);
    // What isn't a dictionary has to be a general list here. Empty ones and those longer than
    // few_items are left to the text.
    if ((!keys && x->type != TAL_LIST) || !list->len || list->len > few_items) return {};
    const bool up = way == q_sorts::upwards;
    val order, sorted, k;
    // The order is worked out once and then used for the items and the keys alike. With the keys
    // a, b, c and the values 3 1 2, going up, it is 1 2 0: the values become 1 2 3 and the keys b,
    // c, a.
    if (!(up ? q_short_grade<false>(items, order) : q_short_grade<true>(items, order)))
        order = val(up ? q_iasc(list) : q_idesc(list));
    if (order.failed() || !q_short_at(items, order.look(), sorted)) return {};
    ref made = std::move(sorted).box();
    // Only the upward order earns the sorted attribute.
    if (up && !made.failed()) made = q_attr_stamp_sorted(made);
    if (made.failed() || (keys && !q_short_at({uintptr_t(keys), 0}, order.look(), k))) return {};
    if (keys) made = tal_dict_new(std::move(k).box(), std::move(made));
    return made.failed() ? val() : val(std::move(made));
}
// What its quick way says; nothing where the text has to run.
static q_out quick_answer(const q_op_row* word, tal_t** args, int n) {
    if (n == 1 && word->monadic.sorts != q_sorts::no && args[0] && !is_plain(args[0]))
        return in_order(word->monadic.sorts, args[0]);
    // Some words accept a table on the right. It is left out of the test for plain values by
    // ending the range one argument earlier.
    const bool of_table = n == 2 && word->dyadic.of_table && args[1] && args[1]->type == TAL_TABLE;
    if (!std::all_of(args, args + n - of_table, is_plain)) return {};
    ref answer =
        q_catch_full([&] { return n == 1 ? word->monadic.plain1(args[0]) : word->dyadic.plain2(args[0], args[1]); });
    // An error counts as no answer too: the text then runs and reports it in its own way.
    return answer && !answer.failed() ? q_out(q_unboxed(std::move(answer))) : q_out{};
}
// Its code; null for a function of that name, which a namespace may have.
static const q_code* code_in_q(const q_node& call) {
    const q_node& head = *call.kids[0];
    const tal_t* f = call.value ? call.value : q_env_cell_get(&head.cell, head.name);
    const tal_t* lowered = q_carrier(f) == Q_LAMBDA ? q_lambda_lowered(f) : nullptr;
    const q_code* code = lowered ? q_code_of(lowered) : nullptr;
    // A first statement that runs plainly marks a definition that has a quick way. A user's
    // function under the same name lacks it, and its text must run.
    return code && code->statements[0]->run == plainly ? code : nullptr;
}
static q_out answer_plainly(const q_node& call, const q_op_row* word, tal_t** args) {
    return code_in_q(call) ? quick_answer(word, args, call.count - 1) : q_out{};
}

q_out name_of_two(q_out x, q_out y) {
    if (x.word != val::sym || y.word != val::sym) return {};
    return q_catch_full([&] { return val::of_sym(q_join_names(x.payload, y.payload)); });
}

q_quick_word quick_way_of(const q_op_row* word) {
    if (word->name == std::string_view("any")) return only_word<of_values<q_short_any>>;
    return word->name == std::string_view("all") ? only_word<of_values<q_short_all>> : nullptr;
}
// A number below x, or an item of a vector.
static q_out draw_one(q_out x) {
    // Zero and negative longs don't qualify, as a number below them can't be drawn.
    if (x.word == val::i64 && x.payload > 0) return val::of(int64_t(tal_rand_below(uint64_t(x.payload))));
    const double limit = x.word == val::f64 ? std::bit_cast<double>(x.payload) : -1;
    // Rounding could make the product equal to the limit, so the result is held at the next float
    // below it. A limit of 0 gives 0, and a NaN has failed the comparison.
    if (limit >= 0) return val::of(std::min(tal_rand().part_of(limit), std::nextafter(limit, 0.)));
    const tal_t* const v = q_plain_vector(x);
    if (!v || !v->len) return {};
    return on_registers::other_item({const_cast<tal_t*>(v), int64_t(tal_rand_below(uint64_t(v->len)))});
}
q_quick_word drawing_way_of(const q_op_row* word) {
    return word->name == std::string_view("rand") ? draw_one : nullptr;
}
q_quick_word quick_word_in_q(const q_node& call) {
    if (q_is_builtin(call.value)) return nullptr;
    const q_node& head = *call.kids[0];
    const tal_t* const f = call.value ? call.value : q_env_cell_get(&head.cell, head.name);
    const q_code* const code = f && f->type == TAL_QFN ? q_known_code(f) : nullptr;
    return code ? code->quick : nullptr;
}

q_quick_pair quick_fold_of(const q_node& call) {
    // The argument must itself be a quick operation of two, as in sum x*y, so that both can run in
    // one pass without making the vector between them.
    if (call.count != 2 || call.kids[1]->flags || !q_quick_of(*call.kids[1])) return nullptr;
    const q_op_row* const in_q = word_in_q(call);
    const bool built_in = !in_q && call.row && q_is_builtin(call.value);
    // The name comes from the word's row when it is written in q and from the monadic form when it
    // is built in. Without either there is no fold.
    const char* const name = in_q ? in_q->name : built_in ? call.row->monadic.name : nullptr;
    return name ? q_short_fold_of(name, *call.kids[1]->row->dyadic.op) : nullptr;
}

bool calls_word(const q_node& call) {
    return quick_word_of(call) || quick_pair_of(call) || call.run == call_word<1> || call.run == call_word<2>;
}

// `prev x` and `next x`, unless the names mean something else when it runs.
static bool moves_items(const q_node& call) {
    if (call.value || call.count != 2 || !call.kids || call.kids[0]->run != global) return false;
    return q_distance_of(q_env_dotq(call.kids[0]->name));
}
static q_out moved(const q_node& call, tal_t* x) {
    const q_node& head = *call.kids[0];
    const tal_t* f = q_env_cell_get(&head.cell, head.name);
    // The distance is 0 when the name now holds another function, and then there is no answer
    // here.
    const int64_t by = q_distance_of(f);
    if (!by) return {};
    if (val out; q_short_shift(by, {uintptr_t(x), 0}, out)) return out;
    const ref distance = tal_i64(by);
    // The word is a projection, so its inner function is called directly with the distance and x.
    ref answer =
        distance.failed() ? ref() : q_catch_full([&] { return tal_fn_body2(q_slot(f, Q_PROJ_FN))(distance, x); });
    return answer && !answer.failed() ? q_out(q_unboxed(std::move(answer))) : q_out{};
}

// Those that evaluate a text, or by a number do what is none of a word's matter, are not among them.
static bool only_looks(const q_node& call) {
    // The first letter is a cheap filter: the three names excluded at the end begin with v or d,
    // so other words are settled without comparing texts.
    const char* text = call.row->form(call.count - 1).name;
    if (!call.row->deterministic || (*text != 'v' && *text != 'd'))
        return call.row->deterministic; // loops ask each time
    const std::string_view name = text;
    return name != "value" && name != "view" && name != "dict";
}
// `insert` changes what others see, and `value` may evaluate a text.
static bool acts(const q_node& call) {
    return call.run == call_quick<quick_value> || (call.row && call.row->side_effect && quick_pair_of(call));
}
bool is_repeatable(const q_node& call) { // the quick ones do nothing else for what they are quick with
    // This must come first, as value and insert also have quick ways and would pass the next test.
    if (acts(call)) return false;
    if (quick_word_of(call) || quick_pair_of(call) || word_in_q(call) || moves_items(call)) return true;
    return call.run == (call.count == 2 ? call_word<1> : call_word<2>)&&only_looks(call);
}

bool only_looks_at_arguments(const q_node& call) {
    if (moves_items(call)) return true;
    // A function that takes special care of its calls is no candidate: the value has to be a plain
    // unary or binary built-in whose form may run on any thread.
    const bool few = call.value && (call.value->type == TAL_UNARY || call.value->type == TAL_BINARY);
    return few && q_is_builtin(call.value) && call.row->form(call.count - 1).any_thread && only_looks(call);
}
// Asked when the call runs, since a name may have been given another function since the node was
// made. For prev and next a distance other than 0 says that they are still themselves.
bool only_looks_now(const q_node& call) {
    if (q_is_builtin(call.value)) return only_looks(call);
    if (moves_items(call)) return q_distance_of(q_env_cell_get(&call.kids[0]->cell, call.kids[0]->name));
    return code_in_q(call);
}
// Whether the word's function takes the arguments as they are: plain values, and mostly lists.
static bool takes_all(const q_node& call, tal_t* const* args) {
    // A word whose form has the direct spread goes through general lists itself, so these are
    // accepted too. For others a list would first have to be taken apart.
    const bool lists = call.row->form(call.count - 1).spread == q_spread::direct;
    return std::all_of(args, args + call.count - 1,
                       [lists](const tal_t* x) { return is_plain(x) || (lists && x && x->type == TAL_LIST); });
}
q_out answer_looking(const q_node& call, tal_t* const* args) {
    tal_t* const f = call.value;
    const int n = call.count - 1;
    // Without a value the call is taken for prev or next. Callers should therefore have asked
    // only_looks_at_arguments before.
    if (!f) return is_plain(args[0]) ? moved(call, args[0]) : q_out{};
    if (!takes_all(call, args)) return {};
    ref answer = q_catch_full([&] { return n == 1 ? tal_fn_body1(f)(args[0]) : tal_fn_body2(f)(args[0], args[1]); });
    // A missing answer, an error or a TAL_STR gives nothing, and the caller has to run the call in
    // the usual way.
    const bool proper = answer && !answer.failed() && answer->type != TAL_STR;
    return proper ? q_out(q_unboxed(std::move(answer))) : q_out{};
}

q_out answer_alone(const q_node& call, tal_t** args) {
    const int n = call.count - 1;
    // Words written in q go through their plain function, provided that the name still leads to
    // their own code.
    if (!q_is_builtin(call.value)) return answer_plainly(call, word_in_q(call), args);
    if (!only_looks(call) || !takes_all(call, args)) return {};
    ref answer = q_catch_full([&] { return q_call_native(call.value, args, n); });
    if (!answer || answer.failed()) return {};
    // The same exchange as in answer_of, so that both ways give the same value for an empty
    // answer.
    if (answer->type == TAL_STR && answer->len == 0) return val(tal_list_new(0));
    return q_unboxed(std::move(answer));
}

q_quick_word quick_word_of(const q_node& call) { return row_of(call, quick_words).quick; }
q_quick_pair quick_pair_of(const q_node& call) {
    const bool casts = call.run == call_quick_pair<quick_cast> && call.kids && call.kids[1]->kind == Q_RUN_CONST;
    // A constant on the left fixes the type of the cast, so a function for just that type may be
    // found once instead of being chosen in each turn. If there is none, the row's general one
    // serves.
    const q_quick_pair cast = casts ? quick_cast_to(look_at(call.kids[1]->value)) : nullptr;
    return cast ? cast : row_of(call, quick_pairs).quick;
}

q_short_maker short_maker_of(const q_node& call) {
    const q_short_maker one = row_of(call, quick_words).make, make = one ? one : row_of(call, quick_pairs).make;
    // The maker for $ only pads texts, which needs a constant long as the width. All other makers
    // pass this test untouched.
    const bool pads = make != short_pad || (call.kids[1]->kind == Q_RUN_CONST && call.kids[1]->value->type == -TAL_I64);
    return pads ? make : nullptr; // other casts make atoms, mostly
}

q_out plainly(const q_node& self, tal_t** locals) {
    // The arguments of the definition are its first locals, so the array of locals serves as the
    // array of arguments. Without a quick answer the node that was wrapped runs the text.
    const q_out answer = quick_answer(self.row, locals, self.row->monadic.plain1 ? 1 : 2);
    return answer.word ? answer : q_out(q_run(*self.kids[0], locals));
}

bool takes_plain_values(const q_node& call) {
    const tal_t* f = call.value;
    const int n = call.count - 1;
    if (!call.row || n > 2 || f->type != (n == 1 ? TAL_UNARY : TAL_BINARY)) return false;
    // Functions with special or restricted calls, and those that an iterator has changed, need the
    // full application and can't be called by their bare body.
    const bool plain = !(f->attrs & (TAL_FN_SPECIAL | TAL_FN_RESTRICTED)) && call.row->iterator == Q_NO_ITER;
    return plain && call.row->form(n).kind == Q_FORM_NATIVE;
}

// Gives a call of a built-in word its fastest node function, going from quick rows to a direct
// call. If nothing fits, run stays as it was. Wherever a quick row is used, word is set together
// with run, as row_of believes the one only when the other agrees.
void call_directly(q_node& call, int n) {
    const tal_t* f = call.value;
    const quick_places quick = call.row ? quick_places_of(call.row) : quick_places{};
    // The value has to be the registry's own function for this row; with another one the quick row
    // could answer for the wrong function.
    if (quick.two && n == 2 && f == q_registry_row_value(call.row, 2)) {
        call.run = quick_pairs[call.word = quick.two].run;
        return;
    }
    if (quick.one && n == 1 && f == q_registry_list_value()) call.run = quick_words[call.word = quick.one].run;
    if (!takes_plain_values(call)) return;
    const bool only_looks = quick.one && quick_words[quick.one].word == "type"; // while `x@y` may do anything
    // Words with side effects keep the general way, with the one exception of type on a single
    // argument.
    if (call.row->side_effect && !(n == 1 && only_looks)) return;
    call.run = n == 1 ? call_word<1> : call_word<2>;
    if (n == 1 && quick.one) call.run = quick_words[call.word = quick.one].run;
}

} // namespace run
