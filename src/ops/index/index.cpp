/*
 * Ties the kinds of index together behind one set of calls. A table of kinds leads from an index
 * to the functions that build, extend, consult and describe it. Attaching starts with a test of
 * the type or of the room, then builds, copies the vector if it is shared, and last swaps the old
 * index for the new. At start-up three functions are put into hooks, through which an index grows
 * with its vector, finds a word or gives a known order. Consultations are counted by route and
 * printed at exit if TAL_IDX_STATS is set.
 */
#include "ops/index/index.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "mem/pages.h"
#include "ops/index/keyed_rows.h"
#include "ops/index/kinds.h"
#include "ops/index/slot_table.h"
#include "ops/order/sort.h"
#include "ops/rows/write.h"
#include "vec/dict.h"

namespace {

// The number of an index_kind is the position in this table, so the two must keep the same order.
const index_kind_row* const kinds[] = {&hash_kind, &sort_kind,   &zone_kind,     &bloom_kind,  &chunk_zone_kind,
                                       &dict_kind, &narrow_kind, &promised_kind, &buckets_kind};

const index_kind_row& row_of(const tal_t* index) { return *kinds[int(kind_of_index(index))]; }

// Enters the items behind those that the index knows. False when it cannot, when the attribute does not hold
// for them, or memory is out: then the index is of no use any more.
bool index_extend(ref& index, const tal_t* v) {
    if (index->type == TAL_I64) return tal_keys_extend(index, v);
    if (index->type != TAL_INDEX) return keyed_rows_extend(index, const_cast<tal_t*>(v));
    // word[1] is the number of items the index covers. Nothing is copied when it is up to date
    // already; a vector that has become shorter is refused.
    int64_t known = int64_t(index->word[1]);
    const index_kind_row& kind = row_of(index);
    if (!kind.extend || v->len < known) return false;
    if (v->len == known) return true;
    ref own = tal_cow(std::move(index));
    if (own.failed()) return false;
    index = std::move(own);
    index->word[1] = uint64_t(v->len);
    return kind.extend(index, v, known);
}

[[maybe_unused]] const bool installed = [] {
    index_grows = index_extend;
    index_finds_word = [](const tal_t* keys, int64_t word) -> std::optional<int64_t> {
        // Without a hash index the answer is nullopt; a word that does not occur gives -1.
        if (!index_of_kind(keys, index_kind::hash)) return std::nullopt;
        tal_t atom{};
        atom.type = int8_t(-keys->type);
        atom.attrs = TAL_ATTR_NOREF;
        atom.i64 = word;
        return index_find(keys, &atom);
    };
    known_order = [](const tal_t* column) {
        const tal_t* order = index_order(column);
        if (order) index_asked(index_route::sort, true);
        return order;
    };
    return true;
}();

} // namespace

const char* index_name(index_kind kind) { return kinds[int(kind)]->name; }

// ---- attaching ---------------------------------------------------------------------------------

ref index_attach_built(ref&& v, ref index) {
    if (index.failed()) return index;
    // A shared vector is copied before its index is changed, so its other holders see neither the
    // loss of the old one nor the new one.
    ref out = tal_cow(std::move(v));
    if (out.failed()) return out;
    tal_vec_detach_index(out);
    put_index(out, std::move(index));
    return out;
}

failure index_refusal(const tal_t* v, index_kind kind) {
    const char* name = index_name(kind);
    if (!tal_is_vector(v)) return tal_error("type", "%s: index can only attach to a vector", name);
    if (tal_is_slice(v)) return tal_error("type", "%s: cannot index a slice; materialize first", name);
    if (kind == index_kind::dict) {
        if (v->type == TAL_STR) return {};
        return tal_error("nyi", "dict: only TAL_STR vectors supported");
    }
    bool symbols = kind != index_kind::zone && kind != index_kind::chunk_zone;
    if (v->type <= TAL_TIME && v->type != TAL_GUID && (v->type != TAL_SYM || symbols)) return {};
    return tal_error("nyi", "%s: only numeric vectors supported (got type %d)", name, v->type);
}

ref index_attach(ref&& v, index_kind kind) {
    if (failure problem = index_refusal(v, kind)) return problem;
    // std::move moves nothing here, it only makes the reference, so `v` is still whole when the
    // build reads it.
    return index_attach_built(std::move(v), kinds[int(kind)]->build(v));
}
ref index_attach(ref&& v, index_mark mark) {
    if (v.failed()) return std::move(v);
    // What is shared is copied in the end, beside a table with an entry for each value.
    const int64_t table = mark == index_mark::unique ? bytes_of_slots(v->len) : 0;
    // A vector that is not shared is changed in place and needs no such room.
    if (tal_is_shared(v) && !tal_vm_has_room_for(v->len * tal_width(v) + table)) return tal_oom();
    return index_attach_built(std::move(v), index_build(v, mark));
}

// ---- what it knows -----------------------------------------------------------------------------

std::optional<ref> index_first_rows(const tal_t* v) {
    const tal_t* index = tal_vec_index(v);
    // nullopt means that the index is no help here; a failed ref is an error met while answering.
    return index && v->type != TAL_ENUM && row_of(index).first_rows ? row_of(index).first_rows(v) : std::nullopt;
}
std::optional<ref> index_group_rows(const tal_t* v) {
    const tal_t* index = tal_vec_index(v);
    return index && v->type != TAL_ENUM && row_of(index).group_rows ? row_of(index).group_rows(v) : std::nullopt;
}

index_facts index_describe(const tal_t* v) {
    index_facts facts;
    if (const tal_t* index = tal_vec_index(v)) row_of(index).describe(v, facts);
    return facts;
}

// ---- statistics --------------------------------------------------------------------------------

namespace {

struct route_count {
    const char* name;
    std::atomic<uint64_t> asked = 0, answered = 0;
};
// In the order of index_route, whose number picks the entry.
route_count routes[] = {{"filter-zone"}, {"filter-bloom"}, {"filter-hash"}, {"filter-range"},
                        {"find"},        {"sort"},         {"distinct"}};

void print_routes() {
    for (const route_count& route : routes) {
        uint64_t asked = route.asked, answered = route.answered;
        if (!asked && !answered) continue;
        std::fprintf(stderr, "idx_route %-12s consults=%llu hits=%llu\n", route.name, (unsigned long long)asked,
                     (unsigned long long)answered);
    }
}

// Evaluated once at start: without the variable atexit is not called, and if atexit fails nothing
// is counted.
const bool counts_routes = std::getenv("TAL_IDX_STATS") && std::atexit(print_routes) == 0;

} // namespace

void index_asked(index_route route, bool answered) {
    if (!counts_routes) return;
    // Relaxed order will do for counts that are only read at exit.
    routes[int(route)].asked.fetch_add(1, std::memory_order_relaxed);
    routes[int(route)].answered.fetch_add(answered, std::memory_order_relaxed);
}
