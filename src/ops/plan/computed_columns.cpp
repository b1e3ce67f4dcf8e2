// What a plan computes of the rows in force: block by block where the engine has loops for it, else word by word.
#include <cstdlib>

#include "ops/items/cast.h"
#include "ops/plan/run.h"
#include "ops/rows/collect.h"

ref missing_column(int64_t name) {
    return tal_error("schema", "no column %s", std::string(tal_sym_text(name)).c_str());
}

int plan_values::add(int step) {
    constexpr int unknown = -2;
    if (known.empty()) known.resize(size_t(steps.size()), unknown);
    int& made = known[size_t(step)];
    if (made != unknown) return made;
    const plan_step& s = steps[step];
    if (s.op == plan_op::column) {
        tal_t* column = tal_table_get_col(table, s.name);
        return made = column ? e.column(column) : expression::refused;
    }
    if (s.op == plan_op::constant) return made = e.constant(s.value);
    const int x = add(s.uses[0].step);
    if (x < 0) return made = x;
    const plan_opcode& word = opcode(s.op);
    if (s.op == plan_op::choose) return made = e.choose(x, add(s.uses[1].step), add(s.uses[2].step));
    if (s.op == plan_op::in) {
        const plan_step& set = steps[s.uses[1].step];
        return made =
                   set.op == plan_op::constant && tal_is_vector(set.value) ? e.in(x, set.value) : expression::refused;
    }
    if (s.uses.size() == 1) return made = e.call(s.unary ? s.unary : word.unary, x);
    const int y = add(s.uses[1].step);
    if (y < 0) return made = y;
    return made = word.loop >= 0 ? e.apply(tal_op(word.loop), x, y) : e.call(s.binary ? s.binary : word.binary, x, y);
}

static ref as_column(ref value, int64_t n) {
    return !value.failed() && tal_is_atom(value) ? repeat_atom(value, n) : std::move(value);
}

// Items of two columns as the flags say: of any one type, or numbers.
static ref chosen_items(const ref& flags, ref yes, ref no, int64_t n) {
    if (std::abs(flags->type) != TAL_B8)
        return tal_error("type", "if: a condition must be boolean, got %s", tal_type_name(flags->type));
    const ref which = as_column(flags.share(), n);
    yes = as_column(std::move(yes), n), no = as_column(std::move(no), n);
    if (which.failed()) return which.share();
    if (yes.failed()) return yes;
    if (no.failed()) return no;
    if (const int8_t both = type_of_either(yes->type, no->type); both > 0 && yes->type != no->type)
        (yes->type == both ? no : yes) = cast_items(both, yes->type == both ? no : yes, cast_rule::cut);
    if (yes.failed()) return yes;
    if (no.failed()) return no;
    const ref sides = tal_list_append(tal_list_append(tal_list_new(2), yes), no);
    if (sides.failed()) return sides.share();
    std::optional<ref> both;
    if (yes->type == no->type) both = join_alike(sides);
    if (!both)
        return tal_error("type", "if: both sides must be of one type, got %s and %s", tal_type_name(yes->type),
                         tal_type_name(no->type));
    if (both->failed()) return both->share();
    buffer<int64_t> at(n + 1);
    if (!at) return tal_oom();
    for (int64_t i = 0; i < n; ++i) at[i] = tal_data<uint8_t>(which)[i] ? i : n + i;
    return gather(*both, at.get(), n);
}

// Word by word on whole columns: what the engine has no loops for, and what is to tell why it cannot be.
static ref value_by_words(const plan& p, int root, const plan_rows& of) {
    std::vector<ref> known(size_t(p.size()));
    auto find = [&](auto&& self, int step, bool whole) -> ref {
        ref& made = known[size_t(step)];
        if (made) return made.share();
        const plan_step& s = p[step];
        if (s.op == plan_op::constant) {
            if (whole || tal_is_atom(s.value)) return s.value.share();
            return tal_error("type", "a constant must be an atom, got %s", tal_type_name(s.value->type));
        }
        if (s.op == plan_op::column) {
            tal_t* column = tal_table_get_col(of.table, s.name);
            made = column ? of.rows.column(column) : missing_column(s.name);
            // Words look at what an enumeration stands for.
            if (step != root && made->type == TAL_ENUM && tal_enum_image) made = tal_enum_image(made);
            return made.share();
        }
        const ref x = self(self, s.uses[0].step, false);
        if (x.failed()) return x.share();
        const plan_opcode& word = opcode(s.op);
        if (s.uses.size() == 1) return (made = (s.unary ? s.unary : word.unary)(x)).share();
        ref y = self(self, s.uses[1].step, word.whole);
        if (y.failed()) return y;
        if (s.op == plan_op::choose) {
            ref no = self(self, s.uses[2].step, false);
            if (no.failed()) return no;
            return (made = chosen_items(x, std::move(y), std::move(no), of.rows.count())).share();
        }
        return (made = (s.binary ? s.binary : word.binary)(x, y)).share();
    };
    return find(find, root, false);
}

ref plan_run::value(int step, const plan_rows& of) const {
    const plan_step& s = steps[step];
    if (s.op != plan_op::column && s.op != plan_op::constant) {
        expression e;
        const int made = plan_values(steps, of.table, e).add(step);
        if (made >= 0 && e.is_constant(made)) return share(e.constant_of(made));
        if (made >= 0 && !e.column_of(made)) return evaluate(e, made, of.rows);
    }
    return value_by_words(steps, step, of);
}

ref plan_run::column(int step, const plan_rows& of) const { return as_column(value(step, of), of.rows.count()); }
