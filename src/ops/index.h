// The hash index of a vector: where each of its values occurs, found without a look at the others. It
// rides on the vector (`tal_vec_index`) and carries one of three attributes. Appended items are entered;
// whatever else changes the vector drops it, so it is never stale.
#pragma once

#include "vec/vec.h"

enum class index_mark : uint8_t {
    search = 0,  // no attribute: made by `tal_index_on_search`, and only good for finding first rows
    unique = 1,  // every value occurs once
    parted = 4,  // the rows of a value stand together, and none is null
    grouped = 8, // any vector
};

// For fixed-width types but GUIDs and enumerations. "domain" when the vector is not what the mark says.
ref tal_index_build(tal_t* v, index_mark mark);
// The vector with such an index; when it cannot be built, `v` stays with the caller.
ref tal_index_attach(ref&& v, index_mark mark);
// Enters the items behind those that the index knows. False when the attribute does not hold for them, or
// memory is out: then the index is of no use any more.
bool tal_index_extend(ref& index, const tal_t* v);

// For keys, which are searched for few values again and again: `v` gets an index for that once it pays.
void tal_index_on_search(tal_t* v, int64_t values);

index_mark tal_index_mark(const tal_t* index);
int64_t tal_index_values(const tal_t* index); // how many distinct ones
int64_t tal_index_slots(const tal_t* index);  // places in the hash table

// The index of an attribute, which knows all rows of a value; else null.
inline const tal_t* tal_row_index(const tal_t* v) {
    const tal_t* index = tal_vec_index(v);
    return index && tal_index_mark(index) != index_mark::search ? index : nullptr;
}

// Questions to the index of a vector that has one; those about rows need one of an attribute.
// Whole numbers of any type may be asked for among each other, everything else among its own type.
bool tal_index_admits(const tal_t* v, const tal_t* values);
int64_t tal_index_find(const tal_t* v, const tal_t* atom); // the first row, or -1
// The same for each item of a vector of v's own type.
bool tal_index_find_all(const tal_t* v, const tal_t* values, int64_t* rows); // false when it was interrupted
// Where the rows of an atom stand together: false for a grouped vector.
bool tal_index_span(const tal_t* v, const tal_t* atom, int64_t* start, int64_t* end);
// The rows, ascending, of the items equal to an atom or to any item of a vector. Null when they are more than
// `limit`, or memory is out: a scan is then as good.
ref tal_index_rows(const tal_t* v, const tal_t* values, int64_t limit);

// By distinct value, in the order of first appearance: its first row; all its rows, as a list of long vectors.
ref tal_index_first_rows(const tal_t* v);
ref tal_index_group_rows(const tal_t* v);

// How often indexes and order were asked, and how often they answered: with TAL_IDX_STATS in the environment the
// process says so on standard error when it ends.
enum class index_route : uint8_t { filter_hash, filter_range, find, distinct };
void tal_index_asked(index_route route, bool answered);
