/*
 * Takes values apart into items and puts items together again in the tightest form that fits.
 * q_item and q_list_uncollapse go one way. q_collect, q_list_collapse and q_results::done go the
 * other, and share joined(): atoms of one type become a vector, dictionaries with the same symbol
 * keys a table, and what fits neither stays a list, whose texts may still be packed. Failures
 * travel as error values in a ref, so a result is tested with failed() before its contents are
 * used.
 */
#include "qlang/values/items.h"

#include <algorithm>

#include "ops/rows/collect.h"
#include "ops/rows/depth.h"
#include "ops/rows/texts.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/interrupt.h"

// Null and errors give -1, which q_list_uncollapse turns into a type error. A dictionary counts
// its keys, so one with three keys gives 3.
int64_t q_count(const tal_t* x) {
    if (!x || x->type == TAL_ERROR) return -1;
    if (is_collection(x)) return x->len;
    if (x->type == -TAL_STR) return int64_t(tal_str_len(x));
    if (x->type == TAL_TABLE) return tal_table_nrows(x);
    if (x->type == TAL_DICT) return q_count(tal_dict_keys(x));
    return 1;
}

bool q_holds_lists(const tal_t* x) {
    if (x->type == TAL_STR) return x->len > 0;
    return x->type == TAL_LIST && std::any_of(tal_items(x), tal_items(x) + x->len, is_collection);
}
bool q_iterates(const tal_t* x) { return is_collection(x) || (x && x->type == TAL_TABLE); }

// The index is not checked here. A dictionary is read by position among its values, not by key,
// and an atom that is no collection gives itself for every index.
ref q_item(tal_t* x, int64_t i) {
    if (x->type == TAL_TABLE) return q_table_row_at(x, i);
    if (x->type == TAL_DICT) return q_item(tal_dict_vals(x), i);
    if (x->type == TAL_STR) return tal_charv(tal_str_view(x, i));
    return is_collection(x) ? collection_elem(x, i) : share(x);
}

namespace {

// Whether all records have vectors of the same type as values.
bool have_one_type(tal_t* const* records, int64_t n) {
    const int8_t type = tal_dict_vals(records[0])->type;
    // Symbols are left out because typed_column copies raw items of one width, and symbol vectors
    // may differ in width.
    return type > TAL_LIST && type <= TAL_TIME && type != TAL_SYM &&
           std::all_of(records, records + n, [type](const tal_t* x) { return tal_dict_vals(x)->type == type; });
}
ref typed_column(tal_t* const* records, int64_t n, int64_t k) {
    ref column = tal_vec_of_len(tal_dict_vals(records[0])->type, n);
    if (column.failed()) return column;
    with_width(tal_width(column), [&]<class Item>(type_tag<Item>) {
        for (int64_t i = 0; i < n; ++i) {
            const tal_t* const values = tal_dict_vals(records[i]);
            tal_data<Item>(column)[i] = tal_data<Item>(values)[k];
            // The mark is taken from the whole record, so it may be set without need: from the
            // values 1 0N and 2 3, column 0 becomes 1 2 and still carries it.
            column->attrs |= values->attrs & TAL_ATTR_HAS_NULLS;
        }
    });
    return column;
}

// Records with the same symbol keys as one table; nothing when the items are none.
std::optional<ref> rows_table(tal_t* const* items, int64_t n) {
    tal_t* keys = tal_dict_keys(items[0]);
    if (!keys || keys->type != TAL_SYM || keys->len == 0 || q_type_is_keyed(items[0])) return std::nullopt;
    if (std::any_of(items, items + n, q_provider_carrier_is)) return std::nullopt; // each is a table
    for (int64_t i = 1; i < n; ++i) {
        if (!items[i] || items[i]->type != TAL_DICT || !tal_equal(tal_dict_keys(items[i]), keys)) return std::nullopt;
    }
    ref table = tal_table_new(keys->len);
    // Only now is it known that each item is a dictionary with equal keys, which both helpers rely
    // on when they read the values at k.
    const bool typed = n > 1 && have_one_type(items, n);
    for (int64_t k = 0; k < keys->len && !table.failed(); ++k) {
        if (typed) {
            const ref column = typed_column(items, n, k);
            table = tal_table_add_col(std::move(table), tal_sym_at(keys, k), column);
            continue;
        }
        q_results cells(n);
        for (int64_t i = 0; i < n && n > 1; ++i) {
            if (!cells.add(q_item(tal_dict_vals(items[i]), k))) break;
        }
        // With a single record the loop above adds nothing, and the column is made straight from
        // its k-th value, as a collection of one item.
        ref column = n > 1 ? cells.done() : q_collect_item(tal_dict_vals(items[0]), k);
        if (column.failed()) return column;
        table = tal_table_add_col(std::move(table), tal_sym_at(keys, k), column);
    }
    return table;
}

// One vector or table; nothing when the items have to stay a list.
std::optional<ref> joined(tal_t* const* items, int64_t n) {
    const tal_t* first = n ? items[0] : nullptr;
    if (!first) return std::nullopt;
    if (first->type == TAL_DICT) return rows_table(items, n);
    int8_t type = common_type(items, n);
    // Texts are left to the callers, which pack them after the list is made.
    if (!type || type == TAL_STR) return std::nullopt;
    return vector_of_atoms(type, items, n);
}

} // namespace

ref q_collect(tal_t* const* items, int64_t n) {
    // An error from joined() counts as an answer too, so a failed allocation is returned and not
    // hidden behind a plain list.
    if (std::optional<ref> out = joined(items, n)) return std::move(*out);
    ref list = tal_vec_of_len(TAL_LIST, n);
    if (list.failed()) return list;
    for (int64_t i = 0; i < n; ++i) {
        if (tal_is_error(items[i])) return share(items[i]); // a number that got no memory for its atom
        tal_items(list)[i] = share(items[i]).detach();
    }
    return texts_packed(std::move(list));
}

// Whether that is all there is of x, with no more to it than its items: it need not be made again, at any level below.
static bool is_only_item(const tal_t* x) {
    const nesting level;
    if (level.too_deep()) return false;
    if (x->type == TAL_TABLE) {
        const tal_t* const columns = x->attrs || x->word[0] || x->word[1] ? nullptr : tal_items(x)[1];
        return columns && columns->len &&
               std::all_of(tal_items(columns), tal_items(columns) + columns->len, is_only_item);
    }
    // For symbols the 32-bit width mark is required; for other types no mark but the one for nulls
    // may be set.
    const uint8_t marks = x->type == TAL_SYM ? TAL_SYM_W32 : 0;
    // The cast makes one comparison do for both ends of the range: type 0 becomes 255 and type -1
    // becomes 254, so lists and atoms fail it.
    return x->len == 1 && uint8_t(x->type - 1) < TAL_TIME && (x->attrs & ~TAL_ATTR_HAS_NULLS) == marks;
}

// Gives item i as a collection of length one. A table is cut column by column, through this same
// function, so the result is a table of one row; the nesting guard bounds columns that are tables
// themselves.
ref q_collect_item(tal_t* x, int64_t i) {
    if (x->type == TAL_TABLE && i == 0 && is_only_item(x)) return share(x);
    if (x->type != TAL_TABLE) {
        const ref item = q_item(x, i);
        return item.failed() ? item.share() : q_enlist(item);
    }
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    return q_table_map_cols(x, [i](tal_t* column) { return q_collect_item(column, i); });
}

// The engine calls an interrupt "cancel".
static ref in_q(ref answer) { return answer.failed() && tal_interrupted() ? q_err(Q_ERR_STOP) : std::move(answer); }

ref q_results::done() {
    ref all = in_q(take());
    return all.failed() || all->type != TAL_LIST ? std::move(all) : texts_packed(q_list_collapse(std::move(all)));
}
ref q_results::done_as_list() { return in_q(results::done_as_list()); }

ref q_list_collapse(ref list) {
    if (!list || list->type != TAL_LIST || list->len == 0) return list;
    if (std::optional<ref> out = joined(tal_items(list), list->len)) return std::move(*out);
    return list;
}

// A dictionary yields its values and a table its rows as dictionaries. The vector types have
// shortcuts, and the loop serves the rest.
ref q_list_uncollapse(tal_t* x) {
    int64_t n = q_count(x);
    if (n < 0) return q_err(Q_ERR_TYPE);
    if (x->type == TAL_LIST) return share(x);
    if (x->type == TAL_STR) return texts_as_list(x);
    if (x->type > 0 && x->type <= TAL_ENUM) return boxed_items(x);
    q_results items(n);
    for (int64_t i = 0; i < n; ++i) {
        if (!items.add(q_item(x, i))) break;
    }
    return items.done_as_list();
}

// Only an empty general list is replaced; anything else comes back as it is. A list as prototype
// is collapsed first to find its type: one holding the atoms 1 and 2 gives an empty vector of
// their type, a mixed one leaves x alone.
ref q_typed_empty_like(ref x, tal_t* prototype) {
    if (!x || x->type != TAL_LIST || x->len != 0 || !prototype) return x;
    if (prototype->type == TAL_ENUM) return tal_vec_like(prototype, 0);
    if (prototype->type > 0 && prototype->type < TAL_STR) return q_type_empty(prototype->type);
    if (prototype->type != TAL_LIST) return x;
    ref collapsed = q_list_collapse(share(prototype));
    if (collapsed->type > 0 && collapsed->type < TAL_STR) return q_type_empty(collapsed->type);
    return x;
}
