// What steps do that meet the unusual: the node of the whole statement runs, or, where that may have called something, the
// node of the step, with what has been computed in the place of its operands.
#include "qlang/behaviour/join_values.h"
#include "qlang/run/call.h"
#include "qlang/run/computed.h"
#include "qlang/run/debugger.h"
#include "qlang/run/function_values.h"
#include "qlang/run/lambda.h"
#include "qlang/run/own_rows.h"
#include "qlang/run/protected_call.h"
#include "qlang/run/queries.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/registers.h"
#include "qlang/run/short_lists.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace on_registers {

// Does in full what a step can't do quickly: short cases are answered straight from the registers,
// the rest by the nodes of the tree. Those that answer an int give the index of the next step, or
// a sign such as failed or left. beside chooses between finishing one step with what is computed
// and running its statement's node anew, with write() before the node and read() after it. Calls
// and queries end in takes_answer. The frame of a caller lies just before that of the code it
// calls, so arguments are lent, shared or moved through this[-1].
void registers_of::restore(int slot, int from) { // what a local had before the statement changed it
    r[slot] = r[from];
    // A number needs no owner. A boxed value now lies in two registers, so the local takes a share
    // of its own.
    if (r[slot].word >= val::boxed) owner(local(slot)) = share(reinterpret_cast<tal_t*>(r[slot].word));
}

// x is the part that was found, and may still belong to the list or dictionary it came from. So a
// boxed part goes through keeps_part before the register of the index is given up, while a number
// is simply copied.
bool registers_of::takes_part(const step& s, q_out x) {
    const step& behind = (&s)[1];
    const q_out index = at((&s)[2].to);
    if (x.word < val::boxed) return set(at(s.to), x.word, x.payload), done_with(index, (&s)[2].to, s.to);
    const auto type_of = [](const q_out& value) { return reinterpret_cast<const tal_t*>(value.word)->type; };
    if (type_of(x) == TAL_DICT && type_of(at(behind.to)) == TAL_DICT) q_env_keeps(reinterpret_cast<tal_t*>(x.word));
    return keeps_part(s, x) && done_with(index, (&s)[2].to, s.to);
}

// Where the row has no such field at hand, the row itself is turned into a record and the answer
// is false, so the same step can be done again by a longer way that finds a dictionary in the
// register.
bool registers_of::takes_field(const step& s) {
    const uint16_t offset = (&s)[1].to;
    if (const q_out x = field_of(at(offset), at((&s)[2].to)); x.word)
        return x.word < val::boxed ? (set(at(s.to), x.word, x.payload), true) : keeps_part(s, x);
    return makes_record(offset), false;
}

// Offsets count bytes and slots count registers, hence the division: were a q_out 16 bytes long,
// offset 48 would be slot 3. The record is complete before the slot lets go of what it had, as the
// row may point into just that.
bool registers_of::makes_record(uint16_t offset) {
    tal_t*& slot = local(offset / int(sizeof(q_out)));
    ref record = record_of(at(offset));
    if (record.failed()) return fails_with(val(std::move(record))), false;
    owner(slot) = std::move(record);
    // slot is a reference to the place of the owner, so it names the new record here and no longer
    // what lay there before.
    return set(at(offset), uintptr_t(slot), 0), true;
}

// Moves a value out of its register instead of sharing it, so that whoever gets it may be its one
// holder and can change it where it lies. Constants and rows can't be moved and go through take. A
// slot that owns nothing first tries to get the value from the caller with takes_local.
q_out registers_of::last_value(uint16_t offset) {
    if (offset >= code->first_constant || is_row(at(offset))) return val(take(offset));
    const int slot = offset / int(sizeof(q_out));
    tal_t*& place = value_of(slot);
    if (!place && !takes_local(slot))
        return val(share(reinterpret_cast<tal_t*>(at(offset).word))); // it is lent, and the next round has it, too
    ref value(std::exchange(place, nullptr));
    // The exchange has left a null behind. In a function the slot is marked as owning nothing;
    // elsewhere it needs a real list. The register gets the empty list in both cases, so it
    // doesn't point to what has been given away.
    if (code->function) owns_none_at(slot);
    else place = &q_empty_list; // nodes look at it, too
    set(at(offset), uintptr_t(&q_empty_list), 0);
    return val(std::move(value));
}
// In `s:f[s;i]`, and where a function answers `f[s;i]`, f may change s where it lies: if it fails, nobody sees s again but
// the debugger.
q_out registers_of::given(const step& call, uint16_t offset) {
    // A move needs three things: the mark at the call, an answer that goes over this very register
    // or into a temporary, and a debugger that can't stop here. If one is missing, the value is
    // taken as usual and the register keeps it.
    const bool last_use =
        ((&call)[1].a & 1) && (call.to == offset || call.to >= code->first_temporary) && !q_dbg_may_suspend();
    return last_use ? last_value(offset) : q_out(val(take(offset)));
}

// `x+:y` of a global that is a counter: its atom, or null where that takes more.
[[gnu::always_inline]] static inline const tal_t* counter(const q_node& n, const q_out& y) {
    if (n.count != 1 || !n.value || !n.quick || y.word >= val::boxed) return nullptr;
    tal_t** const place = q_global_place(n, nullptr);
    if (!place) return nullptr;
    // Changing the atom where it lies is right only while nobody else holds it. Atoms have the
    // negative type of their lists, kept as an unsigned byte: type 7 is looked for as 249.
    const auto own = [x = *place](int type) { return held_alone(x, uint8_t(-type)) ? &x->i64 : nullptr; };
    return amend_number(*n.row->dyadic.op, y, own) ? *place : nullptr;
}
// `x:y` and `x+:y` of one that is no counter, where y is a number: what it answers, or nothing where that takes more.
static val counted(const q_node& n, const q_out& y) {
    // All refusals come before q_set_slot, so an empty answer means that the global is as it was
    // and the caller may try another way.
    if (n.count != 1 || y.word >= val::boxed || (n.value && !n.quick)) return {};
    tal_t** const place = q_global_place(n, nullptr);
    if (!place) return {};
    // next begins as y, which is already right for `x:y`. For `x+:y` the quick verb writes its
    // result over it.
    val next(y);
    const bool plain = n.quick ? n.quick(val::from(*place), val(y), next) : is_plain(*place);
    return plain ? val(q_set_slot(*place, std::move(next))) : val();
}
// What a global has there once that has changed. Where there are several indexes, only a whole look can tell.
static val now_at(tal_t* x, const q_out& found, const q_out& i, const q_out* j = nullptr) {
    const auto value = [](const q_out& one) {
        return one.word < val::boxed ? val(one) : val(share(reinterpret_cast<tal_t*>(one.word)));
    };
    // What was found directly saves the look. Otherwise the indexes are boxed and applied as the
    // language does it, with errors caught and turned into a value.
    if (found.word) return found.word < val::boxed ? val(found) : val::from(reinterpret_cast<tal_t*>(found.word));
    const ref first = value(i).box(), second = j ? value(*j).box() : ref();
    tal_t* at[] = {first, second};
    return val(q_catch_full([&] { return q_noun_index(x, at, j ? 2 : 1); }));
}
// `x[i;j]:y` and `x[i;j]+:y` of a global, likewise.
[[gnu::noinline]] static val changed_cell(const q_node& n, tal_t* x, const q_out& y, const q_out& i, const q_out& j,
                                          bool used) {
    const auto adds = [&n](tal_t* to, const q_out& key, const q_out& more) { return add_entry_of(n, to, key, more); };
    // This is asked before the store, since after it an empty answer would make the caller do the
    // change a second time.
    if (x->type == TAL_DICT && tal_items(x)[1]->type == TAL_LIST && q_env_leads_into(x)) return {};
    if (!(n.value ? amend_cell(*n.row->dyadic.op, x, i, j, y, adds) : store_cell(x, i, j, y))) return {};
    // Here true says no more than that the change was made. The new value isn't looked up, as
    // nobody asks for it.
    if (!used) return val::of(true);
    // After `x[i;j]+:y` the cell has to be read again, while after `x[i;j]:y` it is known to be y.
    return now_at(x, n.value ? cell_of({uintptr_t(x), 0}, i, j) : get(y), i, &j);
}
// `x[i]:y` and `x[i]+:y`, likewise.
[[gnu::noinline]] static val changed_item(const q_node& n, tal_t* x, const q_out& y, const q_out& i, bool used) {
    const q_out list{uintptr_t(x), 0};
    const auto adds = [&n](tal_t* to, const q_out& key, const q_out& more) { return add_entry_of(n, to, key, more); };
    // As in changed_cell, a dictionary that leads into such values is turned down while it is
    // still untouched.
    if (x->type == TAL_DICT && tal_items(x)[1]->type == TAL_LIST && q_env_leads_into(x)) return {};
    if (!(n.value ? amend_at(*n.row->dyadic.op, list, i, y, adds) : store_at(list, i, y))) return {};
    if (!used) return val::of(true);
    return now_at(x, n.value ? item_of(list, i) : get(y), i);
}
// Both, where there are numbers alone.
static val counted_part(const q_node& n, const q_out& y, const q_out& i, const q_out& j, bool used) {
    const bool cell = n.count == 3; // else the register of j may hold anything
    // An OR is at least as large as each of its operands, so one comparison finds a boxed word
    // among the three: 3 and 5 give 7, but with a pointer among them the result can't be below
    // val::boxed.
    if ((y.word | i.word | (cell ? j.word : 0)) >= val::boxed || (n.value && !q_quick(n.row))) return {};
    tal_t** const place = q_global_place(n, nullptr);
    return !place ? val() : cell ? changed_cell(n, *place, y, i, j, used) : changed_item(n, *place, y, i, used);
}
// The shortest way comes first: a counter is raised in its own atom, and an answer is written only
// if the statement's value is used. What counter turns down goes on to changes_number, which can
// replace the atom or change an item.
bool registers_of::counts(const step& s) {
    const step& behind = (&s)[1];
    const q_node& n = *code->calls[behind.b].node;
    const tal_t* const number = counter(n, at(s.to));
    if (!number) return changes_number(s);
    if (!(n.flags & Q_NODE_UNUSED)) set(at(behind.to), at(s.to).word, number->i64);
    return true;
}
bool registers_of::changes_number(const step& s) {
    const step& behind = (&s)[1];
    const on_registers::called& what = code->calls[behind.b];
    const q_node& n = *what.node;
    // An enlisting node is kept away from counted_part, since its operand would first have to
    // become a list of one.
    val now = n.count > 1 && !what.enlists ? counted_part(n, at(s.to), at(s.a), at(s.b), is_asked_for(s))
                                           : counted(n, at(s.to));
    if (now.is(val::none) || now.failed()) return false; // nothing has changed
    if (n.flags & Q_NODE_UNUSED) return true;
    return now.is_boxed() ? keep(behind.to, std::move(now)) : (set(at(behind.to), now.look().word, now.bits()), true);
}

// The register of an index that the node doesn't have may hold anything.
val registers_of::changed_in_place(const q_node& n, const q_out& y, const q_out& i, const q_out& j, bool used) {
    tal_t** const place = q_global_place(n, nullptr);
    // `x:y` has 0 levels, `x[i]:y` has 1 and `x[i;j]:y` has 2. The tests below look at i and j
    // only if the levels reach them, so that leftovers in unused registers don't matter.
    const int levels = n.count - 1;
    // y may be the very value of the global. Changing that in place would change y while it is
    // being read, so this case is left to the node.
    if (!place || is_row(y) || (levels > 0 && is_row(i)) || (levels > 1 && is_row(j)) || y.word == uintptr_t(*place))
        return {};
    const q_quick_verb* const verb = q_quick(n.row);
    // For a whole plain value, the global just takes a share of y and drops what it had; no items
    // are copied.
    if (levels == 0 && !n.value && y.word >= val::boxed && is_plain(*place) &&
        is_plain(reinterpret_cast<tal_t*>(y.word))) {
        owner(*place) = share(reinterpret_cast<tal_t*>(y.word));
        return val(share(*place));
    }
    const bool joins = n.row && n.row->calls(q_join);
    // A join is done in place only if its value isn't used and there is at most one index, because
    // the ways below answer a mere true for it. Other verbs need a quick form.
    if ((n.value && !verb && !joins) || (joins && (used || levels > 1))) return {};
    if (levels == 0) return joins && append_number(*place, y) ? val::of(true) : val();
    tal_t* const x = *place;
    if (!joins) return levels == 2 ? changed_cell(n, x, y, i, j, used) : changed_item(n, x, y, i, used);
    const bool leads = x->type == TAL_DICT && tal_items(x)[1]->type == TAL_LIST && q_env_leads_into(x);
    return !leads && grow_item(x, i, y, n) ? val::of(true) : val();
}

// Tries the change in place and, where that answers nothing, runs the node with the operands
// already computed. in_place must therefore leave the global untouched whenever it answers
// nothing.
bool registers_of::changes_global(const step& s) {
    const step& behind = (&s)[1];
    const on_registers::called& what = code->calls[behind.b];
    const q_node& n = *what.node;
    // An enlisting node means one of two things: `run::extend` adds y as a single item, while
    // another one has a single key as its index. That decides which operand is enlisted below.
    const bool adds_one = what.enlists && n.run == run::extend, one_key = what.enlists && !adds_one;
    const bool used = is_asked_for(s);
    const auto in_place = [&]() -> val {
        if (adds_one) return adds_to_global(n, s.to);
        tal_t** const x = one_key ? q_global_place(n, nullptr) : nullptr;
        // The enlisting can be skipped only where it makes no difference: y is a number and
        // is_one_key accepts the key for this value.
        const bool one = x && at(s.to).word < val::boxed && is_one_key({uintptr_t(*x), 0}, at(s.a));
        return one_key && !one ? val() : changed_in_place(n, at(s.to), at(s.a), at(s.b), used);
    };
    val out = in_place();
    if (!out.is(val::none) && !used && was_made(s.to)) let_go_of(s.to); // the variable has it alone
    if (out.is(val::none)) {
        enter_frames();
        const auto operand = [this](uint16_t from, bool enlists) {
            ref x = take(from);
            return val(enlists && !x.failed() ? q_enlist(x) : std::move(x));
        };
        // The braces fix the order: y is taken first, then the first index, then the second.
        // Operands that the node doesn't have stay empty, as their registers may hold leftovers.
        val operands[] = {operand(s.to, adds_one), n.count > 1 ? operand(s.a, one_key) : val(),
                          n.count > 2 ? operand(s.b, false) : val()};
        out = run::with_operands(n, locals(), operands);
        // If something has asked for the locals meanwhile, it may have changed them, so the
        // registers are filled again before the answer is kept.
        if (asked) read();
    }
    if (!out.failed() && ((n.flags & Q_NODE_UNUSED) || keep(behind.to, std::move(out)))) return true;
    enter_frames();
    q_works(n);
    // Two ways lead here: the change itself failed and brings its error, or it was made but there
    // was no room to keep its answer.
    return fails_with(out.failed() ? std::move(out) : val(q_err(Q_ERR_WSFULL))), false;
}

// Moves a list that the caller lends out of the caller's slot into the parameter i, so that it may
// change there without a copy. It answers false for locals that aren't parameters and for
// arguments that the caller hasn't lent.
bool registers_of::takes_local(int i) {
    if (!code->function || i >= code->function->params) return false;
    registers_of& caller = this[-1];
    if (has_in_place(i) && caller.site_of(*caller.waits).replaced == i) return takes_out(i);
    if (!is_lent_for_change(i)) return false;
    const uint16_t offset = caller.waits->to;
    tal_t*& held = caller.locals()[offset / sizeof(q_out)];
    // The pointer changes hands without being counted, so the caller's slot must be emptied at
    // once; otherwise both frames would let go of the same list.
    owners()[i] = held;
    owns_at(i);
    held = caller.code->function ? nullptr : &q_empty_list; // nodes look at it, too
    if (!held) caller.owns_none_at(offset / int(sizeof(q_out)));
    // The caller's register gets the empty list as well, so that it has no pointer to a list that
    // this frame may change or free.
    return set(caller.at(offset), uintptr_t(&q_empty_list), 0), true;
}

// Few numbers that were made for this call stay in their register, where the next one writes over them.
[[gnu::always_inline]] inline bool registers_of::stays_room(const step& call, int i) const {
    // The pointers are compared since the register may hold something else than what the caller's
    // temporary owns; just that very list can wait there to be written over.
    const tal_t* const made = this[-1].owners()[register_behind((&call)[1], i) / sizeof(q_out)];
    return uintptr_t(made) == r[i].word && is_room(made);
}

// Bit i of some stands for parameter i. Each test takes bits away that need no owner in this
// frame, the cheap and frequent cases first, and takes_others and takes_all deal with what is
// left.
void registers_of::takes_arguments(int some) {
    const step& call = *this[-1].waits;
    for (int left = some & ~code->wants & temporary_arguments(call); left; left &= left - 1) // which are only looked at
        if (stays_room(call, std::countr_zero(unsigned(left)))) some &= ~(left & -left);
    if (!some) return;
    const int first = std::countr_zero(unsigned(some));
    if (some != 1 << first || is_row(r[first])) return takes_others(some);
    // An argument that this code changes, and whose answer replaces the same argument at the call,
    // can stay in the caller's place; the mark in_place tells takes_local later where to find it.
    if (code->changes & some) {
        if (this[-1].site_of(call).replaced == first && stays_in_place(first)) return void(marks |= in_place);
    } else if (code->rebuilds & some & ~int(code->changes_rows) & may_be_rows(call)) {
        return looks_at_item(first); // a part of a tree, mostly
    }
    takes_others(some);
}
// Handles a single list without the loops of takes_all. Rows that the code can use as rows are
// struck first, as making records of them would be work for nothing.
void registers_of::takes_others(int some) {
    const step& call = *this[-1].waits;
    for (int left = some & int(code->takes_rows); left; left &= left - 1) // rows that stay in their table
        if (is_row(r[std::countr_zero(unsigned(left))])) some &= ~(left & -left);
    if (!some) return;
    const int i = std::countr_zero(unsigned(some));
    if (some != 1 << i || is_row(r[i])) return takes_all(some);
    if (some & may_be_rows(call) & ~code->changes) return looks_at_item(i);
    if (!(some & code->changes)) return takes_all(some);
    // With the mark of a last use the list is moved if takes_local can do it. Without the mark, a
    // list in a local of the caller is shared, since the caller still needs it; a temporary goes
    // on to takes_all.
    if ((&call)[1].a & 1) {
        if (takes_local(i)) return;
    } else if (!(some & temporary_arguments(call))) {
        return shares(i);
    }
    takes_all(some);
}
// It stays where it lies, and may change there if nobody else asks for it.
void registers_of::looks_at_item(int i) {
    registers_of& caller = this[-1];
    const on_registers::called& site = caller.site_of(*caller.waits);
    if (code->rebuilds >> i & 1 && site.given_item == i && caller.lends_item(site, r[i])) marks |= in_place;
}
// Works in three passes: strike what may stay with the caller, share what the caller still needs,
// then move what it gives away. A parameter that the code changes skips the first pass, so it gets
// an owner in one of the others, unless it stays a row.
void registers_of::takes_all(int some) {
    registers_of& caller = this[-1];
    const step& call = *caller.waits;
    const auto is_taken_so = [&](int i) { return is_row(r[i]) && code->takes_rows >> i & 1; };
    // A list that may become the answer is welcome, but no reason to take what somebody else has still.
    for (int left = some & ~code->changes; left; left &= left - 1) {
        const int i = std::countr_zero(unsigned(left)), one = 1 << i;
        if (is_row(r[i])) { // its record lies where that of the last call did
            const uint16_t offset = register_behind((&call)[1], i);
            // A record is made once and kept by the caller, in its temporary, while this frame
            // merely looks at it. That won't do for a parameter that the code rebuilds, since it
            // would want the record for itself.
            const bool lends = !(code->rebuilds & one) && !is_taken_so(i) && offset >= caller.code->first_temporary;
            if (lends && caller.keeps_record(offset, get(r[i]))) r[i] = get(caller.at(offset)), some &= ~one;
            continue;
        }
        const bool welcome = code->rebuilds & one && reinterpret_cast<tal_t*>(r[i].word)->type == TAL_LIST;
        const bool is_given = temporary_arguments(call) & one || (welcome && (&call)[1].a & 1);
        if (may_be_rows(call) & one) looks_at_item(i), some &= ~one;
        else if (!is_given) some &= ~one;
    }
    if (!some) return;
    // With the mark of a last use everything left may go; without it, just the temporaries, which
    // nobody but this call looks at.
    const int given_away = (&call)[1].a & 1 ? some : some & temporary_arguments(call);
    for (int both = some & ~given_away; both; both &= both - 1) { // which the caller has still
        const int i = std::countr_zero(unsigned(both));
        if (is_taken_so(i)) continue;
        if (is_row(r[i])) give(i, val(record_of(r[i])));
        else shares(i);
    }
    for (some = given_away; some; some &= some - 1) {
        const int i = std::countr_zero(unsigned(some));
        const uint16_t offset = register_behind((&call)[1], i);
        if (is_taken_so(i)) continue;
        // Few numbers that are only read stay in the caller's temporary. Whether the others are
        // moved or copied is for the caller's given to decide, as it knows about the debugger and
        // where the answer goes.
        if (code->changes >> i & 1 || !stays_room(call, i)) give(i, caller.given(call, offset));
    }
}

// Answers `x in key d`, or `x in` a pair's result if the step is among, without making the list
// that is looked through. The next step is two places on, because the operation takes two.
int registers_of::finds(const step& s) {
    if (code->of_globals) return nowhere;
    const q_node& call = *code->calls[(&s)[1].b].node;
    const bool two = s.op == among;
    tal_t* const keys = two || is_row(at(s.a)) || is_row(at(s.b)) ? nullptr : q_keys_of(at(s.b));
    if (val several; keys && q_short_in(at(s.a), {uintptr_t(keys), 0}, several)) // `` `a`b in key d ``
        return answers(s, s.b, std::move(several)) ? index_of(s) + 2 : fails_with(val(q_err(Q_ERR_WSFULL)));
    // q_has_key has three answers: 0 and 1 settle the question, while a negative one means that it
    // can't tell, and then the list is made after all. For among, -1 is put in without asking.
    if (const int yes = two ? -1 : q_has_key(at(s.b), at(s.a)); yes >= 0) {
        answers(s, s.b, {val::b8, yes});
        return index_of(s) + 2;
    }
    enter_frames();
    // Operands are taken from right to left, c before b before a. All are out of their registers
    // before a node runs, so that a failure frees them with this function.
    val c = two ? val(take((&s)[1].a)) : val(), b(take(s.b)), a(take(s.a));
    const q_node& other = *call.kids[2];
    val list = two ? run::finish_pair(other, std::move(b), std::move(c)) : run::finish_word(other, std::move(b));
    if (!list.failed()) list = run::finish_pair(call, std::move(a), std::move(list));
    if (list.failed()) return fails_with(std::move(list));
    return keep(s.to, std::move(list)) ? index_of(s) + 2 : fails_with(val(q_err(Q_ERR_WSFULL)));
}

// An index step may turn out to have a function in the place of its list. Then the statement
// begins again in the form that calls, and 0 means that it can't. What the statement has done to a
// local so far must be undone first, or it would happen twice.
int registers_of::begins_as_calls(const step& s) {
    const point& p = point_at(&s);
    const q_out x = get(at(s.a));
    const bool is_function = x.word >= val::boxed && !is_row(x) && q_is_fn(reinterpret_cast<tal_t*>(x.word));
    const registers_of* first = this;
    while (first->marks & called) --first;
    if (!p.calls_instead || !is_function || first->code->of_globals) return 0; // there only nodes call what they find
    if (p.changed >= 0 && index_of(s) >= p.since) restore(p.changed, p.before);
    let_go(code->first_temporary / sizeof(q_out));
    // The first step of the statement becomes a jump, so later rounds go to the calling form at
    // once. The jump is relative: from step 10 to a form that begins at step 25 it is 15.
    step& first_step = code->steps[p.first];
    first_step.op = on_registers::as_calls;
    first_step.to = uint16_t(p.calls_instead - p.first);
    return p.calls_instead;
}

// `@[x;i;f;y]`, or `@[x;i;f]` with x in the place of a function.
bool registers_of::amends_copy(const step& s) {
    const step& function = (&s)[1];
    const bool guarded = s.op == on_registers::guarded;
    q_out given[4] = {};
    int n = 0;
    if (guarded) given[n++] = at(function.to);
    const int first = n;
    for (int i = 0; i < arguments_of(s); ++i) given[n++] = at(register_behind(function, i));
    // False leaves the operands in their registers, as they are given up only after the answer is
    // kept. So the caller can still make the proper call with them.
    if (std::any_of(given, given + n, is_row)) return false;
    val made;
    const tal_t* const f = guarded ? nullptr : code->calls[function.b].node->value;
    const bool cell = f && q_applies_list(f);
    if (!(cell ? q_short_amend_cell(given, made) : q_short_amend(given, n, made)) || !keep(s.to, std::move(made)))
        return false;
    // given[i] came from argument i - first. In the guarded form x stands in the function's place
    // and fills given[0], so given[1] belongs to argument 0.
    for (int i = first; i < n; ++i) done_with(given[i], register_behind(function, i - first), s.to);
    return true;
}

bool registers_of::acts(const step& s) {
    const on_registers::called& what = site_of(s);
    const uint16_t first = (&s)[2].to, second = what.word ? first : (&s)[2].a;
    const q_out x = get(at(first)), y = get(at(second));
    if (is_row(x) || is_row(y) || !keep(s.to, what.word ? what.word(x) : what.of_two(x, y))) return false;
    return done_with(x, first, s.to) && done_with(y, second, s.to);
}

bool registers_of::answers_word(const step& s, const tal_t* f) {
    const int n = arguments_of(s);
    // Missing arguments repeat the register of the first one. So the reads and tests below need no
    // case for each count, and no register with leftovers is touched.
    const uint16_t first = (&s)[2].to, second = n == 1 ? first : (&s)[2].a, third = n == 3 ? (&s)[3].to : first;
    const q_out given[] = {get(at(first)), get(at(second)), get(at(third))};
    if (n > 3 || is_row(given[0]) || is_row(given[1]) || is_row(given[2])) return false;
    if (n != 1 && q_draws(f)) return false;
    if (!keep(s.to, q_draws(f) ? q_known_code(f)->draws(given[0]) : q_quick_answer(f, given, n))) return false;
    done_with(given[0], first, s.to), done_with(given[1], second, s.to);
    return done_with(given[2], third, s.to);
}

// Answers what needs no frame: amending a copy, short differences, and lists, tables or
// dictionaries in the place of a function. False means that nothing was taken from the registers,
// and calls goes on with a proper call.
bool registers_of::calls_plainly(const step& s, tal_t* f) {
    const int n = arguments_of(s);
    if (n == 4 && q_is_builtin(f) && (q_applies(f) || q_applies_list(f))) return amends_copy(s);
    // Atoms have negative types and functions lie beyond TAL_DICT, so this range leaves just what
    // can be indexed.
    const bool one = n == 1, data = f && f->type >= 0 && f->type <= TAL_DICT;
    if (val differences; one && f && !data && q_short_deltas(f, at((&s)[2].to), differences))
        return keep(s.to, std::move(differences)) && done_with(at((&s)[2].to), (&s)[2].to, s.to);
    if (n > 3 || !data) return false;
    const uint16_t first = (&s)[2].to, second = one ? first : (&s)[2].a, third = n == 3 ? (&s)[3].to : first;
    const q_out list{uintptr_t(f), 0}, given[] = {get(at(first)), get(at(second)), get(at(third))};
    if (std::any_of(given, given + n, is_row)) return false;
    q_out answer = one ? item_of(list, given[0]) : cell_of(list, given[0], given[1]);
    // Three indexes go in two steps: `x[1;2;3]` finds the cell at 1 and 2, and then item 3 of
    // that.
    if (n == 3) answer = item_of(answer, given[2]);
    if (answer.word >= val::boxed) {
        auto* const entry = reinterpret_cast<tal_t*>(answer.word);
        if (f->type == TAL_DICT && entry->type == TAL_DICT) q_env_keeps(entry);
        // The entry still belongs to f. It needs a share of its own before it can be kept, since f
        // may be gone before the answer is.
        answer = val(share(entry));
    }
    if (const q_out row = one && !answer.word ? row_of(list, given[0]) : q_out{}; row.word)
        answer = val(record_of(row));
    if (val parts; !answer.word && n <= 2 &&
                   (one ? q_short_at(list, given[0], parts) : q_short_cells(list, given[0], given[1], parts)))
        answer = std::move(parts);
    if (!keep(s.to, answer)) return false;
    done_with(given[0], first, s.to), done_with(given[1], second, s.to);
    return done_with(given[2], third, s.to);
}

// Calls where some arguments are held first and the rest are given to the result. With three
// arguments and two bits set in what.held, holds_some takes two and the call gets n - held, which
// is one.
int registers_of::calls_in_parts(const step& s) {
    enter_frames();
    const step& function = (&s)[1];
    const on_registers::called& what = code->calls[function.b];
    const int n = arguments_of(s), held = std::popcount(what.held);
    q_bare_arguments all;
    for (int i = 0; i < n; ++i) {
        const uint16_t offset = register_behind(function, i);
        all.set(i, at(offset).word < val::boxed ? at(offset) : q_out(val(take(offset))));
    }
    const bool named = what.head->run == run::global || what.head->run == run::self;
    // A function that goes by its name is looked up after the arguments are taken, so what the
    // name means now counts.
    ref f = named ? q_run(*what.head, nullptr).box() : take(function.to);
    q_out* given = all.all;
    if (!f.failed()) f = holds_some(f, what, given), given += held;
    if (!f.failed()) return takes_answer(s, run::call_other(*what.node, f, given, n - held));
    // given has already moved past what holds_some took, so the loop frees just the rest. Where
    // the function itself failed, that is all of them.
    for (; given < all.all + n; ++given) val unused(*given);
    return fails_with(val(std::move(f)));
}

int registers_of::calls(const step& s, tal_t* f) {
    if (code->calls[(&s)[1].b].part) return calls_in_parts(s);
    if (calls_plainly(s, f)) return index_of(s) + s.a;
    enter_frames();
    const step& function = (&s)[1];
    const on_registers::called& what = code->calls[function.b];
    q_bare_arguments all;
    for (int i = 0; i < arguments_of(s); ++i) {
        const uint16_t offset = register_behind(function, i);
        // A boxed argument may be moved here instead of shared, if this call is its last use. That
        // is why calls_plainly has to be tried before: afterwards the registers may be empty.
        all.set(i, at(offset).word < val::boxed ? at(offset) : given(s, offset));
    }
    const bool held = s.op >= call_held && s.op <= call_word;
    const q_out local = held ? at(function.to) : q_out{};
    if (!what.node) return takes_answer(s, q_call_any(f, all.all, arguments_of(s)));
    if (what.head == what.node->kids[0]) return takes_answer(s, run::call_given(*what.node, local, all));
    return takes_answer(s, run::call_for_item(*what.node, what.head, arguments_of(s), local, all));
}

int registers_of::guards(const step& s) {
    // Code that is entered looks at its caller's waits to find its arguments and where its answer
    // goes, so this has to be set before enters_guarded.
    waits = &s;
    if (enters_guarded(s)) return 0;
    const step& function = (&s)[1];
    const on_registers::called& what = code->calls[function.b];
    const bool named = what.head->run == run::global || what.head->run == run::self;
    int n = arguments_of(s) - 1;
    if (n == 1 && !named && !what.part && q_applies(what.node->value) && amends_copy(s)) return index_of(s) + s.a;
    enter_frames();
    // The last argument is the handler, so n is already one less than the count, and register n is
    // the handler's.
    const ref handler = take(register_behind(function, n));
    q_bare_arguments all;
    for (int i = 0; i < n; ++i) {
        const uint16_t offset = register_behind(function, i);
        all.set(i, at(offset).word < val::boxed ? at(offset) : q_out(val(take(offset))));
    }
    ref f = named ? q_run(*what.head, nullptr).box() : take(function.to);
    q_out* given = all.all;
    const int held = std::popcount(what.held), first_ones = (1 << held) - 1;
    // Holding can be skipped if the held arguments are the first ones and the code takes all n:
    // two held give first_ones = 3, and a mask of 3 fits, while 5 leaves a gap and needs
    // holds_some.
    if (what.part && !f.failed() && (what.held != first_ones || !q_code_taking(f, n)))
        f = holds_some(f, what, given), given += held, n -= held;
    if (!f.failed()) return takes_answer(s, run::call_protected(*what.node, f, given, n, handler));
    for (int i = 0; i < n; ++i) val unused(given[i]);
    return fails_with(val(std::move(f)));
}

int registers_of::asks(const step& s) {
    // Names are looked up in the current scope. If that is the function's own already, the short
    // ways can do without the frames.
    const bool finds_names = code->function && code->function->scope == q_env_scope_now;
    if (!finds_names) enter_frames(); // few rows need no more of them
    const on_registers::called& what = code->calls[(&s)[1].b];
    const q_node &n = *what.node, &query = *run::query_in(n);
    // Where the local is a number by now, its last table may still lie there.
    tal_t* const own = query.slot >= 0 ? local(query.slot) : nullptr;
    // The register must point to the very table that the slot owns; after a number was put there,
    // the old table is no longer the local's value.
    if (own && r[query.slot].word == uintptr_t(own) && run::updates_own(query, own, {read_local, this}))
        return index_of(s) + s.a;
    const bool written = query.kids[1]->kind == Q_RUN_CONST; // the table's name
    const uint16_t first = register_behind((&s)[1], 0);
    const q_out table = written ? q_out{uintptr_t(query.kids[1]->value), 0} : at(first);
    if (table.word >= val::boxed && !is_row(table)) {
        int64_t row = -1;
        auto* const from = reinterpret_cast<tal_t*>(table.word);
        if (val items = run::read_few(n, from, {read_local, this}); !items.is(val::none) && !asked) {
            if (!written) done_with(table, first, s.to);
            return keep(s.to, std::move(items)) ? index_of(s) + s.a : fails_with(val(q_err(Q_ERR_WSFULL)));
        }
        val answer = run::ask_few(n, from, {read_local, this}, what.keeps_row && !asked ? &row : nullptr);
        // The answer is a row that points into its table, so the table must not be let go here,
        // unlike in the other ways out.
        if (row >= 0) return at(s.to) = {uintptr_t(from) | row_mark, row}, index_of(s) + s.a;
        if (!answer.is(val::none)) {
            if (!written) done_with(table, first, s.to);
            return takes_answer(s, std::move(answer));
        }
    }
    return asks_properly(s);
}

int registers_of::asks_properly(const step& s) {
    enter_frames();
    const q_node &n = *code->calls[(&s)[1].b].node, &query = *run::query_in(n);
    ref made[q_most_clauses];
    tal_t* args[q_most_clauses];
    // Constant clauses have no registers, so given counts just the others: if clause 1 is constant
    // and 2 and 3 are not, these lie in registers 0 and 1. Clause 0 isn't looked at here.
    for (int i = 1, given = 0; i < query.count; ++i) {
        const bool constant = query.kids[i]->kind == Q_RUN_CONST;
        if (!constant) made[i - 1] = take(register_behind((&s)[1], given++));
        args[i - 1] = constant ? query.kids[i]->value : made[i - 1].get();
        if (made[i - 1].failed()) return fails_with(val(std::move(made[i - 1])));
    }
    return takes_answer(s, run::answer_query(n, args));
}

int registers_of::signals(const step& s) {
    // When the debugger needn't be told, a function can leave with the error as its answer,
    // without entering frames or looking for a way to go on.
    if (q_dbg_untold && code->function) return answer = val(run::error_of_text(take(s.a))), left;
    enter_frames();
    return fails_with(run::signalled(*code->node_of[index_of(s)], take(s.a)));
}

// The common end of calls and queries. x owns the answer from the start, so it is freed on each
// way out that doesn't keep it. read() must come before keep, as it would write over the register
// of the answer otherwise.
int registers_of::takes_answer(const step& s, q_out given) {
    val x(given);
    // What was called may have removed or moved globals, so their places are looked up again
    // before a step uses them.
    if (code->of_globals && asked && !globals->find_places()) return fails_with(val(q_err(Q_ERR_STOP)));
    if (asked) read();
    if (x.failed()) return fails_with(std::move(x));
    if (is_unused(s)) return index_of(s) + s.a;
    if (!keep(s.to, std::move(x))) return fails_with(val(q_err(Q_ERR_WSFULL)));
    return index_of(s) + s.a;
}

// How many arguments the word takes that a step calls; 0 for other steps.
static int asked_by_word(uint16_t op) {
    using enum step_kind;
    if (calls_word(op)) return 1;
    return calls_pair(op) ? 2 : 0;
}
const q_node* registers_of::called_word(const step& s) const {
    const int n = asked_by_word(s.op);
    return n ? code->calls[n == 1 ? s.b : (&s)[1].b].node : nullptr;
}

// For the tests by range, a product that is to be added counts as a plain multiplication.
static int own_op(const step& s) { return s.op == added_product ? verbs + int(tal_op::mul) : s.op; }

// Whether it is `t lj u` with a long t, of which a query wants some columns: as a node, that has only those made.
bool registers_of::joins_for_query(const step& s, const q_node& word) const {
    constexpr int64_t many = 1 << 16;
    if (!word.row || !word.row->is("lj")) return false;
    const q_out x = get(at(s.a));
    const auto* const table = reinterpret_cast<const tal_t*>(x.word);
    // The pointer is followed only after the tests for a number and for a row, whose word carries
    // a mark and is no plain address.
    return x.word >= val::boxed && !is_row(x) && table->type == TAL_TABLE && tal_table_nrows(table) >= many &&
           run::is_joined_for_query(word, *point_at(&s).node);
}

// Whether a step of a statement that could begin anew goes on by itself, since it does nothing but to look at what it is
// given: that of a verb, and of most words.
bool registers_of::only_looks(const step& s) const {
    if (const q_node* word = called_word(s)) return run::only_looks_now(*word) && !joins_for_query(s, *word);
    const int op = own_op(s);
    const bool verb = (op >= verbs && op < holding) || (op >= by_number && op < leave_long);
    const q_node* const n = verb ? code->node_of[index_of(s)] : nullptr;
    // A step's op is the number of its verb plus the start of its range: verbs + 3 is verb 3, as
    // is by_number + 3. The node must still mean that same verb, or the step may not go on by
    // itself.
    return n && q_quick_of(*n) && int(*n->row->dyadic.op) == op - (op < holding ? verbs : by_number);
}

// The way out for a step that can't go on. If the statement may have called something, running it
// anew would do that twice, so just this step is finished; a step that only looks is finished
// alone, too. Otherwise the changed local is put back, the temporaries go, and the node does the
// whole statement.
int registers_of::beside(const step* now, int64_t rounds) {
    const point& p = point_at(now);
    enter_frames();
    if (!code->of_globals && (p.calls ? now->op != aside : only_looks(*now))) {
        const int next = finish(*now);
        if (next != failed || !p.puts_off || q_err_is(reinterpret_cast<tal_t*>(answer.word), Q_ERR_STOP)) return next;
        val unused(answer); // its node knows which error is the first
    }
    if (p.changed >= 0 && index_of(*now) >= p.since) restore(p.changed, p.before);
    let_go(code->first_temporary / sizeof(q_out));
    if (val problem = write(); problem.failed()) return fails_with(std::move(problem));
    constexpr int64_t few = 32;
    // Steps that go aside too often cost more than they save. With 40 asides in 100 rounds, 160 is
    // more than 100 and the loop gives up; in 1000 rounds it goes on.
    if (++asides > few && 4 * asides > rounds) marks |= gives_up;
    constexpr int many = 1000; // counted only here, as threads share the code
    if (code->function && ++code->asides > many) code->give_up();
    val out;
    bool yes = true;
    if (p.condition) yes = run::condition(*p.node, locals(), out);
    else out = p.node->run == run::number_loop ? val(plain_run(*p.node)(*p.node, locals())) : q_run(*p.node, locals());
    if (out.failed()) return fails_with(std::move(out));
    if (p.answers) return answer = std::move(out), left;
    // The statement may have changed which globals there are. If the code no longer fits them, the
    // rest runs by nodes from the place where this statement would have led.
    if (code->of_globals && !globals->find(*code)) return only_nodes(yes ? p.yes : p.no);
    read();
    if (!yes) return p.no;
    // The step is any of the condition's, so the loop's beginning is known by its point.
    return p.loop && (tal_interrupted() || is(gives_up)) ? loop_turns : p.yes;
}

// Does one step with what its registers hold, by the rules of its node, and answers where to go
// on. Taking an operand empties or shares its register, so after this the step can't be tried
// again.
int registers_of::finish(const step& s) {
    const int next = index_of(s) + 1;
    const auto answers = [&](q_out given, int length) {
        val x(given);
        if (asked) read();
        if (x.failed()) return fails_with(std::move(x));
        // length is the number of places that the step takes: after a step at 7, a word goes on at
        // 8 and a pair at 9.
        return keep(s.to, std::move(x)) ? next + length - 1 : fails_with(val(q_err(Q_ERR_WSFULL)));
    };
    if (const q_node* word = called_word(s)) {
        if (asked_by_word(s.op) == 1) return answers(run::finish_word(*word, val(take(s.a))), 1);
        return answers(run::finish_pair(*word, val(take(s.a)), val(take(s.b))), 2);
    }
    const q_node& n = *code->node_of[index_of(s)];
    if (s.op == holds || s.op == fails) return branch(s, n, val(take(s.a)));
    if (s.op >= holding && s.op < counting) {
        val x(take(s.a)), y(take(s.b));
        return branch(s, n, run::finish_pair(n, std::move(x), std::move(y)));
    }
    if (s.op >= by_number) {
        val x(take(s.a)), y = val::of(number_in(s));
        // The register is taken to be the left operand. Where the constant stands on the left they
        // are swapped, or `2-x` would become `x-2`.
        if (n.kids[1]->kind == Q_RUN_CONST) std::swap(x, y);
        val out = run::finish_pair(n, std::move(x), std::move(y));
        return s.op >= unlike ? branch(s, n, std::move(out)) : answers(std::move(out), 1);
    }
    if (own_op(s) >= verbs && s.op < holding) return answers(run::finish_pair(n, val(take(s.a)), val(take(s.b))), 1);
    switch (s.op) {
    case on_registers::move: return answers(val(take(s.a)), 1);
    case on_registers::space:
    case on_registers::global: return answers(q_run(n, locals()), 1);
    case on_registers::fused: {
        // With holes the node reads its list from the locals itself, so these must be written
        // before it runs; in the other case x is handed over.
        if (n.flags & Q_NODE_HOLES) { // `x[;j]` of anything but a list
            if (val problem = write(); problem.failed()) return fails_with(std::move(problem));
            return answers(q_run(n, locals()), 2);
        }
        val x(take(s.a));
        return answers(
            n.run == run::part_of_local ? run::part_of(n, x.look()) : run::paired_word_of(n)(n, std::move(x)), 2);
    }
    case on_registers::nth:
    case on_registers::nth_row: {
        const ref list = take(s.a);
        q_out index = val::of(number_in(s));
        return answers(run::call_other(n, list, &index, 1), 1);
    }
    case on_registers::item:
    case on_registers::row:
    case on_registers::field:
    case on_registers::part:
    case on_registers::cell: {
        const ref list = take(s.a);
        // A cell has its second index in the place behind the step, hence the length of 2 below.
        // The braces take the first index before the second.
        q_out index[] = {val(take(s.b)), s.op == cell ? q_out(val(take((&s)[1].a))) : q_out{}};
        return answers(run::call_other(n, list, index, s.op == cell ? 2 : 1), s.op == cell ? 2 : 1);
    }
    case on_registers::turns: return q_works(n), fails_with(val(q_err(Q_ERR_TYPE)));
    case on_registers::collect:
    case on_registers::answer: return fails_with(val(q_err(Q_ERR_WSFULL)));
    default: return assigns(s, n);
    }
}

// The local itself isn't among the operands: its place in given stays empty, as the node finds it
// through locals(). So write() must come before and read() after, even when it fails, since the
// registers would be out of date.
int registers_of::amends(const step& s, const q_node& n) {
    val given[] = {val(), val(take(s.b)), val::from(n.kids[3]->value), val(take(s.to))};
    if (val problem = write(); problem.failed()) return fails_with(std::move(problem));
    val out = run::amend_with(n, locals(), given);
    if (!out.failed()) out = val(q_set_slot(locals()[n.slot], std::move(out)));
    read();
    return out.failed() ? fails_with(std::move(out)) : index_of(s) + 1 + (s.op == amend || s.op == field_op);
}

int registers_of::assigns(const step& s, const q_node& n) {
    if (n.run == run::amend_last) return amends(s, n);
    const bool one = s.op == add_one, adds = one || s.op == on_registers::push, two = s.op == put || s.op == alter;
    // Steps that add to a list have their value in another register than the assigning ones, and
    // take no index. add_one wraps the value, so that a list is added as one item.
    ref y = take(adds ? s.a : s.to);
    if (one && !y.failed()) y = q_enlist(y);
    val operands[] = {val(std::move(y)), adds ? val() : val(take(s.b)), two ? val(take((&s)[1].a)) : val()};
    if (val problem = write(); problem.failed()) return fails_with(std::move(problem));
    val out = run::with_operands(n, locals(), operands);
    read();
    if (out.failed()) return fails_with(std::move(out));
    const bool at_one = s.op == store || s.op == set_name || s.op == field_is || s.op == lengthen;
    return index_of(s) + (adds || at_one ? 1 : 2);
}

int registers_of::branch(const step& s, const q_node& condition, val x) {
    const bool yes = run::truth(condition, x);
    if (asked) read();
    if (x.failed()) return fails_with(std::move(x));
    // Steps of the one kind jump when the condition is true, the others when it is false. The
    // distance is signed: 65533 is -3 and leads three steps back.
    const bool jumps = yes == (s.op == holds || (s.op >= holding && s.op < failing));
    return index_of(s) + (jumps ? int16_t(s.to) : 1);
}

// Hands the rest of a loop to its node when the steps aren't worth their while. The temporaries go
// first and the locals are written, as the node begins at a whole round and knows nothing of the
// registers.
int registers_of::without_steps(const step* now) {
    const point& p = point_at(now);
    enter_frames();
    let_go(code->first_temporary / sizeof(q_out));
    if (val problem = write(); problem.failed()) return fails_with(std::move(problem));
    if (tal_interrupted()) return q_works(*p.loop), fails_with(val(q_err(Q_ERR_STOP)));
    code->give_up();
    // The counter is used differently here than in only_nodes: with 4 in the register, 5 rounds
    // are still done here, while only_nodes, which comes to this step from outside, does 4.
    val rest = now->op == again ? run::do_times(*p.loop, locals(), at(now->a).payload + 1)
                                : run::while_holds(*p.loop, locals());
    if (rest.failed()) return fails_with(std::move(rest));
    if (code->of_globals && !globals->find(*code)) return only_nodes(p.no);
    read();
    return p.no;
}

// Runs the remaining statements from step next by their nodes alone, for code whose globals no
// longer fit. The steps serve just as a map: jumps are followed, and the points tell which node to
// run and where it leads.
int registers_of::only_nodes(int next) {
    code->give_up();
    while (next != code->count) {
        const step& s = code->steps[next];
        const point& p = point_at(&s);
        val out;
        if (s.op == jump) {
            next += int16_t(s.to);
        } else if (s.op == again) {
            out = run::do_times(*p.loop, nullptr, at(s.a).payload);
            next = p.no;
        } else if (p.condition) {
            const bool yes = run::condition(*p.node, nullptr, out);
            // A loop is run to its end by its own node, so the way on is p.no, as if the condition
            // had failed.
            if (yes && p.loop) out = run::while_holds(*p.loop, nullptr);
            next = yes && !p.loop ? p.yes : p.no;
        } else {
            out = q_run(*p.node, nullptr);
            next = p.yes;
        }
        if (out.failed()) return fails_with(std::move(out));
    }
    return answer = val(tal_null()), left;
}

int registers_of::after_failure(const step* now) {
    // Outside functions there is nothing to go on with, so the failed call's answer is final.
    if (!code->function) return answer = q_failed_call(answer, lambda), left;
    bool ends;
    enter_frames();
    val instead = q_after_failure(answer, &ends);
    const point& p = point_at(now);
    // Where the debugger lets the function go on and the point names a next step, the value in
    // instead is dropped and the steps continue there. Otherwise it becomes the function's answer.
    if (ends || !p.next) return answer = std::move(instead), left;
    if (asked) read();
    return p.next;
}

} // namespace on_registers
