// Joining two values of any kinds, and flattening lists.
#include <string>

#include "lang/values.h"
#include "ops/rows/collect.h"

namespace {

// Functions count as single values here, so they can become items of a list.
bool stands_alone(const tal_t* x) { return tal_is_atom(x) || x->type >= TAL_LAMBDA; }

ref refuse(const tal_t* x, const tal_t* y) {
    return tal_error("type", "concat: cannot concatenate %s and %s", type_name(x), type_name(y));
}

// Wrapping a single value keeps it whole, while a collection gives its items one by one.
ref side(tal_t* x) { return stands_alone(x) ? tal_list_append(tal_list_new(1), x) : to_boxed_list(x); }

// The items of both sides as one list; a value that stands alone is one item.
ref as_list(tal_t* x, tal_t* y) {
    ref a = side(x), b = side(y);
    if (a.failed()) return a;
    return b.failed() ? std::move(b) : tal_vec_concat(a, b);
}

ref join_texts(tal_t* x, tal_t* y) {
    auto text = [](tal_t* s) {
        std::string_view view = string_of(s);
        // Drops zero characters at the end. In a text of nothing else the search gives npos, and
        // npos + 1 is 0, so the view is empty.
        return view.substr(0, view.find_last_not_of('\0') + 1);
    };
    std::string both(text(x));
    both += text(y);
    return both.size() > 8192 ? tal_error("limit", nullptr) : tal_str(both);
}

// The columns of x decide names and order, and y is matched by name. A column that only y has is
// left out, and one that only x has is an error.
ref join_tables(tal_t* x, tal_t* y) {
    ref out = tal_table_new(tal_table_ncols(x));
    for (int64_t i = 0; i < tal_table_ncols(x) && !out.failed(); ++i) {
        int64_t name = tal_table_col_name(x, i);
        tal_t *a = tal_table_get_col_idx(x, i), *b = tal_table_get_col(y, name);
        if (!b) return tal_error("value", nullptr);
        // Checked here because tal_concat_fn would join vectors of two types into a list.
        if (a->type != b->type)
            return tal_error("type", "concat: column type mismatch, got %s and %s", type_name(a), type_name(b));
        ref column = tal_concat_fn(a, b);
        if (column.failed()) return column;
        out = tal_table_add_col(std::move(out), name, column);
    }
    return out;
}

ref join_dicts(tal_t* x, tal_t* y) {
    ref out = share(x);
    tal_t *keys = tal_dict_keys(y), *values = tal_dict_vals(y);
    for (int64_t i = 0; i < tal_dict_len(y) && !out.failed(); ++i) {
        ref key = collection_elem(keys, i), value = collection_elem(values, i);
        if (key.failed()) return key;
        if (value.failed()) return value;
        // Entries of y come later and win: a 1, b 2 joined with b 3, c 4 gives a 1, b 3, c 4.
        out = tal_dict_upsert(std::move(out), key, value);
    }
    return out;
}

} // namespace

ref tal_concat_fn(tal_t* x, tal_t* y) {
    if (x->type == -TAL_STR && y->type == -TAL_STR) return join_texts(x, y);
    if (x->type == TAL_TABLE && y->type == TAL_TABLE) return join_tables(x, y);
    if (x->type == TAL_DICT && y->type == TAL_DICT) return join_dicts(x, y);
    bool a = tal_is_vector(x), b = tal_is_vector(y), one = stands_alone(x), other = stands_alone(y);
    // Two vectors of one type stay a vector; other pairs of collections become a list of all
    // items.
    if ((a || x->type == TAL_LIST) && (b || y->type == TAL_LIST))
        return a && x->type == y->type ? tal_vec_concat(x, y) : as_list(x, y);
    if ((x->type == TAL_LIST && other) || (one && y->type == TAL_LIST)) return as_list(x, y);
    if (one && other) {
        if (x->type != y->type) return as_list(x, y);
        // Two functions of the same type have no vector to go into and are refused, whereas two of
        // different types were joined as a list above.
        if (!tal_is_atom(x)) return tal_error("type", nullptr);
        tal_t* both[] = {x, y};
        return tal_enlist_fn(both, 2);
    }
    // A vector with an atom of its own type.
    if (!(a || b) || !(one || other) || x->type != -y->type) return refuse(x, y);
    // Vectors of texts do not take a single text; joining one with another vector of texts was
    // dealt with above.
    if (a ? x->type == TAL_STR : y->type == TAL_STR)
        return tal_error("type", "concat: unsupported element type %s", tal_type_name(TAL_STR));
    // The atom becomes a vector of one item, so both orders are a join of two vectors and the atom
    // stays on its side.
    tal_t* atom = one ? x : y;
    ref single = tal_enlist_fn(&atom, 1);
    if (single.failed()) return single;
    return one ? tal_vec_concat(single, y) : tal_vec_concat(x, single);
}

ref tal_raze_fn(tal_t* x) {
    if (x->type != TAL_LIST) {
        bool flat = tal_is_atom(x) || (tal_is_vector(x) && x->type != TAL_ENUM) || x->type >= TAL_LAMBDA;
        return flat ? share(x) : tal_error("type", "raze: argument must be a list, got %s", type_name(x));
    }
    if (x->len == 0) return tal_list_new(0);
    if (x->len > 1) {
        // An empty ref from join_alike means that the items must be joined pair by pair below.
        if (ref all = join_alike(x)) return all;
    }
    // A list of one item answers that item itself, so an atom stays an atom. With 1, 2, 3 the
    // first join makes a vector, and the next adds 3 to it.
    ref out = share(tal_items(x)[0]);
    for (int64_t i = 1; i < x->len && !out.failed(); ++i) out = tal_concat_fn(out, tal_items(x)[i]);
    return out;
}
