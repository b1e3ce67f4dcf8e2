// The index of a vector: what is known of its items, so that not all of them have to be looked at. It rides
// on the vector (`tal_vec_index`), one at a time, and copies share it. Appended items are entered where the
// kind can do that; whatever else changes the vector drops it, so it is never stale.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "vec/vec.h"

// By memory for an item of a vector of longs:
enum class index_kind : uint8_t {
    hash,       // 8 to 30 bytes. Where each value occurs: equality, membership, groups. The attributes u, p and g.
    sort,       // 8 bytes. The rows in order of their values: ranges that few rows meet, sorting, distinct values.
                // The next append drops it.
    zone,       // next to nothing. Least and greatest value of each stretch of rows: ranges over items in rough
                // order, such as times of arrival. Useless where every stretch holds everything.
    bloom,      // 1 to 2 bytes. Whether a value can occur at all: searches that mostly find nothing.
    chunk_zone, // as zone, with a chosen length of the stretches
    dict,       // 4 bytes. A number for each text of the engine's string vectors: distinct texts, groups.
    narrow,     // 2 bytes. The positions of enumerations, for those who search all of them.
    promised,   // nothing. Becomes a hash index when a condition asks for values: columns from files.
    buckets,    // 4 to 5 bytes. The rows that may hold a value, for a column that is asked for values again and again.
};

// "type" for what has no items of its own, a slice included; "nyi" for items that the kind is not for. When the
// index cannot be built, `v` stays with the caller.
ref index_attach(ref&& v, index_kind kind);
// Stretches of 2^log2 rows, 8 to 22, and 16 for a 0; "domain" for others, and for a vector shorter than one.
ref index_attach_chunk_zone(ref&& v, int log2);

inline index_kind kind_of_index(const tal_t* index) { return index_kind(index->bytes[1]); }
const char* index_name(index_kind kind);
// The vector's index when it is of that kind, else null.
inline const tal_t* index_of_kind(const tal_t* v, index_kind kind) {
    const tal_t* index = tal_vec_index(v);
    return index && kind_of_index(index) == kind ? index : nullptr;
}
// What the index of a vector says of itself, for people who ask.
using index_facts = std::vector<std::pair<const char*, ref>>;
index_facts index_describe(const tal_t* v);

// By distinct value, in the order of first appearance: its first row; all its rows, as a list of long vectors.
// Nothing when no index knows.
std::optional<ref> index_first_rows(const tal_t* v);
std::optional<ref> index_group_rows(const tal_t* v);

// ---- hash --------------------------------------------------------------------------------------

enum class index_mark : uint8_t {
    search = 0,  // no attribute: made by `index_on_search`, and only good for finding first rows
    unique = 1,  // every value occurs once
    parted = 4,  // the rows of a value stand together, and none is null
    grouped = 8, // any vector
};

// For fixed-width types but GUIDs and enumerations. "domain" when the vector is not what the mark says.
ref index_build(tal_t* v, index_mark mark);
// The vector with such an index; when it cannot be built, `v` stays with the caller.
ref index_attach(ref&& v, index_mark mark);

// For keys, which are searched for few values again and again: `v` gets an index for that once it pays.
void index_on_search(tal_t* v, int64_t values);

// For a vector that is known to be what the mark says, and that nobody else holds; also for enumerations, which are
// indexed by position.
ref index_promise(ref&& v, index_mark mark);
// The same for a parted vector whose runs somebody has noted, so that nothing else of it need be read: `runs` leads to them.
ref index_promise_parted(ref&& v, ref runs);
// The file that this leads to, as runs.h has it, or null where that is about other data; installed by those who note it.
inline ref (*index_noted_runs)(const tal_t* runs) = nullptr;
std::optional<index_mark> index_promised(const tal_t* v);
// Before its index is asked for values. One scan is as quick as building it, so it is there from the second time on.
void index_keep_promise(tal_t* v);

index_mark mark_of_index(const tal_t* index);
int64_t index_values(const tal_t* index); // how many distinct ones
// Beside the attribute: no value but null comes twice. Items that break it drop the index.
bool index_is_distinct(const tal_t* index);
bool index_keep_distinct(tal_t* v); // of a vector's new index; false, and nothing kept, where it is not so

// The index of an attribute, which knows all rows of a value; else null.
inline const tal_t* index_of_rows(const tal_t* v) {
    const tal_t* index = index_of_kind(v, index_kind::hash);
    return index && mark_of_index(index) != index_mark::search ? index : nullptr;
}

// Questions to the hash index of a vector that has one; those about rows need one of an attribute.
// Whole numbers of any type may be asked for among each other, everything else among its own type.
bool index_admits(const tal_t* v, const tal_t* values);
int64_t index_find(const tal_t* v, const tal_t* atom); // the first row, or -1
// The same for each item of a vector of v's own type.
bool index_find_all(const tal_t* v, const tal_t* values, int64_t* rows); // false when it was interrupted
// Where the rows of an atom stand together: false for a grouped vector.
bool index_span(const tal_t* v, const tal_t* atom, int64_t* start, int64_t* end);
// The rows, ascending, of the items equal to an atom or to any item of a vector. Nothing when they are more than
// `limit`, or memory is out: a scan is then as good.
std::optional<ref> index_rows(const tal_t* v, const tal_t* values, int64_t limit);

// ---- the others --------------------------------------------------------------------------------

// The rows of a vector with a sort index in ascending order of their items, nulls first, equal ones by row; else null.
const tal_t* index_order(const tal_t* v);

// Whether a bloom index knows that the atom, of the vector's own type, does not occur.
bool index_lacks(const tal_t* v, const tal_t* atom);

// Stretches of 2^log2 rows, the last one perhaps shorter. Least and greatest item of each are vectors of the
// indexed one's type; nulls are left aside, and where there is nothing else both are null.
struct zones {
    const tal_t *least, *greatest;
    const int64_t* nulls; // how many each stretch holds
    int64_t count = 0;    // none: the vector has no such index
    int log2 = 0;
};
zones index_zones(const tal_t* v);

// For columns whose ranges are asked for again and again: a long one in rough order gets a zone index.
void index_on_range(tal_t* v);
// For columns whose least or greatest items are asked for: from the second time on, in any order.
void index_on_first(tal_t* v);
// Whether the vector has an index of that origin, which is dropped where another is of more use.
bool index_gives_way(const tal_t* v);

// ---- buckets -----------------------------------------------------------------------------------

// For conditions that ask a column for a value, or for some: one that is often asked gets an index for that.
void index_on_value(tal_t* v, const tal_t* values);
// As `index_rows`, by this index.
std::optional<ref> index_bucket_rows(const tal_t* v, const tal_t* values, int64_t limit);

// ---- narrow ------------------------------------------------------------------------------------

// The positions of an enumeration as a vector of shorts, -1 for nulls, once it has been asked for often. It lives until the
// column changes. Null when there is none.
tal_t* index_narrow(tal_t* v);

// ---- statistics --------------------------------------------------------------------------------

// How often indexes and order were asked, and how often they answered: with TAL_IDX_STATS in the environment the
// process says so on standard error when it ends.
enum class index_route : uint8_t { filter_zone, filter_bloom, filter_hash, filter_range, find, sort, distinct };
void index_asked(index_route route, bool answered);
