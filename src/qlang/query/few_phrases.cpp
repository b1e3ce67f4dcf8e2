// Phrases of few rows, run as their trees stand: the words are done before a tree would have been lowered.
#include "qlang/behaviour/indexing.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/run/function_values.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace {

constexpr int64_t few = 256;
constexpr int most_levels = 32, most_items = 8;

class phrase_tree {
public:
    explicit phrase_tree(q_table_scope& s) : scope(s) {}

    // Nothing where the phrase has to be lowered.
    val value_of(tal_t* x) {
        if (!x || q_is_hole(x) || x->type == TAL_QFN) return {}; // a function of the user's may do anything
        if (x->type == -TAL_SYM) return value_named(x->i64);
        if (x->type == TAL_SYM && x->len) { // a quoted name
            return x->len == 1 && !(x->attrs & Q_SYM_LIST) ? val::of_sym(tal_sym_at(x, 0)) : val();
        }
        if (x->type != TAL_LIST || !x->len) return val::from(x);
        if (x->len > 1) return value_of_call(x);
        tal_t* const constant = tal_items(x)[0];
        return constant && !q_is_hole(constant) && constant->type != TAL_QFN ? val::from(constant) : val();
    }

private:
    val value_named(int64_t name) {
        if (q_registry_row(name)) return {};
        std::optional<ref> value = scope.column(&scope, name);
        if (!value) value = q_name_value(name);
        return value->failed() || (*value)->type >= TAL_LAMBDA ? val() : val::from(*value);
    }

    val value_of_call(tal_t* x) {
        tal_t** const part = tal_items(x);
        const int n = int(x->len) - 1;
        if (x->attrs & (Q_NODE_OPEN | Q_NODE_NO_RIGHT) || n > most_items || level == most_levels) return {};
        if (n > 2 || !q_is_builtin(part[0]) || part[0] == list) return value_of_form(part, n);
        val given[2];
        return takes(part, given, n) ? q_ask_word(part[0], given, n) : val();
    }

    bool takes(tal_t* const* part, val* given, int n) { // the last one first
        ++level;
        for (int i = n - 1; i >= 0; --i) {
            given[i] = value_of(part[i + 1]);
            if (given[i].is(val::none)) return false;
        }
        return --level, true;
    }

    // A list, a choice, or data that is looked into.
    [[gnu::noinline]] val value_of_form(tal_t* const* part, int n) {
        const bool named = part[0] && part[0]->type == -TAL_SYM;
        val given[most_items];
        if ((named ? n > 1 : !q_is_builtin(part[0])) || !takes(part, given, n)) return {};
        ref kept[most_items];
        tal_t* all[most_items];
        for (int i = 0; i < n; ++i) all[i] = kept[i] = std::move(given[i]).box();
        ref answer;
        if (named) answer = item_of(value_of(part[0]), all[0]);
        else if (part[0] == list) answer = q_enlist_all(all, n);
        else if (part[0] == q_registry_lookup(q_glyph_sym('?'), 2)) answer = chosen(all, n);
        return !answer || answer.failed() ? val() : val(std::move(answer));
    }

    static ref item_of(const val& data, tal_t* index) {
        tal_t* const x = data.is_boxed() ? data.get() : nullptr;
        return is_collection(x) || (x && x->type == TAL_DICT) ? q_index_at(x, &index, 1) : ref();
    }
    // `?[flags;x;y]`, or another query of few rows.
    static ref chosen(tal_t** args, int n) {
        if (n == 3 && std::abs(args[0]->type) == TAL_B8) return q_select(args, n);
        std::optional<ref> rows = n == 4 ? q_select_few(args, n) : std::nullopt;
        return rows ? std::move(*rows) : ref();
    }

    q_table_scope& scope;
    int level = 0;
    const tal_t* const list = q_registry_lookup(q_glyph_sym(','), 1);
};

} // namespace

val q_value_of_tree(tal_t* tree, q_table_scope& scope) {
    if (!q_frame_push({.table = &scope})) return {};
    val value = q_catch_full([&] { return phrase_tree(scope).value_of(tree); });
    q_frame_pop();
    return value.failed() ? val() : std::move(value);
}

ref q_phrase_of_few(tal_t* tree, q_scope& scope) {
    if (q_query_plain || scope.source.is_dict() || scope.source.rows > few) return {};
    ref value = q_value_of_tree(tree, scope).box();
    return value && q_type_is_empty_list(value) ? ref() : std::move(value);
}
