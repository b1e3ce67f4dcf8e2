#include "lang/query/steps.h"

#include <algorithm>

#include "lang/atomic.h"
#include "lang/evaluate.h"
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

constexpr tal_unary_fn parts_of_times[] = {extract_yyyy_fn,   extract_mm_fn, extract_dd_fn,  extract_hh_fn,
                                           extract_minute_fn, extract_ss_fn, extract_dow_fn, extract_doy_fn};

enum class row_word : uint8_t { none, operation, unary, both, either, negation, in, within, like };

// How a word looks at rows one at a time.
row_word kind_of(const tal_t* word, tal_op* op = nullptr) {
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

// Numbers as flags: neither 0 nor null.
int flags_of(expression& e, int step) {
    const int8_t type = step < 0 ? int8_t(0) : e.type(step);
    if (type == TAL_B8) return step;
    if (type < TAL_U8 || type > TAL_F64) return expression::refused;
    if (e.is_constant(step)) {
        const ref flag = tal_bool(tal_truth(e.constant_of(step)));
        return e.constant(flag);
    }
    const ref zero = tal_i64(0), null = tal_typed_null(-type);
    const int some = e.apply(tal_op::ne, step, e.constant(zero)), there = e.apply(tal_op::ne, step, e.constant(null));
    return some < 0 || there < 0 ? expression::refused : e.apply(tal_op::min2, some, there);
}

bool is_quote(const tal_t* x) {
    return x->type == TAL_LIST && x->len == 2 && tal_items(x)[0] == tal_lang_builtin("quote");
}

} // namespace

failure settled_form::open(tal_t* given) {
    form = given;
    return replace(settled, query.at(form, settle(form)));
}

// A form's value in the place of the form.
ref settled_form::evaluated(tal_t* form) {
    ref value = phrase(query, rows.table, form).value(rows);
    if (value.failed()) return value;
    return tal_list_of(share(tal_lang_builtin("quote")), std::move(value));
}

ref settled_form::settle(tal_t* form) {
    if (tal_stack_is_short()) return tal_error("limit", "eval depth exceeded");
    if (const ref other = in_engine_words(form)) return other.failed() ? other.share() : settle(other);
    if (names_column(rows.table, form) || (form->type == -TAL_SYM && !is_name(form))) return share(form);
    const tal_t* word = word_of_call(form);
    const row_word kind = kind_of(word);
    if (kind == row_word::none) {
        if (tal_is_atom(form) && form->type != -TAL_SYM) return share(form);
        const phrase whole(query, rows.table, form);
        if (whole.is_column() || whole.is_row_number()) return share(form);
        ref made = evaluated(form);
        if (made.failed()) return made;
        const tal_t* value = tal_items(made)[1];
        bound |= is_collection(value) && value->len == rows.count();
        return made;
    }
    ref made = tal_list_append(tal_list_new(form->len), const_cast<tal_t*>(word));
    for (int64_t i = 1; i < form->len; ++i) {
        const bool was = bound;
        ref part = settle(tal_items(form)[i]);
        if (part.failed()) return part;
        if (i == 2 && takes_second_whole(kind)) bound = was; // a set, whatever its length
        made = tal_list_push(std::move(made), std::move(part));
    }
    return made;
}

ref settled_form::settled_value() const {
    return is_quote(settled) ? share(tal_items(settled)[1]) : phrase(query, rows.table, settled).value(rows);
}

int settled_form::add_flags_to(expression& e) const { return flags_of(e, add_to(e)); }

int settled_form::add(expression& e, tal_t* x) const {
    const auto symbol = [&e](const tal_t* marked) {
        const ref plain = tal_sym(marked->i64);
        return e.constant(plain);
    };
    if (x->type == -TAL_SYM) {
        if (names_column(rows.table, x)) return e.column(tal_table_get_col(rows.table, x->i64));
        if (is_name(x)) return tal_sym_text(x->i64) == "i" ? e.row_number() : expression::refused;
        return symbol(x);
    }
    if (is_quote(x)) { // a value, whatever the columns are called
        tal_t* value = tal_items(x)[1];
        if (value->type == -TAL_SYM) return symbol(value);
        if (tal_is_atom(value)) return e.constant(value);
        const bool column = tal_is_vector(value) && value->len == rows.count() && rows.rows().is_all();
        return column ? e.column(value) : expression::refused;
    }
    if (x->type != TAL_LIST) return tal_is_atom(x) ? e.constant(x) : expression::refused;

    tal_op op = tal_op::add;
    const tal_t* word = word_of_call(x);
    const row_word kind = kind_of(word, &op);
    tal_t** args = tal_items(x) + 1;
    const int64_t n = x->len - 1;
    const int first = add(e, args[0]);
    if (first < 0 || kind == row_word::none) return expression::refused;
    if (kind == row_word::unary) return n == 1 ? e.call(tal_fn_body1(word), first) : expression::refused;
    if (kind == row_word::negation) {
        const ref no = tal_bool(false);
        const int flags = n == 1 ? flags_of(e, first) : expression::refused;
        return flags < 0 ? flags : e.apply(tal_op::eq, flags, e.constant(no));
    }
    if (takes_second_whole(kind)) {
        tal_t* whole = n == 2 && is_quote(args[1]) ? tal_items(args[1])[1] : args[1];
        if (n != 2 || whole->type == TAL_LIST || names_column(rows.table, whole)) return expression::refused;
        if (kind == row_word::in) return tal_is_vector(whole) ? e.in(first, whole) : expression::refused;
        if (kind == row_word::within)
            return tal_is_vector(whole) && whole->len == 2 ? e.within(first, whole) : expression::refused;
        return e.call(tal_fn_body2(word), first, e.constant(whole));
    }
    if (kind == row_word::operation) {
        const int second = n == 2 ? add(e, args[1]) : expression::refused;
        return second < 0 ? second : e.apply(op, first, second);
    }
    int all = flags_of(e, first); // `and` and `or`
    for (int64_t i = 1; i < n && all >= 0; ++i) {
        const int next = flags_of(e, add(e, args[i]));
        all = next < 0 ? next : e.apply(kind == row_word::both ? tal_op::min2 : tal_op::max2, all, next);
    }
    return all;
}

bool works_by_row(const tal_t* word) {
    const row_word kind = kind_of(word);
    return kind == row_word::operation || (kind == row_word::unary && tal_fn_body1(word) != nil_fn);
}

// Whether a form names nothing: a set of constants is the same in each group.
static bool is_fixed(tal_t* form) {
    if (form->type != TAL_LIST || form->len == 0 || is_quote(form)) return !is_name(form);
    return !tal_stack_is_short() && std::all_of(tal_items(form) + 1, tal_items(form) + form->len, is_fixed);
}

bool is_same_in_groups(tal_t* form) {
    if (form->type != TAL_LIST || form->len < 2 || is_quote(form)) return true;
    if (tal_stack_is_short()) return false;
    tal_t** parts = tal_items(form);
    const tal_t* word = word_of_call(form);
    const row_word kind = kind_of(word);
    if (kind == row_word::none) {
        if (const ref other = in_engine_words(form)) return !other.failed() && is_same_in_groups(other);
        engine_total total;
        if (as_total(form, &total)) return true;
        if (word == tal_lang_builtin("fn")) return is_same_in_groups(parts[form->len - 1]);
    }
    const bool inner = parts[0]->type == TAL_LIST && word_of_call(parts[0]) == tal_lang_builtin("fn"); // of `let`
    static constexpr std::string_view by_row[] = {
        "as",     "as F32", "strlen", "upper", "lower",    "trim",      "substr", "concat", "replace",
        "choose", "map",    "pmap",   "pow",   "map-left", "map-right", "xbar",   "by row", "by row or group"};
    const bool known = kind != row_word::none || (word && std::ranges::count(by_row, tal_fn_name(word)));
    if (!known && !inner) return false;
    const bool whole = takes_second_whole(kind) && form->len > 2;
    if (whole && !is_fixed(parts[2])) return false;
    return std::all_of(parts + known, whole ? parts + 2 : parts + form->len, is_same_in_groups);
}

bool looks_at_keys(const tal_t* table, const tal_t* keys, tal_t* form) {
    if (names_column(table, form)) return names_column(keys, form);
    if (tal_is_atom(form)) return form->type != -TAL_SYM || !is_name(form);
    const row_word kind = kind_of(word_of_call(form));
    if (kind == row_word::none) return false;
    for (int64_t i = 1; i < form->len; ++i) {
        tal_t* part = tal_items(form)[i];
        const bool whole = i == 2 && takes_second_whole(kind) && tal_is_vector(part);
        if (!whole && !looks_at_keys(table, keys, part)) return false;
    }
    return true;
}
