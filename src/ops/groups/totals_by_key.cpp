/*
 * Splits the one list that `aggregate_by` returns into key columns and value columns, and says
 * which aggregates are refused for a type.
 */
#include "ops/groups/totals_by_key.h"

#include <algorithm>

bool is_refused(agg op, int8_t type) {
    const bool text = type == TAL_GUID || type == TAL_SYM || type == TAL_STR;
    const bool sums = op == agg::sum || op == agg::prd || op == agg::avg || op == agg::dev || op == agg::var ||
                      op == agg::sdev || op == agg::svar;
    if (text) return sums;
    if (op == agg::sum) return type == TAL_TIMESTAMP || type == TAL_MONTH || type == TAL_DATE || type == TAL_DATETIME;
    // Relies on the time types having adjacent codes.
    return op == agg::prd && type >= TAL_TIMESTAMP && type <= TAL_TIME;
}

failure find_totals(std::span<tal_t* const> keys, std::span<const aggregate> totals, const row_set& rows,
                    const expression* computed, bool* done, totals_by_key* out, group_order order, row_scan* scan) {
    *done = false;
    out->keys.clear();
    out->values.clear();
    std::optional<ref> got = aggregate_by(keys.data(), int(keys.size()), totals.data(), int(totals.size()), rows,
                                          null_rule::report, computed, order, scan);
    // Neither a result nor a failure: `done` stays false, and the caller has to look at it.
    if (!got) return {};
    if (got->failed()) return std::move(*got);
    const std::span columns(tal_items(*got), size_t((*got)->len));
    // Keys come first: with two keys and three totals, items 0 and 1 are keys, 2 to 4 values.
    for (tal_t* key : columns.first(keys.size())) out->keys.push_back(share(key));
    for (tal_t* value : columns.subspan(keys.size())) out->values.push_back(share(value));
    *done = true;
    return {};
}
