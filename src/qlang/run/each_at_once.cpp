// `{any x in"0123456789"}each texts`, `{$[x>100;`much;`little]}each v`: a function that is made of quick words runs once,
// and each of its words for all items before the next, as in a query. What is said of each letter of a text, as by x="7", is
// not worked out: what the 256 letters say is enough for `any`, `sum`, `x where` and their kin.
#include "qlang/run/each_at_once.h"

#include <algorithm>

#include "ops/expression/computed_column.h"
#include "ops/expression/expression.h"
#include "ops/items/glob.h"
#include "ops/items/text_words.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/run/call.h"
#include "qlang/run/iterators.h"
#include "qlang/run/text_parts.h"
#include "qlang/text/parser.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"

namespace {

// Walks a lambda's parse tree once over whole columns, with values travelling as `part`s: `look`
// makes them from the tree, and `of_one`, `of_two` and `index` turn them into others. Some kinds
// only note what is to be done with the texts, until `told` or `as_items` makes a column of them
// or a later word answers more cheaply. Whatever does not fit becomes an unknown part, which
// travels up until the entry point answers nullopt. The entry points at the end differ mainly in
// how they make the first parts from their arguments.
constexpr int most_levels = 8; // of functions that call others; one that calls itself has no end

// What a verb says of a column and an atom, for who reads some of it at a time.
struct later_items {
    // Shared, so that both operands live as long as the steps that were built on them.
    ref x, y;
    computed_column items;
    tal_t* column = nullptr; // null where that is not worth while

    // Expects an atom on one side and a vector on the other, which `called` has checked: the
    // number of rows is taken from whichever is not the atom. For `100-x` with 5000 numbers in x,
    // n is 5000.
    later_items(tal_op op, tal_t* left, tal_t* right) : x(share(left)), y(share(right)) {
        expression& e = items.steps();
        const auto side = [&e](tal_t* v) { return tal_is_atom(v) ? e.constant(v) : e.column(v); };
        const int64_t n = tal_is_atom(left) ? right->len : left->len;
        const int step = e.apply(op, side(left), side(right));
        // A negative step means that the expression has no such operation. The column then stays
        // null, and `called` goes on to apply the word in the usual way.
        if (step >= 0 && computed_column::suits(e, step, n)) column = items.open(step, row_set::all(n));
    }
};

// What a part of the function is.
struct part {
    enum kind : uint8_t {
        unknown,
        same,     // one value beside all items
        items,    // a vector or list with one for each
        letters,  // for each text a list: what `of` says of its letters
        places,   // `where` of such a list
        pieces,   // each text between separators, which `of` has
        matches,  // where each text has a pattern, `of`
        asked,    // items again, which `ask` tells of the texts
        computed, // numbers, which `later` works out
        list,     // (x;y;z): `parts`
    };
    kind is = unknown;
    ref value; // of all that follows from texts, these
    ref of;
    text_question ask;
    // Copies of a part share this, so the steps are built once however often the part is copied.
    std::shared_ptr<later_items> later;
    std::vector<part> parts;

    part() = default;
    // A null or failed value makes the part unknown, but the failed value is still kept, and
    // `as_last_column` hands it on. `is` is declared before `value`, so it is set while v can
    // still be read; swapping the members would test a moved-from ref.
    part(kind k, ref v, ref o = {})
        : is(v && !v.failed() && !o.failed() ? k : unknown), value(std::move(v)), of(std::move(o)) {}
    // Lets a function that answers an optional column be returned as a part: nullopt becomes
    // unknown.
    part(std::optional<ref> all) : part(items, all ? std::move(*all) : ref()) {}
    part(ref texts, text_question f) : part(asked, std::move(texts)) { ask = std::move(f); }
    explicit operator bool() const { return is != unknown; }
    explicit part(std::vector<part> all) : is(list), parts(std::move(all)) {}
    // The constructor calls a part without a value unknown, and lists and computed numbers have
    // none. The kind is therefore set once more at the end.
    part copy() const {
        part made(is, value.share(), of.share());
        made.ask = ask, made.later = later;
        for (const part& x : parts) made.parts.push_back(x.copy());
        made.is = is;
        return made;
    }

    // Enumerated atoms are left out by the bound on the type.
    bool is_atom() const { return is == same && tal_is_atom(value) && value->type > -TAL_ENUM; }
    bool is_vector() const { return is == items && value->type > 0 && value->type <= TAL_TIME; }
    bool is_single() const { return is_atom() || is_vector(); }
    bool is_text() const { return is == items && value->type == TAL_STR; }
    // A column of texts counts too, since `letter_by_letter` can make the table for it on demand.
    bool has_letters() const { return is == letters || is_text(); }
    bool has_flags() const { return is == letters && of->type == TAL_B8; }
    // Answers a string of its own, so that a question can capture it and outlive the part.
    std::string text() const { // the separator, or the pattern
        std::string_view chars;
        q_text_of(of, &chars);
        return std::string(chars);
    }
    // Negative places are refused here, so whoever indexes has just the upper end to check.
    bool is_place() const { return is == same && value->type == -TAL_I64 && value->i64 >= 0; }
};

// `of` must be a boolean vector with an item for each of the byte values: the bytes are copied
// without a look at type or length.
letter_marks marks_of(const part& x) {
    letter_marks marks;
    std::copy_n(tal_data<uint8_t>(x.of), marks.size(), marks.begin());
    return marks;
}

// Starts with the table in which place c holds the letter c. An atomic word applied to this table
// has then answered for any letter: `x="7"` gives 1b at place 55 and 0b at the other 255.
part letter_by_letter(const part& x) {
    if (!x.is_text()) return x.copy();
    char all[256];
    for (int c = 0; c < 256; ++c) all[c] = char(c);
    return {part::letters, x.value.share(), tal_charv({all, sizeof all})};
}

// `row` is null for what the registry does not know, and the name is then empty. `is_quiet` and
// `is_atomic` read the row unchecked, so test it before calling them.
struct word {
    tal_t* f;
    const q_op_row* row;
    std::string_view name;

    word(tal_t* f, int64_t n) : f(f), row(q_registry_row_of(f, int(n))), name(row ? row->name : "") {}
    // Running a word once for all rows, or for rows whose branch is not taken, must not show. So
    // it has to be deterministic and without side effects; `:` and `!` are refused by name
    // whatever their row says.
    bool is_quiet() const {
        return row->deterministic && !row->side_effect && row->iterator == Q_NO_ITER && name != ":" && name != "!";
    }
    bool is_told_by_matches() const { return name == "first" || name == "last" || name == "count"; }
    bool is_atomic(int64_t n) const { return is_quiet() && row->form(n).spread == q_spread::atomic; }

    // Of whole columns: an item for each row, where any of them has one.
    part operator()(const part& x, const part* y = nullptr) const {
        tal_t* args[] = {x.value, y ? y->value.get() : nullptr};
        // Whichever argument has an item for each row sets the length that the answer must have.
        // With none, the answer is one value for all rows.
        const part* const column = x.is == part::items ? &x : y && y->is == part::items ? y : nullptr;
        ref answer = q_apply_row(f, row, args, y ? 2 : 1);
        if (!column) return {part::same, std::move(answer)};
        // An answer of another length is not one item for each row: 3 items for a column of 5 rows
        // make the part unknown.
        const bool fits = answer && is_collection(answer) && answer->len == column->value->len;
        return fits ? part(part::items, std::move(answer)) : part();
    }
    // The same of letters, as far as they are those of one text.
    part of_letters(const part& left, const part* right = nullptr) const {
        const part x = letter_by_letter(left), y = right ? letter_by_letter(*right) : part();
        // Tables can be combined only when they speak of the same letter. With `(x="a")|x="b"`
        // both tables belong to one column and the result is true at 97 and 98; with two different
        // columns a letter of one says nothing of the other.
        if (x.is == part::letters && y.is == part::letters && x.value != y.value) return {};
        // Passes the table off as a column of 256 rows, so that the call for whole columns does
        // the work and checks the length.
        const auto said = [](const part& v) {
            return v.is == part::letters ? part(part::items, v.of.share()) : v.copy();
        };
        const part a = said(x), b = said(y);
        part answer = (*this)(a, right ? &b : nullptr);
        const part& text = x.is == part::letters ? x : y;
        // Whoever reads the table later expects a flat vector with 256 items; anything else
        // becomes unknown.
        return answer.is_vector() ? part(part::letters, text.value.share(), std::move(answer.value)) : part();
    }
};

// What was asked is worked out before anything else is made of it.
part told(part x) {
    // Ends the putting off: the numbers are worked out for all rows at once and become an ordinary
    // column.
    if (x.is == part::computed) return {part::items, row_set::all(x.later->column->len).column(x.later->column)};
    return x.is == part::asked ? part(part::items, x.ask(x.value)) : std::move(x);
}

// Makes a real column of a part that was put off, or an unknown part where there is none to make.
part as_items(part x, tal_t* spent = nullptr) {
    if (x.is == part::list) return {};
    // When the table holds letters, as after `upper`, the new texts follow by replacing each byte
    // with its entry.
    if (x.is == part::letters && x.of->type == TAL_CHARV)
        return {part::items, letters_changed(x.value, tal_data<char>(x.of), spent)};
    // Nobody found a cheaper way, so `vs` or `ss` does run for each text. The separator stands
    // left of the texts and the pattern right of them, and `between` doubles as the index of the
    // argument that holds the texts: 1 for `vs`, 0 for `ss`.
    if (x.is == part::pieces || x.is == part::matches) {
        const bool between = x.is == part::pieces;
        const word f(q_registry_lookup_name(between ? "vs" : "ss", 2), 2);
        tal_t* args[] = {between ? x.of : x.value, between ? x.value : x.of};
        return q_each_text(f.f, f.row, args, 2, between);
    }
    // Flags, numbers for letters, and places would need a list in each row, which is not made
    // here.
    return x.is == part::letters || x.is == part::places ? part() : told(std::move(x));
}

// ---- words -------------------------------------------------------------------------------------

bool is_text(const part& x) { return x.is_text() || (x.is == part::same && x.value->type == TAL_CHARV); }

// Takes texts and constant character vectors, but not a single letter. The pointers are borrowed
// from the list, which must stay until the join is done.
part joined(const part& list, const tal_t* separator, tal_t* spent) {
    std::vector<const tal_t*> columns;
    for (const part& x : list.parts) {
        if (!is_text(x)) return {};
        columns.push_back(x.value);
    }
    // Constants alone do not say how many rows there are, so at least one item has to be a column.
    const bool any = std::ranges::any_of(list.parts, [](const part& x) { return x.is_text(); });
    std::string_view between;
    q_text_of(separator, &between);
    return any ? part(part::items, joined_by_row(columns, between, spent)) : part();
}

// Counts from 0, and -1 stands for the last piece. The separator is captured by value, since the
// question may be asked when this part is gone.
part piece(const part& pieces, int64_t at) {
    return {pieces.value.share(), [at, by = pieces.text()](tal_t* texts) { return piece_of_each(texts, by, at); }};
}

part character(const part& x, int64_t at) {
    return {x.value.share(), [at](tal_t* texts) { return q_str_characters(texts, at); }};
}

// `spent` is a column that nobody reads after this word (ops/rows/texts.h).
part of_one(const word& f, part x, tal_t* spent = nullptr) {
    // The order of these tests matters: kinds with a cheap answer come first, and what none of
    // them takes is made into a column near the end.
    if (x.is == part::list) {
        const ref nothing = tal_charv("");
        if (f.name == "first") return std::move(x.parts.front());
        if (f.name == "last") return std::move(x.parts.back());
        return f.name == "raze" ? joined(x, nothing, spent) : part();
    }
    const bool atomic = f.is_atomic(1);
    // Each row holds one atom here, while the word would get the whole column. `{sum x}each 1 2 3`
    // must give 1 2 3 and not 6, so only atomic words pass.
    if (x.is == part::same || x.is_vector()) return atomic ? f(x) : part();
    const bool first = f.name == "first", end = first || f.name == "last";
    // First, last and count of the pieces are asked of the texts themselves, without building the
    // pieces.
    if (x.is == part::pieces) {
        if (end) return piece(x, first ? 0 : -1);
        if (f.name == "count")
            return {std::move(x.value), [by = x.text()](tal_t* texts) { return pieces_counted(texts, by); }};
    }
    // Only these three words can be told from the matches; for others the places are listed by
    // `as_items` below.
    if (x.is == part::matches && f.is_told_by_matches()) {
        const auto what = first ? matches_ask::first : end ? matches_ask::last : matches_ask::number;
        return {std::move(x.value), [what, of = x.text()](tal_t* texts) { return matches_asked(what, texts, of); }};
    }
    if (x.is_text() && f.name == "count") return {std::move(x.value), lengths_of};
    if (x.is_text() && end) return character(x, first ? 0 : -1);
    if (x.has_flags() || x.is == part::places) {
        const auto asked = [&](letters_ask what) {
            return part(x.value.share(),
                        [what, marks = marks_of(x)](tal_t* texts) { return letters_asked(what, texts, marks); });
        };
        // `count where x="7"` is the number of marked letters: 2 for the text "a77". The places
        // themselves are never listed for it.
        if (x.is == part::places) return f.name == "count" ? asked(letters_ask::number) : part();
        if (f.name == "any") return asked(letters_ask::any);
        if (f.name == "all") return asked(letters_ask::all);
        // Keeps the flags as they are. `index` can use them for `x where ...`, and `count` for the
        // number.
        if (f.name == "where") return {part::places, std::move(x.value), std::move(x.of)};
        if (f.name == "sum") return asked(letters_ask::sum);
    }
    // The table gives a number for each letter, so a text's sum is that of the entries of its
    // letters.
    if (x.is == part::letters && x.of->type == TAL_I64 && f.name == "sum")
        return {part::items, letters_added_up(x.value, tal_data<int64_t>(x.of))};
    // The answer is a new table for the same texts; the texts are not read yet.
    if (x.is == part::letters && atomic) return f.of_letters(x);
    // No short way was left: from here the word needs real items, and it runs for each of them.
    x = as_items(std::move(x));
    if (!x || !f.is_quiet()) return {};
    tal_t* items = x.value;
    return x.is_text() ? q_each_text(f.f, f.row, &items, 1, 0, spent) : q_total_of_each(f.f, items);
}

part of_two(const word& f, part x, part y, tal_t* spent = nullptr) {
    // Stands before the test for quiet words, which would refuse `!`. Only the form
    // `-27!(n;numbers)` with an atom n is taken.
    if (f.name == "!") { // -27! knows decimals
        const bool decimals = x.is_atom() && x.value->type == -TAL_I64 && x.value->i64 == -27 && y.parts.size() == 2 &&
                              y.parts[0].is_atom() && (y.parts[1].is_vector() || y.parts[1].is == part::computed);
        if (!decimals) return {};
        const part& numbers = y.parts[1];
        // In `-27!(2i;x*1.5)` the product arrives as a computed part. Its column goes in as it is,
        // without a vector being made of it first; `y` keeps what lies behind it alive during the
        // call.
        const ref given = tal_list_of(y.parts[0].value.share(),
                                      share(numbers.is == part::computed ? numbers.later->column : numbers.value));
        tal_t* args[] = {x.value, given};
        return {part::items, given.failed() ? given.share() : q_call_native(f.f, args, 2)};
    }
    // With a text or a list on its left, `?` looks something up, and so may run even where its row
    // is not quiet. An atom on the left gives no such leave.
    const bool atomic = f.is_atomic(2),
               seeks = f.name == "?" && (x.is_text() || (x.is == part::same && x.value->type > 0));
    if (!f.is_quiet() && !seeks) return {};
    // Two constants have one answer for all rows, but it is worked out only for atomic words and
    // `,`.
    if (x.is == part::same && y.is == part::same) return atomic || f.name == "," ? f(x, &y) : part();
    const auto is_chars = [](const part& v) { return v.is == part::same && std::abs(v.value->type) == TAL_CHARV; };
    if (y.is == part::list) return f.name == "sv" && is_chars(x) ? joined(y, x.value, spent) : part();
    if (x.is == part::list) return {};
    // The right side of `in` and `within`, or the left one of `?`, is a constant, so the word can
    // be asked of the 256 letters. `"0123456789"?x` gives 7 for the letter 7 and 10 for a letter
    // that is no digit.
    const bool in_letters = ((f.name == "in" || f.name == "within") && x.has_letters() && is_chars(y)) ||
                            (f.name == "?" && is_chars(x) && x.value->type > 0 && y.has_letters());
    // A constant vector would be paired with the letters by position, which a table for each
    // letter cannot express; a single atom is the same for all.
    const auto fits = [](const part& v) { return v.is_atom() || v.has_letters(); };
    if (in_letters || (atomic && (x.has_letters() || y.has_letters()) && fits(x) && fits(y)))
        return f.of_letters(x, &y);
    // Splitting is put off until it is known what is wanted of the pieces. An empty separator does
    // not come this way but goes on to the general call below.
    if (f.name == "vs" && is_chars(x) && q_count(x.value) && y.is_text())
        return {part::pieces, std::move(y.value), std::move(x.value)};
    if (f.name == "ss" && x.is_text() && is_chars(y)) {
        part matches(part::matches, std::move(x.value), std::move(y.value));
        const std::string pattern = matches.text();
        // Questions about matches work for plain patterns that are not empty. Any other is
        // searched for with `ss` at once. The pattern is read from `matches`, because y has been
        // moved from.
        return pattern.empty() || !is_plain_pattern(pattern) ? as_items(std::move(matches)) : std::move(matches);
    }

    // Past this line both sides are a constant or a column, with nothing put off.
    x = as_items(std::move(x)), y = as_items(std::move(y));
    if (!x || !y) return {};
    const q_by_item by = f.row->dyadic.by_item;
    if (atomic) { // a bucket of nothing is an error, unless there are others
        // A constant bucket for `xbar` concerns all rows alike, while in a column one row could
        // fail for the rest.
        const bool all_the_same = f.name != "xbar" || x.is == part::same;
        return all_the_same && x.is_single() && y.is_single() ? f(x, &y) : part();
    }
    // The word takes the items on its left one by one and the right side whole, as in `x in 1 2
    // 3`, so a single call answers for all rows.
    if (by == q_by_item::left && y.is == part::same) { // a text among anything but texts is looked at letter by letter
        const bool one = !x.is_text() || f.name == "like" || f.name == "rlike" || q_type_is_general(y.value);
        return one ? f(x, &y) : part();
    }
    // The mirror case: the items are on the right, and what stands left belongs to all of them.
    if ((by == q_by_item::right && x.is_atom()) || (seeks && y.is_vector())) return f(x, &y);
    if (x.is == part::same || y.is == part::same) {
        // One side is constant and the other must be texts. The word runs for each text, and the
        // flag after the 2 says whether the texts are the right argument.
        tal_t* args[] = {x.value, y.value};
        const part& column = x.is == part::same ? y : x;
        return column.is_text() ? q_each_text(f.f, f.row, args, 2, &column == &y, spent) : std::nullopt;
    }
    // Now both sides have an item for each row, and only pairs with texts on the right are known:
    // take, drop and join.
    if (!y.is_text()) return {};
    if (f.name == "#") return taken_of_each(y.value, x.value, spent);
    if (f.name == "_") return dropped_of_each(y.value, x.value);
    const bool joins = x.is_text() && f.name == ",";
    return joins ? part(part::items, joined_by_row({x.value.get(), y.value.get()}, spent)) : part();
}

part index(const part& list, const part& at) {
    // A place beyond the end is left unanswered here and does not become a null.
    if (list.is == part::list)
        return at.is_place() && size_t(at.value->i64) < list.parts.size() ? list.parts[size_t(at.value->i64)].copy()
                                                                          : part();
    // `x where x in "0123456789"` keeps the marked letters, so "a1b2" becomes "12". The places
    // must come from this very column, hence the comparison of the values themselves.
    if (list.is_text() && at.is == part::places && at.value == list.value)
        return {part::items, letters_kept(list.value, marks_of(at))};
    if (list.is_text() && at.is_place()) return character(list, at.value->i64);
    if (list.is == part::pieces && at.is_place()) return piece(list, at.value->i64);
    if (list.is != part::same || list.value->type <= 0 || list.value->type >= TAL_LAMBDA) return {};
    // A dictionary with letters as keys is asked once for all 256 letters, and what it says
    // becomes the table for the texts.
    if (at.has_letters()) { // `codes x`
        if (list.value->type != TAL_DICT || tal_dict_keys(list.value)->type != TAL_CHARV) return {};
        const part each = letter_by_letter(at);
        // Calls itself with the table as a column of 256 rows, which ends in the lookup of a
        // vector below.
        const part said = index(list, part(part::items, each.of.share()));
        return said.is_vector() ? part(part::letters, each.value.share(), said.value.share()) : part();
    }
    if (!at.is_vector()) return {};
    ref found = q_index_at(list.value, at.value);
    return found && is_collection(found) && found->len == at.value->len ? part(part::items, std::move(found)) : part();
}

// ---- the function ------------------------------------------------------------------------------

class function_at_once {
public:
    // Keeps plain pointers to the lambda and to the spent column; both must outlive this object.
    function_at_once(const tal_t* lambda, std::span<const part> args, int level, tal_t* spent = nullptr)
        : f(lambda), names(q_slot(lambda, Q_LAM_LOCALS)), level(level), spent(spent) {
        const tal_t* params = q_slot(f, Q_LAM_PARAMS);
        // `chosen` works out both branches, so a function that calls itself would never reach an
        // end by its condition. The bound on levels stops it, and the part becomes unknown.
        fits = level < most_levels && !q_fn_is_restricted(f) && !q_slot(f, Q_LAM_PTYPES) && !q_slot(f, Q_LAM_NS) &&
               params && params->len == int64_t(args.size());
        for (size_t i = 0; i < args.size() && fits; ++i)
            known.emplace_back(tal_sym_at(params, int64_t(i)), args[i].copy());
    }

    part answer() {
        const tal_t* body = q_slot(f, Q_LAM_BODY);
        part last;
        // Statements before the last must be assignments. Only the last may write over the spent
        // column, as nothing reads it afterwards.
        for (int64_t i = 0; i < body->len && fits; ++i) {
            last = i + 1 < body->len ? assigned(tal_items(body)[i]) : look(tal_items(body)[i], spent);
            if (!last) break;
        }
        return last;
    }

private:
    static bool is_named(const tal_t* x, std::string_view name) { return q_is_name(x) && tal_sym_text(x->i64) == name; }
    bool is_local(int64_t name) const { return names && tal_keys_find(names, name) >= 0; }

    // `a:expression`
    part assigned(const tal_t* tree) {
        // A tree of three items with `:` in front is the one form of assignment taken; `a+:1` and
        // indexed ones are refused.
        if (!tree || tree->type != TAL_LIST || tree->len != 3 || !is_named(tal_items(tree)[0], ":")) return {};
        const tal_t* name = tal_items(tree)[1];
        // Only locals can be set, since a global would be changed for others too. What was asked
        // is worked out now, so that several uses of the name do not ask again.
        part value = q_is_name(name) && is_local(name->i64) ? told(look(tal_items(tree)[2])) : part();
        if (value) known.emplace_back(name->i64, value.copy());
        return value;
    }

    part variable(int64_t name) const {
        // Searched from the back, so that in `a:x+1;a:a*2` the second value hides the first.
        const auto at = std::find_if(known.rbegin(), known.rend(), [=](const auto& x) { return x.first == name; });
        if (at != known.rend()) return at->second.copy();
        // A local without a value yet must not fall back on a global of the same name: it is
        // unknown.
        tal_t* const value = is_local(name) ? nullptr : q_env_peek(name);
        return value && value->type < TAL_TABLE ? part(part::same, share(value)) : part();
    }

    // What is last of all may write over what is spent.
    part look(tal_t* tree, tal_t* spent = nullptr, bool in_list = false) const {
        if (!tree || q_is_hole(tree)) return {};
        if (q_is_name(tree)) return variable(tree->i64);
        // A symbol constant stands in the tree as a vector of one. Unless it is marked as a list,
        // it means the atom.
        if (tree->type == TAL_SYM && tree->len == 1 && !(tree->attrs & Q_SYM_LIST))
            return {part::same, tal_sym(tal_sym_at(tree, 0))};
        if (tree->type != TAL_LIST) return {part::same, share(tree)};
        tal_t* const* const item = tal_items(tree);
        // A list of one item is a wrapped constant and not a call.
        if (tree->len == 1 && item[0]) return {part::same, share(item[0])};
        return tree->len < 2 || !item[0] ? part() : called(item, tree->len - 1, spent, in_list);
    }

    // The function that a name has, anything else as it is.
    tal_t* function_of(tal_t* tree) const {
        if (!tree || !q_is_name(tree) || is_local(tree->i64)) return tree;
        // Names in the registry and names of globals are found in different places. What turns out
        // to be neither builtin nor lambda stays a name, so that `codes x` can index the variable
        // further on.
        tal_t* const value = q_registry_row(tree->i64) ? q_env_dotq(tree->i64) : q_env_peek(tree->i64);
        return value && (q_is_builtin(value) || q_carrier(value) == Q_LAMBDA) ? value : tree;
    }

    part called(tal_t* const* item, int64_t n, tal_t* spent, bool in_list) const {
        tal_t* const head = function_of(item[0]);
        const bool lists = head == q_registry_list_value();
        // With more than two arguments only `@` and `$` are known, besides making a list. `$`
        // needs an odd number, or the last condition would have no other branch.
        if (n > 2 && !lists) {
            const std::string_view name = word(head, 2).name;
            if (name == "@") return with_letter(item + 1, n, spent);
            return n % 2 && name == "$" ? chosen(item + 1, n, spent) : part();
        }
        std::vector<part> args(static_cast<size_t>(n));
        for (size_t i = args.size(); i-- > 0;) {
            // Arguments are not told of the spent column: it must stay whole until the outermost
            // word reads it.
            args[i] = look(item[i + 1], nullptr, lists);
            // Within a list, computed numbers may wait, for `-27!` can read them piece by piece.
            // Elsewhere a word gets them worked out.
            if (!lists || args[i].is != part::computed) args[i] = told(std::move(args[i]));
            if (!args[i]) return {};
        }
        if (lists) return part(std::move(args));
        const word f(head, n);
        // Only inside a list, and for an atom with a vector, is arithmetic put off; two vectors
        // are worked out at once.
        if (in_list && n == 2 && f.row && f.row->dyadic.op &&
            ((args[0].is_atom() && args[1].is_vector()) || (args[0].is_vector() && args[1].is_atom()))) {
            part made;
            made.later = std::make_shared<later_items>(*f.row->dyadic.op, args[0].value, args[1].value);
            if (made.later->column) return made.is = part::computed, std::move(made);
        }
        if (f.row)
            return n == 1 ? of_one(f, std::move(args[0]), spent)
                          : of_two(f, std::move(args[0]), std::move(args[1]), spent);
        // The called lambda is walked in the same way, one level deeper, with these parts as its
        // arguments.
        if (q_carrier(head) == Q_LAMBDA) return function_at_once(head, args, level + 1, spent).answer();
        // What is in front is no function, so it is looked at as a value and indexed with the
        // argument.
        const part list = n == 1 && !q_is_fn(head) ? told(look(head)) : part();
        return list ? index(list, args[0]) : part();
    }

    // `@[x;0;upper]` and `@[x;0;:;"-"]` of texts.
    part with_letter(tal_t* const* item, int64_t n, tal_t* spent) const {
        const part text = told(look(item[0])), at = look(item[1]);
        tal_t* const f = function_of(item[2]);
        if (!text.is_text() || !at.is_place() || !f) return {};
        // The function is asked of all 256 letters first, and the letter at the given place is
        // then replaced from that table: `upper` has "A" at 97, the place of "a".
        if (n == 3) {
            const word change(f, 1);
            const part letters = change.row && change.is_atomic(1) ? change.of_letters(text) : part();
            if (!letters || letters.of->type != TAL_CHARV) return {};
            return letter_changed_of_each(text.value, at.value->i64, tal_data<char>(letters.of), spent);
        }
        const part letter = n == 4 && word(f, 2).name == ":" ? look(item[3]) : part();
        if (!letter.is_atom() || letter.value->type != -TAL_CHARV) return {};
        // Assigning is the same change with a table that holds the new letter at all 256 places.
        const std::string same(256, char(letter.value->i64));
        return letter_changed_of_each(text.value, at.value->i64, same.data(), spent);
    }

    // `$[x>5;a;b]`, and so on behind it.
    part chosen(tal_t* const* item, int64_t n, tal_t* spent) const {
        // A single item left over is the last branch, where the recursion below ends.
        if (n == 1) return look(item[0]);
        const part flags = told(look(item[0]));
        if (flags.is != part::items || flags.value->type != TAL_B8) return {};
        // Both branches are worked out for all rows, whatever the flags say. With five items the
        // recursion gets the last three. Neither side may write over the spent column, because the
        // other may still read it.
        const part yes = as_items(look(item[1])), no = as_items(chosen(item + 2, n - 2, nullptr));
        if (!yes || !no) return {};
        if (is_text(yes) && is_text(no)) return {part::items, chosen_by_row(flags.value, yes.value, no.value, spent)};
        const auto side = [](expression& e, const part& x) {
            return x.is_atom() ? e.constant(x.value) : e.column(x.value);
        };
        // Atom and vector may be mixed, but not types: `$[x>5;1;2.0]` would need a column with
        // longs and floats in it.
        if (!yes.is_single() || !no.is_single() || std::abs(yes.value->type) != std::abs(no.value->type)) return {};
        expression e;
        const int step = e.choose(e.column(flags.value), side(e, yes), side(e, no));
        return step < 0 ? part() : part(part::items, evaluate(e, step, row_set::all(flags.value->len)));
    }

    const tal_t* const f;
    tal_t* const names;
    const int level;
    tal_t* const spent;
    bool fits;
    // A vector, not a map: there are few names, and setting one again simply adds an entry.
    std::vector<std::pair<int64_t, part>> known; // the last of a name counts
};

// What the function answers, without the promises of a column that it gives back as it is.
std::optional<ref> as_column(part x) {
    const part answer = as_items(std::move(x));
    if (answer.is != part::items) return std::nullopt;
    ref column = answer.value.share();
    // A column that a function passes through still carries what its argument was marked with, and
    // the answer must not claim it.
    if (!(column->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX))) return column;
    // The column may still be the caller's own, so the marks are taken off a copy if others share
    // it.
    column = tal_cow(std::move(column));
    if (column.failed()) return std::nullopt;
    tal_vec_detach_index(column);
    column->attrs &= uint8_t(~TAL_ATTR_SORTED);
    return column;
}
// The error that left a spent column half made, or the answer.
std::optional<ref> as_last_column(part answer, const tal_t* spent) {
    // A spent column with nothing left in it has been used up by the last word, so nullopt would
    // wrongly say that nothing was touched. The value goes out as it is, even when it is an error.
    if (spent && !spent->len) return std::move(answer.value);
    return as_column(std::move(answer));
}

} // namespace

std::optional<ref> q_letter_by_letter(tal_t* f, tal_t* x, tal_t* y, tal_t* spent) {
    const auto side = [](tal_t* v) { return part(v->type == TAL_STR ? part::items : part::same, share(v)); };
    const auto fits = [](const tal_t* v) { return v->type == TAL_STR || v->type == -TAL_CHARV; };
    const int64_t n = y ? 2 : 1;
    const word verb(f, n);
    if (!verb.row || !verb.is_atomic(n) || !fits(x) || (y && !fits(y))) return std::nullopt;
    const part left = side(x), right = y ? side(y) : part();
    // Only a table of letters, as from `upper`, becomes a column here. For `=` the table holds
    // flags, `as_items` refuses them, and the answer is nullopt.
    part answer = as_items(verb.of_letters(left, y ? &right : nullptr), spent);
    return answer.is == part::items ? std::optional(std::move(answer.value)) : std::nullopt;
}

std::optional<ref> q_over_texts(tal_t* f, tal_t* const* args, int64_t n, tal_t* spent) {
    if (std::any_of(args, args + n, [](const tal_t* x) { return !x; })) return std::nullopt;
    if (n == 3 && f == q_registry_lookup_name("?", 2)) {
        // Flags and both branches must be columns of one length, as the texts are chosen row by
        // row.
        const bool fits = args[0]->type == TAL_B8 && args[1]->type == TAL_STR && args[2]->type == TAL_STR &&
                          args[0]->len == args[1]->len && args[0]->len == args[2]->len;
        return fits ? std::optional(chosen_by_row(args[0], args[1], args[2], spent)) : std::nullopt;
    }
    if (n == 1) return q_letter_by_letter(f, args[0], nullptr, spent);
    if (n != 2) return std::nullopt;
    // A number before `$` pads the texts to that width.
    if (f == q_registry_lookup_name("$", 2) && args[0]->type == -TAL_I64) return q_padded(args[0]->i64, args[1], spent);
    return q_letter_by_letter(f, args[0], args[1], spent);
}

// Of `f each x g\:y` and `f each x g/:y`.
static part each_of_each(tal_t* f, tal_t* inner, tal_t* x, tal_t* y) {
    const bool left = q_fn_iter(inner) == Q_EACH_LEFT;
    const word g(q_slot(inner, Q_DERIV_FN), 2), of_made(f, 1);
    if (!g.row || (left ? y : x)->type >= TAL_TABLE) return {};
    part made =
        of_two(g, part(left ? part::items : part::same, share(x)), part(left ? part::same : part::items, share(y)));
    const bool is_place = f->type == -TAL_I64;
    // Matches can stay put off only for first, last and count; any other function needs the places
    // themselves.
    if (made.is == part::matches && !of_made.is_told_by_matches()) made = as_items(std::move(made));
    if (!made || made.is == part::same) return {};
    if (made.is == part::items) { // there they are
        // The items exist already, so f runs over them, or, being a number, takes that place
        // within each item: the empty first step of the path means all items.
        tal_t *items = made.value, *path[] = {nullptr, f};
        return {part::items, is_place ? q_index_at(items, path, 2) : q_each(f, q_registry_row_of(f, 1), &items, 1)};
    }
    if (is_place) return index(made, part(part::same, share(f)));
    const q_hidden_locals top_level;
    if (of_made.row) return of_one(of_made, std::move(made));
    return q_carrier(f) == Q_LAMBDA ? function_at_once(f, {&made, 1}, 0).answer() : part();
}

std::optional<ref> q_each_of_each(tal_t* f, tal_t* inner, tal_t* x, tal_t* y) {
    const tal_t* const column = q_fn_iter(inner) == Q_EACH_LEFT ? x : y;
    // Below this length nullopt is answered before anything is prepared.
    if (column->type != TAL_STR || column->len < long_texts) return std::nullopt;
    return as_column(each_of_each(f, inner, x, y));
}

std::optional<text_question> q_question_of_each(tal_t* f, tal_t* inner, tal_t* beside) {
    const ref texts = tal_str_vec_append(tal_vec_new(TAL_STR, 1), ""); // stand for all others
    if (texts.failed()) return std::nullopt;
    part asked(part::items, texts.share());
    if (inner) {
        const bool left = q_fn_iter(inner) == Q_EACH_LEFT;
        asked = each_of_each(f, inner, left ? texts.get() : beside, left ? beside : texts.get());
    } else if (const word of_text(f, 1); of_text.row) {
        asked = of_one(of_text, std::move(asked));
    } else if (q_carrier(f) == Q_LAMBDA) {
        const q_hidden_locals top_level;
        asked = function_at_once(f, {&asked, 1}, 0).answer();
    }
    // The result counts only if it is still a question, and one about the texts handed in. Had a
    // step made new texts on the way, the question would not fit the caller's column.
    return asked.is == part::asked && asked.value == texts ? std::optional(std::move(asked.ask)) : std::nullopt;
}

std::optional<ref> q_each_of_flipped(tal_t* f, const tal_t* columns, tal_t* spent) {
    // The first column gives the number of rows, and the others must match it.
    const int64_t n = columns->type == TAL_LIST && columns->len ? q_count(tal_items(columns)[0]) : 0;
    if (n < long_texts) return std::nullopt;
    std::vector<part> all;
    for (tal_t* x : std::span(tal_items(columns), size_t(columns->len))) {
        if (!(x->type > 0 && x->type <= TAL_TIME) && x->type != TAL_STR) return std::nullopt;
        if (x->len != n) return std::nullopt;
        all.emplace_back(part::items, share(x));
    }
    // A row of the flipped columns is a list with an item from each, so the whole goes in as one
    // argument, and `x 1` finds the second column without flipping anything.
    part row(std::move(all));
    const q_hidden_locals top_level;
    if (q_carrier(f) == Q_LAMBDA) return as_last_column(function_at_once(f, {&row, 1}, 0, spent).answer(), spent);
    if (const word one(f, 1); one.row) return as_last_column(of_one(one, std::move(row), spent), spent);
    if (q_carrier(f) != Q_PROJECTION) return std::nullopt; // `("."sv)`
    const word two(q_slot(f, Q_PROJ_FN), 2);
    tal_t* const held = q_slot(f, Q_PROJ_ARGS);
    // The held argument must be there, since it becomes the left side of the word for all rows.
    if (!two.row || !held || q_is_hole(held)) return std::nullopt;
    return as_last_column(of_two(two, part(part::same, share(held)), std::move(row), spent), spent);
}

std::optional<ref> q_each_at_once(tal_t* f, tal_t* const* given, int64_t n, uint64_t mask, tal_t* spent) {
    std::vector<part> args;
    const auto add = [&](tal_t* x, bool each) {
        // An atom stays one value for all rows even when its bit in the mask is set.
        const bool column = each && is_collection(x);
        const bool fits =
            x && (column ? (x->type > 0 && x->type <= TAL_TIME) || x->type == TAL_STR : x->type < TAL_TABLE);
        args.push_back(fits ? part(column ? part::items : part::same, share(x)) : part());
    };
    tal_t* const lambda = q_carrier(f) == Q_PROJECTION ? q_slot(f, Q_PROJ_FN) : f;
    if (q_carrier(lambda) != Q_LAMBDA || q_fn_is_restricted(f)) return std::nullopt;
    int64_t next = 0;
    // Fills the holes of a projection with the given arguments in order: `{x+y*z}[2;;3]` with v
    // gives 2, v and 3. Held values are the same for all rows.
    for (int64_t i = Q_PROJ_ARGS; lambda != f && i < f->len; ++i) {
        tal_t* const held = q_slot(f, int(i));
        if (held && !q_is_hole(held)) add(held, false);
        else if (next < n) add(given[next], mask >> next & 1), ++next;
    }
    // Bit i of the mask belongs to `given[i]`, not to the parameter: with mask 2 the first given
    // argument is constant and the second is gone through. What the holes did not take follows
    // behind.
    for (; next < n; ++next) add(given[next], mask >> next & 1);
    // Checked before the walk begins, so an argument that does not fit leaves the spent column
    // untouched.
    if (!std::ranges::all_of(args, [](const part& x) { return bool(x); })) return std::nullopt;
    const q_hidden_locals top_level;
    return as_last_column(function_at_once(lambda, args, 0, spent).answer(), spent);
}
