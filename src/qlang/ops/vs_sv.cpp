// `vs` takes a value apart (text at a separator, names, bytes, bits, digits) and `sv` puts it together. The left side
// chooses: text is a separator, a null symbol stands for that of names or lines, a byte or boolean asks for bytes or
// bits, a number is the base of digits (digits.cpp).
#include <algorithm>
#include <string>

#include "ops/rows/texts.h"
#include "qlang/ops/vs_sv.h"
#include "qlang/values/items.h"
#include "qlang/values/names.h"
#include "qlang/values/text_lists.h"
#include "runtime/interrupt.h"
#include "vec/sym.h"

namespace {

// Whether the left operand asks for text or for bytes; pieces are of that type too.
int8_t text_type(const tal_t* x) {
    // The result doubles as a yes or no: 0 means that x asks for neither, and the callers then try
    // the null symbol, bytes, bits and digits.
    if (x->type == TAL_CHARV || x->type == -TAL_CHARV || x->type == -TAL_STR) return TAL_CHARV;
    return x->type == TAL_U8 || x->type == -TAL_U8 ? TAL_U8 : 0;
}
// The pieces of each text, as short string vectors: they lie where the texts do.
ref split_each(tal_t* strings, std::string_view separator) {
    const texts from(strings);
    // Long pieces are stored as offsets from the start of this pool, so nothing is copied; the
    // lists made from them must keep the pool alive.
    tal_t* pool = tal_str_pool(strings);
    const char* base = pool ? tal_data<char>(pool) : nullptr;
    ref out = tal_vec_of_len(TAL_LIST, from.size());
    if (out.failed()) return out;
    // Several threads may set it, hence atomic. It is looked at before `done`, so that running out
    // of memory is not reported as a stop.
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
            // The separator must not be empty: it would be found at 0 and remove nothing, without
            // end. "a,b," at "," gives "a", "b" and, by the add after the loop, "".
            for (size_t stop; (stop = text.find(separator)) != text.npos; text.remove_prefix(stop + separator.size()))
                add(text.substr(0, stop));
            add(text);
            ref list = tal_vec_new(TAL_STR, int64_t(pieces.size()));
            if (list.failed()) {
                full = true;
                // Leaving the loop instead of returning lets the count below still cover the lists
                // already made, which point to the pool.
                break;
            }
            std::copy(pieces.begin(), pieces.end(), tal_data<tal_str_t>(list));
            list->len = int64_t(pieces.size());
            // The pool's count lags behind until the range is done; meanwhile the borrowed
            // `strings` keeps the pool alive.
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
    ref parts = tal_vec_new(TAL_SYM, 2);
    auto add = [&](std::string_view part) {
        const int64_t id = tal_sym_intern(part);
        // After a failed append `parts` holds the error, and further pieces are passed over until
        // it is returned.
        if (!parts.failed()) parts = tal_vec_append(std::move(parts), &id);
    };
    if (name.starts_with(':')) {
        const size_t slash = name.rfind('/');
        // `:dir/file gives `:dir`file. Without a slash the directory is the current one, so `:file
        // gives `:.`file.
        add(slash == std::string_view::npos ? ":." : name.substr(0, slash));
        add(name.substr(slash == std::string_view::npos ? 1 : slash + 1));
        return parts;
    }
    // `a.b.c gives `a`b`c; a name without dots gives a list of one.
    for (size_t dot; (dot = name.find('.')) != std::string_view::npos; name.remove_prefix(dot + 1))
        add(name.substr(0, dot));
    add(name);
    return parts;
}

bool is_null_symbol(const tal_t* x) { return x->type == -TAL_SYM && tal_sym_text(x->i64).empty(); }

// The bytes of an atom, the greatest first; 0 for a type without them.
int bytes_of(const tal_t* x, uint8_t out[16]) {
    // A guid is already a row of bytes and is copied in its stored order, while numbers are taken
    // apart by shifts below.
    if (x->type == -TAL_GUID) return std::copy_n(tal_data<uint8_t>(x), 16, out), 16;
    const int width = x->type > 0 || x->type == -TAL_SYM || x->type < -TAL_CHARV ? 0 : tal_type_sizes[-x->type];
    // A real is held as a double in its atom, so it is narrowed first to get the four bytes of its
    // own type.
    const uint64_t word = x->type == -TAL_F32 ? std::bit_cast<uint32_t>(float(x->f64)) : uint64_t(x->i64);
    // With width 2, 258 is shifted by 8 and then by 0, giving 1 and 2.
    for (int i = 0; i < width; ++i) out[i] = uint8_t(word >> 8 * (width - 1 - i));
    return width;
}

ref bytes_from(const tal_t* y) {
    const int8_t type = y->type;
    if (type > 0) return q_err(Q_ERR_NYI);
    // bytes_of could also take a guid apart, but it is refused here; bits_from accepts one.
    if (!q_type_is_int_atom(y) && type != -TAL_F32 && type != -TAL_F64) return q_err(Q_ERR_TYPE);
    uint8_t bytes[16];
    // bytes_of runs while the arguments are evaluated, so the buffer is filled before
    // tal_vec_from_raw reads it.
    return tal_vec_from_raw(TAL_U8, bytes, bytes_of(y, bytes));
}

ref bits_from(const tal_t* y) {
    const bool whole = q_type_is_int_atom(y) || y->type == -TAL_GUID || y->type == -TAL_U8 || y->type == -TAL_CHARV;
    if (!whole && y->type != -TAL_B8) return q_err(Q_ERR_TYPE);
    uint8_t bytes[16], bits[128];
    const int width = bytes_of(y, bytes);
    // The highest bit of each byte comes first: the byte 5 gives 00000101b. A guid fills all 128
    // places.
    for (int i = 0; i < 8 * width; ++i) bits[i] = bytes[i / 8] >> (7 - i % 8) & 1;
    // A boolean atom is one bit, not the eight of the byte that stores it.
    return y->type == -TAL_B8 ? tal_vec_from_raw(TAL_B8, &y->u8, 1) : tal_vec_from_raw(TAL_B8, bits, 8 * width);
}

// The other way. A byte alone is a short from bytes and a byte from bits.
ref atom_from(const uint8_t* bytes, int64_t width, bool from_bits) {
    if (width == 16) return tal_guid(bytes);
    uint64_t word = 0;
    // Bytes come greatest first, so 1 2 builds 1 and then 256+2=258. The bound of 8 keeps to what
    // fits the word; other widths end in the default case.
    for (int64_t i = 0; i < width && i < 8; ++i) word = word << 8 | bytes[i];
    switch (width) {
    case 1: return from_bits ? tal_u8(uint8_t(word)) : tal_i16(int16_t(word));
    case 2: return tal_i16(int16_t(word));
    case 4: return tal_i32(int32_t(word));
    case 8: return tal_i64(int64_t(word));
    default: return q_err(Q_ERR_NYI);
    }
}

ref atom_from_bits(const tal_t* y) {
    // Must start as zeros, because the bits are or-ed in one at a time.
    uint8_t bytes[16] = {};
    // At most 128 bits fit the 16 bytes, and they must fill whole bytes. An empty vector or 24
    // bits pass here, but atom_from refuses widths 0 and 3.
    if (y->len % 8 || y->len > 128) return q_err(Q_ERR_NYI);
    for (int64_t i = 0; i < y->len; ++i) bytes[i / 8] |= uint8_t((tal_data<uint8_t>(y)[i] != 0) << (7 - i % 8));
    return atom_from(bytes, y->len / 8, true);
}

// ---- joining ----

ref join(int8_t type, tal_t* list, std::string_view separator, bool behind_last) {
    // Two passes: the first checks the items and adds up the size, the second copies into a vector
    // of exactly that length. "ab" and "c" with ", " count 2+2+1+2, less the last 2, which is 5.
    size_t size = 0;
    for (tal_t* item : std::span(tal_items(list), size_t(list->len))) {
        std::string_view text;
        const bool single = item->type == -TAL_CHARV || item->type == -TAL_U8;
        // An atom of one character or byte is refused even where it could be read as text: the
        // items must be lists.
        if (single || !q_text_of(item, &text, Q_TEXT_BYTES)) return q_err(Q_ERR_TYPE);
        size += text.size() + separator.size();
    }
    // Without the test of the length an empty list would take the size below zero, which wraps
    // round as it is unsigned.
    if (list->len && !behind_last) size -= separator.size();
    ref out = tal_vec_of_len(type, int64_t(size));
    if (out.failed()) return out;
    char* const end = copy_texts(tal_data<char>(out), 0, list->len, separator, [list](char* to, int64_t i) {
        std::string_view text;
        // The answer needs no check, since the first pass has accepted the same item.
        q_text_of(tal_items(list)[i], &text, Q_TEXT_BYTES);
        return copy_text(to, text);
    });
    if (list->len && behind_last) copy_text(end, separator);
    return out;
}

} // namespace

ref q_vs(tal_t* x, tal_t* y) {
    std::string_view separator, text;
    if (const int8_t type = text_type(x)) {
        // An empty separator must not reach split_each, whose search would not end.
        if (type == TAL_CHARV && y->type == TAL_STR && q_text_of(x, &separator) && !separator.empty())
            return split_each(y, separator);
        const bool single = y->type == -TAL_CHARV || y->type == -TAL_U8;
        // With a byte on the left, a single character or byte is no text to split but a value
        // whose bytes are wanted, so it goes on to bytes_from.
        if (q_text_of(y, &text, Q_TEXT_BYTES) && !(type == TAL_U8 && single)) {
            q_text_of(x, &separator, Q_TEXT_BYTES);
            return q_str_split(type, text, separator);
        }
    }
    if (is_null_symbol(x)) {
        if (y->type == -TAL_SYM) return split_name(tal_sym_text(y->i64));
        return q_text_of(y, &text, Q_TEXT_BYTES) ? q_str_split_lines(text) : q_err(Q_ERR_TYPE);
    }
    if (x->type == -TAL_U8) return bytes_from(y);
    if (x->type == -TAL_B8) return bits_from(y);
    return q_digits_of(x, y);
}

ref q_sv(tal_t* x, tal_t* y) {
    std::string_view separator;
    const int8_t type = text_type(x);
    if (y->type == TAL_STR) {
        if (type == TAL_CHARV && y->len && q_text_of(x, &separator)) return joined_texts(y, separator);
        // What joined_texts does not take, such as an empty vector or another left side, is turned
        // into a general list and goes through the branches below.
        const ref list = texts_as_list(y);
        return list.failed() ? list.share() : q_sv(x, list);
    }
    if (type && y->type == TAL_LIST && q_text_of(x, &separator, Q_TEXT_BYTES)) return join(type, y, separator, false);
    if (is_null_symbol(x)) {
        if (y->type == TAL_SYM) return tal_sym(q_join_names(y));
        // Lines get a newline behind the last one too: "a" and "b" give "a\nb\n".
        return y->type == TAL_LIST ? join(TAL_CHARV, y, "\n", true) : q_err(Q_ERR_TYPE);
    }
    // An atom only: a byte vector on the left was a separator if y is a general list, and
    // otherwise falls through to the digits.
    if (x->type == -TAL_U8)
        return y->type == TAL_U8 ? atom_from(tal_data<uint8_t>(y), y->len, false) : q_err(Q_ERR_TYPE);
    if (x->type == -TAL_B8) return y->type == TAL_B8 ? atom_from_bits(y) : q_err(Q_ERR_TYPE);
    return q_from_digits(x, y);
}
