// The cast of the engine language: to a type by its name, also from and to text, dictionaries and tables.
// Numbers and times go through the kernel of ops/items/cast.h; what it does not know is taken atom by atom.
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdlib>

#include "lang/format.h"
#include "lang/values.h"
#include "ops/items/cast.h"
#include "ops/items/kernels.h"
#include "ops/rows/fill.h"
#include "runtime/ascii.h"
#include "runtime/calendar.h"
#include "runtime/interrupt.h"
#include "runtime/numbers.h"
#include "vec/str.h"
#include "vec/sym.h"

namespace {

// The type is that of a vector; an atom has the same number negated.
struct target_name {
    std::string_view name;
    int8_t type;
};
// Names must be in capitals, because target_of raises only the letters of the word it is given.
// Two names may share a type, as BOOL and B8 do.
constexpr target_name targets[] = {
    {"I64", TAL_I64},       {"I32", TAL_I32},           {"I16", TAL_I16},
    {"U8", TAL_U8},         {"F64", TAL_F64},           {"BOOL", TAL_B8},
    {"B8", TAL_B8},         {"STR", TAL_STR},           {"SYMBOL", TAL_SYM},
    {"SYM", TAL_SYM},       {"DATETIME", TAL_DATETIME}, {"MONTH", TAL_MONTH},
    {"DATE", TAL_DATE},     {"TIME", TAL_TIME},         {"MINUTE", TAL_MINUTE},
    {"SECOND", TAL_SECOND}, {"TIMESPAN", TAL_TIMESPAN}, {"TIMESTAMP", TAL_TIMESTAMP},
    {"GUID", TAL_GUID},     {"DICT", TAL_DICT},         {"TABLE", TAL_TABLE},
};
// Compares without regard to case and over the whole length, so "i64" finds I64 and "i6" finds
// nothing. The answer 0 means no such name, which cast_to turns into an error.
int8_t target_of(std::string_view name) {
    auto same = [](char a, char b) { return (a >= 'a' && a <= 'z' ? a - 32 : a) == b; };
    for (const target_name& t : targets) {
        if (std::equal(name.begin(), name.end(), t.name.begin(), t.name.end(), same)) return t.type;
    }
    return 0;
}

std::string lower(int8_t type) { return tal_type_name(type <= TAL_STR ? int8_t(-type) : type); }
ref refuse(const tal_t* x, int8_t type) {
    const std::string to = in_lower_case(lower(type));
    return tal_error("type", "as: cannot cast %s to %s", type_name(x), to.c_str());
}

// ---- from text --------------------------------------------------------------------------------------------

// Reads whole numbers and the marks between them, as far as the text goes along.
class reader {
    // The text is not owned and must outlive the reader. A copy of a reader is a bookmark: it can
    // run ahead while the first one stays.
    const char *at, *end;

public:
    explicit reader(std::string_view s) : at(s.data()), end(s.data() + s.size()) {}
    bool done() const { return at == end; }
    // The end reads as a zero character, so callers can compare without asking done() first.
    char peek() const { return done() ? '\0' : *at; }
    bool take(char c) { return peek() == c && (++at, true); }
    bool number(int64_t* out, int most = 9) { // digits, at most so many
        const char* last = std::min(end, at + most);
        auto [next, error] = std::from_chars(at, last, *out);
        // from_chars would accept a minus sign, which is a mark between numbers here. The error is
        // tested first, as at the end of the text there is no *at to read.
        if (error != std::errc() || *at == '-' || next == at) return false;
        at = next;
        return true;
    }
    int64_t fraction(int digits) { // of a second: .5 is 500 thousandths
        int64_t value = 0;
        // Missing places count as zeros, which keeps the scale: with 9 digits, .25 gives
        // 250000000. Digits beyond the ninth are skipped below and do not round.
        for (int i = 0; i < digits; ++i) value = value * 10 + (isdigit(uint8_t(peek())) ? *at++ - '0' : 0);
        while (isdigit(uint8_t(peek()))) ++at;
        return value;
    }
};

// May leave `in` in the middle of the text when it fails, so whoever wants a second try needs a
// fresh reader.
bool read_date(reader& in, char mark, int64_t* day) {
    int64_t y, m, d;
    if (!in.number(&y) || !in.take(mark) || !in.number(&m) || !in.take(mark) || !in.number(&d)) return false;
    // days_from_civil gets a real month only; a day past the end of the month is carried over
    // below.
    if (m < 1 || m > 12) return false;
    *day = days_from_civil(y, int(m), 1) + d - 1; // the 31st of a shorter month is a day of the next one
    return true;
}

// HH:MM[:SS[.fraction]] in nanoseconds; at least so many fields.
bool read_clock(reader& in, int least, int64_t* ns) {
    // Fields that are not written count as zero: "09:30" reads two of them and gives 34200
    // seconds.
    int64_t field[3] = {};
    int fields = 0;
    while (fields < 3 && in.number(&field[fields])) {
        ++fields;
        if (!in.take(':')) break;
    }
    // On this way out *ns is not written, so a caller that ignores the answer must have set it
    // before.
    if (fields < least) return false;
    *ns = field[0] * ns_per_hour + field[1] * ns_per_minute + field[2] * ns_per_second;
    if (in.take('.')) *ns += in.fraction(9);
    return true;
}

ref read_timestamp(std::string_view s) {
    if (s.size() < 10)
        return tal_error("domain", "as: cannot parse str as timestamp, too short, got %lld chars", (long long)s.size());
    reader in(s);
    int64_t day = 0, ns = 0;
    // The try with dashes runs on its own reader and replaces `in` only on success; the try with
    // dots thus starts from the first character again.
    if (reader dashes(s); read_date(dashes, '-', &day)) in = dashes;
    else if (!read_date(in, '.', &day))
        return tal_error("domain", "as: cannot parse str as timestamp, expected YYYY-MM-DD or YYYY.MM.DD");
    // The clock may be missing or partial, as no field is required; ns then stays 0 or counts what
    // was there.
    if (in.take(' ') || in.take('D') || in.take('T')) read_clock(in, 0, &ns);
    if (bool west = in.peek() == '-'; west || in.peek() == '+') {
        in.take(in.peek());
        int64_t hours = 0, minutes = 0;
        // Two digits at most, so that +0530 is read as 05 and 30 just like +05:30.
        in.number(&hours, 2);
        in.take(':');
        in.number(&minutes, 2);
        // An offset east of UTC is taken away and one west is added. 01:00+02:00 leaves ns at
        // minus one hour, which is 23:00 of the day before, so ns may be negative here.
        ns += (west ? 1 : -1) * (hours * 60 + minutes) * ns_per_minute;
    }
    return tal_timestamp(timestamp_or_infinity(day, ns));
}

ref read_guid(std::string_view s) {
    if (s.size() < 36)
        return tal_error("domain", "as: cannot parse str as guid, expected 36 chars, got %lld", (long long)s.size());
    uint8_t bytes[16];
    // Only the first 36 characters count; longer text is accepted and its rest is not looked at.
    if (!tal_parse_guid(s.data(), 36, bytes)) return tal_error("domain", "as: cannot parse str as guid");
    return tal_guid(bytes);
}

// An empty ref means that text has no cast to this type, and cast_atom makes the refusal of it.
// Text that cannot be read gives an error with its own message.
ref parse(int8_t type, std::string_view s) {
    // Cut at the first zero character, and ended by one for strtoll and strtod. Booleans and
    // symbols below use the whole of s instead.
    std::string text(s.substr(0, s.find('\0')));
    const char* start = text.c_str();
    char* end;
    switch (type) {
    case TAL_I64:
    case TAL_I32:
    case TAL_I16:
    case TAL_U8: {
        int64_t v = strtoll(start, &end, 10);
        // Only text without a leading number fails: "12abc" is 12.
        if (end == start) return tal_error("domain", "as: cannot parse str as %s", lower(type).c_str());
        // Too large a number stops at the limit instead of wrapping: "3000000000" as I32 is
        // 2147483647.
        if (type != TAL_I64) v = std::clamp<int64_t>(v, INT32_MIN, INT32_MAX);
        return with_type(type, [&]<class T>(type_tag<T>) -> ref {
            // with_type needs this body to compile for guids too, whose items are not made from an
            // integer. The cases above never lead here.
            if constexpr (T::cls == type_class::guid) return {};
            else return make_atom<T>(typename T::item(v));
        });
    }
    case TAL_F64: {
        double v = strtod(start, &end);
        if (end == start) return tal_error("domain", "as: cannot parse str as f64");
        // strtod also reads "nan"; such a value, unequal to itself, becomes the null of F64.
        return tal_f64(v == v ? v : type_row<TAL_F64>::null());
    }
    // Any text with a character in it is true, "false" and "0" included.
    case TAL_B8: return tal_bool(!s.empty());
    case TAL_SYM: return tal_sym(tal_sym_intern(s));
    case TAL_DATE: {
        int64_t day;
        reader in(text);
        if (!read_date(in, '.', &day)) return tal_error("domain", "as: cannot parse str as date, expected YYYY.MM.DD");
        return tal_date(day);
    }
    case TAL_TIME: {
        int64_t ns;
        reader in(text);
        // Taken here because reader::number refuses a sign. It holds for the whole time: "-01:30"
        // is -5400000 milliseconds.
        const bool negative = in.take('-'); // as it is written
        if (!read_clock(in, 2, &ns))
            return tal_error("domain", "as: cannot parse str as time, expected HH:MM:SS[.mmm]");
        // Times count milliseconds, so finer digits are dropped: 1.2345 seconds are 1234.
        return tal_time((negative ? -ns : ns) / 1'000'000);
    }
    case TAL_TIMESTAMP: return read_timestamp(text);
    case TAL_GUID: return read_guid(text);
    default: return {};
    }
}

// ---- to text ----------------------------------------------------------------------------------------------

std::string plain_text(const tal_t* x, const char* real) {
    char digits[64];
    switch (-x->type) {
    case TAL_SYM: return std::string(tal_sym_text(x->i64));
    case TAL_STR: return std::string(string_of(x));
    // `real` is the printf format: 0.1 is "0.1" with %g but "0.10000000000000001" with %.17g. The
    // comparison turns minus zero into plain zero, so no "-0" is written.
    case TAL_F64: snprintf(digits, sizeof digits, real, x->f64 == 0 ? 0 : x->f64); return digits;
    default: return format_value(x, fmt_mode::source);
    }
}

ref to_symbol(const tal_t* x) {
    switch (-x->type) {
    case TAL_B8:
    case TAL_U8:
    // These become symbols by their number: the character a gives 97, and true gives 1.
    case TAL_CHARV: return tal_sym(tal_sym_intern(std::to_string(x->u8)));
    case TAL_F32: return tal_sym(tal_sym_intern(std::to_string(float_to_int<type_row<TAL_I64>>(x->f64))));
    default: return tal_sym(tal_sym_intern(plain_text(x, "%.17g")));
    }
}

ref cast_atom(int8_t type, tal_t* x) {
    // Nulls go first, so a null of any type becomes the null of the target and is never parsed or
    // printed.
    if (is_null_value(x)) return tal_typed_null(-type);
    if (x->type == -type) return share(x);
    if (type == TAL_STR) return tal_str(plain_text(x, "%g"));
    if (x->type == -TAL_STR) {
        ref parsed = parse(type, string_of(x));
        // An error from parse is answered as it is, since it says what was expected; only the
        // empty ref becomes a refusal.
        return parsed ? std::move(parsed) : refuse(x, type);
    }
    if (type == TAL_SYM) return x->type == -TAL_DATETIME ? refuse(x, type) : to_symbol(x);
    ref out = cast_items(type, x, cast_rule::cut);
    return out.failed() ? refuse(x, type) : std::move(out);
}

// Functions have a text and no other cast.
bool stands_alone(int8_t type, const tal_t* x) {
    return tal_is_null(x) || tal_is_atom(x) || (type == TAL_STR && x->type >= TAL_LAMBDA);
}

// ---- collections ------------------------------------------------------------------------------------------

ref cast_each(int8_t type, tal_t* x) {
    ref out = tal_column_new(type, x->len);
    // The column has room for all items but starts with length 0, which grows with each item, so
    // an early end never leaves unwritten items within the length.
    if (!out.failed()) out->len = 0;
    for (int64_t i = 0; i < x->len && !out.failed(); ++i) {
        // Asks once in 65536 items, which keeps the question cheap; shorter collections are never
        // interrupted here.
        if ((i & 65535) == 65535 && tal_interrupted()) return tal_error("cancel", nullptr);
        ref item = collection_elem(x, i);
        if (item.failed()) return item;
        // Collections inside the list are refused; the cast goes one level deep.
        if (!stands_alone(type, item)) return refuse(item, type);
        ref cast = cast_atom(type, item);
        if (cast.failed()) return cast;
        if (type == TAL_STR) {
            out = tal_str_vec_append(std::move(out), string_of(cast));
        } else {
            out->len = i + 1;
            if (!store_typed_elem(out, i, cast)) return refuse(item, type);
        }
    }
    return out;
}

ref to_table(tal_t* dict) {
    tal_t *keys = tal_dict_keys(dict), *values = tal_dict_vals(dict);
    if (keys->type != TAL_SYM || values->type != TAL_LIST) {
        return tal_error("type", "as: cannot cast dict to table, keys must be sym and values must be list");
    }
    ref table = tal_table_new(keys->len);
    for (int64_t i = 0; i < keys->len && !table.failed(); ++i) {
        // Each column is measured against the first, which was itself checked when i was 0. A
        // dictionary without entries never gets here and gives a table without columns.
        tal_t *column = tal_list_get(values, i), *first = tal_list_get(values, 0);
        if (!is_collection(column))
            return tal_error("type", "as: cannot cast dict to table, %s is no column", type_name(column));
        if (column->len != first->len)
            return tal_error("length", "as: cannot cast dict to table, columns have %lld and %lld rows",
                             (long long)first->len, (long long)column->len);
        table = tal_table_add_col(std::move(table), tal_sym_at(keys, i), column);
    }
    return table;
}

} // namespace

ref tal_cast_fn(tal_t* target, tal_t* x) {
    if (target->type != -TAL_SYM) return tal_error("type", "as: target type must be sym, got %s", type_name(target));
    return cast_to(target_of(tal_sym_text(target->i64)), x);
}

// The order of the tests matters: dictionaries and tables first, then single values, then what
// already has the type and is shared, then lists item by item, and only then vectors.
ref cast_to(int8_t type, tal_t* x) {
    bool shape = type == TAL_DICT || type == TAL_TABLE;
    if (!type || (shape && is_null_value(x))) return tal_error("domain", "as: unknown target type name");
    if (shape) {
        if (x->type == type) return share(x);
        if (type == TAL_DICT && x->type == TAL_TABLE) return tal_table_to_dict(x);
        return type == TAL_TABLE && x->type == TAL_DICT ? to_table(x) : refuse(x, type);
    }
    if (stands_alone(type, x)) return cast_atom(type, x);
    if (x->type == type) return share(x);
    if (x->type == TAL_LIST) return cast_each(type, x);
    if (!tal_is_vector(x)) return refuse(x, type);
    // A vector has guids to give only when it is empty. Texts in a list were taken by cast_each
    // above and may still be parsed as guids.
    if (type == TAL_GUID) return x->len ? refuse(x, type) : tal_vec_new(TAL_GUID, 0);
    bool texts = type == TAL_STR || type == TAL_SYM || x->type == TAL_STR;
    if (texts) return cast_each(type, x);
    ref out = cast_items(type, x, cast_rule::cut);
    // Only a type error is reworded to name both types; others reach the caller unchanged.
    return out.failed() && tal_err_from_obj(out) == TAL_ERR_TYPE ? refuse(x, type) : std::move(out);
}
