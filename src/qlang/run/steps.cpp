// From nodes to steps: one walk over the nodes of a loop, which says what each statement does to the registers.
#include "qlang/run/steps.h"

#include <algorithm>
#include <vector>

#include "qlang/behaviour/join_values.h"
#include "qlang/run/lambda.h"
#include "qlang/values/bare_arguments.h"
#include "qlang/values/word_row.h"

namespace {

using namespace on_registers;

class translation {
public:
    std::vector<step> steps;
    std::vector<uint16_t> point_of;
    std::vector<const q_node*> node_of;
    std::vector<point> points;
    std::vector<called> calls;
    std::vector<q_out> constants;
    std::vector<uint8_t> used, assigned;
    int most_used = first_temporary; // behind the last register
    const q_function_slots& functions;

    explicit translation(const q_function_slots& functions) : functions(functions) {}

    bool call_functions() const {
        return std::ranges::any_of(points, [](const point& p) { return p.calls; });
    }

    bool loop(const q_node& n) {
        ++loops;
        const bool done = turns_of(n);
        --loops;
        return done;
    }
    bool turns_of(const q_node& n) {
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
        if (!counts) join_counter(steps[size_t(entry)].to);
        points.back().no = here();
        if (counts) points[first_point].yes = here();
        temporary = before;
        return steps.size() < INT16_MAX && !full;
    }

    bool function(const q_code& code) {
        is_function = true;
        for (int i = 0; i < code.count; ++i) {
            const size_t first = points.size();
            const bool last = i == code.count - 1;
            if (!(last ? answers(*code.statements[i]) : statement(*code.statements[i], true))) return false;
            for (size_t p = first; !last && p < points.size(); ++p) points[p].next = here();
        }
        return code.count && steps.size() < INT16_MAX && !full;
    }
    void take_arguments(int count) { // which have no names yet
        for (int i = 0; i < count; ++i) target(i);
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
            const bool stays = s.a < most_locals
                                   ? !has(assigned, s.a) && !has(grows, s.a)
                                   : i && steps[i - 1].op == global && steps[i - 1].to == s.a && !call_functions();
            if (stays) s.op = row, add(rows, s.to);
        }
        for (step& s : steps)
            if (s.op == item && s.a < most_locals && has(rows, s.a)) s.op = field;
    }

private:
    bool is_function = false;
    int temporary = first_temporary;
    int loops = 0;              // around what is made now
    int branching = 0;          // what is made now is not always run
    bool full = false;          // more registers would be needed
    std::vector<uint8_t> whole, // locals that are used for more than their fields
        grows,                  // that change where they lie
        read;                   // that the statement has looked at so far

    // `i+:1` at the end of `while[i<n;...]` goes on with the condition by itself.
    void join_counter(int condition) {
        if (condition + 1 != here() || steps.back().op < holding || steps.back().op >= failing) return;
        step& last = steps[size_t(condition) - 1];
        const bool adds = last.op == verbs + int(tal_op::add), takes = last.op == verbs + int(tal_op::sub);
        if ((!adds && !takes) || last.b < first_constant || last.b >= first_temporary) return;
        const q_out by = constants[size_t(last.b - first_constant)];
        if (by.word >= val::boxed || whole_numbers::made<tal_op::add>[by.word][by.word] != by.word) return;
        if (!whole_numbers::is_finite(by.word, by.payload)) return;
        if (takes) last.b = uint16_t(constant({by.word, -by.payload}));
        last.op = uint16_t(steps.back().op - holding + counting);
    }

    uint16_t here() const { return uint16_t(steps.size()); }
    void begin(point p) {
        p.calls = p.node != p.loop && may_call(*p.node);
        points.push_back(p);
        read.clear();
    }
    bool calling() const { return points.back().calls; }
    // Steps that were made since then, and by none of its parts, are the node's own.
    void done_by(const q_node& n, size_t first) {
        node_of.resize(steps.size());
        for (size_t i = first; i < steps.size(); ++i)
            if (!node_of[i]) node_of[i] = &n;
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
    int call_number(called x) { return calls.push_back(x), int(calls.size()) - 1; }
    int look(int slot) { return add(read, local(slot)), slot; }

    static std::string_view inner_name(const q_node& n) { // of a word with one argument
        const bool calls = n.count == 2 && n.kids && n.row && n.value && !(n.flags & ~Q_NODE_UNUSED);
        return calls && n.row->monadic.name && n.value == q_registry_row_value(n.row, 1) ? n.row->monadic.name : "";
    }
    static bool is_word(const q_node& n, std::string_view name) {
        return n.kind == Q_RUN_OTHER && n.row && n.row->name == name && run::is_repeatable(n);
    }
    static bool is_false(const q_node& n) { return n.kind == Q_RUN_CONST && n.value->type == -TAL_B8 && !n.value->u8; }

    // ---- calls ----

    bool calls_function(const q_node& n) const {
        const int given = n.count - 1;
        if (n.kind != Q_RUN_OTHER || (n.flags & ~Q_NODE_UNUSED) || !n.kids || given < 1 || n.slot >= 0) return false;
        const q_node& head = *n.kids[0];
        if (given > q_bare_arguments::most || (given <= 2 && run::is_repeatable(n))) return false;
        if (n.value || n.run != run::call_of(head, given)) return false;
        if (head.kind == Q_RUN_CONST) return q_carrier(head.value) == Q_LAMBDA;
        return head.kind == Q_RUN_LOCAL ? functions.has(head.slot)
                                        : head.run == run::self || (head.run == run::global && names_function(head));
    }
    bool may_call(const q_node& n) const {
        if (n.kind >= Q_RUN_CONST || !n.kids) return false;
        return calls_function(n) || std::any_of(n.kids, n.kids + n.count, [this](auto* kid) { return may_call(*kid); });
    }
    // What was read stays where it is until its step runs; what is called before that may change the variable.
    int kept(int x, const q_node* const* next, int count = 1) {
        const bool calls = x >= first_temporary && calling() &&
                           std::any_of(next, next + count, [this](auto* kid) { return may_call(*kid); });
        size_t last = steps.size() - 1;
        while (calls && steps[last].op == aside) --last; // a part of the step before it
        const int op = calls ? int(steps[last].op) : int(aside);
        if (calls && (op < call || op > call_itself) && op != word && op != pair && (op < verbs || op >= holding))
            emit(own, 0, x);
        return x;
    }
    int called_function(const q_node& n, int want) {
        int from[q_bare_arguments::most + 1] = {};
        const int count = n.count - 1;
        for (int i = count - 1; i >= 0; --i) {
            const q_node& given = *n.kids[i + 1];
            from[i] = given.kind == Q_RUN_CONST ? constant(look_at(given.value)) // also `::`, in `f[]`
                                                : kept(expression(given), n.kids + 1, i);
            if (from[i] < 0) return -1;
        }
        const q_node& head = *n.kids[0];
        const bool last_use = want >= 0 && want < most_locals && std::count(from, from + count, want) == 1;
        const bool written = head.kind == Q_RUN_CONST;
        const int f = written ? constant({uintptr_t(head.value), 0}) : head.kind == Q_RUN_LOCAL ? look(head.slot) : 0;
        const int op = head.kind >= Q_RUN_CONST ? call_local : head.run == run::self ? call_itself : call;
        const int to = one_step(op, want, 2 + (count + 1) / 2, count);
        emit(aside, f, last_use, call_number({.node = &n, .head = &head}));
        for (int i = 0; i < count; i += 2) emit(aside, from[i], from[i + 1]);
        return to;
    }

    // The register that has its value, or -1. `want` is where the value had best be.
    int expression(const q_node& n, int want = -1) {
        const size_t first = steps.size();
        const int to = value_of(n, want);
        return done_by(n, first), to;
    }
    int value_of(const q_node& n, int want) {
        if (n.kind == Q_RUN_LOCAL) return add(whole, n.slot), look(n.slot);
        if (n.kind == Q_RUN_CONST) return n.value->type > TAL_DICT ? -1 : constant(look_at(n.value));
        if (n.run == run::set_local) return assigned_here(n);
        if (const q_quick_verb* verb = q_quick(n.row); verb && n.run == verb->change_local) return changed_here(n);
        if (n.kind != Q_RUN_OTHER || (n.flags & ~Q_NODE_UNUSED)) return -1;
        if (run::is_choice(n)) return choice(n, want);
        if (n.run == run::global) return one_step(global, want, 0, call_number({&n}));
        if (calls_function(n)) return called_function(n, want);
        if (q_quick_of(n)) {
            const int b = kept(expression(*n.kids[2]), n.kids + 1), a = b < 0 ? b : expression(*n.kids[1]);
            return a < 0 ? a : one_step(verbs + int(*n.row->dyadic.op), want, a, b);
        }
        if (inner_name(n) == "enlist") return collected(n.kids + 1, 1, want);
        if (n.run == run::list) return collected(n.kids, n.count, want);
        if (n.count == 2 && run::is_repeatable(n)) {
            if (const q_node* compared = calling() ? nullptr : opposite(n)) {
                const int b = expression(*compared->kids[2]), a = b < 0 ? b : expression(*compared->kids[1]);
                return a < 0 ? a : one_step(verbs + int(opposite(*compared->row->dyadic.op)), want, a, b);
            }
            const int a = expression(*n.kids[1]);
            const q_quick_word quick = run::quick_word_of(n), none = [](q_out) { return q_out{}; };
            const int op = inner_name(n) == "count" ? length : want < 0 && inner_name(n) == "key" ? keys : word;
            return a < 0 ? a : one_step(op, want, a, call_number({.node = &n, .word = quick ? quick : none}));
        }
        if (const q_node* dropped = n.count == 3 && is_word(n, "#") ? n.kids[2] : nullptr;
            dropped && dropped->count == 3 && is_word(*dropped, "_") && !calling()) { // a part of a text
            const int x = expression(*dropped->kids[2]), from = x < 0 ? x : expression(*dropped->kids[1]);
            const int count = from < 0 ? from : expression(*n.kids[1]);
            if (count < 0) return count;
            const int to = one_step(between, want, count, from);
            emit(aside, 0, x, call_number({&n}));
            return to;
        }
        if (const q_node* two = n.count == 3 && is_word(n, "in") ? n.kids[2] : nullptr;
            two && two->count == 3 && is_word(*two, ",")) { // which needs no list
            const int c = kept(expression(*two->kids[2]), two->kids + 1), b = c < 0 ? c : expression(*two->kids[1]);
            const int a = b < 0 ? b : expression(*n.kids[1]);
            if (a < 0 || may_call(*n.kids[1])) return -1;
            const int to = one_step(among, want, a, b);
            emit(aside, 0, c, call_number({&n}));
            return to;
        }
        if (n.count == 3 && run::is_repeatable(n)) {
            const int b = kept(expression(*n.kids[2]), n.kids + 1), a = b < 0 ? b : expression(*n.kids[1]);
            if (a < 0) return a;
            const int to = one_step(is_word(n, ",") ? join : pair, want, a, b);
            const q_quick_pair quick = run::quick_pair_of(n), none = [](q_out, q_out) { return q_out{}; };
            emit(aside, 0, 0, call_number({.node = &n, .pair = quick ? quick : none}));
            return to;
        }
        // Data at an index. A function there is found out when it goes aside.
        const bool one_or_two = (n.count == 2 || n.count == 3) && n.kids && !n.value;
        const bool indexes = one_or_two && n.kids[0]->run != run::self && !names_function(*n.kids[0]);
        if (indexes && n.run != run::apply && n.run == run::call_of(*n.kids[0], n.count - 1)) {
            const q_node &head = *n.kids[0], &index = *n.kids[1];
            const bool names_field = n.count == 2 && index.kind == Q_RUN_CONST && index.value->type == -TAL_SYM;
            if (names_field && indexes_variable(head) && !calling()) {
                const int row = expression(*head.kids[1]), x = row < 0 ? row : expression(*head.kids[0]);
                return x < 0 ? x : one_cell(want, x, row, constant(look_at(index.value))); // a field of a record
            }
            int last = n.count == 3 ? kept(expression(*n.kids[2]), n.kids, 2) : 0;
            int first = last < 0 ? last : kept(expression(*n.kids[1]), n.kids);
            const bool named =
                n.count == 2 && head.kind == Q_RUN_LOCAL && index.kind == Q_RUN_CONST && index.value->type == -TAL_SYM;
            int list = first < 0 ? first : named ? look(head.slot) : expression(head);
            if (list < 0) return list;
            if (n.count == 3) return one_cell(want, list, first, last);
            return one_step(list < most_locals || head.run == run::global ? item : part, want, list, first);
        }
        return -1;
    }
    // Whether a global is nothing to index, as far as one can tell yet.
    static bool names_function(const q_node& head) {
        const tal_t* value = head.run == run::global ? q_env_cell_get(&head.cell, head.name) : nullptr;
        return head.run == run::global && (!value || value->type < 0 || value->type > TAL_DICT);
    }
    static bool indexes_variable(const q_node& n) {
        const bool one = n.kind == Q_RUN_OTHER && n.count == 2 && n.kids && !n.value && !(n.flags & ~Q_NODE_UNUSED);
        const bool variable = one && (n.kids[0]->kind == Q_RUN_LOCAL || n.kids[0]->run == run::global);
        return variable && !names_function(*n.kids[0]) && n.run == run::call_of(*n.kids[0], 1);
    }
    // An assignment within an expression, which may be done twice where nothing before it has seen the old value.
    int assigned_here(const q_node& n) {
        if (n.slot >= most_locals || !n.kids) return -1;
        const int y = expression(*n.kids[0], target(n.slot));
        if (y < 0 || std::ranges::find(read, n.slot) != read.end()) return -1;
        if (y != n.slot) emit(move, n.slot, y);
        return add(whole, n.slot), look(n.slot);
    }
    // The same with a verb: `while[0<n-:1;...]`. When the statement goes aside, it begins with what there was.
    int changed_here(const q_node& n) {
        const size_t mine = points.size() - 1;
        const bool seen = std::ranges::find(read, n.slot) != read.end();
        if (seen || n.slot >= most_locals || points[mine].changed >= 0 || branching) return -1;
        const int before = one_step(move, -1, local(n.slot));
        points[mine].changed = int16_t(n.slot);
        points[mine].before = uint16_t(before);
        points[mine].since = here();
        const int y = expression(*n.kids[0]);
        if (y < 0) return -1;
        emit(verbs + int(*n.row->dyadic.op), target(n.slot), n.slot, y);
        return add(whole, n.slot), add(grows, n.slot), look(n.slot);
    }
    int collected(const q_node* const* items, int count, int want) {
        int from[most_collected + 1] = {};
        if (count > most_collected) return -1;
        for (int i = count - 1; i >= 0; --i)
            if ((from[i] = kept(expression(*items[i]), items, i)) < 0) return -1;
        const int to = one_step(collect, want, 0, count);
        for (int i = 0; i < count; i += 2) emit(aside, from[i], from[i + 1]);
        return to;
    }
    // `not x=y` is `x<>y`: the comparison that such a word is given, or null.
    static const q_node* opposite(const q_node& n) {
        const bool negates = inner_name(n) == "not" && q_quick_of(*n.kids[1]);
        return negates && is_compare(*n.kids[1]->row->dyadic.op) ? n.kids[1] : nullptr;
    }
    static tal_op opposite(tal_op op) {
        using enum tal_op;
        constexpr tal_op opposites[] = {ne, eq, ge, gt, le, lt};
        return opposites[int(op) - int(eq)];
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
        ++branching;
        const int to = choice_into(n, want < 0 ? new_register() : want);
        --branching;
        return to;
    }
    int choice_into(const q_node& n, int to) {
        const bool done = each_chosen(n, [&](const q_node& kid) {
            const int value = expression(kid, to);
            if (value >= 0 && value != to) emit(move, to, value);
            return value >= 0;
        });
        return done ? to : -1;
    }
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
    int truth(const q_node& n) {
        const q_quick_verb* verb = q_quick_of(n);
        const tal_op op = verb ? *n.row->dyadic.op : tal_op::add;
        if ((op != tal_op::min2 && op != tal_op::max2) || calling()) return expression(n);
        const int so_far = truth(*n.kids[2]);
        if (so_far < 0) return so_far;
        const q_node& compared = opposite(*n.kids[1]) ? *opposite(*n.kids[1]) : *n.kids[1];
        if (so_far < first_temporary || !q_quick_of(compared) || !is_compare(*compared.row->dyadic.op)) {
            const int a = truth(*n.kids[1]);
            return a < 0 ? a : one_step(verbs + int(op), -1, a, so_far);
        }
        const int b = expression(*compared.kids[2]), a = b < 0 ? b : expression(*compared.kids[1]);
        tal_op by = *compared.row->dyadic.op;
        if (&compared != n.kids[1]) by = opposite(by);
        if (a >= 0) emit((op == tal_op::min2 ? also : or_else) + int(by) - int(tal_op::eq), so_far, a, b);
        return a < 0 ? a : so_far;
    }
    // A step that jumps when the condition is that; -1 when there is none.
    int branch(const q_node& n, bool sense) {
        const size_t first = steps.size();
        const int at = branch_of(n, sense);
        return done_by(n, first), at;
    }
    int branch_of(const q_node& n, bool sense) {
        if (q_quick_of(n) && is_compare(*n.row->dyadic.op)) {
            const int b = kept(expression(*n.kids[2]), n.kids + 1), a = b < 0 ? b : expression(*n.kids[1]);
            return a < 0 ? a : emit((sense ? holding : failing) + int(*n.row->dyadic.op) - int(tal_op::eq), 0, a, b);
        }
        // The same kind of jump, as only loops look for who wants to stop them.
        if (const q_node* compared = calling() ? nullptr : opposite(n)) {
            const int b = expression(*compared->kids[2]), a = b < 0 ? b : expression(*compared->kids[1]);
            const int op = int(opposite(*compared->row->dyadic.op)) - int(tal_op::eq);
            return a < 0 ? a : emit((sense ? holding : failing) + op, 0, a, b);
        }
        if (!sense && !calling() && inner_name(n) == "not" && run::is_repeatable(n)) {
            const int a = truth(*n.kids[1]);
            return a < 0 ? a : emit(skips, 0, a);
        }
        const int a = truth(n);
        return a < 0 ? a : emit(sense ? holds : fails, 0, a);
    }
    // The same for a condition that goes aside by itself; `no` of its point is to be filled in.
    bool test(const q_node& n, bool sense, int to, const q_node* loop = nullptr) {
        begin({.node = &n, .loop = loop, .condition = true});
        const size_t mine = points.size() - 1;
        if (sense && run::is_choice(n) && n.count == 3 && is_false(*n.kids[2])) { // `while[$[a;b;0b];...]`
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

    // What a function answers with its last statement, or wherever it leaves.
    bool answers(const q_node& n) {
        const q_run_fn runs = plain_run(n);
        const int before = temporary;
        if (n.kind == Q_RUN_RETURN) return answers(*n.kids[0]);
        if (runs == run::if_ || runs == run::while_ || runs == run::do_)
            return statement(n, true) && answers_with({uintptr_t(&__tal_null), 0});
        if (n.kind == Q_RUN_CONST) return begin({&n}), answers_with(look_at(n.value));
        if (n.run == run::block) {
            const auto first = [&](auto* kid) { return statement(*kid, true); };
            return std::all_of(n.kids, n.kids + n.count - 1, first) && answers(*n.kids[n.count - 1]);
        }
        if (run::is_choice(n)) {
            for (int i = 0; i + 1 < n.count; i += 2) {
                if (!test(*n.kids[i], false, 0)) return false;
                const size_t tested = points.size() - 1, jumps = steps.size() - 1;
                if (!answers(*n.kids[i + 1])) return false;
                steps[jumps].to = points[tested].no = here();
            }
            temporary = before;
            return n.count % 2 ? answers(*n.kids[n.count - 1]) : answers_with({uintptr_t(&__tal_null), 0});
        }
        begin({.node = &n, .answers = true});
        const int x = expression(n);
        temporary = before;
        if (x >= 0) emit(leave, 0, x), done_by(n, steps.size() - 1);
        return x >= 0;
    }
    bool answers_with(q_out x) { return emit(leave, 0, constant(x)), true; }

    // What a statement does. One that always runs has to have steps of its own.
    bool statement(const q_node& n, bool always) {
        const size_t length = steps.size(), known = points.size();
        const int before = temporary;
        const q_run_fn runs = plain_run(n);
        bool done = n.kind >= Q_RUN_CONST; // `::` where nothing is to be done
        if (is_function && n.kind == Q_RUN_RETURN) {
            done = answers(n);
        } else if (n.kind == Q_RUN_OTHER || n.kind == Q_RUN_RETURN_IF) {
            if (runs == run::if_) done = branches(n, false);
            else if (run::is_choice(n)) done = branches(n, true);
            else if (runs == run::while_ || runs == run::do_) done = loop(n);
            else if (n.run == run::block)
                done = std::all_of(n.kids, n.kids + n.count, [&](auto* kid) { return statement(*kid, always); });
            else {
                begin({&n});
                done = assignment(n);
                done_by(n, length);
                points[known].yes = here();
            }
        }
        temporary = before;
        if (done || full || always) return done && !full;
        steps.resize(length);
        point_of.resize(length);
        node_of.resize(length);
        points.resize(known);
        begin({&n});
        emit(aside);
        points.back().yes = here();
        return true;
    }

    // `d,:(enlist k)!enlist v`
    static bool is_one_entry(const q_node& n) {
        if (n.run != run::extend || n.slot < 0 || n.slot >= most_locals) return false;
        const q_node& entry = *n.kids[0];
        return entry.count == 3 && is_word(entry, "!") && run::quick_pair_of(entry) &&
               inner_name(*entry.kids[1]) == "enlist" && inner_name(*entry.kids[2]) == "enlist";
    }
    bool enters(const q_node& n) {
        const q_node& entry = *n.kids[0];
        const int value = expression(*entry.kids[2]->kids[1]);
        const int key = value < 0 ? value : expression(*entry.kids[1]->kids[1]);
        if (key < 0) return false;
        add(grows, n.slot);
        const int list = local(n.slot);
        emit(enter, value, list, key);
        const int on = emit(aside);
        const auto enlisted = [this](int x) {
            const int to = one_step(collect, x < first_temporary ? -1 : x, 0, 1);
            emit(aside, x);
            return to;
        };
        const int values = enlisted(value), keys = enlisted(key), made = one_step(pair, -1, keys, values);
        emit(aside, 0, 0, call_number({.node = &entry, .pair = run::quick_pair_of(entry)}));
        emit(push, list, made);
        steps[size_t(on)].b = here();
        return true;
    }

    // `t,:enlist`a`b!(x;y)`
    static bool is_one_record(const q_node& n) {
        if (n.run != run::extend || n.slot < 0 || n.slot >= most_locals || inner_name(*n.kids[0]) != "enlist")
            return false;
        const q_node& record = *n.kids[0]->kids[1];
        if (record.count != 3 || !is_word(record, "!") || !run::quick_pair_of(record)) return false;
        const q_node &names = *record.kids[1], &values = *record.kids[2];
        return names.kind == Q_RUN_CONST && names.value->type == TAL_SYM && values.run == run::list &&
               values.count == names.value->len && values.count <= most_collected;
    }
    bool inserts(const q_node& n) {
        const q_node &record = *n.kids[0]->kids[1], &values = *record.kids[2];
        int from[most_collected + 1] = {};
        for (int i = values.count - 1; i >= 0; --i)
            if ((from[i] = expression(*values.kids[i])) < 0) return false;
        add(grows, n.slot);
        const int table = local(n.slot), names = constant(look_at(record.kids[1]->value));
        const auto registers_behind = [&] {
            for (int i = 0; i < values.count; i += 2) emit(aside, from[i], from[i + 1]);
        };
        emit(insert, table, names, values.count);
        registers_behind();
        const int on = emit(aside), list = one_step(collect, -1, 0, values.count);
        registers_behind();
        const int made = one_step(pair, -1, names, list);
        emit(aside, 0, 0, call_number({.node = &record, .pair = run::quick_pair_of(record)}));
        emit(add_one, table, made);
        steps[size_t(on)].b = here();
        return true;
    }

    // `n+:1` and `d[k]:v` of a global, between the statements of a function.
    bool changes_global(const q_node& n) {
        const q_quick_verb* verb = q_quick(n.row);
        const bool one = n.run == run::set_global || (verb && n.run == verb->change_global);
        if (!is_function || loops || (!one && n.run != run::store_global && n.run != run::change_at_global))
            return false;
        const int y = kept(expression(*n.kids[0]), n.kids + 1, n.count - 1);
        const int at = y < 0 || one ? y : expression(*n.kids[1]);
        if (at >= 0) emit(outside, y, at, call_number({&n}));
        return at >= 0;
    }

    bool assignment(const q_node& n) {
        if (n.slot < 0 && n.kids) return changes_global(n);
        if (n.slot < 0 || !n.kids || n.slot >= most_locals) return false;
        if (n.run == run::shorten) {
            if (calling()) return false;
            const int y = expression(*n.kids[0]->kids[n.number ? 2 : 1]);
            add(grows, n.slot);
            if (y >= 0) emit(drop, local(n.slot), y, int(n.number));
            return y >= 0;
        }
        if (!calling() && is_one_entry(n)) return enters(n);
        if (!calling() && is_one_record(n)) return inserts(n);
        const q_quick_verb* verb = q_quick(n.row);
        const bool lengthens =
            n.run == run::store && n.count == 2 && n.kids[1]->kind != Q_RUN_HOLE && n.row && n.row->calls(q_join);
        const bool sets = n.run == run::set_local, changes = verb && n.run == verb->change_local;
        const bool one = n.run == run::store_local || n.run == run::store_entry || n.run == run::change_at_local;
        const int levels = one || lengthens ? 1 : n.run == run::store_cell && (!n.value || verb) ? 2 : 0;
        if (!sets && !changes && !levels && n.run != run::extend) return false;
        if (!sets) add(grows, n.slot);
        if (levels) return stores(n, *n.kids[0], levels, lengthens);
        const bool adds_one = n.run == run::extend && inner_name(*n.kids[0]) == "enlist" && !calling();
        const int y = expression(adds_one ? *n.kids[0]->kids[1] : *n.kids[0], sets ? target(n.slot) : -1);
        if (y < 0) return false;
        if (sets && y != n.slot) emit(move, n.slot, y);
        if (changes) emit(verbs + int(*n.row->dyadic.op), target(n.slot), n.slot, y);
        if (n.run == run::extend) emit(adds_one ? add_one : push, local(n.slot), y);
        return true;
    }

    // `x[i]:value` and `x[i;j]:value`, with a verb or without.
    bool stores(const q_node& n, const q_node& value, int levels, bool lengthens) {
        const bool replaces = levels == 1 && !n.value && value.kind == Q_RUN_OTHER && !calling();
        if (replaces && run::is_choice(value) && value.count % 2) { // each value that it may have goes there by itself
            ++branching;
            const bool done = each_chosen(value, [&](const q_node& one) { return stores(n, one, levels, lengthens); });
            --branching;
            return done;
        }
        const bool joins = replaces && value.count == 3 && is_word(value, ",") && is_place(n, *value.kids[1]);
        const bool adds_one = joins && inner_name(*value.kids[2]) == "enlist";
        const bool one_text = levels == 1 && inner_name(*n.kids[1]) == "enlist" && !calling(); // `d[enlist"ab"]:y`
        const bool one_value = one_text && replaces && inner_name(value) == "enlist";          // `...:enlist y`
        const q_node& stored = adds_one    ? *value.kids[2]->kids[1]
                               : joins     ? *value.kids[2]
                               : one_value ? *value.kids[1]
                                           : value;
        int y = kept(expression(stored), n.kids + 1, levels);
        if (y < 0) return false;
        if (y == n.slot) y = one_step(move, -1, y); // `x[i;j]:x`: a second owner, so that no list gets into itself
        const int last = kept(expression(one_text ? *n.kids[1]->kids[1] : *n.kids[levels]), n.kids + 1, levels - 1);
        const int first = last < 0 || levels == 1 ? last : expression(*n.kids[1]), list = local(n.slot);
        if (first < 0) return false;
        if (one_text) emit(one_key, one_value ? constant({val::b8, 1}) : y, last, list);
        if (lengthens || joins) return emit(adds_one ? add_to : lengthen, y, list, last), true;
        if (n.value && levels == 1) {
            emit(amend, y, list, last);
            emit(aside, 0, 0, int(*n.row->dyadic.op));
            return true;
        }
        emit(levels == 1 ? store : n.value ? alter : put, y, list, first);
        if (levels == 2) emit(aside, 0, last, n.value ? int(*n.row->dyadic.op) : 0);
        return true;
    }
    // Whether an expression is the item that `x[i]:y` writes, as in `x[i]:x[i],z`.
    static bool is_place(const q_node& store, const q_node& item) {
        const bool indexes = item.kind == Q_RUN_OTHER && item.count == 2 && item.kids && !item.value &&
                             item.kids[0]->kind == Q_RUN_LOCAL && item.kids[0]->slot == store.slot &&
                             item.run == run::call_of(*item.kids[0], 1);
        if (!indexes || store.kids[1]->kind != item.kids[1]->kind) return false;
        const q_node &a = *store.kids[1], &b = *item.kids[1];
        return a.kind == Q_RUN_LOCAL ? a.slot == b.slot : a.kind == Q_RUN_CONST && tal_equal(a.value, b.value);
    }
};

} // namespace

// Puts what was made into the store. Of the registers only those lie side by side that are needed: so many locals.
static void keep(translation& made, int locals, node_store& store, step_code* code) {
    const int temporary = locals + int(made.constants.size());
    const auto place = [&](int x) {
        const int at = x < first_constant    ? x
                       : x < first_temporary ? locals + x - first_constant
                                             : temporary + x - first_temporary;
        return uint16_t(at * int(sizeof(q_out)));
    };
    const auto kept = [&store](const auto& items) {
        using item = std::decay_t<decltype(items[0])>;
        item* copy = store.make<item>(int64_t(items.size()) + 1);
        if (copy) std::ranges::copy(items, copy);
        return copy;
    };
    for (step& s : made.steps) {
        const bool compares = s.op >= holding && s.op < counting;
        const bool jumps = s.op == jump || s.op == again || s.op == holds || s.op == fails || s.op == skips || compares;
        s.to = jumps ? uint16_t(s.to - (&s - made.steps.data())) : place(s.to);
        const bool calls = s.op >= call && s.op <= call_itself;
        if (!calls) s.a = place(s.a);
        const bool counts = s.op == aside || s.op == global || s.op == word || s.op == length || s.op == keys ||
                            s.op == collect || s.op == insert || s.op == drop || s.op == outside || calls;
        if (!counts) s.b = place(s.b);
    }
    for (point& p : made.points) p.before = uint16_t(place(p.before) / sizeof(q_out));
    made.node_of.resize(made.steps.size());
    code->steps = kept(made.steps);
    code->count = int(made.steps.size());
    code->point_of = kept(made.point_of);
    code->node_of = kept(made.node_of);
    code->points = kept(made.points);
    code->calls = kept(made.calls);
    const int arguments = code->function ? code->function->params : locals;
    made.constants.insert(made.constants.begin(), size_t(locals - arguments), q_out{uintptr_t(&q_empty_list), 0});
    code->initial = kept(made.constants);
    code->first_initial = uint16_t(arguments * int(sizeof(q_out)));
    code->used = kept(made.used);
    code->assigned = kept(made.assigned);
    code->initial_count = int(made.constants.size());
    code->used_count = int(made.used.size());
    code->assigned_count = int(made.assigned.size());
    code->first_constant = place(first_constant);
    code->first_temporary = place(first_temporary);
    code->end = std::max<uint16_t>(place(made.most_used), fewest_registers * sizeof(q_out));
    code->may_call = made.call_functions();
}

q_node* q_on_registers(q_node* n, const q_function_slots& functions, node_store& store) {
    translation made(functions);
    if (!made.loop(*n)) return n;
    made.keep_rows();
    auto* loop = store.make<number_loop>();
    if (!loop) return nullptr;
    static_cast<q_node&>(*loop) = *n;
    loop->plain = n->run;
    loop->run = run::number_loop;
    for (point& p : made.points) { // traces look for the node that is in the tree
        if (p.node == n) p.node = loop;
        if (p.loop == n) p.loop = loop;
    }
    keep(made, made.used.empty() ? 0 : *std::ranges::max_element(made.used) + 1, store, &loop->code);
    return store.failed() ? nullptr : loop;
}

const step_code* q_function_on_registers(const q_code& code, const q_function_slots& functions, node_store& store) {
    translation made(functions);
    if (code.slots > most_locals || !made.function(code)) return nullptr;
    made.keep_rows();
    made.take_arguments(code.params);
    auto* kept = store.make<step_code>();
    if (!kept) return nullptr;
    kept->function = &code;
    keep(made, code.slots, store, kept);
    return store.failed() ? nullptr : kept;
}
