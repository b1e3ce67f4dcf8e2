/*
 * These words set and read what is known of a vector: its attributes, its index and its links.
 * Being sorted is a bit in the vector's own attrs, set after a check of the items, while unique,
 * grouped and parted are kept by the index that index_attach builds; tal_attr_get_fn therefore
 * looks in both places. The index words attach by kind instead of by mark, drop the index or
 * describe it. Arguments stay with the caller: what is to be changed is passed on as a share, and
 * the changed vector is the answer.
 */
#include "lang/words/attributes.h"

#include <string_view>

#include "lang/values.h"
#include "ops/index/index.h"
#include "ops/joins/link.h"
#include "ops/rows/collect.h"
#include "ops/rows/write.h"
#include "vec/dict.h"
#include "vec/named_values.h"
#include "vec/sym.h"

namespace {

bool is_absent(const tal_t* x) { return !x || tal_is_error(x); }

ref not_for(const char* attribute, const tal_t* x) {
    if (!tal_is_vector(x)) return tal_error("type", "%s: attribute applies to vectors only", attribute);
    // A vector that gets here has an item type that the attribute does not cover, hence "nyi" and
    // not "type".
    return tal_error("nyi", "%s: only numeric vectors supported in v1 (type %d)", attribute, x->type);
}

bool is_numeric(const tal_t* x) {
    // The range is tested first, so the negative type of an atom is never used as a position in
    // tal_type_sizes.
    return x->type > 0 && x->type <= TAL_TIME && x->type != TAL_GUID && x->type != TAL_SYM && tal_type_sizes[x->type];
}

// Only a "domain" error of index_attach is replaced by `refusal`; other errors go to the caller as
// they are.
ref with_index(const char* attribute, tal_t* x, index_mark mark, const char* refusal) {
    if (tal_is_vector(x) && tal_is_slice(x))
        return tal_error("type", "%s: cannot attribute a slice; materialize first", attribute);
    if (!is_numeric(x) && x->type != TAL_SYM) return not_for(attribute, x);
    const auto is_wrong = [](const ref& made) {
        return made.failed() && std::string_view(tal_err_code(made)) == "domain";
    };
    // Read before index_attach puts another index in place: a column already known as distinct
    // stays so when it is grouped or parted afterwards.
    const tal_t* before = index_of_rows(x);
    bool distinct = before && index_is_distinct(before);
    ref out = index_attach(share(x), mark);
    // A column that fails as unique only because its nulls repeat gets a grouped index instead.
    // Whether its values are distinct is then for index_keep_distinct to decide, and its no leads
    // to the refusal below.
    if (mark == index_mark::unique && is_wrong(out) && tal_may_have_nulls(x)) { // they may repeat
        out = index_attach(share(x), index_mark::grouped);
        distinct = true;
    }
    const bool holds = !is_wrong(out) && (!distinct || out.failed() || index_keep_distinct(out));
    return holds ? std::move(out) : tal_error("domain", "%s", refusal);
}

} // namespace

// ---- attributes --------------------------------------------------------------------------------

ref tal_attr_set_fn(tal_t* name, tal_t* x) {
    if (tal_is_error(name)) return share(name);
    if (!name || name->type != -TAL_SYM) return tal_error("type", "attr.set: first arg must be a symbol");
    if (!x) return tal_error("type", "attr: null");
    if (tal_is_error(x)) return share(x);
    std::string_view attribute = tal_sym_text(name->i64);
    if (attribute == "sorted") {
        // Symbols are refused here, though with_index takes them for the other three attributes.
        if (!is_numeric(x)) return not_for("sorted", x);
        if (!items_ascend(x, 0, x->len)) return tal_error("domain", "sorted: column is not in non-descending order");
        // The bit goes on what tal_cow answers, since the caller still holds x and must not see it
        // change.
        ref out = tal_cow(share(x));
        if (!out.failed()) out->attrs |= TAL_ATTR_SORTED;
        return out;
    }
    if (attribute == "unique")
        return with_index("unique", x, index_mark::unique, "unique: column contains duplicate values");
    if (attribute == "grouped") return with_index("grouped", x, index_mark::grouped, "");
    if (attribute == "parted")
        return with_index("parted", x, index_mark::parted, "parted: column is not laid out as value-blocks");
    return tal_error("domain", "attr.set: unknown attribute (want sorted/unique/grouped/parted)");
}

ref tal_attr_get_fn(tal_t* x) {
    if (is_absent(x)) return share(x);
    std::vector<const char*> names;
    if (tal_is_vector(x) && (x->attrs & TAL_ATTR_SORTED)) names.push_back("sorted");
    if (const tal_t* index = index_of_rows(x)) {
        if (index_is_distinct(index)) names.push_back("unique");
        const index_mark mark = mark_of_index(index);
        // A mark other than unique is named besides being distinct, so one index can give two
        // names, such as unique and grouped.
        if (mark != index_mark::unique) names.push_back(mark == index_mark::parted ? "parted" : "grouped");
    }
    return symbol_vector(names);
}

// ---- indexes -----------------------------------------------------------------------------------

static ref with_kind(tal_t* x, index_kind kind) { return is_absent(x) ? share(x) : index_attach(share(x), kind); }
ref tal_idx_hash_fn(tal_t* x) { return with_kind(x, index_kind::hash); }
ref tal_idx_sort_fn(tal_t* x) { return with_kind(x, index_kind::sort); }
ref tal_idx_zone_fn(tal_t* x) { return with_kind(x, index_kind::zone); }
ref tal_idx_bloom_fn(tal_t* x) { return with_kind(x, index_kind::bloom); }

ref tal_idx_drop_fn(tal_t* x) {
    // Without an index there is nothing to detach, and x is answered without tal_cow.
    if (is_absent(x) || !tal_has_index(x)) return share(x);
    ref out = tal_cow(share(x));
    if (!out.failed()) tal_vec_detach_index(out);
    return out;
}

ref tal_idx_has_fn(tal_t* x) { return tal_bool(!is_absent(x) && tal_vec_index(x)); }

ref tal_idx_info_fn(tal_t* x) {
    // An absent x and a vector without an index both end in null, not in an error.
    const tal_t* index = is_absent(x) ? nullptr : tal_vec_index(x);
    if (!index) return tal_null();
    std::vector<named_value> facts;
    facts.push_back({"kind", tal_sym(tal_sym_intern(index_name(kind_of_index(index))))});
    facts.push_back({"length", tal_i64(x->len)});
    facts.push_back({"parent_type", tal_i64(x->type)});
    // Of the attributes only the bit for nulls is told; the sorted bit does not show here.
    facts.push_back({"saved_attrs", tal_i64(x->attrs & TAL_ATTR_HAS_NULLS)});
    for (auto& [name, value] : index_describe(x)) facts.push_back({name, std::move(value)});
    return named_values(facts);
}

// ---- links -------------------------------------------------------------------------------------

ref tal_link_fn(tal_t* target, tal_t* x) {
    if (!target || target->type != -TAL_SYM) return tal_error("type", "(.col.link target v): target must be a sym");
    if (!x) return tal_error("type", "(.col.link target v): null v");
    // An error given as x is handed on before link_attach sees it.
    return tal_is_error(x) ? share(x) : link_attach(share(x), target->i64);
}
ref tal_unlink_fn(tal_t* x) { return link_detach(share(x)); }
ref tal_link_p_fn(tal_t* x) { return tal_bool(is_link(x)); }
ref tal_link_target_fn(tal_t* x) { return is_link(x) ? tal_sym(link_target(x)) : tal_null(); }
