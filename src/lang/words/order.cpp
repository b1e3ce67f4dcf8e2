// Words that put tables in order, and those that take the outermost items of a vector.
#include <cmath>
#include <vector>

#include "ops/index/topk.h"
#include "ops/order/sort.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

namespace {

constexpr int64_t most_keys = 16;

ref sort_table(tal_t* table, tal_t* names, bool descends) {
    if (table->type != TAL_TABLE) return tal_error("type", "xasc/xdesc expects a table as first argument");
    const bool one = names->type == -TAL_SYM;
    if (!one && names->type != TAL_SYM && names->type != TAL_LIST)
        return tal_error("type", "xasc/xdesc key must be a symbol or list of symbols");
    const int64_t n = one ? 1 : names->len;
    if (n > most_keys) return tal_error("limit", "xasc/xdesc: max 16 key columns");
    std::vector<tal_t*> keys;
    for (int64_t i = 0; i < n; ++i) {
        const ref name = one ? share(names) : collection_elem(names, i);
        if (name->type != -TAL_SYM) return tal_error("type", "xasc/xdesc key must be a symbol");
        keys.push_back(tal_table_get_col(table, name->i64));
        if (!keys.back()) return tal_error("domain", "xasc/xdesc: key column not found in table");
    }
    const int64_t rows = tal_table_nrows(table);
    if (n == 0 || rows < 2) return share(table);
    const std::vector<uint8_t> flags(size_t(n), descends);
    const ref order = sort_indices(keys.data(), flags.data(), nullptr, int(n), rows);
    return order.failed() ? order.share() : gather(table, tal_data<int64_t>(order), rows);
}

ref outermost(const char* word, tal_t* x, tal_t* count, bool largest) {
    if (!tal_is_vector(x) || x->type == TAL_ENUM) return tal_error("type", "top/bot expects a vector");
    int64_t k;
    switch (count->type) {
    case -TAL_F32:
    case -TAL_F64: k = std::fabs(count->f64) < 0x1p63 ? int64_t(count->f64) : 0; break;
    case -TAL_I64: k = count->i64; break;
    case -TAL_I32: k = count->i32; break;
    case -TAL_I16: k = count->i16; break;
    case -TAL_B8:
    case -TAL_U8:
    case -TAL_CHARV: k = count->u8; break;
    default: return tal_error("type", "%s: n must be integer", word);
    }
    const uint8_t descends = largest;
    const ref rows = k > 0 && k < x->len ? topk_indices(&x, &descends, nullptr, 1, x->len, k)
                                         : sort_indices(&x, &descends, nullptr, 1, k > 0 ? x->len : 0);
    return rows.failed() ? rows.share() : gather(x, tal_data<int64_t>(rows), rows->len);
}

} // namespace

ref tal_xasc_fn(tal_t* table, tal_t* names) { return sort_table(table, names, false); }
ref tal_xdesc_fn(tal_t* table, tal_t* names) { return sort_table(table, names, true); }
ref tal_top_fn(tal_t* x, tal_t* n) { return outermost("top", x, n, true); }
ref tal_bot_fn(tal_t* x, tal_t* n) { return outermost("bot", x, n, false); }
