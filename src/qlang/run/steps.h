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
//   step_kinds.inc                   which ones there are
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
#define STEP(name)        name,
#define VERBS(name)       name, last_##name = name + 17,
#define COMPARISONS(name) name, last_##name = name + 5,
#define ARITHMETIC(name)  name, last_##name = name + 5,
#include "qlang/run/step_kinds.inc"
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
inline uint16_t register_behind(const step& s, int i) {
    const step& behind = (&s)[1 + (i >> 1)];
    return i & 1 ? behind.a : behind.to;
}

template <class F> // all of them, where the step has their number
[[gnu::always_inline]] inline void each_register_behind(const step& s, F&& f) {
    const step* behind = &s + 1;
    for (int left = s.b; left > 0; left -= 2, ++behind) {
        f(behind->to);
        if (left > 1) f(behind->a);
    }
}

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
    uint8_t handed_on = 0;  // in `m:f[m;i]`, a bit for the argument that is the local which gets the answer
    bool (*fused)(registers_of&, const step&) = nullptr; // false where the step has to go aside
    q_iter_id iter = Q_NO_ITER;
    tal_t* whole = nullptr;       // the constant that an iterator has made
    const q_node* part = nullptr; // where an iterator or a trap has `f[;y]`: arguments for that come first
    uint8_t held = 0;             // which they are of those that f takes
    bool razed = false;           // of an iterator: what it answers
    // An argument that is an item of a local, and the place there: nobody asks for it any more. -1 for none.
    int8_t given_item = -1, given_from = -1, given_place = -1;
    // Of `x[i]:f[x i;y]` and `x[p i]:f[x p i;y]`: the argument whose place gets the answer, the local x, and p. -1 for none.
    int8_t replaced = -1, replaced_in = -1, replaced_by = -1;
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
    uint32_t rooms;         // registers for what is computed, by their bits in `registers_of::marks`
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
    bool take_each(const q_node& f);            // that an iterator calls, or a word that does nothing else either
    bool take_all(const step_code& loop) const; // that the loop calls by name

private:
    bool takes(const step_code& code, int i);
    bool changes_other(const q_node& assignment) const;
};

inline q_run_fn plain_run(const q_node& n) {
    return n.run == run::number_loop ? static_cast<const number_loop&>(n).plain : n.run;
}

} // namespace on_registers
