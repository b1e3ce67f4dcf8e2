// What every value needs: the two shared objects, the sizes and names of types, the private copy.
#include "mem/value.h"

#include "vec/vec.h"

tal_t __tal_null = {
    .word = {0, 0}, .order = 0, .attrs = TAL_ATTR_NOREF, .type = TAL_NULL, .spare = 0, .rc = 0, .len = 0};
tal_t __tal_oom = {
    .word = {0, 0}, .order = 0, .attrs = TAL_ATTR_NOREF, .type = TAL_ERROR, .spare = 0, .rc = 0, .code = "\3oom"};

// Indexed by type code: 2, a GUID, gives 16 bytes. For symbol vectors tal_width goes by the
// attribute bits instead.
const uint8_t tal_type_sizes[22] = {8, 1, 16, 0, 1, 2, 4, 8, 4, 8, 1, 8, 8, 4, 4, 8, 8, 4, 4, 4, 8, 16};

const char* tal_type_name(int8_t type) {
    int code = type < 0 ? -type : type;
    switch (code) {
    case TAL_LIST: return "LIST";
    case TAL_STR: return type < 0 ? "str" : "STR";
    case TAL_INDEX: return "INDEX";
    case TAL_TABLE: return "TABLE";
    case TAL_DICT: return "DICT";
    }
    // Type 126 gets "?" here, before it could index type_infos.
    if (code >= 22 || !type_infos[code].name) return "?";
    return type < 0 ? type_infos[code].engine_atom_name : type_infos[code].engine_name;
}

ref tal_cow(ref&& v) {
    if (!v || v.failed() || tal_is_null(v)) return std::move(v);
    // Comes before the test for sharing: a slice's items lie in its parent, so holding the slice
    // alone does not make them writable.
    if (tal_is_slice(v)) return tal_vec_reserve(std::move(v), v->len);
    if (!tal_is_shared(v)) return std::move(v);
    ref copy(tal_alloc_copy(v));
    // Nothing has been taken from v yet, so on failure the caller still has its value.
    if (!copy) return tal_oom();
    v = ref();
    return copy;
}
