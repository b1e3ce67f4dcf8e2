// The registers of a loop or function while its steps run, and what a step does that meets more than numbers.
//
// They lie on a stack of each thread, those of a called function behind its caller's:
//
//   locals | constants | temporary ones || locals | constants | ...
//
// A second stack, place by place beside the first, owns what registers hold of vectors and texts: the values of a
// function's locals, and what was made for a temporary register until the step that uses it is done. A loop within a
// function that runs as nodes finds its locals in that one's frame. What nobody uses is empty there, so that a function
// of numbers has nothing to clear and nothing to release.
#pragma once

#include "qlang/run/debugger.h"
#include "qlang/run/global_loop.h"
#include "qlang/run/lambda.h"
#include "qlang/run/protected_call.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"
#include "qlang/values/bare_arguments.h"
#include "qlang/values/unnamed_values.h"

class q_rounds;

namespace on_registers {

// In two halves, as it was written: a load of both at once would have to wait for both stores (CMakeLists.txt).
[[gnu::always_inline]] inline void set(q_out& to, uintptr_t word, int64_t payload) {
    to.word = word;
    to.payload = payload;
}
[[gnu::always_inline]] inline q_out get(const q_out& from) {
    q_out x;
    set(x, from.word, from.payload);
    return x;
}

class alignas(64) registers_of : public q_unnamed_values { // one line of the cache
public:
    q_out* r;
    const step_code* code;
    union {
        tal_t* lambda;
        loop_globals* globals; // of a loop that stands in no function
    };
    const step* waits; // the call that it waits for
    enum : uint32_t {
        called = 1,        // by a step, and not from outside
        framed = 2,        // it has a frame
        owns = 4,          // there are values beside its registers
        gives_up = 8,      // too much has gone aside
        holds_code = 16,   // it keeps the function alive, which nobody else does
        in_rounds = 32,    // an iterator calls it again
        has_rounds = 64,   // there is such an iterator behind its registers
        in_place = 128,    // an argument is a list within one of the caller's, and may change there (`lends_item`)
        guarded = 256,     // its caller has a handler for its error
        owns_far = 512,    // there are values beside registers that have no bit of their own
        first_owned = 1024 // the first one's own bit
    };
    static constexpr int near_owned = 22;                   // registers that have a bit of their own
    static constexpr uint32_t owned_from(uint16_t offset) { // the bits of the registers from there on
        const int first = offset / int(sizeof(q_out));
        return first < near_owned ? ~uint32_t(0) / first_owned * first_owned << first : 0;
    }
    uint32_t marks;
    int32_t asides;
    union {
        tal_t** slots; // the locals of a loop's function
        int64_t scope; // of a function's caller, once there is a frame
    };
    static constinit thread_local q_out answer; // the error, or the function's answer

    bool is(uint32_t mark) const { return __builtin_expect(marks & mark, 0); }

    // For a call from `last`, which has seen that there may be one more.
    [[gnu::always_inline]] static registers_of* behind(registers_of* last, const step_code& code) {
        return behind(last, code, last->r_behind());
    }
    q_out* r_behind() const { return reinterpret_cast<q_out*>(reinterpret_cast<char*>(r) + code->behind); }
    [[gnu::always_inline]] static registers_of* behind(registers_of* last, const step_code& code, q_out* r) {
        registers_of* made = last + 1;
        const uint32_t rooms = made <= stack.last_room ? made->rooms_for(code, r) : 0;
        made->r = r;
        made->code = &code;
        made->marks = called | rooms;
        made->asides = 0;
        made->asked = false;
        if (code.initial_count) {
            auto* to = reinterpret_cast<q_out*>(reinterpret_cast<char*>(r) + code.first_initial);
            // Two at a time, as there is always one more to read, and nothing yet behind them.
            for (const q_out *x = code.initial, *end = x + code.initial_count; x < end; x += 2, to += 2)
                to[0] = x[0], to[1] = x[1];
        }
        return stack.top = made;
    }
    bool may_call() const { return this < stack.deepest && !tal_interrupted(); }
    // A short vector that a call made for the next step or call, as `1_x` in f[1_x], stays in its register when it ends: the
    // next call there writes over it. The register is as good as empty, but for its bit in `marks`. The vectors go before
    // another function needs the places, and when all steps have ended.
    uint32_t rooms_for(const step_code& next, const q_out* at) {
        const uint32_t left = marks & ~uint32_t(first_owned - 1);
        const bool others_fit = this == stack.last_room || uintptr_t(this[1].r) == uintptr_t(at) + next.behind;
        return __builtin_expect(r == at && !(left & ~next.rooms) && others_fit, 1) ? left : (clear_rooms(this), 0);
    }
    static void clear_rooms(registers_of* first);
    // From outside. Null where there is no room for all the calls that may follow: everything can run as nodes, too.
    static registers_of* begin(const step_code& code) {
        if (__builtin_expect(stack.top >= stack.last, 0) && (stack.top || !grow())) return nullptr;
        registers_of* made = behind(stack.top, code);
        made->marks ^= called | framed;
        return made;
    }
    // The last one that may be called before there are too many frames. Answers what it was for the steps outside.
    static const registers_of* set_deepest(const registers_of* x) { return std::exchange(stack.deepest, x); }
    const registers_of* deepest_from_here() const { return this + (q_frame_limit - q_frame_depth()); }
    void end() {
        if (marks & (owns | has_rounds | guarded | holds_code)) return end_of_values();
        stack.top = this - 1;
    }
    // Whether there is nothing to look after but values: no frame, and nobody has asked for the caller's locals.
    bool is_bare_call() const { return (marks & (called | framed | in_rounds | guarded)) == called && !this[-1].asked; }
    // The same, or a handler waits, which has nothing to hear of.
    bool is_quiet_call() const {
        return (marks & (called | framed | in_rounds)) == called && !this[-1].asked && !tal_interrupted();
    }
    static registers_of* innermost() { return stack.top; }

    // A call has a frame only when somebody may look at it: before anything else than steps runs.
    void enter_frames() {
        if (!(marks & framed)) enter_frames_before();
    }
    void leave_frame() {
        q_env_scope_now = scope;
        --q_frames.depth;
    }
    void enter_frame();
    static const q_names_for_values by_slot;
    static ref read_by_name(q_unnamed_values& values, int slot);
    static q_out read_local(void* self, int slot); // borrowed
    static tal_t** name_all(q_unnamed_values& values) {
        auto& self = static_cast<registers_of&>(values);
        for (registers_of* one = stack.top; one > &self; --one) one->own_arguments(); // what they have may change
        if (!self.asked) val unused = self.write();
        return self.locals();
    }
    tal_t** as_frame() { return reinterpret_cast<tal_t**>(static_cast<q_unnamed_values*>(this)); }
    tal_t* variable(const q_node& name) {
        if (__builtin_expect(name.cell.epoch == q_env_epoch, 1)) return *name.cell.slot;
        return enter_frames(), q_env_cell_look(&name.cell, name.name);
    }

    bool reads_entry(const step& s); // `d.x` of a global dictionary, which has no place of its own

    // An argument; it is consumed.
    [[gnu::always_inline]] void give(int slot, q_out x) {
        if (x.word >= val::boxed) owners()[slot] = reinterpret_cast<tal_t*>(x.word), owns_at(slot), x = look_at(x);
        set(r[slot], x.word, x.payload);
    }
    void read() { // what the locals hold
        asked = false;
        if (code->of_globals) return globals->read(*code, r);
        tal_t** const all = locals();
        for (int slot : code->used) r[slot] = look_at(all[slot]);
        if (!code->function) return;
        for (int slot = 0; slot < code->function->slots; ++slot) // a query may have assigned what only queries read
            if (!code->used.has(slot) && all[slot]) r[slot] = look_at(all[slot]);
    }
    val write(); // into the locals: an error when memory ends

    // The rest is for steps that meet values. Each answers false where it has to go aside, and nothing has changed.

    bool moves(const step& s);
    // An item that is a value itself.
    bool keeps_part(const step& s, q_out x);
    // The record of a row, which mostly takes the place of another.
    bool keeps_record(uint16_t to, const q_out& row);
    // The same for a cell. Several ones of a table's column have no place of their own.
    bool keeps_cells(const step& s, q_out x);
    // Items of a list at several places, or at one that is no plain number or not there.
    bool items(const step& s, const step* next = nullptr);
    [[gnu::noinline]] bool other_items(const step& s);     // where it is no row of a table
    bool moves_row(const step& s, const step* next) const; // in `t[i]:t j`, where no record is made of it
    bool nth(const step& s);                               // the same with the number that the step has itself
    bool few_items_at(const step& s, uint16_t list, uint16_t index);
    bool part(const step& s);
    bool verb(tal_op op, const step& s);
    bool verb_itself(tal_op op, const step& s);
    bool verb_beside(tal_op op, const step& s); // with the number that the step has itself
    // What a word answered for a and b, or has to answer yet. They are done with.
    bool word(const step& s, q_out x);
    bool pair(const step& s, q_out x);
    ref* room_at(uint16_t to) { // what an answer may be written over; null where others have to hear of it
        return code->of_globals && to < code->first_constant ? nullptr : &owner_of(to);
    }
    // A short vector. False leaves it to the two above.
    template <class F>
    bool makes(uint16_t to, F&& make);
    bool makes(const step& s, q_short_maker make, uint16_t second);
    // The quick way of a word that is written in q, if its name still means that.
    q_quick_word quick_by_name(const q_node& call) {
        if (!call.value && call.kids[0]->cell.epoch != q_env_epoch) enter_frames(); // it may have one in a namespace
        return run::quick_word_in_q(call);
    }
    bool at_once(const step& s); // an expression of texts; nothing has changed where it can't be
    bool tries(const step& s);   // where that is quick; nothing has changed where it is not
    // Where that is quick: false leaves it to `pair`.
    bool joins_few(const step& s);
    bool joins_lists(const step& s);
    int joins_all(const step& s); // `a,b,c`, with one vector for all; answers as `calls` does
    bool joins_behind(const step& s);
    // Fused words.
    static bool part_of_text(registers_of& all, const step& s) { return all.between(s); } // `a#b _ c`
    static bool repeated(registers_of& all, const step& s) { return all.repeats(s); }     // `raze a#enlist b`
    static bool paired(registers_of& all, const step& s);                                 // `count distinct a`
    static bool razes(registers_of& all, const step& s);                                  // `raze a`
    static bool puts_first(registers_of& all, const step& s);                             // `(enlist a),b`
    static bool column(registers_of& all, const step& s);                                 // `a[;b]`
    static bool part_asked(registers_of& all, const step& s);                             // `first a vs b`
    static bool at_path(registers_of& all, const step& s);                                // `a . b`
    static bool part_of_moment(registers_of& all, const step& s);                         // `d.mm`
    template <tal_op Op>
    static bool combines_bits(registers_of& all, const step& s); // `0b sv(0b vs a)<>0b vs b`, and such
    static bool inverts_bits(registers_of& all, const step& s);
    bool inserts(const step& s);               // `t,:enlist`a`b!(x;y)`, where the record need not be made
    bool gives_row(const step& s);             // likewise to an iterator
    bool puts_record(const step& s, int next); // `t[i]:`a`b!(x;y)`, likewise
    bool makes_table(const step& s);           // of columns that are vectors
    bool collect(const step& s);               // a list of registers
    bool collect_values(const step& s);
    [[gnu::noinline]] bool collects_any(const step& s);
    // Whether item i is a vector, or an atom of another kind than the first, so that all lie in a list.
    bool keeps_apart(const step& s, int i);
    // A function's answer of a few items, written over those that the caller's register had.
    bool answers_over(const step& s);

    // `(x[0]+y;x[1],y)` as the answer, with these items in x where that lies.
    bool rebuilds(const step& s);
    bool rebuilds(const step& s, tal_t* x); // several
    // A local's list that nobody else sees, so that it can change where it lies; null for all others.
    tal_t* list_to_change(int slot);
    // An item of such a list that has no other use: the function that is called may change it there.
    bool lends_item(const on_registers::called& site, const q_out& item);
    // In `x[i]:f[x i;y]` nobody sees the item any more that f has: it stays in its place while f changes what is in it. What
    // else f does with it takes it out of there first.
    bool stays_in_place(int slot) const;
    bool takes_out(int slot);
    bool has_in_place(int slot) const { // what the caller has lent so
        const auto is_lent = [slot](const on_registers::called& site) {
            return site.given_item == slot || site.replaced == slot;
        };
        return marks & in_place && !owners()[slot] && is_lent(this[-1].site_of(*this[-1].waits));
    }
    const on_registers::called& site_of(const step& call) const { return code->calls[(&call)[1].b]; }

    // `x,:y` and `x,:enlist y`
    bool push(const step& s, bool whole);

    bool upserts(const step& s); // `x:x upsert y`

    // `t[(a;b);`c]:y` and `t[(a;b);`c]+:y`, where t may be a global; the second knows the cell's place already.
    bool changes_under_two(const step& s);
    bool changes_found(const step& s);

    // `x[i],:y`, and `x[i]:x[i],y`, where the statement has no verb
    bool lengthens(const step& s);
    static bool grow_item(tal_t* x, const q_out& i, const q_out& y, const q_node& node);
    bool adds_to(const step& s);       // `x[i]:x[i],enlist y`
    bool stores_column(const step& s); // `x[;j]:y` of vectors

    // `x:@[x;i;f]`: the item that f is given, and what f has answered in its place. False where that fails.
    bool takes_item(const step& s);
    bool puts_back(const step& s);

    bool drop(const step& s);
    // Whether a local has become its own that was shared so far: what is stored there can be tried again.
    bool copies(uint16_t offset);
    bool copies_part(uint16_t offset, const q_out& index); // the same for an item of one that is its own
    bool opens(const step& s);                             // such an item, to be changed

    [[gnu::always_inline]] bool was_made(uint16_t offset) const {
        const tal_t* made = offset < code->first_temporary ? nullptr : owners()[offset / sizeof(q_out)];
        return made && !is_room(made);
    }

    // Adds an entry under a key that is new, for the node of this step.
    auto adds_at(const step* now) {
        return [this, now](tal_t* dict, const q_out& key, const q_out& y) {
            return add_entry_of(*code->node_of[index_of(*now)], dict, key, y);
        };
    }

    // ---- calls ----

    q_rounds& rounds() const { // of an iterator whose function is called
        return *reinterpret_cast<q_rounds*>(reinterpret_cast<char*>(r) + code->end);
    }
    // Whether the next round can begin in these registers at once, and that.
    bool is_plain_round() const {
        constexpr uint32_t others = framed | gives_up | holds_code | has_rounds | owns_far;
        return (marks & (called | in_rounds | others)) == (called | in_rounds);
    }
    void begin_plain_round() {
        if (marks & owns) marks = called | in_rounds | let_go_but_rooms();
        clear_locals();
    }
    void clear_locals() { // that are no arguments, as they are before a call
        q_out* to = &at(code->first_initial);
        for (const q_out* x = code->initial; to < &at(code->first_constant); ++x, ++to) set(*to, x->word, x->payload);
    }
    void keep_own(uint16_t offset);                 // a value that is only borrowed so far
    ref take(uint16_t offset);                      // what a register has, owned: what was made for it is given away
    q_out given(const step& call, uint16_t offset); // an argument that is no number
    bool has_rows(int some) const {                 // among these arguments, a bit for each
        for (; some; some &= some - 1)
            if (is_row(r[std::countr_zero(unsigned(some))])) return true;
        return false;
    }
    // When all have been copied: those, a bit for each, that this call needs for itself, or that nothing else keeps.
    void takes_arguments(int some);
    [[gnu::noinline]] void takes_others(int some); // than one that was made for this call and is only looked at
    [[gnu::noinline]] void takes_all(int some);
    void looks_at_item(int i); // an argument that is one of the caller's
    void shares(int i) {       // with the caller
        if (stays_in_place(i)) return void(marks |= in_place);
        tal_retain(reinterpret_cast<tal_t*>(r[i].word));
        owners()[i] = reinterpret_cast<tal_t*>(r[i].word);
        owns_at(i);
    }
    bool stays_room(const step& call, int i) const;
    // In `d:f[d;i]` the caller has no use for d until f has answered. A dictionary of which f changes nothing but entries
    // stays there; whatever else f does with it takes it over first.
    bool is_lent_for_change(int i) const {
        if (marks & in_rounds || !(marks & called) || !(code->changes >> i & 1))
            return false; // else no step waits for it
        const registers_of& caller = this[-1];
        const step& call = *caller.waits;
        return caller.site_of(call).handed_on >> i & 1 && r[i].word >= val::boxed &&
               uintptr_t(caller.locals()[call.to / sizeof(q_out)]) == r[i].word && !q_dbg_may_suspend(); // it is no row
    }
    bool changes_lent(int one) const { // a bit for that argument
        const int i = std::countr_zero(unsigned(one));
        return !(code->rebuilds & one) && is_lent_for_change(i);
    }
    bool takes_local(int i);
    q_out last_value(uint16_t offset); // the same where nothing needs the register any more
    // What a bare call answers, if it is no number, to the caller; the call ends.
    void hand_over(uint16_t offset) {
        registers_of& caller = this[-1];
        const uint16_t to = caller.waits->to;
        const uintptr_t x = at(offset).word;
        const bool is_there = to < caller.code->first_constant && !caller.code->of_globals &&
                              uintptr_t(caller.locals()[to / sizeof(q_out)]) == x;
        if (!is_there) return hand_over_own(offset);
        end();
        set(caller.at(to), x, 0);
    }
    void hand_over_own(uint16_t offset);
    void let_go_of(uint16_t offset) { *holder(offset) = ref(); } // what was made for a register
    bool counts(const step& s);                                  // a global, or a cell of one, which gets a number
    [[gnu::noinline]] bool changes_number(const step& s);        // the same where that is no counter
    bool changes_global(const step& s);                          // any; false where that fails
    // An assignment to a global, or to an item of one, whose value changes where it lies: what it answers, or nothing.
    static val changed_in_place(const q_node& n, const q_out& y, const q_out& i, const q_out& j, bool used);
    val adds_to_global(const q_node& n, uint16_t row); // `x,:enlist y`, likewise
    bool takes_part(const step& s, q_out x);           // `d k` with data where a function could be
    // A field of a row that has stayed in its table so far. False where it is none, and then there is a record, unless that
    // fails.
    bool takes_field(const step& s);
    bool makes_record(uint16_t offset); // of such a row; false where that fails
    // Begins what a projection or composition has in it, or what `@` or `.` calls; null where it has to be called properly.
    registers_of* enters_inner(const step& s, tal_t* f);
    registers_of* enters_projection(const step& s, tal_t* f);
    bool computes_projection(const step& s, const tal_t* f);
    bool computes_call(const step& s, const q_code& callee);
    registers_of* enters_composition(const step& s, tal_t* f);
    registers_of* enters_applied(const step& s, bool listed); // the second argument is a list of what it takes
    // The steps that the statement has for functions, where one stands in the place of data; 0 for all else.
    int begins_as_calls(const step& s);
    // What steps can't call at once. Both answer the step to go on with, or one of those below.
    int calls(const step& s, tal_t* f);
    bool amends_copy(const step& s);
    bool acts(const step& s);                         // a word that mostly answers at once, where it does
    bool answers_word(const step& s, const tal_t* f); // likewise, one that a register has
    bool calls_plainly(const step& s, tal_t* f);      // data at an index, and what needs no more
    int calls_in_parts(const step& s);                // `f[x]y`
    int iterates(const step& s);
    int iterates_over(const step& s, tal_t* f); // what takes more than to begin with few items
    int goes_way(const step& s, tal_t* next);   // the step to go on with, or 0
    bool takes_nothing(const step& s) const;
    int looks_at_each(const step& s, q_quick_word one, const tal_t* word);
    static bool puts_before_each(const tal_t* word, const q_out& x, const q_out& list); // `x,/:list`, where that lies
    int begins_each(const step& s, tal_t* f, const q_code& callee); // few items, mostly; `nowhere` for all else
    bool calls_for_only_item(const step& s, tal_t* f, const q_code& callee);
    int finds_nothing(const step& s);     // no items, for which no function is called
    bool begins_functions(const step& s); // `functions@\:x`
    bool begins_lists(const step& s);     // `f ./:x`
    // Takes the arguments for such a call. False, and they are there still, where it has to be made properly.
    bool begins_rounds(q_iter_id iter, tal_t* f, const q_code& callee, q_out* given, int n, unsigned holds = 0);
    int guards(const step& s); // `@[f;x;g]`
    // Such a call lies in the register that a step has for a number of its own, as none does while the call lasts.
    q_guard& guard() const {
        static_assert(sizeof(q_guard) <= sizeof(q_out));
        return *reinterpret_cast<q_guard*>(reinterpret_cast<char*>(r) + code->end - sizeof(q_out));
    }
    tal_t* function_of(const step& call);        // borrowed; null where it has to be asked for properly
    registers_of* enters_guarded(const step& s); // null where that has to be called properly
    int leaves_guard(q_out answer);              // the step to go on with, in the handler or behind the call
    int handles(ref error);
    // Memory has ended in what was called from there on: the innermost that has a handler for it, or null.
    static registers_of* in_guarded(const registers_of* first);
    struct outside {
        const int frames = q_frame_depth();
        const int64_t scope = q_env_scope_now;
        tal_t** const values = call_values.top;
    };
    static int without_memory(const registers_of* first, const outside& before); // it answers as `leaves_guard`
    int asks(const step& s);                                                     // a query
    int asks_properly(const step& s);
    // `f[;y]` as a value, with what is given first. That is consumed.
    static ref holds_some(const ref& f, const on_registers::called& what, q_out* given);
    int signals(const step& s);
    int goes_on(q_out answer); // with what this function has answered, which an iterator called
    int goes_on();             // the same where that has it
    int finds(const step& s);  // `a in b,c` and `a in key b`
    int takes_answer(const step& s, q_out given);

    // ---- aside (aside.cpp) ----
    //
    // All answer the step to go on with, or one of these.
    static constexpr int failed = -1, loop_turns = -2, left = -3, nowhere = -4;

    // The node of the statement or condition runs.
    int beside(const step* now, int64_t rounds);
    // The rest of a loop that is no good here, or shall stop.
    int without_steps(const step* now);
    // The rest of a loop of globals, where steps can't have one of them any more.
    int only_nodes(int next);
    int after_failure(const step* now); // of a function's statement

private:
    struct stacks {
        registers_of *top = nullptr, *last = nullptr; // `last`: steps may begin as long as the top is before it
        const registers_of* deepest = nullptr;        // it may not call any more
        registers_of* last_room = nullptr;            // behind that one no call has left anything
        uintptr_t beside = 0; // behind half the address of a register lies its owner, which has half the size
    };
    static constinit thread_local stacks stack;
    static bool grow();
    static bool takes_over(tal_t* function);

    tal_t** owners() const { return reinterpret_cast<tal_t**>(stack.beside + uintptr_t(r) / 2); }
    tal_t** locals() const { return code->function ? owners() : slots; } // null for a loop of globals
    void enter_frames_before();
    tal_t*& value_of(int slot) { return code->of_globals ? *globals->places[slot] : locals()[slot]; }
    void let_go(int first); // from this register on
    void end_of_values();
    uint32_t let_go_but_rooms(); // their marks
    void owns_at(int slot) { marks |= owns | (slot < near_owned ? uint32_t(first_owned) << slot : uint32_t(owns_far)); }
    void owns_none_at(int slot) {
        if (slot < near_owned) marks &= ~(uint32_t(first_owned) << slot);
        if (marks < owns_far) marks &= ~uint32_t(owns);
    }
    // Where a local's value lies, which may change there.
    tal_t*& local(int slot) {
        owns_at(slot);
        tal_t*& x = value_of(slot);
        if (!x && !takes_local(slot)) x = own(r[slot]);
        return x;
    }
    // A caller lends what it has in its own registers to a function that only looks at it: until that needs an owner.
    static tal_t* own(const q_out& lent) {
        return lent.word < val::boxed || is_row(lent) ? &q_empty_list
                                                      : share(reinterpret_cast<tal_t*>(lent.word)).detach();
    }
    void own_arguments() {
        if (code->function) // others have their function's
            for (int i = 0; i < code->function->params; ++i) local(i);
    }
    void restore(int slot, int from);

    // A step that does its own work as its node would, with what has been computed; the statement doesn't begin anew.
    int finish(const step& s);
    bool only_looks(const step& s) const;
    bool joins_for_query(const step& s, const q_node& word) const;
    const q_node* called_word(const step& s) const; // the call of a word that it makes; null for all else
    int assigns(const step& s, const q_node& n);
    int amends(const step& s, const q_node& n); // `x:@[x;i;+;y]`
    int branch(const step& s, const q_node& condition, val x);

    const q_out& at(uint16_t offset) const {
        return *reinterpret_cast<const q_out*>(reinterpret_cast<const uint8_t*>(r) + offset);
    }
    q_out& at(uint16_t offset) { return *reinterpret_cast<q_out*>(reinterpret_cast<uint8_t*>(r) + offset); }
    const point& point_at(const step* now) const { return code->points[code->point_of[now - code->steps]]; }
    int index_of(const step& s) const { return int(&s - code->steps); }
    // A call for what it does: its answer may be what a global has, which then would no longer be its own.
    bool is_unused(const step& call) const {
        const q_node* const node = code->calls[(&call)[1].b].node;
        return node && node->flags & Q_NODE_UNUSED;
    }
    // The same for the answer of this function, which such a step gives.
    bool answers_nobody(const step& s) const { return is_unused(s) || leaves_to_nobody((&s)[s.a], s.to); }
    bool leaves_to_nobody(const step& behind, uint16_t answer) const {
        if (behind.op != leave || behind.a != answer || (marks & (called | guarded)) != called) return false;
        const step& call = *this[-1].waits; // with an iterator that calls it but once, for nobody
        return marks & in_rounds ? this[-1].keeps_no_answers() : call.op == iterate || this[-1].is_unused(call);
    }
    // What an `outside` answers: its statement may have no use for that, nor the caller.
    bool is_asked_for(const step& outside) const {
        const step& behind = (&outside)[1];
        return !(code->calls[behind.b].node->flags & Q_NODE_UNUSED) && !leaves_to_nobody((&behind)[1], behind.to);
    }
    void works_on(const step& call) const { // what calls from outside has said so itself
        if (const q_node* const node = code->calls[(&call)[1].b].node) q_works(*node);
    }
    int fails_with(val why) { return answer = std::move(why), failed; }
    ref* holder(uint16_t offset) { // of a temporary register
        if (offset < code->first_temporary) return nullptr;
        owns_at(offset / int(sizeof(q_out)));
        return &owner(owners()[offset / sizeof(q_out)]);
    }
    ref& owner_of(uint16_t offset) { // of what a local or temporary register has
        return offset < code->first_constant ? owner(local(offset / sizeof(q_out))) : *holder(offset);
    }
    bool answers(const step& s, uint16_t second, q_out x);
    bool word_itself(const step& s, const on_registers::called& word);
    bool pair_itself(const step& s, const on_registers::called& word);

    // Few numbers, letters or names stay where they are, since the next round writes as many over them. So do few atoms of
    // several types, as in `t[(name;number);`c]`.
    static bool is_room(const tal_t* v) {
        constexpr uint64_t looked_at = tal_middle_without(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_SYM_WIDTH));
        if (v->type == TAL_TABLE) return v->rc == 1 && tal_table_nrows(v) <= few_items;
        if (v->type == TAL_LIST) {
            constexpr int64_t most = 3;
            const auto is_atom = [](const tal_t* x) { return x && x->type < 0; };
            return v->len <= most && (tal_middle(v) & looked_at) == tal_held_once &&
                   std::all_of(tal_items(v), tal_items(v) + v->len, is_atom);
        }
        constexpr unsigned types = 1u << TAL_F64 | 1u << TAL_I64 | 1u << TAL_CHARV | 1u << TAL_B8 | 1u << TAL_SYM;
        return v->len <= few_items && (tal_middle(v) & looked_at) == tal_held_once && v->type > 0 &&
               v->type <= TAL_TIME && types >> v->type & 1;
    }
    // Lets go what was made for the register that had x, when the answer has not taken its place.
    [[gnu::always_inline]] bool done_with(const q_out& x, uint16_t offset, uint16_t to) {
        const bool may_go = x.word >= val::boxed && offset >= code->first_temporary;
        if (may_go && (offset != to || at(to).word < val::boxed) && was_made(offset)) *holder(offset) = ref();
        return true;
    }

    class taken;
    bool keep(uint16_t to, q_out given);
    bool keep(uint16_t to, ref value);
    // One that is no number.
    [[gnu::always_inline]] void own_value(uint16_t to, ref value) {
        set(at(to), uintptr_t(value.get()), 0);
        owns_at(to / int(sizeof(q_out)));
        owner(place(to)) = std::move(value);
    }
    tal_t*& place(uint16_t offset) { // that owns the value of a register
        const int slot = offset / int(sizeof(q_out));
        return offset < code->first_constant ? value_of(slot) : owners()[slot];
    }
    // What a register has, where nothing needs it there any more.
    ref lets_have(uint16_t offset) {
        const int slot = offset / int(sizeof(q_out));
        auto* const value = reinterpret_cast<tal_t*>(at(offset).word);
        if (owners()[slot] != value) return share(value);
        owners()[slot] = nullptr;
        return owns_none_at(slot), ref(value);
    }
    val::kind kind_of_all(const step& s); // that are collected, where such a vector takes them as they are
    bool collects_over(const step& s, registers_of& where, uint16_t to);
    bool collects_values_over(const step& s, registers_of& where, uint16_t to);
    bool collects_others(const step& s, tal_t* to, unsigned others);

    // Whether a list has nothing but atoms and vectors, so that what gets its items stays a list.
    static bool holds_plain(const q_out& list) {
        auto* v = reinterpret_cast<tal_t*>(list.word);
        return v->type == TAL_STR ||
               (v->type == TAL_LIST && std::all_of(tal_items(v), tal_items(v) + v->len, is_plain));
    }

    // `x,:enlist y` where y is one item more whatever else x has, as a text or record behind others: the first item is a
    // vector, or a list that begins with an atom. False where that takes the general way.
    static bool add_row(tal_t*& x, ref& y);
    bool between(const step& s);
    bool repeats(const step& s);
    void end_rounds();
    bool keeps_no_answers() const;                               // of its iterator
    int next_round(const step& s, registers_of* last = nullptr); // of the same function
    void begin_again();
    int iterates_properly(const step& s, ref f, q_bare_arguments& all);
    bool joins(tal_t*& x, uint16_t offset, bool whole);
    bool grows(const step& s);
};

// What a register has, for who may still have to go aside: then it is there again.
class registers_of::taken {
public:
    taken(registers_of& all, uint16_t from) : value(all.take(from)), all(all), from(from) {}
    ~taken() {
        if (__builtin_expect(value && !done, 0)) put_back();
    }
    taken(const taken&) = delete;

    ref value;
    bool done = false;

private:
    registers_of& all;
    const uint16_t from;

    [[gnu::noinline]] void put_back() {
        ref* const made = all.holder(from);
        if (made && uintptr_t(value.get()) == all.at(from).word) *made = std::move(value);
    }
};

} // namespace on_registers
