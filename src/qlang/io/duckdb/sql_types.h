// Which q type holds the values of which DuckDB type, and what the types are called on both sides.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qlang/io/duckdb/api.h"

// DuckDB's numbers of its types, as far as code needs them by name.
enum duck_id : int {
    DUCK_INVALID = 0,
    DUCK_NULL = 1,
    DUCK_BOOLEAN = 10,
    DUCK_TINYINT = 11,
    DUCK_SMALLINT = 12,
    DUCK_INTEGER = 13,
    DUCK_BIGINT = 14,
    DUCK_DATE = 15,
    DUCK_TIME = 16,
    DUCK_TIMESTAMP_S = 17,
    DUCK_TIMESTAMP_MS = 18,
    DUCK_TIMESTAMP = 19,
    DUCK_TIMESTAMP_NS = 20,
    DUCK_DECIMAL = 21,
    DUCK_FLOAT = 22,
    DUCK_DOUBLE = 23,
    DUCK_VARCHAR = 25,
    DUCK_BLOB = 26,
    DUCK_INTERVAL = 27,
    DUCK_UTINYINT = 28,
    DUCK_USMALLINT = 29,
    DUCK_UINTEGER = 30,
    DUCK_UBIGINT = 31,
    DUCK_TIMESTAMP_TZ = 32,
    DUCK_TIMESTAMP_TZ_NS = 33,
    DUCK_TIME_TZ = 34,
    DUCK_TIME_NS = 35,
    DUCK_BIT = 36,
    DUCK_BIGNUM = 39,
    DUCK_UHUGEINT = 49,
    DUCK_HUGEINT = 50,
    DUCK_UUID = 54,
    DUCK_GEOMETRY = 60,
    DUCK_STRUCT = 100,
    DUCK_LIST = 101,
    DUCK_MAP = 102,
    DUCK_ENUM = 104,
    DUCK_UNION = 107,
    DUCK_ARRAY = 108,
    DUCK_VARIANT = 109,
    DUCK_TUPLE = 110,
};

class qd_reader;

// A value that is no list. Of several rows with one DuckDB type the one that `reads` is taken for results; the others
// are for columns that are known to hold such values. A DECIMAL with digits behind its point reads as the second one.
struct qd_type {
    int8_t q_type; // of the column that holds them; 0 a list, TAL_STR strings, TAL_NULL none
    int id;        // DuckDB's
    const char* sql;
    std::string_view name;
    char meta; // the letter that `meta` shows
    bool reads;
    failure (qd_reader::*read)(duck vector, const duck_view& view,
                               int64_t n); // appends n such values (read_values.cpp)
};
inline constexpr int qd_types = 45;
extern const qd_type QD_TYPES[qd_types];
const qd_type* qd_type_reading(int id); // null for a type that q has nothing for
const qd_type* qd_type_holding(int8_t q_type);
const char* q_duckdb_type_name(int id);

inline constexpr int qd_deepest = 8; // lists in lists

// The type of a column: its innermost values, records among them, and how many lists are around them.
struct qd_field;
struct qd_map {
    const qd_type* leaf = nullptr;
    std::vector<qd_field> fields; // of a record: STRUCT, MAP, UNION, TUPLE
    int depth = 0;

    // Of a column that is read:
    int64_t sizes[qd_deepest] = {}; // of an ARRAY, from the outermost level; 0 for a LIST
    int64_t digits = 0, scale = 0;  // of a DECIMAL: all of them, and those behind the point
    bool is_shown = false;          // its values have no form in q but the text that DuckDB shows
    std::vector<uint32_t> words;    // symbols, of an ENUM

    bool is_record() const {
        return leaf &&
               (leaf->id == DUCK_STRUCT || leaf->id == DUCK_MAP || leaf->id == DUCK_UNION || leaf->id == DUCK_TUPLE);
    }
};
struct qd_field {
    std::string name;
    qd_map map;
};

// The map of a DuckDB type. It fails with a text that says what has no meaning in q.
failure qd_map_read_logical(duck type, qd_map* map);

failure qd_type_text(duck factory, duck type, std::string* text); // as SQL has it

bool q_duckdb_codec_parse_logical(std::string_view name, qd_map* map); // "list(int64)"
std::string q_duckdb_codec_logical_name(const qd_map& map);
void qd_keep_digits(qd_map* map);                    // of a DECIMAL: the whole number that they are without their point
void qd_refine_map(qd_map* map, const qd_map& kept); // a map that was read, by what q had there

// ---- companions: columns beside a column, for what its own items cannot say ----

enum qd_companion : int { QD_ISNULL, QD_NOTNULL, QD_RAW, QD_HI, QD_TZOFF };
inline constexpr int qd_companions = 5;
inline constexpr std::string_view QD_CO_NAMES[qd_companions] = {"isnull", "notnull", "raw", "hi", "tzoff"};
inline constexpr int8_t QD_CO_TYPES[qd_companions] = {TAL_B8, TAL_B8, TAL_I64, TAL_I64, TAL_I32}; // of most columns
inline constexpr std::string_view qd_companion_infix = "_q_";

bool q_duckdb_codec_raw_is_text(const qd_type& leaf);
std::vector<std::string_view> q_duckdb_codec_companions_of(const qd_map& map);
int qd_companion_of(std::string_view name, std::string_view* parent); // `v_q_hi` is the hi of v; -1 for another name
bool qd_co_admissible(const qd_map& parent, int kind);
int8_t qd_companion_type(const qd_type& parent, int kind);
const char* qd_companion_refusal(int8_t type);                           // of one whose items have another type
bool qd_mirrors(const tal_t* column, const tal_t* companion, int depth); // an item for each, lists in lists included
