// `walk` takes one index after the other: a typed vector of positions reads all its items in one pass, a list of
// indexes goes on item by item. Dictionaries turn keys into positions first.
#include "qlang/behaviour/indexing.h"

#include <algorithm>

#include "ops/index/index.h"
#include "ops/joins/taken_columns.h"
#include "ops/rows/buffer.h"
#include "ops/rows/depth.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/binary_search.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/values/function_value.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "vec/sym.h"

namespace {

// False when an atom is no position. Nulls become -1, which no list has.
bool position_of(const tal_t* i, int64_t* out) {
    if (i->type >= 0 || !q_index_counts(i->type)) return false;
    *out = with_type(i->type, [&]<class T>(type_tag<T>) -> int64_t {
        // Floats and GUIDs were refused above; this branch exists because the template is built
        // for their types too.
        if constexpr (T::cls == type_class::guid || T::is_float) return -1;
        else return T::is_null(atom_item<T>(i)) ? -1 : int64_t(atom_item<T>(i));
    });
    return true;
}

ref walk(tal_t* x, tal_t* i, q_path rest);

// Goes on into a value met on the way; functions in it are applied to the next index.
ref further(ref v, q_path rest) {
    if (!v) return q_err(Q_ERR_TYPE);
    // A function takes one index at a time, and its result may be a function again. An elided
    // index ends the loop and is left to the walk.
    while (!v.failed() && !rest.empty() && rest[0] && q_is_fn(v)) {
        tal_t* arg = rest[0];
        v = q_apply_below(v, &arg, 1);
        rest = rest.subspan(1);
    }
    if (v.failed() || rest.empty()) return v;
    if (q_provider_carrier_is(v)) v = q_provided.fetch(v);
    return walk(v, rest[0], rest.subspan(1));
}

// Positions given as a typed vector, in one pass over the data.
ref take_rows(tal_t* x, tal_t* i) {
    int64_t n = i->len;
    // Longs are read where they lie; other widths are first widened into a buffer of longs.
    if (i->type == TAL_I64) return gather(x, tal_data<int64_t>(i), n);
    buffer<int64_t> rows(n);
    if (!rows) return q_err(Q_ERR_WSFULL);
    with_items(i, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls != type_class::guid && !T::is_float) {
            const typename T::item* from = tal_data<typename T::item>(i);
            for (int64_t k = 0; k < n; ++k) rows[k] = from[k];
        }
    });
    return gather(x, rows.get(), n);
}

// Each item of a list of indexes, or each item of x when the index is elided.
ref map(tal_t* x, tal_t* i, q_path rest) {
    if (i && rest.empty() && i->type > 0 && q_index_counts(i->type) && is_collection(x)) {
        ref picked = take_rows(x, i);
        // Items picked from a mixed list may be of one type: (1;`a;2) at 0 2 gives the vector 1 2.
        if (x->type == TAL_LIST && picked && !picked.failed()) picked = q_list_collapse(std::move(picked));
        return q_typed_empty_like(std::move(picked), x);
    }
    int64_t at;
    // `x[;j]` over many items reads position j of each in one pass. A negative j is a miss here,
    // whereas q_item_of_each counts it from the end, so it is replaced by a position that lies
    // beyond any list.
    if (!i && x->len >= long_texts && rest.size() == 1 && rest[0] && position_of(rest[0], &at)) {
        if (x->type == TAL_STR) return q_str_characters(x, at < 0 ? INT64_MAX : at);
        if (std::optional<ref> items = q_item_of_each(x, at < 0 ? INT64_MAX : at)) return std::move(*items);
    }
    // With an index, each of its items reads the whole of x. Without one, each item of x goes on
    // along the rest of the path.
    tal_t* source = i ? i : x;
    int64_t n = q_count(source);
    q_results results(std::max<int64_t>(n, 0));
    for (int64_t k = 0; k < n; ++k) {
        ref item = q_item(source, k);
        if (!item.failed()) item = i ? walk(x, item, rest) : further(std::move(item), rest);
        if (!results.add(std::move(item))) break;
    }
    ref out = results.done();
    return rest.empty() ? q_typed_empty_like(std::move(out), x) : std::move(out);
}

ref every_item(tal_t* x, q_path rest) {
    if (!is_collection(x) && x->type != TAL_TABLE && x->type != TAL_DICT) return q_err(Q_ERR_TYPE);
    if (rest.empty()) return share(x);
    // A keyed table is a dictionary too, so it has to be caught before the next line.
    if (q_type_is_keyed(x)) return q_err(Q_ERR_NYI);
    if (x->type == TAL_DICT) return tal_dict_new(share(tal_dict_keys(x)), map(tal_dict_vals(x), nullptr, rest));
    // `t[;`c]` names a column rather than something within each row. Further indexes then go into
    // each cell of that column, as in `t[;`c;0]`.
    if (x->type == TAL_TABLE && rest[0] && rest[0]->type == -TAL_SYM) {
        ref column = walk(x, rest[0], {});
        return column.failed() || rest.size() == 1 ? std::move(column) : walk(column, nullptr, rest.subspan(1));
    }
    return map(x, nullptr, rest);
}

// ---- dictionaries ----

// A step dictionary answers for absent keys with the last key not above them.
ref step_fill(tal_t* dict_keys, ref positions, tal_t* keys) {
    // An absent key has the count n as its position. With keys 10 20 30, asking for 25 gives
    // position 3, which the binary search turns into 1. A key below the first gets -1 from that
    // search and stays a miss.
    int64_t n = q_count(dict_keys);
    if (positions->type == TAL_LIST) {
        // Nested keys have nested positions, so each sublist is filled together with the key at
        // the same place.
        for (int64_t i = 0; i < positions->len; ++i) {
            ref key = q_item(keys, i);
            if (key.failed()) continue;
            ref filled = step_fill(dict_keys, share(tal_items(positions)[i]), key);
            if (filled.failed()) return filled;
            positions = tal_list_set(std::move(positions), i, filled);
        }
        return positions;
    }
    if (positions->type == -TAL_I64) {
        if (positions->i64 < n) return positions;
        ref below = q_bin(dict_keys, keys);
        return below && below->type == -TAL_I64 ? std::move(below) : std::move(positions);
    }
    if (positions->type != TAL_I64) return positions;
    std::span<int64_t> all = items<int64_t>(positions);
    // The binary search is needed only when some key is absent.
    if (std::none_of(all.begin(), all.end(), [&](int64_t p) { return p >= n; })) return positions;
    ref below = q_bin(dict_keys, keys);
    // Where the search gives no longs of the same length, the positions stay as they are and the
    // absent keys remain absent.
    if (!below || below->type != TAL_I64 || below->len != positions->len) return positions;
    // The positions may be shared, so they are copied before the change. The copy can lie
    // elsewhere, which is why the loop reads the data anew instead of using the span.
    positions = tal_cow(std::move(positions));
    if (positions.failed()) return positions;
    for (int64_t i = 0; i < positions->len; ++i) {
        int64_t& p = tal_data<int64_t>(positions)[i];
        if (p >= n) p = tal_data<int64_t>(below)[i];
    }
    return positions;
}

// The values that an index behind the keys leaves: of a table the column that it names.
ref values_to_read(tal_t* dict, q_path rest) {
    tal_t* values = tal_dict_vals(dict);
    if (rest.empty() || values->type != TAL_TABLE || q_index_elided(rest[0]) || rest[0]->type != -TAL_SYM)
        return share(values);
    tal_t* column = tal_table_get_col(values, rest[0]->i64);
    // A table of just the named column spares building rows from all the others. The column keeps
    // its name, so the index that follows still finds it.
    return column ? tal_table_add_col(tal_table_new(1), rest[0]->i64, column) : share(values);
}

ref dict_read(tal_t* dict, tal_t* keys, q_path rest) {
    // The short way may come back with nothing, and then the positions are looked up after all. A
    // step dictionary cannot take it, since its absent keys need filling first.
    if (rest.empty() && !q_is_step(dict)) {
        if (ref values = values_beside(tal_dict_keys(dict), tal_dict_vals(dict), keys)) return values;
    }
    ref positions = q_dict_positions(dict, keys);
    if (positions.failed()) return positions;
    if (q_is_step(dict)) {
        positions = step_fill(tal_dict_keys(dict), std::move(positions), keys);
        if (positions.failed()) return positions;
    }
    const ref values = values_to_read(dict, rest);
    // An absent key has a position one past the last value, so it is read like any index out of
    // range.
    return values.failed() ? values.share() : q_index_at(values, positions);
}

ref one(tal_t* x, tal_t* i) {
    int64_t p = 0;
    if (!is_collection(x) || !position_of(i, &p)) return q_err(Q_ERR_TYPE);
    return q_join_item(x, p);
}

ref table_read(tal_t* x, tal_t* i) {
    // Indexes that mean rows are answered here; what is left are column names and mixed lists.
    if (std::optional<ref> rows = q_table_at(x, i)) return std::move(*rows);
    if (i->type == -TAL_SYM) {
        tal_t* column = tal_table_get_col(x, i->i64);
        return column ? share(column) : q_lacks_column(Q_ERR_DOMAIN, i->i64);
    }
    // Several names give a list of columns in the order asked for. The first name that the table
    // lacks ends the read with an error that names it.
    if (i->type == TAL_SYM) {
        ref picked = tal_list_new(i->len);
        for (int64_t k = 0; k < i->len && !picked.failed(); ++k) {
            tal_t* column = tal_table_get_col(x, tal_sym_at(i, k));
            if (!column) return q_lacks_column(Q_ERR_DOMAIN, tal_sym_at(i, k));
            picked = tal_list_append(std::move(picked), column);
        }
        return picked;
    }
    return is_collection(i) ? map(x, i, {}) : q_err(Q_ERR_TYPE);
}

// The values under a list of keys, rows or columns: each goes on by itself, as each would alone.
ref each_further(ref values, q_path rest) {
    // Serves what was read with an index of several keys, rows or columns: the rest of the path
    // applies to each of the values, not to their list as a whole.
    if (values.failed() || rest.empty()) return values;
    if (values->type != TAL_TABLE || q_index_elided(rest[0]) || std::abs(rest[0]->type) != TAL_SYM)
        return rest.size() == 1 && q_index_elided(rest[0]) ? std::move(values) : map(values, nullptr, rest);
    ref cells = table_read(values, rest[0]);
    // One column name leaves one cell per row, so the path goes on below the cells.
    if (rest[0]->type < 0) return each_further(std::move(cells), rest.subspan(1));
    // The columns were read first and are now turned. With a being 1 2 and b being 3 4, the cells
    // (1 2;3 4) become (1 3;2 4), one list for each row.
    if (!cells.failed()) cells = q_flip(cells); // a list for each row
    if (cells.failed() || rest.size() == 1) return cells;
    q_results rows(cells->len);
    for (int64_t k = 0; k < cells->len; ++k) {
        if (!rows.add(each_further(q_item(cells, k), rest.subspan(1)))) break;
    }
    return rows.done();
}

// Takes the first index and leaves the rest to `further` for one value or `each_further` for
// several. The order of the tests matters: errors and elided indexes come first, then packed texts
// and dictionaries as indexes, then tables and dictionaries as what is read, and plain lists last.
ref walk(tal_t* x, tal_t* i, q_path rest) {
    if (!x) return q_err(Q_ERR_TYPE);
    if (x->type == TAL_ERROR) return share(x);
    // The object counts the depth for as long as it lives, so it has to stay a named local of this
    // call.
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (q_index_elided(i)) return every_item(x, rest);
    // Packed texts are unpacked, so that each text is an index of its own.
    if (i->type == TAL_STR) {
        const ref keys = texts_as_list(i);
        return keys.failed() ? keys.share() : walk(x, keys, rest);
    }
    const bool by_rows = x->type == TAL_DICT && tal_dict_keys(x)->type == TAL_TABLE; // a dictionary is one key then
    // The result keeps the keys of the index: x at `p`q!0 2 gives `p`q with the items 0 and 2 of
    // x.
    if (q_type_is_plain_dict(i) && !by_rows) {
        tal_t* indexes = tal_dict_vals(i);
        if (indexes->type < 0) return q_err(Q_ERR_TYPE); // names over a place
        // Where the values of the index could pass for one key of x, going item by item forces a
        // lookup for each of them.
        const bool one_key = x->type == TAL_DICT && is_collection(indexes) && q_index_is_one_key(x, indexes);
        ref values = one_key ? map(x, indexes, rest) : walk(x, indexes, rest); // each is an index of its own
        return tal_dict_new(share(tal_dict_keys(i)), std::move(values));
    }
    if (x->type == TAL_TABLE && !rest.empty() && rest[0] && rest[0]->type == -TAL_SYM && std::abs(i->type) == TAL_I64) {
        // Some rows of one column, without making rows of the others.
        if (tal_t* column = tal_table_get_col(x, rest[0]->i64)) return walk(column, i, rest.subspan(1));
    }
    if (x->type == TAL_DICT || x->type == TAL_TABLE) {
        const bool columns = x->type == TAL_DICT && q_index_names_columns(x, i);
        // Whether the index stands for several things or for one. This decides how the path goes
        // on: below each result, or below the single one.
        const bool many = is_collection(i) && (x->type == TAL_TABLE || columns || !q_index_is_one_key(x, i));
        // Items of a mixed list may each mean something else, a row or a column, so every one
        // walks the whole path alone.
        if (many && !rest.empty() && i->type == TAL_LIST) return map(x, i, rest);
        ref found = x->type == TAL_TABLE ? table_read(x, i)
                    : columns            ? table_read(tal_dict_vals(x), i)
                                         : dict_read(x, i, many || i->type == TAL_TABLE ? rest : q_path());
        return many ? each_further(std::move(found), rest) : further(std::move(found), rest);
    }
    if (is_collection(i)) return map(x, i, rest);
    return further(one(x, i), rest);
}

} // namespace

bool q_index_elided(const tal_t* i) { return !i || tal_is_null(i) || q_is_hole(i); }

bool q_index_counts(int type) {
    if (type < 0) type = -type;
    // The range is checked before the table of types is read, as larger types need not have an
    // entry in it.
    if (type == TAL_LIST || type > TAL_TIME) return false;
    const type_info& info = type_infos[type];
    return info.width && info.cls != type_class::real && info.cls != type_class::guid &&
           info.cls != type_class::symbol && type != TAL_DATETIME;
}

// One key column that could hold symbols is enough to refuse: a general list, symbols, or an
// enumeration and what is ranked above it. The symbols might then be keys.
bool q_index_names_columns(const tal_t* x, const tal_t* i) {
    if (std::abs(i->type) != TAL_SYM || !q_type_is_keyed(x)) return false;
    const tal_t* keys = tal_dict_keys(x);
    for (int64_t k = 0; k < tal_table_ncols(keys); ++k) {
        const tal_t* key = tal_table_get_col_idx(keys, k);
        if (!tal_is_vector(key) || key->type == TAL_SYM || key->type >= TAL_ENUM) return false;
    }
    return true;
}

bool q_index_is_one_key(const tal_t* dict, tal_t* i) {
    const tal_t* keys = tal_dict_keys(dict);
    if (!is_collection(i)) return true;
    // An empty general list does not tell what its keys look like, so only a text counts as one
    // key.
    if (keys->type == TAL_LIST && keys->len == 0) return i->type == TAL_CHARV;
    // The keys are texts, so one text is a key and a list of texts is several.
    if (keys->type == TAL_STR) return q_index_depth(i) <= 1;
    if (keys->type == TAL_LIST) return q_search_is_one(tal_dict_keys(dict), i);
    if (keys->type != TAL_TABLE) return false;
    if (tal_table_ncols(keys) == 1) return q_fits_cell(tal_table_get_col_idx(keys, 0), i);
    // With several key columns a flat list is one row of keys. A nested one is a row only if it
    // fits the columns.
    return q_index_rank(i) == 1 || q_fits_row(keys, i);
}

// The type of the first item decides, and one item of another type, or a missing one, refuses the
// whole. Lists shorter than the position asked for give a null, or an empty text.
std::optional<ref> q_item_of_each(const tal_t* lists, int64_t at) {
    if (lists->type != TAL_LIST || !lists->len) return std::nullopt;
    const std::span all(tal_items(lists), size_t(lists->len));
    const int8_t type = all.front() ? all.front()->type : int8_t(TAL_LIST);
    if (type < TAL_B8 || (type > TAL_TIME && type != TAL_STR) || type == TAL_SYM) return std::nullopt;
    if (!std::ranges::all_of(all, [=](const tal_t* x) { return x && x->type == type; })) return std::nullopt;
    // For a list of three, at -1 gives 2, at 5 gives -1 and at -5 gives -2. Any negative result
    // counts as a miss.
    const auto place = [at](const tal_t* x) { return at < 0 ? x->len + at : at < x->len ? at : -1; };
    if (type == TAL_STR) {
        return build_texts(lists->len, [=](text_builder& to, int64_t i) {
            const int64_t k = place(all[size_t(i)]);
            to.add(k < 0 ? std::string_view() : texts(all[size_t(i)])[k]);
        });
    }
    return with_type(type, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        return make_items(type, lists->len, [=](char* to, int64_t start, int64_t end) {
            // One call fills the items from start to end. `to` is the start of the whole result,
            // so it is indexed by i itself, and the returned flag tells whether nulls were
            // written.
            bool nulls = false;
            for (int64_t i = start; i < end; ++i) {
                const tal_t* list = all[size_t(i)];
                const int64_t k = place(list);
                const item value = k < 0 ? T::null() : tal_data<item>(list)[k];
                nulls |= T::is_null(value);
                reinterpret_cast<item*>(to)[i] = value;
            }
            return nulls;
        });
    });
}

ref q_index_at(tal_t* x, tal_t* const* path, int64_t n) {
    // The first index is read only when there is one; an empty path gives x itself.
    return n <= 0 ? share(x) : walk(x, path[0], {path + 1, size_t(n - 1)});
}

bool q_is_step(const tal_t* dict) {
    const tal_t* keys = tal_dict_keys(dict);
    // Both the dictionary and its keys have to be marked as sorted. Sorted keys alone do not make
    // a step dictionary.
    return (dict->attrs & TAL_ATTR_SORTED) && keys && keys->type > 0 && keys->type <= TAL_STR &&
           (keys->attrs & TAL_ATTR_SORTED);
}

// Keys of one column may be given as that column.
static bool is_key_column(const tal_t* held, tal_t* keys) {
    // What fits a cell is one key, not a column of them. A general list passes only when the key
    // column is general too and the first item fits one of its cells.
    if (!is_collection(keys) || q_fits_cell(held, keys)) return false;
    const bool lists = q_type_is_general(held);
    return keys->type != TAL_LIST || (keys->len && lists && q_fits_cell(held, tal_items(keys)[0]));
}

// The result counts from 0, and an absent key gets the count of the held keys. The special cases
// bring `keys` and `held` into forms that one search can compare, and their order matters, as the
// last one may replace `held`.
ref q_dict_positions(tal_t* dict, tal_t* keys) {
    tal_t* held = tal_dict_keys(dict);
    if (keys->type == TAL_STR && !q_type_is_general(held)) {
        const ref texts = texts_as_list(keys);
        return texts.failed() ? texts.share() : q_dict_positions(dict, texts);
    }
    if (keys->type == -TAL_SYM && held->type == TAL_SYM) {
        int64_t at = tal_dict_find_sym(dict, keys->i64);
        // This lookup marks a miss with a negative number, which is changed to the count like
        // every other miss.
        return tal_i64(at < 0 ? held->len : at);
    }
    if (held->type == TAL_TABLE && tal_table_ncols(held) == 1) {
        tal_t* column = tal_table_get_col_idx(held, 0);
        if (tal_is_atom(keys) && tal_is_vector(column) && column->type < TAL_ENUM) {
            held = column; // the same, without a table to look for
        } else if (is_key_column(column, keys)) {
            // The keys become a table with the same column name, so that rows are compared with
            // rows.
            ref rows = tal_table_add_col(tal_table_new(1), tal_table_col_name(held, 0), keys);
            return rows.failed() ? std::move(rows) : q_search_find(held, rows);
        }
    }
    // A key that is a list itself would be taken for several keys. It is wrapped in a list of one,
    // searched as an item, and its only position is taken out again.
    if (q_type_is_general(held) && is_collection(keys) && q_index_is_one_key(dict, keys)) {
        const ref one = tal_list_of(share(keys)), found = one.failed() ? one.share() : q_find_items(held, one);
        return found.failed() ? found.share() : q_item(found, 0);
    }
    if (is_collection(held)) index_on_search(held, q_count(keys));
    return q_search_find(held, keys);
}

// Unlike q_dict_positions, this does not ask whether the list could be one key: with general keys
// every item is looked up by itself.
ref q_dict_find_keys(tal_t* dict, tal_t* keys) {
    tal_t* held = tal_dict_keys(dict);
    return q_type_is_general(held) && held->len && is_collection(keys) ? q_find_items(held, keys)
                                                                       : q_dict_positions(dict, keys);
}

// Counts levels along the first items. An atom has 0, 1 2 has 1, and (1 2;3 4) has 2. Packed texts
// and tables add one for the level within them, so ("ab";"cd") has 2 as well. An empty list ends
// the count.
int64_t q_index_rank(const tal_t* x) {
    int64_t rank = 0;
    while (x && rank <= nesting_limit) { // nothing compares deeper values
        if (x->type == TAL_DICT) x = tal_dict_vals(x);
        if (!is_collection(x) && x->type != TAL_TABLE) break;
        ++rank;
        if (x->type != TAL_LIST) return rank + (x->type == TAL_TABLE || (x->type == TAL_STR && x->len));
        x = x->len ? tal_items(x)[0] : nullptr;
    }
    return rank;
}

// For ("x";"yz") the rank stops at the letter and gives 1. Here the first item that is no atom is
// followed, "yz", which gives 1 + 1 = 2. A list of atoms alone counts as one level.
int64_t q_index_depth(const tal_t* x) {
    int64_t depth = 0;
    for (; x && x->type == TAL_LIST && depth < nesting_limit; ++depth) {
        const std::span items(tal_items(x), size_t(x->len));
        const auto list = std::ranges::find_if(items, [](const tal_t* item) { return item && item->type >= 0; });
        if (list == items.end()) return depth + 1;
        x = *list;
    }
    return depth + q_index_rank(x);
}

bool q_index_is_nested(const tal_t* x) {
    if (x && x->type == TAL_STR) return x->len > 0;
    if (!x || x->type != TAL_LIST || x->len == 0) return x && x->type == TAL_TABLE && tal_table_nrows(x) > 0;
    // The first item speaks for the whole list: where it is an atom, the list does not count as
    // nested, whatever follows.
    const tal_t* first = tal_items(x)[0];
    return first && first->type >= 0 && first->type <= TAL_DICT;
}
