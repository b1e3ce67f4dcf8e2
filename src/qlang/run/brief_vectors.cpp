// Words on short vectors, lists and dictionaries, most of which take texts as well. Each answers what the word itself does, or
// gives up.
#include "ops/items/few_bytes.h"
#include "qlang/run/brief_parts.h"

#include <numeric>

using namespace brief;

namespace {

// ---- words of one argument ----

// f of the items where they lie, for vectors; nothing for all else.
template <class F>
part with_items_of(const part& x, F&& f) {
    // Hands f a typed pointer, so that one generic lambda serves letters, longs, flags and name
    // ids. The empty part from the default has kind `none`, which is how the words here say that
    // they give up.
    switch (x.kind) {
    case part::text: return f(x.letters);
    case part::longs: return f(x.numbers);
    case part::flags: return f(x.truths);
    case part::names: return f(x.ids);
    default: return {};
    }
}

part reversed(const part& x, brief_room& room) {
    // Room for no items is still a pointer, as `take` is null just where room runs out; so an
    // empty vector reverses to an empty one of its kind.
    const auto turn = [&]<class Item>(const Item* from) {
        Item* const all = room.take<Item>(x.size);
        return all ? (std::reverse_copy(from, from + x.size, all), of_items(x.kind, all, x.size)) : part();
    };
    if (x.kind != part::list) return with_items_of(x, turn);
    const part all = turn(x.items);
    // `collected` gives up on no items, so an empty list goes back as it is. Where room ran out,
    // the size is 0 too and the empty part passes through.
    return !all.size ? all : collected(all.items, all.size, room);
}

part distinct(const part& x, brief_room& room) {
    // The search below takes time by the square of the length, hence the limit.
    if (x.size > few_items) return {};
    return with_items_of(x, [&]<class Item>(const Item* from) {
        Item* const all = room.take<Item>(x.size);
        Item* end = all;
        // Keeps first occurrences in their order: "abca" becomes "abc". What is kept so far
        // doubles as the set that is searched.
        for (uint32_t i = 0; all && i < x.size; ++i)
            if (std::find(all, end, from[i]) == end) *end++ = from[i];
        return all ? of_items(x.kind, all, size_t(end - all)) : part();
    });
}

part first_numbers(const part& n, brief_room& room) {
    // As unsigned, a negative number is huge, so one comparison turns away both negative and too
    // large ones. 0 passes and gives an empty vector of longs.
    int64_t* const all =
        n.kind == val::i64 && uint64_t(n.payload) <= few_items ? room.take<int64_t>(size_t(n.payload)) : nullptr;
    return all ? (std::iota(all, all + n.payload, int64_t{0}), of_numbers(all, size_t(n.payload))) : part();
}

template <bool Last>
part end_of(const part& x, brief_room&) {
    const int64_t n = count_of(x);
    // An atom is its own first and last. Something empty gives up, as what the word answers there
    // depends on more than the items.
    return n > 0 ? item(x, Last ? n - 1 : 0) : x.is_atom() ? x : part();
}

part count(const part& x, brief_room& room) {
    // A dictionary has as many items as it has keys, so the keys are counted instead.
    if (is_dictionary(x)) {
        const part all = entries_of(x, room);
        return all.kind ? count(all.items[0], room) : part();
    }
    const int64_t n = count_of(x);
    // A negative count means that x can't be counted this way; then it is an atom, which counts as
    // 1, or it gives up.
    return n >= 0 ? of_long(n) : x.is_atom() ? of_long(1) : part();
}

// Of atoms of one kind, whose i-th is payload(i).
template <class F>
part vector_of(uint32_t kind, size_t n, brief_room& room, F&& payload) {
    // The type of the items follows from the maker that is passed in, so the width that is written
    // and the kind of the result can't differ.
    const auto filled = [&]<class Item>(part (*made)(const Item*, size_t)) {
        Item* const all = room.take<Item>(n);
        // Starts as true where there is no room, so that this and a null long leave by the same
        // way out.
        bool nulls = !all;
        for (size_t i = 0; all && i < n; ++i) {
            all[i] = Item(payload(i));
            // Vectors of longs must have no nulls, on which sums and comparisons here rely. An
            // atom may be null, so this is where it has to be caught. The other kinds here have
            // narrower items and skip the test.
            if constexpr (sizeof(Item) == 8) nulls |= all[i] == type_row<TAL_I64>::null();
        }
        return nulls ? part() : made(all, n);
    };
    // Atoms of other kinds, such as floats, have no vector form as a part and give up.
    switch (kind) {
    case val::c8: return filled(of_letters);
    case val::i64: return filled(of_numbers);
    case val::b8: return filled(of_flags);
    case val::sym: return filled(of_names);
    default: return {};
    }
}

part lengths(const part& x, brief_room& room) {
    const int64_t n = count_of(x);
    int64_t* const all = is_list(x) && n > 0 ? room.take<int64_t>(size_t(n)) : nullptr;
    // Also the way for what is no list or is empty; the loop below is a shortcut for lists that
    // have items.
    if (!all) return each_item(x, room, [&room](const part& one) { return count(one, room); });
    for (int64_t i = 0; i < n; ++i) {
        const part one = item(x, i);
        // The assignment inside the condition stores the length and tests it at once. One item
        // that can't be counted gives up the whole answer.
        if (!one.kind || (all[i] = one.is_atom() ? 1 : count_of(one)) < 0) return {};
    }
    return of_numbers(all, size_t(n));
}

part opposite(const part& x, brief_room& room) {
    if (x.kind == val::b8) return of_truth(!x.payload);
    uint8_t* const all = x.kind == part::flags ? room.take<uint8_t>(x.size) : nullptr;
    // Null both where x is no vector of flags and where room ran out; numbers are left to the
    // usual way.
    if (!all) return {};
    std::transform(x.truths, x.truths + x.size, all, [](uint8_t flag) { return !flag; });
    return of_flags(all, x.size);
}

template <bool Truth>
part places(const part& x, brief_room& room) {
    if (is_dictionary(x)) {
        // For a dictionary the places are sought among its values, and the answer is the keys at
        // those places.
        const part all = entries_of(x, room), found = all.kind ? places<Truth>(all.items[1], room) : part();
        return found.kind ? at_place(all.items[0], found, room) : part();
    }
    const uint8_t* const flags = x.truths; // where the compiler knows that nothing is written over them
    const uint32_t size = x.size;
    // Room for the worst case, in which every flag counts.
    int64_t* const all = x.kind == part::flags ? room.take<int64_t>(size) : nullptr;
    if (!all) return {};
    size_t n = 0;
    // Writes without a branch: i is put down each time, but n moves on just for a hit, so that a
    // miss is overwritten. Flags 1 0 1 write 0, then 1, then 2 over the 1, and give 0 2. As n is
    // at most i, the write stays inside.
    for (uint32_t i = 0; i < size; ++i) all[n] = i, n += (flags[i] != 0) == Truth;
    return of_numbers(all, n);
}

// Vectors of one kind and length.
part turned(const part& x, brief_room& room) {
    const int64_t n = count_of(x);
    if (is_nothing(x)) return x;
    if (!is_list(x) || n < 1 || n > few_items) return {};
    // The first row sets the kind and width that the others must have.
    const part first = item(x, 0);
    const uint32_t kind = first.kind, width = first.size;
    // Called for the type of the items alone; the pointer goes unused. A first item that is no
    // vector ends in the default and gives up.
    return with_items_of(first, [&]<class Item>(const Item*) {
        // Rows without items give up here as well, since a width of 0 yields null.
        part* const all = width ? room.take<part>(width) : nullptr;
        Item* const items = all ? room.take<Item>(size_t(n) * width) : nullptr;
        if (!items) return part();
        for (int64_t i = 0; i < n; ++i) {
            const part row = item(x, i);
            if (row.kind != kind || row.size != width) return part();
            // The pointers of a part share one union, so `letters` is the address whatever the
            // kind. The cast fits because the kind was compared just before.
            const auto* const from = reinterpret_cast<const Item*>(row.letters);
            // Columns lie one behind another, n items each. The rows 1 2 3 and 4 5 6 have n = 2
            // and are stored as 1 4 2 5 3 6, of which column k begins at k * n.
            for (uint32_t k = 0; k < width; ++k) items[k * n + i] = from[k];
        }
        for (uint32_t k = 0; k < width; ++k) all[k] = of_items(kind, items + k * n, size_t(n));
        return collected(all, width, room);
    });
}

// Of vectors: item by item.
part sum_of_rows(const part& x, brief_room& room) {
    const int64_t n = count_of(x);
    const part first = n > 0 ? item(x, 0) : part();
    // The sums begin as a copy of the first row, since the row itself may belong to a value and
    // must not be written to.
    int64_t* const sums = first.kind == part::longs ? room.take<int64_t>(first.size) : nullptr;
    if (!sums) return {};
    std::copy_n(first.numbers, first.size, sums);
    bool nulls = false;
    for (int64_t i = 1; i < n; ++i) {
        const part row = item(x, i);
        if (row.kind != part::longs || row.size != first.size) return {};
        for (uint32_t k = 0; k < row.size; ++k) {
            // Unsigned, as signed overflow is undefined in C++; here it wraps around.
            sums[k] = int64_t(uint64_t(sums[k]) + uint64_t(row.numbers[k]));
            // Tested after each addition and not just at the end, because a later row could move a
            // sum away from the null again.
            nulls |= sums[k] == type_row<TAL_I64>::null();
        }
    }
    return nulls ? part() : of_numbers(sums, first.size);
}

part sum(const part& x, brief_room& room) {
    if (is_list(x)) return sum_of_rows(x, room);
    // Flags add up to an `i32`, not a long: 1 0 1 gives 2 of that kind. Without items the sum is
    // 0, for longs too.
    if (x.kind == part::flags) return part::atom(val::i32, std::accumulate(x.truths, x.truths + x.size, int64_t{0}));
    return x.kind == part::longs ? of_long(int64_t(std::accumulate(x.numbers, x.numbers + x.size, uint64_t{0})))
                                 : part();
}

template <bool Greatest>
part extreme(const part& x, brief_room&) {
    // Without items there is nothing to point at, and the algorithms below would return `end`,
    // which must not be read. As longs have no nulls here, plain comparison is enough.
    if (x.kind != part::longs || !x.size) return {};
    const int64_t* const end = x.numbers + x.size;
    return of_long(Greatest ? *std::max_element(x.numbers, end) : *std::min_element(x.numbers, end));
}

template <bool Any>
part truth(const part& x, brief_room&) {
    if (x.kind != part::flags) return {};
    // Looks for the flag that settles the answer: a 1 for `any`, a 0 for `all`. With 1 0 1, `any`
    // finds its 1 and is true; `all` finds a 0, and found == false makes it false. Without items
    // `any` is false and `all` is true.
    return of_truth((std::find(x.truths, x.truths + x.size, Any) != x.truths + x.size) == Any);
}

template <int Side>
part side_of(const part& x, brief_room&) {
    // Takes a dictionary that is a value; one that is made up of parts, of kind `entries`, gives
    // up.
    if (x.kind != part::value || !q_keys_of({uintptr_t(x.whole), 0})) return {};
    return brief::look({uintptr_t(tal_items(x.whole)[Side]), 0});
}

// ---- words of two ----

part join_two(const part& x, const part& y, brief_room& room) {
    // Letters come first, as an atom of one letter and a text may be mixed freely here.
    if (has_letters(x) && has_letters(y)) {
        const std::string_view a = letters_of(x), b = letters_of(y);
        return written(a.size() + b.size(), room, [&](char* to) { return copy_text(copy_text(to, a), b); });
    }
    // True where both sides are of one kind, be it as vector or as atom, so that 1,2 3 and 2 3,1
    // and 1,2 take the same way.
    const auto are = [&](uint32_t kind, uintptr_t atom) {
        return (x.kind == kind || x.kind == atom) && (y.kind == kind || y.kind == atom);
    };
    // Returns the place behind what it wrote. In `put(y, put(x, all))` the inner call therefore
    // has to run first and puts x in front.
    const auto put = [&]<class Item>(const part& one, Item* to) {
        if (one.is_atom()) return *to = Item(one.payload), to + 1;
        return std::copy_n(reinterpret_cast<const Item*>(one.letters), one.size, to);
    };
    const size_t n = (x.is_atom() ? 1 : x.size) + (y.is_atom() ? 1 : y.size);
    if (are(part::flags, val::b8)) {
        uint8_t* const all = room.take<uint8_t>(n);
        return all ? (put(y, put(x, all)), of_flags(all, n)) : part();
    }
    // Just atoms need the test for null, since vectors of longs have none by their own rule.
    if (const auto is_null = [](const part& one) { return one.is_atom() && one.payload == type_row<TAL_I64>::null(); };
        are(part::longs, val::i64) && !is_null(x) && !is_null(y)) {
        int64_t* const all = room.take<int64_t>(n);
        return all ? (put(y, put(x, all)), of_numbers(all, n)) : part();
    }
    if (are(part::names, val::sym)) {
        uint32_t* const all = room.take<uint32_t>(n);
        return all ? (put(y, put(x, all)), of_names(all, n)) : part();
    }
    if (is_nothing(x) || is_nothing(y)) { // beside it an atom is a vector
        const part& other = is_nothing(x) ? y : x;
        // Kinds are compared by their order in the enum: vectors and lists come up to `list`,
        // while `entries` and `value` lie behind it and give up.
        return other.is_atom() ? enlisted(other, room) : other.kind <= part::list ? other : part();
    }
    // A list beside a vector or an atom gives up; two lists are joined item by item.
    if (x.kind != part::list || y.kind != part::list) return {};
    part* const all = room.take<part>(x.size + y.size);
    if (!all) return {};
    std::copy_n(y.items, y.size, std::copy_n(x.items, x.size, all));
    return collected(all, x.size + y.size, room);
}

// Those of a value, one by one.
part* items_of(const part& x, size_t from, size_t n, brief_room& room) {
    // Null where there is no room. An item that can't be looked at has kind `none`, on which
    // `collected` gives up later.
    part* const all = room.take<part>(n);
    for (size_t i = 0; all && i < n; ++i) all[i] = item(x, int64_t(from + i));
    return all;
}

// The caller sees to it that from + n is within x; nothing is checked here.
part some(part x, size_t from, size_t n, brief_room& room) {
    if (is_list(x)) {
        // Items of a value have to be looked up first, while those of a list of parts are already
        // there and are pointed into. No items make an empty list directly, because `collected`
        // would give up on them.
        const part* const items = n > few_items           ? nullptr
                                  : x.kind == part::value ? items_of(x, from, n, room)
                                                          : x.items + from;
        return !items ? part() : n ? collected(items, n, room) : of_list(items, 0);
    }
    const size_t width = item_width(x);
    // x is a copy, so its pointer may be moved, in bytes: for longs, from = 2 means 16. The items
    // stay where they are, and the result lives as long as they do. A width of 0 means that x is
    // no vector, and gives up.
    return x.letters += from * width, x.size = uint32_t(n), width ? x : part();
}

// Of a list that has fewer, or has atoms in it, the word itself knows what comes of it.
part take(const part& n, const part& x, brief_room& room) {
    constexpr int64_t most = 1024;
    // The limits also keep the smallest long away from `std::abs`, for which it has no positive
    // counterpart.
    if (n.kind != val::i64 || n.payload > most || n.payload < -most) return {};
    const size_t wanted = size_t(std::abs(n.payload));
    // An atom is repeated. A null long gives up in `vector_of`.
    if (x.is_atom()) return vector_of(x.kind, wanted, room, [&x](size_t) { return x.payload; });
    // Negative numbers take from the end: -2 of 5 items begins at 3. As wanted is at most size,
    // the slice that `some` needs is within x.
    if (const size_t size = size_t(std::max<int64_t>(count_of(x), 0)); wanted <= size)
        return some(x, n.payload < 0 ? size - wanted : 0, wanted, room);
    if (x.kind != part::text || !x.size || n.payload < 0) return {};
    return written(wanted, room, [&](char* to) {
        // Starts over at the end of the text: 5#"ab" is "ababa". The test above excludes an empty
        // text, by whose size one couldn't divide.
        for (size_t i = 0; i < wanted; ++i) *to++ = x.letters[i % x.size];
        return to;
    });
}

// Where y is among the items of x; their number where it is not, and -1 for what takes longer.
int64_t place_of(const part& x, const part& y) {
    if (x.kind == part::text && y.kind == val::c8)
        return int64_t(std::min<size_t>(find_byte(x.view(), char(y.payload)), x.size));
    if (x.kind == part::longs && y.kind == val::i64)
        return std::find(x.numbers, x.numbers + x.size, y.payload) - x.numbers;
    if (x.kind == part::names && y.kind == val::sym)
        return std::find(x.ids, x.ids + x.size, uint32_t(y.payload)) - x.ids;
    const int64_t n = count_of(x); // in nothing, letters are looked for one by one
    if (y.kind != part::text || (x.kind != part::list && x.kind != part::value) || n < 1 || n > few_items) return -1;
    int64_t found = n;
    // Runs backwards and doesn't stop at a hit, so that the first of equal items wins and every
    // item is seen to be a text. For "ab" in ("ab";"c";"ab"), found goes from 3 to 2 to 0.
    for (int64_t i = n; i-- > 0;) {
        const part one = item(x, i);
        if (one.kind != part::text) return -1;
        if (same_text(one.view(), y.view())) found = i;
    }
    return found;
}

part find(const part& x, const part& y, brief_room& room) {
    if (x.kind == part::text && y.kind == part::text) {
        int64_t* const all = x.size <= few_bytes::most ? room.take<int64_t>(y.size) : nullptr;
        if (!all) return {};
        const few_bytes known(x.view());
        std::ranges::transform(y.view(), all, [&](char c) {
            // Bit i stands for letter i, so the lowest bit that is set is the first place. In
            // "abca", 'a' has bits 0 and 3 and gives 0. No bits mean that the letter is missing,
            // and the answer is the size. This is why x has a limit on its length.
            const uint32_t found = known.where(c);
            return found ? int64_t(std::countr_zero(found)) : int64_t(x.size);
        });
        return of_numbers(all, y.size);
    }
    const int64_t at = place_of(x, y);
    return at < 0 ? part() : of_long(at);
}

part among(const part& x, const part& y, brief_room& room) {
    if (x.kind == part::names && y.kind == part::names) {
        uint8_t* const all = room.take<uint8_t>(x.size);
        const uint32_t* const end = y.ids + y.size;
        // The answer has one flag for each item of x, while y is what gets searched.
        for (uint32_t i = 0; all && i < x.size; ++i) all[i] = std::find(y.ids, end, x.ids[i]) != end;
        return all ? of_flags(all, x.size) : part();
    }
    if (x.kind == part::text && y.kind == part::text) {
        uint8_t* const all = room.take<uint8_t>(x.size);
        if (!all) return {};
        std::ranges::transform(x.view(), all, [&](char c) { return find_byte(y.view(), c) != std::string_view::npos; });
        return of_flags(all, x.size);
    }
    if (x.kind == val::c8 && y.kind == val::c8) return of_truth(x.payload == y.payload);
    // The arguments change sides: x is sought in y. A place equal to the count means that it isn't
    // there, and -1 still has to give up rather than be false.
    const int64_t at = place_of(y, x);
    return at < 0 ? part() : of_truth(at < count_of(y));
}

// Parts of a text or vector that begin at those places, or have so many letters.
part cut(const part& at, const part& x, brief_room& room) {
    // Where `at` is neither a long nor longs, the width is 0 and the next test gives up.
    const int64_t width = at.kind == val::i64 ? at.payload : 0, size = x.size;
    if (x.is_atom() || !x.size || (at.kind == part::longs ? !at.size : width < 1)) return {};
    // Rounded up, so that a shorter last part counts: 7 letters by 3 are (7 - 1) / 3 + 1 = 3
    // parts, from 0, 3 and 6.
    const int64_t n = at.kind == part::longs ? at.size : (size - 1) / width + 1;
    part* const all = n <= few_items ? room.take<part>(size_t(n)) : nullptr;
    // The place behind the last part is the end of x, so that part i can reach from place(i) to
    // place(i + 1) without a special case.
    const auto place = [&](int64_t i) { return i == n ? size : width ? i * width : at.numbers[i]; };
    for (int64_t i = 0; all && i < n; ++i) {
        const int64_t from = place(i), end = place(i + 1);
        // Places have to rise strictly and stay within x. This turns away negative, repeated and
        // falling ones, and so empty parts as well.
        if (from < 0 || from >= end || end > size) return {};
        if (!(all[i] = some(x, size_t(from), size_t(end - from), room)).kind) return {};
    }
    return all ? of_list(all, size_t(n)) : part();
}

// `names _ d`
part without(const part& gone, const part& x, brief_room& room) {
    const part all = entries_of(x, room);
    // Flags the keys that are to go and takes the places of the rest. For keys a, b, c without b
    // the flags are 0 1 0 and the places 0 2. A step that gives up leaves an empty part, which the
    // next one passes on.
    const part there = all.kind ? among(all.items[0], gone, room) : part(),
               left = there.kind ? places<false>(there, room) : part();
    if (!left.kind) return {};
    const part values = left.size ? at_place(all.items[1], left, room) : of_list(nullptr, 0);
    return values.kind ? entries_of(at_place(all.items[0], left, room), values, room) : part();
}

part drop(const part& n, const part& x, brief_room& room) {
    // The kind on the left decides what is meant: names remove keys, longs are places to cut at,
    // and a single long is how many to drop.
    if (n.kind == part::names) return without(n, x, room);
    if (n.kind == part::longs) return cut(n, x, room);
    // The smallest long has no positive counterpart, so `std::abs` may not be given it.
    if (n.kind != val::i64 || n.payload == INT64_MIN) return {};
    const size_t size = size_t(std::max<int64_t>(count_of(x), 0)),
                 gone = std::min<size_t>(size_t(std::abs(n.payload)), size);
    return some(x, n.payload < 0 ? 0 : gone, size - gone, room);
}

// `x . path`
part at_path(const part& x, const part& path, brief_room&) {
    if (path.kind != part::longs || !path.size) return {};
    part found = x;
    for (uint32_t i = 0; i < path.size; ++i) {
        // Compared as unsigned, so a negative index fails too. What can't be counted has a
        // negative count, which becomes 0 here and lets no index through.
        if (uint64_t(path.numbers[i]) >= uint64_t(std::max<int64_t>(count_of(found), 0))) return {};
        // One level deeper with each number: in ("ab";"cd"), the path 1 0 goes to "cd" and then to
        // "c".
        found = item(found, path.numbers[i]);
    }
    return found;
}

} // namespace

namespace brief {

// A list of atoms of one kind is a vector.
part collected(const part* items, size_t n, brief_room& room) {
    const uint32_t kind = n ? items[0].kind : uint32_t(val::none);
    const bool alike = std::all_of(items, items + n, [kind](const part& x) { return x.kind == kind; });
    const auto fits = [](const part& x) {
        return x.kind != val::none && x.kind != part::value;
    }; // records make a table
    // Without items nothing tells which kind of vector it would be; callers that may have none
    // deal with that beforehand.
    if (!n) return {};
    if (!alike || kind >= part::text) {
        if (!std::all_of(items, items + n, fits)) return {};
        // The payload is a placeholder that `items` replaces, as they share a union. The list
        // points to the items it was given, so they must last as long as it does; a vector, in
        // contrast, gets copies of the payloads.
        part all = of_long(0);
        return all.kind = part::list, all.size = uint32_t(n), all.items = items, all;
    }
    return vector_of(kind, n, room, [items](size_t i) { return items[i].payload; });
}

part enlisted(const part& x, brief_room& room) {
    // A list gives up. An atom becomes a vector of one through `collected`, and a text becomes a
    // list with one text in it.
    part* const one = x.kind == part::list ? nullptr : room.take<part>(1);
    return one ? (*one = x, collected(one, 1, room)) : part();
}

part entries_of(const part& x, brief_room& room) {
    if (x.kind != part::value) return x.kind == part::entries ? x : part();
    // A value must have keys and carry no attributes to be taken apart; otherwise it is left to
    // the usual way.
    const bool plain = q_keys_of({uintptr_t(x.whole), 0}) && !x.whole->attrs;
    return plain ? entries_of(look({uintptr_t(tal_items(x.whole)[0]), 0}), look({uintptr_t(tal_items(x.whole)[1]), 0}),
                              room)
                 : part();
}

part entries_of(const part& keys, const part& values, brief_room& room) {
    part* const both = keys.kind && values.kind ? room.take<part>(2) : nullptr;
    if (!both) return {};
    // Keys first, then values: `count`, `places`, `without` and `at_place` rely on this order.
    both[0] = keys, both[1] = values;
    part all = of_list(both, 2);
    return all.kind = part::entries, all;
}

part join(const part* all, int n, brief_room& room) {
    if (std::all_of(all, all + n, has_letters)) {
        // Sizes are added up first, so that the text is written in one go instead of once more for
        // each pair.
        size_t size = 0;
        for (int i = 0; i < n; ++i) size += letters_of(all[i]).size();
        return written(size, room, [&](char* to) {
            return copy_texts(to, 0, n, {}, [all](char* to, int64_t i) { return copy_text(to, letters_of(all[i])); });
        });
    }
    part joined = all[n - 1];
    // From right to left, as x,y,z means x,(y,z) in q. It stops as soon as a pair gives up.
    for (int i = n - 1; i-- > 0 && joined.kind;) joined = join_two(all[i], joined, room);
    return joined;
}

part at_place(const part& x, const part& i, brief_room& room) {
    // A negative n is huge as unsigned and gets through the comparison, so it is tested again
    // before an item is read. An index out of range goes on to the tests below, none of which
    // takes a single long, and gives up.
    if (i.kind == val::i64)
        if (const int64_t n = count_of(x); uint64_t(i.payload) < uint64_t(n))
            return n < 0 ? part() : item(x, i.payload);
    if (i.kind == part::longs && item_width(x)) {
        const auto pick = [&]<class Item>(const Item* from) {
            Item* const all = room.take<Item>(i.size);
            for (uint32_t k = 0; all && k < i.size; ++k) {
                // One index out of range gives up the whole answer, since the null that belongs
                // there can't be among longs.
                if (uint64_t(i.numbers[k]) >= x.size) return part();
                all[k] = from[i.numbers[k]];
            }
            return all ? of_items(x.kind, all, i.size) : part();
        };
        return with_items_of(x, pick);
    }
    // A list of indexes gives an answer of the same shape: each of its items is looked up by a
    // call of its own.
    const bool rows = i.kind == part::list || (i.kind == part::value && i.whole->type == TAL_LIST);
    if (rows && x.kind != part::value)
        return each_item(i, room, [&](const part& one) { return at_place(x, one, room); });
    if (is_list(x) && i.kind == part::longs && i.size) {
        part* const all = room.take<part>(i.size);
        for (uint32_t k = 0; all && k < i.size; ++k)
            if (uint64_t(i.numbers[k]) >= uint64_t(count_of(x)) || !(all[k] = item(x, i.numbers[k])).kind) return {};
        // Goes through `collected`, so that atoms of one kind that were picked from a mixed list
        // become a vector.
        return all ? collected(all, i.size, room) : part();
    }
    if (!is_dictionary(x)) return {};
    if (i.kind == part::names) return each_item(i, room, [&](const part& key) { return at_place(x, key, room); });
    if (x.kind == part::entries) {
        // `place_of` answers the number of keys for one that is missing and -1 where it can't
        // tell; both give up.
        const int64_t at = i.is_atom() ? place_of(x.items[0], i) : -1;
        return at >= 0 && at < count_of(x.items[0]) ? item(x.items[1], at) : part();
    }
    if (!i.is_atom() || !q_keys_of({uintptr_t(x.whole), 0})) return {};
    return brief::look(on_registers::item_of({uintptr_t(x.whole), 0}, {i.kind, i.payload}));
}

part match(const part& x, const part& y, brief_room&) {
    // Floats are kept out, as equal bits are not what decides whether they match. Lists and
    // dictionaries are kept out too.
    const auto is_plain = [](const part& one) {
        return one.is_atom() ? one.kind != val::f64 : one.kind >= part::text && one.kind <= part::names;
    };
    if (!is_plain(x) || !is_plain(y)) return {};
    // The kind counts, so a long doesn't match an `i32` of the same number, nor an atom a vector
    // of one item.
    if (x.kind != y.kind || x.size != y.size) return of_truth(false);
    if (x.is_atom()) return of_truth(x.payload == y.payload);
    // Vectors are compared as bytes, whatever their kind; for names these are the ids. Kind and
    // size are equal by now, so both have the same number of bytes.
    return of_truth(same_text({x.letters, x.size * item_width(x)}, {y.letters, y.size * item_width(y)}));
}

// Names are compared whole: "count each" and "where not" are entries of their own, with one
// function that does both steps. A name that isn't here gives null.
brief_word vector_word_of(std::string_view name) {
    static constexpr std::pair<std::string_view, brief_word> all[] = {{"reverse", reversed},
                                                                      {"distinct", distinct},
                                                                      {"til", first_numbers},
                                                                      {"first", end_of<false>},
                                                                      {"last", end_of<true>},
                                                                      {"count", count},
                                                                      {"count each", lengths},
                                                                      {"enlist", enlisted},
                                                                      {"sum", sum},
                                                                      {"max", extreme<true>},
                                                                      {"min", extreme<false>},
                                                                      {"any", truth<true>},
                                                                      {"all", truth<false>},
                                                                      {"not", opposite},
                                                                      {"flip", turned},
                                                                      {"where", places<true>},
                                                                      {"where not", places<false>},
                                                                      {"key", side_of<0>},
                                                                      {"value", side_of<1>}};
    const auto* const known = std::ranges::find(all, name, &std::pair<std::string_view, brief_word>::first);
    return known == std::end(all) ? nullptr : known->second;
}
brief_pair vector_pair_of(std::string_view name) {
    // `cut` and `_` overlap: `drop` hands vectors of longs on to `cut`, while a single long is a
    // width for the one and a number of items for the other.
    static constexpr std::pair<std::string_view, brief_pair> all[] = {{",", join_two}, {"#", take},     {"_", drop},
                                                                      {"?", find},     {"in", among},   {"~", match},
                                                                      {"cut", cut},    {"@", at_place}, {".", at_path}};
    const auto* const known = std::ranges::find(all, name, &std::pair<std::string_view, brief_pair>::first);
    return known == std::end(all) ? nullptr : known->second;
}

} // namespace brief
