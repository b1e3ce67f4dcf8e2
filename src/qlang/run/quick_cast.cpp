// `x$y` for an atom or a text: what x names is looked up by its number, and the item is cast where it stands.
#include <algorithm>
#include <array>
#include <span>

#include "ops/items/temporal.h"
#include "qlang/behaviour/entry.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/from_text.h"
#include "qlang/values/settings.h"
#include "runtime/calendar.h"
#include "vec/sym.h"

namespace {

// A type, or a part of a moment below 0; 0 for what takes longer.
using wish = int8_t;

// Seven parts take the wishes -1 to -7, and the table `casts` below is shifted by this number, so
// a part more or less in the list of names must change it too.
constexpr int parts = 7;
constexpr wish week = -parts;

// By their ids, which may be any: a program can have symbols before it names a type.
class wishes {
public:
    // Names of types go in before names of parts. A lookup stops at the first match, so a text
    // that were in both would mean the type. Types whose atoms have no kind are left out and so
    // count as unknown.
    wishes() {
        for (int8_t type = TAL_B8; type <= TAL_TIME; ++type)
            if (val::kind_of(-type) != val::none) add(type_infos[type].name, type);
        constexpr std::string_view parts[] = {"year", "mm", "dd", "hh", "uu", "ss", "week"}; // as time_part, then weeks
        // "year" at place 0 becomes -1 and "week" at place 6 becomes -7, which is the constant
        // `week`.
        for (int8_t part = 0; part < int8_t(std::size(parts)); ++part) add(parts[part], wish(-1 - part));
    }
    wish operator[](int64_t name) const {
        // The search starts at the name's number modulo the slots and goes on to the next slot
        // while that is taken by another name: 130 starts at slot 2. It ends at the first empty
        // slot, so some must stay empty, and such a slot gives the 0 of an unknown name.
        size_t at = size_t(name) % slots;
        while (all[at].to && all[at].name != name) at = (at + 1) % slots;
        return all[at].to;
    }

private:
    static constexpr size_t slots = 128; // several times as many as there are
    struct {
        int64_t name;
        wish to = 0;
    } all[slots];

    void add(std::string_view text, wish to) {
        const int64_t name = tal_sym_intern(text);
        size_t at = size_t(name) % slots;
        while (all[at].to) at = (at + 1) % slots;
        // A negative number means that the name could not be interned; nothing is stored for it.
        if (name >= 0) all[at] = {name, to};
    }
};
wish named(int64_t name) {
    // Filled at the first call, not at program start, since the names have to be interned for it.
    static const wishes all;
    return all[name];
}

constexpr std::array<wish, 128> by_letter = [] { // "f"$i
    std::array<wish, 128> all{};
    for (int8_t type = TAL_B8; type <= TAL_TIME; ++type)
        if (val::kind_of(-type) != val::none) all[size_t(type_infos[size_t(type)].letter)] = type;
    return all;
}();

constexpr bool is_moment(int8_t type) {
    return type_infos[type].cls == type_class::instant || type_infos[type].cls == type_class::duration;
}

// The count that an item has as one of another type.
[[gnu::always_inline]] inline std::optional<int64_t> counted_as(int8_t to, int8_t from, int64_t x) {
    // Nothing as the answer means that the pair of types is not dealt with here, and cast_atom
    // then gives false. The order of the tests matters: equal types leave first, so that a symbol
    // can still become a symbol.
    const type_info &a = type_infos[from], &b = type_infos[to];
    if (to == from) return x;
    if (to == TAL_SYM || from == TAL_SYM) return std::nullopt;
    if (to == TAL_B8 || to == TAL_U8 || to == TAL_CHARV) {
        if (is_moment(from) || (to == TAL_B8 && from == TAL_CHARV)) return std::nullopt;
        // As an unsigned number a negative one is huge, so one comparison tests both ends: 255
        // passes, 256 and -1 do not. For a boolean any count but 0 is true.
        return to == TAL_B8 ? x != 0 : uint64_t(x) < 256 ? std::optional(x) : std::nullopt;
    }
    // A number takes over the bare count, also that of a moment; whether it fits the new kind is
    // tested in cast_atom.
    if (!is_moment(to)) return x;
    if (!is_moment(from)) return a.cls == type_class::integer ? std::optional(x) : std::nullopt;
    if (b.cls == type_class::duration) {
        // Only the time of day is left of a timestamp. With floor_mod that is never negative: one
        // nanosecond before day 0 gives the last nanosecond of the day before, which is 86399 in
        // seconds.
        if (from == TAL_TIMESTAMP) return floor_mod(x, ns_per_day) / b.unit_ns;
        if (a.cls != type_class::duration) return std::nullopt;
        // To a coarser unit the count is rounded down, also below zero: -1500 milliseconds are -2
        // seconds, not -1. To a finer one it is multiplied, 2 minutes to 120 seconds, and given up
        // on overflow.
        if (a.unit_ns < b.unit_ns) return floor_div(x, b.unit_ns / a.unit_ns);
        int64_t finer;
        return __builtin_mul_overflow(x, a.unit_ns / b.unit_ns, &finer) ? std::nullopt : std::optional(finer);
    }
    if (a.cls != type_class::instant || to == TAL_TIMESTAMP) return std::nullopt;
    // Dates and months are reached by way of the day's number. Rounding down puts a timestamp
    // shortly before day 0 on day -1 and not on day 0.
    const int64_t day = from == TAL_TIMESTAMP ? floor_div(x, ns_per_day) : from == TAL_MONTH ? days_from_month(x) : x;
    return to == TAL_DATE ? day : month_from_days(day);
}

// A part of a moment as a number, or nothing where the type has no such part. The week does not
// get here, as cast_atom answers it earlier.
[[gnu::always_inline]] inline std::optional<int64_t> part_in(time_part part, int8_t from, int64_t x) {
    const type_info& type = type_infos[from];
    const bool clock = part >= time_part::hour;
    // Parts from the hour on need a duration and the parts before it an instant; a timestamp has
    // both.
    if (!is_moment(from) || (from != TAL_TIMESTAMP && clock != (type.cls == type_class::duration))) return std::nullopt;
    if (from == TAL_TIMESTAMP) return part_of(timestamp_split(x), part);
    // A timespan is passed on whole, while the other durations are first cut to one day below.
    if (from == TAL_TIMESPAN) return part_of({0, x}, part);
    if (!clock) return part_of({from == TAL_MONTH ? days_from_month(x) : x, 0}, part);
    constexpr int64_t usual = 86'400'000; // no more milliseconds than a day has need no division
    // Below that limit the product can't overflow, even with minutes. A negative or larger count
    // is given a whole day instead, only to make the next test take the division: -1 minute then
    // becomes 1439, and 1500 minutes become 60.
    int64_t time = uint64_t(x) < usual ? x * type.unit_ns : ns_per_day;
    if (time >= ns_per_day) time = floor_mod(x, ns_per_day / type.unit_ns) * type.unit_ns;
    return part_of({0, time}, part);
}

// One atom cast to a type or a part. Where it gives false, `out` has not been touched, so callers
// can try something else with it.
[[gnu::always_inline]] inline bool cast_atom(wish to, q_out y, val& out) {
    if (y.word == val::f64) {
        // The rounded number serves the whole types only, 2.5 becoming 2 and 3.5 becoming 4; a
        // float wished for as a float is given back as it came.
        const double x = std::nearbyint(std::bit_cast<double>(y.payload)); // to the even one on a tie
        if (to == TAL_F64) return out = val(y), true;
        // Written as a negation so that a NaN, for which every comparison fails, is turned away
        // too. What passes is small enough for the conversion to a long.
        if (to < TAL_I16 || to > TAL_I64 || !(std::fabs(x) < 1e18)) return false;
        y = {val::i64, int64_t(x)};
    }
    if (!whole_numbers::is_finite(y.word, y.payload)) return false;
    if (to == week)
        return y.word == val::date && (out = val(q_out{val::date, week_start(y.payload, q_setting.week_offset)}), true);
    const auto from = int8_t(-val::type_of(y.word));
    if (to == TAL_F64) return from != TAL_SYM && (out = val::of(double(y.payload)), true);
    // Wishes above 0 are types and those below are parts, where -1 is part 0. Parts are answered
    // as 32-bit numbers.
    const std::optional<int64_t> made =
        to > 0 ? counted_as(to, from, y.payload) : part_in(time_part(-1 - to), from, y.payload);
    const val::kind kind = val::kind_of(to > 0 ? -to : -TAL_I32);
    // Tested a second time, now under the new kind: a number that passed as a long need not pass
    // as a narrower one.
    if (!made || !whole_numbers::is_finite(kind, *made)) return false;
    return out = val(q_out{kind, *made}), true;
}

// The same for a type that is written there: what follows from it, and from the moment that y is, is known beforehand.
template <wish To>
q_out cast_to(q_out x, q_out y) {
    if constexpr (To == TAL_I64) { // what is counted is that number
        // Left out are kinds whose payload is no count: the bits of a float and the number of a
        // symbol. The shift is done only after the test against `boxed`, which keeps it in range.
        constexpr uint32_t others = 1u << val::none | 1u << val::f64 | 1u << val::sym;
        if (y.word < val::boxed && !(others >> y.word & 1) && whole_numbers::is_finite(y.word, y.payload))
            return {val::i64, y.payload};
    }
    val out;
    const auto cast_from = [&]<uintptr_t... Moments>(std::integer_sequence<uintptr_t, Moments...>) {
        bool done = false;
        // Compares the word with each moment in turn, so that cast_atom is inlined with a kind
        // known to the compiler. The `true` behind the comma ends the search at the first match
        // even if the cast said no; `done` keeps that answer.
        const bool found = ((y.word == Moments && (done = cast_atom(To, {Moments, y.payload}, out), true)) || ...);
        return found ? done : cast_atom(To, y, out);
    };
    using moments = std::integer_sequence<uintptr_t, val::second, val::minute, val::date, val::timestamp, val::time,
                                          val::timespan, val::month>;
    using none = std::integer_sequence<uintptr_t>;
    // Vectors and lists take the general function, which is why x is still passed. The list of
    // moments is used only for wishes where the unit or part depends on what y is; with the empty
    // list cast_atom is called directly.
    const bool done = y.word >= val::boxed ? run::quick_cast(x, y, out)
                                           : cast_from(std::conditional_t<(To < 0 || is_moment(To)), moments, none>{});
    return done ? q_out(std::move(out)) : q_out{};
}
// The function for a wish stands at that wish plus `parts`: the week at 0, the year at 6. Place 7
// belongs to wish 0, for which quick_cast_to gives null without looking here.
constexpr auto casts = []<int... I>(std::integer_sequence<int, I...>) {
    return std::array<q_quick_pair, sizeof...(I)>{cast_to<wish(I - parts)>...};
}
(std::make_integer_sequence<int, parts + TAL_TIME + 1>{});

bool read_digits(std::string_view text, val& out) { // and nothing else
    int64_t number = 0;
    // For an empty text the subtraction wraps to a huge number, so this refuses both no digits and
    // more than 18. Eighteen digits always fit a long, so the loop needs no test for overflow.
    if (text.size() - 1 >= 18) return false;
    for (const char digit : text) {
        if (digit < '0' || digit > '9') return false;
        number = number * 10 + (digit - '0');
    }
    return out = val::of(number), true;
}
bool reads_text(q_out kind) { // `` `$text `` and "J"$text
    return kind.word == val::sym ? !kind.payload : kind.word == val::c8 && kind.payload >= 'A' && kind.payload <= 'Z';
}
bool read_text(q_out kind, std::string_view text, val& out) {
    // Must be called only where reads_text holds: behind this branch the kind is taken for a
    // capital letter.
    if (kind.word == val::sym || kind.payload == 'S') {
        if (text.empty() || (text.front() != ' ' && text.back() != ' ')) { // nothing to trim
            const int64_t id = tal_sym_intern(text);
            return id >= 0 && (out = val::of_sym(id), true);
        }
        return out = q_unboxed(q_tok(TAL_SYM, text)), !out.failed();
    }
    // Types are listed by their small letters, so 'J' is looked up as 'j'. A letter without a type
    // gives 0, which the last test refuses.
    const int8_t type = by_letter[size_t(kind.payload - 'A' + 'a')];
    if (type == TAL_I64 && read_digits(text, out)) return true;
    // Nine digits are at most 999999999, which a 32-bit number can hold, so no range is tested.
    if (constexpr size_t fit = 9; type == TAL_I32 && text.size() <= fit && read_digits(text, out))
        return out = val(q_out{val::i32, out.as_i64()}), true;
    const bool reads = type >= TAL_I16 && type != TAL_CHARV;
    return reads && (out = q_unboxed(q_tok(type, text)), !out.failed());
}

// `"j"$text` and `"c"$codes`
bool recode(wish to, const q_out& x, val& out) {
    const tal_t* const v = q_plain_vector(x);
    if (!v || v->len > most_bytes / 8) return false;
    // Empty unless the items are longs, so that others are never read as such. As all_of is true
    // for an empty span, `written` has to ask for the type as well.
    const std::span codes(tal_data<int64_t>(v), v->type == TAL_I64 ? size_t(v->len) : 0);
    const bool letters = v->type == TAL_CHARV && (to == TAL_I64 || to == TAL_I32);
    const bool written = v->type == TAL_I64 && to == TAL_CHARV &&
                         std::ranges::all_of(codes, [](int64_t code) { return uint64_t(code) < 256; });
    ref made = letters || written ? tal_vec_of_len(to, v->len) : ref();
    if (!made || made.failed()) return false;
    // Read as unsigned bytes, so that letters above 127 get codes from 128 to 255 and not negative
    // ones.
    const auto* const from = tal_data<uint8_t>(v);
    if (written) std::ranges::copy(codes, tal_data<uint8_t>(made));
    else if (to == TAL_I64) std::copy_n(from, v->len, tal_data<int64_t>(made));
    else std::copy_n(from, v->len, tal_data<int32_t>(made));
    return out = val(std::move(made)), true;
}

// `"f"$v` of a few items, one by one.
bool cast_few(wish to, const q_out& x, val& out) {
    const tal_t* const v = q_plain_vector(x);
    const bool takes = v && v->len && v->len <= few_items && to > 0 && val::kind_of(-to) != val::none;
    if (!takes || !middle_for_items[val::kind_of(-to)]) return false;
    ref made = tal_column_new(to, v->len);
    if (made.failed()) return false;
    for (int64_t i = 0; i < v->len; ++i) {
        val one;
        // One item that can't be cast gives up the whole vector; what was made so far is dropped
        // and `out` stays as it was.
        if (!cast_atom(to, on_registers::other_item({const_cast<tal_t*>(v), i}), one)) return false;
        write_plain(made, i, one.look());
    }
    return out = val(std::move(made)), true;
}

} // namespace

bool run::short_pad(const q_out& x, const q_out& y, ref& room) {
    constexpr int64_t most = 256;
    const int64_t width = x.payload;
    const auto* const v = reinterpret_cast<const tal_t*>(y.word);
    if (x.word != val::i64 || y.word < val::boxed || v->type != TAL_CHARV || width < -most || width > most)
        return false;
    const std::string_view text = chars_of(v);
    const size_t size = size_t(std::abs(width)), kept = std::min(size, text.size());
    q_items_over padded(room, TAL_CHARV, int64_t(size), y);
    if (padded.failed()) return false;
    char* to = std::fill_n(padded.items<char>(), width < 0 ? size - kept : 0, ' ');
    // A negative width puts the spaces in front and keeps the end of a text that is too long.
    // "abcde" is cut to "abc" by 3 and to "cde" by -3, and "abc" under -5 gets two spaces before
    // it.
    to = std::copy_n(text.data() + (width < 0 ? text.size() - kept : 0), kept, to);
    std::fill(to, padded.items<char>() + size, ' ');
    return padded.done();
}

static wish wished(q_out kind) {
    return kind.word == val::sym                        ? named(kind.payload)
           : kind.word == val::c8 && kind.payload < 128 ? by_letter[size_t(kind.payload)]
                                                        : wish(0);
}

bool run::quick_cast(q_out x, q_out y, val& out) {
    const q_out kind = look_at(x), value = look_at(y);
    if (value.word >= val::boxed) {
        const auto* text = reinterpret_cast<const tal_t*>(value.word);
        if (text->type == TAL_LIST) { // the word knows how deep lists may lie
            const std::span items(tal_items(text), size_t(text->len));
            const auto is_list = [](const tal_t* item) { return !item || item->type == TAL_LIST; };
            // An empty list, one of too many items, or one with a null or a list among them is
            // left alone.
            return text->len && text->len <= few_items && std::ranges::none_of(items, is_list) &&
                   q_short_each(q_registry_lookup(q_glyph_sym('$'), 2), Q_EACH_RIGHT, kind, value, out);
        }
        // Asked before the wish is looked up, since a kind that reads text has its own meaning for
        // a text and is not tried as a cast.
        if (reads_text(kind)) return text->type == TAL_CHARV && read_text(kind, chars_of(text), out);
        if (kind.word == val::i64) return q_make_short(short_pad, kind, value, out);
        return recode(wished(kind), value, out) || cast_few(wished(kind), value, out);
    }
    if (const wish to = wished(kind)) return cast_atom(to, value, out);
    const char letter = char(value.payload); // `"J"$"7"`
    return value.word == val::c8 && reads_text(kind) && read_text(kind, {&letter, 1}, out);
}

// For an x that stays the same the name is looked up once, here, and the function found can be
// called for many y. Null where x names no type or part, as with a width or a capital letter.
q_quick_pair run::quick_cast_to(q_out x) {
    const wish to = wished(look_at(x));
    return to ? casts[size_t(to + parts)] : nullptr;
}
