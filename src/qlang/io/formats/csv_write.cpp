// How a column puts an item is chosen once. Columns of lists and other values become texts before.
#include "qlang/io/formats/csv_write.h"

#include <algorithm>

#include "ops/rows/column.h"
#include "qlang/io/formats/exact_text.h"
#include "qlang/io/formats/row_text.h"
#include "qlang/run/evaluation.h"
#include "qlang/show/value_text.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/interrupt.h"

namespace {

// A null writes nothing, which leaves its field empty. Infinities are caught first, because
// write_exact leaves their look to the format: a negative one comes out as "-inf" for floats and
// "-infinity" for instants.
template <class T>
void put_number(text_buffer& to, typename T::item x) {
    if constexpr (T::cls == type_class::real || T::cls == type_class::instant) { // what SQL knows of them
        constexpr std::string_view word = T::cls == type_class::real ? "inf" : "infinity";
        if (T::code != TAL_MONTH && (x == T::infinity() || x == -T::infinity())) {
            if (x < 0) to.put('-');
            return to.put(word);
        }
    }
    // Room for the longest item is asked for before writing, since write_exact does not check how
    // much there is.
    if (!T::is_null(x)) to.wrote(write_exact<T>(to.room(longest_item_text), x));
}

// A value of any kind as one text. The items of a list stand side by side.
void put_value(text_buffer& to, tal_t* x, std::string_view between) {
    std::string_view text;
    if (tal_is_null(x)) return;
    if (q_text_of(x, &text, Q_TEXT_SYMBOLS)) return to.put(text);
    // An enumerated atom is kept out of this branch, so that q_enum_plain can first turn it into
    // its plain value further down.
    if (x->type < 0 && !q_enum_is(x)) {
        return with_type(x->type, [&]<class T>(type_tag<T>) {
            if constexpr (T::cls != type_class::symbol && T::cls != type_class::character)
                put_number<T>(to, atom_item<T>(x));
        });
    }
    const q_depth level;
    if (tal_interrupted()) return; // nobody gets what comes of it
    // Each level of nesting takes one q_depth. When there are too many, a list is not walked any
    // further but falls through to q_fmt_repr and is written as it would be shown.
    if (q_enum_is(x) || (x->type >= 0 && x->type <= TAL_STR && !level.exceeded())) {
        const ref plain = q_enum_plain(x);
        // An enumerated atom becomes a plain atom here and goes through the function once more. A
        // failure writes nothing.
        if (plain.failed() || plain->type < 0) return plain.failed() ? void() : put_value(to, plain, between);
        for (int64_t i = 0; i < q_count(plain); ++i) {
            if (i) to.put(between);
            if (const ref item = q_item(plain, i); !item.failed()) put_value(to, item, between);
        }
        return;
    }
    text_out source;
    q_fmt_repr(source, x);
    to.put(source.view());
}

// True for an empty list as well, which then stays as it is. A missing item or one of another type
// sends the whole list through list_as_texts.
bool is_strings(const tal_t* list) {
    return std::all_of(tal_items(list), tal_items(list) + list->len,
                       [](const tal_t* item) { return item && item->type == TAL_CHARV; });
}

ref list_as_texts(tal_t* list) {
    std::string_view between = " ";
    // The separator comes from the global `.h.d`, looked up anew for each column, with a blank to
    // begin with.
    q_text_of(q_env_peek(tal_sym_intern(".h.d")), &between);
    text_buffer text;
    text_builder all;
    for (int64_t i = 0; i < q_count(list); ++i) {
        text.clear();
        const ref item = q_item(list, i);
        if (item.failed()) return item.share();
        // A null item still adds an empty text below, so that the texts stay in line with the rows
        // of the other columns.
        if (item) put_value(text, item, between);
        all.add(text.view());
    }
    return all.column();
}

// A column whose items are numbers, times or texts.
ref plain_column(tal_t* column) {
    ref plain = q_enum_plain(column);
    if (plain.failed()) return plain;
    if (plain->type == TAL_CHARV) {
        const std::string_view all = chars_of(plain);
        // Each character becomes a text of its own, and a blank one an empty text, because the
        // length is the result of the comparison: "a b" gives "a", "" and "b".
        return make_texts(plain->len, [&](int64_t i) { return all.substr(size_t(i), all[size_t(i)] != ' '); });
    }
    const bool has_records = plain->type == TAL_TABLE; // which all have the same fields
    if (has_records || (plain->type == TAL_LIST && !is_strings(plain))) return list_as_texts(plain);
    return plain->type >= 0 && plain->type <= TAL_STR ? std::move(plain) : q_err(Q_ERR_TYPE);
}

using put_item = void (*)(text_buffer& to, const tal_t* items, int64_t row);

// Symbols and characters have no number writer and answer nullptr, so callers must handle columns
// of texts before they ask. The inner lambda captures nothing, which lets it become a plain
// function pointer. It does not check the row against the length of the column.
put_item number_writer(const tal_t* column) {
    return with_type(column->type, []<class T>(type_tag<T>) -> put_item {
        if constexpr (T::cls == type_class::symbol || T::cls == type_class::character) return nullptr;
        else
            return [](text_buffer& to, const tal_t* items, int64_t row) {
                put_number<T>(to, tal_data<typename T::item>(items)[row]);
            };
    });
}

// The cast matters where char is signed: without it the bytes from 0x80 on, as in UTF-8, would be
// negative and count as blanks.
bool is_blank(char c) { return uint8_t(c) <= ' '; }

} // namespace

csv_rows::csv_rows(char delimiter, std::string_view line_end) : delimiter(delimiter), line_end(line_end) {
    for (char c : {delimiter, '"', '\n', '\r'}) is_special[uint8_t(c)] = true;
}

// Blanks at either end need quotes too, since csv_cell trims what stands without them. An empty
// text is written as nothing and so looks like a null.
void csv_rows::put_text(text_buffer& to, std::string_view text) const {
    const auto special = [&](char c) { return is_special[uint8_t(c)]; };
    const bool plain = text.empty() || (!is_blank(text.front()) && !is_blank(text.back()) &&
                                        std::none_of(text.begin(), text.end(), special));
    if (plain) return to.put(text);
    to.put('"');
    for (size_t at = 0; at < text.size();) {
        // Without a further quote this is the end of the text, and `at` then moves past it and
        // ends the loop. With a, a quote and b, the runs a and b are copied whole and the quote
        // between them is doubled.
        const size_t end = std::min(text.find('"', at), text.size());
        to.put(text.substr(at, end - at));
        if (end < text.size()) to.put("\"\"");
        at = end + 1;
    }
    to.put('"');
}

// Has to succeed before `put` is called, and once for each object, since names and columns are
// added to what is there. The first column that cannot be written ends it with its error.
failure csv_rows::open(tal_t* table) {
    count = tal_table_nrows(table);
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        if (k) names.put(delimiter);
        put_text(names, tal_sym_text(tal_table_col_name(table, k)));
        ref items = plain_column(tal_table_get_col_idx(table, k));
        if (items.failed()) return items;
        // Made before `items` is moved into the column. The move hands over only the reference,
        // and the values that the texts look at stay in place.
        const texts text(items);
        columns.push_back({std::move(items), text, nullptr});
        if (!text) columns.back().put_number = number_writer(columns.back().items);
    }
    return {};
}

// Changes nothing but `to`, so several threads can write rows at once when each has a writer of
// its own. The row must be below `count`.
bool csv_rows::put(writer& to, int64_t row) const {
    const size_t start = to.out.size();
    for (const column& c : columns) {
        if (&c != columns.data()) to.out.put(delimiter);
        if (c.put_number) c.put_number(to.out, c.items, row);
        else put_text(to.out, c.text[row]);
    }
    if (columns.size() == 1 && to.out.size() == start) to.out.put("\"\""); // an empty line is no row
    to.out.put(line_end);
    return true;
}

failure q_csv_write(const std::string& path, tal_t* table, char delimiter) {
    csv_rows rows(delimiter);
    if (failure problem = rows.open(table)) return problem;
    return rows_to_file<csv_rows::writer>(path, std::string(rows.header()) + "\n", rows.count,
                                          [&](csv_rows::writer& to, int64_t row) { return rows.put(to, row); });
}

ref q_csv_lines(tal_t* delimiter, tal_t* x) {
    std::string_view by;
    if (!q_text_of(delimiter, &by) || by.size() != 1) return q_err(Q_ERR_TYPE);
    // A failure of the first step is passed on as `table`, so that one test below covers both
    // steps.
    const ref given = q_provided_table(x), table = given.failed() ? given.share() : q_table_flatten(given);
    if (table.failed()) return table.share();
    if (table->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
    // Each line becomes an item of its own here, so it gets no line end.
    csv_rows rows(by[0], "");
    if (failure problem = rows.open(table)) return problem;
    return rows_as_lines<csv_rows::writer>(rows.header(), rows.count,
                                           [&](csv_rows::writer& to, int64_t row) { return rows.put(to, row); });
}

ref q_csv_texts(tal_t* x) {
    const ref column = plain_column(x);
    if (column.failed()) return column.share();
    // Texts are answered as they are, without the quoting that put_text does. They must be sorted
    // out before number_writer, which has nothing for them.
    if (const texts text(column); text) return make_texts(text.size(), [&](int64_t i) { return text[i]; });
    const put_item put = number_writer(column);
    return build_texts(column->len, [&](text_builder& all, int64_t i) {
        text_buffer text;
        put(text, column, i);
        all.add(text.view());
    });
}
