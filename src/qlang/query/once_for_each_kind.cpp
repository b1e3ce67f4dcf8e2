// First the phrase's shape is read: each part is the same for all rows, or follows in each row from what that row holds. Then
// the columns at its ends, or what the engine computes of them, tell which rows are alike, and the phrase is evaluated over a
// table with one row of each kind.
#include "qlang/query/once_for_each_kind.h"

#include "ops/keys/row_kinds.h"
#include "ops/rows/gather.h"
#include "ops/rows/texts.h"
#include "qlang/query/engine_phrases.h"
#include "qlang/query/phrase_steps.h"
#include "qlang/query/simpler_phrases.h"
#include "qlang/run/each_at_once.h"
#include "qlang/run/evaluation.h"
#include "qlang/show/value_text.h"
#include "qlang/text/parse.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

constexpr int64_t rows_of_a_kind = 4; // so many at least, or looking for kinds is not worth it
constexpr int64_t rows_of_quick = 64; // the same where words of all rows are quick as well

enum class part : uint8_t {
    refused,
    atom, // the same in all rows
    list, // the same, but beside a column its items would be taken one by one
    row,  // one item for each row, which follows from that row alone
};
bool is_same(part x) { return x == part::atom || x == part::list; }
bool is_item(part x) { return x == part::atom || x == part::row; }

bool may_be_few(int8_t type) { // whole numbers, times, symbols
    return type > 0 && type <= TAL_ENUM && type != TAL_STR && type != TAL_F32 && type != TAL_F64 &&
           type != TAL_DATETIME && type != TAL_GUID;
}

class phrase_shape {
public:
    // Kinds are told apart by whole numbers and symbols; `any_column` admits texts and floats as well.
    explicit phrase_shape(q_scope& s, bool any_column = false) : scope(s), any(any_column) {}

    // `out` receives the part, with names in the place of what the engine computes.
    part look(tal_t* x, ref* out, bool whole = false) {
        if (!x || q_is_hole(x)) return part::refused;
        *out = share(x);
        if (x->type == -TAL_SYM) return look_at_name(x, out);
        if (x->type == TAL_SYM) return x->len == 1 && !(x->attrs & Q_SYM_LIST) ? part::atom : part::list;
        if (x->type != TAL_LIST) return constant(x);
        if (x->len < 2) return part::list;
        return !whole && compute(x, out) ? part::row : look_at_call(x, out);
    }

    // The columns that tell kinds apart, for the rows in force: nothing when one cannot be had. Those that are `computed` soon
    // take no memory.
    std::vector<std::pair<int64_t, ref>> columns(std::deque<computed_column>* computed) {
        std::vector<std::pair<int64_t, ref>> all;
        for (const auto& [name, tree] : ends) {
            ref column = tree ? when_read(tree, &computed->emplace_back()) : *scope.column(name);
            if (column.failed() || !tal_is_vector(column) || column->len != scope.count()) return {};
            all.emplace_back(name, std::move(column));
        }
        return all;
    }

private:
    ref when_read(tal_t* tree, computed_column* computed) {
        expression& e = computed->steps();
        const int step = q_add_step(e, tree, scope);
        const bool soon = step >= 0 && computed_column::suits(e, step, scope.count());
        tal_t* const column = soon ? computed->open(step, scope.rows()) : nullptr;
        return column ? share(column) : scope.eval(tree);
    }

    static part constant(const tal_t* x) {
        if (tal_is_atom(x)) return x->type > -TAL_ENUM ? part::atom : part::refused;
        return tal_is_vector(x) && x->type < TAL_ENUM ? part::list : part::refused;
    }

    part look_at_name(tal_t* x, ref* out) {
        if (!scope.source.has(x->i64)) {
            const std::optional<ref> value = q_env_resolve(x->i64);
            if (value) return value->failed() ? part::refused : constant(*value);
            return tal_sym_text(x->i64) != "i" && compute(x, out) ? part::row
                                                                  : part::refused; // fields such as `d.year`
        }
        const tal_t* column = tal_table_get_col(scope.source.value, x->i64);
        if (!any && (!tal_is_vector(column) || !may_be_few(column->type))) return part::refused;
        if (std::ranges::none_of(ends, [&](const auto& end) { return end.first == x->i64; }))
            ends.emplace_back(x->i64, ref());
        return part::row;
    }

    // What the engine works out row by row. Of symbols and texts there is more to gain from what they are made of.
    bool compute(tal_t* x, ref* out) {
        expression e;
        const int step = q_add_step(e, x, scope);
        if (step < 0 || e.is_constant(step) || e.type(step) == TAL_SYM || !may_be_few(e.type(step))) return false;
        ends.emplace_back(tal_sym_intern(" end " + std::to_string(ends.size())), share(x));
        *out = tal_sym(ends.back().first);
        return true;
    }

    part look_at_call(tal_t* x, ref* out) {
        tal_t* const head = tal_items(x)[0];
        const int64_t n = x->len - 1;
        const bool chooses = n == 3 && head == q_registry_lookup_name("?", 2);
        if (!head || (n > 2 && !chooses)) return part::refused;
        if (n == 1 && head == q_registry_lookup_name("flip", 1)) return look_at_flipped(x, out);
        if (n == 2 && head->type == TAL_LIST && q_is_hole(tal_items(x)[1])) return look_at_place(x, out);
        const q_op_row* word = chooses ? nullptr : q_registry_row_of(head, int(n));
        const bool each = n == 2 && word && word->iterator == Q_EACH; // `f each x`
        part of[3];
        ref made = tal_list_append(tal_list_new(x->len), head);
        for (int64_t i = 0; i < n; ++i) {
            tal_t* const arg = tal_items(x)[i + 1];
            ref inner = each && !i ? share(arg) : ref();
            of[i] = each && !i ? part::atom : look(arg, &inner);
            if (of[i] == part::refused) return part::refused;
            made = tal_list_push(std::move(made), std::move(inner));
        }
        if (made.failed()) return part::refused;
        *out = std::move(made);
        if (chooses) return of[0] == part::row && is_item(of[1]) && is_item(of[2]) ? part::row : part::refused;
        const std::span<tal_t* const> args(tal_items(x) + 1, size_t(n));
        if (is_same(of[0]) && is_same(of[n - 1])) return q_is_quiet(x, scope.source) ? part::list : part::refused;
        if (each) return q_is_quiet_function(args[0], args.subspan(1), scope.source) ? part::row : part::refused;
        if (head->type == TAL_LIST && q_carrier(tal_items(head)[0]) == Q_ITERATOR && head->len == 2) {
            const q_iter_id iterator = q_fn_iter(tal_items(head)[0]);
            const bool fits = iterator == Q_EACH         ? is_item(of[0]) && is_item(of[n - 1])
                              : iterator == Q_EACH_LEFT  ? n == 2 && is_same(of[1])
                              : iterator == Q_EACH_RIGHT ? n == 2 && is_same(of[0])
                                                         : false;
            return fits && q_is_quiet_function(tal_items(head)[1], args, scope.source) ? part::row : part::refused;
        }
        if (!word) return n == 1 && is_list(head) ? part::row : part::refused;
        return is_by_item(*word, n, of) && q_is_quiet_word(head, args, scope.source) && !joins_letters(*word, args, of)
                   ? part::row
                   : part::refused;
    }

    // A word such as `"J"$` takes the letters that rows have, one each, for a single text. The first row tells.
    bool joins_letters(const q_op_row& word, std::span<tal_t* const> args, const part* of) {
        const q_op_spec& form = word.form(int64_t(args.size()));
        if (!form.texts && !form.each_text) return false;
        for (size_t i = 0; i < args.size(); ++i) {
            if (of[i] != part::row) continue;
            q_scope first(scope.source, scope.rows().part(0, std::min<int64_t>(scope.count(), 1)));
            const ref value = q_phrase(args[i]).eval(first);
            if (!value || value.failed() || value->type == TAL_CHARV) return true;
        }
        return false;
    }

    // flip(a;b): a list for each row.
    part look_at_flipped(tal_t* x, ref* out) {
        tal_t* const columns = tal_items(x)[1];
        if (!columns || columns->type != TAL_LIST || columns->len < 3) return part::refused;
        tal_t* const together = tal_items(columns)[0];
        if (together != q_registry_lookup_name(",", 1)) return part::refused;
        ref made = tal_list_of(share(together));
        for (int64_t i = 1; i < columns->len; ++i) {
            ref column;
            if (look(tal_items(columns)[i], &column) != part::row) return part::refused;
            made = tal_list_push(std::move(made), std::move(column));
        }
        *out = tal_list_of(share(tal_items(x)[0]), std::move(made));
        return out->failed() ? part::refused : part::row;
    }

    // `("."vs/:s)[;1]`: what stands at one place of each row's list.
    part look_at_place(tal_t* x, ref* out) {
        ref lists, place;
        if (look(tal_items(x)[0], &lists) != part::row || look(tal_items(x)[2], &place) != part::atom)
            return part::refused;
        *out = tal_list_of(std::move(lists), share(tal_items(x)[1]), std::move(place));
        return out->failed() ? part::refused : part::row;
    }

    // A list that is looked into, item by item.
    bool is_list(tal_t* head) {
        ref same;
        return head->type != -TAL_SYM && look(head, &same) == part::list;
    }

    static bool is_by_item(const q_op_row& word, int64_t n, const part* of) {
        const q_op_spec& form = word.form(n);
        if (n == 1) return form.by_item == q_by_item::both || form.each_text || word.calls(q_string_fn);
        switch (form.by_item) {
        case q_by_item::both: return is_item(of[0]) && is_item(of[1]);
        case q_by_item::left: return is_same(of[1]);
        case q_by_item::right: return of[0] == part::atom;
        default: return false;
        }
    }

    q_scope& scope;
    const bool any;
    std::vector<std::pair<int64_t, ref>> ends; // by name: columns, and what the engine computes
};

// Whether a phrase about texts, such as `","vs/:text`, gives a list for each row, each of which would be a value of its own.
// The first row tells.
bool makes_lists(tal_t* phrase, q_scope& scope) {
    ref tree;
    if (scope.count() < q_few_rows || phrase_shape(scope, true).look(phrase, &tree, true) != part::row) return false;
    q_scope first(scope.source, scope.rows().part(0, 1));
    const ref value = q_phrase(phrase).eval(first);
    return value && value->type == TAL_LIST && value->len == 1 && q_type_is_general(tal_items(value)[0]);
}

// Whether `{$[x>100;`much;`little]}each v` and its like are worked out for all rows at once, as some of them tell.
bool is_quick(const tal_t* phrase, q_scope& scope) {
    const q_op_row* word =
        phrase && phrase->type == TAL_LIST && phrase->len == 3 ? q_registry_row_of(tal_items(phrase)[0], 2) : nullptr;
    if (!word || word->iterator != Q_EACH || scope.count() < long_texts) return false;
    q_scope first(scope.source, scope.rows().part(0, rows_of_quick));
    const ref items = first.eval(tal_items(phrase)[2]);
    if (items.failed() || !tal_is_vector(items) || items->len != rows_of_quick) return false;
    tal_t* const args[] = {items};
    const std::optional<ref> answer = q_each_at_once(tal_items(phrase)[1], args, 1, 1);
    return answer && !answer->failed() && tal_is_vector(*answer) && (*answer)->type <= TAL_TIME;
}

} // namespace

bool q_follows_from_row(tal_t* phrase, q_scope& scope) {
    ref tree;
    return phrase_shape(scope, true).look(phrase, &tree, true) == part::row;
}

bool q_kinds::open(tal_t* phrase, q_scope& scope, bool with_texts) {
    phrase_shape shape(scope, with_texts);
    ref tree;
    if (shape.look(phrase, &tree, true) != part::row) return false;
    const int64_t n = scope.count();
    if (n < q_few_rows) return false;
    std::vector<tal_t*> ends;
    auto named = shape.columns(&computed);
    for (const auto& [name, column] : named) {
        const bool is_text = column->type == TAL_STR;
        if (is_text && !texts.emplace_back().open(column)) return false;
        ends.push_back(is_text ? texts.back().numbers() : column.get());
    }
    kinds = std::make_unique<row_kinds>();
    const int64_t alike = is_quick(phrase, scope) ? rows_of_quick : rows_of_a_kind;
    if (!kinds->find(ends.data(), int(ends.size()), n / alike)) return false;
    ref table = tal_table_new(int64_t(named.size()));
    for (auto& [name, column] : named) {
        const ref examples = gather(column, kinds->examples(), kinds->count());
        table = tal_table_add_col(std::move(table), name, examples);
        columns.push_back(std::move(column));
    }
    q_source source;
    if (table.failed() || source.open(table)) return false;
    q_scope examples(source, row_set::all(kinds->count()));
    values = q_phrase(tree).eval(examples);
    if (!values || values.failed() || !is_collection(values) || values->len != kinds->count()) return false;
    if (n >= long_texts && values->type == TAL_LIST) values = pack_texts(std::move(values));
    return !values.failed();
}

ref q_kinds::column() const {
    constexpr int64_t few = 1 << 16; // at whose counts threads would wait for each other
    expression e;
    const row_set rows = row_set::all(kinds->of_rows()->len);
    if (const int step = add_to(e); step >= 0) return evaluate(e, step, rows);
    if (values->type == TAL_LIST && values->len > few) return gather_often(values, kinds->of_rows());
    const ref of_row = rows.column(kinds->of_rows());
    return of_row.failed() ? of_row.share() : gather(values, tal_data<uint32_t>(of_row), of_row->len);
}

std::optional<ref> q_once_for_each_kind(tal_t* phrase, q_scope& scope) {
    q_kinds kinds;
    const bool found = kinds.open(phrase, scope) || (makes_lists(phrase, scope) && kinds.open(phrase, scope, true));
    return found ? std::optional(kinds.column()) : std::nullopt;
}
