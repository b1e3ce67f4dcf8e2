// Functions and loops run on registers wherever their nodes can become steps, as
//
//   while[i<n;s+:v i;i+:1]          jump 4 | t:v i | s:s+t | i:i+1 | when i<n to 1
//
// Registers hold arguments and locals without atoms, then constants, then what is computed on the way. A function that
// calls another is a step as well: the registers of the one called lie behind its own, and neither has a frame until
// somebody may look at it.
//
// A step that meets anything but the usual goes aside: the locals get their values back, the node of the whole statement
// or condition runs, and the next step goes on from what it left. So errors, traces and all other values are the nodes'
// matter, and no step does what may not be done twice. A statement that calls functions can't begin anew: there, the node
// of the step runs alone.
//
//   translation.h, translate_*.cpp   make steps of nodes
//   steps.cpp                        puts them where the nodes are
//   run_steps.cpp                    runs them: numbers and items
//   registers.h, registers.cpp       what steps do that meet other values
//   register_changes.cpp             and those that change them where they lie
//   rounds.h, iterated.cpp           `f/x`, `f each x`: what comes between the calls of f, which are steps like any
//   brief_texts.h                    expressions of texts, at once instead of one step after the other
//   number_rounds.h                  the same for a few numbers and nothing but arithmetic, which needs no steps
//   inner_calls.cpp                  projections and compositions, whose functions are entered, too
//   guarded_calls.cpp                functions whose errors go to a handler
//   function_values.h, computed.h    call what has no steps, and run one node whose operands are there
//   aside.cpp                        back to the nodes, and on
//   global_loop.h, global_loop.cpp   loops that stand in no function
#pragma once

#include "qlang/run/nodes.h"
#include "qlang/run/whole_numbers.h"

namespace on_registers {

constexpr int most_locals = 32, most_constants = 32, most_temporary = 16; // few, since each call has its own
constexpr int most_collected = 16;                                        // items of a list that is made
constexpr int most_levels = 4;                                            // indexes of a value
constexpr int first_constant = most_locals, first_temporary = first_constant + most_constants;
constexpr int registers = first_temporary + most_temporary;
constexpr int room_for_rounds = 368; // bytes behind the registers of a function with iterators

// Some of the locals. Functions with more than that many have no steps.
struct slot_set {
    uint32_t bits = 0;

    void add(int slot) {
        if (unsigned(slot) < most_locals) bits |= uint32_t(1) << slot;
    }
    bool has(int slot) const { return unsigned(slot) < most_locals && bits >> slot & 1; } // -1 is none
    int size() const { return std::popcount(bits); }
    int end_slot() const { return std::bit_width(bits); } // behind the last one

    struct iterator {
        uint32_t left;
        int operator*() const { return std::countr_zero(left); }
        iterator& operator++() { return left &= left - 1, *this; }
        bool operator==(const iterator&) const = default;
    };
    iterator begin() const { return {bits}; }
    static iterator end() { return {0}; }
};

enum step_kind : uint16_t {
    aside,    // always
    jump,     // to `to`
    numbers,  // to `to` when a and b are longs, floats or booleans
    is_data,  // to `to` when a is a list, vector, dictionary or table
    move,     // to: a
    global,   // to: the variable of call b
    space,    // the same for a namespace that the next step only looks into
    item,     // to: a b
    nth,      // to: item b of a, where b is the number itself
    nth_row,  // the same as `row`
    part,     // to: a b, where a is no local
    cell,     // to: a[b;c], with c in the step behind
    row,      // to: row b of table a, which stays in the table
    field,    // to: a b, where a may be such a row
    store,    // a[b]: to
    set_name, // the same where b is a constant name
    field_is, // the same for a field of a, which may be a row
    put,      // a[b;c]: to
    amend,    // a[b] op: to, with op in the step behind
    field_op, // the same for such a field
    alter,    // a[b;c] op: to, with c and op there
    put_all,  // a[;b]: to
    own_item, // to: the item b of a, which is there and may have another one in its place soon
    put_back, // a[b]: to, which a function has made of that item; a and the number of the call are in the step behind,
              // as a was when the function was called
    inner,    // to: the item b of a, which the next step changes where it lies
    lengthen, // a[b],:to
    add_to,   // a[b]:a[b],enlist to
    enter,    // a,:(enlist b)!enlist to, and on at the step that the one behind names; goes on behind that where
              // the dictionary has to be made
    insert,   // to,:enlist a!(..), a record of b registers, two in each step behind, and on at the step that the last
              // one of these names; goes on behind that where the record has to be made
              // A mark in that last one says that there was no enlist: then `to` has to be a table.
    put_record, // t[to]: a!(..), where t is a global and a table, likewise. Before that one stands the `outside` that does it
                // with the record.
    table,    // to: flip a!(..), a table of b registers as its columns, likewise
    push,     // to,:a
    add_one,  // to,:enlist a
    upserted, // to: to upsert a
    drop,     // to: a _ to, or with a b to _ a
    word,     // to: f a, with f in call b
    by_name,  // the same for a word that is written in q, as `all` is: what its name means now may have a quick way
    make,     // as `word`, for one that makes short vectors
    length,   // to: count a, or as `word` does
    head,     // to: first a, or as `word` does
    keys,     // to: key a, borrowed, or as `word` does
    attempt,  // to: what the call of the step behind answers for a and b, and on at the step that the one behind that
              // names; goes on behind that where it answers nothing
    folded,   // the same for f a op b, which goes on there with numbers, too
    pair,     // to: f[a;b], with the number of the call in the step behind
    make_of_two, // as `pair`, for one that makes short vectors
    same,        // for the word `~`
    number_of,   // for "j"$b
    bucket,      // for a xbar b
    join,        // and for `,`
    of_two, // to: a[(b;c)], with c in the step behind, and on at the one that this names; goes on behind that where the
            // two have to be made a list
    has_two, // to: (b;c) in key a, likewise
    cell_of_two, // to: a[(b;c);d] of a keyed table, with c and d in the step behind, likewise; the third step has the number
                 // of a call that names the table, which may be a global, and in `to` a register for the cell's place
    change_found, // the cell whose place b has, where that was found: to, or with a verb, with the number of the call in the
                  // step behind; goes on behind the `change_of_two` that follows
    change_of_two, // a[(b;c);d]: to, or with a verb, with c, d and the number of the call there, and on behind the four steps
                   // after that; goes on with those where it has to be done properly
    one_key,       // nothing where a is a vector as all keys of b are, and `to` is an atom; else aside
    among,         // to: a in b,c, with c and the number of the call in the step behind
    has,           // to: a in key b, with the number of the call in the step behind
    fused,   // to: what two or three words make of a and b at once, with a third value and the call in the step behind
    at_once, // to: what an expression of texts answers (brief_texts.h), and on at the step that the one behind names;
             // goes on behind that for what takes longer
    collect, // to: a list of b registers, two in each step behind
    answer,  // the same for a function's answer, with `leave` behind that
    rebuild, // a has registers for some of its items, one in each step behind, and on at the step that the one behind these
             // names; goes on behind that where a is no such list, or somebody else's
    row_of_answers, // a function's answer is a!(..), a record of b registers, two in each step behind, and an iterator may
                    // put it into a table; goes on behind them where it has to be made
    chain, // to: b registers joined by `,`, two in each step behind, the first of which has the number of the call
    // to: what a function answers for its arguments (`arguments_of`), and on a steps behind. The next step has the call's
    // number, and those behind it the registers, two in each. The lowest bit of its `a` says that nothing needs `to` any
    // more, where that is an argument, too, and the others how far away `called` lies. The function is a global, here
    call,
    call_itself,
    call_held,  // one that the register holds which `to` names there
    call_field, // as call_held, but there may be a row in that register
    call_row,   // as call_held, but a row of a table there stays in it
    call_word, // as call_held, of a word that mostly answers at once, though it may call something or change a variable
    guarded,   // to: what a function answers for all arguments but the last, or the handler there for its error
    ask,       // to: what a query answers for the arguments that are no constants, as call
    iterate,   // to: what an iterator makes of a function for b registers; the steps behind are those of a call
    as_calls,  // a statement that had found a function in the place of data: it runs as calls from then on
    outside,   // a global: to, at the indexes a and b where it has any; the step behind has the number of the call, and
               // in `to` the register for its answer, where that is used
    leave,     // the function, with a
    signals,   // an error with the text a
    own,       // a owns its value, as what is called next may change where that lies
    turns,     // to: a as a number of turns
    again,     // to `to` while a is not 0 yet
    holds,     // to `to` when a is true
    fails,
    skips,   // to `to` when a is true; `holds` is for loops, which look whether somebody wants to stop them
    missing, // to `to` when a is null
    present,
    added_product,        // to: a*b, and the step behind it, which adds that to something, where all are floats
    verbs,                // to: a op b, by tal_op
    holding = verbs + 18, // to `to` when a op b, from tal_op::eq on
    failing = holding + 6,
    counting = failing + 6,     // to: a + b, where b is a constant, and then the step behind, which is of `holding`
    also = counting + 6,        // to: to and a op b
    or_else = also + 6,         // to: to or a op b
    by_number = or_else + 6,    // to: a op b, up to tal_op::mod, where b is the number itself and no register
    leave_long = by_number + 6, // the function, with such a number, or a boolean
    leave_truth,
    unlike, // to `to` when not a op b, with such a number
    all_steps = unlike + 6,
};
static_assert(int(tal_op::mod) == 5 && int(tal_op::fill) == 17 && int(tal_op::ge) - int(tal_op::eq) == 5);

// Registers stand here by their place in bytes, and other steps by how far away they are. In a step behind another, b is a
// number and none of them.
struct step {
    uint16_t op, to, a, b;
};

constexpr bool calls_word(int op) { return op >= word && op <= keys; } // with one argument
constexpr bool calls_pair(int op) { return op >= pair && op <= join; } // with two

// The i-th register of those that stand in the steps behind one.
inline uint16_t register_behind(const step& s, int i) { return i % 2 ? (&s)[1 + i / 2].a : (&s)[1 + i / 2].to; }

// Of a `rebuild`: how many items the list has, and how many of these change. Each of those has a step behind: which one it is,
// and whether the register's value goes behind what it has.
constexpr int most_rebuilt = 6, item_grows = 8;
inline int items_of_rebuilt(const step& s) { return s.b & 15; }
inline int rebuilt_of(const step& s) { return s.b >> 4; }
inline int place_of_rebuilt(const step& behind) { return behind.b & 7; }

// How many a call gives, and a bit for each that lies in a temporary register. Of these the ones that `may_be_rows` are
// items of a local that stay where they are, unless that is a table.
inline int arguments_of(const step& call) { return call.b & 15; }
inline int may_be_rows(const step& call) { return call.b >> 4 & 15; }
inline int temporary_arguments(const step& call) { return call.b >> 8; }

inline int64_t number_in(const step& s) { return int16_t(s.b); } // from `by_number` on
// Whether it has the step to go on with in `to`, and no register.
inline bool has_jump(const step& s) {
    const bool compares = (s.op >= holding && s.op < counting) || s.op >= unlike;
    return s.op == jump || s.op == numbers || s.op == is_data || s.op == again || s.op == holds || s.op == fails ||
           s.op == skips || s.op == missing || s.op == present || compares;
}
class registers_of;

// What a step calls, or the variable that it reads.
struct called {
    const q_node* node;
    q_quick_word word = nullptr;
    union {
        q_quick_pair pair = nullptr;
        const q_node* head; // of a call; of an iterator, its function
        const struct brief_texts* brief;
    };
    union {
        q_short_maker make = nullptr;
        q_quick_pair of_two; // of a call, where the word takes two arguments
    };
    // The steps that it entered last, and most likely will again: they can be looked at before those are found.
    mutable const struct step_code* last = nullptr;
    bool looks = false;     // the word looks at nothing but its arguments
    bool keeps_row = false; // a query may answer a row that stays in its table
    bool enlists = false;   // of a global: `x,:enlist y` or `x[enlist y]:z`, where y itself is at hand
    bool (*fused)(registers_of&, const step&) = nullptr; // false where the step has to go aside
    q_iter_id iter = Q_NO_ITER;
    tal_t* whole = nullptr;       // the constant that an iterator has made
    const q_node* part = nullptr; // where an iterator or a trap has `f[;y]`: arguments for that come first
    uint8_t held = 0;             // which they are of those that f takes
    bool razed = false;           // of an iterator: what it answers
    // An argument that is an item of a local, and the place there: nobody asks for it any more. -1 for none.
    int8_t given_item = -1, given_from = -1, given_place = -1;
};

// Where a step goes on after it went aside.
struct point {
    const q_node* node;
    const q_node* loop = nullptr; // the node is its condition
    uint16_t yes = 0, no = 0;     // `no`: behind a condition that fails
    bool condition = false;
    int16_t changed = -1;           // a local that the statement changes before its end, from step `since` on
    uint16_t before = 0, since = 0; // the register that has what it was
    // It may call functions, so that it can't begin anew: a step that goes aside does its own work there, and no other.
    bool calls = false;
    bool puts_off = false;                 // it does something later than its node would, which may fail
    bool answers = false;                  // its value is the function's
    bool finds = false;                    // the statement behind this condition needs the place that it has found
    uint16_t next = 0;                     // the statement of the function behind this one; 0 behind the last
    uint16_t first = 0, calls_instead = 0; // its first step, and that of the same statement as calls; 0 without any
    uint8_t temporary = 0;                 // registers in use before it
};

struct step_code {
    step* steps;                  // right behind this, where it is a function's; only `as_calls` is ever written
    int count;                    // one more behind them ends it
    const uint16_t* point_of;     // by step
    const q_node* const* node_of; // by step, what it does
    const point* points;
    const called* calls;
    const q_out* initial;    // of registers: locals of a function that are no arguments, and constants
    slot_set used, assigned; // locals
    int initial_count;
    uint16_t first_initial, first_constant, first_temporary, end; // of the registers, in bytes
    uint16_t behind;                                              // where those of a function that is called begin
    uint32_t takes_rows;    // arguments, by bit, that may be rows which stay in their table
    uint32_t changes_rows;  // those that may be if nobody else holds that table, as their fields change
    uint8_t changes;        // a bit for each argument that a step changes
    uint8_t rebuilds;       // the same for those that may become the answer
    uint8_t wants;          // both
    bool of_globals;        // which the locals are
    bool may_call;          // functions, which may ask for the locals by name
    mutable bool given_up;  // it went aside too often
    const q_code* function; // that it is the whole of
    mutable int asides;     // of a function, so far

    void give_up() const {
        given_up = true;
        if (function) function->on_registers = nullptr;
    }
};

constexpr size_t call_width = sizeof(called) / sizeof(step);
static_assert(sizeof(called) % sizeof(step) == 0 && sizeof(step_code) % sizeof(step) == 0);
// What a call looks up by comparison only has to be known before the calls in there, so it is as near as can be.
inline const step* first_step(const step_code& function) { return reinterpret_cast<const step*>(&function + 1); }
inline const called& call_at(const step* call) { return *reinterpret_cast<const called*>(call + (call[1].a >> 1)); }

// A loop of a lambda. Most run as part of a function's steps. Only those that run as nodes need steps of their own, which
// are made then.
struct number_loop : q_node {
    q_run_fn plain = nullptr;
    const q_function_slots* functions = nullptr;
    mutable const step_code* code = nullptr;
    mutable bool looked_at = false;

    const step_code* steps(tal_t* lambda, tal_t* const* locals) const; // of the lambda that it stands in; null for none
};

// A loop that stands in no function (global_loop.h).
struct global_loop : q_node {
    q_run_fn plain = nullptr;
    tal_t* const* trees = nullptr;       // which its kids were made of
    std::span<const lowered_part> parts; // all that is in it
    mutable int64_t turns = 0;           // that ran as nodes
    mutable bool looked_at = false;
    mutable const step_code* code = nullptr;
    mutable std::span<const int64_t> names; // of the globals that are its locals, by slot

    // With these globals as locals, the turns that are left behind them, and where their values lie; null for none.
    const step_code* steps(std::span<const int64_t> names, std::span<tal_t** const> places) const;
};

// Functions that see no variables but their own and those that stand still, and change none, nor do those that they call. A
// loop may call them while it has globals in registers. What a statement calls last may also change a value that the loop
// does not name, since nothing behind that can make the statement begin anew.
struct computing_functions {
    std::span<tal_t** const> moving; // where the globals of the loop lie
    bool is_last = false;
    int count = 0;
    const tal_t* known[16];

    bool take(const tal_t* f);                  // whether it is one
    bool take_all(const step_code& loop) const; // that the loop calls by name

private:
    bool takes(const step_code& code, int i);
    bool changes_other(const q_node& assignment) const;
};

inline q_run_fn plain_run(const q_node& n) {
    return n.run == run::number_loop ? static_cast<const number_loop&>(n).plain : n.run;
}

} // namespace on_registers
