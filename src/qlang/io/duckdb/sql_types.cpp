// A column's type is a map: its innermost values, a row of the table of types (read_values.cpp), and the lists and
// records around them. DuckDB's own description and the texts that the catalogue keeps are both read into such a map.
#include "qlang/io/duckdb/sql_types.h"

#include <algorithm>
#include <cctype>

#include "qlang/text/sql_text.h"
#include "qlang/values/error_kinds.h"
#include "vec/sym.h"
#include "vec/vec.h"

namespace {

// Several rows may share an id or a q type, so the order of QD_TYPES decides which one is found.
// Null when none matches.
template <class F>
const qd_type* first_type(F&& matches) {
    const qd_type* found = std::find_if(QD_TYPES, QD_TYPES + qd_types, matches);
    return found == QD_TYPES + qd_types ? nullptr : found;
}

// ---- parameters of a DuckDB type ----

int type_id(duck type) {
    // A missing type counts as DUCK_INVALID, so that a parameter that could not be read ends as a
    // type without mapping.
    int id = DUCK_INVALID;
    return type && duck_ask(duckdb.logical_type_get_id, type, &id) ? id : int(DUCK_INVALID);
}

int64_t parameters(duck type) {
    uint64_t n = 0;
    return duck_ask(duckdb.logical_type_get_param_count, type, &n) ? int64_t(n) : 0;
}

// Empty when there is no such parameter or it is not a type. The name is copied, and is set even
// in the second case.
duck_type type_parameter(duck type, int64_t i, std::string* name = nullptr) {
    duck_value value;
    duck_text text{};
    duck_type found;
    if (!duck_ask(duckdb.logical_type_get_param, type, uint64_t(i), &text, value.out())) return found;
    if (name) *name = std::string_view(text);
    if (!duck_ask(duckdb.value_get_type, value, found.out())) found.reset();
    return found;
}

// Asked for as a utinyint first and as a bigint after that; -1 when it is neither.
int64_t number_parameter(duck type, int64_t i) {
    duck_value value;
    duck_text text{};
    uint8_t small = 0;
    int64_t number = -1;
    if (!duck_ask(duckdb.logical_type_get_param, type, uint64_t(i), &text, value.out())) return -1;
    if (duck_ask(duckdb.value_get_utinyint, value, &small)) return small;
    return duck_ask(duckdb.value_get_bigint, value, &number) ? number : -1;
}

int64_t word_parameter(duck type, int64_t i) {
    duck_value value;
    duck_text name{}, text{};
    if (!duck_ask(duckdb.logical_type_get_param, type, uint64_t(i), &name, value.out())) return 0;
    return duck_ask(duckdb.value_get_varchar, value, &text) ? tal_sym_intern(text) : 0;
}

// Calls qd_map_read_logical() for each field, which comes back here for records within records. A
// MAP is taken as a record of two fields, its key and its value.
failure read_fields(duck type, qd_map* map) {
    const bool pairs = map->leaf->id == DUCK_MAP;
    const int64_t n = pairs ? 2 : parameters(type);
    if (n < 1) return q_duckdb_fail(std::string(map->leaf->sql) + " has no mapping");
    for (int64_t i = 0; i < n; ++i) {
        qd_field field;
        const duck_type inner = type_parameter(type, i, &field.name);
        if (field.name.empty() && pairs) field.name = i ? "value" : "key";
        if (failure problem = qd_map_read_logical(inner, &field.map)) return problem;
        // So a MAP's row is a dictionary with names for keys.
        if (pairs && !i && !field.map.depth && field.map.leaf->id == DUCK_VARCHAR)
            field.map.leaf = qd_type_holding(TAL_SYM);
        map->fields.push_back(std::move(field));
    }
    return {};
}

} // namespace

// The row that DuckDB's type alone leads to. Rows that do not read are reached by other ways, such
// as their name or q type.
const qd_type* qd_type_reading(int id) {
    return first_type([&](const qd_type& t) { return t.id == id && t.reads; });
}
const qd_type* qd_type_holding(int8_t q_type) {
    return first_type([&](const qd_type& t) { return t.q_type == q_type; });
}

// Never null, so that messages can be built from it. sql_cast.cpp compares type texts with the
// name for DUCK_TIMESTAMP_TZ_NS, which therefore has to match DuckDB's spelling.
const char* q_duckdb_type_name(int id) {
    if (const qd_type* known = first_type([&](const qd_type& t) { return t.id == id; })) return known->sql;
    switch (id) {
    case DUCK_INVALID: return "INVALID";
    case DUCK_LIST: return "LIST";
    case DUCK_ARRAY: return "ARRAY";
    case 3: return "ANY";
    case DUCK_TIMESTAMP_TZ_NS: return "TIMESTAMPTZ_NS";
    case DUCK_GEOMETRY: return "GEOMETRY";
    case DUCK_VARIANT: return "VARIANT";
    default: return "?";
    }
}

// The map has to come in empty, since depth, words and fields are added to what is there. Lists
// are peeled off from the outside, then the leaf is looked up, then its parameters or fields are
// read.
failure qd_map_read_logical(duck type, qd_map* map) {
    duck_type inner;
    int id = type_id(type);
    for (; (id == DUCK_LIST || id == DUCK_ARRAY) && map->depth < qd_deepest; id = type_id(type)) {
        // INTEGER[3][] is a list of arrays: sizes become 0 and 3, depth 2, and INTEGER is left as
        // the leaf. A 0 stands for any length.
        map->sizes[map->depth++] = id == DUCK_ARRAY ? number_parameter(type, 1) : 0;
        // inner owns what type points to. The parameter is fetched from the old type before the
        // assignment releases that one.
        inner = type_parameter(type, 0);
        type = inner;
    }
    map->is_shown = id == DUCK_VARIANT || id == DUCK_GEOMETRY;
    map->leaf = qd_type_reading(map->is_shown                ? int(DUCK_VARCHAR)
                                : id == DUCK_TIMESTAMP_TZ_NS ? int(DUCK_TIMESTAMP_NS)
                                                             : id);
    if (!map->leaf) return q_duckdb_fail(std::string(q_duckdb_type_name(id)) + " has no mapping");
    if (id == DUCK_UTINYINT && map->depth) return q_duckdb_fail("utinyint list: no q carrier distinct from BLOB");
    if (id == DUCK_DECIMAL) {
        map->digits = number_parameter(type, 0);
        map->scale = number_parameter(type, 1);
        // This needs the float row to stand right behind the first DECIMAL row in QD_TYPES.
        // DECIMAL(18,0) stays on the first, DECIMAL(18,2) moves on, and qd_keep_digits() goes
        // back.
        if (map->scale > 0) ++map->leaf; // the row that reads it as a float
    }
    // Words keep DuckDB's order, so a word's place in the vector is its place in the ENUM.
    if (id == DUCK_ENUM)
        for (int64_t i = 0, n = parameters(type); i < n; ++i) map->words.push_back(uint32_t(word_parameter(type, i)));
    return map->is_record() ? read_fields(type, map) : failure();
}

// DuckDB has the type wrapped in a value and gives that value's text, so the spelling is its own.
failure qd_type_text(duck factory, duck type, std::string* text) {
    duck_value value;
    if (failure why = duck_call(duckdb.value_create_type, factory, type, value.out())) return why;
    return duck_value_text(value, text);
}

// Of a record's fields, which are like "name" int64,"other" list(symbol)
static bool parse_fields(std::string_view text, qd_map* map) {
    while (!text.empty()) {
        qd_field field;
        size_t at = 1;
        if (text[0] != '"') return false;
        // A doubled quote is one quote of the name: "a""b" gives a"b. A single one ends it.
        for (; at < text.size() && (text[at] != '"' || text.substr(at, 2) == "\"\""); ++at) {
            field.name += text[at];
            if (text[at] == '"') ++at;
        }
        const size_t start = at + 2; // behind the quote and a blank
        int open = 0;
        bool quoted = false;
        // The type goes up to the next comma outside parentheses and quotes, so the fields of an
        // inner record stay together. A doubled quote switches twice and changes nothing.
        for (at = start; at < text.size() && (open || quoted || text[at] != ','); ++at) {
            if (text[at] == '"') quoted = !quoted;
            else if (!quoted) open += (text[at] == '(') - (text[at] == ')');
        }
        // The length is checked first, because substr() throws for a start behind the end, as
        // after a name whose quote is never closed.
        if (start >= text.size() || !q_duckdb_codec_parse_logical(text.substr(start, at - start), &field.map))
            return false;
        map->fields.push_back(std::move(field));
        // At the last field there is no comma to skip.
        text.remove_prefix(std::min(at + 1, text.size()));
    }
    return true;
}

// Reads what q_duckdb_codec_logical_name() writes. The map is reset first, and after false it may
// be filled in part.
bool q_duckdb_codec_parse_logical(std::string_view name, qd_map* map) {
    constexpr size_t longest = 1 << 16; // which keeps records in records within the stack
    *map = {};
    if (name.size() > longest) return false;
    // "list(symbol)" has 12 characters; the 6 from the fifth on are "symbol". More than 6 are
    // required so that something is left between the parentheses.
    while (map->depth < qd_deepest && name.size() > 6 && name.starts_with("list(") && name.ends_with(")")) {
        name = name.substr(5, name.size() - 6);
        ++map->depth;
    }
    std::string_view fields;
    if (const size_t at = name.find('('); at != name.npos && name.ends_with(")")) {
        fields = name.substr(at + 1, name.size() - at - 2);
        name = name.substr(0, at);
    }
    if (name == "enum") name = "symbol";
    map->leaf = first_type([&](const qd_type& t) { return t.name == name; });
    // A record may come without fields, as it is written when DuckDB's own types say enough.
    // Fields on anything but a record are refused.
    return map->leaf && (fields.empty() || (map->is_record() && parse_fields(fields, map)));
}

// Whether a record has fields that only q tells apart. A MAP's keys are symbols anyway.
static bool has_own_types(const qd_map& map) {
    // A field whose row does not read could not be found again from DuckDB's type, so its q type
    // has to be written down. Inner records are searched too.
    return std::any_of(map.fields.begin(), map.fields.end(), [&](const qd_field& field) {
        const bool is_key = map.leaf->id == DUCK_MAP && &field == map.fields.data();
        return field.map.is_record() ? has_own_types(field.map) : !field.map.leaf->reads && !is_key;
    });
}

// Fields are written only where has_own_types() asks for them. parse_fields() expects just this
// form: a quoted name, one blank, the type, and no blank behind the comma. Sizes of arrays are not
// kept.
std::string q_duckdb_codec_logical_name(const qd_map& map) {
    std::string name(map.leaf->name);
    if (has_own_types(map)) {
        for (const qd_field& field : map.fields)
            name += (&field == map.fields.data() ? "(" : ",") + sql_name(field.name) + " " +
                    q_duckdb_codec_logical_name(field.map);
        name += ")";
    }
    for (int i = 0; i < map.depth; ++i) name = "list(" + name + ")";
    return name;
}

// Takes back the step to the float row that qd_map_read_logical() makes for a DECIMAL with a
// scale. Other types stay as they are.
void qd_keep_digits(qd_map* map) {
    if (map->leaf->id == DUCK_DECIMAL) map->leaf = qd_type_reading(DUCK_DECIMAL);
}

// Brings the q types that were kept into a map read from DuckDB. Where the two do not fit
// together, the map stays as DuckDB describes it.
void qd_refine_map(qd_map* map, const qd_map& kept) {
    if (kept.depth != map->depth) return;
    // Before the ids are compared, because the kept type may be a plain long, whose id is not that
    // of a DECIMAL.
    if (map->leaf->id == DUCK_DECIMAL && kept.leaf->q_type == TAL_I64) qd_keep_digits(map); // which is what q had there
    if (kept.leaf->id != map->leaf->id) return;
    if (!map->is_record()) map->leaf = kept.leaf;
    // Fields are matched by place, and by name as well except in a TUPLE. Those without a partner
    // keep their types.
    for (size_t i = 0; i < map->fields.size() && i < kept.fields.size(); ++i)
        if (map->fields[i].name == kept.fields[i].name || map->leaf->id == DUCK_TUPLE) // which has no names
            qd_refine_map(&map->fields[i].map, kept.fields[i].map);
}

// ---- companions --------------------------------------------------------------------------------

bool q_duckdb_codec_raw_is_text(const qd_type& leaf) { return leaf.q_type == TAL_I64 || leaf.q_type == TAL_TIMESPAN; }

// Whether its column has no null of its own.
static bool qd_cm_nullless(const qd_map& map) {
    // A column of lists has no null whatever its items are, hence the depth in the default case.
    switch (map.leaf->q_type) {
    case TAL_LIST:
    case TAL_B8:
    case TAL_U8:
    case TAL_CHARV:
    case TAL_SYM:
    case TAL_ENUM:
    case TAL_STR: return true;
    default: return map.depth > 0;
    }
}

// The companion that a value of this type may need; -1 for none.
static int qd_leaf_co_kind(const qd_type& leaf) {
    // Ids are decided first and q types only after that, so a type listed here never gets to the
    // rules below. A DECIMAL needs an upper half only when it is held as a long, not as a float.
    switch (leaf.id) {
    case DUCK_DECIMAL: return leaf.q_type == TAL_I64 ? int(QD_HI) : -1;
    case DUCK_UBIGINT:
    case DUCK_HUGEINT:
    case DUCK_UHUGEINT: return QD_HI;
    case DUCK_BIGNUM: return QD_RAW;
    case DUCK_TINYINT:
    case DUCK_USMALLINT:
    case DUCK_UINTEGER:
    case DUCK_TIME_NS:
    case DUCK_NULL: return -1;
    }
    if (leaf.q_type == TAL_TIMESTAMP || leaf.q_type == TAL_DATE || leaf.q_type == TAL_TIME) return QD_RAW;
    if (leaf.id == DUCK_INTERVAL && leaf.q_type == TAL_TIMESPAN) return QD_RAW;
    // The leaf is asked about by itself, at depth 0. A leaf without a null gets no flag here;
    // "isnull" covers it.
    return qd_cm_nullless({.leaf = &leaf}) ? -1 : int(QD_NOTNULL);
}

// The kinds a column may have beside it. A list whose items have a null of their own can get two:
// "isnull" for its rows and the leaf's kind for its items.
std::vector<std::string_view> q_duckdb_codec_companions_of(const qd_map& map) {
    if (map.is_record()) return {"isnull"};
    std::vector<std::string_view> kinds;
    if (qd_cm_nullless(map)) kinds.push_back("isnull");
    const int kind = qd_leaf_co_kind(*map.leaf);
    if (kind >= 0) kinds.push_back(QD_CO_NAMES[kind]);
    // Decided before "tzoff" is added, which does not count here.
    if (kinds.empty()) kinds.push_back("none");
    if (map.leaf->id == DUCK_TIMESTAMP_TZ || map.leaf->id == DUCK_TIME_TZ) kinds.push_back("tzoff");
    return kinds;
}

// The parent is a view into name and is set only when a suffix matches, so name has to outlive it.
int qd_companion_of(std::string_view name, std::string_view* parent) {
    for (int kind = 0; kind < qd_companions; ++kind) {
        const std::string suffix = std::string(qd_companion_infix) + std::string(QD_CO_NAMES[kind]);
        if (!name.ends_with(suffix)) continue;
        *parent = name.substr(0, name.size() - suffix.size());
        return kind;
    }
    return -1;
}

// The kind has to be a real one: -1 would equal the -1 of a leaf that needs no companion.
bool qd_co_admissible(const qd_map& parent, int kind) {
    const int id = parent.leaf->id;
    if (kind == QD_ISNULL) return qd_cm_nullless(parent);
    if (kind == QD_TZOFF) return id == DUCK_TIMESTAMP_TZ || id == DUCK_TIME_TZ;
    return qd_leaf_co_kind(*parent.leaf) == kind;
}

// Raw values are text beside longs and timespans; elsewhere the kind alone decides.
int8_t qd_companion_type(const qd_type& parent, int kind) {
    return kind == QD_RAW && q_duckdb_codec_raw_is_text(parent) ? int8_t(TAL_STR) : QD_CO_TYPES[kind];
}

// Takes the wanted type, not the one found. fold() puts the companion's name in front.
const char* qd_companion_refusal(int8_t type) {
    switch (type) {
    case TAL_B8: return "not a boolean column";
    case TAL_I32: return "is no int column mirroring its parent";
    case TAL_STR: return "not a text column";
    default: return "not a long column";
    }
}

// Compares lengths, never values. At depth 1, lists of 2 and 1 items match others of 2 and 1, but
// not of 1 and 2, although both have two rows and three items. At depth 0 the row count is enough.
bool qd_mirrors(const tal_t* column, const tal_t* companion, int depth) {
    if (column->len != companion->len) return false;
    if (!depth) return true;
    for (int64_t i = 0; i < column->len; ++i)
        if (companion->type != TAL_LIST || !qd_mirrors(tal_items(column)[i], tal_items(companion)[i], depth - 1))
            return false;
    return true;
}
