#include "ops/groups/totals_by_key.h"

#include <algorithm>

bool is_refused(agg op, int8_t type) {
    const bool text = type == TAL_GUID || type == TAL_SYM || type == TAL_STR;
    const bool sums = op == agg::sum || op == agg::prd || op == agg::avg || op == agg::dev || op == agg::var ||
                      op == agg::sdev || op == agg::svar;
    if (text) return sums;
    if (op == agg::sum) return type == TAL_TIMESTAMP || type == TAL_MONTH || type == TAL_DATE || type == TAL_DATETIME;
    return op == agg::prd && type >= TAL_TIMESTAMP && type <= TAL_TIME;
}

failure find_totals(std::span<tal_t* const> keys, std::span<const aggregate> totals, const row_set& rows,
                    const expression* computed, bool* done, totals_by_key* out) {
    *done = false;
    out->keys.clear();
    out->values.clear();
    out->values.resize(totals.size());
    for (const null_rule nulls : {null_rule::report, null_rule::word}) {
        std::vector<aggregate> wanted;
        std::vector<size_t> place;
        if (nulls == null_rule::report) wanted.push_back({agg::first_row, nullptr});
        for (size_t i = 0; i < totals.size(); ++i) {
            if ((totals[i].op == agg::distinct) != (nulls == null_rule::word)) continue;
            wanted.push_back(totals[i]);
            place.push_back(i);
        }
        const size_t others = nulls == null_rule::report; // the first rows
        for (size_t from = 0; from < wanted.size(); from += aggregate_limit) {
            const int n = int(std::min<size_t>(aggregate_limit, wanted.size() - from));
            std::optional<ref> got =
                aggregate_by(keys.data(), int(keys.size()), wanted.data() + from, n, rows, nulls, computed);
            if (!got) return {};
            if (got->failed()) return std::move(*got);
            tal_t** column = tal_items(*got);
            if (out->keys.empty())
                for (size_t k = 0; k < keys.size(); ++k) out->keys.push_back(share(column[k]));
            for (int i = 0; i < n; ++i) {
                const size_t at = from + size_t(i);
                ref value = share(column[keys.size() + size_t(i)]);
                if (at < others) out->first = std::move(value);
                else out->values[place[at - others]] = std::move(value);
            }
        }
    }
    *done = true;
    return {};
}
