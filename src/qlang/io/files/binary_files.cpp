// Dyadic `1:`: writes bytes and the raw items of vectors, and reads records of fixed width into columns.
#include <string>
#include <vector>

#include "interpreter/function.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/wire/number_bytes.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"
#include "runtime/ascii.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

// Three ways to the file: compressed when `zip` is given, which takes a byte vector only; text as
// its characters; other values as their raw items. On success the answer is the target itself.
ref save(tal_t* target, tal_t* y, const q_io_zip_how* zip) {
    if (!q_io_is_fsym(target) || !y) return q_err(Q_ERR_TYPE);
    const std::string path = q_io_file_path(target);
    failure problem;
    std::string_view text;
    if (zip) {
        if (y->type != TAL_U8) return q_err(Q_ERR_NYI);
        if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
        const ref file = q_io_zip({tal_data<uint8_t>(y), size_t(y->len)}, *zip);
        if (file.failed()) return file.share();
        problem = q_io_write_all(path, {{tal_data<uint8_t>(file), size_t(file->len)}});
    } else if (q_text_of(y, &text)) {
        problem = q_io_write_all(path, {q_bytes(text)});
    } else {
        // An atom becomes a vector of one, so that its item is written from the same place as a
        // vector's. Mixed lists, symbols and types beyond TAL_TIME are refused.
        const ref items = y->type < 0 ? q_enlist(y) : share(y);
        if (items.failed()) return items.share();
        if (items->type <= 0 || items->type == TAL_SYM || items->type > TAL_TIME) return q_err(Q_ERR_NYI);
        // Neither type nor count goes along: who reads the file must name the letters and widths
        // again.
        problem = q_io_write_all(path, {{tal_data<uint8_t>(items), size_t(items->len) * tal_width(items)}});
    }
    if (problem) return problem;
    return share(target);
}

struct field {
    char letter; // ' ' skipped, '*' text, 's' symbol, else a type's
    int64_t offset, width;
};

// Turns letters and widths into places within a record. `*record` must come in as 0 and serves as
// the running offset: letters " *s" with widths 2 3 4 give offsets 0, 2 and 5, and leave 9. As
// there is at least one field and no width is below 1, the caller can divide by it.
failure fields_of(std::string_view letters, tal_t* widths, std::vector<field>* out, int64_t* record) {
    if (letters.empty() || int64_t(letters.size()) != widths->len) return q_err(Q_ERR_LENGTH);
    for (size_t i = 0; i < letters.size(); ++i) {
        const char letter = letters[i];
        const int64_t width = q_type_ivec_get(widths, int64_t(i));
        if (width < 1) return q_err(Q_ERR_DOMAIN);
        if (letter != ' ' && letter != '*' && letter != 's') {
            const int8_t type = letter >= 'a' && letter <= 'z' ? q_type_of_char(letter) : 0;
            if (type <= 0) return q_err(Q_ERR_TYPE);
            // `column` chooses the item it loads by this width but allocates by the letter, so the
            // two must agree.
            if (width != tal_type_sizes[type]) return q_err(Q_ERR_DOMAIN);
        }
        out->push_back({letter, *record, width});
        if (__builtin_add_overflow(*record, width, record)) return q_err(Q_ERR_LIMIT);
    }
    return {};
}

// Each text keeps its full width, padding included, unlike a symbol.
ref text_column(const field& f, const uint8_t* first, int64_t record, int64_t n) {
    ref out = tal_vec_of_len(TAL_LIST, n);
    if (out.failed()) return out;
    for (int64_t i = 0; i < n; ++i) {
        ref text = tal_charv({reinterpret_cast<const char*>(first + i * record), size_t(f.width)});
        if (text.failed()) return text;
        tal_items(out)[i] = text.detach();
    }
    return out;
}

ref symbol_column(const field& f, const uint8_t* first, int64_t record, int64_t n) {
    std::vector<std::string_view> texts;
    texts.resize(size_t(n));
    for (int64_t i = 0; i < n; ++i) {
        // These are views into the data, which must stay until the symbols are interned below. The
        // length 2 is spelled out because the set contains a zero byte, which would otherwise end
        // it.
        texts[size_t(i)] = trim_end({reinterpret_cast<const char*>(first + i * record), size_t(f.width)}, {" \0", 2});
    }
    ref out = tal_vec_of_len(TAL_SYM, n);
    if (out.failed()) return out;
    return tal_sym_intern_many(texts.data(), n, tal_data<int64_t>(out)) ? std::move(out) : q_err(Q_ERR_WSFULL);
}

ref column(const field& f, byte_span data, int64_t record, int64_t n, bool swap) {
    const uint8_t* first = data.data() + f.offset;
    if (f.letter == '*') return text_column(f, first, record, n);
    if (f.letter == 's') return symbol_column(f, first, record, n);
    ref out = tal_vec_of_len(q_type_of_char(f.letter), n);
    if (out.failed()) return out;
    // Types of the same width share a loop, as only bits are moved. Each range writes its own rows
    // of the result.
    const bool all = with_width(uint32_t(f.width), [&]<class Item>(type_tag<Item>) {
        Item* to = tal_data<Item>(out);
        return parallel_range(n, [=](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) to[i] = wire_load<Item>(first + i * record, swap);
        });
    });
    if (!all) return q_err(Q_ERR_STOP);
    // Any byte but 0 counts as true, and is stored as 1.
    if (f.letter == 'b')
        for (uint8_t& flag : items<uint8_t>(out)) flag = flag != 0;
    // The items were written past the vector's own functions, so this has to wait until all of
    // them are there.
    tal_vec_mark_nulls(out);
    return out;
}

ref read_records(tal_t* format, tal_t* y) {
    tal_t *letters = tal_items(format)[0], *widths = tal_items(format)[1];
    // The order of the pair gives the byte order: letters first reads items as they lie, widths
    // first swaps their bytes.
    const bool big_endian = q_type_is_int_vec(letters);
    if (big_endian) std::swap(letters, widths);
    std::string_view text;
    if (letters->type == -TAL_CHARV || !q_text_of(letters, &text) || !q_type_is_int_vec(widths))
        return q_err(Q_ERR_TYPE);

    // Owns what is read below. `y` and `data` then point into it, so it has to outlive the making
    // of the columns.
    ref file;
    byte_span data;
    std::string_view chars;
    if (y->type == -TAL_SYM || y->type == TAL_LIST) {
        q_io_part part;
        failure problem;
        if (y->type == TAL_LIST) problem = q_io_file_triple(y, true, &part);
        else part.path = q_io_path_operand(y);
        if (problem) return problem;
        file = q_io_resource_read(part.path, part.offset, part.length);
        if (file.failed()) return file;
        y = file;
    }
    if (y->type == TAL_U8) data = {tal_data<uint8_t>(y), size_t(y->len)};
    else if (q_text_of(y, &chars)) data = q_bytes(chars);
    else return q_err(Q_ERR_TYPE);

    std::vector<field> fields;
    int64_t record = 0;
    if (failure problem = fields_of(text, widths, &fields, &record)) return problem;
    // Rounds down, so an incomplete record at the end is dropped: 20 bytes in records of 9 make 2
    // rows.
    const int64_t n = int64_t(data.size()) / record;
    ref out = tal_list_new(int64_t(fields.size()));
    for (const field& f : fields) {
        // A skipped field has moved the offsets of those after it, but gives no column.
        if (f.letter == ' ') continue;
        ref made = column(f, data, record, n, big_endian);
        if (made.failed()) return made;
        out = tal_list_push(std::move(out), std::move(made));
        if (out.failed()) break;
    }
    return out;
}

} // namespace

// The left side decides: a symbol writes, a list of two reads records, a list of four writes with
// the block size, algorithm and level it names.
ref q_io_filebinary(tal_t* x, tal_t* y) {
    if (!x || !y) return q_err(Q_ERR_TYPE);
    if (x->type == -TAL_SYM) return save(x, y, nullptr);
    if (x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    if (x->len == 2) return q_catch_full([&] { return read_records(x, y); });
    q_io_zip_how how;
    tal_t** item = tal_items(x);
    if (x->len != 4 || item[0]->type != -TAL_SYM || !q_type_strict_i64(item[1], &how.log2_block) ||
        !q_type_strict_i64(item[2], &how.algorithm) || !q_type_strict_i64(item[3], &how.level)) {
        return q_err(Q_ERR_TYPE);
    }
    // Algorithm 0 means no compression, and then `y` need not be bytes.
    return q_catch_full([&] { return save(item[0], y, how.algorithm ? &how : nullptr); });
}
