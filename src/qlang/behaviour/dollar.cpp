// The left side says what is wanted: a type, a part of a date or time, text to be parsed, a width, a domain. Typed
// vectors are cast whole, lists item by item.
#include "qlang/behaviour/dollar.h"

#include <algorithm>
#include <cstring>

#include "ops/items/cast.h"
#include "ops/items/temporal.h"
#include "ops/rows/depth.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/show/value_text.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/from_text.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/settings.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_values.h"

namespace {

// An atom has the negative of its vector's type, so both come out as the vector's type.
int8_t item_type(const tal_t* x) { return int8_t(x->type < 0 ? -x->type : x->type); }
// General lists, enumerations and tables fall outside this range. It is asked before a type goes
// to with_type, cast_items or type_infos.
bool is_typed(const tal_t* x) { return item_type(x) >= TAL_B8 && item_type(x) <= TAL_TIME; }

// The functions given here call back into the casts, so each level of lists counts as one of
// nesting and a very deep value ends in 'stack. An item may be null, which f has to test. The
// first failure ends the loop.
template <class F>
ref each_item(tal_t* list, F&& f) {
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    q_results results(list->len);
    for (tal_t* item : std::span(tal_items(list), size_t(list->len))) {
        if (!results.add(f(item))) break;
    }
    return results.done();
}

// A number as a byte: its low eight bits, but the highest where it is beyond an int.
template <class T>
uint8_t byte_of(typename T::item x) {
    if constexpr (T::is_float) {
        // A conversion beyond the range of int64_t would be undefined, so such floats are decided
        // here. The condition is written so that a NaN fails it too, and since NaN > 0 is false it
        // becomes 0.
        if (!(x > -0x1p63 && x < 0x1p63)) return x > 0 ? 0xff : 0;
        // Rounded first, then cut to eight bits: 255.6 becomes 256, whose low byte is 0.
        return uint8_t(int64_t(std::nearbyint(x)));
    } else {
        // There is a limit above but none below: 300 gives 44, 3000000000 gives 0xff and -1 also
        // gives 0xff, from its low bits.
        return int64_t(x) > INT32_MAX ? 0xff : uint8_t(x);
    }
}

// As bytes or chars, which hold the same.
ref to_bytes(int8_t type, tal_t* x) {
    if (!is_typed(x)) return q_err(Q_ERR_TYPE);
    return with_type(x->type, [&]<class T>(type_tag<T>) {
        // Guids and symbols are no numbers. As this is decided while compiling, byte_of is not
        // even instantiated for their items.
        if constexpr (T::cls == type_class::guid || T::cls == type_class::symbol) return q_err(Q_ERR_TYPE);
        else if (tal_is_atom(x)) {
            uint8_t byte = byte_of<T>(atom_item<T>(x));
            return atom_of_item(type, &byte);
        } else {
            const auto* from = tal_data<typename T::item>(x);
            return make_items(type, x->len, [&](char* out, int64_t start, int64_t end) {
                for (int64_t i = start; i < end; ++i) out[i] = char(byte_of<T>(from[i]));
                return false;
            });
        }
    });
}

// A flat list of atoms has to end up as one char vector, while a nested one keeps its shape. So
// (65;66) becomes "AB", and a flat list whose results do not join into chars is 'type.
ref to_chars(tal_t* x) {
    if (is_typed(x) && item_type(x) >= TAL_TIMESTAMP) return q_err(Q_ERR_TYPE); // dates and times
    if (x->type != TAL_LIST) return to_bytes(TAL_CHARV, x);
    bool nested =
        std::any_of(tal_items(x), tal_items(x) + x->len, [](tal_t* item) { return !item || !tal_is_atom(item); });
    ref chars = each_item(x, [&](tal_t* item) { return item ? q_dollar_cast(TAL_CHARV, item) : q_err(Q_ERR_TYPE); });
    return chars.failed() || nested || chars->type == TAL_CHARV ? std::move(chars) : q_err(Q_ERR_TYPE);
}

// ---- parts of dates and times ----

constexpr std::string_view part_names[] = {"year", "mm", "dd", "hh", "uu", "ss", "week"}; // as time_part, then weeks
// Must stay the index of "week" in part_names, since read_part compares it with what part_named
// returns.
constexpr int week = 6;

int part_named(const tal_t* x) { // -1 for none
    if (x->type != -TAL_SYM) return -1;
    const auto* found = std::find(std::begin(part_names), std::end(part_names), tal_sym_text(x->i64));
    return found == std::end(part_names) ? -1 : int(found - part_names);
}

// Null where the value has no such part.
ref read_part(tal_t* x, int part) {
    // Within a list, an item without the part is 'type. Outside of lists the empty ref goes back
    // to q_dollar, which then tries an enumeration.
    if (x->type == TAL_LIST) {
        return each_item(x, [&](tal_t* item) {
            ref value = item ? read_part(item, part) : ref();
            return value ? std::move(value) : q_err(Q_ERR_TYPE);
        });
    }
    if (!is_typed(x)) return {};
    int8_t type = item_type(x);
    // Relies on time_part having its clock parts side by side, from hour to second.
    bool clock = part >= int(time_part::hour) && part <= int(time_part::second);
    type_class cls = type_infos[type].cls;
    bool has_clock = cls == type_class::duration || type == TAL_TIMESTAMP || type == TAL_DATETIME;
    // Clock parts need a duration, a timestamp or a datetime, and calendar parts an instant: "hh"
    // of a date and "year" of a timespan both give nothing.
    if (clock ? !has_clock : cls != type_class::instant) return {};
    // The type is compared with its sign, so this holds for vectors alone. Atoms and the other
    // types are read moment by moment through map_moments below.
    const bool days = x->type == TAL_DATE || x->type == TAL_TIMESTAMP;
    if (part == week) {
        if (days) return week_of_each(x, q_setting.week_offset);
        return map_moments<TAL_DATE>(
            x, [offset = int(q_setting.week_offset)](day_time at) { return week_start(at.day, offset); });
    }
    if (clock ? x->type == TAL_TIMESTAMP || x->type == TAL_TIMESPAN : days) return part_of_each(x, time_part(part));
    return map_moments<TAL_I32>(x, [=](day_time at) { return part_of(at, time_part(part)); });
}

// ---- text ----

// Each as an item of one vector.
ref parse_texts(int8_t type, const texts& from) {
    ref out = tal_column_new(type, from.size());
    if (out.failed()) return out;
    uint32_t width = tal_width(out);
    // Several threads may write this. A text that fails does not stop the others, but once running
    // out of memory is seen here the loops end.
    std::atomic<tal_err_t> worst = TAL_OK;
    char* items = tal_data<char>(out);
    auto part = [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end && worst.load(std::memory_order_relaxed) != TAL_ERR_OOM; ++i) {
            uint64_t item[2]; // a symbol's id has 8 bytes there
            tal_err_t status = q_tok_item(type, from[i], item);
            if (status) worst = status;
            // Copies the first bytes of the item, as many as the column keeps. For a column of
            // narrow symbols these are the low bytes of the id.
            memcpy(items + i * width, item, width);
        }
    };
    // A short column is done on the calling thread. In parallel_range, false means that the work
    // was cancelled.
    if (from.size() < tal_task_items) part(0, 0, from.size());
    else if (!parallel_range(from.size(), part)) return tal_error("cancel", nullptr);
    if (failure problem = worst.load()) return problem;
    // The threads write items and no attributes, so nulls are looked for once all of them are
    // there.
    tal_vec_mark_nulls(out);
    return out;
}

// A single float vector counts as well, so that a vector and a matrix can be multiplied. An empty
// general list does not, as nothing says that it would hold floats.
bool is_float_matrix(const tal_t* x) {
    if (x->type == TAL_F64) return true;
    return x->type == TAL_LIST && x->len &&
           std::all_of(tal_items(x), tal_items(x) + x->len, [](tal_t* row) { return row && row->type == TAL_F64; });
}

// x holds a designator for each item of y.
bool is_item_wise(const tal_t* x) {
    // A char vector of one letter is left out, since it is a designator itself: enlisted "j" casts
    // all of y, while "ji" needs one item of y for each letter, or an atom.
    return (x->type == TAL_CHARV && x->len > 1) || q_type_is_general(x) || x->type == TAL_I16 || x->type == TAL_I64 ||
           x->type == TAL_SYM;
}

} // namespace

// The type that a designator means (`long, "j", 7h), 0 for none. `parse`: it wants text ("J", -7h).
static int8_t q_cast_designator(const tal_t* x, bool* parse, bool* identity) {
    *parse = *identity = false;
    // Shorts carry both the type and the direction: 7h casts to long, -7h parses text as long, and
    // 0h leaves the value alone.
    if (x->type == -TAL_I16) {
        int64_t h = x->i64;
        // The null short leaves before the flags are set, so it is not taken for the identity or
        // for parsing.
        if (h == INT16_MIN) return 0;
        *parse = h <= 0;
        *identity = h == 0;
        h = h < 0 ? -h : h;
        return h < TAL_ENUM && q_type_char(int(h)) ? int8_t(h) : 0;
    }
    std::string_view text;
    if (x->type == -TAL_SYM) {
        // An empty symbol means parsing into symbols. Other names that are no type give 0, and
        // q_dollar goes on to try them as a date part or a domain.
        text = tal_sym_text(x->i64);
        *parse = text.empty();
        return text.empty() ? int8_t(TAL_SYM) : q_type_of_qname(text);
    }
    if (!q_text_of(x, &text) || text.size() != 1) return 0;
    char letter = text[0];
    *identity = letter == '*';
    *parse = letter >= 'A' && letter <= 'Z';
    // Setting bit 32 makes a capital small: "J" is 0x4a and becomes 0x6a, "j", with parse set.
    return q_type_of_char(*parse ? char(letter | 32) : letter);
}

ref q_dollar_cast(int8_t type, tal_t* y) {
    if (q_type_is_empty_list(y)) return q_type_empty(type);
    if (q_enum_is(y)) {
        // Short, int and long get the places in the domain, all other types the values that stand
        // there. If the result is still enumerated it is returned as it is, or this would call
        // itself without end.
        ref plain = type >= TAL_I16 && type <= TAL_I64 ? q_enum_positions(y) : q_enum_decay(y);
        return plain.failed() || q_enum_is(plain) ? std::move(plain) : q_dollar_cast(type, plain);
    }
    if (y->type == TAL_STR) {
        if (type == TAL_CHARV) return share(y);
        // Symbols are made for the whole column at once, while other types cast the characters of
        // each text for themselves.
        if (type == TAL_SYM) return parse_texts(type, texts(y));
        return q_str_map(y, [type](tal_t* text) { return q_dollar_cast(type, text); });
    }
    // Goes before the general list below, because to_chars has its own rule for flat lists.
    if (type == TAL_CHARV) return to_chars(y);
    if (y->type == TAL_LIST) {
        return each_item(y, [&](tal_t* item) { return item ? q_dollar_cast(type, item) : q_err(Q_ERR_TYPE); });
    }
    std::string_view text;
    switch (type) {
    case TAL_GUID: return item_type(y) == TAL_GUID ? share(y) : q_err(Q_ERR_TYPE);
    case TAL_U8: return to_bytes(type, y);
    case TAL_SYM:
        // Symbols are shared unchanged, and a text is parsed into one symbol. A number has no text
        // here and is 'type.
        if (item_type(y) == TAL_SYM) return share(y);
        return q_text_of(y, &text) ? q_tok(type, text) : q_err(Q_ERR_TYPE);
    }
    return is_typed(y) ? cast_items(type, y) : q_err(Q_ERR_TYPE);
}

ref q_dollar_tok(int8_t type, tal_t* y) {
    if (q_type_is_empty_list(y)) return q_type_empty(type);
    // A column or list of texts becomes one vector of the type, one item for each text. Lists
    // nested deeper are taken apart first.
    if (y->type == TAL_STR || is_text_list(y)) return parse_texts(type, texts(y));
    if (y->type == TAL_LIST) {
        return each_item(y, [&](tal_t* item) { return item ? q_dollar_tok(type, item) : q_err(Q_ERR_TYPE); });
    }
    std::string_view text;
    return q_text_of(y, &text, Q_TEXT_SYMBOLS) ? q_tok(type, text) : q_err(Q_ERR_TYPE);
}

static ref q_dollar_pad(int64_t width, tal_t* y);

// The beginning of a text, or with a negative width its end, among blanks.
static void write_padded(char* to, int64_t width, std::string_view text) {
    // With "abc", a width of 5 writes "abc  ", -5 writes "  abc", 2 writes "ab" and -2 writes
    // "bc". There must be room for as many bytes as the width says without its sign, and INT64_MIN
    // must not come here, as it cannot be negated.
    const size_t size = size_t(width < 0 ? -width : width), kept = std::min(size, text.size());
    memset(to, ' ', size);
    if (width < 0) memcpy(to + size - kept, text.data() + text.size() - kept, kept);
    else memcpy(to, text.data(), kept);
}

ref q_padded(int64_t width, tal_t* strings, tal_t* spent) {
    constexpr int64_t widest = 256;
    // Texts wider than the buffer on the stack are padded one by one by q_dollar_pad, which
    // allocates each. In that case nothing is written over spent.
    if (width < -widest || width > widest)
        return q_str_map(strings, [width](tal_t* text) { return q_dollar_pad(width, text); });
    const auto pad = [width, all = texts(strings)](text_builder& to, int64_t i) {
        char padded[widest];
        write_padded(padded, width, all[i]);
        to.add({padded, size_t(width < 0 ? -width : width)});
    };
    return build_texts(strings->len, pad, long_texts, spent);
}

static ref q_dollar_pad(int64_t width, tal_t* y) {
    if (y->type == TAL_STR) return q_padded(width, y);
    if (y->type == TAL_LIST) {
        nesting level;
        if (level.too_deep()) return q_err(Q_ERR_STACK);
        q_results padded(y->len);
        for (tal_t* item : std::span(tal_items(y), size_t(y->len))) {
            if (!padded.add(item ? q_dollar_pad(width, item) : q_err(Q_ERR_TYPE))) break;
        }
        // What was padded is texts or lists of them, so it stays a list, whereas the results of
        // each_item may join into one vector.
        return padded.done_as_list();
    }
    std::string_view text;
    if (!q_text_of(y, &text, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    // The one width whose negation does not fit. Other huge widths go on and end in 'wsfull where
    // the memory cannot be had.
    if (width == INT64_MIN) return q_err(Q_ERR_LIMIT);
    ref out = tal_vec_of_len(TAL_CHARV, width < 0 ? -width : width);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    write_padded(tal_data<char>(out), width, text);
    return out;
}

// A column, or the values of a dictionary. Where texts are wanted, each of its characters is one.
static ref q_dollar_rows(tal_t* x, tal_t* rows) {
    // A char column holds one character for each row. Parsing "123" with "J" must therefore give
    // three longs and not the number 123, so the characters are made texts of their own first. The
    // same goes for symbols and for padding.
    bool parse, identity;
    int8_t type = q_cast_designator(x, &parse, &identity);
    if (rows->type != TAL_CHARV || !(parse || type == TAL_SYM || x->type == -TAL_I64)) return q_dollar(x, rows);
    const ref texts = q_string_fn(rows);
    return texts.failed() ? texts.share() : q_dollar(x, texts);
}

ref q_dollar(tal_t* x, tal_t* y) {
    if (q_type_is_dict(y)) {
        if (tal_dict_vals(y)->type < 0) return q_err(Q_ERR_TYPE); // names over a place
        ref values = q_dollar_rows(x, tal_dict_vals(y));
        return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(y)), std::move(values));
    }
    if (q_type_is_table(y)) return q_table_map_cols(y, [&](tal_t* column) { return q_dollar_rows(x, column); });
    if (x->type == -TAL_I64) return q_dollar_pad(x->i64, y);
    // Asked before the designators for each item, since a matrix is a general list and would count
    // as one of these.
    if (is_float_matrix(x) && is_float_matrix(y)) {
        tal_t* matrices[] = {x, y};
        return q_apply_below(q_registry_lookup_name("mmu", 2), matrices, 2);
    }
    if (is_item_wise(x)) {
        bool pairs = is_collection(y);
        // An atom on the right goes with each designator, but a collection must have just as many
        // items.
        if (pairs && y->len != x->len) return q_err(Q_ERR_LENGTH);
        q_results results(x->len);
        for (int64_t i = 0; i < x->len; ++i) {
            ref to = q_item(x, i), value = pairs ? q_item(y, i) : share(y);
            if (to.failed() || value.failed()) return to.failed() ? std::move(to) : std::move(value);
            if (!results.add(q_dollar(to, value))) break;
        }
        return results.done();
    }
    bool parse, identity;
    int8_t type = q_cast_designator(x, &parse, &identity);
    if (type) return parse ? q_dollar_tok(type, y) : q_dollar_cast(type, y);
    if (identity) return share(y);
    if (x->type != -TAL_SYM) return q_err(Q_ERR_NYI);
    // The parts and the enumeration below get a list of texts instead of a text column.
    if (y->type == TAL_STR) {
        const ref list = texts_as_list(y);
        return list.failed() ? list.share() : q_dollar(x, list);
    }
    // A part is tried before a domain. Where the value has no such part, as symbols have no
    // "week", the name is taken for a domain to enumerate over.
    int part = part_named(x);
    ref value = part < 0 ? ref() : read_part(y, part);
    return value ? std::move(value) : q_enum_dollar(x, y);
}
