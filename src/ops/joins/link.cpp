/*
 * Turns an integer vector into row numbers of a named table, takes that meaning away again, and
 * reads a column through it. Attaching and detaching consume the vector they are given and write
 * the flag and the name only once tal_cow has succeeded. The vector holds a name and no table, so
 * reading through it looks the table up and tests it afresh.
 */
#include "ops/joins/link.h"

#include "ops/rows/buffer.h"
#include "ops/rows/gather.h"
#include "vec/dict.h"

// Until another lookup is installed no name is found: link_attach ends in "name" and link_deref
// gives nothing.
tal_t* (*tal_link_lookup)(int64_t) = [](int64_t) -> tal_t* { return nullptr; };

namespace {

tal_t* table_named(int64_t name) {
    tal_t* table = name < 0 ? nullptr : tal_link_lookup(name);
    return table && table->type == TAL_TABLE ? table : nullptr;
}

// A column kept as one piece for each partition has no rows to link to. Its place, or -1.
int64_t parted_column(const tal_t* table) {
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
        int8_t type = tal_table_get_col_idx(table, i)->type;
        if (type >= TAL_PARTED && type < TAL_MAPCOMMON) return i;
    }
    return -1;
}

} // namespace

ref link_attach(ref&& v, int64_t target) {
    if (!v || v.failed()) return tal_error("type", "link: null/error vector");
    if (v->type != TAL_I32 && v->type != TAL_I64) {
        return tal_error("type", "link: column must be TAL_I32 or TAL_I64 (got %d)", v->type);
    }
    // is_link and link_target look at the parent of a slice, so a mark on the slice itself would
    // go unseen.
    if (tal_is_slice(v)) return tal_error("type", "link: cannot attach to a slice; materialize first");
    if (target < 0) return tal_error("type", "link: invalid target sym ID");
    const tal_t* table = table_named(target);
    if (!table) return tal_error("name", "link: target sym does not name a table");
    if (int64_t parted = parted_column(table); parted >= 0) {
        return tal_error("nyi",
                         "link: target table has a parted column (%d); link targets must be non-parted (in-memory or "
                         "splayed) tables",
                         int(parted));
    }
    ref out = tal_cow(std::move(v));
    if (out.failed()) return out;
    out->attrs |= TAL_ATTR_LINK;
    out->word[1] = uint64_t(target);
    return out;
}

ref link_detach(ref&& v) {
    // A null or unlinked vector goes back as it came.
    if (!is_link(v)) return std::move(v);
    ref out = tal_cow(std::move(v));
    if (out.failed()) return out;
    out->attrs &= ~TAL_ATTR_LINK;
    out->word[1] = 0;
    return out;
}

std::optional<ref> link_deref(const tal_t* v, int64_t name) {
    const tal_t* table = is_link(v) ? table_named(link_target(v)) : nullptr;
    if (!table) return std::nullopt;
    // The name may have got another table since link_attach tested it.
    if (int64_t parted = parted_column(table); parted >= 0) {
        return tal_error(
            "nyi",
            "link deref: target table has a parted column (%d); links to parted dim tables are not supported in v1",
            int(parted));
    }
    tal_t* column = tal_table_get_col(table, name);
    if (!column) return std::nullopt;
    // A null is no row of any table.
    if (v->type == TAL_I64) return gather(column, tal_data<int64_t>(v), v->len);
    // gather takes 64-bit rows; widening keeps the sign, so a negative number still is no row.
    buffer<int64_t> rows(v->len);
    if (!rows) return tal_oom();
    std::copy(tal_data<int32_t>(v), tal_data<int32_t>(v) + v->len, rows.get());
    return gather(column, rows.get(), v->len);
}
