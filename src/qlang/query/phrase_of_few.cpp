// Phrases of few rows, run as their trees stand: the words are done before a tree would have been lowered.
#include "qlang/query/scope.h"
#include "qlang/run/function_values.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"

namespace {

// A phrase over 256 rows is still tried here and one over 257 is not, as q_phrase_of_few refuses
// where rows > few.
constexpr int64_t few = 256;
constexpr int most_levels = 32;

class phrase_tree {
public:
    explicit phrase_tree(q_scope& s) : scope(s) {}

    // Nothing where the phrase has to be lowered.
    val value_of(tal_t* x) {
        if (!x || q_is_hole(x)) return {};
        if (x->type == -TAL_SYM) return value_named(x->i64);
        if (x->type == TAL_SYM && x->len) { // a quoted name
            return x->len == 1 && !(x->attrs & Q_SYM_LIST) ? val::of_sym(tal_sym_at(x, 0)) : val();
        }
        if (x->type != TAL_LIST || !x->len) return val::from(x);
        if (x->len == 1) return tal_items(x)[0] && !q_is_hole(tal_items(x)[0]) ? val::from(tal_items(x)[0]) : val();
        return value_of_call(x);
    }

private:
    val value_named(int64_t name) {
        // Names of words are refused before columns are looked at. A column that failed gives
        // nothing, and does not fall through to a variable of that name.
        if (q_registry_row(name)) return {};
        if (std::optional<ref> column = scope.column(name)) return column->failed() ? val() : val(std::move(*column));
        ref value = q_name_value(name);
        return value.failed() ? val() : val::from(value);
    }

    val value_of_call(tal_t* x) {
        tal_t** const part = tal_items(x);
        const int n = int(x->len) - 1;
        if (n > 2 || !q_is_builtin(part[0]) || x->attrs & (Q_NODE_OPEN | Q_NODE_NO_RIGHT) || level == most_levels)
            return {};
        ++level;
        val given[2];
        // The right argument is worked out before the left, as q does it, and one that gives
        // nothing ends the call before the word runs.
        for (int i = n - 1; i >= 0; --i) {
            given[i] = value_of(part[i + 1]);
            // Leaving here keeps level raised, but nothing reads it again: each call above gets
            // nothing from this one and leaves as well.
            if (given[i].is(val::none)) return {};
        }
        --level;
        return q_ask_word(part[0], given, n);
    }

    q_scope& scope;
    int level = 0;
};

} // namespace

ref q_phrase_of_few(tal_t* tree, q_scope& scope) {
    if (q_query_plain || scope.source.is_dict() || scope.source.rows > few) return {};
    if (!q_frame_push({.table = &scope})) return {};
    ref value = q_catch_full([&] { return phrase_tree(scope).value_of(tree).box(); });
    q_frame_pop();
    // An error is not reported from here: like no value or an empty list, it becomes an empty ref.
    return !value || value.failed() || q_type_is_empty_list(value) ? ref() : std::move(value);
}
