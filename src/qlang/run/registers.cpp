/*
 * Runs steps of q code whose values lie in registers, chiefly where a step has to allocate, take
 * over or release memory. A call has a level on a per-thread stack; its registers hold a word and
 * a payload, where a word below val::boxed names the kind of a plain value and others lead to
 * boxed ones, and a second array beside them holds the references that the level owns. Steps tend
 * to try a short way that writes over what the target register had, then the general word, and
 * store the answer before done_with gives up the arguments. False mostly means that the step
 * wasn't answered here. Frames are entered late, when something may look up names.
 */
#include "qlang/run/registers.h"

#include <cstring>

#include "mem/copy.h"
#include "mem/last_owner.h"
#include "mem/pages.h"
#include "ops/items/kernels.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "qlang/run/own_rows.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/rounds.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/short_records.h"
#include "qlang/run/short_tables.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace on_registers {

constinit thread_local registers_of::stacks registers_of::stack;
constinit const q_names_for_values registers_of::by_slot{read_by_name, name_all};
constinit thread_local q_out registers_of::answer{};
static_assert(sizeof(registers_of) == 64);

// Gives the thread its memory once: a second call finds it there and answers false, as does a
// failed allocation, so the stack doesn't get any larger. One block holds the levels, then the
// registers of all of them, then one owner pointer for each register.
bool registers_of::grow() {
    constexpr size_t levels = 2 * (q_frame_limit + 1),
                     places = levels * (registers + 1 + room_for_rounds / sizeof(q_out));
    constexpr size_t bytes = levels * sizeof(registers_of) + places * (sizeof(q_out) + sizeof(tal_t*));
    struct owned_memory {
        void* memory = nullptr;
        ~owned_memory() {
            if (memory) tal_vm_free(memory, bytes);
            stack = {};
        }
    };
    // Its destructor runs when the thread ends; it also empties stack, which would otherwise point
    // into freed memory.
    static thread_local owned_memory owned;
    if (owned.memory || !(owned.memory = tal_vm_alloc(bytes))) return false; // it begins with a page
    // The lowest level gets this code without steps, and the walk down in takes_over stops there.
    static const step_code nothing{};
    tal_free_set_takes_over_fn(takes_over);
    auto* first = new (owned.memory) registers_of[levels];
    first->r = reinterpret_cast<q_out*>(first + levels);
    first->code = &nothing;
    // beside turns a register's address into that of its owner: halve it and add. With registers
    // of 16 bytes and pointers of 8, register 3 lies at r + 48; half of that is r / 2 + 24, and
    // the sum is 24 bytes into the owners, the fourth pointer. This holds for registers of all
    // levels, as they share one array.
    stack = {.top = first,
             .last = first + levels / 2,
             .deepest = first,
             .beside = uintptr_t(first->r + places) - uintptr_t(first->r) / 2};
    return true;
}

// A call doesn't hold its function, which may assign its own variable: then the first of its calls takes it over.
bool registers_of::takes_over(tal_t* function) {
    // The walk goes from the top down and a later match replaces an earlier one, so this ends as
    // the outermost call of the function. That one ends after the calls above it, which still run
    // the same code.
    registers_of* first = nullptr;
    for (registers_of* one = stack.top; one && one->code->steps; --one)
        if (one->lambda == function) first = one;
    if (!first) return false;
    // This one reference now belongs to the level marked with holds_code, and end_of_values
    // releases it.
    function->rc = 1;
    return first->marks |= holds_code;
}

// Releases what the registers from number first on own. The near ones have a bit each in marks,
// while the far ones share a single mark and have to be looked through.
void registers_of::let_go(int first) {
    if (marks & has_rounds) end_rounds(); // memory has ended
    tal_t** const all = owners();
    const auto release = [all](int i) {
        if (all[i]) tal_release(std::exchange(all[i], nullptr));
    };
    // Shifting right and back clears the bits below first: with 1011 and first = 1 it leaves 1010,
    // so registers 1 and 3 are released. With first = near_owned no near bit is left.
    for (uint32_t left = marks / first_owned >> std::min(first, near_owned) << std::min(first, near_owned); left;
         left &= left - 1)
        release(std::countr_zero(left));
    if (marks & owns_far)
        for (int i = std::max(first, near_owned), end = code->end / int(sizeof(q_out)); i < end; ++i) release(i);
}

// The order matters: holds_code is read before marks is overwritten, and the function is released
// last, after code has been used for the last time. The guard lies in the level below, so it has
// to go while this level still counts as the top.
void registers_of::end_of_values() {
    const bool has_code = marks & holds_code;
    if (marks & guarded) this[-1].guard().~q_guard();
    if (marks & (has_rounds | owns_far)) let_go(near_owned);
    // What stays marked are the rooms that the next call on this level may write over.
    marks = let_go_but_rooms();
    stack.top = this - 1;
    if (has_code) tal_release(lambda);
}

// Gives back the rooms that ended calls have left in the levels from first upwards. last_room is
// the highest level that may have some, and afterwards it lies below first.
void registers_of::clear_rooms(registers_of* first) {
    for (; stack.last_room >= first; --stack.last_room) stack.last_room->let_go(0);
}

// Releases the near registers except for temporaries that hold a room, and answers the bits of
// those that stay. The marks below first_owned drop out, so the answer can serve as the marks of a
// level without a call.
uint32_t registers_of::let_go_but_rooms() {
    tal_t** const all = owners();
    uint32_t left = marks & ~uint32_t(first_owned - 1);
    for (uint32_t some = left / first_owned; some; some &= some - 1) {
        const int i = std::countr_zero(some);
        // Only temporaries are kept: a room left in the register of a local or a constant would
        // look like a value to the next call.
        if (i >= code->first_temporary / int(sizeof(q_out)) && all[i] && is_room(all[i])) continue;
        if (all[i]) tal_release(std::exchange(all[i], nullptr));
        left &= ~(uint32_t(first_owned) << i);
    }
    // clear_rooms starts from last_room, so a level with rooms above it would be passed over.
    if (left) stack.last_room = std::max(stack.last_room, this);
    return left;
}

// Makes this call visible to what reads variables by name. The values aren't copied for that: as
// long as asked is false, read_local answers from the registers.
void registers_of::enter_frame() {
    names = &by_slot;
    asked = false;
    q_frame* frame = &q_frame_slots[q_frames.depth++];
    const q_code& function = *code->function;
    frame->names = function.names;
    frame->values = as_frame();
    frame->lambda = lambda;
    frame->count = -function.slots;
    scope = q_env_scope(function.scope);
    marks |= framed;
}
// Calls go without a frame until something needs one. Then those below that still lack theirs get
// them too, from the outside in, so that the frames lie in the order of the calls.
void registers_of::enter_frames_before() {
    // Levels below one that has a frame need no visit, since frames are entered without gaps; code
    // of globals ends the search as well.
    registers_of* last = this;
    while (!(last->marks & framed) && !last->code->of_globals) --last;
    if (last->code->of_globals) { // others only look at them, unless somebody gets a prompt
        const val unused = last->write();
        // write has just set asked, and this takes it back unless a prompt could open while a call
        // is running above.
        last->asked = last != this && q_dbg_may_suspend();
        for (registers_of* one = stack.top; one > last; --one) one->own_arguments();
    }
    while (last != this) {
        // A waiting level is set to the step it waits at before the next one gets its frame.
        last->works_on(*last->waits);
        if ((++last)->code->function) last->enter_frame(); // compositions have none
    }
}

// Reads one variable from where its newest value is: the register, until write has put the values
// into the locals and set asked. A function has a register for each slot, other code only for
// those in used, and the rest is read from the locals.
q_out registers_of::read_local(void* all, int slot) {
    auto& self = *static_cast<registers_of*>(all);
    const bool here = self.code->function || self.code->used.has(slot);
    return self.asked || !here ? look_at(self.locals()[slot]) : self.r[slot];
}

// The caller gets a reference of its own, whatever the register holds: a row becomes a record, a
// plain value is boxed, and a boxed value is counted once more.
ref registers_of::read_by_name(q_unnamed_values& values, int slot) {
    auto& self = static_cast<registers_of&>(values);
    const q_out x = read_local(&self, slot);
    if (is_row(x)) return record_of(x);
    return x.word < val::boxed ? val(x).box() : share(reinterpret_cast<tal_t*>(x.word));
}

// Brings the locals up to date. An assignment leaves plain values and rows in the register alone,
// so these are boxed here; other values are in the local already.
val registers_of::write() {
    asked = true;
    for (int i = 0; i < int(code->first_constant / sizeof(q_out)); ++i) local(i);
    for (int assigned : code->assigned) {
        const q_out x = r[assigned];
        tal_t*& slot = local(assigned);
        if (is_row(x)) {
            if (val done = q_set_slot(slot, val(record_of(x))); done.failed()) return done;
        }
        if (x.word >= val::boxed) continue; // the local has it
        if (val done = q_set_slot(slot, val(x)); done.failed()) return done;
    }
    return {};
}

// Reads a dotted name by running its node, which needs the frames and the locals. Only data is
// accepted: a plain value, an atom, whose type is negative, or a collection. For others, such as a
// function or an error, the answer is false and entry drops what was read.
bool registers_of::reads_entry(const step& s) {
    const q_node& name = *code->calls[s.b].node;
    if (!tal_sym_is_dotted(name.name) || tal_sym_text(name.name)[0] == '.')
        return false; // reading that may load a library
    enter_frames();
    val entry(q_run(name, locals()));
    const tal_t* const value = entry.is_boxed() ? entry.get() : nullptr;
    const bool plain = !value || (!entry.failed() && (is_collection(value) || value->type < 0));
    return plain && keep(s.to, std::move(entry));
}

// A temporary is handed over without a new count, while a local or a constant is shared, as take
// decides.
bool registers_of::moves(const step& s) { return keep(s.to, val(take(s.a))); }

// x points into a list that may be released next, so it gets a count of its own first. In code of
// globals it goes through keep, which may refuse the value; elsewhere the register simply takes
// it.
bool registers_of::keeps_part(const step& s, q_out x) {
    if (x.word < val::boxed) return false;
    ref part = share(reinterpret_cast<tal_t*>(x.word));
    return code->of_globals ? keep(s.to, std::move(part)) : (own_value(s.to, std::move(part)), true);
}

// Writes the row over a record that the register made earlier, if that gives way, and otherwise
// builds a new one.
bool registers_of::keeps_record(uint16_t to, const q_out& row) {
    const auto over = [&row](ref& room) { return room && q_table_row_over(room, table_of(row), row.payload); };
    return makes(to, over) || keep(to, record_of(row));
}

// x is the answer if the quick way found one. Otherwise the cells are looked up, with the third
// operand in the step behind, because s has no place left for it.
bool registers_of::keeps_cells(const step& s, q_out x) {
    if (x.word) return keeps_part(s, x);
    // These copies are taken before the answer is written, since s.to may be the register of
    // either argument; done_with still needs the old values.
    const q_out table = at(s.a), rows = at(s.b);
    val out;
    if (!q_short_cells(table, rows, at((&s)[1].a), out) || !keep(s.to, std::move(out))) return false;
    return done_with(table, s.a, s.to) && done_with(rows, s.b, s.to);
}

bool registers_of::few_items_at(const step& s, uint16_t list, uint16_t index) {
    const q_out x = get(at(list)), i = get(at(index));
    ref* const room = room_at(s.to);
    if (is_row(x)) return false;
    // The room's items were written in place, so the register only has to point at it again.
    // Without a room, or where it doesn't suit, a new value is made.
    if (room && q_short_pick(x, i, *room)) at(s.to) = {uintptr_t(room->get()), 0};
    else if (val out; !q_short_at(x, i, out) || !keep(s.to, std::move(out))) return false;
    return done_with(x, list, s.to) && done_with(i, index, s.to);
}

// Tells whether a row that was just read is only changed and put back into the same list. Then it
// needn't become a record and can stay a table and a row number.
bool registers_of::moves_row(const step& s, const step* next) const {
    const auto computes = [](int op) { return (op >= verbs && op < holding) || (op >= by_number && op < leave_long); };
    // For a local the answer is no, as later steps could read it after the table has changed.
    if (!next || s.to < code->first_temporary) return false;
    while (computes(next->op) && next->to != s.to) ++next; // where it goes
    // The search stops at the first step that isn't a computation or that writes s.to itself. It
    // has to be a store with the same target and the same list.
    return next->op == on_registers::store && next->to == s.to && next->a == s.a;
}

bool registers_of::items(const step& s, const step* next) {
    const q_out x = get(at(s.a)), i = get(at(s.b)), row = row_of(x, i);
    if (!row.word) return other_items(s);
    // The list isn't let go of here, because the row in the register still leads into it.
    if (moves_row(s, next)) return set(at(s.to), row.word, row.payload), true;
    return keeps_record(s.to, row) && done_with(x, s.a, s.to) && done_with(i, s.b, s.to);
}
// Indexing without a row, from the cheapest way to the most general: one text of a list of texts,
// a few items, then the indexing of the language itself.
bool registers_of::other_items(const step& s) {
    const auto* list = reinterpret_cast<tal_t*>(at(s.a).word);
    // Only behind this line may list be followed: until then the register can hold a plain value
    // or a row.
    if (at(s.a).word < val::boxed || is_row(at(s.a))) return false;
    const bool is_text = list->type == TAL_STR && at(s.b).word == val::i64 && is_within(list, at(s.b));
    const auto text = [&] { return tal_str_view(list, at(s.b).payload); };
    if (is_text)
        return makes(s.to, [&](ref& room) { return run::put_text(text(), room); }) || keep(s.to, tal_charv(text()));
    if (few_items_at(s, s.a, s.b)) return true;
    const bool has_rows = list->type == TAL_TABLE && !list->word[0] && !list->word[1];
    if (!is_collection(list) && !has_rows && !is_plain_dict(reinterpret_cast<tal_t*>(at(s.a).word))) return false;
    taken x(*this, s.a), index(*this, s.b);
    tal_t* args[] = {index.value};
    if (!is_plain(args[0]) && args[0]->type != TAL_LIST) return false;
    ref found = q_catch_full([&] { return q_noun_index(x.value, args, 1); });
    // done is set on both arguments only when the answer has been kept, so false leaves them
    // marked as not used up.
    return x.done = index.done = found && keep(s.to, val(std::move(found)));
}

// The index is a number within the step. It goes into the last register of the level, so that the
// ordinary way can read it like another operand. Offsets count bytes, hence end less the size of
// one register.
bool registers_of::nth(const step& s) {
    const auto last = uint16_t(code->end - sizeof(q_out));
    at(last) = {val::i64, number_in(s)};
    // The step passed on is a copy with nothing behind it in memory, so the real next step has to
    // be passed separately for moves_row.
    return items({s.op, s.to, s.a, last}, &s + 1);
}

bool registers_of::part(const step& s) {
    const q_out list = at(s.a), x = item_of(list, at(s.b));
    if (!x.word) return items(s);
    // The item gets its count before done_with may release the list that holds it.
    if (x.word >= val::boxed && !keeps_part(s, x)) return false;
    if (x.word < val::boxed) set(at(s.to), x.word, x.payload);
    return done_with(list, s.a, s.to);
}

// First the short way, which writes its answer into the owner of the target register and so can
// use its memory again; verb_itself does the rest.
bool registers_of::verb(tal_op op, const step& s) {
    ref& made = owner_of(s.to);
    if (!q_short_verb(op, at(s.a), at(s.b), made)) return verb_itself(op, s);
    const q_out a = get(at(s.a)), b = get(at(s.b));
    set(at(s.to), uintptr_t(made.get()), 0);
    return done_with(a, s.a, s.to) && done_with(b, s.b, s.to);
}
bool registers_of::verb_itself(tal_op op, const step& s) {
    taken left(*this, s.a), right(*this, s.b);
    ref &x = left.value, &y = right.value;
    // At least one side has to be a vector. Two atoms, or anything that isn't plain, are refused.
    const bool plain = is_plain(x) && is_plain(y) && (tal_is_vector(x) || tal_is_vector(y));
    if (!plain || x.failed() || y.failed()) return false;
    // An empty optional means that neither operand could take the answer in place; then the verb's
    // ordinary word makes a new value.
    std::optional<ref> answer = apply_binary_in_place(op, x, y);
    if (!answer) answer = q_catch_full([&] { return word_of(op)(x, y); });
    return left.done = right.done = keep(s.to, val(std::move(*answer)));
}

bool registers_of::verb_beside(tal_op op, const step& s) {
    const auto last = uint16_t(code->end - sizeof(q_out));
    at(last) = {val::i64, number_in(s)};
    // This step is a copy too, so nothing that verb calls may look at the step behind it.
    return verb(op, {s.op, s.to, s.a, last});
}

// x is what a quick word answered. If that is empty, the word's own maker may write over the
// target's old value, and only then does the word run in its general form.
bool registers_of::word(const step& s, q_out x) {
    const q_out a = get(at(s.a));
    const on_registers::called& word = code->calls[s.b];
    const bool may_make = s.op == on_registers::word || s.op == on_registers::head;
    if (!x.word && may_make && word.make && makes(s, word.make, s.a)) return true;
    return x.word ? keep(s.to, x) && done_with(a, s.a, s.to) : word_itself(s, word);
}

bool registers_of::pair(const step& s, q_out x) {
    // s.a and s.b are both operands here, so the number of the called word stands in the step
    // behind.
    return x.word ? answers(s, s.b, x) : pair_itself(s, code->calls[(&s)[1].b]);
}

bool registers_of::tries(const step& s) {
    const on_registers::called& word = code->calls[(&s)[1].b];
    if (word.fused) return word.fused(*this, s);
    if (!q_is_builtin(word.node->value) && !quick_by_name(*word.node)) return false;
    const q_out a = get(at(s.a)), b = get(at(s.b)), out = word.pair(a, b);
    // One unsigned comparison tests for both ends: word 0, no answer, wraps round to the largest
    // number and fails, as does a boxed word. If the arguments are plain as well, nothing has to
    // be released and the answer is written at once.
    if (out.word - 1 < val::boxed - 1 && (a.word | b.word) < val::boxed)
        return set(at(s.to), out.word, out.payload), true;
    // An empty answer comes this way too, and keep turns it into false.
    return answers(s, s.b, out);
}

// `x:x,y`, which leaves the old value no other use.
bool registers_of::grows(const step& s) {
    tal_t*& x = local(s.to / sizeof(q_out));
    const q_out list = at(s.a);
    // The register and the local have to show the same list, and nobody else may hold it, for it
    // changes in place. A value with TAL_ATTR_NOREF is not counted, so its rc of 1 proves nothing.
    if (list.word != uintptr_t(x) || !is_collection(x) || x->rc != 1 || (x->attrs & TAL_ATTR_NOREF)) return false;
    // In `x:x,x` the list would be read while it grows.
    if (at(s.b).word == list.word) return false;
    if (!append_number(x, at(s.b))) {
        taken more(*this, s.b);
        if (more.value.failed()) return false;
        // The local gives up its reference for the join, so that the list has a single owner and
        // can grow where it is. After a failure the local gets back what whole holds.
        ref whole = std::exchange(owner(x), ref());
        ref joined = q_catch_full([&] { return q_join_grow(std::move(whole), more.value); });
        more.done = !joined.failed();
        owner(x) = more.done ? std::move(joined) : std::move(whole);
        if (!more.done) return false;
    }
    at(s.to) = look_at(x); // it may have moved
    return true;
}

// What `make` answers lies over what the register had, where that gives way.
template <class F>
bool registers_of::makes(uint16_t to, F&& make) {
    // The register of a local may point at a value that others see, so only a room is written over
    // there. Without one, the answer is made in a fresh reference and kept as usual.
    if (to < code->first_constant) {
        ref* const room = room_at(to);
        if (ref made; !room) return make(made) && keep(to, std::move(made));
        return make(*room) && (at(to) = {uintptr_t(room->get()), 0}, true);
    }
    tal_t*& value = owners()[to / sizeof(q_out)];
    // The mark depends on whether the pointer has changed and not on success: make may have put a
    // new value there and still have failed, and without a mark let_go wouldn't find it.
    const tal_t* const before = value;
    const bool made = make(owner(value));
    if (value != before) owns_at(to / int(sizeof(q_out))); // else it has its mark
    return made && (at(to) = {uintptr_t(value), 0}, true);
}
// For makers that take two operands. The arguments are released only after the answer is made,
// since make reads them where they lie.
bool registers_of::makes(const step& s, q_short_maker make, uint16_t second) {
    if (!makes(s.to, [&](ref& room) { return make(at(s.a), at(second), room); })) return false;
    const auto done = [&](uint16_t offset) { // what was made for this step alone
        if (offset >= code->first_temporary && offset != s.to && at(offset).word >= val::boxed && was_made(offset))
            let_go_of(offset);
    };
    return done(s.a), done(second), true;
}

// `x:y,x`: where x has room for both, its items move up and y lies before them.
class put_before {
public:
    // type is that of the vector that y would go into: its own for a plain vector, the atom's with
    // the sign turned for a plain value, and 0 for what can't be put before. y is held by
    // reference and must outlive this object.
    explicit put_before(const q_out& y)
        : several(q_plain_vector(y)), type(several               ? several->type
                                           : y.word < val::boxed ? -val::type_of(y.word)
                                                                 : 0),
          n(several ? several->len : 1), width(tal_type_sizes[type > 0 ? type : 0]), y(y) {}
    // Types must be equal, as no item is converted. A type of 0 is refused, so general lists don't
    // get here.
    bool fits(const tal_t* x) const { return type > 0 && x && type == x->type && q_gives_way(x, (x->len + n) * width); }
    void operator()(tal_t* x) const {
        char* const items = reinterpret_cast<char*>(x + 1);
        // Old and new places overlap, hence memmove. With three items of 8 bytes and one to put
        // before them, 24 bytes move up by 8 and the new item fills the gap.
        std::memmove(items + n * width, items, size_t(x->len * width));
        tal_copy(items, several ? static_cast<const void*>(several + 1) : &y.payload, uint64_t(n * width));
        x->len += n;
        // x keeps the flag it has. Any attribute of a vector y sets it, so the flag can stand
        // without there being a null.
        if (several ? several->attrs != 0 : is_null_atom(y)) x->attrs |= TAL_ATTR_HAS_NULLS;
    }

private:
    const tal_t* const several;
    const int type;
    const int64_t n, width;
    const q_out& y;
};

// Joins x to the front of each item, as in `1,/:(2 3;4 5)`, which gives `(1 2 3;1 4 5)`, without
// making new vectors. It applies only to the built-in join and to a list that nobody else holds.
bool registers_of::puts_before_each(const tal_t* word, const q_out& x, const q_out& list) {
    auto* const all = reinterpret_cast<tal_t*>(list.word);
    const q_op_row* const row = q_is_builtin(word) ? q_registry_row_of(word, 2) : nullptr;
    if (!row || !row->calls(q_join) || !held_alone(all, TAL_LIST) || !all->len) return false;
    tal_t** const items = tal_items(all);
    const put_before put(x);
    // All items are tested before the first is changed, so false leaves the list as it was.
    if (!std::all_of(items, items + all->len, [&put](const tal_t* item) { return put.fits(item); })) return false;
    return std::for_each_n(items, all->len, put), true;
}

// Chooses by where the answer goes. `x:x,y` and `x:y,x` change the variable's own value; other
// joins make a value for the target.
bool registers_of::joins_few(const step& s) {
    const bool to_local = s.to < code->first_constant;
    if (to_local && s.to == s.a) return grows(s);
    if (to_local && s.to == s.b) {
        const q_out x = get(at(s.to)), y = get(at(s.a));
        const bool own = x.word >= val::boxed && x.word == uintptr_t(local(s.to / sizeof(q_out)));
        const put_before put(y);
        // Nothing has to be set after this works: x stays at its address, so register and local
        // still point to it.
        if (!own || !put.fits(reinterpret_cast<tal_t*>(x.word))) return false;
        return put(reinterpret_cast<tal_t*>(x.word)), done_with(y, s.a, s.to);
    }
    // A left side made for this expression can grow, so joins_lists gets the first try. Otherwise
    // the short copy goes first and joins_lists is the second choice, though not for a local.
    const bool made = !to_local && was_made(s.a); // which a short join would copy
    return (made && joins_lists(s)) ||
           makes(
               s, [](const q_out& a, const q_out& b, ref& room) { return q_short_join(a, b, room); }, s.b) ||
           (!to_local && !made && joins_lists(s));
}

bool moves_items(ref& x, const ref& y) {
    // The cast makes negative types large, so atoms fail this test along with types beyond
    // TAL_TIME.
    const auto is_vector = [](const tal_t* item) { return item && uint8_t(item->type) <= TAL_TIME; };
    if (!held_alone(x, TAL_LIST) || !x->len || !is_vector(tal_items(x)[0]) || y->attrs || x->len + y->len >= long_texts)
        return false;
    if (x->len + y->len > tal_vec_capacity(x) && replace(x, tal_vec_reserve(std::move(x), x->len + y->len)))
        return false;
    std::copy_n(tal_items(y), y->len, tal_items(x) + x->len);
    // A shared y keeps its items, so each gets one more reference for x. If y has no other holder,
    // its references move to x, and the length of 0 set below keeps y's release from dropping them
    // again.
    if (y->rc != 1) std::for_each_n(tal_items(y), y->len, [](tal_t* item) { tal_retain(item); });
    x->len += y->len;
    x->word[1] = 0; // what it knew of the kinds of its items
    if (y->rc == 1) y->len = 0;
    return true;
}

// `raze` of lists that were made for it: the first one takes the items of the others. Where one can't give them, those that
// have gone lie before them.
bool registers_of::razes(registers_of& all, const step& s) {
    const q_out x = get(all.at(s.a));
    auto* const list = reinterpret_cast<tal_t*>(x.word);
    // The register itself must own the list and nobody else may hold it, because its parts are
    // about to change.
    if (x.word < val::boxed || all.place(s.a) != list || !held_alone(list, TAL_LIST) || !list->len) return false;
    const std::span<tal_t*> parts(whole<tal_t*>(list), size_t(list->len));
    if (!std::ranges::all_of(parts, [](const tal_t* part) { return part && part->type == TAL_LIST; })) return false;
    for (tal_t*& part : parts.subspan(1))
        if (part->len && !moves_items(owner(parts[0]), owner(part))) return false;
    // The first part is counted before done_with releases the outer list, which would take it
    // along. An empty first part gives false.
    ref first = share(parts[0]);
    return first->len && all.keep(s.to, std::move(first)) && all.done_with(x, s.a, s.to);
}

// A list beside another or a vector: what was made for the left side grows.
bool registers_of::joins_lists(const step& s) {
    // Plain values and rows count as -1, which the cast below turns into 255, so they are refused
    // together with tables and atoms.
    const auto type_of = [](const q_out& x) {
        return x.word < val::boxed || is_row(x) ? -1 : reinterpret_cast<const tal_t*>(x.word)->type;
    };
    const int left = type_of(at(s.a)), right = type_of(at(s.b));
    if (uint8_t(left) > TAL_TIME || uint8_t(right) > TAL_TIME || (left != TAL_LIST && right != TAL_LIST)) return false;
    taken x(*this, s.a), y(*this, s.b);
    // Two lists need only move pointers. If that can't be done, q_join_grow gets the left side
    // handed over, so that it can grow what was made for it.
    if (left == right && moves_items(x.value, y.value)) return x.done = y.done = keep(s.to, std::move(x.value));
    ref joined = q_catch_full([&] { return q_join_grow(std::move(x.value), y.value); });
    if (!joined || joined.failed()) return false;
    return x.done = y.done = keep(s.to, std::move(joined));
}

// Joins s.b registers at once and answers the number of the step to go on with. The registers
// stand two to a step behind s: with three of them there are two such steps, and next is the
// number of s plus 3.
int registers_of::joins_all(const step& s) {
    const int count = s.b, next = index_of(s) + 1 + (count + 1) / 2;
    if (joins_behind(s)) return next;
    const q_out *parts[most_collected], **next_part = parts;
    bool apart = true;
    each_register_behind(s, [&](uint16_t from) {
        *next_part++ = &at(from);
        // The short join writes into the target while it reads the parts, so none of them may be
        // the target itself.
        apart = apart && from != s.to && !is_row(at(from));
    });
    if (apart && makes(s.to, [&](ref& room) { return q_short_join(parts, count, room); })) {
        each_register_behind(s, [&](uint16_t from) {
            if (from >= code->first_temporary && at(from).word >= val::boxed && was_made(from)) let_go_of(from);
        });
        return next;
    }
    const on_registers::called& call = code->calls[(&s)[1].b];
    const q_node* nodes[most_collected];
    nodes[0] = call.node;
    // `a,b,c` is nested as a,(b,c), and kids[2] is the right side, so nodes[i] is the call that
    // joins part i to all that follows it.
    for (int i = 1; i < count; ++i) nodes[i] = nodes[i - 1]->kids[2];
    const auto part = [&](int i) {
        return parts[i]->word < val::boxed ? val(*parts[i]) : val(take(register_behind(s, i)));
    };
    val joined = part(count - 1);
    // Goes from right to left, as the nested calls would: for three parts first b,c, then a with
    // that. An error ends the loop and becomes the answer.
    for (int i = count - 2; i >= 0 && !joined.failed(); --i) {
        val x = part(i), both = call.pair(x.look(), joined.look());
        // none means that the quick word had no answer. The general one may look up names, so
        // frames are entered before it.
        if (both.is(val::none)) enter_frames(), both = run::finish_pair(*nodes[i], std::move(x), std::move(joined));
        joined = std::move(both);
    }
    if (joined.failed()) return fails_with(std::move(joined));
    return keep(s.to, std::move(joined)) ? next : fails_with(val(q_err(Q_ERR_WSFULL)));
}

// Two nested calls on three operands as one step, with the third in the step behind. Where
// q_short_part can't answer, the inner call gets from and x, then the outer one gets count and the
// rest.
bool registers_of::between(const step& s) {
    const uint16_t text = (&s)[1].a;
    const q_out count = get(at(s.a)), from = get(at(s.b)), x = get(at(text));
    const bool made = count.word == val::i64 && from.word == val::i64 &&
                      makes(s.to, [&](ref& room) { return q_short_part(count.payload, from.payload, x, room); });
    if (!made) {
        const q_node& call = *code->calls[(&s)[1].b].node;
        const ref x = take(text), from = take(s.b), count = take(s.a);
        tal_t* dropped[] = {from, x};
        const ref rest = val(run::answer_alone(*call.kids[2], dropped)).box();
        tal_t* args[] = {count, rest};
        return rest && keep(s.to, run::answer_alone(call, args));
    }
    // Only x can own memory here: both numbers were found to be plain i64.
    return done_with(x, text, s.to);
}

bool registers_of::at_path(registers_of& all, const step& s) {
    q_out x = item_at_path(all.at(s.a), all.at(s.b));
    // The item lies within a list that answers may release, and keep takes over a reference, so
    // one is added here.
    if (x.word >= val::boxed) x = val(share(reinterpret_cast<tal_t*>(x.word)));
    return x.word && all.answers(s, s.b, x);
}

bool registers_of::paired(registers_of& all, const step& s) {
    const q_node& call = *all.code->calls[(&s)[1].b].node;
    taken x(all, s.a);
    if (x.value.failed()) return false;
    // The word gets a second reference, so x still has its own if the answer fails.
    val answer = run::paired_word_of(call)(call, val(x.value.share()));
    return !answer.failed() && (x.done = all.keep(s.to, std::move(answer)));
}

// Takes two calls as one. A row becomes a record, another quick answer is stored as it is, and
// without one the inner call runs on both arguments and the outer one on its result.
bool registers_of::part_asked(registers_of& all, const step& s) {
    const on_registers::called& what = all.code->calls[(&s)[1].b];
    const q_out out = what.pair(all.at(s.a), all.at(s.b));
    if (is_row(out)) {
        const q_out a = get(all.at(s.a)), b = get(all.at(s.b));
        return all.keeps_record(s.to, out) && all.done_with(a, s.a, s.to) && all.done_with(b, s.b, s.to);
    }
    if (out.word) return all.answers(s, s.b, out);
    taken x(all, s.a), y(all, s.b);
    tal_t* args[] = {x.value, y.value};
    if (x.value.failed() || y.value.failed()) return false;
    const ref parts = val(run::answer_alone(*what.node->kids[1], args)).box();
    args[0] = parts;
    return x.done = y.done = parts && !parts.failed() && all.keep(s.to, run::answer_alone(*what.node, args));
}

bool registers_of::part_of_moment(registers_of& all, const step& s) {
    const q_node& name = *all.code->calls[(&s)[1].b].node;
    if (name.cell.epoch != q_env_epoch) all.enter_frames(); // the function's namespace is in force there
    val part;
    if (!run::quick_part_of(name, all.at(s.a), part)) return false;
    return all.keep(s.to, std::move(part));
}

// Tries the quick way for one column, then general indexing.
bool registers_of::column(registers_of& all, const step& s) {
    const q_out list = all.at(s.a);
    if (val found; !is_row(list) && q_short_column(list, all.at(s.b), found))
        return all.answers(s, s.b, std::move(found));
    if (list.word < val::boxed || is_row(list) || !holds_plain(list)) return false;
    taken x(all, s.a), index(all, s.b);
    // The null stands for an index left out, as in `t[;c]`: all rows, and the columns that the
    // second one names.
    tal_t* args[] = {nullptr, index.value};
    if (!is_plain(args[1])) return false;
    ref found = q_catch_full([&] { return q_noun_index(x.value, args, 2); });
    return x.done = index.done = found && all.keep(s.to, std::move(found));
}

// Three nested calls as one step. Without a short answer they run from the inside out: the
// innermost on the item alone, the next on the count and that result, and the outermost on what
// comes of it.
bool registers_of::repeats(const step& s) {
    if (val out; q_short_repeat(at(s.a), at(s.b), out)) return answers(s, s.b, std::move(out));
    const q_node &call = *code->calls[(&s)[1].b].node, &take = *call.kids[1];
    const ref item = this->take(s.b), count = this->take(s.a);
    tal_t* args[] = {count, item};
    const ref one = item.failed() ? ref() : val(run::answer_alone(*take.kids[2], args + 1)).box();
    args[1] = one;
    ref all = one ? val(run::answer_alone(take, args)).box() : ref();
    args[0] = all;
    return all && keep(s.to, run::answer_alone(call, args));
}

bool registers_of::inserts(const step& s) {
    const auto* const names = reinterpret_cast<tal_t*>(at(s.a).word);
    auto* const x = reinterpret_cast<tal_t*>(at(s.to).word);
    // Behind the steps with the cells comes one more, whose a tells that only a table will do. An
    // empty list is then not made into one.
    const bool only_table = (&s)[1 + (s.b + 1) / 2].a;
    if (at(s.to).word < val::boxed || is_row(at(s.to)) || (only_table && x->type != TAL_TABLE)) return false;
    q_out all[most_collected];
    const std::span cells(all, s.b);
    for (int i = 0; i < s.b; ++i) all[i] = at(register_behind(s, i));
    if (x->type == TAL_LIST && !x->len) {
        constexpr int64_t few = 4; // there is room for so many in the smallest columns
        ref table = table_of_first(names, cells, few);
        return table && keep(s.to, std::move(table));
    }
    if (x->type != TAL_TABLE) return false;
    // A failed first try may be due to a table that can't be changed where it is. copies gives the
    // register another, so its address has to be read anew.
    return add_record(x, names, cells) ||
           (copies(s.to) && add_record(reinterpret_cast<tal_t*>(at(s.to).word), names, cells));
}

// Stores a record straight into the table of a global variable, without building the record first.
// The call it belongs to stands two steps before next.
bool registers_of::puts_record(const step& s, int next) {
    const step& outside = code->steps[next - 2];
    const q_node& n = *code->calls[(&outside)[1].b].node;
    tal_t** const table = is_asked_for(outside) ? nullptr : q_global_place(n, nullptr);
    if (!table || is_row(at(s.to))) return false;
    q_out cells[most_collected];
    for (int i = 0; i < s.b; ++i)
        if (is_row(cells[i] = at(register_behind(s, i)))) return false;
    if (!store_record(*table, at(s.to), reinterpret_cast<tal_t*>(at(s.a).word), {cells, size_t(s.b)})) return false;
    for (int i = 0; i < s.b; ++i) done_with(cells[i], register_behind(s, i), s.to); // the table has it alone
    done_with(at(s.to), s.to, 0);
    // The call answers true, which is written only where its value is used.
    if (!(n.flags & Q_NODE_UNUSED)) set(at((&outside)[1].to), val::b8, 1);
    return true;
}

// Puts new columns into the table that this register made before. All columns are tested first:
// plain vectors, no slices, as long as the first and no longer than few_items.
bool registers_of::makes_table(const step& s) {
    ref* const room = room_at(s.to);
    const tal_t* first = nullptr;
    for (int i = 0; i < s.b; ++i) {
        const q_out& x = at(register_behind(s, i));
        const auto* const column = reinterpret_cast<const tal_t*>(x.word);
        if (x.word < val::boxed || is_row(x) || !tal_is_vector(column) || column->type > TAL_TIME) return false;
        if (!first) first = column;
        if (tal_is_slice(column) || column->len != first->len || column->len > few_items) return false;
    }
    // An empty span means that there is no room or that the old table doesn't suit these names.
    const std::span columns =
        room ? q_columns_over(reinterpret_cast<tal_t*>(at(s.a).word), *room) : std::span<tal_t*>();
    if (columns.empty()) return false;
    for (int i = 0; i < s.b; ++i) keep_own(register_behind(s, i)); // some may lie in the old table
    for (int i = 0; i < s.b; ++i) {
        const uint16_t from = register_behind(s, i);
        ref column = take(from);
        // After the swap column holds what the table had there. A room among those goes back to
        // the register the new column came from, if its place is empty, so both pieces of memory
        // take turns.
        std::swap(owner(columns[size_t(i)]), column);
        ref* const made = is_room(column) ? holder(from) : nullptr; // for the next one, which is written over it
        if (made && !*made) *made = std::move(column);
    }
    return at(s.to) = {uintptr_t(room->get()), 0}, true;
}

bool registers_of::gives_row(const step& s) {
    q_out cells[most_collected];
    for (int i = 0; i < s.b; ++i) cells[i] = at(register_behind(s, i));
    return this[-1].rounds().adds_row(reinterpret_cast<tal_t*>(at(s.a).word), {cells, s.b});
}

// Answers the kind that all items share, if a simple vector can be made of it, and none otherwise.
// Without items it is none either way.
[[gnu::always_inline]] inline val::kind registers_of::kind_of_all(const step& s) {
    const uintptr_t first = s.b ? at(register_behind(s, 0)).word : val::none;
    bool alike = first < val::boxed && middle_for_items[first];
    for (int i = 1; i < s.b; ++i) alike = alike && at(register_behind(s, i)).word == first;
    return alike ? val::kind(first) : val::none;
}
// Writes plain values of one kind over an old vector of the same length in the register to, which
// may belong to another level.
[[gnu::always_inline]] inline bool registers_of::collects_over(const step& s, registers_of& where, uint16_t to) {
    tal_t* const old = where.place(to);
    if (!old || old->len != s.b || !takes_plain(old, at(register_behind(s, 0)))) return false;
    // The flag spoke of the old items, which are all written over.
    old->attrs &= uint8_t(~TAL_ATTR_HAS_NULLS);
    const auto write = [&]<int Width>(std::integral_constant<int, Width>) {
        for (int i = 0; i < s.b; ++i) write_plain<Width>(old, i, at(register_behind(s, i)));
    };
    // The width is chosen once, outside the loop, so each loop is compiled for a fixed size.
    const uint64_t width = width_of_kind(at(register_behind(s, 0)).word);
    width == 8   ? write(std::integral_constant<int, 8>())
    : width == 4 ? write(std::integral_constant<int, 4>())
                 : write(std::integral_constant<int, 1>());
    set(where.at(to), uintptr_t(old), 0);
    return true;
}
// Values of one kind become a simple vector, over the old one if it fits; all others go to
// collect_values.
bool registers_of::collect(const step& s) {
    const int count = s.b;
    const auto from = [&s](int i) { return register_behind(s, i); };
    const val::kind kind = kind_of_all(s);
    if (kind == val::none) return collect_values(s);
    if (collects_over(s, *this, s.to)) return true;
    ref made = tal_column_new(int8_t(-val::type_of(kind)), count);
    if (made.failed()) return false;
    for (int i = 0; i < count; ++i) write_plain(made, i, at(from(i)));
    return keep(s.to, std::move(made));
}
// Writes a function's answer directly over the list in the caller's register that waits for it.
// Without an old list of the same length there is nothing to write over.
bool registers_of::answers_over(const step& s) {
    const uint16_t to = this[-1].waits->to;
    const tal_t* const old = this[-1].place(to);
    if (!old || old->len != s.b) return false;
    return kind_of_all(s) != val::none ? collects_over(s, this[-1], to) : collects_values_over(s, this[-1], to);
}
// Tells whether item i keeps the whole from becoming a simple vector. In `(1;2.0)` the second
// does, being of another kind than the first; in `(1 2;3)` the first does, being a vector.
bool registers_of::keeps_apart(const step& s, int i) {
    const uintptr_t first = at(register_behind(s, 0)).word;
    const q_out& x = at(register_behind(s, i));
    if (x.word < val::boxed) return first < val::boxed && x.word != first;
    return !is_row(x) && uint8_t(reinterpret_cast<tal_t*>(x.word)->type) <= TAL_TIME;
}
// Where a list was that has as many, a number is written over the atom of its type that nobody else holds.
bool registers_of::collects_values_over(const step& s, registers_of& where, uint16_t to) {
    constexpr int few = 4;
    tal_t* const old = where.place(to);
    if (!old || old->len != s.b || !held_alone(old, TAL_LIST)) return false;
    unsigned others = 0; // a bit for each that takes the atom's place
    for (int i = 0; i < s.b; ++i) {
        const q_out& x = at(register_behind(s, i));
        const tal_t* const item = tal_items(old)[i];
        // For `(7;"a";1 2)` over an old `(5;"b";3 4)` with atoms of its own, only the third bit is
        // set: 7 and "a" go into the atoms that are there.
        others |= unsigned(x.word >= val::boxed || !item || !held_alone(item, uint8_t(val::type_of(x.word)))) << i;
    }
    // The others come first, because they can still be refused; until they are through, no item of
    // the old list has changed.
    if (others && (s.b > few || s.b >= long_texts || !collects_others(s, old, others))) return false;
    for (int i = 0; i < s.b; ++i)
        if (!(others >> i & 1)) tal_items(old)[i]->i64 = at(register_behind(s, i)).payload;
    return set(where.at(to), uintptr_t(old), 0), true;
}
// The first loop tests and allocates, and what can be refused is refused there. made has four
// places, so the caller lets no more than four items through.
bool registers_of::collects_others(const step& s, tal_t* to, unsigned others) {
    ref made[4];
    bool apart = false;
    for (int i = 0; i < s.b; ++i) {
        const q_out& x = at(register_behind(s, i));
        // A list that took itself in would hold its own reference and never be released.
        if (is_row(x) || x.word == uintptr_t(to)) return false;
        apart = apart || keeps_apart(s, i);
        if (others >> i & 1 && x.word < val::boxed) made[i] = val(x).box();
        if (made[i].failed()) return false;
    }
    if (!apart) return false;
    // All references are taken before the first is stored: storing releases an old item, and
    // another register may point to that very one.
    for (int i = 0; i < s.b; ++i)
        if (at(register_behind(s, i)).word >= val::boxed) made[i] = take(register_behind(s, i));
    for (int i = 0; i < s.b; ++i)
        if (made[i]) owner(tal_items(to)[i]) = std::move(made[i]);
    to->word[1] = 0; // what it knew of the kinds of its items
    return true;
}
// One item that keeps the list apart is enough to build a general list directly. If there is none,
// or the list is long, q_collect has to decide what it becomes.
bool registers_of::collect_values(const step& s) {
    const int count = s.b;
    if (collects_values_over(s, *this, s.to)) return true;
    int i = 0;
    while (i < count && !keeps_apart(s, i)) ++i;
    if (i < count && count < long_texts)
        return keep(s.to, q_short_list(count, [&](int64_t k) { return take(register_behind(s, int(k))); }));
    return collects_any(s);
}
bool registers_of::collects_any(const step& s) {
    const int count = s.b;
    // These references keep the values alive while q_collect reads the bare pointers in all.
    ref items[most_collected];
    tal_t* all[most_collected];
    for (int i = 0; i < count; ++i) {
        items[i] = take(register_behind(s, i));
        if (items[i].failed()) return false;
        all[i] = items[i];
    }
    return keep(s.to, val(q_catch_full([&] { return q_collect(all, count); })));
}

// Gives a register a reference to a value that it only points to, so that the value outlives
// whatever holds it now.
void registers_of::keep_own(uint16_t offset) {
    const q_out x = get(at(offset));
    ref* const made = x.word >= val::boxed && !is_row(x) && !was_made(offset) ? holder(offset) : nullptr;
    if (made) *made = share(reinterpret_cast<tal_t*>(x.word)); // else it is a constant's or a local's
}

// x must bring its own reference, as keep takes it over. The arguments are copied first, since
// s.to may be one of their registers.
bool registers_of::answers(const step& s, uint16_t second, q_out x) {
    const q_out a = get(at(s.a)), b = get(at(second));
    return keep(s.to, x) && done_with(a, s.a, s.to) && done_with(b, second, s.to);
}

// What a word that looks at nothing but its arguments says: they stay where they are, and nobody needs a frame.
static q_out answer_looking(const called& word, const q_out& x, const q_out& y) {
    if (!word.looks || is_row(x) || is_row(y)) return {};
    const auto boxed = [](const q_out& a) { return a.word < val::boxed ? val(a).box() : ref(); };
    const auto value_of = [](const q_out& a, const ref& made) {
        return made ? made.get() : reinterpret_cast<tal_t*>(a.word);
    };
    // Plain arguments are boxed for the length of the call, and these two release the boxes
    // afterwards.
    const ref a = boxed(x), b = boxed(y);
    tal_t* args[] = {value_of(x, a), value_of(y, b)};
    return run::answer_looking(*word.node, args);
}

bool registers_of::word_itself(const step& s, const on_registers::called& word) {
    const q_out a = get(at(s.a));
    if (const q_out out = answer_looking(word, a, {}); out.word) return keep(s.to, out) && done_with(a, s.a, s.to);
    // From here on the word may look up variables, so the calls below become visible before it
    // runs.
    enter_frames();
    taken x(*this, s.a);
    tal_t* args[] = {x.value};
    return x.done = !x.value.failed() && keep(s.to, run::answer_alone(*word.node, args));
}

bool registers_of::pair_itself(const step& s, const on_registers::called& word) {
    if (const q_out out = answer_looking(word, at(s.a), at(s.b)); out.word) return answers(s, s.b, out);
    enter_frames();
    taken x(*this, s.a), y(*this, s.b);
    tal_t* args[] = {x.value, y.value};
    const bool made = !x.value.failed() && !y.value.failed();
    return x.done = y.done = made && keep(s.to, run::answer_alone(*word.node, args));
}

// A local or a constant keeps its value and the caller gets a further reference. A temporary gives
// its own away, so its register can't be relied on afterwards.
ref registers_of::take(uint16_t offset) {
    const q_out x = get(at(offset));
    if (x.word < val::boxed) return val(x).box();
    if (is_row(x)) return record_of(x);
    auto* value = reinterpret_cast<tal_t*>(x.word);
    return offset < code->first_temporary ? share(value) : lets_have(offset);
}

// Ends the call and passes its boxed result to the register that the caller waits for.
void registers_of::hand_over_own(uint16_t offset) {
    registers_of& caller = this[-1];
    const uint16_t to = caller.waits->to;
    const uintptr_t x = at(offset).word;
    // A temporary of the caller may point at a value without owning it, if the value was made in
    // the caller's place or isn't counted. The register of a local always has to own.
    const bool has_owner =
        to >= caller.code->first_temporary && ((marks & in_place && has_in_place(offset / int(sizeof(q_out)))) ||
                                               reinterpret_cast<tal_t*>(x)->attrs & TAL_ATTR_NOREF);
    if (has_owner) {
        end();
        return set(caller.at(to), x, 0);
    }
    // The reference is taken out before end, which releases what the registers still own.
    ref given = lets_have(offset);
    end();
    // Nobody uses the answer, so given releases it on return.
    if (to >= caller.code->first_temporary && caller.is_unused(*caller.waits)) return;
    if (caller.code->of_globals) caller.keep(to, std::move(given));
    else caller.own_value(to, std::move(given));
}

// A boxed word must come with a reference of its own, which passes to the register; whoever only
// points to a value has to share it first. A word of 0 means no answer and gives false.
bool registers_of::keep(uint16_t to, q_out given) {
    if (given.word >= val::boxed) return keep(to, ref(reinterpret_cast<tal_t*>(given.word)));
    return given.word && (set(at(to), given.word, given.payload), true);
}
bool registers_of::keep(uint16_t to, ref value) {
    if (value.failed()) return false;
    // Variables in code of globals lie below first_constant, and not every value may become one of
    // them there.
    if (code->of_globals && to < code->first_constant && !loop_globals::takes(value)) return false;
    // An atom that fits in a register is unpacked: a boxed long of 5 becomes {val::i64, 5}, and
    // its box is released on return. Everything else stays boxed and the register takes the
    // reference.
    const q_out x = look_at(value);
    if (x.word < val::boxed) set(at(to), x.word, x.payload);
    else own_value(to, std::move(value));
    return true;
}
} // namespace on_registers
