// Lists are walked item by item, dictionaries matched by their keys, tables column by column, until an atom or a typed
// vector is left for the word itself. Aggregates of a list of lists become folds by the verb that they stand for.
#include "qlang/run/spread.h"

#include <algorithm>
#include <numeric>

#include "ops/rows/buffer.h"
#include "ops/rows/column.h"
#include "ops/rows/depth.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/run/each_at_once.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_row.h"

namespace {

// A text column (TAL_STR) has no parts here although it holds many texts; the callers deal with it
// beforehand through knows_lists_only. The pointer must not be null.
bool has_parts(const tal_t* x) { return x->type == TAL_LIST || x->type == TAL_TABLE || x->type == TAL_DICT; }
// True for a text column when the word lacks the TAL_FN_TEXTS flag. The callers then turn the
// column into a list, run the word on that and pack the answer as texts again.
bool knows_lists_only(const tal_t* f, const tal_t* x) { return x->type == TAL_STR && !(f->attrs & TAL_FN_TEXTS); }
// Atoms have negative types, so a list of nothing but atoms is not nested, while one vector among
// atoms is enough to make it so. Null items are passed over, and an empty list is not nested.
bool is_nested(const tal_t* x) {
    if (x->type != TAL_LIST) return false;
    return std::any_of(tal_items(x), tal_items(x) + x->len,
                       [](const tal_t* i) { return i && i->type >= 0 && i->type <= TAL_DICT; });
}

// Takes the answer of a word straight from the call, so an error in it passes through unchanged. A
// word that gives another number of values than there are keys ends in a length error instead of a
// crooked dictionary.
ref same_keys(tal_t* dict, ref values) {
    if (values.failed()) return values;
    if (q_count(values) != q_count(dict)) return q_err(Q_ERR_LENGTH);
    return tal_dict_new(share(tal_dict_keys(dict)), std::move(values));
}

// Pairs items; a side that is no list stands whole beside each.
ref each_pair(tal_t* f, const q_op_row* row, tal_t* x, tal_t* y) {
    bool left = is_collection(x), right = is_collection(y);
    if (left && right && x->len != y->len) return q_err(Q_ERR_LENGTH);
    int64_t n = left ? x->len : y->len;
    if (n == 0) return tal_list_new(0);
    q_results results(n);
    for (int64_t i = 0; i < n; ++i) {
        // The test for an interrupt comes once in 4096 items, first at i = 4095, so short lists
        // never pay for it.
        if ((i & 4095) == 4095 && tal_interrupted()) return q_err(Q_ERR_STOP);
        ref a = left ? q_item(x, i) : share(x), b = right ? q_item(y, i) : share(y);
        if (a.failed()) return a;
        if (b.failed()) return b;
        if (!results.add(q_atomic2(f, row, a, b))) break;
    }
    return results.done();
}

// The same for a long column of texts beside another, a vector or an atom, on all threads. Nothing for other values, and
// for words that may not run there.
std::optional<ref> each_text_pair(tal_t* f, const q_op_row* row, tal_t* x, tal_t* y) {
    const auto fits = [](const tal_t* v) { return v->type == TAL_STR || tal_is_atom(v) || tal_is_vector(v); };
    const bool left = is_collection(x), right = is_collection(y);
    const int64_t n = left ? x->len : y->len;
    // Unequal lengths are declined here rather than reported; the list route that follows reaches
    // each_pair, which gives the length error.
    if (!row || !row->dyadic.op || n < long_texts || !fits(x) || !fits(y) || (left && right && x->len != y->len))
        return std::nullopt;
    return q_map_numbers(n, [=](int64_t i) {
        // An atom side needs no item of its own: its ref stays empty and x or y itself is handed
        // on below.
        const ref a = left ? q_item(x, i) : ref(), b = right ? q_item(y, i) : ref();
        if (a.failed() || b.failed()) return a.failed() ? a.share() : b.share();
        return q_atomic2(f, row, left ? a.get() : x, right ? b.get() : y);
    });
}

// Columns are matched by name, not by position. A column that one table lacks is kept, combined
// with the word's fill value where there is one, as q_dict_pair does for any key.
ref table_pair(tal_t* f, const q_op_row* row, tal_t* x, tal_t* y) {
    ref a = tal_table_to_dict(x), b = tal_table_to_dict(y);
    if (a.failed()) return a;
    if (b.failed()) return b;
    ref columns = q_dict_pair(row, a, b, [&](tal_t* v, tal_t* w) { return q_atomic2(f, row, v, w); });
    return columns.failed() ? std::move(columns) : q_table_from_dict(columns);
}

} // namespace

// The word itself, for what has no parts any more.
static ref call_word(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    if (row && (q_enum_is(args[0]) || q_enum_is(args[n - 1]))) {
        if (std::optional<ref> answer = q_apply_to_enum(f, row, args, n)) return std::move(*answer);
    }
    return q_call_native(f, args, n);
}

// Recursion ends at call_word, for values without parts. A dictionary gives its values to the same
// function, a table its columns and a list its items, so mixed nesting such as a dictionary of
// lists needs no case of its own.
ref q_atomic1(tal_t* f, const q_op_row* row, tal_t* x) {
    if (!x) return q_err(Q_ERR_TYPE);
    if (knows_lists_only(f, x)) {
        // The unpacked list no longer meets the test above, so the inner call goes on to the walk
        // over items.
        const ref list = texts_as_list(x);
        return list.failed() ? list.share() : texts_packed(q_atomic1(f, row, list));
    }
    if (!has_parts(x)) return call_word(f, row, &x, 1);
    // Depth is counted from here on, after the leaves have returned, so a plain atom or vector
    // takes up no level. Values nested too deeply give a stack error before the recursion can
    // exhaust the real stack.
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (x->type == TAL_DICT) return same_keys(x, q_atomic1(f, row, tal_dict_vals(x)));
    if (x->type == TAL_TABLE) return q_table_map_cols(x, [&](tal_t* column) { return q_atomic1(f, row, column); });
    // The word is not called for an empty list, so it raises no error there either, whatever it
    // would say of a type.
    if (x->len == 0) return share(x);
    q_results results(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        if ((i & 4095) == 4095 && tal_interrupted()) return q_err(Q_ERR_STOP);
        if (!results.add(q_atomic1(f, row, tal_items(x)[i]))) break;
    }
    return results.done();
}

// The order of the cases matters: text columns first, then leaves, then dictionaries, then tables,
// and lists last. A dictionary beside a list must be opened before each_pair sees it, since
// each_pair knows nothing of keys.
ref q_atomic2(tal_t* f, const q_op_row* row, tal_t* x, tal_t* y) {
    if (!x || !y) return q_err(Q_ERR_TYPE);
    if (knows_lists_only(f, x) || knows_lists_only(f, y)) {
        // Three ways for texts are tried in turn: letter by letter, then in threads for long
        // columns, then as plain lists. The first two may decline with an empty optional; the last
        // takes what remains.
        if (std::optional<ref> answers = q_letter_by_letter(f, x, y)) return std::move(*answers);
        if (std::optional<ref> answers = each_text_pair(f, row, x, y)) return std::move(*answers);
        const ref a = texts_as_list(x), b = texts_as_list(y);
        return a.failed() ? a.share() : b.failed() ? b.share() : texts_packed(q_atomic2(f, row, a, b));
    }
    if (!has_parts(x) && !has_parts(y)) {
        tal_t* args[] = {x, y};
        return call_word(f, row, args, 2);
    }
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    bool x_dict = x->type == TAL_DICT, y_dict = y->type == TAL_DICT;
    bool x_table = x->type == TAL_TABLE, y_table = y->type == TAL_TABLE;
    if (x_dict && y_dict) return q_dict_pair(row, x, y, [&](tal_t* v, tal_t* w) { return q_atomic2(f, row, v, w); });
    if (x_table && y_table) return table_pair(f, row, x, y);
    if ((x_dict && y_table) || (x_table && y_dict)) return q_err(Q_ERR_NYI);
    // The other side is handed on whole to the values. For keys `a`b with values 1 2, adding the
    // vector 10 20 gives 11 22 under the same keys.
    if (x_dict) return same_keys(x, q_atomic2(f, row, tal_dict_vals(x), y));
    if (y_dict) return same_keys(y, q_atomic2(f, row, x, tal_dict_vals(y)));
    if (x_table || y_table) {
        // Dictionaries are gone by now, so beside a table only something that is no collection is
        // accepted, and it is used against each column.
        if (is_collection(x_table ? y : x)) return q_err(Q_ERR_TYPE);
        return q_table_map_cols(x_table ? x : y, [&](tal_t* column) {
            // The operands keep their sides, since for a word such as minus `x-y` and `y-x`
            // differ.
            return x_table ? q_atomic2(f, row, column, y) : q_atomic2(f, row, x, column);
        });
    }
    return each_pair(f, row, x, y);
}

// `x+y` and `x-y` of a few longs under names, as counts are; null for all others.
static ref pair_counts(const q_op_row* row, const tal_t* x, const tal_t* y) {
    constexpr int64_t few = 16;
    const auto counts = [](const tal_t* d) {
        const tal_t *keys = tal_dict_keys(d), *values = tal_dict_vals(d);
        // At most 16 keys a side are let through, which is what keeps the fixed arrays of 32 names
        // and values below large enough. Keys with attributes other than the symbol width, and
        // values with any, take the general route.
        return !d->attrs && keys->type == TAL_SYM && !(keys->attrs & ~TAL_ATTR_SYM_WIDTH) && keys->len <= few &&
               values->type == TAL_I64 && !values->attrs && values->len == keys->len;
    };
    const std::optional<tal_op> op = row ? row->dyadic.op : std::nullopt;
    if ((op != tal_op::add && op != tal_op::sub) || !counts(x) || !counts(y)) return {};
    tal_t *const x_keys = tal_dict_keys(x), *const y_keys = tal_dict_keys(y);
    const int64_t *const a = tal_data<int64_t>(tal_dict_vals(x)), *const b = tal_data<int64_t>(tal_dict_vals(y));
    const auto together = [op](int64_t v, int64_t w) {
        // The sum is made in unsigned numbers because overflow of signed ones is undefined in C++.
        // It wraps instead: the largest long plus 1 becomes INT64_MIN, which the test further down
        // turns away.
        return int64_t(op == tal_op::add ? uint64_t(v) + uint64_t(w) : uint64_t(v) - uint64_t(w));
    };
    int64_t names[2 * few], values[2 * few], n = x_keys->len;
    bool taken[few] = {};
    for (int64_t i = 0; i < n; ++i) {
        // names[i] is filled in while the key is looked up. Each row of x is looked up by itself,
        // so a name that x holds twice is paired twice with the same value of y.
        const int64_t at = tal_keys_find(y_keys, names[i] = tal_sym_at(x_keys, i));
        values[i] = at < 0 ? a[i] : together(a[i], b[at]);
        if (at >= 0) taken[at] = true;
    }
    for (int64_t i = 0; i < y_keys->len; ++i) {
        const int64_t name = tal_sym_at(y_keys, i);
        // Of a name repeated in y, only the row that the lookup itself finds is added, so a repeat
        // brings no second key.
        if (!taken[i] && tal_keys_find(y_keys, name) == i) names[n] = name, values[n++] = together(0, b[i]);
    }
    // INT64_MIN is the null long. One such value among the answers, or no names at all, leaves the
    // whole work to the general route.
    if (!n || std::find(values, values + n, INT64_MIN) != values + n) return {};
    ref keys = tal_column_new(TAL_SYM, n);
    if (keys.failed()) return keys;
    std::copy_n(names, n, tal_data<int32_t>(keys));
    return tal_dict_new(std::move(keys), tal_vec_from_raw(TAL_I64, values, n));
}

// Joins two dictionaries by key, with `pair` called on whole collections of values and not on one
// value at a time. It must therefore return as many items as it is given rows. The keys of x come
// first in their own order, then those that y adds.
ref q_dict_pair(const q_op_row* row, tal_t* x, tal_t* y, const q_pair_fn& pair) {
    tal_t *x_keys = tal_dict_keys(x), *y_keys = tal_dict_keys(y);
    tal_t *x_values = tal_dict_vals(x), *y_values = tal_dict_vals(y);
    // Equal keys in equal order need no lookup, and the values go to `pair` as they lie.
    if (x_keys == y_keys || tal_equal(x_keys, y_keys)) return same_keys(x, pair(x_values, y_values));
    if (ref counts = pair_counts(row, x, y)) return counts;

    int64_t n = q_count(x_keys), m = q_count(y_keys);
    // found[i] is the row of y that holds key i of x; a number of m or more means that y lacks the
    // key.
    ref found = q_dict_find_keys(y, x_keys);
    if (found.failed()) return found;
    if (n && (found->type != TAL_I64 || found->len != n)) return q_err(Q_ERR_TYPE);

    // Rows of the result, in x's order and then y's, lie in three parts: paired, only in x, only in y.
    buffer<int64_t> x_rows(n), y_rows(n + m), x_only(n), y_only(m), order(n + m);
    buffer<uint8_t> taken = buffer<uint8_t>::zeroed(m);
    if (!x_rows || !y_rows || !x_only || !y_only || !order || !taken) return q_err(Q_ERR_WSFULL);
    int64_t both = 0, only_x = 0, only_y = 0;
    // For x keys `a`b`c and y keys `b`d, m is 2 and found might be 2 0 2. That gives x_rows 1,
    // y_rows 0 and x_only 0 2, and row 0 of y is marked as taken.
    for (int64_t i = 0; i < n; ++i) {
        int64_t at = tal_data<int64_t>(found)[i];
        if (at < m) {
            taken[at] = 1;
            x_rows[both] = i;
            y_rows[both++] = at;
        } else {
            x_only[only_x++] = i;
        }
    }
    // This needs a pass of its own, since `both` must be final before a place among the unpaired
    // rows is known. In the example the values will lie as b a c d, and order begins 1 0 2, which
    // brings back a b c.
    for (int64_t i = 0, in_both = 0, in_x = 0; i < n; ++i) {
        bool paired = tal_data<int64_t>(found)[i] < m;
        order[i] = paired ? in_both++ : both + in_x++;
    }
    // Of a key that comes twice in y, the first counts.
    const bool all_taken = std::find(&taken[0], &taken[m], 0) == &taken[m];
    // The second lookup is skipped when each row of y has a partner. `first` is then empty, and
    // the loop below does not read it because taken[i] stops the test.
    const ref first = all_taken ? ref() : q_dict_find_keys(y, y_keys);
    if (first.failed()) return first.share();
    if (first && first->type != TAL_I64) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < m; ++i) {
        // first[i] == i holds for the first row of a key. If y has b in rows 0 and 1, first is 0 0
        // and row 1 is dropped, whether or not row 0 was paired.
        if (!taken[i] && tal_data<int64_t>(first)[i] == i) y_only[only_y++] = i;
    }
    // Rows that only y has already lie last in the joined values, so their places simply count on
    // from n.
    std::iota(&order[n], &order[n + only_y], n);

    // Without a row there is no fill, and values without a partner stay as they are. With one they
    // are still run through `pair`, which is how minus negates what only y holds.
    ref fill = row ? q_ops_identity(row, Q_IDENTITY_FILL) : ref();
    auto side = [&](tal_t* values, const int64_t* rows, int64_t count, bool left) -> ref {
        ref part = gather(values, rows, count);
        if (part.failed() || !fill || !count) return part;
        // The fill stands on the side that lacks the key, so words that are not symmetric get
        // their operands in the right order.
        return left ? pair(part, fill) : pair(fill, part);
    };
    ref a = gather(x_values, x_rows.get(), both), b = gather(y_values, y_rows.get(), both);
    if (a.failed()) return a;
    if (b.failed()) return b;
    ref values = both ? pair(a, b) : tal_list_new(0);
    if (values.failed()) return values;
    // The parts must be joined in the order paired, only x, only y, because the numbers in `order`
    // count on that layout.
    ref parts[] = {side(x_values, x_only.get(), only_x, true), side(y_values, y_only.get(), only_y, false)};
    for (ref& part : parts) {
        if (part.failed()) return std::move(part);
        if (q_count(part) == 0) continue;
        values = q_join(values, part);
        if (values.failed()) return values;
    }
    ref ordered = gather(values, order.get(), n + only_y);
    if (ordered.failed()) return ordered;
    ref more = gather(y_keys, y_only.get(), only_y);
    if (!more.failed() && only_y) more = q_keys_like(x_keys, std::move(more));
    if (more.failed()) return more;
    ref keys = only_y ? q_join(x_keys, more) : share(x_keys);
    if (keys.failed()) return keys;
    return tal_dict_new(std::move(keys), q_list_collapse(std::move(ordered)));
}

// ---- enumerations ----

namespace {

// The places that such a word left empty, as in `next x`, get the null that other words put there.
ref missing_settled(ref places, const tal_t* enumeration) {
    const bool one = places->type == -TAL_I64;
    if (one ? places->i64 != INT64_MIN : places->type != TAL_I64 || tal_is_slice(places) || !tal_may_have_nulls(places))
        return places;
    const int64_t nothing = tal_enum_missing(enumeration);
    if (nothing == INT64_MIN) return places;
    if (one) return tal_i64(nothing);
    // The vector may be shared with others, so it is made writable by tal_cow before nulls are
    // replaced in place.
    places = tal_cow(std::move(places));
    if (!places.failed()) std::ranges::replace(items<int64_t>(places), INT64_MIN, nothing);
    return places;
}

// Moves the items of the last argument about, and makes an enumeration of the answer.
ref on_positions(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    tal_t* x = args[n - 1];
    ref positions = q_enum_positions(x);
    if (positions.failed()) return positions;
    // `now` holds bare pointers, so `positions` must live until the call is over. With n = 1 the
    // next line overwrites the first slot, with n = 2 the second.
    tal_t* now[] = {args[0], args[n - 1]};
    now[n - 1] = positions;
    ref answer = q_apply_row(f, row, now, n);
    if (answer && !answer.failed()) answer = missing_settled(std::move(answer), x);
    return answer.failed() ? std::move(answer) : q_enum_stamp(std::move(answer), q_enum_domain(x));
}

// Right only for two enumerations over one domain, which the caller has tested: there a position
// means the same on both sides, and longs can be compared in place of symbols.
ref compare_positions(tal_t* f, const q_op_row* row, tal_t** args) {
    ref x = q_enum_positions(args[0]), y = q_enum_positions(args[1]);
    if (x.failed()) return x;
    if (y.failed()) return y;
    tal_t* positions[] = {x, y};
    return q_apply_row(f, row, positions, 2);
}

} // namespace

// An empty optional tells call_word to run the native word on the enumerations themselves;
// anything else is the finished answer or an error. The row must not be null, and n is 1 or 2, as
// the arrays below have two places.
std::optional<ref> q_apply_to_enum(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    const q_op_spec& form = row->form(n);
    tal_t* last = args[n - 1];
    const bool one_domain =
        n == 2 && q_enum_is(args[0]) && q_enum_is(last) && q_enum_domain(args[0]) == q_enum_domain(last);
    // A case that ends in `break` falls back to the plain values below the switch. That is the
    // common way out when the word cannot use positions or the two domains differ.
    switch (form.enums) {
    case q_enum_use::whole: return std::nullopt;
    case q_enum_use::positions:
        if (!q_enum_is(last)) break;
        if (n == 2 && args[0]->type == -TAL_SYM) return std::nullopt; // a symbol is no number
        return on_positions(f, row, args, n);
    case q_enum_use::one_domain:
        if (one_domain) return std::nullopt;
        break;
    case q_enum_use::compared:
        if (one_domain) return compare_positions(f, row, args);
        if (std::optional<ref> answer = q_enum_cmp(args[0], last, form.op)) return std::move(*answer);
        break;
    case q_enum_use::symbols: break;
    }
    ref plain[2];
    tal_t* now[2];
    // Both arguments are resolved before the word is applied again, so it sees symbols in place of
    // positions. The refs in `plain` keep them alive during the call.
    for (int64_t i = 0; i < n; ++i) {
        plain[i] = q_enum_plain(args[i]);
        if (plain[i].failed()) return std::move(plain[i]);
        if (q_enum_is(plain[i])) return std::nullopt; // a domain that is not there
        now[i] = plain[i];
    }
    return q_apply_row(f, row, now, n);
}

// ---- totals ----

namespace {

// Gives a dictionary from column names to one aggregate each. A null `other` means a word of one
// argument; otherwise table_first tells on which side the column stands, so that the operands are
// not swapped.
ref columns_of(tal_t* f, const q_op_row* row, tal_t* table, tal_t* other, bool table_first) {
    ref names = table_colnames(table);
    if (names.failed()) return names;
    q_results results(names->len);
    for (int64_t i = 0; i < names->len; ++i) {
        tal_t* column = tal_table_get_col_idx(table, i);
        tal_t* args[] = {table_first ? column : other, table_first ? other : column};
        if (!results.add(q_aggregate(f, row, args, other ? 2 : 1))) break;
    }
    return tal_dict_new(std::move(names), results.done());
}

// Applies the word to each item of the transposed argument.
ref each_of_flipped(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    ref flipped[2];
    int64_t count = -1;
    for (int64_t i = 0; i < n; ++i) {
        if (!is_nested(args[i])) continue;
        flipped[i] = q_flip(args[i]);
        if (flipped[i].failed()) return std::move(flipped[i]);
        // With two nested arguments the flipped counts must agree, since item k of one is used
        // with item k of the other.
        if (count >= 0 && count != q_count(flipped[i])) return q_err(Q_ERR_LENGTH);
        count = q_count(flipped[i]);
    }
    q_results results(count);
    for (int64_t k = 0; k < count; ++k) {
        ref items[2];
        tal_t* now[2] = {};
        for (int64_t i = 0; i < n; ++i) {
            items[i] = flipped[i] ? q_item(flipped[i], k) : share(args[i]);
            now[i] = items[i];
        }
        if (!results.add(q_apply_row(f, row, now, n))) break;
    }
    return results.done();
}

// The length of all texts or vectors of one type, of which the greater of two doesn't depend on their order. None where
// there is no such length, or nothing in them.
std::optional<int64_t> common_length(const tal_t* x) {
    int64_t length = 0;
    if (x->type == TAL_STR) {
        const std::span all(tal_data<tal_str_t>(x), size_t(x->len));
        length = all.front().len;
        if (std::ranges::any_of(all, [=](const tal_str_t& text) { return text.len != length; })) return std::nullopt;
    } else {
        const std::span all(tal_items(x), size_t(x->len));
        const tal_t* first = all.front();
        const bool whole = first && ((first->type >= TAL_I16 && first->type <= TAL_I64) || first->type == TAL_CHARV);
        const auto is_other = [=](const tal_t* v) { return !v || v->type != first->type || v->len != first->len; };
        if (!whole || std::ranges::any_of(all, is_other)) return std::nullopt;
        length = first->len;
    }
    // A length of 0 counts as none, as there would be nothing to cut into halves.
    return length ? std::optional(length) : std::nullopt;
}

// The greatest or least in each place of many short vectors of one length. They lie one behind the other, and one half is
// compared with the other half until a single one is left. Nothing where items have to be taken one by one.
std::optional<ref> fold_by_halves(const q_op_row* row, tal_t* x) {
    constexpr int64_t few = 8, longest = 256;
    const q_op_row* dyad = q_ops_nested_dyad(row);
    if (!dyad || x->len < few || (dyad->name != std::string_view("|") && dyad->name != std::string_view("&")))
        return std::nullopt;
    const std::optional<int64_t> length = common_length(x);
    if (!length || *length > longest) return std::nullopt;
    tal_t* f = q_registry_row_value(dyad, 2);
    ref all = q_raze(x), odd;
    // For 11 vectors of length 3, half is 15: the last vector waits in `odd`, and 15 numbers meet
    // 15. Then n is 5, half is 6, and the fifth vector is merged into `odd`. Then n is 2, half is
    // 3, and at n = 1 the rest meets `odd`.
    for (int64_t n = x->len; !all.failed() && (n > 1 || odd); n /= 2) {
        if (n == 1) return q_atomic2(f, dyad, all, odd);
        const int64_t half = n / 2 * *length;
        if (n % 2) {
            ref last = tal_vec_slice(all, 2 * half, *length);
            // At most one vector waits at a time, because a later leftover is merged into the
            // earlier one at once.
            odd = odd ? q_atomic2(f, dyad, odd, last) : tal_cow(std::move(last));
            if (odd.failed()) return odd;
        }
        const ref left = tal_vec_slice(all, 0, half), right = tal_vec_slice(all, half, half);
        if (left.failed() || right.failed()) return left.failed() ? left.share() : right.share();
        all = q_atomic2(f, dyad, left, right);
    }
    return all;
}

// Folds from the left, starting with the first item, so x must not be empty. The dyad goes through
// q_atomic2, which lets items that are themselves nested or dictionaries be combined too.
ref fold_items(const q_op_row* row, tal_t* x) {
    if (std::optional<ref> folded = fold_by_halves(row, x)) return std::move(*folded);
    const q_op_row* dyad = q_ops_nested_dyad(row);
    tal_t* f = dyad ? q_registry_row_value(dyad, 2) : nullptr;
    if (!f) return q_err(Q_ERR_TYPE);
    ref total = share(tal_items(x)[0]);
    for (int64_t i = 1; i < x->len && !total.failed(); ++i) total = q_atomic2(f, dyad, total, tal_items(x)[i]);
    // A nested_fold of 2 marks a mean: for ((1 2);(3 6)) the total is 4 8, and dividing by the
    // count 2 gives 2 4.
    if (row->nested_fold != 2 || total.failed()) return total;
    ref count = tal_i64(x->len);
    tal_t* args[] = {total, count};
    return q_apply_word("%", args, 2);
}

} // namespace

// Unlike the atomic words, an aggregate drops the keys of a dictionary and works on its values. A
// second dictionary is opened by the inner call. From the texts onwards the row is read without a
// test for null.
ref q_aggregate(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    for (int64_t i = 0; i < n; ++i) {
        if (!args[i]) return q_err(Q_ERR_TYPE);
        if (args[i]->type != TAL_DICT) continue;
        tal_t* values[] = {args[0], args[n - 1]};
        values[i] = tal_dict_vals(args[i]);
        return q_aggregate(f, row, values, n);
    }
    if (knows_lists_only(f, args[0]) || knows_lists_only(f, args[n - 1])) {
        if (n == 1) {
            if (std::optional<ref> folded = fold_by_halves(row, args[0])) return std::move(*folded);
        }
        // With one argument both refs come from the same column, and the inner call reads just the
        // first.
        const ref a = texts_as_list(args[0]), b = texts_as_list(args[n - 1]);
        tal_t* lists[] = {a, b};
        return a.failed() ? a.share() : b.failed() ? b.share() : texts_packed(q_aggregate(f, row, lists, n));
    }
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    tal_t *x = args[0], *y = args[n - 1];
    if (n == 1) {
        if (x->type == TAL_TABLE) return columns_of(f, row, x, nullptr, true);
        if (x->type != TAL_LIST || !row->nested_fold) return call_word(f, row, args, n);
        if (x->len == 0) {
            // An empty general list has no item type to go by, so the word is given an empty
            // vector of longs and answers as it does for that.
            ref empty = q_type_empty(TAL_I64);
            tal_t* instead = empty;
            return call_word(f, row, &instead, 1);
        }
        if (!is_nested(x)) return call_word(f, row, args, n);
        // The value 3 marks words that cannot be built up by a dyad and need all items of one
        // place together; the others are folded.
        return row->nested_fold == 3 ? each_of_flipped(f, row, args, n) : fold_items(row, x);
    }
    if (x->type == TAL_TABLE && y->type == TAL_TABLE) {
        ref a = tal_table_to_dict(x), b = tal_table_to_dict(y);
        if (a.failed()) return a;
        if (b.failed()) return b;
        // q_dict_pair expects one value for each key, so the aggregate is taken column by column
        // inside the callback. Aggregating the lists of columns at once would give the wrong
        // number of values.
        return q_dict_pair(row, a, b, [&](tal_t* v, tal_t* w) {
            q_results results(q_count(v));
            for (int64_t i = 0; i < q_count(v); ++i) {
                ref p = q_item(v, i), q = q_item(w, i);
                tal_t* both[] = {p, q};
                if (!results.add(q_aggregate(f, row, both, 2))) break;
            }
            return results.done();
        });
    }
    if (x->type == TAL_TABLE) return columns_of(f, row, x, y, true);
    if (y->type == TAL_TABLE) return columns_of(f, row, y, x, false);
    if (row->nested_fold && (is_nested(x) || is_nested(y))) return each_of_flipped(f, row, args, n);
    return call_word(f, row, args, n);
}

// ---- running results ----

bool q_spreads(const tal_t* x) {
    return x && (x->type == TAL_TABLE || x->type == TAL_DICT || is_nested(x) || (x->type == TAL_LIST && x->len == 0));
}

// Running words go down each place of a list of lists: ((1 2);(3 4);(5 6)) is flipped to (1 3 5)
// and (2 4 6), running sums give (1 4 9) and (2 6 12), and flipping back gives ((1 2);(4 6);(9
// 12)).
ref q_map_lists(tal_t* f, const q_op_row* row, tal_t** args, int64_t n) {
    tal_t* x = args[n - 1];
    auto apply = [&](tal_t* part) {
        tal_t* now[] = {args[0], part};
        // With one argument the part itself must come first; now[0] would still be the whole value
        // that is being taken apart.
        return q_apply_row(f, row, n == 1 ? &part : now, n);
    };
    if (x->type == TAL_DICT) return same_keys(x, apply(tal_dict_vals(x)));
    if (x->type == TAL_TABLE) return q_table_map_cols(x, apply);
    if (x->len == 0) return share(x);
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    ref flipped = q_flip(x);
    if (flipped.failed()) return flipped;
    // No places means that there is nothing to run the word on, and flipping back could not
    // restore the x->len rows. They are built here instead, each item kept as it is or, for an
    // atom, replaced by an empty vector of its type.
    if (!q_count(flipped)) { // an atom beside empty lists is as empty as they are
        q_results none(x->len);
        for (int64_t i = 0; i < x->len; ++i) {
            tal_t* item = tal_items(x)[i];
            const ref listed = item->type < 0 ? q_enlist(item) : ref();
            if (!none.add(!listed ? share(item) : listed.failed() ? listed.share() : tal_vec_like(listed, 0))) break;
        }
        return none.done_as_list();
    }
    q_results results(q_count(flipped));
    for (int64_t i = 0; i < q_count(flipped); ++i) {
        ref part = q_item(flipped, i);
        if (!results.add(part.failed() ? std::move(part) : apply(part))) break;
    }
    ref rows = results.done();
    // The second flip turns places back into rows, and it is skipped when a part has failed.
    return rows.failed() ? std::move(rows) : q_flip(rows);
}
