// What the kinds of index have in common, for use by their files: one object, one row of a table each.
#pragma once

#include "ops/index/index.h"
#include "ops/index/runs.h"
#include "ops/rows/equal.h"

struct index_kind_row {
    const char* name;
    ref (*build)(tal_t* v); // "nyi" for a type that it is not for
    // Enters the rows from `known` on. The object belongs to the caller alone, its parts perhaps not. None where an
    // append ends the index.
    bool (*extend)(tal_t* index, const tal_t* v, int64_t known);
    // What index_first_rows and index_group_rows answer; none where the kind does not know.
    std::optional<ref> (*first_rows)(const tal_t* v);
    std::optional<ref> (*group_rows)(const tal_t* v);
    void (*describe)(const tal_t* v, index_facts& facts);
};
extern const index_kind_row hash_kind, sort_kind, zone_kind, bloom_kind, chunk_zone_kind, dict_kind, narrow_kind,
    promised_kind, buckets_kind;

// For kinds with a choice of their own: why a vector cannot carry one, and attaching what was built.
failure index_refusal(const tal_t* v, index_kind kind);
ref index_attach_built(ref&& v, ref index);

// The object's data are a structure that begins with the values it owns. Its header says the rest:
//
//   | owned values | kind | ... | word[1]: rows that are entered |
template <class Data>
Data& index_data(const tal_t* index) {
    return *reinterpret_cast<Data*>(const_cast<tal_t*>(index) + 1);
}
template <class Data>
ref new_index(index_kind kind, uint8_t owned, int64_t rows, const Data& data) {
    tal_t* index = tal_alloc(sizeof(Data));
    if (!index) return tal_oom();
    index->type = TAL_INDEX;
    index->bytes[0] = owned;
    index->bytes[1] = uint8_t(kind);
    index->word[1] = uint64_t(rows);
    index->len = sizeof(Data);
    index_data<Data>(index) = data;
    return ref(index);
}

// A vector without one has this index from then on.
inline void put_index(tal_t* v, ref index) {
    v->index = index.detach();
    v->attrs |= TAL_ATTR_INDEX;
}

ref index_of_runs(const tal_t* v, ref runs); // the index of a parted vector of which a file tells (runs.h)

// Counts a question for values. True after so many, where zones are of no help.
bool index_asked_for_value(tal_t* v, uint8_t times);

// Room for n more items in a part that nobody else holds from then on. False without memory.
inline bool part_has_room(tal_t*& part, int64_t n) {
    ref& slot = owner(part);
    if (!tal_is_shared(slot) && slot->len + n <= tal_vec_capacity(slot)) return true;
    ref out = tal_vec_reserve(std::move(slot), slot->len + n);
    if (out.failed()) return false;
    slot = std::move(out);
    return true;
}

// Equal items have equal words, unequal ones unequal words.
template <class T>
uint64_t word_of(const typename T::item& x) {
    if constexpr (T::cls == type_class::guid) return 0; // never indexed
    else if constexpr (T::is_float) return real_word(T::is_null(x) ? NAN : double(x));
    else return uint64_t(T::is_null(x) ? INT64_MIN : int64_t(x));
}
// Enumerations are known by their positions.
template <class F>
auto with_words(const tal_t* v, F&& f) -> decltype(f(type_tag<type_row<TAL_I64>>{})) {
    return v->type == TAL_ENUM ? f(type_tag<type_row<TAL_I64>>{}) : with_items(v, std::forward<F>(f));
}
inline uint64_t atom_word(const tal_t* atom) {
    return with_type(atom->type, [&]<class T>(type_tag<T>) { return word_of<T>(atom_item<T>(atom)); });
}
