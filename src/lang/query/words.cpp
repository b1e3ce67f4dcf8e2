// A form is rewritten before anything runs: the name of the word gives way to the function that is meant, or to a form
// that says the same with words the engine has loops for. What stands there then means the same wherever it is run.
#include "lang/query/words.h"

#include <algorithm>
#include <cstring>

#include "interpreter/function.h"
#include "lang/atomic.h"
#include "lang/evaluate.h"
#include "lang/query/by_row.h"
#include "lang/query/column_use.h"
#include "lang/query/query.h"
#include "lang/values.h"
#include "ops/index/sets.h"
#include "ops/items/cast.h"
#include "ops/items/temporal.h"
#include "ops/items/text_words.h"
#include "ops/items/unary.h"
#include "ops/rows/collect.h"
#include "ops/rows/column.h"
#include "ops/rows/gather.h"
#include "ops/totals/totals.h"
#include "vec/sym.h"

ref tal_map_fn(tal_t** args, int64_t n);
ref tal_fold_fn(tal_t** args, int64_t n);

namespace {

// ---- a value for each row ----------------------------------------------------------------------------------

// The type that holds the items of both; a list where they have nothing in common.
int8_t shared_type(const tal_t* x, const tal_t* y) {
    const auto item_type = [](const tal_t* value) { return value->type < 0 ? int8_t(-value->type) : value->type; };
    const int8_t a = item_type(x), b = item_type(y);
    if (a == b) return a <= TAL_STR ? a : int8_t(TAL_LIST);
    const auto is_text = [](int8_t type) { return type == TAL_SYM || type == TAL_STR; };
    if (is_text(a) && is_text(b)) return TAL_STR;
    return std::max<int8_t>(type_of_either(a, b), TAL_LIST);
}

ref as_items(int8_t type, tal_t* x) {
    if (type == TAL_LIST) return is_collection(x) ? to_boxed_list(x) : tal_list_append(tal_list_new(1), x);
    ref items = is_collection(x) ? share(x) : tal_enlist_fn(&x, 1);
    if (items.failed() || items->type == type) return items;
    return type == TAL_STR ? cast_to(type, items) : cast_items(type, items, cast_rule::cut);
}

// What `if` thinks of each item.
ref truths(tal_t* x) {
    if (x->type == TAL_B8) return share(x);
    ref flags = tal_vec_of_len(TAL_B8, x->len);
    for (int64_t i = 0; i < x->len && !flags.failed(); ++i) {
        const ref item = collection_elem(x, i);
        if (item.failed()) return item.share();
        tal_data<uint8_t>(flags)[i] = tal_truth(item);
    }
    return flags;
}

// (choose condition then else): both are functions without arguments. Flags choose for each row, anything else once.
ref choose_fn(tal_t** args, int64_t) {
    if (!is_collection(args[0])) return call_fn(args[tal_truth(args[0]) ? 1 : 2], nullptr, 0);
    const ref flags = truths(args[0]);
    if (flags.failed()) return flags.share();
    bool unused[2] = {}; // by all rows, and so a function was not called
    const auto side = [&](bool yes) {
        phrase_rows rows{.count = flags->len};
        if (rows_of_phrase && rows_of_phrase->count == flags->len) {
            rows = *rows_of_phrase;
            rows.flags = tal_data<uint8_t>(flags), rows.chosen = yes, rows.around = rows_of_phrase;
            rows.nobody_called = false;
        }
        const phrase_scope scope(rows);
        const size_t before = talric_trace_length();
        ref answer = call_fn(args[yes ? 1 : 2], nullptr, 0);
        unused[yes] = rows.nobody_called && !std::memchr(tal_data<uint8_t>(flags), yes, size_t(flags->len));
        // Then other words got something that is no answer, and may complain about that.
        if (!unused[yes] || !answer.failed()) return answer;
        talric_trace_cut(before);
        return tal_null();
    };
    ref sides[] = {side(false), side(true)};
    for (int i = 0; i < 2; ++i) {
        if (sides[i].failed()) return std::move(sides[i]);
        const tal_t* other = sides[1 - i];
        const bool untyped = tal_is_null(sides[i]) || (unused[i] && shared_type(sides[i], other) == TAL_LIST);
        if (untyped && other->type < TAL_LAMBDA && other->type != TAL_LIST)
            sides[i] = tal_typed_null(int8_t(other->type < 0 ? other->type : -other->type));
    }
    const int8_t type = shared_type(sides[0], sides[1]);
    int64_t step[2];
    for (int i = 0; i < 2; ++i) {
        if (failure problem = replace(sides[i], as_items(type, sides[i]))) return problem;
        step[i] = sides[i]->len != 1;
        if (step[i] && sides[i]->len != flags->len)
            return tal_error("length", "if: %lld values for %lld rows", (long long)sides[i]->len,
                             (long long)flags->len);
    }
    const ref both = tal_vec_concat(sides[0], sides[1]);
    const ref from = tal_vec_of_len(TAL_I64, flags->len);
    if (both.failed()) return both.share();
    if (from.failed()) return from.share();
    const uint8_t* chosen = tal_data<uint8_t>(flags);
    const int64_t second = sides[0]->len;
    for (int64_t i = 0; i < flags->len; ++i)
        tal_data<int64_t>(from)[i] = chosen[i] ? second + i * step[1] : i * step[0];
    return gather(both, tal_data<int64_t>(from), flags->len);
}

// ---- forms -------------------------------------------------------------------------------------------------

tal_t* word(const char* name) { return tal_lang_builtin(name); }

bool is_called(const tal_t* head, std::string_view name) {
    if (is_function(head)) return head->type != TAL_LAMBDA && tal_fn_name(head) == name;
    if (head->type != -TAL_SYM || tal_sym_text(head->i64) != name) return false;
    const tal_t* bound = tal_env_get(head->i64); // nobody else's word
    return !bound || bound == tal_lang_builtin(name.data());
}

ref later(tal_t* form) { // (fn [] form)
    return tal_list_of(share(word("fn")), tal_vec_new(TAL_SYM, 0), share(form));
}

// (cond (test value) ... (else value)) as (if test value (if ...)).
ref conditions(tal_t** clauses, int64_t n) {
    if (n > 64) return tal_error("limit", "cond: at most 64 clauses, got %lld", (long long)n);
    ref made;
    for (int64_t i = n; i-- > 0;) {
        const tal_t* clause = clauses[i];
        if (clause->type != TAL_LIST || clause->len != 2) return ref();
        tal_t *test = tal_items(clause)[0], *value = tal_items(clause)[1];
        const bool otherwise = test->type == -TAL_SYM && tal_sym_text(test->i64) == "else";
        if (otherwise != (i == n - 1)) return ref();
        made = otherwise ? share(value) : tal_list_of(share(word("if")), share(test), share(value), std::move(made));
    }
    return made;
}

// ---- sets --------------------------------------------------------------------------------------------------

// A row that holds a null is neither in a set nor outside of it. So `in` looks at the set without its null, and `not-in`
// at the set with one.
ref without_null(tal_t* set) {
    if (tal_is_atom(set)) return tal_atom_is_null(set) ? tal_vec_new(int8_t(-set->type), 0) : share(set);
    if (!tal_is_vector(set) || !tal_may_have_nulls(set)) return share(set);
    const ref null = null_like(set);
    return null.failed() ? null.share() : except_fn(set, null);
}
ref with_null(tal_t* set) {
    const int8_t type = set->type < 0 ? int8_t(-set->type) : set->type;
    const bool number = type >= TAL_I16 && type <= TAL_TIME && type != TAL_CHARV && type != TAL_SYM;
    if (!number) return share(set);
    const ref null = null_like(set);
    return null.failed() ? null.share() : tal_concat_fn(set, null);
}

// The form calls the word itself, not its name, and so it stays as it is from now on.
ref in_set(tal_t** args, tal_unary_fn fit) {
    tal_t* set = args[1];
    const bool constant = set->type != TAL_LIST && set->type != -TAL_SYM;
    return tal_list_of(share(word("in")), share(args[0]),
                       constant ? fit(set) : tal_list_of(tal_fn_unary("set", 0, fit), share(set)));
}

// ---- texts -------------------------------------------------------------------------------------------------

// Texts are joined row by row, anything else as elsewhere.
ref concat_fn(tal_t** args, int64_t n) {
    const bool any_text = std::any_of(
        args, args + n, [](const tal_t* x) { return x->type == TAL_STR || x->type == TAL_SYM || x->type == -TAL_STR; });
    return any_text || n != 2 ? join_texts_fn(args, n) : tal_concat_fn(args[0], args[1]);
}

// (at names position), a column where the items are of one type.
ref items_at(tal_t* x, tal_t* i) {
    ref found = tal_at_fn(x, i);
    if (!tal_is_vector(x) || found->type != TAL_LIST) return found;
    return found->len ? tal_enlist_fn(tal_items(found), found->len) : tal_vec_like(x, 0);
}

// (map f column), of the column's type where there are no rows.
ref map_items(tal_t** args, int64_t n) {
    ref made = tal_map_fn(args, n);
    return made->type == TAL_LIST && !made->len && tal_is_vector(args[1]) ? tal_vec_like(args[1], 0) : std::move(made);
}

// (fold f column), a null of the column's type where there are no rows.
ref fold_items(tal_t** args, int64_t n) {
    ref made = tal_fold_fn(args, n);
    return tal_is_null(made) && tal_is_vector(args[1]) ? tal_typed_null(int8_t(-args[1]->type)) : std::move(made);
}

// Words that only queries know, or that look at each row there.
constexpr struct {
    std::string_view name;
    int64_t arguments;
    tal_unary_fn unary = nullptr;
    tal_binary_fn binary = nullptr;
    tal_vary_fn vary = nullptr;
    column_use use = column_use::by_item;
} own_words[] = {
    {"upper", 1, upper_fn},
    {"lower", 1, lower_fn},
    {"trim", 1, trim_fn},
    {"ilike", 2, nullptr, ilike_fn},
    {"substr", 3, nullptr, nullptr, substr_fn},
    {"replace", 3, nullptr, nullptr, replace_text_fn},
    {"prod", 1, talric_total<prd_fn>, nullptr, nullptr, column_use::total},
    {"nil?", 1, nil_fn},
    {"at", 2, nullptr, items_at, nullptr, column_use::unknown},
    {"map", 2, nullptr, nullptr, map_items},
    {"fold", 2, nullptr, nullptr, fold_items, column_use::whole},
};

ref own_word(const tal_t* head, int64_t n) {
    if (n > 1 && (head->type == -TAL_SYM ? is_called(head, "concat") : head == word("concat")))
        return in_queries(column_use::by_item, tal_fn_vary("concat", 0, concat_fn));
    if (head->type != -TAL_SYM) return ref();
    for (const auto& known : own_words) {
        if (known.arguments != n || !is_called(head, known.name)) continue;
        const char* name = known.name.data();
        return in_queries(known.use, known.unary    ? tal_fn_unary(name, 0, known.unary)
                                     : known.binary ? tal_fn_binary(name, 0, known.binary)
                                                    : tal_fn_vary(name, 0, known.vary));
    }
    return ref();
}

// ---- totals ------------------------------------------------------------------------------------------------

// What a total is told: a single value stands in every row, so (sum 1) counts them.
ref in_each_row(tal_t* x) {
    if (x->type == TAL_LIST && x->len == 0) return tal_vec_new(TAL_I64, 0); // of no type yet
    const bool repeats = rows_of_phrase && tal_is_atom(x);
    return repeats ? column_of(share(x), rows_of_phrase->count) : share(x);
}

ref to_reals(tal_t* x) { return cast_to(TAL_F32, x); }

// (as 'F32 x), which is no type elsewhere, and (as 'BOOL x), where a null is false.
ref own_cast(const tal_t* type, tal_t* x) {
    const std::string_view name = type->type == -TAL_SYM ? tal_sym_text(type->i64) : "";
    if (name == "F32")
        return tal_list_of(in_queries(column_use::by_item, tal_fn_unary("as F32", 0, to_reals)), share(x));
    return name == "BOOL" ? tal_list_of(share(word("not")), tal_list_of(share(word("not")), share(x))) : ref();
}

// What a dotted name cuts the moments of a column to.
constexpr std::pair<std::string_view, std::string_view> units[] = {
    {"year", "year"}, {"month", "month"}, {"date", "day"}, {"hour", "hour"}, {"time", "second"}};

} // namespace

// Most heads are none of these: they are asked about once.
static bool may_mean_other(std::string_view name) {
    static constexpr std::string_view forms[] = {"if", "cond", "let", "in", "not-in", "as", "within", "concat"};
    return std::ranges::count(forms, name) ||
           std::ranges::any_of(own_words, [name](const auto& known) { return known.name == name; });
}

ref in_engine_words(tal_t* form) {
    if (form->type != TAL_LIST || form->len < 2) return ref();
    tal_t **args = tal_items(form) + 1, *head = args[-1];
    if (head->type == -TAL_SYM && !may_mean_other(tal_sym_text(head->i64))) return ref();
    const int64_t n = form->len - 1;
    if (n >= 2 && is_called(head, "if")) {
        const ref other = n > 2 ? share(args[2]) : tal_i64(0);
        return tal_list_of(in_queries(column_use::by_item, tal_fn_vary("choose", 0, choose_fn)), share(args[0]),
                           later(args[1]), later(other));
    }
    if (is_called(head, "cond")) return conditions(args, n);
    if (n == 3 && args[0]->type == -TAL_SYM && is_called(head, "let")) {
        ref inner = tal_list_of(share(word("fn")), tal_vec_from_raw(TAL_SYM, &args[0]->i64, 1), share(args[2]));
        return tal_list_of(std::move(inner), share(args[1]));
    }
    if (n == 2 && head->type == -TAL_SYM && is_called(head, "in")) {
        const bool fits = tal_is_vector(args[1]) && !tal_may_have_nulls(args[1]);
        return fits ? ref() : in_set(args, without_null);
    }
    if (n == 2 && is_called(head, "not-in")) return tal_list_of(share(word("not")), in_set(args, with_null));
    if (n == 2 && head->type == -TAL_SYM && is_called(head, "as")) return own_cast(args[0], args[1]);
    const tal_t* range = args[n - 1];
    if (n == 2 && range->type == TAL_LIST && range->len == 3 && is_called(head, "within") &&
        is_called(tal_items(range)[0], "list")) {
        tal_t** ends = tal_items(range) + 1;
        return tal_list_of(share(head), share(args[0]),
                           tal_list_of(share(word("enlist")), share(ends[0]), share(ends[1])));
    }
    ref called = own_word(head, n);
    if (!called || called.failed()) return called;
    ref made = tal_list_push(tal_list_new(form->len), std::move(called));
    for (int64_t i = 0; i < n && !made.failed(); ++i) made = tal_list_append(std::move(made), args[i]);
    return made;
}

bool stands_in_rows(const talric_query& query, const tal_t* table, tal_t* form) {
    if (form->type == -TAL_SYM) return !phrase(query, table, form).names().empty();
    if (form->type != TAL_LIST || form->len == 0 || tal_stack_is_short()) return false;
    if (const ref other = in_engine_words(form)) return !other.failed() && stands_in_rows(query, table, other);
    const std::span<tal_t* const> parts = items<tal_t*>(form);
    const auto any = [&](std::span<tal_t* const> forms) {
        return std::ranges::any_of(forms, [&](tal_t* part) { return stands_in_rows(query, table, part); });
    };
    if (is_called(parts[0], "fn")) return any(parts.last(1));
    if (parts[0]->type == TAL_LIST) return any(parts); // of `let`
    const tal_t* word = word_of_call(form);
    if (word && word->type == TAL_BINARY && tal_fn_body2(word) == items_at) return any(parts.last(1));
    return word && answers_by_item(word) && any(parts.subspan(1));
}

// Whether a form surely has an item for each row, or at least is a vector.
static bool is_column(const tal_t* table, tal_t* form) {
    if (tal_is_vector(form) || names_column(table, form)) return true;
    const tal_t* word = word_of_call(form);
    const bool keeps = word && ((word->attrs & TAL_FN_ATOMIC) ||
                                (word->type == TAL_UNARY && use_of_columns(word) == column_use::whole));
    return keeps && !tal_stack_is_short() &&
           std::any_of(tal_items(form) + 1, tal_items(form) + form->len,
                       [&](tal_t* part) { return is_column(table, part); });
}

ref total_of_rows(const tal_t* table, tal_t* form) {
    const tal_t* word = word_of_call(form);
    if (!word || use_of_columns(word) != column_use::total) return ref();
    tal_t* x = tal_items(form)[1];
    if (is_column(table, x)) return ref();
    const tal_t* inner = word_of_call(x);
    if (inner && inner->type == TAL_UNARY && tal_fn_body1(inner) == in_each_row) return ref();
    ref made = tal_list_append(tal_list_new(form->len), tal_items(form)[0]);
    made = tal_list_push(
        std::move(made),
        tal_list_of(in_queries(column_use::by_item, tal_fn_unary("in each row", 0, in_each_row)), share(x)));
    for (int64_t i = 2; i < form->len && !made.failed(); ++i)
        made = tal_list_append(std::move(made), tal_items(form)[i]);
    return made;
}

ref in_whole_units(const tal_t* name) {
    const std::string_view text = tal_sym_text(name->i64);
    const size_t dot = text.rfind('.');
    const auto* unit = std::find_if(std::begin(units), std::end(units),
                                    [&](auto& known) { return known.first == text.substr(dot + 1); });
    if (unit == std::end(units)) return ref();
    return tal_list_of(tal_fn_binary("truncate", 0, truncate_fn), tal_sym(tal_sym_intern(text.substr(0, dot))),
                       tal_list_of(share(word("quote")), tal_sym(tal_sym_intern(unit->second)))); // and no column
}
