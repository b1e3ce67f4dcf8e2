// How the nodes of a loop or function become steps: one walk over them, which says what each statement does to the
// registers. Statements (translate_statements.cpp) stand on assignments, and both on expressions.
#pragma once

#include <algorithm>
#include <vector>

#include "qlang/run/lambda.h"
#include "qlang/values/bare_arguments.h"
#include "qlang/values/word_row.h"

namespace on_registers {

class translation {
public:
    std::vector<step> steps;
    std::vector<uint16_t> point_of;
    std::vector<const q_node*> node_of;
    std::vector<point> points;
    std::vector<called> calls;
    std::vector<q_out> constants;
    slot_set used, assigned;
    std::vector<std::pair<int, int>> alike; // steps that jump to where another one does
    int count = 0;                          // of the steps before `add_calls`
    int most_used = first_temporary;        // behind the last register
    std::span<tal_t** const> globals;       // where they lie, if that is what the locals of a loop are
    const q_function_slots& functions;

    // `values` are those that the locals have now, where a loop is about to run.
    explicit translation(const q_function_slots& functions, tal_t* const* values = nullptr)
        : functions(functions), values(values) {
        constexpr size_t most_have = 32;
        steps.reserve(most_have), point_of.reserve(most_have), node_of.reserve(most_have);
        points.reserve(most_have / 4), calls.reserve(most_have / 4), constants.reserve(most_have / 4);
    }

    node_store* memory = nullptr; // of the nodes that steps stand on
    int own_rank = 0;             // of `.z.s`

    bool call_functions() const {
        return std::ranges::any_of(points, [](const point& p) { return p.calls; });
    }

    std::array<uint8_t, most_constants> needed_constants();

    // In steps: for them, an end and the calls.
    int64_t room() const { return int64_t(steps.size() + 1 + calls.size() * call_width); }

    bool loop(const q_node& n);
    bool turns_of(const q_node& n);

    bool function(const q_code& code);
    void take_arguments(int count) { // which have no names yet
        for (int i = 0; i < count; ++i) {
            if (!stays(i)) changed_arguments |= uint8_t(1 << i);
            if (rebuilt.has(i)) rebuilt_arguments |= uint8_t(1 << i);
        }
        for (int i = 0; i < count; ++i) target(i);
    }
    uint8_t changed_arguments = 0, rebuilt_arguments = 0; // a bit for each

    // Rows that can stay in their table: that of a local which the steps leave alone, or of a global just read. So can
    // those that are given as an argument of which only fields are asked for.
    void keep_rows(int arguments = 0);
    uint32_t rows_taken = 0, rows_changed = 0; // the second are those that the function changes and gives back

    // `x i` is taken for an item unless the text tells that x is a function. Such statements get other steps as well,
    // which call: whoever finds a function there begins the statement anew.
    void add_calls();

private:
    tal_t* const* const values;
    bool is_function = false;
    int temporary = first_temporary;
    int branching = 0;                // what is made now is not always run
    bool full = false;                // more registers would be needed
    bool takes_functions = false;     // for `add_calls`
    const q_node* data = nullptr;     // indexed there in any case
    const q_node* answered = nullptr; // what the function ends with: its locals have no other use behind that
    const q_node* razed = nullptr;    // what an iterator answers there
    slot_set rows;                    // locals that hold rows of tables
    bool rows_of_globals = false;
    void read_fields(); // of such rows
    void give_rows_from(size_t first);
    void give_rows(size_t call);
    slot_set whole, // locals that are used for more than their fields
        grows,      // that change where they lie
        rebuilt,    // that may become the answer, with other items
        fields,     // of which a field does
        given_back, // that the function answers
        read;       // that the statement has looked at so far

    bool stays(int slot) const { return !assigned.has(slot) && !grows.has(slot) && !fields.has(slot); }

    // `count x` is worked out before a loop whose condition asks for it, where the loop leaves x alone.
    struct measured {
        int slot, at; // the local, and the register that has its length
    };
    std::vector<measured> lengths;
    void measure(const q_node& condition, const q_node& loop);
    static bool counts_local(const q_node& n) {
        return inner_name(n) == "count" && n.kids[1]->kind == Q_RUN_LOCAL && run::is_repeatable(n);
    }

    // `i+:1` at the end of `while[i<n;...]` goes on with the condition by itself.
    void join_counter(int condition);

    uint16_t here() const { return uint16_t(steps.size()); }
    void begin(point p) { begin(p, p.node != p.loop && may_call(*p.node)); }
    void begin(point p, bool calls) {
        p.calls = takes_functions || calls;
        p.first = here();
        p.temporary = uint8_t(temporary);
        points.push_back(p);
        read = {};
        apart.slot = -1;
    }
    bool calling() const { return points.back().calls; }
    // Steps that were made since then, and by none of its parts, are the node's own.
    void done_by(const q_node& n, size_t first) {
        node_of.resize(steps.size());
        for (size_t i = first; i < steps.size(); ++i)
            if (!node_of[i]) node_of[i] = &n;
    }
    void forget(size_t first, size_t point) { // steps from there on, and points
        steps.resize(first);
        point_of.resize(first);
        node_of.resize(first);
        std::erase_if(alike, [first](const auto& pair) { return size_t(pair.first) >= first; });
        points.resize(point);
        found = {};
    }
    int emit(int op, int to = 0, int a = 0, int b = 0) {
        steps.push_back({uint16_t(op), uint16_t(to), uint16_t(a), uint16_t(b)});
        point_of.push_back(uint16_t(points.size() - 1));
        return int(steps.size()) - 1;
    }
    int new_register() {
        full |= temporary == registers;
        most_used = std::max(most_used, std::min(temporary + 1, registers));
        return full ? registers - 1 : temporary++;
    }
    int local(int slot) {
        full |= slot >= most_locals;
        used.add(slot);
        return slot;
    }
    int target(int slot) { return assigned.add(local(slot)), slot; }
    int constant(q_out x) {
        const auto same = [&x](const q_out& y) { return x.word == y.word && x.payload == y.payload; };
        const auto at = std::ranges::find_if(constants, same);
        const int place = first_constant + int(at - constants.begin());
        if (at != constants.end()) return place;
        full |= constants.size() == most_constants;
        if (!full) constants.push_back(x);
        return full ? first_constant : place;
    }
    int call_number(called x) { return calls.push_back(x), int(calls.size()) - 1; }
    int look(int slot) { return read.add(local(slot)), slot; }

    static std::string_view inner_name(const q_node& n) { // of a word with one argument
        const bool calls = n.count == 2 && n.kids && n.row && n.value && !(n.flags & ~Q_NODE_UNUSED);
        return calls && n.row->monadic.name && n.value == q_registry_row_value(n.row, 1) ? n.row->monadic.name : "";
    }
    void registers_behind(const int* from, int count) { // a step that takes so many
        for (int i = 0; i < count; i += 2) emit(aside, from[i], from[i + 1]);
    }
    static bool is_word(const q_node& n, std::string_view name) {
        return n.kind == Q_RUN_OTHER && n.row && n.row->is(name) && run::is_repeatable(n);
    }
    static bool is_false(const q_node& n) { return n.kind == Q_RUN_CONST && n.value->type == -TAL_B8 && !n.value->u8; }

    // ---- calls ----

    bool calls_any_word(const q_node& n) const; // a call that steps leave to the word
    bool calls_function(const q_node& n) const;
    bool holds_data(const q_node& head) const; // a local, before the loop and in it
    bool may_call(const q_node& n) const;
    // Whether nobody else looks at the globals of a loop while a part of it runs, or changes them.
    bool runs_alone(const q_node& n, bool is_last = false) const; // `is_last`: it is a whole statement
    bool of_globals() const { return !globals.empty(); }
    // What was read stays where it is until its step runs; what is called before that may change the variable.
    int kept(int x, const q_node* const* next, int count = 1);
    int called_function(const q_node& n, int want);
    void note_replaced(const q_node& call, called& what) const; // in `x[i]:f[x i;y]`
    int called_in_parts(const q_node& n, int want);             // `f[x]y`
    int protected_function(const q_node& n, int want);          // `@[f;x;g]`
    int queried(const q_node& n, int want);
    int function_at_hand(const q_node& head); // its register; 0 for what has a name
    int listed_function(const q_node& n);     // `f[i]` in `f[i][x]`
    bool as_calls_of(const point& p);
    // Expressions of texts that are tried at once, before the steps that do the same (translate_texts.cpp).
    static constexpr int nowhere = -2;
    class brief_nodes;
    bool tried = false; // they are a part of such a one
    template <class F>
    const brief_texts* brief(F&& nodes); // null where there are none, or few
    int tries(const brief_texts& all, const q_node& n, int to);
    int briefly(const q_node& n, int want); // as `expression`; `nowhere` for most
    bool function_briefly(const q_code& code);
    // `0b sv E`, where E is nothing but verbs on the bits of numbers (translate_bits.cpp).
    bool joins_bits(const q_node& n, std::vector<const q_node*>& numbers) const;
    bool has_bits(const q_node& n, std::vector<const q_node*>& numbers) const;
    const q_node* folded_bits(const q_node& n) const;
    int number_of_bits(const q_node& n, int want = -1,
                       std::vector<int>* failing = nullptr); // the jumps that go on there
    int tries_bits(const q_node& n, int want);
    bool in_vectors = false; // bits that numbers have failed to have
    // `x f/y`, `+/[x]`, `f each x`, where the function is at hand; no iterator for anything else.
    struct iteration {
        q_iter_id iter = Q_NO_ITER;
        const q_node* f = nullptr;
        const q_node* const* args = nullptr;
        int count = 0;
        tal_t* whole = nullptr;       // a constant
        const q_node* part = nullptr; // `f[;y]`, which holds arguments of f
    };
    iteration iteration_of(const q_node& n) const;
    iteration iterated(q_iter_id iter, const q_node& f, const q_node* const* args, int count) const;
    // `f[x]y`, where f takes both: no projection is made for that.
    iteration in_parts(const q_node& call) const {
        const q_node& head = *call.kids[0];
        const bool holds = head.kind == Q_RUN_OTHER && !(head.flags & ~Q_NODE_UNUSED) && head.count > 1;
        const iteration what = holds ? iterated(Q_NO_ITER, head, call.kids + 1, call.count - 1) : iteration{};
        return what.part ? what : iteration{};
    }
    bool lacks_some(const q_node& head, int given) const;
    static uint8_t add_held(const q_node& part, std::vector<const q_node*>& args); // a bit for each by its place
    int iterates(const q_node& n, const iteration& what, int want);
    static q_quick_word quick_fold(const iteration& what);
    // From the last to the first, for `call_steps`.
    bool arguments(const q_node* const* kids, int first, int count, int* from);
    int with_list(int x) const; // a register, and above its byte 1 more than the local in which its value lies
    int call_steps(int op, const called& what, int f, const int* given, int count, int want);

    // A verb whose other operand is a small number, which the step has itself; null for all others. `op` is the one to
    // take with the number on the right.
    static const q_node* beside_number(const q_node& verb, tal_op& op, int& number);
    static bool takes_number(tal_op op, const q_node& y, int& number);

    // The register that has its value, or -1. `want` is where the value had best be.
    int expression(const q_node& n, int want = -1);
    int value_of(const q_node& n, int want);
    int verb_of_two(const q_node& n, int want);
    int made_list(const q_node& n, int want); // or text, of its parts; `nowhere` for all else
    int word_of_one(const q_node& n, int want);
    int word_of_two(const q_node& n, int want); // `nowhere` for what is no such word
    int is_a_key(const q_node& n, int want);    // `x in key d`
    int indexed(const q_node& n, int want);     // `x[i]`, `x[i;j]`
    // What the node does in one step of its own kind. That has room for a third operand.
    int as_one(const q_node& n, bool (*does)(registers_of&, const step&), int want, int a, int b = 0, int c = 0) {
        const int to = one_step(fused, want, a, b);
        emit(aside, 0, c, call_number({.node = &n, .fused = does}));
        return to;
    }
    int moved_down(int to);
    // Whether a global is nothing to index, as far as one can tell yet.
    static bool names_function(const q_node& head);
    static bool indexes_variable(const q_node& n);
    // `(a;b)` where that is only looked for.
    bool is_pair(const q_node& n) const { return n.run == run::list && n.count == 2 && !calling(); }
    int item_of(const q_node& head, int list, int at, int want) {
        return one_step(list < first_temporary || head.run == run::global ? item : part, want, list, at);
    }
    static bool applies(const q_node& n, char glyph) {
        return n.count == 3 && n.run == run::apply && n.value == q_registry_lookup(q_glyph_sym(glyph), 2);
    }
    bool applies_data(const q_node& n) const { // as far as the text tells
        return (applies(n, '@') || applies(n, '.')) && !names_function(*n.kids[1]) &&
               functions.rank_of(*n.kids[1]) <= 0;
    }
    bool indexes_column(const q_node& n) const;    // `x[;j]`
    int cell_under_two(const q_node& n, int want); // `t[(a;b);c]`
    // The list, for where the step `op` needs it: that has `last`, too, where it looks for a cell.
    int paired(const q_node& list, int op, int dict, int to, int* on, int last = 0);
    // `t[(a;b);c]:y`, with a verb or without: the list, likewise.
    int paired_to_change(const q_node& store, int table, int y, int last);
    bool changes_under_two(const q_node& store) const;
    // `t[(a;b);c]` that a condition begins with. What stands right behind that may change the cell: its place is known.
    struct found_cell {
        const q_node* cell = nullptr;
        int place = 0;                // the register that has it
        size_t condition = 0, by = 0; // points: the second is that of the statement
    } found;
    bool is_found(const q_node& store) const;
    int applied(const q_node& n, int want); // `x@i` or `x . path` of data
    int looked_into(const q_node& head);    // the value of what only gives a function
    // An assignment within an expression, which may be done twice where nothing before it has seen the old value.
    int assigned_here(const q_node& n);
    int changed_here(const q_node& n); // the same with a verb: `while[0<n-:1;...]`
    // A statement that goes aside then begins with what there was. False where it can't.
    bool keeps_old(int slot);
    int collected(const q_node* const* items, int count, int want);
    int chained(const q_node& n, int want); // `a,b,c`; -1 for fewer
    int called_word(const q_node& n, int x, int want);
    int called_pair(const q_node& n, int x, int y, int want);
    // What is tried with two values, before steps that do the same in parts (translate_pairs.cpp): the place that says where
    // to go on behind them, and those are over.
    int tries_pair(int to, int a, int b, const called& what, int op) {
        emit(op, to, a, b);
        emit(aside, 0, 0, call_number(what));
        return emit(aside);
    }
    int after_pair(int on, int to, int want, int before) {
        steps[size_t(on)].b = here();
        if (points.back().changed < 0) temporary = want < 0 ? to + 1 : before; // nothing else has a use any more
        return to;
    }
    template <class F>
    int in_pair(const q_node* const* x, const q_node& y, const called& what, int want, F&& f, int op = attempt);
    int razes_each(const q_node& n, int want);                       // `raze f each x`
    int names_among_keys(const q_node& n, int want);                 // `` all`a`b in key d ``; `nowhere` for all else
    int put_first(const q_node& n, int want);                        // `(enlist x),y`
    int text_behind(const q_node& n, int want);                      // `x,string y`
    int name_of_two(const q_node& n, int want);                      // `` ` sv x,y ``
    int word_on_verb(const q_node& n, q_quick_pair both, int want);  // `sum x*y`
    q_quick_pair kept_by_length(const q_node& n, int& number) const; // `x where 0<count each x`; null for all else
    // `not x=y` is `x<>y`: the comparison that such a word is given, or null.
    static const q_node* opposite(const q_node& n);
    static tal_op opposite(tal_op op);
    int compared(const q_node& n, bool negated, bool sense); // a jump

    int one_step(int op, int want, int a, int b = 0) {
        const int to = want < 0 ? new_register() : want;
        emit(op, to, a, b);
        return to;
    }

    int one_cell(int want, int list, int first, int last) {
        const int to = one_step(cell, want, list, first);
        emit(aside, 0, last);
        return to;
    }

    int choice(const q_node& n, int want);
    int choice_into(const q_node& n, int to);
    // `does` makes the steps for each value that `$[...]` may have.
    template <class F>
    bool each_chosen(const q_node& n, F&& does) {
        std::vector<int> ends;
        for (int i = 0; i < n.count; i += 2) {
            const bool last = i == n.count - 1;
            const int no = last ? -1 : branch(*n.kids[i], false);
            if ((no < 0 && !last) || !does(*n.kids[last ? i : i + 1])) return false;
            if (last) break;
            ends.push_back(emit(jump));
            steps[size_t(no)].to = here();
        }
        for (int end : ends) steps[size_t(end)].to = here();
        return true;
    }

    // `(a<b)and c` as a condition: what is compared adds to the truth of c where that lies.
    int truth(const q_node& n);
    // A step that jumps when the condition is that; -1 when there is none.
    int branch(const q_node& n, bool sense);
    int branch_of(const q_node& n, bool sense);
    // The same for a condition that goes aside by itself; `no` of its point is to be filled in.
    bool test(const q_node& n, bool sense, int to, const q_node* loop = nullptr);

    // Conditions of numbers, joined by `and` and `or` (translate_conditions.cpp).
    static bool only_counts(const q_node& n, slot_set& locals);
    // `locals` are those in the parts that need not run, which have to hold numbers.
    static bool decides(const q_node& n, slot_set& locals, bool first);
    bool jumps(const q_node& n, bool when, std::vector<int>& exits);
    int failing_early(const q_node& n); // the last step jumps when the condition fails

    // `if[c;...]` and `$[c;...;...]` for what they do.
    bool branches(const q_node& n, bool chooses);

    // What a function answers with its last statement, or wherever it leaves.
    bool answers(const q_node& n);
    bool answers_with(q_out x);
    bool answers_value(const q_node& n); // of an expression

    // What the node that a function ends with asks of each local (translate_rebuilt.cpp): items at fixed places, a bit for
    // each, and those that it asks for again. `slot` is a local of which it asks nothing else, or -1.
    struct items_asked {
        uint8_t once[most_locals] = {}, again[most_locals] = {};
        uint32_t whole = 0;
        int slot = -1;
    } apart;
    static int item_asked(const q_node& n, int slot); // the place in `x i`, or -1
    void note_items(const q_node& n);
    void take_apart(const q_node& n);
    int asks_once(const q_node& n) const { // the same where that is the only use of the item
        const int at = apart.slot < 0 ? -1 : item_asked(n, apart.slot);
        return at >= 0 && !(apart.again[apart.slot] >> at & 1) ? at : -1;
    }
    bool rebuilds(const q_node& n);
    int joined(const q_node& n, int slot); // `x,y`, where x has no other use

    // What a statement does. One that always runs has to have steps of its own.
    bool statement(const q_node& n, bool always);

    // `d,:(enlist k)!enlist v`
    static bool is_one_entry(const q_node& n);
    bool enters(const q_node& n);

    // `t,:enlist`a`b!(x;y)`, and without `enlist`, which is the same for tables
    int enlisted(int x) {
        const int to = one_step(collect, x < first_temporary ? -1 : x, 0, 1);
        return emit(aside, x), to;
    }
    static bool is_record(const q_node& n); // `a`b!(x;y)
    static bool is_one_record(const q_node& n);
    bool adds_record(const q_node& n, int slot) const; // `t,enlist`a`b!(x;y)`
    int inserted(int slot, const q_node& record, int* on,
                 bool enlists = true); // the record, for where it has to be made
    int made_record(const q_node& n, int names, const int* values);
    int given_record(const q_node& n);     // which is what a function answers
    static bool is_table(const q_node& n); // `flip`a`b!(x;y)`, as `([]a:x;b:y)` is
    int made_table(const q_node& n, int want);
    bool inserts(const q_node& n);

    // `n+:1` and `d[k]:v` of a global, where nothing of a function's statement comes after it: the register that has its
    // answer.
    bool assigns_global(const q_node& n) const;
    int changes_global(const q_node& n);
    bool fields_of(const q_node& record, int* from);
    bool puts_record(const q_node& n) const; // `t[i]:`a`b!(x;y)` for a global
    int put_record_of(const q_node& n, int* index, int* on);

    bool assignment(const q_node& n);

    // `x[i]:value` and `x[i;j]:value`, with a verb or without.
    bool stores(const q_node& n, const q_node& value, int levels, bool lengthens);
    // `x:x upsert y`, where no more is called.
    bool upserts_own(const q_node& n) const;
    // `x:@[x;i;+;y]` and `x:.[x;(i;j);:;y]`, as `x[i]+:y` and `x[i;j]:y`.
    bool amends(const q_node& n);
    // `x:@[x;i;f]` and `x:@[x;i;f;y]` for any function: a call with the item.
    bool amends_by_call(const q_node& n);
    // Whether an expression is the item that `x[i]:y` writes, as in `x[i]:x[i],z`.
    static bool is_place(const q_node& store, const q_node& item);
    static bool mentions(const q_node& n, int slot);
    static bool changes(const q_node& n, int slot = -1); // whether it assigns the local, or any, or may do so
};

} // namespace on_registers
