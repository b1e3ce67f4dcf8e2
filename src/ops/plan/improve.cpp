// What makes a plan quicker without changing its answer:
//
//   constants       what stands on constants alone is one; `true and x` is x where x is boolean
//   filters         are taken apart, cheap conditions first, and move down: below sorts and projections, into groups
//                   by whose keys they choose, to the side of a join that they look at
//   rows            are cut off before columns are computed of them
//   idioms          the first of what was sorted is the least; how many groups there are is a count of distinct values
//
// Steps are only added. One that several others read keeps its place, so that it is still found once.
#include <algorithm>
#include <map>
#include <new>

#include "ops/plan/plan.h"

namespace {

class improver {
public:
    improver(plan& p, int root) : steps(p), readers(p.readers(root)), better(readers.size(), plan::refused) {}

    int table(int step) {
        int& made = better[size_t(step)];
        if (made >= 0) return made;
        plan_step s = steps[step].copy();
        for (int& input : s.tables) {
            if (input < 0) continue;
            input = table(input);
            if (input < 0) return input;
        }
        if (opcode(s.op).inputs == 1) { // else their keys belong to two tables
            for (plan_use& use : s.uses) {
                if (use.step >= 0) use.step = folded(s.tables[0], use.step);
                if (use.other >= 0) use.other = folded(s.tables[0], use.other);
            }
        }
        if (s.op == plan_op::filter) made = filter(s);
        else if (s.op == plan_op::head || s.op == plan_op::tail) made = cut(std::move(s));
        else if (s.op == plan_op::group && !s.count) made = steps.add(totals(std::move(s)));
        else made = steps.add(std::move(s));
        if (made >= 0 && readers[size_t(step)] > 1) kept.push_back(made);
        return made;
    }

private:
    plan& steps;
    std::vector<int> readers, better;
    std::vector<int> kept; // several steps read them

    const tal_t* constant(int step) const {
        return steps[step].op == plan_op::constant ? steps[step].value.get() : nullptr;
    }
    bool is(int step, bool flag) const {
        const tal_t* value = constant(step);
        return value && value->type == -TAL_B8 && bool(value->u8) == flag;
    }

    // A value with other inputs; f(input) answers them.
    template <class F>
    int with_inputs(int step, F&& f) {
        plan_uses uses = steps[step].uses;
        bool same = true;
        for (plan_use& use : uses) {
            const int input = f(use.step);
            if (input < 0) return input;
            same &= input == std::exchange(use.step, input);
        }
        if (same) return step;
        plan_step s = steps[step].copy();
        s.uses = std::move(uses);
        return steps.add(std::move(s));
    }

    // ---- constants

    int folded(int table, int step) {
        std::map<int, int> known;
        const auto fold = [&](auto&& self, int at) -> int {
            if (steps[at].uses.empty()) return at;
            const auto [place, fresh] = known.try_emplace(at, at);
            if (!fresh) return place->second;
            const int made = with_inputs(at, [&](int input) { return self(self, input); });
            return place->second = made < 0 ? at : simpler(table, made);
        };
        return fold(fold, step);
    }

    int simpler(int table, int step) {
        const plan_step& s = steps[step];
        if (s.op == plan_op::call || s.op == plan_op::phrase) return step;
        if (s.op == plan_op::choose) {
            const tal_t* flag = constant(s.uses[0].step);
            const int side = s.uses[flag && flag->u8 ? 1 : 2].step;
            const int8_t type = flag ? steps.type(table, step) : int8_t(0);
            return type && steps.type(table, side) == type ? side : step;
        }
        const int x = s.uses[0].step, y = s.uses.size() > 1 ? s.uses[1].step : x;
        if (constant(x) && constant(y)) { // by the same functions that the rows would go through
            if (!tal_is_atom(constant(x)) || (!opcode(s.op).whole && !tal_is_atom(constant(y)))) return step;
            tal_t *a = steps[x].value, *b = steps[y].value;
            const plan_opcode& word = opcode(s.op);
            const ref value = word.unary ? word.unary(a) : word.binary(a, b);
            return value.failed() || !tal_is_atom(value) ? step : steps.constant(value);
        }
        if (s.op != plan_op::both && s.op != plan_op::either) return step;
        const bool rules = s.op == plan_op::either; // the flag that decides alone
        for (const auto& [flag, other] : {std::pair(x, y), std::pair(y, x)}) {
            if (!constant(flag) || steps.type(table, other) != TAL_B8) continue;
            if (is(flag, rules)) return flag;
            if (is(flag, !rules)) return other;
        }
        return step;
    }

    // ---- filters

    int filter(const plan_step& s) {
        std::vector<int> tests;
        for (const plan_use& use : s.uses) take_apart(s.tables[0], use.step, &tests);
        const auto is_flag = [&](int test) { return steps.type(s.tables[0], test) == TAL_B8; };
        if (std::ranges::any_of(tests, [&](int test) { return is(test, false); }) &&
            std::ranges::all_of(tests, is_flag))
            return steps.head(s.tables[0], 0);
        std::erase_if(tests, [&](int test) { return is(test, true); });
        return place(s.tables[0], std::move(tests));
    }

    void take_apart(int table, int test, std::vector<int>* out) {
        const plan_step& s = steps[test];
        const auto is_flag = [&](const plan_use& use) { return steps.type(table, use.step) == TAL_B8; };
        if (s.op == plan_op::both && std::ranges::all_of(s.uses, is_flag)) {
            for (const plan_use& use : s.uses) take_apart(table, use.step, out);
        } else if (std::ranges::find(*out, test) == out->end()) {
            out->push_back(test);
        }
    }

    // The conditions on a table, as far down as each of them can go.
    int place(int table, std::vector<int> tests) {
        if (tests.empty()) return table;
        // What may fail does so only where rows are left, so all others keep their places around it.
        const auto is_sure = [&](int test) { return steps.type(table, test) == TAL_B8; };
        if (!std::ranges::all_of(tests, is_sure)) return steps.filter(table, tests);
        plan_step s = steps[table].copy();
        const bool is_kept = std::ranges::find(kept, table) != kept.end();
        std::vector<int> below, right;
        if (s.op == plan_op::filter) {
            for (const plan_use& use : s.uses) below.push_back(use.step);
            if (!is_kept && std::ranges::all_of(below, is_sure)) {
                below.insert(below.end(), tests.begin(), tests.end());
                return place(s.tables[0], std::move(below));
            }
            below.clear();
        }
        const bool may_fail = std::ranges::any_of(
            s.uses, [&](const plan_use& use) { return use.step >= 0 && !steps.type(s.tables[0], use.step); });
        if (!is_kept && !may_fail) {
            std::erase_if(tests, [&](int test) {
                const int moved = as_below(s, test);
                if (moved >= 0) below.push_back(moved);
                else if (looks_right(s, test)) right.push_back(test);
                else return false;
                return true;
            });
        }
        if (!below.empty() || !right.empty()) {
            s.tables[0] = place(s.tables[0], std::move(below));
            if (!right.empty()) s.tables[1] = place(s.tables[1], std::move(right));
            if (s.tables[0] < 0 || (s.tables[1] < 0 && opcode(s.op).inputs > 1)) return plan::refused;
            table = steps.add(std::move(s));
        }
        if (tests.empty() || table < 0) return table;
        std::ranges::stable_sort(tests, {}, [&](int test) { return cost(table, test); });
        return steps.filter(table, tests);
    }

    // Whether a condition on the pairs of a join says the same of their right rows.
    bool looks_right(const plan_step& s, int test) const {
        if (s.op != plan_op::join || s.kind != plan_join::inner) return false;
        bool reads = false;
        const auto look = [&](auto&& self, int at) -> bool {
            const plan_step& value = steps[at];
            if (value.op != plan_op::column)
                return std::ranges::all_of(value.uses, [&](const plan_use& use) { return self(self, use.step); });
            reads = true;
            return !steps.has_column(s.tables[0], value.name) && steps.type(s.tables[1], at);
        };
        return look(look, test) && reads;
    }

    // What a condition on a step's result is on its input; `refused` where it has to stay.
    int as_below(const plan_step& s, int test) {
        if (!opcode(s.op).lets_pass || s.kind == plan_join::full) return plan::refused;
        if (s.op == plan_op::sort) return test;
        const bool makes_columns = opcode(s.op).columns == plan_columns::made;
        bool reads = false;
        std::map<int, int> known;
        const auto move = [&](auto&& self, int at) -> int {
            const plan_step& value = steps[at];
            if (value.op == plan_op::column) {
                reads = true;
                if (!makes_columns) return steps.type(s.tables[0], at) ? at : plan::refused;
                const auto use = std::ranges::find(s.uses, value.name, &plan_use::name);
                if (use == s.uses.end() || use->total) return plan::refused;
                // Keys that are equal need not be the same: 0 and -0, 1 and 1f in lists.
                const bool same = use->type && use->type <= TAL_TIME && use->type != TAL_F32 && use->type != TAL_F64 &&
                                  use->type != TAL_DATETIME;
                return s.op == plan_op::group && !same ? plan::refused : use->step;
            }
            if (value.uses.empty()) return at;
            const auto [place, fresh] = known.try_emplace(at, plan::refused);
            if (!fresh) return place->second;
            return place->second = with_inputs(at, [&](int input) { return self(self, input); });
        };
        const int moved = move(move, test);
        return reads ? moved : plan::refused;
    }

    // A comparison with a constant may find an index, and long items cost more than short ones.
    int cost(int table, int test) const {
        const plan_step& s = steps[test];
        if (s.uses.empty()) return 0;
        const int8_t type = steps.type(table, s.uses[0].step);
        const bool plain =
            steps[s.uses[0].step].op == plan_op::column && (s.uses.size() == 1 || constant(s.uses[1].step));
        const bool equal = s.op == plan_op::eq || s.op == plan_op::in;
        const int width = type && type <= TAL_TIME ? tal_type_sizes[type] : 32;
        return (plain ? 0 : 500) + (s.op == plan_op::call ? 1000 : 0) + (equal ? 0 : 100) + width;
    }

    // Rows that nobody will see need no new columns.
    int cut(plan_step s) {
        const int outputs = s.tables[0];
        const bool may_fail = std::ranges::any_of(steps[outputs].uses, [](const plan_use& use) { return !use.type; });
        const bool is_kept = std::ranges::find(kept, outputs) != kept.end();
        if (steps[outputs].op != plan_op::project || may_fail || is_kept) return steps.add(std::move(s));
        plan_step above = steps[outputs].copy();
        s.tables[0] = above.tables[0];
        above.tables[0] = cut(std::move(s));
        return above.tables[0] < 0 ? plan::refused : steps.add(std::move(above));
    }

    // ---- idioms

    // Totals of all rows need no sorted ones.
    plan_step totals(plan_step s) {
        const plan_step& below = steps[s.tables[0]];
        if (below.op == plan_op::group && below.count == 1 && below.uses.size() == 1 && s.uses.size() == 1 &&
            s.uses[0].total == agg::count && below.uses[0].type && below.uses[0].type <= TAL_TIME) {
            s.uses[0].total = agg::distinct;
            s.uses[0].step = below.uses[0].step;
            s.tables[0] = below.tables[0];
            return s;
        }
        const auto is_known = [&](const plan_use& key) { return steps.type(below.tables[0], key.step) != 0; };
        if (below.op != plan_op::sort || !std::ranges::all_of(below.uses, is_known)) return s;
        const int8_t type = steps.type(below.tables[0], below.uses[0].step);
        const bool real = type == TAL_F32 || type == TAL_F64 || type == TAL_DATETIME; // 0 and -0 are equal
        plan_uses uses = s.uses;
        for (plan_use& use : uses) {
            if (use.total == agg::count || use.total == agg::min || use.total == agg::max) continue;
            // Nulls are the least, and no minimum: what ends with them is known only from the other end.
            const bool ends = use.total == (below.uses[0].descends ? agg::first : agg::last);
            const bool key = use.step >= 0 && steps[use.step].op == plan_op::column &&
                             steps[below.uses[0].step].op == plan_op::column &&
                             steps[use.step].name == steps[below.uses[0].step].name;
            if (!ends || !key || real || type > TAL_TIME) return s;
            use.total = agg::max;
        }
        s.uses = std::move(uses);
        s.tables[0] = below.tables[0];
        return s;
    }
};

} // namespace

int plan::improve(int root) {
    if (root < 0 || !makes_table(steps[size_t(root)].op)) return root;
    try {
        const int made = improver(*this, root).table(root);
        return made < 0 ? root : made; // deeper than it may be
    } catch (const std::bad_alloc&) {
        return root;
    }
}
