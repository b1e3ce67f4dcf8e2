/*
 * Takes parse trees apart into phrases in postfix order and runs them on a small stack of values.
 * Adding a tree appends parts to one shared array, operands before the part that takes them, and
 * `end` marks where a phrase stops. Running one first tries shortcuts that borrow its operands,
 * and then lets the parts leave values to each other. What names mean is left to the few_names
 * that is passed in, and the one defined here reads a table scope and then the variables. False or
 * an empty value hands the work back to the caller, and errors are turned into that as well.
 */
#include "qlang/query/few_phrases.h"

#include "qlang/behaviour/indexing.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/function_values.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_lists.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

static bool is_atom(const val& x) { return !x.is(val::none) && !x.is_boxed(); }

// `left` is by how much the part changes the number of waiting values: 1 for an operand, 1 - n for
// what takes n. The parts of `age=max age` add 1, 1, 0 and -1, so one value is left. Since the sum
// is checked at each part, the stack of most_values in value_of_parts cannot overflow.
bool few_phrases::push(const few_part& part, int left) {
    left_over += left;
    if (used == most_parts || left_over > most_values) return false;
    parts[used++] = part;
    return true;
}

// The phrase counts only once all its parts are in. After a failure the parts pushed so far remain
// in the array, where a further phrase would begin with them, so the object has to be given up
// then.
bool few_phrases::add(tal_t* tree, few_names& names) {
    left_over = 0;
    if (phrases == most_phrases || !add_part(tree, names)) return false;
    end[phrases++] = uint8_t(used);
    return true;
}

bool few_phrases::add_all(tal_t* clause, few_names& names) {
    if (clause->type != TAL_LIST && clause->type != TAL_SYM) return false; // constants
    for (int64_t k = 0; k < clause->len; ++k) {
        // The name made here may go at the end of the round, because add_part copies its symbol
        // into the part. The trees of a list are borrowed and have to outlive the phrases.
        const ref name = clause->type == TAL_LIST ? ref() : q_item(clause, k);
        if (!add(name ? name.get() : tal_items(clause)[k], names)) return false;
    }
    return true;
}

// Names pass too, since their part holds a symbol, which is no boxed word; what they stand for is
// not looked up. A boxed constant, an index or a word that is no verb of atoms makes it false.
bool few_phrases::has_only_verbs(int k) const {
    return std::all_of(parts + begin(k), parts + end[k], [](const few_part& part) {
        return part.of_atoms || (!part.takes && part.value.word < val::boxed);
    });
}

// Goes through all parts but the last. In `sum x*y` these are x, y and `*`, which is true if x or
// y is a column; `sum 2*3` reads no column and is false. Variables are evaluated here, because
// only their present value tells whether they are atoms, so the answer holds for this run and not
// for the next.
bool few_phrases::has_itemwise_argument(int k, few_names& names) const {
    bool reads = false;
    for (const few_part *part = &first(k), *to = parts + end[k] - 1; part != to; ++part) {
        if (part->takes ? !part->by_item : part->value.word >= val::boxed) return false;
        if (part->what == few_part::first_item || part->what == few_part::last_item) return false;
        reads |= part->what == few_part::column || part->what == few_part::row_numbers;
        const bool variable = part->what == few_part::named || part->what >= few_part::local;
        if (variable && !is_atom(names.value(names, *part))) return false;
    }
    return reads;
}

bool few_phrases::add_part(tal_t* x, few_names& names) {
    if (!x || q_is_hole(x) || x->type == TAL_QFN) return false; // a function of the user's may do anything
    if (x->type == -TAL_SYM) {
        few_part name{few_part::named, 0, false, false, false, -1, {val::sym, x->i64}, {}};
        // The name of a built-in word is refused before `find` is asked. That call also settles
        // the part's kind and place, so it has to come before the push.
        return !q_registry_row(x->i64) && names.find(names, name) && push(name, 1);
    }
    if (x->type == TAL_LIST && x->len > 1) return add_call(x, names);
    val_out value{uintptr_t(x), 0};
    // One symbol in a vector stands for the symbol itself, whereas a symbol atom, handled above,
    // is a name to look up. Longer vectors are refused here.
    if (x->type == TAL_SYM && x->len) { // a quoted name
        if (x->len != 1 || x->attrs & Q_SYM_LIST) return false;
        value = {val::sym, tal_sym_at(x, 0)};
    } else if (x->type == TAL_LIST && x->len) {
        tal_t* const constant = tal_items(x)[0];
        if (!constant || q_is_hole(constant) || constant->type == TAL_QFN) return false;
        value = {uintptr_t(constant), 0};
    }
    return push({few_part::constant, 0, false, false, false, -1, look_at(value), {}}, 1);
}

// The arguments have been pushed already, so `last` is the end of the right one.
bool few_phrases::push_word(tal_t* word, bool beside_name, int n) {
    const q_op_row* const row = q_registry_row_of(word, n);
    const std::string_view name = row && n == 1 ? row->name : "";
    few_part& last = parts[used - 1];
    // `first age` becomes a single part: the column's own part is changed and nothing is pushed.
    // The number of waiting values stays right, as a word with one argument would have added 1 - 1
    // = 0.
    if (last.what == few_part::column && (name == "first" || name == "last"))
        return last.what = name == "first" ? few_part::first_item : few_part::last_item, true;
    const bool by_item = row && row->form(n).by_item == q_by_item::both, of_atoms = n == 2 && q_quick(row);
    few_part part{few_part::word, uint8_t(n), beside_name, by_item, of_atoms, -1, {uintptr_t(word), 0}, {}};
    part.quick = n == 1 && q_is_builtin(word) ? q_quick_word_of(word) : nullptr;
    // After x, y and `*`, the word `sum` finds a verb of atoms last and two parts before it that
    // take nothing, which must then be its operands. The verb's part stays where it is, for the
    // runs in which the fold gives nothing.
    if (n == 1 && used > 2 && last.of_atoms && !parts[used - 2].takes && !parts[used - 3].takes)
        part.fold = q_short_fold_of(name, tal_op(last.place));
    // `quick`, `two` and `verb` share their storage, so readers have to look at `takes` and
    // `of_atoms` before they use one of them. The null set above also serves as an absent `two`.
    if (of_atoms) part.verb = q_quick(row)->fn;
    else if (n == 2 && q_is_builtin(word)) part.two = q_quick_pair_of(word);
    if (n == 2 && row && row->dyadic.op) part.place = int16_t(*row->dyadic.op);
    return push(part, 1 - n);
}

// What is indexed: a variable, a vector that is written out, or what another call answers.
bool few_phrases::add_data(tal_t* head, few_names& names) {
    // Symbol vectors are left out, as add_part would take one of them for a quoted name.
    const bool written = head->type > TAL_LIST && head->type <= TAL_TIME && head->type != TAL_SYM;
    return (written || head->type == -TAL_SYM || (head->type == TAL_LIST && head->len)) && add_part(head, names);
}

// `count each x`, `x~\:"text"`; false for other calls.
bool few_phrases::add_each(tal_t* const* part, int n, few_names& names) {
    // In `count each x` the word `each` is the head, the function is its first argument and the
    // items start at the second, so `word` shifts everything by one. In the made form the head is
    // a pair of iterator and function, and all arguments are items.
    tal_t* const head = part[0];
    const q_op_row* const row = n == 2 && q_is_builtin(head) ? q_registry_row_of(head, 2) : nullptr;
    const bool word = row && row->iterator == Q_EACH && row->name == std::string_view("each"),
               made = head->type == TAL_LIST && head->len == 2 && n <= 2 && q_carrier(tal_items(head)[0]) == Q_ITERATOR;
    if (!word && !made) return false;
    tal_t* const f = word ? part[1] : tal_items(head)[1];
    const q_iter_id iter = word ? Q_EACH : q_fn_iter(tal_items(head)[0]);
    const bool each = iter == Q_EACH || (n == 2 && !word && (iter == Q_EACH_LEFT || iter == Q_EACH_RIGHT));
    if (!each || !f || !q_is_builtin(f)) return false;
    for (int i = 1 + word; i <= n; ++i)
        if (!add_part(part[i], names)) return false;
    return push({few_part::each, uint8_t(n - word), false, false, false, int16_t(iter), {uintptr_t(f), 0}, {}},
                1 - n + word);
}

bool few_phrases::add_call(tal_t* x, few_names& names) {
    tal_t** const part = tal_items(x);
    tal_t* const head = part[0];
    const int n = int(x->len) - 1;
    if (!head || x->attrs & (Q_NODE_OPEN | Q_NODE_NO_RIGHT) || n > most_values) return false;
    const int before = used;
    if (add_each(part, n, names)) return true;
    // add_each may fail after it has pushed some arguments. Going on would push them a second
    // time, so the call is given up unless nothing was added.
    if (used != before) return false;
    const bool written = head->type == TAL_QFN && n <= 2 && q_registry_row_of(head, n), // a word, in q
        data = !q_is_builtin(head) && !written;
    // The cases are tried in order: `,` with any number of arguments makes a list, while `?` is
    // reached only with three or more, since up to two make it a word. `named` stands for no kind
    // at all and is refused below.
    const few_part::kind what = data                                             ? few_part::index
                                : head == q_registry_lookup(q_glyph_sym(','), 1) ? few_part::listed
                                : n <= 2                                         ? few_part::word
                                : head == q_registry_lookup(q_glyph_sym('?'), 2) ? few_part::chosen
                                                                                 : few_part::named;
    // The data goes in before its indices and thus becomes given[0] in item_of. It counts as one
    // more value taken.
    if (what == few_part::named || (data && (n > 2 || !add_data(head, names)))) return false;
    for (int i = 1; i <= n; ++i)
        if (!add_part(part[i], names)) return false;
    // If the left argument is a name, it is exactly the first part of the call. That lets a caller
    // evaluate the right side alone, by leaving out the first and the last part.
    if (what == few_part::word) return push_word(head, n == 2 && part[1]->type == -TAL_SYM, n);
    return push({what, uint8_t(n + data), false, false, false, -1, {}, {}}, 1 - n - data);
}

namespace {

val copy_of(const val_out& x) {
    if (x.word >= val::boxed) tal_retain(reinterpret_cast<tal_t*>(x.word));
    return x;
}

val item_of(val* given, int n) {
    tal_t* const x = given[0].is_boxed() ? given[0].get() : nullptr;
    if (!x || (!is_collection(x) && x->type != TAL_DICT && x->type != TAL_TABLE)) return {};
    const q_out data{uintptr_t(x), 0},
        i = given[1].look(),
        item = n == 2 ? on_registers::item_of(data, i) : on_registers::cell_of(data, i, given[2].look());
    // Only an item that needs no object is returned from here. For all others the indices are
    // boxed and q_index_at does the work; they are moved from only now, after the last look at
    // them.
    if (item.word && item.word < val::boxed) return item;
    const ref at = std::move(given[1]).box(), in_that = n == 2 ? ref() : std::move(given[2]).box();
    tal_t* const path[] = {at, in_that};
    return val(q_index_at(x, path, n - 1));
}

val of_several(few_part::kind what, val* given, int n, few_names& names) {
    ref kept[8];
    tal_t* all[8];
    // `kept` owns the boxed values and `all` merely points at them, so both have to last until the
    // call is over. Eight places suffice, because add_call refuses more arguments.
    for (int i = 0; i < n; ++i) all[i] = kept[i] = std::move(given[i]).box();
    if (what == few_part::listed) return val(q_enlist_all(all, n));
    if (n == 3 && std::abs(all[0]->type) == TAL_B8) return val(q_select(all, n));
    // Four arguments are a query. It runs in a frame whose table is `names`, and that frame is
    // popped before the answer is looked at, whether there is one or not.
    if (n != 4 || !q_frame_push({.table = &names})) return {};
    std::optional<ref> rows = q_select_few(all, n);
    q_frame_pop();
    return rows ? val(std::move(*rows)) : val();
}

val of_each(const few_part& part, const val* given) {
    const auto* const f = reinterpret_cast<const tal_t*>(part.value.word);
    const q_quick_word one = part.takes == 1 ? q_quick_word_of(f) : nullptr;
    val out;
    const bool done = part.takes == 1 ? one && q_short_each(one, given[0].look(), out)
                                      : q_short_each(f, q_iter_id(part.place), given[0].look(), given[1].look(), out);
    return done ? std::move(out) : val();
}

val value_of(const few_part& part, val* given, few_names& names) {
    switch (part.what) {
    case few_part::constant: return copy_of(part.value);
    case few_part::word:
        if (part.of_atoms) {
            // A verb that declines the two atoms goes on to q_ask_word below, as do boxed
            // operands.
            if (val answer; !given[0].is_boxed() && !given[1].is_boxed() && part.verb(given[0], given[1], answer))
                return answer;
        } else if (val answer = part.takes == 1 && part.quick ? val(part.quick(given->look())) : val();
                   !answer.is(val::none)) {
            return answer;
        }
        return q_ask_word(reinterpret_cast<tal_t*>(part.value.word), given, part.takes);
    case few_part::index: return item_of(given, part.takes);
    case few_part::each: return of_each(part, given);
    case few_part::listed:
    case few_part::chosen: return of_several(part.what, given, part.takes, names);
    default: return names.value(names, part);
    }
}

// A variable or constant, borrowed; nothing where it has to be made.
val_out look(const few_part& part, few_names& names) {
    return part.what == few_part::constant ? part.value : part.takes ? val_out{} : names.look(names, part);
}
[[gnu::noinline]] val item_there(const val_out& data, const val_out& i) {
    return copy_of(on_registers::item_of(data, i));
}
[[gnu::noinline]] val of_items(tal_op op, const val_out& x, const val_out& y) {
    ref items;
    return q_short_verb(op, x, y, items) ? val(std::move(items)) : val();
}
// What a word answers for operands that stay where they are, and the item of a variable; nothing for all others.
val of_operands(const few_part* x, const few_part& last, few_names& names) {
    // Called only if there are as many parts before the last as it takes, so each operand is a
    // single part. All shortcuts are ruled out before an operand is looked up.
    const bool indexes = last.what == few_part::index;
    const bool quick = last.of_atoms || (last.takes == 1 && last.quick) || (last.takes == 2 && last.two);
    if (!indexes && (last.what != few_part::word || !quick)) return {};
    const val_out a = look(x[0], names);
    if (last.takes == 1) return a.word ? val(last.quick(a)) : val();
    const val_out b = a.word ? look(x[1], names) : val_out{};
    if (!b.word) return {};
    if (indexes) {
        const bool in_data = a.word >= val::boxed && reinterpret_cast<const tal_t*>(a.word)->type <= TAL_DICT;
        return in_data ? item_there(a, b) : val();
    }
    if (!last.of_atoms) return last.two(a, b);
    // The OR of two words is no less than the larger one, so a boxed operand on either side leads
    // here.
    if ((a.word | b.word) >= val::boxed) return of_items(tal_op(last.place), a, b);
    val answer;
    return last.verb(val(a), val(b), answer) ? std::move(answer) : val();
}

} // namespace

val few_phrases::value(int from, int to, few_names& names) const {
    const few_part& last = parts[to - 1];
    if (to == from + 1) return last.what == few_part::constant ? copy_of(last.value) : value_of(last, nullptr, names);
    if (to - from == last.takes + 1 && last.takes <= 2) // most are no longer: nothing but operands stands before it
        if (val quick = of_operands(parts + from, last, names); !quick.is(val::none)) return quick;
    return value_of_parts(from, to, names);
}

val few_phrases::value_of_parts(int from, int to, few_names& names) const {
    const few_part& last = parts[to - 1];
    if (to - from == last.takes + 1 && last.takes <= 2) {
        val given[2];
        for (int i = 0; i < last.takes; ++i) {
            given[i] = value_of(parts[from + i], nullptr, names);
            // An operand that is absent or failed ends the phrase, and an error in the answer is
            // dropped likewise. The caller's other way then has to come upon it again.
            if (given[i].is(val::none) || given[i].failed()) return {};
        }
        val answer = value_of(last, given, names);
        return answer.failed() ? val() : std::move(answer);
    }
    // The four parts are x, y, a verb and the word, as in `sum x*y`, and the result of the verb is
    // not made at all. If an operand cannot be borrowed or the fold declines, the stack below
    // starts from the beginning.
    if (last.fold && to - from == 4) {
        const val_out x = look(parts[from], names), y = look(parts[from + 1], names);
        if (val folded = x.word && y.word ? val(last.fold(x, y)) : val(); !folded.is(val::none)) return folded;
    }
    few_values<most_values> values;
    for (const few_part *part = parts + from, *end = parts + to; part != end; ++part) {
        // The arguments are the topmost values and stay there while the part runs. They are
        // destroyed before the result takes their place: `age=max age` goes from age, age to age,
        // max and then to one value. On an early return the destructor clears the rest.
        val *const given = values.end - part->takes, made = value_of(*part, given, names);
        if (made.is(val::none) || made.failed()) return {};
        values.leave(given);
        values.add(std::move(made));
    }
    return std::move(values.all[0]);
}

namespace {

std::optional<ref> column_in_scope(q_table_scope* self, int64_t name) {
    q_table_scope& scope = static_cast<names_in_scope*>(self)->scope;
    return scope.column(&scope, name);
}
// Without a source a name stays `named` and is looked up at each run, so `first` and `last` of it
// remain ordinary words.
bool find_in_scope(few_names& self, few_part& name) {
    const q_source* const source = static_cast<names_in_scope&>(self).source;
    const int64_t wanted = name.value.payload;
    if (source && (source->has(wanted) || q_names_rows(wanted))) name.what = few_part::column;
    return true;
}
val value_in_scope(few_names& self, const few_part& name) {
    std::optional<ref> value = column_in_scope(&self, name.value.payload);
    if (!value) value = q_name_value(name.value.payload);
    if (value->failed() || (*value)->type >= TAL_LAMBDA) return {};
    const bool first = name.what == few_part::first_item;
    if (!first && name.what != few_part::last_item) return val::from(*value);
    // An empty column, or a value that is no collection, has no first or last item here and gives
    // nothing. The item is copied because `value` goes at the end of the call.
    const int64_t n = is_collection(*value) ? (*value)->len : 0;
    return n ? copy_of(on_registers::other_item({*value, first ? 0 : n - 1})) : val();
}

} // namespace

// `look` keeps its default, which finds nothing, so in these scopes the shortcuts for borrowed
// operands work for constants alone.
names_in_scope::names_in_scope(q_table_scope& scope, const q_source* source)
    : few_names{{column_in_scope}, find_in_scope, value_in_scope}, scope(scope), source(source) {}

static val q_value_of_tree(tal_t* tree, q_table_scope& scope) {
    names_in_scope names(scope);
    few_phrases phrase;
    if (!phrase.add(tree, names)) return {};
    val value = q_catch_full([&] { return phrase.value(0, names); });
    return value.failed() ? val() : std::move(value);
}

ref q_phrase_of_few(tal_t* tree, q_scope& scope) {
    constexpr int64_t few = 256;
    // 256 rows are still taken, 257 are not.
    if (q_query_plain || scope.source.is_dict() || scope.source.rows > few) return {};
    ref value = q_value_of_tree(tree, scope).box();
    return value && q_type_is_empty_list(value) ? ref() : std::move(value);
}
