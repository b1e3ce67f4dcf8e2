/*
 * Turns the expressions of a query into steps of a plan and runs it. `described` takes a form
 * apart recursively: words that look at rows one at a time become operations of the plan, and the
 * rest falls back on `phrase`, which calls the form as a function of its columns. `where`
 * describes its tests on the old rows and then replaces `rows` by the filtered step, so it has to
 * come before whatever stands on the rows that remain. A negative step is a refusal; when it is an
 * error, `problem` holds it.
 */
#include "lang/query/steps.h"

#include <algorithm>

#include "interpreter/results.h"
#include "lang/atomic.h"
#include "lang/evaluate.h"
#include "lang/query/column_use.h"
#include "lang/query/groups.h"
#include "lang/query/words.h"
#include "lang/reader.h"
#include "lang/values.h"
#include "ops/index/find.h"
#include "ops/items/kernels.h"
#include "ops/items/temporal.h"
#include "ops/items/text_words.h"
#include "ops/items/unary.h"
#include "vec/sym.h"

namespace {

// kind_of takes these as unary whether or not they are marked atomic.
constexpr tal_unary_fn parts_of_times[] = {extract_yyyy_fn,   extract_mm_fn, extract_dd_fn,  extract_hh_fn,
                                           extract_minute_fn, extract_ss_fn, extract_dow_fn, extract_doy_fn};

enum class row_word : uint8_t { none, operation, unary, both, either, negation, in, within, like };

// How a word looks at rows one at a time.
row_word kind_of(const tal_t* word, tal_op* op = nullptr) {
    // Binary words are known by the function behind them, so two names for one body are treated
    // alike; `and`, `or` and `not` are known by name.
    if (!word) return row_word::none;
    const std::string_view name = tal_fn_name(word);
    if (word->type == TAL_BINARY) {
        const tal_binary_fn body = tal_fn_body2(word);
        if (const std::optional<tal_op> known = operation_of(body)) {
            if (op) *op = *known;
            return row_word::operation;
        }
        if (body == like_fn || body == ilike_fn) return row_word::like;
        return body == in_fn ? row_word::in : body == tal_within_fn ? row_word::within : row_word::none;
    }
    if (word->type == TAL_VARY)
        return name == "and" ? row_word::both : name == "or" ? row_word::either : row_word::none;
    const tal_unary_fn body = tal_fn_body1(word);
    if (name == "not") return row_word::negation;
    const bool part = std::find(std::begin(parts_of_times), std::end(parts_of_times), body) != std::end(parts_of_times);
    return part || (word->attrs & TAL_FN_ATOMIC) || body == nil_fn ? row_word::unary : row_word::none;
}

bool takes_second_whole(row_word kind) {
    return kind == row_word::in || kind == row_word::within || kind == row_word::like;
}

bool is_quote(const tal_t* x) {
    return x->type == TAL_LIST && x->len == 2 && tal_items(x)[0] == tal_lang_builtin("quote");
}

// What `where` is when its type is known only once it is there.
template <bool Selects>
ref mask(tal_t* x) {
    // An empty collection passes whatever its type. A single flag passes only where Selects is
    // set: a select may say `where: true`, while an update is refused.
    if (x->type == TAL_B8 || (Selects && x->type == -TAL_B8) || (is_collection(x) && x->len == 0)) return share(x);
    return tal_error("type",
                     Selects ? "select: `where:` must produce a boolean mask, got %s"
                             : "update: `where:` must produce a bool mask matching row count, got %s",
                     type_name(x));
}

// A phrase's value in each group, of columns with the rows of each group together.
ref value_by_group(const phrase& called, const std::vector<tal_t*>& columns, const row_groups& groups) {
    // The phrase is called on no rows just to learn its type. An error, an enum or a collection
    // tells none, and gives an empty list.
    if (groups.count == 0) { // an empty column of the type that it answers for no rows
        const ref value = called.value({.count = 0}, columns);
        const bool typed = !value.failed() && tal_is_atom(value) && value->type != -TAL_ENUM;
        return typed ? tal_vec_new(int8_t(-value->type), 0) : tal_list_new(0);
    }
    results values(groups.count);
    std::vector<ref> held(columns.size());
    std::vector<tal_t*> args(columns.size());
    for (int64_t g = 0; g < groups.count; ++g) {
        for (size_t i = 0; i < columns.size(); ++i) {
            // Groups that start at 0 and 3 with sizes 3 and 2 give items 0 to 2 and then 3 to 4.
            // `held` owns the slices while `args` borrows them for the call.
            held[i] = tal_vec_slice(columns[i], groups.start[g], groups.size(g));
            if (held[i].failed()) return std::move(held[i]);
            args[i] = held[i];
        }
        if (!values.add(val(called.value({.count = groups.size(g), .is_group = true}, args)))) break;
    }
    return values.done();
}

} // namespace

// ---- values ------------------------------------------------------------------------------------------------

int query_steps::column(int64_t name) {
    // A column named twice in a query shares one step.
    for (const auto& [known, step] : columns) {
        if (known == name) return step;
    }
    return columns.emplace_back(name, steps.column(name)).second;
}

// Takes a value that failed too and turns it into a refusal, so callers can pass what they just
// made without looking.
int query_steps::constant(const ref& value) { return value.failed() ? fail(value.share()) : steps.constant(value); }

int query_steps::phrase(tal_t* form, const char* refusal, bool in_each_row) {
    // Shared with the step's function, which runs long after this call has returned.
    const auto called = std::make_shared<const ::phrase>(query, table, form);
    std::vector<int> inputs;
    // A name that the phrase reads but the table lacks is `i`, so it is fed with row numbers.
    for (const int64_t name : called->names())
        inputs.push_back(tal_table_find_col(table, name) < 0 ? steps.row_number() : column(name));
    const int made = steps.phrase(
        [called, refusal, in_each_row](const std::vector<tal_t*>& given, const phrase_call& at) -> ref {
            // Groups leave before the test of length, since here each group answers with a value
            // of its own.
            if (at.groups) return value_by_group(*called, given, *at.groups);
            ref value = called->value({.count = at.count, .some = at.some}, given);
            // This has to precede the test of length, which would refuse a single value.
            if (in_each_row && !value.failed() && tal_is_atom(value)) value = column_of(std::move(value), at.count);
            // With a refusal given, 5 rows need a collection of 5 items; without one any value
            // passes.
            const bool fits = !refusal || value.failed() || (is_collection(value) && value->len == at.count);
            return fits ? std::move(value) : tal_error("length", "%s", refusal);
        },
        inputs);
    // Errors point to the form as the user wrote it, not to the one in which functions were
    // written out.
    steps.belongs_to(made, query.as_written(form));
    return made;
}

int query_steps::value(tal_t* form) {
    const int made = described(form);
    steps.belongs_to(made, query.as_written(form));
    return made;
}

int query_steps::call(const tal_t* word, std::initializer_list<int> inputs) {
    plan_step made{.op = plan_op::call, .value = share(const_cast<tal_t*>(word))};
    for (const int input : inputs) {
        // A refused input is handed on as the result, so callers may nest calls without testing
        // each argument.
        if (input < 0) return input;
        made.uses.push_back({input});
    }
    if (word->type == TAL_BINARY) {
        const std::optional<tal_op> loop = operation_of(tal_fn_body2(word));
        // An operation that the plan knows gets its own opcode; any other word is called through
        // its function.
        const std::optional<plan_op> known = loop ? opcode_of(*loop) : std::nullopt;
        if (known) made.op = *known;
        else made.binary = tal_fn_body2(word);
    } else {
        made.unary = tal_fn_body1(word);
    }
    made.called = tal_fn_name(word);
    return steps.add(std::move(made));
}

// What a word takes whole: a set, bounds, a pattern.
int query_steps::whole(tal_t* form) {
    // A quoted form stands for what is inside it, and a vector or plain atom for itself. Only
    // symbols and lists may need working out.
    if (is_quote(form)) return steps.constant(tal_items(form)[1]);
    if (form->type != TAL_LIST && form->type != -TAL_SYM) return steps.constant(form);
    return described(form);
}

int query_steps::described(tal_t* form) {
    // Forms nest as deep as the user writes them, and each level recurses here.
    if (tal_stack_is_short()) return fail(tal_error("limit", "eval depth exceeded"));
    // Columns are tried before anything else, so a column hides a global of the same name.
    if (names_column(table, form)) return column(form->i64);
    if (talric_query_plain) return phrase(form);
    if (ref other = in_engine_words(form)) {
        if (other.failed()) return fail(std::move(other));
        // Steps and phrases borrow their forms, so a rewritten one is kept in `held` for as long
        // as they may look at it.
        return described(held.emplace_back(std::move(other)));
    }
    if (form->type == -TAL_SYM) {
        if (!is_name(form)) return constant(tal_sym(form->i64));
        const ::phrase named(query, table, form);
        if (named.is_row_number()) return steps.row_number();
        if (tal_sym_is_dotted(form->i64) || !named.names().empty()) return phrase(form);
        // A global that is an atom and not null is read now and becomes a constant, whose type the
        // plan can use. A vector, a null or an unknown name is left to the phrase, to be looked up
        // when it runs.
        const ref known = tal_value_at(query.place, form);
        return known && tal_is_atom(known) && !tal_is_null(known) ? steps.constant(known) : phrase(form);
    }
    if (tal_is_atom(form)) return steps.constant(form);
    const tal_t* word = word_of_call(form);
    const row_word kind = kind_of(word);
    if (kind == row_word::none && word && is_quote(form) && tal_is_atom(tal_items(form)[1])) {
        tal_t* value = tal_items(form)[1]; // whatever the columns are called
        return value->type == -TAL_SYM ? constant(tal_sym(value->i64)) : steps.constant(value);
    }
    if (kind == row_word::none) return phrase(form);
    tal_t** args = tal_items(form) + 1;
    const int64_t n = form->len - 1;
    // One argument for unary words and `not`, two for the others, any number for `and` and `or`.
    // With a different number the form is called as it stands, and the engine answers for it.
    if (n != (kind == row_word::unary || kind == row_word::negation ? 1 : 2) && kind != row_word::both &&
        kind != row_word::either)
        return phrase(form);
    const int first = described(args[0]);
    if (first < 0) return first;
    switch (kind) {
    case row_word::unary: return call(word, {first});
    case row_word::operation: return call(word, {first, described(args[1])});
    case row_word::in:
    case row_word::like:
    case row_word::within: {
        const int second = whole(args[1]);
        if (second < 0) return second;
        const int8_t type = steps.type(rows, first);
        // The answer is declared as flags only when the left side is known to be symbols or text.
        // Otherwise the type stays 0, and a condition made of it is checked when it runs.
        if (kind == row_word::like)
            return steps.add({.op = plan_op::call,
                              .uses = {{first}, {second}},
                              .value = share(const_cast<tal_t*>(word)),
                              .called = "LIKE",
                              .binary = tal_fn_body2(word),
                              .type = type == TAL_SYM || type == TAL_STR ? int8_t(TAL_B8) : int8_t(0)});
        if (kind == row_word::in)
            return steps.add(
                {.op = plan_op::in, .uses = {{first}, {second}}, .value = share(const_cast<tal_t*>(word))});
        // Constant bounds become two comparisons: within 10 and 20 is x >= 10 and x <= 20, both
        // ends included. This needs exactly two bounds and a known type other than symbols and
        // guids; all else remains a phrase.
        const tal_t* bounds = steps[second].op == plan_op::constant ? steps[second].value.get() : nullptr;
        if (!bounds || !tal_is_vector(bounds) || bounds->len != 2 || !type || type > TAL_TIME || type == TAL_SYM ||
            type == TAL_GUID)
            return phrase(form);
        const ref low = collection_elem(const_cast<tal_t*>(bounds), 0),
                  high = collection_elem(const_cast<tal_t*>(bounds), 1);
        return steps.apply(plan_op::both, steps.apply(plan_op::ge, first, constant(low)),
                           steps.apply(plan_op::le, first, constant(high)));
    }
    // `not` is a comparison with false, which needs flags; what cannot be read as flags is left to
    // the phrase.
    case row_word::negation: {
        const int flag = flags(first);
        return flag < 0 ? phrase(form) : steps.apply(plan_op::eq, flag, constant(tal_bool(false)));
    }
    case row_word::both:
    case row_word::either: {
        // Two kinds of refusal meet here. A part that cannot be described ends the whole form at
        // once, while one that cannot be read as flags ends the loop and turns the whole form into
        // a phrase.
        int all = flags(first);
        for (int64_t i = 1; i < n && all >= 0; ++i) {
            const int part = described(args[i]);
            if (part < 0) return part;
            const int next = flags(part);
            all = next < 0 ? next : steps.apply(kind == row_word::both ? plan_op::both : plan_op::either, all, next);
        }
        return all < 0 ? phrase(form) : all;
    }
    case row_word::none: break;
    }
    return phrase(form);
}

// Flags, if it answers at all.
bool query_steps::is_flags(int step) const {
    // This leans on the order of plan_op: whatever stands from `eq` to `either` has to answer
    // flags, so an operation added between them would count as one too.
    const plan_step& s = steps[step];
    const auto constant_flag = [&] { return s.op == plan_op::constant && s.value->type == -TAL_B8; };
    return (s.op >= plan_op::eq && s.op <= plan_op::either) || s.op == plan_op::in || s.type == TAL_B8 ||
           constant_flag();
}

// Numbers as flags: neither 0 nor null. Refused for what is neither.
int query_steps::flags(int step) {
    // A refusal passes through unchanged, so callers test only the result.
    if (step < 0 || is_flags(step)) return step;
    const int8_t type = steps.type(rows, step);
    if (type == TAL_B8) return step;
    // The numeric types have to lie together from TAL_U8 to TAL_F64 for this test to hold. An
    // unknown type, 0, is refused as well.
    if (type < TAL_U8 || type > TAL_F64) return plan::refused;
    // A constant is decided now: 3 becomes true and 0 false.
    if (steps[step].op == plan_op::constant) return constant(tal_bool(tal_truth(steps[step].value)));
    // Of the items 0, 5 and null only 5 gives true. The null needs its own test, as it differs
    // from 0.
    return steps.apply(plan_op::both, steps.apply(plan_op::ne, step, constant(tal_i64(0))),
                       steps.apply(plan_op::ne, step, constant(tal_typed_null(-type))));
}

// True when a column or a row number is reached through the inputs without passing a phrase.
// Constants have no inputs, so 1 < 2 is not by row.
bool query_steps::is_by_row(int step) const {
    const plan_step& s = steps[step];
    if (s.op == plan_op::phrase) return false;
    return s.op == plan_op::column || s.op == plan_op::row_number ||
           std::ranges::any_of(s.uses, [&](const plan_use& use) { return is_by_row(use.step); });
}

// ---- where -------------------------------------------------------------------------------------------------

int query_steps::test(tal_t* form, bool is_part) {
    // Within an `and` of several parts numbers count as flags, as `and` itself would take them. A
    // condition that stands alone has to give flags already.
    const int made = value(form);
    if (made < 0) return made;
    const int flag = is_part ? flags(made) : is_flags(made) ? made : plan::refused;
    const bool selects = std::string_view(query.word) == "select";
    // An update whose lone condition looks at no row, such as (> 1 0), goes on to the mask, which
    // refuses the single flag.
    if (flag >= 0 && (selects || is_part || is_by_row(flag))) return flag;
    const int checked = steps.call("MASK", selects || is_part ? mask<true> : mask<false>, made);
    steps.belongs_to(checked, query.as_written(form));
    return checked;
}

failure query_steps::where() {
    if (!query.where) return {};
    std::vector<tal_t*> forms = {query.where};
    const tal_t* word = word_of_call(query.where);
    // The parts of an `and` become separate tests of one filter. In plain mode the form stays
    // whole, so that it is evaluated as written.
    if (!talric_query_plain && word && std::string_view(tal_fn_name(word)) == "and")
        forms.assign(tal_items(query.where) + 1, tal_items(query.where) + query.where->len);
    std::vector<int> tests;
    for (tal_t* form : forms) {
        tests.push_back(test(form, forms.size() > 1));
        if (tests.back() < 0) return std::move(problem);
    }
    // Replaced only after all tests are described, because they stand on the rows before the
    // filter.
    rows = steps.filter(rows, tests);
    return {};
}

// ---- runs --------------------------------------------------------------------------------------------------

plan_rows query_steps::run_rows(int step) const {
    // Counts the rows of every table in the plan, both sides of a join included: 3000 and 500 make
    // 3500, which is compared with the threshold.
    int64_t read = 0;
    for (int s = 0; s < steps.size(); ++s) {
        if (steps[s].op == plan_op::table) read += tal_table_nrows(steps[s].value);
    }
    if (read >= talric_query_improved_from) step = steps.improve(step);
    const void* wrong = nullptr;
    plan_rows found = steps.rows(step, &wrong);
    // `wrong` is one of the forms that belongs_to attached to a step, which is what allows the
    // cast.
    if (found.failed() && wrong) note_failure(query.place, static_cast<const tal_t*>(wrong));
    return found;
}

ref query_steps::run(int step) const { return run_rows(step).settled(); }

// ---- what forms look at ------------------------------------------------------------------------------------

bool works_by_row(const tal_t* word) {
    // kind_of counts nil_fn as unary, but it is left out here.
    const row_word kind = kind_of(word);
    return kind == row_word::operation || (kind == row_word::unary && tal_fn_body1(word) != nil_fn);
}

// Whether a form names nothing: a set of constants is the same in each group.
static bool is_fixed(tal_t* form) {
    // The head of a call is not looked at, only its arguments: a call on constants is fixed, and
    // one name among them makes it not so.
    if (form->type != TAL_LIST || form->len == 0 || is_quote(form)) return !is_name(form);
    return !tal_stack_is_short() && std::all_of(tal_items(form) + 1, tal_items(form) + form->len, is_fixed);
}

// Tells whether a form gives a row the same value over the whole table as within its group. False
// is the cautious answer, so an unknown word or a short stack gives it.
bool is_same_in_groups(tal_t* form) {
    if (form->type != TAL_LIST || form->len < 2 || is_quote(form)) return true;
    if (tal_stack_is_short()) return false;
    tal_t** parts = tal_items(form);
    const tal_t* word = word_of_call(form);
    const row_word kind = kind_of(word);
    if (kind == row_word::none) {
        if (const ref other = in_engine_words(form)) return !other.failed() && is_same_in_groups(other);
        // Only the last part of a function, its body, is worked out; the parameters before it are
        // not values.
        if (word == tal_lang_builtin("fn")) return is_same_in_groups(parts[form->len - 1]);
    }
    const bool inner = parts[0]->type == TAL_LIST && word_of_call(parts[0]) == tal_lang_builtin("fn"); // of `let`
    const bool known = kind != row_word::none || (word && answers_by_item(word));
    if (!known && !inner) return false;
    const bool whole = takes_second_whole(kind) && form->len > 2;
    // A set or pattern that names something could differ from group to group, while constants
    // cannot.
    if (whole && !is_fixed(parts[2])) return false;
    // `known` counts as 0 or 1: a known word at the head is skipped, while a function standing
    // there is examined like the arguments. With a second argument taken whole only the first is
    // left to check.
    return std::all_of(parts + known, whole ? parts + 2 : parts + form->len, is_same_in_groups);
}
