// Whether what a phrase gives is a column, with an item for each row, or one cell that stands in every row.
// `last s` of strings and `"ab"` are cells, however many rows there are; `upper c` is a column.
#include "qlang/ops/q_join.h"
#include "qlang/ops/q_query.h"
#include "qlang/ops/q_trap.h"
#include "qlang/ops/q_vs_sv.h"
#include "qlang/text/q_parse.h"
#include "qlang/values/q_list.h"
#include "vec/sym.h"

namespace {

// An application in a tree: a list, or a vector of names.
class call {
public:
    explicit call(const tal_t* tree) : tree(tree) {}
    int args() const { return int(tree->len) - 1; }
    ref at(int64_t i) const { return q_item(const_cast<tal_t*>(tree), i); } // 0 is the head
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

bool is_of(const tal_t* f, int valence, q_family family) {
    const q_op_row* row = row_of(f, valence);
    return row && row->family == family;
}

// `f/` joins items to one, unless it puts them one behind the other.
bool is_fold(const tal_t* f) {
    if (!f || f->type != TAL_LIST || f->len != 2) return false;
    const tal_t *iterator = tal_items(f)[0], *verb = tal_items(f)[1];
    return q_carrier(iterator) == Q_ITERATOR && q_fn_iter(iterator) == Q_OVER && !is_call(verb, q_join_wrap);
}

class reader {
public:
    explicit reader(const q_source& source) : source(source) {}

    // Whether the value can have an item for each row.
    bool has_rows(const tal_t* x) const {
        if (x && x->type == -TAL_SYM) return is_column(x);
        if (!call::is(x)) return false;
        const call c(x);
        const ref head = c.at(0);
        if (picks_item(c, head) || is_aggregate(c, head)) return false;
        bool rows = false;
        for (int i = 0; i <= c.args() && !rows; ++i) {
            const ref part = c.at(i);
            rows = has_rows(part);
        }
        return rows;
    }

    // Whether it is one item made from many, or several of them combined.
    bool is_item(const tal_t* x) const {
        if (!call::is(x)) return false;
        const call c(x);
        const ref head = c.at(0);
        if (picks_item(c, head)) return ref(c.at(c.args()))->type < 0;
        bool item = false, rows = false;
        for (int i = 1; i <= c.args(); ++i) {
            const ref part = c.at(i);
            item |= is_item(part);
            rows |= has_rows(part);
        }
        return is_aggregate(c, head) ? rows : item && !rows && is_of(head, c.args(), q_family::atomic);
    }

private:
    bool is_column(const tal_t* x) const {
        return x->type == -TAL_SYM && (source.has(x->i64) || tal_sym_text(x->i64) == "i");
    }

    static bool is_aggregate(const call& c, const tal_t* f) {
        return is_of(f, c.args(), q_family::aggregate) || (c.args() == 2 && is_call(f, q_sv_wrap)) || is_fold(f);
    }

    // `s[0]`, `s 0` and `s@0` of a column of lists, at a place that is the same for all rows.
    bool picks_item(const call& c, const tal_t* head) const {
        const bool at = c.args() == 2 && is_call(head, q_eval_at_wrap);
        const ref of = at ? c.at(1) : share(const_cast<tal_t*>(head));
        if (of->type != -TAL_SYM || !source.has(of->i64)) return false;
        const ref column = source.column(of->i64);
        if (column->type != TAL_LIST) return false;
        for (int i = at ? 2 : 1; i <= c.args(); ++i)
            if (const ref index = c.at(i); q_is_hole(index) || has_rows(index)) return false;
        return true;
    }

    const q_source& source;
};

} // namespace

bool q_is_cell(const tal_t* phrase, const tal_t* value, const q_source& source, int64_t rows) {
    if (!q_is_list(value)) return false; // such a value is taken whole anyway
    const reader tree(source);
    if (value->type != TAL_CHARV) return tree.is_item(phrase);
    if (!tree.has_rows(phrase)) return true;
    // Only the length tells what a function of the user's made of the rows.
    const ref head = call::is(phrase) ? call(phrase).at(0) : ref();
    return head && (head->type == TAL_QFN || head->type == -TAL_SYM) && !row_of(head, call(phrase).args()) &&
           value->len != rows;
}
