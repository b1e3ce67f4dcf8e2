// Dyadic `0:`: writes lines, makes them from tables, and reads delimited, fixed-width and key-value text. What reads
// columns first cuts the text into fields, and then parses each column's fields as its type (lines.h).
#include <algorithm>
#include <sys/stat.h>

#include "interpreter/function.h"
#include "ops/items/item_text.h"
#include "ops/rows/texts.h"
#include "qlang/io/files/column_map.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/files/lines.h"
#include "qlang/io/files/named_files.h"
#include "qlang/run/evaluation.h"
#include "qlang/show/value_text.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/from_text.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "runtime/file.h"
#include "vec/sym.h"

namespace {

// The texts of a list; false when an item is none.
bool texts_of(tal_t* list, std::vector<std::string_view>* out) {
    // The views borrow from the list, which has to outlive them. After a false return `out` is
    // only partly filled.
    out->resize(size_t(list->len));
    for (int64_t i = 0; i < list->len; ++i) {
        std::string_view& text = (*out)[size_t(i)];
        if (list->type == TAL_STR) text = tal_str_view(list, i);
        else if (!q_text_of(tal_items(list)[i], &text)) return false;
    }
    return true;
}

ref write_lines(tal_t* target, tal_t* y) {
    std::vector<std::string_view> lines;
    if (!q_io_is_fsym(target) || !q_type_is_general(y) || !texts_of(y, &lines)) return q_err(Q_ERR_TYPE);
    size_t size = 0;
    // One more byte for the line feed: `ab` and `c` need 3 + 2 bytes, allocated once.
    for (std::string_view line : lines) size += line.size() + 1;
    std::string text;
    text.reserve(size);
    for (std::string_view line : lines) text.append(line).append(1, '\n');
    if (failure problem = q_io_write_all(q_io_file_path(target), {q_bytes(text)})) return problem;
    return share(target);
}

// ---- making lines ----

// What holds the end of a field or of a line stands in quotes; all else is written as it is, as other programs expect it.
void put_text(std::string& out, std::string_view text, char delimiter) {
    if (text.find(delimiter) == text.npos && text.find('\n') == text.npos) {
        out += text;
        return;
    }
    out += '"';
    // A quote within the field is doubled: with a comma as delimiter, `a"b,c` becomes `"a""b,c"`.
    for (char c : text) out.append(1 + (c == '"'), c);
    out += '"';
}

// Item i as `string` gives it; a date with hyphens, a month with its letter.
void put_field(std::string& out, const tal_t* column, int64_t i, char delimiter) {
    // `text` only borrows. What it may point to is declared out here, so that it lives until
    // put_text has copied it.
    std::string_view text;
    char bytes[2];
    text_out made;
    std::string dashed;
    switch (column->type) {
    // The result needs no look, as lines_of has refused lists with items that are no texts.
    case TAL_LIST: q_text_of(tal_items(column)[i], &text); break;
    case TAL_STR: text = tal_str_view(column, i); break;
    case TAL_SYM: text = tal_sym_text(tal_sym_at(column, i)); break;
    case TAL_CHARV: text = {tal_data<char>(column) + i, 1}; break;
    case TAL_U8:
        write_hex(bytes, tal_data<uint8_t>(column) + i, 1);
        text = {bytes, 2};
        break;
    default:
        // A null leaves the field empty.
        if (tal_vec_is_null(column, i)) return;
        q_fmt_item(made, column, i);
        text = made.view();
        if (column->type == TAL_DATE) {
            dashed = text;
            std::replace(dashed.begin(), dashed.end(), '.', '-');
            text = dashed;
        } else if (column->type == TAL_MONTH) {
            made.put('m');
            // Adding a character may have moved the buffer, so the view is taken anew.
            text = made.view();
        }
    }
    put_text(out, text, delimiter);
}

// Takes a table or a list of columns. All columns are checked before the lines are built, so the
// tasks that run later meet only types and lengths that they can write.
ref lines_of(tal_t* y, char delimiter) {
    std::vector<ref> columns;
    const bool table = y->type == TAL_TABLE;
    if (!table && y->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    const int64_t n = table ? tal_table_ncols(y) : y->len;
    // -1 until the first column has set the length. Without columns it stays so, and counts as no
    // rows below.
    int64_t rows = -1;
    for (int64_t c = 0; c < n; ++c) {
        // Enumerated columns are made plain first, so that put_field sees their symbols.
        ref column = q_enum_plain(table ? tal_table_get_col_idx(y, c) : tal_items(y)[c]);
        if (column.failed()) return column;
        std::vector<std::string_view> texts;
        // Atoms have negative types and are refused, as are types above TAL_STR and general lists
        // with anything but texts.
        if (column->type < 0 || column->type > TAL_STR || (column->type == TAL_LIST && !texts_of(column, &texts)))
            return q_err(Q_ERR_TYPE);
        if (rows >= 0 && column->len != rows) return q_err(Q_ERR_LENGTH);
        rows = column->len;
        columns.push_back(std::move(column));
    }
    std::string header;
    for (int64_t c = 0; c < n && table; ++c) {
        if (c) header += delimiter;
        put_text(header, tal_sym_text(tal_table_col_name(y, c)), delimiter);
    }
    constexpr int64_t per_task = 4096;
    ref lines = build_texts_in_parts(std::max<int64_t>(rows, 0) + table, per_task,
                                     [&](text_builder& to, int64_t i, int64_t end) {
                                         std::string line;
                                         if (table && i == 0) to.add(header), ++i;
                                         for (; i < end; ++i) {
                                             line.clear();
                                             for (size_t c = 0; c < columns.size(); ++c) {
                                                 if (c) line += delimiter;
                                                 put_field(line, columns[c], i - table, delimiter);
                                             }
                                             to.add(line);
                                         }
                                     });
    return tal_interrupted() ? q_err(Q_ERR_STOP) : std::move(lines);
}

// ---- reading ----

// `"S=;"`: keys of a type, what stands behind them, what ends a pair. `"S=*;"`: values may be quoted.
ref key_values(std::string_view format, std::string_view text) {
    // file_text lets only formats of three or four characters through, so the places read here
    // exist.
    const bool quotes = format.size() == 4;
    // Setting this bit makes capital letters small, so `S` and `s` mean the same.
    const char letter = char(format[0] | 32);
    const int8_t type = letter == 'i' ? TAL_I32 : letter == 'j' ? TAL_I64 : letter == 's' ? TAL_SYM : 0;
    if (!type || (quotes && format[2] != '*')) return q_err(Q_ERR_TYPE);
    const char separator = format[1], end = format.back();
    q_results keys(8), values(8);
    for (size_t at = 0; at < text.size();) {
        // Looks for the end of the pair outside quotes. A doubled quote flips `open` twice and so
        // changes nothing. With `"S=*;"`, `a="x;y";b=2` is cut into `a="x;y"` and `b=2`.
        size_t stop = at;
        for (bool open = false; stop < text.size() && (open || text[stop] != end); ++stop)
            open ^= quotes && text[stop] == '"';
        const std::string_view pair = text.substr(at, stop - at);
        at = stop + 1;
        // Ends that follow each other, or one at the very start, make no pair.
        if (pair.empty()) continue;
        // Without a separator the whole pair is the key and the value is empty. Only the first
        // separator counts: `a=b=c` has the key `a` and the value `b=c`.
        const size_t middle = std::min(pair.find(separator), pair.size());
        std::string_view value = pair.substr(std::min(middle + 1, pair.size()));
        std::string plain;
        if (quotes && value.size() >= 2 && value.front() == '"' && value.back() == '"') {
            value = value.substr(1, value.size() - 2);
            // Of a doubled quote one is kept: `"x""y"` gives `x"y`. `value` then points into
            // `plain`, which is why that is declared outside.
            for (size_t i = 0; i < value.size(); ++i) {
                plain += value[i];
                if (value[i] == '"' && i + 1 < value.size() && value[i + 1] == '"') ++i;
            }
            value = plain;
        }
        if (!keys.add(q_tok(type, pair.substr(0, middle))) || !values.add(tal_charv(value))) break;
    }
    return tal_list_of(q_typed_empty_like(keys.done(), q_type_empty(type).get()), values.done_as_list());
}

// A large file is mapped, so that its text is not held beside the columns.
ref file_bytes(const q_io_part& from) {
    constexpr int64_t worth_mapping = 1 << 20;
    const bool local = !tal_eval_get_restricted() && !q_io_is_address(from.path);
    // Only a whole, uncompressed file is mapped. Where any condition fails, or no mapping can be
    // made, nothing is reported here and the ordinary read below takes over.
    if (local && from.offset == 0 && from.length < 0 && q_io_zip_length(from.path) < 0) {
        const tal_file file = tal_file_open(from.path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
        struct stat about;
        if (file && fstat(file.get(), &about) == 0 && about.st_size >= worth_mapping) {
            if (std::optional<ref> mapped = q_column_map(file.get(), 0, TAL_U8, about.st_size))
                return std::move(*mapped);
        }
    }
    return q_io_resource_read(from.path, from.offset, from.length);
}

// Where the lines come from. `one` tells a single record, given as a text without a line feed.
failure read_lines(tal_t* y, q_lines* out, bool* one) {
    std::string_view text;
    *one = false;
    // A list that begins with a symbol names a part of a file. A list of lines begins with a text,
    // so the two cannot be confused.
    const bool part = y->type == TAL_LIST && (y->len == 2 || y->len == 3) && tal_items(y)[0]->type == -TAL_SYM;
    if (y->type == -TAL_SYM || part) {
        q_io_part from;
        failure problem;
        if (part) problem = q_io_file_triple(y, true, &from);
        else from.path = q_io_path_operand(y);
        if (problem) return problem;
        // The lines will be views into these bytes, so `out` keeps them.
        out->held = file_bytes(from);
        if (out->held.failed()) return std::move(out->held);
        const std::string_view bytes = chars_of(out->held);
        // A mark can stand only at the start of a file; bytes from a later offset are taken as
        // they are.
        return out->split(from.offset ? bytes : tal_text_after_mark(bytes));
    }
    if (q_type_is_general(y)) {
        if (!texts_of(y, &out->lines)) return q_err(Q_ERR_TYPE);
        return {};
    }
    if (!q_text_of(y, &text)) return q_err(Q_ERR_TYPE);
    *one = text.find('\n') == text.npos;
    // One line feed is enough to make it lines: `1,2` is a record, but `1,2` with a line feed
    // behind it is a list of one line.
    if (!*one) return out->split(text);
    out->lines = {text};
    return {};
}

ref single_record(const std::vector<q_field>& fields, std::string_view line, char delimiter) {
    std::vector<std::string_view> texts(fields.size());
    // Views may point into these strings, and a deque does not move its elements when it grows at
    // the end.
    std::deque<std::string> unquoted;
    q_split_fields(line, delimiter, texts, 1, unquoted);
    q_results out(int64_t(fields.size()));
    for (size_t i = 0; i < fields.size(); ++i) {
        // A negative type marks a field that is read past and left out of the result.
        if (fields[i].type < 0) continue;
        if (!out.add(fields[i].type == TAL_LIST ? tal_charv(texts[i]) : q_tok(fields[i].type, texts[i]))) break;
    }
    return out.done();
}

// The header names every field, but `columns` holds only those that are kept, so they are counted
// apart. If the second of three fields is skipped, header `a,b,c` gives `a` the first column and
// `c` the second.
ref with_header(const std::vector<q_field>& fields, std::string_view header, char delimiter, tal_t* columns) {
    std::vector<std::string_view> names(fields.size());
    std::deque<std::string> unquoted;
    q_split_fields(header, delimiter, names, 1, unquoted);
    ref table = tal_table_new(columns->len);
    int64_t column = 0;
    for (size_t i = 0; i < fields.size() && !table.failed(); ++i) {
        if (fields[i].type < 0) continue;
        const ref name = q_tok(TAL_SYM, names[i]);
        if (name.failed()) return name.share();
        table = tal_table_add_col(std::move(table), name->i64, tal_items(columns)[column++]);
    }
    return table;
}

ref read_fixed(std::vector<q_field>& fields, tal_t* widths, tal_t* y) {
    // Skipped fields need a width, too, since it moves the offset of those behind them.
    if (int64_t(fields.size()) != widths->len || fields.empty()) return q_err(Q_ERR_LENGTH);
    int64_t offset = 0;
    for (size_t i = 0; i < fields.size(); ++i) {
        const int64_t width = q_type_ivec_get(widths, int64_t(i));
        if (width < 1) return q_err(Q_ERR_DOMAIN);
        // Each field starts where the one before ends: widths 3 5 2 give the offsets 0 3 8.
        fields[i].offset = offset;
        fields[i].width = width;
        if (__builtin_add_overflow(offset, width, &offset)) return q_err(Q_ERR_LIMIT);
    }
    // Without a delimiter, fields are found by their offset and width.
    if (y->type == -TAL_SYM) return q_columns_of_file(fields, q_io_path_operand(y), nullptr);
    q_lines lines;
    bool one;
    // `one` is not asked for here: a single text still gives columns, with one row.
    if (failure problem = read_lines(y, &lines, &one)) return problem;
    return q_columns_of_lines(fields, lines.lines, nullptr);
}

// (types;widths), (types;delimiter), (types;enlist delimiter), and a flag: quoted fields may hold line feeds.
ref read_text(tal_t* format, tal_t* y) {
    tal_t** item = tal_items(format);
    std::string_view letters, delimiter;
    std::vector<q_field> fields;
    // The type letters have to be a text, even if there is only one; a character atom is refused.
    if (item[0]->type == -TAL_CHARV || !q_text_of(item[0], &letters) || !q_fields_of(letters, &fields))
        return q_err(Q_ERR_TYPE);
    if (format->len == 2 && q_type_is_int_vec(item[1])) return read_fixed(fields, item[1], y);
    // The enlisted delimiter may be a vector of one character, or a list that holds it as its one
    // item.
    tal_t* by = item[1]->type == TAL_LIST && item[1]->len == 1 ? tal_items(item[1])[0] : item[1];
    if (fields.empty() || !q_text_of(by, &delimiter) || delimiter.size() != 1) return q_err(Q_ERR_TYPE);
    // An atom such as `","` gives plain columns. An enlisted one says that the first line holds
    // names, and gives a table.
    const bool table = item[1]->type >= 0;
    int64_t multiline = 0;
    // The flag has to be an integer; a boolean atom is refused.
    if (format->len == 3 && (item[2]->type == -TAL_B8 || !(q_type_count_i64(item[2], &multiline))))
        return q_err(Q_ERR_TYPE);

    // Joining lines within quotes is done on a list of lines, so a file with the flag takes the
    // way below.
    if (y->type == -TAL_SYM && !multiline) {
        std::string header;
        const ref columns =
            q_columns_of_file(fields, q_io_path_operand(y), delimiter.data(), table ? &header : nullptr);
        return columns.failed() || !table ? columns.share() : with_header(fields, header, delimiter[0], columns);
    }
    q_lines lines;
    bool one;
    if (failure problem = read_lines(y, &lines, &one)) return problem;
    // Comes before the header is looked at: a text without a line feed gives its values even where
    // the delimiter is enlisted.
    if (one) return single_record(fields, lines.lines[0], delimiter[0]);
    if (multiline) lines.join_quoted();
    // 0 or 1. Input without lines has no header to skip, and its names are split from an empty
    // text.
    const size_t skip = table && !lines.lines.empty();
    const ref columns = q_columns_of_lines(fields, std::span(lines.lines).subspan(skip), delimiter.data());
    if (columns.failed() || !table) return columns.share();
    return with_header(fields, skip ? lines.lines[0] : std::string_view(), delimiter[0], columns);
}

// The type of `x` chooses: a symbol writes lines to a file, a character makes lines, a text reads
// keys and values, and a list of two or three reads columns. A text of another length is refused
// at once.
ref file_text(tal_t* x, tal_t* y) {
    std::string_view text, record;
    if (x->type == -TAL_SYM) return write_lines(x, y);
    if (x->type == -TAL_CHARV) return lines_of(y, char(x->u8));
    if (q_text_of(x, &text)) {
        if (text.size() != 3 && text.size() != 4) return q_err(Q_ERR_TYPE);
        return q_text_of(y, &record) ? key_values(text, record) : q_err(Q_ERR_TYPE);
    }
    return x->type == TAL_LIST && (x->len == 2 || x->len == 3) ? read_text(x, y) : q_err(Q_ERR_TYPE);
}

} // namespace

ref q_io_filetext(tal_t* x, tal_t* y) {
    if (!x || !y) return q_err(Q_ERR_TYPE);
    // Holds the format during the whole call, as file_text works with views into it.
    const ref format = texts_as_list(x);
    return format.failed() ? format.share() : q_catch_full([&] { return file_text(format, y); });
}

// -14!: a text as one field.
ref q_io_filetext_csv_quote(tal_t* x) {
    std::string_view text;
    if (!q_text_of(x, &text)) return q_err(Q_ERR_TYPE);
    std::string out;
    put_text(out, text, ',');
    return tal_charv(out);
}
