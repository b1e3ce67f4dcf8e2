// What steps do that change a value where it lies: items that come, go or are written over, in a local or a global.
#include <cstring>

#include "mem/copy.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/append.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/run/amend.h"
#include "qlang/run/debugger.h"
#include "qlang/run/own_rows.h"
#include "qlang/run/registers.h"
#include "qlang/run/short_records.h"
#include "qlang/values/items.h"

namespace on_registers {

// A text or vector behind another of its type: whether that can be, which makes room for it.
static bool takes_alike(tal_t*& x, const q_out& more) {
    const auto* y = reinterpret_cast<const tal_t*>(more.word);
    // A plain number, a marked table row, an atom or another type all go the general way. Bytes
    // can be copied only between vectors of one type.
    if (more.word < val::boxed || is_row(more) || x->type != y->type || x->type <= TAL_LIST || x->type > TAL_TIME)
        return false;
    // Items of a slice don't lie behind its own head, so y + 1 would be the wrong place to copy
    // from. And x must be held alone, since it is written where it lies.
    if (x->type == TAL_SYM || (y->attrs & (TAL_ATTR_SLICE | TAL_ATTR_LINK)) || !held_alone(x, uint8_t(x->type)))
        return false;
    const int64_t n = x->len + y->len;
    // With room enough, x may be joined to itself. Without it, x is declined as its own tail,
    // because reserving may move the vector that `more` still points to.
    return n <= tal_vec_capacity(x) || (x != y && !replace(owner(x), tal_vec_reserve(std::move(owner(x)), n)));
}
// Needs the room that takes_alike has made. Both lengths are read before x->len changes, so x
// behind itself works too: 3 longs are copied 24 bytes in, and the length becomes 6.
static void write_alike(tal_t* x, const q_out& more) {
    const auto* y = reinterpret_cast<const tal_t*>(more.word);
    const int64_t n = x->len, width = tal_width(x);
    tal_copy(whole<char>(x) + n * width, y + 1, uint64_t(y->len * width));
    x->len = n + y->len;
    // If y may have nulls, so may x from now on.
    x->attrs |= y->attrs & TAL_ATTR_HAS_NULLS;
}
static bool append_alike(tal_t*& x, const q_out& more) { return takes_alike(x, more) && (write_alike(x, more), true); }

// `a,b,c` where a was made for this alone, and has room for the others or is long: it grows. In a loop, what the answer's
// register has from the last round is better written over.
bool registers_of::joins_behind(const step& s) {
    const uint16_t first = register_behind(s, 0);
    const bool made = first >= code->first_temporary && at(first).word >= val::boxed;
    tal_t*& x = owners()[first / sizeof(q_out)];
    // The register must own what it shows. If it only borrows the vector, growing it would change
    // somebody else's value.
    if (!made || uintptr_t(x) != at(first).word || s.to < code->first_temporary) return false;
    if (owners()[s.to / sizeof(q_out)] || x->type <= TAL_LIST || !held_alone(x, uint8_t(x->type))) return false;
    int64_t length = x->len;
    // This round only checks and adds up, so a part that doesn't fit leaves x unchanged. For 3
    // items, then a number, then a vector of 2, the length comes to 6.
    for (int i = 1; i < s.b; ++i) {
        const q_out& y = at(register_behind(s, i));
        if (is_row(y)) return false;
        const tal_t* const v = q_plain_vector(y);
        // A vector must have x's type and not be x itself. Anything else must be a number that x
        // takes, or nothing, which adds no length.
        if (v ? v->type != x->type || v == x : !takes_plain(x, y) && !q_is_nothing(y)) return false;
        length += v ? v->len : y.word < val::boxed;
    }
    if (length > tal_vec_capacity(x) && (is_room(x) || replace(owner(x), tal_vec_reserve(std::move(owner(x)), length))))
        return false;
    // From here on nothing can fail: room for the whole length is there, so each part is written
    // without another check. Vectors made only for this join are let go of as soon as they are
    // copied.
    for (int i = 1; i < s.b; ++i) {
        const uint16_t from = register_behind(s, i);
        const q_out& y = at(from);
        if (y.word < val::boxed) {
            write_behind(x, y);
            continue;
        }
        if (!q_is_nothing(y)) write_alike(x, y);
        if (was_made(from)) let_go_of(from);
    }
    set(at(first), uintptr_t(x), 0); // it may have moved
    return own_value(s.to, lets_have(first)), true;
}

// A list that nobody else has gets one item more.
static bool is_full_list(const tal_t* list) { return is_full(list, sizeof(tal_t*)); }
// The caller must have seen to room for one more. The list takes over the item's reference, so no
// count changes.
static void put_behind(tal_t* list, ref item) { whole<tal_t*>(list)[list->len++] = item.detach(); }

// `(enlist x),y` where y was made for this alone, and x is a vector.
bool registers_of::puts_first(registers_of& all, const step& s) {
    const q_out x = get(all.at(s.a)), y = get(all.at(s.b));
    auto* list = reinterpret_cast<tal_t*>(y.word);
    // Atoms have negative types, which as uint8_t lie above TAL_TIME, so one comparison rejects
    // them together with the higher types.
    if (x.word < val::boxed || is_row(x) || uint8_t(reinterpret_cast<tal_t*>(x.word)->type) > TAL_TIME) return false;
    const bool made = s.b >= all.code->first_temporary && y.word >= val::boxed && all.place(s.b) == list;
    if (!made || !held_alone(list, TAL_LIST) || list->len + 1 >= long_texts) return false;
    if (is_full_list(list)) {
        ref& room = owner(all.place(s.b));
        if (replace(room, tal_vec_reserve(std::move(room), list->len + 1))) return false;
        list = room;
        set(all.at(s.b), uintptr_t(list), 0);
    }
    // Pointers p q become p p q, and then x p q. The first place is overwritten without releasing
    // what it held, since the same reference now lies in the second.
    tal_t** const items = whole<tal_t*>(list);
    std::memmove(items + 1, items, size_t(list->len) * sizeof *items);
    items[0] = all.take(s.a).detach();
    ++list->len;
    list->word[1] = 0; // what it knew of the kinds of its items
    return all.keep(s.to, all.lets_have(s.b));
}

// A text behind others, which a long list keeps side by side.
static bool add_text(tal_t*& x, const ref& text) {
    // An empty list doesn't yet show that it is one of texts, so add_row decides about it.
    if (!x->len || text->type != TAL_CHARV) return false;
    // Here the letters are copied into the packed vector, while the other way below keeps the text
    // itself as an item.
    if (held_alone(x, TAL_STR) && may_be_packed(text))
        return !replace(owner(x), tal_str_vec_append(std::move(owner(x)), chars_of(text)));
    if (!held_alone(x, TAL_LIST) || x->len + 1 >= long_texts || is_full_list(x)) return false;
    const tal_t* const first = tal_items(x)[0]; // behind lists of texts it would be one of them
    return first && first->type == TAL_CHARV && (put_behind(x, text.share()), true);
}

// Puts y as one item behind a list that nobody else has. That is done only where the list surely
// stays a list of such items: behind texts, vectors or records, or as the first item of an empty
// list. On false, y is still the caller's.
bool registers_of::add_row(tal_t*& x, ref& y) {
    if (add_text(x, y)) return true;
    // TAL_DICT stands in for an empty list or a missing item. It is neither negative nor below
    // TAL_ENUM, so it never counts as flat below.
    const auto type_of_first = [](tal_t* list) -> int {
        const tal_t* const first = list->len ? tal_items(list)[0] : nullptr;
        return first ? int(first->type) : int(TAL_DICT);
    };
    if (!held_alone(x, TAL_LIST) || uint8_t(y->type) > TAL_TIME) return false;
    const int first = type_of_first(x);
    // The first item speaks for the others: it is a vector, or a list that itself begins with an
    // atom, as a record does.
    const bool flat = first == TAL_LIST ? type_of_first(tal_items(x)[0]) < 0 : first > 0 && first < TAL_ENUM;
    const bool begins = !x->len && long_texts > 1;
    // Lists of texts were up to add_text, and what it has declined isn't taken here either.
    if ((!flat || first == TAL_CHARV) && !begins) return false;
    if (begins) x->word[1] = 0; // what it knew of the kinds of its items
    if (is_full_list(x) && replace(owner(x), tal_vec_reserve(std::move(owner(x)), x->len + 1))) return false;
    return put_behind(x, std::move(y)), true;
}

// Adds the row to a global where it lies, and answers nothing if the step has to go the general
// way. If nobody uses the answer, a plain true says that it is done, without another reference to
// the list.
val registers_of::adds_to_global(const q_node& n, uint16_t row) {
    tal_t** const place = q_global_place(n, nullptr);
    if (!place) return {};
    taken y(*this, row);
    y.done = !y.value.failed() && add_row(*place, y.value);
    return !y.done ? val() : n.flags & Q_NODE_UNUSED ? val::of(true) : val(share(*place));
}

// The list in a register, if the step may write to it: the register owns it, has it in place or
// can take it from its local, and nobody else holds it. Null for everything else.
tal_t* registers_of::list_to_change(int slot) {
    auto* const x = reinterpret_cast<tal_t*>(r[slot].word);
    const bool sees = r[slot].word >= val::boxed && (owners()[slot] == x || has_in_place(slot) || takes_local(slot));
    return sees && held_alone(x, TAL_LIST) ? x : nullptr;
}

// Whether a called function may get the item itself and change it where it lies. The pointer is
// compared with what the list has at that place now, as the list may have changed since the item
// was read.
bool registers_of::lends_item(const on_registers::called& site, const q_out& item) {
    tal_t* const list = list_to_change(site.given_from);
    const bool lies_there =
        list && site.given_place < list->len && uintptr_t(whole<tal_t*>(list)[site.given_place]) == item.word;
    return lies_there && held_alone(reinterpret_cast<tal_t*>(item.word), TAL_LIST) && !q_dbg_may_suspend();
}

static tal_t* items_held_alone(const q_out& x) { // of a list or dictionary; null for all else
    auto* const v = reinterpret_cast<tal_t*>(x.word);
    if (x.word < val::boxed || is_row(x)) return nullptr;
    // For a dictionary that is shared, v itself goes on to the next line and fails there, as it is
    // no list.
    tal_t* const items = held_alone(v, TAL_DICT) ? tal_items(v)[1] : v;
    return held_alone(items, TAL_LIST) ? items : nullptr;
}
// Asked in the called function's frame about one of its arguments: whether it may be changed
// inside the caller's list, because the caller will put the answer back in the same place. The
// frame before this one is the caller's, and the step it waits at tells which argument that is.
bool registers_of::stays_in_place(int slot) const {
    const registers_of& caller = this[-1];
    const step& call = *caller.waits;
    const on_registers::called& site = caller.site_of(call);
    if (site.replaced != slot) return false;
    const auto* const item = reinterpret_cast<const tal_t*>(r[slot].word);
    const bool was_made = caller.owners()[register_behind((&call)[1], slot) / sizeof(q_out)] == item;
    // A count of 1 has to be the list's own reference. If the caller's register made the item,
    // that reference is the register's instead.
    if (item->rc != 1 || was_made || !items_held_alone(caller.r[site.replaced_in])) return false;
    if (site.replaced_by >= 0) { // a function there may answer another place next time
        const q_out by = get(caller.r[site.replaced_by]);
        if (by.word < val::boxed || (!is_row(by) && q_is_fn(reinterpret_cast<tal_t*>(by.word)))) return false;
    }
    return !q_dbg_may_suspend();
}
// Moves an argument out of the caller's list into this frame. Its count stays 1, so it can still
// be changed without a copy, and the shared empty list fills the gap so that the place is never
// null.
bool registers_of::takes_out(int slot) {
    const registers_of& caller = this[-1];
    tal_t* const items = items_held_alone(caller.r[caller.site_of(*caller.waits).replaced_in]);
    if (!items || items->len > few_items) return false;
    // The item is found by its pointer, which is cheap only because the list has few items.
    tal_t** const end = tal_items(items) + items->len;
    tal_t** const place = std::find(tal_items(items), end, reinterpret_cast<tal_t*>(r[slot].word));
    if (place == end) return false;
    owners()[slot] = std::exchange(*place, share(&q_empty_list).detach());
    owns_at(slot);
    tal_vec_touch(items);
    return marks &= ~uint32_t(in_place), true;
}

// Whether an answer is a list and no vector or table, whatever its other items are: by their types.
static bool are_apart(int x, int first) { return x >= 0 ? x <= TAL_TIME : first < 0 && x != first; }

// Whether a number, or a vector of its type, can go behind a vector, which makes room for it.
[[gnu::always_inline]] static inline bool takes_more(tal_t*& x, const q_out& y) {
    if (y.word >= val::boxed) return takes_alike(x, y);
    if (!takes_plain(x, y)) return false;
    // A number needs room for just one more item, so the vector is reserved anew only when it is
    // full.
    return !is_full(x, width_of_kind(y.word)) || !replace(owner(x), tal_vec_reserve(std::move(owner(x)), x->len + 1));
}

// Writes `(a;b;c)` over the list it was built from, when that has as many items and nobody else
// has it. The steps behind s name the items that differ; the others stay untouched.
bool registers_of::rebuilds(const step& s) {
    tal_t* const x = list_to_change(s.a / int(sizeof(q_out)));
    const int count = items_of_rebuilt(s);
    if (!x || x->len != count || count >= long_texts) return false;
    const step& first = (&s)[1];
    const q_out& y = at(first.to);
    // The short way is for one changed item that is a list or vector. With that among them the
    // answer can't become a vector, so the other types needn't be looked at.
    if (rebuilt_of(s) != 1 || first.b & item_grows || y.word < val::boxed || is_row(y) ||
        !are_apart(reinterpret_cast<tal_t*>(y.word)->type, 0))
        return rebuilds(s, x);
    tal_t*& branch = whole<tal_t*>(x)[place_of_rebuilt(first)];
    // The same pointer means that the item was changed where it lay, and then there is nothing to
    // put back.
    if (uintptr_t(branch) != y.word) owner(branch) = take(first.to);
    x->word[1] = 0; // what it knew of the kinds of its items
    return true;
}
bool registers_of::rebuilds(const step& s, tal_t* x) {
    const std::span changed(&s + 1, size_t(rebuilt_of(s)));
    tal_t** const items = whole<tal_t*>(x);
    bool apart = false; // nothing changes before all is known to fit
    for (const step& one : changed) {
        tal_t*& old = items[place_of_rebuilt(one)];
        const q_out& y = at(one.to);
        // An item that grows is a vector, which keeps the answer a list. takes_more may move it
        // here but adds nothing yet, so turning back later does no harm.
        if (one.b & item_grows) {
            if (!old || old->type <= TAL_LIST || !takes_more(old, y)) return false;
            apart = true;
        } else if (y.word < val::boxed) { // a number keeps its atom
            if (!old || !held_alone(old, uint8_t(val::type_of(y.word)))) return false;
        } else {
            if (is_row(y)) return false;
            apart = apart || are_apart(reinterpret_cast<tal_t*>(y.word)->type, 0);
        }
        // When two items change places, writing the first releases what the second register may
        // only borrow. Each register therefore gets its own reference before anything is written.
        if (y.word >= val::boxed && changed.size() > 1 && uintptr_t(old) != y.word)
            keep_own(one.to); // another item, perhaps
    }
    // Without a list or vector among the changes, the answer could be atoms of one type, which q
    // makes a vector. So the types are laid out as they will be: long, long, symbol stays a list,
    // while three longs are left to the general way.
    if (!apart) {
        int types[most_rebuilt];
        for (int64_t i = 0; i < x->len; ++i) types[i] = items[i] ? items[i]->type : int(TAL_NULL);
        // Numbers are skipped, since each was found to fit an atom of its own type.
        for (const step& one : changed)
            if (const q_out& y = at(one.to); y.word >= val::boxed)
                types[place_of_rebuilt(one)] = reinterpret_cast<tal_t*>(y.word)->type;
        if (std::none_of(types, types + x->len, [&types](int type) { return are_apart(type, types[0]); })) return false;
    }
    // All checks are done and room is made, so each change is just written: a number into its atom
    // or behind its vector, a vector behind another, or a new item in place of the old.
    for (const step& one : changed) {
        const bool grows = one.b & item_grows;
        const q_out& y = at(one.to);
        tal_t*& item = items[place_of_rebuilt(one)];
        if (y.word < val::boxed) grows ? write_behind(item, y) : void(item->i64 = y.payload);
        else if (grows) write_alike(item, y);
        else if (uintptr_t(item) != y.word) owner(item) = take(one.to);
    }
    x->word[1] = 0;
    return true;
}

// Joins s.a to the local in s.to, as one item if `whole` and else item by item. The cheap ways
// come first: a vector of the same type, then a number, and only then the general join.
bool registers_of::push(const step& s, bool whole) {
    tal_t*& x = local(s.to / sizeof(q_out));
    if (at(s.to).word < val::boxed || is_row(at(s.to))) return false;
    if (whole && is_row(at(s.a)) && add_row_of(x, at(s.a))) return set(at(s.to), uintptr_t(x), 0), true;
    if (!whole && append_alike(x, at(s.a))) done_with(at(s.a), s.a, s.to);
    else if ((whole || !append_number(x, at(s.a))) && !joins(x, s.a, whole)) return false;
    at(s.to) = look_at(x); // it may have moved
    return true;
}

// Writes y at place j of each row in a short list of vectors. For rows (1 2;3 4), j 1 and y 8 9
// that gives (1 8;3 9); a single number goes into all rows.
bool registers_of::stores_column(const step& s) {
    const q_out list = at(s.a), y = at(s.to), j = at(s.b);
    auto* const rows = reinterpret_cast<tal_t*>(list.word);
    if (list.word < val::boxed || is_row(list) || rows->type != TAL_LIST || rows->len > few_items) return false;
    // Somebody else has the list too, so it is copied, and the step starts again with what the
    // register has then.
    if (rows->rc != 1) return copies(s.a) && stores_column(s);
    const tal_t* const each = q_plain_vector(y);
    if (!held_alone(rows, TAL_LIST) || j.word != val::i64 ||
        (y.word >= val::boxed && (!each || each->len != rows->len)))
        return false;
    const auto given = [&](int64_t i) { return each ? other_item({const_cast<tal_t*>(each), i}) : y; };
    // All rows are checked, and copied where they are shared, before one is written. If a later
    // row doesn't fit, no value has changed. As unsigned, a negative j is past the end.
    for (int64_t i = 0; i < rows->len; ++i) {
        tal_t*& row = tal_items(rows)[i];
        if (!row || !is_collection(row) || uint64_t(j.payload) >= uint64_t(row->len)) return false;
        if (!takes_plain(row, given(i)) && (!run::copy_shared(row) || !takes_plain(row, given(i)))) return false;
    }
    for (int64_t i = 0; i < rows->len; ++i) write_plain(tal_items(rows)[i], j.payload, given(i));
    return true;
}

// `x[i],:y` where the item lies. The quick ways come first; then come the first number in an empty
// list, one record behind others, and last a general join. False leaves the step to the slower
// way.
bool registers_of::grow_item(tal_t* x, const q_out& i, const q_out& y, const q_node& node) {
    const item_place place = own_place(x, i);
    if (append_at(place, y)) return true;
    if (!place.list || is_row(y) || !is_one(i)) return false;
    if (enters_part(x, place, y)) return true;
    if (uint64_t(place.at) >= uint64_t(place.list->len) || !held_alone(place.list, TAL_LIST)) return false;
    tal_t*& item = tal_items(place.list)[place.at];
    if (!item) return false;
    // An empty general list has no type yet, so its first number or record settles what it
    // becomes.
    const bool begins = item->type == TAL_LIST && !item->len;
    if (y.word < val::boxed) {
        if (!begins) return run::copy_shared(item) && append_at(place, y);
        // The number becomes a vector of one item, so that later ones can be appended to it in
        // place.
        ref one =
            middle_for_items[y.word] && y.word != val::c8 ? tal_column_new(int8_t(-val::type_of(y.word)), 1) : ref();
        if (!one || one.failed()) return false;
        write_plain(one, 0, y);
        tal_vec_touch(place.list);
        return owner(item) = std::move(one), true;
    }
    auto* const added = reinterpret_cast<tal_t*>(y.word);
    if (!is_collection(added)) return false;
    // `,:enlist row` is the same as adding the row itself as one item, so the list around it is
    // taken off.
    if (added->type == TAL_LIST && added->len == 1 && tal_items(added)[0]) { // a record behind others, or the first one
        ref row = share(tal_items(added)[0]);
        if (begins && row->type == TAL_LIST ? (owner(item) = share(added), true) : add_row(item, row))
            return tal_vec_touch(place.list), true;
    }
    if (!is_collection(item) || !item->len || item->type == TAL_CHARV) return false; // others may settle anew
    if (!node.value && !is_plain(added) && !holds_plain(y)) return false;
    const q_change joins{node.value, node.row, true, false, true};
    const ref more = share(added); // which may be the item itself
    ref longer = q_catch_full([&] {
        return node.value ? joins.append(std::move(owner(item)), more) : q_join_grow(std::move(owner(item)), more);
    });
    if (!longer || longer.failed()) return false;
    tal_vec_touch(place.list);
    owner(item) = std::move(longer);
    return true;
}

// The join for a part of x that `opens` has laid in s.a. For a row of a table the item is in the
// column that s.b names, at the row's number; otherwise s.b is the place in the part itself.
bool registers_of::lengthens(const step& s) {
    const q_out list = get(at(s.a)), y = get(at(s.to));
    const bool row = is_row(list); // which `opens` has found
    tal_t* const x = row ? q_column_of(table_of(list), at(s.b)) : reinterpret_cast<tal_t*>(list.word);
    const q_out place = row ? q_out{val::i64, list.payload} : get(at(s.b));
    const bool done = list.word >= val::boxed && x && grow_item(x, place, y, *point_at(&s).node);
    return done && done_with(y, s.to, s.a);
}

// Adds one value as a single item to the list of lists or texts at place s.b. An empty one is
// declined, as it doesn't show what it holds.
bool registers_of::adds_to(const step& s) {
    const q_out list = at(s.a);
    if (list.word < val::boxed || is_row(list) || is_row(at(s.to)) || !is_one(at(s.b))) return false;
    const item_place place = own_place(reinterpret_cast<tal_t*>(list.word), at(s.b));
    if (!place.list || uint64_t(place.at) >= uint64_t(place.list->len) || !held_alone(place.list, TAL_LIST))
        return false;
    tal_t*& items = tal_items(place.list)[place.at];
    if (!items || (items->type != TAL_LIST && items->type != TAL_STR) || !items->len) return false;
    taken item(*this, s.to);
    if (item.value.failed() || !is_plain(item.value)) return false;
    // A vector goes straight behind a list with room. When the list is full or packed, or the
    // value is another kind, q_append does the work.
    if (held_alone(items, TAL_LIST) && item.value->type > 0 && items->len + 1 < long_texts && !is_full_list(items))
        return put_behind(items, std::move(item.value)), item.done = true;
    const failure problem =
        replace(owner(items), q_catch_full([&] { return q_append(std::move(owner(items)), item.value); }));
    return item.done = !problem;
}

// Reads an item into the register s.to. A number is copied there, while a list or other boxed
// value goes through keeps_part. An empty q_out, whose word is 0, means that the step has to go
// aside.
bool registers_of::takes_item(const step& s) {
    const q_out list = at(s.a);
    if (list.word < val::boxed || is_row(list) || at(s.b).word >= val::boxed) return false;
    auto* const x = reinterpret_cast<tal_t*>(list.word);
    const tal_t* const items = x->type == TAL_DICT && !x->attrs && q_keys_of(list) ? tal_items(x)[1] : x;
    const item_place place = is_collection(items) && items->type < TAL_ENUM ? q_place(x, at(s.b)) : item_place{};
    const q_out item = place.list ? other_item(place) : q_out{};
    return item.word && (item.word < val::boxed ? set(at(s.to), item.word, item.payload), true : keeps_part(s, item));
}

// Stores the answer of f for one item back into x. If x is still the value that f was given, it is
// written where it lies; if f has assigned x meanwhile, the change is made to the older value and
// then replaces what f assigned.
bool registers_of::puts_back(const step& s) {
    const step& behind = (&s)[1];
    const q_out item = get(at(s.to));
    ref was = take(behind.a), &x = owner(local(s.a / sizeof(q_out)));
    const bool own = x.get() == was.get(); // else f has assigned it
    if (own) {
        // The second reference has to go first, or x would count as shared and store_at couldn't
        // write to it.
        was = ref();
        if (store_at(at(s.a), at(s.b), item)) return done_with(item, s.to, s.a);
        // x leaves its local, which gets the empty list for now, so that `was` has the only
        // reference from the local while with_item works.
        was = std::exchange(x, share(&q_empty_list));
    }
    enter_frames();
    const on_registers::called& what = code->calls[behind.b];
    q_works(*what.node);
    const tal_t* const f = what.head->run == run::global      ? variable(*what.head)
                           : at(behind.to).word >= val::boxed ? reinterpret_cast<tal_t*>(at(behind.to).word)
                                                              : nullptr;
    ref changed = run::with_item(was, at(s.b), take(s.to), f);
    const bool failed = changed.failed();
    // After an error x gets its old value back, unless f had assigned it: then that assignment
    // stays.
    if (!failed || own) x = failed ? std::move(was) : changed.share();
    at(s.a) = look_at(x);
    return !failed || (fails_with(val(std::move(changed))), false);
}

// Upserts into a local table that nobody else has and that isn't mounted. Only collections and
// plain dictionaries are taken.
bool registers_of::upserts(const step& s) {
    tal_t*& x = local(s.to / sizeof(q_out));
    if (at(s.to).word < val::boxed || is_row(at(s.to)) || !q_is_any_table(x) || x->rc != 1 || q_type_is_mounted(x))
        return false;
    taken y(*this, s.a);
    const bool plain = !y.value.failed() && (is_collection(y.value) || q_type_is_plain_dict(y.value));
    ref longer =
        plain ? q_catch_full([&] { return q_table_upsert(std::move(owner(x)), y.value, true, false); }) : ref();
    if (!longer || longer.failed()) return false;
    owner(x) = std::move(longer);
    at(s.to) = look_at(x);
    return y.done = true;
}

// Drops items from the local where it lies. If that can't be, s.b decides: when set, the value is
// copied and the step tried again; when not, q_short_drop makes the rest as a new value.
bool registers_of::drop(const step& s) {
    tal_t*& x = local(s.to / sizeof(q_out));
    if (at(s.to).word < val::boxed || is_row(at(s.to)) || is_row(at(s.a))) return false;
    if (!q_drop_in_place(x, at(s.a), s.b != 0)) {
        ref rest;
        if (s.b) return copies(s.to) && drop(s);
        if (!q_short_drop(at(s.a), at(s.to), rest)) return false;
        owner(x) = std::move(rest);
    }
    at(s.to).word = uintptr_t(x); // it may have moved
    return true;
}

// Gives a register a value of its own before it is written to. Constants are refused, since other
// rounds and calls read them too.
bool registers_of::copies(uint16_t offset) {
    if (offset >= code->first_constant || at(offset).word < val::boxed || is_row(at(offset))) return false;
    const tal_t* const v = code->function ? q_plain_vector(at(offset)) : nullptr;
    // Short vectors in functions are copied right here, head marks included. A count of 1 isn't
    // enough: the register must also be the owner, or it would write to what it only borrows.
    if (v && v->len <= few_items && (v->rc != 1 || owners()[offset / sizeof(q_out)] != v)) {
        ref copy = tal_vec_of_len(v->type, v->len);
        if (copy.failed()) return false;
        tal_copy(copy.get() + 1, v + 1, uint64_t(v->len * tal_type_sizes[v->type]));
        copy->attrs = v->attrs;
        return own_value(offset, std::move(copy)), true;
    }
    tal_t*& x = local(offset / sizeof(q_out));
    return run::copy_shared(x) && (at(offset) = look_at(x), true);
}

// Copies just the item at this place, so that a long list with one shared row needn't be copied
// whole. The list around it must be held alone, as it gets the new pointer.
bool registers_of::copies_part(uint16_t offset, const q_out& index) {
    const q_out x = at(offset);
    if (is_row(x)) return false;
    const item_place place = own_place(reinterpret_cast<tal_t*>(x.word), index);
    const bool own = place.list && held_alone(place.list, TAL_LIST) && uint64_t(place.at) < uint64_t(place.list->len);
    return own && tal_items(place.list)[place.at] && run::copy_shared(tal_items(place.list)[place.at]);
}

// Lays the row or entry that the next step will change into s.to, borrowed, with a count of 1.
bool registers_of::opens(const step& s) {
    const q_out list = at(s.a);
    if (list.word < val::boxed || is_row(list)) return false;
    if ((&s)[1].op == on_registers::lengthen && has_own_rows(reinterpret_cast<tal_t*>(list.word))) { // `t[i;`c],:y`
        const q_out row = row_of(list, at(s.b));
        return row.word && (set(at(s.to), row.word, row.payload), true);
    }
    tal_t* const part = part_to_change(reinterpret_cast<tal_t*>(list.word), at(s.b));
    if (part && part->rc == 1) return set(at(s.to), uintptr_t(part), 0), true;
    // The part is shared, or lies in something shared. The smaller copy is tried first, then that
    // of the whole value, and then the part is looked up again.
    return (copies_part(s.a, at(s.b)) || copies(s.a)) && opens(s);
}

// The general join behind `push`. A record goes into a table, or entries into a dictionary, by
// ways of their own; the rest goes to q_join_amend. `done` is set only once x has the value.
bool registers_of::joins(tal_t*& x, uint16_t offset, bool whole) {
    taken given(*this, offset);
    if (whole && !given.value.failed() && add_row(x, given.value)) return given.done = true;
    ref y = given.value.share();
    if (whole && x->type == TAL_TABLE && q_type_is_plain_dict(y))
        return given.done = add_record(x, y) || q_table_append_atoms(x, y);
    const bool entries = !whole && q_type_is_plain_dict(x) && is_plain_dict(x) && q_type_is_plain_dict(y);
    // Atoms, enumerations and tables can't be grown this way; of dictionaries, only a plain one
    // joined with another.
    if (y.failed() || x->type < 0 || (x->type > TAL_STR && !entries) || x->type == TAL_ENUM) return false;
    if (!is_plain(y) && y->type != TAL_LIST && !entries) return false;
    const auto values_type = [](tal_t* dict) { return tal_dict_vals(dict)->type; };
    if (entries && (values_type(x) == TAL_LIST || values_type(x) == values_type(y))) { // which takes them as they are
        if (val all; q_join_records({uintptr_t(x), 0}, {uintptr_t(y.get()), 0}, all))
            return owner(x) = std::move(all).box(), given.done = true;
    }
    // As a list of one, y is joined as a single item, however many items it has itself.
    if (whole) y = q_enlist(y);
    ref joined = y.failed() ? ref() : q_catch_full([&] { return q_join_amend(std::move(owner(x)), y); });
    if (!joined || joined.failed()) return false;
    owner(x) = std::move(joined);
    return given.done = true;
}

} // namespace on_registers
