// Whether what a phrase gives is a column, with an item for each row, or one cell that stands in every row.
// `last s` of strings and `"ab"` are cells, however many rows there are; `upper c` is a column.
#include "ops/rows/gather.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/ops/total_words.h"
#include "qlang/ops/trap.h"
#include "qlang/ops/vs_sv.h"
#include "qlang/query/scope.h"
#include "qlang/query/select.h"
#include "qlang/values/items.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"
#include "vec/sym.h"

namespace {

// An application in a tree: a list, or a vector of names.
class call {
public:
    explicit call(const tal_t* tree) : tree(tree) {}
    int args() const { return int(tree->len) - 1; }
    ref at(int64_t i) const { // 0 is the head
        ref part = q_item(const_cast<tal_t*>(tree), i);
        return part ? std::move(part) : tal_null();
    }
    static bool is(const tal_t* x) { return x && x->len > 1 && (x->type == TAL_LIST || x->type == TAL_SYM); }

private:
    const tal_t* tree;
};

const q_op_row* row_of(const tal_t* f, int valence) {
    if (f && f->type == -TAL_SYM) return q_registry_row(f->i64); // a word that is written in q
    return f && f->type >= TAL_UNARY ? q_registry_row_of(f, valence) : nullptr;
}

template <class F>
bool is_call(const tal_t* f, F verb) {
    const q_op_row* row = row_of(f, 2);
    return row && row->calls(verb);
}

bool is_total(const tal_t* f, int valence) {
    const q_op_row* row = row_of(f, valence);
    return row && (row->family == q_family::aggregate || row->form(valence).by_group.count);
}

// `f/` joins items to one, unless it puts them one behind the other.
bool is_fold(const tal_t* f) {
    if (!f || f->type != TAL_LIST || f->len != 2) return false;
    const tal_t *iterator = tal_items(f)[0], *verb = tal_items(f)[1];
    return q_carrier(iterator) == Q_ITERATOR && q_fn_iter(iterator) == Q_OVER && !is_call(verb, q_join);
}

class reader {
public:
    explicit reader(const q_source& source) : source(source) {}

    // Whether the value can have an item for each row.
    bool has_rows(const tal_t* x) const {
        if (x && x->type == -TAL_SYM) return is_column(x);
        if (!call::is(x)) return false;
        const call c(x);
        const ref head = c.at(0), last = c.at(c.args());
        if (picks_item(c, head) || (is_aggregate(c, head) && !is_list_of_parts(last))) return false;
        if (c.args() == 2 && is_call(head, q_select)) return has_rows(last); // `v?max v` is one place
        bool rows = false;
        for (int i = 0; i <= c.args() && !rows; ++i) {
            const ref part = c.at(i);
            rows = has_rows(part);
        }
        return rows;
    }

    // Whether it is an item of a column of lists, or one made of them all.
    bool is_item(const tal_t* x) const {
        if (!call::is(x)) return false;
        const call c(x);
        const ref head = c.at(0), last = c.at(c.args());
        if (picks_item(c, head)) return last->type < 0;
        return c.args() == 1 && is_aggregate(c, head) && holds_lists(last);
    }

    bool is_column(const tal_t* x) const {
        if (source.has(x->i64)) return true;
        const std::string_view name = tal_sym_text(x->i64), first = name.substr(0, name.find('.'));
        return name == "i" || (first.size() < name.size() && source.has(tal_sym_find(first))); // `key.column`
    }

private:
    static bool is_aggregate(const call& c, const tal_t* f) {
        return is_total(f, c.args()) || (c.args() == 2 && is_call(f, q_sv)) || is_fold(f);
    }

    // `max(a;b)` compares columns, row by row.
    static bool is_list_of_parts(const tal_t* x) {
        if (!call::is(x) || x->type != TAL_LIST) return false;
        const q_op_row* word = row_of(tal_items(x)[0], 1);
        return word && word->monadic.fv == q_enlist_all;
    }

    bool holds_lists(const tal_t* name) const {
        if (name->type != -TAL_SYM || !source.has(name->i64)) return false;
        const ref column = *source.column(name->i64);
        return q_type_is_general(column);
    }

    // `s[0]`, `s 0` and `s@0` of a column of lists, at a place that is the same for all rows.
    bool picks_item(const call& c, const tal_t* head) const {
        const bool at = c.args() == 2 && is_call(head, q_eval_at);
        const ref of = at ? c.at(1) : share(const_cast<tal_t*>(head));
        if (!holds_lists(of)) return false;
        const int first = at ? 2 : 1;
        for (int i = first; i <= c.args(); ++i)
            if (const ref index = c.at(i); has_rows(index) || (i == first && q_is_hole(index))) return false;
        return true;
    }

    const q_source& source;
};

} // namespace

std::optional<ref> q_item_of_none(const tal_t* phrase, const q_source& source) {
    if (!call::is(phrase)) return std::nullopt;
    const call c(phrase);
    const ref f = c.at(0), name = c.at(1);
    const q_op_row* word = row_of(f, 1);
    if (c.args() != 1 || !word || !(word->calls(q_first) || word->calls(q_last)) || name->type != -TAL_SYM)
        return std::nullopt;
    const std::optional<ref> column = source.column(name->i64);
    if (!column || !q_type_is_general(*column)) return std::nullopt;
    return (*column)->len ? missing_item(*column) : tal_charv("");
}

bool q_is_cell(const tal_t* phrase, const tal_t* value, const q_source& source, int64_t rows) {
    if (!is_collection(value)) return false; // such a value is taken whole anyway
    const reader tree(source);
    if (value->type != TAL_CHARV) return tree.is_item(phrase);
    if (!tree.has_rows(phrase)) return true;
    // Only the length tells what a function of the user's made of the rows.
    const ref head = call::is(phrase) ? call(phrase).at(0) : ref();
    const bool is_users = head && (head->type == TAL_QFN || (head->type == -TAL_SYM && !tree.is_column(head)));
    return is_users && !row_of(head, call(phrase).args()) && value->len != rows;
}
