// `vs` takes a value apart (text at a separator, names, bytes, bits, digits) and `sv` puts it together. The left side
// chooses: text is a separator, a null symbol stands for that of names or lines, a byte or boolean asks for bytes or
// bits, a number is the base of digits.
#include <algorithm>
#include <string>

#include "ops/rows/buffer.h"
#include "ops/rows/texts.h"
#include "qlang/ops/q_vs_sv.h"
#include "qlang/values/q_list.h"
#include "qlang/values/q_match.h"
#include "qlang/values/q_text.h"
#include "runtime/interrupt.h"
#include "vec/sym.h"

namespace {

// Whether the left operand asks for text or for bytes; pieces are of that type too.
int8_t text_type(const tal_t* x) {
    // A character vector, a single character and a short string all count as text. Zero stands for
    // every other type, so callers use the result as a condition too.
    if (x->type == TAL_CHARV || x->type == -TAL_CHARV || x->type == -TAL_STR) return TAL_CHARV;
    return x->type == TAL_U8 || x->type == -TAL_U8 ? TAL_U8 : 0;
}
ref piece(int8_t type, std::string_view bytes) { return tal_vec_from_raw(type, bytes.data(), int64_t(bytes.size())); }

// Gives one piece more than there are separators: "a,b," at "," is "a", "b" and an empty last
// piece. An empty separator splits nothing, and the whole text is the one piece.
ref split(int8_t type, std::string_view text, std::string_view separator) {
    // A long text goes to a builder that makes one string column instead of a vector for each
    // piece; bytes stay with the list below, whose pieces keep their type. An empty separator must
    // not get here: find() would answer 0 for it, nothing would be removed and the loop would not
    // end.
    if (constexpr size_t many = 16'384; type == TAL_CHARV && text.size() > many && !separator.empty()) {
        text_builder pieces;
        for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + separator.size()))
            pieces.add(text.substr(0, end));
        pieces.add(text);
        return pieces.column();
    }
    q_results pieces(4);
    size_t end;
    while (!separator.empty() && (end = text.find(separator)) != std::string_view::npos) {
        if (!pieces.add(piece(type, text.substr(0, end)))) break;
        text.remove_prefix(end + separator.size());
    }
    pieces.add(piece(type, text));
    return pieces.done_as_list();
}

// The pieces of each text, as short string vectors: they lie where the texts do.
ref split_each(tal_t* strings, std::string_view separator) {
    const texts from(strings);
    // Long pieces refer to this pool by their offset from `base`, so their characters are not
    // copied.
    tal_t* pool = tal_str_pool(strings);
    const char* base = pool ? tal_data<char>(pool) : nullptr;
    ref out = tal_vec_of_len(TAL_LIST, from.size());
    if (out.failed()) return out;
    // Set by a thread that gets no memory for a list; the others go on with their own ranges.
    std::atomic<bool> full = false;
    const bool done = parallel_range(from.size(), [&](uint32_t, int64_t start, int64_t end) {
        std::vector<tal_str_t> pieces;
        int32_t in_pool = 0;
        for (int64_t i = start; i < end; ++i) {
            std::string_view text = from[i];
            bool has_long = false;
            pieces.clear();
            const auto add = [&](std::string_view part) {
                pieces.push_back(tal_str_element(part, uint64_t(part.data() - base)));
                has_long |= tal_str_is_long(pieces.back());
            };
            for (size_t stop; (stop = text.find(separator)) != text.npos; text.remove_prefix(stop + separator.size()))
                add(text.substr(0, stop));
            add(text);
            ref list = tal_vec_new(TAL_STR, int64_t(pieces.size()));
            if (list.failed()) {
                full = true;
                // Leaves the loop and not the function, so that the lists made so far are still
                // counted for the pool below.
                break;
            }
            std::copy(pieces.begin(), pieces.end(), tal_data<tal_str_t>(list));
            list->len = int64_t(pieces.size());
            // A list with short pieces alone takes no hold of the pool. For the others the
            // reference they owe is noted here and added after the loop.
            if (has_long) list->pool = pool, ++in_pool;
            tal_items(out)[i] = list.detach();
        }
        // One count for all, since the threads would wait for each other at every single one.
        if (in_pool) __atomic_fetch_add(&pool->rc, in_pool, __ATOMIC_RELAXED);
    });
    return full ? q_err(Q_ERR_WSFULL) : done ? std::move(out) : q_err(Q_ERR_STOP);
}

// `:dir/file at its last slash, other names at each dot.
ref split_name(std::string_view name) {
    // Two parts are what a file handle gives: `:data/t.csv is `:data and `t.csv. Other names may
    // have more, `a.b.c three, and the vector grows.
    ref parts = tal_vec_new(TAL_SYM, 2);
    auto add = [&](std::string_view part) {
        const int64_t id = tal_sym_intern(part);
        // The append takes the vector over and hands back the result. Once that has failed, the
        // parts that follow are left out and the failure is returned.
        if (!parts.failed()) parts = tal_vec_append(std::move(parts), &id);
    };
    if (name.starts_with(':')) {
        // Without a slash `:t gives `:. and `t, and the file's name begins at 1, behind the colon.
        const size_t slash = name.rfind('/');
        add(slash == std::string_view::npos ? ":." : name.substr(0, slash));
        add(name.substr(slash == std::string_view::npos ? 1 : slash + 1));
        return parts;
    }
    for (size_t dot; (dot = name.find('.')) != std::string_view::npos; name.remove_prefix(dot + 1))
        add(name.substr(0, dot));
    add(name);
    return parts;
}

bool is_null_symbol(const tal_t* x) { return x->type == -TAL_SYM && tal_sym_text(x->i64).empty(); }

// The bytes of an atom, the greatest first; 0 for a type without them.
int bytes_of(const tal_t* x, uint8_t out[16]) {
    if (x->type == -TAL_GUID) return std::copy_n(tal_data<uint8_t>(x), 16, out), 16;
    // Vectors, symbols and types numbered above characters have no bytes here; their width of 0
    // also keeps the loop below from writing.
    const int width = x->type > 0 || x->type == -TAL_SYM || x->type < -TAL_CHARV ? 0 : tal_type_sizes[-x->type];
    // A 32-bit real atom keeps its value as a double, so it is narrowed to a float before its bits
    // are taken.
    const uint64_t word = x->type == -TAL_F32 ? std::bit_cast<uint32_t>(float(x->f64)) : uint64_t(x->i64);
    // The int 258 has width 4 and gives 0 0 1 2. Shifting the word makes this order the same
    // whatever the byte order of the machine.
    for (int i = 0; i < width; ++i) out[i] = uint8_t(word >> 8 * (width - 1 - i));
    return width;
}

ref bytes_from(const tal_t* y) {
    const int8_t type = y->type;
    if (type > 0) return q_err(Q_ERR_NYI);
    if (!q_type_is_int_atom(y) && type != -TAL_F32 && type != -TAL_F64) return q_err(Q_ERR_TYPE);
    uint8_t bytes[16];
    // The last argument fills `bytes` and gives their number. Arguments are evaluated before the
    // call, so the buffer is ready when it is read.
    return tal_vec_from_raw(TAL_U8, bytes, bytes_of(y, bytes));
}

ref bits_from(const tal_t* y) {
    const bool whole = q_type_is_int_atom(y) || y->type == -TAL_GUID || y->type == -TAL_U8 || y->type == -TAL_CHARV;
    if (!whole && y->type != -TAL_B8) return q_err(Q_ERR_TYPE);
    // Room for the widest atom, a guid: 16 bytes, or 128 bits.
    uint8_t bytes[16], bits[128];
    const int width = bytes_of(y, bytes);
    // The highest bit of each byte comes first: the byte 5 gives 0 0 0 0 0 1 0 1.
    for (int i = 0; i < 8 * width; ++i) bits[i] = bytes[i / 8] >> (7 - i % 8) & 1;
    // A boolean is one bit as it stands, not the eight of the byte that holds it.
    return y->type == -TAL_B8 ? tal_vec_from_raw(TAL_B8, &y->u8, 1) : tal_vec_from_raw(TAL_B8, bits, 8 * width);
}

// The other way. A byte alone is a short from bytes and a byte from bits.
ref atom_from(const uint8_t* bytes, int64_t width, bool from_bits) {
    if (width == 16) return tal_guid(bytes);
    uint64_t word = 0;
    // The first byte is the greatest: 1 2 gives 1 * 256 + 2 = 258. Stopping at 8 bytes loses
    // nothing, since greater widths are refused below.
    for (int64_t i = 0; i < width && i < 8; ++i) word = word << 8 | bytes[i];
    switch (width) {
    // The word is unsigned, so the byte 255 becomes the short 255 and not -1.
    case 1: return from_bits ? tal_u8(uint8_t(word)) : tal_i16(int16_t(word));
    case 2: return tal_i16(int16_t(word));
    case 4: return tal_i32(int32_t(word));
    case 8: return tal_i64(int64_t(word));
    default: return q_err(Q_ERR_NYI);
    }
}

ref atom_from_bits(const tal_t* y) {
    // Must begin as zeros, since the bits are or-ed in one at a time.
    uint8_t bytes[16] = {};
    // Checked before anything is written: more than 128 bits would run past the 16 bytes. No bits
    // at all pass here and are refused by atom_from for their width of 0.
    if (y->len % 8 || y->len > 128) return q_err(Q_ERR_NYI);
    for (int64_t i = 0; i < y->len; ++i) bytes[i / 8] |= uint8_t((tal_data<uint8_t>(y)[i] != 0) << (7 - i % 8));
    return atom_from(bytes, y->len / 8, true);
}

// ---- digits ----

// A base for every digit, or one for each (a mixed radix).
struct radix {
    // Borrows `x`, which must outlive the radix. An atom answers the same base at every place, a
    // vector its own item, so a vector must have an item for each place asked for.
    explicit radix(const tal_t* x) : of(x), each(x->type > 0) {}
    int64_t at(int64_t i) const { return each ? q_type_ivec_get(of, i) : q_type_as_i64(of); }
    const tal_t* of;
    bool each;
};

// Takes the type of a vector. An atom's negative type is refused, which decode relies on;
// digits_needed passes the absolute value instead. The last test needs the whole number types to
// be numbered in a row.
bool holds_digits(int8_t type) {
    return type == TAL_LIST || type == TAL_B8 || type == TAL_U8 || type == TAL_CHARV ||
           (type >= TAL_I16 && type <= TAL_I64);
}

// What counts of an item in digits: an int has 32 bits.
template <class T>
uint64_t whole(typename T::item x) {
    // Shorts and longs are widened with their sign, the rest without: the int -1 counts as
    // 4294967295, but the short -1 as 18446744073709551615.
    if constexpr (T::code == TAL_B8) return x != 0;
    else if constexpr (T::code == TAL_I16 || T::code == TAL_I64) return uint64_t(int64_t{x});
    else return std::make_unsigned_t<typename T::item>(x);
}

// The numbers of an atom or vector.
template <class F>
void each_whole(tal_t* x, F&& f) {
    with_type(x->type, [&]<class T>(type_tag<T>) {
        // For types whose items are not integers this is empty, and `f` is not called.
        if constexpr (std::is_integral_v<typename T::item>) {
            if (tal_is_atom(x)) return f(whole<T>(atom_item<T>(x)));
            for (auto item : items<typename T::item>(x)) f(whole<T>(item));
        }
    });
}

// Digits that the widest number in y takes; -1 when y cannot be written in digits.
int64_t digits_needed(const radix& base, tal_t* y) {
    nesting level;
    // -1 travels up through every list, so a single unfit item refuses the whole value.
    if (!y || !holds_digits(int8_t(std::abs(y->type))) || level.too_deep()) return -1;
    int64_t most = 0;
    if (y->type == TAL_LIST) {
        for (tal_t* item : std::span(tal_items(y), size_t(y->len))) {
            const int64_t digits = digits_needed(base, item);
            if (digits < 0) return -1;
            most = std::max(most, digits);
        }
        return most;
    }
    // An empty vector asks for no digits, even where the base has several.
    if (y->type > 0 && y->len == 0) return 0;
    // A mixed radix fixes the width, however small the numbers are.
    if (base.each) return base.of->len;
    uint64_t widest = 0;
    each_whole(y, [&](uint64_t n) { widest = std::max(widest, n); });
    // Runs at least once, so that 0 takes one digit. In base 10, 255 goes to 25, 2 and 0: three
    // digits. The base must be above 1 or this would not end; q_vs_wrap sees to that.
    do ++most;
    while (widest /= uint64_t(base.at(0)));
    return most;
}

// The last digit, which n loses.
int64_t take_digit(uint64_t& n, int64_t base) {
    // With n = 3661 and base 60 the digit is 1 and n becomes 61. A base of 0 or below takes all
    // that is left and leaves 0, so 0 60 60 splits 7325 into 2 2 5.
    const uint64_t all = std::exchange(n, base > 0 ? n / uint64_t(base) : 0);
    return int64_t(base > 0 ? all - n * uint64_t(base) : all);
}

ref digits_of(const radix& base, uint64_t n, int64_t width) {
    ref out = tal_vec_of_len(TAL_I64, width);
    // Goes from the last place to the first. What is left of `n` after the first place is dropped:
    // 90061 by 24 60 60 is 1 1 1, without the full day.
    for (int64_t i = width; !out.failed() && i-- > 0;) tal_data<int64_t>(out)[i] = take_digit(n, base.at(i));
    return out;
}

// A vector with items: the same digit of all its numbers is a row.
ref digits_of_each(const radix& base, tal_t* y, int64_t width) {
    // A copy, since each number is used up digit by digit while the rows are filled.
    buffer<uint64_t> numbers(y->len);
    if (!numbers) return q_err(Q_ERR_WSFULL);
    each_whole(y, [to = numbers.get()](uint64_t n) mutable { *to++ = n; });
    ref rows = tal_vec_of_len(TAL_LIST, width);
    for (int64_t digit = width; !rows.failed() && digit-- > 0;) {
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
        ref row = tal_vec_of_len(TAL_I64, y->len);
        if (row.failed()) return row;
        const int64_t b = base.at(digit);
        for (int64_t i = 0; i < y->len; ++i) tal_data<int64_t>(row)[i] = take_digit(numbers[i], b);
        // Remainders by a positive base cannot be null, so other rows need no such pass.
        if (b <= 0) tal_vec_mark_nulls(row); // what was left of the number stands there
        tal_items(rows)[digit] = row.detach();
    }
    return rows;
}

// A list gives one row for each digit, with an item for each of its own.
ref encode(const radix& base, tal_t* y, int64_t width) {
    if (y->type < 0) {
        uint64_t number = 0;
        each_whole(y, [&](uint64_t n) { number = n; });
        return digits_of(base, number, width);
    }
    // An empty typed vector goes on below and gives `width` empty rows; its items are not touched,
    // as the loops over them do not run.
    if (y->len && y->type != TAL_LIST) return digits_of_each(base, y, width);
    q_results encoded(y->len);
    // All items get the same width, so shorter numbers are filled with zeros in front: in base 10,
    // 5 and 123 become 0 0 5 and 1 2 3.
    for (int64_t i = 0; i < y->len && encoded.add(encode(base, tal_items(y)[i], width)); ++i) {
    }
    ref numbers = encoded.done_as_list();
    if (numbers.failed()) return numbers;
    q_results rows(width);
    // Turns items by digits into digits by items. The example above ends as the rows 0 1, 0 2 and
    // 5 3.
    for (int64_t digit = 0; digit < width; ++digit) {
        q_results row(y->len);
        for (int64_t i = 0; i < y->len && row.add(q_item(tal_items(numbers)[i], digit)); ++i) {
        }
        if (!rows.add(row.done_as_list())) break;
    }
    return rows.done_as_list();
}

bool is_real(int8_t type) { return type == TAL_F32 || type == TAL_F64 || type == -TAL_F32 || type == -TAL_F64; }

template <class Number>
Number item_as(const tal_t* x, int64_t i) {
    // An atom ignores `i`, so a single base serves every place.
    if (x->type < 0) return is_real(x->type) ? Number(x->f64) : Number(q_type_as_i64(x));
    switch (x->type) {
    case TAL_F64: return Number(tal_data<double>(x)[i]);
    case TAL_F32: return Number(tal_data<float>(x)[i]);
    case TAL_B8:
    case TAL_U8:
    case TAL_CHARV: return Number(tal_data<uint8_t>(x)[i]);
    default: return Number(q_type_ivec_get(x, i));
    }
}

// ((d0 * b1 + d1) * b2 + d2) ..., integers wrapping at 64 bits. `digit(i)` is null for a null.
template <class Number, class Digit>
ref horner(const tal_t* base, int64_t n, Digit digit) {
    Number total = 0;
    for (int64_t i = 0; i < n; ++i) {
        const auto [items, at] = digit(i);
        // One null digit makes the whole number null, whatever the others are.
        if (tal_vec_is_null(items, at)) return tal_typed_null(std::is_same_v<Number, double> ? -TAL_F64 : -TAL_I64);
        // The first base is multiplied by 0 and so has no effect: 24 60 60 with the digits 1 1 1
        // gives (1 * 60 + 1) * 60 + 1 = 3661. Unsigned arithmetic keeps the wrapping defined.
        total = total * item_as<Number>(base, i) + item_as<Number>(items, at);
    }
    if constexpr (std::is_same_v<Number, double>) return tal_f64(total);
    else return tal_i64(int64_t(total));
}

template <class Digit>
ref decode_one(const tal_t* base, bool real, int64_t n, Digit digit) {
    return real ? horner<double>(base, n, digit) : horner<uint64_t>(base, n, digit);
}

ref decode(tal_t* base, tal_t* y, bool real) {
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (base->type > 0 && base->len != y->len) return q_err(Q_ERR_LENGTH);
    using digit = std::pair<const tal_t*, int64_t>;
    if (y->type != TAL_LIST) {
        if (!holds_digits(y->type) && !is_real(y->type)) return q_err(Q_ERR_TYPE);
        return decode_one(base, real || is_real(y->type), y->len, [&](int64_t i) { return digit(y, i); });
    }
    // Must come before the first row is looked at.
    if (y->len == 0) return real ? tal_f64(0) : tal_i64(0);
    tal_t** rows = tal_items(y);
    const bool nested = rows[0]->type == TAL_LIST;
    bool even = true;
    for (int64_t i = 0; i < y->len; ++i) {
        const int8_t type = rows[i]->type;
        // Rows are either all lists or all vectors. Atoms fail here too, as their types are
        // negative.
        if ((type == TAL_LIST) != nested || (!holds_digits(type) && !(is_real(type) && type > 0)))
            return q_err(Q_ERR_TYPE);
        even &= rows[i]->len == rows[0]->len;
        // One row of reals makes every result real.
        real |= is_real(type);
    }
    if (!even) return q_err(Q_ERR_LENGTH);
    q_results out(rows[0]->len);
    for (int64_t c = 0; c < rows[0]->len; ++c) {
        ref number;
        if (nested) {
            // Item `c` of each row, in order, is a value of its own, decoded by the same rules one
            // level down.
            q_results column(y->len);
            for (int64_t i = 0; i < y->len && column.add(q_item(rows[i], c)); ++i) {
            }
            ref digits = column.done_as_list();
            number = digits.failed() ? std::move(digits) : decode(base, digits, real);
        } else {
            number = decode_one(base, real, y->len, [&](int64_t i) { return digit(rows[i], c); });
        }
        if (!out.add(std::move(number))) break;
    }
    if (nested) return out.done_as_list();
    // Without columns there is no number to take the type from, so the empty vector is given one.
    return rows[0]->len ? out.done() : q_type_empty(real ? TAL_F64 : TAL_I64);
}

// ---- joining ----

ref join(int8_t type, tal_t* list, std::string_view separator, bool behind_last) {
    std::string out;
    for (int64_t i = 0; i < list->len; ++i) {
        tal_t* item = tal_items(list)[i];
        std::string_view text;
        // A single character or byte is refused as an item, although q_vs_wrap takes a single
        // character as a text to split.
        const bool single = item->type == -TAL_CHARV || item->type == -TAL_U8;
        if (single || !q_text_of(item, &text, Q_TEXT_BYTES)) return q_err(Q_ERR_TYPE);
        out += text;
        // With `behind_last` the separator ends every item: "a" and "b" with a newline give
        // "a\nb\n". Without it, it stands between them.
        if (behind_last || i + 1 < list->len) out += separator;
    }
    return piece(type, out);
}

ref join_names(const tal_t* names) {
    std::string out;
    // The first name alone decides: `:dir`file gives `:dir/file, `a`b`c gives `a.b.c.
    const char between = names->len && tal_sym_text(tal_sym_at(names, 0)).starts_with(':') ? '/' : '.';
    for (int64_t i = 0; i < names->len; ++i) {
        if (i) out += between;
        out += tal_sym_text(tal_sym_at(names, i));
    }
    return tal_sym(tal_sym_intern(out));
}

} // namespace

ref q_vs_wrap(tal_t* x, tal_t* y) {
    std::string_view separator, text;
    if (const int8_t type = text_type(x)) {
        if (type == TAL_CHARV && y->type == TAL_STR && q_text_of(x, &separator) && !separator.empty())
            return split_each(y, separator);
        const bool single = y->type == -TAL_CHARV || y->type == -TAL_U8;
        // A byte on the left with a single byte or character on the right is no split; it goes on
        // to bytes_from.
        if (q_text_of(y, &text, Q_TEXT_BYTES) && !(type == TAL_U8 && single)) {
            q_text_of(x, &separator, Q_TEXT_BYTES);
            return split(type, text, separator);
        }
    }
    if (is_null_symbol(x)) {
        if (y->type == -TAL_SYM) return split_name(tal_sym_text(y->i64));
        return q_text_of(y, &text, Q_TEXT_BYTES) ? q_str_split_lines(text) : q_err(Q_ERR_TYPE);
    }
    if (x->type == -TAL_U8) return bytes_from(y);
    if (x->type == -TAL_B8) return bits_from(y);
    if (!q_type_is_int_atom(x) && !q_type_is_int_vec(x)) return q_err(Q_ERR_TYPE);
    const radix base(x);
    // A single base of 1 or less would keep digits_needed from ending. In a mixed radix such a
    // base is allowed and takes what is left.
    if (!base.each && base.at(0) <= 1) return q_err(Q_ERR_DOMAIN);
    const bool below_zero = y->type == -TAL_I64 && y->i64 < 0 && !tal_atom_is_null(y);
    // A negative long in base 2 shows its 63 lower bits without the sign: -1 gives 63 ones. The
    // null is kept out above.
    if (!base.each && base.at(0) == 2 && below_zero) return digits_of(base, uint64_t(y->i64) & INT64_MAX, 63);
    return q_unless_too_deep([&] {
        const int64_t width = digits_needed(base, y);
        return width < 0 ? q_err(Q_ERR_TYPE) : encode(base, y, width);
    });
}

// Many texts with a separator between them.
static ref join_texts(tal_t* strings, std::string_view separator) {
    const texts from(strings);
    // Needs at least one text, or the count of separators would wrap around; q_sv_wrap checks the
    // length first. The exact size is found before a character is copied.
    size_t size = separator.size() * size_t(from.size() - 1);
    for (int64_t i = 0; i < from.size(); ++i) size += from[i].size();
    ref out = tal_vec_of_len(TAL_CHARV, int64_t(size));
    if (out.failed()) return out;
    char* to = tal_data<char>(out);
    const auto add = [&](std::string_view text) { to = std::copy(text.begin(), text.end(), to); };
    for (int64_t i = 0; i < from.size(); ++i) {
        if (i) add(separator);
        add(from[i]);
    }
    return out;
}

ref q_sv_wrap(tal_t* x, tal_t* y) {
    std::string_view separator;
    const int8_t type = text_type(x);
    if (y->type == TAL_STR) {
        if (type == TAL_CHARV && y->len && q_text_of(x, &separator)) return join_texts(y, separator);
        // The list is no longer a string column, so this calls itself once and not again.
        const ref list = texts_as_list(y);
        return list.failed() ? list.share() : q_sv_wrap(x, list);
    }
    if (type && y->type == TAL_LIST && q_text_of(x, &separator, Q_TEXT_BYTES)) return join(type, y, separator, false);
    if (is_null_symbol(x)) {
        if (y->type == TAL_SYM) return join_names(y);
        return y->type == TAL_LIST ? join(TAL_CHARV, y, "\n", true) : q_err(Q_ERR_TYPE);
    }
    if (x->type == -TAL_U8)
        return y->type == TAL_U8 ? atom_from(tal_data<uint8_t>(y), y->len, false) : q_err(Q_ERR_TYPE);
    if (x->type == -TAL_B8) return y->type == TAL_B8 ? atom_from_bits(y) : q_err(Q_ERR_TYPE);
    const bool base = q_type_is_int_atom(x) || q_type_is_int_vec(x) || is_real(x->type);
    // Lets in more types than can be decoded, symbols among them; decode refuses those with the
    // same error.
    return base && y->type >= 0 && y->type <= TAL_SYM ? decode(x, y, is_real(x->type)) : q_err(Q_ERR_TYPE);
}
