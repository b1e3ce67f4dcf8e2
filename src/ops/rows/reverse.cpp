/*
 * Reverses the rows of a value: plain vectors are copied backwards in ranges, everything else goes
 * through gather() with descending row numbers, and what has fewer than two rows is shared.
 */
#include "ops/rows/reverse.h"

#include <algorithm>

#include "ops/rows/buffer.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

ref reverse_fn(tal_t* x) {
    const tal_t* rows_of = x->type == TAL_DICT ? tal_dict_keys(x) : x;
    const int64_t n = rows_of->type == TAL_TABLE ? tal_table_nrows(rows_of) : is_collection(rows_of) ? rows_of->len : 1;
    if (n < 2) return share(x);
    if (!tal_is_vector(x) || x->type == TAL_STR) {
        buffer<int64_t> rows(n);
        if (!rows) return tal_oom();
        for (int64_t i = 0; i < n; ++i) rows[i] = n - 1 - i;
        return gather(x, rows.get(), n);
    }
    ref out = tal_vec_like(x, n);
    if (out.failed()) return out;
    return with_width(tal_width(x), [&]<class Item>(type_tag<Item>) {
        const Item* const end = tal_data<Item>(x) + n;
        Item* const to = tal_data<Item>(out);
        return fill_items(std::move(out), [=, nulls = (x->attrs & TAL_ATTR_HAS_NULLS) != 0](int64_t i, int64_t stop) {
            // Each range depends on nothing but its own bounds: of 10 items, range 0 to 4 reads
            // items 6 to 9.
            std::reverse_copy(end - stop, end - i, to + i);
            return nulls;
        });
    });
}
