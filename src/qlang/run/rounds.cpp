/*
 * Runs one function many times under an iterator: over the items of lists, or on its own last
 * answer until that settles, a count is used up or a condition turns false. The begin functions
 * check the arguments, move them into `from` and choose `kind`; later ones hand out arguments by
 * the round number `i` and take back answers. Answers gather in `answers`, in rows of one table
 * (counted by `kept`) or in one joined list (`whole`), while folds carry theirs in `now`. A
 * failure is put in `now` with `ended` set, and `result` comes last, as it moves the state out.
 */
#include "qlang/run/rounds.h"

#include <bit>

#include <algorithm>

#include "qlang/run/function_values.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"

namespace {

// Null for a table, a dictionary, an atom or a word that is no pointer. The comparison with
// `val::boxed` has to come first, since a smaller word must not be dereferenced.
const tal_t* list_of(const q_out& x) {
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    const bool items = x.word >= val::boxed && (v->type == TAL_LIST || (v->type > 0 && val::kind_of(-v->type)));
    return items ? v : nullptr;
}
// True for an atom, boxed or not; a zero word is an empty place and fails.
bool is_whole(const q_out& x) {
    return x.word && (x.word < val::boxed || reinterpret_cast<const tal_t*>(x.word)->type < 0);
}

bool has_rows(const q_out& x) {
    return x.word >= val::boxed && reinterpret_cast<tal_t*>(x.word)->type == TAL_TABLE &&
           on_registers::row_of(x, {val::i64, 0}).word;
}

} // namespace

// Whether a converging function has arrived.
static bool agree(const val& x, const val& y) {
    // Floats agree within a tolerance, so that a converging function can stop although its last
    // digits still move.
    if (x.is(val::f64) && y.is(val::f64)) {
        const double a = x.as_f64(), b = y.as_f64();
        return a == b || (!far_apart(a, b) && compare_near(tal_op::eq, a, b));
    }
    // Type and bits both count here, so the boolean 1b and the integer 1 do not agree.
    if (!x.is_boxed() && !y.is_boxed()) return x.type() == y.type() && x.bits() == y.bits();
    if (x.is_boxed() != y.is_boxed() && (x.is_boxed() ? x : y).type() >= 0) return false; // an atom, and none
    // Copies are boxed, because the caller goes on using both values.
    const ref left = x.copy().box(), right = y.copy().box();
    return q_match_rec(left, right);
}

// Stands in where the function has no lambda code of one parameter to offer. It is compared and
// passed by address, so it has to outlive the rounds.
const q_code q_rounds::of_any_function{.params = 1};

// An empty list gives false, as does a list with a null item. The row test stands before the first
// dereference, because a row carries a mark inside its pointer.
bool q_rounds::lists_functions(const q_out& x) {
    const auto is_function = [](const tal_t* item) { return item && (q_carrier(item) == Q_LAMBDA || q_is_fn(item)); };
    auto* const list = reinterpret_cast<tal_t*>(x.word);
    return x.word >= val::boxed && !on_registers::is_row(x) && list->type == TAL_LIST && list->len &&
           std::all_of(tal_items(list), tal_items(list) + list->len, is_function);
}
void q_rounds::begin_functions(ref functions, q_out x) {
    code = &of_any_function;
    // The length is read before the list is moved away in the next line.
    n = functions->len;
    from.add(val(std::move(functions)));
    from.add(x);
    answers.emplace(n);
    applies = true;
}

// Vectors and lists, and atoms beside them: most calls, which are over soon.
bool q_rounds::begin_few(tal_t* function, q_out* given, unsigned mask, unsigned holds) {
    // `given` has the held arguments first and the open ones after them, whatever their places. A
    // false return from here leaves them all with the caller, so that `begin` can try its general
    // way.
    const q_out* next = given + std::popcount(holds);
    unsigned items = 0;
    for (int place = 0; place < count; ++place) {
        if (holds >> place & 1) continue;
        const q_out& x = *next++;
        const bool whole = !(mask & 1);
        // The mask counts open arguments, not places, so it shifts only when one has been looked
        // at.
        mask >>= 1;
        if (!x.word) return false;
        if (whole || x.word < val::boxed) continue;
        const auto* const v = reinterpret_cast<const tal_t*>(x.word);
        if (v->type < 0) continue;
        // Tables and dictionaries are left to `measure`, and so are lists of unequal length.
        if ((v->type != TAL_LIST && !val::kind_of(-v->type)) || (items && v->len != n)) return false;
        n = v->len, items |= 1u << place;
    }
    if (!items) return false;
    f = share(function);
    // `from.count` is the place being filled. With `holds` 010 and `given` h, a, b the places
    // become a, h, b; the exchange empties the slots, so that each value has one owner.
    q_out *held = given, *open = given + std::popcount(holds);
    while (from.count < count) from.add(std::exchange(holds >> from.count & 1 ? *held++ : *open++, q_out{}));
    taken = uint8_t(items);
    return begin_maps(function), true;
}

// Rows are changed before `find_items`, which stores raw pointers into what `from` holds by then.
void q_rounds::begin_maps(tal_t* function) {
    answers.emplace(n);
    applies = q_applies(function) && (taken & 1) && lists_functions(from[0].look());
    if (!applies && code->on_registers) change_rows();
    find_items();
}

void q_rounds::change_rows() {
    const unsigned changed = code->on_registers->changes_rows & taken;
    const int place = std::countr_zero(changed);
    // With no bit set `place` is past the end of `from`, so the single bit has to be tested before
    // the index is used.
    if (!std::has_single_bit(changed) || from[place].type() != TAL_TABLE) return;
    // The table leaves `from` while `own_rows` works on it and goes back in either case. `rows` is
    // a bare pointer, kept alive by that place in `from`.
    ref table = std::move(from[place]).box();
    changes_rows = on_registers::own_rows(table);
    if (changes_rows) rows = table;
    from[place] = val(std::move(table));
}

bool q_rounds::adds_row(const tal_t* names, std::span<const q_out> cells) {
    // `i` is already past the item being answered, so `kept == i - 1` means that all earlier
    // answers are rows of this table. For the third item `i` is 3 and `kept` must be 2.
    if (kind != maps || !collects_rows || changes_rows || kept != i - 1) return false;
    if (kept) return on_registers::add_record(made_rows, names, cells) && (kept = i, true);
    made_rows = on_registers::table_of_first(names, cells, n);
    // If no table can be made from the first row, collecting is off for the rest of the rounds.
    collects_rows = made_rows && !made_rows.failed();
    return collects_rows && (kept = i, true);
}

// For answers that are not all rows of one table.
void q_rounds::make_records() {
    const auto row = [](tal_t* table, int64_t i) { return q_out{uintptr_t(table) | on_registers::row_mark, i}; };
    tal_t* const table = changes_rows ? rows : made_rows.get();
    // The rows kept so far become records in `answers`, in their order, before the answer that did
    // not fit is added.
    for (int64_t k = 0; k < kept && !ended; ++k) ended = !answers->add(on_registers::record_of(row(table, k)));
    // The last row tells whether rows still to come lack fields in the changed table; if so, the
    // argument is replaced by columns that have them.
    if (changes_rows && !on_registers::has_all_fields(row(table, n - 1))) {
        val& given = *std::find_if(from.all, from.all + count, [=](const val& x) { return x.get() == table; });
        given = val(on_registers::columns_that_have(row(table, n - 1)));
        if (given.failed()) now = std::move(given), ended = true;
    }
    // The table may have been released by the replacement above, so the bare pointer must not
    // survive it.
    if (changes_rows) rows = nullptr;
    changes_rows = collects_rows = false;
    kept = 0;
}

// All checks come before the first move: on false the arguments still belong to the caller.
bool q_rounds::begin(q_iter_id iter, tal_t* function, const q_code& lambda, q_out* given, int all_given,
                     unsigned holds) {
    const int holding = std::popcount(holds), open = all_given - holding, rank = lambda.params - holding;
    const bool over = iter == Q_OVER || iter == Q_SCAN;
    // Bit j says that open argument j is taken apart: 1 is the left one, 2 the right one, and all
    // bits stand for every argument. Zero marks an iterator not handled here.
    const unsigned mask = over || iter == Q_EACH ? ~0u : iter == Q_EACH_RIGHT ? 2 : iter == Q_EACH_LEFT ? 1 : 0;
    if (lambda.params > most || holds >> lambda.params || !mask || open < 1 || (!over && open != rank)) return false;
    if (!over && iter != Q_EACH && open != 2) return false;
    code = &lambda;
    count = uint8_t(lambda.params);
    scans = iter == Q_SCAN;
    if (!over && begin_few(function, given, mask, holds)) return true;
    // The open places in order: three parameters with `holds` 010 give 0 and 2.
    uint8_t places[most], *next = places;
    for (int place = 0; place < count; ++place)
        if (!(holds >> place & 1)) *next++ = uint8_t(place);
    // A fold given as many open arguments as it has open parameters starts with its first one,
    // which is no list to take apart. For three of three, `lists` begins at the second and `left`
    // is 2.
    q_out* const lists = given + holding + (over && open == rank);
    const int left = int(given + all_given - lists);
    if (over && rank == 1) {
        if (open > 2 || !given[holding].word) return false;
    } else if (over) {
        // Without a start value only a function of two open parameters will do, with one list
        // whose first item is the start.
        if ((open != rank && (open != 1 || rank != 2)) || !given[holding].word) return false;
        if (!measure(lists, left, places + 1, mask) || !n) return false;
    } else if (!measure(lists, left, places, mask)) {
        return false;
    }

    // From here on all is held here, as memory may end.
    f = share(function);
    from.begin(count);
    const auto owned = [](q_out& x) { return val(std::exchange(x, q_out{})); };
    for (int place = 0, held = 0; place < count; ++place)
        if (holds >> place & 1) from[place] = owned(given[held++]);
    // The running value goes to the first open place, and the lists to those after it.
    if (over) follows = places[0];
    if (over && rank == 1) return begin_one(given + holding, open), true;
    if (over && open == rank) now = owned(given[holding]);
    for (int k = 0; k < left; ++k) {
        val& list = from[places[k + over]] = owned(lists[k]);
        if (!(taken >> places[k + over] & 1) || list.type() != TAL_DICT) continue;
        // The keys are set aside for `result`, and the rounds see only the values. Both are shared
        // before the assignment lets go of the dictionary.
        keys = share(tal_items(list.get())[0]);
        list = val(share(tal_items(list.get())[1]));
    }
    if (!over) return begin_maps(function), true;
    kind = folds;
    if (scans) answers.emplace(n);
    // The first item is the start, so the rounds go on from item 1. A scan keeps it too: sums over
    // 1 2 3 give 1 3 6.
    if (open != rank) now = item(places[1], 0), ++i, keep();
    find_items();
    return true;
}

// The length of what is taken apart, which has to be the same; atoms stand whole beside that. One may be a dictionary.
bool q_rounds::measure(const q_out* given, int all_given, const uint8_t* places, unsigned mask) {
    bool has_keys = false;
    for (int j = 0; j < all_given; ++j) {
        if (!(mask >> j & 1)) {
            if (!given[j].word) return false;
            continue;
        }
        auto* const x = reinterpret_cast<tal_t*>(given[j].word);
        // Only the first dictionary counts as entries; a second one is neither list nor atom and
        // makes this return false.
        const bool entries = !has_keys && q_keys_of(given[j]), rows = code->on_registers && has_rows(given[j]);
        const tal_t* const v = rows ? x : list_of(entries ? q_out{uintptr_t(tal_items(x)[1]), 0} : given[j]);
        has_keys |= entries;
        if (!v && !is_whole(given[j])) return false;
        if (!v) continue;
        const int64_t items = rows ? tal_table_nrows(v) : v->len;
        // `taken` is still zero at the first list, so `n` is compared only once a list has set it.
        if (taken && n != items) return false;
        n = items;
        taken |= uint8_t(1 << places[j]);
    }
    // Atoms alone give false, as there is nothing to count rounds by.
    return taken;
}

// Mostly one argument is an item, and a number the other or the answer.
void q_rounds::find_items() {
    const bool one = kind == repeats ? !taken : std::has_single_bit(taken);
    const on_registers::step_code* const steps = code->on_registers;
    if (applies || !steps) return;
    // A place is lent, passed without a reference of its own, only if its value stays and the code
    // does not write to it.
    lent = uint8_t(stays() & ~unsigned(steps->changes));
    // Items of a table have to be made, and `made` holds just one. The first such place stays lent
    // and later ones get values of their own.
    for (int place = 0, made_ones = 0; !one && place < count; ++place) // there is room for one item that has to be made
        if (taken >> place & 1 && !list_of(from[place].look()) && made_ones++) lent &= uint8_t(~(1u << place));
    in_step = kind == maps && !one && lent == stays();
    if (!one || ended) return;
    only = taken ? uint8_t(std::countr_zero(taken)) : follows;
    tal_t* const v = taken ? from[only].get() : nullptr;
    // Floats are read as their raw 64 bits through the same pointer; `number_kind` tells the two
    // apart.
    if (v && (v->type == TAL_I64 || v->type == TAL_F64)) numbers = tal_data<int64_t>(v);
    if (v && (v->type == TAL_B8 || v->type == TAL_CHARV)) bytes = tal_data<uint8_t>(v);
    if (numbers || bytes) number_kind = val::kind_of(-v->type);
    if (v && v->type == TAL_TABLE && steps->takes_rows >> only & 1) rows = v;
    const unsigned taken_apart = numbers || bytes || rows ? 1u << only : 0;
    plain = !(steps->changes & stays() & ~taken_apart); // what stands in the registers has to stay
}

void q_rounds::begin_one(q_out* given, int count_given) {
    // The number of rounds is not known for all kinds here, so no length is given.
    if (scans) answers.emplace(0);
    if (count_given == 1) {
        kind = converges;
        now = val(std::exchange(given[0], q_out{}));
        // The start is remembered because a function may come back to it in a circle, which
        // `take_other` also counts as arrival.
        first = now.copy();
        find_items();
        return keep();
    }
    // The second argument is the start value; the first is a count or a condition.
    now = val(std::exchange(given[1], q_out{}));
    condition = val(std::exchange(given[0], q_out{})).box();
    if (q_type_is_int_atom(condition)) {
        kind = repeats;
        n = q_type_as_i64(condition);
        // A count of zero is fine and leaves the start as the answer, but a negative one is a
        // domain error.
        if (n < 0) now = val(q_err(Q_ERR_DOMAIN)), ended = true;
        find_items();
    } else {
        kind = lasts;
        find_items();
        // The condition is asked before the first call, so the function may never run.
        asks = true;
        condition_code = &of_any_function;
        failure problem;
        const q_code* known = q_carrier(condition) == Q_LAMBDA ? q_lambda_code(condition, &problem) : nullptr;
        if (known && known->params == 1) condition_code = known;
        // The condition may borrow `now` only if its code leaves its first parameter alone.
        lent_to_condition = condition_code->on_registers && !(condition_code->on_registers->changes & 1);
    }
    keep();
}

bool q_rounds::begin_one(tal_t* function, bool scan, q_out* given, int count_given) {
    if (count_given > 2 || !given[0].word) return false;
    code = &of_any_function;
    f = share(function);
    follows = 0;
    scans = scan;
    return begin_one(given, count_given), true;
}

// Each item of `x` is one full set of arguments: three lists of two make three calls of a function
// of two parameters. `x` is moved from only after all items fit.
bool q_rounds::begin_lists(tal_t* function, const q_code& lambda, ref& x) {
    const auto fits = [&lambda](tal_t* list) {
        if (!list || !is_collection(list) || list->len != lambda.params || lambda.params > most) return false;
        const auto is_open = [](tal_t* item) { return !item || q_is_hole(item); };
        return list->type != TAL_LIST || std::none_of(tal_items(list), tal_items(list) + list->len, is_open);
    };
    if (x->type != TAL_LIST || !x->len || !std::all_of(tal_items(x), tal_items(x) + x->len, fits)) return false;
    code = &lambda;
    f = share(function);
    n = x->len;
    from.add(val(std::move(x)));
    answers.emplace(n);
    return applies = unpacks = true;
}

const q_code* q_rounds::next_function(q_out* to) {
    if (unpacks) {
        tal_t* const arguments = tal_items(from[0].get())[i++];
        for (int64_t k = 0; k < arguments->len; ++k) {
            to[k] = on_registers::other_item({arguments, k});
            // `other_item` gives a borrowed value, and `to` has to own what it gets. A zero word
            // means it could not be given that way, and `q_item` makes it instead.
            if (to[k].word >= val::boxed) tal_retain(reinterpret_cast<tal_t*>(to[k].word));
            else if (!to[k].word) to[k] = val(q_item(arguments, k));
        }
        return code;
    }
    f = share(tal_items(from[0].get())[i]);
    // The item is fetched at the present `i`, so the step forward has to come after it.
    to[0] = taken >> 1 & 1 ? item(1, 0) : q_out(from[1].copy());
    ++i;
    failure problem;
    const q_code* known = q_carrier(f) == Q_LAMBDA ? q_lambda_code(f, &problem) : nullptr;
    return known && known->params == 1 ? known : &of_any_function;
}

const q_code* q_rounds::stop() {
    // An answer or error that has already ended the rounds is not overwritten.
    if (!ended) now = val(q_err(Q_ERR_STOP));
    return ended = true, nullptr;
}

q_out q_rounds::other_item(int place, unsigned lent) {
    tal_t* const v = from[place].get();
    // Who asks a row for nothing but fields needs no record.
    if (v == rows || (v->type == TAL_TABLE && code->on_registers && code->on_registers->takes_rows >> place & 1))
        return {uintptr_t(v) | on_registers::row_mark, i};
    // A borrowed item goes out as it is if the place is lent, and with a reference of its own
    // otherwise.
    const q_out x = on_registers::other_item({v, i});
    if (x.word)
        return lent >> place & 1 || x.word < val::boxed ? x : q_out(val(share(reinterpret_cast<tal_t*>(x.word))));
    val item(q_item(v, i));
    if (!(lent >> place & 1)) return item;
    // A made item has no other owner, so `made` keeps it alive for the borrower until the next one
    // replaces it.
    return made = std::move(item), made.look();
}

void q_rounds::keep() {
    // `now` is copied, since the next round still needs it.
    if (scans && !ended && !answers->add(now.copy())) ended = true;
}

// False where an answer has to stand beside the others. For `raze` it is the same whether those are one already.
bool q_rounds::joins(const q_out& answer) {
    auto* list = reinterpret_cast<tal_t*>(answer.word);
    if (answer.word >= val::boxed && !on_registers::is_row(answer) && list->type == TAL_LIST) {
        // Only a first answer that nobody else holds can become `whole`, as later items are moved
        // into it.
        const bool begins = i == 1 && held_alone(list, TAL_LIST) && list->len && list_of(look_at(tal_items(list)[0]));
        if (begins) return whole = ref(list), true;
        if (whole && on_registers::moves_items(whole, owner(list))) {
            // Takes over the answer's reference, so that the list is released once its items have
            // moved.
            const ref rest(list);
            return true;
        }
    }
    return stand_apart(), false;
}
void q_rounds::stand_apart() {
    joins_lists = false;
    // What has been joined so far becomes one entry, ahead of the answer that did not fit.
    if (whole) ended = !answers->add(std::move(whole));
}

void q_rounds::take_other(q_out given) {
    val answer(given);
    if (answer.failed()) {
        now = std::move(answer);
        ended = true;
    } else if (kind == maps) {
        // Earlier rows and joined lists go into `answers` first, or the order of the answers would
        // be lost.
        if (changes_rows || kept) make_records();
        if (joins_lists) stand_apart();
        ended = ended || (answers && !answers->add(std::move(answer)));
    } else if (kind == converges) {
        // The repeated answer is dropped. With answers 2, 1 after a start of 1 the rounds end with
        // 2 in `now`.
        ended = agree(answer, now) || agree(answer, first);
        if (!ended) now = std::move(answer), keep();
    } else if (asks) {
        bool more = answer.bits() != 0;
        if (!answer.is(val::b8) && !answer.is(val::i64)) {
            const ref truth = std::move(answer).box();
            // A value with no truth puts its error in `now`, which ends the rounds below.
            if (failure why = q_truth_err(truth, &more)) now = val(ref(std::move(why)));
        }
        asks = false;
        ended = !more || now.failed();
    } else {
        now = std::move(answer);
        // Under a condition, calls and questions alternate: this asks about the new value before
        // the next call.
        asks = kind == lasts;
        keep();
    }
}

val q_rounds::result() {
    if (now.failed()) return std::move(now);
    if (kind != maps && !scans) return std::move(now);
    if (!answers) return val::of(false); // which is the least to give
    // A nonzero `kept` means the answers are still rows of one table, which is then the result
    // without any records being made.
    ref all = !kept ? answers->done() : changes_rows ? share(rows) : std::move(made_rows);
    if (keys && !all.failed()) all = tal_dict_new(std::move(keys), std::move(all));
    return q_unboxed(std::move(all));
}
