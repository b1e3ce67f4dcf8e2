// A word's row in the table of words says whether it looks at one item at a time, and by which operation of the engine;
// the steps of its arguments are added before its own. On an enumeration a word runs once, over the symbols of the
// domain, and each row takes its answer from there; where few rows are left, the evaluator asks for theirs alone.
#include "qlang/query/phrase_steps.h"

#include "ops/index/find.h"
#include "ops/index/index.h"

#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/search.h"
#include "qlang/ops/arithmetic.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/simpler_phrases.h"
#include "qlang/run/each_at_once.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// A quoted symbol and a list of one symbol both have length 1; the flag tells them apart, so that
// the list is not taken for an atom.
bool is_quoted(const tal_t* x) { return x->type == TAL_SYM && x->len == 1 && !(x->attrs & Q_SYM_LIST); }

ref fixed_value(tal_t* x);
// Takes the items behind an enlist head: a tree of length 3 gives a list of 2. One item that is
// not fixed makes the whole list not fixed, and a failure is also given back as an empty ref, so
// callers have one thing to test.
ref fixed_list(tal_t* x) { // ("12";"345")
    const q_op_row* const head = q_registry_row_of(tal_items(x)[0], 1);
    if (!head || head->monadic.fv != q_enlist_all) return ref();
    ref values = tal_list_new(x->len - 1);
    for (int64_t i = 1; i < x->len && !values.failed(); ++i) {
        ref value = tal_items(x)[i] ? fixed_value(tal_items(x)[i]) : ref();
        if (!value) return value;
        values = tal_list_push(std::move(values), std::move(value));
    }
    return values.failed() ? ref() : q_list_collapse(std::move(values));
}

// The value of a tree that is one without running anything: a constant, the name of a plain variable.
ref fixed_value(tal_t* x) {
    if (x->type == -TAL_SYM) {
        std::optional<ref> known = q_env_resolve(x->i64);
        const bool plain = known && !known->failed() && (tal_is_atom(*known) || is_collection(*known));
        // Both bounds are strict, so enumerations and types numbered beyond them on either side
        // are refused, even where the variable holds a collection.
        return plain && (*known)->type > -TAL_ENUM && (*known)->type < TAL_ENUM ? std::move(*known) : ref();
    }
    if (is_quoted(x)) return tal_sym(tal_sym_at(x, 0));
    if (x->type == TAL_LIST && x->len > 1) return fixed_list(x);
    // A list of one item is how a constant stands in a tree: what is shared is the item, not the
    // list around it.
    if (x->type == TAL_LIST) return x->len == 1 && tal_items(x)[0] ? share(tal_items(x)[0]) : ref();
    return (tal_is_atom(x) && x->type > -TAL_ENUM) || (tal_is_vector(x) && x->type < TAL_ENUM) ? share(x) : ref();
}

// `d.year` where d is a column.
int add_field(expression& e, int64_t name, q_scope& scope) {
    const std::string_view text = tal_sym_text(name);
    // The last dot divides the name, so a.b.year is the field year of a column a.b. A dot at the
    // start or the end leaves one side empty and is refused.
    const size_t dot = text.rfind('.');
    if (dot == std::string_view::npos || dot == 0 || dot + 1 == text.size()) return expression::refused;
    const int64_t column = tal_sym_find(text.substr(0, dot));
    // A variable that carries the whole dotted name goes before the field of a column, so the name
    // is left to the caller then.
    if (column < 0 || !scope.source.has(column) || q_env_resolve(name)) return expression::refused;
    tal_t* times = tal_table_get_col(scope.source.value, column);
    if (times->type == TAL_STR) return expression::refused;
    const ref field = tal_sym(tal_sym_intern(text.substr(dot + 1)));
    // The field becomes the left argument of q_dollar: d.year is worked out as the symbol year, $,
    // and the column d.
    return e.call(q_dollar, e.constant(field), e.column(times));
}

// An enumeration beside one symbol, as its positions beside that symbol's place: this is what an index knows.
int add_place(expression& e, int column, int symbol) {
    tal_t *values = nullptr, *enumeration = e.column_of(column), *x = e.constant_of(symbol);
    if (!enumeration || x->type != -TAL_SYM || tal_sym_text(x->i64).empty() ||
        q_enum_domain_kind(q_enum_domain(enumeration), &values) != Q_ENUM_SYMBOLS)
        return expression::refused;
    int64_t place = -2, times = 0; // as no row has it
    // With a domain of a, b, c and the symbol b, place becomes 1 and the step compares positions
    // with 1. The loop runs to the end of the domain to count repeats: a symbol that stands there
    // twice has two positions, and one comparison would miss rows of the other.
    for (int64_t i = 0; i < values->len; ++i) {
        if (tal_sym_at(values, i) == x->i64) place = i, ++times;
    }
    if (times > 1) return expression::refused;
    // The constant has to be of the width of the positions it is compared with: 16 bits beside the
    // narrow column, 64 bits otherwise. A place above INT16_MAX would not survive the cast, so it
    // goes the wide way; -2 fits both.
    if (tal_t* narrow = place <= INT16_MAX ? index_narrow(enumeration) : nullptr) {
        const ref at = make_atom<type_row<TAL_I16>>(int16_t(place));
        return e.apply(tal_op::eq, e.column(narrow), e.constant(at));
    }
    const ref at = tal_i64(place);
    return e.apply(tal_op::eq, e.positions(enumeration), e.constant(at));
}

// The same for one that is to be among several symbols.
int add_places(expression& e, int column, int symbols) {
    tal_t *values = nullptr, *enumeration = e.column_of(column), *x = e.constant_of(symbols);
    if (!enumeration || x->type != TAL_SYM || q_enum_domain_kind(q_enum_domain(enumeration), &values) != Q_ENUM_SYMBOLS)
        return expression::refused;
    for (int64_t i = 0; i < x->len; ++i) {
        if (tal_sym_text(tal_sym_at(x, i)).empty()) return expression::refused; // no position says that
    }
    // The question is turned round: each symbol of the domain is looked up in x, and the positions
    // of those found are collected. With a domain of a, b, c, b and x of b, c the flags are 0 1 1
    // 1 and the places 1 2 3, so repeats in the domain do no harm here, unlike in add_place.
    const ref known = in_fn(values, x);
    if (known.failed()) return expression::refused;
    // The narrow form is taken where the length of the domain fits 16 bits, so that every position
    // pushed below survives its cast. The type of places follows the same choice.
    tal_t* narrow = values->len <= INT16_MAX ? index_narrow(enumeration) : nullptr;
    ref places = tal_vec_new(narrow ? TAL_I16 : TAL_I64, 0);
    for (int64_t i = 0; i < values->len; ++i) {
        if (!tal_data<uint8_t>(known)[i]) continue;
        places =
            narrow ? tal_vec_push<int16_t>(std::move(places), int16_t(i)) : tal_vec_push<int64_t>(std::move(places), i);
    }
    // Where no symbol of the domain is among those asked for there is no list to search;
    // q_add_call then goes on to add_on_domain.
    if (places.failed() || !places->len) return expression::refused;
    return e.in(narrow ? e.column(narrow) : e.positions(enumeration), places);
}

// What a word says of an enumeration, by what it says of each symbol of the domain and of none.
int add_on_domain(expression& e, tal_t* word, const int* args, int64_t n, int which, q_scope& scope) {
    tal_t* values = nullptr;
    const tal_t* column = e.column_of(args[which]);
    // A domain longer than the column would mean more work than the rows themselves, and where the
    // scope leaves few rows the same holds.
    if (!column || q_enum_domain_kind(q_enum_domain(column), &values) != Q_ENUM_SYMBOLS || values->len > column->len ||
        scope.leaves_few(values->len))
        return expression::refused;
    // One slot more than the domain has: for three symbols the vector has four items, and the
    // last, at index 3, is symbol 0, which stands for none.
    ref symbols = tal_vec_of_len(TAL_SYM, values->len + 1);
    if (symbols.failed()) return expression::refused;
    for (int64_t i = 0; i < values->len; ++i) tal_data<int64_t>(symbols)[i] = tal_sym_at(values, i);
    tal_data<int64_t>(symbols)[values->len] = 0;
    tal_t* all[2] = {};
    // The other argument is read as a constant without a test, so a caller must have made sure
    // that it is one, as q_add_call does.
    for (int i = 0; i < n; ++i) all[i] = i == which ? symbols.get() : e.constant_of(args[i]);
    const q_op_row* row = q_registry_row_of(word, int(n));
    const ref answers = q_apply_row(word, row, all, n);
    // The answers are looked up by position, so there must be exactly one for each symbol asked. A
    // word that folds its argument to an atom, or gives another length, is refused here.
    if (answers.failed() || !tal_is_vector(answers) || answers->len != symbols->len) return expression::refused;
    return e.at(answers, args[which]);
}

// ---- words that iterate ------------------------------------------------------------------------

int add_step(expression& e, const tal_t* phrase, q_scope& scope);

// `g/:` and `g\:` as the head of a phrase.
ref each_side(tal_t* head) {
    // An empty ref says that the head is neither of the two iterators, while a failed one says
    // that deriving the function went wrong. Callers can tell the two apart.
    if (!head || head->type != TAL_LIST || head->len != 2 || q_carrier(tal_items(head)[0]) != Q_ITERATOR) return ref();
    const q_iter_id iterator = q_fn_iter(tal_items(head)[0]);
    if (iterator != Q_EACH_LEFT && iterator != Q_EACH_RIGHT) return ref();
    return q_apply1(tal_items(head)[0], tal_items(head)[1]);
}

// What is asked of each text of a column, as by `last each"-"vs/:text` and `(text ss\:"a")[;0]`.
int add_question(expression& e, tal_t* x, q_scope& scope) {
    if (x->len != 3) return expression::refused;
    tal_t *const head = tal_items(x)[0], *items = tal_items(x)[2];
    const q_op_row* const word = q_registry_row_of(head, 2);
    ref f;
    // Two shapes lead to the same pair. In last each texts, f is the item after the word and the
    // texts are the next one. In (texts)[;0], the head holds the texts and the index 0 behind the
    // hole plays the part of f.
    if (word && word->iterator == Q_EACH) {
        tal_t* const name = tal_items(x)[1];
        f = !name || name->type != -TAL_SYM ? share(name)
            : scope.source.has(name->i64)   ? ref()
                                            : q_name_value(name->i64);
    } else if (head->type == TAL_LIST && q_is_hole(tal_items(x)[1])) {
        f = fixed_value(items);
        items = head;
    }
    if (!f || f.failed() || !items || f->type == TAL_LIST) return expression::refused;
    const ref inner = items->type == TAL_LIST && items->len == 3 ? each_side(tal_items(items)[0]) : ref();
    ref beside;
    if (inner) {
        // Each left, as in text ss\:"a", has the column at 1 and the fixed value at 2; each right,
        // as in "-"vs/:text, has them the other way round. Afterwards items is the column alone.
        const bool left = !inner.failed() && q_fn_iter(inner) == Q_EACH_LEFT;
        beside = fixed_value(tal_items(items)[left ? 2 : 1]);
        items = tal_items(items)[left ? 1 : 2];
        if (!beside) return expression::refused;
    }
    // What is left must itself become a step, and one of texts; the question is asked of that step
    // and not of the tree.
    const int texts = add_step(e, items, scope);
    if (texts < 0 || e.type(texts) != TAL_STR) return expression::refused;
    std::optional<text_question> asked = q_question_of_each(f, inner, beside);
    return asked ? e.ask(std::move(*asked), texts) : expression::refused;
}

// `d sym`: what a dictionary has for each item.
int add_value_of(expression& e, tal_t* x, q_scope& scope) {
    const tal_t* const name = tal_items(x)[0];
    // The head is a dictionary in the tree itself or the name of one. A column of that name goes
    // first, so the phrase is then no lookup in a dictionary.
    std::optional<ref> known = name->type == TAL_DICT        ? std::optional(share(tal_items(x)[0]))
                               : scope.source.has(name->i64) ? std::nullopt
                                                             : q_env_resolve(name->i64);
    if (!known || known->failed() || !q_type_is_plain_dict(*known) || q_is_step(*known)) return expression::refused;
    const int key = add_step(e, tal_items(x)[1], scope);
    return key < 0 ? key : e.beside(tal_dict_keys(*known), tal_dict_vals(*known), key);
}

// `{$[x>100;`much;`little]}each v` and `f'[v;w]`, where f is one expression of words that look at one item at a time: the steps
// of the columns stand in the place of its arguments.
class function_steps {
public:
    function_steps(expression& to, q_scope& rows) : e(to), scope(rows) {}

    int add(const tal_t* call) {
        tal_t *const head = tal_items(call)[0], *f = nullptr;
        const q_op_row* const word = call->len == 3 ? q_registry_row_of(head, 2) : nullptr;
        // For f each v the call is the word, f, v: infix is 1, the columns start at item 2 and
        // there are 3-1-1=1 of them. For f'[v;w] the head holds f, the columns start at item 1 and
        // there are 2.
        const bool infix = word && word->iterator == Q_EACH;
        if (infix) f = tal_items(call)[1];
        else if (head->type == TAL_LIST && head->len == 2 && q_carrier(tal_items(head)[0]) == Q_ITERATOR &&
                 q_fn_iter(tal_items(head)[0]) == Q_EACH)
            f = tal_items(head)[1];
        const std::span<tal_t* const> columns(tal_items(call) + 1 + infix, size_t(call->len - 1 - infix));
        if (!f || (f->type == -TAL_SYM && scope.source.has(f->i64))) return expression::refused;
        const ref lambda = q_plain_lambda(f, columns.size());
        if (!lambda) return expression::refused;
        // Steps are pushed in the order of the parameters, as said uses the place of a name in
        // params as an index into args. Constants are refused, so each argument has a value for
        // every row.
        for (tal_t* x : columns) {
            args.push_back(add_step(e, x, scope));
            if (args.back() < 0 || e.is_constant(args.back()) || e.type(args.back()) > TAL_TIME)
                return expression::refused;
        }
        // params is borrowed from lambda, which is held until said has walked the body. The names
        // must not be looked up after this method returns.
        params = q_slot(lambda, Q_LAM_PARAMS);
        return said(tal_items(q_slot(lambda, Q_LAM_BODY))[0]);
    }

    // `{x[`v]+x`w}each t`, where the table is that of the scope.
    int add_of_rows(const tal_t* f) {
        // args stays empty here, and that is the mark of a function of rows: field then accepts x
        // with a quoted name, and a parameter that stands alone is refused, as a whole row is no
        // step.
        const ref lambda = q_plain_lambda(f, 1);
        if (!lambda) return expression::refused;
        params = q_slot(lambda, Q_LAM_PARAMS);
        return said(tal_items(q_slot(lambda, Q_LAM_BODY))[0]);
    }

private:
    // The column in x`v, where x is a row.
    int field(const tal_t* x) const {
        const tal_t *const row = tal_items(x)[0], *const name = tal_items(x)[1];
        // The row must be the first parameter and the name a quoted symbol, so that the column is
        // known while steps are added.
        if (!args.empty() || x->len != 2 || row->type != -TAL_SYM || tal_keys_find(params, row->i64) != 0 || !name ||
            !is_quoted(name))
            return expression::refused;
        tal_t* const column = tal_table_get_col(scope.source.value, tal_sym_at(name, 0));
        return column && tal_is_vector(column) && column->type <= TAL_TIME ? e.column(column) : expression::refused;
    }
    int said(tal_t* x) const {
        if (!x || q_is_hole(x) || (x->type == -TAL_SYM && x->attrs & Q_SYM_LITERAL)) return expression::refused;
        // Parameters are looked at before fixed values, as a parameter hides a variable of the
        // same name.
        const int64_t at = x->type == -TAL_SYM ? tal_keys_find(params, x->i64) : -1;
        if (at >= 0) return args.empty() ? expression::refused : args[size_t(at)];
        if (const ref value = fixed_value(x)) return e.constant(value);
        if (x->type != TAL_LIST || x->len < 2 || !tal_items(x)[0]) return expression::refused;
        if (const int column = field(x); column >= 0) return column;
        const tal_t* word = tal_items(x)[0];
        const int64_t n = x->len - 1;
        // Beyond two arguments there is just the conditional, and its count must be odd: $[c;a;b]
        // has 3 and $[c;a;d;b;z] has 5. With 4 there would be no last branch for rows that fail
        // both tests.
        if (n > 2)
            return word == q_registry_lookup_name("$", 2) && n % 2 ? chosen({tal_items(x) + 1, size_t(n)})
                                                                   : expression::refused;
        // A name that is a parameter is no word, even where the registry has one of that name: the
        // function would call its argument.
        if (word->type == -TAL_SYM)
            word = tal_keys_find(params, word->i64) < 0 ? q_registry_lookup(word->i64, int(n)) : nullptr;
        const q_op_row* const row = word ? q_registry_row_of(word, int(n)) : nullptr;
        if (!row || row->form(n).by_item == q_by_item::none) return expression::refused;
        int steps[2];
        for (int64_t i = 0; i < n; ++i) {
            steps[i] = said(tal_items(x)[i + 1]);
            // by_item names the side that is taken item by item, so the other one is whole: with
            // left that is argument 1, with right argument 0. A whole argument may be a list.
            // Elsewhere a constant must be an atom: {x+1 2}each v gives a pair for each item,
            // where a step would set 1 2 beside the rows.
            const bool whole = row->form(n).by_item == (i ? q_by_item::left : q_by_item::right);
            if (steps[i] < 0 || (!whole && e.is_constant(steps[i]) && !tal_is_atom(e.constant_of(steps[i]))))
                return expression::refused;
        }
        if (row->is("xbar") && !e.is_constant(steps[0])) return expression::refused; // a bucket of nothing is an error
        return q_add_call(e, word, steps, n, scope);
    }
    // `$[x>5;a;b]`, and so on behind it.
    int chosen(std::span<tal_t* const> parts) const {
        // Each turn takes a test and its branch off the front: five parts leave three, and three
        // leave one, which is the last branch. As said lets in odd counts alone, the span is never
        // empty here.
        if (parts.size() == 1) return said(parts[0]);
        const int flags = said(parts[0]), yes = said(parts[1]), no = chosen(parts.subspan(2));
        const auto is_item = [&](int k) { return !e.is_constant(k) || tal_is_atom(e.constant_of(k)); };
        // Both branches go into one column, so their types must agree, and a branch that is a
        // constant must be one item, not a list.
        const bool fits = flags >= 0 && yes >= 0 && no >= 0 && e.type(yes) == e.type(no) && is_item(yes) && is_item(no);
        return fits ? e.choose(flags, yes, no) : expression::refused;
    }

    expression& e;
    q_scope& scope;
    // One step for each parameter, in order; empty for a function of rows.
    std::vector<int> args;
    tal_t* params = nullptr;
};

// `any text like/:("12*";"*7")`: flags beside each of a few values, joined.
int add_flags_of_each(expression& e, tal_t* x, q_scope& scope) {
    // Each value adds a step of its own and, after the first, one that joins it, so 32 values come
    // to 63 steps at least.
    constexpr int64_t most = 32;
    const q_op_row* const word = x->len == 2 ? q_word_of(x, scope.source) : nullptr;
    const bool any = word && word->is("any");
    tal_t* const flags = tal_items(x)[1];
    if ((!any && !(word && word->is("all"))) || !flags || flags->type != TAL_LIST || flags->len != 3)
        return expression::refused;
    const ref each = each_side(tal_items(flags)[0]);
    if (!each || each.failed()) return expression::refused;
    // For text like/:values side is 1: the values stand at item 1+1=2 and the column at 2-1=1.
    // With each left side is 0, and both places change over. args keeps the same sides, so the
    // word gets its arguments in the order written.
    const int side = q_fn_iter(each) == Q_EACH_LEFT ? 0 : 1; // where the values stand
    const ref values = tal_items(flags)[1 + side] ? fixed_value(tal_items(flags)[1 + side]) : ref();
    // No values at all would leave joined without a step, so an empty list is refused with those
    // that are too long.
    if (!values || !is_collection(values) || !values->len || values->len > most) return expression::refused;
    int args[2], joined = expression::refused;
    args[1 - side] = add_step(e, tal_items(flags)[2 - side], scope);
    if (args[1 - side] < 0 || e.is_constant(args[1 - side])) return expression::refused;
    for (int64_t i = 0; i < values->len; ++i) {
        const ref value = q_item(values, i);
        args[side] = e.constant(value);
        const int step = q_add_call(e, q_slot(each, Q_DERIV_FN), args, 2, scope);
        if (step < 0 || e.type(step) != TAL_B8) return expression::refused;
        // Flags are 0 or 1, so the maximum says any and the minimum says all. A text 125 beside
        // 12* and *7 has the flags 1 and 0: any gives 1, all gives 0. The first flag starts the
        // chain as it is.
        joined = i ? e.apply(any ? tal_op::max2 : tal_op::min2, joined, step) : step;
    }
    return joined;
}

} // namespace

int q_add_call(expression& e, const tal_t* word, const int* args, int64_t n, q_scope& scope) {
    const q_op_row* row = q_registry_row_of(word, int(n));
    if (!row || n > 2) return expression::refused;
    const q_op_spec& form = row->form(n);
    // This goes before the checks below, which would refuse a word that has no form by item or
    // does not take texts.
    if (n == 1 && form.each_text && args[0] >= 0 && !e.is_constant(args[0]) && e.type(args[0]) == TAL_STR)
        return e.ask(form.f1, args[0]);
    int whole = -1, enumeration = -1; // the argument that is taken whole, and one that is an enumeration
    if (form.by_item == q_by_item::none) return expression::refused;
    if (form.by_item == q_by_item::left) whole = 1;
    if (form.by_item == q_by_item::right) whole = 0;
    for (int i = 0; i < n; ++i) {
        if (args[i] < 0) return expression::refused;
        const bool constant = e.is_constant(args[i]);
        // The argument taken whole must be known now, as it is not walked with the rows. Any other
        // may be a step or a constant, but not a constant general list.
        if (i == whole ? !constant : constant && e.type(args[i]) == TAL_LIST) return expression::refused;
        // The first enumeration leaves its index, and a second one turns it into 2, which is no
        // index and is refused below. One enumeration is taken, beside a constant or alone.
        if (e.type(args[i]) == TAL_ENUM) enumeration = enumeration < 0 ? i : 2;
        if (e.type(args[i]) == TAL_STR && !form.texts) return expression::refused;
    }
    if (enumeration == 2 || (enumeration >= 0 && n == 2 && !e.is_constant(args[1 - enumeration])))
        return expression::refused;
    // The quick ways by position are tried first. Where they refuse, as for the empty symbol, the
    // word still gets its answer from the domain, so a negative place is not an end.
    if (enumeration >= 0 && n == 2 && form.op == tal_op::eq) {
        if (const int place = add_place(e, args[enumeration], args[1 - enumeration]); place >= 0) return place;
    }
    if (enumeration == 0 && row->calls(q_in)) {
        if (const int places = add_places(e, args[0], args[1]); places >= 0) return places;
    }
    // The result is given back even when refused: an enumeration must not reach the operations
    // below, which are for plain steps.
    if (enumeration >= 0) return add_on_domain(e, const_cast<tal_t*>(word), args, n, enumeration, scope);
    if (row->calls(q_in)) {
        tal_t* const among = e.constant_of(args[1]);
        if (e.type(args[0]) != TAL_STR) return e.in(args[0], among);
        const ref texts = is_collection(among) ? q_packed(among) : ref();
        const int step = texts && !texts.failed() ? e.in(args[0], texts) : expression::refused;
        // Packed texts that were refused go on to the row's own operation if they are few; a
        // longer list is given up here.
        if (step >= 0 || q_count(among) > q_few_texts) return step;
    }
    if (row->calls(q_within)) return e.within(args[0], e.constant_of(args[1]));
    if (form.op) return e.apply(*form.op, args[0], args[1]);
    // not x is written as x=0, so it runs as a comparison of the engine.
    if (form.f1 == q_not) {
        const ref zero = tal_i64(0);
        return e.apply(tal_op::eq, args[0], e.constant(zero));
    }
    return form.f1 ? e.call(form.f1, args[0]) : form.f2 ? e.call(form.f2, args[0], args[1]) : expression::refused;
}

// The head is compared by address with the registry's own ? of two arguments. Length 4 is that
// head and three arguments, as in ?[c;a;b].
bool q_is_choice(const tal_t* x) {
    return x && x->type == TAL_LIST && x->len == 4 && tal_items(x)[0] &&
           tal_items(x)[0] == q_registry_lookup_name("?", 2);
}

int q_add_step(expression& e, const tal_t* phrase, q_scope& scope) {
    const int step = add_step(e, phrase, scope);
    // The test is for the outermost step alone. Steps inside a phrase are added by add_step, which
    // does not ask it, so a step that cannot be a column may still feed another.
    return step < 0 || e.can_be_column(step) ? step : expression::refused;
}

namespace {

int add_step(expression& e, const tal_t* phrase, q_scope& scope) {
    if (!phrase) return expression::refused;
    auto* x = const_cast<tal_t*>(phrase);
    if (x->type == -TAL_SYM) {
        // A column goes before everything else a name can mean: before the row number i, before a
        // field such as d.year, and before a variable, which fixed_value would find without
        // looking at the columns.
        if (scope.source.has(x->i64)) return e.column(tal_table_get_col(scope.source.value, x->i64));
        if (tal_sym_text(x->i64) == "i") return e.row_number();
        if (const int field = add_field(e, x->i64, scope); field >= 0) return field;
    }
    if (const ref value = fixed_value(x)) return e.constant(value);
    if (q_is_choice(x)) {
        int parts[3];
        for (int i = 0; i < 3; ++i) {
            parts[i] = add_step(e, tal_items(x)[i + 1], scope);
            if (parts[i] < 0) return expression::refused;
        }
        return e.type(parts[1]) == e.type(parts[2]) ? e.choose(parts[0], parts[1], parts[2]) : expression::refused;
    }
    if (x->type != TAL_LIST || x->len < 2 || x->len > 3 || !tal_items(x)[0]) return expression::refused;
    // These special shapes are tried before the plain call, as each begins with a head that the
    // code below would refuse or read otherwise. A negative result means that the shape does not
    // fit and the next one is tried; such a try may have added steps by then.
    if (const int total = scope.add_total(e, x); total >= 0) return total;
    if (const int asked = add_question(e, x, scope); asked >= 0) return asked;
    if (const int flags = add_flags_of_each(e, x, scope); flags >= 0) return flags;
    if (const int answers = function_steps(e, scope).add(x); answers >= 0) return answers;
    tal_t* word = tal_items(x)[0];
    // With one argument, a name or a dictionary as the head can just be a lookup, so a refusal
    // ends the phrase here.
    if (x->len == 2 && (word->type == TAL_DICT || word->type == -TAL_SYM)) return add_value_of(e, x, scope);
    if (word->type != TAL_UNARY && word->type != TAL_BINARY) return expression::refused;
    const q_op_row* const row = q_registry_row_of(word, int(x->len) - 1);
    if (!row || (row->form(x->len - 1).by_item == q_by_item::none && !row->form(x->len - 1).each_text))
        return expression::refused; // before its arguments cost time
    int args[2];
    // All arguments have to be steps before the word is added, as q_add_call reads their types and
    // whether they are constants.
    for (int64_t i = 1; i < x->len; ++i) {
        args[i - 1] = add_step(e, tal_items(x)[i], scope);
        if (args[i - 1] < 0) return expression::refused;
    }
    return q_add_call(e, word, args, x->len - 1, scope);
}

} // namespace

int q_add_each_row(expression& e, const tal_t* f, q_scope& scope) { return function_steps(e, scope).add_of_rows(f); }
