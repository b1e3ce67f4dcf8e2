// Loops over numbers and their vectors run on registers. The nodes of such a loop become steps as
//
//   while[i<n;s+:v i;i+:1]          jump 4 | t:v i | s:s+t | i:i+1 | when i<n to 1
//
// Registers hold the locals without atoms, then constants, then what is computed on the way. A step that meets anything
// but the usual goes aside: the locals get their values back, the node of the whole statement or condition runs, and the
// next step goes on from what it left. So errors, traces, nulls of divisions and all other values are the nodes' matter.
// A loop that goes aside too often is given up for good.
#include <vector>

#include "qlang/behaviour/join_values.h"
#include "qlang/run/in_place.h"
#include "qlang/run/nodes.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

constexpr int most_locals = 32, most_constants = 32, most_temporary = 16; // few, since each call has its own
constexpr int first_constant = most_locals, first_temporary = first_constant + most_constants;
constexpr int registers = first_temporary + most_temporary;

enum : uint16_t {
    aside,  // always
    jump,   // to `to`
    move,   // to: a
    global, // to: the variable of the node that constant a points to
    item,   // to: a b
    cell,   // to: a[b;c], with c in the step behind
    row,    // to: row b of table a, which stays in the table
    field,  // to: a b, where a may be such a row
    store,  // a[b]: to
    put,    // a[b;c]: to
    amend,  // a[b] op: to, with op in the step behind
    push,   // to,:a, which is local b
    drop,   // local b: a _ itself
    word,   // to: f a, where constant b points to f
    pair,   // to: f[a;b], with f in the step behind
    turns,  // to: a as a number of turns
    again,  // to `to` while a is not 0 yet
    holds,  // to `to` when a is true
    fails,
    verbs,                // to: a op b, by tal_op
    holding = verbs + 18, // to `to` when a op b, from tal_op::eq on
    failing = holding + 6,
};
static_assert(int(tal_op::fill) == 17 && int(tal_op::ge) - int(tal_op::eq) == 5);

struct step {
    uint16_t op, to, a, b; // registers by their place in bytes
};

// Where a step goes on after it went aside.
struct point {
    const q_node* node;
    const q_node* loop = nullptr; // the node is its condition
    uint16_t yes = 0, no = 0;     // `no`: behind a condition that fails
    bool condition = false;
};

struct number_loop : q_node {
    q_run_fn plain;
    const step* steps;
    const uint16_t* point_of; // by step
    const point* points;
    const q_out* constants;
    const uint8_t *used, *assigned; // locals
    int constant_count, used_count, assigned_count;
    mutable bool given_up;
};

q_run_fn plain_run(const q_node& n) {
    return n.run == run::number_loop ? static_cast<const number_loop&>(n).plain : n.run;
}

// A local or a constant as a register has it: values are borrowed.
q_out look_at(tal_t* v) {
    if (v->type < 0 && !(v->attrs & ~TAL_ATTR_NOREF)) {
        if (v->type == -TAL_I64) return {val::i64, v->i64};
        if (v->type == -TAL_F64) return {val::f64, v->i64};
        if (v->type == -TAL_B8) return {val::b8, v->u8};
        if (v->type == -TAL_CHARV) return {val::c8, v->u8};
        if (v->type == -TAL_DATE) return {val::date, int32_t(v->i64)};
        if (v->type == -TAL_I32) return {val::i32, int32_t(v->i64)};
    }
    if (v->type == -TAL_SYM) return {val::sym, v->i64};
    return {uintptr_t(v), 0};
}

// `r:t i` makes no dictionary as long as the loop only reads `r`c`: the register has the table, marked, and the row's
// number. A loop that goes aside makes the dictionary.
constexpr uintptr_t row_mark = 1;
inline bool is_row(const q_out& x) { return x.word >= val::boxed && (x.word & row_mark); }
inline tal_t* table_of(const q_out& row) { return reinterpret_cast<tal_t*>(row.word & ~row_mark); }

// ---- from nodes to steps -----------------------------------------------------------------------

class translation {
public:
    std::vector<step> steps;
    std::vector<uint16_t> point_of;
    std::vector<point> points;
    std::vector<q_out> constants;
    std::vector<uint8_t> used, assigned;

    bool loop(const q_node& n) {
        const int before = temporary;
        const bool counts = plain_run(n) == run::do_;
        int left = -1;
        if (counts) {
            begin({&n});
            const int times = expression(*n.kids[0]);
            left = new_register();
            if (times < 0) return false;
            emit(turns, left, times);
        }
        const size_t first_point = points.size() - 1;
        const int entry = emit(jump);
        for (int i = 1; i < n.count; ++i)
            if (!statement(*n.kids[i], true)) return false;
        steps[size_t(entry)].to = here();
        const int body = entry + 1;
        if (counts) {
            begin({.node = &n, .loop = &n, .yes = uint16_t(body)});
            emit(again, body, left);
        } else if (!test(*n.kids[0], true, body, &n)) {
            return false;
        }
        points.back().no = here();
        if (counts) points[first_point].yes = here();
        temporary = before;
        return steps.size() < UINT16_MAX && !full;
    }

    // Rows that can stay in their table: that of a local which the steps leave alone, or of a global just read.
    void keep_rows() {
        const auto has = [](const std::vector<uint8_t>& all, int slot) {
            return std::ranges::find(all, slot) != all.end();
        };
        std::vector<uint8_t> rows;
        for (size_t i = 0; i < steps.size(); ++i) {
            step& s = steps[i];
            if (s.op != item || s.to >= most_locals || has(whole, s.to) || has(grows, s.to)) continue;
            const bool stays = s.a < most_locals ? !has(assigned, s.a) && !has(grows, s.a)
                                                 : i && steps[i - 1].op == global && steps[i - 1].to == s.a;
            if (stays) s.op = row, add(rows, s.to);
        }
        for (step& s : steps)
            if (s.op == item && s.a < most_locals && has(rows, s.a)) s.op = field;
    }

private:
    int temporary = first_temporary;
    bool full = false; // more registers would be needed
    std::vector<uint8_t> whole,
        grows; // locals that are used for more than their fields, and that change where they lie

    uint16_t here() const { return uint16_t(steps.size()); }
    void begin(point p) { points.push_back(p); }
    int emit(int op, int to = 0, int a = 0, int b = 0) {
        steps.push_back({uint16_t(op), uint16_t(to), uint16_t(a), uint16_t(b)});
        point_of.push_back(uint16_t(points.size() - 1));
        return int(steps.size()) - 1;
    }
    int new_register() {
        full |= temporary == registers;
        return full ? registers - 1 : temporary++;
    }
    static void add(std::vector<uint8_t>& to, int slot) {
        if (std::ranges::find(to, slot) == to.end()) to.push_back(uint8_t(slot));
    }
    int local(int slot) {
        full |= slot >= most_locals;
        if (!full) add(used, slot);
        return slot;
    }
    int target(int slot) { return add(assigned, local(slot)), slot; }
    int constant(q_out x) {
        const auto same = [&x](const q_out& y) { return x.word == y.word && x.payload == y.payload; };
        const auto at = std::ranges::find_if(constants, same);
        const int place = first_constant + int(at - constants.begin());
        if (at != constants.end()) return place;
        full |= constants.size() == most_constants;
        if (!full) constants.push_back(x);
        return full ? first_constant : place;
    }
    int address(const void* p) { return constant({val::none, int64_t(p)}); }

    static const q_quick_verb* verb_of(const q_node& n) {
        const q_quick_verb* verb = n.count == 3 && n.kids ? q_quick(n.row) : nullptr;
        if (!verb) return nullptr;
        return n.run == verb->run || n.run == verb->with_constant.run || n.run == verb->with_local.run ? verb : nullptr;
    }
    static bool is_choice(const q_node& n) {
        if (n.run == run::cond) return true;
        const q_quick_verb* verb = n.count == 3 && n.kids && n.kids[0]->test ? q_quick(n.kids[0]->row) : nullptr;
        return verb && (n.run == verb->with_constant.choose || n.run == verb->with_local.choose);
    }

    static bool is_false(const q_node& n) { return n.kind == Q_RUN_CONST && n.value->type == -TAL_B8 && !n.value->u8; }

    // The register that has its value, or -1. `want` is where the value had best be.
    int expression(const q_node& n, int want = -1) {
        if (n.kind == Q_RUN_LOCAL) return add(whole, n.slot), local(n.slot);
        if (n.kind == Q_RUN_CONST) return n.value->type > TAL_DICT ? -1 : constant(look_at(n.value));
        if (n.kind != Q_RUN_OTHER || (n.flags & ~Q_NODE_UNUSED)) return -1;
        if (is_choice(n)) return choice(n, want);
        if (n.run == run::global) return one_step(global, want, address(&n));
        if (verb_of(n)) {
            const int b = expression(*n.kids[2]), a = b < 0 ? b : expression(*n.kids[1]);
            return a < 0 ? a : one_step(verbs + int(*n.row->dyadic.op), want, a, b);
        }
        if (const q_quick_word f = run::quick_word_of(n)) {
            const int a = expression(*n.kids[1]);
            return a < 0 ? a : one_step(word, want, a, address(reinterpret_cast<const void*>(f)));
        }
        if (const q_quick_pair f = run::quick_pair_of(n)) {
            const int b = expression(*n.kids[2]), a = b < 0 ? b : expression(*n.kids[1]);
            if (a < 0) return a;
            const int to = one_step(pair, want, a, b);
            emit(aside, 0, address(reinterpret_cast<const void*>(f)));
            return to;
        }
        // Data at an index. A function there is found out when it goes aside.
        const bool indexes = n.kids && !n.value && n.kids[0]->run != run::global && n.kids[0]->run != run::self;
        if (indexes && (n.count == 2 || n.count == 3) && n.run != run::apply &&
            n.run == run::call_of(*n.kids[0], n.count - 1)) {
            int last = n.count == 3 ? expression(*n.kids[2]) : 0, first = last < 0 ? last : expression(*n.kids[1]);
            const q_node &head = *n.kids[0], &index = *n.kids[1];
            const bool named =
                n.count == 2 && head.kind == Q_RUN_LOCAL && index.kind == Q_RUN_CONST && index.value->type == -TAL_SYM;
            int list = first < 0 ? first : named ? local(head.slot) : expression(head);
            if (list < 0) return list;
            return n.count == 2 ? one_step(item, want, list, first) : one_cell(want, list, first, last);
        }
        return -1;
    }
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

    int choice(const q_node& n, int want) {
        if (n.count % 2 == 0) return -1;
        const int to = want < 0 ? new_register() : want;
        std::vector<int> ends;
        for (int i = 0; i < n.count; i += 2) {
            const bool last = i == n.count - 1;
            const int no = last ? -1 : branch(*n.kids[i], false);
            if (no < 0 && !last) return -1;
            const int value = expression(*n.kids[last ? i : i + 1], to);
            if (value < 0) return -1;
            if (value != to) emit(move, to, value);
            if (last) break;
            ends.push_back(emit(jump));
            steps[size_t(no)].to = here();
        }
        for (int end : ends) steps[size_t(end)].to = here();
        return to;
    }

    // A step that jumps when the condition is that; -1 when there is none.
    int branch(const q_node& n, bool sense) {
        if (verb_of(n) && is_compare(*n.row->dyadic.op)) {
            const int b = expression(*n.kids[2]), a = b < 0 ? b : expression(*n.kids[1]);
            return a < 0 ? a : emit((sense ? holding : failing) + int(*n.row->dyadic.op) - int(tal_op::eq), 0, a, b);
        }
        const int a = expression(n);
        return a < 0 ? a : emit(sense ? holds : fails, 0, a);
    }
    // The same for a condition that goes aside by itself; `no` of its point is to be filled in.
    bool test(const q_node& n, bool sense, int to, const q_node* loop = nullptr) {
        begin({.node = &n, .loop = loop, .condition = true});
        const size_t mine = points.size() - 1;
        if (sense && is_choice(n) && n.count == 3 && is_false(*n.kids[2])) { // `while[$[a;b;0b];...]`
            const int first = branch(*n.kids[0], false), second = first < 0 ? first : branch(*n.kids[1], true);
            if (second < 0 || points.size() - 1 != mine) return false;
            steps[size_t(second)].to = uint16_t(to);
            steps[size_t(first)].to = here();
            points[mine].yes = uint16_t(to);
            return true;
        }
        const int at = branch(n, sense);
        if (at < 0 || points.size() - 1 != mine) return false;
        steps[size_t(at)].to = uint16_t(to);
        points[mine].yes = sense ? uint16_t(to) : here();
        return true;
    }

    // `if[c;...]` and `$[c;...;...]` for what they do.
    bool branches(const q_node& n, bool chooses) {
        std::vector<int> ends;
        for (int i = 0; i < n.count; i += 2) {
            if (chooses && i == n.count - 1) {
                if (!statement(*n.kids[i], false)) return false;
                break;
            }
            if (!test(*n.kids[i], false, 0)) return false;
            const size_t tested = points.size() - 1;
            const int jumps = int(steps.size()) - 1;
            for (int k = i + 1; k < (chooses ? i + 2 : n.count); ++k)
                if (!statement(*n.kids[k], false)) return false;
            if (chooses) ends.push_back(emit(jump));
            steps[size_t(jumps)].to = points[tested].no = here();
            if (!chooses) break;
        }
        for (int end : ends) steps[size_t(end)].to = here();
        return true;
    }

    // What a statement does. One that always runs has to have steps of its own.
    bool statement(const q_node& n, bool always) {
        const size_t length = steps.size(), known = points.size();
        const int before = temporary;
        const q_run_fn runs = plain_run(n);
        bool done = false;
        if (n.kind == Q_RUN_OTHER) {
            if (runs == run::if_) done = branches(n, false);
            else if (is_choice(n)) done = branches(n, true);
            else if (runs == run::while_ || runs == run::do_) done = loop(n);
            else if (n.run == run::block)
                done = std::all_of(n.kids, n.kids + n.count, [&](auto* kid) { return statement(*kid, always); });
            else {
                begin({&n});
                done = assignment(n);
                points[known].yes = here();
            }
        }
        temporary = before;
        if (done || full || always) return done && !full;
        steps.resize(length);
        point_of.resize(length);
        points.resize(known);
        begin({&n});
        emit(aside);
        points.back().yes = here();
        return true;
    }

    bool assignment(const q_node& n) {
        if (n.slot < 0 || !n.kids || n.slot >= most_locals) return false;
        if (n.run == run::shorten) {
            const int count = expression(*n.kids[0]->kids[1]);
            add(grows, n.slot);
            if (count >= 0) emit(drop, local(n.slot), count, n.slot);
            return count >= 0;
        }
        const q_quick_verb* verb = q_quick(n.row);
        const bool sets = n.run == run::set_local, changes = verb && n.run == verb->change_local;
        const bool one = n.run == run::store_local || n.run == run::store_entry || n.run == run::change_at_local;
        const int levels = one ? 1 : n.run == run::store_cell && (!n.value || verb) ? 2 : 0;
        if (!sets && !changes && !levels && n.run != run::extend) return false;
        if (!sets) add(grows, n.slot);
        const int y = expression(*n.kids[0], sets ? target(n.slot) : -1);
        if (y < 0) return false;
        if (sets && y != n.slot) emit(move, n.slot, y);
        if (changes) emit(verbs + int(*n.row->dyadic.op), target(n.slot), n.slot, y);
        if (n.run == run::extend) emit(push, local(n.slot), y, n.slot);
        if (!levels) return true;
        const int last = expression(*n.kids[levels]);
        const int first = last < 0 || levels == 1 ? last : expression(*n.kids[1]), list = local(n.slot);
        if (first < 0) return false;
        if (n.value && levels == 1) {
            emit(amend, y, list, last);
            emit(aside, 0, 0, int(*n.row->dyadic.op));
            return true;
        }
        const int value =
            n.value ? one_step(verbs + int(*n.row->dyadic.op), -1, one_cell(-1, list, first, last), y) : y;
        emit(levels == 1 ? store : put, value, list, first);
        if (levels == 2) emit(aside, 0, last);
        return true;
    }
};

// ---- running -----------------------------------------------------------------------------------

// In two halves, as it was written: a load of both at once would have to wait for both stores.
[[gnu::always_inline]] inline void set(q_out& to, uintptr_t word, int64_t payload) {
    asm("" : "+r"(word), "+r"(payload));
    to.word = word;
    to.payload = payload;
}

// Verbs on what is no pair of longs or floats; false when the answer needs a value of its own.
[[gnu::noinline]] bool on_others(tal_op op, q_out x, q_out y, q_out& to) {
    val a(x), b(y), out;
    const bool done = q_quick(op)->fn(a, b, out);
    const q_out borrowed[] = {std::move(a), std::move(b)}; // still the locals'
    (void)borrowed;
    if (!done || out.is_boxed()) return false;
    to = std::move(out);
    return true;
}
// A long beside a float.
template <tal_op Op>
[[gnu::noinline]] bool on_both(q_out x, q_out y, q_out& to) {
    val out;
    if (!on_numbers<Op>(val(x), val(y), out)) return false;
    set(to, out.look().word, out.bits());
    return true;
}
template <tal_op Op>
[[gnu::always_inline]] inline bool on_registers(const q_out& x, const q_out& y, q_out& to) {
    const auto done = [&to](val out) { set(to, out.look().word, out.bits()); };
    if (__builtin_expect(x.word == val::i64 && y.word == val::i64, 1)) {
        val out;
        return on_longs<Op>(x.payload, y.payload, out) && (done(std::move(out)), true);
    }
    if (x.word == val::f64 && y.word == val::f64) {
        val out;
        return on_floats<Op>(std::bit_cast<double>(x.payload), std::bit_cast<double>(y.payload), out) &&
               (done(std::move(out)), true);
    }
    if ((x.word == val::i64 && y.word == val::f64) || (x.word == val::f64 && y.word == val::i64))
        return on_both<Op>(x, y, to);
    if constexpr (Op == tal_op::min2 || Op == tal_op::max2) {
        if (x.word == val::b8 && y.word == val::b8)
            return set(to, val::b8, Op == tal_op::min2 ? x.payload & y.payload : x.payload | y.payload), true;
    }
    if constexpr (Op == tal_op::eq || Op == tal_op::ne) {
        if (x.word == y.word && x.word < val::boxed) // letters, symbols, booleans
            return set(to, val::b8, (x.payload == y.payload) == (Op == tal_op::eq)), true;
    }
    return on_others(Op, x, y, to);
}

// A value in the answer is only looked at, where it is a part of an argument.
template <class Word, class... Arguments>
bool of_word(Word f, q_out& to, bool to_local, const Arguments&... x) {
    val out;
    if (!f(x..., out) || (out.is_boxed() && (to_local || out.get()->rc < 2))) return false;
    set(to, out.look().word, out.is_boxed() ? 0 : out.bits());
    return true;
}

// A comparison: 1 or 0, and -1 when it has to go aside.
template <tal_op Op>
[[gnu::always_inline]] inline int compares(const q_out& x, const q_out& y) {
    if (__builtin_expect(x.word == val::i64 && y.word == val::i64, 1)) {
        const int64_t a = x.payload, b = y.payload;
        if constexpr (Op == tal_op::eq) return a == b;
        if constexpr (Op == tal_op::ne) return a != b;
        if constexpr (Op == tal_op::lt) return a < b;
        if constexpr (Op == tal_op::le) return a <= b;
        if constexpr (Op == tal_op::gt) return a > b;
        if constexpr (Op == tal_op::ge) return a >= b;
    }
    q_out yes;
    return on_registers<Op>(x, y, yes) ? int(yes.payload) : -1;
}

// An item, borrowed; nothing where it has to go aside.
[[gnu::noinline]] q_out other_item(const item_place& place) {
    tal_t* v = place.list;
    const int64_t i = place.at;
    if (!v || !is_collection(v) || uint64_t(i) >= uint64_t(v->len)) return {};
    switch (v->type) {
    case TAL_I64: return {val::i64, tal_data<int64_t>(v)[i]};
    case TAL_F64: return {val::f64, tal_data<int64_t>(v)[i]};
    case TAL_B8: return {val::b8, tal_data<uint8_t>(v)[i]};
    case TAL_CHARV: return {val::c8, tal_data<uint8_t>(v)[i]};
    case TAL_SYM: return {val::sym, tal_sym_at(v, i)};
    case TAL_LIST: return tal_items(v)[i] ? look_at(tal_items(v)[i]) : q_out{};
    default: return {};
    }
}
// The place of a number under a symbol; none for other dictionaries.
inline int64_t* entry_of(const tal_t* x, const q_out& at) {
    tal_t *keys = tal_items(x)[0], *values = tal_items(x)[1];
    if (at.word != val::sym || keys->type != TAL_SYM || (values->type != TAL_I64 && values->type != TAL_F64))
        return nullptr;
    const int64_t i = tal_keys_find(keys, at.payload);
    return uint64_t(i) < uint64_t(values->len) ? tal_data<int64_t>(values) + i : nullptr;
}

[[gnu::noinline]] q_out part_of(tal_t* x, q_out at) {
    if (x->type == TAL_TABLE) return {uintptr_t(tal_table_get_col(x, q_name_of(at))), 0};
    return x->type == TAL_DICT || is_collection(x) ? other_item(q_place(x, at)) : q_out{};
}
[[gnu::always_inline]] inline q_out item_of(const q_out& list, const q_out& at) {
    tal_t* v = reinterpret_cast<tal_t*>(list.word);
    if (list.word < val::boxed) return {};
    const int64_t i = at.payload;
    if (at.word == val::i64 && is_collection(v) && uint64_t(i) < uint64_t(v->len)) {
        if (v->type == TAL_I64) return {val::i64, tal_data<int64_t>(v)[i]};
        if (v->type == TAL_F64) return {val::f64, tal_data<int64_t>(v)[i]};
    }
    if (v->type == TAL_DICT) {
        if (const int64_t* number = entry_of(v, at))
            return {tal_items(v)[1]->type == TAL_I64 ? val::i64 : val::f64, *number};
    }
    return part_of(v, at);
}
bool has_row(const q_out& table, const q_out& i) {
    const tal_t* t = reinterpret_cast<const tal_t*>(table.word);
    return table.word >= val::boxed && t->type == TAL_TABLE && !t->word[0] && !t->word[1] && i.word == val::i64 &&
           uint64_t(i.payload) < uint64_t(tal_table_nrows(t));
}
q_out field_of(const q_out& row, const q_out& name) {
    tal_t* column = tal_table_get_col(table_of(row), q_name_of(name));
    if (!column || !is_collection(column)) return {};
    return item_of({uintptr_t(column), 0}, {val::i64, row.payload});
}
[[gnu::noinline]] q_out other_cell(tal_t* x, q_out i, q_out j) {
    return is_collection(x) || x->type == TAL_DICT || x->type == TAL_TABLE ? other_item(q_place(x, i, j)) : q_out{};
}
[[gnu::always_inline]] inline q_out cell_of(const q_out& x, const q_out& i, const q_out& j) {
    tal_t* v = reinterpret_cast<tal_t*>(x.word);
    if (x.word < val::boxed) return {};
    const bool row = v->type == TAL_LIST && i.word == val::i64 && uint64_t(i.payload) < uint64_t(v->len);
    return row && tal_items(v)[i.payload] ? item_of({uintptr_t(tal_items(v)[i.payload]), 0}, j) : other_cell(v, i, j);
}

bool store_item(const item_place& place, const q_out& x) {
    tal_t* v = place.list;
    if (!v || !is_collection(v) || uint64_t(place.at) >= uint64_t(v->len)) return false;
    if (takes_number(v, x)) return write_number(v, place.at, x), true;
    const bool small = (x.word == val::b8 && held_alone(v, TAL_B8)) || (x.word == val::c8 && held_alone(v, TAL_CHARV));
    return small && (tal_data<uint8_t>(v)[place.at] = uint8_t(x.payload), true);
}
[[gnu::noinline]] bool amend_other(tal_op op, tal_t* x, q_out at, q_out y) {
    const item_place place = own_place(x, at);
    const q_out old = other_item(place);
    q_out next;
    return old.word && old.word < val::boxed && on_others(op, old, y, next) && store_item(place, next);
}
// `a[b]+:y`: most count.
[[gnu::always_inline]] inline bool amend_at(tal_op op, const q_out& list, const q_out& at, const q_out& y) {
    tal_t* v = reinterpret_cast<tal_t*>(list.word);
    if (list.word < val::boxed) return false;
    int64_t* number = nullptr;
    if (op == tal_op::add && y.word == val::i64) {
        if (held_alone(v, TAL_I64) && at.word == val::i64 && uint64_t(at.payload) < uint64_t(v->len))
            number = tal_data<int64_t>(v) + at.payload;
        else if (held_alone(v, TAL_DICT) && held_alone(tal_items(v)[1], TAL_I64)) number = entry_of(v, at);
    }
    if (!number || *number == INT64_MIN || y.payload == INT64_MIN) return amend_other(op, v, at, y);
    const int64_t sum = int64_t(uint64_t(*number) + uint64_t(y.payload));
    if (sum == INT64_MIN) return amend_other(op, v, at, y); // which marks the null
    return *number = sum, true;
}
[[gnu::always_inline]] inline bool store_at(const q_out& list, const q_out& at, const q_out& x) {
    tal_t* v = reinterpret_cast<tal_t*>(list.word);
    if (list.word < val::boxed) return false;
    if (at.word == val::sym && x.word == val::i64 && x.payload != INT64_MIN && held_alone(v, TAL_DICT) &&
        held_alone(tal_items(v)[1], TAL_I64)) {
        if (int64_t* number = entry_of(v, at)) return *number = x.payload, true;
    }
    return store_item(is_collection(v) && at.word == val::i64 ? item_place{v, at.payload} : own_place(v, at), x);
}

class registers_of {
public:
    q_out r[registers];

    registers_of(const number_loop& loop, tal_t** locals) : loop(loop), locals(locals) {
        std::copy(loop.constants, loop.constants + loop.constant_count, r + first_constant);
        read();
    }
    void read() {
        for (int i = 0; i < loop.used_count; ++i) r[loop.used[i]] = look_at(locals[loop.used[i]]);
    }
    val write() { // an error when memory ends
        for (int i = 0; i < loop.assigned_count; ++i) {
            const q_out x = r[loop.assigned[i]];
            if (is_row(x)) {
                if (val done = q_set_slot(locals[loop.assigned[i]], val(q_table_row_at(table_of(x), x.payload)));
                    done.failed())
                    return done;
            }
            if (x.word >= val::boxed) continue; // the local has it
            if (val done = q_set_slot(locals[loop.assigned[i]], val(x)); done.failed()) return done;
        }
        return {};
    }

private:
    const number_loop& loop;
    tal_t** locals;
};

// clang-format off
q_out run_steps(const number_loop& loop, tal_t** locals) {
    // Each step jumps to the next by itself, which the processor foresees better than one jump for all (CMakeLists.txt).
    static const void* const places[] = {
        &&aside_,     &&jump_,      &&move_,      &&global_,    &&item_,      &&cell_,      &&row_,       &&field_,     &&store_,
        &&put_,       &&amend_,       &&push_,      &&drop_,      &&word_,      &&pair_,      &&turns_,     &&again_,     &&holds_,
        &&fails_,     &&add_,       &&sub_,       &&mul_,       &&div_,       &&idiv_,      &&mod_,
        &&aside_,     &&aside_,     &&aside_,     &&eq_,        &&ne_,        &&lt_,        &&le_,
        &&gt_,        &&ge_,        &&min2_,      &&max2_,      &&aside_, // as tal_op has them
        &&holding_eq, &&holding_ne, &&holding_lt, &&holding_le, &&holding_gt, &&holding_ge, &&failing_eq,
        &&failing_ne, &&failing_lt, &&failing_le, &&failing_gt, &&failing_ge};
    registers_of all(loop, locals);
    uint8_t* const base = reinterpret_cast<uint8_t*>(all.r);
    const auto r = [base](uint16_t offset) -> q_out& { return *reinterpret_cast<q_out*>(base + offset); };
    const step *const steps = loop.steps, *const end = steps + loop.number, *at = steps;
    int64_t rounds = 0, asides = 0;
    bool leaves = false;
    // A jump to a place that is looked up leaves no block properly, so values that have to be released live in functions.
    constexpr int failed = -1, loop_turns = -2;
    int next;
    q_out answer{};
    const auto fails_with = [&answer](val why) { return answer = std::move(why), failed; };
    const auto beside = [&]() -> int { // the node of the statement or condition runs
        const point& p = loop.points[loop.point_of[at - steps]];
        if (val problem = all.write(); problem.failed()) return fails_with(std::move(problem));
        ++asides;
        leaves = leaves || (asides > 32 && 4 * asides > rounds);
        val out;
        bool yes = true;
        if (p.condition) yes = run::condition(*p.node, locals, out);
        else out = p.node->run == run::number_loop ? val(plain_run(*p.node)(*p.node, locals)) : q_run(*p.node, locals);
        if (out.failed()) return fails_with(std::move(out));
        all.read();
        if (!yes) return p.no;
        // The step is any of the condition's, so the loop's beginning is known by its point.
        if (p.loop && (tal_interrupted() || leaves)) return loop_turns;
        return rounds += p.loop != nullptr, p.yes;
    };
    const auto to_local = [&at] { return at->to < first_constant * sizeof(q_out); };
    const auto adds = [&](const q_out& dict, const q_out& key, const q_out& y) { // an entry
        tal_t* d = reinterpret_cast<tal_t*>(dict.word);
        return dict.word >= val::boxed && d->type == TAL_DICT &&
               add_number(*loop.points[loop.point_of[at - steps]].node, d, key, y);
    };
    const auto without_steps = [&]() -> int { // the rest of a loop that is no good here, or shall stop
        const point& p = loop.points[loop.point_of[at - steps]];
        if (val problem = all.write(); problem.failed()) return fails_with(std::move(problem));
        if (tal_interrupted()) return q_works(*p.loop), fails_with(val(q_err(Q_ERR_STOP)));
        loop.given_up = true;
        val rest =
            at->op == again ? run::do_times(*p.loop, locals, r(at->a).payload + 1) : run::while_holds(*p.loop, locals);
        if (rest.failed()) return fails_with(std::move(rest));
        all.read();
        return p.no;
    };
#define GO(where)                                                                                                      \
    do {                                                                                                               \
        at = (where);                                                                                                  \
        goto* places[at->op];                                                                                          \
    } while (false)
    GO(at);

#define VERB(name)                                                                                                     \
    name##_ : if (!on_registers<tal_op::name>(r(at->a), r(at->b), r(at->to))) goto aside_;                             \
    GO(at + 1);
    VERB(add) VERB(sub) VERB(mul) VERB(div) VERB(idiv) VERB(mod) VERB(min2) VERB(max2)
    VERB(eq) VERB(ne) VERB(lt) VERB(le) VERB(gt) VERB(ge)
#undef VERB

#define TEST(name)                                                                                                     \
    failing_##name : {                                                                                                 \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0, 0)) goto aside_;                                                                 \
        if (yes) GO(at + 1);                                                                                           \
        GO(steps + at->to);                                                                                            \
    }                                                                                                                  \
    holding_##name : {                                                                                                 \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0, 0)) goto aside_;                                                                 \
        if (!yes) GO(at + 1);                                                                                          \
        ++rounds;                                                                                                      \
        if (__builtin_expect(tal_interrupted() || leaves, 0)) goto turn;                                               \
        GO(steps + at->to);                                                                                            \
    }
    TEST(eq) TEST(ne) TEST(lt) TEST(le) TEST(gt) TEST(ge)
#undef TEST

jump_:
    GO(steps + at->to);
move_:
    if (r(at->a).word >= val::boxed && at->to < first_constant * sizeof(q_out)) goto aside_;
    set(r(at->to), r(at->a).word, r(at->a).payload);
    GO(at + 1);
global_: {
    const q_node& name = *reinterpret_cast<const q_node*>(r(at->a).payload);
    tal_t* value = q_env_cell_get(&name.cell, name.name);
    if (!value || (value->type > TAL_STR && value->type != TAL_TABLE)) goto aside_;
    const q_out x = look_at(value);
    if (x.word >= val::boxed && at->to < first_constant * sizeof(q_out)) goto aside_;
    r(at->to) = x;
    GO(at + 1);
}
item_: {
    const q_out x = item_of(r(at->a), r(at->b));
    if (!x.word || (x.word >= val::boxed && at->to < first_constant * sizeof(q_out))) goto aside_;
    set(r(at->to), x.word, x.payload);
    GO(at + 1);
}
cell_: {
    const q_out x = cell_of(r(at->a), r(at->b), r(at[1].a));
    if (!x.word || (x.word >= val::boxed && at->to < first_constant * sizeof(q_out))) goto aside_;
    set(r(at->to), x.word, x.payload);
    GO(at + 2);
}
row_:
    if (!has_row(r(at->a), r(at->b))) goto item_;
    set(r(at->to), r(at->a).word | row_mark, r(at->b).payload);
    GO(at + 1);
field_: {
    if (!is_row(r(at->a))) goto item_;
    const q_out x = field_of(r(at->a), r(at->b));
    if (!x.word || (x.word >= val::boxed && at->to < first_constant * sizeof(q_out))) goto aside_;
    set(r(at->to), x.word, x.payload);
    GO(at + 1);
}
store_:
    if (!store_at(r(at->a), r(at->b), r(at->to)) && !adds(r(at->a), r(at->b), r(at->to))) goto aside_;
    GO(at + 1);
put_: {
    tal_t* x = reinterpret_cast<tal_t*>(r(at->a).word);
    if (r(at->a).word < val::boxed || !store_item(own_place(x, r(at->b), r(at[1].a)), r(at->to))) goto aside_;
    GO(at + 2);
}
amend_:
    if (!amend_at(tal_op(at[1].b / sizeof(q_out)), r(at->a), r(at->b), r(at->to)) &&
        !adds(r(at->a), r(at->b), r(at->to)))
        goto aside_;
    GO(at + 2);
push_:
    if (!append_number(locals[at->b], r(at->a))) goto aside_;
    r(at->to) = look_at(locals[at->b]); // it may have moved
    GO(at + 1);
drop_:
    if (r(at->a).word != val::i64 || !is_collection(locals[at->b])) goto aside_;
    if (!q_drop_in_place(locals[at->b], r(at->a).payload)) goto aside_;
    GO(at + 1);
word_:
    if (!of_word(reinterpret_cast<q_quick_word>(r(at->b).payload), r(at->to), to_local(), r(at->a))) goto aside_;
    GO(at + 1);
pair_:
    if (!of_word(reinterpret_cast<q_quick_pair>(r(at[1].a).payload), r(at->to), to_local(), r(at->a), r(at->b)))
        goto aside_;
    GO(at + 2);
turns_:
    if (r(at->a).word != val::i64 || r(at->a).payload < 0) goto aside_;
    r(at->to) = r(at->a);
    GO(at + 1);
fails_:
    if (r(at->a).word != val::b8 && r(at->a).word != val::i64) goto aside_;
    if (r(at->a).payload) GO(at + 1);
    GO(steps + at->to);
holds_:
    if (r(at->a).word != val::b8 && r(at->a).word != val::i64) goto aside_;
    if (r(at->a).payload) goto turn;
    GO(at + 1);
again_:
    if (r(at->a).payload-- > 0) goto turn;
    GO(at + 1);

aside_:
    if (at == end) goto done;
    next = beside();
    if (next == loop_turns) next = without_steps();
    if (next == failed) return answer;
    GO(steps + next);
turn: // a loop begins anew
    if (__builtin_expect(!tal_interrupted() && !leaves, 1)) {
        ++rounds;
        GO(steps + at->to);
    }
    next = without_steps();
    if (next == failed) return answer;
    GO(steps + next);
#undef GO
done:
    if (val problem = all.write(); problem.failed()) return problem;
    return val(tal_null());
}
// clang-format on

} // namespace

namespace run {

q_out number_loop(const q_node& self, tal_t** locals) {
    const auto& loop = static_cast<const ::number_loop&>(self);
    return loop.given_up ? loop.plain(self, locals) : run_steps(loop, locals);
}

} // namespace run

q_node* q_on_registers(q_node* n, node_store& store) {
    translation made;
    if (!made.loop(*n)) return n;
    made.keep_rows();
    auto* loop = store.make<number_loop>();
    const auto kept = [&store](const auto& items) {
        using item = std::decay_t<decltype(items[0])>;
        item* copy = store.make<item>(int64_t(items.size()) + 1);
        if (copy) std::ranges::copy(items, copy);
        return copy;
    };
    if (!loop) return nullptr;
    static_cast<q_node&>(*loop) = *n;
    loop->plain = n->run;
    loop->run = run::number_loop;
    loop->number = int64_t(made.steps.size()); // one more behind them ends it
    for (step& s : made.steps) {
        const bool jumps = s.op == jump || s.op == again || s.op == holds || s.op == fails || s.op >= holding;
        constexpr uint16_t width = sizeof(q_out);
        if (!jumps) s.to = uint16_t(s.to * width);
        s.a = uint16_t(s.a * width);
        if (s.op != push && s.op != drop) s.b = uint16_t(s.b * width);
    }
    loop->steps = kept(made.steps);
    loop->point_of = kept(made.point_of);
    for (point& p : made.points) { // traces look for the node that is in the tree
        if (p.node == n) p.node = loop;
        if (p.loop == n) p.loop = loop;
    }
    loop->points = kept(made.points);
    loop->constants = kept(made.constants);
    loop->used = kept(made.used);
    loop->assigned = kept(made.assigned);
    loop->constant_count = int(made.constants.size());
    loop->used_count = int(made.used.size());
    loop->assigned_count = int(made.assigned.size());
    return store.failed() ? nullptr : loop;
}
