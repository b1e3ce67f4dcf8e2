/*
 * Finds common, missing and distinct items by working out row numbers first and gathering those
 * rows from the input afterwards. except, sect and union share members, which rests on in_fn. The
 * distinct functions ask an index first and group the rows by key only when none can answer.
 * distinct_rows keeps the order of first appearance, and distinct_fn rearranges its result by
 * type.
 */
#include "ops/index/sets.h"

#include <algorithm>
#include <string>

#include "mem/pages.h"
#include "ops/index/find.h"
#include "ops/index/index.h"
#include "ops/keys/row_groups.h"
#include "ops/order/sort.h"
#include "ops/rows/gather.h"
#include "ops/rows/row_set.h"
#include "vec/dict.h"
#include "vec/str.h"

namespace {

// Rows of x that do, or do not, occur in y.
ref members(tal_t* x, tal_t* y, bool wanted) {
    ref found = in_fn(x, y);
    if (found.failed()) return found;
    buffer<int64_t> rows(x->len);
    if (!rows) return tal_oom();
    int64_t n = 0;
    // Each row number is written, but n moves on only for a wanted row, so the next one overwrites
    // the others without a branch. Repeated items of x stay.
    for (int64_t i = 0; i < x->len; ++i) {
        rows[n] = i;
        n += bool(tal_data<uint8_t>(found)[i]) == wanted;
    }
    return gather(x, rows.get(), n);
}

// Both arguments of a set operation as columns; a dictionary or table is refused.
failure checked(const char* name, tal_t* x, tal_t* y) {
    if (is_collection(x) && is_collection(y)) return {};
    return tal_error("type", "%s: both args must be lists, got %s and %s", name, tal_type_name(x->type),
                     tal_type_name(y->type));
}

tal_err_t open_rows(key_rows& keys, tal_t* x, equality same) {
    // A table gives its columns as the keys, so whole rows are compared; anything else is a single
    // key column.
    const bool table = x->type == TAL_TABLE;
    return keys.open(table ? tal_items(tal_items(x)[1]) : &x, table ? int(tal_table_ncols(x)) : 1, same);
}

// Whether there is memory for the rows of a table that differ, as far as a short look can tell.
bool has_room_for_distinct(const tal_t* table, const key_rows& keys) {
    const int64_t width = int64_t(sizeof(int64_t)) + tal_row_width(table); // with a row's number
    // Tries the greatest need first, as if all rows differed, and takes the closer look only if
    // that does not fit. A million rows of 24 bytes count as 32 MB, each with its 8 byte number.
    return tal_vm_has_room_for(keys.len() * width) || tal_vm_has_room_for(surely_different(keys) * width);
}

// All rows of a table, which share its columns as far as these say nothing of an order or an index.
ref same_rows(const tal_t* table) {
    ref rows;
    return map_columns(table, [&](tal_t* column) {
        // Attributes that only describe the items may be shared. Any other mark makes the column a
        // gathered copy.
        const int marks = TAL_ATTR_HAS_NULLS | (column->type == TAL_SYM ? TAL_ATTR_SYM_WIDTH : 0);
        const bool plain = column->type <= TAL_STR && column->type != TAL_ENUM && !(column->attrs & ~marks);
        if (plain && tal_mmod(column) == TAL_MMOD_HEAP) return share(column);
        // Made once, for the first column that can't be shared, and used again for later ones.
        if (!rows) rows = row_set::all(column->len).numbers();
        return rows.failed() ? rows.share() : gather(column, tal_data<int64_t>(rows), rows->len);
    });
}

// Each value once: numbers and times ascend, everything else in the order of first appearance.
ref distinct_vec_eager(tal_t* x) {
    // 3 1 3 2 gives 3 1 2 here and 1 2 3 after sorting. The types named below skip the sort.
    ref values = distinct_rows(x);
    if (values.failed() || x->len < 2 || x->type == TAL_GUID || x->type == TAL_SYM || x->type == TAL_STR ||
        x->type == TAL_LIST)
        return values;
    return asc_vec_eager(values);
}

} // namespace

ref except_fn(tal_t* x, tal_t* y) {
    if (!is_collection(x)) return tal_error("type", "except: first arg must be a list, got %s", tal_type_name(x->type));
    // An atom is allowed as y, unlike in sect and union, so that a single value can be left out.
    if (!is_collection(y) && !tal_is_atom(y))
        return tal_error("type", "except: no items in a %s", tal_type_name(y->type));
    return members(x, y, false);
}

ref sect_fn(tal_t* x, tal_t* y) {
    if (failure problem = checked("sect", x, y)) return problem;
    return members(x, y, true);
}

ref union_fn(tal_t* x, tal_t* y) {
    if (failure problem = checked("union", x, y)) return problem;
    // x is taken whole, with its repeats, and only what it lacks is added from y.
    ref missing = members(y, x, false);
    if (missing.failed()) return missing;
    if (x->type == missing->type && x->type != TAL_LIST) return tal_vec_concat(x, missing);
    // Unlike vectors make a list, in which a value of y stands once.
    missing = distinct_rows(missing);
    if (missing.failed()) return missing;
    ref answer = tal_list_new(x->len + missing->len);
    for (tal_t* part : {x, missing.get()}) {
        for (int64_t i = 0; i < part->len && !answer.failed(); ++i) {
            ref item = collection_elem(part, i);
            if (item.failed()) return item;
            answer = tal_list_push(std::move(answer), std::move(item));
        }
    }
    return answer;
}

ref distinct_rows(tal_t* x, equality same) {
    // A unique index proves that no value repeats, so the answer is x without its index. tal_cow
    // comes before the detaching because share(x) is still the caller's vector, which keeps its
    // index.
    if (const tal_t* index = index_of_rows(x); index && mark_of_index(index) == index_mark::unique) {
        index_asked(index_route::distinct, true);
        ref plain = tal_cow(share(x));
        if (!plain.failed()) tal_vec_detach_index(plain);
        return plain;
    }
    if (std::optional<ref> known = index_first_rows(x)) {
        index_asked(index_route::distinct, true);
        const ref& first = *known;
        return first.failed() ? std::move(*known) : gather(x, tal_data<int64_t>(first), first->len);
    }
    key_rows keys;
    row_groups groups;
    tal_err_t status = open_rows(keys, x, same);
    // Asked before the keys are packed and grouped, so that a hopeless table is refused before
    // that work.
    if (!status && x->type == TAL_TABLE && !has_room_for_distinct(x, keys)) return tal_oom();
    bool all_differ = false;
    if (!status) keys.pack(), status = find_first_rows(keys, &groups, &all_differ);
    if (status) return failure(status);
    if (x->type == TAL_TABLE) return all_differ ? same_rows(x) : gather(x, groups.first.get(), groups.count);
    // As many groups as rows means that nothing repeats, so the result can be x itself. Who wants
    // to change it has to call tal_cow first.
    return groups.count == x->len ? share(x) : gather(x, groups.first.get(), groups.count);
}

ref count_distinct_rows(tal_t* x, equality same) {
    // With an index, distinct_rows may answer without grouping; otherwise the groups are only
    // counted and no rows are gathered.
    if (index_of_rows(x)) {
        const ref once = distinct_rows(x, same);
        return once.failed() ? once.share() : tal_i64(once->len);
    }
    key_rows keys;
    int64_t count = 0;
    tal_err_t status = open_rows(keys, x, same);
    if (!status) keys.pack(), status = count_groups(keys, &count);
    return status ? ref(failure(status)) : tal_i64(count);
}

ref count_close_rows(tal_t* table, equality same) {
    key_rows keys;
    int64_t count = 0;
    // Null stands for an error of open_rows as well, whose reason is lost here.
    if (index_of_rows(table) || open_rows(keys, table, same)) return ref();
    keys.pack();
    return count_close_groups(keys, &count) ? ref() : tal_i64(count);
}

ref distinct_fn(tal_t* x) {
    if (tal_is_error(x)) return share(x);
    if (x->type == -TAL_STR) {
        std::string bytes(string_of(x));
        // Compared as unsigned bytes, so those above 127 come last even where char is signed.
        // "hello" becomes "ehlo".
        std::sort(bytes.begin(), bytes.end(), [](uint8_t a, uint8_t b) { return a < b; });
        bytes.erase(std::unique(bytes.begin(), bytes.end()), bytes.end());
        return tal_str(bytes);
    }
    if (tal_is_vector(x)) return distinct_vec_eager(x);
    if (x->type == TAL_TABLE) return tal_table_ncols(x) ? distinct_rows(x) : share(x);
    if (x->type != TAL_LIST)
        return tal_error("type", "distinct: argument must be a list, got %s", tal_type_name(x->type));
    ref kept = distinct_rows(x);
    // The items are about to be moved in place, and distinct_rows may have returned x itself.
    kept = kept.failed() ? std::move(kept) : tal_cow(std::move(kept));
    if (kept.failed()) return kept;
    // Atoms have negative types, which as uint8_t lie above TAL_DICT: -7 becomes 249. They and
    // null items go to the front, and both halves keep their order.
    std::stable_partition(tal_items(kept), tal_items(kept) + kept->len,
                          [](const tal_t* item) { return !item || uint8_t(item->type) > TAL_DICT; });
    return kept;
}
