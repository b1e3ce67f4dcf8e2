// What a plan computes of the rows in force: block by block where the engine has loops for it, else word by word.
#include <cstdlib>

#include "ops/items/cast.h"
#include "ops/plan/run.h"
#include "ops/rows/collect.h"

// Works out the values of a plan's steps for the rows in force, in one of two ways. A step that is
// more than a column, a constant or a phrase is first offered to the engine as nodes of an
// expression. Where that is refused or comes to a bare column, the step is worked out on whole
// columns by the functions of its words, which also give the error to report. Phrases take whole
// inputs, or inputs arranged by group, and both ways read their plain values from one cache in
// row_values.
ref missing_column(int64_t name) {
    return tal_error("schema", "no column %s", std::string(tal_sym_text(name)).c_str());
}

// ---- loops -------------------------------------------------------------------------------------------------

int plan_values::add(int step) {
    // Answers the node that a step became in e, or a negative number where the engine has no way.
    // The answer is kept for each step, refusals too, so what several steps read becomes one node;
    // -2 marks a step not tried yet.
    constexpr int unknown = -2;
    if (known.empty()) known.resize(size_t(steps.size()), unknown);
    // This reference outlives the recursion below because known gets its full size at the first
    // call and is not resized later.
    int& made = known[size_t(step)];
    if (made != unknown) return made;
    const plan_step& s = steps[step];
    if (s.op == plan_op::column) {
        tal_t* column = tal_table_get_col(at.of.table, s.name);
        return made = column ? e.column(column) : expression::refused;
    }
    if (s.op == plan_op::constant) return made = e.constant(s.value);
    if (s.op == plan_op::row_number) return made = e.row_number();
    if (s.op == plan_op::phrase) {
        const ref value = at.phrase(step); // which keeps it
        if (tal_is_atom(value)) return made = e.constant(value);
        // Columns in the expression are whole table columns, while a phrase has one item for each
        // row in force. The two line up only when every row is in force: with rows 2 and 5 chosen,
        // item 1 of the phrase belongs to row 5, not row 1.
        const bool column = tal_is_vector(value) && value->len == at.of.rows.count() && at.of.rows.is_all();
        return made = column ? e.column(value) : expression::refused;
    }
    const plan_opcode& word = opcode(s.op);
    const int x = add(s.uses[0].step);
    if (x < 0) return made = x;
    if (s.op == plan_op::choose) return made = e.choose(x, add(s.uses[1].step), add(s.uses[2].step));
    if (s.uses.size() == 1) return made = e.call(s.unary ? s.unary : word.unary, x);
    if (word.whole) {
        const plan_step& second = steps[s.uses[1].step];
        // The second operand is taken as one value, not item by item, so it must be known before
        // the loop runs. A constant or a phrase is; anything computed by row goes to by_words.
        if (second.op != plan_op::constant && second.op != plan_op::phrase) return made = expression::refused;
        const ref whole = second.op == plan_op::phrase ? at.phrase(s.uses[1].step) : second.value.share();
        if (whole.failed()) return made = expression::refused;
        if (s.op == plan_op::in) return made = tal_is_vector(whole) ? e.in(x, whole) : expression::refused;
        return made = e.call(s.binary ? s.binary : word.binary, x, e.constant(whole));
    }
    const int y = add(s.uses[1].step);
    return made = y < 0 ? y : e.apply(tal_op(word.loop), x, y);
}

// ---- word by word ------------------------------------------------------------------------------------------

// Items of two columns as the flags say: of any one type, or numbers.
static ref chosen_items(const ref& flags, ref yes, ref no, int64_t n) {
    if (std::abs(flags->type) != TAL_B8)
        return tal_error("type", "if: a condition must be boolean, got %s", tal_type_name(flags->type));
    const ref which = column_of(flags.share(), n);
    yes = column_of(std::move(yes), n), no = column_of(std::move(no), n);
    if (which.failed()) return which.share();
    if (yes.failed()) return yes;
    if (no.failed()) return no;
    // Only the side that is not yet of the common type is cast. If the types still differ
    // afterwards, nothing is joined and the type error below follows.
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
    // The sides lie one after the other in one column, so item i of `no` is at n + i. Flags 1 0 1
    // with n = 3 pick items 0, 4 and 2.
    for (int64_t i = 0; i < n; ++i) at[i] = tal_data<uint8_t>(which)[i] ? i : n + i;
    return gather(*both, at.get(), n);
}

// On whole columns: what the engine has no loops for, and what is to tell why it cannot be.
ref row_values::by_words(int root) {
    const plan& p = run.steps;
    std::vector<ref> known(size_t(p.size()));
    // Works from the inputs up and keeps each computed or named column by step, so shared inputs
    // are made once. All inputs are worked out in full, also both sides of a choice, and the first
    // one to fail ends the walk.
    auto find = [&](auto&& self, int step, bool whole) -> ref {
        const plan_step& s = p[step];
        if (s.op == plan_op::constant) {
            if (whole || tal_is_atom(s.value)) return s.value.share();
            return tal_error("type", "a constant must be an atom, got %s", tal_type_name(s.value->type));
        }
        if (s.op == plan_op::phrase) return phrase(step);
        if (s.op == plan_op::row_number) return of.rows.numbers();
        ref& made = known[size_t(step)];
        if (made) return made.share();
        if (s.op == plan_op::column) {
            made = named(s.name);
            // Words look at what an enumeration stands for.
            if (step != root && made->type == TAL_ENUM && tal_enum_image) made = tal_enum_image(made);
            return made.share();
        }
        const plan_opcode& word = opcode(s.op);
        ref given[3];
        tal_t* args[3];
        const size_t n = s.uses.size();
        for (size_t i = 0; i < n; ++i) {
            given[i] = self(self, s.uses[i].step, i == 1 && word.whole);
            if (given[i].failed()) return std::move(given[i]);
            // args only borrows; given holds the references until the word has been called.
            args[i] = given[i];
        }
        if (s.value) made = p.caller(s.value, args, int64_t(n));
        else if (s.op == plan_op::choose)
            made = chosen_items(given[0], std::move(given[1]), std::move(given[2]), of.rows.count());
        else if (n == 1) made = (s.unary ? s.unary : word.unary)(args[0]);
        else made = (s.binary ? s.binary : word.binary)(args[0], args[1]);
        return made.share();
    };
    return find(find, root, false);
}

ref row_values::named(int64_t name) {
    // Keyed by name, so two steps that name the same column share one copy cut to the rows in
    // force.
    return columns.get(name, [&] {
        tal_t* whole = tal_table_get_col(of.table, name);
        return whole ? of.column(whole) : missing_column(name);
    });
}

ref row_values::input(int step) { // of a phrase
    const plan_step& s = run.steps[step];
    return s.op == plan_op::column ? named(s.name) : by_words(step);
}

ref row_values::phrase(int step) {
    for (const auto& [known, value] : phrases) {
        if (known == step) return value.share();
    }
    const plan_step& s = run.steps[step];
    std::vector<ref> held;
    std::vector<tal_t*> args;
    for (const plan_use& use : s.uses) {
        held.push_back(input(use.step));
        if (held.back().failed()) return std::move(held.back());
        args.push_back(held.back());
    }
    ref value = (*s.phrase)(args, {.count = of.rows.count(), .some = some});
    // A failed value is kept as well, so by_words finds the same error after add has asked for the
    // phrase, without running it twice. Inputs are made before this line because they may add
    // phrases of their own.
    return phrases.emplace_back(step, std::move(value)).second.share();
}

ref row_values::by_group(int step, row_groups* groups) {
    if (groups->count && !groups->start) {
        if (failure problem = collect_rows(groups)) return problem;
    }
    std::vector<ref> held;
    std::vector<tal_t*> args;
    for (const plan_use& use : run.steps[step].uses) {
        // Inputs are put in order group after group: groups 0 1 0 read rows 0 2 1. They are kept
        // by step alone, so one row_values must serve one grouping. Without groups the input stays
        // as it is.
        held.push_back(arranged.get(use.step, [&] {
            const ref here = input(use.step);
            return here.failed() || !groups->count ? here.share() : gather(here, groups->rows.get(), here->len);
        }));
        if (held.back().failed()) return std::move(held.back());
        args.push_back(held.back());
    }
    ref value = (*run.steps[step].phrase)(args, {.count = of.rows.count(), .groups = groups});
    if (value.failed() && !run.wrong) run.wrong = run.steps[step].origin;
    return value;
}

// ---- either way --------------------------------------------------------------------------------------------

ref row_values::found(int step) {
    const plan_step& s = run.steps[step];
    const bool lies_there = s.op == plan_op::column || s.op == plan_op::constant || s.op == plan_op::phrase;
    const row_set& rows = some ? *some : of.rows;
    if (!lies_there) {
        expression e;
        const int made = plan_values(*this, e).add(step);
        if (made >= 0 && e.is_constant(made)) return share(e.constant_of(made));
        // A node that is just a column needs no loop, so it falls through to by_words, as a
        // refused step does.
        if (made >= 0 && !e.column_of(made)) return evaluate(e, made, rows);
    }
    ref all = by_words(step);
    // by_words answers for all rows in force, so `some` is applied afterwards. An atom, or a
    // result of another length, does not go by row and is left whole.
    const bool by_row = some && !all.failed() && is_collection(all) && all->len == of.rows.count();
    return by_row ? some->column(all) : std::move(all);
}

ref row_values::value(int step) {
    ref value = found(step);
    // The first failure keeps its place, so a later one that follows from it does not move the
    // blame.
    if (value.failed() && !run.wrong) run.wrong = run.steps[step].origin;
    return value;
}
