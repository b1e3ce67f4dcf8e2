/*
 * Numbers the rows by equal keys and turns those numbers into dictionaries, either of the rows of
 * each group or of their counts. The general way runs from key_rows through group_rows and
 * find_starts to a row_groups, whose `start` both the lists and the sizes are read from. Lists
 * come from arranging a vector of row numbers by group; group_values then exchanges the first row
 * of each group for its item. Shorter ways are tried before: an index, few_groups, or a count by
 * aggregate_by.
 */
#include "ops/groups/group.h"

#include <algorithm>

#include "mem/copy.h"
#include "mem/pages.h"
#include "ops/groups/aggregate.h"
#include "ops/groups/group_parts.h"
#include "ops/index/index.h"
#include "ops/keys/row_table.h"
#include "ops/keys/short_texts.h"
#include "ops/rows/few_items.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

static ref cut_apart(const ref& arranged, const row_groups& groups) {
    ref out = tal_vec_of_len(TAL_LIST, groups.count);
    const uint32_t width = tal_width(arranged);
    for (int64_t g = 0; g < groups.count && !out.failed(); ++g) {
        ref mine = tal_vec_like(arranged, groups.size(g));
        if (mine.failed()) return mine;
        // Starts count items, not bytes: with starts 0, 3, 5 and items of 8 bytes, group 1 takes
        // 16 bytes from byte 24 on.
        tal_copy(tal_raw_data(mine), tal_data<char>(arranged) + groups.start[g] * width, uint64_t(mine->len) * width);
        // Nulls are known of the whole part only, so each of its vectors takes the mark, even one
        // that has none itself.
        mine->attrs |= arranged->attrs & TAL_ATTR_HAS_NULLS;
        tal_items(out)[g] = mine.detach();
    }
    return out;
}

ref lists_by_group(const ref& column, const row_groups& groups) {
    const int64_t bytes = groups.group->len * int64_t(tal_width(column)), heads = groups.count * int64_t(sizeof(tal_t));
    // Twice the heads outweigh items and heads once the vectors hold fewer bytes on average than a
    // tal_t has. A pointer for each group comes on top.
    if (!tal_vm_has_room_for(std::max(bytes + heads, 2 * heads) + groups.count * int64_t(sizeof(tal_t*))))
        return tal_oom();
    const std::optional<ref> lists =
        by_parts({&column, 1}, groups, 1, [](const group_part& part, std::optional<ref>* answer) {
            ref arranged = part.arranged(0);
            if (arranged.failed()) *answer = std::move(arranged);
            else if (part.groups.count == 1) *answer = tal_list_of(std::move(arranged));
            else *answer = cut_apart(arranged, part.groups);
        });
    // by_parts answers a list with one item for each answer asked for, here one; the share
    // outlives that outer list.
    return !lists ? tal_oom() : lists->failed() ? lists->share() : share(tal_items(*lists)[0]);
}

tal_err_t find_column_groups(tal_t* const* columns, int count, equality same, row_groups* groups) {
    key_rows keys;
    tal_err_t status = keys.open(columns, count, same);
    if (!status) status = group_rows(keys, groups);
    // Sizes and lists read `start`, which can only be found once the rows have their groups.
    return status ? status : find_starts(groups);
}

bool has_room_for_lists(tal_t* const* columns, int count, equality same, int lists, int64_t bytes_of_row) {
    constexpr int64_t many = 1 << 22;
    // What is known of each row and group meanwhile, a vector for each group and its place in the list.
    const auto fits = [&](int64_t groups) {
        // For group_columns this is 16 + 4 bytes a row, so 80 MiB for 4194304 rows, before any
        // group is counted.
        const int64_t rows = columns[0]->len * (bytes_of_row + int64_t(sizeof(uint32_t))),
                      heads = lists * int64_t(sizeof(tal_t) + sizeof(tal_t*)) + 2 * int64_t(sizeof(int64_t));
        return tal_vm_has_room_for(rows + groups * heads);
    };
    key_rows keys;
    // If there is room even with each row as its own group, the keys need no look.
    if (columns[0]->len < many || fits(columns[0]->len)) return true;
    // Keys that fail to open count as fitting, so that group_columns goes on and
    // find_column_groups reports their own error instead of lack of memory.
    return fits(0) && (keys.open(columns, count, same) || fits(surely_different(keys)));
}

ref group_columns(tal_t* const* columns, int count, equality same) {
    if (count == 1) {
        std::optional<ref> rows = index_group_rows(columns[0]);
        if (rows) return tal_dict_new(*index_first_rows(columns[0]), std::move(*rows));
    }
    constexpr int64_t row_numbers = 2 * sizeof(int64_t); // all of them, and those in the lists
    if (!has_room_for_lists(columns, count, same, 1, row_numbers)) return tal_oom();
    row_groups groups;
    if (tal_err_t status = find_column_groups(columns, count, same, &groups)) return failure(status);
    const ref rows = first_numbers(groups.group->len);
    ref lists = rows.failed() ? rows.share() : lists_by_group(rows, groups);
    return tal_dict_new(tal_vec_from_raw(TAL_I64, groups.first.get(), groups.count), std::move(lists));
}

ref group_values(tal_t* x, tal_t* const* columns, int count, equality same) {
    ref groups = group_columns(columns, count, same);
    if (groups.failed()) return groups;
    const tal_t* first = tal_dict_keys(groups);
    // For items 7 3 7 the first rows 0 and 1 become the keys 7 and 3, while the lists (0 2) and
    // (1) are shared as they are.
    return tal_dict_new(gather(x, tal_data<int64_t>(first), first->len), share(tal_dict_vals(groups)));
}

ref group_fn(tal_t* x) {
    if ((x->type != TAL_LIST && !tal_is_vector(x)) || x->type == TAL_ENUM) {
        return tal_error("type", "group: argument must be a vector or list, got %s", tal_type_name(x->type));
    }
    ref few = few_groups(x);
    return few ? std::move(few) : group_values(x, &x, 1);
}

// Of many whole numbers, and what is kept as such, the engine's own groups are sooner found.
static std::optional<ref> sizes_by_number(tal_t* x) {
    constexpr int64_t many = 4096;
    const type_class cls = type_infos[x->type].cls;
    // No answer here sends group_sizes on to the general way.
    if (x->len < many || x->type > TAL_TIME || cls == type_class::real || cls == type_class::guid) return std::nullopt;
    const aggregate count{agg::count, nullptr};
    std::optional<ref> found =
        aggregate_by(&x, 1, &count, 1, row_set::all(x->len), null_rule::word, nullptr, group_order::rows);
    if (!found || found->failed()) return found;
    return tal_dict_new(share(tal_items(*found)[0]), share(tal_items(*found)[1]));
}

ref group_sizes(tal_t* x) {
    short_texts texts;
    const bool are_short = x->type == TAL_STR && texts.open(x);
    if (std::optional<ref> sizes = sizes_by_number(are_short ? texts.numbers() : x)) {
        // A failure has no keys that could be turned back into texts, so it is passed on first.
        if (!are_short || sizes->failed()) return std::move(*sizes);
        return tal_dict_new(texts.texts_of(tal_dict_keys(*sizes)), share(tal_dict_vals(*sizes)));
    }
    row_groups groups;
    if (tal_err_t status = find_column_groups(&x, 1, atom_eq, &groups)) return failure(status);
    ref sizes = tal_vec_of_len(TAL_I64, groups.count);
    for (int64_t g = 0; g < groups.count && !sizes.failed(); ++g) tal_data<int64_t>(sizes)[g] = groups.size(g);
    return tal_dict_new(gather(x, groups.first.get(), groups.count), std::move(sizes));
}
