/*
 * Indexes, joins, razes, flips, reverses and searches small vectors, lists and dictionaries, and
 * runs short iterators over them. The q_short_ functions check the shape of their operands first
 * and return false for what they do not take; `out` counts just after true, as some write it
 * before they give up. Two limits recur: few_items sizes the arrays on the stack, and long_texts
 * bounds lists of separate objects. Results made of separate objects go through gathered or
 * each_place, which settle whether they become one vector or stay a list. Items are shared by
 * reference count, not copied.
 */
#include "qlang/run/short_lists.h"

#include <algorithm>
#include <cstring>

#include "ops/items/few_bytes.h"
#include "ops/rows/texts.h"
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/number_rounds.h"
#include "qlang/run/register_items.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace {

// Null unless x is a general list without attributes that has 1 to few_items items. Callers rely
// on both ends: they read item 0 without a look at the length, and keep the items in arrays of
// few_items.
tal_t* short_list(const val_out& x) {
    auto* list = reinterpret_cast<tal_t*>(x.word);
    const bool plain = x.word >= val::boxed && list->type == TAL_LIST && !list->attrs;
    return plain && list->len && list->len <= few_items ? list : nullptr;
}

// Atoms have negative types, which as uint8_t lie above TAL_TIME (-7 becomes 249), so one
// comparison turns them away and leaves vectors and general lists.
bool is_vector(const tal_t* v) { return v && uint8_t(v->type) <= TAL_TIME; }

// The items of a vector at places, and `missing` for those that are not there; empty where one is not, and that is nothing.
ref items_at(const tal_t* v, const int64_t* places, int64_t n, const val_out& missing = {}) {
    ref made = tal_vec_like(v, n);
    if (made.failed()) return {};
    const bool there = with_width(tal_width(v), [&]<class Item>(type_tag<Item>) {
        const auto* from = tal_data<Item>(v);
        auto* to = reinterpret_cast<Item*>(made.get() + 1);
        for (int64_t i = 0; i < n; ++i) {
            // As unsigned numbers, negative places are beyond the length too: -1, which
            // q_short_entries stores for a key that is not there, takes the missing value here.
            if (uint64_t(places[i]) < uint64_t(v->len)) to[i] = from[places[i]];
            else if (!missing.word) return false;
            else if constexpr (std::is_integral_v<Item>) to[i] = Item(missing.payload);
        }
        return true;
    });
    // The mark says that nulls may be there, so it is set as soon as a missing value was on offer,
    // whether or not one was written.
    if (missing.word || tal_may_have_nulls(v)) made->attrs |= TAL_ATTR_HAS_NULLS;
    return there ? std::move(made) : ref();
}
// Whether such items lie in a list whatever stands beside them: one is a vector or list, or there are numbers, letters or
// names of two kinds.
bool lie_apart(tal_t* const* items, int64_t n) {
    // Anything but an atom has no kind here, so vectors and lists count through is_vector alone
    // and never through a difference of kinds.
    const auto kind_of = [](const tal_t* x) { return x->type < 0 ? uintptr_t(val::kind_of(x->type)) : val::none; };
    bool apart = false;
    for (int64_t i = 0; i < n; ++i) {
        // The loop goes on once `apart` is known, since a null item further along still has to
        // make the answer false.
        if (!items[i]) return false;
        apart = apart || is_vector(items[i]) ||
                (kind_of(items[i]) && kind_of(items[0]) && kind_of(items[i]) != kind_of(items[0]));
    }
    return apart;
}
// Items of a list as a value of their own.
ref gathered(tal_t* const* items, int64_t n) {
    // Items that lie apart can't form a vector, so they are shared into a list at once; for the
    // others q_collect finds the form. lie_apart is false when an item is null, so the search for
    // null below sees that case and gives an empty ref.
    if (lie_apart(items, n)) return q_short_list(n, [items](int64_t i) { return share(items[i]); });
    return std::find(items, items + n, nullptr) == items + n ? q_catch_full([&] { return q_collect(items, n); })
                                                             : ref();
}
// The array holds few_items, so callers keep n within that. A place outside the list gives an
// empty ref, not a null item, and so the whole pick is refused.
ref parts_at(tal_t* list, const int64_t* places, int64_t n) {
    tal_t* items[few_items];
    if (list->attrs || n >= long_texts) return {};
    for (int64_t i = 0; i < n; ++i) {
        if (uint64_t(places[i]) >= uint64_t(list->len)) return {};
        items[i] = tal_items(list)[places[i]];
    }
    return gathered(items, n);
}

} // namespace

// Writes the items of x at the long places i into `room`, over the vector that is already there
// where possible, so that a loop need not allocate each time round.
bool q_short_pick(const val_out& x, const val_out& i, ref& room) {
    const tal_t *const v = q_plain_vector(x), *const places = reinterpret_cast<const tal_t*>(i.word);
    if (!v || i.word < val::boxed || !is_plain_of(places, TAL_I64)) return false;
    const int64_t n = places->len, *const at = reinterpret_cast<const int64_t*>(places + 1);
    if (uint64_t(n) > uint64_t(few_items)) return false;
    // All places are checked before anything is written, so a place outside v leaves the contents
    // of `room` as they were.
    bool beyond = false;
    for (int64_t k = 0; k < n; ++k) beyond |= uint64_t(at[k]) >= uint64_t(v->len);
    if (beyond) return false;
    tal_t* const old = room;
    // The old vector may be written over if it is neither v nor places, since both are still read
    // while the items are copied.
    const bool spare = old && old != v && old != places, wide = tal_width(v) == 8;
    // The quick way needs the same type and length and no other holder (rc of 1); anyone else who
    // held the vector would see it change.
    if (spare && wide && old->len == n && old->rc == 1 && is_plain_of(old, v->type)) { // as in most loops
        for (int64_t k = 0; k < n; ++k)
            reinterpret_cast<int64_t*>(old + 1)[k] = reinterpret_cast<const int64_t*>(v + 1)[at[k]];
        if (v->attrs) q_set_kind(old, v->type, v->attrs);
        return true;
    }
    // Otherwise q_items_over gets the room, and the old vector to use again if it is spare and
    // q_gives_way agrees for n items of this width.
    q_items_over made(room, v->type, n, spare && q_gives_way(old, n * tal_width(v)));
    if (made.failed()) return false;
    with_width(tal_width(v), [&]<class Item>(type_tag<Item>) {
        Item* const to = made.items<Item>();
        for (int64_t k = 0; k < n; ++k) to[k] = reinterpret_cast<const Item*>(v + 1)[at[k]];
    });
    return made.done(v->attrs);
}

// Indexes a vector, names, a list or a dictionary by a vector of longs, or by a list of such
// vectors, which gives one part for each. A single atom as index is refused.
bool q_short_at(const val_out& x, const val_out& i, val& out) {
    auto* const list = reinterpret_cast<tal_t*>(x.word);
    if (x.word < val::boxed) return false;
    if (list->type == TAL_DICT) return q_short_entries(x, i, out);
    const tal_t* const v = list->type == TAL_SYM ? q_plain_names(x) : q_plain_vector(x);
    if (!v && list->type != TAL_LIST) return false;
    const auto* const index = reinterpret_cast<const tal_t*>(i.word);
    // No index or an empty one picks nothing: the answer is an empty vector like v, or the shared
    // empty list where x is a general list.
    if (q_is_nothing(i) || (i.word >= val::boxed && is_plain_of(index, TAL_I64) && !index->len))
        return out = val(v ? tal_vec_like(v, 0) : share(&q_empty_list)), !out.failed();
    const auto at = [&](const val_out& index) {
        const tal_t* const places = q_plain_vector(index);
        // The bound on the length lets parts_at use its array of few_items; an empty ref says that
        // this index is not one for here.
        if (!places || places->type != TAL_I64 || !places->len || places->len > few_items) return ref();
        const auto* all = tal_data<int64_t>(places);
        return v ? items_at(v, all, places->len) : parts_at(list, all, places->len);
    };
    ref made;
    if (tal_t* const several = short_list(i)) {
        if (several->len >= long_texts) return false;
        made = tal_list_new(several->len);
        for (int64_t k = 0; k < several->len && !made.failed(); ++k) {
            ref part = at({uintptr_t(tal_items(several)[k]), 0});
            if (!part || part.failed()) return false;
            // `len` grows as each part arrives, so if a later part is refused, `made` is released
            // with just the parts it has.
            tal_items(made)[made->len++] = part.detach();
        }
    } else {
        made = at(i);
    }
    return made && !made.failed() && (out = val(std::move(made)), true);
}

// Takes n items from place `from` on and starts over at the end: with three items, from 2 and n 4,
// the places are 2 0 1 2. `from` must lie within the list, as it is read without a check.
bool q_short_items(tal_t* list, int64_t from, int64_t n, val& out) {
    tal_t* items[few_items];
    if (list->attrs || !list->len || n < 1 || n >= std::min(few_items, long_texts)) return false;
    // The next place is wrapped by a comparison, which suffices since it moves by one at a time.
    for (int64_t i = 0; i < n; ++i) items[i] = tal_items(list)[from], from = from + 1 == list->len ? 0 : from + 1;
    ref all = gathered(items, n);
    return all && !all.failed() && (out = val(std::move(all)), true);
}

// The values of a dictionary at places, of which some may be those of keys that it lacks.
static ref values_at(const tal_t* dict, const int64_t* places, int64_t n, bool lacks) {
    tal_t* const values = tal_items(dict)[1];
    // General lists are handled here if every key was found. With a key lacking they fall to the
    // last line, which takes typed vectors alone, and give an empty ref.
    if (values->type == TAL_LIST && !lacks) {
        tal_t* items[few_items];
        std::transform(places, places + n, items, [values](int64_t at) { return tal_items(values)[at]; });
        if (std::find(items, items + n, nullptr) != items + n) return {};
        return q_catch_full([&] { return q_collect(items, n); });
    }
    const val_out missing = lacks ? q_missing_of(dict) : val_out{};
    return values->type > 0 && values->type <= TAL_TIME ? items_at(values, places, n, missing) : ref();
}

// Looks up several keys at once. First each key becomes a place among the known keys, negative
// where it lacks, then values_at picks by these places. Both key vectors must have the same type,
// and at least one key must be sought.
bool q_short_entries(val_out dict, val_out keys, val& out) {
    const auto* sought = reinterpret_cast<const tal_t*>(keys.word);
    tal_t* const known = q_keys_of(dict);
    if (!known || keys.word < val::boxed || known->type != sought->type || known->type <= 0) return false;
    if (known->type > TAL_TIME || !sought->len || sought->len > few_items) return false;
    int64_t places[few_items];
    bool lacks = false;
    // Letters are sought as bytes in one run of text, without making an item of each.
    if (known->type == TAL_CHARV && known->len <= few_items) {
        const std::string_view letters = chars_of(known), wanted = chars_of(sought);
        for (size_t i = 0; i < wanted.size(); ++i) {
            places[i] = int64_t(find_byte(letters, wanted[i])); // -1 without it
            lacks |= places[i] < 0;
        }
    } else {
        for (int64_t i = 0; i < sought->len; ++i) {
            const val_out key = on_registers::other_item({const_cast<tal_t*>(sought), i});
            // -1 stands for a key that is not there, which the missing value can fill; anything
            // lower means that the key could not be looked up, and ends the whole attempt.
            places[i] = key.word ? q_entry_of(known, key) : -2;
            if (places[i] < -1) return false;
            lacks |= places[i] < 0;
        }
    }
    ref all = values_at(reinterpret_cast<const tal_t*>(dict.word), places, sought->len, lacks);
    return all && !all.failed() && (out = val(std::move(all)), true);
}

// Makes a dictionary of the given names and what `dict` has under them, with the missing value for
// unknown names. The order and any repeats are those of `names`, as that vector itself is shared
// as the new keys.
bool q_short_take_names(val_out names, val_out dict, val& out) {
    auto* const wanted = reinterpret_cast<tal_t*>(names.word);
    val values;
    if (dict.word < val::boxed || names.word < val::boxed || wanted->type != TAL_SYM || tal_is_slice(wanted))
        return false;
    if (reinterpret_cast<const tal_t*>(dict.word)->attrs || !q_short_entries(dict, names, values)) return false;
    return out = val(tal_dict_new(share(wanted), std::move(values).box())), !out.failed();
}

// Marks the keys that go, then builds new keys and values from the places that are left. These are
// collected in rising order, so the remaining entries keep their order, and names that are no key
// change nothing.
bool q_short_drop_names(val_out names, val_out dict, val& out) {
    const auto* const d = reinterpret_cast<const tal_t*>(dict.word);
    tal_t* const known = q_keys_of(dict);
    // Not negative for a single name; otherwise `names` must be a vector of names, and the loop
    // below goes through it.
    const int64_t one = q_name_of(names);
    const auto* const gone = reinterpret_cast<const tal_t*>(names.word);
    if (one < 0 && (names.word < val::boxed || gone->type != TAL_SYM)) return false;
    if (!known || known->type != TAL_SYM || known->len > few_items || d->attrs) return false;
    // Keys with any attribute besides possible nulls and the width of names are refused, as those
    // marks might not hold for what is left.
    if (known->attrs & ~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH)) return false;
    bool goes[few_items] = {}; // of equal names the first one
    const auto drop = [&](int64_t name) {
        if (const int64_t at = tal_keys_find(known, name); at >= 0) goes[at] = true;
    };
    if (one >= 0) drop(one);
    for (int64_t i = 0; one < 0 && i < gone->len; ++i) drop(tal_sym_at(gone, i));
    int64_t places[few_items];
    int64_t n = 0;
    for (int64_t i = 0; i < known->len; ++i)
        if (!goes[i]) places[n++] = i;
    if (!n) return false;
    // Nothing was dropped, so the dictionary itself is the answer and no copy is made.
    if (n == known->len) return out = val(share(const_cast<tal_t*>(d))), true;
    // The same places pick from both sides, which keeps each key beside its value; `values` is not
    // tried if the keys were refused.
    ref keys = items_at(known, places, n), values = keys ? values_at(d, places, n, false) : ref();
    return values && !values.failed() && (out = val(tal_dict_new(std::move(keys), std::move(values))), !out.failed());
}

namespace {

// What f answers for each place, where those are numbers or letters of one kind.
template <class F>
bool each_number(int64_t n, val& out, F&& f) {
    ref all;
    for (int64_t i = 0; i < n; ++i) {
        const val made = f(i);
        if (made.is_boxed() || made.is(val::none)) return false;
        // The first answer sets the type of the vector. A later one that does not fit it gives
        // false, and each_place then tries another form.
        if (!i) all = tal_vec_new(int8_t(-made.type()), n);
        if (!takes_behind(all, made.look())) return false;
        write_behind(all, made.look());
    }
    return out = val(std::move(all)), true;
}
// The same where they are texts or other vectors, which lie apart in a list. The first one is there already.
template <class F>
bool each_vector(int64_t n, val first, val& out, F&& f) {
    ref all = tal_list_new(n);
    for (int64_t i = 0; i < n && !all.failed(); ++i) {
        // The first answer is moved in, which spares one call of f but leaves the caller without
        // it if a later one does not fit.
        val made = i ? f(i) : std::move(first);
        if (!made.is_boxed() || made.type() < TAL_LIST || made.type() > TAL_TIME) return false;
        tal_items(all)[all->len++] = std::move(made).box().detach();
    }
    return !all.failed() && (out = val(std::move(all)), true);
}
// The same for all answers; f only looks at things, and may be asked again.
template <class F>
bool each_place(int64_t n, val& out, F&& f) {
    if (n < 1 || n > few_items) return false;
    val made = f(0);
    if (!made.is_boxed() && !made.is(val::none) && each_number(n, out, f)) return true;
    if (made.is_boxed() && n < long_texts) {
        if (each_vector(n, std::move(made), out, f)) return true;
        // each_vector has taken the first answer, so it is made again; the loop below uses it for
        // place 0.
        made = f(0);
    }
    q_results all(n);
    for (int64_t i = 0; i < n; ++i) {
        if (i) made = f(i);
        if (made.is(val::none) || !all.add(std::move(made))) return false;
    }
    out = val(all.done());
    return !out.failed();
}
tal_t* items_of(const val_out& x) {
    auto* const v = reinterpret_cast<tal_t*>(x.word);
    return x.word >= val::boxed && is_collection(v) ? v : nullptr;
}

} // namespace

// An item that can't be read becomes none, on which each_place gives up; an empty list is refused
// there as well.
bool q_short_each(q_quick_word f, const val_out& x, val& out) {
    tal_t* const list = items_of(x);
    return list && each_place(list->len, out, [&](int64_t i) {
               const val_out item = on_registers::other_item({list, i});
               return item.word ? val(f(item)) : val();
           });
}

// Whether it can answer here: a word, arithmetic, or what an iterator makes of such, as in `x,/:\:y`.
bool q_is_short_function(const tal_t* f) {
    // Goes inward through the derived functions until it meets a built-in word or a lambda.
    // `,/:\:` takes two steps, from `\:` to `/:` to the word `,`. A lambda counts if its code for
    // two arguments has `computes`.
    if (q_is_builtin(f)) return true;
    if (q_carrier(f) != Q_DERIVED || q_fn_is_restricted(f)) return false;
    const tal_t* const inner = q_slot(f, Q_DERIV_FN);
    const q_code* const code = q_carrier(inner) == Q_LAMBDA ? q_code_taking(inner, 2) : nullptr;
    return code ? code->computes != nullptr : q_is_short_function(inner);
}
// Answers f for one pair, or none where it can't. f has to be one that q_is_short_function
// accepts, since whatever is not built in is read as a derived function.
static val answer_of_two(const tal_t* f, const val_out& x, const val_out& y) {
    const val_out both[] = {x, y};
    if (!x.word || !y.word) return {};
    if (q_is_builtin(f)) return val(q_look_word(f, both, 2));
    tal_t* const inner = q_slot(f, Q_DERIV_FN);
    const q_iter_id iter = q_fn_iter(f);
    const q_code* const code = q_carrier(inner) == Q_LAMBDA ? q_code_taking(inner, 2) : nullptr;
    val made;
    if (code) return q_iterate_numbers(iter, *code, both, 2, 0, made) ? std::move(made) : val();
    const bool each = iter == Q_EACH || iter == Q_EACH_LEFT || iter == Q_EACH_RIGHT;
    // This calls back here for each pair, so nested iterators such as `,/:\:` unfold one level at
    // a time.
    return each && q_short_each(inner, iter, x, y, made) ? std::move(made) : val();
}

// A null `left` or `right` means that this side is not walked but goes whole into each call. For
// each-right with x 1 2 3 and y 10 20, left is null and n is 2, so the calls are x with 10 and x
// with 20.
bool q_short_each(const tal_t* word, q_iter_id iter, const val_out& x, const val_out& y, val& out) {
    tal_t *const left = iter == Q_EACH_RIGHT ? nullptr : items_of(x), *const right =
                                                                          iter == Q_EACH_LEFT ? nullptr : items_of(y);
    if (left && right && left->len != right->len) return false;
    // Plain each repeats an atom alone, while each-left and each-right may repeat any value on the
    // side they do not walk.
    const auto is_whole = [iter](const val_out& a) { return iter != Q_EACH || is_one(a); };
    if ((!left && !is_whole(x)) || (!right && !is_whole(y))) return false;
    // With nothing to walk on either side n is 0 as well, which the next line tells apart from an
    // empty list: that one answers an empty list, the other false.
    const int64_t n = left ? left->len : right ? right->len : 0;
    if (!n) return (left || right) && (out = val(share(&q_empty_list)), true);
    const auto answer = [word](const val_out& a, const val_out& b) { return answer_of_two(word, a, b); };
    const auto is_plain = [](const tal_t* list, const val_out& a) { return list ? list->type != TAL_LIST : is_one(a); };
    // A verb that takes whole vectors pairs the items by itself, so one call does for all. General
    // lists are left out, as their items may be vectors.
    if (q_takes_whole(word) && (left || right) && is_plain(left, x) && is_plain(right, y))
        return out = answer(x, y), !out.is(val::none); // the same pairs
    return each_place(n, out, [&](int64_t i) {
        return answer(left ? on_registers::other_item({left, i}) : x, right ? on_registers::other_item({right, i}) : y);
    });
}

// Passes x, and each value on the way from there until one stays or is x again. False where one is no key, or of another
// kind than x.
template <class F>
static bool go_way(const val_out& next, const val_out& x, F&& passes) {
    if (x.word >= val::boxed || x.word == val::none || x.word == val::f64) return false;
    if (!q_plain_vector(next) && !q_plain_names(next) && !q_keys_of(next)) return false;
    auto* const list = reinterpret_cast<tal_t*>(next.word);
    const bool longs = x.word == val::i64 && on_registers::lies_whole(list, TAL_I64);
    for (val_out now = x; passes(now);) {
        // In a whole vector of longs a value is itself the next place, so it is read directly; a
        // negative or too large one goes through item_of.
        const bool near = longs && uint64_t(now.payload) < uint64_t(list->len);
        const val_out then = near ? val_out{val::i64, on_registers::whole<int64_t>(list)[now.payload]}
                                  : on_registers::item_of(next, now);
        // A change of kind also covers a value of none, and the check for an interrupt lets a long
        // walk be broken off.
        if (then.word != x.word || tal_interrupted()) return false;
        if (then.payload == now.payload || then.payload == x.payload) return true;
        now = then;
    }
    return false;
}

// Without `all`, each value overwrites `out`, so the last one stands there at the end. With `all`,
// the values are appended to a column whose type the first one sets.
bool q_short_way(const val_out& next, const val_out& x, bool all, val& out) {
    if (!all) return go_way(next, x, [&out](const val_out& now) { return out = val(now), true; });
    // A bare pointer, as append_number takes it in that form; `owner` views the same pointer as a
    // ref while the column is made.
    tal_t* way = nullptr;
    const bool done = go_way(next, x, [&way](const val_out& now) {
        if (way) return append_number(way, now);
        owner(way) = tal_column_new(int8_t(-val::type_of(now.word)), 1);
        return !owner(way).failed() && takes_plain(way, now) && (write_plain(way, 0, now), true);
    });
    // Takes the column over before `done` is looked at, so that a walk that broke off releases it
    // too.
    ref made(way);
    return done && (out = val(std::move(made)), true);
}

// Counts the same walk without storing it. A walk that succeeds passes at least x, so 0 can stand
// for one that is refused.
int64_t q_length_of_way(const val_out& next, const val_out& x) {
    int64_t n = 0;
    return go_way(next, x, [&n](const val_out&) { return ++n, true; }) ? n : 0;
}

// Keeps the items of x whose count stands in the relation Op to n, with the count on the left. n
// has to be a long, as its payload is used without a look at its kind.
template <tal_op Op>
static val_out kept_by_length(val_out x, val_out n) {
    tal_t* const list = short_list(x);
    tal_t* kept[few_items];
    int64_t count = 0;
    if (!list && !q_is_nothing(x)) return {};
    for (int64_t i = 0; list && i < list->len; ++i) {
        tal_t* const item = tal_items(list)[i];
        if (!item || (item->type >= 0 && !is_vector(item))) return {};
        val keeps;
        // An atom counts as one item.
        on_longs<Op>(item->type < 0 ? 1 : item->len, n.payload, keeps);
        if (keeps.bits()) kept[count++] = item;
    }
    if (count >= long_texts) return {};
    if (!count) return {uintptr_t(&q_empty_list), 0};
    // The list itself can be shared if nothing was dropped and its items lie apart. Otherwise what
    // is left may now fit one vector, so `gathered` settles the form anew.
    ref all = count == list->len && lie_apart(kept, count) ? share(list) : gathered(kept, count);
    return all && !all.failed() ? val(std::move(all)) : val();
}
q_quick_pair q_kept_by_length(tal_op op) {
    using enum tal_op;
    constexpr q_quick_pair all[] = {kept_by_length<eq>, kept_by_length<ne>, kept_by_length<lt>,
                                    kept_by_length<le>, kept_by_length<gt>, kept_by_length<ge>};
    // Works by position, so eq, ne, lt, le, gt and ge must follow each other in this order in
    // tal_op, and op must be one of them.
    return all[int(op) - int(eq)];
}

// Joins two values where the result is sure to be a general list, so that it can be built item by
// item without a search for a common type.
bool q_short_join_lists(const val_out& x, const val_out& y, val& out) {
    tal_t *const left = short_list(x), *const right = short_list(y);
    if (q_is_nothing(x) || q_is_nothing(y)) { // beside a list, which stays as it is
        tal_t* const other = left ? left : right;
        return other && (out = val(share(other)), true);
    }
    const auto stays_one = [](tal_t* list) { return list && lie_apart(tal_items(list), list->len); };
    // If the items of one side lie apart, more items beside them can't turn the whole into a
    // vector.
    if (!stays_one(left) && !stays_one(right)) return false;
    const auto count_of = [](const val_out& a) { // 0 for what has to be joined otherwise, as enumerated names
        auto* const v = reinterpret_cast<tal_t*>(a.word);
        if (a.word < val::boxed || v->type < 0) return int64_t(a.word < val::boxed || v->type != -TAL_ENUM);
        return is_vector(v) && !v->attrs ? v->len : 0;
    };
    const auto item_of = [](const val_out& a, int64_t i) {
        auto* const v = reinterpret_cast<tal_t*>(a.word);
        if (a.word < val::boxed) return val(a).box();
        return v->type < 0 ? share(v) : q_item(v, i);
    };
    const int64_t first = count_of(x), second = count_of(y);
    // An empty side counts 0 and is refused along with what can't be joined here. For (1;2 3) and
    // 4 5 the counts are 2 and 2, so the new list has four items, the last two being the atoms 4
    // and 5.
    if (!first || !second || first + second >= std::min(few_items, long_texts)) return false;
    ref all = q_short_list(first + second, [&](int64_t i) {
        if (left && i < first) return share(tal_items(left)[i]);
        if (right && i >= first) return share(tal_items(right)[i - first]);
        return i < first ? item_of(x, i) : item_of(y, i - first);
    });
    return !all.failed() && (out = val(std::move(all)), true);
}

// The same of lists.
static ref parts_in_column(const tal_t* list, int64_t j) {
    tal_t* parts[few_items];
    for (int64_t i = 0; i < list->len; ++i) {
        tal_t* const row = tal_items(list)[i];
        if (!row || row->type != TAL_LIST || uint64_t(j) >= uint64_t(row->len)) return {};
        parts[i] = tal_items(row)[j];
        if (!parts[i] || parts[i]->type > TAL_TIME) return {};
    }
    return q_catch_full([&] { return q_collect(parts, list->len); });
}

// A field of records that are lists or dictionaries, where it is an atom of one kind.
static bool field_of_each(const tal_t* records, const val_out& j, val& out) {
    ref column;
    for (int64_t i = 0; i < records->len; ++i) {
        tal_t* const record = tal_items(const_cast<tal_t*>(records))[i];
        if (!record) return false;
        const val_out whole{uintptr_t(record), 0};
        // Vectors and lists are indexed by a long; other records must be dictionaries, and there j
        // is a key. From two records with 2 and 4 under `b`, the column is 2 4.
        const bool is_list = uint8_t(record->type) <= TAL_TIME && j.word == val::i64;
        const val_out item = is_list            ? on_registers::other_item({record, j.payload})
                             : q_keys_of(whole) ? on_registers::item_of(whole, j)
                                                : val_out{};
        if (!item.word || item.word >= val::boxed) return false;
        // The first field sets the type of the column, and one of another kind in a later record
        // refuses it all.
        if (!i) column = tal_column_new(int8_t(-val::type_of(item.word)), records->len);
        if (column.failed() || !takes_plain(column, item)) return false;
        write_plain(column, i, item);
    }
    return out = val(std::move(column)), true;
}

// What a table has under a name; null for other values.
static tal_t* column_of_table(const val_out& x, const val_out& name) {
    const auto* const table = reinterpret_cast<const tal_t*>(x.word);
    // A row is ruled out before the type is read, as it is not to be taken for a table here.
    const bool is_table = x.word >= val::boxed && !on_registers::is_row(x) && table->type == TAL_TABLE;
    tal_t* const column = is_table ? q_column_of(table, name) : nullptr;
    return is_collection(column) ? column : nullptr;
}

// `m[0 1;1 2]`, `m[0 1;1]` and `m[0;1 2]` of a list of vectors.
static bool cells_of_rows(const val_out& x, const val_out& rows, const val_out& columns, val& out) {
    tal_t* const list = short_list(x);
    // Uses `list` without a check, so it must not be called until the test below has turned null
    // away.
    const auto row = [list](const val_out& at) -> val_out {
        const bool there = at.word == val::i64 && uint64_t(at.payload) < uint64_t(list->len);
        const val_out found{there ? uintptr_t(tal_items(list)[at.payload]) : 0, 0};
        return there && (q_plain_vector(found) || q_plain_names(found)) ? found : val_out{};
    };
    if (!list || (rows.word < val::boxed && columns.word < val::boxed)) return false;
    const auto cells_at = [&](const val_out& at) {
        const val_out found = row(at);
        val cells;
        if (found.word && columns.word < val::boxed) return val(on_registers::item_of(found, columns));
        return found.word && q_short_at(found, columns, cells) ? std::move(cells) : val();
    };
    if (rows.word < val::boxed) return out = cells_at(rows), !out.is(val::none);
    const tal_t* const places = q_plain_vector(rows);
    if (!places || places->type != TAL_I64) return false;
    // Each row is asked for its cells and each_place puts them together: with m of 1 2 3 and 4 5
    // 6, `m[0 1;1]` gives the vector 2 5 and `m[0 1;1 2]` a list of 2 3 and 5 6.
    return each_place(places->len, out, [&](int64_t i) { return cells_at({val::i64, tal_data<int64_t>(places)[i]}); });
}

bool q_short_cells(const val_out& x, const val_out& rows, const val_out& columns, val& out) {
    const tal_t* const column = column_of_table(x, columns);
    if (!column) return cells_of_rows(x, rows, columns, out);
    return !q_is_nothing(rows) && q_short_at({uintptr_t(column), 0}, rows, out); // `t[();`c]` is a list, `t[`c]()` none
}

// Adds to or subtracts from each long the one before it, with `before` standing ahead of the
// first. For 1 3 6 less what precedes, with 10 before, the answer is -9 2 3.
bool q_short_prior(const tal_t* verb, const val_out& before, const val_out& x, val& out) {
    const tal_t* const v = q_plain_vector(x);
    const q_op_row* const row = q_is_builtin(verb) ? q_registry_row_of(verb, 2) : nullptr;
    const bool plain = v && v->type == TAL_I64 && !v->attrs && v->len && v->len <= few_items;
    if (!plain || !row || before.word != val::i64 || before.payload == INT64_MIN) return false;
    const bool adds = row->dyadic.op == tal_op::add;
    if (!adds && row->dyadic.op != tal_op::sub) return false;
    ref all = tal_vec_of_len(TAL_I64, v->len);
    if (all.failed()) return false;
    // Unsigned, so that results past the range wrap around instead of being undefined.
    const auto* from = reinterpret_cast<const uint64_t*>(v + 1);
    auto* const to = reinterpret_cast<uint64_t*>(all.get() + 1);
    bool null = false;
    uint64_t last = uint64_t(before.payload);
    for (int64_t i = 0; i < v->len; last = from[i++]) {
        to[i] = adds ? from[i] + last : from[i] - last;
        // A result with the bits of the null can't be told from one, so a single such result
        // refuses the whole answer.
        null |= to[i] == uint64_t(INT64_MIN);
    }
    return !null && (out = val(std::move(all)), true);
}

// Takes a derived function of minus with the prior iterator, and a vector of longs without
// attributes that is not empty.
bool q_short_deltas(const tal_t* f, const val_out& x, val& out) {
    if (q_carrier(f) != Q_DERIVED || q_fn_iter(f) != Q_PRIOR || q_fn_is_restricted(f)) return false;
    const tal_t *const minus = q_slot(f, Q_DERIV_FN), *const v = q_plain_vector(x);
    const q_op_row* const verb = q_is_builtin(minus) ? q_registry_row_of(minus, 2) : nullptr;
    if (!verb || verb->dyadic.op != tal_op::sub || !v || v->attrs || v->len > few_items) return false;
    const auto subtract = [&]<class Item>(const Item* from) {
        ref all = tal_vec_of_len(v->type, v->len);
        if (all.failed()) return false;
        using wide = std::conditional_t<std::is_integral_v<Item>, uint64_t, Item>;
        // The first item has nothing before it and is taken less 0, so 5 7 4 gives 5 2 -3. Longs
        // are subtracted unsigned and wrap around.
        for (int64_t i = 0; i < v->len; ++i)
            tal_data<Item>(all)[i] = Item(wide(from[i]) - (i ? wide(from[i - 1]) : wide(0)));
        return out = val(std::move(all)), true;
    };
    return v->type == TAL_I64 && v->len && subtract(tal_data<int64_t>(v));
}

// Tries the forms from the plainest on: a column of a table by its name, rows that are general
// lists, records with atoms under j, and last rows that are vectors of one type, which are read by
// their width. The first item decides which of the list forms is tried.
bool q_short_column(const val_out& x, const val_out& j, val& out) {
    if (tal_t* const column = column_of_table(x, j)) return out = val(share(column)), true;
    const tal_t* const list = short_list(x);
    if (list && j.word == val::i64 && tal_items(list)[0] && tal_items(list)[0]->type == TAL_LIST) {
        ref column = parts_in_column(list, j.payload);
        return column && !column.failed() && (out = val(std::move(column)), true);
    }
    const tal_t* const first = list ? q_plain_vector({uintptr_t(tal_items(list)[0]), 0}) : nullptr;
    if (list && !first) return field_of_each(list, j, out);
    if (!first || j.word != val::i64) return false;
    ref column = tal_vec_of_len(first->type, list->len);
    if (column.failed()) return false;
    // Gathers the marks of all rows: if any may have nulls, the column is marked, even if none of
    // the picked items is null.
    uint8_t marks = 0;
    const bool there = with_width(tal_width(first), [&]<class Item>(type_tag<Item>) {
        for (int64_t i = 0; i < list->len; ++i) {
            const tal_t* const row = q_plain_vector({uintptr_t(tal_items(list)[i]), 0});
            // The first row only sets the type; each row, that one included, must be plain, have
            // this type and reach j.
            if (!row || row->type != first->type || uint64_t(j.payload) >= uint64_t(row->len)) return false;
            reinterpret_cast<Item*>(column.get() + 1)[i] = reinterpret_cast<const Item*>(row + 1)[j.payload];
            marks |= row->attrs;
        }
        return true;
    });
    if (marks) tal_vec_mark_nulls(column);
    return there && (out = val(std::move(column)), true);
}

// Says for each item of x whether y has it, by going through y from the start, which few_items on
// both sides keeps short.
bool q_short_in(const val_out& x, const val_out& y, val& out) {
    const auto plain = [](const val_out& a) {
        const tal_t* const v = q_plain_vector(a);
        return v ? v : q_plain_names(a);
    };
    const tal_t *const v = plain(x), *const w = plain(y);
    if (!v || !w || v->type != w->type || v->len > few_items || w->len > few_items) return false;
    // Doubles are refused: NaN differs from itself under `!=`, and the loop by width further down
    // handles integers alone.
    if (val::kind_of(-v->type) == val::none || v->type == TAL_F64) return false;
    ref found = tal_vec_of_len(TAL_B8, v->len);
    if (found.failed()) return false;
    auto* const to = tal_data<uint8_t>(found);
    const auto look_up = [&](auto&& item, auto&& other) {
        for (int64_t i = 0; i < v->len; ++i) {
            int64_t k = 0;
            while (k < w->len && other(k) != item(i)) ++k;
            to[i] = k < w->len;
        }
    };
    // Where both sides have their names at hand as 32-bit numbers, these are compared directly;
    // otherwise tal_sym_at reads them one by one, whatever form each side has.
    if (on_registers::has_names(v) && on_registers::has_names(w)) {
        look_up([all = tal_data<int32_t>(v)](int64_t i) { return all[i]; },
                [all = tal_data<int32_t>(w)](int64_t i) { return all[i]; });
    } else if (v->type == TAL_SYM) {
        look_up([v](int64_t i) { return tal_sym_at(v, i); }, [w](int64_t i) { return tal_sym_at(w, i); });
    } else {
        with_width(tal_width(v), [&]<class Item>(type_tag<Item>) {
            if constexpr (std::is_integral_v<Item>)
                look_up([all = tal_data<Item>(v)](int64_t i) { return all[i]; },
                        [all = tal_data<Item>(w)](int64_t i) { return all[i]; });
        });
    }
    return out = val(std::move(found)), true;
}

// Stops at the first name that settles it: a missing one makes `all` false, a found one makes
// `any` true. For `a`c among the keys `a`b, `all` ends at c with false. No names at all give true
// for `all` and false for `any`.
template <bool All>
static val_out names_among_keys(val_out names, val_out dict) {
    if (on_registers::is_row(dict)) return {};
    const tal_t *const v = q_plain_names(names), *const keys = v ? q_keys_of(dict) : nullptr;
    if (!keys || !on_registers::has_names(v) || !on_registers::has_names(keys) || keys->len > few_items) return {};
    const std::span sought(tal_data<int32_t>(v), size_t(v->len)), there(tal_data<int32_t>(keys), size_t(keys->len));
    for (const int32_t name : sought)
        if ((std::find(there.begin(), there.end(), name) != there.end()) != All) return {val::b8, !All};
    return {val::b8, All};
}
q_quick_pair q_names_among_keys(const q_op_row* word) {
    const std::string_view name = word ? word->name : "";
    return name == "all" ? names_among_keys<true> : name == "any" ? names_among_keys<false> : nullptr;
}

// The caller has bounded n by few_items; a null part becomes an empty value.
static bool raze_names(tal_t* const* parts, int64_t n, val& out) {
    val_out all[few_items];
    std::transform(parts, parts + n, all, [](tal_t* x) { return x ? look_at(x) : val_out{}; });
    ref joined;
    return q_short_names(all, n, joined) && (out = val(std::move(joined)), true);
}

// Lists, of which one has an item that keeps the others from becoming a vector.
static bool raze_lists(tal_t* const* parts, int64_t n, val& out) {
    tal_t* all[few_items];
    int64_t length = 0;
    for (int64_t i = 0; i < n; ++i) {
        const tal_t* const list = parts[i];
        // The length is checked before the copy, which keeps the items within the array.
        if (!list || list->type != TAL_LIST || list->attrs || length + list->len >= std::min(few_items, long_texts))
            return false;
        std::copy_n(tal_items(parts[i]), list->len, all + length);
        length += list->len;
    }
    // Items that do not lie apart might have to become one vector, so they are refused here.
    if (!lie_apart(all, length)) return false;
    // `all` just borrows the items until now; each one is shared as it enters the new list.
    ref joined = q_short_list(length, [&all](int64_t i) { return share(all[i]); });
    return !joined.failed() && (out = val(std::move(joined)), true);
}

// A vector or names are already flat and are shared as they are, and an atom is joined as a single
// part. Lists are sorted by their first part: names, general lists, or vectors of one type, whose
// bytes are copied one after the other.
bool q_short_raze(val_out x, val& out) {
    const auto* list = reinterpret_cast<const tal_t*>(x.word);
    const val_out* const only = &x;
    if (q_plain_names(x) || q_plain_vector(x)) return out = val(share(reinterpret_cast<tal_t*>(x.word))), true;
    if (ref one; x.word < val::boxed) return x.word && q_short_join(&only, 1, one) && (out = val(std::move(one)), true);
    if (q_is_nothing(x)) return out = val(share(&q_empty_list)), true;
    if (list->type != TAL_LIST || list->len > few_items) return false;
    tal_t* const* const parts = tal_items(list);
    if (parts[0] && std::abs(parts[0]->type) == TAL_SYM) return raze_names(parts, list->len, out);
    if (parts[0] && parts[0]->type == TAL_LIST) return raze_lists(parts, list->len, out);
    int64_t length = 0;
    for (int64_t i = 0; i < list->len; ++i) {
        // A part that is the same object as the one before has passed the check already, so it is
        // not made again.
        const bool same = i && parts[i] == parts[i - 1];
        const tal_t* v = same ? parts[i] : q_plain_vector({uintptr_t(parts[i]), 0});
        if (!v || v->type != parts[0]->type) return false;
        length += v->len;
    }
    const int64_t width = tal_width(parts[0]);
    // The total is held to most_bytes before any room is asked for.
    ref all = length * width <= most_bytes ? tal_vec_of_len(parts[0]->type, length) : ref();
    if (!all || all.failed()) return false;
    char* to = tal_data<char>(all);
    uint8_t marks = 0;
    for (int64_t i = 0; i < list->len; ++i) {
        const int64_t bytes = parts[i]->len * width;
        // Plain bytes can be copied since all parts have the type, and so the width, of the first.
        std::memcpy(to, parts[i] + 1, size_t(bytes));
        to += bytes;
        marks |= parts[i]->attrs;
    }
    all->attrs = marks;
    return out = val(std::move(all)), true;
}

// Turns rows into columns, so (1 2 3;4 5 6) becomes (1 4;2 5;3 6). The rows must be vectors of one
// type and one length, and not empty.
bool q_short_flip(val_out x, val& out) {
    const tal_t* const list = short_list(x);
    const tal_t* const first = list ? q_plain_vector({uintptr_t(tal_items(list)[0]), 0}) : nullptr;
    if (!first || !first->len || first->len >= std::min(few_items, long_texts)) return false;
    uint8_t marks = 0;
    for (int64_t k = 0; k < list->len; ++k) {
        const tal_t* v = q_plain_vector({uintptr_t(tal_items(list)[k]), 0});
        if (!v || v->type != first->type || v->len != first->len) return false;
        marks |= v->attrs;
    }
    return with_width(tal_width(first), [&]<class Item>(type_tag<Item>) {
        ref rows = q_short_list(first->len, [&](int64_t i) {
            ref row = tal_vec_of_len(first->type, list->len);
            if (row.failed()) return row;
            for (int64_t k = 0; k < list->len; ++k)
                reinterpret_cast<Item*>(row.get() + 1)[k] = reinterpret_cast<const Item*>(tal_items(list)[k] + 1)[i];
            // Which of the new rows would hold a null is not traced, so one marked vector marks
            // them all.
            if (marks) tal_vec_mark_nulls(row);
            return row;
        });
        return !rows.failed() && (out = val(std::move(rows)), true);
    });
}

// A list is turned by sharing its items from the last to the first; they are the same items, so it
// stays a list. A vector is copied backwards by the width of its items.
bool q_short_reverse(val_out x, val& out) {
    if (tal_t* const list = short_list(x)) {
        ref all = q_short_list(list->len, [list](int64_t i) { return share(tal_items(list)[list->len - 1 - i]); });
        return !all.failed() && (out = val(std::move(all)), true);
    }
    const tal_t* const v = q_plain_vector(x);
    if (!v || v->len * tal_width(v) > most_bytes) return false;
    ref all = tal_vec_of_len(v->type, v->len);
    if (all.failed()) return false;
    with_width(tal_width(v), [&]<class Item>(type_tag<Item>) {
        const auto* from = reinterpret_cast<const Item*>(v + 1);
        std::reverse_copy(from, from + v->len, reinterpret_cast<Item*>(all.get() + 1));
    });
    // Turning moves the items without changing them, so what the attributes say of nulls still
    // holds.
    all->attrs = v->attrs;
    return out = val(std::move(all)), true;
}
