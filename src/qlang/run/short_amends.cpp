// `@[x;i;f]` and `@[x;i;f;y]` of few items as values, where x stays what it is: a copy is changed as an assignment changes
// a variable.
#include "qlang/run/amend.h"
#include "qlang/run/function_values.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_lists.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"

using namespace on_registers;

// How a word changes what is there: the verb beside it, or none where it only replaces that. False for all others.
static bool changes_by(const tal_t* word, std::optional<tal_op>& verb) {
    const q_op_row* const row = q_registry_row_of(word, 2);
    if (!row || (!row->calls(q_index_assign) && !q_quick(row))) return false;
    if (!row->calls(q_index_assign)) verb = row->dyadic.op;
    return true;
}

bool q_short_amend_cell(const val_out* given, val& out) {
    const val_out &x = given[0], &path = given[1], &f = given[2], &y = given[3];
    auto *const list = reinterpret_cast<tal_t*>(x.word), *const word = reinterpret_cast<tal_t*>(f.word);
    const tal_t* const places = q_plain_vector(path);
    if (x.word < val::boxed || is_row(x) || list->type != TAL_LIST || list->attrs || list->len > few_items)
        return false;
    if (!places || places->type != TAL_I64 || places->len != 2 || f.word < val::boxed || !q_is_builtin(word))
        return false;
    const val_out i{val::i64, tal_data<int64_t>(places)[0]}, j{val::i64, tal_data<int64_t>(places)[1]};
    std::optional<tal_op> verb;
    if (!changes_by(word, verb) || !is_within(list, i) || !q_plain_vector({uintptr_t(tal_items(list)[i.payload]), 0}))
        return false;
    tal_t* copy = share(list).detach();
    const bool copied = run::copy_shared(copy);
    ref made(copy);
    if (!copied || !run::copy_shared(tal_items(copy)[i.payload])) return false;
    const val_out row{uintptr_t(tal_items(copy)[i.payload]), 0};
    const bool done = verb ? amend_at(*verb, row, j, y, [](auto&&...) { return false; }) : store_at(row, j, y);
    return done && (out = val(std::move(made)), true);
}

bool q_short_amend(const val_out* given, int n, val& out) {
    const val_out &x = given[0], &places = given[1], &f = given[2];
    auto *const list = reinterpret_cast<tal_t*>(x.word), *const word = reinterpret_cast<tal_t*>(f.word);
    if (x.word < val::boxed || is_row(x) || f.word < val::boxed || !q_is_builtin(word)) return false;
    if (!is_collection(list) && !q_keys_of(x)) return false;
    const q_quick_word one = n == 3 ? q_quick_word_of(word) : nullptr;
    std::optional<tal_op> verb;
    if (!one && (n != 4 || !changes_by(word, verb))) return false;
    tal_t* copy = share(list).detach();
    const bool copied = run::copy_shared(copy);
    ref made(copy);
    if (!copied) return false;
    const val_out own{uintptr_t(copy), 0};
    const auto changes = [&](const val_out& i, const val_out& y) {
        if (!i.word || !y.word) return false;
        return verb ? amend_at(*verb, own, i, y, [](auto&&...) { return false; }) : store_at(own, i, y);
    };
    const auto changes_at = [&](const val_out& i, const val_out& y) {
        if (!one) return changes(i, y);
        const val_out item = item_of(own, i);
        const val next(item.word ? one(item) : val_out{});
        return changes(i, next.look());
    };
    const auto* const several = reinterpret_cast<const tal_t*>(places.word);
    bool done = false;
    if (places.word < val::boxed || several->type < 0) {
        done = changes_at(places, n == 4 ? given[3] : val_out{});
    } else if (is_collection(several) && several->type != TAL_LIST && list->type != TAL_LIST) {
        const bool apart = n == 4 && given[3].word >= val::boxed;
        if (apart && reinterpret_cast<tal_t*>(given[3].word)->len != several->len) return false;
        done = true;
        for (int64_t k = 0; k < several->len && done; ++k) {
            const val_out at{val::i64, k}, y = n == 3 ? val_out{} : apart ? item_of(given[3], at) : given[3];
            done = changes_at(item_of(places, at), y);
        }
    }
    return done && (out = val(std::move(made)), true);
}
