// Two calls, one within the other, that are quicker as one:
//
//   ","sv/:flip(a;b)       texts of several columns, joined row by row; what each makes of flip(a;b), without its rows
//   first each","vs/:a     one part of each text, or how many it has; all each a in\:.Q.n, what its letters say together;
//                          (","vs/:a)[;2] and flip","vs/:a, the parts by their place; raze","vs/:a, all of them
//   3>(rank;v)fby k        the first rows of each group in an order
//   count each group x     how often each item occurs, without the lists of where; (count each group x)`a`b, how often
//                          these do, without the others
//   count distinct x       how many there are, without the items
//   first iasc x           where the least is, without the places of the others; with idesc the greatest
//   first`a xasc t         one row, without a table of the others; with last and xdesc, too
//   first" "vs x           one part of a text, how many it has, or where another one is in it: in steps on registers
#include <algorithm>
#include <span>
#include <string>

#include "ops/groups/by_values.h"
#include "ops/groups/group.h"
#include "ops/index/filter.h"
#include "ops/index/sets.h"
#include "ops/items/few_bytes.h"
#include "ops/items/glob.h"
#include "ops/rows/few_items.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/sort.h"
#include "qlang/run/each_at_once.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/nodes.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/register_items.h"
#include "qlang/run/text_parts.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"

namespace {

// A call of this word with all arguments there.
bool calls(const q_node& n, std::string_view word, int arguments) {
    return n.count == arguments + 1 && !n.flags && q_calls(n, word, arguments) && n.value == n.kids[0]->value;
}

// What an iterator makes of a word, with both arguments there.
bool calls_each(const q_node& n, q_iter_id iterator, std::string_view word) {
    return n.count == 3 && !n.flags && q_carrier(n.value) == Q_DERIVED && n.value == n.kids[0]->value &&
           q_fn_iter(n.value) == iterator && q_slot(n.value, Q_DERIV_FN) == q_registry_lookup_name(word, 2);
}
// `x f/:y` with an x that has no effects.
bool calls_each_right(const q_node& n, std::string_view word) {
    return calls_each(n, Q_EACH_RIGHT, word) && n.kids[1]->kind >= Q_RUN_CONST;
}

// One after the other: `left outer(inner given)`, or `outer inner given` without a `left`.
q_out call_both(const q_node& outer, tal_t* left, const q_node& inner, std::initializer_list<tal_t*> given) {
    tal_t* arguments[2];
    std::ranges::copy(given, arguments);
    q_works(inner);
    const ref made = q_apply_row(inner.value, inner.row, arguments, int64_t(given.size()));
    if (made.failed()) return val(made.share());
    tal_t* both[] = {left, made};
    q_works(outer);
    return val(left ? q_apply_row(outer.value, outer.row, both, 2) : q_apply_row(outer.value, outer.row, both + 1, 1));
}

} // namespace

bool q_is_each_of_flipped(const q_node& n, bool in_lambda) {
    const q_node& x = *n.kids[1];
    if (!calls(*n.kids[2], "flip", 1)) return false;
    if (calls(n, "each", 2)) {
        if (x.kind == Q_RUN_CONST && x.value == q_registry_lookup_name("raze", 1)) return true;
        if (x.count == 3 && x.kids[2]->kind == Q_RUN_HOLE) // `(","sv)`
            return x.kids[0]->value == q_registry_lookup_name("sv", 2) && x.kids[1]->kind >= Q_RUN_CONST;
        if (in_lambda) return false;
        return x.kind == Q_RUN_CONST ? q_carrier(x.value) == Q_LAMBDA : x.run == run::global || x.run == run::name;
    }
    const bool same_for_all = x.kind == Q_RUN_CONST && tal_is_atom(x.value); // `","sv'`
    return (x.kind >= Q_RUN_CONST && calls_each_right(n, "sv")) || (same_for_all && calls_each(n, Q_EACH, "sv"));
}

q_out run::each_of_flipped(const q_node& self, tal_t** locals) {
    const q_node& rows = *self.kids[2];
    val list = q_run(*rows.kids[1], locals);
    if (list.failed()) return list;
    const ref columns = std::move(list).box(), f = q_run(*self.kids[1], locals).box();
    if (f.failed()) return val(f.share());
    const std::span all(tal_items(columns), columns->type == TAL_LIST ? size_t(columns->len) : 0);
    tal_t* const spent = tal_is_shared(columns) ? nullptr : spent_texts(all);
    if (calls(self, "each", 2)) {
        if (std::optional<ref> answers = q_each_of_flipped(f, columns, spent)) return val(std::move(*answers));
        return call_both(self, f, rows, {columns});
    }
    std::string_view separator;
    const bool texts_only = !all.empty() && std::ranges::all_of(all, [&](const tal_t* x) {
        return x && x->type == TAL_STR && x->len && x->len == all[0]->len;
    });
    if (texts_only && std::abs(f->type) == TAL_CHARV && q_text_of(f, &separator))
        return val(joined_by_row(all, separator, spent));
    return call_both(self, f, rows, {columns});
}

namespace {

// `x g\:y` and `x g/:y`
bool takes_apart(const q_node& n) {
    if (n.count != 3 || n.flags || q_carrier(n.value) != Q_DERIVED || n.value != n.kids[0]->value) return false;
    return q_fn_iter(n.value) == Q_EACH_LEFT || q_fn_iter(n.value) == Q_EACH_RIGHT;
}
bool takes_place(const q_node& n) { // `(x g/:y)[;2]`
    return n.count == 3 && n.kids[1]->kind == Q_RUN_HOLE && n.kids[2]->kind == Q_RUN_CONST &&
           n.kids[2]->value->type == -TAL_I64 && takes_apart(*n.kids[0]);
}
bool takes_all_pieces(const q_node& n) { // `flip x vs/:y` and `raze x vs/:y`
    return (calls(n, "flip", 1) || calls(n, "raze", 1)) && calls_each_right(*n.kids[1], "vs");
}

std::optional<ref> all_pieces(const q_node& n, const tal_t* separator, tal_t* strings) {
    std::string_view between;
    const bool pieces = strings->type == TAL_STR && strings->len >= long_texts &&
                        std::abs(separator->type) == TAL_CHARV && q_text_of(separator, &between) && !between.empty();
    if (!pieces) return std::nullopt;
    if (calls(n, "raze", 1)) return pieces_of_all(strings, between);
    return pieces_by_place(strings, between, spent_texts({&strings, 1}));
}

} // namespace

bool q_is_each_of_each(const q_node& n, bool in_lambda) {
    if (takes_place(n) || (!in_lambda && takes_all_pieces(n))) return true;
    if (!calls(n, "each", 2) || !takes_apart(*n.kids[2])) return false;
    const q_node& f = *n.kids[1];
    if (!in_lambda) return f.kind >= Q_RUN_CONST || f.run == run::global || f.run == run::name; // it has no effects
    // Functions mostly look at a few texts, and have steps of their own for other words.
    const auto is_end = [&](std::string_view name) { return f.value == q_registry_lookup_name(name, 1); };
    return f.kind == Q_RUN_CONST && calls_each_right(*n.kids[2], "vs") &&
           (is_end("first") || is_end("last") || is_end("count"));
}
q_out run::each_of_each(const q_node& self, tal_t** locals) {
    const bool place = takes_place(self), all = !place && self.count == 2;
    const q_node& inner = *self.kids[place ? 0 : all ? 1 : 2];
    val right = q_run(*inner.kids[2], locals);
    if (right.failed()) return right;
    val left = q_run(*inner.kids[1], locals);
    if (left.failed()) return left;
    const ref y = std::move(right).box(), x = std::move(left).box();
    if (all) {
        if (std::optional<ref> pieces = all_pieces(self, x, y)) return val(std::move(*pieces));
        return call_both(self, nullptr, inner, {x, y});
    }
    const ref f = q_run(*self.kids[place ? 2 : 1], locals).box();
    if (f.failed()) return val(f.share());
    if (std::optional<ref> answers = q_each_of_each(f, inner.value, x, y)) return val(std::move(*answers));
    if (!place) return call_both(self, f, inner, {x, y});
    tal_t *sides[] = {x, y}, *path[] = {&q_hole_obj, f};
    q_works(inner);
    const ref lists = q_apply_row(inner.value, inner.row, sides, 2);
    q_works(self);
    return val(lists.failed() ? lists.share() : q_apply(lists, path, 2));
}

namespace {

enum class asked { first, last, count };

// `first" "vs x`, `count x ss"ab"`: the other parts or places are not made.
template <asked What, bool Places>
q_out of_text(q_out x, q_out y) {
    const char letter = char(Places ? y.payload : x.payload);
    const q_out &whole = Places ? x : y, &other = Places ? y : x;
    const auto is_text = [](const q_out& a) {
        return a.word >= val::boxed && reinterpret_cast<const tal_t*>(a.word)->type == TAL_CHARV;
    };
    if (!is_text(whole) || (other.word != val::c8 && !is_text(other))) return {};
    const std::string_view text = chars_of(reinterpret_cast<const tal_t*>(whole.word)),
                           part = other.word == val::c8 ? std::string_view(&letter, 1)
                                                        : chars_of(reinterpret_cast<const tal_t*>(other.word));
    if (part.empty() || (Places && !is_plain_pattern(part))) return {};
    if constexpr (What == asked::count) return val::of(count_pieces(text, part) - Places);
    else if constexpr (Places) {
        const size_t at = find_bytes(text, 0, part);
        return val::of(at == text.npos ? type_row<TAL_I64>::null() : int64_t(at));
    } else {
        return val(
            tal_charv(What == asked::first ? text.substr(0, find_bytes(text, 0, part)) : last_piece(text, part)));
    }
}

// Where the first of the least lies. Nulls are below all others.
template <bool Greatest, class Item>
int64_t place_of_least(std::span<const Item> all) {
    const auto is_less = [](Item a, Item b) {
        return Greatest ? a > b || (b != b && a == a) : a < b || (a != a && b == b);
    };
    constexpr size_t few = 32; // for which a jump at each one that is less costs more than they do
    if (all.size() > few || !std::is_integral_v<Item>)
        return std::min_element(all.begin(), all.end(), is_less) - all.begin();
    auto at = int64_t(all.size()) - 1;
    Item least = all[size_t(at)];
    for (int64_t i = at; i >= 0; --i) {
        const Item x = all[size_t(i)];
        const bool here = Greatest ? x >= least : x <= least;
        at = here ? i : at;
        least = here ? x : least;
    }
    return at;
}
// A row, which whoever asks may need no record for.
q_out row_of(const tal_t* table, int64_t i) { return {uintptr_t(table) | on_registers::row_mark, i}; }
template <bool Last, bool Descending>
q_out end_of_order(q_out x, q_out y) {
    auto* const table = reinterpret_cast<tal_t*>(y.word);
    if (y.word < val::boxed || table->type != TAL_TABLE || table->word[0] || table->word[1]) return {};
    const tal_t* const column = !Last && x.word == val::sym ? q_column_of(table, x) : nullptr;
    if (column && column->type == TAL_I64 && column->len) {
        const std::span all(tal_data<int64_t>(column), size_t(column->len));
        return row_of(table, place_of_least<Descending, int64_t>(all));
    }
    const ref names = x.word < val::boxed ? val(x).box() : share(reinterpret_cast<tal_t*>(x.word)),
              order = q_order_of_few(names, table, Descending);
    if (!order || order.failed()) return {};
    return row_of(table, tal_data<int64_t>(order)[Last ? order->len - 1 : 0]);
}

} // namespace

q_quick_pair run::asked_of_two(std::string_view outer, std::string_view inner) {
    if (inner == "xasc" || inner == "xdesc") {
        const bool last = outer == "last", down = inner == "xdesc";
        if (!last && outer != "first") return nullptr;
        return last ? (down ? end_of_order<true, true> : end_of_order<true, false>)
                    : (down ? end_of_order<false, true> : end_of_order<false, false>);
    }
    if (inner == "vs")
        return outer == "first"   ? of_text<asked::first, false>
               : outer == "last"  ? of_text<asked::last, false>
               : outer == "count" ? of_text<asked::count, false>
                                  : nullptr;
    const bool places = inner == "ss";
    return places && outer == "first"   ? of_text<asked::first, true>
           : places && outer == "count" ? of_text<asked::count, true>
                                        : nullptr;
}

// An index may know the answer, and enumerations are for the words to take apart.
static bool is_plain_vector(const tal_t* x) { return tal_is_vector(x) && x->type != TAL_ENUM && !tal_has_index(x); }

bool q_is_group_sizes(const q_node& n) {
    return calls(n, "each", 2) && n.kids[1]->kind == Q_RUN_CONST &&
           n.kids[1]->value == q_registry_lookup_name("count", 1) && calls(*n.kids[2], "group", 1);
}

static val sizes_of_groups(const q_node& self, const ref& x) {
    if (is_plain_vector(x) && x->len) return val(::group_sizes(x));
    return call_both(self, self.kids[1]->value, *self.kids[2], {x});
}

q_out run::group_sizes(const q_node& self, tal_t** locals) {
    val items = q_run(*self.kids[2]->kids[1], locals);
    return items.failed() ? std::move(items) : sizes_of_groups(self, std::move(items).box());
}

// How often each of a few items occurs, with null for those that don't, as in a dictionary of all. Nothing where that is as good.
static std::optional<ref> sizes_of_few(tal_t* x, tal_t* few) {
    constexpr int64_t many = 1 << 16, most = 4; // each is looked for by itself
    const bool one = few->type < 0;
    const int64_t n = one ? 1 : few->len;
    if (!is_plain_vector(x) || x->len < many || std::abs(few->type) != x->type || n < 1 || n > most)
        return std::nullopt;
    if (x->type != TAL_SYM && x->type != TAL_I64 && x->type != TAL_I32 && x->type != TAL_DATE) return std::nullopt;
    ref sizes = tal_vec_of_len(TAL_I64, n);
    for (int64_t i = 0; i < n && !sizes.failed(); ++i) {
        const ref item = q_item(few, i);
        expression e;
        const int same = item.failed() ? e.refused : e.apply(tal_op::eq, e.column(x), e.constant(item));
        row_set rows = row_set::all(x->len);
        if (same < 0 || filter(e, &same, 1, &rows)) return std::nullopt;
        tal_data<int64_t>(sizes)[i] = rows.count() ? rows.count() : type_row<TAL_I64>::null();
    }
    if (sizes.failed()) return sizes;
    if (one) return tal_i64(tal_data<int64_t>(sizes)[0]);
    tal_vec_mark_nulls(sizes);
    return sizes;
}

bool q_is_sizes_of_few(const q_node& n) { return n.count == 2 && !n.flags && n.kids[0]->run == run::group_sizes; }
q_out run::sizes_of_few(const q_node& self, tal_t** locals) {
    val argument = q_run(*self.kids[1], locals);
    if (argument.failed()) return argument;
    val items = q_run(*self.kids[0]->kids[2]->kids[1], locals);
    if (items.failed()) return items;
    const ref few = std::move(argument).box(), x = std::move(items).box();
    if (std::optional<ref> sizes = ::sizes_of_few(x, few)) return val(std::move(*sizes));
    const ref all = sizes_of_groups(*self.kids[0], x).box();
    if (all.failed()) return val(all.share());
    q_works(self);
    return val(q_apply1(all, few));
}

namespace {

q_out distinct_count(const q_node& self, val items) {
    const q_node& once = *self.kids[1];
    const ref x = std::move(items).box();
    if (is_plain_vector(x)) {
        const ref few = few_distinct(x);
        return few ? few.failed() ? val(few.share()) : val::of(few->len) : val(count_distinct_rows(x, q_matches));
    }
    if (x->type == TAL_TABLE && tal_table_ncols(x)) {
        constexpr int64_t many = 1 << 16; // may be grouped by their columns, which is quicker where rows repeat
        ref count = tal_table_nrows(x) < many ? count_distinct_rows(x, q_matches) : count_close_rows(x, q_matches);
        if (count) return val(std::move(count));
    }
    return call_both(self, nullptr, once, {x});
}

template <bool Greatest>
q_out first_in_order(const q_node& self, val items) {
    const ref x = std::move(items).box();
    if (x->type == TAL_I64 && x->len)
        return val::of(place_of_least<Greatest, int64_t>({tal_data<int64_t>(x), size_t(x->len)}));
    if (x->type == TAL_F64 && x->len)
        return val::of(place_of_least<Greatest, double>({tal_data<double>(x), size_t(x->len)}));
    return call_both(self, nullptr, *self.kids[1], {x});
}

template <q_paired_word Answer>
q_out paired(const q_node& self, tal_t** locals) {
    val x = q_run(*self.kids[1]->kids[1], locals);
    return x.failed() ? std::move(x) : val(Answer(self, std::move(x)));
}

struct word_pair {
    std::string_view outer, inner;
    q_run_fn run;
    q_paired_word answer;
};
template <q_paired_word Answer>
constexpr word_pair pair_of(std::string_view outer, std::string_view inner) {
    return {outer, inner, paired<Answer>, Answer};
}
constexpr word_pair pairs[] = {pair_of<distinct_count>("count", "distinct"),
                               pair_of<first_in_order<false>>("first", "iasc"),
                               pair_of<first_in_order<true>>("first", "idesc")};

} // namespace

q_run_fn run::paired_call_of(const q_node& n) {
    for (const word_pair& two : pairs)
        if (calls(n, two.outer, 1) && calls(*n.kids[1], two.inner, 1)) return two.run;
    return nullptr;
}
q_paired_word run::paired_word_of(const q_node& n) {
    for (const word_pair& two : pairs)
        if (n.run == two.run) return two.answer;
    return nullptr;
}
