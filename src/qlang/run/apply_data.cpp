// What applying something does that is no function: data is indexed, a connection is asked, a name stands for its value.
#include <cctype>

#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/run/call.h"
#include "qlang/values/items.h"
#include "vec/sym.h"

// Goes by the noun's type. Data is indexed with all n arguments at once, while an integer or a
// character takes exactly one. A string or a symbol is first turned into what it stands for, which
// is then indexed or applied with the same arguments.
ref q_noun_index(tal_t* noun, tal_t** args, int64_t n) {
    if (n < 1) return q_err(Q_ERR_RANK);
    if ((tal_is_null(noun) || q_is_hole(noun)) && n == 1) return args[0] ? share(args[0]) : tal_null();
    if (is_collection(noun) || noun->type == TAL_TABLE || noun->type == TAL_DICT) return q_index_at(noun, args, n);
    switch (noun->type) {
    case -TAL_I32:
    case -TAL_I64: {
        if (n != 1 || !args[0]) return q_err(Q_ERR_TYPE);
        const ref request = texts_as_list(args[0]);
        return request.failed() ? request.share() : q_outside.apply_handle(noun, request);
    }
    case -TAL_STR: {
        ref text = tal_charv(string_of(noun));
        return text.failed() ? std::move(text) : q_index_at(text, args, n);
    }
    case -TAL_SYM: {
        std::string_view text = tal_sym_text(noun->i64);
        if (!text.empty() && text[0] == ':') return q_outside.apply_name(noun->i64, args, n);
        ref value = q_name_value(noun->i64);
        // A name without a value becomes a type error, and other failures pass through as they
        // are. A value that is itself a symbol is refused next, so one name never leads on to
        // another.
        if (value.failed()) return q_err_is(value, Q_ERR_NAME) ? q_err(Q_ERR_TYPE) : std::move(value);
        return value->type == -TAL_SYM ? q_err(Q_ERR_TYPE) : q_apply(value, args, n);
    }
    case -TAL_CHARV: {
        std::string_view text;
        if (n != 1 || !std::isalpha(noun->u8) || !q_text_of(args[0], &text)) return q_err(Q_ERR_TYPE);
        const q_hidden_locals top_level;
        ref tree = q_parse_lang_tree(char(noun->u8), text);
        return tree.failed() ? std::move(tree) : q_eval(tree);
    }
    default: return q_err(Q_ERR_TYPE);
    }
}

// Runs f over the row numbers of target, the last argument, instead of its items, and picks the
// rows that come back. For three items f sees 0 1 2, and an answer of 2 0 takes the last item and
// then the first. n has to be 1 or 2, as lifted has two places.
ref q_index_lift(tal_t* f, tal_t** args, int64_t n) {
    tal_t* target = args[n - 1];
    const int64_t count = q_count(target);
    // `n?t` draws the numbers below a count as it would draw from a list of them.
    const bool draws = n == 2 && count && args[0]->type == -TAL_I64 && f == q_registry_lookup_name("?", 2);
    ref rows = draws ? tal_i64(count) : first_numbers(count);
    if (rows.failed()) return rows;
    tal_t* lifted[] = {n == 2 ? args[0] : rows.get(), rows.get()};
    ref index = q_call_native(f, lifted, n);
    if (index.failed()) return index;
    if (!q_type_is_dict(target)) return q_typed_empty_like(q_index_at(target, index), target);
    // An answer as long as the target that may hold nulls moves the values under keys that stay.
    // With keys a b c and an index of null 0 1, indexing the keys as well would lose c.
    const bool shifts = index->type == TAL_I64 && index->len == count && tal_may_have_nulls(index);
    ref keys = shifts ? share(tal_dict_keys(target)) : q_index_at(tal_dict_keys(target), index);
    if (keys.failed()) return keys;
    return tal_dict_new(std::move(keys), q_index_at(tal_dict_vals(target), index));
}

ref q_apply_list(tal_t* f, tal_t* list) {
    constexpr int max_dot_args = 8;
    if (!f || !list) return q_err(Q_ERR_TYPE);
    if (!is_collection(list) && list->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
    int64_t n = q_count(list);
    if (n < 1 || n > max_dot_args) return q_err(Q_ERR_RANK);
    // items holds the references and args only borrows from them, so items has to live until
    // q_apply returns.
    ref items[max_dot_args];
    tal_t* args[max_dot_args];
    for (int64_t i = 0; i < n; ++i) {
        items[i] = q_item(list, i);
        if (items[i].failed()) return std::move(items[i]);
        args[i] = items[i];
    }
    return q_apply(f, args, n);
}
