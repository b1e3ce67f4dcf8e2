// A typed vector is searched by the engine, for all that is asked at once. Here everything else is brought to that:
// rows of tables, dictionaries by their values, lists within lists. The engine's -1 for a miss becomes q's count of
// what was searched.
#include "qlang/behaviour/search.h"

#include <algorithm>
#include <bitset>
#include <vector>

#include "ops/expression/member_set.h"
#include "ops/index/find.h"
#include "ops/index/index.h"
#include "ops/keys/key_column.h"
#include "ops/rows/depth.h"
#include "ops/rows/fill.h"
#include "ops/rows/item_kinds.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_values.h"
#include "runtime/pool.h"

namespace {

// The type tags are compared as a range, so this relies on TAL_I16 to TAL_I64 lying next to each
// other. Bytes are outside it, which is why admits names TAL_U8 separately.
bool whole_number(int8_t t) { return t >= TAL_I16 && t <= TAL_I64; }
bool real_number(int8_t t) { return t == TAL_F32 || t == TAL_F64; }

// Whether items of type t may be looked for among items of type c.
bool admits(int8_t c, int8_t t) {
    // An enumeration passes here whatever c is, as its tag says nothing of the values behind it.
    if (t == c || t == TAL_ENUM) return true;
    // Widths may differ within a family: bytes and whole numbers meet each other, and so do the
    // two float types. A whole number is not admitted among floats, nor a float among whole
    // numbers.
    if (whole_number(c)) return t == TAL_U8 || whole_number(t);
    return (c == TAL_U8 && whole_number(t)) || (real_number(c) && real_number(t));
}

// The engine's answer with the null of a miss replaced by the count of what was searched.
ref miss_is_count(ref positions, int64_t n) {
    if (positions.failed()) return positions;
    // An atom was asked for, so one position comes back and there is no vector to go through.
    if (tal_is_atom(positions)) return positions->i64 < 0 ? tal_i64(n) : std::move(positions);
    // The address is taken before positions is moved into fill_items, as it can't be read through
    // that name afterwards.
    int64_t* place = tal_data<int64_t>(positions);
    return fill_items(std::move(positions), [place, n](int64_t start, int64_t end) {
        // The shift gives all ones for a negative place and zero otherwise. With n = 5, a place of
        // -1 becomes -1 ^ (-1 ^ 5) = 5, while a place of 3 is combined with 0 and stays 3. Any
        // negative value counts as a miss, so a null long is replaced as well.
        for (int64_t i = start; i < end; ++i) place[i] ^= (place[i] >> 63) & (place[i] ^ n); // no branch to guess
        return false;
    });
}

// y as one item of the list x.
ref find_item(tal_t* x, tal_t* y) {
    // Wrapped in a list of one, y is a single thing to look for, even if it is a vector whose
    // items would otherwise be looked up one by one. The answer then has one place, which is
    // handed back as an atom.
    ref probe = tal_list_of(share(y));
    if (probe.failed()) return probe;
    ref found = miss_is_count(find_fn(x, probe), x->len);
    return found.failed() ? std::move(found) : tal_i64(tal_data<int64_t>(found)[0]);
}

// How deep a list is that has such items as the first of x.
int64_t list_depth(const tal_t* x) { return 1 + (x->len ? q_index_depth(tal_items(x)[0]) : 0); }

// Each item of the list y by itself: a whole item of x, or a list of them. What can be is looked up together, as every
// search goes through all of x.
ref find_each(tal_t* x, tal_t* y, int64_t n) {
    // Each item of y gets a role, the items to be looked up are gathered in one list, and the
    // places found are dealt out again in the same order. Take x with the items 10, 20, 30 and y
    // as (20; 30 40): 20, 30 and 40 are looked up together, give 1 2 3, and the answer is (1; 2
    // 3), where 3 is the miss.
    const int64_t rank = list_depth(x);
    const std::span<tal_t*> wanted(tal_items(y), size_t(y->len));
    enum role : uint8_t { missing, whole, items, apart };
    const auto role_of = [&](tal_t* item) {
        const int64_t depth = q_index_depth(item);
        // An atom can't equal an item that is itself a list, so it is a miss without a search.
        if (!item || n == 0 || (depth == 0 && rank > 1)) return missing;
        if (rank > 1 ? depth < rank : depth == 0) return whole;
        // A plain vector sought among atoms has its items looked up with the rest. Anything deeper
        // goes through a search of its own.
        return rank <= 1 && tal_is_vector(item) && item->type <= TAL_TIME ? items : apart;
    };
    // If every item is whole, y already is the list to look up and nothing needs to be gathered.
    if (n > 0 && std::all_of(wanted.begin(), wanted.end(), [&](tal_t* item) { return role_of(item) == whole; }))
        return miss_is_count(find_fn(x, y), n);

    ref together = tal_list_new(y->len);
    for (tal_t* item : wanted) {
        const role as = role_of(item);
        if (as == whole) together = tal_list_append(std::move(together), item);
        // The condition on the role stands in the loop's head, so for the other roles the loop
        // doesn't run at all.
        for (int64_t i = 0; as == items && i < item->len && !together.failed(); ++i)
            together = tal_list_push(std::move(together), collection_elem(item, i));
        if (together.failed()) return together;
    }
    const ref places = miss_is_count(find_fn(x, together), n);
    if (places.failed()) return places.share();
    const int64_t* place = tal_data<int64_t>(places);
    // This second pass must ask role_of for the same items in the same order as the first, since
    // place moves on by exactly what each item put into the gathered list: one for a whole item,
    // its length for a vector, nothing for the other two roles.
    q_results found(y->len);
    for (tal_t* item : wanted) {
        ref at;
        switch (role_of(item)) {
        case missing: at = tal_i64(n); break;
        case whole: at = tal_i64(*place++); break;
        // The comma matters: the places are copied first, and then the pointer steps over them.
        case items: at = tal_vec_from_raw(TAL_I64, place, item->len), place += item->len; break;
        case apart: at = q_search_find(x, item); break;
        }
        if (!found.add(std::move(at))) break;
    }
    return found.done();
}

// ---- lists of atoms and lists ----

bool is_letter(const tal_t* x) { return x && x->type == -TAL_CHARV; }

// The other form of a letter, which is also the text of that one letter. Absent for all else.
ref other_form(const tal_t* x) {
    // A letter and a text of length one are different values to the engine. This turns each into
    // the other, and callers test the result for being absent before they use it.
    if (is_letter(x)) return tal_charv({x->code, 1});
    return x && x->type == TAL_CHARV && x->len == 1 ? collection_elem(x, 0) : ref();
}

// Texts in a list that holds some, among other things. What is there in the wanted form comes first.
ref find_texts_among(tal_t* x, tal_t* y) {
    // The texts of x are copied into a list of their own, and row remembers where each one stood.
    // For x = ("a"; "bc"; 5) with "a" a letter, the list is "bc", "a" and row is 1 0 3. A sought
    // text "a" is found at 1 and so at row 0 of x.
    ref texts = tal_list_new(x->len);
    std::vector<int64_t> row;
    // Two passes, true texts before letters, so that a text further down in x wins over a letter
    // that stands earlier.
    for (const bool letters : {false, true}) {
        for (int64_t i = 0; i < x->len && !texts.failed(); ++i) {
            const tal_t* item = tal_items(x)[i];
            if (letters ? !is_letter(item) : !item || item->type != TAL_CHARV) continue;
            texts = tal_list_push(std::move(texts), letters ? other_form(item) : share(tal_items(x)[i]));
            row.push_back(i);
        }
    }
    if (texts.failed()) return texts;
    // One more entry for the miss: find gives texts->len for it, and this maps that to x->len
    // without a test.
    row.push_back(x->len);
    ref found = miss_is_count(find_fn(texts, y), texts->len);
    if (found.failed()) return found;
    for (int64_t& at : items<int64_t>(found)) at = row[size_t(at)];
    return found;
}

// Where y, a list, stands in a list of atoms and lists: the places of what is one item, and of the items of all else,
// level by level, as every search goes through all of x.
class search_by_level {
public:
    // The item kinds are kept by reference and must outlive this object. An object serves one
    // search, as the places and their cursors are not reset.
    search_by_level(tal_t* x, const item_kinds& held) : x(x), held(held) {}

    // First y as a whole, if x has items of its type; a hit ends the search with one position.
    // Otherwise y is looked up level by level. For x = (1; 2 3; "a") and y = (1; (2 3; 9)), the
    // first level gives 0 and a mark for the inner list, the second gives 1 and the miss 3, and
    // the answer is (0; 1 3).
    ref find(tal_t* y) {
        if (held.type_of(y)) { // else it can only be taken apart
            const ref one = tal_list_of(share(y)), found = one.failed() ? one.share() : q_find_items(x, one);
            if (found.failed() || tal_data<int64_t>(found)[0] < x->len)
                return found.failed() ? found.share() : tal_i64(tal_data<int64_t>(found)[0]);
        }
        ref level = share(y);
        while (level->len) {
            // Depth is limited here too, because this loop doesn't recurse and so no nesting guard
            // would stop it. The depth of y is measured once, before the first level is stored.
            if (places.size() > nesting_limit || (places.empty() && q_index_depth(y) >= nesting_limit))
                return q_err(Q_ERR_STACK);
            // The list called below gathers the items of everything on this level that has to be
            // taken apart. They form the next level, and an empty one ends the loop.
            ref found = q_find_items(x, level), below = tal_list_new(0);
            if (found.failed()) return found;
            for (int64_t i = 0; i < level->len; ++i) {
                tal_t* item = tal_items(level)[i];
                int64_t& at = tal_data<int64_t>(found)[i];
                // Found, or looked for whole and not there: either way the place already holds the
                // final answer.
                if (at < x->len || is_one(held, item)) continue;
                at = apart;
                // Items are appended parent by parent, left to right. The method answer reads them
                // back in that order, so it must not change here alone.
                for (int64_t k = 0, n = q_count(item); k < n && !below.failed(); ++k)
                    below = tal_list_push(std::move(below), q_item(item, k));
            }
            if (below.failed()) return below;
            places.push_back({std::move(found)});
            level = std::move(below);
        }
        return answer(y, 0);
    }

    // Whether a value is looked for whole, there or not.
    static bool is_one(const item_kinds& held, const tal_t* item) {
        const bool may_be_apart = item && (item->type == TAL_STR || item->type == TAL_LIST) && item->len;
        return !is_collection(item) || (held.type_of(item) && !may_be_apart);
    }

private:
    // Can't be mistaken for a position, since misses have been turned into the count by the time
    // it is written.
    static constexpr int64_t apart = -1;
    struct places_of_level {
        ref found;
        // How many places of this level have been read. It runs on across all parents of the
        // level, and so needs no offset for each of them.
        int64_t next = 0;
    };

    // Builds the answer in the shape of y: a stored position is taken as it is, and a mark leads
    // one level down into the item.
    ref answer(tal_t* list, size_t depth) {
        nesting level;
        if (level.too_deep()) return q_err(Q_ERR_STACK);
        q_results out(list->len);
        for (int64_t i = 0; i < list->len; ++i) {
            // The reference stays valid through the recursion, because places no longer grows once
            // the answer is being built.
            places_of_level& here = places[depth];
            const int64_t at = tal_data<int64_t>(here.found)[here.next++];
            if (at != apart) {
                if (!out.add_item<type_row<TAL_I64>>(at)) break;
            } else {
                const ref item = q_item(list, i);
                if (!out.add(item.failed() ? item.share() : answer(item, depth + 1))) break;
            }
        }
        ref all = out.done();
        // With nothing to look for, the answer is an empty vector of longs and not an empty
        // general list.
        return q_type_is_empty_list(all) ? q_type_empty(TAL_I64) : std::move(all);
    }

    tal_t* x;
    const item_kinds& held;
    std::vector<places_of_level> places;
};

// Three ways: a non-empty general list goes level by level, a vector of a type that x doesn't hold
// is looked up item by item, and all else is sought as one item.
ref find_in_mixed(tal_t* x, tal_t* y, const item_kinds& held) {
    if (y->type == TAL_LIST && y->len) return search_by_level(x, held).find(y);
    if (!search_by_level::is_one(held, y)) return miss_is_count(find_fn(x, y), x->len);
    const ref one = tal_list_of(share(y)), found = one.failed() ? one.share() : q_find_items(x, one);
    return found.failed() ? found.share() : tal_i64(tal_data<int64_t>(found)[0]);
}

// ---- any list ----

ref find_in_list(tal_t* x, tal_t* y) {
    // An atom among atoms is tried first, since finding it needs no knowledge of the other items.
    // Only a letter that was missed goes on, and only where x holds texts, as it may be there as a
    // text of length one.
    const bool atoms_first = x->len && tal_items(x)[0] && tal_items(x)[0]->type < 0;
    if (atoms_first && tal_is_atom(y)) { // there or not, whatever else the list holds
        ref found = miss_is_count(find_fn(x, y), x->len);
        if (found.failed() || found->i64 < x->len || !is_letter(y) || !item_kinds(x).texts()) return found;
    }
    const item_kinds held(x);
    if (held.mixed()) return find_in_mixed(x, y, held);
    // From here the items of x are of one kind, and the two depths decide whether y is one item or
    // a list of them. For a list of strings rank is 2: a string, of depth 1, is one item, and a
    // list of strings, of depth 2, is many.
    int64_t n = x->len, rank = list_depth(x), probe_rank = q_index_depth(y);
    if (n > 0 && probe_rank == rank - 2) { // one level short: `("ab";"cd")` searched for "a" as a string
        ref wrapped = q_enlist(y);
        return wrapped.failed() ? std::move(wrapped) : find_item(x, wrapped);
    }
    if (y->type == TAL_LIST) return n > 0 && probe_rank == rank - 1 ? find_item(x, y) : find_each(x, y, n);
    // Among atoms, or for something that has no items of its own, the engine's own reading of y is
    // the right one. A vector that gets past this is sought as one item of a list of lists.
    if (rank <= 1 || !q_iterates(y)) return miss_is_count(find_fn(x, y), n);
    return find_item(x, y);
}

bool holds_texts(tal_t* column) {
    return column->len && (column->type == TAL_STR || (column->type == TAL_LIST && item_kinds(column).texts()));
}

// A column with texts in place of its letters.
ref letters_as_texts(tal_t* column) {
    // A char vector as a column has a letter in each row, so "abc" becomes the three texts "a",
    // "b" and "c".
    if (column->type == TAL_CHARV) {
        const std::string_view all{tal_data<char>(column), size_t(column->len)};
        return make_texts(column->len, [&](int64_t i) { return all.substr(size_t(i), 1); });
    }
    if (column->type != TAL_LIST || !std::any_of(tal_items(column), tal_items(column) + column->len, is_letter))
        return share(column);
    // A new list is built, so the caller's column keeps its letters.
    ref out = tal_list_new(column->len);
    for (int64_t i = 0; i < column->len && !out.failed(); ++i) {
        tal_t* item = tal_items(column)[i];
        out = tal_list_push(std::move(out), is_letter(item) ? other_form(item) : share(item));
    }
    return out;
}

// The probe lines y up with the columns of the table and later gives the positions the shape that
// y asks for. Types are checked for every column before the search begins.
ref find_rows(tal_t* table, tal_t* y) {
    q_probe probe(table, y);
    if (probe.problem) return std::move(probe.problem);
    for (size_t k = 0; k < probe.keys.size(); ++k) {
        if (!q_search_admits(probe.keys[k], probe.columns[k])) return q_err(Q_ERR_TYPE);
    }
    // These are borrowed pointers; the probe owns the columns and has to live until the search is
    // done.
    const std::vector<tal_t*> keys(probe.keys.begin(), probe.keys.end()),
        columns(probe.columns.begin(), probe.columns.end());
    return probe.answer(miss_is_count(q_find_rows(keys, columns, probe.rows), tal_table_nrows(table)));
}

// positions < n, through nested answers.
ref below(tal_t* positions, int64_t n) {
    // A miss is n itself, so being less than n means being found. Lists of positions keep their
    // nesting: with n = 3, (0; 1 3) becomes (1b; 10b).
    if (positions->type == -TAL_I64) return tal_bool(positions->i64 < n);
    if (positions->type == TAL_I64) {
        ref answer = tal_vec_of_len(TAL_B8, positions->len);
        if (answer.failed()) return answer;
        for (int64_t i = 0; i < positions->len; ++i) tal_data<uint8_t>(answer)[i] = tal_data<int64_t>(positions)[i] < n;
        return answer;
    }
    q_results answer(positions->len);
    for (tal_t* item : std::span(tal_items(positions), size_t(positions->len))) {
        if (!answer.add(below(item, n))) break;
    }
    return answer.done();
}

bool is_number(const tal_t* x) { return (tal_is_atom(x) || tal_is_vector(x)) && q_type_is_num_tag(x->type); }
// Atoms carry the negated tag of their vector, so the sign is dropped before comparing.
bool is_real(const tal_t* x) { return real_number(int8_t(x->type < 0 ? -x->type : x->type)); }

// f(values, item) for each item of a list of lists. The values get an index when many of them are short.
template <class F>
ref each_stretch(tal_t* list, tal_t* values, F&& f) {
    return q_each_item(list, [&](tal_t* item) {
        index_on_search(values, q_count(item));
        return f(values, item);
    });
}

// Going through the registered word gives `within` the same treatment of dictionaries and nested
// lists that the comparison itself has.
ref apply_word(const char* verb, tal_t* x, tal_t* y) {
    tal_t* args[] = {x, y};
    return q_apply_below(q_registry_lookup_name(verb, 2), args, 2);
}

ref bound(tal_t* x, tal_t* y, int64_t i, const char* verb) {
    ref limit = q_item(y, i);
    if (limit.failed()) return limit;
    return apply_word(verb, x, limit);
}

// One pass marks the letters of y, another reads the marks for x, so the cost doesn't multiply
// with the length of y. Letters are read as unsigned bytes, which keeps each index between 0 and
// 255.
ref among_letters(tal_t* x, tal_t* y) {
    ref flags = tal_vec_of_len(TAL_B8, x->len);
    if (flags.failed()) return flags;
    std::bitset<256> letters;
    for (const uint8_t c : items<uint8_t>(y)) letters.set(c);
    std::ranges::transform(items<uint8_t>(x), tal_data<uint8_t>(flags), [&](uint8_t c) { return uint8_t(letters[c]); });
    return flags;
}

// Between two values of x's own type; nothing where comparing takes more than a look at the items.
ref between(tal_t* x, tal_t* y) {
    // An absent result sends q_within on to the general way. That happens for atoms, lists,
    // symbols, bounds of another type and anything but two bounds.
    if (x->type <= 0 || x->type > TAL_TIME || x->type == TAL_SYM || y->type != x->type || y->len != 2) return {};
    if (x->len > tal_task_items) return {}; // for all threads
    return with_type(x->type, [&]<class T>(type_tag<T>) -> ref {
        using item = typename T::item;
        // Floats and guids are left to the general comparison, as a plain <= on the stored items
        // doesn't settle their order.
        if constexpr (T::is_float || T::cls == type_class::guid) return {};
        else {
            const item low = tal_data<item>(y)[0], high = tal_data<item>(y)[1];
            ref flags = tal_vec_of_len(TAL_B8, x->len);
            if (flags.failed()) return flags;
            // Both ends belong to the range: 1 5 9 within 3 9 gives 011b. The single & evaluates
            // both sides and needs no branch.
            std::ranges::transform(items<item>(x), tal_data<uint8_t>(flags),
                                   [=](item i) { return uint8_t((low <= i) & (i <= high)); });
            return flags;
        }
    });
}

} // namespace

// Anything but a plain typed vector passes, because its items are judged elsewhere. A list passes
// if each of its items does, and one nested too deeply is refused, which callers report as a type
// error.
bool q_search_admits(const tal_t* x, const tal_t* probe) {
    if (!tal_is_vector(x) || x->type > TAL_TIME) return true;
    if (probe->type == TAL_LIST) {
        nesting level;
        if (level.too_deep()) return false;
        return std::all_of(tal_items(probe), tal_items(probe) + probe->len,
                           [&](tal_t* item) { return !item || q_search_admits(x, item); });
    }
    if (tal_is_atom(probe)) return admits(x->type, int8_t(-probe->type));
    if (probe->type == TAL_STR) return x->type == TAL_CHARV || probe->len == 0;
    // An empty vector holds nothing that could clash, so its type doesn't matter.
    return tal_is_vector(probe) && (probe->len == 0 || admits(x->type, probe->type));
}

// Declared ahead because search and search_texts call each other.
static ref search(tal_t* x, tal_t* y);

// Where a side is a long list of strings: texts among texts as they are kept, all else as lists.
static ref search_texts(tal_t* x, tal_t* y) {
    // The order of cases counts. Texts against texts go straight to the engine, and a char vector
    // is one text, not so many letters. A single letter is sought as a text of length one. What
    // remains is unpacked into lists.
    const auto has_texts = [](const tal_t* v) { return v->len > 0 && (v->type == TAL_STR || is_text_list(v)); };
    if (has_texts(x) && is_collection(y) && has_texts(y)) return miss_is_count(find_fn(x, y), x->len);
    if (has_texts(x) && y->type == TAL_CHARV) return find_item(x, y);
    if (has_texts(x) && is_letter(y)) {
        const ref text = other_form(y);
        return text.failed() ? text.share() : find_item(x, text);
    }
    if (x->type == TAL_LIST && y->len > 0) { // y is a column of texts
        if (const item_kinds held(x); held.mixed() && held.texts()) return find_texts_among(x, y);
    }
    // Unpacked, neither side is a string vector any more, so search takes one of its other
    // branches and doesn't come back here.
    const ref a = texts_as_list(x), b = texts_as_list(y);
    return a.failed() ? a.share() : b.failed() ? b.share() : search(a, b);
}

// Sorts out the kinds of x and y from the most particular to the plainest. Each case relies on the
// earlier ones having taken their share, so that the last line meets a typed vector and a probe of
// a fitting type.
static ref search(tal_t* x, tal_t* y) {
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (q_type_is_table(x)) return find_rows(x, y);
    if (q_type_is_dict(x)) {
        ref at = q_search_find(tal_dict_vals(x), y);
        // The positions are looked up among the keys. A miss is the count, which lies past the
        // last key and so gives the null of the keys.
        return at.failed() ? std::move(at) : q_keys_at(tal_dict_keys(x), at);
    }
    if (x->type == TAL_STR || y->type == TAL_STR) return search_texts(x, y);
    if (x->type == TAL_LIST) return find_in_list(x, y);
    if (q_enum_is(x) || q_enum_is(y)) {
        ref values = q_enum_plain(x), wanted = q_enum_plain(y);
        if (values.failed()) return values;
        if (wanted.failed()) return wanted;
        // If a side is still an enumeration after being resolved, searching again would not end,
        // so it is a type error.
        return q_enum_is(values) || q_enum_is(wanted) ? q_err(Q_ERR_TYPE) : search(values, wanted);
    }
    if (!tal_is_vector(x) || !q_search_admits(x, y)) return q_err(Q_ERR_TYPE);
    // A nested y is taken item by item, each with a search of its own, and the answer has the same
    // nesting.
    if (q_holds_lists(y)) return each_stretch(y, x, search);
    return miss_is_count(find_fn(x, y), x->len);
}

bool q_search_is_one(tal_t* x, tal_t* y) {
    const item_kinds held(x);
    if (!held.mixed()) return q_index_depth(y) < list_depth(x);
    // Either it is whole by its type, or x has nothing of its type and it can't be whole. In
    // between are lists that could be read both ways, and for those the search below decides. A
    // failure there counts as no.
    if (search_by_level::is_one(held, y) || !held.type_of(y)) return search_by_level::is_one(held, y);
    const ref one = tal_list_of(share(y)), found = one.failed() ? one.share() : q_find_items(x, one);
    return !found.failed() && tal_data<int64_t>(found)[0] < x->len;
}

ref q_find_items(tal_t* x, tal_t* wanted) {
    const int64_t n = x->len;
    // A char vector is spread into a list of letters, so that each of them can be tried in its
    // other form as well.
    if (wanted->type == TAL_CHARV) {
        const ref letters = q_list_uncollapse(wanted);
        return letters.failed() ? letters.share() : q_find_items(x, letters);
    }
    ref found = miss_is_count(find_fn(x, wanted), n);
    if (found.failed() || wanted->type != TAL_LIST) return found;
    ref others = tal_list_new(0);
    std::vector<int64_t> row;
    for (int64_t i = 0; i < wanted->len && !others.failed(); ++i) {
        // Only misses are tried again, so a value that stands in x in the form asked for keeps
        // that place.
        if (tal_data<int64_t>(found)[i] < n) continue;
        if (ref other = other_form(tal_items(wanted)[i])) {
            others = tal_list_push(std::move(others), std::move(other));
            row.push_back(i);
        }
    }
    if (others.failed()) return others;
    // Nothing to try again, or a general list without texts, where another form would not help.
    if (row.empty() || (x->type == TAL_LIST && !item_kinds(x).texts())) return found;
    const ref again = miss_is_count(find_fn(x, others), n);
    if (again.failed()) return again.share();
    // For x = ("ab"; "a"; 3) with "a" a text, and the letter "a" and 3 wanted, the first search
    // gives 3 2. The letter is sought again as a text, found at 1, and the answer is 1 2. What is
    // missed twice gets n again.
    for (size_t k = 0; k < row.size(); ++k) tal_data<int64_t>(found)[row[k]] = tal_data<int64_t>(again)[k];
    return found;
}

// Both conditions must hold within the same column: texts in the key, and a letter in the key or
// in what is sought there.
bool q_has_letters(std::span<tal_t* const> keys, std::span<tal_t* const> columns) {
    const auto among = [](tal_t* x) {
        return x->type == TAL_CHARV ||
               (x->type == TAL_LIST && std::any_of(tal_items(x), tal_items(x) + x->len, is_letter));
    };
    for (size_t k = 0; k < keys.size(); ++k)
        if (holds_texts(keys[k]) && (among(keys[k]) || among(columns[k]))) return true;
    return false;
}

// Misses must still be negative here. Once miss_is_count has run they look like positions, and no
// row would be tried again.
ref q_find_letters(ref found, std::span<tal_t* const> keys, std::span<tal_t* const> columns) {
    if (found.failed() || std::none_of(keys.begin(), keys.end(), holds_texts)) return found;
    const auto missing = [](int64_t row) { return row < 0; };
    if (std::ranges::none_of(items<int64_t>(found), missing) || !q_has_letters(keys, columns)) return found;
    // Owns the converted columns, while have and want merely point to them. It has to live until
    // the second search is done.
    std::vector<ref> changed;
    std::vector<tal_t*> have(keys.begin(), keys.end()), want(columns.begin(), columns.end());
    for (size_t k = 0; k < keys.size(); ++k) {
        if (!holds_texts(keys[k])) continue;
        // Both sides of the column are converted, or a letter on one side would still differ from
        // its text on the other. Columns without texts stay as they are.
        for (tal_t** column : {&have[k], &want[k]}) {
            changed.push_back(letters_as_texts(*column));
            if (changed.back().failed()) return changed.back().share();
            *column = changed.back();
        }
    }
    const ref again = find_rows_fn(have.data(), want.data(), int(have.size()), found->len);
    if (again.failed()) return again.share();
    const int64_t* other = tal_data<int64_t>(again);
    int64_t* row = tal_data<int64_t>(found);
    return fill_items(std::move(found), [=](int64_t start, int64_t end) {
        // A row found at first keeps its place; the second answer fills in misses only. What is
        // returned says whether a miss is left in this stretch.
        for (int64_t i = start; i < end; ++i) row[i] = missing(row[i]) && !missing(other[i]) ? other[i] : row[i];
        return std::any_of(row + start, row + end, missing);
    });
}

ref q_find_rows(const std::vector<tal_t*>& keys, const std::vector<tal_t*>& columns, int64_t rows) {
    return q_find_letters(find_rows_fn(keys.data(), columns.data(), int(keys.size()), rows), keys, columns);
}

// The way in from outside, also used for parts of nested values. The recursion in search gives a
// stack error when it goes too deep.
ref q_search_find(tal_t* x, tal_t* y) {
    return q_unless_too_deep([&] { return search(x, y); });
}

// Which of many texts are among a few: none is hashed. Null where other values are among these.
static ref among_few_texts(const tal_t* x, const tal_t* y) {
    if (x->type != TAL_STR || y->type != TAL_LIST || y->len > q_few_texts) return ref();
    std::vector<tal_str_t> wanted;
    std::string pool; // of long ones
    for (const tal_t* text : std::span(tal_items(y), size_t(y->len))) {
        if (!text || text->type != TAL_CHARV) return ref();
        // The offset is the pool's size before the text is added, so this line must precede the
        // next. Two long texts of 40 and 50 bytes get the offsets 0 and 40.
        wanted.push_back(tal_str_element(chars_of(text), pool.size()));
        if (tal_str_is_long(wanted.back())) pool += chars_of(text);
    }
    return make_items(TAL_B8, x->len, [&](char* out, int64_t start, int64_t end) {
        const auto* const text = tal_data<tal_str_t>(x);
        // The pool is complete by now. Its address could not have been taken earlier, as adding to
        // a string may move its bytes.
        const char *const bytes = tal_str_pool_bytes(x), *const own = pool.data();
        for (int64_t i = start; i < end; ++i) {
            bool any = false;
            for (const tal_str_t& one : wanted) any |= tal_str_same(text[i], bytes, one, own);
            out[i] = any;
        }
        return false;
    });
}

ref q_packed(tal_t* list) {
    if (list->type == TAL_STR) return share(list);
    ref texts = list->type == TAL_LIST && list->len ? pack_texts(share(list)) : ref();
    // Three outcomes: a string vector, a failure, or nothing where the list holds more than texts.
    // Callers have to tell the last two apart.
    return texts && !texts.failed() && texts->type != TAL_STR ? ref() : std::move(texts);
}

// Many rows of plain columns among those of a table, without their places there. Null for others.
static ref among_rows(tal_t* x, tal_t* y) {
    constexpr int64_t many = 1 << 16;
    // Column names are matched through the first item of each table, and the columns must then
    // agree in number, order and type. Smaller tables are left to the ordinary search, which finds
    // positions too.
    if (!q_type_is_table(x) || !q_type_is_table(y) || tal_table_nrows(x) < many ||
        !tal_equal(tal_items(x)[0], tal_items(y)[0]))
        return ref();
    const std::vector<tal_t*> columns = q_table_columns(x), keys = q_table_columns(y);
    const auto alike = [](const tal_t* a, const tal_t* b) { return a->type == b->type && member_set::admits(a->type); };
    if (columns.size() > key_limit || !std::ranges::equal(columns, keys, alike)) return ref();
    return have_partners(keys.data(), columns.data(), int(keys.size()), tal_table_nrows(x));
}

// Cheap and special cases come first, and each falls through if it doesn't apply. In the end
// either y is searched for x and the positions are turned into flags, or the engine's own
// membership test is used.
ref q_in(tal_t* x, tal_t* y) {
    constexpr int64_t few = 32; // found before anything else would have been asked
    if (x->type == -TAL_I64 && y->type == TAL_I64 && y->len <= few)
        return tal_bool(std::ranges::find(items<int64_t>(y), x->i64) != items<int64_t>(y).end());
    if (x->type == TAL_CHARV && y->type == TAL_CHARV && x->len <= tal_task_items) return among_letters(x, y);
    if (q_type_is_plain_dict(y)) return q_in(x, tal_dict_vals(y));
    // The flags keep the keys of x. With a general list or a table on the right, x is sought as it
    // stands instead.
    if (q_type_is_plain_dict(x) && !q_type_is_general(y) && y->type != TAL_TABLE) {
        ref found = q_in(tal_dict_vals(x), y);
        return found.failed() ? std::move(found) : tal_dict_new(share(tal_dict_keys(x)), std::move(found));
    }
    if (ref flags = among_few_texts(x, y)) return flags;
    if (const ref texts = x->type == TAL_STR && is_collection(y) && y->len ? q_packed(y) : ref(); texts)
        return texts.failed() ? texts.share() : in_fn(x, texts);
    if (ref flags = among_rows(x, y)) return flags;
    // The sides change places: y is what is searched and x what is sought.
    if (q_type_is_general(y) || y->type == TAL_TABLE) {
        ref found = q_search_find(y, x);
        return found.failed() ? std::move(found) : below(found, q_count(y));
    }
    if (x->type == TAL_STR) {
        const ref texts = texts_as_list(x);
        return texts.failed() ? texts.share() : q_in(texts, y);
    }
    if (is_number(x) && is_number(y) && is_real(x) != is_real(y)) {
        // Whole numbers and floats meet only where one number is asked for, and a null is none.
        if (q_count(y) != 1) return q_err(Q_ERR_TYPE);
        // An empty vector to look in gives false for everything, in the shape of x. With any other
        // single number the type check below is passed over, and the engine compares the two
        // families.
        ref number = q_item(y, 0), nothing = tal_vec_new(TAL_I64, 0);
        if (tal_atom_is_null(number)) return in_fn(x, nothing);
    } else if (tal_is_vector(y) && y->len != 1 && !q_search_admits(y, x)) {
        return q_err(Q_ERR_TYPE);
    }
    if (q_type_is_empty_list(x)) return q_type_empty(TAL_B8);

    if (!tal_is_atom(y) && !tal_is_vector(y)) return q_err(Q_ERR_TYPE);
    // each_stretch hands over the values first and the item second, while q_in wants them the
    // other way round.
    if (q_holds_lists(x)) return each_stretch(x, y, [](tal_t* values, tal_t* item) { return q_in(item, values); });
    return in_fn(x, y);
}

ref q_within(tal_t* x, tal_t* y) {
    if (ref flags = between(x, y)) return flags;
    // What isn't a list or dictionary has no bounds to give and is a type error; a wrong number of
    // bounds is a length error.
    if (!q_iterates(y) && !q_type_is_dict(y)) return q_err(Q_ERR_TYPE);
    if (q_count(y) != 2) return q_err(Q_ERR_LENGTH);
    ref low = bound(x, y, 0, ">=");
    if (low.failed()) return low;
    ref high = bound(x, y, 1, "<=");
    if (high.failed()) return high;
    // Both ends are included, and the flags of the two comparisons are joined item by item,
    // through whatever nesting x has.
    return apply_word("&", low, high);
}
