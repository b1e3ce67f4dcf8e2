// The expression is put together from the types on both sides. It goes by way of types that hold every value of both:
// numbers without their point, microseconds, UTC. What stands beside a value, such as the upper half of a wide number,
// takes the place of what the value alone would be. Lists are cast item by item, by a lambda for each level.
#include "qlang/io/duckdb/sql_cast.h"

#include <cstdlib>

namespace {

const std::string two_to_64 = "18446744073709551616";

std::string cast(const std::string& x, const std::string& type) { return "CAST(" + x + " AS " + type + ")"; }

bool is_whole(int id) {
    return (id >= DUCK_TINYINT && id <= DUCK_BIGINT) || (id >= DUCK_UTINYINT && id <= DUCK_UBIGINT) ||
           id == DUCK_HUGEINT || id == DUCK_UHUGEINT;
}

// The innermost type of lists: DECIMAL(18,2) of DECIMAL(18,2)[].
std::string leaf_text(const sql_type& type) {
    std::string text = type.text;
    for (int i = 0; i < type.map.depth; ++i) text.resize(text.rfind('['));
    return text;
}

// Its own, where the map knows it as another.
int leaf_id(const sql_type& type) {
    return leaf_text(type) == q_duckdb_type_name(DUCK_TIMESTAMP_TZ_NS) ? int(DUCK_TIMESTAMP_TZ_NS) : type.map.leaf->id;
}

// Where no value can be built, a cast that fails says why. DuckDB's own error() would not let TRY catch it.
std::string time_of(const std::string& micros) {
    return "CASE WHEN " + micros + " IS NULL THEN NULL WHEN " + micros + " = 86400000000 THEN TIME '24:00:00' WHEN " +
           micros + " BETWEEN 0 AND 86399999999 THEN CAST(make_timestamp(" + micros +
           ") AS TIME) ELSE CAST('count outside the TIME domain' AS TIME) END";
}

// Digits with a point before the last ones.
std::string decimal_of(const std::string& x, const std::string& type) {
    const size_t comma = type.find(',');
    const int scale = comma == type.npos ? 0 : atoi(type.c_str() + comma + 1);
    if (!scale) return cast(x, type);
    const std::string n = std::to_string(scale), digits = "abs(CAST(" + x + " AS HUGEINT))";
    const std::string padded = "lpad(" + cast(digits, "VARCHAR") + ", CAST(greatest(" + std::to_string(scale + 1) +
                               ", length(" + cast(digits, "VARCHAR") + ")) AS INTEGER), '0')";
    return cast("(CASE WHEN " + x + " < 0 THEN '-' ELSE '' END) || left(" + padded + ", length(" + padded + ") - " + n +
                    ") || '.' || right(" + padded + ", " + n + ")",
                type);
}

std::string flat(const std::string& x, int from, int to, const std::string& type) {
    if (to == DUCK_TIME_TZ) return cast(cast(flat(x, from, DUCK_TIME, "TIME"), "VARCHAR") + " || '+00:00:00'", type);
    if (from == DUCK_TIME_TZ && to != DUCK_VARCHAR) return flat(cast(x, "TIME"), DUCK_TIME, to, type);
    if (from == to && from != DUCK_DECIMAL) return x;
    if (from == DUCK_BIGINT && to == DUCK_TIME_NS)
        return "CAST(printf('%02d:%02d:%02d.%09d', " + x + " // 3600000000000, " + x + " // 60000000000 % 60, " + x +
               " // 1000000000 % 60, " + x + " % 1000000000) AS TIME_NS)";
    if (from == DUCK_TIME_NS && to == DUCK_BIGINT) return "epoch_ns(" + x + ")";
    if (from == DUCK_INTERVAL && to == DUCK_TIME) return time_of("epoch_us(" + x + ")");
    if (from == DUCK_INTERVAL && to == DUCK_BIGINT) return "(epoch_us(" + x + ") * 1000)";
    if (from == DUCK_TIME && to == DUCK_INTERVAL) return "to_microseconds(epoch_us(" + x + "))";
    if (from == DUCK_BIGINT && to == DUCK_INTERVAL) return "to_microseconds((" + x + ") // 1000)";
    if (is_whole(from) && to == DUCK_DECIMAL) return decimal_of(x, type);
    const auto is_float = [](int id) { return id == DUCK_DOUBLE || id == DUCK_FLOAT; };
    if ((is_float(from) && to == DUCK_DECIMAL) || (from == DUCK_DECIMAL && is_float(to)))
        return cast(cast(x, "VARCHAR"), type); // by the digits that both show; the way through powers of ten loses some
    if (from == DUCK_DECIMAL && is_whole(to)) return cast("replace(" + cast(x, "VARCHAR") + ", '.', '')", type);
    const auto is_coarse = [](int id) { return id == DUCK_TIMESTAMP_S || id == DUCK_TIMESTAMP_MS; };
    if ((from == DUCK_TIMESTAMP_NS && is_coarse(to)) || (is_coarse(from) && to == DUCK_TIMESTAMP_NS))
        return cast(cast(x, "TIMESTAMP"), type); // which DuckDB has no direct way for
    if (to == DUCK_TIMESTAMP_TZ && from != DUCK_VARCHAR)
        return "(" + cast(x, "TIMESTAMP") + " AT TIME ZONE 'UTC')"; // whatever the session's time zone is
    if (to == DUCK_TIMESTAMP_TZ_NS && from != DUCK_VARCHAR)
        return "(" + cast(x, "TIMESTAMP_NS") + " AT TIME ZONE 'UTC')";
    if ((from == DUCK_TIMESTAMP_TZ || from == DUCK_TIMESTAMP_TZ_NS) && to != DUCK_VARCHAR)
        return cast("(" + x + " AT TIME ZONE 'UTC')", type);
    return cast(x, type);
}

// 128 bits of two longs.
std::string wide(const std::string& low, const std::string& high, int to, const std::string& type) {
    const auto without_sign = [](const std::string& x) {
        return "(CAST(" + x + " AS HUGEINT) + CASE WHEN " + x + " < 0 THEN " + two_to_64 + "::HUGEINT ELSE 0 END)";
    };
    if (to == DUCK_UHUGEINT || to == DUCK_UBIGINT)
        return cast("(" + cast(without_sign(high), "UHUGEINT") + " * " + two_to_64 + "::UHUGEINT + " +
                        cast(without_sign(low), "UHUGEINT") + ")",
                    type);
    return flat("(" + cast(high, "HUGEINT") + " * " + two_to_64 + "::HUGEINT + " + without_sign(low) + ")",
                DUCK_HUGEINT, to, type);
}

// Of a value that its q type has no room for: as text, or in DuckDB's own count.
std::string raw_value(const std::string& raw, bool is_text, int to, const std::string& type) {
    if (is_text) return cast(raw, type);
    const auto micros = [&](const char* scale) { return "make_timestamp(" + raw + scale + ")"; };
    std::string value, word = "TIMESTAMP", most = "9223372036854775807";
    switch (to) {
    case DUCK_DATE:
        value = "(DATE '1970-01-01' + " + cast(raw, "INTEGER") + ")";
        word = "DATE", most = "2147483647";
        break;
    case DUCK_TIMESTAMP: value = micros(""); break;
    case DUCK_TIMESTAMP_S: value = cast(micros(" * 1000000::BIGINT"), type); break;
    case DUCK_TIMESTAMP_MS: value = cast(micros(" * 1000::BIGINT"), type); break;
    case DUCK_TIMESTAMP_NS: value = "make_timestamp_ns(" + raw + ")"; break;
    case DUCK_TIMESTAMP_TZ: value = "make_timestamptz(" + raw + ")", word = "TIMESTAMPTZ"; break;
    case DUCK_TIMESTAMP_TZ_NS:
        value = "(make_timestamp_ns(" + raw + ") AT TIME ZONE 'UTC')", word = "TIMESTAMPTZ_NS";
        break;
    case DUCK_INTERVAL: return "to_microseconds(" + raw + ")";
    case DUCK_TIME:
    case DUCK_TIME_TZ: return time_of(raw);
    default: return cast(raw, type);
    }
    return "CASE WHEN " + raw + " = " + most + " THEN " + cast(word + " 'infinity'", type) + " WHEN " + raw + " = -" +
           most + " THEN " + cast(word + " '-infinity'", type) + " ELSE " + value + " END";
}

std::string with_offset(const std::string& time, const std::string& offset) {
    const std::string a = "abs(" + offset + ")";
    const auto two = [](const std::string& x) { return "lpad(CAST(" + x + " AS VARCHAR),2,'0')"; };
    return "CASE WHEN " + time + " IS NOT NULL AND " + offset +
           " IS NULL THEN CAST('a wall time with no offset' AS TIME WITH TIME ZONE) ELSE CAST(CAST(" + time +
           " AS VARCHAR) || (CASE WHEN " + offset + " < 0 THEN '-' ELSE '+' END) || " + two(a + " // 3600") +
           " || ':' || " + two("(" + a + " // 60) % 60") + " || ':' || " + two(a + " % 60") +
           " AS TIME WITH TIME ZONE) END";
}

// A number keeps its value, and spans of time are what they mean.
std::string inserted(const std::string& x, const sql_type& from, const sql_type& to) {
    const int source = leaf_id(from), target = leaf_id(to);
    const std::string type = leaf_text(to);
    if (from.map.leaf->q_type == TAL_TIMESPAN && target != DUCK_BIGINT && target != DUCK_TIME_NS)
        return flat("to_microseconds(" + x + " // 1000)", DUCK_INTERVAL, target, type);
    if (source == DUCK_VARCHAR && target != DUCK_VARCHAR) return cast("nullif(" + x + ", '')", type);
    return from.map.leaf->q_type != TAL_TIMESPAN && is_whole(source) ? cast(x, type) : flat(x, source, target, type);
}

std::string leaf(const std::string& x, const sql_type& from, const sql_type& to, const sql_companions& beside) {
    const int source = leaf_id(from), target = leaf_id(to);
    const std::string type = leaf_text(to);
    if (!beside.hi.empty())
        return "CASE WHEN " + beside.hi + " IS NOT NULL THEN " + wide(x, beside.hi, target, type) + " WHEN " + x +
               " = (-9223372036854775807-1) THEN NULL ELSE " + flat(x, source, target, type) + " END";
    const bool has_offset = target == DUCK_TIME_TZ && !beside.tzoff.empty();
    std::string value = has_offset ? flat(x, source, DUCK_TIME, "TIME") : flat(x, source, target, type);
    if (!beside.raw.empty()) {
        const bool is_text = q_duckdb_codec_raw_is_text(*from.map.leaf);
        value = "CASE WHEN " + beside.raw + " IS NULL" + (is_text ? " OR " + beside.raw + " = ''" : "") + " THEN " +
                value + " ELSE " + raw_value(beside.raw, is_text, target, type) + " END";
    }
    return has_offset ? with_offset("(" + value + ")", beside.tzoff) : value;
}

} // namespace

failure sql_type_named(duck factory, std::string_view text, sql_type* out) {
    const duck_text name = text;
    duck_type type;
    if (failure why = duck_call(duckdb.factory_create_type_from_text, factory, &name, type.out())) return why;
    if (failure why = qd_type_text(factory, type, &out->text)) return why;
    out->map = {};
    return qd_map_read_logical(type, &out->map);
}

// f(item, beside it) for each item of lists in lists. Each level has variables of its own: the item, and where it stands
// in the lists beside this one.
static std::string each_item(const std::string& x, int depth, sql_companions beside, auto&& f) {
    std::string item = x, opened, closed;
    for (int i = 0; i < depth; ++i) {
        const std::string n = std::to_string(i);
        opened += "list_transform(" + item + ", lambda qdx" + n + ", qdi" + n + ": ";
        closed += ")";
        item = "qdx" + n;
        for (std::string* companion : {&beside.hi, &beside.raw, &beside.tzoff})
            if (!companion->empty()) *companion += "[qdi" + n + "]";
    }
    return opened + f(item, beside) + closed;
}
static bool is_plain(const sql_type& from, const sql_type& to) {
    return from.map.is_record() || to.map.is_record() || from.map.depth != to.map.depth;
}

std::string sql_cast(const std::string& x, const sql_type& from, const sql_type& to, const sql_companions& beside) {
    if (from.text == to.text && !beside.any()) return x;
    if (is_plain(from, to)) return cast(x, to.text);
    return each_item(x, from.map.depth, beside, [&](const std::string& item, const sql_companions& beside_item) {
        return leaf(item, from, to, beside_item);
    });
}

std::string sql_inserted(const std::string& x, const sql_type& from, const sql_type& to) {
    if (from.text == to.text) return x;
    if (is_plain(from, to)) return cast(x, to.text);
    return each_item(x, from.map.depth, {},
                     [&](const std::string& item, const sql_companions&) { return inserted(item, from, to); });
}
