// The value: one 32-byte header that every atom, vector, list, dictionary, table, function and
// error begins with, followed by its data. Type codes, attribute bits and the accessors that
// name what a header word means for each kind. Everything else stands on this file.
#pragma once

#include <cstddef>
#include <cstdint>

#if defined(__SANITIZE_ADDRESS__)
#define TAL_BLOCKS_FROM_MALLOC 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define TAL_BLOCKS_FROM_MALLOC 1 // the sanitizer then sees where each value ends and when it died
#endif
#endif

// An atom's type is the negative of its vector's.
enum tal_type_t : int8_t {
    TAL_LIST = 0,
    TAL_B8 = 1,
    TAL_GUID = 2,
    TAL_U8 = 4,
    TAL_I16 = 5,
    TAL_I32 = 6,
    TAL_I64 = 7,
    TAL_F32 = 8,
    TAL_F64 = 9,
    TAL_CHARV = 10,
    TAL_SYM = 11,
    TAL_TIMESTAMP = 12,
    TAL_MONTH = 13,
    TAL_DATE = 14,
    TAL_DATETIME = 15,
    TAL_TIMESPAN = 16,
    TAL_MINUTE = 17,
    TAL_SECOND = 18,
    TAL_TIME = 19,
    TAL_ENUM = 20,      // q's enumerations: 8-byte positions into a domain named by word[1]
    TAL_STR = 21,       // the engine's own strings; a q string is TAL_CHARV
    TAL_PARTED = 32,    // + element type: a column kept as one segment per partition
    TAL_MAPCOMMON = 64, // the column that says which partition a row is in
    TAL_SEL = 96,
    TAL_INDEX = 97,
    TAL_TABLE = 98,
    TAL_DICT = 99,
    TAL_LAMBDA = 100,
    TAL_UNARY = 101,
    TAL_BINARY = 102,
    TAL_VARY = 103,
    TAL_LAZY = 104,
    TAL_QFN = 105,
    TAL_NULL = 126, // the untyped null, one static object
    TAL_ERROR = 127,
};

// Attribute bits. A bit means what is said here only on the kinds named: test the type first.
enum : uint8_t {
    TAL_ATTR_NOREF = 0x80,     // any value: not reference counted, never freed
    TAL_ATTR_HAS_NULLS = 0x40, // vectors: may hold nulls; without it there are none
    TAL_ATTR_SORTED = 0x20,    // vectors: items never descend
    TAL_ATTR_SLICE = 0x10,     // vectors, lists: a read-only window into the parent
    TAL_ATTR_INDEX = 0x08,     // vectors, lists: an index is attached; ask tal_vec_index
    TAL_ATTR_HNSW = 0x04,      // long atoms: the payload is a vector-search index
    TAL_ATTR_LINK = 0x04,      // int and long vectors: rows of the table that word[1] names
    TAL_ATTR_SYM_WIDTH = 0x03, // symbol vectors: log2 of the bytes of an id
};
enum : uint8_t { TAL_SYM_W8 = 0, TAL_SYM_W16 = 1, TAL_SYM_W32 = 2, TAL_SYM_W64 = 3 };

//  0               8               16 17 18 19 20      24              32
//  | word[0]       | word[1]       |m |a |t |u | r     | n             | data ...
//
// C code compiled against our own header reads the bytes from 16 on by these letters.
struct tal_t {
    union {
        uint64_t word[2];
        uint8_t bytes[16];
        struct {
            tal_t* parent; // slice: what it looks into, never itself a slice
            int64_t offset;
        };
        struct {
            tal_t* index; // vector with TAL_ATTR_INDEX
            tal_t* pool;  // string vector: a byte vector with the texts above 12 bytes
        };
        struct {
            tal_t* payload; // error: the text (a char vector) or the value that was raised
            int64_t kind;   // error: in its low byte q's kind of error, 0 for one of the engine's own
        };
    };
    uint8_t order; // low 6 bits: log2 of the block's bytes; top 2: memory mode
    uint8_t attrs;
    int8_t type;
    uint8_t spare;
    int32_t rc;
    union {
        int64_t len; // vectors, lists
        int64_t i64;
        double f64; // also of a 4-byte float atom
        int32_t i32;
        int16_t i16;
        uint8_t u8;
        char code[8]; // error: length byte, then its characters, of which an eighth lies behind
    };
};

static_assert(sizeof(tal_t) == 32);
static_assert(offsetof(tal_t, order) == 16 && offsetof(tal_t, attrs) == 17 && offsetof(tal_t, type) == 18 &&
              offsetof(tal_t, spare) == 19 && offsetof(tal_t, rc) == 20 && offsetof(tal_t, len) == 24);

extern tal_t __tal_null; // recognised by identity
extern tal_t __tal_oom;  // stands for every error that could not be allocated

enum : uint8_t { TAL_MMOD_HEAP = 0, TAL_MMOD_PIECES = 1, TAL_MMOD_MAPPED = 3 }; // pieces: ops/rows/pieces.h

inline uint8_t tal_order(const tal_t* v) { return v->order & 63; }
inline uint8_t tal_mmod(const tal_t* v) { return v->order >> 6; }

inline constexpr uint64_t tal_large_block = uint64_t{1} << 25; // from here on a value's pages move when it grows
#ifdef TAL_BLOCKS_FROM_MALLOC
inline uint64_t tal_block_gap(const tal_t*) { return 0; }
uint64_t tal_block_bytes(const tal_t* v);
#else
// A block is aligned to its size, or to 32 MiB where it is larger and has its header half a line behind the start. So the
// address of a value tells how far it has moved up in its block (tal_cut_front in mem/heap.h).
inline constexpr uint64_t tal_large_header = 64 - sizeof(tal_t);
inline uint64_t tal_block_gap(const tal_t* v) {
    const uint64_t size = uint64_t{1} << tal_order(v), at = reinterpret_cast<uintptr_t>(v);
    return __builtin_expect(size < tal_large_block, 1) ? at & (size - 1)
                                                       : (at & (tal_large_block - 1)) - tal_large_header;
}
// From the first item to the end of the block, or of the pages that a large value was given: it grows where it lies, but
// has to ask for more.
uint64_t tal_large_bytes(const tal_t* v);
inline uint64_t tal_block_bytes(const tal_t* v) {
    const uint64_t size = uint64_t{1} << tal_order(v);
    return __builtin_expect(size < tal_large_block, 1) ? size - sizeof(tal_t) - tal_block_gap(v) : tal_large_bytes(v);
}
#endif

// The header's middle in one word: one comparison tells whether a value lies on the heap, is held once and has none of some
// marks, and of what type it is.
inline uint64_t tal_middle(const tal_t* v) {
    uint64_t middle;
    __builtin_memcpy(&middle, &v->order, sizeof middle);
    return middle;
}
constexpr uint64_t tal_held_once = uint64_t{1} << 32, tal_middle_type = 0xff0000;
constexpr uint64_t tal_middle_without(int marks) { return 0xffffffff000000c0 | uint64_t(uint8_t(marks)) << 8; }

inline bool tal_is_error(const tal_t* v) { return v && v->type == TAL_ERROR; }
inline bool tal_is_null(const tal_t* v) { return v == &__tal_null; }
inline bool tal_is_atom(const tal_t* v) { return v->type < 0; }
inline bool tal_is_vector(const tal_t* v) { return v->type > 0 && v->type <= TAL_STR; }
// A vector or a list; it may be absent.
inline bool is_collection(const tal_t* v) { return v && uint8_t(v->type) <= TAL_STR; }
inline bool tal_is_slice(const tal_t* v) { return (v->attrs & TAL_ATTR_SLICE) && uint8_t(v->type) <= TAL_STR; }
inline bool tal_has_index(const tal_t* v) { return is_collection(v) && (v->attrs & TAL_ATTR_INDEX); }
inline bool tal_may_have_nulls(const tal_t* v) { return v->attrs & TAL_ATTR_HAS_NULLS; }

// Bytes of one element, also of a narrow symbol vector.
extern const uint8_t tal_type_sizes[22];
inline uint32_t tal_width(const tal_t* v) {
    return v->type == TAL_SYM ? 1u << (v->attrs & TAL_ATTR_SYM_WIDTH) : tal_type_sizes[v->type];
}

// The first element of a vector or list; a slice answers where it looks into its parent.
inline void* tal_raw_data(const tal_t* v) {
    if (__builtin_expect(tal_is_slice(v), 0)) {
        return reinterpret_cast<uint8_t*>(v->parent + 1) + v->offset * tal_width(v);
    }
    return const_cast<tal_t*>(v + 1);
}
template <class T>
T* tal_data(const tal_t* v) {
    return static_cast<T*>(tal_raw_data(v));
}
inline tal_t** tal_items(const tal_t* list) { return tal_data<tal_t*>(list); }

const char* tal_type_name(int8_t type);
